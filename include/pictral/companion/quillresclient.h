#pragma once

// Entries of libquill-res-client.so, the client of the resource-acceleration service. Any thread may call them.

#include <pictral/Export.h>

#include <cstdint>

// A handle from 1 to 2^31 - 1, or -1. A time-out of -1 is none.
PICTRAL_COMPANION_API int64_t quillResAcquire(int32_t action, int32_t timeoutMs, const char* packageName);
PICTRAL_COMPANION_API void quillResRelease(int64_t handle);
