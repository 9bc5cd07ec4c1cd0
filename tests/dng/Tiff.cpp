// TIFF files byte by byte: fields, directories and the places of their data.

#include "dng/TiffWriter.h"

#include <gmock/gmock.h>

#include <numeric>
#include <string>

namespace {

using namespace android::vyn_img_utils;
using testing::ElementsAre;

using Bytes = std::vector<uint8_t>;

// Writes into memory and copies the bytes out, as the stream's array ends with this function.
Bytes fileOf(TiffWriter& writer, Endianness order, std::vector<const StripSource*> sources = {}) {
    ByteArrayOutput out;
    EXPECT_EQ(0, writer.write(&out, sources, order));
    return Bytes(out.getArray(), out.getArray() + out.getSize());
}
// Reads little-endian numbers only. The cast keeps a top byte of 0x80 or more from being shifted
// into the sign of an int, and at() throws if an offset leads out of the file.
uint32_t numberAt(const Bytes& file, size_t at) {
    return file.at(at) | file.at(at + 1) << 8 | file.at(at + 2) << 16 | uint32_t(file.at(at + 3)) << 24;
}

TEST(Tiff, ValuesStandInTheFieldOrBehindTheDirectory) {
    TiffWriter writer;
    ASSERT_EQ(0, writer.addIfd(0));
    const uint16_t orientation = 6, bits[] = {1, 2, 3};
    const uint32_t resolution[] = {72, 1};
    const uint8_t text[] = "abcd", opcodes[] = {1, 2, 3, 4, 5};
    // The fields are added out of order on purpose: the directory has to list them by ascending
    // tag number, from 0x0102 to 0xC741.
    EXPECT_EQ(0, writer.addEntry(tag::XResolution, 1, resolution, 0));
    EXPECT_EQ(0, writer.addEntry(tag::Orientation, 1, &orientation, 0));
    EXPECT_EQ(0, writer.addEntry(tag::BitsPerSample, 3, bits, 0));
    // The count of 5 includes the zero that ends the text.
    EXPECT_EQ(0, writer.addEntry(tag::Make, 5, text, 0));
    EXPECT_EQ(0, writer.addEntry(tag::OpcodeList2, 5, opcodes, 0));
    // Header, field count, five fields of 12 bytes and the link to the next directory take 8 + 2 +
    // 60 + 4 = 74 bytes, filled up to 76. Longer values follow at multiples of 4: 6 bytes at 76, 5
    // at 84, 8 at 92 and 5 at 100. The orientation needs only 2 bytes and stands in its field.
    const Bytes expected{'I',  'I',  42, 0, 8, 0, 0, 0, 5,   0,            // the first directory and its fields
                         0x02, 0x01, 3,  0, 3, 0, 0, 0, 76,  0,   0,   0,  //
                         0x0F, 0x01, 2,  0, 5, 0, 0, 0, 84,  0,   0,   0,  //
                         0x12, 0x01, 3,  0, 1, 0, 0, 0, 6,   0,   0,   0,  //
                         0x1A, 0x01, 5,  0, 1, 0, 0, 0, 92,  0,   0,   0,  //
                         0x41, 0xC7, 7,  0, 5, 0, 0, 0, 100, 0,   0,   0,  //
                         0,    0,    0,  0, 0, 0,                          // no next one
                         1,    0,    2,  0, 3, 0, 0, 0, 'a', 'b', 'c', 'd', 0, 0, 0, 0,  //
                         72,   0,    0,  0, 1, 0, 0, 0, 1,   2,   3,   4,   5, 0, 0, 0};
    EXPECT_EQ(expected, fileOf(writer, Endianness::LITTLE));
    const Bytes big = fileOf(writer, Endianness::BIG);
    // These 22 bytes are the header, the field count and the first field. The offset is again 76,
    // so the byte order changes the numbers but not the layout.
    EXPECT_THAT(Bytes(big.begin(), big.begin() + 22),
                ElementsAre('M', 'M', 0, 42, 0, 0, 0, 8, 0, 5, 1, 2, 0, 3, 0, 0, 0, 3, 0, 0, 0, 76));
    // The last value starts at 100, and its 5 bytes are filled up to 8.
    EXPECT_EQ(100u + 8, big.size());
    EXPECT_EQ(big.size(), writer.getTotalSize());
}

TEST(Tiff, DirectoriesHangFromTheirParent) {
    TiffWriter writer;
    const uint32_t width = 7;
    ASSERT_EQ(0, writer.addIfd(0));
    for (const uint32_t ifd : {1, 2}) {
        ASSERT_EQ(0, writer.addSubIfd(0, ifd, SubIfdType::SUBIFD));
        ASSERT_EQ(0, writer.addEntry(tag::ImageWidth, 1, &width, ifd));
    }
    ASSERT_EQ(0, writer.addSubIfd(0, 3, SubIfdType::GPSINFO));
    ASSERT_EQ(0, writer.addEntry(tag::ImageWidth, 1, &width, 3));
    // This and the next three calls are refused for a second GPS directory, a number already
    // taken, a parent that doesn't exist and a kind that isn't known.
    EXPECT_EQ(BAD_VALUE, writer.addSubIfd(0, 4, SubIfdType::GPSINFO)) << "one is enough";
    EXPECT_EQ(BAD_VALUE, writer.addSubIfd(0, 1, SubIfdType::SUBIFD));
    EXPECT_EQ(BAD_VALUE, writer.addSubIfd(9, 4, SubIfdType::SUBIFD));
    EXPECT_EQ(BAD_VALUE, writer.addSubIfd(0, 4, SubIfdType(3)));
    // A refused call must leave no half-made directory behind.
    EXPECT_FALSE(writer.hasIfd(4));

    const Bytes file = fileOf(writer, Endianness::LITTLE);
    // A field's value stands 8 bytes into it, after tag, type and count. The two sub-directories
    // need two offsets, which don't fit into 4 bytes, so their field (0x014A, sorted first) leads
    // to a table. The single GPS offset stands in the second field itself.
    const size_t table = numberAt(file, 8 + 2 + 8), gps = numberAt(file, 8 + 2 + 12 + 8);
    for (const size_t ifd : {size_t(numberAt(file, table)), size_t(numberAt(file, table + 4)), gps}) {
        // The low byte of the field count: each directory holds just its width, whose value is 2 +
        // 8 bytes further on.
        EXPECT_EQ(1, file.at(ifd));
        EXPECT_EQ(width, numberAt(file, ifd + 2 + 8));
    }
}

// Two images, one of them with rows that are longer than the image.
TEST(Tiff, PixelsFollowInStrips) {
    constexpr uint32_t kWide = 1500, kHigh = 7;
    Bytes pixels(kWide * 2 * kHigh), rows(10 * 3);
    // The bytes wrap round after 255. As 3000 is no multiple of 256, neighbouring rows differ and
    // a misplaced strip is noticed.
    std::iota(pixels.begin(), pixels.end(), 0);
    std::iota(rows.begin(), rows.end(), 100);
    TiffWriter writer;
    // Gives the status of addStrip(), which needs size, samples and bits to divide the image and
    // must refuse before they are there.
    const auto addImage = [&](uint32_t ifd, uint32_t width, uint32_t height, uint16_t bits) {
        const uint16_t samples = 1;
        EXPECT_EQ(0, writer.addIfd(ifd));
        EXPECT_EQ(BAD_VALUE, writer.addStrip(ifd)) << "without a size";
        EXPECT_EQ(0, writer.addEntry(tag::ImageWidth, 1, &width, ifd));
        EXPECT_EQ(0, writer.addEntry(tag::ImageLength, 1, &height, ifd));
        EXPECT_EQ(0, writer.addEntry(tag::SamplesPerPixel, 1, &samples, ifd));
        EXPECT_EQ(0, writer.addEntry(tag::BitsPerSample, 1, &bits, ifd));
        return writer.addStrip(ifd);
    };
    EXPECT_EQ(0, addImage(0, 7, 3, 8));
    EXPECT_EQ(0, addImage(1, kWide, kHigh, 16));
    // The first argument ties the source to its directory. Rows lie 10 bytes apart but only 7
    // belong to the image, so 107 to 109 must be missing from the file.
    const android::DirectStripSource small(0, rows.data(), {7, 3, 1, 10, 0, 1, 1});
    const android::DirectStripSource large(1, pixels.data(), {kWide, kHigh, 2, kWide * 2, 0, 2, 1});
    const Bytes file = fileOf(writer, Endianness::LITTLE, {&large, &small});  // in any order

    const auto values = [&](uint16_t tag, uint32_t ifd) {
        const auto entry = writer.getEntry(tag, ifd);
        const uint32_t* first = entry->getData<uint32_t>();
        return std::vector<uint32_t>(first, first + entry->getCount());
    };
    // Directories and their values end here, and the pixels begin.
    const uint32_t start = writer.getTotalSize();
    EXPECT_THAT(values(tag::StripOffsets, 0), ElementsAre(start));
    EXPECT_THAT(values(tag::RowsPerStrip, 1), ElementsAre(2));
    // A row has 1500 * 2 = 3000 bytes. With two rows to a strip, 7 rows make three strips of 6000
    // bytes and a last one of 3000.
    EXPECT_THAT(values(tag::StripByteCounts, 1), ElementsAre(6000, 6000, 6000, 3000));
    // The small image has 7 * 3 = 21 bytes, filled up to 24, hence the first offset. The strips
    // then follow without gaps.
    EXPECT_THAT(values(tag::StripOffsets, 1), ElementsAre(start + 24, start + 6024, start + 12024, start + 18024));
    EXPECT_THAT(Bytes(&file[start], &file[start + 24]),
                ElementsAre(100, 101, 102, 103, 104, 105, 106, 110, 111, 112, 113, 114, 115, 116, 120, 121, 122, 123,
                            124, 125, 126, 0, 0, 0));
    EXPECT_EQ(pixels, Bytes(file.begin() + start + 24, file.end()));
    EXPECT_EQ(file.size(), writer.getFileSize());

    ByteArrayOutput out;
    const StripSource* one[] = {&small};
    EXPECT_EQ(BAD_VALUE, writer.write(&out, one, Endianness::LITTLE)) << "an image lacks its pixels";
    // The lack is noticed before anything is written, so the output stays empty.
    EXPECT_EQ(0u, out.getSize());
    // 32769 samples of 2 bytes make 65538, just above the limit of 65536.
    EXPECT_EQ(BAD_VALUE, addImage(2, 32'769, 1, 16)) << "rows of more than 64 KiB";
    EXPECT_EQ(BAD_VALUE, addImage(3, 10, 1, 12));
}

TEST(Tiff, FieldsThatNoReaderWouldUnderstandAreRefused) {
    TiffWriter writer;
    ASSERT_EQ(0, writer.addIfd(0));
    EXPECT_EQ(BAD_VALUE, writer.addIfd(0));
    const uint32_t values[] = {1, 2};
    const uint16_t narrow = 1;
    // The usual tables don't have this number; the next test brings its own definition of it.
    EXPECT_EQ(TiffWriter::NO_SUCH_TAG, writer.addEntry(0x9004, 1, values, 0));
    EXPECT_EQ(BAD_VALUE, writer.addEntry(tag::ImageWidth, 2, values, 0));
    EXPECT_EQ(BAD_VALUE, writer.addEntry(tag::StripOffsets, 0, values, 0));
    // The type is taken from the pointer, and 16-bit values are not widened for a field that is
    // defined with 32 bits.
    EXPECT_EQ(TiffWriter::BAD_TYPE, writer.addEntry(tag::ImageWidth, 1, &narrow, 0));
    // A null pointer carries no type, so the template argument has to be named.
    EXPECT_EQ(TiffWriter::BAD_TYPE, writer.addEntry<uint32_t>(tag::ImageWidth, 1, nullptr, 0));
    EXPECT_EQ(TiffWriter::NO_SUCH_IFD, writer.addEntry(tag::ImageWidth, 1, values, 5));
    ByteArrayOutput out;
    // Directory 0 is still there, but all its fields were refused.
    EXPECT_EQ(BAD_VALUE, writer.write(&out, Endianness::LITTLE)) << "an empty directory";
}

TEST(Tiff, AWriterMayKnowFieldsOfItsOwn) {
    constexpr TagDefinition own[] = {{0x9004, "Own", TagType::SHORT, 2, Endianness::UNDEFINED},
                                     {tag::Make, "OwnMake", TagType::ASCII, 0, Endianness::UNDEFINED}};
    // Tables are searched in the order given, so an own definition hides the usual one with the
    // same number, while other tags such as Model are still found in kDngTags.
    TiffWriter writer({own, kDngTags});
    const uint16_t values[] = {1, 2};
    ASSERT_EQ(0, writer.addIfd(0));
    EXPECT_EQ(0, writer.addEntry(0x9004, 2, values, 0));
    EXPECT_EQ(TagType::SHORT, writer.getDefaultType(0x9004));
    EXPECT_EQ(2u, writer.getDefaultCount(0x9004));
    EXPECT_STREQ("OwnMake", writer.getTagName(tag::Make)) << "the first table decides";
    EXPECT_STREQ("Model", writer.getTagName(tag::Model));
    EXPECT_FALSE(writer.checkIfDefined(0x9005));
    EXPECT_EQ(nullptr, writer.getTagName(0x9005));

    const auto ifd = std::make_shared<TiffIfd>(7);
    std::shared_ptr<const TiffEntry> entry;
    // A GPS field points to one directory, so two are refused. Model holds text and can't point to
    // a directory at all.
    EXPECT_EQ(BAD_VALUE, writer.buildEntry(tag::GPSInfo, {ifd, ifd}, entry));
    EXPECT_EQ(TiffWriter::BAD_TYPE, writer.buildEntry(tag::Model, {ifd}, entry));
    ASSERT_EQ(0, writer.buildEntry(tag::GPSInfo, {ifd}, entry));
    // The entry counts the directory it points to as part of its own size.
    EXPECT_EQ(ifd->getSize(), entry->getSize());
}

TEST(Tiff, StreamsStopAtTheEndOfTheirMemory) {
    uint8_t memory[10], read[10];
    const Bytes source(12, 5);
    android::BufferOutputStream out(memory, sizeof(memory));
    // Ten of the 12 bytes fit. They are written before the failure is reported, as the position
    // shows, so a failed write may still have changed the memory.
    EXPECT_EQ(BAD_VALUE, out.write(source.data(), 0, 12));
    EXPECT_EQ(10u, out.getPosition());
    EXPECT_EQ(BAD_VALUE, out.write(source.data(), 0, 1));
    android::BufferInputStream in(memory, sizeof(memory));
    EXPECT_EQ(0, in.skip(4));
    EXPECT_EQ(4, in.read(read, 0, 4));
    // Only 2 bytes are left after 4 skipped and 4 read, and a short read counts as a failure.
    EXPECT_EQ(NOT_ENOUGH_DATA, in.read(read, 0, 4));
    // Even one byte is refused now, though 2 were left before the failed read: that read has used
    // them up.
    EXPECT_EQ(NOT_ENOUGH_DATA, in.skip(1));
}

}  // namespace
