// The sample client, as a user starts it.

#include "encode/ExifParts.h"
#include "encode/ExifTest.h"
#include "encode/Pictures.h"
#include "encode/Ramps.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>

namespace {

constexpr int kWidth = 160, kHeight = 120;

// What a camera tells of a photo that was taken upright.
ExifRef exifOfPhoto() {
    ExifRef exif(exif_data_new());
    constexpr ExifByteOrder kOrder = EXIF_BYTE_ORDER_INTEL;
    exif_data_set_byte_order(exif.get(), kOrder);
    const auto add = [&](ExifIfd ifd, int tag, ExifFormat format, unsigned count) {
        return exif_create_entry(exif.get(), ifd, ExifTag(tag), count, format)->data;
    };
    const auto text = [&](ExifIfd ifd, int tag, const std::string& value) {
        memcpy(add(ifd, tag, EXIF_FORMAT_ASCII, value.size() + 1), value.c_str(), value.size() + 1);
    };
    const auto fractions = [&](ExifIfd ifd, int tag, std::initializer_list<ExifRational> values) {
        uint8_t* to = add(ifd, tag, EXIF_FORMAT_RATIONAL, values.size());
        for (const ExifRational& value : values) {
            exif_set_rational(to, kOrder, value);
            to += 8;
        }
    };
    exif_set_short(add(EXIF_IFD_0, EXIF_TAG_ORIENTATION, EXIF_FORMAT_SHORT, 1), kOrder, 6);
    exif_set_short(add(EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS, EXIF_FORMAT_SHORT, 1), kOrder, 125);
    exif_set_short(add(EXIF_IFD_EXIF, EXIF_TAG_FLASH, EXIF_FORMAT_SHORT, 1), kOrder, 1);
    fractions(EXIF_IFD_EXIF, EXIF_TAG_EXPOSURE_TIME, {{1, 200}});
    fractions(EXIF_IFD_EXIF, EXIF_TAG_FNUMBER, {{28, 10}});
    fractions(EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH, {{42, 10}});
    text(EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL, "2024:05:17 18:30:01");
    text(EXIF_IFD_EXIF, EXIF_TAG_OFFSET_TIME_ORIGINAL, "+02:00");
    text(EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE_REF, "S");
    fractions(EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE, {{33, 1}, {51, 1}, {30, 1}});
    text(EXIF_IFD_GPS, EXIF_TAG_GPS_LONGITUDE_REF, "E");
    fractions(EXIF_IFD_GPS, EXIF_TAG_GPS_LONGITUDE, {{151, 1}, {15, 1}, {0, 1}});
    text(EXIF_IFD_GPS, EXIF_TAG_GPS_DATE_STAMP, "2024:05:17");
    fractions(EXIF_IFD_GPS, EXIF_TAG_GPS_TIME_STAMP, {{16, 1}, {30, 1}, {1, 1}});
    return exif;
}

void writePhoto(const std::string& path) {
    const android::ExifBytes exif(exifOfPhoto().get());
    const Bytes jpeg =
        ramps::Picture{.width = kWidth, .height = kHeight, .exif = {exif.data.get(), exif.data.get() + exif.size}}
            .encode();
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(jpeg.data()), jpeg.size());
}

TEST(SampleClient, PicturesTellHowThePhotosWereTaken) {
    const std::string folder = testing::TempDir() + "client" + std::to_string(getpid());
    std::filesystem::create_directory(folder);
    const std::string photo = folder + "/photo.jpg", picture = folder + "/picture.jpg";
    writePhoto(photo);
    const int status =
        system((CLIENT " -o " + picture + " " + photo + " " + photo + " > " + folder + "/log 2>&1").c_str());
    std::ifstream file(picture, std::ios::binary);
    const Bytes jpeg{std::istreambuf_iterator<char>(file), {}};
    std::filesystem::remove_all(folder);
    if (WEXITSTATUS(status) == 126) GTEST_SKIP() << "programs for this processor don't run here by themselves";
    ASSERT_EQ(status, 0);

    const auto decoded = pictures::decode(jpeg.data(), jpeg.size());
    EXPECT_EQ(decoded.width, kWidth);
    EXPECT_EQ(decoded.height, kHeight);
    const ExifRef exif = readExif(segmentsOf(jpeg));
    struct Case {
        ExifIfd directory;
        int tag;
        const char* expected;
    };
    for (const Case& c : {Case{EXIF_IFD_0, EXIF_TAG_MODEL, "Example One"},
                          {EXIF_IFD_0, EXIF_TAG_ORIENTATION, "Right-top"},
                          {EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS, "125"},
                          {EXIF_IFD_EXIF, EXIF_TAG_EXPOSURE_TIME, "1/200 sec."},
                          {EXIF_IFD_EXIF, EXIF_TAG_FNUMBER, "f/2.8"},
                          {EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH, "4.2 mm"},
                          {EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL, "2024:05:17 18:30:01"},
                          {EXIF_IFD_EXIF, EXIF_TAG_OFFSET_TIME_ORIGINAL, "+02:00"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE_REF, "S"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE, "33, 51, 30.00"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_LONGITUDE, "151, 15, 0.00"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_TIME_STAMP, "16:30:01.00"}})
        EXPECT_EQ(c.expected, textOf(*exif, c.directory, c.tag)) << std::hex << c.tag;
    EXPECT_EQ(exif_get_short(exif_content_get_entry(exif->ifd[EXIF_IFD_EXIF], EXIF_TAG_FLASH)->data,
                             exif_data_get_byte_order(exif.get())) &
                  1,
              1);
}

}  // namespace
