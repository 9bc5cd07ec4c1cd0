#pragma once

// The companion algorithm library as the library calls it, which opens /odm/lib64/libquillalgos.so. A companion defines
// the entries it offers with PICTRAL_COMPANION_API; a missing entry or a null word means that it does not offer the
// operation.

#include <pictral/PictralData.h>
#include <pictral/ProcPipeline.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace android {

class AlgoCaptureProcessDataInfo;
class IVYNDeferJobGoverner;
class VYNAlgoNode;
class VYNAlgoPipeline;

constexpr int kAlgoTableSize = 93;  // types 0 to 92
constexpr int kAlgoTypeCount = 94;  // of the user counts

// One record for all algorithms of a capture; each writes its two estimates.
struct AlgoCost {
    uint32_t mainStride, mainHeight, otherStride, otherHeight, frameCount;
    uint32_t timeOut, memoryOut, zero;
    PictralData* record;
};

struct AlgoInterfaceFunc {  // entry index: AlgoType
    uintptr_t type;
    int (*init)(PictralData*);
    int (*uninit)(PictralData*);
    int (*preprocess)(PictralData*,
                      void (*done)(PictralData*));  // gives the base index; calls a given done exactly once
    int (*process)(PictralData*);                   // 0 or an error code
    int (*cancel)(PictralData*);                    // reads "algo_cancel_status"; any thread
    void (*costEstimate)(AlgoCost*);
    int (*refInit)(PictralData*);
    int (*refUninit)(PictralData*);
    int (*refPreProcess)(PictralData*);
    int (*refProcess)(PictralData*);
    int (*refProcessTexture)(PictralData*);
    int (*auxInit)(PictralData*);
    int (*auxUninit)(PictralData*);
    int (*pipelineInit)(PictralData*);
    int (*pipelineUninit)(PictralData*);
    int (*addSerialUser)(PictralData*);
    int (*deferJobProcess)(PictralData*);
    int (*releaseStopped)(PictralData*);
};
static_assert(sizeof(AlgoInterfaceFunc) == 152 && sizeof(AlgoCost) == 40);

struct IPUAlgoInterfaceFunc {
    uintptr_t type;
    void (*init)(std::shared_ptr<VYNParamsHolder>);
    void (*uninit)(std::shared_ptr<VYNParamsHolder>);
    int (*process)(std::shared_ptr<VYNParamsHolder>);
};
static_assert(sizeof(IPUAlgoInterfaceFunc) == 32);

// The companion's view of a client: it is asked at every decision and capture. remapInputImages and needSendFrameToAlgo
// are called without the manager lock, the others under it (but for beforeProcess and afterProcess on a worker).
class AlgoClient {
public:
    virtual ~AlgoClient() = default;
    virtual int init(PictralData*, VYNCapMode, std::map<std::string, unsigned>* vendorTags) = 0;
    virtual int onPreviewDecision(decisionResult_info_t*, const void* metadata, decisionInput_info_t*) = 0;
    virtual int onStartCapture(PictralData*) = 0;
    virtual int beforeCapture(VYNParamsHolder*) = 0;
    virtual int onAfterCapture(PictralData*) = 0;
    virtual int beforeProcess(PictralData*) = 0;
    virtual int afterProcess(PictralData*) = 0;
    virtual int remapInputImages(PictralData*) = 0;
    virtual int prepareCapture(VYNParamsHolder*) = 0;
    virtual bool needSendFrameToAlgo(PictralData*) = 0;
    virtual int deinit(const std::vector<params_key_value_t>&) = 0;
};

class PipelineManager {
public:
    virtual ~PipelineManager() = default;
    virtual void getPipelines(PictralData*,
                              std::vector<pipeline::ProcPipeline>* out) = 0;  // appends the capture's pipelines
    virtual void reportUnfinished(std::vector<pipeline::ProcPipeline>*) = 0;  // leaves the list as it is
};

class VYNCaptureAlgoTriggerInterfaceBase {
public:
    virtual ~VYNCaptureAlgoTriggerInterfaceBase() = default;
    virtual void onCaptureStart(PictralData*) = 0;
    virtual void onCaptureEnd(PictralData*) = 0;
    virtual void onDeferJobReady(int64_t sequence, int64_t jobId, int32_t captureMode, int32_t level,
                                 const std::vector<AlgoType>&) = 0;
    virtual void onDeferJobRemoved(int64_t sequence) = 0;
    virtual void onAllDeferJobsRemoved() = 0;
    virtual void setDeferJobGoverner(IVYNDeferJobGoverner*, VYNDataCallback) = 0;  // null, null at teardown
    virtual void beforeUnit(pipeline::ProcPipeline*, int unit, PictralData*) = 0;  // several threads at once
    virtual void afterUnit(pipeline::ProcPipeline*, int unit, PictralData*) = 0;
    virtual void onCaptureRecord(AlgoCaptureProcessDataInfo*) = 0;
};

class CaptureDecision {
public:
    virtual ~CaptureDecision() = default;
    virtual void reserved2() {}
    virtual void reserved3() {}
    virtual void reserved4() {}
    virtual pipeline::ProcPipelineC* topology(PictralData*) = 0;  // null: none
};

// The entries by name.
namespace quillalgos {
using getAlgoWrapperList = int(AlgoInterfaceFunc* table, size_t bytes);
using getIPUAlgoWrapperList = int(std::vector<IPUAlgoInterfaceFunc>* entries);
using ipuHdrConvertRegister = void(std::shared_ptr<VYNParamsHolder>);
using ipuHdrConvertUnregister = void(std::shared_ptr<VYNParamsHolder>);
using ipuHdrConvertProcess = int(std::shared_ptr<VYNParamsHolder>, void*& image);
using InitItfLogInfoFunc = void();
using createClient = AlgoClient*(int captureMode);
using getPipelineInstance = PipelineManager*();
using getAlgoTriggerInstance = VYNCaptureAlgoTriggerInterfaceBase*();
using getSubAlgoInfoById = pipeline::SubAlgoInfo*(SubAlgoType);
using getSubAlgoInfoByMainAlgo = pipeline::SubAlgoInfo*(AlgoType);
using getEachSubAlgoUninit = void(std::map<std::string, int (*)(PictralData*)>* byName);
using checkSubAlgoUnique = int();
using getPreProcCaptureDecision = CaptureDecision*();
// Makes a node and starts it with VYNAlgoNode::init, which takes the item over; the pipeline deletes it. Without a node
// the pipeline stays off.
using createNode = VYNAlgoNode*(std::string name, VYNAlgoPipeline*, AlgoPreviewProcessData*);
using afterProcess = int(PictralData*);
using joinJpeg = int(callback_data_t* main, callback_data_t* text, float vertices[8], int joinParam,
                     AHardwareBuffer* out);
}  // namespace quillalgos

}  // namespace android
using android::AlgoClient;
using android::AlgoCost;
using android::AlgoInterfaceFunc;
using android::CaptureDecision;
using android::IPUAlgoInterfaceFunc;
using android::kAlgoTableSize;
using android::kAlgoTypeCount;
using android::PipelineManager;
using android::VYNCaptureAlgoTriggerInterfaceBase;
