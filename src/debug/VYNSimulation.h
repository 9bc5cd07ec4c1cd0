#pragma once

#include <pictral/VYNQueue.h>
#include <pictral/VYNRecords.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

enum SimulationState : int32_t { SIMULATION_NONE = 0, SIMULATION_RECORD = 1, SIMULATION_REPLAY = 2 };

// Records whole captures to files and replays them. Without an instance every hook does nothing.
class VYNSimulation {
public:
    using PreviewResultFunc = ProcessDataResult* (*)(int64_t frameId);

    static VYNSimulation* head();  // the newest instance, or null
    static int headState();        // its state; 0 without one

    static void simulationInit(const KV& params, PreviewResultFunc previewResult, int state, KV vendorTags);
    static void simulationDestroyInstance(int state);
    static std::string recordingOf(int64_t identity);  // the one that waits for this capture's picture; "": none
    static void endRecordingOf(int64_t identity);
    void simulationStartCapture(KV& params);
    void simulationAddFrameBuff(std::vector<image_info_t>& frames, KV& params);
    void simulationProcessImages(std::vector<image_info_t>& frames, KV& params);
    void simulationAfterProcess();
    static void simulationPreviewDataResult(int64_t frameId, ProcessDataResult& result);
    void simulationPreviewDecision(decisionResult_info_t& result, const void* metadata, KV& params);
    static void simulationDumpVendorTAG(const VYNVendorTagMap& vendorTags);

    static std::string m_VYNVersion;
    static VYNQueue smultObjQueue;

    std::string mName;
    int32_t mState = SIMULATION_NONE;
};

}  // namespace android
using android::SimulationState;
using android::VYNSimulation;
using enum android::SimulationState;
