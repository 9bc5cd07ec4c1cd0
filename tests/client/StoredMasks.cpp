// People are looked for in the base frame of a stored capture while it waits; its processing gets the mask.

#include "client/StoredCaptures.h"
#include "fixtures/TestAlgos.h"

#include <pictral/PictralData.h>
#include <pictral/VYNPreProcessorResult.h>

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>

using namespace testalgos;

namespace {

// Two fake algorithms share the numbers that the tests compare: the segment step notes the frame
// it looked at and leaves a mask 12 wide, and the later step notes the width of the mask that it
// gets back through a callback. One test stores and replays a capture in a single process. The
// other lets a forked child store it and die, so that the mask can reach the replay only through
// the files. Base and mask together tell whether the mask was made in this process, fetched, or
// neither.
class StoredMasks : public StoredCaptures {
protected:
    StoredMasks() : StoredCaptures(false) {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
                   R"({"com.kelmar.vyn.preprocessor.enable": {"type": "int", "value": [1]}})");
        control().preProcessing = &steps;
        control().on(PROCESS, ALGO_TYPE_KELMAR_SEGMENT, {.run = [&](PictralData* data) {
                         base = data->vynInputBuff[0].frameId;
                         auto found = std::make_unique<SegResultIOFormat>();
                         found->Portrait.width = 12;
                         found->Portrait.height = 1;
                         found->Portrait.luma = static_cast<uint8_t*>(VYN_MALLOC(12));
                         memset(found->Portrait.luma, 7, 12);
                         data->preProcResult->setNodeResult(PRE_PROC_NODE_SEGMENT, std::move(found));
                         return 0;
                     }});
        control().on(PROCESS, ALGO_TYPE_LPNR, {.run = [&](PictralData* data) {
                         // Without the flag the step leaves mask at 0, so a mask of 12 proves that
                         // the replay was told of a finished pre-processing.
                         if (!data->param("pre_proc_job_flag", false)) return 0;
                         auto* const results = reinterpret_cast<IPreProcessorResultCallback*>(
                             data->param<int64_t>("pre_proc_job_res_cb_ptr", 0));
                         // The fetch has to come first: it is given the record whose node result
                         // is read next.
                         results->syncFetchResult(data->identity, data);
                         const auto result = data->preProcResult->getNodeResult(PRE_PROC_NODE_SEGMENT);
                         if (result) mask = static_cast<SegResultIOFormat&>(*result).Portrait.width;
                         return 0;
                     }});
    }
    // The handlers write to members of this fixture, so they are taken back before those members
    // go.
    ~StoredMasks() override {
        for (const AlgoType type : {ALGO_TYPE_KELMAR_SEGMENT, ALGO_TYPE_LPNR}) control().on(PROCESS, type, {});
    }

    void storeCapture() {
        store(5, 3,
              {{"burst_capture_type", "0"},
               {"quick_jpeg", "true"},
               {"quick_jpeg_version", "2"},
               {"capture_feature_type", "4"},
               {"meta_index", "2"}});
    }
    bool hasMaskFile() const {
        // With an error code, a folder that cannot be opened gives no entries and the answer
        // false, instead of an exception.
        std::error_code error;
        for (const auto& entry :
             std::filesystem::recursive_directory_iterator(phone.path("/data/vendor/camera_process/0"), error))
            if (const std::string name = entry.path().filename(); name.starts_with("_pp") && !name.ends_with(".tmp"))
                return true;
        return false;
    }

    // In the parent of a fork base stays at -1 whatever the child does, because the child writes
    // to its own copy.
    std::atomic<int64_t> base{-1}, mask{0};  // the frame that was looked at; what the replay got
    android::pipeline::ProcPipelineC steps = pipelineRecord("segment", {{SUB_ALGO_STEP_KELMAR_SEGMENT, {}}}, {});
};

TEST_F(StoredMasks, WaitForTheirCapture) {
    open();
    storeCapture();
    EXPECT_EQ(told(CALLBACK_MSG_GET_JOB_DECISION).at(0)["decision_type"], "algo_preprocess");  // not now: no answer
    EXPECT_EQ(command(START, id(5)), 0);
    EXPECT_EQ(result().message, PICTURE);
    EXPECT_EQ(base, 2);
    EXPECT_EQ(mask, 12);
    EXPECT_EQ(command(FINISH, id(5)), 0);
}

TEST_F(StoredMasks, OutliveTheirProcess) {
    const pid_t child = fork();
    if (child == 0) {
        answer = {{"job_proc_access", {"1"}}};
        open();
        storeCapture();
        settle();
        // Waits up to 2000 times 10 ms, thus about 20 seconds. The child is killed either way, and
        // the parent finds out whether the file came.
        for (int i = 0; i < 2000 && !hasMaskFile(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        // SIGKILL runs no destructors and no exit handlers, so the parent finds just what had
        // reached the files. It also keeps the child from going on with the parent's part of the
        // test.
        kill(getpid(), SIGKILL);
    }
    int status = 0;
    waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    ASSERT_TRUE(hasMaskFile());
    open();
    EXPECT_EQ(command(START, id(5)), 0);
    EXPECT_EQ(result().message, PICTURE);
    EXPECT_EQ(mask, 12);
    EXPECT_EQ(base, -1) << "it was made again";
    EXPECT_EQ(command(FINISH, id(5)), 0);
    settle();
    EXPECT_TRUE(folders().empty());
}

}  // namespace
