// JPEGs with a gain map behind them.

#include "base/AutoTimeCalculater.h"
#include "base/VYNPlatform.h"
#include "encode/EncodeDump.h"
#include "encode/JpegExif.h"
#include "encode/SideImages.h"
#include "encode/UltraHdr.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>

namespace android {
namespace {

// About 4.93; ultraHdrMetadata uses it as boost, capacity and ratio alike.
constexpr float kUltraHdrBoost = 1000.0f / 203;
constexpr int kSourceQuality = 95;
constexpr uint32_t kDescriptionRoom = 4096;  // of both JPEGs, which may be smaller than it

using Block = std::unique_ptr<uint8_t, NativeFree>;

// The memory comes from VYN_MALLOC and goes back through the NativeFree of Block, so a released
// pointer has to be freed the same way.
Block allocate(size_t size) { return Block(static_cast<uint8_t*>(VYN_MALLOC(size))); }

UhdrMetadata describe(float boost, float capacity, float ratio) {
    return {"1.0", boost, 1.0f, 1.0f, 0, 0, 1.0f, capacity, ratio};
}
UhdrMetadata ultraHdrMetadata() { return describe(kUltraHdrBoost, kUltraHdrBoost, kUltraHdrBoost); }

// Only describes memory and doesn't own it; whoever holds the bytes must keep them until the
// library is done.
UhdrCompressedImage compressed(void* data, uint32_t length, uint32_t capacity, int32_t gamut = 0) {
    return {data, static_cast<int32_t>(length), static_cast<int32_t>(capacity), gamut};
}

// The library may report success without having written.
bool isWritten(const Block& block, uint32_t capacity, int32_t length) {
    // The callers preset the length to 1, so an output that was never touched would pass the range
    // checks; the look at the bytes is what tells. The sign is tested before the cast, which would
    // turn a negative length into a huge one.
    if (length > 0 && static_cast<uint32_t>(length) <= capacity && hasJpegPicture(block.get(), length)) return true;
    VYN_LOGE(LOGIC, "encodeJPEGR gave no picture, length: %d", length);
    return false;
}

// The metadata is a copy because the library gets its address. A null gainMap is passed on as it
// is, and a library without the entry counts as a failure with -1.
int join(UhdrCompressedImage& jpeg, UhdrCompressedImage* gainMap, UhdrMetadata metadata, UhdrCompressedImage& out) {
    const auto encode = uhdrEntries().encode;
    const int status = encode ? encode(&jpeg, gainMap, &metadata, &out) : -1;
    if (status != 0) VYN_LOGE(LOGIC, "encodeJPEGR failed, result: %d", status);
    return status;
}

// The stream is emptied before the call and again after a failure, so a caller owns bytes only
// when this returns true.
bool compressMap(buffer_info_t* image, VYNData& stream) {
    stream = {};
    const int status = VYNUltraHdr::compressUltraHDRGainMap(image, &stream);
    if (status == 0) return true;
    VYN_LOGE(LOGIC, "compressGainMap failed, result: %d", status);
    setStream(stream, {});
    return false;
}

// The result points into pEncodedBuffer of the gain map, which has to stay unchanged until the
// join is over.
bool compressMap(UltraHDRGainmap& gainMap, UhdrCompressedImage& out) {
    if (!compressGainMap(gainMap)) return false;
    const VYNData& stream = *gainMap.pEncodedBuffer;
    out = compressed(stream.pData, stream.iSize, stream.iSize);
    return true;
}

bool hasMap(const UltraHDRInfo* info) { return info && info->pGainmap && info->pGainmap->image; }

// ---- the picture of a capture

// The height of the picture once it is turned.
int32_t turnedHeight(const VynBufferPlanes& image, int orientation) {
    // A picture of 4000 x 3000 has a height of 3000 at 0 or 180 degrees and 4000 at 90 or 270.
    // Other angles give 0.
    switch (orientation) {
        case 0:
        case 180:
            return image.height;
        case 90:
        case 270:
            return image.width;
        default:
            return 0;
    }
}

// Relies on joinCapture, which has checked that pUltraHDRInfo is there and that the library has
// encodeFromImages. Both images stay locked until this returns, since the encoder works on their
// planes directly.
int joinFromImages(const PictralData& data, UhdrCompressedImage& jpeg, UhdrCompressedImage& out) {
    const PlaneLock p010(data.pUltraHDRInfo->p010Image, kLockReadWrite);
    const PlaneLock nv21(data.pUltraHDRInfo->nv21Image, kLockReadWrite);
    if (!p010 || !nv21) {
        VYN_LOGE(LOGIC, "lockPlanes failed !! p010Planes data: %p, nv21Planes data: %p", p010.planes.planes[0].data,
                 nv21.planes.planes[0].data);
        return -1;
    }
    UhdrImage hdr = uhdrImage(p010.planes, 2), sdr = uhdrImage(nv21.planes, 1);
    const int orientation = data.param("jpegr_liveshot_orientation", 0);
    UhdrInfo info{orientation, turnedHeight(p010.planes, orientation), 0};
    const int status = uhdrEntries().encodeFromImages(&hdr, &sdr, &jpeg, &info, 0, &out);
    if (status != 0) VYN_LOGE(LOGIC, "encodeJPEGR failed, result: %d", status);
    return status;
}

// The ratio stored with the capture comes first, and the shared one of hdrRatio() stands in when
// it is missing or 0. A ratio of 1 or less is still reported as it is, but with a boost of 2.
UhdrMetadata localMetadata(const PictralData& data) {
    const float own = data.pLocalHDRInfo ? data.pLocalHDRInfo->gainMapRatio : 0;
    const float ratio = own > 0 ? own : hdrRatio();
    const float boost = ratio > 1.0f ? ratio : 2.0f;
    return describe(boost, boost, ratio);
}

// An Ultra HDR capture without a map of its own has that of the local brightness, like any other.
int joinCapture(PictralData& data, UhdrCompressedImage& jpeg, VYNBuffer* gainMapJpeg, const char* pass,
                UhdrCompressedImage& out) {
    const UltraHDRInfo* const info = data.pUltraHDRInfo;
    const bool isUltraHdr = data.param("ultra_hdr_enable", false);
    const bool hasOwnMap = isUltraHdr && hasMap(info);
    // Any of these conditions can fail by itself; the last one covers a library that lacks the
    // entry.
    const bool hasImages = isUltraHdr && info && data.param("dolby_enable", false) && uhdrEntries().encodeFromImages;
    UhdrCompressedImage map;
    // A finished map is used only if the capture has neither a map of its own nor the images to
    // make one from.
    if (gainMapJpeg && !hasOwnMap && !hasImages) {
        // The smaller of the stated size and the bytes really held, so the encoder can't read past
        // the vector.
        const auto size = static_cast<uint32_t>(std::min<uint64_t>(gainMapJpeg->size, gainMapJpeg->data.size()));
        map = compressed(gainMapJpeg->data.data(), size, size, -1);
        return join(jpeg, &map, localMetadata(data), out);
    }
    // Without Ultra HDR and without a finished map there is nothing to join, and the caller keeps
    // its plain JPEG.
    if (!isUltraHdr) return -1;
    setHdrRatio(kUltraHdrBoost);
    // The capture's own map takes precedence over its images. With neither, the JPEG is joined
    // with metadata but a null map.
    if (!hasOwnMap) return hasImages ? joinFromImages(data, jpeg, out) : join(jpeg, nullptr, ultraHdrMetadata(), out);
    if (!compressMap(*info->pGainmap, map)) return -1;
    if (jpegrDebug() != 0)
        dumpBytes(map.data, map.length, "JPEG/%s_VYN_JpegR_%s_dump_gainMap.jpg", dumpTime().c_str(), pass);
    return join(jpeg, &map, ultraHdrMetadata(), out);
}

}  // namespace

// The new stream is made first and stored last, so a failed compression leaves an earlier
// pEncodedBuffer as it was. The buffer object is created on first use and then refilled.
bool compressGainMap(UltraHDRGainmap& gainMap) {
    VYNData stream;
    if (!compressMap(gainMap.image, stream)) return false;
    if (!gainMap.pEncodedBuffer) gainMap.pEncodedBuffer = VYN_NEW(VYNData);
    setStream(*gainMap.pEncodedBuffer, stream);
    return true;
}

// Replaces the JPEG in jpegBuffer by one with a gain map, in place. The join writes to a separate
// block, because the encoder still reads the picture meanwhile, and the result is copied back only
// after all checks. After a failure codecSize keeps its value.
int VYNUltraHdr::jpegrCodec(PictralData* data, void* jpegBuffer, VYNBuffer* gainMapJpeg, int isQuick) {
    const int64_t start = getPresentTime();
    const char* const pass = isQuick ? "quick" : "final";
    const PlaneLock lock(static_cast<AHardwareBuffer*>(jpegBuffer), kLockReadWrite);
    uint8_t* const picture = lock.planes.planes[0].data;
    const uint32_t capacity = lock.planes.size;
    if (!lock || data->codecSize > capacity) {
        VYN_LOGE(LOGIC, "failed !! jpegPlanes data: %p", picture);
        return -1;
    }
    const bool dumps = jpegrDebug() != 0;
    const std::string title = dumps ? dumpTitle(*data) : std::string();
    // Filled and used only when dumping.
    VynBufferDesc image;
    if (dumps) {
        camVynBufferDesc(data->vynInputBuff[0].imageBuffer, &image);
        dumpBytes(picture, data->codecSize, "JPEG/%s_VYN_Uhdr_origin_jpegdump_%s_%ux%u.jpg", title.c_str(), pass,
                  image.width, image.height);
    }

    // As large as the target buffer, so a result that passes isWritten also fits the copy back.
    const Block block = allocate(capacity);
    if (!block) {
        VYN_LOGE(LOGIC, "pJpegrProcParam->jpegrDest->data is NULL");
        return -1;
    }
    UhdrCompressedImage jpeg = compressed(picture, data->codecSize, capacity, 1);
    UhdrCompressedImage out = compressed(block.get(), 1, capacity);
    const int status = joinCapture(*data, jpeg, gainMapJpeg, pass, out);
    if (status != 0 || !isWritten(block, capacity, out.length)) return -1;
    VYN_LOGI(LOGIC, "encodeJPEGR result: %d, jpegrDest length: %d, sdr codecSize: %d", status, out.length,
             data->codecSize);
    memcpy(picture, block.get(), out.length);
    data->codecSize = out.length;
    if (dumps) {
        dumpBytes(block.get(), out.length, "JPEG/%s_VYN_JpegR_%s_dump__%ux%u.jpg", title.c_str(), pass, image.width,
                  image.height);
        dumpBytes(picture, out.length, "JPEG/%s_VYN_JpegR_jpegOut_%s_dump__%ux%u.jpg", title.c_str(), pass, image.width,
                  image.height);
    }
    VYN_LOGI(LOGIC, "jpegrCodec end, proc time: %d ms", static_cast<int>(getPresentTime() - start));
    return 0;
}

namespace {

// ---- side pictures

// An NV21 image as a JPEG that says how it is turned.
Block compressSource(const VynBufferPlanes& image, int orientation, UhdrCompressedImage& jpeg) {
    // The encoder is told how many bytes to reserve for the orientation, which writeSrcImageExif
    // fills in afterwards. An image that isn't turned gets neither.
    int exifBytes = 0;
    if (orientation != 0) {
        getSrcImageExifLen(exifBytes, orientation);
        exifBytes += 4;
    }
    const auto compress = uhdrEntries().compressNv21;
    UhdrImage source = uhdrImage(image, 1);
    if (!compress || compress(&source, &jpeg, kSourceQuality, exifBytes) != 0 || !jpeg.data) {
        VYN_LOGE(LOGIC, "compressNV21 failed!");
        return nullptr;
    }
    // The library allocated these bytes; from here the block frees them. jpeg.data still points to
    // them, so the caller must keep the returned block for as long as it uses jpeg.
    Block block(static_cast<uint8_t*>(jpeg.data));
    VYN_LOGI(LOGIC, "before writeSrcImageExif, pJpegrProcParam->compressedJpegImage->length: %d", jpeg.length);
    if (orientation != 0) {
        // The orientation changes the length, and joinSide sizes its block from the updated value.
        unsigned length = jpeg.length;
        writeSrcImageExif(block.get(), &length, orientation);
        jpeg.length = jpeg.maxLength = length;
    }
    VYN_LOGI(LOGIC, "after writeSrcImageExif, pJpegrProcParam->compressedJpegImage->length: %d", jpeg.length);
    return block;
}

// Both joined in a new block; empty on failure.
VYNData joinSide(UhdrCompressedImage& jpeg, UhdrCompressedImage& map, const char* noMemory) {
    // A JPEG of 2000000 bytes and a map of 300000 get 3000000 + 300000 + 4096 = 3304096 bytes. The
    // fixed part matters for tiny pictures, where half the JPEG wouldn't hold the description.
    const auto capacity = static_cast<uint32_t>(jpeg.length * 1.5 + map.length) + kDescriptionRoom;
    Block block = allocate(capacity);
    if (!block) {
        VYN_LOGE(LOGIC, "%s is NULL", noMemory);
        return {};
    }
    UhdrCompressedImage out = compressed(block.get(), 1, capacity);
    const int status = join(jpeg, &map, ultraHdrMetadata(), out);
    if (status != 0 || !isWritten(block, capacity, out.length)) return {};
    VYN_LOGI(LOGIC, "encodeJPEGR result: %d, jpegrDest length: %d", status, out.length);
    // Releasing passes the bytes to the caller, who has to store them with setStream or free them.
    return {block.release(), static_cast<uint32_t>(out.length)};
}

}  // namespace

// Compresses the NV21 image, compresses its map, joins both and stores the result in jpegrData.
// The cheap checks come first, so that nothing is locked or encoded for a record that can't
// succeed.
int VYNUltraHdr::jpegrSrcCodec(PictralData* data) {
    const AutoTimeCalculater timer("jpegrSrcCodec", 20, 0);
    if (!data->param("ultra_hdr_enable", false)) {
        VYN_LOGE(LOGIC, "ultra hdr is not enable!");
        return -1;
    }
    UltraHDRInfo* const info = data->pSrcUltraHDRInfo;
    if (!info) {
        VYN_LOGE(LOGIC, "pSrcImageUhdrInfo is NULL");
        return -1;
    }
    // Only the NV21 image is required; the P010 one appears in the message alone.
    if (!info->nv21Image) {
        VYN_LOGE(LOGIC, "p010Image or nv21Image is NULL, p010Image: %p, nv21Image: %p", info->p010Image,
                 info->nv21Image);
        return -1;
    }
    if (!hasMap(info)) return -1;
    const PlaneLock lock(info->nv21Image, kLockReadWrite);
    const VynBufferPlanes& image = lock.planes;
    if (!lock) {
        VYN_LOGE(LOGIC, "lockPlanes failed !!  nv21Planes data: %p", image.planes[0].data);
        return -1;
    }
    const bool dumps = jpegrDebug() != 0;
    const std::string title = dumps ? dumpTitle(*data) : std::string();
    if (dumps)
        dumpBytes(image.planes[0].data, image.size, "JPEG/%s_VYN_Uhdr_SrcImg_nv21dump__%ux%u.yuv", title.c_str(),
                  image.width, image.height);

    UhdrCompressedImage jpeg, map;
    // Has to live until joinSide is done, because jpeg points into it.
    const Block block = compressSource(image, data->param("jpegr_src_image_orientation", 0), jpeg);
    if (!block || !compressMap(*info->pGainmap, map)) return -1;
    if (dumps) dumpBytes(map.data, map.length, "JPEG/%s_VYN_Src_JpegR_dump_gainMap.jpg", dumpTime().c_str());
    setHdrRatio(kUltraHdrBoost);
    const VYNData joined = joinSide(jpeg, map, "param->pSrcUltraHDRInfo->jpegrData.pData");
    if (!joined.pData) return -1;
    // jpegrData takes over the bytes; joined still points to them for the dump below.
    setStream(info->jpegrData, joined);
    if (dumps)
        dumpBytes(joined.pData, joined.iSize, "JPEG/%s_VYN_JpegR_jpegSrcOut_dump__%ux%u.jpg", title.c_str(),
                  image.width, image.height);
    return 0;
}

// Works on a picture that is already a JPEG, so only the map is compressed. The joined stream
// replaces the caller's, which keeps its old content after a failure.
int VYNUltraHdr::waterMarkSrcJpegrCodec(PictralData* data, VYNData& jpeg, UltraHDRGainmap& gainMap) {
    const AutoTimeCalculater timer("waterMarkSrcJpegrCodec", 20, 0);
    if (!data->param("ultra_hdr_enable", false)) {
        VYN_LOGE(LOGIC, "ultra hdr is not enable!");
        return -1;
    }
    if (!jpeg.pData || !gainMap.image || !gainMap.image->data) {
        VYN_LOGE(LOGIC, "image data is null, overlayCaptureImg: %p, overlayCaptureMask: %p", jpeg.pData, gainMap.image);
        return -1;
    }
    const bool dumps = jpegrDebug() != 0;
    VYNData stream;
    if (!compressMap(gainMap.image, stream)) return -1;
    // Owns the compressed map from here on, so every return below frees it.
    const Block block(stream.pData);
    if (dumps)
        dumpBytes(stream.pData, stream.iSize, "JPEG/%s_VYN_WatermarkSrc_JpegR_dump_gainMap.jpg", dumpTime().c_str());
    UhdrCompressedImage picture = compressed(jpeg.pData, jpeg.iSize, jpeg.iSize);
    UhdrCompressedImage map = compressed(stream.pData, stream.iSize, stream.iSize);
    const VYNData joined = joinSide(picture, map, "pJpegrProcParam->jpegrDest->data");
    if (!joined.pData) return -1;
    // Must follow joinSide, since picture points to the bytes that are replaced here.
    setStream(jpeg, joined);
    if (dumps) dumpBytes(joined.pData, joined.iSize, "JPEG/%s_VYN_JpegR_waterMarkSrcOut.jpg", dumpTitle(*data).c_str());
    return 0;
}

}  // namespace android
