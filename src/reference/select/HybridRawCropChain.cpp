// Crops for the library that picks frames by itself: of each frame before it is asked, and of the picture afterwards,
// inside the border that the library found.

#include "reference/select/HybridRawSelection.h"

#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "image/CropTags.h"
#include "reference/select/BurstNumbers.h"
#include "reference/select/CropFitting.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>

#include <algorithm>
#include <string>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::HybridRawSelection;

// The bracket mode functions for professional mode return this for bracket mode 33. Such frames
// are shifted into the border even when the crop is to come from the library.
constexpr int kOwnCropInput = 14;  // input mode

// Crops of these modes are first cut to the output and centred, and are then corrected against
// three quarters of the output's height.
bool isWideMode(const PictralData& data) {
    return data.capMode == CAP_MODE_STRATA || data.capMode == CAP_MODE_STRATA_PARALLEL;
}

// The picture of these modes shows the middle of the frame, wherever the border lies.
bool isCentredMode(const PictralData& data) {
    constexpr VYNCapMode kModes[] = {CAP_MODE_FRONT_COMMON, CAP_MODE_PORTRAIT, CAP_MODE_FRONT_PORTRAIT,
                                     CAP_MODE_FRONT_NIGHT};
    return std::ranges::count(kModes, data.capMode) > 0;
}

// When this holds, crop sizes are multiples of 4 instead of 2, and correctSize takes the size its
// caller prepared for this case.
bool isFullMosaic(const Selection& selection) {
    return selection.featureType == FEATURE_TYPE_HRQB && VYNUtils::isMasterModeHighResolution(&selection.data);
}

// Mode 0 is also what a parameter that is not set gives. Neither it nor 8 changes the crop.
bool hasSizeMode(int sizeMode) { return sizeMode != 0 && sizeMode != 8; }

// Multiplies before it divides, to lose less in whole numbers: 1082 gives 811, while dividing
// first would give 810.
PictureSize threeQuarters(const PictureSize& output) { return {output.width, output.height * 3 / 4}; }

// The size whose aspect a crop has at first.
PictureSize correctSize(const Selection& selection, const PictureSize& image, const PictureSize& ofFullMosaic) {
    // The full mosaic comes first. The sensor's own size, set by describeSensor, counts for one
    // feature type only and needs both sides; otherwise the image gives the aspect.
    if (isFullMosaic(selection)) return ofFullMosaic;
    const PictureSize& own = selection.defaultAspectSize;
    return selection.featureType == FEATURE_TYPE_HR10XQBC && own.width != 0 && own.height != 0 ? own : image;
}

// What the four numbers mean depends on the key: "current_zoom_crop_info" holds left, top, width
// and height, while the "ref_frame" keys hold left, top, right and bottom.
void setRect(VYNParamsHolder& params, const char* key, int32_t a, int32_t b, int32_t c, int32_t d) {
    const int32_t values[] = {a, b, c, d};
    params.setArray(key, values, 4);
}

// Adding 3 first turns rounding down into rounding up: 5 becomes 8, and 8 stays 8.
int32_t upTo4(int32_t value) { return multipleOf(4, value + 3); }

}  // namespace

// Prepares the crop of one frame for the library. It reads cameraMode and inputMode from record,
// so the frame has to be described before this runs. The zoom is only worked out for the helpers
// and the log.
int Selection::getMetaCropRectPickFrameV3(int index, RECT& rect, HybridRawFrame& record) {
    VYN_LOGI(LOGIC, "getMetaCropRectPickFrame");
    // A slot without an image buffer borrows the size of slot 0, while the crop below is still
    // asked for by the frame's own index.
    const VynBufferDesc desc = inputDesc(data, data.vynInputBuff[index].imageBuffer ? index : 0);
    const PictureSize image{desc.width, desc.height}, output = outputSizeOf(params, image);
    selector.getCropRect(&data, index, rect);
    // If rect is still empty after getCropRect, the clamp makes it the whole frame, so the steps
    // below have a size to work with.
    hybridrawClampRect(rect, desc.width, desc.height);
    VYN_LOGE(LOGIC, "original outputCropRect:%d, %d, %d, %d", rect.left, rect.top, rect.width, rect.height);
    RECT source = rect;

    const int sizeMode = params.get("size_mode", 0);
    // A copy, because the call below changes its argument and the steps further down need the real
    // output. The changed size matters for a full mosaic only.
    PictureSize output4To3 = output;
    VYNCropUtils::hybridrawGetOutputImgSize4_3(output4To3, sizeMode);
    VYN_LOGI(LOGIC, "sizeMode :%d outputImgSize4_3 w:%d h:%d", sizeMode, output4To3.width, output4To3.height);
    VYN_LOGI(LOGIC, "original output image Size cropWidth:%d, cropHeight:%d", output.width, output.height);
    PictureSize correct = correctSize(*this, image, output4To3);
    VYN_LOGI(LOGIC, "sizeMode: %d,inputImageSize w: %d h: %d outputDefaultAspectImageSize w: %d, h: %d", sizeMode,
             image.width, image.height, correct.width, correct.height);

    float zoom = 1;
    if (isWideMode(data)) {
        // Only the height differs from the output now, so fitIntoBorder corrects the height of
        // source and leaves its width alone.
        correct = threeQuarters(output);
        hybridrawUpdateCropRegionByOutRatio(rect, source, image, output, zoom);
    }
    // Runs on the rect that the wide modes have already cut, and replaces the zoom found there
    // unless rect is empty.
    if (hasSizeMode(sizeMode)) hybridrawUpdateCropRegionBySizeMode(rect, source, image, output, correct, zoom);
    const bool isFrontZoom = record.cameraMode == kFrontCamera;
    // Portraits and the front camera are not moved off the image edges. For the rest the shift is
    // left out when the library is to give the crop, except in the input mode that brings its own.
    const bool isShifted = data.capMode != CAP_MODE_PORTRAIT && !isFrontZoom &&
                           (params.get("is_get_crop_from_hr_ref_lib", 0) == 0 || record.inputMode == kOwnCropInput);
    VYN_LOGI(LOGIC, "isUpdateStartPointBySizeMode:%d, isUpdateByCropBorder:%d", hasSizeMode(sizeMode), isShifted);
    if (isShifted) hybridrawUpdateCropRegionWithShift(rect, source, image, output, correct);

    // Sizes are rounded down to this unit, so that 1003 becomes 1000 with unit 4 and 1002 with
    // unit 2.
    const int unit = isFullMosaic(*this) ? 4 : 2;
    rect.width = std::max(0, std::min(multipleOf(unit, rect.width), static_cast<int32_t>(image.width)));
    rect.height = std::max(0, std::min(multipleOf(unit, rect.height), static_cast<int32_t>(image.height)));
    // Comes after the rounding, since the room for the corner depends on the final size.
    keepInside(rect, image);
    // Has to be filled before the front camera's branch below empties rect.
    __tag_rect& shown = record.sourceCrop;
    shown = {rect.left, rect.top, rect.left + source.width, rect.top + source.height};
    if (isFrontZoom) {
        // For the front camera the crop travels in this parameter and in sourceCrop, and the
        // caller gets an empty rect. The log at the end therefore shows zeros for it.
        setRect(params, "current_zoom_crop_info", rect.left, rect.top, rect.width, rect.height);
        VYN_LOGI(LOGIC, "front zoom rect: [%d %d %d %d]", rect.left, rect.top, rect.width, rect.height);
        rect = {};
    }
    VYN_LOGI(LOGIC,
             "zoom cropRegion: left: %d, top: %d, width: %d, height: %d zoomFactor %f,src cropRegion: left: %d, top: "
             "%d, right: %d, bottom: %d",
             rect.left, rect.top, rect.width, rect.height, zoom, shown.left, shown.top, shown.right, shown.bottom);
    return 0;
}

// The sizes of a picture are parts of the whole frame at its zoom.
int Selection::hybridrawUpdateCropRegionBySizeMode(RECT& rect, RECT& source, const PictureSize& image,
                                                   const PictureSize& output, const PictureSize& correct, float& zoom) {
    const auto width = static_cast<float>(image.width), height = static_cast<float>(image.height);
    // A crop wider than 4:3 takes its zoom from the height, another one from the width. In a
    // 4000x3000 image a 2000x1125 crop has 1500 >= 1125, so the zoom is 3000 / 1125 = 2.67 and the
    // crop becomes 1500x1125. An empty crop keeps the zoom that was passed in.
    if (rect.width != 0 && rect.height != 0)
        zoom = rect.width / 4 * 3 >= rect.height ? height / static_cast<float>(rect.height)
                                                 : width / static_cast<float>(rect.width);
    rect.width = saturate<int32_t>(ratioOf(width, zoom));
    rect.height = saturate<int32_t>(ratioOf(height, zoom));
    // The size before the aspect cut, as in getMetaCropRectPickFrame.
    source.width = rect.width;
    source.height = rect.height;
    VYN_LOGI(LOGIC, "input size [w, h]: %d %d, output size [w, h]: %d %d, inputCropSize:[w, h]: %d %d", image.width,
             image.height, output.width, output.height, rect.width, rect.height);
    VYN_LOGI(LOGIC, "before change size crop:[%d, %d, %d, %d]", rect.left, rect.top, rect.width, rect.height);
    // The returned side only chooses the log message; the cut itself is made in rect.
    const Cut cut = cutToAspect(rect, output, correct);
    if (cut == Cut::WIDTH)
        VYN_LOGI(LOGIC, "correct left shift to %d, correctWidth %d", rect.left, rect.width);
    else if (cut == Cut::HEIGHT)
        VYN_LOGI(LOGIC, "correct top shift to %d, correctHeight %d", rect.top, rect.height);
    VYN_LOGI(LOGIC, "after change size crop:[%d, %d, %d, %d]", rect.left, rect.top, rect.width, rect.height);
    return 0;
}

// Does what hybridrawUpdateCropRegionWithShift does, but with a border that the caller gives
// instead of a hundredth of the image.
int Selection::hybridrawUpdateCropRegionWithCropBorder(RECT& rect, const RectBase& border, RECT& source,
                                                       const PictureSize& image, const PictureSize& output,
                                                       const PictureSize& correct) const {
    fitIntoBorder(rect, border, source, image, output, correct);
    // For these modes the border limits the size only, as the position it gave is replaced. A
    // width of 3000 in an image of 4000 gets left 500.
    if (isCentredMode(data)) {
        rect.left = (static_cast<int32_t>(image.width) - rect.width) / 2;
        rect.top = (static_cast<int32_t>(image.height) - rect.height) / 2;
    }
    VYN_LOGI(
        LOGIC,
        "update after 10x cropRegion left:%d, top:%d, width:%d, height:%d, correctSrcWidth:%d, correctSrcHeight:%d",
        rect.left, rect.top, rect.width, rect.height, source.width, source.height);
    return 0;
}

// Turns the library's border into the final crop. On return border holds the part of the whole
// frame to keep, base holds what the base frame shows of it, and the parameters hold the same crop
// unrounded and relative to the base frame's old crop.
int Selection::hybridrawAdjustCrop(RectBase& border, RECT& base, const PictureSize& output, const PictureSize& image) {
    // base is overwritten further down, while its old place is still needed to express the result
    // relative to it.
    const RECT given = base;
    VYN_LOGI(LOGIC, "origin zoom cropInfo [left, top, right, bottom width, height]: %d %d %d %d %d %d", given.left,
             given.top, given.left + given.width, given.top + given.height, given.width, given.height);
    VYN_LOGI(LOGIC, "input size [w, h]: %d %d output size [w, h]: %d %d", image.width, image.height, output.width,
             output.height);
    VYN_LOGI(LOGIC, "input cropInfo before change size mode [left, top, right, bottom]: %d %d %d %d %d %d", border.left,
             border.top, border.right, border.bottom, border.right - border.left, border.bottom - border.top);

    // what of the whole image lies inside the border, in the shape of the picture
    RECT crop{0, 0, static_cast<int32_t>(image.width), static_cast<int32_t>(image.height)};
    RECT source = crop;
    // Clearing the two lowest bits makes each side a multiple of 4, for example 4002 becomes 4000.
    // The wide modes below replace this size.
    PictureSize correct = correctSize(*this, image, {image.width & ~3u, image.height & ~3u});
    float zoom = 1;
    // The same steps in the same order as for the single frames in getMetaCropRectPickFrameV3, but
    // starting from the whole image.
    if (isWideMode(data)) {
        correct = threeQuarters(output);
        hybridrawUpdateCropRegionByOutRatio(crop, source, image, output, zoom);
    }
    if (hasSizeMode(params.get("size_mode", 0)))
        hybridrawUpdateCropRegionBySizeMode(crop, source, image, output, correct, zoom);
    VYN_LOGI(LOGIC, "cropInfo after change size mode[left, top, width, height]: %d %d %d %d", crop.left, crop.top,
             crop.width, crop.height);
    // border is still the library's here; it may be overwritten only after this call.
    hybridrawUpdateCropRegionWithCropBorder(crop, border, source, image, output, correct);
    VYN_LOGI(LOGIC, "cropInfo after crop border  [left, top, width, height]: %d %d %d %d", crop.left, crop.top,
             crop.width, crop.height);
    // The corner moves inwards to a multiple of 4 and the size is rounded down to an even number.
    // With left 41 and width 3001, left becomes 44 and right 3044. The image's size is the limit
    // for right and bottom.
    const auto left = static_cast<uint32_t>(upTo4(crop.left)), top = static_cast<uint32_t>(upTo4(crop.top));
    border = {left, top, std::min<uint32_t>(left + (crop.width & ~1), image.width),
              std::min<uint32_t>(top + (crop.height & ~1), image.height)};
    VYN_LOGI(LOGIC, "cropInfo after change format [left, top, right, bottom]: %d %d %d %d", border.left, border.top,
             border.right, border.bottom);

    // what the base frame shows of it
    RECT shown{std::max(crop.left, given.left), std::max(crop.top, given.top), 0, 0};
    // The overlap of both crops: the nearer end minus the farther start. A crop from 40 to 3960
    // and a base from 500 to 2500 share 2000 pixels from 500 on. Without an overlap the result is
    // zero or negative, which the check below catches.
    shown.width = std::min(crop.left + crop.width, given.left + given.width) - shown.left;
    shown.height = std::min(crop.top + crop.height, given.top + given.height) - shown.top;
    // On this failure border has already been changed, while base and the crop parameters have
    // not.
    if (given.width == 0 || given.height == 0 || shown.width <= 0 || shown.height <= 0) {
        VYN_LOGE(LOGIC, "outputCropRect is invalid:[%d. %d, %d, %d]", given.left, given.top, given.width, given.height);
        return -1;
    }
    const auto outWidth = static_cast<float>(output.width), outHeight = static_cast<float>(output.height);
    // The check above keeps both divisors above zero. As in hybridrawUpdateCropRegionByOutRatio
    // the larger factor decides which side is cut, but the corner stays where it is.
    const float x = outWidth / static_cast<float>(shown.width), y = outHeight / static_cast<float>(shown.height);
    if (x > y)
        shown.height = saturate<int32_t>(outHeight / x);
    else
        shown.width = saturate<int32_t>(ratioOf(outWidth, y));
    // Stored before the rounding below, so this can differ by a few pixels from what base gets.
    setRect(params, "ref_frame_crop_info", shown.left, shown.top, shown.left + shown.width, shown.top + shown.height);

    const int unit = isFullMosaic(*this) ? 4 : 2;
    base = {upTo4(shown.left), upTo4(shown.top), 0, 0};
    // The start was rounded up, which may leave less room than the length needs. With size 4000,
    // start 2004 and length 2000 only 1996 remain, and that is then rounded down to the unit.
    const auto inside = [unit](int32_t start, int32_t length, uint32_t size) {
        return multipleOf(unit, std::max(0, std::min(length, static_cast<int32_t>(size) - start)));
    };
    base.width = inside(base.left, shown.width, image.width);
    base.height = inside(base.top, shown.height, image.height);
    __tag_rect origin;  // in the base frame's own crop
    // Only a base crop larger in both directions gives a place within it. With given at 500, 300
    // and base at 504, 304 the origin starts at 4, 4.
    if (given.width > base.width && given.height > base.height) {
        const int32_t x0 = base.left - given.left, y0 = base.top - given.top;
        origin = {x0, y0, x0 + base.width, y0 + base.height};
        const std::string size = std::to_string(given.width) + "x" + std::to_string(given.height);
        params.set("current_zoom_size", size);
        VYN_LOGI(LOGIC, "crop Rect Send To App[%d %d %d %d], zoomsize: %s", origin.left, origin.top, origin.right,
                 origin.bottom, size.c_str());
    }
    setRect(params, "ref_frame_origin_crop_info", origin.left, origin.top, origin.right, origin.bottom);
    VYN_LOGI(LOGIC, "after adjust crop info [left, top, right, bottom, width, height]: [%d, %d, %d, %d, %d, %d]",
             base.left, base.top, base.left + base.width, base.top + base.height, base.width, base.height);
    return 0;
}

// Makes the border the crop of the whole capture, but only in the centred modes and when the
// library gives the crop. Otherwise data.cropRect keeps its value and is only logged.
void Selection::updateHRRefCropRegion(const RectBase& final) {
    VYN_LOGI(LOGIC, "input cropInfo before [left, top, right, bottom]: %d %d %d %d", final.left, final.top, final.right,
             final.bottom);
    __tag_rect& capture = data.cropRect;
    if (isCentredMode(data) && params.get("is_get_crop_from_hr_ref_lib", 0) != 0) {
        capture = {static_cast<int32_t>(final.left), static_cast<int32_t>(final.top), static_cast<int32_t>(final.right),
                   static_cast<int32_t>(final.bottom)};
        // Replaces what hybridrawAdjustCrop stored under the same key, so it has to run after that
        // to have the last word.
        setRect(params, "ref_frame_crop_info", capture.left, capture.top, capture.right, capture.bottom);
    }
    VYN_LOGI(LOGIC, "final crop rect (%d,%d,%d,%d)", capture.left, capture.top, capture.right, capture.bottom);
}

}  // namespace android
