#include "model/VYNBufferPool.h"

#include "model/VYNBufferManager.h"

#include <pictral/VYNMemTrace.h>

#include <algorithm>
#include <cerrno>
#include <utility>

namespace android {

VYNBufferPool& VYNBufferPool::getInstance() {
    static auto& instance = *new VYNBufferPool;
    return instance;
}

void VYNBufferPool::preAllocate(uint32_t width, uint32_t height, uint32_t format, uint64_t usage, int count) {
    const std::lock_guard oneCall(mAheadMutex);
    const Kind kind{width, height, format, usage};
    const auto idleOnes = [&] {
        std::lock_guard lock(mMutex);
        return std::count_if(mIdle.begin(), mIdle.end(), [&](const Idle& idle) { return idle.kind == kind; });
    };
    while (idleOnes() < count) {
        AHardwareBuffer* buffer = nullptr;
        if (VYNMemTrace::HardwareBuff::allocate(width, height, format, &buffer, usage, __FILE_NAME__, __LINE__) != 0)
            return;
        std::lock_guard lock(mMutex);
        mIdle.push_back({kind, buffer});
    }
}

AHardwareBuffer* VYNBufferPool::take(const Kind& kind) {
    std::lock_guard lock(mMutex);
    const auto found = std::find_if(mIdle.begin(), mIdle.end(), [&](const Idle& idle) { return idle.kind == kind; });
    if (found == mIdle.end()) return nullptr;
    AHardwareBuffer* buffer = found->buffer;
    mIdle.erase(found);
    return buffer;
}

int VYNBufferPool::allocate(uint32_t width, uint32_t height, uint32_t format, void** out, uint64_t usage,
                            const std::string& name) {
    if (!out) return -EINVAL;
    if (AHardwareBuffer* buffer = take({width, height, format, usage})) {
        VYNBufferManager::getInstance().setBufferName(buffer, name);
        *out = buffer;
        return 0;
    }
    return VYNMemTrace::HardwareBuff::allocate(width, height, format, out, usage, name, __FILE_NAME__, __LINE__);
}

void VYNBufferPool::clearIdleBuffers() {
    std::vector<Idle> idle;
    {
        std::lock_guard lock(mMutex);
        idle.swap(mIdle);
    }
    for (const auto& each : idle) VYN_BUFFER_RELEASE(each.buffer);
}

}  // namespace android
