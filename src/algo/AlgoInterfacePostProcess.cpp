// The last step of a capture: crop, watermark and EXIF, the encoder, the client's callback.

#include "algo/AlgoRun.h"
#include "base/AppMessages.h"
#include "base/VYNErrorCode.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "base/VYNTimer.h"
#include "debug/VYNSimulation.h"
#include "dng/DngCodec.h"
#include "encode/EncodeDump.h"
#include "encode/JpegCodec.h"
#include "encode/JpegExif.h"
#include "encode/SideImages.h"
#include "image/AlignSamples.h"
#include "model/CameraMap.h"
#include "model/CaptureImages.h"
#include "model/CaptureKind.h"
#include "model/ExtensionBlocks.h"
#include "model/FileParams.h"
#include "offline/HwSteps.h"
#include "overlay/VYNDrawAlgoText.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCaptureModeManager.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNPreProcessorResult.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <shared_mutex>
#include <utility>

namespace android {
namespace {

constexpr uint64_t kJpeg = 0, kHeif = 1, kRaw = 2;

void dumpPicture(const char* name, AHardwareBuffer* picture) {
    const PlaneLock lock(picture, kLockRead);
    if (lock)
        dumpBytes(lock.planes.planes[0].data, lock.planes.size, name, dumpTime().c_str(), lock.planes.width,
                  lock.planes.height);
}

// Those of a stored capture: only now it is sure that a picture comes with them.
void tellAlgoErrors(const PictralData& data) {
    const std::shared_lock lock(data.recordMutex);
    for (const auto& [type, status] : data.algoErrors)
        VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, parseNumber(type, 0), parseNumber(status, -1), false);
}

// The client brings files for a stored capture when that is replayed. One that nobody could store is processed at once.
void askForFilesOfUnstored(PictralData& data, VYNDataCallback callback) {
    const bool isReplay = data.pParamsHolder && data.pParamsHolder->contains("defer_job_sequence_id");
    if (isReplay || data.param("capture_job_type", 0) != 1 || data.param("defer_fd", 0) == 0) return;
    const int burstType = data.param("burst_capture_type", 0);
    const bool isBurst = burstType == 1 || burstType == 2;
    const ProcessStart start{.jobType = isBurst ? burstType : 0,
                             .groupId = isBurst ? data.param<int64_t>("defer_job_group_id", 0) : 0,
                             .identity = data.identity,
                             .triggerTimestamp = data.param<int64_t>("tracking_trigger_timestamp", 0),
                             .time = getPresentTime(),
                             .pictureTitle = data.param("picture_title")};
    for (const auto& [key, fd] : askForFiles(callback, start)) data.pParamsHolder->set(key, fd);
}

void crop(PictralData& data) {
    VYNRECT rect;
    const bool isAsked = VYNMetadata::getRecord(data.logicMetadata[0], vendorTags(data.pVendorTAG),
                                                "com.kelmar.ezr.CropInfo", &rect, sizeof(rect)) == sizeof(rect);
    if (!isAsked || data.param("quick_jpeg_watermark_process_in_vyn", false)) {
        VYN_LOGI(ALGO_INTERFACE, "skip crop process");
        return;
    }
    AHardwareBuffer*& picture = data.vynInputBuff[0].imageBuffer;
    VynBufferDesc whole, part;
    camVynBufferDesc(picture, &whole);
    if (doYuvCrop(&picture, rect) == 0 && data.pLocalHDRInfo) {
        camVynBufferDesc(picture, &part);
        const float width = whole.width, height = whole.height;
        data.pLocalHDRInfo->cropMaps(rect.left / width, rect.top / height, (rect.left + part.width) / width,
                                     (rect.top + part.height) / height);
    }
    if (vynGetDebugPropInt("vendor.kelmar.vyn.debug.jpegr") == 0) return;
    dumpPicture("JPEG/%s_strata_after_crop_origin_yuv_%ux%u.yuv", data.vynInputBuff[0].imageBuffer);
    if (!data.pUltraHDRInfo) return;
    dumpPicture("JPEG/%s_strata_after_crop_P010dump_%ux%u.p010", data.pUltraHDRInfo->p010Image);
    dumpPicture("JPEG/%s_strata_after_crop_nv21dump__%ux%u.yuv", data.pUltraHDRInfo->nv21Image);
}

bool isVideoMode(VYNCapMode mode) {
    constexpr int kVideoModes[] = {CAP_MODE_COMMON_VIDEO, CAP_MODE_FAST_VIDEO,       CAP_MODE_SLOW_VIDEO,
                                   CAP_MODE_STAR_VIDEO,   CAP_MODE_MICROSCOPE_VIDEO, CAP_MODE_MOVIE};
    return std::find(std::begin(kVideoModes), std::end(kVideoModes), static_cast<int>(mode)) != std::end(kVideoModes);
}

// Pictures taken while a video runs keep the colours of the video.
void restoreDataspace(PictralData& data) {
    AHardwareBuffer* const picture = data.vynInputBuff[0].imageBuffer;
    const int wanted = data.param("input_buffer_dataspace", 0);
    int dataspace = 0;
    camVynBufferGetDataspace(picture, &dataspace);
    if (!isVideoMode(data.capMode) || wanted == 0 || wanted == dataspace) return;
    camVynBufferSetDataspace(picture, wanted);
    VYN_LOGI(ALGO_INTERFACE, "inputDataspace: %d, dataspace: %d", wanted, dataspace);
}

void addEntry(const char* key, const std::string& value) { gReserveValue.push_back({key, value}); }

void addCodecEntries(const PictralData& data, int64_t ms) {
    addEntry("cb_timer_codec_time", std::to_string(ms));
    addEntry("10bits_enable", data.param("10bits_enable"));
    addEntry("photo_3d_mesh_ptr", std::to_string(data.param<int64_t>("photo_3d_mesh_ptr", 0)));
}

void addCaptureEntries(const PictralData& data) {
    addEntry("capture_job_type", std::to_string(data.param("capture_job_type", 0)));
    addEntry("tracking_trigger_timestamp", data.param("tracking_trigger_timestamp"));
    addEntry("job_level", std::to_string(data.param("job_level", 0)));
    addEntry("vyn_get_hal_service_time", std::to_string(data.param("vyn_get_hal_service_time", 0)));
    addEntry("video_snapshot", numberText(data.param("video_snapshot", false)));
    addEntry("picture_title", data.param("picture_title"));
    addEntry("capture_mode", data.param("capture_mode"));
}

}  // namespace

// One picture of a capture on its way from the encoder to the client. What the result names and nobody took over ends
// with it.
struct AlgoInterface::Delivery {
    AlgoInterface& algos;
    PictralData& data;
    std::vector<callback_data_t> results = std::vector<callback_data_t>(1);
    callback_data_t& result = results.front();
    AHardwareBuffer*& picture = data.vynInputBuff[0].imageBuffer;
    AHardwareBuffer* encoded = nullptr;  // the codec service's; null when there is no JPEG

    Delivery(AlgoInterface& owner, PictralData& record) : algos(owner), data(record) {}
    ~Delivery();

    int64_t encodeJpeg();
    int64_t encodeHeif();
    void describe();
    void addParams(std::initializer_list<const char*> keys) {
        for (const char* key : keys) result.params.push_back({key, data.param(key)});
    }
    void readRotation();
    void send();
    void sendWatched();

    void deliverCapture();
    bool writeDng();
    void overwriteSource();
    void describeSuperText();
    void keepForDebugging();
    void write(const std::string& path);
};

AlgoInterface::Delivery::~Delivery() {
    releaseExifDataMem(result.exifData);
    VYNHeifInfo& heif = result.heifInfo;
    if (heif.fd >= 0) close(std::exchange(heif.fd, -1));
    free(std::exchange(heif.exifBuffer, nullptr));
    VYN_FREE(std::exchange(heif.debugData, nullptr));
}

int64_t AlgoInterface::Delivery::encodeJpeg() {
    const int64_t start = getPresentTime();
    void* out = nullptr;
    if (jpegCodecProcess(&data, &out, algos.mAlgoLibHandle, 0, JPEG_CALLER_FINAL, 0, 0) == 0)
        encoded = static_cast<AHardwareBuffer*>(out);
    return getPresentTime() - start;
}

// The client encodes the picture itself, into the descriptor, which is the result's from now on.
int64_t AlgoInterface::Delivery::encodeHeif() {
    const int64_t start = getPresentTime();
    void* out = nullptr;
    if (heifCodecProcess(&data, &out, result.exifData, result.heifInfo) == 0)
        encoded = static_cast<AHardwareBuffer*>(out);
    if (result.heifInfo.fd >= 0) data.pParamsHolder->set("heif_fd", -1);
    return getPresentTime() - start;
}

// A failed encode leaves the picture as it is, which its codecSize of 0 tells.
void AlgoInterface::Delivery::describe() {
    VynBufferDesc desc;
    camVynBufferDesc(picture, &desc);
    result.image.frameId = data.vynInputBuff[0].frameId;
    result.image.role = data.vynInputBuff[0].role;
    result.image.imageBuffer = encoded ? encoded : picture;
    result.timeStamp = data.identity;
    result.codecSize = encoded ? data.codecSize : 0;
    result.imageWidth = desc.width;
    result.imageHeight = desc.height;
}

void AlgoInterface::Delivery::readRotation() {
    const camera_metadata* metadata = data.logicMetadata[std::clamp(data.metaIndex, 0, kMaxInputFrames - 1)];
    int32_t rotation = 0;
    if (VYNMetadata::getRecord(metadata, ANDROID_JPEG_ORIENTATION, &rotation, sizeof(rotation)) == sizeof(rotation)) {
        result.rotation = rotation;
        VYN_LOGI(ALGO_INTERFACE, "rotation: %d", rotation);
    } else {
        result.rotation = 90;
        VYN_LOGW(ALGO_INTERFACE, "rotation get fail, set to default 90");
    }
}

void AlgoInterface::Delivery::send() {
    if (algos.mDataCallback) algos.mDataCallback(CALLBACK_MSG_CAPTURE_RESULT, results, nullptr, {});
}

void AlgoInterface::Delivery::sendWatched() {
    if (!algos.mDataCallback) return;
    const StageWatchdog watchdog(algos, VYN_TIMER_DELIVERY);
    send();
}

// ---- the one picture of an ordinary capture

void AlgoInterface::Delivery::deliverCapture() {
    const bool isHeif = data.param("heif_enable", false) && !data.rawImage;
    addCodecEntries(data, isHeif ? encodeHeif() : encodeJpeg());
    addCaptureEntries(data);
    algos.addAlgoQrbData(&data);
    algos.vynTimerDelete(m_timerType);  // it ran since the first algorithm

    describe();
    result.appAlgoFlag = data.appAlgoFlag;
    result.cropRect = data.cropRect;
    result.outputFormat = isHeif ? kHeif : kJpeg;
    std::string format = !isHeif ? "jpeg" : data.param("10bits_enable", false) ? "heic_10bits" : "heic_8bits";
    if (writeDng()) format = "raw";
    if (data.param("is_single_jpeg_from_3rd_app", false)) overwriteSource();

    addClosedImages(data);
    result.pInputImages = &data.appInputImages;
    VYN_LOGI(ALGO_INTERFACE, "appInputImages.size: %zu", data.appInputImages.size());

    result.params = gReserveValue;
    addParams({"flash_status", "picture_date_time", "jpeg_callback_hardware_buf"});
    result.params.push_back({"defer_picture_format", format});
    if (data.param("burst_capture_type", -1) >= 1)
        addParams({"burst_shot", "burst_capture_type", "defer_job_group_id", "cshot_path"});
    if (data.param("super_text_enable", false)) describeSuperText();
    algos.setExtenderFile(&result, &data);
    keepForDebugging();

    VYN_LOGI(ALGO_INTERFACE, "pProcData->metaIndex: %d", data.metaIndex);
    readRotation();
    uint8_t strength = 0;
    if (VYNMetadata::getRecord(data.logicMetadata[0], ANDROID_NOISE_REDUCTION_STRENGTH, &strength, 1) == 0)
        VYN_LOGW(ALGO_INTERFACE, "noiseReductionStrength get fail, set to default 0");
    result.noiseReductionStrength = strength;

    sendWatched();
    KV blocks = result.params;
    if (data.pParamsHolder)
        for (params_key_value_t& block : takeExtensionBlocks(*data.pParamsHolder)) blocks.push_back(std::move(block));
    freeExtensionBlocks(blocks);
}

// Into the client's descriptor, with the JPEG as its preview. A picture that can't be written is an error of the
// capture, since the client finds an empty file.
bool AlgoInterface::Delivery::writeDng() {
    const int fd = data.param("dng_fd", -1);
    VYN_LOGI(ALGO_INTERFACE,
             "desc.width * desc.height (%d * %d), dngFd: %d, rawImage: %p, codecBuffer: %p, codecSize: %d",
             result.imageWidth, result.imageHeight, fd, data.rawImage, encoded, result.codecSize);
    if (fd < 0 || !data.rawImage) return false;
    result.outputFormat = kRaw;
    result.image.imageBuffer = nullptr;
    int status = -1;
    if (data.rawImage->format <= RawImage::FORMAT_THREE_CHANNELS) {
        VYN_LOGI(ALGO_INTERFACE, "Dngcreator input format %d", data.rawImage->format);
        data.pParamsHolder->set("dng_fd", -1);  // closed by the writer
        status = dngCodecProcess(fd, result.imageWidth, result.imageHeight, &data, encoded);
    }
    if (status != 0) {
        VYN_LOGE(ALGO_INTERFACE, "no DNG of a raw image of format %d", data.rawImage->format);
        VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, ALGO_TYPE_POST_PROC, status, true);
    }
    return true;
}

// A JPEG that another application made takes the place of the original, in input slot 1.
void AlgoInterface::Delivery::overwriteSource() {
    if (encoded) {
        const PlaneLock source(encoded, kLockRead);
        const PlaneLock destination(data.vynInputBuff[1].imageBuffer, kLockReadWrite);
        const uint32_t size = data.codecSize, room = destination.planes.size;
        if (source && destination && room >= size) {
            uint8_t* const bytes = destination.planes.planes[0].data;
            memcpy(bytes, source.planes.planes[0].data, size);
            memset(bytes + size, 0, room - size);
            VYN_LOGI(ALGO_INTERFACE, "singleJpeg overwrite done (%d -> %d)", size, room);
            if (vynGetDebugPropInt("vendor.kelmar.vyn.singlejpeg.dump") != 0)
                VYNDump::dumpImage("/data/misc/cameraserver/vyn_final.jpeg", bytes, size);
        } else {
            VYN_LOGE(ALGO_INTERFACE, "singleJpeg overwrite fail (%d -> %d)", size, room);
        }
    }
    if (result.image.imageBuffer == picture) result.image.imageBuffer = nullptr;
    VYN_BUFFER_RELEASE(std::exchange(picture, nullptr));
}

void AlgoInterface::Delivery::describeSuperText() {
    VynBufferDesc whole, text;
    camVynBufferDesc(picture, &whole);
    camVynBufferDesc(data.superTextImage, &text);
    result.superTextWidth = whole.width;
    result.superTextHeight = whole.height;
    result.superTextSizeChanged = whole.width != text.width || whole.height != text.height;
}

void AlgoInterface::Delivery::keepForDebugging() {
    if (vynGetDebugPropInt("vendor.kelmar.vyn.debug.jpegdump") != 0) {
        const PlaneLock lock(result.image.imageBuffer, kLockRead);
        if (lock)
            dumpBytes(lock.planes.planes[0].data, std::min<uint32_t>(result.codecSize, lock.planes.size),
                      "JPEG/%s_APP_jpegdump__%dx%d.jpg", dumpTime().c_str(), result.imageWidth, result.imageHeight);
    }
    const std::string recording = VYNSimulation::recordingOf(data.identity);
    if (recording.empty()) return;
    const std::string root = "/sdcard/Download/com.kelmar.camera/simulation/";
    write(root + "vyn_final_jpeg/" + recording + ".jpeg");
    write(root + recording + "/result.jpeg");
    VYNSimulation::endRecordingOf(data.identity);
}

void AlgoInterface::Delivery::write(const std::string& path) {
    const PlaneLock lock(result.image.imageBuffer, kLockRead);
    if (lock)
        VYNDump::dumpImage(path.c_str(), lock.planes.planes[0].data,
                           std::min<uint32_t>(result.codecSize, lock.planes.size));
}

// ---- the ways in

void AlgoInterface::postProcess(PictralData* record) {
    PictralData& data = *record;
    askForFilesOfUnstored(data, mDataCallback);
    std::lock_guard lock(mPostProcessMutex);
    crop(data);
    if (data.param("picture_visualization_enable", false))
        VYNDrawAlgoText::drawCaptureAlogInfosV2(&data, data.logicMetadata[0]);
    if (data.param("is_vyn_parallel_mode", false) && isParallelMode(data.capMode)) {
        gReserveValue.clear();
        appendAlgoTimes4Callback(&data);
    }

    // From here on the capture can no longer be stopped.
    AlgoCaptureProcessDataInfo* const info = VYNCaptureModeManager::getInstance()->getAlgoCaptureProcessDataInfo(&data);
    if (info) info->mDelivered = true;
    if (data.param("capture_job_type", 0) == 1) tellAlgoErrors(info && info->mPictralData ? *info->mPictralData : data);
    if (mDeferJobStatusCallback && data.param("capture_job_type", -1) == 1)
        mDeferJobStatusCallback->onPostProcess(&data);

    if (alignSamples(data.vynInputBuff[0].imageBuffer, true))
        VYN_LOGI(ALGO_INTERFACE, "convert 10bit LSB to MSB for heif codec");
    else if (is10Bit(data.vynInputBuff[0].imageBuffer))
        VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, ALGO_TYPE_POST_PROC, -1, true);
    restoreDataspace(data);
    if (data.param("ai_cut_enable", 0) != 0 && data.outputCount != 0) {
        callbackMultiOutputDataProcess(&data);
        return;
    }
    const IspUser codecs(*this, data);
    Delivery(*this, data).deliverCapture();
}

// One result for each picture. Each carries the times of those before it, too.
void AlgoInterface::callbackMultiOutputDataProcess(PictralData* data) {
    const IspUser codecs(*this, *data);
    addClosedImages(*data);
    for (uint32_t i = 0; i < std::min<uint32_t>(data->outputCount, kMaxInputFrames); ++i) {
        if (i > 0) {
            data->vynInputBuff[0].imageBuffer = std::exchange(data->vynInputBuff[i].imageBuffer, nullptr);
            alignSamples(data->vynInputBuff[0].imageBuffer, true);
        }
        Delivery delivery(*this, *data);
        callback_data_t& result = delivery.result;
        addCodecEntries(*data, delivery.encodeJpeg());
        vynTimerDelete(m_timerType);

        delivery.describe();
        result.appAlgoFlag = data->appAlgoFlag;
        result.cropRect = data->cropRect;
        result.pInputImages = &data->appInputImages;
        result.params = gReserveValue;
        VYN_LOGI(ALGO_INTERFACE, "appInputImages.size: %zu, pProcData->metaIndex: %d, pictureIndex: %d",
                 data->appInputImages.size(), data->metaIndex, i);
        delivery.readRotation();
        result.params.push_back({"resultinfo_output_picture_count", std::to_string(data->outputCount)});
        result.params.push_back({"resultinfo_output_picture_index", std::to_string(i)});
        delivery.sendWatched();
        VYN_BUFFER_RELEASE(std::exchange(delivery.picture, nullptr));
    }
    VYNSimulation::endRecordingOf(data->identity);
}

void AlgoInterface::debug3ASyncPost(PictralData* data) {
    std::lock_guard lock(mPostProcessMutex);
    const IspUser codecs(*this, *data);
    Delivery delivery(*this, *data);
    delivery.encodeJpeg();
    delivery.describe();
    delivery.addParams({"flash_status", "picture_date_time", "jpeg_callback_hardware_buf"});
    VYN_LOGI(ALGO_INTERFACE, "pProcData->metaIndex: %d", data->metaIndex);
    delivery.readRotation();
    delivery.send();
}

int AlgoInterface::parallelProcess(PictralData* data, unsigned counts[kAlgoTypeCount]) {
    return processWith(data, counts);
}

int AlgoInterface::ipeHWProcess(PictralData* data) { return ipeProcess(data); }

}  // namespace android
