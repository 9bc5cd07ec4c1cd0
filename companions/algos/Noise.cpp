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

// What each pixel has against its eight neighbours, without what runs along rows, columns or a gradient, is noise alone
// in a plain area: 36 times its variance. Blocks with the least of it are plain. Where a brightness has none, its
// texture would count as noise; but that changes slowly with the brightness.
Noise::Noise(const Plane& plane) : mShadesPerSample(kShades / (plane.top() + 1)) {
    constexpr int kBlock = 16, kEnough = 20;
    constexpr float kPlainPart = 0.05f, kLeastOfMany = 1.35f;  // the least of many measurements are below the truth
    constexpr float kSteepest = 1.6f;                          // from one shade to the next
    constexpr float kMostCutOff = 0.05f;                       // of a block: white and black have no noise left
    const int columns = (plane.width - 2) / kBlock, rows = (plane.height - 2) / kBlock;
    const int step = std::max(1, rows / 100);
    const float top = plane.top();
    std::vector<float> found[kShades];
    std::vector<float> row(plane.width), above(plane.width), below(plane.width), sums(plane.width),
        squares(plane.width), cutOff(plane.width);
    for (int block = 0; block < rows; block += step) {
        std::fill(sums.begin(), sums.end(), 0.f);
        std::fill(squares.begin(), squares.end(), 0.f);
        std::fill(cutOff.begin(), cutOff.end(), 0.f);
        for (int y = block * kBlock + 1; y <= (block + 1) * kBlock; ++y) {
            loadRow(plane, y - 1, 0, plane.width, above.data());
            loadRow(plane, y, 0, plane.width, row.data());
            loadRow(plane, y + 1, 0, plane.width, below.data());
            for (int x = 1; x < plane.width - 1; ++x) {
                const float corners = above[x - 1] + above[x + 1] + below[x - 1] + below[x + 1];
                const float sides = row[x - 1] + row[x + 1] + above[x] + below[x];
                const float own = 4 * row[x] - 2 * sides + corners;
                sums[x] += row[x];
                squares[x] += own * own;
                cutOff[x] += row[x] <= 0 || row[x] >= top ? 1.f : 0.f;  // a float, else this is no vector code
            }
        }
        for (int column = 0; column < columns; ++column) {
            float sum = 0, square = 0, lost = 0;
            for (int x = column * kBlock + 1; x <= (column + 1) * kBlock; ++x) {
                sum += sums[x];
                square += squares[x];
                lost += cutOff[x];
            }
            if (lost > kMostCutOff * kBlock * kBlock) continue;
            const int shade = static_cast<int>(sum / (kBlock * kBlock) * mShadesPerSample);
            found[std::clamp(shade, 0, kShades - 1)].push_back(square / (36 * kBlock * kBlock));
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
    // The first and the last say nothing of the others: their noise may be cut off.
    for (int i = 2; i < kShades; ++i) mVariance[i] = std::min(mVariance[i], kSteepest * mVariance[i - 1]);
    for (int i = kShades - 3; i >= 0; --i) mVariance[i] = std::min(mVariance[i], kSteepest * mVariance[i + 1]);
    // Around a lamp some colours are white before the others, which hides most of the noise.
    mVariance[kShades - 1] = std::max(mVariance[kShades - 1], mVariance[kShades - 2]);
}

float Noise::variance(float brightness) const { return atShade(mVariance, brightness * mShadesPerSample); }

}  // namespace algos
