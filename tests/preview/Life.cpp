// The preview side's configurations come and go while frames are under way.

#include "PreviewClient.h"

#include "fixtures/Chance.h"

#include <pictral/VYNAlgoNode.h>
#include <pictral/VYNAlgoPipeline.h>

#include <atomic>
#include <thread>

using testalgos::control;

namespace {

// The fixture's destructor does part of the checking for these tests: after the manager is
// destroyed, an image that never came back or a buffer still alive fails the test.
class Life : public PreviewClient {};

TEST_F(Life, ConfigurationsThatCannotWorkAreRefused) {
    create();
    const auto other = [](const char* pipeline, const char* node) {
        VYNComponent made = component({"preview_asd"});
        made.mPipelineToCopyFrom = pipeline;
        made.mAlgoNodeToCopyFrom = node;
        return made;
    };
    init_info info;
    // Builds each configuration from an empty one, so cases don't affect each other. The preview
    // part is set first and its enable flag is forced to 1, because component() leaves it 0 for an
    // empty node list and the "no node at all" case needs an enabled pipeline without nodes. The
    // part at index is stored last and may replace it.
    const auto result = [&](int index, const VYNComponent& component,
                            const std::vector<std::string>& nodes = {"preview_fb"}) {
        info.pipelineConfig = {};
        info.pipelineConfig.mCameraNum = 1;
        info.pipelineConfig.components[PREVIEW_PIPELINE_PREVIEW] = PreviewClient::component(nodes);
        info.pipelineConfig.components[PREVIEW_PIPELINE_PREVIEW].enable = 1;
        info.pipelineConfig.components[index] = component;
        return manager->init(info);
    };
    EXPECT_EQ(result(PREVIEW_PIPELINE_VIDEO, component({"preview_video_pi"})), -1) << "nothing feeds it";
    EXPECT_EQ(result(PREVIEW_PIPELINE_ASD, other("pipeline_preview", "preview_pf")), -1) << "no such node";
    EXPECT_EQ(result(PREVIEW_PIPELINE_ASD, {}, {}), -1) << "no node at all";
    EXPECT_EQ(result(PREVIEW_PIPELINE_ASD, other("pipeline_preview", "preview_fb")), 0);
    EXPECT_EQ(result(PREVIEW_PIPELINE_ASD, other("pipeline_default", "any")), 0);
    // info still holds the last accepted configuration, so only the camera count differs here.
    // Zero cameras are refused while the preview part is enabled and accepted once it is off.
    info.pipelineConfig.mCameraNum = 0;
    EXPECT_EQ(manager->init(info), -1);
    info.pipelineConfig.components[PREVIEW_PIPELINE_PREVIEW].enable = 0;
    EXPECT_EQ(manager->init(info), 0);
}

// A preview whose frames never came back would stand still.
TEST_F(Life, BeginsWithTheWorker) {
    standin::failThreads(0, 2);
    create();
    // init() returns at once when the manager refuses, without waiting for a notice. The same call
    // must then succeed, and a frame must make the whole way to its answer, which shows that the
    // failed attempt left nothing behind that blocks the next one.
    EXPECT_EQ(init({"preview_fb"}), -1);
    ASSERT_EQ(init({"preview_fb"}), 0);
    ASSERT_EQ(send(1), 0);
    EXPECT_EQ(answer().frame, 1);
}

TEST_F(Life, LastCommandWins) {
    create();
    control().nodes["preview_fb"].initMs = 30;
    config.components[0] = component({"preview_fb"});
    init_info info;
    info.pipelineConfig = config;
    info.pipelineConfig.mCameraNum = 1;
    // Calls the manager directly, since the fixture's init() would wait for the notice and the
    // commands would no longer overlap. The slow node initialisation of 30 ms gives the later
    // commands time to queue up behind the first.
    for (const bool endsInitialised : {true, false}) {
        const size_t before = noticed();
        ASSERT_EQ(manager->init(info), 0);  // keeps the worker busy
        ASSERT_EQ(manager->deinit(), 0);
        ASSERT_EQ(manager->init(info), 0);
        if (!endsInitialised) manager->deinit();
        while (noticed() < before + 2) std::this_thread::yield();
        const int wanted = endsInitialised ? 0 : -1;
        // Two notices account for the two init calls but don't show that a trailing deinit has
        // been carried out. The node switch serves as a probe, 0 when initialised and -1 when not,
        // and is polled up to 1000 times at 5 ms, about five seconds.
        for (int i = 0; i < 1000 && manager->setEnableVYNAlgoNode("preview_fb", true) != wanted; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        EXPECT_EQ(manager->setEnableVYNAlgoNode("preview_fb", true), wanted);
    }
}

TEST_F(Life, EveryResultIsAPictureInTheWindow) {
    create();
    window = standin::newWindow();
    control().nodes["preview_fb"].initMs = control().nodes["preview_aicolor"].initMs = 10;
    Chance chance(1);
    control().nodes["preview_aicolor"].isReady = [&chance](AlgoPreviewProcessData*) { return chance.upTo(2) != 0; };
    ASSERT_EQ(init({"preview_fb", "preview_aicolor"}), 0);
    std::atomic<bool> done{false};
    std::atomic<int> sent{0};
    std::thread frames([&] {
        for (int frame = 1; !done; ++frame) {
            // Counts only the frames that the manager accepted. send() has already taken back the
            // images of a refused one, and no answer will come for it.
            sent += send(frame) == 0;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    for (int round = 0; round < 10; ++round) {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ASSERT_EQ(init({"preview_fb", "preview_aicolor"}), 0);
    }
    // The sender must have ended before sent is used as the number of answers to wait for, or the
    // count would still be growing.
    done = true;
    frames.join();
    int results = 0;
    for (const Answer& got : answers(sent)) results += got.message == CALLBACK_MSG_PREVIEW_RESULT;
    EXPECT_GT(results, 20);  // on a busy machine, too
    // Each result must have put one picture in the window, and dropped frames none, although the
    // pipeline was set up again ten times meanwhile.
    EXPECT_EQ(shown().size(), size_t(results));
}

TEST_F(Life, NothingIsLostWhileEverythingChanges) {
    for (const int seed : seeds(4)) {
        SCOPED_TRACE(seed);
        Chance chance(seed);
        create();
        window = standin::newWindow();
        for (const char* node : {"preview_fb", "preview_pf", "preview_video_pi", "preview_asd"})
            control().nodes[node].isReady = [&chance](AlgoPreviewProcessData*) {
                // Random pauses and refusals shift the threads against each other, so that each
                // seed gives other interleavings of frames, switches and initialisations.
                if (chance.upTo(3) == 0) chance.pause();
                return chance.upTo(9) != 0;
            };
        control().nodes["preview_pf"].inPlace = true;
        config.mIsSeparateStreamForPrevAndVideo = 1;
        config.components[PREVIEW_PIPELINE_VIDEO] = component({"preview_video_pi"});
        config.components[PREVIEW_PIPELINE_ASD] = component({"preview_asd"});
        config.components[PREVIEW_PIPELINE_ASD].mPipelineToCopyFrom = "pipeline_preview";
        config.components[PREVIEW_PIPELINE_ASD].mAlgoNodeToCopyFrom = "preview_fb";

        std::atomic<bool> done{false};
        std::thread frames([&] {
            for (int frame = 1; !done; ++frame) {
                // The result is ignored on purpose: a refused frame is taken back inside send(),
                // so the account of lent images stays right either way.
                send(frame, {}, chance.upTo(2) == 0 ? std::vector<int>{0, 100} : std::vector<int>{0});
                chance.pause();
            }
        });
        std::thread switches([&] {
            while (!done) {
                manager->setEnableVYNPipeline("pipeline_video", chance.upTo(1));
                manager->setEnableVYNAlgoNode("preview_pf", chance.upTo(1));
                // The client takes the window away, and gives it back.
                if (chance.upTo(4) == 0) {
                    // Held over reading, changing and writing back the window's state, so that
                    // other holders of this lock don't see or overwrite a half-made change.
                    const std::lock_guard lock(gVYNBufferLock);
                    VynWindowInfo info;
                    camVynGetWindowInfo(window, &info);
                    info.detached = !info.detached;
                    // Only a connected window is disconnected, and only when it is being taken
                    // away. The connected flag is cleared in both directions, so a window that is
                    // given back starts out unconnected.
                    if (info.detached && info.connected) camVynWindowDisconnect(window);
                    info.connected = false;
                    camVynSetWindowInfo(window, info);
                }
                chance.pause();
            }
        });
        for (int round = 0; round < 8; ++round) {
            ASSERT_EQ(init({"preview_fb", "preview_pf"}), 0);
            std::this_thread::sleep_for(std::chrono::milliseconds(20 + chance.upTo(60)));
            // Leaves the manager stopped, deinitialised, both or neither at random. The next
            // round's init must work from each of these states.
            if (chance.upTo(1)) manager->stop();
            if (chance.upTo(2) == 0) manager->deinit();
        }
        // The order matters: both threads use the manager and the window, so they end first. The
        // manager goes next, while chance, which the nodes' lambdas refer to, still exists. The
        // window goes last and is set to null, or the fixture would release it a second time.
        // answers(0) then discards what was collected before the next seed.
        done = true;
        frames.join();
        switches.join();
        manager.reset();
        ANativeWindow_release(std::exchange(window, nullptr));
        answers(0);
    }
}

}  // namespace
