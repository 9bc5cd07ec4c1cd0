// Previews and captures side by side, through the exported functions.

#include "CaptureClient.h"

#include "fixtures/TestAlgos.h"
#include "preview/CameraTags.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <atomic>
#include <future>
#include <string>
#include <thread>

namespace {

class Previews : public CaptureClient {
protected:
    Previews() { sPreviews = this; }
    ~Previews() override { camVynPreviewDestroy(); }

    void createPreview(int capturePipeline = 0) {
        camVynPreviewCreate(onNotice, onPreview, nullptr, {}, true);
        VYNPipelineConfig config;
        config.mCameraNum = 1;
        for (const int i : {int{PREVIEW_PIPELINE_PREVIEW}, int{PREVIEW_PIPELINE_CAPTURE}}) {
            VYNComponent& component = config.components[i];
            component.enable = i == PREVIEW_PIPELINE_PREVIEW || capturePipeline;
            component.masterWidth = component.outputWidth = kWidth;
            component.masterHeight = component.outputHeight = kHeight;
            component.algoNodes = {i == PREVIEW_PIPELINE_PREVIEW ? "preview_fb" : "preview_pf"};
        }
        KV vendorTags;
        for (const auto& [name, id] : tags.ids) vendorTags.push_back({name, std::to_string(id)});
        mAwaited = 1 + capturePipeline;
        ASSERT_EQ(
            camVynPreviewInit(nullptr, {{"capture_mode", mode}, {"camera_id", "0"}}, config, vendorTags, nullptr, {}),
            0);
        while (mAwaited > 0) std::this_thread::yield();
    }

    // What the library says with a frame, and the text that it writes into the frame's metadata.
    KV show(int frame, const KV& params = {}) {
        preview_param_t request;
        request.params = params;
        request.params.push_back({"preview_callback_type", "0"});
        request.images.resize(1);
        image_info_t& image = request.images[0];
        image.frameId = frame;
        const CameraTags::Block metadata = CameraTags::newBlock();
        image.logicMetadata = metadata.get();
        EXPECT_EQ(camVynBufferAllocate(kWidth, kHeight, 17, &image.imageBuffer, 0x33, nullptr), 0);
        const BufferRef buffer(image.imageBuffer);
        mInfo = {};
        KV answer;
        EXPECT_EQ(camVynPreviewProcess(nullptr, request, answer), 0);
        KV info = mInfo.get_future().get();
        void* text = nullptr;
        size_t length = 0;
        VYNMetadata::getMetadata(metadata.get(), tags.ids, "com.kelmar.vyn.result.data", &text, &length);
        info.push_back({"text", {static_cast<char*>(text), length}});
        return info;
    }

    const CameraTags tags;

private:
    static void onNotice(int, const KV&) { --sPreviews->mAwaited; }
    static void onPreview(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
        if (type != CALLBACK_MSG_PREVIEW_RESULT && type != CALLBACK_MSG_DROP_FRAME) return;
        const callback_data_t& result = results.front();
        KV info;
        camVynSetResultInfo(result, type, info);
        if (AHardwareBuffer* const picture = result.image.imageBuffer) {
            object_info_t objects;
            objects.hardwareBufferVector = {{"", std::to_string(reinterpret_cast<intptr_t>(picture))}};
            KV answer;
            camVynReleaseBuffer({{"pipeline_name", result.pipelineName}}, objects, answer);
        }
        sPreviews->mInfo.set_value(std::move(info));
    }
    static inline Previews* sPreviews = nullptr;
    std::atomic<int> mAwaited{0};
    std::promise<KV> mInfo;
};

std::string find(const KV& info, const char* key) { return VYNParamsHolder::get(info, key); }

TEST_F(Previews, FramesBringAdviceOnceTheCaptureSideIsReady) {
    create();
    createPreview();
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

TEST_F(Previews, OpenCaptureIsNotDisturbedByOneOutOfThePreview) {
    create();
    createPreview(1);
    init();
    const KV params = capture(7, 1);
    ASSERT_EQ(start(params), 0);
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
        create();
    }
    done = true;
    frames.join();
}

}  // namespace
