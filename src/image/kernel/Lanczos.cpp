/*
 * Resizes a plane of bytes in two passes, first along the rows and then down the columns, with
 * eight weights for each output position. Coefficients holds the taps of one axis and is built
 * once per axis before the first row. filterRow turns a source row into sums at the destination's
 * columns, and resizeLanczos keeps eight such rows in a ring and weighs them into output bytes.
 * resizePlane reaches it through resizeChecked, which settles arguments, strides and overlap
 * first.
 */
#include "image/kernel/Lanczos.h"

#include "image/kernel/VectorTypes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace jov {
namespace {

constexpr int kTaps = 8;
constexpr int kBefore = 3;  // taps before the position itself
constexpr int kOne = 2048;  // the weight 1.0

using Weights = std::array<int32_t, kTaps>;

// Weights of the taps around a position that lies t behind its fourth tap.
Weights weightsAt(float t) {
    using std::numbers::pi;
    // The weight at distance d is 4 * sin(pi * d) * sin(pi * d / 4) / (pi * d * pi * d). The sines
    // are taken once for i = 0; for the other taps the first one just changes sign and the second
    // follows from the rule for the sine of a difference.
    const double amplitude = 4 * std::sin((t + 3.0) * pi);
    const double sine = std::sin((t + 3.0) * pi / 4), cosine = std::cos((t + 3.0) * pi / 4);
    Weights weights;
    for (int i = 0; i < kTaps; ++i) {
        const double distance = t + 3.0 - i;
        const double turned = sine * std::cos(i * pi / 4) - cosine * std::sin(i * pi / 4);
        const double weight = (i % 2 ? -1 : 1) * amplitude * turned / (pi * distance * pi * distance);
        // At distance 0 the quotient is 0 / 0, so the weight is set to 1.0 there. The others are
        // cut towards zero: t = 0.5 gives -25, 122, -340, 1270 and the same mirrored, 2054 in sum.
        weights[i] = std::abs(distance) < 1e-6 ? kOne : int(weight * kOne);
    }
    return weights;
}

struct Coefficients {
    Coefficients(int srcSize, int dstSize) : first(dstSize), weights(dstSize) {
        const float scale = float(srcSize) / float(dstSize);
        for (int i = 0; i < dstSize; ++i) {
            const float position = scale * (float(i) + 0.5f) - 0.5f;
            const float tap = std::floor(position);
            // From 8 samples to 4, output 0 lies at 0.5 and its taps start at -3. The clamp keeps
            // starts between -4 and srcSize - 4, which the four repeated samples at either end in
            // filterRow just cover.
            first[i] = std::clamp(int(tap), -1, srcSize - 1) - kBefore;
            weights[i] = weightsAt(position - tap);
        }
    }

    std::vector<int> first;  // may lie outside, where the edge repeats
    std::vector<Weights> weights;
};

// Sums of one source row at the destination's columns. edged has room for the row with its edges repeated.
void filterRow(const uint8_t* row, int width, const Coefficients& columns, int32_t* edged, int32_t* sums) {
    constexpr int before = kBefore + 1, behind = kTaps - kBefore - 1;
    std::fill_n(edged, before, row[0]);
    std::copy_n(row, width, edged + before);
    std::fill_n(edged + before + width, behind, row[width - 1]);
    auto products = [&](size_t x) {  // of tap and weight, added up to four lanes
        const int32_t* taps = edged + before + columns.first[x];
        const int32_t* weights = columns.weights[x].data();
        return load<S32x4>(taps) * load<S32x4>(weights) + load<S32x4>(taps + 4) * load<S32x4>(weights + 4);
    };
    const size_t size = columns.first.size();
    size_t x = 0;
    for (; x + 4 <= size; x += 4) {
        const S32x4 a = products(x), b = products(x + 1), c = products(x + 2), d = products(x + 3);
        // Two rounds of pairwise additions turn the four products of a, b, c and d into one vector
        // of their sums, in column order.
        const S32x4 ab = __builtin_shufflevector(a, b, 0, 4, 1, 5) + __builtin_shufflevector(a, b, 2, 6, 3, 7);
        const S32x4 cd = __builtin_shufflevector(c, d, 0, 4, 1, 5) + __builtin_shufflevector(c, d, 2, 6, 3, 7);
        store(sums + x,
              S32x4(__builtin_shufflevector(ab, cd, 0, 1, 4, 5) + __builtin_shufflevector(ab, cd, 2, 3, 6, 7)));
    }
    for (; x < size; ++x) {
        const S32x4 a = products(x);
        sums[x] = a[0] + a[1] + a[2] + a[3];
    }
}

}  // namespace

void resizeLanczos(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
                   ptrdiff_t srcStride, ptrdiff_t dstStride) {
    const Coefficients columns(srcWidth, dstWidth), rows(srcHeight, dstHeight);
    std::vector<int32_t> edged(size_t(srcWidth) + kTaps);

    // The eight source rows of an output are neighbours, so they never share a line.
    std::vector<int32_t> lines[kTaps];
    int held[kTaps];
    for (auto& line : lines) line.resize(dstWidth);
    std::fill_n(held, kTaps, -1);

    for (int y = 0; y < dstHeight; ++y, dst += dstStride) {
        const int32_t* taps[kTaps];
        for (int i = 0; i < kTaps; ++i) {
            const int row = std::clamp(rows.first[y] + i, 0, srcHeight - 1);
            // Clamped taps can name the same row several times, and successive outputs share rows.
            // held tells which row a line contains, so that it isn't filtered again.
            if (held[row % kTaps] != row)
                filterRow(src + row * srcStride, srcWidth, columns, edged.data(), lines[row % kTaps].data());
            held[row % kTaps] = row;
            taps[i] = lines[row % kTaps].data();
        }
        const Weights& weights = rows.weights[y];
        for (int x = 0; x < dstWidth; ++x) {
            // Both passes scale by 2048, together by 1 << 22, and half of that is added to round.
            // Negative weights can push a sum below 0 or above 255, hence the clamp.
            int32_t sum = 1 << 21;  // 32 bits are enough for the brightest and darkest neighbours
            for (int i = 0; i < kTaps; ++i) sum += weights[i] * taps[i][x];
            dst[x] = std::clamp(sum >> 22, 0, 255);
        }
    }
}

int resizePlane(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
                int srcStride, int dstStride) {
    return resizeChecked(resizeLanczos, 1, src, dst, srcWidth, srcHeight, dstWidth, dstHeight, srcStride, dstStride);
}

}  // namespace jov
