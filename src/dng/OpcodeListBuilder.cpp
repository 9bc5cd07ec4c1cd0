/*
 * Builds one DNG opcode list in memory. Each opcode's preamble and parameters go through mOut into
 * mOpcodes, and finish counts it; buildOpList then puts the count before the collected bytes. The
 * methods for metadata check and convert the camera's figures and hand them to the general ones,
 * which do the writing. A caller adds its opcodes first, then provides getSize() bytes and calls
 * buildOpList.
 */
#include "dng/OpcodeListBuilder.h"

#include <pictral/VYNCoreLog.h>

#define OPCODE_LOGE(format, ...) VYN_LOG_PLATFORM(6, "OpcodeListBuilder", format, __VA_ARGS__)

namespace android::vyn_img_utils {

void OpcodeListBuilder::buildOpList(uint8_t* buf) const {
    // The count is written here because it is known only at the end; the opcodes are big-endian
    // already and are copied as they are. An empty list is four zero bytes.
    BufferOutputStream list(buf, getSize());
    EndianOutput(&list, Endianness::BIG).write(mCount);
    if (mOpcodes.getSize() > 0) list.write(mOpcodes.getArray(), 0, mOpcodes.getSize());
}

// parameterBytes must be exactly what the caller writes next, as readers use it to step over an
// opcode they do not know. kOptional is the flag that lets them do so.
int OpcodeListBuilder::addOpcodePreamble(Opcode opcode, size_t parameterBytes) {
    constexpr uint8_t kVersion[] = {1, 3, 0, 0};
    constexpr uint32_t kOptional = 1;
    int status = mOut.write(static_cast<uint32_t>(opcode));
    if (status == 0) status = mOut.write(kVersion, 0, std::size(kVersion));
    if (status == 0) status = mOut.write(kOptional);
    return status != 0 ? status : mOut.write(static_cast<uint32_t>(parameterBytes));
}

int OpcodeListBuilder::finish(int status) {
    if (status == 0) ++mCount;
    return status;
}

// ---- shading

int OpcodeListBuilder::addGainMap(const GainMap& map) {
    const size_t gains = size_t{map.mapPointsV} * map.mapPointsH * map.mapPlanes;
    const uint32_t area[] = {map.top,    map.left,     map.bottom,   map.right,      map.plane,
                             map.planes, map.rowPitch, map.colPitch, map.mapPointsV, map.mapPointsH};
    const double grid[] = {map.mapSpacingV, map.mapSpacingH, map.mapOriginV, map.mapOriginH};
    // For one plane of 17 x 13 points the parameters take 40 + 32 + 4 + 4 * 221 = 960 bytes.
    int status = addOpcodePreamble(GAIN_MAP, sizeof(area) + sizeof(grid) + sizeof(uint32_t) + sizeof(float) * gains);
    if (status == 0) status = mOut.write(area, 0, std::size(area));
    if (status == 0) status = mOut.write(grid, 0, std::size(grid));
    if (status == 0) status = mOut.write(map.mapPlanes);
    if (status == 0) status = mOut.write(map.mapGains, 0, gains);
    return finish(status);
}

int OpcodeListBuilder::addGainMapsForMetadata(uint32_t mapWidth, uint32_t mapHeight, uint32_t width, uint32_t height,
                                              CfaLayout layout, const float* shadingMap) {
    struct Place {
        uint32_t row, column;
    };
    // The first index is the value of CfaLayout, the second the channel, so the rows must keep the
    // enum's order.
    constexpr Place kPlaces[][4] = {{{0, 1}, {0, 0}, {1, 1}, {1, 0}},  // of red, both greens and blue
                                    {{0, 0}, {0, 1}, {1, 0}, {1, 1}},
                                    {{1, 1}, {0, 1}, {1, 0}, {0, 0}},
                                    {{1, 0}, {0, 0}, {1, 1}, {0, 1}}};
    if (layout > CfaLayout::NONE) {
        OPCODE_LOGE("%s: Unknown CFA layout %d", __func__, static_cast<int>(layout));
        return BAD_VALUE;
    }
    const bool isMosaic = layout != CfaLayout::NONE;
    const uint32_t pitch = isMosaic ? 2 : 1;
    std::vector<float> gains(size_t{mapWidth} * mapHeight);
    // Each filter gets a map of its own that starts at its place in the tile and takes every
    // second row and column; without filters one map covers every pixel.
    for (uint32_t channel = 0; channel < (isMosaic ? 4 : 1); ++channel) {
        for (size_t i = 0; i < gains.size(); ++i) gains[i] = shadingMap[4 * i + channel];
        const Place place = isMosaic ? kPlaces[static_cast<uint32_t>(layout)][channel] : Place{0, 0};
        // The spacing spreads the points from edge to edge: 17 columns give 1/16. The max keeps a
        // map with a single row or column from dividing by 0.
        const int status =
            addGainMap({place.row, place.column, height, width, 0, 1, pitch, pitch, mapHeight, mapWidth,
                        1.0 / std::max(mapHeight - 1, 1u), 1.0 / std::max(mapWidth - 1, 1u), 0, 0, 1, gains.data()});
        if (status != 0) return status;
    }
    return 0;
}

// ---- lens

int OpcodeListBuilder::addWarpRectilinear(uint32_t planes, double centreX, double centreY, const double* coefficients) {
    const size_t count = size_t{6} * planes;
    const double centre[] = {centreX, centreY};
    int status = addOpcodePreamble(WARP_RECTILINEAR, sizeof(planes) + sizeof(double) * count + sizeof(centre));
    if (status == 0) status = mOut.write(planes);
    if (status == 0) status = mOut.write(coefficients, 0, count);
    if (status == 0) status = mOut.write(centre, 0, std::size(centre));
    return finish(status);
}

int OpcodeListBuilder::addWarpRectilinearForMetadata(const float (&distortion)[6], uint32_t width, uint32_t height,
                                                     float centreX, float centreY) {
    if (width < 2 || height < 2) {
        OPCODE_LOGE("%s: Cannot add opcode for active array with dimensions w=%u, h=%u", __func__, width, height);
        return BAD_VALUE;
    }
    double coefficients[6];
    std::copy(std::begin(distortion), std::end(distortion), coefficients);
    // The opcode wants the centre relative to the size, from 0 to 1: 2000 of 4000 is 0.5. A centre
    // outside the picture is moved to its edge.
    return addWarpRectilinear(1, std::clamp(double{centreX} / width, 0.0, 1.0),
                              std::clamp(double{centreY} / height, 0.0, 1.0), coefficients);
}

// ---- bad pixels

int OpcodeListBuilder::addBadPixelListForMetadata(std::span<const uint32_t> points, uint32_t arrangement) {
    // The camera's numbers 0 to 3 equal the opcode's phases, so they pass unchanged.
    if (arrangement < 4) return addBadPixelList(arrangement, points, {});
    OPCODE_LOGE("%s:  Unknown color filter arrangement %u", __func__, arrangement);
    return BAD_VALUE;
}

int OpcodeListBuilder::addBadPixelList(uint32_t phase, std::span<const uint32_t> points,
                                       std::span<const uint32_t> rectangles) {
    // Points are pairs and rectangles fours, so the sizes must be multiples of 2 and 4 for the
    // counts to match the numbers written. Three points make 12 + 24 = 36 bytes.
    const uint32_t head[] = {phase, static_cast<uint32_t>(points.size() / 2),
                             static_cast<uint32_t>(rectangles.size() / 4)};
    int status = addOpcodePreamble(FIX_BAD_PIXELS_LIST, sizeof(head) + points.size_bytes() + rectangles.size_bytes());
    if (status == 0) status = mOut.write(head, 0, std::size(head));
    if (status == 0) status = mOut.write(points.data(), 0, points.size());
    if (status == 0) status = mOut.write(rectangles.data(), 0, rectangles.size());
    return finish(status);
}

}  // namespace android::vyn_img_utils
