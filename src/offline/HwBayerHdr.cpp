// The camera hardware develops pairs of raw frames with two exposures.

#include "offline/HwProcess.h"
#include "offline/HwRequest.h"
#include "offline/QcomHardJpegHelper.h"

#include "image/AlignSamples.h"
#include "image/CropTags.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace android {
namespace {

// Owns its result's buffer until takeResults hands it to a slot. When a step fails before that,
// the vector of pairs frees all of them.
struct Pair {
    int first;  // slot; the second frame is in the next one
    OfflineBufferInfos infos;
    BufferRef output;
};

// The physical metadata comes first here, with no switch and for every kind of capture, unlike in
// the step for single frames.
camera_metadata* metadataOf(const PictralData& data, int slot) {
    return data.physicMetadata[slot] ? data.physicMetadata[slot] : data.logicMetadata[slot];
}

BufferRef allocateOutput(OfflineBufferInfos& infos) {
    AHardwareBuffer* made = nullptr;
    VYNMemTrace::HardwareBuff::allocate(infos.outWidth, infos.outHeight, infos.outFormat, &made, kImageUsage,
                                        __FILE_NAME__, __LINE__);
    BufferRef output(made);
    // Declared after output, so it unlocks the buffer before output could free it. Stride and
    // scanline are known only from the lock, which is why infos is changed here.
    const PlaneLock lock(made, kLockReadWrite);
    if (!lock) return nullptr;
    infos.outStride = lock.planes.planes[0].rowStride;
    infos.outScanline = lock.planes.planes[0].scanline;
    return output;
}

// Frames 2k and 2k + 1, both RAW10 and of one size. False when one has no room for its result.
bool choosePairs(const PictralData& data, bool useInputSize, std::vector<Pair>& pairs) {
    const int width = data.param("crop_width", 0), height = data.param("crop_height", 0);
    const bool isCropped = width > 0 && height > 0 && !useInputSize;
    VYN_LOGD(HW_JPEG, "useInputSize%d, cropWH[%d, %d]", useInputSize, width, height);
    // An odd last frame gets no partner: of 5 frames, 0 and 1 can become a pair, and so can 2 and
    // 3, but 4 is left out.
    for (int i = 0; i + 1 < std::min(data.frameNum, kMaxInputFrames); i += 2) {
        const VynBufferDesc image = inputDesc(data, i), second = inputDesc(data, i + 1);
        // Frames that don't fit are passed over without an error, so a pair's place in the vector
        // needn't be first / 2: if 0 and 1 differ, pairs[0] can start at slot 2.
        if (image.format != kRaw10 || second.format != kRaw10 || image.width != second.width ||
            image.height != second.height)
            continue;
        Pair& pair = pairs.emplace_back(Pair{i, {}, nullptr});
        pair.infos = {image.format, image.width, image.height, image.rowStride, image.height};
        pair.infos.outFormat = data.param("ultra_hdr_enable", false) ? kVendorP010 : kNv12;
        pair.infos.outWidth = isCropped ? static_cast<uint32_t>(width) : image.width;
        pair.infos.outHeight = isCropped ? static_cast<uint32_t>(height) : image.height;
        pair.output = allocateOutput(pair.infos);
        if (!pair.output) return false;
        VYN_LOGD(HW_JPEG,
                 "insize[%d, %d], instride[%d, %d], informat:%d, outsize[%d, %d], outstride[%d, %d], outformat:%d",
                 pair.infos.inWidth, pair.infos.inHeight, pair.infos.inStride, pair.infos.inScanline,
                 pair.infos.inFormat, pair.infos.outWidth, pair.infos.outHeight, pair.infos.outStride,
                 pair.infos.outScanline, pair.infos.outFormat);
    }
    return true;
}

int send(PictralData& data, const std::vector<Pair>& pairs, const VYNRECT* wanted,
         offline::OfflineCameraClient& client) {
    const bool hasCrop = wanted && wanted->width != 0 && wanted->height != 0;
    const VYNRECT crop = hasCrop ? binned(*wanted, &data, 0) : VYNRECT();
    for (size_t k = 0; k < pairs.size(); ++k) {
        const Pair& pair = pairs[k];
        // Both frames' metadata get the crop and the mark before SentMetadata is made below from
        // the second frame's, which alone goes along with the request.
        for (int i = pair.first; i <= pair.first + 1; ++i) {
            if (hasCrop) coordinateROI(&data, &pair.infos, data.logicMetadata[i], false);
            HwRequest frame(data, metadataOf(data, i));
            frame.setCrop(crop);
            frame.mark(false);
        }
        const HwRequest request(data, metadataOf(data, pair.first + 1));
        const SentMetadata sent(request, "com.kelmar.vyn.tag.filter.r2r");
        // One session serves all pairs, configured by the first one's sizes, format and camera.
        if (k == 0) {
            offline::ConfigureInfo info = configureInfo(data, pair.infos, request.orientation());
            info.cameraId = getInputCameraId(&data, pair.first);
            if (const int result = configure(client, info, sent); result != 0) return result;
        }
        const std::vector<AHardwareBuffer*> inputs{data.vynInputBuff[pair.first].imageBuffer,
                                                   data.vynInputBuff[pair.first + 1].imageBuffer};
        VYN_LOGD(HW_JPEG, "Offline request outIndex:%d, metaAddr:%p, input0Addr:%p, input1Addr:%p, outputAddr:%p",
                 static_cast<int>(k), request.metadata, inputs[0], inputs[1], pair.output.get());
        const int result = client.initOfflineRequestByB2YHDR(sent, inputs, pair.output.get(), static_cast<int>(k));
        if (result != 0) return result;
    }
    // Until here the pairs were only prepared, each under its index k; this call sends them
    // together. An error in the loop returns before it.
    const int result = client.processOfflineRequestSeparatelyAidl();
    if (result != 0) VYN_LOGE(HW_JPEG, "send b2yhdr request failed");
    return result;
}

// The merged frames stand in the first slots, the others are released.
void takeResults(PictralData& data, std::vector<Pair>& pairs) {
    const auto merged = static_cast<int>(pairs.size());
    // Of 5 frames with two pairs, slots 2 to 4 are released here, and the loop below replaces the
    // raw images in 0 and 1 with the results.
    for (int i = merged; i < std::min(data.frameNum, kMaxInputFrames); ++i) data.releaseInputBuffer(i);
    for (int k = 0; k < merged; ++k) {
        AHardwareBuffer* const output = pairs[k].output.release();
        alignSamples(output, false);
        VYN_BUFFER_RELEASE(std::exchange(data.vynInputBuff[k].imageBuffer, output));
        if (isDumped("persist.camera.b2yhdr.dump")) dumpBuffer(output, "b2yHdrOutput", k, k);
    }
    data.frameNum = merged;
    // With 5 frames and two pairs a metaIndex of 4 becomes min(2, 1) = 1, the last slot left.
    // merged is at least 1, as the caller turns away an empty list.
    if (data.metaIndex >= merged) data.metaIndex = std::min(data.metaIndex / 2, merged - 1);  // its frame is merged
}

}  // namespace

int hwB2YHDRDoProcess(PictralData* data, VYNRECT* crop, bool useInputSize) {
    VYN_LOGI(HW_JPEG, "start framenum: %d", data->frameNum);
    HwClient& processor = hwClient(HW_B2YHDR);
    if (processor.create(data) != 0) {
        VYN_LOGE(HW_JPEG, "Create hwB2YHDR Process fail !!");
        return -1;
    }
    std::vector<Pair> pairs;
    // No pair at all is a failure, just like a missing buffer.
    int result = choosePairs(*data, useInputSize, pairs) && !pairs.empty() ? 0 : -1;
    if (result == 0) {
        offline::OfflineCameraClient& client = *processor.client;
        result = send(*data, pairs, crop, client);
        // The wait comes even after a failed send, because pairs owns the buffers that the
        // hardware may still write into. The first error is the one that counts.
        const int waited = client.waitCaptureResultCompletedSeparatelyAidl(data);
        if (result == 0) result = waited;
        VYN_LOGI(HW_JPEG, "b2yhdr process result back");
        QcomHardJpegHelper::getInstance().mLastReqId = static_cast<uint32_t>(client.getReqId());
    }
    if (result == 0) {
        takeResults(*data, pairs);
    } else {
        VYN_LOGE(HW_JPEG, "B2YHDR failed!");
        // After a failure frameNum and the images in the slots are as before, and the parameters
        // tell of it besides the return value.
        data->pParamsHolder->set("is_b2yhdr_failed", "1");
    }
    VYN_LOGI(HW_JPEG, "B2YHDR end, res:%d, framenum:%d", result, data->frameNum);
    return result;
}

}  // namespace android
