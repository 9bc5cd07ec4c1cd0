// Hardware buffers in plain memory: one anonymous file each, mapped for the buffer's whole life.

#include <android/log.h>
#include <fcntl.h>
#include <qdMetaData.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <system/graphics.h>
#include <unistd.h>
#include <utils/CallStack.h>
#include <vndk/hardware_buffer.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <utility>

#include "Shared.h"
#include "standin.h"

namespace {

using FileId = std::pair<dev_t, ino_t>;  // the same for every descriptor of one memory

// What belongs to the memory and not to one handle of it.
struct Notes {
    std::string name;
    ADataSpace dataspace = ADATASPACE_UNKNOWN;
    uint64_t timestamp = 0;
    ColorMetaData color = {};
    int32_t colorSpace = 0;
};

}  // namespace

struct AHardwareBuffer {
    AHardwareBuffer_Desc desc;
    AHardwareBuffer_Planes planes;  // as every lock gives them
    size_t mapped = 0;
    native_handle_t* handle = nullptr;
    FileId file;
    uint64_t id = 0;
    std::atomic<int> references = 1, locks = 0;
    Notes notes;  // under the books' mutex
};

namespace {

struct Books {
    std::mutex mutex;  // over all of them
    std::map<FileId, AHardwareBuffer*> live;
    // Released buffers linger without their memory, so that one release too many finds no stranger in their place.
    std::deque<std::unique_ptr<AHardwareBuffer>> gone;
    std::map<uint32_t, std::pair<uint32_t, uint32_t>> alignments;  // by format: those of another phone
    uint64_t lastId = 0;
};
constexpr size_t kLingering = 1000;

Books& books() {
    static Books& forEver = *new Books;  // threads may release buffers while the process ends
    return forEver;
}

standin::Failures allocations, locks;

enum Planes { ONE, CB_CR, CR_CB, SEPARATE };  // the chroma: none, pairs, or planes of their own

struct Format {
    uint32_t code;
    Planes planes;
    uint32_t sampleBytes;
    uint32_t width, rows;  // what stride and rows are rounded up to
};

constexpr uint32_t kPrivateP010 = 0x7FA30C0A;
constexpr Format kFormats[] = {
    {HAL_PIXEL_FORMAT_YCRCB_420_SP, CR_CB, 1, 64, 64},
    {HAL_PIXEL_FORMAT_YCBCR_420_888, CB_CR, 1, 64, 64},
    {HAL_PIXEL_FORMAT_IMPLEMENTATION_DEFINED, CB_CR, 1, 64, 64},
    {HAL_PIXEL_FORMAT_YCBCR_P010, CB_CR, 2, 128, 32},
    {kPrivateP010, CB_CR, 2, 128, 32},
    {HAL_PIXEL_FORMAT_YV12, SEPARATE, 1, 16, 1},
    {HAL_PIXEL_FORMAT_RAW16, ONE, 2, 1, 1},
    {HAL_PIXEL_FORMAT_Y16, ONE, 2, 1, 1},
    {HAL_PIXEL_FORMAT_RAW10, ONE, 1, 1, 1},
    {HAL_PIXEL_FORMAT_Y8, ONE, 1, 64, 1},
    {HAL_PIXEL_FORMAT_RGB_888, ONE, 3, 1, 1},
    {HAL_PIXEL_FORMAT_BLOB, ONE, 1, 1, 1},
};
constexpr uint32_t kMostPixels = 1u << 29;  // each way: strides in bytes then fit their 32 bits

struct Layout {
    uint32_t stride = 0, planeCount = 1;
    struct {
        uint64_t offset;
        uint32_t pixelStride, rowStride;
    } planes[3] = {};
    uint64_t bytes = 0;
};

uint64_t roundUp(uint64_t value, uint64_t unit) { return (value + unit - 1) / unit * unit; }

std::optional<Format> formatOf(uint32_t code) {
    const auto known = std::ranges::find(kFormats, code, &Format::code);
    if (known == std::end(kFormats)) return std::nullopt;
    Format format = *known;
    std::lock_guard lock(books().mutex);
    if (const auto other = books().alignments.find(code); other != books().alignments.end())
        std::tie(format.width, format.rows) = other->second;
    return format;
}

Layout layOut(const Format& format, uint32_t width, uint32_t height) {
    const bool packed = format.code == HAL_PIXEL_FORMAT_RAW10;  // four pixels in five bytes
    const uint64_t stride = roundUp(packed ? (width + 3) / 4 * 5 : width, format.width);
    const uint64_t row = stride * format.sampleBytes, luma = row * roundUp(height, format.rows);
    const uint64_t chromaRows = (roundUp(height, format.rows) + 1) / 2;

    Layout layout;
    layout.stride = static_cast<uint32_t>(stride);
    layout.planes[0] = {0, format.sampleBytes, static_cast<uint32_t>(row)};
    layout.bytes = luma;
    if (format.planes == ONE) return layout;

    layout.planeCount = 3;
    if (format.planes == SEPARATE) {
        const auto chromaRow = static_cast<uint32_t>(roundUp(stride / 2, 16));
        layout.planes[1] = {luma + chromaRow * chromaRows, 1, chromaRow};
        layout.planes[2] = {luma, 1, chromaRow};
        layout.bytes += 2 * chromaRow * chromaRows;
    } else {
        const uint64_t cb = format.planes == CB_CR ? 0 : format.sampleBytes;
        layout.planes[1] = {luma + cb, 2 * format.sampleBytes, static_cast<uint32_t>(row)};
        layout.planes[2] = {luma + format.sampleBytes - cb, 2 * format.sampleBytes, static_cast<uint32_t>(row)};
        layout.bytes += row * chromaRows;
    }
    return layout;
}

std::optional<Layout> layoutOf(const AHardwareBuffer_Desc& desc) {
    const bool sized = desc.width && desc.height && desc.width <= kMostPixels && desc.height <= kMostPixels;
    if (!sized || desc.layers != 1 || (desc.format == HAL_PIXEL_FORMAT_BLOB && desc.height != 1)) return std::nullopt;
    const auto format = formatOf(desc.format);
    return format ? std::optional(layOut(*format, desc.width, desc.height)) : std::nullopt;
}

std::optional<FileId> fileOf(int fd) {
    struct stat status;
    if (fstat(fd, &status) != 0) return std::nullopt;
    return FileId(status.st_dev, status.st_ino);
}

// Under the books' mutex.
AHardwareBuffer* find(int fd) {
    const auto file = fileOf(fd);
    if (!file) return nullptr;
    const auto found = books().live.find(*file);
    return found == books().live.end() ? nullptr : found->second;
}

AHardwareBuffer_Planes planesIn(void* memory, const Layout& layout) {
    AHardwareBuffer_Planes planes{};
    planes.planeCount = layout.planeCount;
    for (uint32_t i = 0; i < layout.planeCount; ++i) {
        const auto& plane = layout.planes[i];
        planes.planes[i] = {static_cast<char*>(memory) + plane.offset, plane.pixelStride, plane.rowStride};
    }
    return planes;
}

// Gives the buffer its memory. The mapping is a page longer than the file: a write past the end stops at once.
bool map(AHardwareBuffer& buffer, const Layout& layout) {
    const int fd = memfd_create("buffer", MFD_CLOEXEC);
    if (fd < 0) return false;
    const auto page = static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    const size_t mapped = roundUp(layout.bytes, page) + page;
    void* memory = ftruncate(fd, static_cast<off_t>(layout.bytes)) == 0
                       ? mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0)
                       : MAP_FAILED;
    if (memory == MAP_FAILED) {
        close(fd);
        return false;
    }
    buffer.mapped = mapped;
    buffer.file = *fileOf(fd);
    buffer.handle = native_handle_create(1, 0);
    buffer.handle->data[0] = fd;
    buffer.planes = planesIn(memory, layout);
    return true;
}

void unmap(AHardwareBuffer& buffer) {
    munmap(buffer.planes.planes[0].data, buffer.mapped);
    native_handle_close(buffer.handle);
    native_handle_delete(std::exchange(buffer.handle, nullptr));
    buffer.planes = {};
}

void demand(bool alive, const char* call, const AHardwareBuffer* buffer) {
    if (alive) return;
    __android_log_print(ANDROID_LOG_ERROR, "BUFFERS", "%s of %p after its last release", call,
                        static_cast<const void*>(buffer));
    android::CallStack callers;
    callers.update(2);
    callers.log("BUFFERS", ANDROID_LOG_ERROR, "by");
    abort();
}

void demandAlive(const AHardwareBuffer* buffer, const char* call) {
    demand(buffer->references.load(std::memory_order_relaxed) > 0, call, buffer);
}

int lockFor(AHardwareBuffer* buffer, uint64_t usage) {
    constexpr uint64_t kProcessor = 0xFF;
    if (!buffer || usage & ~kProcessor) return -EINVAL;
    demandAlive(buffer, "lock");
    if (locks.next()) return -EINVAL;
    buffer->locks.fetch_add(1, std::memory_order_relaxed);
    return 0;
}

std::span<std::byte> valueOf(Notes& notes, DispParamType type) {
    const auto bytes = [](auto& value) { return std::as_writable_bytes(std::span(&value, 1)); };
    switch (type) {
        case VT_TIMESTAMP:
            return bytes(notes.timestamp);
        case COLOR_METADATA:
            return bytes(notes.color);
        case COLOR_SPACE:
            return bytes(notes.colorSpace);
    }
    return {};
}

template <class Use>
int withMetaData(private_handle_t* opaque, DispParamType type, const void* other, Use use) {
    const auto* handle = reinterpret_cast<const native_handle_t*>(opaque);
    if (!handle || !other || handle->numFds < 1) return -EINVAL;
    std::lock_guard lock(books().mutex);
    AHardwareBuffer* buffer = find(handle->data[0]);
    const auto value = buffer ? valueOf(buffer->notes, type) : std::span<std::byte>();
    if (value.empty()) return -EINVAL;
    use(value);
    return 0;
}

}  // namespace

extern "C" {

int AHardwareBuffer_allocate(const AHardwareBuffer_Desc* desc, AHardwareBuffer** out) {
    const auto layout = desc && out ? layoutOf(*desc) : std::nullopt;
    if (!layout) return -EINVAL;
    auto buffer = std::make_unique<AHardwareBuffer>();
    if (allocations.next() || !map(*buffer, *layout)) return -ENOMEM;
    buffer->desc = *desc;
    buffer->desc.stride = layout->stride;

    std::lock_guard lock(books().mutex);
    buffer->id = ++books().lastId;
    books().live[buffer->file] = buffer.get();
    *out = buffer.release();
    return 0;
}

void AHardwareBuffer_acquire(AHardwareBuffer* buffer) {
    demand(buffer->references.fetch_add(1, std::memory_order_relaxed) > 0, "acquire", buffer);
}

void AHardwareBuffer_release(AHardwareBuffer* buffer) {
    const int before = buffer->references.fetch_sub(1, std::memory_order_acq_rel);
    demand(before > 0, "release", buffer);
    if (before > 1) return;
    {
        std::lock_guard lock(books().mutex);
        books().live.erase(buffer->file);
    }
    unmap(*buffer);
    std::unique_ptr<AHardwareBuffer> forgotten;
    std::lock_guard lock(books().mutex);
    books().gone.emplace_back(buffer);
    if (books().gone.size() <= kLingering) return;
    forgotten = std::move(books().gone.front());
    books().gone.pop_front();
}

void AHardwareBuffer_describe(const AHardwareBuffer* buffer, AHardwareBuffer_Desc* out) {
    demandAlive(buffer, "describe");
    *out = buffer->desc;
}

int AHardwareBuffer_getId(const AHardwareBuffer* buffer, uint64_t* out) {
    if (!buffer || !out) return -EINVAL;
    *out = buffer->id;
    return 0;
}

int AHardwareBuffer_lock(AHardwareBuffer* buffer, uint64_t usage, int32_t, const ARect*, void** out) {
    if (!out) return -EINVAL;
    const int result = lockFor(buffer, usage);
    if (result == 0) *out = buffer->planes.planes[0].data;
    return result;
}

int AHardwareBuffer_lockPlanes(AHardwareBuffer* buffer, uint64_t usage, int32_t, const ARect*,
                               AHardwareBuffer_Planes* out) {
    if (!out) return -EINVAL;
    const int result = lockFor(buffer, usage);
    if (result == 0) *out = buffer->planes;
    return result;
}

int AHardwareBuffer_unlock(AHardwareBuffer* buffer, int32_t* fence) {
    if (!buffer) return -EINVAL;
    demandAlive(buffer, "unlock");
    int held = buffer->locks.load(std::memory_order_relaxed);
    do {
        if (held == 0) return -EINVAL;
    } while (!buffer->locks.compare_exchange_weak(held, held - 1, std::memory_order_relaxed));
    if (fence) *fence = -1;
    return 0;
}

const native_handle_t* AHardwareBuffer_getNativeHandle(const AHardwareBuffer* buffer) {
    return buffer ? buffer->handle : nullptr;
}

ADataSpace AHardwareBuffer_getDataSpace(const AHardwareBuffer* buffer) {
    demandAlive(buffer, "getDataSpace");
    std::lock_guard lock(books().mutex);
    return buffer->notes.dataspace;
}

int AHardwareBuffer_setDataSpace(AHardwareBuffer* buffer, ADataSpace dataspace) {
    if (!buffer) return -EINVAL;
    demandAlive(buffer, "setDataSpace");
    std::lock_guard lock(books().mutex);
    buffer->notes.dataspace = dataspace;
    return 0;
}

native_handle_t* native_handle_create(int numFds, int numInts) {
    constexpr int kMost = 1024;
    if (numFds < 0 || numInts < 0 || numFds > kMost || numInts > kMost) return nullptr;
    const size_t bytes = sizeof(native_handle_t) + sizeof(int) * static_cast<size_t>(numFds + numInts);
    auto* handle = static_cast<native_handle_t*>(calloc(1, bytes));
    if (!handle) return nullptr;
    handle->version = sizeof(native_handle_t);
    handle->numFds = numFds;
    handle->numInts = numInts;
    return handle;
}

native_handle_t* native_handle_clone(const native_handle_t* handle) {
    native_handle_t* copy = handle ? native_handle_create(handle->numFds, handle->numInts) : nullptr;
    if (!copy) return nullptr;
    std::copy_n(handle->data + handle->numFds, handle->numInts, copy->data + copy->numFds);
    for (int i = 0; i < handle->numFds; ++i) {
        copy->data[i] = fcntl(handle->data[i], F_DUPFD_CLOEXEC, 0);
        if (copy->data[i] >= 0) continue;
        copy->numFds = i;
        native_handle_close(copy);
        native_handle_delete(copy);
        return nullptr;
    }
    return copy;
}

int native_handle_close(const native_handle_t* handle) {
    if (!handle) return 0;
    std::for_each_n(handle->data, handle->numFds, close);
    return 0;
}

int native_handle_delete(native_handle_t* handle) {
    free(handle);
    return 0;
}

int getMetaData(private_handle_t* handle, DispParamType type, void* out) {
    return withMetaData(handle, type, out, [out](auto value) { memcpy(out, value.data(), value.size()); });
}

int setMetaData(private_handle_t* handle, DispParamType type, void* in) {
    return withMetaData(handle, type, in, [in](auto value) { memcpy(value.data(), in, value.size()); });
}

}  // extern "C"

int standinSetBufferName(int fd, const char* name) {
    constexpr size_t kLongest = 31;
    std::lock_guard lock(books().mutex);
    AHardwareBuffer* buffer = find(fd);
    const bool isMemory = buffer || fcntl(fd, F_GET_SEALS) >= 0;
    if (!isMemory || !name || strlen(name) > kLongest) {
        errno = isMemory ? EINVAL : ENOTTY;
        return -1;
    }
    if (buffer) buffer->notes.name = name;  // nobody can ask for the name of other memory
    return 0;
}

namespace standin {

void failAllocations(int after, int count) { allocations.plan(after, count); }
void failLocks(int after, int count) { locks.plan(after, count); }

void alignment(uint32_t format, uint32_t width, uint32_t rows) {
    std::lock_guard lock(books().mutex);
    if (width && rows) {
        books().alignments[format] = {width, rows};
    } else {
        books().alignments.erase(format);
    }
}

BufferState stateOf(const AHardwareBuffer* buffer) {
    std::lock_guard lock(books().mutex);
    return {buffer->references, buffer->locks, buffer->notes.name};
}

AHardwareBuffer* bufferOf(int fd) {
    std::lock_guard lock(books().mutex);
    return find(fd);
}

size_t liveBuffers() {
    std::lock_guard lock(books().mutex);
    return books().live.size();
}

AHardwareBuffer_Planes planesAt(void* memory, uint32_t format, uint32_t width, uint32_t height) {
    AHardwareBuffer_Desc desc{};
    desc.width = width;
    desc.height = height;
    desc.layers = 1;
    desc.format = format;
    const auto layout = layoutOf(desc);
    return layout ? planesIn(memory, *layout) : AHardwareBuffer_Planes{};
}

}  // namespace standin
