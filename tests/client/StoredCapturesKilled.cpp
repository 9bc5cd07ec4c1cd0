// A stored capture outlives its process, whenever that is killed: it comes back whole until its picture was confirmed.

#include "client/StoredCaptures.h"
#include "fixtures/Chance.h"
#include "fixtures/TestAlgos.h"
#include "storage/VYNIOController.h"

#include <pictral/VynBuffer.h>

#include <gmock/gmock.h>

#include <cxxabi.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <future>
#include <optional>

using namespace testalgos;

namespace {

constexpr char kStore[] = "/data/vendor/camera_process/0";
constexpr int kFrames = 3;

// What a process tells before it may be killed.
enum Note : int64_t { READY, STORED, CONFIRMING, CONFIRMED, BROKEN };
struct NotedJob {
    Note note;
    int64_t identity;
};

// Runs when the process exits, after everything else: it is registered before the libraries begin.
std::function<void()>* atTheVeryEnd = nullptr;
void registerEnd() {
    const auto end = [](void*) {
        if (atTheVeryEnd) (*atTheVeryEnd)();
    };
    abi::__cxa_atexit(end, nullptr, nullptr);
}
[[gnu::section(".preinit_array"), gnu::used]] void (*const kFirst)() = registerEnd;

int lumaOf(int64_t identity, int64_t frame) { return 40 + static_cast<int>((identity * 37 + frame * 11) % 160); }

bool isFilledWith(AHardwareBuffer* image, int luma) {
    const PlaneLock lock(image, kLockRead);
    if (!lock) return false;
    const VynBufferPlane& plane = lock.planes.planes[0];
    for (uint32_t y = 0; y < lock.planes.height; ++y)
        for (uint32_t x = 0; x < lock.planes.width; ++x)
            if (plane.data[y * plane.rowStride + x] != luma) return false;
    return true;
}

class KilledProcesses : public StoredCaptures {
protected:
    KilledProcesses() : StoredCaptures(false) {}

    void record(int64_t identity) {
        const KV params = later(identity, kFrames);
        start(params);
        for (int i = 1; i <= kFrames; ++i) frame(params, i, lumaOf(identity, i));
        request(params);
    }
    void storeMarked(int64_t identity) {
        record(identity);
        settle();
    }
    // Its frames are only in memory, and in use, when the replay has to give them back.
    void storeAfterAStop(int64_t identity, Chance& chance) {
        record(identity);
        command(START, id(identity));
        told(PROC_START);
        chance.pause();
        command(STOP, {{"stop_scene", "test"}});
        if (result().message == PICTURE) return confirm(identity);  // it was too late
        while (ask(HAS_CACHE) != 0) settle();
        note(STORED, identity);
    }
    // Every byte is there that belongs to the identity.
    static bool isWhole(VYNIOController& store, const JobInfo& job) {
        std::vector<CacheItem> items;
        int32_t result = IO_OK, source = DEFER_DATA_NONE;
        store.loadJob(job, items, result, source, [](CacheItem*) {});
        bool isGood = result == IO_OK && items.size() == kFrames + 3;
        for (const CacheItem& item : items) {
            isGood &= item.params && !item.params->empty();
            if (item.task.type == DEFER_ADD)
                isGood &= item.imageInfo.logicMetadata && item.imageInfo.imageBuffer &&
                          isFilledWith(item.imageInfo.imageBuffer, lumaOf(job.jobId, item.imageInfo.frameId));
            VYNFileStorage::releaseOneTask(item, nullptr);
        }
        return isGood;
    }
    // Notes what the store holds before a new process touches it.
    void checkStore(const std::set<int64_t>& expected) {
        VYNIOController store(nullptr, kStore);
        std::set<int64_t> whole;
        for (const JobInfo& job : VYNFileStorage::getDiskJobInfo(kStore)) {
            if (!job.valid) {  // only those that were never whole; a deleted one is gone at once
                if (complete.contains(job.jobId)) note(BROKEN, job.jobId);
                continue;
            }
            if (!isWhole(store, job) || gone.contains(job.jobId)) note(BROKEN, job.jobId);
            whole.insert(job.jobId);
        }
        for (const int64_t identity : expected)
            if (!whole.contains(identity)) note(BROKEN, identity);
    }

    void note(Note what, int64_t identity) {
        const NotedJob job{what, identity};
        if (write(mPipe[1], &job, sizeof job) != sizeof job) _exit(1);
    }
    // Runs the work in a process of its own, which is killed some time after it is ready, if a time is given. True when
    // it ended by itself.
    template <class Work>
    bool runProcess(std::optional<int> killAfterMs, Work work) {
        EXPECT_EQ(pipe(mPipe), 0);
        const pid_t child = fork();
        if (child == 0) {
            standin::keepLog(1);
            close(mPipe[0]);
            work();
            _exit(0);
        }
        close(mPipe[1]);
        notes.clear();
        for (NotedJob job; read(mPipe[0], &job, sizeof job) == sizeof job;) {
            notes.push_back(job);
            if (job.note != READY || !killAfterMs) continue;
            std::this_thread::sleep_for(std::chrono::milliseconds(*killAfterMs));
            kill(child, SIGKILL);
        }
        close(mPipe[0]);
        int status = 0;
        waitpid(child, &status, 0);
        for (const auto& [what, identity] : notes) {
            EXPECT_NE(what, BROKEN) << "job " << identity;
            if (what == STORED) {
                stored.insert(identity);
                complete.insert(identity);
            }
            if (what == CONFIRMING || what == BROKEN) stored.erase(identity);
            if (what == CONFIRMED) gone.insert(identity);
        }
        return WIFEXITED(status) && WEXITSTATUS(status) == 0;
    }

    // One that some photos end while they are processed.
    template <class Work>
    bool runProcessEndedBy(const std::set<int64_t>& fatal, Work work) {
        return runProcess({}, [&] {
            control().on(PROCESS, ALGO_TYPE_MFLL, {.run = [&](PictralData* data) {
                             return fatal.contains(data->identity) ? raise(SIGKILL) : 0;
                         }});
            open();
            work();
        });
    }

    // Replays jobs and confirms them, until none is left or enough are done.
    void finish(
        int most, const std::function<void()>& meanwhile = [] {}) {
        std::set<int64_t> confirmed;
        for (int i = 0; i < most && command(START) == 0; ++i) {
            meanwhile();
            const Result picture = result();
            if (picture.message != PICTURE || abs(picture.brightness - lumaOf(picture.identity, 1)) > 3)
                note(BROKEN, picture.identity);
            note(CONFIRMING, picture.identity);
            command(FINISH, id(picture.identity));
            confirmed.insert(picture.identity);
        }
        settle();
        for (const int64_t identity : confirmed) note(CONFIRMED, identity);
    }
    void confirm(int64_t identity) {
        note(CONFIRMING, identity);
        command(FINISH, id(identity));
        settle();
        note(CONFIRMED, identity);
    }
    // What an earlier process only half wrote.
    void dropUseless() {
        command(HAS_CACHE);  // the first command reads the store
        for (const Pairs& job : told(FAILED, false)) drop(std::stoll(job.at("identity")));
    }
    void drop(int64_t identity) {
        note(CONFIRMING, identity);
        command(DELETE, id(identity));
        settle();
        note(CONFIRMED, identity);
    }

    std::vector<NotedJob> notes;
    std::set<int64_t> stored;    // must come back
    std::set<int64_t> complete;  // were whole once
    std::set<int64_t> gone;      // confirmed or deleted: must not come back

private:
    int mPipe[2]{};
};

TEST_F(KilledProcesses, LoseNoStoredCapture) {
    int64_t next = 2;
    size_t total = 0;
    // A slow machine needs more time for a capture, and lets its processes live longer.
    const auto begin = std::chrono::steady_clock::now();
    ASSERT_TRUE(runProcess({}, [&] {
        open();
        storeMarked(1);
        note(STORED, 1);
    }));
    const auto once = std::chrono::steady_clock::now() - begin;
    const int life = 100 + 2 * static_cast<int>(std::chrono::duration_cast<std::chrono::milliseconds>(once).count());
    for (const int seed : seeds(20)) {
        Chance chance(seed);
        runProcess(chance.upTo(life), [&] {
            checkStore(stored);
            open();
            note(READY, 0);
            dropUseless();
            const auto storeNext = [&] {
                storeMarked(next);
                note(STORED, next++);
            };
            for (;;) {
                storeNext();
                if (chance.upTo(3) == 0) drop(next - 1);
                if (chance.upTo(2) == 0) finish(1 + chance.upTo(4));
                if (chance.upTo(2) == 0) finish(1, storeNext);  // recorded during the replay
                if (chance.upTo(2) == 0) storeAfterAStop(next++, chance);
            }
        });
        for (const auto& [what, identity] : notes) {
            next = std::max(next, identity + 1);
            total += what == STORED;
        }
        next += 1;  // one may be half written
        if (HasFailure()) FAIL() << "seed " << seed;
    }
    EXPECT_GT(total, 0u);
    RecordProperty("stored", static_cast<int>(total));
    RecordProperty("confirmed", static_cast<int>(gone.size()));
    EXPECT_TRUE(runProcess({}, [&] {
        checkStore(stored);
        open();
        finish(1 << 20);
        if (number() != 0) note(BROKEN, 0);
    }));
    EXPECT_EQ(stored.size(), 0u);
}

TEST_F(KilledProcesses, LoseNoneAtAnyStepOfTheStore) {
    int deaths = 0;
    for (bool lives = false; !lives; ++deaths) {
        complete.clear();
        gone.clear();
        ASSERT_LT(deaths, 200);
        SCOPED_TRACE("before call " + std::to_string(deaths + 1));
        lives = runProcess({}, [&] {
            open();
            standin::dieAtFileCall(deaths + 1);
            storeMarked(1);
            note(STORED, 1);
            finish(1);
        });
        const bool isConfirmed = !notes.empty() && notes.back().note == CONFIRMED;
        EXPECT_EQ(lives, isConfirmed);
        EXPECT_TRUE(runProcess({}, [&] {  // the next process
            checkStore(stored);
            open();
            finish(1);
            command(DELETE, id(1));  // what was never whole
            settle();
            if (!folders().empty()) note(BROKEN, 1);
        }));
    }
    EXPECT_GT(deaths, 10);
}

// The photo that is processed when the process ends may be the reason: it must not keep the others waiting at every
// start again.
TEST_F(KilledProcesses, LeaveTheirPhotoToTheEndOfTheNextOne) {
    const auto process = [this](auto work) { return runProcessEndedBy({3}, work); };
    EXPECT_FALSE(process([&] {
        for (const int64_t identity : {1, 2, 3}) storeMarked(identity);
        finish(1);
    }));
    EXPECT_FALSE(process([&] { finish(2), finish(1); }));
    EXPECT_EQ(gone, (std::set<int64_t>{1, 2}));

    // One that was stopped before is like the others.
    EXPECT_TRUE(process([&] {
        control().on(PROCESS, ALGO_TYPE_MFLL, {.delayMs = 100});
        storeMarked(4);
        command(START, id(4));
        control().waitForCall("process mfll");
        command(STOP);
        told(STOP_RESULT);
        storeMarked(5);
    }));
    EXPECT_FALSE(process([&] { finish(2), finish(1); }));
    EXPECT_EQ(gone, (std::set<int64_t>{1, 2, 4, 5}));
}

// Several such photos take turns behind the others. One of them may only have been there when the user ended the
// process.
TEST_F(KilledProcesses, KeepNoPhotoWaitingForEver) {
    std::set<int64_t> fatal = {3, 4, 5, 6};
    const auto process = [&](auto work) { EXPECT_FALSE(runProcessEndedBy(fatal, work)); };
    process([&] {
        for (const int64_t identity : {1, 2, 3, 4, 5, 6}) storeMarked(identity);
        finish(1);
    });
    for (int i = 0; i < 3; ++i) {
        process([&] { finish(1); });
        process([&] { command(HAS_CACHE), raise(SIGKILL); });  // before the turn of any
    }
    process([&] { command(START, id(5)), result(); });  // its user wants to see it
    process([&] {
        control().on(PROCESS, ALGO_TYPE_MFLL, {.delayMs = 100});
        command(START, id(6));
        control().waitForCall("process mfll");
        command(STOP);
        told(STOP_RESULT);
        settle();
        raise(SIGKILL);
    });
    fatal.erase(3);
    process([&] { finish(2), finish(1); });
    EXPECT_EQ(gone, (std::set<int64_t>{1, 2}));
    process([&] { finish(1); });
    process([&] { finish(1), finish(1); });
    EXPECT_EQ(gone, (std::set<int64_t>{1, 2, 3}));
}

// A photo may also end the process while the client saves its picture, or the one before.
TEST_F(KilledProcesses, LeaveTheirPhotoToTheEndUntilItIsConfirmed) {
    const auto process = [this](auto work) { return runProcessEndedBy({3}, work); };
    const auto savePicture = [this] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));  // the library has finished with it
        settle();
    };
    EXPECT_FALSE(process([&] {
        for (const int64_t identity : {1, 2}) storeMarked(identity);
        command(START);
        if (result().identity != 2) note(BROKEN, 2);
        savePicture();
        raise(SIGKILL);
    }));
    EXPECT_TRUE(process([&] { finish(1); }));
    EXPECT_EQ(gone, std::set<int64_t>{1});

    EXPECT_TRUE(process([&] { storeMarked(3); }));
    for (int i = 0; i < 5 && folders().size() > 1; ++i)
        EXPECT_FALSE(process([&] {
            command(START);
            const int64_t identity = result().identity;
            command(START);  // the next one, before this picture is saved
            savePicture();
            confirm(identity);
            result();
        }));
    EXPECT_THAT(folders(), testing::ElementsAre("job_0_0_3"));
}

// The client decides what becomes of the photos: one that it says it could not save waits for another process.
TEST_F(KilledProcesses, MayLackTheAlgorithms) {
    EXPECT_TRUE(runProcess({}, [&] {
        open();
        for (const int64_t identity : {1, 2}) storeMarked(identity);
    }));
    EXPECT_TRUE(runProcess({}, [&] {
        std::filesystem::remove(phone.path("/odm/lib64/libquillalgos.so"));
        open();
        for (const int64_t identity : {2, 1}) {
            command(START);
            Pairs failure = told(FAILED).at(0);
            if (failure["identity"] != std::to_string(identity) ||
                failure["failed_reason"] != "REASON_PROCESS_DEFERJOB_FAILED")
                note(BROKEN, identity);
            KV params = id(identity);
            if (identity == 2) params.push_back({"defer_job_app_save_fail", "no picture"});
            command(FINISH, params);
        }
        settle();
    }));
    EXPECT_THAT(folders(), testing::ElementsAre("job_0_0_2"));
    phone.library("/odm/lib64/libquillalgos.so", testalgos::kFile);
    EXPECT_TRUE(runProcess({}, [&] { open(), finish(1); }));
    EXPECT_EQ(gone, std::set<int64_t>{2});
}

// Its threads go on until it is gone, when the library's own objects are gone already.
TEST_F(KilledProcesses, MayExitDuringAReplay) {
    EXPECT_TRUE(runProcess({}, [&] {
        std::promise<void> end;
        atTheVeryEnd = new std::function([&] {
            end.set_value();
            _exit(result().message);
        });
        open();
        store(1, 3, {{"defer_fd", "1"}});  // the replay waits for the client's answer
        deinit();                          // and initialises its algorithms itself
        onMessage = [&](int type, const auto&) {
            if (type == PROC_START) end.get_future().wait();
        };
        command(START);
        exit(1);
    }));
}

// The disk takes no more than small files: the photo is lost, but the client hears of it and goes on.
TEST_F(KilledProcesses, AreNotNeededForALossOnAFullDisk) {
    EXPECT_TRUE(runProcess({}, [&] {
        open();
        const KV params = later(1, kFrames);
        start(params);
        for (int i = 1; i <= kFrames; ++i) frame(params, i);
        signal(SIGXFSZ, SIG_IGN);
        const rlimit former{RLIM_INFINITY, RLIM_INFINITY}, small{4096, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &small);  // of frames, not of the other items
        request(params);
        settle();
        setrlimit(RLIMIT_FSIZE, &former);
        const std::vector<Pairs> failures = told(FAILED);
        if (failures.at(0).at("failed_reason") != "REASON_FILE_INVALID") note(BROKEN, 1);
        command(DELETE, id(1));
        storeMarked(2);
        finish(1);
    }));
    ASSERT_EQ(notes.size(), 2u);
    EXPECT_EQ(notes[1].identity, 2);
}

}  // namespace
