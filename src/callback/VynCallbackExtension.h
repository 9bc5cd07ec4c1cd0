#pragma once

#include <pictral/VYNRecords.h>

#include <cstdint>

namespace android {

// A JPEG and its side blocks in one buffer, which becomes the application's.
struct HandOffBuffer {
    AHardwareBuffer* buffer = nullptr;  // null: it could not be made
    uint32_t dataSize = 0;
};
enum class SideBlocks { OfCapture, OfQuickJpeg };

// Only reads the blocks: their sender ends them.
HandOffBuffer makeHandOffBuffer(const void* jpeg, uint32_t size, const KV& params, SideBlocks blocks);

}  // namespace android
using android::HandOffBuffer;
using android::makeHandOffBuffer;
using android::SideBlocks;
