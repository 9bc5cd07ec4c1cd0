/*
 * Declares the calls that put sections and values into the system trace. Plain sections nest
 * within a thread; async ones are paired by name and cookie.
 */
#pragma once

#include <stdint.h>

/* Bit 10, or 1024, to be tested in the mask from atrace_get_enabled_tags. */
#define ATRACE_TAG_CAMERA (1 << 10)

#ifdef __cplusplus
extern "C" {
#endif

uint64_t atrace_get_enabled_tags(void);
void atrace_begin_body(const char* name);
void atrace_end_body(void);
void atrace_int_body(const char* name, int32_t value);
void atrace_async_begin_body(const char* name, int32_t cookie);
void atrace_async_end_body(const char* name, int32_t cookie);

#ifdef __cplusplus
}
#endif
