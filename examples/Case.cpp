#include "Case.h"

#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <system_error>
#include <vector>

namespace {

KV paramsOf(const char* state, const std::string& name) {
    if (name.empty()) return {};
    return {{"simulationStateFlag", state}, {"simulationCaseId", name}};
}

constexpr char kListOfFiles[] = "/FilesNameVector";

// Of an image, before its planes.
struct Head {
    uint32_t dataSize, format, width, height, planeCount;
    uint32_t stride[4], scanline[4];
};

template <class T>
bool read(std::istream& file, T& value) {
    return static_cast<bool>(file.read(reinterpret_cast<char*>(&value), sizeof(value)));
}

// In the order of the frames. Only the case's list tells them: a former case may have left more in the folder.
std::vector<std::string> imagesOf(const std::string& name) {
    constexpr uint32_t kLongestName = 300;
    std::vector<std::string> images;
    std::ifstream list(caseFolder(name) + kListOfFiles, std::ios::binary);
    uint32_t count = 0, length = 0;
    for (read(list, count); count > 0 && read(list, length) && length <= kLongestName; --count) {
        std::string file(length, 0);
        if (!list.read(file.data(), length)) break;
        if (file.starts_with("image")) images.push_back(caseFolder(name) + "/" + file);
    }
    std::reverse(images.begin(), images.end());  // the last one stands first
    return images;
}

bool isWholeImage(const std::string& image) {
    Head head;
    std::ifstream file(image, std::ios::binary);
    if (!read(file, head) || head.planeCount > std::size(head.stride)) return false;
    uint64_t size = sizeof(head);
    for (uint32_t i = 0; i < head.planeCount; ++i) size += uint64_t{head.stride[i]} * head.scanline[i];
    std::error_code error;
    const uintmax_t there = std::filesystem::file_size(image, error);
    return !error && there >= size;
}

AHardwareBuffer* blankFrame(const std::string& image) {
    constexpr uint64_t kCameraUsage = 0x20003;
    Head head;
    std::ifstream file(image, std::ios::binary);
    AHardwareBuffer* frame = nullptr;
    if (!read(file, head) ||
        camVynBufferAllocate(head.width, head.height, head.format, &frame, kCameraUsage, nullptr) != 0) {
        fprintf(stderr, "%s holds no image\n", image.c_str());
        return nullptr;
    }
    if (const PlaneLock lock(frame, kLockReadWrite); lock) memset(lock.planes.planes[0].data, 0, lock.planes.size);
    return frame;
}

}  // namespace

std::string caseFolder(const std::string& name) {
    return onPhone("/sdcard/Download/com.kelmar.camera/simulation/" + name);
}

void forgetCase(const std::string& name) {
    std::error_code error;
    std::filesystem::remove(caseFolder(name) + kListOfFiles, error);
}

bool isWholeCase(const std::string& name, int frameCount) {
    const std::vector<std::string> images = imagesOf(name);
    return images.size() == size_t(frameCount) && std::all_of(images.begin(), images.end(), isWholeImage);
}

KV recordingParams(const std::string& name) { return paramsOf("1", name); }
KV replayParams(const std::string& name) { return paramsOf("2", name); }

bool forEachBlankFrame(const std::string& name, const Shot& shot, const Burst::FrameFunc& take) {
    const std::vector<std::string> images = imagesOf(name);
    if (images.empty()) fprintf(stderr, "There is no case in %s\n", caseFolder(name).c_str());
    int number = 0;
    for (const std::string& image : images) {
        AHardwareBuffer* const frame = blankFrame(image);
        if (!frame || !take(frame, shot, ++number)) return false;
    }
    return !images.empty();
}
