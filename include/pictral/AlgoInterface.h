#pragma once

#include <pictral/AlgoCaptureProcessDataInfo.h>
#include <pictral/DeferJobStatus.h>
#include <pictral/PictralData.h>
#include <pictral/companion/quillalgos.h>

#include <atomic>
#include <condition_variable>
#include <csignal>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace ZOLT {
class ZOLTLoad;
}

namespace android {

class IRefFrameProcessorObserver;
class VYNRefFrameProcessor;
class VYNRefFrameSelector;
class WakelockGuard;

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
    const AlgoInterfaceFunc* getWrapperAlgo(AlgoType type) const {  // null for a number that is no algorithm's
        return type < kAlgoTableSize ? &mAlgoTable[type] : nullptr;
    }

    // Watchdogs of the calling thread's stages, one for each type: several captures are processed at once. Arming a
    // type again restarts its time; deleting one that is not armed does nothing.
    void vynTimerCreate(uint32_t type);
    void vynTimerDelete(uint32_t type);
    static void thirdPartyAlgoTimerFunc(sigval value);

    // before, while and after the algorithms run
    int64_t preprocess(void* data, void (*callback)(PictralData*));
    // Of a capture that is only stored now: its base frame and quick picture. selected hears that one was chosen among
    // the frames. The observer may be null.
    int64_t preprocessStored(PictralData* data, IRefFrameProcessorObserver* observer,
                             const std::function<void(PictralData*)>& selected);
    void adjustInputSeq(PictralData* data);
    void quickSortFrameId(PictralData* data, int low, int high);
    void debug3ASyncProcess(PictralData* data, long long timestamp);
    int process(void* data);  // 0: the deferred job was stopped, nothing was delivered; else 1
    // The same with these user counts. In parallel modes the last unit of a capture's pipelines calls it, exactly once:
    // it delivers the picture.
    int parallelProcess(PictralData* data, unsigned counts[kAlgoTypeCount]);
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
    void removeAndDelete(AlgoCaptureProcessDataInfo* info);  // under whatever keys it is registered

    void* getIspDeviceMgr() { return mIspDeviceMgr; }
    void* getISPDeviceMgr() { return mIspDeviceMgr; }
    VYNRefFrameSelector* getRefFrameSelector() { return mRefFrameSelector; }
    VYNRefFrameProcessor* getRefFrameProcessor() { return mRefFrameProcessor; }
    void* getVynInterfaceLibHandle() { return mAlgoLibHandle; }

    static thread_local uint32_t m_timerType;  // the watchdog that the thread armed last
    static std::atomic<int> m_curThreadId;     // the thread that last entered init, uninit or process

private:
    friend struct AlgoInterfaceLayout;
    struct Watchdog;
    struct PICTRAL_LOCAL ProcessPass;
    struct PICTRAL_LOCAL Delivery;
    struct PICTRAL_LOCAL PreprocessPass;
    using Word = int (*AlgoInterfaceFunc::*)(PictralData*);

    auto word(AlgoType type, Word which) const {  // null when the algorithm does not offer it
        return type < kAlgoTableSize ? mAlgoTable[type].*which : nullptr;
    }
    uint32_t userCount(AlgoType type) const { return type < kAlgoTypeCount ? m_initFlag[type] : 0; }
    uint32_t ispUsers();
    void beginIspUse(void* data);
    void endIspUse();
    int processWith(PictralData* data, const uint32_t* counts);
    void postProcess(PictralData* data);

    AlgoInterfaceFunc mAlgoTable[kAlgoTableSize]{};
    void* mFdtrackHandle = nullptr;
    VYNDataCallback mDataCallback = nullptr;
    uint32_t m_initFlag[kAlgoTypeCount]{};  // users of each algorithm; changed by the older manager's worker only
    std::mutex mTimerMutex;                 // over mWatchdogs
    std::map<std::pair<int, uint32_t>, std::shared_ptr<Watchdog>> mWatchdogs;  // by thread and type
    void* mIspDeviceMgr = nullptr;
    uint32_t mIspUserCount = 0;
    uint32_t mInitialisations = 0;  // that are among these users; changed by the manager's worker only
    VYNRefFrameProcessor* mRefFrameProcessor = nullptr;
    void* mAlgoLibHandle = nullptr;
    ZOLT::ZOLTLoad* mZOLTLoad = nullptr;
    std::mutex mPostProcessMutex;  // held through encoding and the client's callback
    std::mutex mIspUserMutex;      // over mIspUserCount
    IVYNDeferJobStatusCallback* mDeferJobStatusCallback = nullptr;
    bool mDeferJobPaused = false;
    std::mutex mDeferJobMutex;  // over mDeferJobPaused and the stopped marks
    std::condition_variable mDeferJobResumed;
    std::once_flag mExemptionsRead;
    std::vector<AlgoType> mInterruptExemptionList;
    std::mutex mRegistryMutex;  // over the two registries, which do not own
    std::map<unsigned long long, AlgoCaptureProcessDataInfo*> mInfoBySeqId;
    std::map<long long, AlgoCaptureProcessDataInfo*> mInfoByIdentity;
    WakelockGuard* mIspWakelock = nullptr;
    VYNRefFrameSelector* mRefFrameSelector = nullptr;
};

// Times, states and telemetry of the capture that the thread processes, in the order of its steps; a result carries
// them to the client.
PICTRAL_API extern thread_local std::vector<params_key_value_t> gReserveValue;

PICTRAL_API void printFD();

}  // namespace android
using android::AlgoInterface;
using android::gReserveValue;
using android::printFD;
