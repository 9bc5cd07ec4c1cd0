// Preview frames on their way through nodes into results and windows.

#include "PreviewClient.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "preview/PreviewResults.h"

#include <pictral/VYNAlgoNode.h>
#include <pictral/VYNAlgoPipeline.h>

#include <system/window.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

using testalgos::control;
using testalgos::Node;
using testing::ElementsAre;

namespace {

constexpr int kResult = CALLBACK_MSG_PREVIEW_RESULT, kDropped = CALLBACK_MSG_DROP_FRAME;

class Frames : public PreviewClient {};

// A picture starts with luma 100 and each node adds 1, whether it works in place or into another
// buffer. The last case lists preview_fb twice and expects 104, not 105: a node that is named
// again still works once.
TEST_F(Frames, EachNodeAddsItsWork) {
    create();
    control().nodes["preview_pf"].inPlace = true;
    const struct {
        std::vector<std::string> nodes;
        int luma;
    } cases[] = {{{"preview_fb"}, 101},
                 {{"preview_pf"}, 101},
                 {{"preview_pf", "preview_eye_enhance"}, 102},
                 {{"preview_fb", "preview_aicolor", "preview_pf", "preview_lsd", "preview_fb"}, 104}};
    for (const auto& each : cases) {
        ASSERT_EQ(init(each.nodes), 0);
        for (int frame = 1; frame <= 3; ++frame) {
            ASSERT_EQ(send(frame), 0);
            const Answer got = answer();
            EXPECT_EQ(got.message, kResult);
            EXPECT_EQ(got.pipeline, "pipeline_preview");
            EXPECT_EQ(got.frame, frame);
            EXPECT_EQ(got.luma, each.luma) << each.nodes.size() << " nodes";
        }
    }
}

// The image with role 0 is the picture, at whatever place it stands in the list. Each order is
// sent twice, first without a window, where the answer carries the luma, then with one, where the
// window does.
TEST_F(Frames, MainImageIsThePictureWhateverComesWithIt) {
    create();
    control().nodes["preview_pf"].inPlace = true;
    cameras = 2;
    for (const char* node : {"preview_pf", "preview_fb"}) {
        ASSERT_EQ(init({node}), 0);
        for (const std::vector<int>& roles : {std::vector{0, 17},
                                              {17, 0},
                                              {0, 18},
                                              {18, 0},
                                              {0, 19},
                                              {19, 0},
                                              {0, 17, 18},
                                              {17, 0, 18},
                                              {17, 18, 0},
                                              {18, 19, 0}}) {
            SCOPED_TRACE(node + testing::PrintToString(roles));
            ASSERT_EQ(send(1, {}, roles), 0);
            EXPECT_EQ(answer().luma, 101);
            window = standin::newWindow();
            ASSERT_EQ(send(1, {}, roles), 0);
            answer();
            EXPECT_THAT(shown(), ElementsAre(101));
            // The library is told to let go of the window before the reference is given back. The
            // exchange leaves window null, so the next order of roles starts without one again.
            camVynWindowDisconnect(window);
            ANativeWindow_release(std::exchange(window, nullptr));
        }
    }
}

TEST_F(Frames, WindowShowsWhatTheNodesMade) {
    create();
    window = standin::newWindow();
    // In-place nodes and copying ones are mixed on purpose: the picture has to reach the window's
    // buffer whichever kind comes first or last.
    control().nodes["preview_pf"].inPlace = control().nodes["preview_lsd"].inPlace = true;
    const struct {
        std::vector<std::string> nodes;
        int luma;
    } cases[] = {{{"preview_fb"}, 101},
                 {{"preview_pf"}, 101},
                 {{"preview_pf", "preview_lsd"}, 102},
                 {{"preview_pf", "preview_fb", "preview_aicolor", "preview_lsd"}, 104}};
    for (const auto& each : cases) {
        ASSERT_EQ(init(each.nodes), 0);
        for (int frame = 1; frame <= 3; ++frame) {
            ASSERT_EQ(send(frame), 0);
            const Answer got = answer();
            EXPECT_EQ(got.message, kResult);
            // With a window the answer has no picture to look at and its luma reads -1, so the
            // work of the nodes is checked on what the window got.
            EXPECT_EQ(got.luma, -1);
            EXPECT_THAT(shown(), ElementsAre(each.luma)) << each.nodes.size() << " nodes";
        }
    }
    ASSERT_EQ(send(4), 0);
    answer();
    // The calls of shown() above have taken the earlier frames, so exactly frame 4 is left. Its
    // timestamp is 1000 plus the frame number.
    const auto frames = standin::takeFrames(window);
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(frames[0].timestamp, 1004);
    EXPECT_EQ(frames[0].transform, 4);
}

TEST_F(Frames, FrontCameraIsMirroredAlsoBetweenConfigurations) {
    create();
    window = standin::newWindow();
    ASSERT_EQ(init({"preview_fb"}, {{"camera_id", "1"}}), 0);
    // The second round has no configuration any more, yet the frame must still be mirrored: the
    // camera id given to init() has to outlast deinit().
    for (const bool isConfigured : {true, false}) {
        // Switching a node on succeeds as long as the configured nodes are there. Waiting for the
        // first failure makes sure that the next frame meets pipeline_default.
        if (!isConfigured) manager->deinit();
        while (!isConfigured && manager->setEnableVYNAlgoNode("preview_fb", true) == 0) std::this_thread::yield();
        ASSERT_EQ(send(1), 0);
        EXPECT_EQ(answer().pipeline, isConfigured ? "pipeline_preview" : "pipeline_default");
        const auto frames = standin::takeFrames(window);
        ASSERT_EQ(frames.size(), 1u);
        // 5 is the 4 expected in the test above plus 1, Android's bit for a horizontal flip.
        EXPECT_EQ(frames[0].transform, 5);
    }
}

TEST_F(Frames, FrameThatMissesItsNodesIsShownAllTheSame) {
    create();
    window = standin::newWindow();
    // Atomic, since the nodes may ask for it on another thread than the one that changes it here.
    std::atomic<bool> isReady{false};
    const auto ready = [&](AlgoPreviewProcessData*) { return isReady.load(); };
    control().nodes["preview_aicolor"].isReady = ready;
    ASSERT_EQ(init({"preview_fb", "preview_aicolor"}), 0);
    ASSERT_EQ(send(1), 0);
    EXPECT_EQ(answer().message, kResult);
    // 101 and not 102: the node that isn't ready is passed over, and the frame goes on with the
    // work of preview_fb alone. The next frame, sent when both are ready, gets 102.
    EXPECT_THAT(shown(), ElementsAre(101));
    isReady = true;
    ASSERT_EQ(send(2), 0);
    answer();
    EXPECT_THAT(shown(), ElementsAre(102));

    // Now the one node of the pipeline isn't ready. The frame can't take a node's output then, so
    // the picture has to reach the window as the client sent it.
    isReady = false;
    ASSERT_EQ(init({"preview_aicolor"}), 0);
    ASSERT_EQ(send(3), 0);
    EXPECT_EQ(answer().message, kResult);
    EXPECT_THAT(shown(), ElementsAre(100)) << "no node at all";
}

TEST_F(Frames, WithoutNodesTheyGoBackAsTheyCame) {
    // No library of algorithms is given here, so neither init() nor a frame may depend on one. The
    // pictures keep their luma of 100, first in the answer, later in the window.
    create(nullptr);
    ASSERT_EQ(send(1), 0);
    EXPECT_EQ(answer().luma, 100) << "not initialised";
    ASSERT_EQ(init({"preview_fb"}), 0) << "the notice comes without the library, too";
    ASSERT_EQ(send(2), 0);
    EXPECT_EQ(answer().luma, 100);
    window = standin::newWindow();
    ASSERT_EQ(send(3), 0);
    EXPECT_EQ(answer().message, kResult);
    EXPECT_THAT(shown(), ElementsAre(100));

    create();
    // preview_fb is there and could work, but the luma stays 100: a pipeline that lacks one of its
    // nodes runs none of them.
    control().nodes["preview_aicolor"].missing = true;
    ASSERT_EQ(init({"preview_fb", "preview_aicolor"}), 0);
    ASSERT_EQ(send(4), 0);
    EXPECT_EQ(answer().message, kResult);
    EXPECT_THAT(shown(), ElementsAre(100)) << "one of two is missing";
}

// Frame 1 sits in the node while 2 to 5 arrive, and two frames may wait. So 4 pushes out 2, and 5
// pushes out 3; the frame that is already being worked on is left alone.
TEST_F(Frames, SlowNodeDropsTheOldestWaitingFrame) {
    create();
    std::atomic<bool> isBusy{false}, goOn{false};
    control().nodes["preview_fb"].process = [&](auto&, auto&, AlgoPreviewProcessData*) {
        isBusy = true;
        while (!goOn) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return 0;
    };
    ASSERT_EQ(init({"preview_fb"}), 0);
    // The wait after the first frame matters: without it frame 1 could still be waiting when the
    // others come, and would be the oldest one to be dropped. Later rounds find isBusy set and go
    // straight on.
    for (int frame = 1; frame <= 5; ++frame) {
        ASSERT_EQ(send(frame), 0);
        while (!isBusy) std::this_thread::yield();
    }
    // The drops are told while the node is still busy, so these two answers come before goOn is
    // set. Waiting for them later would mix them with the results.
    for (int frame = 2; const Answer& got : answers(2)) {
        EXPECT_EQ(got.message, kDropped);
        EXPECT_EQ(got.frame, frame++);
    }
    goOn = true;
    const std::vector<Answer> rest = answers(3);
    // The results come in the order of sending: frame 1, then 3 + 1 = 4 and 3 + 2 = 5.
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(rest[i].message, kResult);
        EXPECT_EQ(rest[i].frame, i == 0 ? 1 : int(3 + i));
    }
}

TEST_F(Frames, FullQueueRefuses) {
    create();
    std::atomic<bool> isBusy{false}, goOn{false};
    // Holding the worker inside the client's callback keeps it from taking frames out of the
    // queue, so the number of frames that fit can be counted exactly.
    inCallback = [&](int, const auto&) {
        isBusy = true;
        while (!goOn) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    ASSERT_EQ(send(0), 0);
    while (!isBusy) std::this_thread::yield();  // the worker is with the client
    // Eight frames fit behind the one the worker holds. The ninth is turned away at once with
    // -1025 and gets no answer, which is why nine answers are awaited for frames 0 to 8.
    for (int frame = 1; frame <= 8; ++frame) ASSERT_EQ(send(frame), 0);
    EXPECT_EQ(send(9), -1025);
    goOn = true;
    answers(9);
    // The callback refers to isBusy and goOn, so it is removed before they go out of scope.
    inCallback = nullptr;
    EXPECT_EQ(manager->dispatchInputData({}, {}, nullptr, {}, {}), 22) << "no image";
}

TEST_F(Frames, LateOnesAreDroppedBeforeTheyAreShown) {
    create();
    window = standin::newWindow();
    ASSERT_EQ(init({"preview_fb"}), 0);
    const struct {
        // 6 comes after 7 has been shown and is dropped. 0 is not taken for a late frame, and 1
        // passes after it although it is below 7: the numbers may start again from 0.
        int frame, message;
    } cases[] = {{5, kResult}, {7, kResult}, {6, kDropped}, {0, kResult}, {1, kResult}};
    for (const auto& [frame, message] : cases) {
        ASSERT_EQ(send(frame), 0);
        EXPECT_EQ(answer().message, message) << frame;
        // The message and the window have to agree: a result means one new frame in the window, a
        // drop means none.
        EXPECT_EQ(shown().size(), message == kResult ? 1u : 0u) << frame;
    }
}

TEST_F(Frames, WindowOfAnotherSizeShowsNoOldPictures) {
    create();
    window = standin::newWindow();
    control().nodes["preview_pf"].inPlace = control().nodes["preview_lsd"].inPlace = true;
    for (const std::vector<std::string>& nodes :
         {std::vector<std::string>{"preview_pf"}, {"preview_pf", "preview_lsd"}, {"preview_lsd"}}) {
        // component() builds the whole entry, so the width has to be changed after the assignment,
        // or it would be overwritten.
        config.components[PREVIEW_PIPELINE_PREVIEW] = component(nodes);
        config.components[PREVIEW_PIPELINE_PREVIEW].outputWidth = kWidth / 2;
        ASSERT_EQ(initConfig(), 0);
        ASSERT_EQ(send(1), 0);
        EXPECT_EQ(answer().message, kResult);
        // The frame still counts as a result for the client. The window stays empty, since its
        // buffers are half as wide as the picture and would show what they held before.
        EXPECT_TRUE(shown().empty()) << nodes.size() << " nodes";
    }
}

TEST_F(Frames, WindowThatLostItsConnectionIsConnectedAnew) {
    create();
    window = standin::newWindow();
    ASSERT_EQ(init({"preview_fb"}), 0);
    // The connection made for one frame is gone before the next. From the second round on, a
    // library that trusts its own note of being connected would show nothing.
    for (int frame = 1; frame <= 3; ++frame) {
        ASSERT_EQ(send(frame), 0);
        answer();
        EXPECT_THAT(shown(), ElementsAre(101)) << frame;
        native_window_api_disconnect(window, NATIVE_WINDOW_API_CPU);  // or another one has its address now
    }
}

TEST_F(Frames, FailedNodeIsToldAndNotShown) {
    create();
    window = standin::newWindow();
    control().nodes["preview_fb"].process = [](auto&, auto&, AlgoPreviewProcessData*) { return -3; };
    ASSERT_EQ(init({"preview_fb"}), 0);
    ASSERT_EQ(send(1), 0);
    EXPECT_EQ(answer().message, kResult);
    EXPECT_TRUE(shown().empty());
    KV info;
    // The error is read with an empty result, so it doesn't come from the data of the frame.
    // Behind the colon stands -3, the value that the node returned.
    camVynSetResultInfo({}, kResult, info);
    EXPECT_EQ(VYNParamsHolder::get(info, "preview_error_code"), "13:-3");
}

// Three ways to fail: preview_lsd leaves its output buffer unwritten, preview_video_pi fails in
// place, and preview_eye_enhance passes the picture on before it fails. Each must count as if it
// weren't in the list, so the luma is 100 plus the number of nodes that worked.
TEST_F(Frames, NodesWorkOnWithoutWhatAFailedOneLeft) {
    create();
    control().nodes["preview_pf"].inPlace = true;
    const auto fail = [](auto&, auto&, AlgoPreviewProcessData*) { return -3; };  // and writes nothing
    control().nodes["preview_lsd"].process = fail;
    control().nodes["preview_video_pi"].process = fail;
    control().nodes["preview_video_pi"].inPlace = true;
    control().nodes["preview_eye_enhance"].inPlace = true;
    control().nodes["preview_eye_enhance"].process = [](VYNAlgoPipeline& pipeline, VYNAlgoNode& node,
                                                        AlgoPreviewProcessData* item) {
        // The frame is on its way to the next node before the error is returned. The pipeline must
        // not pass it on a second time because of the -3.
        pipeline.deliverBuffer(&node, item, 0);  // the picture as it was
        return -3;
    };
    const struct {
        std::vector<std::string> nodes;
        int luma;
    } cases[] = {{{"preview_lsd", "preview_fb"}, 101},
                 {{"preview_lsd", "preview_pf"}, 101},
                 {{"preview_fb", "preview_lsd", "preview_pf"}, 102},
                 {{"preview_fb", "preview_lsd", "preview_aicolor"}, 102},
                 {{"preview_video_pi", "preview_fb"}, 101},
                 {{"preview_video_pi", "preview_pf"}, 101},
                 {{"preview_fb", "preview_video_pi", "preview_pf"}, 102},
                 {{"preview_eye_enhance", "preview_fb"}, 101},
                 {{"preview_eye_enhance", "preview_pf"}, 101},
                 {{"preview_fb", "preview_eye_enhance", "preview_aicolor"}, 102}};
    // The rounds without a window come first, because the fixture keeps the window once it is set.
    for (const bool toWindow : {false, true}) {
        if (toWindow) window = standin::newWindow();
        for (const auto& [nodes, luma] : cases) {
            SCOPED_TRACE(testing::PrintToString(nodes) + (toWindow ? " window" : ""));
            ASSERT_EQ(init(nodes), 0);
            ASSERT_EQ(send(1), 0);
            const Answer got = answer();
            EXPECT_EQ(got.message, kResult);
            // ElementsAre with one value also fails when the frame is shown twice, which a node
            // that delivers and then fails could cause.
            if (toWindow)
                EXPECT_THAT(shown(), ElementsAre(luma));
            else
                EXPECT_EQ(got.luma, luma);
        }
        // The part below reads the luma from the answer, and that is -1 when there is a window.
        if (toWindow) continue;
        // Here the failing node is the last one, so there is no later node to replace its output.
        // The answer must carry the 101 that preview_fb made.
        for (const char* last : {"preview_lsd", "preview_video_pi", "preview_eye_enhance"}) {
            ASSERT_EQ(init({"preview_fb", last}), 0);
            ASSERT_EQ(send(1), 0);
            EXPECT_EQ(answer().luma, 101) << last;
        }
    }
}

TEST_F(Frames, KeptFrameComesBackWhenItsNodeEnds) {
    create();
    // Static, so that the functions below reach both without capturing anything. Process sets home
    // before it keeps the first frame, so uninit finds it set whenever there is a frame to give
    // back.
    static std::vector<AlgoPreviewProcessData*> kept;
    static VYNAlgoPipeline* home = nullptr;
    Node& node = control().nodes["preview_fb"];
    node.process = [](VYNAlgoPipeline& pipeline, auto&, AlgoPreviewProcessData* item) {
        home = &pipeline;
        kept.push_back(item);
        // With kFrameKept the node takes over the frame: the pipeline neither passes it on nor
        // answers for it until the node hands it back.
        return VYNAlgoNode::kFrameKept;
    };
    node.uninit = [] {
        // The exchange empties the list while it is walked, so a second call of uninit can't give
        // the same frame back twice.
        for (AlgoPreviewProcessData* item : std::exchange(kept, {})) home->dropParams(item);
    };
    ASSERT_EQ(init({"preview_fb"}), 0);
    ASSERT_EQ(send(1), 0);
    ASSERT_EQ(send(2), 0);
    ASSERT_EQ(manager->deinit(), 0);
    // deinit() must not lose a frame that a node held: both come back to the client, as dropped
    // ones.
    for (const Answer& got : answers(2)) EXPECT_EQ(got.message, kDropped);
}

TEST_F(Frames, DamagedMetadataAreRefused) {
    create();
    ASSERT_EQ(init({"preview_fb"}), 0);
    int refused = 0;
    // One bit is flipped per round, over 48 bytes: bit 19, for example, is in byte 19 / 8 = 2
    // under the mask 1 << 3 = 8.
    for (int bit = 0; bit < 8 * 48; ++bit) {  // of the block's header
        const image_info_t image = lend(bit, 0);
        reinterpret_cast<uint8_t*>(image.logicMetadata)[bit / 8] ^= 1 << bit % 8;
        // An accepted frame is answered like any other, so its answer has to be fetched before the
        // next round. A refused one still belongs to the client, who takes the image back himself.
        if (manager->dispatchInputData({}, {image}, nullptr, {}, {}) == 0) {
            answer();
        } else {
            takeBack(image);
            ++refused;
        }
    }
    // Not each flip does harm, so some rounds may pass. More than 96 of the 384 must be refused,
    // as many bits as 12 bytes have.
    EXPECT_GT(refused, 8 * 12);
}

TEST_F(Frames, MetadataBufferIsLockedUntilItsFrameGoesBack) {
    create();
    ASSERT_EQ(init({"preview_fb"}), 0);
    AHardwareBuffer* buffer = nullptr;
    ASSERT_EQ(camVynBufferAllocate(100'000, 1, 33, &buffer, 0x33, nullptr), 0);
    const auto write = [&](const char* text, bool isDamaged) {
        const CameraTags::Block block = CameraTags::newBlock();
        tags.set(block, "com.kelmar.vyn.result.data", std::vector<char>(text, text + strlen(text)));
        // The lock lasts until the end of write(), so the library finds the buffer unlocked when
        // the frame is sent.
        const PlaneLock lock(buffer, kLockReadWrite);
        // The size is that of the whole allocation, not of the filled part, and fits into the
        // 100'000 bytes. A block holds offsets and no pointers, so it can be copied as plain
        // bytes.
        memcpy(lock.planes.planes[0].data, block.get(), get_camera_metadata_size(block.get()));
        if (isDamaged) memset(lock.planes.planes[0].data, 0xff, 64);
    };
    // -1 tells a callback that never ran from one that found the buffer without locks.
    int locksInside = -1;
    inCallback = [&](int message, const auto&) {
        if (message == kResult) locksInside = standin::stateOf(buffer).locks;
    };
    const struct {
        const char* text;
        int frame;
        bool isDamaged;
    } cases[] = {{"[camera_id;INT;0;][frameId;INT;7;]", 7, false},
                 {"[frameId;INT;;]", -1, false},
                 {"", -1, false},
                 {"[frameId;INT;7;]", -1, true}};
    // The frame number comes from the text in the buffer. Where it is empty, has no value or can't
    // be read, the frame is still answered, with -1 for its number.
    for (const auto& [text, frame, isDamaged] : cases) {
        write(text, isDamaged);
        image_info_t image = lend(3, 0);
        image.metaBuffer = buffer;
        ASSERT_EQ(manager->dispatchInputData({}, {image}, nullptr, {}, {}), 0);
        EXPECT_EQ(answer().frame, frame);
        EXPECT_EQ(locksInside, 0) << "the client recycles it";
    }
    inCallback = nullptr;
    AHardwareBuffer_release(buffer);
}

TEST_F(Frames, ResultsKeepTheLastCurvesThatWereFound) {
    create();
    ASSERT_EQ(init({"preview_fb"}), 0);
    std::string gamma;
    inCallback = [&](int, const std::vector<callback_data_t>& results) {
        void* text = nullptr;
        size_t length = 0;
        VYNMetadata::getMetadata(results[0].pInputImages->front().logicMetadata, tags.ids, "com.kelmar.vyn.result.data",
                                 &text, &length);
        // The text is passed with its length, so it needs no closing zero in the metadata.
        gamma = getStringValue({static_cast<char*>(text), length}, "preview_hlg_gamma");
    };
    // The curve is sent with the second frame alone. The first has nothing to fall back on and
    // yields zeros, the third must repeat the curve of the second.
    for (const bool hasCurve : {false, true, false}) {
        const std::string before = gamma;
        const image_info_t image = lend(1, 0);
        // Two points as pairs of x and y, a straight line from 0 to 1. Spread over the table it
        // rises by 1023 / 255, about 4 per point, hence 0, 4, 8.
        const float line[] = {0, 0, 1, 1};
        if (hasCurve) VYNMetadata::setMetadata(image.logicMetadata, ANDROID_TONEMAP_CURVE_GREEN, line, 4);
        ASSERT_EQ(manager->dispatchInputData({{"hdr_trans_preview", "true"}}, {image}, nullptr, {}, {}), 0);
        answer();
        // gamma is empty until the first callback has run, so this picks out the first round.
        if (before.empty())
            EXPECT_THAT(gamma, testing::StartsWith("[0, 0, 0")) << "nothing is known yet";
        else
            EXPECT_THAT(gamma, testing::StartsWith("[0, 4, 8")) << hasCurve;
    }
    inCallback = nullptr;
}

TEST_F(Frames, ResultsArePairsForClientsThatWantThemSo) {
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
               R"({"com.kelmar.vyn.result.using.string": {"type": "int", "value": [1]}})");
    const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
    // The file has to be read before the frames are sent: the pairs need its value of 1 as well as
    // the wish that comes with each frame.
    ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);
    create();
    ASSERT_EQ(init({"preview_fb"}), 0);
    KV info;
    inCallback = [&](int type, const std::vector<callback_data_t>& results) {
        // Cleared so that a missing key is missing in this result and not covered by an earlier
        // one.
        info.clear();
        camVynSetResultInfo(results[0], type, info);
    };
    for (const char* wanted : {"false", "true"}) {
        ASSERT_EQ(send(1, {{"result_using_string", wanted}}), 0);
        answer();
        EXPECT_EQ(VYNParamsHolder::get(info, "result_using_string"), wanted == std::string("true") ? "true" : "");
        EXPECT_EQ(VYNParamsHolder::get(info, "buffer_Timestamp"), wanted == std::string("true") ? "1001" : "");
    }
    inCallback = nullptr;
}

// Scene detection works on copies, which the client never sent.
TEST_F(Frames, DumpsShowWhatEachNodeReadAndWrote) {
    standin::property("persist.vendor.camera.autoImageDump", "true");
    create();
    config.components[PREVIEW_PIPELINE_ASD] = component({"preview_asd"});
    // The copy is taken from the default pipeline, so preview_asd gets the client's picture and
    // not what preview_fb made of it: its input is 100, while preview_aicolor reads 101.
    config.components[PREVIEW_PIPELINE_ASD].mPipelineToCopyFrom = "pipeline_default";
    ASSERT_EQ(init({"preview_fb", "preview_aicolor"}, {{"package_name", "app"}}), 0);
    while (noticed() < 2) std::this_thread::yield();
    ASSERT_EQ(send(10), 0);
    // One answer is for the preview and one for the copy. Both have to be in before the directory
    // is read, or some files might not be there yet.
    answers(2);
    std::map<std::string, int> lumas;
    for (const auto& file :
         std::filesystem::directory_iterator(phone.path("/sdcard/Android/data/app/files/spdebug/previewdump"))) {
        const std::string name = file.path().filename();
        // What stands before "preview_" in a file name is cut off, so the keys don't depend on it.
        // The first byte of the file stands for the luma of the picture.
        lumas[name.substr(name.find("preview_"))] = std::ifstream(file.path(), std::ios::binary).get();
    }
    standin::property("persist.vendor.camera.autoImageDump", nullptr);
    const std::map<std::string, int> expected = {
        {"preview_fb_input_0_0.yuv", 100},      {"preview_fb_output_0.yuv", 101},
        {"preview_aicolor_input_0_0.yuv", 101}, {"preview_aicolor_output_0.yuv", 102},
        {"preview_asd_input_0_0.yuv", 100},     {"preview_asd_output_0.yuv", 101}};
    // Comparing whole maps also catches a file too many, not just a missing or wrong one.
    EXPECT_EQ(lumas, expected);
}

TEST_F(Frames, CaptureOutOfThePreviewLeavesNothingBehind) {
    create();
    config.components[PREVIEW_PIPELINE_CAPTURE] = component({"preview_pf"});
    ASSERT_EQ(init({"preview_fb"}), 0);
    while (noticed() < 2) std::this_thread::yield();
    // The settings of the frame choose its pipeline. The answer names pipeline_capture, and 101
    // instead of 102 shows that one node worked on the picture, not preview_fb and preview_pf in
    // turn.
    ASSERT_EQ(
        send(1,
             {{"pipeline", "pipeline_capture"}, {"capture_last_frame", "true"}, {"capture_need_reprocess", "false"}}),
        0);
    const Answer got = answer();  // and the capture side, which isn't there, has refused the picture
    EXPECT_EQ(got.pipeline, "pipeline_capture");
    EXPECT_EQ(got.luma, 101);
}

TEST_F(Frames, RingKeepsTheLatestResults) {
    create();
    ASSERT_EQ(init({"preview_fb"}), 0);
    for (const int frame : {10, 13, 200}) {
        ASSERT_EQ(send(frame), 0);
        answer();
        EXPECT_EQ(g_lastResultFrameIdx, uint32_t(frame));
    }
    // A result lies in the slot of its frame number modulo 128. Frame 200 goes to slot 72, and the
    // frames skipped before it get the data of the last one that came, frame 13 with its 1013.
    const auto time = [](int slot) { return g_previewResultData[slot].preview.bufferTimestamp; };
    EXPECT_EQ(time(200 % 128), 1200);
    EXPECT_EQ(time(199 % 128), 1013);
    // Between 13 and 200 lie 186 frames, more than the ring holds. Filling begins at 200 - 127 =
    // 73, so together with frame 200 each of the 128 slots is written once.
    EXPECT_EQ(time(73), 1013) << "127 frames are filled up at most";
}

}  // namespace
