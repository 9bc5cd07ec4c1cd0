/*
 * Measures how sharp and bright a part of a frame is, and ranks the frames of a burst. scoreOf
 * cuts the area to the picture and picks how a sample is read; measure then compares samples with
 * their four neighbours at the distance step. rank takes such scores with the exposures and names
 * the best frame and the useless ones.
 */
#include "scoring/Score.h"

#include <algorithm>
#include <cstddef>
#include <utility>

namespace {

constexpr int kMeasuredRows = 512;  // spread over the area: a row tells as much as its neighbours

template <class SampleAt>
Score measure(const Samples& image, const Area& area, SampleAt sampleAt) {
    const int step = image.step;
    // A margin of one step keeps the neighbours inside the area; an area no wider or higher than
    // two steps gets an empty score.
    const int left = area.left + step, right = area.left + area.width - step;
    const int top = area.top + step, bottom = area.top + area.height - step;
    if (left >= right || top >= bottom) return {};

    // A multiple of step, so the rows stay on one colour of a mosaic: 3000 rows at step 2 give
    // 3000 / 512 / 2 * 2 = 4.
    const int rowStep = std::max(1, (bottom - top) / kMeasuredRows / step) * step;
    double sum = 0, squares = 0;
    int64_t count = 0;
    for (int y = top; y < bottom; y += rowStep) {
        const uint8_t* row = image.data + static_cast<ptrdiff_t>(y) * image.stride;
        const uint8_t* above = row - static_cast<ptrdiff_t>(step) * image.stride;
        const uint8_t* below = row + static_cast<ptrdiff_t>(step) * image.stride;
        int64_t rowSum = 0, rowSquares = 0;
        for (int x = left; x < right; x += step) {
            const int sample = sampleAt(row, x);
            const int64_t edge = 4 * sample - sampleAt(row, x - step) - sampleAt(row, x + step) - sampleAt(above, x) -
                                 sampleAt(below, x);
            rowSum += sample;
            rowSquares += edge * edge;
        }
        sum += static_cast<double>(rowSum);
        squares += static_cast<double>(rowSquares);
        count += (right - left + step - 1) / step;
    }
    const double mean = sum / static_cast<double>(count);
    // Dividing by the squared mean cancels brightness: doubled samples make both terms four times
    // as large. A black area scores 0.
    const double sharpness = mean > 0 ? squares / static_cast<double>(count) / (mean * mean) : 0;
    return {static_cast<float>(sharpness), static_cast<float>(mean)};
}

}  // namespace

Score scoreOf(const Samples& samples, Area area) {
    // Right and bottom come first, from the uncut origin: left -10 and width 100 leave 0 to 90.
    const int right = std::clamp(area.left + area.width, 0, samples.width);
    const int bottom = std::clamp(area.top + area.height, 0, samples.height);
    area.left = std::clamp(area.left, 0, right);
    area.top = std::clamp(area.top, 0, bottom);
    area.width = right - area.left;
    area.height = bottom - area.top;
    switch (samples.kind) {
        case Samples::BYTES:
            return measure(samples, area, [](const uint8_t* row, int x) -> int { return row[x]; });
        case Samples::WORDS:
            return measure(samples, area,
                           [](const uint8_t* row, int x) -> int { return row[2 * x] | row[2 * x + 1] << 8; });
        // The upper eight bits come first in a group.
        case Samples::PACKED_10:
            // Four pixels take five bytes, the last of which holds their low bits and is skipped:
            // x = 6 reads byte 7.
            return measure(samples, area, [](const uint8_t* row, int x) -> int { return row[x / 4 * 5 + x % 4]; });
        case Samples::PACKED_12:
            return measure(samples, area, [](const uint8_t* row, int x) -> int { return row[x / 2 * 3 + x % 2]; });
    }
    return {};
}

Ranking rank(const float* sharpness, const std::vector<int>& evs) {
    const int count = static_cast<int>(evs.size());
    const bool hasUsual = std::find(evs.begin(), evs.end(), 0) != evs.end();
    std::vector<int> usual;
    // Frames at exposure 0 compete alone if there are any, otherwise all do. A frame left out here
    // is never called useless.
    for (int i = 0; i < count; ++i)
        if (evs[i] == 0 || !hasUsual) usual.push_back(i);
    Ranking ranking;
    if (usual.empty()) return ranking;
    ranking.best =
        *std::max_element(usual.begin(), usual.end(), [&](int a, int b) { return sharpness[a] < sharpness[b]; });
    // Keeps those below a quarter of the best: of the scores 0.8, 0.15 and 0.5, index 1 remains.
    std::erase_if(usual, [&](int i) { return sharpness[i] >= sharpness[ranking.best] / 4; });
    ranking.useless = std::move(usual);
    return ranking;
}
