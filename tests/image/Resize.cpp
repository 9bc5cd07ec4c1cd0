/*
 * Checks a bilinear resize of three-channel pictures against a slow model of the same arithmetic.
 * tap() finds the two samples and the weight along one axis, and pixel() blends within the rows
 * first and then between them. Further tests pin down hand-checked pictures, refused arguments and
 * unusual layouts in memory.
 */
#include "image/Pixels.h"
#include "image/kernel/ResizeBilinear.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

using Bytes = std::vector<uint8_t>;

struct Tap {
    int first, second, weight;
};

// Pixel centres lie at half steps, and weight is the share of first in 128ths, cut down. When 2
// samples become 4, i = 1 lies at 1.5 * 0.5 - 0.5 = 0.25, so it takes samples 0 and 1 with weight
// 96. Beyond the borders both indices clamp to the same sample. fma rounds only once, which can
// decide on which side of a whole number the position falls.
Tap tap(int i, int srcSize, int dstSize) {
    const float f = std::fma(float(i) + 0.5f, float(srcSize) / float(dstSize), -0.5f), floor = std::floor(f);
    return {std::clamp(int(floor), 0, srcSize - 1), std::clamp(int(floor) + 1, 0, srcSize - 1),
            int((floor + 1 - f) * 128)};
}

// One byte of the destination, without tables, vectors or caches.
int pixel(const uint8_t* src, ptrdiff_t stride, int channel, Tap x, Tap y) {
    auto blend = [](int a, int b, int weight) { return (a * weight + b * (128 - weight) + 64) >> 7; };
    auto row = [&](int r) {
        return blend(src[r * stride + 3 * x.first + channel], src[r * stride + 3 * x.second + channel], x.weight);
    };
    return blend(row(y.first), row(y.second), y.weight);
}

// The first channel of a resized picture whose channels are alike.
Bytes resizeGray(const Bytes& gray, int srcWidth, int srcHeight, int dstWidth, int dstHeight) {
    Bytes src, dst(3 * dstWidth * dstHeight), result;
    for (uint8_t value : gray) src.insert(src.end(), 3, value);
    EXPECT_EQ(jov::resize_v01(src.data(), dst.data(), srcWidth, srcHeight, dstWidth, dstHeight, 0, 0), jov::Ok);
    for (size_t i = 0; i < dst.size(); i += 3) result.push_back(dst[i]);
    return result;
}

TEST(Resize, EveryByteFollowsTheRule) {
    struct {
        int srcWidth, srcHeight, dstWidth, dstHeight;
    } const cases[] = {{205, 5, 24, 3}, {8, 3, 7, 8}, {2, 7, 7, 3}, {31, 2, 93, 50}, {1, 1, 5, 4}};
    for (const auto& [srcWidth, srcHeight, dstWidth, dstHeight] : cases) {
        SCOPED_TRACE(testing::Message() << srcWidth << " x " << srcHeight << " to " << dstWidth << " x " << dstHeight);
        const int srcStride = 3 * srcWidth + 5, dstStride = 3 * dstWidth + 7;
        const Bytes src = randomPixels(srcStride * (srcHeight - 1) + 3 * srcWidth);
        // The fill of 77 is part of expected too, so a write into the gaps between rows shows up.
        Bytes dst(dstStride * dstHeight, 77), expected = dst;
        for (int y = 0; y < dstHeight; ++y)
            for (int x = 0; x < 3 * dstWidth; ++x)
                expected[y * dstStride + x] =
                    pixel(src.data(), srcStride, x % 3, tap(x / 3, srcWidth, dstWidth), tap(y, srcHeight, dstHeight));
        EXPECT_EQ(
            jov::resize_v01(src.data(), dst.data(), srcWidth, srcHeight, dstWidth, dstHeight, srcStride, dstStride),
            jov::Ok);
        EXPECT_EQ(dst, expected);
    }
}

TEST(Resize, KnownPictures) {
    EXPECT_EQ(resizeGray({0, 128}, 2, 1, 4, 1), Bytes({0, 32, 96, 128}));
    // The lower row gives (64 + 192 + 64) >> 7 = 2, then the rows give (0 + 128 + 64) >> 7 = 1.
    // Blending the columns first would give 2.
    EXPECT_EQ(resizeGray({0, 0, 1, 3}, 2, 2, 1, 1), Bytes({1}));  // rows are rounded before they are blended
    // Index 13 lies at 0.04: its weight of 122.88 is cut to 122, which gives (200 * 6 + 64) >> 7 =
    // 9.
    const Bytes wide = resizeGray({0, 200}, 2, 1, 50, 1);
    EXPECT_EQ(Bytes(wide.begin() + 11, wide.begin() + 14), Bytes({0, 0, 9}));  // no stray line beside the edge
}

TEST(Resize, RefusesWhatItCannotResize) {
    Bytes src = randomPixels(48), dst(48, 77);
    // Rows of 4 pixels need 12 bytes, so strides of 11 and -11 are too short, while 0 means packed
    // rows.
    struct {
        const uint8_t* src;
        uint8_t* dst;
        int sizes[4], srcStride, dstStride;
    } const cases[] = {
        {nullptr, dst.data(), {2, 2, 4, 4}, 0, 0},     {src.data(), nullptr, {2, 2, 4, 4}, 0, 0},
        {src.data(), dst.data(), {0, 2, 4, 4}, 0, 0},  {src.data(), dst.data(), {2, -1, 4, 4}, 0, 0},
        {src.data(), dst.data(), {2, 2, 0, 4}, 0, 0},  {src.data(), dst.data(), {2, 2, 4, 0}, 0, 0},
        {src.data(), dst.data(), {4, 4, 4, 4}, 11, 0}, {src.data(), dst.data(), {4, 4, 4, 4}, 0, -11},
        {src.data(), dst.data(), {4, 4, 2, 2}, 11, 0}, {src.data(), dst.data(), {2, 2, 4, 4}, 0, 11},
    };
    for (const auto& c : cases)
        EXPECT_EQ(
            jov::resize_v01(c.src, c.dst, c.sizes[0], c.sizes[1], c.sizes[2], c.sizes[3], c.srcStride, c.dstStride),
            jov::InvalidArgument)
            << &c - cases;
    EXPECT_EQ(dst, Bytes(48, 77));
}

TEST(Resize, EqualSizesAreCopied) {
    const Bytes src = randomPixels(3 * 5 * 4);
    Bytes dst(20 * 4, 77), expected = dst;
    for (int y = 0; y < 4; ++y) std::copy_n(&src[15 * y], 15, &expected[20 * y]);
    EXPECT_EQ(jov::resize_v01(src.data(), dst.data(), 5, 4, 5, 4, 0, 20), jov::Ok);
    EXPECT_EQ(dst, expected);
}

TEST(Resize, SourceAndDestinationMayOverlap) {
    Bytes memory = randomPixels(3 * 20 * 20);
    const Bytes src(memory.begin(), memory.begin() + 3 * 10 * 10);
    Bytes expected(3 * 20 * 15);
    jov::resize_v01(src.data(), expected.data(), 10, 10, 20, 15, 0, 0);
    // The first output row covers bytes 30 to 89, which are source rows 1 and 2, and later output
    // rows still need those.
    EXPECT_EQ(jov::resize_v01(memory.data(), memory.data() + 30, 10, 10, 20, 15, 0, 0), jov::Ok);
    EXPECT_EQ(Bytes(memory.begin() + 30, memory.begin() + 30 + expected.size()), expected);
}

TEST(Resize, NegativeStridesNameTheLastRow) {
    const Bytes src = randomPixels(3 * 4 * 3);
    Bytes dst(3 * 7 * 5), expected(dst.size());
    jov::resize_v01(src.data(), expected.data(), 4, 3, 7, 5, 0, 0);
    // Both pointers name the last row in memory. The bytes must equal those of the ordinary call,
    // although weights are not symmetric: from 3 rows to 5, output row 1 takes 76 parts of source
    // row 0, but counted from below it would take 77.
    EXPECT_EQ(jov::resize_v01(&src[12 * 2], &dst[21 * 4], 4, 3, 7, 5, -12, -21), jov::Ok);
    EXPECT_EQ(dst, expected);
}

}  // namespace
