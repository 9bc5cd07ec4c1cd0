#include "model/VYNBufferManager.h"

#include <pictral/PictralData.h>

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

namespace android {

std::string generateBufName(int width, int height, int format, const std::string& name) {
    return name + "_" + std::to_string(width) + "x" + std::to_string(height) + "_" + std::to_string(format);
}

VYNBufferManager& VYNBufferManager::getInstance() {
    static auto& instance = *new VYNBufferManager;  // buffers are still released while the process ends
    return instance;
}

void VYNBufferManager::setBufferPlanes(AHardwareBuffer* buffer) {
    if (!buffer) {
        VYN_LOGW(LOGIC, "pImageBuffer: %p is nullptr, setBufferPlanes failed", buffer);
        return;
    }
    VynBufferDesc layout;
    camVynBufferDesc(buffer, &layout);
    std::lock_guard lock(mMutex);
    mLayouts.insert_or_assign(buffer, std::move(layout));
    mNames.erase(buffer);
}

void VYNBufferManager::setBufferName(AHardwareBuffer* buffer, const std::string& name) {
    if (!buffer || name.empty()) return;
    camVynSetDmaBufNameToKernel(camVynBufferGetFd(buffer), name.c_str());
    std::lock_guard lock(mMutex);
    mNames.insert_or_assign(buffer, Name{name});
}

void VYNBufferManager::restoreBufferName(AHardwareBuffer* buffer) {
    std::string name;
    {
        std::lock_guard lock(mMutex);
        const auto found = mNames.find(buffer);
        if (found != mNames.end()) name = found->second.text;
    }
    if (name.empty())
        VYN_LOGW(LOGIC, "can't find bufferName for: %p", buffer);
    else
        camVynSetDmaBufNameToKernel(camVynBufferGetFd(buffer), name.c_str());
}

void VYNBufferManager::clearBufferNameMap() {
    std::lock_guard lock(mMutex);
    mNames.clear();
}

void VYNBufferManager::forgetPlanes(AHardwareBuffer* buffer) {
    constexpr size_t kMostNames = 512;
    std::lock_guard lock(mMutex);
    mLayouts.erase(buffer);
    const auto name = mNames.find(buffer);
    if (name == mNames.end()) return;
    name->second.released = ++mReleases;
    if (mNames.size() > kMostNames)
        std::erase_if(mNames, [this](const auto& entry) {
            const uint64_t released = entry.second.released;
            return released != 0 && released + kMostNames / 2 < mReleases;
        });
}

std::string VYNBufferManager::describe(AHardwareBuffer* buffer) {
    std::lock_guard lock(mMutex);
    const auto layout = mLayouts.find(buffer);
    const auto name = mNames.find(buffer);
    return (layout == mLayouts.end() ? std::string() : layout->second.toStr()) + " " +
           (name == mNames.end() ? std::string() : name->second.text);
}

}  // namespace android
