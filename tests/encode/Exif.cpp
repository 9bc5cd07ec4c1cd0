/*
 * Fills an ExifRecord from camera tags and client parameters and compares its fields with expected
 * numbers; later tests encode a small picture with a record and read the segments back. The
 * fixture keeps tags and parameters in data, and fill() builds a new record from them, so a
 * setting stays in force for later cases until it is set again. Fractions are compared as flat
 * lists of numerator and denominator. The debug data tests also check who holds a buffer after it
 * has been handed over.
 */
#include "ExifTest.h"

#include <pictral/Binc.h>

#include <algorithm>
#include <memory>
#include <random>

namespace {

using Values = std::vector<int64_t>;

Values valuesOf(std::initializer_list<exif_rational_t> fractions) {
    Values values;
    for (const exif_rational_t& fraction : fractions)
        values.insert(values.end(), {fraction.numerator, fraction.denominator});
    return values;
}

Bytes noise(size_t size) {
    Bytes bytes(size);
    std::mt19937 random(5);
    std::generate(bytes.begin(), bytes.end(), random);
    return bytes;
}

class Exif : public ExifTest {
protected:
    const VYNExifData& fill() {
        // The new record is built before the old one is destroyed. A reference from an earlier
        // fill() then points to freed memory, so a case has to read its values before the next
        // call.
        record = std::make_unique<ExifRecord>(&data);
        return *record;
    }
    std::string extra(const char* key) const { return VYNParamsHolder::get(record->extraParams, key); }

    std::unique_ptr<ExifRecord> record;
};

// Values between two steps move up: 150 halved is 75 and gives 80, and 51 gives 64. Mode 0 halves
// the ISO unless nightpro_mode is 1, and holds it between 50 and 12,800. Modes 7 and 33 don't
// halve it by themselves and hold it within the camera's range.
TEST_F(Exif, IsoStandsInTheSeriesOfThirdStops) {
    struct Case {
        int mode, sensitivity, boost;
        const char* nightPro;
        int scene;
        const char* appIso;
        int expected;
    };
    set(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{10'000'000});
    setOfCamera(ANDROID_SENSOR_INFO_SENSITIVITY_RANGE, {100, 6400});
    // Two billion times 400 doesn't fit 32 bits, so the product needs a wider type to end at the
    // upper limit. In mode 7, scene 102 halves at once, and 101 just when the client names an ISO.
    for (const Case& c : {Case{0, 200, 100, "0", 0, "", 100},
                          {0, 200, 100, "1", 0, "", 200},
                          {0, 150, 100, "0", 0, "", 80},
                          {0, 0, 100, "1", 0, "", 50},
                          {0, 51, 100, "1", 0, "", 64},
                          {0, 12'801, 100, "1", 0, "", 12'800},
                          {0, 2'000'000'000, 400, "0", 0, "", 12'800},
                          // the professional modes keep the ISO, within the sensor's range
                          {7, 150, 100, "0", 0, "", 160},
                          {33, 60, 100, "0", 0, "", 100},
                          {7, 9000, 200, "0", 0, "", 6400},
                          // scenes that count half
                          {7, 1600, 100, "0", 102, "", 800},
                          {7, 1600, 100, "0", 101, "", 1600},
                          {7, 1600, 100, "0", 101, "400", 800}}) {
        SCOPED_TRACE(testing::Message() << c.mode << ", " << c.sensitivity << " * " << c.boost << "%, scene "
                                        << c.scene);
        data.capMode = VYNCapMode(c.mode);
        set(ANDROID_SENSOR_SENSITIVITY, c.sensitivity);
        set(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, c.boost);
        set(ANDROID_CONTROL_SCENE_MODE, uint8_t(c.scene));
        param("nightpro_mode", c.nightPro);
        param("iso_value_from_app", c.appIso);
        EXPECT_EQ(c.expected, fill().exif_iso);
    }
    data.capMode = CAP_MODE_COMMON;
    param("iso_value_from_app", "");
    set(ANDROID_SENSOR_SENSITIVITY, 400);
    // The parameter's 200% counts here instead of the tag's 100%, left by the last case: 400
    // doubled is 800, and halving brings back 400. With the tag's value the result would be 200.
    param("jpeg_exif_sensitivity_boost", "200");
    EXPECT_EQ(400, fill().exif_iso);
}

// Without a switch, 1020 moves up to 1250. Rounding to hundreds makes it 1000, since it lies above
// the analog limit of 1000, while 820 lies below and goes to the next step, 1000, and not to 800.
TEST_F(Exif, ProfessionalIsoFollowsTheConfiguration) {
    struct Case {
        std::vector<std::string> keys;
        int sensitivity;
        const char* appIso;
        int expected;
    };
    data.capMode = CAP_MODE_PROFESSIONAL;
    set(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{10'000'000});
    setOfCamera(ANDROID_SENSOR_MAX_ANALOG_SENSITIVITY, {1000});
    const std::string round = "com.kelmar.vyn.iso.sensitivityroundoff", compare = "com.kelmar.vyn.professional.iso.cmp",
                      asAsked = "com.kelmar.vyn.professional.iso.sensitivity",
                      series = "com.kelmar.vyn.professional.exif.iso";
    // Comparing takes the client's 1000 when the sensor is close to it: 1015 passes, but 1030
    // doesn't and goes up to 1250. With asAsked on too, the client's value wins even over 3000.
    for (const Case& c : {Case{{}, 1020, "", 1250},
                          {{round}, 1020, "", 1000},
                          {{round}, 820, "", 1000},  // below the analog limit nothing is rounded to hundreds
                          {{compare}, 1015, "1000", 1000},
                          {{compare}, 1030, "1000", 1250},
                          {{compare, asAsked}, 3000, "1000", 1000},
                          {{series}, 130, "", 160},
                          {{series}, 7000, "", 6400}}) {
        SCOPED_TRACE(testing::Message() << testing::PrintToString(c.keys) << ", " << c.sensitivity);
        switchOn(c.keys);
        set(ANDROID_SENSOR_SENSITIVITY, c.sensitivity);
        param("iso_value_from_app", c.appIso);
        EXPECT_EQ(c.expected, fill().exif_iso);
    }
}

// The shutter speed is the base-2 logarithm of one over the time, in thousandths with the rest cut
// off: 1/30 s gives 4.9069 and so 4906, and two seconds give -1000. A quarter of a second is still
// one over a whole number, but half a second is in tenths. Zero and negative times have no
// logarithm and become 0/0.
TEST_F(Exif, ExposureTimes) {
    struct Case {
        int64_t nanoseconds;
        Values expected;  // time, then shutter speed
    };
    for (const Case& c : {Case{33'333'333, {1, 30, 4906, 1000}},
                          {250'000'000, {1, 4, 2000, 1000}},
                          {500'000'000, {5, 10, 1000, 1000}},
                          {2'000'000'000, {20, 10, -1000, 1000}},
                          {1, {1, 1'000'000'000, 29'897, 1000}},
                          {0, {0, 0, 0, 0}},
                          {-5, {0, 0, 0, 0}}}) {
        set(ANDROID_SENSOR_EXPOSURE_TIME, c.nanoseconds);
        const VYNExifData& exif = fill();
        EXPECT_EQ(c.expected, valuesOf({exif.exif_exp_time, exif.exif_shutter_speed})) << c.nanoseconds;
    }
}

// The safe exposure replaces the time, and the ISO makes up for it: 400 * 40 ms is 16,000, and
// over 10 ms that is ISO 1600. Over 400 ms it would be 40, so the ISO stops at 100 and the time
// becomes 160 ms, written as 1/6.
TEST_F(Exif, PicturesOfABracketNameTheirSafeExposure) {
    struct Case {
        int bracket;
        int64_t safe;
        const char* appIso;
        int iso;
        Values time;
    };
    set(ANDROID_SENSOR_SENSITIVITY, 400);
    set(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{40'000'000});
    // Bracket mode 2, a safe time of 0 or an ISO named by the client leave the ordinary values:
    // 400 halved to 200, and 40 ms as 1/25.
    for (const Case& c : {Case{11, 10'000'000, "", 1600, {1, 100}},
                          {1, 400'000'000, "", 100, {1, 6}},  // brighter than ISO 100: shorter instead
                          {2, 10'000'000, "", 200, {1, 25}},
                          {11, 0, "", 200, {1, 25}},
                          {11, 10'000'000, "400", 200, {1, 25}}}) {
        SCOPED_TRACE(testing::Message() << c.bracket << ", " << c.safe << ", " << c.appIso);
        set("com.kelmar.BracketMode", bytesOf({c.bracket}));
        set("com.qti.stats_control.ais_safe_exposure_time", bytesOf({c.safe}));
        param("iso_value_from_app", c.appIso);
        const VYNExifData& exif = fill();
        EXPECT_EQ(c.iso, exif.exif_iso);
        EXPECT_EQ(c.time, valuesOf({exif.exif_exp_time}));
    }
}

TEST_F(Exif, PositionsComeFromTheClientOrTheCamera) {
    struct Case {
        const char *coords, *directions;
        Values latitude, longitude, altitude;
    };
    param("gps_time", "1700000000000");
    // Minutes and seconds come from the fraction: 0.8568 * 60 is 51.408, and 0.408 * 60 is 24.48,
    // written 2448/100. The sign goes into the reference, and the numbers stay positive.
    // 0.0166666666 degrees are just under 60 seconds, and cutting off instead of rounding keeps
    // them at 59.99.
    for (const Case& c :
         {Case{"[-33.8568, 151.2153, -12.5]",
               "SE1",
               {33, 1, 51, 1, 2448, 100},
               {151, 1, 12, 1, 5508, 100},
               {12'500, 1000}},
          {"[31.5, -121.25, 10.0]", "NW0", {31, 1, 30, 1, 0, 100}, {121, 1, 15, 1, 0, 100}, {10'000, 1000}},
          {"[1.0, 2.0, 4.9E-324]", "NE0", {1, 1, 0, 1, 0, 100}, {2, 1, 0, 1, 0, 100}, {0, 1000}},
          {"[0.0166666666, 0, 0]", "NE0", {0, 1, 0, 1, 5999, 100}, {0, 1, 0, 1, 0, 100}, {0, 1000}}}) {
        SCOPED_TRACE(c.coords);
        param("gps_coords", c.coords);
        const VYNExifData& exif = fill();
        ASSERT_EQ(1, exif.hasGpsPosition);
        EXPECT_EQ(c.directions,
                  std::string(exif.exif_lat_ref) + exif.exif_lon_ef + std::to_string(exif.exif_altitude_ref));
        const exif_rational_t *latitude = exif.exif_latitude, *longitude = exif.exif_longitude;
        EXPECT_EQ(c.latitude, valuesOf({latitude[0], latitude[1], latitude[2]}));
        EXPECT_EQ(c.longitude, valuesOf({longitude[0], longitude[1], longitude[2]}));
        EXPECT_EQ(c.altitude, valuesOf({exif.exif_altitude}));
    }
    // 4.9E-324, the smallest positive double, passes as an altitude of 0 but makes the position
    // unreadable when it is the latitude. A position that can't be read doesn't take the time with
    // it.
    for (const char* unreadable : {"", "[4.9E-324, 2.0, 4.9E-324]", "[1.0, 2.0]", "[1.0, x, 3.0]", "[nan, 2.0, 3.0]"}) {
        param("gps_coords", unreadable);
        EXPECT_EQ(0, fill().hasGpsPosition) << unreadable;
        EXPECT_EQ(1, record->hasGpsTime);
    }
    // The client's time is in milliseconds. Its 1,700,000,000 seconds leave 80,000 after whole
    // days, which is 22:13:20 in UTC.
    EXPECT_STREQ("2023:11:14", record->doc_exif_gpsDateStamp);
    const exif_rational_t* time = record->doc_exif_gpsTimeStamp;
    EXPECT_EQ((Values{22, 1, 13, 1, 20, 1}), valuesOf({time[0], time[1], time[2]}));

    // With the client's time off and its coordinates still unreadable, the camera's tags are used.
    // A latitude of NAN or a count of two leaves the position out.
    param("gps_time", "0");
    fill();
    EXPECT_EQ(0, record->hasGpsPosition + record->hasGpsTime);
    double coordinates[] = {NAN, 9, 300};
    ASSERT_EQ(0, VYNMetadata::setMetadata(data.logicMetadata[0], ANDROID_JPEG_GPS_COORDINATES, coordinates, 3));
    EXPECT_EQ(0, fill().hasGpsPosition);
    coordinates[0] = 48.5;
    ASSERT_EQ(0, VYNMetadata::setMetadata(data.logicMetadata[0], ANDROID_JPEG_GPS_COORDINATES, coordinates, 2));
    EXPECT_EQ(0, fill().hasGpsPosition);
    ASSERT_EQ(0, VYNMetadata::setMetadata(data.logicMetadata[0], ANDROID_JPEG_GPS_COORDINATES, coordinates, 3));
    set(ANDROID_JPEG_GPS_TIMESTAMP, int64_t{86'399});
    fill();
    EXPECT_EQ((Values{48, 1}), valuesOf({record->exif_latitude[0]}));
    // The tag counts seconds, not milliseconds: 86,399 is the last second of a day, so the hour is
    // 23.
    EXPECT_EQ((Values{23, 1}), valuesOf({record->doc_exif_gpsTimeStamp[0]}));
}

TEST_F(Exif, Orientations) {
    // The results are the orientation numbers of the Exif standard. 91 isn't a quarter turn and
    // counts like 0 degrees.
    for (const auto& [degrees, expected] : {std::pair{0, 1}, {90, 6}, {91, 1}, {180, 3}, {270, 8}}) {
        set(ANDROID_JPEG_ORIENTATION, degrees);
        EXPECT_EQ(expected, fill().exif_rotate);
    }
    // The client's own number overrides the 270 degrees still set, and a picture from a camera
    // extension overrides both with 0.
    param("is_single_jpeg_from_3rd_app", "1");
    param("jpeg_exif_tag_orientation", "5");
    EXPECT_EQ(5, fill().exif_rotate);
    param("is_from_camera_extension", "1");
    EXPECT_EQ(0, fill().exif_rotate);
}

TEST_F(Exif, TheCommentTellsTheGalleryWhatThePictureHas) {
    // The parameters are cleared on each call so that flags don't carry over. What lies elsewhere
    // in data, such as localHdrValid below, stays.
    const auto comment = [this](std::initializer_list<const char*> params) {
        data.pParamsHolder->clear();
        param("picture_exif_flag", "5");
        for (const char* key : params) param(key, "1");
        return std::string(fill().exifcomments);
    };
    // Bits are added to picture_exif_flag: 536870917 is 2^29 + 5 and 2097157 is 2^21 + 5, so HDR
    // with HEIF has one bit of its own instead of two. The next three flags give 2^23 + 2^22 +
    // 2^17 + 5.
    EXPECT_EQ("kelmar_536870917", comment({"ultra_hdr_enable", "heif_enable"}));
    EXPECT_EQ("kelmar_2097157", comment({"ultra_hdr_enable"}));
    EXPECT_EQ("kelmar_12713989", comment({"watermark_stellwick_enable", "group_photo_on_off", "livephoto_enable"}));
    EXPECT_EQ("kelmar_5", comment({"blur_edit_enable", "facerestore_save_result", "watermark_edit_enable"}));
    data.allocSideRecords();
    // A valid local HDR result takes the place of the other HDR bits: 262149 is 2^18 + 5.
    data.pLocalHDRInfo->localHdrValid = 1;
    EXPECT_EQ("kelmar_262149", comment({"ultra_hdr_enable", "heif_enable"}));
}

// In the Exif flash number, 1 means fired, 8 forced on, 16 forced off and 24 automatic. So 9 is
// forced and fired, and 25 automatic and fired.
TEST_F(Exif, Flash) {
    struct Case {
        int exposureMode, mode, state;
        const char* burst;
        int expected;
    };
    for (const Case& c :
         {Case{3, 0, 0, "0", 9}, {3, 0, 0, "1", 24}, {1, 0, 0, "0", 16}, {0, 1, 3, "0", 9}, {2, 2, 3, "0", 25}}) {
        set(ANDROID_CONTROL_AE_MODE, uint8_t(c.exposureMode));
        set(ANDROID_FLASH_MODE, uint8_t(c.mode));
        set(ANDROID_FLASH_STATE, uint8_t(c.state));
        param("burst_shot", c.burst);
        EXPECT_EQ(c.expected, fill().flash_value) << c.exposureMode << ", " << c.mode << ", " << c.state;
    }
}

TEST_F(Exif, LensAndZoom) {
    setUsualTags();
    struct Case {
        int mode, camera;
        Values fNumber;
        const char* lens;
    };
    // In these cases the value changes the f-number in mode 2 but not in the others, and the lens
    // name keeps f/1.8 even there.
    param("blur_show", "2.4");
    for (const Case& c : {Case{0, 0, {18, 10}, "K 7 back camera 5.58mm f/1.8"},
                          {1, 1, {18, 10}, "K 7 front camera 5.58mm f/1.8"},
                          {2, 0, {24, 10}, "K 7 back camera 5.58mm f/1.8"},
                          {15, 0, {18, 10}, "K 7 macro camera 5.58mm f/1.8"},
                          {19, 0, {18, 10}, "K 7 micro camera 5.58mm f/1.8"}}) {
        data.capMode = VYNCapMode(c.mode);
        data.cameraId = c.camera;
        fill();
        EXPECT_EQ(c.fNumber, valuesOf({record->exif_f_number}));
        EXPECT_EQ(c.lens, extra("exif_lens_model"));
    }
    // The aperture is 2 * log2(1.8) = 1.696 in hundredths, with the rest cut off.
    EXPECT_EQ((Values{5580, 1000, 169, 100}), valuesOf({record->exif_focal_length, record->exif_aperture}));

    // A ratio as near to 1 as 1.01 is written as exactly 1. Below 1 the numerator is 0, which in
    // Exif means that no digital zoom was used.
    for (const auto& [zoom, expected] : {std::pair{1.01f, "10000/10000"}, {0.6f, "0/1"}, {2.5f, "25000/10000"}}) {
        set("com.kelmar.digital.zoom.ratio", bytesOf({zoom}));
        fill();
        EXPECT_EQ(expected,
                  extra("exif_digital_zoom_ratio_numerator") + "/" + extra("exif_digital_zoom_ratio_denominator"));
    }
}

TEST_F(Exif, TagsThatAreMissingOrCutOffGiveNoValues) {
    EXPECT_EQ(0, fill().exif_iso);
    setUsualTags();
    fill();
    EXPECT_EQ((Values{-250, 100, -3, 6}), valuesOf({record->exif_brightenss, record->exif_exposure_bias}));
    EXPECT_EQ(23, record->exif_focal_length_35mm);
    set("com.kelmar.aec.frame.info", Bytes(11, 1));
    set("com.kelmar.sensor.properties.info", Bytes(7, 1));
    // Blocks of 11 and 7 bytes are too short for their fields. The values that the usual tags gave
    // must be gone, and nothing may be read past the end.
    fill();
    EXPECT_EQ((Values{0, 0}), valuesOf({record->exif_brightenss}));
    EXPECT_EQ(0, record->exif_exposure_program + record->exif_sensing_method + record->exif_focal_length_35mm);

    EXPECT_EQ(95, record->jpegQuality);
    set(ANDROID_JPEG_QUALITY, uint8_t{80});
    EXPECT_EQ(80, fill().jpegQuality);
    // exchange() leaves null in data, so the metadata isn't freed a second time and the next
    // fill() finds none. The quality then falls back to 95.
    VYN_FREE(std::exchange(data.logicMetadata[0], nullptr));
    EXPECT_EQ(95, fill().jpegQuality);
}

// ---- debug data

TEST_F(Exif, DebugDataIsCompressedWhenThatHelps) {
    const char* const kRaw = "com.kelmar.tunning.stats.debug.unpack";
    Bytes even(5000, 7);
    set(kRaw, even);
    fill();
    ASSERT_LT(record->debugDataSize, 500u);
    Bytes plain(even.size());
    int length = int(plain.size());
    EXPECT_EQ(0, decompress(record->debugData, int(record->debugDataSize), plain.data(), &length));
    EXPECT_EQ(even, plain);

    // Noise doesn't shrink, so the record holds it as it is, where the even bytes above were
    // stored packed.
    const Bytes random = noise(5000);
    set(kRaw, random);
    fill();
    EXPECT_EQ(random, Bytes(record->debugData, record->debugData + record->debugDataSize));
}

TEST_F(Exif, DebugDataWithFalseLengthsIsLeftOut) {
    struct Case {
        size_t size;
        int extraLength;
        uint32_t expected;
    };
    // setSized() announces a length that is off by extraLength. 100 - 90 announces 10 bytes, and
    // just those are taken. One byte more than there are, or a length of -1, leaves the data out,
    // and so does a block of 300,000 bytes.
    for (const Case& c :
         {Case{299'999, 0, 299'999}, {300'000, 0, 0}, {100, 1, 0}, {100, -90, 10}, {0, 0, 0}, {100, -101, 0}}) {
        SCOPED_TRACE(testing::Message() << c.size << " + " << c.extraLength);
        for (const char* tag : {"com.kelmar.tunning.stats.debug", "com.kelmar.tunning.stats.isp.debug"})
            setSized(tag, Bytes(c.size, 9), c.extraLength);
        fill();
        EXPECT_EQ(c.expected, record->debugDataSize);
        // The ISP data has a higher limit, so its 300,000 bytes stay.
        EXPECT_EQ(c.size == 300'000 ? c.size : c.expected, record->ispDebugDataSize);
        EXPECT_EQ(record->debugDataSize > 0, record->debugData != nullptr);
    }
    set("com.kelmar.tunning.stats.debug", {1, 0, 0});
    // Three bytes are too few to hold even the length field.
    EXPECT_EQ(0u, fill().debugDataSize);
}

TEST_F(Exif, StoredDebugDataGoesWithTheFirstPicture) {
    setSized("com.kelmar.tunning.stats.debug", Bytes(20, 9));
    setSized("com.kelmar.tunning.stats.shad.debug", Bytes(30, 9));
    // A picture of a deferred job uses this stored data in place of the tags, which hold 20 and 30
    // bytes. The record takes the pointer and leaves null behind, so the buffer has one owner and
    // a second record gets nothing.
    data.statsDebugData = {50, static_cast<uint8_t*>(VYN_MALLOC(50)), {{"a", "b"}}};
    param("jpeg_callback_for_defer_job", "1");
    auto* const awb = static_cast<LocalAwbDebugData*>(VYN_MALLOC(sizeof(LocalAwbDebugData)));
    *awb = {40, static_cast<uint8_t*>(VYN_MALLOC(40))};
    // Parameters are text, so the pointer travels as a decimal number.
    param("local_awb_debuginfo", std::to_string(reinterpret_cast<intptr_t>(awb)));
    fill();
    EXPECT_EQ(50u, record->debugDataSize);
    EXPECT_EQ(0u, record->shadingDebugDataSize);
    EXPECT_EQ(nullptr, data.statsDebugData.data);
    EXPECT_EQ(nullptr, record->localAwbDebugData);
    EXPECT_EQ(nullptr, awb->data);
    EXPECT_EQ(0u, fill().debugDataSize);
    // Without the deferred job the tags count again, and the record carries the address of the AWB
    // struct.
    param("jpeg_callback_for_defer_job", "0");
    fill();
    EXPECT_EQ(20u, record->debugDataSize);
    EXPECT_EQ(30u, record->shadingDebugDataSize);
    EXPECT_EQ(awb, record->localAwbDebugData);
}

// ---- what stands in the picture

class ExifSegments : public Exif {
protected:
    // The segments of a picture with this record, up to its first scan.
    std::vector<Segment> encode(VYNExifData& exif) {
        // Luma takes 64 * 32 bytes and the interleaved chroma half of that, together 64 * 48. The
        // block is roomy because debug data can be far larger than the picture. size carries the
        // room in and the written length out.
        Bytes pixels(64 * 48, 128), block(2'000'000);
        VYNJpegInImage image{17, 64, 32, 64, pixels.data(), 64, pixels.data() + 64 * 32};
        unsigned long size = block.size();
        EXPECT_EQ(0, sw_encode_data(&image, block.data(), 95, &size, &exif, VYN_COLOR_BT601_FULL, JCS_YCbCr));
        block.resize(size);
        return segmentsOf(block);
    }
};

TEST_F(ExifSegments, TheValuesStandInTheExifData) {
    setUsualTags();
    param("dcip3_enable", "1");
    fill();
    const std::vector<Segment> segments = encode(*record);
    ASSERT_GE(segments.size(), 4u);
    EXPECT_EQ((std::vector<int>{0xD8, 0xE0, 0xE1, 0xE2}),
              (std::vector<int>{segments[0].marker, segments[1].marker, segments[2].marker, segments[3].marker}));
    const ExifRef exif = readExif(segments);
    ASSERT_TRUE(exif);
    struct Case {
        ExifIfd directory;
        int tag;
        const char* expected;
    };
    for (const Case& c : {Case{EXIF_IFD_0, EXIF_TAG_MAKE, "Kelmar"},
                          {EXIF_IFD_0, EXIF_TAG_MODEL, "K 7"},
                          {EXIF_IFD_0, EXIF_TAG_ORIENTATION, "Right-top"},
                          {EXIF_IFD_0, EXIF_TAG_IMAGE_WIDTH, "64"},
                          {EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL, "2023:11:14 23:13:20"},
                          {EXIF_IFD_EXIF, EXIF_TAG_SUB_SEC_TIME, "123"},
                          {EXIF_IFD_EXIF, EXIF_TAG_OFFSET_TIME_ORIGINAL, "+01:00"},
                          {EXIF_IFD_EXIF, EXIF_TAG_EXIF_VERSION, "Exif Version 2.31"},
                          {EXIF_IFD_EXIF, EXIF_TAG_USER_COMMENT, "kelmar_0"},
                          {EXIF_IFD_EXIF, EXIF_TAG_EXPOSURE_TIME, "1/30 sec."},
                          {EXIF_IFD_EXIF, EXIF_TAG_FNUMBER, "f/1.8"},
                          {EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS, "200"},
                          {EXIF_IFD_EXIF, EXIF_TAG_EXPOSURE_BIAS_VALUE, "-0.50 EV"},
                          {EXIF_IFD_EXIF, EXIF_TAG_PIXEL_Y_DIMENSION, "32"},
                          {EXIF_IFD_EXIF, EXIF_TAG_DIGITAL_ZOOM_RATIO, "2.5000"},
                          {EXIF_IFD_EXIF, EXIF_TAG_LENS_MODEL, "K 7 back camera 5.58mm f/1.8"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE_REF, "S"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE, "33, 51, 24.48"},
                          {EXIF_IFD_GPS, EXIF_TAG_GPS_DATE_STAMP, "2023:11:14"}})
        EXPECT_EQ(c.expected, textOf(*exif, c.directory, c.tag)) << std::hex << c.tag;
}

TEST_F(ExifSegments, UnknownValuesAreLeftOut) {
    VYNExifData exif;
    // Here -1 stands for an unknown orientation and leaves the tag out, while 0 is written, as the
    // last check shows.
    exif.exif_rotate = -1;
    exif.writeIccProfile = 0;
    exif.extraParams = {{"exif_digital_zoom_ratio_numerator", "5"}, {"exif_digital_zoom_ratio_denominator", "0"}};
    const std::vector<Segment> segments = encode(exif);
    EXPECT_EQ(0u, contentsOf(segments, 0xE2).size());
    const ExifRef read = readExif(segments);
    EXPECT_EQ("", textOf(*read, EXIF_IFD_0, EXIF_TAG_ORIENTATION));
    EXPECT_EQ("", textOf(*read, EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS));
    EXPECT_EQ("", textOf(*read, EXIF_IFD_EXIF, EXIF_TAG_DIGITAL_ZOOM_RATIO));
    EXPECT_EQ(nullptr, exif_content_get_entry(read->ifd[EXIF_IFD_EXIF], EXIF_TAG_EXPOSURE_TIME));
    EXPECT_EQ(nullptr, exif_content_get_entry(read->ifd[EXIF_IFD_EXIF], EXIF_TAG_SCENE_TYPE));
    EXPECT_EQ(nullptr, exif_content_get_entry(read->ifd[EXIF_IFD_0], EXIF_TAG_MAKE));
    EXPECT_EQ(0u, read->ifd[EXIF_IFD_GPS]->count);
    exif.exif_rotate = 0;
    EXPECT_NE("", textOf(*readExif(encode(exif)), EXIF_IFD_0, EXIF_TAG_ORIENTATION));
}

// Without the names that each segment begins with; the first one has the length of the whole, too.
Bytes payloadOf(const std::vector<Bytes>& segments) {
    Bytes payload;
    for (size_t i = 0; i < segments.size(); ++i) {
        EXPECT_EQ("QTI Debug Metadata", std::string(segments[i].begin(), segments[i].begin() + 18));
        // The name and the byte after it take 19 bytes, and the first segment has 18 more of
        // header, which makes 37.
        payload.insert(payload.end(), segments[i].begin() + (i == 0 ? 37 : 19), segments[i].end());
    }
    return payload;
}

TEST_F(ExifSegments, DebugDataIsSpreadOverSegments) {
    struct Case {
        size_t size, segments, last;
    };
    // A JPEG segment holds at most 65,535 bytes with its own two for the length, so 65,533 here.
    // That leaves 65,496 for data in the first and 65,514 in later ones; one byte more opens a
    // segment of 19 + 1 = 20.
    for (const Case& c : {Case{1000, 1, 1037},
                          {65'496, 1, 65'533},
                          {65'497, 2, 20},
                          {65'496 + 65'514, 2, 65'533},
                          {65'496 + 65'514 + 1, 3, 20}}) {
        SCOPED_TRACE(c.size);
        Bytes debug = noise(c.size);
        VYNExifData exif;
        exif.debugData = debug.data();
        exif.debugDataSize = debug.size();
        const std::vector<Bytes> found = contentsOf(encode(exif), 0xE4);
        ASSERT_EQ(c.segments, found.size());
        EXPECT_EQ(c.last, found.back().size());
        EXPECT_EQ(debug, payloadOf(found));
        // The length right after the name covers the data and the 37 bytes of header, in the
        // machine's byte order.
        const Bytes head = bytesOf({uint32_t(c.size + 37)});
        EXPECT_TRUE(std::equal(head.begin(), head.end(), found[0].begin() + 19));
    }
}

TEST_F(ExifSegments, DebugDataIsDecompressedOnDemand) {
    Bytes plain(100'000, 3), packed(plain.size());
    int length = int(packed.size());
    ASSERT_EQ(0, compress(plain.data(), int(plain.size()), packed.data(), &length));
    packed.resize(length);
    Bytes damaged = packed, huge = noise(1000);
    // Half a stream can't be unpacked, and noise isn't a stream at all. In both cases the bytes
    // must be written as they are.
    damaged.resize(damaged.size() / 2);
    const auto written = [this](Bytes& bytes) {
        VYNExifData exif;
        exif.debugData = bytes.data();
        exif.debugDataSize = bytes.size();
        return payloadOf(contentsOf(encode(exif), 0xE4));
    };
    standin::property("persist.sys.kelmar.debugexif", "true");
    // The spelling counts: with True the packed bytes go out unchanged, and with true they are
    // unpacked first.
    standin::property("persist.sys.kelmar.assert", "True");
    EXPECT_EQ(packed, written(packed));
    standin::property("persist.sys.kelmar.assert", "true");
    EXPECT_EQ(plain, written(packed));
    EXPECT_EQ(damaged, written(damaged));
    EXPECT_EQ(huge, written(huge));
}

TEST_F(ExifSegments, TheOtherPlatformHasASegmentForEachKind) {
    standin::property("ro.hardware", "mt6991");
    if (getPlatform() != 2) GTEST_SKIP() << "this process is the other platform's";
    setSized("com.kelmar.tunning.stats.debug", Bytes(10, 1));
    // One byte more than a segment can hold. On this platform such data isn't split but left out
    // as a whole, while the next block fits exactly.
    setSized("com.kelmar.tunning.stats.isp.debug", Bytes(65'534, 2));
    setSized("com.kelmar.tunning.stats.shad.debug", Bytes(65'533, 3));
    setSized("com.kelmar.tunning.stats.af.debug", Bytes(40, 4));
    setSized("com.kelmar.tunning.stats.ae.debug", {});
    fill();
    EXPECT_EQ("0", extra("exif_ae_stats_data"));
    for (int encoded = 0; encoded < 2; ++encoded) {  // a picture that didn't fit is encoded again
        const std::vector<Segment> segments = encode(*record);
        EXPECT_EQ(std::vector(1, Bytes(10, 1)), contentsOf(segments, 0xE6));
        EXPECT_EQ(0u, contentsOf(segments, 0xE7).size());
        EXPECT_EQ(std::vector(1, Bytes(65'533, 3)), contentsOf(segments, 0xE8));
        EXPECT_EQ(std::vector(1, Bytes(40, 4)), contentsOf(segments, 0xE9));
        EXPECT_EQ(0u, contentsOf(segments, 0xEA).size());
    }
    // Releasing also resets the text in extraParams to 0, so that a later reader doesn't find the
    // address of freed memory there.
    releaseExifDataMem(*record);
    EXPECT_EQ("0", extra("exif_af_stats_data"));
}

TEST_F(ExifSegments, HeifPicturesGetTheSameDataInOnePiece) {
    setUsualTags();
    setSized("com.kelmar.tunning.stats.debug", Bytes(1000, 9));
    fill();
    unsigned exifSize = 0, debugSize = 0;
    unsigned char* debug = nullptr;
    unsigned char* const exif = prepareExifData(record.get(), exifSize, debug, debugSize);
    ASSERT_TRUE(exif && debug);
    EXPECT_EQ(0, memcmp(exif, "Exif\0\0II", 8));
    // Four bytes for the length, 37 of header and 1000 of data. This length comes highest byte
    // first: 0x0411 is 1041.
    ASSERT_EQ(1041u, debugSize);
    EXPECT_EQ((Bytes{0, 0, 4, 0x11, 'Q'}), Bytes(debug, debug + 5));
    EXPECT_EQ(Bytes(1000, 9), Bytes(debug + 41, debug + debugSize));
    // The two buffers are released in different ways, free() for the Exif data and VYN_FREE for
    // the debug data; don't swap them.
    free(exif);
    VYN_FREE(debug);
    // prepareExifData() takes the debug data out of the record, so it can't be released twice.
    EXPECT_EQ(nullptr, record->debugData);

    EXPECT_EQ(nullptr, prepareExifData(nullptr, exifSize, debug, debugSize));
    EXPECT_EQ(nullptr, debug);
}

// ---- maker note

TEST_F(Exif, MakerNoteTellsHowThePictureWasMade) {
    EXPECT_STREQ(
        R"({"PiFlag":"0","tmcFlag":"0","cvtmStatus":"-1","nightFlag":"-1","nightMode": "-1","asdOut": ["0"],)"
        R"("vynAsdOut": ["0"],"vynAsdClsOut": ["0", "0"],"iso": "0","expTime": "0","fType":"-1","bkMode":"-1",)"
        R"("aideblur":"0","aisState":"0","isOpenAISD": "0","hdrFusionFlag": "0","algo": [""],"filter": ":",)"
        R"("rtbOutputMsg": "-1","hdrStatusFlag":"-1","lightUpEnable":"0"})",
        fill().makerNote);
    data.algoFlag = {AlgoType(4), AlgoType(28)};
    data.previewResult.asd.asdResult.aiSceneOut.clsResult[1] = 9;
    set("com.qti.stats_control.aec_long_gain", bytesOf({2.004f}));
    const std::string note = fill().makerNote;
    // The gain of 2.004 becomes ISO 200: times 100, without the fraction.
    for (const char* part : {R"("algo": ["4,28"])", R"("vynAsdClsOut": ["0", "9"])", R"("iso": "200")"})
        EXPECT_NE(std::string::npos, note.find(part)) << part;

    data.algoFlag.assign(200, AlgoType(4));
    // The numbers of 200 algorithms don't fit. The note is cut at 511 characters, which with the
    // final zero make 512 bytes.
    EXPECT_EQ(511u, strlen(fill().makerNote));
}

TEST_F(Exif, DeferredJobsTellTheirTimes) {
    data.algoFlag = {AlgoType(4), AlgoType(28)};
    EXPECT_EQ(R"("capAlgo":"4,28")", getOtherInfoNeedWriteToJpeg(&data));
    param("capture_job_type", "1");
    param("defer_job_trigger_type", "2");
    EXPECT_EQ(R"("capAlgo":"4,28","deferInfo": "Quick")", getOtherInfoNeedWriteToJpeg(&data));
    param("defer_job_trigger_type", "1");
    param("defer_job_access_exif_data", "x");
    param("tracking_trigger_timestamp", "1000");
    param("defer_job_start_process_time", "1500");
    // Position 0 means that the text must begin this way; what follows isn't checked. The 500 is
    // the start time less the trigger time, 1500 - 1000.
    EXPECT_EQ(0u, getOtherInfoNeedWriteToJpeg(&data).find(R"("capAlgo":"4,28","deferInfo": "x|500|)"));
}

}  // namespace
