// Who may use the capture manager.

#include "deferred/ManagerHold.h"

#include <gtest/gtest.h>

#include <chrono>
#include <future>
#include <thread>

namespace {

// A camera's late frame and the next start both wait for a stored capture. The frames of the new capture may come
// behind the late one, on the same thread.
TEST(Hold, KeepsNoLateFrameWaitingForTheNextCapture) {
    for (int i = 0; i < 50; ++i) {
        ManagerHold hold;
        ASSERT_TRUE(hold.acquire(HELD_BY_REPLAY));
        std::future<void> start = std::async(std::launch::async, [&] { hold.acquire(HELD_BY_LIVE_CAPTURE); });
        std::future<void> frame = std::async(std::launch::async, [&] {
            if (hold.acquireUnlessLive()) hold.release(HELD_BY_LIVE_CAPTURE);
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(2));  // both wait
        hold.release(HELD_BY_REPLAY);
        const bool isFree = frame.wait_for(std::chrono::seconds(10)) == std::future_status::ready;
        hold.close();
        start.wait();
        ASSERT_TRUE(isFree) << i;
    }
}

}  // namespace
