// Packing and unpacking of a raw image of 12 megapixels beside a copy of its 16-bit form; wanted: a ratio of 1.5 at
// most.

#include "Beside.h"

#include <pictral/VYNFormatConverter.h>

#include <cstring>

namespace {

// Times the raw converters on one image, each beside a memcpy of the 16-bit form. Packed rows hold
// four pixels in five bytes, so 4000 pixels take 5000 bytes instead of 8000, and the whole 16-bit
// image takes 24,000,000. All benchmarks go through besideCopy(), which owns the buffers; small
// adapters fit the different signatures to it.
constexpr int width = 4000, height = 3000, stride = 2 * width, packedStride = 5 * width / 4;
constexpr size_t size = size_t(stride) * height;

// The converter gets an image it may overwrite and a second buffer of the same size for its
// output. The copy reads from a source of its own, so both sides work on separate memory.
void besideCopy(benchmark::State& state, auto&& convert) {
    std::vector<uint8_t> image = benchPixels(size), other(size);
    const std::vector<uint8_t> src = image;
    std::vector<uint8_t> dst(size);
    runBeside(
        state, [&] { convert(image.data(), other.data()); }, [&] { memcpy(dst.data(), src.data(), size); });
}

using InPlace = int(uint8_t*, int, int, int);
// Converts in place, so the second buffer is ignored and each run starts from what the last one
// left.
void block(benchmark::State& state, InPlace* convert) {
    besideCopy(state, [=](uint8_t* image, uint8_t*) { convert(image, width, height, 0); });
}
BENCHMARK_CAPTURE(block, pack10, VYNFormatConverter::raw16to10NEONInPlace)->Apply(fortyTimes);
BENCHMARK_CAPTURE(block, unpack10, VYNFormatConverter::raw10to16NEONInplace)->Apply(fortyTimes);
BENCHMARK_CAPTURE(block, pack12, VYNFormatConverter::raw16to12NEONInplace)->Apply(fortyTimes);
BENCHMARK_CAPTURE(block, unpack12, VYNFormatConverter::raw12to16NEONInplace)->Apply(fortyTimes);

using Rows = int(uint8_t*, uint8_t*, int, int, int, int);
// The strides tell the direction: 8000 to 5000 when packing, 5000 to 8000 when unpacking. The
// buffers have the size of the larger form, so both directions fit.
void mipi(benchmark::State& state, Rows* convert, int from, int to) {
    besideCopy(state, [=](uint8_t* image, uint8_t* other) { convert(image, other, from, to, width, height); });
}
BENCHMARK_CAPTURE(mipi, pack, VYNFormatConverter::swRaw16ToRaw10, stride, packedStride)->Apply(fortyTimes);
BENCHMARK_CAPTURE(mipi, unpack, VYNFormatConverter::swRaw10ToRaw16Neon, packedStride, stride)->Apply(fortyTimes);

// Binning reads the whole image as well.
void binning(benchmark::State& state) {
    // Strides count 16-bit pixels here, 4000 in and 2000 out, not bytes as in the packed form.
    besideCopy(state, [](uint8_t* image, uint8_t* other) {
        VYNFormatConverter::quad2binning(reinterpret_cast<uint16_t*>(image), reinterpret_cast<uint16_t*>(other), width,
                                         height, width, width / 2, height / 2, width / 2);
    });
}
BENCHMARK(binning)->Apply(fortyTimes);

void binningPacked(benchmark::State& state) {
    besideCopy(state, [](uint8_t* image, uint8_t* other) {
        // Half the packed stride, 2500 bytes, is exactly what 2000 packed pixels need.
        VYNFormatConverter::quad2binningRaw10(image, other, width, height, packedStride, width / 2, height / 2,
                                              packedStride / 2);
    });
}
BENCHMARK(binningPacked)->Apply(fortyTimes);

}  // namespace

BENCHMARK_MAIN();
