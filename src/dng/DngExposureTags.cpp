/*
 * Fills a DNG's directories with what is known of the shot: exposure, sensitivity, lens, date,
 * flash and position. The values come from the metadata or from the creator's EXIF record and go
 * through the typed helpers of DngBuild into the main, EXIF or GPS directory. The steps are
 * chained with &&, so the first one that fails ends its method and the later tags are not tried.
 */
#include "dng/DngBuild.h"

#include "base/VYNText.h"

#include <system/camera_metadata.h>

namespace android {

namespace tag = vyn_img_utils::tag;

// The main directory has them for readers of plain TIFF, the other one for those of EXIF data.
bool DngBuild::addExposure() { return addExposureTime() && addIso() && addBaselineExposure() && addLens(); }

// The fraction is worked out once and goes to both directories, so that their readers get the same
// time.
bool DngBuild::addExposureTime() {
    const auto times = ofShot<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME);
    if (times.empty()) return missing(tag::ExposureTime);
    uint32_t time[2];
    return exposureFraction(times[0], time) && longs(DNG_IFD_MAIN, tag::ExposureTime, {time[0], time[1]}) &&
           longs(DNG_IFD_EXIF, tag::ExposureTime, {time[0], time[1]});
}

bool DngBuild::addIso() {
    const auto iso = isoRating(mCreator.mCharacteristics.get(), mCreator.mResults, *mCreator.mTagNames);
    if (!iso) return missing(tag::ISOSpeedRatings);
    return shorts(DNG_IFD_MAIN, tag::ISOSpeedRatings, {*iso}) && shorts(DNG_IFD_EXIF, tag::ISOSpeedRatings, {*iso});
}

bool DngBuild::addBaselineExposure() {
    const float exposure = baselineExposure(mCreator.mResults, *mCreator.mTagNames, mCreator.mBaselineExposure);
    // The tag takes a signed fraction, as the picture can be meant darker than the samples: 1.5
    // steps become 150/100, -0.5 becomes -50/100.
    const int32_t value[] = {saturate<int32_t>(exposure * 100), 100};
    return add(DNG_IFD_MAIN, tag::BaselineExposure, std::span<const int32_t>(value));
}

bool DngBuild::addLens() {
    const auto length = ofShot<float>(ANDROID_LENS_FOCAL_LENGTH), aperture = ofShot<float>(ANDROID_LENS_APERTURE);
    // Both values must be there before either is written, so a shot without an aperture gets no
    // focal length from here.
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
    // The span covers the whole array and not just the text in it, so the tag's length does not
    // depend on the comment.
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
    // A picture without a position is no failure, it just gets no GPS tags.
    if (exif.hasGpsPosition == 0) return true;
    // Lays three fractions out flat, numerator before denominator: 48/1, 51/1, 30/1 become 48, 1,
    // 51, 1, 30, 1.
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
