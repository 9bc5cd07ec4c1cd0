#pragma once

// Native windows, into which preview pipelines write their frames.

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <mutex>

namespace android {

// Held by the functions below, and by whoever must do several of them in one.
extern PICTRAL_API std::recursive_mutex gVYNBufferLock;

// What is known of a window's connection. It stays, as disconnected, after the window was disconnected.
struct VynWindowInfo {
    bool connected = false;
    uint32_t width = 0, height = 0;
    uint32_t connection = 0;  // which one: a buffer can only be given back to the one that it came from
    bool detached = false;    // the client has taken it away, no further buffer is wanted
};

}  // namespace android
using android::gVYNBufferLock;
using android::VynWindowInfo;

extern "C" {
// Results are 0 or a negative status. An extra parameter list is not used and may be null. No function takes or gives a
// reference on the window.
PICTRAL_API int camVynWindowConnect(ANativeWindow* window, int width, int height, bool readOften, int format,
                                    bool extension);
PICTRAL_API int camVynWindowDisconnect(ANativeWindow* window, android::KV* extra = nullptr);
PICTRAL_API bool camVynGetWindowInfo(ANativeWindow* window, android::VynWindowInfo* out);  // false: nothing is known
PICTRAL_API void camVynSetWindowInfo(ANativeWindow* window, const android::VynWindowInfo& info);

// The next buffer to write, with the colours of the source; borrowed from the window until it is queued or cancelled.
// Both of these take the fence over.
PICTRAL_API AHardwareBuffer* camVynBufferFromWindow(ANativeWindow* window, ANativeWindowBuffer** buffer, int* fence,
                                                    AHardwareBuffer* source);
PICTRAL_API int camVynBufferToWindow(ANativeWindow* window, ANativeWindowBuffer* buffer, int fence, int64_t timestamp,
                                     int transform);  // transform -1: as before
PICTRAL_API int camVynBufferCancel(ANativeWindow* window, ANativeWindowBuffer* buffer, int fence = -1);
}
