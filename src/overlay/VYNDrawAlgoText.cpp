#include "overlay/VYNDrawAlgoText.h"

namespace android {

// Nothing is drawn into pictures yet.
bool VYNDrawAlgoText::getCapAlgoVisualFlag(PictralData*) { return false; }
void VYNDrawAlgoText::setHALTime(PictralData*, uint32_t, unsigned long long) {}
void VYNDrawAlgoText::appendTimeInfo(std::string, unsigned, int, int, unsigned long long) {}
void VYNDrawAlgoText::drawCaptureAlogInfos(PictralData*, const void*, std::vector<params_key_value_t>&, int&) {}
void VYNDrawAlgoText::drawCaptureAlogInfosV2(PictralData*, const void*) {}

}  // namespace android
