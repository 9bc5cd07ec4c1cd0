#include "dng/DngBuild.h"

#include <system/camera_metadata.h>

namespace android {

namespace tag = vyn_img_utils::tag;

// From the colours of the world to those of the camera, in one or two lights, and the white of this shot. Cameras tell
// more or less of it: a mosaic needs the first light.
bool DngBuild::addColours(DngIfd ifd) {
    if (mIsMonochrome) return true;
    const auto light = ofCamera<uint8_t>(ANDROID_SENSOR_REFERENCE_ILLUMINANT1);
    const auto secondLight = ofCamera<uint8_t>(ANDROID_SENSOR_REFERENCE_ILLUMINANT2);
    if (light.empty() && mIsMosaic) return missing(tag::CalibrationIlluminant1);
    if (ofCamera<camera_metadata_rational_t>(ANDROID_SENSOR_COLOR_TRANSFORM1).empty() && mIsMosaic)
        return missing(tag::ColorMatrix1);
    const bool hasSecond =
        !secondLight.empty() && !ofCamera<camera_metadata_rational_t>(ANDROID_SENSOR_COLOR_TRANSFORM2).empty();

    // Fractions as they stand in the metadata; no tag without any.
    const auto fractions = [&](auto number, uint16_t tag, std::span<const camera_metadata_rational_t> values) {
        using Number = decltype(number);
        return values.empty() ||
               add(ifd, tag, std::span(reinterpret_cast<const Number*>(values.data()), 2 * values.size()));
    };
    const auto matrix = [&](uint16_t tag, uint32_t metadata) {
        return fractions(int32_t{}, tag, ofCamera<camera_metadata_rational_t>(metadata));
    };
    const bool isCalibrated = mFormat != RawImage::FORMAT_MOSAIC_16;
    if (!matrix(tag::ColorMatrix1, ANDROID_SENSOR_COLOR_TRANSFORM1) ||
        (isCalibrated && !matrix(tag::CameraCalibration1, ANDROID_SENSOR_CALIBRATION_TRANSFORM1)))
        return false;
    if (hasSecond && (!matrix(tag::ColorMatrix2, ANDROID_SENSOR_COLOR_TRANSFORM2) ||
                      (isCalibrated && !matrix(tag::CameraCalibration2, ANDROID_SENSOR_CALIBRATION_TRANSFORM2))))
        return false;
    // Some developers look for the white beside the samples only.
    if (!fractions(uint32_t{}, tag::AsShotNeutral,
                   ofShot<camera_metadata_rational_t>(ANDROID_SENSOR_NEUTRAL_COLOR_POINT)))
        return false;
    if (ifd != DNG_IFD_MAIN) return true;
    return (light.empty() || shorts(ifd, tag::CalibrationIlluminant1, {light[0]})) &&
           (!hasSecond || shorts(ifd, tag::CalibrationIlluminant2, {secondLight[0]}));
}

// The maker's look: a tone curve, and a map of colours for each of the two lights.
bool DngBuild::addProfile(DngIfd ifd) {
    constexpr uint32_t kHues = 36, kSaturations = 20, kValues = 20;
    constexpr size_t kMapSize = size_t{3} * kHues * kSaturations * kValues;
    const auto curve = ofShot<float>(ANDROID_SENSOR_PROFILE_TONE_CURVE);
    const auto maps = ofShot<float>(ANDROID_SENSOR_PROFILE_HUE_SAT_MAP);
    if (!curve.empty() && !add(ifd, tag::ProfileToneCurve, curve)) return false;
    if (maps.size() < 2 * kMapSize) return true;
    return (ifd != DNG_IFD_MAIN || longs(ifd, tag::ProfileHueSatMapDims, {kHues, kSaturations, kValues})) &&
           add(ifd, tag::ProfileHueSatMapData1, maps.first(kMapSize)) &&
           add(ifd, tag::ProfileHueSatMapData2, maps.subspan(kMapSize, kMapSize));
}

bool DngBuild::addNoiseProfile() {
    const std::vector<double> profile = noiseProfile(mCreator.mResults, mIsMonochrome, mFilterColours);
    return profile.empty() || add(DNG_IFD_MAIN, tag::NoiseProfile, profile);
}

}  // namespace android
