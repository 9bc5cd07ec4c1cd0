#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include "base/VYNProperties.h"

#include <cstdlib>
#include <unordered_map>

namespace {

struct Allocation {
    size_t size;
    const char* file;
    int line;
};
using Allocations = std::unordered_map<void*, Allocation>;

// Guarded by VYNMemTrace::s_memLock. Never destroyed: memory is still released while the process ends.
Allocations& allocations() {
    static Allocations& table = *new Allocations;
    return table;
}

// The caller holds s_memLock.
void lowerTotal(size_t size) {
    VYNMemTrace::s_nativeUsingSize -= size < VYNMemTrace::s_nativeUsingSize ? size : VYNMemTrace::s_nativeUsingSize;
}

bool tracing() { return VYNMemTrace::s_dumpEnable.load(std::memory_order_relaxed); }

// Records a new block; a null one is a failed allocation.
void* traced(void* block, size_t size, const char* file, int line) {
    if (!block)
        VYN_LOGE(LOGIC, "Native malloc error!");
    else
        VYNMemTrace::nativeMemAdd(VYNMemTrace::mapInsert(block, size, file, line));
    return block;
}

bool isSizeValid(size_t size) {
    if (size == 0) VYN_LOGE(LOGIC, "param size error!size = 0!");
    return size != 0;
}

}  // namespace

constinit std::atomic<bool> VYNMemTrace::s_dumpEnable{false};
constinit std::mutex VYNMemTrace::s_memLock;
constinit uint64_t VYNMemTrace::s_nativeUsingSize = 0;

void VYNMemTrace::memTraceInit() {
    s_dumpEnable = android::vynGetDebugPropInt("vendor.kelmar.camera.debug.memtrace.enable") != 0;
}

size_t VYNMemTrace::mapInsert(void* address, size_t size, const char* file, int line) {
    if (!tracing()) return 0;
    const std::lock_guard lock(s_memLock);
    const auto [entry, isNew] = allocations().try_emplace(address, Allocation{size, file, line});
    if (!isNew) {
        lowerTotal(entry->second.size);
        entry->second = {size, file, line};
    }
    return size;
}

size_t VYNMemTrace::mapDelete(void* address, const char* file, int line) {
    if (!tracing()) return 0;
    {
        const std::lock_guard lock(s_memLock);
        if (const auto node = allocations().extract(address)) return node.mapped().size;
    }
    VYN_LOGE(LOGIC, "addr: [%p] not in map!, Source File: %s, Line Num:%d", address, file, line);
    return 0;
}

void VYNMemTrace::nativeMemAdd(size_t size) {
    if (size == 0 || !tracing()) return;
    const std::lock_guard lock(s_memLock);
    s_nativeUsingSize += size;
}

void VYNMemTrace::nativeMemDec(size_t size) {
    if (size == 0 || !tracing()) return;
    const std::lock_guard lock(s_memLock);
    lowerTotal(size);
}

void VYNMemTrace::mapPrint(int kind) {
    if (!tracing()) return;
    if (kind == 1) {
        HardwareBuff::print();
        VYN_LOGI(LOGIC, "hardware buffers total: %llu", static_cast<unsigned long long>(getTotalRefSize()));
        return;
    }
    Allocations copy;
    uint64_t total;
    {
        const std::lock_guard lock(s_memLock);
        copy = allocations();
        total = s_nativeUsingSize;
    }
    for (const auto& [address, allocation] : copy)
        VYN_LOGI(LOGIC, "addr: [%p] size: %zu, Source File: %s, Line Num:%d", address, allocation.size, allocation.file,
                 allocation.line);
    VYN_LOGI(LOGIC, "native allocations: %zu, total: %llu", copy.size(), static_cast<unsigned long long>(total));
}

void* VYNMemTrace::Native::malloc(size_t size, const char* file, int line) {
    return isSizeValid(size) ? traced(::malloc(size), size, file, line) : nullptr;
}

void* VYNMemTrace::Native::posix_memalign(size_t alignment, size_t size, const char* file, int line) {
    if (!isSizeValid(size)) return nullptr;
    void* block = nullptr;
    if (::posix_memalign(&block, alignment, size) != 0) block = nullptr;
    return traced(block, size, file, line);
}

void VYNMemTrace::Native::free(void* block, const char* file, int line) {
    if (!block) return;
    nativeMemDec(mapDelete(block, file, line));
    ::free(block);
}
