#pragma once

#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>

namespace android {

// What the camera has found in a frame, byte for byte as its metadata carry it under
// "com.kelmar.vyn.capture.HalInputMultiObjects". Rectangles stand in places of the frame itself.
struct HalInputMultiObjects {
    static constexpr uint32_t kObjects = 10, kFaceType = 4;

    uint8_t head[8];
    uint32_t count;
    uint8_t reserved0[8];
    int32_t faceOrientation;
    uint8_t reserved1[8];
    uint8_t scene[7];
    uint8_t reserved2[5];
    uint32_t types[kObjects];
    struct Object {
        uint32_t values[3];
        VYNRECT rect;
        uint32_t reserved0;
        VYNRECT face;
        uint8_t reserved1[1156];
    } objects[kObjects];
    uint8_t reserved3[4];
};
static_assert(sizeof(HalInputMultiObjects) == 12128 && sizeof(HalInputMultiObjects::Object) == 1204 &&
              offsetof(HalInputMultiObjects, faceOrientation) == 20 && offsetof(HalInputMultiObjects, scene) == 32 &&
              offsetof(HalInputMultiObjects, types) == 44 && offsetof(HalInputMultiObjects, objects) == 84 &&
              offsetof(HalInputMultiObjects::Object, face) == 32);

}  // namespace android
using android::HalInputMultiObjects;
