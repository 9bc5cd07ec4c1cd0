/*
 * Hands pointers from callers of push() to one worker thread, which calls the handler once for
 * each that is not null, in their order and outside the lock. A null pointer ends the worker, so
 * the destructor pushes one and joins once the earlier items are handled. Arrival is the other
 * half: note() stores a time, and await() spins until it can take it, leaving zero for the next
 * round.
 */
#pragma once

// What any hand-over between threads costs: a mutex, a condition variable and nothing else.

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <utility>

// When the last piece of work arrived.
struct Arrival {
    using Clock = std::chrono::steady_clock;
    std::atomic<Clock::rep> time{0};

    void note() { time.store(Clock::now().time_since_epoch().count(), std::memory_order_release); }
    Clock::rep await() {
        Clock::rep arrived;
        while ((arrived = time.exchange(0, std::memory_order_acquire)) == 0) std::this_thread::yield();
        return arrived;
    }
};

class BareQueue {
public:
    explicit BareQueue(std::function<void()> handle) : mHandle(std::move(handle)), mWorker([this] { work(); }) {}
    ~BareQueue() {
        push(nullptr);
        mWorker.join();
    }
    void push(void* item) {
        {
            const std::lock_guard lock(mMutex);
            mItems.push_back(item);
        }
        mPushed.notify_one();
    }

private:
    void work() {
        // Any pointer but null would do here: it only lets the first round begin.
        for (void* item = this; item;) {
            std::unique_lock lock(mMutex);
            mPushed.wait(lock, [this] { return !mItems.empty(); });
            item = mItems.front();
            mItems.pop_front();
            lock.unlock();
            if (item) mHandle();
        }
    }

    const std::function<void()> mHandle;
    std::mutex mMutex;
    std::condition_variable mPushed;
    std::deque<void*> mItems;
    // Stays the last member: the thread starts in the constructor and uses all those above at
    // once.
    std::thread mWorker;
};
