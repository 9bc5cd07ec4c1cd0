// Small questions about numbers, the process and a capture's resolution.

#include "base/VYNUtils.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

namespace android {

int VYNUtils::compareFloat(float a, float b) {
    // The tolerance is absolute. 0 and 1e-8 count as equal, while from 1.0 upwards two different
    // floats are at least this far apart and so compare as different.
    constexpr float kEqual = 0x1p-23f;
    if (std::fabs(a - b) < kEqual) return 0;
    return a < b ? -1 : 1;
}

bool VYNUtils::isSystemCamera() {
    // The lambda runs on the first call only, and its answer is kept for the life of the process.
    static const bool isCamera = [] {
        using File = std::unique_ptr<FILE, int (*)(FILE*)>;
        const File file(fopen("/proc/self/cmdline", "re"), [](FILE* f) { return fclose(f); });
        char name[256] = "";  // ends at the first argument's zero
        return file && fgets(name, sizeof name, file.get()) && !strcmp(name, "com.kelmar.camera");
    }();
    return isCamera;
}

bool VYNUtils::isMasterModeHighResolution(PictralData* data) {
    const std::string raw = data ? data->param("raw_value") : "";
    return raw == "jpg_max" || raw == "hq_raw";
}

int VYNUtils::getResolutionEnhanceIdx(PictralData* data) {
    constexpr int kNone = -1, kFullSizeQuadBayer = 6;
    if (!data) return kNone;
    const int feature = data->param<int>("capture_feature_type", kNone);
    if (feature != FEATURE_TYPE_TRFB2D && feature != FEATURE_TYPE_TRFLQBC && feature != FEATURE_TYPE_HR2EXPRE)
        return kNone;
    // Searches backwards, so the last matching frame wins: with frameNum 3 and matches at 0 and 1,
    // it starts at 2 and returns 1.
    int i = std::min(data->frameNum, kMaxInputFrames) - 1;
    while (i >= 0 && data->vynInputBuff[i].sensorMode != kFullSizeQuadBayer) --i;
    // A search without a match ends at -1, but a negative frameNum starts below that, and the
    // clamp brings it back to kNone.
    return std::max(i, kNone);
}

}  // namespace android
