#include <pictral/VYNCmdThread.h>

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include "base/VYNCmdThreadCommand.h"
#include "base/VYNText.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace android {
namespace {

constexpr int kRefused = -1;
constexpr int kPreviewQueueFull = -1025;
constexpr int kPreviewQueueLimit = 2;
constexpr int kProcessQueueLimit = 2040;
constexpr int kAllCpuCores = 255;  // a phone has eight
constexpr int kMaskBits = 31;

constexpr const char* kCmdNames[] = {
    "VYN_START",          "VYN_EXIT",       "VYN_INIT",    "VYN_UNINIT",        "VYN_UNINIT_TIMEOUT",
    "VYN_CANC",           "VYN_QUICK_INIT", "VYN_PROC",    "VYN_START_CAPTURE", "VYN_ADD_FRAME",
    "VYN_PRE_SEND_FRAME", "VYN_AFTER_PROC", "VYN_INVALID",
};

// Filled while the library is loaded, maybe before this file's own initialisers ran.
constinit std::atomic<void (*)(void*)> sRelease[3]{};
constinit std::atomic<std::string (*)(const void*, const std::string&)> sParam[3]{};

bool isStream(int stream) { return stream >= VYN_STREAM_CAPTURE && stream <= VYN_STREAM_REFERENCE; }

void releaseRecord(VYNStreamType stream, void* data) {
    if (!data) return;
    const auto release = isStream(stream) ? sRelease[stream].load() : nullptr;
    if (release)
        release(data);
    else
        VYN_LOGE(LOGIC, "no release for the records of stream %d, data: %p", stream, data);
}

int writeTaskFile(int pid, int tid, const char* name, const std::string& text) {
    const std::string path = "/proc/" + to_string(pid) + "/task/" + to_string(tid) + "/" + name;
    const int fd = open(path.c_str(), O_WRONLY | O_CLOEXEC);
    if (fd < 0) return errno;
    const int result = writeAll(fd, text.data(), text.size()) ? 0 : errno;
    close(fd);
    return result;
}

}  // namespace

const char* vynCmdName(int type) { return kCmdNames[type < VYN_START || type > VYN_INVALID ? VYN_INVALID : type]; }

VYNCmdThread::VYNCmdThread() = default;

VYNCmdThread::~VYNCmdThread() {
    exit();
    mInstructions.flush();
    mProcesses.flush();
    mSequences.flush();
}

void VYNCmdThread::setRecordOps(VYNStreamType stream, const VYNCmdRecordOps& ops) {
    if (!isStream(stream)) return;
    sRelease[stream] = ops.release;
    sParam[stream] = ops.param;
}

std::string recordParam(VYNStreamType stream, const void* data, const std::string& key) {
    const auto param = sParam[stream].load();
    return param && data ? param(data, key) : std::string();
}

// ---- sending

VYNCmdThread::Place VYNCmdThread::placeOf(VYNCmdType type, bool withSeqId, VYNStreamType stream) {
    const bool isSequence = withSeqId && stream != VYN_STREAM_PREVIEW;
    if (type == VYN_PROC) return isSequence ? Place::PROCESSES : Place::PROCESSES_WITH_LIMIT;
    if (isSequence && type == VYN_START_CAPTURE) return Place::PROCESSES_WITH_LIMIT;
    if (isSequence && (type == VYN_ADD_FRAME || type == VYN_PRE_SEND_FRAME)) return Place::PROCESSES;
    return Place::INSTRUCTIONS;
}

int VYNCmdThread::sendCmd(VYNCmdType type, void* data, bool sync, VYNStreamType stream) {
    const Place place = placeOf(type, false, stream);
    const int result = send({type, data, 0, sync}, place, false, stream);
    if (result != 0 && place == Place::INSTRUCTIONS) releaseRecord(stream, data);
    return result;
}

int VYNCmdThread::sendCmd(VYNCmdType type, void* data, bool sync, uint64_t seqId, bool keepSeqOrder,
                          VYNStreamType stream) {
    return send({type, data, seqId, sync}, placeOf(type, true, stream), keepSeqOrder, stream);
}

int VYNCmdThread::send(const VYNCmd& cmd, Place place, bool keepSeqOrder, VYNStreamType stream) {
    auto* queued = static_cast<Command*>(VYN_MALLOC(sizeof(Command)));
    if (!queued) return kRefused;
    bool handled = false;
    *queued = {cmd, cmd.sync ? &handled : nullptr, false};

    std::unique_lock lock(mMutex);
    mCounted.notify_one();  // first, since a sleeping worker's way back takes longer than the rest
    const int result = enqueue(queued, place, keepSeqOrder, stream);
    if (result != 0) {
        lock.unlock();
        VYN_FREE(queued);
        return result;
    }
    if (cmd.sync) mHandled.wait(lock, [&] { return handled; });
    return 0;
}

int VYNCmdThread::enqueue(Command* cmd, Place place, bool keepSeqOrder, VYNStreamType stream) {
    if (mClosed) {
        VYN_LOGW(LOGIC, "thread[%s] sendCmd %s after exit", mName.c_str(), vynCmdName(cmd->type));
        return kRefused;
    }
    if (place == Place::PROCESSES || place == Place::PROCESSES_WITH_LIMIT)
        return enqueueProcess(cmd, place == Place::PROCESSES_WITH_LIMIT, keepSeqOrder, stream);
    if (!mInstructions.enqueueTail(cmd, cmd->seqId)) return kRefused;
    mClosed = place == Place::LAST_INSTRUCTION;
    return 0;
}

int VYNCmdThread::enqueueProcess(Command* cmd, bool limited, bool keepSeqOrder, VYNStreamType stream) {
    const bool isPreview = stream == VYN_STREAM_PREVIEW;
    if (!isPreview && cmd->seqId == mDroppedSeqId) return kRefused;

    const int limit = mProcQueueLimit > 0 ? mProcQueueLimit : isPreview ? kPreviewQueueLimit : kProcessQueueLimit;
    const int size = mProcesses.getCurrentSize();
    if (limited && (isPreview ? size >= limit : size > limit)) {
        VYN_LOGE(LOGIC, "thread[%s] sendCmd queue is full!!", mName.c_str());
        if (cmd->type == VYN_START_CAPTURE) {
            mDroppedSeqId = cmd->seqId;
            VYN_LOGE(LOGIC, "sendCmd queue is full, begin drop seqid:%llu",
                     static_cast<unsigned long long>(cmd->seqId));
        }
        return isPreview ? kPreviewQueueFull : kRefused;
    }

    mOldestProcessAtHead = isPreview;
    if (!(isPreview ? mProcesses.enqueueTail(cmd, cmd->seqId) : mProcesses.enqueueHead(cmd, cmd->seqId)))
        return kRefused;
    if (keepSeqOrder && !isPreview) keepSequence(cmd);
    return 0;
}

// Without memory for the id the command is still served, only not ahead of captures that are incomplete.
void VYNCmdThread::keepSequence(Command* cmd) {
    auto* id = static_cast<uint64_t*>(VYN_MALLOC(sizeof(uint64_t)));
    if (!id) return;
    *id = cmd->seqId;
    cmd->inSequence = mSequences.enqueueTail(id, cmd->seqId);
    if (!cmd->inSequence) VYN_FREE(id);
}

int VYNCmdThread::exit() {
    if (!mThreadRunning) return 0;
    const auto name = [this] {
        const std::lock_guard lock(mMutex);
        return mName;
    };
    int result = send({VYN_EXIT, nullptr, 0, false}, Place::LAST_INSTRUCTION, false, VYN_STREAM_CAPTURE);
    if (result != 0) {
        VYN_LOGE(LOGIC, "thread[%s] error during exit, rc = %d", name().c_str(), result);
        return result;
    }
    result = pthread_join(mThread, nullptr);
    if (result != 0) VYN_LOGE(LOGIC, "thread[%s] pthread dead already\n", name().c_str());
    mThread = {};
    mThreadRunning = false;
    return result;
}

// ---- what others ask

VYNCmd* VYNCmdThread::peekCmd(int queue, int index) {
    if (queue == QUEUE_INSTRUCTION) return static_cast<Command*>(mInstructions.peek(index));
    return queue == QUEUE_PROCESS ? static_cast<Command*>(mProcesses.peek(index)) : nullptr;
}

int VYNCmdThread::getQueueSize(int queue) {
    switch (queue) {
        case QUEUE_INSTRUCTION:
            return mInstructions.getCurrentSize();
        case QUEUE_PROCESS:
            return mProcesses.getCurrentSize();
        case QUEUE_SEQUENCE:
            return mSequences.getCurrentSize();
        default:
            return 0;
    }
}

int VYNCmdThread::getSemValue() {
    const std::lock_guard lock(mMutex);
    return semaphore();
}

void VYNCmdThread::addPreProcessData(void* record) {
    const std::lock_guard lock(mMutex);
    mPreProcessData.insert(record);
}

void VYNCmdThread::removePreProcessData(void* record) {
    const std::lock_guard lock(mMutex);
    if (mPreProcessData.erase(record) && mPreProcessData.empty()) postOwed();
}

std::set<void*> VYNCmdThread::getPreProcessDataSet() {
    const std::lock_guard lock(mMutex);
    return mPreProcessData;
}

void VYNCmdThread::setLockId(uint64_t seqId) {
    const std::lock_guard lock(mMutex);
    if (seqId == mLockId) return;
    VYN_LOGI(LOGIC, "setLockId from %llu to %llu", static_cast<unsigned long long>(mLockId),
             static_cast<unsigned long long>(seqId));
    mLockId = seqId;
    postOwed();
}

void VYNCmdThread::setProcQueueLimit(int limit) {
    const std::lock_guard lock(mMutex);
    mProcQueueLimit = limit;
}

// ---- the calling thread

int VYNCmdThread::setName(const char* name) {
    prctl(PR_SET_NAME, name);
    const std::lock_guard lock(mMutex);
    mName = name;
    return 0;
}

void VYNCmdThread::setSchedPolicy(int policy) {
    const sched_param param{};
    if (sched_setscheduler(0, policy, &param) != 0)
        VYN_LOGE(LOGIC, "sched_setscheduler %d failed: %s", policy, strerror(errno));
}

void VYNCmdThread::setUxthread(int pid, int tid, int value) {
    const std::string text = to_string(value);
    int error = writeTaskFile(pid, tid, "interactive", text);
    if (error == ENOENT) error = writeTaskFile(pid, tid, "interactive_state", text);
    if (error) VYN_LOGE(LOGIC, "set ux thread %d to %d failed: %s", tid, value, strerror(error));
}

int VYNCmdThread::getCpuCores() {
    cpu_set_t cores;
    CPU_ZERO(&cores);
    if (sched_getaffinity(0, sizeof cores, &cores) != 0) {
        VYN_LOGE(LOGIC, "get CPU cores failed: %s", strerror(errno));
        return 0;
    }
    int mask = 0;
    bool isEveryCore = true, fits = true;
    const long count = sysconf(_SC_NPROCESSORS_CONF);
    for (int core = 0; core < CPU_SETSIZE; ++core) {
        if (!CPU_ISSET(core, &cores))
            isEveryCore = isEveryCore && core >= count;
        else if (core < kMaskBits)
            mask |= 1 << core;
        else
            fits = false;
    }
    return isEveryCore || !fits ? kAllCpuCores : mask;
}

void VYNCmdThread::bindCpuCores(int mask) {
    cpu_set_t cores;
    CPU_ZERO(&cores);
    for (int core = 0; core < CPU_SETSIZE; ++core)
        if (mask == kAllCpuCores || (core < kMaskBits && mask >> core & 1)) CPU_SET(core, &cores);
    if (sched_setaffinity(0, sizeof cores, &cores) != 0)
        VYN_LOGE(LOGIC, "VYN thread set CPU Cores error, rc:%d", errno);
}

}  // namespace android
