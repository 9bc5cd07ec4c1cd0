/*
 * Builds the description of one pipeline, either from a fixed-size record or from a linked unit,
 * and gives access to its parts by index. The record path turns keys into functions through two
 * static lookups, which must be set beforehand. Descriptors, main algorithms and units lie in
 * separate vectors that are filled in step, so one index means the same unit in each. The
 * dependencies and the state set here are what decides later when the pipeline may run.
 */
#include <pictral/ProcPipeline.h>

#include "model/CaptureImages.h"
#include "model/Names.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

namespace android::pipeline {
namespace {

constexpr uint32_t kSubAlgos[] = {
#define SUB_ALGO(number, enumerator, name, code) number,
#include <pictral/names/SubAlgoTypes.def>
};
// The upper end is computed from the included table, so a higher number added there widens the
// accepted range by itself.
constexpr uint32_t kFirstSubAlgo = 1001, kLastSubAlgo = *std::max_element(std::begin(kSubAlgos), std::end(kSubAlgos));

template <size_t n>
std::string nameIn(const char (&field)[n]) {
    // A field filled to its last character has no terminator; strnlen stops at its size, so a full
    // field of four gives four characters.
    return {field, strnlen(field, n)};
}

AlgoFuncType jobKindOf(AlgoFuncType type) {
    return type == ALGO_FUNC_INIT || type == ALGO_FUNC_UNINIT ? type : ALGO_FUNC_PROCESS;
}

}  // namespace

SubAlgoInfo* (*ProcPipeline::m_getFuncInfoById)(SubAlgoType) = nullptr;
SubAlgoInfo* (*ProcPipeline::m_getFuncInfoByMainAlgo)(AlgoType) = nullptr;

ProcPipeline::ProcPipeline() {
    // When a lookup is missing, the pipeline takes the name of the capture's end and state -1.
    // updateDependency passes over it, as it handles state 0 only.
    if (m_getFuncInfoById && m_getFuncInfoByMainAlgo) return;
    pipelineName = kEndCapturePipeline;
    proState = -1;
}

ProcPipeline::ProcPipeline(ProcPipelineC& record) {
    if (!m_getFuncInfoById || !m_getFuncInfoByMainAlgo) return;

    for (const algolistKeyValueS& unit : record.unitDescs) {
        if (unit.key < kFirstSubAlgo || unit.key > kLastSubAlgo) continue;
        const SubAlgoInfo* info = m_getFuncInfoById(static_cast<SubAlgoType>(unit.key));
        // A number inside the range may still have no entry. The function index is checked as well
        // before it is used on info->func.
        if (!info || unit.funcType >= std::size(info->func)) {
            VYN_LOGE(LOGIC, "no function %u of sub-algorithm %u", unit.funcType, unit.key);
            continue;
        }
        const auto mainAlgo = static_cast<AlgoType>(info->mainAlgo);
        // The three vectors grow together only after the checks, so a rejected descriptor leaves
        // no gap in one of them.
        unitDescs.push_back(unit);
        mainAlgos.push_back(mainAlgo);
        algoUnits.push_back(std::make_shared<AlgoUnit>(
            algoTypeToString(mainAlgo), subAlgoType2String(static_cast<SubAlgoType>(info->id)),
            info->func[unit.funcType], static_cast<AlgoFuncType>(unit.funcType)));
    }

    pipelineName = nameIn(record.pipelineName);
    proState = record.proState;
    isCopyTarget = record.isCopyTarget;
    for (const auto& name : record.flowDependency)
        if (*name) flowDependency.push_back(nameIn(name));

    // The count limits later loops over dataDependency, so a negative value becomes 0 and one too
    // large becomes the array's size.
    dependencyNum = std::clamp<int32_t>(record.dependencyNum, 0, std::size(dataDependency));
    std::copy(std::begin(record.dataDependency), std::end(record.dataDependency), dataDependency);
    portNum = dataDependency[0].count != 0;
}

ProcPipeline::ProcPipeline(std::shared_ptr<AlgoUnit>& head) {
    if (!head || !head->mFunc) {
        VYN_LOGI(BLOCK, "ProcPipeline empty");
        return;
    }
    pipelineName = head->mFuncName;
    copyTargets = head->mCopyTargets;
    isCopyTarget = head->mIsCopyTarget;
    algoUnits = {head};
    mainAlgos = {algoStringToType(head->mMainAlgo)};
    {
        // The lock covers only the reading of the names; the frames have a mutex of their own,
        // taken below.
        std::lock_guard lock(head->mDependencyMutex);
        for (const AlgoUnitPtr& before : head->mDependency) flowDependency.push_back(before->mFuncName);
    }
    nextPipeline = head->mNextPipelines;
    VYN_LOGI(BLOCK, "%s's nextPipeline size: %d", pipelineName.c_str(), static_cast<int>(nextPipeline.size()));
    unitDescs = {{0, jobKindOf(head->mFuncType), 0, 0, {}}};

    DataTypeContainer& container = head->mDataContainer;
    std::lock_guard lock(container.mutex);
    const auto& frames = container.frames;
    dependencyNum = 1;
    // Without frames the entry has count 0 and thus awaits nothing. With three frames it has count
    // 3 and takes the exposure type of the first.
    dataDependency[0] = frames.empty()
                            ? DataFrame{DATA_TYPE_IGNORE, EV_TYPE_IGNORE, 0}
                            : DataFrame{container.getDataType(), frames[0].evType, static_cast<int32_t>(frames.size())};
    portNum = container.getPortNum();
    // A unit that awaits neither units nor frames starts in state 1, which is ready; otherwise it
    // starts at 0 and waits for updateDependency.
    proState = flowDependency.empty() && frames.empty();
}

bool ProcPipeline::operator==(const ProcPipeline& other) const {
    return !other.algoUnits.empty() && algoUnits.size() == other.algoUnits.size();
}

void ProcPipeline::printinfo() {
    std::string before;
    for (const std::string& name : flowDependency) before += "_" + name;
    VYN_LOGI(BLOCK, "%s 's dependency is %s, datadependency size %d, proState is%d", pipelineName.c_str(),
             before.c_str(), dataDependency[0].count, proState);
}

// Like the accessors below, this uses at(), which throws std::out_of_range for a bad index.
AlgoType ProcPipeline::getMainAlgo(int i) { return algoStringToType(algoUnits.at(i)->mMainAlgo); }

AlgoUnitFunc ProcPipeline::getAlgoUnitFuncPtr(int i) { return algoUnits.at(i)->mFunc; }

SubAlgoType ProcPipeline::getAlgoUnitSubAlgoType(int i) { return subAlgoName2Type(algoUnits.at(i)->mSubAlgoName); }

AlgoFuncType ProcPipeline::getAlgoType(int i) { return algoUnits.at(i)->mFuncType; }

std::shared_ptr<AlgoUnit> ProcPipeline::getAlgoUnit(int i) { return algoUnits.at(i); }

// This reads the descriptor, where a pipeline built from a unit has its type reduced by jobKindOf.
// getAlgoType gives the unit's own type, so the two can differ.
AlgoFuncType ProcPipeline::getFuncType(int i) { return static_cast<AlgoFuncType>(unitDescs.at(i).funcType); }

}  // namespace android::pipeline
