// Watermark bitmaps split into an NV21 image and its transparency.

#include "image/PaddedImage.h"

#include <pictral/VYNFormatConverter.h>

#include "standin.h"

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <string>

namespace {

using Plane = PaddedImage<uint8_t>;

// Holds a bitmap together with the three planes it is split into. Each is a padded image of its
// own, so the tests can check that the conversion writes only within the part meant for it.
struct Watermark {
    // A pixel of the bitmap takes four bytes. Chroma has half the rows but the full width, because
    // each pair of bytes serves two columns.
    Watermark(int width, int height)
        : bitmap(4 * width, height, 12, 1),
          luma(width, height, 5, 2),
          chroma(width, height / 2, 3, 3),
          alpha(width, height, 16, 4) {}

    // Describes the images to the conversion. Size comes from luma, since the bitmap's width
    // counts bytes; the second plane has a pixel stride of 2 for its interleaved Cr and Cb.
    void convert(RGBAFormat format = RGBA_FORMAT_RGBA, bool premultiplied = false) {
        buffer_info_t info;
        info.data = bitmap.data();
        info.width = luma.width;
        info.height = luma.height;
        info.stride = bitmap.stride;
        VynBufferPlanes planes;
        planes.planes[0] = {luma.data(), 1, uint32_t(luma.stride), 0};
        planes.planes[1] = {chroma.data(), 2, uint32_t(chroma.stride), 0};
        VYNFormatConverter::rgba2yuvWithAlphaInfo(info, planes, alpha.data(), alpha.stride, format, premultiplied);
    }

    Plane bitmap, luma, chroma, alpha;
};

// Converts a block of a single colour, whose mean chroma is the pixel's own. This also makes it
// the reference for single pixels of larger images.
std::array<int, 3> converted(std::array<int, 4> colour, bool premultiplied) {
    Watermark mark(2, 2);
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < 8; ++x) mark.bitmap.at(x, y) = colour[x % 4];
    mark.convert(RGBA_FORMAT_RGBA, premultiplied);
    EXPECT_EQ(mark.alpha.at(1, 1), colour[3]);
    // NV21 stores Cr before Cb, so the second byte is returned first to give the order Y, Cb, Cr.
    return {mark.luma.at(0, 1), mark.chroma.at(1, 0), mark.chroma.at(0, 0)};
}

TEST(Watermark, KnownColours) {
    // Premultiplied colours are divided by their alpha first: 64 at alpha 128 becomes 64 * 255 /
    // 128 = 127, with the same result as plain 127. Alpha 0 leaves no colour to recover and gives
    // black. 200 at alpha 100 would be 510 and is limited.
    const struct {
        std::array<int, 4> rgba;
        bool premultiplied;
        std::array<int, 3> yCbCr;
    } cases[] = {
        {{0, 0, 0, 9}, false, {0, 128, 128}},         {{255, 255, 255, 9}, false, {255, 129, 129}},
        {{127, 127, 127, 9}, false, {127, 129, 129}}, {{255, 0, 0, 9}, false, {77, 86, 255}},
        {{0, 255, 0, 9}, false, {149, 44, 22}},       {{0, 0, 255, 9}, false, {29, 255, 108}},
        {{64, 64, 64, 128}, true, {127, 129, 129}},   {{7, 7, 7, 7}, true, {255, 129, 129}},
        {{200, 50, 9, 0}, true, {0, 128, 128}},       {{200, 0, 0, 100}, true, {76, 86, 255}},
    };
    for (const auto& c : cases) EXPECT_EQ(converted(c.rgba, c.premultiplied), c.yCbCr) << &c - cases;
}

TEST(Watermark, ChromaIsTheMeanOfABlockAndOddEdgesStay) {
    // An odd last column or row belongs to no full block. At 17 x 5 only 16 x 4 pixels are
    // written, and at 1 x 4 or 6 x 1 none.
    for (const auto& [width, height] : {std::pair{17, 5}, {2, 2}, {140, 6}, {1, 4}, {6, 1}}) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        Watermark mark(width, height);
        mark.convert();
        const int columns = width & ~1, rows = height & ~1;
        EXPECT_TRUE(mark.luma.changedOnlyWithin(columns, rows));
        EXPECT_TRUE(mark.alpha.changedOnlyWithin(columns, rows));
        EXPECT_TRUE(mark.chroma.changedOnlyWithin(columns, rows / 2));
        for (int y = 0; y < rows; y += 2)
            for (int x = 0; x < columns; x += 2) {
                int cb = 0, cr = 0;
                // Walks the block as left and right of the upper row, then of the lower one.
                for (int i : {0, 1, 2, 3}) {
                    const int column = x + i % 2, row = y + i / 2;
                    auto channel = [&](int c) { return int(mark.bitmap.at(4 * column + c, row)); };
                    // The channels are not premultiplied here, so the alpha of 1 does not affect
                    // the colour.
                    const auto [luma, pixelCb, pixelCr] = converted({channel(0), channel(1), channel(2), 1}, false);
                    ASSERT_EQ(mark.luma.at(column, row), luma);
                    ASSERT_EQ(mark.alpha.at(column, row), channel(3));
                    cb += pixelCb;
                    cr += pixelCr;
                }
                // Each pixel is converted first and the four results are averaged with the
                // remainder dropped, so 345 / 4 gives 86. Averaging the colours before converting
                // could round differently.
                ASSERT_EQ(mark.chroma.at(x, y / 2), cr / 4);
                ASSERT_EQ(mark.chroma.at(x + 1, y / 2), cb / 4);
            }
    }
}

TEST(Watermark, TheByteOrderNamesTheColours) {
    // Gives the byte of red, green, blue and alpha for each format. In format 2 alpha comes first,
    // so green of the second pixel, byte 5 in RGBA order, moves to byte 6.
    const int places[][4] = {{0, 1, 2, 3}, {2, 1, 0, 3}, {1, 2, 3, 0}, {0, 1, 2, 3}};
    Watermark expected(20, 4);
    expected.convert();
    for (int format = 0; format < 4; ++format) {
        Watermark mark(20, 4);
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 80; ++x)
                mark.bitmap.at(x / 4 * 4 + places[format][x % 4], y) = expected.bitmap.at(x, y);
        mark.convert(RGBAFormat(format));
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 20; ++x) {
                ASSERT_EQ(mark.luma.at(x, y), expected.luma.at(x, y)) << format;
                ASSERT_EQ(mark.alpha.at(x, y), expected.alpha.at(x, y)) << format;
                ASSERT_EQ(mark.chroma.at(x, y / 2), expected.chroma.at(x, y / 2)) << format;
            }
    }
}

TEST(Watermark, ANegativeStrideNamesTheLastRow) {
    // The odd height tells the directions apart. Starting from the bottom would pair rows 4 and 3
    // and leave out row 0, whereas from the top row 4 is left out. Equal results mean that rows
    // are taken in the order of memory either way.
    constexpr int width = 6, height = 5;
    auto bitmap = randomPixels(4 * width * height);
    // Luma, chroma and alpha lie behind one another, with height, height / 2 and height rows.
    std::vector<uint8_t> up(width * (2 * height + height / 2)), down = up;
    auto convert = [&bitmap](uint8_t* out, int sign) {
        // With a negative stride the pointer must name the last row, which for five rows of 24
        // bytes is byte 96.
        auto place = [sign](uint8_t* rows, int row, int count) { return sign < 0 ? rows + row * (count - 1) : rows; };
        buffer_info_t info;
        info.data = place(bitmap.data(), 4 * width, height);
        info.width = width;
        info.height = height;
        info.stride = sign * 4 * width;
        VynBufferPlanes planes;
        // The field is unsigned, so -6 travels as 4,294,967,290 and has to be read back as signed.
        planes.planes[0] = {place(out, width, height), 1, uint32_t(sign * width), 0};
        planes.planes[1] = {place(out + width * height, width, height / 2), 2, uint32_t(sign * width), 0};
        uint8_t* const alpha = out + width * (height + height / 2);
        VYNFormatConverter::rgba2yuvWithAlphaInfo(info, planes, place(alpha, width, height), sign * width,
                                                  RGBA_FORMAT_RGBA, true);
    };
    convert(up.data(), 1);
    convert(down.data(), -1);
    EXPECT_EQ(down, up);
    std::vector<uint8_t> packed(up.size());
    // A stride of 0 stands for rows without padding, so the result equals that of the true width.
    convert(packed.data(), 0);
    EXPECT_EQ(packed, up);
}

TEST(Watermark, WhatCannotBeConvertedIsLogged) {
    std::vector<std::string> errors;
    // The conversion returns nothing, so its log line is the only sign of failure.
    standin::logTo([&errors](int, const char*, const char* text) {
        if (strstr(text, "rgba2NV21 err = 769")) errors.push_back(text);
    });
    uint8_t alpha = 7;
    buffer_info_t bitmap;
    // One byte stands for a bitmap of 2 x 2, and the planes have no address at all. The call has
    // to give up before it reads or writes a pixel.
    bitmap.data = &alpha;
    bitmap.width = bitmap.height = 2;
    VYNFormatConverter::rgba2yuvWithAlphaInfo(bitmap, VynBufferPlanes(), &alpha, 0, RGBA_FORMAT_RGBA, false);
    // Must be undone before `errors` goes out of scope, since the callback refers to it.
    standin::logTo(nullptr);
    EXPECT_EQ(errors.size(), 1u);
    EXPECT_EQ(alpha, 7);
}

}  // namespace
