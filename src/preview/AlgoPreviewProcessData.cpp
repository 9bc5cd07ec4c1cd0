/*
 * Manages what a preview frame's work item owns while it passes through the command thread: its
 * window, buffer, metadata, slogan and parameters. Copying an item takes new references to the
 * window and the surface buffer and duplicates the blocks the source owns, so that either item can
 * be destroyed first. When an item gets metadata of its own, the images that shared the old
 * pointer are redirected to the copy. The item also registers how VYNCmdThread deletes preview
 * records and reads their parameters.
 */
#include <pictral/AlgoPreviewProcessData.h>

#include "base/AutoTimeCalculater.h"
#include "model/SloganBlocks.h"

#include <pictral/VYNCmdThread.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <android/native_window.h>
#include <vndk/hardware_buffer.h>

#include <algorithm>

namespace android {
namespace {

// Tells who owns the slogan block. setSlogan and the destructor must read the same flag, or a
// block would be freed that the item never copied.
constexpr char kSloganCopied[] = "slogan_buffer_is_copied";

void releaseItem(void* data) {
    // The pointer lost its type on the way through void*, so only preview items may be registered
    // under this stream.
    auto* item = static_cast<AlgoPreviewProcessData*>(data);
    VYN_DELETE(item);
}

std::string itemParam(const void* data, const std::string& key) {
    return data ? static_cast<const AlgoPreviewProcessData*>(data)->param(key) : std::string();
}

// The variable exists only so that its initializer registers the operations when the library is
// loaded.
[[maybe_unused]] const bool registered = [] {
    VYNCmdThread::setRecordOps(VYN_STREAM_PREVIEW, {releaseItem, itemParam});
    return true;
}();

}  // namespace

// With an item the frame index is joined to the name, so "render" for frame 12 becomes "render12";
// without one the name stays plain.
AutoTimeCalculater::AutoTimeCalculater(const std::string& name, const AlgoPreviewProcessData* item, int thresholdMs,
                                       int mode)
    : AutoTimeCalculater(item ? name + std::to_string(item->frameIndex) : name, thresholdMs, mode) {}

AlgoPreviewProcessData::AlgoPreviewProcessData() : outputImages(1) {}

// The source must not be null. The list copies plain pointers; the body then takes the references
// and copies that the destructor will give back.
AlgoPreviewProcessData::AlgoPreviewProcessData(const AlgoPreviewProcessData* other)
    : frameIndex(other->frameIndex),
      identity(other->identity),
      capMode(other->capMode),
      cameraId(other->cameraId),
      logicCameraId(other->logicCameraId),
      physicCameraId(other->physicCameraId),
      inputImages(other->inputImages),
      halInputImages(other->halInputImages),
      outputImages(other->outputImages),
      staticMetadata(other->staticMetadata),
      pVendorTAG(other->pVendorTAG),
      opaqueRef(other->opaqueRef),
      surfaceOps(other->surfaceOps),
      masterWidth(other->masterWidth),
      masterHeight(other->masterHeight),
      pipelineIdxToRun(other->pipelineIdxToRun),
      defaultCopyPipelineIdx(other->defaultCopyPipelineIdx),
      appAlgoFlag(other->appAlgoFlag),
      previewCallbackType(other->previewCallbackType),
      processFlag(other->processFlag),
      pModeConfig(other->pModeConfig),
      previewResult(other->previewResult),
      videoRecordingStatus(other->videoRecordingStatus),
      pParamsHolder(other->pParamsHolder ? other->pParamsHolder->copy() : nullptr),
      pInitParameters(other->pInitParameters),
      requestStrings(other->requestStrings),
      requestParams(other->requestParams),
      surfaceBuffer(other->surfaceBuffer) {
    // The copied pointer carries no reference of its own, and the destructor releases one for each
    // item.
    if (surfaceOps.surface) ANativeWindow_acquire(surfaceOps.surface);
    if (surfaceBuffer) VYN_BUFFER_ACQUIRE(surfaceBuffer);
    // Runs after the parameters have been copied, as it asks param() whether the slogan is to be
    // duplicated.
    setSlogan(other->sloganInfo);
    if (other->ownMetadata) {
        ownMetadata = VYNMetadata::copyMetadata(other->ownMetadata);
        // The copied images still point to the source's block, which dies with the source.
        useMetadata(other->ownMetadata, ownMetadata);
    }
}

AlgoPreviewProcessData::~AlgoPreviewProcessData() {
    unlockMetaBuffer();
    // Gives back the reference to the current window.
    setWindow(nullptr);
    if (surfaceBuffer) VYN_BUFFER_RELEASE(surfaceBuffer);
    if (sloganInfo.sloganAddr && param(kSloganCopied, false)) VYN_FREE(sloganInfo.sloganAddr);
    VYN_FREE(ownMetadata);
    VYN_DELETE(pParamsHolder);
}

image_info_t* AlgoPreviewProcessData::mainImage() {
    if (halInputImages.empty()) return nullptr;
    // Camera 0 looks for role 0, any other camera for role 1: camera 3 also gives 1. If no image
    // has that role, the first one serves.
    const int role = cameraId != 0;
    const auto main = std::find_if(halInputImages.begin(), halInputImages.end(),
                                   [role](const image_info_t& image) { return image.role == role; });
    return main == halInputImages.end() ? &halInputImages.front() : &*main;
}

camera_metadata* AlgoPreviewProcessData::metadata() const {
    return halInputImages.empty() ? nullptr : halInputImages.front().logicMetadata;
}

void AlgoPreviewProcessData::setWindow(ANativeWindow* window) {
    // The new window is acquired before the old one is released, so setting the same window again
    // can't drop its last reference in between.
    if (window) ANativeWindow_acquire(window);
    if (surfaceOps.surface) ANativeWindow_release(surfaceOps.surface);
    surfaceOps.surface = window;
}

void AlgoPreviewProcessData::forgetWindowBuffer() {
    surfaceOps.windowBuffer = nullptr;
    surfaceOps.fence = -1;
    if (!surfaceBuffer) return;
    // Output images that show this buffer are cleared before the reference is given up, so that
    // none keeps a pointer to a buffer that may be gone.
    for (image_info_t& image : outputImages)
        if (image.imageBuffer == surfaceBuffer) image.imageBuffer = nullptr;
    VYN_BUFFER_RELEASE(surfaceBuffer);
    surfaceBuffer = nullptr;
}

void AlgoPreviewProcessData::setSlogan(const slogan_info_t& slogan) {
    sloganInfo = slogan;
    // Without the flag the address stays shared with the caller, and the destructor leaves it
    // alone.
    if (!sloganInfo.sloganAddr || !param(kSloganCopied, false)) return;
    sloganInfo.sloganAddr = copyTracedBlock(slogan.sloganAddr, param("slogan_buffer_size", 0));
}

void AlgoPreviewProcessData::copyMetadata() {
    camera_metadata* const theirs = metadata();
    // Metadata that is already the item's own is not copied again; going on would free the very
    // block to be copied.
    if (!theirs || theirs == ownMetadata) return;
    VYN_FREE(ownMetadata);
    ownMetadata = VYNMetadata::copyMetadata(theirs);
    useMetadata(theirs, ownMetadata);
}

void AlgoPreviewProcessData::useMetadata(camera_metadata* from, camera_metadata* to) {
    // Only images with exactly the old pointer change; those with metadata of another camera keep
    // theirs.
    for (auto* images : {&halInputImages, &outputImages})
        for (image_info_t& image : *images)
            if (image.logicMetadata == from) image.logicMetadata = to;
}

void AlgoPreviewProcessData::unlockMetaBuffer() {
    if (!lockedMetaBuffer) return;
    AHardwareBuffer_unlock(lockedMetaBuffer, nullptr);
    // Clearing the pointer makes a second call harmless, such as the one in the destructor.
    lockedMetaBuffer = nullptr;
}

}  // namespace android
