// What ends a process whose algorithm hangs, and what does not.

#include "algo/AlgoTest.h"
#include "base/VYNTimer.h"

#include <pictral/VYNCoreLog.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <thread>

namespace {

using namespace std::chrono_literals;

// Each test runs its statement in a child process, because a timer that expires aborts the whole
// process.
class AlgoWatchdogDeathTest : public AlgoTest {
protected:
    AlgoWatchdogDeathTest() {
        // In this style the child starts the test anew from its beginning, so the constructor and
        // the lines before EXPECT_EXIT run there too.
        testing::GTEST_FLAG(death_test_style) = "threadsafe";
        for (auto& seconds : g_vynTimerSeconds) seconds = 1;
        makeInterface();
    }

    // Runs the capture's algorithms; the process ends unless that took less than a second at a time.
    void process(const std::vector<AlgoType>& list) {
        unsigned users[kAlgoTypeCount];
        std::fill(std::begin(users), std::end(users), 1);
        const auto record = capture(list);
        algos->parallelProcess(record.get(), users);
    }
};

TEST_F(AlgoWatchdogDeathTest, EndsTheProcessAndNamesTheAlgorithmThatHangs) {
    control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.delayMs = 20});
    // Ten times the limit of one second, while the 20 ms of MFLL stay within it. The log has to
    // name HDR as the one that hangs and give the cost of MFLL, which had finished.
    control.on(testalgos::PROCESS, ALGO_TYPE_HDR, {.delayMs = 10'000});
    EXPECT_EXIT(process({ALGO_TYPE_MFLL, ALGO_TYPE_HDR}), testing::KilledBySignal(SIGABRT),
                "timerType: 1 timeout.*vyn_algo_hdr.*error!!!(.|\n)*algo \\(vyn_algo_mfll\\) cost: ");
}

TEST_F(AlgoWatchdogDeathTest, EndsTheProcessWhenAnInitialisationHangs) {
    control.on(testalgos::INIT, ALGO_TYPE_MFLL, {.delayMs = 10'000});
    const auto record = capture({ALGO_TYPE_MFLL});
    EXPECT_EXIT(algos->init(record.get()), testing::KilledBySignal(SIGABRT), "timerType: 0 timeout.*vyn_algo_mfll");
}

TEST_F(AlgoWatchdogDeathTest, LeavesCapturesAloneThatOverlap) {
    control.on(testalgos::PROCESS, ALGO_TYPE_HDR, {.delayMs = 300});
    // The first capture runs until 300 ms and is delivered until 600, the second runs from 350 to
    // 650. One starts its timer while the other is between its run and its end.
    inCallback = [](const Message&) { std::this_thread::sleep_for(300ms); };
    const auto overlap = [&] {
        std::thread other([&] {
            std::this_thread::sleep_for(350ms);  // while the first one is being delivered
            process({ALGO_TYPE_HDR});
        });
        process({ALGO_TYPE_HDR});
        other.join();
        // Longer than the one-second limit, so a timer that was left armed would still abort the
        // process before it can leave with 0.
        std::this_thread::sleep_for(1500ms);
        _exit(0);
    };
    EXPECT_EXIT(overlap(), testing::ExitedWithCode(0), "");
}

TEST_F(AlgoWatchdogDeathTest, IsNotArmedWhilePicturesAreDumped) {
    const auto dumpOn = [] { standin::property("vendor.kelmar.enable.dump.flag", "1"); };
    control.on(testalgos::PROCESS, ALGO_TYPE_HDR, {.delayMs = 1500});
    const auto dumped = [&] {
        algos->vynTimerCreate(VYN_TIMER_INIT);
        dumpOn();
        // Deleting has to work although dumping was switched on since the timer was armed.
        // Otherwise it would go off during the 1.5 seconds that HDR takes below.
        algos->vynTimerDelete(VYN_TIMER_INIT);  // armed before
        process({ALGO_TYPE_HDR});
        _exit(0);
    };
    EXPECT_EXIT(dumped(), testing::ExitedWithCode(0), "");
}

}  // namespace
