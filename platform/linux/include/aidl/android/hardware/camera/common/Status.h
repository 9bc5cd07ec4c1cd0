/*
 * Numbers the outcomes that a camera call can report: zero is success, each other value a distinct
 * kind of failure.
 */
#pragma once

#include <cstdint>

namespace aidl::android::hardware::camera::common {

enum class Status : int32_t {
    OK = 0,
    ILLEGAL_ARGUMENT = 1,
    CAMERA_IN_USE = 2,
    MAX_CAMERAS_IN_USE = 3,
    OPERATION_NOT_SUPPORTED = 4,
    CAMERA_DISCONNECTED = 5,
    INTERNAL_ERROR = 6,
};

}  // namespace aidl::android::hardware::camera::common
