/*
 * Keeps what a capture manager shares between its callers and its worker thread: the companion's
 * client object, the static metadata and vendor tags that records point to, and the counts behind
 * the memory and load figures. Library entries are looked up first, since clients are made through
 * them, and camera data are kept before a record is described with them. m_stateMutex, m_memMutex
 * and m_cacheMutex each guard their own part and are not nested here; slow work such as copying
 * metadata or initialising a client is done outside them.
 */
#include "manager/CaptureManagerGround.h"

#include "base/VYNLibrary.h"
#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "overlay/CaptureTimes.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMetadata.h>

#include <algorithm>
#include <utility>

namespace android {

// Without a library both entries stay null, and makeClient then returns null instead of calling
// through one.
void CaptureManagerGround::findLibraryEntries(void* library, bool needClient) {
    if (!library) return;
    if (needClient && !vynFindEntry(library, "createClient", m_createClient))
        VYN_LOGE(LOGIC, "can not find createClient in libquillalgos.so");
    if (vynFindEntry(library, "InitItfLogInfoFunc", mInitItfLogInfoFunc))
        VYN_LOGI(ALGO_INTERFACE, "Get mInitItfLogInfoFunc sucessfully!");
    else
        VYN_LOGE(ALGO_INTERFACE, "Get mInitItfLogInfoFunc failed, no function getAlgoWrapperList in libquillalgos.so!");
}

void CaptureManagerGround::startWorker(void* (*routine)(void*), void* manager) {
    CaptureTimes::forgetAll();
    // Kept as a function so that hasWorker can repeat the attempt later with the same routine and
    // manager.
    m_startThread = [this, routine, manager] {
        return pthread_create(&m_cmdThread.mThread, nullptr, routine, manager) == 0;
    };
    // Queued before the thread exists, so the worker finds VYN_START ahead of what callers post
    // later.
    m_cmdThread.sendCmd(VYN_START, nullptr, false, VYN_STREAM_CAPTURE);
    hasWorker();
}

// The check and the start happen under one lock, so two callers can't both launch a worker. A
// failed start leaves the flag false, and the next call tries again.
bool CaptureManagerGround::hasWorker() {
    const std::lock_guard lock(m_stateMutex);
    if (!m_cmdThread.mThreadRunning) m_cmdThread.mThreadRunning = m_startThread();
    if (!m_cmdThread.mThreadRunning) VYN_LOGE(LOGIC, "vynRoutine thread launch faild");
    return m_cmdThread.mThreadRunning;
}

// ---- the companion's client object

CaptureManagerGround::ClientPtr CaptureManagerGround::client() {
    const std::lock_guard lock(m_stateMutex);
    return m_algoClient;
}

CaptureManagerGround::ClientPtr CaptureManagerGround::makeClient(int captureMode) {
    AlgoClient* made = m_createClient ? m_createClient(captureMode) : nullptr;
    if (!made) return nullptr;
    // The entry made here in the memory trace belongs to the VYN_DELETE in the pointer's deleter;
    // a plain delete would bypass it.
    VYNMemTrace::nativeMemAdd(VYNMemTrace::mapInsert(made, sizeof(AlgoClient), __FILE_NAME__, __LINE__));
    return {made, [](AlgoClient* client) { VYN_DELETE(client); }};
}

// Records in work name the former client by address, so it lives on until they are gone.
void CaptureManagerGround::replaceClient(PictralData* record) {
    // The new client is initialised before it is stored, so client() doesn't hand out one that is
    // half ready. If none can be made, the former is retired all the same and client() returns
    // null.
    ClientPtr made = makeClient(record->capMode);
    if (made) made->init(record, record->capMode, &m_vendorTagMap);
    const std::lock_guard lock(m_stateMutex);
    if (m_algoClient) m_retiredClients.push_back(std::move(m_algoClient));
    m_algoClient = std::move(made);
}

// On the worker, between two commands.
void CaptureManagerGround::releaseRetiredClients() {
    // The list is taken out before hasRecordInWork is asked, so a client retired in the meantime
    // stays in the member for a later round. With no record in work the local vector drops its
    // references on return, outside the lock; otherwise they go back.
    std::vector<ClientPtr> retired;
    {
        const std::lock_guard lock(m_stateMutex);
        retired.swap(m_retiredClients);
    }
    if (retired.empty() || !hasRecordInWork()) return;
    const std::lock_guard lock(m_stateMutex);
    m_retiredClients.insert(m_retiredClients.end(), retired.begin(), retired.end());
}

// The client may keep the static metadata until the next one.
void CaptureManagerGround::replayInit(AlgoClient& client, VYNCapMode& capMode) {
    const RecordPtr record = makeRecord(&m_vendorTagMap);
    if (VYNDump::replaceInitParam(record.get(), capMode) != 0) return;
    client.init(record.get(), capMode, &m_vendorTagMap);
    // Comes after init, so the metadata of the former replay live until the client has been given
    // the new ones.
    m_replayedStaticMetadata.reset(record->staticMetadata);
}

// ---- the cameras

camera_metadata* CaptureManagerGround::getMetadataByLogicCameraId(int logicCameraId) {
    const std::lock_guard lock(m_stateMutex);
    const auto metadata = m_staticMetadataMap.find(logicCameraId);
    return metadata == m_staticMetadataMap.end() ? nullptr : metadata->second.get();
}

// The first static metadata of a camera and the first list of vendor tags stay: records point to them.
void CaptureManagerGround::keepCameraData(const init_info& info, int logicCameraId) {
    if (info.staticMetadata && !getMetadataByLogicCameraId(logicCameraId)) {
        // The copy is made without the lock, so another thread may store one first. The second
        // check then keeps that one, and this copy goes unused.
        MetaRef copy(VYNMetadata::copyMetadata(info.staticMetadata));
        const std::lock_guard lock(m_stateMutex);
        MetaRef& kept = m_staticMetadataMap[logicCameraId];
        if (!kept) kept = std::move(copy);
    }
    keepVendorTags(info.vendorTags);
}

void CaptureManagerGround::keepVendorTags(const KV& vendorTags) {
    VYNVendorTagMap tags;
    for (const auto& [name, id] : vendorTags) tags.emplace(name, parseNumber<uint32_t>(id, 0));
    const std::lock_guard lock(m_stateMutex);
    // An empty list doesn't count as the first one, so a later call can still fill the map.
    if (m_vendorTagMap.empty() && !tags.empty()) m_vendorTagMap = std::move(tags);
}

// The camera id, capture mode and parameters of the record must be set before this, as the lookups
// read them. The static metadata stay owned by the map.
void CaptureManagerGround::describeCamera(PictralData& record, camera_metadata* metadata, int masterPipeline) {
    record.pVendorTAG = &m_vendorTagMap;
    record.staticMetadata = getMetadataByLogicCameraId(record.logicCameraId);
    record.pAlgoInterface = m_algoInterface;
    record.physicCameraId = logic2Physic(metadata, &m_vendorTagMap, record.logicCameraId, record.pParamsHolder,
                                         record.capMode, masterPipeline, true);
}

// ---- what the captures in progress hold

// The record remembers which images it counted: they are closed and moved before its processing gives them back.
void CaptureManagerGround::countHeldImages(PictralData& record) {
    for (const image_info_t& image : record.appInputImages) {
        // Images with a hash of 0 are left out. Two images with the same hash add two to its count
        // and two entries to the record, so the subtraction matches later.
        if (image.hash == 0) continue;
        ++m_holdBufferCount[image.hash];
        record.heldImageHashes.push_back(image.hash);
    }
}

void CaptureManagerGround::uncountHeldImages(PictralData& record) {
    // The exchange empties the record's list, so a second call for the same record subtracts
    // nothing.
    for (const int32_t hash : std::exchange(record.heldImageHashes, {})) --m_holdBufferCount[hash];
}

int CaptureManagerGround::getHoldBuffers(int hash) {
    const std::lock_guard lock(m_memMutex);
    const auto count = m_holdBufferCount.find(hash);
    return count == m_holdBufferCount.end() ? 0 : count->second;
}

int CaptureManagerGround::getRuntimeInfo(runtime_info_t& info) {
    constexpr int kBytesToMiB = 20;
    info = {};
    {
        const std::lock_guard lock(m_memMutex);
        int64_t bytes = 0;
        for (const auto& [identity, size] : m_identityMemMap) bytes += size;
        // Shifting the sum rather than each size keeps small blocks from vanishing: 50,000,000
        // bytes give 47.
        info.mInputMemSize = static_cast<int32_t>(bytes >> kBytesToMiB);
    }
    // Memory is a peak, time a sum: records with memory estimates of 200 and 150 and times of 300
    // and 500 give 200 and 800.
    const auto addEstimates = [&info](const void* data) {
        const auto* record = static_cast<const PictralData*>(data);
        if (!record) return;
        info.mSingleAlgoMaxRunMem =
            std::max(info.mSingleAlgoMaxRunMem, static_cast<int32_t>(record->singleAlgoMaxRunMem));
        info.mTotalTimeEstimate += static_cast<int32_t>(record->totalTimeEstimate);
    };
    const std::lock_guard lock(m_cacheMutex);
    // The estimates include process commands that don't count as pending; records still in
    // pre-processing are added below, to the estimates alone.
    for (int i = 0; const VYNCmd* cmd = m_cmdThread.peekCmd(QUEUE_PROCESS, i); ++i) {
        if (countsAsPending(*cmd)) ++info.mProcessCntPending;
        addEstimates(cmd->data);
    }
    for (const void* data : m_cmdThread.getPreProcessDataSet()) addEstimates(data);
    return 0;
}

}  // namespace android
