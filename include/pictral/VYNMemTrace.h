#pragma once

#include <pictral/Export.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <utility>

struct AHardwareBuffer;

// The allocation tracer that every owner of large memory and of hardware buffers reports to. While its switch is off
// nothing is recorded and the record functions cost one load; allocations and releases happen all the same.
class PICTRAL_API VYNMemTrace {
public:
    static std::atomic<bool> s_dumpEnable;  // the tracing switch
    static std::mutex s_memLock;            // over the native table and total
    static uint64_t s_nativeUsingSize;      // traced native bytes in use

    static void memTraceInit();  // sets the switch from its debug property
    // Both give the recorded size, 0 while the switch is off or for an unknown address.
    static size_t mapInsert(void* address, size_t size, const char* file, int line);
    static size_t mapDelete(void* address, const char* file, int line);
    static void nativeMemAdd(size_t size);
    static void nativeMemDec(size_t size);
    static void mapPrint(int kind);     // 0 native allocations, 1 hardware buffers; with totals
    static uint64_t getTotalRefSize();  // bytes of traced hardware buffers

    // Traced blocks. They are plain malloc blocks: free also takes blocks that were never recorded, and null.
    struct PICTRAL_API Native {
        static void* malloc(size_t size, const char* file, int line);
        static void* posix_memalign(size_t alignment, size_t size, const char* file, int line);
        static void free(void* block, const char* file, int line);
    };

    // Traced hardware buffers, one layer each. allocate leaves *out alone on failure; release ignores null.
    struct PICTRAL_API HardwareBuff {
        static int allocate(uint32_t width, uint32_t height, uint32_t format, void** out, uint64_t usage,
                            const char* file, int line);
        static int allocate(uint32_t width, uint32_t height, uint32_t format, void** out, uint64_t usage,
                            const std::string& name, const char* file, int line);
        static void acquire(void* buffer, const char* file, int line);
        static void release(void* buffer, const char* file, int line);
        static void print();  // one line for each traced buffer

        static int allocate(uint32_t width, uint32_t height, uint32_t format, AHardwareBuffer** out, uint64_t usage,
                            const char* file, int line) {
            return allocate(width, height, format, reinterpret_cast<void**>(out), usage, file, line);
        }
        static int allocate(uint32_t width, uint32_t height, uint32_t format, AHardwareBuffer** out, uint64_t usage,
                            const std::string& name, const char* file, int line) {
            return allocate(width, height, format, reinterpret_cast<void**>(out), usage, name, file, line);
        }
    };
};

// Traced blocks and buffers with the caller's place filled in.
#define VYN_MALLOC(size) VYNMemTrace::Native::malloc(size, __FILE_NAME__, __LINE__)
#define VYN_FREE(block) VYNMemTrace::Native::free(block, __FILE_NAME__, __LINE__)
#define VYN_BUFFER_ACQUIRE(buffer) VYNMemTrace::HardwareBuff::acquire(buffer, __FILE_NAME__, __LINE__)
#define VYN_BUFFER_RELEASE(buffer) VYNMemTrace::HardwareBuff::release(buffer, __FILE_NAME__, __LINE__)

template <class T, class... A>
T* vynNewTraced(const char* file, int line, A&&... args) {
    T* object = new T(std::forward<A>(args)...);
    VYNMemTrace::nativeMemAdd(VYNMemTrace::mapInsert(object, sizeof(T), file, line));
    return object;
}

// The pointer must hold the address that was recorded, which a pointer to a base only does when the object begins with
// that base.
template <class T>
void vynDeleteTraced(T*& object, const char* file, int line) {
    if (!object) return;
    VYNMemTrace::nativeMemDec(VYNMemTrace::mapDelete(object, file, line));
    T* gone = object;
    object = nullptr;
    delete gone;
}

// Traced objects: VYN_NEW(Type, arguments...), VYN_DELETE(pointer), which also nulls the pointer.
#define VYN_NEW(Type, ...) vynNewTraced<Type>(__FILE_NAME__, __LINE__ __VA_OPT__(, ) __VA_ARGS__)
#define VYN_DELETE(pointer) vynDeleteTraced(pointer, __FILE_NAME__, __LINE__)
