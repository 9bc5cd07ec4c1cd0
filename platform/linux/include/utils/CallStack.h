#pragma once

#include <android/log.h>
#include <sys/types.h>

#include <cstdint>
#include <vector>

namespace android {

// The calls that a thread of this process is in.
class CallStack {
public:
    // Leaves out the innermost `ignoreDepth` calls. For the calling thread (-1) this one is the first of them.
    void update(int32_t ignoreDepth = 1, pid_t tid = -1);
    void log(const char* tag, android_LogPriority priority = ANDROID_LOG_DEBUG, const char* prefix = nullptr) const;

private:
    std::vector<void*> mFrames;
};

}  // namespace android
