#include "base/VYNMemMonitor.h"

#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"

#include <unistd.h>

#include <cstdio>

namespace android {

int64_t getResidentMemKb() {
    long long pages = 0;
    if (FILE* file = fopen("/proc/self/statm", "re")) {
        if (fscanf(file, "%*d %lld", &pages) != 1) pages = 0;
        fclose(file);
    }
    return pages * (sysconf(_SC_PAGESIZE) / 1024);
}

VYNMemMonitor& VYNMemMonitor::getInstance() {
    static auto* monitor = new VYNMemMonitor;
    return *monitor;
}

bool VYNMemMonitor::isEnabled() { return vynGetDebugPropInt("vendor.kelmar.camera.debug.memorymonitor.enable") != 0; }

VYNMemMonitor::Memory VYNMemMonitor::now() { return {getResidentMemKb(), getSystemMemInfo("MemAvailable")}; }

void VYNMemMonitor::setDataCallback(VYNDataCallback callback) {
    std::lock_guard lock(mMutex);
    mCallback = callback;
}

void VYNMemMonitor::beforePictral(PictralData*, const std::string& stage) {
    if (!isEnabled()) return;
    const Memory memory = now();
    std::lock_guard lock(mMutex);
    mBefore[{gettid(), stage}] = memory;
}

void VYNMemMonitor::afterPictral(PictralData*, const std::string& stage) {
    if (!isEnabled()) return;
    const Memory memory = now();
    std::lock_guard lock(mMutex);
    const auto before = mBefore.extract({gettid(), stage});
    if (!before) return;
    const int64_t start = before.mapped().residentKb;
    mLines.push_back(stage + ", " + std::to_string(start) + ", " + std::to_string(memory.residentKb) + ", " +
                     std::to_string(memory.residentKb - start) + ", " + std::to_string(memory.availableKb));
}

}  // namespace android
