#include "preprocess/PreProcessResultCache.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <utility>

namespace android::VYNPreProcessorCore {

std::deque<ResultRef>::iterator PreProcessResultCache::find(int64_t jobId) {
    return std::find_if(mResults.begin(), mResults.end(),
                        [jobId](const ResultRef& result) { return result->getJobId() == jobId; });
}

bool PreProcessResultCache::push(const ResultRef& result, const StateFunc& added,
                                 const std::function<void(ResultRef)>& evicted) {
    const std::lock_guard lock(mMutex);
    const int64_t id = result->getJobId();
    if (find(id) != mResults.end()) {
        VYN_LOGE(PRE_PROC, "[ ResQ ] [%zu]: same job[%ld] return!", mResults.size(), long{id});
        return false;
    }
    ResultRef victim;
    if (mResults.size() >= mCapacity) {
        auto place =
            std::find_if(mResults.begin(), mResults.end(), [](const ResultRef& other) { return !other->isFromDisk(); });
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

ResultRef PreProcessResultCache::pop(int64_t jobId, const StateFunc& taken) {
    const std::lock_guard lock(mMutex);
    const auto place = find(jobId);
    if (place == mResults.end()) return nullptr;
    ResultRef result = std::move(*place);
    mResults.erase(place);
    VYN_LOGI(PRE_PROC, "[ ResQ ] [%zu]: pop job[%ld]", mResults.size(), long{jobId});
    taken(jobId);
    return result;
}

void PreProcessResultCache::visit(int64_t jobId, const std::function<void()>& found) {
    const std::lock_guard lock(mMutex);
    if (find(jobId) != mResults.end()) found();
}

bool PreProcessResultCache::exists(int64_t jobId) {
    const std::lock_guard lock(mMutex);
    return find(jobId) != mResults.end();
}

}  // namespace android::VYNPreProcessorCore
