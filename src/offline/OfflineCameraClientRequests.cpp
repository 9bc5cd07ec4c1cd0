#include "offline/OfflineCameraClient.h"
#include "offline/OfflineConversions.h"

#include <pictral/VYNCoreLog.h>

#include <vndk/hardware_buffer.h>

namespace vendor::qti::hardware::camera::offlinecamera::implementation {

namespace {

constexpr int64_t kJpegBufferId = 1;

}  // namespace

OfflineCameraClient::StreamBuffer OfflineCameraClient::bufferOf(size_t stream, uint64_t id,
                                                                AHardwareBuffer* buffer) const {
    StreamBuffer made;
    made.streamId = m_sessionConfig.streams[stream].id;
    made.bufferId = static_cast<int64_t>(id);
    made.buffer = convertToAidl(AHardwareBuffer_getNativeHandle(buffer), true);
    return made;
}

void OfflineCameraClient::prepare(std::vector<FrameInfo> inputs, StreamBuffer output, int slot) {
    PreparedRequest& request = m_requests.emplace_back();
    request.info.frameNumber = -1;
    request.info.inputFrameInfos = std::move(inputs);
    request.info.outputBuffers.push_back(std::move(output));
    request.slot = slot;
}

int OfflineCameraClient::initOfflineRequest(const camera_metadata* metadata, AHardwareBuffer* input,
                                            AHardwareBuffer* output, int slot) {
    VYN_TRACE("initOfflineRequest");
    if (m_sessionConfig.streams.size() != 2 || !input || !output) return -1;
    std::vector<FrameInfo> frames(1);
    frames[0].buffers.push_back(bufferOf(0, m_reqId, input));
    convertToAidl(metadata, &frames[0].metadata);
    StreamBuffer result = bufferOf(1, m_opMode == OFFLINEYUV2JPEG ? kJpegBufferId : m_reqId, output);
    VYN_LOGI(HW_JPEG, "input stream buffer: %s, output stream buffer: %s", frames[0].buffers[0].toString().c_str(),
             result.toString().c_str());
    ++m_reqId;
    prepare(std::move(frames), std::move(result), slot);
    return 0;
}

int OfflineCameraClient::initOfflineRequestByB2YHDR(const camera_metadata* metadata,
                                                    const std::vector<AHardwareBuffer*>& inputs,
                                                    AHardwareBuffer* output, int slot) {
    VYN_TRACE("initOfflineRequestByB2YHDR");
    if (inputs.size() != 2 || m_sessionConfig.streams.size() != 3 || !inputs[0] || !inputs[1] || !output) return -1;
    std::vector<FrameInfo> frames(inputs.size());
    for (size_t i = 0; i < inputs.size(); ++i) {
        frames[i].buffers.push_back(bufferOf(i, m_reqId, inputs[i]));
        convertToAidl(metadata, &frames[i].metadata);
    }
    StreamBuffer result = bufferOf(2, m_reqId, output);
    VYN_LOGI(HW_JPEG, "input stream bufferP: %s, bufferM: %s, output stream buffer: %s",
             frames[0].buffers[0].toString().c_str(), frames[1].buffers[0].toString().c_str(),
             result.toString().c_str());
    ++m_reqId;
    prepare(std::move(frames), std::move(result), slot);
    return 0;
}

int OfflineCameraClient::initOfflineMMFRequest(const camera_metadata* metadata,
                                               const std::vector<AHardwareBuffer*>& inputs, AHardwareBuffer* output) {
    VYN_TRACE("initOfflineMMFRequest");
    if (m_sessionConfig.streams.size() != 2 || !output) return -1;
    std::vector<FrameInfo> frames(inputs.size());
    for (size_t i = 0; i < inputs.size(); ++i) {
        if (!inputs[i]) return -1;
        frames[i].buffers.push_back(bufferOf(0, m_reqId + i + 1, inputs[i]));
    }
    if (!frames.empty()) convertToAidl(metadata, &frames[0].metadata);
    prepare(std::move(frames), bufferOf(1, m_reqId, output), -1);
    m_reqId += inputs.size();
    return 0;
}

// Sends and enters the requests; results wait for the lock meanwhile and therefore find them. Gives the last one, or
// null when the service didn't take them.
OfflineCameraClient::InflightRequest* OfflineCameraClient::sendLocked(std::vector<PreparedRequest> requests) {
    if (!m_session || requests.empty()) return nullptr;
    std::vector<RequestInfo> sent;
    for (PreparedRequest& request : requests) sent.push_back(std::move(request.info));
    int32_t lastNumber = 0;
    if (!m_session->processOfflineRequest(sent, &lastNumber).isOk()) return nullptr;

    int32_t number = lastNumber - static_cast<int32_t>(sent.size());
    InflightRequest* last = nullptr;
    for (size_t i = 0; i < sent.size(); ++i) {
        last = &(m_inflightRequests[++number] = InflightRequest());
        last->slot = requests[i].slot;
        for (const StreamBuffer& buffer : sent[i].outputBuffers)
            last->awaited.emplace(buffer.streamId, buffer.bufferId);
    }
    return last;
}

int OfflineCameraClient::processOfflineRequest() {
    VYN_TRACE("processOfflineRequest");
    const size_t count = m_requests.size();
    std::lock_guard lock(m_lock);
    if (sendLocked(std::exchange(m_requests, {}))) return 0;
    VYN_LOGE(HW_JPEG, "processOfflineRequest failed, request size: %d", static_cast<int>(count));
    return -1;
}

int OfflineCameraClient::processOfflineRequestSeparatelyAidl() {
    VYN_TRACE("processOfflineRequestSeparatelyAidl");
    VYN_LOGI(HW_JPEG, "request size: %d", static_cast<int>(m_requests.size()));
    int result = 0;
    for (PreparedRequest& request : std::exchange(m_requests, {})) {
        std::vector<PreparedRequest> one;
        one.push_back(std::move(request));
        std::lock_guard lock(m_lock);
        if (sendLocked(std::move(one))) {
            VYN_LOGI(HW_JPEG, "send one request success, m_frameNumber: %d", m_inflightRequests.rbegin()->first);
        } else {
            VYN_LOGE(HW_JPEG, "send one request fail");
            result = -1;
        }
    }
    return result;
}

int OfflineCameraClient::processOfflineRequest(bool wait, void** dstAddr, void* context, int value0, int value1) {
    VYN_TRACE("processOfflineRequest");
    std::lock_guard lock(m_lock);
    InflightRequest* const request = sendLocked(std::exchange(m_requests, {}));
    if (!request) {
        VYN_LOGE(HW_JPEG, "processOfflineRequest failed, request size: 1");
        return -1;
    }
    if (wait) return 0;
    request->dstAddr = dstAddr;
    request->context.reset(static_cast<AHardwareBuffer*>(context));
    request->value0 = value0;
    request->value1 = value1;
    return 0;
}

}  // namespace vendor::qti::hardware::camera::offlinecamera::implementation
