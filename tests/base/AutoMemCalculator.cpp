/*
 * Measures a known allocation with an AutoMemCalculator and reads the growth back from the line it
 * logs at the end of its scope. No line is expected before the switch is set and init() has been
 * called.
 */
#include <pictral/AutoMemCalculator.h>
#include <pictral/VYNCoreLog.h>

#include "standin.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

namespace {

// The growth in kB that the object's log line tells, or -1 without a line.
long long loggedGrowth() {
    long long growth = -1;
    standin::logTo([&](int, const char*, const char* text) {
        if (const char* line = strstr(text, "run step mem ")) sscanf(line, "run step mem %lld kB", &growth);
    });
    // Declared outside the inner scope, so the memory is still held when the calculator's
    // destructor measures it.
    std::vector<char> block;
    {
        const AutoMemCalculator memory("step");
        // Writing the 64 MiB makes the pages resident; memory that is merely reserved might not
        // count.
        block.assign(64 << 20, 1);
    }
    standin::logTo(nullptr);
    return growth;
}

TEST(AutoMemCalculator, LogsTheGrowthWhileItsSwitchIsOn) {
    g_vynCoreLogInfo.mask[VYN_LOG_INFO] = 1;
    EXPECT_EQ(loggedGrowth(), -1);
    standin::property("ro.hardware", "qcom");
    standin::property("vendor.camera.automem.debug.switch", "1");
    AutoMemCalculator::init();
    // At least 61440 kB of the 65536 allocated, which leaves room for pages that were already
    // there.
    EXPECT_GE(loggedGrowth(), 60 << 10);
}

}  // namespace
