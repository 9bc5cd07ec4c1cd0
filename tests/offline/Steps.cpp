// The steps that companion libraries have the camera hardware do.

#include "offline/HardwareTest.h"

#include <atomic>
#include <chrono>
#include <thread>

using standin::OfflineCamera;

namespace {

// Each test starts with the hardware registered; a test that needs another setup at registration
// has to unregister first.
class HardwareSteps : public HardwareTest {
protected:
    HardwareSteps() { registerHardware(); }

    AHardwareBuffer* other = nullptr;
    const std::unique_ptr<camera_metadata, decltype(&free_camera_metadata)> empty{allocate_camera_metadata(8, 64),
                                                                                  free_camera_metadata};

    // Converts the first frames of the record in place, each slot getting its YUV buffer; 0 means
    // that all were converted and -1 that at least one was not.
    int toYuv(int frames) { return b2yProcess(data.get(), 0, 0, 0, false, nullptr, frames); }
    void param(const char* key, const std::string& value) { data->pParamsHolder->set(key, value); }

    // A count and some rectangles in a record of the camera.
    void setRecord(int slot, const char* name, size_t size, const std::vector<std::pair<size_t, RECT>>& rects,
                   int32_t count) {
        std::vector<uint8_t> record(size);
        memcpy(&record[8], &count, sizeof(count));
        for (const auto& [offset, rect] : rects) memcpy(&record[offset], &rect, sizeof(rect));
        set(slot, tagOf(name, TYPE_BYTE), record);
    }
    // Reads only as much of the record as is needed to reach the end of the rectangle.
    RECT rectOf(int slot, const char* name, size_t offset) {
        std::vector<uint8_t> record(offset + sizeof(RECT));
        VYNMetadata::getRecord(data->logicMetadata[slot], tags, name, record.data(), record.size());
        RECT rect;
        memcpy(&rect, &record[offset], sizeof(rect));
        return rect;
    }
};

std::string text(const RECT& rect) {
    return std::to_string(rect.left) + " " + std::to_string(rect.top) + " " + std::to_string(rect.width) + " " +
           std::to_string(rect.height);
}

// ---- Bayer to YUV

TEST_F(HardwareSteps, ABurstOfRawFramesBecomesYuvInOneSession) {
    for (const uint32_t format : {kRaw10, kRaw16}) {
        reset();
        for (int i = 0; i < 3; ++i) add(format);
        ASSERT_EQ(toYuv(3), 0);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(formatOf(i), kNv12);
            // 38 dB is a typical error of about 3 steps of 255, which leaves room for the
            // interpolation of missing colours.
            EXPECT_GT(likeness(i), 38);
        }
    }
    // Six frames, but one configuration for each raw format: frames of a burst share a session.
    EXPECT_EQ(camera.counts().configurations, 2);

    reset();
    add(kRaw10);
    param("ultra_hdr_enable", "1");
    ASSERT_EQ(toYuv(1), 0);
    EXPECT_EQ(formatOf(0), kP010);
    EXPECT_GT(likeness(0), 38);
}

TEST_F(HardwareSteps, ABurstThatFailsLeavesNothingBehind) {
    struct Case {
        const char* name;
        std::function<void()> prepare;
        uint32_t formats[3];  // afterwards
    };
    // The expected formats show which slots were replaced: a converted frame keeps its YUV buffer
    // although the burst as a whole fails, and the others keep what they had.
    const Case cases[] = {
        {"first frame damaged", [&] { camera.behave({.failsBuffers = true}); }, {kRaw10, kNv12, kRaw10}},
        {"last frame damaged",
         [&] {
             // Two requests behave normally before the one that fails, so the damage meets the
             // third frame.
             camera.behave({}, 2);
             camera.behave({.failsBuffers = true});
         },
         {kNv12, kNv12, kRaw10}},
        {"dead at the second frame",
         [&] {
             camera.behave({});
             camera.behave({.delayMs = 50, .dies = true});
         },
         {kNv12, kRaw10, kRaw10}},
        {"no session", [&] { camera.refuse(OfflineCamera::OPEN); }, {kRaw10, kRaw10, kRaw10}},
        {"a frame that isn't raw",
         [&] { std::swap(data->vynInputBuff[1].imageBuffer, other); },
         {kNv12, kNv21, kRaw10}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        other = picture(kNv21, slopes).release();
        reset();
        for (int i = 0; i < 3; ++i) add(kRaw10);
        // Widths of 100, 102 and so on differ from case to case, so no session of an earlier case
        // fits and the refused opening is really reached.
        param("crop_width", std::to_string(100 + 2 * (&test - cases)));  // a session of its own
        const auto start = std::chrono::steady_clock::now();
        test.prepare();
        EXPECT_EQ(toYuv(3), -1);
        // A dead service or a lost frame must end in an error, not in a long wait.
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
        for (int i = 0; i < 3; ++i) EXPECT_EQ(formatOf(i), test.formats[i]) << i;
        // Whether or not the case swapped them, the slot and this pointer hold one reference each,
        // so each buffer is released once.
        VYN_BUFFER_RELEASE(std::exchange(other, nullptr));
        reset();
        // The camera may still be working on a frame when the burst returns, so the buffers are
        // counted only after it has finished.
        camera.finish();
        EXPECT_EQ(standin::liveBuffers(), 0u);

        // Only the dead service needs a new start. After each case one good frame must convert,
        // which shows that the failure left no broken session behind.
        if (std::string(test.name).starts_with("dead")) camera.start();
        add(kRaw10);
        EXPECT_EQ(toYuv(1), 0);
        reset();
    }
}

TEST_F(HardwareSteps, OneFrameIsConvertedForAQuickPicture) {
    AHardwareBuffer* const raw = add(kRaw10);
    param("thdr_ev_list", "[-6, 0]");
    set<uint8_t>(0, ANDROID_SHADING_MODE, {0});
    const uint32_t feature = tagOf("com.kelmar.vyn.quickjpeg.featuretype");
    void* image = nullptr;
    ASSERT_EQ(b2yProcess(data.get(), data->vynInputBuff[0], &image, nullptr, 160, 120, 0, nullptr, true), 0);
    // The caller owns the returned image, and this reference releases it at the end of the test.
    const BufferRef owned(static_cast<AHardwareBuffer*>(image));
    VynBufferDesc desc;
    camVynBufferDesc(owned.get(), &desc);
    EXPECT_EQ(std::tuple(desc.format, desc.width, desc.height), std::tuple(kNv12, 160u, 120u));
    // The picture has half the width and height, so its pixel x, y shows the scene at 2x, 2y.
    EXPECT_GT(likeness(owned.get(), [](int x, int y) { return slopes(2 * x, 2 * y); }), 35);
    EXPECT_EQ(data->vynInputBuff[0].imageBuffer, raw);
    // One reference means that the record alone still holds the raw frame and the conversion kept
    // none.
    EXPECT_EQ(standin::stateOf(raw).references, 1);

    // A copy of the newest request; the metadata pointer below points into it, so it has to live
    // as long.
    const auto request = camera.requests().back();
    const auto* const sent = reinterpret_cast<const camera_metadata*>(request.metadata.data());
    // The default of 9 differs from both expected values, so an entry that is absent fails the
    // test instead of passing by chance.
    EXPECT_EQ(VYNMetadata::getValue(sent, ANDROID_SHADING_MODE, uint8_t{9}), 1);
    EXPECT_EQ(VYNMetadata::getValue(sent, feature, 9), 0);
    EXPECT_EQ(get<uint8_t>(0, ANDROID_SHADING_MODE), 0);  // the capture's own stay
}

// The hardware wants larger buffers than the picture needs; the capture must not see that.
TEST_F(HardwareSteps, APhonesAlignmentAddsNoBorder) {
    // Goes in the order of the teardown, record before hardware, so that nothing of the old setup
    // is in use when the alignment changes.
    data.reset();
    hwJpegUnregister();
    configure({{"com.kelmar.vyn.platform.alignment", 512}});
    reset();
    for (int i = 0; i < 2; ++i) add(kRaw10);
    ASSERT_EQ(toYuv(2), 0);
    for (int i = 0; i < 2; ++i) {
        // Rounded up to 512 the picture would be 512 x 512, but the slot must still report 320 x
        // 240.
        EXPECT_EQ(sizeOf(i), std::pair(kWidth, kHeight));
        EXPECT_GT(likeness(i), 38);
    }
}

// ---- the image processor

// A mark and a face at the same place are there again afterwards, whatever part of the scene the output shows.
TEST_F(HardwareSteps, FacesStayOnThePictureOfTheirFace) {
    constexpr char kFaces[] = "com.kelmar.vyn.capture.HalInputFaceROI";
    constexpr size_t kFace = 260;
    const RECT mark{440, 300, 80, 60};
    const Scene scene = [mark](int x, int y) {
        const bool isMark = x >= mark.left && x < mark.left + mark.width && y >= mark.top && y < mark.top + mark.height;
        return isMark ? std::array{230, 230, 230} : std::array{40, 40, 40};
    };
    struct Case {
        const char *width, *height;
        RECT face;
    };
    // The mark is enlarged twice around the middle, 500 and 344: 440 becomes 380 and 300 becomes
    // 256. In the lower output the middle is at 281 instead, so the top is 193.
    for (const Case& test : {Case{"", "", {380, 256, 160, 120}}, Case{"1000", "562", {380, 193, 160, 120}}}) {
        SCOPED_TRACE(test.height);
        reset();
        add(kNv21, scene, 1000, 688);
        set<int32_t>(0, tagOf("org.quic.camera2.ref.cropsize.RefCropSize"), {2000, 1376});
        std::vector<uint8_t> regions(64);
        // The middle half of the reference size in both directions, which agrees with the zoom
        // ratio of 2 set below.
        const RECT window{500, 344, 1000, 688};
        memcpy(&regions[16], &window, sizeof(window));
        set(0, tagOf("com.qti.cropregions.crop_regions", TYPE_BYTE), regions);
        setRecord(0, kFaces, 12072, {{kFace, mark}, {kFace + 24, {0, 0, 10, 10}}}, 2);
        for (const auto& [key, value] : {std::pair("zoom_ratio", "2"),
                                         {"ipe_crop", "1"},
                                         {"crop_stage", "1"},
                                         {"crop_width", test.width},
                                         {"crop_height", test.height}})
            param(key, value);
        ASSERT_EQ(ipeProcess(data.get()), 0);

        EXPECT_EQ(text(rectOf(0, kFaces, kFace)), text(test.face));
        // At offset 8 the first number of the rectangle is the record's count.
        EXPECT_EQ(rectOf(0, kFaces, 8).left, 1);  // the other one is outside
        const PlaneLock lock(data->vynInputBuff[0].imageBuffer, kLockRead);
        ASSERT_EQ(lock.planes.format, kNv12);
        const int right = test.face.left + test.face.width, bottom = test.face.top + test.face.height;
        // Points lie 4 pixels inside and outside two opposite corners, so the blur of scaling at
        // the mark's edge doesn't disturb them, while a shift of more than a few pixels fails.
        for (const auto& [x, y] : {std::pair(test.face.left + 4, test.face.top + 4), {right - 4, bottom - 4}})
            EXPECT_NEAR(at(lock.planes, 0, x, y), 230, 2);
        for (const auto& [x, y] : {std::pair(test.face.left - 4, test.face.top + 4), {right + 4, bottom - 4}})
            EXPECT_NEAR(at(lock.planes, 0, x, y), 40, 2);
    }
}

TEST_F(HardwareSteps, AProcessorThatFailsLeavesTheImage) {
    for (const uint32_t format : {kNv21, kP010}) {
        SCOPED_TRACE(format);
        reset();
        AHardwareBuffer* const image = add(format);
        // Applies to the next request only, so the second call below succeeds with the same
        // record.
        camera.behave({.failsBuffers = true});
        // A failed run returns 0 as well, so the result doesn't tell it from a good one; only the
        // unchanged buffer does.
        EXPECT_EQ(ipeProcess(data.get()), 0);
        EXPECT_EQ(data->vynInputBuff[0].imageBuffer, image);
        EXPECT_GT(likeness(0), 45);
        EXPECT_EQ(ipeProcess(data.get()), 0);
        EXPECT_NE(data->vynInputBuff[0].imageBuffer, image);
        EXPECT_GT(likeness(0), 45);
    }
    reset();
    // A raw frame is passed over, also with 0.
    add(kRaw10);
    EXPECT_EQ(ipeProcess(data.get()), 0);
    EXPECT_EQ(formatOf(0), kRaw10);
}

TEST_F(HardwareSteps, MergedFramesHaveLessNoise) {
    for (const auto& [format, tenBits, result] :
         {std::tuple(kNv12, "0", kNv12), {kNv21, "0", kNv12}, {kP010, "1", kVendorP010}}) {
        SCOPED_TRACE(format);
        reset();
        uint32_t chance = 1;
        const Scene noisy = [&chance](int x, int y) {
            // The number wraps at 32 bits, and its top five bits give noise from -16 to 15. It
            // runs on from frame to frame, so that each frame has different noise for the merge to
            // average out.
            chance = chance * 1664525 + 1013904223;
            const int noise = int(chance >> 27) - 16;
            const auto [r, g, b] = slopes(x, y);
            // The same amount on all three channels changes luma only, since chroma depends on the
            // differences.
            return std::array{r + noise, g + noise, b + noise};
        };
        for (int i = 0; i < 4; ++i) add(format, noisy);
        param("10bits_enable", tenBits);
        const double before = likeness(0);
        ASSERT_EQ(mfnrProcess(data.get(), 0, 0, 4, 0, false), 0);
        EXPECT_EQ(formatOf(0), result);
        // Averaging four frames leaves a quarter of the noise power, a gain of about 6 dB, of
        // which 5 are required.
        EXPECT_GT(likeness(0), before + 5);
        EXPECT_GT(likeness(1), before - 1);  // its samples stand where they did

        const double merged = likeness(0);
        camera.behave({.failsBuffers = true});
        EXPECT_EQ(mfnrProcess(data.get(), 1, 1, 3, 0, false), -1);
        // Exact equality is right here: the same samples give the same sum, so any difference
        // means that the failed merge touched the frame.
        EXPECT_EQ(likeness(0), merged);
    }
    // The buffer is released first and the slot then set to null, so that the record can't release
    // it a second time.
    data->vynInputBuff[0].imageBuffer = (VYN_BUFFER_RELEASE(data->vynInputBuff[0].imageBuffer), nullptr);
    EXPECT_EQ(mfnrProcess(data.get(), 0, 0, 4, 0, false), -1);
}

// After a pause, for example.
TEST_F(HardwareSteps, AServiceThatWakesUpSlowlyHasTimeForTheMerge) {
    for (int i = 0; i < 3; ++i) add(kRaw10);
    camera.behave({.delayMs = 7'500});
    ASSERT_EQ(toYuv(3), 0);
    // Each delay is for one request: 7.5 seconds for the first conversion and 2.5 for the merge
    // must both pass as slow, not as dead.
    camera.behave({.delayMs = 2'500});
    EXPECT_EQ(mfnrProcess(data.get(), 0, 0, 3, 0, false), 0);
}

TEST_F(HardwareSteps, AMergeFitsWhateverLengthOfRowsIsConfigured) {
    // 4096 is far longer than a row of 320 pixels, so the configured length can't be taken for
    // that of the buffers.
    configure({{"com.kelmar.vyn.params.bokeh.b2ystride", 4096}});
    for (int i = 0; i < 2; ++i) add(kNv21);
    EXPECT_EQ(mfnrProcess(data.get(), 0, 0, 2, 0, false), 0);
}

// ---- raw frames

TEST_F(HardwareSteps, RawFramesAreUnpackedWithNewMetadata) {
    for (const int atOnce : {0, 1}) {
        SCOPED_TRACE(atOnce);
        configure({{"com.kelmar.store.tunning.stats.debug.data", 1}, {"com.kelmar.vyn.support.r2r.one.aidl", atOnce}});
        reset();
        // The middle frame is unpacked already and so shows what the step does with a frame that
        // needs no work.
        for (int i = 0; i < 3; ++i) add(i == 1 ? kRaw16 : kRaw10);
        // The first four bytes are a length of 3, lowest byte first, so only a, b and c belong to
        // the data and d must be left out.
        const std::vector<uint8_t> debug{3, 0, 0, 0, 'a', 'b', 'c', 'd'};
        set(0, tagOf("com.kelmar.tunning.stats.debug", TYPE_BYTE), debug);
        const BufferRef raw = picture(kRaw16, slopes);
        camera.addToResults(ANDROID_SENSOR_SENSITIVITY, std::vector<int32_t>{1234});
        ASSERT_EQ(r2rProcess(data.get()), 0);
        const PlaneLock wanted(raw.get(), kLockRead);
        for (int i = 0; i < 3; ++i) {
            const PlaneLock lock(data->vynInputBuff[i].imageBuffer, kLockRead);
            ASSERT_EQ(lock.planes.format, kRaw16);
            // An odd row and column hold blue: 161 of 255 becomes 669, which is 4 times 167 plus
            // 1, so a loss of the low two bits would show.
            EXPECT_EQ(rawAt(lock.planes, 77, 99), rawAt(wanted.planes, 77, 99));
            // Only frames that went through the camera get its result metadata; the frame that was
            // unpacked already has no such entry and gives the default of 0.
            EXPECT_EQ(get<int32_t>(i, ANDROID_SENSOR_SENSITIVITY), i == 1 ? 0 : 1234);
        }
        ASSERT_EQ(data->statsDebugData.size, 3u);
        EXPECT_EQ(memcmp(data->statsDebugData.data, "abc", 3), 0);
        void* sent = nullptr;  // the camera never gets them
        const auto request = camera.requests().back();
        const auto* const metadata = reinterpret_cast<const camera_metadata*>(request.metadata.data());
        EXPECT_NE(VYNMetadata::getMetadata(metadata, tags, "com.kelmar.tunning.stats.debug", &sent), 0);

        reset();
        for (int i = 0; i < 2; ++i) add(kRaw10);
        camera.behave({.failsBuffers = true});
        // This step reports failure with 1, not with -1 as the others here do, and leaves both
        // frames packed.
        EXPECT_EQ(r2rProcess(data.get()), 1);
        EXPECT_EQ(std::pair(formatOf(0), formatOf(1)), std::pair(kRaw10, kRaw10));

        // The same record is tried again with a new service, so the step has to replace the
        // session that died with the old one.
        camera.die();
        camera.start();
        EXPECT_EQ(r2rProcess(data.get()), 0);
        EXPECT_EQ(std::pair(formatOf(0), formatOf(1)), std::pair(kRaw16, kRaw16));
    }
}

TEST_F(HardwareSteps, PairsOfRawFramesBecomeOneFrame) {
    const auto gray = [](int value) { return [value](int, int) { return std::array{value, value, value}; }; };
    // Grays of 40, 60, 80, 100 and 120: the first two pairs average to 50 and 90, and the fifth
    // frame has no partner and is dropped.
    for (int i = 0; i < 5; ++i) add(kRaw10, gray(40 + 20 * i));
    data->metaIndex = 3;
    ASSERT_EQ(b2yHdrProcess(data.get(), nullptr, false), 0);
    ASSERT_EQ(data->frameNum, 2);
    // Frame 3 went into the second pair, so the index becomes 3 / 2 = 1.
    EXPECT_EQ(data->metaIndex, 1);  // later steps read its metadata
    for (int i = 0; i < 2; ++i) {
        const PlaneLock lock(data->vynInputBuff[i].imageBuffer, kLockRead);
        EXPECT_EQ(lock.planes.format, kNv12);
        EXPECT_NEAR(at(lock.planes, 0, 50, 50), 50 + 40 * i, 1);
    }
    // Slots past the new count must be empty, or their buffers would be left over from the frames
    // that were merged.
    for (int i = 2; i < 5; ++i) EXPECT_EQ(data->vynInputBuff[i].imageBuffer, nullptr);

    reset();
    for (int i = 0; i < 2; ++i) add(kRaw10);
    camera.behave({.failsBuffers = true});
    EXPECT_EQ(b2yHdrProcess(data.get(), nullptr, false), -1);
    EXPECT_EQ(data->frameNum, 2);
    EXPECT_EQ(formatOf(0), kRaw10);
    // The default is false, so true proves that the step noted its failure in the parameters.
    EXPECT_TRUE(data->param("is_b2yhdr_failed", false));
}

// ---- all of them

TEST_F(HardwareSteps, OneRecordGoesThroughAllSteps) {
    // Each step takes what the one before left in the slots: packed raw, unpacked raw, YUV, one
    // merged frame, and at last the processed image.
    for (int i = 0; i < 3; ++i) add(kRaw10);
    ASSERT_EQ(r2rProcess(data.get()), 0);
    ASSERT_EQ(toYuv(3), 0);
    ASSERT_EQ(mfnrProcess(data.get(), 0, 0, 3, 0, false), 0);
    ASSERT_EQ(ipeProcess(data.get()), 0);
    EXPECT_GT(likeness(0), 38);
}

TEST_F(HardwareSteps, SeveralThreadsGetOverAServiceThatDiesAgainAndAgain) {
    std::atomic<int> pictures = 0;
    std::vector<std::thread> threads;
    // The threads' records share this map and the test has no lock for it, so the tag is added
    // before they start.
    tagOf("room", TYPE_BYTE);
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int round = 0; round < 12; ++round) {
                // Each round has its own record, because add() fills the fixture's one and that
                // can't be shared between threads.
                PictralData record;
                record.pVendorTAG = &tags;
                record.pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
                record.frameNum = 3;
                for (int i = 0; i < 3; ++i) {
                    record.logicMetadata[i] = VYNMetadata::copyMetadata(empty.get());
                    record.vynInputBuff[i].imageBuffer = picture(kRaw10, slopes, 160, 120).release();
                }
                // Half of the threads unpack first. The result doesn't matter, since the
                // conversion takes packed and unpacked frames alike.
                if (thread % 2 == 0) r2rProcess(&record);
                // Without YUV there is nothing to merge or to compare, so the round counts as
                // lost. Failures of the two later steps are ignored because they leave the first
                // frame usable.
                if (b2yProcess(&record, 0, 0, 0, false, nullptr, 3) != 0) continue;
                mfnrProcess(&record, 0, 0, 3, 0, false);
                ipeProcess(&record);
                if (likeness(record.vynInputBuff[0].imageBuffer, slopes) > 30) ++pictures;
            }
        });
    for (int death = 0; death < 4; ++death) {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        camera.die();
        camera.start(20);
    }
    for (std::thread& thread : threads) thread.join();
    // There are 4 x 12 = 48 rounds. Some may be lost to the four deaths, but more than half must
    // give a good picture.
    EXPECT_GT(pictures, 24);
    camera.finish();
}

}  // namespace
