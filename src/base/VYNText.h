#pragma once

#include <pictral/VYNParamsHolder.h>

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <type_traits>
#include <vector>

namespace android {

template <class T>
std::string to_string(const T& value) {
    std::ostringstream text;
    text << value;
    return text.str();
}

// Appends the pieces between delimiters, each trimmed. A delimiter at the end adds no piece.
void splitString(const std::string& text, std::vector<std::string>& out, const std::string& delimiter);
// Removes the names that stand in the comma-separated list; a list emptied by that keeps the one name "null".
void vectorAbandon(const std::string& abandonList, std::vector<std::string>& names);
bool containsSubStr(const std::string& text, const std::string& part);
std::string convertVector2String(const std::vector<std::string>& list);
std::set<int64_t> convertString2Set(const std::string& text);
int64_t getValue(const std::vector<params_key_value_t>& params, const std::string& key, int64_t def);
// Appends the pairs in the order of their keys.
void map2Vec(const std::map<std::string, std::string>& map, std::vector<params_key_value_t>& list);

// First text under the key of an application's reply; empty when the key or its list is missing.
const std::string& firstValue(const std::map<std::string, std::vector<std::string>>& reply, const std::string& key);

// An object's address as parameters carry it between library, client and algorithms. Signed: the phone marks addresses
// in their highest bits, and readers refuse numbers that don't fit.
std::string addressText(const void* object);

// Float to integer as the phone's processor does it: clamped to the type, 0 for "not a number".
template <class T>
T saturate(double value) {
    static_assert(std::is_integral_v<T>);
    if (std::isnan(value)) return 0;
    if (value <= static_cast<double>(std::numeric_limits<T>::min())) return std::numeric_limits<T>::min();
    if (value >= static_cast<double>(std::numeric_limits<T>::max())) return std::numeric_limits<T>::max();
    return static_cast<T>(value);
}

// Integer division as the phone's processor does it: 0 for a divisor of 0.
template <class T>
T divOrZero(T a, T b) {
    static_assert(std::is_integral_v<T>);
    if (b == 0) return 0;
    if constexpr (std::is_signed_v<T>)
        if (b == -1) return static_cast<T>(0 - static_cast<std::make_unsigned_t<T>>(a));
    return a / b;
}

bool writeAll(int fd, const void* data, size_t size);
std::string fileNamePart(std::string text);  // text that may stand in a file name: "/" becomes "_"
// An application's package as a folder name; the default for text that is none.
std::string packageFolder(const std::string& package, const std::string& def = "com.kelmar.camera");
// Where an application's dumps go: with its files, or into its cache when the camera is an extension of another one.
std::string dumpFolder(const std::string& package, bool fromCameraExtension);

// Results as one text: groups "[key;TYPE;value;]", one after the other.
std::string convertToString(const std::string& key, const std::string& type, const std::string& value);
std::string getStringValue(const std::string& text, const std::string& key);  // "" when it is absent

}  // namespace android
using android::addressText;
using android::containsSubStr;
using android::convertString2Set;
using android::convertToString;
using android::convertVector2String;
using android::divOrZero;
using android::dumpFolder;
using android::fileNamePart;
using android::firstValue;
using android::getStringValue;
using android::getValue;
using android::map2Vec;
using android::packageFolder;
using android::saturate;
using android::splitString;
using android::vectorAbandon;
using android::writeAll;
