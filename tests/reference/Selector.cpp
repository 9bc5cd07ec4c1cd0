// Which frame of a burst becomes the base, and what the quick result gets of it.

#include "reference/SelectorTest.h"

#include "model/CaptureKind.h"

#include "standin.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>
#include <system/camera_metadata.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace {

using Selector = SelectorTest;

// The frames show the same bars and only frame 3 has hard edges. The burst itself proposes frame
// 1, so an answer of 3 has to come from measuring.
TEST_F(Selector, OneSharpFrameInABlurredBurstBecomesTheBase) {
    for (const uint32_t format : {kNv21, kYuv420}) {
        // Frames are appended to the burst, so each format needs a new one to start at slot 0.
        newBurst();
        set("capture_feature_type", 20);
        for (int i = 0; i < 5; ++i) add(picture(i == 3, format));
        EXPECT_EQ(choose(), 3) << format;
        const auto values = scores();
        ASSERT_EQ(values.size(), 5u);
        EXPECT_GT(values[3], 4 * values[2]);
        // Soft edges still score above 0, which lets a 0 in another test mean that a frame was not
        // measured.
        EXPECT_GT(values[2], 0);
        // No quick_jpeg_version is set here, and no reference is handed out.
        EXPECT_THAT(references, testing::IsEmpty());

        VYNRefFrameSelector selector;
        EXPECT_NEAR(selector.getSharpness(burst->vynInputBuff[3]), values[3], 1e-6) << "one by one they score the same";
    }
}

// Frame 3 is the only blurred one. Each of the others is sharp and differs in one respect, so if
// one of them were let into the comparison it would win and show the mistake.
TEST_F(Selector, OnlyFramesThatCanBeComparedAreCompared) {
    add(picture(true, kP010));  // format
    add(picture(true), 1);      // another camera's
    add(picture(true));         // exposure
    const int first = add(picture(false));
    add(picture(true, kNv21, 640, 480));  // size
    add(picture(true));                   // beyond the count
    const int32_t evs[] = {0, 0, -6, 0, 0, 0};
    burst->pParamsHolder->setArray("input_ev_list:", evs, 6);
    set("capture_feature_type", 20);
    set("capture_mfnr_num", 3);
    EXPECT_EQ(choose(), first);

    set("capture_mfnr_num", 0);
    // A count of 0 sets no limit, so the sharp frame 5 now takes part and wins against frame 3.
    EXPECT_EQ(choose(), 5);
    set("capture_feature_type", 30);
    EXPECT_EQ(choose(), burst->metaIndex) << "this one takes the first frames, and they are none";
    set("capture_mfnr_num", 3);
    // This kind compares slots 0 to 2. Frame 2 wins although its exposure is -6, so the exposures
    // do not matter here.
    EXPECT_EQ(choose(), 2);
}

// Of six frames the second half is slots 3 to 5. Frame 1 is just as sharp as frame 4 and comes
// first, so it would win if the whole burst were compared.
TEST_F(Selector, ZoomedHdrComparesTheSecondHalf) {
    for (int i = 0; i < 6; ++i) add(picture(i == 1 || i == 4));
    set("capture_feature_type", 57);
    set("capture_mfnr_num", 6);
    EXPECT_EQ(choose(), 4);
    // The scores are stored by slot, and a frame that was left out keeps a 0 in its place.
    EXPECT_EQ(scores()[1], 0);
}

// The images are equally blurred, so 1, 2 and 3 can only be the values stored in the slots. They
// are published without deciding anything: frame 2 has the highest, yet the capture's own index is
// returned.
TEST_F(Selector, ParallelCapturesPublishWhatWasMeasuredBefore) {
    addBlurred(3);
    for (int i = 0; i < 3; ++i) {
        burst->vynInputBuff[i].sharpness = static_cast<float>(i + 1);
        VynBufferDesc desc;
        camVynBufferDesc(burst->vynInputBuff[i].imageBuffer, &desc);
        burst->bufferDescs.push_back(desc);
    }
    set("capture_feature_type", 20);
    set("is_vyn_parallel_mode", true);
    EXPECT_EQ(choose(), burst->metaIndex);
    EXPECT_THAT(scores(), testing::ElementsAre(1, 2, 3));
}

// The sharp picture is frame 2 and no case expects 2, so a comparison made by mistake would show.
// An index of 1 is the burst's own metaIndex. It is returned even for the single picture, where
// slot 1 is empty.
TEST_F(Selector, SomeCapturesNeedNoComparison) {
    const struct {
        const char* what;
        std::vector<std::pair<std::string, std::string>> params;
        int frames, index;
    } cases[] = {
        {"first of a series", {{"burst_shot", "true"}, {"rec_burst_number", "1"}}, 3, 0},
        {"others of a series", {{"burst_shot", "true"}, {"rec_burst_number", "2"}}, 3, -1},
        {"no kind", {}, 3, -1},
        {"no kind, special scene", {{"capture_scene", "13"}}, 3, 1},
        {"bracketed exposures", {{"capture_feature_type", "4"}}, 3, 1},
        {"a single picture", {{"capture_feature_type", "20"}}, 1, 1},
        {"turbo fusion", {{"capture_feature_type", "48"}}, 3, 1},
    };
    for (const auto& one : cases) {
        newBurst();
        for (int i = 0; i < one.frames; ++i) add(picture(i == 2));
        // The values are given as text, as the kinds of parameter differ from case to case.
        for (const auto& [key, value] : one.params) burst->pParamsHolder->set(key, value);
        EXPECT_EQ(choose(), one.index) << one.what;
        EXPECT_TRUE(references.empty()) << one.what;
    }

    newBurst();
    addBlurred(3);
    set("capture_feature_type", 20);
    // The fixture registered the clarity library with its own phone, and this one starts without
    // it.
    const standin::Phone bare;
    EXPECT_EQ(choose(), 1) << "without the library the capture's own choice stands";
    EXPECT_EQ(VYNRefFrameSelector().getSharpness(burst->vynInputBuff[0]), 0);
}

// The highest measure wins and the first of equals is taken. With nothing but zeros the capture's
// own index 1 stands, and NAN does not win. If the last measure is missing frame 0 is taken, but a
// missing first one does not keep frame 1 from winning. In the case of eight frames 0.1 in slot 2
// wins over 0.5 and 0.6 in slots 6 and 7, which are not looked at.
TEST_F(Selector, TheCamerasOwnMeasureDecidesForNoiseReduction) {
    const struct {
        std::vector<float> measured;  // below 0: missing
        int index;
    } cases[] = {{{0.2f, 0.9f, 0.9f}, 1}, {{0.2f, 0.9f, -1}, 0},  {{-1, 0.9f, 0.2f}, 1},
                 {{0, 0, 0}, 1},          {{0.9f, NAN, 0.2f}, 0}, {{0, 0, 0.1f, 0, 0, 0, 0.5f, 0.6f}, 2}};
    for (const auto& one : cases) {
        newBurst();
        for (const float value : one.measured) {
            const int frame = add(picture(false));
            // Written this way, NAN is tagged as a measure of its own, because NAN < 0 is false.
            // With value >= 0 it would count as missing.
            if (!(value < 0)) tag(frame, kAnchorTag, value);
        }
        burst->algoFlag = {ALGO_TYPE_MFNR};
        set("capture_feature_type", 3);
        set("quick_jpeg_version", 2);
        EXPECT_EQ(choose(), one.index) << testing::PrintToString(one.measured);
        EXPECT_EQ(burst->param("ref_frame_index"), std::to_string(one.index));
        ASSERT_EQ(references.size(), 1u);
        EXPECT_EQ(references[0].imageBuffer, burst->vynInputBuff[one.index].imageBuffer);
        EXPECT_EQ(logic.size() + physic.size(), 2u);
        // The short form takes no lists to fill and has to come to the same index as the full one.
        EXPECT_EQ(VYNRefFrameSelector().getReference(burst.get()), one.index) << "and keeps nothing";
    }
}

// A reference of 0 means none. Any other value rules the frame out, and the answer is -1 instead
// of another frame.
TEST_F(Selector, AFrameThatRefersToAnotherIsNoBase) {
    addBlurred(2);
    set("capture_feature_type", 27);
    EXPECT_EQ(choose(), 1);
    tag(1, kReferenceTag, int64_t{0});
    EXPECT_EQ(choose(), 1);
    tag(1, kReferenceTag, int64_t{77});
    EXPECT_EQ(choose(), -1);
    // Frame 30 was not added and has no tag that could rule it out, so the index is returned as it
    // is.
    burst->metaIndex = 30;
    EXPECT_EQ(choose(), 30);
}

// The copy fits the preview size of 160 by 120 and keeps the proportions: 320 to 240 becomes 128
// to 96. 10-bit frames turn into 8-bit NV21, while both 8-bit formats are kept.
TEST_F(Selector, QuickResultsGetAScaledCopy) {
    const struct {
        VYNCapMode mode;
        bool isParallel;
        uint32_t format, scaled;
    } cases[] = {{CAP_MODE_COMMON, true, kNv21, kNv21},
                 {CAP_MODE_COMMON, true, kYuv420, kYuv420},
                 {CAP_MODE_COMMON, true, kP010, kNv21},
                 {CAP_MODE_COMMON, false, kP010, kNv21},  // the older manager's
                 {CAP_MODE_PROFESSIONAL, true, kP010, kNv21}};
    for (const auto& [mode, isParallel, format, scaled] : cases) {
        SCOPED_TRACE(std::to_string(mode) + " " + std::to_string(format));
        newBurst();
        burst->capMode = mode;
        // The last argument puts 10-bit samples into the low bits, which depends on the manager
        // and on the mode. Read the wrong way, a bright sample of 200 << 2 = 800 would come out as
        // 800 >> 8 = 3.
        for (int i = 0; i < 2; ++i) add(picture(true, format, 320, 240, isParallel && isParallelMode(mode)));
        set("is_vyn_parallel_mode", isParallel);
        set("capture_feature_type", 4);
        set("quick_jpeg_version", 2);
        set("preview_width", 160);
        set("preview_height", 120);
        EXPECT_EQ(choose(), 1);
        ASSERT_EQ(references.size(), 1u);
        {
            // The block ends the lock before the next choose() releases this buffer.
            const PlaneLock lock(references[0].imageBuffer, kLockRead);
            EXPECT_EQ(lock.planes.format, scaled);
            EXPECT_EQ(lock.planes.width, 128u);
            EXPECT_EQ(lock.planes.height, 96u);
            EXPECT_EQ(references[0].timestamp, burst->vynInputBuff[1].timestamp);
            const VynBufferPlane& luma = lock.planes.planes[0];
            const auto [low, high] = std::minmax_element(luma.data, luma.data + lock.planes.width);
            // The bars run from 40 to 200. Scaling blends their edges, hence the wide tolerance,
            // which still tells a wrong shift of the bits.
            EXPECT_NEAR(*low, 40, 25);
            EXPECT_NEAR(*high, 200, 25);
        }
        // Slots 0 and 1 are filled, so index 2 names a slot without an image. It is still
        // returned, but there is nothing to copy.
        burst->metaIndex = 2;
        EXPECT_EQ(choose(), 2);
        EXPECT_TRUE(references.empty()) << "there is no such frame";
    }
}

// A mosaic's colours differ in brightness: only samples of one colour tell how sharp the picture is.
TEST_F(Selector, RawFramesAreScoredByOneColour) {
    constexpr int kWidth = 64, kHeight = 64, kStride = kWidth * 2, kSharp = 2;
    constexpr int kRaw16 = 32, kRaw10 = 37;
    ClarityLibrary entries;
    entries.open();
    ASSERT_TRUE(entries.pClarityEvaluateRawCrop && entries.pClarityEvaluateRawPickFrame);
    const struct {
        int format, each;  // pixels of a colour side by side
    } mosaics[] = {{kRaw16, 1}, {kRaw10, 1}, {kRaw16, 2}};
    for (const auto& [format, each] : mosaics) {
        std::vector<std::vector<uint8_t>> images(4, std::vector<uint8_t>(kStride * kHeight));
        std::vector<void*> planes;
        for (int i = 0; i < 4; ++i) {
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x) {
                    // Gives 20, 60 or 100 depending on the place in the mosaic. These steps are as
                    // regular as real edges and would count as sharpness if neighbours of
                    // different colours were compared.
                    const int colour = (x / each % 2 + y / each % 2) * 40 + 20;
                    // Frames 2 and 3 get bars 8 pixels wide and the others an even slope. The sum
                    // is at most 100 + 100 = 200 and fits a byte.
                    const int edge = i == kSharp || i == 3 ? x / 8 % 2 * 100 : x;  // the last one is as sharp
                    uint8_t* row = &images[i][y * kStride];
                    // RAW10 packs four pixels into five bytes, the fifth holding their low bits:
                    // pixel 6 is at 6 / 4 * 5 + 6 % 4 = 7. RAW16 takes two bytes, and the value
                    // goes into the lower one.
                    row[format == kRaw10 ? x / 4 * 5 + x % 4 : 2 * x] = static_cast<uint8_t>(colour + edge);
                }
            planes.push_back(images[i].data());
        }
        ClarityFrames frames{kWidth, kHeight, kStride, kHeight, format, 4, planes.data()};

        float sharpness[24]{}, brightness[24]{};
        ClarityScores scores{sharpness, brightness};
        // Columns 0 to 7 lie within the first bar, so even the sharp frame 2 has to score 0 there.
        std::vector<RECT> crops(4, RECT{0, 0, 8, kHeight});  // without an edge
        // With an empty rectangle frame 3 is still scored by its edges and not taken as a picture
        // without content.
        crops[3] = {};
        EXPECT_EQ(entries.pClarityEvaluateRawCrop(&frames, &crops, 10, &scores, 1), 0);
        EXPECT_EQ(sharpness[kSharp], 0);
        EXPECT_GT(sharpness[3], 0.1f);

        HybridRawMetadata even{}, darker{};
        darker.frame.ev = -6;
        even.frame.rawType = darker.frame.rawType = each == 2 ? 31 : 11;
        HrPickInput input{};
        // Frame 3 is as sharp as frame 2 but darker, which keeps it from becoming the base. It
        // still gets its score.
        for (int i = 0; i < 4; ++i) input.metadata[i] = i == 3 ? &darker : &even;
        HrPickOutput picked{};
        EXPECT_EQ(entries.pClarityEvaluateRawPickFrame(&frames, &input, &picked), 0);
        EXPECT_EQ(picked.baseIndex, kSharp);
        EXPECT_GT(picked.sharpness[3], 0.1f);
        EXPECT_EQ(picked.uselessCount, 0);
        // A slope of 1 for each pixel hardly counts, so a higher score would come from mixing the
        // colours.
        EXPECT_LT(picked.sharpness[0], 0.01f);
    }
}

// Each pick takes one buffer out of the cache and hands it to the caller. Timestamp 200 was cached
// twice and can be picked twice, then no more.
TEST_F(Selector, PreviewFramesWaitForTheirCapture) {
    AHardwareBuffer* preview = picture(true);
    for (const int64_t timestamp : {100, 200, 200, 300, 400})
        VYNRefFrameSelector::cacheBuffer(1, timestamp, 0, preview);
    BufferRef found(VYNRefFrameSelector::pickBuffer(nullptr, 200, 0));
    ASSERT_TRUE(found);
    EXPECT_NE(found.get(), preview) << "the preview goes on with its buffer";
    found.reset(VYNRefFrameSelector::pickBuffer(nullptr, 200, 0));
    EXPECT_TRUE(found);
    found.reset(VYNRefFrameSelector::pickBuffer(nullptr, 200, 0));
    EXPECT_FALSE(found);

    addBlurred(2);  // at 100 and 200
    VYNRefFrameSelector::clearBuffer(burst.get());
    found.reset(VYNRefFrameSelector::pickBuffer(nullptr, 100, 0));
    EXPECT_FALSE(found);
    // From now on the metadata give frame 1 the time 300, which counts in place of the 200 in its
    // slot.
    tag(1, kSensorTag, int64_t{300});
    VYNRefFrameSelector::clearBuffer(burst.get());
    found.reset(VYNRefFrameSelector::pickBuffer(nullptr, 300, 0));
    EXPECT_FALSE(found);
    found.reset(VYNRefFrameSelector::pickBuffer(nullptr, 400, 0));
    EXPECT_TRUE(found);

    // The cache is empty by now, so of the timestamps 1 to 30 the first 30 - 24 = 6 are dropped
    // and 7 is the oldest left.
    for (int i = 0; i < 30; ++i) VYNRefFrameSelector::cacheBuffer(i, i + 1, 0, preview);
    found.reset(VYNRefFrameSelector::pickBuffer(nullptr, 6, 0));
    EXPECT_FALSE(found) << "the newest 24 stay";
    found.reset(VYNRefFrameSelector::pickBuffer(nullptr, 7, 0));
    EXPECT_TRUE(found);
    VYN_BUFFER_RELEASE(preview);
}

TEST_F(Selector, PreviewFramesAreWrittenForDebugging) {
    VYNDump::setDumpPath("/sdcard/spdebug/");
    standin::property("com.kelmar.quick.bitmap.preview.cache.dump", "1");
    // Constructing a selector is what reads the property. The static cacheBuffer goes by the
    // result, so the file is written although the property is withdrawn before the caching.
    const VYNRefFrameSelector selector;
    standin::property("com.kelmar.quick.bitmap.preview.cache.dump", nullptr);
    const BufferRef preview(picture(true));
    VYNRefFrameSelector::cacheBuffer(5, 100, 0, preview.get());
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(phone.path("/sdcard/spdebug/cachePreview")))
        names.push_back(file.path().filename());
    // One cached buffer makes exactly one file, named after its number, timestamp and size.
    EXPECT_THAT(names, testing::ElementsAre(testing::HasSubstr("_preview_bufferr_5_100_320x240_")));
}

}  // namespace
