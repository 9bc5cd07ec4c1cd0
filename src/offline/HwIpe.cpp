// The camera hardware works on a frame that is developed already.

#include "offline/HwProcess.h"
#include "offline/HwRequest.h"

#include "image/AlignSamples.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace android {
namespace {

constexpr int kCropHere = 1, kCropRestored = 256;  // "crop_stage"
constexpr int kBypassed = 2;                       // state of the local HDR

// ---- what the processor is told

// Faces that an earlier step has moved.
void shiftFaces(HwRequest& request) {
    constexpr char kTag[] = "com.kelmar.PlatformFaceROIInfoVYN";
    constexpr int kMost = 5;
    // Offsets in bytes within the record. Face i starts at kFirst + i * kStride, so the third one
    // is at 20 + 2 * 24 = 68.
    constexpr size_t kCount = 8, kFirst = 20, kStride = 24, kWidth = 11740, kHeight = 11744, kTurn = 11908;
    const VYNVendorTagMap& tags = vendorTags(request.data.pVendorTAG);
    std::array<uint8_t, 12072> record;
    // Any other size would mean another layout, to which the offsets don't apply, so nothing is
    // changed then. The record is written back whole, and bytes other than the count and the
    // faces' rectangles keep their values.
    if (VYNMetadata::getRecord(request.metadata, tags, kTag, record.data(), record.size()) != record.size()) return;
    const auto numberAt = [&record](size_t offset) {
        int32_t value;
        memcpy(&value, &record[offset], sizeof(value));
        return value;
    };
    // The limit keeps the count within edges, which has room for 5 faces of 4 numbers.
    const int count = std::clamp(request.data.param("hr_shift_face_num", 0), 0, kMost);
    VYN_LOGI(HW_JPEG, "shift face info face num:%d", count);
    if (count == 0) return;

    int32_t edges[4 * kMost] = {};
    VYNParamsHolder::Converter<int32_t>::str2array(request.data.param("hr_shift_face_info"), edges, 4 * count);
    memcpy(&record[kCount], &count, sizeof(count));
    for (int i = 0; i < count; ++i) {
        const int32_t* const face = &edges[4 * i];
        // The parameter has edges, the record a position and a size: 100, 200, 300, 450 becomes
        // 100, 200, 200, 250.
        const RECT rect{face[0], face[1], face[2] - face[0], face[3] - face[1]};
        memcpy(&record[kFirst + i * kStride], &rect, sizeof(rect));
        VYN_LOGI(HW_JPEG,
                 "shift face info.resultROI[%d].faceRect.left=%d top=%d width=%d height=%d fdDimensionW=%d "
                 "fdDimensionH=%d oritation=%d",
                 i, rect.left, rect.top, rect.width, rect.height, numberAt(kWidth), numberAt(kHeight), numberAt(kTurn));
    }
    if (VYNMetadata::setMetadata(request.metadata, tags, kTag, record.data(), static_cast<int>(record.size())) == 0)
        VYN_LOGI(HW_JPEG, "set com.kelmar.PlatformFaceROIInfoVYN OK ");
    else
        VYN_LOGE(HW_JPEG, "failed to set metadata: com.kelmar.PlatformFaceROIInfoVYN");
}

void describeScene(HwRequest& request) {
    const PictralData& data = request.data;
    request.orientation();
    request.logLongShot();
    request.setNoiseReduction(ANDROID_NOISE_REDUCTION_MODE_HIGH_QUALITY);
    request.set("com.kelmar.vyn.offline.isp.feature", data.param("offline_isp_feature", 0));
    request.set("com.kelmar.vyn.feature.type", data.param("capture_feature_type", 0));
    request.set("com.kelmar.SunsetStatus", data.param("sunsetStatus", 0));
    constexpr int kRawResolution = 20, kResolution = 23;
    // "raw_sr" wins over "aisr"; with neither the tag isn't touched.
    if (data.param("raw_sr", 0) != 0)
        request.set("com.kelmar.BracketMode", kRawResolution);
    else if (data.param("aisr", 0) != 0)
        request.set("com.kelmar.BracketMode", kResolution);
    shiftFaces(request);
}

// ---- the crop

void bypassLocalHdr(PictralData& data) {
    if (data.pLocalHDRInfo) data.pLocalHDRInfo->state = kBypassed;
}

// What the zoom leaves of the frame; the capture's own crop where the camera doesn't tell.
VYNRECT zoomCrop(PictralData& data) {
    const bool isPortrait = data.capMode == CAP_MODE_PORTRAIT;
    VYNRECT crop;
    // When the zoom's region can't be had, the capture's own rectangle is used as it is, without
    // binned, and local HDR is bypassed.
    if (VYNCropUtils::getCropRegion(&data, crop, data.metaIndex, !isPortrait) != 0) {
        crop = edgesOf(static_cast<const __tag_rect&>(data.cropRect)).rect();
        bypassLocalHdr(data);
        VYN_LOGE(HW_JPEG, "crop_regions failed, use default crop regions, left/top - width/height: (%d/%d,%d/%d)",
                 crop.left, crop.top, crop.width, crop.height);
        return crop;
    }
    VYNRECT ofInput;
    // A failure here costs only the local HDR; crop stays usable. Success, except in portraits,
    // replaces data.cropRect, which chooseCrop passes on to the local HDR. The call comes before
    // binned, so it works with the crop as getCropRegion gave it.
    if (VYNCropUtils::getInputCropRegion(&data, crop, ofInput, data.metaIndex) != 0) {
        VYN_LOGE(HW_JPEG, "getInputCropRegion failed, bypass localhdr");
        bypassLocalHdr(data);
    } else if (!isPortrait) {
        const CropEdges edges = edgesOf(ofInput);
        static_cast<__tag_rect&>(data.cropRect) = {int32_t(edges.left), int32_t(edges.top), int32_t(edges.right),
                                                   int32_t(edges.bottom)};
    }
    return binned(crop, &data, 0);
}

VYNRECT chooseCrop(HwRequest& request, const OfflineBufferInfos& infos) {
    PictralData& data = request.data;
    // The zoom is cut here only with "ipe_crop" and stage 1; in all other cases the crop is
    // referenceCrop's, and the regions move only if that is asked for or the size changes.
    const int stage = data.param("crop_stage", 0);
    VYNRECT crop;
    if (data.param("ipe_crop", false) && stage == kCropHere) {
        crop = zoomCrop(data);
        coordinateROI(&data, &infos, data.logicMetadata[0], false);
        if (data.param("reset_crop_by_upscale", false) && data.capMode == CAP_MODE_PORTRAIT) {
            data.pParamsHolder->set("crop_type", int{CROP_TYPE_UPSCALE});
            data.pParamsHolder->set("crop_stage", "16");
        }
    } else {
        crop = referenceCrop(request);
        VYN_LOGI(HW_JPEG, "VYN crop stage is: %d, skip ipe crop", stage);
        if (data.param("need_roi_crop", false) || isResized(infos))
            coordinateROI(&data, &infos, data.logicMetadata[0], false);
    }
    // Comes last, because zoomCrop may have replaced data.cropRect and the local HDR is to get the
    // new one.
    if (data.capMode != CAP_MODE_PORTRAIT && data.pLocalHDRInfo) data.pLocalHDRInfo->cropRect = data.cropRect;
    return crop;
}

// ---- the request

// The size and format that the image is to leave the processor with.
OfflineBufferInfos layoutOf(const PictralData& data, AHardwareBuffer* image) {
    const PlaneLock lock(image, kLockReadWrite);
    if (!lock) return {};
    const VynBufferPlanes& in = lock.planes;
    // Sizes from the parameters count only for "ipe_type" 1, which is also the default, and not in
    // the 3x fallback; otherwise the image keeps its size.
    const bool isCropped = !isPortrait3xFallback(data.pParamsHolder) && data.param("ipe_type", 1) == 1;
    const auto wanted = [&](const char* key, uint32_t size) {
        const int value = isCropped ? data.param(key, 0) : 0;
        return value > 0 ? static_cast<uint32_t>(value) : size;
    };
    OfflineBufferInfos infos;
    infos.inFormat = in.format;
    infos.inWidth = in.width;
    infos.inHeight = in.height;
    infos.inStride = infos.outStride = in.planes[0].rowStride;
    infos.inScanline = infos.outScanline = alignedRows(in.height, in.format);
    // The input's format unless another is asked for; NV21 becomes NV12 either way.
    infos.outFormat = data.param<uint32_t>("ipe_output_buffer_format", in.format);
    if (infos.outFormat == kNv21) infos.outFormat = kNv12;
    infos.outWidth = wanted("crop_width", in.width);
    infos.outHeight = wanted("crop_height", in.height);
    return infos;
}

// The processed image, or null.
BufferRef refine(HwRequest& request, const OfflineBufferInfos& infos, HwClient& processor) {
    PictralData& data = request.data;
    AHardwareBuffer* const image = data.vynInputBuff[0].imageBuffer;
    AHardwareBuffer* made = nullptr;
    VYN_LOGI(HW_JPEG, "y2y output.format = %d, set outputFormat = %d.", infos.outFormat, infos.outFormat);
    VYNMemTrace::HardwareBuff::allocate(infos.outWidth, infos.outHeight, infos.outFormat, &made, kImageUsage,
                                        "IPEOutHw", __FILE_NAME__, __LINE__);
    BufferRef output(made);
    if (!output) return nullptr;

    offline::OfflineCameraClient& client = *processor.client;
    const bool dumps = isDumped("persist.camera.ipe.dump");
    // Taken once before the request, so the dumps of input and output carry the same number.
    const int id = static_cast<int>(client.getReqId());
    if (dumps) dumpBuffer(image, "ipe.input", id, id);
    {
        // Lives only to the end of this block, so it is gone before the wait, which gets
        // request.metadata itself.
        const SentMetadata sent(request, "com.kelmar.vyn.tag.filter.y2y");
        // The calls have to keep this order, and the first failure ends the chain; output then
        // frees its buffer and the slot keeps its image.
        if (configure(client, configureInfo(data, infos, request.orientation()), sent) != 0 ||
            client.initOfflineRequest(sent, image, output.get()) != 0 || client.processOfflineRequest() != 0)
            return nullptr;
    }
    if (client.waitCaptureResultCompleted(&data, request.metadata) != 0) return nullptr;
    if (dumps) dumpBuffer(output.get(), "ipe.output", id, id);
    return output;
}

}  // namespace

int hwIPEDoProcess(PictralData* data) {
    HwClient& processor = hwClient(data->param("quick_jpeg_y2y", false) ? HW_REF_IPE : HW_IPE);
    if (processor.create(data) != 0) {
        VYN_LOGE(HW_JPEG, "Create hwIPE Process fail!");
        return -1;
    }
    VYN_LOGI(HW_JPEG, "E");
    // A reference to the slot, so the exchange at the end changes the slot itself.
    AHardwareBuffer*& image = data->vynInputBuff[0].imageBuffer;
    // The image is that of slot 0, while the metadata is chosen by metaIndex.
    camera_metadata* const metadata = logicMetadataOf(*data, data->metaIndex);
    const OfflineBufferInfos infos = layoutOf(*data, image);
    // Tested before this function writes its parameters and tags, so a frame that is turned away
    // doesn't get them.
    if (!isYuv(infos.inFormat) || !isYuv(infos.outFormat) || !metadata) {
        VYN_LOGE(HW_JPEG, "no image for the processor, format: %u", infos.inFormat);
        return -1;
    }
    data->pParamsHolder->set("ipe_input_width", infos.inWidth);
    data->pParamsHolder->set("qcom_isp_aidl", "1");
    HwRequest request(*data, metadata);
    describeScene(request);
    request.mark(true);

    int32_t formerCrop[4];
    // Has to be read before chooseCrop, which can change "crop_stage" to 16.
    const bool restoresCrop = data->param("crop_stage", 0) == kCropRestored;
    const VYNRECT crop = chooseCrop(request, infos);
    // Has to precede setCrop, so that the former region is at hand for restoring it below.
    VYNMetadata::getRecord(metadata, ANDROID_SCALER_CROP_REGION, formerCrop, sizeof(formerCrop));
    request.setCrop(crop);
    request.set("com.kelmar.ipe.sequence", data->param("ipe_type", 1));

    BufferRef refined;
    {
        // Lives only while the hardware works and ends while image is still the old buffer, which
        // the exchange below releases.
        const HighSamples samples(image);
        refined = refine(request, infos, processor);
    }
    // Stands before the test of refined, so stage 256 gets its former region back after a failure,
    // too.
    if (restoresCrop && VYNMetadata::setMetadata(metadata, ANDROID_SCALER_CROP_REGION, formerCrop, 4) == 0)
        VYN_LOGI(HW_JPEG, "reset ANDROID_SCALER_CROP_REGION cropszie: (%d, %d, %d, %d)", formerCrop[0], formerCrop[1],
                 formerCrop[2], formerCrop[3]);
    if (!refined) return -1;
    alignSamples(refined.get(), false);
    // exchange puts the aligned result into the slot and hands back the old image for release.
    // After a failure this line isn't reached, and the slot still has its old image.
    VYN_BUFFER_RELEASE(std::exchange(image, refined.release()));
    return 0;
}

}  // namespace android
