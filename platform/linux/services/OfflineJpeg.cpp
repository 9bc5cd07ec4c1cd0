/*
 * Turns an image of 16-bit planes into a JPEG in the caller's memory. writeJpeg first builds the
 * EXIF and colour profile segments as plain byte vectors, then wraps the three planes in RowGroups
 * and hands them all to encode. There libjpeg pulls rows of 8 bits, group by group, and writes to
 * memory that it allocates itself and that the Encoder frees. The result is copied out once its
 * length is known. Errors of the library jump back into encode and show up as a size of 0.
 */
#include "OfflineImages.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>  // jpeglib.h needs it
#include <cstring>
#include <initializer_list>
#include <memory>
#include <string>

#include <jpeglib.h>

namespace standin {
namespace {

using Bytes = std::vector<uint8_t>;

// ---- EXIF: orientation, ISO, flash and size, in the byte order of Intel

void little(Bytes& to, int bytes, uint32_t value) {
    // Lowest byte first: 0x112 in two bytes becomes 12 01.
    for (int i = 0; i < bytes; ++i) to.push_back(uint8_t(value >> 8 * i));
}

struct ExifEntry {
    uint16_t tag, type;  // 3: 16 bits, 4: 32 bits
    uint32_t value;
};
// Writes the count, 12 bytes per entry and a zero in place of the next directory's offset. The 1
// is the number of values, which lets the value stand in the entry itself. A 16-bit value written
// as four little-endian bytes lands in the first two, where readers look for it, so both types
// share this code. TIFF wants the entries in ascending order of their tags.
void addDirectory(Bytes& to, std::initializer_list<ExifEntry> entries) {
    little(to, 2, uint32_t(entries.size()));
    for (const auto& [tag, type, value] : entries) {
        little(to, 2, tag);
        little(to, 2, type);
        little(to, 4, 1);
        little(to, 4, value);
    }
    little(to, 4, 0);
}

// Other angles than these three, 0 among them, count as upright.
int exifOrientation(int degrees) {
    switch (degrees) {
        case 90:
            return 6;
        case 180:
            return 3;
        case 270:
            return 8;
    }
    return 1;
}

Bytes exifSegment(const Image& image, const camera_metadata* metadata) {
    const bool flash = valueOf<uint8_t>(metadata, ANDROID_FLASH_STATE, 0) == ANDROID_FLASH_STATE_FIRED;
    // The entry has 16 bits, so larger sensitivities stay at 65535 instead of wrapping.
    const uint32_t iso = uint32_t(std::clamp(valueOf<int32_t>(metadata, ANDROID_SENSOR_SENSITIVITY, 0), 0, 0xFFFF));
    // Offset of the second directory: 8 bytes of header, 2 of count, 2 entries of 12 and 4 for the
    // next offset make 38. It counts from "II", not from "Exif", and must change with the number
    // of entries in the first directory.
    constexpr uint32_t kSecond = 8 + 2 + 2 * 12 + 4;  // from the byte order on
    Bytes segment{'E', 'x', 'i', 'f', 0, 0, 'I', 'I', 42, 0, 8, 0, 0, 0};
    addDirectory(segment,
                 {{0x112, 3, uint32_t(exifOrientation(valueOf<int32_t>(metadata, ANDROID_JPEG_ORIENTATION, 0)))},
                  {0x8769, 4, kSecond}});
    addDirectory(segment, {{0x8827, 3, iso},
                           {0x9209, 3, flash},
                           {0xA002, 4, uint32_t(image.y.width)},
                           {0xA003, 4, uint32_t(image.y.height)}});
    return segment;
}

// ---- the colour profile: Display P3 or sRGB

void big(Bytes& to, std::initializer_list<uint32_t> values) {
    for (const uint32_t value : values)
        for (const int shift : {24, 16, 8, 0}) to.push_back(uint8_t(value >> shift));
}
void text(Bytes& to, const char* value) { to.insert(to.end(), value, value + strlen(value)); }

// One text in one language, of 16-bit characters.
Bytes nameTag(const std::string& value) {
    Bytes tag;
    text(tag, "mluc");
    // The signature and these six numbers take 28 bytes, which is the offset given last: the text
    // follows directly. Its length is in bytes, two per letter.
    big(tag, {0, 1, 12, 'e' << 24 | 'n' << 16 | 'U' << 8 | 'S', uint32_t(2 * value.size()), 28});
    for (const char letter : value) {
        tag.push_back(0);
        tag.push_back(uint8_t(letter));
    }
    return tag;
}
// Coordinates are signed numbers with 16 bits of fraction: 0x10000 is 1.0, and 0xFFFFFFBB is
// slightly below zero.
Bytes colourTag(uint32_t x, uint32_t y, uint32_t z) {
    Bytes tag;
    text(tag, "XYZ ");
    big(tag, {0, x, y, z});
    return tag;
}

Bytes profileSegment(bool isDisplayP3) {
    Bytes curve;
    text(curve, "para");
    big(curve, {0, 3 << 16, 0x26666, 0xF2A7, 0xD59, 0x13D0, 0xA5B});
    const std::pair<const char*, Bytes> tags[] = {
        {"desc", nameTag(isDisplayP3 ? "Display P3" : "sRGB")},
        {"cprt", nameTag("none")},
        {"wtpt", colourTag(0xF6D6, 0x10000, 0xD32D)},
        {"rXYZ", isDisplayP3 ? colourTag(0x83DF, 0x3DBF, 0xFFFFFFBB) : colourTag(0x6FA2, 0x38F5, 0x390)},
        {"gXYZ", isDisplayP3 ? colourTag(0x4ABF, 0xB137, 0xAB9) : colourTag(0x6299, 0xB785, 0x18DA)},
        {"bXYZ", isDisplayP3 ? colourTag(0x2838, 0x110B, 0xC8B9) : colourTag(0x24A0, 0xF84, 0xB6CF)},
        {"rTRC", curve},
        {"gTRC", curve},
        {"bTRC", curve},
    };
    Bytes table, data;
    // Offsets count from the start of the profile: 128 bytes of header, 4 of count and 9 entries
    // of 12 put the first tag at 240.
    const uint32_t first = uint32_t(128 + 4 + 12 * std::size(tags));
    big(table, {uint32_t(std::size(tags))});
    for (const auto& [name, tag] : tags) {
        text(table, name);
        big(table, {uint32_t(first + data.size()), uint32_t(tag.size())});
        data.insert(data.end(), tag.begin(), tag.end());
        // Tags start at multiples of four, while the table keeps the unpadded size: a name of
        // three letters has 34 bytes and takes 36.
        data.resize((data.size() + 3) & ~size_t{3});
    }

    Bytes segment;
    text(segment, "ICC_PROFILE");
    // The zero ends the name, which text() leaves unterminated; then comes part 1 of 1.
    segment.insert(segment.end(), {0, 1, 1});
    const size_t start = segment.size();
    big(segment, {uint32_t(first + data.size()), 0, 0x04000000});
    text(segment, "mntrRGB XYZ ");
    big(segment, {2026 << 16 | 1, 1 << 16, 0});
    text(segment, "acsp");
    // Growing the vector fills the header fields in between with zeros. Positions are relative to
    // the profile's start, behind the segment's own 14 bytes.
    segment.resize(start + 68);
    big(segment, {0xF6D6, 0x10000, 0xD32D});
    segment.resize(start + 128);
    segment.insert(segment.end(), table.begin(), table.end());
    segment.insert(segment.end(), data.begin(), data.end());
    return segment;
}

// ---- the picture

// An encoder whose errors end in fail() instead of the process.
struct Encoder {
    Encoder() {
        info.err = jpeg_std_error(&errors);
        // libjpeg doesn't expect this handler to return, so it jumps to the point that encode has
        // set, finding the encoder through client_data.
        errors.error_exit = [](j_common_ptr common) { longjmp(static_cast<Encoder*>(common->client_data)->failed, 1); };
        info.client_data = this;
        jpeg_create_compress(&info);
        info.client_data = this;
    }
    ~Encoder() {
        jpeg_destroy_compress(&info);
        free(bytes);
    }

    jpeg_compress_struct info{};
    jpeg_error_mgr errors{};
    jmp_buf failed{};
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
};

// Rows of 8 bits, as long and as many as the encoder takes at once; the edge is repeated.
struct RowGroup {
    // The row length leaves room for whole blocks, and for luma, whole pairs of them: 100 samples
    // get 112, 97 also get 112. The pointers lead into memory, which must not be resized
    // afterwards.
    RowGroup(const Plane& source, int rows)
        : plane(source), width((source.width + 15) / 8 * 8), memory(size_t(width) * rows) {
        for (int i = 0; i < rows; ++i) pointers.push_back(&memory[size_t(i) * width]);
    }
    void fill(int first) {
        for (size_t i = 0; i < pointers.size(); ++i) {
            // Below the picture the last row repeats: with 100 rows, the group from 96 on uses row
            // 99 for everything after it.
            const uint16_t* const row = plane.row(std::min(first + int(i), plane.height - 1));
            // Rounds to the nearest 8-bit value. Without the limit, 0xFFC0 would become 0x100 and
            // wrap from white to 0.
            for (int x = 0; x < plane.width; ++x) pointers[i][x] = JSAMPLE(std::min(row[x] + 128, 0xFFFF) >> 8);
            std::fill(pointers[i] + plane.width, pointers[i] + width, pointers[i][plane.width - 1]);
        }
    }

    // Borrowed, so the image has to outlive the group. The width stands before the memory because
    // members are initialised in this order.
    const Plane& plane;
    const int width;
    std::vector<JSAMPLE> memory;
    std::vector<JSAMPROW> pointers;
};

void encode(Encoder& encoder, int quality, const Bytes& exif, const Bytes& profile, RowGroup& y, RowGroup& cb,
            RowGroup& cr) {
    jpeg_compress_struct& info = encoder.info;
    // A failure in the calls below lands here a second time. The jump runs no destructors, which
    // is why the row groups and segments belong to the caller.
    if (setjmp(encoder.failed) != 0) {
        encoder.size = 0;
        return;
    }
    jpeg_mem_dest(&info, &encoder.bytes, &encoder.size);
    info.image_width = JDIMENSION(y.plane.width);
    info.image_height = JDIMENSION(y.plane.height);
    info.input_components = 3;
    info.in_color_space = JCS_YCbCr;
    jpeg_set_defaults(&info);  // chroma of half the size each way
    jpeg_set_quality(&info, quality, TRUE);
    // Must follow jpeg_set_defaults, which switches it off again.
    info.raw_data_in = TRUE;
    jpeg_start_compress(&info, TRUE);
    // Markers have to come after the start and before the first rows.
    jpeg_write_marker(&info, JPEG_APP0 + 1, exif.data(), unsigned(exif.size()));
    jpeg_write_marker(&info, JPEG_APP0 + 2, profile.data(), unsigned(profile.size()));
    // A pass takes 16 rows of luma and 8 of each chroma plane, and the library moves next_scanline
    // on by 16. An image of 100 rows takes 7 passes.
    while (info.next_scanline < info.image_height) {
        y.fill(int(info.next_scanline));
        cb.fill(int(info.next_scanline / 2));
        cr.fill(int(info.next_scanline / 2));
        JSAMPARRAY planes[] = {y.pointers.data(), cb.pointers.data(), cr.pointers.data()};
        jpeg_write_raw_data(&info, planes, 2 * DCTSIZE);
    }
    jpeg_finish_compress(&info);
}

}  // namespace

size_t writeJpeg(const Image& image, const camera_metadata* metadata, bool isDisplayP3, std::span<uint8_t> to) {
    constexpr uint8_t kQuality = 95;
    // The type of kQuality also decides what valueOf reads: the tag holds a single byte.
    const int quality = std::clamp<int>(valueOf(metadata, ANDROID_JPEG_QUALITY, kQuality), 1, 100);
    const Bytes exif = exifSegment(image, metadata), profile = profileSegment(isDisplayP3);
    RowGroup y(image.y, 2 * DCTSIZE), cb(image.cb, DCTSIZE), cr(image.cr, DCTSIZE);
    Encoder encoder;
    encode(encoder, quality, exif, profile, y, cb, cr);
    // After a failed encoding the size is 0, so nothing is copied and the caller gets the same 0
    // as for a picture that doesn't fit.
    if (encoder.size > to.size()) return 0;
    std::copy_n(encoder.bytes, encoder.size, to.data());
    return encoder.size;
}

}  // namespace standin
