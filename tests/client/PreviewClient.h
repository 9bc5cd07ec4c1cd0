/*
 * Plays a client's preview side: it creates the pipelines, sends single frames and turns the
 * asynchronous callbacks into return values. createPreview() has to come first and returns once
 * the expected notices have arrived; show() then sends one frame and blocks until onPreview()
 * delivers its result through a promise. The callbacks are static and find the object through
 * sClient, so one client can exist at a time, and show() must not run on two threads at once.
 */
#pragma once

// The preview side of a client: one pipeline with a node of the tests' algorithm library, and frames that come back as
// they are.

#include "preview/CameraTags.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <string>
#include <thread>

class PreviewClient {
public:
    PreviewClient() { sClient = this; }
    // Ends the preview while mInfo and mAwaited still exist for callbacks that are under way.
    ~PreviewClient() { camVynPreviewDestroy(); }

    void createPreview(int capturePipeline = 0) {
        camVynPreviewCreate(onNotice, onPreview, nullptr, {}, true);
        VYNPipelineConfig config;
        config.mCameraNum = 1;
        for (const int i : {int{PREVIEW_PIPELINE_PREVIEW}, int{PREVIEW_PIPELINE_CAPTURE}}) {
            VYNComponent& component = config.components[i];
            // The capture pipeline is described in any case but enabled only on request.
            component.enable = i == PREVIEW_PIPELINE_PREVIEW || capturePipeline;
            component.masterWidth = component.outputWidth = kWidth;
            component.masterHeight = component.outputHeight = kHeight;
            component.algoNodes = {i == PREVIEW_PIPELINE_PREVIEW ? "preview_fb" : "preview_pf"};
        }
        KV vendorTags;
        for (const auto& [name, id] : tags.ids) vendorTags.push_back({name, std::to_string(id)});
        // One notice for each enabled pipeline, so capturePipeline must be 0 or 1: a 2 would
        // enable no more pipelines yet wait for a third notice. Set before the init call, because
        // notices may arrive during it.
        mAwaited = 1 + capturePipeline;
        ASSERT_EQ(
            camVynPreviewInit(nullptr, {{"capture_mode", "common"}, {"camera_id", "0"}}, config, vendorTags, nullptr, {}),
            0);
        while (mAwaited > 0) std::this_thread::yield();
    }

    // What the library says with a frame, and the text that it writes into the frame's metadata.
    KV show(int frame, const KV& params = {}, uint8_t intent = 1) {
        preview_param_t request;
        request.params = params;
        request.params.push_back({"preview_callback_type", "0"});
        request.images.resize(1);
        image_info_t& image = request.images[0];
        image.frameId = frame;
        // Held until the end of show(), since the library writes its text into this block and it
        // is read back below.
        const CameraTags::Block metadata = CameraTags::newBlock();
        image.logicMetadata = metadata.get();
        tags.set(metadata, ANDROID_CONTROL_CAPTURE_INTENT, std::vector{intent});
        EXPECT_EQ(camVynBufferAllocate(kWidth, kHeight, 17, &image.imageBuffer, 0x33, nullptr), 0);
        const BufferRef buffer(image.imageBuffer);
        // A promise can be fulfilled only once, so each frame needs a new one, in place before the
        // frame is sent because the answer comes through a callback.
        mInfo = {};
        KV answer;
        EXPECT_EQ(camVynPreviewProcess(nullptr, request, answer), 0);
        // Waits for the result or the dropped frame, and the metadata is read only after that.
        KV info = mInfo.get_future().get();
        void* text = nullptr;
        size_t length = 0;
        VYNMetadata::getMetadata(metadata.get(), tags.ids, "com.kelmar.vyn.result.data", &text, &length);
        info.push_back({"text", {static_cast<char*>(text), length}});
        return info;
    }

    const CameraTags tags;

private:
    static constexpr int kWidth = 64, kHeight = 48;

    static void onNotice(int, const KV&) { --sClient->mAwaited; }
    static void onPreview(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
        // Other messages are passed over; they would fulfil the promise too early or a second
        // time.
        if (type != CALLBACK_MSG_PREVIEW_RESULT && type != CALLBACK_MSG_DROP_FRAME) return;
        const callback_data_t& result = results.front();
        KV info;
        camVynSetResultInfo(result, type, info);
        if (AHardwareBuffer* const picture = result.image.imageBuffer) {
            object_info_t objects;
            objects.hardwareBufferVector = {{"", std::to_string(reinterpret_cast<intptr_t>(picture))}};
            KV answer;
            // The picture goes back before the promise is fulfilled, so show() can't return while
            // the client still holds it.
            camVynReleaseBuffer({{"pipeline_name", result.pipelineName}}, objects, answer);
        }
        sClient->mInfo.set_value(std::move(info));
    }
    static inline PreviewClient* sClient = nullptr;
    std::atomic<int> mAwaited{0};
    std::promise<KV> mInfo;
};
