#pragma once

#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>

namespace android {

// The faces of a frame as the camera's metadata carry them, byte for byte, under "com.kelmar.PlatformFaceROIInfoVYN".
struct PlatformFaceROIInfo {
    static constexpr int kFaces = 10;

    uint8_t head[8];
    uint32_t faceCount;
    uint8_t reserved0[480];
    struct Landmarks {
        int32_t x[137], y[137];
    } landmarks[kFaces];
    uint8_t reserved1[16];
    struct ResultROI {
        struct {
            uint32_t left, top, width, height;
        } faceRect;
        uint32_t reserved[2];
    } resultROI[kFaces];
    uint8_t reserved2[32];
    int32_t fdDimensionW, fdDimensionH;  // of the image in which the faces were found
    uint8_t reserved3[160];
    uint32_t orientation;
    uint8_t reserved4[160];
};
static_assert(sizeof(PlatformFaceROIInfo) == 12072 && offsetof(PlatformFaceROIInfo, landmarks) == 492 &&
              offsetof(PlatformFaceROIInfo, resultROI) == 11468 &&
              offsetof(PlatformFaceROIInfo, fdDimensionW) == 11740 &&
              offsetof(PlatformFaceROIInfo, orientation) == 11908);

// The same under "com.kelmar.vyn.capture.HalInputFaceROI", in places of the frame itself.
struct HalInputFaceROI {
    uint8_t head[8];
    uint32_t faceCount;
    uint8_t reserved0[248];
    PlatformFaceROIInfo::ResultROI resultROI[PlatformFaceROIInfo::kFaces];
    uint8_t reserved1[11240];
    int32_t fdDimensionW, fdDimensionH;
    uint8_t reserved2[160];
    uint32_t orientation;
    uint8_t reserved3[40];
    float rollAngles[PlatformFaceROIInfo::kFaces];
    uint8_t reserved4[80];
};
static_assert(sizeof(HalInputFaceROI) == 12072 && offsetof(HalInputFaceROI, resultROI) == 260 &&
              offsetof(HalInputFaceROI, fdDimensionW) == 11740 && offsetof(HalInputFaceROI, orientation) == 11908 &&
              offsetof(HalInputFaceROI, rollAngles) == 11952);

}  // namespace android
using android::HalInputFaceROI;
using android::PlatformFaceROIInfo;
