/*
 * Decides what a work record owns: how it is copied, how it gets inputs of its own and what it
 * frees at its end. A record made from another shares the input pointers and is marked
 * OWNS_NOTHING, until cloneInputs replaces them by copies or clearInputs starts afresh.
 * releaseInputBuffer heeds that mark, and the destructor goes through it for all slots. The side
 * records are apart from this: reset() deletes them whoever made them.
 */
#include <pictral/PictralData.h>

#include "base/VYNUtils.h"
#include "model/SloganBlocks.h"

#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <vndk/hardware_buffer.h>

#include <algorithm>
#include <mutex>
#include <utility>

namespace android {

namespace {

template <class T>
void createMissing(T*& object) {
    if (!object) object = VYN_NEW(T);
}

// Replaces a buffer by a copy of its pixels; false when that failed, which leaves none.
bool cloneBuffer(AHardwareBuffer*& buffer) {
    if (!buffer) return true;
    buffer = static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(buffer, nullptr, false));
    return buffer != nullptr;
}

// Like cloneBuffer: nothing to copy counts as success, and the former pointer is not freed here
// but left to the caller.
bool cloneMetadata(camera_metadata*& metadata) {
    if (!metadata) return true;
    metadata = VYNMetadata::copyMetadata(metadata);
    return metadata != nullptr;
}

// The blocks that a capture's parameters name by address.
void freeParameterBlocks(const VYNParamsHolder& params) {
    const auto block = [&](const char* key) { return reinterpret_cast<void*>(params.get<long>(key, 0)); };
    VYN_FREE(block("thdr_grf_info"));
    VYN_FREE(block("aicutparambmpobj"));
    // The data goes first, since its address is in the block that is freed next.
    if (auto* awb = static_cast<LocalAwbDebugData*>(block("local_awb_debuginfo"))) {
        VYN_FREE(awb->data);
        VYN_FREE(awb);
    }
}

void releaseRawImage(RawImage*& raw) {
    if (!raw) return;
    // A data pointer means that the buffer is still locked for the CPU; it must be unlocked before
    // the reference is given up.
    if (raw->buffer && raw->data) AHardwareBuffer_unlock(raw->buffer, nullptr);
    VYN_BUFFER_RELEASE(raw->buffer);
    VYN_DELETE(raw);
}

}  // namespace

// The source stays locked for reading during the whole copy. Parameters are copied into a holder
// of this record's own, which its destructor deletes. The side records are not taken over: whoever
// adds their pointers must clear them before this record ends, as deleteCopy does.
PictralData::PictralData(PictralData* source) {
    if (!source) return;
    std::shared_lock lock(source->recordMutex);
    static_cast<PictralHead&>(*this) = *source;

    frameNum = source->frameNum;
    inputOwner = OWNS_NOTHING;
    std::copy_n(source->vynInputBuff, kMaxInputFrames, vynInputBuff);
    std::copy_n(source->logicMetadata, kMaxInputFrames, logicMetadata);
    std::copy_n(source->physicMetadata, kMaxInputFrames, physicMetadata);
    appInputImages = source->appInputImages;
    appInputImagesClosed = source->appInputImagesClosed;
    bufferDescs = source->bufferDescs;

    staticMetadata = source->staticMetadata;
    resultMetadata = source->resultMetadata;
    pVendorTAG = source->pVendorTAG;
    pVendorTAGExt = source->pVendorTAGExt;
    if (source->pParamsHolder) pParamsHolder = source->pParamsHolder->copy();
    algoFlag = source->algoFlag;
    pAlgoInterface = source->pAlgoInterface;
    ispDeviceMgr = source->ispDeviceMgr;
    totalTimeEstimate = source->totalTimeEstimate;
    singleAlgoMaxRunMem = source->singleAlgoMaxRunMem;
    mfnrFrameNum = source->mfnrFrameNum;
    hdrDecisionIndex = source->hdrDecisionIndex;
    algoErrors = source->algoErrors;
    stepTimes = source->stepTimes;

    previewResult = source->previewResult;
    cropRect = source->cropRect;
    upscaleRect = source->upscaleRect;
}

PictralData::~PictralData() {
    // Comes before the loop over preSentFrames, which relies on the slots having dealt with the
    // images that both name.
    for (int i = 0; i < kMaxInputFrames; ++i) releaseInputBuffer(i);
    // Without single frames the slots hold the same pointers, but for entries without an image.
    const bool ownsPreSent = param("need_call_add_frame", true);
    for (const auto& frame : preSentFrames) {
        if (!ownsPreSent && frame.imageBuffer) continue;
        VYN_BUFFER_RELEASE(frame.imageBuffer);
        VYN_FREE(frame.logicMetadata);
        VYN_FREE(frame.physicMetadata);
    }
    releaseSloganBlocks(sloganInfo);
    VYN_FREE(depthMap.depthBuffer);

    releaseRawImage(rawImage);
    VYN_BUFFER_RELEASE(superTextImage);
    VYN_FREE(statsDebugData.data);

    reset();
    VYN_BUFFER_RELEASE(watermarkCaptureImage.image);
    for (auto& element : watermarkOverlayElements) {
        VYN_BUFFER_RELEASE(element.image);
        VYN_FREE(element.encoded.pData);
    }
    for (void* block : {filterData, static_cast<void*>(watermarkCaptureImage.encoded.pData), watermarkImage, meshCoord,
                        groupPhotoDevInfo, static_cast<void*>(groupPhotoData), faceRestoreResult, basicToneInfo,
                        vignetteTable, toneLimitTable})
        VYN_FREE(block);

    // The holder goes last, as param() was still needed above. Other holders may name the same
    // addresses, so only one with ownsBlocks frees them.
    if (pParamsHolder && pParamsHolder->ownsBlocks) freeParameterBlocks(*pParamsHolder);
    VYN_DELETE(pParamsHolder);
}

// May be called again: records that exist are kept. groupInfo and pUltraHDRInfo are not made here,
// though reset() deletes them as well.
void PictralData::allocSideRecords() {
    createMissing(sideData);
    createMissing(pRearDepth);
    createMissing(pFrontDepth);
    createMissing(pLocalHDRInfo);
    createMissing(pSrcUltraHDRInfo);
}

// Forgets the inputs without releasing them, so they must have been released or handed over
// before. Whatever is put in from now on belongs to this record.
void PictralData::clearInputs() {
    std::fill(std::begin(vynInputBuff), std::end(vynInputBuff), VYNBufferInfo());
    std::fill(std::begin(logicMetadata), std::end(logicMetadata), nullptr);
    std::fill(std::begin(physicMetadata), std::end(physicMetadata), nullptr);
    inputOwner = OWNS_ALL;
}

bool PictralData::cloneInputs() {
    // Its destructor releases the originals on return if this record owned them, and merely drops
    // the pointers if it only shared them. Until then they can serve as sources of the copies.
    PictralData former;  // keeps what this record owned until the copies are made
    former.inputOwner = std::exchange(inputOwner, OWNS_ALL);
    std::copy_n(vynInputBuff, kMaxInputFrames, former.vynInputBuff);
    std::copy_n(logicMetadata, kMaxInputFrames, former.logicMetadata);
    std::copy_n(physicMetadata, kMaxInputFrames, former.physicMetadata);

    bool complete = true;
    for (int i = 0; i < kMaxInputFrames; ++i) {
        VYNBufferInfo& slot = vynInputBuff[i];
        slot.nativeBlock = nullptr;  // only its companion knows how to copy it
        // The copy is made before the test of complete, so the loop goes on after a failure.
        // Stopping early would leave originals in the later slots of a record that is now marked
        // as their owner, and they would be released twice.
        for (auto* buffer : {&slot.imageBuffer, &slot.tdataBuffer, &slot.subImageBuffer})
            complete = cloneBuffer(*buffer) && complete;
        complete = cloneMetadata(logicMetadata[i]) && complete;
        complete = cloneMetadata(physicMetadata[i]) && complete;
    }
    // After a failure the missing copies are null; the others belong to this record and go with
    // it.
    return complete;
}

// An index out of range is ignored. Only the pointers are cleared; frame number, role and the
// other fields stay for the caller to reset.
void PictralData::releaseInputBuffer(int i) {
    if (i < 0 || i >= kMaxInputFrames) return;
    VYNBufferInfo& slot = vynInputBuff[i];
    if (inputOwner != OWNS_NOTHING) {
        for (auto* buffer : {slot.imageBuffer, slot.tdataBuffer, slot.subImageBuffer}) VYN_BUFFER_RELEASE(buffer);
        for (void* block :
             {slot.nativeBlock, static_cast<void*>(logicMetadata[i]), static_cast<void*>(physicMetadata[i])})
            VYN_FREE(block);
    }
    // The loops above work on copies of the pointers, so the fields are cleared here. This also
    // happens when nothing is owned, and a second call finds only nulls.
    slot.imageBuffer = slot.tdataBuffer = slot.subImageBuffer = nullptr;
    slot.nativeBlock = nullptr;
    logicMetadata[i] = physicMetadata[i] = nullptr;
}

// Leaves inputs and parameters alone. A record that only borrows side records must set these
// pointers to null first.
void PictralData::reset() {
    VYN_DELETE(sideData);
    VYN_DELETE(pLocalHDRInfo);
    VYN_DELETE(pRearDepth);
    VYN_DELETE(pFrontDepth);
    VYN_DELETE(groupInfo);
    VYN_DELETE(pSrcUltraHDRInfo);
    VYN_DELETE(pUltraHDRInfo);
    preProcResult.reset();
}

}  // namespace android
