// Still images on their way from the application to the algorithms and back, and the transparency of watermarks.

#include <pictral/VYNDataUtils.h>

#include "image/AppBitmap.h"
#include "image/kernel/CopyRect.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <new>

namespace android {
namespace {

// Carries still images between the application's bitmaps and NV21 hardware buffers, and watermark
// transparency between bitmaps and planes of one byte per pixel. On the way in, a buffer is
// allocated and locked, and its planes are then filled from a bitmap or from packed bytes. On the
// way back, the output format decides which conversion draws the image into a new bitmap, whose
// handle is returned, or 0 on failure. The buffer reaches the caller's variable before the
// conversion starts, so a false result can still leave one there to be released.
PlaneLock newNv21(void*& out, int width, int height) {
    out = nullptr;
    VYNMemTrace::HardwareBuff::allocate(width, height, kNv21, &out, kImageUsage, __FILE_NAME__, __LINE__);
    return PlaneLock(static_cast<AHardwareBuffer*>(out), kLockReadWrite);
}

bool hasEnvironment(const std::string& env) {
    if (env.empty()) VYN_LOGE(LOGIC, "can't find JNI_CALLBACK_ENV, please check");
    return !env.empty();
}

// False when the bitmap does not fill the image.
bool convert(const buffer_info_t& bitmap, const VynBufferPlanes& image) {
    // Starting from an error lets a bitmap that is too small take the same logged way out as a
    // failing kernel.
    int status = jov::InvalidArgument;
    // The image's size is rounded down to even: an image 4001 wide takes a bitmap of 4000 columns,
    // but not one of 3999. A larger bitmap passes too.
    if (bitmap.width >= (image.width & ~1u) && bitmap.height >= (image.height & ~1u))
        status = jov::rgbToYuvWithEdges(jov::bitmapOf(bitmap, jov::pixelsOf(bitmap)), jov::YuvImage(image));
    if (status == jov::Ok) return true;
    VYN_LOGE(LOGIC, "rgba_to_yuv420_v00 err = %d, bitmap: %ux%u, image: %ux%u", status, bitmap.width, bitmap.height,
             image.width, image.height);
    return false;
}

// Points at the alpha byte of the row's first pixel; callers step 4 bytes to the next. A stride of
// 0 means rows without padding: at a width of 100, row 2 begins at byte 800 and its first alpha is
// byte 803.
uint8_t* alphaRow(const buffer_info_t& bitmap, uint32_t y) {
    const size_t stride = bitmap.stride ? bitmap.stride : size_t{4} * bitmap.width;
    return static_cast<uint8_t*>(bitmap.data) + y * stride + 3;
}

}  // namespace

// The format decides what image means: a bitmap's handle, or the address of packed NV21 bytes. The
// lock lives until the method returns, so it spans the whole conversion.
bool VYNDataUtils::convertToNv21(void*& out, long image, IpuImageFormat format, int width, int height,
                                 std::string env) {
    PlaneLock nv21 = newNv21(out, width, height);
    VYN_LOGI(LOGIC, "origin image format: %d, originImgWidth: %d, originImgHeight: %d", format, width, height);
    switch (format) {
        case IPU_FORMAT_BITMAP:
            return nv21 && convertRgbToNv21(nv21.planes, image, env);
        case IPU_FORMAT_NV21:
            VYN_LOGD(LOGIC, "origin image format is NV21, no need convert");
            if (!nv21 || image == 0) return false;
            copyArrayToBuffer(nv21.planes, image);
            return true;
        default:
            VYN_LOGE(LOGIC, "unsupport image format! please add process func");
            return false;
    }
}

// Expects the bytes without row padding, the first plane directly followed by the second. With
// pixel strides of 1 and 2, a 4 x 4 image takes 16 bytes and then 2 rows of 4, 24 in all.
void VYNDataUtils::copyArrayToBuffer(VynBufferPlanes& planes, long array) {
    const auto* from = reinterpret_cast<const uint8_t*>(array);
    // The read position is captured by reference, so the second call goes on where the first one
    // ended.
    const auto copy = [&from](const VynBufferPlane& plane, size_t pixels, uint32_t rows) {
        // An image one row high has no chroma rows, as 1 / 2 is 0.
        if (rows == 0) return;
        const size_t row = pixels * plane.pixelStride;
        jov::copyRect(from, plane.data, row, rows, row, plane.rowStride);
        from += row * rows;
    };
    copy(planes.planes[0], planes.width, planes.height);
    copy(planes.planes[1], planes.width / 2, planes.height / 2);
}

bool VYNDataUtils::convertRgbToNv21(VynBufferPlanes& planes, long bitmap, std::string env) {
    if (!hasEnvironment(env)) return false;
    const AppBitmap pixels({env}, bitmap);
    return pixels && convert(pixels.info(), planes);
}

// Gives back the handle of a new bitmap, or 0. A gain map is attached on the NV21 path only; the
// 10-bit path returns before that.
long VYNDataUtils::convertOutputImg(std::shared_ptr<VYNParamsHolder> params, void* image, IpuImageFormat format,
                                    int width, int height, std::string env) {
    const long gainmapBitmap = params->get<long>("output_gainmap_obj", 0);
    VYN_LOGI(LOGIC, "output image format: %d, outputImgWidth: %d, outputImgHeight: %d, lGainmapBitmapPtr:%ld", format,
             width, height, gainmapBitmap);
    if (format == IPU_FORMAT_P010) return p0102rgba1010102(params, image, env);
    if (format != IPU_FORMAT_NV21) {
        VYN_LOGE(LOGIC, "unsupport output image format! please check !");
        return 0;
    }
    const long bitmap = yuv2rgba(image, width, height, env);
    // The parameter reads as 0 when no gain map was given, and a failed conversion leaves no
    // bitmap to attach one to.
    if (bitmap != 0 && gainmapBitmap != 0) setGainmapForBitmap(gainmapBitmap, bitmap, env);
    return bitmap;
}

long VYNDataUtils::yuv2rgba(void* image, int width, int height, std::string env) {
    const AppBitmap bitmap = AppBitmap::create({env}, width, height, "ARGB_8888");
    if (!bitmap) return 0;
    const PlaneLock nv21(static_cast<AHardwareBuffer*>(image), kLockReadWrite);
    const buffer_info_t& info = bitmap.info();
    VYN_LOGD(LOGIC, "data:%p, width:%d, height:%d, stride:%d, yuvWidth:%d, yuvHeight:%d", info.data, info.width,
             info.height, info.stride, nv21.planes.width, nv21.planes.height);
    return bitmap.show(nv21.planes, jov::BitmapPixels::Rgba) ? bitmap.handle() : 0;
}

// ---- transparency

bool VYNDataUtils::rgba2Nv21WithAlphaInfo(void*& out, void*& alpha, long bitmap, RGBAFormat, bool, int width,
                                          int height, std::string env) {
    // Cleared ahead of the checks, so that each early return leaves no plane behind for the
    // caller.
    alpha = nullptr;
    const PlaneLock nv21 = newNv21(out, width, height);
    if (!hasEnvironment(env)) return false;
    const AppBitmap pixels({env}, bitmap);
    if (!nv21 || !pixels || !convert(pixels.info(), nv21.planes)) return false;

    // The alpha plane copies the row stride of the luma plane, so both find pixel (x, y) at y *
    // stride + x.
    const size_t stride = nv21.planes.planes[0].rowStride, size = stride * nv21.planes.height;
    // The empty parentheses zero the block: row padding and pixels that the bitmap lacks count as
    // transparent.
    auto* const plane = new (std::nothrow) uint8_t[size]();
    if (!plane) return false;
    VYNMemTrace::nativeMemAdd(VYNMemTrace::mapInsert(plane, size, __FILE_NAME__, __LINE__));
    // The bitmap may be larger than the image, or one short of an odd size, so only the part they
    // share is read.
    const uint32_t columns = std::min(pixels.info().width, nv21.planes.width);
    const uint32_t rows = std::min(pixels.info().height, nv21.planes.height);
    for (uint32_t y = 0; y < rows; ++y)
        for (uint32_t x = 0; x < columns; ++x) plane[y * stride + x] = alphaRow(pixels.info(), y)[4 * x];
    // From here the plane belongs to the caller; it comes from new[] and has to go back through
    // delete[].
    alpha = plane;
    return true;
}

// Puts three planes into one block that the caller then owns: luma, chroma at half the bytes, and
// alpha. For 4 x 2 pixels that is 20 bytes, with chroma at 8 and alpha at 12.
void* VYNDataUtils::sloganBitmap2YUV(const buffer_info_t& bitmap) {
    if (bitmap.width == 0 || bitmap.height == 0 || !bitmap.data) {
        VYN_LOGE(LOGIC, "bitmap info invalid!");
        return nullptr;
    }
    // Widening before the product keeps it from wrapping at 32 bits. Odd sizes still fit: 3 x 3
    // gives 22 bytes, and alpha takes the 9 from byte 13 on.
    const size_t pixels = size_t{bitmap.width} * bitmap.height, size = pixels * 5 / 2;
    auto* const block = static_cast<uint8_t*>(VYN_MALLOC(size));
    if (!block) {
        VYN_LOGE(LOGIC, "mem alloc yuv buffer failed!");
        return nullptr;
    }
    std::fill_n(block, size, 0);  // an odd last row and column stay invisible
    VynBufferPlanes planes;
    planes.planes[0].data = block;
    planes.planes[1].data = block + pixels;
    planes.planes[0].rowStride = planes.planes[1].rowStride = bitmap.width;
    VYNFormatConverter::rgba2yuvWithAlphaInfo(bitmap, planes, block + pixels + pixels / 2, 0, RGBA_FORMAT_RGBA, true);
    return block;
}

// Replaces the alpha bytes and keeps the colours. The array holds width * height bytes without
// padding, while the bitmap's own stride is respected.
void VYNDataUtils::array2rgba(void* array, const buffer_info_t& bitmap, std::string) {
    if (!array || !bitmap.data) return;
    const auto* alpha = static_cast<const uint8_t*>(array);
    for (uint32_t y = 0; y < bitmap.height; ++y)
        for (uint32_t x = 0; x < bitmap.width; ++x) alphaRow(bitmap, y)[4 * x] = *alpha++;
}

}  // namespace android
