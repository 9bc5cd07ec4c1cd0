// How long work takes from its sender to a worker that sleeps: through the command thread, the thread pool and, in the
// same loop, a queue of nothing but a mutex and a condition variable.

#include <pictral/VYNCmdThread.h>
#include <pictral/VYNThreadPool.h>

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
constexpr auto kFallAsleep = std::chrono::microseconds(60);

// When the last piece of work arrived.
struct Arrival {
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
    explicit BareQueue(Arrival& arrival) : mArrival(arrival), mWorker([this] { work(); }) {}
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
        for (void* item = this; item;) {
            std::unique_lock lock(mMutex);
            mPushed.wait(lock, [this] { return !mItems.empty(); });
            item = mItems.front();
            mItems.pop_front();
            lock.unlock();
            mArrival.note();
        }
    }

    Arrival& mArrival;
    std::mutex mMutex;
    std::condition_variable mPushed;
    std::deque<void*> mItems;
    std::thread mWorker;
};

class CommandWorker {
public:
    explicit CommandWorker(Arrival& arrival) : mArrival(arrival) {
        pthread_create(
            &mThread.mThread, nullptr,
            [](void* worker) -> void* { return static_cast<CommandWorker*>(worker)->work(), nullptr; }, this);
        mThread.mThreadRunning = true;
    }
    ~CommandWorker() { mThread.exit(); }
    void push(void* item) { mThread.sendCmd(VYN_PROC, item, false, 1, true, VYN_STREAM_CAPTURE); }

private:
    void work() {
        for (bool running = true; running;) {
            mThread.waitCmd();
            VYNCmd* cmd = mThread.getNewCmd(0, true, VYN_STREAM_CAPTURE);
            if (!cmd) continue;
            mArrival.note();
            running = cmd->type != VYN_EXIT;
            mThread.freeCmd(cmd);
        }
    }

    Arrival& mArrival;
    VYNCmdThread mThread;
};

class PoolWorker {
public:
    explicit PoolWorker(Arrival& arrival) : mArrival(arrival), mPool(1, "pool") {}
    void push(void*) { mPool.postJob(0, &Arrival::note, &mArrival); }

private:
    Arrival& mArrival;
    VYNThreadPool mPool;
};

double median(std::vector<double>& values) {
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

template <class Worker>
void handOver(benchmark::State& state) {
    Arrival arrival;
    Worker worker(arrival);
    BareQueue bare(arrival);
    std::vector<double> times, bareTimes;

    const auto sample = [&](auto& queue, std::vector<double>& into) {
        std::this_thread::sleep_for(kFallAsleep);
        const Clock::rep sent = Clock::now().time_since_epoch().count();
        queue.push(&arrival);
        into.push_back((arrival.await() - sent) * 1e-3);
    };
    for (auto _ : state) {
        sample(worker, times);
        sample(bare, bareTimes);
        state.SetIterationTime(times.back() * 1e-6);
    }
    state.counters["median_us"] = median(times);
    state.counters["bare_us"] = median(bareTimes);
    state.counters["ratio"] = median(times) / median(bareTimes);
}

BENCHMARK(handOver<CommandWorker>)->Name("command")->UseManualTime()->Iterations(5000)->Repetitions(5);
BENCHMARK(handOver<PoolWorker>)->Name("pool job")->UseManualTime()->Iterations(5000)->Repetitions(5);

}  // namespace

BENCHMARK_MAIN();
