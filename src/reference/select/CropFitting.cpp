/*
 * Fits a crop rectangle to the wanted aspect and to the image. cutToAspect shortens one side
 * around the middle, and finishCrop then corrects the lengths and places the rectangle through
 * keepInside. The functions change the rectangle in place and share no other state.
 */
#include "reference/select/CropFitting.h"

#include "base/VYNText.h"

#include <algorithm>

namespace android {
namespace {

// To the wanted length, around the same middle.
void resize(int32_t& start, int32_t& length, int64_t wanted) {
    const auto to = saturate<int32_t>(static_cast<double>(wanted));
    // Half the difference goes to each side: start 100 and length 1000 cut to 600 begin at 300.
    start += (length - to) / 2;
    length = to;
}

}  // namespace

PictureSize outputSizeOf(const VYNParamsHolder& params, const PictureSize& image) {
    const auto width = params.get<uint32_t>("crop_width", 0), height = params.get<uint32_t>("crop_height", 0);
    return {width ? width : image.width, height ? height : image.height};
}

Cut cutToAspect(RECT& rect, const PictureSize& output, const PictureSize& correct) {
    const auto aspect = [](const PictureSize& size) {
        return ratioOf(static_cast<float>(size.width), static_cast<float>(size.height));
    };
    const float wanted = aspect(output), given = aspect(correct);
    if (wanted < given && output.height != 0) {
        // A 4000x3000 rectangle for a square output becomes 3000 wide and moves right by 500. The
        // product is taken in 64 bits because it can exceed 32.
        resize(rect.left, rect.width, int64_t{rect.height} * output.width / output.height);
        return Cut::WIDTH;
    }
    if (wanted > given && output.width != 0) {
        resize(rect.top, rect.height, int64_t{rect.width} * output.height / output.width);
        return Cut::HEIGHT;
    }
    return Cut::NONE;
}

void keepInside(RECT& rect, const PictureSize& image) {
    const auto place = [](int32_t start, int32_t length, uint32_t size) {
        // Rounding down comes last and can't push the far edge out. A length greater than the
        // image begins at 0.
        return multipleOf(4, std::max(0, std::min(start, static_cast<int32_t>(size) - length)));
    };
    rect.left = place(rect.left, rect.width, image.width);
    rect.top = place(rect.top, rect.height, image.height);
}

void finishCrop(RECT& rect, const PictureSize& image, float zoom) {
    const auto finish = [zoom](int32_t length, uint32_t size) {
        const auto most = static_cast<int32_t>(size);
        // At zoom 3, a length of 1333 covers 3999 of 4000 pixels, so it grows to 1334.
        if (static_cast<float>(most) > static_cast<float>(length) * zoom) ++length;
        return std::max(0, std::min(length, most));
    };
    rect.width = finish(rect.width, image.width);
    rect.height = finish(rect.height, image.height);
    // After the lengths, since a pixel more can reach over the edge.
    keepInside(rect, image);
}

}  // namespace android
