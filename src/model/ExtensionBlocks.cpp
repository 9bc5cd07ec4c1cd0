#include "model/ExtensionBlocks.h"

#include <pictral/VYNMemTrace.h>
#include <pictral/VYNParamsHolder.h>

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace android {

namespace {

constexpr const char* kAddressKeys[] = {
    "watermark.device.addr",        "watermark.params.addr",   "watermark.custominfo.addr", "watermark.filter.addr",
    "watermark.director.addr",      "watermark.festival.addr", "aihd_telephoto_addr",       "aihd_downscale_addr",
    "watermark_master_params_addr", "capture_mode_addr",
};

}  // namespace

void freeExtensionBlocks(const KV& params) {
    for (const auto& [key, value] : params)
        if (std::find(std::begin(kAddressKeys), std::end(kAddressKeys), key) != std::end(kAddressKeys))
            VYN_FREE(reinterpret_cast<void*>(parseNumber<int64_t>(value, 0)));
}

KV takeExtensionBlocks(VYNParamsHolder& params) {
    KV taken;
    for (const char* const key : kAddressKeys) {
        if (!params.contains(key)) continue;
        taken.push_back({key, params.get(key)});
        params.remove(key);
    }
    return taken;
}

}  // namespace android
