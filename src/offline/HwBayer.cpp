// The camera hardware develops a raw frame.

#include "offline/HwProcess.h"
#include "offline/HwRequest.h"
#include "offline/QcomHardJpegHelper.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <string>
#include <vector>

namespace android {
namespace {

constexpr char kFilter[] = "com.kelmar.vyn.tag.filter.b2y";
constexpr int kDefaultMode = 0x8011, kBinningMode = 0x8030;
constexpr int kPortraitStep = 3;  // "offline_isp_feature"
constexpr int kBokehFeature = FEATURE_TYPE_MFNR;

// "quick_jpeg_b2y" has to stay the same from create to the end of the wait: each caller looks its
// client up anew, and a change in between would send frames to one client and wait for another.
HwClient& clientFor(const PictralData& data) {
    return hwClient(data.param("quick_jpeg_b2y", false) ? HW_REF_B2Y : HW_B2Y);
}

bool isOneOf(int value, std::initializer_list<int> values) {
    return std::find(values.begin(), values.end(), value) != values.end();
}

// ---- what the step is told

void copySensorGains(const HwRequest& request, const camera_metadata* physical) {
    // Works on a request that carries the logic metadata: the three gains of the frame's own
    // camera overwrite the ones there. If they can't be read, the logic ones stay and the frame is
    // developed with them.
    constexpr char kTag[] = "com.kelmar.sensorinfo";
    const VYNVendorTagMap& tags = vendorTags(request.data.pVendorTAG);
    float gains[3];
    const auto tag = tags.find(kTag);
    camera_metadata_ro_entry_t entry;
    // The tag has to be found before tag->second is used. entry is only there for its type; the
    // values come from getRecord, which must fill all 12 bytes, as fewer would leave a gain unset.
    if (tag == tags.end() || !physical || find_camera_metadata_ro_entry(physical, tag->second, &entry) != 0 ||
        VYNMetadata::getRecord(physical, tags, kTag, gains, sizeof(gains)) != sizeof(gains)) {
        VYN_LOGI(HW_JPEG, "get sensorGain from physicMetadata failed, use sensorGain in logicmeta.");
        return;
    }
    VYN_LOGI(HW_JPEG, "set sensorGain: %f %f %f to logcicMeta.", gains[0], gains[1], gains[2]);
    // The count is in units of the tag's type, so the same three floats are 12 in a byte tag and 3
    // otherwise.
    const int count = entry.type == TYPE_BYTE ? sizeof(gains) : std::size(gains);
    if (VYNMetadata::setMetadata(request.metadata, tags, kTag, gains, count) != 0)
        VYN_LOGE(HW_JPEG, "set sensorGain to logicMetadata failed!");
}

// Those of the capture, or in portraits those of the camera itself.
HwRequest requestFor(PictralData& data, int slot) {
    camera_metadata* const physical = data.physicMetadata[slot];
    // Portraits with the switch on develop straight from the physical metadata, and later tags
    // such as the zoom are then written there, too. A portrait without physical metadata falls
    // back to the logic one.
    if (VYNJsonParser::getJsonValue("com.kelmar.b2y.direct", 0, "") != 0 && data.capMode == CAP_MODE_PORTRAIT &&
        physical) {
        VYN_LOGI(HW_JPEG, "physicalMeta directly to B2Y");
        return {data, physical};
    }
    const HwRequest request(data, data.logicMetadata[slot]);
    copySensorGains(request, physical);
    return request;
}

void tellZoom(const HwRequest& request) {
    const PictralData& data = request.data;
    const __tag_rect& crop = data.cropRect;
    const int32_t region[] = {crop.left, crop.top, crop.right, crop.bottom};
    if (VYNMetadata::setMetadata(request.metadata, vendorTags(data.pVendorTAG),
                                 "com.kelmar.supernight.reprocess.cropRegion", region, 4) == 0)
        VYN_LOGI(HW_JPEG, "set metadata: com.kelmar.supernight.reprocess.cropRegion, value: [%d %d %d %d]", region[0],
                 region[1], region[2], region[3]);
    else
        VYN_LOGE(HW_JPEG, "failed to set metadata: com.kelmar.supernight.reprocess.cropRegion");
    const float zoom = data.param("zoom_ratio", 1.0f);
    if (VYNMetadata::setMetadata(request.metadata, ANDROID_CONTROL_ZOOM_RATIO, &zoom, 1) == 0)
        VYN_LOGI(HW_JPEG, "set metadata: ANDROID_CONTROL_ZOOM_RATIO, value: %f", zoom);
    else
        VYN_LOGE(HW_JPEG, "failed to set metadata: ANDROID_CONTROL_ZOOM_RATIO");
}

void describeScene(HwRequest& request) {
    // Writes its tags into the request's metadata, so it has to run before openSession, which
    // configures the session with this metadata, and before the frame is sent.
    const PictralData& data = request.data;
    request.orientation();
    request.setNoiseReduction(ANDROID_NOISE_REDUCTION_MODE_FAST);
    if (data.param("ipe_crop", false)) tellZoom(request);
    request.set("com.kelmar.vyn.offline.isp.feature", data.param("offline_isp_feature", 0));
    request.set("com.kelmar.vyn.feature.type", data.param("capture_feature_type", 0));
    if (data.param("quick_jpeg_b2y", false) && data.param("is_quad_to_binning_done", false) && isQcomPlatform())
        request.set("com.qti.sensorbps.mode_index", 1);
    request.mark(true);
    if (data.param("raw_remosaic_done", false))
        request.setQuietly("com.kelmar.quad2binning", 1, "set com.kelmar.quad2binning failed");
}

// ---- the crop

bool needsZoomCrop(PictralData& data, int index) {
    const int feature = data.param("capture_feature_type", 0);
    // Without the parameter base is -1: no slot is the base then, but slot 0 still passes index ==
    // base + 1 below. With base 2, slots 2 and 3 pass.
    const int base = data.param("copied_base_frame_index", -1);
    const bool isBase = base == index;
    if (data.param("operation_mode", kDefaultMode) == kBinningMode && isBase &&
        (isOneOf(feature, {FEATURE_TYPE_TR, FEATURE_TYPE_TR2D}) || (feature == kBokehFeature && isBinnedBokeh(data))))
        return true;
    // kBokehFeature is tested for every slot, the other three features only for the base frame and
    // the one after it; in each case isBokehCropped decides. A false here still leaves the two
    // tests below.
    if ((feature == kBokehFeature ||
         ((isBase || index == base + 1) &&
          isOneOf(feature, {FEATURE_TYPE_TR, FEATURE_TYPE_TR2D, FEATURE_TYPE_TRIZ2DQBC}))) &&
        isBokehCropped(&data, index))
        return true;
    if (data.param("offline_isp_feature", 0) == kPortraitStep && isPortraitZoomed(data)) return true;
    return data.param("is_from_camera_extension", false) && isAlgoEnabled(&data, ALGO_TYPE_COUPLE_HDR);
}

VYNRECT chooseCrop(PictralData& data, const OfflineBufferInfos& infos, int index, int metadataSlot,
                   const VYNRECT* wanted) {
    const auto moveRegions = [&] { coordinateROI(&data, &infos, data.logicMetadata[metadataSlot], true); };
    VYNRECT crop;
    // The first case that fits decides: the caller's crop, the zoom's, none for the base frame in
    // binning mode, and last a mere move of the regions. A caller's rectangle with a zero side
    // counts as no wish.
    if (wanted && wanted->width != 0 && wanted->height != 0) {
        crop = binned(*wanted, &data, 0);
        moveRegions();
    } else if (needsZoomCrop(data, index)) {
        if (VYNCropUtils::getCropRegion(&data, crop, index, true) != 0) return {};
        crop = binned(crop, &data, index);
        moveRegions();
    } else if (data.param("operation_mode", kDefaultMode) == kBinningMode &&
               data.param("copied_base_frame_index", -1) == index) {
        // This case stands before the next one, so the base frame's regions stay unmoved even with
        // "ipe_crop" or a new size.
        VYN_LOGI(HW_JPEG, "needn't Cal CropRegion");
    } else if (data.param("ipe_crop", false) || isResized(infos)) {
        moveRegions();
    }
    return crop;
}

// What the local HDR of a raw merge has to know of it.
void keepLocalHdrCrop(const PictralData& data, const VYNRECT& crop) {
    // A missing version counts as the first, just as 0 and 1 do. With another version, without
    // local HDR or with the switch off, its cropRect stays as it is.
    const auto version = VYNJsonParser::getInts("com.kelmar.vyn.turboraw.version", "");
    const bool isFirstVersion = version.empty() || version[0] == 0 || version[0] == 1;
    if (!data.pLocalHDRInfo || !isFirstVersion ||
        !VYNJsonParser::getJsonValue("com.kelmar.vyn.turbohdr.israw2raw", false, ""))
        return;
    const CropEdges edges = edgesOf(crop);
    static_cast<__tag_rect&>(data.pLocalHDRInfo->cropRect) = {int32_t(edges.left), int32_t(edges.top),
                                                              int32_t(edges.right), int32_t(edges.bottom)};
    VYN_LOGI(HW_JPEG, "Raw2Yuv localhdr cropRect, left: %d, top: %d, right: %d, bottom: %d", int32_t(edges.left),
             int32_t(edges.top), int32_t(edges.right), int32_t(edges.bottom));
}

// ---- sizes and formats

void chooseOutput(const PictralData& data, bool useInputSize, OfflineBufferInfos& infos) {
    // Has to run before chooseInputSize: the sizes fall back to infos.inWidth and inHeight, which
    // here are still those of the buffer and not those of the snapshot tag.
    const bool isPortraitStep = data.param("offline_isp_feature", 0) == kPortraitStep;
    const auto size = [&](const char* key, const char* portraitKey, uint32_t inputSize) {
        // A wish of 0 or less counts as none. With an input width of 4096 and "crop_width" 4000
        // the result is 4000; with useInputSize it is 4096, except in the portrait step, where
        // "b2y_crop_width" comes before the input's size.
        const int wanted = useInputSize ? 0 : data.param(key, 0);
        if (wanted > 0) return static_cast<uint32_t>(wanted);
        return isPortraitStep ? data.param<uint32_t>(portraitKey, inputSize) : inputSize;
    };
    infos.outWidth = size("crop_width", "b2y_crop_width", infos.inWidth);
    infos.outHeight = size("crop_height", "b2y_crop_height", infos.inHeight);
    infos.outFormat = data.param<uint32_t>("r2y_output_format", 0);
    if (infos.outFormat == 0)
        infos.outFormat = !isPortraitStep && data.param("ultra_hdr_enable", false) ? kP010 : kNv12;
    if (infos.outFormat == kNv21) infos.outFormat = kNv12;
}

void chooseInputSize(const HwRequest& request, bool useInputSize, OfflineBufferInfos& infos) {
    constexpr int kWholeFrameFeature = FEATURE_TYPE_RMSCMFF;
    PictureSize size{infos.inWidth, infos.inHeight};
    if (useInputSize || request.data.param("capture_feature_type", 0) == kWholeFrameFeature ||
        !readSnapshotSize(request.metadata, vendorTags(request.data.pVendorTAG), size)) {
        VYN_LOGI(HW_JPEG, "getHDRAlgoMetaData ainight.snapshot.size is null, use the origin size of input");
        return;
    }
    // Only chooseCrop works with this size. openSession still gets the buffer's own size from
    // input, and the output size is settled already.
    infos.inWidth = size.width;
    infos.inHeight = size.height;
    VYN_LOGI(HW_JPEG, "iWidth = %d iHeight = %d", infos.inWidth, infos.inHeight);
}

BufferRef allocateOutput(const OfflineBufferInfos& infos) {
    // The buffer can be larger than the picture: with an alignment of 64 a width of 1000 becomes
    // 1024. infos keeps 1000, which is why width and height travel next to the buffer later.
    const uint32_t alignment = QcomHardJpegHelper::getInstance().mPlatformAlignment;
    AHardwareBuffer* made = nullptr;
    VYNMemTrace::HardwareBuff::allocate(roundUp(infos.outWidth, alignment), roundUp(infos.outHeight, alignment),
                                        infos.outFormat, &made, kImageUsage, "B2YOutHw", __FILE_NAME__, __LINE__);
    return BufferRef(made);
}

int openSession(const HwRequest& request, int slot, const VynBufferDesc& input, const OfflineBufferInfos& infos) {
    // Takes the same way as a caller that prepares the session beforehand, so a session that
    // already fits is kept.
    VynBufferDesc output;
    output.format = infos.outFormat;
    output.width = infos.outWidth;
    output.height = infos.outHeight;
    return hwB2YCreateProcessorImpl(&request.data, slot, input, output, request.metadata);
}

}  // namespace

int getInputCameraId(PictralData* data, int index) {
    // Only for bokeh does the slot matter. There the position of its sensor's name in the
    // configured list counts, so the third name gives physic2Logic(2); then the role; and what
    // neither settles gets the camera of the whole capture.
    if (!isAlgoEnabled(data, ALGO_TYPE_BOKEH)) return physic2Logic(data->physicCameraId);
    if (const camera_metadata* const physical = data->physicMetadata[index]) {
        const std::string sensor = getSensorName(physical, data->pVendorTAG);
        VYN_LOGI(HW_JPEG, "physic sensor: %s", sensor.c_str());
        const auto sensors = VYNJsonParser::getTexts("com.kelmar.vyn.turbohdr.sensorName", "");
        const auto found = std::find(sensors.begin(), sensors.end(), sensor);
        if (found != sensors.end()) return physic2Logic(static_cast<int>(found - sensors.begin()));
    }
    // These are final numbers that don't pass through physic2Logic. Role 1 has no case and ends at
    // the fallback, like the other unlisted roles.
    switch (data->vynInputBuff[index].role) {
        case 0:
            return 2;
        case 2:
            return 3;
        case 3:
            return 4;
    }
    return physic2Logic(data->physicCameraId);
}

int hwB2YCreateProcessorImpl(PictralData* data, int index, const VynBufferDesc& input, const VynBufferDesc& output,
                             camera_metadata* metadata) {
    HwClient& converter = clientFor(*data);
    if (index < 0 || index >= kMaxInputFrames || converter.create(data) != 0) return -1;
    offline::OfflineCameraClient& client = *converter.client;
    // Without metadata the call only connects and makes the client; no session is configured yet.
    if (!metadata) return 0;

    HwRequest request(*data, metadata);
    const OfflineBufferInfos infos{input.format,  input.width,  input.height,  0, 0,
                                   output.format, output.width, output.height, 0, 0};
    offline::ConfigureInfo info = configureInfo(*data, infos, request.orientation());
    info.cameraId = getInputCameraId(data, index);
    if (!client.needReConfigure(info)) return 0;
    finishB2Y(data);  // frames of another kind, whose session ends
    request.mark(true);
    return configure(client, info, SentMetadata(request, kFilter)) == 0 ? 0 : -1;
}

// Waits for what the client of this kind of capture still has under way. Without a client there is
// nothing to wait for, and that counts as success.
int finishB2Y(PictralData* data) {
    offline::OfflineCameraClient* const client = clientFor(*data).client;
    return client ? client->waitCaptureResultCompleted(nullptr, nullptr) : 0;
}

// Sends one frame and returns at once unless it is the last, which waits. A burst therefore needs
// a last frame, or finishB2Y, before data goes: the results are put into outputSlot later, through
// the slot's address.
int hwB2YDoProcess(PictralData* data, int inputSlot, int metadataSlot, int outputSlot, bool useInputSize, VYNRECT* crop,
                   bool isLast) {
    VYN_LOGI(HW_JPEG, "E");
    const VynBufferDesc input = inputDesc(*data, inputSlot);
    if (input.format != kRaw10 && input.format != kRaw16) {
        VYN_LOGE(HW_JPEG, "frame %d is no raw image, format: %u", inputSlot, input.format);
        return -1;
    }
    HwRequest request = requestFor(*data, metadataSlot);
    if (!request.metadata) return -1;
    OfflineBufferInfos infos;
    infos.inFormat = input.format;
    infos.inWidth = input.width;
    infos.inHeight = input.height;
    chooseOutput(*data, useInputSize, infos);
    chooseInputSize(request, useInputSize, infos);
    BufferRef output = allocateOutput(infos);
    if (!output) return -1;

    // Read before sending, because mLastReqId gets a new value after the wait; the dump and the
    // result carry this one id.
    const auto id = static_cast<int>(QcomHardJpegHelper::getInstance().mLastReqId);
    AHardwareBuffer* const image = data->vynInputBuff[inputSlot].imageBuffer;
    if (isDumped("persist.camera.b2y.dump")) dumpBuffer(image, "b2y.input", id, id);
    describeScene(request);
    if (openSession(request, inputSlot, input, infos) != 0) return -1;
    // Follows openSession, so this crop goes to the frame's request and takes no part in
    // configuring the session.
    const VYNRECT region = chooseCrop(*data, infos, inputSlot, metadataSlot, crop);
    keepLocalHdrCrop(*data, region);
    request.setCrop(region);

    auto** const slot = reinterpret_cast<void**>(&data->vynInputBuff[outputSlot].imageBuffer);
    const auto width = static_cast<int>(infos.outWidth), height = static_cast<int>(infos.outHeight);
    offline::OfflineCameraClient& client = *clientFor(*data).client;
    int result = client.initOfflineRequest(SentMetadata(request, kFilter), image, output.get());
    if (result == 0) result = client.processOfflineRequest(isLast, slot, output.get(), width, height);
    if (result != 0) {
        VYN_LOGE(HW_JPEG, "send b2y request failed");
        return result;
    }
    if (!isLast) {
        // From here on the buffer belongs to the callback. Without the release, BufferRef would
        // free it on return while the hardware may still write into it.
        output.release();
        VYN_LOGI(HW_JPEG, "return after send request, result will be processed in callback");
        return 0;
    }
    result = client.waitCaptureResultCompleted(data, request.metadata);
    QcomHardJpegHelper::getInstance().mLastReqId = static_cast<uint32_t>(client.getReqId());
    // The last frame ends the same way as the others, whose callback is this very function. After
    // a failure output keeps its buffer and frees it, and the slot stays as it was.
    if (result == 0)
        QcomHardJpegHelper::b2yProcessResult(slot, output.release(), width, height, id);
    else
        VYN_LOGE(HW_JPEG, "b2y process failed");
    return result;
}

}  // namespace android
