#pragma once

#include <pictral/VYNRecords.h>

#include <vector>

namespace android {

// The data callback of managers that an application uses through transactions. Results without an answering application
// are dropped.
void custom_data_callback(int msgType, const std::vector<callback_data_t>& results, void* context, const KV& params);

}  // namespace android
using android::custom_data_callback;
