/*
 * Writes texts, maps and lists into json-c objects and reads them back. The add functions build a
 * new value and hand it to the parent, which owns it from then on. The get functions go through
 * findMember, whose result still belongs to the parent, and copy the texts out, so these outlive
 * the JSON tree.
 */
#include "debug/JsonMembers.h"

#include <pictral/VYNCoreLog.h>

#include <cstdio>
#include <cstring>

namespace android {

int writeJson(const std::string& path, json_object* object) {
    const char* text = json_object_to_json_string_ext(object, JSON_C_TO_STRING_PRETTY);
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path.c_str(), "w"), fclose);
    // fputs may only fill the stream's buffer, so the flush is needed to notice a failed write.
    // The text belongs to the JSON object and isn't freed here.
    return file && text && fputs(text, file.get()) >= 0 && fflush(file.get()) == 0 ? 0 : -1;
}

void addString2Json(json_object* parent, const char* name, const std::string& value) {
    json_object_object_add(parent, name, json_object_new_string_len(value.c_str(), static_cast<int>(value.size())));
}

namespace {

template <class Pairs>
void addPairs(json_object* parent, const char* name, const Pairs& pairs) {
    json_object* object = json_object_new_object();
    // A key that occurs twice in a KV ends up once, with its last value, because adding to a JSON
    // object replaces the member.
    for (const auto& [key, value] : pairs) addString2Json(object, key.c_str(), value);
    json_object_object_add(parent, name, object);
}

}  // namespace

void addMap2Json(json_object* parent, const char* name, const std::map<std::string, std::string>& pairs) {
    addPairs(parent, name, pairs);
}
void addMapVector2Json(json_object* parent, const char* name, const KV& pairs) { addPairs(parent, name, pairs); }

void addStringVector2Json(json_object* parent, const char* name, const std::vector<std::string>& values) {
    json_object* array = json_object_new_array();
    for (const std::string& value : values) json_object_array_add(array, json_object_new_string(value.c_str()));
    json_object_object_add(parent, name, array);
}

// json-c represents a JSON null as a null pointer, so a member that is present but null is treated
// like a missing one.
json_object* findMember(json_object* parent, const char* name) {
    json_object* member = nullptr;
    if (!json_object_object_get_ex(parent, name, &member) || !member) {
        VYN_LOGE(ALGO_DUMP, "get %s fail, subObj :%s", name, "null");
        return nullptr;
    }
    return member;
}

std::string getStringFromJson(json_object* parent, const char* name) {
    json_object* member = findMember(parent, name);
    // A member that isn't a string comes back as its JSON text, so a number 5 gives "5".
    return member ? json_object_get_string(member) : "";
}

bool getMapVectorFromJson(json_object* parent, const char* name, KV& out) {
    json_object* member = findMember(parent, name);
    // Also false for the null pointer of a missing member. The output is cleared only after this
    // check and stays as it was on failure.
    if (!json_object_is_type(member, json_type_object)) return false;
    out.clear();
    json_object_object_foreach(member, key, value) {
        const char* text = json_object_get_string(value);
        out.push_back({key, text ? text : ""});
    }
    return true;
}

bool getMapFromJson(json_object* parent, const char* name, VYNParamsHolder* out) {
    KV pairs;
    if (!getMapVectorFromJson(parent, name, pairs)) return false;
    // Keys already in the holder that the JSON doesn't name are kept, unlike in the list version,
    // which starts empty.
    for (const auto& [key, value] : pairs) out->set(key, value);
    return true;
}

bool getStringVectorFromJson(json_object* parent, const char* name, std::vector<std::string>& out) {
    json_object* member = findMember(parent, name);
    if (!json_object_is_type(member, json_type_array)) return false;
    out.clear();
    for (size_t i = 0; i < json_object_array_length(member); ++i) {
        const char* text = json_object_get_string(json_object_array_get_idx(member, i));
        // A null element becomes an empty text instead of being skipped, so positions are kept:
        // ["a", null, "b"] gives three entries.
        out.emplace_back(text ? text : "");
    }
    return true;
}

}  // namespace android
