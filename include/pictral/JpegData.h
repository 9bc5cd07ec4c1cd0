#pragma once

// What companion libraries may use of the JPEG and EXIF code.

#include <pictral/PictralData.h>

#include <libexif/exif-data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace android {

struct ExifFree {
    void operator()(ExifData* data) const { exif_data_unref(data); }
};
using ExifRef = std::unique_ptr<ExifData, ExifFree>;

// A JPEG cut into its segments, with copies of their bytes.
struct PICTRAL_API JPEGData {
    struct Segment {
        uint8_t marker = 0;
        std::vector<uint8_t> content = {};  // without the length
        ExifRef exif = nullptr;             // in the place of the content
    };
    std::vector<Segment> segments;  // up to the head of the first scan
    std::vector<uint8_t> picture;   // everything behind it

    ExifData* exif() const;  // null: none that can be read
    void setExif(ExifRef exif);
};
enum StatusDebugMode { STATUS_DEBUG_NONE = 0, STATUS_DEBUG_INSERT = 1 };

// What stands before the first damage. app1Size receives the length of the EXIF data, 0 without any.
PICTRAL_API void jpeg_data_load_data_and_get_app1_size(JPEGData* data, const unsigned char* bytes, unsigned size,
                                                       unsigned* app1Size);
PICTRAL_API JPEGData* jpeg_data_new_from_data_and_get_app1_size(const unsigned char* bytes, unsigned size,
                                                                unsigned* app1Size);  // the caller deletes it
// Writes the JPEG into the capacity bytes at *buffer and tells its size. Debug data that doesn't fit is left out; with
// a JPEG that doesn't fit, nothing changes. EXIF data shorter than app1Size is filled up to it.
PICTRAL_API void jpeg_data_save(JPEGData* data, unsigned char** buffer, unsigned* size, VYNExifData* exif,
                                unsigned capacity, StatusDebugMode mode, unsigned app1Size);
// The capture's algorithms and times as a text for the maker note.
PICTRAL_API std::string getOtherInfoNeedWriteToJpeg(PictralData* data);

// Packed colours of an NV12 image whose planes have extraColumns bytes behind each row, and whose luma plane has
// extraRows rows behind the last one. The address behind the last byte written.
PICTRAL_API unsigned char* nv12_to_rgb(unsigned char* dst, const unsigned char* src, int width, int height,
                                       int extraRows, int extraColumns);

}  // namespace android
using android::ExifRef;
using android::getOtherInfoNeedWriteToJpeg;
using android::jpeg_data_load_data_and_get_app1_size;
using android::jpeg_data_new_from_data_and_get_app1_size;
using android::jpeg_data_save;
using android::JPEGData;
using android::nv12_to_rgb;
using android::StatusDebugMode;
using enum android::StatusDebugMode;
