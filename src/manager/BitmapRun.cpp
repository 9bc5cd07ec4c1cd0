/*
 * Lends a bitmap of four bytes per pixel to the capture algorithms and brings their picture back
 * into it. takeBitmap converts the bitmap to an NV21 image in slot 0 of the record; runOnBitmap
 * runs the listed algorithms on that record and converts what slot 0 holds afterwards into the
 * bitmap. So takeBitmap must have succeeded before runOnBitmap gets the same record and bitmap.
 */
#include "manager/BitmapRun.h"

#include "manager/WorkRecords.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include <cstring>
#include <utility>

namespace android {

namespace {

constexpr uint64_t kLockWrite = 0x30;

// The names stand in brackets here.
std::string withoutBrackets(const std::string& list) {
    // A text too short for two brackets is returned as it is; "[a,b]" becomes "a,b".
    return list.size() < 2 ? list : list.substr(1, list.size() - 2);
}

// The images have even sizes. An odd last column or row of the bitmap repeats the one before it.
uint32_t even(uint32_t size) { return size & ~1u; }

// Columns go first, so the row that is copied afterwards already ends in its repeated pixel. At a
// width of 5, pixel 3 of each row is copied over pixel 4. A stride of 0 means rows without gaps.
void repeatEdges(const buffer_info_t& bitmap) {
    const size_t width = size_t{4} * bitmap.width;
    const auto endOfRow = [&](size_t y) {
        return static_cast<uint8_t*>(bitmap.data) + y * (bitmap.stride ? bitmap.stride : width) + width;
    };
    if (bitmap.width % 2 != 0)
        for (size_t y = 0; y < bitmap.height; ++y) memcpy(endOfRow(y) - 4, endOfRow(y) - 8, 4);
    if (bitmap.height % 2 != 0) memcpy(endOfRow(bitmap.height - 1) - width, endOfRow(bitmap.height - 2) - width, width);
}

BufferRef bitmapToImage(const buffer_info_t& bitmap) {
    AHardwareBuffer* image = nullptr;
    if (!bitmap.data) return nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(even(bitmap.width), even(bitmap.height), kNv21, &image, kImageUsage,
                                            __FILE_NAME__, __LINE__) != 0)
        return nullptr;
    BufferRef owned(image);
    const PlaneLock lock(image, kLockWrite);
    if (!lock) return nullptr;
    VYNFormatConverter::rgba2yuv420spNeon(bitmap, lock.planes);
    return owned;
}

}  // namespace

bool takeBitmap(PictralData& record, const buffer_info_t& bitmap, void* metadata) {
    // Set before the conversion can fail, so the record holds the metadata even when the result is
    // false.
    record.logicMetadata[0] = static_cast<camera_metadata*>(metadata);
    record.vynInputBuff[0].imageBuffer = bitmapToImage(bitmap).release();
    if (!record.vynInputBuff[0].imageBuffer) {
        VYN_LOGE(LOGIC, "no working buffer for a bitmap of %ux%u", bitmap.width, bitmap.height);
        return false;
    }
    record.frameNum = 1;
    return true;
}

int runOnBitmap(AlgoInterface& algos, PictralData& record, buffer_info_t& bitmap) {
    VYN_LOGI(LOGIC, "pParamsHolder: %s", record.pParamsHolder->toString().c_str());
    std::vector<std::string> names = splitNames(withoutBrackets(record.param("capture_algo_list")));
    takeAlgos(record, names, "", [](int, AlgoType, int) { return std::string(); });
    if (record.algoFlag.empty()) return 0;
    if (const int error = algos.pictral(&record); error != 0) {
        VYN_LOGE(LOGIC, "the algorithms failed: %d", error);
        return -1;
    }
    const PlaneLock lock(record.vynInputBuff[0].imageBuffer, kLockRead);
    if (!lock) return -1;
    const VynBufferPlanes& picture = lock.planes;
    // The algorithms may have left another image in the slot. A bitmap of 4001x3001 takes a
    // picture of 4000x3000 with paired chroma and no other.
    if (picture.width != even(bitmap.width) || picture.height != even(bitmap.height) ||
        pixelLayout(picture.format).chroma != Chroma::Pairs) {
        VYN_LOGE(LOGIC, "a picture of %ux%u, format %u, is none for a bitmap of %ux%u", picture.width, picture.height,
                 picture.format, bitmap.width, bitmap.height);
        return -1;
    }
    VYNFormatConverter::yuv420sp2rgbaNeon(picture, bitmap);
    repeatEdges(bitmap);
    return 0;
}

}  // namespace android
