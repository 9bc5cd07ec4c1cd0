#include "base/VYNErrorCode.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <string>

namespace android {
namespace {

constexpr std::array kNames = {"capture_error_code", "preview_error_code", "framework_error_code"};

struct Registry {
    std::mutex mutex;
    std::array<std::map<int, std::vector<int>>, kNames.size()> codes;  // values by key
    bool trigger = false;
};

Registry& registry() {
    static auto* r = new Registry;
    return *r;
}

// "key:value,value;key:value"
std::string textOf(const std::map<int, std::vector<int>>& codes) {
    std::string text;
    for (const auto& [key, values] : codes) {
        if (!text.empty()) text += ';';
        text += std::to_string(key);
        char separator = ':';
        for (const int value : values) {
            text += separator + std::to_string(value);
            separator = ',';
        }
    }
    return text;
}

}  // namespace

void VYNErrorCode::setErrorCode(int mapType, int key, int value, bool trigger) {
    if (mapType < 0 || mapType >= static_cast<int>(kNames.size())) return;
    Registry& r = registry();
    std::lock_guard lock(r.mutex);
    std::vector<int>& values = r.codes[mapType][key];
    if (std::find(values.begin(), values.end(), value) == values.end()) values.push_back(value);
    if (trigger) r.trigger = true;
}

void VYNErrorCode::getErrorCodeList(std::vector<params_key_value_t>& out, bool& trigger) {
    Registry& r = registry();
    std::lock_guard lock(r.mutex);
    for (size_t i = 0; i < kNames.size(); ++i) {
        if (!r.codes[i].empty()) out.push_back({kNames[i], textOf(r.codes[i])});
        r.codes[i].clear();
    }
    trigger = r.trigger;
    r.trigger = false;
}

}  // namespace android
