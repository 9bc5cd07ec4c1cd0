/*
 * Lends images to a VYNPreviewManager and records what it answers. A test calls create(), then
 * init(), which waits for a notice from the manager, then send(), which enters each image in mLent
 * and dispatches it. Answers arrive through the static callbacks, which reach the current fixture
 * by sClient; receive() returns output buffers, takes the lent images back and only then queues an
 * Answer for answers() to collect. mMutex guards the notices, answers and lent images. The
 * destructor ends the manager before it checks that nothing is still lent or alive.
 */
#pragma once

// A client of the preview manager that lends frames and keeps account of them: each must come back exactly once.

#include "base/VYNUtils.h"
#include "fixtures/TestAlgos.h"
#include "preview/VYNPreviewManager.h"

#include <pictral/PictralApi.h>
#include <pictral/VynBuffer.h>
#include <pictral/VynWindow.h>

#include "CameraTags.h"
#include "standin.h"

#include <android/native_window.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vndk/hardware_buffer.h>

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

class PreviewClient : public testing::Test {
public:
    static constexpr int kWidth = 64, kHeight = 48;

    struct Answer {
        int message;
        std::string pipeline;
        int frame;
        int luma = -1;  // the first sample of the picture, when there is one
        int kind = 0;   // PreviewFrameKind
        bool lastVideoFrame = false;
    };

    // The notice callback gets no pointer to its client, so the fixture is found through this
    // static. Only one fixture can be current at a time.
    PreviewClient() { sClient = this; }
    ~PreviewClient() override {
        // Must come first: ending the manager may still deliver answers, and these need the
        // members below and sClient. Only afterwards is it certain that no more images will come
        // back.
        manager.reset();
        EXPECT_TRUE(mLent.empty()) << mLent.size() << " images did not come back";
        if (window) camVynWindowDisconnect(window);  // the next one may have its address
        if (window) ANativeWindow_release(window);
        window = nullptr;
        EXPECT_EQ(standin::liveBuffers(), 0u);
        sClient = nullptr;
    }

    void create(void* library = testalgos::library(), bool isApplication = false) {
        manager = std::make_unique<VYNPreviewManager>(onNotice, onData, nullptr, library, isApplication);
        // unique_ptr::reset() clears its pointer before it deletes the object, so callbacks during
        // the manager's destruction need this plain copy.
        mManager = manager.get();
    }
    static VYNComponent component(const std::vector<std::string>& nodes) {
        VYNComponent made;
        // A component without nodes is off. Tests that want an enabled one without nodes must set
        // the flag themselves.
        made.enable = !nodes.empty();
        made.masterWidth = made.outputWidth = kWidth;
        made.masterHeight = made.outputHeight = kHeight;
        made.algoNodes = nodes;
        return made;
    }
    // Waits until the preview pipeline is ready.
    int init(const std::vector<std::string>& nodes, const KV& more = {}) {
        config.components[PREVIEW_PIPELINE_PREVIEW] = component(nodes);
        return initConfig(more);
    }
    // Sends config as it stands, completed by mode, cameras and the vendor tags. It waits for one
    // notice only, so a test with several pipelines has to count the others itself. A timeout is
    // reported as a failure, but 0 is still returned.
    int initConfig(const KV& more = {}) {
        init_info info;
        info.params = {{"capture_mode", mode}, {"camera_id", "0"}, {"logic_camera_id", "0"}};
        info.params.insert(info.params.end(), more.begin(), more.end());
        for (const auto& [name, id] : tags.ids) info.vendorTags.push_back({name, std::to_string(id)});
        config.mCameraNum = cameras;
        info.pipelineConfig = config;
        // Read before init(), because the notice may come before the call returns and would then
        // be counted as an old one.
        const size_t before = noticed();
        const int result = manager->init(info);
        if (result != 0) return result;
        std::unique_lock lock(mMutex);
        EXPECT_TRUE(mCame.wait_for(lock, kLimit, [&] { return mNotices > before; })) << "the preview is not ready";
        return 0;
    }

    // A frame of one image, or of one for each role. Its first luma sample is 100.
    int send(int frame, const KV& more = {}, std::vector<int> roles = {0}) {
        KV params = {{"identity", std::to_string(1000 + frame)}, {"preview_callback_type", window ? "1" : "0"}};
        params.insert(params.end(), more.begin(), more.end());
        std::vector<image_info_t> images;
        for (const int role : roles) images.push_back(lend(frame, role));
        const int result = manager->dispatchInputData(params, images, window, {}, {});
        if (result == 0) return 0;
        for (const image_info_t& image : images) takeBack(image);
        return result;
    }
    // The caller owns neither the buffer nor the metadata: both belong to the entry in mLent until
    // takeBack() frees them. The entry is made before the image is dispatched, so that even an
    // immediate answer finds it.
    image_info_t lend(int frame, int role, int width = kWidth, int height = kHeight) {
        image_info_t image;
        image.frameId = frame;
        image.timestamp = 1000 + frame;
        image.role = role;
        EXPECT_EQ(camVynBufferAllocate(width, height, 17, &image.imageBuffer, 0x33, nullptr), 0);
        *PlaneLock(image.imageBuffer, kLockReadWrite).planes.planes[0].data = 100;
        camera_metadata* const metadata = CameraTags::newBlock().release();
        image.logicMetadata = metadata;
        const std::lock_guard lock(mMutex);
        mLent.emplace(image.imageBuffer, metadata);
        return image;
    }

    void takeBack(const image_info_t& image) {
        const std::lock_guard lock(mMutex);
        const auto lent = mLent.find(image.imageBuffer);
        // On a second return the assertion leaves the function before anything is freed twice.
        ASSERT_NE(lent, mLent.end()) << "an image came back twice";
        free_camera_metadata(lent->second);
        // The entry goes before the buffer does, both under the lock. A new buffer may get the
        // same address, and its entry would not be stored while the old one was there.
        mLent.erase(lent);
        AHardwareBuffer_release(image.imageBuffer);
    }

    // Waits for that many answers of frames, then takes them all.
    std::vector<Answer> answers(size_t count) {
        std::unique_lock lock(mMutex);
        // A timeout is reported but not fatal, so the caller may get fewer answers than it asked
        // for. It may also get more, since all that have come are taken.
        EXPECT_TRUE(mCame.wait_for(lock, kLimit, [&] { return mAnswers.size() >= count; }))
            << mAnswers.size() << " of " << count << " answers came";
        return std::exchange(mAnswers, {});
    }
    // Any answers beyond the first are discarded with it. When none came in time, at() throws.
    Answer answer() { return answers(1).at(0); }
    size_t noticed() {
        const std::lock_guard lock(mMutex);
        return mNotices;
    }
    // What the window has shown since the last call: the first luma sample of each frame.
    std::vector<int> shown() const {
        std::vector<int> lumas;
        for (const auto& frame : standin::takeFrames(window))
            lumas.push_back(*PlaneLock(frame.buffer, kLockRead).planes.planes[0].data);
        return lumas;
    }

    standin::Phone phone;
    const CameraTags tags;
    std::string mode = "common";
    int cameras = 1;
    VYNPipelineConfig config;
    std::unique_ptr<VYNPreviewManager> manager;
    ANativeWindow* window = nullptr;
    // Runs for each message, at the start of receive() and without mMutex held, while the images
    // of the answer are not yet taken back and can still be read.
    std::function<void(int message, const std::vector<callback_data_t>&)> inCallback;

private:
    static constexpr std::chrono::seconds kLimit{20};
    static inline PreviewClient* sClient = nullptr;

    static void onNotice(int type, const KV&) {
        // Only this type is counted, as the sign that a pipeline is ready.
        if (type != 8) return;
        const std::lock_guard lock(sClient->mMutex);
        ++sClient->mNotices;
        sClient->mCame.notify_all();
    }
    static void onData(int message, const std::vector<callback_data_t>& results, void* context, const KV&) {
        sClient->receive(message, results, *static_cast<DataCallbackContext*>(context));
    }
    void receive(int message, const std::vector<callback_data_t>& results, const DataCallbackContext& context) {
        if (inCallback) inCallback(message, results);
        // Other messages carry no frame to account for. They reach only inCallback.
        if (message != CALLBACK_MSG_PREVIEW_RESULT && message != CALLBACK_MSG_DROP_FRAME) return;
        const callback_data_t& result = results.front();
        Answer answer{message, result.pipelineName, static_cast<int>(result.image.frameId),
                      -1,      context.kind,        result.previewResult.videoLastFrame != 0};
        if (result.image.imageBuffer)
            answer.luma = *PlaneLock(result.image.imageBuffer, kLockRead).planes.planes[0].data;
        // A picture in a buffer of the pipeline goes back to the manager, after its sample has
        // been read. One in a lent image comes back with the input images below. This has to be
        // asked before takeBack() removes the entries, or a lent buffer would be taken for the
        // pipeline's.
        if (result.image.imageBuffer && !isLent(result.image.imageBuffer))
            mManager->releaseBuffer({{"pipeline_name", result.pipelineName}}, result.image.imageBuffer);
        // Images without a buffer are skipped: a pipeline that works on copies answers with such
        // inputs.
        for (const image_info_t& image : *result.pInputImages)
            if (image.imageBuffer) takeBack(image);
        // The answer is queued last, so whoever waits for it finds the images already returned.
        // The lock is taken only here because takeBack() and isLent() lock the same mutex, which
        // is not recursive.
        const std::lock_guard lock(mMutex);
        mAnswers.push_back(answer);
        mCame.notify_all();
    }
    bool isLent(AHardwareBuffer* buffer) {
        const std::lock_guard lock(mMutex);
        return mLent.count(buffer) != 0;
    }
    VYNPreviewManager* mManager = nullptr;  // also while it ends
    std::mutex mMutex;                      // over all that follows
    std::condition_variable mCame;
    std::vector<Answer> mAnswers;
    size_t mNotices = 0;
    std::map<AHardwareBuffer*, camera_metadata*> mLent;
};
