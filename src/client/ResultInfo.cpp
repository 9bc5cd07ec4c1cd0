/*
 * Turns one callback record into the list of key and value texts that a client receives with a
 * result. camVynSetResultInfo has infoOf fill a vyn_result_info_t, with parts that depend on the
 * message type, and covertResultInfo2Vector write it out. Behind it come the decision result, the
 * record's own parameters, pending error codes and last the collected times. Everything is
 * appended: entries already in the list stay, and a key may occur more than once.
 */
#include <pictral/PictralApi.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include "base/VYNErrorCode.h"
#include "base/VYNPlatform.h"
#include "client/ClientState.h"
#include "model/PixelFormats.h"

#include <type_traits>
#include <utility>

using namespace android;

namespace {

enum MessageType { CAPTURE_RESULT = 0, PREVIEW_RESULT = 1, DROPPED_FRAME = 2 };
enum OutputKind { OUTPUT_HEIF = 1, OUTPUT_RAW = 2 };

constexpr uint32_t kJpegInBlob = 256;
constexpr std::string_view kTimingPrefix = "cb_timer";

// These numbers are what the client reads as message_type: 3 for a HEIF capture, 1 for another
// capture, 2 for both preview results and dropped frames, 0 for the rest.
int messageTypeOf(const callback_data_t& result, int type) {
    if (type == CAPTURE_RESULT) return result.outputFormat == OUTPUT_HEIF ? 3 : 1;
    return type == PREVIEW_RESULT || type == DROPPED_FRAME ? 2 : 0;
}

int paramOf(const callback_data_t& result, const char* key, int def) {
    return VYNParamsHolder::get<int>(result.params, key, def);
}

// A descriptor of 0 counts as none, so a record with a zeroed heifInfo is not taken for an encoded
// one.
bool isEncodedHere(const callback_data_t& result) { return result.heifInfo.fd > 0; }

// The first case that fits decides. On an MTK platform a HEIF result without a descriptor is kP010
// whatever the buffer's format. Otherwise a format other than kBlob passes through unchanged. A
// blob is kJpegInBlob without a descriptor, and with one it is kVendorP010 or kNv21, depending on
// the bit depth.
uint32_t bufferTypeOf(const callback_data_t& result, uint32_t format, bool tenBits) {
    if (isMTKPlatform() && result.outputFormat == OUTPUT_HEIF && !isEncodedHere(result)) return kP010;
    if (format != kBlob) return format;
    if (!isEncodedHere(result)) return kJpegInBlob;
    return tenBits ? kVendorP010 : kNv21;
}

void describeBuffer(const callback_data_t& result, vyn_result_info_t& info) {
    VynBufferDesc desc;
    camVynBufferDesc(result.image.imageBuffer, &desc);
    // Either sign is enough: the parameter can mark a result as ten bits though the format of its
    // buffer, a blob for instance, doesn't show it.
    const bool tenBits = VYNParamsHolder::get<bool>(result.params, "10bits_enable") || is10Bit(desc.format);
    info.width = desc.width;
    info.height = desc.height;
    // Ten-bit samples take two bytes each, so the row stride in bytes is halved to count samples:
    // 8192 bytes become 4096. Otherwise the byte count is kept.
    info.stride = tenBits ? desc.rowStride / 2 : desc.rowStride;
    info.bufferType = bufferTypeOf(result, desc.format, tenBits);
    info.crop = result.cropRect;
    info.originCrop = result.originCropRect;
    info.zoomSize = result.zoomSize;
}

// Runs after describeBuffer and replaces some of its values: width and height become those of the
// picture instead of the buffer, and a raw output sets its own buffer type. In the other order the
// buffer's values would win.
void describeCapture(const callback_data_t& result, vyn_result_info_t& info) {
    info.stWidth = result.superTextWidth;
    info.stHeight = result.superTextHeight;
    info.hasStResult = result.superTextSizeChanged;
    info.width = result.imageWidth;
    info.height = result.imageHeight;
    if (result.outputFormat == OUTPUT_RAW) info.bufferType = kRaw16;
    info.noiseReductionStrength = result.noiseReductionStrength;
    info.heifEncodeInVyn = isMTKPlatform() || isEncodedHere(result);
    info.dngEncodeInVyn = result.outputFormat == OUTPUT_RAW;
    info.outputPictureCount = paramOf(result, "resultinfo_output_picture_count", 0);
    info.outputPictureIndex = paramOf(result, "resultinfo_output_picture_index", 0);
    info.role = result.image.role;
    // A capture may come without a buffer; the scanline then keeps its initial value, as it does
    // when the lock fails.
    if (!result.image.imageBuffer) return;
    // The plane layout is read while the lock is held, which ends with this statement.
    if (const PlaneLock lock(result.image.imageBuffer, kLockReadWrite); lock)
        info.scanline = lock.planes.planes[0].scanline;
}

void describePreview(const callback_data_t& result, vyn_result_info_t& info) {
    const ProcessDataResult& preview = result.previewResult;
    info.isMotionDetected = preview.videoMotionDetected;
    info.isStartInterpolation = preview.videoStartInterpolation;
    info.coverTimestamp = result.coverTimestamp;
    info.refTimestamp = result.refTimestamp;
    info.isNeedDetach = preview.needDetach;
    info.refEv = paramOf(result, "resultinfo_ref_ev", 0);
    // A missing type reads as -1, so it can be told from a type 0, whereas a missing refEv reads
    // as 0.
    info.refFrameType = paramOf(result, "resultinfo_ref_frame_type", -1);
}

vyn_result_info_t infoOf(const callback_data_t& result, int type) {
    vyn_result_info_t info;
    info.rotation = result.rotation;
    info.identity = result.timeStamp;
    info.appAlgoFlag = result.appAlgoFlag;
    info.frameId = result.image.frameId;
    info.messageType = messageTypeOf(result, type);
    // Without a buffer, size, stride, buffer type and crops are not filled in here. For a capture,
    // describeCapture still sets the size.
    if (result.image.imageBuffer) describeBuffer(result, info);
    if (type == CAPTURE_RESULT) describeCapture(result, info);
    if (type == PREVIEW_RESULT) describePreview(result, info);
    // A dropped frame gets these two values as well, so that the end of a video is reported even
    // if its last frame was dropped.
    if (type == PREVIEW_RESULT || type == DROPPED_FRAME) {
        info.pipelineName = result.pipelineName;
        info.isLastVideoFrame = result.previewResult.videoLastFrame;
    }
    return info;
}

// The record's own parameters; the times go together into one text, "name:value,name:value".
std::string appendParams(const KV& params, KV& out) {
    std::string times;
    for (const auto& pair : params) {
        if (!pair.key.starts_with(kTimingPrefix)) {
            out.push_back(pair);
            continue;
        }
        // The extra 1 skips the separator behind the prefix: "cb_timer_x" gives "x". A key that is
        // just the prefix gives an empty name. With "cb_timer_x" as 5 and "cb_timer_y" as 7 the
        // text becomes "x:5,y:7".
        const std::string name =
            pair.key.size() > kTimingPrefix.size() ? pair.key.substr(kTimingPrefix.size() + 1) : "";
        times += (times.empty() ? "" : ",") + name + ":" + pair.value;
    }
    return times;
}

void appendErrorCodes(KV& out) {
    KV errors;
    bool trigger = false;
    VYNErrorCode::getErrorCodeList(errors, trigger);
    // Without errors the trigger is not sent either, so its absence means that there was nothing
    // to report.
    if (errors.empty()) return;
    for (const auto& error : errors) {
        VYN_LOGD(LOGIC, "callback_error_code: %s, %s", error.key.c_str(), error.value.c_str());
        out.push_back(error);
    }
    out.push_back({"vyn_log_trigger", trigger ? "1" : "0"});
    VYN_LOGD(LOGIC, "trigger_errrorcode");
}

}  // namespace

// The keys and the text forms are what the client parses, so a renamed key breaks it. Pipeline
// name and zoom size are left out when empty, and the zoom size has a key without the common
// prefix.
void covertResultInfo2Vector(KV& out, const vyn_result_info_t& info) {
    const auto add = [&out](const char* key, auto value) {
        std::string text;
        // std::to_string would turn a bool into "1" or "0". The parameter is taken by value, so
        // its type is plain bool even for a member of a const record.
        if constexpr (std::is_same_v<decltype(value), bool>)
            text = value ? "true" : "false";
        else
            text = std::to_string(value);
        out.push_back({std::string("resultinfo_") + key, std::move(text)});
    };
    add("rotation", info.rotation);
    add("identity", info.identity);
    add("app_algoflag", info.appAlgoFlag);
    add("width", info.width);
    add("height", info.height);
    add("stride", info.stride);
    add("buffer_type", info.bufferType);
    add("crop_left", info.crop.left);
    add("crop_top", info.crop.top);
    add("crop_right", info.crop.right);
    add("crop_bottom", info.crop.bottom);
    add("origin_crop_left", info.originCrop.left);
    add("origin_crop_top", info.originCrop.top);
    add("origin_crop_right", info.originCrop.right);
    add("origin_crop_bottom", info.originCrop.bottom);
    add("message_type", info.messageType);
    add("scanline", info.scanline);
    add("st_width", info.stWidth);
    add("st_height", info.stHeight);
    add("has_st_result", info.hasStResult);
    add("is_last_videoframe", info.isLastVideoFrame);
    add("is_start_interoplation", info.isStartInterpolation);
    add("is_motion_detected", info.isMotionDetected);
    add("is_need_detach", info.isNeedDetach);
    add("heif_encode_in_vyn", info.heifEncodeInVyn);
    add("dng_encode_in_vyn", info.dngEncodeInVyn);
    add("noise_reduction_strength", info.noiseReductionStrength);
    add("ref_timestamp", info.refTimestamp);
    add("cover_timestamp", info.coverTimestamp);
    add("ref_ev", info.refEv);
    add("frame_id", info.frameId);
    add("output_picture_count", info.outputPictureCount);
    add("output_picture_index", info.outputPictureIndex);
    add("ref_frame_type", info.refFrameType);
    add("role", info.role);
    if (!info.pipelineName.empty()) out.push_back({"resultinfo_pipeline_name", info.pipelineName});
    if (!info.zoomSize.empty()) out.push_back({"current_zoom_size", info.zoomSize});
}

void camVynSetResultInfo(const callback_data_t& result, int msgType, KV& out, const KV*) {
    const vyn_result_info_t info = infoOf(result, msgType);
    const KV* decision = result.pDecisionResult;
    VYN_LOGD(LOGIC, "callback msgType: %d, message Type: %d, stresult: %d, decisionResult size: %d", msgType,
             info.messageType, result.superTextSizeChanged, decision ? static_cast<int>(decision->size()) : 0);
    covertResultInfo2Vector(out, info);
    if (decision) out.insert(out.end(), decision->begin(), decision->end());
    const std::string times = appendParams(result.params, out);
    // Reported ahead of appendErrorCodes, so that a code recorded by this report can still go out
    // with the same result.
    if (msgType == CALLBACK_MSG_CAPTURE_RESULT && lacksAlgoLibrary()) reportFrameworkError(FRAMEWORK_NO_ALGO_LIBRARY);
    appendErrorCodes(out);
    // The times are held back to the end and sent as one entry, which is left out if the record
    // had none.
    if (!times.empty()) out.push_back({"resultinfo_vyn_proc_times", times});
}
