/*
 * Moves the camera's debug blocks from the capture into the EXIF record and later cuts them into
 * the segments of a JPEG. Filling leaves heap blocks in the record, which releaseExifDataMem has
 * to free again. For writing, ExifDebugPayload settles on the stored or the unpacked bytes, and
 * ExifDebugSegments hands them out piece by piece, with a long head on the first piece and the
 * bare debug name on the others. totalSize predicts the outcome of that split, so it has to change
 * together with next.
 */
#include "encode/ExifParts.h"

#include "base/VYNProperties.h"
#include "base/VYNText.h"

#include <pictral/Binc.h>
#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <utility>

namespace android {
namespace {

using Payload = std::span<const uint8_t>;

constexpr char kDebugName[kDebugNameSize] = "QTI Debug Metadata";

// A block with its length in front of it. One that claims more than the entry holds counts as missing.
std::optional<Payload> sizedPayload(const ExifMetadata& metadata, const char* name) {
    void* entry = nullptr;
    size_t count = 0;
    uint32_t size = 0;
    if (VYNMetadata::getMetadata(metadata.block, metadata.tags, name, &entry, &count) != 0 || count < sizeof(size))
        return std::nullopt;
    memcpy(&size, entry, sizeof(size));
    // Compared by subtraction, which can't wrap because count is at least 4 here. An entry of 10
    // bytes may claim up to 6.
    if (size > count - sizeof(size)) return std::nullopt;
    return Payload(static_cast<const uint8_t*>(entry) + sizeof(size), size);
}

// The caller owns the copy and frees it with VYN_FREE. Null stands for an empty payload as well as
// for a failed allocation.
uint8_t* copyOf(Payload payload) {
    if (payload.empty()) return nullptr;
    auto* copy = static_cast<uint8_t*>(VYN_MALLOC(payload.size()));
    if (copy) memcpy(copy, payload.data(), payload.size());
    return copy;
}

// ---- focus and exposure statistics, which the record names by address in its parameter list

struct Statistics {
    // sizeKey and dataKey name the parameters that carry the length and the address; missing is
    // logged when there is no copy.
    const char *tag, *sizeKey, *dataKey, *missing;
};
constexpr Statistics kStatistics[] = {
    {"com.kelmar.tunning.stats.af.debug", "exif_af_stats_data_len", "exif_af_stats_data", "afDebugData is NULL"},
    {"com.kelmar.tunning.stats.ae.debug", "exif_ae_stats_data_len", "exif_ae_stats_data", "aeDebugData is NULL"},
};

// ---- debug data

// The camera's raw data, compressed into a block of its own size; as it is when that doesn't make it smaller.
void compressDebugData(VYNExifData& exif, Payload raw) {
    auto* block = static_cast<uint8_t*>(VYN_MALLOC(raw.size()));
    if (!block) return;
    VYN_LOGI(SW_JPEG, "3a exif: %p, size: %zu, need compress", raw.data(), raw.size());
    int size = static_cast<int>(raw.size());
    const int status = compress(raw.data(), size, block, &size);
    if (status == 0) {
        VYN_LOGI(SW_JPEG, "compress stats debug data, from %zu to %u", raw.size(), size);
    } else {
        VYN_LOGE(SW_JPEG, "compress error: %d", status);
        // The block was allocated with the raw size, so the plain copy fits. The size is set again
        // because the failed call may have changed it.
        memcpy(block, raw.data(), raw.size());
        size = static_cast<int>(raw.size());
    }
    exif.debugData = block;
    exif.debugDataSize = size;
}

// Prefers the raw entry, whose length is its count, and compresses it. Otherwise the packed block,
// which has its length in front, is copied as it comes. A packed block of 300,000 bytes or more is
// logged and left out, and without isWanted neither is taken.
void fillCameraDebugData(VYNExifData& exif, const ExifMetadata& metadata, bool isWanted) {
    constexpr char kRaw[] = "com.kelmar.tunning.stats.debug.unpack", kPacked[] = "com.kelmar.tunning.stats.debug";
    constexpr size_t kLimit = 300'000;
    void* raw = nullptr;
    size_t count = 0;
    VYNMetadata::getMetadata(metadata.block, metadata.tags, kRaw, &raw, &count);
    if (isWanted && count > 0) {
        compressDebugData(exif, {static_cast<const uint8_t*>(raw), count});
        return;
    }
    const auto packed = sizedPayload(metadata, kPacked);
    if (packed && isWanted && packed->size() < kLimit) {
        VYN_LOGI(SW_JPEG, "pStatsDebugData.size %zu, vendorTagId 0x%x", packed->size(), 0);
        exif.debugData = copyOf(*packed);
        // The size follows the pointer, so a failed copy doesn't leave a length with no bytes
        // behind it.
        exif.debugDataSize = exif.debugData ? packed->size() : 0;
    } else if (packed) {
        VYN_LOGI(SW_JPEG, "getMetadata, debug data in meta size: %zu, not correct", packed->size());
    } else {
        VYN_LOGI(SW_JPEG, "getMetadata, no debug data in meta, maybe not enabled");
    }
}

struct TuningData {
    const char *tag, *name, *title;
};
constexpr TuningData kIspData{"com.kelmar.tunning.stats.isp.debug", "isp", "Isp"};
constexpr TuningData kShadingData{"com.kelmar.tunning.stats.shad.debug", "shd", "Shd"};

// block and size refer to fields of the record. They stay untouched when the data is unwanted or
// missing.
void fillTuningData(const ExifMetadata& metadata, bool isWanted, const TuningData& kind, uint8_t*& block,
                    uint32_t& size) {
    const auto payload = isWanted ? sizedPayload(metadata, kind.tag) : std::nullopt;
    if (!payload) {
        VYN_LOGI(SW_JPEG, "getMetadata, no %s debug data in meta, maybe not enabled", kind.name);
        return;
    }
    VYN_LOGI(SW_JPEG, "pStats%sDebugData.size %zu, vendorTagId 0x%x", kind.title, payload->size(), 0);
    block = copyOf(*payload);
    size = block ? payload->size() : 0;
    if (!block) VYN_LOGE(SW_JPEG, "pData is NULL");
}

// ---- the form in pictures

bool isDecompressionWanted() {
    return vynGetDebugPropInt("persist.camera.exif3a.decompress") == 1 ||
           (vynGetProp("persist.sys.kelmar.debugexif") == "true" && vynGetProp("persist.sys.kelmar.assert") == "true");
}

// Null when the data isn't compressed or damaged. The length that it promises can then be any number.
TracedBytes decompressed(const VYNExifData& exif, uint32_t& size) {
    constexpr int kMostBytes = 16 << 20;
    int promised = 0;
    // The first call has no output buffer and serves to learn the plain length, from which the
    // buffer is made.
    decompress(exif.debugData, exif.debugDataSize, nullptr, &promised);
    VYN_LOGI(SW_JPEG, "decompress begin payloadLength: %d newOutLength: %d ", exif.debugDataSize, promised);
    // Checked before the allocation: lengths from 1 to 16,777,216 bytes pass.
    if (promised < 1 || promised > kMostBytes) return nullptr;
    TracedBytes plain(static_cast<uint8_t*>(VYN_MALLOC(promised)));
    if (!plain) {
        VYN_LOGE(SW_JPEG, "outputBuf malloc fail");
        return nullptr;
    }
    int length = promised;
    const int status = decompress(exif.debugData, exif.debugDataSize, plain.get(), &length);
    VYN_LOGI(SW_JPEG, "decompress end reValue: %d newOutLength: %d", status, length);
    // size is written after this check, so on a failure the caller still has the stored size that
    // belongs to the stored data.
    if (status != 0 || length != promised) return nullptr;
    size = length;
    return plain;
}

}  // namespace

void fillExifStatistics(VYNExifData& exif, const ExifMetadata& metadata) {
    for (const Statistics& kind : kStatistics) {
        const auto payload = sizedPayload(metadata, kind.tag);
        if (!payload) continue;
        const uint8_t* copy = copyOf(*payload);
        if (!copy) VYN_LOGW(SW_JPEG, "%s", kind.missing);
        exif.extraParams.push_back({kind.sizeKey, std::to_string(payload->size())});
        // The parameter list holds text, so the address goes in as text. releaseExifDataMem reads
        // it back under the same key to free the copy.
        exif.extraParams.push_back({kind.dataKey, addressText(copy)});
    }
}

// The JPEG that a deferred job delivers gets what the capture stored, but nothing of the metadata.
void fillExifDebugData(VYNExifData& exif, PictralData& data, const ExifMetadata& metadata) {
    const bool isWanted = !data.param("jpeg_callback_for_defer_job", false);
    if (data.statsDebugData.data) {
        // Takes the block over instead of copying it. Emptying the capture's fields leaves the
        // record as the one holder, so the block isn't freed from both sides.
        const StatsDebugData stored = std::exchange(data.statsDebugData, {});
        exif.debugData = stored.data;
        exif.debugDataSize = stored.size;
        VYN_LOGI(SW_JPEG, "use store data, pStatsDebugData.size %u", stored.size);
    } else {
        fillCameraDebugData(exif, metadata, isWanted);
    }
    fillTuningData(metadata, isWanted, kIspData, exif.ispDebugData, exif.ispDebugDataSize);
    fillTuningData(metadata, isWanted, kShadingData, exif.shadingDebugData, exif.shadingDebugDataSize);
    // The parameter carries an address as a number, with 0 for none.
    auto* const localAwb = reinterpret_cast<LocalAwbDebugData*>(data.param("local_awb_debuginfo", 0l));
    if (localAwb && !isWanted) {
        // The deferred picture doesn't pass this block on, so it is freed here. Clearing the
        // struct keeps a later reader of the same address from finding the freed pointer.
        VYN_FREE(localAwb->data);
        *localAwb = {};
    }
    // Passed on as a bare pointer, not as a copy; releaseExifDataMem doesn't free it.
    exif.localAwbDebugData = isWanted ? localAwb : nullptr;
}

// Pointers become null and the addresses in the list become 0 as their blocks are freed, so that
// nobody follows them afterwards and a second call doesn't free them again.
void releaseExifDataMem(VYNExifData& exif) {
    for (uint8_t** block : {&exif.debugData, &exif.ispDebugData, &exif.shadingDebugData})
        VYN_FREE(std::exchange(*block, nullptr));
    exif.debugDataSize = exif.ispDebugDataSize = exif.shadingDebugDataSize = 0;
    for (const Statistics& kind : kStatistics) {
        VYN_FREE(reinterpret_cast<void*>(VYNParamsHolder::get<intptr_t>(exif.extraParams, kind.dataKey)));
        VYNParamsHolder::set(exif.extraParams, kind.dataKey, 0);
    }
}

// Starts with the record's own bytes and changes to mPlain if unpacking is wanted and succeeds. In
// the first case data points into the record, whose block must then outlive this object.
ExifDebugPayload::ExifDebugPayload(const VYNExifData& exif) : data(exif.debugData), size(exif.debugDataSize) {
    if (!isDecompressionWanted()) return;
    mPlain = decompressed(exif, size);
    if (mPlain) data = mPlain.get();
}

bool isDebugName(const uint8_t* bytes, size_t size) {
    // Compares the whole name field, including the zeros behind the text.
    return size >= kDebugNameSize && memcmp(bytes, kDebugName, kDebugNameSize) == 0;
}

void writeDebugHead(uint8_t* to, uint32_t payloadSize) {
    // The total counts the head too, and goes out in the machine's byte order.
    const uint32_t total = payloadSize + kDebugHeadSize;
    memcpy(to, kDebugName, kDebugNameSize);
    to += kDebugNameSize;
    memcpy(to, &total, sizeof(total));
    // Copied by size, since the zeros inside would end a string copy.
    memcpy(to + sizeof(total), "\1\1\0\0\1\0\0\0\0\0\0\0RC", kDebugHeadSize - kDebugNameSize - sizeof(total));
}

// Writes the content of the next segment and returns its length, or 0 when nothing is left.
// content needs room for kMostSegmentBytes. The first segment comes even with an empty payload,
// because mIsFirst is tested before the end.
uint32_t ExifDebugSegments::next(uint8_t* content) {
    if (!mIsFirst && mDone == mPayload.size) return 0;
    const uint32_t head = mIsFirst ? kDebugHeadSize : kDebugNameSize;
    const uint32_t part = std::min(mPayload.size - mDone, kMostSegmentBytes - head);
    if (mIsFirst) {
        writeDebugHead(content, mPayload.size);
        VYN_LOGI(SW_JPEG, "offset %u, writeCount %u, sizeof(statsHeader) %u debugData %d", head, part,
                 kDebugHeadSize - kDebugNameSize, mPayload.size);
    } else {
        memcpy(content, kDebugName, kDebugNameSize);
        VYN_LOGD(SW_JPEG, "offset %u, writeCount %u", head, part);
    }
    memcpy(content + head, mPayload.data + mDone, part);
    mDone += part;
    mIsFirst = false;
    return head + part;
}

uint64_t ExifDebugSegments::totalSize(uint32_t payloadSize) {
    constexpr uint32_t kFirst = kMostSegmentBytes - kDebugHeadSize, kOther = kMostSegmentBytes - kDebugNameSize;
    // Rounds up: kFirst bytes need no further segment, one byte more needs one, and kFirst +
    // kOther bytes still need just that one.
    const uint64_t others = payloadSize > kFirst ? (payloadSize - kFirst + kOther - 1) / kOther : 0;
    // The 4 bytes per segment are the JPEG marker and length field, which next doesn't write or
    // count.
    return payloadSize + 4 + kDebugHeadSize + others * (4 + kDebugNameSize);
}

}  // namespace android
