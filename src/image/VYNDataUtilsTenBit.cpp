// The 10-bit images of bitmaps with a gain map.

#include <pictral/VYNDataUtils.h>

#include "base/AutoTimeCalculater.h"
#include "base/VYNPlatform.h"
#include "image/AppBitmap.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VynBuffer.h>

#include <cstdio>
#include <memory>

namespace android {
namespace {

// Converts P010 hardware buffers to bitmaps with 10 bits per colour, and such pixels back to P010.
// On the way out the buffer is locked, a bitmap of its size is created and drawn, a copy may be
// dumped, and the handle is returned, or 0 on failure. On the way in a new buffer is allocated and
// filled by the colour kernel; it stays in the caller's variable even when the kernel reports an
// error.
constexpr int kSlowMs = 20;

void dump(const AppBitmap& bitmap, const VYNParamsHolder& params) {
    const int type = params.get("dump_type", 0);
    // Without the parameter the type is 0, so normally no pixels are copied.
    if (type != 1 && type != 2) return;
    const std::unique_ptr<void, NativeFree> pixels(bitmap.copy());
    if (!pixels) return;
    const uint32_t width = bitmap.info().width, height = bitmap.info().height;
    char now[16], path[256];
    getFormatTime(now);
    snprintf(path, sizeof(path), "%s%s_p0102abgr2101010_out_%ux%u.abgr", params.get("dump_path").c_str(), now, width,
             height);
    // A pixel packs 10 + 10 + 10 + 2 bits into 4 bytes, so 4000 x 3000 pixels make 48000000 bytes.
    VYNDump::dumpImage(path, pixels.get(), size_t{4} * width * height);
}

}  // namespace

long VYNDataUtils::p0102rgba1010102(std::shared_ptr<VYNParamsHolder> params, void* p010, std::string env) {
    VYN_LOGI(LOGIC, "p0102rgba1010102");
    const AutoTimeCalculater timer("p0102rgba1010102", kSlowMs, 0);
    const PlaneLock image(static_cast<AHardwareBuffer*>(p010), kLockReadWrite);
    if (!image) return 0;
    const AppBitmap bitmap = AppBitmap::create({env}, image.planes.width, image.planes.height, "RGBA_1010102");
    if (!bitmap || !bitmap.show(image.planes, jov::BitmapPixels::Rgba10)) return 0;
    dump(bitmap, *params);
    return bitmap.handle();
}

bool VYNDataUtils::a2b10g10r10ToP010(void*& out, void* image, int width, int height) {
    const AutoTimeCalculater timer("a2b10g10r10ToP010", kSlowMs, 0);
    out = nullptr;
    VYNMemTrace::HardwareBuff::allocate(width, height, kVendorP010, &out, kImageUsage, __FILE_NAME__, __LINE__);
    const PlaneLock p010(static_cast<AHardwareBuffer*>(out), kLockReadWrite);
    // The source rows are taken as packed, 4 bytes per pixel with no padding between them.
    const int status =
        jov::rgbToYuvWithEdges({image, ptrdiff_t{4} * width, jov::BitmapPixels::Rgba10}, jov::YuvImage(p010.planes));
    if (status != jov::Ok) VYN_LOGE(LOGIC, "rgba_to_yuv420_v00 err = %d", status);
    return status == jov::Ok;
}

}  // namespace android
