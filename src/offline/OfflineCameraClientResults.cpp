#include "offline/OfflineCameraClient.h"
#include "offline/OfflineConversions.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <cerrno>

namespace vendor::qti::hardware::camera::offlinecamera::implementation {

using aidl::vendor::qti::hardware::camera::offlinecamera::OfflineCaptureResult;

namespace {

// Several steps, also of several captures, must not add up to more than the time of a capture.
constexpr std::chrono::seconds kPatienceWithHanging{2};
constexpr std::chrono::seconds kPatienceAfterSlow{4};  // it may only have woken up slowly, or had a long burst
constexpr std::chrono::seconds kSlow{7};               // four such steps still fit
constexpr std::chrono::milliseconds kGlance{200};      // between looks whether the service still lives

}  // namespace

// ---- on threads of the service

bool OfflineCameraClient::keepsMetadata() const {
    return m_opMode == OFFLINEBAYER2YUV || m_opMode == OFFLINEYUV2YUV || m_opMode == OFFLINERAW2RAW ||
           m_opMode == OFFLINEBAYER2YUVHDR;
}

void OfflineCameraClient::noteResultLocked(InflightRequest& request, const FrameInfo& info) {
    VYN_LOGD(HW_JPEG, "%s isBufferUpdate %d isPartialMetaUpdate %d isMetaUpdate %d bufferSize: %zu", name(),
             request.returned.empty(), !request.hasMetadata, !request.metadata, info.buffers.size());
    if (info.numPartialMetadata != 0 && !std::exchange(request.hasMetadata, true)) {
        const camera_metadata* block = nullptr;
        if (keepsMetadata() && convertFromAidl(info.metadata, &block))
            request.metadata.reset(VYNMetadata::copyMetadata(block));
        VYN_LOGD(HW_JPEG, "result.end(), %s, pMetadata %p", keepsMetadata() ? "copy meta" : "no copy",
                 static_cast<void*>(request.metadata.get()));
    }
    for (const StreamBuffer& buffer : info.buffers) {
        if (!request.awaited.contains({buffer.streamId, buffer.bufferId})) {
            VYN_LOGW(HW_JPEG, "is not the same buffer as request");
            VYN_LOGD(HW_JPEG, "containsTheSameBuffers result streamId  %d bufferId  %lld", buffer.streamId,
                     static_cast<long long>(buffer.bufferId));
            for (const auto& [stream, id] : request.awaited)
                VYN_LOGD(HW_JPEG, "containsTheSameBuffers request streamId  %d bufferId  %lld", stream,
                         static_cast<long long>(id));
            continue;
        }
        request.returned.emplace(buffer.streamId, buffer.bufferId);
        if (static_cast<int32_t>(buffer.status) != 0) request.isDamaged = true;
    }
}

// The callback changes pixels, so the lock is free meanwhile; the request stays, since its state says so.
void OfflineCameraClient::finish(std::unique_lock<std::mutex>& lock, int frameNumber, InflightRequest& request) {
    if (!request.isDamaged && request.context && m_resultCallback) {
        request.state = HANDING_OVER;
        AHardwareBuffer* const output = request.context.release();
        lock.unlock();
        m_resultCallback(request.dstAddr, output, request.value0, request.value1, frameNumber);
        lock.lock();
    }
    request.state = request.isDamaged ? FAILED : DONE;
    sPatience = kPatience;
    VYN_LOGI(HW_JPEG, "result notifty");
    m_resultCond.notify_all();
}

void OfflineCameraClient::processOfflineResult(const std::vector<OfflineCaptureResult>& results) {
    VYN_TRACE("processOfflineResult");
    std::unique_lock lock(m_lock);
    for (const OfflineCaptureResult& result : results) {
        const FrameInfo& info = result.outputFrameInfo;
        VYN_LOGD(HW_JPEG, "outframeinfo numPartialMetadata %d frame number %d buffer size %zu, m_opMode: %d",
                 info.numPartialMetadata, result.frameNumber, info.buffers.size(), m_opMode);
        VYN_LOGD(HW_JPEG, "inframeinfo numPartialMetadata %d frame numbrer %d buffer size %zu",
                 result.inputFrameInfo.numPartialMetadata, result.frameNumber, result.inputFrameInfo.buffers.size());
        const auto found = m_inflightRequests.find(result.frameNumber);
        if (found == m_inflightRequests.end() || found->second.state != SENT) continue;  // nobody awaits it any more
        InflightRequest& request = found->second;
        noteResultLocked(request, info);
        if (request.returned == request.awaited) finish(lock, result.frameNumber, request);
    }
}

// ---- on the owner's thread

// All that was sent, finished or given up. A result that is being handed over is waited for in any case.
OfflineCameraClient::InflightRequests OfflineCameraClient::takeInflightRequests() {
    m_requests.clear();  // prepared, but never sent
    const auto start = std::chrono::steady_clock::now(), latest = start + kPatience;
    auto end = latest;
    std::unique_lock lock(m_lock);
    const auto has = [this](State state) {
        return std::any_of(m_inflightRequests.begin(), m_inflightRequests.end(),
                           [state](const auto& entry) { return entry.second.state == state; });
    };
    if (has(SENT)) VYN_LOGI(HW_JPEG, "waitForResult wait_for condtion trigger");
    while (has(HANDING_OVER) || (has(SENT) && isConnected() && std::chrono::steady_clock::now() < end)) {
        const std::chrono::seconds patience = sPatience;
        end = patience < kPatience ? std::min(end, std::chrono::steady_clock::now() + patience) : latest;
        m_resultCond.wait_for(lock, kGlance);
    }
    if (has(SENT)) {
        sPatience = isConnected() ? kPatienceWithHanging : kPatience;
        if (m_callback) m_callback->acceptLatePictures(start + kSlow);
        m_openedIn = 0;  // the next request gets a session that waits for nothing
    } else if (std::chrono::steady_clock::now() > start + kSlow) {
        sPatience = kPatienceAfterSlow;
    }
    for (const auto& [number, request] : m_inflightRequests) {
        const int status = request.state == SENT ? -ETIMEDOUT : 0;
        VYN_LOGI(HW_JPEG, "client %s frame %d waitForResult status is %d", name(), number, status);
        if (request.state != DONE)
            VYN_LOGE(HW_JPEG, "not receive result frame, please check it");
        else
            VYN_LOGD(HW_JPEG, "result completed outputResult->second.buffers.size %zu, pMeta: %p",
                     request.returned.size(), static_cast<void*>(request.metadata.get()));
    }
    return std::exchange(m_inflightRequests, {});
}

bool OfflineCameraClient::areDone(const InflightRequests& requests) {
    return std::all_of(requests.begin(), requests.end(), [](const auto& entry) { return entry.second.state == DONE; });
}

int OfflineCameraClient::waitCaptureResultCompleted(PictralData* work, camera_metadata* destination) {
    VYN_TRACE("waitCaptureResultCompleted");
    const InflightRequests requests = takeInflightRequests();
    if (!areDone(requests)) return -1;
    if (work && destination)
        for (const auto& [number, request] : requests)
            getGammaFromOfflineMetadata(work, request.metadata.get(), destination);
    return 0;
}

// A result without metadata, or with damaged ones, replaces nothing.
int OfflineCameraClient::waitCaptureResultCompletedSeparatelyAidl(PictralData* work) {
    VYN_TRACE("waitCaptureResultCompletedSeparatelyAidl");
    InflightRequests requests = takeInflightRequests();
    if (!areDone(requests)) return -1;
    bool hasGamma = false;
    for (auto& [number, request] : requests) {
        VYN_LOGI(HW_JPEG, "client %s frame %d", name(), number);
        if (!request.metadata || request.slot < 0 || request.slot >= kMaxInputFrames) continue;
        camera_metadata*& logical = work->logicMetadata[request.slot];
        camera_metadata*& physical = work->physicMetadata[request.slot];
        if (work->capMode == CAP_MODE_PORTRAIT && physical) {
            VYN_FREE(std::exchange(physical, request.metadata.release()));
            updateResultPhysicToLogic(work, physical, logical);
        } else if (m_opMode != OFFLINEBAYER2YUVHDR) {
            VYN_FREE(std::exchange(logical, request.metadata.release()));
        } else if (!hasGamma) {
            hasGamma = getGammaFromOfflineMetadata(work, request.metadata.get(), work->logicMetadata[0]);
        }
    }
    return 0;
}

}  // namespace vendor::qti::hardware::camera::offlinecamera::implementation
