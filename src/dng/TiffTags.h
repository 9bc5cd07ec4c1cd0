#pragma once

#include "dng/TiffEntry.h"

namespace android::vyn_img_utils {

// The numbers of the fields, by name.
namespace tag {
enum Tag : uint16_t {
#define TIFF_TAG(id, name, type, count) name = id,
#define BIG_TIFF_TAG TIFF_TAG
#include "dng/TiffTags.def"
#undef TIFF_TAG
#undef BIG_TIFF_TAG
};
}  // namespace tag

struct TagDefinition {
    uint16_t id;
    const char* name;
    TagType type;
    uint32_t fixedCount;  // 0: any
    Endianness fixedEndian;
};
const TagDefinition* findTag(uint16_t id);  // null: no field of a DNG

}  // namespace android::vyn_img_utils
