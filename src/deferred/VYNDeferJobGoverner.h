#pragma once

#include <pictral/DeferJobStatus.h>

#include "deferred/VYNDeferJobGovernerBase.h"

#include <cstdint>
#include <vector>

namespace android {

// Records captures that are to be processed later, keeps them in the job store and replays them one at a time into the
// capture manager. Companion libraries know it by the address of its first base.
class VYNDeferJobGoverner : public IVYNDeferJobStatusCallback, public VYNDeferJobGovernerBase {
public:
    VYNDeferJobGoverner(VYNDataCallback data, VYNCaptureManager* manager, int32_t userId, void* algoLibrary);
    ~VYNDeferJobGoverner() override;

    // ---- what became of a replayed job; the manager's threads
    void afterStopped(const std::vector<AlgoType>& algos, PictralData* data) override;
    void afterCanceled(PictralData* data) override;
    void onPostProcess(PictralData* data) override;
    void onProcessDone(PictralData* data) override;
    void onProcessStart(PictralData* data) override;
    void wakeUpForNextJob(PictralData* data) override;

    // ---- the client's threads
    int init(const init_info& info) override;
    void saveInitParams(const init_info& info) override;
    int deInit(const KV& params) override;
    int startCapture(const KV& params, int simulation) override;
    int addFrame(const std::vector<image_info_t>& images, const KV& params) override;
    int processImage(const KV& params, const std::vector<image_info_t>& images, slogan_info_v& watermark,
                     int simulation) override;
    int cancelProcess(const KV& params, const std::vector<image_info_t>& images) override;
    int executeDeferJob(int command, const KV& params, KV& answer) override;
    void notifyJobStatusChanged(RTJobStatus status, const KV& params) override;
    int64_t getCacheMemory() override;
    int getHoldBuffers(int hash) override;
    bool takeManager() override;
    void giveManager(bool captureOpened) override;
    int getNormalDeferJobAmount() override;
    int getBurstDeferJobAmount() override;
    uint32_t captureTimes() override;
    void stop() override;
};

}  // namespace android
using android::VYNDeferJobGoverner;
