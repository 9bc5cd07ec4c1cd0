#pragma once

#include <pictral/companion/quilluhdr.h>

#include <cstdint>
#include <vector>

namespace uhdr {

constexpr int kBlock = 4;  // pixels of the picture for one of its gain map, each way

// The maps made here begin at 1 and end at the peak.
UhdrMetadata metadataOfMadeMaps();

// Packed RGB888, for images of one size of at least a block.
void makeGainMap(const UhdrImage& p010, const UhdrImage& nv21, uint8_t* map);

// The picture as UHDR_FORMAT_RGBA10.
void applyGainMap(const UhdrImage& nv21, const UhdrImage& rgbaMap, const UhdrMetadata& metadata, float maxBoost,
                  uint32_t* out);

}  // namespace uhdr
