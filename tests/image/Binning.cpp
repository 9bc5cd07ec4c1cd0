// Frames of quad sensors: binned to half their size, rearranged, and resized by whole cells.

#include "image/PaddedImage.h"

#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

using Image = PaddedImage<uint16_t>;

// Checks the conversions of raw frames against pixels computed one by one from the input: means of
// 2 x 2 clusters, a rearrangement within 4 x 4 blocks, and copies of whole 2 x 2 cells. Binning is
// tried on plain 16-bit rows, on packed 10-bit rows and on whole buffers. Images are filled from
// different seeds and remember their first content, so the tests also prove that pixels outside
// the expected part, and the padding of the rows, stay as they were.
uint16_t binned(Image& quad, int x, int y) {
    return (quad.at(2 * x, 2 * y) + quad.at(2 * x + 1, 2 * y) + quad.at(2 * x, 2 * y + 1) +
            quad.at(2 * x + 1, 2 * y + 1)) >>
           2;
}

// Exactly this part of the image is binned.
void expectBinned(Image& quad, Image& out, int left, int top, int right, int bottom) {
    for (int y = 0; y < out.height; ++y)
        for (int x = 0; x < out.width; ++x) {
            // The right and bottom edges are exclusive. A binned region keeps its place in the
            // output, it isn't moved to the corner.
            const bool inside = x >= left && x < right && y >= top && y < bottom;
            ASSERT_EQ(out.at(x, y), inside ? binned(quad, x, y) : out.before(x, y)) << x << ", " << y;
        }
    EXPECT_TRUE(out.changedOnlyWithin(out.width, out.height));
}

int bin(Image& quad, Image& out) {
    return VYNFormatConverter::quad2binning(quad.data(), out.data(), quad.width, quad.height, quad.stride, out.width,
                                            out.height, out.stride);
}

TEST(Binning, EachPixelIsTheMeanOfItsClusterRoundedDown) {
    // Among them are an odd output width, a quad image with a column and a row left over (37 x 5),
    // an output larger than half (36 x 4 fills 18 x 2 of 30 x 8) and one without rows, which still
    // counts as success.
    const struct {
        int quadWidth, quadHeight, width, height;
    } cases[] = {{2, 2, 1, 1}, {70, 6, 35, 3}, {64, 8, 32, 4}, {37, 5, 18, 2}, {36, 4, 30, 8}, {32, 4, 16, 0}};
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.quadWidth << " x " << each.quadHeight);
        Image quad(each.quadWidth, each.quadHeight), out(each.width, each.height, 32, 2);
        EXPECT_EQ(bin(quad, out), 0);
        expectBinned(quad, out, 0, 0, std::min(each.width, each.quadWidth / 2),
                     std::min(each.height, each.quadHeight / 2));
    }
}

TEST(Binning, ARegionIsBinnedWithItsMargin) {
    // The region is halved, and the margin is in binned pixels. Inside: the columns start at 50 -
    // 2 = 48, the rows at 25 - 2 = 23, evened to 22. The size is 20 + 4 by 10 + 4, of which the
    // last two columns and rows aren't written, hence 70 and 34. At the far corner the 14 x 14
    // part is moved back to fit, to 200 - 14 = 186 and 100 - 14 = 86. A region 4 high or wide has
    // just those two and yields nothing.
    const struct {
        const char* name;
        VYNRECT region;
        int align;
        int left, top, right, bottom;
    } cases[] = {
        {"inside", {100, 50, 40, 20}, 2, 48, 22, 70, 34},
        {"from the corner", {0, 0, 20, 12}, 0, 0, 0, 8, 4},
        {"at the far corner", {380, 180, 20, 20}, 2, 186, 86, 198, 98},
        {"of odd size", {100, 50, 18, 14}, 0, 50, 24, 58, 30},
        {"beyond the image", {0xFFFFFFF0, 0xFFFFFFF0, 20, 20}, 0, 190, 90, 198, 98},
        {"too low", {100, 50, 40, 4}, 0, 0, 0, 0, 0},
        {"too narrow", {100, 50, 4, 40}, 0, 0, 0, 0, 0},
    };
    // A copy, because the region is passed by a pointer that isn't const. The start 0xFFFFFFF0
    // plus 20 would wrap to 4 in 32 bits, so that case also guards the check of the bounds.
    for (auto each : cases) {
        SCOPED_TRACE(each.name);
        Image quad(400, 200), out(200, 100, 32, 2);
        EXPECT_EQ(VYNFormatConverter::quad2binningWithROI(quad.data(), out.data(), quad.width, quad.height, quad.stride,
                                                          out.width, out.height, out.stride, &each.region, each.align),
                  0);
        expectBinned(quad, out, each.left, each.top, each.right, each.bottom);
    }
}

// ---- packed rows

// 10-bit pixels and their packed form.
struct PackedImage {
    // Four pixels take five bytes, and an incomplete group takes all five: 6 pixels need 10 bytes.
    // The random pixels are cut to ten bits before they are packed, so that both forms hold the
    // same values.
    PackedImage(int width, int height, unsigned seed = 1)
        : pixels(width, height, 0, seed), packed((width + 3) / 4 * 5, height, 9, seed + 1) {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) pixels.at(x, y) &= 0x3FF;
        VYNFormatConverter::swRaw16ToRaw10(pixels.bytes(), packed.data(), pixels.strideBytes(), packed.stride, width,
                                           height);
    }
    // The first four bytes have the upper eight bits of a pixel each, the fifth has the lower two
    // of all four, the first pixel's lowest. 0x2A7 as the second pixel is 0xA9 in byte 1 and 3 in
    // bits 2 and 3 of byte 4.
    uint16_t at(int x, int y) {
        const uint8_t* group = &packed.at(x / 4 * 5, y);
        return group[x % 4] << 2 | (group[4] >> x % 4 * 2 & 3);
    }
    Image pixels;
    PaddedImage<uint8_t> packed;
};

TEST(Binning, PackedRowsAreBinnedInWholeGroups) {
    const VYNRECT all{0, 0, 0, 0};
    // Only whole groups of four are written: 6 columns become 4. A region is halved and widened to
    // multiples of four, or of align where it is 8: {40, 24, 30, 10} covers columns 20 to 35 and
    // rows 12 to 17, which become 20 to 36 and 12 to 20, or 16 to 40 and 8 to 24. At the edge it
    // ends with the output.
    const struct {
        const char* name;
        int quadWidth, quadHeight, width, height;
        VYNRECT region;  // empty: the whole image
        int align;
        int left, top, right, bottom;
    } cases[] = {
        {"whole image", 64, 8, 32, 4, all, 0, 0, 0, 32, 4},
        {"no multiple of four", 12, 4, 6, 2, all, 0, 0, 0, 4, 2},
        {"larger than half", 16, 6, 16, 6, all, 0, 0, 0, 8, 3},
        {"a region", 160, 80, 80, 40, {40, 24, 30, 10}, 0, 20, 12, 36, 20},
        {"a region with its margin", 160, 80, 80, 40, {40, 24, 30, 10}, 8, 16, 8, 40, 24},
        {"a region at the edge", 160, 80, 80, 40, {150, 70, 100, 100}, 0, 72, 32, 80, 40},
        {"a region outside", 160, 80, 80, 40, {200, 0, 10, 10}, 0, 0, 0, 0, 0},
    };
    for (auto each : cases) {
        SCOPED_TRACE(each.name);
        PackedImage quad(each.quadWidth, each.quadHeight), out(each.width, each.height, 3);
        const auto before = out;
        const int status =
            each.region.width
                ? VYNFormatConverter::quad2binningRaw10WithROI(quad.packed.data(), out.packed.data(), each.quadWidth,
                                                               each.quadHeight, quad.packed.stride, each.width,
                                                               each.height, out.packed.stride, &each.region, each.align)
                : VYNFormatConverter::quad2binningRaw10(quad.packed.data(), out.packed.data(), each.quadWidth,
                                                        each.quadHeight, quad.packed.stride, each.width, each.height,
                                                        out.packed.stride);
        EXPECT_EQ(status, 0);
        for (int y = 0; y < each.height; ++y)
            for (int x = 0; x < each.width; ++x) {
                const bool inside = x >= each.left && x < each.right && y >= each.top && y < each.bottom;
                // before is const and at() isn't, hence the copy. The expected means come from the
                // unpacked pixels.
                ASSERT_EQ(out.at(x, y), inside ? binned(quad.pixels, x, y) : PackedImage(before).at(x, y))
                    << x << ", " << y;
            }
        EXPECT_TRUE(out.packed.changedOnlyWithin(out.packed.width, each.height));
    }
}

// ---- whole frames

TEST(Binning, AFrameIsBinnedIntoABufferOfItsOwn) {
    for (uint32_t format : {32u, 37u}) {
        SCOPED_TRACE(format);
        standin::alignment(32, 48, 1);
        AHardwareBuffer* buffer = nullptr;
        ASSERT_EQ(VYNMemTrace::HardwareBuff::allocate(64, 6, format, &buffer, 0x20003, "test", 1), 0);
        const BufferRef quad(buffer);
        {
            // The lock must be over before the frame is converted.
            const PlaneLock lock(buffer, kLockReadWrite);  // equal pixels but for the last row of clusters
            const VynBufferPlane& plane = lock.planes.planes[0];
            memset(plane.data, 0, 6 * plane.rowStride);
            // Rows 4 and 5 form the third row of clusters, so it alone differs in the result.
            memset(plane.data + 4 * plane.rowStride, 0x01, 2 * plane.rowStride);
        }
        VYNBufferInfo frame;
        frame.imageBuffer = buffer;
        const BufferRef half(static_cast<AHardwareBuffer*>(VYNFormatConverter::quad2binning(frame)));
        ASSERT_TRUE(half);
        const PlaneLock lock(half.get(), kLockRead);
        EXPECT_EQ(lock.planes.format, format);
        EXPECT_EQ(lock.planes.width, 32u);
        EXPECT_EQ(lock.planes.height, 3u);
        const VynBufferPlane& plane = lock.planes.planes[0];
        // A row of 32 pixels has 64 bytes, or 32 / 4 * 5 = 40 when packed.
        for (int i = 0; i < (format == 32 ? 64 : 40); ++i) {
            ASSERT_EQ(plane.data[plane.rowStride + i], 0) << i;
            // Packed bytes of 1 are the pixels 5, 4, 4, 4. The mean of 5, 4, 5, 4 is 18 / 4,
            // rounded down to 4: its upper bits are 1 again, its lower ones 0.
            const bool lowerBits = format == 37 && i % 5 == 4;  // lost in the mean
            ASSERT_EQ(plane.data[2 * plane.rowStride + i], lowerBits ? 0 : 1) << i;
        }
    }
}

TEST(Binning, AFrameThatCannotBeBinnedGivesNone) {
    for (uint32_t format : {17u, 32u}) {
        AHardwareBuffer* buffer = nullptr;
        ASSERT_EQ(VYNMemTrace::HardwareBuff::allocate(64, 8, format, &buffer, 0x20003, "test", 1), 0);
        const BufferRef quad(buffer);
        VYNBufferInfo frame;
        frame.imageBuffer = buffer;
        // The first lock, that of the frame, succeeds and the next one fails.
        if (format == 32) standin::failLocks(1, 1);
        EXPECT_EQ(VYNFormatConverter::quad2binning(frame), nullptr);
        // Only the frame's buffer is left and it isn't locked: a failure halfway releases the
        // half-sized buffer and the lock already taken.
        EXPECT_EQ(standin::liveBuffers(), 1u);
        EXPECT_EQ(standin::stateOf(buffer).locks, 0);
    }
    EXPECT_EQ(VYNFormatConverter::quad2binning(VYNBufferInfo{}), nullptr);
}

// ---- other arrangements of the same size, and resizing

TEST(Binning, QuadPixelsAreRearrangedToAMosaic) {
    // The two middle columns and the two middle rows of each 4 x 4 block change places: pixel (1,
    // 0) comes from (2, 0).
    const int order[] = {0, 2, 1, 3};
    for (int size : {4, 8, 14}) {
        SCOPED_TRACE(size);
        Image quad(size, size), out(size, size, 32, 2);
        auto remosaic = [&](Image& to) {
            return VYNFormatConverter::remosaic(quad.data(), to.data(), size, size, quad.stride, size, size, to.stride);
        };
        EXPECT_EQ(remosaic(out), 0);
        // Incomplete blocks at the right and at the bottom aren't touched: of 14 only 12.
        const int whole = size / 4 * 4;
        for (int y = 0; y < whole; ++y)
            for (int x = 0; x < whole; ++x)
                ASSERT_EQ(out.at(x, y), quad.at(x / 4 * 4 + order[x % 4], y / 4 * 4 + order[y % 4])) << x << ", " << y;
        EXPECT_TRUE(out.changedOnlyWithin(whole, whole));
        // In place, where a pixel must not be overwritten before it has been read. This spoils the
        // source and so comes last, with the separate output as the expected result.
        EXPECT_EQ(remosaic(quad), 0);
        for (int y = 0; y < whole; ++y)
            for (int x = 0; x < whole; ++x) ASSERT_EQ(quad.at(x, y), out.at(x, y)) << "in place: " << x << ", " << y;
    }
}

TEST(Binning, RawImagesAreResizedByWholeCells) {
    // Output positions are scaled to the input and rounded down to the start of a cell. In the
    // last case column 40 falls on 40 * 5 / 50 = 4, but a cell there would need a sixth column, so
    // the one at 2 is taken.
    const struct {
        int width, height, outWidth, outHeight;
        std::vector<int> columns, rows;  // first ones of the cells taken
    } cases[] = {{8, 8, 4, 4, {0, 4}, {0, 4}},
                 {4, 4, 8, 4, {0, 0, 2, 2}, {0, 2}},
                 {5, 3, 50, 7, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2}, {0, 0, 0}}};
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.outWidth << " x " << each.outHeight);
        Image in(each.width, each.height), out(each.outWidth, each.outHeight, 32, 2);
        EXPECT_EQ(VYNFormatConverter::resizeRaw(in.data(), out.data(), in.width, in.height, in.stride, out.width,
                                                out.height, out.stride),
                  0);
        // An odd last row or column has no whole cell and keeps its content. The remainders x % 2
        // and y % 2 keep each pixel at its place in the cell, and with it its colour.
        for (int y = 0; y < out.height / 2 * 2; ++y)
            for (int x = 0; x < out.width / 2 * 2; ++x)
                ASSERT_EQ(out.at(x, y), in.at(each.columns[x / 2] + x % 2, each.rows[y / 2] + y % 2)) << x << ", " << y;
        EXPECT_TRUE(out.changedOnlyWithin(out.width / 2 * 2, out.height / 2 * 2));
    }
}

TEST(Binning, BadArgumentsAreRefused) {
    Image quad(16, 16), out(16, 16, 32, 2);
    VYNRECT region{0, 0, 16, 16};
    // Each row spoils one argument. The strides are too short even for packed rows, where 16
    // pixels need 20 bytes and 8 need 10, so the same numbers serve every function.
    const struct Call {
        uint16_t *quad, *out;
        int width, height, stride, outWidth, outHeight, outStride;
    } cases[] = {
        {nullptr, out.data(), 16, 16, 48, 8, 8, 48},    {quad.data(), nullptr, 16, 16, 48, 8, 8, 48},
        {quad.data(), out.data(), 0, 16, 48, 8, 8, 48}, {quad.data(), out.data(), 16, -1, 48, 8, 8, 48},
        {quad.data(), out.data(), 16, 16, 0, 8, 8, 48}, {quad.data(), out.data(), 16, 16, 7, 8, 8, 48},
        {quad.data(), out.data(), 16, 16, 48, 8, 8, 4},
    };
    for (const Call& c : cases) {
        SCOPED_TRACE(&c - cases);
        using Converter = VYNFormatConverter;
        auto *quad8 = reinterpret_cast<uint8_t*>(c.quad), *out8 = reinterpret_cast<uint8_t*>(c.out);
        EXPECT_EQ(
            Converter::quad2binning(c.quad, c.out, c.width, c.height, c.stride, c.outWidth, c.outHeight, c.outStride),
            -1);
        EXPECT_EQ(Converter::quad2binningWithROI(c.quad, c.out, c.width, c.height, c.stride, c.outWidth, c.outHeight,
                                                 c.outStride, &region, 0),
                  -1);
        EXPECT_EQ(Converter::quad2binningRaw10(quad8, out8, c.width, c.height, c.stride, c.outWidth, c.outHeight,
                                               c.outStride),
                  -1);
        EXPECT_EQ(Converter::remosaic(c.quad, c.out, c.width, c.height, c.stride, c.outWidth, c.outHeight, c.outStride),
                  -1);
        EXPECT_EQ(
            Converter::resizeRaw(c.quad, c.out, c.width, c.height, c.stride, c.outWidth, c.outHeight, c.outStride), -1);
    }
    // The remaining arguments are valid, so the refusal is due to the absent region. The packed
    // variant counts its stride in bytes, hence 96 for 48.
    EXPECT_EQ(VYNFormatConverter::quad2binningWithROI(quad.data(), out.data(), 16, 16, 48, 8, 8, 48, nullptr, 0), -1);
    EXPECT_EQ(VYNFormatConverter::quad2binningRaw10WithROI(quad.bytes(), out.bytes(), 16, 16, 96, 8, 8, 96, nullptr, 0),
              -1);
    // The arguments are checked before the first write, so none of the refused calls has left a
    // trace in either image.
    EXPECT_TRUE(out.isUntouched());
    EXPECT_TRUE(quad.isUntouched());
}

}  // namespace
