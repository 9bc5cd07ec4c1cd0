#pragma once

#include <pictral/VYNRecords.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

// A copy that the library may take over, with spare room for further tags; null for null.
extern "C" PICTRAL_API camera_metadata* camVynMetadataCopy(const camera_metadata* source);

namespace android {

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
    // Without the tags that the configuration list and the blacklist name, by id when a name begins with a digit; null
    // when neither names one.
    static Meta* copyMetadataWithFilter(const Meta* source, const VYNVendorTagMap& map, const std::string& configKey,
                                        const std::vector<std::string>& blacklist);
    static Meta* readMetafromFile(const char* path);  // null for a damaged block
    static int dumpMetadata(const Meta* meta, const char* path);
    static void debugMetadataInfo(const Meta* fixed, const Meta* logical, const Meta* physical);
};

}  // namespace android
using android::VYNMetadata;
