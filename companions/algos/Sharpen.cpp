#include "algos/Filters.h"
#include "algos/Noise.h"

#include <algorithm>
#include <iterator>
#include <vector>

namespace algos {

namespace {

constexpr float kBell[] = {0.2042f, 0.1802f, 0.1238f, 0.0663f, 0.0276f};  // of a spread of two pixels, from its middle
constexpr int kMargin = std::size(kBell) - 1;
constexpr float kStrength = 1.5f;   // how much of the detail is added
constexpr float kOvershoot = 0.1f;  // beyond the neighbours, as part of their contrast

struct Lines {
    explicit Lines(int width) : smooth(width), least(width), most(width) {}
    std::vector<float> smooth, least, most;  // of each column around the row
};

void lookDown(const FloatImage& source, int y, Lines& lines) {
    const float* rows[2 * kMargin + 1];
    for (int i = 0; i <= 2 * kMargin; ++i) rows[i] = source.row(y + i);
    const float* const* middle = rows + kMargin;
    for (int x = 0; x < source.width(); ++x) {
        float sum = kBell[0] * middle[0][x];
        for (int i = 1; i <= kMargin; ++i) sum += kBell[i] * (middle[-i][x] + middle[i][x]);
        lines.smooth[x] = sum;
        const float above = middle[-1][x], here = middle[0][x], below = middle[1][x];
        const float low = above < below ? above : below, high = above < below ? below : above;
        lines.least[x] = low < here ? low : here;
        lines.most[x] = high < here ? here : high;
    }
}

void sharpenRow(const FloatImage& source, int y, float noise, Lines& lines, float* out) {
    lookDown(source, y, lines);
    const float* row = source.row(y + kMargin) + kMargin;
    const float *smooth = lines.smooth.data() + kMargin, *least = lines.least.data() + kMargin;
    const float* most = lines.most.data() + kMargin;
    for (int x = 0; x < source.width() - 2 * kMargin; ++x) {
        float mean = kBell[0] * smooth[x];
        for (int i = 1; i <= kMargin; ++i) mean += kBell[i] * (smooth[x - i] + smooth[x + i]);
        const float detail = row[x] - mean, square = detail * detail;
        const float sharp =
            row[x] + kStrength * detail * (square / (square + noise));  // what may be noise gains little

        const float low = std::min(std::min(least[x - 1], least[x]), least[x + 1]);
        const float high = std::max(std::max(most[x - 1], most[x]), most[x + 1]);
        const float beyond = kOvershoot * (high - low);
        out[x] = std::min(std::max(sharp, low - beyond), high + beyond);
    }
}

}  // namespace

void sharpen(const Picture& picture) {
    constexpr float kSurelyDetail = 6;  // times the variance
    const Plane& luma = picture.planes[0];
    const FloatImage source(luma, kMargin);
    const Noise noise(luma);
    inParts(luma.height, 16, kToTheEnd, [&](int begin, int end) {
        std::vector<float> row(luma.width);
        Lines lines(source.width());
        for (int y = begin; y < end; ++y) {
            sharpenRow(source, y, kSurelyDetail * noise.variance(luma.top() / 2) + 1e-3f, lines, row.data());
            storeRow(luma, y, row.data());
        }
    });
}

}  // namespace algos
