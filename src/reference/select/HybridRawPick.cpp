// The frames of a hybrid-raw burst, compared by the library that also measures other frames.

#include "reference/select/HybridRawSelection.h"

#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "image/CropTags.h"
#include "model/CaptureKind.h"
#include "model/InputSlots.h"
#include "reference/select/BurstNumbers.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <iterator>

namespace android {
namespace {

using Selection = VYNRefFrameSelector::HybridRawSelection;

void logScore(const PictralData& data, int slot, float sharpness) {
    const VYNBufferInfo& frame = data.vynInputBuff[slot];
    VYN_LOGI(LOGIC, "[%d/%d] frameId: %lld, timestamp: %lld, role: %d, sharpness: %f", slot, data.frameNum,
             static_cast<long long>(frame.frameId), static_cast<long long>(frame.timestamp), frame.role, sharpness);
}

}  // namespace

// ---- what both libraries that pick frames need

void Selection::prepareBurst(std::initializer_list<int> pairedTypes) {
    constexpr int kProfessionalModes[] = {CAP_MODE_PROFESSIONAL, CAP_MODE_STRATA, CAP_MODE_MASTER,
                                          CAP_MODE_STRATA_PARALLEL};
    constexpr int kUsualModes[] = {CAP_MODE_COMMON, CAP_MODE_PORTRAIT, CAP_MODE_NIGHT};
    masterNum = checkMasterNum(&data);
    if (params.get("ais_state", -1) == kOnlyShort) releaseLastBuffer(&data, releasedBytes, masterNum);
    isProfMode = std::count(std::begin(kProfessionalModes), std::end(kProfessionalModes), data.capMode) > 0;
    isHR2Dol = (isProfMode || std::count(std::begin(kUsualModes), std::end(kUsualModes), data.capMode) > 0) &&
               std::count(pairedTypes.begin(), pairedTypes.end(), featureType) > 0;
    params.getArray("input_ev_list:", evList, kMaxInputFrames);
    VYN_LOGI(LOGIC, "frameNum:%d, masterRole:%d", data.frameNum, params.get("master_role", 0));
}

bool Selection::isRematchWanted() const {
    return VYNJsonParser::getJsonValue("com.kelmar.livephoto.rematchEV.enable", 1, "") != 0 &&
           params.get("livephoto_enable", 0) != 0;
}

// One exposure only: there is nothing to choose.
bool Selection::isSingleExposure() const {
    constexpr int kBracket = 33, kInputMode = 14;
    if ((featureType != FEATURE_TYPE_HR && featureType != FEATURE_TYPE_HRIZ) ||
        params.get("decision_bracket_mode", 0) != kBracket)
        return false;
    VYN_LOGI(LOGIC, "1dol case, no need to select frame, captureFeatureType:%d, bracketMode:%d, inputMode:%d",
             featureType, kBracket, kInputMode);
    return true;
}

bool Selection::isMaster(int slot) const { return data.vynInputBuff[slot].role == params.get("master_role", 0); }

int32_t Selection::aiScene() const {
    const auto scene = tagsOf(0).find<int32_t>("com.kelmar.asd.ui.value");
    if (scene)
        VYN_LOGI(LOGIC, "get presetAiScene: %d", *scene);
    else
        VYN_LOGE(LOGIC, "get com.kelmar.asd.ui.value null");
    return scene.value_or(0);
}

// A frame whose pixels can't be reached takes no part. Some libraries know one geometry for all frames.
const VynBufferPlanes* Selection::lock(int slot, bool isOneGeometry) {
    const PlaneLock& lock = locks.emplace_back(data.vynInputBuff[slot].imageBuffer, kLockReadWrite);
    const VynBufferPlanes &planes = lock.planes, &first = locks.front().planes;
    const bool isAlike = planes.width == first.width && planes.height == first.height &&
                         planes.format == first.format && planes.planes[0].rowStride == first.planes[0].rowStride;
    if (!lock || (isOneGeometry && !isAlike)) {
        VYN_LOGE(LOGIC, "frame[%d] can't be compared: %dx%d, format: %d", slot, planes.width, planes.height,
                 planes.format);
        locks.pop_back();
        return nullptr;
    }
    slots.push_back(slot);
    return &planes;
}

int Selection::slotOf(int position) const {
    return position >= 0 && position < static_cast<int>(slots.size()) ? slots[position] : -1;
}

int Selection::ask(const std::function<int(HrPickOutput&)>& pick, HrPickOutput& found) {
    if (slots.empty()) {
        VYN_LOGE(LOGIC, "bufferPlaness is nullptr!");
        return -1;
    }
    if (isSingleExposure()) {
        params.set("ref_frame_index", slots.front());
        return slots.front();
    }
    if (pick(found) != -1) return takeChoice(found);
    VYN_LOGE(LOGIC, "multi_img_clarity_evaluation_pickframe return -1!");
    found = {};
    return -1;
}

int Selection::takeChoice(HrPickOutput& found) {
    const int slot = slotOf(found.baseIndex);
    params.set("ref_frame_index", slot >= 0 ? slot : found.baseIndex);
    VYN_LOGI(LOGIC, "%s: baseIdx:%d ev12Base:%d", entryName, found.baseIndex, found.ev12Base);
    for (size_t i = 0; i < slots.size(); ++i) {
        sharpness[slots[i]] = found.sharpness[i];
        bestSharpness = std::max(bestSharpness, found.sharpness[i]);
        logScore(data, slots[i], found.sharpness[i]);
    }
    found.uselessCount = std::clamp(found.uselessCount, 0, kScoredFrames);
    std::transform(found.useless, found.useless + found.uselessCount, found.useless,
                   [this](int position) { return slotOf(position); });
    params.setArray("hybridraw_remove_frames_list", found.useless, kScoredFrames);
    params.set("hybridraw_remove_frames_num", found.uselessCount);
    VYN_LOGI(LOGIC, "%s uselessFrameNum: %d, %s", entryName, found.uselessCount,
             params.get("hybridraw_remove_frames_list").c_str());
    return slot >= 0 ? slot : slots.front();
}

// In portraits the short exposure of a pair tells the depth.
int Selection::depthFrameOf(int base) const {
    const int count = static_cast<int>(slots.size());
    if (base < 0 && count > 0) base = slots.front();
    auto position = static_cast<int>(std::find(slots.begin(), slots.end(), base) - slots.begin());
    if (position == count) return std::clamp(base, 0, std::max(masterNum - 1, 0));
    if (isHR2Dol && data.capMode == CAP_MODE_PORTRAIT && position % 2 == 0 && position < count - 1) ++position;
    return slots[position];
}

void Selection::settle(int base, int depthFrame, const HrPickOutput& found) {
    locks.clear();
    params.set("depth_base_frame_index", depthFrame);
    VYN_LOGI(LOGIC, "set dstFrameIndex: %d", depthFrame);
    size_t toldImages = 0;
    if (data.capMode == CAP_MODE_PORTRAIT && isAlgoEnabled(&data, ALGO_TYPE_HYBRIDRAW)) {
        releaseSlaveBuffer(&data, depthFrame, masterNum);
        toldImages = data.appInputImagesClosed.size();
    }
    if (tellsTuningOfLastFrame && base >= 0 && base < inputCount(data)) lastFrameMetaCopyToBaseFrame(base);
    hybridrawReleaseUselessBuffer(base, depthFrame, found);
    if (data.appInputImagesClosed.size() > toldImages) tellClosedImages(&data);
    params.setArray("sharpness_value", sharpness, inputCount(data));
    lowerMemorySize(&data, releasedBytes);
}

void Selection::hybridrawReleaseUselessBuffer(int base, int depthFrame, const HrPickOutput& found) {
    if (VYNJsonParser::getJsonValue("com.kelmar.vyn.hybridraw.release.useless.buffer", 0, "") != 1 ||
        vynGetDebugPropInt("vendor.camera.hybrid.raw.debug") != 0 || !canReleaseFrames(&data))
        return;
    for (int i = 0; i < found.uselessCount; ++i) {
        const int slot = found.useless[i];
        VYN_LOGI(LOGIC, "skip and release frame[%d]", slot);
        if (slot < 0 || slot >= inputCount(data) || slot == kPictureSlot || slot == base || slot == depthFrame) {
            VYN_LOGD(LOGIC, "invalid useless frame id:%d", slot);
            continue;
        }
        sharpness[slot] = 0;
        releaseUselessFrame(&data, slot, releasedBytes);
    }
    VYN_LOGI(LOGIC, "%s releaseMemSize: %llu B", entryName, static_cast<unsigned long long>(releasedBytes));
}

// ---- the older library, with a record of each frame

int Selection::getHRRefPickFrame() {
    const auto pick = selector.mZAROps.pClarityEvaluateRawPickFrame;
    if (!pick) {
        VYN_LOGE(LOGIC, "pParams :%p, mZAROps.pClarityEvaluateRawPickFrame: %p", static_cast<void*>(&data),
                 reinterpret_cast<void*>(pick));
        return -1;
    }
    prepareBurst({FEATURE_TYPE_HR2EXP, FEATURE_TYPE_HRIZM2D, FEATURE_TYPE_HR2EXPRE});
    if (isHR2Dol && params.get("captureStreamNumber", 1) >= 2)
        spreadOverPairs(evList, masterNum, inputCount(data), featureType == FEATURE_TYPE_HR2EXPRE);
    if (isRematchWanted()) rematchFrameEV(&data, evList, 0);

    std::vector<Record<HybridRawMetadata>> records;
    std::vector<void*> planes;
    HrPickInput input{};
    for (int i = 0; i < inputCount(data); ++i) {
        const VynBufferPlanes* const image = isMaster(i) ? lock(i, true) : nullptr;
        if (!image) continue;
        planes.push_back(image->planes[0].data);
        HybridRawMetadata* const record = records.emplace_back(makeRecord<HybridRawMetadata>()).get();
        if (!record) {
            VYN_LOGE(LOGIC, "index:%d meta data is nullptr!", i);
            settle(data.metaIndex, depthFrameOf(data.metaIndex), {});
            return data.metaIndex;
        }
        input.metadata[records.size() - 1] = record;
        prepareHrPickFrameInputParams(i, *record, evList);
        RECT& rect = rects.emplace_back();
        if (record->frame.cameraMode != kFrontCamera) getMetaCropRectPickFrame(i, rect, record->frame);
        const HybridRawFrame& frame = record->frame;
        VYN_LOGD(LOGIC,
                 "index:%d ev:%d sensorMode:%d cameraMode:%d, sensorGain:%f, shutter:%f, adrgrain:%f face num:%d "
                 "inputMode:%d",
                 i, frame.ev, frame.sensorMode, frame.cameraMode, frame.sensorGain, frame.shutterMs, frame.drcGain,
                 frame.faceCount, frame.inputMode);
    }

    HrPickOutput found{};
    const int base = ask(
        [&](HrPickOutput& answer) {
            ClarityFrames frames = framesLikeFirst(planes);
            input.count = frames.count;
            input.width = frames.width;
            input.height = frames.height;
            input.aiScene = aiScene();
            return pick(&frames, &input, &answer);
        },
        found);
    settle(base, depthFrameOf(base), found);
    return base;
}

ClarityFrames Selection::framesLikeFirst(std::vector<void*>& planes) const {
    ClarityFrames frames = clarityFrames(locks.front().planes);
    frames.format = static_cast<int32_t>(locks.front().planes.format);
    frames.count = static_cast<int32_t>(planes.size());
    frames.plane0 = planes.data();
    return frames;
}

// ---- the older library, with the crops only: the camera moves most in the first frame and the last one

int Selection::getHRRefRawCrop() {
    const auto evaluate = selector.mZAROps.pClarityEvaluateRawCrop;
    if (!evaluate) {
        VYN_LOGE(LOGIC, "pParams :%p, mZAROps.pClarityEvaluateRawCrop: %p", static_cast<void*>(&data),
                 reinterpret_cast<void*>(evaluate));
        return -1;
    }
    std::vector<void*> planes;
    for (int i = 0; i < inputCount(data); ++i) {
        const VynBufferPlanes* const image = lock(i, true);
        if (!image) continue;
        planes.push_back(image->planes[0].data);
        selector.getMetaCropRect(&data, i, rects.emplace_back());
    }
    int base = data.metaIndex;
    if (!slots.empty()) {
        int bitDepth = 10;
        float zoom = 1, scores[kScoredFrames]{}, unused[kScoredFrames]{};
        prepareHrInputParams(bitDepth, zoom);
        ClarityFrames frames = framesLikeFirst(planes);
        ClarityScores out{scores, unused};
        evaluate(&frames, &rects, bitDepth, &out, zoom);
        for (size_t i = 1; i + 1 < slots.size(); ++i) {
            logScore(data, slots[i], scores[i]);
            sharpness[slots[i]] = scores[i];
            if (!(scores[i] > bestSharpness)) continue;
            bestSharpness = scores[i];
            base = slots[i];
        }
    }
    locks.clear();
    params.set("ref_frame_index", base);
    params.setArray("sharpness_value", sharpness, inputCount(data));
    return base;
}

}  // namespace android
