#pragma once

// 16-byte vectors for the image kernels. GCC and clang turn their operators and __builtin_shufflevector into native
// code on every processor; the same bytes come out everywhere. A vector type must be named here: the attribute is
// ignored on a template parameter.

#include <cstdint>
#include <cstring>

// A plain loop that is worth the wider vectors of newer processors: it is compiled for them, too, and chosen at start.
// Only for functions of one file: the compiler exports the others, whatever their visibility. Clang would leave out
// what only such a function calls.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define PICTRAL_WIDER __attribute__((target_clones("arch=x86-64-v4", "avx2", "default")))
#else
#define PICTRAL_WIDER
#endif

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

constexpr int kCacheLine = 64;

// Asks for memory that is needed soon; meanwhile there is other work.
inline void fetch(const uint8_t* from, int lines) {
    for (int i = 0; i < lines; ++i) __builtin_prefetch(from + i * kCacheLine);
}

// The lanes of a and b in turn, from the first or the second halves of both.
inline U8x16 interleaveLow(U8x16 a, U8x16 b) {
    return __builtin_shufflevector(a, b, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
}
inline U8x16 interleaveHigh(U8x16 a, U8x16 b) {
    return __builtin_shufflevector(a, b, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31);
}
inline U16x8 interleaveLow(U16x8 a, U16x8 b) { return __builtin_shufflevector(a, b, 0, 8, 1, 9, 2, 10, 3, 11); }
inline U16x8 interleaveHigh(U16x8 a, U16x8 b) { return __builtin_shufflevector(a, b, 4, 12, 5, 13, 6, 14, 7, 15); }
inline U32x4 interleaveLow(U32x4 a, U32x4 b) { return __builtin_shufflevector(a, b, 0, 4, 1, 5); }
inline U32x4 interleaveHigh(U32x4 a, U32x4 b) { return __builtin_shufflevector(a, b, 2, 6, 3, 7); }

}  // namespace jov
