#include "algo/AlgoRun.h"
#include "base/VYNCaptureUtils.h"
#include "base/VYNTimer.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCoreLog.h>

#include <unistd.h>

namespace android {

thread_local uint32_t AlgoInterface::m_timerType = 0;

const std::shared_ptr<AlgoRun>& AlgoRun::ofThread() {
    thread_local const std::shared_ptr<AlgoRun> run(new AlgoRun{gettid()});
    return run;
}

void AlgoRun::begin() {
    currentAlgo = ALGO_TYPE_NONE;
    for (auto& ms : cost) ms = 0;
}

// Waits for its expiry handler, which reads it.
struct AlgoInterface::Watchdog {
    const uint32_t type;
    const std::shared_ptr<AlgoRun> run = AlgoRun::ofThread();
    VYNPosixTimer timer;

    explicit Watchdog(uint32_t timerType) : type(timerType) {}
    ~Watchdog() { timer.destroy(true); }
};

void AlgoInterface::vynTimerCreate(uint32_t type) {
    if (const int flag = vynDumpFlag()) {
        VYN_LOGI(ALGO_DUMP, "enableDumpFlag = %d, skip vynTimerCreate", flag);
        return;
    }
    const auto watchdog = std::make_shared<Watchdog>(type);
    sigval value{};
    value.sival_ptr = watchdog.get();
    std::lock_guard lock(mTimerMutex);
    auto& current = mWatchdogs[{watchdog->run->tid, type}];
    current = watchdog;
    if (watchdog->timer.create(thirdPartyAlgoTimerFunc, value) != 0) {
        mWatchdogs.erase({watchdog->run->tid, type});
        VYN_LOGE(ALGO_INTERFACE, "timer_create faild, type: %d", static_cast<int>(type));
        return;
    }
    const int seconds = vynTimerSeconds(static_cast<VYNTimerType>(type));
    const int ret = watchdog->timer.arm(seconds);
    VYN_LOGI(ALGO_INTERFACE, "timer create ret: %d, type: %d, timeout: %ds", ret, static_cast<int>(type), seconds);
}

// Also while pictures are dumped: the dump may have been switched on since the stage began.
void AlgoInterface::vynTimerDelete(uint32_t type) {
    std::lock_guard lock(mTimerMutex);
    const auto found = mWatchdogs.find({gettid(), type});
    if (found == mWatchdogs.end()) return;
    const int ret = found->second->timer.destroy(true);
    mWatchdogs.erase(found);
    VYN_LOGI(ALGO_INTERFACE, "delete timer ret: %d, type: %d", ret, static_cast<int>(type));
}

void AlgoInterface::thirdPartyAlgoTimerFunc(sigval value) {
    const auto& watchdog = *static_cast<const Watchdog*>(value.sival_ptr);
    const AlgoRun& run = *watchdog.run;
    vynLogThreadStack(run.tid);
    VYN_LOGE(ALGO_INTERFACE, "timerType: %d timeout, sigval: %d, raise SIGABRT, third party algo (%s) error!!!",
             static_cast<int>(watchdog.type), value.sival_int,
             algoTypeToString(static_cast<AlgoType>(run.currentAlgo.load())).c_str());
    for (uint32_t type = 0; type < kAlgoTableSize; ++type)
        if (const int64_t ms = run.cost[type])
            VYN_LOGE(ALGO_INTERFACE, "algo (%s) cost: %lld ms", algoTypeToString(static_cast<AlgoType>(type)).c_str(),
                     static_cast<long long>(ms));
    raise(SIGABRT);
    _exit(1);
}

}  // namespace android
