#pragma once

#include <pictral/Export.h>
#include <pictral/VYNRecords.h>

#include <cstdint>

namespace android {

// For algorithm libraries that take decisions: a preview's parameters may name another case to record (state 1) or to
// replay (2), by "simulationCaseId". It takes the place of the newest one, or of all. False: it is that of the last call.
PICTRAL_API bool VYNSimulationCaseIdChange(const decisionInput_info_t& input, int32_t state, bool endsAll);

// Ends the oldest case that was begun for the state; -1: for any.
PICTRAL_API void simulationDeinit(int32_t state);
// How often the first frame of the running replay is still in memory.
PICTRAL_API uint32_t simulationAcquireCurrentPreLoadBufCount();

}  // namespace android
using android::simulationAcquireCurrentPreLoadBufCount;
using android::simulationDeinit;
using android::VYNSimulationCaseIdChange;
