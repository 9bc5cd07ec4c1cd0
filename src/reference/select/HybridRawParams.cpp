// How the frames of a hybrid-raw burst were taken, in the numbers of the libraries that choose among them.

#include "reference/select/HybridRawSelection.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "image/CropTags.h"
#include "model/CameraMap.h"
#include "model/InputSlots.h"
#include "reference/select/BurstNumbers.h"

#include <pictral/PlatformFaceROIInfo.h>
#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <iterator>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::HybridRawSelection;

// Numbers of mosaics come in groups of four, one for each place of red.
constexpr int kPlain10 = 11, kPlain12 = 27, kQuad10 = 31, kQuad12 = 35;

// A plain search; an empty list gives false.
bool isOneOf(int value, std::initializer_list<int> values) {
    return std::find(values.begin(), values.end(), value) != values.end();
}

// The place of red in a group, by the platform's number of a colour filter.
constexpr int kOfColourFilter[] = {0, 2, 1, 3};

// A mosaic of that filter keeps its number when it has 10 bits.
int withFilter(int rawType, int filter, int of10Bits, int of12Bits) {
    // The filter is used as an index without a check, so the caller has to make sure that it is
    // below 4.
    const int place = kOfColourFilter[filter];
    // With filter 1 the place is 2, so for the plain groups 13 stays 13 and any other number
    // becomes 27 + 2 = 29.
    return rawType == of10Bits + place ? rawType : of12Bits + place;
}

}  // namespace

// ---- the sensor

std::string Selection::sensorNameOf(int index) const {
    // The name is the key for the sensor's configured values, so a frame that has none gets a
    // default name rather than an empty one.
    std::string name = getSensorName(data.logicMetadata[index], data.pVendorTAG);
    if (!name.empty()) return name;
    VYN_LOGE(LOGIC, "com.kelmar.SensorName is NULL");
    return "imx586";
}

// A light view that keeps a pointer to the frame's metadata and a reference to the vendor tags, so
// both have to outlive it.
FrameTags Selection::tagsOf(int index) const { return {data.logicMetadata[index], vendorTags(data.pVendorTAG)}; }

// Finds the number of the mosaic in two stages: first from the pattern configured for the sensor,
// then, where the configuration asks for it, from the platform's colour filter tag. The feature
// types in quadTypes decide whether a quad number is possible, so two callers can get different
// numbers for the same sensor.
Selection::RawType Selection::hybridrawGetRawType(const std::string& sensorName,
                                                  std::initializer_list<int> quadTypes) const {
    // Indexed by the configured pattern. The first four entries are 10-bit numbers and the last
    // four 12-bit ones, so pattern 4 gives 28, or 36 for a quad.
    constexpr int kOfPattern[] = {11, 14, 13, 12, 28, 29, 27, 30};
    constexpr int kQuadOfPattern[] = {31, 34, 33, 32, 36, 37, 35, 38};
    const char* const sensor = sensorName.c_str();
    const auto kind = VYNJsonParser::getInts("SENSOR_BAYER_PATTERN_TYPE", sensorName);
    const auto pattern = VYNJsonParser::getInts("NIGHT_SCENE_SENSOR_BAYER_PATTERN", sensorName);
    // A sensor without a configured kind is never taken for a quad.
    const bool canBeQuad = !kind.empty() && kind[0] == 1 && isOneOf(featureType, quadTypes);

    RawType type;
    if (kind.empty()) VYN_LOGW(LOGIC, "sensor %s : bayer pattern type not config !!!", sensor);
    if (pattern.empty()) {
        VYN_LOGW(LOGIC, "sensor %s : bayer pattern not config !!!", sensor);
    } else {
        type.isQuad = canBeQuad;
        // A pattern outside 0 to 7 would read past the tables, so the number then stays what
        // RawType starts with.
        if (pattern[0] >= 0 && pattern[0] < 8) type.number = (canBeQuad ? kQuadOfPattern : kOfPattern)[pattern[0]];
    }

    // The colour filter counts only when the configuration has exactly 1 here. Otherwise the
    // configured pattern is the result, even if it gave no number.
    if (VYNJsonParser::getJsonValue("USE_ANDROID_SENSOR_COLOR_FILTER", 0, sensorName) != 1) return type;
    uint8_t filter;
    // No bytes means that the tag was not found, and the type from the configuration stands.
    if (VYNMetadata::getRecord(data.staticMetadata, ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT, &filter, 1) == 0) {
        VYN_LOGE(LOGIC, "can't find tag: ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT");
        return type;
    }
    // The platform also knows arrangements beyond the four with red, green and blue in a 2x2
    // group. The table has no place for them, so they leave the number alone.
    if (filter < std::size(kOfColourFilter)) {
        type.number = withFilter(type.number, filter, kPlain10, kPlain12);
        if (canBeQuad) type.number = withFilter(type.number, filter, kQuad10, kQuad12);
    }
    // Covers a sensor without a configured pattern, for which isQuad has not been set above.
    type.isQuad |= canBeQuad;
    VYN_LOGI(LOGIC, "color filter arrangement: %d, rawType: %d", filter, type.number);
    return type;
}

// The place within a group of four, so 37 gives 37 - 35 = 2. A number outside all groups gives 0,
// the same as the first place in a group.
int Selection::hybridrawGetPatternType(int rawType) {
    for (const int group : {kPlain10, kPlain12, kQuad10, kQuad12})
        if (rawType >= group && rawType < group + 4) return rawType - group;
    return 0;
}

// Numbers 11 to 14 and 31 to 34 mean 10 bits, 27 to 30 and 35 to 38 mean 12. Any other number
// counts as 16 bits.
int Selection::hybridrawGetImageBitDepth(int rawType) {
    const auto isIn = [rawType](int group) { return rawType >= group && rawType < group + 4; };
    return isIn(kPlain10) || isIn(kQuad10) ? 10 : isIn(kPlain12) || isIn(kQuad12) ? 12 : 16;
}

// Fills the frame's configured numbers and also the member defaultAspectSize, which the crop code
// reads later. That member therefore belongs to the sensor described last.
void Selection::describeSensor(HybridRawFrame& frame, const std::string& sensorName) {
    const char* const sensor = sensorName.c_str();
    // Gives the first configured number, or 0 when there is none; the texts serve the log only.
    const auto read = [&](const char* key, const char* format, const char* otherwise) {
        const auto values = VYNJsonParser::getInts(key, sensorName);
        if (values.empty())
            VYN_LOGI(LOGIC, "sensor %s%s", sensor, otherwise);
        else
            VYN_LOGI(LOGIC, "sensor %s%s%d", sensor, format, values[0]);
        return values.empty() ? 0 : values[0];
    };
    frame.cameraMode = read("HR_SUPPROT_CAMERA_MODE", " : cameraMode:", " : use idle raw");
    frame.sensorId = read("HR_SUPPROT_SENSOR_ID_MODE", " sensorID:", "");
    frame.modelId = read("HR_SUPPROT_MODEL_ID_MODE", " modelID:", "");

    const auto size = VYNJsonParser::getInts("HYBRID_RAW_10X_QBC_DEFAULT_ASPECT_SIZE", sensorName);
    // Reset first, so that a sensor without a configured size does not inherit that of the one
    // before.
    defaultAspectSize = {};
    // Both numbers have to be above zero, because a negative one would become a huge size in the
    // unsigned fields.
    if (size.size() >= 2 && size[0] > 0 && size[1] > 0)
        defaultAspectSize = {static_cast<uint32_t>(size[0]), static_cast<uint32_t>(size[1])};
    VYN_LOGI(LOGIC, "sensor %s width :%d height:%d", sensor, defaultAspectSize.width, defaultAspectSize.height);
}

// The order of the checks is the rule: the slot's own full-size mosaic goes before the feature
// type, and that goes before the kind of mosaic. A quad has mode 3, with a flag that is 0 for two
// feature types and 1 for the others.
void Selection::describeSensorMode(HybridRawFrame& frame, int index, bool isQuad) const {
    struct Mode {
        int mode, flag;
    };
    const auto find = [&]() -> Mode {
        if (data.vynInputBuff[index].sensorMode == kFullSizeMosaic) return {3, 0};
        if (featureType == FEATURE_TYPE_HRIZ || featureType == FEATURE_TYPE_HRIZM2D) return {2, 1};
        if (!isQuad) return {1, 0};
        return {3, featureType != FEATURE_TYPE_HRQB && featureType != FEATURE_TYPE_HR10XQBC};
    };
    const Mode found = find();
    frame.sensorMode = found.mode;
    frame.sensorModeFlag = found.flag;
}

// ---- one frame

bool Selection::canDescribe(int index) const {
    // The range is checked first, since index is used on the metadata below.
    if (index < 0 || index >= inputCount(data)) {
        VYN_LOGE(LOGIC, "index: %d is invalid. frameNum:%d", index, data.frameNum);
        return false;
    }
    // Both are needed: the frame's own metadata for gains and times, the static ones for the
    // colour filter.
    if (data.logicMetadata[index] && data.staticMetadata) return true;
    VYN_LOGE(LOGIC, "metaAddr: %p staticMetadata: %p, meta is NULL, return",
             static_cast<void*>(data.logicMetadata[index]), static_cast<void*>(data.staticMetadata));
    return false;
}

// These faces stand in places of the image in which they were found.
void Selection::describeScaledFaces(HybridRawFrame& frame, int index) const {
    const FrameTags tags = tagsOf(index);
    PlatformFaceROIInfo found;
    const size_t bytes =
        VYNMetadata::getRecord(tags.metadata, tags.tags, "com.kelmar.PlatformFaceROIInfoVYN", &found, sizeof(found));
    // Without the tag the frame's faces stay as they were.
    if (bytes == 0) {
        VYN_LOGE(LOGIC, "com.kelmar.PlatformFaceROIInfoVYN is null");
        return;
    }
    VYN_LOGI(LOGIC, "face info %p %zu ", static_cast<const void*>(tags.metadata), bytes);
    VYN_LOGI(LOGIC, "face_num _%d", found.faceCount);
    frame.faceOrientation = static_cast<int32_t>(found.orientation);
    // The tag's count is limited to the room in frame.faces, and the loop below runs up to this
    // limited number.
    frame.faceCount = static_cast<int32_t>(std::min<uint32_t>(found.faceCount, std::size(frame.faces)));

    const VynBufferDesc image = inputDesc(data, index);
    const bool isScaled = found.fdDimensionW >= 1 && found.fdDimensionH >= 1;
    // Without the size in which the faces were found they are taken as they are. For an image 4000
    // wide and faces found at 1000 the factor is 4.
    const float sx = isScaled ? static_cast<float>(image.width) / static_cast<float>(found.fdDimensionW) : 1;
    const float sy = isScaled ? static_cast<float>(image.height) / static_cast<float>(found.fdDimensionH) : 1;
    VYN_LOGI(LOGIC, "face scalex:%f , scaley:%f ", sx, sy);
    for (int i = 0; i < frame.faceCount; ++i) {
        const auto& face = found.resultROI[i].faceRect;
        // The tag has a corner and a size, the frame wants two corners. With factor 4, left 100
        // and width 50 give left 400 and right 4 * 50 + 400 = 600. The right side starts from the
        // converted left, so both agree.
        const auto left = saturate<uint32_t>(sx * static_cast<float>(face.left));
        const auto top = saturate<uint32_t>(sy * static_cast<float>(face.top));
        frame.faces[i] = {left, top, saturate<uint32_t>(sx * static_cast<float>(face.width) + static_cast<float>(left)),
                          saturate<uint32_t>(sy * static_cast<float>(face.height) + static_cast<float>(top))};
    }
}

namespace {

// Only logs. The case is chosen by the EV from before the change, since takeByPlace may have
// replaced it; a frame with a positive EV logs nothing.
void logPlace(const FrameExposure& before, const FrameExposure& after, bool isLong) {
    if (before.ev < 0)
        VYN_LOG_AS(INFO, LOGIC, "takeOneExposure", "2dol case psl ev-- frame");
    else if (before.ev == 0 && isLong)
        VYN_LOG_AS(INFO, LOGIC, "takeOneExposure", "2dol case long frame");
    else if (before.ev == 0)
        VYN_LOG_AS(INFO, LOGIC, "takeOneExposure",
                   "2dol case short frame, fAdrcGain %f, EVValue %f, rawInfo->i32EV[frameIndex] %d", before.drcGain,
                   -6 * std::log2(before.drcGain), after.ev);
}

}  // namespace

// Replaces the frame's exposure by its own part of the pair in the metadata. Returns false and
// leaves the frame as it is when there is no pair, when the burst does not use pairs, or when the
// slot holds a full-size mosaic.
bool Selection::takeOneExposure(HybridRawFrame& frame, int index, bool isByKind, bool isLong) const {
    const VYNBufferInfo& slot = data.vynInputBuff[index];
    VYN_LOGI(LOGIC, "isHR2Dol: %d sensorMode:%d", isHR2Dol, slot.sensorMode);
    const auto pair = tagsOf(index).dolExposure();
    if (!pair || !isHR2Dol || slot.sensorMode == kFullSizeMosaic) return false;
    VYN_LOGI(LOGIC, " DolExposureInfo EV %d %s", frame.ev, pair->toString().c_str());

    // The values have to stand in the order of the fields of FrameExposure.
    FrameExposure exposure{frame.sensorGain, frame.ispGain, frame.shutterMs, frame.drcGain, frame.ev};
    if (isByKind) {
        exposure.takeByKind(*pair, slot.hdrType);
    } else {
        // Kept for the log, which needs the EV and the gain from before the change.
        const FrameExposure before = exposure;
        // The last argument is true for frames with an odd index, and for all frames when only
        // short exposures are taken.
        exposure.takeByPlace(*pair, isLong, index % 2 != 0 || params.get("ais_state", -1) == kOnlyShort);
        logPlace(before, exposure, isLong);
    }
    frame.sensorGain = exposure.sensorGain;
    frame.ispGain = exposure.ispGain;
    frame.shutterMs = exposure.shutterMs;
    frame.drcGain = exposure.drcGain;
    frame.ev = exposure.ev;
    return true;
}

// Describes one frame for the library: exposure and faces first, then sensor and mosaic, then the
// kind of burst. evList needs an entry at index. Returns -1 before anything is written when the
// frame or its metadata cannot be used.
int Selection::prepareHrPickFrameInputParams(int index, HybridRawMetadata& record, const int32_t* evList) {
    if (!canDescribe(index)) return -1;
    HybridRawFrame& frame = record.frame;
    const FrameTags tags = tagsOf(index);
    const auto sensorGain = tags.sensorGain(), shutter = tags.shutterMs();
    if (!sensorGain) VYN_LOGE(LOGIC, "ANDROID_SENSOR_SENSITIVITY and com.kelmar.rawhdr.sensor.gain is null");
    if (!shutter) VYN_LOGE(LOGIC, "ANDROID_SENSOR_EXPOSURE_TIME is null");
    // A tag that is not there counts as 0, which also makes the total gain 0 unless the pair
    // supplies the value.
    frame.sensorGain = sensorGain.value_or(0);
    frame.shutterMs = shutter.value_or(0);
    // Asks for the gain as if there were no faces, so they do not brighten it here.
    frame.drcGain = tags.drcGain(0);
    describeScaledFaces(frame, index);

    const std::string sensor = sensorNameOf(index);
    describeSensor(frame, sensor);
    // More feature types may be quads here than in prepareHrInputParams.
    const RawType rawType = hybridrawGetRawType(
        sensor, {FEATURE_TYPE_HRIZQ, FEATURE_TYPE_HRQB, FEATURE_TYPE_HRIZMQBC, FEATURE_TYPE_HR10XQBC});
    frame.rawType = rawType.number;
    frame.patternType = hybridrawGetPatternType(rawType.number);
    describeSensorMode(frame, index, rawType.isQuad);
    const bool isZoomedLivePhoto = featureType == FEATURE_TYPE_HR_BIN &&
                                   params.get("previewdecision_sensor_mode", 0) == 1 &&
                                   params.get("livephoto_enable", 0) != 0;
    // Overrides what describeSensorMode has just written, so it has to come after it. Full-size
    // mosaics keep their mode.
    if (isZoomedLivePhoto && data.vynInputBuff[index].sensorMode != kFullSizeMosaic) {
        frame.sensorMode = 2;
        frame.sensorModeFlag = 1;
    }

    // takeOneExposure reads this EV to tell the exposures apart, so it has to be set before the
    // call.
    frame.ev = evList[index];
    // In a burst the slot's kind tells the exposure; otherwise even frames count as the long ones.
    // The burst's own list is updated only if the exposure was really replaced.
    if (takeOneExposure(frame, index, params.get("burst_capture_type", -1) == kBurst, index % 2 == 0))
        evs[index] = frame.ev;
    // Has to follow takeOneExposure, which can change both gains. Gains of 2.5 and 1.5 give 375:
    // the product in hundredths, made a whole number.
    frame.totalGain = static_cast<float>(saturate<int>(frame.sensorGain * frame.ispGain * 100));

    frame.captureMode = hybridrawGetCaptureMode();
    const int bracketMode = params.get("decision_bracket_mode", 0);
    // The two functions number the same bracket modes differently, so the choice depends on the
    // mode of the camera.
    frame.inputMode =
        isProfMode ? hybridRawGetBracketModeProf(featureType, bracketMode) : hybridRawGetBracketMode(bracketMode);
    VYN_LOGI(LOGIC, "hybridrawGetCaptureMode: %d", frame.captureMode);
    VYN_LOGI(LOGIC, "bracketMode: %d, inputMode:%d ", bracketMode, frame.inputMode);
    return 0;
}

// ---- a whole burst, for the library that gets the crops only

void Selection::prepareHrInputParams(int& bitDepth, float& zoom) {
    // Both results keep the caller's values on this return.
    if (!data.logicMetadata[0] || !data.staticMetadata) {
        VYN_LOGE(LOGIC, "metaAddr _%p staticMetadata:%p, meta is NULL, return",
                 static_cast<void*>(data.logicMetadata[0]), static_cast<void*>(data.staticMetadata));
        return;
    }
    const std::string sensor = sensorNameOf(0);
    float ratios[] = {2.7f, 5.4f};
    const void* values = nullptr;
    size_t count = 0;
    // Each base ratio is replaced on its own and only by a positive number, so a short list or a
    // zero leaves the default in place. The values are read as floats and have to be stored as
    // such.
    if (VYNJsonParser::getJsonMetadata("HYBRID_RAW_BASE_RATIO", &values, &count, sensor) && values) {
        for (size_t i = 0; i < std::min(count, std::size(ratios)); ++i)
            if (const float ratio = static_cast<const float*>(values)[i]; ratio > 0) ratios[i] = ratio;
    } else {
        VYN_LOGI(LOGIC, "TAG HYBRID_RAW_BASE_RATIO is null");
    }
    const RawType rawType = hybridrawGetRawType(sensor, {FEATURE_TYPE_HRIZQ, FEATURE_TYPE_HRIZMQBC});
    bitDepth = hybridrawGetImageBitDepth(rawType.number);

    const auto isZoomed = [](int sensorMode) { return sensorMode == 1 || sensorMode == 5; };
    // Tells where in the list below each pipeline has its sensor mode: pipeline 0 looks at entry
    // 2, pipeline 1 at entry 0.
    constexpr int kPlaceOfPipeline[] = {2, 0, 3, 4};
    // Starts as zeros, which do not count as zoomed, so entries that are not filled have no
    // effect.
    int32_t modes[8]{};
    params.getArray("previewdecision_sensor_mode_list", modes, static_cast<int>(std::size(modes)));
    const int pipeline = params.get("capture_master_pipeline", -1);
    // The range is checked before the lookup; a pipeline that is not set is -1 and fails it.
    const bool isPipelineZoomed = pipeline >= 0 && pipeline < 4 && isZoomed(modes[kPlaceOfPipeline[pipeline]]);
    const bool isSecond = isZoomed(params.get("previewdecision_sensor_mode", -1)) || isPipelineZoomed || rawType.isQuad;
    // The flag serves as the index, false for the first ratio and true for the second. With the
    // defaults a zoom of 5.4 gives 2 for the first and 1 for the second.
    zoom = static_cast<float>(params.get("zoom_ratio", 1.0)) / ratios[isSecond];
    VYN_LOGI(LOGIC, "imageBitDepth: %d, zoomFactor: %f", bitDepth, zoom);
}

// ---- what kind of burst it is

int Selection::inputModeOfPairs(int bracketMode) const {
    // Gives 0 for feature types without pairs; both callers take that as a sign to go on with
    // their own rules.
    const bool isOnlyShort = params.get("ais_state", -1) == kOnlyShort;
    if (featureType == FEATURE_TYPE_HR2EXP || featureType == FEATURE_TYPE_HRIZM2D_QBC)
        return bracketMode == 25 || (isOnlyShort && bracketMode == 37) ? 11 : 10;
    return featureType != FEATURE_TYPE_HR2EXPRE ? 0 : isOnlyShort ? 17 : 16;
}

// The first rule that fits wins: burst, then pairs, then motion, then the table of bracket modes.
int Selection::hybridRawGetBracketMode(int bracketMode) const {
    const bool isFlicker = params.get("burst_capture_is_flicker", 0) == 1;
    if (params.get("burst_capture_type", -1) == kBurst) return isFlicker && featureType != FEATURE_TYPE_HR_BIN ? 10 : 9;
    if (const int ofPairs = inputModeOfPairs(bracketMode)) return ofPairs;
    if (params.get("motion_capture_enable", 0) != 0) return isFlicker ? 10 : 9;
    // Starts at bracket mode 26, so 34 is entry 8 and gives 15. Modes before or after the table
    // give 2.
    constexpr int kFirst = 26, kOfBracket[] = {3, 3, 0, 1, 1, 1, 0, 2, 15, 0, 9};
    const int i = bracketMode - kFirst;
    return bracketMode >= kFirst && i < static_cast<int>(std::size(kOfBracket)) ? kOfBracket[i] : 2;
}

int Selection::hybridRawGetBracketModeV3(int bracketMode) const {
    const int motion = params.get("motion_capture_enable", 0), burst = params.get("burst_capture_type", -1);
    const int isFlicker = params.get("burst_capture_is_flicker", 0);
    VYN_LOGI(LOGIC,
             "captureFeatureType: %d motionCaptureEnable:%d burstCaptureType:%d burstShotIsFlicker:%d aisState: %d",
             featureType, motion, burst, isFlicker, params.get("ais_state", -1));
    // Unlike in hybridRawGetBracketMode, motion goes before the pairs here, and the exception for
    // one feature type holds for motion too.
    if (motion == 1 || burst == kBurst) return isFlicker == 1 && featureType != FEATURE_TYPE_HR_BIN ? 10 : 9;
    if (const int ofPairs = inputModeOfPairs(bracketMode)) return ofPairs;
    // Gives the same numbers as the table in hybridRawGetBracketMode, except for mode 7, which is
    // 0 here and 2 there.
    switch (bracketMode) {
        case 7:
        case 28:
        case 32:
        case 35:
            return 0;
        case 29:
        case 30:
        case 31:
            return 1;
        case 26:
        case 27:
            return 3;
        case 34:
            return 15;
        case 36:
            return 9;
        default:
            return 2;
    }
}

int Selection::hybridRawGetBracketModeProf(int featureType, int bracketMode) {
    // The paired types are decided before the bracket mode is looked at. The parameter hides the
    // member of the same name.
    if (isOneOf(featureType, {FEATURE_TYPE_HR2EXP, FEATURE_TYPE_HRIZM2D, FEATURE_TYPE_HRIZM2D_QBC})) return 10;
    return bracketMode == 33 && isOneOf(featureType, {FEATURE_TYPE_HR, FEATURE_TYPE_HRIZ}) ? 14 : 2;
}

int Selection::hybridRawGetBracketModeProfV3(int featureType, int bracketMode) {
    const bool isPaired = isOneOf(featureType, {FEATURE_TYPE_HR2EXP, FEATURE_TYPE_HRIZM2D, FEATURE_TYPE_HRIZM2D_QBC});
    // 15 stays when no rule fits. The bracket modes of the three rules do not overlap, so their
    // order does not matter. A paired type gets 10 for modes 0 and 12 only, and mode 33 gives 14
    // for any feature type.
    int inputMode = 15;
    if (isPaired && isOneOf(bracketMode, {0, 12})) inputMode = 10;
    if (bracketMode == 33) inputMode = 14;
    if (isOneOf(bracketMode, {35, 38})) inputMode = 0;
    VYN_LOGI(LOGIC, "bracketMode: %d captureFeatureType: %d", bracketMode, featureType);
    VYN_LOGI(LOGIC, "hybridRawGetBracketModeProfV3 inputMode: %d", inputMode);
    return inputMode;
}

int Selection::hybridrawGetCaptureMode() const {
    // Live photos have their own number, 7, but under water and in the one excluded feature type
    // the rules of hybridrawGetCaptureModeV3 go first.
    const bool isUsual = !params.get("under_water_status", false) && featureType != FEATURE_TYPE_HR2EXPRE;
    return isUsual && params.get("livephoto_enable", 0) != 0 ? 7 : hybridrawGetCaptureModeV3();
}

// Checks the special cases from the strongest down: under water, the feature type with its own
// pair of numbers, high resolution, the 10x mosaic. Only what is left is decided by the capture
// mode, so a new case has to be put at the right rank.
int Selection::hybridrawGetCaptureModeV3() const {
    if (params.get("under_water_status", false)) {
        VYN_LOGI(LOGIC, "HRupderWaterMode!!!");
        return 12;
    }
    if (featureType == FEATURE_TYPE_HR2EXPRE) return params.get("full_bining_qbc_open", false) ? 8 : 1;
    const bool isQuad = featureType == FEATURE_TYPE_HRQB;
    if (VYNUtils::isMasterModeHighResolution(&data)) return isQuad || featureType == FEATURE_TYPE_HRIZQ ? 4 : 5;
    if (featureType == FEATURE_TYPE_HR10XQBC) return 6;
    switch (data.capMode) {
        case CAP_MODE_COMMON:
        case CAP_MODE_FRONT_COMMON:
        case CAP_MODE_NIGHT:
        case CAP_MODE_FRONT_NIGHT:
        case CAP_MODE_STREET:
        case CAP_MODE_STREET_PARALLEL:
            return 1;
        case CAP_MODE_PORTRAIT:
        case CAP_MODE_FRONT_PORTRAIT:
            return 9;
        case CAP_MODE_PROFESSIONAL:
        case CAP_MODE_MASTER:
            return 2;
        // Here and in the parallel strata mode the same capture mode has two numbers, depending on
        // whether the feature is the quad one.
        case CAP_MODE_AI_HIGH_PIXEL:
            return isQuad ? 10 : 1;
        case CAP_MODE_STRATA:
            return 3;
        case CAP_MODE_STRATA_PARALLEL:
            return isQuad ? 11 : 3;
        // Capture modes that are not listed give 0.
        default:
            return 0;
    }
}

int Selection::hybridRawGetShutterLag(int index) const {
    int lag = 0;
    // Only this feature type has a lag: 2 for a frame that isPslFrame recognises and 1 for its
    // others. The index is not checked, so it has to be that of a real frame.
    if (featureType == FEATURE_TYPE_HR2EXPRE) lag = isPslFrame(&data, data.logicMetadata[index]) ? 2 : 1;
    VYN_LOGI(LOGIC, "captureFeatureType: %d, index: %d, ShutterLag: %d", featureType, index, lag);
    return lag;
}

}  // namespace android
