#pragma once

#include <pictral/Export.h>

#include <cstdint>
#include <random>
#include <vector>

namespace android {

struct FrameInfo {
    int64_t frameIndex = 0;
    uint64_t frameId = 0;      // the same when the frame comes in and when it goes out; 0: its way is never timed
    int64_t timestamp = 0;     // ms
    uint8_t* plane = nullptr;  // luma of an outgoing frame: the rates are drawn there
};

// How many frames a second come in from the application and go back to it. For preview nodes, which tell it of every
// frame, from one thread at a time.
class PICTRAL_API VYNFramerate {
public:
    enum Direction : int { APP2VYN = 0, VYN2APP = 1 };

    // 1 to 3 measure over the time of 5, 10 or 15 frames, 4 to 6 over so many frames; any other mode measures nothing.
    explicit VYNFramerate(int mode);

    // The duration in ns is that of a frame at the wanted rate; 0 counts by frames from now on.
    void sendInfoToCountFPS(int direction, FrameInfo frame, long long frameDuration, int width, int height);
    void judgeForNextStep(int direction);
    // Notes one incoming frame, then finds how long it took until it went out.
    void countTimeCostPerSpFrame(const std::vector<FrameInfo>& frames, int direction, int index);
    void printResultInLog(int direction, int countType);
    void printResult(int unused);

    float rate(int direction) const { return mSides[direction == VYN2APP].rate; }  // the latest one; 0 before

private:
    enum CountType : int { BY_TIME = 0, BY_NUMBER = 1 };
    struct Side {
        std::vector<FrameInfo> frames;
        std::vector<float> results;  // since the last line of the log
        float rate = 0;
        int64_t spanStart = 0, spanEnd = 0;  // of the latest result: times or frame indexes
    };

    void logLateFrame(int direction, const std::vector<FrameInfo>& frames) const;
    void countByTime(int direction, Side& side);
    void countByNumber(int direction, Side& side);
    void keepResult(int direction, Side& side, float rate, int64_t spanStart, int64_t spanEnd);
    void report(int direction, Side& side);
    bool isDrawn(const FrameInfo& frame) const { return frame.frameIndex % m_freControl == 0; }

    Side mSides[2];
    bool mEnabled = false;
    int mCountType = BY_TIME;
    int mWindow = 0;
    int64_t mFrameDuration = 0;
    uint8_t* mPlane = nullptr;
    int mWidth = 0, mHeight = 0;
    FrameInfo mSample;  // id 0: none
    std::minstd_rand mRandom;
    bool mShowLog, mCountTimeCost;
    int m_freControl;  // the drawn rates change with every n-th frame
};

}  // namespace android
using android::FrameInfo;
using android::VYNFramerate;
