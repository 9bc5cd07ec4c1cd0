#pragma once

#include <cstdint>
#include <vector>

namespace aidl::android::hardware::camera::device {

struct CameraMetadata {
    std::vector<uint8_t> metadata;  // one whole block, or none
};

}  // namespace aidl::android::hardware::camera::device
