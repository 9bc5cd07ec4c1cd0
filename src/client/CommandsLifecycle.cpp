// Commands of the application that create, initialise and end the library.

#include "client/Commands.h"

#include "base/AppArray.h"
#include "base/VYNText.h"
#include "callback/AppState.h"
#include "client/AppObjects.h"
#include "client/ClientState.h"
#include "client/ResultDelivery.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMemTrace.h>

#include <android/native_window.h>

#include <string_view>

namespace android {

// Stands until a create request names another one.
int g_VynVersion = 5;

namespace {

constexpr int kLastVersion = 6, kVersionWithoutFrames = 3;

// Kept from one create to the next when the request doesn't mention it.
bool g_IsVistrel = false;

void answer(TransactMap& out, const char* key, int64_t value) { out[key] = {std::to_string(value)}; }

// ---- create

void readAppFlags() {
    TransactMap request, reply;
    requestAction(JNI_ACTION_GET_HEIF_FLAG, &request, &reply);
    // Without a reply the flags keep their values, and creation goes on.
    if (reply.empty()) {
        VYN_LOGE(LOGIC, "get JNI_ACTION_GET_HEIF_FLAG failed!");
        return;
    }
    const struct {
        const char* key;
        std::atomic<bool>& flag;
    } kFlags[] = {{"jni_data_bool_winbufexchg_jniflag", g_appState.exchangesWindowBuffers},
                  {"jni_data_bool_heif_appflag", g_appState.heifEncoderByCallback},
                  {"jni_data_bool_heif_jniflag", g_appState.heifEncoderInApp}};
    // A flag whose key is missing stays as it is. One that is there but is no number reads as 0
    // and so becomes false.
    for (const auto& [key, flag] : kFlags)
        if (reply.contains(key)) flag = parseNumber(firstValue(reply, key), 0) != 0;
    VYN_LOGI(LOGIC, "g_HeifEncoderWrapperLibHandle: %d, g_WinBufExchgLibHandle %d, g_HeifWinBufReflectJavaFlag: %d",
             g_appState.heifEncoderInApp.load(), g_appState.exchangesWindowBuffers.load(),
             g_appState.heifEncoderByCallback.load());
}

// ---- initialise

// The objects behind the request's references, until the end of the call. Metadata are copies: the library may read them
// after the command has returned.
class InitObjects {
public:
    // Sorts the request's entries by the type word in their keys. Entries without values are
    // skipped, because add reads the first one unchecked. The environment is kept by reference, so
    // the request must outlive this object.
    explicit InitObjects(const TransactMap& in) : mEnv(envOf(in)) {
        for (const auto& [key, values] : in)
            if (!values.empty()) add(key, values);
    }
    // Undoes what add acquired, list by list: global references of images, copies of metadata, and
    // windows. The lists hold pointers and references as decimal text, so they are parsed back
    // first; a change to the format in put must be made here too.
    ~InitObjects() {
        for (const auto& image : objects.imgObjVector) deleteGlobalRef(mEnv, parseNumber<int64_t>(image.value, 0));
        for (const auto* list : {&objects.logicalMetaObjVector, &objects.physicalMetaObjVector, &objects.staticmeta})
            for (const auto& entry : *list) VYN_FREE(reinterpret_cast<void*>(parseNumber<int64_t>(entry.value, 0)));
        // The window is tested because ANativeWindow_release must not get null, which is what an
        // entry of 0 parses to.
        for (const auto& surface : objects.surfaceObjVector)
            if (auto* window = reinterpret_cast<ANativeWindow*>(parseNumber<int64_t>(surface.value, 0)))
                ANativeWindow_release(window);
    }
    // A copy would release the same references, metadata and windows a second time.
    InitObjects(const InitObjects&) = delete;
    InitObjects& operator=(const InitObjects&) = delete;

    object_info_t objects;

private:
    // The first matching word decides, and a key with none of the four is ignored.
    void add(const std::string& key, const AppReferences& refs) {
        const auto has = [&key](std::string_view word) { return key.find(word) != std::string::npos; };
        if (has("_IMAGE_OBJECT_"))
            put(objects.imgObjVector, "imageobj", newGlobalRef(mEnv, parseNumber<int64_t>(refs.front(), 0)));
        else if (has("_CAMERAMETADATA_OBJECT_"))
            addMetadata(has, refs);
        else if (has("_HARDWAREBUFFER_OBJECT_"))
            put(objects.hardwareBufferVector, "hardwarebufferobj", getHardwareBufferPtrFromOjectRef(mEnv, refs));
        else if (has("_SURFACE_OBJECT_"))
            put(objects.surfaceObjVector, "surfaceobj", getSufacePtrFromOjectRef(mEnv, refs));
    }
    template <class F>
    void addMetadata(const F& has, const AppReferences& refs) {
        // The key must also name the kind of metadata: one with both "_CAMERAMETADATA_OBJECT_" and
        // "phymetaobj" goes to the physical list. A key of no known kind is dropped before
        // anything is copied, so nothing is left to free.
        KV* const list = has("logicmetaobj")    ? &objects.logicalMetaObjVector
                         : has("phymetaobj")    ? &objects.physicalMetaObjVector
                         : has("staticmetaobj") ? &objects.staticmeta
                                                : nullptr;
        if (!list) return;
        const char* name = list == &objects.logicalMetaObjVector    ? "logicmetaobj"
                           : list == &objects.physicalMetaObjVector ? "phymetaobj"
                                                                    : "staticmetaobj";
        put(*list, name, reinterpret_cast<intptr_t>(copyMetadata(getMetadataPtrFromOjectRef(mEnv, refs))));
    }
    static void put(KV& list, const char* name, int64_t value) { list.push_back({name, std::to_string(value)}); }

    const AppEnvironment& mEnv;
};

}  // namespace

void app_cmd_create(TransactMap& in, TransactMap& out) {
    if (in.empty()) return;
    // A missing or unreadable user becomes 0.
    const int userId = parseNumber(firstValue(in, g_KeyCreate_userId), 0);
    if (!textsOf(in, g_KeyCreate_isVistrel).empty())
        g_IsVistrel = parseNumber(firstValue(in, g_KeyCreate_isVistrel), 0) != 0;
    // A manager that is still there goes on as it was made; that of version 6 outlives even its end.
    if (!g_manager) g_VynVersion = parseNumber(firstValue(in, g_KeyCreate_vynVersion), g_VynVersion);
    // 7 becomes 3, while 6 stays. For a manager that is still there this changes nothing, since
    // its number has passed here before. The parameters below must be built afterwards, as both
    // create calls get the version from them.
    if (g_VynVersion > kLastVersion) g_VynVersion = kVersionWithoutFrames;  // what such a number creates
    const KV params{{"key_vyn_version", "VYNVersion" + std::to_string(g_VynVersion)}, {"vyn_caller", "vistrel"}};
    camVynCreate(nullptr, custom_data_callback, nullptr, userId, params);
    camVynPreviewCreate(custom_notify_callback, custom_data_callback, nullptr, params, g_IsVistrel);
    readAppFlags();
    answer(out, g_KeyCreate_result, 0);
}

void app_cmd_destory(TransactMap& in, TransactMap&) {
    // The library ends first, while the window and the list of frames are still there.
    // g_VynVersion isn't reset, and forgetImages relies on that to tell whether the frames have to
    // be given back here.
    camVynDestroyWrapper(nullptr);
    keepVideoWindow(nullptr);
    forgetImages(in);
}

void app_cmd_algoInit(TransactMap& in, TransactMap& out) {
    KV params, vendorTags, unused;
    parseStrParams(textsOf(in, g_KeyAlgoInit_params), params);
    parseStrParams(textsOf(in, g_KeyAlgoInit_vendorTagsIds), vendorTags);
    // Lives until the command returns, so references and windows hold throughout camVynWrapperInit
    // and are released after the answer is written.
    const InitObjects objects(in);
    printObjectInfo(objects.objects);
    // Cleared before the library is called, so that a true from an earlier initialisation doesn't
    // stand during this one.
    g_appState.algoInterfaceInited = false;
    ANativeWindow* window = nullptr;
    const int result = camVynWrapperInit(params, vendorTags, objects.objects, &window, unused);
    VYN_LOGI(LOGIC, "g_VideoNativeWindow: %p", static_cast<void*>(window));
    // Tested because a null would make keepVideoWindow drop the window it has; an initialisation
    // that brings none leaves the former one in place.
    if (window) keepVideoWindow(window);
    answer(out, g_KeyAlgoInit_result, result);
}

void app_cmd_unint(TransactMap& in, TransactMap& out) {
    KV params;
    addProcessTypeToProcessParams(params, PROCESS_UNINIT);
    parseStrParams(textsOf(in, g_KeyUnint_params), params);
    answer(out, g_KeyUnint_result, camVynWrapperDeinit(nullptr, params));
}

// ---- captures

void app_cmd_startCapture(TransactMap& in, TransactMap& out) {
    if (in.empty()) VYN_LOGE(LOGIC, "dataFromApp is empty");
    // An empty request has had its line in the log already, and paramsOf would add another. The
    // capture then starts with the process type alone.
    KV params = in.empty() ? KV() : paramsOf(in, g_KeyStartCap_params);
    addProcessTypeToProcessParams(params, PROCESS_START_CAPTURE);
    // Before the library starts the capture, because that ends the one before and gives its frames
    // back. The list must have let go of them by then, or a later command would use frames that
    // are gone.
    startsCapture(params);
    answer(out, g_KeyStartCap_result, camVynStartCapture(params));
}

void app_cmd_beforeCapture(TransactMap& in, TransactMap& out) {
    if (in.empty()) {
        VYN_LOGE(LOGIC, "dataFromApp is empty");
        return;
    }
    KV params = paramsOf(in, g_KeyBeforeCap_params);
    addProcessTypeToProcessParams(params, PROCESS_BEFORE_CAPTURE);
    answer(out, g_KeyBeforeCap_result, camVynBeforeCapture(params));
}

void app_cmd_stop(TransactMap& in, TransactMap& out) {
    // Ends the preview; an empty request gets no answer.
    if (!in.empty()) answer(out, g_KeyStop_result, camVynPreviewStop());
}

void app_cmd_clear(TransactMap& in, TransactMap&) { clearImages(in); }

// Its own return value says no more than the answers.
void app_cmd_executeDeferJob(TransactMap& in, TransactMap& out) {
    // An empty command ends here without an answer. Text that is no number goes on as
    // kUnknownCommand, so the library decides what comes of it.
    const std::string& command = firstValue(in, g_KeyExecuteDeferJob_cmd_int);
    if (command.empty()) {
        VYN_LOGE(LOGIC, "Cannot get defer job cmd!!!");
        return;
    }
    constexpr int kUnknownCommand = 4;
    const KV params = paramsOf(in, g_KeyExecuteDeferJob_param_arr);
    KV result;
    camVynExcuteDeferJob(parseNumber(command, kUnknownCommand), params, result);
    // The key is created in the answer even if the job has left no pairs.
    convertKVToVector(result, out[g_KeyExecuteDeferJob_result_arr]);
}

// ---- information

void app_cmd_getRuntimeInfo(TransactMap&, TransactMap& out) {
    runtime_info_t info{};
    // On failure no key is written at all, so the application recognises it by the missing result,
    // not by a value.
    if (const int result = camVynGetRuntimeInfo(nullptr, info); result != 0) {
        VYN_LOGW(LOGIC, "%d", result);
        return;
    }
    answer(out, g_KeyGetRuntimeInfo_MemSize, info.mInputMemSize);
    answer(out, g_KeyGetRuntimeInfo_MemMax, info.mSingleAlgoMaxRunMem);
    answer(out, g_KeyGetRuntimeInfo_TotalTime, info.mTotalTimeEstimate);
    answer(out, g_KeyGetRuntimeInfo_CntPending, info.mProcessCntPending);
    answer(out, g_KeyGetRuntimeInfo_result, 0);
    VYN_LOGI(BLOCK, "inputMem: %d, singleAlgoMaxRunMem: %d, totalTimeEstimate: %d, processCntPending: %d",
             info.mInputMemSize, info.mSingleAlgoMaxRunMem, info.mTotalTimeEstimate, info.mProcessCntPending);
}

void app_cmd_getVYNVersion(TransactMap&, TransactMap& out) {
    const std::string version = camVynGetVynVersion();
    VYN_LOGI(LOGIC, "2022/11/15, version: %s", version.c_str());
    out[g_KeyGetVynVersion_result] = {version};
}

void app_cmd_getDumpAlgoList(TransactMap& in, TransactMap& out) {
    VYN_LOGI(LOGIC, "E");
    std::vector<std::string> names;
    const int kind = parseNumber(firstValue(in, g_KeyGetDumpAlgoList_params), -1);
    // Without a parameter the library isn't asked, and the answer is an empty list. Text that is
    // no number is asked for as -1.
    if (!textsOf(in, g_KeyGetDumpAlgoList_params).empty()) camVynGetDumpAlgoList(names, kind);
    VYN_LOGI(LOGIC, "getDumpAlgoList, captureOrPreview: %d, size: %zu", kind, names.size());
    out[g_KeyGetDumpAlgoList_result] = std::move(names);
}

void app_cmd_setDumpFlag(TransactMap& in, TransactMap& out) {
    // Without an array nothing is set and no result is written.
    if (referenceOf(in, g_KeySetDumpFlag_params_arr) == 0) return;
    const int kind = parseNumber(firstValue(in, g_KeySetDumpFlag_params_int), -1);
    // Opened as Ints, which is what makes the cast of its data to int32_t below valid. It must
    // stay open until the flags have been copied into the list.
    const AppArray array(envOf(in), firstValue(in, g_KeySetDumpFlag_params_arr), AppArray::Ints);
    const auto* flags = static_cast<const int32_t*>(array.data());
    const std::vector<int32_t> list(flags, flags + array.size());
    for (const int32_t flag : list) VYN_LOGI(LOGIC, "setDumpFlag, procFlag: %d, capt: %d", flag, kind);
    VYNDump::setDumpFlag(list, kind);
    answer(out, g_KeySetDumpFlag_result, 0);
    VYN_LOGI(LOGIC, "setDumpFlag, size: %zu, captureOrPreview: %d", list.size(), kind);
}

}  // namespace android
