#include "base/VYNProperties.h"

#include <selinux/selinux.h>
#include <sys/system_properties.h>

#include <cstdlib>

constinit std::atomic<uint8_t> g_PropEnableFlag{1};

namespace android {

void initPropertyInfo() { g_PropEnableFlag = security_getenforce() == 0; }

std::string vynGetProp(const char* name) {
    char value[PROP_VALUE_MAX];
    const int length = __system_property_get(name, value);
    return length > 0 ? std::string(value, length) : std::string();
}

bool vynGetDebugProp(const char* name, std::string& value) {
    if (!g_PropEnableFlag) return false;
    std::string text = vynGetProp(name);
    if (text.empty()) return false;
    value = std::move(text);
    return true;
}

int vynGetDebugPropInt(const char* name, int unset) {
    std::string value;
    return vynGetDebugProp(name, value) ? static_cast<int>(strtol(value.c_str(), nullptr, 10)) : unset;
}

}  // namespace android
