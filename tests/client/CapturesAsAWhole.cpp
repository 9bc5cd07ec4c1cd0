// Version 3: a capture comes with its request, all frames at once.

#include "client/CaptureClient.h"
#include "client/ClientState.h"
#include "fixtures/TestAlgos.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <android/hardware_buffer.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <system/camera_metadata.h>

using namespace testalgos;
using testing::ElementsAre;

namespace {

// The role that marks an image as tuning data and not as a frame of the capture.
constexpr int kTuning = 4;

// Hands over whole captures with hand(), without a start or single frames. The algorithms'
// behaviour is set through control(), and the tests read what their handlers noted once the result
// has come.
class CapturesAsAWhole : public CaptureClient {
protected:
    // The handlers refer to locals of the test that has just ended, and control() outlives the
    // fixture. They are removed here, before the base class destroys the library.
    ~CapturesAsAWhole() override {
        control().on(PROCESS, ALGO_TYPE_MFLL, {});
        control().decide = nullptr;
    }
    void begin() {
        create("VYNVersion3");
        init();
        // Drops the calls of create() and init(), so that a test sees those of its captures alone.
        control().forgetCalls();
    }
    // The frames are numbered from 1 and share the hash 7, under which getHoldBuffers(7) counts
    // them. Images beyond the end of roles keep their default role.
    static std::vector<image_info_t> images(int count, const std::vector<int>& roles = {}) {
        std::vector<image_info_t> list;
        for (int i = 0; i < count; ++i) {
            list.push_back(image(i + 1));
            list.back().hash = 7;
            if (i < static_cast<int>(roles.size())) list.back().role = roles[i];
        }
        return list;
    }
    // The list is copied but its buffers are not, so after a refusal the caller's own list still
    // names what has to be given back. The number of frames in the parameters includes tuning
    // images.
    int hand(int64_t identity, std::vector<image_info_t> frames, const KV& more = {}) {
        KV params = capture(identity, static_cast<int>(frames.size()), more), answer;
        return camVynProcessImages(frames, params, {}, answer);
    }
};

TEST_F(CapturesAsAWhole, BecomePicturesAndHoldTheirImagesMeanwhile) {
    begin();
    int held = 0, frames = 0;
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
                     // Asked while the algorithm runs, when the capture must still hold all its
                     // images.
                     held = g_manager->getHoldBuffers(7);
                     frames = data->frameNum;
                     return 0;
                 }});
    // The second capture must again count 3, not 6, which shows that the first let its images go.
    for (const int64_t identity : {1, 2}) {
        EXPECT_EQ(hand(identity, images(3)), 0);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        EXPECT_EQ(picture.identity, identity);
        EXPECT_NEAR(picture.brightness, 100, 2);
        EXPECT_EQ(held, 3);
        EXPECT_EQ(frames, 3);
    }
    // The base class destroys the library once more afterwards, so this test also covers a second
    // call.
    camVynDestroy();
    EXPECT_EQ(g_manager, nullptr);
}

// The merge of a bracket tells its frames apart by that.
TEST_F(CapturesAsAWhole, TellTheExposureOfTheirFrames) {
    begin();
    std::vector<int64_t> found;
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
                     for (int i = 0; i < data->frameNum; ++i) found.push_back(data->vynInputBuff[i].evValue);
                     return 0;
                 }});
    std::vector<image_info_t> bracket;
    for (const int32_t compensation : {0, -12, 12}) {
        bracket.push_back(image(static_cast<int64_t>(bracket.size()) + 1));
        const MetaRef metadata(allocate_camera_metadata(4, 64));
        add_camera_metadata_entry(metadata.get(), ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, &compensation, 1);
        // Puts metadata with the exposure compensation in place of what image() made, and frees
        // the old block, which nothing else would name any more.
        VYN_FREE(std::exchange(bracket.back().logicMetadata, camVynMetadataCopy(metadata.get())));
    }
    EXPECT_EQ(hand(1, bracket), 0);
    EXPECT_EQ(result().message, PICTURE);
    // The values arrive as they were set and in the order of the frames, not sorted.
    EXPECT_THAT(found, ElementsAre(0, -12, 12));
}

TEST_F(CapturesAsAWhole, ComeThoughAnAlgorithmLosesThePicture) {
    begin();
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [](PictralData* data) {
                     // Takes the buffer out of the list and lets the temporary release it, so the
                     // picture is lost but not leaked.
                     BufferRef(std::exchange(data->vynInputBuff[0].imageBuffer, nullptr));
                     return 0;
                 }});
    for (const int frames : {1, 3}) {
        EXPECT_EQ(hand(frames, images(frames)), 0);
        const Result picture = result();
        EXPECT_EQ(picture.message, PICTURE);
        // 100 is the luma of the frames that were handed over, so the picture still shows their
        // content; the code below tells that something went wrong.
        EXPECT_NEAR(picture.brightness, 100, 2);
        EXPECT_EQ(picture["capture_error_code"], "82:3");
    }
}

TEST_F(CapturesAsAWhole, FreeTheBlocksThatTheirParametersName) {
    // An unusual size, so that another block that later gets the same address is not mistaken for
    // this one.
    constexpr size_t kOddSize = 54321;
    begin();
    // Switched on before the first allocation, as the check at the end relies on the blocks being
    // recorded.
    VYNMemTrace::s_dumpEnable = true;
    void* const bitmap = VYN_MALLOC(kOddSize);
    void* made = nullptr;
    control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
                     made = VYN_MALLOC(kOddSize);
                     // The algorithm leaves its block's address in the parameters, while the
                     // client's block is named in the request. Both have to be freed by the
                     // library.
                     data->pParamsHolder->set("thdr_grf_info", reinterpret_cast<int64_t>(made));
                     return 0;
                 }});
    EXPECT_EQ(hand(1, images(1), {{"aicutparambmpobj", std::to_string(reinterpret_cast<int64_t>(bitmap))}}), 0);
    EXPECT_EQ(result().message, PICTURE);
    camVynDestroy();
    for (void* block : {bitmap, made})
        EXPECT_NE(VYNMemTrace::mapDelete(block, __FILE_NAME__, __LINE__), kOddSize) << "still there";
    VYNMemTrace::s_dumpEnable = false;
}

TEST_F(CapturesAsAWhole, StayWithTheClientWhenTheyAreRefused) {
    begin();
    EXPECT_EQ(hand(1, {}), -1);
    // Both an empty list and one of 25 images are refused. The images are then given back here,
    // and the library must not hold any of them.
    const std::vector<image_info_t> tooMany = images(25);
    EXPECT_EQ(hand(2, tooMany), -1);
    for (const image_info_t& image : tooMany) giveBack(image);
    EXPECT_EQ(g_manager->getHoldBuffers(7), 0);
}

// The camera that leads gets the tuning data that come as images of their own; the rest goes.
TEST_F(CapturesAsAWhole, GiveTuningDataToTheLeadingCamera) {
    // With roles 0, 0 and 4, three images make two frames, and the first gets the tuning data. Of
    // two tuning images one is used. Without a frame of role 0, role 2 leads in common mode; in
    // portrait mode role 0 leads all the same, and as no frame has it, none is tuned.
    const struct {
        const char* mode;
        std::vector<int> roles;
        const char* camera;
        int leading;
        std::vector<bool> tuned;
    } cases[] = {
        {"common", {0, 0, kTuning}, "0", 0, {true, false}},
        {"common", {0, 2, kTuning, kTuning}, "0", 0, {true, false}},
        {"common", {2, 2, kTuning}, "0", 2, {true, false}},
        {"common", {1, 0, kTuning}, "1", 1, {true, false}},
        {"portrait", {2, 2, kTuning}, "0", 0, {false, false}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::PrintToString(each.roles) + each.mode);
        // Set before begin(), because init() and capture() read it.
        mode = each.mode;
        begin();
        int leading = -1;
        std::vector<bool> tuned;
        control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
                         leading = data->param("master_role", -1);
                         // One entry for each frame that the algorithm gets, so the length of the
                         // list also shows that tuning images are not among them.
                         for (int i = 0; i < data->frameNum; ++i) tuned.push_back(data->vynInputBuff[i].tdataBuffer);
                         return 0;
                     }});
        EXPECT_EQ(hand(1, images(static_cast<int>(each.roles.size()), each.roles), {{"camera_id", each.camera}}), 0);
        EXPECT_EQ(result().message, PICTURE);
        EXPECT_EQ(leading, each.leading);
        EXPECT_EQ(tuned, each.tuned);
        camVynDestroy();
    }
}

TEST_F(CapturesAsAWhole, InitialiseSomeAlgorithmsForThemselvesOnly) {
    phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
               R"({"com.kelmar.vyn.algos.init.while.capture": {"type": "string", "value": ["vyn_algo_lpnr"]}})");
    create("VYNVersion3");
    // Between create() and init(), unlike in begin(), so that the init of mfll is noted too.
    control().forgetCalls();
    init();
    const KV params = capture(1, 1);
    EXPECT_EQ(camVynBeforeCapture(params), 0);
    EXPECT_EQ(hand(1, images(1)), 0);
    EXPECT_EQ(result().message, PICTURE);
    // The uninit may follow the result, so it is awaited before the calls are compared. Only lpnr,
    // which the configuration names, ends with its capture; mfll stays.
    ASSERT_TRUE(control().waitForCall("uninit lpnr"));
    EXPECT_THAT(control().calls({"init ", "process ", "uninit "}),
                ElementsAre("init mfll", "init lpnr", "process mfll", "process lpnr", "uninit lpnr"));

    control().forgetCalls();
    // What was prepared for a capture that never comes has to be ended by deinit().
    EXPECT_EQ(camVynBeforeCapture(params), 0);  // and no capture comes
    deinit();
    EXPECT_TRUE(control().waitForCall("uninit lpnr"));
}

TEST_F(CapturesAsAWhole, AreDecidedForInThePreview) {
    begin();
    const auto decide = [](const char* mode) {
        decisionResult_info_t result;
        // The mode is given twice on purpose: the first must win, as the checks for "common" show.
        KV params = {{"capture_mode", mode}, {"capture_mode", "other"}, {"current_burst_capture_type", "2"}};
        // The manager is locked around the call, and the texts are copied into the returned pair.
        g_manager->lock();
        const int ret = g_manager->handlerPreviewMetaArrived(result, nullptr, params);
        g_manager->unlock();
        return std::pair(ret, result.resultVector);
    };
    control().decide = [](decisionResult_info_t* result, const void*, decisionInput_info_t* input) {
        result->mMultiFrameCount = 4;
        EXPECT_EQ(input->mParamsHolder->get("current_burst_capture_type"), "2");
        EXPECT_STREQ(input->captureMode, "common");
        return 0;
    };
    // A refused decision uses up no sequence number: the first good one after it still gets 0, and
    // the next gets 1, with a capture in between.
    EXPECT_EQ(decide("longExposure").first, -1);
    for (const char* next : {"0", "1"}) {
        const auto [ret, texts] = decide("common");
        EXPECT_EQ(ret, 0);
        // Stops the test here if the list is too short, before it is indexed.
        ASSERT_GT(texts.size(), 30u);
        EXPECT_EQ(texts[0].key, "previewdecision_sequenceid");
        EXPECT_EQ(texts[0].value, next);
        EXPECT_EQ(texts[1].value, "4");
        EXPECT_EQ(VYNParamsHolder::get(texts, "previewdecision_capture_mode"), "common");
        EXPECT_EQ(hand(1, images(1)), 0);
        EXPECT_EQ(result().message, PICTURE);
    }
}

// Nothing was developed for them, so no result took them.
TEST_F(CapturesAsAWhole, CloseTheFilesThatTheyDoNotFill) {
    begin();
    // The two descriptors go to the library with the request, so the test does not close them
    // itself.
    const int dng = open("/dev/null", O_WRONLY), heif = open("/dev/null", O_WRONLY);
    EXPECT_EQ(hand(1, images(1), {{"dng_fd", std::to_string(dng)}, {"heif_fd", std::to_string(heif)}}), 0);
    EXPECT_EQ(result().message, PICTURE);
    camVynDestroy();
    // fcntl() gives -1 for a descriptor that is no longer open.
    for (const int fd : {dng, heif}) EXPECT_EQ(fcntl(fd, F_GETFD), -1);
}

TEST_F(CapturesAsAWhole, MayBeProcessedAtOnce) {
    begin();
    const KV params = capture(1, 1);
    enum Way { GOOD, FAILS, LOSES_THE_PICTURE };
    for (const Way fails : {GOOD, FAILS, LOSES_THE_PICTURE}) {
        SCOPED_TRACE(fails);
        control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [fails](PictralData* data) {
                         if (fails == LOSES_THE_PICTURE)
                             BufferRef(std::exchange(data->vynInputBuff[0].imageBuffer, nullptr));
                         return fails == FAILS ? -3 : 0;
                     }});
        std::vector<image_info_t> frames = images(1);
        std::vector<void*> out;
        // Whatever goes wrong is reported as -1, also when the algorithm itself returned -3.
        EXPECT_EQ(camVynSyncProcessImages(frames, params, "vyn_algo_mfll", out), fails == 0 ? 0 : -1);
        if (fails != 0) {
            EXPECT_TRUE(out.empty());
            // After a failure the frame is still the client's, and nothing was put into out.
            giveBack(frames[0]);
            continue;
        }
        // On success the list has two entries, the picture and a null. The picture belongs to the
        // caller, who releases it; the frame is not given back.
        ASSERT_EQ(out.size(), 2u);
        EXPECT_EQ(out[1], nullptr);
        AHardwareBuffer_release(static_cast<AHardwareBuffer*>(out[0]));
    }
}

}  // namespace
