/*
 * Measures how many frames per second enter and leave the library and writes the rates to the log
 * and onto the output picture. Each call of sendInfoToCountFPS adds a frame to the list of its
 * direction, then looks for a late frame, samples the time spent inside, counts by time or by
 * number and reports. The two directions have separate lists and rates; the time sample joins
 * them, taken on the way in and looked up on the way out. Counting trims the lists, so whatever
 * needs the older frames has to run before it.
 */
#include <pictral/VYNFramerate.h>

#include "base/AutoTimeCalculater.h"
#include "base/VYNProperties.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <numeric>

namespace android {
namespace {

constexpr size_t kResultsPerLine = 5;

// On the low 32 bits: right for times less than 24 days apart.
int32_t between(const FrameInfo& earlier, const FrameInfo& later) {
    // Unsigned subtraction survives a wrap of the low bits: from 0xFFFFFFF0 to 0x00000010 it gives
    // 32.
    return static_cast<int32_t>(static_cast<uint32_t>(later.timestamp) - static_cast<uint32_t>(earlier.timestamp));
}

// count must not exceed the size of the list; both callers see to that.
void keepNewest(std::vector<FrameInfo>& frames, size_t count) { frames.erase(frames.begin(), frames.end() - count); }

}  // namespace

VYNFramerate::VYNFramerate(int mode)
    : mRandom(static_cast<unsigned>(time(nullptr))),
      mShowLog(vynGetDebugPropInt("vendor.vyn.framerate.showlog") != 0),
      mCountTimeCost(vynGetDebugPropInt("vendor.vyn.framerate.counttimecost") != 0),
      m_freControl(std::max(vynGetDebugPropInt("vendor.vyn.framerate.frecontrol", 1), 1)) {
    VYN_LOGD(ALGO_FRAMERATE, "framerate.showlog value is %d", mShowLog);
    VYN_LOGD(ALGO_FRAMERATE, "framerate.frecontrol value is %d", m_freControl);
    VYN_LOGD(ALGO_FRAMERATE, "framerate.counttimecost value is %d", mCountTimeCost);
    VYN_LOGD(ALGO_FRAMERATE, "propertyget is %d", mode);
    // Modes 1 to 3 count by time and 4 to 6 by number, with windows of 5, 10 and 15 each. Mode 5
    // gives (4 % 3 + 1) * 5, which is 10. Any other mode leaves the counter off.
    mEnabled = mode >= 1 && mode <= 6;
    if (!mEnabled) {
        VYN_LOGD(ALGO_FRAMERATE, "close fps count");
        return;
    }
    mCountType = mode <= 3 ? BY_TIME : BY_NUMBER;
    mWindow = ((mode - 1) % 3 + 1) * 5;
    VYN_LOGD(ALGO_FRAMERATE, "open fps count");
}

void VYNFramerate::sendInfoToCountFPS(int direction, FrameInfo frame, long long frameDuration, int width, int height) {
    if (!mEnabled) {
        VYN_LOGD(ALGO_FRAMERATE, "not enter count fps function");
        return;
    }
    VYN_LOGD(ALGO_FRAMERATE, "enter count fps function");
    mFrameDuration = frameDuration;
    mWidth = width;
    mHeight = height;
    // The time window is a multiple of the frame duration, so without one only counting by number
    // works. Nothing here switches back when a later frame does have a duration.
    if (frameDuration == 0) mCountType = BY_NUMBER;
    if (direction == APP2VYN || direction == VYN2APP) mSides[direction].frames.push_back(frame);
    if (direction == VYN2APP) mPlane = frame.plane;
    judgeForNextStep(direction);
}

void VYNFramerate::judgeForNextStep(int direction) {
    // Any direction other than APP2VYN is looked up on the outgoing side, though only the two
    // known ones store frames or results.
    Side& side = mSides[direction != APP2VYN];
    if (side.frames.empty()) {
        VYN_LOGE(ALGO_FRAMERATE, "framedata size is 0");
        return;
    }
    logLateFrame(direction, side.frames);
    // The random index is below mWindow, so asking for more frames than that keeps it inside the
    // list. It must come before the counting, which may shorten the list.
    if (mCountTimeCost && side.frames.size() > static_cast<size_t>(mWindow))
        countTimeCostPerSpFrame(side.frames, direction, static_cast<int>(mRandom() % mWindow));
    if (mCountType == BY_TIME)
        countByTime(direction, side);
    else
        countByNumber(direction, side);
    report(direction, side);
}

void VYNFramerate::logLateFrame(int direction, const std::vector<FrameInfo>& frames) const {
    if (frames.size() < 2 || mFrameDuration == 0) return;
    const FrameInfo &last = frames.back(), &before = frames[frames.size() - 2];
    // Durations are in nanoseconds, timestamps in milliseconds: 33333333 becomes 33, so a gap of
    // 34 is logged and one of 33 is not.
    const int passed = between(before, last), wanted = static_cast<int>(mFrameDuration / 1'000'000);
    if (passed > wanted)
        VYN_LOGD(ALGO_FRAMERATE,
                 "direciton : %d, the next frame %lld - %lld, seemed achieve later:%d than frameduration:%d", direction,
                 static_cast<long long>(last.frameIndex), static_cast<long long>(before.frameIndex), passed, wanted);
}

// With a duration of 33333333 and mWindow 5, the window is 166 ms. For frames at 0, 33, 67, 100,
// 133 and 167, four before the last lie within it, which gives 4 * 1000 / 166, about 24.1. The
// span kept runs from 33 to 167.
void VYNFramerate::countByTime(int direction, Side& side) {
    auto& frames = side.frames;
    const FrameInfo last = frames.back();
    const auto window = static_cast<int64_t>(static_cast<double>(mFrameDuration) * mWindow / 1'000'000);
    const int64_t held = last.timestamp - frames.front().timestamp;
    if (held <= window) return;

    size_t count = 0;  // frames before the last one that lie inside the window
    while (count + 1 < frames.size() && between(frames[frames.size() - 2 - count], last) <= window) ++count;
    // A duration too short for a whole millisecond makes the window 0, which must not become a
    // divisor.
    if (window > 0) {
        const auto rate = static_cast<float>(static_cast<double>(count) * 1000 / static_cast<double>(window));
        VYN_LOGD(ALGO_FRAMERATE, "change is %d,frameindex is :%lld,fps result is %f", isDrawn(last),
                 static_cast<long long>(last.frameIndex), rate);
        keepResult(direction, side, rate, frames[frames.size() - 1 - count].timestamp, last.timestamp);
    }
    // Trimmed only after keepResult, which still reads the last frame. After a pause longer than
    // two windows count is 0, and the list starts again empty.
    if (held > 2 * window) keepNewest(frames, count);
}

void VYNFramerate::countByNumber(int direction, Side& side) {
    auto& frames = side.frames;
    const size_t window = mWindow;
    if (frames.size() > window) {
        const FrameInfo last = frames.back();
        VYN_LOGD(ALGO_FRAMERATE, "count base on number,m_freControl :%d, change is %d,frameindex is :%d", m_freControl,
                 isDrawn(last), static_cast<int>(last.frameIndex));
        // The frame mWindow steps before the last. With a window of 5 and 167 ms between the two,
        // the rate is 5 * 1000 / 167, about 29.9. Equal or backward times give no result.
        const int passed = between(frames[frames.size() - 1 - window], last);
        if (passed > 0)
            keepResult(direction, side, static_cast<float>(mWindow * 1000.0 / passed), last.frameIndex,
                       last.frameIndex + mWindow);
    }
    // At 10 frames the newest 5 remain, so the very next frame makes 6 and is counted again
    // without a gap.
    if (frames.size() >= 2 * window) keepNewest(frames, window);
}

// The average takes in every rate, while the one drawn on the picture changes only with frames
// that isDrawn picks. The span holds timestamps when counting by time and frame indexes when
// counting by number.
void VYNFramerate::keepResult(int direction, Side& side, float rate, int64_t spanStart, int64_t spanEnd) {
    if (direction != APP2VYN && direction != VYN2APP) return;
    if (isDrawn(side.frames.back())) side.rate = rate;
    side.results.push_back(rate);
    side.spanStart = spanStart;
    side.spanEnd = spanEnd;
}

void VYNFramerate::report(int direction, Side& side) {
    if (direction != APP2VYN && direction != VYN2APP) return;
    if (side.results.size() >= kResultsPerLine) {
        if (mShowLog) printResultInLog(direction, mCountType);
        // Cleared even when logging is off, or the list would grow with each frame.
        side.results.clear();
        if (mShowLog && direction == APP2VYN) {
            VYN_LOGD(ALGO_FRAMERATE, "m_inFpsResult num is full clear it ");
            VYN_LOGD(ALGO_FRAMERATE, "direction is APP2VYN , m_inFpsResult");
        } else if (mShowLog) {
            VYN_LOGD(ALGO_FRAMERATE, "direction is VYN2APP, m_outFpsResult");
            VYN_LOGD(ALGO_FRAMERATE, "m_outFpsResult num is full clear it ");
        }
    }
    if (direction == VYN2APP && mPlane) printResult(0);
}

// Incoming calls choose a frame as the sample, and outgoing ones look for the same frameId. An id
// of 0 means that no sample is waiting. One not found stays for the next outgoing frame, unless an
// incoming one replaces it first.
void VYNFramerate::countTimeCostPerSpFrame(const std::vector<FrameInfo>& frames, int direction, int index) {
    if (direction == APP2VYN) {
        mSample = frames.at(index);
    } else if (direction == VYN2APP && mSample.frameId != 0) {
        const auto out = std::find_if(frames.begin(), frames.end(),
                                      [&](const FrameInfo& frame) { return frame.frameId == mSample.frameId; });
        if (out == frames.end()) {
            VYN_LOGD(ALGO_FRAMERATE,
                     "can not get timecost in vyn because of the limit of the datasize,can not find the sp frame");
            return;
        }
        VYN_LOGD(ALGO_FRAMERATE, "frame idx: %d, timecost in vyn: %d", static_cast<int>(mSample.frameIndex),
                 between(mSample, *out));
        mSample = {};
    }
}

void VYNFramerate::printResultInLog(int direction, int countType) {
    if (direction != APP2VYN && direction != VYN2APP) return;
    const Side& side = mSides[direction];
    const char* const way = direction == APP2VYN ? "APP2VYN" : "VYN2APP";
    const float average = side.results.empty() ? 0
                                               : std::accumulate(side.results.begin(), side.results.end(), 0.f) /
                                                     static_cast<float>(side.results.size());
    if (countType == BY_NUMBER)
        VYN_LOGD(ALGO_FRAMERATE, "%s average fps result is :%f, frame span is st: %d,ed: %d", way, average,
                 static_cast<int>(side.spanStart), static_cast<int>(side.spanEnd));
    else if (countType == BY_TIME)
        VYN_LOGD(ALGO_FRAMERATE, "%s average fps result is :%f, frame span is st: %lld,ed: %lld ", way, average,
                 static_cast<long long>(side.spanStart), static_cast<long long>(side.spanEnd));
}

void VYNFramerate::printResult(int) {
    const float in = mSides[APP2VYN].rate, out = mSides[VYN2APP].rate;
    VYN_LOGD(ALGO_FRAMERATE, "APP2VYN result %f, VYN2APP result %f", in, out);
    if (!mPlane) {
        VYN_LOGD(ALGO_FRAMERATE, "buffer point to null because callback calculate switch is close");
        return;
    }
    char text[80];
    const auto draw = [&](int x) {
        AutoTimeCalculater::Print::printDebugString(text, 255, mPlane, x, 1000, mWidth, mHeight, 6, 100, 40, false);
    };
    // draw reads the shared text when it is called, so each line has to be drawn before the next
    // one is written.
    snprintf(text, sizeof(text), "VYN In  FPS:%f", in);
    draw(0);
    snprintf(text, sizeof(text), "VYN OUT FPS:%f", out);
    draw(50);
}

}  // namespace android
