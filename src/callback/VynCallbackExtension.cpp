#include "callback/VynCallbackExtension.h"

#include "base/FileExtender.h"
#include "model/ExtensionBlocks.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <cstring>
#include <limits>

namespace android {
namespace {

constexpr int64_t kRoomForNames = 5120;  // tags and keys of the blocks

bool belongsTo(const ExtensionBlock& block, SideBlocks blocks) {
    return block.fileKey && (blocks == SideBlocks::OfCapture || block.flags & EXT_IN_QUICK_JPEG);
}

void writeGroup(FileExtender& file, const KV& params, SideBlocks blocks, bool watermarks) {
    file.setExtensionTag(watermarks ? "wtmk" : "jxrs");
    for (const ExtensionBlock& block : kExtensionBlocks) {
        if (!belongsTo(block, blocks) || watermarks != bool(block.flags & EXT_WATERMARK_GROUP)) continue;
        auto* const data = reinterpret_cast<unsigned char*>(VYNParamsHolder::get<int64_t>(params, block.addressKey, 0));
        if (!data && block.flags & EXT_WHEN_PRESENT) continue;
        const auto size = data ? VYNParamsHolder::get<int64_t>(params, block.sizeKey, 0) : 0;
        file.setExtensionData(block.fileKey, data, size);
    }
}

}  // namespace

HandOffBuffer makeHandOffBuffer(const void* jpeg, uint32_t size, const KV& params, SideBlocks blocks) {
    const int64_t capacity = size + VYNParamsHolder::get<int64_t>(params, "extend_data_size", 0) + kRoomForNames;
    if (capacity > std::numeric_limits<int32_t>::max() || capacity < size) return {};
    HandOffBuffer made;
    if (camVynBufferAllocate(static_cast<uint32_t>(capacity), 1, kBlob, &made.buffer, kLockReadWrite, nullptr) != 0 ||
        !made.buffer) {
        VYN_LOGE(LOGIC, "no hand-off buffer of %lld bytes", static_cast<long long>(capacity));
        return {};
    }
    const PlaneLock lock(made.buffer, kLockReadWrite);
    if (!lock) {
        VYN_LOGE(LOGIC, "the hand-off buffer can't be written");
        VYN_BUFFER_RELEASE(made.buffer);
        return {};
    }
    unsigned char* const to = lock.planes.planes[0].data;
    memcpy(to, jpeg, size);
    FileExtender file(to, static_cast<int>(capacity), static_cast<int>(size));
    writeGroup(file, params, blocks, true);
    writeGroup(file, params, blocks, false);
    const auto end = static_cast<int32_t>(file.endWriteExtendsionData());
    VYN_LOGI(LOGIC, "endWriteExtendsionData endPos %d", end);
    if (blocks != SideBlocks::OfCapture) VYN_LOGI(LOGIC, "setAllExtensionDataToQuickJpeg end: endPos=%d", end);
    made.dataSize = end < static_cast<int32_t>(size) ? size : end;  // the picture alone when the writer gave up
    return made;
}

}  // namespace android
