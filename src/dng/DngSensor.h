#pragma once

// What a DNG needs to know of the sensor and of the shot: arrays, colour filters, exposure, noise and lens.

#include "dng/OpcodeListBuilder.h"

#include <pictral/VYNMetadata.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace android {

// The values of an entry; none when it is missing. They stay in the block.
template <class T>
std::span<const T> metadataValues(const camera_metadata* block, uint32_t tag) {
    void* data = nullptr;
    size_t count = 0;
    if (!block || VYNMetadata::getMetadata(block, tag, &data, &count) != 0) return {};
    return {static_cast<const T*>(data), count};
}

// ---- arrays

// Whether the image comes from a sensor with many more pixels than its usual images have, and has all of them.
bool isMaximumResolutionModeImage(const camera_metadata* camera, uint32_t width, uint32_t height);
// The tag of an array that holds in this mode; -1: there is none.
int getAppropriateModeTag(int tag, bool isMaximumResolution);

// The pixels that see the picture, by their place in the whole pixel array. Lens corrections count from them.
struct SensorArray {
    int32_t left, top, width, height;
    bool hasBorder;  // the image has the whole pixel array
};
// Nothing: the image has neither size.
std::optional<SensorArray> findArray(const camera_metadata* camera, uint32_t width, uint32_t height);

// ---- colour filters, by the camera's number of their arrangement

bool isMonochrome(const camera_metadata* camera);
uint8_t convertPatternTypeTocfaEnum(int patternType);
// The client's pattern type counts unless it is -1. -1: nobody tells.
int findArrangement(const camera_metadata* camera, int patternType);
// The colours of the tile by row: 0 red, 1 green, 2 blue. Of a sensor without colours only the first one is set.
int convertCFA(uint8_t arrangement, uint8_t (&colours)[4]);
vyn_img_utils::CfaLayout convertCFAEnumToOpcodeLayout(uint8_t arrangement);

// ---- exposure

// In seconds. False, and logged: there is no such fraction.
bool exposureFraction(int64_t nanoseconds, uint32_t (&fraction)[2]);
// As cameras show it. Nothing: the metadata don't tell.
std::optional<uint16_t> isoRating(const camera_metadata* camera, const camera_metadata* shot,
                                  const VYNVendorTagMap& tags);
// How much brighter than the samples the picture is meant to be, in steps of two. A given value counts unless it is 0.
float baselineExposure(const camera_metadata* shot, const VYNVendorTagMap& tags, float given);

// ---- noise

// Scale and offset for each colour of planes, from those of the filters: the noisiest filter of a colour counts. -22: a
// colour has none.
int generateNoiseProfile(std::span<const double> filterNoise, const uint8_t* filterColours,
                         std::span<const uint8_t> planes, double* out);
// The same for all colours of a shot; empty, and logged, without.
std::vector<double> noiseProfile(const camera_metadata* shot, bool isMonochrome, const uint8_t* filterColours);

// ---- lens

// How a lens bends the picture. Coefficients: one constant, three radial and two tangential terms. Lengths in pixels.
struct LensDistortion {
    float coefficients[6];
    float centreX, centreY, focalLength;

    // Makes the corrected picture as much smaller as it must be to lie within the array, if half its size is enough.
    void normalize(int width, int height);

private:
    int findPostCorrectionScale(double step, double smallest, int width, int height, double& scale) const;
    void undistort(double& x, double& y) const;
};

}  // namespace android
