/*
 * Turns calls from many threads into requests, which one thread takes from a queue and handles one
 * after another. A saved job waits in the cache table until room is needed, a capture starts or a
 * flush is asked for; then its items go to the write pool. The memory and buffer figures rise in
 * saveJob() before the request is queued, and fall when the job is written or dropped. Results of
 * the pre-processor bypass the queue and use two pools of their own. On destruction the jobs are
 * written first, then the thread ends, then the pools are drained and the tables released.
 */
#include "storage/VYNIOController.h"

#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "storage/VYNIOControllerRequest.h"

#include <pictral/VYNCoreLog.h>

#include <pthread.h>

#include <set>
#include <utility>

namespace android {
namespace {

// Compared with total_memory in init(): above it two jobs may stay in memory, up to and including
// it one.
constexpr int64_t kMemoryForTwoJobs = 14'000'000'000;

int32_t readProperty(const char* name, int32_t def) { return parseNumber<int32_t>(vynGetProp(name), def); }

// 0: deleted jobs are deleted; 1: those are kept that neither ended well nor lost their photo; 2: all are kept.
int32_t readKeepMode() {
    // -1 stands for a property that isn't set. Any value from 0 up is taken as it is and overrides
    // the choice below.
    const int32_t mode = readProperty("vendor.kelmar.camera.debug.keep_raw_data", -1);
    if (mode >= 0) return mode;
    return isMpVersion() ? 0 : isInfoLogEnable() ? 2 : 1;
}

}  // namespace

// ---- the queue

VYNIOController::RequestQueue::RequestQueue() = default;
// Defined here because the header only declares Request, and destroying the queued pointers needs
// the complete type.
VYNIOController::RequestQueue::~RequestQueue() = default;

void VYNIOController::RequestQueue::push(std::unique_ptr<Request> request) {
    {
        const std::lock_guard lock(mMutex);
        mRequests.push_back(std::move(request));
    }
    // Notified after the lock is gone, so the woken thread doesn't run into it. One wake-up is
    // enough, as only ioRoutine() pops.
    mFilled.notify_one();
}

void VYNIOController::RequestQueue::pushAndWait(std::unique_ptr<Request> request) {
    // The future must be taken before the push: afterwards the request belongs to the queue and
    // may already be handled and freed.
    std::future<void> handled = request->handled.emplace().get_future();
    push(std::move(request));
    // Called on the request thread this would wait forever, since that thread is the one to set
    // the promise.
    handled.wait();
}

std::unique_ptr<VYNIOController::Request> VYNIOController::RequestQueue::pop() {
    std::unique_lock lock(mMutex);
    // Sleeps while the queue is empty; the condition also covers wake-ups without a request.
    mFilled.wait(lock, [this] { return !mRequests.empty(); });
    std::unique_ptr<Request> request = std::move(mRequests.front());
    mRequests.pop_front();
    return request;
}

// ---- life

VYNIOController::VYNIOController(VYNDataCallback callback, std::string root)
    : mCallback(callback),
      mRoot(std::move(root)),
      mKeepMode(readKeepMode()),
      mCacheDisabled(readProperty("vendor.kelmar.camera.debug.disable_cache", 0) != 0),
      mUnpackKept(readProperty("vendor.kelmar.camera.debug.keep_raw_data.unpack", 0) != 0),
      mWritePool(3, "IOWContPool_"),
      mReadPool(2, "IORContPool_"),
      mResultWritePool(1, "IOPWContPool_"),
      mResultReadPool(1, "IOPRContPool_") {
    // Other processes get the directory later, when writeJob() makes it for the first job to be
    // stored.
    if (VYNUtils::isSystemCamera()) {
        VYNFileStorage::createDirectory(mRoot);
        VYN_LOGI(LOGIC, "VYNIOController, create dir done");
    }
    // Started last, because the thread uses the tables, pools and settings as soon as a request
    // arrives.
    mThread = std::thread([this] { ioRoutine(); });
}

VYNIOController::~VYNIOController() {
    // Waits until the write pool is done, which is why that pool is missing from the loop below.
    forcewriteJob(true);
    // Queued behind the earlier requests, so they are still handled before the thread ends.
    mRequests.push(std::make_unique<Request>(END));
    mThread.join();
    // The read pool may still be filling the ready table, so it has to be idle before the tables
    // are walked without their locks.
    for (VYNThreadPool* pool : {&mReadPool, &mResultReadPool, &mResultWritePool}) pool->waitAllWorkDone();
    // What could not be written, and what is on disk anyway.
    for (Table* table : {&mCacheTable, &mLockTable, &mReadyTable})
        for (const CacheItem& item : table->items) VYNFileStorage::releaseOneTask(item, mCallback);
}

void VYNIOController::init(const KV& params) {
    std::call_once(mInitOnce, [&] {
        // A first call without total_memory reads 0, leaves the limit at 1 and still uses up the
        // only chance to set it here.
        const int64_t totalMemory = getValue(params, "total_memory", 0);
        if (totalMemory <= kMemoryForTwoJobs) return;
        mCacheMaxCnt = 2;
        VYN_LOGI(LOGIC, "totalMem = %lld mCacheMaxCnt = %zu", (long long)totalMemory, size_t{mCacheMaxCnt});
    });
}

void VYNIOController::updateEnvParams(const KV& params) { VYNFileStorage::updateEnvParams(params, mEnv); }

// ---- requests

bool VYNIOController::saveJob(const std::vector<CacheItem>& items) {
    if (!VYNFileStorage::isValidJob(items)) {
        VYN_LOGE(LOGIC, "Invalid Job, do nothing");
        return false;
    }
    // Counted on the caller's thread before the request is queued, so the figures include the job
    // when this returns, and its removal can't come before its entry.
    mMemMap.insert(items.front().jobId, static_cast<int64_t>(VYNFileStorage::getOneJobMemSize(items)));
    mBufMap.inc(items);
    auto request = std::make_unique<Request>(SAVE);
    request->items = items;
    mRequests.push(std::move(request));
    // Means that the job was taken over, not that it is on disk.
    return true;
}

int VYNIOController::loadJob(const JobInfo& job, std::vector<CacheItem>& out, int32_t& result, int32_t& source,
                             VYNFileStorage::ItemFunction onItem) {
    auto request = std::make_unique<Request>(FETCH, job);
    // Pointers to the caller's variables are good here only because pushAndWait() doesn't return
    // before the request is handled.
    request->out = &out;
    request->result = &result;
    request->source = &source;
    request->onItem = std::move(onItem);
    mRequests.pushAndWait(std::move(request));
    // Says nothing of the outcome, which is in result.
    return 0;
}

void VYNIOController::deleteJob(const JobInfo& job, std::string reason) {
    auto request = std::make_unique<Request>(DELETE, job);
    request->reason = std::move(reason);
    mRequests.push(std::move(request));
}

// Goes through the queue to keep its place among the other requests for the job.
void VYNIOController::markJob(const JobInfo& job, int32_t endedProcesses) {
    auto request = std::make_unique<Request>(MARK, job);
    request->endedProcesses = endedProcesses;
    mRequests.push(std::move(request));
}

void VYNIOController::preloadJob(const JobInfo& job) { mRequests.push(std::make_unique<Request>(PRELOAD, job)); }

void VYNIOController::forcewriteJob(bool wait) {
    auto request = std::make_unique<Request>(FORCEWRITE);
    // Both uses of wait are needed: the flag makes the request thread drain the write pool, and
    // pushAndWait() makes the caller wait for that thread.
    request->wait = wait;
    if (wait)
        mRequests.pushAndWait(std::move(request));
    else
        mRequests.push(std::move(request));
}

void VYNIOController::startCapture() { mRequests.push(std::make_unique<Request>(STARTCAPTURE)); }

void VYNIOController::ioRoutine() {
    pthread_setname_np(pthread_self(), "IORoutine");
    for (;;) {
        const std::unique_ptr<Request> request = mRequests.pop();
        // Ends without handling anything behind it; such requests are freed with the queue.
        if (request->type == END) return;
        handle(*request);
        // Only requests that came through pushAndWait() have a promise. It is set after the
        // handling, so the caller finds its results complete.
        if (request->handled) request->handled->set_value();
    }
}

void VYNIOController::handle(Request& request) {
    VYN_LOGD(LOGIC, "request %s jobId(%lld)", VYNFileStorage::getRequestTypeStr(request.type),
             (long long)request.job.jobId);
    switch (request.type) {
        case SAVE:
            processSaveRequest(request);
            // With the cache switched off, the job just saved goes to the write pool at once,
            // without waiting for it to be stored.
            if (mCacheDisabled) processForceRequest(false);
            break;
        case PRELOAD:
            if (!mCacheDisabled) processPreloadRequest(request.job);
            break;
        case FETCH:
            processFetchRequest(request);
            break;
        case DELETE:
            processDeleteRequest(request.job, request.reason);
            break;
        case FORCEWRITE:
            processForceRequest(request.wait);
            break;
        case STARTCAPTURE:
            // Only hands the cached jobs to the pool and doesn't wait. The locked job stays in
            // memory.
            writeAllJobs(mCacheTable);
            break;
        case MARK:
            VYNFileStorage::setEndedProcesses(request.job, request.endedProcesses, mRoot);
            break;
        default:
            VYN_LOGE(LOGIC, "unknown request type(%d)", request.type);
    }
}

void VYNIOController::processSaveRequest(Request& request) {
    // Makes room before the new job goes in, smallest id first. With a limit of 2 and two jobs
    // cached, one is written and the new one makes two again. If a job can't be handed over, the
    // loop stops and the table grows past the limit.
    while (VYNFileStorage::getJobCount(mCacheTable.items) >= mCacheMaxCnt)
        if (!writeJob(mCacheTable, VYNFileStorage::getMinJobId(mCacheTable.items))) break;

    // The locked job and the one read ahead are one too many. No read may still be filling that table.
    mReadPool.waitAllWorkDone();
    if (!mLockTable.items.empty() && !mReadyTable.items.empty()) {
        const int64_t jobId = mReadyTable.items.front().jobId;
        VYN_LOGI(LOGIC, "Clear ReadyTable jobId(%lld)", (long long)jobId);
        // Costs no data: this job was read ahead from disk.
        dropJob(mReadyTable, jobId);
    }
    const std::lock_guard lock(mCacheTable.mutex);
    // Appended at the end, which keeps the table in the order of saving.
    mCacheTable.items.insert(mCacheTable.items.end(), request.items.begin(), request.items.end());
}

// Leaves out the ready table, as its job came from disk. Without wait, it returns once the jobs
// are with the pool.
void VYNIOController::processForceRequest(bool wait) {
    writeAllJobs(mCacheTable);
    writeAllJobs(mLockTable);
    if (wait) mWritePool.waitAllWorkDone();
}

void VYNIOController::processDeleteRequest(const JobInfo& job, const std::string& reason) {
    if (job.jobId == 0) return;  // of a recording that never got an identity
    // Nothing may write or read the job any more, or bring its directory back.
    for (VYNThreadPool* pool : {&mWritePool, &mResultWritePool, &mReadPool}) pool->waitAllWorkDone();
    // The job may be in any of these; dropping it from a table that lacks it does nothing.
    for (Table* table : {&mCacheTable, &mLockTable, &mReadyTable}) dropJob(*table, job.jobId);
    // A kept job has left memory all the same; what remains to be dealt with is on disk.
    if (isKept(reason)) {
        keepJob(job, reason);
        return;
    }
    const std::vector<std::string> directories = VYNFileStorage::findJobDirectories(job, mRoot);
    if (directories.empty()) VYN_LOGE(LOGIC, "path=%s no exit", VYNFileStorage::getJobDirectory(job, mRoot).c_str());
    for (const std::string& directory : directories) {
        // Measured before the deletion, after which there would be nothing left to measure.
        const auto size = static_cast<int64_t>(VYNFileStorage::calculateDirectorySize(directory));
        VYNFileStorage::writeJobFileSizeToFile(size, false);
        VYNFileStorage::deleteJob(directory, mRoot);
    }
}

// ---- the tables

bool VYNIOController::writeJob(Table& table, int64_t jobId) {
    // The disk may keep us waiting for the directory: others must be able to look at the table meanwhile.
    for (const CacheItem& item : table.items)
        if (item.jobId == jobId) {
            const JobInfo job{item.jobType, item.groupId, jobId, false};
            // Done until it succeeds once, and tried again with the next job after a failure. The
            // root must exist before the build can be named in it.
            if (!mIsBuildNamed)
                mIsBuildNamed = VYNFileStorage::createDirectory(mRoot) == 0 && VYNFileStorage::nameBuild(mRoot);
            // Leaving here keeps the items in the table, so a later request can try again.
            if (!mIsBuildNamed || VYNFileStorage::createDirectory(VYNFileStorage::getJobDirectory(job, mRoot)) != 0)
                return false;
            break;
        }
    // Taken only for the hand-over, after the slow directory work is done.
    const std::lock_guard lock(table.mutex);
    return VYNFileStorage::pushToWritePool(table.items, jobId, mRoot, mBufMap, mMemMap, mWritePool, mCallback, mEnv);
}

void VYNIOController::writeAllJobs(Table& table) {
    std::set<int64_t> jobs;
    // The ids are collected first, because writeJob() changes the list they come from. The set
    // holds each id once and in rising order, so lower ids are written first.
    for (const CacheItem& item : table.items) jobs.insert(item.jobId);
    // The result is ignored: one job that can't be written doesn't keep the others back.
    for (const int64_t jobId : jobs) writeJob(table, jobId);
}

void VYNIOController::forgetJob(const std::vector<CacheItem>& items) {
    // Guards front() below, as dropJob() comes here with an empty list when the table doesn't hold
    // the job.
    if (items.empty()) return;
    // Sizes are kept by job, so one entry goes; buffers are counted from the whole list of items.
    mMemMap.erase(items.front().jobId);
    mBufMap.dec(items);
}

void VYNIOController::dropJob(Table& table, int64_t jobId) {
    std::vector<CacheItem> items;
    {
        const std::lock_guard lock(table.mutex);
        // Moves the items out under the lock, so that the client's callback below runs without it.
        items = VYNFileStorage::pop(table.items, jobId);
    }
    // Before the releases, so a client that asks for the figures from its callback no longer finds
    // the job in them.
    forgetJob(items);
    for (const CacheItem& item : items) VYNFileStorage::releaseOneTask(item, mCallback);
}

// ---- results of the pre-processor

void VYNIOController::asyncSavePreProcessResult(VYNPreProcessorResult* result, const JobInfo& job,
                                                VYNFileStorage::ResultFunction done) {
    // The result is passed on as a bare pointer, so it must stay alive until the pool has written
    // it.
    mResultWritePool.postJob(kStorePriority, VYNFileStorage::writePreResToFile, result, job, mRoot, std::move(done));
}

void VYNIOController::asyncLoadPreProcessResult(const JobInfo& job, VYNFileStorage::ResultFunction done) {
    mResultReadPool.postJob(kStorePriority, VYNFileStorage::readPreResFromFile, job, mRoot, std::move(done));
}

void VYNIOController::syncLoadPreProcessResult(const JobInfo& job, VYNFileStorage::ResultFunction done) {
    asyncLoadPreProcessResult(job, std::move(done));
    // Waits for the whole pool, so for loads others have asked for as well. Calling this from done
    // would block, since done runs on the pool being waited for.
    mResultReadPool.waitAllWorkDone();
}

void VYNIOController::flushPreProcessResultIO(PreProcIOType type) {
    // Reads and writes have separate pools, so waiting for one kind isn't held up by the other.
    if (type == PRE_PROC_READ) mResultReadPool.waitAllWorkDone();
    if (type == PRE_PROC_WRITE) mResultWritePool.waitAllWorkDone();
}

}  // namespace android
