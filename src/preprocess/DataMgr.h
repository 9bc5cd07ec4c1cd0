#pragma once

#include "preprocess/DelayedCalls.h"
#include "preprocess/JobStateMgr.h"
#include "preprocess/PendingJobQueue.h"
#include "preprocess/PreProcessResultCache.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

namespace android {
class VYNIOController;
}

namespace android::VYNPreProcessorCore {

// What the pre-processor holds of a job, from its reference frame until the job's replay takes the result: waiting
// jobs, results in memory and in the store, and copies of those that were handed out, in case the replay is stopped.
// Any thread. Locks: the queue's or the cache's, then mMutex, then those of the observer.
class DataMgr {
public:
    DataMgr(IJobObserver& observer, VYNIOController* store, DelayedCalls& calls);
    ~DataMgr();  // waits for the store
    DataMgr(const DataMgr&) = delete;
    DataMgr& operator=(const DataMgr&) = delete;

    // Five seconds after the job's end its steps are released, whatever became of it.
    void addPendingJob(RecordRef record, std::shared_ptr<PreProcPipeline> pipeline, std::unique_ptr<Accessor> accessor);
    JobRef acquirePendingJob(const std::function<void()>& acquired);
    void removePendingJob(int64_t jobId);
    void clearPendingJobQ();
    bool hasPendingJob() const { return !mPendingJobs.empty(); }

    bool addProcessResult(const ResultRef& result);       // false: the job has one
    bool loadProcessResult(int64_t jobId, bool isAsync);  // from the store into memory; true also when it is there
    void saveProcessResult(const ResultRef& result);      // outlives the process; nothing when the replay has taken it
    // It may still be filled; null without one.
    ResultRef fetchProcessResult(int64_t jobId);
    void deleteProcessResult(int64_t jobId);
    void backupProcessResult(int64_t jobId);  // the replay that has taken it was stopped

private:
    void report(int64_t jobId, PreProcJobState state) { mObserver.onJobStateChanged(jobId, state); }
    enum class File { WRITING, WRITING_ALONE, WRITTEN };  // alone: no longer in memory
    void handleCacheOverflow(ResultRef result);
    void write(const ResultRef& result, File state);
    void resultWritten(int64_t jobId, bool isWritten);
    ResultRef popResult(int64_t jobId);

    IJobObserver& mObserver;
    VYNIOController* const mStore;
    DelayedCalls& mCalls;
    PendingJobQueue mPendingJobs;
    PreProcessResultCache mResults;
    std::mutex mMutex;  // over the next two
    std::map<int64_t, ResultRef> mCopies;
    std::map<int64_t, File> mFiles;  // of this process's results, without those that were deleted meanwhile
};

}  // namespace android::VYNPreProcessorCore
