#pragma once

// Entries of libquillboostclient.so, the client of the phone's boost service. Any thread may call them.

#include <pictral/Export.h>

#include <cstdint>

PICTRAL_COMPANION_API int64_t quillBoostStart(const char* clientTag, const char* action, int32_t timeoutMs);  // -1: no
PICTRAL_COMPANION_API void quillBoostStop(int64_t handle);
