#pragma once

#include <aidl/vendor/qti/hardware/camera/offlinecamera/IOfflineCameraCallback.h>
#include <aidl/vendor/qti/hardware/camera/offlinecamera/IOfflineCameraSession.h>
#include <android/binder_interface_utils.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace aidl::vendor::qti::hardware::camera::offlinecamera {

// Runs the camera's image hardware on buffers of other processes.
class IOfflineCameraService : public ndk::ICInterface {
public:
    // The service behind a binder. Once that is dead, its calls and those of its sessions fail.
    static std::shared_ptr<IOfflineCameraService> fromBinder(const ndk::SpAIBinder& binder);

    virtual ndk::ScopedAStatus getSupportedOpModes(std::vector<int32_t>* modes) = 0;
    virtual ndk::ScopedAStatus registerClient(int32_t client,
                                              const std::shared_ptr<IOfflineCameraCallback>& callback) = 0;
    virtual ndk::ScopedAStatus unRegisterClient(int32_t client) = 0;
    virtual ndk::ScopedAStatus openOfflineSession(const std::string& name,
                                                  const std::shared_ptr<IOfflineCameraCallback>& callback,
                                                  std::shared_ptr<IOfflineCameraSession>* session) = 0;
};

}  // namespace aidl::vendor::qti::hardware::camera::offlinecamera
