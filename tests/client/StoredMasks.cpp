// People are looked for in the base frame of a stored capture while it waits; its processing gets the mask.

#include "client/StoredCaptures.h"
#include "fixtures/TestAlgos.h"

#include <pictral/PictralData.h>
#include <pictral/VYNPreProcessorResult.h>

#include <atomic>

using namespace testalgos;

namespace {

class StoredMasks : public StoredCaptures {
protected:
    StoredMasks() : StoredCaptures(false) {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
                   R"({"com.kelmar.vyn.preprocessor.enable": {"type": "int", "value": [1]}})");
        control().preProcessing = &steps;
        open();
    }
    ~StoredMasks() override {
        for (const AlgoType type : {ALGO_TYPE_KELMAR_SEGMENT, ALGO_TYPE_LPNR}) control().on(PROCESS, type, {});
    }

    android::pipeline::ProcPipelineC steps = pipelineRecord("segment", {{SUB_ALGO_STEP_KELMAR_SEGMENT, {}}}, {});
};

TEST_F(StoredMasks, WaitForTheirCapture) {
    std::atomic<int64_t> base{-1}, mask{0};
    control().on(PROCESS, ALGO_TYPE_KELMAR_SEGMENT, {.run = [&](PictralData* data) {
                     base = data->vynInputBuff[0].frameId;
                     auto found = std::make_unique<SegResultIOFormat>();
                     found->Portrait.width = 12;
                     data->preProcResult->setNodeResult(PRE_PROC_NODE_SEGMENT, std::move(found));
                     return 0;
                 }});
    control().on(PROCESS, ALGO_TYPE_LPNR, {.run = [&](PictralData* data) {
                     if (!data->param("pre_proc_job_flag", false)) return 0;
                     auto* const results = reinterpret_cast<IPreProcessorResultCallback*>(
                         data->param<int64_t>("pre_proc_job_res_cb_ptr", 0));
                     results->syncFetchResult(data->identity, data);
                     const auto result = data->preProcResult->getNodeResult(PRE_PROC_NODE_SEGMENT);
                     if (result) mask = static_cast<SegResultIOFormat&>(*result).Portrait.width;
                     return 0;
                 }});
    store(5, 3,
          {{"burst_capture_type", "0"},
           {"quick_jpeg", "true"},
           {"quick_jpeg_version", "2"},
           {"capture_feature_type", "4"},
           {"meta_index", "2"}});
    EXPECT_EQ(told(CALLBACK_MSG_GET_JOB_DECISION).at(0)["decision_type"], "algo_preprocess");  // not now: no answer
    EXPECT_EQ(command(START, id(5)), 0);
    EXPECT_EQ(result().message, PICTURE);
    EXPECT_EQ(base, 2);
    EXPECT_EQ(mask, 12);
    EXPECT_EQ(command(FINISH, id(5)), 0);
}

}  // namespace
