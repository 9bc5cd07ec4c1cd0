#pragma once

#include <pictral/Export.h>
#include <pictral/VYNRecords.h>

#include <cstdint>

namespace android {

// For algorithm libraries that take decisions: a preview's parameters may name another case to record (state 1) or to
// replay (2), by "simulationCaseId". It takes the place of the newest one, or of all. False: it is that of the last call.
PICTRAL_API bool VYNSimulationCaseIdChange(const decisionInput_info_t& input, int32_t state, bool endsAll);

}  // namespace android
using android::VYNSimulationCaseIdChange;
