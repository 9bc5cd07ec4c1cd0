// One job on its way into the capture manager, on the job thread: it is loaded, and then played as the client once did.

#include "deferred/VYNDeferJobGoverner.h"

#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "manager/VYNCaptureManager.h"
#include "model/FileParams.h"
#include "preprocess/VYNPreProcessor.h"

#include <pictral/VYNCoreLog.h>

#include <unistd.h>

#include <system_error>
#include <utility>

namespace android {

namespace {

// Plays one job into the capture manager. doOneJob makes a Replay, which copies the job's
// changeable fields under mJobMutex, asks the client for files, waits for the stored items and
// scores the frames; only then does play take the manager and send start, frames and request. A
// replay that is stopped or refused after the start is ended by a cancel. Load errors go to
// handleLoadError, and jobs that the manager has not started go to endUnprocessed.
DeferJobFailedReason reasonOf(int32_t loadError) {
    switch (loadError) {
        case IO_NOT_FOUND:
        case IO_INVALID_DATA:
            return REASON_FILE_INVALID;
        case IO_UNFINISHED:
            return REASON_WRONG_SUFFIX;
        case IO_WRONG_COUNT:
            return REASON_WRONG_CNT;
        case IO_WRONG_HEADTAIL:
            return REASON_WRONG_HEADTAIL;
        case IO_WRONG_VERSION:
            return REASON_WRONG_VERSION;
        // The client is told this reason although the job is not given up: handleLoadError puts it
        // back for another try.
        case IO_NO_MEMORY:
            return REASON_TIMEOUT;
        default:
            return REASON_UNKWON;
    }
}

// Appends without looking for the key, so an earlier entry of the same name stays in the list
// before the new one.
void add(KV& params, const char* key, const std::string& value) { params.push_back({key, value}); }
template <ParamNumber T>
void add(KV& params, const char* key, T value) {
    params.push_back({key, numberText(value)});
}
// Passes a pointer as text. The object behind it has to live until the receiver has read it.
void addAddress(KV& params, const char* key, const void* address) { params.push_back({key, addressText(address)}); }

void logPreviewResult(const char* call, int64_t frameId, const ProcessDataResult* result) {
    // A null result is logged with the values of a default object. That object is never destroyed.
    static const ProcessDataResult& none = *new ProcessDataResult;  // also while the process exits
    const ASDResultData& asd = (result ? *result : none).asd.asdResult;
    VYN_LOGI(LOGIC,
             "%spreviewResutData, frameId: %ld, previewResultData: %p, curHDRScene: %d,currASDIcon: %d, hdrScope: %d",
             call, frameId, result, asd.curHDRScene, asd.currASDIcon, asd.hdrScope);
}

}  // namespace

// Everything that takes long comes before the replay takes the manager: a live capture never waits for the disk, for
// the client's answer or for work on pixels.
struct VYNDeferJobGoverner::Replay {
    Replay(VYNDeferJobGoverner& governer, const JobPtr& job);
    ~Replay();

    void run();

private:
    void announce();  // the client may prepare files for the picture
    void waitForAnswer();
    bool load();
    bool setUpAlgos();
    void initEnv();
    void play();
    // False as soon as the job has left the running state, for instance after a cancel by the
    // client.
    bool isWanted() { return job.getJobState() == DEFER_JOB_RUNNING; }
    void addFrames(std::vector<image_info_t>& images);
    KV requestParams();
    bool request(const std::vector<image_info_t>& images);
    void cancel(const std::vector<image_info_t>& images);
    void endUnprocessed() { governer.endUnprocessed(description.info.jobId, job.mSequence, nullptr); }

    VYNDeferJobGoverner& governer;
    // The order of these members matters: manager is read through governer, and job refers to what
    // owner holds, so each has to be declared after its source.
    VYNCaptureManager* const manager = governer.mpCaptureManager;
    const JobPtr owner;
    DeferJob& job = *owner;
    const int64_t startTime = getPresentTime();
    DeferJobDescription description;
    int32_t level, triggerType;  // of this replay: a new request may change the job's
    int64_t triggerTimestamp;
    int32_t endedProcesses;
    std::string accessExifData;

    int32_t error = IO_OK;
    bool isPreProcessed = false;
    CacheItem initItem;
    KV initParams, startParams;
    std::vector<std::string> algos;
    ReplayItems items;
    // Entry i belongs to items.frames[i]; run fills it and addFrames reads it by the same index.
    std::vector<std::string> sharpness;  // of the frames

    std::future<KV> answered;     // the client's files
    // While they are not -1 they belong to the Replay, whose destructor closes them.
    int dngFd = -1, heifFd = -1;  // until the request takes them
};

void VYNDeferJobGoverner::doOneJob(const JobPtr& job) {
    VYN_TRACE_ASYNC_BEGIN("DeferJob", job->mSequence);
    VYN_LOGI(LOGIC, "doOneJob E: jobId=%ld, deferJobSequence=%ld", job->getJobInfo().jobId, job->mSequence);
    // A temporary, so its destructor has collected the client's answer and closed unused files
    // before the next line.
    Replay(*this, job).run();
    VYN_LOGI(LOGIC, "doOneJob X");
}

VYNDeferJobGoverner::Replay::Replay(VYNDeferJobGoverner& governer, const JobPtr& job) : governer(governer), owner(job) {
    // These fields may be changed by other threads under this mutex. The copies keep one replay
    // consistent from beginning to end.
    const std::lock_guard lock(governer.mJobMutex);
    description = job->describe();
    level = job->mProcLevel;
    triggerType = job->mTriggerType;
    triggerTimestamp = job->mTriggerTimestamp;
    endedProcesses = job->mEndedProcesses;
    accessExifData = job->mAccessExifData;
}

VYNDeferJobGoverner::Replay::~Replay() {
    // Comes first because the answer may bring file descriptors that still have to be closed. 0 is
    // a valid one, so the test below is against negative values.
    waitForAnswer();
    for (const int fd : {dngFd, heifFd})
        if (fd >= 0) close(fd);
}

void VYNDeferJobGoverner::Replay::run() {
    IDeferJobListener* const listener = governer.mpDeferJobListener;
    if (listener && level == DEFER_LEVEL_1) listener->onL1JobStart(description.info.jobId);
    const bool isRecorded = job.getJobSource() == DEFER_DATA_FROM_COLLECTOR;  // perhaps still without an identity
    // A job from disk is known by now and announced before loading, so the client prepares its
    // files meanwhile. A recorded one may have no identity until its items are there, so it is
    // described again and announced after load.
    if (!isRecorded) announce();
    if (description.info.jobId == governer.mPreloadedJobId)
        Afterwards(governer).tell(CALLBACK_MSG_REPORT_TRACKING, {"identity", std::to_string(description.info.jobId),
                                                                 "tracking_preload_hit_count", "1"});
    if (listener) listener->onJobLoaded(description.info.jobId);
    if (!isRecorded) governer.mpVYNIOController->markJob(description.info, endedProcesses + 1);  // before it is read
    governer.mpJobLoader->loadJob(owner);
    if (load()) {
        if (isRecorded) {
            description = job.describe();
            announce();
        }
        // Without a deferFd the client's files are not used, so the answer is not awaited here but
        // in the destructor.
        if (description.deferFd != 0) waitForAnswer();
        // Scoring works on pixels, so it is done before play takes the manager.
        for (const ReplayFrame& frame : items.frames)
            sharpness.push_back(manager->scoreFrame(*frame.params, frame.image));
        play();
    } else if (error != IO_OK) {
        // An error means that the items could not be read or were useless. Without one, the job
        // was cancelled or there is no manager, and it is just ended.
        governer.handleLoadError(error, owner);
    } else {
        endUnprocessed();
    }
    governer.mEnv.deinitDeferJobEnv();
}

// ---- what the client learns before

void VYNDeferJobGoverner::Replay::announce() {
    const JobInfo& info = description.info;
    const ProcessStart start{.jobType = info.jobType,
                             .groupId = info.groupId,
                             .identity = info.jobId,
                             .triggerTimestamp = triggerTimestamp,
                             .triggerType = triggerType,
                             .time = startTime,
                             .pictureTitle = description.pictureTitle,
                             .parallelIdentity = job.mParallelJob.jobId,
                             .parallelPictureTitle = job.mParallelPictureTitle};
    // Callback and start are captured by value, so the other thread does not reach into the
    // Replay.
    const auto ask = [callback = governer.mDataCallback, start] { return askForFiles(callback, start); };
    try {
        answered = std::async(std::launch::async, ask);
    } catch (const std::system_error&) {
        VYN_LOGW(LOGIC, "no thread is left: the replay waits for the client");
        // A deferred task runs on the thread that waits for it, so wait makes the call right here,
        // and waitForAnswer later finds the result ready.
        answered = std::async(std::launch::deferred, ask);
        answered.wait();
    }
}

void VYNDeferJobGoverner::Replay::waitForAnswer() {
    // get empties the future, so a second call, as from the destructor, returns at once. So does
    // one after a replay that announced nothing.
    if (!answered.valid()) return;
    const KV files = answered.get();
    // The answer is collected in any case, but its files are taken only for a job with a deferFd.
    if (description.deferFd == 0) return;
    dngFd = VYNParamsHolder::get(files, "dng_fd", -1);
    heifFd = VYNParamsHolder::get(files, "heif_fd", -1);
    VYN_LOGI(LOGIC, "dngFd=%d", dngFd);
    VYN_LOGI(LOGIC, "heifFd=%d", heifFd);
}

// ---- loading

// False with an error, or when the capture was cancelled while it was recorded.
bool VYNDeferJobGoverner::Replay::load() {
    // Asked after each item and before its params are used, since a failed load need not have any.
    // It also keeps the error for run.
    const auto failed = [this] {
        error = job.getLoadError();
        if (error != IO_OK) VYN_LOGE(LOGIC, "job [%ld] load error: error=%d", description.info.jobId, error);
        return error != IO_OK;
    };
    initItem = job.getInitItem();
    // If setUpAlgos fails, error stays IO_OK, so run ends the job without reporting a load error.
    if (failed() || !setUpAlgos()) return false;
    const CacheItem startItem = job.getStartCaptureItem();
    if (failed()) return false;
    startParams = withoutFiles(*startItem.params);
    const CacheItem end = job.getProcessImageItem();
    if (failed()) return false;
    // Cancelled while it was recorded: this too returns false with IO_OK, and the job is ended as
    // unprocessed.
    if (job.getJobState() == DEFER_JOB_CANCELED) return false;

    splitString(VYNParamsHolder::get(*end.params, "capture_algo_list"), algos, ",");
    if (algos.empty()) {
        // A request without algorithms cannot be played. It counts as invalid data, which the
        // client sees as REASON_FILE_INVALID.
        VYN_LOGE(LOGIC, "algoFlag is null");
        error = IO_INVALID_DATA;
    } else if (!job.takeForReplay(items)) {
        error = IO_NO_MEMORY;
    }
    return error == IO_OK;
}

// Meanwhile the frames are being read.
bool VYNDeferJobGoverner::Replay::setUpAlgos() {
    if (!manager) return false;
    // Asked only if there is a callback for the results, because requestParams passes its address
    // when the answer is yes.
    if (governer.mpDeferJobListener && governer.mpPreProcessResultCallback)
        isPreProcessed = governer.mpDeferJobListener->onJobProcessed(description.info.jobId);
    VYN_LOGI(LOGIC, "on before deferJob start, its pre process state :%d", isPreProcessed);
    // A copy, since the level and the sequence of this replay are added to it.
    initParams = *initItem.params;
    add(initParams, "job_level", level);
    add(initParams, "defer_job_sequence_id", job.mSequence);
    initEnv();
    VYN_LOGI(LOGIC, "deferJob has sent init!");
    return true;
}

void VYNDeferJobGoverner::Replay::initEnv() {
    static const KV& noTags = *new KV;  // also while the process exits
    governer.mEnv.initDeferJobEnv(initParams, initItem.vendorTags ? *initItem.vendorTags : noTags, initItem.staticMeta);
}

// ---- in the manager

void VYNDeferJobGoverner::Replay::play() {
    const int64_t jobId = description.info.jobId;
    {
        // It may have been chosen before its identity was known, and the manager may still be ending its preparation.
        std::unique_lock lock(governer.mJobMutex);
        // Also wakes when the governer stops, so the job thread does not hang on a capture that is
        // still ending. The lock is released before the hold is acquired.
        governer.mJobCond.wait(lock, [&] { return governer.mStopped || !governer.isInManagerLocked(jobId); });
    }
    if (!governer.mHold.acquire(HELD_BY_REPLAY)) return endUnprocessed();
    // Asked again after both waits, as a cancel may have come during either. From here on the hold
    // has to be released on every way out.
    if (!isWanted()) {  // stopped before the manager has heard of it
        governer.mHold.release(HELD_BY_REPLAY);
        return endUnprocessed();
    }
    // Registers the job before its start. If the start is refused, dropDeferJob takes that back.
    manager->doDeferJob(jobId, description.captureMode);
    // Again: the algorithms may have been given up since. From now on they stay.
    initEnv();

    add(startParams, "job_level", level);
    add(startParams, "defer_job_sequence_id", job.mSequence);
    add(startParams, "identity", jobId);
    if (isPreProcessed) add(startParams, "pre_proc_job_flag", 1);
    if (manager->startCapture(startParams, job.mSimulationMode) != 0) {
        manager->dropDeferJob(jobId);
        governer.mHold.release(HELD_BY_REPLAY);
        return endUnprocessed();
    }
    VYN_LOGI(LOGIC, "deferJob has sent startCapture!");
    std::vector<image_info_t> images;
    addFrames(images);
    // After an accepted start the manager has to hear of an end, so a request that fails is
    // followed by a cancel.
    if (!request(images)) cancel(images);
    governer.mHold.release(HELD_BY_REPLAY);
}

void VYNDeferJobGoverner::Replay::addFrames(std::vector<image_info_t>& images) {
    for (size_t i = 0; i < items.frames.size(); ++i) {
        ReplayFrame& frame = items.frames[i];
        KV params = withoutFiles(*frame.params);
        add(params, "frame_sharpness", sharpness[i]);
        addAddress(params, "preview_result_data_ptr", frame.previewResult);
        add(params, "identity", description.info.jobId);  // those of a burst may have come with others
        add(params, "defer_job_sequence_id", job.mSequence);
        logPreviewResult("addframe ", frame.image.frameId, frame.previewResult);
        const bool isTaken = manager->addFrameBuff(params, {frame.image}) == 0;
        // A frame that the manager took is no longer released here; one that it refused is
        // released at once.
        isTaken ? frame.forget() : frame.release();
        // Added for refused frames too, so images has one entry for each frame of the job.
        images.push_back(frame.image);  // only its numbers
    }
}

KV VYNDeferJobGoverner::Replay::requestParams() {
    KV params = withoutFiles(*items.params);
    // Points into this Replay, so it is good only until doOneJob is done.
    addAddress(params, "defer_job_depth_map_data", &items.depthMap);
    add(params, "identity", description.info.jobId);
    add(params, "defer_job_trigger_type", triggerType);
    add(params, "tracking_trigger_timestamp", triggerTimestamp);
    add(params, "job_level", level);
    add(params, "defer_job_access_exif_data", accessExifData);
    add(params, "defer_job_load_cost", job.getLoadCost());
    add(params, "defer_job_start_process_time", startTime);
    add(params, "defer_job_sequence_id", job.mSequence);
    // Left out when the client gave no file, so the manager does not see a descriptor of -1.
    if (dngFd != -1) add(params, "dng_fd", dngFd);
    if (heifFd != -1) add(params, "heif_fd", heifFd);
    addAddress(params, "preview_result_data_ptr", items.previewResult);
    if (isPreProcessed) {
        add(params, "pre_proc_job_flag", 1);
        addAddress(params, "pre_proc_job_res_cb_ptr", governer.mpPreProcessResultCallback);
    }
    return params;
}

// False when the job is not wanted any more, or refused.
bool VYNDeferJobGoverner::Replay::request(const std::vector<image_info_t>& images) {
    {
        // One step with the mark: a stop either comes before it, or finds the job in the manager.
        const std::lock_guard lock(governer.mJobMutex);
        // The start has already reached the manager, so false makes play send a cancel.
        if (!isWanted()) return false;
        job.mSentToCaptureManager = true;
    }
    const KV params = requestParams();
    logPreviewResult("processImage", images.empty() ? 0 : images.front().frameId, items.previewResult);
    // On refusal the descriptors keep their values, and the destructor closes them.
    if (manager->processImages(params, images, algos, items.watermark, job.mSimulationMode) != 0) return false;
    // The manager has them now. Without this the destructor would close files that are still in
    // use.
    dngFd = heifFd = -1;
    VYN_LOGI(LOGIC, "deferJob has sent process!");
    return true;
}

// The manager reports the end of the job.
void VYNDeferJobGoverner::Replay::cancel(const std::vector<image_info_t>& images) {
    // Names the job by identity, level and sequence, the same values that the start carried.
    KV params = {{"capture_job_type", "1"}};
    add(params, "identity", description.info.jobId);
    add(params, "job_level", level);
    add(params, "defer_job_sequence_id", job.mSequence);
    manager->cancelProcess(params, images);
    VYN_LOGW(LOGIC, "deferJob has sent cancel. jobId=%ld, isCached=%d", description.info.jobId, job.isCached());
}

// ---- failure

// The files of a useless job stay until the application deletes it.
void VYNDeferJobGoverner::handleLoadError(int32_t error, const JobPtr& job) {
    Afterwards after(*this);
    const std::lock_guard lock(mJobMutex);
    // The application has deleted this job already, so it gets no error for it.
    if (!job->mDeleted)
        after.tell(CALLBACK_MSG_NOTIFY_ERROR, {"identity", std::to_string(job->getJobInfo().jobId), "failed_reason",
                                               VYNFileStorage::getFailReasonStr(reasonOf(error))});
    removeExecutingLocked(job);
    VYN_TRACE_ASYNC_END("DeferJob", job->mSequence);
    // Lack of memory may pass: the job is counted as failed once more and goes back to the cached
    // ones. Other errors are final, so the job is cancelled, its items are given up and the ready
    // list is updated.
    if (error == IO_NO_MEMORY) {
        ++job->mFailures;  // the others need not wait until it can be read
        return saveCacheJobLocked(job, after);
    }
    job->setJobState(DEFER_JOB_CANCELED);
    after.items.push_back(job->giveUp());
    updateReadyJobLocked({}, 0, job->mProcLevel, 0);
}

}  // namespace android
