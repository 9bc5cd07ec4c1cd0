#pragma once

#include <atomic>
#include <csignal>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace android {

// One-shot timer on the monotonic clock. One thread of the process waits for the earliest deadline and starts a thread
// for each callback. After destroy no callback starts. Callbacks may call every member while another thread destroys.
class VYNPosixTimer {
public:
    VYNPosixTimer() = default;
    ~VYNPosixTimer() { destroy(false); }
    VYNPosixTimer(const VYNPosixTimer&) = delete;
    VYNPosixTimer& operator=(const VYNPosixTimer&) = delete;

    int create(void (*callback)(sigval), sigval value);  // 0, or -1; replaces an existing one
    int arm(int seconds);                                // 0 disarms
    int destroy(bool waitForCallback);  // true also waits for a callback that runs, unless called from it
    bool exists() const;

private:
    struct Entry;
    struct Clock;
    std::shared_ptr<Entry> mEntry;  // under the clock's mutex
};

enum VYNTimerType : uint32_t {
    VYN_TIMER_INIT = 0,
    VYN_TIMER_PROCESS = 1,
    VYN_TIMER_PROCESS_HOT = 2,
    VYN_TIMER_UNINIT = 3,
    VYN_TIMER_DELIVERY = 4,
    VYN_TIMER_PIPELINE = 6,
    VYN_TIMER_CUSTOM = 8
};

// What the watchdogs of all rooms have in common.
extern std::atomic<int> g_vynTimerSeconds[8];  // by type; tests shorten them
int vynDumpFlag();                             // not 0: pictures are dumped, which takes long, and no watchdog is armed
bool vynIsMemoryLeakMode();                    // a hunt for leaks slows captures down
int vynTimerSeconds(VYNTimerType type, int custom = 10);
void vynLogThreadStack(int tid);  // for expiry handlers

// Watchdog of the calling thread for the object's lifetime. On expiry the call stack of the thread is logged and the
// process aborted. A thread has at most one: a second object replaces the first one's timer.
class VYNTimer {
public:
    explicit VYNTimer(VYNTimerType type, void (*expiry)(sigval) = thirdPartyAlgoTimerFunc, int seconds = 10);
    ~VYNTimer();
    VYNTimer(const VYNTimer&) = delete;
    VYNTimer& operator=(const VYNTimer&) = delete;
    static void thirdPartyAlgoTimerFunc(sigval value);

private:
    int mTid = 0;
    std::shared_ptr<VYNPosixTimer> mTimer;
};

// What each thread was running when its watchdog expired.
class VYNParallelAlgoExecuteTimeoutInfo {
public:
    static VYNParallelAlgoExecuteTimeoutInfo& getInstance();
    void setAlgoTimeoutInfo(int tid, const std::string& text);
    std::string getAlgoTimeoutInfo(int tid);  // "" when absent

private:
    std::mutex mMutex;
    std::map<int, std::string> mTexts;
};

}  // namespace android
using android::g_vynTimerSeconds;
using android::vynDumpFlag;
using android::vynIsMemoryLeakMode;
using android::vynLogThreadStack;
using android::VYNParallelAlgoExecuteTimeoutInfo;
using android::VYNPosixTimer;
using android::VYNTimer;
using android::vynTimerSeconds;
using android::VYNTimerType;
using enum android::VYNTimerType;
