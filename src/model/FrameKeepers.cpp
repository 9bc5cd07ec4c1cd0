/*
 * Gathers the buffers of a capture, which arrive one by one, into the slots of one record, and
 * keeps copies of records for pipelines that run in parallel. An image and its tuning or depth
 * data may come in either order: the first takes a slot, the second joins it by frame number and
 * role. The slot states in mUse, the counts and the roles seen so far describe one record until
 * reset(), so a new record needs a reset() first. The copies are found by the calling thread,
 * whose pipeline must have been named before.
 */
#include <pictral/FrameKeepers.h>

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <unistd.h>

#include <algorithm>
#include <utility>

namespace android {

namespace {

// Moves tuning and depth buffers to a slot that lacks them.
void takeCompanions(VYNBufferInfo& to, VYNBufferInfo& from) {
    // What the target has already stays in the source, whose owner still has to release it; what
    // moves leaves a null behind, so a later release of the source cannot touch it.
    if (!to.tdataBuffer) std::swap(to.tdataBuffer, from.tdataBuffer);
    if (!to.subImageBuffer) std::swap(to.subImageBuffer, from.subImageBuffer);
}

// The pointers here are just those that PictralData::reset() deletes. Two records hold them
// afterwards, and only one may run into reset() with them.
void shareSideRecords(PictralData& copy, const PictralData& record) {
    copy.sideData = record.sideData;
    copy.pLocalHDRInfo = record.pLocalHDRInfo;
    copy.pRearDepth = record.pRearDepth;
    copy.pFrontDepth = record.pFrontDepth;
    copy.groupInfo = record.groupInfo;
    copy.pSrcUltraHDRInfo = record.pSrcUltraHDRInfo;
    copy.pUltraHDRInfo = record.pUltraHDRInfo;
}

void deleteCopy(PictralData* copy) {
    // Assigning an empty record's pointers sets them to null, so the destructor of the copy finds
    // nothing to delete there.
    shareSideRecords(*copy, PictralData());  // they belong to the capture's own record
    VYN_DELETE(copy);
}

}  // namespace

// ---- VYNCapBufferMgr

int VYNCapBufferMgr::freeSlot(int from) const {
    // Two passes: from the wanted place to the end, then from the start. With from = 3, slots 0 to
    // 2 are tried only when 3 and all behind it are in use.
    for (const int begin : {std::clamp(from, 0, kMaxInputFrames), 0})
        for (int i = begin; i < kMaxInputFrames; ++i)
            if (mUse[i] == Use::Free) return i;
    return -1;
}

// Each camera's tuning data has a role of its own; a single camera's may have any. Only the main camera's never has
// another one's: what comes under such a role is ahead of its own image. Depth belongs to the master.
bool VYNCapBufferMgr::belongTogether(int companionRole, int imageRole, int masterRole) const {
    const bool isMaster = imageRole == masterRole;
    // The sets hold the roles seen since reset(), the arriving one included, so the answer can
    // change during a capture. With a master of role IMAGE_ROLE_SUB alone, IMAGE_ROLE_MAIN_TDATA
    // belongs to it; once an image of a second role has come, it no longer does.
    const bool singleCamera = mImageRoles.size() <= 1 && mTuningRoles.size() <= 1;
    const bool takesAny = isMaster && singleCamera && imageRole != IMAGE_ROLE_MAIN;
    switch (companionRole) {
        case IMAGE_ROLE_AI_DEPTH:
            return isMaster;
        case IMAGE_ROLE_MAIN_TDATA:
            return takesAny || imageRole == IMAGE_ROLE_MAIN || imageRole == IMAGE_ROLE_SYNC_DEBUG;
        case IMAGE_ROLE_SUB_TDATA:
            return takesAny || imageRole == IMAGE_ROLE_SUB || imageRole == IMAGE_ROLE_THIRD;
        case IMAGE_ROLE_THIRD_TDATA:
            return takesAny || imageRole == IMAGE_ROLE_THIRD;
        default:
            return false;
    }
}

// The slot where the image's companions wait, with all of them; else a free one.
int VYNCapBufferMgr::slotForImage(PictralData& copy, const VYNBufferInfo& image, int masterRole) {
    int found = -1;
    for (int i = 0; i < kMaxInputFrames; ++i) {
        VYNBufferInfo& slot = copy.vynInputBuff[i];
        if (mUse[i] != Use::AwaitsImage || slot.frameId != image.frameId ||
            !belongTogether(slot.role, image.role, masterRole))
            continue;
        if (found < 0) {
            found = i;
            continue;
        }
        // Tuning and depth data of one frame may have waited in two slots. The first slot takes
        // what it lacks before the second is released, as the release would free those buffers
        // too.
        takeCompanions(copy.vynInputBuff[found], slot);
        copy.releaseInputBuffer(i);
        // The release clears only pointers; frame number and role go here.
        slot = VYNBufferInfo();
        mUse[i] = Use::Free;
    }
    if (found >= 0) return found;
    // The master's images fill from the front, those of other cameras from the middle: with
    // frameNum 6 their search begins at slot 3.
    return freeSlot(image.role == masterRole || copy.frameNum < 2 ? 0 : copy.frameNum / 2);
}

int VYNCapBufferMgr::slotForCompanion(const PictralData& copy, const VYNBufferInfo& companion, int masterRole) const {
    for (int i = 0; i < kMaxInputFrames; ++i) {
        const VYNBufferInfo& slot = copy.vynInputBuff[i];
        // A slot that has this kind of companion already is passed over, so a second one for the
        // same frame waits in a slot of its own instead of replacing the first.
        const bool taken = companion.role == IMAGE_ROLE_AI_DEPTH ? slot.subImageBuffer : slot.tdataBuffer;
        if (mUse[i] == Use::HasImage && slot.frameId == companion.frameId && !taken &&
            belongTogether(companion.role, slot.role, masterRole))
            return i;
    }
    return -1;
}

// Takes what is in slot 0 of the frame and gives the slot where it ended up, or null when none is
// free; the frame then keeps its buffers. Only images count in mMasterNum and mSlaveNum.
VYNBufferInfo* VYNCapBufferMgr::addBuffer(PictralData* copy, PictralData* frame, int) {
    if (!copy || !frame) return nullptr;
    VYNBufferInfo& arrived = frame->vynInputBuff[0];
    const int masterRole = frame->param("master_role", 0);
    const std::lock_guard lock(mMutex);

    int index = -1;
    if (isCompanionRole(arrived.role)) {
        if (isTuningRole(arrived.role)) mTuningRoles.insert(arrived.role);
        index = slotForCompanion(*copy, arrived, masterRole);
        if (index >= 0) {
            takeCompanions(copy->vynInputBuff[index], arrived);
            frame->releaseInputBuffer(0);  // the image has metadata of its own
            return &copy->vynInputBuff[index];
        }
        index = freeSlot(belongTogether(arrived.role, masterRole, masterRole) ? 0 : copy->frameNum / 2);
        if (index < 0) return nullptr;
        mUse[index] = Use::AwaitsImage;
    } else {
        mImageRoles.insert(arrived.role);
        index = slotForImage(*copy, arrived, masterRole);
        if (index < 0) return nullptr;
        mUse[index] = Use::HasImage;
        ++(arrived.role == masterRole ? mMasterNum : mSlaveNum);
    }
    // The order matters: first the image takes over the companions that waited in the slot, then
    // the rest of the slot is released, such as the companion's own metadata, and only then is it
    // overwritten. The frame still holds the same pointers afterwards, so only one of the two
    // records may release them.
    takeCompanions(arrived, copy->vynInputBuff[index]);
    copy->releaseInputBuffer(index);
    copy->vynInputBuff[index] = arrived;
    copy->logicMetadata[index] = frame->logicMetadata[0];
    copy->physicMetadata[index] = frame->physicMetadata[0];
    return &copy->vynInputBuff[index];
}

// Moves the images to the front in their order and gives the new place of the caller's slot, whose
// address would otherwise point to other contents. With an image in slot 0 nothing moves, even if
// there are gaps farther back.
VYNBufferInfo* VYNCapBufferMgr::closeGap(PictralData& copy, VYNBufferInfo* slot) {
    const std::lock_guard lock(mMutex);
    if (mUse[0] == Use::HasImage) return slot;
    // Depth and tuning data that wait for an image of the camera that is named stand behind.
    int places = 0;
    // An example: waiting, image, free, image. The image in 1 changes places with slot 0, then the
    // one in 3 with slot 1, which gives image, image, free, waiting. The state, the buffers and
    // both metadata pointers must move together.
    for (int i = 0; i < kMaxInputFrames; ++i) {
        if (mUse[i] != Use::HasImage) continue;
        const int place = places++;
        std::swap(mUse[place], mUse[i]);
        std::swap(copy.vynInputBuff[place], copy.vynInputBuff[i]);
        std::swap(copy.logicMetadata[place], copy.logicMetadata[i]);
        std::swap(copy.physicMetadata[place], copy.physicMetadata[i]);
        if (slot == &copy.vynInputBuff[i])
            slot = &copy.vynInputBuff[place];
        else if (slot == &copy.vynInputBuff[place])
            slot = &copy.vynInputBuff[i];
    }
    return slot;
}

int VYNCapBufferMgr::getBufferNum(CameraType camera) const {
    const std::lock_guard lock(mMutex);
    switch (camera) {
        case CAMERA_TYPE_MASTER:
            return mMasterNum;
        case CAMERA_TYPE_SLAVE:
            return mSlaveNum;
        default:
            return mMasterNum + mSlaveNum;
    }
}

// Forgets the states without releasing a buffer; those belong to the record. A later addBuffer
// releases whatever it finds in the slot that it picks.
void VYNCapBufferMgr::reset() {
    const std::lock_guard lock(mMutex);
    std::fill(std::begin(mUse), std::end(mUse), Use::Free);
    mMasterNum = mSlaveNum = 0;
    mImageRoles.clear();
    mTuningRoles.clear();
}

void VYNCapBufferMgr::printAllBufferInfo(PictralData* copy) {
    if (!copy) return;
    for (int i = 0; i < kMaxInputFrames; ++i) {
        const VYNBufferInfo& slot = copy->vynInputBuff[i];
        VYN_LOGI(LOGIC,
                 "%d/%d, frameId: %lld, timestamp: %lld, role: %d, dataType: %d, evType: %d, logicMeta: %p, "
                 "physicMeta: %p, imageBuffer: %p, tdataBuffer: %p, subImageBuffer: %p",
                 i, copy->frameNum, static_cast<long long>(slot.frameId), static_cast<long long>(slot.timestamp),
                 slot.role, slot.dataType, slot.evType, copy->logicMetadata[i], copy->physicMetadata[i],
                 slot.imageBuffer, slot.tdataBuffer, slot.subImageBuffer);
    }
}

void VYNCapBufferMgr::dumpAll(PictralData* copy, const std::function<void(VynBufferPlanes&, int)>& dump) {
    if (!copy || !dump) return;
    // Goes over all slots and not just frameNum of them, since images of other cameras may stand
    // behind a gap. An image that cannot be locked is skipped.
    for (int i = 0; i < kMaxInputFrames; ++i) {
        if (!copy->vynInputBuff[i].imageBuffer) continue;
        PlaneLock lock(copy->vynInputBuff[i].imageBuffer, kLockRead);
        if (lock) dump(lock.planes, i);
    }
}

// ---- VYNParalParamMgr

void VYNParalParamMgr::updateParallelParam(int tid, const std::string& pipelineName) {
    const std::lock_guard lock(mMutex);
    mPipelines[tid] = pipelineName;
}

// All targets share one copy with pixels of its own, which is deleted when the last of them lets
// go. The side records are not counted, so the capture's own record must outlive the use of the
// copy.
void VYNParalParamMgr::updateTargetInfo(PictralData* record, const std::vector<std::string>& targets) {
    if (!record || targets.empty()) return;
    const std::shared_ptr<PictralData> copy(VYN_NEW(PictralData, record), deleteCopy);
    if (!copy->cloneInputs()) {
        VYN_LOGE(ALGO_PIPELINE, "no copy of %p for %zu pipelines, they use the record itself", record, targets.size());
        return;
    }
    shareSideRecords(*copy, *record);
    std::vector<std::shared_ptr<PictralData>> former;  // goes after the lock
    const std::lock_guard lock(mMutex);
    // The replaced copies are collected, so that freeing their buffers does not hold up other
    // threads at the mutex.
    for (const auto& target : targets) former.push_back(std::exchange(mCopies[target], copy));
}

// Null for a thread without a pipeline name or a pipeline without a copy. The bare pointer does
// not keep the copy alive: it must not be used after the pipeline's copy is released or replaced.
PictralData* VYNParalParamMgr::getCopyBuffer() const {
    const std::lock_guard lock(mMutex);
    const auto pipeline = mPipelines.find(gettid());
    if (pipeline == mPipelines.end()) return nullptr;
    const auto copy = mCopies.find(pipeline->second);
    return copy == mCopies.end() ? nullptr : copy->second.get();
}

// The thread keeps its pipeline name, so getCopyBuffer gives null there until a new copy is made.
// An unknown name changes nothing.
void VYNParalParamMgr::releaseCopyBuffer(const std::string& pipelineName) {
    std::shared_ptr<PictralData> copy;  // goes after the lock
    const std::lock_guard lock(mMutex);
    if (const auto node = mCopies.extract(pipelineName)) copy = std::move(node.mapped());
}

}  // namespace android
