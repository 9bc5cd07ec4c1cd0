// Commands of the application with a watermark or a bitmap.

#include "client/Commands.h"

#include "base/AppArray.h"
#include "base/VYNText.h"
#include "client/AppObjects.h"
#include "image/AppBitmap.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

namespace android {
namespace {

constexpr uint32_t kRgba = 3;  // the number of a bitmap's format

// Blocks that the capture's parameters name.
constexpr struct {
    // The last two are the parameter names for the copy's address and its size. freeWatermark()
    // finds its blocks by the address column, so a row added here is freed without further change.
    const char *array, *address, *size;
} kBlocks[] = {
    {g_KeyProcImages_watermarkDevice, "watermark.device.addr", "watermark.device.size"},
    {g_KeyProcImages_watermarkParams, "watermark.params.addr", "watermark.params.size"},
    {g_KeyProcImages_watermarkCustominfo, "watermark.custominfo.addr", "watermark.custominfo.size"},
    {g_KeyProcImages_watermarkFilter, "watermark.filter.addr", "watermark.filter.size"},
    {g_KeyProcImages_watermarkDirector, "watermark.director.addr", "watermark.director.size"},
    {g_KeyProcImages_watermarkFestival, "watermark.festival.addr", "watermark.festival.size"},
    {g_KeyProcImages_aiHdTelePhoto, "aihd_telephoto_addr", "aihd_telephoto_size"},
    {g_KeyProcImages_aiHdDownScale, "aihd_downscale_addr", "aihd_downscale_size"},
};
// Pictures by their place: pixels as an array, as a bitmap, and the elements that they consist of.
constexpr struct {
    // The position is a suffix to the names under which the library gets the pictures: "right"
    // makes "waterwarkobjright" and "waterwarkbmpobjright", the empty one leaves the bare names.
    const char *array, *bitmap, *position;
} kPictures[] = {
    {g_KeyProcImages_watermarkbuff, g_KeyProcImages_watermarkBitmap, ""},
    {g_KeyProcImages_rightWatermarkbuff, g_KeyProcImages_rightWatermarkBitmap, "right"},
    {g_KeyProcImages_topWatermarkbuff, g_KeyProcImages_topWatermarkBitmap, "top"},
    {g_KeyProcImages_bottomWatermarkbuff, g_KeyProcImages_bottomWatermarkBitmap, "bottom"},
    {g_KeyProcImages_overlayWatermarkbuff, g_KeyProcImages_overlayWatermarkBitmap, "overlay"},
};
constexpr struct {
    const char *array, *position;
} kElements[] = {
    {g_KeyProcImages_watermarkLeftElements, "left"},       {g_KeyProcImages_watermarkRightElements, "right"},
    {g_KeyProcImages_watermarkTopElements, "top"},         {g_KeyProcImages_watermarkBottomElements, "bottom"},
    {g_KeyProcImages_watermarkOverlayElements, "overlay"},
};

// A traced copy of the array under the key, null without one or an empty one.
void* copyArray(const TransactMap& in, const char* key, int& size) {
    // Without an array, size keeps its former value, so a caller may read it only together with a
    // copy that isn't null.
    if (referenceOf(in, key) == 0) return nullptr;
    const AppArray array(envOf(in), firstValue(in, key), AppArray::Bytes);
    size = array.size();
    void* const copy = array.copy(__FILE_NAME__, __LINE__);
    // An empty array also yields null but is no failure, hence the test of the size.
    if (!copy && size > 0) VYN_LOGE(LOGIC, "Buffer alloc fail!");
    return copy;
}

// The pixels are copied because the AppBitmap ends with this function. The copy belongs to the
// list from then on, and freeWatermark() finds it there by its address.
void addBitmap(const TransactMap& in, const char* key, const std::string& name, const char* complaint, KV& to) {
    if (referenceOf(in, key) == 0) return;
    const AppBitmap bitmap(envOf(in), referenceOf(in, key), kRgba);
    if (!bitmap) {
        VYN_LOGE(LOGIC, "%s", complaint);
        return;
    }
    if (const void* pixels = bitmap.copy())
        to.push_back({name, addressText(pixels)});
    else
        VYN_LOGE(LOGIC, "Buffer alloc fail!");
}

}  // namespace

// Copies what the application sent and notes the addresses as text, blocks in params, pictures and
// elements in objects.byteBufferVector. These entries are the only trace of the copies, so both
// must reach freeWatermark() with the entries intact once the library is done with them.
void fillWatermark(const TransactMap& in, KV& params, object_info_t& objects) {
    KV& buffers = objects.byteBufferVector;
    int size = 0;
    for (const auto& block : kBlocks) {
        const void* const copy = copyArray(in, block.array, size);
        // A missing block leaves neither address nor size, so the library never sees one without
        // the other from here.
        if (!copy) continue;
        params.push_back({block.address, addressText(copy)});
        params.push_back({block.size, std::to_string(size)});
    }
    for (const auto& picture : kPictures) {
        // The array and the bitmap of one place don't exclude each other. If both are sent, both
        // are added under their different names.
        if (const void* copy = copyArray(in, picture.array, size))
            buffers.push_back({std::string("waterwarkobj") + picture.position, addressText(copy)});
        addBitmap(in, picture.bitmap, std::string("waterwarkbmpobj") + picture.position, "get water mark bitmap failed",
                  buffers);
    }
    for (const auto& elements : kElements) {
        const void* const copy = copyArray(in, elements.array, size);
        if (!copy) continue;
        VYN_LOGD(LOGIC, "%s element buffer %d, %p", elements.position, size, copy);
        // An element takes two entries. 640 bytes for the right side give
        // "watermark_elementsright" with the address and "watermark_elements_lenright" with "640".
        buffers.push_back({std::string("watermark_elements") + elements.position, addressText(copy)});
        buffers.push_back({std::string("watermark_elements_len") + elements.position, std::to_string(size)});
    }
    addBitmap(in, g_KeyProcImages_aiCutBitmap, "aicutparambmpobj",
              "get feature bitmap failed, key: aicutparambmpobj", buffers);
}

// Must get the lists that fillWatermark() filled, and only once: the entries stay in them, so a
// second call would free the same addresses again.
void freeWatermark(const KV& params, const object_info_t& objects) {
    const auto release = [](const std::string& address) {
        VYN_FREE(reinterpret_cast<void*>(parseNumber<long>(address, 0)));
    };
    // params also carries ordinary settings of the capture, so only the address names from kBlocks
    // are freed.
    for (const auto& [key, value] : params)
        for (const auto& block : kBlocks)
            if (key == block.address) release(value);
    // Here it is the other way round: each value counts as an address unless its name marks a
    // length. Another number put into this list would be freed as if it were a pointer.
    for (const auto& [key, value] : objects.byteBufferVector)
        if (!key.starts_with("watermark_elements_len")) release(value);
}

// The application gets no result from this command. Failures show only in the log.
void app_cmd_processBitmap(TransactMap& in, TransactMap&) {
    if (in.empty()) {
        VYN_LOGE(LOGIC, "dataFromApp is empty");
        return;
    }
    KV params = captureParamsOf(in, g_KeyProcBitmap_params), unused;
    const int64_t reference = referenceOf(in, g_KeyProcBitmap_bitmap);
    const int64_t holder = referenceOf(in, g_KeyProcBitmap_logicMeta)
                               ? getMetadataPtrFromOjectRef(envOf(in), textsOf(in, g_KeyProcBitmap_logicMeta))
                               : 0;
    // Both the metadata and the bitmap are needed. Either reference missing ends the command
    // before the bitmap is opened.
    if (holder == 0 || reference == 0) {
        VYN_LOGE(LOGIC, "processBitmap, error! metadataPtr: %ld, bitmapPtr: %ld", holder, reference);
        return;
    }
    addProcessTypeToProcessParams(params, PROCESS_BITMAP);
    VYN_LOGI(LOGIC, "params: %zu", params.size());
    const AppBitmap bitmap(envOf(in), reference, kRgba);
    if (!bitmap) {
        VYN_LOGE(LOGIC, "processBitmap, error! get Buffer failed!");
        return;
    }
    // This describes the pixels that the AppBitmap holds and is no copy made here, so bitmap has
    // to stay in scope until the library call returns.
    buffer_info_t pixels = bitmap.info();
    camVynProcessBitmap(pixels, params, copyMetadata(holder), unused);
}

}  // namespace android
