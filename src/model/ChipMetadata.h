#pragma once

#include <qdMetaData.h>
#include <vndk/hardware_buffer.h>

namespace android {

// The handle under which the chip's graphics memory knows a buffer.
inline private_handle_t* chipHandle(const AHardwareBuffer* buffer) {
    const native_handle_t* handle = AHardwareBuffer_getNativeHandle(buffer);
    return const_cast<private_handle_t*>(reinterpret_cast<const private_handle_t*>(handle));
}

template <class T>
bool copyChipMetadata(const AHardwareBuffer* from, const AHardwareBuffer* to, DispParamType type) {
    T value{};
    return getMetaData(chipHandle(from), type, &value) == 0 && setMetaData(chipHandle(to), type, &value) == 0;
}

}  // namespace android
