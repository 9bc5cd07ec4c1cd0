// Whole captures: what the client gets for them, and that every buffer goes back.

#include "CaptureManagerTest.h"

#include "fixtures/Chance.h"

#include <pictral/VYNCaptureModeManager.h>

#include <atomic>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <thread>

namespace {

using testing::ElementsAre;

// Starts each test with a manager that is created and initialised. Tests that need other settings
// call create() and init() again, or use the base fixture and do both themselves.
class Captures : public CaptureManagerTest {
protected:
    Captures() {
        create();
        init();
    }
};

TEST_F(Captures, EndWithOneResultAndWithoutTheirBuffers) {
    const struct {
        const char* name;
        const char* algos;
        const char* mode;
        bool ahead;
    } cases[] = {
        {"frames go to the algorithms one by one", "vyn_algo_mfll", "common", false},
        {"frames wait for the end", "vyn_algo_hybridraw", "common", false},
        {"a serial mode", "vyn_algo_mfll", "professional", false},
    };
    // Taken before the first capture and compared after the manager is gone, so a buffer kept by
    // any of the cases shows up.
    const size_t before = standin::liveBuffers();
    size_t expected = 0;
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // The count is raised first, so the cases get 101, 102 and 103 and the wait below is for
        // as many ends as captures were taken.
        const int64_t identity = 100 + static_cast<int64_t>(++expected);
        take(capture(identity, {{"capture_algo_list", each.algos}, {"capture_mode", each.mode}}));
        ASSERT_TRUE(waitForEnds(expected));
        EXPECT_EQ(ends().back(), (Message{kResult, identity}));
    }
    // Destroying the manager finishes what still runs and drops what it holds. No capture may
    // report a second end on that occasion.
    manager.reset();
    EXPECT_EQ(ends().size(), expected);
    EXPECT_EQ(standin::liveBuffers(), before);
}

// The companion may want to see each frame before the capture's end, its tuning data and depth too.
TEST_F(Captures, GiveBackWhatWasSentAheadToTheAlgorithms) {
    const size_t before = standin::liveBuffers();
    // The control object outlives this test, so the setting is taken back below, once the manager
    // no longer uses it.
    testalgos::control().sendFramesAhead = true;
    int64_t identity = 0;
    for (const char* algos : {"vyn_algo_mfll", "vyn_algo_hybridraw"}) {
        const KV params = capture(++identity, {{"capture_algo_list", algos}});
        ASSERT_EQ(manager->startCapture(params, 0), 0);
        // One frame index with three roles gives the capture a picture and its companions, and
        // each of these buffers has to come back.
        for (const int role : {0, 4, 17}) EXPECT_EQ(add(params, frame(1, role)), 0);
        ASSERT_EQ(request(params), 0);
    }
    EXPECT_TRUE(waitForEnds(2));
    manager.reset();
    testalgos::control().sendFramesAhead = false;
    EXPECT_EQ(standin::liveBuffers(), before);
}

// Capture 1 is started but not requested, so the start of 2 cancels it and returns its images.
// Capture 3 has no successor and is cancelled by the manager's end. Only the requested one gives a
// result.
TEST_F(Captures, ThatWereNotEndedAreCancelledByTheNextStartAndByTheEnd) {
    const size_t before = standin::liveBuffers();
    ASSERT_EQ(manager->startCapture(capture(1), 0), 0);
    ASSERT_EQ(add(capture(1), frame(1)), 0);
    take(capture(2));
    ASSERT_TRUE(waitForEnds(2));
    ASSERT_EQ(manager->startCapture(capture(3), 0), 0);
    ASSERT_EQ(add(capture(3), frame(1)), 0);
    manager.reset();
    EXPECT_THAT(ends(), testing::UnorderedElementsAre(Message{kReleaseImages, 1}, Message{kResult, 2},
                                                      Message{kReleaseImages, 3}));
    EXPECT_EQ(standin::liveBuffers(), before);
}

// Stored captures are processed beside the live ones.
TEST_F(CaptureManagerTest, FastCapturesAllEndOnce) {
    standin::Phone phone;
    // Has to come before create(), so that the manager starts with the setting.
    configure(phone,
              R"("com.kelmar.camera.feature.capture_defer.algo.parallel.support": {"type": "int", "value": [1]})");
    create();
    init();
    const size_t before = standin::liveBuffers();
    // Handed over as an address written in decimal, so nothing keeps it alive but this scope. The
    // manager is therefore reset before the function ends.
    ProcessDataResult preview;
    const KV stored{{"capture_job_type", "1"},
                    {"preview_result_data_ptr", std::to_string(reinterpret_cast<intptr_t>(&preview))}};
    std::vector<Message> expected;
    for (int64_t identity = 1; identity <= 40; ++identity) {
        // Every third capture is a stored one, 13 of the 40, so both kinds are under way together.
        take(capture(identity, identity % 3 == 0 ? stored : KV()));
        expected.push_back({kResult, identity});
    }
    ASSERT_TRUE(waitForEnds(expected.size()));
    manager.reset();
    // The order is left open because captures run beside each other. A lost or doubled end would
    // still fail.
    EXPECT_THAT(ends(), testing::UnorderedElementsAreArray(expected));
    EXPECT_EQ(standin::liveBuffers(), before);
}

// What the one who runs stored captures is told of each.
class JobEnds : public IVYNDeferJobStatusCallback {
public:
    // Stopping and cancelling are noted with the same word, as the test asks only whether a stored
    // capture was ended early.
    void afterStopped(const std::vector<AlgoType>&, PictralData* data) override { note(data, "stopped "); }
    void afterCanceled(PictralData* data) override { note(data, "stopped "); }
    void onPostProcess(PictralData* data) override {
        note(data, data->param("defer_job_process_failed", false) ? "failed " : "delivered ");
    }
    void onProcessDone(PictralData* data) override { note(data, "done "); }
    void onProcessStart(PictralData*) override {}
    void wakeUpForNextJob(PictralData*) override {}
    // An identity without notes gives an empty text, which is what the test expects of live
    // captures.
    std::string of(int64_t identity) {
        const std::lock_guard lock(mMutex);
        return mEnds[identity];
    }

private:
    // Notes are appended, so a repeated or misplaced call changes the text. The lock is needed
    // because the manager's threads write while the test reads.
    void note(PictralData* data, const char* end) {
        const std::lock_guard lock(mMutex);
        if (data->param("capture_job_type", 0) == 1) mEnds[data->identity] += end;
    }
    std::mutex mMutex;
    std::map<int64_t, std::string> mEnds;
};

TEST_F(CaptureManagerTest, StoredCapturesAreEitherDeliveredOrStopped) {
    constexpr int64_t kCaptures = 20;
    ProcessDataResult preview;
    const KV stored{{"capture_job_type", "1"},
                    {"preview_result_data_ptr", std::to_string(reinterpret_cast<intptr_t>(&preview))}};
    // Each seed gives other pauses and with them another interleaving of captures, pauses and
    // stops. Odd seeds run the common mode, even ones the professional.
    for (const int seed : seeds(6)) {
        const char* const mode = seed % 2 ? "common" : "professional";
        SCOPED_TRACE(std::to_string(seed) + mode);
        Chance chance(seed);
        // Slows the algorithm by chance, so that stops can also meet captures in the middle of
        // processing. It refers to `chance` and is removed at the end of the round.
        testalgos::control().on(testalgos::PROCESS, ALGO_TYPE_MFLL,
                                {.run = [&chance](PictralData*) { return chance.pause(), 0; }});
        JobEnds jobs;
        create();
        manager->setNotifyDeferJobRunningStatusCallback(&jobs);
        init({{"capture_mode", mode}, {"capture_algo_list", "vyn_algo_mfll"}});

        std::atomic<int64_t> latest{1};
        std::atomic<bool> isOver{false};
        // Pauses, stops and resumes stored captures while the main thread takes new ones.
        std::thread governor([&] {
            while (!isOver) {
                if (chance.upTo(1)) manager->pauseDeferJob();
                chance.pause();
                // Aims at one of the latest captures: with 10 as the latest and 3 drawn, it names
                // 7. The lower limit of 1 keeps the identity valid at the start.
                manager->stopDeferJob(std::max<int64_t>(1, latest - chance.upTo(3)), chance.upTo(5) == 0);
                chance.pause();
                // Each round ends with resuming, so the loop cannot leave the captures paused and
                // the wait for their ends can finish.
                manager->resumeDeferJob();
                chance.pause();
            }
        });
        for (int64_t identity = 1; identity <= kCaptures; ++identity) {
            latest = identity;
            // Two of three captures are stored. Those whose identity is divisible by 3 are live
            // and must not be touched by the governor.
            take(capture(identity, with({{"capture_mode", mode}}, identity % 3 ? stored : KV())));
            chance.pause();
        }
        EXPECT_TRUE(waitForEnds(kCaptures));
        // The order matters: the governor uses the manager and must be joined before the reset.
        // The callback is cleared last, because the shared mode manager would otherwise keep a
        // pointer to the local `jobs`.
        isOver = true;
        governor.join();
        manager.reset();
        VYNCaptureModeManager::getInstance()->setNotifyDeferJobRunningStatusCallback(nullptr);

        EXPECT_EQ(ends().size(), static_cast<size_t>(kCaptures));
        for (const Message& end : ends()) {
            const bool isStored = end.identity % 3 != 0, isDelivered = end.type == kResult;
            EXPECT_TRUE(isStored || isDelivered) << end.identity << " is a live capture";
            // A delivered capture is post-processed and then done; a stopped one is done first and
            // then reported as stopped. Live captures leave no note. Comparing whole texts also
            // rules out both ends for one capture.
            EXPECT_EQ(jobs.of(end.identity), !isStored ? "" : isDelivered ? "delivered done " : "done stopped ");
        }
        testalgos::control().on(testalgos::PROCESS, ALGO_TYPE_MFLL, {});
    }
}

// Nobody is left who could resume them.
TEST_F(CaptureManagerTest, PausedCapturesEndWithTheManager) {
    for (const char* mode : {"common", "professional"}) {
        SCOPED_TRACE(mode);
        create();
        init({{"capture_mode", mode}, {"capture_algo_list", "vyn_algo_mfll"}});
        ProcessDataResult preview;
        // Paused before the capture is taken, so it is still waiting when the manager goes. The
        // reset has to process it and deliver a result instead of dropping it.
        manager->pauseDeferJob();
        take(capture(1, {{"capture_mode", mode},
                         {"capture_job_type", "1"},
                         {"preview_result_data_ptr", std::to_string(reinterpret_cast<intptr_t>(&preview))}}));
        manager.reset();
        EXPECT_THAT(ends(), ElementsAre(Message{kResult, 1}));
    }
}

TEST_F(Captures, RefuseWhatDoesNotBelongToThem) {
    const size_t before = standin::liveBuffers();
    // Asks for 24 frames, which is also as many as a capture has slots.
    const KV params = capture(5, {{"capture_request_num", "24"}});
    // Without a start there is nothing to join, and cancelling nothing counts as success.
    EXPECT_EQ(add(params, frame(1)), -1) << "no capture was started";
    EXPECT_EQ(request(params), -1);
    EXPECT_EQ(manager->cancelProcess(params, {}), 0) << "nothing to cancel";

    ASSERT_EQ(manager->startCapture(params, 0), 0);
    // Frames come one at a time: neither an empty list nor a pair is taken.
    EXPECT_EQ(manager->addFrameBuff(params, {}), -1);
    image_info_t pair[] = {frame(1), frame(2)};
    EXPECT_EQ(manager->addFrameBuff(params, {pair[0], pair[1]}), -1);
    // A refused call leaves the images with the caller, who has to release them.
    for (auto& image : pair) release(image);
    EXPECT_EQ(add(capture(5, {{"capture_algo_list", ""}}), frame(1)), -1);
    for (int i = 1; i <= 24; ++i) ASSERT_EQ(add(params, frame(i)), 0);
    EXPECT_EQ(add(params, frame(25)), -1) << "no slot is left";

    slogan_info_v watermark;
    EXPECT_EQ(manager->processImages(params, {}, {}, watermark, 0), -1);
    // Capture 4 is not the open one, so the request fails and 5 stays open. Empty parameters in
    // the next call name no capture and cancel whichever is open.
    EXPECT_EQ(manager->cancelProcess({{"identity", "4"}}, {}), -1) << "of an earlier capture";
    EXPECT_EQ(manager->cancelProcess({}, {}), 0);
    ASSERT_TRUE(waitForEnds(1));
    EXPECT_EQ(add(params, frame(26)), -1) << "the camera goes on after the cancel";
    manager.reset();
    // All 24 frames are covered by a single message, and the refused calls add none.
    EXPECT_THAT(ends(), ElementsAre(Message{kReleaseImages, 5}));
    EXPECT_EQ(standin::liveBuffers(), before);
}

// The picture would show the scene of another capture.
TEST_F(Captures, RefuseFramesAndRequestsOfAnother) {
    const size_t before = standin::liveBuffers();
    ASSERT_EQ(manager->startCapture(capture(1), 0), 0);
    ASSERT_EQ(add(capture(1), frame(1)), 0);
    // Cancels capture 1 and gives its frame back. From here on its identity is refused for frames
    // and requests.
    ASSERT_EQ(manager->startCapture(capture(2), 0), 0);
    EXPECT_EQ(add(capture(1), frame(2)), -1);
    EXPECT_EQ(request(capture(1)), -1);
    // Identity 0 stands for no particular capture, so its frame goes to the open one.
    for (const KV& params : {capture(2), capture(0)}) EXPECT_EQ(add(params, frame(3)), 0) << "its own, or anybody's";
    ASSERT_EQ(request(capture(2)), 0);
    ASSERT_TRUE(waitForEnds(2));
    manager.reset();
    EXPECT_THAT(ends(), testing::UnorderedElementsAre(Message{kReleaseImages, 1}, Message{kResult, 2}));
    EXPECT_EQ(standin::liveBuffers(), before);
}

// A burst opens captures with its frames. Nobody requests those of the last ones.
TEST_F(Captures, GiveTheLateFramesOfABurstBack) {
    const KV burst{{"burst_shot", "true"}};
    take(capture(1, burst));
    ASSERT_TRUE(waitForEnds(1));
    // No start precedes this frame: the burst flag lets it open a capture under the old identity.
    // In the tests above the same call without the flag is refused.
    ASSERT_EQ(add(capture(1, burst), frame(3)), 0);
    // Ends the capture that the late frame opened, which gives identity 1 a second message, now
    // for returned images.
    ASSERT_EQ(manager->startCapture(capture(2), 0), 0);
    EXPECT_EQ(add(capture(1, burst), frame(4)), -1) << "the next picture would show it";
    ASSERT_EQ(add(capture(2), frame(5)), 0);
    ASSERT_EQ(request(capture(2)), 0);
    ASSERT_TRUE(waitForEnds(3));
    // Identity 1 ends twice, once with its picture and once with the frame that nobody requested.
    EXPECT_THAT(ends(),
                testing::UnorderedElementsAre(Message{kResult, 1}, Message{kReleaseImages, 1}, Message{kResult, 2}));
}

// Others come in between, also with their frames.
TEST_F(CaptureManagerTest, SecondStagesJoinTheirOwnCapture) {
    standin::Phone phone;
    configure(phone, R"("com.kelmar.vyn.support.reprocess": {"type": "int", "value": [1]})");
    for (const char* mode : {"professional", "night"}) {
        SCOPED_TRACE(mode);
        const KV twoStages{{"capture_mode", mode}, {"capture_algo_list", "vyn_algo_supernight"}};
        create();
        init(twoStages);
        const size_t before = standin::liveBuffers();
        // Both stages of a capture use the same parameters, so only the identity tells which
        // capture a second stage belongs to.
        const auto inTwoStages = [&](int64_t identity) { return capture(identity, twoStages); };
        std::vector<Message> expected;
        // Waits and then compares the whole list, order included. Captures are taken one after
        // another where it is used, so their order is fixed.
        const auto expectResult = [&](int64_t identity) {
            expected.push_back({kResult, identity});
            ASSERT_TRUE(waitForEnds(expected.size()));
            EXPECT_EQ(ends(), expected);
        };
        // Adds frames without a start. The identity of a finished first stage is enough to open
        // the second.
        const auto takeSecondStage = [&](int64_t identity) {
            for (int i = 1; i <= 2; ++i) ASSERT_EQ(add(inTwoStages(identity), frame(i)), 0);
            ASSERT_EQ(request(inTwoStages(identity)), 0);
        };

        for (const int64_t identity : {1, 2}) {
            take(inTwoStages(identity));
            expectResult(identity);
        }
        take(capture(3));
        expectResult(3);
        // Captures 2 and 3 have ended in between, yet the frames find their way back to 1.
        takeSecondStage(1);
        expectResult(1);
        EXPECT_EQ(add(inTwoStages(1), frame(3)), -1) << "there is no third stage";

        // Capture 4 is open with one frame when the second stage of 2 arrives. That stage must
        // neither cancel 4 nor take its place, so 4 gets its second frame and its own request
        // afterwards.
        ASSERT_EQ(manager->startCapture(capture(4), 0), 0);
        ASSERT_EQ(add(capture(4), frame(1)), 0);
        takeSecondStage(2);
        ASSERT_EQ(add(capture(4), frame(2)), 0);
        ASSERT_EQ(request(capture(4)), 0);
        ASSERT_TRUE(waitForEnds(6));
        manager.reset();
        // These two overlap, so either may end first and the comparison below ignores the order.
        expected.insert(expected.end(), {{kResult, 2}, {kResult, 4}});
        EXPECT_THAT(ends(), testing::UnorderedElementsAreArray(expected));
        EXPECT_EQ(standin::liveBuffers(), before);
    }
}

// The algorithm takes its time to choose the base frame, the client goes on.
TEST_F(Captures, OfTheNextStartWaitForTheirOwnEnd) {
    std::atomic<PictralData*> pending{nullptr};
    void (*done)(PictralData*) = nullptr;
    auto& control = testalgos::control();
    control.preprocess = [&](PictralData* data, void (*callback)(PictralData*)) {
        // Only capture 1 is held back; the others are answered at once.
        if (data->identity != 1) {
            callback(data);
        } else {
            // Stored before `pending`, which is atomic: whoever sees the data there also sees the
            // callback.
            done = callback;
            pending = data;
        }
        return 0;
    };
    control.offered[testalgos::PREPROCESS][ALGO_TYPE_MFLL] = true;
    // Created anew after the offer was changed, so that the manager finds an algorithm with
    // pre-processing.
    create();
    init({{"capture_mode", "professional"}, {"capture_algo_list", "vyn_algo_mfll"}});
    const KV serial{{"capture_mode", "professional"}, {"is_vyn_parallel_mode", "0"}, {"quick_jpeg", "1"}};
    while (!manager->isIdle()) std::this_thread::yield();

    // Returns while the pre-processing is still open. This leaves capture 1 requested but without
    // an answer.
    take(capture(1, serial));
    ASSERT_NE(pending, nullptr);
    const KV second = capture(2, serial);
    // The start and a frame of capture 2 are accepted although 1 has not finished, and no end may
    // be reported for either yet.
    ASSERT_EQ(manager->startCapture(second, 0), 0);
    ASSERT_EQ(add(second, frame(1)), 0);
    manager->stop(0, {});  // must not lose its wake-up while it is held back
    EXPECT_TRUE(ends().empty());

    // The answer comes from a thread of its own, as it would from an algorithm, and is joined so
    // that the call is complete before the wait.
    std::thread([&] { done(pending); }).join();
    ASSERT_TRUE(waitForEnds(1));
    EXPECT_EQ(ends().back(), (Message{kResult, 1}));
    ASSERT_EQ(add(second, frame(2)), 0);
    ASSERT_EQ(request(second), 0);
    manager.reset();
    EXPECT_THAT(ends(), ElementsAre(Message{kResult, 1}, Message{kResult, 2}));
    // The function refers to variables of this test and must not outlive them.
    control.preprocess = nullptr;
}

// A start that waited for the pre-processing of another capture finds the queue full.
TEST_F(Captures, ThatFindNoPlaceInTheQueueAreToldOf) {
    // One capture occupies the algorithm and 79 wait behind it, the last of these still in
    // pre-processing. Number 81 is the one too many.
    constexpr int64_t kWaiting = 80, kLast = kWaiting + 1;
    auto& control = testalgos::control();
    void (*done)(PictralData*) = nullptr;
    PictralData* pending = nullptr;
    control.preprocess = [&](PictralData* data, void (*callback)(PictralData*)) {
        // Answers at once for all but capture 80, whose callback and data are kept for later.
        if (data->identity != kWaiting) return callback(data), 0;
        done = callback;
        pending = data;
        return 0;
    };
    control.offered[testalgos::PREPROCESS][ALGO_TYPE_MFLL] = true;
    std::promise<void> goOn;
    control.on(testalgos::PROCESS, ALGO_TYPE_MFLL,
               {.run = [begun = goOn.get_future().share()](PictralData*) { return begun.wait(), 0; }});
    create();
    const KV serial{{"capture_mode", "professional"}, {"is_vyn_parallel_mode", "0"}, {"quick_jpeg", "1"}};
    init(with(serial, {{"capture_algo_list", "vyn_algo_mfll"}}));

    image_info_t image = frame(1);
    // Takes a capture of 24 frames that all use one buffer, so 81 captures need little memory.
    // Each frame brings its own reference, which the manager has to give back.
    const auto takeShared = [&](int64_t identity) {
        const KV params = capture(identity, serial);
        ASSERT_EQ(manager->startCapture(params, 0), 0);
        for (int i = 0; i < 24; ++i) {
            image_info_t shared;
            shared.frameId = i;
            // The same number is used below to ask how many buffers this client has in the
            // manager.
            shared.hash = 7;
            VYN_BUFFER_ACQUIRE(shared.imageBuffer = image.imageBuffer);
            ASSERT_EQ(add(params, shared), 0);
        }
        ASSERT_EQ(request(params), 0);
    };
    takeShared(1);
    // The first capture must have left the queue and reached the algorithm before the rest are
    // counted against the limit.
    ASSERT_TRUE(control.waitForCall("process mfll"));
    for (int64_t identity = 2; identity <= kLast; ++identity) takeShared(identity);
    // The refused capture ends with its images returned, and it is the only end while the
    // algorithm is blocked.
    EXPECT_THAT(ends(), ElementsAre(Message{kReleaseImages, kLast}));
    // 24 frames for each of 80 captures, 1920 in all; those of number 81 are no longer counted.
    EXPECT_EQ(manager->getHoldBuffers(7), 24 * kWaiting);

    ASSERT_NE(pending, nullptr);
    // Completes the pre-processing of capture 80 first and then lets the algorithm go, so that all
    // captures can end.
    done(pending);
    goOn.set_value();
    EXPECT_TRUE(waitForEnds(kLast));
    manager.reset();
    // Only the reference of this test is left of nearly two thousand.
    EXPECT_EQ(standin::stateOf(image.imageBuffer).references, 1);
    release(image);
    control.preprocess = nullptr;
    control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {});
}

// Algorithms know the client object by its address.
TEST_F(Captures, KeepTheirClientObjectThroughAModeSwitch) {
    auto& control = testalgos::control();
    while (!manager->isIdle()) std::this_thread::yield();
    ASSERT_EQ(manager->startCapture(capture(1), 0), 0);
    // Drops earlier records, so that a client object that went during the setup is not taken for
    // this one.
    control.forgetCalls();
    // Starts filled, so the final check fails if the end of processing was not seen. Otherwise an
    // untouched list would pass for an empty one.
    std::vector<std::string> goneBefore{"not asked"};
    control.seeRecord = [&](const std::string& call, PictralData*) {
        if (call == "client.afterProcess") goneBefore = control.calls({"client.gone"});
    };
    // Switches the mode while capture 1 is open. The old client object has to stay until that
    // capture has been processed, and go only then.
    init({{"capture_mode", "portrait"}});
    ASSERT_EQ(add(capture(1), frame(1)), 0);
    ASSERT_EQ(request(capture(1)), 0);
    ASSERT_TRUE(control.waitForCall("client.gone")) << "it must go before the next initialisation";
    EXPECT_TRUE(goneBefore.empty());
}

TEST_F(Captures, CountTheClientsBuffersWhileTheyLast) {
    // An impossible count, so the test fails if the processing is not reported at all.
    int held = -1;
    testalgos::control().seeRecord = [&](const std::string& call, PictralData*) {
        if (call == "client.beforeProcess") held = manager->getHoldBuffers(7);
    };
    take(capture(1));
    ASSERT_TRUE(waitForEnds(1));
    ASSERT_TRUE(testalgos::control().waitForCall("client.afterProcess"));
    // Both frames of the capture are held while it is processed, and none afterwards.
    EXPECT_EQ(held, 2);
    EXPECT_EQ(manager->getHoldBuffers(7), 0);
    runtime_info_t info;
    EXPECT_EQ(manager->getRuntimeInfo(info), 0);
    EXPECT_EQ(info.mInputMemSize, 0);
}

// The governor learns from its emptied list that the algorithms go.
TEST_F(Captures, LetDeferredTeardownsWaitForTheirTimer) {
    standin::Phone phone;
    configure(phone, R"("com.kelmar.algo.uninit.delay.time": {"type": "int", "value": [1]})");
    create();
    init();
    take(capture(1));
    ASSERT_TRUE(testalgos::control().waitForCall("client.afterProcess"));
    // The first round asks for the teardown while the delay of one second may still run, the
    // second 1.5 seconds later when it is over. The list must be emptied both times.
    for (const bool hasTimerRunOut : {false, true}) {
        if (hasTimerRunOut) std::this_thread::sleep_for(std::chrono::milliseconds(1500));
        // The manager gets the addresses of both list and mutex, so they have to last until the
        // teardown is through.
        std::mutex mutex;
        KV list{{"capture_mode", "common"}, {"camera_id", "0"}, {"init_for_defer_job", "1"}};
        manager->deinit(list, true, &mutex);
        EXPECT_NE(manager->popDeinitParams(), nullptr);
        // Waits up to 200 * 20 milliseconds, four seconds, well above the delay.
        for (int i = 0; i < 200 && manager->popDeinitParams(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        ASSERT_EQ(manager->popDeinitParams(), nullptr);
        // The list is emptied by another thread, so it is read under the mutex that was handed
        // over with it.
        const std::lock_guard lock(mutex);
        EXPECT_TRUE(list.empty());
    }
}

// The timer runs out again while its last expiry still waits, for a long capture or a long initialisation.
TEST_F(Captures, EndADeferredTeardownOnceThoughItsTimerRunsOutTwice) {
    standin::Phone phone;
    configure(phone, R"("com.kelmar.algo.uninit.delay.time": {"type": "int", "value": [1]})");
    create();
    init();
    std::mutex mutex;
    KV list{{"capture_mode", "common"}, {"camera_id", "0"}, {"init_for_defer_job", "1"}};
    {
        // Holds the mutex of the list, so the teardown of the first expiry cannot finish.
        const std::lock_guard busy(mutex);
        manager->deinit(list, true, &mutex);
        // Longer than the delay of one second: the timer runs out here, and a second time after
        // the capture below.
        std::this_thread::sleep_for(std::chrono::milliseconds(1200));
        take(capture(1));  // arms the timer again
        ASSERT_TRUE(testalgos::control().waitForCall("client.afterProcess"));
        std::this_thread::sleep_for(std::chrono::milliseconds(1200));
    }
    // The mutex is free now and the held-up teardown can proceed. Both expiries together may take
    // the parameters only once.
    for (int i = 0; i < 200 && manager->popDeinitParams(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(manager->popDeinitParams(), nullptr);
    // The manager must still work after the doubled expiry, so another capture is taken and has to
    // end.
    take(capture(2));
    ASSERT_TRUE(waitForEnds(2));
}

}  // namespace
