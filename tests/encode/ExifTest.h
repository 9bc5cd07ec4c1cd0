/*
 * Takes an encoded JPEG apart into its marker segments and lets libexif parse the first 0xE1
 * segment, so that a test can compare tags as text. The fixture holds a capture with one 64 x 32
 * input buffer, metadata of its own and the static metadata of a camera. A test fills these
 * through the setters before it encodes. Vendor tags are numbered on first use in a map to which
 * the capture points too, so both sides agree on the numbers.
 */
#pragma once

// A capture with one picture, whose camera metadata a test fills tag by tag.

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "encode/JpegExif.h"
#include "encode/SoftJpeg.h"

#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <cstdlib>
#include <cstring>
#include <ctime>
#include <initializer_list>
#include <memory>
#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

// Copies the values as they lie in memory, so the element type sets the width and the machine sets
// the byte order: {2.5f} gives four bytes.
template <class T>
Bytes bytesOf(std::initializer_list<T> values) {
    const auto* begin = reinterpret_cast<const uint8_t*>(values.begin());
    return Bytes(begin, begin + values.size() * sizeof(T));
}

// The segments of a JPEG up to the head of its first scan, and all bytes behind it.
struct Segment {
    // The byte behind 0xFF. The head of the scan and the bytes behind it are two entries that both
    // carry 0xDA.
    int marker;
    Bytes content;
};
inline std::vector<Segment> segmentsOf(const Bytes& jpeg) {
    // The start marker has no length field, so it is entered by hand and the walk begins behind
    // its two bytes.
    std::vector<Segment> segments{{0xD8, {}}};
    for (size_t at = 2; segments.back().marker != 0xDA;) {
        // The length counts its own two bytes but not the marker: 00 10 means 14 bytes of content
        // and a step of 18.
        const size_t length = jpeg.at(at + 2) << 8 | jpeg.at(at + 3);
        EXPECT_EQ(0xFF, jpeg[at]);
        EXPECT_LE(at + 2 + length, jpeg.size());
        segments.push_back({jpeg[at + 1], Bytes(&jpeg[at + 4], &jpeg[at + 2] + length)});
        at += 2 + length;
        // Scan data has no length field, so all that is left becomes one last entry. Its marker
        // also ends the loop.
        if (segments.back().marker == 0xDA) segments.push_back({0xDA, Bytes(jpeg.begin() + at, jpeg.end())});
    }
    return segments;
}
inline std::vector<Bytes> contentsOf(const std::vector<Segment>& segments, int marker) {
    std::vector<Bytes> contents;
    for (const Segment& segment : segments)
        if (segment.marker == marker) contents.push_back(segment.content);
    return contents;
}

// Gives null if there is no 0xE1 segment, so callers must check before they use it.
inline ExifRef readExif(const std::vector<Segment>& segments) {
    const std::vector<Bytes> found = contentsOf(segments, 0xE1);
    if (found.empty()) return nullptr;
    ExifRef exif(exif_data_new());
    // Must come before loading: with this option libexif repairs what it loads and adds missing
    // tags, which would hide faults of the encoder.
    exif_data_unset_option(exif.get(), EXIF_DATA_OPTION_FOLLOW_SPECIFICATION);
    exif_data_load_data(exif.get(), found[0].data(), found[0].size());
    return exif;
}
// Gives the text libexif makes of a value, cut to 599 characters, and an empty text if the tag is
// missing.
inline std::string textOf(const ExifData& exif, ExifIfd directory, int tag) {
    char text[600] = "";
    if (ExifEntry* entry = exif_content_get_entry(exif.ifd[directory], ExifTag(tag)))
        exif_entry_get_value(entry, text, sizeof(text));
    return text;
}

class ExifTest : public testing::Test {
protected:
    ExifTest() {
        // POSIX counts this offset westwards, so -1 is one hour east of UTC, without summer time.
        // The picture time 1700000000123 is 22:13:20 in UTC and 23:13:20 here, which fits the
        // "+01:00" given with it.
        setenv("TZ", "CET-1", 1);
        tzset();
        standin::property("ro.hardware", "qcom");
        data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        data.pVendorTAG = &tags;
        // Values of more than four bytes lie outside the entries, so large vendor blobs need this
        // much room.
        data.logicMetadata[0] = allocate_camera_metadata(64, 700'000);
        data.staticMetadata = camera.get();
        EXPECT_EQ(0, camVynBufferAllocate(64, 32, 17, &data.vynInputBuff[0].imageBuffer, 0x33, nullptr));
    }

    template <class T>
    void set(uint32_t tag, const T& value) {
        // A failed ASSERT leaves just this helper; the test itself goes on. T must fit the tag's
        // type, which is why callers write uint8_t{1} or int32_t{90}.
        ASSERT_EQ(0, VYNMetadata::setMetadata(data.logicMetadata[0], tag, &value, 1));
    }
    template <class T>
    void setOfCamera(uint32_t tag, std::initializer_list<T> values) {
        ASSERT_EQ(0, VYNMetadata::setMetadata(camera.get(), tag, values.begin(), int(values.size())));
    }
    template <class T>
    void setAll(uint32_t tag, const std::vector<T>& values) {
        ASSERT_EQ(0, VYNMetadata::setMetadata(data.logicMetadata[0], tag, values.data(), int(values.size())));
    }
    void set(const char* name, const Bytes& bytes) {
        // A known name keeps its number. A new one gets the next free number of the vendor range:
        // 0x80000000, then 0x80000001.
        const auto [tag, isNew] = tags.emplace(name, 0x80000000 + uint32_t(tags.size()));
        // The metadata library has no built-in type for a vendor tag, so the type is given before
        // the first write.
        if (isNew) standin::tagTypes({{tag->second, TYPE_BYTE}});
        ASSERT_EQ(0, VYNMetadata::setMetadata(data.logicMetadata[0], tag->second, bytes.data(), int(bytes.size())));
    }
    void setSized(const char* name, Bytes bytes, int extraLength = 0) {
        // The four length bytes go in front. With extraLength 2, three bytes are announced as
        // five, which makes a blob that claims more than it holds.
        const Bytes length = bytesOf({uint32_t(bytes.size() + extraLength)});
        bytes.insert(bytes.begin(), length.begin(), length.end());
        set(name, bytes);
    }
    void param(const char* key, const std::string& value) { data.pParamsHolder->set(key, value); }
    void switchOn(const std::vector<std::string>& keys) {
        // Joins the keys to one JSON object, with a comma before each entry but the first. The
        // file must be written before the parser is called.
        std::string entries;
        for (const std::string& key : keys)
            entries += (entries.empty() ? "\"" : ", \"") + key + R"(": {"type": "int", "value": [1]})";
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config", "{" + entries + "}");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    }

    // What a phone's camera tells of a picture.
    void setUsualTags() {
        standin::property("ro.product.model", "K 7");
        standin::property("ro.product.manufacturer", "Kelmar");
        param("picture_date_time", "1700000000123");
        param("picture_offset_time", "+01:00");
        param("gps_time", "1700000000000");
        param("gps_coords", "[-33.8568, 151.2153, 4.9E-324]");
        set(ANDROID_CONTROL_AWB_MODE, uint8_t{1});
        set(ANDROID_JPEG_ORIENTATION, int32_t{90});
        set(ANDROID_SENSOR_SENSITIVITY, int32_t{400});
        set(ANDROID_SENSOR_EXPOSURE_TIME, int64_t{33'333'333});
        set(ANDROID_LENS_FOCAL_LENGTH, 5.58f);
        set(ANDROID_LENS_APERTURE, 1.8f);
        set(ANDROID_CONTROL_AE_MODE, uint8_t{1});
        set(ANDROID_FLASH_MODE, uint8_t{0});
        set(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, int32_t{-3});
        // One step is 1/6 EV, so the compensation of -3 steps set above means -0.5 EV.
        setOfCamera(ANDROID_CONTROL_AE_COMPENSATION_STEP, {camera_metadata_rational_t{1, 6}});
        set("com.kelmar.aec.frame.info", {2, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0x20, 0xC0});  // -2.5
        set("com.kelmar.digital.zoom.ratio", bytesOf({2.5f}));
        set("com.kelmar.sensor.properties.info", {2, 0, 0, 0, 0, 0, 0xB8, 0x41});  // 23 mm
        set("org.codeaurora.qcamera3.exposure_metering.exposure_metering_mode", bytesOf({int32_t{1}}));
    }

    standin::Phone phone;
    // Entries must stay once they are added: the size of the map gives the next number, which
    // would otherwise be handed out twice.
    VYNVendorTagMap tags;
    // Declared before the capture, which holds a plain pointer to it, and therefore destroyed
    // after it.
    const std::unique_ptr<camera_metadata, decltype(&free_camera_metadata)> camera{allocate_camera_metadata(32, 1024),
                                                                                   free_camera_metadata};
    PictralData data;  // frees what it owns before the tags go
};
