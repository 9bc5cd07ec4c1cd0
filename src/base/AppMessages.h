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

// Before a result names the images of its capture: those that the client has closed early belong to them, too.
void addClosedImages(PictralData& data);

// The client closes the images that it lent for the capture. After a failure this is all that it hears of it.
void closeAppImages(VYNDataCallback callback, PictralData& data);

// In the parameters of CALLBACK_MSG_RELEASE_IMAGES: the capture has failed, no picture comes.
inline constexpr char kEndedWithoutPicture[] = "capture_ended_without_picture";

}  // namespace android
using android::addClosedImages;
using android::callbackToApp;
using android::closeAppImages;
using android::kEndedWithoutPicture;
