#include "base/VYNLibrary.h"

#include <pictral/VYNCoreLog.h>

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>
#include <mutex>

namespace android {
namespace {

const char* valueOf(const char* variable) {
    const char* value = getenv(variable);
    return value ? value : "";
}

void setPath(const char* variable, const char* list) {
    static constinit std::mutex environmentMutex;  // over both variables
    const std::lock_guard lock(environmentMutex);
    if (!strcmp(valueOf(variable), list)) return;
    VYN_LOGI(LOGIC, "before set %s: %s", variable, valueOf(variable));
    setenv(variable, list, 1);
    VYN_LOGI(LOGIC, "after set %s: %s", variable, valueOf(variable));
}

}  // namespace

void* vynOpenLibrary(const char* path, int flags) {
    return dlopen(path, (flags & ~RTLD_GLOBAL) | RTLD_LOCAL | RTLD_NODELETE);
}

void setLDPath() { setPath("LD_LIBRARY_PATH", "/odm/lib64:/vendor/lib64:/system/lib64"); }

void setADSPPath() { setPath("ADSP_LIBRARY_PATH", "/odm/lib/rfsa/adsp;/vendor/lib/rfsa/adsp;/vendor/dsp"); }

}  // namespace android
