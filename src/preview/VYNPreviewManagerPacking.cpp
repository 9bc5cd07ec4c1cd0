// What a result tells the client about its frame, beside the picture: as one text in the frame's metadata, or as
// parameters of the result.

#include "preview/VYNPreviewManager.h"

#include "base/AutoTimeCalculater.h"

#include <pictral/PreviewGamma.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDataUtils.h>
#include <pictral/VYNMemTrace.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string_view>
#include <type_traits>

namespace android {
namespace {

// The request path looks for frameId in the text under this same tag, and packPreviewResult writes
// its text there, with a frameId entry among the others.
constexpr char kResultTag[] = "com.kelmar.vyn.result.data";
// Compared with ANDROID_CONTROL_CAPTURE_INTENT, where 2 is the platform's value for a still
// capture.
constexpr uint8_t kStillCapture = 2;

// Names and values in their order, in one of both forms.
class ResultWriter {
public:
    // The list decides the form for the writer's whole life: null means text. The list is not
    // owned and must outlive the writer.
    explicit ResultWriter(KV* list) : mList(list) {
        if (!mList) text.reserve(2048);
    }

    // In text form add("camera_id", 3) appends "[camera_id;INT;3;]", with nothing between one
    // entry and the next. In list form the type is dropped and only key and value are kept.
    void add(const char* key, const char* type, const std::string& value) {
        if (mList) {
            mList->push_back({key, value});
            return;
        }
        for (const std::string_view part : {std::string_view("["), std::string_view(key), std::string_view(";"),
                                            std::string_view(type), std::string_view(";"), std::string_view(value),
                                            std::string_view(";]")})
            text += part;
    }
    void add(const char* key, const std::string& value) { add(key, "STRING", value); }
    void add(const char* key, int value) { add(key, "INT", std::to_string(value)); }
    // The overload picks the type that the client reads: a 64-bit value goes out as LONG, an int
    // as INT. A double or an unsigned value would be ambiguous between the two, so callers turn
    // those into strings first.
    void add(const char* key, int64_t value) { add(key, "LONG", std::to_string(value)); }
    bool isList() const { return mList != nullptr; }

    // Stays empty in list form.
    std::string text;

private:
    KV* const mList;
};

// What the metadata of the frame's first image say.
struct FrameFacts {
    // May be null; the other fields then keep their defaults, which are empty strings and the
    // intent 1.
    const camera_metadata* metadata = nullptr;
    std::string microDistance, finalMicroStatus;
    uint8_t captureIntent = 1;

    // Reads everything once, up front, so that the packing below needs no further checks for
    // missing metadata.
    FrameFacts(const AlgoPreviewProcessData& item, const VYNVendorTagMap& tags) : metadata(item.metadata()) {
        if (!metadata) return;
        microDistance = number(tags, "com.kelmar.MicroDistance");
        finalMicroStatus = number(tags, "com.kelmar.FinalMicroDistanceStatus");
        VYN_LOGD(LOGIC, "ANDROID_SENSOR_TIMESTAMP: %lld",
                 static_cast<long long>(VYNMetadata::getValue<int64_t>(metadata, ANDROID_SENSOR_TIMESTAMP, 0)));
        captureIntent = VYNMetadata::getValue<uint8_t>(metadata, ANDROID_CONTROL_CAPTURE_INTENT, 1);
        VYN_LOGD(LOGIC, "captureIntent: %d", captureIntent);
    }

private:
    std::string number(const VYNVendorTagMap& tags, const char* name) const {
        // Not initialised, so it may be read only when getRecord reports exactly its 4 bytes. A
        // missing entry or one of another size gives an empty string, not a zero.
        int32_t value;
        return VYNMetadata::getRecord(metadata, tags, name, &value, sizeof value) == sizeof value
                   ? std::to_string(value)
                   : std::string();
    }
};

// The parameter is a reference to an array of fixed size; as a plain pointer it would lose its
// length, and std::end would not compile.
std::string textOf(const int (&table)[kGammaPoints]) {
    return VYNDataUtils::convertArrayToString({std::begin(table), std::end(table)});
}

// A table that is still empty says that nothing was found for the scene.
void keepFound(const int (&table)[kGammaPoints], std::string& last) {
    // One value other than zero is enough to count as found. A table of zeros leaves the last text
    // as it was.
    if (std::any_of(std::begin(table), std::end(table), [](int value) { return value != 0; })) last = textOf(table);
}

}  // namespace

// Frames without curves of their own carry the last good ones.
static void updateGamma(const FrameFacts& facts, const VYNVendorTagMap& tags, int physicCameraId, std::string& lastHlg,
                        std::string& lastSrgb, std::string& hlg, std::string& srgb) {
    // Zeroed first, because keepFound takes zeros for "nothing found" and the fallback below may
    // turn these tables into text.
    int hlgTable[kGammaPoints]{}, srgbTable[kGammaPoints]{};
    // A still capture's own metadata are withheld from the search for curves.
    const camera_metadata* const metadata = facts.captureIntent == kStillCapture ? nullptr : facts.metadata;
    // The remembered curves change only after a return value of 0, and each on its own: a frame
    // may bring a new HLG curve and still carry an older sRGB one.
    if (getPreviewGamma(metadata, tags, physicCameraId, hlgTable, srgbTable) == 0) {
        keepFound(hlgTable, lastHlg);
        keepFound(srgbTable, lastSrgb);
    }
    // Say frame 1 finds nothing, frame 2 a curve and frame 3 nothing. Frame 1 then sends its table
    // of zeros, frame 2 its own curve, and frame 3 that of frame 2.
    hlg = lastHlg.empty() ? textOf(hlgTable) : lastHlg;
    srgb = lastSrgb.empty() ? textOf(srgbTable) : lastSrgb;
    VYN_LOGD(LOGIC, "hlgGammaStr: %s", hlg.c_str());
    VYN_LOGD(LOGIC, "srgbGammaStr: %s", srgb.c_str());
}

// Runs under m_resultLock, called from mergeResult, which has made sure that the first input image
// has metadata. It reads the merged m_result, so scene and video values may stem from other frames
// than the picture.
void VYNPreviewManager::packPreviewResult(callback_data_t& result, AlgoPreviewProcessData* item) {
    // Read before the reset below, which would clear the scene results that hold it. The -1 stands
    // for "not given".
    const int lsdDirty = VYNParamsHolder::get<int>(m_result.asd.extraList, "LSD_is_dirty", -1);
    // This changes m_result itself, so the copy that storeResult puts into the ring afterwards
    // lacks the scene results too.
    if (!item->param("ai_enhancement_preset_asd_enable", true)) m_result.asd.reset();
    // Loaded once, so that facts, curves and the final write use the same tag map.
    const VYNVendorTagMap& tags = *m_vendorTags.load();
    const FrameFacts facts(*item, tags);
    // Stay empty when hdr_trans_preview is off; their entries are written all the same, with an
    // empty value.
    std::string hlgGamma, srgbGamma;
    if (item->param("hdr_trans_preview", false))
        updateGamma(facts, tags, item->physicCameraId, m_hlgGammaStr, m_srgbGammaStr, hlgGamma, srgbGamma);

    // The item's parameter and the manager's switch must both be on; otherwise the result goes out
    // as text.
    const bool asList = item->param("result_using_string", false) && m_vynResultUsingString;
    ResultWriter out(asList ? &result.params : nullptr);
    if (asList) out.add("result_using_string", "true");

    const ASDPipelineResult& asd = m_result.asd;
    const KV& asdList = asd.asdResult.resultList;
    const PreviewPipelineResult& preview = m_result.preview;
    out.add("camera_id", item->logicCameraId);
    if (item->pParamsHolder) {
        out.add("capture_mode", item->param("capture_mode"));
        out.add("aeTriggerState", item->param("aeTriggerState", 0));
        out.add("star_video_enable", item->param("star_video_enable", 0));
    }
    out.add("RTB_msg", preview.rtbOutputMsg);
    out.add("sat_master_camera_id", preview.satResult.masterCameraId);
    out.add("sat_active_map", preview.satResult.activeMap);
    // The scene detection's value comes first; the preview's own is used only when the former gave
    // none.
    out.add("LSD_is_dirty", lsdDirty == -1 ? preview.lsdDirty : lsdDirty);
    out.add("video_eis_on", preview.videoEisOn);
    out.add("buffer_Timestamp", preview.bufferTimestamp);
    out.add("video_last_frame", m_result.videoLastFrame);
    out.add("video_start_interpolation_frame", m_result.videoStartInterpolation);
    out.add("video_motion_detected", m_result.videoMotionDetected);
    out.add("ASD_scene_icon", asd.asdResult.currASDIcon);
    out.add("ASD_hdr_scope", asd.asdResult.hdrScope);
    out.add("ASD_update_icon", int{asd.updateIcon});
    out.add("ASD_capture_scene", asd.asdResult.aiSceneOut.captureScene);
    out.add("ASD_tuning_scene", asd.asdResult.aiSceneOut.tuningScene);
    out.add("ASD_hdr_scene", asd.asdResult.curHDRScene);
    // mergeResult calls resetGesture before packing, so a gesture from before a long pause is
    // already 0 here.
    out.add("Gesture_action_type", VYNParamsHolder::get<int>(asdList, "GESTURE_TYPE"));
    out.add("identity", result.timeStamp);
    out.add("frameId", static_cast<int>(result.image.frameId));
    // These two go out in list form only; the text has no entry for them.
    if (asList) {
        out.add("ASD_result_cls_names", VYNParamsHolder::get(asdList, "ASD_result_cls_names"));
        out.add("ASD_scene_text_seg_proportion",
                std::to_string(VYNParamsHolder::get<double>(asdList, "ASD_scene_text_seg_proportion")));
    }
    for (const char* key : {"composition_app_rect", "ai_composition_app_rect"})
        out.add(key, VYNParamsHolder::get(preview.compositionList, key));
    // Turned into strings here, so this group is marked STRING in the text although the values are
    // numbers.
    out.add("group_photo_enable", std::to_string(VYNParamsHolder::get<int>(asdList, "group_photo_enable")));
    out.add("group_photo_reason", std::to_string(VYNParamsHolder::get<uint32_t>(asdList, "group_photo_reason")));
    out.add("AI_perception_type", std::to_string(VYNParamsHolder::get<int>(asdList, "AI_perception_type")));
    out.add("AI_perception_score", std::to_string(VYNParamsHolder::get<double>(asdList, "AI_perception_score")));
    // Empty when the metadata lack the entry, which gives "[micro_distance;STRING;;]", so the
    // client can tell "unknown" from 0.
    out.add("micro_distance", facts.microDistance);
    out.add("final_micro_status", facts.finalMicroStatus);
    out.add("preview_hlg_gamma", hlgGamma);
    out.add("preview_srgb_gamma", srgbGamma);

    // In list form the entries already stand in result.params, and the metadata are left as they
    // are.
    if (asList) {
        VYN_LOGD(BLOCK, "callBackImg[0].reserveValue.size: %zu", result.params.size());
        return;
    }
    // Writes into the frame's metadata, so their buffer must still be locked; pipelineDataCallback
    // unlocks it only after this has returned.
    const int written = VYNMetadata::setMetadata(result.pInputImages->front().logicMetadata, tags, kResultTag,
                                                 out.text.data(), static_cast<int>(out.text.size()));
    VYN_LOGI(BLOCK, "res: %d, size: %zu, resultString: %s", written, out.text.size(), out.text.c_str());
}

void VYNPreviewManager::printMemTrace(AlgoPreviewProcessData* item) {
    uint64_t native;
    {
        // Guards the read of the counter alone; the drawing below runs without it.
        const std::lock_guard lock(VYNMemTrace::s_memLock);
        native = VYNMemTrace::s_nativeUsingSize;
    }
    const uint64_t buffers = VYNMemTrace::getTotalRefSize();
    // The peaks are members and never go down. They are taken only when a frame is labelled, so a
    // rise and fall between two frames goes unnoticed.
    m_nativePeak = std::max(m_nativePeak, native);
    m_hardwareBufferPeak = std::max(m_hardwareBufferPeak, buffers);
    char text[200];
    // snprintf cuts the text to 199 characters and a final zero if the numbers grow long. The
    // shift by 10 rounds down to whole KB: 2047 bytes show as 1.
    snprintf(text, sizeof text,
             "Native Heap: %zu KB\n HardWareBuffer: %zu KB\n Max Native heap: %zu KB\n Max HardWareBuffer: %zu KB\n "
             "frameid: %d, timestamp: %lld",
             size_t(native >> 10), size_t(buffers >> 10), size_t(m_nativePeak >> 10), size_t(m_hardwareBufferPeak >> 10),
             item->frameIndex, static_cast<long long>(item->identity));
    // Without an output image there is nothing to draw on, but the peaks are updated and the map
    // is printed anyway.
    if (!item->outputImages.empty())
        AutoTimeCalculater::printStringToYUV(item->outputImages.front().imageBuffer, text, 1);
    VYNMemTrace::mapPrint(0);
}

}  // namespace android
