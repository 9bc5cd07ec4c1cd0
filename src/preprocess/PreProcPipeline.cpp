/*
 * Runs the algorithm steps that a capture needs before its main processing. The dispatcher asks
 * the companion library for a topology, turns that into node types and fills a new pipeline with
 * nodes that all pipelines share. The pipeline runs its nodes one after the other and stops at a
 * failure or a cancel. As nodes are shared, each counts its users and is initialised and released
 * under its own mutex, while the cancelled flag belongs to the pipeline. Each addUser has to be
 * matched by one unInit, or the algorithm stays initialised.
 */
#include "preprocess/PreProcPipeline.h"

#include "algo/AlgoRun.h"
#include "base/VYNLibrary.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <unistd.h>

#include <utility>

namespace android::VYNPreProcessorCore {

namespace {

// The segmentation wants the reference frame in YUV.
bool developReference(PictralData& data) {
    AlgoInterface& algos = *data.pAlgoInterface;
    const IspUser user(algos, data);  // one more than the step itself: nobody may close it meanwhile
    int result;
    {
        const StageWatchdog watchdog(algos, VYN_TIMER_PROCESS);
        result = developRaw(algos, data);
    }
    if (result != 0) VYN_LOGE(PRE_PROC, "R2Y FAILED");
    return result == 0;
}

}  // namespace

// ---- nodes

PreProcPipelineNode::PreProcPipelineNode(PreProcAlgoNodeType type, const AlgoInterfaceFunc& algo)
    : mType(type), mAlgo(algo), mbLoadedSuccess(algo.init && algo.uninit && algo.process) {
    // A missing cancel entry doesn't count as a failed load; a node that offers cancelling tests
    // for it before the call.
    VYN_LOGI(PRE_PROC, "create, mbLoadedSuccess: %d", mbLoadedSuccess);
}

void PreProcPipelineNode::init(PictralData* data) {
    const std::lock_guard lock(mUseMutex);
    VYN_LOGI(PRE_PROC, "Node [%s]: init", preProcNodeName(mType));
    // An init that comes after the last user has left does nothing; otherwise nobody would be
    // there to release the algorithm.
    if (mUsers <= 0 || mIsInitialised || !mbLoadedSuccess) return;
    doInit(data);
    mIsInitialised = true;
}

void PreProcPipelineNode::unInit(PictralData* data) {
    const std::lock_guard lock(mUseMutex);
    VYN_LOGI(PRE_PROC, "Node [%s]: unInit", preProcNodeName(mType));
    // With two users the first call goes from 2 to 1 and returns, the second reaches 0 and
    // releases. The count never drops below 0 here. A user who is added during doUnInit waits for
    // the mutex in init and then initialises again.
    if ((mUsers > 0 && --mUsers > 0) || !mIsInitialised) return;
    doUnInit(data);
    mIsInitialised = false;
}

bool PreProcPipelineNode::process(PictralData* data) {
    VYN_LOGI(PRE_PROC, "Node [%s]: process", preProcNodeName(mType));
    // A missing algorithm counts as done, so that the pipeline goes on with its next step.
    if (!mbLoadedSuccess) return true;
    // Its own count keeps init from refusing and keeps another user's unInit from releasing the
    // algorithm during doProcess. Without other users the count goes from 0 to 1 and back, so the
    // algorithm is initialised and released for this run alone.
    addUser();
    init(data);
    bool isDone;
    {
        const StageWatchdog watchdog(*data->pAlgoInterface, VYN_TIMER_PROCESS);
        isDone = doProcess(data);
    }
    unInit(data);
    return isDone;
}

bool PreProcPipelineNode::cancel(PictralData* data) {
    VYN_LOGI(PRE_PROC, "Node [%s]: cancel", preProcNodeName(mType));
    // Doesn't take mUseMutex, so a cancel needn't wait for an init that holds it. The pipeline
    // passes null as data.
    return mbLoadedSuccess && doCancel(data);
}

int KelmarDepthPreProcNode::run(PictralData* data, int processType) {
    // One entry point serves all the steps, so the type has to be set in the data before each
    // call.
    setProcessType(*data, processType);
    return mAlgo.process(data);
}

void KelmarDepthPreProcNode::doInit(PictralData* data) {
    mAlgo.init(data);
    for (const int step : {46, 47}) run(data, step);  // check, then prepare the parameters
}

bool KelmarDepthPreProcNode::doProcess(PictralData* data) {
    for (const int step : {49, 52, 45}) run(data, step);  // both cameras' images, then the map
    return true;
}

// ---- the steps of a job

void PreProcPipeline::addUser() {
    // Takes no lock and so doesn't wait for a run. getPipeline adds the nodes before it hands the
    // pipeline out.
    for (const auto& node : mNodes) node->addUser();
}

void PreProcPipeline::unInit(PictralData* data) {
    // Waits for a run to end, so the users aren't taken back between two of its steps.
    const std::lock_guard lock(mRunMutex);
    VYN_LOGI(PRE_PROC, "E");
    for (const auto& node : mNodes) node->unInit(data);
}

PreProcResultType PreProcPipeline::process(PictralData* data) {
    const std::lock_guard lock(mRunMutex);
    VYN_LOGI(PRE_PROC, "Begin");
    for (const auto& node : mNodes) {
        // Seen before each step: a pipeline cancelled before its start runs no step and ends as
        // CANCELLED.
        if (mCancelled) break;
        const bool isSegmentation = node->getType() == PRE_PROC_NODE_SEGMENT;
        if (isSegmentation && !developReference(*data)) return PreProcResultType::FAILED;
        updateRunningNode(node.get());
        const bool isDone = node->process(data);
        updateRunningNode(nullptr);
        // A step that fails ends the run as FAILED even when a cancel made it fail.
        if (!isDone) {
            VYN_LOGI(PRE_PROC, "END FAILED");
            return PreProcResultType::FAILED;
        }
    }
    VYN_LOGI(PRE_PROC, "%s", mCancelled ? "END CANCEL" : "END SUCCESS");
    return mCancelled ? PreProcResultType::CANCELLED : PreProcResultType::SUCCESS;
}

void PreProcPipeline::updateRunningNode(PreProcPipelineNode* node) {
    // A mutex of its own, because process holds mRunMutex for the whole run and cancel would have
    // to wait for its end. Clearing the pointer also waits for a cancel that is still using the
    // node.
    const std::lock_guard lock(mNodeMutex);
    mRunningNode = node;
}

void PreProcPipeline::cancel() {
    const std::lock_guard lock(mNodeMutex);
    VYN_LOGI(PRE_PROC, "E");
    // Only the first call reaches the node. The flag is never taken back, so a cancelled pipeline
    // can't be run again.
    if (!mCancelled.exchange(true) && mRunningNode) mRunningNode->cancel(nullptr);
}

std::string PreProcPipeline::toString() const {
    std::string text = "PreProcPipeline: ";
    for (const auto& node : mNodes) text += std::string("[") + preProcNodeName(node->getType()) + "] ";
    return text;
}

// ---- what a capture needs

PreProcPipelineDispatcher::PreProcPipelineDispatcher(AlgoInterface* algos, void* algoLibrary) {
    quillalgos::getPreProcCaptureDecision* getDecision = nullptr;
    // Without the entry the decision stays null, nodesFor finds no topology and getPipeline
    // returns null.
    if (vynFindEntry(algoLibrary, "getPreProcCaptureDecision", getDecision)) {
        mpVynCaptureDecision = getDecision();
        VYN_LOGI(PRE_PROC, "mpVynCaptureDecision: %p", static_cast<void*>(mpVynCaptureDecision));
    } else {
        VYN_LOGE(PRE_PROC, "no function getPreProcCaptureDecision in libquillalgos.so! ABORT!!!");
    }
    if (algos)
        mAlgos = algos->getWrapperAlgoList();
    else
        VYN_LOGE(PRE_PROC, "invalid algo interface!");
}

PreProcPipelineDispatcher::~PreProcPipelineDispatcher() { VYN_DELETE(mpVynCaptureDecision); }

std::vector<PreProcAlgoNodeType> PreProcPipelineDispatcher::convertSerialTopo(
    const pipeline::ProcPipelineC& topology) const {
    std::vector<PreProcAlgoNodeType> types;
    for (const pipeline::algolistKeyValueS& unit : topology.unitDescs) {
        // A key of 0 ends the list; units behind it are ignored.
        if (unit.key == 0) break;
        if (unit.key == SUB_ALGO_STEP_KELMAR_SEGMENT)
            types.push_back(PRE_PROC_NODE_SEGMENT);
        else
            VYN_LOGE(PRE_PROC, "add an unRegistered node! ABORT!!!");
    }
    return types;
}

std::shared_ptr<PreProcPipelineNode> PreProcPipelineDispatcher::registerNode(PreProcAlgoNodeType type) {
    const std::lock_guard lock(mMutex);
    // The lookup adds an empty entry for a new type. If the list of algorithms is too short, the
    // entry stays empty, null is returned and the next call tries again.
    std::shared_ptr<PreProcPipelineNode>& node = mNodes[type];
    if (!node && mAlgos.size() > ALGO_TYPE_KELMAR_SEGMENT) {
        VYN_LOGI(PRE_PROC, "createNode: %s", preProcNodeName(type));
        node = std::make_shared<KelmarSegPreProcNode>(type, mAlgos[ALGO_TYPE_KELMAR_SEGMENT]);
    }
    return node;
}

std::vector<std::shared_ptr<PreProcPipelineNode>> PreProcPipelineDispatcher::nodesFor(PictralData* data) {
    const pipeline::ProcPipelineC* topology = mpVynCaptureDecision ? mpVynCaptureDecision->topology(data) : nullptr;
    std::vector<std::shared_ptr<PreProcPipelineNode>> nodes;
    if (!topology) {
        VYN_LOGE(PRE_PROC, "[ PreProcPipelineDispatcher ] not support mode");
        return nodes;
    }
    // A type without a node is left out, and the order of the topology is kept.
    for (const PreProcAlgoNodeType type : convertSerialTopo(*topology))
        if (auto node = registerNode(type)) nodes.push_back(std::move(node));
    return nodes;
}

std::shared_ptr<PreProcPipeline> PreProcPipelineDispatcher::getPipeline(PictralData* data) {
    auto nodes = nodesFor(data);
    if (nodes.empty()) return nullptr;
    auto pipeline = std::make_shared<PreProcPipeline>();
    for (auto& node : nodes) pipeline->addNode(std::move(node));
    return pipeline;
}

}  // namespace android::VYNPreProcessorCore
