/*
 * Checks that rewriting the EXIF data of a finished JPEG changes that data and leaves the picture
 * alone. A test typically encodes a small image, splits it into segments, alters some, joins them
 * and puts the bytes into a buffer, where the rewriting works in place. The result is split again
 * and compared without the segments that may change. The buffer's spare room and data.codecSize
 * limit what can be added, so put() comes first whenever a fresh file is needed.
 */
#include "ExifTest.h"

// Renames the fuzzer's entry point while its source is included, so that the last test can hand it
// to replay() as an ordinary function.
#define LLVMFuzzerTestOneInput fuzzExif
#include "fuzz/ExifFuzzer.cc"
#undef LLVMFuzzerTestOneInput
#include "fuzz/Replay.h"

#include <algorithm>

namespace {

using Segments = std::vector<Segment>;

// Puts a split file together again. The first segment gets a marker but no length, those between
// get both, and the last is copied bare, because its content is everything from the scan on.
Bytes joined(const Segments& segments) {
    Bytes jpeg;
    for (size_t i = 0; i < segments.size(); ++i) {
        const auto& [marker, content] = segments[i];
        if (i + 1 < segments.size()) jpeg.insert(jpeg.end(), {0xFF, uint8_t(marker)});
        if (i > 0 && i + 1 < segments.size()) {
            // The length counts its own two bytes, so content of 65'533 bytes gives 65'535, the
            // most that two bytes can hold.
            const size_t length = content.size() + 2;
            jpeg.insert(jpeg.end(), {uint8_t(length >> 8), uint8_t(length)});
        }
        jpeg.insert(jpeg.end(), content.begin(), content.end());
    }
    return jpeg;
}

// All but the segments that a rewriting may change.
Segments pictureOf(Segments segments) {
    std::erase_if(segments, [](const Segment& segment) {
        return segment.marker == 0xE1 || segment.marker == 0xE4 || segment.marker == 0xEB;
    });
    return segments;
}

Segment xmp() {
    // The explicit 33 counts 28 characters of the name, the zero byte and 4 of the packet; without
    // it the string would end at the zero.
    const std::string text("http://ns.adobe.com/xap/1.0/\0<x/>", 33);
    return {0xE1, Bytes(text.begin(), text.end())};
}

class JpegRewrite : public ExifTest {
protected:
    JpegRewrite() { setUsualTags(); }
    ~JpegRewrite() override { VYN_BUFFER_RELEASE(buffer); }

    // A picture as the hardware's encoder leaves it.
    static Segments hardwareJpeg(bool hasExif = true, bool hasProfile = true) {
        VYNExifData exif;
        memcpy(exif.exif_model, "other", 6);
        memcpy(exif.makerNote, "other", 6);
        exif.exif_iso = 3200;
        exif.imageWidth = 64;
        exif.imageHeight = 32;
        exif.writeIccProfile = hasProfile;
        // 64 * 48 is 64 * 32 bytes of luma followed by 64 * 16 of interleaved chroma at half
        // height.
        Bytes pixels(64 * 48, 90), block(100'000);
        for (size_t i = 0; i < pixels.size(); ++i) pixels[i] = uint8_t(i * i / 64);
        VYNJpegInImage image{17, 64, 32, 64, pixels.data(), 64, pixels.data() + 64 * 32};
        unsigned long size = block.size();
        EXPECT_EQ(0, sw_encode_data(&image, block.data(), 95, &size, &exif, VYN_COLOR_BT601_FULL, JCS_YCbCr));
        block.resize(size);
        Segments segments = segmentsOf(block);
        // Tests address segments by index: 2 is the EXIF data and 3 the profile. Without EXIF data
        // what follows moves down by one.
        if (!hasExif) std::erase_if(segments, [](const Segment& segment) { return segment.marker == 0xE1; });
        return segments;
    }
    void put(const Bytes& jpeg, size_t spareRoom = 100'000) {
        // The member is null before the allocation, so a failed one does not leave the old pointer
        // for the destructor to release again.
        VYN_BUFFER_RELEASE(std::exchange(buffer, nullptr));
        ASSERT_EQ(0, camVynBufferAllocate(jpeg.size() + spareRoom, 1, 33, &buffer, 0x33, nullptr));
        const PlaneLock lock(buffer, kLockReadWrite);
        std::copy(jpeg.begin(), jpeg.end(), lock.planes.planes[0].data);
        data.codecSize = jpeg.size();
    }
    Bytes result() const {
        const PlaneLock lock(buffer, kLockRead);
        EXPECT_LE(data.codecSize, lock.planes.size);
        return Bytes(lock.planes.planes[0].data, lock.planes.planes[0].data + data.codecSize);
    }
    void setDebugData(size_t size) {
        Bytes bytes(size);
        for (size_t i = 0; i < size; ++i) bytes[i] = uint8_t(i);
        setSized("com.kelmar.tunning.stats.debug", bytes);
    }

    AHardwareBuffer* buffer = nullptr;
};

TEST_F(JpegRewrite, OnlyTheExifDataChanges) {
    struct Case {
        const char* what;
        Segments before;
        size_t place;
    };
    Segments unreadable = hardwareJpeg(), withXmp = hardwareJpeg(), foreign = hardwareJpeg();
    // Nine bytes hold the six of the "Exif" header and only three of the eight that a TIFF header
    // needs.
    unreadable[2].content.resize(9);
    // XMP uses marker 0xE1 as well, so the marker alone does not tell which segment to replace.
    // The EXIF data moves to index 3.
    withXmp.insert(withXmp.begin() + 2, xmp());
    for (const Case& c : {Case{"usual", hardwareJpeg(), 2},
                          {"without EXIF data", hardwareJpeg(false), 2},
                          {"unreadable EXIF data", unreadable, 2},
                          {"XMP before it", withXmp, 3}}) {
        SCOPED_TRACE(c.what);
        put(joined(c.before));
        rewriteExifDataInJpeg(&data, buffer);
        Segments after = segmentsOf(result());
        EXPECT_EQ(joined(pictureOf(c.before)), joined(pictureOf(after)));
        ASSERT_EQ(0xE1, after[c.place].marker);
        // With the XMP taken out again, the checks below can expect exactly one 0xE1 segment in
        // all four cases.
        if (c.place == 3) {
            EXPECT_EQ(xmp().content, after[2].content);
            after.erase(after.begin() + 2);
        }
        EXPECT_EQ(1u, contentsOf(after, 0xE1).size());
        const ExifRef exif = readExif(after);
        EXPECT_EQ("K 7", textOf(*exif, EXIF_IFD_0, EXIF_TAG_MODEL));
        EXPECT_EQ("200", textOf(*exif, EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS));
        EXPECT_EQ("64", textOf(*exif, EXIF_IFD_EXIF, EXIF_TAG_PIXEL_X_DIMENSION));
    }
}

TEST_F(JpegRewrite, WhatTheCaptureDoesNotKnowStays) {
    standin::property("ro.product.model", nullptr);
    put(joined(hardwareJpeg()));
    rewriteExifDataInJpeg(&data, buffer);
    EXPECT_EQ("other", textOf(*readExif(segmentsOf(result())), EXIF_IFD_0, EXIF_TAG_MODEL));
}

TEST_F(JpegRewrite, DebugDataFollowsTheFirstProfileOnce) {
    // With 37 bytes ahead of them these make 70'037. The first segment takes 65'533, and the
    // remaining 4504 follow in a second one behind 19 bytes of its own.
    setDebugData(70'000);
    // The block has one byte more than its first size says, so that raising the size to 65'534
    // below stays within it. Its address travels as decimal text.
    auto* const awb = static_cast<LocalAwbDebugData*>(VYN_MALLOC(sizeof(LocalAwbDebugData)));
    *awb = {65'533, static_cast<uint8_t*>(calloc(65'534, 1))};
    param("local_awb_debuginfo", std::to_string(reinterpret_cast<intptr_t>(awb)));
    Segments before = hardwareJpeg();
    before.insert(before.begin() + 4, before[3]);  // a second part of the profile
    put(joined(before), 200'000);
    rewriteExifDataInJpeg(&data, buffer);
    const Bytes once = result();
    const Segments after = segmentsOf(once);
    std::vector<std::pair<int, size_t>> found;
    // Index 3 is the first part of the profile and 7 the second; the debug data has to stand
    // between them.
    for (size_t i = 3; i < 8; ++i) found.emplace_back(after[i].marker, after[i].content.size());
    EXPECT_EQ((std::vector<std::pair<int, size_t>>{
                  {0xE2, 562}, {0xE4, 65'533}, {0xE4, 19 + 4504}, {0xEB, 65'533}, {0xE2, 562}}),
              found);
    EXPECT_EQ(joined(pictureOf(before)), joined(pictureOf(after)));

    // 65'534 and the two length bytes make 65'536, one too many. The buffer still holds the
    // rewritten file, so an equal size shows that the debug segments were neither added again nor
    // lost.
    awb->size = 65'534;  // too long for a segment
    rewriteExifDataInJpeg(&data, buffer);
    EXPECT_EQ(once.size(), data.codecSize);

    put(joined(hardwareJpeg(true, false)));
    rewriteExifDataInJpeg(&data, buffer);
    EXPECT_EQ(0u, contentsOf(segmentsOf(result()), 0xE4).size());
}

TEST_F(JpegRewrite, WhatDoesNotFitIsLeftOut) {
    const Bytes before = joined(hardwareJpeg());
    put(before);
    rewriteExifDataInJpeg(&data, buffer);
    const Bytes bare = result();
    setDebugData(1000);
    // The 1000 bytes of data, the 37 ahead of them, and 4 for marker and length: 1041. Room for
    // exactly that many beyond the bare file takes the segment; one byte less leaves it out but
    // still gets the new EXIF data.
    constexpr size_t kDebugSegment = 1000 + 37 + 4;
    for (const auto& [room, expected] : {std::pair{bare.size() + kDebugSegment, bare.size() + kDebugSegment},
                                         {bare.size() + kDebugSegment - 1, bare.size()},
                                         {bare.size(), bare.size()}}) {
        put(before, room - before.size());
        rewriteExifDataInJpeg(&data, buffer);
        EXPECT_EQ(expected, data.codecSize);
        EXPECT_EQ(joined(pictureOf(segmentsOf(bare))), joined(pictureOf(segmentsOf(result()))));
    }
    // One byte too few even for the new EXIF data, so the file must stay as it was, old EXIF data
    // included.
    put(before, bare.size() - 1 - before.size());
    rewriteExifDataInJpeg(&data, buffer);
    EXPECT_EQ(before, result());
}

TEST_F(JpegRewrite, DamagedFilesStayAsTheyAre) {
    const Segments segments = hardwareJpeg();
    const Bytes whole = joined(segments);
    const size_t header = whole.size() - segments.back().content.size();
    Bytes damaged;
    // Runs all three ways of rewriting on the same bytes. The first two work in a buffer with room
    // to grow, so lack of space cannot be why nothing changes; the last gets the bare array and
    // must not report a larger size.
    const auto expectUnchanged = [&](const char* what, size_t at) {
        put(damaged, 10'000);
        rewriteExifDataInJpeg(&data, buffer);
        ASSERT_EQ(damaged, result()) << what << " at " << at;
        rewriteExifMakerNote(&data, buffer);
        ASSERT_EQ(damaged, result()) << what << " at " << at;
        unsigned size = damaged.size();
        writeSrcImageExif(damaged.data(), &size, 90);
        ASSERT_EQ(damaged.size(), size) << what << " at " << at;
    };
    // Cuts at every byte near both ends and at every 17th between: 0, 1, up to 40, then 57, 74 and
    // so on, until fewer than 40 bytes are left. The last cut keeps all segments but no scan.
    for (size_t size = 0; size <= header; size += size < 40 || size + 40 > header ? 1 : 17) {
        damaged.assign(whole.begin(), whole.begin() + size);
        expectUnchanged("cut off", size);
    }
    // Starts behind the two bytes of the opening marker. Each step adds two bytes of marker, two
    // of length and the content, so at + 2 and at + 3 are the length, which cannot be below 2 as
    // it counts itself.
    size_t at = 2;
    for (size_t i = 1; i + 1 < segments.size(); at += 4 + segments[i++].content.size()) {
        for (const uint8_t length : {0, 1}) {
            damaged = whole;
            damaged[at + 2] = 0;
            damaged[at + 3] = length;
            expectUnchanged("length below 2", at);
        }
        damaged = whole;
        damaged[at] = 0;
        expectUnchanged("no marker", at);
    }
    // The encoded file fits in 100'000 bytes and put() adds as many, so this size lies far beyond
    // the buffer and has to be refused before anything is read.
    put(whole);
    data.codecSize = 1'000'000;
    rewriteExifDataInJpeg(&data, buffer);
    EXPECT_EQ(1'000'000u, data.codecSize);
}

// A maker note that libexif knows would come back as it was, since it keeps what it has read.
Bytes exifWithKnownNote() {
    const ExifRef exif(exif_data_new());
    const auto add = [&](ExifIfd ifd, ExifTag tag, ExifFormat format, const std::string& value) {
        memcpy(exif_create_entry(exif.get(), ifd, tag, value.size(), format)->data, value.data(), value.size());
    };
    exif_data_set_byte_order(exif.get(), EXIF_BYTE_ORDER_INTEL);
    // libexif picks its reader for maker notes by the make, so this entry is what turns the bytes
    // below into a known note. The values bring their own zero bytes, as add() copies exactly
    // value.size().
    add(EXIF_IFD_0, EXIF_TAG_MAKE, EXIF_FORMAT_ASCII, std::string("Canon\0", 6));
    add(EXIF_IFD_0, ExifTag(0xC123), EXIF_FORMAT_ASCII, std::string("own\0", 4));
    add(EXIF_IFD_EXIF, EXIF_TAG_MAKER_NOTE, EXIF_FORMAT_UNDEFINED,
        std::string("\1\0\6\0\2\0\4\0\0\0abc\0\0\0\0\0", 18));
    // Comes from malloc because the EXIF data takes it over and frees it together with itself.
    exif->data = static_cast<unsigned char*>(malloc(5));
    memcpy(exif->data, "thumb", exif->size = 5);
    unsigned char* saved = nullptr;
    unsigned size = 0;
    exif_data_save_data(exif.get(), &saved, &size);
    Bytes bytes(saved, saved + size);
    free(saved);
    return bytes;
}

TEST_F(JpegRewrite, TheMakerNoteAloneCanBeReplaced) {
    Segments before = hardwareJpeg();
    before[2].content = exifWithKnownNote();
    put(joined(before));
    rewriteExifMakerNote(&data, buffer);
    const Segments after = segmentsOf(result());
    EXPECT_EQ(joined(pictureOf(before)), joined(pictureOf(after)));
    const Bytes& exif = after[2].content;
    const std::string text(exif.begin(), exif.end());
    for (const char* part : {"Canon", "own", "thumb", "{\"PiFlag\":\"0\"", "\"lightUpEnable\":\"0\"}"})
        EXPECT_NE(std::string::npos, text.find(part)) << part;
    EXPECT_EQ(std::string::npos, text.find("abc"));

    // Without old EXIF data there is nothing to keep, so a complete set is written, model
    // included.
    put(joined(hardwareJpeg(false)));
    rewriteExifMakerNote(&data, buffer);
    EXPECT_EQ("K 7", textOf(*readExif(segmentsOf(result())), EXIF_IFD_0, EXIF_TAG_MODEL));
}

TEST_F(JpegRewrite, SegmentsStayInPlaceOnTheOtherPlatform) {
    standin::property("ro.hardware", "mt6991");
    if (!isMTKPlatform()) GTEST_SKIP() << "this process is the other platform's";
    Segments before = hardwareJpeg();
    // The zeros appended here make the segment far longer than the new data needs. The file must
    // keep its size, with zeros filling the segment's unused end.
    before[2].content.resize(65'000);
    put(joined(before));
    rewriteExifMakerNote(&data, buffer);
    EXPECT_EQ(joined(before).size(), data.codecSize);
    const Bytes exif = segmentsOf(result())[2].content;
    EXPECT_TRUE(std::all_of(exif.begin() + 2000, exif.end(), [](uint8_t byte) { return byte == 0; }));

    before[2].content.resize(hardwareJpeg()[2].content.size());  // the new note is longer than the old one
    put(joined(before));
    rewriteExifMakerNote(&data, buffer);
    EXPECT_EQ(joined(pictureOf(before)), joined(pictureOf(segmentsOf(result()))));
}

TEST_F(JpegRewrite, SourceImagesTellTheirOrientation) {
    for (const auto& [rotation, expected] :
         {std::pair{0, "Top-left"}, {90, "Right-top"}, {180, "Bottom-right"}, {270, "Left-bottom"}, {45, "Top-left"}}) {
        for (const bool hasExif : {false, true}) {
            const Segments before = hardwareJpeg(hasExif);
            Bytes jpeg = joined(before);
            unsigned size = jpeg.size();
            int length = 0;
            getSrcImageExifLen(length, rotation);
            // Room for exactly one new segment: its content and 4 bytes of marker and length. A
            // file without EXIF data uses all of it; one that had some ends up smaller, since the
            // old segment goes. That comparison must precede the resize to the final size.
            jpeg.resize(size + length + 4);
            writeSrcImageExif(jpeg.data(), &size, rotation);
            ASSERT_LE(size, jpeg.size());
            EXPECT_EQ(!hasExif, size == jpeg.size());
            jpeg.resize(size);
            const Segments after = segmentsOf(jpeg);
            EXPECT_EQ(joined(pictureOf(before)), joined(pictureOf(after)));
            const ExifRef exif = readExif(after);
            EXPECT_EQ(expected, textOf(*exif, EXIF_IFD_0, EXIF_TAG_ORIENTATION));
            EXPECT_EQ("32", textOf(*exif, EXIF_IFD_EXIF, EXIF_TAG_PIXEL_Y_DIMENSION));
            // The old model, "other", is not carried over, unlike in the rewriting of captures.
            EXPECT_EQ("", textOf(*exif, EXIF_IFD_0, EXIF_TAG_MODEL));
        }
    }
}

// The lower bound keeps an empty directory from passing.
TEST_F(JpegRewrite, EveryDamageThatWasEverFoundIsHarmless) { EXPECT_GE(replay(DATA_DIR "/data/exif", fuzzExif), 10); }

}  // namespace
