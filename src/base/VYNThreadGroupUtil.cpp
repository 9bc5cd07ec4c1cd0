#include "base/VYNPlatformClients.h"
#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace android {
namespace {

// The kernel takes one thread id with each write.
int moveThreads(const std::vector<int>& tids, const char* tasks) {
    const int fd = open(tasks, O_WRONLY | O_CLOEXEC);
    int error = fd < 0 ? errno : 0;
    for (size_t i = 0; fd >= 0 && i < tids.size(); ++i) {
        const std::string line = std::to_string(tids[i]) + "\n";
        if (!writeAll(fd, line.data(), line.size())) error = errno;
    }
    if (fd >= 0) close(fd);
    return error;
}

}  // namespace

VYNThreadGroupUtil& VYNThreadGroupUtil::getInstance() {
    static auto* util = new VYNThreadGroupUtil;
    return *util;
}

int VYNThreadGroupUtil::setThreads2CamBgGroup(const std::vector<int>& tids, CGroupController controller) {
    int error = 0;
    if (controller != CGROUP_CPUSET) error = moveThreads(tids, "/dev/cpuctl/camera-background/tasks");
    if (controller != CGROUP_CPU)
        if (const int second = moveThreads(tids, "/dev/cpuset/camera-background/tasks")) error = second;
    if (!error) return 0;
    VYN_LOGW(LOGIC, "not all of %zu threads moved to the background group: %s", tids.size(), strerror(error));
    return -1;
}

}  // namespace android
