/*
 * Scales raw mosaic images of 16-bit samples and offers small helpers for mosaicking, RGB buffers
 * and time measurement, all with C linkage. UpScaleRaw checks pointers and sizes and then leaves
 * the work to UpScaleImageCore, which brings the rows into ascending order and calls the resize
 * kernel. Strides are in bytes throughout, and failures come back as numbers other than 0.
 */
#include <pictral/UpScale.h>

#include "image/kernel/Bilinear15.h"
#include "image/kernel/CopyRect.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>
#include <cstdlib>
#include <limits>

#define UPSCALE_LOG(...) VYN_LOG_PLATFORM(6, "UpScale_PROC", __VA_ARGS__)

extern "C" {

int CheckInput(const uint16_t* input, const uint16_t* output, int inWidth, int inHeight, int outWidth, int outHeight) {
    if (!input || !output) {
        UPSCALE_LOG("[CheckInput] input image or output image is nullptr in processing function!");
        return 1;
    }
    // The smallest of the four sizes decides; exactly 4 is accepted.
    if (std::min({inWidth, inHeight, outWidth, outHeight}) < 4) {
        UPSCALE_LOG("[CheckInput] Cannot handle such small image. The image must be bigger than 4x4.");
        return 3;
    }
    return 0;
}

// Strides are doubled to those of cells, of 2 x 2 pixels, before they are looked at: a negative one says that the
// pointer names the last row of cells.
int UpScaleImageCore(const uint16_t* input, uint16_t* output, int inWidth, int inHeight, int outWidth, int outHeight,
                     int inStride, int outStride) {
    auto* src = reinterpret_cast<const uint8_t*>(input);
    auto* dst = reinterpret_cast<uint8_t*>(output);
    ptrdiff_t srcStride = 2 * ptrdiff_t{inStride}, dstStride = 2 * ptrdiff_t{outStride};
    // A cell can't be split, so an odd last column or row is dropped.
    inWidth &= ~1, inHeight &= ~1, outWidth &= ~1, outHeight &= ~1;
    const bool valid = src && dst && std::min({inWidth, inHeight, outWidth, outHeight}) >= 2;
    if (valid) {
        // A row of cells holds two rows of pixels with 2 bytes each, hence 4 bytes for each unit
        // of width: 400 for a width of 100.
        jov::ascendRows(src, srcStride, 4 * ptrdiff_t{inWidth}, inHeight / 2);
        jov::ascendRows(dst, dstStride, 4 * ptrdiff_t{outWidth}, outHeight / 2);
    }
    // The kernel takes the strides of single pixel rows, so the doubling is undone.
    if (valid && jov::resizeChecked(jov::resizeMosaic15, 2, src, dst, inWidth, inHeight, outWidth, outHeight,
                                    srcStride / 2, dstStride / 2) == jov::Ok)
        return 0;
    UPSCALE_LOG("[ERROR]: %s Failed. Err code: %d ", "[UpScaleImageCore] RAW_PLAIN_BAYER_BGGR UpScale", 1);
    return 1;
}

int UpScaleRaw(const uint16_t* input, uint16_t* output, int inWidth, int inHeight, int outWidth, int outHeight,
               int inStride, int outStride) {
    const int refused = CheckInput(input, output, inWidth, inHeight, outWidth, outHeight);
    return refused ? refused
                   : UpScaleImageCore(input, output, inWidth, inHeight, outWidth, outHeight, inStride, outStride);
}

int UpScale_IsSupportedFormat() {
    UPSCALE_LOG("Is Supported Bayer Format:%d\n", 3);
    return 0;
}

// Builds a mosaic by picking two samples from each pair of RGB pixels. Pattern 0 takes samples 0
// and 4 for the upper row, which are the first of one pixel and the second of its neighbour, and 1
// and 5 for the lower.
int Mosaic(uint16_t* bayer, const uint16_t* rgb, int, int height, int rgbStride, int, int, int bayerStride,
           int pattern) {
    // Which samples of two RGB pixels become the cell's upper and lower pair.
    static constexpr int samples[4][4] = {{0, 4, 1, 5}, {1, 3, 2, 4}, {1, 5, 0, 4}, {2, 4, 1, 3}};
    if (!bayer || !rgb) {
        UPSCALE_LOG("input or output is nullptr in RM");
        return 1;
    }
    if (pattern < 0 || pattern > 3) {
        UPSCALE_LOG("Unsupport this bayer pattern.");
        return 2;
    }
    // The width comes from the strides: a pair takes 12 bytes in RGB and 4 in the mosaic, so
    // strides of 1200 and 400 give 100 pairs. Padding at the row ends counts as pixels here.
    const int pairs = std::min(std::abs(rgbStride) / 12, std::abs(bayerStride) / 4);
    // An odd last row has no partner and is left out.
    for (int row = 0; row + 1 < height; row += 2) {
        for (int i = 0; i < 2; ++i) {
            const int* taken = samples[pattern] + 2 * i;
            const uint16_t* from = movPtr_v00(const_cast<uint16_t*>(rgb), long{row + i} * rgbStride);
            uint16_t* to = movPtr_v00(bayer, long{row + i} * bayerStride);
            for (int k = 0; k < pairs; ++k) {
                to[2 * k] = from[6 * k + taken[0]];
                to[2 * k + 1] = from[6 * k + taken[1]];
            }
        }
    }
    return 0;
}

int MallocRGBImage(RGBImage* image, uint32_t width, uint32_t height, uint32_t bitDepth) {
    if (!image) {
        UPSCALE_LOG("MallocRGBImage: input image is null.");
        return 3;
    }
    // Samples take whole bytes, so 10 bits need 2 and a width of 100 gives a stride of 600.
    const uint64_t stride = uint64_t{width} * ((uint64_t{bitDepth} + 7) / 8) * 3;
    *image = {width, height, bitDepth, uint32_t(stride), nullptr};
    uint64_t size;
    // The image has been filled in with null data by now, so FreeRGBImage can be called after a
    // failure too.
    if (stride > std::numeric_limits<uint32_t>::max() || __builtin_mul_overflow(stride, height, &size)) return 1;
    image->data = static_cast<uint8_t*>(VYN_MALLOC(size));
    return image->data ? 0 : 1;
}

// Releases the pixels but not the structure, and clears the pointer so that nobody uses it
// afterwards.
int FreeRGBImage(RGBImage* image) {
    if (!image) return 0;
    VYN_FREE(image->data);
    image->data = nullptr;
    return 0;
}

// The offset is in bytes, not in samples, and may be negative.
uint16_t* movPtr_v00(uint16_t* p, long offset) {
    return reinterpret_cast<uint16_t*>(reinterpret_cast<uint8_t*>(p) + offset);
}

// The monotonic clock doesn't jump when the wall clock is set, so differences stay meaningful.
timespec util_get_timestamp() {
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now;
}

int64_t util_get_timestamp_diff_us(timespec start, timespec end) {
    // The nanoseconds may go backwards across a second: from 1.9 s to 2.1 s it is 1000000 - 800000
    // = 200000.
    return (int64_t{end.tv_sec} - start.tv_sec) * 1000000 + (int64_t{end.tv_nsec} - start.tv_nsec) / 1000;
}
}
