/*
 * Checks the software JPEG encoder by encoding synthetic pictures and comparing what decoding
 * gives back. A test puts a picture and parameters into the fixture's data record, calls encode(),
 * which hands the output buffer to sw_jpeg_enc, and reads the JPEG through result(). Some tests
 * call sw_encode_data or super_text_enc directly. The output buffer and data.codecSize belong
 * together, so result() makes sense only after a successful encoding.
 */
#include "encode/SoftJpeg.h"

#include "encode/Pictures.h"
#include "fixtures/TestAlgos.h"

#include "standin.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <random>
#include <string>
#include <vector>

namespace {

using namespace pictures;

// Splits the index of interleaved samples into channel and position and asks sample() for the
// value there. With 3 components and a width of 75, i = 301 is channel 1 of pixel 100, so x = 25
// and y = 1.
int worstDifference(const Decoded& picture) {
    int worst = 0;
    for (size_t i = 0; i < picture.pixels.size(); ++i) {
        const int pixel = i / picture.components;
        const int wanted = sample(i % picture.components, pixel % picture.width, pixel / picture.width);
        worst = std::max(worst, std::abs(picture.pixels[i] - wanted));
    }
    return worst;
}

class SoftJpeg : public testing::Test {
protected:
    SoftJpeg() { data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl); }
    ~SoftJpeg() override { VYN_BUFFER_RELEASE(out); }

    void input(BufferRef image) {
        VYN_BUFFER_RELEASE(data.vynInputBuff[0].imageBuffer);
        data.vynInputBuff[0].imageBuffer = image.release();
    }
    // The encoder may put a larger buffer into slot, so out is read back from it even after a
    // failure; the destructor has to release the current one.
    int encode(uint32_t room = 60'000, void* library = nullptr) {
        VYN_BUFFER_RELEASE(out);
        out = buffer(room, 1, kBlob).release();
        void* slot = out;
        const int status = sw_jpeg_enc(&data, &slot, library);
        out = static_cast<AHardwareBuffer*>(slot);
        return status;
    }
    // The encoder leaves 16 zero bytes behind the JPEG and counts them in codecSize. The last byte
    // of the JPEG, the D9 of its end marker, is therefore end[-17]. EXPECT is used since gtest's
    // ASSERT macros don't work in a function that returns a value.
    Decoded result() {
        const PlaneLock lock(out, kLockRead);
        EXPECT_LE(data.codecSize, lock.planes.size);
        const uint8_t* end = lock.planes.planes[0].data + data.codecSize;
        EXPECT_TRUE(std::all_of(end - 16, end, [](uint8_t byte) { return byte == 0; }));
        EXPECT_EQ(0xD9, end[-17]);
        return decode(lock.planes.planes[0].data, data.codecSize - 16);
    }

    PictralData data;
    AHardwareBuffer* out = nullptr;
};

TEST_F(SoftJpeg, PicturesOfAllFormatsAndSizesComeBack) {
    for (const uint32_t format : {kNv21, kYuv420, kP010}) {
        for (const auto& [width, height] : {std::pair{96, 64}, {75, 43}, {9, 33}, {1, 1}, {2, 17}}) {
            SCOPED_TRACE(testing::Message() << format << ": " << width << " x " << height);
            input(picture(width, height, format));
            ASSERT_EQ(0, encode());
            const Decoded jpeg = result();
            EXPECT_EQ(width, jpeg.width);
            EXPECT_EQ(height, jpeg.height);
            EXPECT_LE(worstDifference(jpeg), 5);
        }
    }
}

// Neither padding nor a chroma sample for the last odd row and column may be missed.
TEST_F(SoftJpeg, PicturesWithoutPaddingComeBack) {
    standin::alignment(kP010, 2, 1);
    input(picture(75, 43, kP010));
    ASSERT_EQ(0, encode());
    EXPECT_LE(worstDifference(result()), 5);
    standin::alignment(kP010, 0, 0);

    data.pParamsHolder->set("super_text_vertices", "[0, 0, 1, 0, 1, 1, 0, 1]");  // its picture is packed
    for (const uint32_t format : {kNv21, kP010}) {
        constexpr int kWidth = 37, kHeight = 21;
        data.superTextImage = buffer(kWidth, kHeight, format).release();
        {
            const PlaneLock lock(data.superTextImage, kLockReadWrite);
            uint8_t* const bytes = lock.planes.planes[0].data;
            // Luma and chroma follow without gaps: 37 * 21 = 777 samples of 90, then 37 * 11 = 407
            // of 150. P010 keeps its ten bits at the top of 16, so 90 << 8 is the ten-bit value
            // 360, the equal of 90 in eight bits.
            for (int i = 0; i < kWidth * (kHeight + (kHeight + 1) / 2); ++i)
                if (const int value = i < kWidth * kHeight ? 90 : 150; format == kP010)
                    reinterpret_cast<uint16_t*>(bytes)[i] = value << 8;
                else
                    bytes[i] = value;
        }
        // What the encoder allocates next may hold anything.
        void* const dirty = VYN_MALLOC(38 * 22 * 3 / 2);
        // The size is that of a picture with even sides, 38 x 22 and its chroma. An allocation of
        // that size may get this memory again, and a sample left unwritten would then show up as
        // 255.
        memset(dirty, 255, 38 * 22 * 3 / 2);
        VYN_FREE(dirty);
        out = buffer(60'000, 1, kBlob).release();
        ASSERT_EQ(0, super_text_enc(&data, out));
        const Decoded jpeg = result();
        for (size_t i = 0; i < jpeg.pixels.size(); ++i)
            ASSERT_NEAR(jpeg.pixels[i], i % 3 == 0 ? 90 : 140, 15) << format << ", sample " << i;
        VYN_BUFFER_RELEASE(std::exchange(out, nullptr));
        VYN_BUFFER_RELEASE(std::exchange(data.superTextImage, nullptr));
    }
}

TEST_F(SoftJpeg, RefusesWhatIsNoPicture) {
    // An arbitrary mark: refused pictures must leave codecSize as it was.
    data.codecSize = 77;
    input(buffer(1000, 1, kBlob));
    EXPECT_EQ(-1, encode());
    input(nullptr);
    EXPECT_EQ(-1, encode());
    EXPECT_EQ(77u, data.codecSize);

    Bytes pixels(64 * 96, 128), room(20'000);
    VYNJpegInImage image{kNv21, 64, 64, 64, pixels.data(), 64, pixels.data() + 64 * 64};
    unsigned long size = room.size();
    const auto status = [&](int quality, uint32_t format, J_COLOR_SPACE jcs, unsigned char* to) {
        image.format = format;
        // sw_encode_data writes its result into size, so the room is set anew for each call.
        size = room.size();
        return sw_encode_data(&image, to, quality, &size, nullptr, VYN_COLOR_BT601_FULL, jcs);
    };
    EXPECT_EQ(0, status(100, kNv21, JCS_UNKNOWN, room.data()));
    EXPECT_EQ(0, status(0, kYuv420, JCS_YCbCr, room.data()));
    EXPECT_EQ(-1, status(101, kNv21, JCS_UNKNOWN, room.data()));
    EXPECT_EQ(-1, status(95, kP010, JCS_UNKNOWN, room.data()));
    EXPECT_EQ(-1, status(95, kNv21, JCS_CMYK, room.data()));
    EXPECT_EQ(-1, status(95, kNv21, JCS_UNKNOWN, nullptr));
    image.width = 0;
    EXPECT_EQ(-1, status(95, kNv21, JCS_UNKNOWN, room.data()));
}

TEST_F(SoftJpeg, PictureLargerThanItsBufferGetsALargerOne) {
    // Noise hardly compresses, so the JPEG can't fit into the 100 bytes of encode(100). Its
    // replacement is made to measure, with a width of exactly codecSize.
    BufferRef noise = picture(160, 120, kNv21);
    {
        const PlaneLock lock(noise.get(), kLockReadWrite);
        std::mt19937 random(3);
        std::generate_n(lock.planes.planes[0].data, lock.planes.size, [&] { return random(); });
    }
    input(std::move(noise));
    ASSERT_EQ(0, encode(100));
    const Decoded jpeg = result();
    EXPECT_EQ(160, jpeg.width);
    VynBufferDesc desc;
    camVynBufferDesc(out, &desc);
    EXPECT_EQ(desc.width, data.codecSize);

    // A larger buffer that can't be had is a failure, and the caller keeps the small one.
    data.codecSize = 0;
    // encode() itself first allocates the 100-byte buffer. The width of 100 below shows that this
    // one succeeded and the failure met the later, larger request.
    standin::failAllocations(1, 1);
    EXPECT_EQ(-1, encode(100));
    camVynBufferDesc(out, &desc);
    EXPECT_EQ(100u, desc.width);
    EXPECT_EQ(0u, data.codecSize);
}

// With too little room the call fails but leaves the full need in size, the same figure for each
// room tried. That figure includes the 16 bytes behind the JPEG, while the size after success
// doesn't.
TEST_F(SoftJpeg, TellsTheSizeAndStaysInItsBlock) {
    Bytes pixels(64 * 64);
    std::mt19937 random(3);
    std::generate(pixels.begin(), pixels.end(), random);
    VYNJpegInImage image{0, 64, 64, 64, pixels.data(), 0, nullptr};
    const auto encodeGray = [&](Bytes& block, unsigned long& size) {
        return sw_encode_data(&image, block.data(), 90, &size, nullptr, VYN_COLOR_BT601_FULL, JCS_GRAYSCALE);
    };
    unsigned long needed = 0;
    for (const unsigned long room : {0, 10, 17, 1000}) {
        // The extra byte lies just past the room the encoder is told of and must stay 0xAA.
        Bytes block(room + 1, 0xAA);
        unsigned long size = room;
        EXPECT_EQ(-1, encodeGray(block, size));
        EXPECT_EQ(0xAA, block[room]);
        EXPECT_TRUE(needed == 0 || needed == size);
        needed = size;
    }
    Bytes block(needed);
    unsigned long size = needed;
    EXPECT_EQ(0, encodeGray(block, size));
    EXPECT_EQ(needed - 16, size);
    size = needed - 1;
    EXPECT_EQ(-1, encodeGray(block, size));
    EXPECT_EQ(needed, size);
}

TEST_F(SoftJpeg, GrayMasksArePacked) {
    for (const auto& [width, height] : {std::pair{64, 32}, {75, 43}, {3, 2}}) {
        Bytes pixels;
        for (int i = 0; i < width * height; ++i) pixels.push_back(sample(0, i % width, i / width));
        // The stride of 4096 must be ignored, as the rows lie directly behind one another.
        // Following it would put row 1 of the 64 x 32 mask at byte 4096, behind its 2048 bytes.
        VYNJpegInImage image{0, uint32_t(width), uint32_t(height), 4096, pixels.data(), 0, nullptr};
        Bytes block(30'000);
        unsigned long size = block.size();
        ASSERT_EQ(0, sw_encode_data(&image, block.data(), 97, &size, nullptr, VYN_COLOR_BT601_LIMITED, JCS_GRAYSCALE));
        const Decoded jpeg = decode(block.data(), size);
        EXPECT_EQ(1, jpeg.components);
        EXPECT_EQ(width, jpeg.width);
        EXPECT_LE(worstDifference(jpeg), 3);
    }
}

// Limited-range BT.709 pictures become full-range ones: 16 is black and 235 white.
TEST_F(SoftJpeg, Bt709PicturesAreConverted) {
    data.pParamsHolder->set("input_buffer_dataspace", 0x10C10000);
    // The expected values are full-range BT.601. Red has luma 0.299 * 255 = 76, Cb 128 - 0.1687 *
    // 255 = 85 and Cr 128 + 127.5, capped at 255. Luma 3 is below black and must be clamped to 0.
    struct Case {
        int y, cb, cr;
        int expected[3];
    };
    for (const Case& c : {Case{16, 128, 128, {0, 128, 128}},
                          {3, 128, 128, {0, 128, 128}},
                          {235, 128, 128, {254, 128, 128}},
                          // red, whose BT.709 values are 63, 102, 240
                          {63, 102, 240, {76, 85, 255}}}) {
        BufferRef image = buffer(37, 21, kNv21);
        {
            const PlaneLock lock(image.get(), kLockReadWrite);
            const VynBufferPlane &luma = lock.planes.planes[0], &chroma = lock.planes.planes[1];
            memset(luma.data, c.y, chroma.data - luma.data);
            // A height of 21 has 11 chroma rows, and NV21 puts Cr on even bytes and Cb on odd
            // ones.
            for (uint32_t i = 0; i < chroma.rowStride * 11; ++i) chroma.data[i] = i % 2 ? c.cb : c.cr;
        }
        input(std::move(image));
        ASSERT_EQ(0, encode());
        const Decoded jpeg = result();
        for (size_t i = 0; i < jpeg.pixels.size(); ++i)
            ASSERT_NEAR(jpeg.pixels[i], c.expected[i % 3], 2) << "luma " << c.y << ", sample " << i;
    }
}

TEST_F(SoftJpeg, TextPictureIsJoined) {
    testalgos::Control& control = testalgos::control();
    data.pParamsHolder->set("super_text_enable", 1);
    input(picture(96, 64, kNv21));
    EXPECT_EQ(-1, encode(60'000, nullptr));  // nobody to find the text
    EXPECT_EQ(-1, encode(60'000, testalgos::library()));

    const size_t before = standin::liveBuffers();
    control.findText = [](PictralData* record) {
        VYN_BUFFER_RELEASE(record->superTextImage);
        record->superTextImage = picture(48, 32, kNv21).release();
        return 0;
    };
    int mainWidth = 0, textWidth = 0;
    // Stores the text's JPEG as the joined one, with its size in main->codecSize. The width of 48
    // read later proves that the encoder passes on this result and not its own picture of 96.
    control.joinText = [&](callback_data_t* main, callback_data_t* text, const float* corners, AHardwareBuffer* to) {
        const PlaneLock first(main->image.imageBuffer, kLockRead), second(text->image.imageBuffer, kLockRead);
        mainWidth = decode(first.planes.planes[0].data, main->codecSize).width;
        textWidth = decode(second.planes.planes[0].data, text->codecSize).width;
        EXPECT_EQ(1.0f, corners[2]);
        const PlaneLock lock(to, kLockReadWrite);
        memcpy(lock.planes.planes[0].data, second.planes.planes[0].data, text->codecSize);
        main->codecSize = text->codecSize;
        return 0;
    };
    EXPECT_EQ(0, encode(60'000, testalgos::library()));
    EXPECT_EQ(96, mainWidth);
    EXPECT_EQ(48, textWidth);
    EXPECT_EQ(48, result().width);
    // encode() swaps one output buffer for another, so the text picture alone may be added;
    // buffers for the two separate JPEGs must be gone again.
    EXPECT_EQ(before + 1, standin::liveBuffers());  // the record's picture of the text

    control.joinText = [](callback_data_t*, callback_data_t*, const float*, AHardwareBuffer*) { return 0; };
    // Goes round encode(), which would replace the buffer: out must still hold the former JPEG
    // when the joiner reports success without writing anything.
    void* slot = out;
    EXPECT_EQ(-1, sw_jpeg_enc(&data, &slot, testalgos::library())) << "the former picture is none of this capture";
}

}  // namespace
