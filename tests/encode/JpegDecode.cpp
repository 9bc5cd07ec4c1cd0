/*
 * Encodes pictures whose samples are known by formula, decodes them to NV21 and compares each
 * pixel. The decoder works on slots: the JPEG comes in slot 0, and after success it lies in slot 1
 * with the picture in slot 0. Other tests build Exif blocks with libexif and read them back as
 * parameters, which are texts. The last one derives the angle of a picture from a configured
 * table, its Exif orientation or its shape.
 */
#include "encode/JpegDecode.h"
#include "encode/Ramps.h"

#include "base/VYNJsonParser.h"

#include "standin.h"

// The entry point of the fuzzer gets another name, so that it can be called here like a plain
// function on stored files.
#define LLVMFuzzerTestOneInput fuzzJpeg
#include "fuzz/JpegFuzzer.cc"
#undef LLVMFuzzerTestOneInput
#include "fuzz/Replay.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>
#include <vector>

#include <jpeglib.h>
#include <libexif/exif-data.h>

namespace {

using namespace ramps;

struct Tag {
    ExifIfd directory;
    ExifTag tag;
    // Written as a 16-bit number whatever the tag, so it must fit into two bytes.
    int value;
};
Bytes exifOf(ExifByteOrder order, std::initializer_list<Tag> tags) {
    ExifData* exif = exif_data_new();
    exif_data_set_byte_order(exif, order);
    for (const Tag& tag : tags) {
        ExifEntry* entry = exif_entry_new();
        // The entry must be in its directory before it is initialized: libexif takes the byte
        // order from there and does nothing without it.
        exif_content_add_entry(exif->ifd[tag.directory], entry);
        exif_entry_initialize(entry, tag.tag);
        if (!entry->data) {  // libexif knows no default for it
            entry->tag = tag.tag;
            entry->format = EXIF_FORMAT_SHORT;
            entry->components = 1;
            entry->size = 2;
            // Comes from calloc because libexif releases it with free.
            entry->data = static_cast<unsigned char*>(calloc(1, 2));
        }
        exif_set_short(entry->data, order, tag.value);
        // The directory holds its own reference, so the entry lives on until the Exif data goes.
        exif_entry_unref(entry);
    }
    unsigned char* block = nullptr;
    unsigned size = 0;
    // libexif allocates the block and the caller frees it. It begins with the "Exif" header, ready
    // to be the content of a segment.
    exif_data_save_data(exif, &block, &size);
    Bytes bytes(block, block + size);
    free(block);
    exif_data_unref(exif);
    return bytes;
}

class JpegDecode : public testing::Test {
protected:
    JpegDecode() { data.pParamsHolder = VYN_NEW(VYNParamsHolderImpl); }

    AHardwareBuffer* input(const Bytes& jpeg) {
        AHardwareBuffer*& buffer = data.vynInputBuff[0].imageBuffer;
        VYN_BUFFER_RELEASE(buffer);
        // The buffer is 100 bytes longer than the JPEG, so a decoder has to cope with bytes behind
        // its end.
        EXPECT_EQ(0, camVynBufferAllocate(jpeg.size() + 100, 1, 33, &buffer, 0x33, nullptr));
        const PlaneLock lock(buffer, kLockReadWrite);
        memcpy(lock.planes.planes[0].data, jpeg.data(), jpeg.size());
        // The slot still owns the buffer; the pointer is for comparison and is valid until the
        // slot is filled anew.
        return buffer;
    }
    std::string param(const char* key) { return data.pParamsHolder->get(key); }

    PictralData data;
};

TEST_F(JpegDecode, GivesTheSamePixelsAsNv21) {
    // Sizes of 33 x 17 end in a chroma pair for a single column and row. The others vary the
    // subsampling, the order of the scans and the colour space.
    const Picture pictures[] = {
        {64, 32},
        {52, 40},
        {33, 17},
        {52, 40, 2, 2, JCS_YCbCr, true},
        {52, 40, 1, 1},
        {33, 17, 2, 1},
        {33, 17, 1, 1, JCS_GRAYSCALE},
        {33, 17, 1, 1, JCS_RGB},
    };
    for (const Picture& picture : pictures) {
        SCOPED_TRACE(testing::Message() << picture.width << "x" << picture.height << ", " << picture.across << "x"
                                        << picture.down << ", colours " << picture.colors);
        AHardwareBuffer* jpeg = input(picture.encode());
        ASSERT_EQ(0, swJpegToNv21(&data));
        EXPECT_EQ(jpeg, data.vynInputBuff[1].imageBuffer);

        const PlaneLock lock(data.vynInputBuff[0].imageBuffer, kLockReadWrite);
        ASSERT_TRUE(lock);
        const VynBufferPlanes& image = lock.planes;
        EXPECT_EQ(17u, image.format);
        ASSERT_EQ(picture.width, int(image.width));
        ASSERT_EQ(picture.height, int(image.height));
        // Only the largest error is kept, so a bad picture fails once and not for thousands of
        // pixels.
        int worst = 0;
        const auto compare = [&](int component, int x, int y, int is) {
            const int red = sample(0, x, y), green = sample(1, x, y), blue = sample(2, x, y);
            const double luma = 0.299 * red + 0.587 * green + 0.114 * blue;
            // For an RGB file the samples are colours, so the wanted values are computed with the
            // BT.601 weights: 1.772 is 2 * (1 - 0.114) and 1.402 is 2 * (1 - 0.299). Grey files
            // must give 128 for chroma.
            const double ofRgb[] = {luma, 128 + (blue - luma) / 1.772, 128 + (red - luma) / 1.402};
            const int want = picture.colors == JCS_RGB                      ? std::lround(ofRgb[component])
                             : component && picture.colors == JCS_GRAYSCALE ? 128
                                                                            : sample(component, x, y);
            worst = std::max(worst, std::abs(want - is));
        };
        for (int y = 0; y < picture.height; ++y) {
            for (int x = 0; x < picture.width; ++x) {
                compare(0, x, y, image.planes[0].data[y * image.planes[0].rowStride + x]);
                // One pair serves 2 x 2 pixels: column 5 in row 3 reads bytes 4 and 5 of chroma
                // row 1. NV21 puts Cr first, hence component 2 before 1.
                const uint8_t* pair = image.planes[1].data + y / 2 * image.planes[1].rowStride + x / 2 * 2;
                compare(2, x, y, pair[0]);
                compare(1, x, y, pair[1]);
            }
        }
        EXPECT_LE(worst, 4);
    }
}

TEST_F(JpegDecode, LeavesWhatItCannotDecode) {
    const Bytes whole = Picture{64, 64}.encode();
    Bytes noHeight = whole;
    // Behind the marker FF C0 come two bytes of length and one of precision, so the height is at 5
    // and 6.
    for (size_t i = 0; i + 6 < noHeight.size(); ++i)
        if (noHeight[i] == 0xff && noHeight[i + 1] == 0xc0) noHeight[i + 5] = noHeight[i + 6] = 0;
    // Bytes that are no JPEG, a picture without height, and a valid JPEG in a colour space that is
    // not converted.
    const Bytes cases[] = {Bytes(500, 7), noHeight, Picture{64, 64, 1, 1, JCS_CMYK}.encode()};
    for (const Bytes& jpeg : cases) {
        AHardwareBuffer* buffer = input(jpeg);
        EXPECT_NE(0, swJpegToNv21(&data));
        EXPECT_EQ(buffer, data.vynInputBuff[0].imageBuffer);
        EXPECT_EQ(nullptr, data.vynInputBuff[1].imageBuffer);
        // Just the input is alive, so no half-made picture was left behind.
        EXPECT_EQ(1u, standin::liveBuffers());
    }
    EXPECT_TRUE(decodeJpeg(whole.data(), whole.size()));
    // Each cut file is refused, even if just the last few bytes are missing.
    for (size_t size = 0; size < whole.size(); size += 7) EXPECT_FALSE(decodeJpeg(whole.data(), size)) << size;
    EXPECT_GT(replay(DATA_DIR "/data/jpeg", fuzzJpeg), 0);
    // The same bytes were decoded above, so only the failed allocation can be the cause now.
    standin::failAllocations(0, 1);
    EXPECT_FALSE(decodeJpeg(whole.data(), whole.size()));
}

TEST_F(JpegDecode, ReadsTheExifData) {
    Picture picture{64, 32};
    // Both byte orders occur in files, and a reader with a fixed one would get 0x0600 for 6.
    for (const ExifByteOrder order : {EXIF_BYTE_ORDER_INTEL, EXIF_BYTE_ORDER_MOTOROLA}) {
        picture.exif = exifOf(order, {{EXIF_IFD_0, EXIF_TAG_ORIENTATION, 6},
                                      {EXIF_IFD_EXIF, EXIF_TAG_FLASH, 0x19},
                                      {EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS, 640}});
        const Bytes jpeg = picture.encode();
        AHardwareBuffer* buffer = input(jpeg);
        EXPECT_EQ(0, getOrientationFromExif(&data));
        EXPECT_EQ("6", param("jpeg_exif_tag_orientation"));
        decodeInfoFromExif(buffer, jpeg.size(), data.pParamsHolder);
        // 0x19 as a decimal text.
        EXPECT_EQ("25", param("flash_status"));

        data.codecSize = jpeg.size();
        data.pParamsHolder->set("group_photo_on_off", 0);
        fillGroupInfoFromExif(buffer, &data);  // neither a group photo nor a record
        // The call before had to cope with a missing record. In the second round the record of the
        // first is still there.
        if (!data.groupInfo) data.groupInfo = VYN_NEW(GroupPhotoInfo);
        // A value the picture does not have: it must stay while the group photo is off and give
        // way to 640 once it is on.
        data.groupInfo->iso = 1;
        fillGroupInfoFromExif(buffer, &data);
        EXPECT_EQ(1u, data.groupInfo->iso);
        data.pParamsHolder->set("group_photo_on_off", 1);
        fillGroupInfoFromExif(buffer, &data);
        EXPECT_EQ(640u, data.groupInfo->iso);
    }
    Bytes commented = picture.encode();
    // A comment segment of length 6, its own two bytes and four of text. It is put before the Exif
    // segment, so the reader must skip what it does not look for.
    constexpr uint8_t kComment[] = {0xFF, 0xFE, 0, 6, 'c', 'a', 't', 0};
    commented.insert(commented.begin() + 2, std::begin(kComment), std::end(kComment));
    EXPECT_EQ(6, getOrientationFromExifRaw(commented.data(), commented.size()));
    picture.exif.clear();
    const Bytes plain = picture.encode();
    // Without Exif data the flash status must become 0 and not stay at the 25 of the picture
    // before.
    decodeInfoFromExif(input(plain), plain.size(), data.pParamsHolder);
    EXPECT_EQ("0", param("flash_status"));
    EXPECT_EQ(0, getOrientationFromExifRaw(plain.data(), plain.size()));
}

TEST_F(JpegDecode, TurnsThePictureAsItsApplicationNeeds) {
    const standin::Phone phone;
    const auto configure = [&phone](const std::string& texts) {
        phone.file("/odm/etc/camera/config/kelmar_camera_vyn_config",
                   R"({"com.kelmar.vyn.singleJpeg.orientation": {"type": "string", "value": [)" + texts + "]}}");
        const json_file_info file{"/odm/etc/camera/config/", "kelmar_camera_vyn_config"};
        ASSERT_EQ(0, VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY));
    };
    // Sets all three inputs anew, so no call depends on the one before. The shape comes from the
    // picture decoded last.
    const auto angle = [this](const char* package, int apiLevel, int exifOrientation) {
        data.pParamsHolder->set("package_name", std::string(package));
        data.pParamsHolder->set("camera_api_level", apiLevel);
        data.pParamsHolder->set("jpeg_exif_tag_orientation", exifOrientation);
        parseJpegRealOrientation(&data);
        return param("jpeg_real_orientation");
    };
    // 64 x 32 lies across, which decides the angle wherever neither table nor Exif does.
    input(Picture{64, 32}.encode());
    ASSERT_EQ(0, swJpegToNv21(&data));

    // A flat list of triples: package, API level, angle. Both package and level must match.
    configure(R"("org.chat", "1", "180", "org.chat", "2", "90", "org.notes", "1", "0")");
    EXPECT_EQ("180", angle("org.chat", 1, 0));
    // The table wins over Exif, whose orientation 3 would give 180.
    EXPECT_EQ("90", angle("org.chat", 2, 3));
    EXPECT_EQ("0", angle("org.notes", 1, 0));
    // The start of a listed name is no match.
    EXPECT_EQ("270", angle("org.ch", 1, 0)) << "lies across";
    EXPECT_EQ("270", angle("org.chat", 3, 0));
    // Level 2 without an entry goes by Exif, even with orientation 0, whereas levels 1 and 3 above
    // went by shape. Only 3, 6 and 8 turn the picture; mirrored and unknown values give 0.
    const std::pair<int, const char*> byExif[] = {{0, "0"}, {1, "0"},  {2, "0"}, {3, "180"}, {4, "0"},
                                                  {5, "0"}, {6, "90"}, {7, "0"}, {8, "270"}, {9, "0"}};
    for (const auto& [orientation, want] : byExif) EXPECT_EQ(want, angle("org.notes", 2, orientation)) << orientation;

    // Four texts are one triple and a rest. Even the complete triple is then ignored, so the shape
    // decides.
    configure(R"("org.chat", "1", "180", "org.notes")");
    EXPECT_EQ("270", angle("org.chat", 1, 0)) << "a table with a part of a triple is not used";

    input(Picture{32, 64}.encode());
    ASSERT_EQ(0, swJpegToNv21(&data));
    EXPECT_EQ("0", angle("org.chat", 1, 0)) << "stands upright";
}

}  // namespace
