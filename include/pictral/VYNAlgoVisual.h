#pragma once

#include <pictral/Export.h>
#include <pictral/VYNRecords.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

// For the texts below: what a preview frame's metadata say, and the camera, exposures and algorithm counts of the
// decision.
struct drawPreInfo {
    int16_t cameraId = 0, faceCount = 0;
    int32_t hdrScope = 0, iso = 0, shutter = 0, luxIndex = 0;
    float drcGain = 0, fwkDrcIso = 0, darkBoostGain = 0, luma = 0;
    std::string evList = "none", algoCount = "none";
};

// Texts that make a preview decision visible in the application: names and values, two entries of its result list.
class PICTRAL_API VYNAlgoVisual {
public:
    static void addDecisionKey(decisionResult_info_t& result, const void* metadata, VYNVendorTagMap& vendorTags,
                               const decisionInput_info_t& input, int hdrType);
    static void addNotDecisionKey(decisionResult_info_t& result, const void* metadata, VYNVendorTagMap& vendorTags);

    static void fillAlgoKeys(std::string& keys);
    static void fillDecisionValues(decisionResult_info_t& result, const decisionInput_info_t& input, int hdrType,
                                   drawPreInfo& info, std::string& keys, std::string& values);
    static void fillNotDecisionValues(decisionResult_info_t& result, const drawPreInfo& info, std::string& keys,
                                      std::string& values);
    static std::string convertVector2VYNFlag(const std::vector<std::string>& names);

    static void getMetaData(const decisionResult_info_t& result, const void* metadata, VYNVendorTagMap& vendorTags,
                            drawPreInfo& info);

    // What other threads leave for the next texts.
    static void setPreviewAlgoTime(const std::string& nodeName, int32_t timeMs);
    static void setRefFrameInfo(int32_t refIndex, int32_t refType);
    static void fillExtensionVector(KV& pairs);  // takes them over
};

}  // namespace android
using android::drawPreInfo;
using android::VYNAlgoVisual;
