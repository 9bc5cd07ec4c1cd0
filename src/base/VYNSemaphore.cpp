#include <pictral/VYNCmdThread.h>

#include "base/PthreadLock.h"

namespace android {
namespace {

int changeCount(VYNSemaphore& sem, int change) {
    const PthreadLock lock(sem.mutex);
    sem.count += change;
    return pthread_cond_broadcast(&sem.cond);
}

}  // namespace

int semInit(VYNSemaphore& sem, int count) {
    sem.count = count;
    const int result = pthread_mutex_init(&sem.mutex, nullptr);
    return result ? result : pthread_cond_init(&sem.cond, nullptr);
}

int semDestroy(VYNSemaphore& sem) {
    const int result = pthread_cond_destroy(&sem.cond);
    const int mutexResult = pthread_mutex_destroy(&sem.mutex);
    return result ? result : mutexResult;
}

int semPost(VYNSemaphore& sem) { return changeCount(sem, 1); }

int semWait(VYNSemaphore& sem) {
    const PthreadLock lock(sem.mutex);
    while (sem.count <= 0)
        if (const int result = pthread_cond_wait(&sem.cond, &sem.mutex)) return result;
    --sem.count;
    return pthread_cond_broadcast(&sem.cond);
}

int semAddRef(VYNSemaphore& sem, int /*unused*/) { return changeCount(sem, -1); }

int semWaitZero(VYNSemaphore& sem) {
    const PthreadLock lock(sem.mutex);
    while (sem.count > 0)
        if (const int result = pthread_cond_wait(&sem.cond, &sem.mutex)) return result;
    return 0;
}

}  // namespace android
