#pragma once

#include <pictral/companion/quilluhdr.h>

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace uhdr {

// A JPEG cut into the pieces between which others can be inserted. They lie in its memory.
struct JpegPieces {
    std::vector<std::string_view> segments;  // between start marker and first scan, each with its marker
    std::string_view scans;                  // up to and with the end marker
    int width = 0, height = 0;
};

// False for what isn't a whole JPEG. Whatever stands behind its end is left out.
bool cutJpeg(const void* data, size_t size, JpegPieces& pieces);

// The picture and, behind it, its gain map with what makes one file of both; false when that is longer than `capacity`.
bool joinJpegs(const JpegPieces& picture, const JpegPieces& map, const UhdrMetadata& metadata, uint8_t* out,
               size_t capacity, size_t& size);

}  // namespace uhdr
