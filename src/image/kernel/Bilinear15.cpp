/*
 * Scales images of 16-bit samples bilinearly in fixed point. A table of taps is computed once for
 * each axis; source rows are resized across into lines of 16-bit samples, and each output row then
 * blends two such lines. If both axes shrink to exactly half, the tables are skipped and nested
 * means are taken instead. A mosaic runs through the same code as two interleaved images. Strides
 * count bytes, widths count pixels.
 */
#include "image/kernel/Bilinear15.h"

#include "image/kernel/VectorTypes.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace jov {
namespace {

// The full weight. In blend the largest term, 65535 * 32768 + 16384 = 2147467264, stays below the
// int limit of 2147483647; a further bit would overflow.
constexpr int kOne = 1 << 15;

// Where the positions of one axis take their samples from: the first with the weight, the second with the rest.
struct Taps {
    Taps(int srcSize, int dstSize) : first(dstSize), second(dstSize), weight(dstSize) {
        const float ratio = float(srcSize) / float(dstSize);
        for (int i = 0; i < dstSize; ++i) {
            // Centres of pixels are mapped, hence the two halves. From 2 to 4 pixels the ratio is
            // 0.5 and the positions are -0.25, 0.25, 0.75 and 1.25; position 0.25 gets taps 0 and
            // 1 with the weight 0.75 * 32768 = 24576.
            const float position = (float(i) + 0.5f) * ratio - 0.5f;
            const float tap = std::floor(position);
            // Beyond an edge both taps become the same sample, so the weight has no effect there.
            first[i] = std::clamp(int(tap), 0, srcSize - 1);
            second[i] = std::clamp(int(tap) + 1, 0, srcSize - 1);
            weight[i] = int((tap + 1 - position) * kOne);
        }
    }

    std::vector<int> first, second, weight;
};

// a * weight + b * (1 - weight), rounded; the product just fits.
int blend(int a, int b, int weight) { return b + (((a - b) * weight + kOne / 2) >> 15); }

template <int samples>
void resizeLine(const uint16_t* src, const Taps& columns, uint16_t* line) {
    const size_t width = columns.first.size();
    for (size_t x = 0; x < width; ++x) {
        const uint16_t* a = src + ptrdiff_t{samples} * columns.first[x];
        const uint16_t* b = src + ptrdiff_t{samples} * columns.second[x];
        for (int i = 0; i < samples; ++i) *line++ = blend(a[i], b[i], columns.weight[x]);
    }
}

void blendLines(const uint16_t* upper, const uint16_t* lower, int weight, uint16_t* dst, ptrdiff_t count) {
    for (ptrdiff_t i = 0; i < count; ++i) dst[i] = blend(upper[i], lower[i], weight);
}

template <int samples>
void resize(const uint8_t* src, uint8_t* dst, const Taps& columns, const Taps& rows, ptrdiff_t srcStride,
            ptrdiff_t dstStride) {
    const ptrdiff_t count = ptrdiff_t{samples} * columns.first.size();
    // The two rows of a blend are neighbours or the same, so two lines hold what the next row may need again.
    std::vector<uint16_t> lines[2] = {std::vector<uint16_t>(count), std::vector<uint16_t>(count)};
    int held[2] = {-1, -1};
    // Neighbouring rows differ in parity, so fetching the second leaves the first intact. After
    // rows 4 and 5, a request for 5 and 6 reuses the line of 5 and resizes only row 6, into the
    // place of row 4.
    auto resized = [&](int row) {
        uint16_t* line = lines[row % 2].data();
        if (held[row % 2] != row)
            resizeLine<samples>(reinterpret_cast<const uint16_t*>(src + row * srcStride), columns, line);
        held[row % 2] = row;
        return line;
    };
    for (size_t y = 0; y < rows.first.size(); ++y, dst += dstStride) {
        const uint16_t* upper = resized(rows.first[y]);
        blendLines(upper, resized(rows.second[y]), rows.weight[y], reinterpret_cast<uint16_t*>(dst), count);
    }
}

// At exactly half the size every weight is a half, and a blend the mean of two, rounded up.
template <int samples>
inline __attribute__((always_inline)) void halveLines(const uint16_t* __restrict upper,
                                                      const uint16_t* __restrict lower, ptrdiff_t width,
                                                      uint16_t* __restrict dst) {
    // Rounds after each direction, as blend does with a weight of 16384. Samples 0, 0 above 0, 1
    // give mean(0, 1) = 1, while rounding the sum of all four once would give 0.
    const auto mean = [](int a, int b) { return (a + b + 1) >> 1; };
    for (ptrdiff_t x = 0; x < width; ++x)
        for (int i = 0; i < samples; ++i) {
            const ptrdiff_t a = 2 * samples * x + i, b = a + samples;
            dst[samples * x + i] = mean(mean(upper[a], upper[b]), mean(lower[a], lower[b]));
        }
}
PICTRAL_WIDER void halve1(const uint16_t* upper, const uint16_t* lower, ptrdiff_t width, uint16_t* dst) {
    halveLines<1>(upper, lower, width, dst);
}
PICTRAL_WIDER void halve2(const uint16_t* upper, const uint16_t* lower, ptrdiff_t width, uint16_t* dst) {
    halveLines<2>(upper, lower, width, dst);
}
// Pixels of three samples fit no vector: each takes one of its own, whose other lanes don't count.
void halve3(const uint16_t* upper, const uint16_t* lower, ptrdiff_t width, uint16_t* dst) {
    // The sum of two samples may need 17 bits; this form rounds up within 16. For 5 and 2 it is 7
    // - (7 >> 1) = 4.
    const auto mean = [](U16x8 a, U16x8 b) { return U16x8((a | b) - ((a ^ b) >> 1)); };
    // A step reads 11 samples from each row though it needs 6, and writes 4 though it makes 3.
    // While another pixel follows, the extra samples lie within the rows, and the next pixel
    // overwrites the fourth.
    for (; width > 1; --width, upper += 6, lower += 6, dst += 3) {
        const U16x8 above = mean(load<U16x8>(upper), load<U16x8>(upper + 3));
        const U16x8 below = mean(load<U16x8>(lower), load<U16x8>(lower + 3));
        store(dst, U64x2(mean(above, below))[0]);
    }
    halveLines<3>(upper, lower, width, dst);
}

template <int samples>
void resize(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
            ptrdiff_t srcStride, ptrdiff_t dstStride) {
    if (srcWidth != 2 * dstWidth || srcHeight != 2 * dstHeight)
        return resize<samples>(src, dst, Taps(srcWidth, dstWidth), Taps(srcHeight, dstHeight), srcStride, dstStride);
    constexpr auto halve = samples == 1 ? halve1 : samples == 2 ? halve2 : halve3;
    for (int y = 0; y < dstHeight; ++y, src += 2 * srcStride, dst += dstStride)
        halve(reinterpret_cast<const uint16_t*>(src), reinterpret_cast<const uint16_t*>(src + srcStride), dstWidth,
              reinterpret_cast<uint16_t*>(dst));
}

}  // namespace

void resizeSamples15(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
                     ptrdiff_t srcStride, ptrdiff_t dstStride) {
    resize<1>(src, dst, srcWidth, srcHeight, dstWidth, dstHeight, srcStride, dstStride);
}

void resizeRgb15(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
                 ptrdiff_t srcStride, ptrdiff_t dstStride) {
    resize<3>(src, dst, srcWidth, srcHeight, dstWidth, dstHeight, srcStride, dstStride);
}

void resizeMosaic15(const uint8_t* src, uint8_t* dst, int srcWidth, int srcHeight, int dstWidth, int dstHeight,
                    ptrdiff_t srcStride, ptrdiff_t dstStride) {
    // Rows of one phase hold the same two colours in turn, so two neighbouring samples make a
    // pixel and the next row of the phase lies two strides below.
    for (int phase = 0; phase < 2; ++phase)
        resize<2>(src + phase * srcStride, dst + phase * dstStride, srcWidth / 2, srcHeight / 2, dstWidth / 2,
                  dstHeight / 2, 2 * srcStride, 2 * dstStride);
}

}  // namespace jov
