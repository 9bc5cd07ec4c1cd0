#pragma once

#include <android/hardware_buffer.h>
#include <android/native_window.h>

#include <cstddef>

struct ANativeWindowBuffer;

// Results are 0 or a negative errno value. What is set holds for the buffers dequeued or queued afterwards.
extern "C" {

int ANativeWindow_setBufferCount(ANativeWindow* window, size_t count);
int ANativeWindow_setUsage(ANativeWindow* window, uint64_t usage);
int ANativeWindow_setBuffersTimestamp(ANativeWindow* window, int64_t nanoseconds);

// -ENODEV while not connected, -ETIMEDOUT when no buffer is free. The buffer may be written once the fence has
// signalled; -1 is no fence.
int ANativeWindow_dequeueBuffer(ANativeWindow* window, ANativeWindowBuffer** out, int* fence);

// Both take the fence over, whatever the result.
int ANativeWindow_queueBuffer(ANativeWindow* window, ANativeWindowBuffer* buffer, int fence);
int ANativeWindow_cancelBuffer(ANativeWindow* window, ANativeWindowBuffer* buffer, int fence);

AHardwareBuffer* ANativeWindowBuffer_getHardwareBuffer(ANativeWindowBuffer* buffer);  // borrowed

}  // extern "C"
