#pragma once

// Parameters that name files of the client by their descriptors. The library closes them once it has taken over the
// request or cancel that names them.

#include <pictral/VYNRecords.h>

#include <algorithm>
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

// What a capture's own parameters still name: a result that takes a file over sets its parameter to -1.
void closeDescriptors(PictralData& data);

}  // namespace android
using android::closeDescriptors;
using android::kFileParams;
using android::withoutFiles;
