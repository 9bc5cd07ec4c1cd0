/*
 * Converts, scales, rotates and unpacks pictures through static functions, and declares two tables
 * of function pointers into helper libraries. The class has no fields, so the geometry comes in
 * with the arguments: bare pointers with sizes and strides, or records that describe planes or a
 * bitmap. A bare pointer tells nothing of the pixel layout, so the caller must pick the function
 * that fits the data. The two tables are global objects shared by the whole process.
 */
#pragma once

#include <pictral/PictralData.h>
#include <pictral/VYNRecords.h>

#include <cstdint>
#include <cstdio>
#include <map>
#include <string>

namespace android {

// Byte order of a bitmap's pixels; any other number is RGBA.
enum RGBAFormat : int32_t { RGBA_FORMAT_RGBA = 0, RGBA_FORMAT_BGRA = 1, RGBA_FORMAT_ARGB = 2 };
// These numbers differ from the colour types of the PNG format, where 0 is gray and 2 is RGB, so
// they can't go into a PNG header as they are.
enum ColorType : int32_t { COLOR_TYPE_RGBA = 0, COLOR_TYPE_RGB = 1, COLOR_TYPE_GRAY = 2 };

// Conversions between the picture formats. Those with a number as result give 0, or -1 or the status of the step that
// failed; those without a result report failures in the log only. New images are the caller's. 10-bit samples of a P010
// image stand high (MSB, as cameras and encoders have them) or low (LSB, as algorithms see them) in their words: the
// buffer does not tell which.
class PICTRAL_API VYNFormatConverter {
public:
    // ---- P010 and 8-bit layouts: the 16-bit buffer first, then the 8-bit one; strides in bytes, scanlines in rows
    static int p010MSB2LSB(uint16_t* src, uint16_t* dst, uint32_t width, uint32_t height, uint32_t stride,
                           uint32_t scanline);
    // Low and high samples lie six bits apart: 512 is 0x0200 in a low word and 0x8000 in a high
    // one. Strides count bytes although the pointers are uint16_t, so a stride of 3840 moves a
    // pointer by 1920 elements.
    static int p010LSB2MSB(uint16_t* src, uint16_t* dst, uint32_t width, uint32_t height, uint32_t stride,
                           uint32_t scanline);
    // There is one pointer for an image, so the chroma has to be found from the geometry: with a
    // stride16 of 3840 and a scanline16 of 1080 it begins 4147200 bytes in. The visible height in
    // place of the scanlines would miss it when padding rows follow the luma.
    static int p010LSB2NV12(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                            uint32_t scanline16, uint32_t stride8, uint32_t scanline8);
    // NV21 has V before U while P010 has U first, so the chroma pairs change their order besides
    // losing two bits.
    static int p010LSB2NV21(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                            uint32_t scanline16, uint32_t stride8, uint32_t scanline8);
    static int p010MSB2NV12(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                            uint32_t scanline16, uint32_t stride8, uint32_t scanline8);
    static int p010MSB2NV21(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                            uint32_t scanline16, uint32_t stride8, uint32_t scanline8);
    // The 16-bit buffer still comes first although it is the output here. An 8-bit 128 corresponds
    // to 512 in a low word.
    static int nv122LSB(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                        uint32_t scanline16, uint32_t stride8, uint32_t scanline8);
    static int nv212LSB(uint16_t* p010, uint8_t* yuv, uint32_t width, uint32_t height, uint32_t stride16,
                        uint32_t scanline16, uint32_t stride8, uint32_t scanline8);

    // ---- RGB and YUV
    static void rgba2yuv420sp(const buffer_info_t& bitmap, const VynBufferPlanes& image);
    // The bitmap is the output: const covers its record, not the pixels.
    static void yuv420sp2rgba(const VynBufferPlanes& image, const buffer_info_t& bitmap);
    static void rgba2yuv420spNeon(const buffer_info_t& bitmap, const VynBufferPlanes& image);
    static void yuv420sp2rgbaNeon(const VynBufferPlanes& image, const buffer_info_t& bitmap);
    static void rgb2rgba(const void* rgb, const buffer_info_t& bitmap, int alpha);
    // Without a stride parameter, padded rows can't be described. The result is const, so a
    // release function that takes void* needs a cast.
    static const void* abgr2rgba(const void* data, unsigned int width, unsigned int height);
    static const void* rgba2abgr(const void* data, unsigned int width, unsigned int height);
    static void rgb2yuv420spNeon(const VynBufferPlanes& src, const VynBufferPlanes& dst);
    static void rgba2yuvWithAlphaInfo(const buffer_info_t& bitmap, const VynBufferPlanes& planes, unsigned char* alpha,
                                      int alphaStride, RGBAFormat format, bool premultiplied);

    // ---- scaling, rotation, blur
    static int scale(VynBufferPlanes& in, VynBufferPlanes& out, VYNRECT* crop, bool flag);
    // The RGBA conversions take the same record type, so the compiler accepts an RGBA bitmap here
    // too; a row of 100 pixels is 300 bytes in this layout, not 400.
    static int scale(const buffer_info_t& in, const buffer_info_t& out, VYNRECT* crop);  // packed RGB888
    static int scale(RawImage* in, RawImage* out, VYNRECT* crop);
    static int rgba2png(const buffer_info_t& bitmap, int option, ColorType colorType, VYNBuffer* out);
    static int jovRGBResize(unsigned char* src, unsigned char* dst, int srcWidth, int srcHeight, int dstWidth,
                            int dstHeight, int srcStride, int dstStride);
    static int jovNeonResizeProcess(unsigned char* src, unsigned char* dst, int srcWidth, int srcHeight, int dstWidth,
                                    int dstHeight, int srcStride, int dstStride);  // one channel
    static int jovNV21Resize2RGB(VynBufferPlanes& in, VynBufferPlanes& out);
    // A quarter turn makes 4000 x 3000 pixels 3000 x 4000, so the target stride has to follow the
    // source height.
    static int jovNeonRoateProcess(void* src, void* dst, int bitDepth, int angle, int width, int height, int srcStride,
                                   int dstStride);
    // There is one pointer, so the flipped picture replaces the source.
    static int jovNeonFlipProcess(void* data, int bitDepth, bool vertical, int width, int height, int srcStride,
                                  int dstStride);
    // A quarter turn and a mirroring give different pictures when their order changes, so keep the
    // order when changing the implementation.
    static int rotateMirror(VynBufferPlanes& in, VynBufferPlanes& out, int angle, bool mirror);
    static int jovGaussFilterProcess(VynBufferPlanes& in, VynBufferPlanes& out, double sigma);

    // ---- raw images
    static int raw16to10NEONInPlace(uint8_t* buf, int width, int height, int bigEndian);
    // Four pixels grow from 5 bytes to 8, so the buffer must have room for the result beforehand:
    // 4000 x 3000 pixels go from 15000000 to 24000000 bytes. A plain pass from the front would
    // overwrite packed pixels not yet read.
    static int raw10to16NEONInplace(uint8_t* buf, int width, int height, int bigEndian);
    static int raw16to12NEONInplace(uint8_t* buf, int width, int height, int bigEndian);
    static int raw12to16NEONInplace(uint8_t* buf, int width, int height, int bigEndian);
    static int swRaw10ToRaw16(uint8_t* src, uint8_t* dst, int srcStride, int dstStride, int width, int height);
    static int swRaw10ToRaw16Neon(uint8_t* src, uint8_t* dst, int srcStride, int dstStride, int width, int height);
    static int swRaw16ToRaw10(uint8_t* src, uint8_t* dst, int srcStride, int dstStride, int width, int height);
    // The stream is a reference to the caller's pointer, so the callee can change that pointer
    // too.
    static int swRaw10ToRaw16NeonFp(FILE*& stream, uint8_t* dst, int srcStride, int dstStride, int width, int height);
    // A new RAW16 image of a RAW10 one, which it releases if that is wanted. What can't be unpacked comes back itself.
    static void* unpackOneImage(void* inputBuffer, bool release, int width, int height);
    // Null means failure here, whereas 0 from the overload below means success.
    static void* quad2binning(VYNBufferInfo frame);  // a new image, or null
    // A quad Bayer mosaic has 2 x 2 pixels of one colour side by side; binning them halves both
    // sides, 8000 x 6000 to 4000 x 3000.
    static int quad2binning(uint16_t* pQuadbyer, uint16_t* pBinning, int quadbyerWidth, int quadbyerHeight,
                            int quadbyerStride, int binningWidth, int binningHeight, int binningStride);
    // The quad mosaic repeats after four pixels, so a region starting at column 8 keeps the colour
    // order, while one starting at column 10 begins with another colour.
    static int quad2binningWithROI(uint16_t* pQuadbyer, uint16_t* pBinning, int quadbyerWidth, int quadbyerHeight,
                                   int quadbyerStride, int binningWidth, int binningHeight, int binningStride,
                                   VYNRECT* pROI, int align);
    static int quad2binningRaw10(uint8_t* pQuadbyer, uint8_t* pBinning, int quadbyerWidth, int quadbyerHeight,
                                 int quadbyerStride, int binningWidth, int binningHeight, int binningStride);
    // Packed pixels come in groups of four in 5 bytes: column 8 starts at byte 10, but column 10
    // lies inside a group.
    static int quad2binningRaw10WithROI(uint8_t* pQuadbyer, uint8_t* pBinning, int quadbyerWidth, int quadbyerHeight,
                                        int quadbyerStride, int binningWidth, int binningHeight, int binningStride,
                                        VYNRECT* pROI, int align);
    static int quad2binningRaw10WithROINeon(uint8_t* pQuadbyer, uint8_t* pBinning, int quadbyerWidth,
                                            int quadbyerHeight, int quadbyerStride, int binningWidth, int binningHeight,
                                            int binningStride, VYNRECT* pROI, int align);
    static int remosaic(uint16_t* pQuadbyer, uint16_t* pBayer, int quadbyerWidth, int quadbyerHeight,
                        int quadbyerStride, int pBayerWidth, int pBayerHeight, int pBayerStride);
    // The source stride stands before the target size, unlike in jovRGBResize, where both strides
    // come last. They are all ints, so a mix-up compiles.
    static int resizeRaw(uint16_t* pSrc, uint16_t* pDst, int srcWidth, int srcHeight, int srcStride, int dstWidth,
                         int dstHeight, int dstStride);
    static int cropRaw(void* src, float ratio, void** dst, CropedInfo* info, VYNRECT* rect);
    // The block has no separate output and is changed in place. The map must belong to this block,
    // since vendor tags are numbered differently from block to block.
    static int cropMetadata(void* metadata, std::map<std::string, unsigned>& vendorTagMap, float ratio);
    static int cropY16(VynBufferPlanes& src, VynBufferPlanes& dst, VYNRECT* rect);
};

// The picture helper libraries, opened on first use.
struct PICTRAL_API PngWrapperOps {
    ~PngWrapperOps();

    // The function pointer leads into the library behind this handle and is invalid once that is
    // closed. A copy of the struct would share the handle and run the destructor on it again.
    void* handle;
    int (*rgba2png)(const void* rgba, int width, int height, int stride, int option, ColorType, VYNBuffer* out);
};
struct PICTRAL_API YuvWrapperOps {
    ~YuvWrapperOps();

    void* handle;
    // The two chroma planes have strides of their own; for 1920 x 1080 luma they are 960 x 540.
    int (*scaleYuv420p)(const uint8_t* y, int yStride, const uint8_t* p1, int s1, const uint8_t* p2, int s2, int width,
                        int height, uint8_t* dy, int dyStride, uint8_t* d1, int ds1, uint8_t* d2, int ds2, int dWidth,
                        int dHeight);
    // A bare address without a signature, so a call needs a cast to the library's function type.
    void* scaleYuv420p_16;
    // Here c holds both chroma samples in pairs, so its rows are as many bytes long as those of
    // the luma.
    int (*scaleYuv420sp)(const uint8_t* y, int yStride, const uint8_t* c, int cStride, int width, int height,
                         uint8_t* dy, int dyStride, uint8_t* dc, int dcStride, int dWidth, int dHeight);
    int (*scaleYuv420sp_16)(const uint16_t* y, int yStride, const uint16_t* c, int cStride, int width, int height,
                            uint16_t* dy, int dyStride, uint16_t* dc, int dcStride, int dWidth, int dHeight,
                            uint8_t flag);
};
// The members have no initialisers; as a global this object starts zeroed, which a local one would
// not.
PICTRAL_API extern PngWrapperOps gPngWrapperOps;
PICTRAL_API extern YuvWrapperOps gYuvWrapperOps;

}  // namespace android
using android::ColorType;
using android::gPngWrapperOps;
using android::gYuvWrapperOps;
using android::PngWrapperOps;
using android::RGBAFormat;
using android::VYNFormatConverter;
using android::YuvWrapperOps;
using enum android::ColorType;
using enum android::RGBAFormat;
