#pragma once

#include <android/binder_ibinder.h>

extern "C" {

bool AServiceManager_isDeclared(const char* name);         // the device has such a service, running or not
AIBinder* AServiceManager_checkService(const char* name);  // with a reference; null while it doesn't run

}  // extern "C"
