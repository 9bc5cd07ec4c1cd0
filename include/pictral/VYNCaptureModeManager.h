#pragma once

#include <pictral/AlgoCaptureProcessDataInfo.h>
#include <pictral/AlgoInterface.h>
#include <pictral/DeferJobStatus.h>
#include <pictral/ProcPipeline.h>
#include <pictral/companion/quillalgos.h>

#include <atomic>
#include <condition_variable>
#include <csignal>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace android {

enum updateType : int32_t { UPDATE_FRAME_ARRIVED = 0, UPDATE_PIPELINE_DONE = 1 };
enum JobStatus : int32_t { JOB_STATUS_PAUSED = 1, JOB_STATUS_RESUMED = 2 };
enum CallBackMsgType : int32_t { CALLBACK_MSG_JOB_STATUS = 11 };

// One ready pipeline on its way to a worker.
struct ParallelParam {
    PictralData* data = nullptr;
    pipeline::ProcPipeline pipeline;
    void* reserved = nullptr;
};

// Turns captures into pipelines of algorithm units and runs them as their frames arrive. Commands reach it on the
// capture manager's worker, jobs on the pools. Locks, outer first: the deferred-job mutex, mDispatchMutex, the
// dependency mutex, mDataInfoMutex; nothing of a companion library is called under the last.
class PICTRAL_API VYNCaptureModeManager {
public:
    static VYNCaptureModeManager* getInstance();
    VYNCaptureModeManager(const VYNCaptureModeManager&) = delete;
    VYNCaptureModeManager& operator=(const VYNCaptureModeManager&) = delete;
    virtual ~VYNCaptureModeManager();

    // set-up and algorithms
    void init(void* libHandle, VYNThreadPool* pool, AlgoInterface* algoInterface, VYNDataCallback dataCallback);
    void uninit();
    void doInit(void* data);
    void doDeinit(void* data);
    void algoInit(PictralData* data, unsigned int algoType);
    bool isParalPreInitMode(void* data);
    bool isNeedInitAlgo(void* data, unsigned int algoType);
    static void thirdPartyAlgoTimerFunc(sigval value);

    // start, frames, dispatch
    void startCapture(void* data);
    bool addFrameBuff(void* data);
    bool sendFrameBuff2Algo(void* data);
    AlgoCaptureProcessDataInfo* createCaptureProcessDataIfNeed(long long identity, VYNCapMode mode);
    void Create2ndThreadPool();
    int getPipelinesList(PictralData* data);
    int updateCaptureFrameNum(PictralData* data);
    int getReadyPipelines(PictralData* data);
    int dispatchReadyPipelines(PictralData* data);
    VYNBufferInfo* saveFrame(PictralData* data);
    int updateCaptureParams(PictralData* copy, PictralData* frame);
    AlgoCaptureProcessDataInfo* getAlgoCaptureProcessDataInfoBySeqId(unsigned long long sequenceId);
    AlgoCaptureProcessDataInfo* getAlgoCaptureProcessDataInfo(PictralData* data);
    AlgoCaptureProcessDataInfo* getAlgoCaptureProcessDataInfo(long long identity);
    int updatePipeline(PictralData* data, updateType type, pipeline::DataFrame* frame,
                       pipeline::ProcPipeline* finished);
    bool isReprocCapture(PictralData* data);
    bool checkDependency(pipeline::ProcPipeline& pipeline, updateType type, pipeline::DataFrame* frame,
                         pipeline::ProcPipeline* finished);
    int updateDependency(PictralData* data, updateType type, pipeline::DataFrame* frame,
                         pipeline::ProcPipeline* finished);
    size_t trackedCaptures();  // captures in progress

    // jobs
    static void* workRoutineWrapper(void* job, void* manager);
    void* workRoutine(void* job);
    int getProcUnitList(PictralData* data);

    // the end of a capture
    bool endCapture(PictralData* data);
    bool needReprocess(PictralData* data);

    // bypass rules and running algorithms
    bool isBelongToCheckCancelList(pipeline::ProcPipeline* pipeline);
    bool isBelongToForbiddenList(const pipeline::ProcPipeline* pipeline);
    bool isAllowedToBypass(pipeline::ProcPipeline* pipeline);
    void addRunningAlgo(AlgoType algo, SubAlgoType sub, PictralData* data);
    void removeRunningAlgo(AlgoType algo, PictralData* data);
    bool checkRemoveAlgo(AlgoType algo, std::vector<pipeline::ProcPipeline>& pipelines);
    void dumpProcess(int funcType, unsigned algo, const char* stage, PictralData* data, unsigned index);

    // deferred jobs
    void setNotifyDeferJobRunningStatusCallback(IVYNDeferJobStatusCallback* callback);
    IVYNDeferJobStatusCallback* getDeferJobStatusCallback() { return mDeferJobStatusCallback; }
    void pauseDeferJob();
    void resumeDeferJob();
    void reportDeferJobStatusChange(JobStatus status);
    void callbackToApp(CallBackMsgType type, std::vector<std::string>* result,
                       std::map<std::string, std::vector<std::string>>* out);
    void stopDeferJob(long long identity, bool stopAllJob);
    void stopOneDeferJob(long long identity);
    bool stopParallelDeferJob(long long identity);
    void schedCapthreadsForDeferJob(PictralData* data);
    AlgoCaptureProcessDataInfo* doDeferJob(long long identity, VYNCapMode mode);

    // simulation input
    int loadSimulateData(PictralData* data);
    int loadSimulateBuffer(PictralData* data, int index);
    int loadSimulateMeta(PictralData* data, int index);

    static uint32_t mInitFlag[kAlgoTypeCount];         // users of an algorithm's pipeline initialisation
    static uint32_t mSerialInitFlag[kAlgoTypeCount];   // users of its serial initialisation
    static uint32_t mCheckCancelFlag[kAlgoTypeCount];  // 1: on the interrupt check list
    static std::vector<std::string> mBypassForbiddenList;
    static const char* const SECOND_CAP_MGR_THREAD_POOL_TAG;

private:
    VYNCaptureModeManager() = default;

    int32_t mDisablePipeline = 0;
    int32_t mDebugMode = 0;
    std::atomic<bool> mCapVisualEnable{false};
    VYNDataCallback mDataCallback = nullptr;
    std::map<std::string, int (*)(PictralData*)> mUninitAlgoUnitList;  // release functions by sub-algorithm name
    IVYNDeferJobStatusCallback* mDeferJobStatusCallback = nullptr;
    bool mPauseDeferJob = false;
    std::mutex mDeferJobMutex;  // over mPauseDeferJob and the running-algorithm lists of the captures
    std::condition_variable mDeferJobCond;
    DeferJobSchedGroupFlag mDeferJobSchedGroupFlag;
    VYNThreadPool* mpThreadMgr = nullptr;     // the capture manager's
    VYNThreadPool* mp2ndThreadMgr = nullptr;  // owned, made on demand
    std::mutex mDependencyMutex;              // held by updateDependency only
    void* mLibHandle = nullptr;
    quillalgos::getPipelineInstance* mGetPipelineInstance = nullptr;
    quillalgos::getSubAlgoInfoById* mGetSubAlgoInfoById = nullptr;
    quillalgos::getSubAlgoInfoByMainAlgo* mGetSubAlgoInfoByMainAlgo = nullptr;
    quillalgos::getEachSubAlgoUninit* mGetEachSubAlgoUninit = nullptr;
    std::mutex mDataInfoMutex;  // over the two maps
    std::map<uint64_t, AlgoCaptureProcessDataInfo*> mDataInfoBySeqIdMap;
    std::map<int64_t, AlgoCaptureProcessDataInfo*> mAlgoCaptureProcessDataInfoMap;
    std::mutex mDispatchMutex;  // over each dependency update together with the dispatch that follows it
    AlgoInterface* mAlgoInterfacePtr = nullptr;
    PipelineManager* mPipelineMgrPtr = nullptr;  // the companion's
};

}  // namespace android
using android::CallBackMsgType;
using android::JobStatus;
using android::ParallelParam;
using android::updateType;
using android::VYNCaptureModeManager;
using enum android::JobStatus;
using enum android::updateType;
