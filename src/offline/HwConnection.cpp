/*
 * Finds the camera's offline service, keeps the connection to it and holds one client for each
 * kind of step. A step takes its client with hwClient and calls create, which connects when there
 * is no living service and makes the client at its first use. The notice of the service's death
 * only sets g_serviceDied; the next create or hwConnect reacts to it. Connecting is guarded by
 * connectionMutex, each client by its own use mutex, and create has to succeed before the client
 * is touched.
 */
#include "offline/HwClients.h"
#include "offline/HwSteps.h"
#include "offline/QcomHardJpegHelper.h"

#include "base/AutoTimeCalculater.h"
#include "model/VYNGrallocUtils.h"

#include <pictral/VYNCoreLog.h>

#include <android/binder_manager.h>

#include <chrono>
#include <string>
#include <thread>

namespace android {

using offline::OfflineCameraClient;

namespace {

constexpr char kServiceName[] = "vendor.qti.hardware.camera.offlinecamera.IOfflineCameraService/default";
constexpr std::chrono::seconds kPatience{5};
constexpr std::chrono::milliseconds kPause{10};
constexpr int kSlowConnection = 1000;  // ms

// Indexed by HwStep, so the entries have to follow the order of that enum. constinit has them
// ready before any dynamic initialization.
constinit HwClient clients[HW_STEP_COUNT] = {
    {offline::OFFLINEYUV2JPEG},
    {offline::OFFLINEYUV2YUV},
    {offline::OFFLINEBAYER2YUV, QcomHardJpegHelper::b2yProcessResult},
    {offline::OFFLINERAW2RAW},
    {offline::OFFLINEHWMF},
    {offline::OFFLINEBAYER2YUVHDR},
    {offline::OFFLINERAW2JPEG},
    {offline::OFFLINEBAYER2YUV, QcomHardJpegHelper::b2yProcessResult, true},
    {offline::OFFLINEYUV2YUV},
};

constinit std::mutex connectionMutex;  // held while somebody connects
bool isMissed = false;                 // under it: the service didn't come in time, and isn't waited for again

void onServiceDied(void*) { OfflineCameraClient::g_serviceDied = true; }

// A phone without the service is never waited for.
ndk::SpAIBinder findService() {
    if (!AServiceManager_isDeclared(kServiceName)) return {};
    const auto end = std::chrono::steady_clock::now() + kPatience;
    for (;;) {
        ndk::SpAIBinder binder(AServiceManager_checkService(kServiceName));
        if (binder.get()) {
            isMissed = false;
            return binder;
        }
        // After one wait in vain each call makes a single check and gives up at once, instead of
        // spending 5 seconds again. A service that turns up clears isMissed.
        isMissed = isMissed || std::chrono::steady_clock::now() >= end;
        if (isMissed) return {};
        std::this_thread::sleep_for(kPause);
    }
}

void reportGetHalServiceTime(PictralData* data, int ms) {
    if (data && data->pParamsHolder && ms > kSlowConnection) data->pParamsHolder->set("vyn_get_hal_service_time", ms);
}

void connectService(PictralData* data) {
    static AIBinder_DeathRecipient* const recipient = AIBinder_DeathRecipient_new(onServiceDied);
    AutoTimeCalculater timer("getHalService", 0, 0);
    const ndk::SpAIBinder binder = findService();
    OfflineCameraClient::setService(binder.get() ? OfflineCameraClient::Service::fromBinder(binder) : nullptr);
    reportGetHalServiceTime(data, timer.getTimeConsume());
    if (!binder.get()) return;
    // Has to come before linkToDeath: cleared afterwards, the flag could lose a death reported in
    // between.
    OfflineCameraClient::g_serviceDied = false;
    if (AIBinder_linkToDeath(binder.get(), recipient, nullptr) == STATUS_OK) return;
    VYN_LOGE(HW_JPEG, "Fail to link onServiceDied to death");
    // A binder that couldn't be linked sends no notice, so its death is noted here by hand.
    if (!AIBinder_isAlive(binder.get())) onServiceDied(nullptr);
}

}  // namespace

HwClient& hwClient(HwStep step) { return clients[step]; }

int hwConnect(PictralData* data) {
    std::lock_guard lock(connectionMutex);
    // Checked under the lock, so a thread that waited for another's connection finds it and
    // doesn't connect again.
    if (!OfflineCameraClient::service() || OfflineCameraClient::g_serviceDied) connectService(data);
    if (!OfflineCameraClient::service()) {
        VYN_LOGE(HW_JPEG, "m_offlineCameraService is null!");
        return -1;
    }
    if (!VYNGrallocUtils::getInstance().hasMapper()) {
        VYN_LOGE(HW_JPEG, "m_mapper is null!");
        return -1;
    }
    return 0;
}

int HwClient::create(PictralData* data) {
    const bool isLost = OfflineCameraClient::g_serviceDied;
    if ((isLost || !OfflineCameraClient::service()) && hwConnect(data) != 0) {
        if (isLost) VYN_LOGE(HW_JPEG, "service died, re-get offline camera service failed!");
        return -1;
    }
    if (!client) client = VYN_NEW(OfflineCameraClient, mode, isQuickJpeg, takeResult);
    return 0;
}

void HwClient::end() {
    if (!client) return;
    client->closeOfflineSession();
    if (mode == offline::OFFLINERAW2RAW) client->unRegisterClient();
    VYN_DELETE(client);
}

int hwJpegRegisterImpl(void* data) {
    VYN_LOGI(HW_JPEG, "E");
    auto* const record = static_cast<PictralData*>(data);
    // Connects before taking the encoder's lock, so the wait for the service doesn't hold up
    // others who need that client.
    if (hwConnect(record) != 0) return -1;
    HwClient& encoder = hwClient(HW_ENCODE);
    std::lock_guard lock(encoder.use);
    const int result = encoder.create(record);
    VYN_LOGI(HW_JPEG, "X");
    return result;
}

void hwJpegUnregisterImpl() {
    VYN_LOGI(HW_JPEG, "E");
    for (HwClient& step : clients) {
        // These two clients stay as they are; the others are ended one by one, each once its
        // running step lets go of use.
        if (&step == &hwClient(HW_REF_B2Y) || &step == &hwClient(HW_REF_IPE)) continue;
        std::lock_guard lock(step.use);
        step.end();
    }
    VYN_LOGI(HW_JPEG, "X");
}

}  // namespace android
