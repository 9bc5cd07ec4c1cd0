/*
 * Cuts a region out of an image of 16-bit samples and resizes it to the size of the destination.
 * cropY16 takes single planes and refuses a region that reaches outside the image, while scale
 * takes RawImage records with one or three channels and clips the region instead. Both work out a
 * start address and byte strides in 64 bits and leave the interpolation to a resize function.
 */
#include "base/AutoTimeCalculater.h"
#include "image/ClipRect.h"
#include "image/kernel/Bilinear15.h"
#include "model/CaptureImages.h"
#include "model/PixelFormats.h"

#include <pictral/UpScale.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include <algorithm>

namespace android {
namespace {

// Records without a stride, or with one that is too short, describe packed rows.
int64_t strideOf(uint32_t stride, int64_t rowBytes) { return std::max<int64_t>(stride, rowBytes); }

}  // namespace

int VYNFormatConverter::cropY16(VynBufferPlanes& src, VynBufferPlanes& dst, VYNRECT* rect) {
    // Without a format, the destination is taken for one of the same kind.
    const bool fits = dst.format == 0 || pixelLayout(dst.format).sampleBytes == 2;
    if (!isSixteenBitPlane(src.format) || !fits) {
        VYN_LOGI(LOGIC, "unsupported format %u", fits ? src.format : dst.format);
        return -1;
    }
    const VYNRECT region = rect ? *rect : VYNRECT{0, 0, src.width, src.height};
    if (!liesInside(region, src.width, src.height)) {
        VYN_LOGE(LOGIC, "region %u %u %ux%u lies outside %ux%u", region.left, region.top, region.width, region.height,
                 src.width, src.height);
        return -1;
    }
    // An empty destination counts as success, but only after the formats and the region have been
    // accepted.
    if (dst.width == 0 || dst.height == 0) return 0;

    const VynBufferPlane &from = src.planes[0], &to = dst.planes[0];
    const int64_t srcStride = strideOf(from.rowStride, 2 * int64_t{src.width});
    // Null stays null here, since adding an offset would disguise it. For a region at left 10 and
    // top 4 in packed rows 100 wide, the start is 4 * 200 + 20 = 820 bytes in.
    const uint8_t* start = from.data ? from.data + region.top * srcStride + 2 * int64_t{region.left} : nullptr;
    const int status =
        jov::resizeChecked(jov::resizeSamples15, 2, start, to.data, int(region.width), int(region.height),
                           int(dst.width), int(dst.height), srcStride, strideOf(to.rowStride, 2 * int64_t{dst.width}));
    return status == jov::Ok ? 0 : -1;
}

int VYNFormatConverter::scale(RawImage* in, RawImage* out, VYNRECT* crop) {
    AutoTimeCalculater timer("VYNFormatConverter::scale", 0, 0);
    if (!in || !out || in->format > RawImage::FORMAT_THREE_CHANNELS || out->format > RawImage::FORMAT_THREE_CHANNELS)
        return -1;
    const bool isRgb = in->format == RawImage::FORMAT_THREE_CHANNELS;
    // Channels are not converted, so both images must have three of them or neither.
    if (isRgb != (out->format == RawImage::FORMAT_THREE_CHANNELS)) return -1;
    // Has to come before data is read for the start address.
    if (!mapPixels(*in) || !mapPixels(*out)) return -1;

    const VYNRECT region = clipped(crop ? *crop : VYNRECT{0, 0, in->width, in->height}, in->width, in->height);
    const int pixelBytes = isRgb ? 6 : 2;
    const int64_t inStride = strideOf(in->rowStride, int64_t{pixelBytes} * in->width);
    const int64_t outStride = strideOf(out->rowStride, int64_t{pixelBytes} * out->width);
    // The strides are narrowed to int for UpScaleRaw, so larger ones are refused: a packed RGB row
    // of 400 million pixels would take 2.4 billion bytes.
    if (region.width == 0 || region.height == 0 || std::max(inStride, outStride) > INT32_MAX) return -1;
    const uint8_t* start =
        static_cast<const uint8_t*>(in->data) + region.top * inStride + int64_t{pixelBytes} * region.left;
    int status;
    if (isRgb)
        status =
            jov::resizeChecked(jov::resizeRgb15, pixelBytes, start, static_cast<uint8_t*>(out->data), int(region.width),
                               int(region.height), int(out->width), int(out->height), inStride, outStride);
    else
        status =
            UpScaleRaw(reinterpret_cast<const uint16_t*>(start), static_cast<uint16_t*>(out->data), int(region.width),
                       int(region.height), int(out->width), int(out->height), int(inStride), int(outStride));
    return status == 0 ? 0 : -1;
}

}  // namespace android
