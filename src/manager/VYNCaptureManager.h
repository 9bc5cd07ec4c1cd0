#pragma once

#include <pictral/AlgoInterface.h>
#include <pictral/PictralData.h>
#include <pictral/VYNCmdThread.h>
#include <pictral/VYNThreadPool.h>
#include <pictral/companion/quillalgos.h>

#include "base/VYNTimer.h"
#include "manager/VYNManagerBase.h"

#include <atomic>
#include <csignal>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace android {

class AutoTimeCalculater;
class VYNCaptureModeManager;
class VYNPulvane;
class VYNRefFrameProcessor;
class VYNRefFrameSelector;

// The capture manager of versions 5 and 6: every call becomes a command that its worker "vynRoutine" handles. Client
// calls come from one thread; timer callbacks, pool threads and the worker join in. Locks: m_clientMutex, then the
// innermost ones; m_cacheMutex, then the queue's mutex or m_timerMutex; m_memMutex alone.
class VYNCaptureManager : public VYNManagerBase {
public:
    VYNCaptureManager(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback event, void* libHandle,
                      bool needClient);
    ~VYNCaptureManager() override;

    // ---- worker
    static void* vynRoutine(void* manager);
    int onStartVyn(VYNCaptureManager* manager);
    bool isIdle();
    int getRuntimeInfo(runtime_info_t& info) override;
    int getHoldBuffers(int hash) override;
    VYNCaptureModeManager* getCapModeManager() { return m_capModeMgr; }
    AlgoInterface* getAlgoInterface() { return m_algoInterface; }
    VYNRefFrameSelector* getRefFrameSelector();
    VYNRefFrameProcessor* getRefFrameProcessor();
    void* getISPDeviceMgr();
    VYNVendorTagMap* getVendorTAG() { return &m_vendorTagMap; }
    camera_metadata* getMetadataByLogicCameraId(int logicCameraId);
    int remapInputImages(PictralData* data);
    void adjustInputSeq(PictralData* data);
    bool supportByExtension(std::string name, char list[][128], int count);
    void setNotifyDeferJobRunningStatusCallback(IVYNDeferJobStatusCallback* callback);
    void pauseDeferJob();
    void resumeDeferJob();
    void stopDeferJob(long long jobId, bool all);
    void doDeferJob(long long jobId, VYNCapMode mode);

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
    int startCapture(const KV& params, int simulation) override;
    int addFrameBuff(const KV& params, const std::vector<image_info_t>& images) override;
    int getCaptureFrameNum(PictralData* data);
    bool needCallAddFrame(PictralData* data);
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
    void remapImageAndTdata(PictralData* data);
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
        PictralData* data;
    };

    AlgoInterface* m_algoInterface = nullptr;  // owned
    VYNCmdThread m_cmdThread;
    std::mutex m_cacheMutex;  // the command mutex: fetching a command, and deciding between posting and holding one
    std::mutex m_timerMutex;  // while a timer is created or deleted
    VYNCapMode m_defaultCapMode{};
    std::mutex m_memMutex;  // over the next three and m_perFrameMemSize
    std::map<int64_t, int64_t> m_identityMemMap;
    std::map<uint64_t, int64_t> m_seqMemMap;
    std::map<int32_t, std::atomic<int32_t>> m_holdBufferCount;  // by the image reader's hash
    VYNVendorTagMap m_vendorTagMap;
    VYNPulvane* m_pulvane = nullptr;     // owned
    AlgoClient* m_algoClient = nullptr;  // owned; none for the camera service
    quillalgos::createClient* m_createClient = nullptr;
    std::map<int, camera_metadata*> m_staticMetadataMap;  // by logical camera id, owned
    VYNCaptureModeManager* m_capModeMgr = nullptr;
    uint64_t m_lastSeqId = VYNCmdThread::kNoSeqId;
    std::atomic<int32_t> m_processedCount{0};
    void* m_algoLibHandle = nullptr;
    VYNThreadPool* m_pThreadPool = nullptr;  // owned
    std::unique_ptr<VYNPosixTimer> m_timers[10];
    std::vector<VYNCapMode> m_timerSkipModes;
    VYNDataCallback m_dataCallback = nullptr;
    quillalgos::InitItfLogInfoFunc* mInitItfLogInfoFunc = nullptr;
    std::string m_disableAlgoList;
    int32_t m_algoUninitDelayTime = 5;
    AutoTimeCalculater* m_captureTimer = nullptr;  // owned
    bool m_isFromCameraExtension = false;
    std::atomic<int32_t> m_initFlag{0};
    std::list<PictralData*> m_deinitParamsQueue;  // under m_deinitParamsMutex
    std::mutex m_deinitParamsMutex;
    VYNSemaphore m_deferDeinitSem;
    std::atomic<bool> m_isWaitingCmd{true};
    std::unique_ptr<VYNThreadPool> m_procThreadPool;

    // the capture being taken
    int m_smultState = 0;
    PictralData* m_procData = nullptr;  // the capture record, owned until the request takes it
    uint64_t m_captureSequenceId = ~0ull;
    int m_needCache = 0;                // commands are held, under m_cacheMutex
    std::list<HeldCommand> m_cacheSeq;  // in their order, under m_cacheMutex
    int m_captureMemSize = 0;
    int32_t m_perFrameMemSize = 0;
    std::atomic<int> m_thermalLevel{-1};
    int m_capVisualEnable = 0;
    int m_rearSelfMode = 0;
    int m_masterRole = 0;
    bool m_burstShot = false;
    int m_previewIsFlicker = 0;
};

}  // namespace android
using android::VYNCaptureManager;
