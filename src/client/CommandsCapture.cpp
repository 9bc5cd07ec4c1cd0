// Commands of the application that bring a capture's frames and its request.

#include "client/Commands.h"

#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "client/AppObjects.h"
#include "client/FrameMetadata.h"
#include "model/CaptureKind.h"
#include "model/FileParams.h"
#include "model/PixelFormats.h"
#include "model/WatermarkDescription.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <optional>
#include <set>
#include <utility>

namespace android {
namespace {

// How a frame's image reached the library.
enum FrameMode : int32_t {
    // Also the answer to an empty request. Being negative it must not index kModeNames, so
    // takeImage tests for it before the lookup.
    FRAME_FAILED = -1,
    FRAME_COPY = 0,
    FRAME_DETACH = 1,  // its buffer became the library's
    FRAME_HOLD = 2     // the application lends it until the library closes its object
};
// Indexed by FrameMode from FRAME_COPY on, so order and count must follow the enum.
constexpr const char* kModeNames[] = {"copy", "detach", "hold"};

constexpr int kFirstVersionWithFrames = 5;  // earlier managers get all frames with the request

// What a call says of its capture. Earlier managers know none: a request is for all frames.
struct CaptureName {
    int64_t identity = 0;
    bool isBurst = false;  // its pictures may have identities of their own

    explicit CaptureName(const KV& params) {
        if (g_VynVersion < kFirstVersionWithFrames) return;
        identity = parseNumber<int64_t>(lastValueOf(params, "identity"), 0);
        isBurst = VYNParamsHolder::get(params, "burst_shot", false);
    }
    // Two bursts mean each other whatever their identities: a burst request with identity 7 also
    // takes burst frames that came with 9. Otherwise the identities decide.
    bool means(const CaptureName& other) const {
        return isSameCapture(identity, other.identity) || (isBurst && other.isBurst);
    }
};
struct WaitingFrame : image_info_t {
    CaptureName capture;
    int reader;  // also of a copied frame
};

// Never held during a call of the library or of the application: either may come back with another command.
std::mutex g_ImageVectorMtx;
std::vector<WaitingFrame> g_ImageVector;      // the frames that wait for their request, in their order
std::vector<image_info_t> g_SyncImageVector;  // of these, the ones whose raw image is processed already
// Set by startsCapture, and emptied by takeImages when this capture, or everything, is taken.
// startsCapture needs it to tell which waiting frames belong to the capture before.
std::optional<CaptureName> g_OpenCapture;     // started, and not yet requested

struct FrameList {
    std::vector<image_info_t> images, processed;
};
// Those of one capture, or all. The others may be for a second stage, which goes on beside the captures that follow.
FrameList takeImages(const std::optional<CaptureName>& capture = {}) {
    const std::lock_guard lock(g_ImageVectorMtx);
    const auto isMeant = [&capture](const WaitingFrame& frame) { return !capture || capture->means(frame.capture); };
    if (g_OpenCapture && (!capture || capture->means(*g_OpenCapture))) g_OpenCapture.reset();
    // Stable, so that the frames keep the order in which they came: those of captures A, B, A
    // become A, A, B, with rest at the B.
    const auto rest = std::stable_partition(g_ImageVector.begin(), g_ImageVector.end(), isMeant);
    // The range constructor slices each WaitingFrame down to image_info_t, so name and reader are
    // dropped here. The processed images go as a whole, whichever capture is asked for;
    // processRawPair fills that list for versions without capture names.
    FrameList taken{{g_ImageVector.begin(), rest}, std::exchange(g_SyncImageVector, {})};
    g_ImageVector.erase(g_ImageVector.begin(), rest);
    return taken;
}

void closeImage(const AppEnvironment& env, int64_t& object) {
    // 0 means that the frame holds no object of the application, as with copied and detached
    // images. Nothing is sent then, and env isn't used.
    if (object == 0) return;
    TransactMap request{{g_KeyClose_object, {std::to_string(object)}}, {"jni_callback_env", env}}, reply;
    sendTransaction(TRANSACTION_TO_VISTREL_CLOSE_OBJECT, request, reply);
    // After the transaction, because the request names the object by this very reference. The
    // exchange leaves 0, so a second call for the same frame does nothing.
    deleteGlobalRef(env, std::exchange(object, 0));
}

// Everything that a frame holds, when the library has not taken it over.
void giveBack(const AppEnvironment& env, image_info_t& frame) {
    // Fields are emptied as they are released, so the same frame can pass here twice. Another copy
    // of the image_info_t still has the old pointers and must not be used afterwards.
    if (frame.imageBuffer) VYN_BUFFER_RELEASE(std::exchange(frame.imageBuffer, nullptr));
    closeImage(env, frame.imageBufferObj);
    VYN_FREE(std::exchange(frame.logicMetadata, nullptr));
    VYN_FREE(std::exchange(frame.physicMetadata, nullptr));
}

// ---- one frame

// The part of a buffer that holds the image: rows and planes stand closer together than its own.
struct DataSize {
    uint32_t width, height, stride, scanline;

    DataSize(const VynBufferPlanes& planes, const KV& params)
        : width(planes.width),
          height(planes.height),
          stride(planes.planes[0].rowStride),
          scanline(planes.planes[0].scanline) {
        const auto given = [&params](const char* key) { return VYNParamsHolder::get<int>(params, key); };
        // Without both a width and a height everything stays as the buffer has it, even if a
        // stride is told. Otherwise a told size can only shrink: in a buffer 4096 wide, 4000 gives
        // 4000 and 5000 stays 4096.
        if (given("buffer_input_width") < 1 || given("buffer_input_height") < 1) return;
        const auto limit = [&given](uint32_t& size, const char* key) {  // what isn't told stays as the buffer has it
            if (given(key) > 0) size = std::min(size, static_cast<uint32_t>(given(key)));
        };
        limit(width, "buffer_input_width");
        limit(height, "buffer_input_height");
        limit(stride, "buffer_input_stride");
        limit(scanline, "buffer_input_scanline");
    }
    bool fills(const VynBufferPlanes& planes) const { return width == planes.width && height == planes.height; }
};

// Copies no byte from behind the source.
AHardwareBuffer* createBufferAndCopyInputImage(const DataSize& size, const VynBufferPlanes& source) {
    AHardwareBuffer* buffer = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(size.width, size.height, source.format, &buffer, kImageUsage,
                                            __FILE_NAME__, __LINE__) != 0)
        return nullptr;
    // Takes charge of the buffer before the lock can fail. Being declared ahead of the lock, it
    // outlives it; release() at the end leaves the buffer to the caller.
    BufferRef copy(buffer);
    const PlaneLock lock(buffer, kLockReadWrite);
    if (!lock) return nullptr;
    const uint8_t* const begin = source.planes[0].data;
    const uint8_t* const end = begin + source.size;
    const size_t pitch = is10Bit(source.format) ? lock.planes.planes[0].rowStride : size.stride;
    for (uint32_t p = 0; p < lock.planes.planeCount; ++p) {
        const VynBufferPlane& to = lock.planes.planes[p];
        // Planes follow each other without a gap: with a pitch of 4096 and a scanline of 3072,
        // plane 1 starts 12582912 bytes after plane 0.
        const uint8_t* from = begin + p * pitch * size.scanline;
        // The shorter of the two strides, so that a row neither leaves its place in the new buffer
        // nor reads into the next row of the source.
        const size_t bytes = std::min<size_t>(to.rowStride, pitch);
        // The number of rows comes from the new buffer's plane, which may ask for more than the
        // source holds. The loop stops at the first row that would end behind the source; the rows
        // after it are not written.
        for (uint32_t row = 0; row < to.scanline && from + bytes <= end; ++row, from += pitch)
            memcpy(to.data + size_t(row) * to.rowStride, from, bytes);
    }
    return copy.release();
}

// Builds one frame from a request: the constructor reads its numbers and buffer, takeMetadata and
// takeImage fill in what the frame owns, and the command then keeps the public frame or gives it
// back. Nothing is cleaned up here, so the command must do one of the two. Request and parameters
// are held by reference and must outlive the object.
class IncomingFrame {
public:
    IncomingFrame(const TransactMap& in, const KV& params) : mIn(in), mParams(params), mEnv(envOf(in)) {
        mBuffer = reinterpret_cast<AHardwareBuffer*>(pointerOf(g_KeyAddFrame_hardwareBufObj));
        frame.frameId = param<int64_t>("frameNumber", 0);
        frame.timestamp = param<int64_t>("time_stamp", 0);
        frame.role = param("image_role", 0);
    }

    void takeMetadata() {
        FrameMetadataSources sources;
        sources.logicHolder = holderOf(g_KeyAddFrame_logicmetaObj);
        sources.physicHolder = holderOf(g_KeyAddFrame_physicalMetaObj);
        sources.buffer = reinterpret_cast<AHardwareBuffer*>(pointerOf(g_KeyAddFrame_metahwbufferObj));
        sources.physicalId = param("physical_id", -1);
        sources.hasOverride = param("hdr_type", -1) == 2;
        VYN_LOGI(LOGIC,
                 "params: %zu, jImageBuffer: %p, jImage: %p, inputBuffer: %p, logicalMetadataPtr: %ld, "
                 "physicalMetadataPtr: %ld",
                 mParams.size(), reinterpret_cast<void*>(referenceOf(mIn, g_KeyAddFrame_imageBufObj)),
                 reinterpret_cast<void*>(referenceOf(mIn, g_KeyAddFrame_imageObj)), static_cast<void*>(mBuffer),
                 sources.logicHolder, sources.physicHolder);
        // Frames of a tuning role carry no metadata; their sources are just logged.
        if (isTuningRole(frame.role)) return;
        FrameMetadata metadata = copyFrameMetadata(sources);
        frame.logicMetadata = metadata.logic.release();
        frame.physicMetadata = metadata.physic.release();
    }

    FrameMode takeImage() {
        const PlaneLock lock(mBuffer, kLockRead);
        if (!lock) return FRAME_FAILED;
        const DataSize size(lock.planes, mParams);
        const int hash = param("imagereader_hash", 0);
        // What the library still holds from this image reader counts against max_hold_images
        // together with the frames that wait.
        const int held = camVynGetHoldBuffers(nullptr, hash);
        const int waiting = framesForEachReader(hash);
        // A cropped image can't go on in its buffer, which describes the whole size, so it is
        // copied into one of its own size.
        FrameMode mode = size.fills(lock.planes) ? borrow(lock.planes, hash, waiting + held) : FRAME_COPY;
        if (mode == FRAME_COPY && !copy(size, lock.planes)) mode = FRAME_FAILED;
        VYN_LOGI(LOGIC,
                 "with %s, format: %d, bufferInfo: %d %d %d %d, dataInfo: %d %d %d %d, imageBuffer: %p, hash: %d, "
                 "holdBuffers: %d/%d",
                 mode < 0 ? "none" : kModeNames[mode], lock.planes.format, lock.planes.width, lock.planes.height,
                 lock.planes.planes[0].rowStride, lock.planes.planes[0].scanline, size.width, size.height, size.stride,
                 size.scanline, static_cast<void*>(frame.imageBuffer), hash, held, param("max_hold_images", 0));
        return mode;
    }

    image_info_t frame;

private:
    template <class T>
    T param(const char* key, T def) const {
        return VYNParamsHolder::get<T>(mParams, key, def);
    }
    int64_t pointerOf(const char* key) const {
        return referenceOf(mIn, key) ? getHardwareBufferPtrFromOjectRef(mEnv, textsOf(mIn, key)) : 0;
    }
    int64_t holderOf(const char* key) const {
        return referenceOf(mIn, key) ? getMetadataPtrFromOjectRef(mEnv, textsOf(mIn, key)) : 0;
    }

    // Those that wait for their request, this one's image reader among them.
    static int framesForEachReader(int hash) {
        // An average, rounded down: with 5 waiting frames from readers 11 and 12, a new frame of
        // reader 11 gets 5 / 2 = 2, one of reader 13 gets 5 / 3 = 1. The set starts with this
        // frame's reader, so the division never meets zero.
        const std::lock_guard lock(g_ImageVectorMtx);
        std::set<int> readers{hash};
        for (const WaitingFrame& frame : g_ImageVector) readers.insert(frame.reader);
        return static_cast<int>(g_ImageVector.size() / readers.size());
    }

    // The application's own buffer, when it can spare it.
    FrameMode borrow(const VynBufferPlanes& planes, int hash, int lent) {
        // Copied whatever the application offers. For other frames holding is tried first, then
        // detaching.
        if (param("video_snapshot", false) || (planes.format == kRaw16 && param("is_reprocess_frame", false)))
            return FRAME_COPY;
        // A missing limit is 0 and rules out holding. With a limit of 4, 2 waiting and 1 held make
        // 3 and the buffer is lent; with 2 held the sum is 4 and the frame goes on to the test for
        // detaching.
        if (const int64_t object = referenceOf(mIn, g_KeyAddFrame_imageBufObj);
            object != 0 && lent < param("max_hold_images", 0)) {
            // The frame outlives this command, so it needs a global reference; closeImage deletes
            // it.
            frame.imageBufferObj = newGlobalRef(mEnv, object);
            if (frame.imageBufferObj == 0) return FRAME_COPY;  // nothing would keep it
            frame.hash = hash;
            takeBuffer();
            return FRAME_HOLD;
        }
        if (!param("has_imagereader", false) || referenceOf(mIn, g_KeyAddFrame_imageObj) == 0 ||
            param("prefer_add_frame_type", 0) != 0)
            return FRAME_COPY;
        takeBuffer();
        return FRAME_DETACH;
    }
    void takeBuffer() {
        // The frame's own reference, which giveBack releases. mBuffer itself is only borrowed from
        // the request.
        VYN_BUFFER_ACQUIRE(mBuffer);
        frame.imageBuffer = mBuffer;
    }
    bool copy(const DataSize& size, const VynBufferPlanes& planes) {
        frame.imageBuffer = size.fills(planes)
                                ? static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(mBuffer, nullptr, false))
                                : createBufferAndCopyInputImage(size, planes);
        if (!frame.imageBuffer) return false;
        int dataspace = 0;
        // The dataspace isn't part of the pixels, so it is carried over separately when the source
        // can tell it.
        if (camVynBufferGetDataspace(mBuffer, &dataspace) == 0)
            camVynBufferSetDataspace(frame.imageBuffer, dataspace);
        VYN_LOGI(LOGIC, "set Dataspace: %d, buffer: %p", dataspace, static_cast<void*>(frame.imageBuffer));
        return true;
    }

    const TransactMap& mIn;
    const KV& mParams;
    const AppEnvironment& mEnv;
    AHardwareBuffer* mBuffer = nullptr;
};

// ---- raw images that are processed before the request

uint32_t formatOf(const image_info_t& image) {
    VynBufferDesc desc;
    camVynBufferDesc(image.imageBuffer, &desc);
    return desc.format;
}

// The newest frame has brought the tuning data for a raw one. The processed image takes the place of the raw one; without
// a result both stay as they are.
void processRawPair(const KV& params) {
    image_info_t raw, tuning;
    {
        // Locked just while the two frames are found and copied. The copies share their pointers
        // with the entries in the list.
        const std::lock_guard lock(g_ImageVectorMtx);
        const auto isRaw = [](const image_info_t& image) {
            const uint32_t format = formatOf(image);
            return format == kRaw16 || format == kRaw10;
        };
        const auto found = std::find_if(g_ImageVector.begin(), g_ImageVector.end(), isRaw);
        // Also ends when the raw frame is itself the newest, because its tuning data has to come
        // after it. With the raw one at 0 and the tuning at 1 it goes on.
        if (found == g_ImageVector.end() || found == g_ImageVector.end() - 1) return;
        raw = *found;
        tuning = g_ImageVector.back();
        VYN_LOGI(LOGIC, "rawImageIndex: %td rawTdataIndex: %zu", found - g_ImageVector.begin(),
                 g_ImageVector.size() - 1);
    }
    // The library gets a frame with a buffer reference and metadata of its own, so that the
    // waiting frame stays whole if the call fails.
    std::vector<image_info_t> input{raw};
    input.front().imageBufferObj = 0;  // stays with the frame
    VYN_BUFFER_ACQUIRE(raw.imageBuffer);  // the call's own
    input.front().logicMetadata = raw.logicMetadata ? VYNMetadata::copyMetadata(raw.logicMetadata) : nullptr;
    input.front().physicMetadata = raw.physicMetadata ? VYNMetadata::copyMetadata(raw.physicMetadata) : nullptr;
    std::vector<void*> outputs;
    if (camVynSyncProcessImages(input, params, "vyn_algo_raw2yuv", outputs) != 0 || outputs.size() < 2) {
        // An empty env is enough: the object was set to 0 above, so closeImage returns before it
        // would need one.
        giveBack({}, input.front());
        return;
    }

    const std::lock_guard lock(g_ImageVectorMtx);
    // Found again by buffer, since the lock was open during the call and positions may have
    // changed.
    std::erase_if(g_ImageVector, [&](const image_info_t& image) {
        return image.imageBuffer == raw.imageBuffer || image.imageBuffer == tuning.imageBuffer;
    });
    // The frame keeps its metadata and object and changes its buffer: the raw one is released as
    // the output takes its place. A null second output leaves the tuning frame as it is.
    VYN_BUFFER_RELEASE(std::exchange(raw.imageBuffer, static_cast<AHardwareBuffer*>(outputs[0])));
    if (outputs[1])
        VYN_BUFFER_RELEASE(std::exchange(tuning.imageBuffer, static_cast<AHardwareBuffer*>(outputs[1])));
    g_SyncImageVector.push_back(raw);
    g_SyncImageVector.push_back(tuning);
}

}  // namespace

void app_cmd_addFrameBuff(TransactMap& in, TransactMap& out) {
    if (in.empty()) {
        VYN_LOGE(LOGIC, "gCallback_Get_Parameter is NULL");
        out[g_KeyAddFrame_result] = {std::to_string(FRAME_FAILED)};
        return;
    }
    const KV params = captureParamsOf(in, g_KeyAddFrame_params);
    IncomingFrame incoming(in, params);
    incoming.takeMetadata();
    const FrameMode mode = incoming.takeImage();
    image_info_t& frame = incoming.frame;
    out[g_KeyAddFrame_result] = {std::to_string(mode)};

    KV unused;
    const bool goesOn = g_VynVersion >= kFirstVersionWithFrames;
    // A failed image doesn't get to the library. Below version 5 any other frame simply waits;
    // from 5 on the library sees it at once, and a negative result refuses it.
    const bool isTaken = mode != FRAME_FAILED && (!goesOn || camVynAddFrameBuff({frame}, params, {}, unused) >= 0);
    size_t count;
    {
        const std::lock_guard lock(g_ImageVectorMtx);
        if (isTaken)
            g_ImageVector.push_back(
                {frame, CaptureName(params), VYNParamsHolder::get<int>(params, "imagereader_hash")});
        count = g_ImageVector.size();
    }
    VYN_LOGI(LOGIC,
             "frameId: %lld, timestamp: %lld, role: %d, logic meta: %p, physic meta: %p, imageVector size: %zu, ret: %d",
             static_cast<long long>(frame.frameId), static_cast<long long>(frame.timestamp), frame.role,
             static_cast<void*>(frame.logicMetadata), static_cast<void*>(frame.physicMetadata), count, mode);
    if (!isTaken)
        giveBack(envOf(in), frame);
    else if (!goesOn && VYNParamsHolder::get<bool>(params, "raw_sync_process_flag", false))
        processRawPair(params);
}

void app_cmd_processImages(TransactMap& in, TransactMap& out) {
    if (in.empty()) VYN_LOGE(LOGIC, "dataFromApp is empty");
    const KV given = captureParamsOf(in, g_KeyProcImages_params);
    KV blocks, unused;
    object_info_t objects;
    fillWatermark(in, blocks, objects);
    printObjectInfo(objects);
    KV params = given;
    // The blocks are also kept apart from the application's parameters, so that a refusal frees
    // what fillWatermark made and nothing that the application named.
    params.insert(params.end(), blocks.begin(), blocks.end());

    FrameList frames = takeImages(CaptureName(given));
    const size_t unprocessed = frames.images.size();
    if (!frames.processed.empty()) camVynAdjustImagesSeq(frames.images, frames.processed, params);
    // The count tells whether the processed images were merged: 3 images that are still 3 leave
    // them unused, and they go back here.
    if (frames.images.size() == unprocessed)  // the capture has no use for them
        for (image_info_t& frame : frames.processed) giveBack(envOf(in), frame);
    const int result = camVynProcessImages(frames.images, params, objects, unused);
    if (result < 0) {
        freeWatermark(blocks, objects);
        // From version 5 on the library has had the frames since app_cmd_addFrameBuff, so it must
        // let go of them itself; giving them back here as well would release them twice.
        if (g_VynVersion >= kFirstVersionWithFrames)
            camVynCancelProcess(withoutFiles(given), frames.images);  // the files stay the application's
        else
            for (image_info_t& frame : frames.images) giveBack(envOf(in), frame);
    }
    out[g_KeyProcImages_result] = {std::to_string(result)};
}

void releaseImageVector(TransactMap& in) {
    FrameList frames = takeImages();
    for (auto* list : {&frames.images, &frames.processed})
        for (image_info_t& frame : *list) giveBack(envOf(in), frame);
}

void forgetImages(TransactMap& in) {
    // From version 5 on the lists are dropped without a release, as the frames were the managers'
    // to free.
    if (g_VynVersion < kFirstVersionWithFrames)
        releaseImageVector(in);
    else
        takeImages();
}

void startsCapture(const KV& params) {
    if (g_VynVersion < kFirstVersionWithFrames) return;
    const std::lock_guard lock(g_ImageVectorMtx);
    // Erased without giveBack, since the library returns these frames. One with identity 8 that is
    // no burst stays unless the open capture means it: its own request may still come.
    std::erase_if(g_ImageVector, [](const WaitingFrame& frame) {
        return frame.capture.identity < 1 || frame.capture.isBurst ||
               (g_OpenCapture && g_OpenCapture->means(frame.capture));
    });
    // After the erase, which still needs the capture before.
    g_OpenCapture = CaptureName(params);
}

void clearImages(TransactMap& in) {
    if (g_VynVersion < kFirstVersionWithFrames) {
        releaseImageVector(in);
        return;
    }
    // Frames with identities 4, 4 and 9 make the set 0, 4, 9 and so three cancellations, the first
    // without an identity.
    std::set<int64_t> identities{0};  // whichever capture is open, also without frames
    {
        const std::lock_guard lock(g_ImageVectorMtx);
        for (const WaitingFrame& frame : g_ImageVector) identities.insert(frame.capture.identity);
    }
    const FrameList frames = takeImages();
    for (const int64_t identity : identities) {
        KV params;
        addProcessTypeToProcessParams(params, PROCESS_CLEAR);
        if (identity >= 1) params.push_back({"identity", std::to_string(identity)});
        camVynCancelProcess(params, frames.images);
    }
}

}  // namespace android
