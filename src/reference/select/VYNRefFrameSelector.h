#pragma once

#include "reference/select/ScoringLibraries.h"

#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

namespace android {

// Chooses the base frame of a burst through the scoring libraries, which it opens when it is made. The selector mutex
// is held for a whole selection, also while the client is told of closed images and while a library reports its choice
// early: nothing that is called from there may select. getSharpness takes no lock and runs on several threads at once.
class VYNRefFrameSelector {
public:
    VYNRefFrameSelector();
    ~VYNRefFrameSelector();
    VYNRefFrameSelector(const VYNRefFrameSelector&) = delete;
    VYNRefFrameSelector& operator=(const VYNRefFrameSelector&) = delete;

    static int hybridrawSupportVersion();
    int doInit();
    int hybridrawPickFrameV3Init();
    float getSharpness(VYNBufferInfo& frame);  // 0 when not computed

    // The index of the base frame, or -1 when none is chosen. The lists get buffers and metadata copies for the quick
    // result, which the caller releases; crop may be null.
    int getReference(PictralData* data);
    int getReference(PictralData* data, std::vector<VYNBufferInfo>& buffers, std::vector<void*>& logicMetadata,
                     std::vector<void*>& physicMetadata, rect_info_t* crop);

    void scaleReference(PictralData* data, int index, std::vector<VYNBufferInfo>& buffers,
                        std::vector<void*>& logicMetadata, std::vector<void*>& physicMetadata, VYNRECT* crop);

    // ---- frames that a capture can do without; the client hears of its closed images through message 6

    // Of the second camera's frames, which begin at slaveStart (-1: behind the first half), only that of the base frame
    // is kept.
    static void releaseSlaveBuffer(PictralData* data, int baseIndex, int slaveStart);
    static void releaseSlaveBufferByDeferJob(PictralData* data, int baseIndex, int slaveStart);
    static void updateParamsBeforExecuteDeferJob(PictralData* data);  // arranges a stored capture as a live one
    static int getRedundantPSLFrameIdxIn2dolCase(PictralData* data);
    static bool shouldSwapSlaveframe(PictralData* data);
    static void updateFrameWhenReleaseSlaveBuf(PictralData* data, int baseIndex, int slaveStart);

    // Here the picture will stand. When the merge fails, the frame in it is delivered.
    static constexpr int kPictureSlot = 0;

    // Takes the frame out that was exposed before the shot with a negative EV, unless it is the only one: both counts
    // fall by one.
    static void releaseLastBuffer(PictralData* data, uint64_t& releasedBytes, int& masterNum);
    // Gives the buffers of a frame back and leaves its slot. Not for the base frame, nor for that of kPictureSlot.
    static void releaseUselessFrame(PictralData* data, int index, uint64_t& releasedBytes);
    // Whether frames may be given back at all: not while a second record of the capture works on them.
    static bool canReleaseFrames(PictralData* data);
    static void checkTransferTdatabufferToNext(PictralData* data, int index);
    static void lowerMemorySize(PictralData* data, uint64_t releasedBytes);

    static void closeAppInputImages(PictralData* data, const VYNBufferInfo& frame, bool releaseMetadata);
    static void closeAppInputImagesByDeferJob(PictralData* data, const VYNBufferInfo& frame, bool releaseMetadata);
    static void tellClosedImages(PictralData* data);  // message 6, also with an empty list

    // ---- what a burst is

    static int checkMasterNum(PictralData* data);
    static int getFakePslNum(PictralData* data);
    static void setSensitivityBoost(PictralData* data);
    // Puts the EV of the exposure before the shot to the frame that has it; of kMaxInputFrames values the first 20 are
    // published.
    static void rematchFrameEV(PictralData* data, int32_t* evs, int faceCount);
    // A list for pairs of frames becomes one for frames, those of the second camera included. isWhole: the last pair
    // has two of them.
    static void spreadOverPairs(int32_t (&evs)[kMaxInputFrames], int masters, int frames, bool isWhole);

    // ---- what the quick result and the libraries get of a frame

    // A preview frame of the same time, a binned copy of a quad mosaic, or the frame itself; null when there is none.
    static BufferRef getImageBuffer(PictralData* data, const VYNBufferInfo& frame, int index);
    static void getFaceInfo(PictralData* data, GrfFaces* faces, int index);  // free the rectangles with VYN_FREE
    static int roll2faceOrientation(int roll);
    int getCropRect(PictralData* data, int index, RECT& out);      // 0, or -1 and out untouched
    int getMetaCropRect(PictralData* data, int index, RECT& out);  // the same, in the aspect of the picture

    // Preview frames kept for later captures, newest last.
    static void cacheBuffer(int64_t frameId, int64_t timestamp, int32_t ev, void* buffer);
    static AHardwareBuffer* pickBuffer(PictralData* unused1, int64_t timestamp, int32_t unused2);  // now the caller's
    static void clearBuffer(PictralData* data);  // those not newer than the record's; all of them for null

    uint32_t sensorActiveArrayWidth = 8192;         // of the master camera of the frame whose crop was asked for last
    static std::atomic<int32_t> sPreviewCacheDump;  // not 0: each cached frame is written to a file

    // Where a selection puts what the quick result is made of.
    struct References {
        std::vector<VYNBufferInfo>& buffers;
        std::vector<void*>& logicMetadata;
        std::vector<void*>& physicMetadata;

        // Both take over the buffers that they are given and give the new entry. The first one adds the tuning data
        // that hold for the frame.
        VYNBufferInfo& add(const PictralData& data, int index, BufferRef image);
        VYNBufferInfo& add(const PictralData& data, int index, AHardwareBuffer* image, AHardwareBuffer* tuning);

        // The frame itself, or a copy when it will be worked on at the same time.
        static BufferRef imageOf(const PictralData& data, int index);
    };

    // One selection each, with what it finds out on the way: TurboSelection.h, HybridRawSelection.h.
    struct TurboSelection;
    struct HybridRawSelection;

private:
    struct SuperResBurst;

    int select(PictralData* data, References& out, rect_info_t* crop);
    int selectByAnchorPick(PictralData* data, References& out);
    int selectByTimestamp(PictralData* data, References& out);
    int selectBySharpness(PictralData* data, int featureType, References& out);
    int getTurboFusionReference(PictralData* data, References& out, rect_info_t* crop);
    int getHybridRawReference(PictralData* data, References& out, rect_info_t* crop);
    int getYuvsrReference(PictralData* data, References& out, rect_info_t* crop);
    void getYuvsrReferenceParams(PictralData* data, SuperResBurst& burst);
    int getSuperRawReference(PictralData* data, References& out);
    int getSuperPhotoReference(PictralData* data, References& out);
    int getEdofReference(PictralData* data, References& out);

    static void copyReference(PictralData* data, int index, References& out);
    void scaleReference(PictralData* data, int index, References& out);

    int32_t mBindCpuCores = 255;  // mask
    int32_t mThreadPriority = 0;  // nice value of a selecting thread; 0: its own
    HybridRawLibrary mHRPickFrameOps;
    LibraryRef mQnn;  // only held open, for the next one
    TurboFusionLibrary mTFGRFOps;
    ClarityLibrary mZAROps;
    SuperResLibrary mSRRefOps;

    // What a sensor's configuration told last holds until another one's tells something else.
    int32_t mGrfCameraFocus = 0;
    float mInSensorZoomRatio = 2;

    std::mutex mMutex;  // the selector mutex
};

}  // namespace android
using android::VYNRefFrameSelector;
