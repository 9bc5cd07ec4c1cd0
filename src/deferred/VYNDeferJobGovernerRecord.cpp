// The calls of a capture that is processed later, on the client's threads.

#include "deferred/VYNDeferJobGoverner.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "debug/VYNSimulation.h"
#include "manager/VYNCaptureManager.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/PixelFormats.h"
#include "model/SloganBlocks.h"
#include "model/VYNBufferPool.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <system_error>
#include <utility>

namespace android {

namespace {

// Records a client's capture as a DeferJob: startCapture opens the recording, addFrame adds to it,
// processImage fills and saves the job, and cancelProcess or a second start drops it. The open
// recording is mpStorageJob, guarded by mRecordMutex; the job lists are guarded by mJobMutex,
// which is taken second where both are needed. Frames and messages that come up under these locks
// are collected in an Afterwards object declared before the locks, so it is destroyed once they
// are free. Where no recording is open, a cancel goes to the capture manager instead.
constexpr int64_t kMuchMemory = 14'000'000'000;

// The name is the last part of the key, so "memory" reads the setting that ends in
// cache.num.by.memory. decideCacheLimit takes 0 as switched off.
int readSwitch(const char* name) {
    return VYNJsonParser::getJsonValue<int>(std::string("com.kelmar.vyn.decide.cache.num.by.") + name, 0, "");
}

// Then its pictures and frames may have identities of their own.
bool isOfBurst(const KV& params) {
    // Wider than isSingleBurstShot: a burst_capture_type of 2 counts here but not there, and
    // burst_shot is enough without a type.
    return VYNParamsHolder::get(params, "burst_shot", false) || getValue(params, "burst_capture_type", 0) >= 1;
}

// The frames that the reference-frame entry kept of a capture that is given up.
GivenUpItems framesOf(const CaptureData& capture, VYNDataCallback callback) {
    // Makes one item per image, not per frame, and sets nothing but its imageInfo. The callback
    // travels with the items to whoever gives them up.
    std::vector<CacheItem> items;
    for (const DeferItemData& frame : capture.frameItems)
        for (const image_info_t& image : frame.imageInfos) items.emplace_back().imageInfo = image;
    return {std::move(items), callback};
}

}  // namespace

bool isSingleBurstShot(const KV& params) {
    // Stays -1 when the key is absent, which is not the same as 0: with type 0 burst_shot decides,
    // without a type the answer is false whatever burst_shot says.
    int type = -1;
    // The loop does not stop at a match, so the last entry counts if the key occurs twice.
    for (const auto& [key, value] : params)
        if (key == "burst_capture_type") type = parseNumber(value, 0);
    return type == 1 || (type == 0 && VYNParamsHolder::get(params, "burst_shot") == "true");
}

// Returns a shared pointer taken under the lock, so the caller can go on using the job even if the
// recording ends in the meantime.
VYNDeferJobGoverner::JobPtr VYNDeferJobGoverner::storageJob() {
    const std::lock_guard recording(mRecordMutex);
    return mpStorageJob;
}

// A start after one that never ended. The earlier capture is given up.
void VYNDeferJobGoverner::checkStartCaptureSequence() {
    // Runs before startCapture locks mRecordMutex, because storageJob and cancelProcess lock it
    // themselves.
    if (!mAppStartCaptureArrived) return;
    const JobPtr open = storageJob();
    VYN_LOGE(LOGIC, "double startCapture, mAppStartCaptureArrived=%d, mStorageJob=%p", 1, open.get());
    if (open) {
        VYN_LOGW(LOGIC, "last startCapture not cancel/process, cancelProcess");
        cancelProcess({}, {});
    } else {
        VYN_LOGW(LOGIC, "last startCapture not cancel/process, releaseCaptureManager");
        // No recording is open, so the earlier start belongs to a live capture. It is ended in the
        // manager, and its hold is released as cancelProcess would do.
        if (mpCaptureManager) mpCaptureManager->cancelProcess({}, {});
        mAppStartCaptureArrived = false;
        mHold.release(HELD_BY_LIVE_CAPTURE);
    }
    // Looked up again after the cancel: the message carries the job that is still open, or
    // identity 0 and job type 0 if none is left.
    const JobPtr left = storageJob();
    Afterwards(*this).tell(
        CALLBACK_MSG_REPORT_TRACKING,
        {"fatal_error_type", "fatal_error_double_start_capture", "fatal_error_message", "double startCapture",
         "identity", std::to_string(left ? left->getJobInfo().jobId : 0), "capture_job_type", left ? "1" : "0"});
}

int VYNDeferJobGoverner::startCapture(const KV& params, int simulation) {
    VYN_LOGI(LOGIC, "deferJobGoverner startCapture E");
    checkStartCaptureSequence();
    mpVYNIOController->updateEnvParams(params);
    readDeferJobFromDiskIfNeed();
    const auto init = mEnv.clientInit();
    const auto job = std::make_shared<DeferJob>(mpCaptureManager, mpVYNIOController.get(), mDataCallback);
    job->mSimulationMode = simulation;
    // Lives until the function returns, so whatever dropRecording hands over is dealt with after
    // both mutexes are free.
    Afterwards after(*this);
    {
        const std::lock_guard recording(mRecordMutex);
        // Still possible after the check above, which has given the mutex back. Only one recording
        // may be open, so this one is dropped before the new job is stored.
        if (mpStorageJob) {
            VYN_LOGE(LOGIC, "mpStorageJob not nullptr! del it first!!");
            dropRecording({}, after);
        }
        job->startCapture(params, init->info, init->info.vendorTags);
        mMemSize = 0;
        {
            const std::lock_guard lock(mJobMutex);
            forgetHistoryLocked();
            // The job gets its number before it is put into the list, under the same lock, so
            // whoever finds it in mJobs sees a valid sequence. It tells jobs apart while their
            // identity is still 0.
            job->mSequence = mJobSequence++;
            mJobs.push_back(job);
        }
        mpStorageJob = job;
        mIsBurst = isOfBurst(params);
        // Stands for the recording in concernsAnotherRecording and dropRecording as long as the
        // job's own identity is 0.
        mStartIdentity = getValue(params, "identity", 0);
        VYN_LOGI(LOGIC, "deferJobGoverner startCapture mStorageJob %p", job.get());
        // Kept until processImage, which passes it to the reference-frame entry.
        mForceStart = getValue(params, "force_start", 0) != 0;
        VYN_LOGI(LOGIC, "isForceStart=%d, isLivePhoto = %d", mForceStart, getValue(params, "livephoto_enable", 0) != 0);
        mpRefFrameImpl->startCapture(params);
        mAppStartCaptureArrived = true;
    }
    // Outside mRecordMutex, so that frames of the new recording need not wait while the manager
    // starts and cancels.
    preInitialise(params, simulation, job->mSequence);
    VYN_LOGI(LOGIC, "deferJobGoverner startCapture X");
    return 0;
}

// One start and cancel in the manager, so that the algorithms are ready when the job is replayed.
void VYNDeferJobGoverner::preInitialise(const KV& params, int simulation, int64_t sequence) {
    if (!mpCaptureManager || mEnv.isInited() ||
        !VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.preinit.support", false, ""))
        return;
    {
        const std::lock_guard lock(mJobMutex);
        // A job under way sets the environment up itself in Replay::initEnv, so there is nothing
        // to prepare.
        if (!mExecuteJobs.empty()) return;
    }
    VYN_LOGI(LOGIC, "isLivePhoto startcapture called");
    const int64_t identity = getValue(params, "identity", -1);
    VYN_LOGW(ALGO_LAO, "start FORCE_START defer job: %ld", identity);
    if (!mHold.acquire(HELD_BY_PRE_INIT)) return;
    const auto init = mEnv.clientInit();
    mEnv.initDeferJobEnv(init->info.params, init->info.vendorTags, init->info.staticMetadata);
    if (mpCaptureManager->startCapture(params, simulation) == 0) {
        {
            const std::lock_guard lock(mJobMutex);
            // Entered before the cancel goes out, under the same sequence that the cancel carries
            // as defer_job_sequence_id. The cancel itself names identity -1, so the sequence is
            // what ties the two together.
            mEndingCaptures[sequence] = getValue(params, "identity", 0);
        }
        VYN_LOGI(ALGO_LAO, "cancel FORCE_START defer job: %ld", identity);
        mpCaptureManager->cancelProcess({{"identity", "-1"},
                                         {"capture_job_type", "1"},
                                         {"job_level", "4"},
                                         {"defer_job_pre_init", "1"},
                                         {"defer_job_sequence_id", std::to_string(sequence)}},
                                        {});
    }
    // Reached whether or not the manager accepted the start, so that the hold and the environment
    // taken above are both given back.
    mHold.release(HELD_BY_PRE_INIT);
    mEnv.deinitDeferJobEnv();
}

// A refused frame returns -1 and leaves the recording open. The steps after the checks are ordered
// so that the reference-frame entry and mMemSize see only frames that the job has accepted.
int VYNDeferJobGoverner::addFrame(const std::vector<image_info_t>& images, const KV& params) {
    const std::lock_guard recording(mRecordMutex);
    if (!mpStorageJob) {
        VYN_LOGE(LOGIC, "mpStorageJob is nullptr!!");
        return -1;
    }
    VYN_LOGI(LOGIC, "deferJobGoverner addFrame E identity %ld", mpStorageJob->getJobInfo().jobId);
    if (images.size() != 1 || !images.front().imageBuffer) {
        VYN_LOGE(LOGIC, "%zu images in a call, expected one with a buffer", images.size());
        return -1;
    }
    if (VYNParamsHolder::get(params, "capture_algo_list").empty()) {  // no replay would take it
        VYN_LOGE(LOGIC, "algoFlag is null");
        return -1;
    }
    if (concernsAnotherRecording(params)) return -1;
    // Two jobs with one identity would share a directory, and neither would be whole.
    if (const int64_t identity = getValue(params, "identity", 0);
        mpStorageJob->getJobInfo().jobId == 0 && isKnownJob(identity)) {
        VYN_LOGE(LOGIC, "identity %ld belongs to another job", identity);
        return -1;
    }
    mpVYNIOController->updateEnvParams(params);
    if (mpStorageJob->addFrame(images, params) != 0) return -1;
    mpRefFrameImpl->addFrameBuff(images, params);
    VynBufferDesc desc;
    camVynBufferDesc(images.front().imageBuffer, &desc);
    // Adds up the size without padding over the accepted frames. It starts at 0 with each
    // recording and is cleared when the recording ends.
    mMemSize += desc.sizeNoPadding;
    VYN_LOGI(LOGIC, "deferJobGoverner addFrame X");
    return 0;
}

// Needs mRecordMutex, and an open recording. Cameras deliver late frames, and a request may come twice. To a burst
// belong identities that no earlier photo has.
bool VYNDeferJobGoverner::concernsAnotherRecording(const KV& params) {
    // Before the job has an identity, the one from startCapture is compared instead: with jobId 0
    // and a start for 5, open is 5.
    const int64_t jobId = mpStorageJob->getJobInfo().jobId, open = jobId == 0 ? mStartIdentity : jobId;
    const int64_t identity = getValue(params, "identity", 0);
    if (isSameCapture(identity, open)) return false;
    // In a burst any call may bring a new identity until the job has one; after that, only a call
    // that carries burst parameters itself.
    const bool mayDiffer = mIsBurst && (jobId == 0 || isOfBurst(params));
    // Even then an identity is refused if it was just given up or belongs to a known job, so a
    // late frame of a cancelled picture does not slip into the next recording. This lookup locks
    // mJobMutex.
    if (mayDiffer && identity != mGivenUpIdentity && !isKnownJob(identity)) return false;
    VYN_LOGE(LOGIC, "a call for %ld, but %ld is recorded", identity, open);
    return true;
}

bool VYNDeferJobGoverner::isKnownJob(int64_t jobId) {
    // 0 means that no identity is set yet, so it cannot clash with another job.
    if (jobId == 0) return false;
    const std::lock_guard lock(mJobMutex);
    // Jobs that failed count as well: mErrorJobs keeps lists of identities, and each list is
    // searched.
    return findJobLocked(jobId) || std::any_of(mErrorJobs.begin(), mErrorJobs.end(), [jobId](const auto& entry) {
               return std::find(entry.second.begin(), entry.second.end(), jobId) != entry.second.end();
           });
}

// Ends the recording once the request is accepted. From then on it returns 0 even if the job
// cannot be saved; the client learns of that through the error message from reportLost.
int VYNDeferJobGoverner::processImage(const KV& params, const std::vector<image_info_t>& images,
                                      slogan_info_v& watermark, int simulation) {
    VYN_LOGI(LOGIC, "deferJobGoverner processImage E");
    Afterwards after(*this);
    const std::lock_guard recording(mRecordMutex);
    // A second reference, because mpStorageJob is reset before the function is done.
    const JobPtr job = mpStorageJob;
    if (!job || concernsAnotherRecording(params)) return -1;
    const int64_t jobId = job->getJobInfo().jobId;
    if (jobId <= 0) {
        VYN_LOGE(LOGIC, "a capture without frames and identity can't be stored");
        dropRecording({}, after);  // the files that a refused request names stay the client's
        mAppStartCaptureArrived = false;
        return -1;
    }
    // Stricter than concernsAnotherRecording, which may let another identity of a burst pass. Here
    // it has to be exactly the job's, or the request is refused and the recording stays open.
    if (const int64_t identity = getValue(params, "identity", 0); identity != jobId) {
        VYN_LOGE(LOGIC, "FATAL ERROR: identity not match, identity: %ld, jobId: %ld!!", identity, jobId);
        return -1;
    }
    // Refused without ending anything: the recording is still there for another request or a
    // cancel.
    if (images.empty() || VYNParamsHolder::get(params, "capture_algo_list").empty()) {
        VYN_LOGE(LOGIC, "%zu images, or algoFlag is null", images.size());
        return -1;
    }
    mpVYNIOController->updateEnvParams(params);
    job->mSimulationMode = simulation;
    job->processImage(params, images);

    CaptureData capture;
    const bool hasReference = mpRefFrameImpl->processImage(params, watermark, capture, mForceStart) == 0;
    VYN_LOGI(LOGIC, "%s", hasReference ? "refFrame success!" : "refFrame fail!");
    preAllocateRaw16Buffers(capture);
    const bool isFilled = job->fillJob(capture);
    watermark.reset();  // the job has its blocks
    // Set before the save, so that the limit already holds when this job is stored.
    if (isFilled) decideCacheLimit(params);
    if (isFilled && saveRecorded(job, after)) {
        const std::lock_guard lock(mJobMutex);
        VYN_LOGI(LOGIC, "deferjob:%s save success! mJobs size %zu",
                 VYNFileStorage::getJobName(job->getJobInfo()).c_str(), mJobs.size());
    } else {
        // Filling or saving has failed. What is still in the capture is given back here; the job
        // itself is wound up in reportLost.
        releaseSloganBlocks(capture.processItem.sloganInfo);
        VYN_FREE(capture.processItem.depthmapInfo.depthBuffer);
        after.items.push_back(framesOf(capture, mDataCallback));
        reportLost(job, after);
        VYNSimulation::endRecordingOf(jobId);
    }
    // Both outcomes end the recording here, so the next startCapture finds no open job.
    mMemSize = 0;
    mpStorageJob.reset();
    if (!isSingleBurstShot(params)) ++mCaptureTimes;
    mAppStartCaptureArrived = false;
    VYN_LOGI(LOGIC, "deferJobGoverner processImage X");
    return 0;
}

// False: the store refuses the job, which still has its items. One that is replayed already keeps them, too.
bool VYNDeferJobGoverner::saveRecorded(const JobPtr& job, Afterwards& after) {
    VYN_TRACE("DeferJob::SaveJobToDisk_%ld", job->getJobInfo().jobId);
    const std::lock_guard lock(mJobMutex);
    // A job that was deleted while it still waited is given up instead of saved, and true keeps
    // processImage from reporting it as lost. One whose replay has begun is saved even if deleted,
    // since the replay waits for its items.
    if (!job->mDeleted || job->getJobState() != DEFER_JOB_WAITING) return job->saveJob() != DeferJob::REFUSED;
    after.items.push_back(job->giveUp());
    return true;
}

// The capture cannot be kept. A replay that already waits for its items ends with it.
void VYNDeferJobGoverner::reportLost(const JobPtr& job, Afterwards& after) {
    const std::lock_guard lock(mJobMutex);
    // Read before cancelProcess, which may change the state. Only a waiting job is taken from the
    // lists and given up here; any other is left to its replay.
    const bool isWaiting = job->getJobState() == DEFER_JOB_WAITING;
    job->cancelProcess({});
    if (isWaiting) {
        std::erase(mJobs, job);
        std::erase(mReadyJobs, job);
        after.items.push_back(job->giveUp());
    }
    after.tell(CALLBACK_MSG_NOTIFY_ERROR, {"identity", std::to_string(job->getJobInfo().jobId), "failed_reason",
                                           VYNFileStorage::getFailReasonStr(REASON_FILE_INVALID)});
}

// How many jobs may stay in memory from now on.
void VYNDeferJobGoverner::decideCacheLimit(const KV& params) {
    // Read once, at the first call, and kept for the life of the process.
    static const int64_t totalMemory = getValue(mEnv.clientInit()->info.params, "total_memory", 0);
    const int byMemory = readSwitch("memory"), byLivePhoto = readSwitch("livephoto"), byRaw = readSwitch("hqraw"),
              byEdof = readSwitch("edof");
    // With all three feature switches off the limit stays as it is; the memory switch alone
    // changes nothing.
    if (byLivePhoto == 0 && byRaw == 0 && byEdof == 0) return;
    const int64_t feature = getValue(params, "capture_feature_type", 0);
    const bool isSpecial = (byLivePhoto != 0 && getValue(params, "livephoto_enable", 0) != 0) ||
                           (byRaw != 0 && feature == FEATURE_TYPE_HRQB) ||
                           (byEdof != 0 && feature == FEATURE_TYPE_EDOF2D);
    // With the memory switch on, an ordinary photo gets 2 jobs at a total_memory of 16,000,000,000
    // but 1 at 12,000,000,000. With that switch off it gets 2 either way. A special capture gets 1
    // in all cases.
    mpVYNIOController->setCacheMaxCnt(!isSpecial && (totalMemory > kMuchMemory || byMemory == 0) ? 2 : 1);
}

// Where packed raw frames are unpacked when the job is read, the buffers for that are made beside the client's call.
void VYNDeferJobGoverner::preAllocateRaw16Buffers(const CaptureData& capture) {
    if (!VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.storage.preunpack.enable", false, "")) return;
    int count = 0;
    uint32_t width = 0, height = 0;
    for (const DeferItemData& frame : capture.frameItems) {
        if (frame.imageInfos.empty() || !frame.imageInfos.front().imageBuffer) continue;
        VynBufferDesc desc;
        camVynBufferDesc(frame.imageInfos.front().imageBuffer, &desc);
        // Only frames in kRaw10 that the storage allows to be unpacked early are counted. The
        // buffers share one size, that of the last frame counted.
        if (desc.format != kRaw10 || !VYNFileStorage::isAllowedPreUnpack(&frame.params)) continue;
        ++count;
        width = desc.width;
        height = desc.height;
    }
    if (count == 0) return;
    try {
        // The lambda copies the numbers, so it does not depend on the capture. The future is kept
        // in a member because one from std::async blocks when it is destroyed; for the same reason
        // the assignment waits for an earlier allocation that still runs.
        mPreAllocation = std::async(std::launch::async, [=] {
            VYNBufferPool::getInstance().preAllocate(width, height, kRaw16, kImageUsage, count);
        });
    } catch (const std::system_error&) {
        VYN_LOGW(LOGIC, "no thread is left: the buffers are made when the job is read");
    }
}

// ---- cancel

int VYNDeferJobGoverner::cancelProcess(const KV& params, const std::vector<image_info_t>& images) {
    // Used where no recording is open or the call names another one. It does nothing if the
    // manager cannot be taken and the call concerns no other capture.
    const auto cancelSecondStage = [&] {  // of a live capture, or a later picture of a burst: one may be open
        if (!mpCaptureManager) return;
        const bool takesManager = takeManager();
        if (!takesManager && !concernsAnotherCapture(params)) return;
        // Without the manager by name alone: a stored burst may have it by now, and would take any picture of a burst
        // for its own.
        const KV name{{"identity", std::to_string(getValue(params, "identity", 0))}};
        mpCaptureManager->cancelProcess(takesManager ? params : name, images);
        if (takesManager) giveManager();
    };
    if (!mAppStartCaptureArrived) {
        VYN_LOGE(LOGIC, "not startCapture before cancel, so return");
        cancelSecondStage();
        return -1;
    }
    // Of two cancels at the same time the second returns at once instead of waiting for the first.
    if (mCancelRunning.exchange(true)) {
        VYN_LOGE(LOGIC, "cancelProcess running, so return");
        return -1;
    }
    // Used as a guard, not as an owner: the deleter just clears the flag, on every way out. It is
    // declared first, so the flag falls after the lock is released and the collected items are
    // handled.
    const std::unique_ptr<std::atomic<bool>, void (*)(std::atomic<bool>*)> running(
        &mCancelRunning, [](std::atomic<bool>* flag) { *flag = false; });
    Afterwards after(*this);
    std::unique_lock recording(mRecordMutex);
    if (!mAppStartCaptureArrived) return -1;  // its request came first
    if (!mpStorageJob) {
        // The mutex is given up before the manager is called, since its cancel needs nothing from
        // the recording.
        recording.unlock();
        VYN_LOGI(LOGIC, "cancel RT Job!");
        // If the manager refuses, the start stays open and the hold stays taken, so the client can
        // cancel again.
        if (mpCaptureManager && mpCaptureManager->cancelProcess(params, images) != 0) return -1;
        // The cancel was for some other capture, so the one that is open now keeps its start and
        // its hold.
        if (concernsAnotherCapture(params)) return 0;
        mAppStartCaptureArrived = false;
        mHold.release(HELD_BY_LIVE_CAPTURE);
        return 0;
    }
    if (concernsAnotherRecording(params)) {
        recording.unlock();
        cancelSecondStage();
        return -1;
    }
    dropRecording(params, after);
    mAppStartCaptureArrived = false;
    return 0;
}

// Needs mRecordMutex, and an open recording. Whoever replays it already ends it.
void VYNDeferJobGoverner::dropRecording(const KV& params, Afterwards& after) {
    // Detached first, so that no later frame or request finds the recording.
    const JobPtr job = std::exchange(mpStorageJob, nullptr);
    VYN_LOGI(LOGIC, "cancel DF Job!, mpStorageJob=%p", job.get());
    const int64_t jobId = job->getJobInfo().jobId;
    // Remembered so that late calls for it are not taken for a new picture of a burst.
    mGivenUpIdentity = jobId == 0 ? mStartIdentity : jobId;
    job->checkWaitByJobId();
    CaptureData capture;
    mpRefFrameImpl->cancelProcess(params, {}, capture);
    after.items.push_back(framesOf(capture, mDataCallback));
    mMemSize = 0;

    const std::lock_guard lock(mJobMutex);
    const bool isWaiting = job->getJobState() == DEFER_JOB_WAITING;
    job->cancelProcess(params);
    // A replay that already runs keeps its job in the lists. It sees the cancelled state in
    // Replay::load and ends the job there.
    if (!isWaiting) return;
    if (std::erase(mJobs, job) != 0) VYN_LOGE(LOGIC, "job %p canceled by app, erasing from mJobs", job.get());
    after.items.push_back(job->giveUp());
    if (std::erase(mReadyJobs, job) != 0) VYN_LOGI(LOGIC, "erasing %p form ready jobs", job.get());
}

}  // namespace android
