#include "base/AppMessages.h"

#include "base/VYNText.h"

#include <pictral/PictralData.h>

#include <utility>

namespace android {

void callbackToApp(VYNDataCallback callback, CallBackMsgType type, std::vector<std::string>* result,
                   std::map<std::string, std::vector<std::string>>* out) {
    if (!callback) return;
    const OutputParamsFunc takeOutput = [out](std::map<std::string, std::vector<std::string>>& params) {
        if (out && out != &params) *out = params;
    };
    callback_data_t message;
    message.params = {{"cb_result_ptr", addressText(result)},
                      {"output_params_cb_ptr", std::to_string(reinterpret_cast<uintptr_t>(&takeOutput))}};
    callback(type, {message}, nullptr, {});
}

void addClosedImages(PictralData& data) {
    for (image_info_t& image : data.appInputImagesClosed) data.appInputImages.push_back(std::move(image));
    data.appInputImagesClosed.clear();
}

}  // namespace android
