// The recording of a capture that is processed later: each call of the client becomes an item.

#include "deferred/DeferJob.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "debug/VYNSimulation.h"
#include "manager/VYNCaptureManager.h"
#include "model/CameraMap.h"
#include "model/Names.h"
#include "model/SloganBlocks.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <chrono>
#include <utility>

namespace android {

namespace {

constexpr char kRawBits[] = "com.mediatek.control.capture.raw.bpp";
constexpr std::chrono::seconds kLongestWait{5};
enum BurstType : int32_t { SINGLE_BURST_SHOT = 1, BURST_SHOT = 2 };

// What the record itself needs of a call's parameters. Of several values for one key the last counts.
struct CallParams {
    int64_t identity = 0, groupId = 0, frameNumber = 0;
    int32_t burstType = -1, role = 0, deferFd = 0;
    std::string title;

    explicit CallParams(const KV& params) {
        for (const auto& [key, value] : params) {
            if (key == "identity") identity = parseNumber<int64_t>(value, 0);
            if (key == "defer_job_group_id") groupId = parseNumber<int64_t>(value, 0);
            if (key == "frameNumber") frameNumber = parseNumber<int64_t>(value, 0);
            if (key == "burst_capture_type") burstType = parseNumber(value, 0);
            if (key == "image_role") role = parseNumber(value, 0);
            if (key == "defer_fd") deferFd = parseNumber(value, 0);
            if (key == "picture_title") title = value;
        }
    }
    bool isBurst() const { return burstType == SINGLE_BURST_SHOT || burstType == BURST_SHOT; }
    void log() const {
        if (burstType >= 1)
            VYN_LOGI(LOGIC, "burstShotType=%d, burstShotIdentity=%lld, identity=%lld, imageTitle=%s", burstType,
                     static_cast<long long>(groupId), static_cast<long long>(identity), title.c_str());
    }
};

// An element that would draw something.
bool isDrawn(const slogan_info_t& element) {
    return element.refWidth != 0 && element.sloganHeight != 0 && element.sloganWidth != 0 &&
           (element.sloganAddr || VYNParamsHolder::get<long>(element.reserveValue, "waterwarkbmpobj") != 0);
}

// Null, with all blocks freed, for a watermark that draws nothing.
slogan_info_v* takeWatermark(slogan_info_v& watermark) {
    const auto& elements = watermark.sloganInfos;
    if (std::none_of(elements.begin(), elements.end(), isDrawn)) {
        releaseSloganBlocks(watermark);
        return nullptr;
    }
    slogan_info_v* taken = VYN_NEW(slogan_info_v, watermark);
    watermark.reset();
    return taken;
}

// The writer finds the raw frames' bits per sample under this tag.
int32_t rawBitsTag(VYNCaptureManager* manager) {
    if (!manager || !VYNJsonParser::getJsonValue<bool>("com.kelmar.vyn.deferjob.raw16.compression", false, ""))
        return 0;
    const VYNVendorTagMap& tags = *manager->getVendorTAG();
    const auto tag = tags.find(kRawBits);
    return tag == tags.end() ? 0 : static_cast<int32_t>(tag->second);
}

}  // namespace

DeferJob::DeferJob(VYNCaptureManager* manager, VYNIOController* store, VYNDataCallback callback)
    : mCaptureManager(manager), mIOController(store), mDataCallback(callback) {}

DeferJob::DeferJob(VYNCaptureManager* manager, VYNIOController* store, VYNDataCallback callback,
                   const DeferJobDescription& stored)
    : DeferJob(manager, store, callback) {
    mDescription = stored;
}

DeferJob::~DeferJob() { releaseJob(); }

// ---- the calls of the capture

void DeferJob::startCapture(const KV& params, const init_info& info, const KV& vendorTags) {
    VYN_LOGI(LOGIC, "DeferJob::startCapture E");
    const CallParams call(params);
    call.log();
    {
        const std::lock_guard lock(mMutex);
        mJobSource = DEFER_DATA_FROM_COLLECTOR;
        mJobState = DEFER_JOB_WAITING;
        if (call.isBurst()) {
            mDescription.info.jobType = call.burstType;
            mDescription.info.groupId = call.groupId;
        }
        CacheItem& initItem = addItem(DEFER_INIT);
        initItem.params = VYN_NEW(KV, info.params);
        initItem.vendorTags = VYN_NEW(KV, vendorTags);
        initItem.staticMeta = VYNMetadata::copyMetadata(info.staticMetadata);
        CacheItem& startItem = addItem(DEFER_START);
        startItem.params = VYN_NEW(KV, params);

        const std::string mode = VYNParamsHolder::get(info.params, "capture_mode");
        const int cameraId = VYNParamsHolder::get<int>(info.params, "camera_id");
        mDescription.captureMode = getVYNCapMode(mode, cameraId);
        mDescription.algoList = VYNParamsHolder::get(info.params, "capture_algo_list");
        mDescription.algoTypes = algoListStringToAlgoTypeVec(VYNParamsHolder::get(params, "capture_algo_list"));
        VYN_LOGI(LOGIC, "captureMode=%d, cameraModeName=%s, cameraId=%d", mDescription.captureMode, mode.c_str(),
                 cameraId);
    }
    mCond.notify_all();
    VYN_LOGI(LOGIC, "DeferJob::startCapture X");
}

int DeferJob::addFrame(const std::vector<image_info_t>& images, const KV& params) {
    VYN_LOGI(LOGIC, "DeferJob::addFrame E");
    if (images.empty()) return -1;
    const CallParams call(params);
    call.log();
    {
        const std::lock_guard lock(mMutex);
        if (mItems.size() < 2 || hasEnd()) return -1;
        if (mDescription.info.jobId == 0) {
            mDescription.info.jobId = call.identity;
            mDescription.pictureTitle = call.title;
        }
        if (call.isBurst()) {
            mDescription.info.jobType = call.burstType;
            mDescription.info.groupId = call.groupId;
        }
        CacheItem& item = addItem(DEFER_ADD);
        item.task.frameIndex = call.frameNumber;
        item.task.role = call.role;
        item.processDataResult = copyPreviewResult(images.front().frameId, "addframe");
    }
    mCond.notify_all();
    VYN_LOGI(LOGIC, "DeferJob::addFrame X");
    return 0;
}

// The request's parameters come with fillJob: only then is the job complete.
int DeferJob::processImage(const KV& params, const std::vector<image_info_t>& images) {
    VYN_LOGI(LOGIC, "DeferJob::processImage E");
    if (images.empty()) return -1;
    const CallParams call(params);
    call.log();
    const std::lock_guard lock(mMutex);
    if (mItems.size() < 2 || hasEnd()) return -1;
    mDescription.deferFd = call.deferFd;
    if (call.isBurst()) {
        mDescription.info.jobType = call.burstType;
        mDescription.info.groupId = call.burstType == BURST_SHOT ? mItems[1].groupId : call.groupId;
    }
    addItem(DEFER_END).processDataResult = copyPreviewResult(images.front().frameId, "process");
    VYN_LOGI(LOGIC, "DeferJob::processImage X");
    return 0;
}

void DeferJob::cancelProcess(const KV& params) {
    VYN_LOGI(LOGIC, "DeferJob::cancelProcess E");
    {
        const std::lock_guard lock(mMutex);
        mJobState = DEFER_JOB_CANCELED;
        addItem(DEFER_END).params = VYN_NEW(KV, params);
    }
    mCond.notify_all();
}

bool DeferJob::fillJob(CaptureData& capture) {
    VYN_LOGI(LOGIC, "DeferJob fillJob E");
    {
        const std::lock_guard lock(mMutex);
        const size_t frames = mItems.size() < 3 ? 0 : mItems.size() - 3;
        const auto& kept = capture.frameItems;
        if (!hasEnd() || kept.size() != frames || std::any_of(kept.begin(), kept.end(), [](const DeferItemData& frame) {
                return frame.imageInfos.empty();
            })) {
            VYN_LOGE(LOGIC, "%zu frames were recorded, %zu were kept", frames, kept.size());
            return false;
        }
        const int32_t tag = rawBitsTag(mCaptureManager);
        for (size_t i = 0; i < frames; ++i) {
            CacheItem& item = mItems[i + 2];
            item.params = VYN_NEW(KV, std::move(capture.frameItems[i].params));
            item.imageInfo = std::move(capture.frameItems[i].imageInfos.front());
            item.rawBppTag = tag;
        }
        capture.frameItems.clear();

        CacheItem& end = mItems.back();
        end.params = VYN_NEW(KV, std::move(capture.processItem.params));
        end.sloganInfo = takeWatermark(capture.processItem.sloganInfo);
        if (capture.processItem.depthmapInfo.depthBuffer)
            end.depthMap = VYN_NEW(depth_map_data, std::exchange(capture.processItem.depthmapInfo, {}));
        for (CacheItem& item : mItems) {
            item.jobType = mDescription.info.jobType;
            item.groupId = mDescription.info.groupId;
            item.jobId = mDescription.info.jobId;
            item.task.cnt = mItems.size();
        }
        logItems();
    }
    mCond.notify_all();
    VYN_LOGI(LOGIC, "DeferJob fillJob X");
    return true;
}

CacheItem& DeferJob::addItem(int32_t type) {
    CacheItem& item = mItems.emplace_back();
    item.jobType = mDescription.info.jobType;
    item.groupId = mDescription.info.groupId;
    item.jobId = mDescription.info.jobId;
    item.task.type = type;
    getClockTimeNs(item.task.queueTiming);
    return item;
}

ProcessDataResult* DeferJob::copyPreviewResult(int64_t frameId, const char* call) const {
    ProcessDataResult* result = mCaptureManager
                                    ? VYN_NEW(ProcessDataResult, mCaptureManager->copyPreviewResult(frameId))
                                    : VYN_NEW(ProcessDataResult);
    if (mSimulationMode != SIMULATION_NONE) VYNSimulation::simulationPreviewDataResult(frameId, *result);
    const ASDResultData& asd = result->asd.asdResult;
    VYN_LOGI(LOGIC,
             "%s mStorageJob previewResutData, previewResultData: %p, curHDRScene: %d, currASDIcon: %d, hdrScope: %d",
             call, result, asd.curHDRScene, asd.currASDIcon, asd.hdrScope);
    return result;
}

void DeferJob::logItems() const {
    for (size_t i = 0; i < mItems.size(); ++i) {
        const CacheItem& item = mItems[i];
        VYN_LOGI(LOGIC,
                 "task[%zu] : type %d role %d queueTiming %lld frameIndex %lld params %p imageInfo.imagebuffer %p", i,
                 item.task.type, item.task.role, static_cast<long long>(item.task.queueTiming),
                 static_cast<long long>(item.task.frameIndex), item.params, item.imageInfo.imageBuffer);
    }
}

// ---- what it is

int64_t DeferJob::getJobId(bool wait) {
    std::unique_lock lock(mMutex);
    if (wait)  // not for ever: the frame may be due from the very thread that waits here
        mCond.wait_for(lock, kLongestWait,
                       [this] { return mDescription.info.jobId != 0 || mJobState == DEFER_JOB_CANCELED; });
    VYN_LOGI(LOGIC, "jobId=%ld", mDescription.info.jobId);
    return mDescription.info.jobId;
}

void DeferJob::checkWaitByJobId() {
    {
        const std::lock_guard lock(mMutex);
        if (mDescription.info.jobId == 0) mDescription.info.jobId = -1;
    }
    VYN_LOGI(LOGIC, "notifyJobReadyCond: this=%p", this);
    mCond.notify_all();
}

DeferJobDescription DeferJob::describe() const {
    const std::lock_guard lock(mMutex);
    return mDescription;
}

JobInfo DeferJob::getJobInfo() const {
    const std::lock_guard lock(mMutex);
    return mDescription.info;
}

DeferJobState DeferJob::getJobState() const {
    const std::lock_guard lock(mMutex);
    VYN_LOGD(LOGIC, "jobState=%d", mJobState);
    return mJobState;
}

void DeferJob::setJobState(DeferJobState state) {
    const std::lock_guard lock(mMutex);
    VYN_LOGI(LOGIC, "state=%d", state);
    mJobState = state;
}

DeferDataSource DeferJob::getJobSource() const {
    const std::lock_guard lock(mMutex);
    return mJobSource;
}

bool DeferJob::isCached() const { return getJobSource() != DEFER_DATA_FROM_DISK; }

}  // namespace android
