// How gain maps are applied.

#include "ultrahdr/GainMap.h"
#include "ultrahdr/Light.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

namespace uhdr {
namespace {

// Between the two map pixels around a pixel's middle.
struct Place {
    // Both are the same at the map's last pixel, which has no neighbour behind it.
    int first, second;
    float share;  // of the second

    // Lines up the middles of pixels, not their corners. With 8 pixels over a map of 2, pixel 3
    // lands at 3.5 * 2 / 8 - 0.5 = 0.375, between map pixels 0 and 1 with a share of 0.375. Pixel
    // 7 would land at 1.375 and is held at 1.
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
    // Capacities of 1 and 4 with a boost of 2 give (1 - 0) / (2 - 0) = 0.5, half the map's effect
    // in stops. Without a range between the capacities the map counts in full, and nothing is
    // divided by zero.
    const double weight = to > from ? std::clamp((std::log2(maxBoost) - from) / (to - from), 0., 1.) : 1;
    const double least = std::log2(metadata.minContentBoost), most = std::log2(metadata.maxContentBoost);
    return Curve<float, 1023>(
        [&](double value) { return std::exp2(weight * (least + (most - least) * std::pow(value, metadata.gamma))); });
}

}  // namespace

// `out` needs room for width times height values, as its rows follow each other without gaps.
void applyGainMap(const UhdrImage& nv21, const UhdrImage& rgbaMap, const UhdrMetadata& metadata, float maxBoost,
                  uint32_t* out) {
    const int width = nv21.width, height = nv21.height, mapWidth = rgbaMap.width, mapHeight = rgbaMap.height;
    const auto gain = std::make_unique<Curve<float, 1023>>(gainCurve(metadata, maxBoost));
    const auto signal = std::make_unique<HlgSignal>();
    // The places across are the same for every row, so they are worked out once.
    std::vector<Place> columns;
    for (int x = 0; x < width; ++x) columns.push_back(Place::of(x, width, mapWidth));

    inStrips(height, threads(), [&](int begin, int end) {
        for (int y = begin; y < end; ++y) {
            const uint8_t* const luma = rowOf<uint8_t>(nv21.data, nv21.lumaStride, width, y);
            // Chroma comes in whole pairs, 6 bytes for a width of 5, and one row of it serves two
            // rows of luma.
            const uint8_t* const chroma = rowOf<uint8_t>(nv21.chromaData, nv21.chromaStride, (width + 1) & ~1, y / 2);
            const Place row = Place::of(y, height, mapHeight);
            const uint8_t* const upper = rowOf<uint8_t>(rgbaMap.data, 4 * rgbaMap.lumaStride, 4 * mapWidth, row.first);
            const uint8_t* const lower = rowOf<uint8_t>(rgbaMap.data, 4 * rgbaMap.lumaStride, 4 * mapWidth, row.second);
            for (int x = 0; x < width; ++x) {
                // Pixels 4 and 5 share the bytes 4 and 5. NV21 puts V before U, hence pair[1]
                // before pair[0] below.
                const uint8_t* const pair = chroma + x / 2 * 2;
                const Rgb colour = colourOf(luma[x] / 255.f, (pair[1] - 128) / 255.f, (pair[0] - 128) / 255.f);
                // Each channel has its own gain. The map is blended across in both rows and then
                // down, still as stored values; the curve is applied to the blend.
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
