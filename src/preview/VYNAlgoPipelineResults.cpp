// How a frame leaves a pipeline, and the images that stay behind.

#include <pictral/VYNAlgoPipeline.h>

#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "client/ClientState.h"
#include "manager/VYNCaptureManager.h"
#include "model/SloganBlocks.h"
#include "preview/PreviewFrames.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNAlgoNodeBuffer.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <shared_mutex>
#include <utility>

namespace android {
namespace {

constexpr int kShowPreviewTimes = 2;  // the debug switch
// Once this many images are held, further ones stay with their frames.
constexpr size_t kMostHeldImages = 410;

void addPointer(KV& list, const char* key, const void* pointer) { list.push_back({key, addressText(pointer)}); }

// What travels with the picture.
void addSideImages(const AlgoPreviewProcessData* item, KV& list) {
    for (size_t i = 0; i < item->outputImages.size(); ++i) {
        const image_info_t& image = item->outputImages[i];
        if (image.role == kRoleDepth || image.role == kRoleSub) {
            addPointer(list, "subHwBuffer", image.imageBuffer);
            list.push_back({"subImageRole", std::to_string(image.role)});
        } else if (image.role == kRolePreSetSub) {
            addPointer(list, "subPreSetHwBuffer", image.imageBuffer);
            list.push_back({"subPreSetImageRole", std::to_string(image.role)});
        }
        // The object handles are added only while the output still names the buffer of the input
        // at the same place. Once a node has put its own buffer there, the client's object no
        // longer stands for the picture.
        if (i >= item->inputImages.size() || item->inputImages[i].imageBuffer != image.imageBuffer) continue;
        if (image.role == kRolePreSetSub) list.push_back({"subpresetimageobj", std::to_string(image.imageObj)});
        if (image.role == kRoleSub) list.push_back({"subimageobj", std::to_string(image.imageObj)});
    }
}

// The part of the picture that is shown.
void setCrop(const AlgoPreviewProcessData* item, callback_data_t& result) {
    // Without an image or parameters the rectangle keeps its initial value. Missing parameters
    // give the whole picture, so a 1440x1080 buffer gets 0, 0, 1440, 1080.
    if (!result.image.imageBuffer || !item->pParamsHolder) return;
    VynBufferDesc desc;
    camVynBufferDesc(result.image.imageBuffer, &desc);
    result.cropRect.left = item->param("crop_left", 0);
    result.cropRect.top = item->param("crop_top", 0);
    result.cropRect.right = static_cast<int32_t>(item->param("crop_right", desc.width));
    result.cropRect.bottom = static_cast<int32_t>(item->param("crop_bottom", desc.height));
}

// Clears the references and frees nothing. It is meant for a record whose metadata another record
// goes on naming.
void forgetMetadata(image_info_t& image) {
    image.metaObj = 0;
    image.metaBuffer = nullptr;
    image.logicMetadata = image.physicMetadata = nullptr;
}

bool isLastOfCapture(const AlgoPreviewProcessData* item) { return item->param("capture_last_frame", false); }

}  // namespace

// ---- the ways out

void VYNAlgoPipeline::dataCallBack(AlgoPreviewProcessData* item, int message, bool direct) {
    // With finished and success unset, leave returns no window buffer for a preview result and
    // cancels it for a dropped frame. The item is deleted before this returns.
    leave(item, {message, direct, false, false, {}});
}

void VYNAlgoPipeline::dropParams(AlgoPreviewProcessData* item) { drop(item, false); }

// isMade travels as the success of the ending: together with a getOutBuffer that is set, it keeps
// leave from cancelling a window buffer that has been filled.
void VYNAlgoPipeline::drop(AlgoPreviewProcessData* item, bool isMade) {
    // Images to be held have to come out of the list before leave shows that list to the client,
    // which would otherwise get them back as well.
    const bool held = holdAppInputImages(item);
    VYN_LOGI(ALGO_PIPELINE, "[%s] for buffer circle, hold: %d, holdImages: %zu", m_name.c_str(), held, heldImages());
    leave(item, {CALLBACK_MSG_DROP_FRAME, false, false, isMade, {}});
}

// Ends the item after its last node, by one of two ways that both delete it.
void VYNAlgoPipeline::finishFrame(AlgoPreviewProcessData* item, const std::string& name, bool success) {
    image_info_t* const input = item->mainImage();
    image_info_t& output = item->outputImages.front();
    // Even after a failure there is a picture if the output is still the buffer that the node was
    // given to read.
    const bool hasMade = success || output.imageBuffer == item->nodeInput;
    // The other pipeline gets what this node made, as it would with a further node.
    const bool exchange = hasMade && input && output.imageBuffer;
    // The exchange lasts for this one call. Swapping back afterwards lets both records leave with
    // their own buffers. Without a main image there is nothing to swap with.
    if (exchange) std::swap(input->imageBuffer, output.imageBuffer);
    copyToDestination(item, name);
    if (exchange) std::swap(input->imageBuffer, output.imageBuffer);
    // The picture is what the failed node got. A recording needs it in its window; on the screen the frame is left out.
    if (!hasMade && input && output.imageBuffer) {
        // Without a window buffer it is enough to name the input as the result. With one, the
        // pixels have to be copied into it, and the pointer difference gives the input's place in
        // halInputImages.
        if (!item->surfaceOps.windowBuffer)
            output = *input;
        else if (m_name == "pipeline_video" && output.imageBuffer == item->surfaceBuffer)
            copyToWindow(nullptr, item, static_cast<int>(input - item->halInputImages.data()));
    }

    // The node that makes the picture for the window was not ready for this frame. Where a recording's first node makes
    // it, that one may have left the frame out. Its window gets the pictures also when the screen's are in the results.
    const bool mayMissWindow = m_name == "pipeline_video"
                                   ? !item->surfaceOps.getOutBuffer
                                   : isPipelineForPreview(this) && success && item->previewCallbackType == kToWindow;
    if (mayMissWindow && item->surfaceOps.surface && !item->surfaceOps.windowBuffer && output.imageBuffer) {
        // resultOf delivers directly only for kToWindow, so the type has to be changed before the
        // call. Its direct flag then leads to deliverDirectly, which fetches a window buffer,
        // fills it and returns it.
        item->previewCallbackType = kToWindow;
        setSurfaceProducer(item, nullptr);
        passOutputOn(item);
        dataCallBack(item, CALLBACK_MSG_PREVIEW_RESULT, true);
    } else {
        leave(item, {CALLBACK_MSG_PREVIEW_RESULT, false, true, success, name});
    }
    // Both branches have deleted the item, so only static state may be used from here on.
    if (AutoTimeCalculater::sDebugSwitch == kShowPreviewTimes) AutoTimeCalculater::clear(1);
}

// Order, window and client come under one lock, so that both see the same frames in the same order.
void VYNAlgoPipeline::leave(AlgoPreviewProcessData* item, const Ending& ending) {
    int message = ending.message;
    std::vector<callback_data_t> results;
    // The end of the thread carries no picture: the client gets an empty list, and ordering,
    // counting and recycling are passed over.
    if (message == CALLBACK_MSG_THREAD_END) {
        call(item, message, results);
        VYN_DELETE(item);
        return;
    }
    constexpr int kPreviewTimes = 7;
    if (AutoTimeCalculater::sDebugSwitch == kShowPreviewTimes)
        AutoTimeCalculater::printDebugInfoToYUV(item->outputImages.front().imageBuffer, kPreviewTimes);

    // Only preview results take this lock. Dropped frames pass without waiting for it, and a late
    // frame gives it back as soon as it has become a dropped one.
    std::unique_lock order(m_resultMutex, std::defer_lock);
    if (message == CALLBACK_MSG_PREVIEW_RESULT) {
        order.lock();
        if (isLate(item)) {
            message = CALLBACK_MSG_DROP_FRAME;
            order.unlock();
        }
    }
    // Has to follow the check for lateness, as it marks a dropped frame otherwise than a shown
    // one, and precede resultOf, which moves the marked result out of the item.
    countOut(item, message);
    if (message == CALLBACK_MSG_DROP_FRAME) {
        VYN_LOGD(ALGO_PIPELINE, "drop frame check to return video out buffer");
        // A node that has asked for the buffer has filled it, too. Another was there for a node that may not have come
        // to its work, or left the frame out.
        if (!ending.success || !item->surfaceOps.getOutBuffer) cancelWindowBuffer(item);
        returnSurfaceOutBuffer(item, false, "");
    } else if (ending.finished) {
        returnSurfaceOutBuffer(item, ending.success, ending.nodeName);
    }
    // Done before the callback, so that the client already finds the right dataspace on the
    // buffer.
    takeOverDataspace(item, message);
    results.push_back(resultOf(item, message, ending.direct));
    call(item, message, results);
    // The order matters up to the callback only. Recycling has a lock of its own and need not hold
    // up the next frame.
    if (order.owns_lock()) order.unlock();
    recycle(item, message, results.front());
    VYN_DELETE(item);
}

// Needs m_resultMutex, since it compares and then stores the last index. After frame 12, frame 11
// is late, but a second 12 is not. An index below 1 always passes and is stored, so a stream can
// begin again at 0.
bool VYNAlgoPipeline::isLate(const AlgoPreviewProcessData* item) {
    if (item->frameIndex >= 1 && item->frameIndex < m_lastFrameIndex) {
        VYN_LOGW(ALGO_PIPELINE, "frame: %d, lastFrame: %d, drop!", item->frameIndex, m_lastFrameIndex);
        return true;
    }
    m_lastFrameIndex = item->frameIndex;
    return false;
}

// Clearing inFlight makes each frame count once. If the pipeline is disabled with two frames under
// way, the first leaves a count of 1 and stays unmarked; the second brings it to 0 and is marked
// as the last. A count of 0 in an enabled pipeline is only a pause.
void VYNAlgoPipeline::countOut(AlgoPreviewProcessData* item, int message) {
    if (!item->inFlight) return;
    item->inFlight = false;
    const std::lock_guard lock(m_videoMutex);
    if (--m_videoFrames != 0 || m_enabled) return;
    item->previewResult.videoLastFrame = 1;
    // The client tells the application of no other dropped frame.
    if (message == CALLBACK_MSG_DROP_FRAME) item->frameKind = PREVIEW_FRAME_VIDEO_END;
}

// The output has the colours of the input, whatever buffer a node wrote into.
void VYNAlgoPipeline::takeOverDataspace(const AlgoPreviewProcessData* item, int message) const {
    const int wanted = item->param("input_buffer_dataspace", 0);
    AHardwareBuffer* const buffer = item->outputImages.front().imageBuffer;
    int dataspace = 0;
    // A wanted value of 0 means that the frame asks for none. A buffer whose dataspace cannot be
    // read, or is right already, is not written to.
    if (wanted == 0 || !buffer || camVynBufferGetDataspace(buffer, &dataspace) != 0 || dataspace == wanted) return;
    camVynBufferSetDataspace(buffer, wanted);
    VYN_LOGI(LOGIC, "inputDataspace: %d, dataspace: %d, %p,  msgType: %d, name: %s", wanted, dataspace,
             static_cast<void*>(buffer), message, m_name.c_str());
}

// Builds what the client gets and, on the way, starts a snapshot or fills the window where the
// frame calls for it. It empties the item's previewResult.
callback_data_t VYNAlgoPipeline::resultOf(AlgoPreviewProcessData* item, int message, bool direct) {
    callback_data_t result;
    const bool isDefault = m_name == "pipeline_default";
    // What a recording's own pipeline left out must not reach its window: the screen's pictures have another size.
    const bool isSkipped = isDefault && item->pipelineIdxToRun == PREVIEW_PIPELINE_VIDEO;
    result.pipelineName = isSkipped ? "pipeline_video" : m_name;

    // The asd pipeline never passes on a picture and the capture pipeline always does. The others
    // do so only when the frame is bound for the results and not for a window.
    bool hasImage = item->previewCallbackType == kToResult && m_name != "pipeline_asd";
    if (m_name == "pipeline_capture") {
        hasImage = true;
        // Only a parameter that expressly says no reprocessing lets the last frame become a
        // snapshot; a missing one counts as yes.
        if (isLastOfCapture(item) && !item->param("capture_need_reprocess", true)) sendToSnapshot(item);
    } else if ((direct || isDefault) && !isSkipped && item->previewCallbackType == kToWindow &&
               message == CALLBACK_MSG_PREVIEW_RESULT) {
        deliverDirectly(item);
    }
    if (hasImage) result.image = item->outputImages.front();
    // Set after the image, whose assignment would overwrite it. The number is there even when no
    // picture is passed on.
    result.image.frameId = item->frameIndex;
    addSideImages(item, result.image.reserveValue);
    result.timeStamp = item->identity;
    result.pInputImages = &item->inputImages;
    // Moved, not copied: the item's own result must not be read after this.
    result.previewResult = std::move(item->previewResult);
    result.packFlag = item->pParamsHolder && !isLastOfCapture(item);
    setCrop(item, result);
    return result;
}

void VYNAlgoPipeline::deliverDirectly(AlgoPreviewProcessData* item) {
    if (!item->surfaceOps.surface) return;
    setSurfaceProducer(item, nullptr);
    // deliverBuffer runs only if a window buffer was obtained. The return below follows in either
    // case and passes on whether the picture got there.
    const bool shown = getSurfaceOutBuffer(this, nullptr, item, true, false) && deliverBuffer(nullptr, item, 0);
    returnSurfaceOutBuffer(item, shown, "");
}

void VYNAlgoPipeline::call(AlgoPreviewProcessData* item, int message, std::vector<callback_data_t>& results) {
    DataCallbackContext context;
    context.attachInfo = item->attachInfo;
    context.kind = item->frameKind;
    if (m_dataCallback) m_dataCallback(message, results, &context, item, m_owner);
}

// What the result names stays with the client until it calls releaseBuffer.
void VYNAlgoPipeline::recycle(const AlgoPreviewProcessData* item, int message, const callback_data_t& result) {
    if (item->nodeBuffers.empty()) return;
    // Dropped frames and those of the asd pipeline lend nothing, so all their node buffers become
    // idle at once.
    const bool lends = message == CALLBACK_MSG_PREVIEW_RESULT && m_name != "pipeline_asd";
    // addSideImages has written this address as text. Of three node buffers, with one as the
    // result's image and one named here, only the third becomes idle.
    const auto* const side =
        reinterpret_cast<const AHardwareBuffer*>(getValue(result.image.reserveValue, "subHwBuffer", 0));
    const std::lock_guard lock(m_bufferMutex);
    for (VYNAlgoNodeBuffer* buffer : item->nodeBuffers) {
        if (lends && (buffer->getBuffer() == result.image.imageBuffer || buffer->getBuffer() == side)) continue;
        buffer->setIdleState(true);
        const auto place = std::find(m_nodeBuffers.begin(), m_nodeBuffers.end(), buffer);
        // The buffer moves to the end of the list: with A, B, C in it, giving back A leaves B, C,
        // A.
        if (place != m_nodeBuffers.end()) std::rotate(place, place + 1, m_nodeBuffers.end());
    }
}

// ---- a capture out of the preview stream

void VYNAlgoPipeline::sendToSnapshot(const AlgoPreviewProcessData* item) {
    // Held until the method returns, so it covers both the check of g_manager and the request made
    // further down.
    const std::shared_lock use(g_managerUse);
    // A manager that gets frames one by one would take this for the request of the capture that the client has open.
    if (!g_manager || dynamic_cast<VYNCaptureManager*>(g_manager) || item->halInputImages.empty()) {
        VYN_LOGI(ALGO_PIPELINE, "frame %d does not become a capture", item->frameIndex);
        return;
    }
    const image_info_t& source = item->halInputImages.front();
    // The picture comes from the pipeline's first image, role and metadata from the client's first
    // one where there is one.
    const image_info_t& sent = item->inputImages.empty() ? source : item->inputImages.front();
    // The frame ends soon after this, while the capture goes on, so picture and metadata are
    // copied. Until the request is accepted their owners here free them on each early return.
    BufferRef picture(static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(source.imageBuffer, nullptr, false)));
    if (!picture) {
        constexpr int kNoFrames = 3;
        VYN_LOGE(ALGO_PIPELINE, "no buffer for the picture of frame %d", item->frameIndex);
        VYNErrorCode::setErrorCode(ERROR_MAP_FRAMEWORK, kFrameworkErrorKey, kNoFrames, true);
        return;
    }
    MetaRef logical(VYNMetadata::copyMetadata(sent.logicMetadata)),
        physical(VYNMetadata::copyMetadata(sent.physicMetadata));
    std::vector<image_info_t> images(1);
    images[0].frameId = item->frameIndex;
    images[0].role = sent.role;
    images[0].imageBuffer = picture.get();
    images[0].logicMetadata = logical.get();
    images[0].physicMetadata = physical.get();

    slogan_info_v watermark;
    const slogan_info_t& slogan = item->sloganInfo;
    const bool hasPicture = slogan.sloganAddr || getValue(slogan.reserveValue, "waterwarkbmpobj", 0) != 0;
    // A watermark needs a reference width, a height and a width other than 0, and a picture, given
    // by address or by object. Otherwise nothing is filled in.
    if (slogan.refWidth != 0 && slogan.sloganHeight != 0 && slogan.sloganWidth != 0 && hasPicture)
        copySloganComponent(slogan, watermark.sloganInfos.front());

    // A negative answer leaves everything here: the slogan blocks are released by hand, the rest
    // by its owners. After any other answer the request has them, hence the release calls, which
    // give up ownership without freeing.
    if (camVynProcessSV(nullptr, item->requestParams, images, item->requestStrings, watermark) < 0) {
        releaseSloganBlocks(watermark);
        return;
    }
    picture.release();
    logical.release();
    physical.release();
}

// ---- images that stay with the pipeline

bool VYNAlgoPipeline::holdAppInputImages(AlgoPreviewProcessData* item) {
    // True means that at least one image of this frame has moved into the held list.
    if (!mayHoldInput()) return false;
    std::vector<image_info_t>& images = item->inputImages;
    // Without a first image the limit is 0, which the size of the list always reaches, so the
    // method ends below with needDetach at 0.
    const size_t limit = images.empty() || !images.front().imageBuffer ? 0 : kMostHeldImages;
    const std::lock_guard lock(m_heldMutex);
    item->previewResult.needDetach = 0;
    if (m_heldImages.size() >= limit) return false;

    const size_t before = m_heldImages.size();
    std::vector<image_info_t> kept;
    for (size_t i = 0; i < images.size(); ++i) {
        image_info_t& image = images[i];
        // With 409 images held and two more that ask for it, the first is taken and the second
        // stays with the frame. needDetach then becomes 0, because the list is full.
        if (!image.holdBuffer || m_heldImages.size() >= limit) {
            kept.push_back(std::move(image));
            continue;
        }
        m_heldImages.push_back(image);
        forgetMetadata(m_heldImages.back());
        // Only the first image leaves a record behind; further held ones disappear from the
        // frame's list.
        if (i != 0) continue;
        // The metadata go back with the frame, in a record without image.
        image.imageBuffer = image.tdataBuffer = nullptr;
        image.imageBufferObj = image.imageObj = 0;
        image.holdBuffer = 0;
        kept.push_back(std::move(image));
    }
    images = std::move(kept);
    item->previewResult.needDetach = m_heldImages.size() < limit;
    return m_heldImages.size() > before;
}

bool VYNAlgoPipeline::getHoldImage(image_info_t& image) {
    const std::lock_guard lock(m_heldMutex);
    if (m_heldImages.empty()) {
        VYN_LOGI(ALGO_PIPELINE, "getHoldImage fail!");
        return false;
    }
    // The oldest image goes first. When none is held, the caller's record stays as it was.
    image = std::move(m_heldImages.front());
    m_heldImages.erase(m_heldImages.begin());
    VYN_LOGI(ALGO_PIPELINE, "getHoldImage sucess! left: %zu", m_heldImages.size());
    return true;
}

size_t VYNAlgoPipeline::heldImages() {
    const std::lock_guard lock(m_heldMutex);
    return m_heldImages.size();
}

// At the end nobody fetches them any more.
void VYNAlgoPipeline::releaseHeldImages(const AlgoPreviewProcessData* item) {
    std::vector<image_info_t> images;
    {
        // The list is swapped out under the lock and handed over without it, so a client that asks
        // for a held image during the callback does not block itself.
        const std::lock_guard lock(m_heldMutex);
        images.swap(m_heldImages);
    }
    if (images.empty() || !m_dataCallback) return;
    std::vector<callback_data_t> results(1);
    results[0].pipelineName = m_name;
    results[0].pInputImages = &images;
    DataCallbackContext context;
    context.attachInfo = item->attachInfo;
    context.kind = PREVIEW_FRAME_UNUSED;
    // No item goes along, because these images have outlived the frames they came with.
    m_dataCallback(CALLBACK_MSG_DROP_FRAME, results, &context, nullptr, m_owner);
}

}  // namespace android
