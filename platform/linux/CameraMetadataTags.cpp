/*
 * Tells the value type of a tag, first from the fixed list compiled into a switch, then from a map
 * filled at run time by registering pairs or by reading a block's entries. The map is shared
 * between threads under one mutex; the fixed list needs none.
 */
#include "CameraMetadataTags.h"

#include <system/camera_metadata.h>

#include <map>
#include <mutex>

#include "standin.h"

namespace standin {
namespace {

std::mutex typesMutex;  // guards what otherTypes gives

std::map<uint32_t, int>& otherTypes() {
    static auto* types = new std::map<uint32_t, int>;  // lives on for calls at the process's end
    return *types;
}

}  // namespace

int typeOfStandardTag(uint32_t tag) {
    switch (tag) {
#define CAMERA_TAG(id, name, type) \
    case id:                       \
        return type;
#include <system/camera_metadata_tags.def>
    }
    return -1;
}

int typeOfTag(uint32_t tag) {
    if (const int type = typeOfStandardTag(tag); type >= 0) return type;
    std::lock_guard lock(typesMutex);
    const auto found = otherTypes().find(tag);
    return found != otherTypes().end() ? found->second : -1;
}

void tagTypes(std::initializer_list<std::pair<uint32_t, int>> types) {
    std::lock_guard lock(typesMutex);
    for (const auto& [tag, type] : types) {
        // Other types are skipped without notice, and a later type for the same tag replaces the
        // earlier one.
        if (type >= 0 && type < NUM_TYPES) otherTypes()[tag] = type;
    }
}

void tagTypes(const camera_metadata* block) {
    camera_metadata_ro_entry entry;
    // Ends at the first index past the entries, and at once for a null block.
    for (size_t i = 0; get_camera_metadata_ro_entry(block, i, &entry) == 0; ++i) tagTypes({{entry.tag, entry.type}});
}

}  // namespace standin
