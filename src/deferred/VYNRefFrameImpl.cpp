/*
 * Records a capture for a later replay and chooses its reference frame. The calls are
 * startCapture, which a later burst shot goes without, addFrameBuff for each frame, then
 * processImage, which hands out the whole recording, or cancelProcess, which hands out start and
 * frames. mCaptureData holds what will be stored, mProcessData the inputs as one record for the
 * choice; openCapture makes both and resetData drops both, so a null mCaptureData means that no
 * capture is open. Image buffers are borrowed and taken out of the record before it is destroyed.
 * No lock is taken here, so calls must not overlap.
 */
#include "deferred/VYNRefFrameImpl.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNPlatform.h"
#include "base/VYNPlatformClients.h"
#include "manager/FrameSlots.h"
#include "manager/StoredBlocks.h"
#include "manager/VYNCaptureManager.h"
#include "model/CameraMap.h"
#include "model/ExposureFunctions.h"
#include "model/ExtensionBlocks.h"
#include "model/FileParams.h"
#include "model/Names.h"
#include "model/PixelFormats.h"
#include "model/SloganBlocks.h"
#include "reference/process/VYNRefFrameProcessor.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNPulvane.h>
#include <pictral/VynBuffer.h>

#include <unistd.h>

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>

namespace android {

namespace {

void logInputs(const char* when, const PictralData& record) {
    if (!vynlog::enabled(VYN_LOG_DEBUG, vynlog::LOGIC)) return;
    for (int i = 0; i < record.frameNum; ++i) {
        const VYNBufferInfo& slot = record.vynInputBuff[i];
        VynBufferDesc desc;
        camVynBufferDesc(slot.imageBuffer, &desc);
        VYN_LOGD(LOGIC,
                 "[%s] %d/%d, frameId: %lld, timestamp: %lld, role %d, format: %d, wxh: %dx%d, stride: %d, logicMeta: "
                 "%p, physicMeta: %p, imageBuffer: %p, tdataBuffer: %p",
                 when, i, record.frameNum, static_cast<long long>(slot.frameId), static_cast<long long>(slot.timestamp),
                 slot.role, desc.format, desc.width, desc.height, desc.rowStride, record.logicMetadata[i],
                 record.physicMetadata[i], slot.imageBuffer, slot.tdataBuffer);
    }
}

// What the job will be replayed with.
void logFrames(const CaptureData& capture) {
    for (size_t j = 0; j < capture.frameItems.size(); ++j) {
        if (capture.frameItems[j].imageInfos.empty()) continue;
        const image_info_t& image = capture.frameItems[j].imageInfos.front();
        VYN_LOGI(LOGIC, "outputData imageInfos: j=%zu, frameId=%lld, role=%d, imageBuffer: %p", j,
                 static_cast<long long>(image.frameId), image.role, static_cast<void*>(image.imageBuffer));
    }
}

// As in a live capture, the library owns those that a request or a cancel names. The replay asks for files when it can
// use them.
void closeFiles(const KV& params) {
    // A missing key reads as -1; descriptor 0 is a valid one and gets closed. Callers must be
    // through with the files, since the numbers in params are stale afterwards.
    for (const char* const key : kFileParams)
        if (const int fd = VYNParamsHolder::get(params, key, -1); fd >= 0) close(fd);
}

}  // namespace

VYNRefFrameImpl::VYNRefFrameImpl(VYNDataCallback data, VYNCaptureManager* manager)
    : mDataCallback(data), mCaptureManager(manager) {
    VYN_LOGI(LOGIC, "VYNRefFrameImpl start");
}

// resetData has to run before the members go, or the record would be destroyed with borrowed
// buffers still in its slots.
VYNRefFrameImpl::~VYNRefFrameImpl() { resetData(); }

void VYNRefFrameImpl::setRefFrameObserver(IRefFrameProcessorObserver* observer) {
    mRefFrameObserver = observer;
    VYNRefFrameProcessor* const processor = mCaptureManager ? mCaptureManager->getRefFrameProcessor() : nullptr;
    if (processor) processor->setRefProcessObserver(observer);
}

// ---- the open capture

void VYNRefFrameImpl::openCapture() {
    // Callers come here with nothing open: startCapture resets first, addFrameBuff tests for a
    // null mCaptureData. Assigning over a filled record would destroy it without the detaching in
    // resetData.
    mCaptureData = std::make_unique<CaptureData>();
    mProcessData = makeRecord(mCaptureManager ? mCaptureManager->getVendorTAG() : nullptr);
    mProcessData->pParamsHolder->ownsBlocks = true;
}

// What the frames brought stays with them; tuning data that the manager took out of metadata go with the record, and so
// does a depth map that no item has.
void VYNRefFrameImpl::resetData() {
    if (mProcessData) {
        // Addresses are compared, not positions, so a borrowed buffer is found in whichever slot
        // and pointer it stands. What isn't in the set stays in the record and goes with it.
        std::set<AHardwareBuffer*> borrowed;
        for (const DeferItemData& item : mCaptureData->frameItems)
            for (const image_info_t& image : item.imageInfos) borrowed.insert(image.imageBuffer);
        for (VYNBufferInfo& slot : mProcessData->vynInputBuff) {
            for (AHardwareBuffer** buffer : {&slot.imageBuffer, &slot.tdataBuffer, &slot.subImageBuffer})
                if (borrowed.contains(*buffer)) *buffer = nullptr;
        }
        // The record must let go of the metadata pointers, too, before the reset below destroys
        // it.
        std::fill(std::begin(mProcessData->logicMetadata), std::end(mProcessData->logicMetadata), nullptr);
        std::fill(std::begin(mProcessData->physicMetadata), std::end(mProcessData->physicMetadata), nullptr);
    }
    mProcessData.reset();
    mCaptureData.reset();
}

// Needs a manager, which both callers have checked. The parameters go in first, because the later
// steps work on the record that takeParams has filled; getVYNCapMode also needs the cameraId to be
// set.
RecordPtr VYNRefFrameImpl::newRecord(const KV& params) {
    RecordPtr record = makeRecord(mCaptureManager->getVendorTAG());
    takeParams(*record, params);
    takeIdentity(*record);
    takeFrameFields(*record);
    record->capMode = getVYNCapMode(record->param("capture_mode"), record->cameraId);
    return record;
}

int VYNRefFrameImpl::startCapture(const KV& params) {
    VYN_LOGI(LOGIC, "startCapture start");
    resetData();
    openCapture();
    mCaptureData->startItem.params = params;
    std::fill(std::begin(mInputEvList), std::end(mInputEvList), 0);
    // Without a manager the start parameters are recorded and the call counts as a success.
    if (!mCaptureManager) return 0;

    const RecordPtr record = newRecord(params);
    // The new record lives just for this call. What later steps need is copied to the holder of
    // mProcessData, or into members for the frames to come.
    VYNParamsHolder &start = *record->pParamsHolder, &kept = *mProcessData->pParamsHolder;
    mCapVisualEnable = start.get("picture_visualization_enable", 0);
    mRearSelfMode = start.get("rearSelfMode", 0);
    kept.set("turbo_raw_sence", start.get("turbo_raw_sence", 0));
    kept.set("previewdecision_sensor_mode", start.get("previewdecision_sensor_mode", -1));
    for (const char* key : {"filter_enable", "blacksoft_enable"}) kept.set(key, start.get(key, false));
    VYN_LOGI(LOGIC, "capMode is [%d], params: %s", record->capMode, start.toString().c_str());
    record->staticMetadata = mCaptureManager->getMetadataByLogicCameraId(record->logicCameraId);
    // No frame has arrived, so there is no metadata to pass; completeRecord repeats the mapping
    // with that of the first frame.
    record->physicCameraId = logic2Physic(nullptr, record->pVendorTAG, record->logicCameraId, &start, record->capMode,
                                          start.get("capture_master_pipeline", -1), true);
    record->frameNum = mCaptureManager->getCaptureFrameNum(record.get());
    VYN_LOGI(LOGIC,
             "app set init mode: %d, logic cameraId: %d, physicCameraId: %d, capture frameNum: %d, staticMetadata: %p",
             record->capMode, record->logicCameraId, record->physicCameraId, record->frameNum, record->staticMetadata);
    std::vector<std::string> names = splitNames(start.get("capture_algo_list"));
    const std::string found = takeAlgos(
        *record, names, mCaptureManager->disabledAlgosOf(*record, true), [](int index, AlgoType type, int size) {
            return formatText(" [%2d]: %2d, string: %s, size: %d", index, type, algoTypeToString(type).c_str(), size);
        });
    VYN_LOGI(BLOCK, "found algo:%s", found.c_str());

    if (VYNRefFrameProcessor* const processor = mCaptureManager->getRefFrameProcessor())
        processor->init(record.get(), VYN_QUICK_INIT, true);
    setAddress(start, "vash_ptr", mCaptureManager->getBoostClient());
    mCaptureManager->onStartCapture(record.get());
    // Moved, as the local record ends with this call: processImage passes the map on to the
    // process item. The observer below gets the record without it.
    mProcessData->depthMap = std::exchange(record->depthMap, {});
    if (mRefFrameObserver) mRefFrameObserver->onStartCapture(record.get());
    VYN_LOGI(LOGIC, "startCapture end, mCapVisualEnable = %d", mCapVisualEnable);
    return 0;
}

// ---- frames

int VYNRefFrameImpl::addFrameBuff(const std::vector<image_info_t>& images, const KV& params) {
    VYN_TRACE("VYNRefFrameImpl::addFrameBuff");
    if (images.empty()) return -1;
    VYN_LOGI(LOGIC, "addFrameBuff start, frameId: %lld, imageBuffer: %p, role: %d",
             static_cast<long long>(images.front().frameId), images.front().imageBuffer, images.front().role);
    if (!mCaptureData) {
        // A later shot of a burst has no startCapture of its own, so it opens the capture here.
        // Its start item stays empty, and mCapVisualEnable and mRearSelfMode keep the values of
        // the last start.
        constexpr int kLaterShot = 1;  // of a burst that was started once
        if (VYNParamsHolder::get(params, "burst_capture_type", -1) != kLaterShot) {
            VYN_LOGE(LOGIC, "no capture is recorded");
            return -1;
        }
        openCapture();
    }
    // Recorded before fillProcParamParallel gets the images and mProcessData: resetData learns
    // from these items which buffers are borrowed, also when a later step here returns -1.
    mCaptureData->frameItems.push_back({params, images, {}, {}});
    if (!mCaptureManager) {
        VYN_LOGE(LOGIC, "ERROR! mCaptureManager is null");
        return -1;
    }

    const RecordPtr frame = newRecord(params);
    VYNParamsHolder& holder = *frame->pParamsHolder;
    adjustEvValue(&holder);
    VYN_LOGI(LOGIC, "capMode=%d, pVendorTAG=%p, params: %s", frame->capMode, frame->pVendorTAG,
             holder.toString().c_str());
    std::vector<std::string> names = splitNames(holder.get("capture_algo_list"));
    if (names.empty()) {
        VYN_LOGE(LOGIC, "algoFlag is null");
        return -1;
    }
    const std::string found = takeAlgos(
        *frame, names, mCaptureManager->disabledAlgosOf(*frame, true),
        [](int index, AlgoType type, int) { return formatText(" %d: %s", index, algoTypeToString(type).c_str()); });
    VYN_LOGI(BLOCK, "algo_proc: %s", found.c_str());
    holder.set("need_call_add_frame", mCaptureManager->needCallAddFrame(frame.get()));
    frame->frameNum = mCaptureManager->getCaptureFrameNum(frame.get());
    const int size =
        mCaptureManager->fillProcParamParallel(frame.get(), images, mProcessData.get(), true, mRearSelfMode);
    // Ahead of the test of size, so that the early return also destroys a frame record without
    // inputs.
    frame->clearInputs();  // they are the capture's
    // The last frame wins, and one without a role sets 0; completeRecord falls back on this value.
    mProcessData->pParamsHolder->set("master_role", holder.get("master_role", 0));
    if (mCapVisualEnable != 0) {
        VynBufferDesc desc;
        camVynBufferDesc(images.front().imageBuffer, &desc);
        setHALTime(*frame, desc.format);
    }
    if (size < 0) {
        VYN_LOGE(LOGIC, "ERROR! mode: %d", frame->capMode);
        return -1;
    }
    keepDataspace(images.front(), params);
    VYN_LOGI(LOGIC, "addFrameBuff end");
    return 0;
}

// Encoders need it, and stored pixels don't tell it.
void VYNRefFrameImpl::keepDataspace(const image_info_t& image, const KV& params) {
    constexpr char kKey[] = "input_buffer_dataspace";
    const bool isMain = image.role == IMAGE_ROLE_MAIN || image.role == IMAGE_ROLE_FRONT;
    int dataspace = VYNParamsHolder::get(params, kKey, 0);
    // The parameter goes first; the buffer is asked when that gives 0, which stands for unknown.
    if (dataspace == 0) camVynBufferGetDataspace(image.imageBuffer, &dataspace);
    if (!isMain || dataspace == 0) return;
    // The back item is the frame that addFrameBuff has just added. With several main or front
    // frames, the record keeps the value of the last one whose dataspace is known.
    mCaptureData->frameItems.back().params.push_back({kKey, std::to_string(dataspace)});
    mProcessData->pParamsHolder->set(kKey, dataspace);
}

void VYNRefFrameImpl::setHALTime(const PictralData& record, uint32_t format) {
    // Milliseconds since the click, where 0 means that no click time came. A click at 10000 and a
    // present time of 10350 give 350, in mRawTime for kRaw16 and in mYuvTime for other formats; a
    // later frame of the same kind overwrites it.
    if (const auto shutter = record.param<uint64_t>("shutter_button_click_time", 0); shutter != 0)
        (format == kRaw16 ? mRawTime : mYuvTime) = static_cast<uint32_t>(getPresentTime() - shutter);
    VYN_LOGI(LOGIC, "mYuvTime=%d, mRawTime=%d, desc.format=0x%08x", mYuvTime, mRawTime, format);
}

// ---- the request

int VYNRefFrameImpl::processImage(const KV& params, slogan_info_v& watermark, CaptureData& out, bool forceStart) {
    constexpr int kResourceAction = 18, kResourceTimeout = 150;
    VYN_TRACE("VYNRefFrameImpl::processImages");
    if (!mCaptureData) return -1;
    const ZMUResource resource(kResourceAction, kResourceTimeout);
    const AutoTimeCalculater timer("processImage", 20, 0);
    VYN_LOGI(LOGIC, "processImage start");
    // With a manager, completeRecord puts the request's parameters into the holder; without one,
    // the loop below does it and no reference is chosen.
    if (mCaptureManager) chooseReference(params, watermark, forceStart);

    VYNParamsHolder& holder = *mProcessData->pParamsHolder;
    if (!mCaptureManager)
        for (const auto& [key, value] : params) holder.set(key, value);
    // Writes the values kept in mInputEvList, which completeRecord read after adjustEvValue, back
    // to the holder.
    if (!holder.get("is_remap_input_evlist", false)) holder.setArray("input_ev_list:", mInputEvList, kMaxInputFrames);
    // Built after the choice, so that values it wrote to the holder, such as meta_index, can go
    // into the stored request, and before the next line takes the extension blocks out of the
    // holder.
    mCaptureData->processItem = {storableParams(holder), {}, watermark, std::exchange(mProcessData->depthMap, {})};
    freeExtensionBlocks(takeExtensionBlocks(holder));
    closeFiles(params);
    // A copy, and the changes below are made in it alone: resetData still needs the full list of
    // buffers in mCaptureData.
    out = *mCaptureData;
    if (out.startItem.params.empty()) VYN_LOGE(LOGIC, "params of the start item is empty.");
    // Both times go back to 0 as they are read, so the next capture doesn't inherit them.
    if (mCapVisualEnable != 0) {
        out.processItem.params.push_back({"rawTime_for_defer_job", std::to_string(std::exchange(mRawTime, 0))});
        out.processItem.params.push_back({"yuvTime_for_defer_job", std::to_string(std::exchange(mYuvTime, 0))});
    }
    closeReleasedImages(out);
    logFrames(out);
    // The observer hears of a cancel if the holder doesn't say that the reference work was done.
    // This must come before resetData, which destroys the holder and the start item.
    if (mRefFrameObserver && !holder.get("ref_frame_process_done", false))
        mRefFrameObserver->onRefCancelled(mCaptureData->startItem.params);
    resetData();
    VYN_LOGI(LOGIC, "processImage end");
    return 0;
}

void VYNRefFrameImpl::chooseReference(const KV& params, const slogan_info_v& watermark, bool forceStart) {
    VYN_TRACE("VYNRefFrameImpl::doRefProcessImage");
    AutoTimeCalculater timer("doRefProcessImage", 20, 0);
    PictralData& record = *mProcessData;
    completeRecord(params, watermark);
    logInputs("befor", record);
    mCaptureManager->remapStoredInputs(&record);
    setAddress(*record.pParamsHolder, "vash_ptr", mCaptureManager->getBoostClient());
    record.pParamsHolder->set("force_start", forceStart);
    // Kept for the comparison after the choice: an index that the choice left alone leaves
    // meta_index as it was. If it moves from 0 to 2, meta_index becomes 3.
    const int toldIndex = record.metaIndex;
    mCaptureManager->getAlgoInterface()->preprocessStored(
        &record, mRefFrameObserver, [this](PictralData* data) { mCaptureManager->onAfterCapture(data); });
    // The replay doesn't choose again. Requests count frames from 1.
    if (record.metaIndex != toldIndex) record.pParamsHolder->set("meta_index", record.metaIndex + 1);
    logInputs("after", record);
    VYN_LOGI(LOGIC, "doRefProcessImage end, cost time: %d", timer.getTimeConsume());
}

void VYNRefFrameImpl::completeRecord(const KV& params, const slogan_info_v& watermark) {
    PictralData& record = *mProcessData;
    VYNParamsHolder& holder = *record.pParamsHolder;
    holder.set("is_vyn_parallel_mode", "1");
    // The request's parameters join those kept from the start and the frames. The steps below read
    // the merged set, so this comes before them.
    takeParams(record, params);
    holder.set("master_role", leadingRoleOf(record.appInputImages, holder.get("master_role", 0)));
    takeIdentity(record);
    takeFrameFields(record);
    adjustEvValue(&holder);
    holder.getArray("input_ev_list:", mInputEvList, kMaxInputFrames);
    if (holder.get("quick_jpeg_version", 1) == 2) {  // the quick picture has the watermark, too
        record.sloganInfo = watermark;
        // The assignment above has given both lists the same length, so one index serves both.
        for (size_t i = 0; i < watermark.sloganInfos.size(); ++i)
            copySloganComponent(watermark.sloganInfos[i], record.sloganInfo.sloganInfos[i]);
        VYN_LOGI(LOGIC, "sloganParam: %s", record.sloganInfo.toStr().c_str());
    }
    record.capMode = getVYNCapMode(holder.get("capture_mode"), record.cameraId);
    record.frameIndex = static_cast<int32_t>(record.vynInputBuff[0].frameId);
    limitMetaIndex(record);
    record.staticMetadata = mCaptureManager->getMetadataByLogicCameraId(record.logicCameraId);
    record.pAlgoInterface = mCaptureManager->getAlgoInterface();
    record.physicCameraId = logic2Physic(record.logicMetadata[0], record.pVendorTAG, record.logicCameraId, &holder,
                                         record.capMode, -1, true);
    std::vector<std::string> names = splitNames(holder.get("capture_algo_list"));
    const std::string found = takeAlgos(
        record, names, mCaptureManager->disabledAlgosOf(record, true),
        [](int index, AlgoType type, int) { return formatText(" %d: [%s]", index, algoTypeToString(type).c_str()); });
    VYN_LOGI(LOGIC, "algo_proc : %s", found.c_str());
}

// The choice gave up frames that the capture doesn't need: the client closes them, and the job must not name them.
void VYNRefFrameImpl::closeReleasedImages(CaptureData& out) {
    std::vector<image_info_t>& closed = mProcessData->appInputImagesClosed;
    if (closed.empty()) return;
    // The client gets a pointer to the record's own list, so this must come before resetData.
    // Without a callback the frames are still struck from the job.
    if (mDataCallback) {
        callback_data_t result;
        result.pInputImages = &closed;
        mDataCallback(CALLBACK_MSG_RELEASE_IMAGES, {result}, nullptr, {});
    }
    for (const image_info_t& image : closed) {
        VYN_LOGI(LOGIC,
                 "appInputImagesClosed: close Image :frameId=%lld, role=%d, imageBuffer=%p, imageBufferObj=%p, "
                 "logicMetadata=%p, physicMetadata=%p",
                 static_cast<long long>(image.frameId), image.role, image.imageBuffer,
                 reinterpret_cast<void*>(image.imageBufferObj), image.logicMetadata, image.physicMetadata);
        // A frame is matched by the address of its first image. The item stays in the list with
        // its pointers cleared, so the number and order of frames don't change.
        for (DeferItemData& item : out.frameItems) {
            if (item.imageInfos.empty() || item.imageInfos.front().imageBuffer != image.imageBuffer) continue;
            image_info_t& frame = item.imageInfos.front();
            frame.imageBufferObj = frame.imageObj = frame.metaObj = 0;
            frame.imageBuffer = frame.tdataBuffer = frame.metaBuffer = nullptr;
            // Metadata can outlast the image: a pointer is cleared only if the closed entry has
            // none either.
            if (!image.logicMetadata) frame.logicMetadata = nullptr;
            if (!image.physicMetadata) frame.physicMetadata = nullptr;
        }
    }
}

int VYNRefFrameImpl::cancelProcess(const KV& params, const std::vector<image_info_t>&, CaptureData& out) {
    VYN_LOGI(LOGIC, "start");
    closeFiles(params);
    VYNRefFrameProcessor* const processor = mCaptureManager ? mCaptureManager->getRefFrameProcessor() : nullptr;
    if (processor) processor->cancelProcess();
    // With no capture open, the output is left as it came and the result is still 0. Otherwise
    // start and frames are copied before resetData drops them; the process item isn't filled.
    if (mCaptureData) {
        out.startItem = mCaptureData->startItem;
        out.frameItems = mCaptureData->frameItems;
        if (mRefFrameObserver) mRefFrameObserver->onRefCancelled(mCaptureData->startItem.params);
    }
    resetData();
    VYN_LOGI(LOGIC, "end");
    return 0;
}

}  // namespace android
