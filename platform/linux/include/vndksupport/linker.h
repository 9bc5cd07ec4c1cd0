#pragma once

// Opens a library of the phone's hardware folder, as dlopen does.
extern "C" void* android_load_sphal_library(const char* name, int flags);
