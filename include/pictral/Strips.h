#pragma once

#include <atomic>
#include <cstdint>
#include <exception>
#include <thread>
#include <vector>

namespace android {

// Calls work(begin, end) for the parts of a range, on the caller's thread and up to `threads` - 1 others. Each takes
// the next part when it has time, so that one which starts late holds nobody up. The work must not throw.
template <class Work>
void inStrips(int count, int threads, const Work& work) {
    const int strips = threads > 1 ? 4 * threads : 1;
    const auto start = [&](int strip) { return static_cast<int>(int64_t{count} * strip / strips); };
    std::atomic<int> next{0};
    const auto run = [&] {
        for (int strip; (strip = next++) < strips;) work(start(strip), start(strip + 1));
    };
    std::vector<std::jthread> helpers;
    try {
        for (int i = 1; i < threads; ++i) helpers.emplace_back(run);
    } catch (const std::exception&) {
        // those that there are do all of it
    }
    run();
}

}  // namespace android
using android::inStrips;
