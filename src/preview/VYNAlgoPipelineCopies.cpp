// Frames of another pipeline, which this one works on as copies.

#include <pictral/VYNAlgoPipeline.h>

#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "preview/PreviewFrames.h"
#include "preview/PreviewResults.h"

#include <pictral/VYNAlgoNodeBuffer.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include <mutex>
#include <shared_mutex>

namespace android {
namespace {

constexpr VYNCapMode kCommonVideo{9};

// size describes the source, as the caller has read it already. Equal width and height take the
// plain pixel copy, any other size the scaler. The result is false when one of the two buffers
// cannot be locked or the scaler answers other than 0.
bool copyOrScale(AHardwareBuffer* source, const VynBufferDesc& size, AHardwareBuffer* destination) {
    VynBufferDesc wanted;
    camVynBufferDesc(destination, &wanted);
    if (wanted.width == size.width && wanted.height == size.height) return VYNUtils::copyPixels(source, destination);
    PlaneLock from(source, kLockRead), to(destination, kLockReadWrite);
    return from && to && VYNFormatConverter::scale(from.planes, to.planes, nullptr, true) == 0;
}

}  // namespace

// The source stays with the caller on every way out; only the copy made from it enters this
// pipeline. A disabled pipeline or a null source gives -1, while a frame that is skipped or
// dropped still gives 0.
int VYNAlgoPipeline::copyBufferAndSendToProcess(AlgoPreviewProcessData* source) {
    if (!m_enabled) {
        VYN_LOGE(ALGO_PIPELINE, "current pipeline not enable!");
        return -1;
    }
    if (!source) {
        VYN_LOGE(ALGO_PIPELINE, "input param is NULL");
        return -1;
    }
    // With m_asdSkipCount at 3, frames 0, 1 and 2 end here, before anything is allocated and
    // without a callback.
    if (m_name == "pipeline_asd" && source->frameIndex < m_asdSkipCount) {
        VYN_LOGI(ALGO_PIPELINE, "[%s], ignore the frame of frameIndex %d", m_name.c_str(), source->frameIndex);
        return 0;
    }
    auto* copy = VYN_NEW(AlgoPreviewProcessData, source);
    copy->attachInfo = source->attachInfo;
    copy->forgetWindowBuffer();
    if (m_name == "pipeline_video" && copy->previewCallbackType == kToWindow)
        copy->setWindow(nullptr);  // that is the screen's
    seedResult(copy, source);
    // The reference comes before the pictures, so that a copy left without pictures still names it
    // to the client when it is dropped below.
    takeMetadataReference(copy, source);
    copyPictures(copy, source);
    // No picture was chosen, no node buffer was to be had, or no copying worked. dataCallBack
    // gives back the node buffers taken so far and deletes the copy, so nothing may touch it
    // afterwards.
    if (copy->halInputImages.empty()) {
        dataCallBack(copy, CALLBACK_MSG_DROP_FRAME, false);
        return 0;
    }
    copy->outputImages.assign(1, *copy->mainImage());
    return sendToProcess(copy);
}

// What the other pipelines found last.
void VYNAlgoPipeline::seedResult(AlgoPreviewProcessData* copy, const AlgoPreviewProcessData* source) {
    ProcessDataResult& result = copy->previewResult;
    result.reset();
    {
        const std::shared_lock lock(g_previewResultMutex);
        const ProcessDataResult& latest = g_previewResultData[g_lastResultFrameIdx % kPreviewResults];
        // A pipeline takes only the parts that the other two find: asd those of video and preview,
        // video those of asd and preview, preview those of video and asd.
        if (m_name == "pipeline_asd" || m_name == "pipeline_preview") takeVideoResult(latest, result);
        if (m_name == "pipeline_video" || m_name == "pipeline_preview") result.asd = latest.asd;
        if (m_name == "pipeline_video" || m_name == "pipeline_asd") result.preview = latest.preview;
    }
    if (m_name == "pipeline_video") result.videoPipelineEnabled = source->previewResult.videoPipelineEnabled;
    if (m_name == "pipeline_asd") upgradeAvailMemory(copy);
}

// A period of 0 never reads the memory, -1 reads it for each frame, and 30 reads it for frames 0,
// 30, 60 and so on. Frames between them carry the last value read. The period is fetched once, so
// that the value tested against 0 is also the divisor.
void VYNAlgoPipeline::upgradeAvailMemory(AlgoPreviewProcessData* item) {
    const int period = m_memoryRefreshPeriod;
    if (period != 0 && (period == -1 || item->frameIndex % period == 0)) {
        m_availableMemory = getSystemMemInfo("MemAvailable");
        VYN_LOGI(ALGO_PIPELINE, "upgradeAvailMemory in asd pipeline: %lld",
                 static_cast<long long>(m_availableMemory.load()));
    }
    item->previewResult.asd.extraList.push_back({"asd_avai_memory", std::to_string(m_availableMemory.load())});
}

// The client's images stay with the source. The copy names only a further reference on the metadata, which the client
// gives it, and works with a block of its own.
void VYNAlgoPipeline::takeMetadataReference(AlgoPreviewProcessData* copy, AlgoPreviewProcessData* source) {
    std::vector<callback_data_t> request(1);
    request[0].pipelineName = m_name;
    request[0].pInputImages = &copy->inputImages;
    request[0].timeStamp = source->identity;
    if (!copy->inputImages.empty()) request[0].image = copy->inputImages.front();
    DataCallbackContext context;
    context.attachInfo = source->attachInfo;
    // The request carries the source's identity and item, and the answer comes back in
    // context.globalRef.
    if (m_dataCallback) m_dataCallback(CALLBACK_MSG_METADATA_REF, request, &context, source, m_owner);

    // The new record takes over the frame's number, time and metadata buffer but none of the image
    // handles, so the copy's callbacks cannot hand back a client image that belongs to the source.
    image_info_t named;
    if (!copy->inputImages.empty()) {
        const image_info_t& first = copy->inputImages.front();
        VYN_LOGD(ALGO_PIPELINE, "inc meta ref succeed! %p => %p", reinterpret_cast<void*>(first.metaObj),
                 reinterpret_cast<void*>(context.globalRef));
        named.frameId = first.frameId;
        named.timestamp = first.timestamp;
        named.metaBuffer = first.metaBuffer;
    }
    named.metaObj = context.globalRef;
    copy->inputImages.assign(1, named);
    copy->copyMetadata();
    if (context.globalRef != 0) return;
    for (image_info_t& image : copy->halInputImages) image.physicMetadata = nullptr;  // gone with the source
}

// The list is emptied first and filled again only with pictures whose copy worked, in their old
// order.
void VYNAlgoPipeline::copyPictures(AlgoPreviewProcessData* copy, const AlgoPreviewProcessData* source) {
    const std::vector<image_info_t> images = std::exchange(copy->halInputImages, {});
    // Camera 0 has main role 0, every other camera main role 1.
    const int mainRole = source->cameraId != 0;
    for (const image_info_t& image : images) {
        const bool isSub = image.role == kRoleSub || image.role == kRolePreSetSub;
        const bool isOther = images.size() > 1 && image.role != mainRole;
        // The asd pipeline keeps sub pictures in any case. Of the others it leaves out those
        // without the main role when there are several pictures, and all of them in the
        // kCommonVideo mode.
        if (m_name == "pipeline_asd" && !isSub && (isOther || source->capMode == kCommonVideo)) continue;
        copyPicture(copy, image, isSub ? 1 : m_downScaleRatio);
    }
}

// A ratio of 2 makes 960x540 out of 1920x1080.
void VYNAlgoPipeline::copyPicture(AlgoPreviewProcessData* copy, const image_info_t& image, int ratio) {
    VynBufferDesc desc;
    camVynBufferDesc(image.imageBuffer, &desc);
    VYNAlgoNodeBuffer* const buffer = getAlgoNodeBuffer(divOrZero(static_cast<int>(desc.width), ratio),
                                                        divOrZero(static_cast<int>(desc.height), ratio), desc.format);
    if (!buffer) return;
    // Noted before the copying, so that recycle gives the buffer back even when the copying fails.
    copy->nodeBuffers.push_back(buffer);
    if (!copyOrScale(image.imageBuffer, desc, buffer->getBuffer())) return;
    copy->halInputImages.push_back(image);
    copy->halInputImages.back().imageBuffer = buffer->getBuffer();
    // These handles belong to the client's image, not to the node buffer that has taken its place.
    copy->halInputImages.back().imageBufferObj = copy->halInputImages.back().imageObj = 0;
}

}  // namespace android
