#pragma once

// Entries of libquilluhdr.so, which makes gain maps, joins them to JPEGs and applies them. Any thread may call them,
// several at once.

#include <pictral/Export.h>

#include <cstdint>
#include <string>

namespace android {

enum UhdrFormat : int32_t {
    UHDR_FORMAT_DEFAULT = -1,  // NV21, P010 with high samples, or a gain map of packed RGB888
    UHDR_FORMAT_RGBA = 3,
    UHDR_FORMAT_RGBA10 = 6  // words with red in the low 10 bits, then green, blue and 2 bits of alpha
};
constexpr int kUhdrOutputHlg = 3;

// Strides count samples, of a gain map pixels; 0: as long as the image is wide. 10-bit images are HLG and have the
// colours of the 8-bit ones.
struct UhdrImage {
    void* data = nullptr;
    uint64_t width = 0, height = 0;
    int32_t colorGamut = 0;
    void* chromaData = nullptr;
    uint64_t lumaStride = 0, chromaStride = 0;
    int32_t formatCode = UHDR_FORMAT_DEFAULT;
};

// A JPEG may have anything behind its end. Of a destination only maxLength bytes are written.
struct UhdrCompressedImage {
    void* data = nullptr;
    int32_t length = 0, maxLength = 0, colorGamut = 0;
};

// Brightness as multiples of the SDR white.
struct UhdrMetadata {
    std::string version;
    float maxContentBoost = 0, minContentBoost = 0, gamma = 0, offsetSdr = 0, offsetHdr = 0, hdrCapacityMin = 0,
          hdrCapacityMax = 0, hdrRatioHint = 0;
};

struct UhdrAuxData {
    void* data = nullptr;
    int32_t length = 0;
};

// How the JPEG of a picture may lie: turned by that many degrees, and its height then.
struct UhdrInfo {
    int32_t orientation = 0, extent = 0, reserved = 0;
};

}  // namespace android

// All give 0 on success. Blocks that they allocate come from malloc and are the caller's.
PICTRAL_COMPANION_API int generateGainMapExternalAPI2(android::UhdrImage* p010, android::UhdrImage* nv21,
                                                      android::UhdrAuxData* aux, int one, android::UhdrMetadata* out,
                                                      android::UhdrImage* map);
PICTRAL_COMPANION_API int compressGainMapExternal(android::UhdrImage* map, android::UhdrCompressedImage* out);
// The block has exifBytes more than the stream.
PICTRAL_COMPANION_API int compressNV21External(android::UhdrImage* nv21, android::UhdrCompressedImage* out, int quality,
                                               int exifBytes);
// The JPEG with a gain map made from both images, or with the given one.
PICTRAL_COMPANION_API int encodeJPEGRExternalAPI2(android::UhdrImage* p010, android::UhdrImage* nv21,
                                                  android::UhdrCompressedImage* sdr, android::UhdrInfo* info, int zero,
                                                  android::UhdrCompressedImage* out);
PICTRAL_COMPANION_API int encodeJPEGRExternalAPI4(android::UhdrCompressedImage* sdr, android::UhdrCompressedImage* map,
                                                  android::UhdrMetadata* metadata, android::UhdrCompressedImage* out);
// Gives UHDR_FORMAT_RGBA10 pixels without padding. maxBoost is what the screen can show.
PICTRAL_COMPANION_API int applyGainmapExternalAPI(android::UhdrImage* sdr, android::UhdrImage* map,
                                                  android::UhdrMetadata* metadata, int outputFormat, float maxBoost,
                                                  android::UhdrImage* out);

using android::kUhdrOutputHlg;
using android::UhdrAuxData;
using android::UhdrCompressedImage;
using android::UhdrFormat;
using android::UhdrImage;
using android::UhdrInfo;
using android::UhdrMetadata;
using enum android::UhdrFormat;
