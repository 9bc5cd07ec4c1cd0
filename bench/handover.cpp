// How long work takes from its sender to a worker that sleeps: through the command thread, the thread pool and, in the
// same loop, a queue of nothing but a mutex and a condition variable.

#include "BareQueue.h"

#include <pictral/VYNCmdThread.h>
#include <pictral/VYNThreadPool.h>

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <vector>

namespace {

using Clock = Arrival::Clock;
// Measures how long an item takes from just before its push until the receiving thread notes it.
// The same template drives a worker around the command thread or the thread pool, and after each
// of its samples takes one from a bare queue. Both receivers note into one Arrival, so only one
// item may be on its way at a time. This pause before each push gives the receiver time to go to
// sleep, so that waking it is part of the result.
constexpr auto kFallAsleep = std::chrono::microseconds(60);

class CommandWorker {
public:
    // The loop is our own work(), so the thread is started by hand into the command thread's
    // handle and the running flag is set here too. Both members exist by then, as the body runs
    // after their construction.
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
            // A wake-up may bring no command for this stream; then it waits again.
            if (!cmd) continue;
            mArrival.note();
            // The type has to be read before the command is given back below. The exit command is
            // noted as well, but by then no sample is waiting.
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
    // The job is the note itself, run by the pool's single thread; the item is not needed.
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
    // Declared before the worker and the bare queue, so it outlives the threads that note into it.
    Arrival arrival;
    Worker worker(arrival);
    BareQueue bare([&] { arrival.note(); });
    std::vector<double> times, bareTimes;

    // The time is taken before the push, so the sender's share counts too. Both times are ticks of
    // the same clock; with ticks of a nanosecond the factor gives microseconds.
    const auto sample = [&](auto& queue, std::vector<double>& into) {
        std::this_thread::sleep_for(kFallAsleep);
        const Clock::rep sent = Clock::now().time_since_epoch().count();
        queue.push(&arrival);
        into.push_back((arrival.await() - sent) * 1e-3);
    };
    for (auto _ : state) {
        sample(worker, times);
        sample(bare, bareTimes);
        // The benchmark wants seconds: 12 microseconds become 0.000012. The bare queue's time goes
        // into the counters alone.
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
