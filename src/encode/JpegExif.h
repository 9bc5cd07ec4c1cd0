#pragma once

#include <pictral/PictralData.h>

#include <libexif/exif-data.h>

#include <cstdint>
#include <string>

struct jpeg_compress_struct;

namespace android {

// ---- the values of a picture's EXIF segment

// Whoever filled the record releases its debug blocks with releaseExifDataMem. jpegQuality is set in any case.
void fillJpegExifData(VYNExifData* exif, PictralData* data);
void releaseExifDataMem(VYNExifData& exif);
void fillMakerNote(char* buffer, unsigned long size, PictralData* data);
std::string getOtherInfoNeedWriteToJpeg(PictralData* data);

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

struct VYNIccData;
int writeICCProfile(jpeg_compress_struct* cinfo, VYNIccData* profile);
unsigned char* nv12_to_rgb(unsigned char* dst, const unsigned char* src, int width, int height, int extraRows,
                           int extraColumns);

// ---- segments of a finished JPEG

// Both work on the codecSize bytes in the buffer and update codecSize. A JPEG that can't be read stays as it was.
void rewriteExifDataInJpeg(PictralData* data, AHardwareBuffer* jpeg);
void rewriteExifMakerNote(PictralData* data, AHardwareBuffer* jpeg);
// In place: the block needs room for getSrcImageExifLen bytes and 4 more.
void writeSrcImageExif(unsigned char* jpeg, unsigned* size, int rotation);
void getSrcImageExifLen(int& length, int rotation);

struct JPEGData;  // a JPEG cut into its segments
enum StatusDebugMode { STATUS_DEBUG_NONE = 0, STATUS_DEBUG_INSERT = 1 };
void jpeg_data_load_data_and_get_app1_size(JPEGData* data, const unsigned char* bytes, unsigned size,
                                           unsigned* app1Size);
JPEGData* jpeg_data_new_from_data_and_get_app1_size(const unsigned char* bytes, unsigned size, unsigned* app1Size);
void jpeg_data_save(JPEGData* data, unsigned char** buffer, unsigned* size, VYNExifData* exif, unsigned capacity,
                    StatusDebugMode mode, unsigned app1Size);
void fillDebugDataInJpegBuffer(unsigned char** buffer, unsigned* position, VYNExifData* exif, unsigned capacity);
void fillLocalAWBDebugDataInJpegBuffer(unsigned char** buffer, unsigned* position, VYNExifData* exif);

}  // namespace android
using android::exif_create_entry;
using android::fillDebugDataInJpegBuffer;
using android::fillJpegExifData;
using android::fillLocalAWBDebugDataInJpegBuffer;
using android::fillMakerNote;
using android::getOtherInfoNeedWriteToJpeg;
using android::getSrcImageExifLen;
using android::jpeg_data_load_data_and_get_app1_size;
using android::jpeg_data_new_from_data_and_get_app1_size;
using android::jpeg_data_save;
using android::JPEGData;
using android::nv12_to_rgb;
using android::prepareExifData;
using android::releaseExifDataMem;
using android::rewriteExifDataInJpeg;
using android::rewriteExifMakerNote;
using android::StatusDebugMode;
using android::VYNIccData;
using android::writeExifData;
using android::writeExifDataInJpeg;
using android::writeICCProfile;
using android::writeSrcImageExif;
using enum android::StatusDebugMode;
