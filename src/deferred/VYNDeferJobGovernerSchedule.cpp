// Which job comes next, when it may start, and the thread that replays them.

#include "deferred/VYNDeferJobGoverner.h"

#include "base/VYNDeferJobBoostMgr.h"
#include "base/VYNPlatformClients.h"

#include <pictral/VYNCaptureAlgoTriggerProxy.h>
#include <pictral/VYNCoreLog.h>

#include <pthread.h>
#include <sys/resource.h>

#include <algorithm>

namespace android {

namespace {

constexpr int kJobAction = 216;  // for the resource service

// Without a companion interface the call is dropped, so scheduling must not depend on an answer
// from it.
template <class Call>
void trigger(Call call) {
    if (auto* companion = VYNCaptureAlgoTriggerProxy::getInstance()->getAlgoTriggerInterface()) call(*companion);
}

}  // namespace

// ---- the ready list: the next job and one behind it. Order comes from the requests, not from levels.

int VYNDeferJobGoverner::executeStart(const JobInfo& request, int64_t triggerTimestamp, int32_t level,
                                      int64_t adjacentIdentity) {
    VYN_LOGI(LOGIC, "deferJobGoverner executeStart E, jobId=%ld", request.jobId);
    const std::lock_guard lock(mJobMutex);
    // A second start for the front job changes its level at most. A job further back takes the
    // normal path, where setReadyJobLocked takes it out and weighs it again.
    if (request.jobId != 0 && !mReadyJobs.empty() && mReadyJobs.front()->getJobInfo().jobId == request.jobId) {
        DeferJob& job = *mReadyJobs.front();
        const auto isGiven = [](int32_t l) { return l >= DEFER_LEVEL_1 && l <= DEFER_LEVEL_DEFAULT; };
        const int32_t current = job.mProcLevel;
        // The smaller number wins, if both lie in the given range. A job waiting at
        // DEFER_LEVEL_DEFAULT and asked for again at DEFER_LEVEL_1 moves to DEFER_LEVEL_1; in the
        // opposite order it stays there.
        if (isGiven(current) && isGiven(level)) job.mProcLevel = std::min(current, level);
        VYN_LOGI(LOGIC, "already in mReadyJobs %ld cur level: %d, fianl level: %d", request.jobId, current,
                 job.mProcLevel);
        return DJ_OK;
    }
    if (mJobs.empty()) return DJ_OK;
    const int result = updateReadyJobLocked(request, triggerTimestamp, level, adjacentIdentity);
    if (!mReadyJobs.empty()) mJobCond.notify_one();
    VYN_LOGI(LOGIC, "deferJobGoverner executeStart X ret=%d", result);
    return result;
}

int VYNDeferJobGoverner::updateReadyJobLocked(const JobInfo& request, int64_t triggerTimestamp, int32_t level,
                                              int64_t adjacentIdentity) {
    JobPtr job;
    // Id 0 leaves the choice to the strategy. A named id goes into the history before the look-up,
    // so it is remembered even when the job turns out to be unknown or running already.
    if (request.jobId == 0) {
        job = VYNDeferJobTragerStrategy::getStrategy(mHistory, mJobs, request)->getNextJob();
    } else {
        mHistory.requestedJobId = request.jobId;
        job = findJobLocked(request.jobId);
        if (!job) {
            VYN_LOGW(LOGIC, "job %ld not in mJobs", request.jobId);
            return DJ_UNKNOWN_JOB;
        }
        if (const DeferJobState state = job->getJobState(); state != DEFER_JOB_WAITING) {
            VYN_LOGW(LOGIC, "job %ld state %d already running, but app try to START it again", request.jobId, state);
            return DJ_ALREADY_RUNNING;
        }
    }
    if (!job) {
        VYN_LOGE(LOGIC, "Get null job!");
        for (size_t i = 0; i < mJobs.size(); ++i)
            VYN_LOGD(LOGIC, "mJobs[%zu] jobId %ld state %d", i, mJobs[i]->getJobInfo().jobId, mJobs[i]->getJobState());
        return DJ_OK;
    }
    // An id that comes with an adjacentIdentity is not a named request unless its type is 1. With
    // no level given, type 0, id 5 and adjacent 0 give trigger type 1, DEFER_LEVEL_1 and priority
    // 2; with adjacent 4 they give trigger type 0, DEFER_LEVEL_DEFAULT and leave the priority
    // alone.
    const bool isNamed = request.jobType == 1 || (adjacentIdentity == 0 && request.jobId != 0);
    job->mTriggerType = isNamed;
    job->mProcLevel = level != DEFER_LEVEL_NONE ? level : isNamed ? DEFER_LEVEL_1 : DEFER_LEVEL_DEFAULT;
    if (isNamed) job->mTriggerPriority = request.jobType == 1 && request.jobId == 0 ? 1 : 2;
    if (triggerTimestamp != 0) job->mTriggerTimestamp = triggerTimestamp;
    VYN_LOGI(LOGIC, "the job=%s triggerType %d jobaddr %p set mReadyJobs",
             VYNFileStorage::getJobName(job->getJobInfo()).c_str(), job->mTriggerType, job.get());
    setReadyJobLocked(job);
    return DJ_OK;
}

// The newer request takes the last place, unless the application wanted the other job more.
void VYNDeferJobGoverner::setReadyJobLocked(const JobPtr& job) {
    const auto tellRemoved = [](const DeferJob& gone) {
        trigger([&](auto& companion) { companion.onDeferJobRemoved(gone.mSequence); });
    };
    // Taken out first, so that a job can't stand in the list twice. The companion hears of the
    // removal before it hears of the same job as ready again.
    if (std::erase(mReadyJobs, job) != 0) tellRemoved(*job);
    // A second place opens only behind a front job that is no longer waiting. While the front one
    // waits, a new request competes for its place.
    const bool mayAppend =
        mReadyJobs.empty() || (mReadyJobs.size() == 1 && mReadyJobs.front()->getJobState() != DEFER_JOB_WAITING);
    if (!mayAppend) {
        const JobPtr last = mReadyJobs.back();
        // Equal priority lets the newer one win: against a last job of priority 2, a new one of 1
        // is turned away and a new one of 2 replaces it.
        if (job->mTriggerPriority < last->mTriggerPriority) {
            VYN_LOGI(LOGIC, "the jobId %ld priority lower than mReadyJobs.at(%zu) %ld", job->getJobInfo().jobId,
                     mReadyJobs.size() - 1, last->getJobInfo().jobId);
            return;
        }
        mReadyJobs.pop_back();
        tellRemoved(*last);
    }
    mReadyJobs.push_back(job);
    const DeferJobDescription description = job->describe();
    trigger([&](auto& companion) {
        companion.onDeferJobReady(job->mSequence, description.info.jobId, description.captureMode, job->mProcLevel,
                                  description.algoTypes);
    });
}

// ---- the start rule: one job finishes its picture while the next one is replayed

bool VYNDeferJobGoverner::allowNextJobLocked() {
    // This is the wait condition of deferJobRoutine, so code that changes what it reads has to
    // notify mJobCond, or the thread sleeps on. While the front job is held back, the one behind
    // it waits too.
    if (mReadyJobs.empty()) return false;
    if (isInManagerLocked(mReadyJobs.front()->getJobInfo().jobId) || !mayJoinLocked(*mReadyJobs.front())) return false;
    if (mReadyJobs.front()->mTriggerType == 0 && mRtJobCount >= 1) {
        VYN_LOGI(LOGIC, "mRtJobCount=%d not allow next job", mRtJobCount);
        return false;
    }
    if (mExecuteJobs.size() >= 2) {
        VYN_LOGI(LOGIC, "mExecuteJobs.size=%zu, not allow next job", mExecuteJobs.size());
        return false;
    }
    // True for an empty list, so a first job starts at once. Otherwise it depends on the flag that
    // getReadyJobLocked clears and that wakeUpForNextJob or onPostProcess sets.
    const bool allow =
        std::all_of(mExecuteJobs.begin(), mExecuteJobs.end(), [](const JobPtr& job) { return job->mAllowNextJob; });
    VYN_LOGI(LOGIC, "allAllowNextJob=%d", allow);
    return allow;
}

// The manager knows captures by their identity: a second one must not begin while it still ends the first.
bool VYNDeferJobGoverner::isInManagerLocked(int64_t jobId) {
    return std::any_of(mEndingCaptures.begin(), mEndingCaptures.end(),
                       [jobId](const auto& capture) { return capture.second == jobId; });
}

// A job that may end the process must not take another one with it, again and again. The application may still be
// saving that one's picture, but not every marked job waits for it: some confirm two at once.
bool VYNDeferJobGoverner::mayJoinLocked(const DeferJob& next) {
    // From two ended processes on, a job runs alone: it waits until the others have left
    // mExecuteJobs, not just until their pictures are made.
    if (next.mEndedProcesses >= 2 && !mExecuteJobs.empty()) return false;
    const auto isRisky = [](const JobPtr& job) { return job->mEndedProcesses > 0; };
    if (next.mEndedProcesses == 0 && std::none_of(mExecuteJobs.begin(), mExecuteJobs.end(), isRisky)) return true;
    // Reached when the next job or an executing one is marked. If the next has a count of 1 and
    // another is running, it is held; once that one is processed and onProcessDone has removed its
    // capture, the next may start, though the application hasn't finished the other yet.
    return mEndingCaptures.empty() && std::all_of(mExecuteJobs.begin(), mExecuteJobs.end(), [](const JobPtr& job) {
               return job->getJobState() == DEFER_JOB_PROCESSED;
           });
}

// The list must not be empty: deferJobRoutine calls this under the same lock under which
// allowNextJobLocked has just agreed.
VYNDeferJobGoverner::JobPtr VYNDeferJobGoverner::getReadyJobLocked() {
    const JobPtr job = mReadyJobs.front();
    mReadyJobs.erase(mReadyJobs.begin());
    mHistory.lastJob = job->describe();
    VYN_LOGI(LOGIC, "the job: jobId %ld jobaddr %p get from mReadyJobs", mHistory.lastJob.info.jobId, job.get());
    trigger([&](auto& companion) { companion.onDeferJobRemoved(job->mSequence); });
    job->setJobState(DEFER_JOB_RUNNING);
    job->mAllowNextJob = false;
    job->mSentToCaptureManager = false;
    // Has to come before push_back: the job is in state DEFER_JOB_RUNNING by now and could
    // otherwise be found as its own parallel job.
    setParallelJobInfoLocked(*job);
    mExecuteJobs.push_back(job);
    return job;
}

void VYNDeferJobGoverner::setParallelJobInfoLocked(DeferJob& job) {
    job.mParallelJob = {};
    job.mParallelPictureTitle.clear();
    const auto running = std::find_if(mExecuteJobs.begin(), mExecuteJobs.end(),
                                      [](const JobPtr& other) { return other->getJobState() == DEFER_JOB_RUNNING; });
    if (running == mExecuteJobs.end()) return;
    const DeferJobDescription other = (*running)->describe();
    job.mParallelJob = other.info;
    job.mParallelPictureTitle = other.pictureTitle;
}

// By the id, or else by the sequence number: the first one may still be unknown to the manager.
VYNDeferJobGoverner::JobPtr VYNDeferJobGoverner::getJobFromExecutingJobsLocked(int64_t jobId, int64_t sequence) {
    const auto find = [this](auto matches) {
        const auto found = std::find_if(mExecuteJobs.begin(), mExecuteJobs.end(), matches);
        return found == mExecuteJobs.end() ? nullptr : *found;
    };
    if (JobPtr job = find([jobId](const JobPtr& job) { return job->getJobInfo().jobId == jobId; })) return job;
    VYN_LOGW(LOGIC, "job not found in mExecuteJobs by jobId=%ld, try to find by sequence=%ld", jobId, sequence);
    JobPtr job = find([sequence](const JobPtr& job) { return job->mSequence == sequence; });
    if (!job) VYN_LOGE(LOGIC, "job [%ld, %ld] not found in mExecuteJobs", jobId, sequence);
    return job;
}

// Callers take the job out before they change its state: the count of ended processes goes back to
// 0 only if the state is still DEFER_JOB_PROCESSED here, and markJob must get the count after
// that.
void VYNDeferJobGoverner::removeExecutingLocked(const JobPtr& job) {
    std::erase(mExecuteJobs, job);
    if (job->getJobState() == DEFER_JOB_PROCESSED) job->mEndedProcesses = 0;  // it was not the reason
    mpVYNIOController->markJob(job->getJobInfo(), job->mEndedProcesses);
    mJobCond.notify_one();
}

void VYNDeferJobGoverner::forgetHistoryLocked() {
    mHistory.requestedJobId = 0;
    mHistory.lastJob = {};
}

// ---- the job thread

void VYNDeferJobGoverner::deferJobRoutine() {
    // Runs on the thread itself, because a target of 0 in setpriority means the caller.
    if (const int nice = VYNDeferJobThreadPolicy::getDeferJobRoutinePriority(); nice != 0)
        setpriority(PRIO_PROCESS, 0, nice);
    pthread_setname_np(pthread_self(), "DeferJobRoutine");
    for (;;) {
        // Declared outside the locked block: the replay itself runs without mJobMutex, which
        // executeStart and the reports of the capture manager need.
        JobPtr job;
        {
            std::unique_lock lock(mJobMutex);
            VYN_TRACE("WaitAllowNextJob");
            // A stop wins over a ready job, and jobs still in the list are left there.
            mJobCond.wait(lock, [this] { return mStopped || allowNextJobLocked(); });
            if (mStopped) return;
            job = getReadyJobLocked();
        }
        const int event = VYNZmu::getInstance().acquireZMUEvent(kJobAction, -1, "cameraDeferjob");
        doOneJob(job);
        VYNZmu::getInstance().releaseZMU(event);
    }
}

}  // namespace android
