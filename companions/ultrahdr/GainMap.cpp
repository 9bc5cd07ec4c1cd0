/*
 * Measures how much brighter an HDR picture is than its SDR version, with one map pixel for a
 * block of 4 by 4, and puts that light back onto an SDR picture. Making sums the samples of
 * blocks, turns them into colours and then light, and stores the logarithm of the ratio as a byte.
 * Applying blends neighbouring map pixels, looks up their factor and encodes a 10-bit signal.
 * Strips of rows run in parallel, reading shared inputs and writing separate rows.
 */
#include "ultrahdr/GainMap.h"

#include "ultrahdr/Light.h"

#include <pictral/Strips.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <memory>
#include <thread>

namespace uhdr {
namespace {

// hardware_concurrency may answer 0 when it does not know, which becomes 1 here.
int threads() { return std::clamp<int>(std::thread::hardware_concurrency(), 1, 8); }

// The stride counts samples, not bytes, since it is added after the cast; 0 stands for rows
// without gaps.
template <class Sample>
const Sample* rowOf(const void* plane, uint64_t stride, uint64_t width, int row) {
    return static_cast<const Sample*>(plane) + (stride ? stride : width) * row;
}

// ---- making

constexpr int kChunk = 128;  // blocks at once

// The colours of neighbouring blocks, each the sum of its samples: 16 of luma, 4 of each chroma.
struct BlockSums {
    int32_t luma[kChunk], cb[kChunk], cr[kChunk];
};

struct P010 {
    using Sample = uint16_t;
    // Ten bits sit at the top of each 16-bit sample; the shift brings them down to 0 to 1023.
    static constexpr int kShift = 6, kMost = 1023;
    static constexpr bool kCbFirst = true;
};
struct Nv21 {
    using Sample = uint8_t;
    static constexpr int kShift = 0, kMost = 255;
    static constexpr bool kCbFirst = false;
};

// The samples of a block as the four parts of a word: adding those up takes one multiplication.
uint64_t wordOf(const uint16_t* columns, int block) {
    uint64_t word;
    memcpy(&word, columns + kBlock * block, sizeof(word));
    return word;
}

template <class Format>
void readBlocks(const UhdrImage& image, int x, int y, int count, BlockSums& sums) {
    using Sample = typename Format::Sample;
    uint16_t columns[kChunk * kBlock];

    const Sample* luma[kBlock];
    for (int i = 0; i < kBlock; ++i) luma[i] = rowOf<Sample>(image.data, image.lumaStride, image.width, y + i) + x;
    for (int i = 0; i < count * kBlock; ++i)
        columns[i] = (luma[0][i] >> Format::kShift) + (luma[1][i] >> Format::kShift) + (luma[2][i] >> Format::kShift) +
                     (luma[3][i] >> Format::kShift);
    // The top 16 bits of the product collect all four parts: columns of 1, 2, 3 and 4 give 10. The
    // total is at most 16 * 1023 = 16368, so no lower part carries into it.
    for (int i = 0; i < count; ++i) sums.luma[i] = wordOf(columns, i) * 0x0001'0001'0001'0001 >> 48;

    const uint64_t chromaWidth = (image.width + 1) & ~uint64_t{1};
    const Sample* chroma[2];
    // x / 2 * 2 steps back to the start of a chroma pair, which an odd x at the right edge needs:
    // 7 becomes 6.
    for (int i = 0; i < 2; ++i)
        chroma[i] = rowOf<Sample>(image.chromaData, image.chromaStride, chromaWidth, y / 2 + i) + x / 2 * 2;
    for (int i = 0; i < count * kBlock; ++i)
        columns[i] = (chroma[0][i] >> Format::kShift) + (chroma[1][i] >> Format::kShift);
    int32_t* const first = Format::kCbFirst ? sums.cb : sums.cr;
    int32_t* const second = Format::kCbFirst ? sums.cr : sums.cb;
    for (int i = 0; i < count; ++i) {
        // The four parts are two interleaved pairs; adding the upper half to the lower one sums
        // each chroma on its own. The first column has to be the lowest part, as on little-endian
        // processors.
        const uint64_t word = wordOf(columns, i), pair = word + (word >> 32);
        first[i] = pair & 0xFFFF;
        second[i] = pair >> 16 & 0xFFFF;
    }
}

// The curves of Light.h, within a quarter of a percent, in a form that is computed for several blocks at once.
// Divisions take too long.
float lightOfSdr(float signal) {
    const float base = signal * (1 / 1.055f) + 0.055f / 1.055f;
    // base to the power 2.4, as its square times an approximation of the power 0.4.
    const float upper = base * base * (0.071833f + 1.081566f * std::sqrt(base) - 0.155096f * base);
    return signal <= 0.04045f ? signal * (1 / 12.92f) : upper;
}
float lightOfHlg(float signal) {
    const float x = signal - 0.5f;
    const float upper = 0.0835255f + x * (0.3071358f + x * (1.4449211f + x * (-1.4255188f + x * 9.2409572f)));
    return signal <= 0.5f ? signal * signal * (1.f / 3) : upper;
}
// Reads the exponent from the bits and approximates the rest by a polynomial, so the number must
// be positive and normal. 8 gives 3 + 0.000637. The factors of x add up to 1, which avoids a jump
// at powers of two.
float binaryLog(float number) {
    const uint32_t bits = std::bit_cast<uint32_t>(number);
    const float x = std::bit_cast<float>((bits & 0x7F'FFFF) | 0x3F80'0000) - 1;
    const int exponent = static_cast<int>(bits >> 23) - 127;
    return exponent + 0.000637f + x * (1.41888f + x * (-0.5771285f + x * 0.1582485f));
}

template <class Format, class Curve>
void lightOf(const BlockSums& sums, int count, const Curve& curve, float* light) {
    constexpr float kLuma = 1.f / (16 * Format::kMost), kChroma = 1.f / (4 * Format::kMost);
    // Four samples at the middle, 512 or 128 each: 2048 for 10 bits, 512 for 8.
    constexpr int kNeutral = 2 * (Format::kMost + 1);
    // Colours from luma and chroma can fall outside 0 to 1, where the approximated curves do not
    // hold.
    const auto limited = [&](float signal) { return curve(std::min(std::max(signal, 0.f), 1.f)); };
    for (int i = 0; i < count; ++i) {
        const Rgb signal =
            colourOf(sums.luma[i] * kLuma, (sums.cb[i] - kNeutral) * kChroma, (sums.cr[i] - kNeutral) * kChroma);
        light[i] = luminance({limited(signal.red), limited(signal.green), limited(signal.blue)});
    }
}

// A little light in both pictures hides what the rounding of dark samples does to their ratio.
void makeChunk(const UhdrImage& p010, const UhdrImage& nv21, int x, int y, int count, uint8_t* map) {
    constexpr float kDarkScene = 2e-4f;
    // kDark is what the screen shows for kDarkScene, so two black blocks get a gain near 0.
    static const float kRange = std::log2(kPeak), kDark = kPeak * std::pow(kDarkScene, kScreenGamma);
    BlockSums sums;
    float scene[kChunk], shown[kChunk];
    readBlocks<P010>(p010, x, y, count, sums);
    lightOf<P010>(sums, count, lightOfHlg, scene);
    readBlocks<Nv21>(nv21, x, y, count, sums);
    lightOf<Nv21>(sums, count, lightOfSdr, shown);
    const float range = kRange, dark = kDark, scale = 255 / kRange;
    uint8_t gains[kChunk];
    for (int i = 0; i < count; ++i) {
        // The binary logarithm of kPeak * scene^1.2 / shown. Twice the light is a gain of 1, which
        // becomes 255 / 2.3 = 110.8 and is stored as 111.
        const float gain = range + kScreenGamma * binaryLog(scene[i] + kDarkScene) - binaryLog(shown[i] + dark);
        gains[i] = static_cast<int>(std::min(std::max(gain * scale, 0.f), 255.f) + 0.5f);
    }
    for (int i = 0; i < count; ++i) map[3 * i] = map[3 * i + 1] = map[3 * i + 2] = gains[i];
}

// ---- applying

// Between the two map pixels around a pixel's middle.
struct Place {
    int first, second;
    float share;  // of the second

    // With 8 pixels on 2 of the map, pixel 3 lies at 3.5 * 2 / 8 - 0.5 = 0.375, between 0 and 1.
    // Pixel 0 would lie at -0.375 and is held at 0; at the far end both indices are the last one.
    static Place of(int at, int size, int mapSize) {
        const float middle = std::clamp((at + 0.5f) * mapSize / size - 0.5f, 0.f, mapSize - 1.f);
        const int first = static_cast<int>(middle);
        return {first, std::min(first + 1, mapSize - 1), middle - first};
    }
    float between(float a, float b) const { return a + (b - a) * share; }
};

// What a map value does to the light, on a screen with so much headroom.
Curve<float, 1023> gainCurve(const UhdrMetadata& metadata, float maxBoost) {
    const double from = std::log2(metadata.hdrCapacityMin), to = std::log2(metadata.hdrCapacityMax);
    // Nothing of the gain at the lower capacity, all of it at the upper one: with 1 and kPeak, a
    // maxBoost of 2 gives 1 / 2.3 = 0.43. Equal capacities would divide by zero and count as full
    // weight.
    const double weight = to > from ? std::clamp((std::log2(maxBoost) - from) / (to - from), 0., 1.) : 1;
    const double least = std::log2(metadata.minContentBoost), most = std::log2(metadata.maxContentBoost);
    return Curve<float, 1023>(
        [&](double value) { return std::exp2(weight * (least + (most - least) * std::pow(value, metadata.gamma))); });
}

}  // namespace

// makeChunk scales by log2(kPeak), so a change of the range there has to be made here too.
UhdrMetadata metadataOfMadeMaps() { return {"1.0", kPeak, 1, 1, 0, 0, 1, kPeak, kPeak}; }

// Blocks at the right and lower edge begin earlier when the picture ends within them.
void makeGainMap(const UhdrImage& p010, const UhdrImage& nv21, uint8_t* map) {
    const int width = nv21.width, height = nv21.height;
    const int whole = width / kBlock, mapWidth = (width + kBlock - 1) / kBlock;
    inStrips((height + kBlock - 1) / kBlock, threads(), [=, &p010, &nv21](int begin, int end) {
        for (int row = begin; row < end; ++row) {
            // For a height of 10 the third row begins at 6, not 8.
            const int y = std::min(row * kBlock, height - kBlock);
            uint8_t* const out = map + size_t{3} * mapWidth * row;
            for (int i = 0; i < whole; i += kChunk)
                makeChunk(p010, nv21, i * kBlock, y, std::min(kChunk, whole - i), out + 3 * i);
            if (whole < mapWidth) makeChunk(p010, nv21, width - kBlock, y, 1, out + 3 * whole);
        }
    });
}

void applyGainMap(const UhdrImage& nv21, const UhdrImage& rgbaMap, const UhdrMetadata& metadata, float maxBoost,
                  uint32_t* out) {
    const int width = nv21.width, height = nv21.height, mapWidth = rgbaMap.width, mapHeight = rgbaMap.height;
    const auto gain = std::make_unique<Curve<float, 1023>>(gainCurve(metadata, maxBoost));
    const auto signal = std::make_unique<HlgSignal>();
    std::vector<Place> columns;
    for (int x = 0; x < width; ++x) columns.push_back(Place::of(x, width, mapWidth));

    inStrips(height, threads(), [&](int begin, int end) {
        for (int y = begin; y < end; ++y) {
            const uint8_t* const luma = rowOf<uint8_t>(nv21.data, nv21.lumaStride, width, y);
            const uint8_t* const chroma = rowOf<uint8_t>(nv21.chromaData, nv21.chromaStride, (width + 1) & ~1, y / 2);
            const Place row = Place::of(y, height, mapHeight);
            // The map's stride counts pixels of four bytes; 0 stays 0 and still means rows without
            // gaps.
            const uint8_t* const upper = rowOf<uint8_t>(rgbaMap.data, 4 * rgbaMap.lumaStride, 4 * mapWidth, row.first);
            const uint8_t* const lower = rowOf<uint8_t>(rgbaMap.data, 4 * rgbaMap.lumaStride, 4 * mapWidth, row.second);
            for (int x = 0; x < width; ++x) {
                const uint8_t* const pair = chroma + x / 2 * 2;
                const Rgb colour = colourOf(luma[x] / 255.f, (pair[1] - 128) / 255.f, (pair[0] - 128) / 255.f);
                const auto lit = [&, column = columns[x]](float sdr, int channel) {
                    const int a = 4 * column.first + channel, b = 4 * column.second + channel;
                    const float value =
                        row.between(column.between(upper[a], upper[b]), column.between(lower[a], lower[b]));
                    // The map bytes are blended before the lookup, so with a gamma of 1 the blend
                    // is one of logarithms. HlgSignal raises channels below 0 to 0.
                    return (kLightOfSdr(sdr) + metadata.offsetSdr) * (*gain)(value / 255) - metadata.offsetHdr;
                };
                out[size_t(width) * y + x] = (*signal)({lit(colour.red, 0), lit(colour.green, 1), lit(colour.blue, 2)});
            }
        }
    });
}

}  // namespace uhdr
