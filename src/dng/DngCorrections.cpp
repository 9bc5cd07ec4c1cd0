/*
 * Turns a capture's metadata into two byte lists of corrections that a DNG reader carries out: one
 * for the samples, with lens shading and bad pixels, and one for the lens distortion. Absent
 * metadata leaves its correction out and still counts as success. The caller's bytes are set at
 * the end, so a failure leaves them as they were.
 */
#include "dng/DngCorrections.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>

namespace android {

using vyn_img_utils::CfaLayout;
using vyn_img_utils::OpcodeListBuilder;

namespace {

std::vector<uint8_t> bytesOf(const OpcodeListBuilder& list) {
    std::vector<uint8_t> bytes;
    // An empty list gives no bytes at all, by which the caller knows to write no tag.
    if (list.getCount() == 0) return bytes;
    bytes.resize(list.getSize());
    list.buildOpList(bytes.data());
    return bytes;
}

// Some pixels are bad.
bool addBadPixels(const SensorImage& image, OpcodeListBuilder& list) {
    const SensorArray& array = image.array;
    auto places = metadataValues<int32_t>(image.shot, ANDROID_STATISTICS_HOT_PIXEL_MAP);  // x and y in the pixel array
    if (places.empty()) places = metadataValues<int32_t>(image.camera, ANDROID_STATISTICS_HOT_PIXEL_MAP);
    if (places.size() % 2 != 0) {
        VYN_LOGE(ALGO_DNG, "Hot pixel map contains odd number of values, cannot map to pairs!");
        return false;
    }
    std::vector<uint32_t> points;
    for (size_t i = 0; i < places.size(); i += 2) {
        // With left 8 and top 4, the pixel at x 108, y 54 becomes row 50, column 100, and the row
        // is stored first. Places outside the array are dropped, and 64 bits keep the subtraction
        // from overflowing.
        const int64_t x = int64_t{places[i]} - array.left, y = int64_t{places[i + 1]} - array.top;
        if (x >= 0 && x < array.width && y >= 0 && y < array.height)
            points.insert(points.end(), {static_cast<uint32_t>(y), static_cast<uint32_t>(x)});
    }
    if (points.empty() || list.addBadPixelListForMetadata(points, image.arrangement) == 0) return true;
    VYN_LOGE(ALGO_DNG, "Could not add hotpixel map.");
    return false;
}

// False: not known, or no numbers that a developer could use, as cameras without calibration give them.
bool readDistortion(const SensorImage& image, LensDistortion& lens) {
    const SensorArray& array = image.array;
    const auto intrinsics =
        metadataValues<float>(image.shot, ANDROID_LENS_INTRINSIC_CALIBRATION);  // fx, fy, cx, cy, skew
    // Written as a negated comparison so that NaN is refused along with zero and negative numbers.
    if (intrinsics.size() != 5 || !(intrinsics[0] > 0) || array.width < 2 || array.height < 2) return false;
    const float f = intrinsics[0], x = intrinsics[2], y = intrinsics[3];
    const auto distortion = metadataValues<float>(image.shot, ANDROID_LENS_DISTORTION);
    const auto radial = metadataValues<float>(image.shot, ANDROID_LENS_RADIAL_DISTORTION);
    float* const d = lens.coefficients;
    if (distortion.size() == 5) {
        std::copy(distortion.begin(), distortion.end(), d + 1);
        lens.centreX = x;
        lens.centreY = y;
        lens.focalLength = f;
        lens.normalize(array.width, array.height);

        // From a radius in focal lengths to one that is 1 at the farthest corner.
        const float farX = std::max(array.width - x, x), farY = std::max(array.height - y, y);
        const float r2 = farX * farX + farY * farY, f2 = f * f, r = std::sqrt(r2) / f;
        // With x 1900 in a width of 4000 and y 1500 in a height of 3000, the farthest corner is
        // 2100 and 1500 away; for f 3000, r2 / f2 is 0.74 and r about 0.86. A first coefficient of
        // 0.1 then becomes 0.074.
        const double factors[] = {r2 / f2, std::pow(double{r2}, 2) / std::pow(double{f2}, 2),
                                  std::pow(double{r2}, 3) / std::pow(double{f2}, 3), r, r};
        for (int i = 0; i < 5; ++i) d[1 + i] = static_cast<float>(d[1 + i] * factors[i]);
    } else if (radial.size() == 6) {
        // This form has six values and replaces d[0] too. The first four are scaled by about 1.41,
        // 2.83, 5.66 and 11.31, the last two by 2.
        for (int i = 0; i < 6; ++i) d[i] = static_cast<float>(radial[i] * (i < 4 ? std::sqrt(2.0) * (1 << i) : 2.0));
    } else {
        return false;
    }
    lens.centreX = x;
    lens.centreY = y;
    return std::isfinite(x) && std::isfinite(y) &&
           std::all_of(d, d + 6, [](float each) { return std::isfinite(each); });
}

}  // namespace

bool makeSampleOpcodes(const SensorImage& image, std::vector<uint8_t>& bytes) {
    OpcodeListBuilder list;
    const auto size = metadataValues<int32_t>(image.camera, ANDROID_LENS_INFO_SHADING_MAP_SIZE);
    const auto shading = metadataValues<float>(image.shot, ANDROID_STATISTICS_LENS_SHADING_MAP);
    const int64_t width = size.size() < 2 ? 0 : size[0], height = size.size() < 2 ? 0 : size[1];
    // Four gains for each cell: a 17 by 13 map needs 884 numbers. A map of another length is
    // passed over, not treated as an error.
    if (!shading.empty() && width > 0 && static_cast<int64_t>(shading.size()) == width * height * 4) {
        const CfaLayout layout = image.isMosaic ? convertCFAEnumToOpcodeLayout(image.arrangement) : CfaLayout::NONE;
        if (list.addGainMapsForMetadata(size[0], size[1], image.array.width, image.array.height, layout,
                                        shading.data()) != 0) {
            VYN_LOGE(ALGO_DNG, "Could not add Lens shading map.");
            return false;
        }
    }
    if (image.isMosaic && !addBadPixels(image, list)) return false;
    bytes = bytesOf(list);
    return true;
}

bool makeLensOpcodes(const SensorImage& image, std::vector<uint8_t>& bytes) {
    // A leading 1 with zeros after it means no distortion; metadata of five values leaves that 1
    // in place.
    LensDistortion lens{{1, 0, 0, 0, 0, 0}, 0, 0, 0};
    if (!readDistortion(image, lens)) return true;
    OpcodeListBuilder list;
    if (list.addWarpRectilinearForMetadata(lens.coefficients, image.array.width, image.array.height, lens.centreX,
                                           lens.centreY) != 0) {
        VYN_LOGE(ALGO_DNG, "Could not add distortion correction.");
        return false;
    }
    bytes = bytesOf(list);
    return true;
}

}  // namespace android
