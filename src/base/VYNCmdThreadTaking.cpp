// How commands leave the queue, and in which order.

#include <pictral/VYNCmdThread.h>
#include <pictral/VYNMemTrace.h>

#include "base/VYNCmdThreadCommand.h"
#include "base/VYNText.h"

#include <algorithm>

namespace android {

// ---- counts

int VYNCmdThread::waitCmd() {
    std::unique_lock lock(mMutex);
    mCounted.wait(lock, [this] { return semaphore() > 0; });
    ++mTaken;
    return 0;
}

void VYNCmdThread::postOwed() {
    if (mOwed == 0) return;
    --mOwed;
    mCounted.notify_one();
}

// The count that the worker took goes with the command; without one it is owed.
VYNCmd* VYNCmdThread::answerWorker(Command* cmd) {
    if (mTaken > 0) {
        --mTaken;
        if (!cmd) ++mOwed;
    }
    return handOut(cmd);
}

VYNCmd* VYNCmdThread::handOut(Command* cmd) {
    if (!cmd) return nullptr;
    if (cmd->inSequence) VYN_FREE(mSequences.popBackSq(cmd->seqId));
    // A command taken besides the worker takes a count too: of the semaphore, else an owed one, else the worker's.
    if (semaphore() < 0) --(mOwed > 0 ? mOwed : mTaken);
    postOwed();
    return cmd;
}

void VYNCmdThread::freeCmd(VYNCmd* cmd) {
    if (!cmd) return;
    bool* handled = static_cast<Command*>(cmd)->handled;
    VYN_FREE(cmd);
    if (!handled) return;
    const std::lock_guard lock(mMutex);
    *handled = true;
    mHandled.notify_all();
}

// ---- taking

VYNCmd* VYNCmdThread::getCmd(VYNStreamType stream) {
    const std::lock_guard lock(mMutex);
    Command* cmd = nullptr;
    if (stream == VYN_STREAM_CAPTURE) cmd = takeInstruction({VYN_INIT});
    if (stream == VYN_STREAM_REFERENCE) cmd = takeInstruction({VYN_INIT, VYN_QUICK_INIT});
    if (!cmd) cmd = takeProcess(stream);
    if (!cmd) cmd = takeOldestInstruction();
    return answerWorker(cmd);
}

VYNCmd* VYNCmdThread::getCmd(VYNCmdType type) {
    const std::lock_guard lock(mMutex);
    return handOut(type == VYN_PROC ? takeOldestProc() : takeInstruction({type}));
}

void* VYNCmdThread::dequeueProcessQCmd() {
    VYNCmd* cmd;
    {
        const std::lock_guard lock(mMutex);
        cmd = handOut(static_cast<Command*>(mProcesses.dequeue(mOldestProcessAtHead)));
    }
    void* data = cmd ? cmd->data : nullptr;
    freeCmd(cmd);
    return data;
}

VYNCmd* VYNCmdThread::getNewCmd(uint64_t lastSeqId, bool updateSeq, VYNStreamType stream) {
    if (stream != VYN_STREAM_CAPTURE) return getCmd(stream);
    const std::lock_guard lock(mMutex);
    Command* cmd = takeInstruction({VYN_INIT});
    if (!cmd) cmd = takeInstruction({VYN_UNINIT_TIMEOUT});
    if (!cmd) cmd = mProcesses.isEmpty() ? takeOldestInstruction() : takeNewProcess(lastSeqId, updateSeq);
    return answerWorker(cmd);
}

VYNCmdThread::Command* VYNCmdThread::takeInstruction(std::initializer_list<VYNCmdType> types) {
    const int size = mInstructions.getCurrentSize();
    for (int i = 0; i < size; ++i) {
        const VYNCmdType type = static_cast<Command*>(mInstructions.peek(i))->type;
        if (std::find(types.begin(), types.end(), type) != types.end())
            return static_cast<Command*>(mInstructions.fetch(i));
    }
    return nullptr;
}

// Nothing is torn down while records are in pre-processing.
VYNCmdThread::Command* VYNCmdThread::takeOldestInstruction() {
    const auto* oldest = static_cast<Command*>(mInstructions.peek(0));
    if (oldest && oldest->type == VYN_UNINIT && isHeldBack()) return nullptr;
    return static_cast<Command*>(mInstructions.dequeue(true));
}

// Preview frames leave in their order; captures and references the newest first.
VYNCmdThread::Command* VYNCmdThread::takeProcess(VYNStreamType stream) {
    Command* cmd = stream == VYN_STREAM_REFERENCE ? takeBurstProcess() : nullptr;
    return cmd ? cmd : static_cast<Command*>(mProcesses.dequeue(true));
}

// Of a clustered burst the cover goes first, then the oldest picture. Null when the newest record belongs to none.
VYNCmdThread::Command* VYNCmdThread::takeBurstProcess() {
    const auto param = [](const void* cmd, const char* key) {
        return recordParam(VYN_STREAM_REFERENCE, static_cast<const Command*>(cmd)->data, key);
    };
    const auto isOfGroup = [param](void* cmd, const std::string& group) {
        return param(cmd, "defer_job_group_id") == group;
    };
    const auto isCover = [param, isOfGroup](void* cmd, const std::string& group) {
        return isOfGroup(cmd, group) && containsSubStr(param(cmd, "picture_title"), "_COVER");
    };

    const void* newest = mProcesses.peek(0);
    if (!newest || param(newest, "burst_capture_type") != "2" ||
        !parseNumber<bool>(param(newest, "multi_frame_burst_shot_cluster_support"), false))
        return nullptr;
    return static_cast<Command*>(
        mProcesses.getMultiBurstCaptureQuickCmd(isCover, isOfGroup, param(newest, "defer_job_group_id")));
}

VYNCmdThread::Command* VYNCmdThread::takeOldestProc() {
    const auto isProc = [](const void* cmd) { return static_cast<const Command*>(cmd)->type == VYN_PROC; };
    if (!mOldestProcessAtHead)
        return static_cast<Command*>(
            mProcesses.getLastBurstCmd([isProc](void* cmd, const std::string&) { return isProc(cmd); }, ""));
    // Preview queues hold nothing else.
    return static_cast<Command*>(mProcesses.dequeue(true));
}

// ---- sequences

VYNCmdThread::Command* VYNCmdThread::takeOfSequence(uint64_t seqId) {
    return static_cast<Command*>(mProcesses.getLastBurstCmd(
        [seqId](void* cmd, const std::string&) { return static_cast<Command*>(cmd)->seqId == seqId; }, ""));
}

// Stays with the last sequence until the worker has finished with it, or nothing of it is left or in preparation.
VYNCmdThread::Command* VYNCmdThread::takeNewProcess(uint64_t lastSeqId, bool updateSeq) {
    Command* cmd = takeOfSequence(updateSeq ? nextSequence(lastSeqId) : lastSeqId);
    if (!cmd && !updateSeq && !isHeldBack()) cmd = takeOfSequence(nextSequence(lastSeqId));
    if (!cmd && mClosed) cmd = static_cast<Command*>(mProcesses.dequeue(false));
    return cmd;
}

// The locked sequence, else the newest complete capture, else the newest one that was started.
uint64_t VYNCmdThread::nextSequence(uint64_t lastSeqId) {
    while (void* id = mSequences.popBackSq(lastSeqId)) VYN_FREE(id);
    if (mLockId != kNoSeqId) return mLockId;
    if (const void* newest = mSequences.peek(mSequences.getCurrentSize() - 1))
        return *static_cast<const uint64_t*>(newest);
    return static_cast<const Command*>(mProcesses.peek(0))->seqId;
}

}  // namespace android
