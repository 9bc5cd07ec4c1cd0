#include <pictral/VYNThreadPool.h>

#include <pictral/VYNCoreLog.h>

#include <sys/prctl.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <system_error>
#include <thread>

namespace android {

struct VYNThreadPool::State {
    const unsigned count;
    const std::string name;
    std::mutex mutex;                 // over what follows
    std::condition_variable posted;   // a job waits, or the pool stops
    std::condition_variable settled;  // a worker has its id, the last job is done, or the last waiter has left
    std::deque<std::function<void()>> jobs[3];
    int running = 0;  // a job runs from the moment it leaves its queue
    int waiters = 0;
    bool stopped = false;
    std::vector<int> tids;
    std::vector<std::thread> threads;  // complete before the pool stops, joined by the first deInit

    bool isEmpty() const {
        return std::all_of(std::begin(jobs), std::end(jobs), [](const auto& queue) { return queue.empty(); });
    }
    bool isIdle() const { return isEmpty() && running == 0; }

    State(unsigned count, const std::string& name) : count(count), name(name) {}
    bool start(std::unique_lock<std::mutex>& lock);
    void work(const std::string& threadName);
    void runNext(std::unique_lock<std::mutex>& lock);
};

// Needs a job that waits. The lock is free while it runs.
void VYNThreadPool::State::runNext(std::unique_lock<std::mutex>& lock) {
    auto& queue = *std::find_if(std::begin(jobs), std::end(jobs), [](const auto& q) { return !q.empty(); });
    std::function<void()> job = std::move(queue.front());
    queue.pop_front();
    ++running;
    lock.unlock();
    job();
    job = nullptr;  // what it holds is gone before the pool counts as idle
    lock.lock();
    --running;
    if (isIdle()) settled.notify_all();
}

void VYNThreadPool::State::work(const std::string& threadName) {
    prctl(PR_SET_NAME, threadName.c_str());
    std::unique_lock lock(mutex);
    tids.push_back(gettid());
    settled.notify_all();
    for (;;) {
        posted.wait(lock, [this] { return stopped || !isEmpty(); });
        if (stopped) return;
        runNext(lock);
    }
}

bool VYNThreadPool::State::start(std::unique_lock<std::mutex>& lock) {
    if (!threads.empty() || stopped) return !threads.empty();
    for (unsigned i = 0; i < count; ++i) {
        try {
            threads.emplace_back(&State::work, this, name + std::to_string(i));
        } catch (const std::system_error& error) {
            VYN_LOGE(LOGIC, "VYNThreadPool %s: no thread %u: %s", name.c_str(), i, error.what());
        }
    }
    settled.wait(lock, [this] { return tids.size() == threads.size(); });
    return !threads.empty();
}

VYNThreadPool::VYNThreadPool(unsigned count, const std::string& name) : mState(std::make_unique<State>(count, name)) {
    start();
}

bool VYNThreadPool::start() {
    std::unique_lock lock(mState->mutex);
    return mState->start(lock);
}

VYNThreadPool::~VYNThreadPool() { deInit(); }

void VYNThreadPool::post(int priority, std::function<void()> job) {
    const int index = std::clamp(priority, 0, 2);
    {
        std::unique_lock lock(mState->mutex);
        if (mState->stopped) {
            VYN_LOGE(LOGIC, "VYNThreadPool stopped, job dropped. index: %d", index);
            return;
        }
        mState->jobs[index].push_back(std::move(job));
        mState->start(lock);
    }
    mState->posted.notify_one();
    VYN_LOGD(LOGIC, "VYNQueue enqueue end. index: %d", index);
}

bool VYNThreadPool::waitAllWorkDone() {
    std::unique_lock lock(mState->mutex);
    const bool wasIdle = mState->isIdle();
    ++mState->waiters;
    while (!mState->isEmpty() && !mState->start(lock)) mState->runNext(lock);  // nobody else would
    mState->settled.wait(lock, [this] { return mState->isIdle(); });
    if (wasIdle)
        VYN_LOGE(LOGIC, "VYNThreadPool JobEmpty: %d state: %d.", mState->isEmpty(), mState->running > 0);
    else
        VYN_LOGI(LOGIC, "VYNThreadPool JobEmpty: %d state: %d.", mState->isEmpty(), mState->running > 0);
    if (--mState->waiters == 0) mState->settled.notify_all();
    return true;
}

bool VYNThreadPool::isJobEmpty() {
    const std::lock_guard lock(mState->mutex);
    return mState->isEmpty();
}

bool VYNThreadPool::getState() {
    const std::lock_guard lock(mState->mutex);
    return mState->running > 0;
}

std::vector<int> VYNThreadPool::getTids() {
    const std::lock_guard lock(mState->mutex);
    return mState->tids;
}

void VYNThreadPool::deInit() {
    std::deque<std::function<void()>> dropped[3];
    {
        const std::lock_guard lock(mState->mutex);
        if (mState->stopped) return;
        mState->stopped = true;
        std::swap(mState->jobs, dropped);
        if (mState->isIdle()) mState->settled.notify_all();
    }
    mState->posted.notify_all();
    for (std::thread& thread : mState->threads) thread.join();
    std::unique_lock lock(mState->mutex);
    mState->settled.wait(lock, [this] { return mState->waiters == 0; });
}

}  // namespace android
