#include <pictral/PictralApi.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include "base/VYNErrorCode.h"
#include "base/VYNPlatform.h"
#include "model/PixelFormats.h"

using namespace android;

namespace {

enum MessageType { CAPTURE_RESULT = 0, PREVIEW_RESULT = 1, DROPPED_FRAME = 2 };
enum OutputKind { OUTPUT_HEIF = 1, OUTPUT_RAW = 2 };

constexpr uint32_t kJpegInBlob = 256;
constexpr std::string_view kTimingPrefix = "cb_timer";

// The description of a result as the application reads it, in the order of its keys.
class ResultInfo {
public:
    ResultInfo(const callback_data_t& result, int msgType) : mResult(result), mType(msgType) {
        if (result.image.imageBuffer) readBuffer();
    }

    void append(KV& out) const {
        appendCommon(out);
        appendCapture(out);
        appendPreview(out);
    }
    int messageType() const {
        if (mType == CAPTURE_RESULT) return mResult.outputFormat == OUTPUT_HEIF ? 3 : 1;
        return mType == PREVIEW_RESULT || mType == DROPPED_FRAME ? 2 : 0;
    }

private:
    bool isCapture() const { return mType == CAPTURE_RESULT; }
    bool isPreview() const { return mType == PREVIEW_RESULT; }
    bool isFrame() const { return isPreview() || mType == DROPPED_FRAME; }
    bool encodedHere() const { return mResult.heifInfo.fd > 0; }

    void readBuffer() {
        VynBufferDesc desc;
        camVynBufferDesc(mResult.image.imageBuffer, &desc);
        const bool tenBits = VYNParamsHolder::get<bool>(mResult.params, "10bits_enable") || is10Bit(desc.format);
        mWidth = desc.width;
        mHeight = desc.height;
        mStride = tenBits ? desc.rowStride / 2 : desc.rowStride;
        mBufferType = bufferType(desc.format, tenBits);
        if (isCapture())
            if (const PlaneLock lock(mResult.image.imageBuffer, kLockReadWrite); lock)
                mScanline = lock.planes.planes[0].scanline;
    }
    uint32_t bufferType(uint32_t format, bool tenBits) const {
        if (isMTKPlatform() && mResult.outputFormat == OUTPUT_HEIF && !encodedHere()) return kP010;
        if (format != kBlob) return format;
        if (!encodedHere()) return kJpegInBlob;
        return tenBits ? kVendorP010 : kNv21;
    }

    template <class T>
    static void add(KV& out, const char* key, T value) {
        out.push_back({std::string("resultinfo_") + key, std::to_string(value)});
    }
    static void addFlag(KV& out, const char* key, bool value) {
        out.push_back({std::string("resultinfo_") + key, value ? "true" : "false"});
    }
    int param(const char* key, int def) const { return VYNParamsHolder::get<int>(mResult.params, key, def); }

    void appendCommon(KV& out) const {
        const bool hasBuffer = mResult.image.imageBuffer;
        const __tag_rect none, &crop = hasBuffer ? mResult.cropRect : none,
                               &origin = hasBuffer ? mResult.originCropRect : none;
        add(out, "rotation", mResult.rotation);
        add(out, "identity", mResult.timeStamp);
        add(out, "app_algoflag", mResult.appAlgoFlag);
        add(out, "width", isCapture() ? mResult.imageWidth : mWidth);
        add(out, "height", isCapture() ? mResult.imageHeight : mHeight);
        add(out, "stride", mStride);
        add(out, "buffer_type", isCapture() && mResult.outputFormat == OUTPUT_RAW ? kRaw16 : mBufferType);
        add(out, "crop_left", crop.left);
        add(out, "crop_top", crop.top);
        add(out, "crop_right", crop.right);
        add(out, "crop_bottom", crop.bottom);
        add(out, "origin_crop_left", origin.left);
        add(out, "origin_crop_top", origin.top);
        add(out, "origin_crop_right", origin.right);
        add(out, "origin_crop_bottom", origin.bottom);
        add(out, "message_type", messageType());
        add(out, "scanline", mScanline);
    }
    void appendCapture(KV& out) const {
        const ProcessDataResult& preview = mResult.previewResult;
        add(out, "st_width", isCapture() ? mResult.superTextWidth : 0);
        add(out, "st_height", isCapture() ? mResult.superTextHeight : 0);
        addFlag(out, "has_st_result", isCapture() && mResult.superTextSizeChanged);
        add(out, "is_last_videoframe", isFrame() ? preview.videoLastFrame : 0);
        add(out, "is_start_interoplation", isPreview() ? preview.videoStartInterpolation : 0);
        add(out, "is_motion_detected", isPreview() ? preview.videoMotionDetected : 0);
        addFlag(out, "is_need_detach", isPreview() && preview.needDetach);
        addFlag(out, "heif_encode_in_vyn", isCapture() && (isMTKPlatform() || encodedHere()));
        addFlag(out, "dng_encode_in_vyn", isCapture() && mResult.outputFormat == OUTPUT_RAW);
        add(out, "noise_reduction_strength", isCapture() ? mResult.noiseReductionStrength : 0);
    }
    void appendPreview(KV& out) const {
        add(out, "ref_timestamp", isPreview() ? mResult.refTimestamp : -1);
        add(out, "cover_timestamp", isPreview() ? mResult.coverTimestamp : -1);
        add(out, "ref_ev", isPreview() ? param("resultinfo_ref_ev", 0) : 0);
        add(out, "frame_id", mResult.image.frameId);
        add(out, "output_picture_count", isCapture() ? param("resultinfo_output_picture_count", 0) : 0);
        add(out, "output_picture_index", isCapture() ? param("resultinfo_output_picture_index", 0) : 0);
        add(out, "ref_frame_type", isPreview() ? param("resultinfo_ref_frame_type", -1) : -1);
        add(out, "role", isCapture() ? mResult.image.role : -1);
        if (isFrame() && !mResult.pipelineName.empty())
            out.push_back({"resultinfo_pipeline_name", mResult.pipelineName});
        if (mResult.image.imageBuffer && !mResult.zoomSize.empty())
            out.push_back({"current_zoom_size", mResult.zoomSize});
    }

    const callback_data_t& mResult;
    const int mType;
    uint32_t mWidth = 0, mHeight = 0, mStride = 0, mBufferType = 0, mScanline = 0;
};

// The record's own parameters; the times go together into one text, "name:value,name:value".
std::string appendParams(const KV& params, KV& out) {
    std::string times;
    for (const auto& pair : params) {
        if (!pair.key.starts_with(kTimingPrefix)) {
            out.push_back(pair);
            continue;
        }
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
    if (errors.empty()) return;
    for (const auto& error : errors) {
        VYN_LOGD(LOGIC, "callback_error_code: %s, %s", error.key.c_str(), error.value.c_str());
        out.push_back(error);
    }
    out.push_back({"vyn_log_trigger", trigger ? "1" : "0"});
    VYN_LOGD(LOGIC, "trigger_errrorcode");
}

}  // namespace

void camVynSetResultInfo(const callback_data_t& result, int msgType, KV& out, const KV*) {
    const ResultInfo info(result, msgType);
    const KV* decision = result.pDecisionResult;
    VYN_LOGD(LOGIC, "callback msgType: %d, message Type: %d, stresult: %d, decisionResult size: %d", msgType,
             info.messageType(), result.superTextSizeChanged, decision ? static_cast<int>(decision->size()) : 0);
    info.append(out);
    if (decision) out.insert(out.end(), decision->begin(), decision->end());
    const std::string times = appendParams(result.params, out);
    appendErrorCodes(out);
    if (!times.empty()) out.push_back({"resultinfo_vyn_proc_times", times});
}
