/*
 * Turns a VYNExifData record into EXIF tags with libexif, and those into JPEG segments or into
 * memory blocks for HEIF. writeExifData fills the directories of new or existing data, and
 * exif_create_entry supplies each entry that a tag's value is stored in. newExif does this on
 * fresh data and serializes it. writeExifDataInJpeg emits the result as segments, followed by the
 * ICC profile and the debug data, while prepareExifData hands its blocks to the caller. As libjpeg
 * demands for markers, writeExifDataInJpeg has to run after jpeg_start_compress and before the
 * first scanline.
 */
#include "encode/ExifParts.h"
#include "encode/IccProfile.h"

#include "base/VYNPlatform.h"

#include <pictral/VYNCoreLog.h>

#include <cstdio>  // jpeglib.h needs it
#include <cstring>
#include <string>

#include <jpeglib.h>

namespace android {
namespace {

// JPEG_APP0 is 0xE0, so these are 0xE1 for EXIF and 0xE4 for the debug payload.
constexpr int kExifMarker = JPEG_APP0 + 1, kDebugMarker = JPEG_APP0 + 4;

// One directory of EXIF data. A tag that it already has gets the new value, unless that is unknown: an empty text or a
// fraction of nothing.
class Directory {
public:
    // The byte order is read once, here. Whoever changes it must do so before making a Directory,
    // or numbers would be stored in the old order.
    Directory(ExifData* data, ExifIfd ifd) : mData(data), mIfd(ifd), mOrder(exif_data_get_byte_order(data)) {}

    bool has(ExifTag tag) const { return exif_content_get_entry(mData->ifd[mIfd], tag); }
    // The size includes the closing zero, which EXIF counts as part of an ASCII value: "abc" is
    // stored as 4 components.
    void text(ExifTag tag, const std::string& value) const {
        if (!value.empty()) bytes(tag, value.c_str(), value.size() + 1, EXIF_FORMAT_ASCII);
    }
    // The size serves both as the component count and as the number of bytes copied, so only
    // formats of one byte per component fit here. The entry is returned so that a caller can
    // correct it further.
    ExifEntry* bytes(ExifTag tag, const void* value, size_t size, ExifFormat format = EXIF_FORMAT_UNDEFINED) const {
        ExifEntry* entry = exif_create_entry(mData, mIfd, tag, size, format);
        memcpy(entry->data, value, size);
        return entry;
    }
    void number(ExifTag tag, uint16_t value) const {
        exif_set_short(exif_create_entry(mData, mIfd, tag, 1, EXIF_FORMAT_SHORT)->data, mOrder, value);
    }
    void longNumber(ExifTag tag, uint32_t value) const {
        exif_set_long(exif_create_entry(mData, mIfd, tag, 1, EXIF_FORMAT_LONG)->data, mOrder, value);
    }
    // A denominator of 0 marks an unknown value. The tag is then not touched, so rewriting
    // existing data keeps what it had.
    void fraction(ExifTag tag, const exif_rational_t& value) const {
        if (value.denominator != 0) fractions(tag, &value, 1);
    }
    // A rational takes 8 bytes, so the third of three starts at byte 16 of 24. Denominators are
    // stored as they come; the test for 0 is in fraction.
    void fractions(ExifTag tag, const exif_rational_t* values, unsigned count) const {
        ExifEntry* entry = exif_create_entry(mData, mIfd, tag, count, EXIF_FORMAT_RATIONAL);
        for (unsigned i = 0; i < count; ++i)
            exif_set_rational(entry->data + 8 * i, mOrder,
                              {static_cast<ExifLong>(values[i].numerator), values[i].denominator});
    }
    // The signed counterpart of fraction, for values that can be below zero, such as an exposure
    // bias of -1/3. The denominator needs the cast because braces don't allow narrowing.
    void signedFraction(ExifTag tag, const exif_rational_t& value) const {
        if (value.denominator == 0) return;
        exif_set_srational(exif_create_entry(mData, mIfd, tag, 1, EXIF_FORMAT_SRATIONAL)->data, mOrder,
                           {value.numerator, static_cast<ExifSLong>(value.denominator)});
    }

private:
    // Borrowed: the EXIF data must outlive the Directory.
    ExifData* const mData;
    const ExifIfd mIfd;
    const ExifByteOrder mOrder;
};

void writeImageTags(const Directory& image, const VYNExifData& exif) {
    image.text(EXIF_TAG_MAKE, exif.exif_manufacture);
    image.text(EXIF_TAG_MODEL, exif.exif_model);
    image.text(EXIF_TAG_DATE_TIME, exif.dateTime);
    image.number(EXIF_TAG_IMAGE_WIDTH, exif.imageWidth);
    image.number(EXIF_TAG_IMAGE_LENGTH, exif.imageHeight);
    image.number(EXIF_TAG_YCBCR_POSITIONING, exif.ycbcrPositioning);
    image.fraction(EXIF_TAG_X_RESOLUTION, exif.xResolution);
    image.fraction(EXIF_TAG_Y_RESOLUTION, exif.yResolution);
    image.number(EXIF_TAG_RESOLUTION_UNIT, exif.resolutionUnit);
    // A negative rotation means that none is known, and an orientation already in the data then
    // stays.
    if (exif.exif_rotate >= 0) image.number(EXIF_TAG_ORIENTATION, exif.exif_rotate);
}

void writeCaptureTags(const Directory& capture, const VYNExifData& exif) {
    capture.text(EXIF_TAG_DATE_TIME_ORIGINAL, exif.dateTime);
    capture.text(EXIF_TAG_DATE_TIME_DIGITIZED, exif.dateTime);
    capture.text(EXIF_TAG_SUB_SEC_TIME, exif.subSecTime);
    capture.text(EXIF_TAG_SUB_SEC_TIME_ORIGINAL, exif.subSecTime);
    capture.text(EXIF_TAG_SUB_SEC_TIME_DIGITIZED, exif.subSecTime);
    capture.text(EXIF_TAG_OFFSET_TIME_ORIGINAL, exif.offsetTime);
    // The comment goes in without its closing zero. exif_entry_fix then puts the 8-byte character
    // code that EXIF wants in front, unless there is one: "hello" grows from 5 to 13 bytes.
    exif_entry_fix(capture.bytes(EXIF_TAG_USER_COMMENT, exif.exifcomments, strlen(exif.exifcomments)));
    capture.fraction(EXIF_TAG_FNUMBER, exif.exif_f_number);
    capture.fraction(EXIF_TAG_EXPOSURE_TIME, exif.exif_exp_time);
    capture.fraction(EXIF_TAG_APERTURE_VALUE, exif.exif_aperture);
    capture.signedFraction(EXIF_TAG_EXPOSURE_BIAS_VALUE, exif.exif_exposure_bias);
    capture.fraction(EXIF_TAG_FOCAL_LENGTH, exif.exif_focal_length);
    // An ISO below 1 counts as unknown and leaves the tag alone.
    if (exif.exif_iso >= 1) capture.number(EXIF_TAG_ISO_SPEED_RATINGS, exif.exif_iso);
    capture.number(EXIF_TAG_WHITE_BALANCE, exif.exif_white_balance_mode);
    capture.number(EXIF_TAG_FLASH, exif.flash_value);
    capture.number(EXIF_TAG_EXPOSURE_PROGRAM, exif.exif_exposure_program);
    // Exactly four bytes with no closing zero, as EXIF defines this tag; text() would make it
    // five.
    capture.bytes(EXIF_TAG_EXIF_VERSION, exif.exifVersion, 4);
    capture.bytes(EXIF_TAG_COMPONENTS_CONFIGURATION, exif.componentsConfiguration, 4);
    capture.signedFraction(EXIF_TAG_SHUTTER_SPEED_VALUE, exif.exif_shutter_speed);
    capture.signedFraction(EXIF_TAG_BRIGHTNESS_VALUE, exif.exif_brightenss);
    capture.fraction(EXIF_TAG_MAX_APERTURE_VALUE, exif.maxApertureValue);
    capture.number(EXIF_TAG_METERING_MODE, exif.exif_metering_mode);
    capture.bytes(EXIF_TAG_MAKER_NOTE, exif.makerNote, strlen(exif.makerNote));
    capture.bytes(EXIF_TAG_FLASH_PIX_VERSION, exif.flashpixVersion, 4);
    VYN_LOGI(SW_JPEG, "exif_color_space: %d", exif.exif_color_space);
    capture.number(EXIF_TAG_COLOR_SPACE, exif.exif_color_space);
    // For the sensing method and the scene type 0 means not set, so no tag is written. The modes
    // around them are written even when they are 0.
    if (exif.exif_sensing_method != 0) capture.number(EXIF_TAG_SENSING_METHOD, exif.exif_sensing_method);
    if (exif.exif_scene_type != 0) capture.bytes(EXIF_TAG_SCENE_TYPE, &exif.exif_scene_type, 1);
    capture.number(EXIF_TAG_EXPOSURE_MODE, exif.exif_exposure_mode);
    capture.number(EXIF_TAG_FOCAL_LENGTH_IN_35MM_FILM, exif.exif_focal_length_35mm);
    capture.number(EXIF_TAG_SCENE_CAPTURE_TYPE, exif.sceneCaptureType);

    // A missing parameter reads as 0. Without a denominator the ratio is thus n/0, which fraction
    // leaves out; 2 and 1 give a zoom of 2/1.
    const auto zoom = [&exif](const char* key) { return VYNParamsHolder::get(exif.extraParams, key, 0); };
    capture.fraction(EXIF_TAG_DIGITAL_ZOOM_RATIO, {zoom("exif_digital_zoom_ratio_numerator"),
                                                   static_cast<uint32_t>(zoom("exif_digital_zoom_ratio_denominator"))});
    capture.text(EXIF_TAG_LENS_MODEL, VYNParamsHolder::get(exif.extraParams, "exif_lens_model"));
}

// libexif names the GPS tags by macros, since their numbers stand for other tags elsewhere.
void writeGpsTags(const Directory& gps, const VYNExifData& exif) {
    const auto tag = [](int number) { return static_cast<ExifTag>(number); };
    // Without a position or a time not even the version is written, so fresh data gets no GPS tags
    // from here.
    if (!exif.hasGpsPosition && !exif.hasGpsTime) return;
    // The literal has three bytes and its closing zero makes the fourth: 2, 2, 0, 0 is version
    // 2.2.0.0. A version that the data already has is kept.
    if (!gps.has(tag(EXIF_TAG_GPS_VERSION_ID))) gps.bytes(tag(EXIF_TAG_GPS_VERSION_ID), "\2\2\0", 4, EXIF_FORMAT_BYTE);
    if (exif.hasGpsPosition) {
        gps.text(tag(EXIF_TAG_GPS_LATITUDE_REF), exif.exif_lat_ref);
        // Degrees, minutes and seconds, one fraction each.
        gps.fractions(tag(EXIF_TAG_GPS_LATITUDE), exif.exif_latitude, 3);
        gps.text(tag(EXIF_TAG_GPS_LONGITUDE_REF), exif.exif_lon_ef);
        gps.fractions(tag(EXIF_TAG_GPS_LONGITUDE), exif.exif_longitude, 3);
        gps.bytes(tag(EXIF_TAG_GPS_ALTITUDE_REF), &exif.exif_altitude_ref, 1, EXIF_FORMAT_BYTE);
        gps.fraction(tag(EXIF_TAG_GPS_ALTITUDE), exif.exif_altitude);
    }
    if (exif.hasGpsTime) {
        gps.text(tag(EXIF_TAG_GPS_DATE_STAMP), exif.doc_exif_gpsDateStamp);
        gps.fractions(tag(EXIF_TAG_GPS_TIME_STAMP), exif.doc_exif_gpsTimeStamp, 3);
    }
}

// The bytes are serialized before the ExifRef goes out of scope, so they don't depend on it. If
// libexif can't create the data, the result is empty with size 0.
ExifBytes newExif(VYNExifData* exif) {
    const ExifRef data(exif_data_new());
    if (data) writeExifData(data.get(), exif, true);
    return ExifBytes(data.get());
}

// ---- debug data, by platform

// A block that doesn't fit into one segment is left out.
void writeBlock(jpeg_compress_struct* cinfo, int number, const uint8_t* block, uint32_t size, const char* name) {
    if (!block || size == 0) return;
    if (size > kMostSegmentBytes) {
        VYN_LOGE(SW_JPEG, "%s debug info of %u bytes is too long", name, size);
        return;
    }
    jpeg_write_marker(cinfo, JPEG_APP0 + number, block, size);
    VYN_LOGI(SW_JPEG, "write %s debug info data succ.", name);
}

// Here each block goes out as it is in a segment of its own, APP6 to APP10, without the name and
// header that the other platforms' payload gets. Nothing is split, so a block that is too long is
// dropped while the others are still written.
void writeMTKDebugData(jpeg_compress_struct* cinfo, const VYNExifData& exif) {
    VYN_LOGI(SW_JPEG, "proc mtk platform write debug info data enter.");
    writeBlock(cinfo, 6, exif.debugData, exif.debugDataSize, "aaa");
    writeBlock(cinfo, 7, exif.ispDebugData, exif.ispDebugDataSize, "isp");
    writeBlock(cinfo, 8, exif.shadingDebugData, exif.shadingDebugDataSize, "shd");
    // The statistics travel in the extra parameters as an address stored in an integer, with the
    // size under a second key. The memory is only read here.
    const auto writeStatistics = [&](int number, const char* dataKey, const char* sizeKey, const char* name) {
        writeBlock(cinfo, number,
                   reinterpret_cast<const uint8_t*>(VYNParamsHolder::get<intptr_t>(exif.extraParams, dataKey)),
                   VYNParamsHolder::get<uint32_t>(exif.extraParams, sizeKey), name);
    };
    writeStatistics(9, "exif_af_stats_data", "exif_af_stats_data_len", "AF");
    writeStatistics(10, "exif_ae_stats_data", "exif_ae_stats_data_len", "AE");
    VYN_LOGI(SW_JPEG, "proc mtk platform write debug info data exit.");
}

// The main debug data decide for all: without them the ISP and shading blocks aren't written
// either, even if present. If only those two are missing, that is just logged.
void writeDebugData(jpeg_compress_struct* cinfo, const VYNExifData& exif) {
    if (exif.debugDataSize == 0 || !exif.debugData) {
        VYN_LOGI(SW_JPEG, "exifWriteDebugData, no debug data");
        return;
    }
    if (!exif.ispDebugData) VYN_LOGI(SW_JPEG, "exifWriteDebugData, no isp debug data");
    if (!exif.shadingDebugData) VYN_LOGI(SW_JPEG, "exifWriteDebugData, no shd debug data");
    if (isMTKPlatform()) {
        writeMTKDebugData(cinfo, exif);
        return;
    }
    // One buffer of the largest segment size serves every segment, since jpeg_write_marker has
    // passed the content on when it returns.
    const TracedBytes content(static_cast<uint8_t*>(VYN_MALLOC(kMostSegmentBytes)));
    if (!content) {
        VYN_LOGE(SW_JPEG, "OOM");
        return;
    }
    const ExifDebugPayload payload(exif);
    // The segments keep a reference to the payload, so it has to be declared first and live until
    // the loop ends.
    ExifDebugSegments segments(payload);
    while (const uint32_t size = segments.next(content.get())) {
        VYN_LOGD(SW_JPEG, "will write offset %u", size);
        jpeg_write_marker(cinfo, kDebugMarker, content.get(), size);
    }
}

// The whole payload in one block, with its length in front.
uint8_t* newHeifDebugBlock(const VYNExifData& exif, unsigned& size) {
    const ExifDebugPayload payload(exif);
    const uint32_t length = payload.size + kDebugHeadSize + sizeof(uint32_t);
    auto* const block = static_cast<uint8_t*>(VYN_MALLOC(length));
    if (!block) {
        VYN_LOGE(SW_JPEG, "OOM");
        return nullptr;
    }
    exif_set_long(block, EXIF_BYTE_ORDER_MOTOROLA, length);
    writeDebugHead(block + sizeof(uint32_t), payload.size);
    memcpy(block + sizeof(uint32_t) + kDebugHeadSize, payload.data, payload.size);
    VYN_LOGI(SW_JPEG, "sizeof(statsHeader) %u debugData %d sumLength %u pWriteData %p", kDebugHeadSize - kDebugNameSize,
             payload.size, length, block);
    size = length;
    return block;
}

}  // namespace

// Returns the directory's entry for the tag, with room for the given components; three rationals
// need 3 * 8 = 24 bytes. An entry of the same size is reused and its old bytes stay until the
// caller overwrites them. The directory owns the entry, so callers must not unref it.
ExifEntry* exif_create_entry(ExifData* data, ExifIfd ifd, ExifTag tag, unsigned components, ExifFormat format) {
    const unsigned size = components * exif_format_get_size(format);
    ExifEntry* entry = exif_content_get_entry(data->ifd[ifd], tag);
    // An entry of another size has to go first, because libexif refuses to add a tag that the
    // directory already has.
    if (entry && entry->size != size) {
        exif_content_remove_entry(data->ifd[ifd], entry);
        entry = nullptr;
    }
    if (!entry) {
        // The value must come from the same allocator as the entry, since the entry frees it
        // through that.
        ExifMem* memory = exif_mem_new_default();
        entry = exif_entry_new_mem(memory);
        entry->data = static_cast<unsigned char*>(exif_mem_alloc(memory, size));
        entry->size = size;
        entry->tag = tag;
        exif_content_add_entry(data->ifd[ifd], entry);
        // The directory and the entry hold references of their own by now. Dropping ours leaves
        // the directory as the entry's only owner.
        exif_entry_unref(entry);
        exif_mem_unref(memory);
    }
    entry->components = components;
    entry->format = format;
    return entry;
}

void startExifData(ExifData* data, uint32_t width, uint32_t height) {
    exif_data_set_option(data, EXIF_DATA_OPTION_FOLLOW_SPECIFICATION);
    exif_data_set_data_type(data, EXIF_DATA_TYPE_COMPRESSED);
    exif_data_set_byte_order(data, EXIF_BYTE_ORDER_INTEL);
    // Adds the mandatory tags with default values. It picks them by data type, so the type must be
    // set before.
    exif_data_fix(data);
    const Directory capture(data, EXIF_IFD_EXIF);
    capture.longNumber(EXIF_TAG_PIXEL_X_DIMENSION, width);
    capture.longNumber(EXIF_TAG_PIXEL_Y_DIMENSION, height);
}

// Pass fresh for empty data. Otherwise the data keep their byte order, their pixel dimensions and
// whatever tags the record has no value for.
void writeExifData(ExifData* data, VYNExifData* exif, bool fresh) {
    // Must precede the first Directory, because this sets the byte order that a Directory
    // remembers.
    if (fresh) startExifData(data, exif->imageWidth, exif->imageHeight);
    const Directory interoperability(data, EXIF_IFD_INTEROPERABILITY);
    writeImageTags(Directory(data, EXIF_IFD_0), *exif);
    writeCaptureTags(Directory(data, EXIF_IFD_EXIF), *exif);
    interoperability.text(EXIF_TAG_INTEROPERABILITY_INDEX, exif->interopIndex);
    interoperability.bytes(EXIF_TAG_INTEROPERABILITY_VERSION, exif->interopVersion, strlen(exif->interopVersion));
    writeGpsTags(Directory(data, EXIF_IFD_GPS), *exif);
}

void writeExifDataInJpeg(jpeg_compress_struct* cinfo, VYNExifData* exif) {
    if (!exif) {
        VYN_LOGI(SW_JPEG, "EncodeData no exif_data to write into jpeg");
        return;
    }
    // A size of 0 means that serializing failed. EXIF data that are too long for one segment are
    // left out too, but the profile and the debug data still follow.
    if (const ExifBytes bytes = newExif(exif); bytes.size > 0 && bytes.size <= kMostSegmentBytes) {
        VYN_LOGI(SW_JPEG, "EncodeData write exif_data JPEG_APP1 exif_data_len=%d", bytes.size);
        jpeg_write_marker(cinfo, kExifMarker, bytes.data.get(), bytes.size);
    } else {
        VYN_LOGE(SW_JPEG, "EncodeData exif_data_save_data failed");
    }
    if (exif->writeIccProfile != 0) {
        VYNIccData profile = kDisplayP3Profile;
        writeICCProfile(cinfo, &profile);
    }
    writeDebugData(cinfo, *exif);
}

// Returns the EXIF bytes, which the caller must release with free(), and in debugBlock a separate
// block from VYN_MALLOC. Either can be null with length 0 while the other is set.
unsigned char* prepareExifData(VYNExifData* exif, unsigned& exifLength, unsigned char*& debugBlock,
                               unsigned& debugLength) {
    exifLength = debugLength = 0;
    debugBlock = nullptr;
    if (!exif) {
        VYN_LOGI(SW_JPEG, "vyn_heif no exif_data to write");
        return nullptr;
    }
    ExifBytes bytes = newExif(exif);
    exifLength = bytes.size;
    VYN_LOGE(SW_JPEG, "vyn_heif write_exif_data:%p,write_exif_data_len:%d", bytes.data.get(), bytes.size);
    if (exif->debugDataSize > 0 && exif->debugData)
        debugBlock = newHeifDebugBlock(*exif, debugLength);
    else
        VYN_LOGI(SW_JPEG, "exifWriteDebugData, no debug data");
    // Has to stay behind newHeifDebugBlock, which still reads the record's debug data.
    releaseExifDataMem(*exif);
    return bytes.data.release();
}

}  // namespace android
