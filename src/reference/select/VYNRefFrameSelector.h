#pragma once

#include "reference/select/ScoringLibraries.h"

#include <pictral/PictralData.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

namespace android {

// Chooses the base frame of a burst through the scoring libraries, which it opens when it is made. The selector mutex
// is held for a whole selection; getSharpness takes no lock and runs on several threads at once.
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
    void releaseSlaveBuffer(PictralData* data, int baseIndex, int slaveStart);
    void updateParamsBeforExecuteDeferJob(PictralData* data);

    // Preview frames kept for later captures, newest last.
    static void cacheBuffer(int64_t frameId, int64_t timestamp, int32_t ev, void* buffer);
    static AHardwareBuffer* pickBuffer(PictralData* unused1, int64_t timestamp, int32_t unused2);  // now the caller's
    static void clearBuffer(PictralData* data);  // those not newer than the record's; all of them for null

    int32_t sensorActiveArrayWidth = 8192;
    static std::atomic<int32_t> sPreviewCacheDump;  // not 0: each cached frame is written to a file

private:
    // Where a selection puts what the quick result is made of.
    struct References {
        std::vector<VYNBufferInfo>& buffers;
        std::vector<void*>& logicMetadata;
        std::vector<void*>& physicMetadata;

        void add(const PictralData& data, int index, AHardwareBuffer* image, AHardwareBuffer* tuning);
    };

    int select(PictralData* data, References& out);
    int selectByAnchorPick(PictralData* data, References& out);
    int selectByTimestamp(PictralData* data, References& out);
    int selectBySharpness(PictralData* data, int featureType, References& out);
    static void copyReference(PictralData* data, int index, References& out);
    void scaleReference(PictralData* data, int index, References& out);

    int32_t mBindCpuCores = 255;  // mask
    int32_t mThreadPriority = 0;  // nice value of a selecting thread; 0: its own
    HybridRawLibrary mHRPickFrameOps;
    LibraryRef mQnn;  // only held open, for the next one
    TurboFusionLibrary mTFGRFOps;
    ClarityLibrary mZAROps;
    std::mutex mMutex;  // the selector mutex
};

}  // namespace android
using android::VYNRefFrameSelector;
