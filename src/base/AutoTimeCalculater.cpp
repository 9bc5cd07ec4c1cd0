/*
 * Measures a scope from construction, or the last reset, to destruction. The destructor then
 * either logs the time or stores it in one of two tables shared by all threads under one mutex.
 * timesText and clear read and empty those tables by mode.
 */
#include "base/AutoTimeCalculater.h"

#include "base/VYNPlatform.h"

#include <pictral/VYNCoreLog.h>

#include <map>
#include <mutex>

namespace android {
namespace {

constexpr int kKeepTime = -1;

struct KeptTimes {
    std::mutex mutex;
    std::map<std::string, int> capture, preview;

    // Any mode other than 0 goes to the preview table.
    std::map<std::string, int>& of(int mode) { return mode == 0 ? capture : preview; }
};

KeptTimes& keptTimes() {
    // Never deleted, so that timers which end during process exit still find the tables and their
    // mutex.
    static auto* times = new KeptTimes;
    return *times;
}

// Nothing clears the capture table in parallel modes, so that times are kept only while somebody shows them.
bool isShown(int mode) { return AutoTimeCalculater::sDebugSwitch == (mode == 0 ? 1 : 2); }

}  // namespace

std::atomic<int32_t> AutoTimeCalculater::sDebugSwitch{0};
std::atomic<int32_t> AutoTimeCalculater::sDebugMode{0};

AutoTimeCalculater::AutoTimeCalculater(const std::string& name, int thresholdMs, int mode)
    : mName(name), mThresholdMs(thresholdMs), mMode(mode) {
    reset();
}

AutoTimeCalculater::~AutoTimeCalculater() {
    const int elapsed = getTimeConsume();
    // Tested first, because every elapsed time of 0 or more would also pass a threshold of -1.
    if (mThresholdMs == kKeepTime) {
        if (!isShown(mMode)) return;
        KeptTimes& times = keptTimes();
        std::lock_guard lock(times.mutex);
        // A later run under the same name replaces the earlier time.
        times.of(mMode)[mName] = elapsed;
    } else if (elapsed >= mThresholdMs) {
        constexpr int kLogAsError = 3;
        if (sDebugMode == kLogAsError)
            VYN_LOGE(LOGIC, "[INFO]:  run %s cost %d ms", mName.c_str(), elapsed);
        else
            VYN_LOGI(BLOCK, "[INFO]:  run %s cost %d ms", mName.c_str(), elapsed);
    }
}

void AutoTimeCalculater::reset() { getClockTimeMs(mStart); }

int AutoTimeCalculater::getTimeConsume() {
    // Unsigned subtraction stays right when the 32-bit clock wraps: from -6 to 10 gives 16 ms.
    return static_cast<int32_t>(static_cast<uint32_t>(getEndTime()) - static_cast<uint32_t>(mStart));
}

int AutoTimeCalculater::getAlgoProcTime() { return getTimeConsume(); }

int AutoTimeCalculater::getStartTime() { return mStart; }

int AutoTimeCalculater::getEndTime() {
    int32_t now = 0;
    getClockTimeMs(now);
    return now;
}

void AutoTimeCalculater::clear(int mode) {
    KeptTimes& times = keptTimes();
    std::lock_guard lock(times.mutex);
    times.of(mode).clear();
}

std::string AutoTimeCalculater::timesText(int mode) {
    KeptTimes& times = keptTimes();
    std::lock_guard lock(times.mutex);
    std::string text;
    // The map is ordered, so the lines come sorted by name, not by time of running.
    for (const auto& [name, ms] : times.of(mode)) text += name + ": " + std::to_string(ms) + " ms\n";
    return text;
}

}  // namespace android
