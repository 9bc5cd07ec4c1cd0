#include "encode/SideImages.h"

#include "base/AutoTimeCalculater.h"
#include "base/VYNProperties.h"
#include "encode/EncodeDump.h"
#include "encode/JpegCodec.h"
#include "encode/JpegExif.h"
#include "encode/SoftJpeg.h"
#include "image/AlignSamples.h"
#include "offline/HwSteps.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNUltraHdr.h>

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace android {
namespace {

constexpr int kColourQuality = 95, kGrayQuality = 97;

bool isPortrait(VYNCapMode mode) { return mode == 2 || mode == 3; }

// Encodes into the block that `blockOf` gives for a size, again when the stream takes more. Its length with its tail,
// or 0.
template <class BlockOf>
uint32_t encodeInto(const BlockOf& blockOf, size_t room, VYNJpegInImage& image, int quality, VynColorSpace colorSpace,
                    J_COLOR_SPACE jcs) {
    for (;;) {
        unsigned long size = room;
        uint8_t* const block = blockOf(room);
        if (!block) return 0;
        if (sw_encode_data(&image, block, quality, &size, nullptr, colorSpace, jcs) == 0) return size + kJpegTail;
        if (size <= room) return 0;
        room = size;
    }
}

VynColorSpace inputColorSpace(const PictralData& data) {
    const int dataspace = data.param("input_buffer_dataspace", 0);
    const VynColorSpace colorSpace = dataspace2Colorspace(dataspace);
    VYN_LOGI(ALGO_JPEGCODEC, "inputDataspace: %d, colorspace: %d", dataspace, colorSpace);
    return colorSpace;
}

void encodeStream(AHardwareBuffer* image, VYNData& field, int quality, VynColorSpace colorSpace) {
    const HighSamples samples(image);
    VYNData stream;
    swJpegEncode(image, &stream, quality, colorSpace);
    setStream(field, stream);
}

// The EXIF data need room behind the stream.
void writeOrientation(VYNData& jpeg, int orientation) {
    int exifBytes = 0;
    getSrcImageExifLen(exifBytes, orientation);
    VYNData turned{static_cast<uint8_t*>(VYN_MALLOC(size_t{jpeg.iSize} + exifBytes + 4)), jpeg.iSize};
    if (!turned.pData) return;
    memcpy(turned.pData, jpeg.pData, jpeg.iSize);
    writeSrcImageExif(turned.pData, &turned.iSize, orientation);
    setStream(jpeg, turned);
}

void renew(VYNBuffer*& stream) {
    VYN_DELETE(stream);
    stream = VYN_NEW(VYNBuffer);
}

void dumpMask(const VYNBuffer* jpeg, const char* kind, const LocalHDRData& size) {
    if (jpeg)
        dumpBytes(jpeg->data.data(), jpeg->data.size(), "turbohdr_%s_encode_%s__%dx%d.jpg", dumpTime().c_str(), kind,
                  size.gainMapWidth, size.gainMapHeight);
}

void encodeGainMap(LocalHDRInfo& info) {
    VYN_TRACE("gainMapencoder");
    VYN_LOGI(ALGO_JPEGCODEC, "encoding gainMap");
    const AutoTimeCalculater timer("gainMapjpeg", 0, 0);
    const LocalHDRData& size = info.localHdrData;
    renew(gGainMapEncodingBuffer);
    swJpegEncodeGray(info.gainMapBuffer, size.gainMapWidth, size.gainMapHeight, gGainMapEncodingBuffer, kGrayQuality);
    VYN_BUFFER_RELEASE(std::exchange(info.gainMapBuffer, nullptr));
    if (vynGetDebugPropInt("kelmar.vyn.debug.gainmap") != 0) dumpMask(gGainMapEncodingBuffer, "gainmap", size);
}

}  // namespace

void setStream(VYNData& field, VYNData stream) { VYN_FREE(std::exchange(field, stream).pData); }

void swJpegEncodeGray(void* grayBuffer, int width, int height, VYNBuffer* jpeg, int quality) {
    VYN_TRACE("swJpegEncodeGray");
    const PlaneLock lock(static_cast<AHardwareBuffer*>(grayBuffer), kLockReadWrite);
    VYN_LOGI(ALGO_JPEGCODEC, "grayBuf: %p, grayBufWidth: %d, grayBufHeight: %d, jpegBuf: %p, bufPlanes: %p", grayBuffer,
             width, height, jpeg, lock.planes.planes[0].data);
    const size_t pixels = size_t(std::max(width, 0)) * std::max(height, 0);
    VYNJpegInImage image;
    image.width = image.stride = width;
    image.height = height;
    image.yData = lock.planes.planes[0].data;
    jpeg->size = 0;
    if (lock && pixels > 0 && pixels <= lock.planes.size) {
        const auto blockOf = [&](size_t size) {
            jpeg->data.resize(size);
            return jpeg->data.data();
        };
        jpeg->size = encodeInto(blockOf, pixels, image, quality, VYN_COLOR_BT601_FULL, JCS_GRAYSCALE);
    }
    jpeg->data.resize(jpeg->size);
    VYN_LOGI(ALGO_JPEGCODEC, "linearMaskEncodingBuffer size: %d", static_cast<int>(jpeg->size));
}

void swJpegEncode(void* imageBuffer, VYNData* jpeg, int quality, VynColorSpace colorSpace) {
    VYN_TRACE("swJpegEncode");
    *jpeg = {};
    auto* const buffer = static_cast<AHardwareBuffer*>(imageBuffer);
    JpegInput input(buffer);
    if (!input) return;
    VynBufferDesc desc;
    camVynBufferDesc(buffer, &desc);
    const auto blockOf = [&](size_t size) {
        setStream(*jpeg, {static_cast<uint8_t*>(VYN_MALLOC(size)), 0});
        if (!jpeg->pData) VYN_LOGE(ALGO_JPEGCODEC, "jpegBuffer->pData malloc fail!");
        return jpeg->pData;
    };
    jpeg->iSize = encodeInto(blockOf, desc.sizeNoPadding, input.image, std::min(quality, 100), colorSpace, JCS_UNKNOWN);
    if (jpeg->iSize == 0) setStream(*jpeg, {});
}

void encodeSrcImageBuffer(PictralData* data, const JpegRequest& request) {
    UltraHDRInfo* const info = data->pSrcUltraHDRInfo;
    if (!info || !info->nv21Image) return;
    VYN_TRACE("srcEncoder");
    VYNData& jpeg = info->jpegrData;
    if (jpeg.pData)
        VYN_LOGI(ALGO_JPEGCODEC, "srcImage already encode: pData=%p, iSize=%d", jpeg.pData, jpeg.iSize);
    else
        encodeStream(info->nv21Image, jpeg, kColourQuality, inputColorSpace(*data));
    if (!jpeg.pData) return;
    VYN_LOGI(ALGO_JPEGCODEC, " orientation: %d", request.orientation);
    if (request.orientation != 0) writeOrientation(jpeg, request.orientation);
    if (vynGetDebugPropInt("vendor.kelmar.vyn.debug.jpegdump") == 0) return;
    VynBufferDesc desc;
    camVynBufferDesc(info->nv21Image, &desc);
    dumpBytes(jpeg.pData, jpeg.iSize, "srcImage_%s_%ux%u.jpg", dumpTime().c_str(), desc.width, desc.height);
}

void encodeLinearMasks(PictralData& data) {
    LocalHDRInfo& info = *data.pLocalHDRInfo;
    const LocalHDRData& size = info.localHdrData;
    if (info.linearMaskBuffer) {
        VYN_LOGI(ALGO_JPEGCODEC, "encoding linearmask");
        const AutoTimeCalculater timer("localHDRjpeg", 0, 0);
        renew(info.linearMaskEncodingBuffer);
        swJpegEncodeGray(info.linearMaskBuffer, size.gainMapWidth, size.gainMapHeight, info.linearMaskEncodingBuffer,
                         kGrayQuality);
    }
    if (isPortrait(data.capMode) && info.srcLinearMaskBuffer) {
        VynBufferDesc desc;
        camVynBufferDesc(info.srcLinearMaskBuffer, &desc);
        renew(info.srcLinearMaskEncodingBuffer);
        swJpegEncodeGray(info.srcLinearMaskBuffer, desc.width, desc.height, info.srcLinearMaskEncodingBuffer,
                         kGrayQuality);
    } else {
        if (isPortrait(data.capMode)) VYN_LOGI(ALGO_JPEGCODEC, "srcLinearMaskBuffer is NULL");
        VYN_LOGI(ALGO_JPEGCODEC, "srcLinearMaskEncodingBuffer is NULL");
    }
    if (vynGetDebugPropInt("kelmar.vyn.debug.localhdr") == 0) return;
    dumpMask(info.linearMaskEncodingBuffer, "linearmask", size);
    dumpMask(info.srcLinearMaskEncodingBuffer, "srclinearmask", size);
}

void encodeWatermarkImage(PictralData& data, const JpegRequest& request) {
    VYN_TRACE("watermarkEncoder");
    VYN_LOGI(ALGO_JPEGCODEC, "exifData->jpegQuality : %d", request.quality);
    encodeStream(data.watermarkCaptureImage.image, data.watermarkCaptureImage.encoded, request.quality,
                 inputColorSpace(data));
}

void encodeWatermarkOverlay(PictralData& data, WatermarkOverlayElement& overlay) {
    VYN_TRACE("watermarkEncoder");
    const VynColorSpace colorSpace = inputColorSpace(data);
    VYN_LOGI(ALGO_JPEGCODEC, "watermark overlay capture image codec");
    encodeStream(overlay.image, overlay.encoded, kColourQuality, colorSpace);
    if (data.param("ultra_hdr_enable", false))
        VYNUltraHdr::waterMarkSrcJpegrCodec(&data, overlay.encoded, overlay.gainmap);
}

int paralswEncoder(PictralData* data, const JpegRequest& request, bool run) {
    if (!run) return 0;
    VYN_LOGI(ALGO_JPEGCODEC, "swEncoderForDepthandMask pid: %d", gettid());
    const AutoTimeCalculater timer("swEncoderForDepthandMask", 0, 0);
    // With a gain map the source image becomes a JPEG elsewhere.
    if (!data->param("ultra_hdr_enable", false)) encodeSrcImageBuffer(data, request);
    if (data->watermarkCaptureImage.image) encodeWatermarkImage(*data, request);
    for (WatermarkOverlayElement& overlay : data->watermarkOverlayElements)
        if (overlay.image) encodeWatermarkOverlay(*data, overlay);

    LocalHDRInfo* const info = data->pLocalHDRInfo;
    if (!info) return 0;
    if (info->localHdrValid) {
        VYN_TRACE("localHDRencoder");
        encodeLinearMasks(*data);
    }
    if (info->gainMapBuffer) encodeGainMap(*info);
    return 0;
}

namespace {

// A record with nothing but the source image, all of it borrowed.
class SourceRecord : public PictralData {
public:
    explicit SourceRecord(const PictralData& data) {
        pParamsHolder = VYN_NEW(VYNParamsHolderImpl);
        physicCameraId = data.physicCameraId;
        pVendorTAG = data.pVendorTAG;
        pVendorTAGExt = data.pVendorTAGExt;
        inputOwner = OWNS_NOTHING;
        frameNum = 1;
        logicMetadata[0] = data.logicMetadata[0];
        physicMetadata[0] = data.physicMetadata[0];
        vynInputBuff[0].imageBuffer = data.pSrcUltraHDRInfo->nv21Image;
    }
};

VYNData encodeSourceOnHardware(const PictralData& data) {
    VynBufferDesc image;
    camVynBufferDesc(data.pSrcUltraHDRInfo->nv21Image, &image);
    const uint32_t limit = jpegSizeLimit(image, data.param("super_text_enable", false));
    AHardwareBuffer* buffer = nullptr;
    if (!replaceOutputBuffer(buffer, limit)) return {};
    const BufferRef output(buffer);
    VYN_LOGI(ALGO_JPEGCODEC,
             "nv21Image=%p, inputDesc.format=%d, sizeNoPadding=%d, inputDesc.width=%d, inputDesc.height=%d, "
             "limitSize: %d",
             data.pSrcUltraHDRInfo->nv21Image, image.format, image.sizeNoPadding, image.width, image.height, limit);

    SourceRecord record(data);
    if (hwJpegEncodec(&record, buffer, 0, 0, 0, JPEG_CALLER_SOURCE) != 0) return {};
    const PlaneLock lock(buffer, kLockReadWrite);
    const uint32_t size = record.codecSize;
    if (!lock || size == 0 || size > lock.planes.size) return {};
    const uint8_t* const jpeg = lock.planes.planes[0].data;
    if (vynGetDebugPropInt("kelmar.vyn.debug.src.image") != 0) {
        const std::string path =
            dumpBytes(jpeg, size, "SrcImage_%s_%ux%u.jpeg", dumpTitle(data).c_str(), image.width, image.height);
        VYN_LOGI(ALGO_JPEGCODEC, "dumpSrcImage: path: %s", path.c_str());
    }
    VYNData copy{static_cast<uint8_t*>(VYN_MALLOC(size)), size};
    if (!copy.pData) {
        VYN_LOGE(ALGO_JPEGCODEC, "jpegrData.pData request memory fail!");
        return {};
    }
    memcpy(copy.pData, jpeg, size);
    return copy;
}

}  // namespace

int jpegSrcCodec(PictralData* data) {
    const AutoTimeCalculater timer("jpegSrcCodec", 20, 0);
    UltraHDRInfo* const info = data->pSrcUltraHDRInfo;
    if (!info) {
        VYN_LOGE(LOGIC, "pSrcUltraHDRInfo is null, pProcData=%p", data);
        return -1;
    }
    if (!info->nv21Image) {
        VYN_LOGE(LOGIC, "nv21Image is null, pProcData=%p", data);
        return -1;
    }
    VYN_TRACE("srcEncoder_early");
    if (gHWJpegInit && parseNumber(vynGetProp("use_codec_hw"), 1) != 0) {
        const VYNData jpeg = encodeSourceOnHardware(*data);
        VYN_LOGI(ALGO_JPEGCODEC, "hwEnCode: pProcData=%p, pData=%p, iSize=%d", data, jpeg.pData, jpeg.iSize);
        if (jpeg.pData) {
            setStream(info->jpegrData, jpeg);
            return 0;
        }
    }
    const VynColorSpace colorSpace = inputColorSpace(*data);
    encodeStream(info->nv21Image, info->jpegrData, kColourQuality, colorSpace);
    VYN_LOGI(ALGO_JPEGCODEC, "swEnCode: inputDataspace=%d, colorspace=%d, pProcData=%p, codecBuffer=%p, iSize=%d",
             data->param("input_buffer_dataspace", 0), colorSpace, data, info->jpegrData.pData, info->jpegrData.iSize);
    return 0;
}

}  // namespace android
