#pragma once

// Exposure values: cameras count them in steps of their own, the algorithms in sixths.

#include <pictral/PictralData.h>

#include <cstdint>

namespace android {

EVType getEVType(int64_t ev);
int64_t getEVValue(PictralData* data);  // of the first frame
int64_t getEVValue(const camera_metadata* metadata);
int getEvStep(const void* metadata);
float adjustEvValue(float value);
void adjustEvValue(VYNParamsHolder* params);

}  // namespace android
using android::adjustEvValue;
using android::getEvStep;
using android::getEVType;
using android::getEVValue;
