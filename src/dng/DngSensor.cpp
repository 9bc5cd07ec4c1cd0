// What the DNG format wants to know of a sensor: its mosaic, its noise, the scale of its corrected lens.

#include "dng/DngSensor.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>

namespace android {

using vyn_img_utils::BAD_VALUE;
using vyn_img_utils::CfaLayout;

bool isMaximumResolutionModeImage(const camera_metadata* camera, uint32_t width, uint32_t height) {
    const auto abilities = metadataValues<uint8_t>(camera, ANDROID_REQUEST_AVAILABLE_CAPABILITIES);
    if (std::find(abilities.begin(), abilities.end(),
                  ANDROID_REQUEST_AVAILABLE_CAPABILITIES_ULTRA_HIGH_RESOLUTION_SENSOR) == abilities.end())
        return false;
    const auto isSize = [=](std::span<const int32_t> values, size_t at) {
        return values.size() >= at + 2 && values[at] == static_cast<int32_t>(width) &&
               values[at + 1] == static_cast<int32_t>(height);
    };
    return isSize(
               metadataValues<int32_t>(camera, ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION),
               2) ||
           isSize(metadataValues<int32_t>(camera, ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE_MAXIMUM_RESOLUTION), 0);
}

int getAppropriateModeTag(int tag, bool isMaximumResolution) {
    if (!isMaximumResolution) return tag;
    switch (tag) {
        case ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE:
            return ANDROID_SENSOR_INFO_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION;
        case ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE:
            return ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE_MAXIMUM_RESOLUTION;
        case ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE:
            return ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE_MAXIMUM_RESOLUTION;
        default:
            VYN_LOGE(ALGO_DNG, "Tag %d doesn't have sensor info related maximum resolution counterpart", tag);
            return -1;
    }
}

uint8_t convertPatternTypeTocfaEnum(int patternType) {
    switch (patternType) {
        case 1:
            return ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GBRG;
        case 2:
            return ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GRBG;
        case 3:
            return ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_BGGR;
        default:
            return ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_RGGB;
    }
}

int convertCFA(uint8_t arrangement, uint8_t (&colours)[4]) {
    constexpr uint8_t kTiles[][4] = {{0, 1, 1, 2}, {1, 0, 2, 1}, {1, 2, 0, 1}, {2, 1, 1, 0}};
    if (arrangement < std::size(kTiles)) {
        std::copy_n(kTiles[arrangement], 4, colours);
    } else if (arrangement == ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_MONO ||
               arrangement == ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_NIR) {
        colours[0] = 0;
    } else {
        return BAD_VALUE;
    }
    return 0;
}

CfaLayout convertCFAEnumToOpcodeLayout(uint8_t arrangement) {
    switch (arrangement) {
        case ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GRBG:
            return CfaLayout::GRBG;
        case ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GBRG:
            return CfaLayout::GBRG;
        case ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_BGGR:
            return CfaLayout::BGGR;
        default:
            return CfaLayout::RGGB;
    }
}

int generateNoiseProfile(std::span<const double> filterNoise, const uint8_t* filterColours,
                         std::span<const uint8_t> planes, double* out) {
    for (size_t plane = 0; plane < planes.size(); ++plane) {
        double* const noise = out + 2 * plane;
        noise[0] = noise[1] = 0;
        for (size_t i = 0; i < filterNoise.size() / 2; ++i)
            if (filterColours[i] == planes[plane] && filterNoise[2 * i] > noise[0])
                std::copy_n(&filterNoise[2 * i], 2, noise);
        if (noise[0] > 0) continue;
        VYN_LOGE(ALGO_DNG, "No valid NoiseProfile coefficients for color plane %zu", plane);
        return BAD_VALUE;
    }
    return 0;
}

// ---- lens

void LensDistortion::undistort(double& x, double& y) const {
    const float* const d = coefficients;
    const double fromX = (x - centreX) / focalLength, fromY = (y - centreY) / focalLength;
    const double r2 = fromX * fromX + fromY * fromY;
    const double radial = d[0] + r2 * (d[1] + r2 * (d[2] + r2 * d[3]));
    const double toX = fromX * radial + d[4] * (2 * fromX * fromY) + d[5] * (r2 + 2 * fromX * fromX);
    const double toY = fromY * radial + d[4] * (r2 + 2 * fromY * fromY) + d[5] * (2 * fromX * fromY);
    x = toX * focalLength + centreX;
    y = toY * focalLength + centreY;
}

// The border of the smaller picture is tried at its corners and at the middle of its sides.
int LensDistortion::findPostCorrectionScale(double step, double smallest, int width, int height, int left, int top,
                                            double& scale) const {
    const auto isInside = [&](double x, double y) {
        undistort(x, y);
        return x >= left && x < left + width && y >= top && y < top + height;
    };
    for (double tried = 1; tried > smallest; tried -= step) {
        const double restX = (1 - tried) * centreX, restY = (1 - tried) * centreY;
        const double xs[] = {std::trunc(restX), centreX, std::trunc(tried * (width - 1) + restX)};
        const double ys[] = {std::trunc(restY), centreY, std::trunc(tried * (height - 1) + restY)};
        bool allInside = true;
        for (int i = 0; i < 9 && allInside; ++i)
            if (i != 4) allInside = isInside(xs[i % 3], ys[i / 3]);
        if (!allInside) continue;
        scale = tried;
        return 0;
    }
    VYN_LOGE(ALGO_DNG, "cannot find cropping scale for lens distortion: stepSize %f, minScale %f", step, smallest);
    return BAD_VALUE;
}

void LensDistortion::normalize(int width, int height, int left, int top) {
    float* const d = coefficients;
    VYN_LOGV(ALGO_DNG,
             "distortion [%f, %f, %f, %f, %f, %f], (cx,cy) (%f, %f), f %f, (W,H) (%d, %d), (xmin, ymin, xmax, ymax) "
             "(%d, %d, %d, %d)",
             d[0], d[1], d[2], d[3], d[4], d[5], centreX, centreY, focalLength, width, height, left, top,
             left + width - 1, top + height - 1);
    double scale = 1;
    if (findPostCorrectionScale(0.002, 0.5, width, height, left, top, scale) != 0) return;
    VYN_LOGV(ALGO_DNG, "scaling distortion coefficients by %f", scale);
    constexpr int kPowers[] = {1, 3, 5, 7, 2, 2};
    for (int i = 0; i < 6; ++i) d[i] = static_cast<float>(d[i] * std::pow(scale, kPowers[i]));
}

}  // namespace android
