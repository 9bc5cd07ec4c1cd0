// Raw images on their way into small forms and back: the blocks of stored frames and the groups that cameras send.

#include "image/PaddedImage.h"

#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>
#include <memory>

namespace {

using Bytes = std::vector<uint8_t>;

// ---- blocks of 32 samples

struct BlockForm {
    const char* name;
    int bits;
    // Both functions work in the memory they are given, followed by width, height and 1 for
    // big-endian samples. They return 0, or -1 for a null image.
    int (*pack)(uint8_t*, int, int, int);
    int (*unpack)(uint8_t*, int, int, int);
} const blockForms[] = {
    {"10 bits", 10, VYNFormatConverter::raw16to10NEONInPlace, VYNFormatConverter::raw10to16NEONInplace},
    {"12 bits", 12, VYNFormatConverter::raw16to12NEONInplace, VYNFormatConverter::raw12to16NEONInplace}};

// One sample as stored images hold it.
uint16_t storedSample(const Bytes& packed, int samples, int k, int bits) {
    // With 10 bits, a group is 4 samples that share one byte of upper bits; with 12 bits it is 2
    // samples. Whole blocks keep 32 low bytes together with their upper bytes behind them, and the
    // samples left over follow group by group. With 36 samples of 10 bits, sample 33 has run 4 and
    // start 32, so at is 32 + 8 = 40: its low byte is 41, and its upper bits are in byte 44,
    // shifted by 2.
    const int upperBits = bits - 8, group = 8 / upperBits;
    const int run = k < samples / 32 * 32 ? 32 : group;  // samples whose low bytes stand together
    const int start = k / run * run, at = start + start / group, inRun = k - start;
    // The first sample of a group has the lowest bits of the shared byte. The shift binds tighter
    // than the mask, so the neighbours' bits are cut off last.
    const int upper = packed[at + run + inRun / group] >> upperBits * (inRun % group) & ((1 << upperBits) - 1);
    return packed[at + inRun] | upper << 8;
}

// The samples 0x0123, 0x0245, 0x0367 and 0x0089 keep their low bytes, and their upper bits 1, 2, 3
// and 0 make 1 + (2 << 2) + (3 << 4) = 0x39. With 12 bits, 0x0ABC and 0x0123 share 0xA + (1 << 4)
// = 0x1A. The byte order of the input must not show in the packed bytes.
TEST(RawPacking, StoredImagesHaveFixedBytes) {
    const struct {
        const char* name;
        int form, bigEndian;
        Bytes image, packed;
    } cases[] = {
        {"10 bits", 0, 0, {0x23, 0x01, 0x45, 0x02, 0x67, 0x03, 0x89, 0x00}, {0x23, 0x45, 0x67, 0x89, 0x39}},
        {"10 bits, big-endian", 0, 1, {0x01, 0x23, 0x02, 0x45, 0x03, 0x67, 0x00, 0x89}, {0x23, 0x45, 0x67, 0x89, 0x39}},
        {"12 bits", 1, 0, {0xBC, 0x0A, 0x23, 0x01}, {0xBC, 0x23, 0x1A}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        const BlockForm& form = blockForms[each.form];
        Bytes image = each.image;
        const int width = int(image.size() / 2);
        ASSERT_EQ(form.pack(image.data(), width, 1, each.bigEndian), 0);
        EXPECT_EQ(Bytes(image.begin(), image.begin() + each.packed.size()), each.packed);
        ASSERT_EQ(form.unpack(image.data(), width, 1, each.bigEndian), 0);
        // The whole image comes back because no sample here has bits above the form's width.
        EXPECT_EQ(image, each.image);
    }
}

TEST(RawPacking, StoredImagesComeBackWithTheirSignificantBits) {
    for (const BlockForm& form : blockForms) {
        for (int bigEndian : {0, 1}) {
            // The counts reach the different paths: 4 and 28 have no whole block, 32, 64 and 96
            // have nothing else, and 36, 60 and 4004 = 125 * 32 + 4 have groups behind their
            // blocks.
            for (int samples : {4, 28, 32, 36, 60, 64, 96, 4 * 1001}) {
                SCOPED_TRACE(testing::Message() << form.name << ", " << samples << " samples, order " << bigEndian);
                const auto original = randomPixels<uint16_t>(samples, samples);
                Bytes image(2 * samples);
                for (int k = 0; k < samples; ++k) {
                    // For little-endian samples the low byte comes first, at 2 * k; for big-endian
                    // ones the two offsets change places.
                    image[2 * k + bigEndian] = uint8_t(original[k]);
                    image[2 * k + !bigEndian] = original[k] >> 8;
                }
                const Bytes before = image;
                const int mask = (1 << form.bits) - 1, packedSize = samples * form.bits / 8;
                // The width may be 1, 7 or 9 here, which fills no group. The rows are packed as
                // one run of samples without gaps, so only the total count has to fill groups.
                ASSERT_EQ(form.pack(image.data(), samples / 4, 4, bigEndian), 0);
                for (int k = 0; k < samples; ++k)
                    ASSERT_EQ(storedSample(image, samples, k, form.bits), original[k] & mask) << k;
                // Packing may not use the freed end of the image as working space: 36 samples of
                // 10 bits fill 45 of 72 bytes, and the other 27 must stay as they were.
                EXPECT_TRUE(std::equal(image.begin() + packedSize, image.end(), before.begin() + packedSize));

                // Unpacking widens the samples in the same memory, so packed bytes must be read
                // before a wider sample covers them.
                ASSERT_EQ(form.unpack(image.data(), samples / 4, 4, bigEndian), 0);
                for (int k = 0; k < samples; ++k)
                    ASSERT_EQ(image[2 * k + bigEndian] | image[2 * k + !bigEndian] << 8, original[k] & mask) << k;
            }
        }
    }
}

TEST(RawPacking, SamplesThatFillNoGroupStayInsideTheImage) {
    for (const BlockForm& form : blockForms) {
        // With 10 bits, 1 and 3 samples fill no group at all, while 33 and 37 leave one sample
        // behind the last group. Such a rest is no error: both calls still return 0.
        for (int samples : {1, 3, 33, 37}) {
            SCOPED_TRACE(testing::Message() << form.name << ", " << samples << " samples");
            const auto original = randomPixels<uint16_t>(samples, samples);
            auto image = original;
            auto* bytes = reinterpret_cast<uint8_t*>(image.data());
            EXPECT_EQ(form.pack(bytes, samples, 1, 0), 0);
            EXPECT_EQ(form.unpack(bytes, samples, 1, 0), 0);
            const int group = form.bits == 10 ? 4 : 2;
            // Samples of an unfilled group are not compared, so callers can't count on their
            // values after the round trip.
            for (int k = 0; k < samples / group * group; ++k)
                ASSERT_EQ(image[k], original[k] & ((1 << form.bits) - 1)) << k;
        }
        EXPECT_EQ(form.pack(nullptr, 4, 4, 0), -1);
        EXPECT_EQ(form.unpack(nullptr, 4, 4, 0), -1);
    }
}

// ---- the camera's groups of 4 pixels

using MipiConversion = int(uint8_t*, uint8_t*, int, int, int, int);
// Both forms must give the same result. The arguments are source, destination, their strides in
// bytes, width and height.
MipiConversion* const unpackers[] = {VYNFormatConverter::swRaw10ToRaw16, VYNFormatConverter::swRaw10ToRaw16Neon};

// Here the four bytes in front hold the upper 8 bits and the fifth holds the lowest 2 of each
// pixel, the reverse of the stored blocks above. Pixel 5 takes byte 6 of the row and bits 2 and 3
// of byte 9.
uint16_t mipiPixel(const uint8_t* row, int x) {
    const uint8_t* group = row + x / 4 * 5;
    return group[x % 4] << 2 | (group[4] >> x % 4 * 2 & 3);
}

TEST(RawPacking, CameraRowsAreUnpackedAndPackedAgain) {
    // Widths that are no multiple of 4 are rounded down to whole groups: 6 gives one group, 3
    // none, 4001 gives 1000. Even a width of 0 succeeds.
    for (int width : {0, 3, 4, 6, 8, 12, 15, 16, 20, 36, 4001}) {
        const int groups = width / 4, height = 3;
        for (MipiConversion* unpack : unpackers) {
            SCOPED_TRACE(testing::Message() << "width " << width << ", form " << (unpack == unpackers[1]));
            PaddedImage<uint8_t> packed(5 * groups, height);
            PaddedImage<> image(width, height);
            ASSERT_EQ(unpack(packed.data(), image.bytes(), packed.stride, image.strideBytes(), width, height), 0);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < 4 * groups; ++x) ASSERT_EQ(image.at(x, y), mipiPixel(&packed.at(0, y), x)) << x;
            // The pixels behind the last whole group stay unwritten, as does the padding around
            // the image.
            EXPECT_TRUE(image.changedOnlyWithin(4 * groups, height));

            PaddedImage<uint8_t> again(5 * groups, height, 7, 2);
            ASSERT_EQ(VYNFormatConverter::swRaw16ToRaw10(image.bytes(), again.data(), image.strideBytes(), again.stride,
                                                         width, height),
                      0);
            for (int y = 0; y < height; ++y)
                for (int i = 0; i < 5 * groups; ++i) ASSERT_EQ(again.at(i, y), packed.at(i, y)) << i;
            EXPECT_TRUE(again.changedOnlyWithin(5 * groups, height));
        }
    }
}

TEST(RawPacking, CameraRowsAreConvertedInTheirOwnMemory) {
    // The packed rows are 125 bytes apart and the unpacked ones 200. Row 0 unpacked covers bytes 0
    // to 199 and so the start of packed row 1 at 125, which means that unpacking has to begin with
    // the last row. Packing shrinks the rows and has to go the other way.
    const int width = 100, height = 5, packedStride = 5 * width / 4, stride = 2 * width;
    const Bytes packed = randomPixels<uint8_t>(packedStride * height);
    Bytes memory(stride * height);
    std::copy(packed.begin(), packed.end(), memory.begin());
    ASSERT_EQ(VYNFormatConverter::swRaw10ToRaw16Neon(memory.data(), memory.data(), packedStride, stride, width, height),
              0);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            uint16_t sample;
            memcpy(&sample, &memory[y * stride + 2 * x], 2);
            ASSERT_EQ(sample, mipiPixel(&packed[y * packedStride], x)) << x << ", " << y;
        }
    ASSERT_EQ(VYNFormatConverter::swRaw16ToRaw10(memory.data(), memory.data(), stride, packedStride, width, height), 0);
    // Only the 625 packed bytes are compared; what lies behind them is left over from the wider
    // rows.
    EXPECT_TRUE(std::equal(packed.begin(), packed.end(), memory.begin()));
}

TEST(RawPacking, RowsThatOverlapAreRefused) {
    PaddedImage<uint8_t> packed(20, 2);
    PaddedImage<> image(16, 2);
    for (MipiConversion* unpack : unpackers) {
        // 16 pixels need 20 packed bytes and 32 unpacked ones, so strides of 19 and 31 are each
        // one byte too short.
        EXPECT_EQ(unpack(packed.data(), image.bytes(), 19, image.strideBytes(), 16, 2), -1);
        EXPECT_EQ(unpack(packed.data(), image.bytes(), packed.stride, 31, 16, 2), -1);
        EXPECT_EQ(unpack(nullptr, image.bytes(), packed.stride, image.strideBytes(), 16, 2), -1);
    }
    EXPECT_EQ(VYNFormatConverter::swRaw16ToRaw10(image.bytes(), packed.data(), 31, packed.stride, 16, 2), -1);
    EXPECT_EQ(VYNFormatConverter::swRaw16ToRaw10(image.bytes(), nullptr, 32, packed.stride, 16, 2), -1);
    // The refusal has to come before the first write, as neither image may have changed.
    EXPECT_TRUE(image.isUntouched());
    EXPECT_TRUE(packed.isUntouched());
}

TEST(RawPacking, RowsMayLieGigabytesApart) {
    // The third row begins at 2 * 2^30 = 2^31 bytes, one more than a 32-bit int can hold, so row
    // offsets have to be computed in a wider type.
    const int stride = 1 << 30, width = 8;
    // Only addresses are reserved for the 3 GiB; the system supplies memory just for the pages
    // that are touched, here a few at the start of each row.
    const size_t size = 3 * size_t(stride);
    void* const memory =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) GTEST_SKIP() << "no room for the addresses";
    auto* const image = static_cast<uint8_t*>(memory);
    // The first pixel is 0x48 << 2 | (0x77 & 3) = 0x0123, the second 0x91 << 2 | (0x77 >> 2 & 3) =
    // 0x0245.
    Bytes packed{0x48, 0x91, 0xD9, 0x22, 0x77, 0x48, 0x91, 0xD9, 0x22, 0x77}, again(30);
    for (int row = 1; row < 3; ++row) packed.insert(packed.end(), packed.begin(), packed.begin() + 10);
    ASSERT_EQ(VYNFormatConverter::swRaw10ToRaw16Neon(packed.data(), image, 10, stride, width, 3), 0);
    uint16_t last[width];
    memcpy(last, image + 2 * size_t(stride), sizeof(last));
    EXPECT_EQ(std::vector<uint16_t>(last, last + 4), (std::vector<uint16_t>{0x0123, 0x0245, 0x0367, 0x0089}));
    ASSERT_EQ(VYNFormatConverter::swRaw16ToRaw10(image, again.data(), stride, 10, width, 3), 0);
    // This compares all three rows, while the check above reads only the last one.
    EXPECT_EQ(again, packed);
    munmap(memory, size);
}

// ---- from files and hardware buffers

TEST(RawPacking, RowsOfAFileAreUnpackedAndMissingOnesAreBlack) {
    const int height = 4;
    for (int width : {40, 6000}) {  // a stride on either side of usual rows
        const int stride = 5 * width / 4 + 3;
        // The second value ends the file 10 bytes before the end of the second row. For width 40
        // the stride is 53, so 96 bytes remain: one row and 43 of the 50 packed bytes of the next.
        for (int missing : {0, 2 * stride + 10}) {
            SCOPED_TRACE(testing::Message() << "width " << width << ", missing " << missing);
            Bytes content = randomPixels<uint8_t>(stride * height);
            std::unique_ptr<FILE, int (*)(FILE*)> file(tmpfile(), fclose);
            FILE* stream = file.get();
            fwrite(content.data(), 1, content.size() - missing, stream);
            rewind(stream);
            // The same bytes, now zero from where the file ends, serve as the expectation: what
            // was read of a cut row still counts, although the call returns -1.
            std::fill(content.end() - missing, content.end(), 0);

            PaddedImage<> image(width, height);
            EXPECT_EQ(VYNFormatConverter::swRaw10ToRaw16NeonFp(stream, image.bytes(), stride, image.strideBytes(),
                                                               width, height),
                      missing ? -1 : 0);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) ASSERT_EQ(image.at(x, y), mipiPixel(&content[y * stride], x)) << x;
            EXPECT_TRUE(image.changedOnlyWithin(width, height));
        }
    }
    FILE* none = nullptr;
    PaddedImage<> image(8, 1);
    EXPECT_EQ(VYNFormatConverter::swRaw10ToRaw16NeonFp(none, image.bytes(), 10, image.strideBytes(), 8, 1), -1);
    EXPECT_TRUE(image.isUntouched());
}

AHardwareBuffer* allocate(uint32_t width, uint32_t height, uint32_t format) {
    AHardwareBuffer* buffer = nullptr;
    // An ASSERT would need a function that returns void, so a failure is only recorded here and
    // the caller goes on with the buffer it gets.
    EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(width, height, format, &buffer, 0x20003, "test", 1), 0);
    return buffer;
}

TEST(RawPacking, ABufferIsUnpackedIntoANewOne) {
    constexpr uint32_t width = 64, height = 10;
    standin::alignment(32, 48, 1);  // rows of the result lie apart
    const BufferRef packed(allocate(width, height, 37));
    {
        // The lock ends with this block, before the buffer is unpacked. The fill covers the
        // padding of the rows too.
        const PlaneLock lock(packed.get(), kLockReadWrite);
        for (uint32_t i = 0; i < height * lock.planes.planes[0].rowStride; ++i) lock.planes.planes[0].data[i] = i * 37;
    }
    const struct {
        // A size of -1 means the whole buffer, and a size beyond the buffer is reduced to it.
        int width, height;
        uint32_t outWidth, outHeight;
    } cases[] = {{-1, -1, width, height}, {32, 5, 32, 5}, {1000, 1000, width, height}};
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.width << " x " << each.height);
        // With false the input stays with the caller, who locks it again below to compare.
        const BufferRef image(static_cast<AHardwareBuffer*>(
            VYNFormatConverter::unpackOneImage(packed.get(), false, each.width, each.height)));
        // Getting the input back would mean that nothing was unpacked.
        ASSERT_NE(image, packed);
        const PlaneLock from(packed.get(), kLockRead), to(image.get(), kLockRead);
        const VynBufferPlane &in = from.planes.planes[0], &out = to.planes.planes[0];
        ASSERT_EQ(to.planes.format, 32u);
        ASSERT_EQ(to.planes.width, each.outWidth);
        ASSERT_EQ(to.planes.height, each.outHeight);
        for (uint32_t y = 0; y < each.outHeight; ++y)
            for (uint32_t x = 0; x < each.outWidth; ++x) {
                uint16_t sample;
                memcpy(&sample, out.data + y * out.rowStride + 2 * x, 2);
                ASSERT_EQ(sample, mipiPixel(in.data + y * in.rowStride, x)) << x << ", " << y;
            }
    }
}

// On failure the function returns its input, even where it was told to release it, so the caller
// can go on with the same pointer and must not take it for a new buffer.
TEST(RawPacking, AnImageThatCannotBeUnpackedStaysWithItsOwner) {
    EXPECT_EQ(VYNFormatConverter::unpackOneImage(nullptr, true, -1, -1), nullptr);
    const BufferRef raw16(allocate(16, 4, 32)), raw10(allocate(16, 4, 37));
    EXPECT_EQ(VYNFormatConverter::unpackOneImage(raw16.get(), true, -1, -1), raw16.get());
    standin::failAllocations(0, 1);
    EXPECT_EQ(VYNFormatConverter::unpackOneImage(raw10.get(), true, -1, -1), raw10.get());
    // First the first lock fails, then the first succeeds and the second fails. In the latter case
    // the lock already held has to be given back.
    for (int good : {0, 1}) {
        standin::failLocks(good, 1);
        EXPECT_EQ(VYNFormatConverter::unpackOneImage(raw10.get(), true, -1, -1), raw10.get());
    }
    EXPECT_EQ(standin::stateOf(raw10.get()).references, 1);
    EXPECT_EQ(standin::stateOf(raw10.get()).locks, 0);
    // Only raw16 and raw10 are left, so the buffers made for the failed attempts are gone.
    EXPECT_EQ(standin::liveBuffers(), 2u);

    // This is a plain pointer because the call takes over the reference; a BufferRef would release
    // it a second time.
    AHardwareBuffer* const taken = allocate(16, 4, 37);
    const BufferRef result(static_cast<AHardwareBuffer*>(VYNFormatConverter::unpackOneImage(taken, true, -1, -1)));
    EXPECT_EQ(standin::liveBuffers(), 3u) << "the input is released";
}

}  // namespace
