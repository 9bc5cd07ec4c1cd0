#pragma once

#include <pictral/VYNRecords.h>

#include <string>

namespace android {

// The switches of a recorded capture, for people who look for a case: a file of its folder lists them.
class SimulationSwitches {
public:
    void reset(const KV& params);                                                        // at the start of a capture
    void complete(const void* metadata, const KV& params, const VYNVendorTagMap& tags);  // once, from the preview
    std::string takeUiZoom();  // that the camera's application shows; "" when it doesn't tell
    void write(const std::string& caseDir) const;

private:
    void take(const KV& params);

    KV mSwitches;
    std::string mFlash = "0", mHdr = "0", mPictureSize = "square";
    bool mIsComplete = false;
};

}  // namespace android
