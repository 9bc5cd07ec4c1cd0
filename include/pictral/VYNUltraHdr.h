#pragma once

#include <pictral/PictralData.h>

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

}  // namespace android
using android::VYNUltraHdr;
