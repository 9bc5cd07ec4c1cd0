// What the waiting pipelines of a capture await: other pipelines by name, and frames by kind.

#include <pictral/VYNCaptureModeManager.h>

#include <pictral/VYNCoreLog.h>

#include <algorithm>

namespace android {

using pipeline::DataFrame;
using pipeline::ProcPipeline;

namespace {

int entryCount(const ProcPipeline& pipeline) {
    // The count is a plain member that may be changed after construction, so it is limited again
    // before it serves as a loop bound.
    return std::clamp<int>(pipeline.dependencyNum, 0, std::size(pipeline.dataDependency));
}

// A pipeline takes over the frames ("ports") of those before it that name it as their next one.
void takePorts(ProcPipeline& pipeline, const ProcPipeline& finished) {
    const char* name = pipeline.pipelineName.c_str();
    const char* from = finished.pipelineName.c_str();
    DataFrame& first = pipeline.dataDependency[0];
    // With no ports of its own, the pipeline takes the frame type and ports of the finished one.
    // Nothing is left to await, so all its entries count as satisfied.
    if (pipeline.portNum == 0) {
        first.count = 0;
        first.dataType = finished.dataDependency[0].dataType;
        pipeline.satisfyingNum = pipeline.dependencyNum;
        pipeline.portNum = finished.portNum;
        VYN_LOGD(BLOCK, "%s inherrit %s portNum %d", name, from, pipeline.portNum);
    } else if (first.dataType == DATA_TYPE_YUV || first.dataType == DATA_TYPE_IGNORE) {
        // For these types the finished pipeline's ports are deducted from the awaited frames. If 5
        // are awaited and 2 ports come, 3 remain; if 6 come, the result of -1 is stored as 0 and
        // the entries count as satisfied.
        const int remaining = first.count - finished.portNum;
        first.count = std::max(remaining, 0);
        if (remaining < 1) pipeline.satisfyingNum = pipeline.dependencyNum;
        VYN_LOGD(BLOCK, " %s update %s portNum %d, %s remain %d dataDependency", from, name, finished.portNum, name,
                 first.count);
    } else {
        pipeline.portNum += finished.portNum;
        VYN_LOGD(BLOCK, "%s add %s portNum %d, now is %d", name, from, finished.portNum, pipeline.portNum);
    }
}

void pipelineDone(ProcPipeline& pipeline, const ProcPipeline& finished) {
    auto& awaited = pipeline.flowDependency;
    const auto found = std::find(awaited.begin(), awaited.end(), finished.pipelineName);
    if (found != awaited.end()) {
        VYN_LOGD(BLOCK, "remove dependency %s", finished.pipelineName.c_str());
        // One occurrence is erased, so a name listed twice needs two pipelines of that name to
        // finish.
        awaited.erase(found);
    }
    const auto& next = finished.nextPipeline;
    // Ports pass only if the finished pipeline names this one as its next. Merely waiting for it
    // is not enough.
    if (std::find(next.begin(), next.end(), pipeline.pipelineName) != next.end()) takePorts(pipeline, finished);
}

void frameArrived(ProcPipeline& pipeline, const DataFrame& frame) {
    VYN_LOGD(BLOCK, "update dataType: %d, evType: %d ,count: %d", frame.dataType, frame.evType, frame.count);
    for (int i = 0; i < entryCount(pipeline); ++i) {
        DataFrame& awaited = pipeline.dataDependency[i];
        // An awaited entry of an ignored type accepts frames of any type, and an ignored exposure
        // accepts any exposure.
        const bool isKind = awaited.dataType == frame.dataType || awaited.dataType == DATA_TYPE_IGNORE ||
                            awaited.dataType == DATA_TYPE_IGNORE + 1;
        const bool isExposure = awaited.evType == EV_TYPE_IGNORE || awaited.evType == frame.evType;
        // The frame is deducted from every entry it fits, not just from the first. An entry that
        // has reached 0 stays there.
        if (awaited.count >= 1 && isKind && isExposure) awaited.count = std::max(awaited.count - frame.count, 0);
    }
}

// Entries that await nothing count from the first event on, whatever it was; ports may have satisfied more.
void countSatisfied(ProcPipeline& pipeline) {
    const int entries = entryCount(pipeline);
    const auto complete = std::count_if(pipeline.dataDependency, pipeline.dataDependency + entries,
                                        [](const DataFrame& awaited) { return awaited.count <= 0; });
    // Taking the larger value keeps what takePorts has set. With three entries at 0, 2 and 0 the
    // count gives 2, but a 3 set earlier remains.
    pipeline.satisfyingNum = std::max<int32_t>(pipeline.satisfyingNum, complete);
}

}  // namespace

bool VYNCaptureModeManager::checkDependency(ProcPipeline& pipeline, updateType type, DataFrame* frame,
                                            ProcPipeline* finished) {
    // An event of a known type that comes without its object changes nothing, and the pipeline is
    // then judged as it stands.
    if (type == UPDATE_PIPELINE_DONE && finished) {
        pipelineDone(pipeline, *finished);
        countSatisfied(pipeline);
    } else if (type == UPDATE_FRAME_ARRIVED && frame) {
        frameArrived(pipeline, *frame);
        countSatisfied(pipeline);
    } else if (type != UPDATE_PIPELINE_DONE && type != UPDATE_FRAME_ARRIVED) {
        VYN_LOGE(BLOCK, "invaild type: %d", type);
    }
    VYN_LOGD(BLOCK, "pipeline: %s, vec->size(): %lu, dataDenpendency[%d/%d]", pipeline.pipelineName.c_str(),
             static_cast<unsigned long>(pipeline.flowDependency.size()), pipeline.satisfyingNum,
             pipeline.dependencyNum);
    // Both conditions are needed: with no names left but one of two entries still waiting for
    // frames, the pipeline is not ready.
    return pipeline.flowDependency.empty() && pipeline.satisfyingNum == pipeline.dependencyNum;
}

int VYNCaptureModeManager::updateDependency(PictralData* data, updateType type, DataFrame* frame,
                                            ProcPipeline* finished) {
    // The lock is held for the whole pass, so two events cannot change the same counts at once.
    const std::lock_guard lock(mDependencyMutex);
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return -1;
    int readyNum = 0;
    for (ProcPipeline& pipeline : progress->mProcPipelineV) {
        // The event is applied inside checkDependency, and only to pipelines in state 0. One that
        // has become ready is left alone by later events and so is not reported ready twice.
        if (pipeline.proState != 0 || !checkDependency(pipeline, type, frame, finished)) continue;
        pipeline.proState = 1;
        VYN_LOGI(BLOCK, "procPipeline: %s is ready, readyNum: %d", pipeline.pipelineName.c_str(), ++readyNum);
    }
    // The result is 0 even when no pipeline became ready; -1 means that the capture was not found.
    return 0;
}

}  // namespace android
