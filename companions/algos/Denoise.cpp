/*
 * Replaces each pixel by a weighted mean of those around it, where a weight tells how well the 3 x
 * 3 surroundings match in view of the noise. The constructor copies the planes and tabulates the
 * noise by brightness; clean reads only that copy. So denoise can store finished rows into the
 * planes while others are still being computed. Luma is cleaned alone, the two chroma planes
 * together with shared weights.
 */
#include "algos/Filters.h"
#include "algos/Noise.h"

#include <algorithm>
#include <array>
#include <vector>

namespace algos {

namespace {

constexpr int marginOf(int reach) { return reach + 1; }  // the pixels compared have neighbours

}  // namespace

// All planes must have the range of the first. With a top of 255 there is a quarter of a shade per
// sample, so 200 falls into shade 50.
Cleaner::Cleaner(const Plane* planes, int count, float leastVariance, int reach)
    : mCount(count), mReach(reach), mShadesPerSample(kShades / (planes[0].top() + 1)) {
    constexpr float kStrength = 1.4f;  // noise coarser than a pixel shows less of itself in the grain
    for (int i = 0; i < count; ++i) {
        mSources[i] = FloatImage(planes[i], marginOf(reach));
        const Noise noise(planes[i]);
        for (size_t shade = 0; shade < kShades; ++shade)
            mScales[i][shade] = 1 / (kStrength * std::max(noise.variance(shade / mShadesPerSample), leastVariance));
    }
}

// The margin makes places outside of the picture readable: with a reach of 2 it is 3 pixels, 2 for
// the way to the other place and 1 for its neighbours.
const float* Cleaner::source(int channel, int y, int x) const {
    const int margin = marginOf(mReach);
    return mSources[channel].row(y + margin) + x + margin;
}

void Cleaner::clean(int y, int x, int count, float* const* out) const {
    // Two places are alike while their 3 x 3 pixels differ by what noise does, twice its variance; at three times as
    // much they no longer are.
    constexpr float kPatch = 9, kUsual = 2, kUnlike = 3;
    float scale[kMostChannels][kSpan], total[kSpan], distance[kSpan + 2], weight[kSpan];
    for (int channel = 0; channel < mCount; ++channel) {
        const float* middle = source(channel, y, x);
        // Turns a sum of squares over 9 pixels and all channels into a mean, measured by the noise
        // at the middle pixel's brightness.
        for (int i = 0; i < count; ++i)
            scale[channel][i] = mScales[channel][static_cast<int>(middle[i] * mShadesPerSample)] / (kPatch * mCount);
        // The pixel itself counts fully, so total is at least 1 and can be divided by.
        std::copy_n(middle, count, out[channel]);
    }
    std::fill_n(total, count, 1.f);

    for (int dy = -mReach; dy <= mReach; ++dy) {
        for (int dx = -mReach; dx <= mReach; ++dx) {
            if (dx == 0 && dy == 0) continue;
            std::fill_n(weight, count, 0.f);
            for (int channel = 0; channel < mCount; ++channel) {
                const float *a[3], *b[3];
                for (int i = 0; i < 3; ++i) {
                    a[i] = source(channel, y + i - 1, x - 1);
                    b[i] = source(channel, y + i - 1 + dy, x - 1 + dx);
                }
                // Sums of columns, one more on each side, since three neighbouring patches share
                // each of them.
                for (int i = 0; i < count + 2; ++i) {
                    const float d0 = a[0][i] - b[0][i], d1 = a[1][i] - b[1][i], d2 = a[2][i] - b[2][i];
                    distance[i] = d0 * d0 + d1 * d1 + d2 * d2;
                }
                for (int i = 0; i < count; ++i)
                    weight[i] += (distance[i] + distance[i + 1] + distance[i + 2]) * scale[channel][i];
            }
            // A mean of 2 or less gives weight 1, 3.5 gives 0.5 squared, or 0.25, and from 5 on
            // the place doesn't count.
            for (int i = 0; i < count; ++i) {
                const float beyond = (weight[i] - kUsual) / kUnlike;
                const float unlike = beyond > 0 ? beyond : 0;
                const float alike = unlike < 1 ? 1 - unlike : 0;
                weight[i] = alike * alike;
                total[i] += weight[i];
            }
            for (int channel = 0; channel < mCount; ++channel) {
                const float* other = source(channel, y + dy, x + dx);
                for (int i = 0; i < count; ++i) out[channel][i] += weight[i] * other[i];
            }
        }
    }
    for (int channel = 0; channel < mCount; ++channel)
        for (int i = 0; i < count; ++i) out[channel][i] /= total[i];
}

void denoise(const Picture& picture) {
    const auto clean = [](const Plane* planes, int count) {
        const Cleaner cleaner(planes, count);
        inParts(planes[0].height, 16, kToTheEnd, [&](int begin, int end) {
            const int width = planes[0].width;
            // Each part of the work has rows of its own, while all share the constant cleaner.
            std::vector<float> rows[2] = {std::vector<float>(width), std::vector<float>(width)};
            for (int y = begin; y < end; ++y) {
                for (int x = 0; x < width; x += Cleaner::kSpan) {
                    float* const out[] = {rows[0].data() + x, rows[1].data() + x};
                    cleaner.clean(y, x, std::min(Cleaner::kSpan, width - x), out);
                }
                for (int i = 0; i < count; ++i) storeRow(planes[i], y, rows[i].data());
            }
        });
    };
    clean(picture.planes, 1);
    if (picture.count > 1) clean(picture.planes + 1, 2);
}

}  // namespace algos
