// Crops that follow the kind of capture: the margins of turbo HDR, and the faces in the picture.

#include <pictral/VYNCropUtils.h>
#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/CaptureImages.h"
#include "model/CaptureKind.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstring>
#include <optional>

namespace android {
namespace {

// Ratios this close to 1 count as unzoomed, so a tiny float error in a computed ratio does not
// switch behaviour.
constexpr float kNoZoom = 1.0001f;

// ---- turbo HDR

// Brings the rectangle into the middle of the image: of two opposite margins the larger one counts.
void centreRect(__tag_rect& rect, int width, int height) {
    // An all-zero rectangle stands for the whole image.
    if (!rect.left && !rect.top && !rect.right && !rect.bottom) rect = {0, 0, width, height};
    // With width 4000, left 100 and right 3800 the margins are 100 and 200, so left becomes 200
    // and right stays 3800. The subtraction is done in 64 bits so that an extreme edge cannot
    // overflow.
    rect.left = int(std::max<int64_t>(rect.left, int64_t{width} - rect.right));
    rect.top = int(std::max<int64_t>(rect.top, int64_t{height} - rect.bottom));
    // Right and bottom mirror the new left and top, so those two have to be settled first.
    rect.right = width - rect.left;
    rect.bottom = height - rect.top;
}

// The setting is a list with one entry per capture mode. A mode past its end counts as off, and
// the cast to size_t makes a negative mode fail the same bounds check.
bool isFaceRestoredInCopy(PictralData* data) {
    const auto modes = VYNJsonParser::getInts("com.kelmar.vyn.params.facerestore.copy.p010.enable", "");
    const auto mode = size_t(data->capMode);
    return mode < modes.size() && modes[mode] != 0 && isAlgoEnabled(data, ALGO_TYPE_FACE_RESTORE);
}

// getISPCropEvaluate works in place on position and size, so the edges are converted before the
// call and added up again after it. The zoom is only logged.
void fitToImage(__tag_rect& rect, int width, int height, float zoom) {
    VYNRECT fitted = edgesOf(rect).rect();
    VYNCropUtils::getISPCropEvaluate(width, height, fitted);
    rect = {int(fitted.left), int(fitted.top), int(fitted.left + fitted.width), int(fitted.top + fitted.height)};
    VYN_LOG_AS(INFO, LOGIC, "getFRCropEvaluate", "zoomRatio:%f thdrCropRegion: [%d %d %d %d]", zoom, rect.left,
               rect.top, rect.right, rect.bottom);
}

// The rectangle of a quick picture keeps the margins that the algorithm needs.
__tag_rect quickRect(PictralData* data, __tag_rect* rect, int width, int height, const VynBufferDesc& buffer) {
    // The default margin is one percent of each side: 40 and 30 pixels for an image of 4000x3000.
    int marginX = width / 100, marginY = height / 100;
    const int scene = data->param<int>("turbo_raw_sence", 0);
    // These two scenes use fixed margins and take precedence over the resolution enhancement
    // below.
    if (scene == 3 || scene == 4) {
        marginX = 12;
        marginY = 9;
    } else if (data->param<bool>("turboraw_resolution_enhance", false)) {
        // Here the margin comes from the input buffer, because with this parameter set the image
        // size may be the one passed in by the caller.
        marginX = int(buffer.width) / 100;
        marginY = int(buffer.height) / 100;
    }
    // Without a caller's rectangle the result is the image less its margins, and nothing is
    // written back.
    if (!rect) return {marginX, marginY, width - marginX, height - marginY};

    VYN_LOG_AS(INFO, LOGIC, "updateTurboHdrCropRegion", "thdrCropRegion: [%d %d %d %d]", rect->left, rect->top,
               rect->right, rect->bottom);
    // Centring has to come first: the last step looks only at left and top and mirrors them to the
    // other side.
    centreRect(*rect, width, height);
    const float zoom = zoomRatio(*data);
    if (zoom < kNoZoom && isFaceRestoredInCopy(data)) fitToImage(*rect, width, height, zoom);
    // In these cases no minimum margin applies. The maximum below then only lifts a negative left
    // or top to 0.
    if (data->param<bool>("ref_frame_from_preview", false) || data->param<int>("capture_scene", 0) == 43 ||
        (data->pParamsHolder && data->pParamsHolder->contains("ref_frame_crop_info")))
        marginX = marginY = 0;
    // The larger of rectangle and margin wins. With width 4000 and a margin of 40, a left of 10
    // becomes 40 and right 3960, while a left of 200 stays and right is 3800.
    const int left = std::max(rect->left, marginX), top = std::max(rect->top, marginY);
    *rect = {left, top, width - left, height - top};
    // The caller's rectangle and the returned one are the same, so both sides go on with equal
    // values.
    return *rect;
}

// The part of a portrait's rectangle that has the image's aspect.
__tag_rect portraitRect(const __tag_rect& rect, int width, int height) {
    const int cropWidth = rect.right - rect.left, cropHeight = rect.bottom - rect.top;
    // An empty rectangle or image has no aspect. It is returned unchanged, which also keeps the
    // divisions below away from zero.
    if (cropWidth < 1 || cropHeight < 1 || width < 1 || height < 1) return rect;
    // Aspect here means height divided by width, so a smaller value is a wider shape.
    const float cropAspect = float(cropHeight) / float(cropWidth), imageAspect = float(height) / float(width);
    __tag_rect fitted = rect;
    int shiftX = 0, shiftY = 0;
    // Shortens one side to the wanted length, taking about half of the surplus from each end.
    auto fit = [](int& start, int& end, int length, double wanted, int& shift) {
        // The shift is rounded down to an even number. A crop of 4000x2000 for an image aspect of
        // 0.75 wants a width of 2666.67, so the shift is 666 and the edges move from 0 and 4000 to
        // 666 and 3332.
        shift = int((length - wanted) / 2) & ~1;
        start += shift;
        // The end is counted from the start already moved, so rounding the shift does not change
        // the length.
        end = int(wanted + start);
    };
    // A crop wider than the image's shape loses columns, otherwise it loses rows. With equal
    // aspects there is no surplus and nothing moves.
    if (cropAspect < imageAspect)
        fit(fitted.left, fitted.right, cropWidth, cropHeight / double(imageAspect), shiftX);
    else
        fit(fitted.top, fitted.bottom, cropHeight, double(imageAspect) * cropWidth, shiftY);
    VYN_LOG_AS(DEBUG, LOGIC, "updateTurboHdrCropRegion", "shiftY crop rect by cropRaion: %f, shiftX: %d, shiftY: %d",
               double(fitted.bottom - fitted.top) / std::max(1, fitted.right - fitted.left), shiftX, shiftY);
    return fitted;
}

// ---- faces

constexpr int kMostFaces = 10;

// What the companion library found: a count, then the landmarks of each face, all x before all y.
struct Landmarks {
    static constexpr int points = 296;
    // Offsets are in bytes. Of the 2664 bytes of a face, box() reads the first 2 * 296 * 4 = 2368,
    // so with ten faces the block must be readable up to byte 27560.
    static constexpr size_t countAt = 1208, firstFace = 1216, faceBytes = 2664;

    // Without side data or a result the block stays null and the count 0. Callers must therefore
    // ask for boxes only below count.
    explicit Landmarks(const PictralData& data)
        : block(data.sideData ? static_cast<const uint8_t*>(data.sideData->faceLandmarkResult) : nullptr) {
        if (!block) return;
        memcpy(&count, block + countAt, sizeof(count));
        // Only the upper end is limited here. A negative count passes through, which makes loops
        // run zero times and is raised to 0 by foundFaces().
        count = std::min(count, kMostFaces);
    }

    // The box around a face's points; none when no point was found.
    std::optional<CropEdges> box(int face) const {
        // The coordinates are copied out because a byte offset into the block promises no
        // alignment for int32_t.
        int32_t x[points], y[points];
        memcpy(x, block + firstFace + face * faceBytes, sizeof(x));
        memcpy(y, block + firstFace + face * faceBytes + sizeof(x), sizeof(y));
        std::optional<CropEdges> box;
        for (int i = 0; i < points; ++i) {
            // A point with a coordinate below 1 counts as not found; letting it in would drag the
            // box to the image's corner.
            if (x[i] < 1 || y[i] < 1) continue;
            // The first valid point seeds the box, so the minimum does not start from an
            // artificial 0.
            if (!box) box = CropEdges{x[i], y[i], x[i], y[i]};
            box = CropEdges{std::min<int64_t>(box->left, x[i]), std::min<int64_t>(box->top, y[i]),
                            std::max<int64_t>(box->right, x[i]), std::max<int64_t>(box->bottom, y[i])};
        }
        return box;
    }

    // Borrowed from the side data and not freed here, so this object must not outlive that result.
    const uint8_t* block;
    int32_t count = 0;
};

// Halves position and size rather than each edge. Edges 3 and 8 become 1 and 3, since the width 5
// halves to 2; halving the right edge itself would give 4.
CropEdges halved(const CropEdges& edges) {
    const int64_t left = edges.left >> 1, top = edges.top >> 1;
    return {left, top, left + (edges.width() >> 1), top + (edges.height() >> 1)};
}

// Rectangles that do not meet yield left beyond right or top beyond bottom, which is what
// touches() tests for.
CropEdges common(const CropEdges& a, const CropEdges& b) {
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

// The smallest rectangle around all faces, with a fifth of the largest one around it.
struct FaceUnion {
    // Empty until the first add(), and withMargin() may be called only after that.
    std::optional<CropEdges> faces;
    // Tracked separately, so the two values can come from different faces.
    int64_t width = 0, height = 0;  // the largest

    void add(const CropEdges& face) {
        if (!faces) faces = face;
        faces = CropEdges{std::min(faces->left, face.left), std::min(faces->top, face.top),
                          std::max(faces->right, face.right), std::max(faces->bottom, face.bottom)};
        width = std::max(width, face.width());
        height = std::max(height, face.height());
    }
    // With a largest width of 500 and height of 400, 100 pixels are added left and right and 80
    // above and below. The result may leave the image or go negative; the caller cuts it.
    CropEdges withMargin() const {
        const auto x = int64_t(0.2 * double(width)), y = int64_t(0.2 * double(height));
        return {faces->left - x, faces->top - y, faces->right + x, faces->bottom + y};
    }
};

// Where the zoom puts a face of the whole image.
CropEdges placedIn(const CropEdges& crop, const CropEdges& face, int64_t width, int64_t height) {
    // Multiplying before dividing keeps the precision of the integers. With a crop from 1000 to
    // 3000 in a width of 4000, a face at 1000 with width 400 lands at 1500 with width 200. The
    // image's width and height must not be 0.
    const int64_t left = crop.left + crop.width() * face.left / width;
    const int64_t top = crop.top + crop.height() * face.top / height;
    return {left, top, left + crop.width() * face.width() / width, top + crop.height() * face.height() / height};
}

// Gives the zoom's crop in the pixels of the given width and height. Modes other than the common
// and the front common one use the whole image.
CropEdges captureCrop(PictralData* data, int index, int64_t width, int64_t height) {
    if (data->capMode == CAP_MODE_COMMON) {
        // This is the rectangle that updateTurboHdrCropRegion() stores, so it has to be up to date
        // before faces are placed by it.
        if (!isMTKPlatform()) return edgesOf(data->cropRect);
        VYNRECT crop;
        VYNCropUtils::getCropRegion(data, crop, index, true);
        return edgesOf(crop);
    }
    if (data->capMode != CAP_MODE_FRONT_COMMON) return {0, 0, width, height};
    // The front camera's crop is derived from the zoom alone and centred: a width of 4000 at zoom
    // 2 gives 1000 to 3000.
    const float zoom = zoomRatio(*data);
    const auto cropWidth = saturate<uint32_t>(float(width) / zoom),
               cropHeight = saturate<uint32_t>(float(height) / zoom);
    // Below zoom 1 the crop is larger than the image. The maximum then holds its start at 0.
    const int64_t left = std::max<int64_t>(0, width - cropWidth) / 2,
                  top = std::max<int64_t>(0, height - cropHeight) / 2;
    return {left, top, left + cropWidth, top + cropHeight};
}

// The camera's face record as far as it is read here.
struct FaceRecord {
    static constexpr const char* tag = "com.kelmar.vyn.capture.HalInputFaceROI";
    // Offsets are in bytes. A VYNRECT has to fit into the 24 bytes of an entry, or setFace() would
    // run into the next face.
    static constexpr size_t size = 12072, countAt = 8, firstFace = 260, faceBytes = 24;

    // This is the stored value without any limit, so the caller has to cap it before using it as
    // an index.
    uint32_t count() const {
        uint32_t count;
        memcpy(&count, bytes + countAt, sizeof(count));
        return count;
    }
    void setCount(uint32_t count) { memcpy(bytes + countAt, &count, sizeof(count)); }
    VYNRECT face(int i) const {
        VYNRECT face;
        memcpy(&face, bytes + firstFace + i * faceBytes, sizeof(face));
        return face;
    }
    void setFace(int i, const VYNRECT& face) { memcpy(bytes + firstFace + i * faceBytes, &face, sizeof(face)); }

    // Not initialised: the contents count only after getRecord() has delivered the full size.
    uint8_t bytes[size];
};

// A face in a cropped and scaled image, cut at its edges.
VYNRECT mapFace(const VYNRECT& face, const VYNRECT& crop, const VynBufferPlanes& image) {
    // Handles one axis. With a crop from 1000 of length 2000 scaled to 1000 pixels, a face at 800
    // of length 600 runs from -100 to 200, and is stored as start 0 and length 200.
    auto map = [](uint32_t start, uint32_t length, uint32_t cropStart, uint32_t cropLength, uint32_t size,
                  uint32_t& mappedStart, uint32_t& mappedLength) {
        // The crop's length must not be 0; getAlgoCropRegion() checks this before each face.
        const float scale = float(size) / float(cropLength);
        // Signed 64-bit values are needed because a face may begin before the crop.
        const auto from = int64_t(float(int64_t{start} - cropStart) * scale),
                   to = from + int64_t(float(length) * scale);
        mappedStart = uint32_t(std::clamp<int64_t>(from, 0, size));
        // The clamped start is subtracted, so whatever was cut off in front also leaves the
        // length.
        mappedLength = uint32_t(std::clamp<int64_t>(to, 0, size)) - mappedStart;
    };
    VYNRECT mapped;
    map(face.left, face.width, crop.left, crop.width, image.width, mapped.left, mapped.width);
    map(face.top, face.height, crop.top, crop.height, image.height, mapped.top, mapped.height);
    return mapped;
}

// The comparison includes equality, so a face that merely shares an edge with the crop counts as
// touching.
bool touches(const VYNRECT& face, const VYNRECT& crop) {
    const CropEdges shared = common(edgesOf(face), edgesOf(crop));
    return shared.left <= shared.right && shared.top <= shared.bottom;
}

void writeFaceRecord(PictralData* data, const FaceRecord& record) {
    if (VYNMetadata::setMetadata(data->logicMetadata[0], vendorTags(data->pVendorTAG), record.tag, record.bytes,
                                 int(record.size)) == 0)
        VYN_LOG_AS(INFO, LOGIC, "getAlgoCropRegion", "set metadata: %s success.", record.tag);
    else
        VYN_LOG_AS(ERROR, LOGIC, "getAlgoCropRegion", "failed to set metadata: %s", record.tag);
}

// Writes the faces as four parallel lists: entry i of each list belongs to the same face, in the
// order of the vector.
void writeFaceLists(PictralData* data, const std::vector<VYNRECT>& faces) {
    static constexpr struct {
        const char* tag;
        uint32_t VYNRECT::*side;
    } lists[] = {{"com.kelmar.face.left", &VYNRECT::left},
                 {"com.kelmar.face.top", &VYNRECT::top},
                 {"com.kelmar.face.width", &VYNRECT::width},
                 {"com.kelmar.face.height", &VYNRECT::height}};
    for (const auto& list : lists) {
        std::vector<uint32_t> values;
        for (const VYNRECT& face : faces) values.push_back(face.*list.side);
        // The length passed is the number of values, whereas writeFaceRecord() passes a number of
        // bytes.
        if (VYNMetadata::setMetadata(data->logicMetadata[0], vendorTags(data->pVendorTAG), list.tag, values.data(),
                                     int(values.size())) == 0)
            VYN_LOG_AS(DEBUG, LOGIC, "getAlgoCropRegion", "succ to set metadata: %s", list.tag);
        else
            VYN_LOG_AS(ERROR, LOGIC, "getAlgoCropRegion", "fail to set metadata: %s", list.tag);
    }
}

}  // namespace

// The result goes to the cropRect of the capture data. A rectangle passed in is also rewritten in
// its centred form.
void VYNCropUtils::updateTurboHdrCropRegion(void* procData, __tag_rect* rect, int width, int height) {
    if (!procData) return;
    auto* const data = static_cast<PictralData*>(procData);
    VynBufferDesc buffer = inputDesc(*data, 0);
    updateToRealBufSize(data, buffer);
    // The size is settled in rising precedence: the input buffer, then the snapshot size from the
    // metadata, then the caller's size.
    PictureSize size{buffer.width, buffer.height};
    if (readSnapshotSize(data->logicMetadata[0], vendorTags(data->pVendorTAG), size))
        VYN_LOGI(LOGIC, "imageWidth = %d imageHeight = %d", size.width, size.height);
    // The caller's size replaces the others only when both sides are positive and one of these two
    // parameters is set.
    if (width > 0 && height > 0 &&
        (data->param<bool>("turboraw_resolution_enhance", false) ||
         data->param<bool>("portrait_support_zoom_crop", false))) {
        size = {uint32_t(width), uint32_t(height)};
        VYN_LOGI(LOGIC, "imageWidth = %d imageHeight = %d", size.width, size.height);
    }
    const int imageWidth = int(size.width), imageHeight = int(size.height);
    const bool isPortrait = data->capMode == CAP_MODE_PORTRAIT;

    __tag_rect& turbo = data->cropRect;
    // The version defaults to 1, so the quick path needs an explicit 2. If neither this branch nor
    // a rectangle applies, cropRect keeps its former value.
    if (!isPortrait && data->param<int>("quick_jpeg_version", 1) == 2 && !isTurboRawReScene(data)) {
        turbo = quickRect(data, rect, imageWidth, imageHeight, buffer);
    } else if (rect) {
        centreRect(*rect, imageWidth, imageHeight);
        turbo = *rect;
        if (isPortrait && data->param<bool>("bokeh_crop_by_upscale", false)) {
            VYN_LOGD(LOGIC, "center crop rect (%d, %d, %d, %d)", rect->left, rect->top, rect->right, rect->bottom);
            // Only the stored crop is narrowed to the image's aspect; the caller's rectangle stays
            // merely centred.
            turbo = portraitRect(*rect, imageWidth, imageHeight);
        }
    }
    VYN_LOGI(LOGIC, "crop rect (%d,%d,%d,%d)", turbo.left, turbo.top, turbo.right, turbo.bottom);
}

// All conditions must hold together: a front mode, no zoom, and both face restoration in the copy
// and turbo HDR enabled.
bool VYNCropUtils::isSupportTurboRawEgdeCropByUpscale(PictralData* data) {
    if (!data) return false;
    const VYNCapMode mode = data->capMode;
    return (mode == CAP_MODE_FRONT_COMMON || mode == CAP_MODE_FRONT_PORTRAIT || mode == CAP_MODE_FRONT_NIGHT) &&
           zoomRatio(*data) <= kNoZoom && isFaceRestoredInCopy(data) && isAlgoEnabled(data, ALGO_TYPE_TURBO_HDR);
}

// Gives a number from 0 to 10. It stands outside the unnamed namespace, so other sources can link
// to it.
int foundFaces(const PictralData& data) { return std::max(Landmarks(data).count, 0); }

void VYNCropUtils::getFaceCropRegion(PictralData* data, VYNRECT& out, int index) {
    // Cleared first, so each early return below leaves an empty rectangle.
    out = {};
    if (!data || index < 0 || index >= kMaxInputFrames) return;
    const PlaneLock lock(data->vynInputBuff[index].imageBuffer, kLockReadWrite);
    if (!lock) return;
    const CropEdges buffer{0, 0, lock.planes.width, lock.planes.height};

    // A rearranged quad frame is described in the pixels of the full sensor.
    const bool isCommon = data->capMode == CAP_MODE_COMMON;
    // For such a frame the calculation runs at twice the buffer's size and is halved afterwards: a
    // buffer of 4000x3000 is treated as 8000x6000.
    const bool isRemosaiced = isCommon && isNeedQuadToBinning(data) && data->param<bool>("raw_remosaic_done", false);
    const int64_t scale = isRemosaiced ? 2 : 1;
    const int64_t width = buffer.width() * scale, height = buffer.height() * scale;
    CropEdges crop = captureCrop(data, 0, width, height);
    const int64_t cropWidth = data->param<uint32_t>("crop_width", uint32_t(width));
    const int64_t cropHeight = data->param<uint32_t>("crop_height", uint32_t(height));
    // The output area sits in the middle of the frame. With a width of 4000 and a crop_width of
    // 3840 the offset is 80.
    const int64_t offsetX = (width - cropWidth) >> 1, offsetY = (height - cropHeight) >> 1;
    VYN_LOGI(ALGO_ISPDEVICE, "inputDsc(%d, %d), output WxH(%d, %d), offset WxH(%d, %d)", int(width), int(height),
             int(cropWidth), int(cropHeight), int(offsetX), int(offsetY));

    FaceUnion faces;
    const Landmarks landmarks(*data);
    for (int i = 0; i < landmarks.count; ++i) {
        std::optional<CropEdges> box = landmarks.box(i);
        if (!box) continue;
        // Landmarks count from the corner of the output area, so the offset moves them into the
        // frame before the zoom is applied.
        box = CropEdges{box->left + offsetX, box->top + offsetY, box->right + offsetX, box->bottom + offsetY};
        if (isCommon) box = placedIn(crop, *box, width, height);
        // Halving comes after placing, because crop is still in full sensor pixels inside this
        // loop.
        faces.add(isRemosaiced ? halved(*box) : *box);
    }
    CropEdges whole{offsetX, offsetY, offsetX + cropWidth, offsetY + cropHeight};
    if (isRemosaiced) {
        // This has to wait until the loop is done. From here on crop and whole use the buffer's
        // pixels, like the faces already collected.
        crop = halved(crop);
        whole = halved(whole);
    }

    // Cuts a rectangle to both the zoom's crop and the buffer, then clears the lowest bit of width
    // and height, so 101 becomes 100.
    auto fitted = [&](const CropEdges& wanted) {
        VYNRECT rect = common(common(wanted, crop), buffer).rect();
        rect.width &= ~1u;
        rect.height &= ~1u;
        return rect;
    };
    if (faces.faces) out = fitted(faces.withMargin());
    // Reached without any face, or when the faces lie outside the crop. The whole output area is
    // used instead, still cut by the crop.
    if (out.width == 0 || out.height == 0) {
        // Also guarantees a value for the log below, which dereferences the optional.
        faces.faces = whole;
        VYN_LOGI(ALGO_ISPDEVICE, "force facecrop(left,top,right,bottom):(%d, %d, %d, %d)", int(whole.left),
                 int(whole.top), int(whole.right), int(whole.bottom));
        out = fitted(whole);
    }
    auto log = [](const char* name, const CropEdges& edges) {
        VYN_LOG_AS(INFO, ALGO_ISPDEVICE, "getFaceCropRegion", "%s crop(left,top,right,bottom):(%d, %d, %d, %d)", name,
                   int(edges.left), int(edges.top), int(edges.right), int(edges.bottom));
    };
    log("facemax", *faces.faces);
    log("cropmax", crop);
    VYN_LOGI(ALGO_ISPDEVICE, "cropRegion(left,top,w,h):(%d, %d, %d, %d)", out.left, out.top, out.width, out.height);
}

// Translates the recorded faces from the uncropped picture into the cropped and scaled image
// described by planes, then stores them. The crop itself is not changed.
void VYNCropUtils::getAlgoCropRegion(PictralData* data, VYNRECT& crop, VynBufferPlanes planes) {
    FaceRecord record;
    // The feature is off unless configured. The null check must stay first, since the later
    // conditions read from data, and a record shorter than expected is ignored.
    if (!data || VYNJsonParser::getJsonValue<int>("com.kelmar.vyn.support.algo.crop", 0, "") == 0 ||
        VYNMetadata::getRecord(data->logicMetadata[0], vendorTags(data->pVendorTAG), record.tag, record.bytes,
                               record.size) < record.size)
        return;
    std::vector<VYNRECT> kept;
    // The minimum is taken while the count is still unsigned, so a huge value becomes 10 instead
    // of a negative number.
    const int count = int(std::min<uint32_t>(record.count(), kMostFaces));
    for (int i = 0; i < count && crop.width && crop.height; ++i) {
        const VYNRECT face = record.face(i);
        const CropEdges edges = edgesOf(face), area = edgesOf(crop);
        VYN_LOGD(LOGIC, "face[%d], rect: [left %d, top %d, right %d, bottom %d]", i, int(edges.left), int(edges.top),
                 int(edges.right), int(edges.bottom));
        VYN_LOGD(LOGIC, "cropRegion[%d], rect: [left %d, top %d, right %d, bottom %d]", i, int(area.left),
                 int(area.top), int(area.right), int(area.bottom));
        if (!touches(face, crop)) {
            VYN_LOGE(LOGIC, "face roi outside image ");
            continue;
        }
        const VYNRECT mapped = mapFace(face, crop, planes);
        VYN_LOGI(LOGIC, "face[%d], rect: [%d %d %d %d]", i, mapped.left, mapped.top, mapped.width, mapped.height);
        // Faces close up over dropped ones: if face 0 is outside, face 1 moves to slot 0. The
        // target slot is never beyond i, so no entry is overwritten before it is read.
        record.setFace(int(kept.size()), mapped);
        kept.push_back(mapped);
    }
    // With no face left the metadata stays as it was.
    if (kept.empty()) {
        VYN_LOGE(LOGIC, "%s is null", record.tag);
        return;
    }
    record.setCount(uint32_t(kept.size()));
    isMTKPlatform() ? writeFaceLists(data, kept) : writeFaceRecord(data, record);
}

void VYNCropUtils::faceInfoZoom(VYNFaceRect* face, float zoom, int width, int height) {
    VYN_LOGI(LOGIC, "E");
    if (face) {
        // Written as a negation so that NaN is caught along with zero and negative values.
        if (!(zoom > 0)) zoom = 1;
        // The share of the image that the zoom cuts off at each side: 0.25 at zoom 2.
        const float margin = (1 - 1 / zoom) / 2;
        auto map = [&](int32_t& at, int size) {
            // At width 4000 and zoom 2, an edge at 1500 becomes (1500 - 1000) * 2 = 1000, and one
            // at 500 would be -1000 and ends at 0. The maximum is applied last, so a size of 0
            // also gives 0 and not -1.
            at = std::max(0, std::min(saturate<int32_t>((float(at) - float(size) * margin) * zoom), size - 1));
        };
        map(face->left, width);
        map(face->top, height);
        map(face->right, width);
        map(face->bottom, height);
    }
    VYN_LOGI(LOGIC, "X");
}

}  // namespace android
