/*
 * Encodes a plain grey picture with the profile switched on, cuts the profile out of its 0xE2
 * segment and follows the tag table to check types, name and primaries. A second test converts
 * small NV12 images to RGB and checks rounding, limits and padding.
 */
#include "ExifTest.h"
#include "encode/IccProfile.h"

#include <map>

namespace {

// Profiles store numbers with the high byte first; at() throws if the profile is too short.
uint32_t number(const Bytes& bytes, size_t at) {
    return bytes.at(at) << 24 | bytes.at(at + 1) << 16 | bytes.at(at + 2) << 8 | bytes.at(at + 3);
}
std::string text(const Bytes& bytes, size_t at, size_t size) {
    return std::string(bytes.begin() + at, bytes.begin() + at + size);
}

TEST(Icc, TheProfileIsDisplayP3) {
    VYNExifData exif;
    exif.writeIccProfile = 1;
    // 16 rows of luma and 8 of chroma. The block keeps its full size after encoding, so its unused
    // end lands in the last scan entry, which is not looked at.
    Bytes pixels(16 * 24, 128), block(10'000);
    VYNJpegInImage image{17, 16, 16, 16, pixels.data(), 16, pixels.data() + 16 * 16};
    unsigned long size = block.size();
    ASSERT_EQ(0, sw_encode_data(&image, block.data(), 95, &size, &exif, VYN_COLOR_BT601_FULL, JCS_YCbCr));
    const std::vector<Bytes> found = contentsOf(segmentsOf(block), 0xE2);
    ASSERT_EQ(1u, found.size());
    const Bytes& segment = found[0];
    ASSERT_EQ(562u, segment.size());
    // The name with its zero, chunk 1 of 1, then the profile size 0x224 = 548. With the 14 bytes
    // before the profile that makes 562. The length is passed because the text contains zeros.
    EXPECT_EQ(std::string("ICC_PROFILE\0\1\1\0\0\2\x24", 18), text(segment, 0, 18));

    const Bytes profile(segment.begin() + 14, segment.end());
    EXPECT_EQ("acsp", text(profile, 36, 4));
    ASSERT_EQ(10u, number(profile, 128));
    std::map<std::string, std::pair<uint32_t, std::string>> tags;  // offset and type of the data
    // The table follows the 128-byte header and the count: ten entries of 12 bytes from 132 to
    // 252.
    for (size_t at = 132; at < 252; at += 12) {
        const uint32_t offset = number(profile, at + 4);
        EXPECT_EQ(0u, offset % 4);
        EXPECT_LE(offset + number(profile, at + 8), profile.size());
        tags[text(profile, at, 4)] = {offset, text(profile, offset, 4)};
    }
    EXPECT_EQ("Display P3", text(profile, tags.at("desc").first + 12, 10));
    for (const auto& [tag, type] : {std::pair{"cprt", "text"}, {"gTRC", "para"}, {"chad", "sf32"}, {"bXYZ", "XYZ "}})
        EXPECT_EQ(type, tags.at(tag).second);
    // The three primaries make the white of the connection space, D50.
    for (const auto& [row, white] : {std::pair{0, 0xF6D6}, {1, 0x10000}, {2, 0xD32D}}) {
        int sum = 0;
        // X, Y and Z follow 8 bytes of type and padding as fixed-point numbers, where 0x10000 is
        // 1.0 and 0xF6D6 about 0.9642. They are signed, hence the int. Rounding of three values
        // allows for the 3.
        for (const char* primary : {"rXYZ", "gXYZ", "bXYZ"})
            sum += int(number(profile, tags.at(primary).first + 8 + 4 * row));
        EXPECT_NEAR(white, sum, 3);
    }
}

TEST(Icc, Nv12BecomesRgb) {
    struct Case {
        uint8_t y, u, v;
        Bytes expected;
    };
    // The last two cases leave the range of a byte: in the second green would fall below 0, in the
    // third blue would pass 255, and both must stop at the limit.
    for (const Case& c :
         {Case{128, 128, 128, {128, 128, 128}}, {0, 128, 255, {174, 0, 0}}, {255, 255, 128, {255, 212, 255}}}) {
        // 3 x 3 pixels in rows of 5 bytes, with two more rows of luma
        Bytes image(5 * 5, c.y), out(3 * 3 * 3 + 1, 77);
        // Two chroma rows of 5 bytes, u v u v u, since three pixel rows need two; the fifth byte
        // is padding.
        for (int i = 0; i < 10; ++i) image.push_back(i % 5 % 2 ? c.v : c.u);
        // The result points behind the last byte written, so with no rows it is the start itself.
        // Byte 27 is a guard that must stay 77.
        EXPECT_EQ(out.data() + 27, nv12_to_rgb(out.data(), image.data(), 3, 3, 2, 2));
        for (int i = 0; i < 27; ++i) EXPECT_EQ(c.expected[i % 3], out[i]);
        EXPECT_EQ(77, out[27]);
        EXPECT_EQ(out.data(), nv12_to_rgb(out.data(), image.data(), 3, 0, 0, 0));
    }
}

}  // namespace
