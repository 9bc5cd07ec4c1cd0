// The start of a capture and its frames.

#include "manager/VYNCaptureManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNErrorCode.h"
#include "base/VYNText.h"
#include "debug/VYNSimulation.h"
#include "model/CaptureKind.h"
#include "model/ExposureFunctions.h"
#include "model/Names.h"

#include <pictral/VYNCaptureModeManager.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <utility>

namespace android {

namespace {

// Start parameters that the whole capture needs to know.
constexpr struct {
    const char* key;
    int def;
} kSharedParams[] = {
    {"ultra_hdr_enable", 0},
    {"turbo_raw_sence", 0},
    {"previewdecision_sensor_mode", -1},
    {"exposure_composition_from_app", 0},
};

// Features that take frames from several streams for each request.
constexpr int kStreamFeatures[] = {FEATURE_TYPE_TR2D,   FEATURE_TYPE_HR2EXP,    FEATURE_TYPE_TRIZ2D,
                                   FEATURE_TYPE_TRFB2D, FEATURE_TYPE_TRIZ2DQBC, FEATURE_TYPE_EDOF2D};

int framesInRecord(int expected) { return std::clamp(expected, 0, kMaxInputFrames); }

}  // namespace

// ---- start

int VYNCaptureManager::startCapture(const KV& params, int simulation, bool isCompanions) {
    if (!hasWorker() || !m_pThreadPool->start()) return -1;
    const std::lock_guard lock(m_callMutex);
    endOpenCapture();
    if (!isCompanions && getValue(params, "capture_job_type", 0) != 1) endCapturesAside(true);
    m_smultState = simulation;
    m_captureTimer->reset();
    m_captureMemSize = 0;

    RecordPtr record = makeRecord(&m_vendorTagMap);
    VYNParamsHolder& start = *record->pParamsHolder;
    takeParams(*record, params);
    takeIdentity(*record);
    const Settings settings = settingsOf(*record);
    if (settings.fromCameraExtension) start.set("thermal_level", m_thermalLevel.load());

    record->capMode = captureModeOf(*record, settings.capMode);
    start.set("is_vyn_parallel_mode", "1");
    record->frameNum = framesInRecord(getCaptureFrameNum(record.get()));
    record->mfnrFrameNum = start.get("capture_mfnr_num", 0);
    record->hdrDecisionIndex = start.get("hdr_decision_index", -1);
    m_capVisualEnable = start.get("picture_visualization_enable", false);
    // The metadata of a stored capture were turned when it was recorded.
    m_rearSelfMode = isDeferred(*record) ? 0 : start.get("rearSelfMode", 0);

    std::vector<std::string> names = splitNames(start.get("capture_algo_list"));
    const std::string algos =
        takeAlgos(*record, names, disabledAlgosOf(*record, false), [](int index, AlgoType type, int size) {
            return formatText(" [%2d]: %2d, string: %s, size: %d", index, type, algoTypeToString(type).c_str(), size);
        });
    VYN_LOGI(LOGIC, "found algo:%s", algos.c_str());

    start.set("need_call_add_frame", needCallAddFrame(record.get()));
    setAddress(start, "trove_ptr", m_pulvane);
    record->captureSequenceId = ++m_captureSequenceId;
    if (isCompanions)
        m_companionSequenceId = record->captureSequenceId;
    else if (!isDeferred(*record))
        m_liveSequenceId = record->captureSequenceId;
    describeCamera(*record, record->logicMetadata[0], start.get("capture_master_pipeline", -1));
    VYN_LOGI(LOGIC, "app set init mode: %d, logic cameraId: %d, capture frameNum: %d, staticMetadata: %p",
             record->capMode, record->logicCameraId, record->frameNum, record->staticMetadata);
    openCapture(*record);
    {
        const std::lock_guard lock(m_memMutex);
        m_seqMemMap[record->captureSequenceId] = record->frameNum * m_perFrameMemSize;
    }

    vynTimerDelete(kIdleTimer);
    m_algoInterface->onStartCapture(record.get());
    if (!isDeferred(*record)) {
        onStartCapture(record.get());
        m_procData->depthMap = std::exchange(record->depthMap, {});
    }
    return postStart(std::move(record));
}

// A start that the queue refuses leaves no capture behind, so its frames are refused too.
int VYNCaptureManager::postStart(RecordPtr record) {
    const uint64_t sequenceId = record->captureSequenceId;
    {
        const std::lock_guard lock(m_cacheMutex);
        VYN_LOGI(LOGIC, "startCapture sequenceId: %llu, m_needCache: %d, m_cacheSeq.size(): %zu",
                 static_cast<unsigned long long>(sequenceId), m_needCache, m_cacheSeq.size());
        if (postOrHold(VYN_START_CAPTURE, std::move(record)) == 0) return 0;
    }
    m_procData.reset();
    const std::lock_guard lock(m_memMutex);
    m_seqMemMap.erase(sequenceId);
    return -1;
}

// A capture that is still open would keep the worker waiting for its end.
void VYNCaptureManager::endOpenCapture() {
    if (!m_procData) return;
    VYN_LOGW(LOGIC, "capture %llu was not ended, cancel it",
             static_cast<unsigned long long>(m_procData->captureSequenceId));
    slogan_info_v none;
    doProcessImages({}, {}, {}, none, true);
}

// Cameras go on delivering after a burst, and each of its frames may open a capture that nobody requests. Second stages
// may be under way beside other captures.
void VYNCaptureManager::endCapturesAside(bool onlyOfBursts) {
    for (OpenCapture& capture : std::exchange(m_secondStages, {})) {
        if (onlyOfBursts && !capture.record->param("burst_shot", false)) {
            m_secondStages.push_back(std::move(capture));
            continue;
        }
        swapOpenCapture(capture);
        endOpenCapture();
    }
}

void VYNCaptureManager::endCaptures() {
    const std::lock_guard lock(m_callMutex);
    endOpenCapture();
    endCapturesAside(false);
}

// The capture record knows from the start what later requests may leave out.
void VYNCaptureManager::openCapture(const PictralData& from) {
    m_procData = makeRecord(&m_vendorTagMap);
    static_cast<PictralHead&>(*m_procData) = from;
    VYNParamsHolder& params = *m_procData->pParamsHolder;
    params.ownsBlocks = true;
    for (const auto& [key, def] : kSharedParams) params.set(key, from.param(key, def));
    if (isDeferred(from)) params.set("capture_job_type", "1");
    if (from.param("burst_shot", false)) params.set("burst_shot", true);
}

void VYNCaptureManager::swapOpenCapture(OpenCapture& other) {
    std::swap(m_procData, other.record);
    std::swap(m_companionImages, other.companionImages);
    std::swap(m_captureMemSize, other.memSize);
}

// False when no capture waits for its second stage under the identity.
bool VYNCaptureManager::openSecondStage(const KV& params, int64_t identity) {
    const std::optional<PictralHead> head = m_capModeMgr->takeSecondStage(identity);
    if (!head) return false;
    vynTimerDelete(kIdleTimer);
    const RecordPtr from = makeRecord(&m_vendorTagMap);
    takeParams(*from, params);
    static_cast<PictralHead&>(*from) = *head;
    openCapture(*from);
    m_procData->pParamsHolder->set("begins_with_frame", true);
    return true;
}

VYNCaptureManager::NamedCapture::NamedCapture(VYNCaptureManager& manager, const KV& params, bool mayBeginSecondStage)
    : mManager(manager) {
    const auto pair = std::find_if(params.rbegin(), params.rend(), [](const auto& p) { return p.key == "identity"; });
    const int64_t identity = pair == params.rend() ? 0 : parseNumber<int64_t>(pair->value, 0);
    const RecordPtr& open = manager.m_procData;
    // The pictures of a burst may have identities of their own.
    const auto isBurst = [&] {
        return VYNParamsHolder::get(params, "burst_shot", false) && open->param("burst_shot", false) &&
               !manager.isCompanions(*open);
    };
    if (open && (isSameCapture(identity, open->identity) || isBurst())) return;

    auto& stages = manager.m_secondStages;
    const auto stage = std::find_if(stages.rbegin(), stages.rend(), [identity](const OpenCapture& capture) {
        return isSameCapture(identity, capture.record->identity);
    });
    if (stage != stages.rend()) {
        mOther = std::move(*stage);
        stages.erase(std::next(stage).base());
    }
    mIsSwapped = true;
    manager.swapOpenCapture(mOther);
    if (open || (mayBeginSecondStage && manager.openSecondStage(params, identity)) || !mOther.record) return;
    VYN_LOGE(LOGIC, "a call for %lld, but %lld is open", static_cast<long long>(identity),
             static_cast<long long>(mOther.record->identity));
}

VYNCaptureManager::NamedCapture::~NamedCapture() {
    if (!mIsSwapped) return;
    mManager.swapOpenCapture(mOther);
    if (mOther.record) mManager.m_secondStages.push_back(std::move(mOther));
}

// Needs m_cacheMutex. Once a command is held, all that come later wait behind it.
int VYNCaptureManager::postOrHold(VYNCmdType type, RecordPtr record) {
    if (m_needCache != 0 || !m_cacheSeq.empty()) {
        m_cacheSeq.push_back({type, std::move(record)});
        return 0;
    }
    const uint64_t sequenceId = record->captureSequenceId;
    const int result = m_cmdThread.sendCmd(type, record.get(), false, sequenceId, false, VYN_STREAM_CAPTURE);
    if (result == 0) record.release();
    return result;
}

int VYNCaptureManager::getCaptureFrameNum(PictralData* data) {
    const int64_t mixed = data->param("previewdecision_request_mixed_format", false);
    const int64_t requests = data->param("capture_request_num", 0);
    const int featureType = data->param("capture_feature_type", 0);
    const bool is2Dol =
        std::find(std::begin(kStreamFeatures), std::end(kStreamFeatures), featureType) != std::end(kStreamFeatures);
    const int streams = is2Dol ? data->param("captureStreamNumber", 1) : 1;
    const int64_t frames = featureType == FEATURE_TYPE_TRFB2D ? requests * 2 - 1 : mixed + requests * streams;
    const int count = static_cast<int>(std::clamp<int64_t>(frames, INT32_MIN, INT32_MAX));
    VYN_LOGI(LOGIC, "featureType: %d, is2Dol: %d, captureStreamNumber: %d, capFrameNum: %d", featureType, is2Dol,
             streams, count);
    return count;
}

// False: the frames stay in the capture record until the capture ends.
bool VYNCaptureManager::needCallAddFrame(PictralData* data) {
    const auto has = [data](AlgoType type) { return isAlgoEnabled(data, type); };
    const bool merges = has(ALGO_TYPE_MFLL) || has(ALGO_TYPE_AINR);
    const bool isNight = data->capMode == CAP_MODE_PORTRAIT || data->capMode == CAP_MODE_NIGHT;
    if (has(ALGO_TYPE_TURBO_HDR) || has(ALGO_TYPE_MFNR) || has(ALGO_TYPE_HYBRIDRAW) ||
        (merges && (has(ALGO_TYPE_BOKEH) || has(ALGO_TYPE_FUSION))) || (isNight && has(ALGO_TYPE_SUPERNIGHT)) ||
        (data->capMode == CAP_MODE_FRONT_NIGHT && has(ALGO_TYPE_PORTRAIT_SUPERNIGHT))) {
        VYN_LOGW(LOGIC, "return false");
        return false;
    }
    return data->param("capture_feature_type", 0) != FEATURE_TYPE_SUPERRAW;
}

// ---- frames

int VYNCaptureManager::addFrameBuff(const KV& params, const std::vector<image_info_t>& images) {
    VYN_TRACE("VYNCaptureManager::addFrameBuff");
    // A stored capture may have given frames up: they keep their places, as empty slots.
    const bool mayBeEmpty = getValue(params, "capture_job_type", 0) == 1;
    if (images.size() != 1 || (!images.front().imageBuffer && !mayBeEmpty)) {
        VYN_LOGE(LOGIC, "%zu images in a call, expected one with a buffer", images.size());
        return -1;
    }
    const image_info_t& image = images.front();
    const NamedCapture capture(*this, params, true);
    RecordPtr frame = makeFrameRecord(params, image);
    if (!frame || !belongsToCapture(*frame, !capture.isAnotherOfClientOpen())) return -1;

    const int size = fillProcParamParallel(frame.get(), images, m_procData.get(), false, m_rearSelfMode);
    if (size < 0) return -1;
    m_captureMemSize += size;
    const ClientPtr client = this->client();
    describeFrame(*frame, image, client);
    sendFrame(std::move(frame), client);
    return 0;
}

// A record without inputs; null when no algorithm is asked for.
RecordPtr VYNCaptureManager::makeFrameRecord(const KV& params, const image_info_t& image) {
    RecordPtr frame = makeRecord(&m_vendorTagMap);
    VYNParamsHolder& holder = *frame->pParamsHolder;
    if (m_procData) static_cast<PictralHead&>(*frame) = *m_procData;
    holder.set("is_vyn_parallel_mode", "1");
    takeParams(*frame, params);
    takeIdentity(*frame);
    takeFrameFields(*frame);
    adjustEvValue(&holder);

    const Settings settings = settingsOf(*frame);
    frame->capMode = captureModeOf(*frame, m_procData ? m_procData->capMode : settings.capMode);
    std::vector<std::string> names = splitNames(holder.get("capture_algo_list"));
    if (names.empty()) {
        VYN_LOGE(LOGIC, "algoFlag is null");
        VYNErrorCode::setErrorCode(ERROR_MAP_FRAMEWORK, 10000, 2, true);
        return nullptr;
    }
    const std::string algos = takeAlgos(
        *frame, names, disabledAlgosOf(*frame, false),
        [](int index, AlgoType type, int) { return formatText(" %d: %s", index, algoTypeToString(type).c_str()); });
    VYN_LOGI(LOGIC, "algo_proc: %s", algos.c_str());
    holder.set("need_call_add_frame", needCallAddFrame(frame.get()));
    frame->frameNum = framesInRecord(getCaptureFrameNum(frame.get()));

    if (!isDeferred(*frame))
        frame->previewResult = copyPreviewResult(image.frameId);
    else if (const auto* result = getAddress<const ProcessDataResult>(*frame, "preview_result_data_ptr"))
        frame->previewResult = *result;
    else
        VYN_LOGE(LOGIC, "previewResultData=nullptr");
    if (m_smultState != SIMULATION_NONE)
        VYNSimulation::simulationPreviewDataResult(image.frameId, frame->previewResult);
    return frame;
}

// Cameras go on delivering after a cancel. Only bursts open a capture with a frame, until the next one starts.
bool VYNCaptureManager::belongsToCapture(PictralData& frame, bool mayOpen) {
    if (m_procData) return true;
    if (!mayOpen || !frame.param("burst_shot", false)) {
        VYN_LOGE(LOGIC, "no capture for the frame, identity: %lld", static_cast<long long>(frame.identity));
        return false;
    }
    if (m_liveSequenceId == VYNCmdThread::kNoSeqId) m_liveSequenceId = ++m_captureSequenceId;
    frame.captureSequenceId = m_liveSequenceId;
    openCapture(frame);
    m_procData->pParamsHolder->set("begins_with_frame", true);
    return true;
}

void VYNCaptureManager::describeFrame(PictralData& frame, const image_info_t& image, const ClientPtr& client) {
    VYNParamsHolder& params = *frame.pParamsHolder;
    announceObjects(params, client);
    params.set("turbo_raw_sence", m_procData->param("turbo_raw_sence"));
    describeCamera(frame, frame.logicMetadata[0], -1);

    const bool isMain = image.role == IMAGE_ROLE_MAIN || image.role == IMAGE_ROLE_FRONT;
    if (!isMain || params.get("input_buffer_dataspace", 0) != 0) return;
    int dataspace = 0;
    camVynBufferGetDataspace(frame.vynInputBuff[0].imageBuffer, &dataspace);
    params.set("input_buffer_dataspace", dataspace);
    // For the quick picture, and for algorithms that get the frames with the request.
    if (dataspace != 0) m_procData->pParamsHolder->set("input_buffer_dataspace", dataspace);
    VYN_LOGI(LOGIC, "inputDataspace: %d", dataspace);
}

// The objects that algorithms reach through a record's parameters.
void VYNCaptureManager::announceObjects(VYNParamsHolder& params, const ClientPtr& client) {
    setAddress(params, "trove_ptr", m_pulvane);
    setAddress(params, "decision_ptr", client.get());
    setAddress(params, "vynmanager_ptr", this);
}

// From here on the frame belongs to the library, whatever becomes of its command.
void VYNCaptureManager::sendFrame(RecordPtr frame, const ClientPtr& client) {
    const bool isSentAlone = frame->param("need_call_add_frame", true);
    frame->captureSequenceId = m_procData->captureSequenceId;
    const bool isSentAhead = client && client->needSendFrameToAlgo(frame.get());
    if (!isSentAlone) {
        // The capture record has the same pointers, but for a companion's metadata: these go with the frame's record.
        VYNBufferInfo& slot = frame->vynInputBuff[0];
        if (isCompanionRole(slot.role))
            slot.tdataBuffer = slot.subImageBuffer = nullptr;
        else
            frame->inputOwner = OWNS_NOTHING;
    }
    if (isSentAhead) {
        const std::lock_guard lock(m_cacheMutex);
        VYN_LOGI(LOGIC, "need send frame to algo, in allframeNums: %d, frameId: %lld", frame->frameNum,
                 static_cast<long long>(frame->vynInputBuff[0].frameId));
        if (m_cmdThread.sendCmd(VYN_PRE_SEND_FRAME, frame.get(), false, frame->captureSequenceId, false,
                                VYN_STREAM_CAPTURE) == 0)
            frame.release();
        return;
    }
    if (!isSentAlone) {
        VYN_LOGI(LOGIC, "don't need send cmd for add frame");
        return;
    }
    const std::lock_guard lock(m_cacheMutex);
    VYN_LOGI(LOGIC, "addFrameBuffer, m_needCache: %d, m_cacheSeq.size(): %zu", m_needCache, m_cacheSeq.size());
    postOrHold(VYN_ADD_FRAME, std::move(frame));
}

}  // namespace android
