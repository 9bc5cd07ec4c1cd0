// Bitmaps of the application with what belongs to them: gain maps and colour spaces.

#include <pictral/VYNDataUtils.h>
#include "base/VYNText.h"
#include "image/AppBitmap.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cmath>
#include <iterator>

namespace android {

static void describe(const buffer_info_t& pixels, buffer_info_t& out) {
    out.data = pixels.data;
    out.format = pixels.format;
    out.width = pixels.width;
    out.height = pixels.height;
    out.stride = pixels.stride;
}

bool VYNDataUtils::getAppBitmap(long bitmap, buffer_info_t& out, std::string env) {
    const AppBitmap pixels({env}, bitmap);
    describe(pixels.info(), out);
    return bool(pixels);
}

long VYNDataUtils::createAppBitmap(int width, int height, std::string env, std::string config) {
    return newAppBitmap({env}, width, height, config.c_str());
}

bool VYNDataUtils::getGainmap(long bitmap, IpuImageFormat format, buffer_info_t& out, long& gainmap, std::string env) {
    if (bitmap == 0 || format != IPU_FORMAT_BITMAP) return false;
    VYN_LOGI(LOGIC, "getGainmap E");
    const TransactMap reply =
        requestAction(JNI_ACTION_GET_GAINMAP, {env}, {{"jni_data_bitmap_object", {std::to_string(bitmap)}}});
    const auto pixelsHandle = parseNumber<int64_t>(firstValue(reply, "jni_data_gainmap_bitmap_object"), 0);
    if (pixelsHandle == 0) {
        VYN_LOGI(LOGIC, "bitmap object does not have gainmap");
        return false;
    }
    const auto description = parseNumber<int64_t>(firstValue(reply, "jni_data_gainmap_object"), 0);
    if (description == 0) return false;
    const AppBitmap pixels({env}, pixelsHandle);
    void* const copy = pixels ? pixels.copy() : nullptr;
    if (!copy) {
        VYN_LOGI(LOGIC, "get result bitmap info failed!");
        return false;
    }
    describe(pixels.info(), out);
    out.data = copy;
    out.stride = 4 * out.width;
    gainmap = description;
    VYN_LOGI(LOGIC, "getGainmap X");
    return true;
}

bool VYNDataUtils::getGainMapInfo(long gainmap, GainmapMetadata* out, std::string env) {
    TransactMap reply =
        requestAction(JNI_ACTION_GET_GAINMAP_INFO, {env}, {{"jni_data_gainmap_object", {std::to_string(gainmap)}}});
    const std::vector<std::string>& texts = reply["jni_data_gainmap_info"];
    float values[7];
    const bool isComplete = texts.size() >= std::size(values) &&
                            std::equal(std::begin(values), std::end(values), texts.begin(),
                                       [](float& value, const std::string& text) { return readNumber(text, value); });
    if (!isComplete || !std::isfinite(1 / values[2])) {
        VYN_LOGE(LOGIC, "get gainmap info failed!");
        return false;
    }
    std::fill_n(out->ratioMin, 3, values[0]);
    std::fill_n(out->ratioMax, 3, values[1]);
    std::fill_n(out->gamma, 3, 1 / values[2]);
    std::fill_n(out->epsilonSdr, 3, values[3]);
    std::fill_n(out->epsilonHdr, 3, values[4]);
    out->displayRatioSdr = values[5];
    out->displayRatioHdr = values[6];
    VYN_LOGI(LOGIC, "gainmap ratio min %.2f, ratio max %.2f, gamma %.2f,epsilon: %.2f,%.2f, displayRatio: %.2f, %.2f",
             out->ratioMin[0], out->ratioMax[0], out->gamma[0], out->epsilonSdr[0], out->epsilonHdr[0],
             out->displayRatioSdr, out->displayRatioHdr);
    return true;
}

void VYNDataUtils::setGainmapForBitmap(long gainmapBitmap, long bitmap, std::string env) {
    attachAppGainmap({env}, bitmap, gainmapBitmap);
}

long VYNDataUtils::getBitmapColorSpace(long bitmap, IpuImageFormat format, std::string env, bool globalRef) {
    if (format != IPU_FORMAT_BITMAP) {
        VYN_LOGI(LOGIC, "unsupport fomat: %d", format);
        return 0;
    }
    const TransactMap reply =
        requestAction(JNI_ACTION_GET_COLOR_SPACE, {env}, {{"jni_data_bitmap_object", {std::to_string(bitmap)}}});
    const auto colorSpace = parseNumber<int64_t>(firstValue(reply, "jni_reply_bitmap_color_space"), 0);
    return colorSpace == 0 || !globalRef ? colorSpace : newGlobalRef({env}, colorSpace, colorSpace);
}

void VYNDataUtils::setBitmapColorSpace(long bitmap, long colorSpace, std::string env) {
    if (colorSpace == 0) {
        VYN_LOGI(LOGIC, "colorSpace is null");
        return;
    }
    requestAction(JNI_ACTION_SET_COLOR_SPACE, {env},
                  {{"jni_data_bitmap_object", {std::to_string(bitmap)}},
                   {"jni_data_bitmap_color_space", {std::to_string(colorSpace)}}});
}

}  // namespace android
