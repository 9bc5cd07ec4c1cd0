#pragma once

#include <pictral/JpegData.h>
#include <pictral/PictralData.h>

#include <libexif/exif-data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct jpeg_compress_struct;

namespace android {

// ---- the values of a picture's EXIF segment

// Whoever filled the record releases its debug blocks with releaseExifDataMem. jpegQuality is set in any case.
void fillJpegExifData(VYNExifData* exif, PictralData* data);
void releaseExifDataMem(VYNExifData& exif);
void fillMakerNote(char* buffer, unsigned long size, PictralData* data);

// A picture's record while it is being written.
class ExifRecord : public VYNExifData {
public:
    explicit ExifRecord(PictralData* data) { fillJpegExifData(this, data); }
    ~ExifRecord() { releaseExifDataMem(*this); }
    ExifRecord(const ExifRecord&) = delete;
    ExifRecord& operator=(const ExifRecord&) = delete;
};

// Values that raw files carry, too.
constexpr const char* kModelNames[] = {  // properties; the first one that is set counts
    "ro.vendor.kelmar.market.enname", "ro.vendor.kelmar.market.name", "ro.kelmar.market.enname",
    "ro.kelmar.market.name", "ro.product.model"};
void fillExifDevice(VYNExifData* exif);                                // model and manufacturer
void fillExifCaptureTime(VYNExifData* exif, const PictralData& data);  // local time, milliseconds, offset
void fillExifGps(VYNExifData* exif, const PictralData& data);  // hasGpsPosition and hasGpsTime (UTC) say what is known
void fillExifWhiteBalance(VYNExifData* exif, const PictralData& data);
void fillExifSensor(VYNExifData* exif, const PictralData& data);
int16_t exifFlashValue(const camera_metadata* metadata, bool isBurst);
int16_t exifOrientation(int degrees);

// ---- segments of a JPEG that is being written

// Between jpeg_start_compress and the first row: the EXIF segment, then profile and debug segments. A picture that
// didn't fit is encoded again with the same record.
void writeExifDataInJpeg(jpeg_compress_struct* cinfo, VYNExifData* exif);
// An entry of the tag with room for its values; the EXIF data owns it.
ExifEntry* exif_create_entry(ExifData* data, ExifIfd ifd, ExifTag tag, unsigned components, ExifFormat format);
void writeExifData(ExifData* data, VYNExifData* exif, bool fresh);  // fresh: not the data of an existing JPEG
// For HEIF: the EXIF bytes (free them with free) or null, and the traced debug block when the record has one.
unsigned char* prepareExifData(VYNExifData* exif, unsigned& exifLength, unsigned char*& debugBlock,
                               unsigned& debugLength);

// ---- segments of a finished JPEG

ExifRef findExif(const uint8_t* jpeg, size_t size);     // whatever stands before it; null without readable data
bool hasJpegPicture(const uint8_t* jpeg, size_t size);  // not just a head

// Both work on the codecSize bytes in the buffer and update codecSize. A JPEG that can't be read stays as it was.
void rewriteExifDataInJpeg(PictralData* data, AHardwareBuffer* jpeg);
void rewriteExifMakerNote(PictralData* data, AHardwareBuffer* jpeg);
// In place: the block needs room for getSrcImageExifLen bytes and 4 more.
void writeSrcImageExif(unsigned char* jpeg, unsigned* size, int rotation);
void getSrcImageExifLen(int& length, int rotation);

// Both append to the JPEG at *position. The second one needs room for the whole block.
void fillDebugDataInJpegBuffer(unsigned char** buffer, unsigned* position, VYNExifData* exif, unsigned capacity);
void fillLocalAWBDebugDataInJpegBuffer(unsigned char** buffer, unsigned* position, VYNExifData* exif);

}  // namespace android
using android::exif_create_entry;
using android::exifFlashValue;
using android::exifOrientation;
using android::ExifRecord;
using android::fillDebugDataInJpegBuffer;
using android::fillExifCaptureTime;
using android::fillExifDevice;
using android::fillExifGps;
using android::fillExifSensor;
using android::fillExifWhiteBalance;
using android::fillJpegExifData;
using android::fillLocalAWBDebugDataInJpegBuffer;
using android::fillMakerNote;
using android::findExif;
using android::getSrcImageExifLen;
using android::hasJpegPicture;
using android::kModelNames;
using android::prepareExifData;
using android::releaseExifDataMem;
using android::rewriteExifDataInJpeg;
using android::rewriteExifMakerNote;
using android::writeExifData;
using android::writeExifDataInJpeg;
using android::writeSrcImageExif;
