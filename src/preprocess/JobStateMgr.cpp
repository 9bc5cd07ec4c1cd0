/*
 * Keeps a table from job to state and decides which changes it admits. setJobState() finds the
 * former state, with NONE for a job that has no entry, checks the new one against kStates and then
 * stores or erases, all under one lock, so that two threads cannot both act on the same former
 * state. A refused request is logged and leaves the table as it was.
 */
#include "preprocess/JobStateMgr.h"

#include <pictral/VYNCoreLog.h>

#include <iterator>

namespace android::VYNPreProcessorCore {

namespace {

constexpr uint32_t bit(PreProcJobState state) { return 1u << static_cast<int>(state); }

using enum PreProcJobState;
// Indexed by the value of the enum, so the rows must keep its order. CACHE is 3, and its row sets
// bits 4, 5, 8 and 9: a request for WRITING (5) passes, one for READING (6) does not. The two
// request-only states are not stored, hence their empty rows.
constexpr struct {
    const char* name;
    uint32_t next;  // the states that may follow, as bits
} kStates[] = {
    {"NONE", bit(PENDING) | bit(CACHE) | bit(DONE_FILE)},
    {"PENDING", bit(PROCESSING) | bit(REMOVED)},
    {"PROCESSING", bit(CACHE)},
    {"CACHE", bit(CANCELLING) | bit(WRITING) | bit(DONE_FILE_GUARDED) | bit(REMOVED)},
    {"CANCELLING", bit(CANCELLING) | bit(REMOVED)},
    {"WRITING", bit(DONE_FILE) | bit(REMOVED)},
    {"READING", bit(CACHE) | bit(REMOVED)},
    {"DONE_FILE", bit(READING) | bit(REMOVED)},
    {"DONE_FILE_GUARDED", 0},
    {"REMOVED", 0},
};

bool isKnown(PreProcJobState state) {
    return static_cast<int>(state) >= 0 && static_cast<size_t>(state) < std::size(kStates);
}

}  // namespace

const char* JobStateMgr::nameOf(PreProcJobState state) {
    return isKnown(state) ? kStates[static_cast<int>(state)].name : "INVALID";
}

bool JobStateMgr::isValidStateTransition(PreProcJobState from, PreProcJobState to) {
    return isKnown(from) && isKnown(to) && (kStates[static_cast<int>(from)].next & bit(to)) != 0;
}

bool JobStateMgr::isAvailableState(PreProcJobState state) {
    return state != NONE && state != PENDING && state != CANCELLING && state != REMOVED;
}

PreProcJobState JobStateMgr::transformGuardState(PreProcJobState state) {
    return state == DONE_FILE_GUARDED ? DONE_FILE : state;
}

bool JobStateMgr::setJobState(int64_t jobId, PreProcJobState state) {
    const std::lock_guard lock(mMutex);
    const auto job = mStates.find(jobId);
    const PreProcJobState former = job == mStates.end() ? NONE : job->second;
    VYN_LOGI(PRE_PROC, "job[%ld] status E: old state %s -> newly %s", long{jobId}, nameOf(former), nameOf(state));
    if (!isValidStateTransition(former, state)) {
        VYN_LOGE(PRE_PROC, "job[%ld] status X: invalid ABORT!!!", long{jobId});
        return false;
    }
    // The iterator is a real entry here: REMOVED is missing from the row of NONE, so an unknown
    // job was already refused above.
    if (isFinalState(state))
        mStates.erase(job);
    else
        mStates[jobId] = transformGuardState(state);
    VYN_LOGI(PRE_PROC, "job[%ld] status X: old state %s -> newly %s", long{jobId}, nameOf(former), nameOf(state));
    return true;
}

PreProcJobState JobStateMgr::getJobState(int64_t jobId) const {
    const std::lock_guard lock(mMutex);
    const auto job = mStates.find(jobId);
    return job == mStates.end() ? NONE : job->second;
}

int64_t JobStateMgr::getProcessJobId() const {
    const std::lock_guard lock(mMutex);
    for (const auto& [jobId, state] : mStates)
        if (state == PROCESSING) return jobId;
    return 0;
}

size_t JobStateMgr::getJobCount() const {
    const std::lock_guard lock(mMutex);
    return mStates.size();
}

void JobStateMgr::clear() {
    const std::lock_guard lock(mMutex);
    VYN_LOGI(PRE_PROC, "clear");
    mStates.clear();
}

}  // namespace android::VYNPreProcessorCore
