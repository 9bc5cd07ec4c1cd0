/*
 * Encodes the first input image of a capture as a JPEG on the camera hardware. hwJpegDoProcess
 * writes the noise reduction and thumbnail tags into the request's metadata, copies the image into
 * a buffer laid out for the encoder, and hands both to encode. That adds the remaining tags,
 * builds the SentMetadata from the request, configures the client, sends the request and waits for
 * it. Tags therefore have to be set before the SentMetadata is built. The length of the JPEG is
 * read back from the output buffer and ends up in codecSize.
 */
#include "offline/HwProcess.h"
#include "offline/HwRequest.h"
#include "offline/QcomHardJpegHelper.h"

#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "image/CropTags.h"
#include "image/kernel/CopyRect.h"
#include "model/CameraMap.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <string>

namespace android {
namespace {

// Captures with a capMode above this leave setMlawbMetaInfo before it touches the tag.
constexpr int kLastModeWithAwb = 3;

// ---- what the encoder is told

void chooseNoiseReduction(HwRequest& request) {
    // A reference into the capture's record, so a flag forced by the debug property stays set
    // there after this call.
    int32_t& flag = request.data.noiseReductionFlag;
    if (vynGetDebugPropInt("persist.vendor.camera.offlinenr") != 0) flag = 1;
    request.setNoiseReduction(flag != 0 ? ANDROID_NOISE_REDUCTION_MODE_HIGH_QUALITY : ANDROID_NOISE_REDUCTION_MODE_OFF,
                              "can't find the ANDROID_NOISE_REDUCTION_MODE metadata !");
}

// 240 pixels on the short side.
void chooseThumbnail(HwRequest& request, const VynBufferDesc& image) {
    constexpr float kShort = 240;
    constexpr uint8_t kQuality = 85;
    const auto support = VYNJsonParser::getInts("com.kelmar.vyn.jpeg.thumbnail.support", "");
    // The zero sizes must be ruled out here because side divides by the shorter one.
    if (support.empty() || support[0] == 0 || image.width == 0 || image.height == 0) return;
    const auto side = [](uint32_t longer, uint32_t shorter) {
        // Truncates and then rounds up to an even number: 2400 x 1080 gives 2.222 * 240 = 533.3,
        // so 533 and then 534.
        return (static_cast<int32_t>(static_cast<float>(longer) / static_cast<float>(shorter) * kShort) + 1) & ~1;
    };
    int32_t size[] = {static_cast<int32_t>(kShort), static_cast<int32_t>(kShort)};
    // Only the longer side is replaced, the other stays 240. A square image takes the else branch
    // and gets 240 x 240.
    if (image.height < image.width)
        size[0] = side(image.width, image.height);
    else
        size[1] = side(image.height, image.width);
    if (VYNMetadata::setMetadata(request.metadata, ANDROID_JPEG_THUMBNAIL_SIZE, size, 2) == 0)
        VYN_LOGI(HW_JPEG, "thumbnailSize: %d x %d", size[0], size[1]);
    if (VYNMetadata::setMetadata(request.metadata, ANDROID_JPEG_THUMBNAIL_QUALITY, &kQuality, 1) == 0)
        VYN_LOGI(HW_JPEG, "thumbnailQuality: %d", kQuality);
}

void markVideoSnapshot(HwRequest& request) {
    const uint8_t intent = ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_SNAPSHOT;
    if (request.data.param("video_snapshot", false) &&
        VYNMetadata::setMetadata(request.metadata, ANDROID_CONTROL_CAPTURE_INTENT, &intent, 1) == 0)
        VYN_LOGI(HW_JPEG, "set ANDROID_CONTROL_CAPTURE_INTENT_VIDEO_SNAPSHOT");
}

// The learnt white balance suits scenes of a certain brightness, which differs from sensor to sensor.
void setMlawbMetaInfo(HwRequest& request) {
    const auto enabled = VYNJsonParser::getInts("com.kelmar.vyn.enable.mlawb.jpeg", "");
    // Leaves without writing the tag, so a value already in the metadata stays.
    if (enabled.empty() || enabled[0] != 1 || request.data.capMode > kLastModeWithAwb) return;
    const VYNVendorTagMap& tags = vendorTags(request.data.pVendorTAG);
    // The starting 0 lies below the default range, so a lux left at 0 turns the tag off unless the
    // sensor's own region reaches down to it.
    float lux = 0;
    if (VYNMetadata::getRecord(request.metadata, tags, "com.qti.chi.statsaec.AecLux", &lux, sizeof(lux)) == sizeof(lux))
        VYN_LOGI(HW_JPEG, "com.qti.chi.statsaec.AecLux: %f", lux);
    else
        VYN_LOGE(HW_JPEG, "com.qti.chi.statsaec.AecLux is null");

    // Used when the sensor has no name or no region of at least two numbers in the configuration.
    float lower = 100, upper = 200;
    const void* bounds = nullptr;
    size_t count = 0;
    const std::string sensor = getSensorName(request.metadata, request.data.pVendorTAG);
    if (!sensor.empty() && VYNJsonParser::getJsonMetadata("ML_AWB_TRIGGER_REGION", &bounds, &count, sensor) &&
        count >= 2) {
        lower = static_cast<const float*>(bounds)[0];
        upper = static_cast<const float*>(bounds)[1];
    }
    // Both bounds belong to the range: with the defaults a lux of 100 or 200 turns the tag on,
    // 200.5 turns it off.
    request.setQuietly("com.kelmar.vyn.capture.EnableMlawbJpeg", lower <= lux && lux <= upper,
                       "set com.kelmar.vyn.capture.EnableMlawbJpeg failed");
}

// ---- the image

void copyRows(const VynBufferPlane& from, uint8_t* to, uint32_t stride, uint32_t rows) {
    // A row is cut to the shorter of both strides, so that neither buffer is read or written past
    // its row.
    jov::copyRect(from.data, to, std::min(from.rowStride, stride), static_cast<int>(rows), from.rowStride, stride);
}

// The image in the layout that the encoder reads, whatever that of its own buffer is.
BufferRef alignedCopy(AHardwareBuffer* image) {
    constexpr uint32_t kAlignment = 64;
    const PlaneLock from(image, kLockReadWrite);
    const VynBufferPlanes& in = from.planes;
    // Exactly two planes are required, since the copy below moves one of luma and one of
    // interleaved chroma.
    if (!from || in.planeCount != 2) return nullptr;
    const bool isTenBit = is10Bit(in.format);
    const uint32_t platform = QcomHardJpegHelper::getInstance().mPlatformAlignment;
    const uint32_t pitch = roundUp(in.width, platform ? platform : kAlignment);
    const uint32_t rows = roundUp(in.height, platform ? platform : kAlignment);
    // Without a platform alignment an 8-bit image gets 64 more pixels each way. Rounding up to 64
    // adds at most 63, so the rounded pitch and rows fit into that.
    const uint32_t margin = platform || isTenBit ? 0 : kAlignment;
    AHardwareBuffer* made = nullptr;
    VYNMemTrace::HardwareBuff::allocate(platform ? pitch : in.width + margin, platform ? rows : in.height + margin,
                                        in.format, &made, kImageUsage, __FILE_NAME__, __LINE__);
    // Owns the buffer from here on, so the early return below frees it too.
    BufferRef copy(made);
    const PlaneLock to(copy.get(), kLockReadWrite);
    if (!copy || !to) return nullptr;
    const VynBufferPlane* const out = to.planes.planes;
    // Rounded up, so that an odd height keeps its last chroma row: 3001 rows have 1501 of chroma.
    const uint32_t chromaRows = (in.height + 1) / 2;
    // Ten-bit images follow the strides and the plane addresses of the new buffer.
    if (isTenBit) {
        copyRows(in.planes[0], out[0].data, out[0].rowStride, in.height);
        copyRows(in.planes[1], out[1].data, out[1].rowStride, chromaRows);
    } else {
        // Here the strides of the new buffer are ignored: both planes are written from its start
        // with the computed pitch. For 4000 x 3000 and an alignment of 64, pitch is 4032 and rows
        // 3008, so chroma starts at byte 12128256.
        copyRows(in.planes[0], out[0].data, pitch, in.height);
        copyRows(in.planes[1], out[0].data + size_t{pitch} * rows, pitch, chromaRows);
    }
    return copy;
}

// ---- the request

int encode(HwRequest& request, AHardwareBuffer* image, AHardwareBuffer* jpeg) {
    PictralData& data = request.data;
    HwClient& encoder = hwClient(HW_ENCODE);
    if (encoder.create(&data) != 0) return -1;
    request.mark(true);
    markVideoSnapshot(request);
    setMlawbMetaInfo(request);

    // The sizes told are those of the original image, not of the padded copy that is sent as
    // input.
    const VynBufferDesc input = inputDesc(data, 0);
    VynBufferDesc output;
    camVynBufferDesc(jpeg, &output);
    OfflineBufferInfos infos;
    infos.inFormat = input.format == kNv21 ? kNv12 : input.format;
    infos.inWidth = input.width;
    infos.inHeight = input.height;
    infos.outFormat = output.format;
    infos.outWidth = output.width;
    infos.outHeight = output.height;
    offline::ConfigureInfo info = configureInfo(data, infos, 0);
    info.dataSpace = data.param("input_buffer_dataspace", 0);

    offline::OfflineCameraClient& client = *encoder.client;
    // Has to come before the request, because the caller takes the JPEG's size from this same
    // buffer afterwards.
    forgetEncoded(jpeg);
    const SentMetadata sent(request, "com.kelmar.vyn.tag.filter.y2j");
    if (const int result = configure(client, info, sent); result != 0) return result;
    int result = client.initOfflineRequest(sent, image, jpeg);
    if (result == 0) result = client.processOfflineRequest();
    if (result != 0) {
        VYN_LOGE(HW_JPEG, "send encode request failed, release input buffer");
        return result;
    }
    // The caller frees the input copy once this function returns, so the encoder must be done with
    // it by then.
    return client.waitCaptureResultCompleted(nullptr, nullptr);
}

}  // namespace

int hwJpegDoProcess(PictralData* data, AHardwareBuffer* jpeg) {
    VYN_LOGI(HW_JPEG, "E");
    camera_metadata* const metadata =
        data->resultMetadata ? data->resultMetadata : logicMetadataOf(*data, data->metaIndex);
    HwRequest request(*data, metadata);
    request.orientation();
    request.logLongShot();
    chooseNoiseReduction(request);
    request.set("com.kelmar.ais.state", data->param("ais_state", 0));
    chooseThumbnail(request, inputDesc(*data, 0));
    const BufferRef copy = alignedCopy(data->vynInputBuff[0].imageBuffer);
    const int result = copy ? encode(request, copy.get(), jpeg) : -1;
    // The size is asked for only after a successful encode.
    const auto size = result == 0 ? encodedSize(jpeg) : std::nullopt;
    if (!size) {
        VYN_LOGE(HW_JPEG, "jpeg encode fail!");
        // When the encoder reports success but the buffer tells no size, result is still 0. It
        // becomes -1, so that 0 is returned only with codecSize set.
        return result != 0 ? result : -1;
    }
    data->codecSize = *size;
    VYN_LOGI(HW_JPEG, "encode success, codecSize: %d", data->codecSize);
    return 0;
}

}  // namespace android
