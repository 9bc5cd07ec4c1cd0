// YUV images scaled and bitmaps encoded through the companion libraries; crops of RGB bitmaps.

#include "image/PaddedImage.h"

#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <png.h>

#include <array>

namespace {

// The tests paint an Image of one of these formats, scale it into a second one and compare each
// pixel with the value its place in the source predicts. Image hides the layouts behind 8-bit Y,
// Cb and Cr, so one painter and one expectation serve them all. A Phone has to exist before the
// first scaling, because it supplies the companion libraries that do the work. Later tests check
// refused formats, crops at the border, failing allocations, and bitmaps written as PNG or cropped
// as RGB.
constexpr uint32_t kNv21 = 17, kNv12 = 35, kP010 = 54, kVendorP010 = 0x7FA30C0A, kYv12 = 0x32315659, kRaw16 = 32;

// Maps both device paths to the libraries of the build. A test that wants to begin without them
// declares the base standin::Phone instead.
struct Phone : standin::Phone {
    Phone() {
        library("/odm/lib64/libquillyuv.so", COMPANIONS_DIR "/libquillyuv.so");
        library("/odm/lib64/libquillpng.so", COMPANIONS_DIR "/libquillpng.so");
    }
};

// A locked hardware buffer. Values of samples are those of 8 bits, whatever the format.
class Image {
public:
    Image(uint32_t format, int width, int height)
        : mBuffer(allocate(format, width, height)), mLock(mBuffer.get(), 0x33) {}

    VynBufferPlanes& planes() { return mLock.planes; }
    uint32_t format() const { return mLock.planes.format; }
    int width() const { return mLock.planes.width; }
    int height() const { return mLock.planes.height; }

    // Luma, Cb and Cr at a pixel.
    std::array<int, 3> at(int x, int y) {
        // A 10-bit sample fills two bytes with its value in the upper bits, low byte first. The
        // second byte is therefore the 8-bit value: 200 is stored as 0x00, 0xC8.
        std::array<int, 3> colour;
        for (int channel = 0; channel < 3; ++channel)
            colour[channel] = isTenBit() ? sample(x, y, channel)[1] : *sample(x, y, channel);
        return colour;
    }
    // The four pixels of a 2 x 2 block share one Cb and one Cr, so the last one written decides.
    // Callers pass the same chroma for all four.
    void set(int x, int y, std::array<int, 3> colour) {
        for (int channel = 0; channel < 3; ++channel) {
            uint8_t* bytes = sample(x, y, channel);
            // The low byte is cleared and the pointer moved on, so that the value lands in the
            // byte that at() reads.
            if (isTenBit()) *bytes++ = 0;
            *bytes = colour[channel];
        }
    }

private:
    // Static, because it runs in the initialiser list before the members exist. Only an EXPECT is
    // possible here, as a fatal assertion cannot leave a function that returns a value.
    static AHardwareBuffer* allocate(uint32_t format, int width, int height) {
        AHardwareBuffer* buffer = nullptr;
        EXPECT_EQ(camVynBufferAllocate(width, height, format, &buffer, 0x33, nullptr), 0);
        return buffer;
    }
    bool isTenBit() const { return format() == kP010 || format() == kVendorP010; }
    // Gives the address of a sample's first byte. Chroma coordinates are halved, and the row
    // offset is multiplied as size_t so that high images do not overflow an int.
    uint8_t* sample(int x, int y, int channel) {
        const VynBufferPlane* planes = mLock.planes.planes;
        const int bytes = isTenBit() ? 2 : 1;
        if (channel == 0) return planes[0].data + size_t(y) * planes[0].rowStride + x * bytes;
        // Here each chroma channel has a plane and a stride of its own, with one byte for two
        // columns.
        if (format() == kYv12) return planes[channel].data + size_t(y / 2) * planes[channel].rowStride + x / 2;
        // NV21 puts Cr first, the other paired formats Cb. For NV21, channel 1 gives true == true,
        // place 1; for NV12 it gives false == true, place 0.
        const int place = (format() == kNv21) == (channel == 1);  // of the sample in its pair
        // For x = 5 the pair begins at 4, so Cr of NV12 lies at byte 5 and Cr of P010 at byte 10.
        return planes[1].data + size_t(y / 2) * planes[1].rowStride + ((x & ~1) + place) * bytes;
    }

    // Must stay above mLock: members are built in this order and destroyed in reverse, so the lock
    // is taken on an existing buffer and goes before the reference does.
    BufferRef mBuffer;
    PlaneLock mLock;
};

// Brighter to the right, bluer to the right, redder downwards: whatever is scaled shows where it came from.
void paint(Image& image) {
    // Chroma uses the even coordinate, so all pixels of a block write the same value. At 100 x 80
    // the largest values are 99, 138 and 138, which fit a byte.
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) image.set(x, y, {x, 40 + (x & ~1), 60 + (y & ~1)});
}

// Works out what paint() must have put at the place each result pixel came from. The tolerances
// leave room for both ways of sampling and for rounding. A failed assertion leaves only this
// helper, not the test that called it.
void expectScaled(Image& out, const VYNRECT& from) {
    // Takes a position in the result to one in the source. The double argument keeps the division
    // from being cut to whole columns.
    auto column = [&](double x) { return from.left + x * from.width / out.width(); };
    auto row = [&](double y) { return from.top + y * from.height / out.height(); };
    for (int y = 0; y < out.height(); ++y)
        for (int x = 0; x < out.width(); ++x) {
            const auto [luma, cb, cr] = out.at(x, y);
            // Pixels are compared at their centres. From 100 columns to 50, pixel 10 has its
            // centre at 10.5, which is 21 in the source; less 0.5 that is 20.5, the mean of lumas
            // 20 and 21.
            ASSERT_NEAR(luma, column(x + 0.5) - 0.5, 2) << x << ", " << y;
            // A chroma sample has its centre between its two columns, hence the 1 added before and
            // taken off after scaling. Halving 100 columns, pixel 10 expects 40 + 22 - 1 = 61,
            // between the source pairs 60 and 62.
            ASSERT_NEAR(cb, 40 + column((x & ~1) + 1) - 1, 3) << x << ", " << y;
            ASSERT_NEAR(cr, 60 + row((y & ~1) + 1) - 1, 3) << x << ", " << y;
        }
}

TEST(Scaling, KeepsWhatIsInThePicture) {
    const Phone phone;
    // Images of 10 bits may also become images of 8 bits; those of 8 bits keep their format.
    const std::pair<uint32_t, uint32_t> formats[] = {{kNv21, kNv21},      {kNv12, kNv12},       {kYv12, kYv12},
                                                     {kP010, kP010},      {kP010, kVendorP010}, {kP010, kNv21},
                                                     {kVendorP010, kNv12}};
    // One size shrinks by less than half, one by half or more, and one enlarges.
    const std::pair<int, int> sizes[] = {{64, 48}, {50, 30}, {130, 110}};
    for (const auto& [from, to] : formats)
        for (const auto& [width, height] : sizes)
            for (bool bilinear : {false, true}) {
                SCOPED_TRACE(testing::Message() << from << " to " << to << ", " << width << " x " << height);
                Image in(from, 100, 80), out(to, width, height);
                paint(in);
                ASSERT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, bilinear), 0);
                expectScaled(out, {0, 0, 100, 80});
            }
}

// 255 is the largest value of a byte, so a mean rounded one too high would wrap round to 0. The
// comparison is therefore exact.
TEST(Scaling, WhiteStaysWhite) {
    const Phone phone;
    // From 300 x 240 these are exactly half, just under half, a third, and about a fifteenth, so
    // that different amounts of shrinking are covered.
    for (const uint32_t format : {kNv21, kYv12, kP010})
        for (const auto& [width, height] : {std::pair{150, 120}, {148, 118}, {100, 80}, {20, 14}}) {
            SCOPED_TRACE(testing::Message() << format << ", " << width << " x " << height);
            Image in(format, 300, 240), out(format, width, height);
            for (int y = 0; y < in.height(); ++y)
                for (int x = 0; x < in.width(); ++x) in.set(x, y, {255, 128, 128});
            ASSERT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, false), 0);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) ASSERT_EQ(out.at(x, y), (std::array{255, 128, 128})) << x << ", " << y;
        }
}

// Also where it stands for very many.
TEST(Scaling, EachPixelOfASmallPictureIsTheMeanOfItsOwn) {
    const Phone phone;
    // At 48 x 2 a pixel covers 2 or 3 columns of 600 rows. Even 1200 samples of at least 219 add
    // up to 262,800, far more than 16 bits hold.
    for (const auto& [width, height] : {std::pair{36, 70}, {20, 8}, {48, 2}}) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        Image in(kNv21, 100, 1200), out(kNv21, width, height);
        // Values lie between 219 and 255 and change from pixel to pixel, so a block that is off by
        // a row or column gives another sum.
        const auto sample = [](int x, int y) { return 255 - (x * x + 3 * x * y) % 37; };
        for (int y = 0; y < in.height(); ++y)
            for (int x = 0; x < in.width(); ++x) in.set(x, y, {sample(x, y), 128, 128});
        ASSERT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, false), 0);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                int sum = 0, count = 0;
                // Both borders are rounded down, so blocks meet without a gap or an overlap. From
                // 100 columns to 36, pixel 0 takes columns 0 and 1, and pixel 1 takes columns 2 to
                // 4.
                for (int row = y * in.height() / height; row < (y + 1) * in.height() / height; ++row)
                    for (int column = x * in.width() / width; column < (x + 1) * in.width() / width; ++column, ++count)
                        sum += sample(column, row);
                // Adding half the count rounds to the nearest: 254 and 255 give (509 + 1) / 2 =
                // 255.
                ASSERT_EQ(out.at(x, y)[0], (sum + count / 2) / count) << x << ", " << y;
            }
    }
}

// As photos of a whole conversation are.
TEST(Scaling, VeryHighPicturesKeepTheirPlaces) {
    const Phone phone;
    // 40,000 rows are more than a signed 16-bit number counts and 70,000 more than an unsigned
    // one, so positions kept too narrow would land on wrong rows.
    for (const uint32_t format : {kNv21, kYv12, kP010})
        for (const auto& [height, wanted] : {std::pair{40'000, 50'000}, {40'000, 30'000}, {70'000, 2'000}}) {
            SCOPED_TRACE(testing::Message() << format << ", " << height << " to " << wanted);
            Image in(format, 8, height), out(format, 10, wanted);
            // Bands of 400 rows share one value. The largest is 69,999 / 400 = 174, and since 400
            // is even, both rows of a chroma pair agree.
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < in.width(); ++x) in.set(x, y, {y / 400, 128, y / 400});
            ASSERT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, false), 0);
            for (int y = 0; y < wanted; ++y) {
                // From 40,000 rows to 50,000, row 25,000 comes from row 20,000 and expects 50.
                // Near the edge of a band the neighbouring value is allowed too.
                const int expected = static_cast<int>(int64_t{y} * height / wanted / 400);
                ASSERT_NEAR(out.at(5, y)[0], expected, 1) << y;
                ASSERT_NEAR(out.at(5, y)[2], expected, 1) << y;
            }
        }
}

TEST(Scaling, ACropStaysInsideTheImage) {
    const Phone phone;
    // `crop` is what the caller asks for, `used` the part that the result must show. In the last
    // case only 100 - 60 columns and 80 - 40 rows are left of a size beyond the range of a signed
    // int.
    const struct {
        VYNRECT crop, used;
    } cases[] = {
        {{20, 10, 40, 30}, {20, 10, 40, 30}},
        {{21, 11, 40, 30}, {21, 11, 40, 30}},
        {{61, 50, 39, 30}, {61, 50, 38, 30}},  // the pair of the last column lies behind the row
        {{60, 40, 4000000000, 4000000000}, {60, 40, 40, 40}},
    };
    for (uint32_t format : {kNv21, kP010, kYv12})
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << format << ", case " << &c - cases);
            Image in(format, 100, 80), out(format, 24, 20);
            paint(in);
            VYNRECT crop = c.crop;
            ASSERT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), &crop, false), 0);
            expectScaled(out, c.used);
            // The first begins one column behind the last, the second one row below the last, and
            // the third has no width. Nothing is left to scale, so they are refused instead of
            // being cut.
            for (VYNRECT outside : {VYNRECT{100, 0, 10, 10}, {0, 80, 10, 10}, {5, 5, 0, 10}})
                EXPECT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), &outside, false), -1);
        }
}

TEST(Scaling, OtherFormatsAreRefused) {
    const Phone phone;
    // Raw images are not scaled at all, 8 bits do not become 10, and planar chroma neither turns
    // into pairs nor comes from them.
    const std::pair<uint32_t, uint32_t> formats[] = {{kRaw16, kRaw16}, {kNv21, kP010}, {kYv12, kNv21}, {kP010, kYv12}};
    for (const auto& [from, to] : formats) {
        Image in(from, 32, 32), out(to, 16, 16);
        EXPECT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, false), -1) << from << " to " << to;
    }
}

TEST(Scaling, AFailureLeavesNoBufferBehind) {
    const Phone phone;
    // Going from 10 bits to 8 needs a buffer in between, which gives the call something to lose
    // when it fails halfway.
    Image in(kP010, 32, 32), out(kNv21, 16, 16);
    // Counted after both images exist, so only what scale() itself allocates can change the
    // number.
    const size_t buffers = standin::liveBuffers();
    standin::failAllocations(0, 1);
    EXPECT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, false), -1);
    standin::failLocks(0, 1);
    EXPECT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, false), -1);
    // The injected failures are used up by now, so the same call succeeds and must return its
    // buffer as well.
    EXPECT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, false), 0);
    EXPECT_EQ(standin::liveBuffers(), buffers);
}

TEST(Scaling, AMissingLibraryIsTriedAgain) {
    const standin::Phone phone;
    Image in(kNv21, 32, 32), out(kNv21, 16, 16);
    VYNBuffer png;
    buffer_info_t bitmap;
    EXPECT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, false), -1);
    EXPECT_EQ(VYNFormatConverter::rgba2png(bitmap, 6, COLOR_TYPE_RGBA, &png), -1);
    // A failed load must leave no handle, or the next call would take the library for loaded and
    // not look for it again.
    EXPECT_EQ(gYuvWrapperOps.handle, nullptr);
    phone.library("/odm/lib64/libquillyuv.so", COMPANIONS_DIR "/libquillyuv.so");
    EXPECT_EQ(VYNFormatConverter::scale(in.planes(), out.planes(), nullptr, false), 0);

    // This file can be opened but lacks the PNG function. The handle must be dropped in that case
    // too.
    phone.library("/odm/lib64/libquillpng.so", COMPANIONS_DIR "/libquillyuv.so");  // without the entry
    EXPECT_EQ(VYNFormatConverter::rgba2png(bitmap, 6, COLOR_TYPE_RGBA, &png), -1);
    EXPECT_EQ(gPngWrapperOps.handle, nullptr);
}

// ---- PNG

// The decoded pixels as RGBA. The test program is not linked with the decoder.
std::vector<uint8_t> decoded(const VYNBuffer& png) {
    void* const library = dlopen("libpng16.so.16", RTLD_NOW);
    // decltype does not evaluate its operand, so the signature comes from png.h without a
    // reference that the linker would have to resolve.
    auto* begin = reinterpret_cast<decltype(&png_image_begin_read_from_memory)>(
        dlsym(library, "png_image_begin_read_from_memory"));
    auto* finish = reinterpret_cast<decltype(&png_image_finish_read)>(dlsym(library, "png_image_finish_read"));
    png_image image{};
    // libpng refuses to read into a structure whose version is not set.
    image.version = PNG_IMAGE_VERSION;
    if (!begin(&image, png.data.data(), png.data.size())) return {};
    // Set between the two calls: the first fills in the size and the file's own format, the second
    // converts to the one found here. PNG_IMAGE_SIZE depends on it too, 31 x 9 pixels making 1116
    // bytes.
    image.format = PNG_FORMAT_RGBA;
    std::vector<uint8_t> pixels(PNG_IMAGE_SIZE(image));
    // A failure gives an empty vector, which the caller notices by its size.
    return finish(&image, nullptr, pixels.data(), 0, nullptr) ? pixels : std::vector<uint8_t>();
}

TEST(Png, HoldsTheBitmapsPixels) {
    const Phone phone;
    PaddedImage<uint8_t> rows(4 * 31, 9);
    buffer_info_t bitmap;
    bitmap.data = rows.data();
    bitmap.width = 31;
    bitmap.height = 9;
    bitmap.stride = rows.stride;
    for (ColorType type : {COLOR_TYPE_RGBA, COLOR_TYPE_RGB, COLOR_TYPE_GRAY}) {
        VYNBuffer png;
        ASSERT_EQ(VYNFormatConverter::rgba2png(bitmap, 9, type, &png), 0);
        EXPECT_EQ(png.size, int64_t(png.data.size()));
        const auto pixels = decoded(png);
        ASSERT_EQ(pixels.size(), 4u * 31 * 9);
        for (int i = 0; i < 31 * 9; ++i) {
            const uint8_t *from = &rows.at(i % 31 * 4, i / 31), *to = &pixels[4 * i];
            // The weights add up to 256, so white stays (256 * 255 + 128) / 256 = 255. Pure red
            // gives 19,763 / 256 = 77.
            const int grey = (77 * from[0] + 150 * from[1] + 29 * from[2] + 128) / 256;
            for (int c = 0; c < 3; ++c) ASSERT_EQ(to[c], type == COLOR_TYPE_GRAY ? grey : from[c]);
            // Only RGBA carries transparency; the decoder fills in 255 for the other types.
            ASSERT_EQ(to[3], type == COLOR_TYPE_RGBA ? from[3] : 255);
        }
    }
    bitmap.data = nullptr;
    VYNBuffer png;
    EXPECT_EQ(VYNFormatConverter::rgba2png(bitmap, 9, COLOR_TYPE_RGB, &png), -1);
    EXPECT_TRUE(png.data.empty());
}

// ---- RGB

TEST(RgbScaling, TakesThePartOfTheBitmap) {
    PaddedImage<uint8_t> rows(3 * 20, 16), small(3 * 6, 5);
    // Rows are measured in samples, of which a pixel has three: 60 samples are 20 pixels. The
    // stride stays in bytes, here the same as samples.
    auto bitmapOf = [](PaddedImage<uint8_t>& image) {
        buffer_info_t bitmap;
        bitmap.data = image.data();
        bitmap.format = 3;
        bitmap.width = image.width / 3;
        bitmap.height = image.height;
        bitmap.stride = image.stride;
        return bitmap;
    };
    buffer_info_t in = bitmapOf(rows), out = bitmapOf(small);
    // In 20 x 16 pixels, 6 columns and 5 rows remain from (14, 11). That is exactly the size of
    // the target, so the pixels must arrive unchanged.
    VYNRECT crop{14, 11, 600, 500};  // more than there is
    ASSERT_EQ(VYNFormatConverter::scale(in, out, &crop), 0);
    for (int y = 0; y < 5; ++y)
        for (int x = 0; x < 18; ++x) EXPECT_EQ(small.at(x, y), rows.at(3 * 14 + x, 11 + y));
    EXPECT_TRUE(small.changedOnlyWithin(18, 5));

    crop = {20, 0, 5, 5};
    EXPECT_EQ(VYNFormatConverter::scale(in, out, &crop), -1);
    // Source and target now differ in format, which is refused even without a crop.
    in.format = 1;
    EXPECT_EQ(VYNFormatConverter::scale(in, out, nullptr), -1);
}

}  // namespace
