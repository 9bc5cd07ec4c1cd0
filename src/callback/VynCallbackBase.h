#pragma once

#include "base/RequestActions.h"

#include <pictral/AppTransactions.h>
#include <pictral/VYNRecords.h>

#include <string>
#include <vector>

namespace android {

// What a result means for the application.
enum CallbackAction : int32_t {
    ACTION_NONE = -1,
    ACTION_SET_METADATA_REF = 2,
    ACTION_CAPTURE = 3,
    ACTION_PREVIEW = 4,
    ACTION_CLOSE_IMAGES = 5,
    ACTION_RELEASE_IMAGES = 6,
    ACTION_HEIF_CODEC = 7,
    ACTION_DROP_FRAME = 9,
    ACTION_DEBUG_GC = 10,
    ACTION_SET_UX_THREAD = 11,
    ACTION_REPORT_TRACKING = 12,
    ACTION_NOTIFY_ERROR = 13,
    ACTION_NOTIFY_PROC_START = 14,
    ACTION_GET_QUICK_WATERMARK = 15,
    ACTION_NOTIFY_STOP_RESULT = 16,
    ACTION_GET_VENDOR_TAG_IDS = 17,
    ACTION_MANAGE_WAKELOCK = 18,
    ACTION_GET_JOB_DECISION = 19
};

using CallbackResults = std::vector<callback_data_t>;

// Turns one message of the library into transactions with the application. An object lives for one message, on the
// thread that delivers it, which must be attached to the application's virtual machine.
class VynCallbackBase {
public:
    virtual ~VynCallbackBase() = default;

    // The results are not empty.
    static void doCallback(int action, const std::string& env, DataCallbackContext* ctx,
                           const CallbackResults& results);

protected:
    virtual void preProcess(DataCallbackContext*, const CallbackResults&) {}          // fills mRequest
    virtual void callbackToVistrel(DataCallbackContext*, const CallbackResults&) {}   // sends it
    virtual void postProcess(DataCallbackContext*, const CallbackResults&) {}  // gives back; mRequest is empty again

    void send(AppTransaction code) { sendTransaction(code, mRequest, mReply); }
    void set(const char* key, std::string value) { mRequest[key] = {std::move(value)}; }
    template <class T>
    void setNumber(const char* key, T value) {
        set(key, std::to_string(value));
    }
    const AppEnvironment& env() { return mRequest["jni_callback_env"]; }

    enum ResultKind { RESULT_CAPTURE = 0, RESULT_PREVIEW = 1, RESULT_DROPPED = 2 };
    void setResultField(const callback_data_t& result, ResultKind kind);
    void fillExifData(const callback_data_t& result);
    void setHandOffEntries(const callback_data_t& result, uint32_t dataSize);  // of a picture in a buffer of its own

    // A byte array of the application with this content; no entry when the application makes none.
    std::vector<std::string> makeArray(const void* data, int size);

    void closeObject(int64_t imageBufferObject);

    TransactMap mRequest, mReply;
};

// The format as the application's HEIF encoders know it.
int heifEncodeFormat(uint32_t format);

}  // namespace android
using android::CallbackAction;
using android::CallbackResults;
using android::VynCallbackBase;
using enum android::CallbackAction;
