#pragma once

#include <pictral/AlgoCaptureProcessDataInfo.h>
#include <pictral/DeferJobStatus.h>
#include <pictral/PictralData.h>
#include <pictral/companion/quillalgos.h>

#include <atomic>
#include <condition_variable>
#include <csignal>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace ZOLT {
class ZOLTLoad;
}

namespace android {

class VYNPosixTimer;
class VYNRefFrameProcessor;
class VYNRefFrameSelector;
class WakelockGuard;

constexpr int kAlgoTimerSlots = 10;

// The one way of the capture side to the imaging algorithms: their table, their user counts, the watchdogs around them,
// and what follows them (encoding and delivery). Companion libraries get its address as the table's, so the table is
// the first member and the class has neither a base nor a virtual function.
class PICTRAL_API AlgoInterface {
public:
    using NotifyCallback = VYNNotifyCallback;

    AlgoInterface(NotifyCallback notify, VYNDataCallback dataCallback, void* algoLibHandle, bool withRefFrame);
    ~AlgoInterface();
    AlgoInterface(const AlgoInterface&) = delete;
    AlgoInterface& operator=(const AlgoInterface&) = delete;

    // life of the algorithms and of the shared resources
    void initWakelockGuard();
    void callbackEnableISPWakeLock(bool acquired, const std::string& name);
    void openIspDev(void* data);
    void closeIspDev();
    void initResource(void* data);
    void deinitResource(void* data);
    void initFdsanAndFdtrack();
    void checkFdtraceStatus();
    void init(void* data);
    void uninit(void* data);
    void reset();
    void onStartCapture(void* data);
    void onUnintAllAlgo();
    std::vector<AlgoInterfaceFunc> getWrapperAlgoList();

    // watchdogs
    void vynTimerCreate(uint32_t type);
    void vynTimerDelete(uint32_t type);
    static void thirdPartyAlgoTimerFunc(sigval value);

    // before, while and after the algorithms run
    int64_t preprocess(void* data, void (*callback)(PictralData*));
    void adjustInputSeq(PictralData* data);
    void quickSortFrameId(PictralData* data, int low, int high);
    void debug3ASyncProcess(PictralData* data, long long timestamp);
    int process(void* data);
    int parallelProcess(PictralData* data, unsigned counts[kAlgoTypeCount]);  // delivers the capture's picture
    int ipeHWProcess(PictralData* data);
    int pictral(void* data);
    void algoCostEstimate(PictralData* data);

    // side data of results
    void appendAlgoTimes4Callback(PictralData* data);
    void callbackMultiOutputDataProcess(PictralData* data);
    void addAlgoQrbData(PictralData* data);
    void setFbParam(PictralData* data);
    void setWaterMarkMasterExtenderInfo(callback_data_t* result, PictralData* data, unsigned& total);
    void debug3ASyncPost(PictralData* data);
    void setExtenderFile(callback_data_t* result, PictralData* data);

    // captures in progress and deferred jobs
    void setNotifyDeferJobRunningStatusCallback(IVYNDeferJobStatusCallback* callback);
    void pauseDeferJob();
    void resumeDeferJob();
    AlgoType stopDeferJob(long long identity);
    bool isDeferJobStopped(long long identity);
    void sendCancelStatusToAlgo(PictralData* data, const std::vector<AlgoType>& algos, bool status);
    std::vector<AlgoType> getInterruptExemptionList();
    void addAlgoCaptureProcessDataBySeqId(unsigned long long sequenceId, AlgoCaptureProcessDataInfo* info);
    void addAlgoCaptureProcessDataByIdentity(long long identity, AlgoCaptureProcessDataInfo* info);
    AlgoCaptureProcessDataInfo* getAlgoCaptureProcessDataInfo(long long identity);
    AlgoCaptureProcessDataInfo* getAlgoCaptureProcessDataInfo(PictralData* data);
    AlgoCaptureProcessDataInfo* getAlgoCaptureProcessDataInfoBySeqId(unsigned long long sequenceId);
    void removeAlgoCaptureProcessDataInfo(PictralData* data);

    void* getIspDeviceMgr() { return mIspDeviceMgr; }
    void* getISPDeviceMgr() { return mIspDeviceMgr; }
    VYNRefFrameSelector* getRefFrameSelector() { return mRefFrameSelector; }
    VYNRefFrameProcessor* getRefFrameProcessor() { return mRefFrameProcessor; }
    void* getVynInterfaceLibHandle() { return mAlgoLibHandle; }

    static uint32_t m_timerType;            // the watchdog armed last
    static std::atomic<int> m_curThreadId;  // the thread that last entered init, uninit or process

private:
    friend struct AlgoInterfaceLayout;
    void postProcess(PictralData* data);

    AlgoInterfaceFunc mAlgoTable[kAlgoTableSize]{};
    void* mFdtrackHandle = nullptr;
    VYNDataCallback mDataCallback = nullptr;
    uint32_t m_initFlag[kAlgoTypeCount]{};
    std::mutex mTimerMutex;  // over mTimers
    std::unique_ptr<VYNPosixTimer> mTimers[kAlgoTimerSlots];
    void* mIspDeviceMgr = nullptr;
    uint32_t mIspUserCount = 0;
    VYNRefFrameProcessor* mRefFrameProcessor = nullptr;
    void* mAlgoLibHandle = nullptr;
    ZOLT::ZOLTLoad* mZOLTLoad = nullptr;
    std::mutex mPostProcessMutex;  // held through encoding and the client's callback
    std::mutex mIspUserMutex;      // over mIspUserCount
    IVYNDeferJobStatusCallback* mDeferJobStatusCallback = nullptr;
    bool mDeferJobPaused = false;
    std::mutex mDeferJobMutex;  // over mDeferJobPaused and the stopped marks
    std::condition_variable mDeferJobResumed;
    std::vector<AlgoType> mInterruptExemptionList;
    std::mutex mRegistryMutex;  // over the two registries, which do not own
    std::map<unsigned long long, AlgoCaptureProcessDataInfo*> mInfoBySeqId;
    std::map<long long, AlgoCaptureProcessDataInfo*> mInfoByIdentity;
    WakelockGuard* mIspWakelock = nullptr;
    VYNRefFrameSelector* mRefFrameSelector = nullptr;
};

// What the algorithm being called is, and how long each took in the current pass; the watchdog prints it.
PICTRAL_API extern std::atomic<uint32_t> g_currentAlgo;
PICTRAL_API extern int64_t g_runningTimer[kAlgoTableSize];
// Times, states and telemetry of the capture being processed; written and read on the processing thread.
PICTRAL_API extern std::vector<params_key_value_t> gReserveValue;

void printFD();

}  // namespace android
using android::AlgoInterface;
