// Watches the heap from the moment it is opened and reports when the process ends.

#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <thread>

namespace {

std::atomic<size_t> g_start, g_peak;

size_t heapInUse() {
    const struct mallinfo2 info = mallinfo2();
    return info.uordblks + info.hblkhd;
}

__attribute__((constructor)) void open() {
    g_start = g_peak = heapInUse();
    std::thread([] {
        for (;;) {
            std::this_thread::sleep_for(std::chrono::seconds(1));
            g_peak = std::max(g_peak.load(), heapInUse());
        }
    }).detach();
}

__attribute__((destructor)) void report() {
    const size_t end = heapInUse();
    fprintf(stderr, "heap in use: %zu kB at start, %zu kB peak, %zu kB at end\n", g_start / 1024,
            std::max(g_peak.load(), end) / 1024, end / 1024);
}

}  // namespace
