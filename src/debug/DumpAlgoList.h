#pragma once

#include <string>
#include <vector>

namespace android {

// Appends what can be switched for dumps: with kinds 2 and 3 the steps, else the sub-algorithms.
void getDumpAlgoList(std::vector<std::string>& out, int kind);

}  // namespace android
using android::getDumpAlgoList;
