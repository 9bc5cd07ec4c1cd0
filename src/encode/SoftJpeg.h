#pragma once

#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

#include <cstdio>  // jpeglib.h needs it
#include <memory>

#include <jpeglib.h>

namespace android {

// An image for the software encoder: luma and interleaved chroma, or a single channel. The caller owns the planes.
struct VYNJpegInImage {
    uint32_t format = 0;  // 17: Cr before Cb; 35: Cb before Cr; not read for a single channel
    uint32_t width = 0, height = 0;
    uint32_t stride = 0;
    const uint8_t* yData = nullptr;
    uint32_t uvStride = 0;
    const uint8_t* uvData = nullptr;
};

bool isJpegInputFormat(uint32_t format);

// A picture, locked for the encoder. 10-bit samples, which stand in the high bits, are converted. A packed picture has
// rows as long as it is wide, whatever its buffer reports.
class JpegInput {
public:
    explicit JpegInput(AHardwareBuffer* picture, bool packed = false);
    explicit operator bool() const { return image.yData != nullptr; }

    VYNJpegInImage image;

private:
    bool convert(const VYNJpegInImage& p010, uint32_t rows);

    PlaneLock mLock;
    std::unique_ptr<uint8_t, NativeFree> mConverted;
};

constexpr uint32_t kJpegTail = 16;  // zeros behind each stream, which lengths handed on include

// Encodes an image into a block: a gray one (JCS_GRAYSCALE), or a colour one with jcs 0, which leaves the choice of the
// way to the colour space. *outSize is the block's size on entry, then the length of the stream without its tail. 0, or
// -1; a *outSize above the block's size is then what the picture takes. Any number of threads may encode at once.
int sw_encode_data(VYNJpegInImage* image, unsigned char* outBuffer, int quality, unsigned long* outSize,
                   VYNExifData* exif, VynColorSpace colorSpace, J_COLOR_SPACE jcs);

// Encodes input slot 0 into the buffer and sets codecSize; under the codec service's lock. A buffer that is too small
// is replaced by a larger one, which belongs to the caller like the first.
int sw_jpeg_enc(PictralData* data, void** out, void* algoLibHandle);
int super_text_enc(PictralData* data, AHardwareBuffer*& out);

// Puts a buffer of that many bytes in the place of the given one, which stays when there is no memory.
bool replaceOutputBuffer(AHardwareBuffer*& buffer, uint32_t capacity);

// The rows of an image, between jpeg_start_compress and jpeg_finish_compress. What they allocate belongs to the
// encoder, since its errors jump over them.
void swJpegWriteYUVData(j_compress_ptr cinfo, const VYNJpegInImage* image);
void compressSingleChannel(j_compress_ptr cinfo, const VYNJpegInImage* image);
void swJpegWriteRGBData(j_compress_ptr cinfo, const VYNJpegInImage* image);

}  // namespace android
using android::isJpegInputFormat;
using android::JpegInput;
using android::kJpegTail;
using android::replaceOutputBuffer;
using android::super_text_enc;
using android::sw_encode_data;
using android::sw_jpeg_enc;
using android::VYNJpegInImage;
