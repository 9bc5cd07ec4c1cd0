// Bursts whose base frame the capture, the lens or a library for finished pictures names.

#include "reference/SelectorTest.h"

#include <gmock/gmock.h>
#include <pictral/PlatformFaceROIInfo.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <array>
#include <string>
#include <vector>

namespace {

constexpr uint32_t kRaw16 = 32;

// Besides the chosen index, the tests read the log to see what the library was told, as the
// selector doesn't hand those values out.
class SpecialBursts : public SelectorTest {
protected:
    SpecialBursts() {
        phone.library("/odm/lib64/libquillsr.so", COMPANIONS_DIR "/libquillsr.so");
        standin::property("ro.hardware", "qcom");
        // Sets every bit but the topmost at both levels, so that the lines searched for below are
        // written.
        for (const VYNLogLevel level : {VYN_LOG_INFO, VYN_LOG_DEBUG}) g_vynCoreLogInfo.mask[level] = ~uint64_t{0} >> 1;
        standin::logTo([this](int, const char*, const char* text) { log += std::string(text) + "\n"; });
    }
    // The log function holds a pointer to this fixture and must be gone before the string it
    // appends to.
    ~SpecialBursts() override { standin::logTo(nullptr); }

    void newCapture(int featureType, int quickVersion = 2) {
        newBurst();
        // What an earlier burst logged must not satisfy a check on this one.
        log.clear();
        set("capture_feature_type", featureType);
        set("quick_jpeg_version", quickVersion);
    }
    // Words of the record: 5 camera, 6 master camera, 46 sensor's size, 99 crop.
    void tagCamera(int frame, int camera, const PictureSize& sensor, const RECT& crop) {
        std::array<int32_t, 103> words{};
        words[5] = words[6] = camera;
        words[46] = static_cast<int32_t>(sensor.width);
        words[47] = static_cast<int32_t>(sensor.height);
        // The crop is the last thing in the record, which is why there are 103 words: 99 and the
        // four numbers from there on.
        memcpy(&words[99], &crop, sizeof(crop));
        tagRecord(frame, "com.kelmar.InputMetadataOpticalZoomVYN", words);
    }

    std::string log;
};

TEST_F(SpecialBursts, SuperResolutionTakesTheSharpestPicture) {
    for (const uint32_t format : {kNv21, kP010}) {
        SCOPED_TRACE(format);
        newCapture(53);
        // Sharp too, but to be passed over. The library therefore counts from the second frame,
        // and its choice has to be turned back into a place in the burst: its picture 2 is frame
        // 3.
        add(picture(true, kYuv420));  // the library doesn't know these
        for (int i = 0; i < 4; ++i) add(picture(i == 2, format));
        constexpr int kSharp = 3;
        tagCamera(0, 0, {320, 240}, {});
        // The crop is given as left, top, width and height, and comes back as edges: 80 + 160 =
        // 240 and 60 + 120 = 180.
        tagCamera(kSharp, 0, {320, 240}, {80, 60, 160, 120});
        rect_info_t crop;
        releaseReferences();
        // Called directly, since the crop is wanted as well.
        EXPECT_EQ(VYNRefFrameSelector().getReference(burst.get(), references, logic, physic, &crop), kSharp);
        EXPECT_EQ(burst->param("sr_ref_frame_index"), "3");
        EXPECT_EQ(std::vector({crop.left, crop.top, crop.right, crop.bottom}), std::vector({80, 60, 240, 180}));
        ASSERT_EQ(references.size(), 1u);
        EXPECT_NE(references[0].imageBuffer, burst->vynInputBuff[kSharp].imageBuffer)
            << "the merge goes on with its own";
        EXPECT_EQ(references[0].timestamp, burst->vynInputBuff[kSharp].timestamp);
        const PlaneLock copy(references[0].imageBuffer, kLockRead);
        EXPECT_EQ(copy.planes.format, format);
    }

    // With this setting the copy is kYuv420, whereas above it kept the format of its frame.
    configure(R"("com.kelmar.vyn.params.yuvsr.forceNV12": {"type": "int", "value": [1]})");
    newCapture(53);
    for (int i = 0; i < 2; ++i) add(picture(true));
    choose();
    ASSERT_EQ(references.size(), 1u);
    EXPECT_EQ(PlaneLock(references[0].imageBuffer, kLockRead).planes.format, kYuv420);

    // With no frame in a format the library takes, there is nothing to choose from.
    newCapture(53);
    for (int i = 0; i < 2; ++i) add(picture(true, kYuv420));
    EXPECT_EQ(choose(), -1);
    // On a phone with no library put on it there is neither a choice nor a reference.
    const standin::Phone bare;
    burst->vynInputBuff[0].frameId = 1;
    EXPECT_EQ(choose(), -1);
    EXPECT_TRUE(references.empty());
}

TEST_F(SpecialBursts, WhatStandsBehindARowIsNoEdge) {
    standin::alignment(kP010, 256, 1);  // rows of 320 samples get 192 more
    newCapture(53);
    // The middle frame has faint stripes, 16 samples wide, of 200 and 208. The others are flat,
    // but drop from 200 to black right behind sample 320. If the library were given the gaps as
    // picture, that step would outdo the stripes and a flat frame would win.
    for (const int contrast : {0, 8, 0}) {
        AHardwareBuffer* const image = picture(false, kP010);
        const PlaneLock lock(image, kLockReadWrite);
        const VynBufferPlane& luma = lock.planes.planes[0];
        // 320 samples of two bytes are 640 bytes. Without a longer row the test would show
        // nothing.
        ASSERT_GT(luma.rowStride, 640u);
        const uint32_t filled = contrast ? luma.rowStride / 2 : 320;  // behind the others' rows it is black
        for (uint32_t y = 0; y < 240; ++y)
            for (uint32_t x = 0; x < filled; ++x)
                reinterpret_cast<uint16_t*>(luma.data + y * luma.rowStride)[x] =
                    static_cast<uint16_t>((200 + x / 16 % 2 * contrast) << 8);
        add(image);
    }
    EXPECT_EQ(choose(), 1);
    // The alignment holds beyond this test, so it is set back.
    standin::alignment(0, 0, 0);
}

TEST_F(SpecialBursts, SuperResolutionKnowsCameraAndFaces) {
    // Zoom in the sensor lowers the id by one, as 2 to 1 for camera 0. Camera 1 shares id 4 with
    // camera 3.
    const struct {
        int camera, isZoomed, id;
    } cameras[] = {{0, 0, 2}, {0, 1, 1}, {2, 0, 6}, {2, 1, 5}, {3, 0, 4}, {3, 1, 3}, {1, 0, 4}};
    for (const auto& [camera, isZoomed, id] : cameras) {
        newCapture(53, 1);
        for (int i = 0; i < 2; ++i) add(picture(true));
        tagCamera(0, camera, {320, 240}, {});
        tag(0, "com.kelmar.IZOOMsnapshot", std::vector<uint8_t>{static_cast<uint8_t>(isZoomed)});
        choose();
        // The text behind the number keeps id 2 from being found in, say, 20.
        EXPECT_THAT(log, testing::HasSubstr("camId :" + std::to_string(id) + ", inSensorZoomEnable")) << camera;
    }

    newCapture(53, 1);
    for (int i = 0; i < 2; ++i) add(picture(true));
    tagCamera(0, 0, {320, 240}, {});
    tag(0, "com.kelmar.IZOOMsnapshot", std::vector<uint8_t>{1});
    HalInputFaceROI faces{};
    // More than there are rectangles below. The log tells 2, so the count comes from the
    // rectangles.
    faces.faceCount = 7;
    faces.rollAngles[1] = 90;
    tagRecord(0, "com.kelmar.PlatformFaceROIInfoVYN", faces);
    // Left, top, right and bottom. The zoomed picture shows the middle half, from 80, 60 on, at
    // twice the size: (120 - 80) * 2 = 80, (90 - 60) * 2 = 60, and 40 x 30 becomes 80 x 60. The
    // second face reaches beyond the picture on all sides and is cut to 0 to 319 and 0 to 239.
    const int32_t places[] = {120, 90, 160, 120, 0, 0, 320, 240};
    EXPECT_EQ(VYNMetadata::setMetadata(metadataOf(0), ANDROID_STATISTICS_FACE_RECTANGLES, places, 8), 0);
    choose();
    EXPECT_THAT(log, testing::HasSubstr("[face 0], num: 2, left: 80, top: 60, W: 80, H: 60,"));
    EXPECT_THAT(log, testing::HasSubstr("[face 1], num: 2, left: 0, top: 0, W: 319, H: 239,"));
    // Face 1, the larger, has the roll of 90, which roll2faceOrientation() turns into 270. Face 0
    // would give 0.
    EXPECT_THAT(log, testing::HasSubstr("get outputAngle: 270"));
}

TEST_F(SpecialBursts, SuperRawAlwaysHandsItsFrameOn) {
    newCapture(67, 1);
    for (int i = 0; i < 3; ++i) add(picture(i == 2, kRaw16));
    // The sharp frame plays no part here; the index is the one the capture names.
    EXPECT_EQ(choose(), burst->metaIndex);
    ASSERT_EQ(references.size(), 1u);
    EXPECT_EQ(references[0].imageBuffer, burst->vynInputBuff[burst->metaIndex].imageBuffer);
    burst->metaIndex = 9;
    // The index comes back as it is, even beyond the burst. A caller can't conclude from it that
    // there is a reference.
    EXPECT_EQ(choose(), 9);
    EXPECT_TRUE(references.empty()) << "there is no such frame";
}

TEST_F(SpecialBursts, OfAFocusSeriesTheMiddleCounts) {
    // Frames count in pairs. 5, 1, 4, 2 sorted is 1, 2, 4, 5; the lower middle is 2, held by the
    // fourth pair, which starts at frame 6. A single pair gives frame 0. Where no distance is
    // told, or all 20 are equal, half the count is taken: 2 of 4, 10 of 20.
    const struct {
        std::vector<float> distances;  // below 0: not told
        int index;
    } cases[] = {{{1, 1, 3, 3}, 0},     {{3, 3, 1, 1}, 2}, {{5, 5, 1, 1, 4, 4, 2, 2}, 6},
                 {{-1, -1, -1, -1}, 2}, {{2, 1}, 0},       {std::vector<float>(20, 1.f), 10}};
    for (const auto& [distances, index] : cases) {
        newCapture(79, 1);
        for (const float distance : distances) {
            const int frame = add(picture(false, kRaw16, 64, 32));
            if (distance >= 0) tag(frame, ANDROID_LENS_FOCUS_DISTANCE, distance);
        }
        EXPECT_EQ(choose(), index) << testing::PrintToString(distances);
        EXPECT_EQ(references.size(), 1u);
    }
    newCapture(80);
    EXPECT_EQ(choose(), -1) << "no frame at all";
}

TEST_F(SpecialBursts, SuperPhotosShowTheirPartAtOnce) {
    newCapture(6);
    for (int i = 0; i < 2; ++i) {
        AHardwareBuffer* const image = picture(false);
        const PlaneLock lock(image, kLockReadWrite);
        const VynBufferPlane& luma = lock.planes.planes[0];
        // The right half, from sample 160 on, is painted bright.
        for (uint32_t y = 0; y < 240; ++y) std::fill_n(luma.data + y * luma.rowStride + 160, 160, uint8_t{230});
        add(image);
    }
    set("preview_width", 160);
    set("preview_height", 120);
    // crop and active array of a sensor that has twice as many pixels
    const RECT regions[4] = {{}, {330, 120, 310, 240}, {}, {0, 0, 640, 480}};
    // Halved to the picture's size, the crop starts at 165, 60 and is 155 x 120, so it lies wholly
    // in the bright half. Anything from left of it would show in the minimum below.
    tagRecord(1, "com.qti.cropregions.crop_regions", regions);
    EXPECT_EQ(choose(), 1);
    ASSERT_EQ(references.size(), 1u);
    {
        // The lock ends with this block, before the next choice does away with the reference.
        const PlaneLock lock(references[0].imageBuffer, kLockRead);
        const VynBufferPlane& luma = lock.planes.planes[0];
        EXPECT_GT(*std::min_element(luma.data, luma.data + lock.planes.width), 200);
    }
    set("quick_jpeg_version", 1);
    // Version 1 still gets the index but no picture.
    EXPECT_EQ(choose(), 1);
    EXPECT_TRUE(references.empty());
}

}  // namespace
