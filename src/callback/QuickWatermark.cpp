/*
 * Turns the application's reply into a watermark description. Reply wraps the map and copies byte
 * arrays and bitmaps out of the objects that the map names by number, so the result does not
 * depend on those objects. Free parameters are parsed first, blocks are appended as address and
 * size texts, and pictures fill the slots from which describeWatermark completes the description.
 * The map must carry the environment under jni_callback_env.
 */
#include "callback/QuickWatermark.h"

#include "base/AppArray.h"
#include "base/VYNText.h"
#include "image/AppBitmap.h"
#include "model/WatermarkDescription.h"

#include <pictral/AppTransactions.h>
#include <pictral/VYNCoreLog.h>
#include <pictral/VYNDataUtils.h>
#include <pictral/VYNMemTrace.h>

#include <iterator>

namespace android {
namespace {

// Row i fills slot i, so the order of the rows matters. A picture may come as an array, as a
// bitmap or as both.
constexpr struct {
    const char *array, *bitmap;
} kPictures[] = {
    {g_KeyCb_watermarkbuff, g_KeyCb_watermarkBitmap},
    {g_KeyCb_topWatermarkbuff, g_KeyCb_topWatermarkBitmap},
    {g_KeyCb_rightWatermarkbuff, g_KeyCb_rightWatermarkBitmap},
    {g_KeyCb_bottomWatermarkbuff, g_KeyCb_bottomWatermarkBitmap},
    {g_KeyCb_overlayWatermarkbuff, g_KeyCb_overlayWatermarkBitmap},
};
constexpr struct {
    const char *array, *name;
} kBlocks[] = {
    {g_KeyCb_watermarkDevice, "watermark.device"},         {g_KeyCb_watermarkParams, "watermark.params"},
    {g_KeyCb_watermarkCustominfo, "watermark.custominfo"}, {g_KeyCb_watermarkFilter, "watermark.filter"},
    {g_KeyCb_watermarkDirector, "watermark.director"},
};

class Reply {
public:
    explicit Reply(const TransactMap& reply) : mReply(reply), mEnv(texts("jni_callback_env")) {}

    AppEnvironment texts(const char* key) const {
        const auto found = mReply.find(key);
        return found == mReply.end() ? AppEnvironment() : found->second;
    }
    int64_t reference(const char* key) const { return parseNumber<int64_t>(firstValue(mReply, key), 0); }

    // A traced block and its size; null for an array that is not there or empty.
    void* copyArray(const char* key, int* size = nullptr) const {
        // Zero stands for no object and is also the fallback for a key without a number.
        if (reference(key) == 0) return nullptr;
        const AppArray array(mEnv, firstValue(mReply, key), AppArray::Bytes);
        if (size) *size = array.size();
        return array.copy(__FILE_NAME__, __LINE__);
    }
    void* copyBitmap(const char* key) const {
        const int64_t handle = reference(key);
        if (handle == 0) return nullptr;
        const AppBitmap bitmap(mEnv, handle, 3);
        if (!bitmap) {
            VYN_LOGE(LOGIC, "get water mark bitmap failed");
            return nullptr;
        }
        void* const pixels = bitmap.copy();
        if (!pixels) VYN_LOGE(LOGIC, "Buffer alloc fail!");
        return pixels;
    }

private:
    // Must stay declared ahead of mEnv: fields are initialised in this order, and mEnv is read
    // from the map through mReply.
    const TransactMap& mReply;
    const AppEnvironment mEnv;
};

}  // namespace

void getSloganInfoFromApp(const TransactMap& map, slogan_info_v& watermark) {
    const Reply reply(map);
    parseStrParams(reply.texts(g_Key_WaterMark_param_map), watermark.reserveValue);
    for (const auto& block : kBlocks) {
        int size = 0;
        const void* const copy = reply.copyArray(block.array, &size);
        if (!copy) continue;
        // The address travels as text. The copy belongs to the description from here on and is not
        // freed in this function.
        watermark.reserveValue.push_back({block.name + std::string(".addr"), addressText(copy)});
        watermark.reserveValue.push_back({block.name + std::string(".size"), std::to_string(size)});
    }
    WatermarkSlots slots;
    for (size_t i = 0; i < std::size(kPictures); ++i) {
        slots[i].sloganAddr = reply.copyArray(kPictures[i].array);
        if (const void* pixels = reply.copyBitmap(kPictures[i].bitmap))
            slots[i].reserveValue.push_back({"waterwarkbmpobj", addressText(pixels)});
    }
    describeWatermark(watermark.reserveValue, false, slots, watermark);

    slogan_info_v unused;  // what has pixels but no size
    // Has to follow describeWatermark, which settles what the description keeps; whatever pixels
    // are still in the slots would leak without this release.
    unused.sloganInfos.assign(slots.begin(), slots.end());
    VYNDataUtils::releaseSloganParam(unused);
    VYN_LOGI(LOGIC, "water mark params: %s", watermark.toStr().c_str());
}

}  // namespace android
