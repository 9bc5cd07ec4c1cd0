// How a replayed job ends: what the capture manager reports, and what the application makes of it.

#include "deferred/VYNDeferJobGoverner.h"

#include "base/VYNPlatform.h"
#include "base/VYNPlatformClients.h"
#include "base/VYNProperties.h"
#include "model/Names.h"
#include "preprocess/VYNPreProcessor.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>

namespace android {

namespace {

constexpr int kJobAction = 216, kJobTimeMs = 16'000;  // for the resource service
constexpr int kOfflineSimulation = 6;

// A missing sequence reads as -1, which onProcessDone takes as the sign of a capture that is no
// job.
int64_t sequenceOf(const PictralData& data) { return data.param<int64_t>("defer_job_sequence_id", -1); }
bool isDeferJob(const PictralData& data) { return data.param("capture_job_type", 0) == 1; }
bool hasJobLevel(const PictralData& data) {
    const int level = data.param("job_level", static_cast<int>(DEFER_LEVEL_NONE));
    return level >= DEFER_LEVEL_1 && level <= DEFER_LEVEL_DEFAULT;
}

std::string algoNames(const std::vector<AlgoType>& algos) {
    std::string names;
    for (const AlgoType algo : algos) names += algoTypeToString(algo) + ",";
    return names;
}

void logStopResult(int64_t jobId, int triggerType, const char* success) {
    VYN_LOGI(LOGIC, "callback stop result: jobId=%ld, triggerType=%d, stopSuccess=%s", jobId, triggerType, success);
}

// Debugging: finished jobs stay, to be replayed again.
bool isOfflineSimulation() {
    return g_PropEnableFlag && vynGetDebugPropInt("persist.sys.state.simulation.flag") == kOfflineSimulation;
}

}  // namespace

// ---- reports of the manager

void VYNDeferJobGoverner::afterStopped(const std::vector<AlgoType>& algos, PictralData* data) {
    VYN_LOGI(LOGIC, "afterStopped E, jobId=%ld, sequence=%ld", data->identity, sequenceOf(*data));
    const std::string names = algoNames(algos);
    // The string may be empty but the pointer is not null, and that is how endUnprocessed tells a
    // stop from a cancel.
    endUnprocessed(data->identity, sequenceOf(*data), &names);
    VYN_LOGI(LOGIC, "afterStopped X");
}

void VYNDeferJobGoverner::afterCanceled(PictralData* data) {
    VYN_LOGI(LOGIC, "afterCanceled E, jobId=%ld, sequence=%ld", data->identity, sequenceOf(*data));
    if (data->identity == -1) return;
    endUnprocessed(data->identity, sequenceOf(*data), nullptr);
    VYN_LOGI(LOGIC, "afterCanceled X");
}

// The job was stopped during its processing, or cancelled (without names). It waits again, unless it was given up while
// it was recorded.
void VYNDeferJobGoverner::endUnprocessed(int64_t jobId, int64_t sequence, const std::string* stoppedAlgos) {
    // Made before the lock guard and so destroyed after it: messages and items put into it wait
    // until mJobMutex is free, since the client may answer with a command that needs it.
    Afterwards after(*this);
    const std::lock_guard lock(mJobMutex);
    const JobPtr job = getJobFromExecutingJobsLocked(jobId, sequence);
    if (!job) return;
    const DeferJobState state = job->getJobState();
    // The report came too late. The job stays in mExecuteJobs, because executeFinal is to end it.
    if (state == DEFER_JOB_PROCESSED) {
        VYN_LOGW(LOGIC, "the picture of job %ld is made already", jobId);
        return;
    }
    // Comes before the state changes, as removeExecutingLocked reads it. The job isn't processed
    // here, so its count of ended processes is kept.
    removeExecutingLocked(job);
    job->mSentToCaptureManager = false;
    VYN_TRACE_ASYNC_END("DeferJob", job->mSequence);
    if (state == DEFER_JOB_CANCELED) {
        VYN_LOGE(LOGIC, "job %p, canceled by app, erasing it", job.get());
        std::erase(mJobs, job);
        after.items.push_back(job->giveUp());
        return;
    }
    // This may drop the job from mJobs when saving is refused. The shared pointer held here keeps
    // its id readable for the messages below.
    saveCacheJobLocked(job, after);

    const std::string id = std::to_string(job->getJobInfo().jobId), type = std::to_string(job->mTriggerType);
    after.tell(CALLBACK_MSG_STOP_RESULT, {"identity", id, "defer_job_need_check_trigger", "1"});
    if (!stoppedAlgos)
        after.tell(CALLBACK_MSG_REPORT_TRACKING,
                   {"identity", id, "tracking_cancel_reason", "app_stopped", "tracking_trigger_timestamp",
                    std::to_string(job->mTriggerTimestamp)});
    // Stops and cancels both get two stop results: the short one above with
    // defer_job_need_check_trigger, and this one with the scene. A stop adds its times and
    // algorithm names; a cancel has sent a tracking message instead.
    std::vector<std::string> result = {"identity",   id,         "defer_job_trigger_type", type,
                                       "stop_scene", mStopScene, "stop_success",           "1"};
    if (stoppedAlgos)
        result.insert(result.end(),
                      {"defer_job_stop_begin_time", std::to_string(mStopBeginTime), "defer_job_stop_end_time",
                       std::to_string(getPresentTime()), "defer_job_stopped_algos", *stoppedAlgos});
    after.tell(CALLBACK_MSG_STOP_RESULT, std::move(result));
    logStopResult(jobId, job->mTriggerType, "1");
}

// From here on the picture is on its way to the application, which will finish the job.
void VYNDeferJobGoverner::onPostProcess(PictralData* data) {
    VYN_LOGI(LOGIC, "onPostProcess E, jobId=%ld, sequence=%ld", data->identity, sequenceOf(*data));
    Afterwards after(*this);
    const std::lock_guard lock(mJobMutex);
    const JobPtr job = getJobFromExecutingJobsLocked(data->identity, sequenceOf(*data));
    if (!job) return;
    const std::string id = std::to_string(job->getJobInfo().jobId);
    // A failed process is reported but doesn't end the job here: it goes on to DEFER_JOB_PROCESSED
    // like a good one.
    if (data->param("defer_job_process_failed", false))
        after.tell(CALLBACK_MSG_NOTIFY_ERROR,
                   {"identity", id, "failed_reason", VYNFileStorage::getFailReasonStr(REASON_PROCESS_DEFERJOB_FAILED)});
    // The stop came too late for this picture, hence stop_success 0. The test must precede the new
    // state, which overwrites DEFER_JOB_STOPPING.
    if (job->getJobState() == DEFER_JOB_STOPPING) {
        after.tell(CALLBACK_MSG_STOP_RESULT,
                   {"identity", id, "defer_job_trigger_type", std::to_string(job->mTriggerType), "stop_scene",
                    mStopScene, "stop_success", "0"});
        logStopResult(data->identity, job->mTriggerType, "0");
    }
    job->mSentToCaptureManager = false;
    job->setJobState(DEFER_JOB_PROCESSED);
    // Keeps a job with the same identity from starting until onProcessDone. Job 123 with sequence
    // 7 leaves the entry 7 to 123; allowNextJobLocked then refuses a ready job 123 until that
    // entry is gone, even if mExecuteJobs is empty.
    mEndingCaptures[job->mSequence] = data->identity;
    job->mAllowNextJob = true;
    mJobCond.notify_one();
    if (job->mDeleted) {  // nobody will finish it
        removeExecutingLocked(job);
        after.items.push_back(job->giveUp());
    }
    VYN_LOGI(LOGIC, "onPostProcess X");
}

void VYNDeferJobGoverner::onProcessStart(PictralData* data) {
    if (!hasJobLevel(*data) || !data->pParamsHolder) return;
    data->pParamsHolder->set("job_zmu_handle",
                             VYNZmu::getInstance().acquireZMUEvent(kJobAction, kJobTimeMs, "cameraDeferjob"));
}

void VYNDeferJobGoverner::onProcessDone(PictralData* data) {
    const bool deferred = isDeferJob(*data);
    VYN_LOGI(LOGIC, "onProcessDone, jobId=%ld, jobSequence=%ld, isDeferJob=%d", data->identity, sequenceOf(*data),
             deferred);
    // Given back ahead of the return below, so that a live capture with a job level releases its
    // handle too. 0 stands for no handle.
    const int event = data->param("job_zmu_handle", 0);
    if (hasJobLevel(*data) && event >= 1) VYNZmu::getInstance().releaseZMU(event);
    // A live capture that its cancel calls a stored one is no job either.
    if (!deferred || sequenceOf(*data) < 0) {
        // Without a start it counts from its request, which this one never had.
        const bool wasCounted = !data->param("begins_with_frame", false) || !data->param("need_clear_pipeline", false);
        // If both flags are set, nothing is taken back; if one or neither is, forgetLiveCapture
        // runs.
        if (wasCounted) forgetLiveCapture();
        return;
    }
    const std::lock_guard lock(mJobMutex);
    // Erasing an unknown sequence does nothing. The wake-up matters because isInManagerLocked or
    // mayJoinLocked may have held back the next job for this entry alone.
    mEndingCaptures.erase(sequenceOf(*data));
    mJobCond.notify_one();
}

void VYNDeferJobGoverner::wakeUpForNextJob(PictralData* data) {
    VYN_LOGI(LOGIC, "wakeUpForNextJob E, jobId=%ld, sequence=%ld", data->identity, sequenceOf(*data));
    const std::lock_guard lock(mJobMutex);
    const JobPtr job = getJobFromExecutingJobsLocked(data->identity, sequenceOf(*data));
    if (!job) return;
    // Lets the next job in while this one is still running; onPostProcess would set the same flag
    // later. The limit of two and the other tests of allowNextJobLocked still apply.
    job->mAllowNextJob = true;
    mJobCond.notify_one();
    VYN_LOGI(LOGIC, "wakeUpForNextJob X");
}

// ---- the end

// The application has got the picture. With a failure text it could not save it, and the job stays.
int VYNDeferJobGoverner::executeFinal(int64_t jobId, const std::string& saveFailure) {
    VYN_LOGI(LOGIC, "deferJobGoverner execute Final E");
    const bool keeps = isOfflineSimulation() || !saveFailure.empty();
    Afterwards after(*this);
    // Outlives the locked block, so that the store and the listener are called without mJobMutex.
    JobPtr done;
    {
        const std::lock_guard lock(mJobMutex);
        const JobPtr job = getJobFromExecutingJobsLocked(jobId, -1);
        if (!job) {
            VYN_LOGE(LOGIC, "job [%ld] not found in mExecuteJobs", jobId);
            return DJ_OK;
        }
        if (const DeferJobState state = job->getJobState(); state != DEFER_JOB_PROCESSED) {
            VYN_LOGI(LOGIC, "job %ld finish with error state: %d", jobId, state);  // its replay will end it
            return DJ_OK;
        }
        // Has to see DEFER_JOB_PROCESSED to clear the count of ended processes, so it comes before
        // saveCacheJobLocked sets the job to waiting.
        removeExecutingLocked(job);
        VYN_TRACE_ASYNC_END("DeferJob", job->mSequence);
        if (keeps) {
            if (saveFailure.empty()) VYN_LOGI(LOGIC, "offline simulation, deferJob change normal");
            saveCacheJobLocked(job, after);
            // A failed save counts against the job; offline simulation puts it back without that.
            if (!saveFailure.empty()) {
                ++job->mFailures;
                VYN_LOGE(LOGIC, "job %ld app save fail!", jobId);
            }
            return DJ_OK;
        }
        VYN_LOGI(LOGIC, "job=%s had finish, remove it", VYNFileStorage::getJobName(job->getJobInfo()).c_str());
        std::erase(mJobs, job);
        VYN_LOGI(LOGIC, "mJobs size %zu", mJobs.size());
        after.items.push_back(job->giveUp());
        done = job;
    }
    VYN_LOGI(LOGIC, "deferJobGoverner Delete jobId %ld", jobId);
    mpVYNIOController->deleteJob(done->getJobInfo(), "finish");
    if (mpDeferJobListener) mpDeferJobListener->onJobDeleted(jobId);
    // Takes one off but stops at 0, where an unsigned decrement would wrap round to 4294967295. If
    // another thread changes the counter first, the exchange fails and reloads times, and the loop
    // tests it again: from 1 it goes to 0, from 0 it isn't entered.
    uint32_t times = mCaptureTimes;
    while (times > 0 && !mCaptureTimes.compare_exchange_weak(times, times - 1)) {
    }
    VYN_LOGI(LOGIC, "deferJobGoverner execute Final X");
    return DJ_OK;
}

// The job can be started again. One from memory goes back to the store, the files of the others are still there. Both
// in one step with the state: a start in between would find items that were already given away.
void VYNDeferJobGoverner::saveCacheJobLocked(const JobPtr& job, Afterwards& after) {
    // A deleted job must not become startable again: its items are given away and its state stays.
    if (job->mDeleted) {
        after.items.push_back(job->giveUp());
        return;
    }
    const int64_t jobId = job->getJobInfo().jobId;
    const bool isCached = job->isCached();
    job->setJobState(DEFER_JOB_WAITING);
    if (isCached) VYN_LOGI(LOGIC, "job [%ld] isCached and not normal end, save it again!", jobId);
    // Only a refusal ends the job; after other results it stays in mJobs as waiting. Saving comes
    // before giveUp, which hands the items over to after.
    if (isCached && job->saveJob() == DeferJob::REFUSED) {
        job->setJobState(DEFER_JOB_CANCELED);
        after.tell(CALLBACK_MSG_NOTIFY_ERROR, {"identity", std::to_string(jobId), "failed_reason",
                                               VYNFileStorage::getFailReasonStr(REASON_FILE_INVALID)});
        std::erase(mJobs, job);
    }
    after.items.push_back(job->giveUp());
    VYN_LOGW(LOGIC, "this jobid %ld do not normal end, no Delete it!", jobId);
}

}  // namespace android
