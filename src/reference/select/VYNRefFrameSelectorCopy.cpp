#include "reference/select/VYNRefFrameSelector.h"

#include "base/VYNJsonParser.h"
#include "base/VYNPlatform.h"
#include "base/VYNUtils.h"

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

// A live capture shares its frame with the quick result unless both are worked on at the same time.
void VYNRefFrameSelector::copyReference(PictralData* data, int index, References& out) {
    if (index < 0 || index >= data->frameNum || index >= kMaxInputFrames) return;
    const bool isParallel = VYNJsonParser::getJsonValue("com.kelmar.vyn.quick.bitmap.r2y.parallel", false, "");
    const bool isDeferred = data->param("capture_job_type", -1) == 1;
    AHardwareBuffer* const tuning = data->vynInputBuff[tuningFrameOf(*data, index)].tdataBuffer;
    out.add(*data, index, copyOf(data->vynInputBuff[index].imageBuffer, !isParallel), copyOf(tuning, !isDeferred));
}

}  // namespace android
