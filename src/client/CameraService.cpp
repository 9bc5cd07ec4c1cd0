/*
 * Connects the camera service to the capture and preview sides of the library: it passes frames in
 * and turns the library's results into a service_result_t for the service's callback. The calls
 * share gVYNOps, whose mUse goes from none to open to ending and back to none. The order is
 * createVYNInstance, initVYN, frames, uninitVYN, destoryVYNInstance; the step back to none comes
 * with the end notice in VYN_data_callback. hardwarewbufferMemcpy stands apart: it copies one
 * picture buffer to another and uses none of that state.
 */
#include <pictral/CameraService.h>

#include "base/VYNText.h"
#include "model/PixelFormats.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <optional>
#include <utility>

namespace {

constexpr char kTag[] = "CameraServiceVYNInterface";
constexpr int kInfo = 4, kError = 6;
constexpr uint32_t kPrivate = 34;  // laid out as NV12

constexpr char kFaceInfo[] = "vyn_algo_face_info", kFaceBeauty[] = "vyn_algo_face_beauty", kAvatar[] = "vyn_algo_mimsy";

enum Use { USE_NONE, USE_OPEN, USE_ENDING };  // ending: until the notice of its end

// Used by the service's calls and the library's callbacks without a lock. Each field is atomic by
// itself, but two reads in a row may see different states, so a step that depends on mUse goes
// through change.
struct VYNOps {
    std::atomic<bool> mCreated{false};
    std::atomic<Use> mUse{USE_NONE};
    std::atomic<ServiceCallback> mCallback{nullptr};
    std::atomic<int32_t> mLogLevel{0};

    bool isInited() const { return mUse != USE_NONE; }
    bool isBeingDeinit() const { return mUse == USE_ENDING; }
    bool takesFrames() const { return mUse == USE_OPEN; }
    // False, and nothing changes, when it isn't in the state that the change belongs to.
    bool change(Use from, Use to) { return mUse.compare_exchange_strong(from, to); }
} gVYNOps;

}  // namespace

// Below level 1 the arguments aren't evaluated, so they must not do work that the caller depends
// on.
#define SERVICE_INFO(...) \
    if (gVYNOps.mLogLevel >= 1) VYN_LOG_PLATFORM(kInfo, kTag, __VA_ARGS__)
#define SERVICE_ERROR(...) VYN_LOG_PLATFORM(kError, kTag, __VA_ARGS__)

namespace {

image_info_t describeImage(AHardwareBuffer* buffer, uint32_t role, int64_t frameId, int64_t timestamp) {
    image_info_t image;
    image.frameId = frameId;
    image.timestamp = timestamp;
    image.role = static_cast<int32_t>(role);
    image.imageBuffer = buffer;
    image.physicCameraId = image.role;
    return image;
}

std::string joined(std::initializer_list<const char*> names) {
    std::string list;
    for (const char* name : names) list += (list.empty() ? "" : ", ") + std::string(name);
    return list;
}

// The frame comes back as it was.
void returnFrames(const std::vector<image_info_t>& images, int64_t frameId, int64_t timestamp) {
    std::vector<callback_data_t> results;
    for (const image_info_t& image : images) {
        callback_data_t& result = results.emplace_back();
        result.image = image;
        result.image.frameId = static_cast<int32_t>(frameId);
        result.timeStamp = timestamp;
    }
    DataCallbackContext context;
    // Takes the same way as the library's results, so the service gets its buffer back by the
    // usual callback. While the library isn't open, that function marks the result invalid.
    android::VYN_data_callback(CALLBACK_MSG_PREVIEW_RESULT, results, &context, {{"", ""}});
}

// ---- copies of pictures

struct ChromaView {
    const VynBufferPlane* plane[2];  // Cb, Cr
    uint32_t offset[2];              // of the first sample
};

// Tells where the Cb and Cr samples begin. YV12 keeps Cr in plane 1 and Cb in plane 2; NV21 and
// NV12 interleave both in plane 1, Cr first in NV21 and Cb first in NV12. Other formats give no
// value, and their chroma can't be converted here.
std::optional<ChromaView> chromaOf(const VynBufferPlanes& image) {
    const VynBufferPlane* planes = image.planes;
    if (image.format == kYv12) return ChromaView{{&planes[2], &planes[1]}, {0, 0}};
    if (image.format == kNv21) return ChromaView{{&planes[1], &planes[1]}, {1, 0}};
    if (image.format == kNv12 || image.format == kPrivate) return ChromaView{{&planes[1], &planes[1]}, {0, 1}};
    return std::nullopt;
}

// Goes sample by sample with the pixel strides of both sides, so planar and interleaved pictures
// can be mixed. From NV21 to NV12 with a pixel stride of 2, Cb sample 3 is read at byte 7 of the
// row and written at byte 6.
void copyChroma(const VynBufferPlanes& from, const ChromaView& source, const VynBufferPlanes& to,
                const ChromaView& target) {
    // Rounded up, since an odd last column or row has chroma too: a width of 5 gives 3 columns.
    const uint32_t columns = (std::min(from.width, to.width) + 1) / 2,
                   rows = (std::min(from.height, to.height) + 1) / 2;
    for (int i = 0; i < 2; ++i) {
        const VynBufferPlane &in = *source.plane[i], &out = *target.plane[i];
        for (uint32_t y = 0; y < rows; ++y) {
            const uint8_t* read = in.data + size_t{y} * in.rowStride + source.offset[i];
            uint8_t* write = out.data + size_t{y} * out.rowStride + target.offset[i];
            for (uint32_t x = 0; x < columns; ++x) write[x * out.pixelStride] = read[x * in.pixelStride];
        }
    }
}

void copyRows(const VynBufferPlane& from, const VynBufferPlane& to, uint32_t rows) {
    // The smaller stride keeps both the read and the write inside their rows, and the scanlines
    // limit the rows in the same way. Padding within that length is copied along.
    const size_t bytes = std::min(from.rowStride, to.rowStride);
    for (uint32_t y = 0; y < std::min({rows, from.scanline, to.scanline}); ++y)
        memcpy(to.data + size_t{y} * to.rowStride, from.data + size_t{y} * from.rowStride, bytes);
}

}  // namespace

namespace android {

// That the preview is ready changes nothing: the library is open since initVYN, or ends already.
void VYN_notify_callback(int type, const KV&) { SERVICE_INFO("VYN_notify_callback: %d", type); }

void VYN_moltry_set_action_callback(int action, int timeout) {
    SERVICE_INFO("VYN_moltry_set_action_callback: action: %d, timeout: %d", action, timeout);
}

// Filters before it builds anything: an empty list is right only for CALLBACK_MSG_THREAD_END,
// which ends the round begun by uninitVYN, and types that don't concern the service stop here.
void VYN_data_callback(int type, const std::vector<callback_data_t>& results, void* context, const KV& params) {
    if (results.empty()) {
        if (type == CALLBACK_MSG_THREAD_END) {
            gVYNOps.change(USE_ENDING, USE_NONE);  // the next use may have begun
            SERVICE_INFO("VYN_data_callback, deinit done");
        } else {
            SERVICE_ERROR("VYN_data_callback, invalidate params msgType: %d, mInited: %d, mBeingDeinit: %d", type,
                          gVYNOps.isInited(), gVYNOps.isBeingDeinit());
        }
        return;
    }
    const callback_data_t& first = results.front();
    if (type == CALLBACK_MSG_CAPTURE_RESULT) {
        SERVICE_INFO(
            "VYN_data_callback E, msgType: capture, frameId: %lld, timeStamp: %lld, codecSize: %d, rotation: %d, "
            "appAlgoFlag: %llx",
            static_cast<long long>(first.image.frameId), static_cast<long long>(first.timeStamp), first.codecSize,
            first.rotation, static_cast<unsigned long long>(first.appAlgoFlag));
    } else if (type == CALLBACK_MSG_PREVIEW_RESULT) {
        SERVICE_INFO("VYN_data_callback E, msgType: preview, frameId: %lld, timeStamp: %lld",
                     static_cast<long long>(first.image.frameId), static_cast<long long>(first.timeStamp));
    } else if (type == CALLBACK_MSG_METADATA_REF) {
        return;
    } else if (type != CALLBACK_MSG_DROP_FRAME) {
        SERVICE_ERROR("VYN_data_callback, error msgType: %d!!", type);
        return;
    }
    // Read once, so that the test and the call below use the same pointer.
    const ServiceCallback callback = gVYNOps.mCallback;
    if (!callback) {
        SERVICE_ERROR("VYN_data_callback gVYNOps.mCallback is NULL");
        return;
    }

    service_result_t result;
    result.buffer = first.image.imageBuffer;
    if (first.pInputImages)
        for (const image_info_t& image : *first.pInputImages) result.buffers.push_back(image.imageBuffer);
    result.timeStamp = first.timeStamp;
    result.appAlgoFlag = static_cast<uint64_t>(first.appAlgoFlag);
    result.codecSize = first.codecSize;
    result.rotation = first.rotation;
    result.frameNumber = static_cast<int32_t>(first.image.frameId);
    result.pipelineName = first.pipelineName;
    result.width = static_cast<int32_t>(first.imageWidth);
    result.height = static_cast<int32_t>(first.imageHeight);
    // The format packs two numbers, the kind in the low 32 bits and the value in the high ones:
    // 0x200000001 gives kind 1 and value 2.
    result.outputKind = static_cast<int32_t>(first.outputFormat);
    result.outputValue = static_cast<int32_t>(first.outputFormat >> 32);
    result.valid = 1;
    // A context with a non-zero kind turns the result into a dropped frame. The cast needs a
    // context given here to be a DataCallbackContext.
    if (context && static_cast<const DataCallbackContext*>(context)->kind != 0) type = CALLBACK_MSG_DROP_FRAME;
    // Comes last and so overrides the dropped frame above: when the library isn't open, the
    // service gets the buffer back in an invalid preview result, whatever the type was.
    if (!gVYNOps.takesFrames()) {
        result.valid = 0;
        result.buffers.push_back(result.buffer);
        type = CALLBACK_MSG_PREVIEW_RESULT;
    }
    callback(type, &result, nullptr, params);
}

}  // namespace android
using android::VYN_data_callback;
using android::VYN_moltry_set_action_callback;
using android::VYN_notify_callback;

int createVYNInstance(ServiceCallback callback, int logLevel) {
    gVYNOps.mLogLevel = logLevel;
    if (gVYNOps.mCreated) {
        SERVICE_ERROR("Instance is exist! mCreated: %d", 1);
        return 1;
    }
    // Set before camVynCreate, because the library knows VYN_data_callback from then on and a
    // result without a callback is lost.
    gVYNOps.mCallback = callback;
    gVYNOps.mUse = USE_NONE;
    camVynCreate(VYN_notify_callback, VYN_data_callback, VYN_moltry_set_action_callback, 0,
                 {{"vyn_caller", "camera_service"}});
    camVynPreviewCreate(VYN_notify_callback, VYN_data_callback, VYN_moltry_set_action_callback, {}, false);
    gVYNOps.mCreated = true;
    SERVICE_INFO("%s: %p", __func__, reinterpret_cast<void*>(callback));
    return 1;
}

bool isVYNFeatureSupport(const char* key) { return camVynSupportFramewoksFeature(key) != 0; }

// Initialises the preview side, then the capture side, and lets frames in only after both calls.
// Without an instance it just reads the parameters and logs.
void initVYN(camera_metadata* staticMetadata, const KV& params, const KV& vendorTags, uint32_t width, uint32_t height) {
    VYNPipelineConfig config;
    VYNComponent& preview = config.components[0];
    preview.enable = 1;
    preview.masterWidth = preview.outputWidth = static_cast<int32_t>(width);
    preview.masterHeight = preview.outputHeight = static_cast<int32_t>(height);
    config.mCameraNum = 1;
    int avatar = 0, beauty = 0;
    for (const auto& [key, value] : params) {
        if (key == "vyn_mimsy_init_enable") {
            avatar = parseNumber(value, 0);
            if (avatar == 1) preview.algoNodes.push_back("preview_mimsy");
        } else if (key == "vyn_fb_init_enable") {
            beauty = parseNumber(value, 0);
            if (beauty != 0) preview.algoNodes.push_back("preview_fb");
        }
    }
    if (gVYNOps.mCreated) {
        // The capture entries are pushed after the preview call, so the capture side sees the
        // preview's entry but not the other way round. The caller's list stays as it was.
        KV own = params;
        own.push_back({"preview_callback_type", "1"});
        camVynPreviewInit(nullptr, own, config, vendorTags, staticMetadata, {});
        own.push_back({"capture_mode", "common"});
        if (beauty != 0 || avatar != 0)
            own.push_back({"capture_algo_list", beauty == 0   ? joined({kAvatar})
                                                : avatar == 0 ? joined({kFaceInfo, kFaceBeauty})
                                                              : joined({kFaceInfo, kFaceBeauty, kAvatar})});
        camVynInit(nullptr, own, vendorTags, staticMetadata);
        gVYNOps.mUse = USE_OPEN;
    }
    SERVICE_INFO("%s stream size: %d x %d mInited:%d, mBeingDeinit: %d", __func__, width, height, gVYNOps.isInited(),
                 gVYNOps.isBeingDeinit());
}

void uninitVYN() {
    if (!gVYNOps.mCreated || !gVYNOps.change(USE_OPEN, USE_ENDING)) {  // before the notice of its end can come
        SERVICE_INFO("%s skip mInited:%d, mBeingDeinit: %d", __func__, gVYNOps.isInited(), gVYNOps.isBeingDeinit());
        return;
    }
    // A result other than 0 takes the state back to open, unless the end notice has already set it
    // to none.
    if (camVynPreviewDeinit() != 0) gVYNOps.change(USE_ENDING, USE_OPEN);
    camVynDeinit(nullptr,
                 {{"capture_mode", "common"}, {"capture_algo_list", joined({kFaceInfo, kFaceBeauty, kAvatar})}});
    SERVICE_INFO("%s vyn uninit done", __func__);
}

// Returns 1 when the preview took the frame, 0 when it didn't and 2 when the library isn't open.
// In that last case any frames go back through the callback before this returns.
int addPreviewFrameToVYN(AHardwareBuffer** buffers, const uint32_t* roles, uint32_t count,
                         camera_metadata* logicMetadata, int64_t frameId, int64_t timestamp, const KV& params) {
    preview_param_t request;
    request.params.push_back({"identity", std::to_string(timestamp)});
    KV node;  // its settings stand in pairs
    for (size_t i = 0; i < params.size(); ++i) {
        const auto& [key, value] = params[i];
        SERVICE_INFO("%s:<%s,%s>", __func__, key.c_str(), value.c_str());
        (key == "algonode_name" || key == "algonode_enable" ? node : request.params).push_back(params[i]);
        // Sends at odd indices only, so a name and its switch must stand at an even index and the
        // one after it. At 2 and 3 they are sent together at 3; at 1 and 2 the name is sent alone
        // at 1 and the switch at 3, if there is an entry 3.
        if (i % 2 == 0 || node.empty()) continue;
        camVynSetEnableVYNAlgoNode(node);
        node.clear();
    }
    for (int i = 0; i < static_cast<int32_t>(count); ++i) {
        request.images.push_back(describeImage(buffers[i], roles[i], frameId, timestamp));
        request.images.back().logicMetadata = logicMetadata;
    }
    if (!gVYNOps.takesFrames()) {
        SERVICE_ERROR("addPreviewFrameToVYN, VYN is uninited!, mInited: %d, mBeingDeinit: %d", gVYNOps.isInited(),
                      gVYNOps.isBeingDeinit());
        if (!request.images.empty()) returnFrames(request.images, frameId, timestamp);
        return 2;
    }
    KV answer;
    const int result = camVynPreviewProcess(nullptr, request, answer);
    SERVICE_INFO(
        "addPreviewFrameBuff, frameId: %lld, timeStamp: %lld, role: %d, imageBuffer: %p, logicMetadata: %p, "
        "ret: %d",
        static_cast<long long>(frameId), static_cast<long long>(timestamp), roles && count > 0 ? roles[0] : 0,
        static_cast<void*>(buffers && count > 0 ? buffers[0] : nullptr), static_cast<void*>(logicMetadata), result);
    return result == 0;
}

// Sends a still capture. The images carry their own copies of the metadata and their own buffer
// references; these stay with the library unless the result is negative, in which case they are
// given back here.
int VYNProcessCaptureFrames(AHardwareBuffer** buffers, const uint32_t* roles, int count, camera_metadata** metadata,
                            int64_t frameId, int64_t timestamp, const KV& params) {
    KV own = {{"identity", std::to_string(timestamp)}};
    uint32_t format = kNv21;
    // Only a single picture can come as a finished JPEG, and the output format then follows it;
    // otherwise the output is NV21.
    if (count == 1) {
        VynBufferDesc desc;
        camVynBufferDesc(buffers[0], &desc);
        if (desc.format == kBlob) {
            own.push_back({"is_single_jpeg_from_3rd_app", "1"});
            format = kBlob;
        }
    }
    own.push_back({"output_format", std::to_string(format)});
    bool isAvatar = false;
    for (const auto& param : params) {
        own.push_back(param);
        // NULL and init count as no avatar, and the last such entry decides. It picks the
        // algorithms below: the avatar or face beauty, not both.
        if (param.key == "avatar_json_info") isAvatar = param.value != "NULL" && param.value != "init";
    }
    std::vector<image_info_t> images;
    for (int i = 0; i < count; ++i) {
        image_info_t& image = images.emplace_back(describeImage(buffers[i], roles[i], frameId, timestamp));
        if (metadata[i]) image.logicMetadata = VYNMetadata::copyMetadata(metadata[i]);
        VYN_BUFFER_ACQUIRE(image.imageBuffer);
    }
    const std::vector<std::string> algos =
        isAvatar ? std::vector<std::string>{kAvatar} : std::vector<std::string>{kFaceInfo, kFaceBeauty};
    slogan_info_t watermark;
    const int result = camVynProcess(nullptr, own, images, algos, watermark);
    const image_info_t first = images.empty() ? image_info_t() : images.front();
    if (result < 0) {
        for (image_info_t& image : images) {
            VYN_BUFFER_RELEASE(image.imageBuffer);
            VYN_FREE(image.logicMetadata);
        }
    }
    SERVICE_INFO(
        "VYNProcessCaptureFrames, frameId: %lld, timeStamp: %lld, role: %d, imageBuffer: %p, logicMetadata: "
        "%p, ret: %d format: %u",
        static_cast<long long>(frameId), static_cast<long long>(timestamp), first.role,
        static_cast<void*>(first.imageBuffer), static_cast<void*>(first.logicMetadata), result, format);
    return result;
}

// uninitVYN must come before the two destroy calls, and mCreated is cleared only after it, since
// uninitVYN does nothing once that is false.
void destoryVYNInstance() {
    SERVICE_INFO("%s mCreated:%d", __func__, gVYNOps.mCreated.load());
    if (gVYNOps.mCreated) {
        uninitVYN();
        camVynPreviewDestroy();
        camVynDestroy();
    }
    gVYNOps.mCreated = false;
}

// Chooses the simplest copy that fits: one block for equal layouts, rows plus chroma samples
// between the formats chromaOf knows, and plane by plane for another format common to both. If a
// lock fails or no way fits, the destination stays as it was.
void hardwarewbufferMemcpy(AHardwareBuffer* source, AHardwareBuffer* destination) {
    const PlaneLock sourceLock(source, kLockReadWrite), destinationLock(destination, kLockReadWrite);
    if (!sourceLock || !destinationLock) return;
    const VynBufferPlanes &from = sourceLock.planes, &to = destinationLock.planes;
    if (from.format == to.format && from.planeCount == to.planeCount && from.size == to.size &&
        from.planes[0].rowStride == to.planes[0].rowStride && from.planes[0].scanline == to.planes[0].scanline) {
        // A single run of size bytes, so it relies on the other planes following plane 0 in the
        // same memory.
        memcpy(to.planes[0].data, from.planes[0].data, from.size);
        return;
    }
    const uint32_t rows = std::min(from.height, to.height);
    const auto source420 = chromaOf(from), target420 = chromaOf(to);
    if (source420 && target420) {
        copyRows(from.planes[0], to.planes[0], rows);
        copyChroma(from, *source420, to, *target420);
    } else if (from.format == to.format) {
        copyRows(from.planes[0], to.planes[0], rows);
        // The later planes are taken as half as high, rounded up: 1081 rows give 541.
        for (uint32_t i = 1; i < from.planeCount; ++i) copyRows(from.planes[i], to.planes[i], (rows + 1) / 2);
    }
}
