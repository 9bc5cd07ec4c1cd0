#pragma once

#include "deferred/CaptureData.h"

#include <optional>
#include <vector>

namespace android {

class IRefFrameProcessorObserver;
class VYNCaptureManager;

// Goes along while a capture is recorded for later and hands back what belongs to it. The governor calls it for one
// capture at a time, never at once from two threads: start, frames, then the request or a cancel.
// Images, metadata and the depth map that it hands back belong to the caller.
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
    VYNDataCallback mDataCallback;
    VYNCaptureManager* mCaptureManager;
    IRefFrameProcessorObserver* mRefFrameObserver = nullptr;
    std::optional<CaptureData> mCaptureData;  // of the open capture
};

}  // namespace android
using android::VYNRefFrameImpl;
