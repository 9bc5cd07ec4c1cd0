#include "dng/Tags.h"

#include <pictral/VYNMetadata.h>

#include <sys/system_properties.h>
#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>
#include <ctime>

using android::RawImage;
using android::VYNMetadata;

namespace dng {
namespace {

template <class T>
std::vector<T> values(const camera_metadata* block, uint32_t tag) {
    void* data = nullptr;
    size_t count = 0;
    if (!block || VYNMetadata::getMetadata(block, tag, &data, &count) != 0) return {};
    const auto* first = static_cast<const T*>(data);
    return {first, first + count};
}

std::string property(const char* name) {
    char value[PROP_VALUE_MAX] = "";
    __system_property_get(name, value);
    return value;
}

std::vector<Fraction> fraction(float value) {
    return {{static_cast<uint32_t>(std::lround(std::max(value, 0.f) * 1000)), 1000}};
}

void describeSamples(const android::PictralData& record, const camera_metadata* shot, const RawImage& image,
                     Directory& main) {
    constexpr uint16_t kColourFilters = 32'803, kLinear = 34'892, kLosslessJpeg = 7;
    const bool isDeveloped = image.format == RawImage::FORMAT_THREE_CHANNELS;
    const camera_metadata* const camera = record.staticMetadata;
    const uint8_t* const filters = filtersOf(record, image);
    const size_t samples = isDeveloped ? 3 : 1;
    main.set(254, std::vector<uint32_t>{0});
    main.set(256, std::vector<uint32_t>{image.width});
    main.set(257, std::vector<uint32_t>{image.height});
    main.set(258, std::vector<uint16_t>(samples, 16));
    main.set(259, std::vector<uint16_t>{kLosslessJpeg});
    main.set(262, std::vector<uint16_t>{filters ? kColourFilters : kLinear});
    main.set(277, std::vector<uint16_t>{static_cast<uint16_t>(samples)});
    main.set(284, std::vector<uint16_t>{1});
    main.set(50829, std::vector<uint32_t>{0, 0, image.height, image.width});
    if (filters) {
        main.set(33421, std::vector<uint16_t>{2, 2});
        main.set(33422, std::vector<uint8_t>(filters, filters + 4));
    }
    std::vector<uint32_t> white(samples, 65'535);
    if (image.format == RawImage::FORMAT_MOSAIC) {
        const auto level = values<int32_t>(camera, ANDROID_SENSOR_INFO_WHITE_LEVEL);
        if (!level.empty()) white = {static_cast<uint32_t>(level[0])};
        std::vector<Fraction> black;
        for (const float measured : values<float>(shot, ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL))
            black.push_back(fraction(measured)[0]);
        if (black.empty())
            for (const int32_t usual : values<int32_t>(camera, ANDROID_SENSOR_BLACK_LEVEL_PATTERN))
                black.push_back({static_cast<uint32_t>(usual), 1});
        if (black.size() == 4) {
            main.set(50713, std::vector<uint16_t>{2, 2});
            main.set(50714, black);
        }
    }
    main.set(50717, white);
}

void describeColours(const camera_metadata* camera, const camera_metadata* shot, Directory& main) {
    constexpr struct {
        uint16_t tag;
        uint32_t light, matrix;
    } kLights[] = {{0, ANDROID_SENSOR_REFERENCE_ILLUMINANT1, ANDROID_SENSOR_COLOR_TRANSFORM1},
                   {1, ANDROID_SENSOR_REFERENCE_ILLUMINANT2, ANDROID_SENSOR_COLOR_TRANSFORM2}};
    for (const auto& each : kLights) {
        const auto light = values<uint8_t>(camera, each.light);
        const auto matrix = values<SignedFraction>(camera, each.matrix);
        if (light.empty() || matrix.empty()) break;
        main.set(50778 + each.tag, std::vector<uint16_t>{light[0]});
        main.set(50721 + each.tag, matrix);
    }
    main.set(50728, values<Fraction>(shot, ANDROID_SENSOR_NEUTRAL_COLOR_POINT));
}

void describeShot(const camera_metadata* shot, Directory& directory) {
    const auto time = values<int64_t>(shot, ANDROID_SENSOR_EXPOSURE_TIME);
    const auto sensitivity = values<int32_t>(shot, ANDROID_SENSOR_SENSITIVITY);
    const auto length = values<float>(shot, ANDROID_LENS_FOCAL_LENGTH),
               aperture = values<float>(shot, ANDROID_LENS_APERTURE);
    if (!time.empty()) directory.set(33434, std::vector<Fraction>{{static_cast<uint32_t>(time[0] / 1000), 1'000'000}});
    if (!sensitivity.empty())
        directory.set(34855, std::vector<uint16_t>{static_cast<uint16_t>(std::clamp(sensitivity[0], 0, 65'535))});
    if (!length.empty()) directory.set(37386, fraction(length[0]));
    if (!aperture.empty()) directory.set(33437, fraction(aperture[0]));
}

uint16_t orientationOf(const camera_metadata* shot) {
    const auto degrees = values<int32_t>(shot, ANDROID_JPEG_ORIENTATION);
    const int turn = degrees.empty() ? 90 : degrees[0];
    return turn == 90 ? 6 : turn == 180 ? 3 : turn == 270 ? 8 : 1;
}

}  // namespace

// The client may say that the image has another mosaic than the camera's.
const uint8_t* filtersOf(const android::PictralData& record, const RawImage& image) {
    static constexpr uint8_t kTiles[][4] = {{0, 1, 1, 2}, {1, 0, 2, 1}, {1, 2, 0, 1}, {2, 1, 1, 0}};
    constexpr int kOfPatternTypes[] = {0, 2, 1, 3};
    if (image.format == RawImage::FORMAT_THREE_CHANNELS) return nullptr;
    if (const int type = record.param("dng_bayer_pattern_type", -1); type != -1)
        return kTiles[type >= 0 && type < 4 ? kOfPatternTypes[type] : 0];
    const auto arrangement = values<uint8_t>(record.staticMetadata, ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT);
    return arrangement.empty() || arrangement[0] >= std::size(kTiles) ? nullptr : kTiles[arrangement[0]];
}

void describe(const android::PictralData& record, const RawImage& image, Directory& main, Directory& exif) {
    const camera_metadata* const shot =
        record.logicMetadata[std::clamp(record.metaIndex, 0, android::kMaxInputFrames - 1)];
    describeSamples(record, shot, image, main);
    describeColours(record.staticMetadata, shot, main);
    describeShot(shot, main);
    describeShot(shot, exif);

    const std::string maker = property("ro.product.manufacturer"), model = property("ro.product.model");
    main.set(271, maker);
    main.set(272, model);
    main.set(274, std::vector<uint16_t>{orientationOf(shot)});
    main.set(50706, std::vector<uint8_t>{1, 4, 0, 0});
    main.set(50707, std::vector<uint8_t>{1, 1, 0, 0});
    main.set(50708, maker + " " + model);

    // In the zone that the client names: a stored picture may be made in another one than it was taken in.
    tm zone{};
    const bool hasZone = strptime(record.param("picture_offset_time").c_str(), "%z", &zone);
    const time_t seconds = record.param<long long>("picture_date_time", 0) / 1000 + zone.tm_gmtoff;
    tm local{};
    char time[32] = "";
    if (hasZone ? gmtime_r(&seconds, &local) : localtime_r(&seconds, &local))
        strftime(time, sizeof(time), "%Y:%m:%d %H:%M:%S", &local);
    main.set(306, std::string(time));
    exif.set(36867, std::string(time));
}

void describePreview(uint32_t width, uint32_t height, uint32_t size, uint32_t offset, Directory& preview) {
    constexpr uint16_t kJpeg = 7, kYcbcr = 6;
    preview.set(254, std::vector<uint32_t>{1});
    preview.set(256, std::vector<uint32_t>{width});
    preview.set(257, std::vector<uint32_t>{height});
    preview.set(258, std::vector<uint16_t>{8, 8, 8});
    preview.set(259, std::vector<uint16_t>{kJpeg});
    preview.set(262, std::vector<uint16_t>{kYcbcr});
    preview.set(273, std::vector<uint32_t>{offset});
    preview.set(277, std::vector<uint16_t>{3});
    preview.set(278, std::vector<uint32_t>{height});
    preview.set(279, std::vector<uint32_t>{size});
}

}  // namespace dng
