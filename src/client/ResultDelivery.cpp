/*
 * Hands results to the application through the Java environment of the calling thread.
 * custom_data_callback first settles the messages that need no environment, then has an Attachment
 * provide one, turns the message number into an action number and passes the environment as text
 * to VynCallbackBase::doCallback. The environment is kept per thread, so a delivery nested in
 * another one on the same thread shares it.
 */
#include "client/ResultDelivery.h"

#include "base/AppMessages.h"
#include "callback/AppState.h"
#include "callback/VynCallbackBase.h"
#include "client/AppObjects.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <iterator>
#include <utility>

namespace android {
namespace {

// The message number is the index, so the order of the table is the mapping: 0 gives
// ACTION_CAPTURE, 6 ACTION_CLOSE_IMAGES, 19 ACTION_GET_JOB_DECISION. Numbers outside the table,
// such as -1 or 20, give ACTION_NONE.
int cbMsgType2ActionType(int msgType) {
    constexpr int8_t kActions[] = {
        ACTION_CAPTURE,           ACTION_PREVIEW,
        ACTION_DROP_FRAME,        ACTION_SET_METADATA_REF,
        ACTION_NONE,              ACTION_NONE,
        ACTION_CLOSE_IMAGES,      ACTION_RELEASE_IMAGES,
        ACTION_NONE,              ACTION_DEBUG_GC,
        ACTION_SET_UX_THREAD,     ACTION_REPORT_TRACKING,
        ACTION_NOTIFY_ERROR,      ACTION_NOTIFY_PROC_START,
        ACTION_GET_QUICK_WATERMARK, ACTION_NOTIFY_STOP_RESULT,
        ACTION_GET_VENDOR_TAG_IDS, ACTION_MANAGE_WAKELOCK,
        ACTION_HEIF_CODEC,        ACTION_GET_JOB_DECISION,
    };
    return msgType >= 0 && msgType < static_cast<int>(std::size(kActions)) ? kActions[msgType] : int{ACTION_NONE};
}

int actionFor(int msgType, const callback_data_t& result) {
    if (msgType == CALLBACK_MSG_RELEASE_IMAGES && VYNParamsHolder::get<bool>(result.params, kEndedWithoutPicture, false))
        return ACTION_CAPTURE;  // which also gives back the images
    return cbMsgType2ActionType(msgType);
}

void dumpBufferAndAttachInfo(const JavaThreadAttachInfo* info, const callback_data_t& result, int msgType) {
    // Left early, so that the buffer is not queried for a message that nobody logs.
    if (!vynlog::enabled(VYN_LOG_DEBUG, vynlog::BLOCK)) return;
    VynBufferDesc desc;
    camVynBufferDesc(result.image.imageBuffer, &desc);
    VYN_LOGD(BLOCK,
             "msgType: %d, frameId: %lld, timeStamp: %lld, pipelineName: %s, attachInfo: %p, attachState: %d, "
             "buffSize: %d, codecSize: %d, format: %d, stride: %d",
             msgType, static_cast<long long>(result.image.frameId), static_cast<long long>(result.timeStamp),
             result.pipelineName.c_str(), static_cast<const void*>(info), info ? info->state : 0,
             static_cast<int>(desc.sizeNoPadding), result.codecSize, desc.format, desc.rowStride);
}

// Handlers of the application may call the library, and be called again by that: the thread then stays attached for the
// delivery around this one.
class Attachment {
public:
    // In a nested delivery sEnv is already set and mAttached stays empty, which tells the
    // destructor that this object has nothing to undo.
    explicit Attachment(JavaThreadAttachInfo* info) : mInfo(info) {
        if (sEnv != 0) return;
        attachJVMThread(info, mAttached);
        sEnv = mAttached.env;
    }
    ~Attachment() {
        if (mAttached.env == 0) return;
        // Cleared along with the detachment, or the next delivery on this thread would go on with
        // an environment that is no longer valid.
        sEnv = 0;
        dettachJVMThread(mInfo, mAttached.isJvmThread);
    }
    Attachment(const Attachment&) = delete;
    Attachment& operator=(const Attachment&) = delete;

    int64_t env() const { return sEnv; }

private:
    // 0 while no delivery is under way on this thread, or when attaching failed.
    static thread_local int64_t sEnv;

    JavaThreadAttachInfo* const mInfo;
    attach_jvm_t mAttached;
};
thread_local int64_t Attachment::sEnv = 0;

}  // namespace

void custom_data_callback(int msgType, const std::vector<callback_data_t>& results, void* context, const KV&) {
    // Comes before the check for the request action, as it only sets a flag and must not be lost
    // without one.
    if (msgType == CALLBACK_MSG_ALGO_INIT_DONE) {
        g_appState.algoInterfaceInited = true;
        VYN_LOGI(LOGIC, "algoInterface inited");
        return;
    }
    if (!hasRequestAction()) {
        VYN_LOGE(LOGIC, "custom_data_callback, gCallbackRequestAction is null!");
        return;
    }
    auto* const ctx = static_cast<DataCallbackContext*>(context);
    JavaThreadAttachInfo* const info = ctx ? ctx->attachInfo : nullptr;
    // Handled ahead of the Attachment, which would attach the thread once more just as it ends.
    // The caller's record is reset to its defaults here.
    if (msgType == CALLBACK_MSG_THREAD_END) {
        requestAction(JNI_ACTION_DETACH_THREAD, nullptr, nullptr);
        if (info) *info = {};
        VYN_LOGI(LOGIC, "detachThread");
        return;
    }
    if (results.empty()) {
        VYN_LOGE(LOGIC, "invalidate params msgType: %d", msgType);
        return;
    }
    // Has to outlive doCallback, since its destructor detaches the thread.
    const Attachment attachment(info);
    if (attachment.env() == 0) {
        VYN_LOGE(LOGIC, "custom_data_callback, env is NULL!");
        return;
    }
    dumpBufferAndAttachInfo(info, results.front(), msgType);
    VynCallbackBase::doCallback(actionFor(msgType, results.front()), std::to_string(attachment.env()), ctx, results);
}

}  // namespace android
