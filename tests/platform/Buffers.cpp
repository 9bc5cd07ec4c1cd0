// Hardware buffers and what their memory carries.

#include <android/hardware/graphics/mapper/4.0/IMapper.h>
#include <android/hardware/graphics/mapper/IMapper.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <ion/ion.h>
#include <qdMetaData.h>
#include <standin.h>
#include <sys/mman.h>
#include <system/graphics.h>
#include <unistd.h>
#include <vndk/hardware_buffer.h>
#include <vndksupport/linker.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "Shared.h"

namespace {

// Usage bits for the CPU: 3 is frequent reading, 0x30 is frequent writing.
constexpr uint64_t kRead = 3, kReadWrite = 0x33;

int allocate(uint32_t format, uint32_t width, uint32_t height, AHardwareBuffer** out) {
    // One layer, with usage for frequent CPU reads and camera writes. The stride is left 0 because
    // the allocator determines it; AHardwareBuffer_describe tells it afterwards.
    const AHardwareBuffer_Desc desc{width, height, 1, format, 0x20003, 0, 0, 0};
    return AHardwareBuffer_allocate(&desc, out);
}

// Gives a buffer with one reference, which the caller has to release. A failed allocation is
// reported and returns null, so a caller that can't go on needs its own ASSERT.
AHardwareBuffer* newBuffer(uint32_t format = HAL_PIXEL_FORMAT_YCRCB_420_SP, uint32_t width = 64, uint32_t height = 64) {
    AHardwareBuffer* buffer = nullptr;
    EXPECT_EQ(allocate(format, width, height, &buffer), 0);
    return buffer;
}

// The descriptor still belongs to the buffer's handle, so callers must not close it.
int descriptorOf(const AHardwareBuffer* buffer) { return AHardwareBuffer_getNativeHandle(buffer)->data[0]; }

// Offsets are those of luma, Cb and Cr.
struct Expected {
    uint32_t format, width, height;
    // stride is in the unit the buffer description uses, the others are bytes. Format 54 shows the
    // difference: 4096 pixels of two bytes make a row of 8192. The chroma values stay 0 for
    // formats with a single plane, where nobody compares them.
    uint32_t stride, row, chromaRow, chromaPixel;
    std::vector<ptrdiff_t> offsets;
    off_t bytes;
};

// Allocates one buffer and compares its description, its planes and its memory size with the
// expectation. A failed ASSERT leaves only this function, so the remaining cases still run; the
// trace says which one failed.
void expectLayout(const Expected& expected) {
    SCOPED_TRACE(testing::Message() << "format " << expected.format << ", " << expected.width << " x "
                                    << expected.height);
    AHardwareBuffer* buffer = newBuffer(expected.format, expected.width, expected.height);
    ASSERT_TRUE(buffer);
    AHardwareBuffer_Desc desc{};
    AHardwareBuffer_describe(buffer, &desc);
    EXPECT_EQ(desc.stride, expected.stride);
    EXPECT_EQ(desc.width, expected.width);
    EXPECT_EQ(desc.usage, 0x20003u);

    AHardwareBuffer_Planes planes{};
    ASSERT_EQ(AHardwareBuffer_lockPlanes(buffer, kReadWrite, -1, nullptr, &planes), 0);
    ASSERT_EQ(planes.planeCount, expected.offsets.size());
    // Addresses change from run to run, so planes are compared by their distance from luma.
    const auto* start = static_cast<const char*>(planes.planes[0].data);
    EXPECT_EQ(planes.planes[0].rowStride, expected.row);
    for (uint32_t i = 0; i < planes.planeCount; ++i) {
        EXPECT_EQ(static_cast<const char*>(planes.planes[i].data) - start, expected.offsets[i]) << i;
        if (i == 0) continue;
        EXPECT_EQ(planes.planes[i].rowStride, expected.chromaRow) << i;
        EXPECT_EQ(planes.planes[i].pixelStride, expected.chromaPixel) << i;
    }
    // Seeking to the end of the descriptor gives the size of the memory behind it, padding
    // included.
    EXPECT_EQ(lseek(descriptorOf(buffer), 0, SEEK_END), expected.bytes);
    // Touches every byte, so a mapping that is shorter than the promised size or can't be written
    // shows here.
    memset(planes.planes[0].data, 7, static_cast<size_t>(expected.bytes));
    EXPECT_EQ(AHardwareBuffer_unlock(buffer, nullptr), 0);
    AHardwareBuffer_release(buffer);
}

TEST(Buffers, PlanesLieAsTheFormatWantsThem) {
    // Format 17 rounds both sides up to 64: 4000 x 3000 becomes 4032 x 3008. Its chroma starts
    // with Cr, so Cb is one byte later; in format 35 it's the other way round. The planar
    // 0x32315659 rounds 100 to 112 and half of that, 56, to 64, and 51 rows need 26 chroma rows.
    // Format 37 packs four pixels into five bytes: 4000 pixels take 5000.
    const Expected cases[] = {
        {17, 4000, 3000, 4032, 4032, 4032, 2, {0, 4032 * 3008 + 1, 4032 * 3008}, 4032 * 3008 * 3 / 2},
        {35, 100, 70, 128, 128, 128, 2, {0, 128 * 128, 128 * 128 + 1}, 128 * 128 * 3 / 2},
        {34, 64, 64, 64, 64, 64, 2, {0, 4096, 4097}, 6144},
        {54, 4000, 3000, 4096, 8192, 8192, 4, {0, 8192 * 3008, 8192 * 3008 + 2}, 8192 * 3008 * 3 / 2},
        {0x7FA30C0A, 128, 33, 128, 256, 256, 4, {0, 256 * 64, 256 * 64 + 2}, 256 * 64 * 3 / 2},
        {0x32315659, 100, 51, 112, 112, 64, 1, {0, 112 * 51 + 64 * 26, 112 * 51}, 112 * 51 + 2 * 64 * 26},
        {32, 101, 7, 101, 202, 0, 0, {0}, 202 * 7},
        {0x20363159, 101, 7, 101, 202, 0, 0, {0}, 202 * 7},
        {37, 4000, 3, 5000, 5000, 0, 0, {0}, 15000},
        {0x20203859, 100, 7, 128, 128, 0, 0, {0}, 128 * 7},
        {3, 101, 7, 101, 303, 0, 0, {0}, 303 * 7},
        {33, 12345, 1, 12345, 12345, 0, 0, {0}, 12345},
    };
    for (const Expected& expected : cases) expectLayout(expected);

    // A test can set the alignment of a format: 100 x 70 becomes 512 x 96. Zeros bring back the
    // usual 64, which gives 128 x 128. Without that reset the override would still be in force.
    standin::alignment(17, 512, 32);
    expectLayout({17, 100, 70, 512, 512, 512, 2, {0, 512 * 96 + 1, 512 * 96}, 512 * 96 * 3 / 2});
    standin::alignment(17, 0, 0);
    expectLayout({17, 100, 70, 128, 128, 128, 2, {0, 128 * 128 + 1, 128 * 128}, 128 * 128 * 3 / 2});
    EXPECT_EQ(standin::liveBuffers(), 0u);
}

TEST(Buffers, RefuseWhatIsNoImage) {
    // An address that can't be a real buffer and isn't null either, so the last check notices any
    // failed call that writes to its output.
    AHardwareBuffer* const before = reinterpret_cast<AHardwareBuffer*>(8);
    AHardwareBuffer* buffer = before;
    EXPECT_EQ(allocate(17, 0, 64, &buffer), -EINVAL);
    EXPECT_EQ(allocate(17, 64, 0, &buffer), -EINVAL);
    // The product of these sides doesn't fit in 64 bits once rows are padded and chroma is added,
    // so it has to be refused before a size is used.
    EXPECT_EQ(allocate(17, 0xFFFFFFFF, 0xFFFFFFFF, &buffer), -EINVAL);
    EXPECT_EQ(allocate(38, 64, 64, &buffer), -EINVAL);
    // A blob is a row of bytes: its width is the length and its height must be 1.
    EXPECT_EQ(allocate(33, 64, 2, &buffer), -EINVAL);
    EXPECT_EQ(AHardwareBuffer_allocate(nullptr, &buffer), -EINVAL);
    const AHardwareBuffer_Desc twoLayers{64, 64, 2, 17, 3, 0, 0, 0};
    EXPECT_EQ(AHardwareBuffer_allocate(&twoLayers, &buffer), -EINVAL);
    // 2^28 * 2^28 pixels of two bytes are 2^57 bytes. That number still fits in 64 bits, so the
    // sides are accepted and it's the memory that fails, with a different error.
    EXPECT_EQ(allocate(32, 1 << 28, 1 << 28, &buffer), -ENOMEM);  // more than an address space holds
    EXPECT_EQ(buffer, before);
}

TEST(Buffers, LocksOverlapAndAlwaysGiveTheSameAddress) {
    AHardwareBuffer* buffer = newBuffer();
    void *first = nullptr, *second = nullptr;
    EXPECT_EQ(AHardwareBuffer_lock(buffer, kRead, -1, nullptr, &first), 0);
    EXPECT_EQ(AHardwareBuffer_lock(buffer, kReadWrite, -1, nullptr, &second), 0);
    EXPECT_EQ(first, second);
    EXPECT_EQ(standin::stateOf(buffer).locks, 2);
    // Only CPU usage may be locked, and the camera bit isn't that. The refused call neither counts
    // as a lock nor changes the address, which is used again below.
    EXPECT_EQ(AHardwareBuffer_lock(buffer, 0x20003, -1, nullptr, &first), -EINVAL);

    int32_t fence = 5;
    EXPECT_EQ(AHardwareBuffer_unlock(buffer, &fence), 0);
    // -1 means that there is no fence to wait for.
    EXPECT_EQ(fence, -1);
    EXPECT_EQ(AHardwareBuffer_unlock(buffer, nullptr), 0);
    // Two locks allow two unlocks. The third is refused and the count stays at 0 instead of going
    // negative.
    EXPECT_EQ(AHardwareBuffer_unlock(buffer, nullptr), -EINVAL);
    EXPECT_EQ(standin::stateOf(buffer).locks, 0);
    // 6144 is the whole buffer: 64 * 64 luma bytes and half as many for chroma.
    memset(first, 1, 6144);  // stays valid until the last release
    AHardwareBuffer_release(buffer);
}

TEST(Buffers, LiveAsLongAsSomebodyHoldsThem) {
    AHardwareBuffer *buffer = newBuffer(), *other = newBuffer();
    uint64_t id = 0, otherId = 0;
    EXPECT_EQ(AHardwareBuffer_getId(buffer, &id), 0);
    EXPECT_EQ(AHardwareBuffer_getId(other, &otherId), 0);
    EXPECT_NE(id, otherId);
    AHardwareBuffer_release(other);

    std::vector<std::thread> users;
    for (int i = 0; i < 4; ++i) {
        // The reference is taken here, before the thread exists. Taken inside the thread, it could
        // come after the buffer is gone.
        AHardwareBuffer_acquire(buffer);
        users.emplace_back([buffer] {
            void* memory = nullptr;
            for (int round = 0; round < 500; ++round) {
                // Results aren't checked in the threads; a lost update would show in the counts
                // after the join.
                AHardwareBuffer_lock(buffer, kRead, -1, nullptr, &memory);
                AHardwareBuffer_unlock(buffer, nullptr);
            }
            AHardwareBuffer_release(buffer);
        });
    }
    for (auto& user : users) user.join();
    // The four threads gave back their references, so only the one from the allocation is left.
    EXPECT_EQ(standin::stateOf(buffer).references, 1);
    EXPECT_EQ(standin::stateOf(buffer).locks, 0);
    EXPECT_EQ(standin::liveBuffers(), 1u);
    AHardwareBuffer_release(buffer);
    EXPECT_EQ(standin::liveBuffers(), 0u);
}

TEST(BuffersDeathTest, StopAtUseAfterTheLastReleaseAndAtWritesPastTheEnd) {
    AHardwareBuffer* released = newBuffer();
    AHardwareBuffer_release(released);
    // Allocated after the release on purpose: if it were given the old address, the calls below
    // would find a live buffer and not stop.
    AHardwareBuffer* successor = newBuffer();
    void* memory = nullptr;
    // The statement runs in a child process, so this process keeps its buffers and goes on.
    EXPECT_DEATH(AHardwareBuffer_release(released), "release of .* after its last release");
    EXPECT_DEATH(AHardwareBuffer_lock(released, kRead, -1, nullptr, &memory), "lock of .* after its last release");

    // 65536 bytes are a whole number of pages, so the buffer ends exactly where a page does and
    // the very next byte can be caught.
    AHardwareBuffer* blob = newBuffer(HAL_PIXEL_FORMAT_BLOB, 4096 * 16, 1);
    ASSERT_EQ(AHardwareBuffer_lock(blob, kReadWrite, -1, nullptr, &memory), 0);
    // volatile keeps the compiler from dropping stores that nobody reads.
    volatile char* end = static_cast<char*>(memory) + 4096 * 16;
    end[-1] = 1;
    EXPECT_DEATH(*end = 1, "");
    AHardwareBuffer_release(blob);
    AHardwareBuffer_release(successor);
}

TEST(Buffers, FailWhenATestWantsIt) {
    AHardwareBuffer *first = nullptr, *second = nullptr, *third = nullptr;
    // Lets one allocation pass and fails the next two; after that they work again, as the fourth
    // call shows.
    standin::failAllocations(1, 2);
    EXPECT_EQ(allocate(17, 64, 64, &first), 0);
    EXPECT_EQ(allocate(17, 64, 64, &second), -ENOMEM);
    EXPECT_EQ(allocate(17, 64, 64, &second), -ENOMEM);
    EXPECT_EQ(second, nullptr);
    EXPECT_EQ(allocate(17, 64, 64, &third), 0);

    void* memory = nullptr;
    AHardwareBuffer_Planes planes{};
    // Both kinds of lock share one countdown: the plain lock uses up the pass, so the lock of
    // planes fails. The failed one isn't counted, which leaves two.
    standin::failLocks(1, 1);
    EXPECT_EQ(AHardwareBuffer_lock(first, kRead, -1, nullptr, &memory), 0);
    EXPECT_EQ(AHardwareBuffer_lockPlanes(first, kRead, -1, nullptr, &planes), -EINVAL);
    EXPECT_EQ(AHardwareBuffer_lockPlanes(first, kRead, -1, nullptr, &planes), 0);
    EXPECT_EQ(standin::stateOf(first).locks, 2);
    AHardwareBuffer_release(first);
    AHardwareBuffer_release(third);
}

TEST(Buffers, MemoryKeepsItsNotesForEveryDescriptor) {
    AHardwareBuffer* buffer = newBuffer();
    // A clone duplicates the descriptors, so it has other numbers for the same memory. What is
    // written through one handle must therefore be found through the other.
    native_handle_t* copy = native_handle_clone(AHardwareBuffer_getNativeHandle(buffer));
    ASSERT_TRUE(copy);
    ASSERT_NE(copy->data[0], descriptorOf(buffer));
    EXPECT_EQ(standin::bufferOf(copy->data[0]), buffer);

    auto* own =
        reinterpret_cast<private_handle_t*>(const_cast<native_handle_t*>(AHardwareBuffer_getNativeHandle(buffer)));
    auto* copied = reinterpret_cast<private_handle_t*>(copy);
    // Starts at 1 so that the 0 expected from a fresh buffer must really have been written by the
    // call.
    uint64_t timestamp = 1;
    EXPECT_EQ(getMetaData(own, VT_TIMESTAMP, &timestamp), 0);
    EXPECT_EQ(timestamp, 0u);
    // Needs more than 32 bits, so a value cut to an int on the way would be noticed.
    timestamp = 0x123456789ABC;
    ColorMetaData color{1, 2, 3, 4}, readColor{};
    int32_t space = 9, readSpace = 0;
    EXPECT_EQ(setMetaData(copied, VT_TIMESTAMP, &timestamp), 0);
    EXPECT_EQ(setMetaData(copied, COLOR_METADATA, &color), 0);
    EXPECT_EQ(setMetaData(copied, COLOR_SPACE, &space), 0);
    timestamp = 0;
    EXPECT_EQ(getMetaData(own, VT_TIMESTAMP, &timestamp), 0);
    EXPECT_EQ(getMetaData(own, COLOR_METADATA, &readColor), 0);
    EXPECT_EQ(getMetaData(own, COLOR_SPACE, &readSpace), 0);
    EXPECT_EQ(timestamp, 0x123456789ABCu);
    EXPECT_EQ(memcmp(&color, &readColor, sizeof color), 0);
    EXPECT_EQ(readSpace, 9);
    EXPECT_EQ(getMetaData(own, static_cast<DispParamType>(99), &timestamp), -EINVAL);

    EXPECT_EQ(AHardwareBuffer_getDataSpace(buffer), ADATASPACE_UNKNOWN);
    EXPECT_EQ(AHardwareBuffer_setDataSpace(buffer, static_cast<ADataSpace>(HAL_DATASPACE_V0_JFIF)), 0);
    EXPECT_EQ(AHardwareBuffer_getDataSpace(buffer), static_cast<int>(HAL_DATASPACE_V0_JFIF));

    EXPECT_EQ(standinSetBufferName(copy->data[0], "capture_64x64"), 0);
    // A name has room for 31 characters and the terminating zero. The longer one is refused, and
    // the name set before stays.
    EXPECT_EQ(standinSetBufferName(copy->data[0], std::string(32, 'x').c_str()), -1);
    EXPECT_EQ(standin::stateOf(buffer).name, "capture_64x64");

    // Closing ends the duplicated descriptors and deleting frees the handle itself, so both are
    // needed. The buffer's own handle isn't touched.
    native_handle_close(copy);
    native_handle_delete(copy);
    AHardwareBuffer_release(buffer);
}

TEST(Buffers, OtherDescriptorsAreNoBuffers) {
    const int null = open("/dev/null", O_RDWR | O_CLOEXEC);
    EXPECT_EQ(standin::bufferOf(null), nullptr);
    EXPECT_EQ(standin::bufferOf(-1), nullptr);
    EXPECT_EQ(standinSetBufferName(null, "nothing"), -1);
    // errno is still that of the call above; nothing may come between them.
    EXPECT_EQ(errno, ENOTTY);
    close(null);
}

TEST(Mapper, ImportsHandlesWithDescriptorsOfTheirOwn) {
    using namespace android::hardware::graphics::mapper::V4_0;
    AHardwareBuffer* buffer = newBuffer();
    const android::sp<IMapper> mapper = IMapper::getService();
    ASSERT_TRUE(mapper);
    void* imported = nullptr;
    // The callback runs before importBuffer returns, which is why it can fill a local variable by
    // reference.
    mapper->importBuffer(AHardwareBuffer_getNativeHandle(buffer), [&](Error error, void* handle) {
        EXPECT_EQ(error, Error::NONE);
        imported = handle;
    });
    ASSERT_TRUE(imported);
    // Read now, because the handle is gone after freeBuffer. The number is then used to ask
    // whether its descriptor was closed as well.
    const int fd = static_cast<native_handle_t*>(imported)->data[0];
    EXPECT_EQ(standin::bufferOf(fd), buffer);
    EXPECT_EQ(mapper->freeBuffer(imported), Error::NONE);
    EXPECT_EQ(fcntl(fd, F_GETFD), -1);
    mapper->importBuffer(nullptr, [](Error error, void* handle) {
        EXPECT_NE(error, Error::NONE);
        EXPECT_EQ(handle, nullptr);
    });
    AHardwareBuffer_release(buffer);

    standin::mapper4(false);
    EXPECT_FALSE(IMapper::getService());
}

TEST(Mapper, StableOneIsALibraryOfThePhone) {
    const standin::Phone phone;
    // Before the file is put on the phone, the same bare name must find nothing, so the second
    // load can only come from the phone.
    EXPECT_EQ(android_load_sphal_library("mapper.qti.so", RTLD_NOW), nullptr);
    phone.library("/vendor/lib64/hw/mapper.qti.so", COMPANIONS_DIR "/mapper.qti.so");
    void* library = android_load_sphal_library("mapper.qti.so", RTLD_NOW);
    ASSERT_TRUE(library) << dlerror();
    const auto load = reinterpret_cast<decltype(&AIMapper_loadIMapper)>(dlsym(library, "AIMapper_loadIMapper"));
    // The version is a variable of the library, not a function, so dlsym gives its address. It has
    // to agree with the version in the mapper.
    const auto* version = static_cast<const uint32_t*>(dlsym(library, "ANDROID_HAL_MAPPER_VERSION"));
    ASSERT_TRUE(load && version);
    AIMapper* mapper = nullptr;
    EXPECT_EQ(load(&mapper), 0);
    EXPECT_EQ(mapper->version, 5u);
    EXPECT_EQ(*version, 5u);
}

TEST(Ion, GivesWholePagesByDescriptor) {
    const int ion = ion_open();
    ASSERT_GE(ion, 0);
    int memory = -1;
    EXPECT_EQ(ion_alloc_fd(ion, 0, 0, 1, 0, &memory), -EINVAL);
    // Rounding this size up to whole pages would wrap around to a tiny one.
    EXPECT_EQ(ion_alloc_fd(ion, SIZE_MAX, 0, 1, 0, &memory), -EINVAL);
    ASSERT_EQ(ion_alloc_fd(ion, 5000, 0, 1, 0, &memory), 0);
    // The memory belongs to its own descriptor and outlives the ion one. 5000 bytes were rounded
    // up to two pages of 4096, and all 8192 can be used.
    EXPECT_EQ(ion_close(ion), 0);
    EXPECT_EQ(lseek(memory, 0, SEEK_END), 8192);
    EXPECT_EQ(standinSetBufferName(memory, "scratch"), 0);
    void* bytes = mmap(nullptr, 8192, PROT_READ | PROT_WRITE, MAP_SHARED, memory, 0);
    ASSERT_NE(bytes, MAP_FAILED);
    memset(bytes, 1, 8192);
    munmap(bytes, 8192);
    close(memory);
}

}  // namespace
