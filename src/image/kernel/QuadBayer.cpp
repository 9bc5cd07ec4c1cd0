/*
 * Two independent kernels for mosaics with 2 x 2 pixels of each colour: binRow averages such
 * squares into single pixels, and remosaicBlocks rearranges them at full size.
 */
#include "image/kernel/QuadBayer.h"

#include "image/kernel/VectorTypes.h"

namespace jov {

void binRow(const uint16_t* upper, const uint16_t* lower, uint16_t* out, ptrdiff_t count) {
    for (ptrdiff_t x = 0; x < count; ++x) {
        const uint32_t sum = upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1];
        out[x] = sum >> 2;
    }
}

void remosaicBlocks(const uint16_t* src, uint16_t* dst, int columns, int rows, ptrdiff_t srcStride,
                    ptrdiff_t dstStride) {
    auto middleSwapped = [](uint64_t row) {
        return (row & 0xFFFF00000000FFFF) | (row & 0xFFFF0000) << 16 | (row >> 16 & 0xFFFF0000);
    };
    for (int y = 0; y < rows; ++y, src += 4 * srcStride, dst += 4 * dstStride) {
        for (ptrdiff_t x = 0; x < 4 * ptrdiff_t{columns}; x += 4) {
            // All four rows are loaded before the first store, which is what lets it work in
            // place. Rows RRGG, RRGG, GGBB, GGBB become RGRG, GBGB, RGRG, GBGB.
            uint64_t block[4];
            for (int i = 0; i < 4; ++i) block[i] = middleSwapped(load<uint64_t>(src + i * srcStride + x));
            store(dst + x, block[0]);
            store(dst + dstStride + x, block[2]);
            store(dst + 2 * dstStride + x, block[1]);
            store(dst + 3 * dstStride + x, block[3]);
        }
    }
}

}  // namespace jov
