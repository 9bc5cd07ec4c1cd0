#pragma once

#include <pthread.h>

namespace android {

// Holds a POSIX mutex, which the records shared with companions carry, until the end of the scope.
class PthreadLock {
public:
    explicit PthreadLock(pthread_mutex_t& mutex) : mMutex(mutex) { pthread_mutex_lock(&mMutex); }
    ~PthreadLock() { pthread_mutex_unlock(&mMutex); }
    PthreadLock(const PthreadLock&) = delete;
    PthreadLock& operator=(const PthreadLock&) = delete;

private:
    pthread_mutex_t& mMutex;
};

}  // namespace android
