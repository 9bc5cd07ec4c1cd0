// Where a frame is cropped, as the cameras of both platforms say it, and crops fitted to an aspect.

#include "image/CropTest.h"

namespace {

class CropRegions : public CropTest {};
class EachPlatform : public EachPlatformCropTest {};
INSTANTIATE_TEST_SUITE_P(CropRegions, EachPlatform, testing::Values(0, 1));

constexpr RECT kSensor{0, 0, 4000, 3000};
constexpr __tag_rect kTurbo{20, 15, 1980, 1485};  // of a picture of 2000 x 1500, binned by 2

TEST_F(CropRegions, QualcommCropsAreShiftedKeepTheirMarginsAndFollowTheComposition) {
    if (!runsOn(Qualcomm)) GTEST_SKIP() << "this process is the other platform's";
    const struct {
        const char* name;
        RECT crop, active;
        Words shift, night;
        __tag_rect turbo;
        Params params;
        VYNRECT expected;
    } cases[] = {
        {"as it is", {1000, 750, 2000, 1500}, kSensor, {}, {}, {}, {}, {1000, 750, 2000, 1500}},
        {"shifted", {1000, 750, 2000, 1500}, kSensor, {10, -20}, {}, {}, {}, {1010, 730, 2000, 1500}},
        {"shifted on one axis", {1000, 750, 2000, 1500}, kSensor, {-1000, 5}, {}, {}, {}, {1000, 755, 2000, 1500}},
        {"with room for the margins", {1000, 750, 2000, 1500}, kSensor, {}, {}, kTurbo, {}, {1000, 750, 2000, 1500}},
        {"whole sensor", kSensor, kSensor, {}, {}, kTurbo, {}, {40, 30, 3920, 2940}},
        {"near one edge", {20, 750, 2000, 1500}, kSensor, {}, {}, kTurbo, {}, {60, 780, 1920, 1440}},
        {"active array with margins",
         {500, 250, 3000, 2500},
         {500, 250, 3000, 2500},
         {},
         {},
         kTurbo,
         {},
         {500, 250, 3000, 2500}},
        {"smaller sensor", {0, 0, 3000, 2000}, {0, 0, 3000, 2000}, {}, {}, kTurbo, {}, {40, 30, 2920, 1940}},
        {"night picture",
         {1000, 750, 2000, 1500},
         kSensor,
         {},
         {1000, 750},
         {20, 15, 980, 735},
         {},
         {1040, 780, 1920, 1440}},
        {"night picture out of range", {0, 0, 4000, 3000}, kSensor, {}, {2001, 750}, kTurbo, {}, {40, 30, 3920, 2940}},
        {"composition",
         {100, 50, 1000, 500},
         kSensor,
         {},
         {},
         {},
         {{"composition_crop_left_ratio", "0.25"},
          {"composition_crop_top_ratio", "0.5"},
          {"composition_crop_right_ratio", "0.75"},
          {"composition_crop_bottom_ratio", "1.0"}},
         {350, 300, 500, 250}},
        {"composition of one axis",
         {100, 50, 1000, 500},
         kSensor,
         {},
         {},
         {},
         {{"composition_crop_left_ratio", "0.25"}, {"composition_crop_right_ratio", "0.75"}},
         {350, 50, 500, 500}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        create(2000, 1500, each.params);
        setRegions(each.crop, each.active);
        setWords("com.kelmar.snapshot.outputshift", each.shift);
        setWords("com.kelmar.ainight.snapshot.size", each.night);
        setTurbo(each.turbo);
        VYNRECT out;
        EXPECT_EQ(VYNCropUtils::getCropRegion(data.get(), out, 0, true), 0);
        EXPECT_EQ(out, each.expected);
    }
}

TEST_F(CropRegions, QualcommNeedsItsTag) {
    if (!runsOn(Qualcomm)) GTEST_SKIP() << "this process is the other platform's";
    create(2000, 1500);
    const VYNRECT before{1, 2, 3, 4};
    VYNRECT out = before;
    EXPECT_EQ(VYNCropUtils::getCropRegion(data.get(), out, 0, true), 22);
    setWords("com.qti.cropregions.crop_regions", Words(15, 100));  // one word short
    EXPECT_EQ(VYNCropUtils::getCropRegion(data.get(), out, 0, true), 22);
    EXPECT_EQ(VYNCropUtils::getCropRegionHR(data.get(), out, 0), 22);
    EXPECT_EQ(VYNCropUtils::getCropRegion(data.get(), out, 99, true), 22);
    EXPECT_EQ(out, before);

    setRegions(kSensor, kSensor);
    setTurbo(kTurbo);
    EXPECT_EQ(VYNCropUtils::getCropRegion(data.get(), out, 0, false), 0);
    EXPECT_EQ(out, (VYNRECT{0, 0, 4000, 3000})) << "no margins wanted";
}

TEST_F(CropRegions, HighResolutionMeasuresFromTheActiveArray) {
    if (!runsOn(Qualcomm)) GTEST_SKIP() << "this process is the other platform's";
    const struct {
        RECT crop;
        Words shift;
        VYNRECT expected;
    } cases[] = {{{1000, 750, 2000, 1500}, {10, 20}, {1010, 770, 2000, 1500}},
                 {{1000, 750, 2000, 1500}, {10, -750}, {1010, 750, 2000, 1501}},
                 {{1000, 750, 2000, 1500}, {}, {1000, 750, 2000, 1501}},
                 {{110, 120, 2000, 1500}, {1, 1}, {151, 151, 1920, 1440}}};
    for (const auto& each : cases) {
        create(2000, 1500);
        setRegions(each.crop, {100, 100, 3800, 2800});
        setWords("com.kelmar.snapshot.outputshift", each.shift);
        setTurbo(kTurbo);
        VYNRECT out;
        EXPECT_EQ(VYNCropUtils::getCropRegionHR(data.get(), out, 1), 0);
        EXPECT_EQ(out, each.expected);
    }
}

TEST_F(CropRegions, MediaTekCropsComeFromTheFirstSourceThatHasOne) {
    if (!runsOn(MediaTek)) GTEST_SKIP() << "this process is the other platform's";
    const Params given{{"crop_region_left", "100"},
                       {"crop_region_top", "50"},
                       {"crop_region_width", "1000"},
                       {"crop_region_height", "500"}};
    Params composed = given;
    composed.insert({{"composition_crop_left_ratio", "0.25"},
                     {"composition_crop_top_ratio", "0.5"},
                     {"composition_crop_right_ratio", "0.75"},
                     {"composition_crop_bottom_ratio", "1.0"}});
    const std::vector<Camera> cameras{{1, 1, {400, 300, 3200, 2400}, {}, kSensor},
                                      {2, 1, {800, 600, 2400, 1800}, {}, kSensor}};
    const struct {
        const char* name;
        Params params;
        std::vector<Camera> cameras;
        size_t recordSize;
        Words eisShift, scaler;
        VYNCapMode mode;
        int index;
        VYNRECT expected;
    } cases[] = {
        {"nothing", {}, {}, 0, {}, {}, CAP_MODE_COMMON, 0, {0, 0, 3960, 2970}},
        {"parameters", given, cameras, 0, {}, {}, CAP_MODE_COMMON, 0, {100, 50, 1000, 500}},
        {"composition", composed, cameras, 0, {}, {}, CAP_MODE_COMMON, 0, {350, 300, 500, 250}},
        {"master camera", {}, cameras, 0, {}, {}, CAP_MODE_COMMON, 0, {400, 300, 3200, 2400}},
        {"second camera of a portrait",
         {{"copied_base_frame_index", "0"}},
         cameras,
         0,
         {},
         {},
         CAP_MODE_PORTRAIT,
         1,
         {800, 600, 2400, 1800}},
        {"stabilised", {}, cameras, 0, {100, -1000}, {}, CAP_MODE_COMMON, 0, {500, 15, 3200, 2400}},
        {"damaged record", {}, cameras, 100, {}, {200, 100, 3000, 2000}, CAP_MODE_COMMON, 0, {200, 100, 3000, 2000}},
        {"scaler crop beyond the margins",
         {},
         {},
         0,
         {},
         {10, 5, 4000, 3000},
         CAP_MODE_COMMON,
         0,
         {20, 15, 3960, 2970}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        create(4000, 3000, each.params);
        data->capMode = each.mode;
        setTurbo({20, 15, 3980, 2985});
        if (!each.cameras.empty())
            setCameras("com.kelmar.vyn.optical.zoom.param", each.cameras, 2, each.recordSize, each.index);
        setWords("com.kelmar.display.eis.shift", each.eisShift, each.index);
        setWords("com.mediatek.control.capture.scalerCropRegion", each.scaler, each.index);
        VYNRECT out;
        EXPECT_EQ(VYNCropUtils::getCropRegion(data.get(), out, each.index, true), 0);
        EXPECT_EQ(out, each.expected);
    }
}

TEST_P(EachPlatform, AReferenceWindowIsScaledToTheImage) {
    create(4000, 3000);
    const VYNRECT in{100, 50, 1000, 500};
    VYNRECT out = in;
    EXPECT_EQ(VYNCropUtils::getInputCropRegion(data.get(), in, out, 0), 22);
    EXPECT_EQ(out, in);
    setWords("org.quic.camera2.ref.cropsize.RefCropSize", {2000, 0});
    EXPECT_EQ(VYNCropUtils::getInputCropRegion(data.get(), in, out, 0), 0);
    EXPECT_EQ(out, (VYNRECT{200, 0, 2000, 0})) << "a missing size gives nothing";

    setWords("org.quic.camera2.ref.cropsize.RefCropSize", {2000, 1000});
    setCameras("com.kelmar.InputMetadataOpticalZoomVYN", {{3, 3, {}, {}, {0, 0, 2000, 1000}}}, 1);
    PictureSize none, full{8000, 6000};
    out = in;
    EXPECT_EQ(VYNCropUtils::getInputCropRegion(data.get(), out, none, 0), 0);
    EXPECT_EQ(out, (VYNRECT{200, 150, 2000, 1500}));
    out = in;
    EXPECT_EQ(VYNCropUtils::getInputCropRegion(data.get(), out, full, 0), 0);
    EXPECT_EQ(out, (VYNRECT{400, 300, 4000, 3000}));
}

TEST_F(CropRegions, TurboRawZoomsAgainWhereItIsConfigured) {
    create(64, 64, {{"capture_feature_type", "73"}, {"turboraw_resolution_enhance", "1"}});
    EXPECT_FALSE(VYNCropUtils::isTurboRawReScene(data.get()));
    configure(R"("com.kelmar.vyn.support.re.zoom.crop": {"type": "int", "value": [1]})");
    EXPECT_TRUE(VYNCropUtils::isTurboRawReScene(data.get()));
    standin::property("persist.camera.turboraw.re.zoom.crop.debug", "0");
    EXPECT_FALSE(VYNCropUtils::isTurboRawReScene(data.get()));
    standin::property("persist.camera.turboraw.re.zoom.crop.debug", "1");
    EXPECT_TRUE(VYNCropUtils::isTurboRawReScene(nullptr));
    standin::property("persist.camera.turboraw.re.zoom.crop.debug", nullptr);
}

// ---- geometry

TEST_P(EachPlatform, TheZoomIsTheSensorOverTheCrop) {
    create(4000, 3000);
    EXPECT_EQ(VYNCropUtils::getRearRealZoomRatio(data.get(), 0), 1);
    EXPECT_EQ(VYNCropUtils::getRearRealZoomRatio(data.get(), -1), 1);
    setRegions({0, 0, 1600, 1200}, {200, 150, 3600, 2700});
    setCameras("com.kelmar.InputMetadataOpticalZoomVYN",
               {{1, 1, {0, 0, 800, 0}, {}, kSensor}, {2, 2, {0, 0, 1600, 0}, {}, kSensor}, {3, 1, {}, {}, {}}}, 3);
    EXPECT_EQ(VYNCropUtils::getRearRealZoomRatio(data.get(), 0), 2.5f);
    setRegions({}, kSensor);
    setCameras("com.kelmar.InputMetadataOpticalZoomVYN", {{1, 1, {}, {}, kSensor}}, 200);
    EXPECT_EQ(VYNCropUtils::getRearRealZoomRatio(data.get(), 0), 1) << "no crop";
}

TEST_P(EachPlatform, TheActiveArrayIsThatOfTheCameraInUse) {
    create(4000, 3000, {{"copied_base_frame_index", "0"}});
    VYNRECT out;
    VYNCropUtils::getActiveArray(data.get(), out, 0);
    EXPECT_EQ(out, (VYNRECT{0, 0, 4096, 3072}));
    const std::vector<Camera> cameras{{1, 1, {}, {8, 6, 4001, 3001}, {1, 2, 300, 400}},
                                      {2, 1, {}, {2, 4, 2000, 1000}, {5, 6, 700, 800}}};
    for (int index : {0, 1})
        for (const char* tag : {"com.kelmar.InputMetadataOpticalZoomVYN", "com.kelmar.InputMetadataBokehVYN"})
            setCameras(tag, cameras, 2, 0, index);
    VYNCropUtils::getActiveArray(data.get(), out, 0);
    EXPECT_EQ(out, isQcomPlatform() ? (VYNRECT{4, 3, 2000, 1500}) : (VYNRECT{5, 6, 700, 800}));
    VYNCropUtils::getActiveArray(data.get(), out, 1);
    EXPECT_EQ(out, isQcomPlatform() ? (VYNRECT{1, 2, 1000, 500}) : (VYNRECT{5, 6, 700, 800}));
}

TEST_F(CropRegions, CropsAreCutToAnAspectAroundTheirMiddle) {
    const struct {
        int width, height;
        VYNRECT in, fitted, refined;  // for the hardware, with even sizes; for the output
    } cases[] = {
        {4, 3, {0, 0, 4000, 2000}, {666, 0, 2666, 2000}, {666, 0, 2667, 2000}},
        {16, 9, {100, 100, 1601, 1200}, {100, 249, 1600, 900}, {100, 249, 1601, 901}},
        {4, 3, {100, 100, 400, 300}, {100, 100, 400, 300}, {100, 100, 400, 300}},
        {0, 3, {100, 100, 401, 301}, {100, 100, 401, 301}, {100, 100, 401, 301}},
        {1, 1, {3900, 2900, 400, 300}, {3950, 2900, 300, 300}, {3900, 2900, 100, 100}},
        {1, 1, {5000, 0, 400, 400}, {5000, 0, 400, 400}, {4000, 200, 0, 0}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.in << " to " << each.width << ":" << each.height);
        VYNRECT rect = each.in;
        VYNCropUtils::getISPCropEvaluate(each.width, each.height, rect);
        EXPECT_EQ(rect, each.fitted);
        create(4000, 3000,
               {{"output_width", std::to_string(each.width)}, {"output_height", std::to_string(each.height)}});
        rect = each.in;
        VYNCropUtils::refineMTKCropRegion(data.get(), rect);
        EXPECT_EQ(rect, each.refined);
    }
}

TEST_F(CropRegions, FramesTakeTheAspectOfTheApplicationsCrop) {
    const struct {
        const char *cropWidth, *cropHeight;
        int status;
        VYNRECT rect;
        int width, height;
    } cases[] = {{"1600", "900", 0, {0, 375, 4000, 2250}, 4000, 2250},
                 {"1000", "1000", 0, {500, 0, 3000, 3000}, 3000, 3000},
                 {"0", "900", -1, {0, 0, 4000, 3000}, 4000, 3000}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.cropWidth);
        create(64, 64, {{"crop_width", each.cropWidth}, {"crop_height", each.cropHeight}});
        VYNRECT rect{0, 0, 4000, 3000};
        EXPECT_EQ(VYNCropUtils::adjustFrameRatio(data.get(), rect), each.status);
        EXPECT_EQ(rect, each.rect);
        int width = 4000, height = 3000;
        VYNCropUtils::getImageCropWidth(data.get(), width, height);
        EXPECT_EQ(width, each.width);
        EXPECT_EQ(height, each.height);
    }
}

TEST_F(CropRegions, LongExposuresAreCroppedInsideTheirBuffer) {
    const struct {
        const char *left, *top, *width, *height;
        VYNRECT expected;
    } cases[] = {{"100", "50", "1000", "500", {100, 50, 1000, 500}},
                 {"3500", "2900", "1000", "500", {3500, 2900, 500, 100}},
                 {"5000", "0", "1000", "500", {4000, 0, 0, 500}},
                 {"0", "0", "1000", "500", {0, 0, 4000, 3000}}};
    for (const auto& each : cases) {
        create(4000, 3000,
               {{"long_exposure_crop_region_left", each.left},
                {"long_exposure_crop_region_top", each.top},
                {"long_exposure_crop_region_width", each.width},
                {"long_exposure_crop_region_height", each.height}});
        VYNRECT out;
        EXPECT_EQ(VYNCropUtils::getCropRegionLongExposure(data.get(), out, 1), 0);
        EXPECT_EQ(out, each.expected);
    }
}

TEST_F(CropRegions, ValidRectanglesLieInTheImage) {
    EXPECT_TRUE(VYNCropUtils::isValidCropRect({0, 0, 4000, 3000}, 4000, 3000));
    for (const __tag_rect& bad : {__tag_rect{0, 0, 4001, 3000}, __tag_rect{0, 0, 4000, 3001}, __tag_rect{5, 0, 5, 10},
                                  __tag_rect{0, 5, 10, 5}, __tag_rect{-1, 0, 10, 10}, __tag_rect{0, -1, 10, 10}})
        EXPECT_FALSE(VYNCropUtils::isValidCropRect(bad, 4000, 3000)) << bad;
}

}  // namespace
