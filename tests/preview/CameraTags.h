/*
 * Makes metadata blocks and fills tags in them. The constructor numbers the vendor tags and tells
 * standin their types, so a CameraTags has to exist before a named tag is set. set() then finds
 * the number of a name through ids, while a numeric tag goes straight to the library.
 */
#pragma once

// Camera metadata of a preview frame, with the vendor tags that cameras fill.

#include <pictral/VYNMetadata.h>

#include "standin.h"

#include <system/camera_metadata.h>

#include <cstdint>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

class CameraTags {
public:
    CameraTags() {
        static constexpr struct {
            const char* name;
            int type;
        } kKnown[] = {
#define VENDOR_TAG(name, type) {name, type},
#include <pictral/names/VendorTags.def>
        };
        // Android keeps the ids from 0x80000000 up for vendor tags, so these can't meet its own.
        // The first name in the list gets 0x80000000, the second 0x80000001.
        uint32_t id = 0x80000000;
        for (const auto& [name, type] : kKnown) {
            ids[name] = id;
            standin::tagTypes({{id++, type}});
        }
    }

    // With room for what the library writes.
    using Block = std::unique_ptr<camera_metadata, decltype(&free_camera_metadata)>;
    static Block newBlock() { return {allocate_camera_metadata(32, 32'768), free_camera_metadata}; }

    template <class Tag, class T>
    int set(const Block& block, Tag tag, const std::vector<T>& values) const {
        if constexpr (std::is_convertible_v<Tag, const char*>)
            return VYNMetadata::setMetadata(block.get(), ids, tag, values.data(), static_cast<int>(values.size()));
        else
            return VYNMetadata::setMetadata(block.get(), tag, values.data(), static_cast<int>(values.size()));
    }

    VYNVendorTagMap ids;
};
