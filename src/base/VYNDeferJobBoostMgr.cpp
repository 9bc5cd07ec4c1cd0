#include "base/VYNDeferJobBoostMgr.h"

#include "base/VYNJsonParser.h"

#include <pictral/VYNCoreLog.h>

namespace android {

namespace {

template <class T>
T readSetting(const char* name, const char* key, T unset) {
    const T value = VYNJsonParser::getJsonValue(key, unset, "");
    VYN_LOGI(LOGIC, "%s: %d", name, value);
    return value;
}

}  // namespace

VYNDeferJobBoostMgr* VYNDeferJobBoostMgr::getInstance() {
    static auto* const manager = new VYNDeferJobBoostMgr;  // stays: a process may exit while captures run
    return manager;
}

void VYNDeferJobBoostMgr::registerCallback(IVYNDeferJobBoostCallback* callback) {
    VYN_LOGI(LOGIC, "register callback: %p", callback);
    const std::lock_guard lock(mMutex);
    mCallbacks.push_back(callback);
}

void VYNDeferJobBoostMgr::unregisterCallback(IVYNDeferJobBoostCallback* callback) {
    VYN_LOGI(LOGIC, "unregister callback: %p", callback);
    const std::lock_guard lock(mMutex);
    std::erase(mCallbacks, callback);
}

void VYNDeferJobBoostMgr::triggerTempBoost(int32_t level) {
    VYN_LOGI(LOGIC, "level: %d", level);
    if (level != 1) return;
    const std::lock_guard lock(mMutex);
    for (IVYNDeferJobBoostCallback* callback : mCallbacks) callback->onBoost(0);
}

void VYNDeferJobBoostMgr::reset() {
    const std::lock_guard lock(mMutex);
    mCallbacks.clear();
}

bool VYNDeferJobThreadPolicy::isSupportCamBgThreadGroupSwitch() {
    static const bool enabled =
        readSetting("isSupportCamBgThreadGroupSwitch", "com.kelmar.vyn.defercap.sched.cambg.switch", false);
    return enabled;
}

bool VYNDeferJobThreadPolicy::isL1JobThreadSwitchEnable() {
    static const bool enabled =
        readSetting("isL1JobThreadSwitchEnable", "com.kelmar.vyn.defercap.sched.L1.boost", false);
    return enabled && isSupportCamBgThreadGroupSwitch();
}

int32_t VYNDeferJobThreadPolicy::getDeferJobRoutinePriority() {
    static const int32_t nice =
        readSetting("getDeferJobRoutinePriority, nice", "com.kelmar.vyn.deferjob.routine.thread.priority", 0);
    return nice;
}

int32_t VYNDeferJobThreadPolicy::getDeferWriteIOPriority() {
    static const int32_t nice =
        readSetting("getDeferWriteIOPriority, nice", "com.kelmar.vyn.deferjob.write.priority", 0);
    return nice;
}

}  // namespace android
