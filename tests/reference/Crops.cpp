// The part of a frame that the picture will show, and how bursts of raw frames shape it.

#include "reference/SelectorTest.h"
#include "reference/select/HybridRawSelection.h"

#include <gmock/gmock.h>

#include <array>
#include <string>
#include <vector>

namespace {

using Selection = VYNRefFrameSelector::HybridRawSelection;

constexpr uint32_t kRaw16 = 32;
constexpr PictureSize kImage{4000, 3000};
// A RECT holds left, top, width and height, so kMiddle is centred: 1000 + 2000 / 2 is half of
// 4000. RectBase and sourceCrop hold right and bottom edges instead; mixing the two up still
// compiles.
constexpr RECT kWhole{0, 0, 4000, 3000}, kMiddle{1000, 750, 2000, 1500};

// Each test picks a platform, adds frames, tags them with that platform's record and asks for the
// crop. The selector outlives newBurst(), so what it noted of one burst's sensor is still there at
// the next.
class Crops : public SelectorTest {
protected:
    void usePlatform(const char* hardware) { standin::property("ro.hardware", hardware); }
    void addFrame(const PictureSize& size = kImage) {
        AHardwareBuffer* image = nullptr;
        EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(size.width, size.height, kRaw16, &image, 0x20003, "test", 1), 0);
        metadataOf(add(image));
    }
    // What one platform tells of its main camera. Words of the record: 2 and 3 shift, 46 and 47 size of the sensor.
    void tagSnapshot(int frame, const RECT& crop, const PictureSize& sensor, int shiftX = 0, int shiftY = 0,
                     int master = 0) {
        // Words that aren't set stay 0. The crop fills the last four, 99 to 102, so RECT has to
        // remain four 32-bit numbers.
        std::array<int32_t, 103> words{};
        words[2] = shiftX;
        words[3] = shiftY;
        words[6] = master;
        words[46] = static_cast<int32_t>(sensor.width);
        words[47] = static_cast<int32_t>(sensor.height);
        memcpy(&words[99], &crop, sizeof(crop));
        tagRecord(frame, "com.kelmar.InputMetadataOpticalZoomVYN", words);
    }
    // The other one's: 10 crop, 23 active array.
    void tagPipeline(int frame, const RECT& crop, const RECT& active) {
        std::array<int32_t, 27> words{};
        words[1] = 1;  // camera
        memcpy(&words[10], &crop, sizeof(crop));
        memcpy(&words[23], &active, sizeof(active));
        tagRecord(frame, "com.kelmar.vyn.optical.zoom.param", words);
    }
    RECT cropOf(int frame) {
        // Odd start values, so that a rectangle left untouched fails the comparison instead of
        // passing for an empty or whole one.
        RECT rect{1, 2, 3, 4};
        EXPECT_EQ(selector.getCropRect(burst.get(), frame, rect), 0);
        return rect;
    }
    // The sensor is given the size of the image, so crops need no scaling here and the numbers
    // show just the shaping that follows.
    void newRaw(int featureType, VYNCapMode mode, const RECT& crop, const PictureSize& output) {
        newBurst();
        burst->capMode = mode;
        addFrame();
        tagSnapshot(0, crop, kImage);
        set("capture_feature_type", featureType);
        set("crop_width", output.width);
        set("crop_height", output.height);
    }
    // Takes the burst of the moment, so it has to be called after newRaw() or newBurst().
    Selection selection() { return {selector, *burst, out, nullptr}; }

    VYNRefFrameSelector selector;
    VYNRefFrameSelector::References out{references, logic, physic};
};

TEST_F(Crops, TheSnapshotsCropIsScaledToTheImage) {
    usePlatform("qcom");
    addFrame();
    addFrame();
    // The sensor is twice as wide as the image, so everything is halved: 2000, 1500, 4000, 3000
    // becomes 1000, 750, 2000, 1500.
    tagSnapshot(0, {2000, 1500, 4000, 3000}, {8000, 6000});
    EXPECT_EQ(cropOf(0), kMiddle);
    EXPECT_EQ(selector.sensorActiveArrayWidth, 8000u);

    // The record's own shift counts in image pixels and is added after the scaling: 1000 + 80 and
    // 750 - 40.
    tagSnapshot(0, {2000, 1500, 4000, 3000}, {8000, 6000}, 80, -40);
    EXPECT_EQ(cropOf(0), (RECT{1080, 710, 2000, 1500})) << "moved in the image";
    tagSnapshot(0, {2000, 1500, 4000, 3000}, {8000, 6000}, 80, -40, 3);
    EXPECT_EQ(cropOf(0), kMiddle) << "another camera's size is not known";
    const std::string shift = "com.kelmar.snapshot.outputshift";
    tag(1, shift, std::vector<int32_t>{5, 5});
    // The list holds a pair for each frame and is read from frame 1 even for frame 0, whose pair
    // is the first. These are sensor pixels, so they are halved: 1000 + 40 and 750 - 20. The plain
    // tag's 5, 5 has no effect.
    tag(1, shift + ".list", std::vector<int32_t>{80, -40, 1, 1});
    EXPECT_EQ(cropOf(0), (RECT{1040, 730, 2000, 1500})) << "moved on the sensor";
    EXPECT_EQ(VYNMetadata::getValue(metadataOf(0), tags, shift.c_str(), 0), 80) << "the merge reads it from the frame";
    // Halved, this moves the crop by -2000 both ways, past the corner. It stops at 0, 0 and keeps
    // its size.
    tag(1, "com.kelmar.snapshot.outputshift.list", std::vector<int32_t>{-4000, -4000, 1, 1});
    EXPECT_EQ(cropOf(0), (RECT{0, 0, 2000, 1500}));

    set("composition_crop_left_ratio", 0.1f);
    set("composition_crop_right_ratio", 0.9f);
    set("composition_crop_bottom_ratio", 1.f);
    // The ratios are parts of the crop, not of the image: left is 0.1 * 2000 = 200 and the width
    // 0.8 * 2000 = 1600. The top ratio is not set and cuts nothing.
    EXPECT_EQ(cropOf(0), (RECT{200, 0, 1600, 1500}));

    RECT rect = kWhole;
    // The burst has two frames. A frame out of range or a null burst gives -1 and leaves the
    // caller's rectangle as it was.
    EXPECT_EQ(selector.getCropRect(burst.get(), 5, rect), -1);
    EXPECT_EQ(selector.getCropRect(nullptr, 0, rect), -1);
    EXPECT_EQ(rect, kWhole);
}

TEST_F(Crops, AQuadMosaicIsCroppedInItsOwnPixels) {
    usePlatform("qcom");
    addFrame();
    set("capture_feature_type", 72);
    // Only the size of this crop counts, unscaled; its 7, 7 is ignored. It is centred on the
    // sensor and then shifted: (8000 - 2000) / 2 + 100 = 3100, while (6000 - 1500) / 2 + 4000 =
    // 6250 is held at 6000 - 1500 = 4500.
    tagSnapshot(0, {7, 7, 2000, 1500}, {8000, 6000}, 100, 4000);
    EXPECT_EQ(cropOf(0), (RECT{3100, 4500, 2000, 1500})) << "not further than the edge";
    tag(0, "com.kelmar.vyn.sat.snapshot.frameDimension", std::vector<int32_t>{1000, 750});
    EXPECT_EQ(cropOf(0), (RECT{0, 0, 1000, 750}));
}

TEST_F(Crops, AnOlderCapturesSensorDoesNotCount) {
    usePlatform("qcom");
    addFrame();
    tagSnapshot(0, kMiddle, {8000, 6000});
    // Called for its side effect: the selector now remembers a sensor 8000 wide.
    cropOf(0);
    newBurst();
    addFrame({640, 480});
    EXPECT_EQ(cropOf(0), RECT{});
    // Without a record the sensor is taken to be twice the frame, 2 * 640, and not the 8000 of the
    // burst before.
    EXPECT_EQ(selector.sensorActiveArrayWidth, 1280u);
}

TEST_F(Crops, TheOtherPlatformCropsAroundAStabilisedMiddle) {
    usePlatform("mt6989");
    addFrame({2000, 1500});
    const RECT active{0, 0, 4000, 3000};
    tagPipeline(0, {100, 50, 3800, 2850}, active);
    EXPECT_EQ(cropOf(0), (RECT{100, 50, 3800, 2850}));
    EXPECT_EQ(selector.sensorActiveArrayWidth, 4000u);
    // With a shift the crop's own corner is replaced by the centred one: (4000 - 3800) / 2 + 10 =
    // 110 and (3000 - 2850) / 2 - 5 = 70, not 50 - 5.
    tag(0, "com.kelmar.display.eis.shift", std::vector<int32_t>{10, -5});
    EXPECT_EQ(cropOf(0), (RECT{110, 70, 3800, 2850}));
    // Both ends are held: 100 - 300 stops at 0, and 75 + 300 stops at 3000 - 2850 = 150.
    tag(0, "com.kelmar.display.eis.shift", std::vector<int32_t>{-300, 300});
    EXPECT_EQ(cropOf(0), (RECT{0, 150, 3800, 2850}));

    tag(0, "com.kelmar.display.eis.shift", std::vector<int32_t>{-800, -600});
    set("capture_feature_type", 53);
    // Centred and shifted this is 400, 300, 1600, 1200 on the sensor. Feature type 53 has it
    // scaled to the image, which is half as wide, hence 200, 150, 800, 600.
    tagPipeline(0, {0, 0, 1600, 1200}, active);
    EXPECT_EQ(cropOf(0), (RECT{200, 150, 800, 600}));
    tag(0, "com.kelmar.vyn.sat.snapshot.master.pipeline", std::vector<int32_t>{1});
    tag(0, "com.kelmar.sensor.mode.list", std::vector<int32_t>{1, 0, 0, 0});
    // The rectangle doubles about its own centre, 600, 450: 600 - 800 = -200 and 450 - 600 = -150.
    // It is not clamped afterwards, so callers can meet negative corners.
    EXPECT_EQ(cropOf(0), (RECT{-200, -150, 1600, 1200})) << "the sensor has zoomed twice already";
    configure(R"("com.kelmar.double.insensorzoom.support": {"type": "int", "count": 1, "value": [1]})");
    EXPECT_EQ(cropOf(0).width, 1600) << "without a second zoom";
}

// The crop is cut around its middle to the aspect of the output, and its corner is rounded down to
// a multiple of 4, so 750 becomes 748. For 2:1 the height is 1000 and the top 750 + 250. A side
// that was cut comes out one pixel longer, 1001. Only the aspect matters: 4000 x 2000 and 2000 x
// 1000 give the same.
TEST_F(Crops, SuperResolutionGetsTheAspectOfThePicture) {
    usePlatform("qcom");
    addFrame();
    tagSnapshot(0, kMiddle, kImage);
    const struct {
        uint32_t width, height;
        RECT rect;
    } cases[] = {{4000, 3000, {1000, 748, 2000, 1500}},
                 {4000, 2000, {1000, 1000, 2000, 1001}},
                 {3000, 3000, {1248, 748, 1501, 1500}},
                 {2000, 1000, {1000, 1000, 2000, 1001}}};
    for (const auto& one : cases) {
        set("crop_width", one.width);
        set("crop_height", one.height);
        RECT rect;
        EXPECT_EQ(selector.getMetaCropRect(burst.get(), 0, rect), 0);
        EXPECT_EQ(rect, one.rect) << one.width << " x " << one.height;
    }
}

// In the common mode a crop of the whole image loses one percent at each edge: 40 and 30, the
// latter rounded to 28. Portraits keep the edges. A crop that reaches over the image is slid back
// with its size kept, 4000 - 2000 = 2000, and an empty one stands for the whole image.
TEST_F(Crops, RawFramesAreComparedWhereThePictureIs) {
    usePlatform("qcom");
    const struct {
        const char* what;
        VYNCapMode mode;
        RECT crop;
        PictureSize output;
        RECT rect;
    } cases[] = {
        {"zoomed", CAP_MODE_COMMON, kMiddle, kImage, {1000, 748, 2000, 1500}},
        {"edges are kept free", CAP_MODE_COMMON, kWhole, kImage, {40, 28, 3921, 2941}},
        {"square", CAP_MODE_PORTRAIT, kMiddle, {3000, 3000}, {1248, 748, 1501, 1500}},
        {"larger than the frame", CAP_MODE_PORTRAIT, kWhole, {5000, 3000}, {0, 300, 4000, 2401}},
        {"centred", CAP_MODE_PROFESSIONAL, {1200, 750, 2000, 1500}, kImage, {1200, 748, 1601, 1201}},
        {"unknown crop", CAP_MODE_PORTRAIT, {}, kImage, kWhole},
        {"crop beyond the image", CAP_MODE_PORTRAIT, {3000, 2000, 2000, 1500}, kImage, {2000, 1500, 2000, 1500}},
    };
    for (const auto& one : cases) {
        newRaw(52, one.mode, one.crop, one.output);
        HybridRawFrame record{};
        RECT rect;
        EXPECT_EQ(selection().getMetaCropRectPickFrame(0, rect, record), 0);
        EXPECT_EQ(rect, one.rect) << one.what;
        EXPECT_EQ(record.sourceCrop.left, rect.left);
        EXPECT_GT(record.sourceCrop.right, rect.left);
    }

    // 3:2 out of 2000 x 1500 is 1333 high, so the top moves by 83 to 833, rounded down to 832.
    newRaw(72, CAP_MODE_PORTRAIT, kMiddle, {3000, 2000});
    Selection quad = selection();
    HybridRawFrame record{};
    RECT rect;
    quad.getMetaCropRectPickFrame(0, rect, record);
    EXPECT_EQ(rect, (RECT{1000, 832, 2000, 1334}));
    quad.defaultAspectSize = {3000, 2000};
    quad.getMetaCropRectPickFrame(0, rect, record);
    EXPECT_EQ(rect, (RECT{1000, 748, 2000, 1500})) << "the sensor's own aspect needs no cut";
    EXPECT_EQ(quad.getMetaCropRectPickFrame(3, rect, record), -1) << "no such frame";
}

// The same shaping as for the older call, but without the extra pixel: 3920 and not 3921. The
// margin is also left out when the crop comes from the library, unless the input mode is 14.
TEST_F(Crops, TheLaterLibraryGetsCropsOfEvenSize) {
    usePlatform("qcom");
    const struct {
        const char* what;
        VYNCapMode mode;
        RECT crop;
        int fromLibrary, inputMode, cameraMode;
        RECT rect;
    } cases[] = {
        {"zoomed", CAP_MODE_COMMON, kMiddle, 0, 0, 0, {1000, 748, 2000, 1500}},
        {"edges are kept free", CAP_MODE_COMMON, kWhole, 0, 0, 0, {40, 28, 3920, 2940}},
        {"not in portraits", CAP_MODE_PORTRAIT, kWhole, 0, 0, 0, kWhole},
        {"the library finds them", CAP_MODE_COMMON, kWhole, 1, 0, 0, kWhole},
        {"or doesn't", CAP_MODE_COMMON, kWhole, 1, 14, 0, {40, 28, 3920, 2940}},
        {"unknown crop", CAP_MODE_PORTRAIT, {}, 0, 0, 0, kWhole},
        {"front camera", CAP_MODE_COMMON, kMiddle, 0, 0, 16, {}},
    };
    for (const auto& one : cases) {
        newRaw(52, one.mode, one.crop, kImage);
        set("is_get_crop_from_hr_ref_lib", one.fromLibrary);
        HybridRawFrame record{};
        record.inputMode = one.inputMode;
        record.cameraMode = one.cameraMode;
        RECT rect;
        EXPECT_EQ(selection().getMetaCropRectPickFrameV3(0, rect, record), 0);
        EXPECT_EQ(rect, one.rect) << one.what;
        // This also covers the front camera: its returned rectangle is empty, yet the record still
        // gets the source crop, as edges: 1000 + 2000 and 748 + 1500.
        if (one.crop == kMiddle) {
            EXPECT_EQ(record.sourceCrop.right, 3000);
            EXPECT_EQ(record.sourceCrop.bottom, 2248);
        }
    }
    EXPECT_EQ(burst->param("current_zoom_crop_info"), "[1000, 748, 2000, 1500]");
}

TEST_F(Crops, RulesShapeARectangle) {
    RECT rect{-8, 100, 5000, 3000}, source;
    // The size is limited first and the position follows: 5000 shrinks to 4000, and as 100 + 3000
    // reaches over the bottom, the top moves to 0 instead of the height being cut.
    Selection::hybridrawClampRect(rect, 4000, 3000);
    EXPECT_EQ(rect, kWhole);

    float zoom = 1;
    // The cut is centred, (3000 - 1710) / 2 = 645, with no rounding to 4. The source keeps the
    // rectangle from before the cut.
    Selection::hybridrawUpdateCropRegionByOutRatio(rect, source, kImage, {4000, 1710}, zoom);
    EXPECT_EQ(rect, (RECT{0, 645, 4000, 1710}));
    EXPECT_EQ(source.height, 3000);
    EXPECT_EQ(zoom, 1);

    rect = kWhole;
    Selection::hybridrawUpdateCropRegionBySizeMode(rect, source, kImage, {4000, 2250}, kImage, zoom);
    EXPECT_EQ(rect, (RECT{0, 375, 4000, 2250}));

    rect = {2400, 100, 1600, 1200};
    // The top of 100 is taken off at both ends, 3000 - 200 = 2800, and the width follows from 4:3,
    // 2800 * 4 / 3 = 3733.
    Selection::UpdateHRCropRegion(rect, 4000, 3000, 4000, 3000);
    EXPECT_EQ(rect, (RECT{40, 100, 3733, 2800})) << "also from the right half";
}

TEST_F(Crops, ThePictureStaysInsideTheBorderOfTheLibrary) {
    // Border and base are copies that the calls change and the tuple hands back. Each call starts
    // a new burst, so parameters of an earlier case can't satisfy a later check.
    const auto adjust = [&](RectBase border, RECT base, VYNCapMode mode = CAP_MODE_COMMON) {
        newBurst();
        burst->capMode = mode;
        set("is_get_crop_from_hr_ref_lib", 1);
        Selection one = selection();
        const int result = one.hybridrawAdjustCrop(border, base, kImage, kImage);
        one.updateHRRefCropRegion(border);
        return std::tuple(result, std::vector{border.left, border.top, border.right, border.bottom}, base);
    };
    using testing::ElementsAre;
    // The border is 2840 high, which at 4:3 allows a width of 3786. That gives a height of 2839,
    // hence the edge 80 + 2839 = 2919; the base takes the even 2838 and ends at 2918.
    auto [result, border, base] = adjust({100, 80, 3900, 2920}, kWhole);
    EXPECT_EQ(result, 0);
    EXPECT_THAT(border, ElementsAre(100, 80, 3886, 2920));
    EXPECT_EQ(base, (RECT{100, 80, 3786, 2838}));
    EXPECT_EQ(burst->param("ref_frame_crop_info"), "[100, 80, 3886, 2919]");
    EXPECT_EQ(burst->param("ref_frame_origin_crop_info"), "[100, 80, 3886, 2918]");
    EXPECT_EQ(burst->param("current_zoom_size"), "4000x3000");
    EXPECT_EQ(burst->cropRect.right, 0);

    std::tie(result, border, base) = adjust({40, 30, 3960, 2970}, {1000, 748, 2000, 1500});
    EXPECT_EQ(base, (RECT{1000, 748, 2000, 1500})) << "zoomed in further than the border";
    EXPECT_EQ(burst->param("ref_frame_origin_crop_info"), "[0, 0, 0, 0]");
    EXPECT_EQ(burst->param("current_zoom_size"), "");

    // The height comes from the border's width, 3995 * 3 / 4 = 2996. Only then is the left edge
    // rounded up to 8, and the width shrinks to 3992 to end at 4000.
    std::tie(result, border, base) = adjust({5, 0, 4000, 3000}, kWhole);
    EXPECT_EQ(base, (RECT{8, 0, 3992, 2996})) << "nor does it reach over the image";

    // Only the size of the border counts here: 3600 wide, so 2700 high, centred at 200 and 150,
    // the latter rounded up to 152.
    std::tie(result, border, base) = adjust({400, 0, 4000, 3000}, kWhole, CAP_MODE_FRONT_COMMON);
    EXPECT_THAT(border, ElementsAre(200, 152, 3800, 2852)) << "these show the middle";
    EXPECT_EQ(burst->param("ref_frame_crop_info"), "[200, 152, 3800, 2852]");
    EXPECT_EQ(burst->cropRect.right, 3800);

    // No width, or too small a base: both are refused before anything is changed, and the update
    // that follows writes no crop either.
    for (const RECT& bad : {RECT{10, 10, 0, 100}, RECT{0, 0, 50, 50}}) {
        std::tie(result, border, base) = adjust({100, 80, 3900, 2920}, bad);
        EXPECT_EQ(result, -1);
        EXPECT_EQ(base, bad);
        EXPECT_FALSE(burst->pParamsHolder->contains("ref_frame_crop_info"));
    }
}

}  // namespace
