// What a turbo-fusion burst is, in the library's numbers.

#include "reference/select/TurboSelection.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/InputSlots.h"
#include "reference/select/BurstNumbers.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <initializer_list>
#include <iterator>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::TurboSelection;

bool isOneOf(int value, std::initializer_list<int> values) {
    return std::find(values.begin(), values.end(), value) != values.end();
}

// A list of the configuration with an entry for each capture mode.
bool isSetForMode(const char* key, VYNCapMode mode) {
    const auto values = VYNJsonParser::getInts(key, "");
    if (values.empty()) VYN_LOGD(LOGIC, "get json data %s failed, count: %d", key, 0);
    return mode >= 0 && static_cast<size_t>(mode) < values.size() && values[mode] != 0;
}

// The first value of a sensor's entry.
bool readSensorValue(const char* key, const std::string& sensor, int32_t& out) {
    const auto values = VYNJsonParser::getInts(key, sensor);
    if (!values.empty()) out = values[0];
    return !values.empty();
}

// The same with a line in the log that begins with the label.
void readTuning(const char* key, const std::string& sensor, const char* label, int32_t& out) {
    if (readSensorValue(key, sensor, out))
        VYN_LOGI(LOGIC, "%s%d", label, out);
    else
        VYN_LOGW(LOGIC, "%s is null", key);
}

}  // namespace

Selection::Faces::~Faces() {
    for (const GrfFaces& faces : each) VYN_FREE(faces.rects);
    VYN_FREE(single.rects);
    VYN_LOGI(LOGIC, "Release TurboFaceInfoMem mutipleFrameEnable is %d", ofEachFrame);
}

// ---- the sensor

void Selection::readSensorSettings() {
    sensorName = getSensorName(data.logicMetadata[0], data.pVendorTAG);
    if (sensorName.empty()) {
        VYN_LOGI(LOGIC, "com.kelmar.SensorName is null");
        sensorName = "imx586";
    }
    VYN_LOGI(LOGIC, "sensorName_const = %s", sensorName.c_str());
    settings.flickerMode = readFlickerMode();
    int32_t isFlickerSent = 0;  // told in the log only
    readTuning("com.kelmar.send.flickermode.arc.support", "",
               "com.kelmar.send.flickermode.arc.support:", isFlickerSent);

    int32_t isSupported = 0;
    readTuning("TR_SUPPORT_INPUT_MOTION_GLOBAL", sensorName, "TR_SUPPORT_INPUT_MOTION_GLOBAL:", isSupported);
    settings.isMotionInputSupported = isSupported != 0;
    readTuning("TR_FORCE_DATTIME_MOTTON_INPUT_MODE_NUMBER", sensorName,
               "TR_FORCE_DATTIME_MOTTON_INPUT_MODE_NUMBER:", settings.forcedMotionInputMode);
    readShadingSettings();
}

int Selection::readFlickerMode() const {
    constexpr int kNone = -1, kFlickerBracket = 37;
    const VYNVendorTagMap& tags = vendorTags(data.pVendorTAG);
    int value = VYNMetadata::getValue(data.logicMetadata[0], tags, "com.kelmar.aec.flickerIntensity", kNone);
    if (value != kNone) {
        VYN_LOGI(LOGIC, "flickerIntensity: %d", value);
    } else {
        value = VYNMetadata::getValue(data.logicMetadata[0], tags, "com.kelmar.aec.flickermode", 0);
        VYN_LOGI(LOGIC, "flickerMode: %d", value);
    }
    if (value == 1) return 1;
    return isOneOf(value, {2, 3}) && bracketMode == kFlickerBracket ? 3 : 0;
}

void Selection::readShadingSettings() {
    const auto read = [this](const char* key) {
        const auto values = VYNJsonParser::getInts(key, sensorName);
        std::copy_n(values.begin(), std::min(values.size(), std::size(settings.fixNums)), settings.fixNums);
        return !values.empty();
    };
    const int32_t* const nums = settings.fixNums;
    if (read("SHADING_TABLE_FIX_NUM_PARAM"))
        VYN_LOGI(LOGIC, "shadingTableFixNumParam fixNumEnable:%d, ev0FixNum:%d, evMinusFixNum:%d", nums[0], nums[1],
                 nums[2]);
    else
        VYN_LOGW(LOGIC, "SHADING_TABLE_FIX_NUM_PARAM is null");
    if (read("SN_SHADING_TABLE_FIX_NUM_PARAM"))
        VYN_LOGI(LOGIC, "SN shadingTableFixNumParam fixNumEnable:%d, ev0FixNum:%d, evMinusFixNum:%d, inputmode:%d",
                 nums[0], nums[1], nums[2], settings.inputMode);
}

// ---- the capture

Selection::CaptureFacts Selection::readCaptureFacts() const {
    CaptureFacts facts{};
    facts.aisState = params.get("ais_state", -1);
    facts.burstType = params.get("burst_capture_type", -1);
    facts.exposureFromApp = params.get("exposure_composition_from_app", 0);
    facts.globalEv = params.get("global_ev_value", 0);
    facts.isMotion = params.get("motion_capture_enable", 0) == 1;
    facts.isMotionBurst = facts.isMotion && params.get("multi_frame_burst_shot_support", false);
    facts.isFlickerBurst = params.get("burst_capture_is_flicker", 0) != 0;
    facts.is2Dol = is2DolCapture(featureType);
    facts.isNight = isOneOf(params.get("super_night_scene", 0), {2, 3});
    facts.isNightTriggerOff = isSetForMode("com.kelmar.vyn.support.disableNightSeTrigger.inputMode", data.capMode);
    facts.isNightSeOff =
        facts.isNight && facts.isNightTriggerOff &&
        (params.get("night_se_enable", 1) == 0 || vynGetDebugPropInt("com.kelmar.vyn.night.se.disable") != 0);
    facts.isFlashShot = VYNMetadata::getValue(data.logicMetadata[0], vendorTags(data.pVendorTAG),
                                              "com.qti.stats_control.is_flash_snapshot", 0) > 0;
    int32_t canModify = 0;
    readTuning("TURBOFUSIONFAST_SUPORT_MODIFY_INPUTMODE", sensorName, "SupportTFFModifyInputMode is ", canModify);
    facts.canModifyInputMode = canModify != 0;
    return facts;
}

void Selection::decideInputMode() {
    const CaptureFacts facts = readCaptureFacts();
    settings.isDualExposure =
        isOneOf(featureType, {FEATURE_TYPE_TR2D, FEATURE_TYPE_TRIZ2D, FEATURE_TYPE_TRFB2D, FEATURE_TYPE_TRIZ2DQBC});
    settings.inputMode = inputModeOfBracket(facts);
    settings.inputMode = inputModeOfAisState(facts);
    settings.algMode = algModeOf(facts);
    if (data.capMode == CAP_MODE_PORTRAIT || vynGetDebugPropInt("persist.vendor.kelmar.turbohdr.bokeh.debug") != 0)
        settings.inputMode = inputModeOfPortrait(facts);
    VYN_LOGI(LOGIC,
             "pGetTurboHDRBaseIndex: %p, bracketMode: %d, inputMode: %d, supportDisNightTriInputMode: %d, "
             "isNightScene: %d, night_se_enable: %d, nightSeDisable: %d\n",
             reinterpret_cast<void*>(library.pGetBaseFrameIndexHdr), bracketMode, settings.inputMode,
             facts.isNightTriggerOff, facts.isNight, params.get("night_se_enable", 1),
             vynGetDebugPropInt("com.kelmar.vyn.night.se.disable"));
}

int Selection::inputModeOfBracket(const CaptureFacts& facts) const {
    switch (bracketMode) {
        case 0:
            if (facts.burstType == kBurst) return facts.isFlickerBurst && facts.is2Dol ? 25 : 24;
            return facts.isMotionBurst ? 24 : facts.isMotion ? 15 : 0;
        case 25:
        case 34: {
            const bool isExposed = facts.isNight && facts.exposureFromApp != 0 && facts.isNightTriggerOff;
            return facts.isNightSeOff || isExposed ? 18 : 2;
        }
        case 26:
            return facts.canModifyInputMode ? 4 : 3;
        case 27:
            if (facts.canModifyInputMode) return 4;
            return facts.isMotionBurst ? 24 : facts.isMotion ? 15 : 3;
        case 29:
        case 30:
            return 1;
        case 31:
            if (settings.forcedMotionInputMode != -1) return settings.forcedMotionInputMode;
            return settings.isMotionInputSupported ? 15 : 3;
        case 32:
            return facts.isFlashShot || facts.exposureFromApp != facts.globalEv ? 2 : 0;
        case 36:
            return 15;
        case kFlashBracket:
            return facts.isNight ? 0 : 2;
        default:
            return 0;
    }
}

int Selection::inputModeOfAisState(const CaptureFacts& facts) {
    switch (facts.aisState) {
        case 7:
            releaseLastBuffer(&data, releasedBytes, masterNum);
            return 11;
        case 8:
            if (facts.burstType != kBurst && !facts.isMotionBurst) return 10;
            return facts.isFlickerBurst && facts.is2Dol && settings.flickerMode >= 1 ? 25 : 24;
        case 9:
            return 13;
        case 10:
            return 12;
        case 11:
        case 12:
            return 2;
        default:
            return settings.inputMode;
    }
}

int Selection::inputModeOfPortrait(const CaptureFacts& facts) const {
    if (bracketMode == 34) return 28;
    if (facts.isNight) return bracketMode == 29 ? 23 : 14;
    if (settings.isDualExposure && facts.aisState == 8) return 16;
    if (settings.isDualExposure && facts.aisState == 7) return 17;
    return 4;
}

int Selection::algModeOf(const CaptureFacts& facts) const {
    if (bracketMode == kFlashBracket) return facts.isNight ? 13 : 12;
    return isOneOf(featureType, {FEATURE_TYPE_TRFB2D, FEATURE_TYPE_TRFLQBC}) ? 5 : 0;
}

// ---- faces, exposures, camera

void Selection::readFaces() {
    faces.ofEachFrame = isSetForMode("com.kelmar.vyn.support.mutipleframeface", data.capMode);
    if (faces.ofEachFrame) {
        VYN_LOG_AS(INFO, LOGIC, "prepareTurboFaceInfo", "set mutiple frame face");
        for (int i = 0; i < std::min(inputCount(data), kRecorded); ++i) getFaceInfo(&data, &faces.each[i], i);
        settings.faceCount = faces.each[0].count;
    } else {
        VYN_LOG_AS(INFO, LOGIC, "prepareTurboFaceInfo", "set single frame face, metaindex %d", data.metaIndex);
        getFaceInfo(&data, &faces.single, data.metaIndex);
        settings.faceCount = faces.single.count;
    }
}

void Selection::readEvList() {
    int32_t(&evs)[kMaxInputFrames] = settings.evs;
    params.getArray("input_ev_list:", evs, kRecorded);
    if (VYNJsonParser::getJsonValue("com.kelmar.livephoto.rematchEV.enable", 1, "") != 0 &&
        params.get("livephoto_enable", 0) != 0)
        rematchFrameEV(&data, evs, settings.faceCount);
    if (settings.isDualExposure) spreadOverPairs(evs, masterNum, inputCount(data), featureType == FEATURE_TYPE_TRFB2D);
    std::copy_n(evs, kRecorded, rawInfo.ev);
    for (int i = 0; i < kRecorded; ++i) VYN_LOGD(LOGIC, "rawInfo.i32EV[%d]: %d", i, rawInfo.ev[i]);
}

void Selection::readCameraMode() {
    constexpr int kUsualOperation = 0x8011, kBokehOperation = 0x8030;
    cameraState = isOneOf(params.get("super_night_scene", 0), {3, 4}) ? 1 : 2;
    if (readSensorValue("NIGHT_SCENE_CAMERA_MODE_V7", sensorName, cameraMode))
        VYN_LOGD(LOGIC, "camera_mode =%d camera_state =%d", cameraMode, cameraState);
    else
        VYN_LOGW(LOGIC, "sensor %s : camera mode not config !!!", sensorName.c_str());

    const bool isZoomedBokeh = isQcomPlatform() && featureType == FEATURE_TYPE_TR &&
                               params.get("operation_mode", kUsualOperation) == kBokehOperation &&
                               VYNJsonParser::getJsonValue("com.kelmar.vyn.support.bokeh2x.binning", 0, "") == 0;
    if (isZoomedBokeh || isOneOf(featureType, {FEATURE_TYPE_TRIZ, FEATURE_TYPE_TRIZ2D})) {
        if (readSensorValue("IZOOM_CAMERA_MODE_V7", sensorName, cameraMode))
            VYN_LOGI(LOGIC, "sensor %s : izoom camera mode : %d", sensorName.c_str(), cameraMode);
        else
            VYN_LOGW(LOGIC, "sensor %s : izoom camera mode not config !!!", sensorName.c_str());
    } else if (isOneOf(featureType, {FEATURE_TYPE_TRIZQBC, FEATURE_TYPE_TRIZ2DQBC, FEATURE_TYPE_TRNZSL_IZQBC})) {
        if (readSensorValue("IZOOM_QBC_CAMERA_MODE_V7", sensorName, cameraMode))
            VYN_LOGI(LOGIC, "sensor %s : izoom qbc camera mode : %d", sensorName.c_str(), cameraMode);
        else
            VYN_LOGW(LOGIC, "sensor %s : izoom qbc camera mode not config !!!", sensorName.c_str());
    }
}

}  // namespace android
