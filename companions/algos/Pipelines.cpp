/*
 * Turns the algorithms listed in a capture's record into at most two pipelines for the library to
 * run. Each listed type is looked up in the table, and its early flag decides whether its units go
 * to the merging plan or the finishing one. Dependencies between the pipelines are given by name.
 */
#include "algos/Objects.h"
#include "algos/Table.h"

#include <pictral/VYNCaptureModeManager.h>

#include <cstdio>
#include <initializer_list>

using android::pipeline::ProcPipeline;
using android::pipeline::ProcPipelineC;

namespace algos {

namespace {

constexpr char kMergeFrames[] = "mergeFrames", kPostProc[] = "postProc";

class Plan {
public:
    Plan(const char* name, std::initializer_list<const char*> after) {
        snprintf(mRecord.pipelineName, sizeof(mRecord.pipelineName), "%s", name);
        char(*dependency)[64] = mRecord.flowDependency;
        for (const char* pipeline : after) snprintf(*dependency++, sizeof(*dependency), "%s", pipeline);
    }
    void add(SubAlgoType type, AlgoFuncType function) {
        // Units past the end of the record's array are left out; each listed algorithm takes three
        // places.
        if (mUnits < std::size(mRecord.unitDescs)) mRecord.unitDescs[mUnits++] = {type, function, 0, 0, {}};
    }
    void awaitFrames(int count) {
        mRecord.dependencyNum = 1;
        mRecord.dataDependency[0] = {android::DATA_TYPE_IGNORE, android::EV_TYPE_IGNORE, count};
    }
    bool isEmpty() const { return mUnits == 0; }
    ProcPipeline pipeline() { return ProcPipeline(mRecord); }

private:
    ProcPipelineC mRecord{};
    size_t mUnits = 0;
};

void addListed(const PictralData& record, bool early, Plan& plan) {
    // Units keep the order of algoFlag, and types that the table doesn't know are passed over.
    for (const AlgoType type : record.algoFlag) {
        const Algorithm* algorithm = findAlgorithm(type);
        if (!algorithm || algorithm->isEarly != early) continue;
        for (const AlgoFuncType function : {ALGO_FUNC_INIT, ALGO_FUNC_PROCESS, ALGO_FUNC_UNINIT})
            plan.add(algorithm->sub, function);
    }
}

// In the parallel modes frames are merged as soon as they are there; what finishes the picture needs the parameters
// that come with the end of the capture. In the others the library calls one algorithm after the other.
class Pipelines : public PipelineManager {
public:
    void getPipelines(PictralData* record, std::vector<ProcPipeline>* out) override {
        if (!record || !VYNCaptureModeManager::hasPipelines(record->capMode)) return;
        const int frames = VYNCaptureModeManager::expectedFrames(*record);
        const bool framesComeAhead = record->param("need_call_add_frame") != "0" && frames > 0;

        // Without frames to wait for, merging has to wait for the end of the capture instead.
        Plan merge =
            framesComeAhead ? Plan(kMergeFrames, {}) : Plan(kMergeFrames, {android::pipeline::kEndCapturePipeline});
        if (framesComeAhead) merge.awaitFrames(frames);
        addListed(*record, true, merge);

        // Names the merge as a dependency only if it is handed out below; otherwise this pipeline
        // would wait for one that isn't in the list.
        Plan finish = merge.isEmpty() ? Plan(kPostProc, {android::pipeline::kEndCapturePipeline})
                                      : Plan(kPostProc, {kMergeFrames, android::pipeline::kEndCapturePipeline});
        addListed(*record, false, finish);
        // Comes after the listed algorithms, and gives the pipeline a unit even when none of them
        // is late.
        finish.add(android::SUB_ALGO_POST_PROCESS, ALGO_FUNC_PROCESS);

        if (!merge.isEmpty()) out->push_back(merge.pipeline());
        out->push_back(finish.pipeline());
    }
    void reportUnfinished(std::vector<ProcPipeline>*) override {}
};

}  // namespace

PipelineManager& pipelines() {
    static Pipelines pipelines;
    return pipelines;
}

}  // namespace algos
