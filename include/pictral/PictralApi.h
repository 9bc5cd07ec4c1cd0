#pragma once

// The library's interface for native clients. One capture manager serves a process. Calls come from one thread at a
// time, one capture after the other: start, frames, request; a next capture may start while earlier ones are still
// being processed. Results are 0, or -1 with a line in the log. Results of captures reach the data callback given at
// creation.

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

// The application's objects that belong to a call, by name; values are decimal texts.
struct object_info_t {
    KV imgObjVector;                                             // global references to images
    KV hardwareBufferVector;                                     // hardware buffers
    KV surfaceObjVector;                                         // windows
    KV logicalMetaObjVector, physicalMetaObjVector, staticmeta;  // metadata blocks
    KV byteBufferVector;
    KV metaRefObjVector;
    KV extraVector;
};

// What the application reads of a result, in the order in which it gets it.
struct vyn_result_info_t {
    int32_t rotation = 0;
    int64_t identity = 0, appAlgoFlag = 0;
    int32_t width = 0, height = 0;
    int32_t stride = 0;  // in samples
    int32_t bufferType = 0;
    __tag_rect crop, originCrop;
    int32_t messageType = 0, scanline = 0;
    int32_t stWidth = 0, stHeight = 0;
    bool hasStResult = false;
    int32_t isLastVideoFrame = 0, isStartInterpolation = 0, isMotionDetected = 0;
    bool isNeedDetach = false, heifEncodeInVyn = false, dngEncodeInVyn = false;
    int32_t noiseReductionStrength = 0;
    int64_t refTimestamp = -1, coverTimestamp = -1;
    int32_t refEv = 0;
    int64_t frameId = 0;
    int32_t outputPictureCount = 0, outputPictureIndex = 0, refFrameType = -1, role = -1;
    std::string pipelineName, zoomSize;  // left out when empty
};

// One preview frame: its images belong together.
struct preview_param_t {
    KV params;
    std::vector<image_info_t> images;
    ANativeWindow* window = nullptr;  // where the frame is shown; null: it comes back in the result
    slogan_info_t watermark;
    std::vector<std::string> strings;
    KV extra;
};

}  // namespace android
using android::object_info_t;
using android::preview_param_t;
using android::vyn_result_info_t;

extern "C" {

// ---- life
PICTRAL_API void camVynInitEnv(int userId);
// "key_vyn_version" chooses the manager: "VYNVersion5" or "VYNVersion6". Anything else means version 3, which takes a
// capture as a whole, with its request. The notify callback is not used.
PICTRAL_API int camVynCreate(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback event, int userId,
                             const KV& params);
PICTRAL_API int camVynCreateWrapper(VYNDataCallback data, VYNBoostCallback event, int userId, const KV& params,
                                    int gamma);
PICTRAL_API void camVynDestroy();
PICTRAL_API int camVynDestroyWrapper(void* unused);

// A handle argument is not used.
PICTRAL_API int camVynInit(void* handle, const KV& params, const KV& vendorTags, camera_metadata* staticMetadata);
PICTRAL_API int camVynWrapperInit(const KV& params, const KV& vendorTags, const object_info_t& objects,
                                  ANativeWindow** window, KV& answer);
PICTRAL_API int camVynWrapperDeinit(void* handle, const KV& params);
PICTRAL_API int camVynDeinit(void* handle, const KV& params);
PICTRAL_API int camVynStop(void* handle, int type, const KV& params);

// ---- captures
PICTRAL_API int camVynStartCapture(const KV& params);
PICTRAL_API int camVynBeforeCapture(const KV& params);
// One frame a call. With 0 the library owns the frame's buffer reference and both metadata blocks; with -1 the client
// keeps them.
PICTRAL_API int camVynAddFrameBuff(const std::vector<image_info_t>& frames, const KV& params,
                                   const object_info_t& objects, KV& answer);
PICTRAL_API int camVynProcessImages(std::vector<image_info_t>& frames, KV& params, const object_info_t& objects,
                                    KV& answer);
// The watermark is the library's with 0 and stays the caller's with -1.
PICTRAL_API int camVynProcessSV(void* handle, const KV& params, const std::vector<image_info_t>& frames,
                                const std::vector<std::string>& algos, slogan_info_v& watermark,
                                const KV* unused = nullptr);
PICTRAL_API int camVynProcess(void* handle, const KV& params, const std::vector<image_info_t>& frames,
                              const std::vector<std::string>& algos, slogan_info_t& watermark,
                              const KV* unused = nullptr);
PICTRAL_API int camVynCancelProcess(const KV& params, const std::vector<image_info_t>& frames);
PICTRAL_API int camVynExcuteDeferJob(int command, const KV& params, KV& answer);
PICTRAL_API int camVynSyncProcessImages(std::vector<image_info_t>& frames, const KV& params, const std::string& algo,
                                        std::vector<void*>& out);
// Takes the metadata over, whatever the result. The bitmap changes only with 0.
PICTRAL_API int camVynProcessBitmap(buffer_info_t& bitmap, const KV& params, camera_metadata* metadata, KV& answer);
PICTRAL_API int camVynAdjustImagesSeq(std::vector<image_info_t>& frames, const std::vector<image_info_t>& syncFrames,
                                      const KV& params);
PICTRAL_API void notifyBurstShotStatus(bool started);
PICTRAL_API android::ProcessDataResult* getPreviewResultData(int64_t frameId);

// ---- preview
// One preview manager serves a process. Frames are answered by messages 1 and 2 of the data callback, each exactly once.
PICTRAL_API void camVynPreviewCreate(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback event,
                                     const KV& params, bool gamma);
PICTRAL_API void camVynPreviewDestroy();
PICTRAL_API int camVynPreviewInit(void* handle, const KV& params, const VYNPipelineConfig& config,
                                  const KV& vendorTags, camera_metadata* staticMetadata, const KV& extra);
// With 0 the images, their metadata and metadata buffers stay lent until this frame's message; with anything else the
// client keeps them. -1025: too many frames are waiting.
PICTRAL_API int camVynPreviewProcess(void* handle, preview_param_t& frame, KV& answer);
PICTRAL_API int camVynPreviewDeinit();
PICTRAL_API int camVynPreviewStop();
// Gives back a result's buffer that isn't the client's own; "pipeline_name" says whose it is.
PICTRAL_API int camVynReleaseBuffer(const KV& params, const object_info_t& objects, KV& answer);
PICTRAL_API bool camVynGetHoldImage(void* handle, const std::string& pipeline, image_info_t& image, KV& answer);
PICTRAL_API int camVynSetEnableVYNPipeline(const KV& params);
PICTRAL_API int camVynSetEnableVYNAlgoNode(const KV& params);
PICTRAL_API void camVynSetRequestMetadata(camera_metadata* metadata, const KV& params);  // without effect
// What the next picture should be, judged by a preview frame's metadata; adds to params.
PICTRAL_API int camVynPreviewDecision(decisionResult_info_t& result, const void* metadata, KV& params, KV& answer);
PICTRAL_API int camVynSupportFramewoksFeature(const char* key);  // 1: the phone's configuration has it on

// ---- parameters and information
PICTRAL_API int camVynGetParameters(const KV& params, KV& out);
PICTRAL_API int camVynSetParameters(int type, const KV& params, void* object);
PICTRAL_API int camVynSetParametersVector(int type, const KV& params, void* unused1, void* unused2,
                                          const std::vector<image_info_t>& frames);
PICTRAL_API int camVynGetRuntimeInfo(void* handle, runtime_info_t& info);
PICTRAL_API int camVynGetHoldBuffers(void* handle, int hash);
PICTRAL_API int camVynSetDumpFlag(const std::vector<int>& flags, int kind);
PICTRAL_API void camVynGetDumpAlgoList(std::vector<std::string>& out, int kind);
// Called inside the data callback: appends what is known of a result, and empties the registry of errors.
PICTRAL_API void camVynSetResultInfo(const callback_data_t& result, int msgType, KV& out, const KV* unused = nullptr);
}

// Appends each field under its key "resultinfo_...".
PICTRAL_API void covertResultInfo2Vector(KV& out, const vyn_result_info_t& info);
PICTRAL_API std::string camVynGetVynVersion();
