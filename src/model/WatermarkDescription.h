#pragma once

#include <pictral/VYNRecords.h>

#include <array>
#include <string_view>

namespace android {

// The places of watermark elements: one for each border, one over the picture, and one that only the arrays can
// describe.
constexpr int kWatermarkSlots = 6;
using WatermarkSlots = std::array<slogan_info_t, kWatermarkSlots>;

// Completes a description from parameters: its own sizes, and the elements that have sizes and pixels, with their
// borders. With arrays for all of its elements it has several, else the first slot's one. Slots that don't become part
// of it keep their pixels; the others are moved into it. hasElementCounts: there is an array of counts, too, without
// which the others don't count.
void describeWatermark(const KV& params, bool hasElementCounts, WatermarkSlots& slots, slogan_info_v& description);

// Of several values for one key the last counts.
std::string lastValueOf(const KV& params, std::string_view key);

}  // namespace android
using android::describeWatermark;
using android::kWatermarkSlots;
using android::lastValueOf;
using android::WatermarkSlots;
