// Deferred jobs are paused, resumed and stopped from the governor's threads while their units run.

#include <pictral/VYNCaptureModeManager.h>

#include "base/AppMessages.h"
#include "base/VYNDeferJobBoostMgr.h"
#include "base/VYNPlatformClients.h"
#include "base/VYNText.h"
#include "model/CaptureKind.h"
#include "model/Names.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstdint>

namespace android {

// Passes pause, resume and stop requests on to the algorithm interface and records them where
// running captures can see them. A stop looks the job up by identity, then goes to the interface
// for serial modes or is settled here for parallel ones, where it either sends a cancel or marks
// the job stopped; the end of the capture later acts on that mark and withdraws the cancels.
// mDataInfoMutex guards the map of jobs, mDeferJobMutex the pause flag and the running and
// cancelled algorithms. Where both are held, mDeferJobMutex comes first, as in releaseProgress.
void VYNCaptureModeManager::setNotifyDeferJobRunningStatusCallback(IVYNDeferJobStatusCallback* callback) {
    mDeferJobStatusCallback = callback;
    if (mAlgoInterfacePtr) mAlgoInterfacePtr->setNotifyDeferJobRunningStatusCallback(callback);
}

AlgoCaptureProcessDataInfo* VYNCaptureModeManager::doDeferJob(long long identity, VYNCapMode mode) {
    VYN_LOGI(LOGIC, "identity=%lld", identity);
    return createCaptureProcessDataIfNeed(identity, mode);
}

void VYNCaptureModeManager::dropDeferJob(long long identity) {
    // A job whose mPictralData is set has a capture under way, and its progress is left to the end
    // of that capture. An unknown identity changes nothing.
    if (Progress* const progress = getAlgoCaptureProcessDataInfo(identity); progress && !progress->mPictralData)
        releaseProgress(progress);
}

// ---- pause

void VYNCaptureModeManager::pauseDeferJob() {
    VYN_LOGI(LOGIC, "pause");
    reportDeferJobStatusChange(JOB_STATUS_PAUSED);
    // The interface is told before mDeferJobMutex is taken, so its call doesn't run under the
    // lock.
    if (mAlgoInterfacePtr) mAlgoInterfacePtr->pauseDeferJob();
    const std::lock_guard lock(mDeferJobMutex);
    mPauseDeferJob = true;
}

void VYNCaptureModeManager::resumeDeferJob() {
    VYN_LOGI(LOGIC, "resume");
    endPause();
    reportDeferJobStatusChange(JOB_STATUS_RESUMED);
}

void VYNCaptureModeManager::endPause() {
    if (mAlgoInterfacePtr) mAlgoInterfacePtr->resumeDeferJob();
    const std::lock_guard lock(mDeferJobMutex);
    mPauseDeferJob = false;
    // Threads waiting on mDeferJobCond see the cleared flag, since it changes under the same mutex
    // before they are woken.
    mDeferJobCond.notify_all();
}

void VYNCaptureModeManager::reportDeferJobStatusChange(JobStatus status) {
    std::string identities;
    {
        // The lock covers the collecting only, so the application's callback runs without
        // mDataInfoMutex. Jobs 7 and 9 give one message with the two numbers joined by a comma;
        // with no job there is no message.
        const std::lock_guard lock(mDataInfoMutex);
        for (const auto& [identity, progress] : mAlgoCaptureProcessDataInfoMap)
            identities += (identities.empty() ? "" : ",") + std::to_string(identity);
    }
    if (identities.empty()) return;
    std::vector<std::string> result = {"identity", identities, "job_status", std::to_string(status)};
    callbackToApp(mDataCallback, CALLBACK_MSG_REPORT_TRACKING, &result);
}

// ---- stop

void VYNCaptureModeManager::stopDeferJob(long long identity, bool stopAllJob) {
    VYN_LOGI(LOGIC, "stop: identity=%lld, stopAllJob=%d", identity, stopAllJob);
    std::vector<long long> identities = {identity};
    if (stopAllJob) {
        identities.clear();
        const std::lock_guard lock(mDataInfoMutex);
        // The identities are copied first because stopOneDeferJob takes mDataInfoMutex itself. A
        // job that ends in between is then simply not found.
        for (const auto& entry : mAlgoCaptureProcessDataInfoMap) identities.push_back(entry.first);
    }
    for (const long long job : identities) stopOneDeferJob(job);
}

void VYNCaptureModeManager::stopOneDeferJob(long long identity) {
    bool isParallel;
    {
        const std::lock_guard lock(mDataInfoMutex);
        const auto found = mAlgoCaptureProcessDataInfoMap.find(identity);
        if (found == mAlgoCaptureProcessDataInfoMap.end()) {
            VYN_LOGE(LOGIC, "not found captureProcessDataInfo, identity=%lld", identity);
            return;
        }
        const Progress& progress = *found->second;
        isParallel = progress.isParallelMode;
        VYN_LOGI(LOGIC, "found captureProcessDataInfo=%p, mPictralData=%p, identity=%lld, isParallelMode=%d", &progress,
                 progress.mPictralData, identity, isParallel);
        // A capture that has its data must be of job type 1 to be stopped here; a missing type
        // counts as 0. A job without data yet passes this check.
        if (progress.mPictralData && progress.mPictralData->param("capture_job_type", 0) != 1) {
            VYN_LOGI(LOGIC, "not stop rt job, identity=%lld", identity);
            return;
        }
    }
    if (isParallel) {
        stopParallelDeferJob(identity);
    } else if (mAlgoInterfacePtr) {
        const AlgoType stopped = mAlgoInterfacePtr->stopDeferJob(identity);
        const std::lock_guard jobLock(mDeferJobMutex);
        const std::lock_guard lock(mDataInfoMutex);
        // The lock was given up during the interface's call, so the job may have been released and
        // must be looked up again.
        const auto found = mAlgoCaptureProcessDataInfoMap.find(identity);
        if (found != mAlgoCaptureProcessDataInfoMap.end()) found->second->mStoppedAlgos = {stopped};
    }
}

// True when the job was stopped by this call. An algorithm of the interrupt check list is told to cancel, and the job
// stops once no pipeline needs it any more.
bool VYNCaptureModeManager::stopParallelDeferJob(long long identity) {
    // Held to the end of the method: releaseProgress needs this mutex before it takes a progress
    // out of the maps, so the pointer found below stays valid after mDataInfoMutex is released.
    const std::lock_guard jobLock(mDeferJobMutex);  // no capture goes meanwhile
    Progress* progress = nullptr;
    {
        const std::lock_guard lock(mDataInfoMutex);
        const auto found = mAlgoCaptureProcessDataInfoMap.find(identity);
        if (found != mAlgoCaptureProcessDataInfoMap.end()) progress = found->second;
    }
    if (!progress) {
        VYN_LOGE(LOGIC, "not found captureProcessDataInfo, identity=%lld", identity);
        return false;
    }
    if (progress->mStopped || progress->mDelivered) return false;
    // What a cancelled algorithm leaves behind must not be delivered, so then the job can't go on.
    if (progress->mCancelledAlgos.empty() && ranExemptAlgo(*progress)) return false;
    // The job isn't marked stopped yet. A later stop request comes through here again and ends the
    // job once removeRunningAlgo has emptied this list.
    if (!progress->mRunningCheckAlgos.empty()) {
        progress->mCancelSent = true;
        cancelAlgos(*progress, progress->mRunningCheckAlgos);
        return false;
    }
    progress->mStopped = true;
    VYN_LOGI(ALGO_LAO, "excute cmd set Stopped finish");
    for (const AlgoType algo : progress->mRunningAlgos)
        VYN_LOGD(LOGIC, "There are %zu algo running, mRunningAlgos %s", progress->mRunningAlgos.size(),
                 algoTypeToString(algo).c_str());
    cancelAlgos(*progress, progress->mRunningAlgos);
    // Kept for the report to the listener, because settleStoppedJob clears mRunningAlgos before
    // that.
    progress->mStoppedAlgos = progress->mRunningAlgos;
    return true;
}

// Asks mRunningAlgoSet, which keeps finished algorithms too, so one exempt algorithm that has
// merely begun is enough. Without an interface nothing is exempt.
bool VYNCaptureModeManager::ranExemptAlgo(const Progress& progress) {
    if (!mAlgoInterfacePtr) return false;
    const std::vector<AlgoType> exempt = mAlgoInterfacePtr->getInterruptExemptionList();
    return std::any_of(exempt.begin(), exempt.end(),
                       [&progress](AlgoType algo) { return progress.mRunningAlgoSet.contains(algo); });
}

// Both need mDeferJobMutex. A cancel lasts until it is withdrawn, for later captures, too.
void VYNCaptureModeManager::cancelAlgos(Progress& progress, const std::vector<AlgoType>& algos) {
    if (!mAlgoInterfacePtr) return;
    // The set gathers what was cancelled over several stop requests, so that withdrawCancels can
    // take it all back in one call.
    progress.mCancelledAlgos.insert(algos.begin(), algos.end());
    mAlgoInterfacePtr->sendCancelStatusToAlgo(progress.mPictralData, algos, true);
}

void VYNCaptureModeManager::withdrawCancels(Progress& progress) {
    const std::vector<AlgoType> algos(progress.mCancelledAlgos.begin(), progress.mCancelledAlgos.end());
    // Emptied at once, so a second withdrawal sends nothing. releaseStoppedAlgos and
    // settleStoppedJob rely on this, as both withdraw for the same job.
    progress.mCancelledAlgos.clear();
    if (mAlgoInterfacePtr && !algos.empty())
        mAlgoInterfacePtr->sendCancelStatusToAlgo(progress.mPictralData, algos, false);
}

// ---- threads

// The job's threads leave the processors to whatever is in the foreground.
void VYNCaptureModeManager::schedCapthreadsForDeferJob(PictralData* data) {
    constexpr int kDefaultLevel = 5, kBackgroundLevel = 2;
    // A job without a level counts as 5 and keeps its threads where they are. Just level 2, on a
    // platform that supports the switch, goes on.
    if (data->param("job_level", kDefaultLevel) != kBackgroundLevel ||
        !VYNDeferJobThreadPolicy::isSupportCamBgThreadGroupSwitch())
        return;
    const Progress* const progress = findWithCopy(data, __func__);
    if (!progress || !progress->mThreadPool) return;
    VYN_TRACE("setThreads2CamBgGroup");
    VYNThreadGroupUtil::getInstance().setThreads2CamBgGroup(progress->mThreadPool->getTids(), CGROUP_ALL);
}

}  // namespace android
