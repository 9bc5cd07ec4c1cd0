// A group photo: the JPEG of each frame, delivered in one block.

#include "encode/SideImages.h"

#include "base/VYNProperties.h"
#include "encode/EncodeDump.h"
#include "encode/JpegCodec.h"
#include "image/AlignSamples.h"
#include "offline/HwSteps.h"

#include <pictral/VYNCoreLog.h>

#include <cstring>
#include <utility>
#include <vector>

namespace android {
namespace {

// Both ways of encoding use it, so a group has the same quality whichever one made it.
constexpr int kQuality = 95;

// The frames from start up to but not including end: 2 and 5 mean frames 2, 3 and 4. Without
// parameters both are frameNum, which is a valid but empty range.
struct Range {
    explicit Range(const PictralData& data)
        : start(data.param("group_photo_start_index", data.frameNum)),
          end(data.param("group_photo_end_index", data.frameNum)),
          isValid(0 <= start && start <= end && end <= data.frameNum && end <= kMaxInputFrames) {}

    // Declared before isValid because members are initialized in this order and isValid is
    // computed from both.
    const int start, end;
    const bool isValid;
};

// A frame's slot is given back as soon as its JPEG is there, but the one whose metadata describe all of them last.
class Slots {
public:
    explicit Slots(PictralData& data) : mData(data) {}
    void release(int i) {
        if (i == mData.metaIndex)
            mHoldsDescription = true;
        else
            mData.releaseInputBuffer(i);
    }
    // The exchange clears the flag, so a second call does nothing. Call it only when the metadata
    // of the group are no longer needed.
    void finish() {
        if (std::exchange(mHoldsDescription, false)) mData.releaseInputBuffer(mData.metaIndex);
    }

private:
    PictralData& mData;
    bool mHoldsDescription = false;
};

// The JPEGs of a group, and the block that they are delivered in: their count in 2 bytes, then for each its length in 4
// bytes and itself.
class GroupPack {
public:
    // The pack owns its copies through plain pointers. It must not be copied, or they would be
    // freed twice.
    ~GroupPack() {
        for (const VYNData& jpeg : mJpegs) VYN_FREE(jpeg.pData);
    }

    // Copies the JPEG out of the hardware buffer, so that the caller can reuse or drop the buffer
    // right away. A size of 0 or beyond the locked memory is refused before anything is read.
    bool add(AHardwareBuffer* buffer, uint32_t size) {
        const PlaneLock lock(buffer, kLockReadWrite);
        if (!lock || size == 0 || size > lock.planes.size) {
            VYN_LOGE(ALGO_INTERFACE, "codecSize: %d, not vaild", size);
            return false;
        }
        const VYNData copy{static_cast<uint8_t*>(VYN_MALLOC(size)), size};
        if (!copy.pData) {
            VYN_LOGE(ALGO_INTERFACE, "newBuff is null");
            return false;
        }
        memcpy(copy.pData, lock.planes.planes[0].data, size);
        mJpegs.push_back(copy);
        return true;
    }

    // Two JPEGs of 1000 and 2000 bytes make a block of 2 + 4 + 1000 + 4 + 2000 = 3010 bytes.
    // Numbers are copied in the machine's byte order. An empty pack gives just the 2 bytes of a
    // zero count.
    bool give(PictralData& data) const {
        const auto count = static_cast<uint16_t>(mJpegs.size());
        size_t size = sizeof(count);
        for (const VYNData& jpeg : mJpegs) size += sizeof(jpeg.iSize) + jpeg.iSize;
        auto* const block = static_cast<uint8_t*>(VYN_MALLOC(size));
        if (!block) {
            VYN_LOGE(ALGO_INTERFACE, "allocate groupPhotoData failed");
            return false;
        }
        VYN_LOGI(ALGO_INTERFACE, "groupPhotoData %p size %d", block, static_cast<int>(size));
        auto* to = static_cast<uint8_t*>(mempcpy(block, &count, sizeof(count)));
        for (const VYNData& jpeg : mJpegs) {
            VYN_LOGI(ALGO_INTERFACE, "packing buffer %p size %d", jpeg.pData, jpeg.iSize);
            to = static_cast<uint8_t*>(mempcpy(to, &jpeg.iSize, sizeof(jpeg.iSize)));
            to = static_cast<uint8_t*>(mempcpy(to, jpeg.pData, jpeg.iSize));
        }
        // Replaces and frees the block of an earlier run. This happens only once the new one is
        // complete, so a failed allocation leaves the old one in place.
        VYN_FREE(std::exchange(data.groupPhotoData, block));
        data.groupPhotoDataSize = size;
        return true;
    }

private:
    std::vector<VYNData> mJpegs;
};

}  // namespace

// Encodes the frames one after the other. It returns -1 also when group photos are off, whereas
// rtojGroupProcess returns 0 then.
int jpegCodecGroupProcess(PictralData* data) {
    if (!data->param("group_photo_on_off", false)) return -1;
    const Range range(*data);
    if (!range.isValid) return -1;
    const int mirror = data->param("mirror_enable", false);
    GroupPack pack;
    Slots slots(*data);
    // One output buffer is passed to each encode and released once after the loop, which is why
    // each JPEG has to be copied before the next round.
    void* buffer = nullptr;
    bool done = true;
    for (int i = range.start; done && i < range.end; ++i) {
        {
            // The inner braces end this object before the frame's slot can be given back below.
            const HighSamples samples(data->vynInputBuff[i].imageBuffer);
            done = jpegCodecProcess(data, &buffer, nullptr, i, JPEG_CALLER_GROUP, kQuality, mirror) == 0;
        }
        if (!done) {
            VYN_LOGE(ALGO_INTERFACE, "jpegCodecProcess failed");
            break;
        }
        dumpGroupJpeg(data, &buffer, data->vynInputBuff[i].frameId);
        done = pack.add(static_cast<AHardwareBuffer*>(buffer), data->codecSize);
        if (done) slots.release(i);
    }
    VYN_BUFFER_RELEASE(buffer);
    // After a failed frame nothing is delivered, not even the JPEGs that were made before it.
    if (!done || !pack.give(*data)) return -1;
    slots.finish();
    return 0;
}

// Has the hardware encode the whole range in one call, then packs the results.
int rtojGroupProcess(PictralData* data) {
    VYN_TRACE("rtojGroupProcess");
    if (!data->param("group_photo_on_off", false)) return 0;
    const Range range(*data);
    if (!range.isValid) return -1;
    std::vector<std::pair<void*, int>> jpegs;
    const int status = hwR2JEncodec(data, jpegs, range.start, range.end, kQuality, data->param("mirror_enable", false),
                                    OFFLINE_ISP_GROUP_PHOTO);
    std::vector<BufferRef> buffers;
    // Takes over the buffers before the status is checked, so that those of a failed call are held
    // by a BufferRef as well.
    for (const auto& [buffer, size] : jpegs) buffers.emplace_back(static_cast<AHardwareBuffer*>(buffer));
    if (status != 0) {
        VYN_LOGE(ALGO_INTERFACE, "hwR2JEncodec process failed");
        return -1;
    }

    GroupPack pack;
    Slots slots(*data);
    // Counts JPEGs while slot counts frames, and they drift apart at empty slots: if slot 1 of 0
    // to 2 has no image, slot 2 belongs to JPEG 1.
    size_t k = 0;
    for (int slot = range.start; slot < range.end && k < jpegs.size(); ++slot) {
        if (!data->vynInputBuff[slot].imageBuffer) continue;  // has no JPEG
        // dumpGroupJpeg takes the size from here, so it must be set for each JPEG before the dump.
        data->codecSize = jpegs[k].second;
        dumpGroupJpeg(data, &jpegs[k].first, data->vynInputBuff[slot].frameId);
        slots.release(slot);
        if (!pack.add(buffers[k].get(), data->codecSize)) return -1;
        // The copy is in the pack, so dropping the buffer now keeps fewer of them alive while the
        // rest are copied.
        buffers[k++].reset();
    }
    slots.finish();
    return pack.give(*data) ? 0 : -1;
}

// Does nothing unless the debug property is set, and skips a JPEG whose size exceeds the locked
// buffer. It reports no failure, so a dump can't change the outcome of the group.
void dumpGroupJpeg(PictralData* data, void** jpegBuffer, long long frameId) {
    if (vynGetDebugPropInt("debug.vyn.dump.jpeg") == 0) return;
    const PlaneLock lock(static_cast<AHardwareBuffer*>(*jpegBuffer), kLockReadWrite);
    if (!lock || data->codecSize > lock.planes.size) return;
    const VynBufferPlane& plane = lock.planes.planes[0];
    dumpBytes(plane.data, data->codecSize, "jpegdump/%.92s_frame_after_r2j_%ux%u_%ux%u_%lld.jpg",
              dumpTitle(*data).c_str(), lock.planes.width, lock.planes.height, plane.rowStride, plane.scanline,
              frameId);
}

}  // namespace android
