#pragma once

#include <pictral/VYNRecords.h>

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace android::VYNPreProcessorCore {

// Asks the client whether a job may run now, again and again until it agrees or somebody forces the gate open.
class Accessor {
public:
    Accessor(VYNDataCallback data, int64_t jobId) : mDataCallback(data), mJobId(jobId) {}  // no callback: yes
    Accessor(const Accessor&) = delete;
    Accessor& operator=(const Accessor&) = delete;

    void checkAccess();  // returns when the job may run; the client is asked without a lock
    void forceAccess();  // for good

private:
    bool isAccess() const;

    const VYNDataCallback mDataCallback;
    const int64_t mJobId;
    std::mutex mMutex;  // over mForced
    std::condition_variable mChanged;
    bool mForced = false;
};

}  // namespace android::VYNPreProcessorCore
