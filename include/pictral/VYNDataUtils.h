#pragma once

#include <pictral/PictralData.h>
#include <pictral/VYNFormatConverter.h>

#include <future>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace android {

// What a still image of the application is, and what its algorithms read and write.
enum IpuImageFormat : int32_t {
    IPU_FORMAT_NV21 = 0,  // of the application: the address of packed rows
    IPU_FORMAT_YUV_420_888 = 1,
    IPU_FORMAT_BLOB = 2,
    IPU_FORMAT_Y8 = 3,
    IPU_FORMAT_YV12 = 4,
    IPU_FORMAT_BITMAP = 5,  // of the application: the handle of a bitmap
    IPU_FORMAT_Y16 = 6,
    IPU_FORMAT_RAW10 = 7,
    IPU_FORMAT_P010 = 8
};

// Data that comes from the application or goes to it: bitmaps, watermarks, texts. An environment is the application's
// own text for the calling thread, handed back with every request.
class PICTRAL_API VYNDataUtils {
public:
    // ---- bitmaps of the application, by handle; 0 is none
    // The pixels are unlocked again: whoever reads them holds an AppBitmap instead.
    static bool getAppBitmap(long bitmap, buffer_info_t& out, std::string env);
    static long createAppBitmap(int width, int height, std::string env, std::string config);
    // A copy of its pixels in a traced block, which the caller frees: packed rows of 4 bytes a pixel.
    static bool getGainmap(long bitmap, IpuImageFormat format, buffer_info_t& out, long& gainmap, std::string env);
    static bool getGainMapInfo(long gainmap, GainmapMetadata* out, std::string env);
    static void setGainmapForBitmap(long gainmapBitmap, long bitmap, std::string env);
    static long getBitmapColorSpace(long bitmap, IpuImageFormat format, std::string env, bool globalRef);
    static void setBitmapColorSpace(long bitmap, long colorSpace, std::string env);

    // ---- images of the bitmap road. A new hardware buffer is the caller's, also after a failure; a new bitmap is the
    // application's. P010 samples stand low.
    static long p0102rgba1010102(std::shared_ptr<VYNParamsHolder> params, void* p010, std::string env);
    static bool a2b10g10r10ToP010(void*& out, void* image, int width, int height);
    static bool convertToNv21(void*& out, long image, IpuImageFormat format, int width, int height, std::string env);
    static bool convertRgbToNv21(VynBufferPlanes& planes, long bitmap, std::string env);
    static void copyArrayToBuffer(VynBufferPlanes& planes, long array);
    static long convertOutputImg(std::shared_ptr<VYNParamsHolder> params, void* image, IpuImageFormat format, int width,
                                 int height, std::string env);
    static long yuv2rgba(void* image, int width, int height, std::string env);
    static bool rgba2Nv21WithAlphaInfo(void*& out, void*& alpha, long bitmap, RGBAFormat format, bool unused, int width,
                                       int height, std::string env);
    // A traced block with luma, chroma (Cr first) and transparency, each in packed rows.
    static void* sloganBitmap2YUV(const buffer_info_t& bitmap);
    static void array2rgba(void* array, const buffer_info_t& bitmap, std::string unused);

    // ---- watermark
    static std::future<slogan_info_v> getWaterMarkFromApp(PictralData* data, std::vector<std::string> texts,
                                                          bool async);
    static void releaseSloganParam(slogan_info_v& watermark);

    // ---- texts and numbers
    static bool isEqual(float a, float b, float eps);
    static std::string removeSubstrings(const std::string& text, const std::vector<std::string>& substrings);
    static std::vector<std::string> splitStrToTypeVec(const std::string& text);  // the names in "[a, b]"
    static std::vector<int> splitStringToArray(const std::string& text);
    static std::string convertArrayToString(const std::vector<int>& values);
    static std::vector<std::vector<int>> splitStringToMatrix(const std::string& text);
    static std::string convertMatrixToString(const std::vector<std::vector<int>>& matrix);
    static std::vector<int> getColumnData(const std::vector<std::vector<int>>& matrix, unsigned long column);
    static std::vector<int> subtractVecs(const std::vector<int>& a, const std::vector<int>& b);
    static void printfParams(std::shared_ptr<VYNParamsHolder> params, const char* tag);
    static void printfParams(const std::map<std::string, std::vector<std::string>>& params, const std::string& tag);
    static bool convertToKeyVal(std::string key, const std::vector<std::string>& values,
                                std::shared_ptr<VYNParamsHolder> params);
};

}  // namespace android
using android::IpuImageFormat;
using android::VYNDataUtils;
using enum android::IpuImageFormat;
