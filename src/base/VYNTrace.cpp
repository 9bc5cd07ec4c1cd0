/*
 * Passes sections, asynchronous spans and counters to the platform's trace, but only while the
 * process's own trace switch and the camera tag are both on; otherwise not even a name is
 * formatted.
 */
#include <pictral/VYNCoreLog.h>

#include <cutils/trace.h>

#include <cstdarg>
#include <cstdio>

namespace android {
namespace {

constexpr size_t kNameSize = 64;

bool tracing() {
    return g_vynCoreLogInfo.trace.load(std::memory_order_relaxed) != 0 &&
           (atrace_get_enabled_tags() & ATRACE_TAG_CAMERA) != 0;
}

}  // namespace

VYNTraceSection::VYNTraceSection(const char* format, ...) {
    if (!tracing()) return;
    char name[kNameSize];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(name, sizeof name, format, arguments);
    va_end(arguments);
    atrace_begin_body(name);
    mOpen = true;
}

VYNTraceSection::~VYNTraceSection() {
    // Asks mOpen and not tracing(), so that a section once begun is ended even if tracing stops in
    // between, and a skipped one ends nothing.
    if (mOpen) atrace_end_body();
}

void vynTraceAsyncBegin(const char* name, int64_t cookie) {
    if (tracing()) atrace_async_begin_body(name, static_cast<int32_t>(cookie));
}

void vynTraceAsyncEnd(const char* name, int64_t cookie) {
    if (tracing()) atrace_async_end_body(name, static_cast<int32_t>(cookie));
}

void vynTraceCounter(const char* name, int64_t value) {
    if (tracing()) atrace_int_body(name, static_cast<int32_t>(value));
}

}  // namespace android
