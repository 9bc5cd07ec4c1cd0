#include "algos/Algorithms.h"

#include "algos/Filters.h"
#include "algos/Merge.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <algorithm>
#include <deque>
#include <mutex>
#include <set>
#include <vector>

namespace algos {

namespace {

// An image's pixels, for as long as the object lives.
class Image {
public:
    Image(AHardwareBuffer* buffer, uint64_t usage) : mLock(buffer, usage) {
        if (!mLock) return;
        const Format* format = std::find_if(std::begin(kFormats), std::end(kFormats), [this](const Format& known) {
            return known.number == mLock.planes.format;
        });
        if (format == std::end(kFormats)) return;
        const int sample = format->kind == Plane::BYTES ? 1 : 2;
        const VynBufferPlanes& planes = mLock.planes;
        const int width = static_cast<int>(planes.width), height = static_cast<int>(planes.height);
        picture.planes[0] = {planes.planes[0].data, width, height, planes.planes[0].rowStride, 1, format->kind};
        picture.count = 1;
        if (planes.planeCount < 2) return;
        for (int i = 0; i < 2; ++i)
            picture.planes[1 + i] = {planes.planes[1].data + i * sample,
                                     (width + 1) / 2,
                                     (height + 1) / 2,
                                     planes.planes[1].rowStride,
                                     2,
                                     format->kind};
        picture.count = 3;
    }
    explicit operator bool() const { return picture.count > 0; }

    Picture picture;

private:
    struct Format {
        uint32_t number;
        Plane::Kind kind;
    };
    // NV21, NV12, grey, and the two of ten bits, whose samples lie in the low bits here.
    static constexpr Format kFormats[] = {{17, Plane::BYTES},
                                          {35, Plane::BYTES},
                                          {0x20203859, Plane::BYTES},
                                          {54, Plane::WORDS},
                                          {0x7FA30C0A, Plane::WORDS}};
    PlaneLock mLock;
};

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

BufferRef newImageLike(AHardwareBuffer* image) {
    VynBufferDesc desc;
    camVynBufferDesc(image, &desc);
    AHardwareBuffer* result = nullptr;
    VYNMemTrace::HardwareBuff::allocate(desc.width, desc.height, desc.format, &result, desc.usage | kLockReadWrite,
                                        "merged", __FILE_NAME__, __LINE__);
    int dataspace = 0;
    if (result && camVynBufferGetDataspace(image, &dataspace) == 0) camVynBufferSetDataspace(result, dataspace);
    if (result) camVynBufferSetTimestamp(result, desc.timestamp, nullptr);
    return BufferRef(result);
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
    VYN_BUFFER_RELEASE(slots[0].imageBuffer);
    slots[0].imageBuffer = result.release();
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
