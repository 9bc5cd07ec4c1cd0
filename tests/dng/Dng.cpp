// DNG files as other programs read them.

#include "dng/DNGCreator.h"
#include "dng/DngTest.h"

#include <fstream>
#include <numeric>

namespace {

using testing::AllOf;
using testing::AnyOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Key;
using testing::Not;
using testing::StartsWith;

// Numbers of a list that the file stores with the highest byte first.
struct Opcodes {
    Bytes bytes;
    // Where the next number starts. A test may set it to jump over parts that it doesn't check.
    size_t at = 0;

    template <class T>
    T next() {
        uint8_t value[sizeof(T)];
        // Turns the bytes round for a host that stores the lowest byte first. Vector::at() throws
        // at the end, so a list that is too short fails the test instead of being read beyond its
        // bytes.
        for (size_t i = 0; i < sizeof(T); ++i) value[sizeof(T) - 1 - i] = bytes.at(at++);
        T number;
        memcpy(&number, value, sizeof(T));
        return number;
    }
    std::vector<uint32_t> numbers(int count) {
        std::vector<uint32_t> values(count);
        for (uint32_t& value : values) value = next<uint32_t>();
        return values;
    }
    uint32_t opcode() {  // gives its number, and stands at its parameters
        const std::vector<uint32_t> head = numbers(4);
        EXPECT_EQ(0x01030000u, head[1]);
        EXPECT_EQ(1u, head[2]);
        EXPECT_LE(at + head[3], bytes.size());
        return head[0];
    }
};

TEST_F(DngTest, RawDevelopersReadTheSamplesAndTheirColours) {
    // Android's numbers for RGGB, GRBG, GBRG and BGGR.
    for (const int arrangement : {0, 1, 2, 3}) {
        setOfCamera<uint8_t>(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, {uint8_t(arrangement)});
        // Every other arrangement gets 64 bytes of padding in each row, so that rows longer than
        // the picture are covered too.
        makeRaw(RawImage::FORMAT_MOSAIC, arrangement, arrangement % 2 * 64);
        ASSERT_EQ(0, write());
        // With these options dcraw gives the stored numbers, neither scaled nor interpolated, in
        // 16 bits and not turned. Without "-t 0" the orientation would swap width and height.
        const Developed samples = develop("-D -4 -t 0");
        ASSERT_EQ(kWidth, samples.width);
        ASSERT_EQ(kHeight, samples.height);
        int wrong = 0;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) wrong += samples.at(x, y, 1)[0] != sampleAt(x, y, arrangement);
        EXPECT_EQ(0, wrong);
        expectRightColours();
    }
}

TEST_F(DngTest, DevelopedSamplesHaveTheirColoursToo) {
    makeRaw(RawImage::FORMAT_THREE_CHANNELS);
    ASSERT_EQ(0, write());
    expectRightColours();
}

// Merged frames: white is the highest number, and black is gone already.
TEST_F(DngTest, SamplesOfSixteenBitsHaveLevelsOfTheirOwn) {
    makeRaw(RawImage::FORMAT_MOSAIC_16);
    ASSERT_EQ(0, write());
    expectRightColours();
}

TEST_F(DngTest, ACameraWithoutColoursMakesGrayPictures) {
    // Capability 12 is Android's monochrome camera and arrangement 5 its filter. They belong
    // together: with a camera that sees colours, arrangement 5 makes writing fail in
    // AFileThatCannotBeMadeIsEmptyAndReported.
    setOfCamera<uint8_t>(ANDROID_REQUEST_AVAILABLE_CAPABILITIES, {0, 12});
    setOfCamera<uint8_t>(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, {5});
    makeRaw();
    ASSERT_EQ(0, write());
    // One level, where a mosaic has four.
    EXPECT_EQ("256", tags()["SubIFD1:BlackLevel"]);
    const auto expectGray = [this] {
        EXPECT_THAT(read("dcraw -i -v"), HasSubstr("Raw colors: 1"));
        EXPECT_EQ(sampleAt(100, 80, 0), develop("-D -4 -t 0").at(100, 80, 1)[0]);
    };
    expectGray();
    // The same once more through the companion library. It takes both the switch and the
    // registration.
    phone.library("/odm/lib64/libquilldng.so", COMPANIONS_DIR "/libquilldng.so");
    switchOn({"com.kelmar.vyn.dngsdk.compress.enable"});
    EXPECT_EQ(0, dngCodecRegister(nullptr));
    ASSERT_EQ(0, write());
    expectGray();
}

// Everything that a camera may tell beside what every DNG needs.
TEST_F(DngTest, WhatTheCameraKnowsOfLensAndColoursIsTold) {
    // 36 hues, 20 saturations and 20 values with three numbers each make the 43200 floats that
    // exiftool counts below. The camera's tag holds two such maps, one for each illuminant.
    constexpr size_t kMap = 36 * 20 * 20 * 3;
    constexpr camera_metadata_rational_t one{1, 1}, none{0, 1};
    // Row by row, a matrix that changes nothing.
    const auto unit = {one, none, none, none, one, none, none, none, one};
    setOfCamera<uint8_t>(ANDROID_SENSOR_REFERENCE_ILLUMINANT2, {17});
    setOfCamera(ANDROID_SENSOR_COLOR_TRANSFORM2, unit);
    setOfCamera(ANDROID_SENSOR_CALIBRATION_TRANSFORM1, unit);
    setOfCamera(ANDROID_SENSOR_CALIBRATION_TRANSFORM2, unit);
    // Three columns and two rows of four channels: the 24 gains below.
    setOfCamera<int32_t>(ANDROID_LENS_INFO_SHADING_MAP_SIZE, {3, 2});
    // Comes back as 255.99, so it is cut after two decimals and not rounded up to 256.
    setAll(ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL, std::vector<float>{255.996f, 256, 256, 256});
    setAll(ANDROID_SENSOR_NOISE_PROFILE, std::vector<double>{1e-6, 1e-9, 2e-6, 2e-9, 3e-6, 3e-9, 4e-6, 4e-9});
    setAll(ANDROID_SENSOR_PROFILE_TONE_CURVE, std::vector<float>{0, 0, 0.5f, 0.7f, 1, 1});
    setAll(ANDROID_SENSOR_PROFILE_HUE_SAT_MAP, std::vector<float>(2 * kMap, 1));
    std::vector<float> gains;
    // Steps of 1/16 are exact in a float, so the gains can be compared for equality after their
    // way through the file.
    for (int i = 0; i < 24; ++i) gains.push_back(1 + i / 16.f);
    setAll(ANDROID_STATISTICS_LENS_SHADING_MAP, gains);
    // Pairs of column and row. The second pixel lies one column outside the image.
    setAll(ANDROID_STATISTICS_HOT_PIXEL_MAP, std::vector<int32_t>{10, 20, kWidth, 5, 33, 0});
    setAll(ANDROID_LENS_INTRINSIC_CALIBRATION, std::vector<float>{300, 300, kWidth / 2, kHeight / 2, 0});
    setAll(ANDROID_LENS_DISTORTION, std::vector<float>{0.1f, 0, 0, 0, 0});
    setOfCamera<uint8_t>(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, {1});
    makeRaw(RawImage::FORMAT_MOSAIC, 1);
    ASSERT_EQ(0, write());
    expectRightColours();
    auto found = tags();
    // The main directory and that of the raw image have to tell the same, so that a reader finds
    // it in either.
    for (const std::string directory : {"IFD0:", "SubIFD1:"}) {
        EXPECT_EQ("255.99 256 256 256", found[directory + "BlackLevel"]);
        EXPECT_EQ("1 0 0 0 1 0 0 0 1", found[directory + "ColorMatrix2"]);
        EXPECT_EQ("1 0 0 0 1 0 0 0 1", found[directory + "CameraCalibration1"]);
        EXPECT_EQ("1 0 0 0 1 0 0 0 1", found[directory + "CameraCalibration2"]);
        EXPECT_THAT(found[directory + "ProfileToneCurve"], StartsWith("0 0 0.5 0.69"));
        EXPECT_EQ("(large array of 43200 float values)", found[directory + "ProfileHueSatMapData2"]);
    }
    EXPECT_EQ("36 20 20", found["IFD0:ProfileHueSatMapDims"]);
    EXPECT_EQ("17", found["IFD0:CalibrationIlluminant2"]);
    // In arrangement 1 the four pairs belong to green, red, blue and green. The file has one pair
    // for each colour in the order red, green, blue, and green takes 4e-6 rather than 1e-6.
    EXPECT_EQ("2e-06 2e-09 4e-06 4e-09 3e-06 3e-09", found["IFD0:NoiseProfile"]) << "the noisier green";

    Opcodes list{binary("SubIFD1:OpcodeList2")};
    EXPECT_EQ(list.bytes, binary("IFD0:OpcodeList2"));
    // Four gain maps, one for each place of the mosaic, and the list of bad pixels.
    ASSERT_EQ(5u, list.next<uint32_t>());
    constexpr uint32_t kPlaces[][2] = {{0, 1}, {0, 0}, {1, 1}, {1, 0}};  // of red, green, green and blue
    for (uint32_t channel = 0; channel < 4; ++channel) {
        ASSERT_EQ(9u, list.opcode());
        const auto& [row, column] = kPlaces[channel];
        // The area from its first place to the image's end, the first plane and their count, steps
        // of 2 in both directions to stay on one colour, and a map of 2 rows by 3 columns.
        EXPECT_THAT(list.numbers(10), ElementsAre(row, column, kHeight, kWidth, 0, 1, 2, 2, 2, 3));
        // The distance between points as a part of the image: 1 / (2 - 1) = 1 between the rows and
        // 1 / (3 - 1) = 0.5 between the columns. The map begins at the corner, 0 and 0.
        EXPECT_EQ(1, list.next<double>());
        EXPECT_EQ(0.5, list.next<double>());
        EXPECT_EQ(0, list.next<double>() + list.next<double>());
        EXPECT_EQ(1u, list.next<uint32_t>());
        // The camera mixes the four channels point by point, while each opcode holds a single
        // channel.
        for (int point = 0; point < 6; ++point) EXPECT_EQ(gains[4 * point + channel], list.next<float>());
    }
    ASSERT_EQ(5u, list.opcode());
    // The leading 1 goes with the arrangement; BordersOfTheSensorAreNoPicture has 0 there. Then
    // come two points and no rectangles, and the points keep the camera's order.
    EXPECT_THAT(list.numbers(7), ElementsAre(1, 2, 0, 20, 10, 0, 33)) << "rows first, without the one outside";
    // Nothing may follow the last opcode.
    EXPECT_EQ(list.bytes.size(), list.at);

    // Barrel distortion: 1 + 0.1 r^2 with r in focal lengths, and the corner 2/3 of one away. The corrected picture is
    // smaller by a factor m, so that m + 0.1 m^3 r^2 = 1 at the middle of the long side.
    Opcodes lens{binary("SubIFD1:OpcodeList3")};
    ASSERT_EQ(1u, lens.next<uint32_t>());
    // The lens warp, with one set of coefficients for all planes.
    ASSERT_EQ(1u, lens.opcode());
    EXPECT_EQ(1u, lens.next<uint32_t>());
    const double m = lens.next<double>();
    EXPECT_NEAR(0.958, m, 0.01);
    // DNG measures the radius in distances to the farthest corner and the camera in focal lengths.
    // The corner is 200 pixels from the middle and the focal length 300, so r^2 brings the factor
    // (2/3)^2 = 4/9.
    EXPECT_NEAR(0.1 * m * m * m * 4 / 9, lens.next<double>(), 1e-5);
    // Two higher powers of the radius and two tangential terms, all without effect here.
    for (int i = 0; i < 4; ++i) EXPECT_EQ(0, lens.next<double>());
    // The optical centre as a part of the image, its middle in this calibration.
    EXPECT_EQ(0.5, lens.next<double>());
    EXPECT_EQ(0.5, lens.next<double>());
}

TEST_F(DngTest, ReadersHaveNothingToComplainOf) {
    makeRaw();
    ASSERT_EQ(0, write());
    EXPECT_EQ("Warning                         : Invalid EXIF text encoding for UserComment\n",
              read("exiftool -a -warning"))
        << "the maker's own mark";
    EXPECT_THAT(read("exiv2 -pa"), Not(AnyOf(HasSubstr("Warning"), HasSubstr("Error"))));
    EXPECT_THAT(read("raw-identify -v"), AllOf(HasSubstr("Filter pattern: RGGB"), HasSubstr("ISO speed: 400")));
    // The embedded picture must be one that a decoder can open, not just a tag with bytes.
    const Bytes preview = binary("PreviewImage");
    const pictures::Decoded decoded = pictures::decode(preview.data(), preview.size());
    EXPECT_EQ(64, decoded.width);
    EXPECT_EQ(32, decoded.height);
}

TEST_F(DngTest, TheShotIsDescribed) {
    makeRaw();
    param("picture_exif_flag", "7");
    set(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{10'000'000'000});
    set(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, int32_t{200});
    ASSERT_EQ(0, write());
    auto found = tags();
    for (const std::string directory : {"IFD0:", "ExifIFD:"}) {
        EXPECT_EQ("10", found[directory + "ExposureTime"]);
        EXPECT_EQ("5.58", found[directory + "FocalLength"]);
        EXPECT_EQ("1.8", found[directory + "FNumber"]);
    }
    // A boost of 200 is twice the neutral 100, and log2(2) is one stop.
    EXPECT_EQ("1", found["IFD0:BaselineExposure"]);
    EXPECT_EQ("K 7-Kelmar-Kelmar", found["IFD0:UniqueCameraModel"]);
    EXPECT_EQ("6", found["IFD0:Orientation"]);
    // Local time with its offset; the GPS time below is the same moment in UTC, an hour less.
    EXPECT_EQ("2023:11:14 23:13:20.123+01:00", found["Composite:SubSecDateTimeOriginal"]);
    EXPECT_EQ("kelmar_7", found["ExifIFD:UserComment"]);
    EXPECT_EQ("23", found["ExifIFD:FocalLengthIn35mmFormat"]);
    EXPECT_EQ("-33.8568 151.2153", found["Composite:GPSPosition"]);
    EXPECT_EQ("2023:11:14 22:13:20Z", found["Composite:GPSDateTime"]);

    // Values that the client gives; no place; a boost that says nothing.
    param("gps_time", "0");
    // The client's number goes before the one stop that the boost would still give.
    param("dng_baseline_exposure", "0.5");
    // The client counts the patterns in another way than Android: its 1 is green, blue, red,
    // green, while arrangement 1 has red at row 0, column 1.
    param("dng_bayer_pattern_type", "1");
    ASSERT_EQ(0, write());
    found = tags();
    EXPECT_EQ("0.5", found["IFD0:BaselineExposure"]);
    EXPECT_EQ("1 2 0 1", found["SubIFD1:CFAPattern2"]);
    EXPECT_THAT(found, Not(Contains(Key("GPS:GPSVersionID"))));
    param("dng_baseline_exposure", "0");
    set(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, int32_t{0});
    ASSERT_EQ(0, write());
    // A boost of 0 has no logarithm, and the result has to be a plain 0.
    EXPECT_EQ("0", tags()["IFD0:BaselineExposure"]);
}

// In memory, and with a preview that is no JPEG.
TEST_F(DngTest, CallersMayGiveADescriptionAPlaceAndAPreviewOfTheirOwn) {
    makeRaw();
    DNGCreator creator;
    creator.overrideMeta(kWidth, kHeight, data);
    creator.fillExifData(data);
    creator.setDescription("a wall");
    // Degrees, minutes and seconds as fractions: 52 degrees 30 minutes are 52.5, and 13 degrees 15
    // minutes are 13.25. No time is given, so no time stamp may appear.
    creator.setGpsTags({{{52, 1}, {30, 1}, {0, 100}}, {{13, 1}, {15, 1}, {0, 100}}, {}, {}, "N", "E", 0, ""});
    Bytes preview(20 * 10 * 3);
    std::iota(preview.begin(), preview.end(), 0);
    // A size that doesn't hold 20 * 10 * 3 = 600 bytes is refused, and the preview can still be
    // set afterwards.
    EXPECT_NE(0, creator.setThumbnail(preview.data(), 0, 20, 10, android::THUMBNAIL_RGB));
    ASSERT_EQ(0, creator.setThumbnail(preview.data(), preview.size(), 20, 10, android::THUMBNAIL_RGB));
    Bytes dng(2 * pixels.size());
    const size_t size = creator.writeImage(dng.data(), dng.size(), *data.rawImage);
    ASSERT_GT(size, pixels.size());
    // One byte too few gives 0 and not a shortened file; the exact size is enough.
    EXPECT_EQ(0u, creator.writeImage(dng.data(), size - 1, *data.rawImage)) << "no room";
    EXPECT_EQ(size, creator.writeImage(dng.data(), size, *data.rawImage));
    std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(dng.data()), std::streamsize(size));
    auto found = tags();
    EXPECT_EQ("a wall", found["IFD0:ImageDescription"]);
    EXPECT_EQ("52.5 13.25", found["Composite:GPSPosition"]);
    EXPECT_THAT(found, Not(Contains(Key("GPS:GPSTimeStamp"))));
    // 2 means RGB. The preview is stored as it is, so its bytes can be compared with what was
    // handed over.
    EXPECT_EQ("2", found["SubIFD:PhotometricInterpretation"]);
    // Offsets in a DNG count from the start of the file, which is the start of the buffer here.
    const auto at = dng.begin() + std::stoi(found["SubIFD:StripOffsets"]);
    EXPECT_EQ(preview, Bytes(at, at + std::stoi(found["SubIFD:StripByteCounts"])));
}

TEST_F(DngTest, SensitivitiesAreStandardOnes) {
    makeRaw();
    // The sensitivity is held within the camera's range and then shown as a standard step. 0
    // becomes the least, 50; 101 goes up to 125 and not back to 100; 8000 stops at 6400. 12800 is
    // shown where the range would allow up to 99'999.
    const struct {
        int32_t sensitivity, boost;
        uint8_t scene;
        int32_t least, most;
        const char* shown;
    } kCases[] = {{0, 100, 0, 50, 6400, "50"},           {100, 100, 0, 50, 6400, "100"},
                  {101, 100, 0, 50, 6400, "125"},        {8000, 100, 0, 50, 6400, "6400"},
                  {70'000, 100, 0, 50, 99'999, "12800"}, {800, 300, 100, 50, 6400, "1250"},
                  {800, 300, 100, 3000, 6400, "50"},     {65'535, 30'000, 100, 50, 99'999, "12800"}};
    for (const auto& each : kCases) {
        set(ANDROID_SENSOR_SENSITIVITY, each.sensitivity);
        set(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, each.boost);
        set(ANDROID_CONTROL_SCENE_MODE, each.scene);
        setOfCamera<int32_t>(ANDROID_SENSOR_INFO_SENSITIVITY_RANGE, {each.least, each.most});
        ASSERT_EQ(0, write());
        EXPECT_EQ(each.shown, tags()["ExifIFD:ISO"]);
    }
    std::vector<int32_t> wider(20, 100);  // as long as the camera likes; the last one counts
    wider.back() = 10'000;
    // The sensitivity and boost of the last case above still stand. They gave 12800 there, and the
    // range in this tag lowers that to 10000.
    ExifTest::tags["com.kelmar.pro.extension.iso.range"] = 0x80001000;
    // The type has to be known before setMetadata() can store a tag that isn't one of Android's
    // own.
    standin::tagTypes({{0x80001000, TYPE_INT32}});
    ASSERT_EQ(0, VYNMetadata::setMetadata(camera.get(), 0x80001000, wider.data(), int(wider.size())));
    ASSERT_EQ(0, write());
    EXPECT_EQ("10000", tags()["ExifIFD:ISO"]);
}

// The sensor's border sees no picture. An image has it or not; bad pixels are told by their place in the whole array.
TEST_F(DngTest, BordersOfTheSensorAreNoPicture) {
    makeRaw();
    // Column 18 and row 24 of the array. With the active area starting at column 8 and row 4 this
    // is column 10 and row 20, in both layouts below.
    setAll(ANDROID_STATISTICS_HOT_PIXEL_MAP, std::vector<int32_t>{18, 24});
    setAll(ANDROID_LENS_INTRINSIC_CALIBRATION, std::vector<float>{300, 300, kWidth / 2, kHeight / 2, 0});
    setAll(ANDROID_LENS_DISTORTION, std::vector<float>{0, 0, 0, 0, 0});
    const auto expectRightPlaces = [&](const char* area) {
        ASSERT_EQ(0, write());
        EXPECT_EQ(area, tags()["SubIFD1:ActiveArea"]);
        Opcodes list{binary("SubIFD1:OpcodeList2")}, lens{binary("SubIFD1:OpcodeList3")};
        ASSERT_EQ(1u, list.next<uint32_t>());
        list.opcode();
        EXPECT_THAT(list.numbers(5), ElementsAre(0, 1, 0, 20, 10));
        // Jumps over the list's count, the opcode's head of four numbers and the count of planes:
        // 4 + 16 + 4 bytes. The first coefficient follows.
        lens.at = 4 + 16 + 4;
        EXPECT_EQ(1, lens.next<double>()) << "a lens that bends nothing";
    };
    // The array is larger than the image, and its active part is exactly as large, so the border
    // is gone already and the whole image counts.
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE, {kWidth + 16, kHeight + 8});
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE, {8, 4, kWidth, kHeight});
    expectRightPlaces("0 0 240 320");
    // Now the image is as large as the array and still has the border. The area is given as top,
    // left, bottom and right: 4, 8, 4 + 232 = 236 and 8 + 304 = 312.
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE, {kWidth, kHeight});
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE, {8, 4, kWidth - 16, kHeight - 8});
    expectRightPlaces("4 8 236 312");

    // The usual array no longer fits the image. Capability 16 is Android's sensor of ultra high
    // resolution, whose second set of sizes fits and has to be used instead.
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE, {2 * kWidth, 2 * kHeight});
    setOfCamera<uint8_t>(ANDROID_REQUEST_AVAILABLE_CAPABILITIES, {0, 16});
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE_MAXIMUM_RESOLUTION, {kWidth, kHeight});
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION,
                         {8, 4, kWidth - 16, kHeight - 8});
    expectRightPlaces("4 8 236 312");
    const Developed samples = develop("-D -4 -t 0");
    EXPECT_EQ(kWidth - 16, samples.width);
    // The developer leaves the border out, so its first sample is the one at column 8 and row 4.
    EXPECT_EQ(sampleAt(8, 4, 0), samples.at(0, 0, 1)[0]);

    // 8 + kWidth reaches beyond the image's last column.
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION, {8, 4, kWidth, 10});
    ASSERT_EQ(0, write()) << "an array beyond the image says nothing";
    EXPECT_EQ("0 0 240 320", tags()["SubIFD1:ActiveArea"]);
}

// Without what a developer needs there is no DNG, and nobody takes the file for one.
TEST_F(DngTest, AFileThatCannotBeMadeIsEmptyAndReported) {
    makeRaw();
    ASSERT_EQ(0, write());
    // Takes one tag away, expects a failure and an empty file, and puts the tag back, so that each
    // round lacks a single tag.
    const auto without = [&](camera_metadata* block, uint32_t tag) {
        camera_metadata_entry_t entry;
        ASSERT_EQ(0, find_camera_metadata_entry(block, tag, &entry));
        // A copy, because deleting the entry moves the data that it points to. The size goes by
        // the type: 1 byte, 8 for fractions and 64-bit numbers, 4 for the rest. No tag below is of
        // type double, which would need 8 as well.
        const Bytes value(
            entry.data.u8,
            entry.data.u8 + entry.count * (entry.type == TYPE_BYTE                                   ? 1
                                           : entry.type == TYPE_RATIONAL || entry.type == TYPE_INT64 ? 8
                                                                                                     : 4));
        const size_t count = entry.count;
        ASSERT_EQ(0, delete_camera_metadata_entry(block, entry.index));
        EXPECT_NE(0, write()) << std::hex << tag;
        EXPECT_EQ(0u, std::filesystem::file_size(file));
        ASSERT_EQ(0, add_camera_metadata_entry(block, tag, value.data(), count));
    };
    for (const uint32_t tag : {ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, ANDROID_SENSOR_INFO_WHITE_LEVEL,
                               ANDROID_SENSOR_INFO_SENSITIVITY_RANGE, ANDROID_SENSOR_BLACK_LEVEL_PATTERN,
                               ANDROID_SENSOR_REFERENCE_ILLUMINANT1, ANDROID_SENSOR_COLOR_TRANSFORM1})
        without(camera.get(), tag);
    for (const uint32_t tag :
         {ANDROID_SENSOR_EXPOSURE_TIME, ANDROID_SENSOR_SENSITIVITY, ANDROID_LENS_FOCAL_LENGTH,
          ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, ANDROID_CONTROL_SCENE_MODE, ANDROID_LENS_APERTURE})
        without(data.logicMetadata[0], tag);
    // With all the tags back it works again, so the failures came from the missing ones alone.
    EXPECT_EQ(0, write());
    // On Linux this device takes no bytes and reports a full disk.
    EXPECT_NE(0, write("/dev/full")) << "no room left";

    set(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{-1});
    EXPECT_NE(0, write());
    set(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{1});
    setOfCamera<uint8_t>(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, {5});  // of a camera that sees colours
    EXPECT_NE(0, write());
}

// A developer makes the same picture of both files, and knows as much of it.
TEST_F(DngTest, CompressedFilesTellTheSame) {
    phone.library("/odm/lib64/libquilldng.so", COMPANIONS_DIR "/libquilldng.so");
    // A first factor other than 1, so that a calibration left out or replaced by the unit matrix
    // would show.
    constexpr camera_metadata_rational_t one{1, 1}, none{0, 1}, less{9, 10};
    setOfCamera(ANDROID_SENSOR_CALIBRATION_TRANSFORM1, {less, none, none, none, one, none, none, none, one});
    setOfCamera<int32_t>(ANDROID_LENS_INFO_SHADING_MAP_SIZE, {3, 2});
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE, {kWidth, kHeight});
    setOfCamera<int32_t>(ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE, {8, 4, kWidth - 16, kHeight - 8});
    setAll(ANDROID_STATISTICS_LENS_SHADING_MAP, std::vector<float>(24, 1.5f));
    setAll(ANDROID_STATISTICS_HOT_PIXEL_MAP, std::vector<int32_t>{18, 24});
    setAll(ANDROID_LENS_INTRINSIC_CALIBRATION, std::vector<float>{300, 300, kWidth / 2, kHeight / 2, 0});
    setAll(ANDROID_LENS_DISTORTION, std::vector<float>{0.1f, 0, 0, 0, 0});
    setAll(ANDROID_SENSOR_PROFILE_TONE_CURVE, std::vector<float>{0, 0, 0.5f, 0.7f, 1, 1});
    setAll(ANDROID_SENSOR_PROFILE_HUE_SAT_MAP, std::vector<float>(2 * 36 * 20 * 20 * 3, 1));
    set(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{5'000'000'000'000});
    set(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, int32_t{200});
    set(ANDROID_SENSOR_SENSITIVITY, int32_t{420});
    setAll(ANDROID_SENSOR_NOISE_PROFILE, std::vector<double>{1e-4, 2e-6, 2e-4, 3e-6, 3e-4, 4e-6, 4e-4, 5e-6});
    // One more source of what the file says about the phone, which both kinds of file have to
    // treat alike.
    standin::property("ro.kelmar.market.name", "Kelmar Seven");
    makeRaw();
    std::map<std::string, std::string> told[2];
    Bytes corrections[2][2];
    std::string samples[2];
    // The usual file first, as the switch stays on once it is set. Registration reports success in
    // both rounds, with the switch or without it.
    for (const int isCompressed : {0, 1}) {
        if (isCompressed) switchOn({"com.kelmar.vyn.dngsdk.compress.enable"});
        EXPECT_EQ(0, dngCodecRegister(nullptr));
        ASSERT_EQ(0, write());
        // 7 is JPEG, whose lossless form DNG uses for raw samples, and 1 is no compression.
        EXPECT_EQ(isCompressed ? "7" : "1", tags()["IFD0:Compression"]);
        told[isCompressed] = tags();
        corrections[isCompressed][0] = binary("IFD0:OpcodeList2");
        corrections[isCompressed][1] = binary("IFD0:OpcodeList3");
        samples[isCompressed] = develop("-D -4 -t 0").samples;
    }
    // The usual file can't be made without the scene mode, as
    // AFileThatCannotBeMadeIsEmptyAndReported shows, but the compressed one can.
    camera_metadata_entry_t scene;
    ASSERT_EQ(0, find_camera_metadata_entry(data.logicMetadata[0], ANDROID_CONTROL_SCENE_MODE, &scene));
    ASSERT_EQ(0, delete_camera_metadata_entry(data.logicMetadata[0], scene.index));
    EXPECT_EQ(0, write());
    // The camera's own number and not the next standard step.
    EXPECT_EQ("420", tags()["IFD0:ISO"]);
    EXPECT_EQ(0, dngCodecUnRegister());
    // Two empty lists would be equal too, so the comparisons below need this.
    EXPECT_FALSE(corrections[0][0].empty() || corrections[0][1].empty());
    EXPECT_TRUE(samples[0] == samples[1]);
    EXPECT_EQ(corrections[0][0], corrections[1][0]);
    EXPECT_EQ(corrections[0][1], corrections[1][1]);
    // 5 * 10^12 nanoseconds are 5000 seconds.
    EXPECT_THAT(told[1]["ExifIFD:ExposureTime"], StartsWith("5000"));
    for (const char* tag :
         {"IFD0:ActiveArea", "IFD0:DefaultCropSize", "IFD0:BaselineExposure", "IFD0:ColorMatrix1",
          "IFD0:CameraCalibration1", "IFD0:AsShotNeutral", "IFD0:BlackLevel", "IFD0:WhiteLevel", "IFD0:Orientation",
          "IFD0:Make", "IFD0:Model", "IFD0:UniqueCameraModel", "IFD0:NoiseProfile", "IFD0:ISO", "ExifIFD:ISO",
          "ExifIFD:ExposureTime", "Composite:GPSPosition", "Composite:GPSDateTime"}) {
        // A tag that is missing gives an empty string, and missing in both files must not pass for
        // agreement.
        EXPECT_NE("", told[0][tag]) << tag;
        EXPECT_EQ(told[0][tag], told[1][tag]) << tag;
    }
}

// The companion library makes smaller files of the same samples.
TEST_F(DngTest, CompressedFilesLoseNothing) {
    phone.library("/odm/lib64/libquilldng.so", COMPANIONS_DIR "/libquilldng.so");
    switchOn({"com.kelmar.vyn.dngsdk.compress.enable"});
    dngCodecRegister(nullptr);
    for (const int arrangement : {0, 2}) {
        setOfCamera<uint8_t>(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, {uint8_t(arrangement)});
        makeRaw(RawImage::FORMAT_MOSAIC, arrangement, 64);
        // The samples are changed after makeRaw(), which would otherwise fill them again, and
        // before write().
        auto* const samples = reinterpret_cast<uint16_t*>(pixels.data());
        // Every second sample of a row has the same colour, so these three are neighbours in their
        // colour and jump across the whole range of 16 bits.
        samples[0] = 0;  // the largest steps that there are
        samples[2] = 65535;
        samples[4] = 32767;
        ASSERT_EQ(0, write());
        EXPECT_LT(std::filesystem::file_size(file), pixels.size() / 2);
        const Developed raw = develop("-D -4 -t 0");
        ASSERT_EQ(kWidth, raw.width);
        ASSERT_EQ(kHeight, raw.height);
        int wrong = 0;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) wrong += raw.at(x, y, 1)[0] != samples[y * (kWidth + 32) + x];
        EXPECT_EQ(0, wrong);
        expectRightColours();
        EXPECT_THAT(read("exiftool -a -warning"), IsEmpty());
        EXPECT_THAT(read("raw-identify -v"), HasSubstr("ISO speed: 400"));
        EXPECT_EQ("64", tags()["SubIFD:ImageWidth"]);
    }
    setOfCamera<uint8_t>(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, {7});
    // The client's 2 stands for Android's arrangement 1, in which the samples below are made. The
    // camera's 7 names none of the four mosaics.
    param("dng_bayer_pattern_type", "2");  // the client knows better than the camera
    param("picture_offset_time", "+09:00");
    makeRaw(RawImage::FORMAT_MOSAIC, 1);
    ASSERT_EQ(0, write());
    expectRightColours();
    // 22:13:20 in UTC and nine hours more, which falls on the next day.
    EXPECT_EQ("2023:11:15 07:13:20", tags()["ExifIFD:DateTimeOriginal"]);
    makeRaw(RawImage::FORMAT_THREE_CHANNELS);
    ASSERT_EQ(0, write());
    expectRightColours();
    // An image without width must be reported by the compressing way too.
    data.rawImage->width = 0;
    EXPECT_NE(0, write());
    // Ends the library's part, although its switch is still on, so the next file is written in the
    // usual way.
    dngCodecUnRegister();

    makeRaw();  // and without the library the usual file
    ASSERT_EQ(0, write());
    // Uncompressed samples and the tags beside them need more room than the samples alone.
    EXPECT_GT(std::filesystem::file_size(file), pixels.size());
}

TEST_F(DngTest, ACompanionThatWritesNothingLeavesTheUsualFile) {
    phone.library("/odm/lib64/libquilldng.so", COMPANIONS_DIR "/libidle.so");
    switchOn({"com.kelmar.vyn.dngsdk.compress.enable"});
    // Registration succeeds with this library as well; only writing shows that nothing comes of
    // it, and then the usual file has to be made.
    ASSERT_EQ(0, dngCodecRegister(nullptr));
    makeRaw();
    ASSERT_EQ(0, write());
    EXPECT_GT(std::filesystem::file_size(file), pixels.size());
    expectRightColours();
}

}  // namespace
