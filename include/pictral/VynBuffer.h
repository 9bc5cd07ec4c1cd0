#pragma once

// Hardware buffers, windows and plain memory as clients and companion libraries reach them.

#include <pictral/VYNMemTrace.h>
#include <pictral/VYNRecords.h>

#include <cstdint>
#include <memory>
#include <string>

extern "C" {
// Results are 0, or a negative status. An extra parameter list is not used and may be null.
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
}

namespace android {

constexpr uint64_t kLockRead = 3, kLockReadWrite = 0x33;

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
using android::kLockRead;
using android::kLockReadWrite;
using android::MetaRef;
using android::NativeFree;
using android::PlaneLock;
