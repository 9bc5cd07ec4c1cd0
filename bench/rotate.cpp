// Rotations of 12 megapixels beside libyuv's; wanted: a ratio of 1 at most.

#include "image/kernel/Rotate.h"
#include "Beside.h"

#ifdef HAVE_LIBYUV
#include <libyuv/rotate.h>
#include <libyuv/rotate_argb.h>

namespace {

void besideLibyuv(benchmark::State& state) {
    constexpr int width = 4000, height = 3000;
    const int pixelBytes = state.range(0), angle = state.range(1);
    const auto turn = libyuv::RotationMode(angle);
    const auto mode = angle == 90    ? jov::RotateMode::Quarter
                      : angle == 180 ? jov::RotateMode::Half
                                     : jov::RotateMode::ThreeQuarters;
    const int outWidth = angle == 180 ? width : height;
    const std::vector<uint8_t> src = benchPixels(size_t(width) * height * pixelBytes);
    std::vector<uint8_t> dst(src.size());
    auto ours = [&] { jov::rotate_v00(mode, pixelBytes, src.data(), dst.data(), width, height, 0, 0); };
    if (pixelBytes == 1) {
        runBeside(state, ours,
                  [&] { libyuv::RotatePlane(src.data(), width, dst.data(), outWidth, width, height, turn); });
    } else if (pixelBytes == 2) {
        auto* from = reinterpret_cast<const uint16_t*>(src.data());
        auto* to = reinterpret_cast<uint16_t*>(dst.data());
        runBeside(state, ours, [&] { libyuv::RotatePlane_16(from, width, to, outWidth, width, height, turn); });
    } else {
        runBeside(state, ours,
                  [&] { libyuv::ARGBRotate(src.data(), 4 * width, dst.data(), 4 * outWidth, width, height, turn); });
    }
}
BENCHMARK(besideLibyuv)->ArgNames({"bytes", "angle"})->ArgsProduct({{1, 2, 4}, {90, 180, 270}})->Apply(fortyTimes);

}  // namespace
#endif

BENCHMARK_MAIN();
