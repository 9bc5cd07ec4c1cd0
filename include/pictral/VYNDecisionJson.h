#pragma once

// The JSON files of recorded initialisations and preview decisions, and their members. Every number stands there as
// text, so that people can edit the files. Reading leaves the target alone when a member is missing or something else
// than it should be.

#include <pictral/Export.h>
#include <pictral/PictralData.h>

#include <map>
#include <string>
#include <vector>

struct json_object;

namespace android {

// 0, or -1: a file can't be written or read. A result of another mode or camera than the live one isn't taken: -2.
PICTRAL_API int dumpInitParamToJson(const std::string& latest, const std::string& history, const PictralData& data,
                                    VYNCapMode mode);  // into both files; the second one's status
PICTRAL_API int replaceInitParamFromJson(const std::string& path, PictralData& data, VYNCapMode& mode);
PICTRAL_API int dumpInputInfoToJson(const std::string& path, const KV& params);
PICTRAL_API int replaceInputInfoFromJson(const std::string& path, KV& params);
PICTRAL_API int dumpResultInfoToJson(const std::string& path, const decisionResult_info_t& result);
PICTRAL_API int replaceResultInfoFromJson(const std::string& path, decisionResult_info_t& result);

PICTRAL_API void addString2Json(json_object* parent, const char* name, const std::string& value);
PICTRAL_API void addMap2Json(json_object* parent, const char* name, const std::map<std::string, std::string>& pairs);
// The last value of a key, in its first place.
PICTRAL_API void addMapVector2Json(json_object* parent, const char* name, const KV& pairs);
PICTRAL_API void addStringVector2Json(json_object* parent, const char* name, const std::vector<std::string>& values);

PICTRAL_API std::string getStringFromJson(json_object* parent, const char* name);              // "" when missing
PICTRAL_API bool getMapFromJson(json_object* parent, const char* name, VYNParamsHolder* out);  // beside what is there
PICTRAL_API bool getMapVectorFromJson(json_object* parent, const char* name, KV& out);
PICTRAL_API bool getStringVectorFromJson(json_object* parent, const char* name, std::vector<std::string>& out);

}  // namespace android
