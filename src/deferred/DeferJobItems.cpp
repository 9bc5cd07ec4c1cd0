// The items of a job on their way from the store, into a replay, and back.

#include "deferred/DeferJob.h"

#include "model/CaptureImages.h"
#include "model/CaptureKind.h"
#include "model/PixelFormats.h"
#include "model/SloganBlocks.h"
#include "storage/VYNIOController.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <set>
#include <utility>

namespace android {

namespace {

// The same frame for a second user. The application's objects stay with the first, who has the client close them.
bool copyImage(const image_info_t& image, bool withPixels, image_info_t& out) {
    out = image;
    // Only this user's record is cleared, so the handles stay valid in the source image.
    out.imageBufferObj = out.imageObj = out.metaObj = 0;
    out.metaBuffer = nullptr;
    out.imageBuffer = copyBuffer(image.imageBuffer, withPixels);
    out.tdataBuffer = copyBuffer(image.tdataBuffer, false);
    out.logicMetadata = VYNMetadata::copyMetadata(image.logicMetadata);
    out.physicMetadata = VYNMetadata::copyMetadata(image.physicMetadata);
    // A pointer that is null on both sides counts as copied; a copy missing for a source that is
    // there is a failure. tdataBuffer is not part of the check. After a failure, the parts already
    // copied stay in out for its owner to release.
    return !image.imageBuffer == !out.imageBuffer && !image.logicMetadata == !out.logicMetadata &&
           !image.physicMetadata == !out.physicMetadata;
}

void forget(image_info_t& image) {
    // Drops the pointers without freeing anything, so somebody else must own the memory by then,
    // as after the struct copy in takeImage.
    image.imageBuffer = image.tdataBuffer = nullptr;
    image.logicMetadata = image.physicMetadata = nullptr;
}

// What the manager gets of an item's frame.
image_info_t takeImage(image_info_t& image) {
    image_info_t taken = image;
    forget(image);
    return taken;
}

bool isYuv(AHardwareBuffer* buffer) {
    VynBufferDesc desc;
    if (buffer) camVynBufferDesc(buffer, &desc);
    return pixelLayout(desc.format).chroma != Chroma::None;
}

slogan_info_v copySloganInfo(const slogan_info_v& from) {
    slogan_info_v copy = from;
    for (size_t i = 0; i < from.sloganInfos.size(); ++i) copySloganComponent(from.sloganInfos[i], copy.sloganInfos[i]);
    return copy;
}

depth_map_data copyDepthmapInfo(const depth_map_data& from) {
    depth_map_data copy = from;
    copy.depthBuffer = static_cast<uint8_t*>(copyTracedBlock(from.depthBuffer, from.depthBufferLen));
    if (!copy.depthBuffer) {
        // The length has to go with the block, or a reader would trust it. The caller is not told,
        // and the replay goes on without depth data.
        copy.depthBufferLen = 0;
        VYN_LOGE(LOGIC, "deep copy depthmapInfo failed !");
    }
    return copy;
}

}  // namespace

void ReplayFrame::forget() { android::forget(image); }

void ReplayFrame::release() {
    // Each pointer becomes null as it is released. ~ReplayItems calls this for every frame still
    // in its list, and one already released or forgotten has nothing left to free.
    VYN_BUFFER_RELEASE(std::exchange(image.imageBuffer, nullptr));
    VYN_BUFFER_RELEASE(std::exchange(image.tdataBuffer, nullptr));
    VYN_FREE(std::exchange(image.logicMetadata, nullptr));
    VYN_FREE(std::exchange(image.physicMetadata, nullptr));
}

ReplayItems::ReplayItems() = default;

ReplayItems::~ReplayItems() {
    for (ReplayFrame& frame : frames) frame.release();
    releaseSloganBlocks(watermark);
    VYN_FREE(depthMap.depthBuffer);
}

// ---- loading

void DeferJob::beginLoad() {
    const std::lock_guard lock(mMutex);
    // An error left from an earlier load would end the waits in the getters at once and give them
    // empty items.
    mLoadError = 0;
}

// The first two items come twice from disk: as soon as they are read, and with the others.
void DeferJob::setLoadedItem(size_t index, const CacheItem& item) {
    {
        const std::lock_guard lock(mMutex);
        // A missing slot is filled with an empty item, and the second arrival leaves the size as
        // it is. resize would also cut off whatever lies behind the two, so frames may be added
        // only after both have come for the last time.
        mItems.resize(2);
        mItems[index] = item;
    }
    mCond.notify_all();
}

void DeferJob::addInitItem(const CacheItem& item) { setLoadedItem(0, item); }
void DeferJob::addStartCaptureItem(const CacheItem& item) { setLoadedItem(1, item); }

void DeferJob::addAddFrameItem(const CacheItem& item) {
    const std::lock_guard lock(mMutex);
    mItems.push_back(item);
}

void DeferJob::addProcessImageItem(const CacheItem& item) {
    addAddFrameItem(item);
    mCond.notify_all();
}

void DeferJob::endLoad(DeferDataSource source, int32_t error, int32_t cost) {
    {
        const std::lock_guard lock(mMutex);
        // takeForReplay moves or copies the items depending on the source, so it has to be set
        // before the end item lets a replay begin.
        mJobSource = source;
        mLoadError = error;
        mLoadCost = cost;
    }
    mCond.notify_all();
}

int32_t DeferJob::getLoadError() const {
    const std::lock_guard lock(mMutex);
    return mLoadError;
}

int32_t DeferJob::getLoadCost() const {
    const std::lock_guard lock(mMutex);
    return mLoadCost;
}

// The caller must hold mMutex. The end item has to be added last: a frame pushed behind it would
// make this false again.
bool DeferJob::hasEnd() const { return !mItems.empty() && mItems.back().task.type == DEFER_END; }

CacheItem DeferJob::getInitItem() {
    std::unique_lock lock(mMutex);
    // Slot 0 may exist and still be empty if the start item came first, hence the test of params.
    // A load error also ends the wait, and wins even over an item that is there.
    mCond.wait(lock, [this] { return mLoadError != 0 || (!mItems.empty() && mItems[0].params); });
    if (mLoadError == 0) return mItems[0];
    VYN_LOGI(LOGIC, "DeferJob::getInitItem X loadError=%d", mLoadError);
    return {};
}

CacheItem DeferJob::getStartCaptureItem() {
    std::unique_lock lock(mMutex);
    mCond.wait(lock, [this] { return mLoadError != 0 || (mItems.size() >= 2 && mItems[1].params); });
    return mLoadError == 0 ? mItems[1] : CacheItem{};
}

std::vector<CacheItem> DeferJob::getAddFrameItems() {
    std::unique_lock lock(mMutex);
    mCond.wait(lock, [this] { return mLoadError != 0 || (hasEnd() && mItems.back().params); });
    std::vector<CacheItem> frames;
    if (mLoadError == 0 && mJobState != DEFER_JOB_CANCELED)
        std::copy_if(mItems.begin(), mItems.end(), std::back_inserter(frames),
                     [](const CacheItem& item) { return item.task.type == DEFER_ADD; });
    return frames;
}

CacheItem DeferJob::getProcessImageItem() {
    std::unique_lock lock(mMutex);
    mCond.wait(lock, [this] { return mLoadError != 0 || (hasEnd() && mItems.back().params); });
    return mLoadError == 0 ? mItems.back() : CacheItem{};
}

// ---- replay

// Algorithms work in place: on the frame in slot 0, and in serial modes on all. A job that can come again needs its
// pixels unchanged. In slot 0 is the first frame of the leading camera, by its arrival or by its number.
bool DeferJob::takeForReplay(ReplayItems& out) {
    const std::lock_guard lock(mMutex);
    if (!hasEnd()) return false;
    // Items read from disk are handed over; otherwise they are copied and the job keeps its own
    // for another try.
    const bool keeps = mJobSource != DEFER_DATA_FROM_DISK;
    if (keeps) VYN_LOGI(LOGIC, "isCached job, backup it, make it cancelable during process");
    const bool changesAll = !isParallelMode(mDescription.captureMode);
    std::set<int> cameras;
    std::map<int, const CacheItem*> lowest;  // numbers of each
    for (const CacheItem& item : mItems) {
        if (item.task.type != DEFER_ADD) continue;
        const CacheItem*& other = lowest[item.imageInfo.role];
        if (!other || item.imageInfo.frameId < other->imageInfo.frameId) other = &item;
    }
    for (CacheItem& item : mItems) {
        if (item.task.type != DEFER_ADD) continue;
        // The frame joins the list before it is filled, so that ~ReplayItems frees a partial copy
        // when copyImage fails.
        ReplayFrame& frame = out.frames.emplace_back(ReplayFrame{item.params, item.processDataResult, {}});
        if (!keeps) {
            frame.image = takeImage(item.imageInfo);
            continue;
        }
        const image_info_t& image = item.imageInfo;
        // With frames 7, 5 and 6 of one leading camera, 7 counts as first by arrival and 5 by
        // number. Both are copied with pixels if they are YUV, 6 only if changesAll is set as
        // well.
        const bool isFirst =
            !isCompanionRole(image.role) && (cameras.insert(image.role).second || lowest[image.role] == &item);
        if (!copyImage(image, (isFirst || changesAll) && isYuv(image.imageBuffer), frame.image)) {
            VYN_LOGE(LOGIC, "no memory to replay job %ld", mDescription.info.jobId);
            return false;
        }
    }
    CacheItem& end = mItems.back();
    out.params = end.params;
    out.previewResult = end.processDataResult;
    if (end.sloganInfo) {
        out.watermark = keeps ? copySloganInfo(*end.sloganInfo) : *end.sloganInfo;
        if (!keeps) end.sloganInfo->reset();
    }
    // The exchange leaves an empty depth map in the item, so the buffer keeps a single owner,
    // which frees it in ~ReplayItems.
    if (end.depthMap) out.depthMap = keeps ? copyDepthmapInfo(*end.depthMap) : std::exchange(*end.depthMap, {});
    return true;
}

// ---- the end

DeferJob::SaveResult DeferJob::saveJob() {
    VYN_LOGI(LOGIC, "DeferJob::saveJob E");
    const std::lock_guard lock(mMutex);
    if (mJobState != DEFER_JOB_WAITING) {
        VYN_LOGI(LOGIC, "jobState=%d, not save it!", mJobState);
        return NOT_SAVED;
    }
    if (mItems.empty()) return NOT_SAVED;
    // After a refusal the job still has its items, and giveUp can take them out.
    if (!mIOController || !mIOController->saveJob(mItems)) return REFUSED;
    mItems.clear();
    // With this source, the next DeferJobLoader::loadJob reads the items from the store instead of
    // skipping the load.
    mJobSource = DEFER_DATA_NONE;
    VYN_LOGI(LOGIC, "DeferJob::saveJob X");
    return SAVED;
}

GivenUpItems DeferJob::giveUp() {
    const std::lock_guard lock(mMutex);
    const bool isFromDisk = mJobSource == DEFER_DATA_FROM_DISK;  // the client knows nothing of such images
    if (!mItems.empty()) VYN_LOGI(LOGIC, "job [%ld] isCached=%d, release job!", mDescription.info.jobId, !isFromDisk);
    mJobSource = DEFER_DATA_NONE;
    // The items leave the job under its lock, but GivenUpItems::release can free them later
    // without it.
    return {std::exchange(mItems, {}), isFromDisk ? nullptr : mDataCallback};
}

GivenUpItems& GivenUpItems::operator=(GivenUpItems&& other) noexcept {
    std::swap(mItems, other.mItems);
    std::swap(mCallback, other.mCallback);
    return *this;
}

void GivenUpItems::release() {
    // The list is emptied before the first item is released, so a second call finds nothing to do.
    for (const CacheItem& item : std::exchange(mItems, {})) VYNFileStorage::releaseOneTask(item, mCallback);
}

}  // namespace android
