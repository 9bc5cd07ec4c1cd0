#pragma once

#include <dlfcn.h>

#include <string>

namespace android {

// The one dlopen of the library. A companion stays mapped once opened: objects of its classes and pointers into it
// outlive its handle. dlerror() is valid afterwards.
void* vynOpenLibrary(const char* path, int flags);
void setLDPath();
void setADSPPath();

// A client library of the phone: by its bare name where the system's linker knows it, else from the maker's folder.
inline void* vynOpenClient(const std::string& name) {
    void* library = vynOpenLibrary(name.c_str(), RTLD_NOW);
    return library ? library : vynOpenLibrary(("/odm/lib64/" + name).c_str(), RTLD_NOW);
}

// Looks up an entry of an open library; false when it lacks it.
template <class F>
bool vynFindEntry(void* library, const char* name, F& entry) {
    entry = reinterpret_cast<F>(dlsym(library, name));
    return entry != nullptr;
}

}  // namespace android
using android::setADSPPath;
using android::setLDPath;
using android::vynFindEntry;
using android::vynOpenClient;
using android::vynOpenLibrary;
