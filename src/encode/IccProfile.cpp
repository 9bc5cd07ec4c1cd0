/*
 * Builds a Display P3 colour profile at compile time, writes a profile into a JPEG as an APP2
 * segment, and turns NV12 pixels into RGB. The profile's numbers stay in the machine's order until
 * writeICCProfile copies them out field by field, while tagData is big-endian from the start;
 * ProfileBytes does the writing in both places. The offsets in kTagTable and the order and padding
 * of tagData describe the same layout, so they must change together.
 */
#include "encode/IccProfile.h"

#include "encode/JpegExif.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstdio>  // jpeglib.h needs it
#include <cstring>
#include <string_view>

#include <jpeglib.h>

namespace android {
namespace {

// "desc" gives 0x64657363. The casts to uint8_t keep a character above 127 from spreading its sign
// over the higher bytes.
constexpr uint32_t signature(const char (&text)[5]) {
    return uint32_t{static_cast<uint8_t>(text[0])} << 24 | static_cast<uint8_t>(text[1]) << 16 |
           static_cast<uint8_t>(text[2]) << 8 | static_cast<uint8_t>(text[3]);
}

// Writes bytes in a profile's order.
class ProfileBytes {
public:
    constexpr explicit ProfileBytes(uint8_t* to) : mTo(to) {}
    // 252 becomes 00 00 00 FC on any machine. The end isn't checked, so the target must have room
    // for all that is written.
    constexpr void number(uint32_t value) {
        for (const int shift : {24, 16, 8, 0}) *mTo++ = static_cast<uint8_t>(value >> shift);
    }
    constexpr void numbers(std::initializer_list<uint32_t> values) {
        for (const uint32_t value : values) number(value);
    }
    constexpr void bytes(const uint8_t* from, uint32_t size) { mTo = std::copy_n(from, size, mTo); }
    constexpr void text(std::string_view value) { mTo = std::copy(value.begin(), value.end(), mTo); }
    constexpr void zeros(uint32_t size) { mTo = std::fill_n(mTo, size, uint8_t{0}); }

private:
    uint8_t* mTo;
};

// The header of 128 bytes, the tag count of 4 and ten tags of 12 bytes make 252.
constexpr uint32_t kFirstTagOffset = 252;
// Offsets are multiples of four and sizes leave out the padding: desc ends at 252 + 101 = 353, so
// cprt starts at 356. In the data chad comes last and ends at 504 + 44 = 548, the size of the
// struct.
constexpr VYNIccData::Tag kTagTable[VYNIccData::kTags] = {
    {signature("desc"), kFirstTagOffset, 101},
    {signature("cprt"), 356, 35},
    {signature("wtpt"), 392, 20},
    {signature("rXYZ"), 412, 20},
    {signature("gXYZ"), 432, 20},
    {signature("bXYZ"), 452, 20},
    {signature("rTRC"), 472, 32},
    {signature("chad"), 504, 44},
    {signature("bTRC"), 472, 32},  // one curve for all three
    {signature("gTRC"), 472, 32},
};

constexpr VYNIccData displayP3() {
    VYNIccData icc{};
    icc.size = sizeof(VYNIccData);
    icc.version = 0x04000000;
    icc.deviceClass = signature("mntr");
    icc.colorSpace = signature("RGB ");
    icc.connectionSpace = signature("XYZ ");
    // Each number packs two 16-bit fields: year and month, day and hour, minute and second.
    ProfileBytes(icc.created).numbers({2018 << 16 | 6, 24 << 16 | 13, 22 << 16 | 32});
    icc.fileSignature = signature("acsp");
    ProfileBytes(icc.illuminant).numbers({0xF6D6, 0x10000, 0xD32D});  // D50
    icc.creator = signature("PCTL");

    ProfileBytes data(icc.tagData);
    constexpr std::string_view kName("Display P3\0", 11), kNotice("Copyright 2018 by Pictral.\0", 27);
    data.numbers({signature("desc"), 0, kName.size()});
    data.text(kName);
    // These are 81 zeros: 78 fill the tag up to its 101 bytes and 3 lead on to offset 356.
    data.zeros(101 - 12 - kName.size() + 3);  // no name in other alphabets
    data.numbers({signature("text"), 0});
    data.text(kNotice);
    data.zeros(1);
    data.numbers({signature("XYZ "), 0, 0xF351, 0x10000, 0x116CC});  // white: D65
    // Fixed point with 16 fraction bits, negatives in two's complement: 0xFFFFFFBB is -69 / 65536,
    // about -0.001.
    data.numbers({signature("XYZ "), 0, 0x83DF, 0x3DBF, 0xFFFFFFBB});
    data.numbers({signature("XYZ "), 0, 0x4ABF, 0xB137, 0xAB9});
    data.numbers({signature("XYZ "), 0, 0x2838, 0x110B, 0xC8B9});
    data.numbers({signature("para"), 0, 3 << 16, 0x26666, 0xF2A7, 0xD59, 0x13D0, 0xA5B});  // the curve of sRGB
    data.numbers(
        {signature("sf32"), 0, 0x10C42, 0x5DE, 0xFFFFF326, 0x793, 0xFD90, 0xFFFFFBA2, 0xFFFFFDA3, 0x3DC, 0xC06E});
    return icc;
}

}  // namespace

constexpr VYNIccData kDisplayP3Profile = displayP3();

int writeICCProfile(jpeg_compress_struct* cinfo, VYNIccData* profile) {
    // This changes the caller's profile, so kDisplayP3Profile has to be passed as a modifiable
    // copy.
    profile->tagCount = VYNIccData::kTags;
    std::copy(std::begin(kTagTable), std::end(kTagTable), profile->tags);

    constexpr std::string_view kHead("ICC_PROFILE\0\1\1", 14);  // the first of one part
    uint8_t segment[kHead.size() + sizeof(VYNIccData)];
    ProfileBytes out(segment);
    out.text(kHead);
    out.numbers({profile->size, profile->preferredCmm, profile->version, profile->deviceClass, profile->colorSpace,
                 profile->connectionSpace});
    out.bytes(profile->created, sizeof(profile->created));
    out.numbers({profile->fileSignature, profile->platform, profile->flags, profile->manufacturer, profile->model});
    out.bytes(profile->attributes, sizeof(profile->attributes));
    out.number(profile->renderingIntent);
    out.bytes(profile->illuminant, sizeof(profile->illuminant));
    out.number(profile->creator);
    out.bytes(profile->id, sizeof(profile->id));
    out.zeros(sizeof(profile->reserved));
    out.number(profile->tagCount);
    for (const VYNIccData::Tag& tag : profile->tags) out.numbers({tag.signature, tag.offset, tag.size});
    out.bytes(profile->tagData, sizeof(profile->tagData));

    VYN_LOGI(SW_JPEG, "writeICCProfile, write exif_data JPEG_APP2  offset:%d", static_cast<int>(sizeof(segment)));
    jpeg_write_marker(cinfo, JPEG_APP0 + 2, segment, sizeof(segment));
    return 0;
}

unsigned char* nv12_to_rgb(unsigned char* dst, const unsigned char* src, int width, int height, int extraRows,
                           int extraColumns) {
    const ptrdiff_t stride = ptrdiff_t{width} + extraColumns;
    const unsigned char* const chroma = src + (ptrdiff_t{height} + extraRows) * stride;
    // Takes back the factor of 128 in the sums below: Y 100, U 128 and V 138 give a red of (12800
    // + 1760) >> 7 = 113.
    const auto level = [](int value) { return static_cast<unsigned char>(std::clamp(value >> 7, 0, 255)); };
    for (int row = 0; row < height; ++row) {
        for (int x = 0; x < width; ++x) {
            // Four pixels share a pair: row 5, x 7 reads bytes 6 and 7 of chroma row 2.
            const unsigned char* const pair = chroma + row / 2 * stride + x / 2 * 2;
            const int y = 128 * src[row * stride + x], u = pair[0] - 128, v = pair[1] - 128;
            *dst++ = level(y + 176 * v);
            *dst++ = level(y - 43 * u - 89 * v);
            *dst++ = level(y + 222 * u);
        }
    }
    return dst;
}

}  // namespace android
