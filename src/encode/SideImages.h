#pragma once

#include <pictral/JpegCodecState.h>
#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

namespace android {

// The pictures that a capture is delivered with beside its main one, and the quick view that precedes it.

// Puts a stream into a record's field, whose former one is freed.
void setStream(VYNData& field, VYNData stream);

// Both add 16 to the length. The first takes packed rows, whatever stride the buffer reports. Without a stream the
// result is empty.
void swJpegEncodeGray(void* grayBuffer, int width, int height, VYNBuffer* jpeg, int quality);
void swJpegEncode(void* imageBuffer, VYNData* jpeg, int quality, VynColorSpace colorSpace);

// What the application asked of a picture, from the metadata of the base frame.
struct JpegRequest {
    int32_t orientation = 0;
    uint8_t quality = 95;

    explicit JpegRequest(const PictralData& data);
};

void encodeSrcImageBuffer(PictralData* data, const JpegRequest& request);
void encodeLinearMasks(PictralData& data);
void encodeWatermarkImage(PictralData& data, const JpegRequest& request);
void encodeWatermarkOverlay(PictralData& data, WatermarkOverlayElement& overlay);
// All side images of a record, beside its main encode or after it; nothing when `run` is false. It touches neither
// codecSize nor input slot 0, nor reads the request from the metadata, which the hardware encoder changes meanwhile.
int paralswEncoder(PictralData* data, const JpegRequest& request, bool run);

// The parts of a HEIF picture, which the client encodes.
int heifCodecProcess(PictralData* data, void** out, VYNExifData& exif, VYNHeifInfo& heif);
// Has the client encode one 10-bit image; the length of the traced block in heifData, 0 on any failure.
int heifCodecProcess(PictralData* data, void* yuvBuffer, void*& heifData, bool isOverlay);

void dumpGroupJpeg(PictralData* data, void** jpegBuffer, long long frameId);

// Hands the client a small copy of input slot 0 before the capture is encoded.
void generateQuickView(PictralData* data);

}  // namespace android
using android::dumpGroupJpeg;
using android::encodeLinearMasks;
using android::encodeSrcImageBuffer;
using android::encodeWatermarkImage;
using android::encodeWatermarkOverlay;
using android::generateQuickView;
using android::heifCodecProcess;
using android::JpegRequest;
using android::paralswEncoder;
using android::setStream;
using android::swJpegEncode;
using android::swJpegEncodeGray;
