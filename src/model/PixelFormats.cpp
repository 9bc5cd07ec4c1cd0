#include "model/PixelFormats.h"

namespace android {

const PixelLayout& pixelLayout(uint32_t format) {
    static constexpr PixelLayout layouts[] = {
        {kNv21, "NV21", 1, Chroma::Pairs},         {kNv12, "NV12", 1, Chroma::Pairs},
        {kP010, "YCBCR_P010", 2, Chroma::Pairs},   {kVendorP010, "P010", 2, Chroma::Pairs},
        {kRaw16, "RAW16", 2, Chroma::None, false}, {kRaw10, "RAW10", 1, Chroma::None},
        {kBlob, "BLOB", 1, Chroma::None},          {kY8, "Y8", 1, Chroma::None},
        {kY16, "UNKNOWN", 2, Chroma::None},        {kYv12, "YV12", 1, Chroma::Planes},
        {34, "PRIVATE", 1, Chroma::Pairs},         {3, "RGB", 3, Chroma::None},
        {9729, "UNKNOWN", 1, Chroma::Pairs},  // the chip maker's forms of NV12 and NV21
        {9730, "UNKNOWN", 1, Chroma::Pairs},
    };
    static constexpr PixelLayout other{0, "UNKNOWN", 1, Chroma::None};
    for (const auto& layout : layouts)
        if (layout.format == format) return layout;
    return other;
}

}  // namespace android
