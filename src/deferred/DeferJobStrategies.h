#pragma once

#include "deferred/DeferJob.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace android {

// What the governor remembers for the choice of the next job.
struct DeferJobHistory {
    int64_t requestedJobId = 0;   // the last one that the application named; 0 after a new capture
    DeferJobDescription lastJob;  // the last one that was replayed; id 0 after a new capture
    bool lookBelow = true;        // where the adjacent strategy looks first; it changes sides each time
};

// Chooses the next job when the application starts one without naming it. Selections run under the governor's job
// mutex.
class VYNDeferJobTragerStrategy {
public:
    using JobPtr = std::shared_ptr<DeferJob>;
    // A job with what the strategies ask of it, read once.
    struct Candidate {
        JobPtr job;
        DeferJobDescription description;
        bool isWaiting;
        int64_t id() const { return description.info.jobId; }
    };
    using Jobs = std::vector<Candidate>;

    static std::unique_ptr<VYNDeferJobTragerStrategy> getStrategy(DeferJobHistory& history,
                                                                  const std::vector<JobPtr>& jobs,
                                                                  const JobInfo& request);
    virtual ~VYNDeferJobTragerStrategy() = default;

    // Null when none waits. Later frames of a burst come after the other photos, then those that have failed, the most
    // often at the end, and those in the trash bin last.
    JobPtr getNextJob();
    virtual JobPtr getNextJob(const Jobs& jobs) = 0;  // among some of them, in the order of the list

protected:
    explicit VYNDeferJobTragerStrategy(const std::vector<JobPtr>& jobs) : mJobsRef(jobs) {}

private:
    virtual bool isAskedFor(const JobInfo&) const { return false; }  // then it need not wait for the others

    const std::vector<JobPtr>& mJobsRef;
};

// The newest.
class VYNTimestampStrategy : public VYNDeferJobTragerStrategy {
public:
    explicit VYNTimestampStrategy(const std::vector<JobPtr>& jobs) : VYNDeferJobTragerStrategy(jobs) {}
    using VYNDeferJobTragerStrategy::getNextJob;
    JobPtr getNextJob(const Jobs& jobs) override;
};

// The neighbours of the photo that the application asked for, on both sides in turn.
class VYNAdjacentStrategy : public VYNDeferJobTragerStrategy {
public:
    VYNAdjacentStrategy(const std::vector<JobPtr>& jobs, DeferJobHistory& history)
        : VYNDeferJobTragerStrategy(jobs), mHistory(history) {}
    using VYNDeferJobTragerStrategy::getNextJob;
    JobPtr getNextJob(const Jobs& jobs) override;

private:
    DeferJobHistory& mHistory;
};

// One that needs no other algorithms than the last one.
class VYNClusterStrategy : public VYNDeferJobTragerStrategy {
public:
    VYNClusterStrategy(const std::vector<JobPtr>& jobs, const DeferJobDescription& lastJob)
        : VYNDeferJobTragerStrategy(jobs), mLastJob(lastJob) {}
    using VYNDeferJobTragerStrategy::getNextJob;
    JobPtr getNextJob(const Jobs& jobs) override;

private:
    const DeferJobDescription& mLastJob;
};

// The burst that the request names, from its first frame on.
class VYNGroupStrategy : public VYNDeferJobTragerStrategy {
public:
    VYNGroupStrategy(const std::vector<JobPtr>& jobs, const DeferJobDescription& lastJob, const JobInfo& request)
        : VYNDeferJobTragerStrategy(jobs), mLastJob(lastJob), mRequestJob(request) {}
    using VYNDeferJobTragerStrategy::getNextJob;
    JobPtr getNextJob(const Jobs& jobs) override;

private:
    bool isAskedFor(const JobInfo& job) const override { return job.groupId == mRequestJob.groupId; }

    const DeferJobDescription& mLastJob;
    const JobInfo mRequestJob;
};

bool isSubset(const std::vector<std::string>& all, const std::vector<std::string>& part);

}  // namespace android
using android::DeferJobHistory;
using android::isSubset;
using android::VYNAdjacentStrategy;
using android::VYNClusterStrategy;
using android::VYNDeferJobTragerStrategy;
using android::VYNGroupStrategy;
using android::VYNTimestampStrategy;
