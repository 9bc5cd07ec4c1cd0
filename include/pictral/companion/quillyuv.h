#pragma once

// Entries of libquillyuv.so, which scales YUV 4:2:0 images. Each fills the whole destination from the whole source and
// gives 0 on success. Calls come from several threads at once.

#include <pictral/Export.h>

#include <cstdint>

// One plane of chroma pairs, which keep their order. Strides in bytes.
PICTRAL_COMPANION_API int scaleYuv420sp(const uint8_t* y, int yStride, const uint8_t* c, int cStride, int width,
                                        int height, uint8_t* dy, int dyStride, uint8_t* dc, int dcStride, int dWidth,
                                        int dHeight);

// 16-bit samples, wherever their bits stand; strides in samples. bilinear: 1 is faster, 0 averages all pixels.
PICTRAL_COMPANION_API int scaleYuv420sp_16(const uint16_t* y, int yStride, const uint16_t* c, int cStride, int width,
                                           int height, uint16_t* dy, int dyStride, uint16_t* dc, int dcStride,
                                           int dWidth, int dHeight, uint8_t bilinear);

// Two planes of chroma.
PICTRAL_COMPANION_API int scaleYuv420p(const uint8_t* y, int yStride, const uint8_t* p1, int s1, const uint8_t* p2,
                                       int s2, int width, int height, uint8_t* dy, int dyStride, uint8_t* d1, int ds1,
                                       uint8_t* d2, int ds2, int dWidth, int dHeight);
