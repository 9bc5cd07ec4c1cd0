#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>

#include "base/VYNText.h"
#include "client/BurstCache.h"
#include "client/ClientState.h"
#include "debug/VYNSimulation.h"
#include "manager/VYNCaptureManager.h"

#include <algorithm>
#include <array>

using namespace android;

namespace {

// The places of watermark elements: one for each border, one over the picture, and one that only the arrays can
// describe.
constexpr int kSlots = 6;
constexpr const char* kPositions[] = {"left", "top", "right", "bottom", "overlay"};
using Slots = std::array<slogan_info_t, kSlots>;

struct Watermark {
    slogan_info_v description;
    Slots slots;
};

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

// Of several values for one key the last counts.
std::string valueOf(const KV& params, std::string_view key) {
    const auto pair = std::find_if(params.rbegin(), params.rend(), [&](const auto& param) { return param.key == key; });
    return pair == params.rend() ? std::string() : pair->value;
}
int numberOf(const KV& params, std::string_view key) { return parseNumber(valueOf(params, key), 0); }

void readWatermarkParams(const KV& params, Watermark& watermark) {
    for (const auto& [key, value] : params) {
        for (const auto& number : kDescriptionNumbers)
            if (key == number.key) watermark.description.*number.field = parseNumber(value, 0);
        for (const auto& number : kFirstSlotNumbers)
            if (key == number.key) watermark.slots[0].*number.field = parseNumber(value, 0);
        if (key == "watermark_style_id") watermark.description.reserveValue.push_back({key, value});
        if (key == "watermark_overlay_composite_info") watermark.slots[4].reserveValue.push_back({key, value});
    }
}

// The slot of an object key's position word, -1 without one. An object of the first slot has no word, its element data
// has.
int positionOf(const std::string& word) {
    const auto* position = std::find(std::begin(kPositions), std::end(kPositions), word);
    return position == std::end(kPositions) ? -1 : static_cast<int>(position - kPositions);
}

bool readObject(const params_key_value_t& object, Slots& slots) {
    constexpr std::string_view kBitmap = "waterwarkbmpobj", kPixels = "waterwarkobj";
    constexpr std::string_view kElementLengths = "watermark_elements_len", kElements = "watermark_elements";
    const auto& [key, value] = object;
    const auto slotAfter = [&key = key](std::string_view name, bool firstWithoutWord) {
        if (!key.starts_with(name)) return -1;
        const std::string word = key.substr(name.size());
        if (firstWithoutWord) return word.empty() ? 0 : word == kPositions[0] ? -1 : positionOf(word);
        return positionOf(word);
    };
    int slot = slotAfter(kBitmap, true);
    if (slot >= 0) {
        slots[slot].reserveValue.push_back({std::string(kBitmap), value});
        return true;
    }
    slot = slotAfter(kPixels, true);
    if (slot >= 0) {
        slots[slot].sloganAddr = reinterpret_cast<void*>(parseNumber<long>(value, 0));
        return true;
    }
    for (const std::string_view name : {kElementLengths, kElements}) {
        slot = slotAfter(name, false);
        if (slot < 0) continue;
        slots[slot].reserveValue.push_back({std::string(name), value});
        return true;
    }
    return false;
}

bool hasPixels(const slogan_info_t& slot) {
    return slot.sloganAddr || VYNParamsHolder::get<long>(slot.reserveValue, "waterwarkbmpobj") != 0;
}
bool isComplete(const slogan_info_t& slot) {
    return slot.refWidth != 0 && slot.sloganHeight != 0 && slot.sloganWidth != 0 && hasPixels(slot);
}

// The texts of a bracketed list; empty unless there is one for each slot.
std::vector<std::string> slotTexts(const KV& params, const char* key) {
    const std::string text = valueOf(params, key);
    std::vector<std::string> pieces;
    if (text.size() > 2) splitString(text.substr(1, text.size() - 2), pieces, ",");
    if (pieces.size() != kSlots) pieces.clear();
    return pieces;
}

// True when the arrays describe several elements.
bool describeElements(const KV& params, Watermark& watermark) {
    const auto refWidths = slotTexts(params, "watermark_refwidth_array");
    const auto heights = slotTexts(params, "watermark_height_array");
    const auto widths = slotTexts(params, "watermark_width_array");
    const auto bordersX = slotTexts(params, "watermark_border_x_array");
    const auto bordersY = slotTexts(params, "watermark_border_Y_array");
    const auto counts = slotTexts(params, "watermark_element_num_array");
    for (const auto* list : {&refWidths, &heights, &widths, &bordersX, &bordersY, &counts})
        if (list->empty()) return false;

    watermark.description.sloganInfos.clear();
    for (int i = 0; i < kSlots; ++i) {
        slogan_info_t& slot = watermark.slots[i];
        slot.refWidth = parseNumber(refWidths[i], 0);
        slot.sloganHeight = parseNumber(heights[i], 0);
        slot.sloganWidth = parseNumber(widths[i], 0);
        slot.reserveValue.push_back({"watermark_border_x", bordersX[i]});
        slot.reserveValue.push_back({"watermark_border_Y", bordersY[i]});
        slot.reserveValue.push_back({"watermark_elements_num", counts[i]});
        if (!isComplete(slot)) continue;
        watermark.description.sloganInfos.push_back(slot);
        VYN_LOGI(LOGIC, "slogan info: %s", slot.toStr().c_str());
    }
    return true;
}

void describeOneElement(const KV& params, Watermark& watermark) {
    slogan_info_t& slot = watermark.slots[0];
    if (!isComplete(slot)) {
        VYN_LOGE(LOGIC, "watermark size not valid!");
        return;
    }
    for (const char* key : {"watermark_border_x", "watermark_border_Y"})
        slot.reserveValue.push_back({key, std::to_string(numberOf(params, key))});
    watermark.description.sloganInfos.front() = slot;
}

slogan_info_v describeWatermark(KV& params, const object_info_t& objects) {
    Watermark watermark;
    readWatermarkParams(params, watermark);
    for (const auto& object : objects.byteBufferVector)
        if (!readObject(object, watermark.slots) && containsSubStr(object.key, "parambmpobj")) params.push_back(object);
    if (!describeElements(params, watermark)) describeOneElement(params, watermark);
    return watermark.description;
}

// A manager with one capture record for each start would keep the captures of cached requests open.
bool mayWaitForItsBurst() { return g_manager && !dynamic_cast<VYNCaptureManager*>(g_manager); }

int processImages(const std::vector<image_info_t>& frames, KV& params, const object_info_t& objects) {
    std::vector<std::string> algos;
    splitString(valueOf(params, "capture_algo_list"), algos, ",");
    if (algos.empty()) {
        VYN_LOGE(LOGIC, "algoFlag is null");
        reportFrameworkError(FRAMEWORK_NO_ALGORITHMS);
        return -1;
    }
    slogan_info_v watermark = describeWatermark(params, objects);

    const int number = numberOf(params, "rec_burst_number");
    if (!frames.empty() && number >= 1 && mayWaitForItsBurst()) {
        const auto mode = BurstCache::configuredMode();
        const int total = numberOf(params, "cShotRequestNum");
        VYN_LOGI(LOGIC, "burstShotNum =%d, burstShotCaptureRequestNum = %d, count=%d", number, total,
                 static_cast<int>(params.size()));
        if (mode == BurstCache::MODE_PER_FRAME || mode == BurstCache::MODE_PER_REQUEST)
            return BurstCache::getInstance().add(mode, number, total, {frames, params, algos, watermark});
    }
    VYN_LOGI(LOGIC, "imageInfos.size: %d, water mark params: %s", static_cast<int>(frames.size()),
             watermark.toStr().c_str());
    return frames.empty() ? -1 : camVynProcessSV(nullptr, params, frames, algos, watermark);
}

}  // namespace

// Replay changes the lists, which a client may keep for its next capture.
int camVynProcessImages(std::vector<image_info_t>& frames, KV& params, const object_info_t& objects, KV&) {
    const auto simulation = VYNSimulation::current();
    if (!simulation) return processImages(frames, params, objects);
    std::vector<image_info_t> images = frames;
    KV changed = params;
    simulation->simulationProcessImages(images, changed);
    const int result = processImages(images, changed, objects);
    simulation->simulationFramesSent(frames, images, result >= 0);
    return result;
}
