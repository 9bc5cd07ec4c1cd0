/*
 * Receives what the offline camera service calls for one client. Results are passed to the client
 * as long as it is attached, and requests for buffers are answered with newly allocated ones,
 * which stay in a map until the service returns their numbers. The client pointer and the map have
 * a lock each, and no method takes both. Buffers can therefore still be asked for and returned
 * while a result is being handled or after the client has detached.
 */
#include "offline/OfflineCameraCallBacks.h"

#include "offline/OfflineCameraClient.h"
#include "offline/OfflineConversions.h"

#include <pictral/VYNCoreLog.h>

#include <system/graphics.h>
#include <vndk/hardware_buffer.h>

#include <algorithm>

namespace vendor::qti::hardware::camera::offlinecamera::implementation {

using aidl::android::hardware::camera::common::Status;
using aidl::android::hardware::camera::device::BufferRequestStatus;
using aidl::android::hardware::camera::device::NotifyMsg;
using aidl::android::hardware::camera::device::Stream;
using aidl::android::hardware::camera::device::StreamBuffer;
using aidl::android::hardware::camera::device::StreamBufferRequestError;
using aidl::vendor::qti::hardware::camera::offlinecamera::OfflineCaptureResult;

namespace {

constexpr uint64_t kUsage = 0x20003;  // written by the camera, read by the processor

ndk::ScopedAStatus illegalArgument() { return convertToScopedAStatus(Status::ILLEGAL_ARGUMENT); }

// The buffers of requests that end with their session come back, too, but with an error.
bool hasPicture(const OfflineCaptureResult& result) {
    // One good buffer is enough; status 0 is OK.
    const std::vector<StreamBuffer>& buffers = result.outputFrameInfo.buffers;
    return std::any_of(buffers.begin(), buffers.end(),
                       [](const StreamBuffer& buffer) { return static_cast<int32_t>(buffer.status) == 0; });
}

android::BufferRef allocateFor(const Stream& stream) {
    // A BLOB buffer is a single row of bytes: a bufferSize of 5000000 gives 5000000 x 1, whatever
    // width and height the stream has. Other formats take the size of the stream.
    const bool isEncoded = static_cast<int32_t>(stream.format) == HAL_PIXEL_FORMAT_BLOB;
    AHardwareBuffer* buffer = nullptr;
    VYNMemTrace::HardwareBuff::allocate(isEncoded ? stream.bufferSize : stream.width, isEncoded ? 1 : stream.height,
                                        static_cast<uint32_t>(stream.format), &buffer, kUsage, __FILE_NAME__, __LINE__);
    return android::BufferRef(buffer);
}

}  // namespace

OfflineCameraCallBacks::OfflineCameraCallBacks(OfflineCameraClient* client) : m_client(client) {
    VYN_LOGI(HW_JPEG, "[AIDL]OfflineCameraCallBacks constructor called");
}

OfflineCameraCallBacks::~OfflineCameraCallBacks() {
    VYN_LOGI(HW_JPEG, "[AIDL]OfflineCameraCallBacks destructor called");
}

void OfflineCameraCallBacks::detach() {
    // Once this returns, no callback reaches the client any more, so it may be destroyed.
    std::lock_guard lock(m_clientLock);
    m_client = nullptr;
}

ndk::ScopedAStatus OfflineCameraCallBacks::notify(const std::vector<NotifyMsg>& messages) {
    VYN_LOGI(HW_JPEG, "callback notify");
    std::lock_guard lock(m_clientLock);
    return messages.empty() || !m_client ? illegalArgument() : ndk::ScopedAStatus::ok();
}

ndk::ScopedAStatus OfflineCameraCallBacks::processCaptureResult(const std::vector<OfflineCaptureResult>& results) {
    // Held while the client works on the results, so that it can't go away in the middle. The
    // client must not call detach from there.
    std::lock_guard lock(m_clientLock);
    VYN_LOGI(HW_JPEG, "%s callback capture result", m_client ? m_client->name() : "closed session");
    if (results.empty()) return illegalArgument();
    if (m_client) m_client->processOfflineResult(results);
    // Doesn't depend on m_client, so a late picture counts even after the session was closed.
    // Until a request is given up, m_lateEnd is the clock's zero and the test fails.
    if (std::chrono::steady_clock::now() < m_lateEnd.load() && std::any_of(results.begin(), results.end(), hasPicture))
        OfflineCameraClient::sPatience = OfflineCameraClient::kPatience;
    return ndk::ScopedAStatus::ok();
}

// All buffers of a request, or none.
bool OfflineCameraCallBacks::makeBuffersLocked(const OfflineBufferRequest& request, OfflineStreamBufferRet& answer) {
    // Numbers are given out for good only when every buffer is there. With m_nextBufferId at 5 and
    // 3 buffers wanted, they are 5, 6 and 7 and the next is 8; if the third fails, the first two
    // are freed and the next is still 5.
    std::vector<StreamBuffer> buffers;
    std::vector<android::BufferRef> made;
    for (int i = 0; i < request.numBuffersRequested; ++i) {
        android::BufferRef buffer = allocateFor(request.stream);
        if (!buffer) return false;
        const native_handle* const handle = AHardwareBuffer_getNativeHandle(buffer.get());
        VYN_LOGI(HW_JPEG, "streamId %d, bufferStride %d, buffer %p width %d, height %d", request.stream.id, 0, handle,
                 request.stream.width, request.stream.height);
        StreamBuffer& given = buffers.emplace_back();
        given.streamId = request.stream.id;
        given.bufferId = static_cast<int64_t>(m_nextBufferId + made.size());
        given.buffer = convertToAidl(handle, true);
        made.push_back(std::move(buffer));
    }
    // Goes through the buffers in the order in which they were made, so each gets the number
    // already written into the answer.
    for (android::BufferRef& buffer : made) m_streamBuffers.emplace(m_nextBufferId++, std::move(buffer));
    answer.val.set<std::decay_t<decltype(answer.val)>::buffers>(std::move(buffers));
    return true;
}

ndk::ScopedAStatus OfflineCameraCallBacks::requestStreamBuffers(const std::vector<OfflineBufferRequest>& requests,
                                                                std::vector<OfflineStreamBufferRet>* out,
                                                                BufferRequestStatus* status) {
    if (!out || !status || requests.empty()) return illegalArgument();
    // All counts are checked before anything is allocated, so one negative count refuses the whole
    // call and leaves the output as it was.
    for (const OfflineBufferRequest& request : requests)
        if (request.numBuffersRequested < 0) return illegalArgument();
    std::lock_guard lock(m_bufferLock);
    out->clear();
    for (const OfflineBufferRequest& request : requests) {
        OfflineStreamBufferRet& answer = out->emplace_back();
        answer.stream = request.stream;
        // A stream without memory gets an error in its own answer; the others keep their buffers.
        if (!makeBuffersLocked(request, answer))
            answer.val.set<std::decay_t<decltype(answer.val)>::error>(StreamBufferRequestError::NO_BUFFER_AVAILABLE);
    }
    return ndk::ScopedAStatus::ok();
}

ndk::ScopedAStatus OfflineCameraCallBacks::returnStreamBuffers(const std::vector<StreamBuffer>& buffers) {
    if (buffers.empty()) return illegalArgument();
    std::lock_guard lock(m_bufferLock);
    // Number 0 is never given out here and is passed over. Erasing drops our reference to the
    // buffer; an unknown number is logged, and the rest are still taken back.
    for (const StreamBuffer& buffer : buffers)
        if (buffer.bufferId != 0 && m_streamBuffers.erase(static_cast<uint64_t>(buffer.bufferId)) == 0)
            VYN_LOGE(HW_JPEG, "m_nextBufferId %llu", static_cast<unsigned long long>(buffer.bufferId));
    return ndk::ScopedAStatus::ok();
}

}  // namespace vendor::qti::hardware::camera::offlinecamera::implementation
