#pragma once

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace android {

// Hardware buffers allocated ahead of a capture that will want them at once. A buffer handed out belongs to its caller
// like any other and does not come back.
class VYNBufferPool {
public:
    static VYNBufferPool& getInstance();
    // So many are idle afterwards, those that were there before included.
    void preAllocate(uint32_t width, uint32_t height, uint32_t format, uint64_t usage, int count);
    // An idle buffer of exactly this kind, else a new one; 0 or the allocation's status, which leaves *out alone.
    int allocate(uint32_t width, uint32_t height, uint32_t format, void** out, uint64_t usage, const std::string& name);
    void clearIdleBuffers();
    void clear() { clearIdleBuffers(); }

private:
    struct Kind {
        uint32_t width, height, format;
        uint64_t usage;
        bool operator==(const Kind&) const = default;
    };
    struct Idle {
        Kind kind;
        AHardwareBuffer* buffer;
    };
    AHardwareBuffer* take(const Kind& kind);

    std::mutex mAheadMutex;  // held through preAllocate
    std::mutex mMutex;       // over mIdle; buffers are allocated and released outside it
    std::vector<Idle> mIdle;
};

}  // namespace android
using android::VYNBufferPool;
