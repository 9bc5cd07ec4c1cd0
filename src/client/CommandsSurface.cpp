// Commands of the application about preview windows, pipelines and their nodes.

#include "client/Commands.h"

#include "base/VYNText.h"
#include "client/AppObjects.h"
#include "client/PreviewWindows.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynWindow.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

namespace android {
namespace {

// A camera that was never attached, or was detached, has no entry at all. An entry with a null
// window exists only inside app_cmd_attachPreviewSurface(), under the lock.
struct SurfaceWindow {
    WindowRef window;
    int32_t hash = 0;  // the application's name for the surface
};

std::mutex g_PreviewWindowsMtx;  // over all that follows
std::map<int32_t, SurfaceWindow> g_PreviewWindows;  // by logical camera
WindowRef g_VideoNativeWindow;
// A detach leaves this number as it is, so previewWindow() may find no window for it. It is 0
// before the first attach.
int32_t g_logicCameraId = 0;  // attached last

// Gives the caller a reference of its own, so the window outlives a detach that comes while a
// frame still uses it. The mutex must be held, or the window could go before it is acquired.
WindowRef share(const WindowRef& window) {
    if (window) ANativeWindow_acquire(window.get());
    return WindowRef(window.get());
}

void setDetached(ANativeWindow* window, bool detached) {
    // The info is read, changed and written back to keep its other fields, so no other change may
    // come in between. Attach and detach arrive here with g_PreviewWindowsMtx held. Code that
    // holds this lock must therefore not ask for that mutex, or the two could block each other.
    const std::lock_guard lock(gVYNBufferLock);
    VynWindowInfo info;
    camVynGetWindowInfo(window, &info);
    info.detached = detached;
    camVynSetWindowInfo(window, info);
}

// Frames may be on their way into it: they get no further buffer. Another camera may go on using the window.
void detach(WindowRef window) {
    // The caller must have taken its own entry out of the map or replaced it, and must still hold
    // the mutex. Otherwise the window would find itself here, count as shared and stay connected.
    const bool isShared = std::any_of(g_PreviewWindows.begin(), g_PreviewWindows.end(), [&](const auto& entry) {
        return entry.second.window.get() == window.get();
    });
    if (isShared || !window) return;
    setDetached(window.get(), true);
    camVynWindowDisconnect(window.get());
}

// False means that the command must stop, either because the map is empty or because one of the
// keys has no texts.
bool hasAll(const TransactMap& in, std::initializer_list<const char*> keys) {
    if (in.empty()) {
        VYN_LOGE(LOGIC, "gCallbackRequestAction is nullptr");
        return false;
    }
    if (std::any_of(keys.begin(), keys.end(), [&in](const char* key) { return textsOf(in, key).empty(); })) {
        VYN_LOGE(LOGIC, "input data error");
        return false;
    }
    return true;
}

// The common path of the two enable commands. An empty map, a missing key and a key without texts
// each get a log line of their own and -1. Otherwise the result is that of the call.
int sendSwitch(const TransactMap& in, const char* key, const char* complaint, AppProcess type,
               int (*call)(const KV& params)) {
    if (in.empty()) {
        VYN_LOGE(LOGIC, "gCallbackRequestAction is nullptr");
        return -1;
    }
    if (!in.contains(key)) {
        VYN_LOGE(LOGIC, "%s", complaint);
        return -1;
    }
    if (textsOf(in, key).empty()) {
        VYN_LOGE(LOGIC, "vector is empty");
        return -1;
    }
    KV params;
    parseStrParams(textsOf(in, key), params);
    addProcessTypeToProcessParams(params, type);
    return call(params);
}

}  // namespace

WindowRef videoWindow() {
    const std::lock_guard lock(g_PreviewWindowsMtx);
    return share(g_VideoNativeWindow);
}

// Null for a camera without a window. The reference returned is the caller's own.
WindowRef previewWindow(int logicCameraId) {
    const std::lock_guard lock(g_PreviewWindowsMtx);
    const auto found = g_PreviewWindows.find(logicCameraId);
    return found == g_PreviewWindows.end() ? nullptr : share(found->second.window);
}

int lastAttachedCamera() {
    const std::lock_guard lock(g_PreviewWindowsMtx);
    return g_logicCameraId;
}

// Takes a reference of its own and leaves the caller's alone. Null clears the video window.
void keepVideoWindow(ANativeWindow* window) {
    if (window) {
        ANativeWindow_acquire(window);
        setDetached(window, false);  // another one may have stood at its address
    }
    // Declared before the lock and so destroyed after it. The previous window, which the swap puts
    // here, is released once the mutex is free.
    WindowRef old(window);
    const std::lock_guard lock(g_PreviewWindowsMtx);
    g_VideoNativeWindow.swap(old);
}

void app_cmd_attachPreviewSurface(TransactMap& in, TransactMap&) {
    if (!hasAll(in, {g_KeyAttachPrev_targetCamLogicId, g_KeyAttachPrev_prevSurface, g_KeyAttachPrev_prevSurfaceHash}))
        return;
    const int camera = parseNumber(firstValue(in, g_KeyAttachPrev_targetCamLogicId), 0);
    const int hash = parseNumber(firstValue(in, g_KeyAttachPrev_prevSurfaceHash), 0);
    WindowRef window(reinterpret_cast<ANativeWindow*>(
        getSufacePtrFromOjectRef(envOf(in), textsOf(in, g_KeyAttachPrev_prevSurface))));
    // Checked before anything shared changes, so a failed attach leaves the camera number and its
    // old window in place.
    if (!window) {
        VYN_LOGE(LOGIC, "no window behind the surface, surfaceHash %d", hash);
        return;
    }
    const std::lock_guard lock(g_PreviewWindowsMtx);
    g_logicCameraId = camera;
    SurfaceWindow& surface = g_PreviewWindows[camera];
    // The window is tested as well as the hash, because the entry of a new camera starts with hash
    // 0 and a surface may have that hash too.
    if (surface.window && surface.hash == hash) return;  // the one that is there
    if (surface.window) VYN_LOGI(LOGIC, "release old preview window %p, surfaceHash: %d", surface.window.get(), surface.hash);
    VYN_LOGI(LOGIC, "attach preview window %p, surfaceHash %d", window.get(), hash);
    // The window may carry the mark from an earlier detach, so it is cleared before frames can
    // find the window in the map.
    setDetached(window.get(), false);
    surface.hash = hash;
    surface.window.swap(window);
    // After the swap this is the old window, or null at the first attach. If cameras 0 and 2 share
    // one window and 0 gets another, the old one is still found under 2 and stays connected.
    detach(std::move(window));
}

void app_cmd_detachPreviewSurface(TransactMap& in, TransactMap&) {
    if (!hasAll(in, {g_KeyDetachPrev_targetCamLogicId})) return;
    const std::lock_guard lock(g_PreviewWindowsMtx);
    const auto found = g_PreviewWindows.find(parseNumber(firstValue(in, g_KeyDetachPrev_targetCamLogicId), 0));
    if (found == g_PreviewWindows.end()) return;
    // Moved out before the entry is erased, so the reference survives and detach() no longer sees
    // this camera in the map.
    WindowRef window = std::move(found->second.window);
    g_PreviewWindows.erase(found);
    VYN_LOGI(LOGIC, "detach preview window %p", window.get());
    detach(std::move(window));
}

void app_cmd_releaseBuffer(TransactMap& in, TransactMap& out) {
    if (in.empty()) return;
    KV params, unused;
    object_info_t objects;
    // The buffer and the pipeline name are each optional, and the library is called with whatever
    // is there. The buffer travels as its address in decimal text.
    if (!textsOf(in, g_KeyReleaseBuf_hardwareBufObj).empty())
        objects.hardwareBufferVector.push_back(
            {"hardwarebufferobj", std::to_string(getHardwareBufferPtrFromOjectRef(
                                      envOf(in), textsOf(in, g_KeyReleaseBuf_hardwareBufObj)))});
    if (!textsOf(in, g_KeyReleaseBuf_pipelineName).empty())
        params.push_back({"pipeline_name", firstValue(in, g_KeyReleaseBuf_pipelineName)});
    addProcessTypeToProcessParams(params, PROCESS_RELEASE_BUFFER);
    out[g_KeyReleaseBuf_result] = {std::to_string(camVynReleaseBuffer(params, objects, unused))};
}

// The result is written even when sendSwitch() refused the input, so an empty map is answered with
// -1.
void app_cmd_setEnableVYNPipeline(TransactMap& in, TransactMap& out) {
    const int result =
        sendSwitch(in, g_KeySetEnablePipeline_params, "KEY_PIPELINE_ENABLE_PARAM_OBJ_NAME is not found",
                   PROCESS_ENABLE_PIPELINE, camVynSetEnableVYNPipeline);
    out[g_KeySetEnablePipeline_result] = {std::to_string(result)};
}

void app_cmd_setEnableVYNAlgoNode(TransactMap& in, TransactMap& out) {
    const int result =
        sendSwitch(in, g_KeySetEnableAlgoNode_params, "KEY_ALGONODE_ENABLE_PARAM_OBJ_NAME is not found",
                   PROCESS_ENABLE_ALGO_NODE, camVynSetEnableVYNAlgoNode);
    out[g_KeySetEnableAlgoNode_result] = {std::to_string(result)};
}

}  // namespace android
