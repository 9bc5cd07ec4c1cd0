#pragma once

// Numbers as members of JSON objects: written as text, read as either.

#include "base/VYNText.h"

#include <pictral/VYNDecisionJson.h>

#include <json-c/json.h>

#include <algorithm>
#include <cstddef>
#include <memory>
#include <string>
#include <vector>

namespace android {

struct JsonRelease {
    void operator()(json_object* object) const { json_object_put(object); }
};
using JsonRef = std::unique_ptr<json_object, JsonRelease>;

int writeJson(const std::string& path, json_object* object);  // as text on several lines; 0 or -1

json_object* findMember(json_object* parent, const char* name);  // null with a log line when missing

template <class T>
void addNoStringValue2Json(json_object* parent, const char* name, T value) {
    addString2Json(parent, name, std::to_string(value));
}

template <class T>
void addArray2Json(json_object* parent, const char* name, const T* values, size_t count) {
    std::vector<std::string> texts;
    std::transform(values, values + count, std::back_inserter(texts), [](T value) { return std::to_string(value); });
    addStringVector2Json(parent, name, texts);
}

template <class T>
void getNoStringValueFromJson(json_object* parent, const char* name, T& out) {
    if (json_object* member = findMember(parent, name)) readNumber(json_object_get_string(member), out);
}

// What the file has beyond the array's end is left out.
template <class T>
void getArrayFromJson(json_object* parent, const char* name, T* out, size_t count) {
    std::vector<std::string> texts;
    if (!getStringVectorFromJson(parent, name, texts)) return;
    std::fill(out, out + count, T());
    for (size_t i = 0; i < std::min(count, texts.size()); ++i) readNumber(texts[i], out[i]);
}

}  // namespace android
