#include "encode/JpegExif.h"
#include "encode/SideImages.h"

// What the encoders call and the library can't do yet.
namespace android {

// Pictures have no EXIF data yet, but the quality that the application asked for.
void fillJpegExifData(VYNExifData* exif, PictralData* data) { exif->jpegQuality = JpegRequest(*data).quality; }
void releaseExifDataMem(VYNExifData&) {}
void writeExifDataInJpeg(jpeg_compress_struct*, VYNExifData*) {}
void rewriteExifDataInJpeg(PictralData*, AHardwareBuffer*) {}
void rewriteExifMakerNote(PictralData*, AHardwareBuffer*) {}

}  // namespace android
