#include "encode/SideImages.h"

#include "base/VYNText.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>

#include <cstdint>

namespace android {
namespace {

constexpr uint64_t kShortSide = 960, kAlignment = 64;

uint32_t even(uint64_t value) { return static_cast<uint32_t>(value + value % 2); }

// Landscape views have a width that displays like; their height then follows it.
PictureSize viewSize(uint64_t width, uint64_t height) {
    if (width < height) return {kShortSide, even(height * kShortSide / width)};
    const uint64_t exact = width * kShortSide / height;
    const uint64_t aligned = (exact + kAlignment - 1) / kAlignment * kAlignment;
    if (aligned == exact) return {static_cast<uint32_t>(exact), kShortSide};
    return {static_cast<uint32_t>(aligned), even(aligned * height / width)};
}

// A smaller copy; null when it can't be made.
BufferRef makeView(AHardwareBuffer* picture) {
    PlaneLock source(picture, kLockReadWrite);
    if (!source || source.planes.width == 0 || source.planes.height == 0) return nullptr;
    const PictureSize size = viewSize(source.planes.width, source.planes.height);
    AHardwareBuffer* buffer = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(size.width, size.height, source.planes.format, &buffer, kImageUsage,
                                            __FILE_NAME__, __LINE__) != 0)
        return nullptr;
    BufferRef view(buffer);
    PlaneLock destination(buffer, kLockReadWrite);
    if (!destination || VYNFormatConverter::scale(source.planes, destination.planes, nullptr, false) != 0)
        return nullptr;
    VYN_LOGI(LOGIC, "downscale success, inputWidth: %d, inputHeight: %d, outputWidth: %d, outputHeight: %d",
             source.planes.width, source.planes.height, size.width, size.height);
    return view;
}

}  // namespace

void generateQuickView(PictralData* data) {
    const BufferRef view = makeView(data->vynInputBuff[0].imageBuffer);
    const auto callback = reinterpret_cast<VYNDataCallback>(data->param<int64_t>("jni_custom_data_callback_ptr", 0));
    if (!view || !callback) return;
    std::vector<callback_data_t> results(1);
    callback_data_t& result = results[0];
    result.timeStamp = data->identity;
    result.params.push_back({"ref_buffer", addressText(view.get())});
    if (data->param("burst_shot", false) && data->param("first_burst", false))
        result.refTimestamp = data->vynInputBuff[0].timestamp;
    callback(CALLBACK_MSG_PREVIEW_RESULT, results, nullptr, {});  // the client copies the view
}

}  // namespace android
