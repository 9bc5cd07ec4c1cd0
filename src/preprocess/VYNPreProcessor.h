#pragma once

#include <pictral/VYNPreProcessorResult.h>
#include <pictral/VYNRecords.h>

#include "reference/process/VYNRefFrameProcessor.h"

#include <cstdint>
#include <string>

namespace android {

class AlgoInterface;
class VYNIOController;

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

// Looks for people and depth in the reference frames of stored captures before these are processed.
class VYNPreProcessor {
public:
    static bool isEnable();  // the configuration wants it

    VYNPreProcessor(VYNDataCallback data, AlgoInterface* algos, VYNIOController* store, void* algoLibrary);
    virtual ~VYNPreProcessor();
    VYNPreProcessor(const VYNPreProcessor&) = delete;
    VYNPreProcessor& operator=(const VYNPreProcessor&) = delete;

    virtual void start();
    virtual void stop();
    // These live as long as it.
    virtual IRefFrameProcessorObserver* getRefObserver();
    virtual IDeferJobListener* getDeferJobListener();
    virtual IPreProcessorResultCallback* getResultCallback();
};

}  // namespace android
using android::IDeferJobListener;
using android::VYNPreProcessor;
