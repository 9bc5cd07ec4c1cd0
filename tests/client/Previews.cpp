// Previews and captures side by side, through the exported functions.

#include "CaptureClient.h"

#include "client/PreviewClient.h"
#include "fixtures/TestAlgos.h"

#include <atomic>
#include <chrono>
#include <future>
#include <string>
#include <thread>

namespace {

// Joins a capture client and a preview client in one fixture and lets the two sides start, work
// and end in different orders. Frames go through show() and captures through take() or single
// calls, while testalgos::control() replaces the algorithm's decisions or a node's work.
// PreviewClient is the later base and is destroyed first, so the preview ends before the capture
// client does.
class Previews : public CaptureClient, protected PreviewClient {};

std::string find(const KV& info, const char* key) { return VYNParamsHolder::get(info, key); }

TEST_F(Previews, FramesBringAdviceOnceTheCaptureSideIsReady) {
    create();
    createPreview();
    // The frame itself comes back, but the capture side isn't initialised yet and the advice
    // carries an error in its place.
    EXPECT_EQ(find(show(1), "previewdecision_error_code"), "init:-1");
    init();
    testalgos::control().decide = [](decisionResult_info_t* result, const void*, decisionInput_info_t* input) {
        EXPECT_EQ(input->mParamsHolder->get("frameNumber"), "2");
        result->mMultiFrameCount = 5;
        return 0;
    };
    const KV info = show(2);
    EXPECT_EQ(find(info, "previewdecision_multiframecnt"), "5");
    EXPECT_NE(find(info, "text").find("[frameId;INT;2;]"), std::string::npos) << find(info, "text");
}

// A phone's maker says how many frames share a decision. What the client asks for anew is decided at once.
TEST_F(Previews, AdviceIsRenewedEveryFewFrames) {
    constexpr int kWarmUp = 30;
    // Frame numbers counted from the end of the warm-up, so the first measured frame is 1.
    std::vector<int> decided;
    testalgos::control().decide = [&](decisionResult_info_t*, const void*, decisionInput_info_t* input) {
        decided.push_back(input->mParamsHolder->get("frameNumber", 0) - kWarmUp);
        return 0;
    };
    const struct {
        const char* period;
        // With a period of 3, frames 1, 4 and 7 are due, and 5 is added because quick_shot_mode
        // changes there. That extra decision doesn't shift the rhythm: 7 still follows, not 8.
        // Periods 1 and 0 both decide for each frame.
        std::vector<int> frames;
    } cases[] = {{"3", {1, 4, 5, 7}}, {"1", {1, 2, 3, 4, 5, 6, 7}}, {"0", {1, 2, 3, 4, 5, 6, 7}}};
    for (const auto& [period, frames] : cases) {
        phone.file(
            "/odm/etc/camera/config/kelmar_camera_vyn_config",
            R"({"com.kelmar.vyn.previewdecison.skipcnt": {"type": "int", "value": [)" + std::string(period) + "]}}");
        create();
        createPreview();
        init();
        for (int frame = 1; frame <= kWarmUp; ++frame) show(frame);
        // Drops what the warm-up frames decided.
        decided.clear();
        for (int frame = 1; frame <= 7; ++frame) show(kWarmUp + frame, {{"quick_shot_mode", frame == 5 ? "1" : "0"}});
        EXPECT_EQ(decided, frames) << period;
        camVynPreviewDestroy();
        deinit();
        camVynDestroy();
    }
    // The function refers to this test's decided and must not outlive it.
    testalgos::control().decide = nullptr;
}

TEST_F(Previews, FramesKeptForAQuickPictureGoWithTheLastSide) {
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
               R"({"com.kelmar.vyn.quick.bitmap.preview.support": {"type": "int", "value": [1]}})");
    create();
    createPreview();
    init();
    deinit();
    camVynDestroy();
    // Sent after the capture side has gone. The preview side alone must keep the frame, and its
    // end must then free the last buffer.
    show(1, {{"turbo_raw_sence", "2"}}, ANDROID_CONTROL_CAPTURE_INTENT_STILL_CAPTURE);
    EXPECT_GT(standin::liveBuffers(), 1u) << "it is kept";
    camVynPreviewDestroy();
    EXPECT_EQ(standin::liveBuffers(), 0u);
}

TEST_F(Previews, OpenCaptureIsNotDisturbedByOneOutOfThePreview) {
    create();
    createPreview(1);
    init();
    const KV params = capture(7, 1);
    ASSERT_EQ(start(params), 0);
    // Identity 8 is a picture out of the preview, sent while capture 7 is started but has no frame
    // yet. The result must still be that of 7.
    KV snapshot = capture(8, 1);
    snapshot.insert(
        snapshot.end(),
        {{"pipeline", "pipeline_capture"}, {"capture_last_frame", "true"}, {"capture_need_reprocess", "false"}});
    show(1, snapshot);
    ASSERT_EQ(frame(params, 1), 0);
    ASSERT_EQ(request(params), 0);
    const Result got = result();
    EXPECT_EQ(got.message, PICTURE);
    EXPECT_EQ(got.identity, 7);
}

// A preview thread has the client give the frame's picture back, and nothing but the end itself waits for that thread.
TEST_F(Previews, MayEndWithoutWaitingForAFrame) {
    create();
    std::promise<void> begun;
    testalgos::control().nodes["preview_fb"].process = [&](auto&, auto&, auto*) {
        // Can be called only once, so this test sends a single frame.
        begun.set_value();
        return 0;
    };
    createPreview();
    // show() blocks until the result arrives, so it needs a thread of its own while the preview is
    // ended here.
    std::thread frame([&] { show(1); });
    begun.get_future().wait();
    // Lets the frame move on from the node towards the callback, where the client gives the
    // picture back.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    camVynPreviewDestroy();
    // Returns only if the frame was answered, as a result or as dropped, in spite of the end.
    frame.join();
}

TEST_F(Previews, CaptureSideMayComeAndGoMeanwhile) {
    create();
    createPreview();
    std::atomic<bool> done{false};
    std::thread frames([&] {
        for (int frame = 1; !done; ++frame) show(frame);
    });
    for (int round = 0; round < 5; ++round) {
        init();
        take(round + 1, 2);
        EXPECT_EQ(result().message, PICTURE);
        deinit();
        camVynDestroy();
        // Makes a new manager for the next round's init(), while the frames go on without a pause.
        create();
    }
    // The thread uses this fixture and must be over before its destructors run.
    done = true;
    frames.join();
}

}  // namespace
