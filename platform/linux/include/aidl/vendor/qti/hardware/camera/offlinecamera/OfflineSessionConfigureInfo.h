/*
 * Carries what a session is configured with: a camera, its streams, one block of settings and two
 * mode numbers.
 */
#pragma once

#include <aidl/android/hardware/camera/device/CameraMetadata.h>
#include <aidl/android/hardware/camera/device/Stream.h>

#include <cstdint>
#include <string>
#include <vector>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

struct OfflineSessionConfigureInfo {
    std::string cameraId;
    std::vector<::aidl::android::hardware::camera::device::Stream> streams;
    int32_t mode = 0;
    ::aidl::android::hardware::camera::device::CameraMetadata configureSetting;
    // A different field from mode; both are plain int32_t, so mixing them up still compiles.
    int32_t opModes = 0;

    std::string toString() const;
};

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
