// Turbo-fusion bursts: a library chooses the base frame, and gets to know how each frame was taken.

#include "reference/SelectorTest.h"
#include "reference/select/TurboSelection.h"

#include <gmock/gmock.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNFormatConverter.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace {

using testing::ElementsAre;
using Selection = VYNRefFrameSelector::TurboSelection;

constexpr uint32_t kRaw16 = 32, kRaw10 = 37;
constexpr int kFullSizeMosaic = 6;

// Some tests run the whole choice through choose(); others take a Selection and call one of its
// steps, filling in by hand what earlier steps would have left there. Both hand their pictures to
// the lists of the base class.
class TurboFusion : public SelectorTest {
protected:
    TurboFusion() {
        phone.library("/odm/lib64/libarcsoft_turbo_hdr_grf.so", COMPANIONS_DIR "/libarcsoft_turbo_hdr_grf.so");
        newCapture();
    }
    // With need_call_add_frame off, nobody reads the frames after the choice, which is what allows
    // the selector to release them.
    void newCapture(int featureType = 9) {
        newBurst();
        set("capture_feature_type", featureType);
        set("quick_jpeg_version", 2);
        set("need_call_add_frame", false);
    }
    void addRaw(int count, int sharp, uint32_t format = kRaw16) {
        for (int i = 0; i < count; ++i) add(picture(i == sharp, format));
    }
    void setEvs(const std::vector<int32_t>& evs) {
        // The colon belongs to the key.
        burst->pParamsHolder->setArray("input_ev_list:", evs.data(), static_cast<int>(evs.size()));
    }
    template <class T>
    std::vector<T> list(const char* key, int count) const {
        std::vector<T> values(count);
        // getArray() tells how many values there were, and the list is cut to that. Its size is
        // therefore a result too, which LongBurstsFit relies on.
        values.resize(burst->pParamsHolder->getArray(key, values.data(), count));
        return values;
    }
    void configureSensor(const std::string& entries) {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config_test", "{\"version\": 1, " + entries + "}");
        // The name of the file ends with the sensor's name, and the frames have to carry that name
        // for it to be found. Add the frames first: later ones get no tag.
        for (int i = 0; i < burst->frameNum; ++i) tag(i, "com.kelmar.SensorName", "test");
    }
    // Made for the burst of the moment. After newCapture() a new one is needed.
    Selection selection() { return {selector(), *burst, out, nullptr}; }
    static VYNRefFrameSelector& selector() {
        // One selector serves all tests that use this function, so whatever a test changes in its
        // library has to be put back.
        static VYNRefFrameSelector selector;
        return selector;
    }

    VYNRefFrameSelector::References out{references, logic, physic};
};

// ---- the choice

TEST_F(TurboFusion, OneSharpFrameInABlurredBurstBecomesTheBase) {
    for (const uint32_t format : {kRaw16, kRaw10}) {
        newCapture();
        addRaw(5, 3, format);
        EXPECT_EQ(choose(), 3);
        EXPECT_EQ(burst->param("ref_frame_index"), "3");
        // The time of frame 3, which goes with the index above.
        EXPECT_EQ(burst->param("ref_frame_timestamp"), "400");
        ASSERT_EQ(references.size(), 1u);
        // The burst's own buffer, not a copy as in super resolution.
        EXPECT_EQ(references[0].imageBuffer, burst->vynInputBuff[3].imageBuffer);
        EXPECT_NE(burst->param<int64_t>("thdr_grf_info", 0), 0);
    }
}

TEST_F(TurboFusion, OlderLibrariesChooseToo) {
    // The newer library is looked for at this path. With the file gone, the older one gets its
    // turn.
    std::filesystem::remove(phone.path("/odm/lib64/libarcsoft_turbo_hdr_grf.so"));
    phone.library("/odm/lib64/libarcsoft_turbo_fusion_raw_grf.so",
                  COMPANIONS_DIR "/libarcsoft_turbo_fusion_raw_grf.so");
    addRaw(4, 2);
    EXPECT_EQ(choose(), 2);
    // The older library has no such information to hand on, so the key must be missing rather than
    // 0.
    EXPECT_FALSE(burst->pParamsHolder->contains("thdr_grf_info"));
}

TEST_F(TurboFusion, WithoutALibraryTheCamerasChoiceStands) {
    std::filesystem::remove(phone.path("/odm/lib64/libarcsoft_turbo_hdr_grf.so"));
    addRaw(4, 2);
    EXPECT_EQ(choose(), burst->metaIndex);
    // Without a library no index is noted down. When the library is there but its engine fails,
    // the camera's choice is noted, as the next test shows.
    EXPECT_FALSE(burst->pParamsHolder->contains("ref_frame_index"));
}

// It begins anew with each burst until its engine is there.
TEST_F(TurboFusion, WithoutTheLibrarysEngineTheCamerasChoiceStands) {
    // The library belongs to the selector, not to this short-lived selection, so a function
    // exchanged here is the one getReference() calls below.
    TurboFusionLibrary& library = selection().library;
    const auto init = library.pInit;
    const auto failed = [](void**, int, int, int) { return -1; };
    // Reports success but leaves no engine. The result alone must not be believed.
    const auto empty = [](void** engine, int, int, int) {
        *engine = nullptr;
        return 0;
    };
    // The plus makes plain function pointers of the lambdas, so that they fit in one list with
    // init. The real one comes last: it proves that two failures don't spoil a later burst, and
    // leaves the library whole for other tests.
    for (const auto start : {+failed, +empty, init}) {
        newCapture();
        addRaw(4, 2);
        releaseReferences();
        library.pInit = start;
        const int base = start == init ? 2 : burst->metaIndex;
        EXPECT_EQ(selector().getReference(burst.get(), references, logic, physic, nullptr), base);
        EXPECT_EQ(burst->param("ref_frame_index", -1), base);
        // One gain for each of the four frames, even if no engine ever looked at them.
        EXPECT_EQ(list<float>("thdr_adrc_gain", 4).size(), 4u) << "the merge wants to know";
        EXPECT_EQ(references.size(), 1u) << "the quick picture";
    }
}

// Its frames stand before the others' or among them.
TEST_F(TurboFusion, OnlyTheMasterCamerasFramesCount) {
    // With 0 the master camera has frames 0, 2 and 4, with 1 it has 1, 3 and 5. The sharp one, 2
    // or 3, is its second frame both times, so the library's answer 1 has to be turned into the
    // place in the whole burst.
    for (const int first : {0, 1}) {
        newCapture();
        for (int i = 0; i < 6; ++i) add(picture(i == 2 + first, kRaw16), (i + first) % 2);
        // A sharp frame of the other camera, and of another size, which must not reach the
        // library.
        add(picture(true, kRaw16, 640, 480), 1);
        EXPECT_EQ(choose(), 2 + first);
        // There are three master frames, numbered 0 to 2, so 3 is the first number without a
        // place. A wild answer from the library must end as -1 and not as an index.
        for (const int none : {-1, INT32_MIN, 3}) EXPECT_EQ(Selection::slotOf(*burst, none), -1);
    }
}

TEST_F(TurboFusion, LongBurstsFit) {
    std::vector<int32_t> evs(20);
    setEvs(evs);
    // The base lies behind the twentieth frame, where no exposure value or gain is kept any more.
    // It has to be found all the same.
    for (int i = 0; i < kMaxInputFrames; ++i) add(picture(i == 22, kRaw16, 64, 64));
    EXPECT_EQ(choose(), 22);
    // Room for 24 is offered, and 20 values come.
    EXPECT_EQ(list<float>("thdr_adrc_gain", 24).size(), 20u);
}

TEST_F(TurboFusion, FramesThatNobodyNeedsAreReleased) {
    configure(R"("com.kelmar.turbohdr.release.useless.buffer": {"type": "int", "value": [1]})");
    set("capture_mem_size", 10'000'000);
    addRaw(4, 2);
    const AHardwareBuffer* const base = burst->vynInputBuff[2].imageBuffer;
    EXPECT_EQ(choose(), 2);
    // The places stay and just lose their buffers, so indices told earlier keep their meaning.
    // Whoever walks over the burst afterwards has to expect null.
    EXPECT_EQ(burst->frameNum, 4);
    for (const int i : {1, 3}) EXPECT_EQ(burst->vynInputBuff[i].imageBuffer, nullptr);
    EXPECT_NE(burst->vynInputBuff[0].imageBuffer, nullptr) << "the picture when the merge fails";
    EXPECT_EQ(burst->vynInputBuff[2].imageBuffer, base);
    // Two frames of 320 x 240 samples with two bytes each are 307200 bytes, so at most 9692800 may
    // be left. The + 1 makes "less than" into "at most".
    EXPECT_LT(burst->param("capture_mem_size", 0), 10'000'000 - 2 * 320 * 240 * 2 + 1);

    // The same burst, but with need_call_add_frame on: now the frames must survive the choice.
    newCapture();
    set("need_call_add_frame", true);
    addRaw(4, 2);
    choose();
    EXPECT_NE(burst->vynInputBuff[0].imageBuffer, nullptr) << "the algorithms still read it";
}

// ---- the quick picture

TEST_F(TurboFusion, FullSizeMosaicsAreComparedAndShownBinned) {
    set("capture_feature_type", 73);
    addRaw(4, 1);
    for (int i = 0; i < 4; ++i) burst->vynInputBuff[i].sensorMode = kFullSizeMosaic;
    EXPECT_EQ(choose(), 1);
    ASSERT_EQ(references.size(), 1u);
    VynBufferDesc desc;
    camVynBufferDesc(references[0].imageBuffer, &desc);
    // Half of 320x240 in each direction.
    EXPECT_EQ(std::pair(desc.width, desc.height), std::pair(160u, 120u));
    EXPECT_EQ(burst->param("raw_remosaic_done"), "1");
    // Binned here once more, from frame 1, to compare with. BufferRef gives the new buffer back at
    // the end.
    const BufferRef own(static_cast<AHardwareBuffer*>(VYNFormatConverter::quad2binning(burst->vynInputBuff[1])));
    const PlaneLock shown(references[0].imageBuffer, kLockRead), wanted(own.get(), kLockRead);
    // 320 bytes are the first row, 160 samples of two bytes.
    EXPECT_TRUE(
        std::equal(wanted.planes.planes[0].data, wanted.planes.planes[0].data + 320, shown.planes.planes[0].data))
        << "of the base frame, not of the last one";
}

TEST_F(TurboFusion, ScenesOfMuchContrastGetADarkerFrame) {
    configure(R"("com.kelmar.vyn.quick.bitmap.chdr.support": {"type": "int", "value": [1]})");
    // The last column is the expected frame, -1 for none. In the first two rows frames go in
    // pairs, so the partner of base 2 is 3. The others look for a darker exposure: the front
    // camera gets the -6 of frame 1, the night scene the -12 of frame 4.
    const struct {
        int featureType, base, nightScene;
        VYNCapMode mode;
        int darker;
    } cases[] = {{50, 2, 0, CAP_MODE_COMMON, 3},       // the other one of the pair
                 {50, 3, 0, CAP_MODE_COMMON, -1},      // not the last frame
                 {9, 0, 0, CAP_MODE_FRONT_COMMON, 1},  // a face against the light
                 {9, 0, 0, CAP_MODE_COMMON, -1},
                 {9, 0, 2, CAP_MODE_COMMON, 4}};
    for (const auto& [featureType, base, nightScene, mode, darker] : cases) {
        SCOPED_TRACE(testing::Message() << featureType << " " << base << " " << mode << " " << nightScene);
        newCapture(featureType);
        burst->capMode = mode;
        set("super_night_scene", nightScene);
        for (int i = 0; i < 5; ++i) add(picture(i == base, kRaw16, 64, 64));
        // Contrast, face and light are the same in all rows, so it is the columns of the table
        // that decide.
        tag(base, "com.qti.stats_control.hdr_detected", std::vector<int32_t>{1});
        tag(base, "com.kelmar.aec.faceLumaRatio", std::vector<float>{0.2f});
        tag(base, "com.kelmar.rawhdr.isp.luxindex", std::vector<float>{100});
        const int32_t evs[Selection::kRecorded] = {0, -6, 0, 0, -12};
        EXPECT_EQ(Selection::turboFusionNeedChdrDecision(*burst, base, evs), darker);
    }
}

TEST_F(TurboFusion, TheLibraryMayTellItsChoiceEarly) {
    addRaw(3, 1);
    // Message 1000 is answered but leaves no trace; 1001 is the one that carries the choice.
    EXPECT_EQ(Selection::thdrGrfCallback(1, 1000, burst.get()), 0);
    EXPECT_FALSE(burst->pParamsHolder->contains("ref_frame_index"));
    EXPECT_EQ(Selection::thdrGrfCallback(2, 1001, burst.get()), 0);
    EXPECT_EQ(burst->param("ref_frame_index"), "2");
    // The burst has frames 0 to 2. A wrong number leaves the earlier choice standing.
    Selection::thdrGrfCallback(3, 1001, burst.get());
    EXPECT_EQ(burst->param("ref_frame_index"), "2") << "there is no such frame";

    // From within the call that chooses.
    configure(R"("com.kelmar.turbohdr.grf.setParam": {"type": "int", "value": [60]})");
    // The 2 noted above must not survive: the call that chooses has the last word.
    EXPECT_EQ(choose(), 1);
    EXPECT_EQ(burst->param("ref_frame_index"), "1");
}

// ---- settings

TEST_F(TurboFusion, InputModesFollowFromTheBracketAndTheScene) {
    // Some rows differ in one thing only. Bracket 27 with motion capture gives 24 if bursts of
    // many frames are supported and 15 if not; flicker gives 25 for feature type 73 and 24 for 9.
    // A bracket that nothing else applies to, 99, gives 0.
    const struct {
        int featureType, bracketMode;
        VYNCapMode mode;
        KV params;
        int inputMode;
    } cases[] = {
        {9, 25, CAP_MODE_COMMON, {}, 2},
        {9, 27, CAP_MODE_COMMON, {{"motion_capture_enable", "1"}, {"multi_frame_burst_shot_support", "1"}}, 24},
        {9, 27, CAP_MODE_COMMON, {{"motion_capture_enable", "1"}}, 15},
        {9, 31, CAP_MODE_COMMON, {}, 7},
        {73, 0, CAP_MODE_COMMON, {{"burst_capture_type", "2"}, {"burst_capture_is_flicker", "1"}}, 25},
        {9, 0, CAP_MODE_COMMON, {{"burst_capture_type", "2"}, {"burst_capture_is_flicker", "1"}}, 24},
        {9, 26, CAP_MODE_COMMON, {{"ais_state", "8"}, {"burst_capture_type", "1"}}, 10},
        {9, 26, CAP_MODE_COMMON, {{"ais_state", "7"}}, 11},
        {9, 32, CAP_MODE_COMMON, {{"global_ev_value", "6"}}, 2},
        {9, 29, CAP_MODE_PORTRAIT, {{"super_night_scene", "2"}}, 23},
        {9, 34, CAP_MODE_PORTRAIT, {}, 28},
        {50, 0, CAP_MODE_PORTRAIT, {{"ais_state", "8"}}, 16},
        {9, 99, CAP_MODE_COMMON, {}, 0}};
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.featureType << " " << one.bracketMode << " " << one.inputMode);
        newCapture(one.featureType);
        set("decision_bracket_mode", one.bracketMode);
        for (const auto& [key, value] : one.params) set(key.c_str(), value);
        burst->capMode = one.mode;
        for (int i = 0; i < 4; ++i) add(picture(false, kRaw16, 64, 64));
        // Every row gets this setting, but bracket 31 is the one that expects its 7.
        configureSensor(R"("TR_FORCE_DATTIME_MOTTON_INPUT_MODE_NUMBER": {"type": "int", "value": [7]})");
        Selection selection = this->selection();
        // The step that counts the master camera's frames isn't run here.
        selection.masterNum = 4;
        // Has to come first, because decideInputMode() works with what was read from the sensor's
        // file.
        selection.readSensorSettings();
        selection.decideInputMode();
        EXPECT_EQ(selection.settings.inputMode, one.inputMode);
        // The decision must not have taken frames out of the count.
        EXPECT_EQ(selection.masterNum, burst->frameNum);
    }
}

TEST_F(TurboFusion, PairsOfExposuresShareTheirExposureValue) {
    int32_t evs[kMaxInputFrames] = {1, 2, 3, 4, 5, 6, 7, 8};
    VYNRefFrameSelector::spreadOverPairs(evs, 4, 8, false);
    // The first two values fill a pair each, 1, 1 and 2, 2. Of 3 to 8 nothing is left, not even in
    // the places behind the pairs.
    EXPECT_THAT(std::vector(evs, evs + 8), ElementsAre(1, 1, 2, 2, 1, 2, 1, 1));
    int32_t whole[kMaxInputFrames] = {0, -6, -12};
    VYNRefFrameSelector::spreadOverPairs(whole, 4, 4, true);
    // With the last argument true just the first value is doubled, and the rest move on by one
    // place.
    EXPECT_THAT(std::vector(whole, whole + 4), ElementsAre(0, 0, -6, -12));
}

// ---- what the library is told

TEST_F(TurboFusion, RawFormatsTellTheMosaicAndItsPacking) {
    // The gains arrive as 1, 2, 3, 4 and are only put in another order, never scaled: pattern 1
    // turns them round to 4, 3, 2, 1, pattern 5 swaps within each half, pattern 3 swaps the
    // halves.
    const struct {
        int pattern, featureType;
        uint32_t format;
        int rawFormat;
        std::vector<float> gains;  // of the colours 1, 2, 3 and 4 in the order of the mosaic
    } cases[] = {{1, 65, kRaw10, 4372, {4, 3, 2, 1}},
                 {5, 9, kRaw10, 3346, {2, 1, 4, 3}},
                 {0, 9, kRaw16, 3337, {1, 2, 3, 4}},
                 {3, 9, kRaw10, 3331, {3, 4, 1, 2}},
                 {6, 74, kRaw16, 4389, {1, 2, 3, 4}}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.rawFormat);
        newCapture(one.featureType);
        add(picture(false, one.format, 64, 64));
        // Each pattern gets a sensor name of its own, so no row can meet the settings of the one
        // before.
        const std::string pattern = std::to_string(one.pattern), sensor = "pattern" + pattern;
        const std::string path = "/odm/etc/camera/config/kelmar_camera_vyn_config_" + sensor;
        phone.file(path.c_str(), R"({"version": 1, "NIGHT_SCENE_SENSOR_BAYER_PATTERN": {"type": "int", "value": [)" +
                                     pattern + "]}}");
        tag(0, "com.kelmar.SensorName", sensor.c_str());
        const float gains[] = {1, 2, 3, 4};
        VYNMetadata::setMetadata(metadataOf(0), ANDROID_COLOR_CORRECTION_GAINS, gains, 4);
        Selection selection = this->selection();
        // Set by hand, as the frames are not counted in this test.
        selection.masterNum = 1;
        selection.prepareTurboFusionRawInfo(0, 0);
        EXPECT_EQ(selection.rawInfo.rawFormat, one.rawFormat);
        EXPECT_EQ(std::vector(selection.rawInfo.wbGain, selection.rawInfo.wbGain + 4), one.gains);
    }
}

TEST_F(TurboFusion, OfAPairEachFrameTellsItsOwnExposure) {
    const DolExposureInfo exposures{2, 0, 1, 1, 0, 1, 20'000'000, 0, 10'000'000};  // the first gets four times as much
    // Slot 3 is the short exposure of its pair, 10 ms, and slot 2 the long one, 20 ms. With four
    // times the light, a gain of 2 becomes 0.5 for slot 2. At -12 with ais_state 7, slot 2 is told
    // as short too. A gain of 0 stays 0, and no exposure value is derived from it.
    const struct {
        int slot, ev, aisState;
        float drcGain;
        float shutter;
        int toldEv;
        float toldGain;
    } cases[] = {{3, 0, -1, 0.5f, 10, 6, 1},  // as bright as 6 sixths more
                 {2, 0, -1, 2, 20, 0, 0.5f},
                 {2, -12, 7, 2, 10, -12, 1},
                 {2, -12, -1, 2, 20, 0, 1},
                 {3, 0, -1, 0, 10, 0, 0}};
    for (const auto& one : cases) {
        SCOPED_TRACE(testing::Message() << one.slot << " " << one.ev << " " << one.drcGain);
        newCapture(50);
        set("ais_state", one.aisState);
        for (int i = 0; i < 4; ++i) add(picture(false, kRaw16, 64, 64));
        tagRecord(one.slot, "com.kelmar.DolExposureInfo", exposures);
        tag(one.slot, "com.qti.stats_control.drc_gain", std::vector<float>{one.drcGain});
        Selection selection = this->selection();
        // Normally found out by an earlier step. Without it the record of the pair would not
        // count.
        selection.settings.isDualExposure = true;
        selection.settings.evs[one.slot] = one.ev;
        GrfRawInfo info{};
        selection.prepareEachFrameRawInfo(info, one.slot);
        EXPECT_FLOAT_EQ(info.shutter, one.shutter);
        EXPECT_EQ(info.ev[one.slot], one.toldEv);
        EXPECT_FLOAT_EQ(info.drcGain, one.toldGain);
    }
}

TEST_F(TurboFusion, FramesAreComparedAtOneBrightness) {
    for (const int bracketMode : {0, 29}) {
        newCapture();
        set("decision_bracket_mode", bracketMode);
        setEvs({0, 0, -6});
        addRaw(3, 0);
        // In ns. Frame 1 got half the light of frame 0 though both have exposure value 0, so its
        // gain is doubled, 1.2 to 2.4. Frame 2 has half the light as well, but its -6 asks for
        // just that, six sixths of a stop, and it keeps 1.2.
        const int64_t times[] = {20'000'000, 10'000'000, 10'000'000};
        for (int i = 0; i < 3; ++i) {
            tag(i, ANDROID_SENSOR_EXPOSURE_TIME, times[i]);
            tag(i, ANDROID_SENSOR_SENSITIVITY, 100);
            tag(i, "com.qti.stats_control.drc_gain", std::vector<float>{1.2f});
        }
        choose();
        const std::vector<float> gains = list<float>("thdr_adrc_gain", 3);
        // With bracket 29 the gains are all 1, whatever the frames say; the shutter times below
        // are told in both cases.
        const std::vector<float> wanted = bracketMode == 0 ? std::vector{1.2f, 2.4f, 1.2f} : std::vector{1.f, 1.f, 1.f};
        EXPECT_THAT(gains, testing::Pointwise(testing::FloatNear(1e-4f), wanted));
        EXPECT_THAT(list<float>("ft_shutter", 3), ElementsAre(20, 10, 10));
    }
}

TEST_F(TurboFusion, PortraitsMeasureDepthWithTheShortExposure) {
    newCapture(50);
    burst->capMode = CAP_MODE_PORTRAIT;
    burst->algoFlag = {ALGO_TYPE_TURBO_HDR};
    // Frames 0 to 3 are the master camera's, 4 to 7 the other's.
    for (const int role : {0, 1})
        for (int i = 0; i < 4; ++i) add(picture(role == 0 && i == 2, kRaw16), role);
    EXPECT_EQ(choose(), 2);
    // The partner of base 2 in its pair.
    EXPECT_EQ(burst->param("depth_base_frame_index"), "3");
    // Eight frames went in and four still count. The 5 below is thus a place in the full burst,
    // beyond the new count, and must not be checked against frameNum.
    EXPECT_EQ(burst->frameNum, 4);
    EXPECT_EQ(burst->param("slave_base_index"), "5");
}

TEST_F(TurboFusion, AllThatTheLibraryGetsCanBeWritten) {
    standin::property("com.kelmar.turbo.fusion.refframe.dump", "1");
    VYNDump::setDumpPath("/sdcard/spdebug/");
    set("picture_title", "shot");
    addRaw(2, 1);
    choose();
    // Takes the property back, or later bursts would be written as well.
    standin::property("com.kelmar.turbo.fusion.refframe.dump", nullptr);
    const std::filesystem::path folder = phone.path("/sdcard/spdebug/refframe");
    // Frames are numbered from 0, so 01 is the second and last of them.
    EXPECT_TRUE(std::filesystem::exists(folder / "shot_refframe_master_320x240_01.raw"));
    std::ifstream file(folder / "shot_refframe_320x240.txt");
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    EXPECT_THAT(text, testing::HasSubstr("ARC_TFR_GRF_Version:1.0\n"));
    EXPECT_THAT(text, testing::HasSubstr("[InputFrameIndex:1]\n"));
}

}  // namespace
