#pragma once

#include <cstdint>
#include <exception>
#include <thread>
#include <vector>

namespace android {

// Calls work(begin, end) for the parts of a range, each on a thread of its own but the first, which is the caller's.
// The work must not throw.
template <class Work>
void inStrips(int count, int strips, const Work& work) {
    const auto start = [&](int strip) { return static_cast<int>(int64_t{count} * strip / strips); };
    std::vector<std::jthread> helpers;
    int strip = 1;
    try {
        for (; strip < strips; ++strip) helpers.emplace_back(work, start(strip), start(strip + 1));
    } catch (const std::exception&) {
        work(start(strip), count);  // no more threads to be had
    }
    work(0, strips > 1 ? start(1) : count);
}

}  // namespace android
using android::inStrips;
