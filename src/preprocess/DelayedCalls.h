#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

namespace android::VYNPreProcessorCore {

// Initialises and releases algorithms beside the captures, each at its time. At the end what is left runs at once.
class DelayedCalls {
public:
    DelayedCalls();
    ~DelayedCalls();
    DelayedCalls(const DelayedCalls&) = delete;
    DelayedCalls& operator=(const DelayedCalls&) = delete;

    void call(std::function<void()> function, std::chrono::seconds delay = {});

private:
    using Clock = std::chrono::steady_clock;
    void run();

    std::mutex mMutex;  // over what follows but the thread
    std::condition_variable mChanged;
    std::multimap<Clock::time_point, std::function<void()>> mCalls;
    bool mEnding = false;
    std::thread mThread;  // the last member: it uses the others
};

}  // namespace android::VYNPreProcessorCore
