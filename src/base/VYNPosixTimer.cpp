#include "base/VYNTimer.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <thread>
#include <utility>
#include <vector>

namespace android {

using Time = std::chrono::steady_clock::time_point;

// All members are guarded by the clock's mutex.
struct VYNPosixTimer::Entry {
    void (*callback)(sigval) = nullptr;
    sigval value{};
    Time deadline;
    bool due = false;                      // expired, callback not begun; arm and destroy still take it back
    std::vector<std::thread::id> running;  // threads inside the callback
};

// The process's timers and the thread that waits for them. Callbacks are called without its mutex.
struct VYNPosixTimer::Clock {
    std::mutex mutex;
    std::condition_variable changed, finished;
    std::vector<std::shared_ptr<Entry>> armed;
    bool started = false;

    static Clock& get() {
        static auto* clock = new Clock;
        return *clock;
    }

    int start() {
        std::lock_guard lock(mutex);
        if (started) return 0;
        try {
            std::thread([this] { run(); }).detach();
        } catch (const std::exception&) {
            return -1;
        }
        started = true;
        return 0;
    }

    void run() {
        pthread_setname_np(pthread_self(), "vynTimer");
        std::unique_lock lock(mutex);
        for (;;) {
            const auto next = std::min_element(armed.begin(), armed.end(),
                                               [](auto& a, auto& b) { return a->deadline < b->deadline; });
            if (next == armed.end()) {
                changed.wait(lock);
            } else if (const Time deadline = (*next)->deadline; deadline > std::chrono::steady_clock::now()) {
                changed.wait_until(lock, deadline);
            } else {
                const std::shared_ptr<Entry> entry = *next;
                armed.erase(next);
                entry->due = true;
                lock.unlock();
                startCallback(entry);
                lock.lock();
            }
        }
    }

    void startCallback(const std::shared_ptr<Entry>& entry) {
        try {
            std::thread([this, entry] { call(entry); }).detach();
        } catch (const std::exception&) {  // no further thread to be had: the other timers wait
            call(entry);
        }
    }

    void call(const std::shared_ptr<Entry>& entry) {
        const auto self = std::this_thread::get_id();
        {
            std::lock_guard lock(mutex);
            if (!std::exchange(entry->due, false)) return;
            entry->running.push_back(self);
        }
        entry->callback(entry->value);
        std::lock_guard lock(mutex);
        std::erase(entry->running, self);
        finished.notify_all();
    }

    void disarm(const std::shared_ptr<Entry>& entry) {
        entry->due = false;
        std::erase(armed, entry);
    }
};

int VYNPosixTimer::create(void (*callback)(sigval), sigval value) {
    destroy(false);
    Clock& clock = Clock::get();
    if (!callback || clock.start() != 0) return -1;
    auto entry = std::make_shared<Entry>();
    entry->callback = callback;
    entry->value = value;
    std::lock_guard lock(clock.mutex);
    mEntry = std::move(entry);
    return 0;
}

int VYNPosixTimer::arm(int seconds) {
    Clock& clock = Clock::get();
    std::lock_guard lock(clock.mutex);
    if (!mEntry || seconds < 0) return -1;
    clock.disarm(mEntry);
    if (seconds == 0) return 0;
    mEntry->deadline = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    clock.armed.push_back(mEntry);
    clock.changed.notify_one();
    return 0;
}

int VYNPosixTimer::destroy(bool waitForCallback) {
    Clock& clock = Clock::get();
    std::unique_lock lock(clock.mutex);
    if (!mEntry) return -1;
    const std::shared_ptr<Entry> entry = std::move(mEntry);
    clock.disarm(entry);
    if (waitForCallback)
        clock.finished.wait(lock, [&] {
            return std::all_of(entry->running.begin(), entry->running.end(),
                               [](std::thread::id id) { return id == std::this_thread::get_id(); });
        });
    return 0;
}

bool VYNPosixTimer::exists() const {
    std::lock_guard lock(Clock::get().mutex);
    return mEntry != nullptr;
}

}  // namespace android
