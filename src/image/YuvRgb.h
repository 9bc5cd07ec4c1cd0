#pragma once

#include "image/kernel/JovStatus.h"

#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>

namespace jov {

enum class BitmapPixels {
    Rgb,    // 3 bytes
    Rgba,   // 4 bytes
    Rgba10  // a word with 10 bits of each colour, red lowest, and 2 bits of alpha
};

// Strides of 0 mean packed rows.
struct Bitmap {
    void* data;
    ptrdiff_t stride;
    BitmapPixels pixels;

    uint8_t* row(int y) const { return static_cast<uint8_t*>(data) + y * stride; }
};
BitmapPixels pixelsOf(const android::buffer_info_t& bitmap);  // never Rgb
inline Bitmap bitmapOf(const android::buffer_info_t& bitmap, BitmapPixels pixels) {
    return {bitmap.data, int32_t(bitmap.stride), pixels};
}

// A semi-planar 4:2:0 image of 8-bit samples, or of 10-bit ones that stand low in 16-bit words.
struct YuvImage {
    explicit YuvImage(const android::VynBufferPlanes& planes);
    template <class Sample>
    Sample* lumaRow(int y) const {
        return reinterpret_cast<Sample*>(luma + y * lumaStride);
    }
    template <class Sample>
    Sample* chromaRow(int y) const {
        return reinterpret_cast<Sample*>(chroma + y * chromaStride);
    }

    uint8_t *luma, *chroma;
    int width, height;
    ptrdiff_t lumaStride, chromaStride;
    bool tenBit, cbFirst;
};

// The full-range BT.601 colours, computed in floats; a block of four pixels has their mean chroma. Both return a Status
// and convert even sizes only. The size is the image's: the bitmap must have at least as many pixels. Where one side
// has 8 bits and the other 10, the lower two are dropped or 0.
int rgbToYuv(Bitmap bitmap, YuvImage image);
int yuvToRgb(YuvImage image, Bitmap bitmap);  // 8-bit to Rgba, 10-bit to Rgba10, both opaque
// The even part of an image of any size; its last luma column and row repeat those before them. Strides must be given.
int rgbToYuvWithEdges(Bitmap bitmap, YuvImage image);

// The same in whole numbers and for any size: limited range with 8 bits, full range with 10. The chroma is that of the
// upper left pixel of a block. Here rows are packed when a stride is too short for them, too.
int rgbToYuvInteger(Bitmap bitmap, YuvImage image);
int yuvToRgbInteger(YuvImage image, Bitmap bitmap);  // 8-bit to Rgba, opaque

}  // namespace jov
