/*
 * Passes trace calls on to one function set by a test, with a letter for the kind of event. Kinds
 * without a number give 0, and an end gives an empty name.
 */
#include <cutils/trace.h>

#include "Shared.h"
#include "standin.h"

namespace {

// Never destroyed: threads still run while the process ends.
auto& sink() {
    static auto& sink = *new standin::Sink<char, const char*, int32_t>;
    return sink;
}

}  // namespace

// The camera's tag is on only while a function is set, so callers that check the tags can skip
// their tracing otherwise.
uint64_t atrace_get_enabled_tags() { return sink().isSet() ? ATRACE_TAG_CAMERA : 0; }
void atrace_begin_body(const char* name) { sink().call('B', name, 0); }
void atrace_end_body() { sink().call('E', "", 0); }
void atrace_int_body(const char* name, int32_t value) { sink().call('C', name, value); }
void atrace_async_begin_body(const char* name, int32_t cookie) { sink().call('S', name, cookie); }
void atrace_async_end_body(const char* name, int32_t cookie) { sink().call('F', name, cookie); }

void standin::traceTo(std::function<void(char kind, const char* name, int32_t value)> function) {
    sink().set(std::move(function));
}
