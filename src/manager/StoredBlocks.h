#pragma once

#include <pictral/VYNParamsHolder.h>

namespace android {

// Parameters that name blocks of memory carry the bytes themselves while a capture is stored.

// False when the pair is an ordinary parameter; else it has become a block again.
bool takeStoredBlock(VYNParamsHolder& params, const params_key_value_t& param);

// The parameters as they are stored. The blocks stay where they are.
KV storableParams(const VYNParamsHolder& params);

}  // namespace android
using android::storableParams;
using android::takeStoredBlock;
