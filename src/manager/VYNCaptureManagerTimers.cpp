// The timers that give algorithms up when no capture has needed them for a while, and the queue of deferred teardowns.

#include "manager/VYNCaptureManager.h"

#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"

#include <pictral/VYNCaptureModeManager.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace android {

namespace {

// A pause for dumps must not make algorithms go away.
bool skipsTimers() {
    const int enableDumpFlag = vynDumpFlag();
    if (enableDumpFlag != 0) VYN_LOGI(ALGO_DUMP, "enableDumpFlag = %d, skip vynTimerCreate", enableDumpFlag);
    return enableDumpFlag != 0;
}

}  // namespace

void VYNCaptureManager::vynTimerCreate(int type, void (*expiry)(sigval), int seconds, void* data) {
    if (skipsTimers() || type < 0 || type >= static_cast<int>(std::size(m_timers))) return;
    const std::lock_guard lock(m_timerMutex);
    auto& timer = m_timers[type];
    timer = std::make_unique<VYNPosixTimer>();
    sigval value{};
    value.sival_ptr = data;
    if (timer->create(expiry, value) != 0) {
        timer.reset();
        VYN_LOGE(LOGIC, "timer_create faild, type: %d", type);
        return;
    }
    if (const int wanted = vynGetDebugPropInt("vendor.kelmar.debug.uninit.delay.time"); wanted != 0) {
        seconds = wanted;
    } else if (seconds < 0) {
        VYN_LOGE(LOGIC, "timer_create success, but timeOut is negative number: %d", seconds);
        seconds = 0;
    }
    const int ret = timer->arm(seconds);
    VYN_LOGI(LOGIC, "timer create ret: %d, type: %d, timeOut: %ds", ret, type, seconds);
}

void VYNCaptureManager::vynTimerReset(int type, int seconds, bool) {
    const std::lock_guard lock(m_timerMutex);
    const auto& timer = m_timers[type];
    if (!timer) {
        VYN_LOGE(LOGIC, "timer %d is deleted", type);
        return;
    }
    const int ret = timer->arm(seconds);
    VYN_LOGI(LOGIC, "timer reset result: %d, type: %d, timeout: %ds", ret, type, seconds);
}

void VYNCaptureManager::vynTimerDelete(int type) {
    if (skipsTimers()) return;
    const std::lock_guard lock(m_timerMutex);
    auto& timer = m_timers[type];
    if (!timer) return;
    const int ret = timer->destroy(false);
    timer.reset();
    VYN_LOGI(LOGIC, "delete timer ret: %d, type: %d", ret, type);
}

void VYNCaptureManager::setTimerSkipMode() {
    m_timerSkipModes.clear();
    const void* values = nullptr;
    size_t count = 0;
    if (!VYNJsonParser::getJsonMetadata("com.kelmar.vyn.preinitMode", &values, &count, "")) return;
    const auto* modes = static_cast<const int32_t*>(values);
    for (size_t i = 0; i < count; ++i) m_timerSkipModes.push_back(static_cast<VYNCapMode>(modes[i]));
}

bool VYNCaptureManager::isTimerSkipMode(VYNCapMode mode) {
    return std::find(m_timerSkipModes.begin(), m_timerSkipModes.end(), mode) != m_timerSkipModes.end();
}

// ---- expiries, each on a thread of its own

// The second form of sendCmd leaves a refused record with its owner.
int VYNCaptureManager::postTimerCommand(VYNCmdType type, PictralData* record) {
    return m_cmdThread.sendCmd(type, record, false, 0, false, VYN_STREAM_CAPTURE);
}

void VYNCaptureManager::onUninitTimeOut(sigval) {
    const std::shared_lock alive(sPmeMutex);
    if (!gPme) return;
    const std::lock_guard lock(gPme->m_cacheMutex);
    VYN_LOGI(LOGIC, "timer end callback to sendCmd VYN_UNINIT_TIMEOUT");
    gPme->postTimerCommand(VYN_UNINIT_TIMEOUT, gProcData);
}

void VYNCaptureManager::onDeferUnitTimeOut(sigval) {
    const std::shared_lock alive(sPmeMutex);
    if (gPme) gPme->postDeferredDeinit();
}

void VYNCaptureManager::postDeferredDeinit() {
    VYN_LOGI(ALGO_LAO, "onDeferUnitTimeOut E");
    const std::lock_guard expiry(m_deferDeinitMutex);
    semWaitZero(m_deferDeinitSem);  // the worker has handled the last one
    PictralData* record = popDeinitParams();
    if (!record) {
        VYN_LOGE(LOGIC, "timer don't have procParams");
        return;
    }
    VYN_LOGI(LOGIC, "onDeferUnitTimeOut pProcData %p", record);
    // Whoever asked for the teardown learns from his emptied list that it is under way. Until then he may count on the
    // algorithms, so no capture may be in progress.
    auto* list = getAddress<KV>(*record, "defer_deinit_info_ptr");
    auto* mutex = getAddress<std::mutex>(*record, "defer_deinit_info_mtx");
    if (list && mutex) {
        const std::lock_guard lock(*mutex);
        if (m_capModeMgr->hasCaptures()) return vynTimerReset(kDeinitTimer, m_algoUninitDelayTime, false);
        list->clear();
        record->pParamsHolder->remove("defer_deinit_info_ptr");
    }
    {
        const std::lock_guard lock(m_cacheMutex);
        VYN_LOGE(LOGIC, "timer end callback to sendCmd VYN_UNINIT params %p", record);
        semPost(m_deferDeinitSem);
        if (postTimerCommand(VYN_UNINIT, record) != 0) semAddRef(m_deferDeinitSem, 0);
        vynTimerReset(kDeinitTimer, m_algoUninitDelayTime, false);
    }
    VYN_LOGI(ALGO_LAO, "onDeferUnitTimeOut X");
}

// ---- the queue of deferred teardowns

// An old timer may have run out, and perhaps no capture comes that would arm it.
void VYNCaptureManager::startDeinitTimer() {
    bool exists;
    {
        const std::lock_guard lock(m_timerMutex);
        exists = m_timers[kDeinitTimer] != nullptr;
    }
    if (exists) return vynTimerReset(kDeinitTimer, m_algoUninitDelayTime, false);
    VYN_LOGI(LOGIC, "vynTimerCreate onDeferUnitTimeOut");
    vynTimerCreate(kDeinitTimer, onDeferUnitTimeOut, m_algoUninitDelayTime, nullptr);
}

void VYNCaptureManager::pushDeinitParams(PictralData* data) {
    const std::lock_guard lock(m_deinitParamsMutex);
    m_deinitParamsQueue.push_back(data);
}

PictralData* VYNCaptureManager::popDeinitParams() {
    const std::lock_guard lock(m_deinitParamsMutex);
    return m_deinitParamsQueue.empty() ? nullptr : m_deinitParamsQueue.front();
}

void VYNCaptureManager::removeFrontDeinitParams() {
    const std::lock_guard lock(m_deinitParamsMutex);
    if (!m_deinitParamsQueue.empty()) m_deinitParamsQueue.pop_front();
}

// The end of the manager does not wait for their time.
void VYNCaptureManager::runQueuedDeinits() {
    for (PictralData* queued : std::exchange(m_deinitParamsQueue, {})) {
        const RecordPtr record(queued);
        if (!record->capModeDeinitDone) m_capModeMgr->doDeinit(record.get());
    }
}

void VYNCaptureManager::removeDeinitParams(PictralData* data) {
    const std::lock_guard lock(m_deinitParamsMutex);
    m_deinitParamsQueue.remove(data);
}

bool VYNCaptureManager::isQueuedDeinit(const PictralData* data) {
    const std::lock_guard lock(m_deinitParamsMutex);
    return std::find(m_deinitParamsQueue.begin(), m_deinitParamsQueue.end(), data) != m_deinitParamsQueue.end();
}

}  // namespace android
