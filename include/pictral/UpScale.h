#pragma once

// Resizing of Bayer images without demosaicing them, and what companion libraries use of it. Widths and heights in
// pixels, strides in bytes.

#include <pictral/Export.h>

#include <cstdint>
#include <ctime>

struct RGBImage {
    uint32_t width, height, bitDepth, stride;
    uint8_t* data;  // owned once MallocRGBImage has filled the record
};

extern "C" {
PICTRAL_API int UpScaleRaw(const uint16_t* input, uint16_t* output, int inWidth, int inHeight, int outWidth,
                           int outHeight, int inStride, int outStride);
PICTRAL_API int UpScaleImageCore(const uint16_t* input, uint16_t* output, int inWidth, int inHeight, int outWidth,
                                 int outHeight, int inStride, int outStride);
PICTRAL_API int CheckInput(const uint16_t* input, const uint16_t* output, int inWidth, int inHeight, int outWidth,
                           int outHeight);  // 0 accepted, 1 a null image, 3 too small
PICTRAL_API int UpScale_IsSupportedFormat();
// pattern: 0 RGGB, 1 GRBG, 2 GBRG, 3 BGGR. 0, 1 a null image, 2 another pattern.
PICTRAL_API int Mosaic(uint16_t* bayer, const uint16_t* rgb, int unused1, int height, int rgbStride, int unused2,
                       int unused3, int bayerStride, int pattern);
PICTRAL_API int MallocRGBImage(RGBImage* image, uint32_t width, uint32_t height, uint32_t bitDepth);
PICTRAL_API int FreeRGBImage(RGBImage* image);
PICTRAL_API int NeonBilinearResizeRGB(uint16_t* dst, const uint16_t* src, uint16_t srcWidth, uint16_t srcHeight,
                                      uint16_t dstWidth, uint16_t dstHeight);
PICTRAL_API void InterpImageRowBilinear(const uint16_t* srcRow, uint16_t* dstRow, uint16_t dstWidth, const int* index0,
                                        const int* index1, const uint16_t* weights, uint16_t one, uint32_t shift);
PICTRAL_API uint16_t* movPtr_v00(uint16_t* p, long offset);  // by bytes
PICTRAL_API timespec util_get_timestamp();
PICTRAL_API int64_t util_get_timestamp_diff_us(timespec start, timespec end);
}
