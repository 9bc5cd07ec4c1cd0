#include "deferred/VYNDeferJobGoverner.h"

#include "base/AppMessages.h"
#include "base/VYNText.h"
#include "manager/VYNCaptureManager.h"
#include "model/CameraMap.h"
#include "preprocess/VYNPreProcessor.h"

#include <pictral/VYNCaptureAlgoTriggerProxy.h>
#include <pictral/VYNCaptureModeManager.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>
#include <system_error>
#include <utility>

namespace android {

VYNDeferJobGovernerBase* createGoverner(VYNDataCallback data, VYNCaptureManager* manager, int userId,
                                        void* algoLibrary) {
    try {
        return VYN_NEW(VYNDeferJobGoverner, data, manager, userId, algoLibrary);
    } catch (const std::system_error& error) {
        VYN_LOGE(LOGIC, "no thread for stored captures, they are processed at once: %s", error.what());
        return nullptr;
    }
}

VYNDeferJobGoverner::VYNDeferJobGoverner(VYNDataCallback data, VYNCaptureManager* manager, int32_t userId,
                                         void* algoLibrary)
    : mDataCallback(data),
      mpCaptureManager(manager),
      mStoragePath("/data/vendor/camera_process/" + std::to_string(userId)),
      mEnv(manager),
      mpVYNIOController(std::make_unique<VYNIOController>(data, mStoragePath)),
      mpJobLoader(std::make_unique<DeferJobLoader>(mpVYNIOController.get())),
      mpRefFrameImpl(std::make_unique<VYNRefFrameImpl>(data, manager)) {
    VYN_LOGI(LOGIC, "userid: %d, path: %s", userId, mStoragePath.c_str());
    if (manager && VYNPreProcessor::isEnable()) {
        mpPreProcessor =
            VYN_NEW(VYNPreProcessor, data, manager->getAlgoInterface(), mpVYNIOController.get(), algoLibrary);
        mpDeferJobListener = mpPreProcessor->getDeferJobListener();
        mpPreProcessResultCallback = mpPreProcessor->getResultCallback();
        mpRefFrameImpl->setRefFrameObserver(mpPreProcessor->getRefObserver());
    }
    try {
        mDeferJobExeuteThread = std::thread(&VYNDeferJobGoverner::deferJobRoutine, this);
    } catch (const std::system_error&) {
        mpRefFrameImpl->setRefFrameObserver(nullptr);
        VYN_DELETE(mpPreProcessor);
        throw;
    }
    if (manager) manager->setNotifyDeferJobRunningStatusCallback(this);
    if (auto* trigger = VYNCaptureAlgoTriggerProxy::getInstance()->getAlgoTriggerInterface())
        trigger->setDeferJobGoverner(this, data);
    initUtilsConfig(static_cast<VYNCapMode>(0), nullptr);
}

// The manager may be gone already: it has ended all captures then, and told what became of them.
VYNDeferJobGoverner::~VYNDeferJobGoverner() {
    stop();
    VYNCaptureModeManager::getInstance()->setNotifyDeferJobRunningStatusCallback(nullptr);
    mpRefFrameImpl.reset();
    mpJobLoader.reset();
    putBackLeftJobs();
    mpVYNIOController.reset();
}

// An open recording ends, so that nobody waits for its frames. A job that is being replayed goes on into the manager,
// which ends it in its own time.
void VYNDeferJobGoverner::stop() {
    if (!mDeferJobExeuteThread.joinable()) return;
    {
        Afterwards after(*this);
        const std::lock_guard recording(mRecordMutex);
        if (mpStorageJob) dropRecording({}, after);
    }
    {
        const std::lock_guard lock(mJobMutex);
        mStopped = true;
    }
    mPaused = false;  // the manager ends its captures
    mJobCond.notify_all();
    mHold.close();
    mDeferJobExeuteThread.join();
    if (mPreAllocation.valid()) mPreAllocation.wait();
    if (auto* trigger = VYNCaptureAlgoTriggerProxy::getInstance()->getAlgoTriggerInterface())
        trigger->setDeferJobGoverner(nullptr, nullptr);
    mpRefFrameImpl->setRefFrameObserver(nullptr);
    mpDeferJobListener = nullptr;
    mpPreProcessResultCallback = nullptr;
    VYN_DELETE(mpPreProcessor);
}

// Jobs from memory that were being replayed are nowhere else.
void VYNDeferJobGoverner::putBackLeftJobs() {
    Afterwards after(*this);
    const std::lock_guard lock(mJobMutex);
    for (const JobPtr& job : Jobs(mExecuteJobs)) {
        removeExecutingLocked(job);
        if (job->getJobState() != DEFER_JOB_CANCELED) saveCacheJobLocked(job, after);
    }
}

VYNDeferJobGoverner::Afterwards::~Afterwards() {
    items.clear();
    for (auto& [type, pairs] : messages) callbackToApp(governer.mDataCallback, type, &pairs);
}

void VYNDeferJobGoverner::Afterwards::tell(CallBackMsgType type, std::vector<std::string> pairs) {
    messages.emplace_back(type, std::move(pairs));
}

// ---- initialisations; under the manager's lock

int VYNDeferJobGoverner::init(const init_info& info) {
    mEnv.keep(info);
    mpVYNIOController->init(info.params);
    return 0;
}

void VYNDeferJobGoverner::saveInitParams(const init_info& info) { mEnv.saveInitParams(info.params); }

int VYNDeferJobGoverner::deInit(const KV&) {
    mEnv.dropInitParams();
    return 0;
}

// ---- live captures

void VYNDeferJobGoverner::notifyJobStatusChanged(RTJobStatus status, const KV& params) {
    endPause();
    if (status == RT_JOB_STARTED) {
        checkStartCaptureSequence();
        mHold.acquire(HELD_BY_LIVE_CAPTURE);
        if (!isSingleBurstShot(params)) ++mCaptureTimes;
        mLiveIdentity = getValue(params, "identity", 0);
        mLiveIsCompanions = false;
        mAppStartCaptureArrived = true;
        {
            const std::lock_guard lock(mJobMutex);
            forgetHistoryLocked();
        }
        countLiveCapture();
    } else if (status == RT_JOB_WITHOUT_START) {
        countLiveCapture();
    } else if (status == RT_JOB_WITHOUT_START_REFUSED) {
        forgetLiveCapture();
    } else if (status == RT_JOB_ENDED || status == RT_JOB_REFUSED) {
        if (mLiveIsCompanions || concernsAnotherCapture(params)) return;
        if (status == RT_JOB_REFUSED) forgetLiveCapture();
        mAppStartCaptureArrived = false;
        mHold.release(HELD_BY_LIVE_CAPTURE);
    }
}

// A second stage may be requested or cancelled while another capture has the manager. The pictures of a burst may have
// identities of their own, which tell them from a companion's capture.
bool VYNDeferJobGoverner::concernsAnotherCapture(const KV& params) {
    if (!mLiveIsCompanions && VYNParamsHolder::get(params, "burst_shot", false)) return false;
    const int64_t identity = getValue(params, "identity", 0), live = mLiveIdentity;
    return identity >= 1 && live >= 1 && identity != live;
}

void VYNDeferJobGoverner::countLiveCapture() {
    {
        const std::lock_guard lock(mJobMutex);
        VYN_TRACE_COUNTER("RtJobCount", ++mRtJobCount);
    }
    endPause();  // one that came meanwhile
}

// Background jobs may run again once none is left, or pause.
void VYNDeferJobGoverner::forgetLiveCapture() {
    {
        const std::lock_guard lock(mJobMutex);
        mRtJobCount = std::max(0, mRtJobCount - 1);  // late ends of captures that were never counted
        VYN_TRACE_COUNTER("RtJobCount", mRtJobCount);
    }
    mJobCond.notify_one();
    beginPause();
}

// Live captures may be behind the stored one that would stand still: they come first.
void VYNDeferJobGoverner::beginPause() {
    if (!mPaused || !mpCaptureManager) return;
    {
        const std::lock_guard lock(mJobMutex);
        if (mRtJobCount > 0) return;
    }
    mpCaptureManager->pauseDeferJob();
    if (!mPaused) mpCaptureManager->resumeDeferJob();  // it ended meanwhile
}

bool VYNDeferJobGoverner::endPause() {
    if (!mPaused.exchange(false)) return false;
    if (mpCaptureManager) mpCaptureManager->resumeDeferJob();
    return true;
}

void VYNDeferJobGoverner::endOpenCapture() {
    if (mAppStartCaptureArrived) cancelProcess({}, {});
    if (!mpCaptureManager || !takeManager()) return;
    mpCaptureManager->endCaptures();
    giveManager();
}

bool VYNDeferJobGoverner::takeManager() { return mHold.acquireUnlessLive(); }
void VYNDeferJobGoverner::giveManager() { mHold.release(HELD_BY_LIVE_CAPTURE); }

int VYNDeferJobGoverner::sendStartCapture(const KV& params, int simulation) {
    if (!mpCaptureManager || !mHold.acquire(HELD_BY_LIVE_CAPTURE)) return -1;
    mCompanionHolds = true;
    mLiveIdentity = getValue(params, "identity", 0);
    mLiveIsCompanions = true;
    countLiveCapture();  // else its end would be taken for that of another one
    const int result = mpCaptureManager->startCapture(params, simulation, true);
    if (result != 0) {
        mCompanionHolds = false;
        forgetLiveCapture();
        mHold.release(HELD_BY_LIVE_CAPTURE);
    }
    return result;
}

// Without a start the manager may be somebody else's, and so may the capture that is open there.
int VYNDeferJobGoverner::sendProcessImages(const KV& params, const std::vector<image_info_t>& images,
                                           const std::vector<std::string>& algos, slogan_info_v& watermark,
                                           int simulation) {
    if (!mCompanionHolds.exchange(false)) return -1;
    return endCompanionCapture(params, mpCaptureManager->processImages(params, images, algos, watermark, simulation));
}

int VYNDeferJobGoverner::sendCancelProcess(const KV& params, const std::vector<image_info_t>& images) {
    if (!mCompanionHolds.exchange(false)) return -1;
    return endCompanionCapture(params, mpCaptureManager->cancelProcess(params, images));
}

// A call that was refused, or named another capture, has left it open, and nobody else would end it.
int VYNDeferJobGoverner::endCompanionCapture(const KV& params, int result) {
    if (result != 0 || concernsAnotherCapture(params)) mpCaptureManager->cancelProcess({}, {});
    mHold.release(HELD_BY_LIVE_CAPTURE);
    return result;
}

}  // namespace android
