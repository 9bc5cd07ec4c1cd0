#pragma once

#include <cstddef>
#include <cstdint>

namespace jov {

// Move the 10 bits of each sample to the lower or to the upper end of its word, which may happen in place.
void highToLow(const uint16_t* src, uint16_t* dst, size_t count);
void lowToHigh(const uint16_t* src, uint16_t* dst, size_t count);

// A P010 image and an 8-bit one of the same size; strides in bytes, scanlines in rows. The chroma of each stands behind
// all rows of its luma.
struct P010Beside8 {
    uint16_t* p010;
    uint8_t* yuv;
    uint32_t width, height, stride16, scanline16, stride8, scanline8;
};

// Make one image from the other. Rows are converted up to the next 8 samples where both have room for them. swapPairs:
// the 8-bit image has its chroma pairs as (V, U).
void highTo8(const P010Beside8& images, bool swapPairs);  // the upper 8 of 10 bits that stand high in their words
void lowTo8(const P010Beside8& images, bool swapPairs);   // the same for low ones; higher bits than the 10 are lost
void lowFrom8(const P010Beside8& images, bool swapPairs);

}  // namespace jov
