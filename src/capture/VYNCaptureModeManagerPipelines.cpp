// A pipeline on a pool thread: its units run one after the other, without any lock and each under a watchdog.

#include <pictral/VYNCaptureModeManager.h>

#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNJsonParser.h"
#include "base/VYNMemMonitor.h"
#include "base/VYNTimer.h"
#include "capture/AlgoWords.h"
#include "model/CaptureKind.h"
#include "model/Names.h"
#include "overlay/VYNDrawAlgoText.h"

#include <pictral/AlgoUnitStatusMgr.h>
#include <pictral/FrameKeepers.h>
#include <pictral/VYNCaptureAlgoTriggerProxy.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <unistd.h>

#include <algorithm>

namespace android {

using pipeline::algolistKeyValueS;
using pipeline::ProcPipeline;

// One run of one pipeline, made by workRoutine on the pool thread that executes it, because tid is
// taken at construction. It borrows the record and the pipeline from the job, so it must end
// before the job is deleted. It is filled by position: the four references must stay first and in
// this order, and data must come after shared, from which it starts.
struct VYNCaptureModeManager::PipelineRun {
    VYNCaptureModeManager& manager;
    Progress& progress;
    PictralData& shared;  // the capture's own work record
    ProcPipeline& pipeline;
    const int tid = gettid();
    // Starts as the capture's own record, and execute may point it at a copy. Errors, step times
    // and the completion report go to shared in either case, because the copy is given back at the
    // end.
    PictralData* data = &shared;  // the record that the units get
    AlgoInterface* const algos = manager.mAlgoInterfacePtr;

    // Filled by position in unitAt, so a change in the order of the fields must be made there too.
    struct Unit {
        int index;
        algolistKeyValueS entry;
        AlgoFuncType type;  // of the unit itself; the entry's may differ
        AlgoType mainAlgo;
        SubAlgoType subAlgo;
        std::string subName, funcName, stepName, label;
        bool isWork() const { return entry.funcType == ALGO_FUNC_PRE_PROCESS || entry.funcType == ALGO_FUNC_PROCESS; }
    };

    void execute();
    bool isBypassed();
    void complete();
    Unit unitAt(int i);
    bool runUnit(int i);
    void announce(const Unit& unit);
    bool waitForTurn(const Unit& unit);
    void leave(const Unit& unit);
    VYNTimerType watchdogOf(const Unit& unit);
    void runGuarded(Unit& unit);
    void runIfNeeded(const Unit& unit);
    void call(const Unit& unit, pipeline::AlgoUnitFunc function);
    void addTime(Unit& unit, AutoTimeCalculater& timer);
};

// Runs the units in list order and stops at the first one for which runUnit returns false. Failed,
// skipped or disabled units don't end the run; only a stopped job does.
void VYNCaptureModeManager::PipelineRun::execute() {
    const char* const name = pipeline.pipelineName.c_str();
    const int count = static_cast<int>(pipeline.unitDescs.size());
    VYN_LOGI(LOGIC, "proc pipeline %s start, procAlgoList size: %d, identity=%lld", name, count,
             static_cast<long long>(shared.identity));
    // Tested before anything is registered for this thread, so the bypass has no copy buffer to
    // release. The pipeline still counts as done.
    if (isBypassed()) {
        VYN_TRACE("%s[bypass]", name);
        VYN_LOGI(LOGIC, "%s is bypassed", name);
        return complete();
    }

    VYNParalParamMgr& params = *progress.mVYNParalParamMgr;
    params.updateParallelParam(tid, pipeline.pipelineName);
    if (!pipeline.copyTargets.empty()) {
        params.updateTargetInfo(&shared, pipeline.copyTargets);
        VYN_LOGI(LOGIC, "pipeline %s updateCopyTarget", name);
    }
    // With no copy the units work directly on the capture's record. This has to be settled before
    // the first unitAt, since labels and parameters are read through data.
    if (PictralData* const copy = params.getCopyBuffer()) {
        VYN_LOGI(LOGIC, "use copy param: %p replace ori param: %p for pipeline %s", copy, &shared, name);
        data = copy;
    }
    for (int i = 0; i < count; ++i) {
        if (runUnit(i)) continue;
        // A stopped run gives its buffer back but doesn't call complete, so the manager isn't told
        // that this pipeline is done.
        params.releaseCopyBuffer(pipeline.pipelineName);
        return;
    }
    // Must come before the release below, because data may be the copy. After the release only
    // shared is used.
    if (progress.mCapVisualEnable && data->pParamsHolder)
        data->pParamsHolder->set("key_all_algos_proc_time", progress.mTotalProcTimer->getTimeConsume());
    params.releaseCopyBuffer(pipeline.pipelineName);
    VYN_LOGI(LOGIC, "proc pipeline %s done, identity=%lld", name, static_cast<long long>(shared.identity));
    complete();
}

bool VYNCaptureModeManager::PipelineRun::isBypassed() {
    return shared.param("force_canceled_deferjob", false) && shared.capMode == CAP_MODE_PORTRAIT &&
           manager.isAllowedToBypass(&pipeline);
}

void VYNCaptureModeManager::PipelineRun::complete() {
    manager.updatePipeline(&shared, UPDATE_PIPELINE_DONE, nullptr, &pipeline);
}

// Needs an index from 0 to count - 1. The entry is a copy, while type, main and sub algorithm come
// from the pipeline's own lookups for the same index.
VYNCaptureModeManager::PipelineRun::Unit VYNCaptureModeManager::PipelineRun::unitAt(int i) {
    Unit unit{i,
              pipeline.unitDescs[i],
              pipeline.getAlgoType(i),
              pipeline.getMainAlgo(i),
              pipeline.getAlgoUnitSubAlgoType(i),
              {},
              {},
              {},
              {}};
    unit.subName = subAlgoType2String(unit.subAlgo);
    unit.funcName = funcType2String(static_cast<AlgoFuncType>(unit.entry.funcType));
    unit.stepName = processType2String(static_cast<int>(unit.entry.processType));
    // Pipeline "P", function "F", step "S" and identity 7 give "P_F_S (7)". The same text names
    // the unit for the memory monitor, the timer and the timeout message.
    unit.label =
        pipeline.pipelineName + "_" + unit.funcName + "_" + unit.stepName + " (" + std::to_string(data->identity) + ")";
    return unit;
}

// False when the job was stopped before this unit.
bool VYNCaptureModeManager::PipelineRun::runUnit(int i) {
    Unit unit = unitAt(i);
    announce(unit);
    // A job without this parameter reads as 0, so it isn't deferred and never waits, registers or
    // leaves.
    const bool deferred = data->param("capture_job_type", 0) == 1;
    // Returns before beforePictral, so each call of it is matched by afterPictral.
    if (deferred && !waitForTurn(unit)) return false;

    VYNMemMonitor::getInstance().beforePictral(data, unit.label);
    if (isAlgoEnabled(data, unit.mainAlgo))
        runGuarded(unit);
    else
        VYN_LOGW(LOGIC, "mainAlgo %d disabled", unit.mainAlgo);
    VYNMemMonitor::getInstance().afterPictral(data, unit.label);
    // Undoes the registration made in waitForTurn, which only deferred units go through. It is
    // reached for a disabled algorithm too, as that one was registered as well.
    if (deferred && !progress.mStopped) leave(unit);
    return true;
}

// For the watchdog's log, and for the algorithm, which asks for its step by its thread.
void VYNCaptureModeManager::PipelineRun::announce(const Unit& unit) {
    const std::string thread = std::to_string(tid);
    VYNParallelAlgoExecuteTimeoutInfo::getInstance().setAlgoTimeoutInfo(
        tid, "parallel_proc_unit_" + unit.label + "_capMode:" + std::to_string(data->capMode) + "_tid:" + thread);
    // The timeout text is set before this test, so a record without parameters still has its
    // watchdog message.
    if (!data->pParamsHolder) return;
    const std::string step = std::to_string(unit.entry.processType);
    // The thread id is part of the key because pipelines may run at the same time: thread 1234
    // writes "process_type1234" and leaves the step of another thread alone.
    data->pParamsHolder->set("process_type" + thread, step);
    data->pParamsHolder->set("support_pre_processor" + std::to_string(unit.entry.key) + step,
                             unit.entry.supportPreProcessor != 0);
}

// A pause may last for hours. It doesn't hold an algorithm of the interrupt check list.
bool VYNCaptureModeManager::PipelineRun::waitForTurn(const Unit& unit) {
    // Held from the pause test to the registration, except while sleeping. Nobody else holding
    // this mutex can come between the test of mStopped and addRunningAlgo.
    std::unique_lock lock(manager.mDeferJobMutex);
    if (manager.mPauseDeferJob) {
        manager.mDeferJobSchedGroupFlag.setInterrupted();
        if (progress.mRunningCheckAlgos.empty())
            manager.mDeferJobCond.wait(lock, [this] { return !manager.mPauseDeferJob; });
    }
    // Tested after the wait, so a stop that came during the pause is seen before the unit starts.
    // The wait itself ends only when mPauseDeferJob is cleared.
    if (progress.mStopped) {
        manager.mDeferJobSchedGroupFlag.setInterrupted();
        VYN_LOGI(LOGIC, "Stop subAlgoName=%s, pipelineName=%s, identity=%lld", unit.subName.c_str(),
                 pipeline.pipelineName.c_str(), static_cast<long long>(data->identity));
        return false;
    }
    manager.addRunningAlgo(unit.mainAlgo, unit.subAlgo, data);
    manager.mDeferJobSchedGroupFlag.checkToExecute([this] { manager.schedCapthreadsForDeferJob(data); });
    return true;
}

// Takes the unit off the running list first, so that a repeated stop no longer finds it there. The
// exchange reads and clears the flag in one step, so when several pipelines leave together only
// one of them repeats the stop.
void VYNCaptureModeManager::PipelineRun::leave(const Unit& unit) {
    manager.removeRunningAlgo(runningAlgo(unit.mainAlgo, unit.subAlgo), data);
    if (!progress.mCancelSent.exchange(false)) return;
    VYN_LOGI(LOGIC, "Check to stop again");
    manager.stopParallelDeferJob(data->identity);
}

VYNTimerType VYNCaptureModeManager::PipelineRun::watchdogOf(const Unit& unit) {
    constexpr int kHot = 10;
    // Heat comes first and so also decides for init and uninit units. Level 10 still gets the
    // usual timers, 11 the hot one; a missing level reads as -1.
    if (data->param("thermal_level", -1) > kHot) return VYN_TIMER_PROCESS_HOT;
    if (unit.entry.funcType == ALGO_FUNC_INIT) return VYN_TIMER_INIT;
    if (unit.entry.funcType == ALGO_FUNC_UNINIT) return VYN_TIMER_UNINIT;
    // The setting is read only for this algorithm; if it is missing, the default 0 keeps the
    // normal timer.
    const bool isSlow = unit.mainAlgo == ALGO_TYPE_TURBO_HDR &&
                        VYNJsonParser::getJsonValue("com.kelmar.vyn.turbohdr.supportWait.longTime", 0, "") != 0;
    return isSlow ? VYN_TIMER_PROCESS_HOT : VYN_TIMER_PROCESS;
}

void VYNCaptureModeManager::PipelineRun::runGuarded(Unit& unit) {
    AutoTimeCalculater timer(unit.label, -1, 0);
    // Must be a named local: it has to live until the function ends, or the unit would run without
    // its watchdog.
    const VYNTimer watchdog(watchdogOf(unit), thirdPartyAlgoTimerFunc);
    VYN_LOGI(LOGIC, "subAlgoType: %d, subAlgoName: %s, algoFuncType: %d, funcType: %s, isInit: %d, isUninit: %d",
             unit.subAlgo, unit.subName.c_str(), unit.type, unit.funcName.c_str(), unit.type == ALGO_FUNC_INIT,
             unit.type == ALGO_FUNC_UNINIT);
    VYN_TRACE("%s.%s.%s", unit.subName.c_str(), unit.funcName.c_str(), unit.stepName.c_str());
    runIfNeeded(unit);
    addTime(unit, timer);
}

// Algorithms stay initialised for the captures that follow; the status registry releases them.
void VYNCaptureModeManager::PipelineRun::runIfNeeded(const Unit& unit) {
    const char* const name = unit.subName.c_str();
    const char* const funcName = unit.funcName.c_str();
    if (unit.type == ALGO_FUNC_UNINIT) {
        VYN_LOGI(LOGIC, "in fast snapshot process, delay to unint algo(%s)", name);
        return;
    }
    const ReleaseFunc release = manager.releaseFuncOf(unit.subAlgo);
    AlgoUnitStatusMgr* const status = AlgoUnitStatusMgr::getInstance();
    if (unit.type == ALGO_FUNC_INIT && status->isInitedLocked(unit.subAlgo, release, data)) {
        VYN_LOGI(LOGIC, "in fast snapshot process, algo(%s) is already inited", name);
        return;
    }
    // Relies on the order of the enum: whatever is above ALGO_FUNC_PROCESS is refused before a
    // function is looked up.
    if (unit.entry.funcType > ALGO_FUNC_PROCESS) {
        VYN_LOGW(LOGIC, "subAlgo: %s funcType: %s is wrong!", name, funcName);
        return;
    }
    const auto function = pipeline.getAlgoUnitFuncPtr(unit.index);
    if (!function) {
        VYN_LOGW(LOGIC, "subAlgo: %s, funcType: %s function is null", name, funcName);
        return;
    }
    VYN_LOGI(LOGIC, "do parallel subAlgo: %s, funcType: %s", name, funcName);
    call(unit, function);
    VYN_LOGI(LOGIC, "do parallel subAlgo: %s, funcType: %s", name, funcName);
    // Only an init is entered in the registry, and only after its call, so that isInitedLocked
    // doesn't report an algorithm whose init hasn't run yet. The interface is needed for the
    // wrapper list below.
    if (unit.type != ALGO_FUNC_INIT || !algos) return;
    VYN_LOGI(LOGIC, "oriSubAlgo: %s, finalSubAlgoName: %s, mUninitAlgoUnitList[subAlgoName]: %p",
             algoTypeToString(unit.mainAlgo).c_str(), name, reinterpret_cast<void*>(release));
    status->addInitStatusLocked(
        unit.mainAlgo, unit.subAlgo, release,
        algoWord(algos->getWrapperAlgoList(), unit.mainAlgo, &AlgoInterfaceFunc::pipelineUninit), false);
}

// The steps nest: dump, trigger, device, function, then the same in reverse. The status is looked
// at only after that, so a failing unit also closes the device and gets its afterUnit.
void VYNCaptureModeManager::PipelineRun::call(const Unit& unit, pipeline::AlgoUnitFunc function) {
    const auto funcType = static_cast<int>(unit.entry.funcType);
    auto* const trigger = VYNCaptureAlgoTriggerProxy::getInstance()->getAlgoTriggerInterface();
    manager.dumpProcess(funcType, unit.subAlgo, "before", data, unit.index);
    if (trigger) trigger->beforeUnit(&pipeline, unit.index, data);
    if (algos) algos->openIspDev(data);
    const int status = function(data);
    if (algos) algos->closeIspDev();
    if (trigger) trigger->afterUnit(&pipeline, unit.index, data);
    manager.dumpProcess(funcType, unit.subAlgo, "after", data, unit.index);

    // Only failures of pre-process and process units with a real main algorithm are recorded; init
    // and uninit failures end here.
    if (status == 0 || !unit.isWork() || unit.mainAlgo == ALGO_TYPE_NONE) return;
    VYN_LOGE(LOGIC, "%s failed: %d", unit.subName.c_str(), status);
    // Pipelines of one capture may run on different threads and share this record, though each may
    // have its own copy in data.
    const std::lock_guard lock(shared.recordMutex);
    shared.algoErrors.push_back({std::to_string(unit.mainAlgo), std::to_string(status)});
    // A stored capture tells its errors with its picture, which may not come this time.
    if (data->param("capture_job_type", 0) != 1 || progress.mDelivered)
        VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, static_cast<int>(unit.mainAlgo), status, false);
}

void VYNCaptureModeManager::PipelineRun::addTime(Unit& unit, AutoTimeCalculater& timer) {
    const std::string text = VYNDrawAlgoText::procAlgoToShortString(unit.entry, unit.subAlgo);
    // Both times are taken before the lock, so waiting for it doesn't count as the unit's time.
    const int start = timer.getStartTime(), end = timer.getEndTime();
    if (progress.mCapVisualEnable) VYNDrawAlgoText::appendTimeInfo(text, tid, start, end, data->captureSequenceId);
    // Uninit units may appear in the drawn times but are kept out of the capture's step times.
    if (unit.entry.funcType == ALGO_FUNC_UNINIT) return;
    const std::lock_guard lock(shared.recordMutex);
    shared.stepTimes.push_back({text, static_cast<uint32_t>(start), static_cast<uint32_t>(end)});
}

// ---- the job

void* VYNCaptureModeManager::workRoutineWrapper(void* job, void* manager) {
    VYN_LOGD(LOGIC, "E");
    static_cast<VYNCaptureModeManager*>(manager)->workRoutine(job);
    VYN_LOGD(LOGIC, "X");
    return nullptr;
}

// The pipelines that this one made ready are posted before the job counts as done: after the last one the capture's
// progress may go at any moment.
void* VYNCaptureModeManager::workRoutine(void* job) {
    auto* param = static_cast<ParallelParam*>(job);
    // Copied out because it is still needed after param is deleted.
    Progress* const progress = param->progress;
    if (progress && param->data)
        PipelineRun{*this, *progress, *param->data, param->pipeline}.execute();
    else
        VYN_LOGE(LOGIC, "mPictralData is null, identity=%lld",
                 static_cast<long long>(param->data ? param->data->identity : 0));
    // The run above was a temporary, so its references into the job ended with that statement.
    VYN_DELETE(param);
    if (!progress) return nullptr;
    // Notified while still locked: a waiter can't go on and drop the progress before notify_all
    // has returned. Jobs without data are counted down too, or the waiter would wait forever.
    const std::lock_guard lock(progress->mJobsMutex);
    --progress->mPostedJobs;
    progress->mJobsDone.notify_all();
    return nullptr;
}

int VYNCaptureModeManager::getProcUnitList(PictralData*) { return 0; }

// Null when no release function is listed under the algorithm's name. It uses find, as the index
// operator would add an empty entry. The result is returned by value and can be used after the
// lock is gone.
VYNCaptureModeManager::ReleaseFunc VYNCaptureModeManager::releaseFuncOf(SubAlgoType type) {
    const std::lock_guard lock(mReleaseFuncMutex);
    const auto found = mUninitAlgoUnitList.find(subAlgoType2String(type));
    return found == mUninitAlgoUnitList.end() ? nullptr : found->second;
}

}  // namespace android
