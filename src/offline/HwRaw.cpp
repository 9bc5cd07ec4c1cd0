// The camera hardware merges raw frames into one.

#include "offline/HwProcess.h"
#include "offline/HwRequest.h"
#include "offline/QcomHardJpegHelper.h"

#include "base/VYNJsonParser.h"
#include "base/VYNUtils.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/PixelFormats.h"
#include "model/VYNBufferPool.h"

#include <pictral/Binc.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

namespace android {
namespace {

constexpr char kFilter[] = "com.kelmar.vyn.tag.filter.r2r";
// The data under this tag starts with its length as a 32-bit number, and the bytes follow.
constexpr char kDebugTag[] = "com.kelmar.tunning.stats.debug";
// Preferred to the tag above when both are there. It has no length in front, and takeDebugData
// compresses it.
constexpr char kUnpackedDebugTag[] = "com.kelmar.tunning.stats.debug.unpack";

// Ties a slot of the record to the buffer for its result. The frame owns output until the very
// end, so any early return frees it and leaves the slot's raw image in place.
struct Frame {
    int slot;
    OfflineBufferInfos infos;
    BufferRef output;
};

// The processor's metadata of a frame: in portraits those of its camera, where there are any.
camera_metadata* metadataOf(const PictralData& data, int slot) {
    camera_metadata* const physical = data.capMode == CAP_MODE_PORTRAIT ? data.physicMetadata[slot] : nullptr;
    return physical ? physical : data.logicMetadata[slot];
}

// ---- the camera's debug data, which the processor doesn't get but the JPEG does

void keepDebugData(StatsDebugData& kept, const void* bytes, size_t size) {
    // The copy belongs to the record and stays until the next takeDebugData frees it. When the
    // allocation fails, data is null and size stays 0.
    kept.data = static_cast<uint8_t*>(VYN_MALLOC(size));
    if (!kept.data) return;
    memcpy(kept.data, bytes, size);
    kept.size = static_cast<uint32_t>(size);
}

void compressDebugData(StatsDebugData& kept, const void* bytes, size_t size) {
    kept.data = static_cast<uint8_t*>(VYN_MALLOC(size));
    if (!kept.data) return;
    VYN_LOGI(HW_JPEG, "3a exif: %p, size: %zu, need compress", kept.data, size);
    // Holds the capacity on the way in and the compressed length on the way out. 100000 bytes that
    // shrink to 30000 leave a size of 30000 in a buffer of 100000.
    auto room = static_cast<int>(size);
    const int error = compress(static_cast<const unsigned char*>(bytes), static_cast<int>(size), kept.data, &room);
    if (error == 0) {
        kept.size = static_cast<uint32_t>(room);
        VYN_LOGI(HW_JPEG, "compress stats debug data, from %zu to %u", size, kept.size);
    } else {
        VYN_LOGE(HW_JPEG, "compress error: %d", error);
        // The buffer has the size of the input, so the plain bytes fit and overwrite whatever the
        // failed attempt left.
        memcpy(kept.data, bytes, size);
        kept.size = static_cast<uint32_t>(size);
    }
}

void takeDebugData(PictralData& data) {
    // When this is off in the configuration, both the kept data and the tags to send stay as they
    // are.
    if (!VYNJsonParser::getJsonValue("com.kelmar.store.tunning.stats.debug.data", false, "")) return;
    // A ref_frame_index past the last frame falls back to metaIndex, such as 5 in a burst of 4.
    // The result metadata, if there is any, goes before both.
    const int reference = data.param("ref_frame_index", data.metaIndex);
    const camera_metadata* const metadata =
        data.resultMetadata ? data.resultMetadata
                            : logicMetadataOf(data, reference < data.frameNum ? reference : data.metaIndex);
    const VYNVendorTagMap& tags = vendorTags(data.pVendorTAG);
    StatsDebugData& kept = data.statsDebugData;
    // Frees the data of an earlier run on the same record. The reset keeps the freed pointer from
    // surviving when nothing new is found.
    VYN_FREE(kept.data);
    kept = {};

    void* bytes = nullptr;
    size_t size = 0;
    if (VYNMetadata::getMetadata(metadata, tags, kUnpackedDebugTag, &bytes, &size) == 0 && size > 0) {
        compressDebugData(kept, bytes, size);
    } else if (VYNMetadata::getMetadata(metadata, tags, kDebugTag, &bytes, &size) == 0 && size > sizeof(uint32_t)) {
        uint32_t length;
        // Copied out because the bytes needn't be aligned for a 32-bit read.
        memcpy(&length, bytes, sizeof(length));
        size -= sizeof(length);
        // The length told is limited to what the tag holds: 500 in a tag of 304 bytes keeps 300.
        keepDebugData(kept, static_cast<const uint8_t*>(bytes) + sizeof(length), std::min<size_t>(length, size));
        VYN_LOGI(HW_JPEG, "3a exif size: %u", kept.size);
    } else {
        VYN_LOGI(HW_JPEG, "getMetadata, no debug data in meta, maybe not enabled");
    }
    // Comes after the reading above and has to precede send, where the SentMetadata of each frame
    // is built.
    SentMetadata::withhold(kDebugTag);
    SentMetadata::withhold(kUnpackedDebugTag);
}

// ---- the frames

OfflineBufferInfos layoutOf(AHardwareBuffer* input, AHardwareBuffer* output) {
    const PlaneLock from(input, kLockReadWrite), to(output, kLockReadWrite);
    // The zeros returned here are how chooseFrames notices a failed allocation or lock, by an
    // outWidth of 0.
    if (!from || !to) return {};
    const VynBufferPlanes &in = from.planes, &out = to.planes;
    return {in.format,  in.width,  in.height,  in.planes[0].rowStride,  in.height,
            out.format, out.width, out.height, out.planes[0].rowStride, out.height};
}

// Every RAW10 frame but the one that another step enlarges. False when one has no room for its result.
bool chooseFrames(const PictralData& data, int left, std::vector<Frame>& frames) {
    const bool dumps = isDumped("persist.camera.r2r.dump");
    const auto id = static_cast<int>(QcomHardJpegHelper::getInstance().mLastReqId);
    // left may be -1 when no frame is enlarged, which matches no index.
    for (int i = 0; i < std::min(data.frameNum, kMaxInputFrames); ++i) {
        const VynBufferDesc image = inputDesc(data, i);
        if (i == left || image.format != kRaw10) continue;
        void* made = nullptr;
        VYNBufferPool::getInstance().allocate(image.width, image.height, kRaw16, &made, kImageUsage, "");
        // The reference is good only for this round, as the next emplace_back may move the frames.
        Frame& frame = frames.emplace_back(Frame{i, {}, BufferRef(static_cast<AHardwareBuffer*>(made))});
        frame.infos = layoutOf(data.vynInputBuff[i].imageBuffer, frame.output.get());
        // The frames gathered so far free their buffers when the caller returns, and no slot has
        // changed yet.
        if (frame.infos.outWidth == 0) return false;
        if (dumps) dumpBuffer(data.vynInputBuff[i].imageBuffer, "r2r.input", id, id);
    }
    return true;
}

int send(PictralData& data, const std::vector<Frame>& frames, offline::OfflineCameraClient& client) {
    for (const Frame& frame : frames) {
        const HwRequest request(data, metadataOf(data, frame.slot));
        const SentMetadata sent(request, kFilter);
        // The client is configured once, with the layout, orientation and camera of the first
        // frame, and the rest are sent under that setup.
        if (&frame == &frames.front()) {
            offline::ConfigureInfo info = configureInfo(data, frame.infos, request.orientation());
            info.cameraId = getInputCameraId(&data, frame.slot);
            if (const int result = configure(client, info, sent); result != 0) return result;
        }
        const int result =
            client.initOfflineRequest(sent, data.vynInputBuff[frame.slot].imageBuffer, frame.output.get(), frame.slot);
        if (result != 0) return result;
    }
    // Requests are only prepared in the loop and start here. The configuration decides whether
    // they go out in one call or separately, and by now each frame's SentMetadata is gone.
    const int result = VYNJsonParser::getJsonValue("com.kelmar.vyn.support.r2r.one.aidl", false, "")
                           ? client.processOfflineRequest()
                           : client.processOfflineRequestSeparatelyAidl();
    if (result != 0) VYN_LOGE(HW_JPEG, "send r2r request failed");
    return result;
}

}  // namespace

int hwR2RDoProcess(PictralData* data) {
    VYN_LOGI(HW_JPEG, "E");
    HwClient& processor = hwClient(HW_R2R);
    if (processor.create(data) != 0) {
        VYN_LOGE(HW_JPEG, "Create hwR2R Process fail !!");
        return -1;
    }
    offline::OfflineCameraClient& client = *processor.client;
    if (!client.isRegistered()) client.registerClient();

    const int enlarged = VYNUtils::getResolutionEnhanceIdx(data);
    std::vector<Frame> frames;
    const bool hasRoom = chooseFrames(*data, enlarged, frames);
    // Placed before the check, so that idle buffers are cleared after a failed allocation as well.
    VYNBufferPool::getInstance().clearIdleBuffers();
    if (!hasRoom) return -1;
    // Has to run before send, which must not see the debug tags that this withholds.
    takeDebugData(*data);

    int result = frames.empty() ? 0 : send(*data, frames, client);
    if (enlarged >= 0) {  // while the hardware works
        AHardwareBuffer*& image = data->vynInputBuff[enlarged].imageBuffer;
        image = static_cast<AHardwareBuffer*>(VYNFormatConverter::unpackOneImage(image, true, -1, -1));
    }
    // There is a wait after a failure too, because returning frees the output buffers of frames
    // that may already have been handed over.
    if (result == 0)
        result = client.waitCaptureResultCompletedSeparatelyAidl(data);
    else
        client.waitCaptureResultCompleted(nullptr, nullptr);  // frames that stay raw keep their metadata
    // chooseFrames numbers the input dumps of the next run with this.
    QcomHardJpegHelper::getInstance().mLastReqId = static_cast<uint32_t>(client.getReqId());
    if (result != 0) {
        VYN_LOGE(HW_JPEG, "R2R failed!");
        return result;
    }
    // The slots change only after all frames have succeeded. Each takes over its RAW16 buffer
    // through release, so the vector doesn't free it, and the old raw image is released.
    for (Frame& frame : frames) {
        AHardwareBuffer*& image = data->vynInputBuff[frame.slot].imageBuffer;
        VYN_LOGI(HW_JPEG, "release old inputbuffer %d, %p", frame.slot, image);
        VYN_BUFFER_RELEASE(std::exchange(image, frame.output.release()));
    }
    return 0;
}

}  // namespace android
