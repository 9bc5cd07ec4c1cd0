/*
 * Gathers the fields of one TIFF directory in memory and appends them to a file as count,
 * twelve-byte entries, link and large values. The map sorts the fields by tag, the order TIFF
 * demands. size() and write() both rely on outside() for the room of large values, so a change to
 * one layout has to reach the other.
 */
#include "dng/TiffFile.h"

namespace dng {
namespace {

constexpr size_t kInField = 4;

size_t outside(size_t bytes) { return bytes > kInField ? (bytes + 1) / 2 * 2 : 0; }

template <class T>
void append(std::vector<uint8_t>& file, T value) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
    file.insert(file.end(), bytes, bytes + sizeof(T));
}

}  // namespace

void Directory::set(uint16_t tag, int type, size_t count, const void* values, size_t bytes) {
    if (count == 0) return;
    const auto* first = static_cast<const uint8_t*>(values);
    mFields[tag] = {static_cast<uint16_t>(type), static_cast<uint32_t>(count), {first, first + bytes}};
}

size_t Directory::size() const {
    size_t size = 2 + 12 * mFields.size() + 4;
    for (const auto& [tag, field] : mFields) size += outside(field.bytes.size());
    return size;
}

void Directory::write(std::vector<uint8_t>& file) const {
    // Offsets count from the start of the vector, so it has to hold the file from its first byte:
    // behind 8 bytes, two fields put their values at 8 + 2 + 24 + 4 = 38.
    size_t data = file.size() + 2 + 12 * mFields.size() + 4;
    append(file, static_cast<uint16_t>(mFields.size()));
    for (const auto& [tag, field] : mFields) {
        append(file, tag);
        append(file, field.type);
        append(file, field.count);
        if (outside(field.bytes.size()) > 0) {
            append(file, static_cast<uint32_t>(data));
            data += outside(field.bytes.size());
        } else {
            file.insert(file.end(), field.bytes.begin(), field.bytes.end());
            file.resize(file.size() + kInField - field.bytes.size());
        }
    }
    append(file, uint32_t{0});  // no next one
    for (const auto& [tag, field] : mFields) {
        if (outside(field.bytes.size()) == 0) continue;
        file.insert(file.end(), field.bytes.begin(), field.bytes.end());
        file.resize(file.size() + field.bytes.size() % 2);
    }
}

}  // namespace dng
