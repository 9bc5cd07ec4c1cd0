/*
 * Turns the preview's key/value pairs into the typed input of a decision, and the result of that
 * decision back into text pairs. PreviewDecisionInput takes the pairs one at a time. After the
 * decision, appendAnswer runs the rows that decisionRows picked from one shared table and appends
 * their text to the result's resultVector, which resetDecision empties beforehand. DecisionDump
 * brackets the decision: takeInput comes before it, takeResult after it, and the time of the last
 * dump lives in the caller, so that it outlasts each of these objects.
 */
#include "manager/PreviewDecisionInput.h"

#include <pictral/VYNDump.h>

#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>
#include <string_view>

namespace android {

namespace {

// Counted from the last written result, since takeResult is what moves the time on. With a last
// dump at 10000, a decision at 11500 writes nothing and one at 12000 does.
constexpr int64_t kDumpPauseMs = 2000;
// Values of the debug property; 2 and 3 are the replays that isReplay() tests.
constexpr int kDumpInput = 1, kReplaceResult = 4, kReplaceResultToo = 5;

using Info = decisionInput_info_t;
// Keys whose value goes into an int32_t field as it is. The field's name need not resemble the
// key: "streamer_enable" fills mMotionBlurEnable.
constexpr struct {
    std::string_view key;  // most comparisons end with the length
    int32_t Info::*field;
} kNumbers[] = {
    {"multicamera_camera_mode", &Info::multiCameraMode},
    {"camera_id", &Info::cameraId},
    {"logic_camera_id", &Info::logicalCameraId},
    {"pi_enable", &Info::piEnable},
    {"tripod_enable", &Info::tripodEnable},
    {"ultra_highres_enable", &Info::ultraHighResEnable},
    {"scp_enable", &Info::scpEnable},
    {"filter_enable", &Info::filterEnable},
    {"neon_enable", &Info::neonEnable},
    {"face_beauty_enable", &Info::mFaceBeautyEnable},
    {"superraw_enable", &Info::mSuperRawEnable},
    {"recording_capture", &Info::mRecordingCapture},
    {"streamer_enable", &Info::mMotionBlurEnable},
};

std::string flag(bool value) { return value ? "true" : "false"; }

// Takes the array by reference so that N comes from the field's own type. All N elements are
// printed, including those a decision left at 0.
template <class T, size_t N>
std::string list(const T (&values)[N]) {
    return VYNParamsHolder::Converter<T>::convertArray2String(values, N);
}

// With the field as a template argument, each instantiation is a plain function that fits
// DecisionText, so the table needs no captured state and can be constexpr.
template <auto Field>
std::string number(const DecisionAnswer& answer) {
    return std::to_string(answer.result.*Field);
}
template <auto Field>
std::string numbers(const DecisionAnswer& answer) {
    return list(answer.result.*Field);
}
template <auto Field>
std::string names(const DecisionAnswer& answer) {
    return convertVector2String(answer.result.*Field);
}
template <auto Field>
std::string truth(const DecisionAnswer& answer) {
    return flag(answer.result.*Field);
}

// Rendering this row also writes to the result: the mask is copied into mSensorMaskArray, the
// built-in array that list() needs. That array must have room for the whole mask, as std::copy
// checks no bounds.
std::string sensorMask(const DecisionAnswer& answer) {
    auto& result = answer.result;
    std::copy(std::begin(result.mSensorMask), std::end(result.mSensorMask), result.mSensorMaskArray);
    return list(result.mSensorMaskArray);
}

// The next capture's.
std::string sequenceId(const DecisionAnswer& answer) { return std::to_string(answer.lastSequenceId + 1); }

using R = decisionResult_info_t;
// The order here doesn't decide the order of the answer; the key list given to decisionRows does.
// For the sequence id, a lastSequenceId with all bits set wraps around, so the first capture gets
// 0.
constexpr DecisionRow kRows[] = {
    {"previewdecision_multiframecnt", number<&R::mMultiFrameCount>},
    {"previewdecision_algolist", names<&R::mVynAlgoFlag>},
    {"previewdecision_burstalgolist", names<&R::mVynBurstAlgoFlag>},
    {"previewdecision_evlist", numbers<&R::mCaptureEVList>},
    {"previewdecision_flash_type_list", numbers<&R::mFlashTypeList>},
    {"request_sensor_mode_list", numbers<&R::mRequestSensorModeList>},
    {"previewdecision_etlist", numbers<&R::mCaptureETList>},
    {"previewdecision_physical_camera_id",
     [](const DecisionAnswer& answer) { return std::to_string(answer.input.mPhysicalCameraId); }},
    {"previewdecision_feature_type", number<&R::mVynDecisionFeatureType>},
    {"previewdecision_supernight_scene", number<&R::mSuperNightScene>},
    {"previewdecision_turboraw_scene", number<&R::mTurboRwScene>},
    {"previewdecision_meta_index", number<&R::mMetaIndex>},
    {"previewdecision_thumbnail_index", number<&R::mThumbnailIndex>},
    {"previewdecision_night_total_exptime", number<&R::mNightTotalExpTime>},
    {"previewdecision_turbo_fusion_night_total_exptime", number<&R::mTurboFusionNightTotalExpTime>},
    {"previewdecision_scene_mode", number<&R::mVynDecisionSceneMode>},
    {"previewdecision_cameraid", number<&R::mCameraId>},
    {"previewdecision_request_format", number<&R::mRequestFormat>},
    {"previewdecision_request_format_list", numbers<&R::mRequestFormatList>},
    {"previewdecision_bracket_mode", number<&R::mVynBracketMode>},
    {"previewdecision_mfsr_frame_count", number<&R::mMFSRFrameCount>},
    {"previewdecision_precollect_frame_count", number<&R::mPreCollectFrameCount>},
    {"previewdecision_capture_noneed_match_meta", number<&R::mCaptureNoNeedMatchMeta>},
    {"previewdecision_aishutter_enable", truth<&R::mAiShutterEnable>},
    {"previewdecision_sensormask", sensorMask},
    {"previewdecision_master_pipeline", number<&R::mMasterPipeline>},
    {"previewdecision_zoom_feature", number<&R::mSupportCaptureZoomFeature>},
    {"previewdecision_previewzoom_feature", number<&R::mPreviewZoomFeature>},
    {"previewdecision_capture_mode", [](const DecisionAnswer& answer) { return answer.captureMode; }},
    {"previewdecision_high_dynamic_range_scene", number<&R::mHighDynamicRangeScene>},
    {"previewdecision_is_need_flash", number<&R::mIsNeedFlash>},
    {"previewdecision_request_mixed_format", truth<&R::mRequestMixedFormat>},
    {"previewdecision_hdr_brighten_index", number<&R::mBrightenFrameIndex>},
    {"previewdecision_specificprocessalgo", number<&R::mHdrExtendtionType>},
    {"previewdecision_sequenceid", sequenceId},
    {"previewdecision_turbo_fusion_night_shutter_wait_time", number<&R::mTurboRawShutterWaitTime>},
    {"previewdecision_asd_moving_object",
     [](const DecisionAnswer& answer) {
         // Comes from the parameters that arrived with the input, not from the result, so the
         // input must still be alive when the rows are rendered.
         return std::to_string(answer.input.mParamsHolder->get("asd_moving_object", -1));
     }},
    {"previewdecision_asd_over_exposure_ratio",
     [](const DecisionAnswer& answer) {
         return std::to_string(answer.input.mParamsHolder->get("asd_over_exposure_ratio", 0.0f));
     }},
    {"previewdecision_asd_scene_value",
     [](const DecisionAnswer& answer) {
         return std::to_string(answer.input.mParamsHolder->get("asd_scene_value", -1));
     }},
    {"previewdecision_livephoto_enable",
     [](const DecisionAnswer& answer) {
         return std::to_string(answer.input.mParamsHolder->get("livephoto_enable", 0));
     }},
};

// Running out of memory becomes a null pointer here, which isValid() reports, instead of an
// exception out of the constructor.
VYNParamsHolder* makeParams() {
    try {
        return VYN_NEW(VYNParamsHolderImpl);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

}  // namespace

// ---- input

PreviewDecisionInput::PreviewDecisionInput() {
    info.mParamsHolder = makeParams();
    // Points to the empty string until a capture mode arrives, so the pointer is never null.
    info.captureMode = mCaptureMode.c_str();
}
PreviewDecisionInput::~PreviewDecisionInput() { VYN_DELETE(info.mParamsHolder); }

// Needs isValid(), because params() dereferences the holder. A key that comes twice overwrites its
// field, and a key without a field is only kept among the parameters.
void PreviewDecisionInput::take(const params_key_value_t& param) {
    using namespace std::string_view_literals;
    params().set(param.key, param.value);
    if (param.key == "capture_mode"sv) {
        mCaptureMode = param.value;
        // The assignment may move the characters to a new buffer, which would leave the old
        // pointer dangling.
        info.captureMode = mCaptureMode.c_str();
    } else if (param.key == "zoom_ratio"sv) {
        info.zoomRatio = parseNumber(param.value, 0.0f);
    } else if (param.key == "avai_memory"sv) {
        // The type is spelled out because a plain 0 is an int, too narrow for a value such as
        // 3000000000.
        info.mAvailableMemory = parseNumber<int64_t>(param.value, 0);
    } else if (param.key == "total_memory"sv) {
        info.mTotalMemory = parseNumber<int64_t>(param.value, 0);
    } else {
        // The pair "camera_id", "2" sets info.cameraId to 2 through the member pointer.
        for (const auto& [key, field] : kNumbers)
            if (param.key == key) info.*field = parseNumber(param.value, 0);
    }
}

// ---- answer

void resetDecision(decisionResult_info_t& result) {
    // appendAnswer only appends, so pairs left here would show up again in the next answer. Fields
    // not named in this function keep their values from the last decision.
    result.resultVector.clear();
    result.mVynAlgoFlag.clear();
    result.mVynBurstAlgoFlag.clear();
    std::fill(std::begin(result.mCaptureEVList), std::end(result.mCaptureEVList), 0);
    std::fill(std::begin(result.mRequestSensorModeList), std::end(result.mRequestSensorModeList), 0);
    std::fill(std::begin(result.mCaptureETList), std::end(result.mCaptureETList), 0);
    result.mCaptureNoNeedMatchMeta = 0;
    result.mIsNeedFlash = 0;
}

// Rows come out in the order of the keys. An unknown key is skipped silently, and a repeated one
// yields its row twice.
std::vector<DecisionRow> decisionRows(std::initializer_list<const char*> keys) {
    std::vector<DecisionRow> rows;
    for (const char* key : keys)
        std::copy_if(std::begin(kRows), std::end(kRows), std::back_inserter(rows),
                     [key](const DecisionRow& row) { return strcmp(row.key, key) == 0; });
    return rows;
}

// The answer is const but refers to the caller's result, which therefore grows here. Values are
// read during this call, so later changes to the result don't reach the text.
void appendAnswer(const DecisionAnswer& answer, const std::vector<DecisionRow>& rows) {
    for (const DecisionRow& row : rows) answer.result.resultVector.push_back({row.key, row.text(answer)});
}

// ---- dumps

DecisionDump::DecisionDump(int64_t& lastDumpTime)
    : mLastDumpTime(lastDumpTime),
      mNow(getPresentTime()),
      mSwitch(vynGetDebugPropInt("vendor.kelmar.preview.decision.dump")) {}

void DecisionDump::takeInput(const void*& metadata, KV& params) {
    if (mSwitch == kDumpInput && mNow - mLastDumpTime >= kDumpPauseMs) {
        VYNDump::dumpInputInfo(metadata, params);
        // Makes takeResult write the result that belongs to this input.
        mInputDumped = true;
    }
    if (!isReplay()) return;
    const void* const live = metadata;
    VYNDump::replaceInputInfo(metadata, params);
    // Only metadata that the replay put in place is kept here; the live one stays the caller's.
    // The caller's pointer now refers to the replayed data, so this object has to outlive the
    // decision.
    if (metadata != live) mReplayedMetadata.reset(static_cast<camera_metadata*>(const_cast<void*>(metadata)));
}

// Replays write their result every time, without the pause. With the switch at 1, a decision
// within the pause leaves both the result and the time untouched.
void DecisionDump::takeResult(decisionResult_info_t& result) {
    if (isReplay() || mInputDumped) {
        VYNDump::dumpResultInfo(result);
        mLastDumpTime = mNow;
    } else if (mSwitch == kReplaceResult || mSwitch == kReplaceResultToo) {
        VYNDump::replaceResultInfo(result);
    }
}

}  // namespace android
