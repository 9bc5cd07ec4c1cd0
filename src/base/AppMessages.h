#pragma once

#include <pictral/VYNRecords.h>

#include <map>
#include <string>
#include <vector>

namespace android {

// A message to the client about something else than a picture. The receiver reads the result, keys and values in turn,
// and may answer into "out", both before the callback returns. Nothing without a callback.
void callbackToApp(VYNDataCallback callback, CallBackMsgType type, std::vector<std::string>* result,
                   std::map<std::string, std::vector<std::string>>* out = nullptr);

}  // namespace android
using android::callbackToApp;
