// Where crop, faces and focus lie in the image that the hardware sees.

#include "offline/HwRequest.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <array>
#include <cstring>

namespace android {
namespace {

constexpr int kBinningMode = 0x8030;
constexpr int32_t kFusedBracket = 12;

// ---- the records of the camera, which keep what is not known here

template <size_t Size>
struct Record {
    // Holds nothing defined until read() succeeds. Bytes that no put() touches go back to the
    // metadata just as they came.
    std::array<uint8_t, Size> bytes;

    // True only if exactly Size bytes were read. The callers give up otherwise, so the offsets
    // below are used on a complete record.
    bool read(const HwRequest& request, const char* tag) {
        return VYNMetadata::getRecord(request.metadata, vendorTags(request.data.pVendorTAG), tag, bytes.data(), Size) ==
               Size;
    }
    bool write(const HwRequest& request, const char* tag) const {
        return VYNMetadata::setMetadata(request.metadata, vendorTags(request.data.pVendorTAG), tag, bytes.data(),
                                        static_cast<int>(Size)) == 0;
    }
    template <class T>
    T get(size_t offset) const {
        // Copied bytewise because an offset needn't suit the alignment of T. Nothing checks the
        // range here: offset plus sizeof(T) must stay within Size.
        T value;
        memcpy(&value, &bytes[offset], sizeof(value));
        return value;
    }
    template <class T>
    void put(size_t offset, const T& value) {
        memcpy(&bytes[offset], &value, sizeof(value));
    }
};

constexpr size_t kCount = 8;

// Entries follow each other without gaps: face 2 starts at 252 + 2 * 24 = 300 and its rectangle at
// 308. The limit of ten keeps the last entry well inside the record.
struct Faces : Record<12072> {
    static constexpr uint32_t kMost = 10;
    static constexpr size_t kFirst = 252, kStride = 24, kRect = 8;
    static size_t face(uint32_t i) { return kFirst + i * kStride; }
};

// Types and rectangles stand in separate places under the same index: object 3 has its type at 44
// + 12 = 56 and its rectangle at 96 + 3 * 1204 = 3708.
struct Objects : Record<12128> {
    static constexpr uint32_t kMost = 10;
    static constexpr int32_t kWholeScene = 4;  // a type whose rectangle is no place in the picture
    static size_t type(uint32_t i) { return 44 + i * sizeof(int32_t); }
    static size_t rect(uint32_t i) { return 96 + i * size_t{1204}; }
};

// ---- what the output shows of the input

bool isFusedFeature(int type) {
    constexpr int kTypes[] = {FEATURE_TYPE_TRIZ,       FEATURE_TYPE_HRIZ,      FEATURE_TYPE_HRIZQ,
                              FEATURE_TYPE_HRIZM2D,    FEATURE_TYPE_HRIZMQBC,  FEATURE_TYPE_TRIZQBC,
                              FEATURE_TYPE_TRIZ2D,     FEATURE_TYPE_TRIZ2DQBC, FEATURE_TYPE_TRNZSL_IZQBC,
                              FEATURE_TYPE_HRIZM2D_QBC};
    return std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

// Gives the zoom at which a camera shows its whole image, by role: 0, 2 and 3 take the first,
// second and third value, other roles 1. The result is positive because realZoomRatio divides by
// it.
float cameraZoom(int32_t role) {
    float zooms[] = {0.6f, 3.0f, 1.0f};
    const void* values = nullptr;
    size_t count = 0;
    // At most three values are taken, and a shorter list leaves the remaining defaults: 0.5 and
    // 2.0 alone give 0.5, 2.0 and 1.0.
    if (VYNJsonParser::getJsonMetadata("com.kelmar.sat.change.camera.zoom", &values, &count, ""))
        std::copy_n(static_cast<const float*>(values), std::min(count, std::size(zooms)), zooms);
    VYN_LOGI(HW_JPEG, "current changeCamZoom = (%f,%f,%f)", zooms[0], zooms[1], zooms[2]);
    const float zoom = role == 0 ? zooms[0] : role == 2 ? zooms[1] : role == 3 ? zooms[2] : 1;
    return zoom > 0 ? zoom : 1;
}

// How much larger the output shows the scene than the whole input does.
float realZoomRatio(const HwRequest& request) {
    constexpr char kRole[] = "com.kelmar.vyn.sat.snapshot.master.pipeline", kBracket[] = "com.kelmar.BracketMode";
    PictralData& data = request.data;
    const VYNVendorTagMap& tags = vendorTags(data.pVendorTAG);
    const int feature = data.param("capture_feature_type", 0);
    int32_t bracket = 0, role = 1;
    if (VYNMetadata::getRecord(request.metadata, tags, kBracket, &bracket, sizeof(bracket)) == 0)
        VYN_LOGE(HW_JPEG, "get com.kelmar.BracketMode fail");
    if (VYNMetadata::getRecord(request.metadata, tags, kRole, &role, sizeof(role)) == 0) {
        VYN_LOGE(HW_JPEG, "get com.kelmar.vyn.sat.snapshot.master.pipeline fail");
        // Set again in case the failed read has touched it; role 1 leaves the user's zoom
        // undivided.
        role = 1;
    }

    const bool isPortrait = data.capMode == CAP_MODE_PORTRAIT;
    const bool hasPortraitCrop = isPortrait && data.param("portrait_support_zoom_crop", false);
    const bool isBokehCropped = VYNUtils::isBokehNeedCrop(&data, 0);
    const float zoom = zoomRatio(data);
    float ratio = 1;
    // Portrait crops and cropped bokeh have a ratio of their own. Other captures divide the user's
    // zoom by that of the camera: 6x on a 3x camera leaves 2. Portrait without a crop stays at 1,
    // as does mode 1 unless a region crop is asked for.
    if (hasPortraitCrop || isBokehCropped || VYNUtils::isRearBokeh_1_5X(data.pParamsHolder) ||
        VYNUtils::isRearBokeh_3_7X(data.pParamsHolder))
        ratio = VYNCropUtils::getRearRealZoomRatio(&data, 0);
    else if (!isPortrait && (data.capMode != 1 || data.param("need_roi_crop", false)))
        ratio = zoom / cameraZoom(role);

    // Fused captures are tested first, so the binning case below can't override them. A ratio of 4
    // with a basic ratio of 2 leaves 2 to be cropped from the input.
    if (!isPortrait && (bracket == kFusedBracket || isFusedFeature(feature))) {
        const float basic = VYNJsonParser::getJsonValue<float>("com.kelmar.zoom.inSensorZoomBasicRatio", 2.0f, "");
        VYN_LOGW(HW_JPEG, "current inSensorZoomBasicRatio = %f", basic);
        if (basic > 0) ratio /= basic;  // the sensor has zoomed that much already
    } else if (!hasPortraitCrop && !isBokehCropped && data.param("operation_mode", 0x8011) == kBinningMode &&
               VYNJsonParser::getJsonValue("com.kelmar.vyn.support.bokeh2x.binning", false, "")) {
        // Here the ratio computed above is replaced, not multiplied. The default of -1 matches
        // neither mode, so an unknown sensor mode leaves it alone.
        const int sensorMode = data.param("previewdecision_sensor_mode", -1);
        if (sensorMode == 0 || sensorMode == 3) ratio = 2;
    }
    VYN_LOGI(HW_JPEG, "visual zoomRatio: %f, realVYNRatio = %f, cameraRole = %d, featureType = %d", zoom, ratio, role,
             feature);
    // centred() divides by this, so it has to be positive.
    return ratio > 0 ? ratio : 1;
}

// In doubles, so that places left of or above the output stay negative until the final clipping,
// and fractions aren't lost between the steps.
struct Box {
    double x, y, width, height;
};

// From the coordinates of the input to those of the output.
class Mapping {
public:
    // The caller must have checked that the sizes in infos and the width of the crop aren't zero,
    // since they are divisors here and in the mapping. With quad binning the full size is twice
    // the input each way, so 4000 x 3000 counts as 8000 x 6000; widening before the shift avoids
    // overflow.
    Mapping(const HwRequest& request, const OfflineBufferInfos& infos, const CropRegions& regions, bool isQuadBinned)
        : mInfos(infos),
          mIsQuadBinned(isQuadBinned),
          mFullWidth(int64_t{infos.inWidth} << int{isQuadBinned}),
          mFullHeight(int64_t{infos.inHeight} << int{isQuadBinned}) {
        const VYNVendorTagMap& tags = vendorTags(request.data.pVendorTAG);
        const auto told = readPair(request.metadata, tags, "com.kelmar.snapshot.outputshift");
        if (!told) VYN_LOGW(HW_JPEG, "get com.kelmar.snapshot.outputshift fail");
        const IntPair shift = told.value_or(IntPair{0, 0});
        VYN_LOGI(HW_JPEG, "get snapshot outputShift %d, %d", shift.first, shift.second);
        const auto reference = readPair(request.metadata, tags, "org.quic.camera2.ref.cropsize.RefCropSize");
        // Both sides must be positive to divide by them. Without a usable reference the ratios are
        // 1, which takes sensor and input coordinates as the same.
        const bool isKnown = reference && reference->first > 0 && reference->second > 0;
        if (!isKnown) VYN_LOGE(LOGIC, "qcom crop extras not found");
        mWidthRatio = isKnown ? double(mFullWidth) / reference->first : 1;
        mHeightRatio = isKnown ? double(mFullHeight) / reference->second : 1;

        const RECT& window = regions.crop;
        // The shift is in sensor coordinates like the window, so it is added before scaling: left
        // 500, shift 20 and ratio 2 give 1040.
        mCropX = int64_t((double(window.left) + shift.first) * mWidthRatio);
        mCropY = int64_t((double(window.top) + shift.second) * mHeightRatio);
        // The enlargement by the crop: a full width of 8000 at ratio 2 is 4000 in sensor
        // coordinates, and a window 2000 wide then gives 2. The width alone decides, so both axes
        // are scaled alike.
        mScale = double(mFullWidth) / mWidthRatio / window.width;
        VYN_LOGI(HW_JPEG, "get com.qti.cropregions dzWindowNoMargin (%d, %d, %u, %u)", window.left, window.top,
                 window.width, window.height);
        VYN_LOGI(HW_JPEG, "cropRect (%d, %d, %u, %u)", static_cast<int>(mCropX), static_cast<int>(mCropY),
                 saturate<uint32_t>(window.width * mWidthRatio), saturate<uint32_t>(window.height * mHeightRatio));
        logSizes(reference.value_or(IntPair{0, 0}));
    }

    int64_t fullWidth() const { return mFullWidth; }
    int64_t fullHeight() const { return mFullHeight; }
    double widthRatio() const { return mWidthRatio; }  // of the sensor's coordinates
    double heightRatio() const { return mHeightRatio; }

    // What of the box lies in the output.
    VYNRECT operator()(const Box& box) const {
        // First the crop is undone, then the result is fitted to the output. With an input of 4000
        // x 3000, a crop at (1000, 750) and scale 2, a box at (1500, 1000) of 200 x 100 moves to
        // (1000, 500) with 400 x 200. For an output of 2000 x 1500 it is then halved to (500, 250)
        // with 200 x 100.
        Box to{(box.x - double(mCropX)) * mScale, (box.y - double(mCropY)) * mScale, box.width * mScale,
               box.height * mScale};
        // Compared exactly, so even a difference of one row counts as another shape and takes the
        // branch that scales.
        const double inputRatio = double(mInfos.inHeight) / mInfos.inWidth;
        const double outputRatio = double(mInfos.outHeight) / mInfos.outWidth;
        double width = mInfos.outWidth, height = mInfos.outHeight;
        if (inputRatio == outputRatio && mIsQuadBinned) {  // stays in the sensor's full size
            width = double(mFullWidth);
            height = double(mFullHeight);
        } else {
            // The larger scale fills the output, and what sticks out on the other axis is cut
            // evenly from both sides. From 4000 x 3000 to 2000 x 1000 the scale is 0.5, the height
            // becomes 1500 and 250 rows go at the top.
            const double scale = std::max(width / double(mFullWidth), height / double(mFullHeight));
            to = {to.x * scale, to.y * scale, to.width * scale, to.height * scale};
            to.x -= double((int64_t(double(mFullWidth) * scale) - mInfos.outWidth) / 2);
            to.y -= double((int64_t(double(mFullHeight) * scale) - mInfos.outHeight) / 2);
        }
        const auto clip = [](double value, double most) { return saturate<uint32_t>(std::clamp(value, 0.0, most)); };
        // Both edges are clipped before the size is taken, so the unsigned subtraction can't wrap.
        // A box from -50 to 150 becomes 0 with width 150; one wholly outside ends on the border
        // with no width or height.
        const uint32_t left = clip(to.x, width), top = clip(to.y, height);
        return {left, top, clip(to.x + to.width, width) - left, clip(to.y + to.height, height) - top};
    }
    VYNRECT operator()(const VYNRECT& rect) const {
        return (*this)(Box{double(rect.left), double(rect.top), double(rect.width), double(rect.height)});
    }

private:
    void logSizes(const IntPair& sensor) const {
        const float inputRatio = float(mInfos.inHeight) / mInfos.inWidth;
        const float outputRatio = float(mInfos.outHeight) / mInfos.outWidth;
        if (inputRatio != outputRatio)
            VYN_LOGI(HW_JPEG, "picture should change ratio(height/width):%f -> %f", inputRatio, outputRatio);
        else if (!mIsQuadBinned)
            VYN_LOGI(HW_JPEG, "picture could downscale");
        VYN_LOGI(HW_JPEG,
                 "fullInputWidth:%d, fullInputHeight:%d, sensorActiveArrayWidth:%d,sensorActiveArrayHeight:%d, "
                 "widthRatioMapped:%f, heightRatioMapped:%f",
                 static_cast<int>(mFullWidth), static_cast<int>(mFullHeight), sensor.first, sensor.second, mWidthRatio,
                 mHeightRatio);
    }

    // Held by reference: the infos must outlive the mapping.
    const OfflineBufferInfos& mInfos;
    const bool mIsQuadBinned;
    const int64_t mFullWidth, mFullHeight;
    double mWidthRatio = 1, mHeightRatio = 1, mScale = 1;
    int64_t mCropX = 0, mCropY = 0;
};

// The visible window in full input coordinates: 4000 x 3000 at ratio 2 gives 1000, 750, 3000,
// 2250. A ratio below 1 makes it larger than the input with negative left and top, hence the
// signed edges.
CropEdges centred(int64_t fullWidth, int64_t fullHeight, float ratio) {
    const auto width = int64_t(float(fullWidth) / ratio), height = int64_t(float(fullHeight) / ratio);
    const int64_t left = (fullWidth - width) / 2, top = (fullHeight - height) / 2;
    VYN_LOGI(HW_JPEG, "left_top = [%lld, %lld], right_bottom = [%lld, %lld], crop[%lld, %lld]",
             static_cast<long long>(left), static_cast<long long>(top), static_cast<long long>(left + width),
             static_cast<long long>(top + height), static_cast<long long>(width), static_cast<long long>(height));
    return {left, top, left + width, top + height};
}

// ---- the regions

void logRegion(const char* when, const char* kind, uint32_t i, uint32_t count, const VYNRECT& rect) {
    VYN_LOGI(HW_JPEG, "%s [%s %d], num: %d, left: %d, top: %d, W: %d, H: %d ", when, kind, i, count, rect.left,
             rect.top, rect.width, rect.height);
}

// Faces outside the picture are left out.
void moveFaces(const HwRequest& request, const CropEdges& window, const Mapping& map) {
    constexpr char kTag[] = "com.kelmar.vyn.capture.HalInputFaceROI";
    Faces faces;
    if (!faces.read(request, kTag)) {
        VYN_LOGE(HW_JPEG, "get face from meta data fail");
        return;
    }
    // Capped so that a larger count in the metadata can't lead past the ten entries.
    const uint32_t count = std::min(faces.get<uint32_t>(kCount), Faces::kMost);
    uint32_t kept = 0;
    for (uint32_t i = 0; i < count; ++i) {
        // The whole entry is taken, since the bytes beside the rectangle belong to the face and
        // must move along with it.
        const auto record = faces.get<std::array<uint8_t, Faces::kStride>>(Faces::face(i));
        const auto rect = faces.get<VYNRECT>(Faces::face(i) + Faces::kRect);
        const CropEdges face = edgesOf(rect);
        // Tested in input coordinates, before mapping, where clipping would hide that a face lies
        // outside. A face that just touches the border is kept.
        if (face.left > window.right || face.top > window.bottom || face.right < window.left ||
            face.bottom < window.top) {
            logRegion("drop face ROI", "face", i, count, rect);
            continue;
        }
        const VYNRECT moved = map(rect);
        logRegion("before", "face", i, count, rect);
        logRegion("set", "face", kept, count, moved);
        // Kept faces close up to the front: if face 1 is dropped, face 2 goes to place 1. As kept
        // never exceeds i, no unread face is overwritten. The old entry goes first, or it would
        // put the old rectangle back over the new one.
        faces.put(Faces::face(kept), record);
        faces.put(Faces::face(kept++) + Faces::kRect, moved);
    }
    // Written even when it is 0. Entries behind the new count keep their old bytes, so readers
    // must go by the count.
    faces.put(kCount, kept);
    if (faces.write(request, kTag))
        VYN_LOGI(HW_JPEG, "set metadata: com.kelmar.vyn.capture.HalInputFaceROI success.");
    else
        VYN_LOGE(HW_JPEG, "failed to set metadata: com.kelmar.vyn.capture.HalInputFaceROI");
}

// Objects outside the picture stay, without a size.
void moveObjects(const HwRequest& request, const CropEdges& window, const Mapping& map) {
    constexpr char kTag[] = "com.kelmar.vyn.capture.HalInputMultiObjects";
    Objects objects;
    if (!objects.read(request, kTag)) {
        VYN_LOGE(HW_JPEG, "get multiobjects from meta data fail");
        return;
    }
    const uint32_t count = std::min(objects.get<uint32_t>(kCount), Objects::kMost);
    for (uint32_t i = 0; i < count; ++i) {
        // Its rectangle goes back unchanged, and its index stays taken.
        if (objects.get<int32_t>(Objects::type(i)) == Objects::kWholeScene) continue;
        const auto rect = objects.get<VYNRECT>(Objects::rect(i));
        const CropEdges object = edgesOf(rect);
        // Each edge is pulled to the window before mapping. With a window from 1000 to 3000, an
        // object from 800 to 1400 keeps 400 of its width, while one from 200 to 600 has both edges
        // at 1000 and so no width.
        const auto x = [&](int64_t value) { return double(std::clamp(value, window.left, window.right)); };
        const auto y = [&](int64_t value) { return double(std::clamp(value, window.top, window.bottom)); };
        const VYNRECT moved =
            map(Box{x(object.left), y(object.top), x(object.right) - x(object.left), y(object.bottom) - y(object.top)});
        logRegion("before", "object", i, count, rect);
        logRegion("set", "object", i, count, moved);
        objects.put(Objects::rect(i), moved);
    }
    // No object is removed, so this differs from the count read only if that was above ten.
    objects.put(kCount, count);
    if (objects.write(request, kTag))
        VYN_LOGI(HW_JPEG, "set metadata: com.kelmar.vyn.capture.HalInputMultiObjects success.");
    else
        VYN_LOGE(HW_JPEG, "failed to set metadata: com.kelmar.vyn.capture.HalInputMultiObjects");
}

// The focus window stands in coordinates of the sensor.
void moveFocus(const HwRequest& request, const Mapping& map) {
    constexpr char kTag[] = "com.kelmar.af.focus.roi";
    const VYNVendorTagMap& tags = vendorTags(request.data.pVendorTAG);
    // Places 1 to 4 are the left, top, right and bottom edges. The first and last values are
    // carried back unchanged.
    int32_t roi[6];
    size_t count = 0;
    // The tag must hold exactly six values and all of them must have been read; otherwise the
    // focus stays as it was.
    if (VYNMetadata::getMetadata(request.metadata, tags, kTag, nullptr, &count) != 0 || count != std::size(roi) ||
        VYNMetadata::getRecord(request.metadata, tags, kTag, roi, sizeof(roi)) != sizeof(roi)) {
        VYN_LOGE(HW_JPEG, "get com.kelmar.af.focus.roi fail");
        return;
    }
    VYN_LOGI(HW_JPEG, "[VYN_REFOCUS_DBG] focusRect(xMin,yMin,xMax,yMax): (%d, %d, %d, %d), size: %zu", roi[1], roi[2],
             roi[3], roi[4], count);
    const double wide = map.widthRatio(), high = map.heightRatio();
    // Mapping expects input coordinates and a size instead of far edges. At ratio 2, edges 500 and
    // 700 become position 1000 and width 400. Subtracting in double avoids integer overflow.
    const VYNRECT moved =
        map(Box{roi[1] * wide, roi[2] * high, (double(roi[3]) - roi[1]) * wide, (double(roi[4]) - roi[2]) * high});
    // Back to sensor coordinates and edges: a mapped left of 600 and width of 300 at ratio 2
    // become 300 and 450. No window is tested for the focus; it is only clipped to the output.
    roi[1] = saturate<int32_t>(moved.left / wide);
    roi[2] = saturate<int32_t>(moved.top / high);
    roi[3] = saturate<int32_t>((double(moved.left) + moved.width) / wide);
    roi[4] = saturate<int32_t>((double(moved.top) + moved.height) / high);
    VYN_LOGI(HW_JPEG, "[VYN_REFOCUS_DBG] focusRect(xMin,yMin,xMax,yMax): (%d, %d, %d, %d) updated", roi[1], roi[2],
             roi[3], roi[4]);
    if (VYNMetadata::setMetadata(request.metadata, tags, kTag, roi, static_cast<int>(std::size(roi))) != 0)
        VYN_LOGE(HW_JPEG, "failed to set metadata: com.kelmar.af.focus.roi");
}

}  // namespace

// Rewrites faces, objects and focus in the given metadata, each on its own: if one can't be read,
// the others are still moved. It should run once per metadata, since a second run would map
// regions that are already moved.
void coordinateROI(PictralData* data, const OfflineBufferInfos* infos, camera_metadata* metadata,
                   bool checkQuadToBinning) {
    const HwRequest request(*data, metadata);
    // The caller can rule the doubling out; otherwise it needs both a finished remosaic and a
    // frame that is to be binned.
    const bool isQuadBinned =
        checkQuadToBinning && data->param("raw_remosaic_done", false) && VYNCropUtils::isNeedQuadToBinning(data);
    const auto regions = readCropRegions(metadata, vendorTags(data->pVendorTAG));
    if (!regions || regions->crop.width <= 0 || regions->crop.height <= 0) {
        VYN_LOGE(HW_JPEG, "failed to set tag: com.qti.cropregions.crop_regions");
        return;  // where the picture lies in the scene isn't known
    }
    // Each of these is a divisor, here in the log or in Mapping.
    if (infos->inWidth == 0 || infos->inHeight == 0 || infos->outWidth == 0 || infos->outHeight == 0) return;
    VYN_LOGI(HW_JPEG, "inputRatio: %f [%d, %d], outputRatio: %f [%d, %d], ", float(infos->inHeight) / infos->inWidth,
             infos->inWidth, infos->inHeight, float(infos->outHeight) / infos->outWidth, infos->outWidth,
             infos->outHeight);
    const Mapping map(request, *infos, *regions, isQuadBinned);
    // The window is in the same full input coordinates as faces and objects, so it can be compared
    // with them directly.
    const CropEdges window = centred(map.fullWidth(), map.fullHeight(), realZoomRatio(request));
    moveFaces(request, window, map);
    moveObjects(request, window, map);
    moveFocus(request, map);
}

}  // namespace android
