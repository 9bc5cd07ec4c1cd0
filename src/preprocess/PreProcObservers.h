/*
 * Declares three nested classes of VYNPreProcessor, which reach its private parts through a
 * reference and so must not outlive it. The first feeds jobs in, the second reacts to replays, the
 * third gives results out. Apart from the nodes that a start initialised they keep nothing
 * themselves; jobs and results stay with the owner.
 */
#pragma once

// The ways into the pre-processor: from captures that are being stored, from their replays, and for its results.

#include "preprocess/DataMgr.h"
#include "preprocess/TaskMgr.h"
#include "preprocess/VYNPreProcessor.h"

namespace android {

class VYNPreProcessor::RefProcessorObserver : public IRefFrameProcessorObserver {
public:
    explicit RefProcessorObserver(VYNPreProcessor& owner) : mOwner(owner) {}
    void onStartCapture(PictralData* start) override;
    void onRefGenerated(PictralData* capture) override;
    void onRefCancelled(std::vector<params_key_value_t>& params) override;
    void setQuickTaskBlock(bool isBlocked) override;

private:
    void queueJob(PictralData& capture);
    void releaseStarted(const PictralData& capture);
    VYNPreProcessorCore::RecordRef copyDataForPreprocess(const PictralData& source) const;

    VYNPreProcessor& mOwner;
    // Over mStarted alone, and held just to store or swap the list; init and unInit are queued
    // outside it.
    std::mutex mStartedMutex;
    // What the start initialised of the one capture that is being stored, until its request.
    std::vector<std::shared_ptr<VYNPreProcessorCore::PreProcPipelineNode>> mStarted;
};

class VYNPreProcessor::DeferJobListener : public IDeferJobListener {
public:
    explicit DeferJobListener(VYNPreProcessor& owner) : mOwner(owner) {}
    void onL1JobStart(int64_t jobId) override;
    void onJobCancelled(int64_t jobId) override;
    void onJobDeleted(int64_t jobId) override;
    bool onJobProcessed(int64_t jobId) override;
    void onJobLoaded(int64_t jobId) override;
    void onJobDiskInfoLoaded(const std::string& storageRoot) override;

private:
    // Called with the owner's mLock held, as its callers take it first.
    void makeWay(int64_t jobId);

    VYNPreProcessor& mOwner;
};

class VYNPreProcessor::PreProcessResultCallback : public IPreProcessorResultCallback {
public:
    explicit PreProcessResultCallback(VYNPreProcessor& owner) : mOwner(owner) {}
    void syncFetchResult(long jobId, PictralData* data) override;
    VYNPreProcessorResult* syncFetchResult(long jobId) override;

private:
    // Behind both forms of syncFetchResult(); takes the owner's mLock for the lookup, and gives
    // null without a result.
    VYNPreProcessorCore::ResultRef fetch(long jobId);

    VYNPreProcessor& mOwner;
};

}  // namespace android
