#include "algos/Filters.h"
#include "algos/Noise.h"

#include <algorithm>
#include <iterator>
#include <vector>

namespace algos {

namespace {

constexpr float kBell[] = {0.2042f, 0.1802f, 0.1238f, 0.0663f, 0.0276f};  // of a spread of two pixels, from its middle
constexpr int kMargin = std::size(kBell) - 1;
constexpr float kStrength = 0.6f;  // how much of the detail is added
constexpr float kSoftness = 2;     // how fast an edge counts as soft, the less of its contrast lies between neighbours

// The least and the most of some pixels.
struct Range {
    float least, most;
    void add(float value) {
        least = value < least ? value : least;
        most = most < value ? value : most;
    }
};

struct Lines {
    explicit Lines(int width) : smooth(width), near(width), far(width) {}
    std::vector<float> smooth;
    std::vector<Range> near, far;  // of each column around the row: one pixel up and down, and all that are looked at
};

void lookDown(const FloatImage& source, int y, Lines& lines) {
    const float* rows[2 * kMargin + 1];
    for (int i = 0; i <= 2 * kMargin; ++i) rows[i] = source.row(y + i);
    const float* const* middle = rows + kMargin;
    for (int x = 0; x < source.width(); ++x) {
        float sum = kBell[0] * middle[0][x];
        Range range{middle[0][x], middle[0][x]};
        for (int i = 1; i <= kMargin; ++i) {
            sum += kBell[i] * (middle[-i][x] + middle[i][x]);
            range.add(middle[-i][x]);
            range.add(middle[i][x]);
            if (i == 1) lines.near[x] = range;
        }
        lines.smooth[x] = sum;
        lines.far[x] = range;
    }
}

void sharpenRow(const FloatImage& source, int y, float noise, Lines& lines, float* out) {
    lookDown(source, y, lines);
    const float* row = source.row(y + kMargin) + kMargin;
    const float* smooth = lines.smooth.data() + kMargin;
    const Range *columns = lines.near.data() + kMargin, *farColumns = lines.far.data() + kMargin;
    for (int x = 0; x < source.width() - 2 * kMargin; ++x) {
        float mean = kBell[0] * smooth[x];
        Range near = columns[x], far = farColumns[x];
        for (int i = 1; i <= kMargin; ++i) {
            mean += kBell[i] * (smooth[x - i] + smooth[x + i]);
            for (const int beside : {x - i, x + i}) {
                far.add(farColumns[beside].least);
                far.add(farColumns[beside].most);
            }
        }
        for (const int beside : {x - 1, x + 1}) {
            near.add(columns[beside].least);
            near.add(columns[beside].most);
        }
        // An edge that takes a pixel or two is sharp already: made steeper it would show steps.
        const float contrast = near.most - near.least, whole = far.most - far.least + 1e-3f;
        const float softness = std::min(1.f, kSoftness * (1 - contrast / whole));
        const float detail = row[x] - mean, square = detail * detail;
        const float gain = kStrength * softness * (square / (square + noise));  // what may be noise gains little
        out[x] = std::min(std::max(row[x] + gain * detail, near.least), near.most);
    }
}

}  // namespace

void sharpen(const Picture& picture) {
    constexpr float kSurelyDetail = 10;  // times the variance: what is left of the noise is coarser than the grain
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
