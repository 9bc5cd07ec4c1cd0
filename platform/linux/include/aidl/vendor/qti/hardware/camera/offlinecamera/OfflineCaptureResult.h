/*
 * Reports on one frame, found by its number, with the output and the input side kept in separate
 * records.
 */
#pragma once

#include <aidl/vendor/qti/hardware/camera/offlinecamera/OfflineFrameInfo.h>

#include <cstdint>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

struct OfflineCaptureResult {
    int32_t frameNumber = 0;
    OfflineFrameInfo outputFrameInfo, inputFrameInfo;
};

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
