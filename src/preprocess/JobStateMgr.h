#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <unordered_map>
#include <vector>

namespace android::VYNPreProcessorCore {

enum class PreProcJobState : int32_t {
    NONE,               // not known; never stored
    PENDING,            // waits for the task thread
    PROCESSING,         // taken by it
    CACHE,              // its result is in memory, and may still be filling
    CANCELLING,         // its run was told to stop
    WRITING,            // its result goes to the store
    READING,            // its result comes from the store
    DONE_FILE,          // its result is only in the store
    DONE_FILE_GUARDED,  // a request only: back to DONE_FILE, the file is still there
    REMOVED             // a request only: the job leaves the table
};

// Hears of every change that the parts of the pre-processor make to jobs, often under their locks.
class IJobObserver {
public:
    virtual ~IJobObserver() = default;
    virtual bool onJobStateChanged(int64_t jobId, PreProcJobState state) = 0;  // false: refused
    virtual void onJobStateChanged(const std::vector<int64_t>& jobIds, PreProcJobState state) = 0;
};

// The one place that says whether an event may change a job. Its lock is the innermost of the pre-processor.
class JobStateMgr {
public:
    static const char* nameOf(PreProcJobState state);
    static bool isValidStateTransition(PreProcJobState from, PreProcJobState to);
    static bool isAvailableState(PreProcJobState state);  // the result exists, or is being made or moved
    static bool isFinalState(PreProcJobState state) { return state == PreProcJobState::REMOVED; }
    static PreProcJobState transformGuardState(PreProcJobState state);  // what is stored for a request

    bool setJobState(int64_t jobId, PreProcJobState state);  // false: refused, nothing changed
    PreProcJobState getJobState(int64_t jobId) const;
    bool hasJob(int64_t jobId) const { return getJobState(jobId) != PreProcJobState::NONE; }
    bool checkJobAvailable(int64_t jobId) const { return isAvailableState(getJobState(jobId)); }
    int64_t getProcessJobId() const;  // a job that is PROCESSING; 0 when there is none
    size_t getJobCount() const;
    void clear();

private:
    mutable std::mutex mMutex;  // over mStates
    std::unordered_map<int64_t, PreProcJobState> mStates;
};

}  // namespace android::VYNPreProcessorCore
