#include "encode/JpegExif.h"

// Side pictures have no EXIF data yet. The real functions take the place of these as soon as they are linked.
namespace android {

[[gnu::weak]] void getSrcImageExifLen(int& length, int) { length = 0; }
[[gnu::weak]] void writeSrcImageExif(unsigned char*, unsigned*, int) {}
[[gnu::weak]] unsigned char* prepareExifData(VYNExifData*, unsigned&, unsigned char*&, unsigned&) { return nullptr; }

}  // namespace android
