// What an initialisation sets up, and how its algorithms are given up again.

#include "manager/VYNCaptureManager.h"

#include "base/VYNPlatformClients.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "model/ExposureFunctions.h"
#include "model/Names.h"
#include "model/VYNBufferPool.h"
#include "reference/process/VYNRefFrameProcessor.h"

#include <pictral/AlgoUnitStatusMgr.h>
#include <pictral/VYNCaptureModeManager.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <utility>

namespace android {

namespace {

void prepareDumps(const std::string& package, bool fromCameraExtension) {
    VYNDump::setDumpPath(dumpFolder(package, fromCameraExtension));
    if (VYNDump::createDumpDirectory("") != 0) VYN_LOGI(LOGIC, "failed to create VYN dump directory");
}

}  // namespace

// ---- initialisation

void VYNCaptureManager::init(const init_info& info) {
    VYN_LOGI(LOGIC, "VYN Log Init Success!");
    VYN_TRACE("VYNCaptureManager::init");
    if (mInitItfLogInfoFunc) mInitItfLogInfoFunc();

    RecordPtr record = makeRecord(&m_vendorTagMap);
    VYNParamsHolder& params = *record->pParamsHolder;
    params.set("is_vyn_parallel_mode", "1");
    takeParams(*record, info.params);
    const bool forDeferJob = params.get("init_for_defer_job", 0) != 0;
    const std::string mode = params.get("capture_mode");
    record->capMode = getVYNCapMode(mode, record->cameraId);
    const Settings settings{record->capMode, params.get("capture_process_disable_algo_list"),
                            params.get("is_from_camera_extension", false)};
    keepSettings(settings, forDeferJob);
    if (settings.fromCameraExtension) params.set("is_from_main_menu_app", "1");

    VYNZmu::getInstance().setZMUPkgName(params.get("package_name"));
    if (!forDeferJob) prepareDumps(params.get("package_name"), settings.fromCameraExtension);
    keepCameraData(info, record->logicCameraId);
    getEvStep(getMetadataByLogicCameraId(record->logicCameraId));  // for all exposures that follow
    describeCamera(*record, record->logicMetadata[0], -1);
    VYN_LOGI(LOGIC,
             "app set init mode: %d, modeName: %s, logic cameraId: %d, staticMetadata: %p, initInfo.staticMetadata: "
             "%p, params: %s",
             record->capMode, mode.c_str(), record->logicCameraId, record->staticMetadata, info.staticMetadata,
             params.toString().c_str());

    std::vector<std::string> names = splitNames(params.get("capture_algo_list"));
    if (settings.fromCameraExtension) overrideDecisionAlgos(names, true);
    const std::string algos = takeAlgos(*record, names, settings.disabledAlgos, [](int index, AlgoType type, int) {
        return formatText(" [%2d]: %2d : %s", index, type, algoTypeToString(type).c_str());
    });
    VYN_LOGI(LOGIC, "found algo, size: %zu  list:%s", names.size(), algos.c_str());

    const int dumpFlag = vynGetDebugPropInt("vendor.kelmar.preview.decision.dump");
    VYN_LOGI(LOGIC, "dumpFlag: %d", dumpFlag);
    if (dumpFlag == 1 && !forDeferJob) VYNDump::dumpInitParam(record.get(), record->capMode);

    if (!forDeferJob) replaceClient(record.get());
    m_cmdThread.sendCmd(VYN_INIT, record.release(), false, VYN_STREAM_CAPTURE);
    ++m_initFlag;
    if (m_dataCallback) {
        VYN_LOGI(ALGO_INTERFACE, "algoInterface init done");
        m_dataCallback(CALLBACK_MSG_ALGO_INIT_DONE, {}, nullptr, {});
    }
    VYN_LOGI(LOGIC, "m_cmdThread.sendCmd VYN_INIT");
}

void VYNCaptureManager::keepSettings(const Settings& settings, bool forDeferJob) {
    if (forDeferJob) {
        const std::lock_guard lock(m_stateMutex);
        m_deferJobSettings = settings;
        return;
    }
    {
        const std::lock_guard lock(m_cacheMutex);
        m_needCache = 0;
    }
    {
        const std::lock_guard lock(m_memMutex);
        m_perFrameMemSize = 0;
    }
    const std::lock_guard lock(m_stateMutex);
    m_settings = settings;
}

// Their algorithms may have been initialised before those of another mode.
void VYNCaptureManager::useDeferJobSettings(const KV& initParams) {
    const VYNCapMode mode = getVYNCapMode(VYNParamsHolder::get(initParams, "capture_mode"),
                                          VYNParamsHolder::get<int>(initParams, "camera_id"));
    keepSettings({mode, VYNParamsHolder::get(initParams, "capture_process_disable_algo_list"),
                  VYNParamsHolder::get(initParams, "is_from_camera_extension", false)},
                 true);
}

VYNCaptureManager::Settings VYNCaptureManager::settingsOf(const PictralData& record) {
    const bool forDeferJob = isDeferred(record) || record.param("init_for_defer_job", 0) != 0;
    const std::lock_guard lock(m_stateMutex);
    return forDeferJob && m_deferJobSettings ? *m_deferJobSettings : m_settings;
}

std::string VYNCaptureManager::disabledAlgosOf(const PictralData& record, bool isRecorded) {
    const std::string own = record.param("capture_process_disable_algo_list");
    if (!own.empty()) return own;
    if (!isRecorded) return settingsOf(record).disabledAlgos;
    const std::lock_guard lock(m_stateMutex);
    return m_settings.disabledAlgos;
}

bool VYNCaptureManager::hasRecordInWork() {
    VYNRefFrameProcessor* const processor = getRefFrameProcessor();
    if (processor && processor->hasWork()) return true;
    const std::lock_guard lock(m_cacheMutex);
    return m_cmdThread.getQueueSize(QUEUE_PROCESS) != 0 || m_cmdThread.getQueueSize(QUEUE_INSTRUCTION) != 0 ||
           !m_cacheSeq.empty() || !m_cmdThread.getPreProcessDataSet().empty() || m_capModeMgr->trackedCaptures() != 0 ||
           !m_procThreadPool->isJobEmpty() || m_procThreadPool->getState();
}

// ---- teardown

void VYNCaptureManager::deinit(const KV& params) {
    if (const ClientPtr client = this->client()) client->deinit(params);
    deinit(params, false, nullptr);
}

void VYNCaptureManager::deinit(const KV& params, bool delay, std::mutex* mutex) {
    RecordPtr record = makeRecord(&m_vendorTagMap);
    takeParams(*record, params);
    record->capMode = captureModeOf(*record, settingsOf(*record).capMode);
    describeCamera(*record, record->logicMetadata[0], -1);
    setAddress(*record->pParamsHolder, "defer_deinit_info_ptr", &params);
    setAddress(*record->pParamsHolder, "defer_deinit_info_mtx", mutex);
    VYN_LOGI(LOGIC, "app set deinit vyn mode: %d, logic_id: %d", record->capMode, record->logicCameraId);

    std::vector<std::string> names = splitNames(record->param("capture_algo_list"));
    const std::string algos = takeAlgos(*record, names, "", [](int, AlgoType type, int) {
        return formatText(" %2d : [%s]", type, algoTypeToString(type).c_str());
    });
    VYN_LOGI(LOGIC, "deinit size: %zu  found algo: %s delay %d pProcData %p", names.size(), algos.c_str(), delay,
             record.get());

    if (delay) {
        startDeinitTimer();
        pushDeinitParams(record.release());
    } else {
        m_cmdThread.sendCmd(VYN_UNINIT, record.release(), false, VYN_STREAM_CAPTURE);
    }
    --m_initFlag;
    VYNMemTrace::mapPrint(0);
}

int VYNCaptureManager::stop(int, const KV&) {
    return m_cmdThread.sendCmd(VYN_UNINIT, makeRecord(&m_vendorTagMap).release(), false, VYN_STREAM_CAPTURE);
}

bool VYNCaptureManager::mayUninitAlgos() {
    return m_cmdThread.getQueueSize(QUEUE_PROCESS) == 0 && AlgoUnitStatusMgr::getInstance()->getAllowUninitLocked();
}

void VYNCaptureManager::uninitAlgos(PictralData* record) {
    m_algoInterface->onUnintAllAlgo();
    AlgoUnitStatusMgr::getInstance()->executeAllAlgoUninitLocked(record, nullptr);
}

void VYNCaptureManager::handleUninit(PictralData* record) {
    if (isQueuedDeinit(record)) return handleDeferredUninit(record);
    const RecordPtr owned(record);
    m_capModeMgr->doDeinit(record);
    if (mayUninitAlgos()) {
        vynTimerDelete(kIdleTimer);
        uninitAlgos(record);
    }
    VYNBufferPool::getInstance().clear();
}

// The record stays in its queue, and the timer brings it again, until no capture needs the algorithms.
void VYNCaptureManager::handleDeferredUninit(PictralData* record) {
    if (!record->capModeDeinitDone) m_capModeMgr->doDeinit(record);
    record->capModeDeinitDone = true;
    RecordPtr finished;
    if (mayUninitAlgos()) {
        removeDeinitParams(record);
        finished.reset(record);
        uninitAlgos(record);
    } else {
        VYN_LOGE(LOGIC, "uninit after start capture cmd, just notify defer deinit next time");
    }
    VYNBufferPool::getInstance().clear();
    semAddRef(m_deferDeinitSem, 0);
}

// The timer may have expired while a capture started: the capture that ends last arms it again.
void VYNCaptureManager::handleIdleTimeout() {
    if (m_cmdThread.getQueueSize(QUEUE_PROCESS) != 0 || m_capModeMgr->trackedCaptures() != 0) return;
    AlgoUnitStatusMgr::getInstance()->setAllowUninitLocked(true);
    m_algoInterface->onUnintAllAlgo();
    AlgoUnitStatusMgr::getInstance()->executeAllAlgoUninitLocked(gProcData, VYNCaptureModeManager::mSerialInitFlag);
}

void VYNCaptureManager::forbidUninit() {
    const std::lock_guard lock(m_idleMutex);
    AlgoUnitStatusMgr::getInstance()->setAllowUninitLocked(false);
    vynTimerDelete(kIdleTimer);
}

// After a processing step. Modes that are initialised ahead keep their algorithms.
void VYNCaptureManager::allowUninitWhenIdle(const PictralData& record) {
    const std::lock_guard lock(m_idleMutex);
    if (m_capModeMgr->trackedCaptures() != 0) return;
    AlgoUnitStatusMgr::getInstance()->setAllowUninitLocked(true);
    if (record.param("defer_job_pre_init", 0) == 0 && !isTimerSkipMode(record.capMode))
        vynTimerCreate(kIdleTimer, onUninitTimeOut, m_algoUninitDelayTime, nullptr);
}

}  // namespace android
