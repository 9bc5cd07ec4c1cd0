#pragma once

// What the library does for each transaction of the application, on the application's thread. The outcome stands in
// "out"; an unknown or empty request changes nothing.

#include "base/RequestActions.h"

#include <pictral/AppTransactions.h>
#include <pictral/PictralApi.h>

#include <string>
#include <vector>

namespace android {

using AppCommandFunc = void(TransactMap& in, TransactMap& out);

// life and control
AppCommandFunc app_cmd_create, app_cmd_destory, app_cmd_algoInit, app_cmd_unint, app_cmd_stop, app_cmd_clear,
    app_cmd_getRuntimeInfo, app_cmd_beforeCapture, app_cmd_startCapture, app_cmd_getVYNVersion,
    app_cmd_getDumpAlgoList, app_cmd_setDumpFlag, app_cmd_executeDeferJob;
// captures
AppCommandFunc app_cmd_addFrameBuff, app_cmd_processImages, app_cmd_processBitmap;
// preview
AppCommandFunc app_cmd_previewDecision, app_cmd_addPreviewFrameBuff, app_cmd_attachPreviewSurface,
    app_cmd_detachPreviewSurface, app_cmd_releaseBuffer, app_cmd_setEnableVYNPipeline, app_cmd_setEnableVYNAlgoNode;
// single images
AppCommandFunc ipu_cmd_create, ipu_cmd_algoInit, ipu_cmd_processImage, ipu_cmd_algoUninit, ipu_cmd_destroy;

// ---- what several commands use

// What a command tells the library of itself in its parameters.
enum AppProcess : int32_t {
    PROCESS_UNINIT = 3,
    PROCESS_CLEAR = 6,
    PROCESS_RELEASE_BUFFER = 7,
    PROCESS_ENABLE_PIPELINE = 9,
    PROCESS_ENABLE_ALGO_NODE = 10,
    PROCESS_BEFORE_CAPTURE = 11,
    PROCESS_BITMAP = 12,
    PROCESS_START_CAPTURE = 14
};
void addProcessTypeToProcessParams(KV& params, AppProcess type);

// The values under a key: none when it is missing.
const std::vector<std::string>& textsOf(const TransactMap& in, const char* key);
// The pairs under a key without those that name a block of memory: the library would read and free what an application
// names. Its own blocks come as arrays and bitmaps.
KV captureParamsOf(const TransactMap& in, const char* key);
KV paramsOf(const TransactMap& in, const char* key);  // with a line in the log when it is missing
int64_t referenceOf(const TransactMap& in, const char* key);
inline const AppEnvironment& envOf(const TransactMap& in) { return textsOf(in, "jni_callback_env"); }

// The version that the application chose when it created the library: below 5 the library only gathers frames until the
// request.
extern int g_VynVersion;

// The window of the video stream, which gets a reference of its own until another one comes or the library goes; null: none.
void keepVideoWindow(ANativeWindow* window);

// The frames that wait for their request. They go back to the application unless the library has taken them over.
void releaseImageVector(TransactMap& in);
void clearImages(TransactMap& in);     // and their captures are cancelled
void forgetImages(TransactMap& in);    // the managers are gone
void startsCapture(const KV& params);  // the library ends the one before, and gives its frames back

// Copies the request's watermark and bitmaps: their addresses go into params and objects, and the capture owns them.
void fillWatermark(const TransactMap& in, KV& params, object_info_t& objects);
// Of a request that the library has refused.
void freeWatermark(const KV& params, const object_info_t& objects);

}  // namespace android
