// What a recorded case is called, and what its files hold.

#include "debug/SimulationFiles.h"
#include "debug/VYNSimulation.h"

#include "base/VYNProperties.h"

#include "standin.h"

#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

#include <gmock/gmock.h>
#include <system/camera_metadata.h>

#include <filesystem>
#include <fstream>
#include <iterator>

namespace {

using namespace android;
using testing::HasSubstr;

// Checks how a recorded case gets its settings and its name, and whether images and preview
// results come back from a file as they went in. Paths such as "/sdcard/image" go through the
// fixture's phone, whose path() gives the real file behind them, while properties and row
// alignment are set through free functions of standin. The later tests drive one shared current
// simulation: a recording is started, fed and ended, and then replayed under the name that it got
// at its end. Whatever a test leaves running there would meet the next one, so each ends what it
// began.
class Simulation : public testing::Test {
protected:
    // Null clears a property, as in the tests themselves. A test that sets another property has to
    // add its name here, or the value may reach the tests after it.
    ~Simulation() override {
        for (const char* name : {"persist.sys.state.simulation.flag", "vendor.camera.simulation.debug.state",
                                 "vendor.camera.simulation.debug.times", "vendor.camera.simulation.multiple.enable",
                                 "vendor.camera.simulation.debug.caseId"})
            standin::property(name, nullptr);
        // 17 is the format whose alignment ImagesFitIntoBuffersWithOtherPadding changes.
        standin::alignment(17, 0, 0);
    }
    // A file that is not there gives an empty string, so the expectation on its text fails instead
    // of the read.
    std::string file(const std::string& name) const {
        std::ifstream in(phone.path((kSimulationRoot + name).c_str()), std::ios::binary);
        return {std::istreambuf_iterator<char>(in), {}};
    }

    standin::Phone phone;
};

TEST_F(Simulation, RequestAndPropertiesMustNotContradictEachOther) {
    // Each call sets or clears the state property anew, but the other properties set further down
    // stay in force for the lines after them.
    const auto settings = [](const char* request, const char* property, const char* times = "1") {
        standin::property("vendor.camera.simulation.debug.state", property);
        return VYNSimulation::simulationAcquireInitParams(
            {{"simulationStateFlag", request}, {"simulationCaseId", "a"}, {"simulationTimes", times}});
    };
    EXPECT_EQ(SIMULATION_RECORD, settings("1", nullptr).state);
    // "0" in the request leaves the choice to the property, while 1 against 2 below is a
    // contradiction and ends in no simulation.
    EXPECT_EQ(SIMULATION_RECORD, settings("0", "1").state);
    EXPECT_EQ(SIMULATION_REPLAY, settings("2", "2").state);
    EXPECT_EQ(SIMULATION_NONE, settings("1", "2").state);
    EXPECT_EQ(SIMULATION_NONE, settings("0", nullptr).state);
    // 25 repetitions are cut to 10.
    EXPECT_EQ(10, settings("2", nullptr, "25").times);
    // The property wins over the request, which asks for 1 here.
    standin::property("vendor.camera.simulation.debug.times", "3");
    EXPECT_EQ(3, settings("2", nullptr).times);
    // With this switch it is a single run, although the request says 5 and the times property
    // still says 3.
    standin::property("vendor.camera.simulation.multiple.enable", "1");
    EXPECT_EQ(1, settings("2", nullptr, "5").times);
    // This flag turns off even the request that recorded at the top of the test.
    standin::property("persist.sys.state.simulation.flag", "1");
    EXPECT_EQ(SIMULATION_NONE, settings("1", nullptr).state);
}

TEST_F(Simulation, ACaseIsNamedAfterItsCaptureUnlessItHasAName) {
    // The pairs are appended in order and duplicates are kept, which the two case ids below rely
    // on.
    const auto name = [](const KV& more) {
        KV params{{"simulationStateFlag", "1"}};
        params.insert(params.end(), more.begin(), more.end());
        return VYNSimulation::simulationAcquireInitParams(params).caseId;
    };
    const KV capture{{"camera_id", "0"},
                     {"capture_mode", "common"},
                     {"zoom_ratio", "2.0"},
                     {"capture_master_pipeline", "1"},
                     {"current_fwk_drc_iso", "400"},
                     {"current_drc_gain", "1.5"},
                     {"capture_feature_type", "hdr"},
                     {"decision_bracket_mode", "2"},
                     {"capture_algo_list", "vyn_algo_hdr,vyn_algo_watermark"},
                     {"capture_request_num", "3"},
                     {"input_ev_list:", "0, -12, 12"}};
    // Camera "0" becomes "rear", the zoom gets an "x", only the first of the two algorithms is
    // named, and "0, -12, 12" loses its spaces.
    const std::string composed =
        "rear.common.zoom_ratio2.0x.pipeline1.fwk_drc_iso400.drc1.5.featurehdr.bracket2.vyn_algo_hdr.framecnt3."
        "ev0,-12,12";
    EXPECT_EQ(composed, name(capture));
    // Once a folder of that name exists, the next capture gets ".0", then ".1", so that no case is
    // written into an older one.
    phone.file((kSimulationRoot + composed + "/a").c_str(), "");
    EXPECT_EQ(composed + ".0", name(capture));
    phone.file((kSimulationRoot + composed + ".0/a").c_str(), "");
    EXPECT_EQ(composed + ".1", name(capture));
    // Without parameters the labels stay and their values are empty; only the camera and the
    // algorithm have words of their own for that.
    EXPECT_EQ("rear..zoom_ratiox.pipeline.fwk_drc_iso.drc.feature.bracket.vyn_algo_unknow.framecnt.ev", name({}));
    // Of two ids the last one counts.
    EXPECT_EQ("mine", name({{"simulationCaseId", "other"}, {"simulationCaseId", "mine"}}));
    EXPECT_THAT(name({{"simulationCaseId", "../../files"}}), testing::StartsWith("rear.")) << "not out of the folder";
    // The name is one folder below kSimulationRoot, so a slash in a parameter must not get into
    // it.
    EXPECT_EQ(name({{"capture_mode", "/../../files"}}).find('/'), std::string::npos);
    standin::property("vendor.camera.simulation.debug.caseId", "forced");
    EXPECT_EQ("forced", name({}));
}

// Another phone, or another version, lays its rows out in its own way.
TEST_F(Simulation, ImagesFitIntoBuffersWithOtherPadding) {
    constexpr uint32_t kNv21 = 17, kWidth = 70, kHeight = 30;
    const std::string path = "/sdcard/image";
    phone.file("/sdcard/a", "");
    // Goes by the plane's own stride. In plane 1 x counts bytes, so a row of colour pairs is as
    // wide as a row of brightness.
    const auto at = [](const VynBufferPlanes& image, int plane, uint32_t x, uint32_t y) -> uint8_t& {
        return image.planes[plane].data[y * image.planes[plane].rowStride + x];
    };
    // The same padding, then a wider and a narrower one on loading than on saving.
    for (const auto& [from, to] : {std::pair{64, 64}, {64, 128}, {128, 64}}) {
        // Has to come before the allocation that it is meant to shape.
        standin::alignment(kNv21, from, from / 8);
        AHardwareBuffer* made = nullptr;
        ASSERT_EQ(0, camVynBufferAllocate(kWidth, kHeight, kNv21, &made, 0x33, nullptr));
        const BufferRef buffer(made);
        {
            const PlaneLock lock(made, kLockReadWrite);
            for (uint32_t y = 0; y < kHeight; ++y)
                for (uint32_t x = 0; x < kWidth; ++x) {
                    // The highest values are 69 + 2 * 29 = 127 here and 3 * 69 + 14 = 221 in the
                    // colours, so nothing wraps, and a picture shifted by a column or a row
                    // differs.
                    at(lock.planes, 0, x, y) = x + 2 * y;
                    at(lock.planes, 1, x, y / 2) = 3 * x + y / 2;
                }
            // Inside the block, because the planes point into the buffer only while it is locked.
            saveImage(path, lock.planes);
        }
        // Between saving and loading, so that loadImage() gets a buffer with the new layout.
        standin::alignment(kNv21, to, to / 8);
        const BufferRef loaded = loadImage(path);
        const PlaneLock lock(loaded.get(), kLockRead);
        ASSERT_TRUE(lock);
        EXPECT_EQ(kWidth, lock.planes.width);
        EXPECT_EQ(kHeight, lock.planes.height);
        // One count for the whole picture instead of a message for each of its 2100 places.
        int wrong = 0;
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                wrong += at(lock.planes, 0, x, y) != uint8_t(x + 2 * y) ||
                         at(lock.planes, 1, x, y / 2) != uint8_t(3 * x + y / 2);
        EXPECT_EQ(0, wrong) << from << " to " << to;
    }
    // Nothing, too little, and enough bytes to be taken for numbers: four times 'a' is 0x61616161,
    // which is no sensible size.
    for (const char* damaged : {"", "short", "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa"}) {
        phone.file(path.c_str(), damaged);
        EXPECT_EQ(nullptr, loadImage(path));
    }
}

TEST_F(Simulation, PreviewResultsComeBackWhole) {
    ProcessDataResult result;
    result.asd.asdResult.currASDIcon = 3;
    result.asd.asdResult.aiSceneOut.items[9].d = 7;
    // The pair of empty strings has to come back as an entry too, hence the size of 2 below.
    result.asd.asdResult.resultList = {{"a", "1"}, {"", ""}};
    result.asd.asdText = "text";
    result.videoMotionDetected = 5;
    result.needDetach = 1;
    result.preview.satResult.masterCameraId = 2;
    // Does not fit into 32 bits, so a shortened timestamp would show.
    result.preview.bufferTimestamp = int64_t{1} << 40;
    result.resultList = {{"long", std::string(1000, 'x')}};
    const std::string path = "/sdcard/preview";
    phone.file("/sdcard/a", "");
    savePreviewResult(path, result);
    const auto size = std::filesystem::file_size(phone.path(path.c_str()));
    // A list is its count and then each string behind its length. The first bracket is 4 + (4 + 1)
    // + (4 + 1) + 4 + 4 = 22 bytes, with two empty strings at its end; the last is 4 + (4 + 4) +
    // (4 + 1000) = 1016.
    EXPECT_EQ(4u + 312 + 8 + (4 + 4 + 1 + 4 + 1 + 8) + 1 + 8 + 4 + 17 + 4 + 12 + 4 + 16 + 4 + (4 + 8 + 4 + 1000) + 4,
              size);
    ProcessDataResult loaded;
    ASSERT_TRUE(loadPreviewResult(path, loaded));
    EXPECT_EQ(3, loaded.asd.asdResult.currASDIcon);
    EXPECT_EQ(7, loaded.asd.asdResult.aiSceneOut.items[9].d);
    EXPECT_EQ(2u, loaded.asd.asdResult.resultList.size());
    EXPECT_EQ("text", loaded.asd.asdText);
    EXPECT_EQ(5, loaded.videoMotionDetected);
    EXPECT_EQ(1, loaded.needDetach);
    EXPECT_EQ(2, loaded.preview.satResult.masterCameraId);
    EXPECT_EQ(int64_t{1} << 40, loaded.preview.bufferTimestamp);
    EXPECT_EQ(1000u, loaded.resultList.at(0).value.size());
    // A file that ends too early must be refused, not loaded in part as if it were whole.
    std::filesystem::resize_file(phone.path(path.c_str()), size - 5);
    EXPECT_FALSE(loadPreviewResult(path, loaded));
}

// The preview's decision belongs to the case, and the zoom that the user saw to its name.
TEST_F(Simulation, ACaseTellsItsSwitchesAndItsZoom) {
    // This zoom of 2.5 replaces the 2.0 of the case's name once the recording ends.
    phone.file((kSimulationRoot + std::string("camera_app_dump_param")).c_str(), R"({"zoom_ratio": 2.5})");
    KV params{{"simulationStateFlag", "1"},
              {"simulationCaseId", "zoom_ratio2.0x.a"},
              {"identity", "7"},
              {"filter_open", "1"},
              {"preview_width", "1440"},
              {"preview_height", "1080"},
              {"previewdecision_sensor_mode", "3"}};
    const auto noResult = [](int64_t) { return ProcessDataResult(); };
    ASSERT_EQ(1, VYNSimulation::simulationInit(params, noResult, SIMULATION_RECORD, {}));
    // Room for a single entry. The block stays the test's own and is freed after the recording
    // calls.
    camera_metadata* const preview = allocate_camera_metadata(1, 8);
    const uint8_t exposureMode = 3;
    add_camera_metadata_entry(preview, ANDROID_CONTROL_AE_MODE, &exposureMode, 1);
    decisionResult_info_t decision;
    decision.resultVector = {{"bracket", "2"}};
    std::vector<image_info_t> frames;
    {
        // The handle is gone at the end of this block, before endRecordingOf() finishes the case.
        const auto recording = VYNSimulation::current();
        ASSERT_TRUE(recording);
        recording->simulationStartCapture(params);
        recording->simulationPreviewDecision(decision, preview, params);
        // A second decision must not replace the first: the replay below expects "2".
        decision.resultVector = {{"bracket", "5"}};
        recording->simulationPreviewDecision(decision, preview, params);
        recording->simulationProcessImages(frames, params);
    }
    free_camera_metadata(preview);
    // Until the end the case keeps the name that it was started with; 7 is the "identity" in the
    // parameters.
    EXPECT_EQ("zoom_ratio2.0x.a", VYNSimulation::recordingOf(7));
    VYNSimulation::endRecordingOf(7);
    // Can be read only under the new name, and after endRecordingOf(). The flash state, picture
    // size and capture mode expected here are not among the parameters.
    const std::string switches = file("zoom_ratio2.50x.a/switchParams");
    for (const char* text : {R"("filter_open":"1")", R"("zoom_ratio":"2.50")", R"("flash_state":"3")",
                             R"("picture_size":"standard")", R"("capture_mode":"common")"})
        EXPECT_THAT(switches, HasSubstr(text));

    // By position: the flag and the case id have to stay the first two entries of the list above.
    params[0].value = "2";
    params[1].value = "zoom_ratio2.50x.a";
    ASSERT_EQ(2, VYNSimulation::simulationInit(params, noResult, SIMULATION_REPLAY, {}));
    // What was recorded goes in front, and the entry that the caller brought stays behind it.
    decision.resultVector = {{"previewdecision_capture_forbidden", "1"}};
    VYNSimulation::current()->simulationPreviewDecision(decision, nullptr, params);
    ASSERT_EQ(2u, decision.resultVector.size());
    EXPECT_EQ("2", decision.resultVector[0].value) << "the first one";
    EXPECT_EQ("1", decision.resultVector[1].value);
    VYNSimulation::simulationDestroyInstance(SIMULATION_REPLAY);
}

// Once for each name, whatever became of the case.
TEST_F(Simulation, DecisionsMayNameAnotherCase) {
    VYNParamsHolderImpl params;
    decisionInput_info_t input;
    input.mParamsHolder = &params;
    // The result tells whether the name is a new one, not whether a case runs.
    const auto change = [&](const char* name, bool endsAll = false) {
        params.set("simulationCaseId", name);
        return VYNSimulationCaseIdChange(input, SIMULATION_RECORD, endsAll);
    };
    const auto running = [] {
        const auto current = VYNSimulation::current();
        return current ? current->caseId() : "";
    };
    EXPECT_TRUE(change("a"));
    EXPECT_FALSE(change("a"));
    EXPECT_EQ(running(), "a");
    EXPECT_TRUE(change("b"));
    EXPECT_EQ(running(), "b");
    // Ending the replay leaves a recording alone.
    simulationDeinit(SIMULATION_REPLAY);
    EXPECT_EQ(running(), "b");
    simulationDeinit(SIMULATION_RECORD);
    EXPECT_EQ(running(), "");
    EXPECT_TRUE(change("c"));
    // A name that leads out of the folder is new as well, but starts nothing, and "c" has ended by
    // then.
    EXPECT_TRUE(change("../../b", true));
    EXPECT_EQ(running(), "");
}

}  // namespace
