// Timers over the calls of algorithms. One that takes too long is reported, and ends the process where that is
// configured.

#include "algo/AlgoRun.h"
#include "base/VYNTimer.h"
#include "model/Names.h"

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

void RunWatchdog::expire() const {
    vynLogThreadStack(run->tid);
    VYN_LOGE(ALGO_INTERFACE, "timerType: %d timeout, sigval: %d, raise SIGABRT, third party algo (%s) error!!!",
             static_cast<int>(type), static_cast<int>(reinterpret_cast<intptr_t>(this)),
             algoTypeToString(static_cast<AlgoType>(run->currentAlgo.load())).c_str());
    for (uint32_t algo = 0; algo < kAlgoTableSize; ++algo)
        if (const int64_t ms = run->cost[algo])
            VYN_LOGE(ALGO_INTERFACE, "algo (%s) cost: %lld ms", algoTypeToString(static_cast<AlgoType>(algo)).c_str(),
                     static_cast<long long>(ms));
    raise(SIGABRT);
    _exit(1);
}

struct AlgoInterface::Watchdog : RunWatchdog {
    using RunWatchdog::RunWatchdog;
};

void AlgoInterface::vynTimerCreate(uint32_t type) {
    if (const int flag = vynDumpFlag()) {
        VYN_LOGI(ALGO_DUMP, "enableDumpFlag = %d, skip vynTimerCreate", flag);
        return;
    }
    const auto watchdog = std::make_shared<Watchdog>(type);
    std::lock_guard lock(mTimerMutex);
    auto& current = mWatchdogs[{watchdog->run->tid, type}];
    current = watchdog;
    if (!watchdog->create(thirdPartyAlgoTimerFunc)) {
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
    static_cast<const RunWatchdog*>(value.sival_ptr)->expire();
}

}  // namespace android
