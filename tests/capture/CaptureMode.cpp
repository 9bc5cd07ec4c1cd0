// Captures from their start to their end.

#include "capture/CaptureTest.h"

#include "base/VYNTimer.h"

#include <pictral/AlgoUnitStatusMgr.h>
#include <pictral/FrameKeepers.h>
#include <pictral/VYNDump.h>

#include <fcntl.h>
#include <system/camera_metadata.h>
#include <unistd.h>

#include <chrono>
#include <climits>
#include <csignal>
#include <cstdio>
#include <future>
#include <set>
#include <thread>

namespace {

using namespace std::chrono_literals;
using android::pipeline::DataFrame;
using android::pipeline::ProcPipeline;
using testalgos::pipelineRecord;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

class Captures : public CaptureTest {};

TEST_F(Captures, AreMergedWithTheirLastFrameAndDeliveredAtTheirEnd) {
    bind();
    start(3);
    frame(1);
    frame(2);
    // Two of three frames are there. The merge starts with the third and doesn't wait for the end
    // of the capture.
    EXPECT_THAT(control.calls({"process"}), IsEmpty());
    frame(3);
    // The merge runs on another thread, so the test waits for its call before it looks at the
    // manager.
    ASSERT_TRUE(control.waitForCall("process mfll"));
    EXPECT_EQ(manager.trackedCaptures(), 1u);

    EXPECT_TRUE(end());
    EXPECT_THAT(control.calls({"process", "deliver", "trigger.capture"}),
                ElementsAre("trigger.captureStart", "trigger.captureRecord", "process mfll", "process ai_deblur",
                            "deliver", "trigger.captureEnd"));
    // Type 0 brings a picture, type 7 closes a capture that has none. A capture sends exactly one
    // of them.
    ASSERT_EQ(messages(0).size(), 1u);
    EXPECT_EQ(messages(0)[0].results[0].timeStamp, identity);
    EXPECT_THAT(messages(7), IsEmpty());
    EXPECT_EQ(errors(), "");
    EXPECT_EQ(manager.trackedCaptures(), 0u);
}

TEST_F(Captures, MayBringTheirFramesWithTheEnd) {
    bind();
    // Frames are no longer sent one by one; the request that ends the capture carries them all.
    always = {{"need_call_add_frame", "0"}};
    start(2);
    const auto request = command();
    addFrame(*request, 1);
    addFrame(*request, 2);
    AHardwareBuffer* const first = request->vynInputBuff[0].imageBuffer;
    int frames = 0;
    control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* record) {
                   // Comparing the address shows that the algorithm gets the very buffer of the
                   // request and not a copy. A mismatch turns the count into -1.
                   frames = record->vynInputBuff[0].imageBuffer == first ? record->frameNum : -1;
                   return 0;
               }});
    EXPECT_TRUE(manager.endCapture(request.get()));
    EXPECT_EQ(frames, 2);
    EXPECT_EQ(messages(0).size(), 1u);
    // The manager owns the buffer now and has cleared the caller's slot, so it isn't released
    // twice.
    EXPECT_EQ(request->vynInputBuff[0].imageBuffer, nullptr) << "handed over";
}

// With 2 of 3 frames no merge runs, but one of the frames is delivered as the picture and the gap
// is reported as an error. With no frame at all only the closing message is left. A cancelled
// capture reports no error, since the missing frames were not wanted any more.
TEST_F(Captures, EndWithOneMessageWhateverIsMissing) {
    struct Case {
        const char* what;
        int frames, expected, message;
        const char* error;
        bool cancelled;
        bool pipelines;
    };
    const Case cases[] = {
        {"a frame", 2, 3, 0, "82:2", false, true},
        {"all frames", 0, 3, 7, "82:2", false, true},
        {"all frames of a capture without algorithms", 0, 0, 7, "82:3", false, false},
        {"pipelines", 1, 1, 0, "", false, false},
        {"the wish for it", 1, 3, 7, "", true, true},
    };
    bind();
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        control.pipelines = nullptr;
        // Leaves the list empty, so the capture has no algorithm to run and its frame is the
        // picture as it came.
        if (!test.pipelines) control.pipelines = [](PictralData*, std::vector<ProcPipeline>*) {};
        // Messages pile up over the cases, so each case compares with the counts before it.
        const size_t before[] = {messages(0).size(), messages(7).size()};
        start(test.expected);
        for (int i = 0; i < test.frames; ++i) frame(i);
        end(test.cancelled ? kCancel : KV());
        EXPECT_EQ(messages(0).size() - before[0], test.message == 0);
        EXPECT_EQ(messages(7).size() - before[1], test.message == 7);
        EXPECT_EQ(messages(test.message).back().results[0].timeStamp, identity);
        EXPECT_EQ(errors(), test.error);
        EXPECT_EQ(manager.trackedCaptures(), 0u);
        ++identity, ++sequence;
    }
    // Holds for the whole table: no case had both a full set of frames and pipelines to run.
    EXPECT_THAT(control.calls({"process"}), IsEmpty());
    EXPECT_THAT(control.calls({"pipelines.unfinished"}), Contains("pipelines.unfinished mergeFrames postProc"));
}

// The frames differ in their exposure, and the darkest came first.
TEST_F(Captures, ShowTheMostUsualFrameWhenThePictureIsLost) {
    bind();
    for (const bool isTogether : {false, true}) {
        SCOPED_TRACE(isTogether);
        always = {{"need_call_add_frame", isTogether ? "0" : "1"}};
        control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.run = [](PictralData* record) {
                       // Gives the frames -12, -6 and 0. The last one has the usual exposure, so
                       // frame 3 has to replace the lost picture.
                       for (int i = 0; i < 3; ++i) record->vynInputBuff[i].evValue = 6 * (i - 2);
                       // Empties the first slot, from which the picture would be taken. The
                       // algorithm still returns success, so the loss shows only in the missing
                       // buffer.
                       BufferRef(std::exchange(record->vynInputBuff[0].imageBuffer, nullptr));
                       return 0;
                   }});
        start(3);
        const auto request = command();
        // Both ways of handing over frames must lead to the same replacement: all with the end, or
        // one by one.
        for (int i = 1; i <= 3; ++i) isTogether ? void(addFrame(*request, i)) : frame(i);
        EXPECT_TRUE(manager.endCapture(request.get()));
        EXPECT_EQ(messages(0).back().results[0].image.frameId, 3);
        EXPECT_EQ(errors(), "82:3");
        ++identity, ++sequence;
    }
    control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {});
}

TEST_F(Captures, WithoutAStartAreClosed) {
    bind();
    frame(1);
    EXPECT_EQ(manager.trackedCaptures(), 0u);
    // There is nothing to end, but the caller still gets a closing message and an error, so it
    // doesn't wait for a picture.
    EXPECT_FALSE(end());
    ASSERT_EQ(messages(7).size(), 1u);
    EXPECT_EQ(errors(), "82:3");
    // A frame of a burst opens its capture by itself, without a start.
    frame(1, 0, {{"burst_shot", "1"}});
    EXPECT_EQ(manager.trackedCaptures(), 1u);
    EXPECT_TRUE(end());
    EXPECT_EQ(messages(0).size(), 1u);
}

TEST_F(Captures, GoOnAfterAFailedAlgorithm) {
    bind();
    // The failure is only recorded, as the number of the algorithm and its result. The later
    // algorithm and the delivery still run.
    control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.result = -5});
    start(1);
    frame(1);
    EXPECT_TRUE(end());
    EXPECT_THAT(control.calls({"process", "deliver"}), ElementsAre("process mfll", "process ai_deblur", "deliver"));
    EXPECT_EQ(errors(), "23:-5");
}

TEST_F(Captures, RunPipelinesWhosePredecessorNeverExisted) {
    bind();
    control.pipelines = [](PictralData*, std::vector<ProcPipeline>* out) {
        // The last argument names what has to finish first. Nothing is called "nobody", so this
        // counts as done; waiting for it would block the end for ever.
        auto record = pipelineRecord("lost", {{SUB_ALGO_POST_PROCESS, ALGO_FUNC_PROCESS}}, {"nobody"});
        out->emplace_back(record);
    };
    start(1);
    frame(1);
    EXPECT_TRUE(end());
    EXPECT_THAT(control.calls({"deliver"}), ElementsAre("deliver"));
    EXPECT_EQ(messages(0).size(), 1u);
    EXPECT_EQ(errors(), "");
}

TEST_F(Captures, AreFoundUnderNoKeyAfterTheyEnded) {
    bind();
    start(1);
    frame(1);
    // The cancel carries another identity but the same sequence id. The capture is found all the
    // same, and afterwards neither identity may lead to it.
    identity = 71;
    cancel();
    identity = 70;
    EXPECT_EQ(manager.getAlgoCaptureProcessDataInfo(70LL), nullptr);
    EXPECT_EQ(manager.getAlgoCaptureProcessDataInfo(71LL), nullptr);
    manager.stopDeferJob(0, true);
    // The sequence id is used again, so anything left of the cancelled capture would disturb this
    // one.
    start(1);
    frame(1);
    EXPECT_TRUE(end());
    EXPECT_EQ(messages(0).size(), 1u);
}

// In the manager's pool, in the second one and in one of the capture's own, or all in the first.
TEST_F(Captures, OverlapWithoutWaitingForEachOther) {
    bind();
    for (const bool hasThreads : {false, true}) {
        SCOPED_TRACE(hasThreads);
        std::promise<void> release;
        // Shared, because two captures wait for the same release.
        const std::shared_future<void> released = release.get_future().share();
        control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* record) {
                       // Captures 1 and 2 hang in their merge while the third passes through.
                       if (record->identity < 3) released.wait();
                       return 0;
                   }});
        const size_t before = messages(0).size();
        std::set<VYNThreadPool*> pools;
        // Without new threads no further pool can be set up, and the three captures have to share
        // the first one.
        standin::failThreads(0, hasThreads ? 0 : INT_MAX);
        for (identity = sequence = 1; identity <= 3; ++identity, ++sequence) {
            start(1);
            pools.insert(manager.getAlgoCaptureProcessDataInfoBySeqId(sequence)->mThreadPool);
            frame(1);
        }
        standin::failThreads(0, 0);
        EXPECT_EQ(pools.size(), hasThreads ? 3u : 1u);
        EXPECT_TRUE(pools.contains(&pool));
        identity = sequence = 3;
        // Returns while the other two still hang, which proves that they don't hold it up.
        EXPECT_TRUE(end());
        EXPECT_EQ(messages(0).size() - before, 1u);
        // Has to come before the ends below, which wait for the merges of their captures.
        release.set_value();
        for (identity = sequence = 1; identity < 3; ++identity, ++sequence) EXPECT_TRUE(end());
        EXPECT_EQ(messages(0).size() - before, 3u);
        pool.waitAllWorkDone();  // its threads leave their jobs after the captures' end
    }
}

TEST_F(Captures, LeftOpenAreReleasedWithTheManager) {
    bind();
    start(2);
    frame(1);
    // One capture of a parallel mode and one of a serial mode stay open, so that both kinds are
    // released.
    mode = CAP_MODE_PROFESSIONAL;
    ++identity, ++sequence;
    start(2);
    frame(1);
    EXPECT_EQ(manager.trackedCaptures(), 2u);
    manager.uninit();
    EXPECT_EQ(manager.trackedCaptures(), 0u);
    // The lookup of the algorithm side must forget the capture too, or it would lead to a released
    // record.
    EXPECT_EQ(algos->getAlgoCaptureProcessDataInfo(static_cast<long long>(identity)), nullptr);
}

TEST_F(Captures, ThatHangEndTheProcess) {
    // The statement below runs in a process of its own, which is why it binds and starts
    // everything itself. The merge takes ten seconds against a limit of one.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(
        {
            android::g_vynTimerSeconds[VYN_TIMER_PROCESS] = 1;
            bind();
            control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.delayMs = 10'000});
            start(1);
            frame(1);
            end();
        },
        testing::KilledBySignal(SIGABRT), "parallel_proc_unit_mergeFrames_PROCESS_.*_capMode:0_tid:");
}

// ---- frames

class Frames : public CaptureTest {};

// Two cameras double the count: 4 frames become 8 in portrait mode or with fusion. Motion blur
// alone or the feature type keeps portrait at one camera, but fusion outweighs both. The sum is
// capped at 24, so 20 frames with fusion give 24 and not 40.
TEST_F(Frames, AreExpectedFromEachCameraThatTheCaptureUses) {
    struct Case {
        VYNCapMode mode;
        std::vector<AlgoType> list;
        int frames, feature, expected;
    };
    const Case cases[] = {
        {CAP_MODE_PORTRAIT, {}, 4, 0, 8},
        {CAP_MODE_PORTRAIT, {ALGO_TYPE_MOTION_BLUR}, 4, 0, 4},
        {CAP_MODE_PORTRAIT, {}, 4, FEATURE_TYPE_TRIZ2D, 4},
        {CAP_MODE_PORTRAIT, {ALGO_TYPE_FUSION}, 4, FEATURE_TYPE_TRIZ2D, 8},
        {CAP_MODE_COMMON, {ALGO_TYPE_FUSION, ALGO_TYPE_MOTION_BLUR}, 4, 0, 8},
        {CAP_MODE_COMMON, {}, 4, 0, 4},
        {CAP_MODE_COMMON, {ALGO_TYPE_FUSION}, 20, 0, 24},
    };
    bind();
    for (const Case& test : cases) {
        SCOPED_TRACE(&test - cases);
        mode = test.mode;
        list = test.list;
        start(test.frames, {{"capture_feature_type", std::to_string(test.feature)}});
        EXPECT_EQ(manager.getAlgoCaptureProcessDataInfoBySeqId(sequence)->mPictralData->frameNum, test.expected);
        cancel();
        ++identity, ++sequence;
    }
}

TEST_F(Frames, CountOnceWithTheirTuningData) {
    bind();
    for (const bool awaited : {false, true}) {
        SCOPED_TRACE(awaited);
        always = {{"is_tuning_data", awaited ? "1" : "0"}};
        // Otherwise the merge of the first round would satisfy or break the checks of the second.
        control.forgetCalls();
        start(2);
        frame(1);
        frame(1, IMAGE_ROLE_MAIN_TDATA);
        frame(2, IMAGE_ROLE_MAIN_TDATA);
        // Three buffers have arrived for two frames, but the second image is missing. The pause
        // gives a merge that counts buffers instead of frames time to show itself.
        std::this_thread::sleep_for(20ms);
        EXPECT_THAT(control.calls({"process"}), IsEmpty());
        frame(2);
        EXPECT_TRUE(control.waitForCall("process mfll"));
        EXPECT_TRUE(end());
        ++identity, ++sequence;
    }
}

// Metadata may name a camera that takes no part, and frames may be missing.
TEST_F(Frames, OfAnotherCameraThanTheNamedOneBecomeThePicture) {
    bind();
    // Names a camera from which no image comes, so the picture has to be taken from the frames
    // that exist.
    always = {{"master_role", std::to_string(IMAGE_ROLE_THIRD)}};
    std::vector<int64_t> merged;
    control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* record) {
                   for (int i = 0; i < record->frameNum; ++i)
                       merged.push_back(record->vynInputBuff[i].imageBuffer ? record->vynInputBuff[i].frameId : 0);
                   return 0;
               }});
    for (const int frames : {4, 3}) {
        start(4);
        for (int i = 1; i <= frames; ++i) {
            frame(i);
            frame(i, IMAGE_ROLE_AI_DEPTH);  // which belongs to the one that is named
        }
        EXPECT_TRUE(end());
        // Stays the same in the second round: with 3 of 4 frames no merge runs and nothing is
        // added. The picture must be there nevertheless, as the checks below show.
        EXPECT_THAT(merged, ElementsAre(1, 2, 3, 4));
        ASSERT_FALSE(messages(0).empty());
        EXPECT_NE(messages(0).back().results[0].imageWidth, 0u);
        EXPECT_EQ(messages(0).back().results[0].timeStamp, identity);
        ++identity, ++sequence;
    }
}

TEST_F(Frames, SentAheadCompleteTheirOwnSteps) {
    bind();
    control.pipelines = [](PictralData*, std::vector<ProcPipeline>* out) {
        // The step waits for the frame number 1 that is sent ahead. Numbers start at 0, so this is
        // the second frame.
        auto record = pipelineRecord("early", {{SUB_ALGO_POST_PROCESS, ALGO_FUNC_PROCESS}}, {"receivePreSendFrameNo1"});
        out->emplace_back(record);
    };
    start(2);
    for (int i = 0; i < 2; ++i) {
        // Checked before each frame is sent, so the first frame alone must not set off the
        // delivery.
        EXPECT_THAT(control.calls({"deliver"}), IsEmpty());
        const auto record = command();
        addFrame(*record, i);
        EXPECT_TRUE(manager.sendFrameBuff2Algo(record.get()));
    }
    // Comes before the end of the capture, as the step depends on nothing but the early frame.
    EXPECT_TRUE(control.waitForCall("deliver"));
    EXPECT_TRUE(end());
}

TEST_F(Frames, BeyondTheLastSlotAreReported) {
    bind();
    start(24);
    // Fills the 24 slots and sends one more. The extra frame is reported but must not harm the
    // capture, which still delivers its picture.
    for (int i = 0; i < 25; ++i) frame(i);
    KV codes;
    bool trigger = false;
    VYNErrorCode::getErrorCodeList(codes, trigger);
    EXPECT_EQ(VYNParamsHolder::get(codes, "framework_error_code"), "10000:102,103");
    EXPECT_TRUE(end());
    EXPECT_EQ(messages(0).size(), 1u);
}

// Those that fit no recorded frame stay.
TEST_F(Frames, GiveWayToRecordedOnes) {
    const std::string folder = "/data/recorded/";
    snprintf(VYNDump::mDumpPath, sizeof(VYNDump::mDumpPath), "%s", folder.c_str());
    // Turns on the replacement of frames by recorded ones, together with the folder set above.
    standin::property("persist.vendor.camera.capture.debug.mode", "2");
    bind();

    const auto sample = command();
    {
        // The file name has to carry the row stride and the number of lines that the buffer really
        // has. They are known only after the allocation, so they are read from a sample.
        const PlaneLock lock(addFrame(*sample, 1).imageBuffer, kLockRead);
        const VynBufferPlane& plane = lock.planes.planes[0];
        const std::string image = folder + "IMG_" + std::to_string(plane.rowStride) + "x" +
                                  std::to_string(plane.scanline) + "_role_0_index_0.yuv";
        phone.file(image.c_str(), std::string(lock.planes.size, 'r'));
    }
    const std::string metadata = folder + "META_role_0_index_0.bin";
    // Room for one entry, the sensitivity that tells recorded metadata from the metadata of the
    // frame.
    camera_metadata* const recorded = allocate_camera_metadata(1, 8);
    const int32_t iso = 800;
    add_camera_metadata_entry(recorded, ANDROID_SENSOR_SENSITIVITY, &iso, 1);
    ASSERT_GT(VYNMetadata::dumpMetadata(recorded, metadata.c_str()), 0);
    free_camera_metadata(recorded);

    start(2);
    frame(1);
    frame(2);
    // Has to be read before the capture ends, since the record goes with it.
    const PictralData& copy = *manager.getAlgoCaptureProcessDataInfoBySeqId(sequence)->mPictralData;
    for (const int i : {0, 1}) {
        const PlaneLock lock(copy.vynInputBuff[i].imageBuffer, kLockRead);
        // Only index 0 was recorded. The first frame therefore shows the bytes and the sensitivity
        // of the files, and the second stays as it came.
        EXPECT_EQ(lock.planes.planes[0].data[5] == 'r', i == 0);
        EXPECT_EQ(VYNMetadata::getValue(copy.logicMetadata[i], ANDROID_SENSOR_SENSITIVITY, 0), i == 0 ? iso : 0);
    }
    EXPECT_TRUE(end());
}

// ---- serial modes

class SerialCaptures : public CaptureTest {
protected:
    // In this mode algorithms run one after the other when the capture ends, not as soon as the
    // frames are complete.
    SerialCaptures() { mode = CAP_MODE_PROFESSIONAL; }
};

TEST_F(SerialCaptures, RunTheirAlgorithmsAtTheEnd) {
    bind();
    const auto user = command();
    // Serial modes need a registered user, whose initialisation makes the algorithms ready. The
    // second capture below shows what happens without one.
    manager.doInit(user.get());
    start(2);
    frame(1);
    frame(2);
    EXPECT_THAT(control.calls({"process"}), IsEmpty());
    EXPECT_TRUE(end());
    EXPECT_THAT(control.calls({"process"}), ElementsAre("process mfll", "process ai_deblur"));
    EXPECT_EQ(messages(0).size(), 1u);
    EXPECT_EQ(errors(), "");
    EXPECT_EQ(manager.trackedCaptures(), 0u);
    manager.doDeinit(user.get());

    ++identity, ++sequence;
    start(1);
    frame(1);
    control.forgetCalls();
    // The capture succeeds with its frame as the picture, while each algorithm reports -1 and none
    // is called.
    EXPECT_TRUE(end());
    EXPECT_THAT(control.calls({"process"}), IsEmpty());
    EXPECT_EQ(messages(0).size(), 2u);
    EXPECT_EQ(errors(), "23:-1;44:-1") << "no user of the algorithms is left";
}

TEST_F(SerialCaptures, MayComeInTwoStages) {
    configure(R"("com.kelmar.vyn.support.reprocess": {"type": "int", "value": [1]})");
    bind();
    list = {ALGO_TYPE_SUPERNIGHT};
    const auto user = command();
    manager.doInit(user.get());
    const KV stored{{"capture_job_type", "1"}};
    // An ordinary capture, a cancelled one and a stored one. Only the first keeps its record for a
    // second stage, so the other two leave the loop early and may use the same identity one after
    // the other.
    for (const KV& params : {KV(), kCancel, stored}) {
        SCOPED_TRACE(params.empty() ? "" : params.front().key);
        start(1);
        frame(1);
        end(params);
        EXPECT_EQ(manager.trackedCaptures(), 0u) << "nothing of it is in progress";
        EXPECT_EQ(standin::liveBuffers(), 1u) << "only the encoder's";
        // Not being tracked doesn't mean being gone: the record waits under its sequence id for
        // more frames.
        EXPECT_EQ(manager.getAlgoCaptureProcessDataInfoBySeqId(sequence) != nullptr, params.empty())
            << "a cancelled or a stored capture has no second stage";
        if (!params.empty()) continue;
        EXPECT_TRUE(manager.isReprocCapture(command().get()));
        // Starts the second stage and drops the frames of the first; the next frame is added to
        // it. Hence two buffers and not three.
        frame(2);
        frame(3);
        const auto* record = manager.getAlgoCaptureProcessDataInfoBySeqId(sequence);
        EXPECT_EQ(record->mVYNCapBufferMgr->getBufferNum(CAMERA_TYPE_BOTH), 2) << "only the first frame restarts it";
        EXPECT_TRUE(manager.isReprocCapture(command().get()));
        EXPECT_TRUE(end());
        EXPECT_EQ(manager.trackedCaptures(), 0u);
        ++identity, ++sequence;
    }
    // Two pictures from the two stages of the first capture, none from the cancelled one and one
    // from the stored one.
    EXPECT_EQ(messages(0).size(), 3u);
    manager.doDeinit(user.get());
}

// ---- users of the algorithms

class AlgorithmUsers : public CaptureTest {};

// Users are counted. The first one initialises the algorithm, and only when the last one leaves is
// the auxiliary part released. The algorithm itself stays initialised until the status manager is
// told to release everything.
TEST_F(AlgorithmUsers, InitialiseOnceAndReleaseWithTheLast) {
    for (const auto word : {testalgos::AUX_INIT, testalgos::AUX_UNINIT, testalgos::ADD_SERIAL_USER})
        control.offered[word][ALGO_TYPE_MFLL] = true;
    bind();
    list = {ALGO_TYPE_MFLL};
    mode = CAP_MODE_PROFESSIONAL;
    const auto user = command();
    manager.doInit(user.get());
    // Adds a second user but no call, as the list below shows.
    manager.doInit(user.get());
    EXPECT_THAT(control.calls(), ElementsAre("auxInit mfll", "init mfll", "addSerialUser mfll"));
    control.forgetCalls();
    manager.doDeinit(user.get());
    EXPECT_THAT(control.calls(), IsEmpty());
    manager.doDeinit(user.get());
    EXPECT_THAT(control.calls(), ElementsAre("auxUninit mfll"));
    AlgoUnitStatusMgr::getInstance()->executeAllAlgoUninitLocked(nullptr, nullptr);
    EXPECT_THAT(control.calls(), ElementsAre("auxUninit mfll", "uninit mfll"));

    control.forgetCalls();
    // The count must not fall below zero, or the next user wouldn't be seen as the first and
    // nothing would be initialised.
    manager.doDeinit(user.get());  // of nobody
    manager.doInit(user.get());
    EXPECT_THAT(control.calls(), ElementsAre("auxInit mfll", "init mfll"));
    manager.doDeinit(user.get());
}

TEST_F(AlgorithmUsers, OfParallelModesInitialiseAheadOnlyWhatIsConfigured) {
    // Selects the mode and the algorithm for which work is done ahead. Common mode doesn't match,
    // and in portrait mode only the listed algorithm is initialised.
    configure(R"("com.kelmar.vyn.preinitMode": {"type": "int", "value": [2]},
                 "com.kelmar.vyn.preinitAlgo": {"type": "int", "value": [44]})");
    bind();
    const auto common = command();
    manager.doInit(common.get());
    EXPECT_THAT(control.calls(), IsEmpty());
    manager.doDeinit(common.get());
    mode = CAP_MODE_PORTRAIT;
    const auto portrait = command();
    manager.doInit(portrait.get());
    EXPECT_THAT(control.calls(), ElementsAre("init ai_deblur"));
    manager.doDeinit(portrait.get());
}

// ---- deferred jobs

class Listener : public IVYNDeferJobStatusCallback {
public:
    // The listener writes into the same log as the algorithms, so tests can check the order of
    // both. The number is the count of algorithms handed over.
    void afterStopped(const std::vector<AlgoType>& algos, PictralData*) override {
        testalgos::control().note("job.stopped " + std::to_string(algos.size()));
    }
    void afterCanceled(PictralData*) override { testalgos::control().note("job.cancelled"); }
    void onPostProcess(PictralData* data) override {
        // One callback serves both outcomes; the parameter tells them apart.
        testalgos::control().note(data->param("defer_job_process_failed", false) ? "job.failed" : "job.delivered");
    }
    void onProcessDone(PictralData*) override { testalgos::control().note("job.done"); }
    void onProcessStart(PictralData*) override { testalgos::control().note("job.start"); }
    void wakeUpForNextJob(PictralData*) override {}
};

class DeferredJobs : public CaptureTest {
protected:
    // This parameter makes a deferred job of every capture that the tests below start.
    DeferredJobs() { always = {{"capture_job_type", "1"}}; }
    void bindWithListener() {
        bind();
        // Comes after bind(), since the manager is only set up there.
        manager.setNotifyDeferJobRunningStatusCallback(&listener);
    }
    // The merge of the job waits until it is told to cancel.
    void mergeUntilCancelled() {
        // The cancel call comes twice: with the status set it asks the algorithm to stop, and with
        // the status cleared it takes the request back. Each leaves its own note, so tests can see
        // that both happened.
        control.on(testalgos::CANCEL, ALGO_TYPE_MFLL, {.run = [this](PictralData* record) {
                       isCancelled = record->param("algo_cancel_status", false);
                       control.note(isCancelled ? "cancelled" : "withdrawn");
                       return 0;
                   }});
        control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.run = [this](PictralData*) {
                       while (!isCancelled) std::this_thread::sleep_for(1ms);
                       // The merge fails because it was broken off; tests check that this isn't
                       // taken for an ordinary failure after which the job goes on.
                       return -1;
                   }});
    }

    Listener listener;
    // Atomic, since the thread that stops the job writes it while the merge reads it.
    std::atomic<bool> isCancelled{false};
};

TEST_F(DeferredJobs, StopBetweenTheirUnits) {
    bindWithListener();
    // The algorithm offers to release its stopped work, so the listener gets one algorithm. In the
    // serial test below it isn't offered and the number is 0.
    control.offered[testalgos::RELEASE_STOPPED][ALGO_TYPE_MFLL] = true;
    always.push_back({"need_call_add_frame", "0"});
    mergeUntilCancelled();
    manager.doDeferJob(identity, mode);
    start(1);
    // Ending blocks until the job is through, so it needs a thread of its own while this one stops
    // the job.
    auto ended = std::async(std::launch::async, [this] { return end(); });
    ASSERT_TRUE(control.waitForCall("process mfll"));
    manager.stopDeferJob(identity, false);
    EXPECT_TRUE(ended.get());
    // Neither the second algorithm nor the delivery appears: the running unit is broken off and
    // the next ones are left out. The listener still hears that the job is done before it hears
    // that it stopped.
    EXPECT_THAT(control.calls({"process", "deliver", "job", "cancelled", "withdrawn"}),
                ElementsAre("job.start", "process mfll", "cancelled", "withdrawn", "job.done", "job.stopped 1"));
    EXPECT_THAT(messages(0), IsEmpty());
    EXPECT_EQ(messages(7).size(), 1u);
    EXPECT_EQ(manager.trackedCaptures(), 0u);
}

TEST_F(DeferredJobs, StopBetweenTheAlgorithmsOfSerialModes) {
    bindWithListener();
    mode = CAP_MODE_PROFESSIONAL;
    mergeUntilCancelled();
    const auto user = command();
    manager.doInit(user.get());
    const int fd = open("/dev/null", O_RDONLY);
    start(1);
    frame(1);
    // The descriptor is handed over with the end, and from then on the manager has to close it,
    // also when the job is stopped.
    auto ended = std::async(std::launch::async, [&] { return end({{"heif_fd", std::to_string(fd)}}); });
    ASSERT_TRUE(control.waitForCall("process mfll"));
    manager.stopDeferJob(identity, false);
    EXPECT_TRUE(ended.get());
    EXPECT_THAT(control.calls({"process", "job", "cancelled", "withdrawn"}),
                ElementsAre("job.start", "process mfll", "cancelled", "withdrawn", "job.done", "job.stopped 0"));
    EXPECT_EQ(messages(7).size(), 1u);
    EXPECT_EQ(manager.trackedCaptures(), 0u);
    // Fails only for a closed descriptor.
    EXPECT_EQ(fcntl(fd, F_GETFD), -1);
    manager.doDeinit(user.get());
}

TEST_F(DeferredJobs, OfTheInterruptListAreCancelledFirst) {
    // The merge is algorithm 23, so the job may be cancelled as a whole. The entries 500 and -1
    // must not get in the way.
    configure(R"("com.kelmar.vyn.interrupt.checklist": {"type": "int", "value": [23, 500, -1]})");
    bindWithListener();
    mergeUntilCancelled();
    start(1);
    frame(1);
    ASSERT_TRUE(control.waitForCall("process mfll"));
    manager.stopDeferJob(identity, false);
    EXPECT_TRUE(control.waitForCall("cancelled"));
    EXPECT_TRUE(end());
    // Unlike a plain stop, the listener is told of a cancelled job and not of a stopped one, and
    // only after the request to the algorithm was withdrawn.
    EXPECT_THAT(control.calls({"process", "deliver", "job.can", "job.stop", "withdrawn"}),
                ElementsAre("process mfll", "withdrawn", "job.cancelled"));
}

TEST_F(DeferredJobs, OfExemptAlgorithmsAndDeliveredOnesGoOn) {
    configure(R"("com.kelmar.vyn.interrrupt.exemption.list": {"type": "int", "value": [23]})");
    bindWithListener();
    // Stops the job from inside the message that delivers its picture, when there is nothing left
    // to stop.
    inCallback = [this](const Message& message) {
        if (message.type == 0) manager.stopDeferJob(identity, false);
    };
    control.on(testalgos::PROCESS, ALGO_TYPE_MFLL, {.run = [this](PictralData*) {
                   // Stops the job from inside its own merge. The algorithm is exempt, so no
                   // cancel call may follow and the picture still arrives.
                   manager.stopDeferJob(identity, false);
                   return 0;
               }});
    start(1);
    frame(1);
    EXPECT_TRUE(end());
    EXPECT_EQ(messages(0).size(), 1u);
    EXPECT_THAT(control.calls({"cancel", "job.stopped", "job.cancelled"}), IsEmpty());
}

TEST_F(DeferredJobs, WaitWhileTheyArePaused) {
    bindWithListener();
    // Pausing works without a job and also holds back the jobs that start later.
    manager.pauseDeferJob();
    EXPECT_THAT(messages(11), IsEmpty()) << "nobody to report";
    start(1);
    frame(1);
    std::this_thread::sleep_for(50ms);
    EXPECT_THAT(control.calls({"process"}), IsEmpty());
    manager.resumeDeferJob();
    EXPECT_TRUE(control.waitForCall("process mfll"));
    EXPECT_TRUE(end());
    EXPECT_EQ(messages(0).size(), 1u);
    // Only the resuming is reported, as there was no job yet at the time of the pause.
    EXPECT_EQ(messages(11).size(), 1u);
}

TEST_F(DeferredJobs, TellTheApplicationWhoIsPaused) {
    bindWithListener();
    // Static, because the callback below is a plain function without captures.
    static std::vector<std::string> told;
    // Binding has installed the callback of the fixture, so the manager is set up again with this
    // one.
    manager.uninit();
    manager.init(testalgos::library(), &pool, algos.get(),
                 [](int type, const std::vector<callback_data_t>& results, void*, const KV&) {
                     if (type != android::CALLBACK_MSG_REPORT_TRACKING) return;
                     // The parameter carries the address of a list as a number. The entries are
                     // copied during the call, so the test doesn't depend on how long that list
                     // lives.
                     const auto* result = reinterpret_cast<std::vector<std::string>*>(
                         VYNParamsHolder::get<long>(results[0].params, "cb_result_ptr"));
                     told.insert(told.end(), result->begin(), result->end());
                 });
    manager.doDeferJob(17, mode);
    manager.doDeferJob(5, mode);
    manager.pauseDeferJob();
    manager.resumeDeferJob();
    // The jobs were added as 17 and 5 but are reported in ascending order. The status is 1 for the
    // pause and 2 for the resuming.
    EXPECT_THAT(told, ElementsAre("identity", "5,17", "job_status", "1", "identity", "5,17", "job_status", "2"));
}

// Only where a later try may find more.
TEST_F(DeferredJobs, WithoutResultAreReportedAsFailed) {
    // Without the library or without any frame the job fails and stays silent about errors, since
    // a later try may succeed. One of two frames is all that will come, so it is delivered with an
    // error. A pipeline that only processes still ends in a delivered picture.
    const struct {
        const char* what;
        int frames, expected;
        bool hasLibrary, delivers;
        const char *end, *error;
    } cases[] = {
        {"the library", 1, 1, false, true, "job.failed", ""},
        {"all frames", 0, 1, true, true, "job.failed", ""},
        {"a frame", 1, 2, true, true, "job.delivered", "82:2"},
        {"a unit that delivers", 1, 1, true, false, "job.delivered", ""},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        bindWithListener();
        // Sets the manager up again without a library, after the binding has given it one.
        if (!test.hasLibrary) manager.init(nullptr, &pool, algos.get(), onData);
        control.pipelines = nullptr;
        if (!test.delivers)
            control.pipelines = [](PictralData*, std::vector<ProcPipeline>* out) {
                auto record = pipelineRecord("postProc", {{SUB_ALGO_AI_DEBLUR, ALGO_FUNC_PROCESS}}, {});
                out->emplace_back(record);
            };
        control.forgetCalls();
        const size_t before = messages(0).size();
        start(test.expected);
        for (int i = 0; i < test.frames; ++i) frame(i);
        EXPECT_TRUE(end());
        EXPECT_THAT(control.calls({"job"}), ElementsAre("job.start", test.end, "job.done"));
        // A failed job must not send a picture, so the count rises by one or not at all.
        EXPECT_EQ(messages(0).size() - before, std::string(test.end) == "job.delivered");
        EXPECT_EQ(errors(), test.error);
        // Every case binds anew and therefore has to release the manager first.
        manager.uninit();
        ++identity, ++sequence;
    }
    bindWithListener();
    // A job that was never started can't be ended, but the listener is told that it is cancelled.
    EXPECT_FALSE(end());
    EXPECT_THAT(control.calls({"job.cancelled"}), ElementsAre("job.cancelled"));
}

TEST_F(DeferredJobs, CancelledByForceLeaveOutWhatTheyMay) {
    configure(R"("com.kelmar.vyn.interrupt.checklist": {"type": "int", "value": [23]})");
    bindWithListener();
    EXPECT_THAT(VYNCaptureModeManager::mBypassForbiddenList, ElementsAre("offlineIPEProc", "turboHDRLPNR"));
    control.pipelines = [](PictralData*, std::vector<ProcPipeline>* out) {
        const auto add = [out](const char* name, SubAlgoType unit) {
            // All three units wait for the end of the capture, so none runs before the forced
            // cancel is known.
            auto record = pipelineRecord(name, {{unit, ALGO_FUNC_PROCESS}}, {"endCaptureParallelProc"});
            out->emplace_back(record);
        };
        const SubAlgoType merge = SUB_ALGO_MFLL, deblur = SUB_ALGO_AI_DEBLUR;
        // May be left out: its name isn't on the forbidden list and its algorithm isn't on the
        // checklist. The second unit is kept for its name, the third for its algorithm.
        add("plain", deblur);
        add("turboHDRLPNR", deblur);
        add("checked", merge);
    };
    mode = CAP_MODE_PORTRAIT;
    always.push_back({"force_canceled_deferjob", "1"});
    start(1);
    frame(1);
    EXPECT_TRUE(end());
    // The order is open because the units don't depend on each other.
    EXPECT_THAT(control.calls({"trigger.beforeUnit"}),
                testing::UnorderedElementsAre("trigger.beforeUnit turboHDRLPNR 0", "trigger.beforeUnit checked 0"));
    EXPECT_THAT(control.calls({"job"}), ElementsAre("job.start", "job.failed", "job.done"))
        << "the frame as it came must not replace the picture of a later try";
    EXPECT_THAT(messages(0), IsEmpty());
}

TEST_F(DeferredJobs, CloseTheDescriptorsThatNoResultTook) {
    bindWithListener();
    // Two real descriptors, handed over with an end that clears the pipeline, so no result ever
    // takes them. The manager has to close both.
    const int heif = open("/dev/null", O_RDONLY), dng = open("/dev/null", O_RDONLY);
    start(1);
    EXPECT_TRUE(
        end({{"need_clear_pipeline", "1"}, {"heif_fd", std::to_string(heif)}, {"dng_fd", std::to_string(dng)}}));
    EXPECT_EQ(fcntl(heif, F_GETFD), -1);
    EXPECT_EQ(fcntl(dng, F_GETFD), -1);
}

}  // namespace
