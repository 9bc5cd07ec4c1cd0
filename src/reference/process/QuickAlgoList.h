#pragma once

#include <pictral/PictralData.h>

namespace android {

// Which of a capture's algorithms work on its quick picture, and in which order. Both change the record's list, which
// begins as a copy of the capture's, and parameters that go with it.
void chooseInitAlgos(PictralData& record, bool isRaw);
void chooseWorkAlgos(PictralData& record, const PictralData& capture);

// Parameters with the places of the client's watermark, and those that keep them for the full-size picture.
struct WatermarkPlace {
    const char *key, *finalKey;
};
inline constexpr WatermarkPlace kWatermarkPlaces[] = {
    {"watermark_makeup_width", "final_watermark_makeup_width"},
    {"watermark_makeup_height", "final_watermark_makeup_height"},
    {"watermark_makeup_x", "final_watermark_makeup_x"},
    {"watermark_makeup_y", "final_watermark_makeup_y"},
    {"watermark_border_x", "final_watermark_border_x"},
    {"watermark_border_Y", "final_watermark_border_y"},
};

// Parameters with the base frame's place in its capture, and with how that one is cropped: in the picture's own record
// the frame is the first one, and the region another.
inline constexpr char kCaptureIndex[] = "capture_ref_frame_index", kCaptureCropType[] = "capture_crop_type";

}  // namespace android
