/*
 * Wraps data for the client's callback in a message and calls it synchronously. Results travel as
 * pointers, some of them written as decimal or address text in string parameters, so what they
 * point to has to live until the callback returns.
 */
#include "base/AppMessages.h"

#include "base/VYNText.h"

#include <pictral/PictralData.h>
#include <pictral/VYNCoreLog.h>

#include <utility>

namespace android {

void callbackToApp(VYNDataCallback callback, CallBackMsgType type, std::vector<std::string>* result,
                   std::map<std::string, std::vector<std::string>>* out) {
    if (!callback) return;
    // A local object whose address goes out as text: the receiver can call it only during the
    // callback below.
    const OutputParamsFunc takeOutput = [out](std::map<std::string, std::vector<std::string>>& params) {
        // The receiver may pass the very map that out points to, which then needs no copy.
        if (out && out != &params) *out = params;
    };
    callback_data_t message;
    message.params = {{"cb_result_ptr", addressText(result)},
                      {"output_params_cb_ptr", std::to_string(reinterpret_cast<uintptr_t>(&takeOutput))}};
    callback(type, {message}, nullptr, {});
}

void addClosedImages(PictralData& data) {
    for (image_info_t& image : data.appInputImagesClosed) data.appInputImages.push_back(std::move(image));
    // Emptying the list makes a second call add nothing, so no image is named twice.
    data.appInputImagesClosed.clear();
}

void closeAppImages(VYNDataCallback callback, PictralData& data) {
    if (!callback) return;
    addClosedImages(data);
    callback_data_t result;
    result.timeStamp = data.identity;
    result.pInputImages = &data.appInputImages;
    // The mark is left out when the pipeline is being cleared or the job type is 1.
    if (!data.param("need_clear_pipeline", false) && data.param("capture_job_type", 0) != 1)
        result.params = {{kEndedWithoutPicture, "true"}};
    VYN_LOGI(LOGIC, "appInputImages.size: %d", static_cast<int>(data.appInputImages.size()));
    VYN_LOGI(LOGIC, "callback to JNI, close_app_input_images!");
    callback(CALLBACK_MSG_RELEASE_IMAGES, {result}, nullptr, {});
}

}  // namespace android
