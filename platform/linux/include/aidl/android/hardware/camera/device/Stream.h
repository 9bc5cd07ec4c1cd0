#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace aidl::android::hardware::camera::device {

// Images of one kind that go to a camera (type 1) or come from it (0).
struct Stream {
    int32_t id = 0;
    int32_t streamType = 0;
    int32_t width = 0, height = 0;
    int32_t format = 0;
    int64_t usage = 0;
    int32_t dataSpace = 0;
    int32_t rotation = 0;  // quarter turns
    std::string physicalCameraId;
    int32_t bufferSize = 0;  // of encoded images, in bytes
    int32_t groupId = 0;
    std::vector<int32_t> sensorPixelModesUsed;
    int64_t dynamicRangeProfile = 0;
    int64_t useCase = 0;
    int32_t colorSpace = 0;

    std::string toString() const;
};

}  // namespace aidl::android::hardware::camera::device
