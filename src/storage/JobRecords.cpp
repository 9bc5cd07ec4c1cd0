/*
 * Keeps locked tables of the memory that jobs take and of the frames that hold each client buffer,
 * stores the client's last report on memory and disk, and logs how long scopes took. Every call on
 * a table locks for itself, so one call is atomic but a sequence of calls is not. MemMap drops a
 * job's entry on fetch or erase, whereas BufMap keeps an entry even when its count is back at 0.
 */
#include "storage/JobRecords.h"

#include "base/VYNPlatform.h"

#include <pictral/VYNCoreLog.h>

#include <utility>

namespace android {

AutoTimer::AutoTimer(std::string name) : mName(std::move(name)) { getClockTimeMs(mStartMs); }

AutoTimer::~AutoTimer() {
    int32_t now = 0;
    getClockTimeMs(now);
    VYN_LOGI(LOGIC, "CALC_DURATION %s cost %d ms", mName.c_str(), now - mStartMs);
}

void EnvParams::update(const EnvData& data) {
    const std::lock_guard lock(mMutex);
    if (data.availMemory != -1) mData.availMemory = data.availMemory;
    if (data.ioLevel != ~0u) mData.ioLevel = data.ioLevel;
}

EnvData EnvParams::get() const {
    const std::lock_guard lock(mMutex);
    return mData;
}

void MemMap::insert(int64_t jobId, int64_t bytes) {
    const std::lock_guard lock(mMutex);
    mBytes[jobId] = bytes;
}

void MemMap::erase(int64_t jobId) {
    const std::lock_guard lock(mMutex);
    mBytes.erase(jobId);
}

int64_t MemMap::fetch(int64_t jobId) {
    const std::lock_guard lock(mMutex);
    // Finds and removes in one step under one lock, so two callers cannot both get the bytes of
    // the same job.
    const auto taken = mBytes.extract(jobId);
    return taken ? taken.mapped() : 0;
}

int64_t MemMap::sum() const {
    const std::lock_guard lock(mMutex);
    int64_t total = 0;
    for (const auto& [jobId, bytes] : mBytes) total += bytes;
    return total;
}

bool MemMap::hasOther(int64_t jobId) const {
    const std::lock_guard lock(mMutex);
    // count is 1 or 0 here: a table with only this job gives 1 > 1, false, and one with a single
    // other job gives 1 > 0, true.
    return mBytes.size() > mBytes.count(jobId);
}

void MemMap::show() const {
    const std::lock_guard lock(mMutex);
    if (mBytes.empty()) VYN_LOGI(LOGIC, "Map  N/A");
    for (const auto& [jobId, bytes] : mBytes)
        VYN_LOGI(LOGIC, "MemS [jobId=%lld %lld]", (long long)jobId, (long long)bytes);
}

// The caller holds mMutex. An unknown hash starts at `initial` and ignores `delta`: a first inc
// gives 1, a first dec gives 0, and only the next dec gives -1.
void BufMap::change(int32_t hash, int32_t delta, int32_t initial) {
    if (hash == 0) return;
    const auto [entry, isNew] = mHolds.try_emplace(hash, initial);
    if (!isNew) entry->second += delta;
}

void BufMap::update(const std::vector<CacheItem>& items, int32_t delta, int32_t initial) {
    const std::lock_guard lock(mMutex);
    for (const CacheItem& item : items)
        if (item.task.type == DEFER_ADD) change(item.imageInfo.hash, delta, initial);
}

void BufMap::dec(const std::vector<int32_t>& hashes) {
    const std::lock_guard lock(mMutex);
    for (const int32_t hash : hashes) change(hash, -1, 0);
}

int32_t BufMap::get(int32_t hash) const {
    const std::lock_guard lock(mMutex);
    const auto found = mHolds.find(hash);
    return found == mHolds.end() ? 0 : found->second;
}

void BufMap::show() const {
    const std::lock_guard lock(mMutex);
    if (mHolds.empty()) VYN_LOGI(LOGIC, "Hold N/A");
    for (const auto& [hash, count] : mHolds) VYN_LOGI(LOGIC, "Hold [hash=%d %d]", hash, count);
}

}  // namespace android
