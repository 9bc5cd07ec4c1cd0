// Hardware buffers as the library sees them: their planes, who holds them, their names and copies.

#include "base/VYNJsonParser.h"
#include "base/VYNUtils.h"
#include "model/VYNBufferManager.h"
#include "model/VYNBufferPool.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VynBuffer.h>

#include "standin.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <thread>

namespace {

constexpr uint32_t kNv21 = 17, kNv12 = 35, kBlob = 33, kRaw16 = 32, kYv12 = 0x32315659, kP010 = 54;

// The BufferRef takes over the one reference that the allocation made. EXPECT is used because
// ASSERT cannot leave a function that returns a value.
BufferRef allocate(uint32_t width, uint32_t height, uint32_t format) {
    AHardwareBuffer* buffer = nullptr;
    EXPECT_EQ(VYNMemTrace::HardwareBuff::allocate(width, height, format, &buffer, 0x20003, "test", 1), 0);
    return BufferRef(buffer);
}

// Coordinates count samples of the given plane, so (5, 3) in a chroma plane of NV21 belongs to the
// pixels 10 and 11 of rows 6 and 7. Widening y first keeps the product with the stride out of 32
// bits. The address holds only while the planes are locked.
uint8_t* pixel(const VynBufferPlane& plane, uint32_t x, uint32_t y) {
    return plane.data + size_t{y} * plane.rowStride + x * plane.pixelStride;
}

TEST(Buffers, PlanesFollowFormatAndPadding) {
    // Strides are in bytes and rows include the padded ones. An image of 100 x 50 in format 34
    // gets 128 bytes by 64 rows: the second plane starts at 128 * 64 = 8192 and the whole takes
    // 12288. sizeNoPadding keeps the stride but counts the 50 real rows, so it is 128 * 50 * 3 / 2
    // = 9600.
    const struct {
        uint32_t format, width, height;
        uint32_t stride, rows, planes, chroma, size, sizeNoPadding;  // chroma: distance of the second plane
    } cases[] = {
        {kNv21, 4000, 3000, 4032, 3008, 2, 4032 * 3008, 4032 * 3008 * 3 / 2, 4032 * 3000 * 3 / 2},
        {kNv12, 64, 64, 64, 64, 2, 4096, 6144, 6144},
        {34, 100, 50, 128, 64, 2, 8192, 12288, 9600},
        {kP010, 4000, 3000, 8192, 3008, 2, 8192 * 3008, 8192 * 3008 * 3 / 2, 8192 * 3000 * 3 / 2},
        {0x7FA30C0A, 128, 32, 256, 32, 2, 8192, 12288, 12288},
        {kYv12, 100, 50, 112, 50, 3, 5600, 5600 + 2 * 64 * 25, 8400},
        {kRaw16, 100, 50, 200, 50, 1, 0, 10000, 10000},
        {0x20363159, 100, 50, 200, 50, 1, 0, 10000, 10000},
        {37, 100, 50, 125, 50, 1, 0, 6250, 6250},
        {0x20203859, 100, 50, 128, 50, 1, 0, 6400, 6400},
        {3, 100, 50, 300, 50, 1, 0, 15000, 15000},
        {kBlob, 1000, 1, 1000, 1, 1, 0, 1000, 1000},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.format << ", " << each.width << " x " << each.height);
        const BufferRef buffer = allocate(each.width, each.height, each.format);
        VynBufferDesc desc;
        camVynBufferDesc(buffer.get(), &desc);
        EXPECT_EQ(desc.rowStride, each.stride);
        EXPECT_EQ(desc.sizeNoPadding, each.sizeNoPadding);

        // Declared after the buffer, so the unlock comes before the reference is given back.
        const PlaneLock lock(buffer.get(), kLockReadWrite);
        ASSERT_TRUE(lock);
        const VynBufferPlanes& planes = lock.planes;
        EXPECT_EQ(planes.format, each.format);
        EXPECT_EQ(planes.width, each.width);
        EXPECT_EQ(planes.planeCount, each.planes);
        EXPECT_EQ(planes.planes[0].rowStride, each.stride);
        EXPECT_EQ(planes.planes[0].scanline, each.rows);
        EXPECT_EQ(planes.size, each.size);
        // The two sizes differ for kYv12 too: its two chroma planes have rows of 64 bytes, which
        // makes 5600 + 2 * 64 * 25 = 8800, while 112 * 50 * 3 / 2 is 8400.
        EXPECT_EQ(planes.alloc, std::max(each.size, each.sizeNoPadding));
        if (each.planes > 1) {
            EXPECT_EQ(planes.planes[1].data - planes.planes[0].data, each.chroma);
        }
        // Writing the full size touches the last byte the planes claim, so a size beyond the
        // mapped memory can show up here.
        memset(planes.planes[0].data, 1, planes.size);
    }
    EXPECT_EQ(standin::liveBuffers(), 0u);
}

// With an alignment of 512 by 256, a width of 600 becomes 1024 and 300 rows become 512. The
// chroma's 150 rows become 256, so the size is 1024 * (512 + 256).
TEST(Buffers, AnotherPhonesPaddingIsFollowed) {
    standin::alignment(kNv21, 512, 256);
    const BufferRef buffer = allocate(600, 300, kNv21);
    const PlaneLock lock(buffer.get(), kLockRead);
    EXPECT_EQ(lock.planes.planes[0].rowStride, 1024u);
    EXPECT_EQ(lock.planes.planes[0].scanline, 512u);
    EXPECT_EQ(lock.planes.planes[1].scanline, 256u);
    EXPECT_EQ(lock.planes.size, 1024u * 768);
}

TEST(Buffers, WhatCannotBeDoneLeavesNothingBehind) {
    VynBufferPlanes planes;
    VynBufferDesc desc;
    // Both start at 5, so the zero sum further down shows that the failing calls cleared them and
    // did not just leave them alone.
    planes.size = desc.width = 5;
    EXPECT_EQ(camVynBufferLockPlanes(nullptr, &planes, kLockRead, -1), -1);
    camVynBufferDesc(nullptr, &desc);
    EXPECT_EQ(planes.size + desc.width, 0u);
    EXPECT_FALSE(PlaneLock(nullptr, kLockRead));
    EXPECT_EQ(camVynBufferGetFd(nullptr), -1);
    EXPECT_EQ(camVynBufferSetTimestamp(nullptr, 1, nullptr), -1);
    EXPECT_EQ(VYNUtils::copyHardwareBuffer(nullptr, nullptr, true), nullptr);
    // These two calls have no result to check; they only have to return.
    VYN_BUFFER_RELEASE(nullptr);
    VYNBufferManager::getInstance().setBufferPlanes(nullptr);

    // The address is a mark that is compared and never followed. It shows that a failed allocation
    // leaves the caller's pointer as it was.
    auto* untouched = reinterpret_cast<AHardwareBuffer*>(8);
    AHardwareBuffer* out = untouched;
    // No width, no height, an empty blob, a product that does not fit 32 bits, and an unknown
    // format.
    const uint32_t sizes[][3] = {{0, 10, kNv21}, {10, 0, kNv21}, {0, 1, kBlob}, {~0u, ~0u, kNv21}, {64, 64, 12345}};
    for (const auto& [width, height, format] : sizes)
        EXPECT_NE(VYNMemTrace::HardwareBuff::allocate(width, height, format, &out, 3, "test", 1), 0) << width;
    EXPECT_EQ(out, untouched);
    // This function differs from the one above: on failure it sets the pointer to null.
    EXPECT_NE(camVynBufferAllocateName(0, 0, kNv21, &out, 3, "name"), 0);
    EXPECT_EQ(out, nullptr);

    const BufferRef buffer = allocate(64, 64, kNv21);
    standin::failLocks(0, 1);
    EXPECT_FALSE(PlaneLock(buffer.get(), kLockRead));
    EXPECT_EQ(standin::stateOf(buffer.get()).locks, 0);
    // A copy locks two buffers, so the first and the second lock fail in turn. The counts at the
    // end show that neither a lock nor a half-made copy remains.
    for (int locks = 0; locks < 2; ++locks) {
        standin::failLocks(locks, 1);
        EXPECT_EQ(VYNUtils::copyHardwareBuffer(buffer.get(), nullptr, false), nullptr);
    }
    standin::failAllocations(0, 1);
    EXPECT_EQ(VYNUtils::copyHardwareBuffer(buffer.get(), nullptr, false), nullptr);
    EXPECT_EQ(standin::stateOf(buffer.get()).locks, 0);
    EXPECT_EQ(standin::liveBuffers(), 1u);
}

// A buffer counts with its size once, however many references it has: 500 stays 500 after a second
// acquire and after its release. The buffer allocated before tracing began enters the sum at its
// first traced acquire, which makes 500 + 1000 = 1500.
TEST(Buffers, TheTracerCountsAndDecidesNothing) {
    const BufferRef before = allocate(1000, 1, kBlob);
    VYNMemTrace::s_dumpEnable = true;
    {
        const BufferRef traced = allocate(500, 1, kBlob);
        VYN_BUFFER_ACQUIRE(traced.get());
        EXPECT_EQ(VYNMemTrace::getTotalRefSize(), 500u);
        VYN_BUFFER_RELEASE(traced.get());
        EXPECT_EQ(VYNMemTrace::getTotalRefSize(), 500u);
        VYN_BUFFER_ACQUIRE(before.get());  // known from now on
        EXPECT_EQ(VYNMemTrace::getTotalRefSize(), 1500u);
        VYNMemTrace::mapPrint(1);
    }
    // The tracer saw one acquire of this buffer, so its sum falls to 0 here although the reference
    // from the allocation is still held.
    VYN_BUFFER_RELEASE(before.get());
    EXPECT_EQ(VYNMemTrace::getTotalRefSize(), 0u);
    VYN_BUFFER_ACQUIRE(before.get());
    VYNMemTrace::s_dumpEnable = false;
    // Tracing is off between acquire and release, and the real reference count must still come
    // down to 1.
    VYN_BUFFER_RELEASE(before.get());
    EXPECT_EQ(standin::stateOf(before.get()).references, 1);
}

TEST(Buffers, NamesCanBeRestored) {
    auto& manager = VYNBufferManager::getInstance();
    AHardwareBuffer* buffer = nullptr;
    ASSERT_EQ(camVynBufferAllocateName(64, 32, kNv21, &buffer, 3, "Cap_Main"), 0);
    const BufferRef owned(buffer);
    // The allocation adds width, height and format to the given name.
    EXPECT_EQ(standin::stateOf(buffer).name, "Cap_Main_64x32_17");

    camVynSetDmaBufNameToKernel(camVynBufferGetFd(buffer), "somebody else's");
    manager.restoreBufferName(buffer);
    EXPECT_EQ(standin::stateOf(buffer).name, "Cap_Main_64x32_17");
    // The kernel keeps 32 bytes for the name of a dma-buf with its terminator, so 31 of the 40
    // letters remain.
    manager.setBufferName(buffer, std::string(40, 'x'));
    EXPECT_EQ(standin::stateOf(buffer).name, std::string(31, 'x'));
    // With the map empty there is nothing to restore, and the foreign name stays.
    manager.clearBufferNameMap();
    camVynSetDmaBufNameToKernel(camVynBufferGetFd(buffer), "other");
    manager.restoreBufferName(buffer);
    EXPECT_EQ(standin::stateOf(buffer).name, "other");
}

// Each has another holder, which may still restore the name.
TEST(Buffers, NamesOfReleasedBuffersDoNotPileUp) {
    auto& manager = VYNBufferManager::getInstance();
    std::vector<BufferRef> buffers;
    for (int i = 0; i < 800; ++i) {
        // Keeping the buffers in the vector means that no address comes back for a later one, so
        // the names cannot overwrite each other.
        buffers.push_back(allocate(1, 1, kBlob));
        manager.setBufferName(buffers.back().get(), "name");
        // The first buffer skips the acquire and release, so its name has to outlast those of
        // buffers that were released once.
        if (i == 0) continue;
        VYN_BUFFER_ACQUIRE(buffers.back().get());
        VYN_BUFFER_RELEASE(buffers.back().get());
    }
    const auto isNamed = [&](const BufferRef& buffer) { return manager.describe(buffer.get()).ends_with(" name"); };
    EXPECT_LE(std::count_if(buffers.begin(), buffers.end(), isNamed), 512);
    EXPECT_TRUE(isNamed(buffers.back()));
    EXPECT_TRUE(isNamed(buffers.front())) << "never released";
}

TEST(Buffers, CopiesHaveTheSamePixelsInTheirOwnRows) {
    const BufferRef source = allocate(100, 50, kNv21);
    {
        const PlaneLock lock(source.get(), kLockReadWrite);
        // In rows of 128 bytes, i * 7 alone repeats every second row, since 7 * 256 is a multiple
        // of 256. Adding the row number i / 128 makes the rows differ, so a copy from a wrong row
        // is found.
        for (uint32_t i = 0; i < lock.planes.size; ++i) lock.planes.planes[0].data[i] = i * 7 + i / 128;
    }
    // Changed after the source was allocated, so the copy's rows are 256 bytes long against 128 in
    // the source, and one memcpy of the whole image would fail the test.
    standin::alignment(kNv21, 256, 16);
    const BufferRef copy(static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(source.get(), nullptr, false)));
    ASSERT_TRUE(copy);
    const PlaneLock from(source.get(), kLockRead), to(copy.get(), kLockRead);
    ASSERT_NE(from.planes.planes[0].rowStride, to.planes.planes[0].rowStride);
    // Only the 100 visible bytes of a row are compared, as padding need not be copied. The chroma
    // has 50 pairs in a row, again 100 bytes, and 25 rows.
    for (uint32_t y = 0; y < 50; ++y)
        ASSERT_EQ(memcmp(pixel(from.planes.planes[0], 0, y), pixel(to.planes.planes[0], 0, y), 100), 0) << y;
    for (uint32_t y = 0; y < 25; ++y)
        ASSERT_EQ(memcmp(pixel(from.planes.planes[1], 0, y), pixel(to.planes.planes[1], 0, y), 100), 0) << y;

    // With true as the last argument no copy is made: the same buffer comes back with one more
    // reference, which the caller has to release.
    EXPECT_EQ(VYNUtils::copyHardwareBuffer(source.get(), nullptr, true), source.get());
    EXPECT_EQ(standin::stateOf(source.get()).references, 2);
    VYN_BUFFER_RELEASE(source.get());
}

// Frames of a burst are merged with those that nobody had to copy, also where super-resolution wants NV12.
TEST(Buffers, CopiesHaveTheFormatOfTheirFrame) {
    const standin::Phone phone;
    standin::property("ro.hardware", "qcom");
    phone.file("/odm/config", R"({"com.kelmar.vyn.params.yuvsr.forceNV12": {"type": "int", "value": 1}})");
    const json_file_info file{"/odm/", "config"};
    ASSERT_EQ(VYNJsonParser::getJsonFileParam(&file, JSON_FILE_LIBRARY), 0);

    const BufferRef source = allocate(64, 64, kNv21);
    {
        const PlaneLock lock(source.get(), kLockReadWrite);
        *pixel(lock.planes.planes[1], 5, 3) = 11;    // Cr
        pixel(lock.planes.planes[1], 5, 3)[1] = 22;  // Cb
    }
    // Had the copy been turned into NV12, the pair would read 22, 11 instead of 11, 22.
    const BufferRef copy(static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(source.get(), nullptr, false)));
    const PlaneLock lock(copy.get(), kLockRead);
    EXPECT_EQ(lock.planes.format, kNv21);
    EXPECT_EQ(*pixel(lock.planes.planes[1], 5, 3), 11);
    EXPECT_EQ(pixel(lock.planes.planes[1], 5, 3)[1], 22);
}

TEST(Buffers, ThePoolHandsOutWhatWasMadeAhead) {
    auto& pool = VYNBufferPool::getInstance();
    pool.preAllocate(64, 64, kRaw16, 0x20003, 2);
    // The next real allocation will fail, so the first request can succeed only with a buffer made
    // ahead. The request for 64 x 65 finds none of its size and meets that failure.
    standin::failAllocations(0, 1);
    void* ready = nullptr;
    ASSERT_EQ(pool.allocate(64, 64, kRaw16, &ready, 0x20003, "raw"), 0);
    EXPECT_EQ(standin::stateOf(static_cast<AHardwareBuffer*>(ready)).name, "raw");
    void* other = nullptr;
    EXPECT_NE(pool.allocate(64, 65, kRaw16, &other, 0x20003, ""), 0) << "not of this kind";
    EXPECT_EQ(other, nullptr);
    VYN_BUFFER_RELEASE(ready);
    // The one left is the second buffer made ahead, which the pool holds until clear().
    EXPECT_EQ(standin::liveBuffers(), 1u);
    pool.clear();
    EXPECT_EQ(standin::liveBuffers(), 0u);
}

TEST(Buffers, DataspaceAndTimestampGoWithTheMemory) {
    const BufferRef buffer = allocate(64, 64, kNv21);
    // Starting at -1 shows that the 0 of a new buffer is really written.
    int dataspace = -1;
    EXPECT_EQ(camVynBufferGetDataspace(buffer.get(), &dataspace), 0);
    EXPECT_EQ(dataspace, 0);
    EXPECT_EQ(camVynBufferSetDataspace(buffer.get(), 0x10C10000), 0);
    EXPECT_EQ(camVynBufferGetDataspace(buffer.get(), &dataspace), 0);
    EXPECT_EQ(dataspace2Colorspace(dataspace), VYN_COLOR_BT709_LIMITED);
    // The value needs more than 32 bits, so a timestamp narrowed on its way would not come back
    // equal.
    EXPECT_EQ(camVynBufferSetTimestamp(buffer.get(), 1234567890123, nullptr), 0);
    VynBufferDesc desc;
    camVynBufferDesc(buffer.get(), &desc);
    EXPECT_EQ(desc.timestamp, 1234567890123);
}

// The three calls must report -1 when there is no mapper, and the failed read leaves the caller's
// 5 in place.
TEST(Buffers, WithoutMapperTheyHaveNoDataspace) {
    const standin::Phone phone;
    standin::mapper4(false);
    const BufferRef buffer = allocate(64, 64, kNv21);
    int dataspace = 5;
    EXPECT_EQ(camVynBufferGetDataspace(buffer.get(), &dataspace), -1);
    EXPECT_EQ(camVynBufferSetDataspace(buffer.get(), 1), -1);
    EXPECT_EQ(camVynBufferSetTimestamp(buffer.get(), 1, nullptr), -1);
    EXPECT_EQ(dataspace, 5);
}

TEST(Buffers, SharedMemoryIsNamedByDescriptorAndAddress) {
    int fd = -1;
    void* address = nullptr;
    ASSERT_EQ(camVynAllocION(5000, &fd, &address), 0);
    memset(address, 9, 5000);
    // Descriptor and address have to belong together. With the wrong descriptor the call fails and
    // the last byte, at 4999, still holds its 9; with the right one the memory is zeroed up to
    // that byte.
    EXPECT_NE(camVynResetION(fd + 1, address), 0);
    EXPECT_EQ(static_cast<char*>(address)[4999], 9);
    EXPECT_EQ(camVynResetION(fd, address), 0);
    EXPECT_EQ(static_cast<char*>(address)[4999], 0);
    EXPECT_EQ(camVynFreeION(fd, address), 0);
    // The pair is forgotten with the first free, so a second one is refused.
    EXPECT_NE(camVynFreeION(fd, address), 0);
    EXPECT_NE(camVynAllocION(0, &fd, &address), 0);
}

}  // namespace
