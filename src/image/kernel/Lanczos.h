#pragma once

#include "image/kernel/ResizeBilinear.h"

namespace jov {

// Resizes a plane of 8-bit samples by Lanczos interpolation over 8 x 8 samples. A flat plane may come out one brighter:
// the weights of a position are not scaled to a common sum.
Resize resizeLanczos;

// The same, checked.
int resizePlane(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
                int srcStride, int dstStride);

}  // namespace jov
