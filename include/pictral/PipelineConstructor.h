#pragma once

#include <pictral/AlgoUnit.h>

#include <string>
#include <vector>

namespace android::pipeline {

// For companion libraries; the library itself runs the pipelines that it is given. Builds the graph of a capture's
// algorithm units from its list of sub-algorithms and the registered unit makers.
// Adjust it, call createPipeline once, make one ProcPipeline of each unit, then destroy it: that cuts the links between
// the units.
class PICTRAL_API PipelineConstructor {
public:
    PipelineConstructor(std::vector<std::string>& algoList, PictralData* data);
    ~PipelineConstructor();
    PipelineConstructor(const PipelineConstructor&) = delete;
    PipelineConstructor& operator=(const PipelineConstructor&) = delete;

    void classifyAlgoUnit(int capMode);
    void algoUnitInsert(AlgoUnitMap& units, const AlgoUnitPtr& unit);
    void printAlgoUnitInfo(AlgoUnitMap& units, std::string title);
    std::vector<AlgoUnitPtr>& getAlgoUnitSpListBySubAlgoName(std::string& subAlgoName);
    void initEndCaptureUnit();
    void setEndCaptureDependency(AlgoUnitPtr unit);
    void setEndCaptureDataType(DataType type);
    void clearDataDependency(AlgoUnitMap& units);
    void setRemoveAlgoUnitList(std::vector<std::string>& names);
    void modifyAlgoInfo(const std::vector<std::string>& names);
    void removeAlgoUnit(AlgoUnitMap& units, const std::string& name);
    void removeAlgoUnitFromDependency(std::vector<AlgoUnitPtr>& list, const std::string& name);
    bool needCopyFrame(const AlgoUnitPtr& unit, const AlgoUnitPtr& w);
    AlgoUnitPtr getCopyFromAlgoUnit(const std::vector<AlgoUnitPtr>& list);
    bool needToSetCopyTarget(const AlgoUnitPtr& unit);
    int addCopyFrameToNode(const AlgoUnitPtr& unit, const AlgoUnitPtr& w);
    void updateNegativeTime(const std::string& algoFlag, const AlgoUnitPtr& unit, int& time);
    void printPipeline();

    void createPipeline(AlgoUnitMap& out);
    void linkWAlgoUnit();
    void linkAreaUnit();
    void linkRAlgoUnit();
    int parallelAlgoUnit(const AlgoUnitPtr& w, const AlgoUnitPtr& unit);

private:
    // The time by which the last placed unit outlasts its partner.
    struct Excess {
        std::string partner;
        AlgoUnitPtr unit;
        int time = 0;
    };
    void fillExecuteArea(const AlgoUnitPtr& unit);
    int runBeside(const AlgoUnitPtr& unit, const AlgoUnitPtr& w);

    std::vector<std::string> mAlgoList;
    std::vector<std::string> mRemoveAlgoUnitList;
    bool mNeedCallAddFrame = true;
    AlgoUnitMap mWAlgoMap;      // units that change the frame
    AlgoUnitMap mRAlgoMap;      // units that only read it
    AlgoUnitMap mTotalUsedMap;  // all
    AlgoUnitMap mFaceMap;       // those that change faces
    AlgoUnitPtr mEndCaptureUnit;
};

}  // namespace android::pipeline
