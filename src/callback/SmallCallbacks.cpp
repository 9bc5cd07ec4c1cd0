// Notices and questions to the application that carry no picture.

#include "callback/SmallCallbacks.h"

#include "base/VYNText.h"
#include "callback/QuickWatermark.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDataUtils.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <cstddef>
#include <optional>
#include <utility>

namespace android {
namespace {

// The sender puts the address of an object into the parameters as a decimal number. Nothing checks
// the type, so sender and reader must agree on T, and the object has to live until the callback
// has read it. A missing key gives null.
template <class T>
T* namedBy(const KV& params, const char* key) {
    return reinterpret_cast<T*>(VYNParamsHolder::get<int64_t>(params, key, 0));
}

// The last entry counts; null without one.
const std::string* lastValue(const KV& params, const char* key) {
    // Searched from the back: of a=1, b=2, a=3 the key a gives 3. The pointer is into params and
    // ends with them.
    for (auto param = params.rbegin(); param != params.rend(); ++param)
        if (param->key == key) return &param->value;
    return nullptr;
}

// ---- notices and questions about something else than an image

class Notice : public VynCallbackBase {
protected:
    // Only the pointer to the line is kept, so it has to outlive the callback; the callers here
    // pass literals.
    Notice(AppTransaction code, const char* line) : mCode(code), mLine(line) {}

    // Sends whatever a subclass has put into the request in preProcess. Nothing stops the sending
    // when preProcess found no data.
    void callbackToVistrel(DataCallbackContext*, const CallbackResults&) override {
        VYN_LOGI(LOGIC, "%s", mLine);
        send(mCode);
    }
    // Each is sent only when the result has it.
    void passOn(const KV& params, const char* key, const char* as) {
        // A value that is present but empty is still sent; only a missing key leaves the field
        // out.
        if (const std::string* value = lastValue(params, key)) set(as, *value);
    }

private:
    const AppTransaction mCode;
    const char* const mLine;
};

// Sends the texts that the result names by address.
class TextNotice : public Notice {
protected:
    TextNotice(AppTransaction code, const char* line, const char* key = "cb_result_ptr",
               const char* complaint = "cannot get KEY_DEFER_JOB_CB_RESULT_PTR!")
        : Notice(code, line), mKey(key), mComplaint(complaint) {}

    // Reads the last result and copies its texts into the request. When the address is missing
    // this is only logged, and the notice still goes out without texts.
    void preProcess(DataCallbackContext*, const CallbackResults& results) override {
        if (const auto* texts = namedBy<const std::vector<std::string>>(results.back().params, mKey))
            mRequest[g_KeyCb_result] = *texts;
        else
            VYN_LOGE(LOGIC, "%s", mComplaint);
    }

private:
    const char* const mKey;
    const char* const mComplaint;
};

// Gives the application's answer to the function that the sender has named, with names of the sender's own.
class Question : public TextNotice {
protected:
    // One row translates one name: ofApp is looked up in the reply, ofSender is the name under
    // which the sender gets the same texts.
    struct AnswerKey {
        const char *ofApp, *ofSender;
    };
    Question(AppTransaction code, const char* line, std::vector<AnswerKey> keys)
        : TextNotice(code, line), mKeys(std::move(keys)) {}

    // Sending comes first because it is what fills mReply. An empty reply ends the matter here,
    // and the sender's function is not called.
    void callbackToVistrel(DataCallbackContext* ctx, const CallbackResults& results) override {
        TextNotice::callbackToVistrel(ctx, results);
        if (mReply.empty()) return;
        // The function comes from the first result, while the texts of the request come from the
        // last. With a single result both are the same one.
        const auto* answer = namedBy<const OutputParamsFunc>(results.front().params, "output_params_cb_ptr");
        // Two cases: no address was given, or the function object at that address is itself empty
        // and calling it would fail.
        if (!answer || !*answer) {
            VYN_LOGE(LOGIC, "No callback ptr found in cbData!");
            return;
        }
        TransactMap params;
        // Keys that the application left out are skipped, so the function may get fewer entries
        // than it has names for, or an empty map.
        for (const AnswerKey& key : mKeys)
            if (const auto found = mReply.find(key.ofApp); found != mReply.end()) params[key.ofSender] = found->second;
        (*answer)(params);
    }

private:
    const std::vector<AnswerKey> mKeys;
};

struct ReportTracking : TextNotice {
    ReportTracking()
        : TextNotice(TRANSACTION_TO_VISTREL_REPORT_MSG_TO_QRB, "do TRANSACTION_TO_VISTREL_REPORT_MSG_TO_QRB") {}
};
struct NotifyError : TextNotice {
    NotifyError() : TextNotice(TRANSACTION_TO_VISTREL_NOTIFY_ERR, "do TRANSACTION_TO_VISTREL_NOTIFY_ERR") {}
};
struct NotifyStopResult : TextNotice {
    NotifyStopResult()
        : TextNotice(TRANSACTION_TO_VISTREL_NOTIFY_STOP_RESULT, "do TRANSACTION_TO_VISTREL_NOTIFY_STOP_RESULT") {}
};
// If the reply holds only g_KeyDngFd, the sender gets a map with dng_fd alone and has to cope
// without heif_fd.
struct NotifyProcStart : Question {
    NotifyProcStart()
        : Question(TRANSACTION_TO_VISTREL_NOTIFY_PROC_START, "do TRANSACTION_TO_VISTREL_NOTIFY_PROC_START",
                   {{g_KeyDngFd, "dng_fd"}, {g_KeyHeifFd, "heif_fd"}}) {}
};
struct GetVendorTagIds : Question {
    GetVendorTagIds()
        : Question(TRANSACTION_TO_VISTREL_GET_VENDOR_TAG_IDS, "do TRANSACTION_TO_VISTREL_GET_VENDOR_TAG_IDS",
                   {{g_KeyVendorTagsIds, "vendorTagIds"}}) {}
};
struct GetJobDecision : Question {
    GetJobDecision()
        : Question(TRANSACTION_TO_VISTREL_GET_DECISION, "TRANSACTION_TO_VISTREL_GET_DECISION ",
                   {{g_KeyJobDecision, "job_proc_access"}}) {}
};

// Asks like a Question, but the reply holds references to pictures, so it is turned into a
// watermark description instead of being passed on under other names.
class GetQuickWaterMark : public TextNotice {
public:
    GetQuickWaterMark()
        : TextNotice(TRANSACTION_TO_VISTREL_GET_QUICK_WATERMARK, "do TRANSACTION_TO_VISTREL_GET_QUICK_WATERMARK",
                     "quick_size_ptr", "cannot get KEY_QUICK_SIZE_RESULT_PTR!") {}

    void callbackToVistrel(DataCallbackContext* ctx, const CallbackResults& results) override {
        TextNotice::callbackToVistrel(ctx, results);
        if (mReply.empty()) {
            VYN_LOGE(LOGIC, "mReply is empty!");
            return;
        }
        // Tested before the reply is evaluated, because that copies pixels and blocks, which
        // nobody would take over without a function.
        const auto* answer = namedBy<const QuickWatermarkFunc>(results.front().params, "get_quick_watermark_ptr");
        if (!answer || !*answer) {
            VYN_LOGE(LOGIC, "No callback ptr found in cbData!");
            return;
        }
        // getSloganInfoFromApp looks up this key to reach the application's arrays and bitmaps, so
        // it has to be in the reply before the call.
        mReply["jni_callback_env"] = env();
        slogan_info_v watermark;
        getSloganInfoFromApp(mReply, watermark);
        (*answer)(watermark);
    }
};

struct DebugGC : Notice {
    DebugGC() : Notice(TRANSACTION_TO_VISTREL_DEBUG_TRIGGER_GC, "do TRANSACTION_TO_VISTREL_DEBUG_TRIGGER_GC") {}

    void preProcess(DataCallbackContext*, const CallbackResults& results) override {
        std::string count = VYNParamsHolder::get(results.front().params, "key_trigger_gc_times");
        // A missing count is sent as 0, so the application finds the field in each request.
        if (count.empty()) count = "0";
        VYN_LOGI(LOGIC, "cbNumber: %s", count.c_str());
        set(g_KeyGCNumbers, count);
    }
};

struct SetUxThread : Notice {
    SetUxThread()
        : Notice(TRANSACTION_TO_VISTREL_SET_UX_THREAD, "actionSetUxThread do TRANSACTION_TO_VISTREL_SET_UX_THREAD") {}

    // Each field is passed on by itself: with uxThreadId alone the application gets no uxValue.
    // The first result counts here.
    void preProcess(DataCallbackContext*, const CallbackResults& results) override {
        passOn(results.front().params, "uxValue", g_KeyCbUx_value);
        passOn(results.front().params, "uxThreadId", g_KeyCbUx_threadId);
    }
};

struct ManageWakelock : Notice {
    ManageWakelock()
        : Notice(TRANSACTION_TO_VISTREL_MANAGE_WAKELOCK, "do TRANSACTION_TO_VISTREL_MANAGE_WAKELOCK") {}

    // Takes both fields from the last result, unlike the thread notice above, which reads the
    // first.
    void preProcess(DataCallbackContext*, const CallbackResults& results) override {
        passOn(results.back().params, "wakelock_action", g_KeyCbWakeLock_action);
        passOn(results.back().params, "wakelock_name", g_KeyCbWakeLock_name);
    }
};

// ---- images and metadata of the application

// Tells whether the application should count the library among the users of the frame's metadata.
void setMetadataUse(TransactMap& request, const callback_data_t& result) {
    request[g_KeyCb_image] = {std::to_string(result.image.metaObj)};
    request[g_KeyCb_pipelienName] = {result.pipelineName};
    request[g_KeyCb_isInc] = {"1"};
}

// Takes a reference on the metadata buffer for the library and then tells the application. Without
// a metadata buffer both steps are left out, but postProcess may still keep the metadata object.
struct MetaRefInc : VynCallbackBase {
    void preProcess(DataCallbackContext*, const CallbackResults& results) override {
        const callback_data_t& result = results.front();
        if (!result.image.metaBuffer) return;
        VYN_BUFFER_ACQUIRE(result.image.metaBuffer);
        setMetadataUse(mRequest, result);
    }
    void callbackToVistrel(DataCallbackContext*, const CallbackResults& results) override {
        // The same condition as in preProcess, so that no request goes out that was not filled.
        if (results.front().image.metaBuffer) send(TRANSACTION_TO_VISTREL_SET_METADATA_REF);
    }
    void postProcess(DataCallbackContext* ctx, const CallbackResults& results) override {
        const image_info_t& image = results.front().image;
        // The number in metaObj does not keep the object alive after the call; the new global
        // reference does. It is handed over in the context, whose owner has to delete it.
        if (ctx && image.metaObj && image.logicMetadata) ctx->globalRef = newGlobalRef(env(), image.metaObj);
    }
};

// Ends the life of a frame that gives no picture. The application hears of the drop only for
// preview results, but the input images are given back for each kind of result, also without a
// context.
class DropFrame : public VynCallbackBase {
    static constexpr int kPreviewResult = 2;

    // Asked in both preProcess and callbackToVistrel, so that a request is filled exactly when it
    // is sent.
    static bool isTold(const DataCallbackContext* ctx) { return ctx && ctx->kind == kPreviewResult; }

    void preProcess(DataCallbackContext* ctx, const CallbackResults& results) override {
        if (!isTold(ctx)) return;
        const callback_data_t& result = results.front();
        setResultField(result, RESULT_DROPPED);
        // The inputs are optional: the list may be null or empty, and the first image may lack a
        // metadata object. The drop is then reported without that field.
        if (result.pInputImages && !result.pInputImages->empty() && result.pInputImages->front().metaObj)
            setNumber(g_KeyCbPrev_metadata, result.pInputImages->front().metaObj);
    }
    void callbackToVistrel(DataCallbackContext* ctx, const CallbackResults&) override {
        if (isTold(ctx)) send(TRANSACTION_TO_VISTREL_CALLBACK_PREVIEW);
    }
    void postProcess(DataCallbackContext*, const CallbackResults& results) override {
        const callback_data_t& result = results.front();
        if (!result.pInputImages || result.pInputImages->empty()) return;
        // Images go back first, then the metadata of the first image. An empty list has already
        // returned above, so front() is valid below.
        for (const image_info_t& image : *result.pInputImages) giveBack(image);
        const image_info_t& first = result.pInputImages->front();
        if (first.metaBuffer) {
            AHardwareBuffer* buffer = first.metaBuffer;
            VYN_BUFFER_RELEASE(buffer);
            setMetadataUse(mRequest, result);
            send(TRANSACTION_TO_VISTREL_SET_METADATA_REF);
        }
        // Deleted last: preProcess may have put this reference into the request as a plain number,
        // which does not keep the object alive while something is sent.
        deleteGlobalRef(env(), first.metaObj);
    }
    // Three cases: with neither an image buffer object nor holdBuffer there is nothing to return;
    // with holdBuffer alone only the reference on the buffer is released; with the object it is
    // also closed and the global references are deleted.
    void giveBack(const image_info_t& image) {
        if (!image.imageBufferObj && !image.holdBuffer) return;
        AHardwareBuffer* buffer = image.imageBuffer;
        if (buffer) VYN_BUFFER_RELEASE(buffer);
        if (!image.imageBufferObj) return;
        // Closing needs a valid reference, so it has to come before the deletion.
        closeObject(image.imageBufferObj);
        deleteGlobalRef(env(), image.imageBufferObj);
        deleteGlobalRef(env(), image.imageObj);
    }
};

// Only closes the images. The global references stay, so the objects can still be named
// afterwards, whereas ReleaseAppImages deletes the one to each image buffer object as well.
struct CloseAppImages : VynCallbackBase {
    void callbackToVistrel(DataCallbackContext*, const CallbackResults& results) override {
        if (!results.front().pInputImages) return;
        for (const image_info_t& image : *results.front().pInputImages)
            if (image.imageBufferObj) closeObject(image.imageBufferObj);
    }
};

// Of a capture's several pictures the last one ends the use of the images.
struct ReleaseAppImages : VynCallbackBase {
    void callbackToVistrel(DataCallbackContext*, const CallbackResults& results) override {
        const callback_data_t& result = results.front();
        if (!result.pInputImages) return;
        const int index = VYNParamsHolder::get<int>(result.params, "resultinfo_output_picture_index");
        const int count = VYNParamsHolder::get<int>(result.params, "resultinfo_output_picture_count");
        // With a count of 3 the indexes 0 and 1 return here and index 2 goes on. A count of 0
        // means that no series was announced, and the images are released at once.
        if (count != 0 && index != count - 1) return;
        for (const image_info_t& image : *result.pInputImages) {
            if (!image.imageBufferObj) continue;
            closeObject(image.imageBufferObj);
            deleteGlobalRef(env(), image.imageBufferObj);
        }
    }
};

// ---- HEIF

// What the application's encoder reads, by address, until the end of the call.
struct heifProcPara {
    int32_t width = 0, height = 0;
    int32_t stride = 0, scanline = 0;  // samples, rows
    int32_t fmt = 0, rotation = 0;
    const void* buffer = nullptr;
    const void* exif = nullptr;
    int32_t exifLength = 0;
    const char* heifDebug = nullptr;
    int32_t debugLength = 0;
    int32_t fd = -1;
    std::vector<params_key_value_t> params;
};
// The reader on the other side finds the fields by their offsets, so the layout must not shift.
// Six 32-bit fields put buffer at 24; exifLength at 40 and four bytes of padding put heifDebug at
// 48; fd follows debugLength at 60, and the 24-byte vector from 64 makes 88. Reordering or
// inserting a field stops the build.
static_assert(offsetof(heifProcPara, buffer) == 24 && offsetof(heifProcPara, heifDebug) == 48 &&
              offsetof(heifProcPara, fd) == 60 && sizeof(heifProcPara) == 88);

// Hands a locked picture to the application's encoder. preProcess locks it and describes it in
// mPara, callbackToVistrel sends the address of mPara, and both members live as long as the
// callback, so the addresses hold during the call.
class HeifCodec : public VynCallbackBase {
    void preProcess(DataCallbackContext*, const CallbackResults& results) override {
        const callback_data_t& result = results.front();
        mLock.emplace(result.image.imageBuffer, kLockReadWrite);  // until the application has encoded the picture
        // Returns with the request unfilled; callbackToVistrel tests the same lock and sends
        // nothing.
        if (!*mLock) {
            VYN_LOGE(LOGIC, "the HEIF picture can't be read: %p", result.image.imageBuffer);
            return;
        }
        const VynBufferPlanes& planes = mLock->planes;
        const VYNHeifInfo& heif = result.heifInfo;
        mPara.width = planes.width;
        mPara.height = planes.height;
        // Row strides come in bytes, and a 10-bit sample takes two: 8192 bytes are 4096 samples.
        // With 8 bits bytes and samples are equal.
        mPara.stride = is10Bit(planes.format) ? planes.planes[0].rowStride / 2 : planes.planes[0].rowStride;
        mPara.scanline = planes.planes[0].scanline;
        mPara.fmt = heifEncodeFormat(planes.format);
        mPara.rotation = result.rotation;
        mPara.buffer = planes.planes[0].data;
        // Neither the EXIF block nor the debug data is copied, so the sender has to keep both
        // until the call has returned.
        mPara.exif = heif.exifBuffer;
        mPara.exifLength = heif.exifSize;
        mPara.heifDebug = reinterpret_cast<const char*>(heif.debugData);
        mPara.debugLength = heif.debugSize;
        mPara.fd = heif.fd;
        mPara.params = {{"heic_src_buf_type", VYNParamsHolder::get(result.params, "heic_src_buf_type")}};
        VYN_LOGI(LOGIC,
                 "[heifProcPara]: width: %d, height: %d, stride: %d, scanline: %d, fmt: %d, rotation: %d, buffer: %p, "
                 "exif: %p, exifLength: %d, heifDebug: %p, debugLength: %d, fd: %d",
                 mPara.width, mPara.height, mPara.stride, mPara.scanline, mPara.fmt, mPara.rotation, mPara.buffer,
                 mPara.exif, mPara.exifLength, static_cast<const void*>(mPara.heifDebug), mPara.debugLength, mPara.fd);
        // Sent as a number and read only after this method has returned, which is why mPara is a
        // member and not a local variable.
        setNumber(g_KeyBufManipulate_buffPlanesData, reinterpret_cast<intptr_t>(&mPara));
        set(g_KeyBufManipulate_type, "processHeifEvent");
    }
    void callbackToVistrel(DataCallbackContext*, const CallbackResults&) override {
        // Two tests: mLock is empty if preProcess has not run, and it holds a failed lock if the
        // picture could not be mapped.
        if (!mLock || !*mLock) return;
        VYN_LOGI(LOGIC, "do TRANSACTION_TO_VISTREL_BUF_MANIPULATE");
        send(TRANSACTION_TO_VISTREL_BUF_MANIPULATE);
    }

    std::optional<PlaneLock> mLock;
    heifProcPara mPara;
};

template <class T>
VynCallbackBase* makeTraced() {
    // The caller owns the object. Its size and place are recorded for memory tracing; file and
    // line are the same for each T, so only the size can tell the types apart there.
    VynCallbackBase* const callback = new T;
    VYNMemTrace::nativeMemAdd(VYNMemTrace::mapInsert(callback, sizeof(T), __FILE_NAME__, __LINE__));
    return callback;
}

}  // namespace

// The 10-bit test comes first and gives 1 whatever the order of the chroma samples. Of the rest
// NV12 gives 3, and each other format, NV21 included, gives 4.
int heifEncodeFormat(uint32_t format) { return is10Bit(format) ? 1 : format == kNv12 ? 3 : 4; }

// Makes a new callback for each call, so the state that one collects in its request or lock is not
// shared with another.
VynCallbackBase* makeSmallCallback(int action) {
    switch (action) {
        case ACTION_SET_METADATA_REF: return makeTraced<MetaRefInc>();
        case ACTION_CLOSE_IMAGES: return makeTraced<CloseAppImages>();
        case ACTION_RELEASE_IMAGES: return makeTraced<ReleaseAppImages>();
        case ACTION_HEIF_CODEC: return makeTraced<HeifCodec>();
        case ACTION_DROP_FRAME: return makeTraced<DropFrame>();
        case ACTION_DEBUG_GC: return makeTraced<DebugGC>();
        case ACTION_SET_UX_THREAD: return makeTraced<SetUxThread>();
        case ACTION_REPORT_TRACKING: return makeTraced<ReportTracking>();
        case ACTION_NOTIFY_ERROR: return makeTraced<NotifyError>();
        case ACTION_NOTIFY_PROC_START: return makeTraced<NotifyProcStart>();
        case ACTION_GET_QUICK_WATERMARK: return makeTraced<GetQuickWaterMark>();
        case ACTION_NOTIFY_STOP_RESULT: return makeTraced<NotifyStopResult>();
        case ACTION_GET_VENDOR_TAG_IDS: return makeTraced<GetVendorTagIds>();
        case ACTION_MANAGE_WAKELOCK: return makeTraced<ManageWakelock>();
        case ACTION_GET_JOB_DECISION: return makeTraced<GetJobDecision>();
        // Null tells the caller that the action is not one of these; it has to be tested before
        // use.
        default: return nullptr;
    }
}

}  // namespace android
