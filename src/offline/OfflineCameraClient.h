#pragma once

#include "offline/OfflineCameraCallBacks.h"

#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

#include <aidl/vendor/qti/hardware/camera/offlinecamera/IOfflineCameraService.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace vendor::qti::hardware::camera::offlinecamera::implementation {

enum ClientOpMode : int32_t {
    OFFLINEBAYER2YUV = 0,
    OFFLINEYUV2JPEG = 1,
    OFFLINEYUV2YUV = 2,
    OFFLINEHWMF = 3,
    OFFLINEQLL = 4,
    OFFLINERAW2RAW = 5,
    OFFLINERAW2JPEG = 6,
    OFFLINEBAYER2YUVHDR = 0x8008,  // two inputs for each output
};

// What a session is configured for. For JPEGs outputWidth is the size of their buffer.
struct ConfigureInfo {
    int32_t inputWidth = 0, inputHeight = 0, inputFormat = 0;
    int32_t outputWidth = 0, outputHeight = 0, outputFormat = 0;
    int32_t rotation = 0;  // degrees
    int32_t cameraId = 0;
    int32_t dataSpace = 0;

    bool operator==(const ConfigureInfo&) const = default;
};

// The offline camera's client for one kind of step. Its owner uses it from one thread at a time: configure where
// needed, prepare requests, send them, wait. Results come on threads of the service meanwhile.
//
// Requests borrow buffers and metadata only while they are prepared. After a wait nothing is in flight any more:
// what the service still sends is dropped, and what it still writes goes into memory that nobody reads.
class OfflineCameraClient {
public:
    using Service = aidl::vendor::qti::hardware::camera::offlinecamera::IOfflineCameraService;
    // Takes over a result that nobody waited for, on a thread of the service and without a lock.
    using ResultCallback = void (*)(void** dstAddr, void* context, int value0, int value1, int frameNumber);

    OfflineCameraClient(ClientOpMode mode, bool isQuickJpeg, ResultCallback callback = nullptr);
    ~OfflineCameraClient();
    OfflineCameraClient(const OfflineCameraClient&) = delete;
    OfflineCameraClient& operator=(const OfflineCameraClient&) = delete;

    // ---- the service, which all clients share. A client's session ends with the connection that it was opened in.

    static void setService(std::shared_ptr<Service> service);
    static std::shared_ptr<Service> service();
    static std::vector<int32_t> getSupportedOpModes();  // ClientOpMode; none without a service
    static std::atomic<bool> g_serviceDied;
    static constexpr std::chrono::seconds kPatience{20};
    static std::atomic<std::chrono::seconds> sPatience;  // less after a long wait, until the service finishes a step

    // ---- lifecycle and streams: 0 or -1

    int registerClient();
    void unRegisterClient();
    bool isRegistered() const;  // in the connection that there is now
    int openOfflineSession();
    int closeOfflineSession();
    bool needReConfigure(const ConfigureInfo& info) const;
    int configureOfflineStreams(const ConfigureInfo& info, const camera_metadata* settings);

    // ---- requests: 0 or -1. The slot is the input slot whose metadata the result replaces.

    int initOfflineRequest(const camera_metadata* metadata, AHardwareBuffer* input, AHardwareBuffer* output,
                           int slot = -1);
    int initOfflineRequestByB2YHDR(const camera_metadata* metadata, const std::vector<AHardwareBuffer*>& inputs,
                                   AHardwareBuffer* output, int slot);
    int initOfflineMMFRequest(const camera_metadata* metadata, const std::vector<AHardwareBuffer*>& inputs,
                              AHardwareBuffer* output);
    int processOfflineRequest();                // all in one call
    int processOfflineRequestSeparatelyAidl();  // a call for each
    // Without wait the result goes to the callback, and until then the client owns `context`, the output buffer.
    int processOfflineRequest(bool wait, void** dstAddr, void* context, int value0, int value1);
    uint64_t getReqId() const { return m_reqId; }

    // ---- waits, for everything that was sent, 20 seconds at most; 4 after a wait of more than 7 by anybody, 2 after
    // one in vain, until the service gives somebody a picture sooner. -1 when a request failed or wasn't answered.

    // The tone curve of the result goes into `destination`. Both may be null.
    int waitCaptureResultCompleted(PictralData* work, camera_metadata* destination);
    // The metadata of each result goes to its slot.
    int waitCaptureResultCompletedSeparatelyAidl(PictralData* work);

    // ---- for the callback object

    const char* name() const { return m_clientName.c_str(); }
    void processOfflineResult(
        const std::vector<aidl::vendor::qti::hardware::camera::offlinecamera::OfflineCaptureResult>& results);

private:
    using FrameInfo = aidl::vendor::qti::hardware::camera::offlinecamera::OfflineFrameInfo;
    using RequestInfo = aidl::vendor::qti::hardware::camera::offlinecamera::OfflineRequestInfo;
    using Stream = aidl::android::hardware::camera::device::Stream;
    using StreamBuffer = aidl::android::hardware::camera::device::StreamBuffer;
    using BufferIds = std::set<std::pair<int32_t, int64_t>>;  // stream and buffer

    struct PreparedRequest {
        RequestInfo info;
        int slot = -1;
    };

    enum State { SENT, HANDING_OVER, DONE, FAILED };
    // A request from its sending to the end of the next wait.
    struct InflightRequest {
        BufferIds awaited, returned;
        int slot = -1;
        void** dstAddr = nullptr;
        android::BufferRef context;  // the output until the callback takes it over
        int value0 = 0, value1 = 0;
        bool hasMetadata = false;
        android::MetaRef metadata;
        bool isDamaged = false;  // a buffer came back with an error
        State state = SENT;
    };
    using InflightRequests = std::map<int32_t, InflightRequest>;  // by frame number

    void addStream(int id, bool isInput, const ConfigureInfo& info);
    void configureStreams(const ConfigureInfo& info);
    StreamBuffer bufferOf(size_t stream, uint64_t id, AHardwareBuffer* buffer) const;
    void prepare(std::vector<FrameInfo> inputs, StreamBuffer output, int slot);
    InflightRequest* sendLocked(std::vector<PreparedRequest> requests);
    bool isConnected() const;
    void noteResultLocked(InflightRequest& request, const FrameInfo& info);
    void finish(std::unique_lock<std::mutex>& lock, int frameNumber, InflightRequest& request);
    InflightRequests takeInflightRequests();
    static bool areDone(const InflightRequests& requests);
    bool keepsMetadata() const;

    const int32_t m_clientId;
    const std::string m_clientName;
    const ClientOpMode m_opMode;
    const ResultCallback m_resultCallback;
    std::shared_ptr<OfflineCameraCallBacks> m_callback;      // of the session; each has one of its own
    std::shared_ptr<OfflineCameraCallBacks> m_registration;  // null while the client is not registered
    uint32_t m_registeredIn = 0, m_openedIn = 0;             // numbers of connections
    std::shared_ptr<aidl::vendor::qti::hardware::camera::offlinecamera::IOfflineCameraSession> m_session;
    aidl::vendor::qti::hardware::camera::offlinecamera::OfflineSessionConfigureInfo m_sessionConfig;
    ConfigureInfo m_configureInfo;  // all zero: not configured
    std::vector<PreparedRequest> m_requests;
    uint64_t m_reqId = 1;

    std::mutex m_lock;  // over the sent requests; held while one is sent, never over pixels
    std::condition_variable m_resultCond;
    InflightRequests m_inflightRequests;
};

}  // namespace vendor::qti::hardware::camera::offlinecamera::implementation

namespace android {
namespace offline = ::vendor::qti::hardware::camera::offlinecamera::implementation;
}
