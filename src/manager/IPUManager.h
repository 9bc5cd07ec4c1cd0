#pragma once

#include "algo/IPUAlgoInterface.h"

#include <pictral/IPUHdrConvertUtil.h>
#include <pictral/VYNDataUtils.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace android {

// One still image of the application on its way through the algorithms of the companion library: initialised once,
// processed any number of times, on the caller's thread. The algorithms find their images in the parameters.
class IPUManager {
public:
    using Params = std::shared_ptr<VYNParamsHolder>;

    IPUManager(VYNNotifyCallback notify, VYNDataCallback data, void* library);
    ~IPUManager();
    IPUManager(const IPUManager&) = delete;
    IPUManager& operator=(const IPUManager&) = delete;

    void init(const Params& params);
    int processImages(const Params& params);          // -1: no image, or no algorithm for it, or one failed
    static bool needOutputImg(const Params& params);  // false: the algorithms only look at the image
    void deinit(const Params& params);

    // An image as algorithms get them, which the caller destroys: 0, or the allocator's error.
    static int createImage(AHardwareBuffer*& image, IpuImageFormat format, uint32_t width, uint32_t height);
    static void destroyImage(AHardwareBuffer*& image);

    // A copy of an array of the application, which the manager frees with its images.
    void storeImageBuff(void* block, size_t size);

private:
    struct Gainmap {
        buffer_info_t image;  // a traced block
        long object = 0;

        ~Gainmap() { VYN_FREE(image.data); }
    };
    struct Block {
        std::unique_ptr<void, NativeFree> data;
        size_t size;
        bool isOfInit = false;  // the algorithms were initialised with it
    };
    struct Size {
        uint32_t width, height;
    };

    void reset();
    void takeParams(const Params& params);
    void freeFormerArrays(bool isInit);
    void publish();  // the keys that are the manager's own
    int64_t originData() const;
    bool convertOrigin(int64_t data);
    bool isOwnBlock(int64_t data, int width, int height) const;
    void chooseDumps();
    bool convertOriginImgFmt(const Gainmap& gainmap);
    void dumpHdr(const VynBufferPlanes& origin, const Gainmap& gainmap, const void* rgba, void* p010) const;

    Size originSize() const;
    Size scaledSize(float factor) const;  // even numbers
    AHardwareBuffer* allocate(Size size) const;
    bool scaleImage(float factor);
    void scaleFocus(float factor);
    void createOutputImg(float factor);
    bool convertOutput();
    bool convertHdr(int type, BufferRef& image);

    IPUAlgoInterface m_ipuAlgoInterface;
    IPUHdrConvertUtil m_hdrConvertUtil;
    Params m_paramsHolder = std::make_shared<VYNParamsHolderImpl>();
    BufferRef m_originImg, m_inputImg, m_outputImg;  // without an own input image the algorithms read the origin
    float m_inputScale = 0, m_outputScale = 0;       // 0: there is none yet
    std::string m_focus;                             // the application's "focus_rect", in the origin's pixels
    bool m_isHdr = false;                            // images are P010, the Ultra HDR library is loaded
    std::vector<Block> m_imageBuffs;
    quillalgos::InitItfLogInfoFunc* m_pInitItfLogInfoFunc = nullptr;
};

}  // namespace android
using android::IPUManager;
