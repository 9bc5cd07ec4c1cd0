#pragma once

#include "base/VYNPlatform.h"
#include "base/VYNTimer.h"

#include <pictral/AlgoInterface.h>

#include <atomic>
#include <cstdint>
#include <memory>

namespace android {

inline int64_t steadyMs() {
    int64_t ns = 0;
    getClockTimeNs(ns);
    return ns / 1'000'000;
}

// What a thread runs of the companion library: its watchdogs print it.
struct AlgoRun {
    const int tid;
    std::atomic<uint32_t> currentAlgo{ALGO_TYPE_NONE};
    std::atomic<int64_t> cost[kAlgoTableSize]{};  // ms; those that returned in the current pass

    static const std::shared_ptr<AlgoRun>& ofThread();
    void begin();  // a new pass over the algorithms
    void returned(AlgoType type, int64_t ms) {
        if (type < kAlgoTableSize) cost[type] = ms;
    }
};

// Ends the process when the thread that made it hangs in an algorithm: the call stack and the algorithm's name stand in
// the log. Its destructor waits for an expiry that has begun.
struct RunWatchdog {
    const uint32_t type;
    const std::shared_ptr<AlgoRun> run = AlgoRun::ofThread();
    VYNPosixTimer timer;

    explicit RunWatchdog(uint32_t timerType) : type(timerType) {}
    ~RunWatchdog() { timer.destroy(true); }
    bool create(void (*expired)(sigval)) {
        sigval value{};
        value.sival_ptr = this;
        return timer.create(expired, value) == 0;
    }
    [[noreturn]] void expire() const;
};

// Arms the watchdog of a stage until the end of the scope, or until the stage deletes it earlier.
class StageWatchdog {
public:
    StageWatchdog(AlgoInterface& algos, uint32_t type) : mAlgos(algos), mType(type) { arm(); }
    ~StageWatchdog() { disarm(); }
    StageWatchdog(const StageWatchdog&) = delete;
    StageWatchdog& operator=(const StageWatchdog&) = delete;

    void arm() {
        AlgoInterface::m_timerType = mType;
        mAlgos.vynTimerCreate(mType);
    }
    void disarm() { mAlgos.vynTimerDelete(mType); }

private:
    AlgoInterface& mAlgos;
    const uint32_t mType;
};

// Keeps the encoders, their buffers and the hardware for the work on a picture, until the client has it.
class IspUser {
public:
    IspUser(AlgoInterface& algos, PictralData& data) : mAlgos(algos) { mAlgos.openIspDev(&data); }
    ~IspUser() { mAlgos.closeIspDev(); }
    IspUser(const IspUser&) = delete;
    IspUser& operator=(const IspUser&) = delete;

private:
    AlgoInterface& mAlgos;
};

// Selects a step of the algorithms that have several, for the calls of this thread.
void setProcessType(PictralData& data, int type);

// Makes a YUV image of the raw one in the first slot, whatever algorithms the capture lists; leaves others as they are.
// Gives the algorithm's result, or -1 without one. The caller has a watchdog.
int developRaw(AlgoInterface& algos, PictralData& data);

}  // namespace android
using android::AlgoRun;
using android::developRaw;
using android::IspUser;
using android::RunWatchdog;
using android::setProcessType;
using android::StageWatchdog;
using android::steadyMs;
