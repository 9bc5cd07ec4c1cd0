/*
 * Mirrors planes in place, by reversing each row or by exchanging rows from both ends; flipPlane
 * checks its arguments and converts pixels to bytes before it calls either.
 */
#include "image/kernel/Flip.h"

#include <algorithm>

namespace jov {

void mirrorColumns(uint8_t* data, int pixelBytes, int width, int height, ptrdiff_t stride) {
    withPixels(pixelBytes, [=]<class P>(P) {
        for (int y = 0; y < height; ++y) reverseLine<P>(data + y * stride, ptrdiff_t(pixelBytes) * width);
    });
}

void mirrorRows(uint8_t* data, ptrdiff_t rowBytes, int height, ptrdiff_t stride) {
    // With an odd height the middle row stays: of 5 rows, 0 and 4 change places, then 1 and 3.
    for (int y = 0; y < height / 2; ++y) {
        uint8_t* row = data + y * stride;
        std::swap_ranges(row, row + rowBytes, data + (height - 1 - y) * stride);
    }
}

int flipPlane(void* data, int bitDepth, bool vertical, int width, int height, int srcStride, int dstStride) {
    if (!data || width < 1 || height < 1) return InvalidArgument;
    if (srcStride == 0) srcStride = width;
    if (dstStride == 0) dstStride = width;
    // Zeros are already replaced, so 0 and an explicit width agree here; negative strides are
    // refused as smaller than the width.
    if (srcStride != dstStride || srcStride < width) return InvalidArgument;

    const int sample = bitDepth >= 9 ? 2 : 1;
    auto* plane = static_cast<uint8_t*>(data);
    if (vertical)
        mirrorRows(plane, ptrdiff_t(sample) * width, height, ptrdiff_t(sample) * srcStride);
    else
        mirrorColumns(plane, sample, width, height, ptrdiff_t(sample) * srcStride);
    return Ok;
}

}  // namespace jov
