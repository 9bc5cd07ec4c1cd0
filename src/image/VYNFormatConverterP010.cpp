/*
 * Converts 10-bit 4:2:0 images between samples that stand high and low in their 16-bit words, and
 * between those and 8-bit images. Each public method only picks a kernel and, where 8-bit images
 * take part, whether chroma pairs are swapped. The helpers shift, convert and convertPixels then
 * check the arguments, time the work and run the kernel. Kernels return nothing, so -1 means that
 * the arguments were refused before a pixel was touched.
 */
#include <pictral/VYNFormatConverter.h>

#include "base/AutoTimeCalculater.h"
#include "image/kernel/P010.h"

namespace android {
namespace {

using jov::P010Beside8;
using Shift = void(const uint16_t* src, uint16_t* dst, size_t count);
using Conversion = void(const P010Beside8& images, bool swapPairs);

// Both planes stand in one run of samples, which is converted in groups of eight.
int shift(const char* name, Shift* work, uint16_t* src, uint16_t* dst, uint32_t width, uint32_t height, uint32_t stride,
          uint32_t scanline) {
    if (!src || !dst || !width || !height || !stride || !scanline) return -1;
    const AutoTimeCalculater timer(name, 0, 0);
    // The stride is in bytes. Stride 128 and scanline 4 give 1536 / 32 * 8 = 384 samples: 256 of
    // luma and 128 of chroma. Padding is converted along with the pixels, while a rest of fewer
    // than eight samples is left out: stride 40 and scanline 2 give 56 of 60. Widening to size_t
    // first keeps the product from wrapping at 32 bits.
    work(src, dst, size_t{stride} * scanline * 3 / 32 * 8);
    return 0;
}

int convert(const char* name, Conversion* work, bool swapPairs, const P010Beside8& images) {
    if (!images.p010 || !images.yuv) return -1;
    const AutoTimeCalculater timer(name, 0, 0);
    work(images, swapPairs);
    return 0;
}

// The same for those methods that refuse an image without pixels; the others have nothing to do then.
int convertPixels(const char* name, Conversion* work, bool swapPairs, const P010Beside8& images) {
    const bool pixels =
        images.width && images.height && images.stride16 && images.scanline16 && images.stride8 && images.scanline8;
    return pixels ? convert(name, work, swapPairs, images) : -1;
}

}  // namespace

int VYNFormatConverter::p010MSB2LSB(uint16_t* src, uint16_t* dst, uint32_t width, uint32_t height, uint32_t stride,
                                    uint32_t scanline) {
    return shift("VYNFormatConverter::p010MSB2LSB", jov::highToLow, src, dst, width, height, stride, scanline);
}

int VYNFormatConverter::p010LSB2MSB(uint16_t* src, uint16_t* dst, uint32_t width, uint32_t height, uint32_t stride,
                                    uint32_t scanline) {
    return shift("VYNFormatConverter::p010LSB2MSB", jov::lowToHigh, src, dst, width, height, stride, scanline);
}

int VYNFormatConverter::p010LSB2NV12(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                                     uint32_t scanline16, uint32_t stride8, uint32_t scanline8) {
    // P010 and NV12 both store Cb before Cr, so the pairs keep their order; the NV21 methods pass
    // true to exchange them.
    return convertPixels("VYNFormatConverter::p010LSB2NV12", jov::lowTo8, false,
                         {p010, yuv, width, height, stride16, scanline16, stride8, scanline8});
}

int VYNFormatConverter::p010LSB2NV21(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                                     uint32_t scanline16, uint32_t stride8, uint32_t scanline8) {
    // Only the pointers are checked on this path, so an image of width 0 yields 0 here but -1 from
    // p010LSB2NV12.
    return convert("VYNFormatConverter::p010LSB2NV21", jov::lowTo8, true,
                   {p010, yuv, width, height, stride16, scanline16, stride8, scanline8});
}

// scaleTenBitTo8 chooses between this method and p010MSB2NV21 through one function pointer, so the
// two must keep the same signature.
int VYNFormatConverter::p010MSB2NV12(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                                     uint32_t scanline16, uint32_t stride8, uint32_t scanline8) {
    return convertPixels("VYNFormatConverter::p010MSB2NV12", jov::highTo8, false,
                         {p010, yuv, width, height, stride16, scanline16, stride8, scanline8});
}

int VYNFormatConverter::p010MSB2NV21(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                                     uint32_t scanline16, uint32_t stride8, uint32_t scanline8) {
    return convertPixels("VYNFormatConverter::p010MSB2NV21", jov::highTo8, true,
                         {p010, yuv, width, height, stride16, scanline16, stride8, scanline8});
}

// The parameters stand in the same order as in the opposite direction, but here yuv is read and
// p010 is written.
int VYNFormatConverter::nv122LSB(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                                 uint32_t scanline16, uint32_t stride8, uint32_t scanline8) {
    return convert("VYNFormatConverter::nv122LSB", jov::lowFrom8, false,
                   {p010, yuv, width, height, stride16, scanline16, stride8, scanline8});
}

int VYNFormatConverter::nv212LSB(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                                 uint32_t scanline16, uint32_t stride8, uint32_t scanline8) {
    return convert("VYNFormatConverter::nv212LSB", jov::lowFrom8, true,
                   {p010, yuv, width, height, stride16, scanline16, stride8, scanline8});
}

}  // namespace android
