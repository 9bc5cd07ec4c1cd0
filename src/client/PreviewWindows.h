#pragma once

#include <android/native_window.h>

#include <memory>

namespace android {

struct WindowRelease {
    void operator()(ANativeWindow* window) const { ANativeWindow_release(window); }
};
using WindowRef = std::unique_ptr<ANativeWindow, WindowRelease>;

// The windows into which the application wants its preview frames, each with a reference of its own for the caller.
WindowRef videoWindow();
WindowRef previewWindow(int logicCameraId);
int lastAttachedCamera();

}  // namespace android
using android::lastAttachedCamera;
using android::previewWindow;
using android::videoWindow;
using android::WindowRef;
