#pragma once

#include <pictral/Export.h>
#include <pictral/VYNQueue.h>
#include <pictral/VYNRecords.h>

#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <initializer_list>
#include <mutex>
#include <optional>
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

    // 0 when queued; -1 when refused, or -1025 by a full preview queue. The data then stays with the caller,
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
    struct Command;  // a VYNCmd and what the queues keep beside it
    enum class Place { INSTRUCTIONS, LAST_INSTRUCTION, PROCESSES, PROCESSES_WITH_LIMIT };
    static Place placeOf(VYNCmdType type, bool withSeqId, VYNStreamType stream);
    int send(const VYNCmd& cmd, Place place, bool keepSeqOrder, VYNStreamType stream);

    // The caller of what follows holds mMutex.
    int enqueue(Command* cmd, Place place, bool keepSeqOrder, VYNStreamType stream);
    int enqueueProcess(Command* cmd, bool limited, bool keepSeqOrder, VYNStreamType stream);
    bool isHeldBack() const { return !mClosed && !mPreProcessData.empty(); }
    Command* takeInstruction(std::initializer_list<VYNCmdType> types);  // the oldest of these types
    Command* takeOldestInstruction();
    Command* takeProcess(VYNStreamType stream);
    Command* takeBurstProcess();
    Command* takeOldestProc();
    Command* takeOfSequence(uint64_t seqId);
    Command* takeNewProcess(uint64_t lastSeqId, bool updateSeq);
    uint64_t nextSequence(uint64_t lastSeqId);
    void keepSequence(Command* cmd);

    // The counts. Semaphore + owed + taken = commands waiting, so that no command waits without a wake-up to come.
    int semaphore() const { return mInstructions.getCurrentSize() + mProcesses.getCurrentSize() - mOwed - mTaken; }
    void postOwed();
    VYNCmd* answerWorker(Command* cmd);
    VYNCmd* handOut(Command* cmd);

    std::mutex mMutex;                 // over all that follows and every decision about the queues
    std::condition_variable mCounted;  // the semaphore may have risen
    std::condition_variable mHandled;  // a command that its sender waits for was freed
    int mOwed = 0;                     // counts the worker took while no command could be handed out
    int mTaken = 0;                    // counts the worker took and has not asked a command for
    bool mClosed = false;              // the exit is queued: nothing may follow
    int mProcQueueLimit = 0;           // 0 or less: the stream's own
    bool mOldestProcessAtHead = false;
    uint64_t mLockId = kNoSeqId;
    std::optional<uint64_t> mDroppedSeqId;  // of the capture whose start was refused
    std::set<void*> mPreProcessData;
    std::string mName;

    VYNQueue mInstructions;  // the oldest at the head
    VYNQueue mProcesses;
    VYNQueue mSequences;  // ids of the complete captures that wait, the oldest at the head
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
