#pragma once

#include <pictral/VYNPreProcessorResult.h>

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

namespace android::VYNPreProcessorCore {

using ResultRef = std::shared_ptr<VYNPreProcessorResult>;

// Results in memory. Without room the oldest one goes; those that came from the store stay longest. States are reported
// under the lock; the observer must not call back.
class PreProcessResultCache {
public:
    using StateFunc = std::function<void(int64_t jobId)>;

    explicit PreProcessResultCache(size_t capacity) : mCapacity(capacity) {}

    bool push(const ResultRef& result, const StateFunc& added, const std::function<void(ResultRef)>& evicted);
    ResultRef pop(int64_t jobId, const StateFunc& taken);
    bool exists(int64_t jobId);
    void visit(int64_t jobId, const std::function<void()>& found);  // with the cache locked, when it is there

private:
    std::deque<ResultRef>::iterator find(int64_t jobId);

    const size_t mCapacity;
    std::mutex mMutex;               // over mResults
    std::deque<ResultRef> mResults;  // the oldest first
};

}  // namespace android::VYNPreProcessorCore
