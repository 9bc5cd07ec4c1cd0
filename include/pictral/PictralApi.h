#pragma once

// The library's interface for native clients. Calls come from one thread at a time. One capture manager and one preview
// manager serve a process: create, init, captures or frames, deinit, destroy. A next capture may start while earlier
// ones are still being processed.
//
// Unless a call says otherwise its result is 0, or -1 with a line in the log, and lists and records that it takes are
// only read during the call. What the library has to tell comes through the data callback that is given at creation, on
// threads of the library: VYNRecords.h lists the messages. A call out of that callback may not start a capture.
//
// Parameters are pairs of texts; numbers are decimal, switches "true", "1", "false" or "0". Those that a capture needs:
//
//   "identity"              a number from 1 that names the capture, in each of its calls and in its result
//   "capture_mode"          "common", "night", "portrait" and others: include/pictral/names/CaptureModes.def
//   "camera_id", "logic_camera_id"
//   "capture_algo_list"     "vyn_algo_mfll,vyn_algo_lpnr": include/pictral/names/AlgoTypes.def; unknown ones: no effect
//   "capture_request_num"   the number of frames
//   "picture_date_time"     milliseconds since 1970, for EXIF; "picture_offset_time" "+01:00"
//   "package_name"          of the application
//
// "dng_fd" and "heif_fd" are descriptors of files for such a picture. They are the library's, which closes them, once it
// has accepted a request or a cancel that names them; version 3 takes them with the request only.
//
// "./run settings" lists all others with their defaults. README.md tells how a client is built.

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
    ANativeWindow* window = nullptr;  // where the frame is shown, if "preview_callback_type" is "1"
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

// Opens the algorithm library and the phone's configuration. Creation does that, too.
PICTRAL_API void camVynInitEnv(int userId);
// Always 0; without effect while there is a manager. "key_vyn_version" chooses it:
//   "VYNVersion5"  captures frame by frame
//   "VYNVersion6"  the same, and captures that are stored and processed later (DeferJobCommands.h)
//   anything else  version 3: takes a capture as a whole, with its request
// The notify callback is not used. The event callback tells that the phone should run faster for a while.
PICTRAL_API int camVynCreate(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback event, int userId,
                             const KV& params);
// Creates the capture and the preview side. gamma: preview results bring the phone's gamma curves and the decision.
PICTRAL_API int camVynCreateWrapper(VYNDataCallback data, VYNBoostCallback event, int userId, const KV& params,
                                    int gamma);
// Ends captures in progress. Their messages come before it returns, but with version 6 later: there the managers stay,
// with their stored captures, until the process ends. Such a client waits for the messages, then leaves by quick_exit.
PICTRAL_API void camVynDestroy();
PICTRAL_API int camVynDestroyWrapper(void* unused);  // of both sides

// Initialises the algorithms of "capture_algo_list" for "capture_mode". vendorTags names the camera's own metadata
// entries with their decimal ids. The camera's static metadata are copied. A handle argument is used nowhere.
PICTRAL_API int camVynInit(void* handle, const KV& params, const KV& vendorTags, camera_metadata* staticMetadata);
// "vyn_module" 1: both sides, the capture side once the preview is ready; 2: captures; 3: preview. The preview is
// described by "previewcfg_..." parameters; window receives where it is shown.
PICTRAL_API int camVynWrapperInit(const KV& params, const KV& vendorTags, const object_info_t& objects,
                                  ANativeWindow** window, KV& answer);
PICTRAL_API int camVynWrapperDeinit(void* handle, const KV& params);  // "vyn_module" as above
// Captures in progress go on; their algorithms are given up after them. One call for each camVynInit.
PICTRAL_API int camVynDeinit(void* handle, const KV& params);
PICTRAL_API int camVynStop(void* handle, int type, const KV& params);  // gives up the algorithms; type is not used

// ---- captures, in the order of their calls

// Before the shot, perhaps: algorithms may make room.
PICTRAL_API int camVynBeforeCapture(const KV& params);
// Opens a capture. With "capture_job_type" "1" and version 6 it is stored and processed later.
PICTRAL_API int camVynStartCapture(const KV& params);
// One frame a call. It needs an imageBuffer and a frameId of its own; its metadata tell exposure and orientation, and
// may be null: the picture then lacks their EXIF values. With 0 the library owns the frame's references on its buffers
// and both metadata blocks (allocated with VYNMemTrace or by VYNMetadata::copyMetadata); with -1 the client keeps them.
// Version 3 takes no frame here.
PICTRAL_API int camVynAddFrameBuff(const std::vector<image_info_t>& frames, const KV& params,
                                   const object_info_t& objects, KV& answer);
// The request: the picture comes as message 0, or its failure as message 7. frames are those that were added; version 3
// takes them over here, as above. A watermark stands in parameters "watermark_..." and in byteBufferVector. Not
// negative when accepted. With -1 the capture stays open, for another request or a cancel.
PICTRAL_API int camVynProcessImages(std::vector<image_info_t>& frames, KV& params, const object_info_t& objects,
                                    KV& answer);
// The same with algorithms and watermark as they are. The watermark's blocks are the library's then, and stay the
// caller's with -1.
PICTRAL_API int camVynProcessSV(void* handle, const KV& params, const std::vector<image_info_t>& frames,
                                const std::vector<std::string>& algos, slogan_info_v& watermark,
                                const KV* unused = nullptr);
PICTRAL_API int camVynProcess(void* handle, const KV& params, const std::vector<image_info_t>& frames,
                              const std::vector<std::string>& algos, slogan_info_t& watermark,
                              const KV* unused = nullptr);
// Ends the open capture without a picture: its images come back with message 7. Without one the
// result is 0, with version 6 -1.
PICTRAL_API int camVynCancelProcess(const KV& params, const std::vector<image_info_t>& frames);
// A command for stored captures: DeferJobCommands.h. -1 without version 6.
PICTRAL_API int camVynExcuteDeferJob(int command, const KV& params, KV& answer);

// Runs one algorithm on the frames, on the caller's thread; version 3 only, the others answer 0 and do nothing. With 0
// the frames are the library's, and out gets two references that the caller releases: the image and its tuning data,
// which may be null. With -1 the frames stay the caller's.
PICTRAL_API int camVynSyncProcessImages(std::vector<image_info_t>& frames, const KV& params, const std::string& algo,
                                        std::vector<void*>& out);
// Runs the algorithms of "capture_algo_list" on a bitmap, on the caller's thread. Takes the metadata over, whatever the
// result. The bitmap changes only with 0.
PICTRAL_API int camVynProcessBitmap(buffer_info_t& bitmap, const KV& params, camera_metadata* metadata, KV& answer);
// Appends syncFrames to frames when "capture_algo_list" merges exposures.
PICTRAL_API int camVynAdjustImagesSeq(std::vector<image_info_t>& frames, const std::vector<image_info_t>& syncFrames,
                                      const KV& params);
PICTRAL_API void notifyBurstShotStatus(bool started);  // the user holds the button down
// What the preview found for a frame, or for the latest before it. The library keeps the record and uses it again 128
// frames later. Null without a manager.
PICTRAL_API android::ProcessDataResult* getPreviewResultData(int64_t frameId);

// ---- preview

// The notify callback hears of "pipeline_name" "pipeline_preview" when frames may come. gamma: as above.
PICTRAL_API void camVynPreviewCreate(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback event,
                                     const KV& params, bool gamma);
// Every frame is answered before it returns. The window stays connected until camVynWindowDisconnect (VynWindow.h).
PICTRAL_API void camVynPreviewDestroy();
// Returns before the nodes are ready.
PICTRAL_API int camVynPreviewInit(void* handle, const KV& params, const VYNPipelineConfig& config, const KV& vendorTags,
                                  camera_metadata* staticMetadata, const KV& extra);
// One frame; "identity" is its time in ns. With "preview_callback_type" "1", here or at the initialisation, the picture
// goes into the window, or without one into the client's image; else it comes in the result. With 0 the images, their
// metadata and metadata buffers stay lent until a message 1 or 2 names them, which happens exactly once; with anything
// else the client keeps them. -1025: too many frames are waiting.
PICTRAL_API int camVynPreviewProcess(void* handle, preview_param_t& frame, KV& answer);
PICTRAL_API int camVynPreviewDeinit();  // frames on their way come back
PICTRAL_API int camVynPreviewStop();    // the nodes are told to stop; the configuration stays
// Gives back a result's buffer that isn't the client's own; "pipeline_name" says whose it is.
PICTRAL_API int camVynReleaseBuffer(const KV& params, const object_info_t& objects, KV& answer);
// Takes the oldest image that a pipeline has kept, with the reference on its buffer. False when there is none, or when
// the pipeline is off.
PICTRAL_API bool camVynGetHoldImage(void* handle, const std::string& pipeline, image_info_t& image, KV& answer);
PICTRAL_API int camVynSetEnableVYNPipeline(const KV& params);  // "pipeline_name", "pipeline_enable" "true"
PICTRAL_API int camVynSetEnableVYNAlgoNode(const KV& params);  // "algonode_name", "algonode_enable" "true"
PICTRAL_API void camVynSetRequestMetadata(camera_metadata* metadata, const KV& params);  // without effect
// What the next picture should be, judged by a preview frame's metadata; adds to params.
PICTRAL_API int camVynPreviewDecision(decisionResult_info_t& result, const void* metadata, KV& params, KV& answer);
PICTRAL_API int camVynSupportFramewoksFeature(const char* key);  // 1: the phone's configuration has it on

// ---- parameters and information

// "process_type" 1: runtime information, 13: the version.
PICTRAL_API int camVynGetParameters(const KV& params, KV& out);
// Other calls by number: 3 camVynWrapperDeinit, 7 camVynReleaseBuffer with object as object_info_t, 8
// camVynPreviewStop, 9 camVynSetEnableVYNPipeline, 10 camVynSetEnableVYNAlgoNode, 11 camVynBeforeCapture, 14
// camVynStartCapture.
PICTRAL_API int camVynSetParameters(int type, const KV& params, void* object);
// Type 6: camVynCancelProcess.
PICTRAL_API int camVynSetParametersVector(int type, const KV& params, void* unused1, void* unused2,
                                          const std::vector<image_info_t>& frames);
PICTRAL_API int camVynGetRuntimeInfo(void* handle, runtime_info_t& info);  // memory in MB, times in ms
PICTRAL_API int camVynGetHoldBuffers(void* handle, int hash);  // how many images of a reader the library holds
// Which images are written for developers: kind 0 those of preview nodes, 1 of algorithms, 2 of steps, by number.
PICTRAL_API int camVynSetDumpFlag(const std::vector<int>& flags, int kind);
PICTRAL_API void camVynGetDumpAlgoList(std::vector<std::string>& out, int kind);
// Called inside the data callback: appends what is known of a result, and empties the registry of errors.
PICTRAL_API void camVynSetResultInfo(const callback_data_t& result, int msgType, KV& out, const KV* unused = nullptr);
}

// Appends each field under its key "resultinfo_...".
PICTRAL_API void covertResultInfo2Vector(KV& out, const vyn_result_info_t& info);
PICTRAL_API std::string camVynGetVynVersion();
