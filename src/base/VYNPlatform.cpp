#include "base/VYNPlatform.h"

#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"

#include <sys/time.h>

#include <cstdio>
#include <cstring>
#include <ctime>
#include <memory>

namespace android {
namespace {

constexpr int kQualcomm = 1;
constexpr int kMediaTek = 2;

int64_t nanoseconds(const timespec& time) { return int64_t{time.tv_sec} * 1000000000 + time.tv_nsec; }

bool readAsyncProcessEnable() {
    constexpr char kKey[] = "com.kelmar.camera.feature.capture_defer.algo.parallel.support";
    std::string override;
    if (vynGetDebugProp(kKey, override)) return parseNumber<bool>(override, false);
    return VYNJsonParser::getJsonValue<bool>(kKey, false, "");
}

}  // namespace

int getPlatform() {
    static const int platform = vynGetProp("ro.hardware") == "qcom" ? kQualcomm : kMediaTek;
    return platform;
}

bool isQcomPlatform() { return getPlatform() == kQualcomm; }

bool isMTKPlatform() { return getPlatform() == kMediaTek; }

bool isMpVersion() {
    return vynGetProp("ro.build.mass_production") == "true" &&
           !containsSubStr(vynGetProp("ro.build.version.release_id"), "PRE") &&
           vynGetProp("ro.build.confidential") == "false";
}

bool isAsyncProcessEnable() {
    static const bool enabled = readAsyncProcessEnable();
    return enabled;
}

int64_t getSystemMemInfo(const std::string& key) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen("/proc/meminfo", "re"), [](FILE* f) { return fclose(f); });
    if (!file) return 0;
    char line[256];
    while (fgets(line, sizeof line, file.get()))
        if (!strncmp(line, key.c_str(), key.size()) && line[key.size()] == ':')
            return parseNumber<int64_t>(line + key.size() + 1, 0);
    return 0;
}

int64_t getPresentTime() {
    timeval now{};
    gettimeofday(&now, nullptr);
    return int64_t{now.tv_sec} * 1000 + now.tv_usec / 1000;
}

int getClockTimeMs(int32_t& out) {
    int64_t now = 0;
    const int result = getClockTimeNs(now);
    out = static_cast<int32_t>(now / 1000000);
    return result;
}

int getClockTimeNs(int64_t& out) {
    timespec now{};
    const int result = clock_gettime(CLOCK_MONOTONIC, &now);
    out = nanoseconds(now);
    return result;
}

int64_t getMonoToBoottimeOffset() {
    timespec monotonic{}, sinceBoot{};
    clock_gettime(CLOCK_MONOTONIC, &monotonic);
    clock_gettime(CLOCK_BOOTTIME, &sinceBoot);
    return nanoseconds(sinceBoot) - nanoseconds(monotonic);
}

void getFormatTime(char* buffer) {
    const time_t now = time(nullptr);
    tm local{};
    if (!buffer || !localtime_r(&now, &local)) return;
    strftime(buffer, sizeof "20240131235959", "%Y%m%d%H%M%S", &local);
}

}  // namespace android
