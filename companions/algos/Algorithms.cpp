#include "algos/Algorithms.h"

#include "algos/Develop.h"
#include "algos/Filters.h"
#include "algos/Images.h"
#include "algos/Merge.h"
#include "algos/Watermark.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <deque>
#include <mutex>
#include <set>
#include <vector>

namespace algos {

namespace {

bool isAlike(const VYNBufferInfo& a, const VYNBufferInfo& b) {
    VynBufferDesc first, second;
    camVynBufferDesc(a.imageBuffer, &first);
    camVynBufferDesc(b.imageBuffer, &second);
    return a.role == b.role && a.evValue == b.evValue && first.format == second.format && first.width == second.width &&
           first.height == second.height;
}

// The sharpest frame of the first camera; the one that the camera names when nobody measured them.
int baseOf(const PictralData& record, int count) {
    const VYNBufferInfo* slots = record.vynInputBuff;
    int base = record.metaIndex > 0 && record.metaIndex < count ? record.metaIndex : 0;
    if (!slots[base].imageBuffer || slots[base].role != slots[0].role) base = 0;
    for (int i = 0; i < count; ++i)
        if (slots[i].imageBuffer && slots[i].role == slots[0].role && slots[i].sharpness > slots[base].sharpness)
            base = i;
    return base;
}

// The captures whose merge has to stop, by identity.
class StoppedCaptures {
public:
    void set(int64_t identity, bool stopped) {
        const std::lock_guard lock(mMutex);
        stopped ? void(mIdentities.insert(identity)) : void(mIdentities.erase(identity));
    }
    bool contains(int64_t identity) {
        const std::lock_guard lock(mMutex);
        return mIdentities.contains(identity);
    }

private:
    std::mutex mMutex;
    std::set<int64_t> mIdentities;
};
StoppedCaptures& stoppedCaptures() {
    static StoppedCaptures captures;
    return captures;
}

// No exception may reach the library: most calls come from its pools.
template <class F>
int guarded(const char* name, F work) {
    try {
        return work();
    } catch (const std::exception& error) {
        VYN_LOGE(ALGO_INTERFACE, "%s failed: %s", name, error.what());
        return NO_MEMORY;
    }
}

int merge(PictralData& record) {
    const int count = std::min(record.frameNum, android::kMaxInputFrames);
    VYNBufferInfo* const slots = record.vynInputBuff;
    const int base = baseOf(record, count);
    std::deque<Image> images;
    std::vector<Picture> frames;
    size_t baseFrame = 0;
    for (int i = 0; i < count; ++i) {
        if (!slots[i].imageBuffer || !isAlike(slots[i], slots[base])) continue;
        if (!images.emplace_back(slots[i].imageBuffer, kLockRead)) return NO_PICTURE;
        if (i == base) baseFrame = frames.size();
        frames.push_back(images.back().picture);
    }
    if (frames.empty()) return NO_PICTURE;
    if (frames.size() == 1 && base == 0) return DONE;

    BufferRef result = newImageLike(slots[base].imageBuffer);
    const int64_t identity = record.identity;
    {
        const Image out(result.get(), kLockReadWrite);
        if (!out) return NO_MEMORY;
        if (!merge(frames, baseFrame, out.picture, [identity] { return stoppedCaptures().contains(identity); }))
            return STOPPED;
    }
    images.clear();
    replaceImage(slots[0], std::move(result));
    VYN_LOGI(ALGO_INTERFACE, "merged %zu of %d frames, base %d", frames.size(), count, base);
    return DONE;
}

int inPlace(PictralData* record, void (*filter)(const Picture&)) {
    if (!record || !record->vynInputBuff[0].imageBuffer) return NO_PICTURE;
    const Image image(record->vynInputBuff[0].imageBuffer, kLockReadWrite);
    if (!image) return NO_PICTURE;
    filter(image.picture);
    return DONE;
}

}  // namespace

int mergeFrames(PictralData* record) {
    return record ? guarded(__func__, [record] { return merge(*record); }) : NO_PICTURE;
}

int denoisePicture(PictralData* record) {
    return guarded(__func__, [record] { return inPlace(record, denoise); });
}

int sharpenPicture(PictralData* record) {
    return guarded(__func__, [record] { return inPlace(record, sharpen); });
}

int developRaw(PictralData* record) {
    return record ? guarded(__func__, [record] { return develop(*record); }) : NO_PICTURE;
}

int drawWatermark(PictralData* record) {
    return record ? guarded(__func__, [record] { return draw(*record); }) : NO_PICTURE;
}

// To the size that the client asked for, out of the part that the library chose.
int scalePicture(PictralData* record) {
    if (!record || !record->vynInputBuff[0].imageBuffer) return NO_PICTURE;
    VYNBufferInfo& slot = record->vynInputBuff[0];
    VynBufferDesc desc;
    camVynBufferDesc(slot.imageBuffer, &desc);
    const uint32_t width = record->param("output_width", 0u), height = record->param("output_height", 0u);
    const auto& [left, top, right, bottom] = record->upscaleRect;
    const bool isPart = left >= 0 && top >= 0 && right > left && bottom > top;
    if (width == 0 || height == 0 || (width == desc.width && height == desc.height && !isPart)) return DONE;
    VYNRECT part{0, 0, desc.width, desc.height};
    if (isPart)
        part = {static_cast<uint32_t>(left), static_cast<uint32_t>(top), static_cast<uint32_t>(right - left),
                static_cast<uint32_t>(bottom - top)};

    BufferRef scaled = newImageLike(slot.imageBuffer, width, height);
    {
        PlaneLock in(slot.imageBuffer, kLockRead), out(scaled.get(), kLockReadWrite);
        if (!in) return NO_PICTURE;
        if (!out) return NO_MEMORY;
        if (android::VYNFormatConverter::scale(in.planes, out.planes, &part, false) != 0) return NO_PICTURE;
    }
    replaceImage(slot, std::move(scaled));
    return DONE;
}

int stopMerge(PictralData* record) {
    if (record) stoppedCaptures().set(record->identity, record->param("algo_cancel_status", false));
    return DONE;
}

int forgetStoppedMerge(PictralData* record) {
    if (record) stoppedCaptures().set(record->identity, false);
    return DONE;
}

// In milliseconds and bytes.
void estimateMerge(AlgoCost* cost) {
    constexpr uint32_t kPixelsPerMs = 50'000, kBytesPerPixel = 6;  // of each frame
    const uint64_t pixels = uint64_t{cost->mainStride} * cost->mainHeight * cost->frameCount;
    cost->timeOut = static_cast<uint32_t>(pixels / kPixelsPerMs);
    cost->memoryOut = static_cast<uint32_t>(std::min<uint64_t>(pixels * kBytesPerPixel, INT32_MAX));
}

}  // namespace algos
