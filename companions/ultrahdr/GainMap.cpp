#include "ultrahdr/GainMap.h"

#include "ultrahdr/Light.h"

#include <pictral/Strips.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <thread>

namespace uhdr {
namespace {

int threads() { return std::clamp<int>(std::thread::hardware_concurrency(), 1, 4); }

template <class Sample>
const Sample* rowOf(const void* plane, uint64_t stride, uint64_t width, int row) {
    return static_cast<const Sample*>(plane) + (stride ? stride : width) * row;
}

// ---- making

constexpr int kChunk = 128;             // blocks at once
constexpr float kDarkest = 1.f / 4096;  // hides what the rounding of dark samples does to the ratio

// The mean colours of neighbouring blocks.
struct BlockMeans {
    float luma[kChunk], cb[kChunk], cr[kChunk];
};

struct P010 {
    using Sample = uint16_t;
    static constexpr int kShift = 6, kMost = 1023, kCb = 0;
};
struct Nv21 {
    using Sample = uint8_t;
    static constexpr int kShift = 0, kMost = 255, kCb = 1;
};

template <class Format>
void readBlocks(const UhdrImage& image, int x, int y, int count, BlockMeans& means) {
    using Sample = typename Format::Sample;
    uint16_t sums[kChunk * kBlock];

    const Sample* luma[kBlock];
    for (int i = 0; i < kBlock; ++i) luma[i] = rowOf<Sample>(image.data, image.lumaStride, image.width, y + i) + x;
    for (int i = 0; i < count * kBlock; ++i)
        sums[i] = (luma[0][i] >> Format::kShift) + (luma[1][i] >> Format::kShift) + (luma[2][i] >> Format::kShift) +
                  (luma[3][i] >> Format::kShift);
    for (int i = 0; i < count; ++i)
        means.luma[i] = (sums[4 * i] + sums[4 * i + 1] + sums[4 * i + 2] + sums[4 * i + 3]) / (16.f * Format::kMost);

    const uint64_t chromaWidth = (image.width + 1) & ~uint64_t{1};
    const Sample* chroma[2];
    for (int i = 0; i < 2; ++i)
        chroma[i] = rowOf<Sample>(image.chromaData, image.chromaStride, chromaWidth, y / 2 + i) + x / 2 * 2;
    for (int i = 0; i < count * kBlock; ++i)
        sums[i] = (chroma[0][i] >> Format::kShift) + (chroma[1][i] >> Format::kShift);
    constexpr float kNeutral = (Format::kMost + 1) * 2;
    for (int i = 0; i < count; ++i) {
        means.cb[i] = (sums[4 * i + Format::kCb] + sums[4 * i + Format::kCb + 2] - kNeutral) / (4.f * Format::kMost);
        means.cr[i] =
            (sums[4 * i + 1 - Format::kCb] + sums[4 * i + 3 - Format::kCb] - kNeutral) / (4.f * Format::kMost);
    }
}

void lightOf(const BlockMeans& means, int count, const Curve<float, 1023>& curve, float* light) {
    for (int i = 0; i < count; ++i) {
        const Rgb signal = colourOf(means.luma[i], means.cb[i], means.cr[i]);
        light[i] = luminance({curve(signal.red), curve(signal.green), curve(signal.blue)});
    }
}

void makeChunk(const UhdrImage& p010, const UhdrImage& nv21, int x, int y, int count, uint8_t* map) {
    static const float kRange = std::log2(kPeak);
    BlockMeans means;
    float scene[kChunk], shown[kChunk];
    readBlocks<P010>(p010, x, y, count, means);
    lightOf(means, count, kLightOfHlg, scene);
    readBlocks<Nv21>(nv21, x, y, count, means);
    lightOf(means, count, kLightOfSdr, shown);
    for (int i = 0; i < count; ++i) {
        const float wanted = kPeak * std::pow(scene[i], kScreenGamma);
        const float gain = std::log2((wanted + kDarkest) / (shown[i] + kDarkest)) / kRange;
        map[3 * i] = map[3 * i + 1] = map[3 * i + 2] = std::clamp(gain, 0.f, 1.f) * 255 + 0.5f;
    }
}

// ---- applying

// Between the two map pixels around a pixel's middle.
struct Place {
    int first, second;
    float share;  // of the second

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
    const double weight = to > from ? std::clamp((std::log2(maxBoost) - from) / (to - from), 0., 1.) : 1;
    const double least = std::log2(metadata.minContentBoost), most = std::log2(metadata.maxContentBoost);
    return Curve<float, 1023>(
        [&](double value) { return std::exp2(weight * (least + (most - least) * std::pow(value, metadata.gamma))); });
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
            const uint8_t* const upper = rowOf<uint8_t>(rgbaMap.data, 4 * rgbaMap.lumaStride, 4 * mapWidth, row.first);
            const uint8_t* const lower = rowOf<uint8_t>(rgbaMap.data, 4 * rgbaMap.lumaStride, 4 * mapWidth, row.second);
            for (int x = 0; x < width; ++x) {
                const uint8_t* const pair = chroma + x / 2 * 2;
                const Rgb colour = colourOf(luma[x] / 255.f, (pair[1] - 128) / 255.f, (pair[0] - 128) / 255.f);
                const auto lit = [&, column = columns[x]](float sdr, int channel) {
                    const int a = 4 * column.first + channel, b = 4 * column.second + channel;
                    const float value =
                        row.between(column.between(upper[a], upper[b]), column.between(lower[a], lower[b]));
                    return (kLightOfSdr(sdr) + metadata.offsetSdr) * (*gain)(value / 255) - metadata.offsetHdr;
                };
                out[size_t(width) * y + x] = (*signal)({lit(colour.red, 0), lit(colour.green, 1), lit(colour.blue, 2)});
            }
        }
    });
}

}  // namespace uhdr
