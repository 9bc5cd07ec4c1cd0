#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <vector>

inline std::vector<uint8_t> benchPixels(size_t size) {
    std::vector<uint8_t> pixels(size);
    for (size_t i = 0; i < size; ++i) pixels[i] = i * 2654435761u >> 24;
    return pixels;
}

// Runs ours and then the other in each iteration. "ratio" is the median of ours / other over all iterations, which
// hardly moves on a busy machine; the time is ours.
template <class Ours, class Other>
void runBeside(benchmark::State& state, Ours&& ours, Other&& other) {
    auto seconds = [](auto&& work) {
        const auto start = std::chrono::steady_clock::now();
        work();
        benchmark::ClobberMemory();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    std::vector<double> ratios;
    ours();
    other();
    for (auto _ : state) {
        const double time = seconds(ours);
        ratios.push_back(time / seconds(other));
        state.SetIterationTime(time);
    }
    std::nth_element(ratios.begin(), ratios.begin() + ratios.size() / 2, ratios.end());
    state.counters["ratio"] = ratios[ratios.size() / 2];
}

inline void fortyTimes(benchmark::internal::Benchmark* benchmark) {
    benchmark->UseManualTime()->Iterations(40)->Unit(benchmark::kMillisecond);
}
