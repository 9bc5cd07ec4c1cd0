#pragma once

// The records that clients, the library and its companions exchange. None has a memory layout that a file or a peer
// depends on, except the fixed blocks, whose sizes are asserted; so fields may be added. Records ending in _t are plain
// values: a copy shares what its pointers name.

#include <pictral/Export.h>
#include <pictral/names/Names.h>

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

struct AHardwareBuffer;
struct ANativeWindow;
struct ANativeWindowBuffer;
struct camera_metadata;

namespace android {

class PictralData;
class VYNParamsHolder;
class AlgoPreviewProcessData;

using VYNVendorTagMap = std::map<std::string, uint32_t>;

enum DataType : int32_t { DATA_TYPE_INVAILD, DATA_TYPE_RAW, DATA_TYPE_YUV, DATA_TYPE_TUNNING, DATA_TYPE_IGNORE };
enum EVType : int32_t { EV_TYPE_INVAILD, EV_TYPE_EV0, EV_TYPE_EV_PLUS, EV_TYPE_EV_MINUS, EV_TYPE_IGNORE };
enum AlgoFuncType : uint32_t {
    ALGO_FUNC_INIT,
    ALGO_FUNC_UNINIT,
    ALGO_FUNC_PRE_PROCESS,
    ALGO_FUNC_PROCESS,
    ALGO_FUNC_TOTAL
};
enum CameraType : int32_t { CAMERA_TYPE_MASTER, CAMERA_TYPE_SLAVE, CAMERA_TYPE_BOTH };

// What the data callback is called for. A capture ends with message 0 (with "ai_cut_enable" one for each picture), or 7
// with "capture_ended_without_picture"; a preview frame with one message 1 or 2. 4 and 5 have no result. Notices name
// their texts: "cb_result_ptr", a parameter, is the address of a std::vector<std::string> of keys and values in turn.
// Questions also name an OutputParamsFunc, "output_params_cb_ptr", which takes the answer during the call.
enum CallBackMsgType : int32_t {
    CALLBACK_MSG_CAPTURE_RESULT = 0,  // a picture: image.imageBuffer, codecSize (0: not encoded), identity in timeStamp
    CALLBACK_MSG_PREVIEW_RESULT = 1,  // a preview frame, or a capture's quick picture
    CALLBACK_MSG_DROP_FRAME = 2,      // a preview frame that was not processed
    CALLBACK_MSG_METADATA_REF = 3,    // a further message will name image.metaBuffer: the client adds a reference
    CALLBACK_MSG_THREAD_END = 4,      // the calling thread detaches from the application's virtual machine
    CALLBACK_MSG_ALGO_INIT_DONE = 5,
    CALLBACK_MSG_CLOSE_IMAGES = 6,    // some of a capture's images are no longer needed
    CALLBACK_MSG_RELEASE_IMAGES = 7,  // pInputImages are free: after a failure or a cancel, or some of them earlier
    CALLBACK_MSG_DEBUG_GC = 9,
    CALLBACK_MSG_SET_UX_THREAD = 10,    // "uxThreadId" has "uxValue": the user waits for it, or no longer
    CALLBACK_MSG_REPORT_TRACKING = 11,  // notice for statistics
    CALLBACK_MSG_NOTIFY_ERROR = 12,     // notice: the stored capture "identity" failed, for "failed_reason"
    CALLBACK_MSG_PROC_START = 13,       // question: a stored capture begins; files for its picture: "dng_fd", "heif_fd"
    CALLBACK_MSG_GET_QUICK_WATERMARK = 14,  // asks for the quick picture's watermark, by a QuickWatermarkFunc
    CALLBACK_MSG_STOP_RESULT = 15,          // notice: the stored capture "identity" was stopped
    CALLBACK_MSG_GET_VENDOR_TAG_IDS = 16,   // question: "vendorTagIds"
    CALLBACK_MSG_WAKELOCK = 17,         // "wakelock_action", "wakelock_name": the phone must stay awake, or may sleep
    CALLBACK_MSG_HEIF_CODEC = 18,       // the client encodes a picture as HEIF
    CALLBACK_MSG_GET_JOB_DECISION = 19  // question: "job_proc_access" 1 lets the library look at stored captures
};

// ---- basic records

// One parameter. Of several with one key, look-ups in a list take the first, captures and preview frames the last.
struct params_key_value_t {
    std::string key, value;
};
using KV = std::vector<params_key_value_t>;

// How a library thread is attached to the application's virtual machine; all zero: not attached.
struct JavaThreadAttachInfo {
    int64_t env = 0;
    int32_t state = 0, counter = 0;
};

struct VYNRECT {
    uint32_t left = 0, top = 0, width = 0, height = 0;
};
struct RECT {
    int32_t left = 0, top = 0, width = 0, height = 0;
};
struct __tag_rect {  // right and bottom exclusive
    int32_t left = 0, top = 0, right = 0, bottom = 0;
};
struct rect_info_t : __tag_rect {
    KV extraParams;
};
struct PictureSize {
    uint32_t width = 0, height = 0;
};

// Where the library cropped a raw frame that came in, and out of what.
struct CropedInfo {
    int32_t croped = 0;  // 1 after a crop
    int32_t srcWidth = 0, srcHeight = 0;
    int32_t left = 0, top = 0, width = 0, height = 0;
};

// An image in memory; stride in bytes. Whoever made the pixels says who frees them.
struct buffer_info_t {
    void* data = nullptr;
    uint32_t format = 0, width = 0, height = 0, stride = 0;
    KV reserveValue;
};

// An encoded stream in a traced block, which the holder frees.
struct VYNData {
    uint8_t* pData = nullptr;
    uint32_t iSize = 0;
};

// An encoded stream that owns its bytes. size may differ from data.size(): readers take the smaller.
struct VYNBuffer {
    int64_t size = 0;
    std::vector<uint8_t> data;
};

struct runtime_info_t {
    int32_t mInputMemSize = 0, mSingleAlgoMaxRunMem = 0, mTotalTimeEstimate = 0, mProcessCntPending = 0;
};

// ---- buffer views

struct VynBufferPlane {
    uint8_t* data = nullptr;
    uint32_t pixelStride = 0, rowStride = 0, scanline = 0;  // bytes, bytes, rows
};

// The locked planes of a hardware buffer: a view, which neither unlocks nor releases it.
struct PICTRAL_API VynBufferPlanes {
    uint32_t format = 0, width = 0, height = 0, size = 0, planeCount = 0;
    VynBufferPlane planes[4];
    uint32_t alloc = 0, sub = 0;
    KV reserveValue;

    void reset() { *this = VynBufferPlanes(); }
    std::string toStr() const;
};

struct PICTRAL_API VynBufferDesc {
    uint64_t usage = 0;
    uint32_t format = 0, width = 0, height = 0, rowStride = 0, sizeNoPadding = 0, alloc = 0, sub = 0;
    int64_t timestamp = 0;
    KV reserveValue;

    void reset() { *this = VynBufferDesc(); }
    std::string toStr() const;
};

struct RawImage {
    enum Format : uint32_t { FORMAT_MOSAIC = 0, FORMAT_MOSAIC_16 = 1, FORMAT_THREE_CHANNELS = 2 };  // 16-bit samples

    AHardwareBuffer* buffer = nullptr;
    void* data = nullptr;  // the mapped pixels; null until locked
    Format format = FORMAT_MOSAIC;
    uint32_t width = 0, height = 0, rowStride = 0, pixelStride = 0;  // strides in bytes
};

// ---- images

// One image of a client or of a result. It never releases anything.
struct image_info_t {
    int64_t frameId = 0;
    int64_t timestamp = 0;
    int32_t role = 0;  // names/ImageRoles.def; frames of "camera_id" "1" have 1
    int32_t hash = 0;  // of the application's image reader; 0: the buffer was copied
    uint32_t format = 0, width = 0, height = 0, stride = 0;
    int64_t imageBufferObj = 0, imageObj = 0;  // the application's object references; 0: none
    AHardwareBuffer* imageBuffer = nullptr;
    AHardwareBuffer* tdataBuffer = nullptr;  // not for clients: their tuning data are images with roles of their own
    camera_metadata* logicMetadata = nullptr;
    camera_metadata* physicMetadata = nullptr;
    int32_t physicCameraId = 0;
    uint8_t holdBuffer = 0;
    int64_t metaObj = 0;
    AHardwareBuffer* metaBuffer = nullptr;
    KV reserveValue;
};

// One input slot of a work record. Whoever copies a slot into a second record sets subImageBuffer and nativeBlock of
// the copy to null and gives the copy references of its own on the image and the tuning buffer.
struct VYNBufferInfo {
    int32_t role = 0;
    AHardwareBuffer* imageBuffer = nullptr;  // of slot 0 also the output image
    AHardwareBuffer* tdataBuffer = nullptr;  // tuning data
    AHardwareBuffer* subImageBuffer = nullptr;
    DataType dataType = DATA_TYPE_INVAILD;
    int64_t evValue = 0;
    EVType evType = EV_TYPE_INVAILD;
    int64_t frameId = 0, timestamp = 0;
    float sharpness = 0;
    float accelerometer[3]{}, magnetometer[3]{};
    CropedInfo cropInfo;
    uint32_t textureId = 0, textureIdAlt = 0;  // current and second GL texture
    void* nativeBlock = nullptr;               // a companion's traced block
    int32_t sensorMode = -1;                   // of the request; 6: full-size quad mosaic
    int32_t hdrType = -1;                      // 0 long exposure, 2 short
};

// ---- watermark and depth

// One element of a watermark. Its blocks: the pixels at sloganAddr (height x width x 5 / 2 bytes), "waterwarkbmpobj"
// (height x width x 4) and "watermark_elements" ("watermark_elements_len"). Copies share them; exactly one holder owns
// them.
struct PICTRAL_API slogan_info_t {
    int32_t refWidth = 0, sloganHeight = 0, sloganWidth = 0;
    void* sloganAddr = nullptr;
    KV reserveValue;

    std::string toStr() const;
};

// The watermark description of a capture. To hand it over, copy it and reset the source.
struct PICTRAL_API slogan_info_v {
    int32_t makeupWidth = 0, makeupHeight = 0, backgroundType = 0, makeupX = 0, makeupY = 0;
    std::vector<slogan_info_t> sloganInfos = std::vector<slogan_info_t>(1);
    KV reserveValue;

    std::string toStr() const;
    void reset();  // no element is left
    static const char* getVersion() { return "2"; }
};

struct PICTRAL_API depth_map_data {
    uint32_t depthWidth = 0, depthHeight = 0, depthBufferLen = 0;
    uint8_t* depthBuffer = nullptr;
    KV reserveValue;

    std::string toStr() const;
    static const char* getVersion() { return "1"; }
};

// ---- preview results

struct AiSceneOut {  // stored and sent byte for byte
    int32_t captureScene = 0, tuningScene = 0, reserved[2]{};
    int64_t clsResult[2]{};
    struct Item {
        int32_t a = 0, b = 0;
        uint8_t c[16]{};
        int32_t d = 0;
    } items[10];

    void reset() { *this = AiSceneOut(); }
};
static_assert(sizeof(AiSceneOut) == 312);

struct ASDResultData {
    int32_t currASDIcon = 0;
    AiSceneOut aiSceneOut;
    int32_t hdrScope = 0;
    int32_t curHDRScene = 2;
    KV resultList;
};
struct ASDPipelineResult {
    ASDResultData asdResult;
    uint8_t updateIcon = 0;
    std::string asdText;
    KV extraList;

    void reset() { *this = ASDPipelineResult(); }
};
struct SATResultData {
    int32_t masterCameraId = 0;
    int32_t activeMap = 2;
    KV resultList;
};
struct PreviewPipelineResult {
    int32_t rtbOutputMsg = -1;
    SATResultData satResult;
    int32_t lsdDirty = 0, videoEisOn = 0;
    int64_t bufferTimestamp = 0;
    KV compositionList;

    void reset() { *this = PreviewPipelineResult(); }
};

// What the preview pipelines found for one frame, kept for the captures that use the frame.
struct ProcessDataResult {
    ASDPipelineResult asd;
    int32_t videoLastFrame = 0;
    uint8_t videoPipelineEnabled = 0;
    int32_t videoStartInterpolation = 0, videoMotionDetected = 0;
    uint8_t needDetach = 0;
    KV videoList;
    PreviewPipelineResult preview;
    KV resultList;

    void reset() { *this = ProcessDataResult(); }
    static const char* getVersion() { return "1"; }
};
using ASDPipelineResultOld = ASDPipelineResult;
using ProcessDataResultOld = ProcessDataResult;

// ---- results to the client

struct exif_rational_t {
    int32_t numerator = 0;
    uint32_t denominator = 0;
};

struct LocalAwbDebugData {
    uint32_t size = 0;
    uint8_t* data = nullptr;
};

// The values of a picture's EXIF segment. Texts end with 0 inside their arrays. Whoever filled the record releases its
// debug blocks with releaseExifDataMem.
struct VYNExifData {
    char sensorName[32]{};
    int16_t exif_rotate = 0;
    int32_t exif_iso = 0;
    int16_t exif_white_balance_mode = 0, flash_value = 0;
    char exif_lat_ref[2]{}, exif_lon_ef[2]{};
    char doc_exif_gpsDateStamp[20]{};
    char dateTime[32]{}, subSecTime[32]{}, offsetTime[32]{};
    char exif_model[64]{}, exif_manufacture[64]{};
    char exifcomments[20]{};
    int8_t mirror = 0;
    uint8_t exif_altitude_ref = 0;
    exif_rational_t exif_f_number, exif_exp_time, exif_aperture, exif_exposure_bias, exif_focal_length;
    exif_rational_t exif_latitude[3], exif_longitude[3], exif_altitude, doc_exif_gpsTimeStamp[3];
    uint32_t debugDataSize = 0;
    uint8_t* debugData = nullptr;
    uint32_t ispDebugDataSize = 0;
    uint8_t* ispDebugData = nullptr;
    uint32_t shadingDebugDataSize = 0;
    uint8_t* shadingDebugData = nullptr;
    const LocalAwbDebugData* localAwbDebugData = nullptr;  // borrowed
    int32_t writeIccProfile = 0, hasGpsPosition = 0, hasGpsTime = 0;
    int32_t imageWidth = 0, imageHeight = 0;
    int32_t ycbcrPositioning = 0, resolutionUnit = 0;
    exif_rational_t xResolution, yResolution;
    int16_t exif_exposure_program = 0;
    char exifVersion[5]{};
    uint8_t componentsConfiguration[5]{};
    exif_rational_t exif_shutter_speed, exif_brightenss, maxApertureValue;
    uint16_t exif_metering_mode = 0;
    char makerNote[512]{};
    char flashpixVersion[5]{};
    uint16_t exif_color_space = 0, exif_sensing_method = 0;
    uint8_t exif_scene_type = 0;
    uint16_t exif_exposure_mode = 0, exif_focal_length_35mm = 0, sceneCaptureType = 0;
    char interopIndex[4]{}, interopVersion[4]{};
    int32_t jpegQuality = 0;
    KV extraParams;
};

// The parts of a HEIF picture, which the client encodes. What a receiver closed or freed it sets to -1 or null here;
// the sender ends the rest after the callback (exifBuffer with free, debugData as a traced block).
struct VYNHeifInfo {
    mutable int32_t fd = -1;
    mutable uint8_t* exifBuffer = nullptr;
    uint32_t exifSize = 0;
    mutable uint8_t* debugData = nullptr;
    uint32_t debugSize = 0;
};

// One result of a data callback. Buffers, blocks and lists that it names stay valid until the callback returns.
struct callback_data_t {
    image_info_t image;
    int32_t codecSize = 0;
    int32_t rotation = 90;
    int64_t timeStamp = 0;  // the identity of the capture
    int64_t appAlgoFlag = 0;
    rect_info_t cropRect;
    __tag_rect originCropRect;
    std::string zoomSize;
    uint32_t superTextWidth = 0, superTextHeight = 0;
    bool superTextSizeChanged = false;
    std::vector<image_info_t>* pInputImages = nullptr;
    const KV* pDecisionResult = nullptr;
    ProcessDataResult previewResult;
    std::string pipelineName = "pipeline_default";
    uint32_t imageHeight = 0, imageWidth = 0;
    uint64_t outputFormat = 0;  // 0 JPEG, 1 HEIF, 2 DNG or raw
    VYNExifData exifData;
    VYNHeifInfo heifInfo;
    uint32_t noiseReductionStrength = 0;
    int64_t refTimestamp = -1, coverTimestamp = -1;
    KV params;
    bool packFlag = true;
};

// msgType is a CallBackMsgType. For preview frames context is a DataCallbackContext, else null; params is empty.
using VYNDataCallback = void (*)(int msgType, const std::vector<callback_data_t>& results, void* context,
                                 const std::vector<params_key_value_t>& params);
using VYNNotifyCallback = void (*)(int type, const std::vector<params_key_value_t>& params);
using VYNBoostCallback = void (*)(int action, int timeoutMs);

// Function objects that travel as addresses in parameter lists: both sides must use these very types.
using QuickWatermarkFunc = std::function<void(slogan_info_v&)>;
using OutputParamsFunc = std::function<void(std::map<std::string, std::vector<std::string>>&)>;

// Beside a preview frame's result. It ends with the callback.
struct DataCallbackContext {
    JavaThreadAttachInfo* attachInfo = nullptr;
    int64_t globalRef = 0;
    int32_t kind = 0;
    KV params;
};

// ---- preview decision

struct decisionInput_info_t {
    int32_t multiCameraMode = 0, cameraId = 0, logicalCameraId = 0;
    const char* captureMode = nullptr;
    int32_t reserved1 = 0, piEnable = 0, tripodEnable = 0;
    float zoomRatio = 0;
    int32_t ultraHighResEnable = 0, scpEnable = 0, filterEnable = 0, neonEnable = 0, mFlowingWaterEnable = 0,
            mFaceBeautyEnable = 0, mSuperRawEnable = 0, mRecordingCapture = 0, mMotionBlurEnable = 0;
    int64_t mAvailableMemory = 0, mTotalMemory = 0, reserved2 = 0;
    VYNParamsHolder* mParamsHolder = nullptr;  // the decision's
    int32_t mPhysicalCameraId = 0;
    std::string mRawValue;
};

struct decisionResult_info_t {
    int32_t mMultiFrameCount = 0;
    std::vector<std::string> mVynAlgoFlag, mVynBurstAlgoFlag;
    int32_t mCaptureEVList[20]{}, mRequestSensorModeList[20]{};
    int64_t mCaptureETList[20]{};
    int32_t mVynDecisionFeatureType = 0, mSuperNightScene = 0, mTurboRwScene = 0, mMetaIndex = 0, mThumbnailIndex = 0,
            mNightTotalExpTime = 0, mTurboFusionNightTotalExpTime = 0, mVynDecisionSceneMode = 0, mCameraId = 0,
            mRequestFormat = 0;
    int32_t mRequestFormatList[20]{};
    int32_t mVynBracketMode = -1;
    int32_t mMFSRFrameCount = 0, mPreCollectFrameCount = 0, mSensorMask[3]{}, mSensorMaskArray[4]{},
            mMasterPipeline = 0, mSupportCaptureZoomFeature = 0;
    int32_t mPreviewZoomFeature = 0, mCaptureNoNeedMatchMeta = 0;
    KV resultVector;
    int32_t mAiShutterEnable = 0, mHighDynamicRangeScene = 0, mIsNeedFlash = 0;
    KV reserveValue;
    bool mRequestMixedFormat = false;
    std::string portraitHDRType = "none";
    int32_t brackeMode = -2;
    int32_t decisionSceneMode = -1, bokehDecision = -1, superNightHdr = -1, superNightBlurless = -1,
            superNightMode = -1, superNightSuperPhoto = -1, mBrightenFrameIndex = -1;
    int32_t mHdrExtendtionType = 0, mTurboRawShutterWaitTime = 0, mFlashTypeList[20]{}, mAlgoCntT = 0, mAlgoCntM = 0;
};

// ---- initialisation and preview work

struct VYNComponent {
    int32_t enable = 0, masterWidth = 0, masterHeight = 0, slaveWidth = 0, slaveHeight = 0, thirdWidth = 0,
            thirdHeight = 0, outputWidth = 0, outputHeight = 0, mFrameSkipCnt = 0;
    std::vector<std::string> algoNodes;
    std::string mPipelineToCopyFrom, mAlgoNodeToCopyFrom, componentName;
    KV reserveValue;
};
struct VYNPipelineConfig {
    VYNComponent components[4];  // preview, video, asd, capture
    int32_t mCameraNum = 0, mIsSeparateStreamForPrevAndVideo = 0;
    KV reserveValue;
};
struct InitParamters {
    uint32_t type = 0;
    camera_metadata* staticMetadata = nullptr;
    KV params;
    KV vendorTags;
};
// Both pointers are borrowed for the call; vendorTags holds names and decimal ids.
struct init_info {
    KV params, vendorTags;
    camera_metadata* staticMetadata = nullptr;
    InitParamters* initParameters = nullptr;
    VYNPipelineConfig pipelineConfig;
};

struct surfaceBufferOps {
    ANativeWindow* surface = nullptr;
    bool (*getOutBuffer)(void* pipeline, void* node, void* item, bool readOften, bool useInputFormat) = nullptr;
    ANativeWindowBuffer* windowBuffer = nullptr;
    int64_t timestamp = 0;
    int32_t fence = -1;
    uint32_t connection = 0;  // of the window, when the buffer was taken
};

}  // namespace android

using android::__tag_rect;
using android::AiSceneOut;
using android::AlgoFuncType;
using android::AlgoPreviewProcessData;
using android::AlgoType;
using android::ASDPipelineResult;
using android::ASDPipelineResultOld;
using android::ASDResultData;
using android::buffer_info_t;
using android::callback_data_t;
using android::CallBackMsgType;
using android::CameraType;
using android::CropedInfo;
using android::DataCallbackContext;
using android::DataType;
using android::decisionInput_info_t;
using android::decisionResult_info_t;
using android::depth_map_data;
using android::EVType;
using android::exif_rational_t;
using android::image_info_t;
using android::init_info;
using android::InitParamters;
using android::JavaThreadAttachInfo;
using android::KV;
using android::LocalAwbDebugData;
using android::OutputParamsFunc;
using android::params_key_value_t;
using android::PictralData;
using android::PictureSize;
using android::PreviewPipelineEnum;
using android::PreviewPipelineResult;
using android::ProcessDataResult;
using android::ProcessDataResultOld;
using android::QuickWatermarkFunc;
using android::RawImage;
using android::RECT;
using android::rect_info_t;
using android::runtime_info_t;
using android::SATResultData;
using android::slogan_info_t;
using android::slogan_info_v;
using android::SubAlgoType;
using android::surfaceBufferOps;
using android::VYNBoostCallback;
using android::VYNBuffer;
using android::VynBufferDesc;
using android::VYNBufferInfo;
using android::VynBufferPlane;
using android::VynBufferPlanes;
using android::VYNCapMode;
using android::VYNComponent;
using android::VYNData;
using android::VYNDataCallback;
using android::VYNExifData;
using android::VYNHeifInfo;
using android::VYNNotifyCallback;
using android::VYNParamsHolder;
using android::VYNPipelineConfig;
using android::VYNRECT;
using android::VYNVendorTagMap;
using enum android::AlgoFuncType;
using enum android::CallBackMsgType;
using enum android::CameraType;
using enum android::DataType;
using enum android::EVType;
