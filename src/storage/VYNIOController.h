#pragma once

#include "storage/VYNFileStorage.h"

#include <pictral/VYNThreadPool.h>

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace android {

// The front of the job store. It holds a few jobs in memory, writes the others to disk, gives a job back from wherever
// it is, and deletes it. Every operation is safe from any thread. All requests are handled by one thread, in order, and
// each sees the effects of the reads and writes before it; the disk work runs on pools.
//
// The callback comes from these threads, never with a lock of this class held. It must not call the waiting operations.
class VYNIOController {
public:
    VYNIOController(VYNDataCallback callback, std::string root);
    // Writes the jobs in memory to disk and waits for everything. No callback follows.
    ~VYNIOController();
    VYNIOController(const VYNIOController&) = delete;
    VYNIOController& operator=(const VYNIOController&) = delete;

    void init(const KV& params);  // once; later calls do nothing
    void updateEnvParams(const KV& params);
    void setCacheMaxCnt(uint64_t count) { mCacheMaxCnt = count; }  // jobs that may stay in memory

    // Takes over what the items of one whole job name. False: nothing was taken, the caller releases them.
    bool saveJob(const std::vector<CacheItem>& items);
    // Waits for the job. result: an IOResultType; source: a DeferDataSource, untouched when nothing was read. Items read
    // from disk come to onItem first, on the reading threads; then all are in out, in no order. After a failure out
    // holds what could be read, which is the caller's, too.
    int loadJob(const JobInfo& job, std::vector<CacheItem>& out, int32_t& result, int32_t& source,
                VYNFileStorage::ItemFunction onItem);
    void deleteJob(const JobInfo& job, std::string reason);    // from disk and from memory
    void markJob(const JobInfo& job, int32_t endedProcesses);  // see VYNFileStorage::setEndedProcesses
    void preloadJob(const JobInfo& job);
    // Writes every job in memory. Waiting ends when they are on disk; the client has then heard of those that could not
    // be written, and hasCache tells whether one is still in memory.
    void forcewriteJob(bool wait);
    void startCapture();

    int64_t getMemSize() const { return mMemMap.sum(); }  // bytes of jobs in memory
    int32_t getHoldBuffers(int32_t hash) const { return mBufMap.get(hash); }
    // A job would go with the process: it waits in memory, or is still being written.
    bool hasCache() const { return mMemMap.hasOther(mReadyJob); }

    // ---- results of the pre-processor. They never wait for task files. done comes from the pool's thread.
    enum PreProcIOType : int32_t { PRE_PROC_READ = 0, PRE_PROC_WRITE = 1 };
    void asyncSavePreProcessResult(VYNPreProcessorResult* result, const JobInfo& job,
                                   VYNFileStorage::ResultFunction done);
    void asyncLoadPreProcessResult(const JobInfo& job, VYNFileStorage::ResultFunction done);
    void syncLoadPreProcessResult(const JobInfo& job, VYNFileStorage::ResultFunction done);
    void deletePreProcessResult(const JobInfo& job) { VYNFileStorage::deletePreRes(job, mRoot); }  // at once
    void flushPreProcessResultIO(PreProcIOType type);  // until nothing of the kind is waiting or running

private:
    enum RequestType : int32_t { SAVE, PRELOAD, FETCH, DELETE, FORCEWRITE, STARTCAPTURE, MARK, INVALID, END };
    struct Request;
    class RequestQueue {
    public:
        RequestQueue();
        ~RequestQueue();
        void push(std::unique_ptr<Request> request);
        void pushAndWait(std::unique_ptr<Request> request);  // until it has been handled
        std::unique_ptr<Request> pop();

    private:
        std::mutex mMutex;  // over mRequests
        std::condition_variable mFilled;
        std::deque<std::unique_ptr<Request>> mRequests;
    };
    // Jobs in memory. Only the request thread changes a table, but for the ready table, which the read pool fills.
    struct Table {
        std::mutex mutex;  // over items
        std::vector<CacheItem> items;
    };

    void ioRoutine();
    void handle(Request& request);
    void processSaveRequest(Request& request);
    void processPreloadRequest(const JobInfo& job);
    void processFetchRequest(Request& request);
    void processDeleteRequest(const JobInfo& job, const std::string& reason);
    void processForceRequest(bool wait);

    // Writing. False: there is no directory for the job, or the store doesn't name the system's build. It stays in the
    // table.
    bool writeJob(Table& table, int64_t jobId);
    void writeAllJobs(Table& table);

    bool takeFromTable(Table& table, Request& request, const char* name);
    bool takeReadyJob(Request& request);
    void readFromDisk(Request& request);
    std::shared_ptr<ReadLeft> startReading(const JobInfo& job, const std::vector<Task>& tasks,
                                           std::vector<CacheItem>* out, std::mutex* outLock,
                                           const VYNFileStorage::ItemFunction& onItem);
    void reportRead(const JobInfo& job, const std::vector<Task>& tasks);
    bool moveToLockTable(int64_t jobId);

    // Drops a job from a table. The client closes its images.
    void dropJob(Table& table, int64_t jobId);
    void forgetJob(const std::vector<CacheItem>& items);  // no longer in memory, for the figures

    bool isKept(const std::string& reason) const;
    void keepJob(const JobInfo& job, std::string reason);
    void unpackJob(const std::string& jobDir, const std::string& outDir, const std::string& name);
    size_t keepLimit(const std::string& reason);

    const VYNDataCallback mCallback;
    const std::string mRoot;
    int32_t mKeepMode;
    bool mCacheDisabled, mUnpackKept;
    std::map<std::string, size_t> mKeepLimits;  // by reason; the request thread's, as is the next one
    bool mIsBuildNamed = false;                 // in the store, else the next process takes its jobs for outdated
    std::atomic<uint64_t> mCacheMaxCnt = 1;
    std::once_flag mInitOnce;

    // Lock order: cache table, lock table. The ready table's mutex is held alone.
    Table mCacheTable;                   // saved, in the order of saving
    Table mLockTable;                    // at most one job, which stays in memory until it is fetched
    Table mReadyTable;                   // at most one job, read ahead
    std::atomic<int64_t> mReadyJob = 0;  // which one
    MemMap mMemMap;
    BufMap mBufMap;
    EnvParams mEnv;

    RequestQueue mRequests;
    VYNThreadPool mWritePool, mReadPool, mResultWritePool, mResultReadPool;
    std::thread mThread;
};

}  // namespace android
using android::VYNIOController;
