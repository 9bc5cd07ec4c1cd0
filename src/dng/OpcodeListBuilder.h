#pragma once

#include "dng/ByteOutput.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace android::vyn_img_utils {

// Which colour filter stands where, for gain maps: the first row of the 2 x 2 tile, then the second one.
enum class CfaLayout : uint32_t { GRBG, RGGB, BGGR, GBRG, NONE };

// One list of corrections that a raw developer applies to the samples. All numbers in it are big-endian. Results are 0
// or BAD_VALUE; the list is of no use after a failure.
class OpcodeListBuilder {
public:
    struct GainMap {
        uint32_t top, left, bottom, right, plane, planes, rowPitch, colPitch, mapPointsV, mapPointsH;
        double mapSpacingV, mapSpacingH, mapOriginV, mapOriginH;
        uint32_t mapPlanes;
        const float* mapGains;  // points x planes
    };

    OpcodeListBuilder() : mOut(&mOpcodes, Endianness::BIG) {}

    uint32_t getCount() const { return mCount; }
    size_t getSize() const { return sizeof(mCount) + mOpcodes.getSize(); }
    void buildOpList(uint8_t* buf) const;  // getSize() bytes

    // The camera's shading map has four gains for each of its points: red, green of the even rows, of the odd rows,
    // blue. Without colour filters the first one counts.
    int addGainMapsForMetadata(uint32_t mapWidth, uint32_t mapHeight, uint32_t width, uint32_t height, CfaLayout layout,
                               const float* shadingMap);
    int addGainMap(const GainMap& map);

    // The distortion: one constant, three radial and two tangential terms; the optical centre in pixels.
    int addWarpRectilinearForMetadata(const float (&distortion)[6], uint32_t width, uint32_t height, float centreX,
                                      float centreY);
    int addWarpRectilinear(uint32_t planes, double centreX, double centreY, const double* coefficients);

    // Points of row and column; rectangles of top, left, bottom and right. The phase is the camera's number of its
    // colour filter arrangement.
    int addBadPixelListForMetadata(std::span<const uint32_t> points, uint32_t arrangement);
    int addBadPixelList(uint32_t phase, std::span<const uint32_t> points, std::span<const uint32_t> rectangles);

private:
    enum Opcode : uint32_t { WARP_RECTILINEAR = 1, FIX_BAD_PIXELS_LIST = 5, GAIN_MAP = 9 };
    int addOpcodePreamble(Opcode opcode, size_t parameterBytes);
    int finish(int status);  // of an opcode's last write

    uint32_t mCount = 0;
    ByteArrayOutput mOpcodes;
    EndianOutput mOut;
};

}  // namespace android::vyn_img_utils
