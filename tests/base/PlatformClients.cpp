#include "base/VYNPlatformClients.h"

#include <pictral/VYNCoreLog.h>

#include "standin.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <future>
#include <iterator>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

// The names of what a stand-in of a phone service holds at the moment.
std::string held(const char* library) {
    // RTLD_NOLOAD gives a handle only if the library is already loaded, so asking does not load
    // it. The handle still counts as a reference, which dlclose gives back.
    void* handle = dlopen((COMPANIONS_DIR "/" + std::string(library)).c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (!handle) return "not loaded";
    char text[500] = "";
    reinterpret_cast<int (*)(char*, size_t)>(dlsym(handle, "quillHeldEvents"))(text, sizeof text);
    dlclose(handle);
    return text;
}

TEST(Boost, HoldsWhatWasStartedUntilItIsCancelled) {
    const standin::Phone phone;
    phone.library("/odm/lib64/libquillboostclient.so", COMPANIONS_DIR "/libquillboostclient.so");
    VYNPulvane pulvane("VYNManager");
    const int64_t handle = pulvane.boost("capture", 60000);
    EXPECT_GT(handle, 0);
    EXPECT_EQ(held("libquillboostclient.so"), "boost VYNManager capture\n");
    pulvane.cancel(handle);
    EXPECT_EQ(held("libquillboostclient.so"), "");
}

TEST(Resources, AreHeldUntilTheEndOfTheScope) {
    const standin::Phone phone;
    phone.library("/odm/lib64/libquill-res-client.so", COMPANIONS_DIR "/libquill-res-client.so");
    VYNZmu::getInstance().setZMUPkgName("com.kelmar.camera");
    {
        // Taken by the constructor and given back by the destructor. The entry carries the package
        // name set just before.
        const ZMUResource selection(287, 2000);
        EXPECT_EQ(held("libquill-res-client.so"), "resource 287 com.kelmar.camera\n");
    }
    EXPECT_EQ(held("libquill-res-client.so"), "");
    // Nobody releases this event. It was taken for 20, and after 30 ms it must have gone by
    // itself.
    EXPECT_GT(VYNZmu::getInstance().acquireZMUEvent(18, 20, "other"), 0);
    std::this_thread::sleep_for(30ms);
    EXPECT_EQ(held("libquill-res-client.so"), "") << "its time has run out";
}

// Runs in the child process. The exit code is 1 if an expectation failed here, so the parent,
// which wants 0, notices it.
void useMissingClients() {
    VYNPulvane pulvane("VYNManager");
    EXPECT_EQ(pulvane.boost("capture", 100), -1);
    pulvane.cancel(3);
    EXPECT_EQ(VYNZmu::getInstance().acquireZMUEvent(18, 150, "name"), -1);
    VYNZmu::getInstance().releaseZMU(3);
    const ZMUResource resource(18, 150);
    exit(testing::Test::HasFailure());
}

// Both are found by their bare names, so libraries without the right entries take their places in a child process.
TEST(PlatformClientsDeathTest, AnswerWithoutTheirLibraries) {
    const standin::Phone phone;
    for (const char* name : {"/lib/libquillboostclient.so", "/lib/libquill-res-client.so"})
        phone.library(name, COMPANIONS_DIR "/libpower.so");
    // The dynamic loader reads this variable when a process starts, so it must be set before the
    // child is launched. The "threadsafe" style below runs the test binary anew instead of just
    // forking, which makes the loader see it.
    setenv("LD_LIBRARY_PATH", phone.path("/lib").c_str(), 1);
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    EXPECT_EXIT(useMissingClients(), testing::ExitedWithCode(0), "Zmu lib not init");
}

TEST(Wakelock, IsHeldByThePowerLibrary) {
    const standin::Phone phone;
    phone.library("/vendor/lib64/libpower.so", COMPANIONS_DIR "/libpower.so");
    // With the library in place the guard must not call its owner at all.
    const auto never = [](bool, const std::string&) { ADD_FAILURE(); };
    std::optional<WakelockGuard> guard;
    guard.emplace("ISP", never);
    // Acquiring does not count: two calls make one lock, and a single release ends it.
    guard->acquire();
    guard->acquire();
    EXPECT_EQ(held("libpower.so"), "wake lock ISP\n");
    guard->release();
    EXPECT_EQ(held("libpower.so"), "");
    guard->acquire();
    // Destroying the guard while it is held gives the lock back.
    guard.reset();
    EXPECT_EQ(held("libpower.so"), "");
}

TEST(Wakelock, WithoutTheLibraryItsOwnerHearsOfEachChange) {
    const standin::Phone phone;
    std::vector<bool> changes;
    // The callback uses the guard, so the variable has to exist before the guard is made in it.
    std::optional<WakelockGuard> guard;
    guard.emplace("ISP", [&](bool acquired, const std::string& name) {
        EXPECT_EQ(name, "ISP");
        changes.push_back(acquired);
        guard->update();  // no lock of the guard is held
    });
    // A release without a lock is not reported, nor are repeated calls. Of the five calls, just
    // the first acquire and the release after it reach the owner.
    guard->release();
    guard->acquire();
    guard->acquire();
    guard->release();
    guard->release();
    EXPECT_EQ(changes, (std::vector{true, false}));
}

TEST(Wakelock, IsGivenBackAfterItsTime) {
    using Clock = std::chrono::steady_clock;
    const standin::Phone phone;
    std::atomic<bool> isHeld{false};
    // Declared before the guard, like isHeld, so that both outlive it and its callbacks.
    std::promise<Clock::time_point> timeout;  // a second one would throw
    WakelockGuard guard(
        "ISP", [&](bool acquired, const std::string&) { isHeld = acquired; }, 900,
        [&] { timeout.set_value(Clock::now()); });
    guard.acquire();
    std::this_thread::sleep_for(300ms);
    // Taken before update(), so the wait measured from here cannot come out too short. Without
    // rearming, the timeout would come about 600 ms after this point.
    const auto updated = Clock::now();
    guard.update();
    EXPECT_TRUE(isHeld);
    EXPECT_GE(timeout.get_future().get() - updated, 900ms) << "armed anew";
    // The release may follow the timeout callback a little later, so this polls for up to 5
    // seconds.
    for (int i = 0; i < 100 && isHeld; ++i) std::this_thread::sleep_for(50ms);
    EXPECT_FALSE(isHeld);
}

TEST(Wakelock, IsGivenBackAlsoWhenTheTimeoutTakesItAgainMeanwhile) {
    const standin::Phone phone;
    std::atomic<bool> isHeld{false};
    std::promise<void> begun;
    {
        WakelockGuard guard(
            "ISP", [&](bool acquired, const std::string&) { isHeld = acquired; }, 1000,
            [&] {
                begun.set_value();
                // Keeps taking the lock while the main thread leaves the scope and destroys the
                // guard. Whatever the order, the owner must have been told of a release last.
                for (int i = 0; i < 1000; ++i) guard.acquire();
            });
        guard.acquire();
        begun.get_future().wait();
    }
    EXPECT_FALSE(isHeld);
}

TEST(ThreadGroup, TakesEachThreadIntoTheWantedGroups) {
    const standin::Phone phone;
    const auto cpu = "/dev/cpuctl/camera-background/tasks", set = "/dev/cpuset/camera-background/tasks";
    const auto content = [&](const char* path) {
        std::ifstream in(phone.path(path));
        return std::string{std::istreambuf_iterator<char>(in), {}};
    };
    auto& groups = VYNThreadGroupUtil::getInstance();
    // Just one of the two group files exists at first: enough for CGROUP_CPU, but not for
    // CGROUP_ALL.
    phone.file(cpu, "");
    EXPECT_EQ(groups.setThreads2CamBgGroup({11, 12}, CGROUP_CPU), 0);
    EXPECT_EQ(groups.setThreads2CamBgGroup({13}, CGROUP_ALL), -1) << "the second file is missing";
    // Empties the file again, so that the ids written before do not show up in the comparison.
    phone.file(cpu, "");
    phone.file(set, "");
    EXPECT_EQ(groups.setThreads2CamBgGroup({11, 12}, CGROUP_ALL), 0);
    EXPECT_EQ(content(cpu), "11\n12\n");
    EXPECT_EQ(content(set), "11\n12\n");
}

TEST(Resources, MissingFilesOfTheListAreLogged) {
    const standin::Phone phone;
    phone.file("/odm/etc/camera/model.bin", "model");
    // Of the three paths, one is a file, one does not exist and one is a directory, which counts
    // as not found. The int entry names no files and must cause no message.
    phone.file("/odm/etc/camera/config/kelmar_camera_algo_res_config",
               R"({"models": {"type": "string", "value": ["/odm/etc/camera/model.bin", "/odm/etc/camera/none.bin",
                   "/odm/etc/camera"]}, "count": {"type": "int", "value": 3}})");
    std::vector<std::string> missing;
    standin::logTo([&](int priority, const char*, const char* text) {
        // Keeps just the errors and cuts off the text in front of "resource ", such as the place
        // in the code.
        if (priority == 6) missing.push_back(std::string(text).substr(std::string(text).find("resource ")));
    });
    VYNRuntimeChecker::checkResources();
    standin::logTo(nullptr);
    EXPECT_EQ(missing, (std::vector<std::string>{"resource /odm/etc/camera/none.bin not found",
                                                 "resource /odm/etc/camera not found"}));
}

}  // namespace
