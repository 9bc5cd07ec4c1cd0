// The two graphics mappers: the service, and the way to the library that replaces it on newer phones.

#include <android/hardware/graphics/mapper/4.0/IMapper.h>
#include <vndksupport/linker.h>

#include <atomic>
#include <string>

#include "standin.h"

extern "C" void* __wrap_dlopen(const char* path, int flags);

namespace {

using android::hardware::graphics::mapper::V4_0::Error;
using android::hardware::graphics::mapper::V4_0::IMapper;

// True at start, so getService finds the service until mapper4(false) is called.
std::atomic<bool> present = true;

class Mapper : public IMapper {
public:
    void importBuffer(const native_handle_t* handle, std::function<void(Error, void*)> done) override {
        if (!handle) return done(Error::BAD_BUFFER, nullptr);
        // The clone owns duplicated descriptors, so it stays valid after the caller closes its own
        // handle. It has to come back through freeBuffer.
        native_handle_t* copy = native_handle_clone(handle);
        done(copy ? Error::NONE : Error::NO_RESOURCES, copy);
    }

    Error freeBuffer(void* buffer) override {
        if (!buffer) return Error::BAD_BUFFER;
        auto* handle = static_cast<native_handle_t*>(buffer);
        // Closing comes first, since it reads the descriptors out of the handle that the next line
        // frees.
        native_handle_close(handle);
        native_handle_delete(handle);
        return Error::NONE;
    }
};

}  // namespace

android::sp<IMapper> IMapper::getService(const std::string& name) {
    return present && name == "default" ? new Mapper : nullptr;
}

void* android_load_sphal_library(const char* name, int flags) {
    // The slash in the full path makes __wrap_dlopen look below the phone's folder. The temporary
    // string lives until that call returns.
    return __wrap_dlopen((std::string("/vendor/lib64/hw/") + name).c_str(), flags);
}

void standin::mapper4(bool isPresent) { present = isPresent; }
