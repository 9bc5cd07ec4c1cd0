/*
 * Connects one client with the offline camera service: it registers, opens a session and describes
 * the streams to it. The service is shared by all clients and gets a new number each time it is
 * set; a client notes that number when it registers and when it opens a session, and so notices
 * that either belongs to a former service. A session must be open before streams are configured.
 * Callback objects are detached before they are dropped, because the service may keep them longer
 * than the client lives.
 */
#include "offline/OfflineCameraClient.h"

#include "model/VYNGrallocUtils.h"
#include "offline/OfflineConversions.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>
#include <system/graphics.h>
#include <vndk/hardware_buffer.h>

#include <algorithm>
#include <iterator>

namespace vendor::qti::hardware::camera::offlinecamera::implementation {

using aidl::android::hardware::camera::device::Stream;

namespace {

// Ordinary clients use their mode as their id; this one keeps a quick JPEG client apart from an
// ordinary client of the same mode.
constexpr int32_t kQuickJpegId = 1000;
constexpr int32_t kPrivateP010 = 0x7FA30C0A;
constexpr int kUseDefault = 0, kUseStillCapture = 2;

struct Connection {
    std::mutex mutex;  // over both
    std::shared_ptr<OfflineCameraClient::Service> service;
    uint32_t number = 0;  // 0: never connected
};
Connection& connection() {
    static Connection& forEver = *new Connection;  // the service's threads may still call while the process ends
    return forEver;
}

// The service with the number of its connection.
std::pair<std::shared_ptr<OfflineCameraClient::Service>, uint32_t> connected() {
    // Both are read under one lock, so a service never goes with the number of another.
    std::lock_guard lock(connection().mutex);
    return {connection().service, connection().number};
}

constexpr struct {
    ClientOpMode mode;
    const char* suffix;
} kNames[] = {
    {OFFLINEBAYER2YUV, "_B2Y"}, {OFFLINEYUV2JPEG, "_Y2J"}, {OFFLINEYUV2YUV, "_Y2Y"},  {OFFLINEHWMF, "_MMF"},
    {OFFLINEQLL, "_QLL"},       {OFFLINERAW2RAW, "_R2R"},  {OFFLINERAW2JPEG, "_R2J"}, {OFFLINEBAYER2YUVHDR, "_B2YHDR"},
};

std::string clientName(ClientOpMode mode, bool isQuickJpeg) {
    const auto found =
        std::find_if(std::begin(kNames), std::end(kNames), [mode](const auto& name) { return name.mode == mode; });
    // Quick JPEG goes before the mode: OFFLINEYUV2JPEG gives vynClient_Y2J, but
    // vynClient_QuickJpeg if it is quick. A mode that isn't in the table gives the bare name.
    return std::string("vynClient") + (isQuickJpeg ? "_QuickJpeg" : found == std::end(kNames) ? "" : found->suffix);
}

// 270 gives 3; angles that aren't listed, such as 45 or 360, give 0.
int quarterTurns(int degrees) { return degrees == 90 || degrees == 180 || degrees == 270 ? degrees / 90 : 0; }

}  // namespace

std::atomic<bool> OfflineCameraClient::g_serviceDied = false;
std::atomic<std::chrono::seconds> OfflineCameraClient::sPatience = kPatience;

void OfflineCameraClient::setService(std::shared_ptr<Service> service) {
    std::lock_guard lock(connection().mutex);
    // After the swap the parameter holds the former service and outlives the lock, so its last
    // reference isn't dropped while the mutex is held.
    connection().service.swap(service);
    // Counts for a null service as well, so losing the service also outdates what clients have
    // registered and opened.
    ++connection().number;
}

std::shared_ptr<OfflineCameraClient::Service> OfflineCameraClient::service() { return connected().first; }

std::vector<int32_t> OfflineCameraClient::getSupportedOpModes() {
    std::vector<int32_t> modes;
    // Without a service the list is empty; a failed call isn't reported to the caller.
    if (const auto theService = service()) (void)theService->getSupportedOpModes(&modes).isOk();
    return modes;
}

// A session opened under number 3 is lost as soon as the service is set again and the number is 4,
// even if nobody reported a death.
bool OfflineCameraClient::isConnected() const { return !g_serviceDied && m_openedIn == connected().second; }

OfflineCameraClient::OfflineCameraClient(ClientOpMode mode, bool isQuickJpeg, ResultCallback callback)
    : m_clientId(isQuickJpeg ? kQuickJpegId : mode),
      m_clientName(clientName(mode, isQuickJpeg)),
      m_opMode(mode),
      m_resultCallback(callback) {
    // A missing service is only logged, since registering and opening look for it anew.
    if (!service()) VYN_LOGE(HW_JPEG, "getService is NULL for offlinecameraservice");
    if (!android::VYNGrallocUtils::getInstance().hasMapper()) VYN_LOGE(HW_JPEG, "getService is NULL for IMapper");
    VYN_LOGI(HW_JPEG, "[AIDL] OfflineCameraClient constructor called, opMode: %d, client %s", m_opMode, name());
}

OfflineCameraClient::~OfflineCameraClient() {
    // Cuts the way back to this object, which the service could otherwise still call. The service
    // itself is told nothing here; that is the work of unRegisterClient and closeOfflineSession.
    if (m_callback) m_callback->detach();
    if (m_registration) m_registration->detach();
    VYN_LOGI(HW_JPEG, "client %s closed", name());
}

// ---- lifecycle

int OfflineCameraClient::registerClient() {
    // The number comes from the same moment as the service. If the service is replaced during the
    // call, the older number is kept and isRegistered says no.
    const auto [service, number] = connected();
    if (!service) return -1;
    if (m_registration) m_registration->detach();
    m_registration = ndk::SharedRefBase::make<OfflineCameraCallBacks>(this);
    VYN_LOGI(HW_JPEG, "[AIDL] registerClient clientId %d", m_clientId);
    if (const auto status = service->registerClient(m_clientId, m_registration); !status.isOk()) {
        VYN_LOGE(HW_JPEG, "register client fail %s", status.getDescription().c_str());
        m_registration->detach();
        m_registration = nullptr;
        return -1;
    }
    m_registeredIn = number;
    return 0;
}

bool OfflineCameraClient::isRegistered() const { return m_registration && m_registeredIn == connected().second; }

void OfflineCameraClient::unRegisterClient() {
    VYN_TRACE("unRegisterClient");
    // A service that was set later doesn't know this registration, so it isn't asked to end it.
    if (const auto theService = service(); theService && isRegistered())
        (void)theService->unRegisterClient(m_clientId).isOk();
    if (m_registration) m_registration->detach();
    m_registration = nullptr;
    VYN_LOGI(HW_JPEG, "clientId %d unregistered", m_clientId);
}

int OfflineCameraClient::openOfflineSession() {
    VYN_TRACE("openOfflineSession");
    // At most one session is open per client. This also detaches the former callback, so m_lock
    // must not be held here.
    closeOfflineSession();
    const auto [service, number] = connected();
    if (!service) return -1;
    m_openedIn = number;
    // Frame numbers may begin anew: a late result of the former session must not pass for one of this.
    m_callback = ndk::SharedRefBase::make<OfflineCameraCallBacks>(this);
    const auto status = service->openOfflineSession(m_clientName, m_callback, &m_session);
    // A good status without a session is a failure, too. Closing then detaches the callback that
    // was just made.
    if (status.isOk() && m_session) {
        VYN_LOGI(HW_JPEG, "OpenOfflineSession");
        return 0;
    }
    VYN_LOGE(HW_JPEG, "open offline session fail %s", status.getDescription().c_str());
    closeOfflineSession();
    return -1;
}

int OfflineCameraClient::closeOfflineSession() {
    VYN_TRACE("closeOfflineSession");
    // The session is closed before the callback is detached, so results that arrive during the
    // closing still reach the client. May be called without a session.
    if (m_session) {
        (void)m_session->closeOfflineSession().isOk();
        m_session = nullptr;
        VYN_LOGI(HW_JPEG, "client %s session closed", name());
    }
    if (m_callback) m_callback->detach();
    m_callback = nullptr;
    m_configureInfo = {};
    return 0;
}

// ---- streams

bool OfflineCameraClient::needReConfigure(const ConfigureInfo& info) const {
    // One reason is enough: no session, other streams than the present ones, or a service that has
    // changed or died.
    return !m_session || info != m_configureInfo || !isConnected();
}

void OfflineCameraClient::addStream(int id, bool isInput, const ConfigureInfo& info) {
    Stream& stream = m_sessionConfig.streams.emplace_back();
    const int format = isInput ? info.inputFormat : info.outputFormat;
    stream.id = id;
    stream.streamType = static_cast<decltype(stream.streamType)>(isInput ? 1 : 0);
    stream.width = isInput ? info.inputWidth : info.outputWidth;
    stream.height = isInput ? info.inputHeight : info.outputHeight;
    // The private P010 format is known by its own number in the buffers, but the stream is
    // declared with the public one.
    stream.format = static_cast<decltype(stream.format)>(format == kPrivateP010 ? HAL_PIXEL_FORMAT_YCBCR_P010 : format);
    stream.usage = static_cast<decltype(stream.usage)>(AHARDWAREBUFFER_USAGE_CPU_READ_OFTEN);
    stream.dataSpace = static_cast<decltype(stream.dataSpace)>(info.dataSpace);
    stream.rotation = static_cast<decltype(stream.rotation)>(quarterTurns(info.rotation));
    stream.groupId = -1;
    stream.sensorPixelModesUsed = {
        static_cast<decltype(stream.sensorPixelModesUsed)::value_type>(ANDROID_SENSOR_PIXEL_MODE_DEFAULT)};
    stream.dynamicRangeProfile = static_cast<decltype(stream.dynamicRangeProfile)>(
        ANDROID_REQUEST_AVAILABLE_DYNAMIC_RANGE_PROFILES_MAP_STANDARD);
    const bool isMerged = m_opMode == OFFLINEHWMF || m_opMode == OFFLINERAW2RAW;
    // Only the output of a mode that neither merges frames nor yields raw is marked as a still
    // capture.
    stream.useCase = static_cast<decltype(stream.useCase)>(isInput || isMerged ? kUseDefault : kUseStillCapture);
}

void OfflineCameraClient::configureStreams(const ConfigureInfo& info) {
    m_sessionConfig.streams.clear();
    if (m_opMode == OFFLINEQLL) {
        VYN_LOGE(HW_JPEG, "unsupported mode %d", m_opMode);
        return;
    }
    // Inputs come first and the output last, with ids that count up: 0 and 1 as a rule, but inputs
    // 0 and 1 and output 2 for HDR.
    addStream(0, true, info);
    if (m_opMode == OFFLINEBAYER2YUVHDR) addStream(1, true, info);
    addStream(static_cast<int>(m_sessionConfig.streams.size()), false, info);

    // These references are taken only after the last addStream, since a growing vector may move
    // its elements.
    Stream &input = m_sessionConfig.streams.front(), &output = m_sessionConfig.streams.back();
    const bool isJpeg = m_opMode == OFFLINEYUV2JPEG || m_opMode == OFFLINERAW2JPEG;
    if (isJpeg) output.dataSpace = static_cast<decltype(output.dataSpace)>(HAL_DATASPACE_V0_JFIF);
    // For these modes the output width in the info serves as the length of the buffer in bytes.
    if (isJpeg || m_opMode == OFFLINEBAYER2YUVHDR) output.bufferSize = info.outputWidth;
    if (m_opMode != OFFLINEYUV2JPEG) return;
    // The encoder's stream has the size of the picture, not of its buffer: an input of 4000 x 3000
    // and an output width of 18000000 give a stream of 4000 x 3000 with a bufferSize of 18000000,
    // and no rotation on either side.
    output.width = info.inputWidth;
    output.height = info.inputHeight;
    input.rotation = output.rotation = static_cast<decltype(output.rotation)>(0);
}

int OfflineCameraClient::configureOfflineStreams(const ConfigureInfo& info, const camera_metadata* settings) {
    VYN_TRACE("configureOfflineStreams");
    if (!m_session) return -1;
    convertToAidl(settings, &m_sessionConfig.configureSetting);
    m_sessionConfig.cameraId = std::to_string(info.cameraId);
    m_sessionConfig.mode = static_cast<decltype(m_sessionConfig.mode)>(m_opMode);
    if (m_opMode == OFFLINEBAYER2YUVHDR) m_sessionConfig.opModes = OFFLINEBAYER2YUVHDR;
    VYN_LOGI(HW_JPEG, "Configure stream with m_opMode:%d", m_opMode);
    configureStreams(info);
    VYN_LOGD(HW_JPEG, "Configure stream info: %s", m_sessionConfig.toString().c_str());
    if (const auto status = m_session->configureOfflineStreams(m_sessionConfig); !status.isOk()) {
        VYN_LOGE(HW_JPEG, "[%s], FAILED...", status.getDescription().c_str());
        // After a refusal the former streams are forgotten as well, so that needReConfigure
        // doesn't take them for configured.
        m_sessionConfig.streams.clear();
        m_configureInfo = {};
        return -1;
    }
    VYN_LOGI(HW_JPEG, "client %s ConfigureOfflineStreams sucessfully", name());
    // Noted only after success, as needReConfigure compares the next request with it.
    m_configureInfo = info;
    return 0;
}

}  // namespace vendor::qti::hardware::camera::offlinecamera::implementation
