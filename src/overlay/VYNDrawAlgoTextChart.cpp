// What ran when and on which thread, as a list and as a chart in the picture of a parallel capture.

#include "overlay/VYNDrawAlgoText.h"

#include "overlay/CaptureTimes.h"
#include "overlay/TextLayout.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <ctime>

namespace android {
namespace {

// A row starts at 72 columns and may grow to 1000, since times rounded down to whole ms per column
// can need more than 60: a total of 119 ms at 1 ms each takes 119.
constexpr size_t kThreads = 5, kRowLength = 72, kMostColumns = 1000;
constexpr int kColumns = 60, kFirstColumn = 6, kEventsPerLine = 3;

struct ThreadEvents {
    uint32_t threadId;
    std::vector<DrawTextAlgoTime> events;
};

// Threads stand in the order of their first event, so the first one is the thread of the first
// event noted; the chart relies on that.
std::vector<ThreadEvents> byThread(const std::vector<DrawTextAlgoTime>& events) {
    std::vector<ThreadEvents> threads;
    for (const DrawTextAlgoTime& event : events) {
        auto thread = std::find_if(threads.begin(), threads.end(),
                                   [&](const ThreadEvents& known) { return known.threadId == event.threadId; });
        if (thread == threads.end()) {
            // Events of a sixth thread are dropped, those of known threads are still added.
            if (threads.size() == kThreads) continue;
            thread = threads.insert(threads.end(), {event.threadId, {}});
        }
        VYN_LOGD(LOGIC, "j: %zu, algoname: %s, threadId: %u, algoTime: %d, startTime: %d, endTime: %d",
                 thread->events.size(), event.algoname.c_str(), event.threadId, event.algoTime, event.startTime,
                 event.endTime);
        thread->events.push_back(event);
    }
    return threads;
}

std::string dateOf(uint64_t ms) {
    const auto seconds = static_cast<time_t>(ms / 1000);
    tm date{};
    // A time that can't be converted shows as 0-0 0:0:0.0; the month is -1 because 1 is added
    // below.
    if (!localtime_r(&seconds, &date)) date = {}, date.tm_mon = -1, ms = 0;
    const auto text = [](int number) { return std::to_string(number); };
    return text(date.tm_mon + 1) + "-" + text(date.tm_mday) + " " + text(date.tm_hour) + ":" + text(date.tm_min) + ":" +
           text(date.tm_sec) + "." + std::to_string(ms % 1000);
}

int halTimeOf(PictralData& data) {
    int time = 0;
    if (const auto known = CaptureTimes::takeHalTime(data.captureSequenceId))
        time = std::max(known->rawTime, known->yuvTime);
    // For job type 1 the times come from the parameters and replace the noted ones, even with 0.
    if (data.param("capture_job_type", -1) != 1) return time;
    const int raw = data.param("rawTime_for_defer_job", 0), yuv = data.param("yuvTime_for_defer_job", 0);
    time = std::max(raw, yuv);
    VYN_LOGD(LOGIC, "defer job: rawTime: %d, yuvTime: %d, halTime: %d", raw, yuv, time);
    return time;
}

std::vector<std::string> headerOf(PictralData& data, int total) {
    std::vector<std::string> lines{"AigcFlag: " + std::to_string(data.param("aigc_flag", -1))};
    if (data.param("ultra_hdr_enable", false))
        lines.push_back("AitmFlag: " + std::to_string(data.param("sunsetStatus", 0)));
    lines.push_back("HALTime: " + std::to_string(halTimeOf(data)));
    lines.push_back("TotalTime: " + std::to_string(total));
    lines.push_back("ShutterTimeStamp: " + dateOf(data.param<uint64_t>("shutter_button_click_time", 0)));
    return lines;
}

void listEvents(const ThreadEvents& thread, int base, std::vector<std::string>& lines) {
    lines.push_back("  " + std::to_string(thread.threadId) + ":");
    for (size_t j = 0; j < thread.events.size(); ++j) {
        const DrawTextAlgoTime& event = thread.events[j];
        if (j % kEventsPerLine == 0) lines.emplace_back(4, ' ');
        const bool isHighlighted = VYNDrawAlgoText::isHighLightAlgo(event.algoname);
        // The number is the one putSpan writes in the chart. With a base of 1000, 25 ms from 1010
        // on read "0*name:25ms[10,35]".
        std::string text = std::to_string(j) + "*" + event.algoname + ":" + std::to_string(event.algoTime) + "ms[" +
                           std::to_string(event.startTime - base) + "," + std::to_string(event.endTime - base) + "]";
        // VYNDrawTextImpl takes these marks for a change of back colour and doesn't draw them.
        if (isHighlighted) text = "HL*SS" + text + "HL*SE";
        lines.back() += text + (j + 1 < thread.events.size() ? "," : "");
    }
}

// One thread's row of the chart.
class ChartRow {
public:
    void put(int column, const std::string& mark) {
        const size_t end = column + mark.size();
        // A mark that doesn't fit is dropped as a whole. A negative column wraps in end and so
        // needs its own test; the upper limit bounds the row's growth.
        if (column < 0 || end > kMostColumns) return;
        if (end > mText.size()) mText.resize(end, ' ');
        mText.replace(column, mark.size(), mark);
    }
    // As long as it took, with its number at the end where there is room.
    void putSpan(int column, int length, size_t number) {
        const std::string digits = std::to_string(number);
        if (length >= 3) {
            put(column, "[");
            // At column 10 with length 5, event 7 gives "[" at 10 and "7]" at 13 and 14. With
            // length 3, event 12 starts at column 10 itself and covers the bracket.
            put(column + length - 1 - static_cast<int>(digits.size()), digits + "]");
            next = column + length;
        } else if (length == 2) {
            put(column, "[" + digits);
            next = column + 1 + static_cast<int>(digits.size());
        } else {
            put(column, length == 1 ? digits : "|");
            next = column + (length == 1 ? static_cast<int>(digits.size()) : 1);
        }
    }
    const std::string& text() const { return mText; }

    int next = 0;  // behind the last mark

private:
    std::string mText = std::string(kRowLength, ' ');
};

// With hasFrames there is one bracket in front and then a bar at the end of an event; other
// threads get spans from putSpan.
std::string chartOf(const ThreadEvents& thread, bool hasFrames, int base, int msPerColumn) {
    ChartRow row;
    for (size_t j = 0; j < thread.events.size(); ++j) {
        const DrawTextAlgoTime& event = thread.events[j];
        int column = 0, length = 0;
        // A total below 60 ms makes this 0; the events then land in column 0 instead of dividing
        // by zero.
        if (msPerColumn == 0) {
            VYN_LOGI(LOGIC, "the chartRatio is 0");
        } else if (const int offset = (event.startTime - base) / msPerColumn; offset < 0) {
            VYN_LOGI(LOGIC, "algo: %s, time: %d, frame0 time: %d, algo time small than frame0 time, skip draw!",
                     event.algoname.c_str(), event.startTime, base);
            continue;
        } else {
            column = offset + kFirstColumn;
            // At 20 ms per column, 100 ms that begin 200 ms after the base give column 16 and
            // length 5, so a frame's bar is at 21.
            length = event.algoTime / msPerColumn;
        }
        if (j == 0) row.put(column, "[");
        if (!hasFrames) {
            row.putSpan(column, length, j);
            continue;
        }
        row.put(column + length, "|");
        row.next = column + length + 1;
    }
    row.put(row.next, "E");
    return row.text();
}

}  // namespace

void VYNDrawAlgoText::drawCaptureAlogInfosV2(PictralData* data, const void* metadata) {
    if (data->param("key_all_algos_proc_time", 0) == 0 || !CaptureTimes::has(data->captureSequenceId)) return;
    const drawTextInfo layout(*data, metadata);
    const std::vector<DrawTextAlgoTime> events = CaptureTimes::take(data->captureSequenceId);
    if (events.empty()) return;
    // The base is the start of the first event noted, which needn't be the earliest; chartOf skips
    // events that lie a column or more before it.
    const int base = events.front().startTime, total = data->param("key_all_algos_proc_time", 1000);
    const std::vector<ThreadEvents> threads = byThread(events);
    std::vector<std::string> lines = headerOf(*data, total);
    for (const ThreadEvents& thread : threads) listEvents(thread, base, lines);
    for (const ThreadEvents& thread : threads) {
        lines.push_back(std::to_string(thread.threadId) + ":");
        // Compares addresses, so thread has to be a reference into threads. 1200 ms in total give
        // 20 ms per column.
        lines.push_back(chartOf(thread, &thread == &threads.front(), base, total / kColumns));
    }
    drawLines(*data, lines, layout);
}

}  // namespace android
