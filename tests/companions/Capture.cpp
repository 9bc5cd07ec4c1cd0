// Whole captures with the algorithm library, from the client's frames to its JPEG.

#include "companions/Scene.h"
#include "encode/JpegDecode.h"
#include "manager/CaptureManagerTest.h"

#include <dlfcn.h>

#include <future>
#include <memory>

namespace {

using namespace scene;

class Capture : public CaptureManagerTest {
protected:
    // The client takes the picture out of its buffer, which is the library's.
    static void onResult(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
        if (type != kResult) return;
        const PlaneLock jpeg(results.at(0).image.imageBuffer, kLockRead);
        result().set_value(decodeJpeg(jpeg.planes.planes[0].data, results[0].codecSize));
    }
    static std::promise<BufferRef>& result() {
        static std::promise<BufferRef> picture;
        return picture;
    }
    BufferRef take(const std::string& mode, int frames) {
        result() = {};
        static void* const library = dlopen(COMPANIONS_DIR "/libquillalgos.so", RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
        standin::property("ro.hardware", "qcom");
        manager.reset();
        manager = std::make_unique<VYNCaptureManager>(nullptr, onResult, nullptr, library, true);
        const KV params = capture(1, {{"capture_mode", mode},
                                      {"capture_algo_list", "vyn_algo_mfll"},
                                      {"capture_request_num", std::to_string(frames)}});
        init(params);
        EXPECT_EQ(manager->startCapture(params, 0), 0);
        for (int i = 0; i < frames; ++i) {
            image_info_t image = frame(i + 1);
            VYN_BUFFER_RELEASE(image.imageBuffer);
            image.imageBuffer = draw(kPoses[i](stillScene), kNoise, i + 1);
            EXPECT_EQ(add(params, image), 0);
        }
        EXPECT_EQ(request(params), 0);
        auto picture = result().get_future();
        const bool came = picture.wait_for(std::chrono::seconds(60)) == std::future_status::ready;
        return came ? picture.get() : nullptr;
    }
};

TEST_F(Capture, BurstsArriveMerged) {
    const BufferRef single(draw(stillScene, kNoise));
    for (const char* mode : {"common", "professional"}) {
        SCOPED_TRACE(mode);
        const BufferRef picture = take(mode, 8);
        ASSERT_TRUE(picture);
        EXPECT_LT(noiseOf(Pixels(picture.get())), 0.5f * noiseOf(Pixels(single.get())));
        EXPECT_NEAR(edgeOf(Pixels(picture.get())).place, 0, 0.3f);
    }
}

}  // namespace
