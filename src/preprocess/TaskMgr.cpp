/*
 * Runs pending jobs on a single thread. The thread sleeps until it is started, unblocked and has a
 * job waiting, then registers a result, runs the job's pipeline and saves or deletes that result.
 * mWaitMutex guards the flags that let a job be taken; mJobMutex guards the running job, so that
 * other threads can cancel it or open its gate. mJobMutex is free during the run itself and is
 * taken again for the ending, so a cancel either comes in time to discard the result or finds no
 * job.
 */
#include "preprocess/TaskMgr.h"

#include <pictral/VYNCoreLog.h>

#include <pthread.h>

#include <chrono>
#include <exception>
#include <utility>

namespace android::VYNPreProcessorCore {

TaskMgr::TaskMgr(IJobObserver& observer, DataMgr& data)
    : mObserver(observer), mData(data), mThread(&TaskMgr::taskRoutine, this) {}

TaskMgr::~TaskMgr() {
    VYN_LOGI(PRE_PROC, "E");
    {
        const std::lock_guard lock(mWaitMutex);
        // Set under the mutex, so that the thread can't miss it between testing its condition and
        // falling asleep.
        mEnding = true;
    }
    mChanged.notify_one();
    cancelIfNotMatch(0);
    mThread.join();
    VYN_LOGI(PRE_PROC, "X");
}

// ---- the thread

void TaskMgr::taskRoutine() {
    pthread_setname_np(pthread_self(), "VYNPreprocessor");
    VYN_LOGI(PRE_PROC, "[ taskRoutine ] loop start");
    for (;;) {
        {
            std::unique_lock lock(mWaitMutex);
            mChanged.wait(lock,
                          [this] { return mEnding || (mbRunning && mExtBlockFlags == 0 && mData.hasPendingJob()); });
            // Comes before anything else, so a stopped or blocked thread ends too, and waiting
            // jobs are left in the queue.
            if (mEnding) return;
        }
        // Not locked yet: acquirePendingJob does that through the callback, which keeps the order
        // of the queue's lock before this one.
        std::unique_lock jobLock(mJobMutex, std::defer_lock);
        JobRef job = mData.acquirePendingJob([&jobLock] { jobLock.lock(); });
        if (job)
            runJob(jobLock, std::move(job));
        else
            VYN_LOGE(PRE_PROC, "[ taskRoutine ] Invalid job !!");
    }
}

// The job is held from its queue until it can be cancelled.
void TaskMgr::runJob(std::unique_lock<std::mutex>& jobLock, JobRef job) {
    const int64_t jobId = job->jobId;
    VYN_TRACE("taskRoutine_job:%ld", long{jobId});
    VYN_LOGI(PRE_PROC, "[ taskRoutine ] Begin: job[%ld]", long{jobId});
    const auto begin = std::chrono::steady_clock::now();
    const ResultRef result = std::make_shared<VYNPreProcessorResult>(jobId, false);
    if (!mData.addProcessResult(result)) {
        VYN_LOGE(PRE_PROC, "[ taskRoutine ] Invalid result ref !!");
        mObserver.onJobStateChanged(jobId, PreProcJobState::CACHE);  // which has it already
        jobLock.unlock();
        return;
    }
    job->record->preProcResult = result->share();  // the replay may take the other one, and end first
    // A plain pointer to a job that this function owns, so it must be cleared under mJobMutex
    // before the function returns.
    mRunningJob = job.get();
    {
        // The destructor sets mEnding first and looks for a running job afterwards. Either it
        // finds this job or the flag is seen here.
        const std::lock_guard lock(mWaitMutex);
        if (mEnding) job->pipeline->cancel();  // its end came before it could be cancelled
    }
    jobLock.unlock();

    // A job that is already cancelled doesn't stop at the gate; its pipeline then returns without
    // running a step.
    if (!job->pipeline->isSetCancelled()) job->accessor->checkAccess();
    // Remains FAILED when the pipeline throws. An exception that left the thread's function would
    // end the process.
    PreProcResultType outcome = PreProcResultType::FAILED;
    try {
        outcome = job->pipeline->process(job->record.get());
    } catch (const std::exception& error) {
        VYN_LOGE(PRE_PROC, "job[%ld]: %s", long{jobId}, error.what());
    }
    // A pipeline whose algorithms aren't loaded succeeds without producing anything, so the nodes
    // in the result are counted too.
    const bool isDone = outcome == PreProcResultType::SUCCESS && result->getNodeCount() > 0;
    if (isDone)
        result->setCompleted();
    else
        result->setEnded();
    job->record->preProcResult.reset();

    jobLock.lock();
    // Asked again under the lock, because a cancel may have come after the pipeline returned
    // SUCCESS.
    if (!isDone || job->pipeline->isSetCancelled())
        mData.deleteProcessResult(jobId);
    else
        mData.saveProcessResult(result);
    mRunningJob = nullptr;
    jobLock.unlock();
    const auto cost = std::chrono::steady_clock::now() - begin;
    VYN_LOGI(PRE_PROC, "[ taskRoutine ] End: [%ld] cost: %lld ms", long{jobId},
             static_cast<long long>(std::chrono::duration_cast<std::chrono::milliseconds>(cost).count()));
}

// ---- control

void TaskMgr::start() {
    {
        const std::lock_guard lock(mWaitMutex);
        VYN_LOGI(PRE_PROC, "mbRunning: %d", mbRunning);
        if (std::exchange(mbRunning, true)) return;
    }
    mChanged.notify_one();
}

void TaskMgr::stop(int64_t jobId) {
    {
        const std::lock_guard lock(mWaitMutex);
        VYN_LOGI(PRE_PROC, "mbRunning: %d", mbRunning);
        // When already stopped, nothing is cancelled either, whatever the job id.
        if (!std::exchange(mbRunning, false)) return;
    }
    // The flag is down by now, so the thread doesn't take the next job once this one is cancelled.
    cancelIfNotMatch(jobId);
}

// Needs mJobMutex.
void TaskMgr::cancelRunningJob() {
    VYN_LOGI(PRE_PROC, "cancel running job[%ld] X", long{mRunningJob->jobId});
    mObserver.onJobStateChanged(mRunningJob->jobId, PreProcJobState::CANCELLING);
    // In the other order the thread could pass the gate and start a step before the flag is set.
    mRunningJob->pipeline->cancel();  // before the gate opens
    mRunningJob->accessor->forceAccess();
}

bool TaskMgr::cancel(int64_t jobId) {
    const std::lock_guard lock(mJobMutex);
    VYN_LOGI(PRE_PROC, "job[%ld] E", long{jobId});
    if (!mRunningJob || mRunningJob->jobId != jobId) return false;
    cancelRunningJob();
    return true;
}

void TaskMgr::cancelIfNotMatch(int64_t jobId) {
    const std::lock_guard lock(mJobMutex);
    VYN_LOGI(PRE_PROC, "job[%ld] E", long{jobId});
    if (mRunningJob && mRunningJob->jobId != jobId) cancelRunningJob();
}

void TaskMgr::setExtBlock(ExtendBlockTag tag, bool isBlocked) { setModulesBlock({tag}, isBlocked); }

void TaskMgr::setModulesBlock(const std::vector<ExtendBlockTag>& tags, bool isBlocked) {
    uint32_t bits = 0;
    for (const ExtendBlockTag tag : tags) bits |= 1u << tag;
    {
        const std::lock_guard lock(mWaitMutex);
        // QUICK_TASK is bit value 1 and PENDING_JOB 2. With both set, the flags are 3; lifting
        // PENDING_JOB leaves 1, and the thread stays blocked.
        mExtBlockFlags = isBlocked ? mExtBlockFlags | bits : mExtBlockFlags & ~bits;
        VYN_LOGI(PRE_PROC, "mExtBlockFlags: %d", mExtBlockFlags);
    }
    mChanged.notify_one();
}

void TaskMgr::forceAccessRunningJob(int64_t jobId) {
    const std::lock_guard lock(mJobMutex);
    VYN_LOGI(PRE_PROC, "job[%ld] E", long{jobId});
    if (!mRunningJob || mRunningJob->jobId != jobId) return;
    // Only opens the gate; the job goes on and keeps its result.
    mRunningJob->accessor->forceAccess();
    VYN_LOGI(PRE_PROC, "forceAccess running job[%ld] X", long{jobId});
}

}  // namespace android::VYNPreProcessorCore
