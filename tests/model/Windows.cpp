// Native windows: what is known of their connection, and the way of a frame into one.

#include <pictral/VynBuffer.h>
#include <pictral/VynWindow.h>

#include "standin.h"

#include <android/native_window.h>
#include <gtest/gtest.h>
#include <qdMetaData.h>
#include <vndk/hardware_buffer.h>

#include <vector>

namespace {

// Shared by the cases is one new window, which the fixture disconnects and releases after each of
// them. A frame's way starts with a connection and a buffer from camVynBufferFromWindow, and ends
// in camVynBufferToWindow, which queues it, or camVynBufferCancel, which hands it back. The
// members buffer and fence carry the result of one call into the next.
private_handle_t* handleOf(AHardwareBuffer* buffer) {
    return reinterpret_cast<private_handle_t*>(const_cast<native_handle_t*>(AHardwareBuffer_getNativeHandle(buffer)));
}

class Windows : public testing::Test {
protected:
    ~Windows() override {
        // The result is not checked, since some cases have disconnected already or never
        // connected. The window must still be referenced here, so the release comes after.
        camVynWindowDisconnect(window);
        ANativeWindow_release(window);
        EXPECT_EQ(standin::liveBuffers(), 0u);
    }

    ANativeWindow* window = standin::newWindow();
    ANativeWindowBuffer* buffer = nullptr;
    int fence = 0;
};

TEST_F(Windows, AFrameGoesOutWithColoursTimeAndTransform) {
    ASSERT_EQ(camVynWindowConnect(window, 640, 480, true, 17, false), 0);
    AHardwareBuffer* made = nullptr;
    // The source is 64 by 64 and the window 640 by 480, so the sum checked below, 640 + 480 + 17 =
    // 1137, can only come from the window's own size.
    ASSERT_EQ(camVynBufferAllocate(64, 64, 17, &made, 3, nullptr), 0);
    const BufferRef source(made);
    int32_t space = 6;
    setMetaData(handleOf(made), COLOR_SPACE, &space);

    AHardwareBuffer* target = camVynBufferFromWindow(window, &buffer, &fence, made);
    ASSERT_TRUE(target);
    EXPECT_EQ(fence, -1);
    // Cleared first, so that the 6 read back must stand in the target's metadata, carried over
    // from the source.
    space = 0;
    getMetaData(handleOf(target), COLOR_SPACE, &space);
    EXPECT_EQ(space, 6);
    VynBufferDesc desc;
    camVynBufferDesc(target, &desc);
    EXPECT_EQ(desc.width + desc.height + desc.format, 640u + 480 + 17);
    EXPECT_EQ(desc.usage, 0x33u);

    EXPECT_EQ(camVynBufferToWindow(window, buffer, fence, 5000, 4), 0);
    // No source this time, and the transform -1 leaves the former one in force: the second frame
    // still reports 4.
    camVynBufferFromWindow(window, &buffer, &fence, nullptr);
    EXPECT_EQ(camVynBufferToWindow(window, buffer, fence, 6000, -1), 0);
    const auto frames = standin::takeFrames(window);
    ASSERT_EQ(frames.size(), 2u);
    EXPECT_EQ(frames[0].buffer, target);
    EXPECT_EQ(frames[0].timestamp, 5000);
    EXPECT_EQ(frames[1].timestamp, 6000);
    EXPECT_EQ(frames[1].transform, 4);
    EXPECT_NE(camVynBufferToWindow(window, buffer, -1, 0, 0), 0) << "it is queued already";
}

TEST_F(Windows, TheConnectionIsRemembered) {
    VynWindowInfo info;
    EXPECT_FALSE(camVynGetWindowInfo(window, &info));
    ASSERT_EQ(camVynWindowConnect(window, 640, 480, false, 54, true), 0);
    EXPECT_NE(camVynWindowConnect(window, 10, 10, false, 54, true), 0);
    ASSERT_TRUE(camVynGetWindowInfo(window, &info));
    EXPECT_TRUE(info.connected);
    EXPECT_EQ(info.width, 640u);
    // The info is a copy. The changed width counts only once it is set, and then outlasts the
    // disconnection.
    info.width = 1;
    camVynSetWindowInfo(window, info);

    camVynBufferFromWindow(window, &buffer, &fence, nullptr);
    EXPECT_EQ(camVynBufferCancel(window, buffer, fence), 0);
    // This buffer is still out when the window disconnects, which is why the cancel further down
    // must fail.
    camVynBufferFromWindow(window, &buffer, &fence, nullptr);
    EXPECT_EQ(camVynWindowDisconnect(window), 0);
    ASSERT_TRUE(camVynGetWindowInfo(window, &info));
    EXPECT_FALSE(info.connected);
    EXPECT_EQ(info.width, 1u);
    EXPECT_NE(camVynBufferCancel(window, buffer, fence), 0) << "its buffers went with the connection";
    EXPECT_EQ(camVynBufferFromWindow(window, &buffer, &fence, nullptr), nullptr);
}

TEST_F(Windows, AFullWindowGivesNoBuffer) {
    ASSERT_EQ(camVynWindowConnect(window, 64, 64, false, 17, false), 0);
    std::vector<ANativeWindowBuffer*> taken;
    while (camVynBufferFromWindow(window, &buffer, &fence, nullptr)) taken.push_back(buffer);
    // The call after the twentieth buffer ends the loop, and it clears the caller's pointer as
    // well as returning null.
    EXPECT_EQ(taken.size(), 20u);
    EXPECT_EQ(buffer, nullptr);
    for (auto* each : taken) EXPECT_EQ(camVynBufferCancel(window, each), 0);
}

TEST_F(Windows, NullIsRefused) {
    EXPECT_NE(camVynWindowConnect(nullptr, 64, 64, false, 17, false), 0);
    EXPECT_NE(camVynWindowDisconnect(nullptr), 0);
    EXPECT_EQ(camVynBufferFromWindow(nullptr, &buffer, &fence, nullptr), nullptr);
    EXPECT_NE(camVynBufferToWindow(window, nullptr, -1, 0, 0), 0);
    EXPECT_NE(camVynBufferCancel(window, nullptr), 0);
}

}  // namespace
