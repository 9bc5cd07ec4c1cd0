/*
 * Allocates, describes and locks hardware buffers, and gets or sets their descriptor, dataspace
 * and timestamp. Sizes come from the pixel layout of the format: a description uses it alone,
 * while a lock also measures the distances between the mapped planes. PlaneLock ties a lock to a
 * scope, whereas a direct caller of camVynBufferLockPlanes() has to unlock the buffer itself. Both
 * calls reset their output struct before anything can fail, so no values from an earlier buffer
 * are left in it.
 */
#include <pictral/PictralData.h>
#include "base/VYNJsonParser.h"
#include "model/ChipMetadata.h"
#include "model/PixelFormats.h"
#include "model/VYNBufferManager.h"
#include "model/VYNGrallocUtils.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cerrno>
#include <limits>

using namespace android;

namespace {

// Clamps where a plain cast would wrap: 5,000,000,000 becomes 4,294,967,295 and not 705,032,704.
uint32_t fit32(uint64_t value) {
    return static_cast<uint32_t>(std::min<uint64_t>(value, std::numeric_limits<uint32_t>::max()));
}

// The platform gives the stride in pixels, not bytes, so a stride of 4096 with two-byte samples
// makes rows of 8192 bytes.
uint64_t rowBytes(const AHardwareBuffer_Desc& desc, const PixelLayout& layout) {
    return uint64_t{layout.padded ? desc.stride : desc.width} * layout.sampleBytes;
}

// The image as long as its height says, whatever rows the allocator added.
uint64_t imageBytes(const AHardwareBuffer_Desc& desc, const PixelLayout& layout) {
    const uint64_t luma = rowBytes(desc, layout) * desc.height;
    // Chroma at half the width and height adds half of the luma size: 1920x1080 with one-byte
    // samples is 2,073,600 bytes of luma and 3,110,400 in all.
    return layout.chroma == Chroma::None ? luma : luma * 3 / 2;
}

// Only the addresses come from the platform: strides follow from the description, and the rows of a plane from the
// distance to the next one, so every phone's padding is right.
void fillPlanes(VynBufferPlanes& out, const AHardwareBuffer_Desc& desc, const AHardwareBuffer_Planes& mapped) {
    const PixelLayout& layout = pixelLayout(desc.format);
    const uint32_t stride = fit32(rowBytes(desc, layout));
    out.format = desc.format;
    out.width = desc.width;
    out.height = desc.height;
    out.planeCount = 1;
    out.sub = 1;

    auto* luma = static_cast<uint8_t*>(mapped.planes[0].data);
    // These are the values for a single plane. They stand when the format has no chroma or the
    // platform maps fewer than three planes.
    uint64_t size = uint64_t{stride} * desc.height;
    out.planes[0] = {luma, layout.sampleBytes, stride, desc.height};
    // The stride is checked because the row count below divides by it.
    if (layout.chroma != Chroma::None && mapped.planeCount >= 3 && stride != 0) {
        // Taking the lower address first gives the start of the chroma data whichever of the two
        // components comes first in memory.
        const auto [first, second] =
            std::minmax({static_cast<uint8_t*>(mapped.planes[1].data), static_cast<uint8_t*>(mapped.planes[2].data)});
        // Counts the allocator's extra rows too: with a stride of 4096 and chroma starting
        // 4,587,520 bytes after luma, the plane has 1120 rows even if the image is 1080 high.
        const uint32_t rows = static_cast<uint32_t>((first - luma) / stride);
        out.planes[0].scanline = rows;
        if (layout.chroma == Chroma::Pairs) {
            out.planeCount = 2;
            // Both components share this plane, so one step covers two samples. The row count is
            // rounded up, so that 1081 luma rows get 541 chroma rows.
            out.planes[1] = {first, 2u * layout.sampleBytes, stride, (rows + 1) / 2};
            size = (first - luma) + uint64_t{stride} * out.planes[1].scanline;
        } else {
            // Half the luma stride, rounded up to a multiple of 16: 1104 gives 552 and then 560.
            const uint32_t chromaStride = (stride / 2 + 15) & ~15u;
            // The second chroma plane has no successor to measure against, so it takes the row
            // count found for the first.
            const uint32_t chromaRows = static_cast<uint32_t>((second - first) / chromaStride);
            out.planeCount = 3;
            out.planes[1] = {first, layout.sampleBytes, chromaStride, chromaRows};
            out.planes[2] = {second, layout.sampleBytes, chromaStride, chromaRows};
            size = (second - luma) + uint64_t{chromaStride} * chromaRows;
        }
    }
    out.size = fit32(size);
    // size ends with the last plane described above. When only luma could be described, alloc
    // still covers the chroma through imageBytes().
    out.alloc = std::max(out.size, fit32(imageBytes(desc, layout)));
}

}  // namespace

int camVynBufferAllocate(uint32_t width, uint32_t height, uint32_t format, AHardwareBuffer** out, uint64_t usage, KV*) {
    if (!out) return -EINVAL;
    if (format == kNv12 && VYNJsonParser::getJsonValue<bool>("com.kelmar.preview.support.nv12", false, ""))
        usage |= AHARDWAREBUFFER_USAGE_GPU_SAMPLED_IMAGE;
    AHardwareBuffer_Desc desc{};
    desc.width = width;
    desc.height = height;
    desc.layers = 1;
    desc.format = format;
    desc.usage = usage;
    const int result = AHardwareBuffer_allocate(&desc, out);
    if (result != 0)
        VYN_LOGE(LOGIC, "allocate buffer failed: %d, %ux%u, format: %u, usage: 0x%llx", result, width, height, format,
                 static_cast<unsigned long long>(usage));
    return result;
}

int camVynBufferAllocateName(uint32_t width, uint32_t height, uint32_t format, AHardwareBuffer** out, uint64_t usage,
                             const std::string& name) {
    if (!out) return -EINVAL;
    *out = nullptr;
    const int result = camVynBufferAllocate(width, height, format, out, usage, nullptr);
    // Named only after success, when *out holds a buffer.
    if (result == 0) VYNBufferManager::getInstance().setBufferName(*out, generateBufName(width, height, format, name));
    return result;
}

void camVynBufferDesc(AHardwareBuffer* buffer, VynBufferDesc* out, KV*) {
    if (!out) return;
    out->reset();
    if (!buffer) return;
    AHardwareBuffer_Desc desc{};
    AHardwareBuffer_describe(buffer, &desc);
    const PixelLayout& layout = pixelLayout(desc.format);
    out->usage = desc.usage;
    out->format = desc.format;
    out->width = desc.width;
    out->height = desc.height;
    out->rowStride = fit32(rowBytes(desc, layout));
    // Nothing is mapped here, so extra rows of the allocator cannot be seen. The size in
    // VynBufferPlanes can therefore be larger for the same buffer.
    out->sizeNoPadding = out->alloc = fit32(imageBytes(desc, layout));
    out->sub = 1;
    uint64_t timestamp = 0;
    if (getMetaData(chipHandle(buffer), VT_TIMESTAMP, &timestamp) == 0)
        out->timestamp = static_cast<int64_t>(timestamp);
}

// After a return of 0 the buffer stays locked, and the addresses in out hold only until it is
// unlocked. A fence of -1 means there is nothing to wait for.
int camVynBufferLockPlanes(AHardwareBuffer* buffer, VynBufferPlanes* out, uint64_t usage, int fence, KV*) {
    if (!out) return -1;
    out->reset();
    if (!buffer) {
        VYN_LOGW(LOGIC, "imageBuffer is nullptr");
        return -1;
    }
    AHardwareBuffer_Planes mapped{};
    if (AHardwareBuffer_lockPlanes(buffer, usage, fence, nullptr, &mapped) != 0) {
        VYN_LOGE(LOGIC, "failed to lock buffer: %p", buffer);
        return -1;
    }
    AHardwareBuffer_Desc desc{};
    AHardwareBuffer_describe(buffer, &desc);
    fillPlanes(*out, desc, mapped);
    return 0;
}

// The descriptor still belongs to the buffer: the caller must not close it, and needs a dup() to
// keep it longer. A handle stores its descriptors first, so data[0] is one only if numFds is above
// zero.
int camVynBufferGetFd(AHardwareBuffer* buffer) {
    const native_handle_t* handle = buffer ? AHardwareBuffer_getNativeHandle(buffer) : nullptr;
    return handle && handle->numFds > 0 ? handle->data[0] : -1;
}

int camVynBufferGetDataspace(AHardwareBuffer* buffer, int* out) {
    if (!buffer || !out || !VYNGrallocUtils::getInstance().hasMapper()) return -1;
    *out = AHardwareBuffer_getDataSpace(buffer);
    return 0;
}

int camVynBufferSetDataspace(AHardwareBuffer* buffer, int dataspace) {
    if (!buffer || !VYNGrallocUtils::getInstance().hasMapper()) return -1;
    return AHardwareBuffer_setDataSpace(buffer, static_cast<ADataSpace>(dataspace));
}

int camVynBufferSetTimestamp(AHardwareBuffer* buffer, int64_t timestamp, KV*) {
    if (!buffer || !VYNGrallocUtils::getInstance().hasMapper()) return -1;
    // The cast keeps the bits, and camVynBufferDesc() casts back, so a negative timestamp survives
    // the round trip.
    auto value = static_cast<uint64_t>(timestamp);
    return setMetaData(chipHandle(buffer), VT_TIMESTAMP, &value);
}

namespace android {

VynColorSpace dataspace2Colorspace(int dataspace) {
    switch (dataspace) {
        case 0x08C60000:
            return VYN_COLOR_BT2020_FULL;
        case 0x10C10000:
            return VYN_COLOR_BT709_LIMITED;
        case 0x10C20000:
            return VYN_COLOR_BT601_LIMITED;
        default:
            // Every dataspace not listed ends here, 0 included.
            return VYN_COLOR_BT601_FULL;
    }
}

PlaneLock::PlaneLock(AHardwareBuffer* buffer, uint64_t usage) {
    // mBuffer is set only once the lock is held, so the destructor never unlocks a buffer whose
    // lock failed.
    if (camVynBufferLockPlanes(buffer, &planes, usage, -1) == 0) mBuffer = buffer;
}

PlaneLock::~PlaneLock() {
    // Without a place for a fence, the unlock returns only when its work on the buffer is
    // finished.
    if (mBuffer) AHardwareBuffer_unlock(mBuffer, nullptr);
}

}  // namespace android
