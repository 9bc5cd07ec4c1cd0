#include "Case.h"

#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <system_error>

namespace {

KV paramsOf(const char* state, const std::string& name) {
    if (name.empty()) return {};
    return {{"simulationStateFlag", state}, {"simulationCaseId", name}};
}

struct Head {
    uint32_t dataSize, format, width, height;
};

AHardwareBuffer* blankFrame(const std::string& image) {
    constexpr uint64_t kCameraUsage = 0x20003;
    Head head;
    std::ifstream file(image, std::ios::binary);
    AHardwareBuffer* frame = nullptr;
    if (!file.read(reinterpret_cast<char*>(&head), sizeof(head)) ||
        camVynBufferAllocate(head.width, head.height, head.format, &frame, kCameraUsage, nullptr) != 0) {
        fprintf(stderr, "%s holds no image\n", image.c_str());
        return nullptr;
    }
    if (const PlaneLock lock(frame, kLockReadWrite); lock) memset(lock.planes.planes[0].data, 0, lock.planes.size);
    return frame;
}

}  // namespace

std::string caseFolder(const std::string& name) {
    const char* const phone = getenv("VYN_ROOT");
    return std::string(phone ? phone : "") + "/sdcard/Download/com.kelmar.camera/simulation/" + name;
}

KV recordingParams(const std::string& name) { return paramsOf("1", name); }
KV replayParams(const std::string& name) { return paramsOf("2", name); }

bool forEachBlankFrame(const std::string& name, const Shot& shot, const Burst::FrameFunc& take) {
    std::map<int, std::string> images;  // by the number at the end of their names
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(caseFolder(name), error)) {
        const std::string file = entry.path().filename();
        if (file.starts_with("image")) images[atoi(file.c_str() + file.rfind('_') + 1)] = entry.path();
    }
    if (images.empty()) fprintf(stderr, "There is no case in %s\n", caseFolder(name).c_str());
    for (const auto& [number, image] : images) {
        AHardwareBuffer* const frame = blankFrame(image);
        if (!frame || !take(frame, shot, number)) return false;
    }
    return !images.empty();
}
