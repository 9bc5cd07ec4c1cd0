#pragma once

#include <pictral/Export.h>

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace android {

// Named worker threads over three first-in-first-out queues; the oldest job of the lowest non-empty queue goes first.
class PICTRAL_API VYNThreadPool {
public:
    VYNThreadPool(unsigned count, const std::string& name);
    ~VYNThreadPool();
    VYNThreadPool(const VYNThreadPool&) = delete;
    VYNThreadPool& operator=(const VYNThreadPool&) = delete;

    // Copies the arguments; a reference travels only through std::ref.
    template <class F, class... A>
    void postJob(int priority, F&& function, A&&... args) {
        post(priority, std::bind(std::forward<F>(function), std::forward<A>(args)...));
    }
    // Threads that could not be started are tried again, also by postJob. False: there is none, so that jobs run
    // only in waitAllWorkDone.
    bool start();
    // Until nothing waits or runs. Without threads the caller runs the jobs. Never from a worker of the same pool.
    bool waitAllWorkDone();
    bool isJobEmpty();
    bool getState();  // at least one job is running
    std::vector<int> getTids();
    void deInit();  // jobs still queued are dropped unrun

private:
    void post(int priority, std::function<void()> job);
    struct PICTRAL_LOCAL State;
    std::unique_ptr<State> mState;
};

}  // namespace android
using android::VYNThreadPool;
