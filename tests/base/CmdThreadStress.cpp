/*
 * Checks under contention that each accepted command is handed out exactly once and that a refused
 * one is released just where the queue had taken it over. A round derives its settings and random
 * sequences from one seed, lets its threads loose on a fresh VYNCmdThread and ends with exit().
 * The Sent records belong to the round and outlive the queue, so their counters can be compared
 * once the senders and the taker are joined and exit() has returned.
 */
#include <pictral/VYNCmdThread.h>

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <deque>
#include <iostream>
#include <map>
#include <memory>
#include <random>
#include <thread>

// Random rounds of several senders, a worker, a thread that takes commands besides it, and an exit in the middle or at
// the end. VYN_STRESS_SECONDS sets how long they go on.
namespace {

using Clock = std::chrono::steady_clock;

constexpr int kSenders = 4;

struct Sent {
    int order;  // within its capture, or its sender's preview frames
    uint64_t group;
    // Atomic because the worker, the taker and the preview senders all hand out commands.
    std::atomic<int> handedOut{0};
    std::atomic<int> released{0};
    // Written by the sender alone and read after it was joined, so it needs no atomic.
    bool accepted = false;
    bool ownedByQueue = false;  // a refused one must have been released
};

// The way commands are sent and taken. NEW_CAPTURES sends with sequence ids and takes with
// getNewCmd. CAPTURES and REFERENCES send alike on the capture stream but are taken in the order
// of different streams.
enum class Road { NEW_CAPTURES, CAPTURES, PREVIEW, REFERENCES };

class Round {
public:
    // The seed's digits choose the settings, so that successive seeds go through their
    // combinations. Seed 22 gives road 22 % 4 = 2, PREVIEW, an early exit as 22 / 4 % 2 = 1, no
    // memory trace and a queue limit of 22 / 16 % 5 = 1.
    explicit Round(unsigned seed) : mSeed(seed), mRoad(static_cast<Road>(seed % 4)), mExitEarly(seed / 4 % 2) {}

    long run() {
        VYNMemTrace::s_dumpEnable = mSeed / 8 % 2;  // its lock would hide races, so not always
        mThread = std::make_unique<VYNCmdThread>();
        if (mRoad == Road::PREVIEW) mThread->setProcQueueLimit(mSeed / 16 % 5);
        pthread_create(
            &mThread->mThread, nullptr,
            [](void* round) -> void* { return static_cast<Round*>(round)->work(), nullptr; }, this);
        mThread->mThreadRunning = true;

        std::vector<std::thread> senders;
        for (int i = 0; i < kSenders; ++i) senders.emplace_back(&Round::send, this, i);
        std::thread taker(&Round::take, this);
        if (mExitEarly) {
            // Up to 2 ms that differ from seed to seed, so the exit meets the senders at various
            // points. What they send afterwards must be refused.
            std::this_thread::sleep_for(std::chrono::microseconds(mSeed * 7919 % 2000));
            EXPECT_EQ(mThread->exit(), 0);
        }
        for (auto& sender : senders) sender.join();
        // The taker goes on until all senders are done and lifts its lock as it ends. A lock left
        // set would keep the worker from other captures, and the wait below would run into its
        // deadline.
        mSending = false;
        taker.join();
        if (!mExitEarly) {
            expectAllHandedOut();
            EXPECT_EQ(mThread->exit(), 0);
        }
        return check();
    }

private:
    // A sequence for each thread: 0 to 3 are the senders and 4 the taker. The factor 16 keeps the
    // threads of one seed apart from those of the next.
    std::mt19937 random(int thread) const { return std::mt19937(mSeed * 16 + thread); }

    // The queue keeps the address of what is made here, and a deque does not move its elements
    // when it grows at the end.
    Sent& make(int sender, uint64_t group, int order) {
        Sent& sent = mSent[sender].emplace_back();
        sent.group = group;
        sent.order = order;
        return sent;
    }

    // ---- senders

    void send(int sender) {
        auto random = this->random(sender);
        for (int capture = 0; capture < 12; ++capture) {
            // Unique across senders: capture 5 of sender 2 is 2005. take() builds its lock ids by
            // the same rule.
            const uint64_t group = sender * 1000 + capture;
            switch (mRoad) {
                case Road::NEW_CAPTURES:
                    sendCapture(sender, group, random);
                    break;
                case Road::PREVIEW:
                    // All frames of a sender form one group with a running order, so frame 2 of
                    // capture 3 is number 17.
                    for (int i = 0; i < 5; ++i) sendFrame(make(sender, sender, capture * 5 + i));
                    break;
                default:
                    for (int i = 0; i < 3; ++i) sendPlain(VYN_PROC, make(sender, group, 0), random() % 8 == 0);
            }
            constexpr VYNCmdType kInstructions[] = {VYN_INIT, VYN_UNINIT, VYN_UNINIT_TIMEOUT, VYN_CANC, VYN_QUICK_INIT};
            sendPlain(kInstructions[random() % 5], make(sender, group, 0), random() % 8 == 0);
            if (random() % 4 == 0) std::this_thread::sleep_for(std::chrono::microseconds(random() % 100));
        }
    }

    VYNStreamType stream() const { return mRoad == Road::PREVIEW ? VYN_STREAM_PREVIEW : VYN_STREAM_CAPTURE; }

    void sendPlain(VYNCmdType type, Sent& sent, bool sync) {
        // When a plain command is refused, the queue releases its record, except for processing,
        // which stays with the sender.
        sent.ownedByQueue = type != VYN_PROC;
        sent.accepted = mThread->sendCmd(type, &sent, sync, stream()) == 0;
    }

    // A start, frames, and for most captures the processing, whose record is prepared first.
    void sendCapture(int sender, uint64_t group, std::mt19937& random) {
        const auto sendNext = [&](VYNCmdType type, int order) {
            Sent& sent = make(sender, group, order);
            const bool sync = type != VYN_PROC && random() % 16 == 0;
            // ownedByQueue stays false, because a refused command with a sequence id is not
            // released by the queue.
            sent.accepted = mThread->sendCmd(type, &sent, sync, group, type == VYN_PROC, stream()) == 0;
        };
        const int frames = random() % 4;
        sendNext(VYN_START_CAPTURE, 0);
        for (int i = 1; i <= frames; ++i) sendNext(i % 2 ? VYN_ADD_FRAME : VYN_PRE_SEND_FRAME, i);
        // One capture in four ends without processing. The worker has to pass it over instead of
        // waiting for more of it.
        if (random() % 4 == 0) return;
        // Registered until the processing has been sent; without it the worker could take the
        // capture as given up during the sleep. The address of the sender's own deque is a key no
        // other sender uses.
        mThread->addPreProcessData(&mSent[sender]);
        if (random() % 2) std::this_thread::sleep_for(std::chrono::microseconds(random() % 50));
        sendNext(VYN_PROC, frames + 1);
        mThread->removePreProcessData(&mSent[sender]);
    }

    // As a preview node does it: a full queue loses its oldest frame.
    void sendFrame(Sent& sent) {
        int result = mThread->sendCmd(VYN_PROC, &sent, false, VYN_STREAM_PREVIEW);
        if (result == -1025) {
            // The worker or the taker may have emptied the queue since the refusal, so null can
            // come back. Other senders may also fill it again, and then the second try is refused
            // too.
            count(mThread->dequeueProcessQCmd());
            result = mThread->sendCmd(VYN_PROC, &sent, false, VYN_STREAM_PREVIEW);
        }
        sent.accepted = result == 0;
    }

    // ---- takers

    static void count(void* data) {
        if (data) ++static_cast<Sent*>(data)->handedOut;
    }

    void work() {
        uint64_t last = 0;
        bool update = true;
        // The last order seen in each group. It is checked for new captures and preview, since the
        // other roads hand out the newest first.
        std::map<uint64_t, int> orders;
        while (mThread->waitCmd() == 0) {
            VYNCmd* cmd = mRoad == Road::NEW_CAPTURES
                              ? mThread->getNewCmd(last, update, VYN_STREAM_CAPTURE)
                              : mThread->getCmd(mRoad == Road::REFERENCES ? VYN_STREAM_REFERENCE : stream());
            // Normal here: the taker may have been quicker, or a lock or a pending preparation
            // holds back what is queued.
            if (!cmd) continue;
            count(cmd->data);
            const VYNCmdType type = cmd->type;
            const bool isProcess = type >= VYN_PROC && type <= VYN_PRE_SEND_FRAME;
            if (isProcess && (mRoad == Road::NEW_CAPTURES || mRoad == Road::PREVIEW)) {
                const auto* sent = static_cast<Sent*>(cmd->data);
                const auto [previous, isFirst] = orders.try_emplace(sent->group, sent->order);
                // Orders must rise but may have gaps, because the taker removes commands in
                // between.
                EXPECT_TRUE(isFirst || previous->second < sent->order) << "group " << sent->group << ", seed " << mSeed;
                previous->second = sent->order;
                // Both go into the next getNewCmd, which stays with this capture until its
                // processing has been served.
                last = cmd->seqId;
                update = type == VYN_PROC;
            }
            mThread->freeCmd(cmd);
            if (type == VYN_EXIT) break;
        }
    }

    void take() {
        auto random = this->random(kSenders);
        while (mSending) {
            constexpr VYNCmdType kTypes[] = {VYN_PROC, VYN_INIT, VYN_UNINIT, VYN_CANC};
            if (random() % 4 == 0) count(mThread->dequeueProcessQCmd());
            if (VYNCmd* cmd = mThread->getCmd(kTypes[random() % 4])) {
                count(cmd->data);
                mThread->freeCmd(cmd);
            }
            // One time in four the worker is tied to a random capture, which may be finished or
            // not yet sent. It then gets null until a later pass lifts the lock.
            mThread->setLockId(random() % 4 ? VYNCmdThread::kNoSeqId : random() % kSenders * 1000 + random() % 12);
            EXPECT_GE(mThread->getSemValue(), 0);
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 100));
        }
        mThread->setLockId(VYNCmdThread::kNoSeqId);
    }

    // ---- what must hold

    void expectAllHandedOut() {
        const auto deadline = Clock::now() + std::chrono::seconds(30);
        // Waits for empty queues before exit() is called. A command that was stuck would otherwise
        // be served by the exit and go unnoticed.
        while (mThread->getQueueSize(QUEUE_INSTRUCTION) + mThread->getQueueSize(QUEUE_PROCESS) > 0) {
            if (Clock::now() > deadline) {
                ADD_FAILURE() << "commands wait for good, seed " << mSeed;
                return;
            }
            std::this_thread::sleep_for(std::chrono::microseconds(50));
        }
    }

    long check() {
        for (const QueueType queue : {QUEUE_INSTRUCTION, QUEUE_PROCESS, QUEUE_SEQUENCE})
            EXPECT_EQ(mThread->getQueueSize(queue), 0) << "queue " << queue << ", seed " << mSeed;
        EXPECT_EQ(mThread->getSemValue(), 0) << "seed " << mSeed;
        // The queue has to be destroyed first, so that the memory still counted afterwards is
        // memory that was not given back.
        mThread.reset();
        EXPECT_EQ(VYNMemTrace::s_nativeUsingSize, 0u) << "seed " << mSeed;
        long accepted = 0;
        for (const auto& sender : mSent)
            for (const Sent& sent : sender) {
                accepted += sent.accepted;
                // Both sides are 0 or 1 for a correct run: a lost command gives 0 against 1, one
                // handed out twice 2 against 1. It holds for an early exit too, as what was
                // accepted before is still served.
                EXPECT_EQ(sent.handedOut, sent.accepted) << "seed " << mSeed;
                EXPECT_EQ(sent.released, !sent.accepted && sent.ownedByQueue) << "seed " << mSeed;
            }
        return accepted;
    }

    const unsigned mSeed;
    const Road mRoad;
    const bool mExitEarly;
    std::unique_ptr<VYNCmdThread> mThread;
    std::atomic<bool> mSending{true};
    // No lock is needed, since each sender adds to its own deque alone.
    std::deque<Sent> mSent[kSenders];  // each sender's own
};

TEST(CmdThreadStress, EveryAcceptedCommandIsHandedOutOnce) {
    for (const VYNStreamType stream : {VYN_STREAM_CAPTURE, VYN_STREAM_PREVIEW, VYN_STREAM_REFERENCE})
        VYNCmdThread::setRecordOps(stream, {[](void* data) { ++static_cast<Sent*>(data)->released; }, nullptr});
    g_vynCoreLogInfo.output = 0;  // refusals are many
    const char* seconds = getenv("VYN_STRESS_SECONDS");
    // Two seconds without the variable. A text that is no number counts as 0 and gives no rounds.
    const auto end = Clock::now() + std::chrono::seconds(seconds ? atoi(seconds) : 2);
    long commands = 0;
    unsigned seed = 0;
    while (Clock::now() < end && !HasFailure()) commands += Round(seed++).run();
    std::cout << seed << " rounds, " << commands << " commands\n";
}

}  // namespace
