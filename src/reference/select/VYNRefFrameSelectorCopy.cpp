// What the quick result gets of a frame.

#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNUtils.h"

#include <pictral/VYNMetadata.h>

#include <utility>

namespace android {
namespace {

// On one platform only some frames of a burst carry tuning data; it then holds for those behind them, too.
int tuningFrameOf(const PictralData& data, int index) {
    if (!isMTKPlatform()) return index;
    while (index > 0 && !data.vynInputBuff[index].tdataBuffer) --index;
    return index;
}

AHardwareBuffer* copyOf(AHardwareBuffer* buffer, bool isShared) {
    return static_cast<AHardwareBuffer*>(VYNUtils::copyHardwareBuffer(buffer, nullptr, isShared));
}

}  // namespace

BufferRef VYNRefFrameSelector::References::imageOf(const PictralData& data, int index) {
    const bool isParallel = VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.r2y.parallel", false, "");
    return BufferRef(copyOf(data.vynInputBuff[index].imageBuffer, !isParallel));
}

VYNBufferInfo& VYNRefFrameSelector::References::add(const PictralData& data, int index, BufferRef image) {
    const bool isDeferred = data.param("capture_job_type", -1) == 1;
    AHardwareBuffer* const tuning = data.vynInputBuff[tuningFrameOf(data, index)].tdataBuffer;
    return add(data, index, image.release(), copyOf(tuning, !isDeferred));
}

VYNBufferInfo& VYNRefFrameSelector::References::add(const PictralData& data, int index, AHardwareBuffer* image,
                                                    AHardwareBuffer* tuning) {
    VYNBufferInfo frame = data.vynInputBuff[index];
    frame.imageBuffer = image;
    frame.tdataBuffer = tuning;
    frame.subImageBuffer = nullptr;
    frame.nativeBlock = nullptr;
    logicMetadata.push_back(VYNMetadata::copyMetadata(data.logicMetadata[index]));
    physicMetadata.push_back(VYNMetadata::copyMetadata(data.physicMetadata[index]));
    return buffers.emplace_back(frame);
}

void VYNRefFrameSelector::copyReference(PictralData* data, int index, References& out) {
    if (index < 0 || index >= data->frameNum || index >= kMaxInputFrames) return;
    out.add(*data, index, References::imageOf(*data, index));
}

}  // namespace android
