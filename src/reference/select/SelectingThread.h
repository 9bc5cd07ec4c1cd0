#pragma once

// What is special about a thread while it selects.

#include <pictral/VYNCmdThread.h>
#include <pictral/VYNCoreLog.h>

#include <sys/resource.h>
#include <unistd.h>

namespace android {

// Its nice value until the end of the scope; 0 leaves it alone.
class SelectingPriority {
public:
    SelectingPriority(int value, const char* name) : mName(name), mIsSet(value != 0) {
        if (mIsSet) set(value);
    }
    ~SelectingPriority() {
        if (mIsSet) set(0);
    }
    SelectingPriority(const SelectingPriority&) = delete;
    SelectingPriority& operator=(const SelectingPriority&) = delete;

private:
    void set(int value) const {
        setpriority(PRIO_PROCESS, gettid(), value);
        VYN_LOGI(LOGIC, "set %s thread priority %d", mName, value + 120);
    }
    const char* const mName;
    const bool mIsSet;
};

// The CPUs on which it may run until the end of the scope.
class SelectingCores {
public:
    explicit SelectingCores(int mask) { VYNCmdThread::bindCpuCores(mask); }
    ~SelectingCores() { VYNCmdThread::bindCpuCores(mFormer); }
    SelectingCores(const SelectingCores&) = delete;
    SelectingCores& operator=(const SelectingCores&) = delete;

private:
    const int mFormer = VYNCmdThread::getCpuCores();
};

}  // namespace android
