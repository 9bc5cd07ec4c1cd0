// What the converter leaves to companion libraries: scaling of YUV images and PNG.

#include <pictral/VYNFormatConverter.h>

#include "base/AutoTimeCalculater.h"
#include "base/VYNLibrary.h"
#include "image/ClipRect.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <mutex>

namespace android {

// Both tables are zeroed at compile time, so a null handle reliably means "not loaded yet", even
// for code that runs during static initialisation.
constinit PngWrapperOps gPngWrapperOps{};
constinit YuvWrapperOps gYuvWrapperOps{};

// Runs for the global table when the process ends. The handle is non-null only while a library is
// open, so a table that was never filled closes nothing.
PngWrapperOps::~PngWrapperOps() {
    if (handle) dlclose(handle);
}

YuvWrapperOps::~YuvWrapperOps() {
    if (handle) dlclose(handle);
    handle = nullptr;
}

namespace {

std::mutex libraryMutex;  // over the filling of both tables; their entries stay as they are afterwards

// Gives null after logging the loader's reason. The callers then leave their table's handle null,
// so the next request tries to open the library again.
void* openLibrary(const char* path) {
    void* const library = vynOpenLibrary(path, RTLD_LAZY);
    if (!library) VYN_LOGE(LOGIC, "loadlibrary: %s load failed reason = %s", path, dlerror());
    return library;
}

// A missing entry does not make this fail: the lookup results are ignored, and each scaling
// function below tests its own pointer before the call. Every call takes the lock, even once the
// table is filled, so the entries written by another thread are visible to the reads that follow
// without it.
bool yuvLibraryIsOpen() {
    const std::lock_guard lock(libraryMutex);
    YuvWrapperOps& table = gYuvWrapperOps;
    if (table.handle) return true;
    void* const library = openLibrary("/odm/lib64/libquillyuv.so");
    if (!library) return false;
    vynFindEntry(library, "scaleYuv420p", table.scaleYuv420p);
    vynFindEntry(library, "scaleYuv420p_16", table.scaleYuv420p_16);
    vynFindEntry(library, "scaleYuv420sp", table.scaleYuv420sp);
    vynFindEntry(library, "scaleYuv420sp_16", table.scaleYuv420sp_16);
    // The handle is set last and marks the table as filled; after that the lookups are not
    // repeated.
    table.handle = library;
    return true;
}

// Unlike the YUV table, this one has a single entry and is useless without it, so a failed lookup
// counts as a failed load.
bool pngLibraryIsOpen() {
    const std::lock_guard lock(libraryMutex);
    PngWrapperOps& table = gPngWrapperOps;
    if (!table.handle) table.handle = openLibrary("/odm/lib64/libquillpng.so");
    if (!table.handle) return false;
    if (table.rgba2png || vynFindEntry(table.handle, "rgba2png", table.rgba2png)) return true;
    VYN_LOGE(LOGIC, "find: %s function failed reason = %s", "rgba2png", dlerror());
    // The handle must become null together with the close. Otherwise the destructor would close it
    // a second time, and the next call would search a library that is gone.
    dlclose(table.handle);
    table.handle = nullptr;
    return false;
}

// The part of an image that is scaled: where its planes begin and how large it is.
struct Source {
    // With paired chroma only the first two are set and the third stays null.
    const uint8_t* planes[3];
    int width, height;
};

// Chroma pairs begin at the next even column. Where the pair of a last odd column would then lie behind the row, that
// column is left out.
bool cropPairs(const VynBufferPlanes& in, VYNRECT crop, int sampleBytes, Source& source) {
    // In a row 8 wide there are 4 pairs. A crop with left 3 and width 5 starts at pair 2 and would
    // need 3 pairs, one more than the row has left, so its width becomes 4.
    const uint32_t firstPair = (crop.left + 1) / 2, pairs = (in.width + 1) / 2;
    if (firstPair + (crop.width + 1) / 2 > pairs) --crop.width;
    // Happens when the crop was just the last odd column, such as left 7 and width 1 in a row of
    // 8.
    if (crop.width == 0) return false;
    // Rows round down, unlike columns: a crop from luma row 5 starts at chroma row 2, which luma
    // rows 4 and 5 share.
    const size_t chromaTop = crop.top / 2;
    // Offsets are in bytes. With left 3 and 2-byte samples, luma starts 6 bytes into the row and
    // chroma at pair 2, which is 8 bytes in.
    source = {{in.planes[0].data + size_t{crop.top} * in.planes[0].rowStride + size_t{crop.left} * sampleBytes,
               in.planes[1].data + chromaTop * in.planes[1].rowStride + size_t{2} * firstPair * sampleBytes},
              int(crop.width),
              int(crop.height)};
    return true;
}

// For 8-bit samples in three planes. Chroma starts round down here, so no column has to be
// dropped: left 3 and width 5 in a row of 8 use chroma columns 1 to 3 of 4.
void cropPlanes(const VynBufferPlanes& in, const VYNRECT& crop, Source& source) {
    auto start = [&in](int i, size_t left, size_t top) {
        return in.planes[i].data + top * in.planes[i].rowStride + left;
    };
    source = {
        {start(0, crop.left, crop.top), start(1, crop.left / 2, crop.top / 2), start(2, crop.left / 2, crop.top / 2)},
        int(crop.width),
        int(crop.height)};
}

bool hasPlanes(const VynBufferPlanes& image, int count) {
    for (int i = 0; i < count; ++i)
        if (!image.planes[i].data) return false;
    return true;
}

// Relies on scale having checked the first two input planes. cropPairs stands last in the
// condition, so source is filled whenever the library is called.
int scalePairs(const VynBufferPlanes& in, const VYNRECT& crop, const VynBufferPlanes& out) {
    Source source;
    if (!gYuvWrapperOps.scaleYuv420sp || !hasPlanes(out, 2) || is10Bit(out.format) || !cropPairs(in, crop, 1, source))
        return -1;
    const VynBufferPlane &luma = out.planes[0], &chroma = out.planes[1];
    return gYuvWrapperOps.scaleYuv420sp(source.planes[0], in.planes[0].rowStride, source.planes[1],
                                        in.planes[1].rowStride, source.width, source.height, luma.data, luma.rowStride,
                                        chroma.data, chroma.rowStride, out.width, out.height);
}

int scalePlanes(const VynBufferPlanes& in, const VYNRECT& crop, const VynBufferPlanes& out) {
    // The third input plane is checked here because scale asks for only two.
    if (!gYuvWrapperOps.scaleYuv420p || !hasPlanes(in, 3) || !hasPlanes(out, 3) || is10Bit(out.format)) return -1;
    Source source;
    cropPlanes(in, crop, source);
    const VynBufferPlane* to = out.planes;
    return gYuvWrapperOps.scaleYuv420p(source.planes[0], in.planes[0].rowStride, source.planes[1],
                                       in.planes[1].rowStride, source.planes[2], in.planes[2].rowStride, source.width,
                                       source.height, to[0].data, to[0].rowStride, to[1].data, to[1].rowStride,
                                       to[2].data, to[2].rowStride, out.width, out.height);
}

// The 16-bit entry counts strides in samples, hence the halving of each rowStride: 8192 bytes
// become 4096. The format of the output is not checked here; both callers pass a 10-bit one.
int scaleTenBit(const VynBufferPlanes& in, const VYNRECT& crop, const VynBufferPlanes& out, bool flag) {
    Source source;
    if (!gYuvWrapperOps.scaleYuv420sp_16 || !hasPlanes(out, 2) || !cropPairs(in, crop, 2, source)) return -1;
    auto samples = [](const uint8_t* data) { return reinterpret_cast<const uint16_t*>(data); };
    const VynBufferPlane &luma = out.planes[0], &chroma = out.planes[1];
    return gYuvWrapperOps.scaleYuv420sp_16(
        samples(source.planes[0]), in.planes[0].rowStride / 2, samples(source.planes[1]), in.planes[1].rowStride / 2,
        source.width, source.height, reinterpret_cast<uint16_t*>(luma.data), luma.rowStride / 2,
        reinterpret_cast<uint16_t*>(chroma.data), chroma.rowStride / 2, out.width, out.height, flag);
}

// 8-bit images of 10-bit ones take a second step, from a buffer of the input's format.
int scaleTenBitTo8(const VynBufferPlanes& in, const VYNRECT& crop, const VynBufferPlanes& out, bool flag) {
    // The intermediate buffer has the output's size, so scaling comes first and the reduction to 8
    // bits touches only the pixels that are kept.
    AHardwareBuffer* made = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(out.width, out.height, in.format, &made, kImageUsage, __FILE_NAME__,
                                            __LINE__) != 0)
        return -1;
    // Declared before the lock and therefore destroyed after it, so the buffer is still held while
    // the lock ends.
    const BufferRef scaled(made);
    const PlaneLock lock(made, kLockReadWrite);
    if (!lock) return -1;
    if (const int status = scaleTenBit(in, crop, lock.planes, flag); status != 0) return status;
    const VynBufferPlane &from = lock.planes.planes[0], &to = out.planes[0];
    // scale lets only NV12 and NV21 get here, so whatever is not NV12 is NV21.
    auto* convert = out.format == kNv12 ? VYNFormatConverter::p010MSB2NV12 : VYNFormatConverter::p010MSB2NV21;
    // Only the luma pointers are passed. The converters find the chroma from stride and scanline,
    // so in both images it must follow the luma directly after scanline rows.
    return convert(reinterpret_cast<uint16_t*>(from.data), to.data, out.width, out.height, from.rowStride,
                   from.scanline, to.rowStride, to.scanline);
}

}  // namespace

// A null crop means the whole image. The result is -1 when the library, a plane or a supported
// pair of formats is lacking or the crop keeps nothing; otherwise it is the status of the last
// step.
int VYNFormatConverter::scale(VynBufferPlanes& in, VynBufferPlanes& out, VYNRECT* crop, bool flag) {
    const AutoTimeCalculater timer("VYNFormatConverter::scale", 20, 0);
    if (!yuvLibraryIsOpen()) return -1;
    const VYNRECT part = clipped(crop ? *crop : VYNRECT{0, 0, in.width, in.height}, in.width, in.height);
    if (!hasPlanes(in, 2) || part.width == 0 || part.height == 0) return -1;
    switch (in.format) {
        case kNv21:
        case kNv12:
            return scalePairs(in, part, out);
        case kYv12:
            return scalePlanes(in, part, out);
        case kP010:
        case kVendorP010:
            if (is10Bit(out.format)) return scaleTenBit(in, part, out, flag);
            return out.format == kNv21 || out.format == kNv12 ? scaleTenBitTo8(in, part, out, flag) : -1;
        default:
            return -1;
    }
}

int VYNFormatConverter::rgba2png(const buffer_info_t& bitmap, int option, ColorType colorType, VYNBuffer* out) {
    const AutoTimeCalculater timer("VYNFormatConverter::rgba2png", 0, 0);
    if (!pngLibraryIsOpen()) return -1;
    return gPngWrapperOps.rgba2png(bitmap.data, bitmap.width, bitmap.height, bitmap.stride, option, colorType, out);
}

}  // namespace android
