#pragma once

#include "debug/SimulationFiles.h"
#include "debug/SimulationSwitches.h"
#include "debug/VYNSimulation.h"

namespace android {

// Writes what the captures of a case consume. Its folder gets its final name with the last of them.
class SimulationRecording final : public VYNSimulation {
public:
    SimulationRecording(const SimulationSettings& settings, PreviewResultFunc previewResult);
    ~SimulationRecording() override;

    void simulationStartCapture(KV& params) override;
    void simulationAddFrameBuff(std::vector<image_info_t>& frames, KV& params) override;
    void simulationProcessImages(std::vector<image_info_t>& frames, KV& params) override;
    void simulationPreviewDecision(decisionResult_info_t& result, const void* metadata, const KV& params) override;

private:
    void beginCapture();
    void dumpFrame(const image_info_t& frame, const KV& params);
    void saveList(const std::string& path, const KV& list);

    const PreviewResultFunc mPreviewResult;
    int mCapture = 1;  // the number of this one, when the case has several
    CaseNames mNames;
    SimulationSwitches mSwitches;
    std::string mUiZoom;
};

}  // namespace android
