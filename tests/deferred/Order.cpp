// Which job comes next when the application names none.

#include "deferred/DeferJobStrategies.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>
#include <vector>

namespace {

// Builds lists of jobs from short rows and checks which one the strategy picks. have() turns the
// rows into DeferJob objects, next() asks a strategy made afresh from the history, the list and a
// request, and all() repeats that and removes each chosen job. The history belongs to the fixture
// and not to the strategy, so one choice can depend on the call before it.
struct Job {
    int64_t id;
    int32_t type = 0;
    int64_t group = 0;
    std::string title = "", algos = "";
    DeferJobState state = DEFER_JOB_WAITING;
    bool inTrash = false;
    int32_t endedProcesses = 0, failures = 0;
};

class JobOrder : public testing::Test {
protected:
    void have(std::initializer_list<Job> list) {
        jobs.clear();
        for (const Job& job : list) {
            DeferJobDescription description;
            description.info = {job.type, job.group, job.id, true};
            description.captureMode = CAP_MODE_COMMON;
            description.algoList = job.algos;
            description.pictureTitle = job.title;
            jobs.push_back(std::make_shared<DeferJob>(nullptr, nullptr, nullptr, description));
            jobs.back()->setJobState(job.state);
            jobs.back()->mInTrashBin = job.inTrash;
            jobs.back()->mEndedProcesses = job.endedProcesses;
            jobs.back()->mFailures = job.failures;
        }
    }
    // -1 stands for no job, so no row may use it as its id.
    int64_t next(const JobInfo& request = {}) {
        const auto job = VYNDeferJobTragerStrategy::getStrategy(history, jobs, request)->getNextJob();
        return job ? job->getJobInfo().jobId : -1;
    }
    std::vector<int64_t> all() {  // each one is finished before the next is chosen
        std::vector<int64_t> order;
        for (int64_t id = next(); id != -1; id = next()) {
            order.push_back(id);
            std::erase_if(jobs, [id](const auto& job) { return job->getJobInfo().jobId == id; });
        }
        return order;
    }

    std::vector<std::shared_ptr<DeferJob>> jobs;
    DeferJobHistory history;
};

using Ids = std::vector<int64_t>;

TEST_F(JobOrder, BeginsWithTheNewest) {
    have({{1}, {2}, {.id = 3, .state = DEFER_JOB_RUNNING}});
    // 3 is newer but runs already.
    EXPECT_EQ(next(), 2);
    have({{1}, {2}, {3}});
    EXPECT_EQ(all(), (Ids{3, 2, 1}));
    EXPECT_EQ(next(), -1);
}

TEST_F(JobOrder, LeavesLaterBurstFramesRisksAndTheTrashForTheEnd) {
    have({{1},
          {2, 2, 9, "IMG_1_COVER"},
          {3, 2, 9, "IMG_1_2"},
          {4, 2, 9, "IMG_1_3"},
          {.id = 5, .inTrash = true},
          {.id = 6, .inTrash = true, .endedProcesses = 1},
          {.id = 7, .failures = 1},
          {.id = 8, .endedProcesses = 2},
          {.id = 9, .endedProcesses = 1},
          {.id = 10, .endedProcesses = 1}});
    // The cover 2 stands for its burst and comes first, then the plain job 1, then the other
    // frames. After them come jobs with one ended process, with two, with a failure, and last the
    // trash, where 6 has ended once.
    EXPECT_EQ(all(), (Ids{2, 1, 4, 3, 10, 9, 8, 7, 5, 6}));
}

TEST_F(JobOrder, GoesToBothSidesOfTheOneThatWasAskedFor) {
    have({{1}, {2}, {.id = 3, .state = DEFER_JOB_RUNNING}, {4}, {5}});
    // The older neighbour comes first, then the newer one. Beyond either end of the list only one
    // side has a job, so it is given twice.
    history.requestedJobId = 3;
    EXPECT_EQ(next(), 2);
    EXPECT_EQ(next(), 4);
    for (const auto& [requested, expected] : {std::pair{9, 5}, {-1, 1}}) {
        history.requestedJobId = requested;
        EXPECT_EQ(next(), expected);
        EXPECT_EQ(next(), expected) << "on the other side there is none";
    }
}

TEST_F(JobOrder, PrefersJobsThatNeedNoOtherAlgorithms) {
    have({{.id = 1, .algos = "b"}, {.id = 2, .algos = "b, a"}, {.id = 3, .algos = "b,c"}});
    EXPECT_EQ(next(), 3) << "nothing was processed yet";
    // The last job used "b, a". Once its equal is gone, 1 with "b" is preferred to the newer 3,
    // which would need "c" as well. Another capture mode ends that preference.
    history.lastJob = jobs[1]->describe();
    EXPECT_EQ(next(), 2);
    jobs.erase(jobs.begin() + 1);
    EXPECT_EQ(next(), 1);
    history.lastJob.captureMode = CAP_MODE_NIGHT;
    EXPECT_EQ(next(), 3);
}

TEST_F(JobOrder, TakesABurstFromItsFirstFrame) {
    have({{10, 1, 7}, {12, 1, 7}, {15}});
    // Group 7 starts at its lowest id, and a group without jobs falls back to the newest job.
    // Group 0 gets nothing, although jobs wait.
    EXPECT_EQ(next({1, 7, 0, false}), 10);
    EXPECT_EQ(next({1, 8, 0, false}), 15);
    EXPECT_EQ(next({1, 0, 0, false}), -1);
    have({{.id = 10, .type = 1, .group = 7, .endedProcesses = 1}, {12, 1, 7}, {15}});
    // 10 has ended once, so 12 goes first. When 10 is alone in its group it still goes before the
    // newer 15.
    EXPECT_EQ(next({1, 7, 0, false}), 12);
    jobs.erase(jobs.begin() + 1);
    EXPECT_EQ(next({1, 7, 0, false}), 10) << "the user looks at the burst";
}

}  // namespace
