#pragma once

// Numbers by which cameras, clients and scoring libraries name the kinds of frames and bursts.

namespace android {

constexpr int kFullSizeMosaic = 6;      // sensor mode
constexpr int kFrontCamera = 16;        // camera mode; its frames are not cropped by their metadata
constexpr int kBurst = 2;               // "burst_capture_type": a picture of each frame
constexpr int kFlashBracket = 39;       // "decision_bracket_mode"
constexpr int kOnlyShort = 7;           // "ais_state": pairs lack their long exposure
constexpr int kHybridRawPickFrame = 3;  // support version of hybrid raw: a library of its own picks the frames

}  // namespace android
