#pragma once

#include "image/kernel/JovStatus.h"
#include "image/kernel/VectorTypes.h"

#include <cstddef>

namespace jov {

inline U8x16 reversed(U8x16 v) {
    return __builtin_shufflevector(v, v, 15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0);
}
inline U16x8 reversed(U16x8 v) { return __builtin_shufflevector(v, v, 7, 6, 5, 4, 3, 2, 1, 0); }
inline U32x4 reversed(U32x4 v) { return __builtin_shufflevector(v, v, 3, 2, 1, 0); }

// Pixels of 1, 2 or 4 bytes, whose samples stay in their order, and the vector that holds them.
template <int pixelBytes>
struct Pixels;
template <>
struct Pixels<1> {
    using Pixel = uint8_t;
    using Vector = U8x16;
};
template <>
struct Pixels<2> {
    using Pixel = uint16_t;
    using Vector = U16x8;
};
template <>
struct Pixels<4> {
    using Pixel = uint32_t;
    using Vector = U32x4;
};

// Calls work with Pixels<pixelBytes>.
template <class Work>
void withPixels(int pixelBytes, Work&& work) {
    if (pixelBytes == 1) work(Pixels<1>());
    if (pixelBytes == 2) work(Pixels<2>());
    if (pixelBytes == 4) work(Pixels<4>());
}

// Writes a line of size bytes in reverse.
template <class P>
void reverseMoveLine(uint8_t* dst, const uint8_t* src, ptrdiff_t size) {
    ptrdiff_t i = 0;
    for (; i + 16 <= size; i += 16) store(dst + size - 16 - i, reversed(load<typename P::Vector>(src + i)));
    constexpr ptrdiff_t pixel = sizeof(typename P::Pixel);
    for (; i < size; i += pixel) store(dst + size - pixel - i, load<typename P::Pixel>(src + i));
}

// Exchanges two lines that do not overlap and reverses both.
template <class P>
void reverseSwapLine(uint8_t* one, uint8_t* two, ptrdiff_t size) {
    ptrdiff_t i = 0;
    auto swap = [&]<class Value>(Value a, auto&& turned) {
        uint8_t* end = two + size - ptrdiff_t(sizeof a) - i;
        store(one + i, turned(load<Value>(end)));
        store(end, turned(a));
    };
    for (; i + 16 <= size; i += 16) swap(load<typename P::Vector>(one + i), [](auto v) { return reversed(v); });
    for (; i < size; i += sizeof(typename P::Pixel))
        swap(load<typename P::Pixel>(one + i), [](auto pixel) { return pixel; });
}

// Reverses a line in place.
template <class P>
void reverseLine(uint8_t* line, ptrdiff_t size) {
    constexpr ptrdiff_t pixel = sizeof(typename P::Pixel);
    const ptrdiff_t half = size / pixel / 2 * pixel;
    reverseSwapLine<P>(line, line + size - half, half);
}

// Mirror a plane in place: left to right, or top to bottom.
void mirrorColumns(uint8_t* data, int pixelBytes, int width, int height, ptrdiff_t stride);
void mirrorRows(uint8_t* data, ptrdiff_t rowBytes, int height, ptrdiff_t stride);

// Mirrors a plane of one channel in place, checked; 16-bit samples from a bit depth of 9 on. The strides, in pixels,
// describe the same plane and must agree; 0: packed.
int flipPlane(void* data, int bitDepth, bool vertical, int width, int height, int srcStride, int dstStride);

}  // namespace jov
