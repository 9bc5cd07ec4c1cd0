// Whole captures with the algorithm library, from the client's frames to its JPEG.

#include "companions/Scene.h"
#include "encode/JoinedFile.h"
#include "encode/JpegDecode.h"
#include "manager/CaptureManagerTest.h"

#include <dlfcn.h>

#include <cmath>
#include <future>
#include <memory>
#include <string>
#include <vector>

namespace {

using namespace scene;

constexpr int kQuickPicture = 1;  // message

// The edge of stillScene, five times softer and without the pattern. From a tenth to nine tenths,
// tanh takes 2.2 times its divisor: about 13 pixels here, under 3 with kEdgeSoftness. The tests'
// limit of 6 lies between the two.
Samples blurredScene(float x, float y) {
    return {kDark + (kBright - kDark) * (0.5f + 0.5f * std::tanh((x - edgeAt(y)) / 6)), {128, 128}};
}

// Runs each capture through a new manager. onResult is static and ignores its context pointer, so
// what it receives goes into two promises that live as long as the process; take waits for the
// JPEG, and the test itself for the quick picture's edge.
class Capture : public CaptureManagerTest {
protected:
    using Jpeg = std::vector<uint8_t>;
    // noise counts only for frames that are not raw, as drawRaw adds none.
    struct Frame {
        Scene scene;
        float noise;
        int compensation = 0;  // of the exposure, in sixths
        bool isRaw = false;
    };

    // The luma of a scene as a sensor sees it.
    static AHardwareBuffer* drawRaw(const Scene& scene) {
        // The caller owns the image. The lock ends when the method returns.
        AHardwareBuffer* const image = newImage(kRaw16);
        const PlaneLock lock(image, kLockReadWrite);
        const VynBufferPlane& plane = lock.planes.planes[0];
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                // Undoes the gamma of the luma, as a sensor's samples are proportional to light. A
                // luma of 150 is 0.311 of full light and is stored as 362 where the gain is 1 and
                // as 213 where it is 2; 255 reaches the full 1023.
                const float light = std::pow(scene(x + 0.5f, y + 0.5f).luma / 255, 2.2f);
                // In each block of two by two, one diagonal takes the full light. On the other,
                // the sample in the even row gets half of it and the one in the odd row 1/1.8.
                const float gain = (x + y) % 2 ? 1 : y % 2 ? 1.8f : 2;
                // rowStride counts bytes, so the row is found before the cast to 16-bit samples.
                reinterpret_cast<uint16_t*>(plane.data + y * plane.rowStride)[x] =
                    static_cast<uint16_t>(64 + 959 * light / gain);
            }
        return image;
    }

    // The client takes the picture out of its buffer, which is the library's.
    static void onResult(int type, const std::vector<callback_data_t>& results, void*, const KV&) {
        if (type == kQuickPicture) {
            // The message carries the buffer's address as a number. If it is 0 the promise stays
            // open, and a test that waits for it runs into its timeout.
            const auto image = VYNParamsHolder::get<int64_t>(results.at(0).params, "ref_buffer", 0);
            if (image != 0) quickEdge().set_value(edgeOf(Pixels(reinterpret_cast<AHardwareBuffer*>(image))));
        }
        if (type != kResult) return;
        const PlaneLock jpeg(results.at(0).image.imageBuffer, kLockRead);
        const uint8_t* const bytes = jpeg.planes.planes[0].data;
        // codecSize, not the size of the buffer, says where the JPEG ends. The bytes are copied
        // while the lock still holds.
        result().set_value({bytes, bytes + results[0].codecSize});
    }
    static std::promise<Edge>& quickEdge() {
        static std::promise<Edge> edge;
        return edge;
    }
    static std::promise<Jpeg>& result() {
        static std::promise<Jpeg> picture;
        return picture;
    }
    // Frame n is moved by kPoses[n - 1], so a burst can have at most eight frames. Returns an
    // empty JPEG if none arrives within a minute.
    Jpeg take(const std::string& mode, const std::string& algo, const std::vector<Frame>& frames,
              const KV& further = {}) {
        // A promise can be kept only once and gives out only one future, so each capture needs a
        // new one.
        result() = {};
        static void* const library = dlopen(COMPANIONS_DIR "/libquillalgos.so", RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
        standin::property("ro.hardware", "qcom");
        manager.reset();
        quickEdge() = {};
        manager = std::make_unique<VYNCaptureManager>(nullptr, onResult, nullptr, library, true);
        const KV params = capture(1, with({{"capture_mode", mode},
                                           {"capture_algo_list", algo},
                                           {"capture_request_num", std::to_string(frames.size())}},
                                          further));
        init(params);
        EXPECT_EQ(manager->startCapture(params, 0), 0);
        int number = 0;
        for (const auto& [scene, noise, compensation, isRaw] : frames) {
            image_info_t image = frame(++number);
            // The buffer and metadata that came with the image are let go before the pointers to
            // them are overwritten.
            VYN_BUFFER_RELEASE(image.imageBuffer);
            VYN_FREE(image.logicMetadata);
            const Scene seen = kPoses[number - 1](scene);
            // The number is also the seed. With the same grain in every frame, merging could not
            // lower the noise.
            image.imageBuffer = isRaw ? drawRaw(seen) : draw(seen, noise, number);
            image.logicMetadata = metadata(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION, compensation);
            EXPECT_EQ(add(params, image), 0);
        }
        image_info_t base;
        base.frameId = 1;
        slogan_info_v watermark;
        EXPECT_EQ(manager->processImages(params, {base}, {algo}, watermark, 0), 0);
        // It does no harm if the JPEG is already there: the promise holds it until the future
        // asks.
        auto picture = result().get_future();
        const bool came = picture.wait_for(std::chrono::seconds(60)) == std::future_status::ready;
        return came ? picture.get() : Jpeg();
    }
};

// Averaging eight frames divides the noise by the root of 8, from 6 to about 2.1, which is well
// below the limit of half. The edge belongs at 0 because the first frame, the base, has the pose
// that moves nothing.
TEST_F(Capture, BurstsArriveMerged) {
    const BufferRef single(draw(stillScene, kNoise));
    for (const char* mode : {"common", "professional"}) {
        SCOPED_TRACE(mode);
        const Jpeg jpeg = take(mode, "vyn_algo_mfll", std::vector<Frame>(8, {stillScene, kNoise}));
        const BufferRef picture = decodeJpeg(jpeg.data(), jpeg.size());
        ASSERT_TRUE(picture);
        EXPECT_LT(noiseOf(Pixels(picture.get())), 0.5f * noiseOf(Pixels(single.get())));
        EXPECT_NEAR(edgeOf(Pixels(picture.get())).place, 0, 0.3f);
    }
}

// The camera's first choice is a blurred one; a library finds the sharp one, and the merge builds on it.
TEST_F(Capture, RawBurstsAreMergedAroundTheirSharpestFrame) {
    const standin::Phone phone;
    phone.library("/odm/lib64/libarcsoft_turbo_hdr_grf.so", COMPANIONS_DIR "/libarcsoft_turbo_hdr_grf.so");
    phone.library("/odm/lib64/libquillhybridraw.so", COMPANIONS_DIR "/libquillhybridraw.so");
    configure(phone, R"("com.kelmar.vyn.hybridraw.support.version": {"type": "int", "value": [3]})");
    std::vector<Frame> burst(4, {blurredScene, 0, 0, true});
    // The sharp frame is the third, while take names frame 1 as the base.
    burst[2].scene = stillScene;
    const struct {
        const char *mode, *algo, *featureType;
    } captures[] = {{"common", "vyn_algo_turbo_hdr", "9"},
                    {"professional", "vyn_algo_turbo_hdr", "9"},
                    {"common", "vyn_algo_hybridraw", "52"},
                    {"professional", "vyn_algo_hybridraw", "52"}};
    for (const auto& [mode, algo, featureType] : captures) {
        SCOPED_TRACE(testing::Message() << mode << " " << algo);
        const Jpeg jpeg = take(mode, algo, burst, {{"capture_feature_type", featureType}});
        const BufferRef picture = decodeJpeg(jpeg.data(), jpeg.size());
        ASSERT_TRUE(picture);
        const Edge edge = edgeOf(Pixels(picture.get()));
        // The third pose looks 5.7 pixels further left, so the edge appears 5.7 further right. A
        // merge built on the first frame would have it near 0.
        EXPECT_NEAR(edge.place, -kPoses[2].x, 1) << "where the third frame has it";
        EXPECT_LT(edge.width, 6);
    }
}

// The user sees the sharp frame while the others are merged.
TEST_F(Capture, QuickPicturesOfRawBurstsShowTheSharpestFrame) {
    const standin::Phone phone;
    for (const char* library : {"libquillyuv.so", "libquillclarity.so", "libquillhybridraw.so"})
        phone.library((std::string("/odm/lib64/") + library).c_str(),
                      (std::string(COMPANIONS_DIR "/") + library).c_str());
    std::vector<Frame> burst(4, {blurredScene, 0, 0, true});
    burst[2].scene = stillScene;
    for (const char* version : {"1", "3"}) {
        SCOPED_TRACE(version);
        configure(phone, std::string(R"("com.kelmar.vyn.hybridraw.support.version": {"type": "int", "value": [)") +
                             version + "]}");
        const Jpeg jpeg = take("common", "vyn_algo_hybridraw,vyn_algo_raw2yuv", burst,
                               {{"capture_feature_type", "52"},
                                {"quick_jpeg", "true"},
                                {"quick_jpeg_version", "2"},
                                {"preview_width", std::to_string(kWidth)},
                                {"preview_height", std::to_string(kHeight)}});
        EXPECT_FALSE(jpeg.empty());
        // Asked for only now because take replaces the promise; a future fetched before it would
        // belong to the old one.
        auto quick = quickEdge().get_future();
        ASSERT_EQ(quick.wait_for(std::chrono::seconds(60)), std::future_status::ready);
        const Edge edge = quick.get();
        EXPECT_NEAR(edge.place, -kPoses[2].x, 4) << "but for a hundredth that is cut off each side";
        // If no bin reaches either level, both searches in edgeOf end at the last bin and the
        // width can be negative, which the upper limit alone would let through.
        EXPECT_GT(edge.width, 0);
        EXPECT_LT(edge.width, 6);
    }
}

// A wall and a lamp three times as bright as white: the picture with its gain map is as bright as the scene.
TEST_F(Capture, BracketsOfBrightScenesBecomeUltraHdrPictures) {
    const standin::Phone phone;
    phone.library("/odm/lib64/libquilluhdr.so", COMPANIONS_DIR "/libquilluhdr.so");
    configure(phone, R"("com.kelmar.vyn.jpegr.enable": {"type": "int", "value": [1]})");
    constexpr float kWall = 0.2f, kLamp = 3;
    const auto exposed = [](float exposure) {
        return [exposure](float x, float) {
            // Light above white is cut off. The lamp keeps its brightness only in the darkest
            // frame, where 3 * 0.25 = 0.75; the wall stays below white even in the brightest, at
            // 0.2 * 4 = 0.8.
            const float light = std::min((x < kWidth / 2 ? kWall : kLamp) * exposure, 1.f);
            return Samples{255 * std::pow(light, 1 / 2.2f), {128, 128}};
        };
    };
    // Twelve sixths are two stops, so -12 and 12 go with a quarter and four times the light.
    const std::vector<Frame> bracket{{exposed(1), 2, 0}, {exposed(0.25f), 2, -12}, {exposed(4), 2, 12}};
    // The map must be there in both rounds, though only one sets ultra_hdr_enable to 1.
    for (const auto& [mode, isAskedFor] : {std::pair("common", "0"), {"professional", "1"}}) {
        SCOPED_TRACE(mode);
        const pictures::JoinedFile file(take(mode, "vyn_algo_hdr", bracket, {{"ultra_hdr_enable", isAskedFor}}));
        ASSERT_FALSE(file.map.empty());
        const auto picture = pictures::decode(file.bytes.data(), file.bytes.size());
        const auto map = pictures::decode(file.map.data(), file.map.size());
        const float most = std::stof(file.property("GainMapMax"));
        // Puts picture and map together again: the luma is made linear and raised by a power of
        // two. A gain of 0 leaves it alone, while white with most * gain / 255 = 1.585 gives the
        // lamp's 3. The map may be smaller than the picture; its row is rounded down before it is
        // multiplied by the map's width.
        const auto lightAt = [&](int x, int y) {
            const int luma = picture.pixels[3 * (y * picture.width + x)];
            const int gain = map.pixels[y * map.height / picture.height * map.width + x * map.width / picture.width];
            return std::pow(luma / 255.f, 2.2f) * std::exp2(most * gain / 255);
        };
        // Both areas stay 40 pixels clear of the middle, so the poses cannot bring the other half
        // into them.
        EXPECT_NEAR(meanOf({40, 40, 280, 440}, lightAt), kWall, 0.1f * kWall);
        EXPECT_NEAR(meanOf({360, 40, 600, 440}, lightAt), kLamp, 0.1f * kLamp);
    }
}

}  // namespace
