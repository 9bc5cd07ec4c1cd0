#pragma once

#include <pictral/VYNRecords.h>

#include <vector>

namespace android {

// The data callback of managers that an application uses through transactions. Results without an answering application
// are dropped.
void custom_data_callback(int msgType, const std::vector<callback_data_t>& results, void* context, const KV& params);

// In a message 7: the capture has ended without a picture, which the application hears like any other result.
constexpr char kEndedWithoutPicture[] = "capture_ended_without_picture";

}  // namespace android
using android::custom_data_callback;
