// Cropped raw frames, the metadata that follows them, and resized parts of 16-bit images.

#include "image/PaddedImage.h"

#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <cmath>
#include <cstring>
#include <optional>

namespace {

constexpr uint32_t kNv21 = 17, kRaw16 = 32, kY16 = 0x20363159;

BufferRef allocate(uint32_t width, uint32_t height, uint32_t format) {
    AHardwareBuffer* buffer = nullptr;
    EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(width, height, format, &buffer, 0x20003, "test", 1), 0);
    return BufferRef(buffer);
}

// The row stride is in bytes, hence 2 * x for the column. The row offset is computed as size_t so
// that it cannot wrap at 32 bits.
uint16_t& sample(const VynBufferPlane& plane, uint32_t x, uint32_t y) {
    return *reinterpret_cast<uint16_t*>(plane.data + size_t{y} * plane.rowStride + 2 * x);
}

TEST(RawCrop, FramesAreCutAroundTheirCentreOrToARectangle) {
    // Without a rectangle, the scaled sizes are cut to integers and rounded up to a multiple of 4,
    // and the start is rounded down to an even number. For 102 x 106 at 0.5, 51 and 53 become 52
    // and 56, and both starts go from 25 to 24. A given rectangle is taken as it is, odd start
    // included, and the ratio does not matter.
    const struct {
        uint32_t format, width, height;
        float ratio;
        std::optional<VYNRECT> rect;
        VYNRECT cut;
    } cases[] = {
        {kRaw16, 4000, 3000, 0.5f, {}, {1000, 750, 2000, 1500}},
        {kRaw16, 4000, 3000, 0.3f, {}, {1400, 1050, 1200, 900}},
        {kY16, 4001, 3001, 0.5f, {}, {1000, 750, 2000, 1500}},
        {kRaw16, 102, 106, 0.5f, {}, {24, 24, 52, 56}},  // an odd start would turn the colours
        {kRaw16, 100, 50, 0, VYNRECT{93, 45, 7, 5}, {93, 45, 7, 5}},
        {kRaw16, 100, 50, 1, {}, {0, 0, 100, 52}},
    };
    for (auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.width << " x " << each.height << ", " << each.ratio);
        standin::alignment(each.format, 48, 1);
        const BufferRef src = allocate(each.width, each.height, each.format);
        {
            // The inner block ends this lock before the crop begins.
            const PlaneLock lock(src.get(), kLockReadWrite);
            // Neighbours differ in both directions, so a shift by one row or column shows. The
            // values wrap at 16 bits, which is why the comparison at the end casts its sum.
            for (uint32_t y = 0; y < each.height; ++y)
                for (uint32_t x = 0; x < each.width; ++x) sample(lock.planes.planes[0], x, y) = x * 7 + y * 4099;
        }
        // Starts as something other than null, so that a null found afterwards must have been
        // written by the call.
        void* made = &made;
        CropedInfo info;
        // A copy, because the cases are const and the call takes a pointer to a rectangle it could
        // change.
        VYNRECT rect = each.rect.value_or(VYNRECT{});
        const int status =
            VYNFormatConverter::cropRaw(src.get(), each.ratio, &made, &info, each.rect ? &rect : nullptr);
        // At ratio 1 the height of 50 becomes 52, more than the image has, and the crop is
        // refused.
        if (each.cut.height > each.height) {  // rounded up beyond the image
            EXPECT_EQ(status, -1);
            EXPECT_EQ(made, nullptr);
            continue;
        }
        ASSERT_EQ(status, 0);
        const BufferRef dst(static_cast<AHardwareBuffer*>(made));
        const VYNRECT& cut = each.cut;
        // The info is compared as seven 32-bit integers in a row: the flag, the source size, then
        // left, top, width and height of the cut. A change to the layout of CropedInfo has to be
        // followed here.
        const int32_t expected[] = {1,
                                    int32_t(each.width),
                                    int32_t(each.height),
                                    int32_t(cut.left),
                                    int32_t(cut.top),
                                    int32_t(cut.width),
                                    int32_t(cut.height)};
        EXPECT_EQ(memcmp(&info, expected, sizeof(expected)), 0);
        const PlaneLock lock(dst.get(), kLockRead);
        ASSERT_EQ(lock.planes.format, each.format);
        ASSERT_EQ(lock.planes.width, cut.width);
        ASSERT_EQ(lock.planes.height, cut.height);
        for (uint32_t y = 0; y < cut.height; ++y)
            for (uint32_t x = 0; x < cut.width; ++x)
                ASSERT_EQ(sample(lock.planes.planes[0], x, y), uint16_t((x + cut.left) * 7 + (y + cut.top) * 4099));
    }
}

TEST(RawCrop, WhatCannotBeCutGivesNoBuffer) {
    // NAN fails every comparison, so a check written as "too small or too large" would let it
    // through. In the last case 0xFFFFFFFC + 8 wraps to 4 in 32 bits and would seem to lie inside
    // the 64 columns.
    const struct {
        const char* name;
        uint32_t format;
        float ratio;
        std::optional<VYNRECT> rect;
    } cases[] = {
        {"format", kNv21, 0.5f, {}},
        {"nothing", kRaw16, 0, {}},
        {"no number", kRaw16, NAN, {}},
        {"larger", kRaw16, 2, {}},
        {"small", kRaw16, 0, VYNRECT{0, 0, 3, 16}},
        {"outside", kRaw16, 0, VYNRECT{60, 0, 8, 8}},
        {"far outside", kRaw16, 0, VYNRECT{0xFFFFFFFC, 0, 8, 8}},
    };
    // A refusal has three signs: the status, a buffer pointer set to null and a cleared flag in
    // the info.
    auto refuses = [](AHardwareBuffer* src, float ratio, VYNRECT* rect) {
        void* made = &made;
        CropedInfo info;
        return VYNFormatConverter::cropRaw(src, ratio, &made, &info, rect) == -1 && !made && info.croped == 0;
    };
    for (auto each : cases) {
        SCOPED_TRACE(each.name);
        const BufferRef src = allocate(64, 32, each.format);
        EXPECT_TRUE(refuses(src.get(), each.ratio, each.rect ? &*each.rect : nullptr));
    }
    EXPECT_TRUE(refuses(nullptr, 0.5f, nullptr));
    const BufferRef src = allocate(64, 32, kRaw16);
    standin::failAllocations(0, 1);
    EXPECT_TRUE(refuses(src.get(), 0.5f, nullptr));
    standin::failLocks(1, 1);
    EXPECT_TRUE(refuses(src.get(), 0.5f, nullptr));
    // Just src may be alive after the failures, and it must be unlocked again: a destination made
    // before the failing lock has to be released.
    EXPECT_EQ(standin::liveBuffers(), 1u);
    EXPECT_EQ(standin::stateOf(src.get()).locks, 0);
}

// ---- metadata

enum Tag : uint32_t { Count = 0x80000000, Orientation, Left, Top, Width, Height, Gender, SpaceWidth, SpaceHeight };
// In the order of the enum, because the constructor numbers the tags by adding the index to Count.
const char* const tagNames[] = {
    "com.kelmar.faceInfoNum",    "com.kelmar.faceInfoOrientation",      "com.kelmar.faceInfoRoiLeft",
    "com.kelmar.faceInfoRoiTop", "com.kelmar.faceInfoRoiWidth",         "com.kelmar.faceInfoRoiHeight",
    "com.kelmar.faceInfoGender", "com.kelmar.faceInfoDienmensionWidth", "com.kelmar.faceInfoDienmensionHeight"};

// Gives each test a metadata block with a flat lens shading map and a face coordinate space of
// 4000 x 3000. The faces are left to the tests, so a test that sets none runs without a face
// count.
class MetadataCrop : public testing::Test {
protected:
    using Values = std::vector<int32_t>;

    MetadataCrop() {
        for (uint32_t i = 0; i < std::size(tagNames); ++i) {
            tags[tagNames[i]] = Count + i;
            // The type has to be known before a value is stored under the tag, so this comes
            // before the calls of set.
            standin::tagTypes({{Count + i, TYPE_INT32}});
        }
        // The data area has to hold the shading map, 17 * 17 * 4 floats or 4624 bytes, besides the
        // face arrays.
        camera_metadata* const made = allocate_camera_metadata(16, 8192);
        const std::vector<float> shading(17 * 17 * 4, 1);
        add_camera_metadata_entry(made, ANDROID_STATISTICS_LENS_SHADING_MAP, shading.data(), shading.size());
        // The block keeps a copy, so the original can be freed at once.
        block.reset(VYNMetadata::copyMetadata(made));
        free_camera_metadata(made);
        set(SpaceWidth, {4000});
        set(SpaceHeight, {3000});
    }

    void set(Tag tag, const Values& values) {
        // ASSERT_EQ needs a function that returns void, and a failure leaves this function but not
        // the test that called it.
        ASSERT_EQ(VYNMetadata::setMetadata(block.get(), tag, values.data(), int(values.size())), 0);
    }
    // A tag that is not there leaves the null pointer and the zero count, which make an empty
    // vector.
    Values get(Tag tag) {
        void* data = nullptr;
        size_t count = 0;
        VYNMetadata::getMetadata(block.get(), tag, &data, &count);
        const auto* values = static_cast<int32_t*>(data);
        return Values(values, values + count);
    }
    void setFaces() {  // inside, outside, outside, over the corner
        set(Count, {4});
        set(Left, {1500, 100, 3900, 900});
        set(Top, {1000, 100, 100, 700});
        set(Width, {400, 200, 50, 2500});
        set(Height, {300, 200, 50, 100});
        set(Gender, {1, 2, 3, 4});
    }

    VYNVendorTagMap tags;
    MetaRef block;
};

// At 0.5 the crop covers the columns 1000 to 3000 and the rows 750 to 2250. The first face moves
// from (1500, 1000) to (500, 250). The last begins at (900, 700), left of and above the crop, so
// its position becomes (0, 0). Its width of 2500 is limited to the 2000 of the crop, while its
// height stays 100 although 50 of its rows lie above.
TEST_F(MetadataCrop, FacesMoveWithTheCropOrLeaveIt) {
    setFaces();
    EXPECT_EQ(VYNFormatConverter::cropMetadata(block.get(), tags, 0.5f), 0);
    EXPECT_EQ(get(Count), Values{2});
    EXPECT_EQ(get(Left), (Values{500, 0}));
    EXPECT_EQ(get(Top), (Values{250, 0}));
    EXPECT_EQ(get(Width), (Values{400, 2000}));
    EXPECT_EQ(get(Height), (Values{300, 100}));
    EXPECT_EQ(get(Gender), (Values{1, 4}));
    EXPECT_EQ(get(Orientation), Values{}) << "was not there";
    EXPECT_EQ(get(SpaceWidth), Values{2000});
    EXPECT_EQ(get(SpaceHeight), Values{1500});
}

TEST_F(MetadataCrop, FacesWithoutCompleteRectanglesStay) {
    setFaces();
    const Values top = get(Top);
    // Five is one more than the arrays hold, and the largest int would overflow when multiplied by
    // the size of an entry. In all four cases the call still succeeds and leaves the coordinate
    // space as it was.
    for (const Values& count : {Values{5}, Values{0x7FFFFFFF}, Values{0}, Values{-1}}) {
        set(Count, count);
        EXPECT_EQ(VYNFormatConverter::cropMetadata(block.get(), tags, 0.5f), 0);
        EXPECT_EQ(get(Count), count);
        EXPECT_EQ(get(Top), top);
        EXPECT_EQ(get(SpaceWidth), Values{4000});
    }
    EXPECT_EQ(VYNFormatConverter::cropMetadata(nullptr, tags, 0.5f), 0);
}

TEST_F(MetadataCrop, NoFaceMayBeLeft) {
    set(Count, {2});
    // Both faces end at 4 or before, far from the crop, which starts at (1000, 750). The count is
    // then stored as 0 and the arrays are empty.
    for (Tag tag : {Left, Top, Width, Height}) set(tag, {1, 2});
    EXPECT_EQ(VYNFormatConverter::cropMetadata(block.get(), tags, 0.5f), 0);
    EXPECT_EQ(get(Count), Values{0});
    EXPECT_EQ(get(Left), Values{});
}

TEST_F(MetadataCrop, LensShadingIsInterpolatedToTheCrop) {
    // Interpolating between the points of a linear function gives the function again, so the
    // expected gains need no interpolation of their own. x and y run from 0 to 1 across the image.
    auto gains = [](float x, float y, int channel) { return 1 + channel + 3 * x + 5 * y; };  // straight: exact again
    std::vector<float> map;
    for (int y = 0; y < 17; ++y)
        for (int x = 0; x < 17; ++x)
            for (int c = 0; c < 4; ++c) map.push_back(gains(x / 16.0f, y / 16.0f, c));
    // Stores the first count values afresh each time, since a crop replaces the map in the block,
    // and returns what the crop made of them.
    auto cropped = [&](size_t count, float ratio) {
        EXPECT_EQ(VYNMetadata::setMetadata(block.get(), ANDROID_STATISTICS_LENS_SHADING_MAP, map.data(), int(count)),
                  0);
        EXPECT_EQ(VYNFormatConverter::cropMetadata(block.get(), tags, ratio), 0);
        void* data = nullptr;
        size_t found = 0;
        VYNMetadata::getMetadata(block.get(), ANDROID_STATISTICS_LENS_SHADING_MAP, &data, &found);
        const auto* values = static_cast<float*>(data);
        return std::vector<float>(values, values + found);
    };
    for (float ratio : {0.5f, 0.3f, 1.0f}) {
        SCOPED_TRACE(ratio);
        const std::vector<float> out = cropped(map.size(), ratio);
        ASSERT_EQ(out.size(), map.size());
        // Where point k of the new grid lies in the old image: at 0.5 the points 0 and 16 lie at
        // 0.25 and 0.75. The first gain of channel 0 is then 1 + 3 * 0.25 + 5 * 0.25 = 3.
        auto old = [&](int k) { return (1 - ratio) / 2 + k * ratio / 16; };
        for (int y = 0; y < 17; ++y)
            for (int x = 0; x < 17; ++x)
                for (int c = 0; c < 4; ++c)
                    ASSERT_NEAR(out[(y * 17 + x) * 4 + c], gains(old(x), old(y), c), 1e-5) << x << ", " << y;
    }
    // 13 rows instead of 17 are not the expected 1156 values, so the map has to come back
    // unchanged.
    const std::vector<float> part(map.begin(), map.begin() + 13 * 17 * 4);
    EXPECT_EQ(cropped(part.size(), 0.5f), part) << "another grid";
}

// ---- parts of 16-bit images

VynBufferPlanes viewOf(PaddedImage<>& image, uint32_t format) {
    // The view points into the samples of the image, which therefore has to outlive it. Strides
    // are given in bytes.
    VynBufferPlanes view;
    view.format = format;
    view.width = image.width;
    view.height = image.height;
    view.planeCount = 1;
    view.planes[0].data = image.bytes();
    view.planes[0].pixelStride = 2;
    view.planes[0].rowStride = image.strideBytes();
    return view;
}

TEST(SixteenBitCrop, ARegionOfTheSameSizeIsCopied) {
    PaddedImage<> in(21, 12), out(9, 7, 32, 2);
    VynBufferPlanes src = viewOf(in, kY16), dst = viewOf(out, kY16);
    // Touches the last column and row of the source: 12 + 9 = 21 and 5 + 7 = 12.
    VYNRECT rect{12, 5, 9, 7};
    ASSERT_EQ(VYNFormatConverter::cropY16(src, dst, &rect), 0);
    for (int y = 0; y < 7; ++y)
        for (int x = 0; x < 9; ++x) ASSERT_EQ(out.at(x, y), in.at(x + 12, y + 5));
    EXPECT_TRUE(out.changedOnlyWithin(9, 7));
}

TEST(SixteenBitCrop, OtherSizesAreInterpolated) {
    const int sizes[][4] = {{16, 11, 1, 2}, {16, 11, 5, 6}, {16, 11, 13, 14}, {16, 11, 64, 65}, {78, 14, 39, 7}};
    for (const auto& [width, height, outWidth, outHeight] : sizes) {
        SCOPED_TRACE(outWidth);
        PaddedImage<> in(width, height), out(outWidth, outHeight, 32, 2);
        VynBufferPlanes src = viewOf(in, kRaw16), dst = viewOf(out, kRaw16);
        ASSERT_EQ(VYNFormatConverter::cropY16(src, dst, nullptr), 0);
        // Finds the two source samples around an output and returns the weight of the first, in
        // parts of 32768. From 16 to 64 columns, output 0 lies at 0.5 * 0.25 - 0.5 = -0.375: both
        // samples are clamped to column 0, and the weight no longer matters. From 78 to 39 each
        // position ends in .5, and both weights are 16384.
        auto tap = [](int at, int srcSize, int dstSize, int& first, int& second) {
            const float position = (at + 0.5f) * (float(srcSize) / float(dstSize)) - 0.5f, line = std::floor(position);
            first = std::max(int(line), 0);
            second = std::min(int(line) + 1, srcSize - 1);
            return uint64_t((line + 1 - position) * 32768);
        };
        for (int y = 0; y < out.height; ++y)
            for (int x = 0; x < out.width; ++x) {
                int x0, x1, y0, y1;
                const uint64_t wx = tap(x, in.width, out.width, x0, x1), wy = tap(y, in.height, out.height, y0, y1);
                // Adding 16384 rounds to the nearest value. Rounding happens after the rows and
                // again after the columns, so blending in the other order could differ by one.
                auto mix = [](uint64_t a, uint64_t b, uint64_t w) { return (a * w + b * (32768 - w) + 16384) >> 15; };
                ASSERT_EQ(out.at(x, y),
                          mix(mix(in.at(x0, y0), in.at(x1, y0), wx), mix(in.at(x0, y1), in.at(x1, y1), wx), wy))
                    << x << ", " << y;
            }
        EXPECT_TRUE(out.changedOnlyWithin(out.width, out.height));
    }
}

TEST(SixteenBitCrop, OtherFormatsAndRegionsAreRefused) {
    PaddedImage<> in(16, 16), out(8, 8, 32, 2);
    VynBufferPlanes src = viewOf(in, kY16), dst = viewOf(out, kY16);
    // 9 + 8 passes the 16 columns, 0xFFFFFFFE + 8 wraps to 6 in 32 bits, and the last rectangle
    // has no width.
    for (VYNRECT rect : {VYNRECT{9, 0, 8, 8}, VYNRECT{0, 0xFFFFFFFE, 8, 8}, VYNRECT{0, 0, 0, 8}})
        EXPECT_EQ(VYNFormatConverter::cropY16(src, dst, &rect), -1);
    src.format = kNv21;
    EXPECT_EQ(VYNFormatConverter::cropY16(src, dst, nullptr), -1);
    src.format = kY16;
    dst.format = kNv21;
    EXPECT_EQ(VYNFormatConverter::cropY16(src, dst, nullptr), -1);
    EXPECT_TRUE(out.isUntouched());
    dst.format = kY16;
    // An empty destination is no error, as there is nothing to fill.
    dst.height = 0;
    EXPECT_EQ(VYNFormatConverter::cropY16(src, dst, nullptr), 0);
}

}  // namespace
