#pragma once

#include "deferred/CaptureData.h"
#include "manager/WorkRecords.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace android {

class IRefFrameProcessorObserver;
class VYNCaptureManager;

// Goes along while a capture is recorded for later: its base frame is chosen and becomes a quick picture right now.
// Hands back what belongs to the capture. The governor calls it for one capture at a time, never at once from two
// threads: start, frames, then the request or a cancel.
//
// Images, metadata and the depth map that it hands back belong to the caller, as they always have: the work record only
// borrows them. Frames that the choice released are closed, and no longer named.
class VYNRefFrameImpl {
public:
    VYNRefFrameImpl(VYNDataCallback data, VYNCaptureManager* manager);  // the manager may be null and outlives it
    ~VYNRefFrameImpl();
    VYNRefFrameImpl(const VYNRefFrameImpl&) = delete;
    VYNRefFrameImpl& operator=(const VYNRefFrameImpl&) = delete;

    void setRefFrameObserver(IRefFrameProcessorObserver* observer);  // null removes it
    int startCapture(const KV& params);
    int addFrameBuff(const std::vector<image_info_t>& images, const KV& params);
    int processImage(const KV& params, slogan_info_v& watermark, CaptureData& out, bool forceStart);
    int cancelProcess(const KV& params, const std::vector<image_info_t>& images, CaptureData& out);

private:
    void openCapture();
    void resetData();
    RecordPtr newRecord(const KV& params);
    void keepDataspace(const image_info_t& image, const KV& params);
    void setHALTime(const PictralData& record, uint32_t format);
    void chooseReference(const KV& params, const slogan_info_v& watermark, bool forceStart);
    void completeRecord(const KV& params, const slogan_info_v& watermark);
    void closeReleasedImages(CaptureData& out);

    const VYNDataCallback mDataCallback;
    VYNCaptureManager* const mCaptureManager;
    IRefFrameProcessorObserver* mRefFrameObserver = nullptr;

    // of the open capture
    std::unique_ptr<CaptureData> mCaptureData;
    RecordPtr mProcessData;
    int32_t mInputEvList[kMaxInputFrames]{};
    int mCapVisualEnable = 0, mRearSelfMode = 0;
    uint32_t mYuvTime = 0, mRawTime = 0;  // from the shutter to the last frame of the kind, ms
};

}  // namespace android
using android::VYNRefFrameImpl;
