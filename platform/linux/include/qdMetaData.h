#pragma once

#include <cstdint>

// What the chip's graphics memory carries beside its pixels.

struct private_handle_t;  // a buffer's native_handle_t

struct ColorMetaData {
    int32_t colorPrimaries, range, transfer, matrixCoefficients;
};

enum DispParamType {
    VT_TIMESTAMP,    // uint64_t
    COLOR_METADATA,  // ColorMetaData
    COLOR_SPACE,     // int32_t
};

extern "C" {

// 0 or a negative errno value; what was never set reads as zero.
int getMetaData(private_handle_t* handle, DispParamType type, void* out);
int setMetaData(private_handle_t* handle, DispParamType type, void* value);

}  // extern "C"
