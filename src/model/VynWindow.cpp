/*
 * Connects windows for CPU drawing and moves their buffers: camVynWindowConnect() first, then
 * camVynBufferFromWindow() for each frame, followed by either camVynBufferToWindow() or
 * camVynBufferCancel(). A table shared by these calls records each window's size, whether it is
 * connected, and how often it has been. Entries stay after a disconnect, which is how a late
 * cancel is recognised. The table and the window calls are guarded by one recursive lock.
 */
#include <pictral/VynWindow.h>

#include "base/VYNJsonParser.h"
#include "model/ChipMetadata.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>

#include <system/window.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <unordered_map>

using namespace android;

// Recursive, so a thread that already holds it can still call the functions below.
std::recursive_mutex android::gVYNBufferLock;

namespace {

constexpr size_t kBufferCount = 20;
constexpr uint64_t kUsageCameraWrite = 0x20000;
constexpr uint64_t kUsage10Bit = 1ull << 30;  // one of the chip maker's own bits

using Lock = std::lock_guard<std::recursive_mutex>;

// Under gVYNBufferLock.
std::unordered_map<ANativeWindow*, VynWindowInfo>& windows() {
    static auto& table = *new std::unordered_map<ANativeWindow*, VynWindowInfo>;
    return table;
}

uint64_t usageOf(bool readOften, int format, bool extension) {
    uint64_t usage = AHARDWAREBUFFER_USAGE_CPU_WRITE_OFTEN;
    // The setting can only switch frequent reading on: it is looked up just when the caller has
    // not asked for it.
    if (!readOften) readOften = VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.preview.usage.readoften", false, "");
    usage |= readOften ? AHARDWAREBUFFER_USAGE_CPU_READ_OFTEN : AHARDWAREBUFFER_USAGE_CPU_READ_RARELY;
    if (extension) usage |= kUsageCameraWrite;
    if (format == kP010) usage |= kUsage10Bit;
    return usage;
}

// Window calls report errors as negative errno values, hence the changed sign for strerror(). The
// status is handed back so that a call can be logged and tested in one expression.
int logged(int status, const char* step) {
    if (status != 0) VYN_LOGE(LOGIC, "%s failed: %s (%d)", step, strerror(-status), status);
    return status;
}

void closeFence(int fence) {
    if (fence >= 0) close(fence);
}

}  // namespace

int camVynWindowConnect(ANativeWindow* window, int width, int height, bool readOften, int format, bool extension) {
    if (!window) return -EINVAL;
    const Lock lock(gVYNBufferLock);
    int status = logged(ANativeWindow_setBuffersGeometry(window, width, height, format), "setBuffersGeometry");
    // Each step runs only if those before it succeeded, and the table is written after the last
    // one, so a failed connect leaves the window's entry as it was.
    if (status == 0) status = logged(ANativeWindow_setBufferCount(window, kBufferCount), "setBufferCount");
    if (status == 0) status = logged(ANativeWindow_setUsage(window, usageOf(readOften, format, extension)), "setUsage");
    if (status == 0) status = logged(native_window_api_connect(window, NATIVE_WINDOW_API_CPU), "connect");
    if (status != 0) return status;
    VynWindowInfo& info = windows()[window];
    info.connected = true;
    info.width = width;
    info.height = height;
    // Goes up with each successful connect and is not reset by a disconnect, so a remembered count
    // shows whether the window has been connected again since.
    ++info.connection;
    return 0;
}

int camVynWindowDisconnect(ANativeWindow* window, KV*) {
    if (!window) return -EINVAL;
    const Lock lock(gVYNBufferLock);
    // Marked before the platform call, so the window counts as disconnected even if that call
    // reports an error.
    if (const auto info = windows().find(window); info != windows().end()) info->second.connected = false;
    return logged(native_window_api_disconnect(window, NATIVE_WINDOW_API_CPU), "disconnect");
}

bool camVynGetWindowInfo(ANativeWindow* window, VynWindowInfo* out) {
    const Lock lock(gVYNBufferLock);
    const auto found = windows().find(window);
    // An unknown window yields default values, and only the return value tells them from a real
    // entry.
    if (out) *out = found == windows().end() ? VynWindowInfo() : found->second;
    return found != windows().end();
}

void camVynSetWindowInfo(ANativeWindow* window, const VynWindowInfo& info) {
    const Lock lock(gVYNBufferLock);
    if (window) windows()[window] = info;
}

AHardwareBuffer* camVynBufferFromWindow(ANativeWindow* window, ANativeWindowBuffer** buffer, int* fence,
                                        AHardwareBuffer* source) {
    if (!window || !buffer || !fence) return nullptr;
    *buffer = nullptr;
    *fence = -1;
    const Lock lock(gVYNBufferLock);
    const int status = logged(ANativeWindow_dequeueBuffer(window, buffer, fence), "dequeueBuffer");
    if (status == -ENODEV) windows()[window].connected = false;  // others have ended it, or this is a new window
    if (status != 0) return nullptr;
    // This adds no reference: the hardware buffer belongs to the window buffer, so the caller must
    // not release it.
    AHardwareBuffer* target = ANativeWindowBuffer_getHardwareBuffer(*buffer);
    // The dequeued buffer may carry colour metadata from an earlier frame, so the source's is
    // copied onto it.
    if (source && target) {
        copyChipMetadata<ColorMetaData>(source, target, COLOR_METADATA);
        copyChipMetadata<int32_t>(source, target, COLOR_SPACE);
    }
    return target;
}

int camVynBufferToWindow(ANativeWindow* window, ANativeWindowBuffer* buffer, int fence, int64_t timestamp,
                         int transform) {
    if (!window || !buffer) {
        // The fence is given up by the caller on every path. Queueing hands it to the window, so a
        // refusal has to close it here or the descriptor would leak.
        closeFence(fence);
        return -EINVAL;
    }
    const Lock lock(gVYNBufferLock);
    logged(ANativeWindow_setBuffersTimestamp(window, timestamp), "setBuffersTimestamp");
    // -1 leaves the window's present transform alone. A failure here or with the timestamp is only
    // logged, and the frame is still queued.
    if (transform != -1) logged(native_window_set_buffers_transform(window, transform), "setBuffersTransform");
    return logged(ANativeWindow_queueBuffer(window, buffer, fence), "queueBuffer");
}

int camVynBufferCancel(ANativeWindow* window, ANativeWindowBuffer* buffer, int fence) {
    const Lock lock(gVYNBufferLock);
    const auto info = windows().find(window);
    // A window without an entry does not count as gone, and its buffer is still passed on to the
    // platform.
    const bool gone = info != windows().end() && !info->second.connected;  // its buffers went with the connection
    if (!window || !buffer || gone) {
        closeFence(fence);
        return -EINVAL;
    }
    return logged(ANativeWindow_cancelBuffer(window, buffer, fence), "cancelBuffer");
}
