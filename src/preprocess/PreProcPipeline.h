#pragma once

#include <pictral/AlgoInterface.h>
#include <pictral/PictralData.h>
#include <pictral/VYNPreProcessorResult.h>
#include <pictral/companion/quillalgos.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace android::VYNPreProcessorCore {

enum class PreProcResultType : int32_t { SUCCESS, FAILED, CANCELLED };

// One step of the pre-processing: an algorithm of the companion library. One object serves all jobs, so it counts its
// users: the algorithm is initialised for the first one and released after the last one.
class PreProcPipelineNode {
public:
    PreProcPipelineNode(PreProcAlgoNodeType type, const AlgoInterfaceFunc& algo);
    virtual ~PreProcPipelineNode() = default;
    PreProcPipelineNode(const PreProcPipelineNode&) = delete;
    PreProcPipelineNode& operator=(const PreProcPipelineNode&) = delete;

    void addUser() { ++mUsers; }       // at once; unInit takes it back
    void init(PictralData* data);      // unless that is done, or nobody uses it any longer
    void unInit(PictralData* data);
    bool process(PictralData* data);  // is a user itself meanwhile
    bool cancel(PictralData* data);
    PreProcAlgoNodeType getType() const { return mType; }

protected:
    virtual void doInit(PictralData* data) = 0;
    virtual bool doProcess(PictralData* data) = 0;
    virtual void doUnInit(PictralData* data) = 0;
    virtual bool doCancel(PictralData* data) = 0;

    const PreProcAlgoNodeType mType;
    const AlgoInterfaceFunc mAlgo;
    const bool mbLoadedSuccess;  // the library offers the algorithm; without it the node does nothing

private:
    std::atomic<int> mUsers{0};
    std::mutex mUseMutex;  // over mIsInitialised, held while that changes
    bool mIsInitialised = false;
};

// People, hair and pets.
class KelmarSegPreProcNode : public PreProcPipelineNode {
public:
    using PreProcPipelineNode::PreProcPipelineNode;

protected:
    void doInit(PictralData* data) override { mAlgo.init(data); }
    bool doProcess(PictralData* data) override { return mAlgo.process(data) == 0; }
    void doUnInit(PictralData* data) override { mAlgo.uninit(data); }
    bool doCancel(PictralData*) override { return false; }  // it can't be interrupted
};

// Depth, in the steps of the bokeh algorithm. No topology asks for it yet.
class KelmarDepthPreProcNode : public PreProcPipelineNode {
public:
    using PreProcPipelineNode::PreProcPipelineNode;

protected:
    void doInit(PictralData* data) override;
    bool doProcess(PictralData* data) override;
    void doUnInit(PictralData* data) override { mAlgo.uninit(data); }
    bool doCancel(PictralData* data) override { return mAlgo.cancel && mAlgo.cancel(data) != 0; }

private:
    int run(PictralData* data, int processType);
};

// The steps of one job.
class PreProcPipeline {
public:
    void addNode(std::shared_ptr<PreProcPipelineNode> node) { mNodes.push_back(std::move(node)); }
    void addUser();  // of each step; unInit takes it back
    void unInit(PictralData* data);
    PreProcResultType process(PictralData* data);
    void cancel();  // the run notices before and after each step
    bool isSetCancelled() const { return mCancelled; }
    std::string toString() const;

private:
    void updateRunningNode(PreProcPipelineNode* node);

    std::atomic<bool> mCancelled{false};
    std::vector<std::shared_ptr<PreProcPipelineNode>> mNodes;
    std::mutex mRunMutex;   // held through a run
    std::mutex mNodeMutex;  // over mRunningNode
    PreProcPipelineNode* mRunningNode = nullptr;
};

// Asks the companion library which steps a capture needs.
class PreProcPipelineDispatcher {
public:
    PreProcPipelineDispatcher(AlgoInterface* algos, void* algoLibrary);
    ~PreProcPipelineDispatcher();
    PreProcPipelineDispatcher(const PreProcPipelineDispatcher&) = delete;
    PreProcPipelineDispatcher& operator=(const PreProcPipelineDispatcher&) = delete;

    // Ready to be initialised, which takes long; none when the capture needs no step.
    std::shared_ptr<PreProcPipeline> getPipeline(PictralData* data);
    std::vector<std::shared_ptr<PreProcPipelineNode>> nodesFor(PictralData* data);

private:
    std::vector<PreProcAlgoNodeType> convertSerialTopo(const pipeline::ProcPipelineC& topology) const;
    std::shared_ptr<PreProcPipelineNode> registerNode(PreProcAlgoNodeType type);

    CaptureDecision* mpVynCaptureDecision = nullptr;  // owned
    std::vector<AlgoInterfaceFunc> mAlgos;
    std::mutex mMutex;  // over mNodes
    std::map<PreProcAlgoNodeType, std::shared_ptr<PreProcPipelineNode>> mNodes;
};

}  // namespace android::VYNPreProcessorCore
