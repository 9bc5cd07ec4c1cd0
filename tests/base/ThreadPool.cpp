/*
 * Checks the order, the waiting, the start and the end of a pool whose jobs wait in queues by
 * priority. Where the order of events matters, a first job blocks the only worker on a promise, so
 * that the test decides what is queued before anything else runs. Results are read after
 * waitAllWorkDone().
 */
#include "standin.h"

#include <pictral/VYNThreadPool.h>

#include <gtest/gtest.h>

#include <atomic>
#include <climits>
#include <fstream>
#include <functional>
#include <future>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <vector>

namespace {

TEST(ThreadPool, TakesTheOldestJobOfTheLowestQueue) {
    VYNThreadPool pool(1, "pool");
    std::promise<void> started, begin;
    // Without this job the worker could take the first of the six below before the others are
    // posted.
    pool.postJob(0, [&started, future = begin.get_future().share()] {
        started.set_value();
        future.wait();
    });
    started.get_future().wait();
    std::vector<int> order;
    const auto note = [](std::vector<int>& list, int number) { list.push_back(number); };
    const int priorities[] = {2, 1, 9, 0, 1, -3};
    for (int i = 0; i < 6; ++i) pool.postJob(priorities[i], note, std::ref(order), i);
    EXPECT_FALSE(pool.isJobEmpty());
    EXPECT_TRUE(pool.getState());
    begin.set_value();
    EXPECT_TRUE(pool.waitAllWorkDone());
    // Priority -3 joins queue 0, so jobs 3 and 5 come first in the order of posting, then 1 and 4
    // of priority 1, then 0 and 2.
    EXPECT_EQ(order, (std::vector<int>{3, 5, 1, 4, 0, 2}));
}

TEST(ThreadPool, WaitsForJobsThatPostJobs) {
    VYNThreadPool pool(3, "pool");
    std::atomic<int> done{0};
    std::function<void(int)> split = [&](int depth) {
        if (depth > 0)
            for (int i = 0; i < 2; ++i) pool.postJob(i, split, depth - 1);
        // Children are posted before their parent ends, so the pool can't look idle in between.
        // Depth 6 makes 1 + 2 + ... + 64 = 127 jobs.
        ++done;
    };
    for (int round = 1; round <= 50; ++round) {
        pool.postJob(2, split, 6);
        pool.waitAllWorkDone();
        ASSERT_EQ(done, round * 127);
        ASSERT_TRUE(pool.isJobEmpty() && !pool.getState());
    }
}

TEST(ThreadPool, NamesItsThreads) {
    VYNThreadPool pool(2, "VynPool");
    const std::vector<int> tids = pool.getTids();
    ASSERT_EQ(tids.size(), 2u);
    std::set<std::string> names;
    for (const int tid : tids) {
        std::string name;
        std::ifstream("/proc/self/task/" + std::to_string(tid) + "/comm") >> name;
        names.insert(name);
    }
    EXPECT_EQ(names, (std::set<std::string>{"VynPool0", "VynPool1"}));
}

TEST(ThreadPool, StartsItsThreadsWhenItCan) {
    std::atomic<int> done{0};
    for (const int failures : {1, 3, 7, INT_MAX}) {  // of two threads, when the pool is made, asked, used, waited for
        standin::failThreads(0, failures);
        VYNThreadPool pool(2, "pool");
        // Making the pool and asking it try two threads each, so up to three failures still leave
        // one that starts by now.
        EXPECT_EQ(pool.start(), failures < 4);
        pool.postJob(0, [&done] { ++done; });
        pool.waitAllWorkDone();
    }
    standin::failThreads(0, 0);
    // The job of the last round ran too, although no thread could ever start, so waiting has to
    // get jobs done without a worker.
    EXPECT_EQ(done, 4);
}

TEST(ThreadPool, EndDropsWhatWaits) {
    VYNThreadPool pool(1, "pool");
    std::promise<void> started, end;
    std::atomic<int> late{0};
    pool.postJob(0, [&, future = end.get_future().share()] {
        started.set_value();
        future.wait();
    });
    started.get_future().wait();
    // The waiting job owns a copy. A use count of 1 at the end proves that the job was destroyed
    // and not merely skipped.
    const auto held = std::make_shared<int>();
    pool.postJob(0, [&late, held] { ++late; });
    std::thread waiter([&] { pool.waitAllWorkDone(); });
    // Ending the pool waits for the blocked job and needs a thread of its own. The queue must
    // become empty before that job is released, or the worker could still take the second one.
    std::thread ending([&] { pool.deInit(); });
    while (!pool.isJobEmpty()) std::this_thread::yield();
    end.set_value();
    ending.join();
    waiter.join();
    EXPECT_EQ(held.use_count(), 1);
    pool.postJob(0, [&] { ++late; });
    pool.deInit();
    EXPECT_TRUE(pool.waitAllWorkDone());
    EXPECT_EQ(late, 0);
}

}  // namespace
