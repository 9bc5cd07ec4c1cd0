// Pipelines made from a companion's record and from an algorithm unit, and the frames that a unit awaits.

#include <pictral/ProcPipeline.h>

#include <pictral/PictralData.h>

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace android::pipeline {
namespace {

// Does nothing but return 0, like prepare. The two differ by address alone, which is how the tests
// tell which function a pipeline picked from the info.
int run(PictralData*) { return 0; }
int prepare(PictralData*) { return 0; }

// Answers for one type and returns null for the rest, as a companion would for a type it does not
// know. The info is static, so the pointer outlives any pipeline that keeps it. The order of its
// functions matters: the tests expect prepare for ALGO_FUNC_INIT and run for ALGO_FUNC_PROCESS.
SubAlgoInfo* infoOf(SubAlgoType type) {
    static SubAlgoInfo info{SUB_ALGO_COPYFRAME, ALGO_TYPE_HDR, {}, {prepare, nullptr, nullptr, run}};
    return type == SUB_ALGO_COPYFRAME ? &info : nullptr;
}

// The two lookups are static members of ProcPipeline and so shared by the whole process. The
// fixture sets both before a test and clears both after it, so that no test runs with the lookups
// of another.
struct Pipeline : testing::Test {
    Pipeline() {
        ProcPipeline::m_getFuncInfoById = infoOf;
        // Ignores its argument: whatever the main algorithm, the same info comes back.
        ProcPipeline::m_getFuncInfoByMainAlgo = [](AlgoType) { return infoOf(SUB_ALGO_COPYFRAME); };
    }
    ~Pipeline() override {
        ProcPipeline::m_getFuncInfoById = nullptr;
        ProcPipeline::m_getFuncInfoByMainAlgo = nullptr;
    }
};

TEST_F(Pipeline, TakesWhatIsSoundInARecord) {
    auto record = std::make_unique<ProcPipelineC>();
    // Fills the array to its last byte without a terminating zero. The name must come out as
    // exactly 64 characters, so reading it has to stop at the array's size.
    memset(record->pipelineName, 'n', sizeof(record->pipelineName));
    memset(record->flowDependency[7], 'f', sizeof(record->flowDependency[7]));
    strcpy(record->flowDependency[0], "first");
    // Entry 0 stays zeroed. Of the filled ones, entries 1 and 99 are to survive and close up to
    // indexes 0 and 1. Types 3000 and 2117 have no info, and entry 4 has a known type but
    // ALGO_FUNC_TOTAL as its function.
    record->unitDescs[1] = {SUB_ALGO_COPYFRAME, ALGO_FUNC_PROCESS, 5, 1, {}};
    record->unitDescs[2] = {3000, ALGO_FUNC_PROCESS, 0, 0, {}};
    record->unitDescs[3] = {2117, ALGO_FUNC_PROCESS, 0, 0, {}};  // the companion does not know it
    record->unitDescs[4] = {SUB_ALGO_COPYFRAME, ALGO_FUNC_TOTAL, 0, 0, {}};
    record->unitDescs[99] = {SUB_ALGO_COPYFRAME, ALGO_FUNC_INIT, 0, 0, {}};
    // More than the array holds. The pipeline is expected to cut it to 24, which makes entry 23
    // the last one that is taken.
    record->dependencyNum = 99;
    record->dataDependency[0] = {DATA_TYPE_YUV, EV_TYPE_EV0, 3};
    record->dataDependency[23] = {DATA_TYPE_RAW, EV_TYPE_IGNORE, 1};
    record->isCopyTarget = 1;

    ProcPipeline pipeline(*record);
    EXPECT_EQ(pipeline.pipelineName, std::string(64, 'n'));
    // The empty names between entries 0 and 7 are skipped, and the order of the others is kept.
    EXPECT_EQ(pipeline.flowDependency, (std::vector<std::string>{"first", std::string(64, 'f')}));
    EXPECT_EQ(pipeline.dependencyNum, 24);
    EXPECT_EQ(pipeline.dataDependency[23].dataType, DATA_TYPE_RAW);
    EXPECT_EQ(pipeline.portNum, 1);
    EXPECT_TRUE(pipeline.isCopyTarget);

    // The checks below index into these lists, so a wrong size has to end the test here.
    ASSERT_EQ(pipeline.unitDescs.size(), 2u);
    ASSERT_EQ(pipeline.algoUnits.size(), 2u);
    EXPECT_EQ(pipeline.mainAlgos, (std::vector<AlgoType>{ALGO_TYPE_HDR, ALGO_TYPE_HDR}));
    EXPECT_EQ(pipeline.unitDescs[0].processType, 5u);
    EXPECT_EQ(pipeline.getAlgoUnitFuncPtr(0), run);
    EXPECT_EQ(pipeline.getAlgoUnitFuncPtr(1), prepare);
    EXPECT_EQ(pipeline.getMainAlgo(0), ALGO_TYPE_HDR);
    EXPECT_EQ(pipeline.getAlgoUnitSubAlgoType(0), SUB_ALGO_COPYFRAME);
    EXPECT_EQ(pipeline.getAlgoType(1), ALGO_FUNC_INIT);
    EXPECT_EQ(pipeline.getFuncType(0), ALGO_FUNC_PROCESS);

    // The port follows the first dependency: a count of 3 gave 1, and 0 gives 0 although entry 23
    // still has a count of 1.
    record->dataDependency[0].count = 0;
    EXPECT_EQ(ProcPipeline(*record).portNum, 0);
}

TEST_F(Pipeline, WithoutACompanionOnlyTheCapturesEndIsKnown) {
    EXPECT_EQ(ProcPipeline().pipelineName, "");
    EXPECT_EQ(ProcPipeline().proState, 0);

    // Clearing this one lookup is enough to count as having no companion; m_getFuncInfoById stays
    // set. That is why the record below yields neither its name nor its unit, though the unit's
    // type could still be looked up.
    ProcPipeline::m_getFuncInfoByMainAlgo = nullptr;
    EXPECT_EQ(ProcPipeline().pipelineName, "endCaptureParallelProc");
    EXPECT_EQ(ProcPipeline().proState, -1);
    auto record = std::make_unique<ProcPipelineC>();
    strcpy(record->pipelineName, "name");
    record->unitDescs[0] = {SUB_ALGO_COPYFRAME, ALGO_FUNC_PROCESS, 0, 0, {}};
    const ProcPipeline pipeline(*record);
    EXPECT_EQ(pipeline.pipelineName, "");
    EXPECT_TRUE(pipeline.algoUnits.empty());
}

TEST_F(Pipeline, AUnitBecomesAPipelineThatAwaitsWhatTheUnitAwaits) {
    // The unit is made with ALGO_FUNC_PRE_PROCESS, yet its pipeline reports ALGO_FUNC_PROCESS.
    auto unit = std::make_shared<AlgoUnit>("vyn_algo_hdr", "vyn_subalgo_copyframe", "merge", run, "bufferClasp",
                                           ALGO_FUNC_PRE_PROCESS, true);
    unit->mNextPipelines = {"next"};
    unit->mCopyTargets = {"target"};
    ProcPipeline ready(unit);
    EXPECT_EQ(ready.pipelineName, "merge");
    // Nothing is awaited, so the pipeline is ready at once. It still has one dependency, a filler
    // of type DATA_TYPE_IGNORE with a count of 0.
    EXPECT_EQ(ready.proState, 1);
    EXPECT_EQ(ready.getFuncType(0), ALGO_FUNC_PROCESS);
    EXPECT_EQ(ready.getMainAlgo(0), ALGO_TYPE_HDR);
    EXPECT_EQ(ready.nextPipeline, unit->mNextPipelines);
    EXPECT_EQ(ready.copyTargets, unit->mCopyTargets);
    EXPECT_EQ(ready.dependencyNum, 1);
    EXPECT_EQ(ready.dataDependency[0].dataType, DATA_TYPE_IGNORE);
    EXPECT_EQ(ready.dataDependency[0].count, 0);

    DataTypeContainer& container = unit->mDataContainer;
    // Without the flags set two lines further down, the call adds no frames.
    container.initializeDependency(3, DATA_TYPE_RAW);
    EXPECT_TRUE(container.frames.empty()) << "the unit takes no frames";
    container.hasDataDependency = container.isFrameConsumer = true;
    container.setDataType(DATA_TYPE_RAW);
    container.initializeDependency(3, DATA_TYPE_RAW);
    ProcPipeline waiting(unit);
    EXPECT_EQ(waiting.proState, 0);
    EXPECT_EQ(waiting.dataDependency[0].dataType, DATA_TYPE_RAW);
    EXPECT_EQ(waiting.dataDependency[0].evType, EV_TYPE_IGNORE);
    EXPECT_EQ(waiting.dataDependency[0].count, 3);
    EXPECT_EQ(waiting.portNum, 1);

    // Drops the awaited frames, so that the names alone keep the next pipeline from being ready.
    // The blank name among them is left out.
    container.frames.clear();
    unit->regDependency({"a", " ", "b"});
    ProcPipeline follower(unit);
    EXPECT_EQ(follower.proState, 0);
    EXPECT_EQ(follower.flowDependency, (std::vector<std::string>{"a", "b"}));

    // Equality doesn't look at the state: proState is 1 in one and 0 in the other.
    EXPECT_TRUE(ready == follower);
    auto placeholder = std::make_shared<AlgoUnit>("later");
    EXPECT_FALSE(ready == ProcPipeline(placeholder));
    placeholder.reset();
    EXPECT_EQ(ProcPipeline(placeholder).pipelineName, "");
}

TEST(AwaitedFrames, LeaveOneByOne) {
    DataTypeContainer container;
    container.hasDataDependency = container.isFrameConsumer = container.isBufferClasp = true;
    // Asking for 0 frames still leaves one awaited. The two checks tell this case from that of
    // three frames: here the result check holds and the base check doesn't, and below it is the
    // other way round.
    container.initializeDependency(0, DATA_TYPE_YUV);
    EXPECT_EQ(container.frames.size(), 1u);
    EXPECT_TRUE(container.algoResultFrameCheck());
    EXPECT_FALSE(container.baseFrameCheck());

    container.frames.clear();
    container.initializeDependency(3, DATA_TYPE_YUV);
    EXPECT_TRUE(container.baseFrameCheck());
    // Each matching call takes one frame away, whatever its third value: 3 become 2 here, the EV0
    // call matches none and leaves 2, and the next two calls lead to 1 and 0. The return value
    // turns true when the list is empty, and stays true for a type that was never awaited.
    EXPECT_FALSE(container.statisfierDataDependency({DATA_TYPE_YUV, EV_TYPE_IGNORE, 1}));
    EXPECT_FALSE(container.algoResultFrameCheck());
    EXPECT_FALSE(container.statisfierDataDependency({DATA_TYPE_YUV, EV_TYPE_EV0, 2})) << "another exposure";
    EXPECT_EQ(container.frames.size(), 2u);
    EXPECT_FALSE(container.statisfierDataDependency({DATA_TYPE_YUV, EV_TYPE_IGNORE, 2}));
    EXPECT_TRUE(container.statisfierDataDependency({DATA_TYPE_YUV, EV_TYPE_IGNORE, 2}));
    EXPECT_TRUE(container.statisfierDataDependency({DATA_TYPE_RAW, EV_TYPE_IGNORE, 2})) << "nothing is awaited";
}

}  // namespace
}  // namespace android::pipeline
