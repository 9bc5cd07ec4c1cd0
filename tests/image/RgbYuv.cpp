// Bitmaps and YUV images made from each other.

#include "image/PaddedImage.h"
#include "image/YuvRgb.h"

#include <pictral/VYNFormatConverter.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

namespace {

using Plane = PaddedImage<uint8_t>;
using Colour = std::array<int, 3>;

// Only kNv21 stores Cr ahead of Cb here, and only kP010 uses two bytes for a sample. Yuv and its
// chromaAt() rely on both.
constexpr uint32_t kNv21 = 17, kNv12 = 35, kP010 = 54, kTenBitBitmap = 0x8059;

// ---- the colours, one at a time

int nearest(float value) { return int(std::round(value)); }

// Red and green are summed before blue because float sums depend on their order: another grouping
// can change the last bit, and with it the rounding of a value near a half. Pure red of 255 gives
// 76.245, so 76.
int lumaOf(const Colour& c) {
    const float yellow = 0.299f * c[0] + 0.587f * c[1];
    return nearest(yellow + 0.114f * c[2]);
}

// Of the pixels at the upper left, upper right, lower left and lower right.
std::array<int, 2> chromaOf(const Colour* block, int middle) {
    float cb[4], cr[4];
    // Each pixel gets its own chroma in float, and only the mean of the four is rounded to a whole
    // number. Red and green are again joined before blue.
    for (int i = 0; i < 4; ++i) {
        const float red = block[i][0], green = block[i][1], blue = block[i][2];
        const float down = -0.16873589f * red - 0.33126414f * green, up = 0.5f * red - 0.41868761f * green;
        cb[i] = down + 0.5f * blue;
        cr[i] = up - 0.08131241f * blue;
    }
    // The columns are summed first, left and right, which again settles the last bit. Halves round
    // away from zero before middle is added, so with a middle of 128 a mean of -0.5 gives 127 and
    // 0.5 gives 129. Four pixels of pure blue reach 127.5, which becomes 256 and is limited to
    // 255.
    auto mean = [middle](const float* v) {
        const float left = v[0] + v[2], right = v[1] + v[3];
        return std::clamp(nearest((left + right) * 0.25f) + middle, 0, 2 * middle - 1);
    };
    return {mean(cb), mean(cr)};
}

// Goes back from samples to a colour, without what rounding and limiting have lost: pure red is
// stored as 76, 85, 255 and returns as 254, 0, 0. middle is 128 for eight bits and 512 for ten.
// The order of the float steps matters here as well.
Colour colourOf(int luma, int cb, int cr, int middle) {
    const float y = luma, u = cb - middle, v = cr - middle;
    const float red = 1.402f * v, green = y - 0.714f * v, green2 = 0.344f * u, blue = 1.772f * u;
    auto limited = [middle](float value) { return std::clamp(nearest(value), 0, 2 * middle - 1); };
    return {limited(y + red), limited(green - green2), limited(y + blue)};
}

// ---- images

buffer_info_t bitmapOf(Plane& rows, int width, int height, uint32_t format = 1) {
    buffer_info_t bitmap;
    bitmap.data = rows.data();
    bitmap.format = format;
    bitmap.width = width;
    bitmap.height = height;
    bitmap.stride = rows.stride;
    return bitmap;
}

// A semi-planar image; its rows lie apart.
struct Yuv {
    // Chroma rows hold whole pairs, so odd sizes are rounded up: 3 x 3 pixels get two rows of 4
    // chroma samples. The strides put into planes count bytes, and its pointers lead into luma and
    // chroma.
    Yuv(int width, int height, uint32_t format = kNv21)
        : sample(format == kP010 ? 2 : 1),
          luma(sample * width, height, 6, 3),
          chroma(sample * ((width + 1) & ~1), (height + 1) / 2, 10, 4) {
        planes.format = format;
        planes.width = width;
        planes.height = height;
        planes.planes[0] = {luma.data(), uint32_t(sample), uint32_t(luma.stride), uint32_t(height)};
        planes.planes[1] = {chroma.data(), uint32_t(2 * sample), uint32_t(chroma.stride), uint32_t(height + 1) / 2};
    }

    // x counts samples, not bytes. A sample of two bytes has its low byte first.
    int at(Plane& plane, int x, int y) {
        return sample == 1 ? plane.at(x, y) : plane.at(2 * x, y) | plane.at(2 * x + 1, y) << 8;
    }
    int lumaAt(int x, int y) { return at(luma, x, y); }
    std::array<int, 2> chromaAt(int x, int y) {  // Cb, Cr
        // Neighbours share a pair: x = 4 and x = 5 both read samples 4 and 5 of row y / 2.
        const int first = at(chroma, x & ~1, y / 2), second = at(chroma, x | 1, y / 2);
        return planes.format == kNv21 ? std::array{second, first} : std::array{first, second};
    }
    bool isUntouched() const { return luma.isUntouched() && chroma.isUntouched(); }
    bool gapsAreUntouched() const {
        return luma.changedOnlyWithin(luma.width, luma.height) && chroma.changedOnlyWithin(chroma.width, chroma.height);
    }

    // Must stay ahead of luma and chroma: members are initialised in the order of their
    // declaration, and both planes take their width from it.
    int sample;
    Plane luma, chroma;
    VynBufferPlanes planes;
};

// Red is the lowest field of the word. The bits above the three colours, 8 or 2 of them, are
// dropped, so tests that care about alpha look at the fourth byte themselves. memcpy reads the
// word without asking for alignment.
template <int bits>
Colour pixelOf(Plane& rows, int x, int y) {
    uint32_t word;
    memcpy(&word, &rows.at(4 * x, y), 4);
    constexpr int mask = (1 << bits) - 1;
    return {int(word & mask), int(word >> bits & mask), int(word >> 2 * bits & mask)};
}

// Every pixel of the image against the rule. depth is what the colours were computed with, shift how far results stand
// up in their samples.
template <class ColourAt>
void expectImage(Yuv& yuv, ColourAt colourAt, int depth = 8, int shift = 0) {
    // A failed ASSERT leaves only this function, so the caller goes on with its next case. The
    // steps of two need even sizes, or a block would reach past the image.
    for (int y = 0; y < int(yuv.planes.height); y += 2)
        for (int x = 0; x < int(yuv.planes.width); x += 2) {
            Colour block[4];
            for (int i = 0; i < 4; ++i) {
                block[i] = colourAt(x + i % 2, y + i / 2);
                // With a shift of 2, a luma of 235 has to be stored as 940.
                ASSERT_EQ(yuv.lumaAt(x + i % 2, y + i / 2), lumaOf(block[i]) << shift) << x << ", " << y;
            }
            auto [cb, cr] = chromaOf(block, 1 << (depth - 1));
            ASSERT_EQ(yuv.chromaAt(x, y), (std::array{cb << shift, cr << shift})) << x << ", " << y;
        }
    EXPECT_TRUE(yuv.gapsAreUntouched());
}

// The sizes are even because the conversions tested with them refuse odd ones. The widths lie
// below, at and just above 16, and one is much longer.
constexpr std::pair<int, int> kSizes[] = {{2, 2}, {14, 4}, {16, 2}, {18, 6}, {150, 4}};

TEST(RgbYuv, ABitmapBecomesAnImage) {
    const struct {
        uint32_t bitmap, image;
        int shift;
        Colour (*pixel)(Plane&, int, int);
    } cases[] = {
        {1, kNv21, 0, pixelOf<8>},
        {1, kNv12, 0, pixelOf<8>},
        {1, kP010, 2, pixelOf<8>},
        {kTenBitBitmap, kNv21, 0,
         [](Plane& rows, int x, int y) {
             // Ten bits are cut to eight before the conversion, not rounded: 1023 becomes 255 and
             // 7 becomes 1.
             const Colour colour = pixelOf<10>(rows, x, y);
             return Colour{colour[0] >> 2, colour[1] >> 2, colour[2] >> 2};
         }},
    };
    for (const auto& c : cases)
        for (const auto& [width, height] : kSizes) {
            SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", " << width << " x " << height);
            Plane rows(4 * width, height, 8);
            Yuv yuv(width, height, c.image);
            VYNFormatConverter::rgba2yuv420spNeon(bitmapOf(rows, width, height, c.bitmap), yuv.planes);
            expectImage(
                yuv, [&](int x, int y) { return c.pixel(rows, x, y); }, 8, c.shift);
        }
}

TEST(RgbYuv, RgbRowsBecomeAnImage) {
    for (const auto& [width, height] : kSizes) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        Plane rows(3 * width, height, 7);
        // Only the plane is filled in, with no width or height, so the size has to come from the
        // destination.
        VynBufferPlanes rgb;
        rgb.planes[0] = {rows.data(), 3, uint32_t(rows.stride), 0};
        Yuv yuv(width, height);
        VYNFormatConverter::rgb2yuv420spNeon(rgb, yuv.planes);
        expectImage(yuv, [&rows](int x, int y) {
            return Colour{rows.at(3 * x, y), rows.at(3 * x + 1, y), rows.at(3 * x + 2, y)};
        });
    }
}

TEST(RgbYuv, TenBitsBecomeTenBitsAndBack) {
    for (const auto& [width, height] : kSizes) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        Plane rows(4 * width, height, 8), back(4 * width, height, 12, 2);
        Yuv yuv(width, height, kP010);
        const jov::YuvImage image(yuv.planes);
        ASSERT_EQ(jov::rgbToYuv({rows.data(), rows.stride, jov::BitmapPixels::Rgba10}, image), jov::Ok);
        expectImage(
            yuv, [&rows](int x, int y) { return pixelOf<10>(rows, x, y); }, 10);
        ASSERT_EQ(jov::yuvToRgb(image, {back.data(), back.stride, jov::BitmapPixels::Rgba10}), jov::Ok);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // The rule starts from the stored samples and not from the colours in rows,
                // because rounding and shared chroma have already lost part of those.
                const auto [cb, cr] = yuv.chromaAt(x, y);
                ASSERT_EQ(pixelOf<10>(back, x, y), colourOf(yuv.lumaAt(x, y), cb, cr, 512));
                // Alpha has just the two top bits of the last byte, and 3 means opaque.
                ASSERT_EQ(back.at(4 * x + 3, y) >> 6, 3);
            }
        EXPECT_TRUE(back.changedOnlyWithin(4 * width, height));
    }
}

TEST(RgbYuv, AnImageBecomesABitmap) {
    for (uint32_t format : {kNv21, kNv12})
        for (const auto& [width, height] : kSizes) {
            SCOPED_TRACE(testing::Message() << format << ", " << width << " x " << height);
            Yuv yuv(width, height, format);
            Plane rows(4 * width, height, 8);
            VYNFormatConverter::yuv420sp2rgbaNeon(yuv.planes, bitmapOf(rows, width, height));
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    const auto [cb, cr] = yuv.chromaAt(x, y);
                    ASSERT_EQ(pixelOf<8>(rows, x, y), colourOf(yuv.lumaAt(x, y), cb, cr, 128));
                    ASSERT_EQ(rows.at(4 * x + 3, y), 255);
                }
            EXPECT_TRUE(rows.changedOnlyWithin(4 * width, height));
        }
}

// Blocks whose mean chroma lies exactly between two values: the last bit of each pixel's own chroma decides.
TEST(RgbYuv, ChromaBetweenTwoValues) {
    constexpr int width = 1100, height = 2;
    for (int step : {-1, 1}) {
        Plane rows(4 * width, height, 8);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // grey stays within 1 to 254, so grey + step still fits a byte. The Cb weights of
                // red and green add up to -0.5, which leaves a pixel with a Cb of about step / 2,
                // right at the rounding border, while its Cr stays near 0.
                const int grey = 1 + (x * 7 + y * 40) % 254;
                const uint32_t pixel = grey | grey << 8 | (grey + step) << 16;
                memcpy(&rows.at(4 * x, y), &pixel, 4);
            }
        Yuv yuv(width, height);
        VYNFormatConverter::rgba2yuv420spNeon(bitmapOf(rows, width, height), yuv.planes);
        expectImage(yuv, [&rows](int x, int y) { return pixelOf<8>(rows, x, y); });
    }
}

// All 16777216 colours, in blocks of four neighbours.
TEST(RgbYuv, EveryColourHasItsLuma) {
    constexpr int width = 4096, height = 64;
    std::vector<uint32_t> pixels(width * height);
    std::vector<uint8_t> image(width * height * 3 / 2);
    VynBufferPlanes planes;
    planes.format = kNv21;
    planes.width = width;
    planes.height = height;
    // No row strides are set, so the rows count as packed, and the chroma follows directly after
    // the 262144 bytes of luma.
    planes.planes[0].data = image.data();
    planes.planes[1].data = &image[width * height];
    // A round covers 2^18 colours, so 64 rounds reach all 2^24. The top byte of a word stays zero,
    // which is why blue needs no mask below.
    for (uint32_t first = 0; first < 1 << 24; first += pixels.size()) {
        for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = first + i;
        ASSERT_EQ(jov::rgbToYuv({pixels.data(), 0, jov::BitmapPixels::Rgba}, jov::YuvImage(planes)), jov::Ok);
        int wrong = 0;
        for (size_t i = 0; i < pixels.size(); ++i) {
            const int red = pixels[i] & 255, green = pixels[i] >> 8 & 255, blue = pixels[i] >> 16;
            const float yellow = 0.299f * red + 0.587f * green;
            wrong += image[i] != int(yellow + 0.114f * blue + 0.5f);
        }
        ASSERT_EQ(wrong, 0) << first;
    }
}

// Every pair of chroma with every luma: blocks of four lumas of each pair.
TEST(RgbYuv, EveryLumaAndChromaHasItsColour) {
    constexpr int size = 512;
    std::vector<uint8_t> luma(size * size), chroma(size * size / 2);
    std::vector<uint32_t> pixels(size * size);
    VynBufferPlanes planes;
    planes.format = kNv12;
    planes.width = planes.height = size;
    planes.planes[0].data = luma.data();
    planes.planes[1].data = chroma.data();
    // The plane holds 256 rows of 256 pairs, where Cb is the column of the pair and Cr its row.
    // Byte 1026 is thus a Cb of 1 and byte 1027 a Cr of 2.
    for (int i = 0; i < size * size / 2; ++i) chroma[i] = i % 2 ? i / size : i % size / 2;
    for (int first = 0; first < 256; first += 4) {
        // A block of 2 x 2 pixels holds first to first + 3, so the 64 rounds go through the lumas
        // 0 to 255.
        for (int i = 0; i < size * size; ++i) luma[i] = first + i % 2 + i / size % 2 * 2;
        ASSERT_EQ(jov::yuvToRgb(jov::YuvImage(planes), {pixels.data(), 0, jov::BitmapPixels::Rgba}), jov::Ok);
        int wrong = 0;
        for (int i = 0; i < size * size; ++i) {
            const float y = luma[i], u = i % size / 2 - 128, v = i / size / 2 - 128;
            const float red = 1.402f * v, green = y - 0.714f * v, green2 = 0.344f * u, blue = 1.772f * u;
            // Cutting moves negative values up towards zero, which does not matter because they
            // are limited to 0 anyway.
            auto byte = [](float value) { return uint32_t(std::clamp(int(value + 0.5f), 0, 255)); };
            wrong += pixels[i] != (byte(y + red) | byte(green - green2) << 8 | byte(y + blue) << 16 | 0xFF000000);
        }
        ASSERT_EQ(wrong, 0) << first;

        ASSERT_EQ(jov::yuvToRgbInteger(jov::YuvImage(planes), {pixels.data(), 0, jov::BitmapPixels::Rgba}), jov::Ok);
        for (int i = 0; i < size * size; ++i) {
            // Fixed point with 10 bits of fraction, where lumas below 16 count as 16. Luma 235
            // with neutral chroma gives 1192 * 219 >> 10 = 254 and not 255, because the shift
            // rounds down. wrong is known to be 0 at this point, so it can go on counting.
            const int y = 1192 * std::max(luma[i] - 16, 0), u = i % size / 2 - 128, v = i / size / 2 - 128;
            auto byte = [](int value) { return uint32_t(std::clamp(value >> 10, 0, 255)); };
            wrong += pixels[i] != (byte(y + 1634 * v) | byte(y - 400 * u - 833 * v) << 8 | byte(y + 2066 * u) << 16 |
                                   0xFF000000);
        }
        ASSERT_EQ(wrong, 0) << "in whole numbers, " << first;
    }
}

TEST(RgbYuv, WhatDoesNotFitIsLeftAlone) {
    // A row of 16 pixels needs 64 bytes of bitmap, 16 of luma and 16 of chroma, and kP010 doubles
    // the last two. The refused strides are one byte short of that. Odd sizes give Unsupported,
    // but a width of 0 gives InvalidArgument.
    const struct {
        int width, height, bitmapStride, lumaStride, chromaStride;
        uint32_t format;
        int status;
    } cases[] = {
        {15, 4, 80, 20, 20, kNv21, jov::Unsupported},     {16, 3, 80, 20, 20, kNv21, jov::Unsupported},
        {0, 4, 80, 20, 20, kNv21, jov::InvalidArgument},  {16, 4, 63, 20, 20, kNv21, jov::InvalidArgument},
        {16, 4, 80, 15, 20, kNv21, jov::InvalidArgument}, {16, 4, 80, 20, 15, kNv21, jov::InvalidArgument},
        {16, 4, 80, 31, 40, kP010, jov::InvalidArgument},
    };
    for (const auto& c : cases) {
        Plane rows(80, 4);
        // The buffers are made for 20 x 4 pixels and only the description is changed afterwards,
        // so the stated images stay within real memory.
        Yuv yuv(20, 4, c.format);
        yuv.planes.width = c.width;
        yuv.planes.height = c.height;
        yuv.planes.planes[0].rowStride = c.lumaStride;
        yuv.planes.planes[1].rowStride = c.chromaStride;
        const jov::Bitmap bitmap{rows.data(), c.bitmapStride, jov::BitmapPixels::Rgba};
        EXPECT_EQ(jov::rgbToYuv(bitmap, jov::YuvImage(yuv.planes)), c.status) << &c - cases;
        EXPECT_EQ(jov::yuvToRgb(jov::YuvImage(yuv.planes), bitmap), c.status) << &c - cases;
        EXPECT_TRUE(rows.isUntouched() && yuv.isUntouched());
    }
    Yuv yuv(4, 4);
    VYNFormatConverter::rgba2yuv420spNeon(buffer_info_t(), yuv.planes);
    VYNFormatConverter::rgb2yuv420spNeon(VynBufferPlanes(), yuv.planes);
    EXPECT_TRUE(yuv.isUntouched());
}

// ---- whole numbers

TEST(RgbYuvInteger, KnownColours) {
    // Ten-bit colours use the full range in kP010, with white at 1023, while eight-bit white
    // arrives there as 940, four times 235. In kNv21 both whites become 235.
    const struct {
        uint32_t bitmap, pixel, image;
        int luma, cb, cr;
    } cases[] = {
        {1, 0xFFFFFF, kNv21, 235, 128, 128},
        {1, 0, kNv21, 16, 128, 128},
        {1, 0x0000FF, kNv12, 82, 90, 240},
        {kTenBitBitmap, 0x3FFFFFFF, kP010, 1023, 512, 512},
        {kTenBitBitmap, 0x000003FF, kP010, 307, 340, 1023},
        {kTenBitBitmap, 0x3FFFFFFF, kNv21, 235, 128, 128},
        {1, 0xFFFFFF, kP010, 940, 512, 512},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        Plane rows(12, 3, 8);
        for (int i = 0; i < 9; ++i) memcpy(&rows.at(i % 3 * 4, i / 3), &c.pixel, 4);
        // Odd sizes are allowed here: the last column and the last row get chroma of their own.
        Yuv yuv(3, 3, c.image);
        VYNFormatConverter::rgba2yuv420sp(bitmapOf(rows, 3, 3, c.bitmap), yuv.planes);
        for (int i = 0; i < 9; ++i) {
            EXPECT_EQ(yuv.lumaAt(i % 3, i / 3), c.luma);
            EXPECT_EQ(yuv.chromaAt(i % 3, i / 3), (std::array{c.cb, c.cr}));
        }
        EXPECT_TRUE(yuv.gapsAreUntouched());
    }
}

TEST(RgbYuvInteger, ABlockHasTheChromaOfItsFirstPixel) {
    Plane rows(4 * 70, 4, 8);
    Yuv yuv(70, 4), single(1, 1);
    VYNFormatConverter::rgba2yuv420sp(bitmapOf(rows, 70, 4), yuv.planes);
    for (int y = 0; y < 4; y += 2)
        for (int x = 0; x < 70; x += 2) {
            // A bitmap of one pixel, the upper left of the block, yields the chroma expected for
            // the whole block. The other three pixels have no say, unlike in chromaOf().
            buffer_info_t pixel = bitmapOf(rows, 1, 1);
            pixel.data = &rows.at(4 * x, y);
            VYNFormatConverter::rgba2yuv420sp(pixel, single.planes);
            ASSERT_EQ(yuv.lumaAt(x, y), single.lumaAt(0, 0));
            ASSERT_EQ(yuv.chromaAt(x, y), single.chromaAt(0, 0));
        }
}

TEST(RgbYuvInteger, AnImageBecomesABitmap) {
    // The last case gives red as 1192 * 66 + 1634 * 112 = 261680, which is 255 after the shift by
    // 10. Luma 15 counts as 16 and gives black.
    const struct {
        int luma, cb, cr;
        Colour colour;
    } cases[] = {{235, 128, 128, {254, 254, 254}}, {15, 128, 128, {0, 0, 0}}, {82, 90, 240, {255, 0, 0}}};
    for (const auto& c : cases) {
        Yuv yuv(3, 3);
        for (int i = 0; i < 9; ++i) yuv.luma.at(i % 3, i / 3) = c.luma;
        // Even samples hold Cr because Yuv uses kNv21 by default.
        for (int i = 0; i < 8; ++i) yuv.chroma.at(i % 4, i / 4) = i % 2 ? c.cb : c.cr;
        Plane rows(12, 3, 8);
        VYNFormatConverter::yuv420sp2rgba(yuv.planes, bitmapOf(rows, 3, 3));
        for (int i = 0; i < 9; ++i) EXPECT_EQ(pixelOf<8>(rows, i % 3, i / 3), c.colour);
        EXPECT_TRUE(rows.changedOnlyWithin(12, 3));
    }
}

TEST(RgbYuvInteger, EachPixelIsConvertedByItself) {
    constexpr int kWidth = 75, kHeight = 3;
    Yuv yuv(kWidth, kHeight), single(1, 1);
    Plane rows(4 * kWidth, kHeight, 8), pixel(4, 1);
    VYNFormatConverter::yuv420sp2rgba(yuv.planes, bitmapOf(rows, kWidth, kHeight));
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            single.luma.at(0, 0) = yuv.luma.at(x, y);
            // The pair is copied in its stored order and starts at an even index, so pixel 5 takes
            // samples 4 and 5.
            for (int i = 0; i < 2; ++i) single.chroma.at(i, 0) = yuv.chroma.at(x / 2 * 2 + i, y / 2);
            VYNFormatConverter::yuv420sp2rgba(single.planes, bitmapOf(pixel, 1, 1));
            ASSERT_EQ(pixelOf<8>(rows, x, y), pixelOf<8>(pixel, 0, 0)) << x << ", " << y;
        }
}

TEST(RgbYuvInteger, StridesThatAreTooShortMeanPackedRows) {
    Plane rows(4 * 6, 4, 0);
    Yuv given(6, 4), without(6, 4);
    VYNFormatConverter::rgba2yuv420sp(bitmapOf(rows, 6, 4), given.planes);
    buffer_info_t bitmap = bitmapOf(rows, 6, 4);
    bitmap.stride = 0;
    without.planes.planes[0].rowStride = 0;
    // A chroma row needs 6 bytes, so 5 is treated like 0 and the rows follow each other without a
    // gap. rgbToYuv() differs: it refuses a stride that is short but not 0.
    without.planes.planes[1].rowStride = 5;
    VYNFormatConverter::rgba2yuv420sp(bitmap, without.planes);
    // at() would step by the stride the plane was made with, so the packed result is read straight
    // from data().
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 6; ++x) EXPECT_EQ(without.luma.data()[6 * y + x], given.luma.at(x, y));
    for (int i = 0; i < 12; ++i) EXPECT_EQ(without.chroma.data()[i], given.chroma.at(i % 6, i / 6));
}

TEST(RgbYuvInteger, OtherSizesAreRefused) {
    Plane rows(4 * 6, 4);
    Yuv yuv(6, 4);
    VYNFormatConverter::rgba2yuv420sp(bitmapOf(rows, 6, 3), yuv.planes);
    VYNFormatConverter::yuv420sp2rgba(yuv.planes, bitmapOf(rows, 5, 4));
    EXPECT_TRUE(rows.isUntouched() && yuv.isUntouched());
}

// ---- channels

TEST(Channels, TenBitColoursTurnRoundAndBack) {
    // The fields change places within the word: bits 0 to 9 move up to 22, bits 10 to 19 to 12,
    // and the two bits of alpha drop from 30 to 0. The words change in place and the same pointer
    // comes back.
    uint32_t word = 3u << 30 | 1023 << 10;
    EXPECT_EQ(VYNFormatConverter::abgr2rgba(&word, 1, 1), &word);
    EXPECT_EQ(word, 1023u << 12 | 3);
    std::vector<uint32_t> words = randomPixels<uint32_t>(7 * 5);
    const auto before = words;
    VYNFormatConverter::abgr2rgba(words.data(), 7, 5);
    for (size_t i = 0; i < words.size(); ++i) EXPECT_EQ(words[i] >> 22, before[i] & 1023);
    VYNFormatConverter::rgba2abgr(words.data(), 7, 5);
    EXPECT_EQ(words, before);
    EXPECT_EQ(VYNFormatConverter::rgba2abgr(nullptr, 7, 5), nullptr);
}

TEST(Channels, RgbGetsAlpha) {
    const auto rgb = randomPixels(3 * 5 * 3);
    Plane rows(4 * 5, 3, 8);
    // Only the low byte of the alpha argument counts: 0x17F is stored as 0x7F, and the bit above
    // it must not spill into a neighbour.
    VYNFormatConverter::rgb2rgba(rgb.data(), bitmapOf(rows, 5, 3), 0x17F);
    for (int i = 0; i < 15; ++i) {
        EXPECT_EQ(pixelOf<8>(rows, i % 5, i / 5), (Colour{rgb[3 * i], rgb[3 * i + 1], rgb[3 * i + 2]}));
        EXPECT_EQ(rows.at(i % 5 * 4 + 3, i / 5), 0x7F);
    }
    EXPECT_TRUE(rows.changedOnlyWithin(20, 3));
}

}  // namespace
