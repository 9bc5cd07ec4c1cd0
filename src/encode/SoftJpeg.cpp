/*
 * Encodes pictures as JPEG with libjpeg into hardware buffers that grow when a stream doesn't fit.
 * sw_jpeg_enc locks its input as a JpegInput, which turns 10-bit samples into NV21, and hands it
 * to encodeInto, which calls sw_encode_data and repeats it with a larger buffer when the room was
 * too small. For a super-text capture the text picture is encoded first, the main one goes into a
 * buffer of its own, and the companion library joins both into the output. That library's entries
 * are kept in globals, so findSuperText has to succeed before SuperTextJpegs::prepare.
 */
#include "encode/SoftJpeg.h"

#include "base/VYNJsonParser.h"
#include "base/VYNLibrary.h"
#include "base/VYNProperties.h"
#include "encode/EncodeDump.h"
#include "encode/JpegExif.h"
#include "model/PixelFormats.h"

#include <pictral/VYNCmdThread.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/companion/quillalgos.h>

#include <unistd.h>

#include <algorithm>
#include <csetjmp>
#include <cstring>

namespace android {
namespace {

// ---- libjpeg

// Writes into a block and only counts what doesn't fit.
class BlockDestination : public jpeg_destination_mgr {
public:
    // libjpeg stores a byte before it looks at the free count, so an area must not be empty: a
    // block of size 0 starts in the spill area, and the encode then only measures.
    BlockDestination(uint8_t* block, size_t size) : jpeg_destination_mgr{} {
        init_destination = [](j_compress_ptr) {};
        empty_output_buffer = [](j_compress_ptr cinfo) -> boolean {
            // TRUE lets libjpeg go on at once; FALSE would suspend the encode, which the writers
            // don't resume.
            static_cast<BlockDestination*>(cinfo->dest)->spill();
            return TRUE;
        };
        term_destination = [](j_compress_ptr) {};
        if (size > 0)
            use(block, size);
        else
            use(mSpill, sizeof(mSpill));
    }
    // A stream of 6000 bytes in a block of 1000: the first spill() makes mBefore 1000, the second
    // 5096, and 3192 of the 4096 spill bytes stay free, so 5096 + 4096 - 3192 = 6000.
    size_t written() const { return mBefore + mAreaSize - free_in_buffer; }

private:
    void use(uint8_t* area, size_t size) {
        next_output_byte = area;
        free_in_buffer = mAreaSize = size;
    }
    // libjpeg asks for a new area when the current one is full, so its whole size counts. The
    // spill area is overwritten each time, since its bytes are only counted.
    void spill() {
        mBefore += mAreaSize;
        use(mSpill, sizeof(mSpill));
    }

    size_t mBefore = 0, mAreaSize = 0;  // bytes before the current area, and its size
    uint8_t mSpill[4096];
};

// libjpeg reports an error by a call that must not return; it jumps back into encode().
class JpegStream {
public:
    JpegStream(uint8_t* block, size_t size) : mDestination(block, size) {
        // Set before jpeg_create_compress, which clears the struct except for err and client_data,
        // because the creation itself can already fail and jump.
        mInfo.err = jpeg_std_error(&mErrors);
        mInfo.client_data = this;
        mErrors.output_message = [](j_common_ptr info) { log(info); };
        mErrors.error_exit = [](j_common_ptr info) {
            log(info);
            longjmp(static_cast<JpegStream*>(info->client_data)->mEscape, 1);
        };
    }
    // Works after a jump from any point: mInfo starts zeroed, and libjpeg has nothing to free
    // while there is no memory manager. This also frees rows that the writers allocated.
    ~JpegStream() { jpeg_destroy_compress(&mInfo); }
    JpegStream(const JpegStream&) = delete;
    JpegStream& operator=(const JpegStream&) = delete;

    // A jump skips the destructors of the frames in between, so nothing called from here may hold
    // an object that needs one while libjpeg can fail. The stream itself lives in the caller's
    // frame and is destroyed as usual.
    bool encode(const VYNJpegInImage& image, int quality, VYNExifData* exif, J_COLOR_SPACE jcs) {
        if (setjmp(mEscape)) return false;
        jpeg_create_compress(&mInfo);
        // Has to follow jpeg_create_compress, which would clear it.
        mInfo.dest = &mDestination;
        setUp(image, quality, jcs);
        jpeg_start_compress(&mInfo, TRUE);
        // Markers must stand between the start of the compression and the first row.
        if (exif) writeExifDataInJpeg(&mInfo, exif);
        switch (jcs) {
            case JCS_GRAYSCALE:
                compressSingleChannel(&mInfo, &image);
                break;
            case JCS_EXT_RGBA:
                swJpegWriteRGBData(&mInfo, &image);
                break;
            default:
                swJpegWriteYUVData(&mInfo, &image);
        }
        jpeg_finish_compress(&mInfo);
        return true;
    }
    size_t size() const { return mDestination.written(); }

private:
    void setUp(const VYNJpegInImage& image, int quality, J_COLOR_SPACE jcs) {
        mInfo.image_width = image.width;
        mInfo.image_height = image.height;
        mInfo.input_components = jcs == JCS_GRAYSCALE ? 1 : jcs == JCS_EXT_RGBA ? 4 : 3;
        mInfo.in_color_space = jcs;
        // Reads in_color_space, so that is set before, and resets raw_data_in and dct_method, so
        // those are set after.
        jpeg_set_defaults(&mInfo);  // 4:2:0 for colour
        jpeg_set_quality(&mInfo, quality, TRUE);
        // RGBA rows are converted and subsampled by libjpeg. The other ways hand over finished
        // planes in whole blocks, which bypasses both steps.
        if (jcs == JCS_EXT_RGBA) return;
        mInfo.raw_data_in = TRUE;
        mInfo.dct_method = JDCT_IFAST;
    }
    static void log(j_common_ptr info) {
        char text[JMSG_LENGTH_MAX];
        info->err->format_message(info, text);
        VYN_LOGE(SW_JPEG, "libjpeg: %s", text);
    }

    jpeg_compress_struct mInfo{};
    jpeg_error_mgr mErrors{};
    BlockDestination mDestination;
    jmp_buf mEscape;
};

// ---- surroundings of an encode

// Keeps the calling thread on the configured processors.
class CpuBinding {
public:
    CpuBinding() {
        const auto masks = VYNJsonParser::getInts("com.kelmar.vyn.swjpegcodeprocess.bindCpuCores", "");
        // Without a configured mask the thread is left alone, and mMask stays kAll so that the
        // destructor does nothing.
        if (masks.empty()) return;
        mMask = masks[0];
        VYNCmdThread::bindCpuCores(mMask);
        VYN_LOGI(SW_JPEG, "swjpegcodeprocess pid = %d, tid = %d, bindCpu = %x", getpid(), gettid(), mMask);
    }
    // Sets the low eight bits, not the mask that held before the binding.
    ~CpuBinding() {
        if (mMask == kAll) return;
        VYNCmdThread::bindCpuCores(kAll);
        VYN_LOGI(SW_JPEG, "swjpegcodeprocess VYN thread restore cpu cores mask 0x%x", VYNCmdThread::getCpuCores());
    }

private:
    static constexpr int kAll = 255;
    int mMask = kAll;
};

bool areJpegsDumped() { return vynGetDebugPropInt("vendor.kelmar.vyn.debug.jpegdump") != 0; }

void dumpInput(AHardwareBuffer* picture) {
    const PlaneLock lock(picture, kLockRead);
    if (!lock) return;
    const VynBufferPlane& luma = lock.planes.planes[0];
    dumpBytes(luma.data, lock.planes.size, "JPEG/%s_yuvdump_%ux%u_%ux%u_JPEGEncodeIn.yuv", dumpTime().c_str(),
              lock.planes.width, lock.planes.height, luma.rowStride, luma.scanline);
}

void dumpOutput(AHardwareBuffer* jpeg, uint32_t codecSize, const VYNExifData& exif) {
    const PlaneLock lock(jpeg, kLockRead);
    if (!lock) return;
    dumpBytes(lock.planes.planes[0].data, std::min(codecSize, lock.planes.size), "JPEG/%s_jpegdump__%dx%d.jpg",
              dumpTime().c_str(), exif.imageWidth, exif.imageHeight);
}

// What a JPEG of a picture of that many bytes may take. The debug data of the camera can be larger than the picture.
uint32_t outputRoom(uint32_t pictureSize, const VYNExifData& exif) {
    // The larger room needs both the debug data and the property at 1. sw_jpeg_enc compares the
    // result with the picture's size to see whether it applies.
    if (exif.debugDataSize == 0 || vynGetDebugPropInt("persist.camera.exif3a.expandsize") != 1) return pictureSize;
    VYN_LOGI(SW_JPEG, "Expanding codec size for 3a debug data.");
    return pictureSize * 3;
}

// Returns 0 with codecSize set, tail included, or -1 with codecSize untouched. In either case out
// may name another buffer afterwards.
int encodeInto(AHardwareBuffer*& out, VYNJpegInImage& image, VYNExifData& exif, VynColorSpace colorSpace,
               uint32_t& codecSize) {
    for (;;) {
        unsigned long capacity = 0, size = 0;
        {
            // The inner block ends this lock before the buffer is replaced and released below.
            const PlaneLock lock(out, kLockReadWrite);
            if (!lock) return -1;
            capacity = size = lock.planes.size;
            // A quality above 100 is lowered here, while a negative one is refused by
            // sw_encode_data.
            const int status = sw_encode_data(&image, lock.planes.planes[0].data, std::min(exif.jpegQuality, 100),
                                              &size, &exif, colorSpace, JCS_UNKNOWN);
            if (status == 0) {
                codecSize = size + kJpegTail;
                return 0;
            }
        }
        // Only a lack of room reports more than the capacity. In 1000 bytes a stream may take 984;
        // one of 5000 reports 5016, and a buffer of that size then holds it with its tail. Other
        // failures leave size at 0 or at the capacity and end the loop.
        if (size <= capacity || !replaceOutputBuffer(out, size)) return -1;
    }
}

// ---- pictures with a second one of the text in them

bool isSuperTextLibLoad = false;
quillalgos::afterProcess* afterProcess = nullptr;
quillalgos::joinJpeg* joinJpeg = nullptr;

// Repeats the search with each call until both entries are found. One alone isn't enough: the flag
// stays false, and prepare() refuses.
void findSuperText(void* algoLibHandle) {
    if (!algoLibHandle || isSuperTextLibLoad) return;
    isSuperTextLibLoad =
        vynFindEntry(algoLibHandle, "afterProcess", afterProcess) && vynFindEntry(algoLibHandle, "joinJpeg", joinJpeg);
    if (isSuperTextLibLoad)
        VYN_LOGI(ALGO_JPEGCODEC, "Get afterProcess() or joinJpeg() in supertext lib sucessfully");
    else
        VYN_LOGE(ALGO_JPEGCODEC, "Fail to get afterProcess() or joinJpeg() in supertext lib");
}

// Both JPEGs of a super-text capture, until the companion library joins them.
class SuperTextJpegs {
public:
    ~SuperTextJpegs() {
        VYN_BUFFER_RELEASE(mainJpeg);
        VYN_BUFFER_RELEASE(textJpeg);
    }

    // Encodes only the text picture; sw_jpeg_enc encodes the main one into mainJpeg later. After a
    // failure the destructor releases what was allocated.
    bool prepare(PictralData* data, const VYNExifData& exif) {
        if (!isSuperTextLibLoad) {
            VYN_LOGE(SW_JPEG, "Faild to load SuperText lib, but superText is enable!");
            return false;
        }
        if (afterProcess(data) == -1) {
            VYN_LOGE(SW_JPEG, "wrapperProcessAlgorithum failed!!");
            return false;
        }
        if (!allocate(data->vynInputBuff[0].imageBuffer, exif, mainJpeg)) {
            VYN_LOGE(SW_JPEG, "ori buffer alloc failed!!");
            return false;
        }
        if (!allocate(data->superTextImage, exif, textJpeg)) {
            VYN_LOGE(SW_JPEG, "st buffer alloc failed!!");
            return false;
        }
        // super_text_enc reports its length in data->codecSize, which sw_jpeg_enc uses for the
        // final JPEG. The field is lent for the call and then put back, even after a failure.
        const uint32_t before = std::exchange(data->codecSize, 0);
        const bool done = super_text_enc(data, textJpeg) == 0;
        mTextSize = std::exchange(data->codecSize, before);
        return done;
    }

    // codecSize is the length of the main JPEG on entry and of the joined one on return. It may
    // have changed although the result is false, so it counts only after true.
    bool join(PictralData* data, AHardwareBuffer* out, uint32_t& codecSize) {
        // The corners of the unit square, which stand when there is no params holder.
        float vertices[8] = {0, 0, 1, 0, 1, 1, 0, 1};
        if (data->pParamsHolder) data->pParamsHolder->getArray("super_text_vertices", vertices, 8);
        callback_data_t main, text;
        main.image.imageBuffer = mainJpeg;
        main.codecSize = codecSize;
        text.image.imageBuffer = textJpeg;
        text.codecSize = mTextSize;
        // The buffer may hold a former picture, which counts as this one if the library writes nothing.
        if (const PlaneLock lock(out, kLockReadWrite); lock) lock.planes.planes[0].data[0] = 0;
        if (joinJpeg(&main, &text, vertices, data->superTextJoinParam, out) == -1 || main.codecSize <= 0) return false;
        codecSize = main.codecSize;
        const PlaneLock lock(out, kLockRead);
        // The length comes from the library, so it is compared with the buffer before the bytes
        // are looked at.
        return lock && codecSize <= lock.planes.size && hasJpegPicture(lock.planes.planes[0].data, codecSize);
    }

    // Public so that encodeInto can fill it and put a larger buffer in its place; the destructor
    // releases whichever is there.
    AHardwareBuffer* mainJpeg = nullptr;
    AHardwareBuffer* textJpeg = nullptr;

private:
    static bool allocate(AHardwareBuffer* picture, const VYNExifData& exif, AHardwareBuffer*& out) {
        VynBufferDesc desc;
        camVynBufferDesc(picture, &desc);
        return VYNMemTrace::HardwareBuff::allocate(outputRoom(desc.sizeNoPadding, exif), 1, kBlob, &out, kImageUsage,
                                                   __FILE_NAME__, __LINE__) == 0;
    }

    uint32_t mTextSize = 0;
};

}  // namespace

// Accepts 10-bit formats, which sw_encode_data refuses for colour, because JpegInput converts them
// in between.
bool isJpegInputFormat(uint32_t format) { return format == kNv21 || format == kNv12 || is10Bit(format); }

// The image stays empty, and the object false, when the lock, the format or the conversion fails.
// The lock lasts as long as the object, since an 8-bit image points into the locked planes.
JpegInput::JpegInput(AHardwareBuffer* picture, bool packed) : mLock(picture, kLockRead) {
    if (!mLock || !isJpegInputFormat(mLock.planes.format)) return;
    const VynBufferPlanes& planes = mLock.planes;
    const VynBufferPlane &luma = planes.planes[0], &chroma = planes.planes[1];
    VYNJpegInImage source{planes.format, planes.width,     planes.height, luma.rowStride,
                          luma.data,     chroma.rowStride, chroma.data};
    uint32_t rows = luma.scanline;
    if (packed) {
        // A packed 100x50 picture has a stride of 100 and its chroma at byte 5000. With 10 bits a
        // sample takes two bytes, which makes it 200 and 10000.
        source.stride = source.uvStride = planes.width * (is10Bit(planes.format) ? 2 : 1);
        rows = planes.height;
        source.uvData = luma.data + size_t{source.stride} * rows;
    }
    // convert() sets the image itself, so only an 8-bit picture takes over source.
    if (!is10Bit(planes.format) || convert(source, rows)) image = is10Bit(planes.format) ? image : source;
}

// Odd sizes are converted with their neighbours, since a pair and a row of chroma serve two pixels. In a buffer without
// padding the last row isn't converted and repeats the one before; a packed picture lacks the last pairs: they are
// gray.
bool JpegInput::convert(const VYNJpegInImage& p010, uint32_t rows) {
    // 101x51 gives a stride of 102 and 52 rows: 5304 bytes of luma and 2652 of chroma.
    const uint32_t stride = (p010.width + 1) & ~1u, height = (p010.height + 1) & ~1u;
    const size_t lumaSize = size_t{stride} * height;
    mConverted.reset(static_cast<uint8_t*>(VYN_MALLOC(lumaSize * 3 / 2)));
    if (!mConverted) {
        VYN_LOGE(SW_JPEG, "no memory for malloc, it will lost snapshot!");
        return false;
    }
    uint8_t* const chroma = mConverted.get() + lumaSize;
    // 128 is neutral chroma and remains wherever the converter writes nothing.
    if (p010.width % 2 != 0 || p010.height % 2 != 0) memset(chroma, 128, lumaSize / 2);
    auto* samples = reinterpret_cast<uint16_t*>(const_cast<uint8_t*>(p010.yData));
    if (VYNFormatConverter::p010MSB2NV21(samples, mConverted.get(), stride, height, p010.stride, rows, stride,
                                         height) != 0)
        return false;
    uint8_t* const last = chroma + lumaSize / 2 - stride;
    // With a single row of chroma there is none before it to repeat.
    if (rows < height && last != chroma) memcpy(last, last - stride, stride);
    image = {kNv21, p010.width, p010.height, stride, mConverted.get(), stride, chroma};
    return true;
}

// Allocates first, so that a failure leaves the old buffer in place. The content isn't carried
// over, which is why encodeInto encodes again.
bool replaceOutputBuffer(AHardwareBuffer*& buffer, uint32_t capacity) {
    AHardwareBuffer* larger = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(capacity, 1, kBlob, &larger, kLockReadWrite, "encoderOut", __FILE_NAME__,
                                            __LINE__) != 0)
        return false;
    VYN_BUFFER_RELEASE(buffer);
    buffer = larger;
    return true;
}

int sw_encode_data(VYNJpegInImage* image, unsigned char* outBuffer, int quality, unsigned long* outSize,
                   VYNExifData* exif, VynColorSpace colorSpace, J_COLOR_SPACE jcs) {
    VYN_LOGI(SW_JPEG, "EncodeData E");
    if (!image || !image->yData || !outBuffer || !outSize || quality < 0 || quality > 100) {
        VYN_LOGE(SW_JPEG, "param faild, image: %p, quality: %d", image, quality);
        return -1;
    }
    VYN_LOGI(SW_JPEG, "colorspace: %d", colorSpace);
    // libjpeg takes YCbCr as full-range BT.601, as JFIF defines it. Limited BT.709 therefore goes
    // through RGB, from which libjpeg makes its own YCbCr; other colour spaces are passed on
    // unchanged.
    if (jcs == JCS_UNKNOWN) jcs = colorSpace == VYN_COLOR_BT709_LIMITED ? JCS_EXT_RGBA : JCS_YCbCr;
    // Taken before *outSize is cleared. 1000 gives 984; 16 or less gives 0, and the encode then
    // only measures.
    const size_t room = *outSize > kJpegTail ? *outSize - kJpegTail : 0;
    *outSize = 0;
    if (jcs != JCS_GRAYSCALE && jcs != JCS_YCbCr && jcs != JCS_EXT_RGBA) {
        VYN_LOGW(SW_JPEG, "not support jcs: %d", jcs);
        return -1;
    }
    if (jcs != JCS_GRAYSCALE && (!image->uvData || (image->format != kNv21 && image->format != kNv12))) {
        VYN_LOGW(SW_JPEG, "not support format: %d", image->format);
        return -1;
    }

    JpegStream stream(outBuffer, room);
    if (!stream.encode(*image, quality, exif, jcs)) return -1;
    *outSize = stream.size();
    // The block holds just the beginning of the stream here. The length with the tail tells the
    // caller how much to allocate.
    if (stream.size() > room) {
        *outSize += kJpegTail;
        VYN_LOGW(SW_JPEG, "the JPEG takes %lu bytes", *outSize);
        return -1;
    }
    // Fits, since the room left these bytes aside.
    memset(outBuffer + stream.size(), 0, kJpegTail);
    VYN_LOGI(SW_JPEG, "EncodeData X");
    return 0;
}

int super_text_enc(PictralData* data, AHardwareBuffer*& out) {
    VYN_TRACE("super_text_enc");
    VYN_LOGI(SW_JPEG, "st encode start");
    const bool packed = data->pParamsHolder && data->pParamsHolder->contains("super_text_vertices");
    JpegInput input(data->superTextImage, packed);
    if (!input) return -1;
    ExifRecord exif(data);
    // This colour space leads to the YCbCr way. The length goes to data->codecSize, from where
    // prepare() takes it.
    const int status = encodeInto(out, input.image, exif, VYN_COLOR_BT601_FULL, data->codecSize);
    VYN_LOGI(SW_JPEG, "end");
    return status;
}

int sw_jpeg_enc(PictralData* data, void** out, void* algoLibHandle) {
    VYN_TRACE("sw_jpeg_enc");
    VYN_LOGI(SW_JPEG, "start");
    // Declared before the other objects, so the processors are given back after their cleanup.
    const CpuBinding binding;
    ExifRecord exif(data);
    VynBufferDesc desc;
    camVynBufferDesc(data->vynInputBuff[0].imageBuffer, &desc);
    if (!isJpegInputFormat(desc.format)) {
        VYN_LOGE(SW_JPEG, "wrong image format");
        return -1;
    }
    findSuperText(algoLibHandle);
    const bool hasText = data->param("super_text_enable", 0) != 0;
    SuperTextJpegs jpegs;
    if (hasText && !jpegs.prepare(data, exif)) return -1;

    JpegInput input(data->vynInputBuff[0].imageBuffer);
    if (!input) return -1;
    const bool dumps = areJpegsDumped();
    if (dumps) dumpInput(data->vynInputBuff[0].imageBuffer);

    auto* output = static_cast<AHardwareBuffer*>(*out);
    VynBufferDesc outputDesc;
    camVynBufferDesc(output, &outputDesc);
    const uint32_t room = outputRoom(desc.sizeNoPadding, exif);
    // Only the room for debug data asks for a new buffer here. Without text a failure can be
    // passed over: the old buffer stays, and encodeInto replaces it if the stream needs more.
    if (room > desc.sizeNoPadding && outputDesc.sizeNoPadding < room) replaceOutputBuffer(output, room);

    const int dataspace = data->param("input_buffer_dataspace", 0);
    const VynColorSpace colorSpace = dataspace2Colorspace(dataspace);
    VYN_LOGI(SW_JPEG, "inputDataspace: %d, colorspace: %d", dataspace, colorSpace);
    uint32_t codecSize = 0;
    // Both choices are lvalues, so encodeInto gets the chosen pointer itself and a replaced buffer
    // reaches its owner.
    int status = encodeInto(hasText ? jpegs.mainJpeg : output, input.image, exif, colorSpace, codecSize);
    if (status == 0 && hasText && !jpegs.join(data, output, codecSize)) status = -1;
    *out = output;
    // *out is updated before a failure returns, because the buffer it named may have been released
    // on the way.
    if (status != 0) return status;
    data->codecSize = codecSize;
    if (dumps) dumpOutput(output, codecSize, exif);
    VYN_LOGI(SW_JPEG, "end");
    return 0;
}

}  // namespace android
