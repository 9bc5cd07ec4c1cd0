#include "base/VYNLibrary.h"

#include <pictral/VYNCoreLog.h>

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>

namespace android {
namespace {

const char* valueOf(const char* variable) {
    const char* value = getenv(variable);
    return value ? value : "";
}

bool setPath(const char* variable, const char* list) {
    if (!strcmp(valueOf(variable), list)) return true;
    VYN_LOGI(LOGIC, "before set %s: %s", variable, valueOf(variable));
    setenv(variable, list, 1);
    VYN_LOGI(LOGIC, "after set %s: %s", variable, valueOf(variable));
    return true;
}

}  // namespace

void* vynOpenLibrary(const char* path, int flags) {
    return dlopen(path, (flags & ~RTLD_GLOBAL) | RTLD_LOCAL | RTLD_NODELETE);
}

// Once in a process: later its threads may be reading the environment.
void setLDPath() {
    [[maybe_unused]] static const bool isSet = setPath("LD_LIBRARY_PATH", "/odm/lib64:/vendor/lib64:/system/lib64");
}
void setADSPPath() {
    [[maybe_unused]] static const bool isSet =
        setPath("ADSP_LIBRARY_PATH", "/odm/lib/rfsa/adsp;/vendor/lib/rfsa/adsp;/vendor/dsp");
}

}  // namespace android
