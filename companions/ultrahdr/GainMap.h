#pragma once

#include <pictral/Strips.h>
#include <pictral/companion/quilluhdr.h>

#include <algorithm>
#include <cstdint>
#include <thread>

namespace uhdr {

constexpr int kBlock = 4;  // pixels of the picture for one of its gain map, each way

// The maps made here begin at 1 and end at the peak.
UhdrMetadata metadataOfMadeMaps();

// Packed RGB888, for images of one size of at least a block.
void makeGainMap(const UhdrImage& p010, const UhdrImage& nv21, uint8_t* map);

// The picture as UHDR_FORMAT_RGBA10.
void applyGainMap(const UhdrImage& nv21, const UhdrImage& rgbaMap, const UhdrMetadata& metadata, float maxBoost,
                  uint32_t* out);

// ---- for both

inline int threads() { return std::clamp<int>(std::thread::hardware_concurrency(), 1, 8); }

template <class Sample>
const Sample* rowOf(const void* plane, uint64_t stride, uint64_t width, int row) {
    return static_cast<const Sample*>(plane) + (stride ? stride : width) * row;
}

}  // namespace uhdr
