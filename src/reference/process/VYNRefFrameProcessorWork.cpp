// What the two workers do with a picture.

#include "reference/process/VYNRefFrameProcessor.h"

#include "algo/AlgoRun.h"
#include "base/AutoTimeCalculater.h"
#include "base/VYNPlatformClients.h"
#include "base/VYNUtils.h"
#include "model/CaptureImages.h"
#include "model/CaptureKind.h"
#include "model/Names.h"
#include "reference/process/QuickAlgoList.h"
#include "reference/process/QuickGl.h"
#include "reference/process/QuickWatermark.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VynBuffer.h>

#include <cstdio>
#include <memory>
#include <string>
#include <utility>

namespace android {
namespace {

constexpr int kPictureEvent = 288, kEventTimeoutMs = 2000;

std::string imageText(AHardwareBuffer* image) {
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    char text[96];
    snprintf(text, sizeof(text), "format: %u, size: %ux%u, stride: %u", desc.format, desc.width, desc.height,
             desc.rowStride);
    return text;
}

bool isYuv(AHardwareBuffer* image) {
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    return getDataType(desc.format) == DATA_TYPE_YUV;
}

bool isDeferredCapture(const PictralData& record) { return record.param("capture_job_type", -1) == 1; }

// The image without the quick picture's watermark, since the full-size one gets a watermark of its own. A frame around
// the image makes a new one, other marks are drawn into it. Null: the image stays as it becomes.
BufferRef imageWithoutWatermark(PictralData& record) {
    // A copy is made just for a deferred capture whose watermark is enabled and drawn during quick
    // processing. In the other cases doProcess leaves in the slot whatever it holds after the
    // callback.
    if (!isDeferredCapture(record) || !isAlgoEnabled(&record, ALGO_TYPE_WATERMARK) ||
        !record.param("quick_jpeg_watermark_process_in_vyn", false))
        return nullptr;
    // The mark counts as a frame when watermark_makeup_enable is nonzero and
    // ai_master_watermark_enable is 0: 1 and 0 give true, 1 and 1 give false.
    const bool isFramed =
        record.param("watermark_makeup_enable", 0) != 0 && record.param("ai_master_watermark_enable", 0) == 0;
    return BufferRef(static_cast<AHardwareBuffer*>(
        VYNUtils::copyHardwareBuffer(record.vynInputBuff[0].imageBuffer, nullptr, isFramed)));
}

}  // namespace

// ---- the GL context

// Algorithms hold objects of the context, so they are released with it; those that began without one begin anew.
int VYNRefFrameProcessor::checkGLContext(PictralData& record) {
    // Returns 0 even when no context could be made, because runAlgos then works in memory.
    if (record.param("quick_jpeg_version", 1) != 2) return 0;
    // One number carries both sides, the width in the low 32 bits and the height in the high ones:
    // 0x00000C0000001000 is 4096 wide and 3072 high.
    const uint64_t size = VYNCropUtils::getRefBufferSize(&record, record.vynInputBuff[0].imageBuffer);
    const int width = static_cast<int>(static_cast<uint32_t>(size)), height = static_cast<int>(size >> 32);
    const int internalFormat = record.param("ultra_hdr_enable", false) ? GL_RGB10_A2 : GL_RGBA;
    const std::string makeupType = record.param("makeup_type");
    // Going from no makeup to some, or back, needs a new context. A change from one makeup type to
    // another keeps it.
    const bool isSameMakeup = makeupType.empty() == mMakeupType.empty();
    mMakeupType = makeupType;
    if (mGl && mGl->fits(width, height, internalFormat) && isSameMakeup) return 0;
    // A refusal is remembered by the picture's identity, so a second call for the same picture
    // doesn't try again, while the next picture does.
    if (!mGl && mGlRefusedFor == record.identity) return 0;

    const auto releaseAlgos = [this] {
        // The two types named here are those that doDeferPictral runs.
        mDeferredWorker ? doUninitExcludeAlgoType({ALGO_TYPE_UPSCALE, ALGO_TYPE_WATERMARK}) : doUninit();
    };
    const bool hadContext = mGl != nullptr;
    // This comes before doExit and before mGl is replaced, while the context that the algorithms'
    // objects belong to still exists.
    if (hadContext) releaseAlgos();
    doExit();
    mGl = QuickGl::make(width, height, internalFormat);
    mGlRefusedFor = mGl ? -1 : record.identity;
    // If there was no context and none could be made, the algorithms keep their state and go on in
    // memory.
    if (mGl && !hadContext) releaseAlgos();
    return 0;
}

// ---- the quick picture

int VYNRefFrameProcessor::doProcess(PictralData& record) {
    VYN_TRACE("VYNRefFrameProcessor::doProcess");
    const ZMUResource resource(kPictureEvent, kEventTimeoutMs);
    const AutoTimeCalculater timer("VYNRefFrameProcessor::doProcess", 0, 0);
    const VYNTimer watchdog(VYN_TIMER_PROCESS);
    beginWork();
    const auto end = [](VYNRefFrameProcessor* self) { self->endWork(); };
    // The pointer doesn't own the processor. Its deleter calls endWork, so the work begun above
    // ends when the last copy of the pointer is gone, on early returns too.
    QuickWatermark watermark(record, std::shared_ptr<VYNRefFrameProcessor>(this, end));
    const IspUser ispUser(*mAlgoInterface, record);

    // A reference to the slot's pointer, not a copy of it: algorithms may put another buffer
    // there, and the lines below must see that one.
    AHardwareBuffer*& image = record.vynInputBuff[0].imageBuffer;
    // Without a finished YUV image there is neither a watermark nor a callback here, and the
    // result is still 0.
    const bool isDone = runAlgos(record) && isYuv(image);
    VYN_LOGI(LOGIC, "reference buffer: %p, %s", static_cast<void*>(image), imageText(image).c_str());
    if (!isDone) return 0;

    // Has to come before the watermark, which may be drawn into this very image.
    BufferRef unmarked = imageWithoutWatermark(record);
    const bool isMarked = doWaterMarkIfNeed(record, watermark);
    callback(record);
    if (isMarked && unmarked) {
        VYN_LOGI(LOGIC, "after algo buffer: %p, %s, imageBuffer: %p", static_cast<void*>(image),
                 imageText(image).c_str(), static_cast<void*>(unmarked.get()));
        // Only after the callback, which has to see the marked image. The slot takes over the
        // unmarked copy, and the marked buffer is given up at the end of this block. If no mark
        // was made, the copy goes away on return and the slot stays as it is.
        const BufferRef marked(std::exchange(image, unmarked.release()));
    }
    return 0;
}

// False when one failed: the others don't run then.
bool VYNRefFrameProcessor::runAlgos(PictralData& record) {
    VYNBufferInfo& slot = record.vynInputBuff[0];
    bool isDone = true, usesGl = mGl && record.param("quick_jpeg_version", 1) == 2;
    // `firstOnTexture` is where the present run of texture work began. Say 0 ran in memory, 1 and
    // 2 on a texture, and 3 needs memory: if toBuffer fails, `next` goes back to 1, and 1, 2 and 3
    // then run without GL.
    size_t next = 0, firstOnTexture = 0;
    // What was done on a texture that doesn't come back is done again in memory.
    const auto toMemory = [&] {
        if (!mGl || mGl->toBuffer(slot)) return true;
        usesGl = false;
        next = firstOnTexture;
        return false;
    };
    // The end of the list is reached only with the picture back in memory. If that fails, toMemory
    // has moved `next` back and the loop goes on. After a failed algorithm the picture isn't
    // fetched.
    while (isDone && (next < record.algoFlag.size() || !toMemory())) {
        const size_t i = next++;
        const AlgoType type = record.algoFlag[i];
        const AlgoInterfaceFunc* const algo = mAlgoInterface->getWrapperAlgo(type);
        if (!algo || !mIsInitialised[type]) continue;
        const std::string name = algoTypeToString(type);
        if (shouldSkipAlgoFlag(record, type)) {
            VYN_LOGI(LOGIC, "ignore algoFlag=%d, AlgoName=%s", type, name.c_str());
            continue;
        }
        // Read before toTexture, which can change the slot.
        const bool wasOnTexture = slot.textureId != 0;
        // toTexture stands last because it moves the picture: it may run only when the algorithm,
        // the context and the buffer all allow a texture.
        const bool onTexture =
            algo->refProcessTexture && usesGl && mGl->takes(slot.imageBuffer) && mGl->toTexture(slot);
        if (onTexture && !wasOnTexture) firstOnTexture = i;
        // Skipped before toMemory, so the picture can stay on its texture for the next algorithm.
        if (!onTexture && !algo->refProcess) continue;

        AutoTimeCalculater timer("VYNRefFrameProcessor::doProcess::" + name, 0, 0);
        if (onTexture) {
            VYN_LOGI(LOGIC, "wrapperRefProcessTexture, texture: %d, hardwarebuffer: %p, algoFlag: %d", slot.textureId,
                     static_cast<void*>(slot.imageBuffer), type);
            algo->refProcessTexture(&record);
        } else {
            VYN_LOGI(LOGIC,
                     "wrapperRefProcess, texture: %d, hardwarebuffer: %p, algoFlag: %d, internalFormat: %d, type: %d",
                     slot.textureId, static_cast<void*>(slot.imageBuffer), type,
                     mGl ? mGl->engine().getInternalFormat() : 0, mGl ? mGl->engine().getType() : 0);
            // On failure this algorithm doesn't run now. Its turn comes again after the ones that
            // are repeated.
            if (!toMemory()) continue;
            isDone = algo->refProcess(&record) == 0;
            if (!isDone) VYN_LOGI(LOGIC, "Processing failed, quick bitamp use tmp or riginal input.");
        }
        if (isDone) dumpQuickJpegIfNeed(record, i);
    }
    // Needed after a failure as well, so it stands outside the loop.
    if (mGl) mGl->endPicture(slot);
    return isDone;
}

// ---- the full-size picture of a deferred capture

namespace {

// The quick picture may have been turned since the size was chosen.
void chooseDeferredSize(VYNParamsHolder& params) {
    const int width = params.get("output_width", 0), height = params.get("output_height", 0);
    int deferredWidth = params.get("defer_job_width", 0), deferredHeight = params.get("defer_job_height", 0);
    // Swaps the sides when one size is upright and the other lies: output 1080x1440 with a
    // deferred 4096x3072 becomes 3072x4096. A square size on either side changes nothing.
    if ((width > height && deferredWidth < deferredHeight) || (width < height && deferredWidth > deferredHeight))
        std::swap(deferredWidth, deferredHeight);
    params.set("output_width", deferredWidth);
    params.set("output_height", deferredHeight);
}

}  // namespace

void VYNRefFrameProcessor::doDeferPictral(PictralData& record) {
    VYN_TRACE("VYNRefFrameProcessor::doDeferPictral");
    const ZMUResource resource(kPictureEvent, kEventTimeoutMs);
    const AutoTimeCalculater timer("doDeferPictral", 0, 0);
    const IspUser ispUser(*mAlgoInterface, record);
    VYNParamsHolder& params = *record.pParamsHolder;
    chooseDeferredSize(params);
    // The watermark reads its place from the same keys for both pictures, so the full-size values
    // have to replace the quick ones before the loop below. A missing value becomes 0.
    if (isAlgoEnabled(&record, ALGO_TYPE_WATERMARK) && record.param("quick_jpeg_watermark_process_in_vyn", false))
        for (const auto& [key, finalKey] : kWatermarkPlaces) params.set(key, params.get(finalKey, 0));
    const int cropType = record.param(kCaptureCropType, 0);
    if (cropType == CROP_TYPE_REGION || cropType == CROP_TYPE_UPSCALE)
        record.upscaleRect = {};  // the quick picture is that part already

    // The order is fixed here and doesn't follow algoFlag: enlarging comes first, so that the mark
    // is put on the picture at its final size.
    for (const AlgoType type : {ALGO_TYPE_UPSCALE, ALGO_TYPE_WATERMARK}) {
        if (!isAlgoEnabled(&record, type) || !mIsInitialised[type]) continue;
        const AlgoInterfaceFunc& algo = *mAlgoInterface->getWrapperAlgo(type);
        // An algorithm without a function for deferred jobs runs the one for quick pictures. The
        // result isn't read, so the callback follows in any case.
        const auto process = algo.deferJobProcess ? algo.deferJobProcess : algo.refProcess;
        if (!process) continue;
        const AutoTimeCalculater ofAlgo("VYNRefFrameProcessor:DeferJob:doProcess::" + algoTypeToString(type), 0, 0);
        process(&record);
    }
    const VYNBufferInfo& slot = record.vynInputBuff[0];
    VYN_LOGI(LOGIC, "pRefData imageBuffer: %p, tdataBuffer: %p, %s", static_cast<void*>(slot.imageBuffer),
             static_cast<void*>(slot.tdataBuffer), imageText(slot.imageBuffer).c_str());
    // Set before the callback, so that it can tell this picture from the quick one.
    params.set("jpeg_callback_for_defer_job", 1);
    callback(record);
}

}  // namespace android
