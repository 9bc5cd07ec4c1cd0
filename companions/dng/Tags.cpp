/*
 * Fills the directories of a DNG from the capture's metadata, the client's parameters and the
 * finished JPEG. describe handles the raw picture: it gathers a SensorImage, then passes it or its
 * metadata to helpers that each set one group of fields. describePreview and describePlace serve
 * the embedded JPEG and its GPS fields. sensorImageOf is shared with the encoder, so the tiles and
 * the fields agree on whether the samples are a mosaic. Metadata that is absent mostly leaves its
 * field out, while failed corrections give up the whole description.
 */
#include "dng/Tags.h"

#include "base/VYNText.h"
#include "encode/JpegExif.h"

#include <libexif/exif-data.h>
#include <sys/system_properties.h>
#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>
#include <ctime>
#include <memory>

using android::RawImage;
using android::SensorArray;
using android::SensorImage;

namespace dng {
namespace {

// Copies the values out; callers take an empty vector to mean that the tag is absent.
template <class T>
std::vector<T> values(const camera_metadata* block, uint32_t tag) {
    const auto found = android::metadataValues<T>(block, tag);
    return {found.begin(), found.end()};
}

std::string property(const char* name) {
    // Starts empty, so that a property that isn't set gives an empty string.
    char value[PROP_VALUE_MAX] = "";
    __system_property_get(name, value);
    return value;
}

// The first name in the list whose property isn't empty wins.
std::string modelName() {
    std::string model;
    for (const char* name : android::kModelNames)
        if (model.empty()) model = property(name);
    return model;
}

// Keeps three decimals: 1.8 becomes 1800 / 1000. Negative values become zero, as the fraction has
// no sign.
std::vector<Fraction> fraction(float value) {
    return {{static_cast<uint32_t>(std::lround(std::max(value, 0.f) * 1000)), 1000}};
}

void describeSamples(const SensorImage& sensor, const RawImage& image, Directory& main) {
    constexpr uint16_t kColourFilters = 32'803, kLinear = 34'892, kLosslessJpeg = 7;
    const bool isDeveloped = image.format == RawImage::FORMAT_THREE_CHANNELS;
    const size_t samples = isDeveloped ? 3 : 1;
    main.set(254, std::vector<uint32_t>{0});
    main.set(256, std::vector<uint32_t>{image.width});
    main.set(257, std::vector<uint32_t>{image.height});
    main.set(258, std::vector<uint16_t>(samples, 16));
    main.set(259, std::vector<uint16_t>{kLosslessJpeg});
    main.set(262, std::vector<uint16_t>{sensor.isMosaic ? kColourFilters : kLinear});
    main.set(277, std::vector<uint16_t>{static_cast<uint16_t>(samples)});
    main.set(284, std::vector<uint16_t>{1});
    const SensorArray& array = sensor.array;
    // The offsets count only if the picture includes the sensor's border; otherwise the array
    // starts at its first sample.
    const uint32_t left = array.hasBorder ? array.left : 0, top = array.hasBorder ? array.top : 0;
    const uint32_t wide = array.width, high = array.height;
    main.set(50719, std::vector<uint32_t>{0, 0});
    main.set(50720, std::vector<uint32_t>{wide, high});
    // Top, left, bottom, right: an array of 4000 by 3000 at left 16 and top 12 gives 12, 16, 3012,
    // 4016. The crop above counts from this corner, so its origin is 0, 0.
    main.set(50829, std::vector<uint32_t>{top, left, top + high, left + wide});
    if (sensor.isMosaic) {
        uint8_t filters[4];
        android::convertCFA(sensor.arrangement, filters);
        main.set(33421, std::vector<uint16_t>{2, 2});
        main.set(33422, std::vector<uint8_t>(filters, filters + 4));
    }
    // Full 16-bit range unless the samples come as FORMAT_MOSAIC, for which the sensor's own
    // levels are looked up.
    std::vector<uint32_t> white(samples, 65'535);
    if (image.format == RawImage::FORMAT_MOSAIC) {
        const auto level = values<int32_t>(sensor.camera, ANDROID_SENSOR_INFO_WHITE_LEVEL);
        if (!level.empty()) white = {static_cast<uint32_t>(level[0])};
        std::vector<Fraction> black;
        // The levels measured for this shot go before the camera's usual ones. They are written
        // only if there are four, one for each place in the 2 by 2 pattern.
        for (const float measured : values<float>(sensor.shot, ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL))
            black.push_back(fraction(measured)[0]);
        if (black.empty())
            for (const int32_t usual : values<int32_t>(sensor.camera, ANDROID_SENSOR_BLACK_LEVEL_PATTERN))
                black.push_back({static_cast<uint32_t>(usual), 1});
        if (black.size() == 4) {
            main.set(50713, std::vector<uint16_t>{2, 2});
            main.set(50714, black);
        }
    }
    main.set(50717, white);
}

// False makes describe fail, and with it the whole file. Developed pictures need no opcodes, and
// the correction of samples is made for FORMAT_MOSAIC alone.
bool describeCorrections(const SensorImage& sensor, const RawImage& image, Directory& main) {
    if (image.format == RawImage::FORMAT_THREE_CHANNELS) return true;
    std::vector<uint8_t> samples, lens;
    if (image.format == RawImage::FORMAT_MOSAIC && !android::makeSampleOpcodes(sensor, samples)) return false;
    if (!android::makeLensOpcodes(sensor, lens)) return false;
    main.set(51009, Directory::UNDEFINED, samples.size(), samples.data(), samples.size());
    main.set(51022, Directory::UNDEFINED, lens.size(), lens.data(), lens.size());
    return true;
}

void describeColours(const camera_metadata* camera, const camera_metadata* shot, bool isCalibrated, Directory& main) {
    constexpr struct {
        uint16_t tag;
        uint32_t light, matrix, calibration;
    } kLights[] = {{0, ANDROID_SENSOR_REFERENCE_ILLUMINANT1, ANDROID_SENSOR_COLOR_TRANSFORM1,
                    ANDROID_SENSOR_CALIBRATION_TRANSFORM1},
                   {1, ANDROID_SENSOR_REFERENCE_ILLUMINANT2, ANDROID_SENSOR_COLOR_TRANSFORM2,
                    ANDROID_SENSOR_CALIBRATION_TRANSFORM2}};
    for (const auto& each : kLights) {
        const auto light = values<uint8_t>(camera, each.light);
        const auto matrix = values<SignedFraction>(camera, each.matrix);
        // Stops instead of skipping, so the second light is never described without the first.
        if (light.empty() || matrix.empty()) break;
        // The second light's fields follow the first one's by one number, which is what tag adds.
        main.set(50778 + each.tag, std::vector<uint16_t>{light[0]});
        main.set(50721 + each.tag, matrix);
        if (isCalibrated) main.set(50723 + each.tag, values<SignedFraction>(camera, each.calibration));
    }
    main.set(50728, values<Fraction>(shot, ANDROID_SENSOR_NEUTRAL_COLOR_POINT));
}

// The maker's look: a tone curve, and a map of colours for each of the two lights.
void describeLook(const camera_metadata* shot, Directory& main) {
    constexpr uint32_t kHues = 36, kSaturations = 20, kValues = 20;
    constexpr size_t kMapSize = size_t{3} * kHues * kSaturations * kValues;
    main.set(50940, values<float>(shot, ANDROID_SENSOR_PROFILE_TONE_CURVE));
    // Both maps lie in one array, one behind the other. Each has 3 * 36 * 20 * 20 = 43200 numbers,
    // so fewer than 86400 means no maps, though the tone curve is set already.
    const auto maps = values<float>(shot, ANDROID_SENSOR_PROFILE_HUE_SAT_MAP);
    if (maps.size() < 2 * kMapSize) return;
    main.set(50937, std::vector<uint32_t>{kHues, kSaturations, kValues});
    main.set(50938, std::vector<float>(maps.begin(), maps.begin() + kMapSize));
    main.set(50939, std::vector<float>(maps.begin() + kMapSize, maps.begin() + 2 * kMapSize));
}

void describeNoise(const SensorImage& sensor, Directory& main) {
    uint8_t filters[4]{};
    // Zero means that the filters could be told from the arrangement; otherwise no noise is
    // described.
    if (android::convertCFA(sensor.arrangement, filters) == 0)
        main.set(51041, android::noiseProfile(sensor.shot, android::isMonochrome(sensor.camera), filters));
}

// Called for the main directory and again for the Exif one, so both tell the same exposure. Each
// value that is missing is left out by itself.
void describeShot(const camera_metadata* shot, std::optional<uint16_t> iso, Directory& directory) {
    const auto time = values<int64_t>(shot, ANDROID_SENSOR_EXPOSURE_TIME);
    const auto length = values<float>(shot, ANDROID_LENS_FOCAL_LENGTH),
               aperture = values<float>(shot, ANDROID_LENS_APERTURE);
    uint32_t seconds[2];
    if (!time.empty() && android::exposureFraction(time[0], seconds))
        directory.set(33434, std::vector<Fraction>{{seconds[0], seconds[1]}});
    if (iso) directory.set(34855, std::vector<uint16_t>{*iso});
    if (!length.empty()) directory.set(37386, fraction(length[0]));
    if (!aperture.empty()) directory.set(33437, fraction(aperture[0]));
}

uint16_t orientationOf(const camera_metadata* shot) {
    const auto degrees = values<int32_t>(shot, ANDROID_JPEG_ORIENTATION);
    // Without metadata the picture counts as turned by 90 degrees, which is written as 6. Angles
    // other than the three named give 1, not turned.
    const int turn = degrees.empty() ? 90 : degrees[0];
    return turn == 90 ? 6 : turn == 180 ? 3 : turn == 270 ? 8 : 1;
}

}  // namespace

SensorImage sensorImageOf(const android::PictralData& record, const RawImage& image) {
    const camera_metadata* const camera = record.staticMetadata;
    // Stands in when findArray knows no array for this size: the whole picture, without a border.
    const SensorArray all{0, 0, static_cast<int32_t>(image.width), static_cast<int32_t>(image.height), false};
    const int arrangement = android::findArrangement(camera, record.param("dng_bayer_pattern_type", -1));
    // The index is clamped so that it can't leave logicMetadata. Only arrangements 0 to 3 are a
    // mosaic; -1 is stored as 255, so look at isMosaic before using it.
    return {camera, record.logicMetadata[std::clamp(record.metaIndex, 0, android::kMaxInputFrames - 1)],
            android::findArray(camera, image.width, image.height).value_or(all),
            image.format != RawImage::FORMAT_THREE_CHANNELS && !android::isMonochrome(camera) && arrangement >= 0 &&
                arrangement < 4,
            static_cast<uint8_t>(arrangement)};
}

bool describe(const android::PictralData& record, const RawImage& image, Directory& main, Directory& exif) {
    const SensorImage sensor = sensorImageOf(record, image);
    const camera_metadata* const shot = sensor.shot;
    describeSamples(sensor, image, main);
    if (!describeCorrections(sensor, image, main)) return false;
    // A raw picture without a colour mosaic gets no colour matrices. Calibration is left out for
    // FORMAT_MOSAIC_16.
    if (sensor.isMosaic || image.format == RawImage::FORMAT_THREE_CHANNELS)
        describeColours(sensor.camera, shot, image.format != RawImage::FORMAT_MOSAIC_16, main);
    if (image.format != RawImage::FORMAT_THREE_CHANNELS) {
        describeLook(shot, main);
        describeNoise(sensor, main);
    }
    const VYNVendorTagMap tags = record.pVendorTAG ? *record.pVendorTAG : VYNVendorTagMap();
    auto iso = android::isoRating(sensor.camera, shot, tags);
    // The plain sensitivity is used only when isoRating gives nothing. It is saturated because the
    // field holds 16 bits.
    if (const auto measured = values<int32_t>(shot, ANDROID_SENSOR_SENSITIVITY); !iso && !measured.empty())
        iso = android::saturate<uint16_t>(measured[0]);
    describeShot(shot, iso, main);
    describeShot(shot, iso, exif);
    const float brighter = android::baselineExposure(shot, tags, record.param("dng_baseline_exposure", 0.f));
    // Hundredths of a stop: 0.5 becomes 50 / 100.
    main.set(50730, std::vector<SignedFraction>{{android::saturate<int32_t>(brighter * 100), 100}});

    const std::string maker = property("ro.product.manufacturer");
    main.set(271, maker);
    main.set(272, modelName());
    main.set(274, std::vector<uint16_t>{orientationOf(shot)});
    main.set(50706, std::vector<uint8_t>{1, 4, 0, 0});
    main.set(50707, std::vector<uint8_t>{1, 1, 0, 0});
    main.set(50708, property("ro.product.model") + "-" + maker + "-" + property("ro.product.brand"));

    // In the zone that the client names: a stored picture may be made in another one than it was taken in.
    tm zone{};
    const bool hasZone = strptime(record.param("picture_offset_time").c_str(), "%z", &zone);
    // The client's milliseconds become seconds, moved by the zone's offset so that gmtime_r shows
    // that zone's clock: 1000000 ms at two hours ahead is 1000 + 7200 = 8200 seconds, or 02:16:40.
    // If the zone can't be read, the device's own is used through localtime_r.
    const time_t seconds = record.param<long long>("picture_date_time", 0) / 1000 + zone.tm_gmtoff;
    tm local{};
    char time[32] = "";
    if (hasZone ? gmtime_r(&seconds, &local) : localtime_r(&seconds, &local))
        strftime(time, sizeof(time), "%Y:%m:%d %H:%M:%S", &local);
    main.set(306, std::string(time));
    exif.set(36867, std::string(time));
    return true;
}

// The whole JPEG is one strip, so the rows of a strip equal the height and its bytes the size. Its
// offset, field 273, is set by the caller once the directories' sizes are known.
void describePreview(uint32_t width, uint32_t height, uint32_t size, Directory& preview) {
    constexpr uint16_t kJpeg = 7, kYcbcr = 6;
    preview.set(254, std::vector<uint32_t>{1});
    preview.set(256, std::vector<uint32_t>{width});
    preview.set(257, std::vector<uint32_t>{height});
    preview.set(258, std::vector<uint16_t>{8, 8, 8});
    preview.set(259, std::vector<uint16_t>{kJpeg});
    preview.set(262, std::vector<uint16_t>{kYcbcr});
    preview.set(277, std::vector<uint16_t>{3});
    preview.set(278, std::vector<uint32_t>{height});
    preview.set(279, std::vector<uint32_t>{size});
}

void describePlace(const uint8_t* jpeg, uint32_t size, Directory& gps) {
    const std::unique_ptr<ExifData, decltype(&exif_data_unref)> exif(exif_data_new(), exif_data_unref);
    if (!exif) return;
    // With this option libexif would add and change fields while loading; without it the JPEG's
    // own fields are taken.
    exif_data_unset_option(exif.get(), EXIF_DATA_OPTION_FOLLOW_SPECIFICATION);
    exif_data_load_data(exif.get(), jpeg, size);
    // Must follow the load, which sets the JPEG's own order. The raw bytes of each value are
    // handed on below, and the DNG is little-endian.
    exif_data_set_byte_order(exif.get(), EXIF_BYTE_ORDER_INTEL);
    const ExifContent& fields = *exif->ifd[EXIF_IFD_GPS];
    // A JPEG without GPS fields leaves the directory empty, and the caller drops it.
    for (unsigned i = 0; i < fields.count; ++i) {
        const ExifEntry& field = *fields.entries[i];
        gps.set(static_cast<uint16_t>(field.tag), field.format, field.components, field.data, field.size);
    }
}

}  // namespace dng
