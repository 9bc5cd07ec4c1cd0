/*
 * Holds the waiting jobs in a deque, added at the back and taken from the back, while the front
 * gives way when the queue is full. Each method changes the deque, updates mSize and reports
 * through its callback under mMutex. Ownership moves with the JobRef: to the queue, to the caller,
 * or to a local that is destroyed after the unlock.
 */
#include "preprocess/PendingJobQueue.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>

namespace android::VYNPreProcessorCore {

PendingJob::PendingJob(int64_t id, RecordRef work, std::shared_ptr<PreProcPipeline> steps,
                       std::unique_ptr<Accessor> gate, Released released)
    : jobId(id),
      record(std::move(work)),
      pipeline(std::move(steps)),
      accessor(std::move(gate)),
      mReleased(std::move(released)) {
    VYN_LOGE(LOGIC, "[ PendingJob ] [%ld]: construct", long{jobId});
    // The job counts as a user from here on, so the pipeline must not be null. The destructor
    // hands the same pipeline to mReleased.
    pipeline->addUser();
}

PendingJob::~PendingJob() {
    VYN_LOGE(LOGIC, "[ PendingJob ] [%ld]: release", long{jobId});
    mReleased(pipeline, record->capMode);
}

bool PendingJobQueue::addJob(JobRef& job, const StateFunc& added, const StateFunc& dropped) {
    // Declared before the lock and therefore destroyed after it: the destructor of a job calls
    // mReleased, which then does not run under mMutex.
    JobRef oldest;  // goes after the lock
    const std::lock_guard lock(mMutex);
    const int64_t id = job->jobId;
    if (std::any_of(mJobs.begin(), mJobs.end(), [id](const JobRef& other) { return other->jobId == id; })) {
        VYN_LOGE(LOGIC, "error add same job!!!");
        return false;
    }
    // With a capacity of 3 and jobs 1, 2, 3 waiting, job 4 pushes out job 1. The check for
    // duplicates comes first, so a refused job costs no other its place and stays with the caller.
    if (mJobs.size() >= mCapacity) {
        oldest = std::move(mJobs.front());
        mJobs.pop_front();
    }
    mJobs.push_back(std::move(job));
    mSize = mJobs.size();
    VYN_LOGI(PRE_PROC, "[ PendingQ ] [%zu]: in job[%ld], pop job[%ld]", mJobs.size(), long{id},
             oldest ? long{oldest->jobId} : 0);
    added(id);
    if (oldest) dropped(oldest->jobId);
    return true;
}

JobRef PendingJobQueue::getJob(const StateFunc& taken, const std::function<void()>& acquired) {
    const std::lock_guard lock(mMutex);
    acquired();
    if (mJobs.empty()) return nullptr;
    JobRef job = std::move(mJobs.back());
    mJobs.pop_back();
    mSize = mJobs.size();
    VYN_LOGI(PRE_PROC, "[ PendingQ ] [%zu]: pop item %ld", mJobs.size(), long{job->jobId});
    taken(job->jobId);
    return job;
}

JobRef PendingJobQueue::removeJob(int64_t jobId, const StateFunc& removed) {
    const std::lock_guard lock(mMutex);
    const auto found =
        std::find_if(mJobs.begin(), mJobs.end(), [jobId](const JobRef& job) { return job->jobId == jobId; });
    if (found == mJobs.end()) return nullptr;
    JobRef job = std::move(*found);
    mJobs.erase(found);
    mSize = mJobs.size();
    VYN_LOGI(PRE_PROC, "[ PendingQ ] [%zu]: pop job[%ld]", mJobs.size(), long{jobId});
    removed(jobId);
    return job;
}

void PendingJobQueue::clearJobs(const std::function<void(const std::vector<int64_t>&)>& cleared) {
    std::deque<JobRef> jobs;  // go after the lock
    const std::lock_guard lock(mMutex);
    VYN_LOGI(PRE_PROC, "[ PendingQ ] [%zu]: start clear", mJobs.size());
    if (mJobs.empty()) return;
    jobs.swap(mJobs);
    mSize = 0;
    std::vector<int64_t> ids;
    for (const JobRef& job : jobs) ids.push_back(job->jobId);
    cleared(ids);
}

}  // namespace android::VYNPreProcessorCore
