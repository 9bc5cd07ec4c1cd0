#pragma once

#include "manager/CaptureManagerGround.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <set>
#include <string>
#include <vector>

namespace android {

// The capture manager for clients that hand over a capture as a whole: the camera service, and applications that choose
// version 3. A request is pre-processed on the client's thread; then the one worker initialises, runs and releases
// algorithms, one command after the other.
//
// Locks: m_clientMutex; m_cacheMutex, outside the queue's own; m_memMutex and m_stateMutex, each alone.
class VYNManager : public CaptureManagerGround {
public:
    VYNManager(VYNNotifyCallback notify, VYNDataCallback data, VYNBoostCallback event, void* library, bool needClient);
    ~VYNManager() override;  // what is queued is processed first
    VYNManager(const VYNManager&) = delete;
    VYNManager& operator=(const VYNManager&) = delete;

    void init(const init_info& info) override;
    void deinit(const KV& params) override;
    int stop(int type, const KV& params) override;
    int beforeCapture(const KV& params) override;
    int afterCapture(PictralData* data) override;
    // The record takes the images with their buffers and metadata; a negative result leaves them to the caller.
    int processImages(const KV& params, const std::vector<image_info_t>& images, const std::vector<std::string>& algos,
                      slogan_info_v& watermark, int simulation) override;
    int processBitmap(buffer_info_t& bitmap, const KV& params, void* metadata) override;
    int syncProcessImages(const KV& params, std::vector<image_info_t>& images, const std::vector<std::string>& algos,
                          std::vector<void*>& out) override;
    int handlerPreviewMetaArrived(decisionResult_info_t& result, const void* metadata, KV& params) override;
    void notifyBurstShotStatus(bool) override {}

private:
    // worker
    static void* vynRoutine(void* manager);
    void runWorker();
    void handleCommand(VYNCmdType type, RecordPtr record);
    void afterProcess(PictralData& record);
    bool countsAsPending(const VYNCmd&) override { return true; }
    bool hasRecordInWork() override;

    // records
    RecordPtr newRecord(const KV& params);
    int64_t fillProcParam(PictralData& record, const std::vector<image_info_t>& images);
    void pairTuningData(PictralData& record, int masterRole);
    static void algoPreProcessCallback(PictralData* record);
    void postProcess(RecordPtr record);
    void refuse(PictralData& record);
    void takeAlgosOf(PictralData& record, const std::vector<std::string>& names, const std::string& disabled);

    // algorithms that are initialised for the captures that use them only
    void readOnDemandAlgos();
    std::string disabledAlgos();
    bool isOnDemand(const std::string& name) const { return m_onDemandAlgos.contains(name); }
    void postOnDemand(VYNCmdType type, const PictralData& origin, const std::vector<AlgoType>& algos);

    const VYNDataCallback m_dataCallback;
    std::atomic<VYNCapMode> m_capMode{};
    std::atomic<uint64_t> m_sequenceId{VYNCmdThread::kNoSeqId};
    std::set<std::string> m_onDemandAlgos;  // under the manager lock
    // Both under m_stateMutex.
    std::string m_disableAlgoList;
    std::deque<std::vector<AlgoType>> m_onDemandInits;  // of the captures to come
};

}  // namespace android
using android::VYNManager;
