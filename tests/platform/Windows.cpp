// Native windows: the producer's way through a queue of buffers, and what arrives at its other end.

#include <gtest/gtest.h>
#include <standin.h>
#include <system/window.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <set>
#include <vector>

namespace {

class Windows : public testing::Test {
protected:
    Windows() {
        ANativeWindow_setBuffersGeometry(window, 64, 64, HAL_PIXEL_FORMAT_YCRCB_420_SP);
        ANativeWindow_setBufferCount(window, 3);
        ANativeWindow_setUsage(window, 0x33);
    }
    ~Windows() override {
        ANativeWindow_release(window);
        EXPECT_EQ(standin::liveBuffers(), 0u);
    }

    void connect() { ASSERT_EQ(native_window_api_connect(window, NATIVE_WINDOW_API_CPU), 0); }

    ANativeWindowBuffer* dequeue() {
        ANativeWindowBuffer* buffer = nullptr;
        int fence = 0;
        EXPECT_EQ(ANativeWindow_dequeueBuffer(window, &buffer, &fence), 0);
        EXPECT_EQ(fence, -1);
        return buffer;
    }

    int dequeueStatus() {
        ANativeWindowBuffer* buffer = nullptr;
        int fence = 0;
        return ANativeWindow_dequeueBuffer(window, &buffer, &fence);
    }

    ANativeWindow* window = standin::newWindow();
};

TEST_F(Windows, GiveBuffersOnlyWhileConnected) {
    EXPECT_EQ(dequeueStatus(), -ENODEV);
    EXPECT_EQ(native_window_api_disconnect(window, NATIVE_WINDOW_API_CPU), -EINVAL);
    connect();
    EXPECT_EQ(native_window_api_connect(window, NATIVE_WINDOW_API_CPU), -EINVAL);

    ANativeWindowBuffer* buffer = dequeue();
    AHardwareBuffer* kept = ANativeWindowBuffer_getHardwareBuffer(buffer);
    AHardwareBuffer_acquire(kept);
    dequeue();
    EXPECT_EQ(native_window_api_disconnect(window, NATIVE_WINDOW_API_CPU), 0);
    EXPECT_EQ(standin::liveBuffers(), 1u);
    EXPECT_EQ(standin::stateOf(kept).references, 1);
    AHardwareBuffer_release(kept);
    EXPECT_EQ(ANativeWindow_queueBuffer(window, buffer, -1), -EINVAL);
    EXPECT_EQ(dequeueStatus(), -ENODEV);
}

TEST_F(Windows, HandOverFramesWithWhatWasSetBeforeThem) {
    connect();
    ANativeWindow_setBuffersTimestamp(window, 1'000'000'007);
    native_window_set_buffers_transform(window, NATIVE_WINDOW_TRANSFORM_ROT_90 | NATIVE_WINDOW_TRANSFORM_FLIP_H);
    native_window_set_buffers_data_space(window, HAL_DATASPACE_V0_JFIF);
    ANativeWindowBuffer* buffer = dequeue();
    AHardwareBuffer* memory = ANativeWindowBuffer_getHardwareBuffer(buffer);
    void* pixels = nullptr;
    ASSERT_EQ(AHardwareBuffer_lock(memory, 0x33, -1, nullptr, &pixels), 0);
    memset(pixels, 42, 4096);
    AHardwareBuffer_unlock(memory, nullptr);

    const int fence = dup(0);
    EXPECT_EQ(ANativeWindow_queueBuffer(window, buffer, fence), 0);
    EXPECT_EQ(close(fence), -1) << "the window closes the fence";
    EXPECT_EQ(ANativeWindow_queueBuffer(window, buffer, -1), -EINVAL);
    EXPECT_EQ(ANativeWindow_cancelBuffer(window, buffer, -1), -EINVAL);
    EXPECT_EQ(ANativeWindow_cancelBuffer(window, dequeue(), -1), 0);
    native_window_api_disconnect(window, NATIVE_WINDOW_API_CPU);

    const std::vector<standin::Frame> frames = standin::takeFrames(window);
    ASSERT_EQ(frames.size(), 1u);
    EXPECT_EQ(frames[0].buffer, memory);
    EXPECT_EQ(frames[0].timestamp, 1'000'000'007);
    EXPECT_EQ(frames[0].transform, 5);
    EXPECT_EQ(frames[0].dataspace, 0x08C20000);
    ASSERT_EQ(AHardwareBuffer_lock(frames[0].buffer, 3, -1, nullptr, &pixels), 0);
    EXPECT_EQ(static_cast<const char*>(pixels)[4095], 42);
    EXPECT_TRUE(standin::takeFrames(window).empty());
}

TEST_F(Windows, RunFullWhileFramesAreHeld) {
    connect();
    for (int i = 0; i < 10; ++i) EXPECT_EQ(ANativeWindow_queueBuffer(window, dequeue(), -1), 0);
    standin::takeFrames(window);

    standin::holdFrames(window, true);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(ANativeWindow_queueBuffer(window, dequeue(), -1), 0);
    EXPECT_EQ(dequeueStatus(), -ETIMEDOUT);
    std::set<AHardwareBuffer*> different;
    for (const auto& frame : standin::takeFrames(window)) different.insert(frame.buffer);
    EXPECT_EQ(different.size(), 3u);
    EXPECT_EQ(dequeueStatus(), -ETIMEDOUT);
    standin::holdFrames(window, false);
    EXPECT_EQ(dequeueStatus(), 0);
}

TEST_F(Windows, FollowANewGeometryAtTheNextBuffer) {
    connect();
    ANativeWindow_cancelBuffer(window, dequeue(), -1);
    ANativeWindow_setBuffersGeometry(window, 128, 32, HAL_PIXEL_FORMAT_YCBCR_P010);
    AHardwareBuffer_Desc desc{};
    AHardwareBuffer_describe(ANativeWindowBuffer_getHardwareBuffer(dequeue()), &desc);
    EXPECT_EQ(desc.width, 128u);
    EXPECT_EQ(desc.format, 54u);
    EXPECT_EQ(desc.usage, 0x33u);
    EXPECT_EQ(standin::liveBuffers(), 1u);
    standin::failAllocations(0, 1);
    EXPECT_EQ(dequeueStatus(), -ENOMEM);
    EXPECT_EQ(ANativeWindow_setBuffersGeometry(window, -1, 32, 17), -EINVAL);
}

}  // namespace
