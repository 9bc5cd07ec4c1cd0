// Preview frames from which a later capture may take its quick result.

#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNUtils.h"
#include "encode/EncodeDump.h"
#include "model/CameraMap.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <deque>

namespace android {
namespace {

struct CachedFrame {
    int64_t frameId, timestamp;  // timestamp of the sensor, ns
    int32_t ev;
    BufferRef buffer;
};

constexpr size_t kMaxFrames = 24;
std::mutex sCacheMutex;  // over sCacheBuffers
std::deque<CachedFrame> sCacheBuffers;

void logFrame(const CachedFrame& frame, const char* function) {
    VYN_LOG_AS(INFO, LOGIC, function, "frame id: %lld, timestamp: %lld, evValue: %d, buffer: %p",
               static_cast<long long>(frame.frameId), static_cast<long long>(frame.timestamp), frame.ev,
               static_cast<void*>(frame.buffer.get()));
}

void dumpFrame(const CachedFrame& frame, AHardwareBuffer* buffer) {
    const PlaneLock lock(buffer, kLockReadWrite);
    if (!lock) return;
    const VynBufferPlane& luma = lock.planes.planes[0];
    dumpBytes(luma.data, lock.planes.size, "cachePreview/%s_preview_bufferr_%lld_%lld_%ux%u_%ux%u.yuv",
              dumpTime().c_str(), static_cast<long long>(frame.frameId), static_cast<long long>(frame.timestamp),
              lock.planes.width, lock.planes.height, luma.rowStride, luma.scanline);
}

// The time of the capture's last frame; 0 without one.
int64_t endOf(const PictralData& data) {
    const int last = std::min(data.frameNum, kMaxInputFrames) - 1;
    if (last < 0) return 0;
    return VYNMetadata::getValue<int64_t>(data.logicMetadata[last], vendorTags(data.pVendorTAG),
                                          "com.kelmar.sensor.timestamp", data.vynInputBuff[last].timestamp);
}

}  // namespace

void VYNRefFrameSelector::cacheBuffer(int64_t frameId, int64_t timestamp, int32_t ev, void* buffer) {
    std::lock_guard lock(sCacheMutex);
    CachedFrame frame{frameId, timestamp, ev, nullptr};
    frame.buffer.reset(static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(buffer, nullptr, false)));
    logFrame(frame, __func__);
    if (!frame.buffer) return;
    if (sPreviewCacheDump != 0) dumpFrame(frame, static_cast<AHardwareBuffer*>(buffer));
    if (sCacheBuffers.size() == kMaxFrames) sCacheBuffers.pop_front();
    sCacheBuffers.push_back(std::move(frame));
}

AHardwareBuffer* VYNRefFrameSelector::pickBuffer(PictralData*, int64_t timestamp, int32_t) {
    std::lock_guard lock(sCacheMutex);
    const auto found = std::find_if(sCacheBuffers.begin(), sCacheBuffers.end(),
                                    [&](const CachedFrame& frame) { return frame.timestamp == timestamp; });
    if (found == sCacheBuffers.end()) return nullptr;
    logFrame(*found, __func__);
    AHardwareBuffer* const buffer = found->buffer.release();
    sCacheBuffers.erase(found);
    return buffer;
}

void VYNRefFrameSelector::clearBuffer(PictralData* data) {
    std::lock_guard lock(sCacheMutex);
    const int64_t end = data ? endOf(*data) : 0;
    std::erase_if(sCacheBuffers, [&](const CachedFrame& frame) {
        VYN_LOGI(LOGIC, "frame id: %lld, timestamp: %lld, evValue: %d, buffer: %p, last frame timestamp: %lld",
                 static_cast<long long>(frame.frameId), static_cast<long long>(frame.timestamp), frame.ev,
                 static_cast<void*>(frame.buffer.get()), static_cast<long long>(end));
        return end == 0 || frame.timestamp <= end;
    });
}

}  // namespace android
