// The part of a frame that the picture will show, as the camera tells it.

#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/InputSlots.h"
#include "reference/select/CropFitting.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <iterator>

namespace android {
namespace {

// Works out which part of a frame's image the picture shows, from the crops that the camera left
// in the metadata. getCropRect gathers a Frame, reads the crops of the cameras under the
// platform's tag and passes them to mtkRegion or qcomRegion, or takes croppedRegion when there are
// none. The chosen way answers with a Region: its edges, kept in 64 bits until rectOf narrows
// them, become the caller's RECT, and its sensor width goes to the member sensorActiveArrayWidth.
// getMetaCropRect starts from that RECT and fits it to the aspect of the output.
constexpr char kShiftTag[] = "com.kelmar.snapshot.outputshift";
constexpr size_t kSnapshotCameras = 4;  // of one platform's record

// The later members are initialised from data and index, so these two must stay declared first.
struct Frame {
    PictralData& data;
    const int index;
    camera_metadata* const metadata = logicMetadataOf(data, index);
    const VYNVendorTagMap& tags = vendorTags(data.pVendorTAG);
    const int featureType = data.param("capture_feature_type", 0);
    const PictureSize image = sizeOf(data, index);

    static PictureSize sizeOf(const PictralData& data, int index) {
        // A frame without an image buffer of its own takes the size of frame 0.
        const VynBufferDesc desc = inputDesc(data, data.vynInputBuff[index].imageBuffer ? index : 0);
        return {desc.width, desc.height};
    }
};

struct Region {
    CropEdges crop;
    uint32_t sensorWidth = 0;  // 0: not told
};

// CropEdges keeps right and bottom edges while RECT keeps a size: edges 100 and 500 give left 100,
// width 400.
RECT rectOf(const CropEdges& edges) {
    const auto fit = [](int64_t value) { return saturate<int32_t>(static_cast<double>(value)); };
    return {fit(edges.left), fit(edges.top), fit(edges.width()), fit(edges.height())};
}

// ---- a camera that says nothing of several cameras

Region croppedRegion(const Frame& frame, bool isMtk) {
    VYNRECT crop;
    // The crop is read for frame 0, whatever frame.index is; only the image size comes from the
    // frame itself.
    VYNCropUtils::getCropRegionHR(&frame.data, crop, 0);
    uint32_t sensorWidth = 0;
    VYNRECT inImage;
    if (VYNCropUtils::getInputCropRegion(&frame.data, crop, inImage, 0) == 0) {
        // The same crop is known in two scales here, which gives the sensor's width: an image 4000
        // wide with a crop of 6000 that covers 3000 of the image makes 8000. It has to be worked
        // out before crop is overwritten below.
        if (!isMtk) sensorWidth = scaled(frame.image.width, crop.width, inImage.width);
        crop = inImage;
    } else if (const auto regions = readCropRegions(logicMetadataOf(frame.data, 0), frame.tags); regions && !isMtk) {
        // The crop counts the sensor's pixels.
        const auto width = saturate<uint32_t>(regions->fullWidth()), height = saturate<uint32_t>(regions->fullHeight());
        const PictureSize& image = frame.image;
        // With a sensor 8000 wide and an image 4000 wide, a left edge of 1000 becomes 500.
        crop = {scaled(crop.left, image.width, width), scaled(crop.top, image.height, height),
                scaled(crop.width, image.width, width), scaled(crop.height, image.height, height)};
        sensorWidth = width;
    }
    // On MediaTek sensorWidth is still 0 at this point, so getCropRect will derive the width from
    // the buffer.
    if (isMtk)
        VYN_LOGI(LOGIC, "cropRegion: left:%d,top:%d,width:%d,height:%d", crop.left, crop.top, crop.width, crop.height);
    else
        VYN_LOGI(LOGIC, "cropRegion: left:%d,top:%d,width:%d,height:%d, sensorActiveArrayWidth:%d", crop.left, crop.top,
                 crop.width, crop.height, sensorWidth);
    return {edgesOf(crop), sensorWidth};
}

// ---- MediaTek

// The camera took the frame with a part of its sensor only.
bool isZoomedInSensor(const Frame& frame) {
    constexpr int kNone = -1;
    // Indexed by pipeline: 0 is camera 2, 1 is camera 0 and 2 is camera 3.
    constexpr int kCameras[] = {2, 0, 3};  // of the pipelines
    int pipeline = kNone;
    if (VYNMetadata::getRecord(frame.metadata, frame.tags, "com.kelmar.vyn.sat.snapshot.master.pipeline", &pipeline,
                               sizeof(pipeline)) == 0) {
        VYN_LOGI(LOGIC, "com.kelmar.vyn.sat.snapshot.master.pipeline is null");
        pipeline = kNone;
    }
    // Checked before the table is indexed, since the pipeline number comes from metadata and may
    // be outside 0 to 2.
    const bool isKnown = pipeline >= 0 && pipeline < static_cast<int>(std::size(kCameras));
    const int camera = isKnown ? kCameras[pipeline] : kNone;
    VYN_LOGI(LOGIC, "masterPipeline is %d physicalId is %d", pipeline, camera);

    int32_t modes[4];
    const size_t bytes =
        VYNMetadata::getRecord(frame.metadata, frame.tags, "com.kelmar.sensor.mode.list", modes, sizeof(modes));
    // modes is not initialised, so the entry may be read only if the record reached it: camera 3
    // needs 16 bytes, camera 0 needs 4. kNone needs its own test, because -1 would ask for 0 bytes
    // and pass the size check.
    if (camera == kNone || bytes < (camera + 1) * sizeof(int32_t)) {
        VYN_LOGI(LOGIC, "com.kelmar.sensor.mode.list is null or physicalId is -1");
        return false;
    }
    const bool isZoomed = modes[camera] == 1;
    VYN_LOGI(LOGIC, "izoom from sensormodelist %d", isZoomed);
    return isZoomed;
}

// The factor by which superResCrop widens the crop. A basic ratio that is absent or not positive
// becomes 2. The second ratio replaces it only when it is supported, positive and already reached
// by the zoom: with 2 and 4, a zoom of 3 gives 2 and a zoom of 5 gives 4.
float inSensorZoomOf(const PictralData& data) {
    float ratio = VYNJsonParser::getJsonValue("com.kelmar.yuvsr.insensorzoombasicratio", 0.f, "");
    if (ratio <= 0) {
        VYN_LOGI(LOGIC, "get insensorzoombasicratio failed!");
        ratio = 2;
    }
    const float second = VYNJsonParser::getJsonValue("com.kelmar.secend.insensorzoom.threshold", 0.f, "");
    if (VYNJsonParser::getJsonValue("com.kelmar.double.insensorzoom.support", false, "") && second > 0 &&
        second <= data.param<double>("zoom_ratio", 1.0))
        ratio = second;
    VYN_LOGI(LOGIC, "inSensorZoomBasicRatio %f", ratio);
    return ratio;
}

// From the sensor's pixels to those of the image.
CropEdges inSuperResImage(const Frame& frame, const CropEdges& crop, const RECT& active) {
    // 64 bits leave room for the products below, which are taken before the division to keep
    // precision.
    const int64_t width = frame.image.width, height = frame.image.height;
    const auto older = VYNJsonParser::getInts("com.kelmar.vyn.yuvsr.mtk.isp6s.crop", "");
    if (older.empty())
        VYN_LOGI(LOGIC, "If the ISP version is greater than 6s, it is not required");
    else
        VYN_LOGI(LOGIC, "get com.kelmar.vyn.yuvsr.mtk.isp6s.crop = %d", older[0]);
    // In this case the image counts as the middle of the active array at the same scale, so the
    // crop is moved and not resized. With an array 4096 wide and an image 4000 wide the margin is
    // 48, and a left edge of 148 becomes 100. The far edges stop at the image's size.
    if (!older.empty() && older[0] != 0) {
        const auto margin = [](int64_t whole, int64_t part) { return std::max<int64_t>(0, whole - part) / 2; };
        const int64_t left = std::max<int64_t>(0, crop.left - margin(active.width, width));
        const int64_t top = std::max<int64_t>(0, crop.top - margin(active.height, height));
        return {left, top, std::min(left + crop.width(), width), std::min(top + crop.height(), height)};
    }
    // Otherwise the image shows the whole array at another scale: left 400 of 4000 becomes 200 in
    // an image 2000 wide. An array size of zero gives 0 instead of a division by zero.
    const int64_t left = divOrZero<int64_t>(width * crop.left, active.width);
    const int64_t top = divOrZero<int64_t>(height * crop.top, active.height);
    return {left, top, left + divOrZero<int64_t>(crop.width() * width, active.width),
            top + divOrZero<int64_t>(crop.height() * height, active.height)};
}

CropEdges superResCrop(const Frame& frame, const CropEdges& sensorCrop, const RECT& active) {
    CropEdges crop = inSuperResImage(frame, sensorCrop, active);
    if (!isZoomedInSensor(frame)) return crop;
    VYN_LOGI(LOGIC, "reset insensor zoom crop region");
    // Half of the growth goes to each side, so the middle stays in place. A ratio of 2 gives 0.5:
    // a crop 1000 wide gains 500 left and right and ends up 2000 wide.
    const float growth = (inSensorZoomOf(frame.data) - 1) * 0.5f;
    const auto dx = saturate<int32_t>(growth * static_cast<float>(crop.width()));
    const auto dy = saturate<int32_t>(growth * static_cast<float>(crop.height()));
    crop = {crop.left - dx, crop.top - dy, crop.right + dx, crop.bottom + dy};
    const RECT rect = rectOf(crop);
    VYN_LOGI(LOGIC, "after cropRegion.left: %d, cropRegion.top: %d, cropRegion.width: %d, cropRegion.height: %d",
             rect.left, rect.top, rect.width, rect.height);
    return crop;
}

// Starts from the master camera's pipeline crop; the user crop and the fov are only logged.
// Without a master the empty Region carries a sensor width of 0, and getCropRect falls back to the
// buffer's width.
Region mtkRegion(const Frame& frame, const CameraCrops& cameras) {
    const CameraCrop* const master = cameras.firstMaster(cameras.inputs);
    if (!master) return {};
    const RECT &user = master->userCrop, &given = master->crop, &fov = master->fov, &active = master->activeArray;
    VYN_LOGI(LOGIC,
             "frameId: %d, numInputs: %d, cameraId: %d, masterCameraId: %d userCropRegion(%d %d %d %d) "
             "pipelineCropRegion(%d %d %d %d) fovRectIFE(%d %d %d %d) activeArraySize(%d %d %d %d)",
             cameras.frameId, cameras.inputs, master->cameraId, master->masterCameraId, user.left, user.top, user.width,
             user.height, given.left, given.top, given.width, given.height, fov.left, fov.top, fov.width, fov.height,
             active.left, active.top, active.width, active.height);
    CropEdges crop = edgesOf(given);
    // The shift is applied against the active array, so it must come before superResCrop turns the
    // crop into image pixels.
    if (const auto shift = readPair(frame.metadata, frame.tags, "com.kelmar.display.eis.shift"))
        centreShifted(crop, active, *shift, "getCropRect");
    else
        VYN_LOGI(LOGIC, "com.kelmar.display.eis.shift is NULL");
    // Other feature types keep their crop in the coordinates of the active array.
    if (frame.featureType == FEATURE_TYPE_Y_SR) crop = superResCrop(frame, crop, active);
    // A negative width would turn into a huge unsigned one; as 0 it means that no width is told.
    return {crop, static_cast<uint32_t>(std::max(0, active.width))};
}

// ---- Qualcomm

// How far the camera moved the picture, to steady it or to hide the change from one camera to another.
struct OutputShift {
    // isEnabled tells the unit, not whether the shift counts: when it is false, x and y are
    // already scaled and imageCrop still adds them.
    float x, y;
    bool isEnabled;  // in the sensor's pixels
};

// Tries three sources in turn: the list in the last input's metadata, the frame's own tag, then
// the shift in the cameras' record. Only the first two are in the sensor's pixels.
OutputShift outputShiftOf(const Frame& frame, const CameraCrops& cameras, const RECT& active, const IntPair& size) {
    IntPair shifts[kMaxInputFrames];
    const camera_metadata* const last = logicMetadataOf(frame.data, inputCount(frame.data) - 1);
    const size_t bytes =
        VYNMetadata::getRecord(last, frame.tags, "com.kelmar.snapshot.outputshift.list", shifts, sizeof(shifts));
    // The list has one pair for each frame, and the record must reach this frame's pair: index 2
    // needs three whole pairs.
    if (bytes >= (frame.index + 1) * sizeof(IntPair)) {
        const IntPair& own = shifts[frame.index];
        const OutputShift shift{static_cast<float>(own.first), static_cast<float>(own.second), true};
        VYN_LOGI(LOGIC, "get snapshot.outputshift.list index %d: %f, %f", frame.index, shift.x, shift.y);
        // Copies the frame's pair from the list into its own metadata, where readers of the single
        // tag can find it. A failure is only logged, and the shift is still used.
        const bool isSet = VYNMetadata::setMetadata(frame.metadata, frame.tags, kShiftTag, &own, 2) == 0;
        VYN_LOGI(LOGIC, "%s",
                 isSet ? "set com.kelmar.snapshot.outputshift.list success "
                       : "set com.kelmar.snapshot.outputshift.list failed");
        return shift;
    }
    if (const auto own = readPair(frame.metadata, frame.tags, kShiftTag)) {
        const OutputShift shift{static_cast<float>(own->first), static_cast<float>(own->second), true};
        VYN_LOGI(LOGIC, "get snapshot.outputshift index %d: %f, %f", frame.index, shift.x, shift.y);
        return shift;
    }
    // Scales a shift from the active array to size: 20 in an array of 8000 becomes 10 in a frame
    // of 4000.
    const auto inImage = [](int32_t length, int32_t by, int32_t whole) {
        return ratioOf(static_cast<float>(length) * static_cast<float>(by), static_cast<float>(whole));
    };
    return {inImage(size.first, cameras.shiftX, active.width), inImage(size.second, cameras.shiftY, active.height),
            false};
}

// A crop of the quad mosaic's own pixels, around the middle of the frame.
CropEdges mosaicCrop(const CameraCrop& camera, const OutputShift& shift, const IntPair& frameSize) {
    // Centres a length in the whole, moves it by the shift and keeps it inside. For 3000 of 4000
    // the room is 1000 and the start 500; a shift of 100 gives 600 to 3600, while a shift of 700
    // would pass the end and gives 1000 to 4000.
    const auto place = [](float by, int32_t wanted, int32_t whole, int64_t& start, int64_t& end) {
        // std::clamp needs its upper bound to be no less than the lower one, so a negative size
        // becomes 0 first.
        whole = std::max(0, whole);
        const int32_t length = std::clamp(wanted, 0, whole), room = whole - length;
        start = std::clamp(saturate<int32_t>(by + static_cast<float>(room / 2)), 0, whole);
        if (start + length > whole) start = room;
        end = start + length;
    };
    CropEdges crop;
    // Only the size of the snapshot crop is used; its left and top go to the log.
    place(shift.x, camera.snapshotCrop.width, frameSize.first, crop.left, crop.right);
    place(shift.y, camera.snapshotCrop.height, frameSize.second, crop.top, crop.bottom);
    VYN_LOGI(LOGIC, "src left:%d ,top:%d, cropRegion: left:%d,top:%d,width:%d,height:%d", camera.snapshotCrop.left,
             camera.snapshotCrop.top, static_cast<int>(crop.left), static_cast<int>(crop.top),
             static_cast<int>(crop.width()), static_cast<int>(crop.height()));
    return crop;
}

// The same part of the image as of the sensor.
CropEdges imageCrop(const Frame& frame, const CameraCrop& camera, const OutputShift& shift) {
    const auto ratio = [](uint32_t size, int32_t whole) {
        return ratioOf(static_cast<float>(size), static_cast<float>(whole));
    };
    const float x = ratio(frame.image.width, camera.activeArray.width);
    const float y = ratio(frame.image.height, camera.activeArray.height);
    VYN_LOGI(LOGIC, "[widthRatio=%f][heightRatio=%f]", x, y);
    // A shift in the sensor's pixels is scaled together with the position, any other is added
    // after scaling. With a ratio of 0.5, a position of 1000 and a shift of 40, the start is 520
    // in the first case and 540 in the second.
    const auto start = [&shift](float ratio, float by, int32_t at) {
        const auto place = static_cast<float>(at);
        return int64_t{saturate<uint32_t>(shift.isEnabled ? ratio * (by + place) : by + ratio * place)};
    };
    const RECT& given = camera.snapshotCrop;
    const int64_t left = start(x, shift.x, given.left), top = start(y, shift.y, given.top);
    // The size is scaled apart from the start, so the shift moves the crop without resizing it.
    return {left, top, left + saturate<uint32_t>(x * static_cast<float>(given.width)),
            top + saturate<uint32_t>(y * static_cast<float>(given.height))};
}

const char* cameraName(int id) { return id == 0 ? "main" : id == 2 ? "wide" : id == 3 ? "tele" : "unknown"; }

// camera must be an element of cameras.cameras, since its number in the log comes from the
// distance between the two addresses.
void logCamera(const Frame& frame, const CameraCrops& cameras, const CameraCrop& camera) {
    VYN_LOGI(LOGIC, "i:%d, cameraId:%d role:%d, masterCameraId:%d, activeArraySize:%dx%d",
             static_cast<int>(&camera - cameras.cameras.data()), camera.cameraId, frame.data.vynInputBuff[0].role,
             camera.masterCameraId, camera.activeArray.width, camera.activeArray.height);
    const struct {
        const char* name;
        const RECT& rect;
    } crops[] = {{"snapshot", camera.snapshotCrop}, {"pipeline", camera.crop}, {"user", camera.userCrop}};
    for (const auto& [name, rect] : crops)
        VYN_LOGI(LOGIC, "%sCropRegion: left_%d, top_%d, width_%d, height_%d.", name, rect.left, rect.top, rect.width,
                 rect.height);
    VYN_LOGI(LOGIC, "outputShiftSnapshot: horizonalShift_%d, verticalShift_%d.", cameras.shiftX, cameras.shiftY);
}

Region qcomRegion(const Frame& frame, const CameraCrops& cameras) {
    VYN_LOGI(LOGIC, "get meta com.kelmar.InputMetadataOpticalZoomVYN success");
    // Without a master the first camera stands in. That entry exists because getCropRect comes
    // here only with a list that isn't empty.
    const CameraCrop* const master = cameras.firstMaster(kSnapshotCameras);
    const CameraCrop& camera = master ? *master : cameras.cameras[0];
    const RECT& active = camera.activeArray;
    IntPair size{0, 0};
    if (master) {
        size = {active.width, active.height};
        logCamera(frame, cameras, camera);
    }
    // The told dimension replaces the active array's size. It scales the shift of the cameras'
    // record and bounds mosaicCrop; imageCrop doesn't use it.
    if (const auto told = readPair(frame.metadata, frame.tags, "com.kelmar.vyn.sat.snapshot.frameDimension")) {
        size = *told;
        VYN_LOGI(LOGIC, "frameDimension (%d, %d)", size.first, size.second);
    } else {
        VYN_LOGI(LOGIC, "com.kelmar.vyn.sat.snapshot.frameDimension is NULL  ");
    }
    const OutputShift shift = outputShiftOf(frame, cameras, active, size);
    VYN_LOGI(LOGIC, "[outputshiftEnable:%d][verticalShift=%f][horizonalShift=%f] ", shift.isEnabled, shift.y, shift.x);

    CropEdges crop =
        frame.featureType == FEATURE_TYPE_HR10XQBC ? mosaicCrop(camera, shift, size) : imageCrop(frame, camera, shift);
    // Taken before cropToComposition may change crop, so the two log lines show the crop before
    // and after the app's part.
    const RECT rect = rectOf(crop);
    VYN_LOGI(LOGIC, "%s cropRegion: left:%d,top:%d,width:%d,height:%d", cameraName(camera.cameraId), rect.left,
             rect.top, rect.width, rect.height);
    if (cropToComposition(frame.data, crop)) {
        const RECT part = rectOf(crop);
        VYN_LOGI(LOGIC, "cropRect from app(%d, %d, %d, %d)", part.left, part.top, part.width, part.height);
    }
    return {crop, master ? static_cast<uint32_t>(std::max(0, active.width)) : 0};
}

}  // namespace

// Returns 0 with out filled, or -1 with both out and sensorActiveArrayWidth left as they were. The
// member is a second result, renewed by each call that succeeds.
int VYNRefFrameSelector::getCropRect(PictralData* data, int index, RECT& out) {
    if (!data) {
        VYN_LOGE(LOGIC, "The input param is nullptr");
        return -1;
    }
    if (!logicMetadataOf(*data, index)) {
        VYN_LOGE(LOGIC, "The input pMetadata is nullptr");
        return -1;
    }
    const Frame frame{*data, index};
    const bool isMtk = isMTKPlatform();
    VYN_LOGI(LOGIC, "%s platform", isMtk ? "MTK" : "QCOM");
    const auto cameras = readCameraCrops(frame.metadata, frame.tags, isMtk ? kZoomParamTag : kOpticalZoomTag);
    // An empty list counts as no record, which is what lets qcomRegion take the first element
    // unchecked.
    const bool isKnown = cameras && !cameras->cameras.empty();
    const Region region = !isKnown ? croppedRegion(frame, isMtk)
                          : isMtk  ? mtkRegion(frame, *cameras)
                                   : qcomRegion(frame, *cameras);
    // Without a told width, that of input 0 is multiplied by the QCFA factor, taken as at least 1:
    // 4000 with a factor of 2 gives 8000.
    sensorActiveArrayWidth = region.sensorWidth != 0 ? region.sensorWidth
                                                     : inputDesc(*data, 0).width *
                                                           static_cast<uint32_t>(std::max(1, getQCFAFactor(data, 0)));
    out = rectOf(region.crop);
    return 0;
}

int VYNRefFrameSelector::getMetaCropRect(PictralData* data, int index, RECT& out) {
    VYN_LOGI(LOGIC, "Enter getMetaCropRect");
    if (getCropRect(data, index, out) != 0) return -1;
    const VynBufferDesc desc = inputDesc(*data, 0);
    const PictureSize image{desc.width, desc.height}, output = outputSizeOf(*data->pParamsHolder, image);
    const auto width = static_cast<float>(image.width), height = static_cast<float>(image.height);
    // How many times the crop's width goes into the image's: 4000 over 2000 is 2. An empty crop
    // counts as no zoom, which also avoids dividing by zero.
    const float zoom = out.width > 0 ? width / static_cast<float>(out.width) : 1;
    // Both sides are divided by the same zoom, so the crop takes the image's aspect and its own
    // height is dropped: 2000x1400 in an image of 4000x3000 becomes 2000x1500. Left and top stay
    // for now.
    out.width = saturate<int32_t>(ratioOf(width, zoom));
    out.height = saturate<int32_t>(ratioOf(height, zoom));
    VYN_LOGI(LOGIC, "cropWidth%d x cropHeight%d dw%d*dh%d cw%dxch%d", output.width, output.height, image.width,
             image.height, out.width, out.height);
    // The cases only log; the cut itself is made by the call.
    switch (cutToAspect(out, output, image)) {
        case Cut::WIDTH:
            VYN_LOGI(LOGIC, "correct width shift to %d correctWidth %d", out.left, out.width);
            break;
        case Cut::HEIGHT:
            VYN_LOGI(LOGIC, "correct height shift to %d correctHeight %d %d", out.top, out.height, out.width);
            break;
        case Cut::NONE:
            break;
    }
    // zoom is still the value from before the cut to the output's aspect.
    finishCrop(out, image, zoom);
    VYN_LOGI(LOGIC, "cropRegion: left: %d, top: %d, width: %d, height: %d zoomFactor %f", out.left, out.top, out.width,
             out.height, zoom);
    return 0;
}

}  // namespace android
