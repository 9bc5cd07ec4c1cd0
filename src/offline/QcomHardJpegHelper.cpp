/*
 * Reads two buffer settings once from the configuration, and brings finished hardware images into
 * input slots. An image is cropped when its size differs from the wanted picture, dumped on
 * request, aligned, and then swapped for the slot's former image.
 */
#include "offline/QcomHardJpegHelper.h"

#include "base/VYNJsonParser.h"
#include "image/AlignSamples.h"
#include "model/CaptureImages.h"
#include "model/VYNBufferManager.h"
#include "offline/HwRequest.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <utility>

using namespace android;

// Negative configuration values become 0, since the conversion to unsigned would turn -1 into
// 4294967295.
QcomHardJpegHelper::QcomHardJpegHelper()
    : mPlatformAlignment(std::max(0, VYNJsonParser::getJsonValue("com.kelmar.vyn.platform.alignment", 0, ""))),
      mBokehB2yStride(std::max(0, VYNJsonParser::getJsonValue("com.kelmar.vyn.params.bokeh.b2ystride", 0, ""))) {}

QcomHardJpegHelper& QcomHardJpegHelper::getInstance() {
    // Never destroyed, so threads that still run at process exit can use it.
    static auto& instance = *new QcomHardJpegHelper;
    return instance;
}

void QcomHardJpegHelper::b2yProcessResult(void** dstAddr, void* outputBuffer, int width, int height, int dumpIndex) {
    auto* image = static_cast<AHardwareBuffer*>(outputBuffer);
    if (!dstAddr) {
        VYN_LOGE(HW_JPEG, "dstAddr is null! this result will be lost!");
        VYN_BUFFER_RELEASE(image);
        return;
    }
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    // The crop gets the address of image and may put another buffer there; the steps below
    // therefore use image, not outputBuffer.
    if (static_cast<int>(desc.width) != width || static_cast<int>(desc.height) != height)
        doYuvCrop(&image, {0, 0, static_cast<uint32_t>(width), static_cast<uint32_t>(height)});
    if (isDumped("persist.camera.b2y.dump")) dumpBuffer(image, "b2y.output", dumpIndex, dumpIndex);
    alignSamples(image, false);
    VYNBufferManager::getInstance().restoreBufferName(image);
    VYN_LOGI(HW_JPEG, "release outbuffer %p", *dstAddr);
    // The slot holds the new image before the old one is released.
    VYN_BUFFER_RELEASE(std::exchange(*dstAddr, image));
}
