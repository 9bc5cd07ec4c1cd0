#pragma once

#include <pictral/VYNParamsHolder.h>
#include <pictral/VYNRecords.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

class VYNAlgoNodeBuffer;
struct ModeConfig;

// The work item of one preview frame, and the carrier of what the preview side asks of its nodes beside that: to begin,
// to stop, to end. Whoever holds it owns it, without a lock: the queue, then a node or the pipeline between nodes.
// Every way out ends in the pipeline's dataCallBack, which tells the client and destroys it.
//
// It owns its parameters, its references on the window and on the window's buffer, and the metadata block that it
// copied. Pictures, the client's metadata, node buffers, configuration and initialisation belong to others.
class PICTRAL_API AlgoPreviewProcessData {
public:
    AlgoPreviewProcessData();
    // For a node or a pipeline that needs an item of its own: the same images and values, but no node buffers, no frame
    // kind and no thread. The window's buffer is named in both; only one of them may give it back.
    explicit AlgoPreviewProcessData(const AlgoPreviewProcessData* other);
    AlgoPreviewProcessData(const AlgoPreviewProcessData&) = delete;
    AlgoPreviewProcessData& operator=(const AlgoPreviewProcessData&) = delete;
    ~AlgoPreviewProcessData();

    // Parameter of the item's holder; the default also without a holder.
    template <ParamNumber T>
    T param(const std::string& key, T def) const {
        return pParamsHolder ? pParamsHolder->get<T>(key, def) : def;
    }
    std::string param(const std::string& key) const { return pParamsHolder ? pParamsHolder->get(key) : std::string(); }

    // The image that the nodes work on: that of the camera in use, else the first; null without images.
    image_info_t* mainImage();
    camera_metadata* metadata() const;  // of the first HAL image; null without

    void setWindow(ANativeWindow* window);        // takes a reference; null: none
    void forgetWindowBuffer();                    // without giving it back to the window
    void setSlogan(const slogan_info_t& slogan);  // with bytes of its own when they are marked as copied
    // The images for the nodes get a copy of the client's metadata, which may be given back or written meanwhile.
    void copyMetadata();
    // Gives back the metadata buffer that the item locked; nothing the second time.
    void unlockMetaBuffer();

    int32_t frameIndex = -1;
    int64_t identity = 0;  // the timestamp of the request
    VYNCapMode capMode{};
    int32_t cameraId = 0;  // 1: front
    int32_t logicCameraId = 0;
    int32_t physicCameraId = 0;
    std::vector<image_info_t> inputImages;     // as the client sent them
    std::vector<image_info_t> halInputImages;  // what the next node reads
    std::vector<image_info_t> outputImages;    // the first is the picture, others go with it
    camera_metadata* staticMetadata = nullptr;
    const VYNVendorTagMap* pVendorTAG = nullptr;
    void* opaqueRef = nullptr;  // for companions
    std::vector<VYNAlgoNodeBuffer*> nodeBuffers;
    slogan_info_t sloganInfo;
    surfaceBufferOps surfaceOps;
    int32_t masterWidth = 0, masterHeight = 0;  // of an initialisation
    int32_t pipelineIdxToRun = PREVIEW_PIPELINE_DEFAULT;
    int32_t defaultCopyPipelineIdx = PREVIEW_PIPELINE_DEFAULT;  // is offered a copy; default: none
    int32_t frameKind = 0;                                      // PreviewFrameKind
    JavaThreadAttachInfo* attachInfo = nullptr;                 // of the thread that calls the client
    int64_t appAlgoFlag = 0;
    int32_t previewCallbackType = 0;  // 0: the result carries the picture; 1: it goes to the window
    int32_t processFlag = 1;          // 0: goes with a stop
    ModeConfig* pModeConfig = nullptr;
    ProcessDataResult previewResult;
    int32_t videoRecordingStatus = 1;
    VYNParamsHolder* pParamsHolder = nullptr;
    InitParamters* pInitParameters = nullptr;
    std::vector<std::string> requestStrings;  // of captures only
    KV requestParams;

    // ---- not copied
    AHardwareBuffer* lockedMetaBuffer = nullptr;
    AHardwareBuffer* surfaceBuffer = nullptr;  // with a reference: what surfaceOps.windowBuffer names may be gone
    camera_metadata* ownMetadata = nullptr;
    bool inFlight = false;                 // the video pipeline waits for this frame before it ends
    AHardwareBuffer* nodeInput = nullptr;  // what the node at work got: the picture, should it fail

private:
    void useMetadata(camera_metadata* from, camera_metadata* to);
};

enum PreviewFrameKind : int32_t { PREVIEW_FRAME = 0, PREVIEW_FRAME_UNUSED = 1, PREVIEW_FRAME_VIDEO_END = 2 };

}  // namespace android
using android::AlgoPreviewProcessData;
using android::PreviewFrameKind;
using enum android::PreviewFrameKind;
