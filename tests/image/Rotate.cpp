/*
 * Compares rotations at three levels with rotated(), which moves one pixel at a time by a plain
 * rule for coordinates. The lowest level takes a mode and strides in bytes, rotatePlane() takes an
 * angle and strides in samples, and rotateMirror() turns both planes of an image and can mirror
 * the result. Image fills its planes from a seed, so a test can make the same contents again after
 * a call may have changed them.
 */
#include "image/kernel/Rotate.h"
#include "image/Pixels.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using Bytes = std::vector<uint8_t>;
using jov::RotateMode;

// The destination of a rotation, pixel by pixel. Strides in bytes.
Bytes rotated(RotateMode mode, int pixelBytes, const Bytes& src, Bytes dst, int width, int height, int srcStride,
              int dstStride) {
    // width and height are those of the source. Quarter turns clockwise: the upper left pixel goes
    // to the last column of row 0, so the rows 1 2 3 and 4 5 6 become 4 1, 5 2 and 6 3. dst is a
    // copy, and bytes that no pixel reaches keep their value, which lets callers compare the gaps
    // too.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            int column = x, row = y;
            if (mode == RotateMode::Half) column = width - 1 - x, row = height - 1 - y;
            if (mode == RotateMode::Quarter) column = height - 1 - y, row = x;
            if (mode == RotateMode::ThreeQuarters) column = y, row = width - 1 - x;
            std::copy_n(&src[y * srcStride + x * pixelBytes], pixelBytes, &dst[row * dstStride + column * pixelBytes]);
        }
    return dst;
}

TEST(Rotate, EveryPixelLandsInItsPlace) {
    const std::pair<int, int> sizes[] = {{1, 1}, {17, 3}, {17, 16}, {5, 40}, {50, 300}};
    for (int pixelBytes : {1, 2, 4})
        for (const auto& [width, height] : sizes)
            for (RotateMode mode :
                 {RotateMode::None, RotateMode::Half, RotateMode::Quarter, RotateMode::ThreeQuarters}) {
                SCOPED_TRACE(testing::Message()
                             << pixelBytes << " bytes, " << width << " x " << height << ", mode " << int(mode));
                const bool turned = mode == RotateMode::Quarter || mode == RotateMode::ThreeQuarters;
                const int srcStride = width * pixelBytes + 3, dstStride = (turned ? height : width) * pixelBytes + 5;
                const int rows = turned ? width : height;
                const Bytes src = randomPixels(srcStride * (height - 1) + width * pixelBytes);
                // Both buffers end with the last pixel of their last row, without a gap behind it.
                Bytes dst(dstStride * (rows - 1) + dstStride - 5, 77);
                const Bytes expected = rotated(mode, pixelBytes, src, dst, width, height, srcStride, dstStride);
                EXPECT_EQ(
                    jov::rotate_v00(mode, pixelBytes, src.data(), dst.data(), width, height, srcStride, dstStride),
                    jov::Ok);
                EXPECT_EQ(dst, expected);

                // Only None and Half are tried in place, with one stride for both sides, as a
                // quarter turn changes the shape of the rows.
                if (turned) continue;
                Bytes image = src;
                EXPECT_EQ(
                    jov::rotate_v00(mode, pixelBytes, image.data(), image.data(), width, height, srcStride, srcStride),
                    jov::Ok);
                EXPECT_EQ(image, rotated(mode, pixelBytes, src, src, width, height, srcStride, srcStride));
            }
}

TEST(Rotate, RefusesWhatItCannotRotate) {
    const Bytes before = randomPixels(200);
    Bytes a = before, b = before;
    // With samples of 8 bits the strides are byte counts. Turned by 270 degrees, 8 x 4 samples
    // give rows of 4, so a stride of 3 is too short. In place, quarter turns and unequal strides
    // are Unsupported, yet a stride of 7 for 8 samples is InvalidArgument even there.
    struct {
        const void* src;
        void* dst;
        int angle, width, height, srcStride, dstStride, status;
    } const cases[] = {
        {nullptr, b.data(), 90, 8, 4, 0, 0, jov::InvalidArgument},
        {a.data(), nullptr, 0, 8, 4, 0, 0, jov::InvalidArgument},
        {a.data(), b.data(), 180, 0, 4, 0, 0, jov::InvalidArgument},
        {a.data(), b.data(), 270, 8, 0, 0, 0, jov::InvalidArgument},
        {a.data(), a.data(), 90, 8, 4, 0, 0, jov::Unsupported},
        {a.data(), a.data(), 180, 8, 4, 8, 9, jov::Unsupported},
        {a.data(), a.data(), 0, 8, 4, 8, 9, jov::Unsupported},
        {a.data(), a.data(), 180, 8, 4, 7, 7, jov::InvalidArgument},
        {a.data(), b.data(), 90, 8, 4, 7, 0, jov::InvalidArgument},
        {a.data(), b.data(), 270, 8, 4, 0, 3, jov::InvalidArgument},
        {a.data(), b.data(), 180, 8, 4, -8, 8, jov::InvalidArgument},
    };
    for (const auto& c : cases)
        EXPECT_EQ(jov::rotatePlane(c.src, c.dst, 8, c.angle, c.width, c.height, c.srcStride, c.dstStride), c.status)
            << &c - cases;
    EXPECT_EQ(a, before);
    EXPECT_EQ(b, before);
}

TEST(Rotate, StridesOfAPlaneCountItsSamples) {
    // Rows of 3 samples lie 4 apart, so the zeros are gaps that must not turn up in the result.
    // The stride of 4 means 8 bytes here, and 0 for the destination means packed rows, 2 samples
    // long after the turn.
    const std::vector<uint16_t> src = {1, 2, 3, 0, 4, 5, 6, 0};
    std::vector<uint16_t> dst(6);
    EXPECT_EQ(jov::rotatePlane(src.data(), dst.data(), 10, 90, 3, 2, 4, 0), jov::Ok);
    EXPECT_EQ(dst, std::vector<uint16_t>({4, 1, 5, 2, 6, 3}));
    // An angle of 45 copies the plane without turning it.
    EXPECT_EQ(jov::rotatePlane(src.data(), dst.data(), 16, 45, 3, 2, 4, 3), jov::Ok);
    EXPECT_EQ(dst, std::vector<uint16_t>({1, 2, 3, 4, 5, 6}));
}

// A semi-planar image with rows longer than its width; the chroma rows are longer still.
struct Image {
    Image(uint32_t format, int width, int height, unsigned seed) : sample(format == 17 || format == 35 ? 1 : 2) {
        planes.format = format;
        planes.width = width;
        planes.height = height;
        for (int i = 0; i < 2; ++i) {
            // The stride is in bytes. Halving the height rounds down, so 37 rows of luma go with
            // 18 rows of chroma.
            const int stride = sample * width + 4 + 6 * i;
            bytes[i] = randomPixels(stride * (height >> i), seed + i);
            planes.planes[i].data = bytes[i].data();
            planes.planes[i].rowStride = stride;
        }
    }

    int sample;
    Bytes bytes[2];
    android::VynBufferPlanes planes;
};

TEST(RotateMirror, TheResultIsMirroredLeftToRight) {
    constexpr int width = 22, height = 37;
    for (uint32_t format : {17u, 35u, 54u, 0x7FA30C0Au})
        for (int angle : {90, 180, 270}) {
            SCOPED_TRACE(testing::Message() << "format " << format << ", " << angle << " degrees");
            const bool turned = angle != 180;
            const int outWidth = turned ? height : width, outHeight = turned ? width : height;
            // plain and mirrored share a seed, so they start out alike, gaps included.
            Image in(format, width, height, 1), plain(format, outWidth, outHeight, 5),
                mirrored(format, outWidth, outHeight, 5);
            EXPECT_EQ(jov::rotateMirror(in.planes, plain.planes, angle, false), 0);
            EXPECT_EQ(jov::rotateMirror(in.planes, mirrored.planes, angle, true), 0);
            for (int i = 0; i < 2; ++i) {
                // A pixel of the chroma plane is a pair of samples that has to stay together: 2
                // bytes, or 4 where a sample takes two.
                const int pixel = in.sample << i, stride = plain.planes.planes[i].rowStride;
                // The source and the earlier destination are made again from their seeds, since
                // mirroring may write to the input, as it does at angle 0.
                const Bytes source = Image(format, width, height, 1).bytes[i],
                            before = Image(format, outWidth, outHeight, 5).bytes[i];
                const RotateMode mode = angle == 90    ? RotateMode::Quarter
                                        : angle == 180 ? RotateMode::Half
                                                       : RotateMode::ThreeQuarters;
                EXPECT_EQ(plain.bytes[i], rotated(mode, pixel, source, before, width >> i, height >> i,
                                                  in.planes.planes[i].rowStride, stride));
                Bytes expected = plain.bytes[i];
                for (int y = 0; y < outHeight >> i; ++y)
                    for (int x = 0; x < outWidth >> i; ++x)
                        std::copy_n(&plain.bytes[i][y * stride + x * pixel], pixel,
                                    &expected[y * stride + ((outWidth >> i) - 1 - x) * pixel]);
                EXPECT_EQ(mirrored.bytes[i], expected);
            }
        }
}

TEST(RotateMirror, WithoutRotationOnlyTheInputChanges) {
    Image in(17, 6, 5, 1), out(17, 6, 5, 5);
    const Bytes before = out.bytes[0];
    EXPECT_EQ(jov::rotateMirror(in.planes, out.planes, 0, true), 0);
    EXPECT_EQ(out.bytes[0], before);
    const Image original(17, 6, 5, 1);
    Bytes chroma = original.bytes[1];  // whole pairs change places
    // Chroma rows lie 6 + 4 + 6 = 16 bytes apart and hold three pairs: the first and third are
    // exchanged and the middle one stays.
    for (int y = 0; y < 2; ++y)
        for (int x : {0, 1}) std::swap(chroma[16 * y + x], chroma[16 * y + 4 + x]);
    EXPECT_EQ(in.bytes[1], chroma);
}

TEST(RotateMirror, APlaneThatFailsStaysAsItIs) {
    Image in(17, 8, 8, 1), out(17, 8, 8, 5);
    const Image untouched(17, 8, 8, 1);
    // Only the chroma shares its memory, so the luma is turned before the call fails. The chroma
    // must not be left mirrored either.
    out.planes.planes[1].data = in.planes.planes[1].data;  // a quarter turn in place
    EXPECT_EQ(jov::rotateMirror(in.planes, out.planes, 90, true), -1);
    EXPECT_EQ(in.bytes[1], untouched.bytes[1]);
    // A clockwise turn fills row 0 with source column 0 from the bottom up, and mirroring reverses
    // that. Byte x therefore comes from source row x, and those rows are 8 + 4 = 12 bytes apart.
    for (int x = 0; x < 8; ++x) EXPECT_EQ(out.bytes[0][x], untouched.bytes[0][12 * x]);  // the luma was rotated

    in.planes.format = 0x32315659;
    EXPECT_EQ(jov::rotateMirror(in.planes, out.planes, 180, false), -1);
}

}  // namespace
