#pragma once

#include <atomic>
#include <cstdint>
#include <string>

// 1 while debug properties may be read: from load until the first initialisation, afterwards only on systems that do
// not enforce their security policy.
extern "C" std::atomic<uint8_t> g_PropEnableFlag;

namespace android {

void initPropertyInfo();
std::string vynGetProp(const char* name);                    // any property; "" when unset
bool vynGetDebugProp(const char* name, std::string& value);  // false when unset, empty or not to be read
int vynGetDebugPropInt(const char* name, int unset = 0);     // leading digits; 0 for text

}  // namespace android
using android::initPropertyInfo;
using android::vynGetDebugProp;
using android::vynGetDebugPropInt;
using android::vynGetProp;
