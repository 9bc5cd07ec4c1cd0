/*
 * Offers two ways of drawing a capture's times. drawCaptureAlogInfos makes a table from the
 * timings it is given, while drawCaptureAlogInfosV2 draws what appendTimeInfo has collected under
 * the capture's sequence id. Both look for the time noted by setHALTime, so the noting calls have
 * to come first.
 */
#pragma once

#include <pictral/PictralData.h>
#include <pictral/ProcPipeline.h>

#include <cstdint>
#include <string>
#include <vector>

namespace android {

// The names and times of a capture's algorithms, drawn into the picture on request, and the short codes they go by.
class VYNDrawAlgoText {
public:
    static std::string preAlgoToShortString(const std::string& nodeName);
    static std::string capAlgoToShortString(const std::string& algoName);
    static std::string procAlgoToShortString(pipeline::algolistKeyValueS& entry, SubAlgoType subAlgo);
    static std::string getSceneModeString(int mode);
    static std::string getBracketModeString(int mode);
    static std::string getFeatureTypeString(int type);
    static std::string getHDRFeatureString(int feature);
    static bool isHighLightAlgo(const std::string& stepText);

    static bool getCapAlgoVisualFlag(PictralData* data);
    static void setHALTime(PictralData* data, uint32_t format, unsigned long long sequenceId);
    static void appendTimeInfo(std::string name, unsigned tid, int start, int end, unsigned long long sequenceId);
    // nightSplit is also written: it is 0 once the table is complete.
    static void drawCaptureAlogInfos(PictralData* data, const void* metadata, std::vector<params_key_value_t>& timings,
                                     int& nightSplit);
    static void drawCaptureAlogInfosV2(PictralData* data, const void* metadata);
};

}  // namespace android
using android::VYNDrawAlgoText;
