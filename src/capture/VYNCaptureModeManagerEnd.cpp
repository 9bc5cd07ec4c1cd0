// The end of a capture: its processing in serial modes, its last pipelines in parallel ones, what becomes of captures
// that were cancelled, stopped or left without a result, and the release of what they hold.

#include <pictral/VYNCaptureModeManager.h>

#include "base/AppMessages.h"
#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNJsonParser.h"
#include "base/VYNMemMonitor.h"
#include "base/VYNPlatform.h"
#include "capture/AlgoWords.h"
#include "debug/VYNSimulation.h"
#include "model/CaptureImages.h"
#include "model/CaptureKind.h"
#include "model/ExtensionBlocks.h"
#include "model/FileParams.h"
#include "model/Names.h"

#include <pictral/FrameKeepers.h>
#include <pictral/VYNCaptureAlgoTriggerProxy.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>
#include <utility>

namespace android {

using pipeline::DataFrame;
using pipeline::ProcPipeline;

namespace {

// Brings a capture to its end on the thread of the processing request: it finds the progress,
// waits for running jobs, moves what the request holds into the capture's own copy, then processes
// it or runs the last pipelines. A capture that is cancelled, stopped or short of frames ends by
// cleaning up or by delivering its first frame. CaptureEnd carries the state of one such run
// through these steps. Release comes after them and notification last, when progress and copy may
// already be deleted. In a two-stage capture the first end keeps the progress for the second.
constexpr char kTimeLabel[] = "parallel_proc_unit_";
constexpr char kNextJobPipeline[] = "hrNotifyNextJob";
// The two bits of checkErrData together: 1 for missing predecessors and 2 for missing frames.
constexpr int kErrorOfBothKinds = 3;

// A burst is started once. Its later pictures begin with their first frame, or here when the frames come together.
bool isLaterShot(const PictralData& request) {
    // A request that doesn't name need_call_add_frame counts as one whose frames come one by one,
    // so it isn't begun here.
    return request.param("burst_shot", false) && !request.param("need_call_add_frame", true) &&
           !request.param("need_clear_pipeline", false);
}

void freeLeftBlocks(PictralData& data) {
    if (data.pParamsHolder) freeExtensionBlocks(takeExtensionBlocks(*data.pParamsHolder));
}

// The copy's parameters may name blocks, which then go with the copy.
void takeParams(PictralData& copy, PictralData& request, bool overwrite) {
    VYNParamsHolder* const to = copy.pParamsHolder;
    VYNParamsHolder* const from = request.pParamsHolder;
    if (!to || !from) return;
    overwrite ? to->update(*from) : to->addNewParams(*from);
    if (!from->ownsBlocks) return;
    for (const char* const key : {"thdr_grf_info", "aicutparambmpobj", "local_awb_debuginfo"}) {
        // Ownership moves only where the copy ended up with the very value the request has. If the
        // copy kept another value, the block stays with the request.
        if (!from->contains(key) || from->get(key) != to->get(key)) continue;
        to->ownsBlocks = true;
        // Taken out of the request so that a block has one owner and isn't freed twice, once with
        // each record.
        from->remove(key);
    }
}

// Captures whose frames came with the request.
void takeInputs(PictralData& copy, PictralData& request) {
    // The copy gives up its own buffers first, since the plain array copy below would overwrite
    // the handles and lose them.
    for (int i = 0; i < kMaxInputFrames; ++i) copy.releaseInputBuffer(i);
    copy.inputOwner = request.inputOwner;
    std::copy_n(request.vynInputBuff, kMaxInputFrames, copy.vynInputBuff);
    std::copy_n(request.logicMetadata, kMaxInputFrames, copy.logicMetadata);
    std::copy_n(request.physicMetadata, kMaxInputFrames, copy.physicMetadata);
    // The arrays were copied as bare pointers without new references, so the request must forget
    // them. From here the copy alone is responsible.
    request.clearInputs();
    copy.frameNum = request.frameNum;
    copy.previewResult = request.previewResult;
    copy.cropRect = request.cropRect;
    copy.upscaleRect = request.upscaleRect;
}

const char* evTypeName(int32_t type) {
    constexpr const char* kNames[] = {"INVAILD", "EV0", "EV+", "EV-", "IGNORE"};
    // Negative and too large types fall back to the first name: 2 gives EV+, while -1 and 5 give
    // INVAILD.
    return type >= 0 && type < static_cast<int32_t>(std::size(kNames)) ? kNames[type] : kNames[0];
}

void logInputs(const PictralData& copy) {
    if (!vynlog::enabled(VYN_LOG_INFO, vynlog::LOGIC)) return;
    // takeInputs takes over the request's frame count without a bound, so the loop must not trust
    // it beyond the arrays.
    for (int i = 0; i < std::min(copy.frameNum, kMaxInputFrames); ++i) {
        const VYNBufferInfo& slot = copy.vynInputBuff[i];
        VYN_LOGI(LOGIC,
                 "frameId: %lld, evValue: %lld, role: %d, imgbuffer: %p, tunningdata: %p, logicMetadat: %p, "
                 "physicMetadata: %p",
                 static_cast<long long>(slot.frameId), static_cast<long long>(slot.evValue), slot.role,
                 slot.imageBuffer, slot.tdataBuffer, copy.logicMetadata[i], copy.physicMetadata[i]);
    }
}

}  // namespace

// The end of one capture, on the thread of the processing request.
struct VYNCaptureModeManager::CaptureEnd {
    VYNCaptureModeManager& manager;
    PictralData& request;  // the command's record
    Progress& progress;
    PictralData& copy;  // the capture's own
    const bool deferred = request.param("capture_job_type", 0) == 1;
    bool cancelled = request.param("need_clear_pipeline", false);
    bool stopped = false;  // a deferred job, during its processing
    // A copy of the progress's list, because notify needs it after the progress is gone.
    std::vector<AlgoType> stoppedAlgos{};
    bool resourcesReleased = false;  // or left to the client, when post-processing had begun
    BufferRef firstFrame{};          // as it came; the last pipelines may lose the picture
    AlgoInterface* const algos = manager.mAlgoInterfacePtr;

    void takeHead();
    void takeRequest(bool overwriteParams);
    void takeLateParams();
    void keepFirstFrame();

    void endSerial();
    bool processSerial();
    void offerSecondStage();
    void awaitSecondStage();
    void reportUninitialised();

    void endParallel();
    // Asked several times during the end, since a stop request from another thread can set
    // mStopped between the steps.
    bool isStopped() const {
        return deferred && progress.mStopped && !progress.mDelivered;
    }  // a result can't be undone
    void runLastPipelines();
    void settleStoppedJob();
    void releaseStoppedAlgos();
    int settleLeftPipelines();
    void deliverUnprocessed(int errorType);

    void release();
    void notify();
};

bool VYNCaptureModeManager::endCapture(void* command) {
    VYN_LOGI(LOGIC, "E");
    auto* const data = static_cast<PictralData*>(command);
    if (!data) return false;
    VYN_TRACE("endCapture_%lld-%d-%d", static_cast<long long>(data->identity), data->param("defer_job_trigger_type", 0),
              data->capMode);
    if (data->pParamsHolder) {
        const int64_t waited = getPresentTime() - static_cast<int64_t>(data->param<uint64_t>("preprocess_end", 0));
        data->pParamsHolder->set("cb_timer_proc_queue_wait", waited);
    }
    Progress* progress = getAlgoCaptureProcessDataInfoBySeqId(data->captureSequenceId);
    if (!progress && isLaterShot(*data)) {
        // The later picture of a burst has no progress yet, so it is begun now and looked up
        // again. If that fails, it is treated like a capture nobody started.
        begin(*data, false);
        progress = getAlgoCaptureProcessDataInfoBySeqId(data->captureSequenceId);
    }
    if (!progress || !progress->mPictralData) {
        VYN_LOGE(LOGIC, "mPictralData is null, identity=%lld, sequenceId=%llu", static_cast<long long>(data->identity),
                 static_cast<unsigned long long>(data->captureSequenceId));
        endUnknownCapture(*data);
        return false;
    }
    VYN_LOGI(LOGIC,
             "captureProcessDataInfo=%p, mPictralData=%p, identity=%lld, sequenceId=%llu,mThreadPool=%p, "
             "mCreateNewThreadPool=%d",
             progress, progress->mPictralData, static_cast<long long>(data->identity),
             static_cast<unsigned long long>(data->captureSequenceId), progress->mThreadPool,
             progress->mCreateNewThreadPool);
    if (mDeferJobStatusCallback) mDeferJobStatusCallback->onProcessStart(data);

    waitForJobs(*progress);  // they use what changes now
    CaptureEnd end{*this, *data, *progress, *progress->mPictralData};
    // Comes before the choice of branch, and makes the capture reachable by the request's identity
    // for stop requests.
    end.takeHead();
    isParallelMode(end.copy.capMode) ? end.endParallel() : end.endSerial();
    mDeferJobSchedGroupFlag.reset();
    VYNMemMonitor::getInstance().saveResult2File();
    // Works on the request and on values kept in the struct, because the branch above may have
    // released progress and copy.
    end.notify();
    VYN_LOGI(LOGIC, "X");
    return true;
}

// Its start was lost. The client and the governor must know that nothing comes.
void VYNCaptureModeManager::endUnknownCapture(PictralData& data) {
    const bool deferred = data.param("capture_job_type", 0) == 1;
    // A cancelled capture has no error to report, and a stored job's listener hears of it through
    // afterCanceled instead.
    if (!deferred && !data.param("need_clear_pipeline", false))
        VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, ALGO_TYPE_POST_PROC, kErrorOfBothKinds, true);
    closeAppImages(data);
    closeDescriptors(data);
    freeLeftBlocks(data);
    if (!mDeferJobStatusCallback) return;
    mDeferJobStatusCallback->onProcessDone(&data);
    if (deferred) mDeferJobStatusCallback->afterCanceled(&data);
}

void VYNCaptureModeManager::CaptureEnd::takeHead() {
    const std::lock_guard lock(manager.mDataInfoMutex);
    static_cast<PictralHead&>(copy) = request;
    progress.identity = request.identity;
    // Identities below 1 are not entered in the map, so such captures can be found by sequence id
    // only.
    if (request.identity >= 1) manager.mAlgoCaptureProcessDataInfoMap[request.identity] = &progress;
    if (copy.pParamsHolder) copy.pParamsHolder->set("vynmodemanager_ptr", reinterpret_cast<intptr_t>(&manager));
}

void VYNCaptureModeManager::CaptureEnd::takeRequest(bool overwriteParams) {
    takeParams(copy, request, overwriteParams);
    copy.appInputImages = request.appInputImages;
    copy.appInputImagesClosed = request.appInputImagesClosed;
    // What the start already set wins: the algorithms and frame count of the request only fill
    // gaps. A count of -2 becomes 0, and one above kMaxInputFrames becomes that limit.
    if (copy.algoFlag.empty()) copy.algoFlag = request.algoFlag;
    if (copy.frameNum == 0) copy.frameNum = std::clamp(request.frameNum, 0, kMaxInputFrames);
    // Frames that came one by one are already in the copy, so its inputs stay. Otherwise the
    // request's frames replace them below.
    if (copy.param("need_call_add_frame", true)) {
        progress.mVYNCapBufferMgr->closeGap(copy);
        return;
    }
    // When frames come with the request, its parameters take precedence too. Skipped if the first
    // call already overwrote them.
    if (!overwriteParams) takeParams(copy, request, true);
    takeInputs(copy, request);
}

// ---- serial modes

void VYNCaptureModeManager::CaptureEnd::endSerial() {
    if (algos) {
        algos->addAlgoCaptureProcessDataBySeqId(request.captureSequenceId, &progress);
        if (request.identity >= 1) algos->addAlgoCaptureProcessDataByIdentity(request.identity, &progress);
        // From now on the interface knows this progress, and releaseProgress leaves the deletion
        // to it.
        progress.mInAlgoRegistry = true;
    }
    manager.updateCaptureParams(&copy, &request);
    takeRequest(true);

    const bool wasStopped = deferred && algos && algos->isDeferJobStopped(request.identity);
    // A job stopped before its processing is treated as cancelled, so the listener gets
    // afterCanceled and not afterStopped.
    cancelled |= wasStopped;
    const bool hasFrame = std::any_of(std::begin(copy.vynInputBuff), std::end(copy.vynInputBuff),
                                      [](const VYNBufferInfo& slot) { return slot.imageBuffer != nullptr; });
    // A stored capture brings all its frames at once.
    const bool isFirstStage =
        !cancelled && !deferred && hasFrame && progress.mReprocessStage == 0 && manager.needReprocess(&copy);
    if (isFirstStage) offerSecondStage();
    const bool isProcessed = !cancelled && hasFrame && processSerial();
    // Three ways on: without frames the capture still has to answer the client; one that was
    // cancelled, stopped or has no algorithm interface is cleaned up; a processed one needs
    // neither.
    if (!cancelled && !hasFrame)
        deliverUnprocessed(-1);
    else if (!isProcessed)
        manager.cancelProcess(&copy);
    if (wasStopped) progress.mStopped = false;

    // Returns without release(), so the progress stays in the maps for the second stage to find.
    if (isProcessed && isFirstStage) return awaitSecondStage();
    release();
    VYN_LOGI(LOGIC, "supernight stage2");
}

// Before the processing: the client may answer the first result with frames for the second one.
void VYNCaptureModeManager::CaptureEnd::offerSecondStage() {
    const std::lock_guard lock(manager.mDataInfoMutex);
    progress.mSecondStage = request;
}

// Its frames are its own, so those of the first stage go.
void VYNCaptureModeManager::CaptureEnd::awaitSecondStage() {
    for (int i = 0; i < kMaxInputFrames; ++i) copy.releaseInputBuffer(i);
    progress.mDelivered = progress.mStopped = false;  // a stop that came too late is none of the second stage
    const std::lock_guard lock(manager.mDataInfoMutex);
    // Makes the next endSerial for this progress the last one. Changed under mDataInfoMutex, like
    // the offer before it.
    progress.mReprocessStage = 1;
    VYN_LOGI(LOGIC, "supernight stage1");
}

// False when the job was stopped meanwhile.
bool VYNCaptureModeManager::CaptureEnd::processSerial() {
    if (!algos) {
        VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, ALGO_TYPE_POST_PROC, -1, true);
        // False leads endSerial to cancelProcess, which closes the application's images.
        return false;
    }
    reportUninitialised();
    uint32_t users[kAlgoTypeCount];
    for (int type = 0; type < kAlgoTypeCount; ++type) users[type] = serialUsers(type);
    // A return of 0 means the job was stopped during the processing; stopped then makes notify
    // call afterStopped. The buffers are reset in either case.
    stopped = algos->parallelProcess(&copy, users) == 0;
    progress.mVYNCapBufferMgr->reset();
    return !stopped;
}

// The others run, so the client gets a picture and learns what it lacks.
void VYNCaptureModeManager::CaptureEnd::reportUninitialised() {
    const auto table = algos->getWrapperAlgoList();
    for (const AlgoType type : copy.algoFlag) {
        // Left out are algorithms that the table gives no process function and those that have
        // users. What remains was asked for, could be processed, but has a user count of 0. The
        // caller has checked that algos is set.
        if (type == ALGO_TYPE_UNPACK_MIPI_RAW || !algoWord(table, type, &AlgoInterfaceFunc::process) ||
            serialUsers(type) != 0)
            continue;
        VYN_LOGE(LOGIC, "%s is not initialised", algoTypeToString(type).c_str());
        VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, static_cast<int>(type), -1, false);
    }
}

// ---- parallel modes

void VYNCaptureModeManager::CaptureEnd::endParallel() {
    // The format is %s followed by endCapture, so the text reads parallel_proc_unit_endCapture
    // time.
    VYN_LOGI(LOGIC, "%sendCapture time: %d ms", kTimeLabel, progress.mTotalProcTimer->getTimeConsume());
    takeScene(copy, request);
    takeRequest(false);
    // Needed only after takeRequest(false) has merely added parameters. When the frames came with
    // the request, its parameters have already overwritten the copy's.
    if (copy.param("need_call_add_frame", true)) takeLateParams();
    // Must come before the last pipelines run, as they may take the picture out of slot 0, and
    // deliverUnprocessed then needs this reference.
    keepFirstFrame();
    if (manager.mDebugMode == DEBUG_MODE_DUMP)
        progress.mVYNCapBufferMgr->dumpAll(
            &copy, [](VynBufferPlanes& planes, int slot) { VYNDump::dumpImage(&planes, 0, slot, "capture", ""); });

    // A stop that arrived before the last pipelines counts as a cancel: they don't run,
    // settleStoppedJob skips releaseStoppedAlgos, and the listener gets afterCanceled.
    cancelled |= isStopped();
    if (cancelled)
        manager.cancelProcess(&copy);
    else
        runLastPipelines();
    int errorType = -1;
    // Asked again because a stop may have come while the pipelines ran. The pipelines left by a
    // stop are dropped in settleStoppedJob and must not be started here.
    if (!cancelled && !isStopped()) errorType = settleLeftPipelines();
    if (deferred) settleStoppedJob();
    // The last chance for the client to get an answer. mDelivered rules out a second picture after
    // the pipelines have delivered one.
    if (!cancelled && !stopped && !progress.mDelivered) deliverUnprocessed(errorType);
    // Looks the progress up, so it has to come before release().
    manager.releaseDebugData(&request);
    release();
}

// What the request knows better than the start.
void VYNCaptureModeManager::CaptureEnd::takeLateParams() {
    if (!copy.pParamsHolder) return;
    // A value the request lacks is written as -1, also over one set at the start. The colour
    // values below are touched only when the request enables them, and default to 0.
    for (const char* const key : {"thermal_level", "watermark_makeup_width", "watermark_makeup_height",
                                  "watermark_border_x", "watermark_border_Y"})
        copy.pParamsHolder->set(key, request.param(key, -1));
    if (request.param("watermark_color_enable", 0) == 0) return;
    for (const char* const key :
         {"watermark_color_distance", "watermark_color_radius", "watermark_color_x", "watermark_color_y"})
        copy.pParamsHolder->set(key, request.param(key, 0));
}

// The request has references of its own to frames that came one by one.
void VYNCaptureModeManager::CaptureEnd::keepFirstFrame() {
    const VYNBufferInfo& first = copy.vynInputBuff[0];
    AHardwareBuffer* image = first.imageBuffer;
    // Frame id and role must both match, as one frame id may occur for more than one camera role.
    // Without a match the copy's own slot 0 is used, which may be empty.
    for (const VYNBufferInfo& slot : request.vynInputBuff)
        if (slot.imageBuffer && slot.frameId == first.frameId && slot.role == first.role) image = slot.imageBuffer;
    // One reference is acquired for firstFrame, which takes it over in reset, so the image
    // outlives both records' slots.
    if (image) VYN_BUFFER_ACQUIRE(image);
    firstFrame.reset(image);
}

void VYNCaptureModeManager::CaptureEnd::runLastPipelines() {
    VYN_LOGI(LOGIC, "frameNum %d, logicCameraId %d, physicCameraId %d, Trigger algo process for mode [%s, %d]",
             copy.frameNum, copy.logicCameraId, copy.physicCameraId, getVYNCapModeString(copy.capMode).c_str(),
             copy.capMode);
    logInputs(copy);
    manager.completePseudoPipeline(&copy, "endCaptureParallelProc");
    // settleLeftPipelines and settleStoppedJob judge what is left, which has a meaning only after
    // the started jobs have finished.
    waitForJobs(progress);
}

void VYNCaptureModeManager::CaptureEnd::settleStoppedJob() {
    // Called before the lock because it takes mDeferJobMutex itself, and before the sets are
    // cleared because releaseResource reads mRunningAlgoSet.
    if (!cancelled && isStopped()) releaseStoppedAlgos();
    const std::lock_guard lock(manager.mDeferJobMutex);
    // Done for a deferred job that wasn't stopped, too: a stop request may have sent a cancel to a
    // check algorithm without stopping the job, and that cancel would hit later captures.
    manager.withdrawCancels(progress);
    progress.mRunningAlgoSet.clear();
    progress.mRunningCheckAlgos.clear();
    progress.mRunningAlgos.clear();
    progress.mStopped = false;
}

void VYNCaptureModeManager::CaptureEnd::releaseStoppedAlgos() {
    std::vector<std::string> pending;
    {
        // The names must be taken before cancelProcess empties both lists, since releaseResource
        // uses them to tell whether the handover to the next job is still pending. This lock ends
        // before mDeferJobMutex is taken, which elsewhere comes first.
        const std::lock_guard lock(manager.mDispatchMutex);
        for (const auto* list : {&progress.mProcPipelineV, &progress.mReadyPipelines})
            for (const ProcPipeline& pipeline : *list) pending.push_back(pipeline.pipelineName);
    }
    // Waits for running jobs and so must stay outside mDeferJobMutex: a job that calls
    // removeRunningAlgo needs that mutex to finish.
    manager.cancelProcess(&copy);
    std::vector<AlgoInterfaceFunc> table;
    if (algos) table = algos->getWrapperAlgoList();
    const std::lock_guard lock(manager.mDeferJobMutex);
    manager.withdrawCancels(progress);
    manager.releaseResource(copy, table, pending);
    stoppedAlgos = std::exchange(progress.mStoppedAlgos, {});
    manager.doReleaseCopyFrameIfNeed(&copy);
    // Tells release() not to close the descriptors again and notify to call afterStopped.
    stopped = resourcesReleased = true;
}

// Pipelines whose frames or predecessors never came. Those that wait for nothing but unknown pipelines run now. Gives
// what the others lack, as checkErrData does; -1 when none is left.
int VYNCaptureModeManager::CaptureEnd::settleLeftPipelines() {
    std::vector<ProcPipeline> left = manager.waitingPipelines(progress);
    VYN_LOGI(LOGIC, "mProcPipelineV size: %d", static_cast<int>(left.size()));
    if (left.empty()) return -1;
    VYN_LOGE(LOGIC, "%zu pipelines are left, identity=%lld", left.size(), static_cast<long long>(copy.identity));
    for (ProcPipeline& pipeline : left) pipeline.printinfo();

    const int errorType = manager.checkErrData(&copy);
    // Only a pure 1 is worth repairing. With 2 or 3 the first pipeline lacks frames as well, and
    // removing names from its dependencies would not make it complete.
    if (errorType == 1) manager.cleanUpPipelineDependency(&request);
    manager.reportUnfinished(progress);
    {
        const std::lock_guard lock(manager.mDispatchMutex);
        // Starts what has become ready. The lock ends with the block, so the wait after it doesn't
        // hold up the jobs.
        manager.dispatch(progress);
    }
    waitForJobs(progress);
    // The earlier copy is out of date after the second round. If pipelines remain, the error type
    // found before it is returned.
    left = manager.waitingPipelines(progress);
    if (left.empty()) return -1;
    manager.reportUnfinished(progress);
    return errorType;
}

// The first frame goes out as it came, unless there is none. A stored capture is left to the application only without
// an image, and where a later try may do better: while the algorithm library is away, and after a forced cancel, which
// leaves pipelines out.
void VYNCaptureModeManager::CaptureEnd::deliverUnprocessed(int errorType) {
    // The kept first frame is used only when slot 0 is empty. Without an algorithm interface there
    // is no way to write a picture, so that counts as having no image.
    const bool hasImage =
        (copy.vynInputBuff[0].imageBuffer || replaceLostPicture(copy, std::move(firstFrame))) && algos;
    const bool mayImprove = !manager.mPipelineMgrPtr || copy.param("force_canceled_deferjob", false);
    if (deferred && manager.mDeferJobStatusCallback && (!hasImage || mayImprove)) {
        if (copy.pParamsHolder) copy.pParamsHolder->set("defer_job_process_failed", true);
        // From here a stop request finds the job delivered and leaves it alone.
        progress.mDelivered = true;
        manager.mDeferJobStatusCallback->onPostProcess(&copy);
        return;
    }
    // With an image, -1 reports nothing, 0 becomes 3, and 1 or 2 go out as they are. Without an
    // image an error is reported in each case, where -1 also becomes 3.
    if (errorType >= 0 || !hasImage)
        VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, ALGO_TYPE_POST_PROC,
                                   errorType > 0 ? errorType : kErrorOfBothKinds, true);
    if (hasImage) {
        // Zero users for each algorithm type let the interface deliver the frame without any
        // algorithm taking part.
        uint32_t none[kAlgoTypeCount]{};
        algos->parallelProcess(&copy, none);
    } else {
        manager.closeAppImages(copy);
    }
}

// Gives a snapshot that can be read and logged without the lock. Changes to it don't reach the
// progress, and jobs may alter the original meanwhile.
std::vector<ProcPipeline> VYNCaptureModeManager::waitingPipelines(Progress& progress) {
    const std::lock_guard lock(mDispatchMutex);
    return progress.mProcPipelineV;
}

void VYNCaptureModeManager::reportUnfinished(Progress& progress) {
    std::vector<ProcPipeline> left = waitingPipelines(progress);
    if (mPipelineMgrPtr) mPipelineMgrPtr->reportUnfinished(&left);
}

// ---- release

void VYNCaptureModeManager::CaptureEnd::release() {
    if (!resourcesReleased) closeDescriptors(copy);
    freeLeftBlocks(copy);
    // Read now because the timer belongs to the progress, which is released before the log line.
    const int total = progress.mTotalProcTimer->getTimeConsume();
    if (auto* trigger = VYNCaptureAlgoTriggerProxy::getInstance()->getAlgoTriggerInterface())
        trigger->onCaptureEnd(&request);
    manager.releaseProgress(&progress);
    if (manager.mDebugMode == DEBUG_MODE_TIMES)
        VYN_LOGE(LOGIC, "All process done, total %sprocess time: %d ms", kTimeLabel, total);
    else
        VYN_LOGI(LOGIC, "All process done, total %sprocess time: %d ms", kTimeLabel, total);
}

void VYNCaptureModeManager::CaptureEnd::notify() {
    IVYNDeferJobStatusCallback* const listener = manager.mDeferJobStatusCallback;
    if (!listener) return;
    // Each ended capture gets this call first. At most one of the next two follows, since stopped
    // is set only where cancelled is false.
    listener->onProcessDone(&request);
    if (cancelled && deferred) listener->afterCanceled(&request);
    if (stopped) listener->afterStopped(stoppedAlgos, &request);
}

// A stop request keeps a capture's progress by holding mDeferJobMutex. Nothing of it may run any more.
void VYNCaptureModeManager::releaseProgress(Progress* progress) {
    {
        const std::lock_guard jobLock(mDeferJobMutex);
        const std::lock_guard lock(mDataInfoMutex);
        VYN_LOGI(LOGIC,
                 "go to release captureProcessDataInfo=%p, identity=%lld, mDataInfoBySeqIdMap.size=%zu, "
                 "mAlgoCaptureProcessDataInfoMap.size=%zu",
                 progress, static_cast<long long>(progress->identity), mDataInfoBySeqIdMap.size(),
                 mAlgoCaptureProcessDataInfoMap.size());
        const auto isGone = [progress](const auto& entry) { return entry.second == progress; };
        // Entries are matched by pointer and not by key, so a progress entered under more than one
        // identity leaves no dangling entry in the maps.
        std::erase_if(mDataInfoBySeqIdMap, isGone);
        std::erase_if(mAlgoCaptureProcessDataInfoMap, isGone);
    }
    // A serial capture known to the interface is removed and deleted there in one step. Other
    // progresses belong to the manager and are deleted here, after both locks are given up.
    if (!progress->mInAlgoRegistry || !mAlgoInterfacePtr) {
        VYN_DELETE(progress);
        return;
    }
    mAlgoInterfacePtr->removeAndDelete(progress);
}

void VYNCaptureModeManager::releaseDebugData(PictralData* data) {
    Progress* const progress = findWithCopy(data, __func__);
    if (progress && mDebugMode == DEBUG_MODE_SIMULATION) progress->releaseSimulationInput();
}

// ---- cancel and stop

void VYNCaptureModeManager::cancelProcess(void* command) {
    auto* const data = static_cast<PictralData*>(command);
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return;
    // Running jobs still use the buffers that are reset below. The wait comes before
    // mDispatchMutex is taken, so that they can finish.
    waitForJobs(*progress);
    {
        const std::lock_guard lock(mDispatchMutex);
        // Clears the pipelines that wait and those that are ready, so nothing of this capture can
        // be dispatched later.
        progress->mProcPipelineV.clear();
        progress->mReadyPipelines.clear();
    }
    progress->mVYNCapBufferMgr->reset();
    closeAppImages(*data);
}

void VYNCaptureModeManager::closeAppImages(PictralData& data) {
    const bool isStored = data.param("capture_job_type", 0) == 1;  // and may be taken up again
    if (!isStored) VYNSimulation::endRecordingOf(data.identity);
    // The namespace has to be named, because the member function of the same name hides the free
    // one.
    android::closeAppImages(mDataCallback, data);
}

// What the algorithms of a stopped job still hold. The one that hands over to the next job may have done so already.
void VYNCaptureModeManager::releaseResource(PictralData& data, std::vector<AlgoInterfaceFunc>& table,
                                            const std::vector<std::string>& pendingPipelines) {
    Progress* const progress = findWithCopy(&data, __func__);
    if (!progress) return;
    // The handover counts as done when the next job was to be started and hrNotifyNextJob is no
    // longer among the pending names. The names must date from before the lists were cleared, or
    // it would look done every time.
    const bool nextJobStarted = progress->mStartNextJob && std::find(pendingPipelines.begin(), pendingPipelines.end(),
                                                                     kNextJobPipeline) == pendingPipelines.end();
    // Covers algorithms that have finished as well, since they may still hold resources. The
    // caller holds mDeferJobMutex, so the set can't change.
    for (const AlgoType type : progress->mRunningAlgoSet) {
        if (type == ALGO_TYPE_HYBRIDRAW && nextJobStarted) {
            VYN_LOGI(LOGIC, "hrNotifyNextJob pipeline had done, not need release hr resource");
        } else if (const auto release = algoWord(table, type, &AlgoInterfaceFunc::releaseStopped)) {
            VYN_LOGI(LOGIC, "algo %s stopped, release resource", algoTypeToString(type).c_str());
            release(progress->mPictralData);
        }
    }
    // Once post-processing has begun, the descriptors are no longer closed on this side. The
    // caller sets resourcesReleased, so release() keeps to that as well.
    if (!progress->mRunningAlgoSet.contains(ALGO_TYPE_POST_PROC)) closeDescriptors(data);
}

int VYNCaptureModeManager::doReleaseCopyFrameIfNeed(PictralData* data) {
    const AutoTimeCalculater timer("doReleaseCopyFrameIfNeed", 20, 0);
    VYN_TRACE("doReleaseCopyFrameIfNeed");
    VYNParamsHolder* const params = data->pParamsHolder;
    // Both parameters must be present, and both are removed at the end, so a second call finds
    // nothing to release.
    if (!params || !params->contains("copied_base_frame_index") || !params->contains("rectify_index")) return 0;
    const int index = params->get("copied_base_frame_index", data->frameNum);
    // Two neighbouring slots go, so the index must stay one below the last: 3 releases slots 3 and
    // 4, while kMaxInputFrames - 1 or a negative index releases none.
    if (index >= 0 && index < kMaxInputFrames - 1) {
        data->releaseInputBuffer(index);
        data->releaseInputBuffer(index + 1);
    }
    params->remove("rectify_index");
    params->remove("copied_base_frame_index");
    VYN_LOGE(LOGIC, "releaseIndex: [%d %d] end", index, index + 1);
    return 0;
}

// ---- pipelines that are left

int VYNCaptureModeManager::checkErrData(PictralData* data) {
    constexpr char kTag[] = "flow_error_debug";
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return -1;
    const int algoCount = static_cast<int>(data->algoFlag.size());
    for (int i = 0; i < algoCount; ++i) {
        const AlgoType type = data->algoFlag[i];
        if (type < 1 || type >= kAlgoTableSize) continue;
        VYN_LOGE(LOGIC, "%s capMode: %s, process_algo_flag[%d/%d] %d: %s", kTag,
                 getVYNCapModeString(data->capMode).c_str(), i, algoCount, type, algoTypeToString(type).c_str());
    }

    int errorType = 0;
    const std::vector<ProcPipeline> left = waitingPipelines(*progress);
    if (!left.empty()) {
        const ProcPipeline& first = left.front();
        const int flowCount = static_cast<int>(first.flowDependency.size());
        for (int i = 0; i < flowCount; ++i)
            VYN_LOGE(LOGIC, "%s flow dependency[%d/%d]: pipeline %s is not completed", kTag, i, flowCount,
                     first.flowDependency[i].c_str());
        if (flowCount > 0) errorType |= 1;
        VYN_LOGE(LOGIC, "%s dependencyNum: %d, satisfyingNum: %d", kTag, first.dependencyNum, first.satisfyingNum);
        if (first.dependencyNum != first.satisfyingNum) {
            errorType |= 2;
            // dependencyNum is bounded by the size of the array, so a larger number isn't followed
            // past its end.
            for (int i = 0; i < std::min<int>(first.dependencyNum, std::size(first.dataDependency)); ++i) {
                const DataFrame& awaited = first.dataDependency[i];
                VYN_LOGE(LOGIC, "%s satisfyingNum: %d, data dependency[%d/%d]: count: %d, dataType: %s, evType: %s",
                         kTag, first.satisfyingNum, i, first.dependencyNum, awaited.count,
                         dataType2String(static_cast<DataType>(awaited.dataType)).c_str(), evTypeName(awaited.evType));
            }
        }
    }
    VYN_LOGE(LOGIC, "%s errType: %s", kTag,
             errorType == 1   ? "errTypeFlow"
             : errorType == 2 ? "errTypeData"
                              : "errTypeAll");
    reportUnfinished(*progress);
    progress->mVYNCapBufferMgr->printAllBufferInfo(progress->mPictralData);
    return errorType;
}

void VYNCaptureModeManager::cleanUpPipelineDependency(PictralData* data) {
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return;
    const std::lock_guard lock(mDispatchMutex);
    // Looks in mProcPipelineV only. A predecessor that is ready or running would count as gone, so
    // the jobs must have been waited for before this call.
    const auto isLeft = [progress](const std::string& name) {
        return std::any_of(progress->mProcPipelineV.begin(), progress->mProcPipelineV.end(),
                           [&name](const ProcPipeline& pipeline) { return pipeline.pipelineName == name; });
    };
    for (ProcPipeline& pipeline : progress->mProcPipelineV) {
        const char* const name = pipeline.pipelineName.c_str();
        VYN_LOGE(LOGIC, "check %s's dependency!!", name);
        // Pipelines that still wait for each other keep their dependencies. If A waits for B and
        // X, and only B is in the list, X is removed and A goes on waiting for B.
        std::erase_if(pipeline.flowDependency, [&](const std::string& awaited) {
            if (isLeft(awaited)) return false;
            VYN_LOGE(LOGIC, "pipeline %s's dependency: %s is invalid, remove it from dependency list", name,
                     awaited.c_str());
            return true;
        });
        if (pipeline.flowDependency.empty()) {
            // Marks the pipeline as ready; the dispatch that follows in settleLeftPipelines is
            // what gets it started.
            pipeline.proState = 1;
            VYN_LOGE(LOGIC, "pipeline %s is ready to process.", name);
        }
        for (const std::string& awaited : pipeline.flowDependency)
            VYN_LOGE(LOGIC, "pipeline %s's dependency: %s", name, awaited.c_str());
    }
}

// ---- two-stage captures

bool VYNCaptureModeManager::needReprocess(PictralData* data) {
    // The setting must be exactly 1, and its absence counts as 0. Then one of the three night
    // algorithms enabled for the capture is enough to ask for a second stage.
    if (VYNJsonParser::getJsonValue("com.kelmar.vyn.support.reprocess", 0, "") != 1) return false;
    return isAlgoEnabled(data, ALGO_TYPE_SUPERNIGHT) || isAlgoEnabled(data, ALGO_TYPE_DARKSIGHT) ||
           isAlgoEnabled(data, ALGO_TYPE_PORTRAIT_SUPERNIGHT);
}

}  // namespace android
