#pragma once

#include "preprocess/Accessor.h"
#include "preprocess/PreProcPipeline.h"

#include <pictral/VYNMemTrace.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace android::VYNPreProcessorCore {

struct TracedDelete {
    template <class T>
    void operator()(T* object) const {
        VYN_DELETE(object);
    }
};
using RecordRef = std::unique_ptr<PictralData, TracedDelete>;

// A reference frame that waits to be looked at, or is being looked at.
struct PendingJob {
    // Called once at the end, whether the job ran or not.
    using Released = std::function<void(std::shared_ptr<PreProcPipeline> pipeline, VYNCapMode mode)>;

    PendingJob(int64_t id, RecordRef work, std::shared_ptr<PreProcPipeline> steps, std::unique_ptr<Accessor> gate,
               Released released);
    ~PendingJob();
    PendingJob(const PendingJob&) = delete;
    PendingJob& operator=(const PendingJob&) = delete;

    const int64_t jobId;
    const RecordRef record;
    const std::shared_ptr<PreProcPipeline> pipeline;
    const std::unique_ptr<Accessor> accessor;

private:
    const Released mReleased;
};
using JobRef = std::unique_ptr<PendingJob>;

// The newest job goes first; the oldest one is dropped when there is no room. States are reported under the lock, so
// that they come in the order of the events. The observer must not call back.
class PendingJobQueue {
public:
    using StateFunc = std::function<void(int64_t jobId)>;

    explicit PendingJobQueue(size_t capacity) : mCapacity(capacity) {}

    bool addJob(JobRef& job, const StateFunc& added, const StateFunc& dropped);  // false: it is there already
    // acquired runs first, under the lock, also without a job.
    JobRef getJob(const StateFunc& taken, const std::function<void()>& acquired);
    JobRef removeJob(int64_t jobId, const StateFunc& removed);
    void clearJobs(const std::function<void(const std::vector<int64_t>&)>& cleared);
    // Both without the lock: the task thread asks under one of its own.
    size_t size() const { return mSize; }
    bool empty() const { return mSize == 0; }

private:
    const size_t mCapacity;
    std::atomic<size_t> mSize{0};
    std::mutex mMutex;         // over mJobs
    std::deque<JobRef> mJobs;  // the oldest first
};

}  // namespace android::VYNPreProcessorCore
