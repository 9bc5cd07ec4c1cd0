/*
 * Groups buffers with the metadata that belongs to them; requests use it for their inputs, results
 * for both sides. The buffers own descriptors, so it can be moved but not copied.
 */
#pragma once

#include <aidl/android/hardware/camera/device/CameraMetadata.h>
#include <aidl/android/hardware/camera/device/StreamBuffer.h>

#include <cstdint>
#include <vector>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

struct OfflineFrameInfo {
    std::vector<::aidl::android::hardware::camera::device::StreamBuffer> buffers;
    int32_t numPartialMetadata = 0;  // of results: 0 without metadata
    ::aidl::android::hardware::camera::device::CameraMetadata metadata;
};

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
