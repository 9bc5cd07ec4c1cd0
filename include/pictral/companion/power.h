#pragma once

// Entries of the phone's libpower.so. Any thread may call them.

#include <pictral/Export.h>

enum { PARTIAL_WAKE_LOCK = 1 };

PICTRAL_COMPANION_API int acquire_wake_lock(int lock, const char* name);
PICTRAL_COMPANION_API int release_wake_lock(const char* name);
