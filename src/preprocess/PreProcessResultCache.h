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
    ResultRef pop(const StateFunc& taken);  // the oldest
    ResultRef pop(int64_t jobId, const StateFunc& taken);
    ResultRef find(int64_t jobId);  // stays in the cache
    bool exists(int64_t jobId) { return find(jobId) != nullptr; }
    size_t size();
    bool empty() { return size() == 0; }
    bool full();
    void clear();
    void resize(size_t capacity);  // the oldest ones go, without a report
    // Locked results came from the store.
    bool isResultLocked(int64_t jobId);  // takes no lock: for the functions that this class calls
    size_t lockedCount();
    void visit(int64_t jobId, const std::function<void()>& found);  // with the cache locked, when it is there

private:
    using Place = std::deque<ResultRef>::iterator;
    Place placeOf(int64_t jobId);

    std::mutex mMutex;  // over the next two
    size_t mCapacity;
    std::deque<ResultRef> mResults;  // the oldest first
};

}  // namespace android::VYNPreProcessorCore
