#include "client/Commands.h"

#include <android/native_window.h>

#include <mutex>
#include <utility>

namespace android {
namespace {

std::mutex g_PreviewWindowsMtx;
ANativeWindow* g_VideoNativeWindow = nullptr;

}  // namespace

void keepVideoWindow(ANativeWindow* window) {
    if (window) ANativeWindow_acquire(window);
    ANativeWindow* old;
    {
        const std::lock_guard lock(g_PreviewWindowsMtx);
        old = std::exchange(g_VideoNativeWindow, window);
    }
    if (old) ANativeWindow_release(old);
}

// Windows of the application are not attached yet.
void app_cmd_attachPreviewSurface(TransactMap&, TransactMap&) {}
void app_cmd_detachPreviewSurface(TransactMap&, TransactMap&) {}
void app_cmd_releaseBuffer(TransactMap&, TransactMap&) {}
void app_cmd_setEnableVYNPipeline(TransactMap&, TransactMap&) {}
void app_cmd_setEnableVYNAlgoNode(TransactMap&, TransactMap&) {}

}  // namespace android
