#pragma once

// What a capture is, read from its record and parameters.

#include <pictral/PictralData.h>

#include <cstdint>
#include <string>

namespace android {

bool isParallelMode(VYNCapMode mode);
// Identities count from 1; calls and captures without one go with any.
constexpr bool isSameCapture(int64_t a, int64_t b) { return a < 1 || b < 1 || a == b; }
bool isAlgoEnabled(PictralData* data, AlgoType type);
bool isAlgoEnabled(const std::string& list, AlgoType type);
bool is2DolCapture(int featureType);
bool isPortrait3xFallback(VYNParamsHolder* params);
bool isPortrait6xFallback(VYNParamsHolder* params);

// The values of "crop_type" that count; others mean a crop by the ISP.
enum CropType {
    CROP_TYPE_NONE = 0,
    CROP_TYPE_REGION = 1,   // by the ISP, or by up-scaling where the region is larger than the zoom shows
    CROP_TYPE_UPSCALE = 3,  // cut around the centre and enlarged
    CROP_TYPE_OWN = 5,
};
int getCropType(PictralData* data);

}  // namespace android
using android::getCropType;
using android::is2DolCapture;
using android::isAlgoEnabled;
using android::isParallelMode;
using android::isPortrait3xFallback;
using android::isPortrait6xFallback;
using android::isSameCapture;
