// Jobs of earlier processes, and what others ask about the jobs.

#include "deferred/VYNDeferJobGoverner.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "model/Names.h"
#include "preprocess/VYNPreProcessor.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstdint>

namespace android {

namespace {

bool isCameraId(const std::string& text) {
    return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '9'; });
}

// Several single burst shots count as one job.
int32_t convertSingleBurstShotJobAmount(int32_t count) {
    const auto ratios = VYNJsonParser::getInts("com.kelmar.vyn.defer.single.burst.shot.job.ratio", "");
    const int32_t ratio = ratios.empty() ? 5 : ratios.front();
    return divOrZero(count + ratio - 1, ratio);
}

// The small parameter lists of a stored job; empty when they can't be read.
KV readParams(const JobInfo& job, TaskType type, const std::string& root, bool& isUnknown) {
    KV params;
    const std::vector<CacheItem> items = VYNFileStorage::getItem(job, type, kReadParams, root, &isUnknown);
    if (!items.empty() && items.front().params) params = *items.front().params;
    for (const CacheItem& item : items) VYNFileStorage::releaseOneTask(item, nullptr);
    return params;
}

}  // namespace

// ---- the first look into the store

// The client hears of useless jobs after the locks are free, since it may answer with a command.
void VYNDeferJobGoverner::readDeferJobFromDiskIfNeed() {
    if (mDiskJobsLoaded) return;
    Afterwards after(*this);
    const std::lock_guard disk(mDiskMutex);
    if (mDiskJobsLoaded) return;
    const int64_t start = getPresentTime();
    VYNFileStorage::createDirectory(mStoragePath);  // else the first jobs would count as those of an older system
    VYNFileStorage::cleanStore(mStoragePath);
    VYN_LOGI(LOGIC, "getDiskJobInfo begin");
    const std::vector<JobInfo> stored = VYNFileStorage::getDiskJobInfo(mStoragePath);
    VYN_LOGI(LOGIC, "getDiskJobInfo end, job size=%zu", stored.size());

    Jobs jobs;
    if (isOTAUpgraded()) {
        for (const JobInfo& job : stored) {
            reportErrorDeferJob(job, REASON_DISK_FILE_INVALID_AFTER_OTA, after);
            VYN_LOGE(LOGIC, "report error job %ld after ota!!", job.jobId);
        }
    } else {
        if (mpDeferJobListener) mpDeferJobListener->onJobDiskInfoLoaded(mStoragePath);
        for (const JobInfo& job : stored) {
            VYN_LOGI(LOGIC, "deferJobInDisk.size %zu job=%s, isValid %d", stored.size(),
                     VYNFileStorage::getJobName(job).c_str(), job.valid);
            if (!jobs.empty() && jobs.back()->getJobInfo().jobId == job.jobId) {  // the list is in the order of ids
                VYN_LOGW(LOGIC, "the jobId %ld has exist mJobs", job.jobId);
                continue;
            }
            bool isUnknown = false;
            JobPtr made = job.valid ? createDeferJobInstance(job, isUnknown) : nullptr;
            if (made)
                jobs.push_back(std::move(made));
            else if (isUnknown)
                VYN_LOGE(LOGIC, "job %ld waits for the next start: its files can't be read now", job.jobId);
            else
                reportErrorDeferJob(job, REASON_FILE_INVALID, after);
        }
        if (stored.empty()) VYNFileStorage::writeJobFileSizeToFile(INT64_MAX, false);
    }
    const std::lock_guard lock(mJobMutex);
    for (const JobPtr& job : jobs) job->mSequence = mJobSequence++;
    mJobs.insert(mJobs.begin(), jobs.begin(), jobs.end());
    mDiskJobsLoaded = true;
    VYN_LOGI(LOGIC, "finish load jobs from disk, size=%zu, loadTime=%lldms", stored.size(),
             static_cast<long long>(getPresentTime() - start));
}

// The store names the system's build. Jobs of another one are of no use to this one's algorithms.
bool VYNDeferJobGoverner::isOTAUpgraded() {
    const std::optional<std::string> former = VYNFileStorage::storedBuild(mStoragePath);
    const std::string build = VYNFileStorage::currentBuild();
    VYN_LOGI(LOGIC, "ro.build.date.utc=%s preVersion=%s", build.c_str(), former.value_or("").c_str());
    if (!former || *former == build) return false;  // of a store that can't be read nothing is known
    VYNFileStorage::nameBuild(mStoragePath);        // if it fails, whoever writes a job tries again
    return true;
}

void VYNDeferJobGoverner::reportErrorDeferJob(const JobInfo& job, DeferJobFailedReason reason, Afterwards& after) {
    {
        const std::lock_guard lock(mJobMutex);
        mErrorJobs[reason].push_back(job.jobId);
    }
    after.tell(CALLBACK_MSG_NOTIFY_ERROR,
               {"identity", std::to_string(job.jobId), "failed_reason", VYNFileStorage::getFailReasonStr(reason)});
}

// Null when the job's parameters are of no use, or unknown: they can't be read now.
VYNDeferJobGoverner::JobPtr VYNDeferJobGoverner::createDeferJobInstance(const JobInfo& job, bool& isUnknown) {
    VYN_TRACE("createDeferJobInstance");
    const KV init = readParams(job, DEFER_INIT, mStoragePath, isUnknown);
    const KV request = readParams(job, DEFER_END, mStoragePath, isUnknown);
    if (init.empty() || request.empty()) {
        VYN_LOGE(LOGIC, "Cannot read the key_value_vector of job_%ld .", job.jobId);
        return nullptr;
    }
    const std::string cameraId = VYNParamsHolder::get(init, "camera_id");
    if (!isCameraId(cameraId)) {
        VYN_LOGE(LOGIC, "the cameraId is invalid of job_%ld", job.jobId);
        return nullptr;
    }
    DeferJobDescription stored;
    stored.info = job;
    stored.captureMode = getVYNCapMode(VYNParamsHolder::get(init, "capture_mode"), parseNumber(cameraId, 0));
    stored.algoList = VYNParamsHolder::get(init, "capture_algo_list");
    stored.algoTypes = algoListStringToAlgoTypeVec(VYNParamsHolder::get(request, "capture_algo_list"));
    stored.pictureTitle = VYNParamsHolder::get(request, "picture_title");
    stored.deferFd = VYNParamsHolder::get<int>(request, "defer_fd");
    auto made = std::make_shared<DeferJob>(mpCaptureManager, mpVYNIOController.get(), mDataCallback, stored);
    made->mEndedProcesses = VYNFileStorage::endedProcesses(job, mStoragePath);
    return made;
}

// The number of jobs before the store was read as a whole.
void VYNDeferJobGoverner::getJobInfoFromDisk(KV& answer) {
    const std::vector<JobInfo> stored = VYNFileStorage::getDiskJobInfo(mStoragePath);
    std::map<int64_t, int> byGroup;
    std::map<int32_t, int> byType;
    for (const JobInfo& job : stored) {
        ++byGroup[job.groupId];
        ++byType[job.jobType];
    }
    answer.push_back({"resultinfo_defer_job_execute_result", std::to_string(stored.size())});
    for (const auto& [group, count] : byGroup) {
        const int32_t type = getJobInfoByJobId(group).jobType;
        answer.push_back({std::to_string(group), std::to_string(type) + ":" + std::to_string(count)});
    }
    for (const auto& [type, count] : byType) {
        VYN_LOGI(LOGIC, "jobType=%d, size=%d", type, count);
        answer.push_back({std::to_string(type), std::to_string(count)});
    }
    answer.push_back({"resultinfo_defer_job_execute_return_code", "0"});
    VYN_LOGI(LOGIC, "disk Jobs size=%zu", stored.size());
}

// ---- look-ups and counts

VYNDeferJobGoverner::JobPtr VYNDeferJobGoverner::findJobLocked(int64_t jobId) {
    const auto found = std::find_if(mJobs.begin(), mJobs.end(),
                                    [jobId](const JobPtr& job) { return job->getJobInfo().jobId == jobId; });
    return found == mJobs.end() ? nullptr : *found;
}

// The job of that id, or the burst.
JobInfo VYNDeferJobGoverner::getJobInfoByJobId(int64_t id) {
    const std::lock_guard lock(mJobMutex);
    for (const JobPtr& job : mJobs) {
        const JobInfo info = job->getJobInfo();
        if (info.jobId == id) return {info.jobType, info.groupId, id, false};
        if (info.groupId == id) return {info.jobType, id, 0, false};
    }
    return {0, 0, id, false};
}

// The capture that is being recorded may be the one, but has no id before its first frame.
bool VYNDeferJobGoverner::isDeferJobExist(int64_t jobId) {
    JobPtr unnamed;
    {
        const std::lock_guard lock(mJobMutex);
        if (findJobLocked(jobId)) return true;
        unnamed = findJobLocked(0);
    }
    return unnamed && unnamed->getJobId(true) == jobId;
}

int32_t VYNDeferJobGoverner::getJobCountByJobTypeLocked(int32_t type) {
    return static_cast<int32_t>(std::count_if(mJobs.begin(), mJobs.end(),
                                              [type](const JobPtr& job) { return job->getJobInfo().jobType == type; }));
}

int32_t VYNDeferJobGoverner::getDeferJobAmountLocked() {
    const int32_t single = getJobCountByJobTypeLocked(1);
    return static_cast<int32_t>(mJobs.size()) - single + convertSingleBurstShotJobAmount(single);
}

int VYNDeferJobGoverner::getNormalDeferJobAmount() {
    const std::lock_guard lock(mJobMutex);
    return getJobCountByJobTypeLocked(0);
}

int VYNDeferJobGoverner::getBurstDeferJobAmount() {
    const std::lock_guard lock(mJobMutex);
    return convertSingleBurstShotJobAmount(getJobCountByJobTypeLocked(1)) + getJobCountByJobTypeLocked(2);
}

int64_t VYNDeferJobGoverner::getCacheMemory() {
    const int64_t stored = mpVYNIOController->getMemSize();
    VYN_LOGD(LOGIC, "mpVYNIOController->getMemSize=%ld, Governer->mMemSize=%ld", stored, mMemSize.load());
    return mMemSize + stored;
}

int VYNDeferJobGoverner::getHoldBuffers(int hash) { return mpVYNIOController->getHoldBuffers(hash); }

// Photos in the gallery's trash bin come last.
void VYNDeferJobGoverner::notifyPhotoStateChanged(const KV& params) {
    const std::set<int64_t> in = convertString2Set(VYNParamsHolder::get(params, "jobs_moved_in_trash_bin"));
    const std::set<int64_t> out = convertString2Set(VYNParamsHolder::get(params, "jobs_moved_out_trash_bin"));
    const std::lock_guard lock(mJobMutex);
    for (const JobPtr& job : mJobs) {
        const int64_t id = job->getJobInfo().jobId;
        if (in.contains(id))
            job->mInTrashBin = true;
        else if (out.contains(id))
            job->mInTrashBin = false;
    }
}

}  // namespace android
