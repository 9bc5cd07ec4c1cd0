// Algorithms on a bitmap of the application, on the caller's thread.

#include "manager/VYNCaptureManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNCaptureUtils.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>

#include <utility>

namespace android {

namespace {

constexpr uint64_t kLockWrite = 0x30;

// The names stand in brackets here.
std::string withoutBrackets(const std::string& list) {
    return list.size() < 2 ? list : list.substr(1, list.size() - 2);
}

BufferRef bitmapToImage(const buffer_info_t& bitmap) {
    AHardwareBuffer* image = nullptr;
    if (!bitmap.data) return nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(bitmap.width, bitmap.height, kNv21, &image, kImageUsage, __FILE_NAME__,
                                            __LINE__) != 0)
        return nullptr;
    BufferRef owned(image);
    const PlaneLock lock(image, kLockWrite);
    if (!lock) return nullptr;
    VYNFormatConverter::rgba2yuv420spNeon(bitmap, lock.planes);
    return owned;
}

}  // namespace

// Takes the metadata over. The bitmap changes only with a result of 0.
int VYNCaptureManager::processBitmap(buffer_info_t& bitmap, const KV& params, void* metadata) {
    VYN_TRACE("VYNCaptureManager::processBitmap");
    const AutoTimeCalculater timer("VYNCaptureManager::processBitmap", 20, 0);
    VYN_LOGI(LOGIC, "E");
    RecordPtr record = makeRecord(&m_vendorTagMap);
    record->logicMetadata[0] = static_cast<camera_metadata*>(metadata);
    AHardwareBuffer* const image = record->vynInputBuff[0].imageBuffer = bitmapToImage(bitmap).release();
    if (!image) {
        VYN_LOGE(LOGIC, "no working buffer for a bitmap of %ux%u", bitmap.width, bitmap.height);
        return -1;
    }
    record->frameNum = 1;
    record->pParamsHolder->set("is_vyn_parallel_mode", "1");
    takeParams(*record, params);
    readNumber(record->param("time_stamp"), record->identity);
    record->capMode = captureModeOf(*record, settingsOf(*record).capMode);
    describeCamera(*record, record->logicMetadata[0], -1);
    VYN_LOGI(LOGIC, "pParamsHolder: %s", record->pParamsHolder->toString().c_str());
    std::vector<std::string> names = splitNames(withoutBrackets(record->param("capture_algo_list")));
    takeAlgos(*record, names, "", [](int, AlgoType, int) { return std::string(); });

    if (record->algoFlag.empty()) return 0;
    if (const int error = m_algoInterface->pictral(record.get()); error != 0) {
        VYN_LOGE(LOGIC, "the algorithms failed: %d", error);
        return -1;
    }
    const PlaneLock lock(record->vynInputBuff[0].imageBuffer, kLockRead);
    if (!lock) return -1;
    VYNFormatConverter::yuv420sp2rgbaNeon(lock.planes, bitmap);
    VYN_LOGI(LOGIC, "X");
    return 0;
}

}  // namespace android
