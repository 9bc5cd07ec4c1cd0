/*
 * Holds a job back until the client's answer or forceAccess lets it go on, by asking again after a
 * pause that a forced call cuts short.
 */
#include "preprocess/Accessor.h"

#include "base/AppMessages.h"
#include "preprocess/PreProcConfig.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>

#include <chrono>

namespace android::VYNPreProcessorCore {

bool Accessor::isAccess() const {
    if (!mDataCallback) return true;
    std::vector<std::string> question = {"decision_type", "algo_preprocess"};
    std::map<std::string, std::vector<std::string>> answer;
    callbackToApp(mDataCallback, CALLBACK_MSG_GET_JOB_DECISION, &question, &answer);
    const auto access = answer.find("job_proc_access");
    // No answer or an empty one counts as a refusal.
    const bool isAllowed = access != answer.end() && !access->second.empty() &&
                           VYNParamsHolder::get<bool>({{"access", access->second.front()}}, "access", false);
    VYN_LOGI(PRE_PROC, "res: %d", isAllowed);
    return isAllowed;
}

void Accessor::checkAccess() {
    VYN_LOGI(PRE_PROC, "job[%ld]", long{mJobId});
    VYN_TRACE("checkAccess_%ld", long{mJobId});
    while (!isAccess()) {
        std::unique_lock lock(mMutex);
        const std::chrono::seconds pause(configValue(PP_ACCESSOR_RETRY_TIMEOUT));
        // The condition is tested before waiting too, so a forceAccess during the question isn't
        // lost; after a pause without one the loop asks again.
        if (mChanged.wait_for(lock, pause, [this] { return mForced; })) return;
    }
}

void Accessor::forceAccess() {
    {
        const std::lock_guard lock(mMutex);
        VYN_LOGI(PRE_PROC, "job[%ld]", long{mJobId});
        mForced = true;
    }
    // Called after the lock has ended, so the woken thread doesn't have to wait for it.
    mChanged.notify_all();
}

}  // namespace android::VYNPreProcessorCore
