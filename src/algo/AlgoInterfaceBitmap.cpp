// A record whose algorithms run one after the other, as for a single image; and what a capture will cost.

#include "base/AutoTimeCalculater.h"
#include "model/CaptureImages.h"
#include "model/Names.h"

#include <pictral/AlgoInterface.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <optional>

namespace android {

// The last error; -1 when no algorithm ran.
int AlgoInterface::pictral(void* data) {
    VYN_TRACE("AlgoInterface::pictral");
    const AutoTimeCalculater time("AlgoInterface::pictral", 20, 0);
    auto* const record = static_cast<PictralData*>(data);
    if (!record) return -1;
    record->ispDeviceMgr = mIspDeviceMgr;
    std::optional<int> result;
    for (size_t i = 0; i < record->algoFlag.size(); ++i) {  // an algorithm may change the list
        const AlgoType type = record->algoFlag[i];
        VYN_LOGI(ALGO_INTERFACE, "process_size: %lu, procFlag: %s %d",
                 static_cast<unsigned long>(record->algoFlag.size()), algoTypeToString(type).c_str(), type);
        const auto process = word(type, &AlgoInterfaceFunc::process);
        if (!process) continue;
        const int status = process(record);
        if (status != 0 || !result) result = status;
    }
    return result.value_or(-1);
}

void AlgoInterface::algoCostEstimate(PictralData* data) {
    if (!data) {
        VYN_LOGI(ALGO_INTERFACE, "NULL input parameter");
        return;
    }
    AlgoCost cost{};
    cost.frameCount = data->frameNum;
    cost.record = data;
    for (int i = 0; i < std::min(data->frameNum, kMaxInputFrames); ++i) {
        VynBufferDesc desc;
        getImageBufferDesc(data, desc, i);
        if (desc.height == 0 && desc.sizeNoPadding == 0) {
            VYN_LOGI(ALGO_INTERFACE, "invalid buffer, rowStride: %u, height: %u, sizeNoPadding: %u", desc.rowStride,
                     desc.height, desc.sizeNoPadding);
            continue;
        }
        const bool isMain = data->vynInputBuff[i].role == data->vynInputBuff[0].role;
        (isMain ? cost.mainStride : cost.otherStride) = desc.rowStride;
        (isMain ? cost.mainHeight : cost.otherHeight) = desc.height;
    }

    uint32_t total = 0;
    int32_t largest = 0;
    for (const AlgoType type : data->algoFlag) {
        if (type >= kAlgoTableSize || !mAlgoTable[type].costEstimate) continue;
        mAlgoTable[type].costEstimate(&cost);
        total += cost.timeOut;
        largest = std::max(largest, static_cast<int32_t>(cost.memoryOut));
    }
    data->totalTimeEstimate = total;
    data->singleAlgoMaxRunMem = largest;
    VYN_LOGI(ALGO_INTERFACE, "totalTimeEstimate: %d, singleAlgoMaxRunMem: %d", total, largest);
}

}  // namespace android
