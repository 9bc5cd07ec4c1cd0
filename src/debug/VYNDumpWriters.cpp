// The small writers and loaders of debug files. Each builds its names in memory of its own and opens and closes its
// file within the call, so that any thread may dump at any time.

#include "base/VYNMemMonitor.h"
#include "base/VYNPlatform.h"
#include "base/VYNText.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VynBuffer.h>

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

namespace android {

namespace {

struct FileClose {
    void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, FileClose>;

// False also when the data couldn't be written to the end.
bool writeAndClose(File file, const void* data, size_t size) {
    const bool written = fwrite(data, 1, size, file.get()) == size;
    return (fclose(file.release()) == 0) && written;
}

template <class... A>
std::string filePath(const char* format, A... parts) {
    std::string path(snprintf(nullptr, 0, format, parts...), '\0');
    snprintf(path.data(), path.size() + 1, format, parts...);
    return path;
}

struct TimeText {
    char text[15];
    TimeText() { getFormatTime(text); }
};

struct BitmapHeader {
    uint8_t bytes[54] = {'B', 'M'};
    void put(size_t offset, uint32_t value, size_t size = 4) {
        for (size_t i = 0; i < size; ++i) bytes[offset + i] = value >> 8 * i;
    }
    BitmapHeader(uint32_t width, uint32_t height, uint64_t pixelBytes) {
        put(2, sizeof(bytes) + pixelBytes);
        put(10, sizeof(bytes));
        put(14, 40);
        put(18, width);
        put(22, height);
        put(26, 1, 2);
        put(28, 24, 2);
    }
};

// Gives the number of bytes read into the first plane; -1 when there is no such file.
ssize_t loadPlanes(VynBufferPlanes& planes, const char* path, int file) {
    if (file < 0) {
        VYN_LOG_AS(ERROR, ALGO_DUMP, "loadDataFromFile", "the filename = %s is not exist", path);
        return -1;
    }
    size_t length = 0;
    while (planes.planes[0].data && length < planes.size) {
        const ssize_t part = read(file, planes.planes[0].data + length, planes.size - length);
        if (part < 0 && errno == EINTR) continue;
        if (part <= 0) break;
        length += part;
    }
    VYN_LOG_AS(INFO, ALGO_DUMP, "loadDataFromFile", "read file length: %d", static_cast<int>(length));
    close(file);
    return length;
}

}  // namespace

const char* VYNDump::fileExtension(uint32_t format) {
    switch (format) {
        case kNv21:
        case kNv12:
        case kP010:
        case kVendorP010:
            return "yuv";
        case kBlob:
        case kY8:
            return "y";
        default:
            return "raw";
    }
}

void VYNDump::dumpImage(const char* path, const void* data, size_t size) {
    File file(fopen(path, "we"));
    if (!file || !data)
        VYN_LOGE(ALGO_DUMP, "fopen %s failed", path);
    else if (!writeAndClose(std::move(file), data, size))
        VYN_LOGE(ALGO_DUMP, "fwrite %s failed", path);
}

void VYNDump::dumpTxT(const char* path, const char* text, size_t size) { dumpImage(path, text, size); }

void VYNDump::dumpBitmap(const char* path, const void* pixels, int32_t width, int32_t height) {
    File file(fopen(path, "wbe"));
    if (!file) {
        VYN_LOGE(LOGIC, "fopen failed!!!");
        return;
    }
    const size_t columns = std::max(width, 0), rows = pixels ? std::max(height, 0) : 0;
    const size_t rowBytes = (columns * 3 + 3) / 4 * 4;
    const std::unique_ptr<uint8_t, NativeFree> block(static_cast<uint8_t*>(VYN_MALLOC(rowBytes * rows)));
    if (!block) {
        VYN_LOGE(LOGIC, "VYN_MEM_MALLOC failed!!!");
        return;
    }
    memset(block.get(), 0, rowBytes * rows);
    const uint8_t* in = static_cast<const uint8_t*>(pixels);
    for (size_t row = rows; row-- > 0;)
        for (uint8_t *out = block.get() + row * rowBytes, *end = out + columns * 3; out != end; out += 3, in += 4)
            std::reverse_copy(in, in + 3, out);

    const BitmapHeader header(width, height, rowBytes * rows);
    const bool headed = fwrite(header.bytes, sizeof(header.bytes), 1, file.get()) == 1;
    if (writeAndClose(std::move(file), block.get(), rowBytes * rows) && headed)
        VYN_LOGE(LOGIC, "saveBitmap finish, fileName: %s", path);
    else
        VYN_LOGE(LOGIC, "fwrite %s failed", path);
}

void VYNDump::dumpImage(const VynBufferPlanes* planes, int32_t a, int32_t b, const std::string& title,
                        const std::string& subdirectory) {
    const TimeText time;
    if (!planes) return;
    const VynBufferPlane& first = planes->planes[0];
    const std::string path =
        filePath("%s%sIMG%s_%ux%u_idx_%d_%s_%d.%s", mDumpPath, subdirectory.c_str(), time.text, first.rowStride,
                 first.scanline, b, fileNamePart(title).c_str(), a, fileExtension(planes->format));
    VYN_LOGI(ALGO_DUMP, "dump file name: %s", path.c_str());
    if (first.data)
        dumpImage(path.c_str(), first.data, planes->size);
    else
        VYN_LOGE(ALGO_DUMP, "image plane is NULL, pPlane[0]: %p", first.data);
}

void VYNDump::loadDataFromFile(void* buffer) {
    PlaneLock lock(static_cast<AHardwareBuffer*>(buffer), kLockReadWrite);
    if (!lock) return;
    const VynBufferPlane& first = lock.planes.planes[0];
    const std::string path = filePath("/sdcard/test_%ux%u.yuv", first.rowStride, first.scanline);
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    VYN_LOGI(ALGO_DUMP, "load %s, fileFd: %d", path.c_str(), file);
    loadPlanes(lock.planes, path.c_str(), file);
}

bool VYNDump::loadDataFromFile(VynBufferPlanes& planes, const char* path) {
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    VYN_LOGE(ALGO_DUMP, "load %s, fileFd: %d", path, file);
    return loadPlanes(planes, path, file) > 0;
}

void VYNDump::dumpParam(const char* name, const char* text, const std::string& subdirectory) {
    if (!name || !text) {
        VYN_LOGE(ALGO_DUMP, "name: %p params: %p path: %s", name, text, subdirectory.c_str());
        return;
    }
    if (!mDumpEnable || createDumpDirectory(mDumpPath + subdirectory + "/") != 0) return;
    const TimeText time;
    const std::string path =
        filePath("%s%s/PARA_%s%s", mDumpPath, subdirectory.c_str(), time.text, fileNamePart(name).c_str());
    File file(fopen(path.c_str(), "w+e"));
    if (file && writeAndClose(std::move(file), text, strlen(text)))
        VYN_LOGI(ALGO_DUMP, "success write dump to: %s", path.c_str());
    else
        VYN_LOGE(ALGO_DUMP, "failed to write dump to: %s", path.c_str());
}

void VYNDump::saveString2File(const std::string& path, const std::string& text, bool overwrite) {
    File file(fopen(path.c_str(), overwrite ? "we" : "ae"));
    if (!file)
        VYN_LOGE(ALGO_DUMP, "can't open %s", path.c_str());
    else if (writeAndClose(std::move(file), text.data(), text.size()))
        VYN_LOGI(ALGO_DUMP, "saved to %s", path.c_str());
    else
        VYN_LOGE(ALGO_DUMP, "fwrite %s failed", path.c_str());
}

void VYNMemMonitor::saveResult2File() {
    std::vector<std::string> lines;
    {
        const std::lock_guard lock(mMutex);
        lines.swap(mLines);
    }
    if (lines.empty()) return;
    std::string text;
    for (const std::string& line : lines) text += line + "\n";
    VYNDump::saveString2File(VYNDump::getDumpPath() + std::string("camera_algodata_result.txt"), text, false);
}

}  // namespace android
