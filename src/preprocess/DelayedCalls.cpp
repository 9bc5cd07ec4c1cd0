/*
 * Runs functions on one thread of its own, kept in a multimap by due time, where entries of equal
 * time stay in the order they came. call() files an entry and wakes the thread, which then looks
 * again at the earliest one. The destructor joins it once the map is empty.
 */
#include "preprocess/DelayedCalls.h"

#include <pthread.h>

#include <utility>

namespace android::VYNPreProcessorCore {

DelayedCalls::DelayedCalls() : mThread(&DelayedCalls::run, this) {}

DelayedCalls::~DelayedCalls() {
    {
        const std::lock_guard lock(mMutex);
        mEnding = true;
    }
    mChanged.notify_one();
    mThread.join();
}

void DelayedCalls::call(std::function<void()> function, std::chrono::seconds delay) {
    {
        const std::lock_guard lock(mMutex);
        mCalls.emplace(Clock::now() + delay, std::move(function));
    }
    mChanged.notify_one();
}

void DelayedCalls::run() {
    pthread_setname_np(pthread_self(), "PreProcNodes");
    std::unique_lock lock(mMutex);
    for (;;) {
        if (mCalls.empty()) {
            if (mEnding) return;
            mChanged.wait(lock);
            continue;
        }
        const auto next = mCalls.begin();
        if (!mEnding && next->first > Clock::now()) {
            mChanged.wait_until(lock, Clock::time_point(next->first));
            continue;
        }
        // Taken out of the map before the unlock, because call() may change the map while the
        // function runs, even from within it.
        const std::function<void()> function = std::move(next->second);
        mCalls.erase(next);
        lock.unlock();
        function();
        lock.lock();
    }
}

}  // namespace android::VYNPreProcessorCore
