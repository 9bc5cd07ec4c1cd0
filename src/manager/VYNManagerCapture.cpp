// The captures of version 3: from their request, on the client's thread, to the end of their processing.

#include "manager/VYNManager.h"

#include "base/AppMessages.h"
#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "debug/VYNSimulation.h"
#include "manager/BitmapRun.h"
#include "manager/FrameSlots.h"
#include "model/CameraMap.h"
#include "model/ExposureFunctions.h"
#include "model/ExtensionBlocks.h"
#include "model/FileParams.h"
#include "model/Names.h"
#include "model/SloganBlocks.h"
#include "overlay/VYNDrawAlgoText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <utility>

namespace android {

namespace {

constexpr int kFourthPipeline = 3;
constexpr int kBytesToMiB = 20;

// The only role among the images, whose tuning data don't count; -1 for several.
int onlyRole(const PictralData& record) {
    const int first = record.vynInputBuff[0].role;
    const auto isOther = [first](const VYNBufferInfo& slot) { return slot.role != first; };
    return std::any_of(record.vynInputBuff, record.vynInputBuff + record.frameNum, isOther) ? -1 : first;
}

int leadingRole(const PictralData& record, const VYNVendorTagMap& vendorTags) {
    const int pipeline = masterPipelineOf(record.logicMetadata[0], vendorTags);
    if (record.capMode != CAP_MODE_PORTRAIT && record.capMode != CAP_MODE_FRONT_PORTRAIT) {
        if (const int role = onlyRole(record); role >= 0) return role;
        if (pipeline == kFourthPipeline) return IMAGE_ROLE_FOURTH;
    }
    return masterRoleOf(record, pipeline);
}

int notFilled(const PictralData& record) {
    VYN_LOGE(LOGIC, "ERROR! mode: %d", record.capMode);
    VYNErrorCode::setErrorCode(ERROR_MAP_FRAMEWORK, 10000, 3, true);
    return -1;
}

}  // namespace

// ---- request

int VYNManager::processImages(const KV& params, const std::vector<image_info_t>& images,
                              const std::vector<std::string>& algos, slogan_info_v& watermark, int) {
    VYN_TRACE("VYNManager::processImages");
    if (images.empty() || !hasWorker()) return -1;
    RecordPtr record = newRecord(params);
    takeIdentity(*record);
    takeFrameFields(*record);
    const int64_t bytes = fillProcParam(*record, images);
    if (bytes < 0) return notFilled(*record);
    record->captureSequenceId = ++m_sequenceId;
    record->sloganInfo = watermark;
    watermark.reset();
    completeSloganBlocks(record->sloganInfo);
    record->previewResult = copyPreviewResult(images.front().frameId);

    VYNParamsHolder& holder = *record->pParamsHolder;
    holder.ownsBlocks = true;
    holder.set("capture_mem_size", bytes);
    setAddress(holder, "trove_ptr", m_pulvane);
    setAddress(holder, "decision_ptr", client().get());
    setAddress(holder, "vynmanager_ptr", static_cast<VYNManagerBase*>(this));
    describeCamera(*record, record->logicMetadata[0], -1);
    VYN_LOGI(LOGIC, "mode: %d, timestamp: %lld, logicCameraId: %d, params: %s, m_sequenceId: %llu", record->capMode,
             static_cast<long long>(record->identity), record->logicCameraId, holder.toString().c_str(),
             static_cast<unsigned long long>(record->captureSequenceId));
    takeAlgosOf(*record, algos, disabledAlgos());
    m_algoInterface->algoCostEstimate(record.get());
    m_cmdThread.addPreProcessData(record.get());
    VYN_LOGI(LOGIC, "process frame %d: %lld Bytes / %lld MB", record->frameIndex, static_cast<long long>(bytes),
             static_cast<long long>(bytes >> kBytesToMiB));
    m_algoInterface->preprocess(record.release(), algoPreProcessCallback);  // the record may be gone afterwards
    return static_cast<int>(bytes >> kBytesToMiB);
}

void VYNManager::takeAlgosOf(PictralData& record, const std::vector<std::string>& names, const std::string& disabled) {
    std::vector<std::string> wanted = names;
    const std::string found = takeAlgos(record, wanted, disabled, [](int index, AlgoType type, int) {
        return formatText(" algo_proc %d: %s", index, algoTypeToString(type).c_str());
    });
    VYN_LOGI(LOGIC, "%s", found.c_str());
}

// Gives the size of the images, or -1 before anything was taken over.
int64_t VYNManager::fillProcParam(PictralData& record, const std::vector<image_info_t>& images) {
    if (images.empty() || images.size() > kMaxInputFrames) {
        VYN_LOGE(LOGIC, "input buff size (%zu) error", images.size());
        return -1;
    }
    int64_t bytes = 0;
    record.frameNum = 0;
    for (const image_info_t& image : images) {
        VynBufferDesc desc;
        camVynBufferDesc(image.imageBuffer, &desc);
        bytes += desc.sizeNoPadding;
        image_info_t& kept = record.appInputImages.emplace_back(image);
        if (isTuningRole(image.role)) {
            VYN_FREE(std::exchange(kept.logicMetadata, nullptr));
            VYN_FREE(std::exchange(kept.physicMetadata, nullptr));
            continue;
        }
        const int index = record.frameNum++;
        record.logicMetadata[index] = image.logicMetadata;
        record.physicMetadata[index] = image.physicMetadata;
        VYNBufferInfo& slot = record.vynInputBuff[index];
        slot.role = image.role;
        slot.imageBuffer = image.imageBuffer;
        slot.frameId = image.frameId;
        slot.timestamp = image.timestamp;
        slot.evValue = getEVValue(image.logicMetadata);
        slot.evType = getEVType(slot.evValue);
        slot.tdataBuffer = ispTuningOf(image.physicMetadata, image.logicMetadata, m_vendorTagMap, desc.format);
    }
    record.frameIndex = static_cast<int32_t>(images.front().frameId);
    limitMetaIndex(record);
    VYN_TRACE_COUNTER("SERVICE_FRM", record.frameIndex);
    const int masterRole = leadingRole(record, m_vendorTagMap);
    record.pParamsHolder->set("master_role", masterRole);
    pairTuningData(record, masterRole);

    for (int i = 0; i < record.frameNum; ++i) {
        const VYNBufferInfo& slot = record.vynInputBuff[i];
        VynBufferDesc desc;
        camVynBufferDesc(slot.imageBuffer, &desc);
        if (VYNDrawAlgoText::getCapAlgoVisualFlag(&record))
            VYNDrawAlgoText::setHALTime(&record, desc.format, m_sequenceId + 1);
        VYN_LOGI(LOGIC,
                 "process frameIndex: %d, {%d/%d}, format: %d, frameId: %lld, timestamp: %lld, role: %d, wxh: {%dx%d}, "
                 "rowStride: %d, sizeNoPadding: %d, imageBuffer: %p, tdataBuffer: %p",
                 record.frameIndex, i, record.frameNum, desc.format, static_cast<long long>(slot.frameId),
                 static_cast<long long>(slot.timestamp), slot.role, desc.width, desc.height, desc.rowStride,
                 desc.sizeNoPadding, slot.imageBuffer, slot.tdataBuffer);
    }
    return bytes;
}

// Tuning data that come as images of their own go to the leading camera's frames, in their order. What is left over is
// released; its entry in the image list stays, so that the client closes the image.
void VYNManager::pairTuningData(PictralData& record, int masterRole) {
    int index = 0;
    for (image_info_t& image : record.appInputImages) {
        if (!isTuningRole(image.role) || !image.imageBuffer) continue;
        while (index < record.frameNum && record.vynInputBuff[index].role != masterRole) ++index;
        if (index == record.frameNum) {
            VYN_BUFFER_RELEASE(std::exchange(image.imageBuffer, nullptr));
            continue;
        }
        AHardwareBuffer*& place = record.vynInputBuff[index++].tdataBuffer;
        if (place) VYN_BUFFER_RELEASE(place);
        place = image.imageBuffer;
    }
}

// ---- after the pre-processing

void VYNManager::algoPreProcessCallback(PictralData* record) {
    if (!record) {
        VYN_LOGE(LOGIC, "algoPreProcessCallback pParams is NULL");
        return;
    }
    static_cast<VYNManager*>(getAddress<VYNManagerBase>(*record, "vynmanager_ptr"))->postProcess(RecordPtr(record));
}

// The release of the algorithms that only this capture uses follows it in the queue.
void VYNManager::postProcess(RecordPtr record) {
    VYNParamsHolder& params = *record->pParamsHolder;
    const auto end = static_cast<uint64_t>(getPresentTime());
    params.set("preprocess_end", end);
    params.set("cb_timer_preprocess", end - params.get<uint64_t>("preprocess_start", 0));
    std::vector<AlgoType> onDemand;
    {
        const std::lock_guard lock(m_stateMutex);
        if (!m_onDemandInits.empty()) {
            onDemand = std::move(m_onDemandInits.front());
            m_onDemandInits.pop_front();
        }
    }

    std::unique_lock lock(m_cacheMutex);
    PictralData* const data = record.get();
    if (m_cmdThread.sendCmd(VYN_PROC, data, false, VYN_STREAM_CAPTURE) == 0) {
        record.release();
    } else {
        VYN_LOGE(LOGIC, "fatal error, release frameId: %d", data->frameIndex);
        lock.unlock();
        refuse(*data);
        lock.lock();
    }
    postOnDemand(VYN_UNINIT, *data, onDemand);
    m_cmdThread.removePreProcessData(data);
    VYN_LOGI(LOGIC, "m_cmdThread.sendCmd VYN_PROC");
    m_preprocessDone.notify_all();  // under the lock, since the manager may be gone afterwards
}

// The client learns that nothing comes, and gets its images back.
void VYNManager::refuse(PictralData& record) {
    afterProcess(record);
    VYNSimulation::endRecordingOf(record.identity);
    closeAppImages(m_dataCallback, record);
}

// ---- what is held, and hooks of the companion's client object

int VYNManager::beforeCapture(const KV& params) {
    const RecordPtr record = newRecord(params);
    VYNParamsHolder& holder = *record->pParamsHolder;
    setAddress(holder, "trove_ptr", m_pulvane);
    VYN_LOGI(LOGIC, "params: %s", holder.toString().c_str());

    const std::lock_guard lock(m_clientMutex);
    std::vector<std::string> names = splitNames(holder.get("capture_algo_list"));
    std::erase_if(names, [this](const std::string& name) { return !isOnDemand(name); });
    takeAlgos(*record, names, disabledAlgos(), [](int, AlgoType, int) { return std::string(); });
    const std::vector<AlgoType> algos = std::exchange(record->algoFlag, {});
    postOnDemand(VYN_INIT, *record, algos);
    if (!m_onDemandAlgos.empty()) {
        const std::lock_guard stateLock(m_stateMutex);
        m_onDemandInits.push_back(algos);
    }
    const ClientPtr client = this->client();
    return client ? client->beforeCapture(&holder) : -1;
}

void VYNManager::postOnDemand(VYNCmdType type, const PictralData& origin, const std::vector<AlgoType>& algos) {
    if (algos.empty()) return;
    RecordPtr record = makeRecord(&m_vendorTagMap);
    VYN_DELETE(record->pParamsHolder);
    record->pParamsHolder = origin.pParamsHolder->copy();
    record->pParamsHolder->set("init_or_uninit_only_algo", "1");
    record->capMode = origin.capMode;
    record->cameraId = origin.cameraId;
    record->algoFlag = algos;
    m_cmdThread.sendCmd(type, record.release(), false, VYN_STREAM_CAPTURE);
}

int VYNManager::afterCapture(PictralData* data) {
    {
        const std::lock_guard lock(m_memMutex);
        m_identityMemMap[data->identity] = data->param<int64_t>("capture_mem_size", 0);
        countHeldImages(*data);
    }
    const std::lock_guard lock(m_clientMutex);
    const ClientPtr client = this->client();
    return client ? client->onAfterCapture(data) : -1;
}

void VYNManager::afterProcess(PictralData& record) {
    {
        const std::lock_guard lock(m_memMutex);
        m_identityMemMap.erase(record.identity);
        uncountHeldImages(record);
    }
    {
        const std::lock_guard lock(m_clientMutex);
        if (const ClientPtr client = this->client()) client->afterProcess(&record);
    }
    freeExtensionBlocks(takeExtensionBlocks(*record.pParamsHolder));  // that no result has taken along
    closeDescriptors(record);
}

// ---- on the caller's thread

// Takes the metadata over. The bitmap changes only with a result of 0.
int VYNManager::processBitmap(buffer_info_t& bitmap, const KV& params, void* metadata) {
    VYN_TRACE("VYNManager::processBitmap");
    const AutoTimeCalculater timer("VYNManager::processBitmap", 20, m_capMode);
    const RecordPtr record = newRecord(params);
    if (!takeBitmap(*record, bitmap, metadata)) return -1;
    readNumber(record->param("time_stamp"), record->identity);
    describeCamera(*record, record->logicMetadata[0], -1);
    return runOnBitmap(*m_algoInterface, *record, bitmap);
}

// The outputs take the place of the images, which stay the caller's when the result is negative.
int VYNManager::syncProcessImages(const KV& params, std::vector<image_info_t>& images,
                                  const std::vector<std::string>& algos, std::vector<void*>& out) {
    VYN_LOGI(LOGIC, "start");
    const RecordPtr record = newRecord(params);
    readNumber(record->param("time_stamp"), record->identity);
    VYN_LOGI(LOGIC, "pParamsHolder: %s", record->pParamsHolder->toString().c_str());
    if (images.empty() || images.size() > kMaxInputFrames) return notFilled(*record);
    std::vector<image_info_t> own = images;  // an algorithm may replace them before it fails
    for (image_info_t& image : own) {
        if (image.imageBuffer) VYN_BUFFER_ACQUIRE(image.imageBuffer);
        for (camera_metadata** metadata : {&image.logicMetadata, &image.physicMetadata})
            if (*metadata) *metadata = VYNMetadata::copyMetadata(*metadata);
    }
    fillProcParam(*record, own);
    takeAlgosOf(*record, algos, "");
    if (m_algoInterface->pictral(record.get()) != 0 || !record->vynInputBuff[0].imageBuffer) return -1;

    for (AHardwareBuffer* buffer : {record->vynInputBuff[0].imageBuffer, record->vynInputBuff[0].tdataBuffer}) {
        if (buffer) VYN_BUFFER_ACQUIRE(buffer);
        out.push_back(buffer);
    }
    for (image_info_t& image : images) {
        if (image.imageBuffer) VYN_BUFFER_RELEASE(std::exchange(image.imageBuffer, nullptr));
        VYN_FREE(std::exchange(image.logicMetadata, nullptr));
        VYN_FREE(std::exchange(image.physicMetadata, nullptr));
    }
    VYN_LOGI(LOGIC, "end");
    return 0;
}

}  // namespace android
