#pragma once

#include <pictral/DeferJobCommands.h>
#include <pictral/DeferJobStatus.h>

#include "deferred/DeferJob.h"
#include "deferred/DeferJobEnv.h"
#include "deferred/DeferJobStrategies.h"
#include "deferred/ManagerHold.h"
#include "deferred/VYNDeferJobGovernerBase.h"
#include "deferred/VYNRefFrameImpl.h"
#include "storage/VYNIOController.h"

#include <atomic>
#include <cstdint>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace android {

class IDeferJobListener;
class IPreProcessorResultCallback;
class VYNPreProcessor;

// Records captures that are to be processed later, keeps them in the job store and replays them one at a time into the
// capture manager. Companion libraries know it by the address of its first base.
//
// Threads: the client's (recording, commands), the job thread, which replays, and the manager's (status). Locks, outer
// first: mRecordMutex, mDiskMutex, mJobMutex, a job's own. The client and the manager are never called with mJobMutex
// held, since ends of live captures take it; the hold on the manager is waited for with none of them.
class VYNDeferJobGoverner : public IVYNDeferJobGoverner, public VYNDeferJobGovernerBase {
public:
    // The manager may be null and must outlive stop().
    VYNDeferJobGoverner(VYNDataCallback data, VYNCaptureManager* manager, int32_t userId, void* algoLibrary);
    ~VYNDeferJobGoverner() override;

    // ---- what became of a replayed job; the manager's threads
    void afterStopped(const std::vector<AlgoType>& algos, PictralData* data) override;
    void afterCanceled(PictralData* data) override;
    void onPostProcess(PictralData* data) override;
    void onProcessDone(PictralData* data) override;
    void onProcessStart(PictralData* data) override;
    void wakeUpForNextJob(PictralData* data) override;

    // ---- the client's threads
    int init(const init_info& info) override;
    void saveInitParams(const init_info& info) override;
    int deInit(const KV& params) override;
    int startCapture(const KV& params, int simulation) override;
    int addFrame(const std::vector<image_info_t>& images, const KV& params) override;
    int processImage(const KV& params, const std::vector<image_info_t>& images, slogan_info_v& watermark,
                     int simulation) override;
    int cancelProcess(const KV& params, const std::vector<image_info_t>& images) override;
    int executeDeferJob(int command, const KV& params, KV& answer) override;
    void notifyJobStatusChanged(RTJobStatus status, const KV& params) override;
    int64_t getCacheMemory() override;
    int getHoldBuffers(int hash) override;
    bool takeManager() override;
    void giveManager() override;
    bool concernsAnotherCapture(const KV& params) override;
    int getNormalDeferJobAmount() override;
    int getBurstDeferJobAmount() override;
    uint32_t captureTimes() override { return mCaptureTimes; }
    void endOpenCapture() override;
    void stop() override;

    // ---- live captures of companion libraries
    int sendStartCapture(const KV& params, int simulation) override;
    int sendProcessImages(const KV& params, const std::vector<image_info_t>& images,
                          const std::vector<std::string>& algos, slogan_info_v& watermark, int simulation) override;
    int sendCancelProcess(const KV& params, const std::vector<image_info_t>& images) override;

private:
    using JobPtr = std::shared_ptr<DeferJob>;
    using Jobs = std::vector<JobPtr>;
    struct Replay;

    // What must wait until no lock is held. It happens in this order when the object goes.
    struct Afterwards {
        explicit Afterwards(VYNDeferJobGoverner& governer) : governer(governer) {}
        ~Afterwards();
        void tell(CallBackMsgType type, std::vector<std::string> pairs);

        VYNDeferJobGoverner& governer;
        std::vector<GivenUpItems> items;
        std::vector<std::pair<CallBackMsgType, std::vector<std::string>>> messages;
    };

    // The parameters that all commands share.
    struct Command {
        Command(int command, const KV& params);
        const int command;
        const KV& params;
        int64_t identity, adjacentIdentity, triggerTimestamp;
        int32_t level;
        int64_t target;  // the job that is meant; 0: none
    };

    // recording
    JobPtr storageJob();
    void checkStartCaptureSequence();
    void dropRecording(const KV& params, Afterwards& after);
    bool concernsAnotherRecording(const KV& params);
    void countLiveCapture();
    void forgetLiveCapture();
    int endCompanionCapture(const KV& params, int result);
    void beginPause();
    bool endPause();  // false: there was none
    void preInitialise(const KV& params, int simulation, int64_t sequence);
    bool isKnownJob(int64_t jobId);
    void decideCacheLimit(const KV& params);
    void preAllocateRaw16Buffers(const CaptureData& capture);
    bool saveRecorded(const JobPtr& job, Afterwards& after);
    void reportLost(const JobPtr& job, Afterwards& after);

    // the store
    void readDeferJobFromDiskIfNeed();
    bool isOTAUpgraded();
    void reportErrorDeferJob(const JobInfo& job, DeferJobFailedReason reason, Afterwards& after);
    JobPtr createDeferJobInstance(const JobInfo& job, bool& isUnknown);
    void getJobInfoFromDisk(KV& answer);
    JobInfo getJobInfoByJobId(int64_t id);
    int32_t getJobCountByJobTypeLocked(int32_t type);
    int32_t getDeferJobAmountLocked();
    bool isDeferJobExist(int64_t jobId);
    void notifyPhotoStateChanged(const KV& params);

    // commands
    int execute(const Command& command, KV& answer);
    int start(const Command& command);
    int pause();
    int resume();
    int stopJobs(const KV& params);
    int executeForceStop(const std::string& stopScene, int64_t triggerIdentity);
    int forceWrite(const KV& params);
    bool hasUnwrittenJob();  // which would go with the process
    void deleteData(const Command& command);
    void getNumber(KV& answer);
    std::string errorJobs();

    // scheduling; those named "Locked" need mJobMutex
    int executeStart(const JobInfo& request, int64_t triggerTimestamp, int32_t level, int64_t adjacentIdentity);
    int updateReadyJobLocked(const JobInfo& request, int64_t triggerTimestamp, int32_t level, int64_t adjacentIdentity);
    void setReadyJobLocked(const JobPtr& job);
    bool allowNextJobLocked();
    bool isInManagerLocked(int64_t jobId);
    bool mayJoinLocked(const DeferJob& next);
    JobPtr getReadyJobLocked();
    void setParallelJobInfoLocked(DeferJob& job);
    JobPtr getJobFromExecutingJobsLocked(int64_t jobId, int64_t sequence);
    JobPtr findJobLocked(int64_t jobId);
    void forgetHistoryLocked();
    void deferJobRoutine();

    // replay and its end
    void doOneJob(const JobPtr& job);
    void handleLoadError(int32_t error, const JobPtr& job);
    void endUnprocessed(int64_t jobId, int64_t sequence, const std::string* stoppedAlgos);
    void saveCacheJobLocked(const JobPtr& job, Afterwards& after);
    void removeExecutingLocked(const JobPtr& job);
    int executeFinal(int64_t jobId, const std::string& saveFailure);
    void putBackLeftJobs();

    const VYNDataCallback mDataCallback;
    VYNCaptureManager* const mpCaptureManager;
    const std::string mStoragePath;

    ManagerHold mHold;
    std::atomic<bool> mCompanionHolds{false};  // for a live capture of its own, which one of its calls will end
    DeferJobEnv mEnv;
    std::unique_ptr<VYNIOController> mpVYNIOController;
    std::unique_ptr<DeferJobLoader> mpJobLoader;
    std::unique_ptr<VYNRefFrameImpl> mpRefFrameImpl;  // under mRecordMutex
    VYNPreProcessor* mpPreProcessor = nullptr;        // owned; null when it is disabled, as are the next two
    IDeferJobListener* mpDeferJobListener = nullptr;
    IPreProcessorResultCallback* mpPreProcessResultCallback = nullptr;

    std::mutex mRecordMutex;       // one call of a recorded capture at a time; over the next five
    JobPtr mpStorageJob;           // the one being recorded
    int64_t mStartIdentity = 0;    // which it has until its first frame
    int64_t mGivenUpIdentity = 0;  // of the last one that was cancelled, whose frames may still come
    bool mIsBurst = false;
    bool mForceStart = false;
    std::future<void> mPreAllocation;
    std::atomic<bool> mAppStartCaptureArrived{false};  // a capture was started, and not yet requested or cancelled
    std::atomic<int64_t> mLiveIdentity{0};             // of the live one that has the manager, if its start told
    std::atomic<bool> mLiveIsCompanions{false};        // that one, until the client starts another
    std::atomic<bool> mCancelRunning{false};
    std::atomic<uint64_t> mMemSize{0};  // frame bytes of the capture being recorded
    std::atomic<uint32_t> mCaptureTimes{0};

    std::mutex mDiskMutex;  // while the stored jobs are read, which happens once
    std::atomic<bool> mDiskJobsLoaded{false};

    std::mutex mJobMutex;  // over the members below
    std::condition_variable mJobCond;
    Jobs mJobs;         // all that are recorded or stored, in their order
    Jobs mReadyJobs;    // the next ones, at most two
    Jobs mExecuteJobs;  // taken by the job thread, and not yet finished
    // Identities of replays and preparations that the manager is still ending, by the sequence number of their job.
    std::map<int64_t, int64_t> mEndingCaptures;
    std::map<DeferJobFailedReason, std::vector<int64_t>> mErrorJobs;
    DeferJobHistory mHistory;
    int64_t mJobSequence = 0;
    int32_t mRtJobCount = 0;  // live captures that are not processed yet
    std::string mStopScene;
    int64_t mStopBeginTime = 0;  // ms
    bool mStopped = false;

    std::atomic<bool> mPaused{false};
    std::atomic<int64_t> mPreloadedJobId{-1};  // read ahead by the store, which no command asks for
    std::thread mDeferJobExeuteThread;
};

bool isSingleBurstShot(const KV& params);

}  // namespace android
using android::VYNDeferJobGoverner;
