#pragma once

#include <pictral/PictralData.h>
#include <pictral/VYNCmdThread.h>
#include <pictral/companion/quillalgos.h>

#include "base/VYNTimer.h"

#include <array>
#include <atomic>
#include <condition_variable>
#include <csignal>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <vector>

namespace android {

class AlgoInterface;
class QuickGl;
class QuickWatermark;

// Hears of the captures whose base frame becomes a quick picture. Records are the caller's and valid during the call
// only.
class IRefFrameProcessorObserver {
public:
    virtual ~IRefFrameProcessorObserver() = default;
    virtual void onStartCapture(PictralData* start) = 0;
    virtual void onRefGenerated(PictralData* capture) = 0;  // the base frame is chosen
    virtual void onRefCancelled(std::vector<params_key_value_t>& params) = 0;
    virtual void setQuickTaskBlock(bool isBlocked) = 0;  // true: quick pictures are due, other work shall wait
};

// Makes a quick picture of a capture's base frame alone, which the client shows until the whole capture is finished. Of
// a deferred capture it also makes a JPEG of the full size.
//
// Clients' threads call the public functions. "RefFrameProcessor" runs the algorithms and has the GL context;
// "DeferJobThread" makes the JPEGs; the idle timer and pictures without work for an algorithm have threads of their
// own. Each picture is a record of its own, which shares no pixels with its capture. No lock is held while an algorithm
// or the client is called, but for mDevelopMutex.
class VYNRefFrameProcessor {
public:
    explicit VYNRefFrameProcessor(AlgoInterface* algoInterface);
    ~VYNRefFrameProcessor();
    VYNRefFrameProcessor(const VYNRefFrameProcessor&) = delete;
    VYNRefFrameProcessor& operator=(const VYNRefFrameProcessor&) = delete;

    // The observer outlives the processor or is replaced by null, which waits for a call that runs: hold no lock then
    // that the observer takes.
    void setRefProcessObserver(IRefFrameProcessorObserver* observer);

    // Prepares the algorithms for the capture: VYN_QUICK_INIT at its start, VYN_INIT before its base frame is chosen.
    // The second worker, which makes the full-size picture of deferred captures, is started on demand. 0, or -1 when
    // refused.
    int init(PictralData* data, VYNCmdType type, bool withDeferredWorker);
    int uninit();          // at once when nothing is to be done, else some seconds after the last picture
    void cancelProcess();  // no picture comes of a capture that was started
    // Takes over the buffers and metadata copies of the lists, whatever it returns, and leaves them empty. 0, or -1
    // when the capture gets no picture. The crop may be null.
    int process(PictralData* data, std::vector<VYNBufferInfo>& buffers, std::vector<void*>& logicMetadata,
                std::vector<void*>& physicMetadata, rect_info_t* crop);
    int preCallback(PictralData* data);  // tells the client of a live photo which frame is the base, once a capture

    bool hasWork();  // records of captures are still in use
    void stop();     // finishes what was asked for and ends the threads; nothing may follow but the destructor

    // The kind of the base frame by its exposure: 0 to 6, or -1 when it can't be told.
    static int getRefBaseType(const VYNParamsHolder& params, int position, const int* evList, int count);

private:
    struct Worker;
    struct RecordEnd {  // a picture's record owns what its parameters name
        VYNRefFrameProcessor* owner = nullptr;
        void operator()(PictralData* record) const;
    };
    using Record = std::unique_ptr<PictralData, RecordEnd>;
    using Body = void (VYNRefFrameProcessor::*)(Worker&);

    // workers and their commands
    Worker* startWorker(std::atomic<Worker*>& worker, Body body, const PictralData& data);
    static void* runWorker(void* worker);
    template <class Handle>
    void serve(Worker& worker, Handle handle);
    static std::string describe(Worker& worker, VYNCmdType type, const Record& record);
    void workingThread(Worker& worker);
    void phase2WorkingThread(Worker& worker);
    int send(Worker& worker, VYNCmdType type, Record record);
    void handleInstruction(VYNCmdType type, const Record& record, Worker& worker);
    void handleProcess(Record record, Worker& worker);
    void becomeIdle();
    void setQuickTaskBlock(bool isBlocked);
    void vynTimerCreate(int seconds);
    void vynTimerDelete();
    static void onUninitTimeOut(sigval value);
    void beginWork();
    void endWork();

    // the algorithms
    int checkGLContext(PictralData& record);
    void doInit(PictralData& record);
    void doUninit();
    void doUninitExcludeAlgoType(const std::vector<AlgoType>& kept);
    void releaseAlgos(const std::string& name, const std::vector<AlgoType>& kept);
    void doExit();

    // records
    Record newRecord();
    Record makeInitRecord(PictralData& capture);
    Record takeReferences(std::vector<VYNBufferInfo>& buffers, std::vector<void*>& logicMetadata,
                          std::vector<void*>& physicMetadata);
    void describeWork(PictralData& record, PictralData& capture, const rect_info_t* crop);
    void developRaw(PictralData& record, const PictralData& capture);
    int handOver(Record record);

    // pictures
    int doProcess(PictralData& record);
    bool runAlgos(PictralData& record);
    void doDeferPictral(PictralData& record);
    int callback(PictralData& record);
    static bool shouldSkipAlgoFlag(const PictralData& record, AlgoType type);
    void dumpQuickJpegIfNeed(const PictralData& record, size_t position);
    void doJpegProcessIfNeed(PictralData& record, callback_data_t& result);
    static void setExtenderFileToQuickJpeg(callback_data_t& result, const PictralData& record);
    bool doWaterMarkIfNeed(PictralData& record, QuickWatermark& watermark);

    AlgoInterface* const mAlgoInterface;
    const int mQuickJpegDebug;
    std::array<std::atomic<bool>, kAlgoTableSize> mIsInitialised{};  // changed by the main worker, at the end by stop
    std::shared_mutex
        mDevelopMutex;  // shared while a client's thread runs an algorithm, exclusive while one is released

    std::mutex mMutex;  // while a worker is made, and over mIsClosing; the idle timer's callback takes it
    bool mIsClosing = false;
    std::atomic<Worker*> mMainWorker{nullptr}, mDeferredWorker{nullptr};  // owned; made once
    std::atomic<int> mDeferredRecords{0};                                 // queued or running on the second worker
    VYNPosixTimer mIdleTimer;  // made with the first worker, so that the end waits for every callback

    std::shared_mutex mObserverMutex;  // shared while the observer is called
    IRefFrameProcessorObserver* mObserver = nullptr;

    std::mutex mWorkMutex;  // over mWork, innermost
    std::condition_variable mWorkDone;
    int mWork = 0;  // records and notices on their way

    // the main worker's
    std::unique_ptr<QuickGl> mGl;
    int64_t mGlRefusedFor = -1;  // the capture for which the driver had no context
    std::string mMakeupType;     // of the last capture
};

}  // namespace android
using android::IRefFrameProcessorObserver;
using android::VYNRefFrameProcessor;
