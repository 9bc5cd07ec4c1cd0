/*
 * Packs a range of four frames into one block of JPEGs and walks through that block to see what
 * went in. The frames are 64, 80, 96 and 112 pixels wide, so a width tells which frame a JPEG came
 * from. The number of live buffers shows which frames were released, both after packing and after
 * a refusal.
 */
#include "encode/JpegCodec.h"
#include "encode/Pictures.h"
#include "encode/SideImages.h"
#include "image/AlignSamples.h"

#include "standin.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace {

using namespace pictures;

class GroupPhoto : public testing::Test {
protected:
    GroupPhoto() {
        data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        data.pParamsHolder->set("group_photo_on_off", true);
        data.frameNum = 4;
        for (int i = 0; i < 4; ++i) data.vynInputBuff[i].imageBuffer = picture(64 + 16 * i, 48, kNv21).release();
    }
    // The end is exclusive: range(1, 4) packs frames 1, 2 and 3.
    void range(int start, int end) {
        data.pParamsHolder->set("group_photo_start_index", start);
        data.pParamsHolder->set("group_photo_end_index", end);
    }
    // The widths of the packed JPEGs, read as the client does.
    std::vector<int> widths() const {
        std::vector<int> found;
        const uint8_t* at = data.groupPhotoData;
        const uint8_t* const end = at + data.groupPhotoDataSize;
        // The block starts with a 16-bit count, low byte first. Each JPEG follows behind its own
        // 4-byte size.
        int count = at[0] | at[1] << 8;
        for (at += 2; count > 0; --count) {
            uint32_t size;
            // Copied instead of read in place, because a size can lie at an unaligned address; the
            // first is at offset 2.
            memcpy(&size, at, 4);
            const Decoded jpeg = decode(at + 4, size);
            // One red sample at column 20, row 10 shows that the content survived; JPEG losses may
            // shift it by 3.
            EXPECT_NEAR(sample(0, 20, 10), jpeg.pixels[3 * (jpeg.width * 10 + 20)], 3);
            found.push_back(jpeg.width);
            at += 4 + size;
        }
        EXPECT_EQ(end, at);
        return found;
    }

    PictralData data;
};

TEST_F(GroupPhoto, EachFrameOfTheRangeIsPacked) {
    // A 10-bit frame of the same width takes slot 2, so the group mixes formats.
    VYN_BUFFER_RELEASE(data.vynInputBuff[2].imageBuffer);
    data.vynInputBuff[2].imageBuffer = picture(96, 48, kP010).release();
    alignSamples(data.vynInputBuff[2].imageBuffer, false);  // as the algorithms leave it
    data.metaIndex = 1;
    range(1, 4);
    ASSERT_EQ(0, jpegCodecGroupProcess(&data));
    EXPECT_EQ((std::vector{80, 96, 112}), widths());
    EXPECT_NE(nullptr, data.vynInputBuff[0].imageBuffer);
    for (int i = 1; i < 4; ++i) EXPECT_EQ(nullptr, data.vynInputBuff[i].imageBuffer);
    // The one left is frame 0, which lies outside the range.
    EXPECT_EQ(1u, standin::liveBuffers());

    // An empty range is valid and gives just the count of zero, two bytes.
    range(0, 0);
    ASSERT_EQ(0, jpegCodecGroupProcess(&data));
    EXPECT_EQ(2, data.groupPhotoDataSize);
    EXPECT_TRUE(widths().empty());
}

TEST_F(GroupPhoto, WhatCannotBePackedIsRefused) {
    // A start behind the end, a negative start, and an end past the four frames.
    for (const auto& [start, end] : {std::pair{2, 1}, {-1, 2}, {0, 5}}) {
        range(start, end);
        EXPECT_EQ(-1, jpegCodecGroupProcess(&data));
        EXPECT_EQ(-1, rtojGroupProcess(&data));
    }
    EXPECT_EQ(4u, standin::liveBuffers());
    VYN_BUFFER_RELEASE(data.vynInputBuff[1].imageBuffer);
    data.vynInputBuff[1].imageBuffer = nullptr;
    range(0, 3);
    EXPECT_EQ(-1, jpegCodecGroupProcess(&data)) << "a frame is missing";
    // With the switch off the two functions differ: the first refuses, while the second reports
    // success without making a block.
    data.pParamsHolder->set("group_photo_on_off", false);
    EXPECT_EQ(-1, jpegCodecGroupProcess(&data));
    EXPECT_EQ(0, rtojGroupProcess(&data));
    EXPECT_EQ(nullptr, data.groupPhotoData);
}

}  // namespace
