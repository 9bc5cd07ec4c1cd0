#pragma once

#include <cstddef>
#include <cstdint>

namespace jov {

// Rows of 10-bit pixels as cameras send them: groups of 4 pixels in 5 bytes, the upper 8 bits of each and then the
// lower 2 of all.
constexpr int kMipiPixels = 4, kMipiBytes = 5;

// Pixels of 16 bits from and to such groups. Both work in place: unpacking runs from the last group to the first,
// packing from the first to the last.
void unpackMipi10(const uint8_t* groups, uint16_t* pixels, ptrdiff_t count);
void packMipi10(const uint16_t* pixels, uint8_t* groups, ptrdiff_t count);

}  // namespace jov
