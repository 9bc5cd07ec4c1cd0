/*
 * Passes memory blocks to the client as text parameters: each block becomes an address entry and a
 * size entry under the keys of a shared table. The add methods gather these entries along with a
 * total size and flags, and finish writes both sums, so it has to come last. The free functions
 * work on finished parameters: they take the entries out, free the blocks they name, or give a
 * second set of parameters its own copies. Who frees a block depends on the table's
 * EXT_HANDED_OVER flag.
 */
#include "model/ExtensionBlocks.h"

#include "base/VYNText.h"
#include "model/SloganBlocks.h"

#include <pictral/VYNMemTrace.h>

#include <set>
#include <utility>

namespace android {
namespace {

// Turns the text of an address back into a pointer; a missing or unreadable one should end as null
// through the default of 0.
void* namedBlock(const std::string& address) { return reinterpret_cast<void*>(parseNumber<int64_t>(address, 0)); }

}  // namespace

bool ExtensionEntries::add(ExtensionBlockId id, const void* address, int64_t size) {
    if (!address) return false;
    // The id is the index, so the table must keep the order of the ids.
    const ExtensionBlock& block = kExtensionBlocks[id];
    mParams.push_back({block.addressKey, addressText(address)});
    mParams.push_back({block.sizeKey, std::to_string(size)});
    if (id == EXT_GROUP_PHOTO_DATA)
        std::swap(*(mParams.end() - 1), *(mParams.end() - 2));  // clients expect the size first
    total += static_cast<uint32_t>(size);
    return true;
}

void ExtensionEntries::addNamed(const PictralData& data, std::initializer_list<ExtensionBlockId> ids) {
    for (const ExtensionBlockId id : ids) {
        const ExtensionBlock& block = kExtensionBlocks[id];
        // Blocks that the parameters do not name are passed over and add nothing to the total.
        if (!data.pParamsHolder || !data.pParamsHolder->contains(block.addressKey)) continue;
        for (const char* key : {block.addressKey, block.sizeKey}) mParams.push_back({key, data.param(key)});
        total += data.param<uint32_t>(block.sizeKey, 0);
    }
}

void ExtensionEntries::addWatermark(const PictralData& data) {
    // Configuration and flag follow only when the image was added, so the client never gets one
    // without the picture it belongs to.
    if (!data.watermarkImageSize || !add(EXT_WATERMARK, data.watermarkImage, data.watermarkImageSize)) return;
    add(EXT_WATERMARK_CONFIG, data.watermarkConfig, sizeof(data.watermarkConfig));
    flags |= TAG_FLAG_WATERMARK;
}

void ExtensionEntries::addWatermarkCapture(const PictralData& data) {
    const WatermarkCaptureImage& capture = data.watermarkCaptureImage;
    // The description is useless without the encoded image and is left out with it.
    if (add(EXT_WATERMARK_CAPTURE, capture.encoded.pData, capture.encoded.iSize))
        add(EXT_WATERMARK_CAPTURE_INFO, &capture.info, sizeof(capture.info));
}

void ExtensionEntries::addWatermarkColor(const PictralData& data) {
    const auto& color = data.watermarkColorInfo;
    if (saturate<int>(color.first) != 0) add(EXT_WATERMARK_COLOR, &color, sizeof(color));
}

void ExtensionEntries::finish(const PictralData& data) {
    // The flag needs both parameters; either one alone leaves it unset.
    if (data.param<bool>("jpeg_callback_for_defer_job", false) &&
        data.param<bool>("defer_job_all_quick_visible", false))
        flags |= TAG_FLAG_DEFERRED_QUICK;
    mParams.push_back({"exif_tag_flags", std::to_string(flags)});
    mParams.push_back({"extend_data_size", std::to_string(total)});
}

void freeExtensionBlocks(const KV& params) {
    // A set, so a block named under two keys is freed once.
    std::set<void*> blocks;
    for (const ExtensionBlock& block : kExtensionBlocks)
        if (block.flags & EXT_HANDED_OVER) blocks.insert(namedBlock(VYNParamsHolder::get(params, block.addressKey)));
    for (void* block : blocks) VYN_FREE(block);
}

// Only blocks that are handed over are taken, and their keys leave the parameters. Nothing is
// freed: the caller now has the only entries from these parameters that name them.
KV takeExtensionBlocks(VYNParamsHolder& params) {
    KV taken;
    for (const ExtensionBlock& block : kExtensionBlocks) {
        if (!(block.flags & EXT_HANDED_OVER) || !params.contains(block.addressKey)) continue;
        for (const char* key : {block.addressKey, block.sizeKey}) {
            taken.push_back({key, params.get(key)});
            params.remove(key);
        }
    }
    return taken;
}

void copyExtensionBlocks(VYNParamsHolder& params) {
    // The shared addresses are taken out first, so the parameters can never name, and later free,
    // a block that belongs to another holder. The former blocks are not freed here.
    const KV named = takeExtensionBlocks(params);
    for (const ExtensionBlock& block : kExtensionBlocks) {
        // A handed-over block that does not go into the quick JPEG stays removed and is not
        // copied.
        if (!(block.flags & EXT_HANDED_OVER) || !(block.flags & EXT_IN_QUICK_JPEG)) continue;
        const auto size = VYNParamsHolder::get<int64_t>(named, block.sizeKey, 0);
        const void* copy = copyTracedBlock(namedBlock(VYNParamsHolder::get(named, block.addressKey)), size);
        // Without a copy both keys stay absent, so no size is given for a block that is not there.
        if (!copy) continue;
        params.set(block.addressKey, addressText(copy));
        params.set(block.sizeKey, size);
    }
}

}  // namespace android
