#pragma once

#include <pictral/Export.h>
#include <pictral/VYNQueue.h>
#include <pictral/VYNRecords.h>

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <set>
#include <string>

namespace android {

// Counting semaphore whose count may be lowered without waiting and waited down to 0.
struct VYNSemaphore {
    int32_t count = 0;
    pthread_mutex_t mutex;
    pthread_cond_t cond;
};
PICTRAL_API int semInit(VYNSemaphore& sem, int count);
PICTRAL_API int semDestroy(VYNSemaphore& sem);
PICTRAL_API int semPost(VYNSemaphore& sem);                // count + 1
PICTRAL_API int semWait(VYNSemaphore& sem);                // waits for count > 0, then count - 1
PICTRAL_API int semAddRef(VYNSemaphore& sem, int unused);  // count - 1, despite its name; it may fall below 0
PICTRAL_API int semWaitZero(VYNSemaphore& sem);            // waits until count <= 0

enum VYNCmdType {
    VYN_START,
    VYN_EXIT,
    VYN_INIT,
    VYN_UNINIT,
    VYN_UNINIT_TIMEOUT,
    VYN_CANC,
    VYN_QUICK_INIT,
    VYN_PROC,
    VYN_START_CAPTURE,
    VYN_ADD_FRAME,
    VYN_PRE_SEND_FRAME,
    VYN_AFTER_PROC,
    VYN_INVALID
};
enum VYNStreamType { VYN_STREAM_CAPTURE = 0, VYN_STREAM_PREVIEW = 1, VYN_STREAM_REFERENCE = 2 };
enum QueueType { QUEUE_INSTRUCTION = 0, QUEUE_PROCESS = 1, QUEUE_SEQUENCE = 2 };
PICTRAL_API const char* vynCmdName(int type);  // "VYN_START" ...; "VYN_INVALID" for what is no command

struct VYNCmd {
    VYNCmdType type;
    void* data;
    uint64_t seqId;
    bool sync;
};

// What the queue must know of the records that a stream's commands carry.
struct VYNCmdRecordOps {
    void (*release)(void* data);
    std::string (*param)(const void* data, const std::string& key);  // "" when absent
};

// The command queue of a worker thread: instructions, process commands and the order of sequences. The owner creates
// the thread, which takes a count with waitCmd, then a command, and gives the command back with freeCmd. Every member
// is safe from every thread. Locks: the owner's mutexes, then this one's, then a queue's; records are released without
// any of them.
class PICTRAL_API VYNCmdThread {
public:
    static constexpr uint64_t kNoSeqId = ~0ull;

    VYNCmdThread();
    virtual ~VYNCmdThread();
    VYNCmdThread(const VYNCmdThread&) = delete;
    VYNCmdThread& operator=(const VYNCmdThread&) = delete;
    static void setRecordOps(VYNStreamType stream, const VYNCmdRecordOps& ops);

    // 0 when queued; -1, or -1025 on the preview stream, when the queue is full. The data then stays with the caller,
    // except for an instruction refused by the first form, which is released.
    int sendCmd(VYNCmdType type, void* data, bool sync, VYNStreamType stream);
    int sendCmd(VYNCmdType type, void* data, bool sync, uint64_t seqId, bool keepSeqOrder, VYNStreamType stream);
    int exit();  // lets the worker finish what is queued, then joins it

    int waitCmd();  // takes one count of the command semaphore; 0 or an error number
    VYNCmd* getCmd(VYNStreamType stream);
    VYNCmd* getCmd(VYNCmdType type);
    VYNCmd* getNewCmd(uint64_t lastSeqId, bool updateSeq, VYNStreamType stream);
    void freeCmd(VYNCmd* cmd);  // frees the command object, never its data
    void* dequeueProcessQCmd();

    VYNCmd* peekCmd(int queue, int index);  // valid while the owner keeps the worker from taking commands
    int getQueueSize(int queue);
    int getSemValue();
    void addPreProcessData(void* record);
    void removePreProcessData(void* record);
    std::set<void*> getPreProcessDataSet();
    void setLockId(uint64_t seqId);
    void setProcQueueLimit(int limit);

    int setName(const char* name);
    static void setSchedPolicy(int policy);
    static void setUxthread(int pid, int tid, int value);
    static void setUxthread(int tid, int value, VYNDataCallback callback);
    static int getCpuCores();
    static void bindCpuCores(int mask);  // 255 stands for every CPU of the machine

    pthread_t mThread{};                      // the owner creates the thread, stores the handle
    std::atomic<bool> mThreadRunning{false};  // and sets this
    JavaThreadAttachInfo mAttachInfo;

private:
    int send(VYNCmdType type, void* data, bool sync, uint64_t seqId, bool keepSeqOrder, VYNStreamType stream,
             bool withSeq);
    VYNQueue& queue(int type) {
        return type == QUEUE_INSTRUCTION ? mInstructions : type == QUEUE_PROCESS ? mProcesses : mSequences;
    }
    struct State;
    State* mState;

    VYNQueue mInstructions;
    VYNQueue mProcesses;
    VYNQueue mSequences;
};

}  // namespace android
using android::QueueType;
using android::VYNCmd;
using android::VYNCmdRecordOps;
using android::VYNCmdThread;
using android::VYNCmdType;
using android::VYNSemaphore;
using android::VYNStreamType;
using enum android::QueueType;
using enum android::VYNCmdType;
using enum android::VYNStreamType;
