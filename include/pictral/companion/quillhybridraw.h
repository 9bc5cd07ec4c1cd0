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

// The camera's movement while a frame was taken, laid out as in the camera's metadata.
struct HrGyro {
    int32_t count, r0;
    int64_t startOfExposure;
    struct Sample {
        int32_t values[3], r0;
        int64_t timestamp;
    } samples[30];
};
struct HrObjects {  // other than faces
    struct Object {
        uint32_t a, type, b, c;
        RectBase rect;
    };
    uint8_t header[8];
    uint8_t count;
    uint8_t header2[7];
    Object objects[10];
};
struct HybridRawMetadataV3 {
    HybridRawFrame frame;
    uint8_t r0[42092];
    HrGyro gyro;
    int64_t rollingShutterSkew;
    int32_t shutterLag;
    float zoomRatio;
    uint8_t r1[8];
    HrObjects objects;
    uint8_t r2[8252];
    int32_t motionDetected;  // -1: not known
    uint8_t r3[1616];
    int32_t flickerMode, burstCaptureType, flickerMagnitudeMax, livePhotoMode;
    uint8_t r4[128];
};
static_assert(sizeof(HrGyro) == 736 && sizeof(HrObjects) == 336 && sizeof(HybridRawMetadataV3) == 53504);
static_assert(offsetof(HybridRawMetadataV3, gyro) == 42392 && offsetof(HybridRawMetadataV3, shutterLag) == 43136 &&
              offsetof(HybridRawMetadataV3, objects) == 43152 &&
              offsetof(HybridRawMetadataV3, motionDetected) == 51740 &&
              offsetof(HybridRawMetadataV3, flickerMode) == 53360);

struct HrPickInputV3 {
    uint32_t count, width, height;
    uint8_t r0[20];
    HybridRawMetadataV3* metadata[34];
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
using android::HrGyro;
using android::HrImageList;
using android::HrImageRef;
using android::HrObjects;
using android::HrPickInputV3;
using android::HrPlane;
using android::HybridRawMetadataV3;
using android::HybridRawPickFrame;
