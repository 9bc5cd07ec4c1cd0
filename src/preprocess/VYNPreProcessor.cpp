/*
 * Builds the parts of the pre-processor and connects them. The data manager and the task thread
 * report state changes to this object, which records them and lets the thread look for work when a
 * job becomes pending. The observers and listeners handed out stay owned by this object, so they
 * are valid only as long as it lives.
 */
#include "preprocess/VYNPreProcessor.h"

#include "base/VYNProperties.h"
#include "preprocess/PreProcConfig.h"
#include "preprocess/PreProcObservers.h"

#include <cstdlib>

namespace android {

using namespace VYNPreProcessorCore;

bool VYNPreProcessor::isEnable() {
    // Evaluated once, at the first call; a later change of the setting has no effect in this
    // process.
    static const bool isEnabled = [] {
        constexpr char kName[] = "com.kelmar.vyn.preprocessor.enable";
        std::string value;
        // A debug property that is set wins over the configuration. Text that isn't a number reads
        // as 0, which means off.
        if (vynGetDebugProp(kName, value)) return atoi(value.c_str()) != 0;
        return VYNJsonParser::getJsonValue<int>(kName, 0, "") != 0;
    }();
    return isEnabled;
}

// Members are built in the order of their declaration, not of this list. mCalls must be declared
// before mData and mData before mTasks, as each is dereferenced for the next.
VYNPreProcessor::VYNPreProcessor(VYNDataCallback data, AlgoInterface* algos, VYNIOController* store, void* algoLibrary)
    : mDataCallback(data),
      mAlgos(algos),
      mHasExtendedTrigger(configValue(PP_EXTEND_TRIGGER_ENABLE) != 0),
      mDispatcher(std::make_unique<PreProcPipelineDispatcher>(algos, algoLibrary)),
      mCalls(std::make_unique<DelayedCalls>()),
      mData(std::make_unique<DataMgr>(static_cast<IJobObserver&>(*this), store, *mCalls)),
      mTasks(std::make_unique<TaskMgr>(static_cast<IJobObserver&>(*this), *mData)),
      mRefObserver(std::make_unique<RefProcessorObserver>(*this)),
      mJobListener(std::make_unique<DeferJobListener>(*this)),
      mResultCallback(std::make_unique<PreProcessResultCallback>(*this)) {}

// The task thread reports until it has ended, so it must be gone before anything else.
VYNPreProcessor::~VYNPreProcessor() = default;

void VYNPreProcessor::start() {
    // Without the extended trigger, start and stop both do nothing.
    if (!mHasExtendedTrigger) return;
    const std::lock_guard lock(mLock);
    mTasks->start();
}

void VYNPreProcessor::stop() {
    if (!mHasExtendedTrigger) return;
    const std::lock_guard lock(mLock);
    // No job is spared: a running one is cancelled unless its id is 0.
    mTasks->stop(0);
}

IRefFrameProcessorObserver* VYNPreProcessor::getRefObserver() { return mRefObserver.get(); }
IDeferJobListener* VYNPreProcessor::getDeferJobListener() { return mJobListener.get(); }
IPreProcessorResultCallback* VYNPreProcessor::getResultCallback() { return mResultCallback.get(); }

// A new job wakes the task thread.
bool VYNPreProcessor::onJobStateChanged(int64_t jobId, PreProcJobState state) {
    // A state that is refused doesn't lift the block.
    if (!mStates.setJobState(jobId, state)) return false;
    // Lifts this tag alone; the thread still waits while QUICK_TASK is set or it isn't started.
    if (state == PreProcJobState::PENDING) mTasks->setExtBlock(TaskMgr::PENDING_JOB, false);
    return true;
}

void VYNPreProcessor::onJobStateChanged(const std::vector<int64_t>& jobIds, PreProcJobState state) {
    // A refused state of one job doesn't keep the others from being reported.
    for (const int64_t jobId : jobIds) onJobStateChanged(jobId, state);
}

}  // namespace android
