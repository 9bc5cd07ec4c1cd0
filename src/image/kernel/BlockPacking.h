#pragma once

#include <cstddef>
#include <cstdint>

namespace jov {

// Packs samples of 10 or 12 bits that stand in 16-bit words, in their own memory, and unpacks them again. A block of 32
// samples holds their low bytes and then their upper bits, in order; what is left of the samples follows in small
// groups of the same kind. The last samples that fill no group (of 4 or 2) are left out.
void packBlocks(uint8_t* image, ptrdiff_t samples, int bits, bool bigEndian);
void unpackBlocks(uint8_t* image, ptrdiff_t samples, int bits, bool bigEndian);

}  // namespace jov
