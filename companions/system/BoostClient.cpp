#include "HeldEvents.h"

#include <pictral/companion/quillboostclient.h>

int64_t quillBoostStart(const char* clientTag, const char* action, int32_t timeoutMs) {
    return clientTag && action ? held::start(std::string("boost ") + clientTag + " " + action, timeoutMs) : -1;
}

void quillBoostStop(int64_t handle) { held::end(handle); }
