// Raw images of sensors with four pixels to a colour: binned to half the size, or sorted into the usual mosaic.

#include "base/AutoTimeCalculater.h"
#include "image/kernel/Mipi10.h"
#include "image/kernel/QuadBayer.h"
#include "image/kernel/VectorTypes.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <vector>

namespace android {
namespace {

// Pixels of the binned image; right and bottom exclusive.
struct Region {
    // The 64-bit fields make products such as row * stride 64 bits wide as well, so offsets into
    // large images do not overflow an int.
    int64_t left, top, right, bottom;
};

// A full image and the one of half its size. Strides in samples, or in bytes for packed rows.
template <class Unit>
struct Binning {
    // Both pointers are borrowed; the caller keeps the images alive during the call.
    const Unit* quad;
    Unit* binned;
    int quadWidth, quadHeight, quadStride, width, height, stride;

    // As much of the binned image as the full one covers.
    Region whole() const { return {0, 0, std::min(width, quadWidth / 2), std::min(height, quadHeight / 2)}; }

    // Checks that a row of each image fits its stride. A caller passes a further condition of its
    // own as complete, so that its failure gets the same log line. For packed rows with 8 binned
    // pixels, columns is 10 bytes, and the full image needs a stride of at least 20.
    bool accepted(bool complete = true) const {
        // 4 packed pixels take 5 bytes.
        const int64_t columns = std::max<int64_t>(0, sizeof(Unit) == 1 ? whole().right / 4 * 5 : whole().right);
        // The full image holds two pixels for each binned one, hence twice the columns. The binned
        // stride does not matter when there is no row to write.
        if (complete && quad && binned && quadWidth >= 1 && quadHeight >= 1 && quadStride >= 1 &&
            quadStride >= 2 * columns && (stride >= columns || height < 1))
            return true;
        VYN_LOGE(LOGIC,
                 "pQuadbyer %p pBinning %p quadbyerWidth %d quadbyerHeight %d quadbyerStride %d binningWidth %d "
                 "binningHeight %d binningStride %d",
                 quad, binned, quadWidth, quadHeight, quadStride, width, height, stride);
        return false;
    }
};

// Each binned row comes from two neighbouring full rows: row 3 reads rows 6 and 7. The region has
// to lie within both images, as nothing is checked here.
void bin(const Binning<uint16_t>& image, const Region& region) {
    for (int64_t row = region.top; row < region.bottom; ++row) {
        const uint16_t* upper = image.quad + 2 * row * image.quadStride + 2 * region.left;
        jov::binRow(upper, upper + image.quadStride, image.binned + row * image.stride + region.left,
                    region.right - region.left);
    }
}

// Only whole groups of packed pixels; the region begins with one.
void bin(const Binning<uint8_t>& image, const Region& region) {
    // Turns pixel bounds into group numbers. A region from 4 to 18 starts at group 1 and has 18 /
    // 4 - 1 = 3 groups, so 12 pixels are written from byte 5 of the row on, and pixels 16 and 17
    // stay as they are.
    const int64_t first = region.left / jov::kMipiPixels, groups = region.right / jov::kMipiPixels - first;
    // This must come before the vectors: a negative count would turn into a huge unsigned size.
    if (groups < 1) return;
    const int64_t pixels = groups * jov::kMipiPixels;
    // The binning kernel works on 16-bit samples, so each row is unpacked, binned and packed
    // again. The three row buffers are allocated once and reused for all rows.
    std::vector<uint16_t> upper(2 * pixels), lower(2 * pixels), binned(pixels);
    for (int64_t row = region.top; row < region.bottom; ++row) {
        const uint8_t* quad = image.quad + 2 * row * image.quadStride + 2 * first * jov::kMipiBytes;
        // The full rows hold two groups for each binned group, which doubles both the byte offset
        // and the count.
        jov::unpackMipi10(quad, upper.data(), 2 * groups);
        jov::unpackMipi10(quad + image.quadStride, lower.data(), 2 * groups);
        jov::binRow(upper.data(), lower.data(), binned.data(), pixels);
        jov::packMipi10(binned.data(), image.binned + row * image.stride + first * jov::kMipiBytes, groups);
    }
}

// The binned pixels of a stretch of the full image, widened to whole groups of four.
void alignedStretch(uint32_t start, uint32_t length, int align, int64_t& first, int64_t& end) {
    // A start above the int32_t range counts as negative, so a stretch may begin before the image.
    // With start 100, length 200 and align 8, from is 100 and to is 308.
    const int64_t from = int32_t(start), to = from + int32_t(length) + align;
    // Halves and rounds down to a group in one step: (100 - 8) / 8 * 4 = 44. A stretch that begins
    // before the image is cut at 0.
    first = std::max<int64_t>(0, (from - align) / 8 * 4);
    // On entry end holds the size of the binned image, which stays the upper limit. In the example
    // (308 / 2 + 3) / 4 * 4 = 156, so binned pixels 44 to 155 cover full pixels 88 to 311.
    end = std::min(end, (to / 2 + 3) / 4 * 4);
}

// Locks both buffers and picks the kernel by the format of the full image. Any other format keeps
// the status of -1, just as a failed lock does.
int binFrame(AHardwareBuffer* quad, AHardwareBuffer* binned) {
    const PlaneLock in(quad, kLockReadWrite), out(binned, kLockReadWrite);
    if (!in || !out) return -1;
    const VynBufferPlanes &from = in.planes, &to = out.planes;
    const VynBufferPlane &src = from.planes[0], &dst = to.planes[0];
    int status = -1;
    // Row strides of planes count bytes, but the 16-bit version counts samples: 8192 bytes become
    // 4096. The packed version below takes bytes as they are.
    if (from.format == kRaw16)
        status = VYNFormatConverter::quad2binning(reinterpret_cast<uint16_t*>(src.data),
                                                  reinterpret_cast<uint16_t*>(dst.data), from.width, from.height,
                                                  src.rowStride / 2, to.width, to.height, dst.rowStride / 2);
    else if (from.format == kRaw10)
        status = VYNFormatConverter::quad2binningRaw10(src.data, dst.data, from.width, from.height, src.rowStride,
                                                       to.width, to.height, dst.rowStride);
    if (status == 0)
        VYN_LOGI(LOGIC, "%s success, quad size: %dx%d, binning size: %dx%d",
                 from.format == kRaw16 ? "quad2binning" : "quad2binningRaw10", from.width, from.height, to.width,
                 to.height);
    return status;
}

}  // namespace

// Allocates a buffer of half the size in the frame's own format and gives it to the caller, who
// then owns it. Null means that the allocation, a lock or the binning failed.
void* VYNFormatConverter::quad2binning(VYNBufferInfo frame) {
    VYN_TRACE("quad2binning");
    VynBufferDesc desc;
    camVynBufferDesc(frame.imageBuffer, &desc);
    AHardwareBuffer* made = nullptr;
    VYNMemTrace::HardwareBuff::allocate(desc.width >> 1, desc.height >> 1, desc.format, &made, kImageUsage,
                                        __FILE_NAME__, __LINE__);
    // The reference holds the new buffer until the binning has succeeded; only then does release
    // hand it over.
    BufferRef binned(made);
    if (binned && binFrame(frame.imageBuffer, binned.get()) == 0) return binned.release();
    VYN_LOGE(LOGIC, "quad2binning fail");
    return nullptr;
}

int VYNFormatConverter::quad2binning(uint16_t* pQuadbyer, uint16_t* pBinning, int quadbyerWidth, int quadbyerHeight,
                                     int quadbyerStride, int binningWidth, int binningHeight, int binningStride) {
    const Binning<uint16_t> image{pQuadbyer,      pBinning,     quadbyerWidth, quadbyerHeight,
                                  quadbyerStride, binningWidth, binningHeight, binningStride};
    if (!image.accepted()) return -1;
    AutoTimeCalculater timer("VYNFormatConverter::quad2binning", 0, 0);
    // Works on what both images can hold: a full width of 4000 and a binned width of 1999 give
    // 1999 columns.
    bin(image, image.whole());
    return 0;
}

// The region and the margin around it count pixels of the full image and of the binned one. The last two rows and
// columns of the region stay as they are, of an odd one the last.
int VYNFormatConverter::quad2binningWithROI(uint16_t* pQuadbyer, uint16_t* pBinning, int quadbyerWidth,
                                            int quadbyerHeight, int quadbyerStride, int binningWidth, int binningHeight,
                                            int binningStride, VYNRECT* pROI, int align) {
    // These limits count binned pixels, and the smaller image sets them.
    const int64_t binningWidthMin = std::min(quadbyerWidth / 2, binningWidth);
    const int64_t binningHeightMin = std::min(quadbyerHeight / 2, binningHeight);
    if (!pQuadbyer || !pBinning || !pROI ||
        std::min({quadbyerWidth, quadbyerHeight, quadbyerStride, binningWidth, binningHeight, binningStride}) < 1 ||
        quadbyerStride < 2 * binningWidthMin || binningStride < binningWidthMin) {
        VYN_LOGE(LOGIC,
                 "pQuadbyer %p pBinning %p quadbyerWidth %d binningWidth %d quadbyerHeight %d quadbyerStride "
                 "%dbinningWidth %d binningHeight %d binningStride %d pROI %p",
                 pQuadbyer, pBinning, quadbyerWidth, binningWidth, quadbyerHeight, quadbyerStride, binningWidth,
                 binningHeight, binningStride, pROI);
        return -1;
    }
    AutoTimeCalculater timer("VYNFormatConverter::quad2binningWithROI", 0, 0);
    // The start is halved into binned pixels, and the margin is then taken off in binned pixels.
    // The result is cut at 0 and made even, so that the mosaic's pattern is kept: start 101 with
    // align 8 gives 50 - 8 = 42.
    auto startOf = [&](uint32_t start) { return std::max<int64_t>(int64_t{start >> 1} - align, 0) & ~1; };
    auto lengthOf = [&](uint32_t length, int64_t limit) {
        // Half the length plus the margin on both sides: (200 + 4 * 8) / 2 = 116, which is 100 + 2
        // * 8. It never exceeds the binned size.
        return std::min((int64_t{length} + 4 * int64_t{align}) >> 1, limit);
    };
    int64_t left = startOf(pROI->left), top = startOf(pROI->top);
    const int64_t width = lengthOf(pROI->width, binningWidthMin), height = lengthOf(pROI->height, binningHeightMin);
    VYN_LOGD(LOGIC,
             "roi left:%d, top:%d, width:%d, height:%d,binning width:%d,height:%d, qbc width:%d, height:%d, "
             "binningWidthMin:%d, binningHeightMin:%d",
             int(left), int(top), int(width), int(height), binningWidth, binningHeight, quadbyerWidth, quadbyerHeight,
             int(binningWidthMin), int(binningHeightMin));
    // A region that reaches past the edge is moved back, not shortened. With 1500 rows, top 1450
    // and height 116 end at 1566, so top becomes 1384. Since the height was capped at the same
    // limit, the move does not go below 0.
    if (top + height > binningHeightMin) {
        top = (binningHeightMin - height) & ~1;
        VYN_LOGI(LOGIC, "convert top:%d, height:%d, binningHeight:%d, binningHeightMin:%d", int(top), int(height),
                 binningHeight, int(binningHeightMin));
    }
    // The same shift for columns; rounding down to even again keeps the colours in their places.
    if (left + width > binningWidthMin) {
        left = (binningWidthMin - width) & ~1;
        VYN_LOGI(LOGIC, "convert left:%d, width:%d, binningWidth:%d, binningWidthMin:%d", int(left), int(width),
                 binningWidth, int(binningWidthMin));
    }
    // At two pixels or fewer nothing is left once the last ones are spared. That counts as
    // success, and the binned image is not touched.
    if (height < 3 || width < 3) return 0;
    // Both ends come out even: a width of 116 gives (116 - 1) & ~1 = 114 columns, and one of 117
    // gives 116.
    bin(Binning<uint16_t>{pQuadbyer, pBinning, quadbyerWidth, quadbyerHeight, quadbyerStride, binningWidth,
                          binningHeight, binningStride},
        {left, top, left + ((width - 1) & ~1), top + ((height - 1) & ~1)});
    return 0;
}

int VYNFormatConverter::quad2binningRaw10(uint8_t* pQuadbyer, uint8_t* pBinning, int quadbyerWidth, int quadbyerHeight,
                                          int quadbyerStride, int binningWidth, int binningHeight, int binningStride) {
    AutoTimeCalculater timer("VYNFormatConverter::quad2binningRaw10", 0, 0);
    // The region counts pixels of the full image. Taking the whole frame without a margin lets
    // this version share one path with those that take a region.
    VYNRECT whole{0, 0, uint32_t(quadbyerWidth), uint32_t(quadbyerHeight)};
    return quad2binningRaw10WithROINeon(pQuadbyer, pBinning, quadbyerWidth, quadbyerHeight, quadbyerStride,
                                        binningWidth, binningHeight, binningStride, &whole, 0);
}

int VYNFormatConverter::quad2binningRaw10WithROI(uint8_t* pQuadbyer, uint8_t* pBinning, int quadbyerWidth,
                                                 int quadbyerHeight, int quadbyerStride, int binningWidth,
                                                 int binningHeight, int binningStride, VYNRECT* pROI, int align) {
    return quad2binningRaw10WithROINeon(pQuadbyer, pBinning, quadbyerWidth, quadbyerHeight, quadbyerStride,
                                        binningWidth, binningHeight, binningStride, pROI, align);
}

// Unlike the 16-bit version, this one counts the margin in pixels of the full image, and it cuts a
// region at the edge instead of moving it. Rows are widened to multiples of four just like
// columns.
int VYNFormatConverter::quad2binningRaw10WithROINeon(uint8_t* pQuadbyer, uint8_t* pBinning, int quadbyerWidth,
                                                     int quadbyerHeight, int quadbyerStride, int binningWidth,
                                                     int binningHeight, int binningStride, VYNRECT* pROI, int align) {
    const Binning<uint8_t> image{pQuadbyer,      pBinning,     quadbyerWidth, quadbyerHeight,
                                 quadbyerStride, binningWidth, binningHeight, binningStride};
    // A missing region is turned away here, before the lines below read through its pointer.
    if (!image.accepted(pROI != nullptr)) return -1;
    // Such widths are logged but not refused: with a binned width of 1002, bin fills 1000 columns
    // and leaves the last two.
    if (binningWidth % 4 || quadbyerWidth % 4)
        VYN_LOGE(LOGIC, "quadbyerWidth[%d] and binningWidth[%d] must be multiple of 4 pixels!", quadbyerWidth,
                 binningWidth);
    // Right and bottom of the whole image go in as limits and come back as the ends of the region.
    Region region = image.whole();
    alignedStretch(pROI->left, pROI->width, align, region.left, region.right);
    alignedStretch(pROI->top, pROI->height, align, region.top, region.bottom);
    bin(image, region);
    return 0;
}

// Works in blocks of 4 x 4 pixels and leaves the rest of the mosaic image as it is: 4002 x 3001
// pixels make 1000 x 750 blocks. Strides count samples. An image smaller than one block succeeds
// without any change.
int VYNFormatConverter::remosaic(uint16_t* pQuadbyer, uint16_t* pBayer, int quadbyerWidth, int quadbyerHeight,
                                 int quadbyerStride, int pBayerWidth, int pBayerHeight, int pBayerStride) {
    const int columns = std::min(quadbyerWidth, pBayerWidth) / 4, rows = std::min(quadbyerHeight, pBayerHeight) / 4;
    if (!pQuadbyer || !pBayer ||
        std::min({quadbyerWidth, quadbyerHeight, quadbyerStride, pBayerWidth, pBayerHeight, pBayerStride}) < 1 ||
        std::min(quadbyerStride, pBayerStride) < 4 * columns) {
        VYN_LOGE(LOGIC,
                 "pQuadbyer %p pBayer %p quadbyerWidth %d quadbyerHeight %d quadbyerStride %d pBayerWidth %d "
                 "pBayerHeight %d pBayerStride %d",
                 pQuadbyer, pBayer, quadbyerWidth, quadbyerHeight, quadbyerStride, pBayerWidth, pBayerHeight,
                 pBayerStride);
        return -1;
    }
    jov::remosaicBlocks(pQuadbyer, pBayer, columns, rows, quadbyerStride, pBayerStride);
    return 0;
}

// Takes the nearest cell of 2 x 2 pixels, so that the colours stay in their places.
int VYNFormatConverter::resizeRaw(uint16_t* pSrc, uint16_t* pDst, int srcWidth, int srcHeight, int srcStride,
                                  int dstWidth, int dstHeight, int dstStride) {
    // The source needs one whole cell, or size - 2 in cellOf would be negative. A destination one
    // pixel wide or high is accepted, but the loops then write nothing.
    if (!pSrc || !pDst || std::min(srcWidth, srcHeight) < 2 || std::min(dstWidth, dstHeight) < 1 ||
        srcStride < srcWidth || dstStride < dstWidth) {
        VYN_LOGE(LOGIC, "pSrc %p pDst %p srcWidth %d srcHeight %d srcStride %d dstWidth %d dstHeight %d dstStride %d",
                 pSrc, pDst, srcWidth, srcHeight, srcStride, dstWidth, dstHeight, dstStride);
        return -1;
    }
    AutoTimeCalculater timer("VYNFormatConverter::resizeRaw", 0, 0);
    // Scales the position, keeps a whole cell inside the image and rounds down to even. From 4000
    // to 1500 pixels, position 2 gives int(5.33) = 5 and then 4. For a size of 5 the last cell
    // begins at 3 & ~1 = 2.
    auto cellOf = [](float scale, int at, int size) { return std::min(int(scale * float(at)), size - 2) & ~1; };
    const float xScale = float(srcWidth) / float(dstWidth), yScale = float(srcHeight) / float(dstHeight);
    // Only complete cells are written, so an odd last row or column of the destination keeps its
    // content.
    for (int y = 0; y + 1 < dstHeight; y += 2) {
        const uint16_t* from = pSrc + ptrdiff_t{cellOf(yScale, y, srcHeight)} * srcStride;
        uint16_t* to = pDst + ptrdiff_t{y} * dstStride;
        for (int x = 0; x + 1 < dstWidth; x += 2) {
            const uint16_t* cell = from + cellOf(xScale, x, srcWidth);
            // One 32-bit value carries two neighbouring samples, so two copies move a whole cell.
            jov::store(to + x, jov::load<uint32_t>(cell));
            jov::store(to + dstStride + x, jov::load<uint32_t>(cell + srcStride));
        }
    }
    return 0;
}

}  // namespace android
