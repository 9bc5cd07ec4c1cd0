// Where a pipeline's nodes write: its own buffers, and those of the window.

#include <pictral/VYNAlgoPipeline.h>

#include "base/AutoTimeCalculater.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "model/CameraMap.h"
#include "model/PixelFormats.h"
#include "preview/PreviewFrames.h"
#include "preview/VYNPreviewManager.h"

#include <pictral/VYNAlgoNode.h>
#include <pictral/VYNAlgoNodeBuffer.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>
#include <pictral/VynWindow.h>

#include <system/window.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

namespace android {
namespace {

// Finds a place for a node's picture and passes the result on. A request first tries a buffer of
// the window, if the node is recorded as the item's producer, and connects the window when needed;
// failing that, it falls back to a pooled buffer of the pipeline. Delivery then copies pixels into
// the window's buffer or swaps image records, and the return step queues or cancels that buffer.
// Between these steps the item carries the window buffer with its fence and connection.
// gVYNBufferLock guards the window work, m_bufferMutex the pool.
constexpr size_t MAX_PIPELINE_BUFFER_NUM = 200;
constexpr char kProducer[] = "producer_node";
// Passed for pipelines other than preview when a buffer is queued; giveBack works out a rotation
// for preview alone.
constexpr int kUnchanged = -1;  // transform

void setDataspace(ANativeWindow* window, int dataspace, const char* kind) {
    native_window_set_buffers_data_space(window, static_cast<android_dataspace_t>(dataspace));
    VYN_LOGI(ALGO_PIPELINE, "vyn set %s dataSpace = %d", kind, dataspace);
}

// As the client's image has it.
void showColours(ANativeWindow* window, const AlgoPreviewProcessData* item, const char* kind) {
    AHardwareBuffer* const input = item->inputImages.empty() ? nullptr : item->inputImages.front().imageBuffer;
    int dataspace = 0;
    const int result = camVynBufferGetDataspace(input, &dataspace);
    // A dataspace of 0 counts as not stated: the window then keeps the one it has, and the values
    // are only logged.
    if (result == 0 && dataspace != 0)
        setDataspace(window, dataspace, kind);
    else
        VYN_LOGI(ALGO_PIPELINE, "get dataspace result: %d, dataspace: %d", result, dataspace);
}

// The two layouts differ only in the order of the chroma bytes, which is why copyToSameSize lets
// one stand for the other.
bool isSemiPlanar(uint32_t format) { return format == kNv21 || format == kNv12; }

// The same size, and formats that differ at most in the order of their colours.
bool copyToSameSize(AHardwareBuffer* input, AHardwareBuffer* output) {
    VynBufferDesc from, to;
    camVynBufferDesc(input, &from);
    camVynBufferDesc(output, &to);
    // There is no scaling here: 1920x1080 into 1920x1088 is refused, and the caller has to deal
    // with the false.
    if (from.width != to.width || from.height != to.height) {
        VYN_LOGE(ALGO_PIPELINE, "input [size: %dx%d] dose not match with ouput [size: %dx%d]", from.width, from.height,
                 to.width, to.height);
        return false;
    }
    // Equal formats pass, and so does any pairing of kNv21 and kNv12; a mixed pair goes on to the
    // copy with a warning.
    if (from.format != to.format && !(isSemiPlanar(from.format) && isSemiPlanar(to.format))) {
        VYN_LOGE(ALGO_PIPELINE, "invalid input [format: %d] & output [format: %d]", from.format, to.format);
        return false;
    }
    if (from.format == to.format)
        VYN_LOGI(ALGO_PIPELINE, "input [format: %d], output [format: %d]", from.format, to.format);
    else
        VYN_LOGW(ALGO_PIPELINE,
                 "input [format: %d] does not match with output [format: %d], please do something to fix it",
                 from.format, to.format);
    if (VYNUtils::copyPixels(input, output)) return true;
    VYN_LOGE(ALGO_PIPELINE, "LockPlanes failed, ret = %d", -1);
    return false;
}

}  // namespace

// Records the node's address as text, which isSurfaceProducerNode reads back as a number and
// compares. The address serves as an identity only and is not followed. The params holder is
// created on first use.
void setSurfaceProducer(AlgoPreviewProcessData* item, const VYNAlgoNode* node) {
    if (!item->pParamsHolder) item->pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
    item->pParamsHolder->set(kProducer, addressText(node));
}

// ---- node buffers

VYNAlgoNodeBuffer::VYNAlgoNodeBuffer(uint32_t width, uint32_t height, uint32_t format, const std::string& name) {
    if (format != kNv12) VYN_LOGW(ALGO_PIPELINE, "input format: %d", format);
    camVynBufferAllocateName(width, height, format, &m_buffer, kImageUsage, name);
    // Idle from the start if the allocation gave a buffer; without one it is not idle, so the pool
    // search would pass over it.
    m_idle = m_buffer != nullptr;
}

VYNAlgoNodeBuffer::~VYNAlgoNodeBuffer() {
    if (m_buffer) AHardwareBuffer_release(m_buffer);
}

// Adds a buffer to the pool, still marked idle; the caller marks it busy. It takes no lock itself,
// and getAlgoNodeBuffer calls it with m_bufferMutex held, as m_nodeBuffers changes here.
VYNAlgoNodeBuffer* VYNAlgoPipeline::newNodeBuffer(uint32_t width, uint32_t height, uint32_t format) {
    auto* buffer = VYN_NEW(VYNAlgoNodeBuffer, width, height, format, shortName() + "_VYNOut");
    // A wrapper without memory must not enter the pool, since the search there describes the
    // buffer of each idle entry.
    if (!buffer->getBuffer()) {
        VYN_DELETE(buffer);
        return nullptr;
    }
    m_nodeBuffers.push_back(buffer);
    return buffer;
}

// Hands out an idle buffer that matches exactly in width, height and format, or allocates one. The
// search and the marking as busy happen under one lock, so two threads can't get the same buffer.
// Null means that the pool is full or the allocation failed.
VYNAlgoNodeBuffer* VYNAlgoPipeline::getAlgoNodeBuffer(int width, int height, uint32_t format) {
    const std::lock_guard lock(m_bufferMutex);
    for (VYNAlgoNodeBuffer* buffer : m_nodeBuffers) {
        if (!buffer->isIdleState()) continue;
        VynBufferDesc desc;
        camVynBufferDesc(buffer->getBuffer(), &desc);
        if (static_cast<int>(desc.width) != width || static_cast<int>(desc.height) != height || desc.format != format)
            continue;
        buffer->setIdleState(false);
        return buffer;
    }
    // The limit counts busy and idle buffers of every size and format. With 200 entries pooled, a
    // request for a size that none of the idle ones has gets null.
    if (m_nodeBuffers.size() >= MAX_PIPELINE_BUFFER_NUM) {
        VYN_LOGE(ALGO_PIPELINE,
                 "over head of the max num(%zu), maybe you should adjust the value of MAX_PIPELINE_BUFFER_NUM",
                 MAX_PIPELINE_BUFFER_NUM);
        return nullptr;
    }
    VYNAlgoNodeBuffer* const buffer = newNodeBuffer(width, height, format);
    if (!buffer) return nullptr;
    buffer->setIdleState(false);
    VYN_LOGI(ALGO_PIPELINE, "[%s], new buffer, total buffer %zu", m_name.c_str(), m_nodeBuffers.size());
    return buffer;
}

// Marks the buffer idle for the next matching request; its memory stays in the pool. The argument
// is the hardware buffer, not the wrapper, and an unknown one gives -1.
int VYNAlgoPipeline::releaseBuffer(void* hardwareBuffer) {
    const std::lock_guard lock(m_bufferMutex);
    for (VYNAlgoNodeBuffer* buffer : m_nodeBuffers) {
        if (buffer->getBuffer() != hardwareBuffer) continue;
        buffer->setIdleState(true);
        return 0;
    }
    VYN_LOGE(ALGO_PIPELINE, "buffer %p not found", hardwareBuffer);
    return -1;
}

// Makes a pooled buffer the item's output and notes it in nodeBuffers. A null buffer leaves the
// item as it was, so callers can pass on the pool's answer unchecked and look at the output
// afterwards.
void VYNAlgoPipeline::useNodeBuffer(AlgoPreviewProcessData* item, VYNAlgoNodeBuffer* buffer) {
    if (!buffer) return;
    image_info_t& output = item->outputImages.front();
    output.imageBufferObj = output.imageObj = 0;
    output.imageBuffer = buffer->getBuffer();
    item->nodeBuffers.push_back(buffer);
}

// ---- a buffer of the window

bool VYNAlgoPipeline::isSurfaceProducerNode(const VYNAlgoNode* node, const AlgoPreviewProcessData* item) {
    // A null node stands for the pipeline itself: it qualifies only when the preview goes to the
    // window and no producer is recorded, as the default of 0 then equals the null address.
    if (!node && item->previewCallbackType != kToWindow) return false;
    return item->param<int64_t>(kProducer, 0) == reinterpret_cast<intptr_t>(node);
}

// Has the untyped signature that copyToWindow calls through surfaceOps.getOutBuffer. True means
// that the output is now a buffer of the window. False need not mean failure: the output may be a
// pooled buffer or the one that was already set, so check outputImages.
bool VYNAlgoPipeline::getSurfaceOutBuffer(void* pipeline, void* node, void* data, bool readOften, bool useInputFormat) {
    const AutoTimeCalculater timer("VYNAlgoPipeline::getSurfaceOutBuffer", 5, 0);
    if (!pipeline || !data) {
        VYN_LOGE(ALGO_PIPELINE, "input params error");
        return false;
    }
    auto& self = *static_cast<VYNAlgoPipeline*>(pipeline);
    auto* item = static_cast<AlgoPreviewProcessData*>(data);
    ANativeWindow* const window = item->surfaceOps.surface;
    if (window && isSurfaceProducerNode(static_cast<VYNAlgoNode*>(node), item)) {
        // One hold, so that the client's detaching comes before or after all of it.
        const std::lock_guard lock(gVYNBufferLock);
        VynWindowInfo info;
        camVynGetWindowInfo(window, &info);
        if (!info.detached) {
            // Takes info by reference, so the second attempt sees the state read again below and
            // connects afresh.
            const auto fetch = [&] {
                return self.connectWindow(item, info, readOften, useInputFormat) && self.dequeue(item);
            };
            const bool wasConnected = info.connected;
            if (fetch()) return true;
            camVynGetWindowInfo(window, &info);
            // At most one retry, and only if the window was thought connected before and is not
            // now. A window that was unconnected from the start gets a single attempt.
            return wasConnected && !info.connected && fetch();  // only the attempt has told that it no longer was
        }
    }
    // Reached after the block above has released gVYNBufferLock, so the pool's mutex isn't taken
    // while that lock is held.
    self.useOwnBuffer(item, node);
    return false;
}

void VYNAlgoPipeline::useOwnBuffer(AlgoPreviewProcessData* item, const void* node) {
    const void* const window = item->surfaceOps.surface;
    image_info_t& output = item->outputImages.front();
    // An output chosen earlier stays, so asking again does not take a second buffer from the pool.
    if (output.imageBuffer) {
        VYN_LOGI(ALGO_PIPELINE, "output image is not NULL, node ptr: %p, aNativeWindow: %p", node, window);
        return;
    }
    // The input supplies the format, the frame id and the timestamp, so without one there is
    // nothing to build an output from.
    if (item->halInputImages.empty()) return;
    const image_info_t& input = item->halInputImages.front();
    VynBufferDesc desc;
    camVynBufferDesc(input.imageBuffer, &desc);
    // The size comes from the pipeline's configured output, the format from the input.
    useNodeBuffer(item, getAlgoNodeBuffer(m_component.outputWidth, m_component.outputHeight, desc.format));
    if (!output.imageBuffer) return;
    // A pooled buffer may have served an earlier frame, so the record takes its identity from the
    // present input.
    output.frameId = input.frameId;
    output.timestamp = input.timestamp;
    VYN_LOGI(ALGO_PIPELINE, "use VYNAlgoNodeBuffer, node ptr: %p, aNativeWindow: %p", node, window);
}

// Makes sure that the window can be dequeued from. Preview checks the size on each call; video
// keeps a connection it already has; a pipeline of another kind returns true without connecting.
bool VYNAlgoPipeline::connectWindow(const AlgoPreviewProcessData* item, const VynWindowInfo& info, bool readOften,
                                    bool useInputFormat) {
    if (m_component.outputWidth <= 0 || m_component.outputHeight <= 0) return false;  // not initialised yet
    if (isPipelineForPreview(this)) return connectPreviewWindow(item, info, readOften);
    // Both halves matter: with m_videoWindow unset, a window connected by someone else is
    // connected anew, and with info.connected false, the stale m_videoWindow is dropped first.
    if (m_name != "pipeline_video" || (m_videoWindow && info.connected)) return true;
    disconnectVideoWindow();
    return connectVideoWindow(item, info, readOften, useInputFormat);
}

// Takes info by value, because it clears the connected flag to lead a window of the wrong size
// into the connecting branch. With a 1280x720 connection and a 1920x1080 output, it disconnects
// and connects again in one call.
bool VYNAlgoPipeline::connectPreviewWindow(const AlgoPreviewProcessData* item, VynWindowInfo info, bool readOften) {
    ANativeWindow* const window = item->surfaceOps.surface;
    const int width = m_component.outputWidth, height = m_component.outputHeight;
    if (info.connected && (static_cast<int>(info.width) != width || static_cast<int>(info.height) != height)) {
        VYN_LOGI(ALGO_PIPELINE, "disconnect preview window: %p", static_cast<void*>(window));
        camVynWindowDisconnect(window);
        info.connected = false;
    }
    if (!info.connected) {
        const bool extension = item->param("is_from_camera_extension", false);
        if (camVynWindowConnect(window, width, height, readOften, extension ? kNv12 : kNv21, extension) != 0) {
            VYN_LOGE(ALGO_PIPELINE, "connect window fail");
            return false;
        }
        VYN_LOGI(ALGO_PIPELINE, "connect preview window: %p", static_cast<void*>(window));
    }
    // Runs for an already connected window too, so a change in the dataspace of the client's image
    // reaches the window with the next buffer. Video sets it only when connecting.
    showColours(window, item, "preview");
    return true;
}

bool VYNAlgoPipeline::connectVideoWindow(const AlgoPreviewProcessData* item, const VynWindowInfo& info, bool readOften,
                                         bool useInputFormat) {
    ANativeWindow* const window = item->surfaceOps.surface;
    // The window may have been connected by something other than this pipeline, in which case
    // disconnectVideoWindow had nothing to drop.
    if (info.connected) camVynWindowDisconnect(window);
    // Later choices win: kNv12 by default, then the input's format if asked for, then the Dolby
    // format on MTK.
    uint32_t format = kNv12;
    if (useInputFormat && !item->halInputImages.empty()) {
        VynBufferDesc desc;
        camVynBufferDesc(item->halInputImages.front().imageBuffer, &desc);
        format = desc.format;
    }
    if (isMTKPlatform() && item->param("dolby_enable", false)) {
        constexpr uint32_t kImplementationDefined = 34;
        format = kImplementationDefined;
        VYN_LOGI(ALGO_PIPELINE, "dolby enable, format: %d", format);
    }
    if (camVynWindowConnect(window, m_component.outputWidth, m_component.outputHeight, readOften,
                            static_cast<int>(format), false) != 0) {
        VYN_LOGE(ALGO_PIPELINE, "connect window fail");
        return false;
    }
    int dataspace = 0;
    const bool isKnown =
        VYNMetadata::getRecord(item->metadata(), vendorTags(item->pVendorTAG), "com.kelmar.video.dataspace", &dataspace,
                               sizeof(dataspace)) == sizeof(dataspace);
    // A record of 0 differs from no record: 0 leaves the window's dataspace alone, while a missing
    // record falls back to the client's image.
    if (!isKnown)
        showColours(window, item, "video");
    else if (dataspace != 0)
        setDataspace(window, dataspace, "video");
    // The pipeline keeps its own reference, since it uses m_videoWindow beyond the item that
    // brought it; disconnectVideoWindow releases it.
    ANativeWindow_acquire(window);
    m_videoWindow = window;
    VYN_LOGI(ALGO_PIPELINE, "connect video window: %p", static_cast<void*>(window));
    return true;
}

void VYNAlgoPipeline::disconnectVideoWindow() {
    // Callers such as returnSurfaceOutBuffer already hold this lock, so it has to be one that the
    // same thread can take again.
    const std::lock_guard lock(gVYNBufferLock);
    if (!m_videoWindow) return;
    camVynWindowDisconnect(m_videoWindow);
    // The member is cleared as the reference goes, so a second call finds null and returns early.
    ANativeWindow_release(std::exchange(m_videoWindow, nullptr));
}

// Takes a buffer from the connected window and makes it the item's output. On failure the item is
// left untouched, which lets getSurfaceOutBuffer retry or fall back.
bool VYNAlgoPipeline::dequeue(AlgoPreviewProcessData* item) {
    surfaceBufferOps& ops = item->surfaceOps;
    ANativeWindowBuffer* windowBuffer = nullptr;
    int fence = -1;
    AHardwareBuffer* const input = item->inputImages.empty() ? nullptr : item->inputImages.front().imageBuffer;
    AHardwareBuffer* const buffer = camVynBufferFromWindow(ops.surface, &windowBuffer, &fence, input);
    if (!buffer) {
        VYN_LOGE(ALGO_PIPELINE, "get buffer fail! aNativeWindow: %p", static_cast<void*>(ops.surface));
        return false;
    }
    item->forgetWindowBuffer();  // a copy still names that of its original
    VYN_BUFFER_ACQUIRE(buffer);
    item->surfaceBuffer = buffer;
    item->outputImages.front().imageBuffer = buffer;
    // The connection is noted with the buffer so that giveBack can tell whether the window has
    // been reconnected since.
    VynWindowInfo info;
    camVynGetWindowInfo(ops.surface, &info);
    ops.connection = info.connection;
    ops.windowBuffer = windowBuffer;
    ops.fence = fence;
    VYN_LOGD(ALGO_PIPELINE, "get buffer windowBuffer: %p", static_cast<void*>(windowBuffer));
    return true;
}

// ---- the picture into it

bool VYNAlgoPipeline::deliverBuffer(VYNAlgoNode* node, AlgoPreviewProcessData* item, int index) {
    // An index outside halInputImages fails for the window, but elsewhere it merely skips the
    // single swap and still returns true.
    const bool isImage = index >= 0 && static_cast<size_t>(index) < item->halInputImages.size();
    const bool toWindow =
        isSurfaceProducerNode(node, item) && (m_name == "pipeline_video" || item->previewCallbackType == kToWindow);
    if (toWindow) return isImage && copyToWindow(node, item, index);

    auto &inputs = item->halInputImages, &outputs = item->outputImages;
    const int firstRole = inputs.empty() ? 0 : inputs.front().role;
    // With two inputs, a depth or sub image in front means that both go out; with more than two,
    // only a sub image in front does. The index plays no part then.
    const bool sideImageFirst = (inputs.size() == 2 && (firstRole == kRoleDepth || firstRole == kRoleSub)) ||
                                (inputs.size() > 2 && firstRole == kRoleSub);
    if (sideImageFirst) {
        // Both outputs must exist before the swaps; a longer list keeps its length.
        outputs.resize(std::max<size_t>(outputs.size(), 2));
        std::swap(outputs[0], inputs[0]);
        std::swap(outputs[1], inputs[1]);
        VYN_LOGD(ALGO_PIPELINE, "input[0] (buffer: %p, role: %d), input[1] (buffer: %p, role: %d), swap  to buffer",
                 static_cast<void*>(inputs[0].imageBuffer), inputs[0].role, static_cast<void*>(inputs[1].imageBuffer),
                 inputs[1].role);
    } else if (isImage) {
        // Moves the picture on without copying pixels: with input A and output B, the output
        // becomes A, and B stays in the item as the input.
        std::swap(outputs.front(), inputs[index]);
    }
    VYN_LOGD(ALGO_PIPELINE, "pipeline: %s, algonode: %s, swap input [%d] and output", m_name.c_str(),
             node ? node->getName().c_str() : "null", index);
    return true;
}

// Copies the input into the output buffer, fetching one first if there is none. False can also
// mean that both are the same buffer already, so that nothing was copied.
bool VYNAlgoPipeline::copyToWindow(VYNAlgoNode* node, AlgoPreviewProcessData* item, int index) {
    image_info_t& output = item->outputImages.front();
    if (!output.imageBuffer && item->surfaceOps.getOutBuffer)
        item->surfaceOps.getOutBuffer(this, node, item, true, false);
    AHardwareBuffer* const input = item->halInputImages[index].imageBuffer;
    if (output.imageBuffer == input) {
        VYN_LOGI(LOGIC, "input buffer is same to output, ignore deliver");
        return false;
    }
    if (!copyToSameSize(input, output.imageBuffer)) {
        // Read before the cancelling, which ends with the item forgetting its window buffer. A
        // window buffer that could not be filled is cancelled and reported as false; otherwise the
        // records are swapped, so the input itself becomes the output and the result is true.
        const bool isOfWindow = item->surfaceOps.windowBuffer != nullptr;
        if (isOfWindow)
            cancelWindowBuffer(item);
        else
            std::swap(output, item->halInputImages[index]);
        return !isOfWindow;
    }
    // The timestamp comes from the client's image, not from the hal input just copied. The two
    // lists can differ in length, hence a second range check on the index.
    if (item->previewCallbackType == kToWindow && static_cast<size_t>(index) < item->inputImages.size()) {
        VynBufferDesc sent;
        camVynBufferDesc(item->inputImages[index].imageBuffer, &sent);
        camVynBufferSetTimestamp(output.imageBuffer, sent.timestamp, nullptr);
    }
    return true;
}

// ---- and the buffer back

void VYNAlgoPipeline::returnSurfaceOutBuffer(AlgoPreviewProcessData* item, bool success, const std::string& nodeName) {
    if (vynGetDebugPropInt("persist.vendor.kelmar.extension.visual") != 0) VYNPreviewManager::printExtension(item);
    const bool isPreview = isPipelineForPreview(this), isVideo = m_name == "pipeline_video";
    if (!isPreview && !isVideo) return;

    const std::lock_guard lock(gVYNBufferLock);
    // An item without a window of its own falls back to the connected video window, so a last
    // frame can still end the recording.
    ANativeWindow* const window = item->surfaceOps.surface ? item->surfaceOps.surface : m_videoWindow;
    if (!window || (isVideo && !m_videoWindow)) return;
    if (item->surfaceOps.windowBuffer)
        giveBack(item, window, success || isVideo, nodeName);  // a failed video frame holds what its node got
    else if (isVideo || (success && item->previewCallbackType == kToWindow))
        VYN_LOGE(ALGO_PIPELINE, "isVideoLastFrame: %d, aNativeWindow: %p, windowBuffer: %p",
                 item->previewResult.videoLastFrame, static_cast<void*>(window), static_cast<void*>(nullptr));
    // Comes after giveBack, which needs the live connection: disconnecting first would leave it
    // only a fence to close and the final frame unqueued.
    if (isVideo && item->previewResult.videoLastFrame) disconnectVideoWindow();
}

// For a buffer that must not be shown. It does nothing if the item holds none.
void VYNAlgoPipeline::cancelWindowBuffer(AlgoPreviewProcessData* item) {
    const std::lock_guard lock(gVYNBufferLock);
    if (item->surfaceOps.windowBuffer) giveBack(item, item->surfaceOps.surface, false, "");
}

// Ends the item's hold on a window buffer in one of three ways: close the fence, cancel, or queue.
// Both callers hold gVYNBufferLock, so the connection can't change under that lock between the
// check and the call.
void VYNAlgoPipeline::giveBack(AlgoPreviewProcessData* item, ANativeWindow* window, bool show,
                               const std::string& nodeName) {
    surfaceBufferOps& ops = item->surfaceOps;
    VynWindowInfo info;
    camVynGetWindowInfo(window, &info);
    // A buffer belongs to the connection it was dequeued from. If it came from connection 3 and
    // the window is now on 4, it must not go back; its fence is closed here because no window call
    // receives it.
    if (!info.connected || info.connection != ops.connection) {
        // The window has dropped its buffers.
        if (ops.fence >= 0) close(ops.fence);
    } else if (!show) {
        camVynBufferCancel(window, ops.windowBuffer, ops.fence);
    } else {
        int64_t time = ops.timestamp;
        if (m_watermarkTimeOffset && nodeName == "video_watermark_process_on_output") time -= getMonoToBoottimeOffset();
        // With an offset of 1000, a timestamp of 5000 becomes 4000, while 800 would turn negative
        // and is replaced by that of the client's image. Without such an image, 800 stays.
        if (time > m_videoTimestampOffset)
            time -= m_videoTimestampOffset;
        else if (!item->inputImages.empty())
            time = item->inputImages.front().timestamp;
        // Camera 1 gets a horizontal flip on top of the quarter turn that the others get.
        const int upright = item->cameraId == 1 ? NATIVE_WINDOW_TRANSFORM_ROT_90 | NATIVE_WINDOW_TRANSFORM_FLIP_H
                                                : NATIVE_WINDOW_TRANSFORM_ROT_90;
        VYN_LOGD(ALGO_PIPELINE, "surfaceBufferOps.timestamp: %lld, m_videoTimestampOffset: %lld, monotime: %lld",
                 static_cast<long long>(ops.timestamp), static_cast<long long>(m_videoTimestampOffset),
                 static_cast<long long>(time));
        const int result = camVynBufferToWindow(window, ops.windowBuffer, ops.fence, time,
                                                isPipelineForPreview(this) ? upright : kUnchanged);
        VYN_LOGD(ALGO_PIPELINE, "isVideoLastFrame: %d, aNativeWindow: %p, windowBuffer: %p, monotime: %lld, ret: %d",
                 item->previewResult.videoLastFrame, static_cast<void*>(window), static_cast<void*>(ops.windowBuffer),
                 static_cast<long long>(time), result);
    }
    // Done after each of the three endings, so that the item no longer names a buffer it has given
    // up.
    item->forgetWindowBuffer();
}

}  // namespace android
