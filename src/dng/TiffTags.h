#pragma once

#include "dng/TiffEntry.h"

#include <span>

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
using TagTable = std::span<const TagDefinition>;
extern const TagTable kDngTags;

// By the first table that has it. Null, and logged: none does.
const TagDefinition* findTag(uint16_t id, std::span<const TagTable> tables = {&kDngTags, 1});

}  // namespace android::vyn_img_utils
