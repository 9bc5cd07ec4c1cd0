/*
 * Reaches the native handle beneath a hardware buffer, and the data space that is recorded with
 * it.
 */
#pragma once

#include <android/hardware_buffer.h>
#include <cutils/native_handle.h>

enum ADataSpace : int32_t { ADATASPACE_UNKNOWN = 0 };

extern "C" {

// Don't close or delete it, and don't use it after the buffer's last release.
const native_handle_t* AHardwareBuffer_getNativeHandle(const AHardwareBuffer* buffer);  // the buffer's own
ADataSpace AHardwareBuffer_getDataSpace(const AHardwareBuffer* buffer);
int AHardwareBuffer_setDataSpace(AHardwareBuffer* buffer, ADataSpace dataspace);

}  // extern "C"
