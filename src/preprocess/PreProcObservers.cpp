/*
 * Turns the events of captures and replays into work for the owner's parts. A capture's start has
 * the algorithms initialised, its request becomes a pending job with copied pixels and parameters,
 * and either the request or its cancelling releases what the start took. Replay events then clear
 * or cancel competing work and load, back up or delete results, which the last class hands out.
 * Queueing a job, the replay events and fetching hold the owner's mLock, so these do not
 * interleave; the started nodes have a mutex of their own.
 */
#include "preprocess/PreProcObservers.h"

#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "image/RawInput.h"
#include "model/Names.h"
#include "storage/VYNFileStorage.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <utility>

namespace android {

using namespace VYNPreProcessorCore;

namespace {

// What the algorithms read of a capture's parameters.
constexpr const char* sCopyProcDataKey[] = {
    "capture_feature_type",
    "depth_base_frame_index",
    "dng_fd",
    "picture_title",
    "output_width",
    "output_height",
    "quick_jpeg",
    "quick_jpeg_b2y",
    "ipe_crop",
    "zoom_ratio",
    "portrait_support_zoom_crop",
    "operation_mode",
    "raw_remosaic_done",
    "need_roi_crop",
    "previewdecision_sensor_mode",
    "offline_isp_feature",
    "long_exposure_crop_region_left",
    "long_exposure_crop_region_top",
    "long_exposure_crop_region_width",
    "long_exposure_crop_region_height",
    "specific_vyn_process_algo",
    "10bits_enable",
    "ultra_hdr_enable",
    "ispdevice_result_sem",
    "ispdevice_early_result_sem",
    "decision_bracket_mode",
    "base_ev_brighten",
    "quick_jpeg_need_chdr",
    "HDR5_COPYFRAME_FLAG",
    "need_crop_while_algo_process",
    "group_photo_b2y",
    "crop_width",
    "crop_height",
    "b2y_crop_width",
    "b2y_crop_height",
    "quick_jpeg_version",
    "strata_mfll_out_width",
    "strata_mfll_out_height",
    "vynmodemanager_ptr",
};

RecordRef newRecord() {
    RecordRef record(VYN_NEW(PictralData));
    record->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    record->pParamsHolder->ownsBlocks = false;
    return record;
}

// Ordinary photos that are stored, one by one.
bool isNeedPreProcess(const PictralData& data) {
    // The defaults decide for absent parameters: without force_start a capture still qualifies,
    // while without capture_job_type or burst_capture_type it does not, as -1 matches neither 1
    // nor 0.
    return (data.capMode == 0 || data.capMode == 1) && data.param("force_start", 0) == 0 &&
           data.param("capture_job_type", -1) == 1 && data.param("burst_capture_type", -1) == 0;
}

// Initialises or releases the nodes on the thread for that, with a record of its own.
void callNodes(VYNPreProcessorCore::DelayedCalls& calls, std::vector<std::shared_ptr<PreProcPipelineNode>> nodes,
               const PictralData& data, void (PreProcPipelineNode::*function)(PictralData*)) {
    if (nodes.empty()) return;
    // The function runs later on another thread, when the capture may be gone, so it shares
    // ownership of this record and of the nodes. They see just the mode and the algorithms; the
    // parameters are empty.
    const std::shared_ptr<PictralData> record = newRecord();
    record->capMode = data.capMode;
    record->algoFlag = data.algoFlag;
    calls.call([nodes = std::move(nodes), record, function] {
        for (const auto& node : nodes) (node.get()->*function)(record.get());
    });
}

// With pixels of its own: the job may wait until the capture is stored and the camera has its frames back. Of raw
// frames these are the ones that the replay will see.
bool copyInfoForPreProcess(PictralData& to, int toIndex, const PictralData& from, int fromIndex) {
    // Also turns away the -1 that callers pass for an absent index. With frameNum 5 the indices 0
    // to 4 pass, as long as they are below kMaxInputFrames.
    if (fromIndex < 0 || fromIndex >= std::min(from.frameNum, kMaxInputFrames)) return false;
    const auto copyOf = [](AHardwareBuffer* buffer) {
        return BufferRef(static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(buffer, nullptr, false)));
    };
    const VYNBufferInfo& frame = from.vynInputBuff[fromIndex];
    // The metadata is copied first because cropRawInput() works with these copies rather than with
    // the capture's own. They are released into the record only once the image is there, so a
    // failure leaves the slot untouched.
    MetaRef logic(VYNMetadata::copyMetadata(from.logicMetadata[fromIndex]));
    MetaRef physic(VYNMetadata::copyMetadata(from.physicMetadata[fromIndex]));
    VYNBufferInfo copy = frame;
    // Until here copy.imageBuffer still names the capture's buffer. Without a crop the whole image
    // is copied, and a failed copy gives null, which the next line turns into a refusal.
    if (!cropRawInput(from, copy, logic.get(), physic.get())) copy.imageBuffer = copyOf(frame.imageBuffer).release();
    if (!copy.imageBuffer) return false;
    copy.tdataBuffer = copyOf(frame.tdataBuffer).release();
    // The struct was copied whole, so these two would still point to what belongs to the capture's
    // frame.
    copy.subImageBuffer = nullptr;
    copy.nativeBlock = nullptr;
    to.vynInputBuff[toIndex] = copy;
    to.logicMetadata[toIndex] = logic.release();
    to.physicMetadata[toIndex] = physic.release();
    return true;
}

}  // namespace

// ---- captures that are being stored

void VYNPreProcessor::RefProcessorObserver::onStartCapture(PictralData* start) {
    if (!start || !isNeedPreProcess(*start)) {
        VYN_LOGI(PRE_PROC, "[ RefObserver ] no need pre process");
        return;
    }
    VYN_LOGI(PRE_PROC, "[ RefObserver ] job[%lld]", static_cast<long long>(start->identity));
    const auto nodes = mOwner.mDispatcher->nodesFor(start);
    // Users are counted before init is queued. The matching unInit is queued by releaseStarted(),
    // and as both go through the same ordered thread, init runs first.
    for (const auto& node : nodes) node->addUser();
    callNodes(*mOwner.mCalls, nodes, *start, &PreProcPipelineNode::init);
    {
        // Stored only after init was queued: a request arriving on another thread cannot find the
        // nodes earlier and queue their unInit ahead of it.
        const std::lock_guard lock(mStartedMutex);
        mStarted = nodes;
    }
    mOwner.mTasks->start();
}

// A request may turn out to need no mask.
void VYNPreProcessor::RefProcessorObserver::releaseStarted(const PictralData& capture) {
    std::vector<std::shared_ptr<PreProcPipelineNode>> nodes;
    {
        const std::lock_guard lock(mStartedMutex);
        // The swap leaves the member empty, so a second release for the same start finds no nodes
        // and callNodes() returns at once.
        nodes.swap(mStarted);
    }
    callNodes(*mOwner.mCalls, std::move(nodes), capture, &PreProcPipelineNode::unInit);
}

void VYNPreProcessor::RefProcessorObserver::onRefGenerated(PictralData* capture) {
    if (capture && isNeedPreProcess(*capture))
        queueJob(*capture);
    else
        VYN_LOGI(PRE_PROC, "[ RefObserver ] no need pre process");
    // Comes after queueJob(), so that a new job is already counted when the start gives up its
    // share. The condition is wider than isNeedPreProcess(): a request that became a burst, or got
    // force_start, still releases what its start initialised.
    if (capture && capture->param("capture_job_type", -1) == 1) releaseStarted(*capture);  // the job is a user itself
}

void VYNPreProcessor::RefProcessorObserver::queueJob(PictralData& capture) {
    const auto jobId = static_cast<long long>(capture.identity);
    const std::lock_guard lock(mOwner.mLock);
    std::shared_ptr<PreProcPipeline> pipeline = mOwner.mDispatcher->getPipeline(&capture);
    if (!pipeline) {
        VYN_LOGE(PRE_PROC, "[ RefObserver ] job[%lld], cannot get pre proc pipeline!", jobId);
        return;
    }
    VYN_LOGI(PRE_PROC, "[ RefObserver ] job[%lld], get %s", jobId, pipeline->toString().c_str());
    VYN_TRACE("onRefGenerated_%lld", jobId);
    RecordRef copy = copyDataForPreprocess(capture);
    if (!copy) {
        VYN_LOGE(PRE_PROC, "[ RefObserver ] job[%lld], no reference frame", jobId);
        return;
    }
    copy->pAlgoInterface = mOwner.mAlgos;
    copy->pParamsHolder->set("capture_pre_proc", "1");
    mOwner.mData->addPendingJob(std::move(copy), std::move(pipeline),
                                std::make_unique<Accessor>(mOwner.mDataCallback, capture.identity));
}

// Of the capture's frames only the reference, and its companion of the other camera. Null without one.
RecordRef VYNPreProcessor::RefProcessorObserver::copyDataForPreprocess(const PictralData& source) const {
    RecordRef copy = newRecord();
    VYNParamsHolder& params = *copy->pParamsHolder;
    params.ownsBlocks = true;  // it gets none of the capture's, but algorithms may name some
    // Keys that the capture lacks stay absent, so that readers get their own defaults instead of
    // an empty value.
    for (const char* key : sCopyProcDataKey)
        if (source.pParamsHolder->contains(key)) params.set(key, source.param(key));
    const int refBaseIdx = source.param("ref_frame_index", 0), depthBaseIdx = source.param("depth_base_frame_index", -1);
    // The depth frame is preferred and the reference is the fallback. With reference 2 and depth
    // 4, frame 4 is tried, then 2 if it cannot be copied; without a depth index both tries mean
    // frame 2.
    const int segInputIdx = depthBaseIdx >= 0 ? depthBaseIdx : refBaseIdx;
    if (!copyInfoForPreProcess(*copy, 0, source, segInputIdx) && !copyInfoForPreProcess(*copy, 0, source, refBaseIdx))
        return nullptr;
    params.remove("raw_remosaic_done");  // only the quick picture's image was binned
    // The chosen frame now sits in slot 0, whatever its index was in the capture, so both indices
    // must follow it.
    params.set("ref_frame_index", "0");
    params.set("depth_base_frame_index", "0");
    if (source.pParamsHolder->contains("pre_proc_slave_idx")) {
        const int slave = source.param("pre_proc_slave_idx", -1);
        VYN_LOGI(PRE_PROC, "[ RefProcessorObserver ], base slave: %d", slave);
        // Set only when slot 1 was really filled. The key is not among those copied above, so
        // after a failure the record names no companion.
        if (copyInfoForPreProcess(*copy, 1, source, slave)) params.set("pre_proc_slave_idx", "1");
    }
    VYN_LOGI(PRE_PROC, "[ RefProcessorObserver ], refBaseIdx: %d, depthBaseIdx: %d, segInputIdx: %d", refBaseIdx,
             depthBaseIdx, segInputIdx);

    copy->identity = source.identity;
    copy->captureSequenceId = source.captureSequenceId;
    // This stays the number of the capture's frames, though at most slots 0 and 1 are filled here.
    // Do not use it to walk the record's buffers.
    copy->frameNum = source.frameNum;
    copy->algoFlag = source.algoFlag;
    copy->cropRect = source.cropRect;
    // The capture's rectangle refers to the uncut image. For a cut of 4000 by 3000 it becomes 0,
    // 0, 4000, 3000, the whole of what slot 0 holds.
    if (const CropedInfo& cut = copy->vynInputBuff[0].cropInfo; cut.croped != 0)
        static_cast<__tag_rect&>(copy->cropRect) = {0, 0, cut.width, cut.height};
    copy->capMode = source.capMode;
    copy->cameraId = source.cameraId;
    copy->physicCameraId = source.physicCameraId;
    copy->staticMetadata = source.staticMetadata;
    copy->pVendorTAG = source.pVendorTAG;
    copy->pVendorTAGExt = source.pVendorTAGExt;
    copy->ispDeviceMgr = source.ispDeviceMgr;
    int32_t exposures[kMaxInputFrames];
    // The exposures are carried over as a list for the whole capture, not reduced to the copied
    // frame.
    const int count = source.pParamsHolder->getArray("input_ev_list:", exposures, kMaxInputFrames);
    params.setArray("input_ev_list:", exposures, count);
    return copy;
}

void VYNPreProcessor::RefProcessorObserver::onRefCancelled(std::vector<params_key_value_t>& list) {
    // There is no capture to look at, only its parameters, so a record is rebuilt from them. The
    // camera must be set before the mode, which is derived from both, and the mode before the
    // check below.
    const RecordRef record = newRecord();
    for (const auto& [key, value] : list) record->pParamsHolder->set(key, value);
    record->cameraId = record->param("camera_id", 0);
    const std::string mode = record->param("capture_mode");
    record->capMode = getVYNCapMode(mode, record->cameraId);
    VYN_LOGI(PRE_PROC, "captureMode=%d, cameraModeName=%s, cameraId=%d", record->capMode, mode.c_str(),
             record->cameraId);
    if (!isNeedPreProcess(*record)) {
        VYN_LOGI(PRE_PROC, "[ DeferJobListener ] return");
        return;
    }
    record->algoFlag = algoListStringToAlgoTypeVec(record->param("capture_algo_list"));
    releaseStarted(*record);
}

void VYNPreProcessor::RefProcessorObserver::setQuickTaskBlock(bool isBlocked) {
    VYN_LOGI(PRE_PROC, "[ RefObserver ], setBlock: %d", isBlocked);
    mOwner.mTasks->setExtBlock(TaskMgr::QUICK_TASK, isBlocked);
}

// ---- replays

// The replay needs the machine. Its own job goes on.
void VYNPreProcessor::DeferJobListener::makeWay(int64_t jobId) {
    if (mOwner.mHasExtendedTrigger) return mOwner.mTasks->stop(jobId);
    // This also drops the job's own entry if it still waits; only a run that has already begun can
    // match and go on.
    mOwner.mData->clearPendingJobQ();
    mOwner.mTasks->cancelIfNotMatch(jobId);
}

void VYNPreProcessor::DeferJobListener::onL1JobStart(int64_t jobId) {
    const std::lock_guard lock(mOwner.mLock);
    VYN_LOGI(PRE_PROC, "[ DeferJobListener ], job[%ld]", long{jobId});
    makeWay(jobId);
}

void VYNPreProcessor::DeferJobListener::onJobCancelled(int64_t jobId) {
    const std::lock_guard lock(mOwner.mLock);
    VYN_LOGI(PRE_PROC, "[ DeferJobListener ], job[%ld]", long{jobId});
    // With the extended trigger the cancelling of a replay leaves queue and running work alone,
    // and just the result is backed up.
    if (!mOwner.mHasExtendedTrigger) {
        mOwner.mData->clearPendingJobQ();
        mOwner.mTasks->cancel(jobId);
    }
    mOwner.mData->backupProcessResult(jobId);
}

// A result in the store goes with the job's other files.
void VYNPreProcessor::DeferJobListener::onJobDeleted(int64_t jobId) {
    const std::lock_guard lock(mOwner.mLock);
    VYN_LOGI(PRE_PROC, "[ DeferJobListener ], job[%ld]", long{jobId});
    if (mOwner.mStates.hasJob(jobId)) {
        mOwner.mData->removePendingJob(jobId);
        if (mOwner.mTasks->cancel(jobId)) return;
    }
    mOwner.mData->deleteProcessResult(jobId);
    // Asked again because the steps above may have removed the job already, and the table refuses
    // REMOVED for a job it does not know.
    if (mOwner.mStates.hasJob(jobId)) mOwner.onJobStateChanged(jobId, PreProcJobState::REMOVED);
}

bool VYNPreProcessor::DeferJobListener::onJobProcessed(int64_t jobId) {
    const std::lock_guard lock(mOwner.mLock);
    VYN_LOGI(PRE_PROC, "[ DeferJobListener ], job[%ld]", long{jobId});
    makeWay(jobId);
    // Read after makeWay(), which may have changed the state. A job that is still PENDING or is
    // CANCELLING counts as unavailable, so the replay is told false and no access is forced.
    const bool isAvailable = mOwner.mStates.checkJobAvailable(jobId);
    if (isAvailable) mOwner.mTasks->forceAccessRunningJob(jobId);
    return isAvailable;
}

void VYNPreProcessor::DeferJobListener::onJobLoaded(int64_t jobId) {
    const std::lock_guard lock(mOwner.mLock);
    const PreProcJobState state = mOwner.mStates.getJobState(jobId);
    VYN_LOGI(PRE_PROC, "[ DeferJobListener ], job[%ld](status:%s)", long{jobId}, JobStateMgr::nameOf(state));
    // Other states need no load: the result is in memory or on its way, or there is none.
    if (state == PreProcJobState::DONE_FILE) mOwner.mData->loadProcessResult(jobId, true);
}

void VYNPreProcessor::DeferJobListener::onJobDiskInfoLoaded(const std::string& storageRoot) {
    const std::lock_guard lock(mOwner.mLock);
    VYN_LOGI(PRE_PROC, "[ DeferJobListener ]");
    std::vector<long> jobIds;
    std::vector<std::string> orphans;
    VYNFileStorage::getPreResList(storageRoot, jobIds, orphans);
    // The table admits DONE_FILE straight from NONE, which lets results of an earlier process
    // enter without having been pending here.
    mOwner.onJobStateChanged(std::vector<int64_t>(jobIds.begin(), jobIds.end()), PreProcJobState::DONE_FILE);
    for (const std::string& path : orphans) {
        VYN_LOGI(PRE_PROC, "[ DeferJobListener ] remove:%s", path.c_str());
        VYNFileStorage::deleteDirectory(path, storageRoot);
    }
}

// ---- results

ResultRef VYNPreProcessor::PreProcessResultCallback::fetch(long jobId) {
    VYN_LOGI(PRE_PROC, "[ PreProcessResultCallback ], job[%ld]", jobId);
    const std::lock_guard lock(mOwner.mLock);
    return mOwner.mData->fetchProcessResult(jobId);
}

void VYNPreProcessor::PreProcessResultCallback::syncFetchResult(long jobId, PictralData* data) {
    // A result that is already attached is kept, and DataMgr is not asked to hand it out a second
    // time.
    if (data && !data->preProcResult) data->preProcResult = fetch(jobId);
}

VYNPreProcessorResult* VYNPreProcessor::PreProcessResultCallback::syncFetchResult(long jobId) {
    const ResultRef result = fetch(jobId);
    // The local reference ends with this call, so the caller gets what shareOwned() returns, or
    // null without a result.
    return result ? result->shareOwned() : nullptr;
}

}  // namespace android
