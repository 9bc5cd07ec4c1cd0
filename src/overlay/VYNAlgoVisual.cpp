/*
 * Turns a preview decision into two texts, one of keys and one of values, both separated by
 * semicolons and matched by position, and appends them to the decision's result vector. The
 * metadata of the frame fill a drawPreInfo first; then the values are written in the order of the
 * keys, with placeholders when nothing was decided. Other threads leave node times, the reference
 * frame and extra pairs in shared variables under one mutex. Node times are used up by the next
 * text, while the reference frame and the extra pairs stay until they are replaced.
 */
#include <pictral/VYNAlgoVisual.h>

#include "model/CameraMap.h"
#include "model/ExposureFunctions.h"
#include "overlay/VYNDrawAlgoText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>

#include <iterator>
#include <mutex>
#include <sstream>
#include <utility>

namespace android {
namespace {

// Not recursive: the helpers below each lock it for themselves, so none may be called with it
// held.
std::mutex sPreviewAlgoTimeMutex;  // over all that threads leave here between decisions
KV sPreviewAlgoTime;               // by node, in the order of their first report
int32_t sRefIndex = -1;
std::string sRefFrameType;
KV sAppendVector;

// 25 keys. Both fill functions must write exactly one value for each, in this order; a new key
// needs a value at the same place in both, or all later values shift.
constexpr char kKeys[] =
    "CameraID;FrameID;ISO;DrcGain;FwkDrcISO;DarkBoostGain;HdrScope;Shutter;Luma;LuxIndex;FaceCount;BatteryTemp;"
    "SensorMode;BracketMode;SceneMode;FeatureType;IsStable;RefFrame;PreFrameCnt;FrameCount;EVList;AlgoCnt;CapAlgoList;"
    "HDRType;PreAlgoList";

// Values separated by semicolons, none behind the last.
class Values {
public:
    template <class T>
    Values& operator<<(const T& value) {
        // The flag is true for the first value only: 1 and 2 give "1;2".
        if (!std::exchange(mIsFirst, false)) mText << ';';
        mText << value;
        return *this;
    }
    std::string text() const { return mText.str(); }

private:
    std::ostringstream mText;
    bool mIsFirst = true;
};

std::string takePreviewTimes() {
    KV times;
    {
        const std::lock_guard lock(sPreviewAlgoTimeMutex);
        // The swap empties the shared list, so a time shows up in one text only, and leaves the
        // formatting and logging outside the lock.
        times.swap(sPreviewAlgoTime);
    }
    if (times.empty()) return "none";
    std::string text;
    int i = 0;
    for (const auto& [node, time] : times) {
        VYN_LOGD(LOGIC, "i: %d, key: %s, value: %s", i++, node.c_str(), time.c_str());
        text += VYNDrawAlgoText::preAlgoToShortString(node) + ":" + time + "ms";
        if (times.size() > 1) text += ",";
    }
    return text;
}

// Adds to both texts at once to keep them matched. It must run after the fixed values are
// assigned, since that assignment replaces the whole text. The pairs are not used up and come
// again with the next decision.
void appendExtensions(std::string& keys, std::string& values) {
    const std::lock_guard lock(sPreviewAlgoTimeMutex);
    int i = 0;
    for (const auto& [key, value] : sAppendVector) {
        VYN_LOGD(LOGIC, "append i:%d, key: %s, value: %s", i++, key.c_str(), value.c_str());
        keys += ";" + key;
        values += ";" + value;
    }
}

std::string refFrameText() {
    const std::lock_guard lock(sPreviewAlgoTimeMutex);
    // The type text brings its own ", " in front, so index 2 with type 4 gives "2, PSL_REF_EV0",
    // still a single field; before any report it is "-1".
    return std::to_string(sRefIndex) + sRefFrameType;
}

// The exposures of the decided capture in sixths.
std::string evText(const decisionResult_info_t& result) {
    constexpr int kFrames = sizeof(result.mCaptureEVList) / sizeof(result.mCaptureEVList[0]);
    int sixths[kFrames];
    const int step = getEvStep(nullptr);
    // Multiplies before dividing to lose less: with a step of 3 the value 2 becomes 2 * 6 / 3 = 4.
    // A step of 0 takes the values as they are, which also avoids a division by zero.
    for (int i = 0; i < kFrames; ++i)
        sixths[i] = step == 6 || step == 0 ? result.mCaptureEVList[i] : result.mCaptureEVList[i] * 6 / step;
    return VYNParamsHolder::Converter<int>::convertArray2String(sixths, kFrames);
}

// Nine values, for the keys ISO to FaceCount, shared so that both kinds of text keep the same
// order.
void describeFrame(Values& to, const drawPreInfo& info) {
    to << info.iso << info.drcGain << info.fwkDrcIso << info.darkBoostGain << info.hdrScope << info.shutter << info.luma
       << info.luxIndex << info.faceCount;
}

void add(decisionResult_info_t& result, std::string keys, std::string values) {
    result.resultVector.push_back({"algo_visualization_key", std::move(keys)});
    result.resultVector.push_back({"algo_visualization_value", std::move(values)});
}

}  // namespace

// The metadata must be read before the values are written. Both steps also look into the result
// vector, which gets the two new entries only at the end.
void VYNAlgoVisual::addDecisionKey(decisionResult_info_t& result, const void* metadata, VYNVendorTagMap& vendorTags,
                                   const decisionInput_info_t& input, int hdrType) {
    drawPreInfo info;
    std::string keys, values;
    fillAlgoKeys(keys);
    getMetaData(result, metadata, vendorTags, info);
    fillDecisionValues(result, input, hdrType, info, keys, values);
    add(result, std::move(keys), std::move(values));
}

void VYNAlgoVisual::addNotDecisionKey(decisionResult_info_t& result, const void* metadata,
                                      VYNVendorTagMap& vendorTags) {
    drawPreInfo info;
    std::string keys, values;
    fillAlgoKeys(keys);
    getMetaData(result, metadata, vendorTags, info);
    fillNotDecisionValues(result, info, keys, values);
    add(result, std::move(keys), std::move(values));
}

void VYNAlgoVisual::fillAlgoKeys(std::string& keys) { keys = kKeys; }

void VYNAlgoVisual::fillDecisionValues(decisionResult_info_t& result, const decisionInput_info_t& input, int hdrType,
                                       drawPreInfo& info, std::string& keys, std::string& values) {
    info.cameraId = static_cast<int16_t>(input.logicalCameraId);
    info.evList = evText(result);
    info.algoCount = "T " + std::to_string(result.mAlgoCntT) + ", M " + std::to_string(result.mAlgoCntM);
    // -1 means that the metadata had no scope; only then, and only if the holder says that results
    // come as strings, is its own value taken.
    if (const VYNParamsHolder* params = input.mParamsHolder;
        params && info.hdrScope == -1 && params->get("result_using_string", false))
        info.hdrScope = params->get("ASD_hdr_scope", 0);

    constexpr int kIsZoomFeature = 4;
    std::string feature = VYNDrawAlgoText::getFeatureTypeString(result.mVynDecisionFeatureType);
    // The capture's zoom goes first; the preview's is looked at only when the capture has none, so
    // one suffix at most is added.
    if (result.mSupportCaptureZoomFeature == kIsZoomFeature)
        feature += "[izoom_c]";
    else if (result.mPreviewZoomFeature == kIsZoomFeature)
        feature += "[izoom_p]";
    Values out;
    out << info.cameraId << 0;
    describeFrame(out, info);
    out << 0 << VYNParamsHolder::get<int>(result.resultVector, "previewdecision_sensor_mode", -1)
        << VYNDrawAlgoText::getBracketModeString(result.mVynBracketMode)
        << VYNDrawAlgoText::getSceneModeString(result.mVynDecisionSceneMode) << feature
        << VYNParamsHolder::get<int>(result.resultVector, "camera_is_stable", -1) << refFrameText()
        << result.mPreCollectFrameCount << result.mMultiFrameCount << info.evList << info.algoCount
        << convertVector2VYNFlag(result.mVynAlgoFlag) << VYNDrawAlgoText::getHDRFeatureString(hdrType)
        << takePreviewTimes();
    values = out.text();
    appendExtensions(keys, values);
}

void VYNAlgoVisual::fillNotDecisionValues(decisionResult_info_t&, const drawPreInfo& info, std::string& keys,
                                          std::string& values) {
    // The keys SensorMode to HDRType, which only a decision can fill. With the 12 values before
    // them and the node times behind, that makes 25.
    constexpr int kDecidedFields = 12;
    Values out;
    out << "none" << 0;
    describeFrame(out, info);
    out << 0;
    for (int i = 0; i < kDecidedFields; ++i) out << "none";
    out << takePreviewTimes();
    values = out.text();
    appendExtensions(keys, values);
}

// Joins the codes with commas, since a semicolon would start a new field. An algorithm without a
// code still shows as the fallback word.
std::string VYNAlgoVisual::convertVector2VYNFlag(const std::vector<std::string>& names) {
    std::string text;
    for (const std::string& name : names)
        text += (text.empty() ? "" : ",") + VYNDrawAlgoText::capAlgoToShortString(name);
    return names.empty() ? "none" : text;
}

// ---- what other threads leave

void VYNAlgoVisual::setPreviewAlgoTime(const std::string& nodeName, int32_t timeMs) {
    const std::lock_guard lock(sPreviewAlgoTimeMutex);
    // A node that reports again before the next text keeps its place and only its time changes.
    // The list is short-lived, so a plain search does.
    for (auto& [node, time] : sPreviewAlgoTime) {
        if (node != nodeName) continue;
        time = std::to_string(timeMs);
        return;
    }
    sPreviewAlgoTime.push_back({nodeName, std::to_string(timeMs)});
}

void VYNAlgoVisual::setRefFrameInfo(int32_t refIndex, int32_t refType) {
    constexpr const char* kTypes[] = {", ZSL_PSL_REF_ZSL",      ", ZSL_PSL_REF_PSL_EV0", ", ZSL_PSL_REF_PSL_EVN",
                                      ", ZSL_PSL_REF_PSL_EVNN", ", PSL_REF_EV0",         ", PSL_REF_EVN",
                                      ", PSL_REF_EVNN"};
    // Index and type change under one lock, so refFrameText can't pair a new index with an old
    // type.
    const std::lock_guard lock(sPreviewAlgoTimeMutex);
    sRefIndex = refIndex;
    // The type is a position in kTypes; outside 0 to 6 the text is empty and only the index shows.
    sRefFrameType = refType >= 0 && refType < static_cast<int>(std::size(kTypes)) ? kTypes[refType] : "";
}

// Takes the pairs away from the caller, whose list is empty afterwards, and replaces all earlier
// ones; an empty list thus removes the extra fields.
void VYNAlgoVisual::fillExtensionVector(KV& pairs) {
    int i = 0;
    for (const auto& [key, value] : pairs)
        VYN_LOGD(LOGIC, "preview algo i:%d, key: %s, value: %s", i++, key.c_str(), value.c_str());
    const std::lock_guard lock(sPreviewAlgoTimeMutex);
    sAppendVector = std::exchange(pairs, {});
}

}  // namespace android
