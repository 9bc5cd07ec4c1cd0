#pragma once

#include <cstddef>
#include <string_view>

namespace android {

// A constant table made from a list in include/pictral/names/, with its look-ups in both directions.
template <class Key>
struct NameEntry {
    Key key;
    std::string_view name;
};

template <class Key, size_t n>
constexpr std::string_view nameOf(const NameEntry<Key> (&table)[n], const Key& key, std::string_view missing) {
    for (const auto& entry : table)
        if (entry.key == key) return entry.name;
    return missing;
}

template <class Key, size_t n>
constexpr Key keyOf(const NameEntry<Key> (&table)[n], std::string_view name, Key missing) {
    for (const auto& entry : table)
        if (entry.name == name) return entry.key;
    return missing;
}

}  // namespace android
using android::keyOf;
using android::NameEntry;
using android::nameOf;
