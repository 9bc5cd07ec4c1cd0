#pragma once

#include <cstddef>
#include <cstdint>

namespace jov {

// Packed RGB rows into RGBA rows; stride is that of the latter in bytes.
void addAlpha(const uint8_t* rgb, uint8_t* rgba, size_t width, size_t height, size_t stride, uint8_t alpha);

// Words of three colours of 10 bits, red lowest, and 2 bits of alpha above them into words whose fields stand the other
// way round, and back.
void turnColours(uint32_t* words, size_t count);
void turnColoursBack(uint32_t* words, size_t count);

}  // namespace jov
