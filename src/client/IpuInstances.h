#pragma once

#include <pictral/IpuApi.h>

#include <cstdint>
#include <string>

namespace android {

// Copies a byte array of the application for the instance that the parameters name, which frees it; its address, or 0
// without a copy.
int64_t getImgBuff(const IpuParams& params, const std::string& reference);

}  // namespace android
using android::getImgBuff;
