#pragma once

#include <pictral/VYNUltraHdr.h>
#include <pictral/companion/quilluhdr.h>

namespace android {

// What the parts of VYNUltraHdr share.

// Entries of the companion library. Once found they stay, since the library remains mapped; null: not offered.
struct UhdrEntries {
    decltype(&generateGainMapExternalAPI2) generateGainMap = nullptr;
    decltype(&compressGainMapExternal) compressGainMap = nullptr;
    decltype(&compressNV21External) compressNv21 = nullptr;
    decltype(&encodeJPEGRExternalAPI2) encodeFromImages = nullptr;
    decltype(&encodeJPEGRExternalAPI4) encode = nullptr;
    decltype(&applyGainmapExternalAPI) applyGainMap = nullptr;
};
const UhdrEntries& uhdrEntries();

UhdrImage uhdrImage(const VynBufferPlanes& image, int sampleBytes);
bool compressGainMap(UltraHDRGainmap& gainMap);  // into its pEncodedBuffer, whose former stream is freed
int jpegrDebug();                                // the debug property: not 0 for dumps

// gHdrRatio, which gain maps being made also use.
float hdrRatio();
void setHdrRatio(float ratio);

}  // namespace android
