// Hybrid-raw bursts: one of two libraries chooses the base frame, and gets to know how each frame was taken.

#include "reference/SelectorTest.h"
#include "reference/select/HybridRawSelection.h"

#include <gmock/gmock.h>
#include <pictral/PlatformFaceROIInfo.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <iterator>
#include <tuple>

namespace {

using testing::ElementsAre;
using Selection = VYNRefFrameSelector::HybridRawSelection;

// Android's numbers for the two raw pixel formats, HAL_PIXEL_FORMAT_RAW16 (0x20) and
// HAL_PIXEL_FORMAT_RAW10 (0x25).
constexpr uint32_t kRaw16 = 32, kRaw10 = 37;
// A frame's sensorMode. The test of pairs uses it to show that a frame in this mode keeps ev 0 and
// its full gain although its slot carries exposure information.
constexpr int kFullSizeMosaic = 6;

// Builds bursts of synthetic raw frames and runs the choice on them in two ways: choose() goes
// through a whole VYNRefFrameSelector, while selection() gives direct access to single steps. The
// usual order in a test is configure(), newCapture(), frames, then parameters and tags, because a
// new burst drops what was set on the one before.
class HybridRaw : public SelectorTest {
protected:
    // Ends with newCapture(), which stores fixed.get() in the burst, so the metadata block has to
    // exist before it.
    HybridRaw() {
        standin::property("ro.hardware", "qcom");
        // Room for 4 entries and 64 bytes of data. The same two numbers go to
        // place_camera_metadata() below, which returns null if the block is smaller than they
        // need.
        const size_t size = calculate_camera_metadata_size(4, 64);
        fixed.reset(place_camera_metadata(VYN_MALLOC(size), size, 4, 64));
        newCapture(52);
    }
    // Starts over with a burst of the given feature type. The frames it adds are 64 by 64, blurred
    // and have metadata, which suits tests of what is told to the libraries; tests that compare
    // sharpness pass 0 and add their own pictures.
    void newCapture(int featureType, int frames = 1) {
        newBurst();
        set("capture_feature_type", featureType);
        // The burst gets a bare pointer, while the fixture keeps the block in fixed. It has to be
        // set again for a new burst.
        burst->staticMetadata = fixed.get();
        for (int i = 0; i < frames; ++i) metadataOf(add(picture(false, kRaw16, 64, 64)));
    }
    // A sensor's settings are read once, so each has a name of its own.
    void configureSensor(const std::string& entries) {
        // The counter is raised first, so the names run sensor1, sensor2 and so on. A name used
        // twice would bring back the settings that were read for the first use.
        const std::string sensor = "sensor" + std::to_string(++sensors);
        // The comma after the version is written here, so entries must begin without one.
        // configure() below expects the opposite.
        phone.file(("/odm/etc/camera/config/kelmar_camera_vyn_config_" + sensor).c_str(),
                   "{\"version\": 1, " + entries + "}");
        // Tags the frames that are in the burst now; a frame added later would not name the
        // sensor. Call it after newCapture().
        for (int i = 0; i < burst->frameNum; ++i) tag(i, "com.kelmar.SensorName", sensor.c_str());
    }
    // One setting in the form of the configuration file: entry("X", 1) gives "X": {"type": "int",
    // "value": [1]}, without a comma on either side, so callers join entries themselves.
    static std::string entry(const char* key, int value) {
        return "\"" + std::string(key) + "\": {\"type\": \"int\", \"value\": [" + std::to_string(value) + "]}";
    }
    // Adds count pictures, of which the one at place sharp is sharp. The place is counted within
    // this call, so it equals the index in the burst only if the burst was empty before.
    void addRaw(int count, int sharp, uint32_t format = kRaw16) {
        for (int i = 0; i < count; ++i) add(picture(i == sharp, format));
    }
    // The colon is part of the key. Depending on the capture, the values belong to single frames
    // or to frame numbers shared by a pair, as DarkerFramesAreNoBase shows.
    void setEvs(const std::vector<int32_t>& evs) {
        burst->pParamsHolder->setArray("input_ev_list:", evs.data(), static_cast<int>(evs.size()));
    }
    // The newer library is asked when the configuration says so.
    void configure(bool isNewer, const std::string& entries = "") {
        // Version 3 selects the newer library and 1 the older. More entries are appended directly
        // behind this one, so they have to start with a comma.
        SelectorTest::configure(entry("com.kelmar.vyn.hybridraw.support.version", isNewer ? 3 : 1) + entries);
        phone.library("/odm/lib64/libquillhybridraw.so", COMPANIONS_DIR "/libquillhybridraw.so");
    }
    // Runs the whole choice on the current burst with a fresh selector, so nothing remembered by
    // an earlier selector takes part. The references of the previous call are released first,
    // which lets tests count those of this call even inside a loop. EXPECT_EQ is used because the
    // ASSERT macros need a function returning void.
    int choose(rect_info_t* crop = nullptr) {
        releaseReferences();
        VYNRefFrameSelector selector;
        EXPECT_EQ(selector.doInit(), 0);
        return selector.getReference(burst.get(), references, logic, physic, crop);
    }
    // Built on the burst of this moment, so take a new one after newCapture(). The selector behind
    // it has not gone through doInit().
    Selection selection() { return {selector(), *burst, out, nullptr}; }
    static VYNRefFrameSelector& selector() {
        // One object for the whole run of the test program. Whatever is stored in it outlasts the
        // test, so a test that depends on one of its fields has to set that field itself.
        static VYNRefFrameSelector selector;
        return selector;
    }

    MetaRef fixed;
    int sensors = 0;
    VYNRefFrameSelector::References out{references, logic, physic};
    // A list of zeros for calls that need an exposure value per frame but do not test it.
    const int32_t noEvs[kMaxInputFrames]{};
};

// ---- the choice

TEST_F(HybridRaw, OneSharpFrameInABlurredBurstBecomesTheBase) {
    for (const bool isNewer : {false, true}) {
        configure(isNewer);
        for (const uint32_t format : {kRaw16, kRaw10}) {
            SCOPED_TRACE(testing::Message() << isNewer << " " << format);
            // Begins empty, so that frame 3 below is the only sharp one in the burst.
            newCapture(52, 0);
            set("quick_jpeg_version", 2);
            addRaw(5, 3, format);
            EXPECT_EQ(choose(), 3);
            EXPECT_EQ(burst->metaIndex, 3);
            EXPECT_EQ(burst->param("ref_frame_index"), "3");
            EXPECT_EQ(burst->param("depth_base_frame_index"), "3");
            // Compares with a blurred neighbour, which shows that the choice rests on measured
            // sharpness and not on a fixed place.
            EXPECT_GT(scores()[3], scores()[2]);
            ASSERT_EQ(references.size(), 1u);
            // Here the reference is the very buffer of the burst. Mosaics of fours give a smaller
            // picture instead, see MosaicsOfFoursAreShownBinned.
            EXPECT_EQ(references[0].imageBuffer, burst->vynInputBuff[3].imageBuffer);
        }
    }
    newCapture(52, 0);
    addRaw(5, 3);
    // This selector never had doInit() called, and it gets no lists for references either; the
    // same frame must still be found.
    EXPECT_EQ(VYNRefFrameSelector().getReference(burst.get()), 3) << "before the manager has prepared the library";
}

// Its frames stand before the others' or among them, and the libraries count them alone.
TEST_F(HybridRaw, OnlyTheMasterCamerasFramesCount) {
    for (const bool isNewer : {false, true}) {
        configure(isNewer);
        for (const int first : {0, 1}) {
            newCapture(52, 0);
            // With first = 0 the cameras alternate 0, 1, 0, 1, 0, 1 and frame 2 is sharp; with
            // first = 1 they alternate 1, 0, 1, 0, 1, 0 and frame 3 is sharp. In both bursts the
            // sharp frame belongs to camera 0 and is the second of its frames, so a result that
            // was not translated back from the library's count would be 1.
            for (int i = 0; i < 6; ++i) add(picture(i == 2 + first, kRaw16), (i + first) % 2);
            // Sharp and larger, but from camera 1. It would win if the frames of that camera were
            // compared too.
            add(picture(true, kRaw16, 640, 480), 1);
            EXPECT_EQ(choose(), 2 + first);
            EXPECT_EQ(burst->param("ref_frame_index"), std::to_string(2 + first));
        }
    }
}

TEST_F(HybridRaw, DarkerFramesAreNoBase) {
    for (const bool isNewer : {false, true}) {
        configure(isNewer);
        newCapture(52, 0);
        // The sharpest frame is the one that gets -12 below, so sharpness alone would choose it.
        addRaw(3, 2);
        for (int i = 0; i < 3; ++i) metadataOf(i);
        setEvs({0, 0, -12});
        // Which of the two normally exposed frames wins is left open; they are equally blurred.
        EXPECT_NE(choose(), 2);
        // A pair has one number; what stands alone was taken darker.
        newCapture(61, 0);
        addRaw(5, 4);
        for (int i = 0; i < 5; ++i) {
            metadataOf(i);
            // The numbers become 0, 0, 1, 1, 2. The list of exposure values is read by these
            // numbers, so its third value, -12, falls to frame 4, which stands alone and is the
            // sharp one.
            burst->vynInputBuff[i].frameId = i / 2;
        }
        setEvs({0, 0, -12});
        set("captureStreamNumber", 2);
        EXPECT_NE(choose(), 4);
        if (isNewer) {
            // The list is spread from numbers to frames: 0, 0, -12 becomes 0, 0, 0, 0, -12 and
            // then zeros. Comparing the first 19 characters keeps the test independent of how many
            // zeros follow.
            EXPECT_EQ(burst->param("hr_ev_list").substr(0, 19), "[0, 0, 0, 0, -12, 0");
        }
    }
}

TEST_F(HybridRaw, AnOlderLibraryComparesTheInnerFrames) {
    // Puts the older build in the place of the usual library, under the same file name.
    phone.library("/odm/lib64/libquillclarity.so", COMPANIONS_DIR "/libquillclarity_older.so");
    // Count, sharp frame and expected base. In the last row frame 0 is sharp but gets no score, so
    // of two frames the base is 1.
    for (const auto& [count, sharp, base] : {std::tuple(5, 3, 3), {5, 2, 2}, {2, 0, 1}}) {
        newCapture(52, 0);
        addRaw(count, sharp);
        EXPECT_EQ(choose(), base);
        EXPECT_EQ(scores()[0], 0);
    }
}

TEST_F(HybridRaw, ASingleExposureLeavesNothingToChoose) {
    // Both libraries must agree on this, since the decision comes from the kind of capture.
    for (const bool isNewer : {false, true}) {
        configure(isNewer);
        newCapture(51, 0);
        set("decision_bracket_mode", 33);
        addRaw(3, 2);
        // Frame 2 is sharp, so the 0 shows that sharpness was not what decided. The index is still
        // published as a parameter.
        EXPECT_EQ(choose(), 0);
        EXPECT_EQ(burst->param("ref_frame_index"), "0");
    }
}

TEST_F(HybridRaw, WithoutFramesOrLibrariesThereIsNoNewChoice) {
    // Done before the first choice. configure() is not called in this test, so it does not put the
    // hybrid-raw library in place either.
    std::filesystem::remove(phone.path("/odm/lib64/libquillclarity.so"));
    newCapture(52, 0);
    EXPECT_EQ(choose(), -1);
    addRaw(3, 2);
    // The sharp frame is 2; a library would have named it. The index 1 therefore comes from
    // elsewhere, and no ref_frame_index is published for it.
    EXPECT_EQ(choose(), 1) << "the camera's choice stands";
    EXPECT_FALSE(burst->pParamsHolder->contains("ref_frame_index"));
}

// A library may answer with frames that there are not.
TEST_F(HybridRaw, AnswersAreTakenWithCare) {
    newCapture(52, 0);
    set("need_call_add_frame", false);
    set("capture_mem_size", 10'000'000);
    SelectorTest::configure(entry("com.kelmar.vyn.hybridraw.release.useless.buffer", 1));
    addRaw(4, 2);
    // The member function needs this-> because the new variable of the same name already hides it
    // here.
    Selection selection = this->selection();
    // Locks the four frames before settle() is called below, which is the step that gives frames
    // back.
    for (int i = 0; i < 4; ++i) selection.lock(i, true);
    HrPickOutput found{};
    // The burst has frames 0 to 3, so 9 names none of them.
    found.baseIndex = 9;
    found.uselessCount = 5;
    // Meant to be sorted out one by one: 30 and -1 are no frames, 0 and 1 are the frames named in
    // the call of settle(), and so 3 is the only one that may go.
    const int32_t useless[] = {0, 30, -1, 3, 1};
    std::copy(std::begin(useless), std::end(useless), found.useless);
    std::fill_n(found.sharpness, 4, 5.f);
    // An index outside the burst makes frame 0 the base, while the parameter keeps the number that
    // the library gave.
    EXPECT_EQ(selection.takeChoice(found), 0);
    EXPECT_EQ(burst->param("ref_frame_index"), "9");
    selection.settle(0, 1, found);
    for (const int kept : {0, 1, 2}) EXPECT_NE(burst->vynInputBuff[kept].imageBuffer, nullptr) << kept;
    EXPECT_EQ(burst->vynInputBuff[3].imageBuffer, nullptr);
    // The released frame loses its score as well, so it can't be taken for a usable one later.
    EXPECT_THAT(scores(), ElementsAre(5, 5, 5, 0));
    // The memory counted for the capture shrinks with the released frame.
    EXPECT_LT(burst->param("capture_mem_size", 0), 10'000'000);
}

TEST_F(HybridRaw, FramesThatNobodyNeedsAreReleased) {
    for (const bool isStillRead : {false, true}) {
        // Releasing has to be switched on in the configuration; without this entry the test would
        // not reach it.
        configure(true, ", " + entry("com.kelmar.vyn.hybridraw.release.useless.buffer", 1));
        newCapture(52, 0);
        set("need_call_add_frame", isStillRead);
        addRaw(4, 2);
        EXPECT_EQ(choose(), 2);
        for (const int i : {0, 2}) EXPECT_NE(burst->vynInputBuff[i].imageBuffer, nullptr);
        // Frames 1 and 3 stay while the burst is still going to be read, and go otherwise. The
        // base, 2, and frame 0 stay either way.
        for (const int i : {1, 3}) EXPECT_EQ(burst->vynInputBuff[i].imageBuffer != nullptr, isStillRead);
    }
}

// The camera tells some tuning with the last frame only.
TEST_F(HybridRaw, TheBaseFrameGetsTheTuningOfTheLastOne) {
    constexpr char kGain[] = "com.kelmar.local.gain.to.lsc", kDebug[] = "com.kelmar.localAWB.debug";
    // A gain of 1 in the base frame counts as not told, so both tags are taken from the last
    // frame: 7 and 8. A gain of 2 is the frame's own, and then neither tag is copied, which leaves
    // the debug tag at its default of 0.
    for (const int own : {1, 2}) {
        newCapture(52, 3);
        tag(0, kGain, std::vector<int32_t>{own});
        tag(2, kGain, std::vector<int32_t>{7});
        tag(2, kDebug, std::vector<int32_t>{8});
        selection().lastFrameMetaCopyToBaseFrame(0);
        EXPECT_EQ(VYNMetadata::getValue(burst->logicMetadata[0], tags, kGain, 0), own == 2 ? 2 : 7);
        EXPECT_EQ(VYNMetadata::getValue(burst->logicMetadata[0], tags, kDebug, 0), own == 2 ? 0 : 8);
    }
}

// Of the second camera's frames, which stand behind, only one is kept.
TEST_F(HybridRaw, TheBaseFrameOfAPortraitGetsThatTuningToo) {
    constexpr char kGain[] = "com.kelmar.local.gain.to.lsc";
    // Runs the capture as two kinds of job, since the tuning must reach the base frame in both.
    // The callback passed below does nothing; the plus sign turns the lambda into a plain function
    // pointer, which can be stored as a number.
    for (const bool isStored : {false, true}) {
        configure(true);
        newCapture(52, 0);
        set("capture_job_type", isStored ? 1 : 0);
        set("need_call_add_frame", false);
        set("jni_custom_data_callback_ptr",
            reinterpret_cast<int64_t>(+[](int, const std::vector<callback_data_t>&, void*, const KV&) {}));
        burst->capMode = CAP_MODE_PORTRAIT;
        burst->algoFlag = {ALGO_TYPE_HYBRIDRAW, ALGO_TYPE_BOKEH};
        // Frames 0 to 2 come from the main camera with frame 1 sharp; the next line adds 3 to 5
        // from the second camera.
        addRaw(3, 1);
        for (int i = 0; i < 3; ++i) add(picture(false, kRaw16), 1);
        // Frames 2 and 5, the last of each camera, get 7 and the rest get 1. The base, frame 1,
        // must end up with 7.
        for (int i = 0; i < 6; ++i) tag(i, kGain, std::vector<int32_t>{i % 3 == 2 ? 7 : 1});
        EXPECT_EQ(choose(), 1);
        EXPECT_EQ(VYNMetadata::getValue(burst->logicMetadata[1], tags, kGain, 0), 7) << isStored;
    }
}

TEST_F(HybridRaw, PortraitsMeasureDepthWithTheShortExposure) {
    newCapture(61, 4);
    burst->capMode = CAP_MODE_PORTRAIT;
    Selection selection = this->selection();
    // These fields are filled by hand because depthFrameOf() is called here without the steps that
    // come before it.
    selection.isHR2Dol = true;
    selection.masterNum = 4;
    selection.slots = {0, 1, 2, 3};
    // The pairs are 0 with 1 and 2 with 3, the odd one being the short exposure. Base 2 gives its
    // partner 3, base 3 is already short, and without a base the short frame of the first pair, 1,
    // is used.
    for (const auto& [base, depth] : {std::pair(2, 3), std::pair(3, 3), std::pair(-1, 1)})
        EXPECT_EQ(selection.depthFrameOf(base), depth);
}

// ---- the quick picture

TEST_F(HybridRaw, MosaicsOfFoursAreShownBinned) {
    for (const int featureType : {56, 60, 64, 72, 78}) {
        SCOPED_TRACE(featureType);
        newCapture(featureType, 0);
        set("quick_jpeg_version", 2);
        addRaw(3, 1);
        EXPECT_EQ(choose(), 1);
        ASSERT_EQ(references.size(), 1u);
        VynBufferDesc desc;
        camVynBufferDesc(references[0].imageBuffer, &desc);
        // The frames have 320 by 240 pixels; four of one colour become one pixel, which halves
        // both sides.
        EXPECT_EQ(std::pair(desc.width, desc.height), std::pair(160u, 120u));
        EXPECT_EQ(burst->param("raw_remosaic_done"), "1");
        // Who wants no quick picture gets a capture whose frames are what they were.
        VYNRefFrameSelector().getReference(burst.get());
        // The same burst is used again, so the mark from the first call would still be there if
        // the second did not remove it.
        EXPECT_FALSE(burst->pParamsHolder->contains("raw_remosaic_done"));
    }
}

// The sensor has 640 pixels in a row, the image 320.
TEST_F(HybridRaw, TheCropIsToldInThePixelsOfTheSensor) {
    // In the first row 11, 20, 101, 50 is doubled to 22, 40, 202, 100, and the left edge goes down
    // from 22 to 20. Feature type 60 keeps the rectangle as the library gave it.
    const struct {
        int featureType, base;
        std::tuple<int, int, int, int> crop;
    } cases[] = {{52, 1, {20, 40, 202, 100}},  // begins at a multiple of 4
                 {56, 1, {20, 40, 202, 100}}, {72, 1, {20, 40, 202, 100}},
                 {60, 1, {11, 20, 101, 50}},  {52, 2, {0, 0, 0, 0}},  // nothing to crop
                 {52, 3, {0, 0, 640, 480}}};
    for (const auto& one : cases) {
        newCapture(one.featureType, 0);
        addRaw(4, 1);
        Selection selection = this->selection();
        selection.selector.sensorActiveArrayWidth = 640;
        // Rectangles are stored by place in slots and not by frame: frame 1 has the first one and
        // frame 2 the empty one. Frame 3 is not in slots and gets the whole sensor, 640 by 480.
        selection.slots = {1, 2};
        selection.rects = {{11, 20, 101, 50}, {}};
        const RECT crop = selection.quickCropOf(one.base);
        EXPECT_EQ(std::tuple(crop.left, crop.top, crop.width, crop.height), one.crop) << one.featureType;
    }
}

TEST_F(HybridRaw, TheQuickPictureShowsWhatTheUserSaw) {
    // The last of the four numbers written from index 99 lands at 102, so 103 words is the least
    // that holds them.
    std::array<int32_t, 103> words{};  // of the main camera, whose sensor has twice the image's size
    words[46] = 640;
    words[47] = 480;
    const int32_t middle[] = {160, 120, 320, 240};
    std::copy(std::begin(middle), std::end(middle), &words[99]);
    const RECT regions[4] = {{}, {160, 120, 320, 240}, {}, {0, 0, 640, 480}};  // of a phone with one camera
    // Either library, with either of the two records that can tell the visible part. The answer
    // has to be the same in all four combinations.
    for (const auto& [isNewer, isOnlyCamera] :
         {std::pair(false, false), std::pair(false, true), std::pair(true, false), std::pair(true, true)}) {
        configure(isNewer);
        newCapture(52, 0);
        set("quick_jpeg_version", 2);
        burst->staticMetadata = fixed.get();
        addRaw(3, 1);
        for (int i = 0; i < 3; ++i) {
            if (isOnlyCamera)
                tagRecord(i, "com.qti.cropregions.crop_regions", regions);
            else
                tagRecord(i, "com.kelmar.InputMetadataOpticalZoomVYN", words);
        }
        rect_info_t crop;
        EXPECT_EQ(choose(&crop), 1);
        // The records give position and size, the result gives edges: 160 + 320 = 480 and 120 +
        // 240 = 360. The numbers stay in the sensor's pixels, although the image is half as large.
        EXPECT_EQ(std::tuple(crop.left, crop.top, crop.right, crop.bottom), std::tuple(160, 120, 480, 360))
            << isNewer << isOnlyCamera;
    }
}

// The library tells how much of each edge not all frames show.
TEST_F(HybridRaw, ThePictureEndsWhereTheFramesOverlap) {
    // Of 4000 by 3000, the second row loses 80 lines at the top and at the bottom. The 2840 that
    // remain allow 3786 columns at 4 to 3, from 108 to 3894. In the third row the visible part
    // already lies inside the overlap, so it is merely rewritten as edges: 1000 + 2000 = 3000 and
    // 748 + 1500 = 2248.
    const struct {
        VYNCapMode mode;
        std::vector<uint32_t> offset;
        RECT shown;
        std::string crop;
    } cases[] = {{CAP_MODE_PORTRAIT, {10, 5, 12, 5}, {0, 0, 4000, 3000}, "[0, 0, 4000, 3000]"},  // as good as nothing
                 {CAP_MODE_FRONT_COMMON, {100, 80, 60, 40}, {0, 0, 4000, 3000}, "[108, 80, 3894, 2920]"},
                 {CAP_MODE_COMMON, {40, 30, 40, 30}, {1000, 748, 2000, 1500}, "[1000, 748, 3000, 2248]"},
                 {CAP_MODE_COMMON, {5000, 0, 5000, 0}, {0, 0, 4000, 3000}, ""}};  // nothing is left
    for (const auto& one : cases) {
        SCOPED_TRACE(one.crop);
        newCapture(52, 0);
        burst->capMode = one.mode;
        set("is_get_crop_from_hr_ref_lib", 1);
        HrPickOutput found{};
        std::copy(one.offset.begin(), one.offset.end(), found.cropOffset);
        RECT shown = one.shown;
        selection().takeCrop(found, shown, {4000, 3000}, {4000, 3000});
        EXPECT_EQ(burst->param("ref_frame_crop_info"), one.crop);
        // An empty crop in the last row does not count as a failed alignment.
        EXPECT_EQ(burst->param("is_ref_frame_align_failed"), "0");
    }
}

// The expected value is the frame that goes along as the darker one, or -1 for none. Frames 1 and
// 3 have -6 in these cases, so a base of 1 or 3 is dark itself and needs no other. For feature
// type 60 the last frame, 4, is taken. Of the front camera's frames the first dark one, 1, serves
// unless the face ratio is low; with 0.2 it is 3.
TEST_F(HybridRaw, ScenesOfMuchContrastGetADarkerFrame) {
    SelectorTest::configure(R"("com.kelmar.vyn.quick.bitmap.chdr.support": {"type": "int", "value": [1]})");
    const KV burstOnly{{"burst_capture_type", "2"}},
        withFlicker{{"burst_capture_type", "2"}, {"burst_capture_is_flicker", "1"}};
    const struct {
        int featureType, base, bracketMode;
        VYNCapMode mode;
        float faceRatio;
        KV params;
        int darker;
    } cases[] = {{61, 2, 0, CAP_MODE_COMMON, 0, {}, 3},  // the other one of the pair
                 {61, 3, 0, CAP_MODE_COMMON, 0, {}, -1},         {61, 2, 0, CAP_MODE_COMMON, 0, burstOnly, -1},
                 {61, 2, 0, CAP_MODE_COMMON, 0, withFlicker, 3}, {60, 0, 0, CAP_MODE_COMMON, 0, {}, 4},
                 {52, 0, 0, CAP_MODE_COMMON, 0, {}, -1},         {52, 0, 28, CAP_MODE_COMMON, 0, {}, 1},
                 {52, 1, 28, CAP_MODE_COMMON, 0, {}, -1},        {52, 0, 0, CAP_MODE_FRONT_COMMON, 0, {}, 1},
                 {52, 0, 0, CAP_MODE_FRONT_COMMON, 0.2f, {}, 3}};  // a face against the light
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.featureType << " " << one.base << " " << one.bracketMode);
        newCapture(one.featureType, 5);
        burst->capMode = one.mode;
        set("decision_bracket_mode", one.bracketMode);
        for (const auto& [key, value] : one.params) set(key.c_str(), value);
        for (int i = 0; i < 5; ++i) {
            // Gives each frame a number of its own, so that the frames are not joined into pairs
            // by number.
            burst->vynInputBuff[i].frameId = i;
            tag(i, "com.qti.stats_control.hdr_detected", std::vector<int32_t>{1});
            tag(i, "com.kelmar.aec.faceLumaRatio", std::vector<float>{one.faceRatio});
            tag(i, "com.kelmar.rawhdr.isp.luxindex", std::vector<float>{100});
        }
        Selection selection = this->selection();
        selection.slots = {0, 1, 2, 3, 4};
        // Written after the selection is made and straight into its own list, since no parameter
        // with exposure values is set here.
        selection.evs[1] = selection.evs[3] = -6;
        EXPECT_EQ(selection.hybridRawNeedChdrDecision(one.base), one.darker);
    }
}

TEST_F(HybridRaw, TheDarkerFrameGoesWithTheBase) {
    // The entry starts with a comma because configure() puts it behind the version.
    configure(true, R"(, "com.kelmar.vyn.quick.bitmap.chdr.support": {"type": "int", "value": [1]})");
    newCapture(60, 0);
    set("quick_jpeg_version", 2);
    addRaw(4, 1);
    EXPECT_EQ(choose(), 1);
    ASSERT_EQ(references.size(), 2u);
    // For feature type 60 the last of the four frames is the darker one. Timestamps are compared
    // because this picture is a scaled copy, not the buffer of the burst.
    EXPECT_EQ(references[1].timestamp, burst->vynInputBuff[3].timestamp);
    const auto sizeOf = [this](size_t reference) {
        VynBufferDesc desc;
        camVynBufferDesc(references.at(reference).imageBuffer, &desc);
        return std::pair(desc.width, desc.height);
    };
    EXPECT_EQ(sizeOf(1), std::pair(256u, 128u)) << "as the chip wants it";
    EXPECT_EQ(burst->param("quick_jpeg_need_chdr"), "1");

    newCapture(56, 0);
    set("quick_jpeg_version", 2);
    set("decision_bracket_mode", 28);
    burst->staticMetadata = fixed.get();
    // Frame 2 gets -12, which makes it the darker companion of base 1 when the bracket mode is 28.
    setEvs({0, 0, -12});
    addRaw(3, 1);
    for (int i = 0; i < 3; ++i) metadataOf(i);
    EXPECT_EQ(choose(), 1);
    ASSERT_EQ(references.size(), 2u);
    EXPECT_EQ(sizeOf(1), sizeOf(0)) << "binned as the base is";
}

// ---- what the libraries are told

TEST_F(HybridRaw, MosaicsHaveTheLibrarysNumbers) {
    // Marks a setting that is left out of the sensor's file, which differs from a setting of 0.
    constexpr int kNone = -1;
    const struct {
        int featureType, pattern, kind, filter;
        int rawType, place, bitDepth, sensorMode, flag;
    } cases[] = {{51, kNone, kNone, kNone, 14, 3, 10, 1, 0},  // nothing configured
                 {51, 0, 1, kNone, 11, 0, 10, 1, 0},
                 {51, 6, 0, kNone, 27, 0, 12, 1, 0},
                 {51, 4, 0, 3, 30, 3, 12, 1, 0},  // the platform's colour filter wins
                 {51, 1, 0, 3, 14, 3, 10, 1, 0},  // unless it says the same
                 {51, 9, 0, kNone, 14, 3, 10, 1, 0},
                 {60, 2, 1, kNone, 33, 2, 10, 3, 0},  // fours of a colour
                 {56, 7, 1, kNone, 38, 3, 12, 3, 1},
                 {64, 5, 1, 1, 37, 2, 12, 3, 1},
                 {52, 3, 1, kNone, 12, 1, 10, 2, 1}};
    // The rows feed the same sensor settings to both libraries. Pattern 9 gives the same numbers
    // as no pattern at all, 14, 3 and 10, so a value without a translation falls back to the
    // default.
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.featureType << " " << one.pattern << " " << one.filter);
        newCapture(one.featureType);
        std::string entries = entry("USE_ANDROID_SENSOR_COLOR_FILTER", one.filter != kNone);
        if (one.pattern != kNone) entries += ", " + entry("NIGHT_SCENE_SENSOR_BAYER_PATTERN", one.pattern);
        if (one.kind != kNone) entries += ", " + entry("SENSOR_BAYER_PATTERN_TYPE", one.kind);
        configureSensor(entries);
        // For kNone the cast gives 255. It does no harm to the case, because
        // USE_ANDROID_SENSOR_COLOR_FILTER is 0 in those rows.
        const auto filter = static_cast<uint8_t>(one.filter);
        VYNMetadata::setMetadata(fixed.get(), ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, &filter, 1);

        // make_unique() sets the records to zero first, so a field that is not filled in shows up
        // as 0.
        const auto older = std::make_unique<HybridRawMetadata>();
        const auto newer = std::make_unique<HybridRawMetadataV3>();
        int64_t touched = 0;
        Selection selection = this->selection();
        ASSERT_EQ(selection.prepareHrPickFrameInputParams(0, *older, noEvs), 0);
        ASSERT_EQ(selection.prepareHrPickFrameInputParamsV3(0, *newer, noEvs, touched), 0);
        for (const HybridRawFrame* frame : {&older->frame, &newer->frame})
            EXPECT_EQ(std::tuple(frame->rawType, frame->patternType, frame->sensorMode, frame->sensorModeFlag),
                      std::tuple(one.rawType, one.place, one.sensorMode, one.flag));
        // The depth is compared in the newer record alone.
        EXPECT_EQ(newer->frame.bitDepth, one.bitDepth);
    }
    EXPECT_EQ(Selection::hybridrawGetImageBitDepth(20), 16);
}

TEST_F(HybridRaw, ZoomCountsFromTheSensorsOwnRatio) {
    // The zoom ratio is 6 and the sensor has the base ratios 3 and 6, so the result is 6 / 3 = 2
    // or 6 / 6 = 1. Sensor mode 5 and feature type 56 pick the second ratio. From a list of modes
    // the entry of the master pipeline counts: in [5, 0, 0] pipeline 0 has the 5, which here still
    // gives 2, and pipeline 1 gives 1.
    const struct {
        int featureType;
        KV params;
        float zoom;
    } cases[] = {{52, {}, 2},
                 {52, {{"previewdecision_sensor_mode", "5"}}, 1},
                 {52, {{"capture_master_pipeline", "1"}, {"previewdecision_sensor_mode_list", "[5, 0, 0]"}}, 1},
                 {52, {{"capture_master_pipeline", "0"}, {"previewdecision_sensor_mode_list", "[5, 0, 0]"}}, 2},
                 {56, {}, 1},
                 {60, {}, 2}};
    for (const auto& one : cases) {
        newCapture(one.featureType);
        set("zoom_ratio", 6);
        for (const auto& [key, value] : one.params) set(key.c_str(), value);
        configureSensor(entry("SENSOR_BAYER_PATTERN_TYPE", 1) + ", " + entry("NIGHT_SCENE_SENSOR_BAYER_PATTERN", 7) +
                        R"(, "HYBRID_RAW_BASE_RATIO": {"type": "float", "value": [3, 6]})");
        // Starts at 10 so that the expected 12, which belongs to pattern 7, proves that the value
        // was written.
        int bitDepth = 10;
        float zoom = 1;
        selection().prepareHrInputParams(bitDepth, zoom);
        EXPECT_FLOAT_EQ(zoom, one.zoom) << one.featureType;
        EXPECT_EQ(bitDepth, 12);
    }
}

TEST_F(HybridRaw, InputModesFollowFromTheBracket) {
    const KV burstWithFlicker{{"burst_capture_type", "2"}, {"burst_capture_is_flicker", "1"}};
    const KV motion{{"motion_capture_enable", "1"}}, onlyShort{{"ais_state", "7"}};
    // Expected numbers for the older and the newer library. They differ in two rows: bracket mode
    // 7 gives 2 and 0, and motion capture with feature type 61 gives 10 and 9. Parameters can
    // change the outcome for the same bracket mode, as feature type 77 shows with 16 and 17.
    const struct {
        int featureType, bracketMode;
        KV params;
        int older, newer;
    } cases[] = {{52, 7, {}, 2, 0},
                 {52, 26, {}, 3, 3},
                 {52, 28, {}, 0, 0},
                 {52, 31, {}, 1, 1},
                 {52, 33, {}, 2, 2},
                 {52, 34, {}, 15, 15},
                 {52, 36, {}, 9, 9},
                 {52, 37, {}, 2, 2},
                 {63, 0, burstWithFlicker, 9, 9},
                 {52, 0, burstWithFlicker, 10, 10},
                 {61, 0, motion, 10, 9},
                 {61, 25, {}, 11, 11},
                 {78, 37, onlyShort, 11, 11},
                 {77, 0, {}, 16, 16},
                 {77, 0, onlyShort, 17, 17}};
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.featureType << " " << one.bracketMode);
        newCapture(one.featureType, 0);
        for (const auto& [key, value] : one.params) set(key.c_str(), value);
        EXPECT_EQ(selection().hybridRawGetBracketMode(one.bracketMode), one.older);
        EXPECT_EQ(selection().hybridRawGetBracketModeV3(one.bracketMode), one.newer);
    }
    // The professional variants are static and take what they need as arguments, so no burst is
    // prepared. Bracket mode 33 with feature type 60 is 2 for the older library and 14 for the
    // newer.
    const struct {
        int featureType, bracketMode, older, newer;
    } professional[] = {{61, 0, 10, 10}, {61, 13, 10, 15}, {52, 33, 14, 14}, {60, 33, 2, 14}, {52, 38, 2, 0}};
    for (const auto& [featureType, bracketMode, older, newer] : professional) {
        EXPECT_EQ(Selection::hybridRawGetBracketModeProf(featureType, bracketMode), older) << bracketMode;
        EXPECT_EQ(Selection::hybridRawGetBracketModeProfV3(featureType, bracketMode), newer) << bracketMode;
    }
}

TEST_F(HybridRaw, CaptureModesHaveTheLibrarysNumbers) {
    // The order of precedence shows in the first rows: under water and full binning both win over
    // a live photo, which is set along with them. A live photo alone is the one row where the
    // libraries differ, 7 and 1.
    const struct {
        int featureType;
        VYNCapMode mode;
        KV params;
        int older, newer;
    } cases[] = {{52, CAP_MODE_COMMON, {{"under_water_status", "true"}, {"livephoto_enable", "1"}}, 12, 12},
                 {77, CAP_MODE_COMMON, {{"full_bining_qbc_open", "true"}, {"livephoto_enable", "1"}}, 8, 8},
                 {52, CAP_MODE_COMMON, {{"livephoto_enable", "1"}}, 7, 1},
                 {60, CAP_MODE_COMMON, {{"raw_value", "jpg_max"}}, 4, 4},
                 {52, CAP_MODE_COMMON, {{"raw_value", "hq_raw"}}, 5, 5},
                 {72, CAP_MODE_COMMON, {}, 6, 6},
                 {52, CAP_MODE_PORTRAIT, {}, 9, 9},
                 {52, CAP_MODE_MASTER, {}, 2, 2},
                 {60, CAP_MODE_AI_HIGH_PIXEL, {}, 10, 10},
                 {60, CAP_MODE_STRATA_PARALLEL, {}, 11, 11},
                 {52, CAP_MODE_STRATA, {}, 3, 3},
                 {52, CAP_MODE_PANORAMA, {}, 0, 0}};
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.featureType << " " << one.mode);
        newCapture(one.featureType, 0);
        burst->capMode = one.mode;
        for (const auto& [key, value] : one.params) set(key.c_str(), value);
        EXPECT_EQ(selection().hybridrawGetCaptureMode(), one.older);
        EXPECT_EQ(selection().hybridrawGetCaptureModeV3(), one.newer);
    }
}

// The older library goes by the place in the burst, the newer one by the frame's number.
TEST_F(HybridRaw, OfAPairEachFrameTellsItsOwnExposure) {
    const DolExposureInfo exposures{2, 0, 1, 1, 0, 1, 20'000'000, 0, 10'000'000};  // the first gets four times as much
    // Exposure values count six to a doubling. In the first row the short frame got a quarter of
    // the light, so it is told as -12 and its gain of 4 becomes 4 / 4 = 1; the long frame's 2
    // becomes 0.5. Times are given in nanoseconds and told in milliseconds: 20'000'000 becomes 20.
    // A time of 0 means that none is told.
    const struct {
        int slot, ev, sensorMode;
        KV params;
        float drcGain;
        float shutter;
        int toldEv;
        float toldGain;
    } cases[] = {{1, 0, 0, {}, 4, 10, -12, 1},
                 {0, 0, 0, {}, 2, 20, 0, 0.5f},
                 {0, 6, 0, {}, 2, 0, 6, 2},
                 {0, -6, 0, {}, 2, 20, 0, 1},
                 {0, -6, 0, {{"ais_state", "7"}}, 2, 10, -6, 1},
                 {1, -6, 0, {}, 2, 10, -6, 1},
                 {1, 0, kFullSizeMosaic, {}, 4, 0, 0, 4},
                 {0, 0, 0, {{"burst_capture_type", "2"}}, 4, 0, 0, 4}};  // of no known kind
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.slot << " " << one.ev << " " << one.sensorMode);
        newCapture(61, 2);
        for (const auto& [key, value] : one.params) set(key.c_str(), value);
        burst->vynInputBuff[one.slot].sensorMode = one.sensorMode;
        tagRecord(one.slot, "com.kelmar.DolExposureInfo", exposures);
        tag(one.slot, "com.qti.stats_control.drc_gain", std::vector<float>{one.drcGain});
        int32_t evs[kMaxInputFrames]{};
        // One slot gets a value and the others stay 0, so reading the wrong slot would show.
        evs[one.slot] = one.ev;

        const auto older = std::make_unique<HybridRawMetadata>();
        const auto newer = std::make_unique<HybridRawMetadataV3>();
        int64_t touched = 0;
        Selection selection = this->selection();
        // Set by hand, because the frames are described here without the step that recognises
        // pairs.
        selection.isHR2Dol = true;
        selection.prepareHrPickFrameInputParams(one.slot, *older, evs);
        selection.prepareHrPickFrameInputParamsV3(one.slot, *newer, evs, touched);
        for (const HybridRawFrame* frame : {&older->frame, &newer->frame}) {
            EXPECT_FLOAT_EQ(frame->shutterMs, one.shutter);
            EXPECT_FLOAT_EQ(frame->drcGain, one.toldGain);
            EXPECT_EQ(frame->ev, one.toldEv);
        }
        // The told value is also kept in the selection, in the same list that the test of dark
        // companions fills by hand.
        EXPECT_EQ(selection.evs[one.slot], one.toldEv);
    }
}

TEST_F(HybridRaw, FacesAndObjectsAreTold) {
    PlatformFaceROIInfo scaled{};
    // There is room for 5 faces in the library's record, so the last two are dropped.
    scaled.faceCount = 7;
    scaled.resultROI[4].faceRect = {8, 4, 10, 6};
    // The 64 pixels of the frame are twice these 32, so the face is doubled: 8 and 4 become 16 and
    // 8, and the far edges are (8 + 10) * 2 = 36 and (4 + 6) * 2 = 20.
    scaled.fdDimensionW = scaled.fdDimensionH = 32;  // half the frame's size
    tagRecord(0, "com.kelmar.PlatformFaceROIInfoVYN", scaled);
    const auto older = std::make_unique<HybridRawMetadata>();
    selection().prepareHrPickFrameInputParams(0, *older, noEvs);
    const auto text = [](const RectBase& rect) { return std::vector{rect.left, rect.top, rect.right, rect.bottom}; };
    EXPECT_EQ(older->frame.faceCount, 5);
    EXPECT_THAT(text(older->frame.faces[4]), ElementsAre(16, 8, 36, 20));

    const auto newer = std::make_unique<HybridRawMetadataV3>();
    selection().hybridrawGetFaceInfo(*newer, 0);
    EXPECT_THAT(text(newer->frame.faces[4]), ElementsAre(16, 8, 36, 20));

    HalInputMultiObjects found{};
    found.count = 2'000'000;  // more than there is room for
    found.faceOrientation = 90;
    // Faces are sorted out of the objects by this type. Entry 3 becomes the first face, and the
    // object at 4 moves up to place 3.
    found.types[3] = HalInputMultiObjects::kFaceType;
    found.objects[3].face = {1, 2, 3, 4};
    found.objects[4] = {{5, 6, 7}, {10, 20, 30, 40}, 0, {}, {}};
    found.types[4] = 8;
    tagRecord(0, "com.kelmar.vyn.capture.HalInputMultiObjects", found);
    // The frame still has the earlier record with its faces, but the count is now 1, so this
    // record takes precedence. The count of 2'000'000 is cut to the room there is, and the face is
    // not among the 9 objects left.
    selection().hybridrawGetFaceInfo(*newer, 0);
    EXPECT_EQ(std::tuple(newer->frame.faceCount, newer->frame.faceOrientation, newer->objects.count),
              std::tuple(1, 90, 9));
    // The face comes as position and size, so the edges are 1 + 3 = 4 and 2 + 4 = 6. The object's
    // rectangle below is passed on unchanged.
    EXPECT_THAT(text(newer->frame.faces[0]), ElementsAre(1, 2, 4, 6));
    const HrObjects::Object& object = newer->objects.objects[3];
    EXPECT_EQ(std::tuple(object.a, object.type, object.b, object.c), std::tuple(6u, 8u, 7u, 5u));
    EXPECT_THAT(text(object.rect), ElementsAre(10, 20, 30, 40));
}

// A record in the metadata may be cut, or name more samples than it has.
TEST_F(HybridRaw, MovementsOfTheCameraAreToldAsFarAsTheyAreKnown) {
    HrGyro gyro{};
    // More than the tag below ever contains; the count that is told must follow from the bytes
    // that are there.
    gyro.count = 500;
    gyro.startOfExposure = 77;
    // Timestamps start at 1, so sample n has timestamp n and a sample that was not copied would
    // show as 0.
    for (int i = 0; i < 30; ++i) gyro.samples[i].timestamp = i + 1;
    const auto* bytes = reinterpret_cast<const uint8_t*>(&gyro);
    for (const int samples : {30, 2}) {
        newCapture(52);
        // 16 bytes stand before the samples and each sample takes 24, so two samples make a record
        // of 64 bytes.
        tag(0, "com.kelmar.camera.gyro.base.startOfExposure", std::vector<uint8_t>(bytes, bytes + 16 + 24 * samples));
        tag(0, "com.kelmar.camera.touchDown.timestamp", std::vector<int64_t>{1234});
        const auto record = std::make_unique<HybridRawMetadataV3>();
        int64_t touched = 0;
        selection().prepareHrPickFrameInputParamsV3(0, *record, noEvs, touched);
        EXPECT_EQ(touched, 1234);
        EXPECT_EQ(record->gyro.count, samples);
        EXPECT_EQ(record->gyro.startOfExposure, 77);
        EXPECT_EQ(record->gyro.samples[samples - 1].timestamp, samples);
    }
}

TEST_F(HybridRaw, FramesWithoutMetadataAreNotDescribed) {
    const auto record = std::make_unique<HybridRawMetadata>();
    // The burst made by the fixture has one frame, so slot 1 does not exist. Like the negative
    // slot it must be refused before anything is read.
    EXPECT_EQ(selection().prepareHrPickFrameInputParams(1, *record, noEvs), -1);
    EXPECT_EQ(selection().prepareHrPickFrameInputParams(-1, *record, noEvs), -1);
    // Frame 0 was a valid slot until now; without the static metadata it can't be described
    // either.
    burst->staticMetadata = nullptr;
    EXPECT_EQ(selection().prepareHrPickFrameInputParams(0, *record, noEvs), -1);
}

}  // namespace
