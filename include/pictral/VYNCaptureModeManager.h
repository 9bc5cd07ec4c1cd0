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
#include <optional>
#include <string>
#include <vector>

namespace android {

enum updateType : int32_t { UPDATE_FRAME_ARRIVED = 0, UPDATE_PIPELINE_DONE = 1 };
enum JobStatus : int32_t { JOB_STATUS_PAUSED = 1, JOB_STATUS_RESUMED = 2 };

// One ready pipeline on its way to a worker.
struct ParallelParam {
    PictralData* data = nullptr;
    pipeline::ProcPipeline pipeline;
    void* reserved = nullptr;
    AlgoCaptureProcessDataInfo* progress = nullptr;  // stays until the job has ended
};

// Turns captures into pipelines of algorithm units and runs them as their frames arrive. Commands reach it on the
// capture manager's worker, but the end of a stored capture may run beside it; jobs run on the pools. Locks, outer
// first: the deferred-job mutex, mDispatchMutex, the dependency mutex, mDataInfoMutex; nothing of a companion library
// is called under the last.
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

    // for the planning of a capture's pipelines
    static bool hasPipelines(VYNCapMode mode);
    static int expectedFrames(const PictralData& data);  // images that will come, those of a second camera included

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
    size_t trackedCaptures();  // captures in progress, without those that only wait for their second stage
    bool hasCaptures();        // also one that is only announced
    // The head of the capture that waits for its second stage under the identity, of the newest one for an identity
    // below 1. From then on it counts as in progress.
    std::optional<PictralHead> takeSecondStage(long long identity);

    // jobs
    static void* workRoutineWrapper(void* job, void* manager);
    void* workRoutine(void* job);
    int getProcUnitList(PictralData* data);

    // the end of a capture
    bool endCapture(void* data);
    void cancelProcess(void* data);
    void releaseResource(PictralData& data, std::vector<AlgoInterfaceFunc>& table,
                         const std::vector<std::string>& pendingPipelines);
    int doReleaseCopyFrameIfNeed(PictralData* data);
    int checkErrData(PictralData* data);  // 1: pipelines are awaited, 2: frames, 3: both, 0: neither; -1: no capture
    void cleanUpPipelineDependency(PictralData* data);
    void releaseDebugData(PictralData* data);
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
    void pauseDeferJob();
    void resumeDeferJob();
    void endPause();  // without a word to the client
    void reportDeferJobStatusChange(JobStatus status);
    void stopDeferJob(long long identity, bool stopAllJob);
    void stopOneDeferJob(long long identity);
    bool stopParallelDeferJob(long long identity);
    void schedCapthreadsForDeferJob(PictralData* data);
    AlgoCaptureProcessDataInfo* doDeferJob(long long identity, VYNCapMode mode);  // announces it, before its start
    void dropDeferJob(long long identity);                                        // it did not start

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
    enum DebugMode : int32_t { DEBUG_MODE_DUMP = 1, DEBUG_MODE_SIMULATION = 2, DEBUG_MODE_TIMES = 3 };
    struct PICTRAL_LOCAL PipelineRun;
    struct PICTRAL_LOCAL CaptureEnd;
    using Progress = AlgoCaptureProcessDataInfo;
    using ReleaseFunc = int (*)(PictralData*);

    VYNCaptureModeManager() = default;

    // set-up and algorithms
    void findLibraryEntries();
    void readInterruptList();
    void readForbiddenList();
    pipeline::SubAlgoInfo* infoOf(AlgoType type) const;
    void initForPipelines(PictralData& data, const std::vector<AlgoInterfaceFunc>& table);
    void initForSerialModes(PictralData& data);
    void deinitForSerialModes(PictralData& data, const std::vector<AlgoInterfaceFunc>& table);
    void deinitForPipelines(PictralData& data, const std::vector<AlgoInterfaceFunc>& table);
    // Captures may be processed while the worker counts users.
    static uint32_t serialUsers(unsigned type) { return std::atomic_ref(mSerialInitFlag[type]).load(); }
    ReleaseFunc releaseFuncOf(SubAlgoType type);

    // captures in progress
    Progress* findWithCopy(PictralData* data, const char* caller);  // logs for the caller when there is none
    Progress* openProgress(PictralData& data);
    void choosePool(Progress& progress, uint64_t sequenceId);
    void begin(PictralData& data, bool secondStage);
    void renewCopy(Progress& progress, PictralData& data);
    void addDeferJobParams(PictralData& copy);
    void dispatch(Progress& progress);
    int completePseudoPipeline(PictralData* data, const std::string& name);
    static void waitForJobs(Progress& progress);
    static bool hasJobs(Progress& progress);
    void releaseProgress(Progress* progress);
    void countFrame(Progress& progress, const VYNBufferInfo& slot, int arrivedRole, int masterRole);
    static void takeScene(PictralData& copy, PictralData& from);
    std::vector<pipeline::ProcPipeline> waitingPipelines(Progress& progress);
    void reportUnfinished(Progress& progress);
    void endUnknownCapture(PictralData& data);
    void closeAppImages(PictralData& data);

    // running algorithms
    static bool isOnCheckList(AlgoType algo) { return algo < kAlgoTypeCount && mCheckCancelFlag[algo] != 0; }
    static AlgoType runningAlgo(AlgoType algo, SubAlgoType sub);  // what a unit counts as
    bool ranExemptAlgo(const Progress& progress);
    void cancelAlgos(Progress& progress, const std::vector<AlgoType>& algos);
    void withdrawCancels(Progress& progress);

    int32_t mDisablePipeline = 0;
    int32_t mDebugMode = 0;
    VYNDataCallback mDataCallback = nullptr;
    std::mutex mReleaseFuncMutex;                            // over mUninitAlgoUnitList
    std::map<std::string, ReleaseFunc> mUninitAlgoUnitList;  // by sub-algorithm name
    IVYNDeferJobStatusCallback* mDeferJobStatusCallback = nullptr;
    bool mPauseDeferJob = false;
    // Over mPauseDeferJob and the running-algorithm lists of the captures. No capture's progress goes while it is held.
    std::mutex mDeferJobMutex;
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
using android::JobStatus;
using android::ParallelParam;
using android::updateType;
using android::VYNCaptureModeManager;
using enum android::JobStatus;
using enum android::updateType;
