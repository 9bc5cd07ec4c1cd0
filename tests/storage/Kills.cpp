// A process that dies at any moment: every job that the store has answered for comes back whole, with every pixel, and
// none that it has deleted. Each life is a process of its own, and so is each look at what it left.

#include "storage/StoreTest.h"

#include "fixtures/Chance.h"

#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <map>

namespace {

class Kills : public StoreTest {
protected:
    enum Answer : int32_t { STORED, DELETING, DELETED };
    struct Note {
        Answer answer;
        int64_t identity;
    };

    Kills() {
        if (pipe(mPipe) != 0) abort();
    }
    ~Kills() override {
        close(mPipe[0]);
        close(mPipe[1]);
    }

    void note(Answer answer, int64_t identity) const {
        const Note text{answer, identity};
        if (::write(mPipe[1], &text, sizeof(text)) != sizeof(text)) abort();
    }

    // What a client does with one photo after the other.
    void storeJob(VYNIOController& controller, int64_t identity) const {
        controller.saveJob(newJob(identity, shapeOf(identity)));
        controller.forcewriteJob(true);
        note(STORED, identity);
    }
    void replay(VYNIOController& controller, int64_t identity) const {
        const Loaded loaded = load(controller, identity);
        if (!loaded.is(identity, shapeOf(identity))) _exit(2);
        note(DELETING, identity);
        controller.deleteJob({0, 0, identity, false}, "finish");
        controller.forcewriteJob(true);
        note(DELETED, identity);
    }
    static JobShape shapeOf(int64_t identity) { return {.frames = int(identity % 4), .width = 640, .height = 480}; }

    // Runs a life and gives how it ended.
    template <class Life>
    static int live(Life life, int killAfterUs = 0) {
        fflush(nullptr);
        const pid_t child = fork();
        if (child == 0) {
            standin::keepLog(1);
            life();
            _exit(0);
        }
        if (killAfterUs > 0) {
            usleep(killAfterUs);
            kill(child, SIGKILL);
        }
        int status = 0;
        waitpid(child, &status, 0);
        return status;
    }

    // Takes the notes of a life and looks what is left. Half-written jobs are removed, as a client would, and most of
    // the others are confirmed, so that the store stays small.
    void check() {
        note(STORED, -1);  // so that reading ends
        for (Note text; ::read(mPipe[0], &text, sizeof(text)) == sizeof(text) && text.identity != -1;)
            mAnswers[text.identity] = text.answer;
        const int status = live([&] {
            VYNFileStorage::cleanStore(kStore);
            std::map<int64_t, bool> found;
            VYNIOController controller(onData, kStore);
            for (const JobInfo& job : VYNFileStorage::getDiskJobInfo(kStore)) {
                found[job.jobId] = job.valid;
                if (job.valid && !load(controller, job).is(job.jobId, shapeOf(job.jobId))) fail("changed", job.jobId);
                if (!job.valid) controller.deleteJob(job, "");
            }
            controller.forcewriteJob(true);
            for (const auto& [identity, answer] : mAnswers) {
                const auto job = found.find(identity);
                if (answer == STORED && (job == found.end() || !job->second)) fail("lost", identity);
                if (answer == DELETING && job != found.end() && !job->second) fail("half deleted", identity);
                if (answer == DELETED && job != found.end()) fail("back again", identity);
            }
            for (const auto& [identity, isWhole] : found)
                if (isWhole && identity % 8 != 0) replay(controller, identity);
        });
        ASSERT_EQ(status, 0);
    }

    std::map<int64_t, Answer> mAnswers;  // the last one for each job

private:
    static void fail(const char* what, int64_t identity) {
        fprintf(stderr, "job %lld is %s\n", (long long)identity, what);
        _exit(1);
    }
    int mPipe[2];
};

TEST_F(Kills, AtEveryFileCallLoseNothing) {
    bool survived = false;
    int n = 0;
    while (!survived) {
        const int64_t identity = 4 * ++n + 3;  // three frames
        const int status = live([&] {
            VYNIOController controller(onData, kStore);
            standin::dieAtFileCall(n);
            storeJob(controller, identity);
            replay(controller, identity);
            standin::dieAtFileCall(0);
        });
        ASSERT_TRUE(status == 0 || status == SIGKILL) << n;
        survived = status == 0;
        ASSERT_NO_FATAL_FAILURE(check()) << n;
        ASSERT_LT(n, 500);
    }
    EXPECT_GT(n, 20);
}

TEST_F(Kills, AtRandomLoseNothing) {
    // How long a life with one photo takes on this machine.
    const auto start = std::chrono::steady_clock::now();
    live([&] {
        VYNIOController controller(onData, kStore);
        storeJob(controller, 1);
    });
    const std::chrono::microseconds usual =
        std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - start);

    int64_t next = 1;
    for (const int seed : seeds(12)) {
        next += 1000;
        const int status = live(
            [&] {
                VYNIOController controller(onData, kStore);
                for (int64_t identity = next;; ++identity) {
                    storeJob(controller, identity);
                    if (identity % 2 == 0) replay(controller, identity);
                }
            },
            1 + Chance(seed).upTo(4 * int(usual.count())));
        ASSERT_EQ(status, SIGKILL);
        ASSERT_NO_FATAL_FAILURE(check());
    }
    EXPECT_FALSE(mAnswers.empty());
    RecordProperty("stored", int(mAnswers.size()));
}

}  // namespace
