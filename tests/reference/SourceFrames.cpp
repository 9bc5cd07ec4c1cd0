// What the quick result and the scoring libraries get of a frame.

#include "reference/SelectorTest.h"

#include <gmock/gmock.h>
#include <pictral/PlatformFaceROIInfo.h>

#include <algorithm>
#include <tuple>

namespace {

using testing::ElementsAre;
using SourceFrames = SelectorTest;

constexpr uint32_t kRaw16 = 32;

// The cached preview is 64 samples wide and the capture's own frame is larger, so the width tells
// which of the two came back.
TEST_F(SourceFrames, APreviewFrameOfTheSameTimeServesOnce) {
    add(picture(false));
    const BufferRef preview(picture(true, kNv21, 64, 32));
    VYNRefFrameSelector::cacheBuffer(1, burst->vynInputBuff[0].timestamp, 0, preview.get());
    const auto source = [&] { return VYNRefFrameSelector::getImageBuffer(burst.get(), burst->vynInputBuff[0], 0); };
    VynBufferDesc desc;
    camVynBufferDesc(source().get(), &desc);
    EXPECT_EQ(desc.width, 64u);
    EXPECT_EQ(burst->param("ref_frame_from_preview"), "1");
    // The first call used up the cached frame, but the parameter still says "1". The answer is
    // then no frame at all rather than the capture's own, until the parameter is taken back.
    EXPECT_FALSE(source()) << "a preview frame was decided for";
    set("ref_frame_from_preview", false);
    EXPECT_EQ(source().get(), burst->vynInputBuff[0].imageBuffer);
}

TEST_F(SourceFrames, QuadMosaicsAreBinned) {
    constexpr int kFullSizeMosaic = 6;
    // Either sign is enough for binning: feature type 74 with sensor mode 0, or type 73 with mode
    // 6. Both sides are halved, 128x64 to 64x32, and the format stays.
    for (const auto& [featureType, sensorMode] : {std::pair(74, 0), std::pair(73, kFullSizeMosaic)}) {
        newBurst();
        set("capture_feature_type", featureType);
        add(picture(false, kRaw16, 128, 64));
        burst->vynInputBuff[0].sensorMode = sensorMode;
        const BufferRef source = VYNRefFrameSelector::getImageBuffer(burst.get(), burst->vynInputBuff[0], 0);
        VynBufferDesc desc;
        camVynBufferDesc(source.get(), &desc);
        EXPECT_EQ(std::tuple(desc.width, desc.height, desc.format), std::tuple(64u, 32u, kRaw16)) << featureType;
        EXPECT_EQ(burst->param("raw_remosaic_done"), "1");
        EXPECT_EQ(burst->param("ref_frame_from_preview"), "0");
    }
}

TEST_F(SourceFrames, FacesStandInPlacesOfTheFrame) {
    add(picture(false, kNv21, 4000, 3000));
    const auto facesOf = [&](int frame) {
        GrfFaces faces{};
        VYNRefFrameSelector::getFaceInfo(burst.get(), &faces, frame);
        std::vector<std::vector<int>> rects;
        for (int i = 0; i < faces.count; ++i)
            rects.push_back({faces.rects[i].left, faces.rects[i].top, faces.rects[i].right, faces.rects[i].bottom});
        // The array of rectangles belongs to the caller, so it is freed once copied.
        VYN_FREE(faces.rects);
        return std::pair(rects, faces.orientation);
    };
    EXPECT_TRUE(facesOf(0).first.empty());

    PlatformFaceROIInfo scaled{};
    scaled.faceCount = 1;
    // Left, top, width and height in a picture of 640x480. The frame is 4000x3000, 6.25 times
    // that, so 64, 48 becomes 400, 300, and the far corner 128, 96 becomes 800, 600.
    scaled.resultROI[0].faceRect = {64, 48, 64, 48};
    scaled.fdDimensionW = 640;
    scaled.fdDimensionH = 480;
    scaled.orientation = 90;
    tagRecord(0, "com.kelmar.PlatformFaceROIInfoVYN", scaled);
    EXPECT_THAT(facesOf(0).first, ElementsAre(ElementsAre(400, 300, 800, 600)));
    EXPECT_EQ(facesOf(0).second, 90);

    // This record wins although the scaled one is still attached. Its places are taken unscaled,
    // 100 + 50 giving the right edge 150, and of 12 faces 10 are handed on.
    HalInputFaceROI own{};
    own.faceCount = 12;
    own.resultROI[0].faceRect = {100, 200, 50, 60};
    tagRecord(0, "com.kelmar.vyn.capture.HalInputFaceROI", own);
    EXPECT_EQ(facesOf(0).first.size(), 10u);
    EXPECT_THAT(facesOf(0).first[0], ElementsAre(100, 200, 150, 260));

    // Both ends of each quarter are tried: 45 still counts as upright and 46 no longer does. The
    // angle runs against the roll, so 46 to 135 gives 270.
    const std::pair<int, int> rolls[] = {{-5, 0},    {45, 0},   {46, 270}, {135, 270}, {136, 180},
                                         {225, 180}, {226, 90}, {315, 90}, {316, 0}};
    for (const auto& [roll, angle] : rolls) EXPECT_EQ(VYNRefFrameSelector::roll2faceOrientation(roll), angle) << roll;
}

TEST_F(SourceFrames, FramesFromBeforeTheShotAreFound) {
    // The first frame is from 100; 90 and 80 lie before it, which makes two.
    for (const int64_t time : {100, 90, 110, 80})
        tag(add(picture(false, kNv21, 64, 32)), ANDROID_SENSOR_TIMESTAMP, time);
    EXPECT_EQ(VYNRefFrameSelector::getFakePslNum(burst.get()), 2);

    int32_t evs[kMaxInputFrames] = {0, 0, -6, 6};
    tag(0, "com.kelmar.feature.frame.type", std::vector<int32_t>{0});
    tag(1, "com.kelmar.feature.frame.type", std::vector<int32_t>{1});
    // Frame 1 has type 1 and gets the -6 from place 2. The 0 that stood there moves to place 2,
    // and 6 stays.
    VYNRefFrameSelector::rematchFrameEV(burst.get(), evs, 0);
    EXPECT_THAT(std::vector(evs, evs + 4), ElementsAre(0, -6, 0, 6));
}

}  // namespace
