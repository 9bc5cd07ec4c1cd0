/*
 * Moves 10-bit and 12-bit raw samples between packed and 16-bit storage. The in-place methods hand
 * the whole image to a block kernel as one run, while the swRaw methods go row by row through
 * MipiImage with a stride for each side. The row methods check nothing, so isValid has to be asked
 * before the first of them is called. unpackOneImage applies the row form to hardware buffers and
 * settles which buffer the caller ends up with.
 */
#include "base/AutoTimeCalculater.h"
#include "image/kernel/BlockPacking.h"
#include "image/kernel/Mipi10.h"
#include "model/PixelFormats.h"
#include "model/VYNBufferPool.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstring>
#include <memory>

namespace android {
namespace {

using BlockOperation = void(uint8_t* image, ptrdiff_t samples, int bits, bool bigEndian);

// There is no stride, so rows must follow each other without padding. The product is formed in
// ptrdiff_t because it may exceed an int. A size of 0 is accepted and returns 0.
int inPlace(BlockOperation* operation, uint8_t* image, int width, int height, int bits, int bigEndian) {
    if (!image || width < 0 || height < 0) return -1;
    operation(image, ptrdiff_t{width} * height, bits, bigEndian != 0);
    return 0;
}

// Rows of 10-bit groups beside rows of 16-bit pixels. Pixels that fill no group are neither read nor written.
struct MipiImage {
    uint8_t *packed, *pixels;
    ptrdiff_t packedStride, pixelStride;
    ptrdiff_t groups;
    int height;

    // Strides count only when there is a row and a group to convert; null pointers are always
    // refused. With 4 pixels in 5 bytes, a width of 4002 gives 1000 groups and needs strides of at
    // least 5000 bytes packed and 8000 bytes unpacked.
    bool isValid() const {
        return packed && pixels &&
               (height < 1 || groups < 1 ||
                (packedStride >= groups * jov::kMipiBytes &&
                 pixelStride >= groups * jov::kMipiPixels * ptrdiff_t{sizeof(uint16_t)}));
    }
    void unpackRow(ptrdiff_t row) const { jov::unpackMipi10(packed + row * packedStride, pixelRow(row), groups); }
    void packRow(ptrdiff_t row) const { jov::packMipi10(pixelRow(row), packed + row * packedStride, groups); }

private:
    // The stride is in bytes, so it is applied before the cast to 16-bit pixels.
    uint16_t* pixelRow(ptrdiff_t row) const { return reinterpret_cast<uint16_t*>(pixels + row * pixelStride); }
};

int unpackUpwards(const MipiImage& image) {
    VYN_TRACE("swRaw10ToRaw16Neon");
    if (!image.isValid()) return -1;
    // In one shared buffer the unpacked rows outgrow the packed ones. With strides of 5000 and
    // 8000, row 2 is written from byte 16000 on, clear of rows 0 and 1, which still wait packed in
    // the first 10000 bytes. Going from the top would overwrite rows not yet read.
    for (int row = image.height; row-- > 0;) image.unpackRow(row);
    return 0;
}

// A null buffer when one cannot be had.
BufferRef unpacked(AHardwareBuffer* packed, uint32_t width, uint32_t height) {
    void* made = nullptr;
    VYNBufferPool::getInstance().allocate(width, height, kRaw16, &made, kImageUsage, "");
    BufferRef buffer(static_cast<AHardwareBuffer*>(made));
    // The status of allocate is not looked at: made starts as null and shows whether there is a
    // buffer.
    if (!buffer) return nullptr;
    const PlaneLock from(packed, kLockRead), to(buffer.get(), kLockReadWrite);
    if (!from || !to) return nullptr;
    const VynBufferPlane &in = from.planes.planes[0], &out = to.planes.planes[0];
    const int status =
        unpackUpwards({in.data, out.data, in.rowStride, out.rowStride, width / jov::kMipiPixels, int(height)});
    return status == 0 ? std::move(buffer) : nullptr;
}

}  // namespace

int VYNFormatConverter::raw16to10NEONInPlace(uint8_t* buf, int width, int height, int bigEndian) {
    return inPlace(jov::packBlocks, buf, width, height, 10, bigEndian);
}
// The result is larger than the input, so buf needs room for two bytes per sample: 1000 samples
// grow from 1250 to 2000 bytes.
int VYNFormatConverter::raw10to16NEONInplace(uint8_t* buf, int width, int height, int bigEndian) {
    return inPlace(jov::unpackBlocks, buf, width, height, 10, bigEndian);
}
int VYNFormatConverter::raw16to12NEONInplace(uint8_t* buf, int width, int height, int bigEndian) {
    return inPlace(jov::packBlocks, buf, width, height, 12, bigEndian);
}
int VYNFormatConverter::raw12to16NEONInplace(uint8_t* buf, int width, int height, int bigEndian) {
    return inPlace(jov::unpackBlocks, buf, width, height, 12, bigEndian);
}

// From the top, while the vector form begins at the bottom and therefore works in place.
int VYNFormatConverter::swRaw10ToRaw16(uint8_t* src, uint8_t* dst, int srcStride, int dstStride, int width,
                                       int height) {
    VYN_TRACE("swRaw10ToRaw16");
    const MipiImage image{src, dst, srcStride, dstStride, width / jov::kMipiPixels, height};
    if (!image.isValid()) return -1;
    for (int row = 0; row < height; ++row) image.unpackRow(row);
    return 0;
}

int VYNFormatConverter::swRaw10ToRaw16Neon(uint8_t* src, uint8_t* dst, int srcStride, int dstStride, int width,
                                           int height) {
    return unpackUpwards({src, dst, srcStride, dstStride, width / jov::kMipiPixels, height});
}

int VYNFormatConverter::swRaw16ToRaw10(uint8_t* src, uint8_t* dst, int srcStride, int dstStride, int width,
                                       int height) {
    VYN_TRACE("swRaw16ToRaw10");
    // MipiImage names the packed side first, so destination and source change places here,
    // together with their strides.
    const MipiImage image{dst, src, dstStride, srcStride, width / jov::kMipiPixels, height};
    if (!image.isValid()) return -1;
    for (int row = 0; row < height; ++row) image.packRow(row);
    return 0;
}

int VYNFormatConverter::swRaw10ToRaw16NeonFp(FILE*& stream, uint8_t* dst, int srcStride, int dstStride, int width,
                                             int height) {
    VYN_TRACE("swRaw10ToRaw16NeonFp");
    if (!stream || srcStride < 1) return -1;
    const size_t size = srcStride;
    // If this allocation fails, isValid sees the null pointer and the method returns -1.
    const std::unique_ptr<uint8_t, NativeFree> row(static_cast<uint8_t*>(VYN_MALLOC(size)));
    // The packed side is a single row that is refilled for each line, so the loop moves
    // image.pixels forward and always unpacks row 0.
    MipiImage image{row.get(), dst, srcStride, dstStride, width / jov::kMipiPixels, height};
    if (!image.isValid()) return -1;

    // What the stream does not give is black.
    bool complete = true;
    for (int y = 0; y < height; ++y, image.pixels += dstStride) {
        // After the first short read the stream is not touched again, and the error is logged
        // once. The remaining rows are still written, but the method returns -1.
        const size_t count = complete ? fread(row.get(), 1, size, stream) : 0;
        if (complete && count < size)
            VYN_LOG_AS(ERROR, LOGIC, "xfread", "fread read error: readCount(%zu) < count(%zu)", count, size);
        complete = complete && count == size;
        // Without this, the bytes of the previous row would show up again. If 1200 of 5000 bytes
        // arrive, the other 3800 are cleared.
        memset(row.get() + count, 0, size - count);
        image.unpackRow(0);
    }
    return complete ? 0 : -1;
}

// The caller gets a new buffer on success and inputBuffer itself on failure, so comparing the two
// tells them apart. The input is released only on success and only if release is set.
void* VYNFormatConverter::unpackOneImage(void* inputBuffer, bool release, int width, int height) {
    if (!inputBuffer) {
        VYN_LOGE(LOGIC, "inputBuffer is nullptr!!");
        return nullptr;
    }
    VYN_TRACE("unpackOneImage");
    AutoTimeCalculater timer("VYNFormatConverter::unpackOneImage", 0, 0);
    auto* const input = static_cast<AHardwareBuffer*>(inputBuffer);
    VynBufferDesc desc;
    camVynBufferDesc(input, &desc);
    if (desc.format != kRaw10) {
        VYN_LOGE(LOGIC, "Unsupported format 0x%x is not RAW10!", desc.format);
        return inputBuffer;
    }
    // -1 is larger than any size: it stands for the buffer's own.
    BufferRef output = unpacked(input, std::min(uint32_t(width), desc.width), std::min(uint32_t(height), desc.height));
    if (!output) {
        VYN_LOGE(LOGIC, "no buffer for the unpacked image of %ux%u", desc.width, desc.height);
        return inputBuffer;
    }
    if (release) VYN_BUFFER_RELEASE(inputBuffer);
    // Gives the reference to the caller, who must release it; otherwise output would drop it on
    // return.
    return output.release();
}

}  // namespace android
