#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "preview/PreviewNames.h"

#include <pictral/AlgoPreviewProcessData.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VynBuffer.h>

namespace android {
namespace {

constexpr int kInputs = 3, kOutput = 4;

bool isSelected(const std::string& node, const std::string& mask) {
    if (containsSubStr(mask, "allpreview") && containsSubStr(node, "preview_")) return true;
    if (containsSubStr(mask, "allvideo") && containsSubStr(node, "video_")) return true;
    if (containsSubStr(mask, "allalgo") || node.empty() || containsSubStr(mask, node)) return true;
    const int index = nodeNameToIdx(node);
    if (index == 0) return false;
    if (VYNDump::mDebugUIPreviewDumpOpen) return true;
    const std::lock_guard lock(VYNDump::mSelectionMutex);
    return VYNDump::mDumpEnableFlag[0].test(index - 1);
}

void write(AHardwareBuffer* buffer, const AlgoPreviewProcessData* item, const std::string& what, int sequence) {
    const PlaneLock locked(buffer, kLockReadWrite);
    if (!locked) return;
    char time[16];
    getFormatTime(time);
    const VynBufferPlane& luma = locked.planes.planes[0];
    const std::string path = VYNDump::getPreviewDumpPath() + ("IMG" + std::string(time)) + "_" +
                             std::to_string(luma.rowStride) + "x" + std::to_string(luma.scanline) + "_idx_" +
                             std::to_string(item->frameIndex) + "_" + what + "_" + std::to_string(sequence) + ".yuv";
    VYNDump::dumpImage(path.c_str(), luma.data, locked.planes.size);
}

}  // namespace

void VYNDump::dumpPreviewFrame(const AlgoPreviewProcessData* item, const std::string& nodeName, int32_t kind,
                               bool force, int32_t sequence) {
    const std::string mask = vynGetProp("persist.camera.vyn.previewalgo.dumpmask");
    const bool selected = isSelected(nodeName, mask);
    VYN_LOGI(ALGO_DUMP, "algoName: %s, prop: %s, needDump: %d", nodeName.c_str(), mask.c_str(), selected);
    if (!selected && !force) return;
    const std::string name = fileNamePart(nodeName);
    if (kind == kOutput && !item->outputImages.empty())
        write(item->outputImages.front().imageBuffer, item, name + "_output", sequence);
    if (kind != kInputs) return;
    for (size_t i = 0; i < item->halInputImages.size(); ++i)
        write(item->halInputImages[i].imageBuffer, item, name + "_input_" + std::to_string(i), sequence);
}

}  // namespace android
