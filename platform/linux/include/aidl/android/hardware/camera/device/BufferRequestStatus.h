/*
 * Tells whether a request for buffers was met whole or failed in part.
 */
#pragma once

#include <cstdint>

namespace aidl::android::hardware::camera::device {

enum class BufferRequestStatus : int32_t { OK = 0, FAILED_PARTIAL = 1 };

}  // namespace aidl::android::hardware::camera::device
