/*
 * Brings a stored job's items back into the job while a replay may already be waiting in its
 * getters. loadJob clears the last error and posts load to a pool. load passes the init and start
 * items on as they are read, then sorts the whole list, ends the load and adds everything in
 * order. A failure also goes through endLoad, which wakes whoever waits.
 */
#include "deferred/DeferJob.h"

#include "base/VYNPlatform.h"
#include "model/VYNBufferPool.h"
#include "storage/VYNIOController.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <tuple>

namespace android {

namespace {

constexpr int kPoolPriority = 2;

void addItem(DeferJob& job, const CacheItem& item) {
    switch (item.task.type) {
        case DEFER_INIT:
            return job.addInitItem(item);
        case DEFER_START:
            return job.addStartCaptureItem(item);
        case DEFER_ADD:
            return job.addAddFrameItem(item);
        case DEFER_END:
            return job.addProcessImageItem(item);
        default:
            VYN_LOGE(LOGIC, "Unkown job item type");
            // The job does not take such an item, so nobody else would release it.
            VYNFileStorage::releaseOneTask(item, nullptr);
    }
}

// The small items come first: with them a replay sets up its algorithms while the frames are still being read.
void addEarly(DeferJob& job, const CacheItem* item) {
    if (!item) {
        VYN_LOGE(LOGIC, "The item read from disk is NULL.");
        return;
    }
    VYN_LOGI(LOGIC, "doOneJob The item(addr %p type %d param %p) read from disk.", item, item->task.type, item->params);
    if (item->task.type == DEFER_START || item->task.type == DEFER_INIT) addItem(job, *item);
}

}  // namespace

DeferJobLoader::DeferJobLoader(VYNIOController* store) : mIOController(store), mPool(1, "JobLoader") {}

void DeferJobLoader::loadJob(const std::shared_ptr<DeferJob>& job) {
    // Runs before the early return, so that a job still in memory loses an old error too.
    job->beginLoad();
    if (job->getJobSource() == DEFER_DATA_FROM_COLLECTOR) {
        VYN_LOGI(LOGIC, "DEFER_DATA_FROM_COLLECTOR, skip load");
        return;
    }
    if (mPool.start())
        mPool.postJob(kPoolPriority, [this, job] { load(job); });
    else
        load(job);  // the caller waits for it
}

void DeferJobLoader::load(const std::shared_ptr<DeferJob>& job) {
    VYN_LOGI(LOGIC, "DeferJobLoader::load E");
    const JobInfo info = job->getJobInfo();
    VYN_TRACE("DeferJob::LoadJobFromDisk_%ld", info.jobId);
    const int64_t start = getPresentTime();
    std::vector<CacheItem> items;
    int32_t result = IO_OK, source = DEFER_DATA_NONE;
    mIOController->loadJob(info, items, result, source, [&job](CacheItem* item) { addEarly(*job, item); });
    VYNBufferPool::getInstance().clearIdleBuffers();
    const auto cost = static_cast<int32_t>(getPresentTime() - start);
    VYN_LOGI(LOGIC, "load success, job=%s, isCached=%d", VYNFileStorage::getJobName(info).c_str(),
             source != DEFER_DATA_FROM_DISK);

    if (result != IO_OK) {
        VYN_LOGE(LOGIC, "load job [%ld] error ret=%d", info.jobId, result);
        // The replay may be using the first two, which the job has already.
        for (const CacheItem& item : items)
            if (item.task.type != DEFER_INIT && item.task.type != DEFER_START)
                VYNFileStorage::releaseOneTask(item, nullptr);
        // Marked as coming from disk, so that giveUp later releases the first two items without
        // the client's callback.
        job->endLoad(DEFER_DATA_FROM_DISK, result, cost);
        return;
    }
    // setLoadedItem cuts the list to two and hasEnd looks at the last item, so the type values
    // have to sort as init, start, frames, end. Frames queued at 30, 10 and 20 are added as 10,
    // 20, 30.
    std::sort(items.begin(), items.end(), [](const CacheItem& a, const CacheItem& b) {
        return std::tie(a.task.type, a.task.queueTiming) < std::tie(b.task.type, b.task.queueTiming);
    });
    // Whoever waits for the last item may take them all at once.
    job->endLoad(static_cast<DeferDataSource>(source), IO_OK, cost);
    for (const CacheItem& item : items) addItem(*job, item);
    VYN_LOGI(LOGIC, "DeferJobLoader::load X");
}

}  // namespace android
