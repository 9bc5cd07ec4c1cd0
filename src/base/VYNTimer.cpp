#include "base/VYNTimer.h"

#include "base/VYNProperties.h"

#include <pictral/VYNCoreLog.h>

#include <unistd.h>
#include <utils/CallStack.h>

#include <utility>

namespace android {
namespace {

struct ThreadTimers {
    std::mutex mutex;
    std::map<int, std::shared_ptr<VYNPosixTimer>> byThread;
};

ThreadTimers& threadTimers() {
    static auto* timers = new ThreadTimers;
    return *timers;
}

bool isSwitchedOn(const char* property) {
    std::string value;
    return vynGetDebugProp(property, value) && (value == "true" || value == "TRUE");
}

}  // namespace

std::atomic<int> g_vynTimerSeconds[8] = {20, 30, 60, 20, 20, 10, 20, 10};

int vynDumpFlag() { return vynGetDebugPropInt("vendor.kelmar.enable.dump.flag"); }

bool vynIsMemoryLeakMode() {
    return isSwitchedOn("persist.sys.camera.brevik.memoryleak.isNeedCatchLog") &&
           isSwitchedOn("persist.sys.camera.brevik.memoryleak.isNeedCatchMirvekLog");
}

int vynTimerSeconds(VYNTimerType type, int custom) {
    if (type == VYN_TIMER_PROCESS && vynIsMemoryLeakMode()) return 60;
    if (type == VYN_TIMER_CUSTOM) return custom;
    return type < std::size(g_vynTimerSeconds) ? g_vynTimerSeconds[type].load() : 10;
}

void vynLogThreadStack(int tid) {
    CallStack stack;
    stack.update(1, tid);
    stack.log("thirdPartyAlgoTimerFunc", ANDROID_LOG_ERROR);
}

VYNTimer::VYNTimer(VYNTimerType type, void (*expiry)(sigval), int seconds) : mTid(gettid()) {
    if (const int flag = vynDumpFlag()) {
        VYN_LOGI(ALGO_DUMP, "enableDumpFlag = %d, skip vynTimerCreate", flag);
        return;
    }
    mTimer = std::make_shared<VYNPosixTimer>();
    sigval value{};
    value.sival_int = mTid;
    const int created = mTimer->create(expiry, value);
    {
        ThreadTimers& timers = threadTimers();
        std::lock_guard lock(timers.mutex);
        auto& current = timers.byThread[mTid];
        if (current) current->destroy(false);
        current = mTimer;
    }
    if (created != 0) {
        VYN_LOGE(LOGIC, "timer_create faild, type: %d", static_cast<int>(type));
        return;
    }
    const int timeout = vynTimerSeconds(type, seconds);
    const int ret = mTimer->arm(timeout);
    VYN_LOGI(LOGIC, "timer create ret: %d, type: %d, timeout: %ds tid: %d", ret, static_cast<int>(type), timeout, mTid);
}

VYNTimer::~VYNTimer() {
    ThreadTimers& timers = threadTimers();
    std::lock_guard lock(timers.mutex);
    const auto current = timers.byThread.find(mTid);
    if (!mTimer || current == timers.byThread.end() || current->second != mTimer) return;
    mTimer->destroy(false);
    timers.byThread.erase(current);
}

void VYNTimer::thirdPartyAlgoTimerFunc(sigval value) {
    vynLogThreadStack(value.sival_int);
    usleep(100'000);
    raise(SIGABRT);
    _exit(1);
}

VYNParallelAlgoExecuteTimeoutInfo& VYNParallelAlgoExecuteTimeoutInfo::getInstance() {
    static auto* info = new VYNParallelAlgoExecuteTimeoutInfo;
    return *info;
}

void VYNParallelAlgoExecuteTimeoutInfo::setAlgoTimeoutInfo(int tid, const std::string& text) {
    std::lock_guard lock(mMutex);
    mTexts[tid] = text;
}

std::string VYNParallelAlgoExecuteTimeoutInfo::getAlgoTimeoutInfo(int tid) {
    std::lock_guard lock(mMutex);
    const auto text = mTexts.find(tid);
    return text == mTexts.end() ? std::string() : text->second;
}

}  // namespace android
