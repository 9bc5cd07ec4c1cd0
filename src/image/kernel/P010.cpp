/*
 * Converts between images of 10-bit samples in 16-bit words and 8-bit images, and moves 10-bit
 * samples between the two ends of their words. For the image conversions eachRow finds the rows of
 * luma and chroma and hands them to a row function, which narrows or widens the samples. Only
 * chroma rows may have their pairs swapped.
 */
#include "image/kernel/P010.h"

#include "image/kernel/VectorTypes.h"

#include <algorithm>

namespace jov {
namespace {

// convert takes one row of each image, its samples and whether pairs change places.
template <class Convert>
void eachRow(const P010Beside8& images, bool swapPairs, Convert convert) {
    const size_t step16 = images.stride16 / 2, step8 = images.stride8;
    // A width of 1916 is rounded up to 1920 samples, but a stride of 1916 bytes in the 8-bit image
    // holds it at 1916. The height is limited likewise, so that luma rows don't run into the
    // chroma.
    const size_t count = std::min({(size_t{images.width} + 7) / 8 * 8, step16, step8});
    const size_t height = std::min({images.height, images.scanline16, images.scanline8});
    for (size_t y = 0; y < height; ++y) convert(images.p010 + y * step16, images.yuv + y * step8, count, false);

    uint16_t* const chroma16 = images.p010 + size_t{images.stride16} * images.scanline16 / 2;
    uint8_t* const chroma8 = images.yuv + step8 * images.scanline8;
    // Chroma has half the rows, and an odd last luma row gets none of its own. The count is made
    // even because the swapping loops handle whole pairs.
    for (size_t y = 0; y < height / 2; ++y)
        convert(chroma16 + y * step16, chroma8 + y * step8, count & ~size_t{1}, swapPairs);
}

// The lower bytes of the shifted samples.
template <int shift>
inline __attribute__((always_inline)) void narrow(const uint16_t* src, uint8_t* dst, size_t count, bool swapPairs) {
    if (!swapPairs) {
        for (size_t x = 0; x < count; ++x) dst[x] = src[x] >> shift;
        return;
    }
    for (size_t x = 0; x < count; x += 2) {
        // The first sample is in the lower half of the word and goes to the upper byte, the second
        // one to the lower byte. With a shift of 2, samples 0x100 and 0x200 become bytes 0x80 and
        // 0x40.
        const auto pair = load<uint32_t>(src + x);
        store(dst + x, uint16_t((pair >> (16 + shift) & 255) | (pair >> shift & 255) << 8));
    }
}
PICTRAL_WIDER void narrowHigh(const uint16_t* src, uint8_t* dst, size_t count, bool swapPairs) {
    narrow<8>(src, dst, count, swapPairs);
}
PICTRAL_WIDER void narrowLow(const uint16_t* src, uint8_t* dst, size_t count, bool swapPairs) {
    narrow<2>(src, dst, count, swapPairs);
}

void widenRow(const uint8_t* src, uint16_t* dst, size_t count, bool swapPairs) {
    if (!swapPairs) {
        // The two new bits are 0, so 255 becomes 1020 and not 1023.
        for (size_t x = 0; x < count; ++x) dst[x] = src[x] << 2;
        return;
    }
    for (size_t x = 0; x < count; x += 2) {
        const uint8_t first = src[x], second = src[x + 1];
        dst[x] = second << 2;
        dst[x + 1] = first << 2;
    }
}

// With a known distance, the compiler shifts the words as they are.
PICTRAL_WIDER void shiftDown(const uint16_t* src, uint16_t* dst, size_t count) {
    for (size_t i = 0; i < count; ++i) dst[i] = src[i] >> 6;
}
PICTRAL_WIDER void shiftUp(const uint16_t* src, uint16_t* dst, size_t count) {
    // Bits above the lower 10 drop out of the word here, as the lowest 6 do in shiftDown.
    for (size_t i = 0; i < count; ++i) dst[i] = src[i] << 6;
}

}  // namespace

void highToLow(const uint16_t* src, uint16_t* dst, size_t count) { shiftDown(src, dst, count); }

void lowToHigh(const uint16_t* src, uint16_t* dst, size_t count) { shiftUp(src, dst, count); }

void highTo8(const P010Beside8& images, bool swapPairs) { eachRow(images, swapPairs, narrowHigh); }

void lowTo8(const P010Beside8& images, bool swapPairs) { eachRow(images, swapPairs, narrowLow); }

void lowFrom8(const P010Beside8& images, bool swapPairs) {
    // eachRow passes the 16-bit row first, whichever way the samples go, so the lambda puts source
    // and destination in the order of widenRow.
    eachRow(images, swapPairs,
            [](uint16_t* p010, const uint8_t* yuv, size_t count, bool swap) { widenRow(yuv, p010, count, swap); });
}

}  // namespace jov
