#pragma once

#include <pictral/Export.h>

#include <atomic>
#include <cstdint>

// Switches of the log and of the trace sections. A change stores each word once, with its final value: a thread that
// logs meanwhile finds the former one or the new one.
struct VYNCoreLogInfo {
    std::atomic<uint64_t> mask[5];  // ERROR, WARN, INFO, DEBUG, VERBOSE: one bit per module
    std::atomic<int32_t> output;    // 1: logPrint writes
    std::atomic<int32_t> trace;     // not 0: trace sections are opened
};
extern "C" PICTRAL_API VYNCoreLogInfo g_vynCoreLogInfo;

enum VYNLogLevel : unsigned { VYN_LOG_ERROR, VYN_LOG_WARN, VYN_LOG_INFO, VYN_LOG_DEBUG, VYN_LOG_VERBOSE };

class PICTRAL_API VYNCoreLog {
public:
    // Reads the switches anew: defaults, then the log-control file, then the properties.
    static void initLogInfo();

    // Writes one line of at most 1023 characters under the tag "VYN_CORE"; levels above 3 count as errors, so that
    // verbose lines are sent as debug lines. Tests no module bit: the macros below do.
    static int logPrint(unsigned level, const char* format, ...) __attribute__((format(printf, 2, 3)));
};

namespace vynlog {
// The modules, each the bit of its number in the masks.
enum Module : unsigned {
    LOGIC = 0,
    BLOCK = 1,
    ALGO_INTERFACE = 2,
    ALGO_JNI = 3,
    ALGO_ISPDEVICE = 4,
    ALGO_PIPELINE = 5,
    ALGO_FRAMERATE = 6,
    ALGO_LAO = 7,
    ALGO_DUMP = 8,
    HW_JPEG = 9,
    SW_JPEG = 10,
    ALGO_JPEGCODEC = 11,
    ALGO_WATERMARK = 12,
    ALGO_BOKEH = 13,
    ALGO_FB_HDR_CONVERT = 14,
    ION_MAP = 15,
    PRE_PROC = 16,
    OPEN_GL = 18,
    ALGO_DNG = 19,
};

inline bool enabled(VYNLogLevel level, Module module) {
    return g_vynCoreLogInfo.mask[level].load(std::memory_order_relaxed) >> module & 1;
}

// A line under a tag of its own, without module, mask and head.
PICTRAL_API int platformLine(int priority, const char* tag, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
}  // namespace vynlog

// Log lines. MODULE is one of vynlog::Module; the arguments are not evaluated while its bit is clear. The format must
// be a literal; 64-bit arguments of %lld and %llu need a cast, since int64_t is long here.
#define VYN_LOG_HEADED(level, head, MODULE, function, format, ...)                                                  \
    VYNCoreLog::logPrint((level) == VYN_LOG_VERBOSE ? VYN_LOG_DEBUG : (level), head "[ %s ] %s: %d  %s()  " format, \
                         #MODULE, __FILE_NAME__, __LINE__, function __VA_OPT__(, ) __VA_ARGS__)
#define VYN_LOG_HEAD_ERROR "[ERROR]"
#define VYN_LOG_HEAD_WARN "[WARN]"
#define VYN_LOG_HEAD_INFO "[INFO]"
#define VYN_LOG_HEAD_DEBUG "[DEBUG]"
#define VYN_LOG_HEAD_VERBOSE "[VERBOSE]"
#define VYN_LOG_GATED(level, MODULE, function, format, ...)                         \
    do {                                                                            \
        if (vynlog::enabled(VYN_LOG_##level, vynlog::MODULE))                       \
            VYN_LOG_HEADED(VYN_LOG_##level, VYN_LOG_HEAD_##level, MODULE, function, \
                           format __VA_OPT__(, ) __VA_ARGS__);                      \
    } while (0)

#define VYN_LOGE(MODULE, format, ...) VYN_LOG_GATED(ERROR, MODULE, __func__, format __VA_OPT__(, ) __VA_ARGS__)
#define VYN_LOGW(MODULE, format, ...) VYN_LOG_GATED(WARN, MODULE, __func__, format __VA_OPT__(, ) __VA_ARGS__)
#define VYN_LOGI(MODULE, format, ...) VYN_LOG_GATED(INFO, MODULE, __func__, format __VA_OPT__(, ) __VA_ARGS__)
#define VYN_LOGD(MODULE, format, ...) VYN_LOG_GATED(DEBUG, MODULE, __func__, format __VA_OPT__(, ) __VA_ARGS__)
#define VYN_LOGV(MODULE, format, ...) VYN_LOG_GATED(VERBOSE, MODULE, __func__, format __VA_OPT__(, ) __VA_ARGS__)
// level is ERROR, WARN, INFO, DEBUG or VERBOSE. ALWAYS ignores the masks; AS names another function than the caller.
#define VYN_LOG_ALWAYS(level, MODULE, format, ...) \
    VYN_LOG_HEADED(VYN_LOG_##level, VYN_LOG_HEAD_##level, MODULE, __func__, format __VA_OPT__(, ) __VA_ARGS__)
#define VYN_LOG_AS(level, MODULE, function, format, ...) \
    VYN_LOG_GATED(level, MODULE, function, format __VA_OPT__(, ) __VA_ARGS__)
// priority: 2 verbose, 3 debug, 4 info, 5 warning, 6 error.
#define VYN_LOG_PLATFORM(priority, tag, format, ...) \
    vynlog::platformLine(priority, tag, format __VA_OPT__(, ) __VA_ARGS__)

namespace android {
PICTRAL_API bool isInfoLogEnable();  // the INFO mask is not 0

// A section of the platform's tracer until the end of the scope. It closes what it opened even if the switch changes
// meanwhile.
class PICTRAL_API VYNTraceSection {
public:
    explicit VYNTraceSection(const char* format, ...) __attribute__((format(printf, 2, 3)));
    ~VYNTraceSection();
    VYNTraceSection(const VYNTraceSection&) = delete;
    VYNTraceSection& operator=(const VYNTraceSection&) = delete;

private:
    bool mOpen = false;
};
PICTRAL_API void vynTraceAsyncBegin(const char* name, int64_t cookie);
PICTRAL_API void vynTraceAsyncEnd(const char* name, int64_t cookie);
PICTRAL_API void vynTraceCounter(const char* name, int64_t value);
}  // namespace android
using android::isInfoLogEnable;

#define VYN_TRACE_NAMED(line, ...) android::VYNTraceSection vynTraceSection##line(__VA_ARGS__)
#define VYN_TRACE_AT(line, ...) VYN_TRACE_NAMED(line, __VA_ARGS__)
#define VYN_TRACE(...) VYN_TRACE_AT(__LINE__, __VA_ARGS__)
#define VYN_TRACE_ASYNC_BEGIN(name, cookie) android::vynTraceAsyncBegin(name, cookie)
#define VYN_TRACE_ASYNC_END(name, cookie) android::vynTraceAsyncEnd(name, cookie)
#define VYN_TRACE_COUNTER(name, value) android::vynTraceCounter(name, value)
