#pragma once

#include <pictral/VYNParamsHolder.h>
#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <shared_mutex>
#include <string>
#include <vector>

namespace android {

class AlgoInterface;
class VYNPreProcessorResult;

constexpr int kMaxInputFrames = 24;

// ---- side records of a result. Those with a destructor own their blocks and buffers and cannot be copied.

struct LocalHDRData {
    float metaVersion;
    int32_t gainMapWidth, gainMapHeight;
    float luxModelGate, faceRatio, luxIndex, maxRatio, forcedEdrScale;
    int32_t isFrontCamera;
    float hdrRatio;
    uint8_t reserved[104];
};
static_assert(sizeof(LocalHDRData) == 144);

struct PICTRAL_API LocalHDRInfo {
    uint8_t localHdrValid = 0, asUltraHdr = 0;
    AHardwareBuffer* linearMaskBuffer = nullptr;
    AHardwareBuffer* gainMapBuffer = nullptr;
    AHardwareBuffer* srcLinearMaskBuffer = nullptr;
    VYNBuffer* linearMaskEncodingBuffer = nullptr;
    VYNBuffer* srcLinearMaskEncodingBuffer = nullptr;
    LocalHDRData localHdrData{};
    int32_t processResult = 0;
    rect_info_t cropRect;
    int32_t state = 0;       // 2: bypassed
    float gainMapRatio = 0;  // how much brighter the gain map makes the picture; 0: as the latest one of the process

    LocalHDRInfo() = default;
    LocalHDRInfo(const LocalHDRInfo&) = delete;
    LocalHDRInfo& operator=(const LocalHDRInfo&) = delete;
    ~LocalHDRInfo() { reset(); }
    void reset();
    // For a picture that keeps only a part: its edges, counted in parts of the whole.
    void cropMaps(float left, float top, float right, float bottom);
};

struct RearDepthData {
    uint8_t bytes[27260]{};
    void reset() { *this = RearDepthData(); }
};
static_assert(sizeof(RearDepthData) == 27260);

struct PICTRAL_API RearDepthInfo {
    void* depth = nullptr;
    uint32_t depthSize = 0;
    void* spotlight = nullptr;
    uint32_t spotlightSize = 0;
    RearDepthData config;

    RearDepthInfo() = default;
    RearDepthInfo(const RearDepthInfo&) = delete;
    RearDepthInfo& operator=(const RearDepthInfo&) = delete;
    ~RearDepthInfo();
};

struct FrontDepthConfig {
    uint8_t bytes[544]{};
};
static_assert(sizeof(FrontDepthConfig) == 544);
struct SizedBlock {
    void* data = nullptr;
    uint32_t size = 0;
};
struct PICTRAL_API FrontDepthInfo {
    SizedBlock depth, segment, hairMask, matteInfo, negEvImage;
    FrontDepthConfig config;

    FrontDepthInfo() = default;
    FrontDepthInfo(const FrontDepthInfo&) = delete;
    FrontDepthInfo& operator=(const FrontDepthInfo&) = delete;
    ~FrontDepthInfo();
};

struct GainmapMetadata {
    float version, ratioMin[3], ratioMax[3], gamma[3], epsilonSdr[3], epsilonHdr[3], displayRatioSdr, displayRatioHdr,
        scale;
    int32_t baseImageType;
};
static_assert(sizeof(GainmapMetadata) == 80);

struct HdrTransformData {
    float first;
    uint8_t bytes[2160];
};
static_assert(sizeof(HdrTransformData) == 2164);

struct PICTRAL_API UltraHDRGainmap {
    buffer_info_t* image = nullptr;  // its pixels come from malloc
    VYNData* pEncodedBuffer = nullptr;
    GainmapMetadata* metadata = nullptr;

    UltraHDRGainmap() = default;
    UltraHDRGainmap(UltraHDRGainmap&& other) noexcept;
    UltraHDRGainmap& operator=(UltraHDRGainmap&& other) noexcept;
    ~UltraHDRGainmap();
};

struct PICTRAL_API UltraHDRInfo {
    AHardwareBuffer* nv21Image = nullptr;
    AHardwareBuffer* p010Image = nullptr;
    VYNData jpegrData;
    UltraHDRGainmap* pGainmap = nullptr;
    HdrTransformData* hdrTransformData = nullptr;

    UltraHDRInfo() = default;
    UltraHDRInfo(const UltraHDRInfo&) = delete;
    UltraHDRInfo& operator=(const UltraHDRInfo&) = delete;
    ~UltraHDRInfo();
};

struct GroupPhotoInfo {
    uint8_t body[81220];
    int32_t state;
    uint32_t iso, reserved;
};
static_assert(sizeof(GroupPhotoInfo) == 81232);

struct CaptureSideData {
    void* faceLandmarkResult = nullptr;  // borrowed
};

struct WatermarkCaptureImage {
    AHardwareBuffer* image = nullptr;
    VYNData encoded;
    struct Info {
        uint32_t format, width, height, stride, scanline;
    } info{};
};
static_assert(sizeof(WatermarkCaptureImage::Info) == 20);

struct WatermarkMasterInfo {
    uint32_t head = 0;
    std::string text1, text2, text3;
    uint16_t value = 0;
    uint8_t tail[2][16]{};
};
// The list of a record owns the image (a buffer) and the encoded stream of each element.
struct WatermarkOverlayElement {
    uint32_t head = 0;
    std::vector<uint8_t> dataA;
    uint8_t fixed[16]{};
    std::vector<uint8_t> dataB;
    uint32_t tail = 0;
    AHardwareBuffer* image = nullptr;
    VYNData encoded;
    UltraHDRGainmap gainmap;
};

struct FbParam {  // face-beauty parameters, sent byte for byte
    float one;
    uint8_t reserved0[8];
    uint32_t captureMode;
    int32_t cameraId, logicCameraId;
    int32_t sensitivity;
    float colorTemperature;
    uint32_t zero;
    uint8_t reserved1[4];
    float zoomRatio, faceLumaRatio;
    uint8_t reserved2[4];
    uint32_t extra;
    char sensorName[32];
};
static_assert(sizeof(FbParam) == 88 && offsetof(FbParam, sensorName) == 56);

struct StatsDebugData {
    uint32_t size = 0;
    uint8_t* data = nullptr;
    KV parts;
};

struct StepTime {
    std::string name;
    uint32_t start = 0, end = 0;
};

// A frame that went to the algorithms ahead of its capture.
struct PreSentFrame {
    AHardwareBuffer* imageBuffer = nullptr;
    camera_metadata* logicMetadata = nullptr;
    camera_metadata* physicMetadata = nullptr;
    int64_t frameId = 0;
    int32_t index = 0;
    uint32_t reserved = 0;
};

// ---- the work record

// What the start of a capture already knows. The capture record takes it over as a whole.
struct PictralHead {
    int32_t frameIndex = 0;
    int64_t identity = 0;
    int64_t appAlgoFlag = 0;
    VYNCapMode capMode{};
    int32_t cameraId = 0;  // 1: front
    int32_t logicCameraId = 0;
    int32_t physicCameraId = 0;
    int32_t metaIndex = 0;  // the base frame
    uint64_t captureSequenceId = 0;
};

enum InputOwner { OWNS_ALL, OWNS_NOTHING };

// The work record of one capture. It belongs to whoever holds the command that carries it, owns what its input slots
// name (unless inputOwner says otherwise) and can be destroyed at any time. recordMutex guards stepTimes and is held
// shared while the record is copied; the jobs of a parallel capture share the record, kept off the same slots by their
// dependencies.
class PICTRAL_API PictralData : public PictralHead {
public:
    PictralData() = default;
    // A view of the source's inputs with a copy of its parameters; empty for null.
    explicit PictralData(PictralData* source);
    PictralData(const PictralData&) = delete;
    PictralData& operator=(const PictralData&) = delete;
    ~PictralData();

    // Parameter of the record's holder; the default also without a holder.
    template <ParamNumber T>
    T param(const std::string& key, T def) const {
        return pParamsHolder ? pParamsHolder->get<T>(key, def) : def;
    }
    std::string param(const std::string& key) const { return pParamsHolder ? pParamsHolder->get(key) : std::string(); }

    void allocSideRecords();         // sideData, pRearDepth, pFrontDepth, pLocalHDRInfo, pSrcUltraHDRInfo
    void clearInputs();              // forgets all slots and metadata without release
    bool cloneInputs();              // replaces all buffers and metadata by copies of its own; false: some are missing
    void releaseInputBuffer(int i);  // releases what the slot owns, forgets the rest
    void reset();                    // deletes the side records

    // inputs
    int32_t frameNum = 0;  // of a start or frame record: frames expected
    InputOwner inputOwner = OWNS_ALL;
    VYNBufferInfo vynInputBuff[kMaxInputFrames];
    camera_metadata* logicMetadata[kMaxInputFrames]{};
    camera_metadata* physicMetadata[kMaxInputFrames]{};
    std::vector<image_info_t> appInputImages;        // the client's images, borrowed
    std::vector<image_info_t> appInputImagesClosed;  // of these, those already given back
    std::vector<int32_t> heldImageHashes;
    std::vector<VynBufferDesc> bufferDescs;
    std::vector<PreSentFrame> preSentFrames;

    // camera data and algorithms
    camera_metadata* staticMetadata = nullptr;  // borrowed
    camera_metadata* resultMetadata = nullptr;  // borrowed
    std::map<std::string, uint32_t>* pVendorTAG = nullptr;
    std::map<std::string, uint32_t>* pVendorTAGExt = nullptr;
    VYNParamsHolder* pParamsHolder = nullptr;  // owned
    std::vector<AlgoType> algoFlag;            // the algorithms to run, in order
    AlgoInterface* pAlgoInterface = nullptr;
    void* ispDeviceMgr = nullptr;
    uint32_t totalTimeEstimate = 0, singleAlgoMaxRunMem = 0;
    int32_t mfnrFrameNum = 0;
    int32_t hdrDecisionIndex = -1;
    bool capModeDeinitDone = false;
    KV algoErrors;
    std::vector<StepTime> stepTimes;
    mutable std::shared_mutex recordMutex;

    // scene, watermark, crop
    ProcessDataResult previewResult;
    slogan_info_v sloganInfo;  // owns the blocks that it names
    rect_info_t cropRect;
    __tag_rect upscaleRect;
    depth_map_data depthMap;  // owns its buffer

    // output
    uint32_t codecSize = 0;
    int32_t noiseReductionFlag = 0;
    uint32_t outputCount = 0;
    AHardwareBuffer* superTextImage = nullptr;
    int32_t superTextJoinParam = 0;
    RawImage* rawImage = nullptr;  // unlocked at the end when its data is set
    StatsDebugData statsDebugData;
    std::shared_ptr<VYNPreProcessorResult> preProcResult;

    // side data of the result; blocks are traced and owned
    CaptureSideData* sideData = nullptr;
    LocalHDRInfo* pLocalHDRInfo = nullptr;
    int32_t srcImageCropRegion[5]{};
    uint32_t finalOutWidth = 0, finalOutHeight = 0;  // sent as one block: keep them adjacent
    RearDepthInfo* pRearDepth = nullptr;
    FrontDepthInfo* pFrontDepth = nullptr;
    void* filterData = nullptr;
    uint32_t filterDataSize = 0;
    WatermarkCaptureImage watermarkCaptureImage;
    uint64_t watermarkImageSize = 0;
    void* watermarkImage = nullptr;
    uint8_t watermarkConfig[20]{};
    struct WatermarkColorInfo {
        float first;
        uint8_t bytes[68];
    } watermarkColorInfo{};
    void* meshCoord = nullptr;
    uint32_t meshCoordSize = 0;
    uint8_t meshConfig[16]{};
    GroupPhotoInfo* groupInfo = nullptr;
    void* groupPhotoDevInfo = nullptr;  // 100 bytes
    uint8_t* groupPhotoData = nullptr;
    int64_t groupPhotoDataSize = 0;
    uint8_t filterInfo[128]{};
    void* faceRestoreResult = nullptr;  // 264 bytes
    UltraHDRInfo* pSrcUltraHDRInfo = nullptr;
    UltraHDRInfo* pUltraHDRInfo = nullptr;
    void* basicToneInfo = nullptr;  // 8,216 bytes
    void* vignetteTable = nullptr;
    uint32_t vignetteTableSize = 0;
    void* toneLimitTable = nullptr;
    uint32_t toneLimitTableSize = 0;
    FbParam fbParam{};
    uint32_t fbExtra = 0;
    WatermarkMasterInfo watermarkMaster;
    std::vector<WatermarkOverlayElement> watermarkOverlayElements;
};
static_assert(sizeof(PictralData::WatermarkColorInfo) == 72);

}  // namespace android
using android::AlgoInterface;
using android::CaptureSideData;
using android::FbParam;
using android::FrontDepthConfig;
using android::FrontDepthInfo;
using android::GainmapMetadata;
using android::GroupPhotoInfo;
using android::HdrTransformData;
using android::InputOwner;
using android::kMaxInputFrames;
using android::LocalHDRData;
using android::LocalHDRInfo;
using android::PictralHead;
using android::PreSentFrame;
using android::RearDepthData;
using android::RearDepthInfo;
using android::SizedBlock;
using android::StatsDebugData;
using android::StepTime;
using android::UltraHDRGainmap;
using android::UltraHDRInfo;
using android::VYNPreProcessorResult;
using android::WatermarkCaptureImage;
using android::WatermarkMasterInfo;
using android::WatermarkOverlayElement;
using enum android::InputOwner;
