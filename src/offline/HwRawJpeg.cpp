// The camera hardware makes a JPEG of a raw frame.

#include "offline/HwProcess.h"
#include "offline/HwRequest.h"
#include "offline/QcomHardJpegHelper.h"

#include <pictral/PictralData.h>
#include "base/VYNJsonParser.h"
#include "image/CropTags.h"
#include "model/PixelFormats.h"
#include "model/VYNBufferManager.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace android {
namespace {

using Jpegs = std::vector<std::pair<void*, int>>;

// The part of a group photo with its faces, in the coordinates of the sensor; nothing when all is wanted.
VYNRECT chooseCrop(PictralData& data, int first, bool isRemosaiced) {
    VYNRECT crop;
    if (foundFaces(data) == 0 || !VYNJsonParser::getJsonValue("com.kelmar.vyn.group.face.crop", false, "")) return crop;
    VYNCropUtils::getFaceCropRegion(&data, crop, first);
    // The crop goes to full sensor coordinates, twice as large each way: {100, 50, 400, 300}
    // becomes {200, 100, 800, 600}. encodeFrame halves width and height again for the output.
    if (isRemosaiced) crop = {2 * crop.left, 2 * crop.top, 2 * crop.width, 2 * crop.height};
    VYN_LOGI(HW_JPEG, "get group cropregion[%d] (left,top,W,H: %d, %d, %d, %d)", first, crop.left, crop.top, crop.width,
             crop.height);
    return crop;
}

// The blob is one row of bytes, one and a half times the unpadded image: 12,000,000 bytes of raw
// give a limit of 18,000,000. The caller owns the result and must test it for null.
BufferRef allocateOutput(const VynBufferDesc& image, int64_t frameId) {
    const auto limit = static_cast<uint32_t>(1.5 * image.sizeNoPadding);
    AHardwareBuffer* made = nullptr;
    VYNMemTrace::HardwareBuff::allocate(limit, 1, kBlob, &made, 0x33, "encoderOut", __FILE_NAME__, __LINE__);
    VYN_LOGI(HW_JPEG, "allocate codecBuffer: %p, limitSize: %d frameId: %lld", made, limit,
             static_cast<long long>(frameId));
    return BufferRef(made);
}

void describeFrame(HwRequest& request, unsigned char quality, int mirror, OfflineISPFeature feature) {
    if (VYNMetadata::setMetadata(request.metadata, ANDROID_JPEG_QUALITY, &quality, 1) == 0)
        VYN_LOGI(HW_JPEG, "set quality: %d", quality);
    request.set("com.kelmar.mirror.enable", mirror);
    VYN_LOGI(HW_JPEG, "set mirror enable: %d", mirror);
    request.set("com.kelmar.group.photo.additional.frames", feature == OFFLINE_ISP_GROUP_PHOTO);
    request.mark(false);
}

// Returns 0 once the request is handed over, else the first failure. The picture isn't finished
// then; hwR2JEncodecImpl waits for it before it reads the buffer.
int send(HwRequest& request, AHardwareBuffer* image, AHardwareBuffer* jpeg, const OfflineBufferInfos& infos) {
    VYN_LOGI(HW_JPEG, "E");
    offline::OfflineCameraClient& client = *hwClient(HW_R2J).client;
    const int orientation = request.orientation();
    // The null pointer asks merely whether the tag exists, so an orientation of 0 degrees enables
    // rotation too. This must come before the metadata is copied for sending, or the copy would
    // lack the tag.
    if (VYNMetadata::getMetadata(request.metadata, ANDROID_JPEG_ORIENTATION, nullptr) == 0)
        request.setQuietly("com.kelmar.rotation.enable", 1, "set rotation enable failed");
    const SentMetadata sent(request, "com.kelmar.vyn.tag.filter.r2j");
    const offline::ConfigureInfo info = configureInfo(request.data, infos, orientation);
    if (client.needReConfigure(info)) {
        VYN_LOGI(HW_JPEG, "configure offlinesession");
        // Frames of another size are still on their way in the present session.
        if (client.waitCaptureResultCompleted(nullptr, nullptr) != 0) return -1;
        if (const int result = configure(client, info, sent); result != 0) return result;
    }
    const int result = client.initOfflineRequest(sent, image, jpeg);
    return result != 0 ? result : client.processOfflineRequest();
}

// Sends one slot. The buffer passes to jpegs when the request was accepted; on failure the
// BufferRef keeps it and lets it go.
int encodeFrame(PictralData& data, int slot, const VYNRECT& crop, bool isRemosaiced, const auto& describe,
                Jpegs& jpegs) {
    AHardwareBuffer* const image = data.vynInputBuff[slot].imageBuffer;
    const VynBufferDesc input = inputDesc(data, slot);
    HwRequest request(data, data.logicMetadata[slot]);
    if (!request.metadata || (input.format != kRaw10 && input.format != kRaw16)) return -1;
    BufferRef jpeg = allocateOutput(input, data.vynInputBuff[slot].frameId);
    if (!jpeg) return -1;
    describe(request);

    // The initialiser is positional, so its order must follow the struct. Rows are padded to a
    // multiple of 64, as 3000 to 3008, and the output starts out as large as the input.
    OfflineBufferInfos infos{input.format,
                             input.width,
                             input.height,
                             input.rowStride,
                             roundUp(input.height, 64),
                             kBlob,
                             input.width,
                             input.height,
                             0,
                             0};
    // A crop without width or height means the whole frame. Otherwise the metadata gets the crop
    // as it is, while the output size returns to binned pixels: 800 x 600 gives 400 x 300 after a
    // remosaic.
    if (crop.width != 0 && crop.height != 0) {
        request.setCrop(crop);
        infos.outWidth = crop.width / (isRemosaiced ? 2 : 1);
        infos.outHeight = crop.height / (isRemosaiced ? 2 : 1);
    }
    const int result = send(request, image, jpeg.get(), infos);
    // The number is the slot for now; the caller replaces it with the encoded size.
    if (result == 0) jpegs.emplace_back(jpeg.release(), slot);
    return result;
}

}  // namespace

// Encodes the slots from first up to but not including end, passing over those without an image.
// It returns 0 if at least one JPEG was added and each size could be read. After a failure jpegs
// may already hold new buffers, with the slot still in place of the size.
int hwR2JEncodecImpl(PictralData* data, Jpegs& jpegs, int first, int end, unsigned char quality, int mirror,
                     OfflineISPFeature feature) {
    VYN_LOGI(HW_JPEG, "startIndex %d, endIndex %d, flipOn %d", first, end, mirror);
    if (first < 0 || end > kMaxInputFrames || hwClient(HW_R2J).create(data) != 0) {
        VYN_LOGE(HW_JPEG, "Create hwR2J Process fail !!");
        return -1;
    }
    const bool isRemosaiced = data->param("raw_remosaic_done", false) && VYNCropUtils::isNeedQuadToBinning(data);
    // Chosen once from the first slot and used for the whole series, so that its pictures show the
    // same part.
    const VYNRECT crop = chooseCrop(*data, first, isRemosaiced);
    const auto describe = [&](HwRequest& request) { describeFrame(request, quality, mirror, feature); };
    // Entries may be there from before; comparing with this count shows whether this call added
    // one.
    const size_t former = jpegs.size();
    int result = 0;
    for (int i = first; i < end && result == 0; ++i)
        if (data->vynInputBuff[i].imageBuffer) result = encodeFrame(*data, i, crop, isRemosaiced, describe, jpegs);
    offline::OfflineCameraClient& client = *hwClient(HW_R2J).client;
    // Waits even when a send failed, since earlier frames may still be being written into their
    // buffers. No size can be read before this.
    if (client.waitCaptureResultCompleted(nullptr, nullptr) != 0) result = -1;
    QcomHardJpegHelper::getInstance().mLastReqId = static_cast<uint32_t>(client.getReqId());
    if (result != 0) VYN_LOGE(HW_JPEG, "R2J process failed!");
    if (result != 0 || jpegs.size() == former) return -1;

    for (auto& [buffer, size] : jpegs) {
        auto* const jpeg = static_cast<AHardwareBuffer*>(buffer);
        VYNBufferManager::getInstance().restoreBufferName(jpeg);
        const auto encoded = encodedSize(jpeg);
        // One buffer without a valid JPEG fails the whole call, even if the others are good.
        if (!encoded) return -1;
        size = static_cast<int>(*encoded);
    }
    return 0;
}

}  // namespace android
