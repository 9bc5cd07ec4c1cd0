// Masks of the segmentation, and their record in a result's file.

#include <pictral/VYNPreProcessorResult.h>

#include "storage/VYNSerializeUtils.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMemTrace.h>

#include <malloc.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <tuple>
#include <utility>

namespace android {
namespace {

using Mask = SegResultIOFormat::SegYUV;

// Widened before the multiplication, so that the product is formed in 64 bits.
int64_t lumaSize(const Mask& mask) { return int64_t{mask.width} * mask.height; }
// Taken as the difference, so that luma and chroma always add up to the rounded total. For 5x3 the
// luma is 15, the total 45 / 2 = 22 and the chroma 7.
int64_t chromaSize(const Mask& mask) { return lumaSize(mask) * 3 / 2 - lumaSize(mask); }
int64_t storedSize(const Mask& mask) { return mask.luma ? lumaSize(mask) + (mask.chroma ? chromaSize(mask) : 0) : 0; }

void writeMask(int fd, const Mask& mask) {
    // Without planes there is no mask, whatever its sizes say.
    const int32_t sizes[4] = {mask.auxWidth, mask.auxHeight, mask.width, mask.height}, none[4] = {};
    const auto bytes = static_cast<uint64_t>(storedSize(mask));
    // The record is four sizes, the byte count and then the planes. An empty mask still writes its
    // 24 bytes of zeros, so the reader finds the next record. Any change here has to be made in
    // readMask and getSerializeSize too.
    VYNSerializeUtils::serWrite(fd, mask.luma ? sizes : none, sizeof(sizes));
    VYNSerializeUtils::serWrite(fd, &bytes, sizeof(bytes));
    if (!mask.luma) return;
    // The planes follow each other without a gap, as the reader takes them as one buffer.
    VYNSerializeUtils::serWrite(fd, mask.luma, lumaSize(mask));
    if (mask.chroma) VYNSerializeUtils::serWrite(fd, mask.chroma, chromaSize(mask));
}

bool readMask(FILE* file, Mask& mask) {
    int32_t sizes[4] = {};
    uint64_t bytes = 0;
    void* planes = nullptr;
    VYNSerializeUtils::serRead(sizes, sizeof(sizes), 1, file);
    VYNSerializeUtils::unSerializeBufferRead(file, &bytes, &planes);
    std::tie(mask.auxWidth, mask.auxHeight, mask.width, mask.height) = std::tie(sizes[0], sizes[1], sizes[2], sizes[3]);
    // The mask gets the buffer before the checks, so that a refused record doesn't lose it. chroma
    // isn't set, even when the buffer holds it.
    mask.luma = static_cast<uint8_t*>(planes);
    // Two negative sizes would multiply to a plausible positive one: -4 by -2 gives 8.
    if (VYNSerializeUtils::hasError() || *std::min_element(sizes, sizes + 4) < 0) return false;
    const auto luma = static_cast<uint64_t>(lumaSize(mask));
    // For 4x2 only 8 bytes, luma alone, or 12, with chroma, are accepted; an empty mask passes
    // with 0. The luma is below 2^62, so three times that still fits into 64 bits.
    return bytes == luma || bytes == luma * 3 / 2;
}

}  // namespace

// Copies the pointers and not the planes, unlike the copy constructor below.
SegResultIOFormat::SegYUV::SegYUV(const SegResult::Mask& mask)
    : auxWidth(mask.auxWidth),
      auxHeight(mask.auxHeight),
      width(mask.width),
      height(mask.height),
      luma(mask.luma),
      chroma(mask.chroma) {}

SegResultIOFormat::SegYUV::SegYUV(const SegYUV& other)
    : auxWidth(other.auxWidth), auxHeight(other.auxHeight), width(other.width), height(other.height) {
    // The sizes stay although there are no planes; writeMask records such a mask as empty.
    if (!other.luma) return;
    const int64_t pixels = lumaSize(other), colours = chromaSize(other);
    // The chroma of a mask from a file stands behind its luma, though no pointer says so.
    const int64_t held = std::min<int64_t>(pixels + colours, malloc_usable_size(other.luma));
    // The usable size of a block may exceed what was asked for, hence the cap at both planes.
    // Without a chroma pointer, whatever the block holds up to that cap is copied.
    luma = static_cast<uint8_t*>(VYN_MALLOC(other.chroma ? pixels + colours : held));
    if (!luma) {
        // Clears the sizes too, so that a failed copy is an empty mask.
        release();
        return;
    }
    memcpy(luma, other.luma, other.chroma ? pixels : held);
    if (!other.chroma) return;
    // The copy has both planes in one block, even if the source had two.
    chroma = luma + pixels;
    memcpy(chroma, other.chroma, colours);
}

void SegResultIOFormat::SegYUV::release() {
    // Chroma directly behind the luma is part of its block and must not be freed by itself. The
    // test needs the width and height, so they may be cleared only afterwards.
    if (!luma || chroma != luma + lumaSize(*this)) VYN_FREE(chroma);
    VYN_FREE(luma);
    // Used for its side effect: all fields become null or 0, and a second release finds no planes.
    std::ignore = handOver();
}

SegResult::Mask SegResultIOFormat::SegYUV::handOver() {
    // Each field is emptied as it is read, so the planes have one owner afterwards.
    return {std::exchange(luma, nullptr), std::exchange(chroma, nullptr), std::exchange(auxWidth, 0),
            std::exchange(auxHeight, 0),  std::exchange(width, 0),        std::exchange(height, 0)};
}

SegResultIOFormat::SegResultIOFormat(const SegResult& result)
    : Portrait(result.portrait), Hair(result.hair), Pet(result.pet) {}

IPreProcNodeRes* SegResultIOFormat::deepCopy() const { return new SegResultIOFormat(*this); }

int64_t SegResultIOFormat::getSerializeSize() const {
    // Has to match writeMask byte for byte: 24 per mask plus its planes. Three empty masks take
    // 72, a 4x2 mask with chroma takes 36.
    int64_t size = 0;
    for (const SegYUV* mask : {&Portrait, &Hair, &Pet})
        size += 4 * sizeof(int32_t) + sizeof(uint64_t) + storedSize(*mask);
    return size;
}

bool SegResultIOFormat::serializeWrite(int fd) const {
    // The records carry no name; only this order, shared with unSerializeRead, tells them apart.
    for (const SegYUV* mask : {&Portrait, &Hair, &Pet}) writeMask(fd, *mask);
    return !VYNSerializeUtils::hasError();
}

bool SegResultIOFormat::unSerializeRead(void* file) {
    // Stops at the first bad record; masks read before it stay filled.
    for (SegYUV* mask : {&Portrait, &Hair, &Pet})
        if (!readMask(static_cast<FILE*>(file), *mask)) return false;
    return true;
}

void SegResultIOFormat::GetSegResultFromIOFormat(SegResult& out) {
    // Moves the planes out and leaves the three masks empty. Planes that out held before are not
    // freed here.
    out = {Portrait.handOver(), Hair.handOver(), Pet.handOver()};
}

void SegResultIOFormat::dump(const std::string& prefix) const {
    const std::string folder = VYNDump::getDumpPath() + std::string("segmentdump/");
    VYNDump::createDumpDirectory(folder);
    for (const auto& [mask, name] :
         {std::pair(&Portrait, "Portrait"), std::pair(&Hair, "Hair"), std::pair(&Pet, "Pet")}) {
        if (!mask->luma) continue;
        const auto sizeText = [](int32_t width, int32_t height) {
            return "_" + std::to_string(width) + "x" + std::to_string(height);
        };
        // Only the luma is dumped. Prefix "a", 4x2 and auxiliary sizes 8x6 give
        // "a_4x2_8x6_pp_out[Hair].gray".
        const std::string path = folder + prefix + sizeText(mask->width, mask->height) +
                                 sizeText(mask->auxWidth, mask->auxHeight) + "_pp_out[" + name + "].gray";
        VYN_LOGI(PRE_PROC, "dump output: %s", path.c_str());
        VYNDump::dumpImage(path.c_str(), mask->luma, lumaSize(*mask));
    }
}

}  // namespace android
