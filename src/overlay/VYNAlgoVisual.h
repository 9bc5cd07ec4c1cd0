#pragma once

#include <pictral/VYNRecords.h>

namespace android {

// Texts that make a preview decision visible in the application.
class VYNAlgoVisual {
public:
    static void addDecisionKey(decisionResult_info_t& result, const void* metadata, VYNVendorTagMap& vendorTags,
                               decisionInput_info_t input, int hdrType);
    static void addNotDecisionKey(decisionResult_info_t& result, const void* metadata, VYNVendorTagMap& vendorTags);
};

}  // namespace android
using android::VYNAlgoVisual;
