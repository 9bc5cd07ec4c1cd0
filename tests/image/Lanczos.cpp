/*
 * Resizes 8-bit planes with an 8 x 8 tap filter and compares every byte with a slow integer model.
 * The model, sample, finds the source position of one output and adds up its taps with factors
 * from weight. The other tests cover the extremes of the sum, copies at equal size and refused
 * arguments.
 */
#include "image/kernel/Lanczos.h"
#include "image/Pixels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

using Bytes = std::vector<uint8_t>;

int weight(double distance) {
    auto sinc = [](double x) { return std::sin(std::numbers::pi * x) / (std::numbers::pi * x); };
    // The centre is set apart because sinc would divide zero by zero. The conversion cuts towards
    // zero: a distance of 0.5 gives 1270 and 1.5 gives -340.
    return std::abs(distance) < 1e-6 ? 2048 : int(sinc(distance) * sinc(distance / 4) * 2048);
}

// One byte of the destination, by itself.
int sample(const Bytes& src, int srcWidth, int srcHeight, int stride, int x, int y, int width, int height) {
    // Pixel centres are matched: from 8 columns to 1, output 0 lies at 8 * 0.5 - 0.5 = 3.5 and
    // takes the taps 0 to 7.
    const float fx = float(srcWidth) / float(width) * (float(x) + 0.5f) - 0.5f;
    const float fy = float(srcHeight) / float(height) * (float(y) + 0.5f) - 0.5f;
    int sum = 0;
    for (int r = int(std::floor(fy)) - 3, k = 0; k < 8; ++r, ++k) {
        int row = 0;
        for (int c = int(std::floor(fx)) - 3, l = 0; l < 8; ++c, ++l)
            row += weight(fx - c) * src[std::clamp(r, 0, srcHeight - 1) * stride + std::clamp(c, 0, srcWidth - 1)];
        sum += weight(fy - r) * row;
    }
    // Both passes scale by 2048, together 22 bits. The weights are not normalised: at 3.5 they add
    // up to 2054.
    return std::clamp((sum + (1 << 21)) >> 22, 0, 255);
}

TEST(Lanczos, EveryByteFollowsTheRule) {
    const int sizes[][4] = {{37, 9, 20, 21}, {5, 3, 50, 2}, {64, 30, 33, 7}, {1, 1, 4, 4}, {12, 5, 12, 11}};
    for (const auto& [srcWidth, srcHeight, width, height] : sizes) {
        const int srcStride = srcWidth + 3, stride = width + 5;
        const Bytes src = randomPixels(srcStride * (srcHeight - 1) + srcWidth);
        Bytes dst(stride * (height - 1) + width, 77), expected = dst;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                expected[y * stride + x] = sample(src, srcWidth, srcHeight, srcStride, x, y, width, height);
        EXPECT_EQ(jov::resizePlane(src.data(), dst.data(), srcWidth, srcHeight, width, height, srcStride, stride),
                  jov::Ok);
        EXPECT_EQ(dst, expected) << srcWidth << " x " << srcHeight << " to " << width << " x " << height;
    }
}

// Bright where the weights are positive, dark where they are negative: the largest sum there is.
TEST(Lanczos, TheHighestContrastDoesNotWrap) {
    Bytes bright(64), dark(64);
    for (int i = 0; i < 64; ++i) {
        auto positive = [](int tap) { return (tap < 4 ? tap : 7 - tap) % 2 == 1; };
        // By the rule of sample the bright sum is 8283556 * 255 = 2112306780, just within an int,
        // and gives 504 before the clamp.
        bright[i] = positive(i / 8) == positive(i % 8) ? 255 : 0;
        dark[i] = 255 - bright[i];
    }
    uint8_t out = 0;
    EXPECT_EQ(jov::resizePlane(bright.data(), &out, 8, 8, 1, 1, 0, 0), jov::Ok);
    EXPECT_EQ(out, 255);
    EXPECT_EQ(jov::resizePlane(dark.data(), &out, 8, 8, 1, 1, 0, 0), jov::Ok);
    EXPECT_EQ(out, 0);
}

TEST(Lanczos, EqualSizesAreCopied) {
    const Bytes src = randomPixels(24);
    Bytes dst(24);
    EXPECT_EQ(jov::resizePlane(src.data(), dst.data(), 6, 4, 6, 4, 0, 0), jov::Ok);
    EXPECT_EQ(dst, src);
    EXPECT_EQ(jov::resizePlane(src.data(), nullptr, 6, 4, 3, 4, 0, 0), jov::InvalidArgument);
    // A row of 6 does not fit a stride of 5.
    EXPECT_EQ(jov::resizePlane(src.data(), dst.data(), 6, 4, 3, 4, 5, 0), jov::InvalidArgument);
}

}  // namespace
