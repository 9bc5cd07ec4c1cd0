// How one frame of a turbo-fusion burst was taken, as the base-frame library wants to know it.

#include "reference/select/TurboSelection.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "model/CaptureKind.h"
#include "model/ExposureFunctions.h"
#include "model/InputSlots.h"
#include "model/PixelFormats.h"
#include "reference/select/BurstNumbers.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>
#include <iterator>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::TurboSelection;

// Numbers of raw formats come in groups of four, one for each place of red: first, second, third, last.
constexpr int kPacked = 3329, kUnpacked = 3337, kUnpackedWide = 3345;
// Quad counterparts of the groups above. rawFormatOf moves between groups by adding the distance
// of their starts, which keeps the place of red.
constexpr int kPackedQuad = 4369, kUnpackedQuad = 4373, kUnpackedWideQuad = 4389;

bool isIn(int format, int group) { return format >= group && format < group + 4; }

// First configured number for the sensor, or def when the list is missing or empty.
int32_t firstOf(const char* key, const std::string& sensor, int32_t def) {
    const auto values = VYNJsonParser::getInts(key, sensor);
    return values.empty() ? def : values[0];
}

// Turns the HDR EV into a gain, six steps to a factor of two: an adjusted EV of 12 gives 4. A
// missing tag gives 1, which changes nothing. The sentinel is far below real EVs, so EV 0 still
// counts as present.
float darkBoostGainOf(const FrameTags& frame) {
    constexpr float kNone = -1e9f;
    float ev = VYNMetadata::getValue(frame.metadata, frame.tags, "com.qti.stats_control.hdr_EV_Plus", kNone);
    if (ev == kNone) {
        VYN_LOGW(LOGIC, "get 'com.qti.stats_control.hdr_EV_Plus' is null !");
        return 1;
    }
    ev = adjustEvValue(ev);
    const float gain = std::exp2(ev / 6);
    VYN_LOGI(LOGIC, "get HDR EV_Plus: %f, darkBoostGain: %f", ev, gain);
    return gain;
}

}  // namespace

// Fills the shared rawInfo for one frame. Input 0 must come first, since prepareCapture sets the
// format, white balance and switches that later frames reuse. Within a frame the exposure is read
// before total gain and black level, which are computed from it.
void Selection::prepareTurboFusionRawInfo(int slot, int input) {
    const FrameTags frame{data.logicMetadata[slot], vendorTags(data.pVendorTAG)};
    if (input == 0) prepareCapture(slot);

    float black[4]{};
    void* levels = nullptr;
    size_t count = 0;
    VYNMetadata::getMetadata(frame.metadata, ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL, &levels, &count);
    // Levels are accepted just as a set of four, one per channel. If they are missing once, the
    // fixed level is used from then on.
    if (settings.gDynamicObEnable && levels && count == 4) {
        std::copy_n(static_cast<const float*>(levels), 4, black);
        VYN_LOGD(LOGIC, "dynamicBlackLevel is %f, %f, %f, %f, count is %zu, gDynamicObEnable is %d", black[0], black[1],
                 black[2], black[3], count, settings.gDynamicObEnable);
    } else {
        VYN_LOGD(LOGIC, "%s",
                 settings.gDynamicObEnable ? "get android.sensor.dynamicBlackLevel error" : "ob is fixed by json");
        settings.gDynamicObEnable = false;  // for the rest of the capture, too
    }

    prepareEachFrameRawInfo(rawInfo, slot);
    getTurboShadingTable(rawInfo, slot, input);
    rawInfo.expIndex = 100;
    rawInfo.totalGain = rawInfo.sensorGain * rawInfo.ispGain;

    constexpr float kScale = 16, kUsualLevel = 64;
    // Levels are scaled by 16: the usual 64 becomes 1024, a measured 66 becomes 1056.
    for (int i = 0; i < 4; ++i)
        rawInfo.blackLevel[i] = saturate<int32_t>(kScale * (settings.gDynamicObEnable ? black[i] : kUsualLevel));
    // The table replaces the value above when the level is fixed, or for darker frames of sensors
    // configured for that. If the table has no matching entry, the value above remains.
    if (!settings.gDynamicObEnable || (settings.dynamicEvObEnable && evOf(rawInfo, input) < 0))
        getTurboHdrOb(rawInfo, frame);

    // darkBoostGain and cct have kRecorded entries; later slots are not recorded.
    if (slot < kRecorded) {
        settings.darkBoostGain[slot] = darkBoostGainOf(frame);
        const auto temperature = frame.find<int32_t>("com.kelmar.pf.colortemperature");
        settings.cct[slot] = static_cast<float>(temperature.value_or(0));
        if (temperature)
            VYN_LOGI(LOGIC, "get cct: %f", settings.cct[slot]);
        else
            VYN_LOGI(LOGIC, "get com.kelmar.pf.colortemperature is null");
    }
    settings.sceneMode() = sceneModeOf(frame);
}

// What holds for the whole burst stands in its first frame.
void Selection::prepareCapture(int slot) {
    const FrameTags frame{data.logicMetadata[slot], vendorTags(data.pVendorTAG)};
    std::string sensor = getSensorName(frame.metadata, data.pVendorTAG);
    if (sensor.empty()) sensor = "imx766";
    const auto focus = VYNJsonParser::getInts("SCENE_GRF_CAMERA_FOCUS", sensor);
    if (!focus.empty()) selector.mGrfCameraFocus = focus[0];
    if (focus.empty())
        VYN_LOGI(LOGIC, "sensor %s : SCENE_GRF_CAMERA_FOCUS not config !!!", sensor.c_str());
    else
        VYN_LOGI(LOGIC, "gGrfCameraFocus: %d", focus[0]);
    constexpr int kFromCamera = 1;
    // A sensor without this setting uses the camera's measured levels. prepareTurboFusionRawInfo
    // may still switch that off.
    settings.gDynamicObEnable = firstOf("SENSOR_BLACK_LEVEL_ISDYNAMIC", sensor, kFromCamera) == kFromCamera;
    settings.dynamicEvObEnable = firstOf("SENSOR_EV_BLACK_LEVEL_SUPPORT", sensor, 0) != 0;
    if (settings.gDynamicObEnable)
        VYN_LOGD(LOGIC, "sensor %s : SENSOR_BLACK_LEVEL is DynamicObEnable From The HAL !!!", sensor.c_str());
    if (settings.dynamicEvObEnable)
        VYN_LOGD(LOGIC, "sensor %s : SENSOR_EV_BLACK_LEVEL is dynamicEvObEnable From The sensor's json file !!!",
                 sensor.c_str());
    std::fill_n(rawInfo.whiteLevel, 4, 4095);
    // Must be set before the white balance gains below, whose order depends on it.
    rawInfo.rawFormat = rawFormatOf(slot);

    // The search starts at 1, so the first frame is taken as a usual one. With six masters at EV
    // 0, 0, 0, 0, -12, -24 it stops at 4, and zslLastFrameIndex becomes 3. Without a darker frame
    // the index is counted back from frameNum: for 6 frames 4, or 3 with dual exposure. The EVs
    // must already be in rawInfo.
    int firstDarker = 1;
    while (firstDarker < masterNum && evOf(rawInfo, firstDarker) >= 0) ++firstDarker;
    settings.zslLastFrameIndex =
        firstDarker < masterNum ? firstDarker - 1 : data.frameNum - (settings.isDualExposure ? 3 : 2);
    VYN_LOGI(BLOCK, "zslLastFrameIndex: %d", settings.zslLastFrameIndex);

    float gains[4];
    // The camera gives the gains in the order red, two greens, blue; gainPlaces puts them in the
    // order of the raw pattern. An incomplete record leaves the earlier gains as they are.
    if (VYNMetadata::getRecord(frame.metadata, ANDROID_COLOR_CORRECTION_GAINS, gains, sizeof(gains)) == sizeof(gains))
        for (int i = 0; i < 4; ++i) rawInfo.wbGain[i] = gains[gainPlaces(rawInfo.rawFormat)[i]];
    rawInfo.enableLsc = firstOf("NIGHT_AI_PURERAW_ENABLE_LSC", sensor, static_cast<int32_t>(rawInfo.enableLsc));
    const auto orientation = frame.find<int32_t>(ANDROID_JPEG_ORIENTATION);
    settings.deviceOrientation = orientation.value_or(0);
    if (orientation)
        VYN_LOGI(LOGIC, "get device  orientation:%d ", *orientation);
    else
        VYN_LOGI(LOGIC, "get device  orientation is null!");

    // A missing lux index counts as 0 and therefore ends up in the first scene class below.
    const int lux = frame.luxIndex().value_or(0);
    VYN_LOGI(LOGIC, "previewLuxIndex: %d", lux);
    // Defaults that stay in force where the configuration has fewer than three values.
    float limits[] = {200, 300, 280};  // outdoor, indoor, night; the last one decides nothing
    const void* values = nullptr;
    size_t count = 0;
    if (VYNJsonParser::getJsonMetadata("TURBO_RAW_SCENE_MODE_PARAMETERS", &values, &count, sensor) && count > 0)
        std::copy_n(static_cast<const float*>(values), std::min(count, std::size(limits)), limits);
    else
        VYN_LOGW(LOGIC, "TURBO_RAW_SCENE_MODE_PARAMETERS is null");
    VYN_LOGI(LOGIC, "outdoorLux:%f, indoorLux:%f, nightLux:%f", limits[0], limits[1], limits[2]);
    const float brightness = static_cast<float>(lux);
    // Limits are inclusive. With the defaults, 150 gives mode 2, 250 gives 1 and 350 gives 3.
    settings.sceneMode() = brightness <= limits[0] ? 2 : brightness <= limits[1] ? 1 : 3;
}

// Builds the format number in three steps: the sensor's configured pattern, then the shift to
// quad, then the shift to packed. The quad test has to come before the packed one, because packed
// quad formats are reached from the unpacked quad group.
int Selection::rawFormatOf(int slot) const {
    constexpr int kOfPattern[] = {3337, 3340, 3338, 3339, 3347, 3346, 3345, 3348};
    std::string sensor = getSensorName(data.logicMetadata[slot], data.pVendorTAG);
    if (sensor.empty()) sensor = "imx766";
    const auto pattern = VYNJsonParser::getInts("NIGHT_SCENE_SENSOR_BAYER_PATTERN", sensor);
    int format = kUnpacked;
    // A sensor without a pattern gets 3337, a pattern outside 0 to 7 gets 3339.
    if (pattern.empty())
        VYN_LOGW(LOGIC, "sensor %s: bayer pattern not configured.", sensor.c_str());
    else
        format = pattern[0] >= 0 && pattern[0] < 8 ? kOfPattern[pattern[0]] : 3339;

    const bool isQuad = featureType == FEATURE_TYPE_TRIZQBC || featureType == FEATURE_TYPE_TRIZ2DQBC ||
                        featureType == FEATURE_TYPE_TRNZSL_IZQBC;
    // The distance between the groups keeps the offset inside them: 3338 becomes 4374, and 3346
    // becomes 4390.
    if (isQuad) format += isIn(format, kUnpacked) ? kUnpackedQuad - kUnpacked : kUnpackedWideQuad - kUnpackedWide;
    if (isRaw10Buffer(data.vynInputBuff[slot].imageBuffer)) {
        VYN_LOGI(LOGIC, "before: RawType=0x%x", format);
        // Format 3338 becomes 3330 here, which is outside the quad group, so the next line does
        // not shift it again. Quad format 4374 becomes 4370. The wide groups are left alone.
        if (isIn(format, kUnpacked)) format += kPacked - kUnpacked;
        if (isIn(format, kUnpackedQuad)) format += kPackedQuad - kUnpackedQuad;
        VYN_LOGI(LOGIC, "after: RawType=0x%x", format);
    }
    return format;
}

// Tells for a raw format which camera gain belongs at each of the four positions. Each row undoes
// itself when applied twice, as {1, 0, 3, 2} shows. An unknown format is treated as one with red
// last. The reference points to a static table and stays valid.
const int (&Selection::gainPlaces(int rawFormat))[4] {
    static constexpr int kPlaces[4][4] = {{0, 1, 2, 3}, {1, 0, 3, 2}, {2, 3, 0, 1}, {3, 2, 1, 0}};
    for (const int group : {kPacked, kUnpacked, kUnpackedWide, kPackedQuad, kUnpackedQuad, kUnpackedWideQuad})
        if (isIn(rawFormat, group)) return kPlaces[rawFormat - group];
    return kPlaces[3];
}

bool Selection::isRaw10Buffer(AHardwareBuffer* buffer) {
    VynBufferDesc desc;
    camVynBufferDesc(buffer, &desc);
    return desc.format == kRaw10;
}

// Fireworks need a way of their own.
int Selection::sceneModeOf(const FrameTags& frame) const {
    constexpr int kFireworks = 9, kChosenFireworks = 3, kFoundFireworks = 6;
    // The configured mode holds unless one of the two checks below finds fireworks. Either is
    // enough, and each works only while its own configuration switch is on.
    int sceneMode = settings.fixNums[RefFrameSelectParam::SCENE_MODE];
    const int chosen = VYNMetadata::getValue(frame.metadata, frame.tags, "com.kelmar.asd.ui.value", 0);
    if (VYNJsonParser::getJsonValue("com.kelmar.vyn.fireworks.scenemode.transmit", false, "") &&
        chosen == kChosenFireworks) {
        sceneMode = kFireworks;
        VYN_LOGI(LOGIC, "AISence: %d, sceneMode: %d", chosen, sceneMode);
    }
    const int found = VYNMetadata::getValue(frame.metadata, frame.tags, "com.kelmar.asd.scene.value", 0);
    VYN_LOGI(LOGIC, "aiSceneValue:%d", found);
    if (VYNJsonParser::getJsonValue("com.kelmar.scene.AIscenemode", 0, "") == 1 && found == kFoundFireworks) {
        sceneMode = kFireworks;
        VYN_LOGI(LOGIC, "gTurboHdrParam.scene_mode:%d", sceneMode);
    }
    return sceneMode;
}

// ---- black level

// From a table of sensitivities, the highest first.
void Selection::getTurboHdrOb(GrfRawInfo& info, const FrameTags& frame) const {
    std::string sensor = getSensorName(frame.metadata, data.pVendorTAG);
    if (sensor.empty()) {
        VYN_LOGI(LOGIC, "getAiNightAlgoMetaData SensorName is null");
        sensor = "s5kjn1pexa";
    }
    // Total gain 1 is ISO 100, so sensor gain 4 and ISP gain 5 give 2000.
    const int iso = saturate<int>(info.sensorGain * info.ispGain * 100);
    const int hasZoomTable = firstOf("TURBO_EV_OB_BINING_IZOOM_ENABLE", sensor, 0);
    VYN_LOGI(LOGIC, "sensor %s : TURBO_EV_OB_BINING_IZOOM_ENABLE is %d", sensor.c_str(), hasZoomTable);
    const bool isZoomed = featureType == FEATURE_TYPE_TRIZ || featureType == FEATURE_TYPE_TRIZQBC ||
                          featureType == FEATURE_TYPE_TRIZ2D || featureType == FEATURE_TYPE_TRIZ2DQBC;
    // The zoom table needs both the sensor's switch and a zoomed feature type.
    const auto table = VYNJsonParser::getInts(
        hasZoomTable != 0 && isZoomed ? "SUPER_NIGHT_OB_OFFSET_IZOOM" : "SUPER_NIGHT_OB_OFFSET", sensor);
    // The table holds pairs of sensitivity and level, and the first sensitivity below iso wins.
    // For 6400, 1040, 1600, 1030, 0, 1024 and ISO 2000 the level is 1030; at exactly 1600 it is
    // 1024. The order must stay descending, or a low entry would hide the higher ones. A last
    // value without partner is ignored.
    for (size_t i = 0; i + 1 < table.size(); i += 2) {
        if (table[i] >= iso) continue;
        std::fill_n(info.blackLevel, 4, table[i + 1]);
        VYN_LOGI(BLOCK, "ev0iso: %d, staticOb get blacklevel[%d]: %d", iso, 3, info.blackLevel[3]);
        return;
    }
}

// ---- exposure

void Selection::prepareEachFrameRawInfo(GrfRawInfo& info, int slot) {
    // measureExposures calls this with a cleared info, prepareTurboFusionRawInfo with the shared
    // one. A missing shutter, sensor gain or lux index therefore stays 0 in the first case and
    // keeps the previous frame's value in the second. A missing ISP gain becomes 1.
    const FrameTags frame{data.logicMetadata[slot], vendorTags(data.pVendorTAG)};
    info.shutter = frame.shutterMs().value_or(info.shutter);
    info.sensorGain = frame.sensorGain().value_or(info.sensorGain);
    info.ispGain = frame.ispGain().value_or(1);
    info.drcGain = frame.drcGain(settings.faceCount);
    info.luxIndex = frame.luxIndex().value_or(info.luxIndex);
    const auto exposures = frame.dolExposure();
    // Frames in full-size mosaic mode keep the plain values even in a dual-exposure capture.
    if (exposures && settings.isDualExposure && data.vynInputBuff[slot].sensorMode != kFullSizeMosaic)
        takeOneExposure(info, slot, *exposures);
    VYN_LOGI(BLOCK, "fSensorGain %f fISPGain: %f, fShutter: %f, fAdrcGain: %f, i32EV[%d]: %d", info.sensorGain,
             info.ispGain, info.shutter, info.drcGain, slot, evOf(info, slot));
}

// Replaces the frame's exposure by that of one of its parts. Bursts and motion captures choose by
// the buffer's hdrType and leave the EV alone; otherwise the parity of the slot decides, odd slots
// being the second of a pair, and the EV is stored too.
void Selection::takeOneExposure(GrfRawInfo& info, int slot, const DolExposureInfo& exposures) {
    FrameExposure frame{info.sensorGain, info.ispGain, info.shutter, info.drcGain, settings.evs[slot]};
    VYN_LOGI(BLOCK, "EV %d %s", frame.ev, exposures.toString().c_str());
    if (params.get("burst_capture_type", -1) == kBurst || params.get("motion_capture_enable", 0) != 0) {
        frame.takeByKind(exposures, data.vynInputBuff[slot].hdrType);
    } else {
        const bool isSecond = slot % 2 != 0;
        // Done before takeByPlace receives the frame, so the original DRC gain counts. Gain 2
        // gives -6 and gain 4 gives -12; the maximum keeps the value closest to zero, here -6. The
        // check for a positive gain is needed for the logarithm.
        if (isSecond && frame.ev == 0 && frame.drcGain > 0)
            settings.exposureReference = std::max(settings.exposureReference, -6 * std::log2(frame.drcGain));
        frame.takeByPlace(exposures, !isSecond, isSecond || params.get("ais_state", -1) == kOnlyShort);
        setEv(info, slot, frame.ev);
    }
    info.sensorGain = frame.sensorGain;
    info.ispGain = frame.ispGain;
    info.shutter = frame.shutterMs;
    info.drcGain = frame.drcGain;
}

// ---- lens shading

void Selection::getTurboShadingTable(GrfRawInfo& info, int defaultSlot, int input) {
    // The named values 15, 16, 17 and -1 are codes in the configuration, not slots. With
    // zslLastFrameIndex 3 and 8 inputs, 15 gives slot 3, 17 gives 4 and 16 gives 7, or 3 when half
    // of the inputs belong to a second camera. -1 means the frame's own slot. Other numbers are
    // taken as slots.
    constexpr int kColumns = 17, kLastBefore = 15, kLast = 16, kFirstAfter = 17, kDefault = -1;
    constexpr size_t kMostPoints = sizeof(info.lsc[0]) / sizeof(float);
    const int count = inputCount(data);
    int slot = 0;
    // Without this setting the table comes from slot 0 for the whole burst.
    if (settings.fixNums[RefFrameSelectParam::ENABLE] != 0) {
        slot =
            settings.fixNums[evOf(info, input) != 0 ? RefFrameSelectParam::OF_DARKER : RefFrameSelectParam::OF_USUAL];
        const bool hasSecondCamera = isAlgoEnabled(&data, ALGO_TYPE_BOKEH) || isAlgoEnabled(&data, ALGO_TYPE_FUSION);
        if (slot == kFirstAfter)
            slot = settings.zslLastFrameIndex + 1;
        else if (slot == kLast)
            slot = (hasSecondCamera ? count / 2 : count) - 1;
        else if (slot == kLastBefore)
            slot = settings.zslLastFrameIndex;
        if (slot == kDefault) slot = defaultSlot;
        // Limits configured numbers to existing inputs, since slot indexes the metadata arrays
        // below.
        slot = std::clamp(slot, 0, std::max(count - 1, 0));
    }
    VYN_LOGI(BLOCK, "get shading table frame index : %d", slot);

    void* map = nullptr;
    size_t values = 0;
    VYNMetadata::getMetadata(data.logicMetadata[slot], ANDROID_STATISTICS_LENS_SHADING_MAP, &map, &values);
    // Remembers whether the logical camera had the map; if not, the physical camera's metadata is
    // asked.
    const bool isLogic = map != nullptr;
    if (!isLogic)
        VYNMetadata::getMetadata(data.physicMetadata[slot], ANDROID_STATISTICS_LENS_SHADING_MAP, &map, &values);
    VYN_LOGI(LOGIC, "ANDROID_STATISTICS_LENS_SHADING_MAP count: %zu%s", values,
             isLogic ? "" : ", logicMeta lack the tags, use physicMeta");
    const size_t points = values / 4;
    // Without a map, or with one too large for a channel, the table already in info stays in use.
    if (!map || points > kMostPoints) return;
    // The map has four values per point: 884 values are 221 points, which at 17 columns make 13
    // rows.
    settings.lscRows = static_cast<int32_t>(points) / kColumns;
    std::fill_n(info.lscLength, 4, static_cast<int32_t>(points));
    const auto* gains = static_cast<const float*>(map);
    // The camera interleaves the four channels, the library wants them apart: value 5 goes to
    // channel 1, point 1. Rounding the limit down to a multiple of four drops an incomplete last
    // point.
    for (size_t i = 0; i < values / 4 * 4; ++i) info.lsc[i % 4][i / 4] = gains[i];
}

}  // namespace android
