#include "image/kernel/ChannelOrder.h"

#include "image/kernel/VectorTypes.h"

namespace jov {

void addAlpha(const uint8_t* rgb, uint8_t* rgba, size_t width, size_t height, size_t stride, uint8_t alpha) {
    for (size_t y = 0; y < height; ++y, rgb += 3 * width, rgba += stride)
        for (size_t x = 0; x < width; ++x)
            store(rgba + 4 * x, uint32_t(rgb[3 * x]) | rgb[3 * x + 1] << 8 | rgb[3 * x + 2] << 16 | alpha << 24);
}

void turnColours(uint32_t* words, size_t count) {
    for (size_t i = 0; i < count; ++i) {
        const uint32_t word = words[i];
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
