// Memory goes back before the long processing starts: frames that nobody needs, and the client's images of them.

#include "reference/select/VYNRefFrameSelector.h"

#include "model/CaptureKind.h"
#include "model/InputSlots.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>
#include <utility>

namespace android {
namespace {

bool isDeferred(const PictralData& data) { return data.param("capture_job_type", -1) == 1; }

bool belongsTo(const image_info_t& image, const VYNBufferInfo& frame) {
    return image.imageBuffer && (image.imageBuffer == frame.imageBuffer || image.imageBuffer == frame.tdataBuffer);
}

uint64_t sizeOf(const VYNBufferInfo& frame) {
    uint64_t bytes = 0;
    for (AHardwareBuffer* buffer : {frame.imageBuffer, frame.tdataBuffer}) {
        if (!buffer) continue;
        VynBufferDesc desc;
        camVynBufferDesc(buffer, &desc);
        bytes += desc.sizeNoPadding;
    }
    return bytes;
}

void logFrame(const char* text, const PictralData& data, int index) {
    const VYNBufferInfo& frame = data.vynInputBuff[index];
    VYN_LOGI(BLOCK, "%s: [%d/%d], frameId: %lld, timestamp: %lld, imageBuffer: %p, tdataBuffer: %p", text, index,
             data.frameNum, static_cast<long long>(frame.frameId), static_cast<long long>(frame.timestamp),
             static_cast<void*>(frame.imageBuffer), static_cast<void*>(frame.tdataBuffer));
}

}  // namespace

// ---- frames

bool VYNRefFrameSelector::canReleaseFrames(PictralData* data) { return !data->param("need_call_add_frame", true); }

void VYNRefFrameSelector::releaseLastBuffer(PictralData* data, uint64_t& releasedBytes, int& masterNum) {
    if (!canReleaseFrames(data)) return;  // the algorithms have each frame, and count from the first one to the base
    const int index = getRedundantPSLFrameIdxIn2dolCase(data);
    if (masterNum < 2 || index >= std::min(masterNum, inputCount(*data))) return;
    checkTransferTdatabufferToNext(data, index);
    logFrame("release useless psl ev-- buffers", *data, index);
    const VYNBufferInfo frame = data->vynInputBuff[index];
    releasedBytes += sizeOf(frame);
    closeAppInputImages(data, frame, true);
    data->releaseInputBuffer(index);
    removeSlot(*data, index);
    --masterNum;
    data->metaIndex = std::min(data->metaIndex, std::max(data->frameNum - 1, 0));
}

void VYNRefFrameSelector::releaseUselessFrame(PictralData* data, int index, uint64_t& releasedBytes) {
    logFrame("release useless buffers", *data, index);
    VYNBufferInfo& frame = data->vynInputBuff[index];
    releasedBytes += sizeOf(frame);
    closeAppInputImages(data, frame, false);
    for (AHardwareBuffer** buffer : {&frame.imageBuffer, &frame.tdataBuffer})
        VYN_BUFFER_RELEASE(std::exchange(*buffer, nullptr));
}

// The tuning data of a pair come with one of its frames.
void VYNRefFrameSelector::checkTransferTdatabufferToNext(PictralData* data, int index) {
    if (data->param("process_aidl_bpc", 0) == 0 || !is2DolCapture(data->param("capture_feature_type", 0))) return;
    if (index < 0 || index + 1 >= inputCount(*data)) return;
    VYNBufferInfo &frame = data->vynInputBuff[index], &next = data->vynInputBuff[index + 1];
    if (!frame.tdataBuffer || next.tdataBuffer || next.frameId != frame.frameId) return;
    next.tdataBuffer = std::exchange(frame.tdataBuffer, nullptr);
    VYN_LOGI(LOGIC, "checkTransferTdatabufferToNext, index: %d", index);
}

void VYNRefFrameSelector::lowerMemorySize(PictralData* data, uint64_t releasedBytes) {
    const uint64_t size = data->param("capture_mem_size", releasedBytes);
    data->pParamsHolder->set("capture_mem_size", size - std::min(size, releasedBytes));
}

// ---- the client's images

// An image that another record of the capture still reads stays open until the end.
void VYNRefFrameSelector::closeAppInputImages(PictralData* data, const VYNBufferInfo& frame, bool releaseMetadata) {
    if (!canReleaseFrames(data)) return;
    if (isDeferred(*data)) return closeAppInputImagesByDeferJob(data, frame, releaseMetadata);
    std::erase_if(data->appInputImages, [&](image_info_t& image) {
        if (!belongsTo(image, frame)) return false;
        VYN_LOGI(BLOCK, "frameId: %lld, timestamp: %lld, imageBuffer/tdataBuffer: %p",
                 static_cast<long long>(image.frameId), static_cast<long long>(image.timestamp),
                 static_cast<void*>(image.imageBuffer));
        if (releaseMetadata) image.logicMetadata = image.physicMetadata = nullptr;
        data->appInputImagesClosed.push_back(image);
        return true;
    });
}

// The list of a recorded capture keeps its length. What an entry owned goes with the slot, but no slot has the metadata
// of tuning data.
void VYNRefFrameSelector::closeAppInputImagesByDeferJob(PictralData* data, const VYNBufferInfo& frame,
                                                        bool releaseMetadata) {
    for (image_info_t& image : data->appInputImages) {
        if (!belongsTo(image, frame)) continue;
        VYN_LOGI(BLOCK, "frameId: %lld, timestamp: %lld, imageBuffer/tdataBuffer: %p, releaseMetadata: %d",
                 static_cast<long long>(image.frameId), static_cast<long long>(image.timestamp),
                 static_cast<void*>(image.imageBuffer), releaseMetadata);
        if (releaseMetadata) {
            for (camera_metadata** metadata : {&image.logicMetadata, &image.physicMetadata}) {
                if (image.imageBuffer != frame.imageBuffer) VYN_FREE(*metadata);
                *metadata = nullptr;
            }
        }
        data->appInputImagesClosed.push_back(image);
        image.format = image.width = image.height = image.stride = 0;
        image.imageBufferObj = image.imageObj = image.metaObj = 0;
        image.imageBuffer = image.tdataBuffer = image.metaBuffer = nullptr;
        image.logicMetadata = image.physicMetadata = nullptr;
    }
}

void VYNRefFrameSelector::tellClosedImages(PictralData* data) {
    const auto callback = reinterpret_cast<VYNDataCallback>(data->param<int64_t>("jni_custom_data_callback_ptr", 0));
    if (!callback) return;
    std::vector<callback_data_t> results(1);
    results.front().pInputImages = &data->appInputImagesClosed;
    callback(CALLBACK_MSG_CLOSE_IMAGES, results, nullptr, {});
}

}  // namespace android
