// Frames recorded by the dump service take the place of a live capture's, for tuning and regression work. The frames
// and metadata that give way stay with the capture until it ends.

#include <pictral/VYNCaptureModeManager.h>

#include "base/AutoTimeCalculater.h"
#include "model/PixelFormats.h"

#include <pictral/FrameKeepers.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDump.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>

#include <string>

namespace android {

namespace {

constexpr uint32_t kScanlineStep = 64;

void logIso(const char* what, const camera_metadata* metadata) {
    void* value = nullptr;
    // The tag may be absent, so the value is read only when the call succeeded and gave a pointer.
    if (VYNMetadata::getMetadata(metadata, ANDROID_SENSOR_SENSITIVITY, &value) == 0 && value)
        VYN_LOG_AS(INFO, LOGIC, "loadSimulateMeta", "%s ISOValue: %d", what, *static_cast<const int32_t*>(value));
    else
        VYN_LOG_AS(ERROR, LOGIC, "loadSimulateMeta", "ANDROID_SENSOR_SENSITIVITY is null");
}

// The image and the metadata share this part of their file names. Role 0 and index 2 give
// "_role_0_index_2".
std::string frameName(const PictralData& data, int index) {
    return "_role_" + std::to_string(data.vynInputBuff[0].role) + "_index_" + std::to_string(index);
}

}  // namespace

int VYNCaptureModeManager::loadSimulateData(PictralData* data) {
    const AutoTimeCalculater timer("loadSimulateData", 20, 0);
    VYN_TRACE("loadSimulateData");
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return 0;
    // The index is read once and passed to both loads, so the image and the metadata come from the
    // same recorded frame. Their results are not passed on.
    const int index = progress->mVYNCapBufferMgr->getBufferNum(CAMERA_TYPE_BOTH);
    loadSimulateBuffer(data, index);
    loadSimulateMeta(data, index);
    return 0;
}

// The frame keeps its own image when no recorded one fits.
int VYNCaptureModeManager::loadSimulateBuffer(PictralData* data, int index) {
    const AutoTimeCalculater timer("loadSimulateBuffer", 20, 0);
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return -1;
    // This refers to the capture's own slot, so the assignment at the end is what puts the
    // recorded image in place. Each return before that leaves the live image there.
    AHardwareBuffer*& image = data->vynInputBuff[0].imageBuffer;
    const PlaneLock input(image, kLockReadWrite);
    if (!input) return 0;
    const VynBufferPlane& inputPlane = input.planes.planes[0];

    // A scanline that is a multiple of 64 selects NV12: 3072 is 48 times 64 and qualifies, while
    // 3000 does not and keeps the input's format.
    const uint32_t format = inputPlane.scanline % kScanlineStep == 0 ? kNv12 : input.planes.format;
    AHardwareBuffer* allocated = nullptr;
    if (VYNMemTrace::HardwareBuff::allocate(input.planes.width, input.planes.height, format, &allocated, kImageUsage,
                                            __FILE_NAME__, __LINE__) != 0) {
        VYN_LOGE(LOGIC, "ALLOCATE error");
        return 0;
    }
    // The new buffer has an owner from here on, so the early returns need no clean-up. As output
    // is declared later, it is destroyed first, before the buffer it refers to.
    BufferRef recorded(allocated);
    PlaneLock output(allocated, kLockReadWrite);
    if (!output) return 0;
    const VynBufferPlane& outputPlane = output.planes.planes[0];
    VYN_LOGI(LOGIC, "[input]: stride x scanline: %d x %d, format: %d, [out]: stride x scanline: %d x %d, format: %d",
             inputPlane.rowStride, inputPlane.scanline, input.planes.format, outputPlane.rowStride,
             outputPlane.scanline, output.planes.format);
    // The file name is made from the input's stride and scanline while the data goes into the
    // output's planes, so both layouts have to agree.
    if (inputPlane.rowStride != outputPlane.rowStride || inputPlane.scanline != outputPlane.scanline) {
        VYN_LOGE(LOGIC,
                 "pls check input/output buffer info!!! [input]: stride x scanline: %d x %d, format: %d, [out]: stride "
                 "x scanline: %d x %d, format: %d",
                 inputPlane.rowStride, inputPlane.scanline, input.planes.format, outputPlane.rowStride,
                 outputPlane.scanline, output.planes.format);
        return 0;
    }
    // Stride 4096, scanline 3072, role 0 and index 2 give IMG_4096x3072_role_0_index_2.yuv in the
    // dump path.
    const std::string path = VYNDump::getDumpPath() + ("IMG_" + std::to_string(inputPlane.rowStride)) + "x" +
                             std::to_string(inputPlane.scanline) + frameName(*data, index) + ".yuv";
    if (!VYNDump::loadDataFromFile(output.planes, path.c_str())) return 0;
    // The live image has to be stored before the slot is overwritten, or the capture would lose
    // its only pointer to it here. release() then hands the new buffer over to the slot.
    progress->mSimulateBuffers.push_back(image);
    image = recorded.release();
    return 0;
}

int VYNCaptureModeManager::loadSimulateMeta(PictralData* data, int index) {
    const AutoTimeCalculater timer("loadSimulateMeta", 20, 0);
    Progress* const progress = findWithCopy(data, __func__);
    if (!progress) return -1;
    camera_metadata*& metadata = data->logicMetadata[0];
    logIso("ori", metadata);
    const std::string path = std::string(VYNDump::getDumpPath()) + "META" + frameName(*data, index) + ".bin";
    camera_metadata* const recorded = VYNMetadata::readMetafromFile(path.c_str());
    VYN_LOGE(LOGIC, "pMetadata: %p", recorded);
    // Without a recorded file the live metadata stays in use.
    if (!recorded) return 0;
    // A slot that was empty adds nothing to the list of replaced metadata.
    if (metadata) progress->mSimulateMetas.push_back(metadata);
    metadata = recorded;
    logIso("reload", metadata);
    return 0;
}

}  // namespace android
