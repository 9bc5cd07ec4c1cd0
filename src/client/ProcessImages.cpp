// The C function that ends a capture with its request, and how its parameters and watermark are read.

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>

#include "base/VYNText.h"
#include "client/BurstCache.h"
#include "client/ClientState.h"
#include "debug/VYNSimulation.h"
#include "manager/VYNCaptureManager.h"
#include "model/SloganBlocks.h"
#include "model/WatermarkDescription.h"

#include <algorithm>

using namespace android;

namespace {

constexpr const char* kPositions[] = {"left", "top", "right", "bottom", "overlay"};

// The slot of an object key's position word, -1 without one. An object of the first slot has no word, its element data
// has.
int positionOf(const std::string& word) {
    const auto* position = std::find(std::begin(kPositions), std::end(kPositions), word);
    return position == std::end(kPositions) ? -1 : static_cast<int>(position - kPositions);
}

bool readObject(const params_key_value_t& object, WatermarkSlots& slots) {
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

// Elements without a size don't become part of the description and stay in their slots.
slogan_info_v readWatermark(KV& params, const object_info_t& objects, WatermarkSlots& slots) {
    slogan_info_v description;
    for (const auto& [key, value] : params) {
        if (key == "watermark_style_id") description.reserveValue.push_back({key, value});
        if (key == "watermark_overlay_composite_info") slots[4].reserveValue.push_back({key, value});
    }
    for (const auto& object : objects.byteBufferVector)
        if (!readObject(object, slots) && containsSubStr(object.key, "parambmpobj")) params.push_back(object);
    describeWatermark(params, true, slots, description);
    return description;
}

// A manager with one capture record for each start would keep the captures of cached requests open.
bool mayWaitForItsBurst() { return g_manager && !dynamic_cast<VYNCaptureManager*>(g_manager); }

int processImages(const std::vector<image_info_t>& frames, KV& params, const object_info_t& objects,
                  WatermarkSlots& unusedElements) {
    std::vector<std::string> algos;
    splitString(lastValueOf(params, "capture_algo_list"), algos, ",");
    if (algos.empty()) {
        VYN_LOGE(LOGIC, "algoFlag is null");
        reportFrameworkError(FRAMEWORK_NO_ALGORITHMS);
        return -1;
    }
    slogan_info_v watermark = readWatermark(params, objects, unusedElements);

    const int number = parseNumber(lastValueOf(params, "rec_burst_number"), 0);
    if (!frames.empty() && number >= 1 && mayWaitForItsBurst()) {
        const auto mode = BurstCache::configuredMode();
        const int total = parseNumber(lastValueOf(params, "cShotRequestNum"), 0);
        VYN_LOGI(LOGIC, "burstShotNum =%d, burstShotCaptureRequestNum = %d, count=%d", number, total,
                 static_cast<int>(params.size()));
        if (mode == BurstCache::MODE_PER_FRAME || mode == BurstCache::MODE_PER_REQUEST)
            return BurstCache::getInstance().add(mode, number, total, {frames, params, algos, watermark});
    }
    VYN_LOGI(LOGIC, "imageInfos.size: %d, water mark params: %s", static_cast<int>(frames.size()),
             watermark.toStr().c_str());
    return frames.empty() ? -1 : camVynProcessSV(nullptr, params, frames, algos, watermark);
}

// With the request the library takes over all that it names.
int processImages(const std::vector<image_info_t>& frames, KV& params, const object_info_t& objects) {
    WatermarkSlots unusedElements;
    const int result = processImages(frames, params, objects, unusedElements);
    if (result < 0) return result;
    slogan_info_v unused;
    unused.sloganInfos.assign(unusedElements.begin(), unusedElements.end());
    releaseSloganBlocks(unused);
    return result;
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
