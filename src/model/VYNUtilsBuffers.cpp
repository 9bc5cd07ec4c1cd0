// Copies of hardware buffers.

#include "base/VYNUtils.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstring>

namespace android {

namespace {

// Copies only the rows both planes have. With equal strides one memcpy takes everything, padding
// included. Otherwise each row copies the smaller stride, so strides of 4096 and 4000 move 4000
// bytes a row and neither side is overrun.
void copyPlane(const VynBufferPlane& from, const VynBufferPlane& to) {
    const uint32_t rows = std::min(from.scanline, to.scanline);
    if (from.rowStride == to.rowStride) {
        memcpy(to.data, from.data, size_t{rows} * from.rowStride);
        return;
    }
    const uint32_t bytes = std::min(from.rowStride, to.rowStride);
    for (size_t row = 0; row < rows; ++row)
        memcpy(to.data + row * to.rowStride, from.data + row * from.rowStride, bytes);
}

// Pairs are counted through the plane as a whole, padding included, so they match the chroma pairs
// only while rowStride is even. An odd last byte stays as it is.
void swapPairs(const VynBufferPlane& plane) {
    const size_t bytes = size_t{plane.rowStride} * plane.scanline;
    for (size_t i = 0; i + 1 < bytes; i += 2) std::swap(plane.data[i], plane.data[i + 1]);
}

}  // namespace

bool VYNUtils::copyPixels(AHardwareBuffer* source, AHardwareBuffer* destination) {
    const PlaneLock from(source, kLockRead);
    // Read access is needed as well, because swapPairs() reads back what was just written.
    const PlaneLock to(destination, kLockReadWrite);
    if (!from || !to) return false;
    const uint32_t planes = std::min(from.planes.planeCount, to.planes.planeCount);
    for (uint32_t i = 0; i < planes; ++i) copyPlane(from.planes.planes[i], to.planes.planes[i]);
    // NV21 and NV12 differ only in the order of the two chroma bytes, so the planes are copied as
    // they are and the order is then turned round in the destination, leaving the source
    // untouched.
    const uint32_t one = from.planes.format, other = to.planes.format;
    if ((one == kNv21 && other == kNv12) || (one == kNv12 && other == kNv21)) swapPairs(to.planes.planes[1]);
    return true;
}

// What the caller gets depends on the path: the source itself after an acquire, the given
// destination without a new reference, or a new buffer that passes to the caller through
// release(). Null means there was no source, or that allocating or locking failed.
void* VYNUtils::copyHardwareBuffer(void* source, void* destination, bool readonly) {
    VYN_LOGI(LOGIC, "srcBuffer: %p, dstBuffer: %p, readonly: %d", source, destination, readonly);
    if (!source) return nullptr;
    if (readonly) {
        VYN_BUFFER_ACQUIRE(source);
        return source;
    }
    auto* from = static_cast<AHardwareBuffer*>(source);
    if (destination) return copyPixels(from, static_cast<AHardwareBuffer*>(destination)) ? destination : nullptr;

    VynBufferDesc desc;
    camVynBufferDesc(from, &desc);
    AHardwareBuffer* copy = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(desc.width, desc.height, desc.format, &copy, kImageUsage, __FILE_NAME__,
                                            __LINE__) != 0)
        return nullptr;
    BufferRef owned(copy);
    return copyPixels(from, copy) ? owned.release() : nullptr;
}

}  // namespace android
