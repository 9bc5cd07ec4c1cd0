#pragma once

#include <pictral/PictralData.h>
#include <pictral/ProcPipeline.h>
#include <pictral/VYNThreadPool.h>

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

namespace android {

class AutoTimeCalculater;
class VYNCapBufferMgr;
class VYNParalParamMgr;

// The progress of one capture: its work record, its pipelines and the pool they run on. New fields go at the end, since
// companion libraries read it.
class PICTRAL_API AlgoCaptureProcessDataInfo {
public:
    AlgoCaptureProcessDataInfo() = default;
    AlgoCaptureProcessDataInfo(const AlgoCaptureProcessDataInfo&) = delete;
    AlgoCaptureProcessDataInfo& operator=(const AlgoCaptureProcessDataInfo&) = delete;
    virtual ~AlgoCaptureProcessDataInfo();
    void CreateNewThreadPool(unsigned long long captureSequenceId);
    void releaseSimulationInput();

    int64_t identity = 0;  // 0 or negative: known by its sequence id only
    int32_t counter = 1;
    PictralData* mPictralData = nullptr;            // owned
    VYNParalParamMgr* mVYNParalParamMgr = nullptr;  // owned
    VYNCapBufferMgr* mVYNCapBufferMgr = nullptr;    // owned
    bool mCreateNewThreadPool = false;              // mThreadPool is the capture's own
    bool isParallelMode = false;
    VYNThreadPool* mThreadPool = nullptr;
    AutoTimeCalculater* mTotalProcTimer = nullptr;        // owned
    std::vector<pipeline::ProcPipeline> mProcPipelineV;   // waiting
    std::vector<pipeline::ProcPipeline> mReadyPipelines;  // ready, not yet posted
    std::vector<void*> mSimulateBuffers;                  // frames that gave way to recorded ones
    std::vector<void*> mSimulateMetas;
    std::atomic<bool> mStopped{false};
    std::atomic<bool> mCancelSent{false};
    std::set<AlgoType> mRunningAlgoSet;        // all that started
    std::vector<AlgoType> mRunningAlgos;       // started and not yet ended
    std::vector<AlgoType> mRunningCheckAlgos;  // of the interrupt check list, still needed
    std::vector<AlgoType> mStoppedAlgos;
    bool mStartNextJob = false;

    std::atomic<bool> mDelivered{false};  // a result of this capture went to the client
    std::set<AlgoType> mCancelledAlgos;   // told to cancel; the end of the capture takes it back
    int mPostedJobs = 0;                  // jobs on the pool that have not ended, under mJobsMutex
    std::mutex mJobsMutex;
    std::condition_variable mJobsDone;
    int mReprocessStage = 0;  // 1 from the end of a two-stage capture's first stage; changes under the data mutex
    bool mCapVisualEnable = false;
    bool mSecondStageRuns = false;  // its frames come one by one
    bool mInAlgoRegistry = false;   // AlgoInterface knows it, too, and deletes it
    // What a second stage begins with, from the first one's processing until its first frame; under the data mutex.
    std::optional<PictralHead> mSecondStage;
};

}  // namespace android
using android::AlgoCaptureProcessDataInfo;
