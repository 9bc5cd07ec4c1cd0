#pragma once

#include <pictral/DeferJobBoost.h>

#include <cstdint>
#include <mutex>
#include <vector>

namespace android {

// Lets the algorithms of a running deferred job speed up when the application waits for it. A callback must not
// register or unregister while it is called.
class VYNDeferJobBoostMgr : public IVYNDeferJobBoostRegistry {
public:
    static VYNDeferJobBoostMgr* getInstance();
    void registerCallback(IVYNDeferJobBoostCallback* callback) override;
    void unregisterCallback(IVYNDeferJobBoostCallback* callback) override;
    void triggerTempBoost(int32_t level);  // level 1 only
    void reset();

private:
    std::mutex mMutex;  // over mCallbacks
    std::vector<IVYNDeferJobBoostCallback*> mCallbacks;
};

// The thread settings of deferred work, read from the configuration once per process.
class VYNDeferJobThreadPolicy {
public:
    static bool isSupportCamBgThreadGroupSwitch();
    static bool isL1JobThreadSwitchEnable();
    static int32_t getDeferJobRoutinePriority();  // nice values; 0: no change
    static int32_t getDeferWriteIOPriority();
};

}  // namespace android
using android::VYNDeferJobBoostMgr;
using android::VYNDeferJobThreadPolicy;
