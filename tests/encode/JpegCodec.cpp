/*
 * Encodes pictures from the input slots of a capture and reads the size of each result from its
 * frame header. The tests follow the output buffers: which caller gets which one, when it is used
 * again and who releases it. Others check what is refused and when the hardware is chosen. The
 * codec must be registered before the first encoding and unregistered at the end.
 */
#include "encode/JpegCodec.h"

#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

class JpegCodec : public testing::Test {
protected:
    JpegCodec() {
        standin::property("ro.hardware", "qcom");
        data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        jpegCodecRegister(&data);
    }
    // A test may have unregistered already, so a second call must do no harm. It runs before the
    // capture is destroyed.
    ~JpegCodec() override { jpegCodecUnregister(); }

    AHardwareBuffer* input(int slot, uint32_t width, uint32_t height, uint32_t format = 17) {
        // A reference to the slot, so that the new buffer takes the place of the released one.
        AHardwareBuffer*& buffer = data.vynInputBuff[slot].imageBuffer;
        VYN_BUFFER_RELEASE(buffer);
        EXPECT_EQ(0, camVynBufferAllocate(width, height, format, &buffer, 0x33, nullptr));
        return buffer;
    }
    int encode(void*& jpeg, int slot = 0, int caller = JPEG_CALLER_FINAL) {
        return jpegCodecProcess(&data, &jpeg, nullptr, slot, caller, 95, 0);
    }
    // Width and height in the frame header.
    static std::pair<int, int> sizeOf(void* jpeg) {
        const PlaneLock lock(static_cast<AHardwareBuffer*>(jpeg), kLockRead);
        // Steps from segment to segment behind the start marker until the baseline frame header,
        // so it suits baseline JPEGs only. Height comes before width there: 05 00 in bytes 7 and 8
        // is a width of 1280.
        const uint8_t* at = lock.planes.planes[0].data + 2;
        while (at[1] != 0xC0) at += 2 + at[2] * 256 + at[3];
        return {at[7] * 256 + at[8], at[5] * 256 + at[6]};
    }

    PictralData data;
};

TEST_F(JpegCodec, RoomForAJpegFollowsTheImage) {
    VynBufferDesc image;
    image.height = 1000;
    image.sizeNoPadding = 3'000'001;
    image.width = 1920;
    // One and a half times the image size, rounded down from 4'500'001.5. One column more lowers
    // the factor to 1.3, and with the last argument true the room is three bytes per pixel: 1921 *
    // 1000 * 3.
    EXPECT_EQ(4'500'001u, jpegSizeLimit(image, false));
    image.width = 1921;
    EXPECT_EQ(3'900'001u, jpegSizeLimit(image, false));
    EXPECT_EQ(5'763'000u, jpegSizeLimit(image, true));
}

TEST_F(JpegCodec, BuffersAreKeptUntilAPictureNeedsMore) {
    void *first = nullptr, *quick = nullptr, *next = nullptr;
    input(0, 128, 64);
    ASSERT_EQ(0, encode(first));
    ASSERT_EQ(0, encode(quick, 0, JPEG_CALLER_QUICK));
    // The two callers have separate buffers, so a quick picture does not overwrite the final one.
    EXPECT_NE(first, quick);
    // Half the pixels fit into the buffer kept from before, so the same one comes back.
    input(0, 64, 64);
    ASSERT_EQ(0, encode(next));
    EXPECT_EQ(first, next);
    EXPECT_EQ(std::pair(64, 64), sizeOf(next));
    input(0, 1280, 720);
    ASSERT_EQ(0, encode(next));
    EXPECT_EQ(std::pair(1280, 720), sizeOf(next));

    jpegCodecUnregister();
    // Only the input is left; the kept output buffers went with the codec.
    EXPECT_EQ(1u, standin::liveBuffers());
}

TEST_F(JpegCodec, EachFrameOfAGroupIsEncodedFromItsSlot) {
    AHardwareBuffer *const first = input(0, 64, 32), *const second = input(1, 96, 48);
    void* jpeg = nullptr;
    ASSERT_EQ(0, encode(jpeg, 1, JPEG_CALLER_GROUP));
    EXPECT_EQ(std::pair(96, 48), sizeOf(jpeg));
    void* const kept = jpeg;
    // The JPEG of the last frame is passed in again, and its buffer is used for the next one.
    ASSERT_EQ(0, encode(jpeg, 0, JPEG_CALLER_GROUP));
    EXPECT_EQ(std::pair(64, 32), sizeOf(jpeg));
    EXPECT_EQ(kept, jpeg);
    EXPECT_EQ(first, data.vynInputBuff[0].imageBuffer);
    EXPECT_EQ(second, data.vynInputBuff[1].imageBuffer);
    // A group's buffer belongs to the caller, unlike those the codec keeps for itself.
    VYN_BUFFER_RELEASE(static_cast<AHardwareBuffer*>(jpeg));
}

TEST_F(JpegCodec, WhatIsNoPictureOrWantedAsYuvIsLeftAlone) {
    void* jpeg = nullptr;
    input(0, 64, 64, 32);
    EXPECT_EQ(-1, encode(jpeg));
    input(0, 64, 64);
    EXPECT_EQ(-1, encode(jpeg, 24));
    EXPECT_EQ(-1, encode(jpeg, 0, JPEG_CALLER_SOURCE));
    for (const char* format : {"17", "35"}) {
        data.pParamsHolder->set("output_format", std::string(format));
        EXPECT_EQ(-1, encode(jpeg));
    }
    // A refusal touches neither the pointer nor the size.
    EXPECT_EQ(nullptr, jpeg);
    EXPECT_EQ(0u, data.codecSize);
}

TEST_F(JpegCodec, AGainMapThatCannotBeJoinedLeavesThePlainJpeg) {
    void* jpeg = nullptr;
    input(0, 64, 64);
    // Ten bytes are no gain map. The codec must still succeed, and it must clear the global, or
    // the next picture would find this map.
    gGainMapEncodingBuffer = VYN_NEW(VYNBuffer);
    gGainMapEncodingBuffer->data.resize(10);
    EXPECT_EQ(0, encode(jpeg));
    EXPECT_EQ(std::pair(64, 64), sizeOf(jpeg));
    EXPECT_GT(data.codecSize, 0u);
    EXPECT_EQ(nullptr, gGainMapEncodingBuffer);
}

TEST_F(JpegCodec, TheHardwareIsChosenOnlyWhenItIsThere) {
    EXPECT_FALSE(isHWJpegCodec(&data, JPEG_CALLER_QUICK));
    standin::property("persist.vendor.camera.jpeghwencode", "1");
    EXPECT_FALSE(isHWJpegCodec(&data, JPEG_CALLER_FINAL));
    // From here on the property decides first: 1 takes the hardware for a final picture and 0
    // forbids it. Without a value quick pictures use it, final ones just with noise reduction, and
    // super text rules it out again.
    gHWJpegInit = true;
    EXPECT_TRUE(isHWJpegCodec(&data, JPEG_CALLER_FINAL));
    standin::property("persist.vendor.camera.jpeghwencode", "0");
    EXPECT_FALSE(isHWJpegCodec(&data, JPEG_CALLER_QUICK));
    standin::property("persist.vendor.camera.jpeghwencode", nullptr);
    EXPECT_TRUE(isHWJpegCodec(&data, JPEG_CALLER_QUICK));
    EXPECT_FALSE(isHWJpegCodec(&data, JPEG_CALLER_FINAL));
    data.noiseReductionFlag = 1;
    EXPECT_TRUE(isHWJpegCodec(&data, JPEG_CALLER_FINAL));
    data.pParamsHolder->set("super_text_enable", true);
    EXPECT_FALSE(isHWJpegCodec(&data, JPEG_CALLER_FINAL));
    // The flag is global and would otherwise reach the tests that follow.
    gHWJpegInit = false;
}

}  // namespace
