// The records of quick pictures, made from those of their captures.

#include "reference/process/VYNRefFrameProcessor.h"

#include "algo/AlgoRun.h"
#include "base/VYNJsonParser.h"
#include "base/VYNText.h"
#include "base/VYNUtils.h"
#include "image/AlignSamples.h"
#include "image/RawInput.h"
#include "model/CaptureImages.h"
#include "model/CaptureKind.h"
#include "model/ExtensionBlocks.h"
#include "model/PixelFormats.h"
#include "model/SloganBlocks.h"
#include "reference/process/QuickAlgoList.h"

#include <pictral/AlgoInterface.h>
#include <pictral/AlgoUnitStatusMgr.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNCropUtils.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <system_error>
#include <thread>
#include <utility>

namespace android {
namespace {

bool isRaw(uint32_t format) { return format == kRaw10 || format == kRaw16; }

VynBufferDesc descOf(AHardwareBuffer* image) {
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    return desc;
}

void describeInput(VYNParamsHolder& params, const VynBufferDesc& image) {
    params.set("buffer_input_width", image.width);
    params.set("buffer_input_height", image.height);
    params.set("buffer_input_format", image.format);
}

// The picture outlives its capture, so it has blocks of its own of those that are shown with it, and none of the
// others.
void copyParams(PictralData& record, const PictralData& capture, bool withBlocks) {
    record.pParamsHolder = capture.pParamsHolder->copy();
    VYNParamsHolder& params = *record.pParamsHolder;
    // Taken out of the record's copy; the capture keeps its own entries.
    for (const char* key : {"thdr_grf_info", "aicutparambmpobj", "local_awb_debuginfo"}) params.remove(key);
    params.ownsBlocks = true;  // algorithms may name new ones
    // With blocks, the record gets copies of them. Without, they are taken out of its parameters
    // and the result is dropped. Either way this has to happen before the record ends, because
    // ownsBlocks is set and the capture's blocks must not be freed with the picture.
    withBlocks ? copyExtensionBlocks(params) : static_cast<void>(takeExtensionBlocks(params));
    // Needs both the capture's wish and the device's setting. describeWork makes the gain map's
    // info by this value and not by the capture's.
    params.set("ultra_hdr_enable",
               capture.param("ultra_hdr_enable", false) &&
                   VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.uhdr.support", false, ""));
    params.set("quick_jpeg_b2y", 1);
    params.set("10bits_enable", 0);
}

void describeCapture(PictralData& record, const PictralData& capture) {
    // Assigns the PictralHead part alone; what else the record needs from the capture is copied
    // one by one below.
    static_cast<PictralHead&>(record) = capture;
    record.metaIndex = 0;  // whichever it is in the capture, the frame is the first one here
    record.staticMetadata = capture.staticMetadata;
    record.pVendorTAG = capture.pVendorTAG;
    record.algoFlag = capture.algoFlag;
}

bool isMultiBurstCaptureCover(const PictralData& record) {
    return record.param("burst_capture_type", -1) == 2 && containsSubStr(record.param("picture_title"), "_COVER");
}

void copyDepthMapIfNeed(PictralData& record, PictralData& capture) {
    if (!isAlgoEnabled(&capture, ALGO_TYPE_BOKEH) || !capture.depthMap.depthBuffer) return;
    record.depthMap = capture.depthMap;
    // The assignment above also copied the address of the capture's depth block. It is replaced at
    // once by a copy, so that the two records don't share one. If the copy fails the pointer is
    // null and the picture goes on without depth.
    record.depthMap.depthBuffer =
        static_cast<uint8_t*>(copyTracedBlock(capture.depthMap.depthBuffer, capture.depthMap.depthBufferLen));
    if (!record.depthMap.depthBuffer) VYN_LOGI(LOGIC, "copyDepth failed !");
}

// The full-size picture of a deferred capture has the places as they are now; the quick one may get scaled ones.
void initWaterMarkInfoIfNeed(PictralData& record) {
    if (!isAlgoEnabled(&record, ALGO_TYPE_WATERMARK) || !record.param("quick_jpeg_watermark_process_in_vyn", false))
        return;
    int values[std::size(kWatermarkPlaces)];
    for (size_t i = 0; i < std::size(kWatermarkPlaces); ++i) {
        values[i] = record.param(kWatermarkPlaces[i].key, 0);
        record.pParamsHolder->set(kWatermarkPlaces[i].finalKey, values[i]);
    }
    // The log names six values by their place, so kWatermarkPlaces needs at least six entries, in
    // this order.
    VYN_LOGI(ALGO_WATERMARK, "makeupWdith: %d, makeupHeight: %d, makeupX: %d, makeupY: %d,  borderX: %d, borderY: %d",
             values[0], values[1], values[2], values[3], values[4], values[5]);
}

struct Size {
    uint32_t width, height;
};

Size sizeParam(const PictralData& data, const std::string& prefix, Size def) {
    // An empty prefix reads output_width and output_height, "pref_" reads pref_output_width and
    // pref_output_height. Missing values fall back to the given size.
    return {data.param(prefix + "output_width", def.width), data.param(prefix + "output_height", def.height)};
}

void scaleWatermarkPlaces(PictralData& record, const PictralData& capture, Size output, Size preferred) {
    // A preferred size of 0 can't be divided by, so the places stay as they are.
    if (preferred.width == 0 || preferred.height == 0) return;
    const float wide = static_cast<float>(output.width) / static_cast<float>(preferred.width);
    const float high = static_cast<float>(output.height) / static_cast<float>(preferred.height);
    const auto scale = [&](const char* key, float factor) {
        // Reads from the capture and writes to the record, so a place is scaled once however often
        // this runs. Adding 0.5 rounds: for an output 4000 wide and a preferred 8000, a width of
        // 301 becomes 150.5 and then 151.
        record.pParamsHolder->set(key, saturate<int>(factor * static_cast<float>(capture.param(key, 0)) + 0.5f));
    };
    scale("watermark_makeup_width", wide);
    scale("watermark_makeup_height", high);
    scale("watermark_border_x", wide);
    scale("watermark_border_Y", high);
    VYN_LOGI(LOGIC, "use standard watermark size");
}

// What the full-size picture of a deferred capture needs.
void prepareDeferredPicture(PictralData& record, PictralData& capture, Size quick) {
    // The slogan moves from the capture to the record, since the full-size picture is made from
    // the latter. The capture has none afterwards.
    record.sloganInfo = capture.sloganInfo;
    capture.sloganInfo.reset();

    const int featureType = capture.param("capture_feature_type", 0);
    // The index comes from the parameters and is kept within the array before it is used.
    const int index = std::clamp(capture.param("ref_frame_index", 0), 0, kMaxInputFrames - 1);
    const VynBufferDesc image = descOf(capture.vynInputBuff[index].imageBuffer);
    const Size output = sizeParam(capture, "", {image.width, image.height});
    const Size preferred = sizeParam(capture, "pref_", {image.width, image.height});
    const bool isFullBinning = capture.param("full_bining_qbc_open", false);
    // The preferred size counts when full binning is on and the feature is HR2EXPRE or the
    // resolution is enhanced. In other cases the output size is taken.
    const bool isPreferred =
        isFullBinning && (featureType == FEATURE_TYPE_HR2EXPRE || capture.param("turboraw_resolution_enhance", false));
    // These captures keep the output size, but their watermark places were given for the preferred
    // one and have to be brought to it.
    if (!isPreferred && isFullBinning && (featureType == FEATURE_TYPE_TRFB2D || featureType == FEATURE_TYPE_TRFLQBC))
        scaleWatermarkPlaces(record, capture, output, preferred);
    const Size& deferred = isPreferred ? preferred : output;
    record.pParamsHolder->set("defer_job_width", deferred.width);
    record.pParamsHolder->set("defer_job_height", deferred.height);
    VYN_LOGI(LOGIC, "outputWidth=%d, outputHeight=%d, refBufferSize.width=%d, refBufferSize.height=%d", output.width,
             output.height, quick.width, quick.height);
}

void logFrames(const PictralData& record) {
    for (int i = 0; i < record.frameNum; ++i) {
        const VYNBufferInfo& slot = record.vynInputBuff[i];
        VYN_LOGI(LOGIC,
                 "[%d/%d]: identity: %lld, frameId: %lld, timestamp: %lld, ev: %d, logicMeta: %p, physicMeta: %p, "
                 "imageBuffer: %p, tdataBuffer: %p",
                 i, record.frameNum, static_cast<long long>(record.identity), static_cast<long long>(slot.frameId),
                 static_cast<long long>(slot.timestamp), static_cast<int>(slot.evValue),
                 static_cast<void*>(record.logicMetadata[i]), static_cast<void*>(record.physicMetadata[i]),
                 static_cast<void*>(slot.imageBuffer), static_cast<void*>(slot.tdataBuffer));
    }
}

void listExposures(PictralData& record) {
    int64_t evs[kMaxInputFrames + 1]{};  // with a 0 at the end: a list of one could not be read back
    for (int i = 0; i < record.frameNum; ++i) evs[i] = record.vynInputBuff[i].evValue;
    // Three frames give four entries, the last of them 0; the array has room for that even when
    // the record is full. The colon belongs to the key, so readers have to use it too.
    record.pParamsHolder->setArray("input_ev_list:", evs, record.frameNum + 1);
}

void chooseIspFeature(PictralData& record) {
    const bool hasCoupleHdr = isAlgoEnabled(&record, ALGO_TYPE_COUPLE_HDR);
    int feature = hasCoupleHdr ? 2 : 1;
    // The first match wins. Differing exposure values give 4 even with couple HDR. If they are
    // equal, global_ev_enable gives 5 without couple HDR, while with it the 2 from above stays.
    if (record.param("exposure_composition_from_app", 0) != record.param("global_ev_value", 0))
        feature = 4;
    else if (record.param("global_ev_enable", false) && !hasCoupleHdr)
        feature = 5;
    record.pParamsHolder->set("offline_isp_feature", feature);
}

// ---- pixels

// Stored frames keep their whole view until the capture is finished; the quick picture shows what the user saw.
void cropDeferredRaw(PictralData& record, const PictralData& capture) {
    if (capture.param("capture_job_type", -1) != 1) return;
    for (int i = 0; i < record.frameNum; ++i)
        BufferRef(cropRawInput(capture, record.vynInputBuff[i], record.logicMetadata[i], record.physicMetadata[i]));
}

// Lets a stored capture look like a live one, whose frames were cut as they came, while places in them are looked for.
class FrameAsSeen {
public:
    // Changes the capture's own slot and crop until the destructor runs, so the object should live
    // no longer than the search. The slot and rectangle are saved before the cut because members
    // are initialised in the order of their declaration. The whole image that cropRawInput returns
    // isn't released here: mWhole still names it for the way back.
    FrameAsSeen(PictralData& capture, int index)
        : mCapture(capture),
          mFrame(capture.vynInputBuff[std::clamp(index, 0, kMaxInputFrames - 1)]),
          mWhole(mFrame),
          mWholeRect(capture.cropRect) {
        if (capture.param("capture_job_type", -1) != 1 || !cropRawInput(capture, mFrame, nullptr, nullptr)) return;
        mIsCut = true;
        const CropedInfo& cut = mFrame.cropInfo;
        // Moves an edge into the cut image and keeps it there. For a cut that starts at 500 and is
        // 3000 wide, the edges 200, 1700 and 4000 become 0, 1200 and 3000.
        const auto inside = [](int32_t edge, int32_t start, int32_t size) { return std::clamp(edge - start, 0, size); };
        static_cast<__tag_rect&>(capture.cropRect) = {
            inside(mWholeRect.left, cut.left, cut.width), inside(mWholeRect.top, cut.top, cut.height),
            inside(mWholeRect.right, cut.left, cut.width), inside(mWholeRect.bottom, cut.top, cut.height)};
    }
    ~FrameAsSeen() {
        if (!mIsCut) return;
        // The slot still names the cut image here, so it has to be released before the whole one
        // is put back, or its reference would be lost.
        VYN_BUFFER_RELEASE(mFrame.imageBuffer);
        mFrame = mWhole;
        static_cast<__tag_rect&>(mCapture.cropRect) = mWholeRect;
    }
    // A copy would release the cut image a second time.
    FrameAsSeen(const FrameAsSeen&) = delete;
    FrameAsSeen& operator=(const FrameAsSeen&) = delete;

private:
    PictralData& mCapture;
    VYNBufferInfo& mFrame;
    const VYNBufferInfo mWhole;
    const __tag_rect mWholeRect;
    bool mIsCut = false;
};

bool isInputOf(const PictralData& capture, const AHardwareBuffer* buffer) {
    return std::any_of(capture.vynInputBuff, capture.vynInputBuff + kMaxInputFrames,
                       [buffer](const auto& slot) { return slot.imageBuffer == buffer || slot.tdataBuffer == buffer; });
}

// The capture goes on with its frame while the quick picture is painted, or gives it back to the client. Null when
// there is no memory for a copy.
void takeOwnCopy(VYNBufferInfo& slot, const PictralData& capture) {
    for (AHardwareBuffer** buffer : {&slot.imageBuffer, &slot.tdataBuffer}) {
        // Buffers that aren't the capture's, such as those cut or developed for this picture, are
        // the record's own already and need no copy.
        if (!*buffer || !isInputOf(capture, *buffer)) continue;
        // Takes over the record's reference to the shared buffer and drops it at the end of the
        // round, whether or not the copy succeeds. The slot is overwritten on the next line and
        // couldn't release it any more.
        const BufferRef shared(*buffer);
        *buffer = static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(shared.get(), nullptr, false));
    }
}

// Algorithms want 10-bit samples in the low bits, where only captures of parallel modes have them already.
void takeOwnPictures(PictralData& record, const PictralData& capture) {
    // A base frame from the preview is treated as having its samples in the high bits, even in a
    // parallel mode.
    const bool isLow = !record.param("ref_frame_from_preview", false) && capture.param("is_vyn_parallel_mode", false) &&
                       isParallelMode(capture.capMode);
    for (int i = 0; i < record.frameNum; ++i) {
        VYNBufferInfo& slot = record.vynInputBuff[i];
        // Raw frames are left to developRaw, which copies them if they are still needed as raw.
        if (getDataType(descOf(slot.imageBuffer).format) != DATA_TYPE_YUV) continue;
        // The copy comes first because alignSamples changes the pixels in place, which must not
        // happen to the capture's frame. It can leave the slot null, hence the test below.
        takeOwnCopy(slot, capture);
        if (!isLow && slot.imageBuffer) alignSamples(slot.imageBuffer, false);
    }
}

}  // namespace

// ---- of a start

VYNRefFrameProcessor::Record VYNRefFrameProcessor::makeInitRecord(PictralData& capture) {
    // Describes a capture for preparing algorithms, without handing over pixels: the first frame
    // lends its size, format and metadata, but its buffer isn't put into the record.
    Record record = newRecord();
    describeCapture(*record, capture);
    copyParams(*record, capture, false);
    record->frameNum = 1;
    const VynBufferDesc image = descOf(capture.vynInputBuff[0].imageBuffer);
    describeInput(*record->pParamsHolder, image);
    // The capture keeps its metadata, so the record, which frees what it holds, needs copies.
    record->logicMetadata[0] = VYNMetadata::copyMetadata(capture.logicMetadata[0]);
    record->physicMetadata[0] = VYNMetadata::copyMetadata(capture.physicMetadata[0]);
    // Either sign of raw is enough, the announced image format or that of the first buffer.
    chooseInitAlgos(*record, isRaw(record->param("image_format", 0u)) || isRaw(image.format));
    return record;
}

// ---- of a picture

VYNRefFrameProcessor::Record VYNRefFrameProcessor::takeReferences(std::vector<VYNBufferInfo>& buffers,
                                                                  std::vector<void*>& logicMetadata,
                                                                  std::vector<void*>& physicMetadata) {
    Record record = newRecord();
    // Moves the entries of a list into the record. Those beyond kMaxInputFrames have no place
    // there and are released, since the caller has given them up. Clearing the list keeps the
    // caller from releasing what is now the record's.
    const auto take = [](auto& from, auto& to, auto release) {
        for (size_t i = 0; i < from.size(); ++i)
            if (i < kMaxInputFrames)
                to[i] = static_cast<std::remove_reference_t<decltype(to[i])>>(from[i]);
            else
                release(from[i]);
        from.clear();
    };
    const auto free = [](void* metadata) { VYN_FREE(metadata); };
    // Has to be counted before the buffers are taken, which empties their list.
    record->frameNum = static_cast<int>(std::min<size_t>(buffers.size(), kMaxInputFrames));
    take(buffers, record->vynInputBuff, [](const VYNBufferInfo& slot) {
        VYN_BUFFER_RELEASE(slot.imageBuffer);
        VYN_BUFFER_RELEASE(slot.tdataBuffer);
    });
    take(logicMetadata, record->logicMetadata, free);
    take(physicMetadata, record->physicMetadata, free);
    return record;
}

// The way of a picture from a client's thread: take the references, check the capture, tell the
// observer, cut stored raw frames, describe the work, make the pixels the record's own, develop
// raw and hand over to the worker. Later steps rely on earlier ones, as the sizes in describeWork
// are those of the frames after the cut.
int VYNRefFrameProcessor::process(PictralData* data, std::vector<VYNBufferInfo>& buffers,
                                  std::vector<void*>& logicMetadata, std::vector<void*>& physicMetadata,
                                  rect_info_t* crop) {
    // Stands before the checks, so that the lists are emptied on each way out. When a check fails,
    // the end of the record releases what was taken.
    Record record = takeReferences(buffers, logicMetadata, physicMetadata);
    if (!data || !data->pParamsHolder || data->param("is_from_camera_extension", false) ||
        data->param("ref_frame_process_done", false))
        return -1;
    // No base frame was chosen, so what was started for this capture is called off.
    if (data->param<int64_t>("ref_frame_index", -1) == -1 || data->param<int64_t>("ref_frame_timestamp", -1) == -1) {
        cancelProcess();
        return -1;
    }
    // From here on a further call for the same capture returns -1 above. A capture refused for
    // want of an index isn't marked.
    data->pParamsHolder->set("ref_frame_process_done", 1);
    {
        // Held during the call, so that the observer can't be replaced while it runs.
        const std::shared_lock lock(mObserverMutex);
        if (mObserver) mObserver->onRefGenerated(data);
    }
    cropDeferredRaw(*record, *data);
    describeWork(*record, *data, crop);
    takeOwnPictures(*record, *data);
    developRaw(*record, *data);
    return handOver(std::move(record));
}

// Fills the record with what the algorithms and callback read later: crop, sizes, parameters and
// the list of algorithms. Most values go to the record's own parameters. The capture is changed
// too: raw_remosaic_done is reset, its slogan may move, and FrameAsSeen alters it for a while.
void VYNRefFrameProcessor::describeWork(PictralData& record, PictralData& capture, const rect_info_t* crop) {
    AHardwareBuffer* const image = record.vynInputBuff[0].imageBuffer;
    const uint64_t joined = VYNCropUtils::getRefBufferSize(&capture, image);
    // Width and height come in one 64-bit number, the width in the low half. For 4000 x 3000 it is
    // 3000 * 2^32 + 4000.
    const Size size{static_cast<uint32_t>(joined), static_cast<uint32_t>(joined >> 32)};
    describeCapture(record, capture);
    // The caller's crop is used if it isn't empty and doesn't start below 0. Otherwise the region
    // is worked out from the capture, and only then is upscaleRect set as well.
    if (crop && crop->left >= 0 && crop->left < crop->right && crop->top >= 0 && crop->top < crop->bottom) {
        record.cropRect = *crop;
    } else {
        const int index = capture.param("ref_frame_index", 0);
        // Has to live through the call below. Its end, with this block, gives the capture its
        // whole frame back before the parameters are copied.
        const FrameAsSeen asSeen(capture, index);
        rect_info_t upscale;
        record.cropRect = VYNCropUtils::getRefCropRegion(&capture, index, &upscale, image);
        record.upscaleRect = upscale;
    }

    const bool isVersion2 = capture.param("quick_jpeg_version", 1) == 2;
    copyParams(record, capture, isVersion2);
    VYNParamsHolder& params = *record.pParamsHolder;
    for (const char* prefix : {"output_", "crop_"}) {
        params.set(std::string(prefix) + "width", size.width);
        params.set(std::string(prefix) + "height", size.height);
    }
    params.set("capture_master_pipeline", capture.param("capture_master_pipeline", 1));
    // Written to the capture, unlike the lines around it. The record's copy was made before and
    // keeps the former value.
    capture.pParamsHolder->set("raw_remosaic_done", 0);
    // Kept before ref_frame_index becomes 0 below; callback needs the old index to find the
    // exposure.
    params.set(kCaptureIndex, capture.param("ref_frame_index", 0));
    params.set(kCaptureCropType, getCropType(&capture));
    params.set("ref_frame_index", 0);
    params.set("copied_base_frame_index", 0);
    params.set("is_quad_to_binning_done", capture.param("is_quad_to_binning_done", false));
    if (record.param("ultra_hdr_enable", false)) record.pUltraHDRInfo = VYN_NEW(UltraHDRInfo);
    if (isMultiBurstCaptureCover(record)) params.set("is_multi_burst_capture_cover", 1);
    copyDepthMapIfNeed(record, capture);
    // Comes before prepareDeferredPicture, which may scale the places: the final keys have to get
    // the unscaled values.
    initWaterMarkInfoIfNeed(record);
    if (isVersion2 && capture.param("capture_job_type", -1) == 1) prepareDeferredPicture(record, capture, size);

    logFrames(record);
    listExposures(record);
    chooseWorkAlgos(record, capture);
    // Asks the record for couple HDR, so the algorithms have to be chosen first.
    chooseIspFeature(record);
    describeInput(params, descOf(image));
}

// Raw frames stay the capture's: developing makes a new image. Whoever asks for the picture waits for it, unless the
// worker shall do it, or still has to make the algorithm ready. What can't be developed is no picture.
void VYNRefFrameProcessor::developRaw(PictralData& record, const PictralData& capture) {
    // Taken out for now and put back at the end if the first frame is still raw. It thus stands in
    // the list at most once, and at the front.
    std::erase(record.algoFlag, ALGO_TYPE_RAW2YUV);
    VYNBufferInfo& slot = record.vynInputBuff[0];
    if (!isRaw(descOf(slot.imageBuffer).format)) return;
    // Without a worker nobody could develop the frame. The slot is set to null together with the
    // release, so that the record's end doesn't release the image again, and handOver sees that
    // there is no picture.
    if (!mMainWorker) return VYN_BUFFER_RELEASE(std::exchange(slot.imageBuffer, nullptr));
    bool isDeveloped = false;
    if (!VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.r2y.parallel", false, "")) {
        // Held from the test of mIsInitialised until the algorithm has returned, or it could be
        // released in between.
        const std::shared_lock lock(mDevelopMutex);
        if (mIsInitialised[ALGO_TYPE_RAW2YUV]) {
            const IspUser ispUser(*mAlgoInterface, record);
            const auto develop = mAlgoInterface->getWrapperAlgo(ALGO_TYPE_RAW2YUV)->refProcess;
            // A missing function counts as status 0, but the frame is then still raw, so the next
            // line takes it for a failure.
            const int status = develop ? develop(&record) : 0;
            isDeveloped = status == 0 && !isRaw(descOf(slot.imageBuffer).format);
            if (!isDeveloped) {
                VYN_LOGE(LOGIC, "the quick picture could not be developed, status: %d", status);
                // A failure here isn't passed on to the worker for a second try: the picture is
                // given up.
                return VYN_BUFFER_RELEASE(std::exchange(slot.imageBuffer, nullptr));
            }
        }
    }
    // Beside a developed frame there may be a darker raw one. Algorithms that want two get both or none.
    for (int i = 0; i < record.frameNum; ++i) {
        // With a developed first frame and a raw second one, the second alone is copied, as the
        // first is no longer the capture's. If the worker shall develop, both are copied, because
        // the capture may give its frames back before the worker gets to them.
        takeOwnCopy(record.vynInputBuff[i], capture);
        if (!record.vynInputBuff[i].imageBuffer) return VYN_BUFFER_RELEASE(std::exchange(slot.imageBuffer, nullptr));
    }
    // At the front, since the algorithms behind it work on the developed picture.
    if (!isDeveloped) record.algoFlag.insert(record.algoFlag.begin(), ALGO_TYPE_RAW2YUV);
}

// Without an image the client still learns which frame is the base.
int VYNRefFrameProcessor::handOver(Record record) {
    // Read once, so that the test and the call below use the same pointer.
    Worker* const worker = mMainWorker;
    if (worker && record->vynInputBuff[0].imageBuffer) return send(*worker, VYN_PROC, std::move(record));
    cancelProcess();
    try {
        // The record moves into the thread, which ends it after the client's call. If no thread
        // can be started, the record ends with the unused function object, so its buffers are
        // released on that way too.
        std::thread([this, record = std::move(record)]() mutable {
            callback(*record);
            AlgoUnitStatusMgr::getInstance()->setAllowRefUninitLocked(true);
            record.reset();  // the processor may end from here on
        }).detach();
    } catch (const std::system_error&) {
        VYN_LOGE(LOGIC, "no thread to tell the client of the base frame");
    }
    return 0;
}

}  // namespace android
