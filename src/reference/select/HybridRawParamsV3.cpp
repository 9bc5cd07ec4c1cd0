// What the newer library that chooses among raw frames wants to know beside the older one: what is in the picture, how
// the camera moved, and how the light flickered.

#include "reference/select/HybridRawSelection.h"

#include <pictral/PictralData.h>
#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "image/CropTags.h"
#include "model/InputSlots.h"
#include "reference/select/BurstNumbers.h"

#include <pictral/PlatformFaceROIInfo.h>
#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cstring>
#include <iterator>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::HybridRawSelection;

RectBase edges(const VYNRECT& rect) { return {rect.left, rect.top, rect.left + rect.width, rect.top + rect.height}; }

void logFaces(const HybridRawFrame& frame, const VynBufferDesc& image) {
    for (int i = 0; i < frame.faceCount; ++i) {
        const RectBase& face = frame.faces[i];
        VYN_LOGI(LOGIC,
                 "faceInfo.resultROI[%d].faceRect.left=%d top=%d right=%d bottom=%d fdDimensionW=%d fdDimensionH=%d "
                 "oritation=%d",
                 i, face.left, face.top, face.right, face.bottom, image.width, image.height, frame.faceOrientation);
    }
}

void readGyro(const FrameTags& tags, HrGyro& gyro) {
    constexpr size_t kHead = offsetof(HrGyro, samples);
    const size_t bytes = VYNMetadata::getRecord(tags.metadata, tags.tags, "com.kelmar.camera.gyro.base.startOfExposure",
                                                &gyro, sizeof(gyro));
    if (bytes < kHead) {
        gyro = {};
        VYN_LOGE(LOGIC, "get com.kelmar.camera.gyro.base.startOfExposure failed");
        return;
    }
    VYN_LOGI(LOGIC, "activeNum: %d, frame_sof: %lld", gyro.count, static_cast<long long>(gyro.startOfExposure));
    const int present = static_cast<int>((bytes - kHead) / sizeof(HrGyro::Sample));
    gyro.count = std::clamp(gyro.count, 0, present);
    std::fill(gyro.samples + gyro.count, std::end(gyro.samples), HrGyro::Sample{});
}

void readFlicker(const FrameTags& tags, HybridRawMetadataV3& record) {
    const auto strongest = tags.find<int32_t>("com.kelmar.flickersensor.mag.max");
    const auto mode = tags.find<int32_t>("com.kelmar.aec.flickermode");
    record.flickerMagnitudeMax = strongest.value_or(0);
    record.flickerMode = mode.value_or(0);
    if (!strongest) VYN_LOGE(LOGIC, "com.kelmar.flickersensor.mag.max is nullptr");
    if (mode)
        VYN_LOGI(LOGIC, "com.kelmar.aec.flickermode is : %d", *mode);
    else
        VYN_LOGE(LOGIC, "com.kelmar.aec.flickermode is nullptr");
}

}  // namespace

int Selection::prepareHrPickFrameInputParamsV3(int index, HybridRawMetadataV3& record, const int32_t* evList,
                                               int64_t& shutterTimestamp) {
    if (!canDescribe(index)) return -1;
    HybridRawFrame& frame = record.frame;
    const FrameTags tags = tagsOf(index);
    const std::string sensor = sensorNameOf(index);
    VYN_LOGI(LOGIC, "com.kelmar.SensorName: %s", sensor.c_str());
    const auto motion = tags.find<int32_t>("com.qti.stats_control.motion_detected");
    if (motion)
        VYN_LOGE(LOGIC, "motion_detected: %d", *motion);
    else
        VYN_LOGE(LOGIC, "get 'com.qti.stats_control.motion_detected' is null !");
    record.motionDetected = motion.value_or(-1);

    hybridrawGetFaceInfo(record, index);
    const auto sensorGain = tags.sensorGain(), ispGain = tags.ispGain(), shutter = tags.shutterMs();
    if (!sensorGain) VYN_LOGE(LOGIC, "ANDROID_SENSOR_SENSITIVITY and com.kelmar.rawhdr.sensor.gain is null");
    if (!shutter) VYN_LOGE(LOGIC, "ANDROID_SENSOR_EXPOSURE_TIME is null");
    if (!ispGain)
        VYN_LOGE(LOGIC, "ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST and com.kelmar.rawhdr.isp.digital.gain is null");
    frame.sensorGain = sensorGain.value_or(0);
    frame.ispGain = ispGain.value_or(0);
    frame.shutterMs = shutter.value_or(0);
    frame.drcGain = tags.drcGain(frame.faceCount);
    VYN_LOGI(LOGIC, "ispGain %f", frame.ispGain);
    VYN_LOGI(LOGIC, "get aDrcGain: %f", frame.drcGain);

    describeSensor(frame, sensor);
    const RawType rawType = hybridrawGetRawType(sensor, {FEATURE_TYPE_HRIZQ, FEATURE_TYPE_HRQB, FEATURE_TYPE_HRIZMQBC,
                                                         FEATURE_TYPE_HR10XQBC, FEATURE_TYPE_HRIZM2D_QBC});
    frame.rawType = rawType.number;
    frame.patternType = hybridrawGetPatternType(rawType.number);
    frame.bitDepth = hybridrawGetImageBitDepth(rawType.number);
    record.livePhotoMode = params.get("livephoto_enable", 0) != 0 ? 2 : 1;
    VYN_LOGI(LOGIC, "rawFormat:%d patternType:%d imageBitDepth:%d livephotoMode:%d", frame.rawType, frame.patternType,
             frame.bitDepth, record.livePhotoMode);
    describeSensorMode(frame, index, rawType.isQuad);

    const int burstType = params.get("burst_capture_type", -1), motionCapture = params.get("motion_capture_enable", 0);
    const bool hasBothExposures =
        motionCapture != 0 && VYNJsonParser::getJsonValue("com.kelmar.motioncapture.2exp.support", 0, "") != 0;
    const bool isFirstOfPair =
        index + 1 < inputCount(data) && data.vynInputBuff[index + 1].frameId == data.vynInputBuff[index].frameId;
    frame.ev = evList[index];
    takeOneExposure(frame, index, hasBothExposures || burstType == kBurst, isFirstOfPair);
    evs[index] = frame.ev;
    frame.totalGain = static_cast<float>(saturate<int>(frame.sensorGain * frame.ispGain * 100));

    frame.captureMode = hybridrawGetCaptureModeV3();
    VYN_LOGI(LOGIC, "hybridrawGetCaptureMode: %d", frame.captureMode);
    const int bracketMode = params.get("decision_bracket_mode", 0);
    VYN_LOGI(LOGIC, "bracketMode: %d isProfMode:%d", bracketMode, isProfMode);
    frame.inputMode =
        isProfMode ? hybridRawGetBracketModeProfV3(featureType, bracketMode) : hybridRawGetBracketModeV3(bracketMode);
    record.shutterLag = hybridRawGetShutterLag(index);
    VYN_LOGI(LOGIC, "bracketMode: %d, inputMode:%d shutterLag:%d", bracketMode, frame.inputMode, record.shutterLag);

    if (const auto touched = tags.find<int64_t>("com.kelmar.camera.touchDown.timestamp")) {
        shutterTimestamp = *touched;
        VYN_LOGI(LOGIC, "get shutterTimestamp: %llu", static_cast<unsigned long long>(shutterTimestamp));
    } else {
        VYN_LOGI(LOGIC, "get shutterTimestamp null");
    }
    readGyro(tags, record.gyro);
    if (const auto skew = tags.find<int64_t>(static_cast<uint32_t>(ANDROID_SENSOR_ROLLING_SHUTTER_SKEW))) {
        record.rollingShutterSkew = *skew;
        VYN_LOGI(LOGIC, "estoc time: %lld", static_cast<long long>(*skew));
    } else {
        VYN_LOGE(LOGIC, "get estoc time failed");
    }
    readFlicker(tags, record);
    record.burstCaptureType = motionCapture == 1 ? kBurst : burstType;
    record.zoomRatio = static_cast<float>(params.get("zoom_display_ratio", -1.0));
    VYN_LOGI(LOGIC, "ui zoom ratio:%f flickerMagMax:%d, burstCaptureType:%d motionCaptureEnable:%d", record.zoomRatio,
             record.flickerMagnitudeMax, record.burstCaptureType, motionCapture);
    frame.luxIndex = tags.luxIndex().value_or(frame.luxIndex);
    VYN_LOGI(LOGIC, "get LuxIndex: %d", frame.luxIndex);
    return 0;
}

// ---- faces and objects

// The camera's newer tags tell places of the frame itself.
void Selection::hybridrawGetFaceInfo(HybridRawMetadataV3& record, int index) const {
    HybridRawFrame& frame = record.frame;
    const FrameTags tags = tagsOf(index);
    const VynBufferDesc image = inputDesc(data, index);
    const auto read = [&](const char* name, auto& out) {
        return VYNMetadata::getRecord(tags.metadata, tags.tags, name, &out, sizeof(out)) > 0;
    };
    HalInputMultiObjects found;
    HalInputFaceROI ofFrame;
    if (read("com.kelmar.vyn.capture.HalInputMultiObjects", found)) {
        int faces = 0, objects = 0;
        for (uint32_t i = 0; i < std::min(found.count, HalInputMultiObjects::kObjects); ++i) {
            const int object = static_cast<int>(i);
            if (found.types[i] != HalInputMultiObjects::kFaceType)
                objects += fillMultiObject(record.objects, found, objects, object) == 0;
            else if (faces < static_cast<int>(std::size(frame.faces)))
                faces += fillFaceInfo(frame, found, faces, object) == 0;
        }
        frame.faceCount = faces;
        record.objects.count = static_cast<uint8_t>(objects);
        VYN_LOGI(LOGIC, "faceCount: %d objectCount:%d", faces, objects);
    } else if (read("com.kelmar.vyn.capture.HalInputFaceROI", ofFrame)) {
        VYN_LOGE(LOGIC, "get meta 'vyn.capture.HalInputMultiObjects' fail");
        frame.faceOrientation = static_cast<int32_t>(ofFrame.orientation);
        frame.faceCount = static_cast<int32_t>(std::min<uint32_t>(ofFrame.faceCount, std::size(frame.faces)));
        for (int i = 0; i < frame.faceCount; ++i) {
            const auto& face = ofFrame.resultROI[i].faceRect;
            frame.faces[i] = edges({face.left, face.top, face.width, face.height});
        }
    } else {
        VYN_LOGE(LOGIC, "get meta 'capture.HalInputFaceROI' fail");
        describeScaledFaces(frame, index);
    }
    logFaces(frame, image);
}

int Selection::fillFaceInfo(HybridRawFrame& faces, const HalInputMultiObjects& found, int face, int object) {
    if (face < 0 || face >= static_cast<int>(std::size(faces.faces))) {
        VYN_LOGE(LOGIC, "faceCount:%d", face);
        return -1;
    }
    faces.faceOrientation = found.faceOrientation;
    const RectBase& rect = faces.faces[face] = edges(found.objects[object].face);
    VYN_LOGI(LOGIC, "com.kelmar.vyn.capture.HalInputMultiObjects count:%d rec:%d %d %d %d", face, rect.left, rect.top,
             rect.right, rect.bottom);
    return 0;
}

int Selection::fillMultiObject(HrObjects& objects, const HalInputMultiObjects& found, int record, int object) {
    if (record < 0 || record >= static_cast<int>(std::size(objects.objects))) {
        VYN_LOGE(LOGIC, "objectCount:%d", record);
        return -1;
    }
    static_assert(sizeof(objects.header) == sizeof(found.head) && sizeof(objects.header2) == sizeof(found.scene));
    memcpy(objects.header, found.head, sizeof(objects.header));
    memcpy(objects.header2, found.scene, sizeof(objects.header2));
    const HalInputMultiObjects::Object& from = found.objects[object];
    const VYNRECT& rect = from.rect;
    objects.objects[record] = {from.values[1],
                               found.types[object],
                               from.values[2],
                               from.values[0],
                               {rect.left, rect.top, rect.width, rect.height}};
    VYN_LOGI(LOGIC, "com.kelmar.vyn.capture.HalInputMultiObjects count:%d type:%d rec:%d %d %d %d", record,
             found.types[object], rect.left, rect.top, rect.width, rect.height);
    return 0;
}

}  // namespace android
