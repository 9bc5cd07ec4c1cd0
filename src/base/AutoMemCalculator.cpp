/*
 * Logs by how much resident memory changed between the construction and destruction of a scoped
 * object, in kB and negative when it shrank. Measuring depends on a switch that init reads from a
 * property.
 */
#include <pictral/AutoMemCalculator.h>

#include "base/VYNMemMonitor.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"

#include <pictral/VYNCoreLog.h>

#include <atomic>

namespace android {
namespace {

std::atomic<int> g_memDebugSwitch{0};

}  // namespace

void AutoMemCalculator::init() {
    g_memDebugSwitch = isMTKPlatform() ? 0 : vynGetDebugPropInt("vendor.camera.automem.debug.switch");
}

AutoMemCalculator::AutoMemCalculator(const std::string& name) : mName(name) {
    if (g_memDebugSwitch != 0) mStartKb = getResidentMemKb();
}

AutoMemCalculator::~AutoMemCalculator() {
    // The start is negative when nothing was measured, so turning the switch on midway does not
    // affect this object.
    if (mStartKb < 0) return;
    const long long change = getResidentMemKb() - mStartKb;
    VYN_LOGI(LOGIC, "run %s mem %lld kB", mName.c_str(), change);
}

}  // namespace android
