#pragma once

#include <pictral/VYNRecords.h>

#include <atomic>
#include <cstdint>
#include <string>

namespace android {

// Scoped timer around expensive calls: logs what took at least the threshold, or keeps the time for the debug text when
// the threshold is -1. Mode 0 is the capture side, 1 the preview side.
class AutoTimeCalculater {
public:
    static std::atomic<int32_t> sDebugSwitch;  // 1 capture, 2 preview: whose times are kept
    static std::atomic<int32_t> sDebugMode;

    AutoTimeCalculater(const std::string& name, int thresholdMs, int mode);
    AutoTimeCalculater(const std::string& name, const AlgoPreviewProcessData* item, int thresholdMs, int mode);
    ~AutoTimeCalculater();
    AutoTimeCalculater(const AutoTimeCalculater&) = delete;
    AutoTimeCalculater& operator=(const AutoTimeCalculater&) = delete;

    void reset();
    int getTimeConsume();  // ms since the start
    int getAlgoProcTime();
    int getStartTime();  // monotonic ms, low 32 bits
    int getEndTime();    // now

    static void clear(int mode);
    // Into the luma plane of an 8-bit image; others stay as they are.
    static void printDebugInfoToYUV(void* buffer, int mode);                        // 0 capture times, 7 preview times
    static void printStringToYUV(void* buffer, const std::string& text, int mode);  // 1 to 5 turned, 6 upright

    // Built-in 8 x 16 font, turned a quarter, into an 8-bit plane whose row stride is width. Gives the position in the
    // text.
    struct Print {
        static const char* printDebugString(const char* text, uint8_t value, uint8_t* plane, int x, int y, int width,
                                            int height, int scale, int lineStep, int charStep, bool mirror);
        // One upright line from x, y.
        static void printLine(const std::string& line, uint8_t value, uint8_t* plane, int x, int y, int width,
                              int height, int scale, int charStep);
    };

    // The kept times of a mode, one line "name: t ms" each.
    static std::string timesText(int mode);

private:
    std::string mName;
    int mThresholdMs;
    int mMode;
    int32_t mStart = 0;
};

}  // namespace android
using android::AutoTimeCalculater;
