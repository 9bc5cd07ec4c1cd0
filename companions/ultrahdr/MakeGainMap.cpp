// How gain maps are made. What is computed here is finite, and the compiler is told so.

#include "ultrahdr/GainMap.h"
#include "ultrahdr/Light.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace uhdr {
namespace {

constexpr int kChunk = 128;  // blocks at once

// The colours of neighbouring blocks, each the sum of its samples: 16 of luma, 4 of each chroma.
struct BlockSums {
    int32_t luma[kChunk], cb[kChunk], cr[kChunk];
};

struct P010 {
    using Sample = uint16_t;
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
    for (int i = 0; i < count; ++i) sums.luma[i] = wordOf(columns, i) * 0x0001'0001'0001'0001 >> 48;

    const uint64_t chromaWidth = (image.width + 1) & ~uint64_t{1};
    const Sample* chroma[2];
    for (int i = 0; i < 2; ++i)
        chroma[i] = rowOf<Sample>(image.chromaData, image.chromaStride, chromaWidth, y / 2 + i) + x / 2 * 2;
    for (int i = 0; i < count * kBlock; ++i)
        columns[i] = (chroma[0][i] >> Format::kShift) + (chroma[1][i] >> Format::kShift);
    int32_t* const first = Format::kCbFirst ? sums.cb : sums.cr;
    int32_t* const second = Format::kCbFirst ? sums.cr : sums.cb;
    for (int i = 0; i < count; ++i) {
        const uint64_t word = wordOf(columns, i), pair = word + (word >> 32);
        first[i] = pair & 0xFFFF;
        second[i] = pair >> 16 & 0xFFFF;
    }
}

// The curves of Light.h, within a quarter of a percent, in a form that is computed for several blocks at once.
// Divisions take too long.
float lightOfSdr(float signal) {
    const float upper =
        0.0009538f + signal * (0.0311566f + signal * (0.5401433f + signal * (0.5711095f - signal * 0.1448073f)));
    return signal <= 0.04045f ? signal * (1 / 12.92f) : upper;
}
float lightOfHlg(float signal) {
    const float x = signal - 0.5f;
    const float upper = 0.0835255f + x * (0.3071358f + x * (1.4449211f + x * (-1.4255188f + x * 9.2409572f)));
    return signal <= 0.5f ? signal * signal * (1.f / 3) : upper;
}
float binaryLog(float number) {
    const uint32_t bits = std::bit_cast<uint32_t>(number);
    const float x = std::bit_cast<float>((bits & 0x7F'FFFF) | 0x3F80'0000) - 1;
    const int exponent = static_cast<int>(bits >> 23) - 127;
    return exponent + 0.000637f + x * (1.41888f + x * (-0.5771285f + x * 0.1582485f));
}

template <class Format, class Curve>
void lightOf(const BlockSums& sums, int count, const Curve& curve, float* light) {
    constexpr float kLuma = 1.f / (16 * Format::kMost), kChroma = 1.f / (4 * Format::kMost);
    constexpr int kNeutral = 2 * (Format::kMost + 1);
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
        const float gain = range + kScreenGamma * binaryLog(scene[i] + kDarkScene) - binaryLog(shown[i] + dark);
        gains[i] = static_cast<int>(std::min(std::max(gain * scale, 0.f), 255.f) + 0.5f);
    }
    for (int i = 0; i < count; ++i) map[3 * i] = map[3 * i + 1] = map[3 * i + 2] = gains[i];
}

}  // namespace

UhdrMetadata metadataOfMadeMaps() { return {"1.0", kPeak, 1, 1, 0, 0, 1, kPeak, kPeak}; }

// Blocks at the right and lower edge begin earlier when the picture ends within them.
void makeGainMap(const UhdrImage& p010, const UhdrImage& nv21, uint8_t* map) {
    const int width = nv21.width, height = nv21.height;
    const int whole = width / kBlock, mapWidth = (width + kBlock - 1) / kBlock;
    inStrips((height + kBlock - 1) / kBlock, threads(), [=, &p010, &nv21](int begin, int end) {
        for (int row = begin; row < end; ++row) {
            const int y = std::min(row * kBlock, height - kBlock);
            uint8_t* const out = map + size_t{3} * mapWidth * row;
            for (int i = 0; i < whole; i += kChunk)
                makeChunk(p010, nv21, i * kBlock, y, std::min(kChunk, whole - i), out + 3 * i);
            if (whole < mapWidth) makeChunk(p010, nv21, width - kBlock, y, 1, out + 3 * whole);
        }
    });
}

}  // namespace uhdr
