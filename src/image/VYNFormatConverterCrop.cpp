// Crops of raw images.

#include "base/AutoTimeCalculater.h"
#include "base/VYNText.h"
#include "image/ClipRect.h"
#include "image/kernel/CopyRect.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

namespace android {
namespace {

// Cuts a rectangle out of a raw image with 16-bit samples into a new hardware buffer. The caller
// gives the rectangle, or it is computed around the middle from a ratio; both kinds pass the same
// checks of format, size and position. The rows are then copied while both buffers are locked. The
// caller receives and owns the new buffer only after the copy has succeeded; until then the output
// stays null.
constexpr uint32_t kSmallestCrop = 4;

// The middle of a size: its length is a multiple of 4, and it begins on an even pixel, which keeps the mosaic's
// pattern.
void centre(uint32_t size, float ratio, uint32_t& start, uint32_t& length) {
    const auto wanted = saturate<uint32_t>(float(size) * ratio);
    // Rounds up to a multiple of 4: a size of 1000 with a ratio of 0.25 wants 250 and gets 252. A
    // length beyond the size is passed on unrounded, for cropRaw to judge.
    length = wanted > size ? wanted : (wanted + 3) & ~3u;
    // Rounding up may exceed the size, and the unsigned difference would then wrap, hence the 0.
    // In the example (1000 - 252) / 2 = 374 is already even.
    start = length > size ? 0 : (size - length) / 2 & ~1u;
}

VYNRECT centredRect(const VynBufferDesc& image, float ratio) {
    VYNRECT rect;
    centre(image.width, ratio, rect.left, rect.width);
    centre(image.height, ratio, rect.top, rect.height);
    return rect;
}

BufferRef copyOfRect(AHardwareBuffer* src, uint32_t format, const VYNRECT& rect) {
    AHardwareBuffer* made = nullptr;
    VYNMemTrace::HardwareBuff::allocate(rect.width, rect.height, format, &made, kImageUsage, __FILE_NAME__, __LINE__);
    BufferRef dst(made);
    if (!dst) return nullptr;
    const PlaneLock from(src, kLockReadWrite), to(dst.get(), kLockReadWrite);
    if (!from || !to) return nullptr;
    const VynBufferPlane &in = from.planes.planes[0], &out = to.planes.planes[0];
    // Begins at the rectangle's first pixel. Both buffers have the same format, so the source's
    // pixel stride also gives the length of a copied row.
    jov::copyRect(in.data + size_t{rect.top} * in.rowStride + size_t{rect.left} * in.pixelStride, out.data,
                  ptrdiff_t{rect.width} * in.pixelStride, int(rect.height), in.rowStride, out.rowStride);
    return dst;
}

}  // namespace

int VYNFormatConverter::cropRaw(void* src, float ratio, void** dst, CropedInfo* info, VYNRECT* rect) {
    AutoTimeCalculater timer("VYNFormatConverter::cropRaw", 0, 0);
    if (!dst) return -1;
    *dst = nullptr;
    auto* const buffer = static_cast<AHardwareBuffer*>(src);
    VynBufferDesc desc;
    camVynBufferDesc(buffer, &desc);
    // A given rectangle wins, and the ratio is then ignored.
    const VYNRECT cut = rect ? *rect : centredRect(desc, ratio);
    if (!isSixteenBitPlane(desc.format) || cut.width < kSmallestCrop || cut.height < kSmallestCrop ||
        !liesInside(cut, desc.width, desc.height)) {
        VYN_LOGE(LOGIC, "crop size [%d %d] invalid.", cut.width, cut.height);
        return -1;
    }
    BufferRef made = copyOfRect(buffer, desc.format, cut);
    if (!made) return -1;
    *dst = made.release();
    // Records the size of the source and the place of the cut in it, in pixels.
    if (info)
        *info = {1,
                 int32_t(desc.width),
                 int32_t(desc.height),
                 int32_t(cut.left),
                 int32_t(cut.top),
                 int32_t(cut.width),
                 int32_t(cut.height)};
    return 0;
}

}  // namespace android
