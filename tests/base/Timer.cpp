/*
 * Checks one-second timers, the watchdogs that abort a hung stage, and scoped timers that log or
 * collect run times. Timer callbacks get a std::function or an object through the pointer in their
 * sigval, so that target has to outlive the last callback. Expiry happens in real time, which is
 * why tests sleep past a full second, and aborts are provoked in a child process. Counters are
 * atomic because callbacks run beside the test's own thread.
 */
#include "base/AutoTimeCalculater.h"
#include "base/VYNTimer.h"

#include <pictral/VYNCoreLog.h>

#include "standin.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

sigval pointer(void* p) {
    sigval value{};
    value.sival_ptr = p;
    return value;
}

void run(sigval value) { (*static_cast<std::function<void()>*>(value.sival_ptr))(); }

TEST(PosixTimer, FiresOnceAfterItsTimeUnlessDisarmed) {
    std::atomic<int> fired{0}, never{0};
    std::function<void()> count = [&] { ++fired; }, wrong = [&] { ++never; };
    VYNPosixTimer timer, disarmed, destroyed, replaced, unarmed;
    // Taken before any timer is armed, so that the lower bound of one second holds.
    const auto start = Clock::now();
    EXPECT_EQ(timer.arm(1), -1) << "not created";
    for (VYNPosixTimer* t : {&disarmed, &destroyed, &replaced}) {
        ASSERT_EQ(t->create(run, pointer(&wrong)), 0);
        EXPECT_EQ(t->arm(1), 0);
    }
    ASSERT_EQ(timer.create(run, pointer(&count)), 0);
    EXPECT_EQ(timer.arm(1), 0);
    EXPECT_EQ(disarmed.arm(0), 0);
    EXPECT_EQ(destroyed.destroy(false), 0);
    EXPECT_FALSE(destroyed.exists());
    // Creating a timer again drops the armed one with its old callback and leaves the new one
    // unarmed. It shares the counting callback, so a leftover arming would raise the count to 2.
    EXPECT_EQ(replaced.create(run, pointer(&count)), 0);
    while (!fired) std::this_thread::sleep_for(5ms);
    EXPECT_GE(Clock::now() - start, 1s);
    // The other timers were armed before the one that fired. The pause gives a stray callback of
    // theirs time to show up.
    std::this_thread::sleep_for(200ms);
    EXPECT_EQ(fired, 1);
    EXPECT_EQ(never, 0);
}

TEST(PosixTimer, DestroyWaitsForARunningCallbackExceptFromWithin) {
    VYNPosixTimer timer;
    std::promise<void> begun;
    std::atomic<bool> ended{false};
    std::function<void()> slow = [&] {
        begun.set_value();
        std::this_thread::sleep_for(200ms);
        ended = true;
    };
    ASSERT_EQ(timer.create(run, pointer(&slow)), 0);
    timer.arm(1);
    begun.get_future().wait();
    timer.destroy(true);
    EXPECT_TRUE(ended);

    VYNPosixTimer own;
    std::promise<void> destroyed;
    std::function<void()> inside = [&] {
        // A callback that waited for its own end would never return, so destroy(true) must notice
        // the calling thread. The wait below is bounded to turn such a hang into a failure.
        own.destroy(true);
        destroyed.set_value();
    };
    ASSERT_EQ(own.create(run, pointer(&inside)), 0);
    own.arm(1);
    EXPECT_EQ(destroyed.get_future().wait_for(10s), std::future_status::ready);
}

TEST(PosixTimer, NeverFiresAfterItWasDestroyedAtTheMomentOfExpiry) {
    struct Guarded {
        VYNPosixTimer timer;
        std::atomic<bool> gone{false};
    };
    // Static, because the callback is a plain function and can't capture them.
    static std::atomic<int> late{0}, fired{0};
    std::vector<std::unique_ptr<Guarded>> all;
    for (int i = 0; i < 200; ++i) {
        auto& one = *all.emplace_back(std::make_unique<Guarded>());
        const auto expiry = [](sigval value) { ++(static_cast<Guarded*>(value.sival_ptr)->gone ? late : fired); };
        ASSERT_EQ(one.timer.create(expiry, pointer(&one)), 0);
    }
    const auto start = Clock::now();
    for (auto& one : all) one->timer.arm(1);
    // Waking at the very moment of expiry makes destroy() meet callbacks that are about to start,
    // are running or have ended.
    std::this_thread::sleep_until(start + 1s);
    for (auto& one : all) {
        one->timer.destroy(true);
        // Set only after destroy() has returned, so a callback that sees it ran too late. The
        // objects live until the test ends and can still be read then.
        one->gone = true;
    }
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(late, 0) << fired << " fired in time";
}

class WatchdogDeathTest : public testing::Test {
protected:
    // Runs the child as a fresh process, since a plain fork would take over just the calling
    // thread.
    WatchdogDeathTest() { testing::GTEST_FLAG(death_test_style) = "threadsafe"; }

    static void guardedStage(std::chrono::milliseconds length) {
        // Guards the scope: leaving it within one second disarms the watchdog.
        const VYNTimer watchdog(VYN_TIMER_CUSTOM, VYNTimer::thirdPartyAlgoTimerFunc, 1);
        std::this_thread::sleep_for(length);
    }
};

TEST_F(WatchdogDeathTest, EndsAHungStageWithItsCallStack) {
    EXPECT_EXIT(guardedStage(10s), testing::KilledBySignal(SIGABRT), "E/thirdPartyAlgoTimerFunc: ");
}

TEST_F(WatchdogDeathTest, LeavesOtherStagesAlone) {
    const auto harmless = [] {
        guardedStage(0s);
        {
            const VYNTimer outer(VYN_TIMER_CUSTOM, VYNTimer::thirdPartyAlgoTimerFunc, 1);
            guardedStage(0s);  // takes the outer one's place
            // The inner stage replaced the outer watchdog and took its own along at its end, so
            // nothing is armed for these 1.3 seconds.
            std::this_thread::sleep_for(1300ms);
        }
        standin::property("vendor.kelmar.enable.dump.flag", "1");
        // Longer than the limit of one second, but with the property set the expiry doesn't end
        // the process.
        guardedStage(1300ms);
        exit(0);
    };
    EXPECT_EXIT(harmless(), testing::ExitedWithCode(0), "");
}

TEST(Watchdog, TellsItsHandlerWhichThreadHangs) {
    static std::promise<int> told;
    // A thread of its own, so that its id differs from that of the main thread. It waits inside
    // the scope, as the watchdog would be disarmed otherwise.
    std::thread([] {
        const VYNTimer watchdog(
            VYN_TIMER_CUSTOM, [](sigval value) { told.set_value(value.sival_int); }, 1);
        EXPECT_EQ(told.get_future().get(), gettid());
    }).join();
}

TEST(Watchdog, GivesEachStageItsTime) {
    const auto seconds = [] {
        std::vector<int> all;
        for (uint32_t type = 0; type < 10; ++type) all.push_back(vynTimerSeconds(static_cast<VYNTimerType>(type), 7));
        return all;
    };
    // The 7 that is passed in shows up for type 8 alone; the other types have fixed times.
    EXPECT_EQ(seconds(), (std::vector{20, 30, 60, 20, 20, 10, 20, 10, 7, 10}));
    standin::property("persist.sys.camera.brevik.memoryleak.isNeedCatchLog", "true");
    standin::property("persist.sys.camera.brevik.memoryleak.isNeedCatchMirvekLog", "True");
    // "True" doesn't count as set, while "TRUE" below does and doubles the time of type 1.
    EXPECT_EQ(seconds()[1], 30);
    standin::property("persist.sys.camera.brevik.memoryleak.isNeedCatchMirvekLog", "TRUE");
    EXPECT_EQ(seconds()[1], 60);
}

TEST(ScopedTimer, LogsLongRunsAndKeepsTimesThatAreShown) {
    std::vector<std::string> lines;
    standin::logTo([&](int, const char*, const char* text) { lines.push_back(text); });
    g_vynCoreLogInfo.mask[VYN_LOG_INFO] = ~0ull >> 1;
    { const AutoTimeCalculater always("always", 0, 0), seldom("seldom", 1000, 0), unseen("unseen", -1, 1); }
    // Only the limit of 0 is reached: "seldom" ends long before 1000, and -1 turns logging off.
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].find("[INFO]:  run always cost "), std::string::npos);
    EXPECT_EQ(lines[0].find("[INFO][ BLOCK ]"), 0u) << lines[0];

    AutoTimeCalculater::sDebugMode = 3;
    { const AutoTimeCalculater asError("asError", 0, 0); }
    EXPECT_EQ(lines.back().find("[ERROR][ LOGIC ]"), 0u) << lines.back();
    // The sink refers to the local list and must go before it does.
    standin::logTo(nullptr);

    AutoTimeCalculater::sDebugSwitch = 2;
    { const AutoTimeCalculater capture("capture", -1, 0), node("node", -1, 1), other("other", -1, 1); }
    EXPECT_EQ(AutoTimeCalculater::timesText(0), "");
    // Group 0 isn't kept in this setting. The names come in this order although "other" ended
    // before "node", scopes being left in reverse.
    EXPECT_THAT(AutoTimeCalculater::timesText(1), testing::MatchesRegex("node: [0-9]+ ms\nother: [0-9]+ ms\n"));
    AutoTimeCalculater::clear(1);
    EXPECT_EQ(AutoTimeCalculater::timesText(1), "");
}

}  // namespace
