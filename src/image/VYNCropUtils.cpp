/*
 * Works out which part of the sensor or of the input image a picture shows. The crop region
 * functions choose between two platforms: one starts from the crop regions tag, shifts it and
 * keeps margins, the other tries the application's parameters, the zoom record and the scaler crop
 * in turn. On both, a composition named by the application narrows the crop. The two
 * getInputCropRegion functions are a separate path, which scales a rectangle from a reference
 * window to the input's size. Nothing is kept between calls, as data travels in PictralData and
 * the out parameters.
 */
#include <pictral/VYNCropUtils.h>

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>

namespace android {
namespace {

// Also given when there is no data at all.
constexpr int kMissingTag = 22;
constexpr const char* kReferenceSizeTag = "org.quic.camera2.ref.cropsize.RefCropSize";

struct Margins {
    int64_t left = 0, top = 0, right = 0, bottom = 0;

    // For the log; the crop itself uses the four margins one by one.
    int64_t largest() const { return std::max({left, top, right, bottom, int64_t{0}}); }
};

// The size of an input's picture: of its buffer, or the smaller one that the night mode names.
PictureSize snapshotSize(const PictralData& data, const camera_metadata* metadata, int index, const char* function) {
    const VynBufferDesc desc = inputDesc(data, index);
    PictureSize size{desc.width, desc.height};
    // The call replaces the buffer's size only by one that fits within it. A missing tag is logged
    // but does no harm, as the buffer's size stays.
    if (!readSnapshotSize(metadata, vendorTags(data.pVendorTAG), size))
        VYN_LOG_AS(ERROR, LOGIC, function,
                   "getHDRAlgoMetaData ainight.snapshot.size is null, use the size of input image");
    return size;
}

// Moves the crop as the camera moved the picture, each axis only if it then begins inside. Whether it moved vertically.
bool shiftCrop(const PictralData& data, const camera_metadata* metadata, CropEdges& crop, const char* function) {
    const VYNVendorTagMap& tags = vendorTags(data.pVendorTAG);
    // The tag with the output shift has precedence, and the record of several cameras stands in
    // for it.
    std::optional<IntPair> shift = readPair(metadata, tags, "com.kelmar.snapshot.outputshift");
    if (shift) {
        VYN_LOG_AS(INFO, LOGIC, function, "outputshift: %d, %d", shift->first, shift->second);
    } else if (const auto cameras = readCameraCrops(metadata, tags, kOpticalZoomTag)) {
        shift = {cameras->shiftX, cameras->shiftY};
        VYN_LOG_AS(INFO, LOGIC, function, "isMulticamera, shift: %d, %d", shift->first, shift->second);
    } else {
        // Camera 1 may lack a shift without an error in the log.
        if (data.cameraId != 1) VYN_LOG_AS(ERROR, LOGIC, function, "shift info not found!");
        return false;
    }
    auto move = [](int64_t& start, int64_t& end, int32_t by) {
        // A start of exactly 0 is refused as well: 100 moved by -100 stays at 100. Both edges move
        // together, so the size is kept.
        if (start + by <= 0) return false;
        start += by;
        end += by;
        return true;
    };
    // The horizontal outcome is not reported; qcomCropRegion asks about the vertical one.
    move(crop.left, crop.right, shift->first);
    return move(crop.top, crop.bottom, shift->second);
}

// What the algorithms cut off a turbo-HDR picture, in pixels of the sensor.
Margins turboMargins(const __tag_rect& turbo, const PictureSize& size, int64_t factor, bool apply,
                     const char* function) {
    const int64_t width = size.width, height = size.height;
    // The rectangle must have an extent and end within the picture, otherwise right and bottom
    // margins could be negative. For a picture of 4000 x 3000, a rectangle with the edges 16, 12,
    // 3984, 2988 and a factor of 2, the margins are 32, 24, 32 and 24.
    if (apply && turbo.right >= 1 && turbo.bottom >= 1 && width >= turbo.right && height >= turbo.bottom)
        return {turbo.left * factor, turbo.top * factor, (width - turbo.right) * factor,
                (height - turbo.bottom) * factor};
    VYN_LOG_AS(ERROR, LOGIC, function, "no need to crop!");
    return {};
}

// The part of the sensor that the picture shows at a zoom of 1, in its middle. None when the picture is larger in one
// direction; one that is larger in both is taken for the whole sensor.
std::optional<CropEdges> zoomArea(const CropRegions& regions, PictureSize size, int64_t factor, const char* function) {
    const int64_t fullWidth = regions.fullWidth(), fullHeight = regions.fullHeight();
    // The factor turns pixels of the picture into pixels of the sensor.
    int64_t width = size.width * factor, height = size.height * factor;
    if (fullWidth < width && fullHeight < height) {
        // Rounded down to a multiple of the factor, so that the area is a whole number of picture
        // pixels: 8001 with a factor of 2 becomes 8000.
        width = fullWidth / factor * factor;
        height = fullHeight / factor * factor;
        VYN_LOG_AS(INFO, LOGIC, function, "snapshotSize: %dx%d, qcfaFactor: %d, sensorFullArraySize: %dx%d",
                   int(width / factor), int(height / factor), int(factor), int(fullWidth), int(fullHeight));
    }
    if (fullWidth < width || fullHeight < height) return {};
    // Half of what is left over goes to each side. A picture of 4000 x 3000 on a sensor of 8000 x
    // 6000 begins at 2000, 1500 with a factor of 1.
    const int64_t left = (fullWidth - width) >> 1, top = (fullHeight - height) >> 1;
    return CropEdges{left, top, left + width, top + height};
}

// A crop that leaves less than the margins to the area gives them up itself, on all sides.
void keepMargins(CropEdges& crop, const CropEdges& area, const Margins& cut, bool logArea, const char* function) {
    // An edge that lies outside of the area leaves no margin, not a negative one.
    auto between = [](int64_t inner, int64_t outer) { return std::max<int64_t>(0, inner - outer); };
    const Margins left{between(crop.left, area.left), between(crop.top, area.top), between(area.right, crop.right),
                       between(area.bottom, crop.bottom)};
    if (logArea)
        VYN_LOG_AS(INFO, LOGIC, function,
                   "ZoomToSensorMargin: [%d, %d, %d, %d], cropMargin: [%d, %d, %d, %d], sensorActiveArray: "
                   "(%d/%d,%d/%d)",
                   int(left.left), int(left.top), int(left.right), int(left.bottom), int(cut.left), int(cut.top),
                   int(cut.right), int(cut.bottom), int(area.left), int(area.top), int(area.width()),
                   int(area.height()));
    else
        VYN_LOG_AS(INFO, LOGIC, function, "ZoomToSensorMargin: [%d, %d, %d, %d], cropMargin: [%d, %d, %d, %d]",
                   int(left.left), int(left.top), int(left.right), int(left.bottom), int(cut.left), int(cut.top),
                   int(cut.right), int(cut.bottom));
    // One side that is short is enough to cut all four, and by the full margins rather than by the
    // missing part. In an area from 0 to 4000 with margins of 16, a crop from 10 to 3990 becomes
    // 26 to 3974, while one from 100 to 3900 stays.
    if (left.left < cut.left || left.top < cut.top || left.right < cut.right || left.bottom < cut.bottom)
        crop = {crop.left + cut.left, crop.top + cut.top, crop.right - cut.right, crop.bottom - cut.bottom};
    VYN_LOG_AS(INFO, LOGIC, function, "Margin:%d Crop left/top - right/bottom: (%d/%d,%d/%d), width/height: (%d/%d)",
               int(cut.largest()), int(crop.left), int(crop.top), int(crop.right), int(crop.bottom), int(crop.width()),
               int(crop.height()));
}

// The high-resolution form reads the first input's metadata only and measures from the active array.
int qcomCropRegion(PictralData& data, VYNRECT& out, int index, bool applyTurboMargin, bool highResolution) {
    // The helpers log under this name, so that their lines can be told apart by the form that
    // called them.
    const char* const function = highResolution ? "getQCOMCropRegionHR" : "getQCOMCropRegion";
    const camera_metadata* const logic = logicMetadataOf(data, highResolution ? 0 : index);
    // The crop tag and the shift are read from this block, the night snapshot's size from the
    // logical one. In the high-resolution form both are the same.
    const camera_metadata* const metadata = highResolution ? logic : getMetadataAddr(&data, index);
    // At least 1, because the factor multiplies the sizes and zoomArea divides by it.
    const int64_t factor = std::max(1, getQCFAFactor(&data, highResolution ? 0 : index));

    const auto regions = readCropRegions(metadata, vendorTags(data.pVendorTAG));
    // Leaves without touching out, so the caller has to look at the result before using the
    // rectangle.
    if (!regions) {
        VYN_LOG_AS(ERROR, LOGIC, function, "cropregions.crop_regions is invalid!");
        return kMissingTag;
    }
    const RECT &given = regions->crop, &active = regions->activeArray;
    if (highResolution)
        VYN_LOG_AS(INFO, LOGIC, function, "crop_regions Crop left/top - width/height: (%d/%d,%d/%d)", given.left,
                   given.top, given.width, given.height);
    else
        VYN_LOG_AS(INFO, LOGIC, function,
                   "crop_regions Crop left/top - width/height: (%d/%d,%d/%d), sensorActiveArray: (%d/%d,%d/%d)",
                   given.left, given.top, given.width, given.height, active.left, active.top, active.width,
                   active.height);

    CropEdges crop = edgesOf(given);
    // The shift has to stand on the left of the condition, since it moves the crop in both forms.
    // The extra row at the bottom is for the high-resolution form, when the crop was not moved
    // vertically.
    if (!shiftCrop(data, metadata, crop, function) && highResolution) ++crop.bottom;

    // The buffer is that of the requested index in both forms, even where the metadata comes from
    // the first input.
    const PictureSize size = snapshotSize(data, logic, index, function);
    const __tag_rect& turbo = data.cropRect;
    if (highResolution)
        VYN_LOG_AS(INFO, LOGIC, function, "snapshotSize: %dx%d, qcfaFactor :%d", size.width, size.height, int(factor));
    else
        VYN_LOG_AS(INFO, LOGIC, function,
                   "snapshotSize: %dx%d, qcfaFactor: %d, info: (%d, %d, %d, %d), cropRect: (%d, %d, %d, %d), "
                   "desc: %ux%u",
                   size.width, size.height, int(factor), int(crop.left), int(crop.top), int(crop.right),
                   int(crop.bottom), turbo.left, turbo.top, turbo.right, turbo.bottom, inputDesc(data, index).width,
                   inputDesc(data, index).height);

    const Margins cut = turboMargins(turbo, size, factor, applyTurboMargin, function);
    // zoomArea may give nothing, and then the margins are not applied.
    const std::optional<CropEdges> area = highResolution ? edgesOf(active) : zoomArea(*regions, size, factor, function);
    // A crop no larger than two opposite margins together would end up empty or turned inside out,
    // so it is left alone.
    if (area && crop.width() > cut.left + cut.right && crop.height() > cut.top + cut.bottom)
        keepMargins(crop, *area, cut, !highResolution, function);
    else if (highResolution)
        VYN_LOG_AS(ERROR, LOGIC, function, "no need to crop!");

    // Comes after the margins, so the ratios refer to what is left of the crop.
    if (cropToComposition(data, crop))
        VYN_LOG_AS(INFO, HW_JPEG, function, "cropRect from app(%d, %d, %d, %d)", int(crop.left), int(crop.top),
                   int(crop.right), int(crop.bottom));
    if (!highResolution)
        VYN_LOG_AS(INFO, LOGIC, function, "cropWidth: %d, cropHeight: %d",
                   int(data.param<int>("crop_width", 0) * factor), int(data.param<int>("crop_height", 0) * factor));
    // Edges left of or above the origin are cut off here; until now they could be negative.
    out = crop.rect();
    VYN_LOG_AS(DEBUG, LOGIC, function, "effectiveCropRegion : (%d, %d, %d, %d)", out.left, out.top, out.width,
               out.height);
    return 0;
}

// ---- the other platform

void logCamera(const CameraCrops& cameras, const CameraCrop& camera, bool scanned) {
    const RECT &crop = camera.crop, &active = camera.activeArray;
    // Each camera looked at is logged with its active array, the chosen one without.
    if (scanned)
        VYN_LOG_AS(INFO, ALGO_ISPDEVICE, "getMTKCropRegion",
                   "frameId: %d, numInputs: %d, cameraId: %d, masterCameraId: %d, cropRegion: <%d, %d, %d, %d>, "
                   "activeArraySize: <%d, %d, %d, %d>",
                   cameras.frameId, cameras.inputs, camera.cameraId, camera.masterCameraId, crop.left, crop.top,
                   crop.width, crop.height, active.left, active.top, active.width, active.height);
    else
        VYN_LOG_AS(INFO, ALGO_ISPDEVICE, "getMTKCropRegion",
                   "frameId: %d, numInputs: %d, cameraId: %d, masterCameraId: %d, cropRegion: <%d, %d, %d, %d>",
                   cameras.frameId, cameras.inputs, camera.cameraId, camera.masterCameraId, crop.left, crop.top,
                   crop.width, crop.height);
}

// The last camera in use that is the master, or that is none; the first one when there is no such camera.
const CameraCrop& chooseCamera(const CameraCrops& cameras, bool master) {
    // Camera 0 is the fallback, so the list must not be empty; zoomedCrop checks that before the
    // call.
    int chosen = 0;
    // Runs on after a match, so that the last one wins and the log shows each camera in use.
    for (int i = 0; i < cameras.inputs; ++i) {
        logCamera(cameras, cameras.cameras[i], true);
        if (cameras.cameras[i].isMaster() == master) chosen = i;
    }
    logCamera(cameras, cameras.cameras[chosen], false);
    return cameras.cameras[chosen];
}

// Takes the crop of one camera from the zoom record. Without a record or cameras the result is all
// zero, which makes getMTKCropRegion turn to the scaler crop.
CropEdges zoomedCrop(const PictralData& data, const camera_metadata* metadata, int index) {
    const VYNVendorTagMap& tags = vendorTags(data.pVendorTAG);
    const auto cameras = readCameraCrops(metadata, tags, kZoomParamTag);
    if (!cameras || cameras->cameras.empty()) {
        VYN_LOG_AS(INFO, ALGO_ISPDEVICE, "getMTKCropRegion",
                   "get metadata 'com.kelmar.vyn.optical.zoom.param is null'");
        return {};
    }
    // The number of frames stands in for a base frame that isn't named.
    const int base = data.param<int>("copied_base_frame_index", data.frameNum);
    // In portrait mode the input right after the base frame belongs to the other camera: with a
    // base of 3, index 4 gets the crop of one that is not the master.
    const bool second = index - 1 == base && data.capMode == CAP_MODE_PORTRAIT;
    const CameraCrop& camera = chooseCamera(*cameras, !second);
    CropEdges crop = edgesOf(camera.crop);
    // The shift replaces the crop's position by one around the middle of the active array, and the
    // size stays.
    if (const auto shift = readPair(metadata, tags, "com.kelmar.display.eis.shift"))
        centreShifted(crop, camera.activeArray, *shift, "getMTKCropRegion");
    return crop;
}

// The last source for a crop: first the vendor's tag, then the scaler crop region of the platform.
// The rectangle has no value until one of them has been read whole, and if neither was, the result
// is all zero.
CropEdges scalerCrop(PictralData& data, const camera_metadata* metadata) {
    constexpr const char* kVendorTag = "com.mediatek.control.capture.scalerCropRegion";
    constexpr uint32_t kScalerCropRegion = 0xD0000;
    RECT crop;
    const bool vendor =
        VYNMetadata::getRecord(metadata, vendorTags(data.pVendorTAG), kVendorTag, &crop, sizeof(crop)) == sizeof(crop);
    if (!vendor) {
        // In portrait mode the physical camera's metadata is preferred for the second tag, if
        // there is any.
        const bool ofCamera = data.capMode == CAP_MODE_PORTRAIT && data.physicMetadata[0];
        if (VYNMetadata::getRecord(ofCamera ? data.physicMetadata[0] : metadata, kScalerCropRegion, &crop,
                                   sizeof(crop)) < sizeof(crop))
            return {};
    }
    VYN_LOG_AS(INFO, ALGO_ISPDEVICE, "getMTKCropRegion", "get metadata %s: <%d, %d, %d, %d>",
               vendor ? kVendorTag : "ANDROID_SCALER_CROP_REGION", crop.left, crop.top, crop.width, crop.height);
    return edgesOf(crop);
}

// Looks at the position too: a rectangle without a size but away from the origin doesn't count as
// zero.
bool isZero(const VYNRECT& rect) { return !(rect.left | rect.top | rect.width | rect.height); }

// Limits a crop to the rectangle that turbo HDR left. A crop of 4000 x 3000 at the origin and a
// rectangle with the edges 16, 12, 3984, 2988 give 16, 12 with a size of 3968 x 2976.
void applyTurboRect(const PictralData& data, VYNRECT& rect) {
    const __tag_rect& turbo = data.cropRect;
    const VYNRECT whole = edgesOf(turbo).rect();
    if (isZero(rect)) {
        // Without a crop the picture has the rectangle's size, counted from its own origin.
        rect = {0, 0, whole.width, whole.height};
        return;
    }
    rect.left = std::max(rect.left, whole.left);
    rect.top = std::max(rect.top, whole.top);
    // With such an algorithm the position is still adjusted, but the size is kept.
    if (data.param<int>("specific_vyn_process_algo", 0) != 0) return;
    // An axis without an extent sets no limit, as it would otherwise shrink the crop to 0.
    if (turbo.right > turbo.left) rect.width = std::min(rect.width, whole.width);
    if (turbo.bottom > turbo.top) rect.height = std::min(rect.height, whole.height);
}

}  // namespace

int VYNCropUtils::getCropRegion(PictralData* data, VYNRECT& out, int index, bool applyTurboMargin) {
    if (!data) return kMissingTag;
    if (!isMTKPlatform()) return qcomCropRegion(*data, out, index, applyTurboMargin, false);
    // Reports no failure on this platform; a crop that wasn't found shows as a rectangle of zeros
    // or as the turbo rectangle's size.
    getMTKCropRegion(data, out, index, applyTurboMargin);
    return 0;
}

int VYNCropUtils::getCropRegionHR(PictralData* data, VYNRECT& out, int index) {
    if (!data) return kMissingTag;
    // The turbo margins are applied here without a choice.
    if (!isMTKPlatform()) return qcomCropRegion(*data, out, index, true, true);
    getMTKCropRegion(data, out, index, true);
    return 0;
}

void getMTKCropRegion(void* procData, VYNRECT& out, int index, bool applyTurboMargin) {
    // Cleared first, so that a call without data gives zeros and not the caller's old values.
    // procData has to point to a PictralData.
    out = {};
    if (!procData) return;
    PictralData& data = *static_cast<PictralData*>(procData);
    const camera_metadata* const metadata = logicMetadataOf(data, index);
    const auto width = data.param<int>("crop_region_width", 0), height = data.param<int>("crop_region_height", 0);
    CropEdges crop;
    // The parameters count only with both a width and a height. When turbo raw re-zooms, they are
    // passed over in favour of the zoom record.
    if (width && height && !VYNCropUtils::isTurboRawReScene(&data)) {
        const RECT given{data.param<int>("crop_region_left", 0), data.param<int>("crop_region_top", 0), width, height};
        VYN_LOGI(ALGO_ISPDEVICE, "cropRegion: [%d %d %d %d]", given.left, given.top, given.width, given.height);
        crop = edgesOf(given);
    } else {
        crop = zoomedCrop(data, metadata, index);
    }
    // An empty crop stays empty through this step, so the fallback below still sees it. A crop
    // from the scaler tag is taken as it is, without the composition.
    if (cropToComposition(data, crop))
        VYN_LOGI(HW_JPEG, "cropRect from app(%d, %d, %d, %d)", int(crop.left), int(crop.top), int(crop.width()),
                 int(crop.height()));
    if (isZero(crop.rect())) crop = scalerCrop(data, metadata);
    out = crop.rect();
    // Works on the finished rectangle, since it has to tell a crop of zeros from a real one.
    if (applyTurboMargin) applyTurboRect(data, out);
}

// ---- crops of a reference window, scaled to the image

int VYNCropUtils::getInputCropRegion(PictralData* data, VYNRECT& rect, PictureSize& fullSize, int index) {
    if (!data) return 0;
    const VynBufferDesc desc = inputDesc(*data, index);
    // The caller's size is used if both numbers are set, otherwise that of the buffer. fullSize
    // itself is not written.
    const PictureSize full = fullSize.width && fullSize.height ? fullSize : PictureSize{desc.width, desc.height};
    const camera_metadata* const metadata = logicMetadataOf(*data, index);
    const VYNVendorTagMap& tags = vendorTags(data->pVendorTAG);
    // With the image as its own reference the rectangle keeps its numbers, which is what happens
    // when no tag is found.
    PictureSize reference = full;
    if (isMTKPlatform()) {
        const auto cameras = readCameraCrops(metadata, tags, kOpticalZoomTag);
        if (!cameras) VYN_LOGE(LOGIC, "'com.kelmar.InputMetadataOpticalZoomVYN' not found");
        // A record without a master among the cameras in use leaves the reference at the image's
        // size.
        if (const CameraCrop* master = cameras ? cameras->lastMaster() : nullptr)
            reference = {uint32_t(master->activeArray.width), uint32_t(master->activeArray.height)};
    } else if (const auto size = readPair(metadata, tags, kReferenceSizeTag)) {
        reference = {uint32_t(size->first), uint32_t(size->second)};
    } else {
        VYN_LOGE(LOGIC, "'SAT_QCOM_REF_CROPSIZE' not found");
    }
    // Scales in place: a width of 1000 in a reference of 4000 becomes 500 in an image of 2000. The
    // right side is computed in full before rect is overwritten.
    rect = {scaled(rect.left, full.width, reference.width), scaled(rect.top, full.height, reference.height),
            scaled(rect.width, full.width, reference.width), scaled(rect.height, full.height, reference.height)};
    VYN_LOGI(LOGIC,
             "fullInputWidth: %d, fullInputHeight: %d, ActivityArraySize: [%d, %d], cropRegion: "
             "[left/top/width/height][%d, %d, %d, %d]",
             full.width, full.height, reference.width, reference.height, rect.left, rect.top, rect.width, rect.height);
    return 0;
}

// Unlike the other overload, this one keeps the input rectangle, lets the night snapshot's size
// stand for the image, and knows one reference tag whatever the platform.
int VYNCropUtils::getInputCropRegion(PictralData* data, const VYNRECT& in, VYNRECT& out, int index) {
    if (!data) return kMissingTag;
    const camera_metadata* const metadata = getMetadataAddr(data, index);
    const PictureSize full = snapshotSize(*data, metadata, index, __func__);
    const auto reference = readPair(metadata, vendorTags(data->pVendorTAG), kReferenceSizeTag);
    // Without a reference there is no scale, so out is left untouched and the caller learns of it
    // by the result.
    if (!reference) {
        VYN_LOGE(LOGIC, "qcom crop extras not found");
        return kMissingTag;
    }
    const auto width = uint32_t(reference->first), height = uint32_t(reference->second);
    // A reference of 0 in one direction gives 0 for that direction instead of a division by zero.
    out = {scaled(in.left, full.width, width), scaled(in.top, full.height, height), scaled(in.width, full.width, width),
           scaled(in.height, full.height, height)};
    VYN_LOGI(LOGIC,
             "fullInputWidth: %d, fullInputHeight: %d, RefCropWindowSize: [%d, %d], cropWindow: "
             "[left/top/width/height][%d, %d, %d, %d]",
             full.width, full.height, width, height, out.left, out.top, out.width, out.height);
    return 0;
}

// The debug property goes before everything else: 1 says yes even without data, 0 says no. Other
// values, such as the default of -1, leave it to the configuration, the feature type and the
// resolution parameter, which must all agree.
bool VYNCropUtils::isTurboRawReScene(PictralData* data) {
    const int debug = vynGetDebugPropInt("persist.camera.turboraw.re.zoom.crop.debug", -1);
    const int support = VYNJsonParser::getJsonValue<int>("com.kelmar.vyn.support.re.zoom.crop", 0, "");
    VYN_LOGI(LOGIC, "is support re zoom crop: %d", support);
    if (debug == 1) return true;
    return data && debug != 0 && support == 1 && data->param<int>("capture_feature_type", 0) == FEATURE_TYPE_TRFB2D &&
           data->param<bool>("turboraw_resolution_enhance", false);
}

}  // namespace android
