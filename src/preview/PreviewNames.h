#pragma once

// Numbers and names of preview nodes and pipelines.

#include <string>

namespace android {

int nodeNameToIdx(const std::string& name);
std::string pipelineIdxToString(int index);
int pipelineStringToIdx(const std::string& name);

}  // namespace android
using android::nodeNameToIdx;
using android::pipelineIdxToString;
using android::pipelineStringToIdx;
