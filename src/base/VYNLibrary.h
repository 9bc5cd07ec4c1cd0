#pragma once

namespace android {

// The one dlopen of the library. A companion stays mapped once opened: objects of its classes and pointers into it
// outlive its handle. dlerror() is valid afterwards.
void* vynOpenLibrary(const char* path, int flags);
void setLDPath();
void setADSPPath();

}  // namespace android
using android::setADSPPath;
using android::setLDPath;
using android::vynOpenLibrary;
