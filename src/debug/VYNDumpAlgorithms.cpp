// The images that algorithms take and give, for those that are selected.

#include "base/VYNProperties.h"
#include "encode/EncodeDump.h"
#include "model/CaptureKind.h"
#include "model/Names.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstdlib>

namespace android {
namespace {

constexpr int kAll = 11'111;
constexpr uint32_t kWholeImage = 41;  // an algorithm whose result for two cameras stands in two slots

// What a dump calls an algorithm, and where its selection stands.
struct DumpedAlgo {
    explicit DumpedAlgo(uint32_t type) {
        constexpr uint32_t kAlgos = 1000, kSteps = 2000;
        slot = type < kAlgos ? 1 : type < kSteps ? 2 : 3;
        number = type < kAlgos ? type : type < kSteps ? type - kAlgos : type - kSteps;
        name = slot == 1 ? algoTypeToString(static_cast<AlgoType>(type))
                         : subAlgoType2String(static_cast<SubAlgoType>(type));
        constexpr std::string_view kPrefix = "algo_";
        const size_t prefix = name.find(kPrefix);
        if (prefix != std::string::npos) name.erase(0, prefix + kPrefix.size());
    }

    uint32_t number;
    unsigned slot;
    std::string name;
};

bool isSelected(unsigned slot, uint32_t number) {
    const std::lock_guard lock(VYNDump::mSelectionMutex);
    const auto& selection = VYNDump::mDumpEnableFlag[slot];
    return number >= 1 && number <= selection.size() && selection[number - 1];
}

void createDirectories() {
    for (const char* name : {"processdump", "turbohdr", "hybridRawDump", "bokehdump"})
        if (VYNDump::createDumpDirectory(VYNDump::getDumpPath() + std::string(name) + "/") != 0)
            VYN_LOGI(ALGO_DUMP, "%s create failed!", name);
}

// The frames before the first algorithm, else what it made.
int dumpedSlots(const PictralData& data, const DumpedAlgo& algo, bool isAfter, unsigned index) {
    if (!isAfter && index == 0) return std::clamp(data.frameNum, 0, kMaxInputFrames);
    PictralData* const record = const_cast<PictralData*>(&data);
    const bool isForTwo = algo.number == kWholeImage &&
                          (isAlgoEnabled(record, ALGO_TYPE_FUSION) || isAlgoEnabled(record, ALGO_TYPE_BOKEH));
    return isForTwo ? 2 : 1;
}

// Null: no image that could be looked at.
const char* extensionOf(uint32_t format) {
    const std::string_view extension = VYNDump::fileExtension(format);
    return extension == "yuv" || format == kRaw16 || format == kRaw10 ? extension.data() : nullptr;
}

}  // namespace

// Numbers with commas between them. The last one may stand for all.
bool enableDump(const std::string& mask, uint32_t number) {
    for (size_t at = 0; at < mask.size();) {
        const size_t end = mask.find(',', at);
        const long id = strtol(mask.c_str() + at, nullptr, 10);
        if (id == static_cast<long>(number) || (end == std::string::npos && id == kAll)) return true;
        if (end == std::string::npos) break;
        at = end + 1;
    }
    return false;
}

int VYNDump::dumpProcess(unsigned type, const char* stage, PictralData* data, unsigned index) {
    const DumpedAlgo algo(type);
    if (algo.number == 0) return -1;
    const std::string mask = vynGetProp("persist.camera.vyn.snapshotalgo.dumpmask");
    VYN_LOGD(ALGO_DUMP, "dumpProces, type: %d, proc: %d", algo.slot, algo.number);
    if (atoi(mask.c_str()) == kAll) createDirectories();
    if (!enableDump(mask, algo.number) && !isSelected(algo.slot, algo.number)) {
        VYN_LOGW(ALGO_DUMP, "the global dump is disabled!");
        return 0;
    }
    const std::string title = dumpTitle(*data);
    const int slots = dumpedSlots(*data, algo, stage == std::string_view("after"), index);
    for (int i = 0; i < slots; ++i) {
        AHardwareBuffer* const image = data->vynInputBuff[i].imageBuffer;
        if (!image) {
            VYN_LOGE(ALGO_DUMP, "imageBuffer is null, frmIdx = %d", i);
            break;
        }
        const PlaneLock lock(image, kLockRead);
        const char* const extension = extensionOf(lock.planes.format);
        const VynBufferPlane& first = lock.planes.planes[0];
        if (lock && extension)
            dumpBytes(first.data, lock.planes.size, "processdump/%s_%ux%u_%s_%s_allocate_buff_%d.%s", title.c_str(),
                      first.rowStride, first.scanline, stage, algo.name.c_str(), i, extension);
        else if (lock)
            VYN_LOGE(ALGO_DUMP, "format is not supported!");
    }
    return 0;
}

}  // namespace android
