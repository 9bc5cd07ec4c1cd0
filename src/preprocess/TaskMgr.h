#pragma once

#include "preprocess/DataMgr.h"

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

namespace android::VYNPreProcessorCore {

// The thread that runs waiting jobs, one after the other. Lock order: the queue's lock, then mJobMutex, then the
// cache's; no other lock is taken under mWaitMutex.
class TaskMgr {
public:
    enum ExtendBlockTag : uint32_t { QUICK_TASK = 0, PENDING_JOB = 1 };

    TaskMgr(IJobObserver& observer, DataMgr& data);
    ~TaskMgr();  // cancels the running job and waits for it
    TaskMgr(const TaskMgr&) = delete;
    TaskMgr& operator=(const TaskMgr&) = delete;

    void start();
    void stop(int64_t jobId);    // takes no further job; one that runs goes on only if it is this one
    bool cancel(int64_t jobId);  // false: it doesn't run
    void cancelIfNotMatch(int64_t jobId);
    void setExtBlock(ExtendBlockTag tag, bool isBlocked);  // no job is taken while a tag is set
    void setModulesBlock(const std::vector<ExtendBlockTag>& tags, bool isBlocked);  // all at once
    void forceAccessRunningJob(int64_t jobId);

private:
    void taskRoutine();
    void runJob(std::unique_lock<std::mutex>& jobLock, JobRef job);
    void cancelRunningJob();

    IJobObserver& mObserver;
    DataMgr& mData;
    std::mutex mWaitMutex;  // over the next four
    std::condition_variable mChanged;
    uint32_t mExtBlockFlags = 0;
    bool mbRunning = false;
    bool mEnding = false;
    std::mutex mJobMutex;               // over mRunningJob
    PendingJob* mRunningJob = nullptr;  // the thread's
    std::thread mThread;                // the last member: it uses the others
};

}  // namespace android::VYNPreProcessorCore
