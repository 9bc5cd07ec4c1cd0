// Resized mosaics and RGB images of 16 bits, and what companion libraries call beside them.

#include "image/PaddedImage.h"
#include "image/kernel/Bilinear15.h"

#include <pictral/UpScale.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>

namespace {

using Samples = std::vector<uint16_t>;

// Strides go over in bytes, while widths count samples of two bytes.
int upScale(PaddedImage<>& in, PaddedImage<>& out) {
    return UpScaleRaw(in.data(), out.data(), in.width, in.height, out.width, out.height, in.strideBytes(),
                      out.strideBytes());
}

// Samples of one colour lie two columns and two rows apart. Resizing may mix only those, otherwise
// the offsets of 1000 and 10000 that mark the colours would blur.
TEST(UpScale, EachColourOfAMosaicIsResizedOnItsOwn) {
    PaddedImage<> in(4, 4), out(8, 8, 32, 2);
    for (int y = 0; y < 4; ++y)
        for (int x = 0; x < 4; ++x) in.at(x, y) = (x < 2 ? 100 : 200) + 1000 * (y % 2) + 10000 * (x % 2);
    ASSERT_EQ(upScale(in, out), 0);
    // Each colour has two columns that become four. Their centres fall at -0.25, 0.25, 0.75 and
    // 1.25 of the old ones; the outer two are held at the edge, the inner two give 125 and 175.
    const int steps[] = {100, 125, 175, 200};
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x)
            EXPECT_EQ(out.at(x, y), steps[x / 2] + 1000 * (y % 2) + 10000 * (x % 2)) << x << ", " << y;
    EXPECT_TRUE(out.changedOnlyWithin(8, 8));
}

TEST(UpScale, FlatColoursStayFlatAtEverySize) {
    // 22 columns are both reduced and enlarged here, and the heights, three larger than the
    // widths, range from 7 to 103.
    for (int width : {4, 5, 6, 38, 100}) {
        SCOPED_TRACE(width);
        PaddedImage<> in(22, 14), out(width, width + 3, 32, 2);
        // The four colours are 65535, 65532, 65528 and 65525. So close to the top, a weighted sum
        // that rounds too high would wrap round in 16 bits.
        for (int y = 0; y < in.height; ++y)
            for (int x = 0; x < in.width; ++x) in.at(x, y) = 0xFFFF - 3 * (x % 2) - 7 * (y % 2);
        ASSERT_EQ(upScale(in, out), 0);
        // Only whole 2 x 2 cells are written. At 5 x 8 the fifth column is left alone, at 38 x 41
        // the last row.
        for (int y = 0; y < out.height / 2 * 2; ++y)
            for (int x = 0; x < out.width / 2 * 2; ++x)
                ASSERT_EQ(out.at(x, y), 0xFFFF - 3 * (x % 2) - 7 * (y % 2)) << x << ", " << y;
        EXPECT_TRUE(out.changedOnlyWithin(out.width / 2 * 2, out.height / 2 * 2));
    }
}

TEST(UpScale, EqualSizesAreCopiedAndOverlapIsAllowed) {
    PaddedImage<> in(8, 6), out(8, 6, 5, 2);
    ASSERT_EQ(upScale(in, out), 0);
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 8; ++x) ASSERT_EQ(out.at(x, y), in.at(x, y));

    // The input is samples 4 to 51 of `shared`, and the second call writes samples 0 to 191 of the
    // same vector.
    Samples apart(16 * 12), shared = randomPixels<uint16_t>(16 * 12 + 4);
    // Has to come first, since the next call overwrites the input. Strides of 0 stand for rows
    // without padding.
    ASSERT_EQ(UpScaleRaw(&shared[4], apart.data(), 8, 6, 16, 12, 0, 0), 0);
    ASSERT_EQ(UpScaleRaw(&shared[4], shared.data(), 8, 6, 16, 12, 0, 0), 0);
    EXPECT_TRUE(std::equal(apart.begin(), apart.end(), shared.begin()));
}

TEST(UpScale, ImagesThatCannotBeResizedAreRefused) {
    // Three columns do not make two cells side by side, so no colour would have a neighbour to mix
    // with.
    PaddedImage<> small(3, 8), in(8, 8), out(8, 10, 32, 2);
    EXPECT_NE(upScale(small, out), 0);
    // Eight samples need 16 bytes a row, so a stride of 14 is refused, for the input here and for
    // the output below.
    EXPECT_NE(UpScaleRaw(in.data(), out.data(), 8, 8, 8, 10, 14, out.strideBytes()), 0);
    EXPECT_NE(UpScaleRaw(in.data(), out.data(), 8, 8, 8, 10, in.strideBytes(), 14), 0);
    EXPECT_NE(UpScaleImageCore(in.data(), out.data(), 8, 8, 0, 10, 0, 0), 0);
    // Every refusal must come before the first write.
    EXPECT_TRUE(out.isUntouched());
    // A missing pointer is reported as 1 and a side below 4 as 3. Four by four is the smallest
    // size accepted in both directions.
    EXPECT_EQ(CheckInput(nullptr, out.data(), 8, 8, 8, 8), 1);
    EXPECT_EQ(CheckInput(in.data(), out.data(), 8, 8, 8, 3), 3);
    EXPECT_EQ(CheckInput(in.data(), out.data(), 4, 4, 4, 4), 0);
}

// ---- image records

RawImage recordOf(PaddedImage<>& image, RawImage::Format format) {
    RawImage record;
    record.data = image.data();
    record.format = format;
    // A record counts pixels, the image samples: 120 samples of three channels are 40 pixels.
    record.width = format == RawImage::FORMAT_THREE_CHANNELS ? image.width / 3 : image.width;
    record.height = image.height;
    record.rowStride = image.strideBytes();
    return record;
}

TEST(UpScale, PartsOfRecordsAreResized) {
    for (RawImage::Format format : {RawImage::FORMAT_MOSAIC_16, RawImage::FORMAT_THREE_CHANNELS}) {
        SCOPED_TRACE(format);
        // Multiplies the horizontal places below, so that one test covers both kinds of records.
        const int samples = format == RawImage::FORMAT_THREE_CHANNELS ? 3 : 1;
        PaddedImage<> in(40 * samples, 30), copy(16 * samples, 8, 32, 2), larger(32 * samples, 16, 32, 3);
        RawImage src = recordOf(in, format), same = recordOf(copy, format), large = recordOf(larger, format);
        // Left and top are even, so the part begins with the same colour of the mosaic as the
        // whole.
        VYNRECT rect{8, 4, 16, 8};
        // Part and target are both 16 x 8, which makes this a plain copy. The result then serves
        // as the reference for the enlarged one.
        ASSERT_EQ(VYNFormatConverter::scale(&src, &same, &rect), 0);
        for (int y = 0; y < 8; ++y)
            for (int x = 0; x < 16 * samples; ++x) ASSERT_EQ(copy.at(x, y), in.at(8 * samples + x, 4 + y));
        EXPECT_TRUE(copy.changedOnlyWithin(copy.width, copy.height));

        // Twice the size puts the outer centres beyond the first and last sample, where they are
        // held at the edge. Equal corners thus prove that the enlargement reads the same part.
        ASSERT_EQ(VYNFormatConverter::scale(&src, &large, &rect), 0);
        for (int x = 0; x < 3; ++x) EXPECT_EQ(larger.at(x % samples, 0), copy.at(x % samples, 0)) << "corners stay";
        EXPECT_EQ(larger.at(larger.width - 1, 15), copy.at(copy.width - 1, 7));
        EXPECT_TRUE(larger.changedOnlyWithin(larger.width, larger.height));

        // 22 + 0xFFFFFFFF wraps round to 21 in 32 bits, so the height has to be limited without
        // forming that sum. `outside` begins right behind column 39.
        VYNRECT beyond{24, 22, 100, 0xFFFFFFFF}, outside{40, 0, 8, 8};  // the first leaves 16 x 8
        ASSERT_EQ(VYNFormatConverter::scale(&src, &same, &beyond), 0);
        EXPECT_EQ(copy.at(copy.width - 1, 7), in.at(in.width - 1, 29));
        EXPECT_EQ(VYNFormatConverter::scale(&src, &same, &outside), -1);
    }
}

TEST(UpScale, RecordsMustBeOfOneKind) {
    PaddedImage<> in(24, 8), out(24, 8, 32, 2);
    // Both formats have to be the same and of a kind that can be resized; the mixed pairs here are
    // refused in either direction.
    const struct { uint32_t in, out; } cases[] = {{2, 1}, {0, 2}, {3, 2}, {1, 3}};
    for (const auto& each : cases) {
        RawImage src = recordOf(in, RawImage::Format(each.in)), dst = recordOf(out, RawImage::Format(each.out));
        EXPECT_EQ(VYNFormatConverter::scale(&src, &dst, nullptr), -1) << each.in << " to " << each.out;
    }
    RawImage src = recordOf(in, RawImage::FORMAT_MOSAIC), none;
    // Has a size, so only the absence of pixels can be the reason for the refusal.
    none.width = none.height = 8;
    EXPECT_EQ(VYNFormatConverter::scale(&src, nullptr, nullptr), -1);
    EXPECT_EQ(VYNFormatConverter::scale(&src, &none, nullptr), -1) << "no pixels";
    EXPECT_TRUE(out.isUntouched());
}

// The target record names a hardware buffer and no address. Scaling locks the buffer, stores the
// address in the record and keeps the lock, because the caller goes on to read through that
// address.
TEST(UpScale, BuffersOfRecordsStayLocked) {
    PaddedImage<> in(16, 8);
    AHardwareBuffer* made = nullptr;
    ASSERT_EQ(VYNMemTrace::HardwareBuff::allocate(16, 8, 32, &made, 0x20003, "test", 1), 0);
    // Owns the buffer until the test ends; the record only borrows it.
    const BufferRef buffer(made);
    RawImage src = recordOf(in, RawImage::FORMAT_MOSAIC), dst;
    dst.buffer = made;
    dst.width = 16;
    dst.height = 8;
    ASSERT_EQ(VYNFormatConverter::scale(&src, &dst, nullptr), 0);
    EXPECT_EQ(standin::stateOf(made).locks, 1);
    ASSERT_NE(dst.data, nullptr);
    // The last of 16 x 8 samples, which shows that the whole buffer was filled.
    EXPECT_EQ(static_cast<uint16_t*>(dst.data)[16 * 8 - 1], in.at(15, 7));
}

// ---- RGB images

TEST(UpScale, MosaicsAreTakenFromRgb) {
    const Samples rgb{10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120};
    // One sample is taken from each pixel of a 2 x 2 cell. Pattern 0 takes red, green, green,
    // blue, so 10 of the first pixel, 50 of the second, 80 of the third and 120 of the fourth.
    const Samples patterns[] = {{10, 50, 80, 120}, {20, 40, 90, 110}, {20, 60, 70, 110}, {30, 50, 80, 100}};
    Samples cell(4);
    for (int pattern = 0; pattern < 4; ++pattern) {
        ASSERT_EQ(Mosaic(cell.data(), rgb.data(), 0, 2, 12, 0, 0, 4, pattern), 0);
        EXPECT_EQ(cell, patterns[pattern]) << pattern;
    }
    // There is no fifth pattern, and no image without pixels. Each has its own code, and the cell
    // keeps the result of the last good call.
    EXPECT_EQ(Mosaic(cell.data(), rgb.data(), 0, 2, 12, 0, 0, 4, 4), 2);
    EXPECT_EQ(Mosaic(cell.data(), nullptr, 0, 2, 12, 0, 0, 4, 0), 1);
    EXPECT_EQ(cell, patterns[3]);

    // Rows with room for more than the mosaic has, and an odd last one.
    const Samples wide = randomPixels<uint16_t>(3 * 32);
    // The input rows of 64 bytes hold 32 samples, enough for ten pixels, but the output stride has
    // room for four. The third row has no partner to complete a cell, so it is not written.
    PaddedImage<> out(4, 3, 0);
    ASSERT_EQ(Mosaic(out.data(), wide.data(), 0, 3, 64, 0, 0, out.strideBytes(), 0), 0);
    EXPECT_EQ(out.at(2, 0), wide[6]);
    // Blue of the fourth pixel in the second row: 32 samples for the first row, 9 for three pixels
    // and 2 for the channel.
    EXPECT_EQ(out.at(3, 1), wide[32 + 6 + 5]);
    EXPECT_TRUE(out.changedOnlyWithin(4, 2));
}

TEST(UpScale, RgbImagesAreResizedExactly) {
    // Only red changes. Green at 0 and blue at 0xFFFF show whether rounding leaves the range or
    // channels mix.
    const Samples row{100, 0, 0xFFFF, 200, 0, 0xFFFF};
    Samples out(4 * 3 * 3);
    ASSERT_EQ(NeonBilinearResizeRGB(out.data(), row.data(), 2, 1, 4, 3), 0);
    const uint16_t steps[] = {100, 125, 175, 200};
    for (int i = 0; i < 12; ++i) {
        EXPECT_EQ(out[3 * i], steps[i % 4]);
        EXPECT_EQ(out[3 * i + 1], 0);
        EXPECT_EQ(out[3 * i + 2], 0xFFFF);
    }
    // One column of two pixels becomes four rows, so three samples in a row share a step.
    const Samples column{100, 100, 100, 200, 200, 200};  // the same downwards
    ASSERT_EQ(NeonBilinearResizeRGB(out.data(), column.data(), 1, 2, 1, 4), 0);
    for (int i = 0; i < 12; ++i) EXPECT_EQ(out[i], steps[i / 3]);
    // An empty result is no error, there is just nothing to do. An empty source is one, since
    // there is nothing to read from.
    EXPECT_EQ(NeonBilinearResizeRGB(out.data(), row.data(), 2, 1, 0, 3), 0);
    EXPECT_NE(NeonBilinearResizeRGB(out.data(), row.data(), 0, 1, 4, 3), 0);
}

// Of two neighbours, and then of two rows.
TEST(UpScale, AtHalfTheSizeSamplesAreMeans) {
    // 38 is no multiple of 4, 8 or 16, so rows leave a remainder behind blocks of these sizes.
    constexpr int kWidth = 38, kHeight = 6;  // of the result
    const Samples rgb = randomPixels<uint16_t>(3 * 4 * kWidth * kHeight),
                  bayer = randomPixels<uint16_t>(4 * kWidth * kHeight);
    Samples up(rgb.size() / 4), down(up), cells(bayer.size() / 4);
    // Strides are in bytes: a source row has 76 pixels of three 16-bit samples, 456 bytes or 12 *
    // kWidth, and a result row half of that.
    jov::resizeRgb15(reinterpret_cast<const uint8_t*>(rgb.data()), reinterpret_cast<uint8_t*>(up.data()), 2 * kWidth,
                     2 * kHeight, kWidth, kHeight, 12 * kWidth, 6 * kWidth);
    ASSERT_EQ(NeonBilinearResizeRGB(down.data(), rgb.data(), 2 * kWidth, 2 * kHeight, kWidth, kHeight), 0);
    ASSERT_EQ(UpScaleRaw(bayer.data(), cells.data(), 2 * kWidth, 2 * kHeight, kWidth, kHeight, 4 * kWidth, 2 * kWidth),
              0);
    // Two roundings follow each other, so their order and direction count. For 1, 2 above 2, 2,
    // rounding up gives 2 and 2, then 2; rounding down gives 1 and 2, then 1.
    const auto mean = [](const uint16_t* upper, const uint16_t* lower, int step, int rounding) {
        const int above = (upper[0] + upper[step] + rounding) / 2, below = (lower[0] + lower[step] + rounding) / 2;
        return (above + below + rounding) / 2;
    };
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            for (int i = 0; i < 3; ++i) {
                const uint16_t* const from = &rgb[3 * (2 * y * 2 * kWidth + 2 * x) + i];
                // The two functions differ on purpose: resizeRgb15 rounds halves up,
                // NeonBilinearResizeRGB drops them.
                ASSERT_EQ(up[3 * (y * kWidth + x) + i], mean(from, from + 6 * kWidth, 3, 1)) << x << ", " << y;
                ASSERT_EQ(down[3 * (y * kWidth + x) + i], mean(from, from + 6 * kWidth, 3, 0)) << x << ", " << y;
            }
            // Keeps the colour while doubling the place of the cell. Column 3 is the second colour
            // of cell 1, so it reads columns 5 and 7, and the rows it mixes are two apart as well.
            const uint16_t* const cell = &bayer[(y / 2 * 4 + y % 2) * 2 * kWidth + x / 2 * 4 + x % 2];
            ASSERT_EQ(cells[y * kWidth + x], mean(cell, cell + 4 * kWidth, 2, 1)) << x << ", " << y;
        }
}

TEST(UpScale, RgbRecordsOwnTheirPixels) {
    RGBImage image{};
    ASSERT_EQ(MallocRGBImage(&image, 100, 2, 10), 0);
    // Three samples of two bytes for each of 100 pixels, although only 10 bits are asked for.
    EXPECT_EQ(image.stride, 600u);
    std::fill_n(image.data, 1200, 1);
    EXPECT_EQ(FreeRGBImage(&image), 0);
    EXPECT_EQ(image.data, nullptr);
    // The first call cleared the pointer, so a second one finds nothing to free and still
    // succeeds.
    EXPECT_EQ(FreeRGBImage(&image), 0);
    EXPECT_EQ(MallocRGBImage(nullptr, 1, 1, 8), 3);
    // Even at one byte a sample, a row would take 4,831,838,208 bytes, more than the 4,294,967,295
    // that 32 bits hold. A wrapped product would ask for far too little memory.
    EXPECT_NE(MallocRGBImage(&image, 0x60000000, 1, 8), 0) << "rows of more than 32 bits";
    EXPECT_EQ(image.data, nullptr);
}

TEST(UpScale, TimesAreToldApartInMicroseconds) {
    // Only 1001 nanoseconds pass, but each time is cut to whole microseconds before subtracting:
    // 2,000,001 - 1,999,999 = 2.
    EXPECT_EQ(util_get_timestamp_diff_us({1, 999999999}, {2, 1000}), 2);
    const timespec start = util_get_timestamp();
    EXPECT_GE(util_get_timestamp_diff_us(start, util_get_timestamp()), 0);
    uint16_t samples[4];
    // The distance is in bytes, so 4 moves over two samples of 16 bits.
    EXPECT_EQ(movPtr_v00(samples, 4), samples + 2);
}

}  // namespace
