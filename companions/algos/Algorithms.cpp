#include "algos/Algorithms.h"

#include "algos/Develop.h"
#include "algos/Faces.h"
#include "algos/Filters.h"
#include "algos/Fuse.h"
#include "algos/GainMap.h"
#include "algos/Images.h"
#include "algos/Merge.h"
#include "algos/Watermark.h"
#include "scoring/GrfScores.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNFormatConverter.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <map>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

namespace algos {

namespace {

using Slots = std::vector<int>;

// The frames of the first camera.
Slots framesOf(const PictralData& record) {
    Slots slots;
    for (int i = 0; i < std::min(record.frameNum, android::kMaxInputFrames); ++i)
        if (record.vynInputBuff[i].imageBuffer && record.vynInputBuff[i].role == record.vynInputBuff[0].role)
            slots.push_back(i);
    return slots;
}

// The sharpest frame; the one that the camera names when nobody measured them.
int baseOf(const PictralData& record, const Slots& slots) {
    const bool isNamed = std::find(slots.begin(), slots.end(), record.metaIndex) != slots.end();
    int base = isNamed ? record.metaIndex : slots.front();
    for (const int i : slots)
        if (record.vynInputBuff[i].sharpness > record.vynInputBuff[base].sharpness) base = i;
    return base;
}

// Raw frames are measured when the base frame is chosen.
void takeScores(PictralData& record) {
    const auto* scores = reinterpret_cast<const GrfScores*>(record.param<int64_t>("thdr_grf_info", 0));
    const int masterRole = record.param("master_role", 0);
    for (int i = 0, input = 0; scores && i < std::min(record.frameNum, android::kMaxInputFrames); ++i) {
        if (record.vynInputBuff[i].role != masterRole) continue;
        if (input == std::min(scores->count, android::kScoredFrames)) return;
        record.vynInputBuff[i].sharpness = scores->sharpness[input++];
    }
}

// Only frames of one format and size can become one picture.
void keepAlike(const PictralData& record, int base, Slots& slots) {
    const auto describe = [&](int i) {
        VynBufferDesc desc;
        camVynBufferDesc(record.vynInputBuff[i].imageBuffer, &desc);
        return desc;
    };
    const VynBufferDesc wanted = describe(base);
    std::erase_if(slots, [&](int i) {
        const VynBufferDesc desc = describe(i);
        return desc.format != wanted.format || desc.width != wanted.width || desc.height != wanted.height;
    });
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
    static auto& captures = *new StoppedCaptures;  // stays: a process may exit while captures run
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

// Images that are worked on together, and the new one that they make.
class Work {
public:
    explicit Work(int64_t identity) : mIdentity(identity) {}
    bool add(AHardwareBuffer* image) {
        if (!mImages.emplace_back(image, kLockRead)) return false;
        mFrames.push_back(mImages.back().picture);
        return true;
    }
    // function(frames, result, stop)
    template <class F>
    int run(F function, AHardwareBuffer* baseImage, BufferRef& result) {
        result = newImageLike(baseImage);
        const Image out(result.get(), kLockReadWrite);
        if (!out) return NO_MEMORY;
        const auto stop = [this] { return stoppedCaptures().contains(mIdentity); };
        return function(mFrames, out.picture, stop) ? DONE : STOPPED;
    }

private:
    const int64_t mIdentity;
    std::deque<Image> mImages;
    std::vector<Picture> mFrames;
};

// One frame of several of the same exposure; a single one stays what it is. Filters then work in place, which only
// the first frame is meant for: others get a copy. Parts of a bracket lose their noise here: what the fused picture has
// left of it differs from place to place, so no later filter could tell it from detail.
int mergeSlots(const PictralData& record, const Slots& slots, bool isPart, BufferRef& result) {
    const int base = baseOf(record, slots);
    AHardwareBuffer* const image = record.vynInputBuff[base].imageBuffer;
    Work work(record.identity);
    for (const int i : slots)
        if (!work.add(record.vynInputBuff[i].imageBuffer)) return NO_PICTURE;
    VYN_LOGI(ALGO_INTERFACE, "merge %zu frames, base %d", slots.size(), base);
    const auto mergeAll = [&](const auto& frames, const Picture& out, const Stop& stop) {
        const bool isDone = merge(frames, std::find(slots.begin(), slots.end(), base) - slots.begin(), out, stop);
        if (isDone && isPart) denoise(out);
        return isDone;
    };
    if (slots.size() > 1 || base != 0 || isPart) return work.run(mergeAll, image, result);
    VYN_BUFFER_ACQUIRE(image);
    result.reset(image);
    return DONE;
}

int mergeAlike(PictralData& record) {
    Slots slots = framesOf(record);
    if (slots.empty()) return NO_PICTURE;
    const int base = baseOf(record, slots);
    std::erase_if(slots, [&](int i) { return record.vynInputBuff[i].evValue != record.vynInputBuff[base].evValue; });
    keepAlike(record, base, slots);
    BufferRef result;
    const int status = mergeSlots(record, slots, false, result);
    if (status == DONE) replaceImage(record.vynInputBuff[0], std::move(result));
    return status;
}

// The frames of each exposure become one, and these then the picture, which is as bright as the usual exposure.
int fuseAll(PictralData& record) {
    constexpr float kSixths = 6;  // exposure values count in them
    std::map<int64_t, Slots> exposures;
    for (const int i : framesOf(record)) exposures[record.vynInputBuff[i].evValue].push_back(i);
    if (exposures.empty()) return NO_PICTURE;
    const auto usual = std::min_element(exposures.begin(), exposures.end(), [](const auto& a, const auto& b) {
        return std::abs(a.first) < std::abs(b.first);
    });
    const int sharpest = baseOf(record, usual->second);
    for (auto& [ev, slots] : exposures) keepAlike(record, sharpest, slots);
    std::erase_if(exposures, [](const auto& exposure) { return exposure.second.empty(); });
    const size_t base = std::distance(exposures.begin(), usual);
    std::vector<BufferRef> images;
    std::vector<float> light;  // that each image got, as a multiple of the usual exposure's
    Work work(record.identity);
    for (const auto& [ev, slots] : exposures) {
        const int status = mergeSlots(record, slots, exposures.size() > 1, images.emplace_back());
        if (status != DONE) return status;
        if (!work.add(images.back().get())) return NO_PICTURE;
        light.push_back(std::exp2(ev / kSixths));
    }
    BufferRef result;
    if (images.size() == 1) {
        result = std::move(images[0]);
    } else {
        FloatImage gains;
        const auto fuseImages = [&](const auto& frames, const Picture& out, const Stop& stop) {
            return fuse(frames, light, base, out, gains, stop);
        };
        if (const int status = work.run(fuseImages, images[base].get(), result); status != DONE) return status;
        addGainMap(record, gains);
    }
    replaceImage(record.vynInputBuff[0], std::move(result));
    return DONE;
}

// Makes the first image as large as the client wants it, out of a part when there is one.
int scaleTo(PictralData& record, const android::__tag_rect& wanted) {
    VYNBufferInfo& slot = record.vynInputBuff[0];
    if (!slot.imageBuffer) return NO_PICTURE;
    VynBufferDesc desc;
    camVynBufferDesc(slot.imageBuffer, &desc);
    const uint32_t width = record.param("output_width", 0u), height = record.param("output_height", 0u);
    const auto& [left, top, right, bottom] = wanted;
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
    if (isPart && record.pLocalHDRInfo) {
        const float wide = desc.width, high = desc.height;
        record.pLocalHDRInfo->cropMaps(left / wide, top / high, right / wide, bottom / high);
    }
    replaceImage(slot, std::move(scaled));
    return DONE;
}

// What the picture will show of a raw frame: the library counts it in the sensor's pixels, of which the frame may have
// put several together.
android::__tag_rect shownPart(const PictralData& record) {
    constexpr int kArrayWidth = 14;  // place in the tag
    VynBufferDesc desc;
    camVynBufferDesc(record.vynInputBuff[0].imageBuffer, &desc);
    const int width = static_cast<int>(desc.width), height = static_cast<int>(desc.height);
    const android::__tag_rect& shown = record.cropRect;
    if (width == 0 || height == 0) return {};
    int32_t tag[16];
    const bool isKnown = record.pVendorTAG &&
                         VYNMetadata::getRecord(record.logicMetadata[0], *record.pVendorTAG,
                                                "com.qti.cropregions.crop_regions", tag, sizeof(tag)) == sizeof(tag) &&
                         tag[kArrayWidth] >= width;
    const float each = isKnown ? static_cast<float>(tag[kArrayWidth]) / width
                               : std::max({1.f, std::ceil(static_cast<float>(shown.right) / width),
                                           std::ceil(static_cast<float>(shown.bottom) / height)});
    const auto place = [each](int32_t value, int end) {
        return std::clamp(static_cast<int>(value / each) & ~1, 0, end);
    };
    return {place(shown.left, width), place(shown.top, height), place(shown.right, width), place(shown.bottom, height)};
}

template <class F>
int inPlace(PictralData* record, F filter) {
    if (!record || !record->vynInputBuff[0].imageBuffer) return NO_PICTURE;
    const Image image(record->vynInputBuff[0].imageBuffer, kLockReadWrite);
    if (!image) return NO_PICTURE;
    filter(image.picture);
    return DONE;
}

}  // namespace

int mergeFrames(PictralData* record) {
    return record ? guarded(__func__, [record] { return mergeAlike(*record); }) : NO_PICTURE;
}

int fuseExposures(PictralData* record) {
    return record ? guarded(__func__, [record] { return fuseAll(*record); }) : NO_PICTURE;
}

int fuseRawExposures(PictralData* record) {
    if (!record) return NO_PICTURE;
    return guarded(__func__, [record] {
        takeScores(*record);
        for (const int i : framesOf(*record))
            if (const int status = develop(*record, i); status != DONE) return status;
        return fuseAll(*record);
    });
}

int denoisePicture(PictralData* record) {
    return guarded(__func__, [record] { return inPlace(record, denoise); });
}

int sharpenPicture(PictralData* record) {
    return guarded(__func__, [record] { return inPlace(record, sharpen); });
}

int beautifyFaces(PictralData* record) {
    return guarded(__func__, [record] {
        return inPlace(record, [record](const Picture& picture) {
            for (const Face& face : facesOf(*record, picture.planes[0])) smoothSkin(picture, face);
        });
    });
}

int developRaw(PictralData* record) {
    return record ? guarded(__func__, [record] { return develop(*record, 0); }) : NO_PICTURE;
}

int developQuick(PictralData* record) {
    if (!record) return NO_PICTURE;
    return guarded(__func__, [record] {
        const AHardwareBuffer* const raw = record->vynInputBuff[0].imageBuffer;
        const int status = develop(*record, 0);
        const bool isDeveloped = record->vynInputBuff[0].imageBuffer != raw;
        return status == DONE && isDeveloped ? scaleTo(*record, shownPart(*record)) : status;
    });
}

int drawWatermark(PictralData* record) {
    return record ? guarded(__func__, [record] { return draw(*record); }) : NO_PICTURE;
}

// To the size that the client asked for, out of the part that the library chose.
int scalePicture(PictralData* record) { return record ? scaleTo(*record, record->upscaleRect) : NO_PICTURE; }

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
