#include <pictral/VYNAlgoVisual.h>

namespace android {

// Decisions carry no texts yet.
void VYNAlgoVisual::addDecisionKey(decisionResult_info_t&, const void*, VYNVendorTagMap&, const decisionInput_info_t&,
                                   int) {}
void VYNAlgoVisual::addNotDecisionKey(decisionResult_info_t&, const void*, VYNVendorTagMap&) {}
void VYNAlgoVisual::setPreviewAlgoTime(const std::string&, int32_t) {}
void VYNAlgoVisual::setRefFrameInfo(int32_t, int32_t) {}

}  // namespace android
