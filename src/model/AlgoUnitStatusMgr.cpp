/*
 * Keeps the process-wide list of initialised algorithms together with the functions that release
 * them. Captures register an algorithm after its initialisation, ask later whether it is still
 * there, and a release pass calls the functions and drops the finished records. New records go to
 * the front, so a pass releases in reverse order of registration. The methods that touch the list
 * or the flags take mMutex themselves, so Locked in a name does not mean that the caller holds it.
 * The two allow flags are only stored and handed out here; the release pass does not consult them.
 */
#include <pictral/AlgoUnitStatusMgr.h>

#include "base/VYNTimer.h"
#include "model/Names.h"

#include <pictral/VYNCaptureModeManager.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <utility>

namespace android {

namespace {

// They are initialised anew by every capture.
bool isNeverKept(SubAlgoType type) {
    return type == SUB_ALGO_STEP_SP_COMMON || type == SUB_ALGO_STEP_SP_DEEPTH || type == SUB_ALGO_STEP_SP_SEGMENT ||
           type == SUB_ALGO_STEP_SP_MATTING;
}

}  // namespace

AlgoUnitStatusMgr* AlgoUnitStatusMgr::getInstance() {
    static auto* const manager = new AlgoUnitStatusMgr;  // stays: a process may exit while captures run
    return manager;
}

void AlgoUnitStatusMgr::setAllowUninitLocked(bool allow) {
    const std::lock_guard lock(mMutex);
    mAllowUninit = allow;
    VYN_LOGI(LOGIC, "set allow: %d", allow);
}

bool AlgoUnitStatusMgr::getAllowUninitLocked() {
    const std::lock_guard lock(mMutex);
    VYN_LOGI(LOGIC, "get allow: %d", mAllowUninit);
    return mAllowUninit;
}

void AlgoUnitStatusMgr::setAllowRefUninitLocked(bool allow) {
    const std::lock_guard lock(mMutex);
    mAllowRefUninit = allow;
    VYN_LOGI(LOGIC, "set allow: %d", allow);
}

bool AlgoUnitStatusMgr::getAllowRefUninitLocked() {
    const std::lock_guard lock(mMutex);
    VYN_LOGI(LOGIC, "get allow: %d", mAllowRefUninit);
    return mAllowRefUninit;
}

// No two records share a function, so that none is called twice. The sub-algorithms of one main algorithm have its
// context function in common: it stays with the first of them, which is released last.
int AlgoUnitStatusMgr::addInitStatusLocked(AlgoType main, SubAlgoType sub, UninitFunc uninit, UninitFunc ctxUninit,
                                           bool inSerialMode) {
    const std::string name = subAlgoType2String(sub);
    const std::lock_guard lock(mMutex);
    // A null function matches nothing; otherwise all records that lack a function would seem to
    // share one. The iterators found here stay valid because the list does not change before the
    // insert at the end.
    const auto find = [this](UninitFunc OneAlgo::*member, UninitFunc function) {
        return std::find_if(mAlgoList.begin(), mAlgoList.end(),
                            [&](const OneAlgo& algo) { return function && algo.*member == function; });
    };
    const auto sameUninit = find(&OneAlgo::uninitFunc, uninit);
    const auto sameContext = find(&OneAlgo::ctxUninitFunc, ctxUninit);

    if (!uninit && !ctxUninit) {
        VYN_LOGE(LOGIC, "%s has no uninit function", name.c_str());
        return -1;
    }
    // The release function is already listed. Alone it is a plain duplicate; with a context
    // function it completes the existing record, unless some record holds that context function
    // already.
    if (sameUninit != mAlgoList.end()) {
        if (!ctxUninit) {
            VYN_LOGE(LOGIC, "%s has been exist", name.c_str());
            return -1;
        }
        if (sameContext == mAlgoList.end()) sameUninit->ctxUninitFunc = ctxUninit;
        // One serial user is enough to mark the record, and a later registration without serial
        // mode does not clear the mark.
        sameUninit->usedBySerialMode |= inSerialMode;
        VYN_LOGI(LOGIC, "%s has been exist, update ctxUninitFunc", name.c_str());
        return 0;
    }
    if (sameContext != mAlgoList.end()) {
        if (!uninit) {
            VYN_LOGE(LOGIC, "%s has been exist", name.c_str());
            return -1;
        }
        // The record was made for the context function alone and now gets its release function. It
        // keeps the main and sub types of its first caller, so removeInitStatusLocked finds it
        // only under that sub type.
        if (!sameContext->uninitFunc) {
            sameContext->uninitFunc = uninit;
            sameContext->usedBySerialMode |= inSerialMode;
            VYN_LOGI(LOGIC, "%s has been exist, update uninitFunc", name.c_str());
            return 0;
        }
        // The context function already has an owner, so the new record goes without. After (u1, c)
        // and then (u2, c) the list holds (u2, null), (u1, c), and a pass calls u2, u1, c.
        ctxUninit = nullptr;
    }
    // This type gets no record of its own, but the branches above may still have merged its
    // functions into an existing one.
    if (sub == SUB_ALGO_STEP_HDRUNION) return -1;

    VYN_LOGI(LOGIC, "mainAlgo: %d, algoIdx: %d, algoIdxName: %s, uninitFunc: %p, ctxUninitFunc: %p, inSerialMode: %d",
             main, sub, name.c_str(), reinterpret_cast<void*>(uninit), reinterpret_cast<void*>(ctxUninit),
             inSerialMode);
    mAlgoList.insert(mAlgoList.begin(), {main, sub, uninit, ctxUninit, inSerialMode});
    return 0;
}

// Only forgets the newest record of this type. Neither of its functions is called, and a context
// function that it holds leaves the list with it.
int AlgoUnitStatusMgr::removeInitStatusLocked(SubAlgoType sub) {
    const std::lock_guard lock(mMutex);
    const auto found =
        std::find_if(mAlgoList.begin(), mAlgoList.end(), [sub](const OneAlgo& algo) { return algo.algoIdx == sub; });
    if (found == mAlgoList.end()) return -1;
    mAlgoList.erase(found);
    return 0;
}

bool AlgoUnitStatusMgr::isInitedLocked(SubAlgoType sub, UninitFunc uninit, PictralData*) {
    const std::lock_guard lock(mMutex);
    // A record that waits for its context release has a null uninitFunc, so a null argument would
    // match it.
    if (!uninit) return false;
    VYN_LOGD(LOGIC, "funcPtr %p", reinterpret_cast<void*>(uninit));
    for (const OneAlgo& algo : mAlgoList) {
        VYN_LOGD(LOGIC, "algo.uninitFunc %p", reinterpret_cast<void*>(algo.uninitFunc));
        // The function alone identifies the algorithm; the sub type only decides whether a match
        // counts, which it does not for the types of isNeverKept.
        if (algo.uninitFunc == uninit) return !isNeverKept(sub);
    }
    return false;
}

bool AlgoUnitStatusMgr::isMainAlgoInitedLocked(AlgoType main) {
    const std::lock_guard lock(mMutex);
    // A record left with just its context function does not count as initialised.
    return std::any_of(mAlgoList.begin(), mAlgoList.end(),
                       [main](const OneAlgo& algo) { return algo.mainAlgoIdx == main && algo.uninitFunc; });
}

bool AlgoUnitStatusMgr::setMainAlgoUsedBySerialModeLocked(AlgoType main, bool used) {
    const std::lock_guard lock(mMutex);
    // The search ends at the first match, which is the newest record of that main algorithm. False
    // means that there is none.
    for (OneAlgo& algo : mAlgoList) {
        if (algo.mainAlgoIdx != main) continue;
        algo.usedBySerialMode = used;
        VYN_LOGI(LOGIC, "algo.mainAlgoIdx %d, useBySerialMode %d", main, used);
        return true;
    }
    return false;
}

// With the counts of serial users the context functions wait for a pass without them.
void AlgoUnitStatusMgr::executeAllAlgoUninitLocked(void* data, const uint32_t* serialUsers) {
    auto* const record = static_cast<PictralData*>(data);
    // Held while the release functions run, so other threads that register or ask wait until the
    // whole pass is over.
    const std::lock_guard lock(mMutex);
    VYN_TRACE("executeAllAlgoUninitLocked");
    const VYNTimer watchdog(VYN_TIMER_UNINIT, VYNCaptureModeManager::thirdPartyAlgoTimerFunc);
    VYN_LOGI(LOGIC, "do all algo uninit begin");

    // Releases what it may of one record and returns true when the record can be erased. A false
    // keeps it for a later pass.
    const auto isFinished = [&](OneAlgo& algo) {
        const std::string name = subAlgoType2String(algo.algoIdx);
        VYN_LOGI(LOGIC, "algo: %s, usedBySerialMode: %d", name.c_str(), algo.usedBySerialMode);
        const bool isCounted = algo.mainAlgoIdx < kAlgoTableSize;
        // Without counts, each serial record within the table is left alone; with counts, only
        // those whose main algorithm still has users. The table size check guards the index into
        // serialUsers.
        if (algo.usedBySerialMode && isCounted && (!serialUsers || serialUsers[algo.mainAlgoIdx] != 0)) return false;

        // Cleared before the call, because a record that stays for its context function would
        // otherwise have the same function called again in the next pass.
        const UninitFunc uninit = std::exchange(algo.uninitFunc, nullptr);
        if (uninit) {
            VYN_LOGI(LOGIC, "do uninit algoIdx: %d, algoIdxName: %s, usedBySerialMode: %d", algo.algoIdx, name.c_str(),
                     algo.usedBySerialMode);
            uninit(record);
        } else {
            VYN_LOGI(LOGIC, "uninit method is null for algoIdx: %d, algoIdxName:%s, usedBySerialMode: %d", algo.algoIdx,
                     name.c_str(), algo.usedBySerialMode);
        }
        if (!algo.ctxUninitFunc) return uninit != nullptr;
        // Take a record with both functions that is not in serial use: a pass with counts calls
        // uninit and keeps the record, and the next pass without counts calls the context function
        // and erases it.
        if (serialUsers || algo.usedBySerialMode) return false;
        algo.ctxUninitFunc(record);
        return true;
    };
    for (auto algo = mAlgoList.begin(); algo != mAlgoList.end();)
        algo = isFinished(*algo) ? mAlgoList.erase(algo) : algo + 1;
    VYN_LOGI(LOGIC, "do all algo uninit end");
}

}  // namespace android
