#include "HeldEvents.h"

#include <pictral/companion/power.h>

int acquire_wake_lock(int lock, const char* name) {
    if (lock != PARTIAL_WAKE_LOCK || !name) return -1;
    held::start(std::string("wake lock ") + name, -1);
    return 0;
}

int release_wake_lock(const char* name) { return name && held::end(std::string("wake lock ") + name) ? 0 : -1; }
