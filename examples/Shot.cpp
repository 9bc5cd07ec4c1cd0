/*
 * Reads a photo's EXIF data or the clock into a Shot, and turns a Shot into the metadata block
 * that accompanies a frame. Tags answers 0 or an empty text for entries that are missing or
 * malformed, so readShot can fill the fields without checks, and Metadata::addKnown later leaves
 * such zeros out. describeCamera needs no Shot: its block must agree with the constants in
 * Sensor.h. exifForUpright bypasses both and edits the EXIF data itself.
 */
#include "Shot.h"

#include "Sensor.h"

#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <chrono>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <iterator>
#include <memory>
#include <utility>

#include <libexif/exif-data.h>

namespace {

// ---- EXIF data

class Tags {
public:
    explicit Tags(const std::string& path) : mData(exif_data_new_from_file(path.c_str()), exif_data_unref) {}

    int number(ExifIfd ifd, int tag) const {
        const ExifEntry* entry = find(ifd, tag, EXIF_FORMAT_SHORT, 1);
        return entry ? exif_get_short(entry->data, order()) : 0;
    }
    // A rational takes 8 bytes, so index 2, the seconds of an angle, begins at byte 16; asking
    // find for index + 1 components keeps the read inside the entry. A denominator of 0 counts as
    // not known.
    double fraction(ExifIfd ifd, int tag, int index = 0) const {
        const ExifEntry* entry = find(ifd, tag, EXIF_FORMAT_RATIONAL, index + 1);
        if (!entry) return 0;
        const ExifRational value = exif_get_rational(entry->data + 8 * index, order());
        return value.denominator ? double(value.numerator) / value.denominator : 0;
    }
    std::string text(ExifIfd ifd, int tag) const {
        const ExifEntry* entry = find(ifd, tag, EXIF_FORMAT_ASCII, 1);
        const std::string text = entry ? std::string(reinterpret_cast<char*>(entry->data), entry->size) : "";
        return text.substr(0, text.find('\0'));
    }
    int byte(ExifIfd ifd, int tag) const {
        const ExifEntry* entry = find(ifd, tag, EXIF_FORMAT_BYTE, 1);
        return entry ? entry->data[0] : 0;
    }

private:
    // Lets an entry through only if it has the format that the caller decodes, and enough
    // components and bytes for it. The readers above go straight to entry->data and rely on this.
    const ExifEntry* find(ExifIfd ifd, int tag, ExifFormat format, unsigned least) const {
        ExifEntry* entry = mData ? exif_content_get_entry(mData->ifd[ifd], static_cast<ExifTag>(tag)) : nullptr;
        const bool isSound = entry && entry->format == format && entry->components >= least &&
                             entry->size >= least * exif_format_get_size(format);
        return isSound ? entry : nullptr;
    }
    ExifByteOrder order() const { return exif_data_get_byte_order(mData.get()); }

    const std::unique_ptr<ExifData, void (*)(ExifData*)> mData;
};

// The number that EXIF data has for each way to hold a camera: how far it was turned, and whether the photo is a mirror
// image of that.
constexpr struct {
    // The index is the EXIF number itself: 6 gives 90 degrees, 5 gives 270 and mirrored. Entry 0
    // serves photos without the tag, for which Tags::number answers 0.
    int degrees;
    bool isMirrored;
} kOrientations[] = {{0, false},  {0, false},  {0, true},  {180, false}, {180, true},
                     {270, true}, {90, false}, {90, true}, {270, false}};

// Seconds since 1970 of a text like 2024:05:17 18:30:00; 0 for another one.
time_t secondsOf(const std::string& text, time_t (*toSeconds)(tm*)) {
    tm time{};
    // -1 has mktime find out whether summer time applied on that day; 0 would take the text as
    // standard time.
    time.tm_isdst = -1;
    if (!strptime(text.c_str(), "%Y:%m:%d %H:%M:%S", &time)) return 0;
    return toSeconds(&time);
}

// The text is local time where the photo was taken. With an offset it is read as if it were UTC
// and the offset is taken off afterwards: 18:30:00 with +02:00 loses 7200 s and becomes 16:30 UTC.
// Without one, mktime applies this device's time zone and tm_gmtoff stays 0.
void readTime(const Tags& tags, Shot& shot) {
    const std::string offset = tags.text(EXIF_IFD_EXIF, EXIF_TAG_OFFSET_TIME_ORIGINAL);
    tm zone{};
    const bool hasZone = strptime(offset.c_str(), "%z", &zone);
    shot.time = 1000 * secondsOf(tags.text(EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL), hasZone ? timegm : mktime);
    if (shot.time == 0) return;
    const std::string fraction = tags.text(EXIF_IFD_EXIF, EXIF_TAG_SUB_SEC_TIME_ORIGINAL);
    // The tag holds only the digits after the point: 25 becomes 0.25 and so 250 ms, and an empty
    // text adds nothing.
    shot.time += static_cast<int64_t>(1000 * atof(("0." + fraction).c_str())) - 1000 * zone.tm_gmtoff;
    shot.offset = offset;
}

void readPlace(const Tags& tags, Shot& shot) {
    // Degrees, minutes and seconds make one number: 48, 30 and 36 give 48 + 0.5 + 0.01 = 48.51,
    // negated when the side is S or W.
    const auto angle = [&](int tag, int sideTag, const char* negativeSide) {
        const auto part = [&](int i) { return tags.fraction(EXIF_IFD_GPS, tag, i); };
        const double degrees = part(0) + part(1) / 60 + part(2) / 3600;
        return tags.text(EXIF_IFD_GPS, sideTag) == negativeSide ? -degrees : degrees;
    };
    // 0 is a real latitude, so the reference letter tells whether there is a place, not the
    // number.
    if (tags.text(EXIF_IFD_GPS, EXIF_TAG_GPS_LATITUDE_REF).empty()) return;
    const double altitude = tags.fraction(EXIF_IFD_GPS, EXIF_TAG_GPS_ALTITUDE);
    shot.place = {angle(EXIF_TAG_GPS_LATITUDE, EXIF_TAG_GPS_LATITUDE_REF, "S"),
                  angle(EXIF_TAG_GPS_LONGITUDE, EXIF_TAG_GPS_LONGITUDE_REF, "W"),
                  tags.byte(EXIF_IFD_GPS, EXIF_TAG_GPS_ALTITUDE_REF) == 1 ? -altitude : altitude};
    // Midnight is added because secondsOf wants a whole date and time, and GPS time is UTC, hence
    // timegm. Without a date placeTime stays 0, and describeFrame leaves it out.
    const time_t day = secondsOf(tags.text(EXIF_IFD_GPS, EXIF_TAG_GPS_DATE_STAMP) + " 00:00:00", timegm);
    const auto time = [&](int i) { return tags.fraction(EXIF_IFD_GPS, EXIF_TAG_GPS_TIME_STAMP, i); };
    if (day) shot.placeTime = day + static_cast<int64_t>(3600 * time(0) + 60 * time(1) + time(2));
}

// ---- metadata

class Metadata {
public:
    // The block does not grow: it has room for 32 entries, and 512 bytes for values that need more
    // than four. describeFrame adds 16 entries at most.
    Metadata() : mBlock(allocate_camera_metadata(32, 512), free_camera_metadata) {}
    // T must be the type that the tag is defined with, since only a bare pointer and a count go on
    // to the block. This is why describeFrame passes its modes through a uint8_t.
    template <class T>
    void add(uint32_t tag, const T& value) {
        add(tag, &value, 1);
    }
    template <class T>
    void addKnown(uint32_t tag, const T& value) {
        if (value != 0) add(tag, value);
    }
    template <class T, size_t N>
    void add(uint32_t tag, const std::array<T, N>& values) {
        add(tag, values.data(), N);
    }
    camera_metadata* copy() const { return camVynMetadataCopy(mBlock.get()); }

private:
    void add(uint32_t tag, const void* values, size_t count) {
        add_camera_metadata_entry(mBlock.get(), tag, values, count);
    }
    const std::unique_ptr<camera_metadata, void (*)(camera_metadata*)> mBlock;
};

}  // namespace

Shot shotNow() {
    using namespace std::chrono;
    Shot shot;
    shot.time = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
    shot.placeTime = shot.time / 1000;
    const time_t seconds = shot.placeTime;
    tm local;
    char offset[8] = "";
    if (localtime_r(&seconds, &local)) strftime(offset, sizeof(offset), "%z", &local);
    // strftime writes +0530; the colon goes in after the sign and the two digits of the hours,
    // which gives +05:30.
    shot.offset = std::string(offset).insert(offset[0] ? 3 : 0, ":");
    return shot;
}

Shot readShot(const std::string& path) {
    const Tags tags(path);
    Shot shot;
    readTime(tags, shot);
    // The time is the one field that is not left unknown. Its offset stays empty in this case.
    if (shot.time == 0) shot.time = shotNow().time;
    shot.exposureTime = static_cast<int64_t>(1e9 * tags.fraction(EXIF_IFD_EXIF, EXIF_TAG_EXPOSURE_TIME));
    shot.iso = tags.number(EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS);
    shot.aperture = static_cast<float>(tags.fraction(EXIF_IFD_EXIF, EXIF_TAG_FNUMBER));
    shot.focalLength = static_cast<float>(tags.fraction(EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH));
    const int orientation = tags.number(EXIF_IFD_0, EXIF_TAG_ORIENTATION);
    // The number comes from the file and can be as high as 65535; beyond the table the shot keeps
    // 0 degrees and no mirroring.
    if (orientation < int(std::size(kOrientations))) {
        shot.orientation = kOrientations[orientation].degrees;
        shot.isMirrored = kOrientations[orientation].isMirrored;
    }
    shot.hasFlash = tags.number(EXIF_IFD_EXIF, EXIF_TAG_FLASH) & 1;
    shot.hasOwnWhiteBalance = tags.number(EXIF_IFD_EXIF, EXIF_TAG_WHITE_BALANCE) == 1;
    readPlace(tags, shot);
    return shot;
}

std::vector<uint8_t> exifForUpright(const std::string& path, int width, int height) {
    const std::unique_ptr<ExifData, void (*)(ExifData*)> data(exif_data_new_from_file(path.c_str()), exif_data_unref);
    if (!data) return {};
    // Overwrites a value in place and in the format that the entry already has, as dimensions may
    // be short or long. A tag that the photo lacks is not added.
    const auto correct = [&](ExifIfd ifd, int tag, int value) {
        const ExifEntry* entry = exif_content_get_entry(data->ifd[ifd], static_cast<ExifTag>(tag));
        const ExifByteOrder order = exif_data_get_byte_order(data.get());
        if (!entry || entry->size < exif_format_get_size(entry->format)) return;
        if (entry->format == EXIF_FORMAT_SHORT) exif_set_short(entry->data, order, value);
        if (entry->format == EXIF_FORMAT_LONG) exif_set_long(entry->data, order, value);
    };
    correct(EXIF_IFD_0, EXIF_TAG_ORIENTATION, 1);
    correct(EXIF_IFD_EXIF, EXIF_TAG_PIXEL_X_DIMENSION, width);
    correct(EXIF_IFD_EXIF, EXIF_TAG_PIXEL_Y_DIMENSION, height);
    // The small picture in there shows the photo as it was.
    free(std::exchange(data->data, nullptr));
    // Pointer and size describe the thumbnail together, so both are cleared. With the pointer
    // null, exif_data_unref does not free it a second time.
    data->size = 0;
    ExifContent* const small = data->ifd[EXIF_IFD_1];
    while (small->count > 0) exif_content_remove_entry(small, small->entries[0]);

    // The segment's length field ends at 65,535 and counts its own two bytes. Larger data gives an
    // empty vector, just as an unreadable photo does.
    constexpr unsigned kMostBytes = 65'533;  // of a JPEG's segment
    unsigned char* bytes = nullptr;
    unsigned size = 0;
    exif_data_save_data(data.get(), &bytes, &size);
    const std::unique_ptr<unsigned char, void (*)(void*)> owned(bytes, free);
    return size <= kMostBytes ? std::vector<uint8_t>(bytes, bytes + size) : std::vector<uint8_t>();
}

camera_metadata* describeFrame(const Shot& shot) {
    constexpr uint8_t kQuality = 95;
    Metadata metadata;
    const auto addMode = [&](uint32_t tag, uint8_t mode) { metadata.add(tag, mode); };
    metadata.add(ANDROID_JPEG_ORIENTATION, shot.orientation);
    metadata.add(ANDROID_JPEG_QUALITY, kQuality);
    addMode(ANDROID_CONTROL_AE_MODE, ANDROID_CONTROL_AE_MODE_ON);
    addMode(ANDROID_CONTROL_AWB_MODE,
            shot.hasOwnWhiteBalance ? ANDROID_CONTROL_AWB_MODE_OFF : ANDROID_CONTROL_AWB_MODE_AUTO);
    addMode(ANDROID_CONTROL_SCENE_MODE, 0);
    addMode(ANDROID_FLASH_MODE, shot.hasFlash ? ANDROID_FLASH_MODE_SINGLE : ANDROID_FLASH_MODE_OFF);
    addMode(ANDROID_FLASH_STATE, shot.hasFlash ? ANDROID_FLASH_STATE_FIRED : ANDROID_FLASH_STATE_UNAVAILABLE);
    metadata.add(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, shot.compensation);
    metadata.addKnown(ANDROID_SENSOR_EXPOSURE_TIME, shot.exposureTime);
    metadata.addKnown(ANDROID_SENSOR_SENSITIVITY, shot.iso);
    metadata.add(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, shot.boost);
    std::array<camera_metadata_rational_t, 3> neutral;
    // As fractions of green: 9/18, 18/18 and 10/18.
    for (int i = 0; i < 3; ++i) neutral[i] = {kSensorNeutral[i], kSensorNeutral[1]};
    metadata.add(ANDROID_SENSOR_NEUTRAL_COLOR_POINT, neutral);
    metadata.addKnown(ANDROID_LENS_APERTURE, shot.aperture);
    metadata.addKnown(ANDROID_LENS_FOCAL_LENGTH, shot.focalLength);
    // The timestamp depends on the place, too: shotNow fills placeTime but leaves place empty, and
    // then neither is added.
    if (shot.place) {
        metadata.add(ANDROID_JPEG_GPS_COORDINATES, *shot.place);
        metadata.addKnown(ANDROID_JPEG_GPS_TIMESTAMP, shot.placeTime);
    }
    return metadata.copy();
}

camera_metadata* describeCamera() {
    Metadata metadata;
    constexpr uint8_t kDaylight = 21;
    // From the colours of the world to those of a screen, which the filters have, too.
    constexpr int32_t kColours[3][3] = {{32'405, -15'371, -4'985}, {-9'693, 18'760, 416}, {556, -2'040, 10'572}};
    std::array<camera_metadata_rational_t, 9> colours;
    // Each row is scaled by its filter's strength relative to green. Multiplying has to come
    // first, as 9 / 18 is 0 in whole numbers: 32,405 * 9 / 18 gives 16,202, or 1.6202 over 10,000.
    // The green row stays as it is.
    for (int i = 0; i < 9; ++i)
        colours[i] = {kColours[i / 3][i % 3] * kSensorNeutral[i / 3] / kSensorNeutral[1], 10'000};
    metadata.add(ANDROID_CONTROL_AE_COMPENSATION_STEP, camera_metadata_rational_t{1, 6});
    metadata.add(ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT,
                 uint8_t{ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_RGGB});
    metadata.add(ANDROID_SENSOR_INFO_WHITE_LEVEL, int32_t{kSensorWhite});
    metadata.add(ANDROID_SENSOR_BLACK_LEVEL_PATTERN,
                 std::array<int32_t, 4>{kSensorBlack, kSensorBlack, kSensorBlack, kSensorBlack});
    metadata.add(ANDROID_SENSOR_INFO_SENSITIVITY_RANGE, std::array<int32_t, 2>{50, 6400});
    metadata.add(ANDROID_SENSOR_REFERENCE_ILLUMINANT1, kDaylight);
    metadata.add(ANDROID_SENSOR_COLOR_TRANSFORM1, colours);
    return metadata.copy();
}
