// The frame rate that preview nodes measure.

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFramerate.h>

#include "standin.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace {

// A thirtieth of a second in nanoseconds, 1'000'000'000 / 30.
constexpr long long kThirtieth = 33'333'333;

struct Stream {
    explicit Stream(int mode) : rate(mode) {}
    // Time and index move on after each frame and are shared by both directions, so a second call
    // carries on where the first one ended. The step is in milliseconds: 20 makes 50 frames a
    // second.
    void send(int direction, int count, int step, long long duration = kThirtieth, uint8_t* plane = nullptr) {
        for (int i = 0; i < count; ++i, time += step, ++index)
            rate.sendInfoToCountFPS(direction, {index, static_cast<uint64_t>(index) + 1, time, plane}, duration, 1200,
                                    1600);
    }
    VYNFramerate rate;
    int64_t time = 1'700'000'000'000, index = 0;
};

TEST(Framerate, SettlesAtTheRateOfTheFrames) {
    const struct {
        int mode, step;
        long long duration;
        float expected, error;
    } cases[] = {{2, 33, kThirtieth, 30, 1},     {1, 66, kThirtieth, 15, 3.5f}, {5, 20, kThirtieth, 50, 0.01f},
                 {6, 40, kThirtieth, 25, 0.01f}, {2, 25, 0, 40, 0.01f},         {0, 33, kThirtieth, 0, 0},
                 {7, 33, kThirtieth, 0, 0},      {5, 0, kThirtieth, 0, 0}};
    // Steps of 20 ms give 1000 / 20 = 50. Modes 0 and 7 measure nothing, and a step of 0 has to
    // give 0 instead of a division by zero. The other direction got no frames, so its rate stays
    // 0.
    for (const auto& each : cases) {
        Stream stream(each.mode);
        stream.send(VYNFramerate::APP2VYN, 200, each.step, each.duration);
        EXPECT_NEAR(stream.rate.rate(VYNFramerate::APP2VYN), each.expected, each.error) << each.mode;
        EXPECT_EQ(stream.rate.rate(VYNFramerate::VYN2APP), 0);
    }
}

TEST(Framerate, CountsFramesOnlyWhenEnoughCame) {
    Stream stream(5);
    stream.send(VYNFramerate::VYN2APP, 10, 20);
    EXPECT_EQ(stream.rate.rate(VYNFramerate::VYN2APP), 0);
    // Ten frames enclose nine steps, which is too few. The eleventh closes the tenth step, and 10
    // steps in 200 ms make 50.
    stream.send(VYNFramerate::VYN2APP, 1, 20);
    EXPECT_EQ(stream.rate.rate(VYNFramerate::VYN2APP), 50);
}

TEST(Framerate, FollowsAChangeWhenTheDurationIsGone) {
    Stream stream(3);
    stream.send(VYNFramerate::APP2VYN, 100, 10);  // more than twice the window are held
    stream.send(VYNFramerate::APP2VYN, 100, 50, 0);
    // Exactly 1000 / 50: a single step of 10 ms left in the window would lift the mean above 20.
    EXPECT_EQ(stream.rate.rate(VYNFramerate::APP2VYN), 20);
}

TEST(Framerate, DrawsAndLogsWhatItMeasured) {
    standin::property("vendor.vyn.framerate.showlog", "1");
    standin::property("vendor.vyn.framerate.counttimecost", "1");
    standin::property("vendor.vyn.framerate.frecontrol", "0");
    g_vynCoreLogInfo.mask[VYN_LOG_DEBUG] = ~0ull;
    std::vector<std::string> lines;
    standin::logTo([&](int, const char*, const char* text) { lines.emplace_back(text); });
    const auto logged = [&](const char* text) {
        return std::any_of(lines.begin(), lines.end(), [&](auto& line) { return line.find(text) != line.npos; });
    };
    std::vector<uint8_t> luma(1200 * 1600);
    Stream stream(4);
    // A round lasts 7 + 13 = 20 ms, so both directions run at 50. Taking index back gives the
    // returning frame the number of the one that came in, and the 7 ms between the two are the
    // logged cost.
    for (int i = 0; i < 30; ++i) {
        stream.send(VYNFramerate::APP2VYN, 1, 0);
        --stream.index;
        stream.time += 7;
        stream.send(VYNFramerate::VYN2APP, 1, 13, kThirtieth, luma.data());
    }
    // The logger refers to lines, so it is taken away before they go out of scope.
    standin::logTo(nullptr);
    EXPECT_GT(std::count(luma.begin(), luma.end(), 255), 1000);
    EXPECT_TRUE(logged("APP2VYN average fps result is :50.000000"));
    EXPECT_TRUE(logged("VYN2APP average fps result is :50.000000"));
    EXPECT_TRUE(logged("timecost in vyn: 7"));
}

}  // namespace
