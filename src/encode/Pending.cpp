#include "encode/ImplicitWaterMark.h"
#include "encode/SideImages.h"

#include <pictral/VYNUltraHdr.h>

// What the encoders call and the library can't do yet.
namespace android {

int paralswEncoder(PictralData*, const JpegRequest&, bool) { return 0; }
void generateQuickView(PictralData*) {}
int heifCodecProcess(PictralData*, void**, VYNExifData&, VYNHeifInfo&) { return -1; }

int ImplicitWaterMark::loadLibrary() { return -1; }
int ImplicitWaterMark::unloadLibrary() { return 0; }
int ImplicitWaterMark::addWarkMark(PictralData*, int) { return -1; }

float VYNUltraHdr::edrScaleCalculator(LocalHDRData*) { return 1.0f; }
int VYNUltraHdr::uhdrLoadLibrary() { return -1; }
int VYNUltraHdr::uhdrUnloadLibrary() { return 0; }
int VYNUltraHdr::jpegrCodec(PictralData*, void*, VYNBuffer*, int) { return -1; }

}  // namespace android
