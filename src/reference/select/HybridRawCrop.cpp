// The part of a raw frame that the final picture will show, for libraries that compare frames there, and the rules that
// shape it.

#include "reference/select/HybridRawSelection.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "image/CropTags.h"
#include "reference/select/CropFitting.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstdint>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::HybridRawSelection;

// How many pixels of a crop stand for one of the output: the smaller number holds for both directions.
struct Scale {
    // Crop pixels per output pixel, measured once from the rectangle given at construction. A
    // later change of that rectangle does not alter them.
    float x, y;
    Scale(const RECT& rect, const PictureSize& output)
        : x(ratioOf(static_cast<float>(rect.width), static_cast<float>(output.width))),
          y(ratioOf(static_cast<float>(rect.height), static_cast<float>(output.height))) {}

    void shrink(RECT& rect, const PictureSize& output) const {
        // The direction with more crop pixels per output pixel is cut down to the scale of the
        // other. Left and top stay, so the right or the lower edge moves in. A 4000x3000 crop for
        // a 1920x1080 output has x = 2.08 and y = 2.78, so its height becomes 2.08 * 1080 = 2250.
        if (x > y)
            rect.width = saturate<int32_t>(y * static_cast<float>(output.width));
        else
            rect.height = saturate<int32_t>(x * static_cast<float>(output.height));
    }
};

}  // namespace

// Takes the crop of a frame from the selector and passes it through steps that build on each
// other: clamp, aspect, border, centre, finish. Each reads what the one before left in rect and
// source, so their order matters. Returns -1 when getCropRect reports a failure.
int Selection::getMetaCropRectPickFrame(int index, RECT& rect, HybridRawFrame& record) {
    VYN_LOGI(LOGIC, "getMetaCropRectPickFrame");
    const VynBufferDesc desc = inputDesc(data, index);
    const PictureSize image{desc.width, desc.height}, output = outputSizeOf(params, image);
    // The selector fills a copy, so that rect still has the caller's value when the call fails.
    RECT given = rect;
    if (selector.getCropRect(&data, index, given) != 0) return -1;
    rect = given;
    hybridrawClampRect(rect, desc.width, desc.height);
    // source goes along with rect but keeps the size from before the cut to the output's aspect.
    // Only its width and height reach sourceCrop.
    RECT source = rect;
    VYN_LOGI(LOGIC, "index:%d cropRegion: left: %d, top: %d, width: %d, height: %d", index, rect.left, rect.top,
             rect.width, rect.height);
    VYN_LOGI(LOGIC, "cropWidth:%d, cropHeight:%d", output.width, output.height);
    // defaultAspectSize is filled by describeSensor, so the sensor has to be described before its
    // size can count here. With either side zero the image's own size takes its place.
    const bool hasAspect = featureType == FEATURE_TYPE_HR10XQBC && defaultAspectSize.width && defaultAspectSize.height;
    const PictureSize correct = hasAspect ? defaultAspectSize : image;
    // The bypass leaves out the aspect cut and the shift into the border. The branch for an output
    // larger than the image and the centring below run regardless of it.
    const auto bypass = VYNJsonParser::getInts("com.kelmar.bypass.resetcrop", "");
    const bool isBypassed = !bypass.empty() && bypass[0] != 0;

    float zoom = 1;
    if (output.width > image.width || output.height > image.height) {
        hybridrawUpdateCropRegionByOutRatio(rect, source, image, output, zoom);
    } else if (!isBypassed) {
        const auto width = static_cast<float>(image.width), height = static_cast<float>(image.height);
        // The zoom follows from the width alone, and the height is derived anew, which gives the
        // crop the aspect of the image. For a 4000x3000 image a 2000x1125 crop has zoom 2 and
        // becomes 2000x1500. The lower bound of 1 avoids a division by zero.
        zoom = width / static_cast<float>(std::max(1, rect.width));
        rect.width = saturate<int32_t>(ratioOf(width, zoom));
        rect.height = saturate<int32_t>(ratioOf(height, zoom));
        // Taken before cutToAspect, so source still has the aspect of the image when rect has been
        // cut.
        source.width = rect.width;
        source.height = rect.height;
        VYN_LOGI(LOGIC, "cropWidth%d x cropHeight%d dw%d*dh%d cw%dxch%d", output.width, output.height, image.width,
                 image.height, rect.width, rect.height);
        const Cut cut = cutToAspect(rect, output, correct);
        if (cut == Cut::WIDTH)
            VYN_LOGE(LOGIC, "correct width shift to %d correctWidth %d", rect.left, rect.width);
        else if (cut == Cut::HEIGHT)
            VYN_LOGE(LOGIC, "correct height shift to %d correctHeight %d %d", rect.top, rect.height, rect.width);
    }
    if (!isBypassed && featureType != FEATURE_TYPE_HR2EXPRE && data.capMode == CAP_MODE_COMMON)
        hybridrawUpdateCropRegionWithShift(rect, source, image, output, correct);
    constexpr VYNCapMode kCentred[] = {CAP_MODE_PROFESSIONAL, CAP_MODE_STRATA, CAP_MODE_MASTER,
                                       CAP_MODE_STRATA_PARALLEL};
    if (std::ranges::count(kCentred, data.capMode) > 0) {
        UpdateHRCropRegion(rect, image.width, image.height, output.width, output.height);
        // The image's own size stands in for the output here, so source gets the aspect of the
        // image while rect above gets that of the picture.
        UpdateHRCropRegion(source, image.width, image.height, image.width, image.height);
    }

    finishCrop(rect, image, zoom);
    // The corner is that of the finished rect, so this has to come after finishCrop. Right and
    // bottom are the corner plus the size of source, not of rect.
    __tag_rect& shown = record.sourceCrop;
    shown = {rect.left, rect.top, rect.left + source.width, rect.top + source.height};
    VYN_LOGI(LOGIC,
             "cropRegion: left: %d, top: %d, width: %d, height: %d zoomFactor %f,src cropRegion: left: %d, top: %d, "
             "right: %d, bottom: %d",
             rect.left, rect.top, rect.width, rect.height, zoom, shown.left, shown.top, shown.right, shown.bottom);
    return 0;
}

// A rectangle that is empty stands for the whole image.
int Selection::hybridrawClampRect(RECT& rect, int width, int height) {
    // Sizes are limited before positions, because the largest start allowed depends on the final
    // size. In an image 4000 wide, left 3500 with width 1000 becomes left 3000. A negative size
    // turns into 0 and so counts as empty.
    rect.width = std::max(0, std::min(rect.width, width));
    rect.height = std::max(0, std::min(rect.height, height));
    if (rect.width == 0 || rect.height == 0) rect = {0, 0, width, height};
    rect.left = std::max(0, std::min(rect.left, width - rect.width));
    rect.top = std::max(0, std::min(rect.top, height - rect.height));
    VYN_LOGI(LOGIC, "rect_clamp %d %d %d %d", rect.left, rect.top, rect.width, rect.height);
    return 0;
}

// Leaves a hundredth of the image on each side, which the merge needs to align frames.
int Selection::hybridrawUpdateCropRegionWithShift(RECT& rect, RECT& source, const PictureSize& image,
                                                  const PictureSize& output, const PictureSize& correct) {
    // The 64-bit factor keeps the product from overflowing. A width of 4000 gives the edges 40 and
    // 3960, which are coordinates and not sizes.
    const auto edge = [](uint32_t size, uint64_t hundredths) { return static_cast<uint32_t>(size * hundredths / 100); };
    const RectBase border{edge(image.width, 1), edge(image.height, 1), edge(image.width, 99), edge(image.height, 99)};
    fitIntoBorder(rect, border, source, image, output, correct);
    VYN_LOGI(
        LOGIC,
        "update after 10x cropRegion left:%d, top:%d, width:%d, height:%d, correctSrcWidth:%d, correctSrcHeight:%d",
        rect.left, rect.top, rect.width, rect.height, source.width, source.height);
    return 0;
}

// Cuts rect to the border, then to the aspect of the output, and derives the size of source from
// the result. The size that source comes with is only logged, and its left and top are not
// touched.
void Selection::fitIntoBorder(RECT& rect, const RectBase& border, RECT& source, const PictureSize& image,
                              const PictureSize& output, const PictureSize& correct) {
    VYN_LOGI(LOGIC,
             "update cropRegion left:%d, top:%d, width:%d, height:%d dstLeft:%d, dstTop:%d, dstRight:%d, dstBottom:%d, "
             "correctWidth:%d, correctHeight:%d",
             rect.left, rect.top, rect.width, rect.height, border.left, border.top, border.right, border.bottom,
             source.width, source.height);
    // Works in 64 bits, as start + length may exceed 32. With start 10, length 1000 and a border
    // from 40 to 3960, the end stays 1010, the start becomes 40 and the length 970. A stretch
    // wholly outside the border gets length 0 instead of a negative one.
    const auto cut = [](int32_t& start, int32_t& length, int64_t first, int64_t last) {
        const int64_t end = std::min(last, int64_t{start} + length), from = std::max<int64_t>(start, first);
        const bool isCut = from != start || end != int64_t{start} + length;
        start = saturate<int32_t>(static_cast<double>(from));
        length = static_cast<int32_t>(std::max<int64_t>(0, end - from));
        return isCut;
    };
    if (cut(rect.left, rect.width, border.left, border.right)) VYN_LOGI(LOGIC, "convert dstWidth:%d", rect.width);
    if (cut(rect.top, rect.height, border.top, border.bottom)) VYN_LOGI(LOGIC, "convert dstHeight:%d", rect.height);
    Scale(rect, output).shrink(rect, output);
    VYN_LOGI(LOGIC, "dstWidth:%d, dstHeight:%d", rect.width, rect.height);

    source.width = rect.width;
    source.height = rect.height;
    // Gives one side of source the length that fits the other side of rect in the image's aspect.
    // In a 4000x3000 image a height of 1500 gives the width 4000 * 1500 / 3000 = 2000.
    const auto inAspectOf = [](uint32_t size, int32_t other, uint32_t otherSize) {
        return saturate<int32_t>(ratioOf(static_cast<float>(int64_t{size} * other), static_cast<float>(otherSize)));
    };
    // Both corrections read rect and not source, so neither depends on the other having run.
    if (output.width != correct.width) {
        source.width = inAspectOf(image.width, rect.height, image.height);
        VYN_LOGI(LOGIC, "correct width shift to %d", source.width);
    }
    if (output.height != correct.height) {
        source.height = inAspectOf(image.height, rect.width, image.width);
        VYN_LOGI(LOGIC, "correct height shift to %d", source.height);
    }
}

// Makes the margins on opposite sides equal.
int Selection::UpdateHRCropRegion(RECT& rect, int imageWidth, int imageHeight, int cropWidth, int cropHeight) {
    VYN_LOGI(LOGIC, "input rect x:%d,y:%d, width:%d,height:%d wxh:%dx%d, crop:%dx%d", rect.left, rect.top, rect.width,
             rect.height, imageWidth, imageHeight, cropWidth, cropHeight);
    const auto centre = [](int32_t& start, int32_t& length, int32_t size) {
        // What lies behind the middle has its smaller margin on the other side.
        const int32_t margin = 2 * int64_t{start} < size ? start : size - start - length;
        // The crop can grow here, since its length is whatever the two margins leave. In a size of
        // 4000, start 500 with length 2000 becomes 500 and 3000, and so does start 2500 with
        // length 1000. A margin is at least a hundredth of the size.
        start = std::max(margin, size / 100);
        length = size - 2 * start;
    };
    centre(rect.left, rect.width, imageWidth);
    centre(rect.top, rect.height, imageHeight);
    const PictureSize output{static_cast<uint32_t>(cropWidth), static_cast<uint32_t>(cropHeight)};
    // Has to be measured after the centring, which changes both sizes. The smaller factor, logged
    // below, is the one that shrink() applies.
    const Scale scale(rect, output);
    scale.shrink(rect, output);
    VYN_LOGI(LOGIC, "update zoomFactor:%f rect x:%d,y:%d, width:%d,height:%d", std::min(scale.x, scale.y), rect.left,
             rect.top, rect.width, rect.height);
    return 0;
}

// Cuts a crop to the aspect of the output and puts it into the middle of the image.
int Selection::hybridrawUpdateCropRegionByOutRatio(RECT& rect, RECT& source, const PictureSize& image,
                                                   const PictureSize& output, float& zoom) {
    // These factors are output pixels per crop pixel, the inverse of those in Scale, so here the
    // larger one decides. A 4000x3000 crop for an 8000x4500 output has x = 2 and y = 1.5, and its
    // height becomes 4500 / 2 = 2250.
    const auto outWidth = static_cast<float>(output.width), outHeight = static_cast<float>(output.height);
    const float x = ratioOf(outWidth, static_cast<float>(rect.width));
    const float y = ratioOf(outHeight, static_cast<float>(rect.height));
    VYN_LOGI(LOGIC, "strata scaleX:%f, scaleY:%f", x, y);
    // source keeps the size from before the cut.
    source.width = rect.width;
    source.height = rect.height;
    if (x > y)
        rect.height = saturate<int32_t>(outHeight / x);
    else
        rect.width = saturate<int32_t>(ratioOf(outWidth, y));
    // The given position is dropped. A height of 2250 in an image of 3000 gets top 375. The casts
    // keep the difference signed.
    rect.left = (static_cast<int32_t>(image.width) - rect.width) / 2;
    rect.top = (static_cast<int32_t>(image.height) - rect.height) / 2;
    // An empty width leaves the caller's zoom as it is.
    if (rect.width != 0) zoom = static_cast<float>(image.width) / static_cast<float>(rect.width);
    VYN_LOGI(LOGIC, "strata croprect left:%d, top:%d width:%d, height:%d zoomFactor:%f", rect.left, rect.top,
             rect.width, rect.height, zoom);
    return 0;
}

}  // namespace android
