#include "client/AppObjects.h"

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <camera/CameraMetadata.h>

namespace android {
namespace {

constexpr int kCallsWhileAttached = 9000;
constexpr int kCopyAttempts = 6;

struct MetadataHolder {
    const CameraMetadata* metadata;
};

const CameraMetadata* metadataOf(int64_t holder) {
    return holder ? reinterpret_cast<const MetadataHolder*>(holder)->metadata : nullptr;
}

}  // namespace

// ---- pointers

int64_t getPtrFromOjectRef(const AppEnvironment& env, const AppReferences& refs, JNIAction action,
                           const std::string& inKey, const std::string& outKey) {
    const TransactMap reply = requestAction(action, env, {{inKey, refs}});
    return parseNumber<int64_t>(firstValue(reply, outKey), 0);
}

int64_t getMetadataPtrFromOjectRef(const AppEnvironment& env, const AppReferences& refs) {
    return getPtrFromOjectRef(env, refs, JNI_ACTION_GET_METADATA, "jni_data_camerametadata_object",
                              "jni_reply_camerametadata_ptr");
}

int64_t getHardwareBufferPtrFromOjectRef(const AppEnvironment& env, const AppReferences& refs) {
    return getPtrFromOjectRef(env, refs, JNI_ACTION_GET_HARDWARE_BUFFER, "jni_data_hardwarebuffer_object",
                              "jni_reply_hardwarebuffer_ptr");
}

int64_t getSufacePtrFromOjectRef(const AppEnvironment& env, const AppReferences& refs) {
    return getPtrFromOjectRef(env, refs, JNI_ACTION_GET_SURFACE, "jni_data_surface_object", "jni_reply_surface_ptr");
}

// ---- metadata

// The block stays locked in its holder: the application can't replace it while the library reads it.
camera_metadata* metadataInHolder(int64_t holder) {
    const CameraMetadata* const metadata = metadataOf(holder);
    return metadata ? const_cast<camera_metadata*>(metadata->getAndLock()) : nullptr;
}

camera_metadata* copyMetadata(long holder) {
    const CameraMetadata* const metadata = metadataOf(holder);
    if (!metadata) return nullptr;
    const camera_metadata* const block = metadata->getAndLock();
    camera_metadata* const copy = VYNMetadata::copyMetadata(block);
    metadata->unlock(block);
    return copy;
}

camera_metadata* getMetadataPtr(const std::string& holder, int kind) {
    const auto address = parseNumber<int64_t>(holder, 0);
    return kind == 2 ? copyMetadata(address) : metadataInHolder(address);
}

camera_metadata* copyMetadataStruct(const camera_metadata* source) {
    camera_metadata* copy = nullptr;
    for (int i = 0; source && !copy && i < kCopyAttempts; ++i) copy = VYNMetadata::copyMetadata(source);
    return copy;
}

// ---- objects of a call

void printObjectInfo(const object_info_t& objects) {
    VYN_LOGI(LOGIC,
             "size of vectors: imgObjVector: %zu, hardwareBufferVector: %zu,surfaceObjVector: %zu, "
             "logicalMetaObjVector: %zu, physicalMetaObjVector: %zu,staticmeta: %zu, byteBufferSize: %zu, "
             "metaRefObjVector: %zu",
             objects.imgObjVector.size(), objects.hardwareBufferVector.size(), objects.surfaceObjVector.size(),
             objects.logicalMetaObjVector.size(), objects.physicalMetaObjVector.size(), objects.staticmeta.size(),
             objects.byteBufferVector.size(), objects.metaRefObjVector.size());
}

// ---- threads

void attachJVMThread(JavaThreadAttachInfo* info, attach_jvm_t& out) {
    if (info && info->state == 1) out.env = info->env;
    if (out.env != 0) return;
    TransactMap request, reply;
    if (info && info->state == 0) request["jvm_thread_info_state"] = {"0"};
    requestAction(JNI_ACTION_ATTACH_THREAD, &request, &reply);
    if (firstValue(reply, "errorCode") == "error") {
        VYN_LOGE(LOGIC, "custom_data_callback, attachJVMThread error!");
        return;
    }
    out.env = parseNumber<int64_t>(firstValue(reply, "jvm_thread_info_env"), 0);
    out.isJvmThread = firstValue(reply, "jvm_thread_isJvmThread") == "true";
    if (info && info->state == 0 && out.env != 0 && !out.isJvmThread) *info = {out.env, 1, 0};
}

void dettachJVMThread(JavaThreadAttachInfo* info, bool isJvmThread) {
    if (isJvmThread || (info && info->counter++ < kCallsWhileAttached)) return;
    VYN_LOGI(LOGIC, "every %d frames to avoid memory leak", kCallsWhileAttached);
    TransactMap reply;
    requestAction(JNI_ACTION_DETACH_THREAD, nullptr, &reply);
    if (info && firstValue(reply, "errorCode") == "succeed") *info = {};
}

}  // namespace android
