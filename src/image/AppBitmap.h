#pragma once

#include "base/RequestActions.h"
#include "image/YuvRgb.h"

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

// The pixels of a bitmap of the application, locked until the end of the scope: the application may move or free them
// afterwards. False when it has no such bitmap or doesn't tell its size.
class AppBitmap {
public:
    // The record gets the application's own number of the pixel format, or the one that is given here.
    AppBitmap(const AppEnvironment& env, int64_t handle, uint32_t format = 0);
    ~AppBitmap();
    AppBitmap(const AppBitmap&) = delete;
    AppBitmap& operator=(const AppBitmap&) = delete;
    explicit operator bool() const { return mInfo.data != nullptr; }

    // A new bitmap, which belongs to the application.
    static AppBitmap create(const AppEnvironment& env, int width, int height, const char* config);

    int64_t handle() const { return mHandle; }
    const buffer_info_t& info() const { return mInfo; }
    // Converts as much of the image as the bitmap has room for.
    bool show(const VynBufferPlanes& image, jov::BitmapPixels pixels) const;
    // The pixels in packed rows, in a traced block; null for those that don't have 4 bytes.
    void* copy() const;

private:
    void lock(uint32_t format);
    bool readGeometry(uint32_t format);

    const int64_t mHandle;
    TransactMap mRequest, mReply;
    buffer_info_t mInfo;
};

// A new bitmap, 0 on failure. Without a configuration the application chooses one.
int64_t newAppBitmap(const AppEnvironment& env, int width, int height, const char* config = nullptr);
// The gain map's description may stand beside it: smallest and highest ratio, display ratios for SDR and HDR.
void attachAppGainmap(const AppEnvironment& env, int64_t bitmap, int64_t gainmapBitmap,
                      const std::vector<std::string>& description = {});

}  // namespace android
using android::AppBitmap;
using android::attachAppGainmap;
using android::newAppBitmap;
