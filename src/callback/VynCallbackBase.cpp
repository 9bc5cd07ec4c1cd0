#include "callback/VynCallbackBase.h"

#include "base/VYNText.h"
#include "callback/AppState.h"
#include "callback/SmallCallbacks.h"
#include "callback/VynCallbackCapture.h"
#include "callback/VynCallbackPreview.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNParamsHolder.h>

#include <algorithm>
#include <iterator>

namespace android {

constinit AppState g_appState;

namespace {

constexpr struct {
    CallbackAction action;
    const char* name;
} kActions[] = {
    {ACTION_SET_METADATA_REF, "set metadata ref"},
    {ACTION_CAPTURE, "callback capture"},
    {ACTION_PREVIEW, "callback preview"},
    {ACTION_CLOSE_IMAGES, "close object"},
    {ACTION_RELEASE_IMAGES, "release image"},
    {ACTION_HEIF_CODEC, "buf mainipulate"},
    {ACTION_DROP_FRAME, "drop frame"},
    {ACTION_SET_UX_THREAD, "set ux thread"},
    {ACTION_REPORT_TRACKING, "report message to QRB"},
    {ACTION_NOTIFY_ERROR, "notify error"},
    {ACTION_NOTIFY_PROC_START, "notify process started"},
    {ACTION_NOTIFY_STOP_RESULT, "notify stop result"},
    {ACTION_GET_VENDOR_TAG_IDS, "get vendor tag ids"},
    {ACTION_MANAGE_WAKELOCK, "manage wake lock"},
    {ACTION_GET_JOB_DECISION, "get decision"},
};

const char* getActionType(int action) {
    const auto* entry = std::find_if(std::begin(kActions), std::end(kActions),
                                     [action](const auto& known) { return known.action == action; });
    return entry == std::end(kActions) ? "not implement" : entry->name;
}

template <class T>
VynCallbackBase* makeTraced() {
    VynCallbackBase* const callback = new T;
    VYNMemTrace::nativeMemAdd(VYNMemTrace::mapInsert(callback, sizeof(T), __FILE_NAME__, __LINE__));
    return callback;
}

VynCallbackBase* make(int action) {
    if (action == ACTION_CAPTURE) return makeTraced<VynCallbackCapture>();
    if (action == ACTION_PREVIEW) return makeTraced<VynCallbackPreview>();
    return makeSmallCallback(action);
}

}  // namespace

void VynCallbackBase::doCallback(int action, const std::string& env, DataCallbackContext* ctx,
                                 const CallbackResults& results) {
    VYN_LOGD(BLOCK, "callback actionType %s", getActionType(action));
    VynCallbackBase* callback = make(action);
    if (!callback) {
        VYN_LOGE(LOGIC, "error actionType: %d!!", action);
        return;
    }
    callback->set("jni_callback_env", env);
    callback->preProcess(ctx, results);
    callback->callbackToVistrel(ctx, results);
    callback->mRequest.clear();
    callback->set("jni_callback_env", env);
    callback->postProcess(ctx, results);
    if (!callback->mReply.empty()) {
        callback->mReply["jni_callback_env"] = {env};
        requestAction(JNI_ACTION_RETURN_RESULT, &callback->mReply, nullptr);
    }
    VYN_DELETE(callback);
}

void VynCallbackBase::setResultField(const callback_data_t& result, ResultKind kind) {
    KV info;
    camVynSetResultInfo(result, kind, info);
    std::vector<std::string> texts;
    convertKVToVector(info, texts);
    if (kind == RESULT_CAPTURE) VYN_LOGI(LOGIC, "resultVectorSize: %zu", info.size());
    if (kind == RESULT_PREVIEW) {
        texts.push_back("resultinfo_algoInterface_init_done");
        texts.push_back(g_appState.algoInterfaceInited ? "true" : "false");
    }
    mRequest[g_KeyCbPrev_result] = std::move(texts);
}

void VynCallbackBase::setHandOffEntries(const callback_data_t& result, uint32_t dataSize) {
    setNumber(g_KeyCbCap_DataSize, dataSize);
    set(g_KeyCbCap_extendInVyn, "1");
    setNumber(g_KeyCbCap_exifTagFlags, VYNParamsHolder::get<int>(result.params, "exif_tag_flags"));
    setNumber("exifData_imageWidth_INT_BASIC_", result.imageWidth);
    setNumber("exifData_imageHeight_INT_BASIC_", result.imageHeight);
}

std::vector<std::string> VynCallbackBase::makeArray(const void* data, int size) {
    TransactMap reply = requestAction(JNI_ACTION_NEW_ARRAY, env(),
                                      {{"jni_data_array", {std::to_string(reinterpret_cast<intptr_t>(data))}},
                                       {"jni_data_type", {"_BYTE_BASIC_ARRAY_"}},
                                       {"jni_data_array_size", {std::to_string(size)}}});
    return std::move(reply["jni_reply_array_object"]);
}

void VynCallbackBase::closeObject(int64_t imageBufferObject) {
    setNumber(g_KeyClose_object, imageBufferObject);
    send(TRANSACTION_TO_VISTREL_CLOSE_OBJECT);
}

}  // namespace android
