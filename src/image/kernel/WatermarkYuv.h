#pragma once

#include <cstddef>
#include <cstdint>

namespace jov {

// How far the channels stand up in the words of a bitmap.
struct ChannelShifts {
    uint8_t red, green, blue, alpha;
};

// A bitmap of four-byte pixels and the planes that it becomes: NV21 and the alpha of every pixel. Strides in bytes; 0:
// packed rows, negative: the pointer names the last row.
struct WatermarkPlanes {
    const uint8_t* bitmap;
    uint8_t *luma, *chroma, *alpha;
    int width, height;
    ptrdiff_t bitmapStride, lumaStride, chromaStride, alphaStride;
};

// Full-range colours. With premultiplied, those of the bitmap are already multiplied by their alpha, which is taken
// back first. A last odd row and column are left out. Returns a Status.
int watermarkToYuv(WatermarkPlanes planes, ChannelShifts shifts, bool premultiplied);

}  // namespace jov
