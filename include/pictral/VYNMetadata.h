#pragma once

#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// A copy that the library may take over, with spare room for further tags; null for null and for a damaged block.
extern "C" PICTRAL_API camera_metadata* camVynMetadataCopy(const camera_metadata* source);

namespace android {

// Sections of the standard tags: the first one and the one behind the last.
struct MetadataSection {
    uint32_t begin, end;
};
inline constexpr MetadataSection gMetadataSectionBounds[] = {
    {0x0, 0x5},           {0x10000, 0x1003c},   {0x20000, 0x20001},   {0x30000, 0x30003},   {0x40000, 0x4000b},
    {0x50000, 0x50004},   {0x60000, 0x60002},   {0x70000, 0x7000a},   {0x80000, 0x80010},   {0x90000, 0x90008},
    {0xa0000, 0xa0003},   {0xb0000, 0xb0005},   {0xc0000, 0xc0016},   {0xd0000, 0xd001c},   {0xe0000, 0xe0023},
    {0xf0000, 0xf000f},   {0x100000, 0x100003}, {0x110000, 0x110017}, {0x120000, 0x120009}, {0x130000, 0x130008},
    {0x140000, 0x140002}, {0x150000, 0x150006}, {0x160000, 0x160001}, {0x170000, 0x170002}, {0x180000, 0x180002},
    {0x190000, 0x19000f}, {0x1a0000, 0x1a0004}, {0x1b0000, 0x1b0002}, {0x1c0000, 0x1c0006}, {0x1d0000, 0x1d0002}};

// Parameters that differ from one capture to the next.
inline constexpr const char* gPerCaptureKeys[] = {"picture_date_time", "identity",           "frameNumber",
                                                  "time_stamp",        "watermark_refwidth", "watermark_width",
                                                  "watermark_height"};

// Camera metadata by tag id or by vendor-tag name. A name is looked up in the record's name map, and under its alias of
// the other platform when it is missing there. Copies are traced blocks with spare room: free them with VYN_FREE.
class PICTRAL_API VYNMetadata {
public:
    using Meta = camera_metadata;

    // 0 and data (and count); else the platform's status, null and 0.
    static int getMetadata(const Meta* meta, const VYNVendorTagMap& map, const char* name, void** data,
                           size_t* count = nullptr);
    static int getMetadata(const Meta* meta, uint32_t tag, void** data, size_t* count = nullptr);

    // In place when the entry exists, else added. Data pointers taken before are stale.
    static int setMetadata(Meta* meta, const VYNVendorTagMap& map, const char* name, const void* data, int count);
    static int setMetadata(Meta* meta, uint32_t tag, const void* data, int count);

    // Copies at most `bytes` of the entry and zeroes the rest of out; gives the number of bytes copied, 0 when it is
    // missing. Records in metadata are read this way, never by offset into the entry.
    static size_t getRecord(const Meta* meta, const VYNVendorTagMap& map, const char* name, void* out, size_t bytes);
    static size_t getRecord(const Meta* meta, uint32_t tag, void* out, size_t bytes);

    // One number of an entry, or the default.
    template <class T>
    static T getValue(const Meta* meta, const VYNVendorTagMap& map, const char* name, T def) {
        T value;
        return getRecord(meta, map, name, &value, sizeof(value)) == sizeof(value) ? value : def;
    }
    template <class T>
    static T getValue(const Meta* meta, uint32_t tag, T def) {
        T value;
        return getRecord(meta, tag, &value, sizeof(value)) == sizeof(value) ? value : def;
    }

    static Meta* copyMetadata(const Meta* source);
    // A copy in which the tags of the other block win. Vendor tags have numbers of their own in each. Null unless there
    // are two blocks.
    static Meta* mergeMetadata(const Meta* meta, const VYNVendorTagMap& map, const Meta* other,
                               const VYNVendorTagMap& otherMap);
    static bool isSound(const Meta* meta);  // null, or a block that can be read; ask for what comes from outside
    // Without the tags that the configuration list and the blacklist name, by id when a name begins with a digit; null
    // when neither names one.
    static Meta* copyMetadataWithFilter(const Meta* source, const VYNVendorTagMap& map, const std::string& configKey,
                                        const std::vector<std::string>& blacklist);
    static Meta* readMetafromFile(const char* path);  // null for a damaged block
    static int dumpMetadata(const Meta* meta, const char* path);
    static void debugMetadataInfo(const Meta* fixed, const Meta* logical, const Meta* physical);
};

}  // namespace android
using android::gMetadataSectionBounds;
using android::gPerCaptureKeys;
using android::MetadataSection;
using android::VYNMetadata;
