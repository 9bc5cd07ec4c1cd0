#pragma once

// How a frame was exposed, from its metadata.

#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>
#include <optional>

namespace android {

// The two exposures of a sensor that takes them together, under "com.kelmar.DolExposureInfo". Times in ns.
struct DolExposureInfo {
    float sensorGain, middleSensorGain, shortSensorGain;
    float ispGain, middleIspGain, shortIspGain;
    uint64_t exposureTime, middleExposureTime, shortExposureTime;

    float ratio() const;  // of the long exposure to the short one; 1 when one of them is not known
};
static_assert(sizeof(DolExposureInfo) == 48 && offsetof(DolExposureInfo, exposureTime) == 24);

struct FrameTags {
    const camera_metadata* metadata;
    const VYNVendorTagMap& tags;

    std::optional<float> sensorGain() const;
    std::optional<float> ispGain() const;
    std::optional<int> luxIndex() const;
    float evZeroGain() const;            // 1 when the tag is missing, as is the next one
    float drcGain(int faceCount) const;  // frames with faces are made brighter
    std::optional<DolExposureInfo> dolExposure() const;
};

}  // namespace android
using android::DolExposureInfo;
using android::FrameTags;
