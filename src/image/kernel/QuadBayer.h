#pragma once

#include <cstddef>
#include <cstdint>

namespace jov {

// One row of means over 2 x 2 pixels, rounded down.
void binRow(const uint16_t* upper, const uint16_t* lower, uint16_t* out, ptrdiff_t count);

// Exchanges the middle two rows and the middle two columns of each block of 4 x 4 pixels, which makes an ordinary
// mosaic of 2 x 2 pixels of the same colour each. Strides in pixels; works in place.
void remosaicBlocks(const uint16_t* src, uint16_t* dst, int columns, int rows, ptrdiff_t srcStride,
                    ptrdiff_t dstStride);

}  // namespace jov
