#include <pictral/VYNCoreLog.h>

#include "base/VYNProperties.h"

#include <android/log.h>

#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <string>

namespace {

constexpr uint64_t kAllModules = 0x7FFFFFFFFFFFFFFF;
constexpr size_t kLineSize = 1024;
constexpr char kControlFile[] = "/odm/etc/camera/config/kelmar_camera_vyn_log";

struct Settings {
    uint64_t mask[5] = {kAllModules, kAllModules, 0, 0, 0};
    int32_t output = 1;
    int32_t trace = 0;
};

// A decimal or 0x-hexadecimal number that fills the text but for blanks at its end.
std::optional<uint64_t> numberOf(const char* text) {
    if (!isdigit(static_cast<unsigned char>(*text))) return std::nullopt;
    const bool hexadecimal = text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
    char* end = nullptr;
    const uint64_t number = strtoull(text, &end, hexadecimal ? 16 : 10);
    if (end[strspn(end, " \t\r\n")] != 0) return std::nullopt;
    return number;
}

void applyControlLine(char* line, Settings& settings) {
    char* value = strchr(line, '=');
    if (!value) return;
    *value++ = 0;
    const auto number = numberOf(value);
    if (!number) return;

    constexpr const char* kMaskNames[] = {"errorMask", "warningMask", "infoMask", "debugMask", "verboseMask"};
    for (size_t i = 0; i < std::size(kMaskNames); ++i)
        if (!strcmp(line, kMaskNames[i])) settings.mask[i] = *number;
    if (!strcmp(line, "output")) settings.output = static_cast<int32_t>(*number);
    if (!strcmp(line, "trace")) settings.trace = static_cast<int32_t>(*number);
}

void readControlFile(Settings& settings) {
    const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(kControlFile, "re"), [](FILE* f) { return fclose(f); });
    if (!file) return;
    char line[256];
    while (fgets(line, sizeof line, file.get())) applyControlLine(line, settings);
}

// Read whatever the switch of the debug properties says: a device in the field must be able to log.
void readProperties(Settings& settings) {
    constexpr struct {
        const char* name;
        VYNLogLevel level;
    } kMasks[] = {
        {"persist.camera.vyn.core.warningMask", VYN_LOG_WARN},
        {"persist.camera.vyn.core.infoMask", VYN_LOG_INFO},
        {"persist.camera.vyn.core.debugMask", VYN_LOG_DEBUG},
    };
    for (const auto& entry : kMasks)
        if (const auto mask = numberOf(vynGetProp(entry.name).c_str())) settings.mask[entry.level] = *mask;
}

int priorityOf(unsigned level) {
    switch (level) {
        case VYN_LOG_WARN:
            return ANDROID_LOG_WARN;
        case VYN_LOG_INFO:
            return ANDROID_LOG_INFO;
        case VYN_LOG_DEBUG:
            return ANDROID_LOG_DEBUG;
        default:
            return ANDROID_LOG_ERROR;
    }
}

int writeLine(int priority, const char* tag, const char* format, va_list arguments) {
    char line[kLineSize];
    if (vsnprintf(line, sizeof line, format, arguments) < 0) return -1;
    return __android_log_write(priority, tag, line);
}

}  // namespace

constinit VYNCoreLogInfo g_vynCoreLogInfo{{kAllModules, kAllModules, 0, 0, 0}, 1, 0};

void VYNCoreLog::initLogInfo() {
    Settings settings;
    readControlFile(settings);
    readProperties(settings);
    for (size_t i = 0; i < std::size(settings.mask); ++i)
        g_vynCoreLogInfo.mask[i].store(settings.mask[i] & kAllModules, std::memory_order_relaxed);
    g_vynCoreLogInfo.output.store(settings.output, std::memory_order_relaxed);
    g_vynCoreLogInfo.trace.store(settings.trace, std::memory_order_relaxed);
}

int VYNCoreLog::logPrint(unsigned level, const char* format, ...) {
    if (g_vynCoreLogInfo.output.load(std::memory_order_relaxed) != 1) return 0;
    va_list arguments;
    va_start(arguments, format);
    const int written = writeLine(priorityOf(level), "VYN_CORE", format, arguments);
    va_end(arguments);
    return written;
}

int vynlog::platformLine(int priority, const char* tag, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int written = writeLine(priority, tag, format, arguments);
    va_end(arguments);
    return written;
}

bool android::isInfoLogEnable() { return g_vynCoreLogInfo.mask[VYN_LOG_INFO].load(std::memory_order_relaxed) != 0; }
