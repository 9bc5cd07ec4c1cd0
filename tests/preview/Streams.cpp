// Several pipelines at once: recordings, scene detection, captures out of the preview.

#include "PreviewClient.h"

#include "preview/PreviewResults.h"

#include <pictral/VYNAlgoNode.h>
#include <pictral/VYNAlgoPipeline.h>

#include <atomic>
#include <cstring>
#include <thread>

using testalgos::control;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int kResult = CALLBACK_MSG_PREVIEW_RESULT, kDropped = CALLBACK_MSG_DROP_FRAME;

class Streams : public PreviewClient {
protected:
    static constexpr int kVideoWidth = 32, kVideoHeight = 24;

    // Images for the screen and for a recording come apart.
    int initVideo(int outputWidth = kVideoWidth, const std::vector<std::string>& nodes = {"preview_video_pi"}) {
        config.mIsSeparateStreamForPrevAndVideo = 1;
        VYNComponent& video = config.components[PREVIEW_PIPELINE_VIDEO] = component(nodes);
        video.masterWidth = kVideoWidth;
        video.outputWidth = outputWidth;
        // Taken before init(), which itself waits for just one notice. The loop after it waits for
        // the second.
        const size_t before = noticed();
        video.masterHeight = video.outputHeight = kVideoHeight;
        const int result = init({"preview_fb"});
        while (result == 0 && noticed() < before + 2) std::this_thread::yield();  // both pipelines
        return result;
    }
    // Sends an image for the recording alone. The callback type follows from the window unless the
    // caller gives one. A refused image is not taken back here as it is in send(), so callers have
    // to expect 0.
    int sendVideo(int frame, ANativeWindow* to = nullptr, const char* type = nullptr) {
        image_info_t image = lend(frame, 100, kVideoWidth, kVideoHeight);
        if (!type) type = to ? "1" : "0";
        return manager->dispatchInputData({{"identity", std::to_string(1000 + frame)}, {"preview_callback_type", type}},
                                          {image}, to, {}, {});
    }
};

TEST_F(Streams, ImagesOfARequestFindTheirPipelines) {
    create();
    ASSERT_EQ(initVideo(), 0);
    ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
    struct Image {
        int role;
        bool isVideoSize;
    };
    // An image that no pipeline takes comes back in an answer of its own, written "-". Roles 17
    // and 18 beside the screen's image mostly yield no further answer, but role 17 in screen size
    // next to a recording does. A request in which no image finds a pipeline, like the last one,
    // is refused as a whole.
    const struct {
        std::vector<Image> images;
        std::vector<std::string> pipelines;  // of the answers, sorted; "-": unused
    } cases[] = {
        {{{0, false}, {100, true}}, {"pipeline_preview", "pipeline_video"}},
        {{{17, true}, {0, false}}, {"pipeline_preview"}},
        {{{0, false}, {18, true}}, {"pipeline_preview"}},
        {{{0, false}, {18, true}, {100, true}}, {"pipeline_preview", "pipeline_video"}},
        {{{17, true}, {18, true}, {0, false}}, {"pipeline_preview"}},
        {{{18, false}, {0, false}}, {"pipeline_preview"}},
        {{{17, false}, {0, false}, {18, false}}, {"pipeline_preview"}},
        {{{0, false}, {17, false}, {18, false}}, {"pipeline_preview"}},
        {{{0, false}, {17, false}, {100, true}}, {"-", "pipeline_preview", "pipeline_video"}},
        {{{0, false}, {3, true}}, {"-", "pipeline_preview"}},
        {{{3, true}}, {}},
    };
    for (int frame = 1; const auto& each : cases) {
        std::vector<image_info_t> images;
        for (const Image& image : each.images)
            images.push_back(image.isVideoSize ? lend(frame, image.role, kVideoWidth, kVideoHeight)
                                               : lend(frame, image.role));
        const int result = manager->dispatchInputData({{"identity", "5"}}, images, nullptr, {}, {});
        // An empty list stands for refusal with 22. The images then stay with the client and are
        // taken back below, and answers(0) returns without waiting.
        EXPECT_EQ(result, each.pipelines.empty() ? 22 : 0) << frame;
        if (result != 0)
            for (const image_info_t& image : images) takeBack(image);
        std::vector<std::string> pipelines;
        for (const Answer& got : answers(each.pipelines.size()))
            pipelines.push_back(got.kind == PREVIEW_FRAME_UNUSED ? "-" : got.pipeline);
        // The pipelines answer in no fixed order, so the names are sorted. The "-" comes before
        // the letters, as in the table.
        std::sort(pipelines.begin(), pipelines.end());
        EXPECT_EQ(pipelines, each.pipelines) << frame;
        ++frame;
    }
}

TEST_F(Streams, ScreenShowsNoPicturesOfTheRecording) {
    create();
    mode = "commonVideo";
    ASSERT_EQ(initVideo(), 0);
    ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
    window = standin::newWindow();
    for (int frame = 1; frame <= 3; ++frame) {
        // The two inputs differ, 100 for the screen and 50 for the recording, and each node adds
        // 1. So 101 in the window proves the screen's picture, while 51 would be the recording's.
        const std::vector<image_info_t> images = {lend(frame, 0), lend(frame, 100, kVideoWidth, kVideoHeight)};
        AHardwareBuffer* const recorded = images[1].imageBuffer;
        *PlaneLock(recorded, kLockReadWrite).planes.planes[0].data = 50;
        // receive() gives up the client's reference as soon as the answer comes. This extra one
        // keeps the buffer alive until its sample is read at the end of the round.
        VYN_BUFFER_ACQUIRE(recorded);
        const BufferRef reference(recorded);
        ASSERT_EQ(manager->dispatchInputData({{"preview_callback_type", "1"}}, images, window, {}, {}), 0);
        answers(2);
        EXPECT_THAT(shown(), ElementsAre(101)) << frame;
        EXPECT_EQ(*PlaneLock(recorded, kLockRead).planes.planes[0].data, 51) << "the client's image has it";
    }
}

TEST_F(Streams, ScreenShowsNoCopiesForTheRecording) {
    create();
    window = standin::newWindow();
    std::atomic<int> recorded{0};
    // Asks for an output buffer as a real node would, which is the moment at which the recording
    // could seize the window, and counts the frames that have come this far.
    control().nodes["preview_video_pi"].process = [&](VYNAlgoPipeline& pipeline, VYNAlgoNode& node,
                                                      AlgoPreviewProcessData* item) {
        item->surfaceOps.getOutBuffer(&pipeline, &node, item, true, false);
        ++recorded;
        return 0;
    };
    // Holds the screen's node back until the recording has asked for its buffer for the same
    // frame, so the recording always comes first. The comparison relies on frames being numbered
    // from 1 without gaps.
    control().nodes["preview_fb"].isReady = [&](AlgoPreviewProcessData* item) {
        while (recorded < item->frameIndex) std::this_thread::yield();
        return true;
    };
    VYNComponent& video = config.components[PREVIEW_PIPELINE_VIDEO] = component({"preview_video_pi"});
    video.mPipelineToCopyFrom = "pipeline_default";
    ASSERT_EQ(init({"preview_fb"}), 0);
    while (noticed() < 2) std::this_thread::yield();  // both pipelines
    ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
    for (int frame = 1; frame <= 3; ++frame) {
        ASSERT_EQ(send(frame), 0);
        answers(2);
        EXPECT_THAT(shown(), ElementsAre(101)) << frame;
    }
}

TEST_F(Streams, RecordingHasTheWindowWhenTheScreenNeedsNone) {
    create();
    window = standin::newWindow();
    // Writes 77, a value that the screen's pipeline can't produce from 100, so the window's
    // content tells which pipeline filled it.
    control().nodes["preview_video_pi"].process = [](VYNAlgoPipeline& pipeline, VYNAlgoNode& node,
                                                     AlgoPreviewProcessData* item) {
        item->surfaceOps.getOutBuffer(&pipeline, &node, item, true, false);
        *PlaneLock(item->outputImages.front().imageBuffer, kLockReadWrite).planes.planes[0].data = 77;
        return 0;
    };
    // The recording gets its images once in a stream of its own and once as copies of the
    // screen's. initVideo() restores the separate stream each time, and the second round then
    // replaces that setup.
    for (const bool isCopied : {false, true}) {
        ASSERT_EQ(initVideo(), 0);
        if (isCopied) {
            config.mIsSeparateStreamForPrevAndVideo = 0;
            config.components[PREVIEW_PIPELINE_VIDEO] = component({"preview_video_pi"});
            config.components[PREVIEW_PIPELINE_VIDEO].mPipelineToCopyFrom = "pipeline_default";
            const size_t before = noticed();
            ASSERT_EQ(init({"preview_fb"}), 0);
            while (noticed() < before + 2) std::this_thread::yield();  // both pipelines
        }
        ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
        std::vector<image_info_t> images = {lend(1, 0)};
        if (!isCopied) images.push_back(lend(1, 100, kVideoWidth, kVideoHeight));
        // The window is passed although type "0" says that the screen wants no pictures in it,
        // which leaves it to the recording.
        ASSERT_EQ(manager->dispatchInputData({{"preview_callback_type", "0"}}, images, window, {}, {}), 0);
        answers(2);
        EXPECT_THAT(shown(), ElementsAre(77)) << isCopied;
    }
}

TEST_F(Streams, RecordingLeavesOutWhatWaitsTooLong) {
    create();
    std::atomic<bool> goOn{false};
    std::atomic<int> arrived{0};
    // Always true. It only counts the frames that have reached the second node, so that the loop
    // below can send the next one after the last has queued up there.
    control().nodes["preview_lsd"].isReady = [&](AlgoPreviewProcessData*) { return ++arrived > 0; };
    control().nodes["preview_lsd"].process = [&](auto&, auto&, AlgoPreviewProcessData* item) {
        while (!goOn) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        *PlaneLock(item->outputImages.front().imageBuffer, kLockReadWrite).planes.planes[0].data = 77;
        return 0;
    };
    ASSERT_EQ(initVideo(kVideoWidth, {"preview_video_pi", "preview_lsd"}), 0);
    ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
    window = standin::newWindow();
    constexpr int kFrames = 5;
    for (int frame = 1; frame <= kFrames; ++frame) {
        ASSERT_EQ(sendVideo(frame, window), 0);
        while (arrived < frame) std::this_thread::yield();
    }
    // Five frames have piled up behind the blocked node by now. Once it goes on, some must be left
    // out.
    goOn = true;
    size_t results = 0;
    for (const Answer& got : answers(kFrames)) results += got.message == kResult;
    // How many are left out is not fixed, only that some are. The window must hold exactly one
    // picture with the node's 77 for each frame reported as a result.
    EXPECT_LT(results, kFrames);
    EXPECT_EQ(shown(), std::vector<int>(results, 77));
}

// The pipeline has fetched the window's buffer for the second node before that one decides.
TEST_F(Streams, RecordingHasNoPicturesOfDroppedFrames) {
    create();
    // The values serve as frame numbers, starting at 1, and the second node also writes them as
    // luma, so a picture in the window names its frame.
    enum { GOOD = 1, LEFT_OUT, LATE, OVERTAKING };
    std::atomic<bool> isOvertaken{false};
    testalgos::Node& second = control().nodes["preview_lsd"];
    // The last frame doesn't enter the second node, so it can finish while the one before it is
    // still held there.
    second.isReady = [](AlgoPreviewProcessData* item) { return item->frameIndex != OVERTAKING; };
    second.process = [&](auto&, auto&, AlgoPreviewProcessData* item) {
        if (item->frameIndex == LEFT_OUT) {
            // This is how a node asks for its frame to be dropped. It comes without the node
            // writing to the output buffer that is already fetched.
            item->frameKind = PREVIEW_FRAME_UNUSED;
            return 0;
        }
        while (item->frameIndex == LATE && !isOvertaken) std::this_thread::yield();
        *PlaneLock(item->outputImages.front().imageBuffer, kLockReadWrite).planes.planes[0].data = item->frameIndex;
        return 0;
    };
    ASSERT_EQ(initVideo(kVideoWidth, {"preview_video_pi", "preview_lsd"}), 0);
    ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
    window = standin::newWindow();
    ASSERT_EQ(sendVideo(GOOD, window), 0);
    EXPECT_EQ(answer().message, kResult);
    EXPECT_THAT(shown(), ElementsAre(GOOD));
    ASSERT_EQ(sendVideo(LEFT_OUT, window), 0);
    EXPECT_EQ(answer().message, kDropped);
    EXPECT_THAT(shown(), IsEmpty());
    // The late frame can't answer before isOvertaken is set, so the first answer here belongs to
    // the overtaking one. When the late frame is let go it must be dropped and show nothing, or
    // the recording would run backwards.
    for (const int frame : {LATE, OVERTAKING}) ASSERT_EQ(sendVideo(frame, window), 0);
    EXPECT_EQ(answer().message, kResult);
    EXPECT_THAT(shown(), ElementsAre(101)) << "what the first node made";
    isOvertaken = true;
    EXPECT_EQ(answer().message, kDropped);
    EXPECT_THAT(shown(), IsEmpty());
}

// Also when the screen takes its pictures out of the results.
TEST_F(Streams, RecordingHasTheFramesForWhichItsLastNodeIsNotReady) {
    create();
    control().nodes["preview_lsd"].isReady = [](AlgoPreviewProcessData*) { return false; };
    window = standin::newWindow();
    // With a working node ahead, the window gets that node's picture, 101. With the refusing node
    // alone it gets the client's picture unchanged, 100.
    for (const std::vector<std::string>& nodes :
         {std::vector<std::string>{"preview_video_pi", "preview_lsd"}, {"preview_lsd"}}) {
        ASSERT_EQ(initVideo(kVideoWidth, nodes), 0);
        ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
        for (int frame = 1; frame <= 4; ++frame) {
            SCOPED_TRACE(nodes.front() + " " + std::to_string(frame));
            // The explicit type overrides the one that follows from the window, so frames
            // alternate between the two ways while the window is passed each time.
            ASSERT_EQ(sendVideo(frame, window, frame % 2 == 0 ? "1" : "0"), 0);
            const Answer got = answer();
            EXPECT_EQ(got.message, kResult);
            EXPECT_EQ(got.luma, -1) << "only the window has it";
            EXPECT_THAT(shown(), ElementsAre(nodes.size() == 2 ? 101 : 100));
        }
    }
}

TEST_F(Streams, RecordingGoesOnBehindFramesThatItSkips) {
    create();
    control().nodes["preview_video_pi"].inPlace = true;
    ASSERT_EQ(initVideo(), 0);
    // Set after initVideo(), which builds the component anew and would lose it. A second
    // initialisation then brings it into effect.
    config.components[PREVIEW_PIPELINE_VIDEO].mFrameSkipCnt = 1;
    const size_t before = noticed();
    ASSERT_EQ(init({"preview_fb"}), 0);
    while (noticed() < before + 2) std::this_thread::yield();  // both pipelines
    ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
    window = standin::newWindow();
    for (int frame = 1; frame <= 6; ++frame) {
        ASSERT_EQ(sendVideo(frame, window), 0);
        EXPECT_EQ(answer().message, kResult);
        // A skip count of 1 lets every second frame through: 1, 3 and 5 show nothing, 2, 4 and 6
        // show one picture each. Skipped frames are still answered as results.
        EXPECT_EQ(shown(), std::vector<int>(frame % 2 == 0, 101)) << frame;
    }
}

TEST_F(Streams, RecordingWithAWindowOfAnotherSizeShowsNoOldPictures) {
    create();
    mode = "commonVideo";
    control().nodes["preview_video_pi"].inPlace = true;
    // The first round changes the picture in place. In the second the node fetches an output
    // buffer and then fails, which leaves in it whatever was there before.
    for (const bool fails : {false, true}) {
        if (fails) {
            control().nodes["preview_video_pi"].inPlace = false;
            control().nodes["preview_video_pi"].process = [](VYNAlgoPipeline& pipeline, VYNAlgoNode& node,
                                                             AlgoPreviewProcessData* item) {
                item->surfaceOps.getOutBuffer(&pipeline, &node, item, true, false);
                return -3;  // and writes nothing
            };
        }
        // The output is 64 wide while the recording's images are 32, so they don't fit the window.
        ASSERT_EQ(initVideo(kWidth), 0);
        ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
        ASSERT_EQ(sendVideo(1), 0);
        // Without a window the picture still reaches the client: 101 from the working node, and
        // the unchanged input of 100 when the node fails.
        EXPECT_EQ(answer().luma, fails ? 100 : 101) << "without one";
        if (!window) window = standin::newWindow();
        ASSERT_EQ(sendVideo(2, window), 0);
        EXPECT_EQ(answer().message, kResult);
        // The frame counts as a result, yet the window gets nothing rather than a picture of the
        // wrong size or an old one.
        EXPECT_TRUE(shown().empty());
    }
}

TEST_F(Streams, RecordingEndsWithOneLastFrame) {
    create();
    mode = "commonVideo";
    std::atomic<bool> goOn{true}, isUnderWay{false};
    control().nodes["preview_video_pi"].inPlace = true;
    control().nodes["preview_video_pi"].isReady = [&](AlgoPreviewProcessData*) {
        // Tells the test that a frame is inside the node, then keeps it there until goOn is set.
        isUnderWay = true;
        while (!goOn) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return true;
    };
    ASSERT_EQ(initVideo(), 0);
    window = standin::newWindow();
    for (const bool underWay : {false, true}) {
        ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
        ASSERT_EQ(sendVideo(1, window), 0);
        EXPECT_EQ(answer().message, kResult);
        EXPECT_THAT(shown(), ElementsAre(101));
        // The node must be blocked before frame 2 is sent, and isUnderWay must be cleared because
        // frame 1 has set it. The loop below then passes at once in the first round and waits for
        // frame 2 in the second.
        goOn = !underWay;
        isUnderWay = false;
        if (underWay) sendVideo(2, window);
        while (isUnderWay != underWay) std::this_thread::yield();
        // Returns while the frame is still held in the node, so switching off doesn't wait for it.
        // Only afterwards is the node let go.
        EXPECT_EQ(manager->setEnableVYNPipeline("pipeline_video", false), 0);
        goOn = true;
        const Answer last = answer();
        EXPECT_TRUE(last.lastVideoFrame);
        EXPECT_EQ(last.pipeline, "pipeline_video");
        // A frame still under way becomes the last one itself, keeps its normal kind and is shown.
        // When there is none, an extra answer without a picture marks the end.
        EXPECT_EQ(last.kind, underWay ? PREVIEW_FRAME : PREVIEW_FRAME_VIDEO_END);
        VynWindowInfo info;
        camVynGetWindowInfo(window, &info);
        EXPECT_FALSE(info.connected) << "the next recording connects it anew";
        EXPECT_EQ(shown().size(), underWay ? 1u : 0u);
    }
    // A frame for a pipeline that is off is still accepted, and its images come back with a drop.
    ASSERT_EQ(sendVideo(3, window), 0);
    EXPECT_EQ(answer().message, kDropped) << "it is off";
}

TEST_F(Streams, RecordingShowsThePictureThatAFailedNodeShouldHaveChanged) {
    create();
    mode = "commonVideo";
    // The node takes a buffer, fails and leaves it unwritten. The window must then show the
    // input's 100, neither the 101 of a working node nor old content of the buffer.
    control().nodes["preview_video_pi"].process = [](VYNAlgoPipeline& pipeline, VYNAlgoNode& node,
                                                     AlgoPreviewProcessData* item) {
        item->surfaceOps.getOutBuffer(&pipeline, &node, item, true, false);
        return -3;  // and writes nothing
    };
    ASSERT_EQ(initVideo(), 0);
    window = standin::newWindow();
    ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
    ASSERT_EQ(sendVideo(1, window), 0);
    EXPECT_EQ(answer().message, kResult);
    EXPECT_THAT(shown(), ElementsAre(100));
}

TEST_F(Streams, RecordingEndsAlsoWithAFrameThatIsDropped) {
    create();
    std::atomic<bool> goOn{false}, isUnderWay{false};
    control().nodes["preview_video_pi"].process = [&](auto&, auto&, AlgoPreviewProcessData* item) {
        isUnderWay = true;
        while (!goOn) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // Set only after the recording has been switched off, so the frame already chosen as the
        // last one turns out to be dropped. The mark of the end must survive that.
        item->frameKind = PREVIEW_FRAME_UNUSED;  // the node wants it dropped
        return 0;
    };
    ASSERT_EQ(initVideo(), 0);
    ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
    ASSERT_EQ(sendVideo(1), 0);
    while (!isUnderWay) std::this_thread::yield();
    EXPECT_EQ(manager->setEnableVYNPipeline("pipeline_video", false), 0);
    goOn = true;
    const Answer last = answer();
    EXPECT_EQ(last.message, kDropped);
    EXPECT_TRUE(last.lastVideoFrame);
    // Unlike a last frame that is shown, which keeps its normal kind, a dropped one must change
    // its kind to carry the end of the recording.
    EXPECT_EQ(last.kind, PREVIEW_FRAME_VIDEO_END) << "only these are told to the application";
}

TEST_F(Streams, SceneDetectionWorksOnCopiesOfSomeFrames) {
    create();
    // Static because the lambda below captures nothing, and cleared because it would otherwise
    // keep the frames of an earlier run in the same process.
    static std::vector<int> detected;
    detected.clear();
    control().nodes["preview_asd"].process = [](auto&, auto&, AlgoPreviewProcessData* item) {
        detected.push_back(item->frameIndex);
        item->previewResult.asd.asdResult.currASDIcon = 7;
        EXPECT_EQ(item->inputImages.at(0).imageBuffer, nullptr) << "the client's images stay with the source";
        return 0;
    };
    config.components[PREVIEW_PIPELINE_ASD] = component({"preview_asd"});
    config.components[PREVIEW_PIPELINE_ASD].mPipelineToCopyFrom = "pipeline_default";
    // Three frames are skipped before each copy, so of the frames 10 to 17 only 13 and 17 are
    // detected.
    config.components[PREVIEW_PIPELINE_ASD].mFrameSkipCnt = 3;
    ASSERT_EQ(init({"preview_fb"}), 0);
    while (noticed() < 2) std::this_thread::yield();  // both pipelines
    for (int frame = 10; frame < 18; ++frame) {
        ASSERT_EQ(send(frame), 0);
        const bool isCopied = frame == 13 || frame == 17;
        // A copied frame has two answers. The one from scene detection is a drop, as it has no
        // picture for the client.
        for (const Answer& got : answers(isCopied ? 2 : 1))
            EXPECT_EQ(got.message, got.pipeline == "pipeline_asd" ? kDropped : kResult) << frame;
    }
    EXPECT_THAT(detected, ElementsAre(13, 17));
    // Frame 18 is skipped by scene detection, so the scene found in its slot must have been
    // carried over from frame 17. Waiting for the answer makes sure that the slot is filled.
    ASSERT_EQ(send(18), 0);
    answer();
    EXPECT_EQ(g_previewResultData[18].asd.asdResult.currASDIcon, 7) << "captures find the scene with the frame";
}

TEST_F(Streams, MetadataBufferStaysLockedWhileOthersGetCopies) {
    create();
    config.components[PREVIEW_PIPELINE_ASD] = component({"preview_asd"});
    config.components[PREVIEW_PIPELINE_ASD].mPipelineToCopyFrom = "pipeline_default";
    ASSERT_EQ(init({"preview_fb"}), 0);
    while (noticed() < 2) std::this_thread::yield();
    AHardwareBuffer* buffer = nullptr;
    ASSERT_EQ(camVynBufferAllocate(100'000, 1, 33, &buffer, 0x33, nullptr), 0);
    const CameraTags::Block block = CameraTags::newBlock();
    // The value names frame 9, the same number as the image that is sent with this buffer below.
    tags.set(block, "com.kelmar.vyn.result.data",
             std::vector<char>{'f', 'r', 'a', 'm', 'e', 'I', 'd', ';', ';', '9', ';'});
    memcpy(PlaneLock(buffer, kLockReadWrite).planes.planes[0].data, block.get(), get_camera_metadata_size(block.get()));
    // Both begin at -1, so a message that never came can't pass for a count of 0 locks.
    std::atomic<int> locksAtQuestion{-1}, locksAtResult{-1};
    inCallback = [&](int message, const auto&) {
        // Looks at the lock count from inside the callback: one lock while the client is asked
        // about the metadata, none left by the time the result arrives.
        const int locks = static_cast<int>(standin::stateOf(buffer).locks);
        if (message == CALLBACK_MSG_METADATA_REF) locksAtQuestion = locks;
        if (message == kResult) locksAtResult = locks;
    };
    image_info_t image = lend(9, 0);
    image.metaBuffer = buffer;
    ASSERT_EQ(manager->dispatchInputData({}, {image}, nullptr, {}, {}), 0);
    answers(2);
    EXPECT_EQ(locksAtQuestion, 1);
    EXPECT_EQ(locksAtResult, 0);
    // The lambda refers to local variables, but the manager lives on until the fixture ends and
    // could still call it.
    inCallback = nullptr;
    // This buffer was never entered in mLent, so the fixture doesn't release it and would count it
    // as still alive.
    AHardwareBuffer_release(buffer);
}

TEST_F(Streams, BusySceneDetectionChangesNeitherWindowNorScene) {
    create();
    window = standin::newWindow();
    std::atomic<bool> isBusy{false};
    // Ready for frame 10 only, since isBusy is set after the first round. All later frames find
    // scene detection busy.
    control().nodes["preview_asd"].isReady = [&](AlgoPreviewProcessData*) { return !isBusy; };
    control().nodes["preview_asd"].process = [](auto&, auto&, AlgoPreviewProcessData* item) {
        item->previewResult.asd.asdResult.currASDIcon = 7;
        return 0;
    };
    config.components[PREVIEW_PIPELINE_ASD] = component({"preview_asd"});
    config.components[PREVIEW_PIPELINE_ASD].mPipelineToCopyFrom = "pipeline_default";
    ASSERT_EQ(init({"preview_fb"}), 0);
    while (noticed() < 2) std::this_thread::yield();
    // Were each refused copy to keep a window buffer, the 30 frames would use them up. Both
    // pipelines still answer each frame, and the window shows one picture for it.
    for (int frame = 10; frame < 40; ++frame) {  // more than the window has buffers
        ASSERT_EQ(send(frame), 0);
        answers(2);
        ASSERT_THAT(shown(), ElementsAre(101)) << frame;
        isBusy = true;
    }
    // The scene comes from frame 10. The 29 frames that detection refused must pass it on and not
    // reset it.
    EXPECT_EQ(g_previewResultData[39].asd.asdResult.currASDIcon, 7);
}

TEST_F(Streams, NodeFeedsAnotherPipelineWithItsWork) {
    create();
    // Static, because the lambda captures nothing. Atomic, because the node writes it while the
    // test belongs to another thread.
    static std::atomic<int> luma;
    control().nodes["preview_asd"].process = [](auto&, auto&, AlgoPreviewProcessData* item) {
        luma = *PlaneLock(item->mainImage()->imageBuffer, kLockRead).planes.planes[0].data;
        return 0;
    };
    config.components[PREVIEW_PIPELINE_ASD] = component({"preview_asd"});
    config.components[PREVIEW_PIPELINE_ASD].mPipelineToCopyFrom = "pipeline_preview";
    for (const char* source : {"preview_fb", "preview_aicolor"}) {
        config.components[PREVIEW_PIPELINE_ASD].mAlgoNodeToCopyFrom = source;
        const size_t before = noticed();
        ASSERT_EQ(init({"preview_fb", "preview_aicolor"}), 0);
        while (noticed() < before + 2) std::this_thread::yield();
        ASSERT_EQ(send(5), 0);
        answers(2);
        // Each node adds 1 to the sample of 100. A copy taken after the first node has 101, one
        // after the second 102, so the value shows where the copy was made.
        EXPECT_EQ(luma, source == std::string("preview_fb") ? 101 : 102) << source;
    }
}

TEST_F(Streams, HeldImagesAreFetchedOrComeBackAtTheEnd) {
    create();
    control().nodes["preview_video_pi"].holds = true;
    ASSERT_EQ(initVideo(), 0);
    std::vector<image_info_t> images;
    for (int frame = 1; frame <= 3; ++frame) {
        image_info_t image = lend(frame, 100, kVideoWidth, kVideoHeight);
        // Asks for the image to be kept after the answer. receive() then doesn't get it among the
        // returned images, and its entry in mLent stays.
        image.holdBuffer = 1;
        images.push_back(image);
        ASSERT_EQ(manager->dispatchInputData({}, {image}, nullptr, {}, {}), 0);
        EXPECT_EQ(answer().message, kResult) << "off, but the image stays";
    }
    image_info_t held;
    EXPECT_FALSE(manager->getHoldImage("pipeline_video", held)) << "of a pipeline that is off";
    ASSERT_EQ(manager->setEnableVYNPipeline("pipeline_video", true), 0);
    ASSERT_TRUE(manager->getHoldImage("pipeline_video", held));
    // Held images are handed out oldest first.
    EXPECT_EQ(held.imageBuffer, images[0].imageBuffer);
    // Fetching makes the image the client's again, so it has to be taken off the account here; no
    // further answer will bring it.
    takeBack(held);
    // Two images are still held. deinit() must give them back as unused, and the fixture's
    // destructor fails the test if one is missing.
    ASSERT_EQ(manager->deinit(), 0);
    EXPECT_EQ(answer().kind, PREVIEW_FRAME_UNUSED);
}

}  // namespace
