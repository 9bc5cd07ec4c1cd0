/*
 * Replaces addresses among the parameters by the bytes they point to, and turns such bytes into
 * memory again. One table ties each bytes key to its address key and to the source of its size,
 * and both directions read it. storableParams builds a new list, takes out the address entries and
 * appends the bytes; takeStoredBlock gets the pairs back one at a time, allocates a block and
 * enters its address in the holder. Nothing is remembered between calls.
 */
#include "manager/StoredBlocks.h"

#include "base/VYNText.h"
#include "manager/WorkRecords.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <malloc.h>

#include <algorithm>
#include <cstring>
#include <iterator>

namespace android {

namespace {

// Without a size the length of the value, or of the block, counts.
constexpr struct {
    const char* bytesKey;
    const char* sizeKey;
    size_t size;
    const char* addressKey;
} kStoredBlocks[] = {
    {"thdr_grf_info", nullptr, 20480, "thdr_grf_info"},
    {"watermark.device.buffer", "watermark.device.size", 0, "watermark.device.addr"},
    {"watermark.params.buffer", "watermark.params.size", 0, "watermark.params.addr"},
    {"watermark.filter.buffer", "watermark.filter.size", 0, "watermark.filter.addr"},
    {"watermark.custominfo.buffer", "watermark.custominfo.size", 0, "watermark.custominfo.addr"},
    {"watermark.director.buffer", "watermark.director.size", 0, "watermark.director.addr"},
    {"watermark.festival.buffer", "watermark.festival.size", 0, "watermark.festival.addr"},
    {"aihd_telephoto.buffer", nullptr, 0, "aihd_telephoto_addr"},
    {"aihd_downscale.buffer", nullptr, 0, "aihd_downscale_addr"},
    {"aicutparambmpobj.buffer", nullptr, 0, "aicutparambmpobj"},
};

// Addresses of the process that stores the capture; the one that processes it has its own.
constexpr const char* kProcessAddresses[] = {"vash_ptr", "jni_custom_data_callback_ptr", "reference_frame_selector_ptr",
                                             "reference_frame_processor_ptr"};

}  // namespace

// A value shorter than its size, which must stand before it, gives no block.
bool takeStoredBlock(VYNParamsHolder& params, const params_key_value_t& param) {
    const auto block = std::find_if(std::begin(kStoredBlocks), std::end(kStoredBlocks),
                                    [&param](const auto& entry) { return param.key == entry.bytesKey; });
    if (block == std::end(kStoredBlocks)) return false;
    size_t size = block->size ? block->size : param.value.size();
    // A missing size parameter reads as 0, and then nothing is allocated. With a size of 100, a
    // value of 120 bytes gives a block of 100, while one of 80 bytes gives none.
    if (block->sizeKey) size = params.get<uint64_t>(block->sizeKey, 0);
    void* address = nullptr;
    if (size > param.value.size())
        VYN_LOGE(LOGIC, "%s has %zu bytes, expected %zu", block->bytesKey, param.value.size(), size);
    else if (size > 0 && (address = VYN_MALLOC(size)))
        memcpy(address, param.value.data(), size);
    // Runs with null as well when no block came about; the pair still counts as taken, so the
    // caller must not keep it as an ordinary parameter.
    setAddress(params, block->addressKey, address);
    return true;
}

KV storableParams(const VYNParamsHolder& params) {
    KV list;
    map2Vec(params.getParamsMap(), list);
    // Must come before the bytes are appended: "thdr_grf_info" is both a bytes key and an address
    // key, so erasing later would remove the stored bytes too.
    std::erase_if(list, [](const params_key_value_t& pair) {
        const auto isKey = [&pair](const char* other) { return pair.key == other; };
        return std::any_of(std::begin(kProcessAddresses), std::end(kProcessAddresses), isKey) ||
               std::any_of(std::begin(kStoredBlocks), std::end(kStoredBlocks),
                           [&](const auto& block) { return isKey(block.addressKey); });
    });
    for (const auto& [bytesKey, sizeKey, fixedSize, addressKey] : kStoredBlocks) {
        auto* const block = reinterpret_cast<char*>(params.get<int64_t>(addressKey, 0));
        if (!block) continue;
        const size_t held = malloc_usable_size(block);
        // The address has to be the start of a heap allocation, as malloc_usable_size demands. The
        // allocation bounds the read: if it holds 520 bytes, a size of 500 stores 500 and a size
        // of 900 stores 520.
        const size_t size = sizeKey ? params.get<uint64_t>(sizeKey, 0) : fixedSize ? fixedSize : held;
        list.push_back({bytesKey, std::string(block, std::min(size, held))});
    }
    return list;
}

}  // namespace android
