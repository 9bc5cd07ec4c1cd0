#include "algos/Noise.h"

#include <algorithm>
#include <vector>

namespace algos {

void fillGaps(float* values, int count) {
    const std::vector<float> known(values, values + count);
    for (int i = 0; i < count; ++i)
        for (int away = 1; away < count && values[i] < 0; ++away)
            for (const int near : {i - away, i + away})
                if (values[i] < 0 && near >= 0 && near < count) values[i] = known[near];
    std::replace_if(
        values, values + count, [](float value) { return value < 0; }, 0.f);
}

// The second differences of a plain area are noise alone, whatever its gradient: six times its variance. Blocks with
// the least of them are plain.
Noise::Noise(const Plane& plane) : mShadesPerSample(kShades / (plane.top() + 1)) {
    constexpr int kBlock = 16, kEnough = 20;
    constexpr float kPlainPart = 0.15f, kLeastOfMany = 1.25f;  // the least of many measurements are below the truth
    const int columns = (plane.width - 2) / kBlock, rows = (plane.height - 2) / kBlock;
    const int step = std::max(1, rows / 100);
    std::vector<float> found[kShades];
    std::vector<float> row(plane.width), above(plane.width), below(plane.width), sums(plane.width),
        squares(plane.width);
    for (int block = 0; block < rows; block += step) {
        std::fill(sums.begin(), sums.end(), 0.f);
        std::fill(squares.begin(), squares.end(), 0.f);
        for (int y = block * kBlock + 1; y <= (block + 1) * kBlock; ++y) {
            loadRow(plane, y - 1, 0, plane.width, above.data());
            loadRow(plane, y, 0, plane.width, row.data());
            loadRow(plane, y + 1, 0, plane.width, below.data());
            for (int x = 1; x < plane.width - 1; ++x) {
                const float across = row[x - 1] - 2 * row[x] + row[x + 1], down = above[x] - 2 * row[x] + below[x];
                sums[x] += row[x];
                squares[x] += across * across + down * down;
            }
        }
        for (int column = 0; column < columns; ++column) {
            float sum = 0, square = 0;
            for (int x = column * kBlock + 1; x <= (column + 1) * kBlock; ++x) {
                sum += sums[x];
                square += squares[x];
            }
            const int shade = static_cast<int>(sum / (kBlock * kBlock) * mShadesPerSample);
            found[std::clamp(shade, 0, kShades - 1)].push_back(square / (12 * kBlock * kBlock));
        }
    }
    for (int shade = 0; shade < kShades; ++shade) {
        auto& values = found[shade];
        mVariance[shade] = -1;
        if (values.size() < kEnough) continue;
        const auto plain = values.begin() + static_cast<ptrdiff_t>(values.size() * kPlainPart);
        std::nth_element(values.begin(), plain, values.end());
        mVariance[shade] = *plain * kLeastOfMany;
    }
    fillGaps(mVariance.data(), kShades);
}

float Noise::variance(float brightness) const { return atShade(mVariance, brightness * mShadesPerSample); }

}  // namespace algos
