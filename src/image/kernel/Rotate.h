#pragma once

#include "image/kernel/JovStatus.h"

#include <pictral/VYNRecords.h>

#include <cstddef>

namespace jov {

// Clockwise.
enum class RotateMode { None = 0, Half = 1, Quarter = 2, ThreeQuarters = 3 };

// Rotates pixels of 1, 2 or 4 bytes, checked. Strides in bytes; 0: packed. Works in place unless rows become columns;
// source and destination must not overlap otherwise.
int rotate_v00(RotateMode mode, int pixelBytes, const void* src, void* dst, int width, int height, ptrdiff_t srcStride,
               ptrdiff_t dstStride);

// The same for a plane of one channel, with 16-bit samples from a bit depth of 9 on. Strides in pixels; any angle other
// than 90, 180 and 270 copies.
int rotatePlane(const void* src, void* dst, int bitDepth, int angle, int width, int height, int srcStride,
                int dstStride);

// Rotates an NV21, YCbCr_420_888 or P010 image by 90, 180 or 270 degrees; with mirror, the result is mirrored left to
// right, for which the input's own pixels are mirrored first. Another angle writes no output. 0, or -1 when a plane or
// the format was refused; the other plane is rotated all the same.
int rotateMirror(android::VynBufferPlanes& in, android::VynBufferPlanes& out, int angle, bool mirror);

}  // namespace jov
