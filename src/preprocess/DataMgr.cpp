/*
 * Takes preprocessing jobs from a waiting queue to results that live in a cache of limited size,
 * in the store, or in both, and tells the observer of the states they reach. A result pushed out
 * of the cache goes to handleCacheOverflow, which writes it unless a file is there already;
 * fetchProcessResult loads it back. mFiles says how far a job's file is and mCopies holds a second
 * object of fetched results, both under mMutex. After a fetch, backupProcessResult puts the copy
 * back into the cache, and deleteProcessResult drops it.
 */
#include "preprocess/DataMgr.h"

#include "preprocess/PreProcConfig.h"
#include "storage/VYNIOController.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <utility>

namespace android::VYNPreProcessorCore {

namespace {

constexpr std::chrono::seconds kReleaseDelay(5);

size_t sizeOf(const ConfigKey& key) { return static_cast<size_t>(std::max(configValue(key), 1)); }
JobInfo infoOf(int64_t jobId) { return {0, 0, jobId, true}; }
ResultRef own(VYNPreProcessorResult* result) { return {result, TracedDelete()}; }

}  // namespace

DataMgr::DataMgr(IJobObserver& observer, VYNIOController* store, DelayedCalls& calls)
    : mObserver(observer),
      mStore(store),
      mCalls(calls),
      mPendingJobs(sizeOf(PP_DATAMGR_RES_SIZE)),
      mResults(sizeOf(PP_DATAMGR_PENDING_SIZE)) {}

DataMgr::~DataMgr() {
    // The store's callbacks hold this, so they have to be through before the members go. Reads
    // come first because a loaded result can push out another and start a write.
    mStore->flushPreProcessResultIO(VYNIOController::PRE_PROC_READ);
    mStore->flushPreProcessResultIO(VYNIOController::PRE_PROC_WRITE);
    VYN_LOGI(PRE_PROC, "[ DataMgr ] copyResult's size is : %zu", mCopies.size());
}

// ---- waiting jobs

void DataMgr::addPendingJob(RecordRef record, std::shared_ptr<PreProcPipeline> pipeline,
                            std::unique_ptr<Accessor> accessor) {
    if (!record) return;
    const int64_t jobId = record->identity;
    if (jobId == 0) {
        VYN_LOGE(PRE_PROC, "invalid job id !!");
        return;
    }
    const auto released = [this](std::shared_ptr<PreProcPipeline> steps, VYNCapMode mode) {
        // The delayed call shares the pipeline, which keeps it alive until unInit has run. unInit
        // gets a new record with the mode and fresh parameters, not the job's.
        mCalls.call(
            [steps = std::move(steps), mode] {
                PictralData record;
                record.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
                record.capMode = mode;
                steps->unInit(&record);
            },
            kReleaseDelay);
    };
    JobRef job =
        std::make_unique<PendingJob>(jobId, std::move(record), std::move(pipeline), std::move(accessor), released);
    mPendingJobs.addJob(
        job, [this](int64_t id) { report(id, PreProcJobState::PENDING); },
        [this](int64_t id) { report(id, PreProcJobState::REMOVED); });
}

JobRef DataMgr::acquirePendingJob(const std::function<void()>& acquired) {
    return mPendingJobs.getJob([this](int64_t id) { report(id, PreProcJobState::PROCESSING); }, acquired);
}

void DataMgr::removePendingJob(int64_t jobId) {
    mPendingJobs.removeJob(jobId, [this](int64_t id) { report(id, PreProcJobState::REMOVED); });
}

void DataMgr::clearPendingJobQ() {
    mPendingJobs.clearJobs(
        [this](const std::vector<int64_t>& ids) { mObserver.onJobStateChanged(ids, PreProcJobState::REMOVED); });
}

// ---- results

bool DataMgr::addProcessResult(const ResultRef& result) {
    return mResults.push(
        result, [this](int64_t id) { report(id, PreProcJobState::CACHE); },
        [this](ResultRef evicted) { handleCacheOverflow(std::move(evicted)); });
}

// Those that came from the store are still there.
void DataMgr::handleCacheOverflow(ResultRef result) {
    const int64_t jobId = result->getJobId();
    if (result->isFromDisk()) return report(jobId, PreProcJobState::DONE_FILE_GUARDED);
    if (!result->isCompleted()) return report(jobId, PreProcJobState::REMOVED);
    // Reported before the write starts, or DONE_FILE could come first.
    report(jobId, PreProcJobState::WRITING);
    {
        const std::lock_guard lock(mMutex);
        if (const auto file = mFiles.find(jobId); file != mFiles.end()) {
            if (file->second != File::WRITTEN) {
                // The running write was begun for a result still in the cache. With the new state
                // resultWritten reports its end, since both look under the same lock.
                file->second = File::WRITING_ALONE;
                return;
            }
            return report(jobId, PreProcJobState::DONE_FILE);
        }
    }
    write(result, File::WRITING_ALONE);
}

// With the cache locked, a job whose result is there can't be deleted before the store knows of the file.
void DataMgr::saveProcessResult(const ResultRef& result) {
    mResults.visit(result->getJobId(), [&] { write(result, File::WRITING); });
}

void DataMgr::write(const ResultRef& result, File state) {
    {
        const std::lock_guard lock(mMutex);
        // Set before the store is asked, because resultWritten takes a missing entry for a deleted
        // job.
        mFiles[result->getJobId()] = state;
    }
    // The callback holds result, which keeps the plain pointer valid until it has run.
    mStore->asyncSavePreProcessResult(
        result.get(), infoOf(result->getJobId()),
        [this, result](VYNPreProcessorResult*, bool isWritten) { resultWritten(result->getJobId(), isWritten); });
}

void DataMgr::resultWritten(int64_t jobId, bool isWritten) {
    {
        const std::lock_guard lock(mMutex);
        if (const auto file = mFiles.find(jobId); file != mFiles.end()) {
            // Read before the entry changes or goes. Without WRITING_ALONE the cache hasn't pushed
            // the result out, so nothing is reported.
            const bool isAlone = file->second == File::WRITING_ALONE;
            if (isWritten)
                file->second = File::WRITTEN;
            else
                mFiles.erase(file);  // the cache tries again when it needs the room
            if (isAlone) report(jobId, isWritten ? PreProcJobState::DONE_FILE : PreProcJobState::REMOVED);
            return;
        }
    }
    // No entry means the job was deleted while its file was being written, so the file goes too.
    if (isWritten) mStore->deletePreProcessResult(infoOf(jobId));
}

bool DataMgr::loadProcessResult(int64_t jobId, bool isAsync) {
    const auto isHere = [&] {
        if (!mResults.exists(jobId)) return false;
        VYN_LOGI(PRE_PROC, "[ DataMgr ] [%ld]: already exist in cache", long{jobId});
        return true;
    };
    if (isHere()) return true;
    // Shared, because an asynchronous callback may run after this call has returned.
    const auto isLoaded = std::make_shared<bool>(false);
    const auto done = [this, jobId, isLoaded](VYNPreProcessorResult* read, bool isRead) {
        const ResultRef result = own(read);
        *isLoaded = isRead && result;
        if (*isLoaded)
            addProcessResult(result);
        else
            report(jobId, PreProcJobState::REMOVED);
    };
    if (isAsync) {
        report(jobId, PreProcJobState::READING);
        mStore->asyncLoadPreProcessResult(infoOf(jobId), done);
        // Says that the reading was asked for, not that it worked; a failure is reported as
        // REMOVED.
        return true;
    }
    mStore->flushPreProcessResultIO(VYNIOController::PRE_PROC_READ);  // it may be on its way
    if (isHere()) return true;
    // A write still under way has to end before its file can be read.
    mStore->flushPreProcessResultIO(VYNIOController::PRE_PROC_WRITE);
    if (!mObserver.onJobStateChanged(jobId, PreProcJobState::READING))
        VYN_LOGE(PRE_PROC, "[ DataMgr ] [%ld]: ABORT!!!", long{jobId});
    mStore->syncLoadPreProcessResult(infoOf(jobId), done);
    return *isLoaded;
}

ResultRef DataMgr::popResult(int64_t jobId) {
    return mResults.pop(jobId, [this](int64_t id) { report(id, PreProcJobState::REMOVED); });
}

// A loaded result may be evicted at once, so there is a second try.
ResultRef DataMgr::fetchProcessResult(int64_t jobId) {
    ResultRef result = popResult(jobId);
    for (int i = 0; !result && i < 2; ++i) {
        if (!loadProcessResult(jobId, false)) return nullptr;
        result = popResult(jobId);
    }
    // Results from the store need no copy, as their file is still there; incomplete ones get none.
    if (!result || !result->isCompleted() || result->isFromDisk()) return result;
    VYN_TRACE("copyResult_%ld", long{jobId});
    const std::lock_guard lock(mMutex);
    // An older copy stays. The entry that [] makes is filled under the same lock, so others don't
    // find it empty.
    if (ResultRef& copy = mCopies[jobId]; !copy) {
        copy = std::make_shared<VYNPreProcessorResult>(*result);
        VYN_LOGI(PRE_PROC, "[ DataMgr ] [%ld]: is backed up, and copyResult's size is : %zu", long{jobId},
                 mCopies.size());
    }
    return result;
}

void DataMgr::deleteProcessResult(int64_t jobId) {
    bool hasFile = false;
    {
        const std::lock_guard lock(mMutex);
        if (const auto file = mFiles.find(jobId); file != mFiles.end()) {
            // A write still running isn't counted here: with the entry gone, resultWritten deletes
            // that file at its end.
            hasFile = file->second == File::WRITTEN;
            mFiles.erase(file);
        }
        if (mCopies.erase(jobId) != 0)
            VYN_LOGI(PRE_PROC, "[ DataMgr ] [%ld]: is deleted from backup, and copyResult's size is : %zu", long{jobId},
                     mCopies.size());
    }
    // Called without mMutex, since saveProcessResult takes the cache's lock first and mMutex
    // second; the other order could deadlock.
    popResult(jobId);
    if (hasFile) mStore->deletePreProcessResult(infoOf(jobId));  // it may have come after the job was deleted
}

void DataMgr::backupProcessResult(int64_t jobId) {
    ResultRef copy;
    {
        const std::lock_guard lock(mMutex);
        const auto found = mCopies.find(jobId);
        if (found == mCopies.end()) return;
        copy = std::move(found->second);
        mCopies.erase(found);
        VYN_LOGI(PRE_PROC, "[ DataMgr ] [%ld]: is moved to cache, and copyResult's size is : %zu", long{jobId},
                 mCopies.size());
    }
    // Comes after the lock, because adding can push out another result and handleCacheOverflow
    // takes mMutex.
    addProcessResult(copy);
}

}  // namespace android::VYNPreProcessorCore
