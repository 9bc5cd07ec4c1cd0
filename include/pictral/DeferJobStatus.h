#pragma once

#include <pictral/VYNRecords.h>

#include <functional>
#include <mutex>
#include <string>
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

// The governor as a trigger object gets it, to take live captures of its own. Their frames come by camVynAddFrameBuff,
// their pictures go to the client's data callback: no identity may be one of the client's. Results are the manager's;
// -1: there is none. Once the object has got null instead, no call may be under way.
class IVYNDeferJobGoverner : public IVYNDeferJobStatusCallback {
public:
    // Waits until no other capture has the manager, which needs a thread of the companion's own: any other may be the
    // one that it waits for. The other two calls need a started capture, and end it also when the manager refuses them.
    virtual int sendStartCapture(const KV& params, int simulation) = 0;
    virtual int sendProcessImages(const KV& params, const std::vector<image_info_t>& images,
                                  const std::vector<std::string>& algos, slogan_info_v& watermark, int simulation) = 0;
    virtual int sendCancelProcess(const KV& params, const std::vector<image_info_t>& images) = 0;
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
using android::IVYNDeferJobGoverner;
using android::IVYNDeferJobStatusCallback;
