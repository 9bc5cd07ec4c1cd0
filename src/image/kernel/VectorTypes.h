#pragma once

// 16-byte vectors for the image kernels. GCC and clang turn their operators and __builtin_shufflevector into native
// code on every processor; the same bytes come out everywhere. A vector type must be named here: the attribute is
// ignored on a template parameter.

#include <cstdint>
#include <cstring>

namespace jov {

using U8x16 = uint8_t __attribute__((vector_size(16)));
using U16x8 = uint16_t __attribute__((vector_size(16)));
using S16x8 = int16_t __attribute__((vector_size(16)));
using U32x4 = uint32_t __attribute__((vector_size(16)));
using S32x4 = int32_t __attribute__((vector_size(16)));
using U64x2 = uint64_t __attribute__((vector_size(16)));
using F32x4 = float __attribute__((vector_size(16)));

// Any address will do: no alignment is asked for.
template <class Value>
Value load(const void* from) {
    Value value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

template <class Value>
void store(void* to, Value value) {
    std::memcpy(to, &value, sizeof value);
}

}  // namespace jov
