/*
 * Converts between RGB bitmaps and semi-planar YUV images, and reorders the channels of bitmaps.
 * The plain YUV methods use whole-number kernels that take any size, and insist on equal sizes on
 * both sides. The Neon ones use the float kernels, which convert even sizes only. The YUV methods
 * return nothing, so a caller cannot tell from them whether an image was converted.
 */
#include <pictral/VYNFormatConverter.h>

#include "base/AutoTimeCalculater.h"
#include "image/YuvRgb.h"
#include "image/kernel/ChannelOrder.h"

#include <pictral/VYNCoreLog.h>

namespace android {
namespace {

using jov::bitmapOf;
using jov::BitmapPixels;
using jov::pixelsOf;

uint32_t* wordsOf(const void* data) { return static_cast<uint32_t*>(const_cast<void*>(data)); }

bool sameSize(const buffer_info_t& bitmap, const VynBufferPlanes& image) {
    return bitmap.width == image.width && bitmap.height == image.height;
}

}  // namespace

void VYNFormatConverter::rgba2yuv420sp(const buffer_info_t& bitmap, const VynBufferPlanes& image) {
    if (!sameSize(bitmap, image)) {
        VYN_LOGE(LOGIC, "size not matched between bitmap and yuvPlanes");
        return;
    }
    const AutoTimeCalculater timer("VYNFormatConverter::rgba2yuv420sp", 0, 0);
    jov::rgbToYuvInteger(bitmapOf(bitmap, pixelsOf(bitmap)), jov::YuvImage(image));
}

void VYNFormatConverter::yuv420sp2rgba(const VynBufferPlanes& image, const buffer_info_t& bitmap) {
    if (!sameSize(bitmap, image)) {
        VYN_LOGE(LOGIC, "size not matched between yuvPlanes and bitmap");
        return;
    }
    const AutoTimeCalculater timer("VYNFormatConverter::yuv420sp2rgba", 0, 0);
    jov::yuvToRgbInteger(jov::YuvImage(image), bitmapOf(bitmap, BitmapPixels::Rgba));
}

void VYNFormatConverter::rgba2yuv420spNeon(const buffer_info_t& bitmap, const VynBufferPlanes& image) {
    const jov::YuvImage yuv(image);
    // With 10 bits on both sides the whole-number path takes over. It is full range too, but it
    // takes the chroma from the upper left pixel of a block instead of the mean, and it refuses
    // unequal sizes.
    if (pixelsOf(bitmap) == BitmapPixels::Rgba10 && yuv.tenBit) return rgba2yuv420sp(bitmap, image);
    const AutoTimeCalculater timer("VYNFormatConverter::rgba2yuv420spNeon", 0, 0);
    jov::rgbToYuv(bitmapOf(bitmap, pixelsOf(bitmap)), yuv);
}

void VYNFormatConverter::yuv420sp2rgbaNeon(const VynBufferPlanes& image, const buffer_info_t& bitmap) {
    const AutoTimeCalculater timer("VYNFormatConverter::yuv420sp2rgbaNeon", 0, 0);
    jov::yuvToRgb(jov::YuvImage(image), bitmapOf(bitmap, BitmapPixels::Rgba));
}

void VYNFormatConverter::rgb2yuv420spNeon(const VynBufferPlanes& src, const VynBufferPlanes& dst) {
    const AutoTimeCalculater timer("VYNFormatConverter::rgb2yuv420spNeon", 0, 0);
    const VynBufferPlane& rgb = src.planes[0];
    // The pixel kind is named outright because pixelsOf never yields the 3-byte one.
    const int status = jov::rgbToYuv({rgb.data, int32_t(rgb.rowStride), BitmapPixels::Rgb}, jov::YuvImage(dst));
    if (status != jov::Ok) VYN_LOGE(LOGIC, "rgb_to_yuv420_v00 err = %d", status);
}

// ---- channels in other places

void VYNFormatConverter::rgb2rgba(const void* rgb, const buffer_info_t& bitmap, int alpha) {
    if (!rgb || !bitmap.data) return;
    // Rows are taken as packed when the stride is too short: at width 100, any stride below 400
    // becomes 400.
    const size_t row = size_t{4} * bitmap.width;
    jov::addAlpha(static_cast<const uint8_t*>(rgb), static_cast<uint8_t*>(bitmap.data), bitmap.width, bitmap.height,
                  bitmap.stride < row ? row : bitmap.stride, uint8_t(alpha));
}

// Changes the pixels in place in spite of the const and returns the same pointer, so data must be
// writable. The rows must be packed, as width * height words are treated as one run.
const void* VYNFormatConverter::abgr2rgba(const void* data, unsigned int width, unsigned int height) {
    if (data) jov::turnColours(wordsOf(data), size_t{width} * height);
    return data;
}

const void* VYNFormatConverter::rgba2abgr(const void* data, unsigned int width, unsigned int height) {
    if (data) jov::turnColoursBack(wordsOf(data), size_t{width} * height);
    return data;
}

}  // namespace android
