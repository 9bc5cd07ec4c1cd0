// 10-bit images and 8-bit ones made from each other.

#include "image/Pixels.h"

#include <pictral/VYNFormatConverter.h>

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// A semi-planar image whose rows lie apart and whose chroma follows more rows than the image has. The block ends with
// the last chroma row.
template <class Sample>
struct Image {
    // The stride counts samples and the scanline is the row where chroma begins. An odd height has
    // its half rounded down, so one row has no chroma at all.
    Image(int height, int stride, int scanline, unsigned seed)
        : stride(stride), scanline(scanline), samples(randomPixels<Sample>(stride * (scanline + height / 2), seed)) {}
    uint32_t strideBytes() const { return stride * sizeof(Sample); }
    Sample& luma(int x, int y) { return samples[y * stride + x]; }
    Sample& chroma(int x, int y) { return samples[(scanline + y) * stride + x]; }

    int stride, scanline;
    std::vector<Sample> samples;
};

using Method = int(uint16_t*, uint8_t*, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t, uint32_t);

// One conversion and its expected arithmetic. to8 tells which image is the source, swapped whether
// the two chroma samples of a pair change places, and sample gives the new value. The random
// 10-bit sources have bits above the tenth, which the mask drops for low samples: 0xFFFF >> 2 is
// 0x3FFF, and 255 remains.
struct Conversion {
    const char* name;
    Method* method;
    bool to8, swapped;
    unsigned (*sample)(unsigned);
} const conversions[] = {
    {"low to NV12", VYNFormatConverter::p010LSB2NV12, true, false, [](unsigned value) { return value >> 2 & 255; }},
    {"low to NV21", VYNFormatConverter::p010LSB2NV21, true, true, [](unsigned value) { return value >> 2 & 255; }},
    {"high to NV12", VYNFormatConverter::p010MSB2NV12, true, false, [](unsigned value) { return value >> 8; }},
    {"high to NV21", VYNFormatConverter::p010MSB2NV21, true, true, [](unsigned value) { return value >> 8; }},
    {"NV12 to low", VYNFormatConverter::nv122LSB, false, false, [](unsigned value) { return value << 2; }},
    {"NV21 to low", VYNFormatConverter::nv212LSB, false, true, [](unsigned value) { return value << 2; }},
};

// The 10-bit image is passed first in both directions, so for the last two conversions the
// destination comes before the source. Strides are in bytes, scanlines in rows.
int convert(const Conversion& conversion, Image<uint16_t>& p010, Image<uint8_t>& yuv, int width, int height) {
    return conversion.method(p010.samples.data(), yuv.samples.data(), width, height, p010.strideBytes(), p010.scanline,
                             yuv.strideBytes(), yuv.scanline);
}

// before is the destination as it was, taken by value and turned into the expected image here.
// What lies outside the converted columns keeps its old samples, so the comparison of the whole
// block also finds writes beside them.
template <class From, class To>
void expectConverted(const Conversion& conversion, Image<From>& from, Image<To> before, const Image<To>& to,
                     int columns, int height) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < columns; ++x) before.luma(x, y) = conversion.sample(from.luma(x, y));
    // The exclusive or with 1 exchanges the columns 0 and 1, 2 and 3 and so on, which needs an
    // even number of columns.
    for (int y = 0; y < height / 2; ++y)
        for (int x = 0; x < columns; ++x)
            before.chroma(x, y) = conversion.sample(from.chroma(x ^ int(conversion.swapped), y));
    EXPECT_EQ(to.samples, before.samples);
}

TEST(P010, BecomesAnEightBitImageAndBack) {
    // A width of 10 is rounded up to 16 columns, as the rows have room for them. The height is not
    // rounded: 5 rows bring 2 chroma rows, and 1 row brings none.
    const struct {
        int width, height, columns;  // rows are converted in groups of eight
    } sizes[] = {{1, 1, 8}, {10, 5, 16}, {70, 8, 72}};
    for (const Conversion& conversion : conversions)
        for (const auto& [width, height, columns] : sizes) {
            SCOPED_TRACE(testing::Message() << conversion.name << ", " << width << " x " << height);
            // The images differ in stride, scanline and seed, so that a mix-up of their layouts
            // shows.
            Image<uint16_t> p010(height, columns + 6, height + 3, 1);
            Image<uint8_t> yuv(height, columns + 9, height + 1, 2);
            const auto p010Before = p010;
            const auto yuvBefore = yuv;
            EXPECT_EQ(convert(conversion, p010, yuv, width, height), 0);
            if (conversion.to8) {
                expectConverted(conversion, p010, yuvBefore, yuv, columns, height);
                EXPECT_EQ(p010.samples, p010Before.samples);
            } else {
                expectConverted(conversion, yuv, p010Before, p010, columns, height);
                EXPECT_EQ(yuv.samples, yuvBefore.samples);
            }
        }
}

TEST(P010, RowsThatEndEarlierAreNotPassed) {
    for (const Conversion& conversion : conversions) {
        SCOPED_TRACE(conversion.name);
        // A whole second group would reach column 16, but the 10-bit rows end at 10 and the others
        // at 12. The shorter row sets the limit, whether it is the source or the destination.
        Image<uint16_t> p010(4, 10, 4, 1);
        Image<uint8_t> yuv(4, 12, 4, 2);
        const auto p010Before = p010;
        const auto yuvBefore = yuv;
        EXPECT_EQ(convert(conversion, p010, yuv, 10, 4), 0);
        if (conversion.to8)
            expectConverted(conversion, p010, yuvBefore, yuv, 10, 4);
        else
            expectConverted(conversion, yuv, p010Before, p010, 10, 4);
    }
}

TEST(P010, WithoutPixelsNothingIsWritten) {
    for (const Conversion& conversion : conversions) {
        SCOPED_TRACE(conversion.name);
        Image<uint16_t> p010(4, 16, 4, 1);
        Image<uint8_t> yuv(4, 16, 4, 2);
        const auto p010Before = p010.samples;
        const auto yuvBefore = yuv.samples;
        convert(conversion, p010, yuv, 0, 4);
        convert(conversion, p010, yuv, 16, 0);
        EXPECT_EQ(conversion.method(nullptr, yuv.samples.data(), 16, 4, 32, 4, 16, 4), -1);
        EXPECT_EQ(conversion.method(p010.samples.data(), nullptr, 16, 4, 32, 4, 16, 4), -1);
        EXPECT_EQ(p010.samples, p010Before);
        EXPECT_EQ(yuv.samples, yuvBefore);
    }
    uint16_t sample = 1;
    uint8_t byte = 1;
    // A scanline of 0 cannot hold the one row and is an error, whereas a width of 0 below is a
    // success with nothing to do.
    EXPECT_EQ(VYNFormatConverter::p010LSB2NV12(&sample, &byte, 1, 1, 2, 1, 1, 0), -1);
    EXPECT_EQ(VYNFormatConverter::p010LSB2NV21(&sample, &byte, 0, 1, 2, 1, 1, 1), 0);
}

TEST(P010, SamplesMoveInTheirWordsAndBack) {
    constexpr int width = 20, height = 6, stride = 48, scanline = 8;
    // 24 samples times 8 rows, and half as many again for chroma, are 288. The mask clears the low
    // six bits, which the shift to the right would lose.
    std::vector<uint16_t> samples = randomPixels<uint16_t>(stride / 2 * scanline * 3 / 2);
    for (uint16_t& sample : samples) sample &= 0xFFC0;
    const auto high = samples;
    ASSERT_EQ(VYNFormatConverter::p010MSB2LSB(samples.data(), samples.data(), width, height, stride, scanline), 0);
    // The whole block is shifted, including the samples beyond the 20 columns and 6 rows.
    for (size_t i = 0; i < samples.size(); ++i) ASSERT_EQ(samples[i], high[i] >> 6);
    ASSERT_EQ(VYNFormatConverter::p010LSB2MSB(samples.data(), samples.data(), width, height, stride, scanline), 0);
    EXPECT_EQ(samples, high);
}

TEST(P010, SamplesMoveInWholeGroups) {
    // The amount follows from stride and scanline, not from the 1 x 1 size: stride / 2 * scanline
    // * 3 / 2, cut to a multiple of eight. 10 * 3 * 3 / 2 = 45 gives 40, 2 * 8 * 3 / 2 = 24 stays,
    // and 1 * 5 * 3 / 2 = 7 gives nothing.
    const struct {
        uint32_t stride, scanline;
        int moved;
    } cases[] = {{2, 5, 0}, {4, 8, 24}, {20, 3, 40}};
    for (const auto& c : cases) {
        std::vector<uint16_t> from(64, 0x0401), to(64, 7);
        EXPECT_EQ(VYNFormatConverter::p010LSB2MSB(from.data(), to.data(), 1, 1, c.stride, c.scanline), 0);
        EXPECT_EQ(std::count(to.begin(), to.end(), 0x0040), c.moved) << "bits above the tenth are lost";
        EXPECT_EQ(to[c.moved], 7);
    }
    uint16_t sample = 1;
    EXPECT_EQ(VYNFormatConverter::p010MSB2LSB(&sample, nullptr, 8, 8, 16, 8), -1);
    // Here a height of 0 is an error.
    EXPECT_EQ(VYNFormatConverter::p010MSB2LSB(&sample, &sample, 8, 0, 16, 8), -1);
}

}  // namespace
