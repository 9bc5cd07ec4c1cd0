/*
 * Sends commands to a VYNCmdThread and checks the order in which they come out, who owns a refused
 * record and how the semaphore count follows the queues. Most tests play the worker themselves:
 * one waitCmd for each command, then getCmd or getNewCmd, then freeCmd. One test runs a real
 * worker, since held-back commands and exit() need a thread that waits. The last tests cover the
 * semaphore by itself and calls that set up a thread's cores and scheduling.
 */
#include <pictral/VYNCmdThread.h>

#include <pictral/VYNMemTrace.h>

#include "standin.h"

#include <gtest/gtest.h>

#include <sched.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

struct Record {
    std::string name;
    std::map<std::string, std::string> params;
    // Counts the calls of the release operation. The records belong to the fixture's map, so
    // nothing is freed by it.
    int released = 0;
};

struct CmdThread : testing::Test {
    VYNCmdThread thread;
    // A map leaves its elements in place when others are added, so the pointers held by the queues
    // stay valid.
    std::map<std::string, Record> records;

    CmdThread() {
        for (const VYNStreamType stream : {VYN_STREAM_CAPTURE, VYN_STREAM_PREVIEW, VYN_STREAM_REFERENCE})
            VYNCmdThread::setRecordOps(stream, {[](void* data) { ++static_cast<Record*>(data)->released; },
                                                [](const void* data, const std::string& key) {
                                                    const auto& params = static_cast<const Record*>(data)->params;
                                                    const auto param = params.find(key);
                                                    return param == params.end() ? std::string() : param->second;
                                                }});
    }

    // A name used again gives the same Record with new params, but its released count goes on.
    Record* record(const std::string& name, std::map<std::string, std::string> params = {}) {
        Record& made = records[name];
        made.name = name;
        made.params = std::move(params);
        return &made;
    }
    int send(VYNCmdType type, const std::string& name, VYNStreamType stream) {
        return thread.sendCmd(type, record(name), false, stream);
    }
    // A command of a capture: "a2" is the third one of capture 'a'.
    int sendOf(char capture, VYNCmdType type, int number) {
        // The letter itself is the sequence id, and the processing command is the one that
        // completes the capture.
        return thread.sendCmd(type, record(capture + std::to_string(number)), false, capture, type == VYN_PROC,
                              VYN_STREAM_CAPTURE);
    }
    // Takes over the command and frees it, so the name is copied first. Null gives "-", and a
    // command without a record gives the name of its type.
    std::string name(VYNCmd* cmd) {
        if (!cmd) return "-";
        const std::string name = cmd->data ? static_cast<Record*>(cmd->data)->name : vynCmdName(cmd->type);
        thread.freeCmd(cmd);
        return name;
    }
    std::string drain(VYNStreamType stream) {
        std::string order;
        // Each waitCmd uses up one count, so it cannot block while the value is above 0. A count
        // without a command would show as "-" in the order.
        while (thread.getSemValue() > 0) {
            thread.waitCmd();
            order += name(thread.getCmd(stream)) + " ";
        }
        return order;
    }
};

TEST_F(CmdThread, EachStreamHasItsOrder) {
    // The same seven commands leave each stream differently. Preview takes its frames first,
    // oldest in front; capture and reference take the newest first, behind init, or behind quick
    // init and init. The start comes last in all three.
    const struct {
        VYNStreamType stream;
        const char* order;
    } cases[] = {
        {VYN_STREAM_PREVIEW, "proc1 proc2 proc3 cancel quick init start "},
        {VYN_STREAM_CAPTURE, "init proc3 proc2 proc1 cancel quick start "},
        {VYN_STREAM_REFERENCE, "quick init proc3 proc2 proc1 cancel start "},
    };
    thread.setProcQueueLimit(3);
    for (const auto& c : cases) {
        for (const auto& [type, what] : {std::pair{VYN_CANC, "cancel"},
                                         {VYN_PROC, "proc1"},
                                         {VYN_QUICK_INIT, "quick"},
                                         {VYN_PROC, "proc2"},
                                         {VYN_INIT, "init"},
                                         {VYN_PROC, "proc3"},
                                         {VYN_START_CAPTURE, "start"}})
            EXPECT_EQ(send(type, what, c.stream), 0);
        EXPECT_EQ(thread.getQueueSize(QUEUE_PROCESS), 3);
        EXPECT_EQ(drain(c.stream), c.order);
        EXPECT_EQ(thread.getSemValue(), 0);
    }
}

TEST_F(CmdThread, CoverOfABurstGoesFirst) {
    const auto send = [&](const char* name, const char* group, const char* title, const char* cluster = "true") {
        thread.sendCmd(VYN_PROC,
                       record(name, {{"burst_capture_type", "2"},
                                     {"multi_frame_burst_shot_cluster_support", cluster},
                                     {"defer_job_group_id", group},
                                     {"picture_title", title}}),
                       false, VYN_STREAM_CAPTURE);
    };
    send("a1", "a", "IMG1");
    send("b1", "b", "IMG2");
    send("a2", "a", "IMG3");
    send("a3", "a", "IMG4_COVER");
    send("c1", "c", "IMG5_COVER", "false");
    send("a4", "a", "IMG6");
    // Group a leaves as one block although b1 and c1 were sent in between: the cover a3, then a1,
    // a2 and a4 as sent. c1 and b1 follow, newest first. The title of c1 does not bring it ahead
    // of group a, as its cluster support is off.
    EXPECT_EQ(drain(VYN_STREAM_REFERENCE), "a3 a1 a2 a4 c1 b1 ");
}

TEST_F(CmdThread, FullQueuesRefuse) {
    thread.setProcQueueLimit(0);
    EXPECT_EQ(send(VYN_PROC, "p1", VYN_STREAM_PREVIEW), 0);
    EXPECT_EQ(send(VYN_PROC, "p2", VYN_STREAM_PREVIEW), 0);
    // With a limit of 0 two frames still fit, and the third gets the code by which a preview
    // sender knows that the queue is full.
    EXPECT_EQ(send(VYN_PROC, "p3", VYN_STREAM_PREVIEW), -1025);
    // A refused frame stays with its sender, who may send the same record again, as happens below.
    EXPECT_EQ(records["p3"].released, 0);
    EXPECT_EQ(thread.getSemValue(), 2);
    // Gives the record of the oldest frame, not its command, and takes one count off the
    // semaphore. Otherwise the drain below would end with a "-".
    EXPECT_EQ(static_cast<Record*>(thread.dequeueProcessQCmd())->name, "p1");
    EXPECT_EQ(send(VYN_PROC, "p3", VYN_STREAM_PREVIEW), 0);
    EXPECT_EQ(drain(VYN_STREAM_PREVIEW), "p2 p3 ");
    EXPECT_EQ(thread.dequeueProcessQCmd(), nullptr);

    // A capture whose start finds more than the limit is refused whole, the ones before it are not.
    thread.setProcQueueLimit(1);
    EXPECT_EQ(sendOf('a', VYN_START_CAPTURE, 0), 0);
    EXPECT_EQ(sendOf('a', VYN_ADD_FRAME, 1), 0);
    // Two commands of a are waiting, which is more than 1, so b is refused from its start on. The
    // processing of a finds two as well but is let in, because its capture was.
    EXPECT_EQ(sendOf('b', VYN_START_CAPTURE, 0), -1);
    EXPECT_EQ(sendOf('b', VYN_ADD_FRAME, 1), -1);
    EXPECT_EQ(sendOf('a', VYN_PROC, 2), 0);
    EXPECT_EQ(sendOf('b', VYN_PROC, 2), -1);
    EXPECT_EQ(send(VYN_PROC, "plain", VYN_STREAM_CAPTURE), -1);
    EXPECT_EQ(records["b0"].released + records["b2"].released + records["plain"].released, 0);
    EXPECT_EQ(drain(VYN_STREAM_CAPTURE), "a2 a1 a0 ");
    EXPECT_EQ(thread.getQueueSize(QUEUE_SEQUENCE), 0);
}

TEST_F(CmdThread, CapturesAreServedOneAfterTheOther) {
    // last is the capture served before, and update tells that it is finished, so another one may
    // be chosen.
    const auto next = [&](char last, bool update) {
        thread.waitCmd();
        return name(thread.getNewCmd(last, update, VYN_STREAM_CAPTURE));
    };
    sendOf('a', VYN_START_CAPTURE, 0);
    sendOf('b', VYN_START_CAPTURE, 0);
    sendOf('a', VYN_ADD_FRAME, 1);
    sendOf('b', VYN_ADD_FRAME, 1);
    sendOf('a', VYN_PROC, 2);
    send(VYN_CANC, "cancel", VYN_STREAM_CAPTURE);
    send(VYN_UNINIT_TIMEOUT, "timeout", VYN_STREAM_CAPTURE);
    send(VYN_INIT, "init", VYN_STREAM_CAPTURE);

    EXPECT_EQ(next(0, true), "init");
    EXPECT_EQ(next(0, true), "timeout");
    EXPECT_EQ(next(0, true), "a0");  // complete, so ahead of the newer b
    EXPECT_EQ(next('a', false), "a1");
    EXPECT_EQ(next('a', false), "a2");
    // Only c may be served now and nothing of it waits, so the worker gets null and has used up a
    // count for it: 3 waiting commands, 2 counts. Lifting the lock gives the count back, or the
    // last command would stay unserved.
    thread.setLockId('c');
    EXPECT_EQ(next('a', true), "-");
    EXPECT_EQ(thread.getSemValue(), 2);
    thread.setLockId(VYNCmdThread::kNoSeqId);
    EXPECT_EQ(thread.getSemValue(), 3);
    EXPECT_EQ(next('a', true), "b0");

    // b stays open while its processing is prepared, and is passed over once it was given up.
    sendOf('d', VYN_START_CAPTURE, 0);
    EXPECT_EQ(next('b', false), "b1");
    // Processing for b may still come, so neither d nor the cancel is handed out and one count is
    // spent on null. The removal returns that count, and with no processing sent b is passed over.
    thread.addPreProcessData(this);
    EXPECT_EQ(next('b', false), "-");
    thread.removePreProcessData(this);
    EXPECT_EQ(next('b', false), "d0");
    EXPECT_EQ(next('d', false), "cancel");
    EXPECT_EQ(thread.getSemValue(), 0);
}

TEST_F(CmdThread, CommandsTakenBesidesTheWorkerLeaveNoTrace) {
    sendOf('a', VYN_START_CAPTURE, 0);
    sendOf('b', VYN_PROC, 0);
    thread.waitCmd();
    // Taking a command by its type goes without waitCmd, so it has to lower the count itself: two
    // sent, one waited for, one taken here leaves 0.
    EXPECT_EQ(name(thread.getCmd(VYN_PROC)), "b0");
    EXPECT_EQ(name(thread.getNewCmd(0, true, VYN_STREAM_CAPTURE)), "a0");  // not stuck with the capture that is gone
    EXPECT_EQ(thread.getSemValue(), 0);

    send(VYN_UNINIT, "uninit1", VYN_STREAM_CAPTURE);
    send(VYN_CANC, "cancel", VYN_STREAM_CAPTURE);
    send(VYN_UNINIT, "uninit2", VYN_STREAM_CAPTURE);
    // Takes the oldest of its type and leaves the other uninit where it was.
    EXPECT_EQ(name(thread.getCmd(VYN_UNINIT)), "uninit1");
    EXPECT_EQ(name(thread.getCmd(VYN_EXIT)), "-");
    EXPECT_EQ(drain(VYN_STREAM_CAPTURE), "cancel uninit2 ");
}

TEST_F(CmdThread, HeldBackUninitArrivesWithoutAFurtherCommand) {
    std::atomic<int> nulls{0}, uninits{0};
    const auto work = [&] {
        for (bool running = true; running;) {
            thread.waitCmd();
            VYNCmd* cmd = thread.getCmd(VYN_STREAM_CAPTURE);
            if (!cmd) {
                ++nulls;
                continue;
            }
            running = cmd->type != VYN_EXIT;
            uninits += cmd->type == VYN_UNINIT;
            thread.freeCmd(cmd);
        }
    };
    std::function<void()> function = work;
    // The worker is started by hand and entered in the thread's own members, so that synchronous
    // sends and exit() have a thread to wait for.
    pthread_create(
        &thread.mThread, nullptr, [](void* f) -> void* { return (*static_cast<std::function<void()>*>(f))(), nullptr; },
        &function);
    thread.mThreadRunning = true;

    // The two addresses serve as mere keys. The uninit is held back as long as one of them is
    // registered.
    thread.addPreProcessData(&nulls);
    thread.addPreProcessData(&uninits);
    send(VYN_UNINIT, "uninit", VYN_STREAM_CAPTURE);
    while (nulls == 0) std::this_thread::yield();
    // The worker has been given null by now, so the uninit's count is spent. One key remains, and
    // the synchronous send below shows that the worker came round again without getting the
    // uninit.
    thread.removePreProcessData(&nulls);
    EXPECT_EQ(thread.sendCmd(VYN_PROC, record("proc"), true, VYN_STREAM_CAPTURE), 0);  // waits for the worker
    EXPECT_EQ(uninits, 0);
    // With the last key gone the worker must be woken by the removal itself, since no further
    // command follows.
    thread.removePreProcessData(&uninits);
    while (uninits == 0) std::this_thread::yield();

    // What is held back when the thread ends is served before the end.
    thread.addPreProcessData(&nulls);
    send(VYN_UNINIT, "uninit", VYN_STREAM_CAPTURE);
    EXPECT_EQ(thread.exit(), 0);
    EXPECT_EQ(uninits, 2);
    EXPECT_EQ(thread.exit(), 0);
    // After the end a send is refused. This form of sendCmd releases a refused uninit itself,
    // while the form with a sequence id below leaves the record to its sender.
    EXPECT_EQ(send(VYN_UNINIT, "late", VYN_STREAM_CAPTURE), -1);
    EXPECT_EQ(records["late"].released, 1);
    EXPECT_EQ(thread.sendCmd(VYN_UNINIT, record("later"), false, 5, false, VYN_STREAM_CAPTURE), -1);
    EXPECT_EQ(records["later"].released, 0);
}

TEST(Semaphore, MayBeCountedDownBeforeItIsCountedUp) {
    VYNSemaphore sem;
    semInit(sem, 0);
    semAddRef(sem, 1);
    EXPECT_EQ(semWaitZero(sem), 0);  // below 0 is enough
    // semAddRef counts down: 0 - 1 = -1, and three posts make 2. The worker's wait and its
    // semAddRef take one each, so the count ends at 0.
    for (int i = 0; i < 3; ++i) semPost(sem);
    std::thread worker([&] {
        semWait(sem);
        semAddRef(sem, 1);
    });
    EXPECT_EQ(semWaitZero(sem), 0);
    worker.join();
    EXPECT_EQ(sem.count, 0);
    EXPECT_EQ(semDestroy(sem), 0);
}

TEST(CallingThread, KeepsItsCoresAcrossABinding) {
    cpu_set_t before, bound, after;
    sched_getaffinity(0, sizeof before, &before);
    int core = 0;
    while (!CPU_ISSET(core, &before)) ++core;
    // The mask is an int, in which 1 << 30 is the highest bit that stays positive.
    if (core > 30) GTEST_SKIP() << "no core that a mask can name";
    const int cores = VYNCmdThread::getCpuCores();
    VYNCmdThread::bindCpuCores(1 << core);
    sched_getaffinity(0, sizeof bound, &bound);
    EXPECT_EQ(CPU_COUNT(&bound), 1);
    EXPECT_TRUE(CPU_ISSET(core, &bound));
    VYNCmdThread::bindCpuCores(cores);
    sched_getaffinity(0, sizeof after, &after);
    EXPECT_TRUE(CPU_EQUAL(&before, &after));
}

TEST(CallingThread, IsMarkedInTheFileThatTheKernelHas) {
    const standin::Phone phone;
    phone.file("/proc/5/task/6/interactive_state", "");
    VYNCmdThread::setUxthread(5, 6, 130);
    std::string value;
    std::ifstream(phone.path("/proc/5/task/6/interactive_state")) >> value;
    EXPECT_EQ(value, "130");
}

}  // namespace
