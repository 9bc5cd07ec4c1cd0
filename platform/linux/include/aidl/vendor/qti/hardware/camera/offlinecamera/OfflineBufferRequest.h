/*
 * Asks for a number of buffers for one stream, which is described in full and not just by its id.
 */
#pragma once

#include <aidl/android/hardware/camera/device/Stream.h>

#include <cstdint>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

struct OfflineBufferRequest {
    ::aidl::android::hardware::camera::device::Stream stream;
    int32_t numBuffersRequested = 0;
};

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
