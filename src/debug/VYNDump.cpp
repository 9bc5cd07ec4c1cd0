#include <pictral/VYNDump.h>

#include "base/VYNProperties.h"

#include <pictral/VYNCoreLog.h>

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

namespace android {

constinit std::atomic<bool> VYNDump::mDumpEnable{false};
constinit std::atomic<bool> VYNDump::mDumpLogkitEnable{false};
constinit std::atomic<bool> VYNDump::mDebugUIPreviewDumpOpen{false};
constinit char VYNDump::mDumpPath[256] = "";
constinit char VYNDump::mPreviewDumpPath[256] = "";
constinit std::bitset<128> VYNDump::mDumpEnableFlag[4];
constinit std::mutex VYNDump::mSelectionMutex;

namespace {

constexpr int kFirstStep = 1001, kFirstSubAlgo = 2001;
constexpr unsigned kStepSlot = 2, kSubAlgoSlot = 3;

std::mutex rootMutex;  // among those that change the root

bool isPreviewDumpPropEnable() {
    std::string value;
    return vynGetDebugProp("persist.vendor.camera.autoImageDump", value) && (value == "true" || value == "TRUE");
}

// Dumps read the paths on any thread, so a root that stays the same isn't written again.
void replacePath(char (&path)[256], const std::string& text) {
    const std::string kept = text.substr(0, sizeof(path) - 1);
    if (kept == path) return;
    const size_t old = strlen(path);
    memcpy(path, kept.data(), kept.size());
    memset(path + kept.size(), 0, std::max(old, kept.size()) - kept.size() + 1);
}

}  // namespace

bool VYNDump::isDumpPropEnable() {
    return vynGetProp("persist.sys.kelmar.assert") == "true" && vynGetDebugPropInt("persist.sys.dump.vyn") != 0;
}

void VYNDump::setDumpPath(const std::string& root) {
    mDebugUIPreviewDumpOpen = isPreviewDumpPropEnable();
    {
        const std::lock_guard lock(rootMutex);
        replacePath(mDumpPath, root);
        replacePath(mPreviewDumpPath, mDumpPath + std::string("previewdump/"));
    }
    VYN_LOGI(ALGO_DUMP, "the dump filepath = %s", root.c_str());

    mDumpEnable = isDumpPropEnable();
    if (!mDumpEnable || createDumpDirectory("") != 0) VYN_LOGI(LOGIC, "failed to create VYN dump directory");
    if (!mDebugUIPreviewDumpOpen || createDumpDirectory(mPreviewDumpPath) != 0)
        VYN_LOGI(LOGIC, "failed to create VYN preview dump directory");
    if (createDumpDirectory("") == 0 && createDumpDirectory(mDumpPath + std::string("processdump/")) != 0)
        VYN_LOGI(ALGO_DUMP, "processdump create failed!");
}

int VYNDump::createDumpDirectory(std::string path) {
    if (path.empty()) path = mDumpPath;
    if (access(path.c_str(), F_OK) == 0) return 0;
    if (std::count(path.begin(), path.end(), '/') < 2) return -1;
    for (size_t end = path.find('/', path.find('/') + 1); end != std::string::npos; end = path.find('/', end + 1)) {
        const std::string prefix = path.substr(0, end);
        if (access(prefix.c_str(), F_OK) == 0 || mkdir(prefix.c_str(), 0775) == 0 || errno == EEXIST) continue;
        VYN_LOGE(ALGO_DUMP, "the filepath = %s is not exist", prefix.c_str());
        return -1;
    }
    return 0;
}

int VYNDump::setDumpFlag(const std::vector<int32_t>& ids, int32_t previewOrCapture) {
    unsigned slot = previewOrCapture;
    bool active;
    {
        const std::lock_guard lock(mSelectionMutex);
        if (slot < std::size(mDumpEnableFlag)) {
            std::bitset<128> selection;
            for (const int32_t id : ids) {
                if (id >= kFirstSubAlgo) slot = kSubAlgoSlot;
                const int number = id >= kFirstSubAlgo ? id - (kFirstSubAlgo - 1)
                                   : id >= kFirstStep  ? id - (kFirstStep - 1)
                                                       : id;
                if (number < 1 || number > 127) continue;
                selection.set(number - 1);
                VYN_LOGI(ALGO_DUMP, "previewOrCapture: %d, algo: %d", slot, number);
            }
            if (ids.empty()) mDumpLogkitEnable = false;
            mDumpEnableFlag[slot] = selection;
            if (slot == kStepSlot && ids.empty()) mDumpEnableFlag[kSubAlgoSlot].reset();
        }
        if (std::any_of(std::begin(mDumpEnableFlag), std::end(mDumpEnableFlag), [](auto& set) { return set.any(); }))
            mDumpLogkitEnable = true;
        active = mDumpLogkitEnable;
    }
    if (active && createDumpDirectory("") != 0) VYN_LOGW(ALGO_DUMP, "create directory failed");
    VYN_LOGD(ALGO_DUMP, "setdumpFlag: %d enable:%d", slot, active);
    return 0;
}

}  // namespace android
