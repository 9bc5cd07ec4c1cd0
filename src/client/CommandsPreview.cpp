// Preview frames of the application. The library takes references on buffers, metadata and objects, and gives each back
// exactly once: with the frame's result, or here when the frame is refused.

#include "client/Commands.h"

#include "base/AppArray.h"
#include "manager/WorkRecords.h"
#include "base/VYNText.h"
#include "callback/AppState.h"
#include "client/AppObjects.h"
#include "client/PreviewWindows.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <map>
#include <utility>

namespace android {
namespace {

// The bound is inclusive: chooseWindow() sends a first image of role 99 to the preview window of
// the camera and one of role 100 to the video window.
constexpr int kFirstVideoRole = 100;

// One frame on its way from the application's map to the library. process() may run only after
// fill() has returned true. When fill() stops halfway, what it took so far already stands in the
// members, so the destructor can give it back without knowing how far it came.
class PreviewFrame {
public:
    // Both members are references, so the map must outlive this object and stay unchanged while it
    // lives.
    explicit PreviewFrame(const TransactMap& in) : mIn(in), mEnv(envOf(in)) {}
    // mIsTaken is still false when fill() failed or process() was never reached, so those paths
    // give the references back too. The slogan is freed in either case, because it is this
    // object's own copy and not a reference handed over with the frame.
    ~PreviewFrame() {
        if (!mIsTaken) giveBack();
        VYN_FREE(mSlogan);
    }
    // A copy would give back the same references and free the same slogan a second time.
    PreviewFrame(const PreviewFrame&) = delete;
    PreviewFrame& operator=(const PreviewFrame&) = delete;

    // The order matters. Objects are checked before a reference is taken, and the parameters are
    // parsed before the steps that read them through param(). mIsDetached must be known to
    // takeImages(), which also copies the metadata members into each image. chooseWindow() comes
    // last, since it needs the first image's role and mCamera.
    bool fill() {
        if (!areObjectsValid()) return false;
        parseStrParams(textsOf(mIn, g_KeyAddPrev_params), frame.params);
        takeWatermark();
        mIsDetached = param<bool>("isDetached", false);
        return takeMetadata() && takeImages() && chooseWindow();
    }
    int process() {
        KV unused;
        const int result = camVynPreviewProcess(nullptr, frame, unused);
        // Only 0 means that the library has taken the references over. With another result they
        // are still ours, and the destructor returns them.
        mIsTaken = result == 0;
        if (mIsTaken && mIsDetached) attachBufferToBufferQ();
        if (mIsTaken) logFrame();
        return result;
    }

    preview_param_t frame;

private:
    template <class T>
    T param(const char* key, T def) const {
        // Reads frame.params and not mIn, so it finds nothing until fill() has parsed them.
        return VYNParamsHolder::get<T>(frame.params, key, def);
    }

    // The images may be gone already: only their numbers count.
    void logFrame() const {
        const image_info_t& first = frame.images.front();
        const auto text = [&first] {
            return formatText(
                "frameId: %lld, timestamp: %lld, role: %d, imageBuffer: %p, logicMetadata: %p, physicMetadata: %p",
                static_cast<long long>(first.frameId), static_cast<long long>(first.timestamp), first.role,
                static_cast<void*>(first.imageBuffer), static_cast<void*>(first.logicMetadata),
                static_cast<void*>(first.physicMetadata));
        };
        // One frame in thirty goes to the LOGIC log, the others to BLOCK: frame 60 is logged under
        // LOGIC, frames 61 to 89 under BLOCK.
        if (first.frameId % 30 == 0)
            VYN_LOGI(LOGIC, "%s", text().c_str());
        else
            VYN_LOGI(BLOCK, "%s", text().c_str());
    }

    // The application may have closed an image meanwhile.
    bool areObjectsValid() const {
        // One transaction for each object, ending at the first that is refused. No reference has
        // been taken yet at this point, so a refusal here leaves nothing to undo. A frame without
        // images passes.
        for (const std::string& object : textsOf(mIn, g_KeyAddPrev_imageBufferArray)) {
            TransactMap request{{"jni_callback_env", mEnv}, {g_KeyAddPrev_checkoutObject, {object}}}, reply;
            sendTransaction(TRANSACTION_TO_VISTREL_CHECK_OBJECT, request, reply);
            // Only -1 refuses the image. The fallback is 0, so an answer without a readable number
            // counts as valid.
            if (parseNumber(firstValue(reply, g_KeyAddPrev_checkoutResult), 0) != -1) continue;
            VYN_LOGE(LOGIC, "[JNI_CMD] buffer invalid");
            return false;
        }
        return true;
    }

    // Its bytes stay here until the frame has copies of its own. Their size is not the application's to say.
    void takeWatermark() {
        // Stands before the early returns, so entries with this prefix vanish from a frame without
        // a watermark as well. The two inserted below are then the only ones that the library can
        // find.
        std::erase_if(frame.params, [](const auto& param) { return param.key.starts_with("slogan_buffer_"); });
        if (referenceOf(mIn, g_KeyAddPrev_watermarkBuf) == 0) return;
        const AppArray array(mEnv, firstValue(mIn, g_KeyAddPrev_watermarkBuf), AppArray::Bytes);
        mSlogan = array.copy(__FILE_NAME__, __LINE__);
        // A watermark that can't be copied doesn't refuse the frame, which goes on without one.
        if (!mSlogan) return;
        frame.watermark.sloganAddr = mSlogan;
        frame.watermark.sloganWidth = param("watermark_width", 0);
        frame.watermark.sloganHeight = param("watermark_height", 0);
        frame.watermark.refWidth = param("watermark_refwidth", 0);
        // The size is measured on the array itself: 4096 bytes give "slogan_buffer_size" the value
        // "4096", whatever the application wrote in its parameters.
        frame.params.insert(frame.params.begin(), {{"slogan_buffer_is_copied", "true"},
                                                   {"slogan_buffer_size", std::to_string(array.size())}});
        VYN_LOGD(LOGIC, "processImages, sloganParam: %s", frame.watermark.toStr().c_str());
    }

    // The values are copied into a vector because the AppArray ends with this method. Without an
    // array the result is empty, and takeImages() falls back to its defaults.
    std::vector<int32_t> numbersOf(const char* key) const {
        if (referenceOf(mIn, key) == 0) return {};
        const AppArray array(mEnv, firstValue(mIn, key), AppArray::Ints);
        const auto* values = static_cast<const int32_t*>(array.data());
        return {values, values + array.size()};
    }

    // Blocks in holders of the application, by camera id.
    void readHolders() {
        // The texts alternate between a camera id and the object that holds its block, so four
        // texts make two entries. With an odd count none is read, takeHolder() then finds no
        // logical block, and the frame is refused.
        const auto& pairs = textsOf(mIn, g_KeyAddPrev_metaMap);
        if (pairs.size() % 2 != 0) {
            VYN_LOGE(LOGIC, "input size ERROR");
            return;
        }
        // A holder of 0 makes no entry, so takeHolder() treats that camera like one that was not
        // named. If an id occurs twice, the later pair wins.
        for (size_t i = 0; i < pairs.size(); i += 2)
            if (const int64_t holder = getMetadataPtrFromOjectRef(mEnv, {pairs[i + 1]})) mHolders[pairs[i]] = holder;
    }
    camera_metadata* takeHolder(const std::string& cameraId) {
        const auto found = mHolders.find(cameraId);
        if (found == mHolders.end()) return nullptr;
        camera_metadata* const block = metadataInHolder(found->second);
        // The entry goes with the block, so each holder is handed out at most once. A second image
        // of the same physical camera gets null.
        mHolders.erase(found);
        return block;
    }

    // Metadata comes in one of two forms: a buffer with the image that owns it, or a result object
    // with blocks by camera id. takeImages() puts whichever was found into each image. False
    // refuses the whole frame.
    bool takeMetadata() {
        // A frame without metadata names no camera here, so the one attached last decides the
        // preview window.
        mCamera = lastAttachedCamera();
        if (!param<bool>("needMetadata", false)) return true;
        const std::string camera = VYNParamsHolder::get(frame.params, "logic_camera_id");
        if (camera.empty()) {
            VYN_LOGE(LOGIC, "[JNI_CMD] logic camera id is empty.");
            return false;
        }
        mCamera = parseNumber(camera, 0);
        // This key only selects the form. The object kept is the one under metaImage and the
        // buffer the one under metaBuf. mLogicMetadata stays null in this form, so takeImages()
        // looks for no physical blocks either.
        if (referenceOf(mIn, g_KeyAddPrev_metaBufObj) != 0) {
            mMetaObject = newGlobalRef(mEnv, referenceOf(mIn, g_KeyAddPrev_metaImage));
            VYN_LOGD(LOGIC, "metaImage, metaObjRef: %ld", mMetaObject);
            if (referenceOf(mIn, g_KeyAddPrev_metaBuf) != 0)
                mMetaBuffer = reinterpret_cast<AHardwareBuffer*>(
                    getHardwareBufferPtrFromOjectRef(mEnv, textsOf(mIn, g_KeyAddPrev_metaBuf)));
            // One reference for the whole frame, although each image carries the pointer.
            // giveBack() therefore releases it once, outside its loop.
            if (mMetaBuffer) VYN_BUFFER_ACQUIRE(mMetaBuffer);
            return true;
        }
        // Taken before the blocks are looked up. If the logical one is missing, the destructor
        // deletes this reference.
        mMetaObject = newGlobalRef(mEnv, referenceOf(mIn, g_KeyAddPrev_metaObj));
        VYN_LOGD(LOGIC, "CaptureResult, metaObjRef: %ld", mMetaObject);
        readHolders();
        mLogicMetadata = takeHolder(camera);
        if (!mLogicMetadata) VYN_LOGE(LOGIC, "can't find logicalMeta address.");
        return mLogicMetadata != nullptr;
    }

    bool takeImages() {
        const std::vector<int32_t> roles = numbersOf(g_KeyAddPrev_roleVector);
        const std::vector<int32_t> cameras = numbersOf(g_KeyAddPrev_phyCameraIdVector);
        const size_t count = textsOf(mIn, g_KeyAddPrev_imageBufferArray).size();
        // Lists shorter than the images are filled up. With roles {0, 100}, cameras {2} and three
        // images, the second gets role 100 and camera 100, the third role 0 and camera 0.
        for (size_t i = 0; i < count; ++i) {
            // The application flattens its objects into keys by index, so image 1 has its buffer
            // under "addpreviewframebuff_imageBufferArray_1_HARDWAREBUFFER_OBJECT_".
            const std::string prefix = "addpreviewframebuff_imageBufferArray_" + std::to_string(i);
            const std::string bufferKey = prefix + "_HARDWAREBUFFER_OBJECT_";
            image_info_t image;
            image.frameId = param<int64_t>("frameNumber", 0);
            image.timestamp = param<int64_t>("time_stamp", 0);
            image.role = i < roles.size() ? roles[i] : 0;
            image.physicCameraId = i < cameras.size() ? cameras[i] : image.role;
            image.metaObj = mMetaObject;
            image.metaBuffer = mMetaBuffer;
            image.logicMetadata = mLogicMetadata;
            if (mLogicMetadata) image.physicMetadata = takeHolder(std::to_string(image.physicCameraId));
            if (referenceOf(mIn, bufferKey.c_str()) != 0)
                image.imageBuffer = reinterpret_cast<AHardwareBuffer*>(
                    getHardwareBufferPtrFromOjectRef(mEnv, textsOf(mIn, bufferKey.c_str())));
            // A detached frame sets neither of the two objects, which makes holdBuffer true below.
            if (!mIsDetached) image.imageBufferObj = globalRefOf(prefix + "_IMAGEBUFFER_OBJECT_");
            if (image.imageBufferObj) image.imageObj = globalRefOf(prefix + "_IMAGE_OBJECT_");
            image.holdBuffer = !image.imageBufferObj;  // without an object the buffer alone is given back
            // giveBack() releases a buffer for each image in frame.images, so this acquire and the
            // push_back belong together. An early return between them would lose the references of
            // this image.
            if (image.imageBuffer) VYN_BUFFER_ACQUIRE(image.imageBuffer);
            frame.images.push_back(image);
        }
        return true;
    }
    int64_t globalRefOf(const std::string& key) const {
        const int64_t object = referenceOf(mIn, key.c_str());
        return object ? newGlobalRef(mEnv, object) : 0;
    }

    bool chooseWindow() {
        // The first image decides for the whole frame. A frame without images goes to the preview
        // window.
        const bool isVideo = !frame.images.empty() && frame.images.front().role >= kFirstVideoRole;
        mWindow = isVideo ? videoWindow() : previewWindow(mCamera);
        // The frame carries a bare pointer. mWindow holds the reference behind it until this
        // object ends, so a surface detached meanwhile doesn't take the window away during
        // process(). Without an attached window the pointer is null, and the frame is still handed
        // on.
        frame.window = mWindow.get();
        return true;
    }

    void giveBack() {
        for (image_info_t& image : frame.images) {
            if (image.imageBuffer) VYN_BUFFER_RELEASE(image.imageBuffer);
            if (image.imageBufferObj) {
                // The close request names the object by its global reference, so that reference
                // may be deleted only after the transaction.
                TransactMap request{{"jni_callback_env", mEnv},
                                    {g_KeyClose_object, {std::to_string(image.imageBufferObj)}}},
                    reply;
                sendTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT, request, reply);
            }
            deleteGlobalRef(mEnv, image.imageObj);
            deleteGlobalRef(mEnv, image.imageBufferObj);
        }
        if (mMetaBuffer) VYN_BUFFER_RELEASE(mMetaBuffer);
        deleteGlobalRef(mEnv, mMetaObject);
    }

    // The video pipeline's last picture goes back to the queue from which the application encodes.
    void attachBufferToBufferQ() {
        // A successful call leaves a reference on held.imageBuffer with us. It is released at the
        // end whichever way the buffer went, even if neither way was open.
        image_info_t held;
        KV unused;
        if (!camVynGetHoldImage(nullptr, "pipeline_video", held, unused) || !held.imageBuffer) return;
        const int64_t consumer = param<int64_t>("consumer_ptr", 0);
        TransactMap reply;
        if (g_appState.heifEncoderByCallback) {
            // The other three numbers are zero. Only the record's address travels, as decimal
            // text, and the record stands on this stack, so the receiver must have read it before
            // sendTransaction() returns.
            const int64_t record[5] = {consumer, reinterpret_cast<intptr_t>(held.imageBuffer)};
            TransactMap request{
                {"jni_callback_env", mEnv},
                {g_KeyBufManipulate_type, {"attachHWBufToBufQEvent"}},
                {g_KeyBufManipulate_buffPlanesData, {std::to_string(reinterpret_cast<intptr_t>(record))}}};
            sendTransaction(TRANSACTION_TO_VISTREL_BUF_MANIPULATE, request, reply);
        } else if (g_appState.exchangesWindowBuffers) {
            TransactMap request{
                {g_KeyAttachBufQ_consumerPtr, {std::to_string(consumer)}},
                {g_KeyAttachBufQ_imageBuffer, {std::to_string(reinterpret_cast<intptr_t>(held.imageBuffer))}}};
            requestAction(JNI_ACTION_ATTACH_BUFFER, &request, &reply);
        } else {
            VYN_LOGE(LOGIC, "gVYNOps.pfnVYNAttachHWBufToBufQ is NULL");
        }
        VYN_BUFFER_RELEASE(held.imageBuffer);
    }

    const TransactMap& mIn;
    const AppEnvironment& mEnv;
    bool mIsTaken = false, mIsDetached = false;
    int mCamera = 0;
    void* mSlogan = nullptr;
    std::map<std::string, int64_t> mHolders;
    camera_metadata* mLogicMetadata = nullptr;
    int64_t mMetaObject = 0;
    AHardwareBuffer* mMetaBuffer = nullptr;
    WindowRef mWindow;
};

}  // namespace

void app_cmd_addPreviewFrameBuff(TransactMap& in, TransactMap& out) {
    // Stays -1 for an empty map and for a frame that fill() refused. The application gets a result
    // in each case.
    int result = -1;
    if (in.empty()) {
        VYN_LOGE(LOGIC, "dataFromApp is empty");
    } else if (PreviewFrame frame(in); !frame.fill()) {
        VYN_LOGE(LOGIC, "fillPreviewParams fail so return, ret: %d", result);
    } else {
        // The frame declared in the condition above lives to the end of this branch. A dropped
        // frame has therefore given its references back before the result is written to out.
        result = frame.process();
        if (result != 0) VYN_LOGI(LOGIC, "[JNI_CMD] drop this frame, ret: %d", result);
    }
    out[g_KeyAddPrev_result] = {std::to_string(result)};
}

void app_cmd_previewDecision(TransactMap& in, TransactMap& out) {
    // Here and for missing metadata the command returns without touching out, so the application
    // must cope with an answer that has no result.
    if (!hasRequestAction()) {
        VYN_LOGE(LOGIC, "previewDecision, gCallbackRequestAction is null!");
        return;
    }
    const int64_t holder = referenceOf(in, g_KeyPrevDecision_cammetadata)
                               ? getMetadataPtrFromOjectRef(envOf(in), textsOf(in, g_KeyPrevDecision_cammetadata))
                               : 0;
    // The decision works on a copy of our own, which goes when the command returns.
    const MetaRef metadata(copyMetadata(holder));
    if (!metadata) {
        VYN_LOGE(LOGIC, "previewDecision, error! metadataPtr : %ld", holder);
        return;
    }
    KV params, unused;
    parseStrParams(textsOf(in, g_KeyPrevDecision_params), params);
    decisionResult_info_t decision;
    const int result = camVynPreviewDecision(decision, metadata.get(), params, unused);
    VYN_LOGI(LOGIC, "preivew decision result: %d", result);
    std::vector<std::string> texts;
    // The texts are passed on even when the decision returned an error, which is only logged.
    convertKVToVector(decision.resultVector, texts);
    out.try_emplace(g_KeyPrevDecision_result, std::move(texts));
}

}  // namespace android
