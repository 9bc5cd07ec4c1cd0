/*
 * Lets native code work on the pixels of a bitmap that the application owns. Everything goes
 * through requestAction: handles, addresses and sizes travel as decimal strings in a TransactMap
 * and are parsed on arrival. An AppBitmap locks its bitmap on construction and unlocks it on
 * destruction, so the pixel address is good only during its life. In between, show draws a YUV
 * image into the pixels and copy takes them out. The two free functions need no lock: one asks for
 * a new bitmap, the other ties a gain map to an existing one.
 */
#include "image/AppBitmap.h"

#include "base/VYNText.h"
#include "image/kernel/CopyRect.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <algorithm>

namespace android {

// The request with environment and handle is built once and serves for locking, geometry and
// unlocking. A handle of 0 sends none of them.
AppBitmap::AppBitmap(const AppEnvironment& env, int64_t handle, uint32_t format)
    : mHandle(handle), mRequest{{"jni_callback_env", env}, {"jni_data_bitmap_object", {std::to_string(handle)}}} {
    if (mHandle != 0) lock(format);
    if (!*this) VYN_LOGE(LOGIC, "getAppBitmap failed!");
}

// Also after a failed lock: the application answers an unlock too many with an error of its own.
AppBitmap::~AppBitmap() {
    if (mHandle != 0) requestAction(JNI_ACTION_UNLOCK_BITMAP, &mRequest, &mReply);
}

void AppBitmap::lock(uint32_t format) {
    requestAction(JNI_ACTION_LOCK_BITMAP, &mRequest, &mReply);
    const auto address = parseNumber<int64_t>(firstValue(mReply, "jni_reply_bitmap_rgba"), 0);
    if (address == 0) {
        VYN_LOGE(LOGIC, "getBufferInfoFromBitmap, AndroidBitmap_lockPixels failed!");
    } else if (!readGeometry(format)) {
        VYN_LOGE(LOGIC, "getBufferInfoFromBitmap, get Bitmap info failed!");
    } else {
        // Set last, so mInfo has an address only if the geometry was read as well.
        mInfo.data = reinterpret_cast<void*>(address);
        VYN_LOGI(LOGIC, "bitmap info, format: %d, width: %d, height: %d, stride: %d", mInfo.format, mInfo.width,
                 mInfo.height, mInfo.stride);
    }
}

bool AppBitmap::readGeometry(uint32_t format) {
    requestAction(JNI_ACTION_GET_BITMAP_INFO, &mRequest, &mReply);
    const std::vector<std::string>& numbers = mReply["jni_reply_bitmap_info"];
    uint32_t* const fields[] = {&mInfo.width, &mInfo.height, &mInfo.stride, &mInfo.format};
    // The fourth number is the format, needed only if the caller didn't give one.
    const size_t wanted = format == 0 ? 4 : 3;
    if (numbers.size() < wanted) return false;
    for (size_t i = 0; i < wanted; ++i)
        if (!readNumber(numbers[i], *fields[i])) return false;
    if (format != 0) mInfo.format = format;
    // A reported stride of 0 is taken as packed rows of four bytes a pixel: a width of 1080 gives
    // 4320.
    if (mInfo.stride == 0) mInfo.stride = 4 * mInfo.width;
    return true;
}

AppBitmap AppBitmap::create(const AppEnvironment& env, int width, int height, const char* config) {
    const int64_t handle = newAppBitmap(env, width, height, config);
    if (handle == 0) VYN_LOGE(LOGIC, "createAppBitmap failed!");
    return AppBitmap(env, handle);
}

// Draws without scaling the part that both have: an image 1920 wide on a bitmap 1080 wide shows
// its first 1080 columns.
bool AppBitmap::show(const VynBufferPlanes& image, jov::BitmapPixels pixels) const {
    jov::YuvImage part(image);
    part.width = std::min(image.width, mInfo.width);
    part.height = std::min(image.height, mInfo.height);
    const int status = jov::yuvToRgb(part, jov::bitmapOf(mInfo, pixels));
    if (status != jov::Ok) VYN_LOGE(LOGIC, "yuv420_to_rgba_v00 err = %d", status);
    return status == jov::Ok;
}

// The copy has packed rows, whatever the stride of the bitmap, and belongs to the caller. Null
// means an empty bitmap, a stride shorter than a row or no memory.
void* AppBitmap::copy() const {
    const size_t row = size_t{4} * mInfo.width;
    if (row == 0 || mInfo.height == 0 || mInfo.stride < row) return nullptr;
    void* const pixels = VYN_MALLOC(row * mInfo.height);
    if (pixels) jov::copyRect(mInfo.data, pixels, row, mInfo.height, mInfo.stride, row);
    return pixels;
}

// Returns 0 if the reply has no handle or one that isn't a number; the constructor takes 0 as no
// bitmap.
int64_t newAppBitmap(const AppEnvironment& env, int width, int height, const char* config) {
    TransactMap request{{"jni_data_bitmap_info", {std::to_string(width), std::to_string(height)}}};
    if (config) request["jni_data_bitmap_config"] = {config};
    const TransactMap reply = requestAction(JNI_ACTION_NEW_BITMAP, env, std::move(request));
    const std::string& bitmap = firstValue(reply, "jni_reply_bitmap_object");
    if (bitmap.empty())
        VYN_LOGE(LOGIC, "cant't find jni_reply_bitmap_object in replyData, please check bitmap from app!");
    return parseNumber<int64_t>(bitmap, 0);
}

void attachAppGainmap(const AppEnvironment& env, int64_t bitmap, int64_t gainmapBitmap,
                      const std::vector<std::string>& description) {
    TransactMap request{{"jni_data_gainmap_bitmap_object", {std::to_string(gainmapBitmap)}},
                        {"jni_data_bitmap_object", {std::to_string(bitmap)}}};
    // An empty description is left out of the request instead of being sent as an empty list.
    if (!description.empty()) request["jni_data_gainmap_bitmap_meta"] = description;
    requestAction(JNI_ACTION_SET_GAINMAP, env, std::move(request));
}

}  // namespace android
