#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <thread>
#include <vector>

namespace android {

// Calls work() on the caller's thread and on up to `threads` - 1 others, which take the parts of one job until none is
// left: where a thread can't be started, the others do its share. It returns when all have ended, and throws what the
// first of them threw that did.
template <class Work>
void onThreads(int threads, const Work& work) {
    std::atomic_flag failed;
    std::exception_ptr failure;
    const auto run = [&] {
        try {
            work();
        } catch (...) {
            if (!failed.test_and_set()) failure = std::current_exception();
        }
    };
    std::vector<std::thread> others;
    try {
        for (int i = 1; i < threads; ++i) others.emplace_back(run);
    } catch (const std::exception&) {
        // those that there are do all of it
    }
    run();
    for (std::thread& other : others) other.join();
    if (failure) std::rethrow_exception(failure);
}

// Calls work(begin, end) for the parts of a range, on that many threads. Each takes the next part when it has time, so
// that one which starts late holds nobody up.
template <class Work>
void inStrips(int count, int threads, const Work& work) {
    const int strips = threads > 1 ? 4 * threads : 1;
    const auto start = [&](int strip) { return static_cast<int>(int64_t{count} * strip / strips); };
    std::atomic<int> next{0};
    onThreads(threads, [&] {
        for (int strip; (strip = next++) < strips;) work(start(strip), start(strip + 1));
    });
}

}  // namespace android
using android::inStrips;
using android::onThreads;
