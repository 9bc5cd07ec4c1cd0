// The parts of an HEIF file, which the client's encoder joins.

#include "encode/SideImages.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNProperties.h"
#include "encode/EncodeDump.h"
#include "encode/JpegCodec.h"
#include "encode/JpegExif.h"
#include "encode/SoftJpeg.h"
#include "encode/UltraHdr.h"
#include "image/AlignSamples.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <string>
#include <utility>

namespace android {
namespace {

// A 10-bit watermark is kept as raw pixels, not encoded, so info carries the layout a reader
// needs. The row stride is halved: 8192 bytes become 4096 two-byte samples.
void copyWatermarkImage(WatermarkCaptureImage& watermark) {
    const HighSamples samples(watermark.image);
    const PlaneLock lock(watermark.image, kLockRead);
    const VynBufferPlanes& image = lock.planes;
    if (!lock) return;
    // The old stream gives way before the allocation, so a failed VYN_MALLOC leaves the watermark
    // without a stream, while a failed lock above leaves the earlier one in place.
    setStream(watermark.encoded, {});
    auto* const copy = static_cast<uint8_t*>(VYN_MALLOC(image.size));
    if (!copy) return;
    // One copy from the first plane's address takes the whole image, which relies on the planes
    // lying one after another within image.size bytes.
    memcpy(copy, image.planes[0].data, image.size);
    watermark.encoded = {copy, image.size};
    watermark.info = {image.format, image.width, image.height, image.planes[0].rowStride / 2, image.planes[0].scanline};
}

// The caller tests pUltraHDRInfo, pGainmap and the image first, since they are used unchecked
// here.
void compressUltraHdrMap(const PictralData& data) {
    UltraHDRGainmap& gainMap = *data.pUltraHDRInfo->pGainmap;
    VYN_LOGI(ALGO_JPEGCODEC, "compress gainmap");
    if (!compressGainMap(gainMap) || vynGetDebugPropInt("kelmar.vyn.debug.gainmap") == 0) return;
    dumpBytes(gainMap.pEncodedBuffer->pData, gainMap.pEncodedBuffer->iSize, "uhdr_%s_encoded_gainmap.jpg",
              dumpTitle(data).c_str());
}

void encodeWatermarks(PictralData& data, const JpegRequest& request) {
    const bool hasTenBits = data.param("10bits_enable", false);
    if (data.watermarkCaptureImage.image) {
        if (hasTenBits)
            copyWatermarkImage(data.watermarkCaptureImage);
        else
            encodeWatermarkImage(data, request);
    }
    for (WatermarkOverlayElement& overlay : data.watermarkOverlayElements) {
        if (!overlay.image) continue;
        if (!hasTenBits) {
            encodeWatermarkOverlay(data, overlay);
            continue;
        }
        VYN_TRACE("watermarkEncoder");
        void* heif = nullptr;
        // On failure this overload gives 0 and a null pointer, so the overlay ends up with an
        // empty stream. The size is never negative, so the cast below keeps its value.
        const int size = heifCodecProcess(&data, overlay.image, heif, true);
        setStream(overlay.encoded, {static_cast<uint8_t*>(heif), static_cast<uint32_t>(size)});
    }
}

void prepareCodecBuffer(const VynBufferDesc& image) {
    VynBufferDesc current;
    camVynBufferDesc(gCodecBuffer, &current);
    // For 4000 x 3000 pixels the buffer is kept from 24,000,000 bytes up. The product is made in
    // 64 bits so that it can't wrap.
    if (gCodecBuffer && current.sizeNoPadding >= uint64_t{2} * image.width * image.height) return;
    // The global is emptied before the allocation, so it can't go on naming a released buffer if
    // no new one comes.
    VYN_BUFFER_RELEASE(std::exchange(gCodecBuffer, nullptr));
    VYNMemTrace::HardwareBuff::allocate(image.sizeNoPadding, 1, kBlob, &gCodecBuffer, kLockReadWrite, "HEIFOut",
                                        __FILE_NAME__, __LINE__);
}

// A file without a name, which the client writes through its descriptor.
class OverlayFile {
public:
    OverlayFile() {
        const std::string folder =
            "/data/vendor/camera_process/" + std::to_string(VYNJsonParser::sMultipleUserId.load()) + "/";
        if (VYNDump::createDumpDirectory(folder) != 0) {
            VYN_LOGE(LOGIC, "create %s failed!", folder.c_str());
            return;
        }
        static std::atomic<unsigned> number{0};
        // The counter keeps names apart when two overlays get the same time, and O_EXCL makes open
        // fail rather than reuse an existing file.
        const std::string path = folder + ".IMG" + dumpTime() + "_" + std::to_string(number++) + "_overlay.heic";
        fd = open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        // Once unlinked, the file lives through its open descriptors alone, and its storage goes
        // when the last one closes, so a later failure leaves no file behind.
        if (fd < 0)
            VYN_LOGE(LOGIC, "create overlay.heic failed! overlay capture image get lost in file extender");
        else
            unlink(path.c_str());
    }
    ~OverlayFile() {
        if (fd >= 0) close(fd);
    }
    OverlayFile(const OverlayFile&) = delete;
    OverlayFile& operator=(const OverlayFile&) = delete;

    int64_t size() const {
        struct stat status;
        return fstat(fd, &status) == 0 ? status.st_size : 0;
    }
    bool read(uint8_t* to, size_t size) const {
        // pread takes its own offset, because writes through a shared descriptor may have moved
        // the common one. Short reads go on where they stopped; a file that ends before size bytes
        // gives false.
        for (off_t at = 0; size > 0;) {
            const ssize_t part = pread(fd, to, size, at);
            if (part < 0 && errno == EINTR) continue;
            if (part <= 0) return false;
            to += part;
            at += part;
            size -= part;
        }
        return true;
    }

    int fd = -1;
};

// The callback's outcome isn't looked at: the result comes back through the descriptor alone. The
// caller reads the file as soon as this returns, so the client must have finished writing by then.
void requestHeif(VYNDataCallback callback, AHardwareBuffer* image, bool isOverlay, int fd) {
    const HighSamples samples(image);
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    VYN_LOGI(LOGIC, "input yuv buffer: %p, size: (%d, %d), fd: %d", image, desc.width, desc.height, fd);
    std::vector<callback_data_t> request(1);
    request[0].image.imageBuffer = image;
    request[0].heifInfo.fd = fd;
    request[0].params.push_back(
        {"heic_src_buf_type", isOverlay ? "heic_src_buf_type_overlay" : "heic_src_buf_type_capture"});
    callback(CALLBACK_MSG_HEIF_CODEC, request, nullptr, {});
}

}  // namespace

// The side images come before the format check, so they are attempted even when the result is -1.
// A return of 0 means that exif has been filled; on MTK the result is -1 after the codec buffer
// has been prepared.
int heifCodecProcess(PictralData* data, void**, VYNExifData& exif, VYNHeifInfo& heif) {
    const JpegRequest request(*data);
    const LocalHDRInfo* const local = data->pLocalHDRInfo;
    if (local && local->localHdrValid && local->linearMaskBuffer) encodeLinearMasks(*data);
    if (data->pUltraHDRInfo && data->pUltraHDRInfo->pGainmap && data->pUltraHDRInfo->pGainmap->image)
        compressUltraHdrMap(*data);
    encodeWatermarks(*data, request);
    if (!data->param("ultra_hdr_enable", false)) encodeSrcImageBuffer(data, request);
    if (data->param("high_definition_picture_size", 0) == 16320) generateQuickView(data);

    VynBufferDesc image;
    camVynBufferDesc(data->vynInputBuff[0].imageBuffer, &image);
    VYN_LOGI(ALGO_JPEGCODEC, "Heic format: %d, width: %d, height: %d, stride: %d", image.format, image.width,
             image.height, image.rowStride);
    if (!isJpegInputFormat(image.format)) return -1;
    heif.fd = data->param("heif_fd", -1);
    if (isMTKPlatform()) {
        prepareCodecBuffer(image);
        return -1;
    }
    fillJpegExifData(&exif, data);
    if (heif.fd > 0) heif.exifBuffer = prepareExifData(&exif, heif.exifSize, heif.debugData, heif.debugSize);
    return 0;
}

// Every failure returns 0 with heifData null. On success the caller owns heifData, which came from
// VYN_MALLOC.
int heifCodecProcess(PictralData* data, void* yuvBuffer, void*& heifData, bool isOverlay) {
    heifData = nullptr;
    const auto callback = reinterpret_cast<VYNDataCallback>(data->param<int64_t>("jni_custom_data_callback_ptr", 0));
    if (!callback) {
        VYN_LOGE(LOGIC, "custom_data_callback func ptr not found!");
        return 0;
    }
    const OverlayFile file;
    if (file.fd < 0) return 0;
    requestHeif(callback, static_cast<AHardwareBuffer*>(yuvBuffer), isOverlay, file.fd);
    const int64_t size = file.size();
    // A size of 0 means that the client wrote nothing or that fstat failed. The upper bound is
    // there because the size is returned as an int.
    if (size < 1 || size > INT32_MAX) {
        VYN_LOGE(LOGIC, "read overlay heic file failed!");
        return 0;
    }
    std::unique_ptr<uint8_t, NativeFree> heif(static_cast<uint8_t*>(VYN_MALLOC(size)));
    if (!heif) {
        VYN_LOGE(LOGIC, "memalloc overlay heic buffer failed!");
        return 0;
    }
    if (!file.read(heif.get(), size)) {
        VYN_LOGE(LOGIC, "read overlay heic file failed!");
        return 0;
    }
    VYN_LOGI(LOGIC, "heif buffer size: %d", static_cast<int>(size));
    heifData = heif.release();
    return static_cast<int>(size);
}

}  // namespace android
