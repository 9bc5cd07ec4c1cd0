#include "debug/SimulationFiles.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace android {
namespace {

constexpr uint32_t kMostPlanes = 4;

// What stands before the planes, which follow one another as they lie in their buffer.
struct FileHead {
    uint32_t dataSize, format, width, height, planeCount;
    uint32_t stride[kMostPlanes], scanline[kMostPlanes];
};
static_assert(sizeof(FileHead) == 52);

struct Descriptor {
    explicit Descriptor(const std::string& path) : fd(open(path.c_str(), O_RDONLY | O_CLOEXEC)) {}
    ~Descriptor() {
        if (fd >= 0) close(fd);
    }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    bool read(void* to, size_t size, int64_t at) const {
        for (auto* next = static_cast<uint8_t*>(to); size > 0;) {
            const ssize_t part = pread(fd, next, size, at);
            if (part < 0 && errno == EINTR) continue;
            if (part <= 0) return false;
            next += part;
            at += part;
            size -= part;
        }
        return true;
    }

    const int fd;
};

bool isImage(const FileHead& head) {
    return head.planeCount >= 1 && head.planeCount <= kMostPlanes && head.width > 0 && head.height > 0 &&
           pixelLayout(head.format).format == head.format;
}

bool hasLayoutOf(const FileHead& head, const VynBufferPlanes& image) {
    for (uint32_t i = 0; i < image.planeCount; ++i)
        if (head.stride[i] != image.planes[i].rowStride || head.scanline[i] != image.planes[i].scanline) return false;
    return true;
}

// Rows of a phone with another padding.
bool readRows(const Descriptor& file, const FileHead& head, const VynBufferPlanes& image) {
    int64_t start = sizeof(FileHead);
    for (uint32_t i = 0; i < std::min(image.planeCount, head.planeCount); ++i) {
        const VynBufferPlane& plane = image.planes[i];
        // Older files tell the stride of these in pixels.
        const bool isTooShort = is10Bit(head.format) && head.stride[i] < 2 * head.width;
        const uint32_t stride = isTooShort ? plane.rowStride : head.stride[i];
        for (uint32_t row = 0; row < std::min(head.scanline[i], plane.scanline); ++row)
            if (!file.read(plane.data + size_t{row} * plane.rowStride, std::min(stride, plane.rowStride),
                           start + int64_t{row} * stride))
                return false;
        start += int64_t{head.scanline[i]} * stride;
    }
    return true;
}

}  // namespace

void saveImage(const std::string& path, const VynBufferPlanes& image) {
    FileHead head{image.alloc, image.format, image.width, image.height, std::min(image.planeCount, kMostPlanes), {},
                  {}};
    for (uint32_t i = 0; i < head.planeCount; ++i) {
        head.stride[i] = image.planes[i].rowStride;
        head.scanline[i] = image.planes[i].scanline;
    }
    CaseWriter writer;
    writer.number(head);
    const std::string_view pixels(reinterpret_cast<const char*>(image.planes[0].data), image.size);
    if (saveCaseFile(path, writer.bytes)) saveCaseFile(path, pixels, true);
}

BufferRef loadImage(const std::string& path) {
    const Descriptor file(path);
    FileHead head{};
    if (file.fd < 0 || !file.read(&head, sizeof(head), 0) || !isImage(head)) {
        VYN_LOGE(LOGIC, "[SMULT_ERROR] file open failed, filePath:%s", path.c_str());
        return nullptr;
    }
    AHardwareBuffer* made = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(head.width, head.height, head.format, &made, kImageUsage, __FILE_NAME__,
                                            __LINE__) != 0)
        return nullptr;
    BufferRef buffer(made);
    const PlaneLock lock(made, kLockReadWrite);
    if (!lock) return nullptr;
    const VynBufferPlanes& image = lock.planes;
    const bool isWhole = hasLayoutOf(head, image)
                             ? file.read(image.planes[0].data, std::min(head.dataSize, image.size), sizeof(head))
                             : readRows(file, head, image);
    if (!isWhole) VYN_LOGE(LOGIC, "[SMULT_ERROR] the file ends too early, filePath:%s", path.c_str());
    return buffer;
}

}  // namespace android
