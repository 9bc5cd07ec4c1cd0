#pragma once

// What a capture record keeps beside its work record: where each arriving frame goes, and copies of the frames for
// pipelines that must not see what others change in them.

#include <pictral/PictralData.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace android {

// Gives every frame of a capture its slot: the master camera's frames stand first, the others from the middle on.
class PICTRAL_API VYNCapBufferMgr {
public:
    virtual ~VYNCapBufferMgr() = default;

    // Puts the first slot of a frame's record, with its metadata, into the capture's copy, which owns it from then on:
    // the caller forgets the frame's inputs (clearInputs). Tuning data and depth join the slot of their image, or wait
    // for it in one of their own. Null when no slot is left: the frame's record keeps what it has.
    VYNBufferInfo* addBuffer(PictralData* copy, PictralData* frame, int unused);
    // Metadata may name a camera that takes no part. Its places hold no image then, and the other one's move there:
    // the first becomes the picture. Gives the new place of a slot; nothing may be at work on them.
    VYNBufferInfo* closeGap(PictralData& copy, VYNBufferInfo* slot = nullptr);
    int getBufferNum(CameraType camera) const;  // images only
    void reset();
    void printAllBufferInfo(PictralData* copy);
    // Hands every image to a function that writes it somewhere, with its planes locked and the number of its slot.
    void dumpAll(PictralData* copy, const std::function<void(VynBufferPlanes&, int)>& dump);

private:
    enum class Use : uint8_t { Free, AwaitsImage, HasImage };
    int freeSlot(int from) const;
    bool belongTogether(int companionRole, int imageRole, int masterRole) const;
    int slotForImage(PictralData& copy, const VYNBufferInfo& image, int masterRole);
    int slotForCompanion(const PictralData& copy, const VYNBufferInfo& companion, int masterRole) const;

    mutable std::mutex mMutex;    // over all members
    Use mUse[kMaxInputFrames]{};  // a slot stays in use when a pipeline has emptied it
    int mMasterNum = 0, mSlaveNum = 0;
    std::set<int> mImageRoles, mTuningRoles;  // seen so far
};

// Lends pipelines a copy of the work record with pixels of its own. Threads are named as gettid() does it. Pipelines
// that were listed together share one copy, which goes with the last of them.
class PICTRAL_API VYNParalParamMgr {
public:
    virtual ~VYNParalParamMgr() = default;

    void updateParallelParam(int tid, const std::string& pipelineName);  // the pipeline that the thread runs now
    void updateTargetInfo(PictralData* record, const std::vector<std::string>& targets);
    bool isNeedCopyBuffer() const { return getCopyBuffer() != nullptr; }
    PictralData* getCopyBuffer() const;  // the calling thread's; null: it uses the capture's own record
    void releaseCopyBuffer(const std::string& pipelineName);

    VYNCapMode mCapMode{};

private:
    mutable std::mutex mMutex;  // over the maps; copies are made and deleted outside it
    std::map<int, std::string> mPipelines;
    std::map<std::string, std::shared_ptr<PictralData>> mCopies;
};

}  // namespace android
using android::VYNCapBufferMgr;
using android::VYNParalParamMgr;
