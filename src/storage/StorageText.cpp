// The store's names and records in log lines.

#include "storage/VYNFileStorage.h"

#include "model/PixelFormats.h"

#include <android/hardware_buffer.h>
#include <system/camera_metadata.h>

#include <algorithm>
#include <cstdio>
#include <iterator>

namespace android {
namespace {

// N comes from the array itself, so the bound follows when a name is added. With five names, both
// -1 and 5 give UNKNOWN.
template <size_t N>
const char* nameOf(const char* const (&names)[N], int value) {
    return value >= 0 && value < static_cast<int>(N) ? names[value] : "UNKNOWN";
}

// Counts the terminating zero, so a text has at most 255 characters.
constexpr size_t kMetadataText = 256;

// The data member is a union, so the type decides which pointer may be read, and i must be below
// the entry's count. Each value ends with a space that parts it from the next. A type not listed
// leaves the text empty.
std::string elementText(const camera_metadata_ro_entry_t& entry, size_t i) {
    char text[64] = "";
    switch (entry.type) {
        case TYPE_BYTE:
            snprintf(text, sizeof text, "%x ", entry.data.u8[i]);
            break;
        case TYPE_INT32:
            snprintf(text, sizeof text, "%d ", entry.data.i32[i]);
            break;
        case TYPE_FLOAT:
            snprintf(text, sizeof text, "%f ", entry.data.f[i]);
            break;
        case TYPE_INT64:
            snprintf(text, sizeof text, "%lld ", (long long)entry.data.i64[i]);
            break;
        case TYPE_DOUBLE:
            // A large double can need over 300 characters in this form; snprintf then keeps the
            // first 63.
            snprintf(text, sizeof text, "%f ", entry.data.d[i]);
            break;
        case TYPE_RATIONAL:
            snprintf(text, sizeof text, "%d/%d ", entry.data.r[i].numerator, entry.data.r[i].denominator);
            break;
    }
    return text;
}

std::string dataText(const camera_metadata_ro_entry_t& entry) {
    // Turned away before the union is read, as an unknown type does not tell how wide the elements
    // are.
    if (entry.type >= NUM_TYPES) return "INVALID_TYPE";
    std::string text;
    // Stops once the text is full, so a long entry is not formatted to its end. At 254 characters
    // one more value may still be added: six more make 260, and the cut below brings that back to
    // 255.
    for (size_t i = 0; i < entry.count && text.size() < kMetadataText - 1; ++i) text += elementText(entry, i);
    return text.substr(0, kMetadataText - 1);
}

}  // namespace

std::string VYNFileStorage::getFailReasonStr(DeferJobFailedReason reason) {
    // The reason is the index, so the names must stay in the order of the enum's values.
    static constexpr const char* names[] = {"REASON_UNKWON",
                                            "REASON_FILE_INVALID",
                                            "REASON_WRONG_SUFFIX",
                                            "REASON_WRONG_CNT",
                                            "REASON_WRONG_HEADTAIL",
                                            "REASON_WRONG_VERSION",
                                            "REASON_TIMEOUT",
                                            "REASON_PROCESS_DEFERJOB_FAILED",
                                            "REASON_DISK_FILE_INVALID_AFTER_OTA"};
    return nameOf(names, reason);
}

const char* VYNFileStorage::getResultTypeStr(int result) {
    static constexpr const char* names[] = {"OK", "NOT_FOUND", "INVALID_DATA"};
    // IO_NONE has no place in the table and is named before the lookup. Other values outside 0 to
    // 2 give UNKNOWN.
    return result == IO_NONE ? "NONE" : nameOf(names, result);
}

const char* VYNFileStorage::getTaskTypeStr(int type) {
    static constexpr const char* names[] = {"DEFER_INIT", "DEFER_START", "DEFER_ADD", "DEFER_END", "DEFER_DEINIT"};
    return nameOf(names, type);
}

const char* VYNFileStorage::getSourceStr(int source) {
    // A source of 2 and one outside the table both read UNKNOWN, so a log line does not tell them
    // apart.
    static constexpr const char* names[] = {"FROM_CACHE", "FROM_DISK", "UNKNOWN", "NONE"};
    return nameOf(names, source);
}

const char* VYNFileStorage::getRequestTypeStr(int type) {
    static constexpr const char* names[] = {"SAVE",       "PRELOAD",      "FETCH", "DELETE",
                                            "FORCEWRITE", "STARTCAPTURE", "MARK",  "INVALID"};
    return nameOf(names, type);
}

const char* VYNFileStorage::getFormatStr(uint32_t format) { return pixelLayout(format).name; }

std::string VYNFileStorage::getStr(const Task& task) {
    char text[128];
    // The casts make the arguments fit the format whatever the integer type of the fields. The
    // longest text is 36 fixed characters and 11, 11, 20, 20 and 20 for the numbers, 118 in all,
    // which fits with its end.
    snprintf(text, sizeof text, "type%d_role%d_queueTiming%lld_frameIndex%lld_cnt%llu", task.type, task.role,
             (long long)task.queueTiming, (long long)task.frameIndex, (unsigned long long)task.cnt);
    return text;
}

std::string VYNFileStorage::getStr(const CacheItem& item) {
    char text[256];
    snprintf(text, sizeof text, "[jobId=%lld type=%s role=%d queueTiming=%lld frameIndex=%lld cnt=%llu hash=%d]",
             (long long)item.jobId, getTaskTypeStr(item.task.type), item.task.role, (long long)item.task.queueTiming,
             (long long)item.task.frameIndex, (unsigned long long)item.task.cnt, item.imageInfo.hash);
    return text;
}

std::string VYNFileStorage::getStr(const ImageHead& head) {
    char text[256];
    // Shows stride and rows of the first two planes, whatever planeCount says.
    snprintf(text, sizeof text, "[%ux%u %s] [size=%u planeCount=%u] [%u %u] [%u %u]", head.width, head.height,
             getFormatStr(head.format), head.size, head.planeCount, head.rowStride[0], head.rows[0], head.rowStride[1],
             head.rows[1]);
    return text;
}

std::string VYNFileStorage::getStr(const camera_metadata_ro_entry_t& entry) {
    // Indexed by the entry's type, so the order is that of TYPE_BYTE to TYPE_RATIONAL.
    static constexpr const char* types[] = {"byte", "int32", "float", "int64", "double", "rational"};
    char text[kMetadataText];
    // The data text may itself be 255 characters long, so together with the fields before it a
    // long entry is cut again here and loses its closing bracket. The temporary string behind
    // c_str lives until the call is over.
    snprintf(text, sizeof text, "index=%zu tag=%08x type=%s count=%zu data=[%s]", entry.index, entry.tag,
             entry.type < std::size(types) ? types[entry.type] : "invalid", entry.count, dataText(entry).c_str());
    return text;
}

// Begins with a space because the text for all planes appends these one after another.
std::string VYNFileStorage::getStr(const AHardwareBuffer_Plane& plane) {
    char text[64];
    snprintf(text, sizeof text, " [%ux%u %p]", plane.pixelStride, plane.rowStride, plane.data);
    return text;
}

std::string VYNFileStorage::getStr(const AHardwareBuffer_Planes& planes) {
    std::string text = "planeCount = " + std::to_string(planes.planeCount);
    // The count is printed as it stands, but no more planes are read than the array has. A count
    // of 6 prints as 6, followed by the four planes there are.
    for (size_t i = 0; i < std::min<size_t>(planes.planeCount, std::size(planes.planes)); ++i)
        text += getStr(planes.planes[i]);
    return text;
}

std::string VYNFileStorage::getStr(const AHardwareBuffer_Desc& desc) {
    char text[128];
    // The stride of a buffer description is in pixels, while the rowStride of a plane is in bytes,
    // so the two numbers cannot be compared directly.
    snprintf(text, sizeof text, " [%ux%u layes=%u %s usage=%lu stride=%u]", desc.width, desc.height, desc.layers,
             getFormatStr(desc.format), static_cast<unsigned long>(desc.usage), desc.stride);
    return text;
}

// Prints to standard output, not to the log.
void VYNFileStorage::printMeta(const camera_metadata* metadata) {
    if (!metadata) {
        puts("NULL");
        return;
    }
    const size_t count = get_camera_metadata_entry_count(metadata);
    for (size_t i = 0; i < count; ++i) {
        camera_metadata_ro_entry_t entry;
        // An entry that cannot be read is left out without shifting the others, so a gap in the
        // printed indices shows where it was.
        if (get_camera_metadata_ro_entry(metadata, i, &entry) == 0)
            printf("[%zu/%zu] %s\n", i, count, getStr(entry).c_str());
    }
}

// The whole list goes on one line. An empty list prints just the line end, which sets it apart
// from a null one.
void VYNFileStorage::printKV(const KV* list) {
    if (!list) {
        puts("NULL");
        return;
    }
    for (const auto& [key, value] : *list) printf("[%s %s] ", key.c_str(), value.c_str());
    putchar('\n');
}

}  // namespace android
