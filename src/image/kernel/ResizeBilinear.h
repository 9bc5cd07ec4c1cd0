#pragma once

#include "image/kernel/JovStatus.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace jov {

// A resize without checks: sizes of at least 1, rows that ascend in memory, source and destination apart.
using Resize = void(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
                    ptrdiff_t srcStride, ptrdiff_t dstStride);

// The checked way into a resize. Strides in bytes; 0: packed rows, negative: the pointer names the last row. Equal
// sizes are copied, and an image may be resized into memory that it overlaps.
int resizeChecked(Resize* resize, int pixelBytes, const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight,
                  int dstWidth, int dstHeight, ptrdiff_t srcStride, ptrdiff_t dstStride);

// Bilinear resize of packed pixels of three bytes, checked.
int resize_v01(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
               int srcStride, int dstStride);
Resize resizeBilinearFlex;

// Where the positions of one axis take their pixels from: source position first with weight / 128, the next one with
// the rest. With weight 128 the next one must not be read: it may lie outside.
struct BilinearCoefficients {
    BilinearCoefficients(int srcSize, int dstSize);

    std::vector<int> first;  // never decreases
    std::vector<uint8_t> weight;
};

}  // namespace jov
