/*
 * Holds a named wake lock for its owner and, if asked, gives it up after a time-out. Acquire,
 * release and expiry only set mHeld under the mutex; settle then brings the platform in line,
 * through the power library or, without it, the owner's function. Both acquire and update start
 * the time-out anew.
 */
#include "base/VYNLibrary.h"
#include "base/VYNPlatformClients.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/companion/power.h>

namespace android {
namespace {

struct PowerLibrary {
    decltype(&acquire_wake_lock) acquire = nullptr;
    decltype(&release_wake_lock) release = nullptr;
    bool complete = false;

    PowerLibrary() {
        void* library = vynOpenLibrary("/vendor/lib64/libpower.so", RTLD_NOW);
        complete = library && vynFindEntry(library, "acquire_wake_lock", acquire) &&
                   vynFindEntry(library, "release_wake_lock", release);
    }
};

void tellPlatform(bool acquired, const std::string& name, const WakelockGuard::StateFunc& onStateChange) {
    static const PowerLibrary power;
    if (!power.complete) {
        if (onStateChange) onStateChange(acquired, name);
        return;
    }
    const int ret = acquired ? power.acquire(PARTIAL_WAKE_LOCK, name.c_str()) : power.release(name.c_str());
    if (ret < 0) VYN_LOGW(LOGIC, "wake lock %s, acquire %d failed: %d", name.c_str(), acquired, ret);
}

}  // namespace

WakelockGuard::WakelockGuard(const std::string& name, StateFunc onStateChange)
    : WakelockGuard(name, std::move(onStateChange), 0, nullptr) {}

WakelockGuard::WakelockGuard(const std::string& name, StateFunc onStateChange, int timeoutMs,
                             std::function<void()> onTimeout)
    : mName(name), mOnStateChange(std::move(onStateChange)), mTimeoutMs(timeoutMs), mOnTimeout(std::move(onTimeout)) {
    if (mTimeoutMs <= 0) return;
    sigval self{};
    self.sival_ptr = this;
    if (mTimer.create([](sigval value) { static_cast<WakelockGuard*>(value.sival_ptr)->expired(); }, self) != 0)
        VYN_LOGE(LOGIC, "wake lock %s has no time-out", mName.c_str());
}

WakelockGuard::~WakelockGuard() {
    // Comes first because a running expiry uses this object and has to finish before the fields
    // go.
    mTimer.destroy(true);
    release();
}

void WakelockGuard::acquire() {
    {
        std::lock_guard lock(mMutex);
        mHeld = true;
        start();
    }
    settle();
}

void WakelockGuard::release() {
    {
        std::lock_guard lock(mMutex);
        mHeld = false;
        mTimer.arm(0);
    }
    settle();
}

void WakelockGuard::update() {
    std::lock_guard lock(mMutex);
    if (mHeld) start();
}

void WakelockGuard::start() {
    // Whole seconds, rounded up so that the lock does not end early: 1000 ms arm 1 s, 1001 ms arm
    // 2 s. Without a timer the lock has no time-out.
    if (mTimer.exists()) mTimer.arm((mTimeoutMs - 1) / 1000 + 1);
}

// An owner who acquires again while the time-out function runs keeps the lock.
void WakelockGuard::expired() {
    {
        std::lock_guard lock(mMutex);
        // A release that got the mutex first has cleared mHeld, and then the time-out function
        // must not run.
        if (!mHeld) return;
        mHeld = false;
    }
    if (mOnTimeout) mOnTimeout();
    settle();
}

// Tells the platform the newest state, one thread at a time and without the mutex, so that an acquire and a release of
// two threads never arrive in the wrong order.
void WakelockGuard::settle() {
    std::unique_lock lock(mMutex);
    // The thread in the loop below sees the new mHeld once it has the mutex back, so this caller
    // may return before the platform is told. An acquire and a release that both fall into one
    // call there cancel out.
    if (mSettling) return;
    mSettling = true;
    while (mReported != mHeld) {
        const bool state = mReported = mHeld;
        lock.unlock();
        tellPlatform(state, mName, mOnStateChange);
        lock.lock();
    }
    mSettling = false;
}

}  // namespace android
