#include <pictral/VYNMetadata.h>

#include "base/VYNJsonParser.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VynBuffer.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>

using Meta = camera_metadata;

namespace android {

namespace {

constexpr int kNotFound = -2;
constexpr size_t kSpareEntries = 32, kSpareData = 4096;
constexpr long kLargestFile = 64 << 20;

// One writer at a time, whatever block; copies are made meanwhile by nobody.
std::mutex& metadataMutex() {
    static auto& mutex = *new std::mutex;
    return mutex;
}

// Tags that the two chip makers name differently and fill alike.
constexpr const char* kAliases[][2] = {
#define VENDOR_TAG_ALIAS(qualcomm, mediatek) {qualcomm, mediatek},
#include <pictral/names/VendorTagAliases.def>
};

const char* aliasOf(const char* name) {
    for (const auto& [one, other] : kAliases) {
        if (strcmp(name, one) == 0) return other;
        if (strcmp(name, other) == 0) return one;
    }
    return nullptr;
}

std::optional<uint32_t> tagOf(const VYNVendorTagMap& map, const char* name) {
    thread_local std::string key;  // spares an allocation for each look-up
    for (const char* candidate : {name, name ? aliasOf(name) : nullptr}) {
        if (!candidate) break;
        key = candidate;
        const auto found = map.find(key);
        if (found != map.end()) return found->second;
    }
    return std::nullopt;
}

size_t typeSize(uint8_t type) {
    static constexpr size_t sizes[NUM_TYPES] = {1, 4, 4, 8, 8, 8};
    return type < NUM_TYPES ? sizes[type] : 0;
}

int findEntry(const Meta* meta, uint32_t tag, camera_metadata_ro_entry_t& entry) {
    if (!meta) return kNotFound;
    const int status = find_camera_metadata_ro_entry(meta, tag, &entry);
    if (status != 0) return status;
    return typeSize(entry.type) ? 0 : kNotFound;
}

Meta* failedCopy(size_t size) {
    VYN_LOGE(LOGIC, "metaCopy is null, copyMetadata fail !! memSize: %d", static_cast<int>(size));
    return nullptr;
}

void deleteTag(Meta* meta, uint32_t tag) {
    camera_metadata_entry_t entry;
    while (find_camera_metadata_entry(meta, tag, &entry) == 0)
        if (delete_camera_metadata_entry(meta, entry.index) != 0) break;
}

void logTags(const char* kind, const Meta* meta) {
    if (!meta) return;
    const size_t count = get_camera_metadata_entry_count(meta);
    camera_metadata_ro_entry_t entry;
    for (size_t i = 0; i < count; ++i)
        if (get_camera_metadata_ro_entry(meta, i, &entry) == 0)
            VYN_LOGI(LOGIC, "%s metadata [%zu/%zu] tag: 0x%x, type: %d, count: %zu", kind, i, count, entry.tag,
                     entry.type, entry.count);
}

struct FileClose {
    void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, FileClose>;

Meta* copyWithRoom(const Meta* source, size_t spareEntries, size_t spareData) {
    if (!source) return nullptr;
    std::lock_guard lock(metadataMutex());
    if (!VYNMetadata::isSound(source)) return failedCopy(0);
    const size_t entries = get_camera_metadata_entry_count(source) + spareEntries;
    const size_t data = get_camera_metadata_data_count(source) + spareData;
    const size_t size = calculate_camera_metadata_size(entries, data);
    MetaRef copy(static_cast<Meta*>(VYN_MALLOC(size)));
    if (!copy || !place_camera_metadata(copy.get(), size, entries, data) ||
        append_camera_metadata(copy.get(), source) != 0)
        return failedCopy(size);
    sort_camera_metadata(copy.get());
    VYN_LOGI(LOGIC, "metaCopy: %p, memSize: %d", copy.get(), static_cast<int>(size));
    return copy.release();
}

}  // namespace

int VYNMetadata::getMetadata(const Meta* meta, uint32_t tag, void** data, size_t* count) {
    camera_metadata_ro_entry_t entry;
    const int status = findEntry(meta, tag, entry);
    if (data) *data = status == 0 ? const_cast<uint8_t*>(entry.data.u8) : nullptr;
    if (count) *count = status == 0 ? entry.count : 0;
    return status;
}

int VYNMetadata::getMetadata(const Meta* meta, const VYNVendorTagMap& map, const char* name, void** data,
                             size_t* count) {
    if (const auto tag = tagOf(map, name)) return getMetadata(meta, *tag, data, count);
    if (data) *data = nullptr;
    if (count) *count = 0;
    return kNotFound;
}

int VYNMetadata::setMetadata(Meta* meta, uint32_t tag, const void* data, int count) {
    if (!meta || count < 0 || (count && !data)) return -EINVAL;
    std::lock_guard lock(metadataMutex());
    camera_metadata_entry_t entry;
    const int status = find_camera_metadata_entry(meta, tag, &entry) == 0
                           ? update_camera_metadata_entry(meta, entry.index, data, count, nullptr)
                           : add_camera_metadata_entry(meta, tag, data, count);
    if (status != 0) VYN_LOGE(LOGIC, "set metadata tag 0x%x, count: %d failed: %d", tag, count, status);
    return status;
}

int VYNMetadata::setMetadata(Meta* meta, const VYNVendorTagMap& map, const char* name, const void* data, int count) {
    if (const auto tag = tagOf(map, name)) return setMetadata(meta, *tag, data, count);
    VYN_LOGW(LOGIC, "vendor tag %s is unknown", name ? name : "");
    return kNotFound;
}

size_t VYNMetadata::getRecord(const Meta* meta, uint32_t tag, void* out, size_t bytes) {
    if (bytes == 0) return 0;  // out may be null then
    camera_metadata_ro_entry_t entry;
    size_t copied = 0;
    if (findEntry(meta, tag, entry) == 0) {
        copied = std::min(bytes, entry.count * typeSize(entry.type));
        memcpy(out, entry.data.u8, copied);
    }
    memset(static_cast<uint8_t*>(out) + copied, 0, bytes - copied);
    return copied;
}

size_t VYNMetadata::getRecord(const Meta* meta, const VYNVendorTagMap& map, const char* name, void* out, size_t bytes) {
    if (const auto tag = tagOf(map, name)) return getRecord(meta, *tag, out, bytes);
    if (bytes != 0) memset(out, 0, bytes);
    return 0;
}

bool VYNMetadata::isSound(const Meta* meta) { return !meta || validate_camera_metadata_structure(meta, nullptr) == 0; }

Meta* VYNMetadata::copyMetadata(const Meta* source) { return copyWithRoom(source, kSpareEntries, kSpareData); }

Meta* VYNMetadata::mergeMetadata(const Meta* meta, const VYNVendorTagMap& map, const Meta* other,
                                 const VYNVendorTagMap& otherMap) {
    constexpr uint32_t kFirstVendorTag = 0x80000000;
    if (!meta || !other) return nullptr;
    const size_t count = get_camera_metadata_entry_count(other);
    Meta* const merged = copyWithRoom(meta, count + kSpareEntries, get_camera_metadata_data_count(other) + kSpareData);
    for (size_t i = 0; merged && i < count; ++i) {
        camera_metadata_ro_entry_t entry;
        if (get_camera_metadata_ro_entry(other, i, &entry) != 0) continue;
        uint32_t tag = entry.tag;
        if (tag >= kFirstVendorTag) {
            const auto named =
                std::find_if(otherMap.begin(), otherMap.end(), [=](const auto& pair) { return pair.second == tag; });
            const auto own = named == otherMap.end() ? std::nullopt : tagOf(map, named->first.c_str());
            if (!own) continue;
            tag = *own;
        }
        // The same name may stand for larger numbers here.
        std::vector<uint8_t> values(entry.count * sizeof(int64_t));
        std::copy_n(entry.data.u8, entry.count * typeSize(entry.type), values.data());
        setMetadata(merged, tag, values.data(), static_cast<int>(entry.count));
    }
    return merged;
}

Meta* VYNMetadata::copyMetadataWithFilter(const Meta* source, const VYNVendorTagMap& map, const std::string& configKey,
                                          const std::vector<std::string>& blacklist) {
    std::vector<std::string> names = VYNJsonParser::getTexts(configKey, "");
    names.insert(names.end(), blacklist.begin(), blacklist.end());
    if (names.empty()) {
        VYN_LOGI(LOGIC, "no tag name, not copy");
        return nullptr;
    }
    Meta* copy = copyMetadata(source);
    if (!copy) return nullptr;
    for (const auto& name : names) {
        const bool isNumber = !name.empty() && isdigit(static_cast<unsigned char>(name[0]));
        const auto tag = isNumber ? static_cast<uint32_t>(strtoul(name.c_str(), nullptr, 0)) : tagOf(map, name.c_str());
        if (tag) deleteTag(copy, *tag);
    }
    return copy;
}

Meta* VYNMetadata::readMetafromFile(const char* path) {
    const File file(path ? fopen(path, "rb") : nullptr);
    if (!file) {
        VYN_LOGE(LOGIC, "File open failed: %s %s", path ? path : "", strerror(errno));
        return nullptr;
    }
    const long length = fseek(file.get(), 0, SEEK_END) == 0 ? ftell(file.get()) : -1;
    if (length < 0 || length > kLargestFile || fseek(file.get(), 0, SEEK_SET) != 0) {
        VYN_LOGE(LOGIC, "get File len failed: %s", path);
        return nullptr;
    }
    auto size = static_cast<size_t>(length);
    MetaRef block(static_cast<Meta*>(VYN_MALLOC(size)));
    if (!block) {
        VYN_LOGE(LOGIC, "pBuffer malloc filed");
        return nullptr;
    }
    if (fread(block.get(), 1, size, file.get()) != size ||
        validate_camera_metadata_structure(block.get(), &size) != 0) {
        VYN_LOGE(LOGIC, "%s holds no camera metadata", path);
        return nullptr;
    }
    return block.release();
}

int VYNMetadata::dumpMetadata(const Meta* meta, const char* path) {
    if (!meta || !path) return -1;
    std::lock_guard lock(metadataMutex());
    const size_t size =
        calculate_camera_metadata_size(get_camera_metadata_entry_count(meta), get_camera_metadata_data_count(meta));
    const MetaRef copy(static_cast<Meta*>(VYN_MALLOC(size)));
    if (!copy || !copy_camera_metadata(copy.get(), size, meta)) return -1;
    File file(fopen(path, "wb"));
    const bool written = file && fwrite(copy.get(), 1, size, file.get()) == size && fclose(file.release()) == 0;
    if (!written) VYN_LOGE(LOGIC, "write %s failed: %s", path, strerror(errno));
    return written ? static_cast<int>(size) : -1;
}

void VYNMetadata::debugMetadataInfo(const Meta* fixed, const Meta* logical, const Meta* physical) {
    logTags("static", fixed);
    logTags("logical", logical);
    logTags("physical", physical);
}

}  // namespace android

camera_metadata* camVynMetadataCopy(const camera_metadata* source) {
    return android::VYNMetadata::copyMetadata(source);
}
