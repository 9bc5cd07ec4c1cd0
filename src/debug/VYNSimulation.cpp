#include "debug/VYNSimulation.h"

namespace android {

std::string VYNSimulation::m_VYNVersion;
VYNQueue VYNSimulation::smultObjQueue;

VYNSimulation* VYNSimulation::head() {
    return smultObjQueue.isEmpty() ? nullptr : static_cast<VYNSimulation*>(smultObjQueue.peek(0));
}
int VYNSimulation::headState() {
    const VYNSimulation* instance = head();
    return instance ? instance->mState : SIMULATION_NONE;
}

// No capture is recorded or replayed yet: there is never an instance.
void VYNSimulation::simulationInit(const KV&, PreviewResultFunc, int, KV) {}
void VYNSimulation::simulationDestroyInstance(int) {}
std::string VYNSimulation::recordingOf(int64_t) { return ""; }
void VYNSimulation::endRecordingOf(int64_t) {}
void VYNSimulation::simulationStartCapture(KV&) {}
void VYNSimulation::simulationAddFrameBuff(std::vector<image_info_t>&, KV&) {}
void VYNSimulation::simulationProcessImages(std::vector<image_info_t>&, KV&) {}
void VYNSimulation::simulationAfterProcess() {}
void VYNSimulation::simulationPreviewDataResult(int64_t, ProcessDataResult&) {}
void VYNSimulation::simulationPreviewDecision(decisionResult_info_t&, const void*, KV&) {}
void VYNSimulation::simulationDumpVendorTAG(const VYNVendorTagMap&) {}

}  // namespace android
