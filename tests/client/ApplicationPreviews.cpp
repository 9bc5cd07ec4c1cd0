// Preview frames of an application: into its surfaces, and each thing that it lent back exactly once.

#include "ApplicationTest.h"

#include "client/ClientState.h"
#include "client/ResultDelivery.h"
#include "debug/SimulationFiles.h"
#include "manager/VYNCaptureManager.h"
#include "preview/CameraTags.h"

#include <pictral/PictralData.h>
#include <pictral/VYNMemTrace.h>

#include <android/native_window.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <thread>

namespace {

using testing::ElementsAre;
using testing::StartsWith;

// Fixture for a client that shows preview frames. The usual order is beginPreview(), attach(),
// waitUntilShown() and then show() for each frame; the library's replies arrive as transactions in
// app, partly from other threads, so tests wait for them before they look at the window. Each
// buffer that show() lends is noted in lent, and expectAllBack() waits until the library has let
// go of them.
class ApplicationPreviews : public Application {
protected:
    using Params = std::map<std::string, std::string>;

    ApplicationPreviews() {
        surface = app.addPointer(JNI_ACTION_GET_SURFACE, window);
        // The library asks here whether an object is still usable; isClosed makes the application
        // say no. Other codes leave the reply as it is.
        app.onTransaction = [this](int code, TransactMap&, TransactMap& reply) {
            if (code == TRANSACTION_TO_VISTREL_CHECK_OBJECT)
                reply[g_KeyAddPrev_checkoutResult] = {isClosed ? "-1" : "0"};
        };
    }
    // The client goes before the window that it may still draw into. isCreated stays true, so the
    // destructor of Application sends a further destroy.
    ~ApplicationPreviews() override {
        if (isCreated) send(APP_CMD_DESTROY);
        ANativeWindow_release(window);
    }

    // isCreated is set first, so the client is destroyed even if a later step fails.
    void beginPreview() {
        isCreated = true;
        send(APP_CMD_CREATE, {{g_KeyCreate_isVistrel, {"1"}}});
        configure();
    }
    // The caller's values win, because merge() and insert() skip keys that exist. Only vyn_module
    // needs an assignment: capture() has just brought in "2", and previews want "3" unless the
    // caller says otherwise. May be called again on a running client to change its components.
    void configure(const Params& more = {}, TransactMap objects = {}) {
        Params params = more;
        params.merge(capture(0, 1));
        if (!more.contains("vyn_module")) params["vyn_module"] = "3";
        const std::string prefix = "previewcfg_component_";
        params.insert({{"previewcfg_camera_num", "1"},
                       {"previewcfg_num_component", "1"},
                       {prefix + "componentname0", "preview"},
                       {prefix + "enable0", "true"},
                       {prefix + "masterwidth0", "64"},
                       {prefix + "masterheight0", "48"},
                       {prefix + "outputwidth0", "64"},
                       {prefix + "outputheight0", "48"},
                       {prefix + "algolist0", "preview_fb"}});
        Params vendorTags;
        for (const auto& [name, id] : tags.ids) vendorTags[name] = std::to_string(id);
        objects[g_KeyAlgoInit_params] = list(params);
        objects[g_KeyAlgoInit_vendorTagsIds] = list(vendorTags);
        // ASSERT leaves this function only; the test itself goes on after a refusal.
        ASSERT_EQ(send(APP_CMD_ALGO_INIT, objects)[g_KeyAlgoInit_result], std::vector<std::string>{"0"});
    }
    // The surface object is the same for all cameras, so two cameras can share one window; the
    // camera and the hash tell them apart.
    void attach(int camera, int hash) {
        ANativeWindow_acquire(window);  // comes with the answer
        send(APP_CMD_ATTACH_PREVIEW_SURFACE, {{g_KeyAttachPrev_targetCamLogicId, {std::to_string(camera)}},
                                              {g_KeyAttachPrev_prevSurface, {std::to_string(surface)}},
                                              {g_KeyAttachPrev_prevSurfaceHash, {std::to_string(hash)}}});
    }
    // Frames come back unprocessed until the pipeline has started.
    void waitUntilShown() {
        // Waiting for the close makes sure that a frame is finished before the window is looked
        // at. The loop ends only with a frame in the window, so a surface must be attached first.
        // That frame is taken out, and a test starts counting from an empty window.
        do {
            EXPECT_EQ(show(0), "0");
            app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT);
        } while (standin::takeFrames(window).empty());
    }
    void detach(int camera) {
        send(APP_CMD_DETACH_PREVIEW_SURFACE, {{g_KeyDetachPrev_targetCamLogicId, {std::to_string(camera)}}});
    }

    // Lends a new buffer with each call and returns the status of the transaction. The last
    // argument is the camera that the metadata is filed under; a value other than the
    // logic_camera_id is a way to have the frame refused.
    std::string show(int number, const Params& more = {}, const char* camera = "0") {
        const AHardwareBuffer_Desc desc{kWidth, kHeight, 1, 17, 0x33, 0, 0, 0};
        AHardwareBuffer* buffer = nullptr;
        EXPECT_EQ(AHardwareBuffer_allocate(&desc, &buffer), 0);
        // Noted before sending, so that a refused frame's buffer is checked and released as well.
        lent.push_back(buffer);
        Params params{{"frameNumber", std::to_string(number)},
                      {"identity", std::to_string(number)},
                      {"needMetadata", "true"},
                      {"logic_camera_id", "0"},
                      {"watermark_width", "2"},
                      {"watermark_height", "2"},
                      {"watermark_refwidth", "64"},
                      {"preview_callback_type", "1"}};
        // Assigned, not inserted: here the caller's values replace the defaults.
        for (const auto& [key, value] : more) params[key] = value;
        const auto object = [](int64_t handle) { return std::vector<std::string>{std::to_string(handle)}; };
        // 3000, 4000 and 5000 are bare handles without anything behind them; surface, buffer,
        // watermark and metadata are registered with app.
        return send(APP_CMD_ADD_PREVIEW_FRAME,
                    {{g_KeyAddPrev_params, list(params)},
                     {g_KeyAddPrev_imageBufferArray, object(3000)},
                     {g_KeyAddPreviewFB_ImageBuffer_0, object(3000)},
                     {g_KeyAddPreviewFB_Image_0, object(image)},
                     {g_KeyAddPreviewFB_HardwareBuffer_0,
                      object(app.addPointer(JNI_ACTION_GET_HARDWARE_BUFFER, buffer))},
                     {g_KeyAddPrev_metaObj, object(5000)},
                     {g_KeyAddPrev_watermarkBuf, object(watermark)},
                     {g_KeyAddPrev_roleVector, object(role)},
                     {g_KeyAddPrev_metaMap, {camera, std::to_string(metadataObject)}}})[g_KeyAddPrev_result]
            .at(0);
    }
    // The application's own references are the only ones that are left; threads stay attached.
    void expectAllBack() {
        // A text counts as clear when "attached" stands within its first three characters, which
        // leaves room for a short number before it. If the word is missing, find() gives npos,
        // which is not below 3. Each buffer must be down to the one reference from its allocation.
        const auto isBack = [this] {
            const std::string held = app.onLoan();
            return (held.empty() || held.find("attached") < 3) &&
                   std::all_of(lent.begin(), lent.end(),
                               [](const AHardwareBuffer* buffer) { return standin::stateOf(buffer).references == 1; });
        };
        // Threads may still be giving things back, so this asks up to 500 times, 10 ms apart,
        // about five seconds in all.
        for (int i = 0; i < 500 && !isBack(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_TRUE(isBack()) << app.onLoan();
    }

    CameraTags tags;
    ANativeWindow* const window = standin::newWindow();
    int64_t surface = 0;
    // app belongs to the base class and is complete by now, so an initialiser may use it.
    const int64_t watermark = app.addArray("0123456789abcdef", 16, 1);
    int64_t image = 4000;
    int64_t role = 0;  // an array of one
    bool isClosed = false;
};

TEST_F(ApplicationPreviews, StandInTheSurfaceOfTheirCamera) {
    beginPreview();
    // The same surface twice must not double the output; the loop below still finds one frame for
    // each one shown.
    attach(0, 5);
    attach(0, 5);
    waitUntilShown();
    for (int frame = 1; frame <= 5; ++frame) {
        EXPECT_EQ(show(frame, {{"slogan_buffer_size", "1000000000"}}), "0");  // of its watermark, which has 16 bytes
        const auto sent = app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT);
        // The wait returns what was sent up to the close. The callback lies between the check and
        // the close, so sent[1] is the one with the metadata.
        ASSERT_THAT(codes(sent), ElementsAre(8, 4, 5));
        EXPECT_NE(sent[1][g_KeyCbPrev_metadata], "");
        EXPECT_EQ(standin::takeFrames(window).size(), 1u) << frame;
    }
    attach(1, 6);  // the same window for another camera
    detach(0);
    // Camera 0 has no surface any more. The frame is accepted and comes back, but must not land in
    // the window, although camera 1 still uses it.
    EXPECT_EQ(show(6), "0");
    app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT);
    EXPECT_EQ(standin::takeFrames(window).size(), 0u);
    EXPECT_EQ(show(7, {{"needMetadata", "false"}}), "0");  // then it is the camera that was attached last
    app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT);
    EXPECT_EQ(standin::takeFrames(window).size(), 1u);
    // Detaching a camera that has no surface must do no harm.
    detach(1);
    detach(1);
    expectAllBack();
}

// A capture may read the list of the tags at any time, so it must not be filled while one runs.
TEST_F(ApplicationPreviews, LetCapturesKnowTheCamerasTagsBeforeTheyAreReady) {
    // Half a second for the node to initialise leaves time to look at the manager while it is not
    // ready.
    testalgos::control().nodes["preview_fb"].initMs = 500;
    beginPreview();  // only the preview
    EXPECT_EQ(static_cast<VYNCaptureManager*>(g_manager)->getVendorTAG()->size(), tags.ids.size());
    send(APP_CMD_DESTROY);
    send(APP_CMD_CREATE, {{g_KeyCreate_isVistrel, {"1"}}});
    // The second client is set up for captures as well; unlike the first, it shows whether the
    // tags are there before the initialisation is.
    configure({{"vyn_module", "1"}});
    // Proves that the initialisation is still under way, without which the next check would say
    // little.
    EXPECT_EQ(g_manager->getInitSent(), 0);
    EXPECT_EQ(static_cast<VYNCaptureManager*>(g_manager)->getVendorTAG()->size(), tags.ids.size());
    Params params = capture(1, 1);
    params.insert({{"simulationStateFlag", "1"}, {"simulationCaseId", "early"}});
    send(APP_CMD_START_CAPTURE, {{g_KeyStartCap_params, list(params)}});
    // The simulation parameters have the capture write its tags to a directory named after the
    // case. Read back, they must equal the camera's, so the capture saw the full list.
    EXPECT_EQ(loadVendorTags(kSimulationRoot + std::string("early/")), tags.ids);
}

TEST_F(ApplicationPreviews, AreRecordedIntoTheWindowOfTheInitialisation) {
    beginPreview();
    attach(0, 5);
    waitUntilShown();
    detach(0);  // whose address may then be that of the next window
    testalgos::control().nodes["preview_video_pi"].inPlace = true;
    // The surface is asked for during the initialisation this time, so its reference is acquired
    // here instead of in attach().
    ANativeWindow_acquire(window);
    const std::string prefix = "previewcfg_component_";
    // Overrides the component count and adds a second component, while configure() fills in the
    // first.
    configure({{"previewcfg_num_component", "2"},
               {"previewcfg_mIsSeparateStreamForPrevAndVideo", "1"},
               {prefix + "componentname1", "video"},
               {prefix + "enable1", "true"},
               {prefix + "masterwidth1", "64"},
               {prefix + "masterheight1", "48"},
               {prefix + "outputwidth1", "64"},
               {prefix + "outputheight1", "48"},
               {prefix + "algolist1", "preview_video_pi"}},
              {{"algoinit_surface_SURFACE_OBJECT_", {std::to_string(surface)}}});
    const int32_t video = 100;
    // show() sends this member with every frame from now on.
    role = app.addArray(&video, 1, sizeof video);
    const auto record = [this](const char* enable) {
        return send(APP_CMD_ENABLE_PIPELINE,
                    {{g_KeySetEnablePipeline_params, {"pipeline_name", "pipeline_video", "pipeline_enable", enable}}});
    };
    bool isRecorded = false;
    // Enabling is repeated with each frame, and 500 frames are the limit.
    for (int frame = 1; frame <= 500 && !isRecorded; ++frame) {  // until the node is at work
        record("true");
        EXPECT_EQ(show(frame), "0");
        const auto sent = app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT);
        const auto shown = standin::takeFrames(window);
        // The size is tested first, so sent[1] and shown[0] exist when they are read. A frame
        // counts as recorded when its callback names the video pipeline and its first byte is 1,
        // the mark of the node that worked on it.
        isRecorded = sent.size() == 3 && shown.size() == 1 &&
                     info(sent[1], "resultinfo_pipeline_name") == "pipeline_video" &&
                     *PlaneLock(shown[0].buffer, kLockRead).planes.planes[0].data == 1;
    }
    EXPECT_TRUE(isRecorded);
    record("false");
    // Switching off brings one more callback without a new frame, marked as the last of the video.
    const auto sent = app.waitForTransaction(TRANSACTION_TO_VISTREL_CALLBACK_PREVIEW);
    EXPECT_EQ(info(sent.back(), "resultinfo_is_last_videoframe"), "1");
    expectAllBack();
}

TEST_F(ApplicationPreviews, ComeBackAtOnceWhenRefused) {
    beginPreview();
    // Three ways to be refused: no camera id, metadata for camera 3 only, and an object that the
    // application has closed. All must give back what came with the frame.
    EXPECT_EQ(show(1, {{"logic_camera_id", ""}}), "-1");
    EXPECT_EQ(show(1, {}, "3"), "-1");
    isClosed = true;
    EXPECT_EQ(show(1), "-1");
    isClosed = false;
    expectAllBack();
    // Empties the list, so that the codes below belong to the frame after the destroy alone.
    app.takeTransactions();
    send(APP_CMD_DESTROY);
    EXPECT_EQ(show(1), "-1");
    // Even with no client the object is checked and closed, but there is no preview callback.
    EXPECT_THAT(codes(app.takeTransactions()), ElementsAre(8, 5));
    expectAllBack();
}

TEST_F(ApplicationPreviews, ComeBackWithoutAnObjectToClose) {
    beginPreview();
    // A detached frame ends with the callback and no close follows, so the wait is for the
    // callback.
    EXPECT_EQ(show(1, {{"isDetached", "true"}}), "0");
    EXPECT_THAT(codes(app.waitForTransaction(TRANSACTION_TO_VISTREL_CALLBACK_PREVIEW)), ElementsAre(8, 4));
    expectAllBack();
    // Without an image object the sequence is the full one again, with the close at its end.
    image = 0;
    EXPECT_EQ(show(1), "0");
    EXPECT_THAT(codes(app.waitForTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT)), ElementsAre(8, 4, 5));
    app.answer(JNI_ACTION_NEW_GLOBAL_REF, TransactMap());  // the application has no room for more
    // The frame is still accepted when no global reference can be made, and its callback still
    // comes.
    EXPECT_EQ(show(2), "0");
    app.waitForTransaction(TRANSACTION_TO_VISTREL_CALLBACK_PREVIEW);
    expectAllBack();
}

// ---- the early picture of a capture

class EarlyPictures : public ApplicationPreviews {
protected:
    // Calls the library's callback directly, with no client created. It sends before it returns,
    // so the transactions can be taken without waiting.
    FakeApplication::Transaction deliver(const callback_data_t& result) {
        custom_data_callback(CALLBACK_MSG_PREVIEW_RESULT, {result}, nullptr, {});
        const auto sent = app.takeTransactions();
        EXPECT_THAT(codes(sent), ElementsAre(TRANSACTION_TO_VISTREL_CALLBACK_PREVIEW));
        return sent.at(0);
    }
    // Fills all planes with one value. The lock ends on return, and lent keeps the reference for
    // the base class to release.
    AHardwareBuffer* buffer(uint32_t width, uint32_t height, uint32_t format, int value) {
        const AHardwareBuffer_Desc desc{width, height, 1, format, 0x33, 0, 0, 0};
        AHardwareBuffer* made = nullptr;
        EXPECT_EQ(AHardwareBuffer_allocate(&desc, &made), 0);
        lent.push_back(made);
        const PlaneLock lock(made, kLockReadWrite);
        memset(lock.planes.planes[0].data, value, lock.planes.size);
        return made;
    }
    // Parameters carry addresses as decimal text, so the object has to outlive the deliver() call
    // that uses it.
    static std::string address(const void* object) { return std::to_string(reinterpret_cast<intptr_t>(object)); }
};

TEST_F(EarlyPictures, AreBitmapsToShow) {
    // 8 * 6 pixels of three bytes, 144 in all. The bitmap has four to a pixel, so the last one is
    // expected as 70, 70, 70 and an opaque 255.
    std::vector<uint8_t> pixels(8 * 6 * 3, 70);
    buffer_info_t image;
    image.data = pixels.data();
    image.width = 8;
    image.height = 6;
    // What is passed is the address of this list of pointers, whose first entry is the image.
    const void* const gainmap[] = {&image, nullptr, nullptr};
    callback_data_t result;
    result.params = {{"ref_buffer", address(buffer(kWidth, kHeight, 17, 128))},
                     {"ref_gainmap_buffer", address(gainmap)},
                     {"ref_exif_data_enable", "1"}};
    const auto sent = deliver(result);
    EXPECT_EQ(sent["exifData_needExifData_BOOLEAN_BASIC_"], "1");
    FakeApplication::Bitmap& bitmap = app.bitmap(std::stoll(sent[g_KeyCb_refBitmap]));
    EXPECT_EQ(bitmap.width, kWidth);
    EXPECT_NEAR(*bitmap.pixel(kWidth - 1, kHeight - 1), 128, 3);
    ASSERT_NE(bitmap.gainmapBitmap, 0);
    const uint8_t* const last = app.bitmap(bitmap.gainmapBitmap).pixel(7, 5);
    EXPECT_THAT(std::vector<int>(last, last + 4), ElementsAre(70, 70, 70, 255));
    EXPECT_EQ(app.onLoan(), "");

    // With no bitmap to be had, the callback must still come, just without the bitmap's key.
    app.answer(JNI_ACTION_NEW_BITMAP, TransactMap());
    EXPECT_EQ(deliver(result).request.count(g_KeyCb_refBitmap), 0u);
}

TEST_F(EarlyPictures, AreJpegsToKeep) {
    callback_data_t result;
    // The buffer has 1000 bytes, of which codecSize declares 900 to be the picture; the array must
    // end there.
    result.image.imageBuffer = buffer(1000, 1, 33, 'j');
    result.codecSize = 900;
    result.params = {{"jpeg_callback_for_defer_job", "1"}};
    const auto array = deliver(result);
    EXPECT_EQ(app.array(std::stoll(array[g_KeyCb_refByteArray])), std::vector<uint8_t>(900, 'j'));

    const std::string config = "style";
    result.params.insert(result.params.end(), {{"jpeg_callback_hardware_buf", "true"},
                                               {"extend_data_size", "5"},
                                               {"watermark_config_addr", address(config.data())},
                                               {"watermark_config_size", "5"}});
    const auto sent = deliver(result);
    EXPECT_EQ(sent.request.count(g_KeyCb_hwBuff), 0u);
    auto* const handedOver = reinterpret_cast<AHardwareBuffer*>(std::stoll(sent[g_KeyCb_refHwBuff]));
    // The library has given its reference away with the address. Unless it is released with the
    // others, the count of live buffers at the end is not 0.
    lent.push_back(handedOver);  // it is the application's
    const PlaneLock lock(handedOver, kLockRead);
    const std::string content(reinterpret_cast<const char*>(lock.planes.planes[0].data),
                              std::stoul(sent[g_KeyCbCap_DataSize]));
    EXPECT_THAT(content, StartsWith(std::string(900, 'j')));
    // Searched from byte 900 on: the configuration has to follow the picture, not replace any of
    // it.
    EXPECT_NE(content.find(config, 900), std::string::npos);
}

}  // namespace
