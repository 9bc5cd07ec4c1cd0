// The resize beside OpenCV's and libyuv's.

#include "Beside.h"
#include "image/kernel/ResizeBilinear.h"

#ifdef HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif
#ifdef HAVE_LIBYUV
#include <libyuv/scale_argb.h>
#endif

namespace {

// Resizes the same kind of random image with our kernel and with another library, once smaller and
// once larger. Images takes its sizes from the benchmark's arguments and owns source and target,
// and each side gets an instance of its own. A comparison exists only if its library was there at
// build time.
struct Images {
    Images(const benchmark::State& state, int pixelBytes)
        : srcWidth(state.range(0)),
          srcHeight(state.range(1)),
          dstWidth(state.range(2)),
          dstHeight(state.range(3)),
          src(benchPixels(size_t(srcWidth) * srcHeight * pixelBytes)),
          dst(size_t(dstWidth) * dstHeight * pixelBytes) {}

    void resize() { jov::resize_v01(src.data(), dst.data(), srcWidth, srcHeight, dstWidth, dstHeight, 0, 0); }

    int srcWidth, srcHeight, dstWidth, dstHeight;
    std::vector<uint8_t> src, dst;
};

// Source width and height, then those of the target, in the order in which Images reads them. The
// first shrinks to 0.48 of each side, the second enlarges by 1.5.
void sizes(benchmark::internal::Benchmark* benchmark) {
    benchmark->Args({4000, 3000, 1920, 1440})->Args({1920, 1080, 2880, 1620})->Apply(fortyTimes);
}

#ifdef HAVE_OPENCV
void besideOpenCV(benchmark::State& state) {  // wanted: 0.75 and 0.67 at most
    Images images(state, 3), other(state, 3);
    const cv::Mat src(other.srcHeight, other.srcWidth, CV_8UC3, other.src.data());
    // Wraps the vector without a copy. Size and type already match the result, so cv::resize()
    // writes here and allocates nothing.
    cv::Mat dst(other.dstHeight, other.dstWidth, CV_8UC3, other.dst.data());
    // Keeps OpenCV from spreading the work over several threads, which would spoil the ratio.
    cv::setNumThreads(1);
    runBeside(
        state, [&] { images.resize(); }, [&] { cv::resize(src, dst, dst.size(), 0, 0, cv::INTER_LINEAR); });
}
BENCHMARK(besideOpenCV)->Apply(sizes);
#endif

#ifdef HAVE_LIBYUV
void besideLibyuv(benchmark::State& state) {  // four channels there; wanted: 1.15 at most
    Images images(state, 3), four(state, 4);
    runBeside(
        state, [&] { images.resize(); },
        [&] {
            libyuv::ARGBScale(four.src.data(), 4 * four.srcWidth, four.srcWidth, four.srcHeight, four.dst.data(),
                              4 * four.dstWidth, four.dstWidth, four.dstHeight, libyuv::kFilterBilinear);
        });
}
BENCHMARK(besideLibyuv)->Apply(sizes);
#endif

}  // namespace

BENCHMARK_MAIN();
