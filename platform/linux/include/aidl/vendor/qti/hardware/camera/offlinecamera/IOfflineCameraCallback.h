/*
 * Declares the calls by which the service reaches its client: to pass on messages and results, to
 * ask for stream buffers and to give them back.
 */
#pragma once

#include <aidl/android/hardware/camera/device/BufferRequestStatus.h>
#include <aidl/android/hardware/camera/device/NotifyMsg.h>
#include <aidl/vendor/qti/hardware/camera/offlinecamera/OfflineBufferRequest.h>
#include <aidl/vendor/qti/hardware/camera/offlinecamera/OfflineCaptureResult.h>
#include <aidl/vendor/qti/hardware/camera/offlinecamera/OfflineStreamBufferRet.h>
#include <android/binder_interface_utils.h>

#include <vector>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

// What the service calls, on threads of its own.
class IOfflineCameraCallback : public ndk::ICInterface {
public:
    virtual ndk::ScopedAStatus notify(
        const std::vector<::aidl::android::hardware::camera::device::NotifyMsg>& messages) = 0;
    virtual ndk::ScopedAStatus processCaptureResult(const std::vector<OfflineCaptureResult>& results) = 0;
    // Two outcomes come back: the returned status tells of the call itself, *status of the
    // request. Each entry of *out then holds either buffers or the reason why its stream has none.
    virtual ndk::ScopedAStatus requestStreamBuffers(
        const std::vector<OfflineBufferRequest>& requests, std::vector<OfflineStreamBufferRet>* out,
        ::aidl::android::hardware::camera::device::BufferRequestStatus* status) = 0;
    // The buffers are const and their descriptors can't be copied, so an implementation that needs
    // one after the call must duplicate it.
    virtual ndk::ScopedAStatus returnStreamBuffers(
        const std::vector<::aidl::android::hardware::camera::device::StreamBuffer>& buffers) = 0;
};

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
