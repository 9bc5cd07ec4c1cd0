#include "model/VYNBufferManager.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <vndk/hardware_buffer.h>

#include <cerrno>
#include <unordered_map>

using android::VYNBufferManager;

namespace {

struct TracedBuffer {
    int references;
    uint64_t bytes;
    const char* file;
    int line;
};

// The hardware buffers that somebody holds. Never destroyed: buffers are still released while the process ends.
struct BufferTable {
    std::mutex mutex;
    std::unordered_map<AHardwareBuffer*, TracedBuffer> buffers;
};
BufferTable& table() {
    static auto& instance = *new BufferTable;
    return instance;
}

bool tracing() { return VYNMemTrace::s_dumpEnable.load(std::memory_order_relaxed); }

void record(AHardwareBuffer* buffer, bool isNew, const char* file, int line) {
    if (!tracing()) return;
    android::VynBufferDesc desc;
    camVynBufferDesc(buffer, &desc);
    std::lock_guard lock(table().mutex);
    auto& traced = table().buffers.try_emplace(buffer, TracedBuffer{0, desc.alloc, file, line}).first->second;
    if (isNew)  // a record left from a buffer that went while the switch was off
        traced = {1, desc.alloc, file, line};
    else
        ++traced.references;
}

void forget(AHardwareBuffer* buffer, const char* file, int line) {
    if (!tracing()) return;
    {
        std::lock_guard lock(table().mutex);
        const auto traced = table().buffers.find(buffer);
        if (traced != table().buffers.end()) {
            if (--traced->second.references <= 0) table().buffers.erase(traced);
            return;
        }
    }
    VYN_LOGE(LOGIC, "Hardware buff release :%p error! Source File: %s, Line Num: %d", buffer, file, line);
}

}  // namespace

int VYNMemTrace::HardwareBuff::allocate(uint32_t width, uint32_t height, uint32_t format, void** out, uint64_t usage,
                                        const char* file, int line) {
    return allocate(width, height, format, out, usage, std::string(), file, line);
}

int VYNMemTrace::HardwareBuff::allocate(uint32_t width, uint32_t height, uint32_t format, void** out, uint64_t usage,
                                        const std::string& name, const char* file, int line) {
    if (!out) return -EINVAL;
    AHardwareBuffer* buffer = nullptr;
    const int result = camVynBufferAllocate(width, height, format, &buffer, usage, nullptr);
    if (result != 0) return result;
    record(buffer, true, file, line);
    VYNBufferManager::getInstance().setBufferPlanes(buffer);
    VYNBufferManager::getInstance().setBufferName(buffer, name);
    *out = buffer;
    return 0;
}

void VYNMemTrace::HardwareBuff::acquire(void* buffer, const char* file, int line) {
    if (!buffer) return;
    auto* hardware = static_cast<AHardwareBuffer*>(buffer);
    AHardwareBuffer_acquire(hardware);
    record(hardware, false, file, line);
}

// The platform counts the references: what the tracer knows, since when its switch is on, decides over no memory.
void VYNMemTrace::HardwareBuff::release(void* buffer, const char* file, int line) {
    if (!buffer) return;
    auto* hardware = static_cast<AHardwareBuffer*>(buffer);
    forget(hardware, file, line);
    VYNBufferManager::getInstance().forgetPlanes(hardware);
    AHardwareBuffer_release(hardware);
}

void VYNMemTrace::HardwareBuff::print() {
    std::lock_guard lock(table().mutex);
    for (const auto& [buffer, traced] : table().buffers)
        VYN_LOGI(LOGIC, "buffer: [%p] size: %llu, references: %d, %s, Source File: %s, Line Num:%d", buffer,
                 static_cast<unsigned long long>(traced.bytes), traced.references,
                 VYNBufferManager::getInstance().describe(buffer).c_str(), traced.file, traced.line);
}

uint64_t VYNMemTrace::getTotalRefSize() {
    std::lock_guard lock(table().mutex);
    uint64_t total = 0;
    for (const auto& [buffer, traced] : table().buffers) total += traced.bytes;
    return total;
}
