// Watermark elements name up to three blocks; a copy that outlives its source needs blocks of its own.

#include "model/SloganBlocks.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <malloc.h>

#include <algorithm>
#include <cstring>

namespace android {
namespace {

struct NamedCopy {
    void *source, *copy;
};

NamedCopy copyNamedBlock(KV& params, const char* key, int64_t size) {
    void* source = reinterpret_cast<void*>(VYNParamsHolder::get<long>(params, key, 0));
    void* copy = copyTracedBlock(source, size);
    VYNParamsHolder::set(params, key, reinterpret_cast<long>(copy));
    return {source, copy};
}

// The block itself when it is long enough. What can't be completed is no picture.
void* completeBlock(void* block, int64_t size) {
    if (!block || (size > 0 && malloc_usable_size(block) >= static_cast<size_t>(size))) return block;
    VYN_LOGE(LOGIC, "watermark size not valid!");
    void* const complete = copyTracedBlock(block, size);
    VYN_FREE(block);
    return complete;
}

// Parameter lists name their blocks by decimal address.
void freeNamedBlock(const KV& list, const char* key) {
    VYN_FREE(reinterpret_cast<void*>(VYNParamsHolder::get<long>(list, key, 0)));
}

}  // namespace

void* copyTracedBlock(const void* source, int64_t size) {
    if (!source || size <= 0) return nullptr;
    void* copy = VYN_MALLOC(size);
    if (!copy) return nullptr;
    const size_t known = std::min<size_t>(size, malloc_usable_size(const_cast<void*>(source)));
    memcpy(copy, source, known);
    memset(static_cast<char*>(copy) + known, 0, size - known);
    return copy;
}

void copySloganComponent(const slogan_info_t& src, slogan_info_t& dst) {
    dst = src;
    const int64_t pixels = int64_t{src.sloganHeight} * src.sloganWidth;
    const auto elementsSize = VYNParamsHolder::get<int64_t>(src.reserveValue, "watermark_elements_len", 0);

    dst.sloganAddr = copyTracedBlock(src.sloganAddr, pixels * 5 / 2);
    const NamedCopy bitmap = copyNamedBlock(dst.reserveValue, "waterwarkbmpobj", pixels * 4);
    const NamedCopy elements = copyNamedBlock(dst.reserveValue, "watermark_elements", elementsSize);
    VYN_LOGI(LOGIC, "src slogan bitmap addr %p, new slogan bitmap addr %p", bitmap.source, bitmap.copy);
    VYN_LOGI(LOGIC, "src element addr %p, new element addr %p", elements.source, elements.copy);
}

void completeSloganBlocks(slogan_info_v& watermark) {
    for (auto& element : watermark.sloganInfos) {
        const int64_t pixels = int64_t{element.sloganHeight} * element.sloganWidth;
        element.sloganAddr = completeBlock(element.sloganAddr, pixels * 5 / 2);
        if (const long bitmap = VYNParamsHolder::get<long>(element.reserveValue, "waterwarkbmpobj", 0))
            VYNParamsHolder::set(element.reserveValue, "waterwarkbmpobj",
                                 reinterpret_cast<long>(completeBlock(reinterpret_cast<void*>(bitmap), pixels * 4)));
    }
}

void releaseSloganBlocks(slogan_info_v& watermark) {
    for (auto& element : watermark.sloganInfos) {
        VYN_FREE(element.sloganAddr);
        freeNamedBlock(element.reserveValue, "waterwarkbmpobj");
        freeNamedBlock(element.reserveValue, "watermark_elements");
    }
    for (const char* key : {"watermark.device.addr", "watermark.params.addr", "watermark.custominfo.addr",
                            "watermark.filter.addr", "watermark.director.addr"})
        freeNamedBlock(watermark.reserveValue, key);
    watermark.reset();
}

}  // namespace android
