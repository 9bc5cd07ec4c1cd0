#pragma once

#include <pictral/VYNPulvane.h>

#include "base/VYNTimer.h"

#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace android {

// Client of the resource-acceleration service. Without its library every call answers -1.
class VYNZmu {
public:
    static VYNZmu& getInstance();
    void setZMUPkgName(const std::string& name);
    std::string getZMUPkgName();
    int acquireZMUEvent(int action, int timeoutMs, const std::string& pkgName);  // a handle, or -1; no limit with -1
    void releaseZMU(int handle);

private:
    std::mutex mMutex;  // over mPkgName
    std::string mPkgName;
};

class ZMUResource {  // a resource event until the end of the scope
public:
    ZMUResource(int action, int timeoutMs);
    ~ZMUResource();
    ZMUResource(const ZMUResource&) = delete;
    ZMUResource& operator=(const ZMUResource&) = delete;

private:
    int mHandle;
};

// A partial wake lock. Without the power library the state function is told instead. With a time-out its expiry runs
// the given function and gives the lock back. Functions are called without the guard's mutex.
class WakelockGuard {
public:
    using StateFunc = std::function<void(bool acquired, const std::string& name)>;
    WakelockGuard(const std::string& name, StateFunc onStateChange);
    WakelockGuard(const std::string& name, StateFunc onStateChange, int timeoutMs, std::function<void()> onTimeout);
    ~WakelockGuard();
    WakelockGuard(const WakelockGuard&) = delete;
    WakelockGuard& operator=(const WakelockGuard&) = delete;
    void acquire();  // while held it only arms the time-out anew
    void release();
    void update();

private:
    void start();  // or restart the time-out; needs mMutex
    void expired();
    void settle();

    const std::string mName;
    const StateFunc mOnStateChange;
    const int mTimeoutMs = 0;
    const std::function<void()> mOnTimeout;
    std::mutex mMutex;       // over the members below
    bool mHeld = false;      // what the owner wants
    bool mReported = false;  // what the platform was told
    bool mSettling = false;  // a thread is telling it
    VYNPosixTimer mTimer;
};

enum CGroupController { CGROUP_CPU = 0, CGROUP_CPUSET = 1, CGROUP_ALL = 2 };
class VYNThreadGroupUtil {
public:
    static VYNThreadGroupUtil& getInstance();
    int setThreads2CamBgGroup(const std::vector<int>& tids, CGroupController controller);  // 0, or -1
};

class VYNRuntimeChecker {
public:
    static void checkResources();  // logs what the resource list names and the phone lacks
};

}  // namespace android
using android::CGroupController;
using android::VYNRuntimeChecker;
using android::VYNThreadGroupUtil;
using android::VYNZmu;
using android::WakelockGuard;
using android::ZMUResource;
using enum android::CGroupController;
