/*
 * Describes one image buffer of a stream: its handle, its outcome and two fences. The handles own
 * their descriptors, so it can be moved but not copied.
 */
#pragma once

#include <aidl/android/hardware/common/NativeHandle.h>

#include <cstdint>
#include <string>

namespace aidl::android::hardware::camera::device {

enum class BufferStatus : int32_t { OK = 0, ERROR = 1 };

struct StreamBuffer {
    int32_t streamId = 0;
    int64_t bufferId = 0;
    hardware::common::NativeHandle buffer;
    BufferStatus status = BufferStatus::OK;
    hardware::common::NativeHandle acquireFence, releaseFence;

    std::string toString() const;
};

}  // namespace aidl::android::hardware::camera::device
