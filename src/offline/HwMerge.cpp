// The camera hardware merges the noise out of several frames.

#include "offline/HwProcess.h"
#include "offline/HwRequest.h"
#include "offline/QcomHardJpegHelper.h"

#include "base/VYNJsonParser.h"
#include "image/AlignSamples.h"
#include "image/CropTags.h"
#include "image/kernel/CopyRect.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/PixelFormats.h"
#include "model/VYNBufferManager.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <deque>
#include <utility>
#include <vector>

namespace android {
namespace {

constexpr uint32_t kMargin = 64;  // pixels that the hardware wants around its result
// In chooseCrop, the binned and the cropped bokeh cases count as zoomed only for this
// capture_feature_type.
constexpr int kBokehFeature = FEATURE_TYPE_MFNR;

// The returned reference owns the buffer and is null when the allocation gave none.
BufferRef allocate(uint32_t width, uint32_t height, uint32_t format, const char* name) {
    AHardwareBuffer* made = nullptr;
    VYNMemTrace::HardwareBuff::allocate(width, height, format, &made, kImageUsage, name, __FILE_NAME__, __LINE__);
    return BufferRef(made);
}

// Decides the format of the merged frame, whatever that of the inputs: P010 if true, NV12 if not.
// Basic tone counts only while its 8-bit setting is 0, which is also the fallback passed here.
bool isTenBitWanted(PictralData* data) {
    return data->param("10bits_enable", false) || data->param("ultra_hdr_enable", false) ||
           (isAlgoEnabled(data, ALGO_TYPE_BASIC_TONE) &&
            VYNJsonParser::getJsonValue("com.kelmar.vyn.params.basictone.use.8bit", 0, "") == 0);
}

// The frames to merge: none unless all are YUV images of one size and format.
std::vector<AHardwareBuffer*> inputsOf(const PictralData& data, int first, int frames) {
    std::vector<AHardwareBuffer*> inputs;
    // Slots first to first + frames - 1 must exist: first 2 with 4 frames reads slots 2 to 5.
    if (first < 0 || frames < 1 || first + frames > kMaxInputFrames) return inputs;
    const VynBufferDesc like = inputDesc(data, first);
    for (int i = first; i < first + frames; ++i) {
        const VynBufferDesc desc = inputDesc(data, i);
        // The first frame is compared with itself as well, which still tests that it has a buffer
        // and is YUV.
        if (!data.vynInputBuff[i].imageBuffer || !isYuv(desc.format) || desc.format != like.format ||
            desc.width != like.width || desc.height != like.height) {
            VYN_LOGE(HW_JPEG, "frame %d can't be merged, format: %u, %u x %u", i, desc.format, desc.width, desc.height);
            // One unfit frame discards the whole list, and hwMFNRDoProcess then fails before
            // anything is allocated.
            return {};
        }
        inputs.push_back(data.vynInputBuff[i].imageBuffer);
    }
    return inputs;
}

OfflineBufferInfos layoutOf(AHardwareBuffer* image) {
    const PlaneLock lock(image, kLockReadWrite);
    const VynBufferPlanes& in = lock.planes;
    // The five zeros are the output side, which chooseOutputSize and prepareOutputs fill in.
    return {in.format, in.width, in.height, in.planes[0].rowStride, in.planes[0].scanline, 0, 0, 0, 0, 0};
}

// What of the frames is read: the raw size that the camera tells, where it lies in them.
void chooseInputSize(const HwRequest& request, bool useInputSize, OfflineBufferInfos& infos) {
    const auto size = readPair(request.metadata, vendorTags(request.data.pVendorTAG), "com.qti.chi.rawcbinfo.RawSize");
    if (!size || useInputSize) {
        VYN_LOGI(HW_JPEG, "get metaData RawSize is null, use the origin size of input");
    } else if (size->first >= 1 && size->second >= 1 && uint32_t(size->first) <= infos.inWidth &&
               uint32_t(size->second) <= infos.inHeight) {
        infos.inWidth = size->first;
        infos.inHeight = size->second;
        VYN_LOGI(HW_JPEG, "iWidth = %d iHeight = %d", infos.inWidth, infos.inHeight);
    } else {
        VYN_LOGI(HW_JPEG, "do not get right size, use the origin size of input");
    }
}

void chooseOutputSize(PictralData& data, bool useInputSize, OfflineBufferInfos& infos) {
    // Signed copies, which getImageCropWidth may change without touching the input size in infos.
    int width = static_cast<int>(infos.inWidth), height = static_cast<int>(infos.inHeight);
    VYNCropUtils::getImageCropWidth(&data, width, height);
    const int wantedWidth = useInputSize ? 0 : data.param("crop_width", 0);
    const int wantedHeight = useInputSize ? 0 : data.param("crop_height", 0);
    // Each side is chosen by itself: crop_width 3000 with crop_height 0 gives 3000 and the height
    // computed above. With useInputSize both parameters are ignored.
    infos.outWidth = wantedWidth > 0 ? wantedWidth : width;
    infos.outHeight = wantedHeight > 0 ? wantedHeight : height;
}

VYNRECT chooseCrop(HwRequest& request, const OfflineBufferInfos& infos) {
    PictralData& data = request.data;
    const int feature = data.param("capture_feature_type", 0);
    // Any one of three cases will do: a crop left to this stage, a bokeh capture that is binned or
    // cropped, or a zoomed portrait.
    const bool isZoomed =
        (data.param("ipe_crop", false) && data.param("crop_stage", 0) == 1) ||
        (feature == kBokehFeature &&
         ((isBinnedBokeh(data) && data.param("operation_mode", 0x8011) == 0x8030) || isBokehCropped(&data, 0))) ||
        (data.capMode == CAP_MODE_PORTRAIT && isPortraitZoomed(data));
    VYNRECT crop;
    if (!isZoomed) {
        crop = referenceCrop(request);
    } else if (VYNCropUtils::getCropRegion(&data, crop, data.metaIndex, true) == 0) {
        // The region is passed through binned for slot 0 before use, which the reference crop
        // above is not.
        crop = binned(crop, &data, 0);
    } else {
        const VynBufferDesc image = inputDesc(data, 0);
        crop = {0, 0, image.width, image.height};
        VYN_LOGE(HW_JPEG, "crop_regions failed, use default crop regions, left/top - width/height: (%d/%d,%d/%d)",
                 crop.left, crop.top, crop.width, crop.height);
    }
    // Gets neither crop nor infos to write to, so the rectangle returned below doesn't depend on
    // it.
    if (isZoomed || data.param("need_roi_crop", false) || isResized(infos))
        coordinateROI(&data, &infos, request.metadata, false);
    if (data.param("is_from_camera_extension", false)) {
        // The inner minimum keeps the unsigned subtraction from wrapping when the crop starts
        // outside the image. With inWidth 4000, left 3000 and width 2000 leave 1000, and left 5000
        // leaves 0.
        crop.width = std::min(crop.width, infos.inWidth - std::min(crop.left, infos.inWidth));
        crop.height = std::min(crop.height, infos.inHeight - std::min(crop.top, infos.inHeight));
    }
    return crop;
}

// Each pass has a session of its own.
int merge(HwRequest& request, const std::vector<AHardwareBuffer*>& inputs, AHardwareBuffer* output,
          const OfflineBufferInfos& infos) {
    VYN_LOGI(HW_JPEG, "E");
    offline::OfflineCameraClient& client = *hwClient(HW_MFNR).client;
    const offline::ConfigureInfo info = configureInfo(request.data, infos, request.orientation());
    // This and the tags below belong before the SentMetadata, which is built from the request.
    request.mark(false);
    request.setQuietly("com.qti.chi.OfflineCamera.NumHWInputFrames", static_cast<int32_t>(inputs.size()),
                       "com.qti.chi.OfflineCamera.NumHWInputFrames failed");
    request.setCrop(chooseCrop(request, infos));
    if (isDumped("persist.camera.mfnr.dump"))
        for (size_t i = 0; i < inputs.size(); ++i)
            dumpBuffer(inputs[i], "mfnr.input", static_cast<int>(client.getReqId()), static_cast<int>(i));

    // The first failure skips the steps after it but still reaches closeOfflineSession, so each
    // session is closed on every path.
    int result = client.openOfflineSession();
    {
        // Lives until the request has been handed over and is gone before the wait.
        const SentMetadata sent(request, "com.kelmar.vyn.tag.filter.mfnr");
        if (result == 0) result = client.configureOfflineStreams(info, sent);
        if (result == 0) result = client.initOfflineMMFRequest(sent, inputs, output);
        if (result == 0) result = client.processOfflineRequest();
    }
    if (result == 0) result = client.waitCaptureResultCompleted(nullptr, nullptr);
    // Read before the session is closed. copyResult names its dumps by this number.
    QcomHardJpegHelper::getInstance().mMfnrLastReqId = static_cast<uint32_t>(client.getReqId());
    client.closeOfflineSession();
    return result;
}

// Where the hardware writes, and where the merged frame goes then: into an image of its own, or that of its slot.
struct Outputs {
    // The hardware writes into result, never straight into an image of the record, so the output
    // slot may be one of the inputs. A null separate means that the slot's own image takes the
    // merged frame.
    BufferRef result, separate;

    // Only lends the pointer, ownership stays where it was.
    AHardwareBuffer* target(AHardwareBuffer* ofSlot) const { return separate ? separate.get() : ofSlot; }
};

// False without room.
bool prepareOutputs(const PictralData& data, int slot, bool isTenBit, OfflineBufferInfos& infos, Outputs& outputs) {
    const uint32_t format = isTenBit ? kVendorP010 : kNv12;
    const VynBufferDesc present = inputDesc(data, slot);
    infos.outFormat = format;
    // The slot's image is reused only if nothing changes in format or size and it already matches
    // the output exactly. The result then has the stride and scanline of the input. An NV12 burst
    // merged to ten bits, for one, always needs an image of its own.
    if (infos.inFormat == format && !isResized(infos) && present.format == format && present.width == infos.outWidth &&
        present.height == infos.outHeight) {
        infos.outStride = infos.inStride;
        infos.outScanline = infos.inScanline;
    } else {
        outputs.separate = allocate(infos.outWidth, infos.outHeight, format, "MFNROut");
        const PlaneLock lock(outputs.separate.get(), kLockReadWrite);
        // Also ends here when the allocation gave no buffer to lock.
        if (!lock) return false;
        const uint32_t stride = isTenBit ? 0 : QcomHardJpegHelper::getInstance().mBokehB2yStride;
        // With an alignment of 64, an 8-bit width of 3000 is told as a stride of 3008. Without
        // one, and for ten bits, the stride is that of the buffer just made.
        infos.outStride = stride ? roundUp(infos.outWidth, stride) : lock.planes.planes[0].rowStride;
        infos.outScanline = alignedRows(infos.outHeight, format);
    }
    VYN_LOGI(HW_JPEG, "in: %u, %u x %u, %u x %u, out: %u, %u x %u, %u x %u", infos.inFormat, infos.inWidth,
             infos.inHeight, infos.inStride, infos.inScanline, infos.outFormat, infos.outWidth, infos.outHeight,
             infos.outStride, infos.outScanline);
    // The rows may be told to be longer than the phone makes them.
    const uint32_t pitch = infos.outStride / (isTenBit ? 2 : 1);
    // Large enough for both the margin and the layout told to the hardware. A ten-bit width of
    // 4000 with a stride of 8192 gives a pitch of 4096, which is more than 4000 + 64 and wins. A
    // height of 3000 with 3008 scanlines gets 3064 rows.
    outputs.result = allocate(std::max(infos.outWidth + kMargin, pitch),
                              std::max(infos.outHeight + kMargin, infos.outScanline), format, "MFNROutHw");
    return outputs.result != nullptr;
}

// The result lies in a larger buffer as in one of its own size.
bool copyResult(AHardwareBuffer* result, const OfflineBufferInfos& infos, AHardwareBuffer* image) {
    const PlaneLock from(result, kLockReadWrite), to(image, kLockReadWrite);
    if (!from || !to) return false;
    for (uint32_t p = 0; p < to.planes.planeCount; ++p) {
        const VynBufferPlane& plane = to.planes.planes[p];
        // Chroma has half the rows, rounded up for odd heights.
        const uint32_t rows = p == 0 ? infos.outHeight : (infos.outHeight + 1) / 2;
        // The hardware packs its planes by the stride and scanline in infos, not by the result
        // buffer's own layout, so both are found from the start of plane 0. With a stride of 4096
        // and 3072 scanlines, chroma starts at byte 12582912. The minimums keep the copy inside
        // the target's rows and stride.
        jov::copyRect(from.planes.planes[0].data + size_t{p} * infos.outScanline * infos.outStride, plane.data,
                      std::min(infos.outStride, plane.rowStride), static_cast<int>(std::min(rows, plane.scanline)),
                      infos.outStride, plane.rowStride);
    }
    if (isDumped("persist.camera.mfnr.dump")) {
        const auto id = static_cast<int>(QcomHardJpegHelper::getInstance().mMfnrLastReqId);
        dumpBuffer(result, "mfnr.haloutput", id, id);
        dumpBuffer(image, "mfnr.output", id, id);
    }
    return true;
}

}  // namespace

int hwMFNRDoProcess(PictralData* data, int first, int metadataSlot, int frames, int output, bool useInputSize) {
    VYN_LOGI(HW_JPEG, "E");
    const std::vector<AHardwareBuffer*> inputs = inputsOf(*data, first, frames);
    camera_metadata* const metadata = logicMetadataOf(*data, metadataSlot);
    // Everything is checked before HwRequest is made, so bad slots or missing metadata leave the
    // request's tags untouched.
    if (inputs.empty() || !metadata || output < 0 || output >= kMaxInputFrames) return -1;
    HwRequest request(*data, metadata);

    OfflineBufferInfos infos = layoutOf(inputs[0]);
    const bool isTenBit = isTenBitWanted(data);
    // Must run before chooseInputSize: the output size starts from the full size of the input,
    // which that call may shrink to the raw size.
    chooseOutputSize(*data, useInputSize, infos);
    chooseInputSize(request, useInputSize, infos);
    VYN_LOGI(HW_JPEG, "insize (%d,%d), outsize (%d,%d), outformat %d", infos.inWidth, infos.inHeight, infos.outWidth,
             infos.outHeight, isTenBit ? kVendorP010 : kNv12);
    Outputs outputs;
    // Done before the client is created, so a lack of memory costs no hardware setup.
    if (!prepareOutputs(*data, output, isTenBit, infos, outputs)) return -1;
    if (hwClient(HW_MFNR).create(data) != 0) {
        VYN_LOGE(HW_JPEG, "Create hwMFNR Process fail !!");
        return -1;
    }
    request.setNoiseReduction(ANDROID_NOISE_REDUCTION_MODE_HIGH_QUALITY);
    request.set("com.kelmar.vyn.feature.type", data->param("capture_feature_type", 0));
    int status;
    {
        // Spans the merge exactly: made for each input before it, destroyed right after it, on
        // failure too. A deque builds its elements in place and doesn't move them as it grows.
        std::deque<HighSamples> samples;
        for (AHardwareBuffer* input : inputs) samples.emplace_back(input);
        status = merge(request, inputs, outputs.result.get(), infos);
    }
    // Returned only outside the block, once samples is gone. The slot still has its old image
    // then, and outputs frees the new buffers.
    if (status != 0) return status;

    for (AHardwareBuffer* input : inputs) VYNBufferManager::getInstance().restoreBufferName(input);
    // A reference to the slot itself, so that the exchange below changes the record.
    AHardwareBuffer*& image = data->vynInputBuff[output].imageBuffer;
    AHardwareBuffer* const target = outputs.target(image);
    if (!copyResult(outputs.result.get(), infos, target)) return -1;
    alignSamples(target, false);
    // The slot takes over the new image and its old one is released, only after the copy has
    // succeeded. Without a separate image the merged pixels already lie in the slot's own.
    if (outputs.separate) VYN_BUFFER_RELEASE(std::exchange(image, outputs.separate.release()));
    return 0;
}

}  // namespace android
