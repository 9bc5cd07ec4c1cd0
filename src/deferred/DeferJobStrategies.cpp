/*
 * Picks the waiting job to replay next. getStrategy chooses a way of picking from the request, the
 * governor's history and the job list. getNextJob then sorts the jobs into ranked groups and
 * offers the strategy one group after another until it returns a job. Groups also contain jobs
 * that are not waiting, which the strategies skip. A strategy refers to the caller's list and,
 * except for the timestamp one, to the history, so it must not outlive them.
 */
#include "deferred/DeferJobStrategies.h"

#include "base/VYNText.h"
#include "model/Names.h"
#include "storage/VYNFileStorage.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <tuple>
#include <unordered_set>

namespace android {

namespace {

constexpr int32_t kBurstShot = 2;
using Jobs = VYNDeferJobTragerStrategy::Jobs;
using JobPtr = VYNDeferJobTragerStrategy::JobPtr;

// Of one range, in its direction.
template <class Iterator>
JobPtr firstWaiting(Iterator begin, Iterator end) {
    const auto found = std::find_if(begin, end, [](const auto& candidate) { return candidate.isWaiting; });
    return found == end ? nullptr : found->job;
}

bool isLaterBurstFrame(const DeferJobDescription& job) {
    // A frame without a title cannot be told from a cover, so it ranks with the other photos.
    return job.info.jobType == kBurstShot && !job.pictureTitle.empty() && !containsSubStr(job.pictureTitle, "_COVER");
}

std::vector<std::string> namesOf(const std::string& algoList) {
    std::vector<std::string> names;
    splitString(algoList, names, ",");
    return names;
}

}  // namespace

bool isSubset(const std::vector<std::string>& all, const std::vector<std::string>& part) {
    const std::unordered_set<std::string> known(all.begin(), all.end());
    // An empty part passes against any list.
    return std::all_of(part.begin(), part.end(), [&known](const std::string& name) { return known.contains(name); });
}

std::unique_ptr<VYNDeferJobTragerStrategy> VYNDeferJobTragerStrategy::getStrategy(DeferJobHistory& history,
                                                                                  const std::vector<JobPtr>& jobs,
                                                                                  const JobInfo& request) {
    // The order of these tests matters: a request of these types wins over a remembered id, and
    // that id over the algorithm lists.
    if (request.jobType == 1 || request.jobType == kBurstShot) {
        VYN_LOGI(LOGIC, "Select VYNGroupStrategy");
        return std::make_unique<VYNGroupStrategy>(jobs, history.lastJob, request);
    }
    if (history.requestedJobId != 0) {
        VYN_LOGI(LOGIC, "Select VYNAdjacentStrategy, lastReqIdFromApp %ld.", history.requestedJobId);
        return std::make_unique<VYNAdjacentStrategy>(jobs, history);
    }
    if (!jobs.empty() && !jobs.front()->describe().algoList.empty()) {
        VYN_LOGI(LOGIC, "Select VYNClusterStrategy");
        return std::make_unique<VYNClusterStrategy>(jobs, history.lastJob);
    }
    VYN_LOGI(LOGIC, "Select VYNTimestampStrategy");
    return std::make_unique<VYNTimestampStrategy>(jobs);
}

JobPtr VYNDeferJobTragerStrategy::getNextJob() {
    if (mJobsRef.empty()) return nullptr;
    // In their order. Those that fail take turns, so that none of them keeps another one waiting for ever.
    std::map<std::tuple<bool, bool, int32_t, int32_t, bool>, Jobs> groups;
    for (const JobPtr& job : mJobsRef) {
        Candidate candidate{job, job->describe(), job->getJobState() == DEFER_JOB_WAITING};
        const bool isLater = isLaterBurstFrame(candidate.description);
        const bool isOther = isLater || !isAskedFor(candidate.description.info);
        // The tuple compares from the left, with false before true. {false, false, 1, ...}
        // therefore precedes {false, true, 0, ...}: a job that was asked for and failed once still
        // goes before others that never failed. Among those others, a later burst frame without
        // failures precedes a photo with one, because isLater is compared last.
        groups[{job->mInTrashBin, isOther, job->mFailures, job->mEndedProcesses, isLater}].push_back(
            std::move(candidate));
    }
    // A group in which nothing waits gives null, and the next rank gets its turn.
    for (const auto& [rank, group] : groups)
        if (JobPtr job = getNextJob(group)) return job;
    return nullptr;
}

JobPtr VYNTimestampStrategy::getNextJob(const Jobs& jobs) { return firstWaiting(jobs.rbegin(), jobs.rend()); }

JobPtr VYNAdjacentStrategy::getNextJob(const Jobs& jobs) {
    if (jobs.empty()) return nullptr;
    const int64_t wanted = mHistory.requestedJobId;
    // The side is kept in the history because getStrategy makes a new object each time. A group
    // that yields no job changes it too.
    const bool below = std::exchange(mHistory.lookBelow, !mHistory.lookBelow);
    VYN_LOGI(LOGIC, "mDirection %d vJobs size %zu range [%ld ~ %ld]", below, jobs.size(), jobs.front().id(),
             jobs.back().id());
    if (below) {
        // Relies on ids rising along the list: nothing lies below, so the search goes up from the
        // smallest.
        if (wanted < jobs.front().id()) return firstWaiting(jobs.begin(), jobs.end());
        // Behind the last job with a smaller id.
        const auto border = std::find_if(jobs.rbegin(), jobs.rend(),
                                         [wanted](const Candidate& candidate) { return candidate.id() < wanted; });
        // With ids 3, 5, 8, 9 and 8 wanted, this tries 5, then 3. The next search tries 8, then 9,
        // because base() points one place behind 5.
        if (JobPtr job = firstWaiting(border, jobs.rend())) return job;
        return firstWaiting(border.base(), jobs.end());
    }
    if (wanted > jobs.back().id()) return firstWaiting(jobs.rbegin(), jobs.rend());
    const auto border = std::find_if(jobs.begin(), jobs.end(),
                                     [wanted](const Candidate& candidate) { return candidate.id() > wanted; });
    if (JobPtr job = firstWaiting(border, jobs.end())) return job;
    // For the same ids, 9 has been tried above, and this goes down through 8, 5 and 3.
    return firstWaiting(std::make_reverse_iterator(border), jobs.rend());
}

JobPtr VYNClusterStrategy::getNextJob(const Jobs& jobs) {
    if (jobs.empty()) return nullptr;
    VYN_LOGI(LOGIC, "Start VYNClusterStrategy, vJobs size %zu lastJob{jobId %ld, captureMode %s, algoList %s}",
             jobs.size(), mLastJob.info.jobId, getVYNCapModeString(mLastJob.captureMode).c_str(),
             mLastJob.algoList.c_str());
    const std::vector<std::string> lastNames = namesOf(mLastJob.algoList);
    const Candidate* newest = nullptr;
    for (auto candidate = jobs.rbegin(); candidate != jobs.rend(); ++candidate) {
        const DeferJobDescription& job = candidate->description;
        VYN_LOGI(LOGIC, "job{jobId %ld, captureMode %s state %d, algoList %s}", job.info.jobId,
                 getVYNCapModeString(job.captureMode).c_str(), candidate->job->getJobState(), job.algoList.c_str());
        if (!candidate->isWaiting) continue;
        if (mLastJob.info.jobId == 0) {
            VYN_LOGI(LOGIC, "Select ready job(jobId %ld) whose id is max", job.info.jobId);
            return candidate->job;
        }
        // After a job with "A,B" in the same mode, one with "B" fits and one with "B,C" does not.
        // The search runs from the back, so the last match in the list wins.
        if (job.captureMode == mLastJob.captureMode && isSubset(lastNames, namesOf(job.algoList))) {
            VYN_LOGI(LOGIC, "Select cluster job(jobId %ld)", job.info.jobId);
            return candidate->job;
        }
        // The fallback if nothing matches, chosen by id and not by position.
        if (!newest || newest->id() < candidate->id()) newest = &*candidate;
    }
    VYN_LOGI(LOGIC, "Select default job(jobId %s)", newest ? std::to_string(newest->id()).c_str() : "None");
    return newest ? newest->job : nullptr;
}

JobPtr VYNGroupStrategy::getNextJob(const Jobs& jobs) {
    // A request without a group gets null for every rank, so no job is chosen at all.
    if (jobs.empty() || mRequestJob.groupId == 0) return nullptr;
    VYN_LOGI(LOGIC,
             "Start VYNGroupStrategy, vJobs size %zu lastJob{jobType=%d, jobGid=%ld, jobId=%ld}, "
             "requstJob{jobType=%d, jobGid=%ld, jobId=%ld}",
             jobs.size(), mLastJob.info.jobType, mLastJob.info.groupId, mLastJob.info.jobId, mRequestJob.jobType,
             mRequestJob.groupId, mRequestJob.jobId);
    const Candidate *newest = nullptr, *firstOfGroup = nullptr;
    for (auto candidate = jobs.rbegin(); candidate != jobs.rend(); ++candidate) {
        if (!candidate->isWaiting) continue;
        if (!newest || candidate->id() > newest->id()) newest = &*candidate;
        // If 11, 12 and 13 of the wanted group wait beside 20 of another, 11 is chosen; 20 is
        // taken only if none of the wanted group waits here.
        if (candidate->description.info.groupId == mRequestJob.groupId &&
            (!firstOfGroup || candidate->id() < firstOfGroup->id()))
            firstOfGroup = &*candidate;
    }
    const Candidate* const chosen = firstOfGroup ? firstOfGroup : newest;
    VYN_LOGI(LOGIC, "Select resultJob=%s",
             chosen ? VYNFileStorage::getJobName(chosen->description.info).c_str() : "None");
    return chosen ? chosen->job : nullptr;
}

}  // namespace android
