// Decisions that are written to files, and come back in place of live ones.

#include "standin.h"

#include <pictral/PictralData.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <gtest/gtest.h>
#include <system/camera_metadata.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace {

const std::string kRoot = "/sdcard/dumps/", kFolder = kRoot + "dump_dir/";

// Gives the test a phone with folders for five results. The property set by mode decides what the
// calls do: with 1 they record, with 2 the initial parameters and inputs come from files, with 4
// the recorded results come back, and with 5 a single file serves every decision.
class Decisions : public testing::Test {
protected:
    Decisions() {
        VYNDump::setDumpPath(kRoot);
        for (int i = 1; i <= 5; ++i)
            std::filesystem::create_directories(phone.path((kFolder + "result" + std::to_string(i)).c_str()));
        // The only entry, which the test counts again after the replay.
        add_camera_metadata_entry(metadata, ANDROID_JPEG_QUALITY, &kQuality, 1);
    }
    ~Decisions() override {
        // The property outlives the fixture, so it is taken back here.
        mode(nullptr);
        free_camera_metadata(metadata);
    }
    static void mode(const char* value) { standin::property("vendor.kelmar.preview.decision.dump", value); }
    // Capture mode and camera are the same in recorded and live decisions where a match is wanted;
    // the number of frames tells which record came back.
    static decisionResult_info_t resultOf(const char* captureMode, int frames) {
        decisionResult_info_t result;
        result.mMultiFrameCount = frames;
        result.mCameraId = 2;
        result.resultVector = {{"previewdecision_capture_mode", captureMode}};
        return result;
    }
    // The frames that a live decision of one frame gets in a replay.
    static int replayed(const char* captureMode) {
        // The live decision has one frame and no record has, so a returned 1 means that nothing
        // was replaced.
        decisionResult_info_t result = resultOf(captureMode, 1);
        VYNDump::replaceResultInfo(result);
        return result.mMultiFrameCount;
    }
    void copy(const char* from, const char* to) const {
        std::filesystem::copy(phone.path((kFolder + from).c_str()), phone.path((kFolder + to).c_str()));
    }

    static constexpr uint8_t kQuality = 77;
    standin::Phone phone;
    camera_metadata* metadata = allocate_camera_metadata(4, 64);
};

// The numbers run on through the process, so one test follows them.
TEST_F(Decisions, AreRecordedAndReplayed) {
    mode("1");
    PictralData live, fresh;
    VYNParamsHolderImpl params, replayedParams;
    live.pParamsHolder = &params;
    fresh.pParamsHolder = &replayedParams;
    // Slash, quotes, a letter outside ASCII and a line break have to survive the way through the
    // file unchanged.
    params.set("slash/and \"quotes\"", "ä\n");
    live.cameraId = 1;
    live.algoFlag = {ALGO_TYPE_MFLL, ALGO_TYPE_HDR};
    live.staticMetadata = metadata;
    EXPECT_EQ(VYNDump::dumpInitParam(&live, CAP_MODE_FRONT_PORTRAIT), 0);

    // The key a is there twice. Two entries come back from the three, and a has the later value,
    // 3.
    EXPECT_EQ(VYNDump::dumpInputInfo(metadata, {{"a", "1"}, {"b", "2"}, {"a", "3"}}), 0);
    decisionResult_info_t first = resultOf("common", 6);
    // Too large for 32 bits, so a narrower type on the way would show.
    first.mCaptureETList[19] = 5'000'000'000;
    first.mSensorMask[2] = -7;
    first.mRequestMixedFormat = true;
    first.mVynAlgoFlag = {"vyn_algo_mfll"};
    first.portraitHDRType = "some";
    EXPECT_EQ(VYNDump::dumpResultInfo(first), 0);                  // 0
    EXPECT_EQ(VYNDump::dumpResultInfo(resultOf("night", 8)), 0);   // 1
    EXPECT_EQ(VYNDump::dumpResultInfo(resultOf("common", 4)), 0);  // 2

    VYNCapMode capMode{};
    mode("2");
    EXPECT_EQ(VYNDump::replaceInitParam(&fresh, capMode), 0);
    // Takes the metadata out of the record, so that only this reference frees it.
    const MetaRef recorded(std::exchange(fresh.staticMetadata, nullptr));
    ASSERT_NE(recorded, nullptr);
    EXPECT_EQ(get_camera_metadata_entry_count(recorded.get()), 1u);
    EXPECT_EQ(capMode, CAP_MODE_FRONT_PORTRAIT);
    EXPECT_EQ(fresh.algoFlag, live.algoFlag);
    EXPECT_EQ(replayedParams.get("slash/and \"quotes\""), "ä\n");

    // Inputs are put there by hand. Without them the live ones stay, and no result is written.
    const void* input = metadata;
    KV inputParams = {{"live", "1"}};
    // Neither file is there yet: the call fails and must leave both the pointer and the parameters
    // as they were.
    EXPECT_EQ(VYNDump::replaceInputInfo(input, inputParams), -3);
    EXPECT_EQ(input, metadata);
    EXPECT_EQ(inputParams.size(), 1u);
    // Recordings have a number in front of their names; the replay reads the names without it.
    copy("0000_metadata.bin", "metadata.bin");
    copy("0000_inputInfo.json", "inputInfo.json");
    EXPECT_EQ(VYNDump::replaceInputInfo(input, inputParams), 0);
    EXPECT_NE(input, metadata);
    // The replay put metadata of its own in place of the live pointer, and the test has to free
    // it. The fixture still frees the live one.
    const MetaRef replayedInput(static_cast<camera_metadata*>(const_cast<void*>(input)));
    ASSERT_EQ(inputParams.size(), 2u);
    EXPECT_EQ(inputParams[0].value, "3");

    // The search begins behind the last one, then skips what was decided for another mode.
    mode("4");
    decisionResult_info_t result = resultOf("common", 1);
    EXPECT_EQ(VYNDump::replaceResultInfo(result), 0);
    EXPECT_EQ(result.mMultiFrameCount, 6);
    EXPECT_EQ(result.mCaptureETList[19], 5'000'000'000);
    EXPECT_EQ(result.mSensorMask[2], -7);
    EXPECT_TRUE(result.mRequestMixedFormat);
    EXPECT_EQ(result.mVynAlgoFlag, first.mVynAlgoFlag);
    EXPECT_EQ(result.portraitHDRType, "some");
    // The last hit was number 0. Number 1 was decided for night and is passed over, so number 2
    // with 4 frames comes next.
    EXPECT_EQ(replayed("common"), 4);
    // Number 1 lies before the last hit, so the search has to start over from the beginning to
    // find it.
    EXPECT_EQ(replayed("night"), 8);
    EXPECT_EQ(replayed("portrait"), 1);  // none: the live one stays

    // One file for all, edited by hand.
    mode("5");
    // The stream is a temporary and closes at the end of the statement, so the file is complete
    // before the replay reads it. The list that is no array must not keep the other fields from
    // being taken.
    std::ofstream(phone.path((kFolder + "resultInfo.json").c_str()))
        << R"({"capmodeName": "common", "mCameraId": 2, "mMultiFrameCount": 9, "mSensorMask": [1, 2, 3, 4, 5],
               "mCaptureEVList": {"not": "an array"}})";
    EXPECT_EQ(replayed("common"), 9);
    // The single file is not used up: the same decision comes again.
    EXPECT_EQ(replayed("common"), 9);
    // Only three results were recorded, so a file in the fifth folder has to come from the
    // replays.
    EXPECT_TRUE(std::filesystem::exists(phone.path((kFolder + "result5/resultInfo.json").c_str())));

    // The holders are locals and the metadata is the fixture's, so the records let go of them
    // before they are destroyed.
    live.pParamsHolder = fresh.pParamsHolder = nullptr;
    live.staticMetadata = nullptr;
}

}  // namespace
