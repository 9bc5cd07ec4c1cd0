#pragma once

#include <pictral/VynBuffer.h>

#include <aidl/vendor/qti/hardware/camera/offlinecamera/BnOfflineCameraCallback.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

namespace vendor::qti::hardware::camera::offlinecamera::implementation {

class OfflineCameraClient;

// What the service calls. It keeps the object as long as it likes, so the client detaches itself when its session ends.
class OfflineCameraCallBacks : public aidl::vendor::qti::hardware::camera::offlinecamera::BnOfflineCameraCallback {
public:
    explicit OfflineCameraCallBacks(OfflineCameraClient* client);
    ~OfflineCameraCallBacks() override;
    void detach();  // waits for a result that is being handed over; the client's m_lock must be free
    // The client gave a request up. A picture that comes until then still shows that the service is fast enough.
    void acceptLatePictures(std::chrono::steady_clock::time_point end) { m_lateEnd = end; }

    ndk::ScopedAStatus notify(const std::vector<aidl::android::hardware::camera::device::NotifyMsg>& messages) override;
    ndk::ScopedAStatus processCaptureResult(
        const std::vector<aidl::vendor::qti::hardware::camera::offlinecamera::OfflineCaptureResult>& results) override;
    ndk::ScopedAStatus requestStreamBuffers(
        const std::vector<aidl::vendor::qti::hardware::camera::offlinecamera::OfflineBufferRequest>& requests,
        std::vector<aidl::vendor::qti::hardware::camera::offlinecamera::OfflineStreamBufferRet>* out,
        aidl::android::hardware::camera::device::BufferRequestStatus* status) override;
    ndk::ScopedAStatus returnStreamBuffers(
        const std::vector<aidl::android::hardware::camera::device::StreamBuffer>& buffers) override;

private:
    using OfflineStreamBufferRet = aidl::vendor::qti::hardware::camera::offlinecamera::OfflineStreamBufferRet;
    using OfflineBufferRequest = aidl::vendor::qti::hardware::camera::offlinecamera::OfflineBufferRequest;
    bool makeBuffersLocked(const OfflineBufferRequest& request, OfflineStreamBufferRet& answer);

    std::mutex m_clientLock;  // over the pointer, and held while the client takes results
    OfflineCameraClient* m_client;
    std::atomic<std::chrono::steady_clock::time_point> m_lateEnd{};
    std::mutex m_bufferLock;                                 // over the two below; taken alone
    std::map<uint64_t, android::BufferRef> m_streamBuffers;  // those that the service has of us
    uint64_t m_nextBufferId = 1;
};

}  // namespace vendor::qti::hardware::camera::offlinecamera::implementation
