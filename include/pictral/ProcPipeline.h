#pragma once

#include <pictral/AlgoUnit.h>
#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace android::pipeline {

struct algolistKeyValueS {
    uint32_t key;  // SubAlgoType, above SUB_ALGO_STEP_NONE; others are left out
    uint32_t funcType;
    uint32_t processType;
    uint8_t supportPreProcessor, pad[3];
};

// A frame that arrived (count 1), or an entry of a pipeline's table, where count frames of the kind are still awaited.
struct DataFrame {
    int32_t dataType, evType, count;
};

// A pipeline as a companion library describes it.
struct ProcPipelineC {
    char pipelineName[64];
    int32_t proState;  // 0 waiting, 1 ready at once
    uint8_t isCopyTarget, pad[3];
    algolistKeyValueS unitDescs[100];  // filled from index 0 without gaps
    char flowDependency[100][64];
    int32_t dependencyNum;
    DataFrame dataDependency[24];
};
static_assert(sizeof(algolistKeyValueS) == 16 && sizeof(DataFrame) == 12 && sizeof(ProcPipelineC) == 8364);

// What a companion library says of a sub-algorithm; static storage of the companion.
struct SubAlgoInfo {
    uint32_t id;        // SubAlgoType
    uint32_t mainAlgo;  // AlgoType; 0: always enabled
    uint64_t reserved[3];
    int (*func[4])(PictralData*);  // by AlgoFuncType
};
static_assert(offsetof(SubAlgoInfo, func) == 32);

// Stands for the end of a capture among the names of its pipelines; it is never run.
inline constexpr const char* kEndCapturePipeline = "endCaptureParallelProc";

// A chain of algorithm units that runs as one job once its frames and the pipelines before it are there.
class PICTRAL_API ProcPipeline {
public:
    ProcPipeline();
    explicit ProcPipeline(ProcPipelineC& record);
    explicit ProcPipeline(std::shared_ptr<AlgoUnit>& head);
    ProcPipeline(const ProcPipeline&) = default;  // copies share the units
    ProcPipeline& operator=(const ProcPipeline&) = default;
    ProcPipeline(ProcPipeline&&) noexcept = default;
    ProcPipeline& operator=(ProcPipeline&&) noexcept = default;
    bool operator==(const ProcPipeline& other) const;  // compares unit counts only
    void printinfo();

    // By unit index, which must be below the number of units.
    AlgoType getMainAlgo(int i);
    AlgoUnitFunc getAlgoUnitFuncPtr(int i);
    SubAlgoType getAlgoUnitSubAlgoType(int i);
    AlgoFuncType getAlgoType(int i);  // the unit's function type
    std::shared_ptr<AlgoUnit> getAlgoUnit(int i);
    AlgoFuncType getFuncType(int i);  // of the descriptor

    std::string pipelineName;
    int32_t proState = 0;
    bool isCopyTarget = false;
    std::vector<algolistKeyValueS> unitDescs;
    std::vector<std::string> flowDependency;
    std::vector<std::string> nextPipeline;
    int32_t dependencyNum = 0, satisfyingNum = 0, portNum = 0;
    DataFrame dataDependency[24]{};
    std::vector<std::shared_ptr<AlgoUnit>> algoUnits;
    std::vector<std::string> copyTargets;
    std::vector<AlgoType> mainAlgos;

    // The companion's look-ups; null until a capture-mode manager is set up.
    static SubAlgoInfo* (*m_getFuncInfoById)(SubAlgoType);
    static SubAlgoInfo* (*m_getFuncInfoByMainAlgo)(AlgoType);
};

}  // namespace android::pipeline
