#pragma once

#include <pictral/PictralData.h>

#include <cstdint>
#include <string>

namespace android {

struct VYNFaceRect {
    int32_t left, top, right, bottom;
};

// Where the camera and the application want a capture cropped, from the metadata of its frames. Coordinates are those
// of the crop tag: divide by the sensor's binning factor for image pixels. 22 stands for a missing tag.
class PICTRAL_API VYNCropUtils {
public:
    static int getCropRegion(PictralData* data, VYNRECT& out, int index, bool applyTurboMargin);
    static int getCropRegionHR(PictralData* data, VYNRECT& out, int index);
    static int getInputCropRegion(PictralData* data, VYNRECT& rect, PictureSize& fullSize, int index);
    static int getInputCropRegion(PictralData* data, const VYNRECT& in, VYNRECT& out, int index);  // to image pixels
    static bool isTurboRawReScene(PictralData* data);

    static rect_info_t getRefCropRegion(void* data, int refIndex, rect_info_t* upscaleRect, void* refBuffer);
    static void getCropInfo(void* data, rect_info_t* upscaleRect, void* refBuffer,
                            int refIndex);  // start from a zero rectangle
    static int getRefCropStage(PictralData* data, int refIndex);
    static void getRearSelfCropRegion(PictralData* data, VYNRECT& out);
    static uint64_t getRefBufferSize(PictralData* data, void* refBuffer);  // width low, height high
    static bool getUWOutputBySizeMode(PictralData* data, int& width, int& height);
    static int hybridrawGetOutputImgSize4_3(PictureSize& size, int sizeMode);
    static bool isNeedQuadToBinning(PictralData* data);
    static void dumpQuickJpegRefFrame(PictralData* data, void** buffer, int index, std::string name);

    static void updateTurboHdrCropRegion(void* data, __tag_rect* rect, int width, int height);
    static bool isSupportTurboRawEgdeCropByUpscale(PictralData* data);
    static void getFaceCropRegion(PictralData* data, VYNRECT& out, int index);
    static void getAlgoCropRegion(PictralData* data, VYNRECT& crop, VynBufferPlanes planes);
    static void faceInfoZoom(VYNFaceRect* face, float zoom, int width, int height);

    static void refineMTKCropRegion(PictralData* data, VYNRECT& rect);
    static void getActiveArray(PictralData* data, VYNRECT& out, int index);
    static float getRearRealZoomRatio(PictralData* data, int index);
    static void getISPCropEvaluate(int ratioWidth, int ratioHeight, VYNRECT& rect);
    static bool isValidCropRect(const __tag_rect& rect, int width, int height);
    static int adjustFrameRatio(PictralData* data, VYNRECT& rect);
    static void getImageCropWidth(PictralData* data, int& width, int& height);
    static int getCropRegionLongExposure(PictralData* data, VYNRECT& out, int index);
};
PICTRAL_API void getMTKCropRegion(void* data, VYNRECT& out, int index, bool applyTurboMargin);

}  // namespace android
using android::getMTKCropRegion;
using android::VYNCropUtils;
using android::VYNFaceRect;
