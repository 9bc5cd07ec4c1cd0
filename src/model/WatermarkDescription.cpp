/*
 * Turns a list of key-value parameters into the slogan entries of a watermark description. Single
 * numbers are read first, then the bracketed arrays are tried, with one element per slot. If the
 * arrays cannot be used, slot 0 alone becomes the only element described. Slots must have their
 * pixels beforehand, because one without them is not complete. A slot that is used is moved into
 * the description and left empty.
 */
#include "model/WatermarkDescription.h"

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>

#include <algorithm>
#include <iterator>
#include <utility>

namespace android {
namespace {

// Pairs each key with the field it fills, so a further number needs only a new row here.
constexpr struct {
    const char* key;
    int32_t slogan_info_v::*field;
} kDescriptionNumbers[] = {
    {"watermark_makeup_width", &slogan_info_v::makeupWidth},
    {"watermark_makeup_height", &slogan_info_v::makeupHeight},
    {"watermark_makeup_x", &slogan_info_v::makeupX},
    {"watermark_makeup_y", &slogan_info_v::makeupY},
    {"watermark_background_type", &slogan_info_v::backgroundType},
};
constexpr struct {
    const char* key;
    int32_t slogan_info_t::*field;
} kFirstSlotNumbers[] = {
    {"watermark_refwidth", &slogan_info_t::refWidth},
    {"watermark_height", &slogan_info_t::sloganHeight},
    {"watermark_width", &slogan_info_t::sloganWidth},
};

int numberOf(const KV& params, std::string_view key) { return parseNumber(lastValueOf(params, key), 0); }

void readNumbers(const KV& params, slogan_info_t& first, slogan_info_v& description) {
    // Follows the list in order, so the last of several equal keys wins, as in lastValueOf().
    // Fields whose key is absent keep their value.
    for (const auto& [key, value] : params) {
        for (const auto& number : kDescriptionNumbers)
            if (key == number.key) description.*number.field = parseNumber(value, 0);
        for (const auto& number : kFirstSlotNumbers)
            if (key == number.key) first.*number.field = parseNumber(value, 0);
    }
}

bool hasPixels(const slogan_info_t& slot) {
    // Pixels may come as a direct address or as a non-zero number among the slot's own values.
    return slot.sloganAddr || VYNParamsHolder::get<long>(slot.reserveValue, "waterwarkbmpobj") != 0;
}
bool isComplete(const slogan_info_t& slot) {
    return slot.refWidth != 0 && slot.sloganHeight != 0 && slot.sloganWidth != 0 && hasPixels(slot);
}

// The texts of a bracketed list; empty unless there is one for each slot.
std::vector<std::string> slotTexts(const KV& params, const char* key) {
    const std::string text = lastValueOf(params, key);
    std::vector<std::string> pieces;
    // Drops the first and last character, so "[10,20]" is split as "10,20". A bare "[]" has
    // nothing to split and gives an empty result.
    if (text.size() > 2) splitString(text.substr(1, text.size() - 2), pieces, ",");
    if (pieces.size() != kWatermarkSlots) pieces.clear();
    return pieces;
}

// True when the arrays describe several elements.
bool describeElements(const KV& params, bool hasCounts, WatermarkSlots& slots, slogan_info_v& description) {
    const auto refWidths = slotTexts(params, "watermark_refwidth_array");
    const auto heights = slotTexts(params, "watermark_height_array");
    const auto widths = slotTexts(params, "watermark_width_array");
    const auto bordersX = slotTexts(params, "watermark_border_x_array");
    const auto bordersY = slotTexts(params, "watermark_border_Y_array");
    const auto counts = slotTexts(params, "watermark_element_num_array");
    // All lists are checked before anything is changed, so that after a return of false the
    // single-element path finds slot 0 and the description as readNumbers() left them.
    for (const auto* list : {&refWidths, &heights, &widths, &bordersX, &bordersY})
        if (list->empty()) return false;
    if (hasCounts && counts.empty()) return false;

    description.sloganInfos.clear();
    for (int i = 0; i < kWatermarkSlots; ++i) {
        slogan_info_t& slot = slots[i];
        // Replaces what readNumbers() may have put into slot 0.
        slot.refWidth = parseNumber(refWidths[i], 0);
        slot.sloganHeight = parseNumber(heights[i], 0);
        slot.sloganWidth = parseNumber(widths[i], 0);
        // A zero size leaves this element out. The remaining ones move up, so an entry's index in
        // sloganInfos can differ from its slot number.
        if (!isComplete(slot)) continue;
        slot.reserveValue.push_back({"watermark_border_x", bordersX[i]});
        slot.reserveValue.push_back({"watermark_border_Y", bordersY[i]});
        if (hasCounts) slot.reserveValue.push_back({"watermark_elements_num", counts[i]});
        VYN_LOGI(LOGIC, "slogan info: %s", slot.toStr().c_str());
        // Moves the slot out and puts a default one in its place, so its contents are not used
        // twice.
        description.sloganInfos.push_back(std::exchange(slot, {}));
    }
    // Also true when no slot was complete: the list is then empty and the single-element path is
    // not tried.
    return true;
}

void describeOneElement(const KV& params, slogan_info_t& slot, slogan_info_v& description) {
    if (!isComplete(slot)) {
        VYN_LOGE(LOGIC, "watermark size not valid!");
        return;
    }
    for (const char* key : {"watermark_border_x", "watermark_border_Y"})
        slot.reserveValue.push_back({key, std::to_string(numberOf(params, key))});
    // Overwrites the first entry, so the caller must supply a description whose sloganInfos is not
    // empty.
    description.sloganInfos.front() = std::exchange(slot, {});
}

}  // namespace

std::string lastValueOf(const KV& params, std::string_view key) {
    // Searches from the end: with a=1 followed by a=2, the result is 2. A missing key gives an
    // empty string.
    const auto pair = std::find_if(params.rbegin(), params.rend(), [&](const auto& param) { return param.key == key; });
    return pair == params.rend() ? std::string() : pair->value;
}

void describeWatermark(const KV& params, bool hasElementCounts, WatermarkSlots& slots, slogan_info_v& description) {
    // Has to come first, because describeOneElement() checks the sizes that this writes into slot
    // 0.
    readNumbers(params, slots[0], description);
    if (!describeElements(params, hasElementCounts, slots, description))
        describeOneElement(params, slots[0], description);
}

}  // namespace android
