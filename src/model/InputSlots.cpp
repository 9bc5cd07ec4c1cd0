/*
 * Moves the input frames of a record between its slots, so that a frame and its two metadata
 * pointers stay together. All of it works on bare pointers: nothing is copied, released or given
 * another owner, and the callers must see to that themselves.
 */
#include "model/InputSlots.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>

namespace android {

int inputCount(const PictralData& data) { return std::clamp(data.frameNum, 0, kMaxInputFrames); }

InputSlot takeSlot(const PictralData& data, int i) {
    return {data.vynInputBuff[i], data.logicMetadata[i], data.physicMetadata[i]};
}

// Overwrites the slot without a release; what it held must have been freed or be held elsewhere.
void putSlot(PictralData& data, int i, const InputSlot& slot) {
    data.vynInputBuff[i] = slot.frame;
    data.logicMetadata[i] = slot.logic;
    data.physicMetadata[i] = slot.physic;
}

void swapSlots(PictralData& data, int a, int b) {
    const InputSlot slot = takeSlot(data, a);
    putSlot(data, a, takeSlot(data, b));
    putSlot(data, b, slot);
}

// Needs at least one frame and an index below the count. With 4 frames and i = 1, slots 2 and 3
// move to 1 and 2, slot 3 is emptied and frameNum becomes 3.
void removeSlot(PictralData& data, int i) {
    const int last = inputCount(data) - 1;
    for (; i < last; ++i) putSlot(data, i, takeSlot(data, i + 1));
    putSlot(data, last, {});
    --data.frameNum;
}

void logSlots(const PictralData& data, const char* when, int count) {
    // Leaves early when the log is off, which saves asking each buffer for its description.
    if (!vynlog::enabled(VYN_LOG_INFO, vynlog::BLOCK)) return;
    for (int i = 0; i < std::min(count, kMaxInputFrames); ++i) {
        const VYNBufferInfo& slot = data.vynInputBuff[i];
        VynBufferDesc desc;
        camVynBufferDesc(slot.imageBuffer, &desc);
        VYN_LOGI(BLOCK,
                 "[%s] %d/%d, frameId: %lld, timestamp: %lld, role %d, format: %d, wxh: %dx%d, stride: %d, "
                 "logicMeta: %p, physicMeta: %p, imageBuffer: %p, tdataBuffer: %p",
                 when, i, data.frameNum, static_cast<long long>(slot.frameId), static_cast<long long>(slot.timestamp),
                 slot.role, desc.format, desc.width, desc.height, desc.rowStride,
                 static_cast<void*>(data.logicMetadata[i]), static_cast<void*>(data.physicMetadata[i]),
                 static_cast<void*>(slot.imageBuffer), static_cast<void*>(slot.tdataBuffer));
    }
}

}  // namespace android
