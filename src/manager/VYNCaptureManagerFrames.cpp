// How an image of the client becomes an input slot of the capture's records.

#include "manager/VYNCaptureManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNJsonParser.h"
#include "image/AlignSamples.h"
#include "image/RawInput.h"
#include "manager/FrameSlots.h"
#include "model/CaptureImages.h"
#include "model/CaptureKind.h"
#include "model/ExposureFunctions.h"
#include "model/Names.h"
#include "model/PixelFormats.h"
#include "model/VYNBufferManager.h"
#include "overlay/VYNDrawAlgoText.h"
#include "reference/select/VYNRefFrameSelector.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

namespace android {

namespace {

void backup(camera_metadata*& to, camera_metadata* from, bool copy) {
    to = copy ? VYNMetadata::copyMetadata(from) : from;
}

}  // namespace

// The frame's record gets the image itself; the capture record gets the slot, with references and metadata of its own
// when the frame goes to the algorithms ahead of the capture's end. Gives the size of the image, or -1 when the capture
// has no slot left; nothing was taken over then.
int VYNCaptureManager::fillProcParamParallel(PictralData* frame, const std::vector<image_info_t>& images,
                                             PictralData* capture, bool deferred, int rearSelfMode) {
    if (images.empty()) return -1;
    const image_info_t& image = images.front();
    const bool isCompanion = isCompanionRole(image.role);
    if (capture && !isCompanion && capture->frameNum >= kMaxInputFrames) {
        VYN_LOGE(LOGIC, "the capture has %d frames, no slot for frameId: %lld", capture->frameNum,
                 static_cast<long long>(image.frameId));
        return -1;
    }
    if (capture) {
        image_info_t& kept = capture->appInputImages.emplace_back(image);
        if (isCompanion && !deferred) kept.logicMetadata = kept.physicMetadata = nullptr;  // gone before the list
        capture->pParamsHolder->set("need_call_add_frame", frame->param("need_call_add_frame"));
        capture->pParamsHolder->set("video_snapshot", frame->param("video_snapshot", false));
    }

    VynBufferDesc desc;
    camVynBufferDesc(image.imageBuffer, &desc);
    if (isParallelMode(frame->capMode) && (deferred || !isDeferred(*frame)))
        covertMSB2LSB(desc.format, image.imageBuffer);
    fillSlot(*frame, image, desc.format);
    const int masterRole = masterRoleOf(*frame, masterPipelineOf(frame->logicMetadata[0], m_vendorTagMap));
    frame->pParamsHolder->set("master_role", masterRole);
    if (!deferred) m_masterRole = masterRole;

    VYNBufferInfo& slot = frame->vynInputBuff[0];
    if (isTuningRole(image.role)) {
        slot.tdataBuffer = image.imageBuffer;
    } else if (isCompanion) {
        slot.subImageBuffer = image.imageBuffer;
    } else {
        slot.imageBuffer = image.imageBuffer;
        if (!deferred) checkInputImage(frame, images);  // a job keeps the camera's whole frame
        if (slot.imageBuffer != image.imageBuffer) camVynBufferDesc(slot.imageBuffer, &desc);
        if (!deferred) VYNBufferManager::getInstance().setBufferPlanes(slot.imageBuffer);
        if (AHardwareBuffer* tuning =
                ispTuningOf(frame->physicMetadata[0], frame->logicMetadata[0], m_vendorTagMap, desc.format))
            slot.tdataBuffer = tuning;
        if (settingsOf(*frame).fromCameraExtension) frame->pParamsHolder->set("thermal_level", m_thermalLevel.load());
    }
    limitMetaIndex(*frame);
    frame->frameIndex = static_cast<int32_t>(image.frameId);
    frame->appInputImages.insert(frame->appInputImages.end(), images.begin(), images.end());
    AHardwareBuffer* const buffer = isCompanion ? image.imageBuffer : slot.imageBuffer;
    frame->appInputImages[frame->appInputImages.size() - images.size()].imageBuffer = buffer;
    VYN_TRACE_COUNTER("SERVICE_FRM", frame->frameIndex);
    VYNBufferManager::getInstance().setBufferName(
        buffer, generateBufName(desc.width, desc.height, desc.format, "Cap_" + getRoleStr(image.role)));

    VYNRefFrameSelector* const selector = getRefFrameSelector();
    if (frame->pParamsHolder->contains("frame_sharpness"))
        slot.sharpness = frame->param("frame_sharpness", 0.0f);
    else if (needGetSharpness(frame) && slot.imageBuffer && selector)
        slot.sharpness = selector->getSharpness(slot);
    if (capture && !isCompanion) addToCapture(*capture, *frame, desc, deferred, rearSelfMode);
    if (capture && isCompanion && !deferred && needBackupMetadata(frame, 0, 0)) {
        VYN_BUFFER_ACQUIRE(buffer);
        m_companionImages.emplace_back(buffer);
    }
    VYN_LOGI(LOGIC,
             "process frameIndex: %d, {%d/%d}, format: %d, frameId: %lld, timestamp: %lld, role: %d, ev: %lld,"
             "wxh: {%dx%d}, rowStride: %d, sizeNoPadding: %d, imageBuffer: %p, tdataBuffer: %p, subImageBuffer: %p",
             frame->frameIndex, capture ? capture->frameNum : 0, frame->frameNum, desc.format,
             static_cast<long long>(slot.frameId), static_cast<long long>(slot.timestamp), slot.role,
             static_cast<long long>(slot.evValue), desc.width, desc.height, desc.rowStride, desc.sizeNoPadding,
             slot.imageBuffer, slot.tdataBuffer, slot.subImageBuffer);
    return static_cast<int>(desc.sizeNoPadding);
}

void VYNCaptureManager::fillSlot(PictralData& frame, const image_info_t& image, uint32_t format) {
    frame.logicMetadata[0] = image.logicMetadata;
    frame.physicMetadata[0] = image.physicMetadata;
    VYNBufferInfo& slot = frame.vynInputBuff[0];
    slot.frameId = image.frameId;
    slot.timestamp = image.timestamp;
    slot.role = image.role;
    slot.evValue = getEVValue(&frame);
    slot.evType = getEVType(slot.evValue);
    slot.dataType = getDataType(format);
    slot.sensorMode = frame.param("request_sensor_mode", -1);
    slot.hdrType = frame.param("hdr_type", -1);
    frame.pParamsHolder->getArray("accelerometer_data", slot.accelerometer, std::size(slot.accelerometer));
    frame.pParamsHolder->getArray("magnetometer_data", slot.magnetometer, std::size(slot.magnetometer));
}

// Needs the slot of the frame's record. The copy's companions stay with the frame.
void VYNCaptureManager::addToCapture(PictralData& capture, PictralData& frame, const VynBufferDesc& desc, bool deferred,
                                     int rearSelfMode) {
    const int index = capture.frameNum;
    capture.bufferDescs.push_back(desc);
    VYNBufferInfo& slot = capture.vynInputBuff[index] = frame.vynInputBuff[0];
    slot.subImageBuffer = nullptr;
    slot.nativeBlock = nullptr;
    if (needBackupMetadata(&frame, 0, 0) && !deferred) {
        for (AHardwareBuffer* buffer : {slot.imageBuffer, slot.tdataBuffer})
            if (buffer) VYN_BUFFER_ACQUIRE(buffer);
    }
    backupMetadata(&capture, index, &frame, 0, deferred);
    ++capture.frameNum;

    const bool isVisible = !deferred && m_capVisualEnable != 0;  // the member is that of the capture in the manager
    if (isVisible)
        VYNDrawAlgoText::appendTimeInfo("frame" + std::to_string(index), gettid(), m_captureTimer->getStartTime(),
                                        m_captureTimer->getEndTime(), capture.captureSequenceId);
    if (rearSelfMode != 0)
        updateOrientation(&frame, &capture, capture.logicMetadata[index],
                          getMetadataByLogicCameraId(frame.logicCameraId));
    if (isVisible) VYNDrawAlgoText::setHALTime(&frame, desc.format, capture.captureSequenceId);
}

// ---- pixels

// Cropped raw frames replace the camera's, which the client gets back at once.
void VYNCaptureManager::checkInputImage(PictralData* data, const std::vector<image_info_t>& images) {
    AHardwareBuffer* const buffer = images.front().imageBuffer;
    VYNBufferInfo& slot = data->vynInputBuff[0];
    slot.imageBuffer = buffer;
    if (cropRawInput(*data, slot, data->logicMetadata[0], data->physicMetadata[0])) closeCroppedImage(buffer);
}

void VYNCaptureManager::closeCroppedImage(AHardwareBuffer* buffer) {
    if (!m_procData) return;
    std::vector<image_info_t>& images = m_procData->appInputImages;
    const auto closedBegin = std::stable_partition(
        images.begin(), images.end(), [buffer](const image_info_t& image) { return image.imageBuffer != buffer; });
    std::vector<image_info_t> closed(std::make_move_iterator(closedBegin), std::make_move_iterator(images.end()));
    images.erase(closedBegin, images.end());
    for (image_info_t& image : closed) {
        VYN_LOGI(LOGIC, "croped and close, frameId: %lld, timestamp: %lld, imageBuffer/tdataBuffer: %p",
                 static_cast<long long>(image.frameId), static_cast<long long>(image.timestamp), image.imageBuffer);
        VYN_BUFFER_RELEASE(std::exchange(image.imageBuffer, nullptr));
    }
    if (closed.empty() || !m_dataCallback) return;
    std::vector<callback_data_t> result(1);
    result.front().pInputImages = &closed;
    m_dataCallback(CALLBACK_MSG_RELEASE_IMAGES, result, nullptr, {});
}

// Cameras deliver 10-bit samples in the high bits, algorithms want them in the low ones.
void VYNCaptureManager::covertMSB2LSB(uint32_t format, AHardwareBuffer* buffer) {
    if (is10Bit(format) && alignSamples(buffer, false)) VYN_LOGI(LOGIC, "convert 10bit MSB to LSB for pictral");
}

bool VYNCaptureManager::needGetSharpness(PictralData* data) {
    constexpr int kScenesWithout[] = {13, 30};
    const int scene = data->param("capture_scene", 0);
    const bool isNeeded =
        !data->param("burst_shot", false) && data->frameNum != 1 &&
        std::find(std::begin(kScenesWithout), std::end(kScenesWithout), scene) == std::end(kScenesWithout);
    if (!isNeeded) VYN_LOGI(LOGIC, "scene = %d , no need get sharpness", scene);
    return isNeeded;
}

std::string VYNCaptureManager::scoreFrame(const KV& params, const image_info_t& image) {
    const RecordPtr frame = makeRecord(&m_vendorTagMap);
    takeParams(*frame, params);
    frame->frameNum = getCaptureFrameNum(frame.get());
    VYNRefFrameSelector* const selector = getRefFrameSelector();
    if (!image.imageBuffer || isCompanionRole(image.role) || !selector || !needGetSharpness(frame.get())) return "0";
    VYNBufferInfo slot{};
    slot.role = image.role;
    slot.imageBuffer = image.imageBuffer;
    slot.frameId = image.frameId;
    slot.timestamp = image.timestamp;
    return formatText("%.9g", selector->getSharpness(slot));
}

// ---- metadata

bool VYNCaptureManager::needBackupMetadata(PictralData* data, int, int) {
    return data->param("need_call_add_frame", true);
}

void VYNCaptureManager::backupMetadata(PictralData* to, int toIndex, PictralData* from, int fromIndex, bool deferred) {
    if (!to || !from) {
        VYN_LOGW(LOGIC, "srcParams(%p) or dstParams(%p) is nullptr", from, to);
        return;
    }
    const bool copy = needBackupMetadata(from, 0, 0) && !deferred;
    if (camera_metadata* metadata = from->logicMetadata[fromIndex])
        backup(to->logicMetadata[toIndex], metadata, copy);
    else
        VYN_LOGW(LOGIC, "srcParams logicMetadata[%d/%d] is nullptr, backup logicMetadata fail", fromIndex,
                 from->frameNum);
    if (camera_metadata* metadata = from->physicMetadata[fromIndex])
        backup(to->physicMetadata[toIndex], metadata, copy);
    else
        VYN_LOGW(LOGIC, "srcParams physicMetadata[%d/%d] is nullptr, backup physicMetadata fail", fromIndex,
                 from->frameNum);
}

void VYNCaptureManager::releaseBackupedMetaData(PictralData* data) {
    if (!needBackupMetadata(data, 0, 0)) return;
    for (int i = 0; i < std::min(data->frameNum, kMaxInputFrames); ++i) {
        VYN_LOGI(LOGIC, "[%d/%d]: logicMetadata: %p", i, data->frameNum, data->logicMetadata[i]);
        VYN_FREE(std::exchange(data->logicMetadata[i], nullptr));
        VYN_LOGI(LOGIC, "[%d/%d]: physicMetadata: %p", i, data->frameNum, data->physicMetadata[i]);
        VYN_FREE(std::exchange(data->physicMetadata[i], nullptr));
    }
}

// Self-portraits with the rear camera are mirrored, which turns their orientation around.
void VYNCaptureManager::updateOrientation(PictralData* frame, PictralData* capture, camera_metadata* metadata,
                                          camera_metadata* staticMetadata) {
    if (!capture || !metadata || !staticMetadata) return;
    const void* mirror = nullptr;
    size_t count = 0;
    if (!VYNJsonParser::getJsonMetadata("com.kelmar.rear.self.mirror", &mirror, &count, "")) {
        VYN_LOGE(LOGIC, "get com.kelmar.rear.self.mirror fail");
        return;
    }
    int32_t jpeg = 0, sensor = 0;
    const bool isKnown =
        VYNMetadata::getRecord(metadata, ANDROID_JPEG_ORIENTATION, &jpeg, sizeof jpeg) == sizeof jpeg &&
        VYNMetadata::getRecord(staticMetadata, ANDROID_SENSOR_ORIENTATION, &sensor, sizeof sensor) == sizeof sensor;
    if (!isKnown || *static_cast<const int32_t*>(mirror) != 1) {
        VYN_LOGE(LOGIC, "get meta data ORIENTATION fail");
        return;
    }
    VYN_LOGI(LOGIC, "origin orientation: %d", jpeg);
    const int32_t turned = (sensor + 540 - (jpeg - sensor + 360) % 360) % 360;
    for (camera_metadata* target :
         {capture->logicMetadata[std::max(capture->frameNum, 1) - 1], frame->logicMetadata[0]})
        if (target) VYNMetadata::setMetadata(target, ANDROID_JPEG_ORIENTATION, &turned, 1);
    VYN_LOGI(LOGIC, "turn to orientation: %d", turned);
}

}  // namespace android
