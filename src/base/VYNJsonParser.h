#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

enum json_file_type { JSON_FILE_LIBRARY = 1, JSON_FILE_SENSOR = 2, JSON_FILE_RESOURCE = 3 };
struct json_file_info {
    std::string dir;
    std::string name;
};

// The configuration store: typed entries of the library's file and of one file for each sensor, which a newer
// downloaded copy of the current user replaces. An empty sensor name means the library's file; a sensor's file has no
// fallback.
class VYNJsonParser {
public:
    static std::atomic<int> sMultipleUserId;

    // 0, or -1 when no file could be read; the entries of an earlier parse then stay.
    static int getJsonFileParam(const json_file_info* file, json_file_type type);

    // int: int32_t[n]; float: float[n]; string: int32_t n, then n fields of 128 bytes. The block stays as it is until
    // the process ends and may be read beyond the count (zeros). false, null and 0 when the entry is absent.
    static bool getJsonMetadata(const std::string& key, const void** values, size_t* count,
                                const std::string& sensorName);

    // The first value as int, bool, float or std::string; the default when the entry is absent or of the other kind.
    template <class T>
    static T getJsonValue(const std::string& key, T def, const std::string& sensorName);

    // All values of an entry of that kind; empty when it is absent. The numbers stay as they are until the process
    // ends.
    static std::span<const int32_t> getInts(const std::string& key, const std::string& sensorName);
    static std::vector<std::string> getTexts(const std::string& key, const std::string& sensorName);

    static std::vector<std::string> getResourceTexts();  // every text of the resource list
};
template <>
int VYNJsonParser::getJsonValue<int>(const std::string& key, int def, const std::string& sensorName);
template <>
bool VYNJsonParser::getJsonValue<bool>(const std::string& key, bool def, const std::string& sensorName);
template <>
float VYNJsonParser::getJsonValue<float>(const std::string& key, float def, const std::string& sensorName);
template <>
std::string VYNJsonParser::getJsonValue<std::string>(const std::string& key, std::string def,
                                                     const std::string& sensorName);
