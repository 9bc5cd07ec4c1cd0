// Rotations and mirrorings of 12 megapixels beside libyuv's; wanted: a ratio of 1 at most.

#include "image/kernel/Rotate.h"
#include "Beside.h"
#include "image/kernel/Flip.h"

#ifdef HAVE_LIBYUV
#include <libyuv/planar_functions.h>
#include <libyuv/rotate.h>
#include <libyuv/rotate_argb.h>

namespace {

// Runs our rotation and mirroring kernels beside the libyuv function for the same pixel size.
// Rotation covers one, two and four bytes per pixel at three angles, mirroring one and two bytes.
// Without libyuv nothing is registered, but the program still builds.
constexpr int width = 4000, height = 3000;

void rotateBesideLibyuv(benchmark::State& state) {
    const int pixelBytes = state.range(0), angle = state.range(1);
    // The values of libyuv's enumeration are the degrees themselves, so the argument can be cast.
    const auto turn = libyuv::RotationMode(angle);
    const auto mode = angle == 90    ? jov::RotateMode::Quarter
                      : angle == 180 ? jov::RotateMode::Half
                                     : jov::RotateMode::ThreeQuarters;
    // A quarter turn swaps the sides: its output rows are 3000 pixels long, those of a half turn
    // stay at 4000.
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
        // Strides are in 16-bit elements here, so the width goes in as it is; the four-byte call
        // below wants bytes.
        runBeside(state, ours, [&] { libyuv::RotatePlane_16(from, width, to, outWidth, width, height, turn); });
    } else {
        runBeside(state, ours,
                  [&] { libyuv::ARGBRotate(src.data(), 4 * width, dst.data(), 4 * outWidth, width, height, turn); });
    }
}
BENCHMARK(rotateBesideLibyuv)
    ->ArgNames({"bytes", "angle"})
    ->ArgsProduct({{1, 2, 4}, {90, 180, 270}})
    ->Apply(fortyTimes);

void mirrorBesideLibyuv(benchmark::State& state) {  // ours works in place
    const int pixelBytes = state.range(0), stride = width * pixelBytes;
    // The variant for two bytes moves each pair as a whole, so its bytes keep their order.
    auto* mirror = pixelBytes == 1 ? libyuv::MirrorPlane : libyuv::MirrorUVPlane;
    // The source is copied before the first run. Ours turns its image back on every second run,
    // which is the same amount of work.
    std::vector<uint8_t> ours = benchPixels(size_t(stride) * height), src = ours, dst(src.size());
    runBeside(
        state, [&] { jov::mirrorColumns(ours.data(), pixelBytes, width, height, stride); },
        [&] { mirror(src.data(), stride, dst.data(), stride, width, height); });
}
BENCHMARK(mirrorBesideLibyuv)->ArgName("bytes")->Arg(1)->Arg(2)->Apply(fortyTimes);

}  // namespace
#endif

BENCHMARK_MAIN();
