/*
 * Guards the capture manager with a single mark that names its holder. A caller sleeps until the
 * mark is free, sets it, and clears it by calling release with the same value. After close,
 * waiting ends and acquiring fails for good.
 */
#include "deferred/ManagerHold.h"

#include "base/VYNPlatform.h"

#include <pictral/VYNCoreLog.h>

namespace android {

bool ManagerHold::wait(std::unique_lock<std::mutex>& lock, ManagerHolder holder) {
    VYN_LOGI(LOGIC, "mCaptureManagerState=%d", mHolder);
    const int64_t start = getPresentTime();
    mCond.wait(lock, [this] { return mHolder == HELD_BY_NOBODY || mClosed; });
    VYN_LOGI(LOGIC, "wait time: %d ms", static_cast<int>(getPresentTime() - start));
    // Closing wins even if the manager has just become free.
    if (mClosed) return false;
    mHolder = holder;
    return true;
}

bool ManagerHold::acquire(ManagerHolder holder) {
    std::unique_lock lock(mMutex);
    return wait(lock, holder);
}

// A live capture may get it first, whose frames may come behind the call that waits here.
bool ManagerHold::acquireUnlessLive() {
    std::unique_lock lock(mMutex);
    mCond.wait(lock, [this] { return mHolder == HELD_BY_NOBODY || mHolder == HELD_BY_LIVE_CAPTURE || mClosed; });
    // The mutex stays locked from the end of the first wait into the second, so nobody can take a
    // manager that was just seen to be free.
    return mHolder != HELD_BY_LIVE_CAPTURE && wait(lock, HELD_BY_LIVE_CAPTURE);
}

void ManagerHold::release(ManagerHolder holder) {
    {
        const std::lock_guard lock(mMutex);
        VYN_LOGI(LOGIC, "mCaptureManagerState=%d", mHolder);
        if (mHolder != holder) {
            if (mHolder != HELD_BY_NOBODY) VYN_LOGW(LOGIC, "%d does not have the capture manager", holder);
            return;
        }
        mHolder = HELD_BY_NOBODY;
    }
    mCond.notify_all();  // they wait for different things
}

void ManagerHold::close() {
    {
        const std::lock_guard lock(mMutex);
        mClosed = true;
    }
    mCond.notify_all();
}

}  // namespace android
