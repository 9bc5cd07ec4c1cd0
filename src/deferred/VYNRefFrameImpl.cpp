#include "deferred/VYNRefFrameImpl.h"

#include <pictral/VYNCoreLog.h>

#include <utility>

namespace android {

VYNRefFrameImpl::VYNRefFrameImpl(VYNDataCallback data, VYNCaptureManager* manager)
    : mDataCallback(data), mCaptureManager(manager) {
    VYN_LOGI(LOGIC, "VYNRefFrameImpl start");
}

VYNRefFrameImpl::~VYNRefFrameImpl() = default;

void VYNRefFrameImpl::setRefFrameObserver(IRefFrameProcessorObserver* observer) { mRefFrameObserver = observer; }

int VYNRefFrameImpl::startCapture(const KV& params) {
    mCaptureData.emplace().startItem.params = params;
    return 0;
}

int VYNRefFrameImpl::addFrameBuff(const std::vector<image_info_t>& images, const KV& params) {
    if (!mCaptureData || images.empty()) {
        VYN_LOGE(LOGIC, "no capture is recorded, or no image came");
        return -1;
    }
    mCaptureData->frameItems.push_back({params, images, {}, {}});
    return 0;
}

int VYNRefFrameImpl::processImage(const KV& params, slogan_info_v& watermark, CaptureData& out, bool) {
    if (!mCaptureData) return -1;
    mCaptureData->processItem = {params, {}, watermark, {}};
    out = std::move(*mCaptureData);
    mCaptureData.reset();
    return 0;
}

int VYNRefFrameImpl::cancelProcess(const KV&, const std::vector<image_info_t>&, CaptureData& out) {
    if (!mCaptureData) return 0;
    out.startItem = std::move(mCaptureData->startItem);
    out.frameItems = std::move(mCaptureData->frameItems);
    mCaptureData.reset();
    return 0;
}

}  // namespace android
