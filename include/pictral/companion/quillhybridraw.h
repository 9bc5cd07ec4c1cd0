#pragma once

// libquillhybridraw.so chooses the base frame of a hybrid-raw burst.

#include <pictral/companion/quillclarity.h>

#include <cstddef>
#include <cstdint>

namespace android {

struct HrPlane {
    uint32_t width, height, rowStride, scanlines, size;
    int32_t fd;
    void* data;
};
struct HrImageRef {
    uint32_t width, height, planeCount, pixels, bytes, one, r0, format;
    HrPlane plane[4];
    uint64_t r1;
};
struct HrImageList {
    HrImageRef* images;
    uint32_t count;
};
struct HrBufferInfo {
    void* buffer;
    const void* nativeHandle;
    int32_t fd;
    uint8_t r0[68];
};
struct HrPickInputV3 {
    uint32_t count, width, height;
    uint8_t r0[20];
    void* metadata[34];
    int32_t thermalLevel;
    uint8_t r1[204];
    int64_t shutterTimestamp;
    int32_t aiScene;
    uint8_t r2[28];
    HrBufferInfo buffers[24];
    uint8_t r3[5192];
};
static_assert(sizeof(HrImageRef) == 168 && sizeof(HrBufferInfo) == 88 && sizeof(HrPickInputV3) == 7856);
static_assert(offsetof(HrPickInputV3, thermalLevel) == 304 && offsetof(HrPickInputV3, buffers) == 552);

// The order of the functions is part of the interface.
class HybridRawPickFrame {
public:
    virtual ~HybridRawPickFrame() = default;
    virtual int init(void* null) = 0;                                                                // 0: success
    virtual int pick(HrImageList* images, void* null, HrPickInputV3* input, HrPickOutput* out) = 0;  // -1: no choice
    virtual void reserved4() {}
    virtual void reserved5() {}
    virtual void uninit() = 0;
};

}  // namespace android

PICTRAL_COMPANION_API android::HybridRawPickFrame* createHybridRawPickFrame();

using android::HrBufferInfo;
using android::HrImageList;
using android::HrImageRef;
using android::HrPickInputV3;
using android::HrPlane;
using android::HybridRawPickFrame;
