#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace android {

enum ManagerHolder : int32_t { HELD_BY_NOBODY = 0, HELD_BY_LIVE_CAPTURE = 1, HELD_BY_REPLAY = 2, HELD_BY_PRE_INIT = 3 };

// Lets one capture at a time into the capture manager, from its start to its request or cancel. It is waited for with
// no lock held at all.
class ManagerHold {
public:
    bool acquire(ManagerHolder holder);  // waits; false: nobody gets it any more
    void release(ManagerHolder holder);  // a late release by somebody else changes nothing
    // For a live call that may have come late: false when a live capture has the manager, else it is acquired.
    bool acquireUnlessLive();
    void close();  // ends all waiting

private:
    bool wait(std::unique_lock<std::mutex>& lock, ManagerHolder holder);

    std::mutex mMutex;  // over the other members
    std::condition_variable mCond;
    ManagerHolder mHolder = HELD_BY_NOBODY;
    bool mClosed = false;
};

}  // namespace android
using android::ManagerHold;
using android::ManagerHolder;
using enum android::ManagerHolder;
