// Resizing, turning and blurring: the image kernels as companion libraries call them. Most return the kernels' status.

#include <pictral/VYNFormatConverter.h>

#include "base/AutoTimeCalculater.h"
#include "image/ClipRect.h"
#include "image/kernel/Flip.h"
#include "image/kernel/Gauss.h"
#include "image/kernel/Lanczos.h"
#include "image/kernel/Nv21Rgb.h"
#include "image/kernel/ResizeBilinear.h"
#include "image/kernel/Rotate.h"

namespace android {
namespace {

// Offers resizing, turning, flipping and blurring of pixels in the caller's memory, and keeps no
// state between calls. Most methods pass their arguments straight to one kernel and return its
// status. Only scale prepares its input: it checks the formats, clips the rectangle and works out
// where the source begins. Flipping works in place, while the others read one image and write
// another.
constexpr uint32_t kRgb888 = 3;

}  // namespace

// Takes images with 3 bytes per pixel on both sides and returns -1 for other formats or missing
// data. Without a crop the whole input is scaled to the size of the output.
int VYNFormatConverter::scale(const buffer_info_t& in, const buffer_info_t& out, VYNRECT* crop) {
    const AutoTimeCalculater timer("VYNFormatConverter::scale", 0, 0);
    if (!in.data || in.format != kRgb888 || !out.data || out.format != kRgb888) return -1;
    const VYNRECT source = clipped(crop ? *crop : VYNRECT{0, 0, in.width, in.height}, in.width, in.height);
    // A crop that misses the image has nothing left after clipping. Without a crop, an empty image
    // is left to the kernel's own checks.
    if (crop && (source.width == 0 || source.height == 0)) return -1;
    // An input stride of 0 means packed rows, so a width of 100 gives 300 bytes. The output's
    // stride goes to the kernel unchanged.
    const int stride = in.stride ? in.stride : 3 * in.width;
    // Skips to the first pixel of the clipped rectangle: with stride 300, top 10 and left 20 it
    // lies at byte 3000 + 60.
    const auto* pixels =
        static_cast<const uint8_t*>(in.data) + ptrdiff_t{stride} * source.top + size_t{3} * source.left;
    return jov::resize_v01(pixels, static_cast<uint8_t*>(out.data), source.width, source.height, out.width, out.height,
                           stride, out.stride);
}

int VYNFormatConverter::jovRGBResize(unsigned char* src, unsigned char* dst, int srcWidth, int srcHeight, int dstWidth,
                                     int dstHeight, int srcStride, int dstStride) {
    return jov::resize_v01(src, dst, srcWidth, srcHeight, dstWidth, dstHeight, srcStride, dstStride);
}

int VYNFormatConverter::jovNeonResizeProcess(unsigned char* src, unsigned char* dst, int srcWidth, int srcHeight,
                                             int dstWidth, int dstHeight, int srcStride, int dstStride) {
    return jov::resizePlane(src, dst, srcWidth, srcHeight, dstWidth, dstHeight, srcStride, dstStride);
}

int VYNFormatConverter::jovNV21Resize2RGB(VynBufferPlanes& in, VynBufferPlanes& out) { return jov::nv21ToRgb(in, out); }

int VYNFormatConverter::jovNeonRoateProcess(void* src, void* dst, int bitDepth, int angle, int width, int height,
                                            int srcStride, int dstStride) {
    return jov::rotatePlane(src, dst, bitDepth, angle, width, height, srcStride, dstStride);
}

// Source and destination are the same memory, so both strides describe rows of data.
int VYNFormatConverter::jovNeonFlipProcess(void* data, int bitDepth, bool vertical, int width, int height,
                                           int srcStride, int dstStride) {
    return jov::flipPlane(data, bitDepth, vertical, width, height, srcStride, dstStride);
}

int VYNFormatConverter::rotateMirror(VynBufferPlanes& in, VynBufferPlanes& out, int angle, bool mirror) {
    // The timer lives until the method returns and so spans the kernel's whole run.
    const AutoTimeCalculater timer("VYNFormatConverter::rotate", 0, 0);
    return jov::rotateMirror(in, out, angle, mirror);
}

int VYNFormatConverter::jovGaussFilterProcess(VynBufferPlanes& in, VynBufferPlanes& out, double sigma) {
    const AutoTimeCalculater timer("jovGaussFilterProcess", 0, 0);
    return jov::gaussFilter(in, out, sigma);
}

}  // namespace android
