#include <pictral/VYNQueue.h>

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include "base/PthreadLock.h"

namespace android {

VYNQueue::VYNQueue() : mSentinel{&mSentinel, &mSentinel, nullptr, 0} { pthread_mutex_init(&mMutex, nullptr); }

VYNQueue::~VYNQueue() {
    flush();
    pthread_mutex_destroy(&mMutex);
}

void VYNQueue::init() {
    const PthreadLock lock(mMutex);
    mEnabled = true;
}

void VYNQueue::flush() {
    const PthreadLock lock(mMutex);
    if (!mEnabled) return;
    while (mSentinel.next != &mSentinel) {
        VYNQueueNode* node = mSentinel.next;
        unlink(node);
        VYN_FREE(release(node));
    }
    mEnabled = false;
}

bool VYNQueue::isEmpty() {
    const PthreadLock lock(mMutex);
    return mCount < 1;
}

int VYNQueue::getCurrentSize() const { return mCount; }

bool VYNQueue::enqueueTail(void* data) { return enqueue(data, 0, false); }
bool VYNQueue::enqueueTail(void* data, uint64_t seqId) { return enqueue(data, seqId, false); }
bool VYNQueue::enqueueHead(void* data) { return enqueue(data, 0, true); }
bool VYNQueue::enqueueHead(void* data, uint64_t seqId) { return enqueue(data, seqId, true); }

bool VYNQueue::enqueue(void* data, uint64_t seqId, bool atHead) {
    auto* node = static_cast<VYNQueueNode*>(VYN_MALLOC(sizeof(VYNQueueNode)));
    if (!node) return false;
    *node = {node, node, data, seqId};
    {
        const PthreadLock lock(mMutex);
        if (mEnabled) {
            node->prev = atHead ? &mSentinel : mSentinel.prev;
            node->next = node->prev->next;
            node->prev->next = node;
            node->next->prev = node;
            ++mCount;
            return true;
        }
    }
    VYN_FREE(node);
    return false;
}

void* VYNQueue::peek(int position) {
    const PthreadLock lock(mMutex);
    const VYNQueueNode* node = at(position);
    return node ? node->data : nullptr;
}

void* VYNQueue::dequeue(bool fromHead) {
    VYNQueueNode* node;
    {
        const PthreadLock lock(mMutex);
        node = fromHead ? mSentinel.next : mSentinel.prev;
        if (node == &mSentinel) return nullptr;
        unlink(node);
    }
    return release(node);
}

void* VYNQueue::fetch(int position) {
    const PthreadLock lock(mMutex);
    VYNQueueNode* node = at(position);
    if (!node) return nullptr;
    unlink(node);
    return release(node);
}

int VYNQueue::remove(void* data) {
    if (!data) return 0;
    const PthreadLock lock(mMutex);
    for (VYNQueueNode* node = mSentinel.next; node != &mSentinel;) {
        VYNQueueNode* following = node->next;
        if (node->data == data) {
            unlink(node);
            release(node);
        }
        node = following;
    }
    return 0;
}

// Commands of a sequence are inserted at the head, so the last element of their run is the oldest.
void* VYNQueue::popBackSq(uint64_t seqId) {
    VYNQueueNode* found = nullptr;
    {
        const PthreadLock lock(mMutex);
        const VYNQueueNode *first = nullptr, *lost = nullptr;
        VYN_LOGD(LOGIC, "size: %d, sequenceId: %llu", mCount.load(), static_cast<unsigned long long>(seqId));
        for (VYNQueueNode* node = mSentinel.next; node != &mSentinel && !lost; node = node->next) {
            VYN_LOGD(LOGIC, "data: %p, seqid: %llu, sequenceId: %llu", node->data,
                     static_cast<unsigned long long>(node->seqId), static_cast<unsigned long long>(seqId));
            if (node->seqId == seqId) {
                if (!first) first = node;
                found = node;
            } else if (first) {
                lost = node;
            }
            VYN_LOGD(LOGIC, "foundIndex: %p, lostIndex: %p, foundPos: %p", static_cast<const void*>(first),
                     static_cast<const void*>(lost), static_cast<const void*>(found ? found->next : nullptr));
        }
        if (!found) return nullptr;
        unlink(found);
    }
    return release(found);
}

void* VYNQueue::getLastBurstCmd(Predicate predicate, std::string key) {
    VYNQueueNode* node;
    {
        const PthreadLock lock(mMutex);
        node = findNode(predicate, key);
    }
    return node ? release(node) : nullptr;
}

void* VYNQueue::getMultiBurstCaptureQuickCmd(Predicate first, Predicate second, std::string key) {
    VYNQueueNode* node;
    {
        const PthreadLock lock(mMutex);
        node = findNode(first, key);
        if (!node) node = findNode(second, key);
    }
    return node ? release(node) : nullptr;
}

VYNQueueNode* VYNQueue::findNode(const Predicate& predicate, const std::string& key) {
    for (VYNQueueNode* node = mSentinel.prev; node != &mSentinel; node = node->prev) {
        if (!node->data || !predicate(node->data, key)) continue;
        unlink(node);
        return node;
    }
    return nullptr;
}

VYNQueueNode* VYNQueue::at(int position) {
    if (position < 0) return nullptr;
    VYNQueueNode* node = mSentinel.next;
    while (node != &mSentinel && position-- > 0) node = node->next;
    return node == &mSentinel ? nullptr : node;
}

void VYNQueue::unlink(VYNQueueNode* node) {
    node->prev->next = node->next;
    node->next->prev = node->prev;
    node->next = node->prev = node;
    --mCount;
}

void* VYNQueue::release(VYNQueueNode* node) {
    void* data = node->data;
    VYN_FREE(node);
    return data;
}

}  // namespace android
