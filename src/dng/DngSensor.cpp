/*
 * Turns camera and shot metadata into the figures a DNG needs: the sensor's array, its colour
 * filters, exposure, noise and lens distortion. The free functions keep no state; a missing entry
 * reaches them as an empty span from metadataValues, and each decides what that means. The colour
 * numbers that convertCFA sets are those noiseProfile matches its planes against. LensDistortion
 * changes its own data: normalize looks for a scale with findPostCorrectionScale, which tests
 * points with undistort, and then rewrites the coefficients.
 */
#include "dng/DngSensor.h"

#include "base/VYNText.h"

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
    // The active array is left, top, width, height, so its size starts at 2; the pixel array is
    // just width and height and starts at 0. An entry that is too short matches nothing.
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

std::optional<SensorArray> findArray(const camera_metadata* camera, uint32_t width, uint32_t height) {
    const bool isMaximum = isMaximumResolutionModeImage(camera, width, height);
    const auto values = [&](int tag) {
        return metadataValues<int32_t>(camera, static_cast<uint32_t>(getAppropriateModeTag(tag, isMaximum)));
    };
    const auto array = values(ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE);
    const auto pixels = values(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE);
    if (array.size() < 4 || pixels.size() < 2 || array[2] < 1 || array[3] < 1) return std::nullopt;
    const auto isImage = [=](int32_t w, int32_t h) {
        return w == static_cast<int32_t>(width) && h == static_cast<int32_t>(height);
    };
    // The active array is tried first: when both arrays have the same size, the image counts as
    // one without a border. Left and top are still kept, as they place the array on the sensor.
    if (isImage(array[2], array[3])) return SensorArray{array[0], array[1], array[2], array[3], false};
    // The active array must lie within the pixel array. Subtracting the width avoids a sum that
    // could overflow: with 4080 pixels and a width of 4064, left may be 0 to 16.
    if (!isImage(pixels[0], pixels[1]) || array[0] < 0 || array[1] < 0 || array[0] > pixels[0] - array[2] ||
        array[1] > pixels[1] - array[3])
        return std::nullopt;
    return SensorArray{array[0], array[1], array[2], array[3], true};
}

bool isMonochrome(const camera_metadata* camera) {
    const auto abilities = metadataValues<uint8_t>(camera, ANDROID_REQUEST_AVAILABLE_CAPABILITIES);
    return std::find(abilities.begin(), abilities.end(), ANDROID_REQUEST_AVAILABLE_CAPABILITIES_MONOCHROME) !=
           abilities.end();
}

int findArrangement(const camera_metadata* camera, int patternType) {
    if (patternType != -1) return convertPatternTypeTocfaEnum(patternType);
    const auto arrangement = metadataValues<uint8_t>(camera, ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT);
    return arrangement.empty() ? -1 : arrangement[0];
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
    // The tiles are in the order of the camera's numbers, RGGB, GRBG, GBRG and BGGR, so the
    // arrangement is the index. An arrangement that is neither one of these nor a single channel
    // fails and leaves colours as it was.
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

// The two enums number the same layouts differently, RGGB is 0 for the camera and 1 here, so a
// cast would mix up the filters. A sensor without colours gets RGGB too; choosing CfaLayout::NONE
// is up to the caller.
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

// ---- exposure

bool exposureFraction(int64_t nanoseconds, uint32_t (&fraction)[2]) {
    uint32_t denominator = 1'000'000'000;
    // The loop below would let a negative number through, and the cast would make it a huge
    // numerator.
    if (nanoseconds < 0) {
        VYN_LOGE(ALGO_DNG, "Negative exposure time in metadata");
        return false;
    }
    // Halves both parts until the numerator fits 32 bits, which keeps the quotient: 8 s are
    // 8,000,000,000 / 1,000,000,000 and become 4,000,000,000 / 500,000,000. After 30 halvings the
    // denominator is 0 and no fraction is left.
    for (; nanoseconds > UINT32_MAX; nanoseconds >>= 1) denominator >>= 1;
    if (denominator == 0) {
        VYN_LOGE(ALGO_DNG, "Exposure time too long");
        return false;
    }
    fraction[0] = static_cast<uint32_t>(nanoseconds);
    fraction[1] = denominator;
    return true;
}

namespace {

// The first one that is not below the value.
uint16_t standardIso(int64_t value) {
    constexpr uint16_t kStandard[] = {50,   64,   80,   100,  125,  160,  200,  250,  320,  400,  500,    640,   800,
                                      1000, 1250, 1600, 2000, 2500, 3200, 4000, 5000, 6400, 8000, 10'000, 12'800};
    // The search leaves out the last entry, so found points at an entry even for values above the
    // table: 101 gives 125, 20,000 gives 12,800.
    const auto* found = std::lower_bound(std::begin(kStandard), std::end(kStandard) - 1, value);
    VYN_LOGD(ALGO_DNG, "after iso_range %d", *found);
    return *found;
}

}  // namespace

std::optional<uint16_t> isoRating(const camera_metadata* camera, const camera_metadata* shot,
                                  const VYNVendorTagMap& tags) {
    constexpr int kFirstMakerScene = 100;
    const auto sensitivity = metadataValues<int32_t>(shot, ANDROID_SENSOR_SENSITIVITY);
    const auto boosts = metadataValues<int32_t>(shot, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST);
    const auto scenes = metadataValues<uint8_t>(shot, ANDROID_CONTROL_SCENE_MODE);
    const auto range = metadataValues<int32_t>(camera, ANDROID_SENSOR_INFO_SENSITIVITY_RANGE);
    if (sensitivity.empty() || boosts.empty() || scenes.empty() || range.empty()) return std::nullopt;
    if (sensitivity[0] < 0) {
        VYN_LOGE(ALGO_DNG, "Negative ISO value");
        return std::nullopt;
    }
    if (sensitivity[0] > UINT16_MAX) VYN_LOGW(ALGO_DNG, "ISO value overflows UINT16_MAX, clamping to max");
    const int32_t measured = std::min<int32_t>(sensitivity[0], UINT16_MAX);
    const int64_t boosted = int64_t{boosts[0]} * measured;
    VYN_LOGD(ALGO_DNG, "sceneModeVal: %d, meta iso: %d, boost: %d, tempIso: %d, exifISO: %d, minISO: %d", scenes[0],
             measured, boosts[0], saturate<int32_t>(boosted), saturate<int32_t>(std::round(boosted / 10'000.0) * 100),
             range[0]);
    int64_t iso = measured;
    // Scenes below 100 ignore the boost, which is in percent. From 100 on it counts, halved:
    // sensitivity 400 with boost 150 gives 60,000, so 600 is compared with the camera's lowest
    // value and, if above it, 300 goes on and becomes the standard 320.
    if (scenes[0] >= kFirstMakerScene) iso = boosted / 100 <= range[0] ? 50 : boosted / 200;
    iso = standardIso(iso);

    // Some cameras go further in the professional mode.
    constexpr char kWider[] = "com.kelmar.pro.extension.iso.range";
    void* data = nullptr;
    size_t count = 0;
    VYNMetadata::getMetadata(camera, tags, kWider, &data, &count);
    std::vector<int32_t> wider(count);
    wider.resize(VYNMetadata::getRecord(camera, tags, kWider, wider.data(), 4 * count) / 4);
    const auto limits = wider.empty() ? range : std::span<const int32_t>(wider);
    // The limit comes after the rounding, so the result need not be a standard value: 3200 under a
    // limit of 3000 gives 3000.
    iso = std::min<int64_t>(iso, limits.back());
    VYN_LOGD(ALGO_DNG, "dataCount: %ld, iso_range: [%d, %d], iso: %d", static_cast<long>(limits.size()), limits.front(),
             limits.back(), static_cast<int>(iso));
    return static_cast<uint16_t>(iso);
}

float baselineExposure(const camera_metadata* shot, const VYNVendorTagMap& tags, float given) {
    if (std::fabs(given) > std::numeric_limits<float>::epsilon()) {
        VYN_LOGI(ALGO_DNG, "get baselineExposure from KEY_DNG_BASELINE_EXPOSURE, baselineExposure: %f", given);
        return given;
    }
    int32_t grays[2]{};
    const bool isCalibrated = VYNMetadata::getRecord(shot, tags, "com.kelmar.dng.baseline.exposure.calParam", grays,
                                                     sizeof(grays)) == sizeof(grays);
    const double ratio = isCalibrated && grays[0] != 0 ? static_cast<double>(grays[1]) / grays[0] : 1;
    const auto boost = VYNMetadata::getValue<int32_t>(shot, ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST, 100);
    // Boost 200 alone gives log2(2) = 1 step; with grays of 100 and 50 the ratio is 0.5 and the
    // result 0. A product of 0 or below makes it infinite or NaN, which counts as 0.
    auto exposure = static_cast<float>(std::log2(boost / 100.0 * ratio));
    if (!std::isfinite(exposure)) exposure = 0;
    VYN_LOGI(ALGO_DNG,
             "get baselineExposure from metadata,baselineExposureCalParam StellwickMidGrayValue: %d, "
             "KelmarMidGrayValue: %d, baselineExposure: %f",
             grays[1], grays[0], exposure);
    return exposure;
}

// ---- noise

int generateNoiseProfile(std::span<const double> filterNoise, const uint8_t* filterColours,
                         std::span<const uint8_t> planes, double* out) {
    for (size_t plane = 0; plane < planes.size(); ++plane) {
        double* const noise = out + 2 * plane;
        noise[0] = noise[1] = 0;
        // Scale and offset are copied as a pair, so that both belong to the same filter: greens
        // with scales of 0.002 and 0.003 give the second one's pair. A colour fails if none of its
        // filters has a scale above 0.
        for (size_t i = 0; i < filterNoise.size() / 2; ++i)
            if (filterColours[i] == planes[plane] && filterNoise[2 * i] > noise[0])
                std::copy_n(&filterNoise[2 * i], 2, noise);
        if (noise[0] > 0) continue;
        VYN_LOGE(ALGO_DNG, "No valid NoiseProfile coefficients for color plane %zu", plane);
        return BAD_VALUE;
    }
    return 0;
}

std::vector<double> noiseProfile(const camera_metadata* shot, bool isMonochrome, const uint8_t* filterColours) {
    constexpr uint8_t kPlanes[] = {0, 1, 2};
    // Four filters become three planes, as the two greens share one: 8 numbers in, 6 out. Without
    // colours it is 2 and 2, and filterColours[0] must be 0 to match the plane.
    const size_t filters = isMonochrome ? 1 : 4, planes = isMonochrome ? 1 : 3;
    const auto noise = metadataValues<double>(shot, ANDROID_SENSOR_NOISE_PROFILE);
    if (noise.empty()) {
        VYN_LOGW(ALGO_DNG, "No noise profile found in result metadata.  Image quality may be reduced.");
        return {};
    }
    if (noise.size() != 2 * filters) {
        VYN_LOGW(ALGO_DNG,
                 "Invalid entry count %zu for noise profile returned in characteristics, no noise profile tag "
                 "written...",
                 noise.size());
        return {};
    }
    std::vector<double> profile(2 * planes);
    if (generateNoiseProfile(noise, filterColours, {kPlanes, planes}, profile.data()) == 0) return profile;
    VYN_LOGW(ALGO_DNG, "Error converting coefficients for noise profile, no noise profile tag written...");
    return {};
}

// ---- lens

void LensDistortion::undistort(double& x, double& y) const {
    const float* const d = coefficients;
    // Works in units of the focal length from the optical centre, so focalLength must not be 0.
    // Both distances are taken before x and y are overwritten. With coefficients 1, 0, 0, 0, 0, 0
    // the point stays where it is.
    const double fromX = (x - centreX) / focalLength, fromY = (y - centreY) / focalLength;
    const double r2 = fromX * fromX + fromY * fromY;
    const double radial = d[0] + r2 * (d[1] + r2 * (d[2] + r2 * d[3]));
    const double toX = fromX * radial + d[4] * (2 * fromX * fromY) + d[5] * (r2 + 2 * fromX * fromX);
    const double toY = fromY * radial + d[4] * (r2 + 2 * fromY * fromY) + d[5] * (2 * fromX * fromY);
    x = toX * focalLength + centreX;
    y = toY * focalLength + centreY;
}

// The border of the smaller picture is tried at its corners and at the middle of its sides.
int LensDistortion::findPostCorrectionScale(double step, double smallest, int width, int height, double& scale) const {
    const auto isInside = [&](double x, double y) {
        undistort(x, y);
        return x >= 0 && x < width && y >= 0 && y < height;
    };
    // Goes from the full size down, so the first scale that fits is the largest of those tried.
    for (double tried = 1; tried > smallest; tried -= step) {
        // Shrinks towards the optical centre, which keeps its place. Width 4000, centre 2000 and
        // scale 0.9 give 200 as the left edge and 3799 as the right one.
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

void LensDistortion::normalize(int width, int height) {
    float* const d = coefficients;
    VYN_LOGV(ALGO_DNG,
             "distortion [%f, %f, %f, %f, %f, %f], (cx,cy) (%f, %f), f %f, (W,H) (%d, %d), (xmin, ymin, xmax, ymax) "
             "(%d, %d, %d, %d)",
             d[0], d[1], d[2], d[3], d[4], d[5], centreX, centreY, focalLength, width, height, 0, 0, width - 1,
             height - 1);
    double scale = 1;
    // Without a fitting scale the coefficients stay as they are.
    if (findPostCorrectionScale(0.002, 0.5, width, height, scale) != 0) return;
    VYN_LOGV(ALGO_DNG, "scaling distortion coefficients by %f", scale);
    // In a smaller picture each coordinate goes in multiplied by the scale, so each term takes the
    // scale to the power of its degree: 1 for the constant, 3, 5 and 7 for the radial ones, 2 for
    // the tangential ones. At 0.9 the first radial coefficient is multiplied by 0.729.
    constexpr int kPowers[] = {1, 3, 5, 7, 2, 2};
    for (int i = 0; i < 6; ++i) d[i] = static_cast<float>(d[i] * std::pow(scale, kPowers[i]));
}

}  // namespace android
