#pragma once

#include <pictral/VYNRecords.h>

#include <vector>

namespace android {

enum ErrorCodeMapType { ERROR_MAP_CAPTURE = 0, ERROR_MAP_PREVIEW = 1, ERROR_MAP_FRAMEWORK = 2 };

// Collects the errors that the client must see; the next result carries them and empties the registry.
class VYNErrorCode {
public:
    static void setErrorCode(int mapType, int key, int value, bool trigger);
    static void getErrorCodeList(std::vector<params_key_value_t>& out, bool& trigger);
};

}  // namespace android
using android::ErrorCodeMapType;
using android::VYNErrorCode;
using enum android::ErrorCodeMapType;
