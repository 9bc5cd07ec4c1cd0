#include "model/PixelFormats.h"

namespace android {

const PixelLayout& pixelLayout(uint32_t format) {
    static constexpr PixelLayout layouts[] = {
        {17, "NV21", 1, Chroma::Pairs},
        {35, "NV12", 1, Chroma::Pairs},
        {54, "YCBCR_P010", 2, Chroma::Pairs},
        {0x7FA30C0A, "P010", 2, Chroma::Pairs},
        {32, "RAW16", 2, Chroma::None, false},
        {37, "RAW10", 1, Chroma::None},
        {33, "BLOB", 1, Chroma::None},
        {0x20203859, "Y8", 1, Chroma::None},
        {0x20363159, "UNKNOWN", 2, Chroma::None},  // Y16
        {0x32315659, "YV12", 1, Chroma::Planes},
        {34, "PRIVATE", 1, Chroma::Pairs},
        {3, "RGB", 3, Chroma::None},
        {9729, "UNKNOWN", 1, Chroma::Pairs},  // the chip maker's forms of NV12 and NV21
        {9730, "UNKNOWN", 1, Chroma::Pairs},
    };
    static constexpr PixelLayout other{0, "UNKNOWN", 1, Chroma::None};
    for (const auto& layout : layouts)
        if (layout.format == format) return layout;
    return other;
}

}  // namespace android
