#include "dng/DngBuild.h"

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>
#include <cstring>

namespace android {

namespace tag = vyn_img_utils::tag;

namespace {

// The first one that is not below the value.
uint16_t standardIso(int64_t value) {
    constexpr uint16_t kStandard[] = {50,   64,   80,   100,  125,  160,  200,  250,  320,  400,  500,    640,   800,
                                      1000, 1250, 1600, 2000, 2500, 3200, 4000, 5000, 6400, 8000, 10'000, 12'800};
    const auto* found = std::lower_bound(std::begin(kStandard), std::end(kStandard) - 1, value);
    VYN_LOGD(ALGO_DNG, "after iso_range %d", *found);
    return *found;
}

}  // namespace

// The main directory has them for readers of plain TIFF, the other one for those of EXIF data.
bool DngBuild::addExposure() { return addExposureTime() && addIso() && addBaselineExposure() && addLens(); }

bool DngBuild::addExposureTime() {
    const auto times = ofShot<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME);
    if (times.empty()) return missing(tag::ExposureTime);
    uint32_t time[2];
    return exposureFraction(times[0], time) && longs(DNG_IFD_MAIN, tag::ExposureTime, {time[0], time[1]}) &&
           longs(DNG_IFD_EXIF, tag::ExposureTime, {time[0], time[1]});
}

bool DngBuild::addIso() {
    constexpr int kFirstMakerScene = 100;
    const auto sensitivity = ofShot<int32_t>(ANDROID_SENSOR_SENSITIVITY);
    const auto boosts = ofShot<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST);
    const auto scenes = ofShot<uint8_t>(ANDROID_CONTROL_SCENE_MODE);
    const auto range = ofCamera<int32_t>(ANDROID_SENSOR_INFO_SENSITIVITY_RANGE);
    if (sensitivity.empty() || boosts.empty() || scenes.empty() || range.empty()) return missing(tag::ISOSpeedRatings);
    if (sensitivity[0] < 0) {
        VYN_LOGE(ALGO_DNG, "Negative ISO value");
        return false;
    }
    if (sensitivity[0] > UINT16_MAX) VYN_LOGW(ALGO_DNG, "ISO value overflows UINT16_MAX, clamping to max");
    const int32_t measured = std::min<int32_t>(sensitivity[0], UINT16_MAX);
    const int64_t boosted = int64_t{boosts[0]} * measured;
    VYN_LOGD(ALGO_DNG, "sceneModeVal: %d, meta iso: %d, boost: %d, tempIso: %d, exifISO: %d, minISO: %d", scenes[0],
             measured, boosts[0], saturate<int32_t>(boosted), saturate<int32_t>(std::round(boosted / 10'000.0) * 100),
             range[0]);
    int64_t iso = measured;
    if (scenes[0] >= kFirstMakerScene) iso = boosted / 100 <= range[0] ? 50 : boosted / 200;
    iso = standardIso(iso);

    // Some cameras go further in the professional mode.
    constexpr char kWider[] = "com.kelmar.pro.extension.iso.range";
    const camera_metadata* const camera = mCreator.mCharacteristics.get();
    void* data = nullptr;
    size_t count = 0;
    VYNMetadata::getMetadata(camera, *mCreator.mTagNames, kWider, &data, &count);
    std::vector<int32_t> wider(count);
    wider.resize(VYNMetadata::getRecord(camera, *mCreator.mTagNames, kWider, wider.data(), 4 * count) / 4);
    const auto limits = wider.empty() ? range : std::span<const int32_t>(wider);
    iso = std::min<int64_t>(iso, limits.back());
    VYN_LOGD(ALGO_DNG, "dataCount: %ld, iso_range: [%d, %d], iso: %d", static_cast<long>(limits.size()), limits.front(),
             limits.back(), static_cast<int>(iso));
    const auto shown = static_cast<uint16_t>(iso);
    return shorts(DNG_IFD_MAIN, tag::ISOSpeedRatings, {shown}) && shorts(DNG_IFD_EXIF, tag::ISOSpeedRatings, {shown});
}

bool DngBuild::addBaselineExposure() {
    const float exposure = baselineExposure(mCreator.mResults, *mCreator.mTagNames, mCreator.mBaselineExposure);
    const int32_t value[] = {saturate<int32_t>(exposure * 100), 100};
    return add(DNG_IFD_MAIN, tag::BaselineExposure, std::span<const int32_t>(value));
}

bool DngBuild::addLens() {
    const auto length = ofShot<float>(ANDROID_LENS_FOCAL_LENGTH), aperture = ofShot<float>(ANDROID_LENS_APERTURE);
    if (length.empty()) return missing(tag::FocalLength);
    if (aperture.empty()) return missing(tag::FNumber);
    return fraction(DNG_IFD_MAIN, tag::FocalLength, length[0], 100) &&
           fraction(DNG_IFD_EXIF, tag::FocalLength, length[0], 100) &&
           fraction(DNG_IFD_MAIN, tag::FNumber, aperture[0], 10) &&
           fraction(DNG_IFD_EXIF, tag::FNumber, aperture[0], 10);
}

bool DngBuild::addExif() {
    constexpr DngIfd ifd = DNG_IFD_EXIF;
    const VYNExifData& exif = mCreator.mExif;
    const std::span comment(reinterpret_cast<const uint8_t*>(exif.exifcomments), sizeof(exif.exifcomments));
    return bytes(ifd, tag::ExifVersion, {'0', '2', '3', '2'}) && add(ifd, tag::USERCOMMENT, comment) &&
           shorts(ifd, tag::SensingMethod, {exif.exif_sensing_method}) &&
           shorts(ifd, tag::FocalLengthIn35mmFilm, {exif.exif_focal_length_35mm}) &&
           shorts(ifd, tag::WhiteBalance, {static_cast<uint16_t>(exif.exif_white_balance_mode)}) &&
           text(ifd, tag::DateTimeOriginal, exif.dateTime) && text(ifd, tag::SubSecTimeOriginal, exif.subSecTime) &&
           text(ifd, tag::OffSetTimeOriginal, exif.offsetTime) &&
           shorts(ifd, tag::Flash, {static_cast<uint16_t>(exif.flash_value)});
}

bool DngBuild::addGps() {
    constexpr DngIfd ifd = DNG_IFD_GPS;
    const VYNExifData& exif = mCreator.mExif;
    if (exif.hasGpsPosition == 0) return true;
    const auto triple = [&](uint16_t tag, const exif_rational_t(&values)[3]) {
        std::vector<uint32_t> numbers;
        for (const exif_rational_t& value : values)
            numbers.insert(numbers.end(), {static_cast<uint32_t>(value.numerator), value.denominator});
        return add(ifd, tag, numbers);
    };
    return bytes(ifd, tag::GPSVersionID, {2, 3, 0, 0}) && text(ifd, tag::GPSLatitudeRef, exif.exif_lat_ref) &&
           text(ifd, tag::GPSLongitudeRef, exif.exif_lon_ef) && triple(tag::GPSLatitude, exif.exif_latitude) &&
           triple(tag::GPSLongitude, exif.exif_longitude) &&
           (exif.hasGpsTime == 0 || (triple(tag::GPSTimeStamp, exif.doc_exif_gpsTimeStamp) &&
                                     text(ifd, tag::GPSDateStamp, exif.doc_exif_gpsDateStamp)));
}

}  // namespace android
