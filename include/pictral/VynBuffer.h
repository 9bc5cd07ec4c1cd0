#pragma once

// Hardware buffers and plain memory as clients and companion libraries reach them.

#include <pictral/VYNMemTrace.h>
#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

extern "C" {
// Results are 0 or the buffer's own descriptor, else negative. An extra parameter list is not used and may be null.
PICTRAL_API int camVynBufferAllocate(uint32_t width, uint32_t height, uint32_t format, AHardwareBuffer** out,
                                     uint64_t usage, android::KV* extra);
PICTRAL_API int camVynBufferAllocateName(uint32_t width, uint32_t height, uint32_t format, AHardwareBuffer** out,
                                         uint64_t usage, const std::string& name);
PICTRAL_API void camVynBufferDesc(AHardwareBuffer* buffer, android::VynBufferDesc* out, android::KV* extra = nullptr);
PICTRAL_API int camVynBufferLockPlanes(AHardwareBuffer* buffer, android::VynBufferPlanes* out, uint64_t usage,
                                       int fence, android::KV* extra = nullptr);
PICTRAL_API int camVynBufferGetFd(AHardwareBuffer* buffer);
PICTRAL_API int camVynBufferGetDataspace(AHardwareBuffer* buffer, int* out);
PICTRAL_API int camVynBufferSetDataspace(AHardwareBuffer* buffer, int dataspace);
PICTRAL_API int camVynBufferSetTimestamp(AHardwareBuffer* buffer, int64_t timestamp, android::KV* extra);

// The name under which the kernel accounts for a buffer's memory; it keeps 31 characters.
PICTRAL_API int camVynSetDmaBufNameToKernel(int fd, const char* name);

// Traced blocks, and shared memory with a descriptor for other processes and devices. An ION block is named by both its
// descriptor and its address, as they were given out; a reset fills it with zeros.
PICTRAL_API void* camVynMemAlloc(size_t size);
PICTRAL_API void camVynMemFree(void* block);
PICTRAL_API int camVynAllocION(size_t size, int* fd, void** address);
PICTRAL_API int camVynFreeION(int fd, void* address);
PICTRAL_API int camVynResetION(int fd, void* address);
}

namespace android {

constexpr uint64_t kLockRead = 3, kLockReadWrite = 0x33;

enum VynColorSpace : int32_t {
    VYN_COLOR_BT601_LIMITED = 0,
    VYN_COLOR_BT601_FULL = 1,
    VYN_COLOR_BT709_LIMITED = 2,
    VYN_COLOR_BT2020_FULL = 5
};
PICTRAL_API VynColorSpace dataspace2Colorspace(int dataspace);  // BT.601 full range for those it doesn't know

// The locked planes of a buffer until the end of the scope: the one way to reach pixels.
class PICTRAL_API PlaneLock {
public:
    PlaneLock(AHardwareBuffer* buffer, uint64_t usage);
    ~PlaneLock();
    PlaneLock(const PlaneLock&) = delete;
    PlaneLock& operator=(const PlaneLock&) = delete;
    explicit operator bool() const { return mBuffer != nullptr; }

    VynBufferPlanes planes;

private:
    AHardwareBuffer* mBuffer = nullptr;  // null when the lock failed
};

struct BufferRelease {
    void operator()(AHardwareBuffer* buffer) const { VYN_BUFFER_RELEASE(buffer); }
};
struct NativeFree {
    void operator()(void* block) const { VYN_FREE(block); }
};
using BufferRef = std::unique_ptr<AHardwareBuffer, BufferRelease>;
using MetaRef = std::unique_ptr<camera_metadata, NativeFree>;

}  // namespace android
using android::BufferRef;
using android::BufferRelease;
using android::dataspace2Colorspace;
using android::kLockRead;
using android::kLockReadWrite;
using android::MetaRef;
using android::NativeFree;
using android::PlaneLock;
using android::VynColorSpace;
using enum android::VynColorSpace;
