// Algorithms on a bitmap of the client, without a capture.

#include "manager/VYNCaptureManager.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNText.h"
#include "manager/BitmapRun.h"

#include <pictral/VYNCoreLog.h>

namespace android {

// Takes the metadata over. The bitmap changes only with a result of 0.
int VYNCaptureManager::processBitmap(buffer_info_t& bitmap, const KV& params, void* metadata) {
    VYN_TRACE("VYNCaptureManager::processBitmap");
    const AutoTimeCalculater timer("VYNCaptureManager::processBitmap", 20, 0);
    VYN_LOGI(LOGIC, "E");
    const RecordPtr record = makeRecord(&m_vendorTagMap);
    if (!takeBitmap(*record, bitmap, metadata)) return -1;
    record->pParamsHolder->set("is_vyn_parallel_mode", "1");
    takeParams(*record, params);
    readNumber(record->param("time_stamp"), record->identity);
    record->capMode = captureModeOf(*record, settingsOf(*record).capMode);
    describeCamera(*record, record->logicMetadata[0], -1);
    const int result = runOnBitmap(*m_algoInterface, *record, bitmap);
    VYN_LOGI(LOGIC, "X");
    return result;
}

}  // namespace android
