// The watermark that the application draws for a capture's quick picture.

#include <pictral/VYNDataUtils.h>
#include "base/VYNText.h"
#include "model/SloganBlocks.h"

#include <pictral/VYNCoreLog.h>

#include <system_error>

namespace android {
namespace {

// The application's handler gets the addresses of the texts and of a function for its answer, both valid during the
// call.
slogan_info_v askForWatermark(VYNDataCallback callback, const std::vector<std::string>& texts) {
    slogan_info_v watermark;
    if (!callback) return watermark;
    // The handler answers by calling this function, which assigns to the local watermark. It must
    // do so before the callback returns; without an answer the watermark stays as it was
    // constructed.
    const QuickWatermarkFunc getWatermarkCb = [&watermark](slogan_info_v& answer) {
        watermark = answer;
        VYN_LOGI(LOGIC, "getWatermarkCb: water mark width: %d, height: %d", watermark.makeupWidth,
                 watermark.makeupHeight);
    };
    std::vector<callback_data_t> request(1);
    request[0].params = {{"quick_size_ptr", addressText(&texts)},
                         {"get_quick_watermark_ptr", to_string(reinterpret_cast<uintptr_t>(&getWatermarkCb))}};
    VYN_LOGI(LOGIC, "go to callback to app to get WaterMark start");
    callback(CALLBACK_MSG_GET_QUICK_WATERMARK, request, nullptr, {});
    return watermark;
}

}  // namespace

// With async the question goes out at once on a thread of its own. Otherwise it is deferred: the
// handler runs on the thread that first calls get or wait on the future, and not at all if nobody
// does.
std::future<slogan_info_v> VYNDataUtils::getWaterMarkFromApp(PictralData* data, std::vector<std::string> texts,
                                                             bool async) {
    const auto callback = reinterpret_cast<VYNDataCallback>(data->param<int64_t>("jni_custom_data_callback_ptr", 0));
    if (async) {
        try {
            // The texts are copied here, not moved, because the deferred call below still needs
            // them if no thread can be started.
            return std::async(std::launch::async, askForWatermark, callback, texts);
        } catch (const std::system_error&) {
            VYN_LOGW(LOGIC, "no thread is left: the watermark is asked for by whoever waits for it");
        }
    }
    // This is the last use of the texts, so they can be moved.
    return std::async(std::launch::deferred, askForWatermark, callback, std::move(texts));
}

void VYNDataUtils::releaseSloganParam(slogan_info_v& watermark) { releaseSloganBlocks(watermark); }

}  // namespace android
