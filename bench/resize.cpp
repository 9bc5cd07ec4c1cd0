// The resize beside OpenCV's and libyuv's. One iteration runs ours and then the other; "ratio" is the median of
// ours / other over all iterations, which hardly moves on a busy machine.

#include "image/kernel/ResizeBilinear.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

#ifdef HAVE_OPENCV
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-enum-enum-conversion"
#include <opencv2/imgproc.hpp>
#pragma GCC diagnostic pop
#endif
#ifdef HAVE_LIBYUV
#include <libyuv/scale_argb.h>
#endif

namespace {

template <class Work>
double seconds(Work&& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

struct Images {
    explicit Images(const benchmark::State& state, int pixelBytes)
        : srcWidth(state.range(0)),
          srcHeight(state.range(1)),
          dstWidth(state.range(2)),
          dstHeight(state.range(3)),
          src(size_t(srcWidth) * srcHeight * pixelBytes),
          dst(size_t(dstWidth) * dstHeight * pixelBytes) {
        for (size_t i = 0; i < src.size(); ++i) src[i] = i * 2654435761u >> 24;
    }

    void resize() {
        jov::resize_v01(src.data(), dst.data(), srcWidth, srcHeight, dstWidth, dstHeight, 0, 0);
        benchmark::ClobberMemory();
    }

    int srcWidth, srcHeight, dstWidth, dstHeight;
    std::vector<uint8_t> src, dst;
};

template <class Other>
void compare(benchmark::State& state, Images& images, Other&& other) {
    std::vector<double> ratios;
    images.resize();
    other();
    for (auto _ : state) {
        const double ours = seconds([&] { images.resize(); });
        ratios.push_back(ours / seconds(other));
        state.SetIterationTime(ours);
    }
    std::nth_element(ratios.begin(), ratios.begin() + ratios.size() / 2, ratios.end());
    state.counters["ratio"] = ratios[ratios.size() / 2];
}

void sizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->Args({4000, 3000, 1920, 1440})->Args({1920, 1080, 2880, 1620});
    benchmark->UseManualTime()->Iterations(40)->Unit(benchmark::kMillisecond);
}

#ifdef HAVE_OPENCV
void besideOpenCV(benchmark::State& state) {  // wanted: 0.75 and 0.67 at most
    Images images(state, 3);
    std::vector<uint8_t> result(images.dst.size());
    const cv::Mat src(images.srcHeight, images.srcWidth, CV_8UC3, images.src.data());
    cv::Mat dst(images.dstHeight, images.dstWidth, CV_8UC3, result.data());
    cv::setNumThreads(1);
    compare(state, images, [&] { cv::resize(src, dst, dst.size(), 0, 0, cv::INTER_LINEAR); });
}
BENCHMARK(besideOpenCV)->Apply(sizes);
#endif

#ifdef HAVE_LIBYUV
void besideLibyuv(benchmark::State& state) {  // four channels there; wanted: 1.15 at most
    Images images(state, 3), four(state, 4);
    compare(state, images, [&] {
        libyuv::ARGBScale(four.src.data(), 4 * four.srcWidth, four.srcWidth, four.srcHeight, four.dst.data(),
                          4 * four.dstWidth, four.dstWidth, four.dstHeight, libyuv::kFilterBilinear);
    });
}
BENCHMARK(besideLibyuv)->Apply(sizes);
#endif

}  // namespace

BENCHMARK_MAIN();
