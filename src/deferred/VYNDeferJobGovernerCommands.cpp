// What the application asks for: to start, pause and stop jobs, to finish or delete one, and to tell about them.

#include "deferred/VYNDeferJobGoverner.h"

#include "base/VYNDeferJobBoostMgr.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "debug/VYNSimulation.h"
#include "manager/VYNCaptureManager.h"
#include "preprocess/VYNPreProcessor.h"

#include <pictral/VYNCaptureAlgoTriggerProxy.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <iterator>

namespace android {

namespace {

// Key of the answer to three commands: a flag for DJ_CMD_IS_EXIST and DJ_CMD_HAS_CACHE, the total
// for DJ_CMD_GET_NUMBER.
constexpr char kResult[] = "resultinfo_defer_job_execute_result";
constexpr char kGalleryTouch[] = "stop_scene_gallery_touch";
constexpr int kMaxStops = 3;  // of a job that the user waits for

// For logs and traces only. The position in the table is the command number, so the "Unknown"
// entries keep later names in place: 12 gives "App start". Negative numbers and those from 20 on
// give "Unknown" as well.
const char* djCmd2Str(int command) {
    constexpr const char* kNames[] = {"Start",
                                      "Pause",
                                      "Resume",
                                      "Stop",
                                      "Unknown",
                                      "Finish",
                                      "Force write disk",
                                      "Delete data",
                                      "Is exist",
                                      "Get number",
                                      "Unknown",
                                      "Unknown",
                                      "App start",
                                      "Get job storage path",
                                      "single_burst_shot_end",
                                      "Notify photo state changed",
                                      "start preprocessor",
                                      "stop preprocessor",
                                      "Get error jobs",
                                      "DEBUG_L1_BOOST"};
    return command >= 0 && command < static_cast<int>(std::size(kNames)) ? kNames[command] : "Unknown";
}

// The level is the position of the name: "levle_df_2" gives 2. A name that is not in the table
// gives 5, one past the last position. Names are compared exactly, so their spelling here must
// match what the application sends.
int32_t findDJLevelByString(const std::string& name) {
    constexpr const char* kLevels[] = {"levle_rt", "levle_df_1", "levle_df_2", "levle_df_3", "levle_df_default"};
    return static_cast<int32_t>(std::find(std::begin(kLevels), std::end(kLevels), name) - std::begin(kLevels));
}

// Flags pass through here too: a bool widens to int64_t and is written as "1" or "0".
params_key_value_t answerOf(const char* key, int64_t value) { return {key, std::to_string(value)}; }

}  // namespace

// Without an identity the adjacent one names the job: identity 0 and adjacent identity 42 give
// target 42, and both 0 mean that no job is meant. The target is computed from the two before it,
// so it must stay declared after them. The parameters are held by reference and must outlive the
// command.
VYNDeferJobGoverner::Command::Command(int command, const KV& params)
    : command(command),
      params(params),
      identity(getValue(params, "identity", 0)),
      adjacentIdentity(getValue(params, "adjacent_identity", 0)),
      triggerTimestamp(getValue(params, "tracking_trigger_timestamp", 0)),
      level(findDJLevelByString(VYNParamsHolder::get(params, "job_level"))),
      target(identity == 0 ? adjacentIdentity : identity) {}

int VYNDeferJobGoverner::executeDeferJob(int number, const KV& params, KV& answer) {
    const Command command(number, params);
    VYN_LOGI(LOGIC, "cmd %s jobId=%ld djLevel %s", djCmd2Str(number), command.target,
             VYNParamsHolder::get(params, "job_level").c_str());
    // The count can be answered straight from the store while the jobs have not been read, which
    // spares this command the full read below.
    if (number == DJ_CMD_GET_NUMBER && !mDiskJobsLoaded) {
        getJobInfoFromDisk(answer);
        return DJ_OK;
    }
    // The commands look for their jobs in mJobs, so the stored ones must be there before any of
    // them runs.
    readDeferJobFromDiskIfNeed();
    VYN_TRACE("DeferJob::executeDeferJob_%s_%ld", djCmd2Str(number), command.target);
    const int result = execute(command, answer);
    // Added after the command has run, so this pair follows those that the command itself put into
    // the answer.
    answer.push_back(answerOf("resultinfo_defer_job_execute_return_code", result));
    VYN_LOGI(LOGIC, "returnCode %d", result);
    return result;
}

// Pause and stop put the identity into the answer before they act, so the caller gets it even if
// they fail for want of a manager.
int VYNDeferJobGoverner::execute(const Command& command, KV& answer) {
    switch (command.command) {
        case DJ_CMD_START:
            return start(command);
        case DJ_CMD_PAUSE:
            answer.push_back(answerOf("identity", command.target));
            return pause();
        case DJ_CMD_RESUME:
            return resume();
        case DJ_CMD_STOP:
            answer.push_back(answerOf("identity", command.target));
            return stopJobs(command.params);
        case DJ_CMD_FINISH:
            return executeFinal(command.target, VYNParamsHolder::get(command.params, "defer_job_app_save_fail"));
        case DJ_CMD_FORCE_WRITE:
            return forceWrite(command.params);
        case DJ_CMD_DELETE:
            deleteData(command);
            return DJ_OK;
        case DJ_CMD_IS_EXIST:
            answer.push_back(answerOf(kResult, isDeferJobExist(command.target)));
            return DJ_OK;
        case DJ_CMD_GET_NUMBER:
            getNumber(answer);
            return DJ_OK;
        case DJ_CMD_HAS_CACHE:
            answer.push_back(answerOf(kResult, hasUnwrittenJob()));
            return DJ_OK;
        case DJ_CMD_APP_START:
            // Starts the count anew that the client reads through captureTimes() for its preview
            // decision.
            mCaptureTimes = 0;
            return DJ_OK;
        case DJ_CMD_GET_STORAGE_PATH:
            answer.push_back({"defer_job_storage_path", mStoragePath});
            return DJ_OK;
        case DJ_CMD_PHOTO_STATE:
            notifyPhotoStateChanged(command.params);
            return DJ_OK;
        case DJ_CMD_START_PRE_PROCESSOR:
            // The preprocessor is null when it is disabled; the command then does nothing and
            // still succeeds.
            if (mpPreProcessor) mpPreProcessor->start();
            return DJ_OK;
        case DJ_CMD_STOP_PRE_PROCESSOR:
            if (mpPreProcessor) mpPreProcessor->stop();
            return DJ_OK;
        case DJ_CMD_GET_ERROR_JOBS:
            answer.push_back({"error_job_ids", errorJobs()});
            return 1;
        case DJ_CMD_L1_BOOST:
            VYNDeferJobBoostMgr::getInstance()->triggerTempBoost(DEFER_LEVEL_1);
            return DJ_OK;
        default:
            VYN_LOGE(LOGIC, "Cannot do any thing. Invalid deferJobExecuteCmd %s!!!", djCmd2Str(command.command));
            return DJ_OK;
    }
}

// ---- start, pause, stop

int VYNDeferJobGoverner::start(const Command& command) {
    // The state is read under the lock but acted on after it: executeForceStop takes mJobMutex
    // itself, and the mutex is not recursive.
    bool isRunning = false;
    {
        const std::lock_guard lock(mJobMutex);
        if (mJobs.empty()) {
            VYN_LOGW(LOGIC, "mJobs is empty, has no job to do.");
            return DJ_NO_JOB;
        }
        // Without a target no particular job is looked up, isRunning stays false, and the start
        // goes on with an empty request.
        if (const JobPtr job = command.target >= 1 ? findJobLocked(command.target) : nullptr) {
            // Set before the state is checked, so a job that is already under way gets the new
            // value as well.
            job->mAccessExifData = VYNParamsHolder::get(command.params, "defer_job_access_exif_data");
            // Every state but waiting counts as running, also that of a job which is stopping, or
            // is processed and awaits its confirmation.
            isRunning = job->getJobState() != DEFER_JOB_WAITING;
        }
    }
    if (isRunning) {
        VYN_LOGI(LOGIC, "job %ld already running", command.target);
        // A job that is under way is not started a second time; the request only raises the boost,
        // at the level it asks for.
        VYNDeferJobBoostMgr::getInstance()->triggerTempBoost(command.level);
        return DJ_ALREADY_RUNNING;
    }
    // Needs an identity of its own: a target that came from the adjacent identity never stops
    // other jobs. The stop must come before executeStart, because it empties mReadyJobs and would
    // throw out whatever the start had put there.
    if (command.target >= 1 && command.identity != 0 && getValue(command.params, "cancel_before_direct_job", 0) != 0) {
        const std::string stopScene = VYNParamsHolder::get(command.params, "stop_scene");
        VYN_LOGI(LOGIC, "stopBeforeStartDirectJob: mStopScene=%s, triggerIdentity=%ld", stopScene.c_str(),
                 command.target);
        executeForceStop(stopScene, command.target);
    }
    JobInfo request;
    if (command.target != 0) request = getJobInfoByJobId(command.target);
    if (request.jobId != 0 && isDeferJobExist(request.jobId)) request = getJobInfoByJobId(command.target);
    return executeStart(request, command.triggerTimestamp, command.level, command.adjacentIdentity);
}

int VYNDeferJobGoverner::pause() {
    // Set before the manager is checked, so the flag changes even when the result is
    // DJ_NO_MANAGER. resume() clears it in the same order.
    mPaused = true;
    if (!mpCaptureManager) return DJ_NO_MANAGER;
    VYN_LOGI(LOGIC, "DeferJob has sent to CaptureManager, so pause it from CaptureManager!");
    beginPause();
    return DJ_OK;
}

int VYNDeferJobGoverner::resume() {
    mPaused = false;
    if (!mpCaptureManager) return DJ_NO_MANAGER;
    VYN_LOGI(LOGIC, "notify the CaptureManager");
    mpCaptureManager->resumeDeferJob();
    return DJ_OK;
}

int VYNDeferJobGoverner::stopJobs(const KV& params) {
    // A stop also ends a pause that is still in force.
    if (endPause()) VYN_LOGE(LOGIC, "State error: current state is PAUSED, APP send STOP before RESUME!!!");
    // As trigger identity, -1 is below 1, which also turns off the exemption of the first
    // executing job: none is spared for a trigger's sake.
    return executeForceStop(VYNParamsHolder::get(params, "stop_scene"), -1);
}

// Stops the replayed jobs, but for the one with the trigger identity, and forgets those that were to come next. The
// manager ends those that it has; the others end before they reach it.
int VYNDeferJobGoverner::executeForceStop(const std::string& stopScene, int64_t triggerIdentity) {
    // Without a manager nothing is touched: the ready jobs and the states of the executing ones
    // stay as they are.
    if (!mpCaptureManager) return DJ_NO_MANAGER;
    int result = DJ_OK;
    // Identities are gathered under the lock and used after it is released, when the listener and
    // the manager may be called.
    std::vector<int64_t> cancelled, stopped;
    {
        const std::lock_guard lock(mJobMutex);
        mStopScene = stopScene;
        VYN_LOGI(LOGIC, "mStopScene=%s", stopScene.c_str());
        for (size_t i = 0; i < mExecuteJobs.size(); ++i) {
            DeferJob& job = *mExecuteJobs[i];
            const int64_t id = job.getJobInfo().jobId;
            if (id == triggerIdentity) continue;
            // When a certain job is to be started and at least two are executing, the first goes
            // on. With 10 and 11 executing and trigger 12, job 10 continues and 11 is stopped; if
            // 10 were alone, it would be stopped.
            if (triggerIdentity >= 1 && i == 0 && mExecuteJobs.size() >= 2) {
                VYN_LOGI(LOGIC, "not stop the first excute job=%ld, triggerIdentity=%ld", id, triggerIdentity);
                continue;
            }
            if (job.getJobState() == DEFER_JOB_RUNNING) job.setJobState(DEFER_JOB_STOPPING);
            // A job that has not reached the manager needs no more than the state set above; there
            // is nothing to stop in the manager yet.
            if (!job.mSentToCaptureManager) continue;
            // Only these stops are limited: those of level 1 in any scene, and those of level 2
            // when the gallery is touched. The counter belongs to the job and is not reset here,
            // so three stops bring it to 3 and the fourth is refused. Other jobs can be stopped
            // without limit, and the listener does not hear of them.
            if (job.mProcLevel == DEFER_LEVEL_1 || (stopScene == kGalleryTouch && job.mProcLevel == DEFER_LEVEL_2)) {
                if (job.mStopCount >= kMaxStops) {
                    VYN_LOGI(LOGIC, "gallery scene stop count reach max, do not stop job %ld", id);
                    // One refusal decides the result of the whole call, though the loop goes on
                    // and may still stop other jobs.
                    result = DJ_STOP_REFUSED;
                    continue;
                }
                ++job.mStopCount;
                cancelled.push_back(id);
            }
            VYN_LOGI(LOGIC,
                     "stopScene=%s, procLevel=%d, stopCount=%d, DeferJob %ld has sent to CaptureManager, so stop it "
                     "from CaptureManager!",
                     stopScene.c_str(), job.mProcLevel, job.mStopCount, id);
            mStopBeginTime = getPresentTime();
            stopped.push_back(id);
        }
        // This empties only the queue. The jobs remain in mJobs, where a later start can find
        // them.
        mReadyJobs.clear();
        if (auto* trigger = VYNCaptureAlgoTriggerProxy::getInstance()->getAlgoTriggerInterface())
            trigger->onAllDeferJobsRemoved();
    }
    if (mpDeferJobListener)
        for (const int64_t id : cancelled) mpDeferJobListener->onJobCancelled(id);
    for (const int64_t id : stopped) mpCaptureManager->stopDeferJob(id, false);
    return result;
}

// ---- data

// Waiting also ends what the store was asked for before, deletions for example.
int VYNDeferJobGoverner::forceWrite(const KV& params) {
    const bool waits = getValue(params, "is_syn_write_disk", 0) != 0;
    VYN_LOGI(LOGIC, "force write disk syn:%d ", waits);
    mpVYNIOController->forcewriteJob(waits);
    // Locked only after the write, so that a caller who waits for the disk does not block the job
    // thread and others that need mJobMutex. The result tells whether any jobs are known, not how
    // the write went.
    const std::lock_guard lock(mJobMutex);
    return mJobs.empty() ? DJ_NO_JOB : DJ_OK;
}

// A replay from memory has the only copy of the frames until the application has confirmed the picture.
bool VYNDeferJobGoverner::hasUnwrittenJob() {
    const std::lock_guard lock(mJobMutex);
    return mpVYNIOController->hasCache() ||
           std::any_of(mExecuteJobs.begin(), mExecuteJobs.end(), [](const JobPtr& job) { return job->isCached(); });
}

// A job in use ends as usual, but is not kept.
void VYNDeferJobGoverner::deleteData(const Command& command) {
    VYN_LOGI(LOGIC, "deleteJobFromDisk cmd %s jobId %ld", djCmd2Str(command.command), command.target);
    if (command.target == 0) return;
    // Serves when no job is found in memory below; otherwise the job's own information replaces
    // it.
    JobInfo request = getJobInfoByJobId(command.target);
    // Declared outside the locked block, so that what it collects is released on return, when the
    // mutex is free and the store has been asked to delete the job.
    Afterwards after(*this);
    {
        const std::lock_guard lock(mJobMutex);
        if (const JobPtr job = findJobLocked(command.target)) {
            request = job->getJobInfo();  // the id may be that of a burst, too
            std::erase(mJobs, job);
            if (std::erase(mReadyJobs, job) != 0) VYN_LOGE(LOGIC, "erasing %p form ready jobs", job.get());
            // Tells whoever still uses the job that it must not be kept. It is needed because
            // erasing it from the lists does not end a replay, which holds its own pointer.
            job->mDeleted = true;
            const DeferJobState state = job->getJobState();
            if (state == DEFER_JOB_PROCESSED) removeExecutingLocked(job);  // nobody will confirm its picture
            const bool isRecorded = job->getJobSource() == DEFER_DATA_FROM_COLLECTOR;
            // Items are given up here only if nobody works with them: the job is processed, or it
            // waits and its data does not come from the collector. In all other cases mDeleted
            // alone marks the job.
            if (state == DEFER_JOB_PROCESSED || (state == DEFER_JOB_WAITING && !isRecorded)) {
                after.items.push_back(job->giveUp());
                VYN_LOGI(LOGIC, "remove job %p", job.get());
            } else {
                VYN_LOGI(LOGIC, "job %p is running, not remove", job.get());
            }
        }
        // Runs even if no job was found, since a failed one may be listed only here.
        for (auto& [reason, ids] : mErrorJobs)
            if (std::erase(ids, command.target) != 0) VYN_LOGI(LOGIC, "erase error job: %ld", command.target);
    }
    VYNSimulation::endRecordingOf(command.target);
    mpVYNIOController->deleteJob(request, VYNParamsHolder::get(command.params, "delete_reason"));
    // Reports the identity of the job itself, which can differ from the target when the command
    // named a burst.
    if (mpDeferJobListener) mpDeferJobListener->onJobDeleted(request.jobId);
}

// ---- questions

void VYNDeferJobGoverner::getNumber(KV& answer) {
    const std::lock_guard lock(mJobMutex);
    const int32_t total = getDeferJobAmountLocked();
    VYN_LOGI(LOGIC, "size=%d, mJobs.size=%zu", total, mJobs.size());
    answer.push_back(answerOf(kResult, total));
    std::map<int64_t, int> byGroup;
    std::map<int32_t, int> byType;
    for (const JobPtr& job : mJobs) {
        ++byGroup[job->getJobInfo().groupId];
        ++byType[job->getJobInfo().jobType];
    }
    // Each group gives a pair of its identity and "type:count", then each type a pair of type and
    // count. Three jobs of type 1 in group 7 and one of type 2 in group 9 give 7 with "1:3", 9
    // with "2:1", then 1 with "3" and 2 with "1".
    for (const auto& [group, count] : byGroup) {
        // The search cannot come up empty, because the groups were taken from mJobs under the same
        // lock; without that, the iterator could not be dereferenced. The type shown is that of
        // the first match in the order of mJobs.
        const auto first = std::find_if(mJobs.begin(), mJobs.end(), [group = group](const JobPtr& job) {
            const JobInfo info = job->getJobInfo();
            return info.jobId == group || info.groupId == group;
        });
        answer.push_back(
            {std::to_string(group), std::to_string((*first)->getJobInfo().jobType) + ":" + std::to_string(count)});
    }
    for (const auto& [type, count] : byType) answer.push_back({std::to_string(type), std::to_string(count)});
}

std::string VYNDeferJobGoverner::errorJobs() {
    const std::lock_guard lock(mJobMutex);
    std::string text;
    // Identities are joined in the order of their reasons, which are not named: 5 and 6 under one
    // reason and 9 under the next give "5,6,9". Without error jobs the text is empty.
    for (const auto& [reason, ids] : mErrorJobs)
        for (const int64_t id : ids) text += (text.empty() ? "" : ",") + std::to_string(id);
    return text;
}

}  // namespace android
