#pragma once

#include <pictral/VYNRecords.h>

#include <functional>
#include <mutex>
#include <vector>

namespace android {

// How the roads of a capture tell whoever runs deferred jobs what became of one.
class IVYNDeferJobStatusCallback {
public:
    virtual ~IVYNDeferJobStatusCallback() = default;
    virtual void afterStopped(const std::vector<AlgoType>& algos, PictralData* data) = 0;
    virtual void afterCanceled(PictralData* data) = 0;
    virtual void onPostProcess(PictralData* data) = 0;
    virtual void onProcessDone(PictralData* data) = 0;
    virtual void onProcessStart(PictralData* data) = 0;
    virtual void wakeUpForNextJob(PictralData* data) = 0;
};

// Lets one function run at most once for each job, unless the job was interrupted before.
class DeferJobSchedGroupFlag {
public:
    void reset() {
        std::lock_guard lock(mMutex);
        mAllowed = true;
        mExecuted = false;
    }
    void setInterrupted() {
        std::lock_guard lock(mMutex);
        mAllowed = false;
    }
    void checkToExecute(std::function<void()> function) {
        std::lock_guard lock(mMutex);
        if (!mAllowed || mExecuted) return;
        function();
        mExecuted = true;
    }

private:
    std::mutex mMutex;
    bool mAllowed = true;
    bool mExecuted = false;
};

}  // namespace android
using android::DeferJobSchedGroupFlag;
using android::IVYNDeferJobStatusCallback;
