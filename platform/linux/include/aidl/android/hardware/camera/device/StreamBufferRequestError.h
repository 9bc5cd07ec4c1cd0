/*
 * Gives the reason why a stream got no buffers; zero is not among the named values.
 */
#pragma once

#include <cstdint>

namespace aidl::android::hardware::camera::device {

enum class StreamBufferRequestError : int32_t { NO_BUFFER_AVAILABLE = 1, UNKNOWN_ERROR = 4 };

}  // namespace aidl::android::hardware::camera::device
