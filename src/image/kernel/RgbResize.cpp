// Bilinear resize of packed pixels of three 16-bit samples, with weights of 6 bits.

#include <pictral/UpScale.h>

#include "image/kernel/VectorTypes.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>
#include <vector>

namespace {

// kOne must stay 1 << kShift, or the blends would change the brightness.
constexpr int kOne = 64, kShift = 6;

struct Tap {
    int first, second;
    uint16_t weight;  // of the second
};

// From 4 pixels to 8, position 1 has its centre at 0.75 and takes pixels 0 and 1 with weight 16.
// At either edge first and second are the same pixel, so the weight doesn't matter. There the
// difference can be negative, which fabs keeps out of the unsigned conversion.
Tap tapOf(int position, float ratio, int srcSize) {
    const float centre = ratio * (float(position) + 0.5f);
    const int first = int(std::max(centre - 0.5f, 0.0f));
    return {first, int(std::min(centre + 0.5f, float(srcSize - 1))),
            uint16_t(std::fabs(centre - 0.5f - float(first)) * kOne)};
}

// At exactly half the size every weight is a half, and what is shifted out twice is lost twice.
void halveRow(const uint16_t* upper, const uint16_t* lower, int width, uint16_t* dst) {
    using jov::load, jov::U16x8, jov::U64x2;
    // Rounds down without needing a 17th bit: 5 and 6 give 4 + 1 = 5.
    const auto mean = [](auto a, auto b) { return decltype(a)((a & b) + ((a ^ b) >> 1)); };
    // The second load reaches 11 samples from the start, more than the 6 of one output pixel, and
    // the store writes one sample too many. The last pixel is therefore done singly, so that
    // neither passes the end of the row.
    for (; width > 1; --width, upper += 6, lower += 6, dst += 3) {  // the other lanes of a vector don't count
        const U16x8 above = mean(load<U16x8>(upper), load<U16x8>(upper + 3));
        const U16x8 below = mean(load<U16x8>(lower), load<U16x8>(lower + 3));
        jov::store(dst, U64x2(mean(above, below))[0]);
    }
    for (int i = 0; i < 3; ++i) dst[i] = mean(mean(upper[i], upper[i + 3]), mean(lower[i], lower[i + 3]));
}

}  // namespace

extern "C" {

void InterpImageRowBilinear(const uint16_t* srcRow, uint16_t* dstRow, uint16_t dstWidth, const int* index0,
                            const int* index1, const uint16_t* weights, uint16_t one, uint32_t shift) {
    for (int x = 0; x < dstWidth; ++x) {
        const uint16_t *a = srcRow + 3 * ptrdiff_t{index0[x]}, *b = srcRow + 3 * ptrdiff_t{index1[x]};
        // one has to be 1 << shift. Samples 100 and 200 with weight 16 of 64 give 8000 >> 6 = 125;
        // fractions are cut off.
        const uint32_t second = weights[x], first = one - second;
        for (int i = 0; i < 3; ++i) *dstRow++ = (a[i] * first + b[i] * second) >> shift;
    }
}

int NeonBilinearResizeRGB(uint16_t* dst, const uint16_t* src, uint16_t srcWidth, uint16_t srcHeight, uint16_t dstWidth,
                          uint16_t dstHeight) {
    // An empty destination counts as success even with null pointers, so this test comes first.
    if (dstWidth == 0 || dstHeight == 0) return 0;
    if (!dst || !src || srcWidth == 0 || srcHeight == 0) return 1;

    if (srcWidth == 2 * dstWidth && srcHeight == 2 * dstHeight) {
        for (int y = 0; y < dstHeight; ++y, src += 6 * size_t{srcWidth}, dst += 3 * size_t{dstWidth})
            halveRow(src, src + 3 * size_t{srcWidth}, dstWidth, dst);
        return 0;
    }

    std::vector<int> index0(dstWidth), index1(dstWidth);
    std::vector<uint16_t> weights(dstWidth);
    for (int x = 0; x < dstWidth; ++x) {
        const Tap tap = tapOf(x, float(srcWidth) / float(dstWidth), srcWidth);
        index0[x] = tap.first, index1[x] = tap.second, weights[x] = tap.weight;
    }
    const size_t samples = 3 * size_t{dstWidth};
    std::vector<uint16_t> upper(samples), lower(samples);
    int upperRow = -1, lowerRow = -1;
    auto interpolate = [&](int row, std::vector<uint16_t>& line, int& held) {
        if (held != row)
            InterpImageRowBilinear(src + 3 * size_t{srcWidth} * row, line.data(), dstWidth, index0.data(),
                                   index1.data(), weights.data(), kOne, kShift);
        held = row;
    };
    for (int y = 0; y < dstHeight; ++y, dst += samples) {
        const Tap tap = tapOf(y, float(srcHeight) / float(dstHeight), srcHeight);
        // When the rows move on from 0 and 1 to 1 and 2, the lower line becomes the upper one and
        // just row 2 is interpolated. The swap must come first, as interpolating would overwrite
        // the line.
        if (tap.first == lowerRow) {
            std::swap(upper, lower);
            std::swap(upperRow, lowerRow);
        }
        interpolate(tap.first, upper, upperRow);
        interpolate(tap.second, lower, lowerRow);
        const uint32_t second = tap.weight, first = kOne - second;
        // The vertical blend cuts off fractions a second time, after those lost along the row.
        for (size_t i = 0; i < samples; ++i) dst[i] = (upper[i] * first + lower[i] * second) >> kShift;
    }
    return 0;
}
}
