#pragma once

#include "deferred/CaptureData.h"
#include "storage/JobRecords.h"

#include <pictral/VYNThreadPool.h>

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

namespace android {

class DeferJob;
class VYNCaptureManager;
class VYNIOController;

enum DeferJobState : int32_t {
    DEFER_JOB_WAITING = 0,    // the only one in which a job is saved or chosen
    DEFER_JOB_RUNNING = 1,    // being replayed
    DEFER_JOB_PROCESSED = 2,  // its picture is made; the application has not confirmed it yet
    DEFER_JOB_CANCELED = 3,   // given up while it was recorded, or of no use
    DEFER_JOB_STOPPED = 4,
    DEFER_JOB_STOPPING = 5
};

// How urgent the application finds a job.
enum DeferJobProcLevel : int32_t {
    DEFER_LEVEL_RT = 0,
    DEFER_LEVEL_1 = 1,  // it waits for this job
    DEFER_LEVEL_2 = 2,
    DEFER_LEVEL_3 = 3,
    DEFER_LEVEL_DEFAULT = 4,
    DEFER_LEVEL_NONE = 5  // not said
};

// What capture a job is. It is complete once the capture is recorded.
struct DeferJobDescription {
    JobInfo info;  // job id 0: no frame has come yet
    VYNCapMode captureMode = CAP_MODE_UNKNOWN;
    std::string algoList;             // of the initialisation
    std::vector<AlgoType> algoTypes;  // of the start
    std::string pictureTitle;
    int32_t deferFd = 0;  // not 0: the application brings files for the picture
};

// One frame on its way to the capture manager, with references of its own.
struct ReplayFrame {
    const KV* params;  // these two stay the job's
    const ProcessDataResult* previewResult;
    image_info_t image;

    void forget();   // the manager took it over
    void release();  // it did not
};

// What a replay gives the manager. The manager takes frames, watermark and depth map over; the rest goes with the
// object. params and previewResult are valid until the manager has got the request.
struct ReplayItems {
    std::vector<ReplayFrame> frames;
    const KV* params = nullptr;
    const ProcessDataResult* previewResult = nullptr;
    slogan_info_v watermark;
    depth_map_data depthMap;

    ReplayItems();
    ~ReplayItems();
    ReplayItems(const ReplayItems&) = delete;
    ReplayItems& operator=(const ReplayItems&) = delete;
};

// Items that a job has given up. They are released with the object, and the client closes its images: no lock may be
// held then.
class GivenUpItems {
public:
    GivenUpItems() = default;
    GivenUpItems(std::vector<CacheItem> items, VYNDataCallback callback)
        : mItems(std::move(items)), mCallback(callback) {}
    GivenUpItems(GivenUpItems&&) = default;
    GivenUpItems& operator=(GivenUpItems&& other) noexcept;
    ~GivenUpItems() { release(); }
    void release();

private:
    std::vector<CacheItem> mItems;
    VYNDataCallback mCallback = nullptr;
};

// One capture that is processed later. It holds its items while they are recorded and while they are replayed; in
// between they are the store's. Its mutex is taken inside the governor's job mutex, never around it, and never while
// the client or the manager is called.
class DeferJob {
public:
    // All three may be null and outlive the job.
    DeferJob(VYNCaptureManager* manager, VYNIOController* store, VYNDataCallback callback);
    DeferJob(VYNCaptureManager* manager, VYNIOController* store, VYNDataCallback callback,
             const DeferJobDescription& stored);
    ~DeferJob();
    DeferJob(const DeferJob&) = delete;
    DeferJob& operator=(const DeferJob&) = delete;

    // ---- recording, by one thread at a time
    void startCapture(const KV& params, const init_info& info, const KV& vendorTags);
    int addFrame(const std::vector<image_info_t>& images, const KV& params);  // -1: nothing is recorded
    int processImage(const KV& params, const std::vector<image_info_t>& images);
    void cancelProcess(const KV& params);
    // Completes the items with what the reference-frame entry kept, and takes it over. False: it does not fit the calls
    // and stays the caller's.
    bool fillJob(CaptureData& capture);
    // May wait, some seconds at most, until the first frame has come or the capture is cancelled: not with the
    // governor's mutex. 0: still none.
    int64_t getJobId(bool wait);
    void checkWaitByJobId();  // a capture that ends without a frame never gets an id

    // ---- what it is
    DeferJobDescription describe() const;
    JobInfo getJobInfo() const;
    DeferJobState getJobState() const;
    void setJobState(DeferJobState state);
    DeferDataSource getJobSource() const;
    bool isCached() const;  // not only on disk

    // ---- loading. The loader brings the items; whoever replays the job takes them.
    void beginLoad();
    void addInitItem(const CacheItem& item);
    void addStartCaptureItem(const CacheItem& item);
    void addAddFrameItem(const CacheItem& item);
    void addProcessImageItem(const CacheItem& item);
    void endLoad(DeferDataSource source, int32_t error, int32_t cost);  // ms
    int32_t getLoadError() const;                                       // an IOResultType
    int32_t getLoadCost() const;
    // These wait for the item or for the end of a load that failed; then it is empty. Its pointers stay the job's.
    CacheItem getInitItem();
    CacheItem getStartCaptureItem();
    CacheItem getProcessImageItem();
    std::vector<CacheItem> getAddFrameItems();  // none of a cancelled capture
    // Once all items are here. A job from disk gives its frames away, since the files are still there. One from memory
    // keeps everything and gives references and copies, so that it can be stopped and saved again. False: no memory.
    bool takeForReplay(ReplayItems& out);

    // ---- the end
    enum SaveResult { SAVED, NOT_SAVED, REFUSED };
    // Hands the items to the store when the job is waiting; else, or without items, nothing happens. Refused items are
    // still here. Never calls the client.
    SaveResult saveJob();
    // What the items still name. Afterwards the job may be loaded again.
    [[nodiscard]] GivenUpItems giveUp();
    void releaseJob() { giveUp().release(); }  // with no lock held

    // ---- what the scheduler notes; under the governor's job mutex
    int64_t mSequence = -1;
    int32_t mSimulationMode = 0;  // of the capture; 0 when it comes from disk
    int32_t mTriggerPriority = 0;
    int32_t mTriggerType = 0;  // 1: the application named the job
    int64_t mTriggerTimestamp = 0;
    int32_t mProcLevel = DEFER_LEVEL_DEFAULT;
    std::string mAccessExifData;
    JobInfo mParallelJob;  // the one that was running when this one started
    std::string mParallelPictureTitle;
    bool mInTrashBin = false;
    int32_t mEndedProcesses = 0;  // earlier ones that ended before its picture was confirmed, perhaps because of it
    int32_t mFailures = 0;        // in this process: it could not be read, or its picture not be kept
    bool mSentToCaptureManager = false;
    int32_t mStopCount = 0;
    bool mAllowNextJob = false;
    bool mDeleted = false;  // by the application, while it was in use

private:
    CacheItem& addItem(int32_t type);  // both need the mutex
    void takeBurst(CacheItem& item, const KV& params);
    ProcessDataResult* copyPreviewResult(int64_t frameId, const char* call) const;
    void setLoadedItem(size_t index, const CacheItem& item);
    bool hasEnd() const;
    void logItems() const;

    VYNCaptureManager* const mCaptureManager;
    VYNIOController* const mIOController;
    const VYNDataCallback mDataCallback;

    mutable std::mutex mMutex;  // over the members below
    std::condition_variable mCond;
    std::vector<CacheItem> mItems;  // initialisation, start, frames, request
    DeferJobDescription mDescription;
    DeferJobState mJobState = DEFER_JOB_WAITING;
    DeferDataSource mJobSource = DEFER_DATA_NONE;
    int32_t mLoadError = 0;
    int32_t mLoadCost = 0;
};

// Brings the items of saved jobs back, one job at a time, on a thread of its own.
class DeferJobLoader {
public:
    explicit DeferJobLoader(VYNIOController* store);
    void loadJob(const std::shared_ptr<DeferJob>& job);  // nothing when the job still holds what it recorded

private:
    void load(const std::shared_ptr<DeferJob>& job);

    VYNIOController* const mIOController;
    VYNThreadPool mPool;
};

}  // namespace android
using android::DeferJob;
using android::DeferJobDescription;
using android::DeferJobLoader;
using android::DeferJobProcLevel;
using android::DeferJobState;
using android::ReplayFrame;
using android::ReplayItems;
using enum android::DeferJobProcLevel;
using enum android::DeferJobState;
