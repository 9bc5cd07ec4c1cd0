#pragma once

#include <cstdint>

struct AHardwareBuffer;

struct ARect {
    int32_t left, top, right, bottom;
};

enum AHardwareBuffer_UsageFlags : uint64_t {
    AHARDWAREBUFFER_USAGE_CPU_READ_RARELY = 0x2,
    AHARDWAREBUFFER_USAGE_CPU_READ_OFTEN = 0x3,
    AHARDWAREBUFFER_USAGE_CPU_WRITE_RARELY = 0x20,
    AHARDWAREBUFFER_USAGE_CPU_WRITE_OFTEN = 0x30,
    AHARDWAREBUFFER_USAGE_GPU_SAMPLED_IMAGE = 0x100,
};

struct AHardwareBuffer_Desc {
    uint32_t width, height;  // a BLOB's bytes, and 1
    uint32_t layers;
    uint32_t format;
    uint64_t usage;
    uint32_t stride;  // in pixels; told by describe, ignored by allocate
    uint32_t rfu0;
    uint64_t rfu1;
};

struct AHardwareBuffer_Plane {
    void* data;
    uint32_t pixelStride, rowStride;  // in bytes
};

struct AHardwareBuffer_Planes {
    uint32_t planeCount;
    AHardwareBuffer_Plane planes[4];
};

// Results are 0 or a negative errno value; a failure leaves *out as it was.
extern "C" {

int AHardwareBuffer_allocate(const AHardwareBuffer_Desc* desc, AHardwareBuffer** out);
void AHardwareBuffer_acquire(AHardwareBuffer* buffer);
void AHardwareBuffer_release(AHardwareBuffer* buffer);
void AHardwareBuffer_describe(const AHardwareBuffer* buffer, AHardwareBuffer_Desc* out);
int AHardwareBuffer_getId(const AHardwareBuffer* buffer, uint64_t* out);

// Locks may overlap. The addresses are the same at every lock and good until the last release.
int AHardwareBuffer_lock(AHardwareBuffer* buffer, uint64_t usage, int32_t fence, const ARect* rect, void** out);
int AHardwareBuffer_lockPlanes(AHardwareBuffer* buffer, uint64_t usage, int32_t fence, const ARect* rect,
                               AHardwareBuffer_Planes* out);
int AHardwareBuffer_unlock(AHardwareBuffer* buffer, int32_t* fence);

}  // extern "C"
