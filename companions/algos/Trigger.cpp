/*
 * Measures captures and their units and writes the times to the log. The start of a capture is
 * kept in a map under its identity until its end, as the two may come on different threads; the
 * start of a unit is kept for each thread.
 */
#include "algos/Objects.h"

#include <pictral/VYNCoreLog.h>

#include <chrono>
#include <map>
#include <mutex>

namespace algos {

namespace {

using Clock = std::chrono::steady_clock;

// The steady clock isn't moved when the time of day is set. Parts of a millisecond are cut off:
// 1.9 ms gives 1.
long long msSince(Clock::time_point start) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

// Tells how long each capture and each of its steps took.
class Trigger : public VYNCaptureAlgoTriggerInterfaceBase {
public:
    void onCaptureStart(PictralData* record) override {
        const std::lock_guard lock(mMutex);
        // A second start with the same identity replaces the first.
        mStarts[record->identity] = Clock::now();
    }
    void onCaptureEnd(PictralData* record) override {
        const std::lock_guard lock(mMutex);
        // Takes the entry out of the map, so finished captures don't pile up. An end without a
        // start gives an empty node, and nothing is logged.
        const auto start = mStarts.extract(record->identity);
        if (start)
            VYN_LOGI(ALGO_PIPELINE, "capture %lld took %lld ms", static_cast<long long>(record->identity),
                     msSince(start.mapped()));
    }
    // A thread runs one unit at a time.
    void beforeUnit(android::pipeline::ProcPipeline*, int, PictralData*) override { sUnitStart = Clock::now(); }
    // Needs beforeUnit to have run on this same thread.
    void afterUnit(android::pipeline::ProcPipeline* pipeline, int unit, PictralData*) override {
        VYN_LOGI(ALGO_PIPELINE, "%s, unit %d took %lld ms", pipeline->pipelineName.c_str(), unit, msSince(sUnitStart));
    }
    void onDeferJobReady(int64_t, int64_t, int32_t, int32_t, const std::vector<AlgoType>&) override {}
    void onDeferJobRemoved(int64_t) override {}
    void onAllDeferJobsRemoved() override {}
    void setDeferJobGoverner(android::IVYNDeferJobGoverner*, VYNDataCallback) override {}
    void onCaptureRecord(android::AlgoCaptureProcessDataInfo*) override {}

private:
    // One for each thread, so units that run side by side don't overwrite each other's start, and
    // no lock is needed.
    static thread_local Clock::time_point sUnitStart;
    std::mutex mMutex;  // over mStarts
    std::map<int64_t, Clock::time_point> mStarts;
};
thread_local Clock::time_point Trigger::sUnitStart;

}  // namespace

VYNCaptureAlgoTriggerInterfaceBase& trigger() {
    static auto& trigger = *new Trigger;  // stays: a process may exit while captures run
    return trigger;
}

}  // namespace algos
