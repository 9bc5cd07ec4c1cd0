#include "encode/JpegDecode.h"

#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "encode/JpegExif.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>

#include <algorithm>
#include <csetjmp>
#include <cstdio>  // jpeglib.h needs it
#include <cstring>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <jpeglib.h>

#include <jerror.h>

namespace android {
namespace {

constexpr uint64_t kMostBytes = 1ull << 31;
constexpr uint32_t kBandRows = 16;  // what one raw read of a 4:2:0 picture gives

// ---- pixels

// In place, with the factors of a JPEG in parts of 65536.
void toLumaAndChroma(JSAMPLE* pixel, uint32_t count) {
    constexpr int kHalf = 1 << 15, kNeutral = (128 << 16) + kHalf - 1;
    for (const JSAMPLE* const end = pixel + size_t{3} * count; pixel != end; pixel += 3) {
        const int red = pixel[0], green = pixel[1], blue = pixel[2];
        pixel[0] = (19595 * red + 38470 * green + 7471 * blue + kHalf) >> 16;
        pixel[1] = (-11059 * red - 21709 * green + 32768 * blue + kNeutral) >> 16;
        pixel[2] = (32768 * red - 27439 * green - 5329 * blue + kNeutral) >> 16;
    }
}

// libjpeg reports an error by a call that must not return. The decoder's steps therefore run in attempt(), to which the
// error handler jumps back: a step may hold nothing that needs a destructor.
class JpegToNv21 {
public:
    JpegToNv21();
    ~JpegToNv21() { jpeg_destroy_decompress(&mInfo); }
    JpegToNv21(const JpegToNv21&) = delete;
    JpegToNv21& operator=(const JpegToNv21&) = delete;

    bool start(const uint8_t* jpeg, size_t size);
    bool read(const VynBufferPlanes& image);
    uint32_t width() const { return mInfo.output_width; }
    uint32_t height() const { return mInfo.output_height; }

private:
    template <class Step>
    bool attempt(const Step& step) {
        if (setjmp(mEscape)) return false;
        return step();
    }
    static void custom_error_exit(j_common_ptr info);
    static void refuseLostContent(j_common_ptr info, int level);

    bool isPlain420() const;
    void allocateBand();
    void readScanlines(uint32_t rows);
    void averageChroma(uint32_t rows);
    void store(const VynBufferPlanes& image, uint32_t top, uint32_t rows) const;

    jpeg_decompress_struct mInfo{};
    jpeg_error_mgr mErrors{};
    jmp_buf mEscape;
    // Rows of one band. They belong to the decoder.
    JSAMPARRAY mLuma = nullptr, mPacked = nullptr;
    JSAMPARRAY mChroma[2] = {};  // Cb, Cr
};

JpegToNv21::JpegToNv21() {
    mInfo.err = jpeg_std_error(&mErrors);
    mInfo.client_data = this;
    mErrors.error_exit = custom_error_exit;
    mErrors.emit_message = refuseLostContent;
}

void JpegToNv21::custom_error_exit(j_common_ptr info) {
    const auto& error = *info->err;
    VYN_LOGE(ALGO_JPEGCODEC, "Jpeglib Error code = %d param = [%d %d]", error.msg_code, error.msg_parm.i[0],
             error.msg_parm.i[1]);
    longjmp(static_cast<JpegToNv21*>(info->client_data)->mEscape, 1);
}

// libjpeg only warns when it fills missing parts of a picture with gray. Other warnings do no harm.
void JpegToNv21::refuseLostContent(j_common_ptr info, int) {
    switch (info->err->msg_code) {
        case JWRN_JPEG_EOF:
        case JWRN_HIT_MARKER:
        case JWRN_HUFF_BAD_CODE:
        case JWRN_ARITH_BAD_CODE:
        case JWRN_MUST_RESYNC:
            custom_error_exit(info);
    }
}

bool JpegToNv21::isPlain420() const {
    const auto sampled = [this](int component, int times) {
        const jpeg_component_info& info = mInfo.comp_info[component];
        return info.h_samp_factor == times && info.v_samp_factor == times;
    };
    return mInfo.num_components == 3 && mInfo.jpeg_color_space == JCS_YCbCr && sampled(0, 2) && sampled(1, 1) &&
           sampled(2, 1);
}

bool JpegToNv21::start(const uint8_t* jpeg, size_t size) {
    return attempt([&] {
        jpeg_create_decompress(&mInfo);
        jpeg_mem_src(&mInfo, jpeg, size);
        jpeg_read_header(&mInfo, TRUE);
        const uint64_t pixels = uint64_t{mInfo.image_width} * mInfo.image_height;
        if (pixels == 0 || pixels * 3 / 2 > kMostBytes) return false;
        mInfo.raw_data_out = isPlain420();
        // What stores RGB comes as it is: libjpeg makes no luma and chroma of it.
        mInfo.out_color_space = mInfo.num_components == 1           ? JCS_GRAYSCALE
                                : mInfo.jpeg_color_space == JCS_RGB ? JCS_RGB
                                                                    : JCS_YCbCr;
        mInfo.do_fancy_upsampling = FALSE;
        jpeg_start_decompress(&mInfo);
        VYN_LOGI(ALGO_JPEGCODEC, "jpeg2yuv jpegInfo [%d %d %d]", mInfo.output_width, mInfo.output_height,
                 mInfo.output_scanline);
        allocateBand();
        return true;
    });
}

// Rows hold whole blocks of 16 pixels, which is what raw reads write.
void JpegToNv21::allocateBand() {
    const JDIMENSION width = (mInfo.output_width + 15) & ~15u;
    const auto rows = [this](JDIMENSION samples, JDIMENSION count) {
        return mInfo.mem->alloc_sarray(reinterpret_cast<j_common_ptr>(&mInfo), JPOOL_IMAGE, samples, count);
    };
    mLuma = rows(width, kBandRows);
    for (JSAMPARRAY& chroma : mChroma) {
        chroma = rows(width / 2, kBandRows / 2);
        for (uint32_t row = 0; row < kBandRows / 2; ++row) memset(chroma[row], 128, width / 2);
    }
    if (!mInfo.raw_data_out && mInfo.output_components == 3) mPacked = rows(width * 3, kBandRows);
}

bool JpegToNv21::read(const VynBufferPlanes& image) {
    return attempt([&] {
        while (mInfo.output_scanline < mInfo.output_height) {
            const uint32_t top = mInfo.output_scanline, rows = std::min(kBandRows, mInfo.output_height - top);
            JSAMPARRAY planes[] = {mLuma, mChroma[0], mChroma[1]};
            if (mInfo.raw_data_out)
                jpeg_read_raw_data(&mInfo, planes, kBandRows);
            else
                readScanlines(rows);
            store(image, top, rows);
        }
        jpeg_finish_decompress(&mInfo);
        return true;
    });
}

void JpegToNv21::readScanlines(uint32_t rows) {
    JSAMPARRAY target = mPacked ? mPacked : mLuma;
    for (uint32_t row = 0; row < rows;) row += jpeg_read_scanlines(&mInfo, target + row, rows - row);
    if (mInfo.out_color_space == JCS_RGB)
        for (uint32_t row = 0; row < rows; ++row) toLumaAndChroma(mPacked[row], mInfo.output_width);
    if (mPacked) averageChroma(rows);
}

// The last column and row of an odd size stand for their missing neighbours.
void JpegToNv21::averageChroma(uint32_t rows) {
    const uint32_t width = mInfo.output_width;
    for (uint32_t row = 0; row < rows; ++row) {
        const JSAMPLE* packed = mPacked[row];
        JSAMPLE* luma = mLuma[row];
        for (uint32_t x = 0; x < width; ++x) luma[x] = packed[3 * x];
    }
    for (uint32_t row = 0; row < rows; row += 2) {
        for (int c = 0; c < 2; ++c) {
            const JSAMPLE *above = mPacked[row] + 1 + c, *below = mPacked[std::min(row + 1, rows - 1)] + 1 + c;
            JSAMPLE* out = mChroma[c][row / 2];
            for (uint32_t x = 0; x < width; x += 2) {
                const uint32_t left = 3 * x, right = 3 * std::min(x + 1, width - 1);
                out[x / 2] = (above[left] + above[right] + below[left] + below[right] + 2) / 4;
            }
        }
    }
}

void JpegToNv21::store(const VynBufferPlanes& image, uint32_t top, uint32_t rows) const {
    const VynBufferPlane &luma = image.planes[0], &chroma = image.planes[1];
    for (uint32_t row = 0; row < rows; ++row)
        memcpy(luma.data + size_t{top + row} * luma.rowStride, mLuma[row], width());
    const uint32_t pairs = std::min((width() + 1) / 2, chroma.rowStride / 2);
    for (uint32_t row = 0; row < (rows + 1) / 2; ++row) {
        uint8_t* out = chroma.data + size_t{top / 2 + row} * chroma.rowStride;
        const JSAMPLE *cb = mChroma[0][row], *cr = mChroma[1][row];
        for (uint32_t x = 0; x < pairs; ++x) {
            out[2 * x] = cr[x];
            out[2 * x + 1] = cb[x];
        }
    }
}

// ---- EXIF

// The tag in the first of the directories that has it; 0 when none has.
int shortOf(ExifData& exif, ExifTag tag, std::initializer_list<ExifIfd> directories) {
    for (const ExifIfd directory : directories) {
        const ExifEntry* entry = exif_content_get_entry(exif.ifd[directory], tag);
        if (entry && entry->data && entry->size >= sizeof(ExifShort))
            return exif_get_short(entry->data, exif_data_get_byte_order(&exif));
    }
    return 0;
}

// A tag of the EXIF directory of an encoded JPEG; 0 without it.
int exifShortOf(AHardwareBuffer* jpeg, unsigned size, ExifTag tag) {
    const PlaneLock lock(jpeg, kLockReadWrite);
    if (!lock) return 0;
    const ExifRef exif = findExif(lock.planes.planes[0].data, std::min(size, lock.planes.size));
    if (!exif) {
        VYN_LOGE(ALGO_JPEGCODEC, "exifData is null!");
        return 0;
    }
    return shortOf(*exif, tag, {EXIF_IFD_EXIF});
}

// ---- angles by application

// The configured angle for the application that made the picture: triples of package name, camera interface level and
// angle.
std::optional<std::string> configuredAngle(const std::string& packageName, int apiLevel) {
    constexpr size_t kMostTexts = 32;
    const std::vector<std::string> texts = VYNJsonParser::getTexts("com.kelmar.vyn.singleJpeg.orientation", "");
    if (texts.size() % 3 != 0) return {};
    for (size_t i = 0; i + 3 <= std::min(texts.size(), kMostTexts); i += 3)
        if (texts[i] == packageName && parseNumber(texts[i + 1], 0) == apiLevel) return texts[i + 2];
    return {};
}

}  // namespace

BufferRef decodeJpeg(const uint8_t* jpeg, size_t size) {
    JpegToNv21 decoder;
    if (!decoder.start(jpeg, size)) return nullptr;
    AHardwareBuffer* buffer = nullptr;
    VYNMemTrace::HardwareBuff::allocate(decoder.width(), decoder.height(), kNv21, &buffer, kImageUsage, __FILE_NAME__,
                                        __LINE__);
    BufferRef image(buffer);
    const PlaneLock lock(buffer, kLockReadWrite);
    if (!lock || !decoder.read(lock.planes)) return nullptr;
    return image;
}

int swJpegToNv21(PictralData* data) {
    VYN_LOGI(ALGO_JPEGCODEC, "jpeg2yuv start");
    const bool dump = vynGetDebugPropInt("vendor.kelmar.vyn.singlejpeg.dump") != 0;
    AHardwareBuffer*& input = data->vynInputBuff[0].imageBuffer;
    BufferRef image;
    if (const PlaneLock lock(input, kLockReadWrite); lock) {
        const uint8_t* jpeg = lock.planes.planes[0].data;
        if (dump) VYNDump::dumpImage("/data/misc/cameraserver/jpeg2yuv_before.jpeg", jpeg, lock.planes.size);
        image = decodeJpeg(jpeg, lock.planes.size);
    }
    if (!image) return -1;
    if (const PlaneLock lock(dump ? image.get() : nullptr, kLockReadWrite); lock) {
        char path[128];
        const VynBufferPlane& luma = lock.planes.planes[0];
        snprintf(path, sizeof(path), "/data/misc/cameraserver/jpeg2yuv_after_%ux%u.nv21", luma.rowStride,
                 luma.scanline);
        VYNDump::dumpImage(path, luma.data, lock.planes.size);
    }
    data->releaseInputBuffer(1);
    data->vynInputBuff[1].imageBuffer = input;
    input = image.release();
    VYN_LOGI(ALGO_JPEGCODEC, "jpeg2yuv end");
    return 0;
}

int getOrientationFromExifRaw(const unsigned char* bytes, unsigned size) {
    const ExifRef exif = findExif(bytes, size);
    if (!exif) return 0;
    return shortOf(*exif, EXIF_TAG_ORIENTATION,
                   {EXIF_IFD_0, EXIF_IFD_1, EXIF_IFD_EXIF, EXIF_IFD_GPS, EXIF_IFD_INTEROPERABILITY});
}

int getOrientationFromExif(PictralData* data) {
    const PlaneLock lock(data->vynInputBuff[0].imageBuffer, kLockReadWrite);
    const int orientation = lock ? getOrientationFromExifRaw(lock.planes.planes[0].data, lock.planes.size) : 0;
    if (data->pParamsHolder) data->pParamsHolder->set("jpeg_exif_tag_orientation", orientation);
    VYN_LOGI(ALGO_JPEGCODEC, "singleJpeg read orientation %d", orientation);
    return lock ? 0 : -1;
}

int exifTagOrientationToAngle(int orientation) {
    switch (orientation) {
        case 3:
            return 180;
        case 6:
            return 90;
        case 8:
            return 270;
        default:  // the mirrored ones too
            return 0;
    }
}

// Applications of the newer camera interface say in the EXIF data how the picture lies; for the others its shape does.
int parseJpegOrientationByDefault(PictralData* data) {
    if (data->param("camera_api_level", 0) == 2)
        return exifTagOrientationToAngle(data->param("jpeg_exif_tag_orientation", 0));
    VynBufferDesc image;
    camVynBufferDesc(data->vynInputBuff[0].imageBuffer, &image);
    return image.width > image.height ? 270 : 0;
}

int parseJpegRealOrientation(PictralData* data) {
    const std::string packageName = data->param("package_name");
    const int apiLevel = data->param("camera_api_level", 0);
    const std::optional<std::string> configured = configuredAngle(packageName, apiLevel);
    const int angle = configured ? parseNumber(*configured, 0) : parseJpegOrientationByDefault(data);
    if (configured)
        VYN_LOGI(ALGO_JPEGCODEC, "singleJpeg read angle(%d) by config  packageName=%s apiLevel=%d", angle,
                 packageName.c_str(), apiLevel);
    else
        VYN_LOGI(ALGO_JPEGCODEC, "singleJpeg read angle(%d) by default packageName=%s apiLevel=%d", angle,
                 packageName.c_str(), apiLevel);
    if (data->pParamsHolder) data->pParamsHolder->set("jpeg_real_orientation", angle);
    return 0;
}

void decodeInfoFromExif(AHardwareBuffer* jpeg, unsigned size, VYNParamsHolder* params) {
    const int flash = exifShortOf(jpeg, size, EXIF_TAG_FLASH);
    if (params) params->set("flash_status", flash);
}

void fillGroupInfoFromExif(AHardwareBuffer* jpeg, PictralData* data) {
    if (!data->groupInfo || data->param("group_photo_on_off", 0) == 0) return;
    data->groupInfo->iso = exifShortOf(jpeg, data->codecSize, EXIF_TAG_ISO_SPEED_RATINGS);
    VYN_LOGI(ALGO_JPEGCODEC, "exifData iso %d", data->groupInfo->iso);
}

}  // namespace android
