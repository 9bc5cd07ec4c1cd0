/*
 * Rewrites pixels from one layout to another: three-byte pixels gain a constant alpha, and words
 * of 10, 10, 10 and 2 bits have their fields reversed in place.
 */
#include "image/kernel/ChannelOrder.h"

#include "image/kernel/VectorTypes.h"

namespace jov {

void addAlpha(const uint8_t* rgb, uint8_t* rgba, size_t width, size_t height, size_t stride, uint8_t alpha) {
    const U32x4 alphas = U32x4{} + (uint32_t{alpha} << 24);
    for (size_t y = 0; y < height; ++y, rgb += 3 * width, rgba += stride) {
        size_t x = 0;
        // A load takes 16 bytes but uses 12, so it must end within the row. With a width of 6, one
        // load fits into the 18 bytes and the last 2 pixels go singly.
        for (; 3 * x + 16 <= 3 * width; x += 4) {
            const auto bytes = load<U8x16>(rgb + 3 * x);
            const auto pixels =
                __builtin_shufflevector(bytes, U8x16{}, 0, 1, 2, 16, 3, 4, 5, 16, 6, 7, 8, 16, 9, 10, 11, 16);
            store(rgba + 4 * x, U32x4(U32x4(pixels) | alphas));
        }
        for (; x < width; ++x)
            store(rgba + 4 * x, uint32_t(rgb[3 * x]) | rgb[3 * x + 1] << 8 | rgb[3 * x + 2] << 16 | alpha << 24);
    }
}

void turnColours(uint32_t* words, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        const uint32_t word = words[i];
        // Red moves to bits 22-31, green to 12-21, blue to 2-11 and alpha to 0-1.
        words[i] = word << 22 | (word << 2 & 0x3FF000) | (word >> 18 & 0xFFC) | word >> 30;
    }
}

void turnColoursBack(uint32_t* words, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        const uint32_t word = words[i];
        words[i] = word << 30 | (word << 18 & 0x3FF00000) | (word >> 2 & 0xFFC00) | word >> 22;
    }
}

}  // namespace jov
