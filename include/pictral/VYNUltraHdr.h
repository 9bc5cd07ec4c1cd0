#pragma once

#include <pictral/PictralData.h>

#include <cstdint>
#include <vector>

namespace android {

// Pictures with a gain map, which brightens them on screens that can show it. Those with an int result give 0, or -1 or
// the status of the companion library, and then leave the picture as it was.
class PICTRAL_API VYNUltraHdr {
public:
    // From the linear mask of a capture with local tone mapping.
    static float edrScaleCalculator(LocalHDRData* data);
    static int generateGainMap(PictralData* data);
    static int fetchGainMap(PictralData* data);

    // The companion library has a count of users.
    static int uhdrLoadLibrary();
    static int uhdrUnloadLibrary();
    static int generateUltraHDRGainMap(VynBufferPlanes& p010, VynBufferPlanes& nv21, buffer_info_t* gainMap,
                                       GainmapMetadata* metadata);
    static int compressUltraHDRGainMap(buffer_info_t* gainMap, VYNData* out);
    static bool applyGainmap(VynBufferPlanes& sdr, const buffer_info_t& gainMap, GainmapMetadata* metadata, void* dst);

    // Join a gain map to a JPEG. The first replaces the codecSize bytes in the buffer and updates codecSize.
    static int jpegrCodec(PictralData* data, void* jpegBuffer, VYNBuffer* gainMapJpeg, int isQuick);
    static int jpegrSrcCodec(PictralData* data);
    static int waterMarkSrcJpegrCodec(PictralData* data, VYNData& jpeg, UltraHDRGainmap& gainMap);
};

// The tone curves that turn a linear mask into a gain map, and what they depend on. generateGainMap sets all of it, one
// call at a time; gHdrRatio is how much brighter than SDR white the latest gain map makes a picture.
PICTRAL_API extern float gKnee, gHdrRatio, gParamS, gKneeAssist, gParamSAssist, gUhdrGainAssist;
// Entry i is the curve at i / 1000.
PICTRAL_API extern std::vector<float> gNewGrayLut, gPowGammaLut, gPowGammaExtLut, gUhdrGainLut;

PICTRAL_API float getKneePoint(float scale);
PICTRAL_API float calFunNewGray(float x);
PICTRAL_API float calFunPowGamma(float x);
PICTRAL_API float calFunPowGammaExt(float x);
PICTRAL_API float calFunUhdrGain(float x);
PICTRAL_API void createLookupTable(std::vector<float>& table, int first, float (*curve)(float));
PICTRAL_API void createLookupTableGroup();
// Maps the pixels from a column and row up to another column and row.
PICTRAL_API int paralGainMapProcYChannel(uint64_t columnStart, uint64_t rowStart, uint64_t columnEnd, uint64_t rowEnd,
                                         uint64_t stride, void* out, void* in);
PICTRAL_API int GetCPUCoreCount();

}  // namespace android
using android::calFunNewGray;
using android::calFunPowGamma;
using android::calFunPowGammaExt;
using android::calFunUhdrGain;
using android::createLookupTable;
using android::createLookupTableGroup;
using android::GetCPUCoreCount;
using android::getKneePoint;
using android::gHdrRatio;
using android::gKnee;
using android::gKneeAssist;
using android::gNewGrayLut;
using android::gParamS;
using android::gParamSAssist;
using android::gPowGammaExtLut;
using android::gPowGammaLut;
using android::gUhdrGainAssist;
using android::gUhdrGainLut;
using android::paralGainMapProcYChannel;
using android::VYNUltraHdr;
