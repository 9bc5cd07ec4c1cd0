// Entries of several companions: all report success, and none gives a picture.

#include <pictral/companion/quilldng.h>
#include <pictral/companion/quilluhdr.h>

#include <unistd.h>

#include <cstdlib>

void DngSdkWrapperEncode(const int& fd, const android::PictralData*, void*) { close(fd); }

int generateGainMapExternalAPI2(UhdrImage*, UhdrImage*, UhdrAuxData*, int, UhdrMetadata*, UhdrImage*) { return 0; }
int compressGainMapExternal(UhdrImage*, UhdrCompressedImage* out) {
    *out = {malloc(1), 1, 1};
    return 0;
}
int compressNV21External(UhdrImage*, UhdrCompressedImage*, int, int) { return 0; }
int encodeJPEGRExternalAPI2(UhdrImage*, UhdrImage*, UhdrCompressedImage*, UhdrInfo*, int, UhdrCompressedImage*) {
    return 0;
}
int encodeJPEGRExternalAPI4(UhdrCompressedImage*, UhdrCompressedImage*, UhdrMetadata*, UhdrCompressedImage*) {
    return 0;
}
int applyGainmapExternalAPI(UhdrImage*, UhdrImage*, UhdrMetadata*, int, float, UhdrImage*) { return 0; }
