/*
 * Splits a watermark bitmap into luma, chroma and a separate alpha plane. shiftsOf turns the
 * channel order into bit positions for the kernel, and a failure shows only in the log.
 */
#include <pictral/VYNFormatConverter.h>

#include "base/AutoTimeCalculater.h"
#include "image/kernel/JovStatus.h"
#include "image/kernel/WatermarkYuv.h"

#include <pictral/VYNCoreLog.h>

namespace android {
namespace {

// Bit positions of red, green, blue and alpha in a little-endian word. BGRA has blue in the first
// byte and red in the third, hence 16, 8, 0, 24. Any format not named here is read as RGBA.
jov::ChannelShifts shiftsOf(RGBAFormat format) {
    switch (format) {
        case RGBA_FORMAT_BGRA:
            return {16, 8, 0, 24};
        case RGBA_FORMAT_ARGB:
            return {8, 16, 24, 0};
        default:
            return {0, 8, 16, 24};
    }
}

}  // namespace

void VYNFormatConverter::rgba2yuvWithAlphaInfo(const buffer_info_t& bitmap, const VynBufferPlanes& planes,
                                               unsigned char* alpha, int alphaStride, RGBAFormat format,
                                               bool premultiplied) {
    const AutoTimeCalculater timer("rgba2yuvWithAlphaInfo", 0, 0);
    const VynBufferPlane &luma = planes.planes[0], &chroma = planes.planes[1];
    const int status = jov::watermarkToYuv({static_cast<const uint8_t*>(bitmap.data), luma.data, chroma.data, alpha,
                                            int32_t(bitmap.width), int32_t(bitmap.height), int32_t(bitmap.stride),
                                            int32_t(luma.rowStride), int32_t(chroma.rowStride), alphaStride},
                                           shiftsOf(format), premultiplied);
    if (status != jov::Ok) VYN_LOGE(LOGIC, "rgba2NV21 err = %d", status);
}

}  // namespace android
