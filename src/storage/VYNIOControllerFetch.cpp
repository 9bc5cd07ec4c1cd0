// Jobs out of the store: from a table in memory, else from their task files.

#include "storage/VYNIOControllerRequest.h"

#include "base/AppMessages.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <tuple>
#include <utility>

namespace android {

// Sources are tried from the cheapest to the dearest: the two tables, the ready table, then the
// files. Each wait stands directly before the source that depends on it, so a hit in a table costs
// no waiting.
void VYNIOController::processFetchRequest(Request& request) {
    if (takeFromTable(mCacheTable, request, "CacheTable") || takeFromTable(mLockTable, request, "LockTable")) return;
    // A preload posts its reads and returns, so the ready table may still be filling. Its item
    // count means something only once the read pool has run empty.
    mReadPool.waitAllWorkDone();
    if (takeReadyJob(request)) return;
    // The files are looked at only after pending writes have ended; otherwise a job that is still
    // being written could look incomplete.
    mWritePool.waitAllWorkDone();
    readFromDisk(request);
}

// False means that the table has nothing of the job and the caller goes on to the next source. The
// lock covers the pop alone, for afterwards the items are in a local list.
bool VYNIOController::takeFromTable(Table& table, Request& request, const char* name) {
    std::vector<CacheItem> items;
    {
        const std::lock_guard lock(table.mutex);
        items = VYNFileStorage::pop(table.items, request.job.jobId);
    }
    if (items.empty()) return false;
    forgetJob(items);
    request.out->insert(request.out->end(), items.begin(), items.end());
    *request.result = IO_OK;
    *request.source = DEFER_DATA_FROM_CACHE;
    VYN_LOGI(LOGIC, "Transfer data(%lld) from %s to outVec", (long long)request.job.jobId, name);
    return true;
}

// Hands over the whole table, not a selection. That relies on the table holding one job at a time,
// which processPreloadRequest sees to by dropping the former job before new reads start.
bool VYNIOController::takeReadyJob(Request& request) {
    const int64_t jobId = request.job.jobId;
    const std::lock_guard lock(mReadyTable.mutex);
    const size_t count = VYNFileStorage::getItemCountByJobId(mReadyTable.items, jobId);
    if (count == 0) return false;
    // Each item's task carries the number of items its job should have. With 5 items there and a
    // count of 6, the job is refused here, nothing is moved, and the caller reads it from its
    // files.
    if (const uint64_t expected = mReadyTable.items.back().task.cnt; count != expected) {
        VYN_LOGE(LOGIC, "Invalid JobCnt expect=%zu get=%zu jobId=%lld", size_t{expected}, count, (long long)jobId);
        return false;
    }
    request.out->insert(request.out->end(), mReadyTable.items.begin(), mReadyTable.items.end());
    mReadyTable.items.clear();
    // The entry was made by processPreloadRequest and ends when the items leave the table.
    mMemMap.erase(jobId);
    *request.result = IO_OK;
    *request.source = DEFER_DATA_FROM_DISK;
    VYN_LOGI(LOGIC, "Transfer data(%lld) from ReadyTable to outVec", (long long)jobId);
    return true;
}

// Unlike a preload, this waits for its reads, because the caller needs the items and the result on
// return.
void VYNIOController::readFromDisk(Request& request) {
    std::vector<Task> tasks;
    *request.result = VYNFileStorage::checkStoredJob(request.job, mRoot, tasks);
    if (*request.result != IO_OK) return;
    VYN_LOGE(LOGIC, "Send All Task(%lld) to ReadingQ", (long long)request.job.jobId);
    // Tasks are posted by type first, then by queue time: (1, 20), (0, 30), (1, 10) become (0,
    // 30), (1, 10), (1, 20).
    std::sort(tasks.begin(), tasks.end(), [](const Task& a, const Task& b) {
        return std::tie(a.type, a.queueTiming) < std::tie(b.type, b.queueTiming);
    });
    std::mutex outLock;
    const auto left = startReading(request.job, tasks, request.out, &outLock, request.onItem);
    // The posted reads use outLock, which lives on this stack, and the caller's vector. Returning
    // earlier would leave them with dangling pointers, and left->result would not be final.
    mReadPool.waitAllWorkDone();
    *request.result = left->result;
    *request.source = DEFER_DATA_FROM_DISK;
    reportRead(request.job, tasks);
}

// The count and the job are entered before the first post, since a read may run at once and shares
// this record with the others.
std::shared_ptr<ReadLeft> VYNIOController::startReading(const JobInfo& job, const std::vector<Task>& tasks,
                                                        std::vector<CacheItem>* out, std::mutex* outLock,
                                                        const VYNFileStorage::ItemFunction& onItem) {
    const auto left = std::make_shared<ReadLeft>();
    left->count = tasks.size();
    left->jobId = job.jobId;
    for (const Task& task : tasks)
        mReadPool.postJob(kStorePriority, VYNFileStorage::readOneTask, job, task, out, outLock, left, mCallback, onItem,
                          mRoot);
    return left;
}

// Sizes are told in whole units of 1048576 bytes, rounded down: 157286400 bytes are reported as
// 150. Reads below the limit are not reported.
void VYNIOController::reportRead(const JobInfo& job, const std::vector<Task>& tasks) {
    const uint64_t size = VYNFileStorage::getFileSize(job, tasks, mRoot);
    if (size < kLeastReportedSize) return;
    std::vector<std::string> report = {"identity", std::to_string(job.jobId), "tracking_io_read_size",
                                       std::to_string(size >> 20)};
    callbackToApp(mCallback, CALLBACK_MSG_REPORT_TRACKING, &report);
    VYN_LOGI(LOGIC, "jobId(%lld) readSize %u MB", (long long)job.jobId, static_cast<unsigned>(size >> 20));
}

// Fills the ready table ahead of a fetch and returns while the reads still run;
// processFetchRequest does the waiting.
void VYNIOController::processPreloadRequest(const JobInfo& job) {
    const auto isIn = [&](Table& table, const char* name) {
        const std::lock_guard lock(table.mutex);
        if (VYNFileStorage::getItemCountByJobId(table.items, job.jobId) == 0) return false;
        VYN_LOGI(LOGIC, "jobId(%lld) already in %s", (long long)job.jobId, name);
        return true;
    };
    // moveToLockTable comes last because it changes the tables, while the checks before it only
    // look.
    if (isIn(mReadyTable, "ReadyTable") || isIn(mLockTable, "LockTable") || moveToLockTable(job.jobId)) return;
    mReadPool.waitAllWorkDone();
    // An earlier preload of the same job may have finished during the wait, so the table is asked
    // again.
    if (isIn(mReadyTable, "ReadyTable")) return;
    mWritePool.waitAllWorkDone();
    std::vector<Task> tasks;
    if (VYNFileStorage::checkStoredJob(job, mRoot, tasks) != IO_OK) return;

    // Makes the table empty for the new job, as takeReadyJob needs it.
    if (!mReadyTable.items.empty()) dropJob(mReadyTable, mReadyTable.items.front().jobId);
    if (VYNFileStorage::getJobCount(mCacheTable.items) >= mCacheMaxCnt) writeAllJobs(mLockTable);
    mReadyJob = job.jobId;
    mMemMap.insert(job.jobId, static_cast<int64_t>(VYNFileStorage::getOneJobMemSize(job, tasks, mRoot)));
    // The reads get pointers to members and not to locals, which is what allows this method to
    // return before they end.
    startReading(job, tasks, &mReadyTable.items, &mReadyTable.mutex, nullptr);
    reportRead(job, tasks);
}

bool VYNIOController::moveToLockTable(int64_t jobId) {
    if (VYNFileStorage::getItemCountByJobId(mCacheTable.items, jobId) == 0) return false;
    VYN_LOGI(LOGIC, "jobId(%lld) found in CacheTable", (long long)jobId);
    writeAllJobs(mLockTable);
    // Both mutexes are held over the pop and the insert, so the moment at which the job is in
    // neither table is hidden from whoever locks them.
    const std::scoped_lock lock(mCacheTable.mutex, mLockTable.mutex);
    std::vector<CacheItem> items = VYNFileStorage::pop(mCacheTable.items, jobId);
    mLockTable.items.insert(mLockTable.items.end(), items.begin(), items.end());
    VYN_LOGI(LOGIC, "Transfer jobId(%lld) from CacheTable to LockTable", (long long)jobId);
    return true;
}

}  // namespace android
