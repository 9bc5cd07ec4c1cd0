/*
 * Declares one session of offline image work: streams are configured first, then requests are
 * queued, and at last the session is closed. Results don't come back from these calls but through
 * the callback given to openOfflineSession.
 */
#pragma once

#include <aidl/vendor/qti/hardware/camera/offlinecamera/OfflineRequestInfo.h>
#include <aidl/vendor/qti/hardware/camera/offlinecamera/OfflineSessionConfigureInfo.h>
#include <android/binder_interface_utils.h>

#include <cstdint>
#include <vector>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

class IOfflineCameraSession : public ndk::ICInterface {
public:
    virtual ndk::ScopedAStatus configureOfflineStreams(const OfflineSessionConfigureInfo& info) = 0;
    // Returns at once, with the frame number of the last request.
    virtual ndk::ScopedAStatus processOfflineRequest(const std::vector<OfflineRequestInfo>& requests,
                                                     int32_t* frameNumber) = 0;
    // Separate from the object's lifetime: the shared pointer still holds the session object after
    // this call.
    virtual ndk::ScopedAStatus closeOfflineSession() = 0;
};

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
