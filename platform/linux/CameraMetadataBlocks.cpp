/*
 * Keeps tagged, typed values in one contiguous block of memory: a header, a table of entries and a
 * data area for values longer than four bytes. Placing lays out an empty block; allocating,
 * cloning and copying build on that, and appending fills the copies. An added value goes to the
 * end of the used data, while deleting one, or updating it to another stored size, closes the gap
 * it leaves. Lookups hand out pointers into the block, which go stale once values move. A block
 * from elsewhere has to be validated first, since the other functions follow its offsets
 * unchecked.
 */
#include <system/camera_metadata.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "CameraMetadataTags.h"

// Header, entries up to their capacity, data area. Little-endian, as the block is also stored and sent.
struct camera_metadata {
    uint32_t size, version, flags;
    // Both offsets count from the block's first byte, so they still hold after the block is copied
    // to another address.
    uint32_t entryCount, entryCapacity, entriesOffset;
    uint32_t dataUsed, dataCapacity, dataOffset;
    uint32_t reserved;
    uint64_t vendorId;
};
static_assert(sizeof(camera_metadata) == 48);

namespace {

constexpr uint32_t kVersion = 1;
constexpr uint32_t kSorted = 1;
constexpr uint64_t kNoVendor = ~uint64_t{0};
constexpr uint64_t kAlignment = 8;
constexpr int kError = 1;
constexpr int kNotFound = -2;
// Indexed by type, so a type must be known to be below NUM_TYPES before its size is asked for.
constexpr uint8_t kTypeBytes[NUM_TYPES] = {1, 4, 4, 8, 8, 8};

// A value of up to four bytes stands in the entry itself, a longer one at an offset in the data area.
struct Entry {
    uint32_t tag, count;
    union {
        uint8_t value[4];
        uint32_t offset;
    };
    uint8_t type;
    uint8_t reserved[3];
};
static_assert(sizeof(Entry) == 16);

constexpr uint64_t roundUp(uint64_t bytes) { return (bytes + kAlignment - 1) / kAlignment * kAlignment; }

uint64_t valueBytes(uint8_t type, uint32_t count) { return uint64_t{count} * kTypeBytes[type]; }

// What a value takes in the data area.
uint64_t storedBytes(uint8_t type, uint32_t count) {
    // Three values of 4 bytes make 12 and take 16 here; a single one makes 4 and takes 0. A result
    // of 0 therefore also says that the value stands in the entry.
    const uint64_t bytes = valueBytes(type, count);
    return bytes <= sizeof(Entry::value) ? 0 : roundUp(bytes);
}
uint64_t storedBytes(const Entry& entry) { return storedBytes(entry.type, entry.count); }

// Drops const so that one set of helpers serves readers and writers. Whoever starts from a const
// block must only read through the result.
uint8_t* bytesOf(const camera_metadata* block) { return const_cast<uint8_t*>(reinterpret_cast<const uint8_t*>(block)); }

std::span<Entry> entriesOf(const camera_metadata* block) {
    return {reinterpret_cast<Entry*>(bytesOf(block) + block->entriesOffset), block->entryCount};
}

uint8_t* dataOf(const camera_metadata* block) { return bytesOf(block) + block->dataOffset; }

uint8_t* valueOf(const camera_metadata* block, Entry& entry) {
    return storedBytes(entry) ? dataOf(block) + entry.offset : entry.value;
}

void writeValue(camera_metadata* block, Entry& entry, const void* data) {
    const uint64_t bytes = valueBytes(entry.type, entry.count);
    // The whole slot counts, at least the entry's own four bytes, so that the rest can be cleared
    // and no former bytes stay behind: 12 bytes in a slot of 16 leave 4 to zero.
    const uint64_t room = std::max<uint64_t>(storedBytes(entry), sizeof(entry.value));
    uint8_t* value = valueOf(block, entry);
    // The data may overlap the value being written, as when a caller passes back a pointer from a
    // lookup, hence memmove. With a count of 0 it may be null.
    if (bytes) std::memmove(value, data, bytes);
    std::memset(value + bytes, 0, room - bytes);
}

// Takes the entry's value out of the data area and moves up what lies behind it.
void closeGap(camera_metadata* block, const Entry& entry) {
    const auto bytes = static_cast<uint32_t>(storedBytes(entry));
    if (!bytes) return;
    const uint32_t offset = entry.offset;
    uint8_t* gap = dataOf(block) + offset;
    // With 40 bytes used and a gap of 16 at offset 8, the 16 bytes from offset 24 move to 8, and
    // 24 stay in use.
    std::memmove(gap, gap + bytes, block->dataUsed - offset - bytes);
    for (Entry& other : entriesOf(block)) {
        // The entry itself isn't behind its own offset and stays as it is; the caller then gives
        // it a new place or removes it.
        if (storedBytes(other) && other.offset > offset) other.offset -= bytes;
    }
    block->dataUsed -= bytes;
}

template <class View>
int show(const camera_metadata* block, size_t index, View* out) {
    if (!block || index >= block->entryCount) return kError;
    Entry& entry = entriesOf(block)[index];
    out->index = index;
    out->tag = entry.tag;
    out->type = entry.type;
    out->count = entry.count;
    // Points into the entry or the data area, so it holds only until the block is changed or
    // freed.
    out->data.u8 = valueOf(block, entry);
    return 0;
}

template <class View>
int find(const camera_metadata* block, uint32_t tag, View* out) {
    if (!block) return kError;
    const auto entries = entriesOf(block);
    // Both searches give the first of several entries with the same tag. The binary one stops at
    // the first tag that isn't smaller, so the tag is compared once more below.
    const auto found = block->flags & kSorted ? std::ranges::lower_bound(entries, tag, {}, &Entry::tag)
                                              : std::ranges::find(entries, tag, &Entry::tag);
    if (found == entries.end() || found->tag != tag) return kNotFound;
    return show(block, found - entries.begin(), out);
}

bool headerIsSound(const camera_metadata* block, const size_t* bytes) {
    // The first comparison makes sure that the header's size field lies within the given bytes
    // before it is read. Without a byte count the block's own size is believed.
    if (bytes && (*bytes < sizeof(*block) || *bytes < block->size)) return false;
    // Summed in 64 bits, because 32-bit sums could wrap around and pass the comparisons below.
    const uint64_t entriesEnd = block->entriesOffset + uint64_t{block->entryCapacity} * sizeof(Entry);
    const uint64_t dataEnd = uint64_t{block->dataOffset} + block->dataCapacity;
    return block->version == kVersion && block->entryCount <= block->entryCapacity &&
           block->dataUsed <= block->dataCapacity && block->entriesOffset >= sizeof(*block) &&
           block->entriesOffset % alignof(Entry) == 0 && entriesEnd <= block->dataOffset && dataEnd <= block->size &&
           block->dataOffset % kAlignment == 0 && block->dataUsed % kAlignment == 0;
}

bool entryIsSound(const camera_metadata* block, const Entry& entry) {
    // Comes first, as the stored size below is looked up by type.
    if (entry.type >= NUM_TYPES) return false;
    // The type decides how much an update reads from its caller. Ids of vendor tags may be those of another phone.
    if (const int known = standin::typeOfStandardTag(entry.tag); known >= 0 && known != entry.type) return false;
    const uint64_t bytes = storedBytes(entry);
    return !bytes || (entry.offset % kAlignment == 0 && entry.offset + bytes <= block->dataUsed);
}

// Values that share bytes would damage each other, and the second one to be deleted would take more than there is.
bool valuesOverlap(const camera_metadata* block) {
    std::vector<std::pair<uint64_t, uint64_t>> ranges;
    for (const Entry& entry : entriesOf(block)) {
        if (const uint64_t bytes = storedBytes(entry)) ranges.emplace_back(entry.offset, entry.offset + bytes);
    }
    // Once sorted by start, comparing neighbours is enough. Ranges 0 to 16 and 8 to 16 overlap; 0
    // to 8 and 8 to 16 only touch.
    std::ranges::sort(ranges);
    return std::ranges::adjacent_find(
               ranges, [](const auto& one, const auto& next) { return next.first < one.second; }) != ranges.end();
}

}  // namespace

extern "C" {

size_t calculate_camera_metadata_size(size_t entries, size_t data) {
    // For 3 entries and 20 bytes of data: 48 + 48 = 96, already a multiple of 8, then 116, rounded
    // up to 120.
    return roundUp(roundUp(sizeof(camera_metadata) + entries * sizeof(Entry)) + data);
}

size_t get_camera_metadata_size(const camera_metadata_t* block) { return block ? block->size : 0; }

size_t get_camera_metadata_entry_count(const camera_metadata_t* block) { return block ? block->entryCount : 0; }

size_t get_camera_metadata_data_count(const camera_metadata_t* block) { return block ? block->dataUsed : 0; }

camera_metadata_t* allocate_camera_metadata(size_t entries, size_t data) {
    const size_t bytes = calculate_camera_metadata_size(entries, data);
    void* memory = std::malloc(bytes);
    // Also handles a failed malloc: placing refuses null, and freeing null does nothing.
    camera_metadata_t* block = place_camera_metadata(memory, bytes, entries, data);
    if (!block) std::free(memory);
    return block;
}

camera_metadata_t* clone_camera_metadata(const camera_metadata_t* source) {
    if (!source) return nullptr;
    // Sized by what the source uses, not by its capacities, so the clone has no spare room. If
    // allocation fails, appending refuses the null block and null is returned.
    camera_metadata_t* block = allocate_camera_metadata(source->entryCount, source->dataUsed);
    append_camera_metadata(block, source);
    return block;
}

void free_camera_metadata(camera_metadata_t* block) { std::free(block); }

camera_metadata_t* place_camera_metadata(void* memory, size_t bytes, size_t entries, size_t data) {
    // These limits come before the size is calculated, so that a huge number of entries can't wrap
    // it around to a small one.
    if (!memory || entries > UINT32_MAX / sizeof(Entry) || data > UINT32_MAX) return nullptr;
    const size_t size = calculate_camera_metadata_size(entries, data);
    if (size > UINT32_MAX || size > bytes) return nullptr;
    // Zeros give an empty block that isn't marked as sorted; only what differs from zero is set
    // below.
    std::memset(memory, 0, size);
    auto* block = static_cast<camera_metadata_t*>(memory);
    block->size = size;
    block->version = kVersion;
    block->entryCapacity = entries;
    block->entriesOffset = sizeof(*block);
    block->dataCapacity = data;
    block->dataOffset = roundUp(sizeof(*block) + entries * sizeof(Entry));
    block->vendorId = kNoVendor;
    return block;
}

camera_metadata_t* copy_camera_metadata(void* memory, size_t bytes, const camera_metadata_t* source) {
    if (!source) return nullptr;
    camera_metadata_t* block = place_camera_metadata(memory, bytes, source->entryCount, source->dataUsed);
    append_camera_metadata(block, source);
    return block;
}

int validate_camera_metadata_structure(const camera_metadata_t* block, const size_t* bytes) {
    // Each check relies on the one before: alignment to read the header, a sound header to reach
    // the entries, and valid types to compare the ranges of values.
    if (!block || reinterpret_cast<uintptr_t>(block) % kAlignment || !headerIsSound(block, bytes)) return kError;
    for (const Entry& entry : entriesOf(block)) {
        if (!entryIsSound(block, entry)) return kError;
    }
    return valuesOverlap(block) ? kError : 0;
}

int find_camera_metadata_entry(camera_metadata_t* block, uint32_t tag, camera_metadata_entry_t* out) {
    return find(block, tag, out);
}

int find_camera_metadata_ro_entry(const camera_metadata_t* block, uint32_t tag, camera_metadata_ro_entry_t* out) {
    return find(block, tag, out);
}

int get_camera_metadata_entry(camera_metadata_t* block, size_t index, camera_metadata_entry_t* out) {
    return show(block, index, out);
}

int get_camera_metadata_ro_entry(const camera_metadata_t* block, size_t index, camera_metadata_ro_entry_t* out) {
    return show(block, index, out);
}

int append_camera_metadata(camera_metadata_t* block, const camera_metadata_t* source) {
    // Compares with the room left instead of adding, as a 32-bit sum could wrap around. This needs
    // counts that don't exceed their capacities.
    if (!block || !source || source->entryCount > block->entryCapacity - block->entryCount ||
        source->dataUsed > block->dataCapacity - block->dataUsed) {
        return kError;
    }
    const auto added = entriesOf(source);
    const uint32_t first = block->entryCount, shift = block->dataUsed;
    // An empty block takes over the source's flags, so a copy of a sorted block stays sorted.
    // Otherwise the joined entries may be out of order.
    block->flags = first ? block->flags & ~kSorted : source->flags;
    if (block->vendorId == kNoVendor) block->vendorId = source->vendorId;
    std::memcpy(dataOf(block) + shift, dataOf(source), source->dataUsed);
    block->dataUsed += source->dataUsed;
    block->entryCount += added.size();
    std::ranges::copy(added, entriesOf(block).begin() + first);
    for (Entry& entry : entriesOf(block).subspan(first)) {
        // Offsets count from the start of the data area: with 24 bytes used before, a value at 8
        // in the source is now at 32. Values inside entries have no offset to shift.
        if (storedBytes(entry)) entry.offset += shift;
    }
    return 0;
}

int add_camera_metadata_entry(camera_metadata_t* block, uint32_t tag, const void* data, size_t count) {
    const int type = standin::typeOfTag(tag);
    if (!block || type < 0 || count > UINT32_MAX || (count && !data)) return kError;
    const uint64_t bytes = storedBytes(type, count);
    if (block->entryCount == block->entryCapacity || bytes > block->dataCapacity - block->dataUsed) return kError;
    // Takes the first unused entry, which lies just past the span, hence the raw pointer. An entry
    // with the same tag isn't looked for, so duplicates can arise.
    Entry& entry = entriesOf(block).data()[block->entryCount++];
    entry = {};
    entry.tag = tag;
    entry.type = type;
    entry.count = count;
    if (bytes) entry.offset = block->dataUsed;
    block->dataUsed += bytes;
    block->flags &= ~kSorted;
    writeValue(block, entry, data);
    return 0;
}

int update_camera_metadata_entry(camera_metadata_t* block, size_t index, const void* data, size_t count,
                                 camera_metadata_entry_t* out) {
    if (!block || index >= block->entryCount || count > UINT32_MAX || (count && !data)) return kError;
    Entry& entry = entriesOf(block)[index];
    // The entry keeps its type, so the count alone decides the new size. If the slot stays equally
    // large, as from 12 to 16 bytes, the value is overwritten in place.
    const uint64_t before = storedBytes(entry), after = storedBytes(entry.type, count);
    if (before != after) {
        // Checked before anything moves, so a refused update leaves the block as it was.
        if (block->dataUsed - before + after > block->dataCapacity) return kError;
        closeGap(block, entry);
        if (after) entry.offset = block->dataUsed;
        block->dataUsed += after;
    }
    // Set only now, because closing the gap needs the old count, while writing the value needs the
    // new one.
    entry.count = count;
    writeValue(block, entry, data);
    return out ? show(block, index, out) : 0;
}

int delete_camera_metadata_entry(camera_metadata_t* block, size_t index) {
    if (!block || index >= block->entryCount) return kError;
    const auto entries = entriesOf(block);
    // Must precede the removal, as it reads the entry's offset and size. The later entries then
    // move up in order, so a sorted block stays sorted.
    closeGap(block, entries[index]);
    std::ranges::copy(entries.subspan(index + 1), entries.begin() + index);
    --block->entryCount;
    return 0;
}

int sort_camera_metadata(camera_metadata_t* block) {
    if (!block) return kError;
    // Stable, so entries with equal tags keep their order and a lookup finds the same one as
    // before. Values stay where they are, since their offsets move along with the entries.
    std::ranges::stable_sort(entriesOf(block), {}, &Entry::tag);
    block->flags |= kSorted;
    return 0;
}

}  // extern "C"
