/*
 * Holds finished and running results in a deque, the oldest at the front, up to a capacity. All
 * access goes through one mutex, and the callbacks of push, pop and visit run while it is held, so
 * reports come in the order of the changes. The mutex isn't recursive: a callback that calls a
 * locking function of the cache would deadlock.
 */
#include "preprocess/PreProcessResultCache.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <utility>

namespace android::VYNPreProcessorCore {

// Needs mMutex, and the place holds only until the deque changes.
PreProcessResultCache::Place PreProcessResultCache::placeOf(int64_t jobId) {
    return std::find_if(mResults.begin(), mResults.end(),
                        [jobId](const ResultRef& result) { return result->getJobId() == jobId; });
}

bool PreProcessResultCache::push(const ResultRef& result, const StateFunc& added,
                                 const std::function<void(ResultRef)>& evicted) {
    const std::lock_guard lock(mMutex);
    const int64_t id = result->getJobId();
    // Tested before the eviction, so that a repeated job costs no other result its place.
    if (placeOf(id) != mResults.end()) {
        VYN_LOGE(PRE_PROC, "[ ResQ ] [%zu]: same job[%ld] return!", mResults.size(), long{id});
        return false;
    }
    ResultRef victim;
    // With a capacity of 3 and A from the store, then B and C, pushing D evicts B and leaves A, C,
    // D. The test for an empty deque matters at capacity 0: there is nothing to evict then, and
    // the new result is still kept.
    if (!mResults.empty() && mResults.size() >= mCapacity) {
        auto place =
            std::find_if(mResults.begin(), mResults.end(), [](const ResultRef& other) { return !other->isFromDisk(); });
        // If all came from the store, the oldest one has to go after all.
        if (place == mResults.end()) place = mResults.begin();
        victim = std::move(*place);
        mResults.erase(place);
    }
    mResults.push_back(result);
    VYN_LOGI(PRE_PROC, "[ ResQ ] [%zu]: in job[%ld], pop job[%ld]", mResults.size(), long{id},
             victim ? long{victim->getJobId()} : -1);
    added(id);
    if (victim) evicted(std::move(victim));
    return true;
}

ResultRef PreProcessResultCache::pop(const StateFunc& taken) {
    const std::lock_guard lock(mMutex);
    if (mResults.empty()) return nullptr;
    ResultRef result = std::move(mResults.front());
    mResults.pop_front();
    const int64_t jobId = result->getJobId();
    VYN_LOGI(PRE_PROC, "[ ResQ ] [%zu]: pop item job[%ld]", mResults.size(), long{jobId});
    taken(jobId);
    return result;
}

ResultRef PreProcessResultCache::pop(int64_t jobId, const StateFunc& taken) {
    const std::lock_guard lock(mMutex);
    const auto place = placeOf(jobId);
    // A job that isn't here is not reported.
    if (place == mResults.end()) return nullptr;
    ResultRef result = std::move(*place);
    mResults.erase(place);
    VYN_LOGI(PRE_PROC, "[ ResQ ] [%zu]: pop job[%ld]", mResults.size(), long{jobId});
    taken(jobId);
    return result;
}

void PreProcessResultCache::visit(int64_t jobId, const std::function<void()>& found) {
    const std::lock_guard lock(mMutex);
    // As the lock is held, the result can't be taken or evicted while found runs.
    if (placeOf(jobId) != mResults.end()) found();
}

ResultRef PreProcessResultCache::find(int64_t jobId) {
    const std::lock_guard lock(mMutex);
    const auto place = placeOf(jobId);
    // The caller gets a share of its own, which outlives an eviction.
    return place == mResults.end() ? nullptr : *place;
}

size_t PreProcessResultCache::size() {
    const std::lock_guard lock(mMutex);
    return mResults.size();
}

bool PreProcessResultCache::full() {
    const std::lock_guard lock(mMutex);
    return mResults.size() >= mCapacity;
}

void PreProcessResultCache::clear() {
    const std::lock_guard lock(mMutex);
    VYN_LOGI(PRE_PROC, "[ ResQ ] [%zu]: start clear", mResults.size());
    mResults.clear();
}

void PreProcessResultCache::resize(size_t capacity) {
    const std::lock_guard lock(mMutex);
    // Unlike push, the loop below takes from the front whatever the origin, so results from the
    // store can go first.
    mCapacity = capacity;
    while (mResults.size() > capacity) mResults.pop_front();
}

bool PreProcessResultCache::isResultLocked(int64_t jobId) {
    const auto place = placeOf(jobId);
    return place != mResults.end() && (*place)->isFromDisk();
}

size_t PreProcessResultCache::lockedCount() {
    const std::lock_guard lock(mMutex);
    return std::count_if(mResults.begin(), mResults.end(),
                         [](const ResultRef& result) { return result->isFromDisk(); });
}

}  // namespace android::VYNPreProcessorCore
