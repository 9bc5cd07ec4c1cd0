#include "image/kernel/P010.h"

#include <algorithm>

namespace jov {
namespace {

template <class From, class To, class Rule>
void convertRow(const From* src, To* dst, size_t count, bool swapPairs, Rule rule) {
    if (!swapPairs) {
        for (size_t x = 0; x < count; ++x) dst[x] = rule(src[x]);
        return;
    }
    for (size_t x = 0; x + 1 < count; x += 2) {
        const From first = src[x], second = src[x + 1];
        dst[x] = rule(second);
        dst[x + 1] = rule(first);
    }
}

// convert takes one row of each image, its samples and whether pairs change places.
template <class Convert>
void eachRow(const P010Beside8& images, bool swapPairs, Convert convert) {
    const size_t step16 = images.stride16 / 2, step8 = images.stride8;
    const size_t count = std::min({(size_t{images.width} + 7) / 8 * 8, step16, step8});
    const size_t height = std::min({images.height, images.scanline16, images.scanline8});
    for (size_t y = 0; y < height; ++y) convert(images.p010 + y * step16, images.yuv + y * step8, count, false);

    uint16_t* const chroma16 = images.p010 + size_t{images.stride16} * images.scanline16 / 2;
    uint8_t* const chroma8 = images.yuv + step8 * images.scanline8;
    for (size_t y = 0; y < height / 2; ++y)
        convert(chroma16 + y * step16, chroma8 + y * step8, count & ~size_t{1}, swapPairs);
}

}  // namespace

// With a known distance, the compiler shifts the words as they are.
void highToLow(const uint16_t* src, uint16_t* dst, size_t count) {
    for (size_t i = 0; i < count; ++i) dst[i] = src[i] >> 6;
}

void lowToHigh(const uint16_t* src, uint16_t* dst, size_t count) {
    for (size_t i = 0; i < count; ++i) dst[i] = src[i] << 6;
}

void highTo8(const P010Beside8& images, bool swapPairs) {
    eachRow(images, swapPairs, [](const uint16_t* p010, uint8_t* yuv, size_t count, bool swap) {
        convertRow(p010, yuv, count, swap, [](uint16_t sample) { return uint8_t(sample >> 8); });
    });
}

void lowTo8(const P010Beside8& images, bool swapPairs) {
    eachRow(images, swapPairs, [](const uint16_t* p010, uint8_t* yuv, size_t count, bool swap) {
        convertRow(p010, yuv, count, swap, [](uint16_t sample) { return uint8_t(sample >> 2); });
    });
}

void lowFrom8(const P010Beside8& images, bool swapPairs) {
    eachRow(images, swapPairs, [](uint16_t* p010, const uint8_t* yuv, size_t count, bool swap) {
        convertRow(yuv, p010, count, swap, [](uint8_t sample) { return uint16_t(sample << 2); });
    });
}

}  // namespace jov
