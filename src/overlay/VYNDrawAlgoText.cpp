// The table of a capture's times in its picture, and what is noted for it meanwhile.

#include "overlay/VYNDrawAlgoText.h"

#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "model/PixelFormats.h"
#include "overlay/CaptureTimes.h"
#include "overlay/TextLayout.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <utility>

namespace android {
namespace {

// The summary is known by its place, not by its keys, so this must equal the number of rows that
// getCapAlgoText puts in front.
constexpr size_t kSummaryRows = 3;
constexpr char kAlgoPrefix[] = "vyn_algo_", kPrePrefix[] = "pre_vyn_algo_";
// "vyn_algo_" is 9 long too, which is why labelOf can cut table rows with this length.
constexpr size_t kTimerPrefix = 9, kPreTimerPrefix = 13;  // "cb_timer_", "cb_timer_pre_"

// Of a night capture in two stages: what the first one has taken. Only used while a capture is post-processed.
int sPartTotal = 0, sRawHalTime = 0, sYuvHalTime = 0;

bool has(const std::string& text, const char* part) { return text.find(part) != std::string::npos; }
// The check matters because substr throws when it starts beyond the end.
std::string behind(const std::string& text, size_t length) {
    return text.size() > length ? text.substr(length) : std::string();
}

struct TimeTable {
    KV rows;
    int total = 0;
    bool isComplete = false;  // another stage follows otherwise
};

// Gives the HAL time that is shown.
int takeHalTime(uint64_t sequenceId, int counter) {
    const std::optional<HalTime> time = CaptureTimes::takeHalTime(sequenceId);
    if (!time) return 0;
    // sPartTotal is still 0 in the first stage, so the raw time is kept then; the second stage
    // keeps the YUV time.
    if (counter >= 1) (sPartTotal < 1 ? sRawHalTime : sYuvHalTime) = sPartTotal < 1 ? time->rawTime : time->yuvTime;
    return time->rawTime != 0 ? time->rawTime : time->yuvTime;
}

// True when it ends the first stage: then all pairs belong to this one.
bool addRow(const params_key_value_t& pair, TimeTable& table) {
    const int ms = parseNumber(pair.value, 0);
    // Waiting gets no row. 9 ms still count in the total, 10 ms don't.
    if (has(pair.key, "cb_timer_proc_queue_wait")) {
        constexpr int kShortWait = 10;  // a longer one is part of the times of others
        if (ms < kShortWait) table.total += ms;
        return false;
    }
    table.total += ms;
    const bool isIpe = has(pair.key, "ipeNR");
    // Tested before ipeNR, so a key with both gets a pre row and still ends the stage.
    // "cb_timer_pre_X" becomes "pre_vyn_algo_X".
    if (has(pair.key, "_pre_"))
        table.rows.push_back({kPrePrefix + behind(pair.key, kPreTimerPrefix), pair.value});
    else if (isIpe)
        table.rows.push_back({"ipeNR", pair.value});
    else
        table.rows.push_back({kAlgoPrefix + behind(pair.key, kTimerPrefix), pair.value});
    return isIpe;
}

// A counter of 0 means a capture in one stage. From 1 up it is the number of timings in the first
// stage: the first call adds those up and returns an incomplete table, the second starts behind
// them. It is 0 once the table is complete, and the caller sees that.
TimeTable getCapAlgoText(PictralData& data, const KV& times, int& counter) {
    TimeTable table;
    // Has to come before sPartTotal changes, since takeHalTime tells the stages apart by it.
    const int halTime = takeHalTime(data.captureSequenceId, counter);
    const size_t all = times.size();
    size_t begin = 0, end = all;
    if (counter < 0 && times.empty()) {
        sPartTotal = 0;
        return table;
    }
    if (counter >= 1 && sPartTotal == 0) {
        end = std::min<size_t>(counter, all);
    } else if (counter >= 1) {
        const size_t last = counter - 1;
        // What is left of the second HAL time once the first stage is taken off. With 300 ms raw,
        // 500 ms of algorithms and 900 ms YUV it is 100, and the total starts at 600.
        const int r2y = sYuvHalTime - (sPartTotal + sRawHalTime);
        table.rows = {{kAlgoPrefix + (last < all ? behind(times[last].key, kTimerPrefix) : ""),
                       std::to_string(sPartTotal)},
                      {"r2y", std::to_string(r2y)}};
        table.total = sPartTotal + r2y;
        begin = std::min<size_t>(counter, all);
        counter = 0;
    }
    for (size_t i = begin; i < end; ++i) {
        // After ipeNR the rest is read as well: with 5 timings, a counter of 2 and ipeNR at index
        // 1, end moves from 2 to 5 and the table is complete.
        if (!addRow(times[i], table)) continue;
        counter = 0;
        end = all;
    }
    if (counter != 0) {
        sPartTotal = table.total;
        return table;
    }
    const KV summary{{"HAL Time", std::to_string(halTime)},
                     {"Total Time", std::to_string(table.total)},
                     {"Aigc Flag", std::to_string(data.param("aigc_flag", -1))}};
    table.rows.insert(table.rows.begin(), summary.begin(), summary.end());
    // Cleared for the next capture; a total left here would make its first stage look like a
    // second.
    sRawHalTime = sYuvHalTime = sPartTotal = 0;
    table.isComplete = true;
    return table;
}

std::string labelOf(const std::string& key, size_t row) {
    if (row < kSummaryRows) return "  " + key + ": ";
    if (has(key, kPrePrefix)) {
        // Takes off "pre_" alone, so that the name is looked up with its "vyn_algo_".
        const std::string code = VYNDrawAlgoText::capAlgoToShortString(behind(key, 4));
        return "    Pre_" + code + ": ";
    }
    if (has(key, "ipeNR")) return "    ipeNR: ";
    if (has(key, "r2y")) return "    " + key + ": ";
    return "    " + behind(key, kTimerPrefix) + ": ";
}

// All texts as long as the longest but the first, and one more.
void alignTexts(std::vector<std::string>& texts) {
    size_t length = 0;
    for (size_t i = 1; i < texts.size(); ++i) length = std::max(length, texts[i].size());
    // resize also shortens: lengths of 12, 5 and 8 all become 9.
    for (std::string& text : texts) text.resize(length + 1, ' ');
}

std::vector<std::string> drawCapDealText(const KV& rows, const drawTextInfo& layout) {
    std::vector<std::string> labels, lines;
    for (size_t i = 0; i < rows.size(); ++i) labels.push_back(labelOf(rows[i].key, i));
    const bool isAligned = !layout.disableAlign;
    if (isAligned) {
        alignTexts(labels);
        lines.emplace_back();
    }
    for (size_t i = 0; i < rows.size(); ++i) {
        lines.push_back(labels[i] + rows[i].value + "ms ");
        if (i == 0 || !isAligned) lines.emplace_back();
    }
    if (isAligned && layout.backgroupColor != 0) {  // a rectangle
        lines.emplace_back();
        // The first line is the blank one from above, so leaving it out of the measure cuts
        // nothing.
        alignTexts(lines);
    }
    return lines;
}

}  // namespace

bool VYNDrawAlgoText::getCapAlgoVisualFlag(PictralData* data) {
    return data && data->param<uint64_t>("shutter_button_click_time", 0) != 0;
}

void VYNDrawAlgoText::setHALTime(PictralData* data, uint32_t format, unsigned long long sequenceId) {
    HalTime time;
    if (const auto shutter = data->param<uint64_t>("shutter_button_click_time", 0); shutter != 0) {
        const auto now = static_cast<uint64_t>(getPresentTime());
        VYN_LOGD(LOGIC, "currentTime: %llu, shutterTime: %llu", static_cast<unsigned long long>(now),
                 static_cast<unsigned long long>(shutter));
        (format == kRaw16 ? time.rawTime : time.yuvTime) = static_cast<int32_t>(now - shutter);
    }
    CaptureTimes::setHalTime(sequenceId, time);
    VYN_LOGD(LOGIC, "sequenceId: %llu, sRawTime: %d, sYuvTime: %d", sequenceId, time.rawTime, time.yuvTime);
}

void VYNDrawAlgoText::appendTimeInfo(std::string name, unsigned tid, int start, int end,
                                     unsigned long long sequenceId) {
    // Unsigned subtraction stays right when the clock passes the largest int between the two: from
    // 2147483640 to -2147483640 it gives 16, where a signed one would overflow.
    const auto cost = static_cast<int32_t>(static_cast<uint32_t>(end) - static_cast<uint32_t>(start));
    CaptureTimes::append(sequenceId, {std::move(name), tid, cost, start, end});
}

void VYNDrawAlgoText::drawCaptureAlogInfos(PictralData* data, const void* metadata,
                                           std::vector<params_key_value_t>& timings, int& nightSplit) {
    const TimeTable table = getCapAlgoText(*data, timings, nightSplit);
    if (!table.isComplete) return;
    const drawTextInfo layout(*data, metadata);
    drawLines(*data, drawCapDealText(table.rows, layout), layout);
}

}  // namespace android
