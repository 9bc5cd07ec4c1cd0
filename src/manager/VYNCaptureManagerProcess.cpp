// The end of a capture: its processing request or its cancel on the client's thread, the callback of its
// pre-processing, and the processing step on the worker or a pool thread.

#include "manager/FrameSlots.h"
#include "manager/StoredBlocks.h"
#include "manager/VYNCaptureManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "debug/VYNSimulation.h"
#include "model/CaptureKind.h"
#include "model/ExposureFunctions.h"
#include "model/Names.h"
#include "model/PixelFormats.h"
#include "model/SloganBlocks.h"

#include <pictral/VYNCaptureModeManager.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <set>
#include <utility>

namespace android {

namespace {

// The raw frame that the YUV frame behind it was made from.
bool hasRawBeforeYuv(const PictralData& record) {
    size_t found = 0;
    for (int i = 0; i + 1 < record.frameNum; ++i) {
        const VYNBufferInfo& slot = record.vynInputBuff[i];
        if (!slot.imageBuffer || slot.frameId != record.vynInputBuff[i + 1].frameId) continue;
        found = i;
        break;
    }
    if (found >= record.bufferDescs.size()) return false;
    const uint32_t format = record.bufferDescs[found].format;
    return format == kRaw10 || format == kRaw16;
}

void logRequest(const PictralData& record) {
    VYN_LOGI(LOGIC,
             "pProcData: %p, captureSequenceId: %llu, mode: %d, identity: %lld, logicCameraId: %d, physicCameraId: %d, "
             "capture frameNum: %d, params: %s",
             &record, static_cast<unsigned long long>(record.captureSequenceId), record.capMode,
             static_cast<long long>(record.identity), record.logicCameraId, record.physicCameraId, record.frameNum,
             record.pParamsHolder->toString().c_str());
}

// Tuning data of a camera join that camera's images; with a single camera the roles don't matter.
bool tuningFits(int tuningRole, int imageRole, bool isSingleCamera) {
    if (isSingleCamera) return true;
    switch (tuningRole) {
        case IMAGE_ROLE_MAIN_TDATA:
            return imageRole == IMAGE_ROLE_MAIN || imageRole == IMAGE_ROLE_SYNC_DEBUG;
        case IMAGE_ROLE_SUB_TDATA:
            return imageRole == IMAGE_ROLE_SUB || imageRole == IMAGE_ROLE_THIRD;
        case IMAGE_ROLE_THIRD_TDATA:
            return imageRole == IMAGE_ROLE_THIRD;
        default:
            return false;
    }
}

void logSlots(const PictralData& record) {
    if (!vynlog::enabled(VYN_LOG_INFO, vynlog::LOGIC)) return;
    for (int i = 0; i < record.frameNum; ++i) {
        const VYNBufferInfo& slot = record.vynInputBuff[i];
        VynBufferDesc desc;
        camVynBufferDesc(slot.imageBuffer, &desc);
        VYN_LOGI(LOGIC,
                 "%d/%d, frameId: %lld, timestamp: %lld, role %d, format: %d, wxh: %dx%d, stride: %d, logicMeta: %p, "
                 "physicMeta: %p, imageBuffer: %p, tdataBuffer: %p",
                 i, record.frameNum, static_cast<long long>(slot.frameId), static_cast<long long>(slot.timestamp),
                 slot.role, desc.format, desc.width, desc.height, desc.rowStride, record.logicMetadata[i],
                 record.physicMetadata[i], slot.imageBuffer, slot.tdataBuffer);
    }
}

}  // namespace

// ---- request

int VYNCaptureManager::processImages(const KV& params, const std::vector<image_info_t>& images,
                                     const std::vector<std::string>& algos, slogan_info_v& watermark, int simulation) {
    VYN_TRACE("VYNCaptureManager::processImages");
    const AutoTimeCalculater timer("processImages", 20, 0);
    const NamedCapture capture(*this, params);
    m_smultState = simulation;
    return doProcessImages(params, images, algos, watermark, false);
}

int VYNCaptureManager::cancelProcess(const KV& params, const std::vector<image_info_t>& images) {
    const NamedCapture capture(*this, params);
    if (!m_procData) return capture.isAnotherOpen() ? -1 : 0;
    slogan_info_v none;
    return doProcessImages(params, images, {}, none, true);
}

// Takes the capture record over, and with it the watermark. A negative result leaves both, and the capture open.
int VYNCaptureManager::doProcessImages(const KV& params, const std::vector<image_info_t>& images,
                                       const std::vector<std::string>& algos, slogan_info_v& watermark, bool cancel) {
    VYN_TRACE("VYNCaptureManager::doProcessImages");
    AutoTimeCalculater timer("doProcessImages", 20, 0);
    if (!m_procData || (images.empty() && !cancel)) {
        VYN_LOGE(LOGIC, "nothing to process, capture: %p, images: %zu", m_procData.get(), images.size());
        return -1;
    }
    RecordPtr record = std::move(m_procData);
    const std::vector<BufferRef> companionImages = std::move(m_companionImages);  // until they are paired
    m_companionImages.clear();
    const ClientPtr client = this->client();

    m_masterRole = leadingRoleOf(record->appInputImages, m_masterRole);
    record->sloganInfo = watermark;
    watermark.reset();
    completeSloganBlocks(record->sloganInfo);
    takeRequest(*record, params);
    takePreviewResult(*record, images, cancel);
    completeRecord(*record, cancel, client);

    std::vector<std::string> names = algos;
    const std::string found = takeAlgos(
        *record, names, disabledAlgosOf(*record, false),
        [](int index, AlgoType type, int) { return formatText(" %d: [%s]", index, algoTypeToString(type).c_str()); });
    VYN_LOGI(LOGIC, "algo_proc : %s", found.c_str());

    m_captureMemSize = 0;
    {
        const std::lock_guard lock(m_cacheMutex);
        m_needCache = 1;
    }
    if (needsTuningPairs(*record)) remapImageAndTdata(record.get());
    if (client) client->remapInputImages(record.get());
    m_algoInterface->algoCostEstimate(record.get());
    m_cmdThread.addPreProcessData(record.get());
    VYN_LOGI(LOGIC, "processImages, m_needCache: %d", 1);
    m_algoInterface->preprocess(record.release(), algoPreProcessCallback);  // the record may be gone afterwards
    VYN_LOGE(LOGIC, "X, cost time: %d", timer.getTimeConsume());
    return 0;
}

void VYNCaptureManager::takeRequest(PictralData& record, const KV& params) {
    VYNParamsHolder& holder = *record.pParamsHolder;
    holder.set("is_vyn_parallel_mode", "1");
    holder.set("master_role", m_masterRole);
    const bool isStored = getValue(params, "capture_job_type", -1) == 1;
    for (const auto& param : params)
        if (!isManagersParam(param.key) && (!isStored || !takeStoredBlock(holder, param)))
            holder.set(param.key, param.value);
    // The request may name a camera, too.
    holder.set("master_role", leadingRoleOf(record.appInputImages, holder.get("master_role", 0)));
    takeCameraIds(record);
    takeIdentity(record);
    takeFrameFields(record);
    adjustEvValue(&holder);
}

void VYNCaptureManager::takePreviewResult(PictralData& record, const std::vector<image_info_t>& images, bool cancel) {
    const int64_t frameId = cancel || images.empty() ? 0 : images.front().frameId;
    if (!isDeferred(record)) {
        record.previewResult = copyPreviewResult(frameId);
    } else {
        if (const auto* result = getAddress<const ProcessDataResult>(record, "preview_result_data_ptr")) {
            record.previewResult = *result;
            const ASDResultData& asd = result->asd.asdResult;
            VYN_LOGI(LOGIC, "previewResutData, previewResultData: %p, curHDRScene: %d, currASDIcon: %d, hdrScope: %d",
                     result, asd.curHDRScene, asd.currASDIcon, asd.hdrScope);
        } else {
            VYN_LOGE(LOGIC, "previewResultData=nullptr");
        }
        if (auto* depth = getAddress<depth_map_data>(record, "defer_job_depth_map_data")) {
            VYN_FREE(record.depthMap.depthBuffer);
            record.depthMap = std::exchange(*depth, {});
        }
    }
    if (m_smultState != SIMULATION_NONE && !cancel)
        VYNSimulation::simulationPreviewDataResult(frameId, record.previewResult);
}

void VYNCaptureManager::completeRecord(PictralData& record, bool cancel, const ClientPtr& client) {
    VYNParamsHolder& params = *record.pParamsHolder;
    record.capMode = captureModeOf(record, record.capMode);
    params.set("need_clear_pipeline", cancel);
    record.frameIndex = static_cast<int32_t>(record.vynInputBuff[0].frameId);
    limitMetaIndex(record);
    if (params.get("specific_vyn_process_algo", 0) != 0 && hasRawBeforeYuv(record))
        params.set("homologous_raw_before_yuv", "1");
    params.set("capture_mem_size", m_captureMemSize);
    announceObjects(params, client);
    params.set("original_output_width", params.get("output_width", 0));
    params.set("original_output_height", params.get("output_height", 0));
    if (settingsOf(record).fromCameraExtension) params.set("thermal_level", m_thermalLevel.load());

    const auto metadata = std::find_if(std::begin(record.logicMetadata), std::end(record.logicMetadata),
                                       [](const camera_metadata* entry) { return entry != nullptr; });
    describeCamera(record, metadata == std::end(record.logicMetadata) ? nullptr : *metadata, -1);
    logRequest(record);
}

// ---- tuning data

// Otherwise the capture-mode manager pairs them as the frames arrive.
bool VYNCaptureManager::needsTuningPairs(PictralData& record) {
    constexpr AlgoType kQuickAlgos[] = {ALGO_TYPE_MFLL, ALGO_TYPE_AINR, ALGO_TYPE_FUSION, ALGO_TYPE_YUVSR};
    if (!needBackupMetadata(&record, 0, 0)) return true;
    if (record.param("capture_feature_type", 0) == FEATURE_TYPE_MFNR) return true;
    return record.param("quick_jpeg_version", 1) == 2 &&
           std::any_of(std::begin(kQuickAlgos), std::end(kQuickAlgos),
                       [&record](AlgoType type) { return isAlgoEnabled(&record, type); });
}

// Gives tuning data and depth to the slots of their images. When the record is the frames' only owner, what fits no
// slot is released; its entry in the image list stays, so that the client closes the image. Borrowed images, of a
// capture that is only stored, stay with their owner.
void VYNCaptureManager::remapImageAndTdata(PictralData* data, bool isBorrowed) {
    std::set<int> tuningRoles, imageRoles;
    for (const image_info_t& image : data->appInputImages)
        (isTuningRole(image.role) ? tuningRoles : imageRoles).insert(image.role);
    const bool isSingleCamera = tuningRoles.size() == 1 && imageRoles.size() == 1;
    const bool isOnlyOwner = !needBackupMetadata(data, 0, 0), releasesRest = isOnlyOwner && !isBorrowed;
    m_algoInterface->adjustInputSeq(data);

    const auto findPlace = [&](const image_info_t& image) -> AHardwareBuffer** {
        for (int i = 0; i < data->frameNum; ++i) {
            VYNBufferInfo& slot = data->vynInputBuff[i];
            if (slot.frameId != image.frameId) continue;
            if (image.role == IMAGE_ROLE_AI_DEPTH) {
                if (!slot.subImageBuffer) return &slot.subImageBuffer;
            } else if (!slot.tdataBuffer && tuningFits(image.role, slot.role, isSingleCamera)) {
                VYN_LOGI(LOGIC, "match buff[%d] frameId: %lld, tdataBuffer: %p", i,
                         static_cast<long long>(slot.frameId), image.imageBuffer);
                return &slot.tdataBuffer;
            }
        }
        return nullptr;
    };
    for (const int role : {IMAGE_ROLE_MAIN_TDATA, IMAGE_ROLE_SUB_TDATA, IMAGE_ROLE_THIRD_TDATA, IMAGE_ROLE_AI_DEPTH}) {
        if (role == IMAGE_ROLE_AI_DEPTH && !isOnlyOwner) break;
        for (image_info_t& image : data->appInputImages) {
            if (image.role != role || !image.imageBuffer) continue;
            if (AHardwareBuffer** place = findPlace(image)) {
                if (!isOnlyOwner && !isBorrowed) VYN_BUFFER_ACQUIRE(image.imageBuffer);
                *place = image.imageBuffer;
            } else if (releasesRest) {
                VYN_BUFFER_RELEASE(std::exchange(image.imageBuffer, nullptr));
            }
        }
    }
    logSlots(*data);
}

void VYNCaptureManager::remapStoredInputs(PictralData* data) {
    if (needsTuningPairs(*data)) remapImageAndTdata(data, true);
    remapInputImages(data);
}

// ---- after the pre-processing

// Runs inside preprocess or on a thread of the companion library. The commands of the capture go out right before its
// end, in one step against the client's next start.
void VYNCaptureManager::algoPreProcessCallback(PictralData* data) {
    auto* manager = getAddress<VYNCaptureManager>(*data, "vynmanager_ptr");
    std::unique_lock lock(manager->m_cacheMutex);
    const RecordPtr refused = manager->postProcess(RecordPtr(data));
    manager->m_needCache = 0;
    VYN_LOGI(LOGIC, "m_cmdThread.sendCmd VYN_PROC, m_needCache: %d", manager->m_needCache);
    if (refused) {
        // The queue was full for the start, too: nobody knows the capture, and the client learns that nothing comes.
        lock.unlock();
        manager->m_capModeMgr->endCapture(refused.get());
        manager->afterProcess(refused.get());
        lock.lock();
    }
    manager->m_cmdThread.removePreProcessData(data);
    manager->m_preprocessDone.notify_all();  // under the lock, since the manager may be gone afterwards
}

// Needs m_cacheMutex. Gives the record back when the queue refuses it.
RecordPtr VYNCaptureManager::postProcess(RecordPtr record) {
    VYNParamsHolder& params = *record->pParamsHolder;
    const auto end = static_cast<uint64_t>(getPresentTime());
    params.set("preprocess_end", end);
    params.set("cb_timer_preprocess", end - params.get<uint64_t>("preprocess_start", 0));
    releaseBackupedMetaData(record.get());
    if (params.get("previewdecision_request_mixed_format", false))
        record->frameNum = std::clamp(params.get("capture_request_num", 0), 0, kMaxInputFrames - 1) + 1;
    logRequest(*record);

    const uint64_t sequenceId = record->captureSequenceId;
    releaseHeldCommands(sequenceId);
    if (m_cmdThread.sendCmd(VYN_PROC, record.get(), false, sequenceId, true, VYN_STREAM_CAPTURE) == 0)
        record.release();
    else
        VYN_LOGE(LOGIC, "fatal error, release frame Idx: %d", record->frameIndex);
    return record;
}

// Needs m_cacheMutex. Posts what is held of the sequence, in its order; a command that the queue refuses goes.
void VYNCaptureManager::releaseHeldCommands(uint64_t sequenceId) {
    const auto log = [this](const char* what) {
        for (const HeldCommand& held : m_cacheSeq)
            VYN_LOGI(LOGIC, "%s type: %s, pParam: %p, captureSequenceId: %llu", what, vynCmdName(held.type),
                     held.data.get(), static_cast<unsigned long long>(held.data->captureSequenceId));
    };
    log("all cached");
    for (auto held = m_cacheSeq.begin(); held != m_cacheSeq.end();) {
        const uint64_t heldId = held->data->captureSequenceId;
        if (heldId != sequenceId) {
            VYN_LOGI(LOGIC, "cmd captureSequenceId: %llu, param captureSequenceId: %llu",
                     static_cast<unsigned long long>(heldId), static_cast<unsigned long long>(sequenceId));
            ++held;
            continue;
        }
        VYN_LOGI(LOGIC, "need post type: %s, pParam: %p, captureSequenceId: %llu", vynCmdName(held->type),
                 held->data.get(), static_cast<unsigned long long>(heldId));
        if (m_cmdThread.sendCmd(held->type, held->data.get(), false, heldId, false, VYN_STREAM_CAPTURE) == 0)
            held->data.release();
        held = m_cacheSeq.erase(held);
    }
    log("remain");
}

// ---- processing step

// Only deferred captures run beside the worker.
bool VYNCaptureManager::needAsyncProcess(PictralData* data) {
    return isAsyncProcessEnable() && isDeferred(*data) && data->param("capture_feature_type", 0) != FEATURE_TYPE_MFNR;
}

// Takes the record over.
bool VYNCaptureManager::process(PictralData* data) {
    const RecordPtr record(data);
    if (!record) {
        VYN_LOGE(LOGIC, "pProcData is nullptr!!");
        return false;
    }
    beforeProcess(data);
    const bool ok = m_capModeMgr->endCapture(data);
    afterProcess(data);
    if (ok) VYN_LOGI(LOGIC, "process done frame: %d ", ++m_processedCount);
    allowUninitWhenIdle(*record);
    return ok;
}

}  // namespace android
