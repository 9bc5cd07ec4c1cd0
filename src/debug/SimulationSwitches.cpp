#include "debug/SimulationSwitches.h"

#include "base/VYNJsonFile.h"
#include "debug/SimulationFiles.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VYNParamsHolder.h>

#include <json-c/json.h>
#include <system/camera_metadata.h>

#include <cmath>
#include <cstdio>
#include <memory>

namespace android {
namespace {

struct JsonFree {
    void operator()(json_object* object) const { json_object_put(object); }
};
using Json = std::unique_ptr<json_object, JsonFree>;

std::string pictureSizeOf(const KV& params) {
    const int width = VYNParamsHolder::get(params, "preview_width", 0);
    const int height = VYNParamsHolder::get(params, "preview_height", 0);
    const float ratio = width == 0 ? 1 : static_cast<float>(height) / static_cast<float>(width);
    const auto is = [ratio](double other) { return std::fabs(ratio - other) < 1e-5; };
    return is(1) ? "square" : is(0.75) ? "standard" : is(0.5625) ? "16_9" : "full";
}

}  // namespace

void SimulationSwitches::take(const KV& params) {
    for (auto& [key, value] : mSwitches) {
        const std::string given = VYNParamsHolder::get(params, key);
        if (given.empty()) continue;
        value = given;
        VYN_LOGD(LOGIC, "key:%s, value:%s", key.c_str(), value.c_str());
    }
}

void SimulationSwitches::reset(const KV& params) {
    mSwitches = {{"capture_mode", "common"},     {"camera_id", "0"},
                 {"tripod_enable", "0"},         {"zoom_ratio", "1.0"},
                 {"high_pic_size_enable", "0"},  {"filter_open", "0"},
                 {"face_beauty_enable", "0"},    {"facerectify_open", "0"},
                 {"superraw_enable", "0"},       {"capture_master_pipeline", "0"},
                 {"watermark_enable", "0"},      {"videoblur_open", "0"},
                 {"videoretention_open", "0"},   {"blur_value", "0"},
                 {"motion_capture_enable", "0"}, {"full_bining_qbc_open", "0"},
                 {"livephoto_enable", "0"}};
    take(params);
    mPictureSize = pictureSizeOf(params);
}

void SimulationSwitches::complete(const void* preview, const KV& params, const VYNVendorTagMap& tags) {
    if (mIsComplete) return;
    mIsComplete = true;
    take(params);
    const auto* const metadata = static_cast<const camera_metadata*>(preview);
    // The front camera's light is the screen, which its flash mode tells.
    const uint32_t flash =
        VYNParamsHolder::get(params, "camera_id", 0) != 0 ? ANDROID_FLASH_MODE : ANDROID_CONTROL_AE_MODE;
    uint8_t mode = 0;
    if (VYNMetadata::getRecord(metadata, flash, &mode, sizeof(mode)) == sizeof(mode))
        mFlash = std::to_string(mode);
    else
        VYN_LOGD(LOGIC, "flash_state is null");
    int32_t hdr = 0;
    if (VYNMetadata::getRecord(metadata, tags, "com.kelmar.auto.hdr.enable", &hdr, sizeof(hdr)) == sizeof(hdr))
        mHdr = std::to_string(hdr);
    else
        VYN_LOGD(LOGIC, "mAutoHdr is null");
}

std::string SimulationSwitches::takeUiZoom() {
    const Json file(vynJsonFromFile((kSimulationRoot + std::string("camera_app_dump_param")).c_str()));
    json_object* zoom = nullptr;
    if (!file || !json_object_object_get_ex(file.get(), "zoom_ratio", &zoom)) return "";
    std::string text;
    if (json_object_is_type(zoom, json_type_int))
        text = std::to_string(json_object_get_int(zoom));
    else if (json_object_is_type(zoom, json_type_double))
        text = std::to_string(json_object_get_double(zoom));
    else
        return "";
    for (auto& [key, value] : mSwitches) {
        if (key != "zoom_ratio") continue;
        char rounded[64];
        snprintf(rounded, sizeof(rounded), "%.2f", json_object_get_double(zoom));
        text = value = rounded;
    }
    return text;
}

void SimulationSwitches::write(const std::string& caseDir) const {
    const Json file(json_object_new_object());
    json_object* const list = json_object_new_object();
    if (!file || !list || json_object_object_add(file.get(), "param_list", list) != 0) {
        VYN_LOGE(LOGIC, "Object is null");
        json_object_put(list);
        return;
    }
    KV all = mSwitches;
    all.insert(all.end(), {{"flash_state", mFlash}, {"hdr_state", mHdr}, {"picture_size", mPictureSize}});
    for (const auto& [key, value] : all)
        json_object_object_add(list, key.c_str(), json_object_new_string_len(value.data(), int(value.size())));
    if (!saveCaseFile(caseDir + "switchParams", json_object_to_json_string_ext(file.get(), JSON_C_TO_STRING_PRETTY)))
        VYN_LOGE(LOGIC, "resultInfo -> json fail");
}

}  // namespace android
