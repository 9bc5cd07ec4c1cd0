// Conversions of images of 12 megapixels. Wanted: a ratio of 1 at most beside libyuv, of 1.5 beside a copy. The colours
// of bitmaps take 1.4 to 2 times as long as libyuv's, which are rounded more coarsely.

#include "Beside.h"

#include <pictral/VYNFormatConverter.h>

#include "standin.h"

#include <cstring>
#include <filesystem>

#ifdef HAVE_LIBYUV
#include <libyuv/convert_argb.h>
#include <libyuv/convert_from_argb.h>
#include <libyuv/planar_functions.h>
#include <libyuv/scale.h>
#include <libyuv/scale_uv.h>
#endif

namespace {

constexpr int width = 4000, height = 3000;
constexpr size_t pixels = size_t(width) * height, samples = pixels * 3 / 2;

struct TenBit {
    TenBit() : bytes(benchPixels(2 * samples)), words(reinterpret_cast<uint16_t*>(bytes.data())) {}
    std::vector<uint8_t> bytes;
    uint16_t* const words;
};

// Both read and write the whole image.
void shiftBesideCopy(benchmark::State& state, decltype(VYNFormatConverter::p010MSB2LSB) shift, bool inPlace) {
    TenBit image, other, from, to;
    runBeside(
        state, [&] { shift(image.words, inPlace ? image.words : other.words, width, height, 2 * width, height); },
        [&] { memcpy(to.words, from.words, 2 * samples); });
}
BENCHMARK_CAPTURE(shiftBesideCopy, down, VYNFormatConverter::p010MSB2LSB, true)->Apply(fortyTimes);
BENCHMARK_CAPTURE(shiftBesideCopy, up, VYNFormatConverter::p010LSB2MSB, true)->Apply(fortyTimes);
BENCHMARK_CAPTURE(shiftBesideCopy, downApart, VYNFormatConverter::p010MSB2LSB, false)->Apply(fortyTimes);

void tenBitBesideCopy(benchmark::State& state, decltype(VYNFormatConverter::p010MSB2NV21) convert) {
    TenBit image, from, to;
    std::vector<uint8_t> yuv = benchPixels(samples);
    runBeside(
        state, [&] { convert(image.words, yuv.data(), width, height, 2 * width, height, width, height); },
        [&] { memcpy(to.words, from.words, 2 * samples); });
}
BENCHMARK_CAPTURE(tenBitBesideCopy, highToNv12, VYNFormatConverter::p010MSB2NV12)->Apply(fortyTimes);
BENCHMARK_CAPTURE(tenBitBesideCopy, highToNv21, VYNFormatConverter::p010MSB2NV21)->Apply(fortyTimes);
BENCHMARK_CAPTURE(tenBitBesideCopy, lowToNv21, VYNFormatConverter::p010LSB2NV21)->Apply(fortyTimes);
BENCHMARK_CAPTURE(tenBitBesideCopy, nv21ToLow, VYNFormatConverter::nv212LSB)->Apply(fortyTimes);

#ifdef HAVE_LIBYUV

// libyuv keeps the order of the chroma here.
void tenBitBesideLibyuv(benchmark::State& state) {
    TenBit image;
    std::vector<uint8_t> yuv(samples);
    runBeside(
        state,
        [&] {
            VYNFormatConverter::p010MSB2NV21(image.words, yuv.data(), width, height, 2 * width, height, width, height);
        },
        [&] { libyuv::Convert16To8Plane(image.words, width, yuv.data(), width, 256, width, height * 3 / 2); });
}
BENCHMARK(tenBitBesideLibyuv)->Apply(fortyTimes);

// An NV21 image and a bitmap of the same size.
struct Pictures {
    Pictures() : yuv(benchPixels(samples)), rgba(benchPixels(4 * pixels)) {
        planes.format = 17;
        planes.width = bitmap.width = width;
        planes.height = bitmap.height = height;
        planes.planes[0] = {yuv.data(), 1, width, height};
        planes.planes[1] = {yuv.data() + pixels, 2, width, height / 2};
        bitmap.data = rgba.data();
        bitmap.stride = 4 * width;
    }
    uint8_t* chroma() { return yuv.data() + pixels; }

    std::vector<uint8_t> yuv, rgba;
    VynBufferPlanes planes;
    buffer_info_t bitmap;
};

// libyuv's colours have the limited range.
void bitmapBesideLibyuv(benchmark::State& state) {
    Pictures ours, other;
    runBeside(
        state, [&] { VYNFormatConverter::rgba2yuv420spNeon(ours.bitmap, ours.planes); },
        [&] {
            libyuv::ABGRToNV21(other.rgba.data(), 4 * width, other.yuv.data(), width, other.chroma(), width, width,
                               height);
        });
}
BENCHMARK(bitmapBesideLibyuv)->Apply(fortyTimes);

void toBitmapBesideLibyuv(benchmark::State& state) {
    Pictures ours, other;
    runBeside(
        state, [&] { VYNFormatConverter::yuv420sp2rgbaNeon(ours.planes, ours.bitmap); },
        [&] {
            libyuv::NV21ToABGR(other.yuv.data(), width, other.chroma(), width, other.rgba.data(), 4 * width, width,
                               height);
        });
}
BENCHMARK(toBitmapBesideLibyuv)->Apply(fortyTimes);

void scalingBesideLibyuv(benchmark::State& state) {
    const standin::Phone phone;
    const auto programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    phone.library("/odm/lib64/libquillyuv.so", (programs.parent_path() / "companions/libquillyuv.so").c_str());
    Pictures ours, other, small, otherSmall;
    small.planes.width = state.range(0);
    small.planes.height = state.range(1);
    const int w = state.range(0), h = state.range(1);
    if (VYNFormatConverter::scale(ours.planes, small.planes, nullptr, false) != 0)
        return state.SkipWithError("no scaling");
    runBeside(
        state, [&] { VYNFormatConverter::scale(ours.planes, small.planes, nullptr, false); },
        [&] {
            libyuv::ScalePlane(other.yuv.data(), width, width, height, otherSmall.yuv.data(), width, w, h,
                               libyuv::kFilterBox);
            libyuv::UVScale(other.chroma(), width, width / 2, height / 2, otherSmall.chroma(), width, w / 2, h / 2,
                            libyuv::kFilterBox);
        });
}
BENCHMARK(scalingBesideLibyuv)->Args({2000, 1500})->Args({1440, 1080})->Apply(fortyTimes);

#endif

}  // namespace

BENCHMARK_MAIN();
