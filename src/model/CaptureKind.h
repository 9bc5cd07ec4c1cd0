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
int getCropType(PictralData* data);

}  // namespace android
using android::getCropType;
using android::is2DolCapture;
using android::isAlgoEnabled;
using android::isParallelMode;
using android::isPortrait3xFallback;
using android::isPortrait6xFallback;
using android::isSameCapture;
