#pragma once

#include <pictral/VYNPreProcessorResult.h>
#include <pictral/VYNRecords.h>

#include "preprocess/JobStateMgr.h"
#include "reference/process/VYNRefFrameProcessor.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace android {

class AlgoInterface;
class VYNIOController;
namespace VYNPreProcessorCore {
class DataMgr;
class DelayedCalls;
class PreProcPipelineDispatcher;
class TaskMgr;
}  // namespace VYNPreProcessorCore

// Hears of stored captures when they are replayed, stopped or deleted.
class IDeferJobListener {
public:
    virtual ~IDeferJobListener() = default;
    virtual void onL1JobStart(int64_t jobId) = 0;  // the application waits for this job
    virtual void onJobCancelled(int64_t jobId) = 0;
    virtual void onJobDeleted(int64_t jobId) = 0;
    virtual bool onJobProcessed(int64_t jobId) = 0;  // before its replay; true: there is a result for it
    virtual void onJobLoaded(int64_t jobId) = 0;     // before it is loaded
    virtual void onJobDiskInfoLoaded(const std::string& storageRoot) = 0;
};

// Looks for people and depth in the reference frames of stored captures before these are processed. Its observers may
// be called by any thread. mLock is taken by them all, outside every other lock of the pre-processor.
class VYNPreProcessor : private VYNPreProcessorCore::IJobObserver {
public:
    static bool isEnable();  // the configuration wants it

    VYNPreProcessor(VYNDataCallback data, AlgoInterface* algos, VYNIOController* store, void* algoLibrary);
    virtual ~VYNPreProcessor();
    VYNPreProcessor(const VYNPreProcessor&) = delete;
    VYNPreProcessor& operator=(const VYNPreProcessor&) = delete;

    // Of the application, where it decides when to work; without effect elsewhere.
    virtual void start();
    virtual void stop();
    // These live as long as it.
    virtual IRefFrameProcessorObserver* getRefObserver();
    virtual IDeferJobListener* getDeferJobListener();
    virtual IPreProcessorResultCallback* getResultCallback();

private:
    class RefProcessorObserver;
    class DeferJobListener;
    class PreProcessResultCallback;
    using PreProcJobState = VYNPreProcessorCore::PreProcJobState;

    bool onJobStateChanged(int64_t jobId, PreProcJobState state) override;
    void onJobStateChanged(const std::vector<int64_t>& jobIds, PreProcJobState state) override;

    const VYNDataCallback mDataCallback;
    AlgoInterface* const mAlgos;
    const bool mHasExtendedTrigger;
    std::mutex mLock;
    VYNPreProcessorCore::JobStateMgr mStates;
    // In this order: each uses those before it.
    std::unique_ptr<VYNPreProcessorCore::PreProcPipelineDispatcher> mDispatcher;
    std::unique_ptr<VYNPreProcessorCore::DelayedCalls> mCalls;
    std::unique_ptr<VYNPreProcessorCore::DataMgr> mData;
    std::unique_ptr<VYNPreProcessorCore::TaskMgr> mTasks;
    std::unique_ptr<RefProcessorObserver> mRefObserver;
    std::unique_ptr<DeferJobListener> mJobListener;
    std::unique_ptr<PreProcessResultCallback> mResultCallback;
};

}  // namespace android
using android::IDeferJobListener;
using android::VYNPreProcessor;
