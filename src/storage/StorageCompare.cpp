// Whether a job that was read is the one that was written.

#include "storage/VYNFileStorage.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNParamsHolder.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>

#include <malloc.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

namespace android {
namespace {

// A client's block may be shorter than its numbers say; what is missing counts as zeros.
bool isSameBlock(const void* a, const void* b, uint32_t size) {
    // Two nulls are the same block and a null never equals a real one. Past this line both
    // pointers can be read.
    if (!a || !b) return a == b;
    // The span ends at size or at what the allocator says the block holds, whichever is less, so
    // nothing outside the allocation is read. This needs the pointer to be the start of a heap
    // block, not one into its middle.
    const auto bytesOf = [=](const void* block) {
        return std::span(static_cast<const uint8_t*>(block),
                         std::min<size_t>(size, malloc_usable_size(const_cast<void*>(block))));
    };
    std::span<const uint8_t> longer = bytesOf(a), shorter = bytesOf(b);
    // The shorter span has to be known, since std::equal takes its length from the first range and
    // the tail test starts where that one ends.
    if (longer.size() < shorter.size()) std::swap(longer, shorter);
    // With size 100, a block holding 104 bytes gives 100 and one holding 88 gives 88. The first 88
    // must match and the last 12 of the longer must be zero, which is how TaskSink::putBlock fills
    // up a short block.
    return std::equal(shorter.begin(), shorter.end(), longer.begin()) &&
           std::all_of(longer.begin() + shorter.size(), longer.end(), [](uint8_t byte) { return byte == 0; });
}

// Returns false so that a caller can log and answer in one expression.
bool differs(const char* what) {
    VYN_LOGE(LOGIC, "%s diff!", what);
    return false;
}

bool differs(const char* what, long long a, long long b) {
    VYN_LOGE(LOGIC, "%s diff %lld %lld", what, a, b);
    return false;
}

}  // namespace

// Pairs are compared by position, so the same pairs in another order count as different. A null
// list and an empty one differ too.
bool VYNFileStorage::isSameKV(const KV* a, const KV* b) {
    if (!a || !b) return a == b;
    if (a->size() != b->size()) {
        VYN_LOGE(LOGIC, "KV size diff %zu %zu", a->size(), b->size());
        return false;
    }
    for (size_t i = 0; i < a->size(); ++i) {
        const auto& [keyA, valueA] = (*a)[i];
        const auto& [keyB, valueB] = (*b)[i];
        if (keyA == keyB && valueA == valueB) continue;
        VYN_LOGE(LOGIC, "KV diff [%s, %s] [%s, %s]", keyA.c_str(), valueA.c_str(), keyB.c_str(), valueB.c_str());
        return false;
    }
    return true;
}

bool VYNFileStorage::isSameMeta(const camera_metadata* a, const camera_metadata* b) {
    if (!a || !b) return a == b;
    // Equal sizes are needed before memcmp, which would otherwise run past the smaller block. As
    // the raw bytes are compared, equal entries laid out differently do not match.
    const size_t size = get_camera_metadata_size(a);
    return size == get_camera_metadata_size(b) && memcmp(a, b, size) == 0;
}

// Covers the five fields that TaskSink::putImageInfo stores. The buffer and the two metadata
// blocks are left to isSameCacheItem.
bool VYNFileStorage::isSameInfo(const image_info_t& a, const image_info_t& b) {
    return a.frameId == b.frameId && a.timestamp == b.timestamp && a.role == b.role &&
           a.physicCameraId == b.physicCameraId && a.holdBuffer == b.holdBuffer;
}

bool VYNFileStorage::isSameGraphicBuffer(AHardwareBuffer* a, AHardwareBuffer* b) {
    if (!a || !b) return a == b;
    // Both locks last until the return, because the plane addresses used below are only good while
    // the buffers are locked.
    const PlaneLock lockA(a, kLockReadWrite), lockB(b, kLockReadWrite);
    // A buffer that cannot be locked counts as different, not as an error of its own.
    if (!lockA || !lockB) return false;
    const VynBufferPlanes &planesA = lockA.planes, &planesB = lockB.planes;
    if (planesA.format != planesB.format || planesA.width != planesB.width || planesA.height != planesB.height ||
        planesA.size != planesB.size || planesA.planeCount != planesB.planeCount)
        return false;
    // Strides and scanlines must agree before the bytes are compared, as the same picture with
    // other padding would place its rows elsewhere.
    for (uint32_t i = 0; i < planesA.planeCount; ++i)
        if (planesA.planes[i].rowStride != planesB.planes[i].rowStride ||
            planesA.planes[i].scanline != planesB.planes[i].scanline)
            return false;
    // Runs over the whole size from the first plane's address, so the further planes are covered
    // as part of that one stretch, padding included.
    return memcmp(planesA.planes[0].data, planesB.planes[0].data, planesA.size) == 0;
}

bool VYNFileStorage::isSameTask(const Task& a, const Task& b) {
    if (a.type != b.type) return differs("type", a.type, b.type);
    if (a.role != b.role) return differs("role", a.role, b.role);
    if (a.queueTiming != b.queueTiming) return differs("queueTiming", a.queueTiming, b.queueTiming);
    if (a.frameIndex != b.frameIndex) return differs("frameIndex", a.frameIndex, b.frameIndex);
    // The logging call runs only when the counts differ, and its false becomes the answer.
    return a.cnt == b.cnt || differs("cnt", a.cnt, b.cnt);
}

// The first difference ends the comparison, so the buffers are locked only when id, task,
// parameters and image info already agree. A differing task gives two log lines, the field from
// isSameTask and then the word task.
bool VYNFileStorage::isSameCacheItem(const CacheItem& a, const CacheItem& b) {
    const image_info_t &imageA = a.imageInfo, &imageB = b.imageInfo;
    if (a.jobId != b.jobId) return differs("jobId");
    if (!isSameTask(a.task, b.task)) return differs("task");
    if (!isSameKV(a.params, b.params)) return differs("KV");
    if (!isSameInfo(imageA, imageB)) return differs("ImageInfo");
    if (!isSameGraphicBuffer(imageA.imageBuffer, imageB.imageBuffer)) return differs("GraphicBuffer");
    if (!isSameMeta(imageA.logicMetadata, imageB.logicMetadata)) return differs("logic");
    if (!isSameMeta(imageA.physicMetadata, imageB.physicMetadata)) return differs("physic");
    if (!isSameKV(a.vendorTags, b.vendorTags)) return differs("vendorTag");
    return isSameMeta(a.staticMeta, b.staticMeta) || differs("static");
}

// Items are matched by index, so order counts. Different lengths return false without a log line.
bool VYNFileStorage::isSameJobData(const std::vector<CacheItem>& a, const std::vector<CacheItem>& b) {
    if (a.size() != b.size()) return false;
    for (size_t i = 0; i < a.size(); ++i) {
        if (isSameCacheItem(a[i], b[i])) continue;
        VYN_LOGE(LOGIC, "[%zu/%zu] CacheItem diff!", i, a.size());
        return false;
    }
    return true;
}

bool VYNFileStorage::isSameSLO(const slogan_info_t& a, const slogan_info_t& b) {
    if (a.refWidth != b.refWidth || a.sloganHeight != b.sloganHeight || a.sloganWidth != b.sloganWidth) return false;
    // Both elements have the same dimensions by now, so one pixel count serves for both. An
    // element 100 wide and 40 high has 4000 pixels, which makes 10000 bytes for the picture and
    // 16000 for the bitmap, the lengths TaskSink::putSloganElement uses.
    const uint32_t pixels = static_cast<uint32_t>(a.sloganWidth) * static_cast<uint32_t>(a.sloganHeight);
    if (!isSameBlock(a.sloganAddr, b.sloganAddr, pixels * 5 / 2)) return false;
    // The parameter's value is the address of the bitmap as a number. Without the parameter it is
    // 0, which becomes a null pointer.
    const auto bitmapOf = [](const slogan_info_t& element) {
        return reinterpret_cast<const void*>(VYNParamsHolder::get<int64_t>(element.reserveValue, "waterwarkbmpobj", 0));
    };
    const void *bitmapA = bitmapOf(a), *bitmapB = bitmapOf(b);
    // Having no bitmap on either side is only noted, as isSameBlock then finds the two nulls
    // equal.
    if (!bitmapA && !bitmapB) VYN_LOGI(LOGIC, "No bitmap is found for p1 and p2");
    return isSameBlock(bitmapA, bitmapB, pixels * 4);
}

bool VYNFileStorage::isSameASO(const AiSceneOut& a, const AiSceneOut& b) { return memcmp(&a, &b, sizeof(a)) == 0; }

// Only a differing list leaves a log line, through isSameKV; a differing plain field just gives
// false.
bool VYNFileStorage::isSameARD(const ASDResultData& a, const ASDResultData& b) {
    return a.currASDIcon == b.currASDIcon && isSameASO(a.aiSceneOut, b.aiSceneOut) && a.hdrScope == b.hdrScope &&
           a.curHDRScene == b.curHDRScene && isSameKV(&a.resultList, &b.resultList);
}

bool VYNFileStorage::isSameAPR(const ASDPipelineResult& a, const ASDPipelineResult& b) {
    return isSameARD(a.asdResult, b.asdResult) && a.updateIcon == b.updateIcon && a.asdText == b.asdText &&
           isSameKV(&a.extraList, &b.extraList);
}

bool VYNFileStorage::isSameSRD(const SATResultData& a, const SATResultData& b) {
    return a.masterCameraId == b.masterCameraId && a.activeMap == b.activeMap && isSameKV(&a.resultList, &b.resultList);
}

bool VYNFileStorage::isSamePPR(const PreviewPipelineResult& a, const PreviewPipelineResult& b) {
    return a.rtbOutputMsg == b.rtbOutputMsg && isSameSRD(a.satResult, b.satResult) && a.lsdDirty == b.lsdDirty &&
           a.videoEisOn == b.videoEisOn && a.bufferTimestamp == b.bufferTimestamp &&
           isSameKV(&a.compositionList, &b.compositionList);
}

// Goes down the nested results, through isSameAPR to isSameARD and through isSamePPR to isSameSRD,
// and stops at the first difference.
bool VYNFileStorage::isSamePDR(const ProcessDataResult& a, const ProcessDataResult& b) {
    return isSameAPR(a.asd, b.asd) && isSamePPR(a.preview, b.preview) && isSameKV(&a.resultList, &b.resultList);
}

}  // namespace android
