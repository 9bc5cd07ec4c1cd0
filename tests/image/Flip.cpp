/*
 * Mirrors planes in place and copies rectangles, then compares the results with blocks built by
 * plain loops. mirrorsBothWays derives both mirror images from one random plane, for 8-bit and
 * wider samples. The rectangle copies stay within one block, so source and destination may
 * overlap. Blocks are compared whole, so a change between the rows fails too.
 */
#include "image/kernel/Flip.h"
#include "image/Pixels.h"
#include "image/kernel/CopyRect.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using Bytes = std::vector<uint8_t>;

template <class Sample>
void mirrorsBothWays(int bitDepth) {
    for (int width : {1, 2, 15, 16, 17, 18, 33, 100}) {
        for (int height : {1, 2, 5}) {
            SCOPED_TRACE(testing::Message() << bitDepth << " bits, " << width << " x " << height);
            const int stride = width + 3;
            const auto before = randomPixels<Sample>(stride * height);
            auto columns = before, rows = before, data = before;
            for (int y = 0; y < height; ++y) {
                std::reverse(&columns[y * stride], &columns[y * stride] + width);
                std::copy_n(&before[y * stride], width, &rows[(height - 1 - y) * stride]);
            }
            EXPECT_EQ(jov::flipPlane(data.data(), bitDepth, false, width, height, stride, stride), jov::Ok);
            EXPECT_EQ(data, columns);
            // The first call worked in place, so the second needs the old samples back.
            data = before;
            EXPECT_EQ(jov::flipPlane(data.data(), bitDepth, true, width, height, stride, stride), jov::Ok);
            EXPECT_EQ(data, rows);
        }
    }
}

TEST(Flip, MirrorsBothWays) {
    mirrorsBothWays<uint8_t>(8);
    mirrorsBothWays<uint16_t>(10);
}

TEST(Flip, TheStridesDescribeOnePlane) {
    Bytes data = randomPixels(64), before = data;
    EXPECT_EQ(jov::flipPlane(nullptr, 8, true, 8, 8, 0, 0), jov::InvalidArgument);
    EXPECT_EQ(jov::flipPlane(data.data(), 8, true, 0, 8, 0, 0), jov::InvalidArgument);
    // A row of 6 would fit both strides, but they differ; in the next call they agree and are
    // shorter than the row.
    EXPECT_EQ(jov::flipPlane(data.data(), 8, true, 6, 8, 7, 8), jov::InvalidArgument);
    EXPECT_EQ(jov::flipPlane(data.data(), 8, true, 8, 8, 7, 7), jov::InvalidArgument);
    EXPECT_EQ(data, before);
    // A stride of 0 stands for the width, here 8, and so agrees with the other.
    EXPECT_EQ(jov::flipPlane(data.data(), 8, true, 8, 8, 0, 8), jov::Ok);
}

// Every way in which two rectangles can lie over each other gives what a copy through a buffer gives.
TEST(CopyRect, OverlappingRectangles) {
    constexpr int width = 5, height = 4, middle = 60;
    // Room for the farthest rows: the lowest index is 60 - 30 - 3 * 8 = 6 and the highest 60 + 30
    // + 3 * 9 + 4 = 121, of 130.
    const Bytes before = randomPixels(2 * middle + 10);
    for (int srcStride : {5, 7, 9, -5, -8})
        for (int dstStride : {5, 7, 9, -5, -8})
            for (int shift = -30; shift <= 30; ++shift) {
                Bytes memory = before, expected = before;
                for (int y = 0; y < height; ++y)
                    std::copy_n(&before[middle + y * srcStride], width, &expected[middle + shift + y * dstStride]);
                jov::copyRect(&memory[middle], &memory[middle + shift], width, height, srcStride, dstStride);
                ASSERT_EQ(memory, expected) << srcStride << " to " << dstStride << ", shifted by " << shift;
            }
}

}  // namespace
