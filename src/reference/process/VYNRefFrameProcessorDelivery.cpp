// How the client gets a quick picture, and the notice that its frame is chosen.

#include "reference/process/VYNRefFrameProcessor.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNText.h"
#include "encode/EncodeDump.h"
#include "encode/JpegCodec.h"
#include "encode/JpegExif.h"
#include "image/AlignSamples.h"
#include "model/ExtensionBlocks.h"
#include "model/Names.h"
#include "model/PixelFormats.h"
#include "reference/process/QuickAlgoList.h"
#include "reference/process/QuickGl.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNAlgoVisual.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <system_error>
#include <thread>

namespace android {
namespace {

constexpr int kTextInTheMiddle = 6;

// Where a frame stands in the list of exposures. Some captures have several frames of each.
int exposurePosition(const PictralData& record, int index) {
    switch (record.param("capture_feature_type", 0)) {
        case FEATURE_TYPE_TRIZ:
        case FEATURE_TYPE_TRIZ2D:
        case FEATURE_TYPE_TRFB2D:
        case FEATURE_TYPE_TRIZ2DQBC:
            // Integer division turns a frame index into a place in the exposure list: with
            // captureStreamNumber 2, frame 5 belongs to place 2.
            return divOrZero(index, record.param("captureStreamNumber", 1));
        default:
            return index;
    }
}

// The client's function travels through the parameters as a 64-bit number. Null means that nobody
// listens, so callers have to test the result before they call it.
VYNDataCallback clientOf(const PictralData& record) {
    return reinterpret_cast<VYNDataCallback>(record.param<int64_t>("jni_custom_data_callback_ptr", 0));
}

bool isOneOf(int value, std::initializer_list<int> values) {
    return std::find(values.begin(), values.end(), value) != values.end();
}

}  // namespace

// Sorts the base frame in two steps. The bracket mode picks a family, kinds 4 to 6 for the first
// set of modes and 0 to 3 for the second, and the exposure at the given position then picks the
// kind within it. A mode outside both sets, a feature type that doesn't fit the family or a
// position outside the list gives -1.
int VYNRefFrameProcessor::getRefBaseType(const VYNParamsHolder& params, int position, const int* evList, int count) {
    const int featureType = params.get("capture_feature_type", 0), zslFrames = params.get("zsl_frame_cnt", -1);
    const int bracketMode = params.get("decision_bracket_mode", 0);
    const bool isBracketOnly = isOneOf(bracketMode, {7, 28, 29, 30, 31});
    if (!isBracketOnly && !isOneOf(bracketMode, {25, 26, 27, 34})) {
        VYN_LOGE(LOGIC, "unexpected bracketMode %d to get ref frame type", bracketMode);
        return -1;
    }
    if (isBracketOnly && !isOneOf(featureType, {FEATURE_TYPE_TR, FEATURE_TYPE_TRIZ, FEATURE_TYPE_TR2D,
                                                FEATURE_TYPE_TRIZQBC, FEATURE_TYPE_TRNZSL_IZQBC}))
        return -1;
    // This family counts ZSL frames at the head of the list, so their number must be known. A
    // missing zsl_frame_cnt reads as -1 and is refused here as well.
    if (!isBracketOnly &&
        (zslFrames < 1 ||
         !isOneOf(featureType,
                  {FEATURE_TYPE_TR, FEATURE_TYPE_TRIZ, FEATURE_TYPE_TR2D, FEATURE_TYPE_TRIZQBC, FEATURE_TYPE_TRIZ2D,
                   FEATURE_TYPE_TRFB2D, FEATURE_TYPE_TRIZ2DQBC, FEATURE_TYPE_TRFLQBC, FEATURE_TYPE_TRNZSL_IZQBC}))) {
        VYN_LOGE(LOGIC, "unexpected zslFrameCnt %d or featureType %d for bracketMode: %d", zslFrames, featureType,
                 bracketMode);
        return -1;
    }
    // Also keeps the code below from an empty list: a position that passes implies a count of at
    // least 1, so min_element has something to point at.
    if (position < 0 || position >= count) return -1;

    // The lowest exposure is capped at 0. In a list of positive exposures a brighter frame thus
    // gets the middle kind and isn't taken for the darkest.
    const int lowest = std::min(0, *std::min_element(evList, evList + count)), ev = evList[position];
    const int first = isBracketOnly ? 4 : 1;  // the usual exposure, then another one, then the lowest
    // The order of the tests matters: a ZSL frame is kind 0 whatever its exposure, and 0 is tested
    // before the lowest, so a list of zeros counts as usual exposure. For mode 7 and exposures 0,
    // -12, -24 the positions 0, 1, 2 give 4, 5, 6. For mode 25 with one ZSL frame and exposures 0,
    // 0, -24 they give 0, 1, 3.
    const int type = !isBracketOnly && zslFrames > position ? 0
                     : ev == 0                              ? first
                     : ev == lowest                         ? first + 2
                                                            : first + 1;
    VYN_LOGI(LOGIC, "ref frame type: %d", type);
    return type;
}

// The image is the client's while the call lasts.
int VYNRefFrameProcessor::callback(PictralData& record) {
    // Without a client there is nothing to deliver, which counts as success.
    const VYNDataCallback client = clientOf(record);
    if (!client) return 0;
    std::vector<callback_data_t> results(1);
    callback_data_t& result = results.front();
    result.timeStamp = record.identity;
    result.refTimestamp = record.param<int64_t>("ref_frame_timestamp", -1);
    int crop[4]{};
    record.pParamsHolder->getArray("ref_frame_origin_crop_info", crop, 4);
    result.originCropRect = {crop[0], crop[1], crop[2], crop[3]};
    result.zoomSize = record.param("current_zoom_size");

    int evs[kMaxInputFrames]{};
    record.pParamsHolder->getArray("thdr_ev_list", evs, kMaxInputFrames);
    // describeWork sets ref_frame_index of the record to 0, since the base frame comes first
    // there, and keeps its index within the capture under kCaptureIndex. The exposure list is the
    // capture's, so that index is the one to look up.
    const int index = record.param(kCaptureIndex, record.param("ref_frame_index", 0));
    const int position = exposurePosition(record, index);
    const int type = getRefBaseType(*record.pParamsHolder, position, evs, kMaxInputFrames);
    VYNAlgoVisual::setRefFrameInfo(index, type);
    AHardwareBuffer* const image = record.vynInputBuff[0].imageBuffer;
    // A position outside the list is reported as exposure 0, together with type -1 from
    // getRefBaseType.
    const int ev = position >= 0 && position < kMaxInputFrames ? evs[position] : 0;
    // Buffers are passed on as the text of their addresses. The image can be null here: handOver
    // sends such records too, so that the client still gets the index, kind and timestamps.
    result.params = {{"resultinfo_ref_ev", std::to_string(ev)},
                     {"resultinfo_ref_frame_type", std::to_string(type)},
                     {"ref_buffer", addressText(image)}};
    if (record.pUltraHDRInfo && record.pUltraHDRInfo->pGainmap)
        result.params.push_back({"ref_gainmap_buffer", addressText(record.pUltraHDRInfo->pGainmap)});

    // The text is painted into the picture itself, before the encoder and the client get it, so it
    // shows in both the JPEG and the preview.
    if (mQuickJpegDebug >= 2)
        AutoTimeCalculater::printStringToYUV(
            image,
            "QuickJpeg\nid: " + std::to_string(record.identity) + "\nmode: " + record.param("capture_mode") + "\n",
            kTextInTheMiddle);
    {
        const HighSamples high(image);  // as encoders and clients have them
        // For a deferred capture this may put the JPEG into result.image, while ref_buffer goes on
        // naming the picture it was made from.
        if (record.param("capture_job_type", -1) == 1) doJpegProcessIfNeed(record, result);
        client(CALLBACK_MSG_PREVIEW_RESULT, results, nullptr, {});
    }
    // Must follow the client's call, because the results it reads refer to this memory.
    releaseExifDataMem(result.exifData);
    return 0;
}

// On a thread of its own: the choice of the base frame goes on meanwhile.
int VYNRefFrameProcessor::preCallback(PictralData* data) {
    if (!data || !data->pParamsHolder) return 0;
    const VYNDataCallback client = clientOf(*data);
    if (!client || data->param("livephoto_enable", 0) == 0 || data->param("ref_pre_callback_done", false)) return 0;
    // Set before the thread starts, so that a second call for the capture returns above even while
    // the first notice is on its way. It stays set when no thread can be had, so the notice isn't
    // tried again.
    data->pParamsHolder->set("ref_pre_callback_done", 1);
    // The thread gets copies of the few values it needs and no pointer to the capture, which may
    // be gone by the time it runs.
    const auto tell = [this, client, identity = data->identity, time = data->param<int64_t>("ref_frame_timestamp", 0)] {
        {
            const AutoTimeCalculater timer("preCallBack", 0, 0);
            std::vector<callback_data_t> results(1);
            results.front().timeStamp = identity;
            results.front().coverTimestamp = time;
            client(CALLBACK_MSG_PREVIEW_RESULT, results, nullptr, {});
        }
        // Last use of the processor on this thread. The block above has already ended the timer
        // and the results, so nothing is left to do once the notice stops counting as work.
        endWork();
    };
    // Counted before the thread exists. Counted on the thread instead, the notice could be missed
    // by someone who asks for work in between.
    beginWork();
    try {
        std::thread(tell).detach();
    } catch (const std::system_error&) {
        VYN_LOGE(LOGIC, "no thread to tell the client of the base frame");
        // The thread that would have ended the work doesn't exist, so the count is balanced here.
        endWork();
    }
    return 0;
}

// ---- the JPEG of a deferred capture

// The JPEG stands in the codec's own buffer until the next one is made, which the same thread does.
void VYNRefFrameProcessor::doJpegProcessIfNeed(PictralData& record, callback_data_t& result) {
    VYN_TRACE("VYNRefFrameProcessor::doJpegProcessIfNeed");
    const AutoTimeCalculater timer("doJpegProcessIfNeed", 0, 0);
    // Both conditions must hold, the client's wish for a JPEG and version 2. Otherwise the result
    // keeps what callback put there and no codec runs.
    if (!record.param("jpeg_callback_for_defer_job", false) || record.param("quick_jpeg_version", 1) != 2) return;
    VYNBufferInfo& slot = record.vynInputBuff[0];
    VynBufferDesc desc;
    camVynBufferDesc(slot.imageBuffer, &desc);
    record.pParamsHolder->set("heif_enable", 0);

    void* jpeg = nullptr;
    AutoTimeCalculater codecTimer("codecTime", 0, 0);
    const int status =
        jpegCodecProcess(&record, &jpeg, mAlgoInterface->getVynInterfaceLibHandle(), 0, JPEG_CALLER_QUICK, 0, 0);
    const int codecTime = codecTimer.getAlgoProcTime();
    // A status of 0 without a buffer is no JPEG either.
    const bool isJpeg = status == 0 && jpeg;
    const int outputFormat = record.param("output_format", 0);
    // A client that asked for NV21 or NV12 can do without the JPEG: it gets the uncompressed
    // picture, no error is set and jpeg_callback_for_defer_job stays 1.
    const bool isFailure =
        !isJpeg && outputFormat != static_cast<int>(kNv21) && outputFormat != static_cast<int>(kNv12);
    if (isFailure) {
        VYN_LOGE(LOGIC, "the quick JPEG failed, status: %d", status);
        // When the codec reports 0 but gives no buffer, -1 is stored, since 0 wouldn't read as an
        // error.
        VYNErrorCode::setErrorCode(ERROR_MAP_CAPTURE, ALGO_TYPE_POST_PROC, status != 0 ? status : -1, true);
    }

    result.image.frameId = slot.frameId;
    result.image.role = slot.role;
    // Without a JPEG the picture's own buffer takes its place, and a codecSize of 0 tells that it
    // isn't compressed.
    result.image.imageBuffer = isJpeg ? static_cast<AHardwareBuffer*>(jpeg) : slot.imageBuffer;
    result.appAlgoFlag = record.appAlgoFlag;
    result.codecSize = isJpeg ? static_cast<int32_t>(record.codecSize) : 0;
    // The size comes from the picture and not from the codec's buffer.
    result.imageWidth = desc.width;
    result.imageHeight = desc.height;
    result.cropRect = record.cropRect;
    if (mQuickJpegDebug != 0) {
        const PlaneLock lock(result.image.imageBuffer, kLockReadWrite);
        if (lock)
            dumpBytes(lock.planes.planes[0].data, static_cast<size_t>(result.codecSize), "quick/%s_%ux%u.jpg",
                      dumpTitle(record).c_str(), desc.width, desc.height);
    }
    // The memory filled in here is released by callback after the client has returned.
    fillJpegExifData(&result.exifData, &record);
    const KV told = {{"cb_timer_codec_time", std::to_string(codecTime)},
                     {"ref_exif_data_enable", "1"},
                     {"jpeg_callback_for_defer_job", isFailure ? "0" : "1"},
                     {"picture_date_time", record.param("picture_date_time")},
                     {"jpeg_callback_hardware_buf", record.param("jpeg_callback_hardware_buf")}};
    result.params.insert(result.params.end(), told.begin(), told.end());
    setExtenderFileToQuickJpeg(result, record);
    VYN_LOGI(LOGIC,
             "jpeg_for_defer_job: desc.width * desc.height (%d * %d), rawImage: %p, codecBuffer: %p, imageBuffer: %p, "
             "codecTime: %lld, KEY_JPEG_CALLBACK_HARDWARE_BUF=%s",
             desc.width, desc.height, static_cast<void*>(record.rawImage), jpeg,
             static_cast<void*>(result.image.imageBuffer), static_cast<long long>(codecTime),
             record.param("jpeg_callback_hardware_buf").c_str());
}

void VYNRefFrameProcessor::setExtenderFileToQuickJpeg(callback_data_t& result, const PictralData& record) {
    VYN_LOGI(LOGIC, "setExtenderFileToQuickJpeg start");
    ExtensionEntries entries(result.params);
    // The entries work on result.params itself, so they join what callback and doJpegProcessIfNeed
    // have put there. The totals are logged after finish.
    entries.addWatermark(record);
    entries.addWatermarkCapture(record);
    entries.addWatermarkColor(record);
    entries.addNamed(record, {EXT_WATERMARK_DIRECTOR, EXT_WATERMARK_FESTIVAL, EXT_WATERMARK_DEVICE,
                              EXT_WATERMARK_PARAMS, EXT_WATERMARK_CUSTOM_INFO, EXT_WATERMARK_FILTER});
    entries.finish(record);
    VYN_LOGI(LOGIC, "setExtenderFileToQuickJpeg end: extendDataSize=%u, exifTagFlags=%d", entries.total, entries.flags);
}

// ---- what the worker asks between two algorithms

// The watermark is drawn behind all others.
bool VYNRefFrameProcessor::shouldSkipAlgoFlag(const PictralData& record, AlgoType type) {
    if (type == ALGO_TYPE_WATERMARK) return true;
    const std::string raw = record.param("raw_value");
    // Rotation is left out when four things meet: the type is rotate-mirror, the capture is
    // deferred, its mode is master or professional, and raw_value asks for raw. A master capture
    // with "hq_raw" skips it, but a live one with the same value doesn't.
    return type == ALGO_TYPE_ROTATE_MIRROR && record.param("capture_job_type", -1) == 1 &&
           (record.capMode == CAP_MODE_MASTER || record.capMode == CAP_MODE_PROFESSIONAL) &&
           (raw == "raw" || raw == "hq_raw");
}

void VYNRefFrameProcessor::dumpQuickJpegIfNeed(const PictralData& record, size_t position) {
    if (mQuickJpegDebug == 0) return;
    const VYNBufferInfo& slot = record.vynInputBuff[0];
    // While an algorithm's result lies in a texture, the slot's buffer doesn't show it, so a copy
    // is read back. The copy is declared before the lock and therefore outlives it.
    const BufferRef ofTexture = slot.textureId != 0 && mGl ? mGl->copyOfTexture(slot) : nullptr;
    const PlaneLock lock(ofTexture ? ofTexture.get() : slot.imageBuffer, kLockRead);
    // A dump that can't be read is left out, and the picture goes on.
    if (!lock) return;
    const VynBufferPlanes& planes = lock.planes;
    // The position serves as an index into algoFlag, so it must name an entry of the list.
    dumpBytes(planes.planes[0].data, planes.size, "quick/%s_f%d_%ux%u_%ux%u_%d_%s.yuv", dumpTitle(record).c_str(),
              planes.format, planes.width, planes.height, planes.planes[0].rowStride, planes.planes[0].scanline,
              static_cast<int>(position), algoTypeToString(record.algoFlag[position]).c_str());
}

}  // namespace android
