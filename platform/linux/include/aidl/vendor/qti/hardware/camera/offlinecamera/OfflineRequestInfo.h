/*
 * Describes one piece of work under one frame number: the inputs, each with metadata of its own,
 * and the buffers for the output.
 */
#pragma once

#include <aidl/vendor/qti/hardware/camera/offlinecamera/OfflineFrameInfo.h>

#include <cstdint>
#include <vector>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

struct OfflineRequestInfo {
    int32_t frameNumber = 0;
    std::vector<OfflineFrameInfo> inputFrameInfos;
    std::vector<::aidl::android::hardware::camera::device::StreamBuffer> outputBuffers;
};

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
