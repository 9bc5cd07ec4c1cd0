// The binding to the companion algorithm library, and the life of a capture mode's algorithms. doInit and doDeinit run
// on the capture manager's worker, which alone changes the user counts.

#include <pictral/VYNCaptureModeManager.h>

#include "base/VYNJsonParser.h"
#include "base/VYNLibrary.h"
#include "base/VYNMemMonitor.h"
#include "base/VYNProperties.h"
#include "base/VYNTimer.h"
#include "capture/AlgoWords.h"
#include "model/CaptureKind.h"
#include "model/Names.h"

#include <pictral/AlgoUnitStatusMgr.h>
#include <pictral/VYNCaptureAlgoTriggerProxy.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <set>
#include <span>

namespace android {

namespace {

constexpr int kQuickJpegWithoutAux = 2;  // "quick_jpeg_version"

// The type of entry decides what the symbol is looked up as. A missing symbol is logged, and the
// caller has to test the result before it uses entry.
template <class F>
bool findEntry(void* library, const char* name, const char* label, F& entry) {
    if (vynFindEntry(library, name, entry)) return true;
    VYN_LOGE(ALGO_INTERFACE, "Get %s failed, no function %s in libquillalgos.so!", label, name);
    return false;
}

bool contains(std::span<const int32_t> values, int32_t value) {
    return std::find(values.begin(), values.end(), value) != values.end();
}

// The parameter counts as 1 when it is not set, so the auxiliary functions are used by default.
// Set-up and release both ask here, and they stay paired as long as the parameter has the same
// value both times.
bool usesAuxInit(const PictralData& data) { return data.param("quick_jpeg_version", 1) != kQuickJpegWithoutAux; }

}  // namespace

// These arrays are static and start at zero. mInitFlag counts the users from pipelines and
// mSerialInitFlag those from serial modes, by algorithm type.
uint32_t VYNCaptureModeManager::mInitFlag[kAlgoTypeCount];
uint32_t VYNCaptureModeManager::mSerialInitFlag[kAlgoTypeCount];
uint32_t VYNCaptureModeManager::mCheckCancelFlag[kAlgoTypeCount];
std::vector<std::string> VYNCaptureModeManager::mBypassForbiddenList;
const char* const VYNCaptureModeManager::SECOND_CAP_MGR_THREAD_POOL_TAG = "2ndCapThread_";

VYNCaptureModeManager* VYNCaptureModeManager::getInstance() {
    static auto* const manager = new VYNCaptureModeManager;  // stays: a process may exit while captures run
    return manager;
}

VYNCaptureModeManager::~VYNCaptureModeManager() = default;

// ---- set-up

void VYNCaptureModeManager::init(void* libHandle, VYNThreadPool* pool, AlgoInterface* algoInterface,
                                 VYNDataCallback dataCallback) {
    // Cleared first, so that a library without the entry, or no library at all, does not leave the
    // pointer of an earlier binding.
    mPipelineMgrPtr = nullptr;
    mpThreadMgr = pool;
    mAlgoInterfacePtr = algoInterface;
    mLibHandle = libHandle;
    mDataCallback = dataCallback;
    VYNMemMonitor::getInstance().setDataCallback(dataCallback);
    // A null handle is allowed; the library's entries are then not looked up.
    if (libHandle) findLibraryEntries();
    VYN_LOGI(LOGIC, "mpThreadMgr: %p", pool);

    // Unless properties are enabled, both debug values stay as they were.
    if (g_PropEnableFlag) {
        mDisablePipeline = vynGetDebugPropInt("vendor.camera.debug.nopipeline");
        mDebugMode = vynGetDebugPropInt("persist.vendor.camera.capture.debug.mode");
    }
    VYN_LOGD(LOGIC, "mDebugMode: %d, mDisablePipeline: %d", mDebugMode, mDisablePipeline);
    readInterruptList();
    readForbiddenList();
}

// Each entry is looked up by itself, and one that is missing is logged without stopping the rest.
// Code that uses a stored entry therefore has to expect null, as infoOf does.
void VYNCaptureModeManager::findLibraryEntries() {
    if (vynFindEntry(mLibHandle, "getPipelineInstance", mGetPipelineInstance)) {
        mPipelineMgrPtr = mGetPipelineInstance();
        VYN_LOGI(ALGO_INTERFACE, "Get pGetPipeInstance sucessfully! mPipelineMgrPtr: %p", mPipelineMgrPtr);
    } else {
        VYN_LOGE(ALGO_INTERFACE, "Get pGetPipeInstance failed, no function pGetPipeInstance in libquillalgos.so!");
    }
    // This has no value until the lookup succeeds, so it is used only inside the branch.
    quillalgos::getAlgoTriggerInstance* getTrigger;
    if (findEntry(mLibHandle, "getAlgoTriggerInstance", "pfnGetAlgoTriggerInstance", getTrigger)) {
        VYNCaptureAlgoTriggerProxy::getInstance()->setAlgoTriggerInterface(getTrigger());
        VYN_LOGI(ALGO_INTERFACE, "Get pfnGetAlgoTriggerInstance sucessfully! pfnGetAlgoTriggerInstance: %p",
                 reinterpret_cast<void*>(getTrigger));
    }
    if (findEntry(mLibHandle, "getSubAlgoInfoById", "getSubAlgoInfoById", mGetSubAlgoInfoById))
        VYN_LOGI(ALGO_INTERFACE, "Get getSubAlgoInfoById sucessfully!");
    if (findEntry(mLibHandle, "getSubAlgoInfoByMainAlgo", "getSubAlgoInfoByMainAlgo", mGetSubAlgoInfoByMainAlgo))
        VYN_LOGI(ALGO_INTERFACE, "Get getSubAlgoInfoByMainAlgo sucessfully!");
    if (findEntry(mLibHandle, "getEachSubAlgoUninit", "getEachSubAlgoUninit", mGetEachSubAlgoUninit)) {
        // The library fills the list of release functions through this pointer.
        mGetEachSubAlgoUninit(&mUninitAlgoUnitList);
        VYN_LOGI(ALGO_INTERFACE, "Get getEachSubAlgoUninit sucessfully!");
    }
    quillalgos::checkSubAlgoUnique* checkUnique;
    if (findEntry(mLibHandle, "checkSubAlgoUnique", "checkSubAlgoUnique", checkUnique)) checkUnique();
    // ProcPipeline needs both lookups to read records. If either is null, its record constructor
    // returns before it has read anything.
    pipeline::ProcPipeline::m_getFuncInfoById = mGetSubAlgoInfoById;
    pipeline::ProcPipeline::m_getFuncInfoByMainAlgo = mGetSubAlgoInfoByMainAlgo;
}

void VYNCaptureModeManager::readInterruptList() {
    // The flags are cleared first, so a type dropped from the configuration does not stay marked
    // from an earlier init. Values outside the table are skipped, as they serve as indexes.
    std::fill(std::begin(mCheckCancelFlag), std::end(mCheckCancelFlag), 0);
    for (const int32_t type : VYNJsonParser::getInts("com.kelmar.vyn.interrupt.checklist", ""))
        if (type >= 0 && type < kAlgoTypeCount) mCheckCancelFlag[type] = 1;
}

void VYNCaptureModeManager::readForbiddenList() {
    constexpr char kKey[] = "com.kelmar.vyn.bypass.forbidden.pipeline";
    constexpr size_t kMaxNames = 32;
    size_t count = 0;
    // This call asks only for the number of names. If there are any, they replace both built-in
    // names instead of adding to them.
    VYNJsonParser::getJsonMetadata(kKey, nullptr, &count, "");
    std::vector<std::string> names = {"offlineIPEProc", "turboHDRLPNR"};
    if (count > 0) names = VYNJsonParser::getTexts(kKey, "");
    if (names.size() > kMaxNames) names.resize(kMaxNames);
    // The list is static and keeps its names from one init to the next, so a name is added only if
    // it is not there yet.
    for (const std::string& name : names)
        if (std::find(mBypassForbiddenList.begin(), mBypassForbiddenList.end(), name) == mBypassForbiddenList.end())
            mBypassForbiddenList.push_back(name);
}

// Captures that never ended go first: they use the pools and the algorithm interface. User counts, release functions
// and lists outlive the binding.
void VYNCaptureModeManager::uninit() {
    endPause();
    // A capture can be found in both maps; the set makes sure that it is waited for and released
    // once.
    std::set<Progress*> left;
    {
        // The lock covers the collecting only. Jobs that need this mutex can still finish while
        // waitForJobs waits for them.
        const std::lock_guard lock(mDataInfoMutex);
        for (const auto& [sequenceId, progress] : mDataInfoBySeqIdMap) left.insert(progress);
        for (const auto& [identity, progress] : mAlgoCaptureProcessDataInfoMap) left.insert(progress);
    }
    for (Progress* progress : left) {
        // The jobs have to end first, since releaseProgress gives up what they work on.
        waitForJobs(*progress);
        releaseProgress(progress);
    }

    mPipelineMgrPtr = nullptr;
    // The pool may not exist, hence the test. It is shut down before it is deleted.
    if (mp2ndThreadMgr) mp2ndThreadMgr->deInit();
    VYN_DELETE(mp2ndThreadMgr);
    mpThreadMgr = nullptr;
    mAlgoInterfacePtr = nullptr;
    mLibHandle = nullptr;
    mDataCallback = nullptr;
    VYNMemMonitor::getInstance().setDataCallback(nullptr);
    VYNCaptureAlgoTriggerProxy::getInstance()->removeAlgoTriggerInterface();
}

// ---- algorithms

// Modes whose serial algorithms are initialised ahead although they run in parallel.
bool VYNCaptureModeManager::isParalPreInitMode(void* data) {
    const VYNCapMode mode = static_cast<PictralData*>(data)->capMode;
    return isParallelMode(mode) && contains(VYNJsonParser::getInts("com.kelmar.vyn.preinitMode", ""), mode);
}

bool VYNCaptureModeManager::isNeedInitAlgo(void* data, unsigned int algoType) {
    // Outside parallel modes every algorithm is initialised. In parallel modes only those in the
    // configured list are, so the same answer is needed at release to keep the user counts right.
    if (!isParallelMode(static_cast<PictralData*>(data)->capMode)) return true;
    return contains(VYNJsonParser::getInts("com.kelmar.vyn.preinitAlgo", ""), static_cast<int32_t>(algoType));
}

// Null means either that the library offers no lookup or that it has no entry for the type.
// Callers treat both as an algorithm without sub-algorithm.
pipeline::SubAlgoInfo* VYNCaptureModeManager::infoOf(AlgoType type) const {
    return mGetSubAlgoInfoByMainAlgo ? mGetSubAlgoInfoByMainAlgo(type) : nullptr;
}

void VYNCaptureModeManager::doInit(void* data) {
    VYN_LOGI(LOGIC, "mAlgoInterfacePtr: %p E", mAlgoInterfacePtr);
    if (mAlgoInterfacePtr && data) {
        PictralData& record = *static_cast<PictralData*>(data);
        // The interface's resources are set up before any algorithm is initialised.
        mAlgoInterfacePtr->initResource(data);
        initForPipelines(record, mAlgoInterfacePtr->getWrapperAlgoList());
        // doDeinit tests the same condition, so a capture that added serial users also takes them
        // away again.
        if (!isParallelMode(record.capMode) || isParalPreInitMode(data)) initForSerialModes(record);
    } else {
        VYN_LOGE(LOGIC, "mAlgoInterfacePtr nullptr!");
    }
    VYN_LOGI(LOGIC, "X");
}

void VYNCaptureModeManager::initForPipelines(PictralData& data, const std::vector<AlgoInterfaceFunc>& table) {
    for (const AlgoType type : data.algoFlag) {
        if (type >= kAlgoTypeCount) continue;
        // users is the count before this one. The first user sees 0 and initialises; a second sees
        // 1, raises the count to 2 and goes no further.
        const uint32_t users = mInitFlag[type]++;
        VYN_LOGI(LOGIC, "init_size: %d, initAlgo: %s %d, mInitFlag: %d", static_cast<int>(data.algoFlag.size()),
                 algoTypeToString(type).c_str(), type, users);
        if (users != 0) continue;

        const auto pipelineInit = algoWord(table, type, &AlgoInterfaceFunc::pipelineInit);
        // Both are needed: the initialisation is entered in the status registry under the ids from
        // info, together with the function that releases it later.
        if (const pipeline::SubAlgoInfo* info = infoOf(type); info && pipelineInit) {
            pipelineInit(&data);
            AlgoUnitStatusMgr::getInstance()->addInitStatusLocked(
                static_cast<AlgoType>(info->mainAlgo), static_cast<SubAlgoType>(info->id), nullptr,
                algoWord(table, type, &AlgoInterfaceFunc::pipelineUninit), true);
        }
        // The auxiliary step does not depend on the one above and also runs for algorithms without
        // sub-algorithm info.
        const auto auxInit = algoWord(table, type, &AlgoInterfaceFunc::auxInit);
        if (auxInit && usesAuxInit(data)) auxInit(&data);
    }
}

void VYNCaptureModeManager::initForSerialModes(PictralData& data) {
    VYNMemMonitor& monitor = VYNMemMonitor::getInstance();
    monitor.prepareEnv(&data);
    for (const AlgoType type : data.algoFlag) {
        if (type >= kAlgoTypeCount) continue;
        const std::string name = algoTypeToString(type), label = name + "_init";
        // The measurement encloses the algorithm even if isNeedInitAlgo turns it down, so each
        // beforePictral has its afterPictral.
        monitor.beforePictral(&data, label);
        if (isNeedInitAlgo(&data, type)) {
            VYN_TRACE("%s", label.c_str());
            algoInit(&data, type);
        }
        monitor.afterPictral(&data, label);
        VYN_LOGI(LOGIC, "init_size: %d, initAlgo: %s %d, mSerialInitFlag: %d", static_cast<int>(data.algoFlag.size()),
                 name.c_str(), type, serialUsers(type));
    }
}

// The count is one higher than that of the users once the status registry releases the algorithm.
void VYNCaptureModeManager::algoInit(PictralData* data, unsigned int algoType) {
    if (!mAlgoInterfacePtr || algoType >= kAlgoTypeCount) return;
    const auto type = static_cast<AlgoType>(algoType);
    const auto table = mAlgoInterfacePtr->getWrapperAlgoList();
    AlgoUnitStatusMgr* const status = AlgoUnitStatusMgr::getInstance();
    // This works directly on the type's slot in the static array, so each change below is a change
    // of the shared count.
    const std::atomic_ref users(mSerialInitFlag[type]);

    // Someone uses it already, so it is not initialised again; the new user is announced through
    // addSerialUser, if there is one, and counted.
    if (users != 0) {
        if (const auto addUser = algoWord(table, type, &AlgoInterfaceFunc::addSerialUser)) addUser(data);
        ++users;
        status->setMainAlgoUsedBySerialModeLocked(type, true);
    } else if (status->isMainAlgoInitedLocked(type)) {
        // The registry already holds the algorithm, for instance for a pipeline. The 2 stands for
        // this user and the registry.
        users = 2;
        status->setMainAlgoUsedBySerialModeLocked(type, true);
    } else if (const auto initAlgo = algoWord(table, type, &AlgoInterfaceFunc::init)) {
        users = 1;
        initAlgo(data);
        if (const pipeline::SubAlgoInfo* info = infoOf(type)) {
            status->addInitStatusLocked(static_cast<AlgoType>(info->mainAlgo), static_cast<SubAlgoType>(info->id),
                                        info->func[ALGO_FUNC_UNINIT],
                                        algoWord(table, type, &AlgoInterfaceFunc::pipelineUninit), true);
            // With sub-algorithm info the first user leaves 2 and a second makes 3; releases then
            // give 2 and 1, and the last 1 is the registry's share. Without info the count stays
            // at 1 for one user and falls to 0 with the last release.
            users = 2;
        } else {
            VYN_LOGE(LOGIC,
                     "PLEASE check this algo(%d) if have more than one subalgo!!! But have no sub algo is OK ^-^",
                     type);
        }
    }
}

void VYNCaptureModeManager::doDeinit(void* data) {
    VYN_LOGI(LOGIC, "mAlgoInterfacePtr: %p E", mAlgoInterfacePtr);
    // The timer lives until the function returns and so spans the whole release. Its callback ends
    // the process.
    const VYNTimer watchdog(VYN_TIMER_UNINIT, thirdPartyAlgoTimerFunc);
    if (mAlgoInterfacePtr && data) {
        PictralData& record = *static_cast<PictralData*>(data);
        mAlgoInterfacePtr->deinitResource(data);
        const auto table = mAlgoInterfacePtr->getWrapperAlgoList();
        // Serial users go before pipeline users, the reverse of the order in doInit.
        if (!isParallelMode(record.capMode) || isParalPreInitMode(data)) deinitForSerialModes(record, table);
        deinitForPipelines(record, table);
    } else {
        VYN_LOGE(LOGIC, "mAlgoInterfacePtr nullptr!");
    }
    VYN_LOGI(LOGIC, "X");
}

void VYNCaptureModeManager::deinitForSerialModes(PictralData& data, const std::vector<AlgoInterfaceFunc>& table) {
    AlgoUnitStatusMgr* const status = AlgoUnitStatusMgr::getInstance();
    for (const AlgoType type : data.algoFlag) {
        if (type >= kAlgoTypeCount) continue;
        const std::string name = algoTypeToString(type);
        const bool isUser = isNeedInitAlgo(&data, type);
        const std::atomic_ref users(mSerialInitFlag[type]);
        // The count is unsigned, so taking one from 0 would wrap to 4294967295 and the algorithm
        // would seem to be in use from then on.
        if (isUser && users == 0) {
            VYN_LOGW(ALGO_INTERFACE, "algo: %s has no serial user to release", name.c_str());
            continue;
        }
        // An algorithm that this mode did not initialise keeps its count, but the checks below
        // still look at it.
        if (isUser) --users;

        // A remaining 1 is the registry's share only if the registry knows the algorithm.
        // Otherwise it is another serial user, and nothing is released yet.
        if (users == 1 && status->isMainAlgoInitedLocked(type)) {
            status->setMainAlgoUsedBySerialModeLocked(type, false);
            // The registry's share is dropped here as well, so the next algoInit starts from 0 and
            // asks the registry again.
            users = 0;
            VYN_LOGI(ALGO_INTERFACE, "algo: %s, mSerialInitFlag: %d, captureMode: %d when count == 1", name.c_str(),
                     users.load(), data.capMode);
        } else if (users == 0) {
            VYN_LOGI(ALGO_INTERFACE, "algo: %s, mSerialInitFlag: %d, captureMode: %d, ", name.c_str(), users.load(),
                     data.capMode);
            if (status->setMainAlgoUsedBySerialModeLocked(type, false)) continue;  // the registry releases it
            const auto uninitAlgo = algoWord(table, type, &AlgoInterfaceFunc::uninit);
            // A mode that was no user must not call the release function, as it did not initialise
            // the algorithm.
            if (!isUser)
                VYN_LOGI(ALGO_INTERFACE, "don't unregistger when algo not inited");
            else if (uninitAlgo)
                uninitAlgo(&data);
        }
    }
}

void VYNCaptureModeManager::deinitForPipelines(PictralData& data, const std::vector<AlgoInterfaceFunc>& table) {
    for (const AlgoType type : data.algoFlag) {
        if (type >= kAlgoTypeCount) continue;
        uint32_t& users = mInitFlag[type];
        VYN_LOGI(LOGIC, "uninit_size: %d, uinitAlgo: %s %d, mInitFlag: %d", static_cast<int>(data.algoFlag.size()),
                 algoTypeToString(type).c_str(), type, users);
        // The test for 0 comes first and keeps the count from wrapping. Only the last user goes
        // on: from 2 the count falls to 1 and the loop continues, from 1 it falls to 0 and the
        // release follows.
        if (users == 0 || --users != 0) continue;
        const auto auxUninit = algoWord(table, type, &AlgoInterfaceFunc::auxUninit);
        if (auxUninit && usesAuxInit(data)) auxUninit(&data);
        // The release function is not called here. Its presence only decides whether the registry
        // is told that serial use has ended.
        if (algoWord(table, type, &AlgoInterfaceFunc::pipelineUninit))
            AlgoUnitStatusMgr::getInstance()->setMainAlgoUsedBySerialModeLocked(type, false);
    }
}

// ---- watchdog

void VYNCaptureModeManager::thirdPartyAlgoTimerFunc(sigval value) {
    constexpr useconds_t kLogTimeUs = 200'000;
    // The timer's value carries the id of the thread that took too long, which selects both the
    // stack and the algorithm report.
    const int tid = value.sival_int;
    vynLogThreadStack(tid);
    VYN_LOGE(ALGO_INTERFACE, "algo pipeline execute info: %s ",
             VYNParallelAlgoExecuteTimeoutInfo::getInstance().getAlgoTimeoutInfo(tid).c_str());
    VYN_LOGE(ALGO_INTERFACE, "error tid: %d, raise SIGABRT!!!", tid);
    // The pause of 200 ms gives the log lines above time to be written before the process ends.
    usleep(kLogTimeUs);
    raise(SIGABRT);
    // raise returns if SIGABRT is ignored or its handler returns. _exit then ends the process
    // anyway, without running exit handlers.
    _exit(1);
}

}  // namespace android
