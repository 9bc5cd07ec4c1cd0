#pragma once

#include <pictral/PictralData.h>
#include <pictral/VYNThreadPool.h>

#include "base/VYNTimer.h"
#include "manager/CaptureManagerGround.h"

#include <atomic>
#include <csignal>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>
#include <utility>
#include <vector>

namespace android {

class AutoTimeCalculater;
class PreviewDecisionInput;
class VYNCaptureModeManager;
class VYNRefFrameProcessor;
class VYNRefFrameSelector;

// The capture manager of versions 5 and 6: every call becomes a command that its worker "vynRoutine" handles. Calls
// come from the client's thread and from those of companions that take captures; timer callbacks, pool threads and the
// worker join in. Locks: m_callMutex, m_clientMutex, then m_cacheMutex or m_idleMutex, then the queue's mutex or
// m_timerMutex; m_memMutex alone; m_stateMutex innermost.
class VYNCaptureManager : public CaptureManagerGround {
public:
    VYNCaptureManager(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback event, void* libHandle,
                      bool needClient);
    ~VYNCaptureManager() override;

    // ---- worker
    static void* vynRoutine(void* manager);
    int onStartVyn(VYNCaptureManager* manager);
    bool isIdle();
    VYNCaptureModeManager* getCapModeManager() { return m_capModeMgr; }
    AlgoInterface* getAlgoInterface() { return m_algoInterface; }
    VYNRefFrameSelector* getRefFrameSelector();
    VYNRefFrameProcessor* getRefFrameProcessor();
    void* getISPDeviceMgr();
    VYNPulvane* getBoostClient() { return m_pulvane; }
    VYNVendorTagMap* getVendorTAG() { return &m_vendorTagMap; }
    int remapInputImages(PictralData* data);
    void adjustInputSeq(PictralData* data);
    bool supportByExtension(std::string name, char list[][128], int count);
    void setNotifyDeferJobRunningStatusCallback(IVYNDeferJobStatusCallback* callback);
    void pauseDeferJob();
    void resumeDeferJob();
    void stopDeferJob(long long jobId, bool all);
    void doDeferJob(long long jobId, VYNCapMode mode);  // before its start
    void dropDeferJob(long long jobId);                 // after a refused one
    void endCaptures();                                 // those that are still open, without pictures
    void useDeferJobSettings(const KV& initParams);     // for the stored captures that start from now on

    // ---- initialisation, teardown and timers
    void init(const init_info& info) override;
    void deinit(const KV& params) override;
    void deinit(const KV& params, bool delay, std::mutex* mutex);
    int stop(int type, const KV& params) override;
    void pushDeinitParams(PictralData* data);
    PictralData* popDeinitParams();  // the front record, which stays in the queue
    void removeFrontDeinitParams();
    void vynTimerCreate(int type, void (*expiry)(sigval), int seconds, void* data);
    void vynTimerReset(int type, int seconds, bool unused);
    void vynTimerDelete(int type);
    static void onUninitTimeOut(sigval value);
    static void onDeferUnitTimeOut(sigval value);
    void setTimerSkipMode();
    bool isTimerSkipMode(VYNCapMode mode);
    int getAlgoUninitDelayTime() { return m_algoUninitDelayTime; }

    // ---- start and frames
    int startCapture(const KV& params, int simulation) override { return startCapture(params, simulation, false); }
    // A companion's capture leaves a burst of the client as it is, whose later pictures have no start.
    int startCapture(const KV& params, int simulation, bool isCompanions);
    int addFrameBuff(const KV& params, const std::vector<image_info_t>& images) override;
    // What takes long of a frame that is known before its capture may begin: the value for its "frame_sharpness".
    std::string scoreFrame(const KV& params, const image_info_t& image);
    int getCaptureFrameNum(PictralData* data);
    bool needCallAddFrame(PictralData* data);
    // What the capture does without, as its own parameters say, or else the initialisation: the client's last one for a
    // capture that is only recorded.
    std::string disabledAlgosOf(const PictralData& record, bool isRecorded);
    int onStartCapture(PictralData* data);
    int fillProcParamParallel(PictralData* frame, const std::vector<image_info_t>& images, PictralData* capture,
                              bool deferred, int rearSelfMode);
    void checkInputImage(PictralData* data, const std::vector<image_info_t>& images);
    void covertMSB2LSB(uint32_t format, AHardwareBuffer* buffer);
    bool needGetSharpness(PictralData* data);
    void backupMetadata(PictralData* to, int toIndex, PictralData* from, int fromIndex, bool deferred);
    bool needBackupMetadata(PictralData* data, int unused1, int unused2);
    void releaseBackupedMetaData(PictralData* data);
    void updateOrientation(PictralData* frame, PictralData* capture, camera_metadata* metadata,
                           camera_metadata* staticMetadata);

    // ---- request and processing
    int processImages(const KV& params, const std::vector<image_info_t>& images, const std::vector<std::string>& algos,
                      slogan_info_v& watermark, int simulation) override;
    int cancelProcess(const KV& params, const std::vector<image_info_t>& images) override;
    int doProcessImages(const KV& params, const std::vector<image_info_t>& images,
                        const std::vector<std::string>& algos, slogan_info_v& watermark, bool cancel);
    static void algoPreProcessCallback(PictralData* data);
    void remapImageAndTdata(PictralData* data, bool isBorrowed = false);
    void remapStoredInputs(PictralData* data);  // of a capture that is only stored; its images are borrowed
    bool needAsyncProcess(PictralData* data);
    bool process(PictralData* data);
    int beforeProcess(PictralData* data);
    int afterProcess(PictralData* data);
    int processBitmap(buffer_info_t& bitmap, const KV& params, void* metadata) override;

    // ---- hooks and memory bookkeeping
    int beforeCapture(const KV& params) override;
    int afterCapture(PictralData* data) override;
    int onAfterCapture(PictralData* data);
    void notifyBurstShotStatus(bool started) override;

    // ---- preview decision
    int handlerPreviewMetaArrived(decisionResult_info_t& result, const void* metadata, KV& params) override;
    void appendDecisionResultToVector(decisionResult_info_t& result, const void* metadata, decisionInput_info_t& input,
                                      bool unused, const std::string& captureMode);
    int getPrevieResultByMultiBurstShot(decisionResult_info_t& result, const void* metadata,
                                        decisionInput_info_t& input, bool unused, const std::string& captureMode);
    static void overrideDecisionAlgos(std::vector<std::string>& algos, bool forCapture);

    static VYNCaptureManager* gPme;  // for the timer callbacks
    static PictralData* gProcData;   // carried by VYN_UNINIT_TIMEOUT
    static const char* const CAP_MGR_THREAD_POOL_TAG;

private:
    struct HeldCommand {
        VYNCmdType type;
        RecordPtr data;
    };
    // What an initialisation says about the captures that follow. Deferred jobs have settings of their own, so that
    // their initialisation leaves live captures alone.
    struct Settings {
        VYNCapMode capMode{};
        std::string disabledAlgos;
        bool fromCameraExtension = false;
    };
    // A capture that waits aside while a call is for another one.
    struct OpenCapture {
        RecordPtr record;
        std::vector<BufferRef> companionImages;
        int64_t memSize = 0;
    };
    // Makes the capture that a call's identity means the open one until the call ends. None is open when it means one
    // that isn't there.
    class NamedCapture {
    public:
        NamedCapture(VYNCaptureManager& manager, const KV& params, bool mayBeginSecondStage = false);
        ~NamedCapture();
        NamedCapture(const NamedCapture&) = delete;
        NamedCapture& operator=(const NamedCapture&) = delete;
        bool isAnotherOpen() const { return mOther.record != nullptr; }
        bool isAnotherOfClientOpen() const { return isAnotherOpen() && !mManager.isCompanions(*mOther.record); }

    private:
        VYNCaptureManager& mManager;
        const std::lock_guard<std::recursive_mutex> mLock{mManager.m_callMutex};
        OpenCapture mOther;
        bool mIsSwapped = false;
    };
    static constexpr int kIdleTimer = 5, kDeinitTimer = 9;

    // worker
    void runWorker();
    VYNCmd* takeCommand(bool updateSeq);
    void handleCommand(VYNCmdType type, uint64_t seqId, void* data, bool& updateSeq);
    bool handleProcess(RecordPtr record);
    void handleStartCapture(RecordPtr record);
    void makeWayFor(PictralData& record);
    void handleUninit(PictralData* record);
    void handleDeferredUninit(PictralData* record);
    void handleIdleTimeout();
    void waitForProcessing();
    bool mayUninitAlgos();
    void uninitAlgos(PictralData* record);
    void forbidUninit();
    void allowUninitWhenIdle(const PictralData& record);
    void releaseLeftRecords();

    // state that any thread may ask for
    Settings settingsOf(const PictralData& record);
    void keepSettings(const Settings& settings, bool forDeferJob);
    bool countsAsPending(const VYNCmd& command) override { return command.type == VYN_START_CAPTURE; }
    bool hasRecordInWork() override;

    static std::shared_mutex sPmeMutex;  // over gPme: timer callbacks hold it shared while they use the manager

    // deferred teardown
    void startDeinitTimer();
    bool isQueuedDeinit(const PictralData* data);
    void removeDeinitParams(PictralData* data);
    void runQueuedDeinits();
    void postDeferredDeinit();
    int postTimerCommand(VYNCmdType type, PictralData* record);

    // the capture being taken
    void endOpenCapture();
    void endCapturesAside(bool onlyOfBursts);
    void openCapture(const PictralData& from);
    void swapOpenCapture(OpenCapture& other);
    bool openSecondStage(const KV& params, int64_t identity);
    bool isCompanions(const PictralData& record) const { return record.captureSequenceId == m_companionSequenceId; }
    int postStart(RecordPtr record);
    int postOrHold(VYNCmdType type, RecordPtr record);
    RecordPtr makeFrameRecord(const KV& params, const image_info_t& image);
    bool belongsToCapture(PictralData& frame, bool mayOpen);
    void describeFrame(PictralData& frame, const image_info_t& image, const ClientPtr& client);
    void announceObjects(VYNParamsHolder& params, const ClientPtr& client);
    void sendFrame(RecordPtr frame, const ClientPtr& client);

    void fillSlot(PictralData& frame, const image_info_t& image, uint32_t format);
    void closeCroppedImage(AHardwareBuffer* buffer);
    void addToCapture(PictralData& capture, PictralData& frame, const VynBufferDesc& desc, bool deferred,
                      int rearSelfMode);

    void takeRequest(PictralData& record, const KV& params);
    void takePreviewResult(PictralData& record, const std::vector<image_info_t>& images, bool cancel);
    void completeRecord(PictralData& record, bool cancel, const ClientPtr& client);
    bool needsTuningPairs(PictralData& record);
    void releaseHeldCommands(uint64_t sequenceId);
    RecordPtr postProcess(RecordPtr record);

    // decision
    void completeInput(PreviewDecisionInput& input, const void* metadata, int64_t otherMemory);
    void updateFlicker(const void* metadata);
    int64_t heldMemory();

    std::mutex m_timerMutex;                  // while a timer is created or deleted
    std::mutex m_idleMutex;                   // while the teardown of algorithms is allowed or forbidden
    std::map<uint64_t, int64_t> m_seqMemMap;  // under m_memMutex, as the next one
    int64_t m_perFrameMemSize = 0;

    Settings m_settings;  // under m_stateMutex, as the next one
    std::optional<Settings> m_deferJobSettings;

    VYNCaptureModeManager* m_capModeMgr = nullptr;
    uint64_t m_lastSeqId = VYNCmdThread::kNoSeqId;  // the worker's
    std::atomic<int32_t> m_processedCount{0};
    VYNThreadPool* m_pThreadPool = nullptr;  // owned
    std::unique_ptr<VYNPosixTimer> m_timers[10];
    std::vector<VYNCapMode> m_timerSkipModes;
    VYNDataCallback m_dataCallback = nullptr;
    int32_t m_algoUninitDelayTime = 5;
    AutoTimeCalculater* m_captureTimer = nullptr;  // owned
    std::atomic<int32_t> m_initFlag{0};
    std::list<PictralData*> m_deinitParamsQueue;  // owned, under m_deinitParamsMutex
    std::mutex m_deinitParamsMutex;
    VYNSemaphore m_deferDeinitSem;
    std::mutex m_deferDeinitMutex;  // one expiry after the other, else two take the same record
    std::atomic<bool> m_isWaitingCmd{true};
    std::unique_ptr<VYNThreadPool> m_procThreadPool;

    // the capture being taken; under m_callMutex, which a client's callback may need again
    std::recursive_mutex m_callMutex;
    int m_smultState = 0;
    RecordPtr m_procData;                      // the capture record, until the request takes it
    std::vector<BufferRef> m_companionImages;  // keeps tuning data until it is paired
    std::list<OpenCapture> m_secondStages;     // whose frames come in beside the captures that the client takes
    std::atomic<uint64_t> m_captureSequenceId{VYNCmdThread::kNoSeqId};  // the last one given out
    std::atomic<uint64_t> m_liveSequenceId{VYNCmdThread::kNoSeqId};     // to one of the client: a burst keeps it
    uint64_t m_companionSequenceId = VYNCmdThread::kNoSeqId;            // to the last one of a companion
    int m_needCache = 0;                                                // commands are held, under m_cacheMutex
    std::list<HeldCommand> m_cacheSeq;                                  // in their order, under m_cacheMutex
    int64_t m_captureMemSize = 0;
    std::atomic<int> m_thermalLevel{-1};
    int m_capVisualEnable = 0;
    int m_rearSelfMode = 0;
    int m_masterRole = 0;
    std::atomic<bool> m_burstShot{false};
    int m_previewIsFlicker = 0;
};

}  // namespace android
using android::VYNCaptureManager;
