// How deferred work speeds up on request, and which thread settings it has.

#include "base/VYNDeferJobBoostMgr.h"
#include "base/VYNJsonParser.h"

#include "standin.h"

#include <gtest/gtest.h>

namespace {

// Counts its calls, so a test can tell one registration from two.
struct Algorithm : IVYNDeferJobBoostCallback {
    void onBoost(int32_t) override { ++boosts; }
    int boosts = 0;
};

TEST(DeferJobBoost, ReachesEachRegistrationAtLevelOneOnly) {
    VYNDeferJobBoostMgr& manager = *VYNDeferJobBoostMgr::getInstance();
    Algorithm twice, once;
    // The same object is registered twice on purpose: the manager keeps both entries, and one
    // trigger then calls it twice. Levels 0 and 2 call nobody.
    for (Algorithm* algorithm : {&twice, &once, &twice}) manager.registerCallback(algorithm);
    for (const int level : {0, 1, 2}) manager.triggerTempBoost(level);
    EXPECT_EQ(twice.boosts, 2);
    EXPECT_EQ(once.boosts, 1);
    // A single call removes both registrations, so the count stays at 2.
    manager.unregisterCallback(&twice);
    manager.triggerTempBoost(1);
    EXPECT_EQ(twice.boosts, 2);
    EXPECT_EQ(once.boosts, 2);
    // The manager is shared by the whole process, while the callbacks live on this stack. They
    // have to be gone from it before the test returns.
    manager.reset();
    manager.triggerTempBoost(1);
    EXPECT_EQ(once.boosts, 2);
}

TEST(DeferJobThreads, FollowTheConfiguration) {
    const standin::Phone phone;
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config", R"({"version": 1,
        "com.kelmar.vyn.defercap.sched.L1.boost": {"type": "int", "value": [1]},
        "com.kelmar.vyn.deferjob.routine.thread.priority": {"type": "int", "value": [-4]}})");
    const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
    ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    // The entry for level one is set to 1, yet the answer is false because the file has no entry
    // that turns the group switch on.
    EXPECT_FALSE(VYNDeferJobThreadPolicy::isL1JobThreadSwitchEnable()) << "needs the background group, too";
    EXPECT_FALSE(VYNDeferJobThreadPolicy::isSupportCamBgThreadGroupSwitch());
    EXPECT_EQ(VYNDeferJobThreadPolicy::getDeferJobRoutinePriority(), -4);
    // The file does not set this priority, so 0 is the default.
    EXPECT_EQ(VYNDeferJobThreadPolicy::getDeferWriteIOPriority(), 0);
}

}  // namespace
