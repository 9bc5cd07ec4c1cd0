// The start of a capture and its frames, on the capture manager's worker; and the dispatch of pipelines that became
// ready, which also runs at the end of each job.

#include <pictral/VYNCaptureModeManager.h>

#include "base/AutoTimeCalculater.h"
#include "base/VYNDeferJobBoostMgr.h"
#include "base/VYNErrorCode.h"
#include "base/VYNMemMonitor.h"
#include "capture/CaptureThreads.h"
#include "model/CaptureKind.h"
#include "model/Names.h"
#include "model/SloganBlocks.h"

#include <pictral/FrameKeepers.h>
#include <pictral/VYNCaptureAlgoTriggerProxy.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace android {

using pipeline::DataFrame;
using pipeline::ProcPipeline;

namespace {

constexpr char kTimeLabel[] = "parallel_proc_unit_";
constexpr int kFrameworkError = 10000, kNoSlot = 102, kFrameNotAdded = 103;

bool isIdle(VYNThreadPool* pool) { return pool && pool->start() && pool->isJobEmpty() && !pool->getState(); }

AlgoCaptureProcessDataInfo* logFound(AlgoCaptureProcessDataInfo* progress, const char* key, long long value,
                                     const char* caller) {
    VYN_LOG_AS(INFO, LOGIC, caller, "found captureProcessDataInfo=%p, mPictralData=%p, %s=%lld", progress,
               progress->mPictralData, key, value);
    return progress;
}

void collectReady(AlgoCaptureProcessDataInfo& progress) {
    auto& waiting = progress.mProcPipelineV;
    const auto ready = std::stable_partition(waiting.begin(), waiting.end(),
                                             [](const ProcPipeline& pipeline) { return pipeline.proState != 1; });
    for (auto pipeline = ready; pipeline != waiting.end(); ++pipeline) {
        VYN_LOG_AS(INFO, LOGIC, "getReadyPipelines", "move %s to ready pipeline list", pipeline->pipelineName.c_str());
        progress.mReadyPipelines.push_back(std::move(*pipeline));
    }
    waiting.erase(ready, waiting.end());
    VYN_LOG_AS(INFO, LOGIC, "getReadyPipelines", "readyPipeline size: %zu, procPipeline size: %zu",
               progress.mReadyPipelines.size(), waiting.size());
}

bool isInProgress(const std::pair<const uint64_t, AlgoCaptureProcessDataInfo*>& entry) {
    return entry.second->mReprocessStage == 0 || !entry.second->mSecondStage;
}

}  // namespace

// ---- captures in progress

size_t VYNCaptureModeManager::trackedCaptures() {
    const std::lock_guard lock(mDataInfoMutex);
    return std::count_if(mDataInfoBySeqIdMap.begin(), mDataInfoBySeqIdMap.end(), isInProgress);
}

std::optional<PictralHead> VYNCaptureModeManager::takeSecondStage(long long identity) {
    const std::lock_guard lock(mDataInfoMutex);
    const auto found = std::find_if(mDataInfoBySeqIdMap.rbegin(), mDataInfoBySeqIdMap.rend(), [&](const auto& entry) {
        const auto& stage = entry.second->mSecondStage;
        return stage && isSameCapture(identity, stage->identity);
    });
    if (found == mDataInfoBySeqIdMap.rend()) return std::nullopt;
    return std::exchange(found->second->mSecondStage, std::nullopt);
}

bool VYNCaptureModeManager::hasCaptures() {
    const std::lock_guard lock(mDataInfoMutex);
    return std::any_of(mAlgoCaptureProcessDataInfoMap.begin(), mAlgoCaptureProcessDataInfoMap.end(),
                       [](const auto& entry) { return !entry.second->mPictralData; }) ||
           std::any_of(mDataInfoBySeqIdMap.begin(), mDataInfoBySeqIdMap.end(), isInProgress);
}

AlgoCaptureProcessDataInfo* VYNCaptureModeManager::getAlgoCaptureProcessDataInfo(long long identity) {
    const std::lock_guard lock(mDataInfoMutex);
    const auto found = mAlgoCaptureProcessDataInfoMap.find(identity);
    if (found != mAlgoCaptureProcessDataInfoMap.end()) return logFound(found->second, "identity", identity, __func__);
    VYN_LOGE(LOGIC, "not found captureProcessDataInfo, identity=%lld", identity);
    return nullptr;
}

AlgoCaptureProcessDataInfo* VYNCaptureModeManager::getAlgoCaptureProcessDataInfoBySeqId(unsigned long long sequenceId) {
    const std::lock_guard lock(mDataInfoMutex);
    const auto found = mDataInfoBySeqIdMap.find(sequenceId);
    if (found != mDataInfoBySeqIdMap.end())
        return logFound(found->second, "sequenceId", static_cast<long long>(sequenceId), __func__);
    VYN_LOGE(LOGIC, "not found captureProcessDataInfo, sequenceId=%lld", static_cast<long long>(sequenceId));
    return nullptr;
}

AlgoCaptureProcessDataInfo* VYNCaptureModeManager::getAlgoCaptureProcessDataInfo(PictralData* data) {
    if (!data) return nullptr;
    Progress* const progress = data->identity != 0 ? getAlgoCaptureProcessDataInfo(data->identity) : nullptr;
    return progress ? progress : getAlgoCaptureProcessDataInfoBySeqId(data->captureSequenceId);
}

AlgoCaptureProcessDataInfo* VYNCaptureModeManager::findWithCopy(PictralData* data, const char* caller) {
    Progress* const progress = getAlgoCaptureProcessDataInfo(data);
    if (progress && progress->mPictralData) return progress;
    VYN_LOG_AS(ERROR, LOGIC, caller, "mPictralData is null, identity=%lld",
               static_cast<long long>(data ? data->identity : 0));
    return nullptr;
}

AlgoCaptureProcessDataInfo* VYNCaptureModeManager::createCaptureProcessDataIfNeed(long long identity, VYNCapMode mode) {
    const std::lock_guard lock(mDataInfoMutex);
    const auto known = mAlgoCaptureProcessDataInfoMap.find(identity);
    Progress* progress = known != mAlgoCaptureProcessDataInfoMap.end() ? known->second : nullptr;
    if (progress) {
        logFound(progress, "identity", identity, __func__);
    } else {
        progress = VYN_NEW(Progress);
        progress->identity = identity;
        progress->mVYNParalParamMgr = VYN_NEW(VYNParalParamMgr);
        progress->mVYNCapBufferMgr = VYN_NEW(VYNCapBufferMgr);
        progress->mTotalProcTimer = VYN_NEW(AutoTimeCalculater, "totalProcTimer", 20, 0);
        if (identity >= 1) {
            mAlgoCaptureProcessDataInfoMap[identity] = progress;
            if (!isParallelMode(mode) && mAlgoInterfacePtr) {
                mAlgoInterfacePtr->addAlgoCaptureProcessDataByIdentity(identity, progress);
                progress->mInAlgoRegistry = true;
            }
        }
        VYN_LOGI(LOGIC, "create captureProcessDataInfo=%p", progress);
    }
    progress->isParallelMode = isParallelMode(mode);
    return progress;
}

// A second stage keeps the progress of the first.
AlgoCaptureProcessDataInfo* VYNCaptureModeManager::openProgress(PictralData& data) {
    const uint64_t sequenceId = data.captureSequenceId;
    Progress* progress = nullptr;
    {
        const std::lock_guard lock(mDataInfoMutex);
        const auto known = mDataInfoBySeqIdMap.find(sequenceId);
        if (known != mDataInfoBySeqIdMap.end()) {
            progress = known->second;
            progress->isParallelMode = isParallelMode(data.capMode);
            if (data.identity >= 1) mAlgoCaptureProcessDataInfoMap.emplace(data.identity, progress);
        }
    }
    if (!progress) progress = createCaptureProcessDataIfNeed(data.identity, data.capMode);
    choosePool(*progress, sequenceId);
    {
        const std::lock_guard lock(mDataInfoMutex);
        mDataInfoBySeqIdMap[sequenceId] = progress;
        VYN_LOGI(LOGIC, "add captureProcessDataInfo=%p to mDataInfoBySeqIdMap, identity=%lld, sequenceId=%llu",
                 progress, static_cast<long long>(data.identity), static_cast<unsigned long long>(sequenceId));
    }
    if (!isParallelMode(data.capMode) && mAlgoInterfacePtr) {
        mAlgoInterfacePtr->addAlgoCaptureProcessDataBySeqId(sequenceId, progress);
        progress->mInAlgoRegistry = true;
    }
    if (auto* trigger = VYNCaptureAlgoTriggerProxy::getInstance()->getAlgoTriggerInterface())
        trigger->onCaptureStart(&data);
    return progress;
}

// A capture keeps its pool: a second stage must not take another one. When no further thread can be started, the
// manager's pool serves several captures.
void VYNCaptureModeManager::choosePool(Progress& progress, uint64_t sequenceId) {
    if (progress.mThreadPool) return;
    if (isIdle(mpThreadMgr)) {
        progress.mThreadPool = mpThreadMgr;
        return;
    }
    if (!mp2ndThreadMgr) Create2ndThreadPool();
    if (isIdle(mp2ndThreadMgr)) {
        progress.mThreadPool = mp2ndThreadMgr;
        return;
    }
    progress.CreateNewThreadPool(sequenceId);
    if (progress.mThreadPool->start() || !mpThreadMgr) return;
    VYN_DELETE(progress.mThreadPool);
    progress.mCreateNewThreadPool = false;
    progress.mThreadPool = mpThreadMgr;
}

void VYNCaptureModeManager::Create2ndThreadPool() {
    mp2ndThreadMgr = VYN_NEW(VYNThreadPool, captureThreads(), SECOND_CAP_MGR_THREAD_POOL_TAG);
    VYN_LOGI(LOGIC, "mp2ndThreadMgr=%p", mp2ndThreadMgr);
}

// ---- start

void VYNCaptureModeManager::startCapture(void* data) {
    if (data) begin(*static_cast<PictralData*>(data), false);
}

void VYNCaptureModeManager::begin(PictralData& data, bool secondStage) {
    VYN_TRACE("startCapture");
    Progress& progress = *openProgress(data);
    waitForJobs(progress);
    if (isParallelMode(data.capMode)) VYNMemMonitor::getInstance().prepareEnv(&data);
    progress.mTotalProcTimer->reset();
    VYN_LOGI(LOGIC, "%sstartCapture time: %d ms", kTimeLabel, progress.mTotalProcTimer->getTimeConsume());
    progress.mVYNParalParamMgr->mCapMode = data.capMode;
    progress.mVYNCapBufferMgr->reset();
    progress.releaseSimulationInput();
    {
        const std::lock_guard lock(mDataInfoMutex);
        progress.mReprocessStage = secondStage;
        progress.mSecondStage.reset();
    }
    progress.mSecondStageRuns = secondStage;
    progress.mDelivered = false;
    if (mDisablePipeline == 0) getPipelinesList(&data);
    progress.mCapVisualEnable = data.param("picture_visualization_enable", false);
    VYN_LOGD(LOGIC, "mPictralData: %p, noPipeline: %d, mCapVisualEnable: %d", progress.mPictralData, mDisablePipeline,
             progress.mCapVisualEnable);

    renewCopy(progress, data);
    PictralData& copy = *progress.mPictralData;
    copy.mfnrFrameNum = data.param("capture_mfnr_num", data.mfnrFrameNum);  // a burst's later picture has no start
    copy.hdrDecisionIndex = data.param("hdr_decision_index", data.hdrDecisionIndex);
    updateCaptureFrameNum(&data);
    if (mAlgoInterfacePtr) copy.ispDeviceMgr = mAlgoInterfacePtr->getIspDeviceMgr();
    addDeferJobParams(copy);
    VYN_LOGI(LOGIC, "renew PictralData: %p, pParamsHolder: %p, pAlgoInterface: %p", &copy, copy.pParamsHolder,
             copy.pAlgoInterface);
    if (auto* trigger = VYNCaptureAlgoTriggerProxy::getInstance()->getAlgoTriggerInterface())
        trigger->onCaptureRecord(&progress);
    mDeferJobSchedGroupFlag.reset();
    const std::lock_guard lock(mDispatchMutex);
    dispatch(progress);
}

// A stop request may be looking at the former copy, hence both mutexes.
void VYNCaptureModeManager::renewCopy(Progress& progress, PictralData& data) {
    PictralData* copy = VYN_NEW(PictralData, &data);
    copy->clearInputs();
    copy->appInputImages.clear();
    copy->preSentFrames.reserve(kMaxInputFrames);  // pipelines read the list while it grows
    copy->allocSideRecords();
    copy->groupInfo = VYN_NEW(GroupPhotoInfo);
    {
        const std::scoped_lock lock(mDeferJobMutex, mDataInfoMutex);
        std::swap(progress.mPictralData, copy);
    }
    VYN_DELETE(copy);
}

void VYNCaptureModeManager::addDeferJobParams(PictralData& copy) {
    constexpr int kDefaultLevel = 5;
    if (!copy.pParamsHolder) return;
    const bool isBoosted = copy.param("capture_job_type", -1) == 1 && copy.param("job_level", kDefaultLevel) == 1 &&
                           VYNDeferJobThreadPolicy::isL1JobThreadSwitchEnable();
    copy.pParamsHolder->set("job_l1_boost", isBoosted);
    copy.pParamsHolder->set(
        "algo_defer_boost_impl_ptr",
        reinterpret_cast<intptr_t>(static_cast<IVYNDeferJobBoostRegistry*>(VYNDeferJobBoostMgr::getInstance())));
}

int VYNCaptureModeManager::getPipelinesList(PictralData* data) {
    Progress* const progress = getAlgoCaptureProcessDataInfoBySeqId(data->captureSequenceId);
    if (!progress) {
        VYN_LOGE(LOGIC, "captureProcessDataInfo is null, captureSequenceId=%llu",
                 static_cast<unsigned long long>(data->captureSequenceId));
        return -1;
    }
    std::vector<ProcPipeline> left, pipelines;
    {
        const std::lock_guard lock(mDispatchMutex);
        left.swap(progress->mProcPipelineV);
        if (!left.empty()) progress->mReadyPipelines.clear();
    }
    if (!left.empty()) {
        VYN_LOGI(LOGIC, "previous pipeline not complete, size: %d, clear it", static_cast<int>(left.size()));
        if (mPipelineMgrPtr) mPipelineMgrPtr->reportUnfinished(&left);
    }
    if (!mPipelineMgrPtr) return 0;
    mPipelineMgrPtr->getPipelines(data, &pipelines);

    for (ProcPipeline& pipeline : pipelines) {
        for (int i = 0; i < static_cast<int>(pipeline.unitDescs.size()); ++i) {
            if (pipeline.getAlgoType(i) == ALGO_FUNC_UNINIT) {
                const std::string name = subAlgoType2String(pipeline.getAlgoUnitSubAlgoType(i));
                const ReleaseFunc release = pipeline.getAlgoUnitFuncPtr(i);
                VYN_LOGI(LOGIC, "uninit algo: %s, addr: %p algoIndex %d", name.c_str(),
                         reinterpret_cast<void*>(release), i);
                const std::lock_guard lock(mReleaseFuncMutex);
                mUninitAlgoUnitList[name] = release;
            }
            if (pipeline.unitDescs[i].processType != PROCESS_TYPE_START_NEXT_JOB) continue;
            progress->mStartNextJob = true;
            VYN_LOGI(LOGIC, "StartNextJob: pipeline=%s, processType=%d, captureProcessDataInfo=%p",
                     pipeline.pipelineName.c_str(), pipeline.unitDescs[i].processType, progress);
        }
    }
    const std::lock_guard lock(mDispatchMutex);
    progress->mProcPipelineV = std::move(pipelines);
    return 0;
}

bool VYNCaptureModeManager::hasPipelines(VYNCapMode mode) { return isParallelMode(mode); }

// Portraits and fusion take a frame of a second camera with each frame.
int VYNCaptureModeManager::expectedFrames(const PictralData& data) {
    constexpr int kOneCamera[] = {FEATURE_TYPE_TR2D, FEATURE_TYPE_TRIZ2D, FEATURE_TYPE_TRFB2D, FEATURE_TYPE_TRIZ2DQBC,
                                  FEATURE_TYPE_EDOF2D};
    const auto isListed = [&data](AlgoType type) {
        return std::find(data.algoFlag.begin(), data.algoFlag.end(), type) != data.algoFlag.end();
    };
    const int feature = data.param("capture_feature_type", 0);
    const bool isOneCamera = std::find(std::begin(kOneCamera), std::end(kOneCamera), feature) != std::end(kOneCamera);
    const bool isFusion = isListed(ALGO_TYPE_FUSION);
    bool isDouble = isFusion;
    if (data.capMode == CAP_MODE_PORTRAIT && (!isOneCamera || isFusion)) isDouble = !isListed(ALGO_TYPE_MOTION_BLUR);
    return std::min(data.frameNum * (isDouble ? 2 : 1), kMaxInputFrames);
}

int VYNCaptureModeManager::updateCaptureFrameNum(PictralData* data) {
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return -1;
    progress->mPictralData->frameNum = expectedFrames(*data);
    VYN_LOGI(LOGIC, "frameNum: %d", progress->mPictralData->frameNum);
    return 0;
}

// ---- dispatch

int VYNCaptureModeManager::getReadyPipelines(PictralData* data) {
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return -1;
    collectReady(*progress);
    return 0;
}

int VYNCaptureModeManager::dispatchReadyPipelines(PictralData* data) {
    if (Progress* const progress = findWithCopy(data, __func__)) dispatch(*progress);
    return 0;
}

// Needs mDispatchMutex. A job counts from here on, so that the end of the capture waits for it.
void VYNCaptureModeManager::dispatch(Progress& progress) {
    collectReady(progress);
    std::vector<ProcPipeline> kept;
    for (ProcPipeline& pipeline : std::exchange(progress.mReadyPipelines, {})) {
        VYN_LOGI(LOGIC, "pipeline name: %s, state: %d", pipeline.pipelineName.c_str(), pipeline.proState);
        if (pipeline.proState != 1 || !progress.mThreadPool) {
            kept.push_back(std::move(pipeline));
            continue;
        }
        const int priority = pipeline.pipelineName == "hrNotifyNextJob" ? 1 : 2;
        auto* const job = VYN_NEW(ParallelParam);
        job->data = progress.mPictralData;
        job->pipeline = std::move(pipeline);
        job->progress = &progress;
        VYN_LOGI(LOGIC, "post job %s pParam: %p", job->pipeline.pipelineName.c_str(), job);
        {
            const std::lock_guard lock(progress.mJobsMutex);
            ++progress.mPostedJobs;
        }
        progress.mThreadPool->postJob(priority, workRoutineWrapper, static_cast<void*>(job), static_cast<void*>(this));
    }
    progress.mReadyPipelines = std::move(kept);
}

int VYNCaptureModeManager::updatePipeline(PictralData* data, updateType type, DataFrame* frame,
                                          ProcPipeline* finished) {
    const std::lock_guard lock(mDispatchMutex);
    updateDependency(data, type, frame, finished);
    return dispatchReadyPipelines(data);
}

// Steps of a capture that no unit runs count as pipelines, too.
int VYNCaptureModeManager::completePseudoPipeline(PictralData* data, const std::string& name) {
    ProcPipeline step;
    step.pipelineName = name;
    return updatePipeline(data, UPDATE_PIPELINE_DONE, nullptr, &step);
}

bool VYNCaptureModeManager::hasJobs(Progress& progress) {
    const std::lock_guard lock(progress.mJobsMutex);
    return progress.mPostedJobs > 0;
}

void VYNCaptureModeManager::waitForJobs(Progress& progress) {
    std::unique_lock lock(progress.mJobsMutex);
    progress.mJobsDone.wait(lock, [&progress] { return progress.mPostedJobs == 0; });
}

// ---- frames

bool VYNCaptureModeManager::isReprocCapture(PictralData* data) {
    const Progress* const progress = getAlgoCaptureProcessDataInfo(data);
    return progress && progress->mReprocessStage != 0 && needReprocess(data);
}

bool VYNCaptureModeManager::addFrameBuff(void* command) {
    VYN_TRACE("addFrameBuff");
    auto* const data = static_cast<PictralData*>(command);
    if (!data) {
        VYN_LOGE(LOGIC, "pProcData: %p is nullptr", command);
        return false;
    }
    Progress* progress = getAlgoCaptureProcessDataInfoBySeqId(data->captureSequenceId);
    if (!progress)
        VYN_LOGE(LOGIC, "captureProcessDataInfo is null, identity=%lld", static_cast<long long>(data->identity));
    const bool isBurst = data->param("burst_shot", false);
    VYN_LOGI(LOGIC, "bBurstCapture: %d, captureProcessDataInfo: %p", isBurst, progress);
    if (!progress && isBurst)
        begin(*data, false);
    else if (progress && progress->mReprocessStage != 0 && !progress->mSecondStageRuns && progress->mPictralData &&
             needReprocess(progress->mPictralData))
        begin(*data, true);

    const int role = data->vynInputBuff[0].role, masterRole = data->param("master_role", 0);
    const VYNBufferInfo* const slot = saveFrame(data);
    progress = getAlgoCaptureProcessDataInfoBySeqId(data->captureSequenceId);
    if (progress)
        VYN_LOGI(LOGIC, "%saddFrameBuff%d_role(%d) time: %d ms", kTimeLabel,
                 progress->mVYNCapBufferMgr->getBufferNum(CAMERA_TYPE_BOTH) - isCompanionRole(role), role,
                 progress->mTotalProcTimer->getTimeConsume());
    if (!slot || !progress) {
        VYN_LOGE(LOGIC, "pBufferInfo , VYN_MEM_HARDWARE_ALLOCATE failed");
        VYNErrorCode::setErrorCode(ERROR_MAP_FRAMEWORK, kFrameworkError, kFrameNotAdded, true);
        return true;
    }
    countFrame(*progress, *slot, role, masterRole);
    return true;
}

// Each image counts once: those of the master camera when their tuning data is there, too, if it is awaited.
void VYNCaptureModeManager::countFrame(Progress& progress, const VYNBufferInfo& slot, int arrivedRole, int masterRole) {
    const bool needsTuning = progress.mPictralData->param("is_tuning_data", false) && slot.role == masterRole;
    VYN_LOGI(LOGIC,
             "update data dependency, isNeedIspTuning:%d, pBufferInfo->tdataBuffer: %p, masterrole: %d, role: %d",
             needsTuning, slot.tdataBuffer, masterRole, slot.role);
    const bool isComplete = slot.imageBuffer && (!needsTuning || slot.tdataBuffer);
    const bool isLastPart = needsTuning ? arrivedRole != IMAGE_ROLE_AI_DEPTH : !isCompanionRole(arrivedRole);
    if (!isComplete || !isLastPart) return;
    DataFrame frame{slot.dataType, slot.evType, 1};
    VYN_LOGI(LOGIC, "update data dependency, datatype: %d, evtype: %d, count: %d", frame.dataType, frame.evType,
             frame.count);
    updatePipeline(progress.mPictralData, UPDATE_FRAME_ARRIVED, &frame, nullptr);
}

// The slot that took the frame over; null when the frame stays with its own record.
VYNBufferInfo* VYNCaptureModeManager::saveFrame(PictralData* data) {
    Progress* const progress = getAlgoCaptureProcessDataInfoBySeqId(data->captureSequenceId);
    if (!progress || !progress->mPictralData) {
        VYN_LOGE(LOGIC, "mPictralData is null, identity=%lld", static_cast<long long>(data->identity));
        return nullptr;
    }
    if (mDebugMode == DEBUG_MODE_SIMULATION) loadSimulateData(data);
    PictralData& copy = *progress->mPictralData;
    VYNCapBufferMgr& frames = *progress->mVYNCapBufferMgr;
    VYNBufferInfo* slot = frames.addBuffer(&copy, data, 0);
    if (!slot) {
        VYN_LOGE(LOGIC, "pBufferInfo: %p is null, addBuffer fail!", slot);
        VYNErrorCode::setErrorCode(ERROR_MAP_FRAMEWORK, kFrameworkError, kNoSlot, true);
        return nullptr;
    }
    VYN_LOGI(LOGIC, "pImgBuffer: %p, logicMetadata: %p, physicMetadata: %p", data->vynInputBuff[0].imageBuffer,
             data->logicMetadata[0], data->physicMetadata[0]);
    if (!hasJobs(*progress))
        updateCaptureParams(&copy, data);
    else if (copy.pParamsHolder && data->pParamsHolder)
        copy.pParamsHolder->update(*data->pParamsHolder);  // the jobs read the rest
    data->clearInputs();
    const bool isLast = frames.getBufferNum(CAMERA_TYPE_BOTH) >= copy.frameNum;
    if (isLast && frames.getBufferNum(CAMERA_TYPE_MASTER) == 0 && !hasJobs(*progress))
        slot = frames.closeGap(copy, slot);
    VYN_LOGI(LOGIC,
             "pImgBuffer: %p, imagebuffer: %p, frameId: %lld, timestamp: %lld, dataType: %d, ev: %lld, evType: %d",
             slot, slot->imageBuffer, static_cast<long long>(slot->frameId), static_cast<long long>(slot->timestamp),
             slot->dataType, static_cast<long long>(slot->evValue), slot->evType);
    return slot;
}

int VYNCaptureModeManager::updateCaptureParams(PictralData* copy, PictralData* frame) {
    takeScene(*copy, *frame);
    copy->previewResult = frame->previewResult;
    const VYNBufferInfo& first = frame->vynInputBuff[0];
    if (first.role == frame->param("master_role", 0)) {
        if (first.imageBuffer) {
            VynBufferDesc desc;
            camVynBufferDesc(first.imageBuffer, &desc);
            static_cast<__tag_rect&>(copy->cropRect) = {0, 0, static_cast<int32_t>(desc.width),
                                                        static_cast<int32_t>(desc.height)};
        } else {
            VYN_LOGW(LOGIC, "cropRect don`t be set, imageBuffer is null!");
        }
    }
    if (copy->pParamsHolder && frame->pParamsHolder) copy->pParamsHolder->update(*frame->pParamsHolder);
    return 0;
}

// What a later record of the capture knows better: watermark and depth map, which change their owner, and its ids.
void VYNCaptureModeManager::takeScene(PictralData& copy, PictralData& from) {
    releaseSloganBlocks(copy.sloganInfo);
    copy.sloganInfo = from.sloganInfo;
    from.sloganInfo.reset();
    VYN_FREE(copy.depthMap.depthBuffer);
    copy.depthMap = std::exchange(from.depthMap, {});
    copy.frameIndex = from.frameIndex;
    copy.metaIndex = from.metaIndex;
    copy.identity = from.identity;
    copy.physicCameraId = from.physicCameraId;
}

// A frame that goes to the algorithms ahead of its capture's processing.
bool VYNCaptureModeManager::sendFrameBuff2Algo(void* command) {
    VYN_TRACE("sendFrameBuff2Algo");
    auto* const data = static_cast<PictralData*>(command);
    Progress* const progress = getAlgoCaptureProcessDataInfo(data);
    if (!progress) {
        VYN_LOGE(LOGIC, "mPictralData is null, identity=%lld", static_cast<long long>(data ? data->identity : 0));
        return false;
    }
    PictralData* const copy = progress->mPictralData;
    if (!copy) {
        VYN_LOGE(LOGIC, "mpProcData is nullptr or preSendFrameNum is negative!");
        return false;
    }
    const size_t number = copy->preSentFrames.size();
    VYN_LOGI(LOGIC, "cur preSendFrameNum: %d", static_cast<int>(number));
    VYNBufferInfo& first = data->vynInputBuff[0];
    const PreSentFrame frame{first.imageBuffer,
                             data->logicMetadata[0],
                             data->physicMetadata[0],
                             first.frameId,
                             data->param("cur_addmainimage_idx", -1),
                             0};
    copy->preSentFrames.push_back(frame);
    first.imageBuffer = nullptr;  // tuning data and depth stay with the command
    data->logicMetadata[0] = data->physicMetadata[0] = nullptr;
    if (copy->pParamsHolder) copy->pParamsHolder->set("picture_title", data->param("picture_title"));

    const std::string name = "receivePreSendFrameNo" + std::to_string(number);
    completePseudoPipeline(copy, name);
    VYN_LOGI(LOGIC,
             "preSend CurFrameInfo:[update done pipelineName:%s, curFrameIndex in all: %d, frameId:%lld, imageBuff: %p "
             "logicalMeta: %p, physicalMeta: %p ]",
             name.c_str(), frame.index, static_cast<long long>(frame.frameId), frame.imageBuffer, frame.logicMetadata,
             frame.physicMetadata);
    return true;
}

}  // namespace android
