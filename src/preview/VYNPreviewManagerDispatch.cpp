// From a client's request to the work items of its frame.

#include "preview/VYNPreviewManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNText.h"
#include "client/ClientState.h"
#include "client/FrameMetadata.h"
#include "model/CameraMap.h"
#include "model/ExposureFunctions.h"
#include "preview/PreviewFrames.h"
#include "preview/PreviewResults.h"

#include <pictral/PictralApi.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>
#include <vndk/hardware_buffer.h>

#include <algorithm>
#include <shared_mutex>
#include <utility>

namespace android {
namespace {

// Both codes reach the caller of dispatchInputData. kQueueFull comes from queueShares before an
// item is built; kNoPipeline means that the request was empty or that its images fit no pipeline.
constexpr int kQueueFull = -1025, kNoPipeline = 22;
constexpr int kLabelFrames = 2;  // debug level

// Looks at the request's own parameters alone; shareOut adds further conditions before the capture
// pipeline is chosen.
bool isStillCapture(const KV& params) { return VYNParamsHolder::get(params, "pipeline") == "pipeline_capture"; }

}  // namespace

// A request under way: the images know their frame and their metadata.
struct VYNPreviewManager::Request {
    // A copy, because overrideThermalLevel may change it while the caller's list is const.
    KV params;
    // Copies too: updateMetaInfoForInputData writes the metadata pointer and the frame id into
    // them.
    std::vector<image_info_t> images;
    ANativeWindow* window;
    // This and the strings below are references to the caller's objects, so a Request must not
    // outlive the call of dispatchInputData.
    const slogan_info_t& slogan;
    const std::vector<std::string>& strings;
    // Set only while this request has the duty to unlock. takeImages moves it to the item that
    // keeps the metadata and leaves null here.
    AHardwareBuffer* lockedMetaBuffer = nullptr;
    const camera_metadata* keptMetadata = nullptr;  // of the item that gives them back

    // Roles are ordered: those from kRoleVideo upwards belong to a recording, those below it to
    // the screen.
    bool isOfRecording(size_t image) const { return images[image].role >= kRoleVideo; }
    // Covers the ways out on which no item took over the lock, such as a full queue or images that
    // fit no pipeline.
    ~Request() {
        if (lockedMetaBuffer) AHardwareBuffer_unlock(lockedMetaBuffer, nullptr);
    }
};

// Plan for one work item. shareOut fills a list of these without touching the queue, and
// queueShares turns each one into an AlgoPreviewProcessData.
struct VYNPreviewManager::Share {
    int pipeline;
    // Indices into Request::images, not into the images of the finished item, whose order
    // takeImages may change.
    std::vector<size_t> images;
    int copyPipeline = PREVIEW_PIPELINE_DEFAULT;  // is offered a copy; default: none
    PreviewFrameKind kind = PREVIEW_FRAME;

    bool has(size_t image) const { return std::find(images.begin(), images.end(), image) != images.end(); }
};

// Returns 0 when the items of the request are queued. An empty request and damaged metadata are
// turned down before the lock is taken and before a buffer is locked.
int VYNPreviewManager::dispatchInputData(const KV& params, const std::vector<image_info_t>& images, const void* window,
                                         const slogan_info_t& slogan, const std::vector<std::string>& strings) {
    if (images.empty()) return kNoPipeline;
    if (!haveSoundMetadata(images)) {
        VYN_LOGE(LOGIC, "the metadata of frame %lld are damaged", static_cast<long long>(images.front().frameId));
        return -1;
    }
    Request request{params, images, static_cast<ANativeWindow*>(const_cast<void*>(window)), slogan, strings};
    bool tellsBurst = false;
    int result;
    {
        // Held from the first look at the configuration until the items are queued, so that the
        // shares and the items made from them rest on the same m_currentConfig.
        const std::lock_guard lock(m_lock);
        // Has to come before overrideThermalLevel, which reads the logicMetadata that is set here.
        updateMetaInfoForInputData(request);
        if (m_fromCameraExtension)
            overrideThermalLevel(request.params, request.images.front().logicMetadata, m_vendorTags);
        std::vector<Share> shares;
        result = shareOut(request, shares);
        if (result == 0) result = queueShares(request, shares);
        // Worked out here because it reads m_currentConfig; the notification itself waits until
        // m_lock has been released.
        tellsBurst = !shares.empty() && m_currentConfig && m_currentConfig->mCameraNum == 1 &&
                     !sendsStreamsApart(*m_currentConfig) && shares.front().pipeline == PREVIEW_PIPELINE_PREVIEW;
    }
    if (tellsBurst) {
        const std::shared_lock use(g_managerUse);
        notifyBurstShotStatus(VYNParamsHolder::get<bool>(params, "burst_shot_enable"));
    }
    return result;
}

// The buffer stays locked until its frame goes back: nodes and the result's text work in it.
void VYNPreviewManager::updateMetaInfoForInputData(Request& request) const {
    // Only the first image's buffer counts. Without one, the images keep the metadata pointers and
    // frame ids that the client gave them.
    AHardwareBuffer* const buffer = request.images.front().metaBuffer;
    if (!buffer) return;
    void* address = nullptr;
    // The fence -1 means that there is nothing to wait for. If locking fails, lockedMetaBuffer
    // stays null, so that nobody unlocks a buffer that was never locked.
    if (AHardwareBuffer_lock(buffer, AHARDWAREBUFFER_USAGE_CPU_WRITE_OFTEN, -1, nullptr, &address) == 0)
        request.lockedMetaBuffer = buffer;
    VynBufferDesc desc;
    camVynBufferDesc(buffer, &desc);
    auto* metadata = static_cast<camera_metadata*>(address);
    // The size that the header claims is compared with the buffer first, so isSound is not asked
    // about metadata that reach beyond the allocation. Damaged metadata are dropped, but the
    // buffer remains locked and still needs its unlock.
    if (metadata && (get_camera_metadata_size(metadata) > desc.alloc || !VYNMetadata::isSound(metadata))) {
        VYN_LOGE(LOGIC, "the metadata in buffer %p are damaged", static_cast<void*>(buffer));
        metadata = nullptr;
    }

    // Stays -1 when the metadata carry no text or the text has no frameId. storeResult later takes
    // a negative index as "same frame as the last one".
    int64_t frameId = -1;
    void* text = nullptr;
    size_t length = 0;
    VYNMetadata::getMetadata(metadata, *m_vendorTags, "com.kelmar.vyn.result.data", &text, &length);
    if (!text) {
        VYN_LOGI(LOGIC, "com.kelmar.vyn.result.data is null.");
    } else if (const std::string value = getStringValue({static_cast<char*>(text), length}, "frameId"); value.empty()) {
        VYN_LOGW(LOGIC, "get frameId(%s) fail!", value.c_str());
    } else {
        frameId = parseNumber<int64_t>(value, -1);
        VYN_LOGI(LOGIC, "frameIdx: %lld", static_cast<long long>(frameId));
    }
    // All images of the request get the same pointer and id, replacing what the client sent, even
    // if these are null and -1.
    for (image_info_t& image : request.images) {
        image.logicMetadata = metadata;
        image.frameId = frameId;
    }
}

// ---- which images make one item

int VYNPreviewManager::shareOut(const Request& request, std::vector<Share>& shares) const {
    // On return value 0 there is at least one share and each share has at least one image;
    // queueShares relies on both when it calls front().
    const size_t count = request.images.size();
    std::vector<size_t> all(count);
    for (size_t i = 0; i < count; ++i) all[i] = i;
    // Without a configuration the whole request becomes one item, and the role of the first image
    // alone decides between the video and the default pipeline.
    if (!m_currentConfig) {
        VYN_LOGI(LOGIC, "not inited !!");
        shares.push_back({request.isOfRecording(0) ? PREVIEW_PIPELINE_VIDEO : PREVIEW_PIPELINE_DEFAULT, all});
        return 0;
    }
    const int cameras = m_currentConfig->mCameraNum;
    if (cameras == 1 && sendsStreamsApart(*m_currentConfig)) {
        shareOutStreams(request, shares);
        return shares.empty() ? kNoPipeline : 0;
    }
    // Requests from one or three cameras may hold two images at most here. Other camera counts
    // pass with any number of images.
    if ((cameras == 1 || cameras == 3) && count > 2) {
        VYN_LOGE(LOGIC, "undefined case!!");
        return kNoPipeline;
    }
    // Capture needs all four conditions. A request that asks for it but brings two images, or
    // finds no capture pipeline configured, goes to the preview pipeline instead.
    if (cameras == 1 && count == 1 && m_currentConfig->m_algoPipelines[PREVIEW_PIPELINE_CAPTURE] &&
        isStillCapture(request.params))
        shares.push_back({PREVIEW_PIPELINE_CAPTURE, all});
    else
        shares.push_back({PREVIEW_PIPELINE_PREVIEW, all, copyPipeline(cameras)});
    return 0;
}

// Both are needed: a video pipeline without the flag still gets its images through the common
// preview share.
bool VYNPreviewManager::sendsStreamsApart(const ModeConfig& config) {
    return config.m_algoPipelines[PREVIEW_PIPELINE_VIDEO] && config.mIsSeparateStreamForPrevAndVideo;
}

// One camera that sends images for the screen and for a recording: sizes and roles tell them apart. A side image is
// shown only when no other image is for the screen.
void VYNPreviewManager::shareOutStreams(const Request& request, std::vector<Share>& shares) const {
    const auto& images = request.images;
    const size_t count = images.size();
    // Indices of the images for the screen, in the order of their arrival.
    std::vector<size_t> shown;
    for (size_t i = 0; i < count; ++i)
        if (images[i].role < kRoleVideo) shown.push_back(i);
    const auto has = [&images](int role) {
        return std::any_of(images.begin(), images.end(), [role](const auto& image) { return image.role == role; });
    };
    // A depth image counts as a side image only if the request has exactly two images. With main,
    // depth and video the count is 3, so depth alone does not make this true; main, sub and video
    // do.
    const bool hasSideImage =
        shown.size() > 1 && (has(kRoleSub) || has(kRolePreSetSub) || (count == 2 && has(kRoleDepth)));
    // True only for a request of two screen images that starts with depth. The pair then goes to
    // the preview without a comparison of sizes.
    const bool depthFirst = shown.size() == 2 && count == 2 && images[0].role == kRoleDepth;

    // Collects what matches no stream. Its kind PREVIEW_FRAME_UNUSED marks the item as one that
    // only returns its images.
    Share rest{PREVIEW_PIPELINE_DEFAULT, {}, PREVIEW_PIPELINE_DEFAULT, PREVIEW_FRAME_UNUSED};
    // Needed because one share can take several images at once: after main at 0 has drawn in its
    // side image at 1, the turn of index 1 must not make a second share.
    const auto isShared = [&](size_t i) {
        return std::any_of(shares.begin(), shares.end(), [i](const Share& share) { return share.has(i); });
    };
    for (size_t i = 0; i < count; ++i) {
        if (isShared(i)) continue;
        VynBufferDesc desc;
        camVynBufferDesc(images[i].imageBuffer, &desc);
        // The buffer must match the configured master size exactly in width and height; a smaller
        // or turned picture does not count.
        const auto hasSizeOf = [&](int pipeline) {
            const VYNComponent& component = m_currentConfig->mComponent[pipeline];
            return static_cast<int>(desc.width) == component.masterWidth &&
                   static_cast<int>(desc.height) == component.masterHeight;
        };
        // Each recording image gets an item of its own, while screen images may travel together.
        if (images[i].role >= kRoleVideo && hasSizeOf(PREVIEW_PIPELINE_VIDEO)) {
            shares.push_back({PREVIEW_PIPELINE_VIDEO, {i}});
        } else if (depthFirst) {
            // Reached at index 0, with shown = {0, 1}. Index 1 is then already shared and skipped,
            // so the pair gives one item, and no pipeline is offered a copy.
            VYN_LOGI(LOGIC, "mono depth buffer comes first, size(%dx%d), role: %d", desc.width, desc.height,
                     images[i].role);
            shares.push_back({PREVIEW_PIPELINE_PREVIEW, shown});
        } else if (images[i].role < kRoleVideo && hasSizeOf(PREVIEW_PIPELINE_PREVIEW) &&
                   (hasSideImage || shown.size() == 1 || !isSideRole(images[i].role))) {
            // With a side image the entire screen group goes along, even those members whose own
            // size does not match; otherwise the image goes alone.
            shares.push_back(
                {PREVIEW_PIPELINE_PREVIEW, hasSideImage ? shown : std::vector<size_t>{i}, copyPipeline(1)});
        } else {
            VYN_LOGE(LOGIC, "input buffer size(%dx%d) role %d mismatch!!", desc.width, desc.height, images[i].role);
            rest.images.push_back(i);
        }
    }
    // Take sub, main, video, where sub has another size. Index 0 lands in rest, index 1 makes the
    // share {0, 1}, index 2 the video share. Index 0 is now shared and leaves rest; without this
    // it would be returned twice.
    std::erase_if(rest.images, isShared);  // side images that came ahead of theirs
    // Those that nobody wants go back at once; when all are such, the client keeps them.
    if (!shares.empty() && !rest.images.empty()) shares.push_back(std::move(rest));
}

// The pipeline that takes its frames from the default one: with one camera the first, else the last.
int VYNPreviewManager::copyPipeline(int cameras) const {
    // The default pipeline stands for "none found", which is also the answer for camera counts
    // outside 1 to 3. m_currentConfig must not be null; shareOut has checked that before it gets
    // here.
    int found = PREVIEW_PIPELINE_DEFAULT;
    if (cameras < 1 || cameras > 3) return found;
    for (int i = 0; i < kPreviewPipelines; ++i) {
        const VYNAlgoPipeline* const pipeline = m_currentConfig->m_algoPipelines[i];
        if (!pipeline || !pipeline->isEnabled() ||
            m_currentConfig->mComponent[i].mPipelineToCopyFrom != "pipeline_default")
            continue;
        // If the pipelines at 1 and 3 both qualify, one camera stops at 1, while two or three
        // cameras go on and end with 3.
        found = i;
        if (cameras == 1) break;
    }
    return found;
}

// ---- the items

// All or none: images of one request must not meet different fates.
int VYNPreviewManager::queueShares(Request& request, const std::vector<Share>& shares) {
    // Counts the places for all shares before building anything: with one place left, a request of
    // two shares is refused as a whole.
    if (m_cmdThread.getQueueSize(QUEUE_PROCESS) + static_cast<int>(shares.size()) > kMostWaitingFrames)
        return kQueueFull;
    const auto isPreview = [](const Share& share) { return share.pipeline == PREVIEW_PIPELINE_PREVIEW; };
    const auto preview = std::find_if(shares.begin(), shares.end(), isPreview);
    // The preview's item keeps the metadata if there is one, because the result's text is written
    // there; otherwise the first share does.
    const Share* const keeper = preview == shares.end() ? &shares.front() : &*preview;
    // Noted before the items are built, as an item made ahead of the keeper's already compares its
    // pointers with it.
    request.keptMetadata = request.images[keeper->images.front()].logicMetadata;

    // All items are built before the first is sent. A sent item may run at once, and the keeper's
    // could give the metadata back while others still have to copy them.
    std::vector<AlgoPreviewProcessData*> items;
    for (const Share& share : shares) items.push_back(createProcessData(request, share, &share == keeper));
    int result = 0;
    for (AlgoPreviewProcessData* item : items) {
        // A queued item is not touched here again. After the first refusal nothing more is sent:
        // that item and those behind it are deleted here, and its code is returned.
        const int sent = result == 0 ? m_cmdThread.sendCmd(VYN_PROC, item, false, VYN_STREAM_PREVIEW) : result;
        if (sent == 0) continue;
        result = sent;
        VYN_DELETE(item);
    }
    return result;
}

// The order of the steps matters: parameters and window come first because takeImages reads them,
// and the steps after takeImages need the item's metadata and output images.
AlgoPreviewProcessData* VYNPreviewManager::createProcessData(Request& request, const Share& share, bool keepsMetadata) {
    auto* item = VYN_NEW(AlgoPreviewProcessData);
    const ModeConfig* const config = m_currentConfig;
    item->cameraId = m_cameraId;
    if (config) {
        item->capMode = config->capMode;
        item->cameraId = config->cameraId;
        item->logicCameraId = config->logicCameraId;
        item->staticMetadata = staticMetadataOf(config->logicCameraId);
    }
    // Each item gets its own holder, so the values that the request sets below do not reach the
    // configuration or the other items.
    item->pParamsHolder = config ? config->pParamsHolder->copy() : VYN_NEW(VYNParamsHolderImpl);
    item->pVendorTAG = m_vendorTags;
    item->pipelineIdxToRun = share.pipeline;
    item->defaultCopyPipelineIdx = share.copyPipeline;
    item->frameKind = share.kind;
    item->requestParams = request.params;
    // Runs after the copy of the configuration, so for a key that both have, the request wins.
    for (const auto& [key, value] : request.params) item->pParamsHolder->set(key, value);
    item->identity = VYNParamsHolder::get<int64_t>(request.params, "identity", 0);
    item->appAlgoFlag = VYNParamsHolder::get<int64_t>(request.params, "app_algo_flag", 0);
    item->previewCallbackType = item->param("preview_callback_type", 0);  // may stand in the configuration alone
    item->videoRecordingStatus = VYNParamsHolder::get(request.params, "video_recording_status", 1);
    VYN_LOGD(LOGIC, "params: %s", item->pParamsHolder->toString().c_str());
    // It is that of the first image's stream: the screen's or a recording's. A screen that takes its pictures out of
    // the results leaves it to the recording.
    if (item->previewCallbackType != kToWindow ||
        request.isOfRecording(share.images.front()) == request.isOfRecording(0))
        item->setWindow(request.window);
    item->setSlogan(request.slogan);
    if (share.pipeline == PREVIEW_PIPELINE_CAPTURE) item->requestStrings = request.strings;

    takeImages(item, request, share, keepsMetadata);
    getEvStep(item->staticMetadata);
    adjustEvValue(item->pParamsHolder);
    // The metadata come through the item's images, so this can't move ahead of takeImages.
    item->physicCameraId = logic2Physic(item->metadata(), item->pVendorTAG, item->logicCameraId, item->pParamsHolder,
                                        item->capMode, -1, true);
    takeLatestResults(item);
    // Must follow takeLatestResults: for video and scene detection that replaces the whole preview
    // result, and with it the timestamp, by one of an earlier frame.
    item->surfaceOps.timestamp = item->previewResult.preview.bufferTimestamp = item->identity;
    if (config && config->m_algoPipelines[PREVIEW_PIPELINE_VIDEO])
        item->previewResult.videoPipelineEnabled = config->m_algoPipelines[PREVIEW_PIPELINE_VIDEO]->isEnabled();
    if (m_metadataDebug) logMetadata(item, request.images);
    return item;
}

// One item of a request gives the metadata back to the client, maybe while the others are still at work: those have
// copies, as have all whose nodes run beside the preview's, where the result's text is written.
void VYNPreviewManager::takeImages(AlgoPreviewProcessData* item, Request& request, const Share& share,
                                   bool keepsMetadata) const {
    // Fills the item from the request in three steps: order the images, choose the output, then
    // separate the metadata from those of the client.
    std::vector<image_info_t>& images = item->inputImages;
    for (const size_t i : share.images) images.push_back(request.images[i]);
    // Nodes find the main image first, whatever came ahead of it.
    const auto main =
        std::find_if(images.begin(), images.end(), [](const image_info_t& image) { return !isSideRole(image.role); });
    // Only the main image moves; the others keep their order. Side A, side B, main becomes main,
    // side A, side B. If all are side images, nothing changes.
    if (main != images.end()) std::rotate(images.begin(), main, main + 1);
    item->frameIndex = static_cast<int32_t>(images.front().frameId);
    // Taken after the reordering and before the clearing below, so these entries keep the metaObj
    // and metaBuffer that inputImages may lose.
    item->halInputImages = images;
    // The exchange leaves null in the request, so the buffer has one owner for its unlock and
    // ~Request does nothing more.
    if (keepsMetadata) item->lockedMetaBuffer = std::exchange(request.lockedMetaBuffer, nullptr);
    // Compares by position, so the pipelines numbered between video and capture count as well.
    const bool runsBeside = share.pipeline >= PREVIEW_PIPELINE_VIDEO && share.pipeline <= PREVIEW_PIPELINE_CAPTURE;

    // A recording's node fetches its output from the window; without one it writes into the client's image.
    const bool lacksWindow = item->previewCallbackType == kToWindow && !item->surfaceOps.surface;
    if (share.pipeline != PREVIEW_PIPELINE_VIDEO || lacksWindow) {
        item->outputImages.front() = *item->mainImage();
        if (m_quickJpegDebug >= kLabelFrames)
            AutoTimeCalculater::printStringToYUV(
                item->outputImages.front().imageBuffer,
                "hal: {id:" + std::to_string(item->frameIndex) + ", ts:" + std::to_string(item->identity) + "}\n", 2);
    }
    // Copies must be made before the pointers are cleared below, as there would be nothing left to
    // copy from.
    if (!keepsMetadata || runsBeside) item->copyMetadata();
    if (keepsMetadata) return;
    // An image that still points to the keeper's metadata after copying would read them after
    // their return, so that pointer is dropped. Pointers to other metadata stay.
    for (image_info_t& image : images) {
        image.metaObj = 0;
        image.metaBuffer = nullptr;
        if (image.logicMetadata == request.keptMetadata) image.logicMetadata = nullptr;
    }
    for (image_info_t& image : item->halInputImages) image.physicMetadata = nullptr;
}

// What the other pipelines found last.
void VYNPreviewManager::takeLatestResults(AlgoPreviewProcessData* item) {
    // Needs takeImages to have run: halInputImages and the first output image must be in place.
    const int pipeline = item->pipelineIdxToRun;
    ProcessDataResult& result = item->previewResult;
    {
        // Shared, so several items can read at once, while storeResult takes the same mutex
        // exclusively. latest refers into the ring, so all copying happens within this block.
        const std::shared_lock lock(g_previewResultMutex);
        const ProcessDataResult& latest = g_previewResultData[g_lastResultFrameIdx % kPreviewResults];
        // Each of the three gets the parts of the other two and not its own: the preview takes
        // video and scene, video takes scene and preview, scene detection takes video and preview.
        // Other pipelines take nothing.
        if (pipeline == PREVIEW_PIPELINE_ASD || pipeline == PREVIEW_PIPELINE_PREVIEW) takeVideoResult(latest, result);
        if (pipeline == PREVIEW_PIPELINE_VIDEO || pipeline == PREVIEW_PIPELINE_PREVIEW) result.asd = latest.asd;
        if (pipeline == PREVIEW_PIPELINE_VIDEO || pipeline == PREVIEW_PIPELINE_ASD) result.preview = latest.preview;
    }
    if (pipeline != PREVIEW_PIPELINE_PREVIEW) return;
    for (const image_info_t& image : item->halInputImages) {
        if (!isSideRole(image.role)) continue;
        VYN_LOGD(LOGIC, "set sub hwbuffer %p to outputImages", static_cast<void*>(image.imageBuffer));
        // Appended behind the main output, so the first output image stays the main one and the
        // side images follow in their input order.
        item->outputImages.push_back(image);
    }
}

// Goes through the images of the whole request, not only those of the item. createProcessData
// calls it before anything is queued, so the request's metadata pointers have not been given back
// yet.
void VYNPreviewManager::logMetadata(const AlgoPreviewProcessData* item, const std::vector<image_info_t>& images) {
    for (size_t i = 0; i < images.size(); ++i) {
        VYN_LOGI(LOGIC, "print meta info[%zu/%zu] for camera [logical/physical]: [%d/%d], frameIdx: %d", i,
                 images.size(), item->cameraId, images[i].physicCameraId, item->frameIndex);
        VYNMetadata::debugMetadataInfo(item->staticMetadata, images[i].logicMetadata, images[i].physicMetadata);
    }
}

}  // namespace android
