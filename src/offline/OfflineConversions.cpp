#include "offline/OfflineConversions.h"

#include "model/CameraMap.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <aidlcommonsupport/NativeHandle.h>
#include <system/camera_metadata.h>

#include <iterator>
#include <string>

namespace vendor::qti::hardware::camera::offlinecamera::implementation {

using aidl::android::hardware::camera::common::Status;
using android::vendorTags;

namespace {

// By id, or by the name of a vendor tag.
struct ResultTag {
    uint32_t tag;
    const char* name;
    const char* text;
};
constexpr ResultTag kCameraTags[] = {
    {ANDROID_COLOR_CORRECTION_TRANSFORM, nullptr, "ANDROID_COLOR_CORRECTION_TRANSFORM"},
    {0, "com.kelmar.custom.ccm.sync.result", "com.kelmar.custom.ccm.sync.result"},
    {0, "org.quic.camera.ADRCData.TMCOutput", "org.quic.camera.ADRCData.TMCOutput"},
    {ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL, nullptr, "ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL"},
    {ANDROID_STATISTICS_LENS_SHADING_MAP, nullptr, "ANDROID_STATISTICS_LENS_SHADING_MAP"},
};

constexpr const char* kStatusTexts[] = {
    "OK",
    "ILLEGAL_ARGUMENT",
    "CAMERA_IN_USE",
    "MAX_CAMERAS_IN_USE",
    "OPERATION_NOT_SUPPORTED",
    "CAMERA_DISCONNECTED",
    "INTERNAL_ERROR",
};

}  // namespace

void updateResultPhysicToLogic(PictralData* work, const camera_metadata* source, camera_metadata* destination) {
    const VYNVendorTagMap& tags = vendorTags(work->pVendorTAG);
    for (const auto& [tag, name, text] : kCameraTags) {
        void* data = nullptr;
        size_t count = 0;
        const int missing = name ? VYNMetadata::getMetadata(source, tags, name, &data, &count)
                                 : VYNMetadata::getMetadata(source, tag, &data, &count);
        if (missing != 0) continue;
        const int failed = name ? VYNMetadata::setMetadata(destination, tags, name, data, static_cast<int>(count))
                                : VYNMetadata::setMetadata(destination, tag, data, static_cast<int>(count));
        if (failed != 0) VYN_LOGE(HW_JPEG, "update %s failed", text);
    }
}

bool getGammaFromOfflineMetadata(PictralData* work, const camera_metadata* source, camera_metadata* destination) {
    constexpr char kGamma[] = "com.kelmar.ipe.gamma.info";
    if (!source || !work->param("ultra_hdr_enable", false)) return false;
    const VYNVendorTagMap& tags = vendorTags(work->pVendorTAG);
    void* data = nullptr;
    size_t count = 0;
    if (VYNMetadata::getMetadata(source, tags, kGamma, &data, &count) == 0) {
        if (VYNMetadata::setMetadata(destination, tags, kGamma, data, static_cast<int>(count)) == 0) {
            VYN_LOGI(LOGIC, "setMetadata: com.kelmar.ipe.gamma.info success");
            return true;
        }
        VYN_LOGE(LOGIC, "setMetadata: com.kelmar.ipe.gamma.info fail");
    } else {
        VYN_LOGE(LOGIC, "getMetadata: com.kelmar.ipe.gamma.info returned nullptr");
    }
    if (VYNMetadata::getMetadata(source, ANDROID_TONEMAP_CURVE_GREEN, &data, &count) != 0) return false;
    if (VYNMetadata::setMetadata(destination, ANDROID_TONEMAP_CURVE_GREEN, data, static_cast<int>(count)) == 0)
        VYN_LOGI(LOGIC, "setMetadata: ANDROID_TONEMAP_CURVE_GREEN success");
    else
        VYN_LOGE(LOGIC, "setMetadata: ANDROID_TONEMAP_CURVE_GREEN fail");
    return false;
}

void convertToAidl(const camera_metadata* source, CameraMetadata* destination) {
    if (!source) return;
    const auto* const bytes = reinterpret_cast<const uint8_t*>(source);
    destination->metadata.assign(bytes, bytes + get_camera_metadata_size(source));
}

bool convertFromAidl(const CameraMetadata& source, const camera_metadata** destination) {
    *destination = nullptr;
    if (source.metadata.empty()) return true;
    const auto* const block = reinterpret_cast<const camera_metadata*>(source.metadata.data());
    const size_t size = source.metadata.size();
    if (validate_camera_metadata_structure(block, &size) != 0 || get_camera_metadata_size(block) != size) {
        VYN_LOGE(HW_JPEG, "input CameraMetadata is corrupt!");
        return false;
    }
    *destination = block;
    return true;
}

native_handle* convertFromAidl(const NativeHandle& handle) {
    return handle.fds.empty() && handle.ints.empty() ? nullptr : android::makeFromAidl(handle);
}

NativeHandle convertToAidl(const native_handle* handle, bool duplicate) {
    return duplicate ? android::dupToAidl(handle) : android::makeToAidl(handle);
}

ndk::ScopedAStatus convertToScopedAStatus(Status status) {
    if (status == Status::OK) return ndk::ScopedAStatus::ok();
    const auto code = static_cast<int32_t>(status);
    const bool isKnown = code > 0 && code < static_cast<int32_t>(std::size(kStatusTexts));
    return ndk::ScopedAStatus::fromServiceSpecificErrorWithMessage(
        code, isKnown ? kStatusTexts[code] : std::to_string(code).c_str());
}

}  // namespace vendor::qti::hardware::camera::offlinecamera::implementation
