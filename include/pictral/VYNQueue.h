#pragma once

#include <pictral/Export.h>

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>

namespace android {

struct VYNQueueNode {
    VYNQueueNode* next;
    VYNQueueNode* prev;
    void* data;
    uint64_t seqId;
};

// Thread-safe queue of untyped pointers under every command queue of the library. Who takes an element out owns its
// data; only flush (and so the destructor) frees data, as plain traced blocks.
class PICTRAL_API VYNQueue {
public:
    using Predicate = std::function<bool(void* data, std::string key)>;  // runs under the queue's mutex

    VYNQueue();
    virtual ~VYNQueue();
    VYNQueue(const VYNQueue&) = delete;
    VYNQueue& operator=(const VYNQueue&) = delete;

    void init();   // enables the queue again after a flush
    void flush();  // empties and disables it
    bool isEmpty();
    int getCurrentSize() const;  // a hint: read without the mutex

    bool enqueueTail(void* data);
    bool enqueueTail(void* data, uint64_t seqId);
    bool enqueueHead(void* data);
    bool enqueueHead(void* data, uint64_t seqId);

    void* peek(int position);
    void* dequeue(bool fromHead);
    void* fetch(int position);
    int remove(void* data);
    void* popBackSq(uint64_t seqId);
    void* getLastBurstCmd(Predicate predicate, std::string key);
    void* getMultiBurstCaptureQuickCmd(Predicate first, Predicate second, std::string key);
    VYNQueueNode* findNode(const Predicate& predicate, const std::string& key);  // and unlink it, under the mutex

private:
    bool enqueue(void* data, uint64_t seqId, bool atHead);
    VYNQueueNode* at(int position);
    void unlink(VYNQueueNode* node);
    static void* release(VYNQueueNode* node);

    VYNQueueNode mSentinel;
    std::atomic<int32_t> mCount{0};
    bool mEnabled = true;
    pthread_mutex_t mMutex;
};

}  // namespace android
using android::VYNQueue;
using android::VYNQueueNode;
