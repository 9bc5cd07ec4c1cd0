// Preview decisions: what the client object is asked, and the text of its answer.

#include "CaptureManagerTest.h"

#include "preview/PreviewResults.h"

#include <fstream>
#include <iterator>

namespace {

using testing::ElementsAre;

class Decision : public CaptureManagerTest {
protected:
    Decision() {
        create();
        init();
    }
    ~Decision() override { testalgos::control().decide = nullptr; }

    int decide(KV params) {
        manager->lock();
        const int ret = manager->handlerPreviewMetaArrived(result, nullptr, params);
        manager->unlock();
        return ret;
    }
    std::string answer(const std::string& key) const { return VYNParamsHolder::get(result.resultVector, key); }

    decisionResult_info_t result;
};

TEST_F(Decision, IsWrittenAsText) {
    std::string mode, parallel, raw;
    testalgos::control().decide = [&](decisionResult_info_t* out, const void*, decisionInput_info_t* input) {
        mode = input->captureMode;
        raw = input->mRawValue;
        parallel = input->mParamsHolder->get("is_vyn_parallel_mode");
        EXPECT_EQ(input->zoomRatio, 2.5f);
        EXPECT_EQ(input->neonEnable, 0) << "text is no number";
        out->mVynAlgoFlag = {"vyn_algo_mfll", "vyn_algo_lpnr"};
        out->mCaptureEVList[1] = -6;
        out->mSensorMask[2] = 3;
        out->mAiShutterEnable = 2;
        return 5;
    };
    result.mIsNeedFlash = 1;
    EXPECT_EQ(decide({{"capture_mode", "night"},
                      {"camera_id", "0"},
                      {"zoom_ratio", "2.5"},
                      {"neon_enable", "on"},
                      {"raw_value", "jpg_max"},
                      {"is_vyn_parallel_mode", "0"},
                      {"capture_mode", "common"},
                      {"asd_over_exposure_ratio", "0.5"}}),
              5);
    EXPECT_EQ(mode, "common");
    EXPECT_EQ(raw, "jpg_max");
    EXPECT_EQ(parallel, "1");
    ASSERT_GE(result.resultVector.size(), 39u);
    EXPECT_EQ(result.resultVector.front().key, "previewdecision_multiframecnt");
    EXPECT_EQ(result.resultVector[38].key, "previewdecision_livephoto_enable");
    const KV expected{{"previewdecision_algolist", "vyn_algo_mfll,vyn_algo_lpnr"},
                      {"previewdecision_evlist", "0,-6,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0"},
                      {"previewdecision_sensormask", "0,0,3,0"},
                      {"previewdecision_aishutter_enable", "true"},
                      {"previewdecision_request_mixed_format", "false"},
                      {"previewdecision_is_need_flash", "0"},
                      {"previewdecision_capture_mode", "common"},
                      {"previewdecision_sequenceid", "0"},
                      {"previewdecision_asd_over_exposure_ratio", "0.500000"},
                      {"previewdecision_asd_scene_value", "-1"}};
    for (const auto& [key, value] : expected) EXPECT_EQ(answer(key), value) << key;
}

TEST_F(Decision, OfABurstFollowsTheOrdinaryOne) {
    std::vector<std::string> types;
    testalgos::control().decide = [&](decisionResult_info_t*, const void*, decisionInput_info_t* input) {
        types.push_back(input->mParamsHolder->get("current_burst_capture_type"));
        return static_cast<int>(types.size());
    };
    EXPECT_EQ(decide({{"capture_mode", "common"}, {"camera_id", "0"}, {"current_burst_capture_type", "2"}}), 2);
    EXPECT_THAT(types, ElementsAre("-1", "2"));
    EXPECT_EQ(answer("current_burst_capture_type"), "2");
    EXPECT_EQ(answer("burstShot_previewdecision_capture_mode"), "common");
    EXPECT_EQ(answer("burstShot_group_photo_enable"), "0");
    EXPECT_EQ(result.resultVector.back().key, "burstShot_preview_is_flicker");
}

TEST_F(Decision, IsNotTakenForSomeModesAndWithoutAClientObject) {
    result.resultVector = {{"previewdecision_multiframecnt", "8"}};
    EXPECT_EQ(decide({{"capture_mode", "slowVideo"}}), -1);
    EXPECT_EQ(answer("previewdecision_multiframecnt"), "") << "of the last decision";
    create(nullptr);
    EXPECT_EQ(decide({{"capture_mode", "common"}, {"camera_id", "0"}}), -1);
}

// A stored capture's initialisation leaves the client object alone.
TEST_F(Decision, IsRecordedWithTheInitialisationOfItsClient) {
    const standin::Phone phone;
    const std::string folder = "/sdcard/Android/data/app/files/spdebug/dump_dir/";
    phone.file((folder + "a").c_str(), "");
    standin::property("vendor.kelmar.preview.decision.dump", "1");
    init({{"package_name", "app"}, {"capture_mode", "night"}});
    init({{"package_name", "app"}, {"init_for_defer_job", "1"}});
    standin::property("vendor.kelmar.preview.decision.dump", nullptr);
    std::ifstream file(phone.path((folder + "initParam.json").c_str()));
    EXPECT_THAT(std::string(std::istreambuf_iterator<char>(file), {}), testing::HasSubstr(R"("capmode":"night")"));
}

TEST_F(Decision, KnowsTheMemoryOfCapturesInProgress) {
    int64_t held = -1;
    testalgos::control().decide = [&](decisionResult_info_t*, const void*, decisionInput_info_t* input) {
        held = input->mParamsHolder->get<int64_t>("vyn_cache_memory", -1);
        return 0;
    };
    const KV preview{{"capture_mode", "common"}, {"camera_id", "0"}, {"vyn_cache_memory", "3000000000"}};
    RecordPtr record = makeRecord(nullptr);
    record->identity = 1;
    record->frameNum = 4;
    record->pParamsHolder->set("capture_mem_size", int64_t{800});
    manager->afterCapture(record.get());
    decide(preview);
    EXPECT_EQ(held, 3000000800);
    manager->afterProcess(record.get());
    EXPECT_EQ(record->param<int64_t>("vyn_cache_memory", -1), 0);

    ASSERT_EQ(manager->startCapture(capture(2, {{"capture_request_num", "3"}}), 0), 0);
    decide({{"capture_mode", "common"}, {"camera_id", "0"}, {"vyn_cache_memory", "-1"}});
    EXPECT_EQ(held, 600) << "estimated from the frames of the last capture";
    EXPECT_EQ(answer("previewdecision_sequenceid"), "1");
}

TEST_F(Decision, OfCameraExtensionsHasOnlySupportedAlgorithms) {
    const std::vector<std::string> all{"a", "ab", "b"};
    std::vector<std::string> algos = all;
    VYNCaptureManager::overrideDecisionAlgos(algos, true);
    EXPECT_EQ(algos, all) << "nothing is configured";
    standin::Phone phone;
    configure(phone, R"("com.kelmar.vyn.extension.support.algos": {"type": "int", "value": [30]})");
    VYNCaptureManager::overrideDecisionAlgos(algos, true);
    EXPECT_EQ(algos, all) << "no names";
    configure(phone, R"("com.kelmar.vyn.extension.support.algos": {"type": "string", "value": ["b", "a"]})");
    VYNCaptureManager::overrideDecisionAlgos(algos, true);
    EXPECT_THAT(algos, ElementsAre("a", "b"));
}

TEST_F(Decision, FindsThePreviewResultOfAFrame) {
    g_lastResultFrameIdx = 300;
    const struct {
        int64_t frameId;
        int entry;
    } cases[] = {{305, 44}, {200, 72}, {-5, 0}, {int64_t{1} << 40, 44}};
    for (const auto& each : cases)
        EXPECT_EQ(manager->getMatchedPreviewResultData(each.frameId), &g_previewResultData[each.entry]) << each.frameId;
}

TEST_F(Decision, BeforeACaptureIsPreparedUnlessItIsDeferred) {
    const struct {
        KV params;
        bool prepared;
    } cases[] = {
        {{}, true},
        {{{"burst_shot", "true"}}, false},
        {{{"need_vyn_process", "false"}}, false},
        {{{"capture_job_type", "1"}}, false},
        {{{"capture_job_type", "1"}, {"brevik_force_defer_job", "true"}}, true},
    };
    auto& control = testalgos::control();
    control.clientResults = {{"client.beforeCapture", 4}, {"client.prepareCapture", 1}};
    for (const auto& each : cases) EXPECT_EQ(manager->beforeCapture(each.params), each.prepared ? 5 : 4);
    control.clientResults.clear();
}

}  // namespace
