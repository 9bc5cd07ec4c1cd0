/*
 * Collects the timed events of captures until an overlay draws them, and beside them the delay
 * from the shutter to the first frame. Events gather under their sequence id through append; take
 * hands them over, drops the capture and remembers its id, so that late events can't open it
 * again. Delays go their own way through setHalTime and takeHalTime. One mutex covers both stores
 * and the remembered id, and both stores are bounded because some captures are never taken.
 */
#include "overlay/CaptureTimes.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

namespace android {
namespace {

constexpr size_t kCaptures = 32;

struct algoInfoVector {
    uint64_t capSequenceId;
    std::vector<DrawTextAlgoTime> algoTimes;
};

std::mutex g_mutex;  // over the rest
// In the order of each capture's first event, so the front is the one to drop when the store is
// full.
std::vector<algoInfoVector> sAlgoInfos;
std::map<uint64_t, HalTime> sHalTimeMap;
constexpr uint64_t kFirstLockId = 10;
uint64_t needLockId = kFirstLockId;

// Takes no lock itself: the caller must hold g_mutex, and the iterator is good only until the next
// insertion or removal.
auto find(uint64_t sequenceId) {
    return std::find_if(sAlgoInfos.begin(), sAlgoInfos.end(),
                        [sequenceId](const algoInfoVector& capture) { return capture.capSequenceId == sequenceId; });
}

}  // namespace

void CaptureTimes::forgetAll() {
    const std::lock_guard lock(g_mutex);
    sAlgoInfos.clear();
    sHalTimeMap.clear();
    needLockId = kFirstLockId;
}

void CaptureTimes::setHalTime(uint64_t sequenceId, HalTime time) {
    const std::lock_guard lock(g_mutex);
    sHalTimeMap.emplace(sequenceId, time);
    // The map is sorted by id, so the lowest id goes, which is not necessarily the one set first.
    if (sHalTimeMap.size() > kCaptures) sHalTimeMap.erase(sHalTimeMap.begin());
}

std::optional<HalTime> CaptureTimes::takeHalTime(uint64_t sequenceId) {
    const std::lock_guard lock(g_mutex);
    const auto found = sHalTimeMap.find(sequenceId);
    if (found == sHalTimeMap.end()) return std::nullopt;
    const HalTime time = found->second;
    // Logged before the removal, so the size still counts this entry.
    VYN_LOGD(LOGIC, "mapSize: %zu, sequenceId: %llu, rawTime: %d, yuvTime: %d, halTime: %d", sHalTimeMap.size(),
             static_cast<unsigned long long>(sequenceId), time.rawTime, time.yuvTime,
             time.rawTime != 0 ? time.rawTime : time.yuvTime);
    sHalTimeMap.erase(found);
    return time;
}

// The first frame stands in front: all times count from its start.
void CaptureTimes::append(uint64_t sequenceId, DrawTextAlgoTime event) {
    const std::lock_guard lock(g_mutex);
    // Without this check a late event would find no capture, open a new one and perhaps push out
    // one that is still under way.
    if (sequenceId == needLockId) {
        VYN_LOGD(LOGIC, "needLockId:%llu, key: %s, sAlgoInfos size: %zu", static_cast<unsigned long long>(needLockId),
                 event.algoname.c_str(), sAlgoInfos.size());
        return;
    }
    VYN_LOGD(LOGIC, "key: %s, sAlgoInfos size: %zu, threadId: %d, algoTime: %d, capSequenceId: %llu",
             event.algoname.c_str(), sAlgoInfos.size(), event.threadId, event.algoTime,
             static_cast<unsigned long long>(sequenceId));
    auto capture = find(sequenceId);
    if (capture == sAlgoInfos.end()) {
        if (sAlgoInfos.size() >= kCaptures) sAlgoInfos.erase(sAlgoInfos.begin());
        // The insertion may move the whole vector, so the iterator is taken anew from its result.
        capture = sAlgoInfos.insert(sAlgoInfos.end(), {sequenceId, {}});
    }
    std::vector<DrawTextAlgoTime>& events = capture->algoTimes;
    // Must be found out before the event is moved into the list, which may leave its name empty.
    const bool isFirst = event.algoname.find("frame0") != std::string::npos;
    events.insert(isFirst ? events.begin() : events.end(), std::move(event));
}

bool CaptureTimes::has(uint64_t sequenceId) {
    const std::lock_guard lock(g_mutex);
    return find(sequenceId) != sAlgoInfos.end();
}

std::vector<DrawTextAlgoTime> CaptureTimes::take(uint64_t sequenceId) {
    const std::lock_guard lock(g_mutex);
    const auto capture = find(sequenceId);
    if (capture == sAlgoInfos.end()) return {};
    // Set only when the capture was found; a request for an unknown id leaves the lock where it
    // was.
    needLockId = sequenceId;
    // Moved out before the removal, which shifts the later captures into this place.
    std::vector<DrawTextAlgoTime> events = std::move(capture->algoTimes);
    sAlgoInfos.erase(capture);
    VYN_LOGD(LOGIC, "sAlgoInfos size: %zu, needLockId: %llu", sAlgoInfos.size(),
             static_cast<unsigned long long>(needLockId));
    return events;
}

}  // namespace android
