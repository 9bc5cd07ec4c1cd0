// The nodes of the companion library that changes pictures.

#include "PreviewClient.h"

#include "preview/PreviewResults.h"

#include <pictral/PlatformFaceROIInfo.h>

#include <dlfcn.h>

#include <cstring>
#include <numeric>

namespace {

// Loads the real algorithms in place of the test ones and collects the luma of each preview
// result.
class RealNodes : public PreviewClient {
protected:
    RealNodes() {
        create(dlopen(COMPANIONS_DIR "/libquillalgos.so", RTLD_NOW));
        // Copies the picture while the result's buffer is still valid. mShown needs no lock of its
        // own: it is filled before the answer is queued and read after answers() has returned that
        // answer, and both go through mMutex.
        inCallback = [this](int message, const std::vector<callback_data_t>& results) {
            if (message != CALLBACK_MSG_PREVIEW_RESULT || results.front().pipelineName != "pipeline_preview") return;
            const PlaneLock lock(results.front().image.imageBuffer, kLockRead);
            for (int y = 0; y < kHeight; ++y) {
                // Rows may be padded, so each starts at a multiple of the stride and only kWidth
                // samples are taken. Index i of the result is therefore column i % kWidth.
                const uint8_t* const row = lock.planes.planes[0].data + y * lock.planes.planes[0].rowStride;
                mShown.insert(mShown.end(), row, row + kWidth);
            }
        };
    }

    // A frame whose luma follows the function, and its luma after the preview.
    std::vector<uint8_t> process(const std::function<uint8_t(int x, int y)>& luma, const char* tag = nullptr,
                                 const void* data = nullptr, int count = 0) {
        // Static, so that frame numbers keep rising over the tests of one process. The first is
        // 11.
        static int frame = 10;
        image_info_t image = lend(++frame, 0);
        {
            // The inner block ends this lock before the image is dispatched.
            const PlaneLock lock(image.imageBuffer, kLockReadWrite);
            const VynBufferPlane& plane = lock.planes.planes[0];
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x) plane.data[y * plane.rowStride + x] = luma(x, y);
            // A constant second plane keeps the colour the same everywhere, so that only luma
            // differs between inputs. It has half as many rows as the first.
            memset(lock.planes.planes[1].data, 100, size_t{lock.planes.planes[1].rowStride} * kHeight / 2);
        }
        if (tag) VYNMetadata::setMetadata(image.logicMetadata, tags.ids, tag, data, count);
        mShown.clear();
        EXPECT_EQ(manager->dispatchInputData({}, {image}, nullptr, {}, {}), 0);
        // Any pipeline's answer ends a wait in answers(), so the loop goes on until the preview's
        // own is among them. Answers of others are thrown away.
        for (bool came = false; !came;)  // scene detection answers for itself
            for (const Answer& got : answers(1)) came |= got.pipeline == "pipeline_preview";
        return mShown;
    }
    static double mean(const std::vector<uint8_t>& luma) {
        return std::accumulate(luma.begin(), luma.end(), 0.) / double(luma.size());
    }

private:
    std::vector<uint8_t> mShown;
};

TEST_F(RealNodes, SkinOfFacesGetsSmoother) {
    ASSERT_EQ(init({"preview_fb"}), 0);
    PlatformFaceROIInfo faces{};
    faces.faceCount = 1;
    // The faces are given in twice the picture's size, so the rectangle of 80 by 96 covers the
    // left 40 of the 64 columns over the full height of 48.
    faces.fdDimensionW = 2 * kWidth;
    faces.fdDimensionH = 2 * kHeight;
    faces.resultROI[0].faceRect = {0, 0, 80, 96};
    // A chequerboard of squares of 8 samples with a faint contrast, 120 against 126, which
    // smoothing can level out.
    const auto spots = [](int x, int y) { return uint8_t(x / 8 % 2 == y / 8 % 2 ? 120 : 126); };
    // The reference goes through the same node without faces, so the differences counted below
    // come from the face data alone.
    const auto plain = process(spots);
    const auto smoothed = process(spots, "com.kelmar.PlatformFaceROIInfoVYN", &faces, sizeof(faces));
    ASSERT_EQ(smoothed.size(), plain.size());
    int inFace = 0, beside = 0;
    for (size_t i = 0; i < plain.size(); ++i) (i % kWidth < 40 ? inFace : beside) += plain[i] != smoothed[i];
    // More than a quarter of the 40 * 48 = 1920 samples in the face must change, that is more than
    // 480, and not one beside it.
    EXPECT_GT(inFace, 40 * kHeight / 4);
    EXPECT_EQ(beside, 0);
}

TEST_F(RealNodes, DarkScenesGetBrighterByTheTunedCurves) {
    // The file has to be in place before the node is set up. Its curve has 257 points from 300
    // upwards in steps of 4, capped at 1023 from point 181 on.
    phone.file("/odm/etc/camera/gamma_preview_sdr_conf.json", [] {
        std::string curve = "[";
        for (int i = 0; i < 257; ++i) curve += (i ? "," : "") + std::to_string(std::min(1023, 300 + 4 * i));
        return R"({"MainGammaSet": {"NofaceGammaSet": [{"luxLow": 0, "luxHigh": 1000, "gammaTable": )" + curve +
               R"(]}], "FaceGammaSet": []}})";
    }());
    ASSERT_EQ(init({"preview_aicolor"}), 0);
    const auto grey = [](int, int) { return uint8_t(60); };
    // The expected mean is about 74.8 + 12 = 86.8. Even at the lower end of the tolerance, 80.8,
    // the grey of 60 has become clearly brighter.
    EXPECT_NEAR(mean(process(grey)), 300 * 255 / 1023. + 12, 6);
}

TEST_F(RealNodes, SceneDetectionMeasuresWhatIsTooBright) {
    config.components[PREVIEW_PIPELINE_ASD] = component({"preview_asd"});
    config.components[PREVIEW_PIPELINE_ASD].mPipelineToCopyFrom = "pipeline_default";
    ASSERT_EQ(init({"preview_default"}), 0);
    while (noticed() < 2) std::this_thread::yield();
    // The first 16 of 64 columns are at full white, which is where the ratio of 0.25 comes from.
    // The input's mean is (255 + 3 * 90) / 4 = 131.25, so the preview passes the check for more
    // than 100 if it stays roughly as bright.
    const auto quarter = [](int x, int) { return uint8_t(x < kWidth / 4 ? 255 : 90); };
    for (int i = 0; i < 3; ++i) EXPECT_GT(mean(process(quarter)), 100);
    std::string ratio;
    // Scene detection finishes on its own time, not with the preview's answer, so its result is
    // polled. Each try sends another frame and looks in the slot of the latest result; the slots
    // are reused in a ring by frame number.
    for (int i = 0; i < 200 && ratio.empty(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        process(quarter);
        ratio =
            VYNParamsHolder::get(g_previewResultData[g_lastResultFrameIdx % kPreviewResults].asd.asdResult.resultList,
                                 "asd_over_exposure_ratio");
    }
    EXPECT_EQ(ratio, "0.250000");
}

}  // namespace
