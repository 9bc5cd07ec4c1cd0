#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace android {

// One event of a capture; times in ms of the monotonic clock.
struct DrawTextAlgoTime {
    std::string algoname;  // "frame0", or the short name of a step
    uint32_t threadId = 0;
    int32_t algoTime = 0, startTime = 0, endTime = 0;
};

// From the shutter to the first frame that the library got, ms. One of both is 0.
struct HalTime {
    int32_t rawTime = 0, yuvTime = 0;
};

// What the overlays show of captures that are under way, by sequence id. Of captures that are never drawn the newest are
// kept. Any thread; nothing else is locked meanwhile.
class CaptureTimes {
public:
    static void forgetAll();  // a new capture manager counts from 0 again

    static void setHalTime(uint64_t sequenceId, HalTime time);  // the first one counts
    static std::optional<HalTime> takeHalTime(uint64_t sequenceId);

    static void append(uint64_t sequenceId, DrawTextAlgoTime event);  // nothing for the capture that was drawn last
    static bool has(uint64_t sequenceId);
    // For drawing: what is told of this capture from now on comes too late.
    static std::vector<DrawTextAlgoTime> take(uint64_t sequenceId);
};

}  // namespace android
using android::CaptureTimes;
using android::DrawTextAlgoTime;
using android::HalTime;
