#pragma once

// Parameters that name files of the client by their descriptors. The library closes them once it has taken over the
// request or cancel that names them.

#include <pictral/VYNRecords.h>

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <string>

namespace android {

inline constexpr const char* kFileParams[] = {"dng_fd", "heif_fd"};

// For calls that must not close them: they are the client's still, or the numbers may be those of other files by now.
inline KV withoutFiles(KV params) {
    std::erase_if(params, [](const auto& param) {
        return std::any_of(std::begin(kFileParams), std::end(kFileParams),
                           [&param](const char* key) { return param.key == key; });
    });
    return params;
}

// A capture for later that is processed now.
struct ProcessStart {
    int32_t jobType = 0;  // of a burst: its "burst_capture_type"
    int64_t groupId = 0, identity = 0, triggerTimestamp = 0;
    int32_t triggerType = 0;
    int64_t time = 0;
    std::string pictureTitle;
    int64_t parallelIdentity = 0;  // of another one that is processed meanwhile
    std::string parallelPictureTitle{};
};
// Tells the client, which may bring files for the picture then. Gives their parameters.
KV askForFiles(VYNDataCallback callback, const ProcessStart& start);

// What a capture's own parameters still name: a result that takes a file over sets its parameter to -1.
void closeDescriptors(PictralData& data);

}  // namespace android
using android::askForFiles;
using android::closeDescriptors;
using android::kFileParams;
using android::ProcessStart;
using android::withoutFiles;
