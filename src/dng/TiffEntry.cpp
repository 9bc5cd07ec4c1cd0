/*
 * Turns the fields of a TIFF directory into bytes and log text. A field is written in two steps:
 * writeTagInfo fills its 12 bytes in the directory, and writeData later writes what did not fit
 * there, at the offset that the first step named. getSize links the two, because directories work
 * out offsets from it before any data is written, so it must agree with what writeData puts out.
 * Typed reads of the stored numbers go through forceValidType.
 */
#include "dng/TiffEntry.h"

#include "dng/TiffIfd.h"

#include <pictral/VYNCoreLog.h>

#include <cstdio>

namespace android::vyn_img_utils {
namespace {

constexpr size_t kInline = 4;  // bytes that stand in the directory itself

// Rounds up to a multiple of 4: 5 gives 8, 4 stays 4 and 0 stays 0.
constexpr size_t aligned(size_t size) { return (size + 3) / 4 * 4; }

// The name of a number type in log lines, and the fields that it may hold.
struct Accepted {
    const char* name;
    std::initializer_list<TagType> types;
};
template <class T>
constexpr Accepted kAccepted{};
template <>
constexpr Accepted kAccepted<uint8_t>{"uint8_t", {TagType::BYTE, TagType::ASCII, TagType::UNDEFINED}};
template <>
constexpr Accepted kAccepted<int8_t>{"int8_t", {TagType::ASCII, TagType::SBYTE, TagType::UNDEFINED}};
template <>
constexpr Accepted kAccepted<uint16_t>{"uint16_t", {TagType::SHORT}};
template <>
constexpr Accepted kAccepted<int16_t>{"int16_t", {TagType::SSHORT}};
template <>
constexpr Accepted kAccepted<uint32_t>{"uint32_t", {TagType::LONG, TagType::RATIONAL}};
template <>
constexpr Accepted kAccepted<int32_t>{"int32_t", {TagType::SLONG, TagType::SRATIONAL}};
template <>
constexpr Accepted kAccepted<float>{"float", {TagType::FLOAT}};
template <>
constexpr Accepted kAccepted<double>{"double", {TagType::DOUBLE}};

// The first values of a field as text, each in its format; fractions take two numbers.
template <class T>
void appendValues(std::string& text, const TiffEntry& entry, const char* format) {
    constexpr uint32_t kShown = 256;
    const T* values = entry.getData<T>();
    if (!values) return;
    char value[64];
    for (uint32_t i = 0; i < std::min(entry.getCount(), kShown); ++i) {
        if (isRational(entry.getType()))
            snprintf(value, sizeof(value), format, values[2 * i], values[2 * i + 1]);
        else
            snprintf(value, sizeof(value), format, values[i]);
        // A zero character from %c ends the string at once, so the terminator of an ASCII field
        // adds nothing.
        text += value;
    }
    if (entry.getCount() > kShown) text += "...";
}

}  // namespace

// Returns the pointer it was given, or null, and converts nothing. A null pointer with a fitting
// type comes back unlogged; so the text of a TiffIfdEntry has nothing between its quotes.
template <class T>
const T* TiffEntry::forceValidType(TagType type, const T* values) {
    const Accepted& accepted = kAccepted<T>;
    if (std::find(accepted.types.begin(), accepted.types.end(), type) != accepted.types.end()) return values;
    VYN_LOG_PLATFORM(6, "TiffEntry", "%s: Value of type '%s' is not valid for tag with TIFF type %d.", __func__,
                     accepted.name, static_cast<int>(type));
    return nullptr;
}

std::string TiffEntry::toString() const {
    char head[64];
    snprintf(head, sizeof(head), "[id: %x, type: %d, count: %u, value: '", mTag, static_cast<int>(mType), mCount);
    std::string text = head;
    switch (mType) {
        case TagType::BYTE:
        case TagType::UNDEFINED:
            appendValues<uint8_t>(text, *this, "%u ");
            break;
        case TagType::ASCII:
            appendValues<uint8_t>(text, *this, "%c");
            break;
        case TagType::SHORT:
            appendValues<uint16_t>(text, *this, "%u ");
            break;
        case TagType::LONG:
            appendValues<uint32_t>(text, *this, "%u ");
            break;
        case TagType::RATIONAL:
            appendValues<uint32_t>(text, *this, "%u/%u ");
            break;
        case TagType::SBYTE:
            appendValues<int8_t>(text, *this, "%d ");
            break;
        case TagType::SSHORT:
            appendValues<int16_t>(text, *this, "%d ");
            break;
        case TagType::SLONG:
            appendValues<int32_t>(text, *this, "%d ");
            break;
        case TagType::SRATIONAL:
            appendValues<int32_t>(text, *this, "%d/%d ");
            break;
        case TagType::FLOAT:
            appendValues<float>(text, *this, "%f ");
            break;
        case TagType::DOUBLE:
            appendValues<double>(text, *this, "%f ");
            break;
        default:
            text += "unknown type ";
    }
    return text + "']";
}

int TiffEntry::writeHead(EndianOutput* out) const {
    const uint16_t numbers[] = {mTag, static_cast<uint16_t>(mType)};
    const int status = out->write(numbers, 0, 2);
    return status != 0 ? status : out->write(mCount);
}

// Zero means that the values stand in the directory. Three SHORT values take 6 bytes, so 8 are
// reserved; two take 4 and need none.
template <class T>
size_t TiffEntryImpl<T>::getSize() const {
    return bytes() > kInline ? aligned(bytes()) : 0;
}

// Serves both places: a single BYTE in the directory gets 3 zeros behind it, and 6 bytes of
// outside data get 2.
template <class T>
int TiffEntryImpl<T>::writeValues(EndianOutput* out) const {
    constexpr uint8_t kZeros[4]{};
    const int status = out->write(mValues.data(), 0, mValues.size());
    const size_t gap = aligned(bytes()) - bytes();
    return status != 0 || gap == 0 ? status : out->write(kZeros, 0, gap);
}

template <class T>
int TiffEntryImpl<T>::writeTagInfo(uint32_t offset, EndianOutput* out) const {
    if (const int status = writeHead(out); status != 0) return status;
    return bytes() > kInline ? out->write(offset) : writeValues(out);
}

// The offset is not needed, as plain numbers refer to no position. An entry with its own byte
// order switches the output to it, and the file's order is put back even when the write fails,
// since later entries depend on it.
template <class T>
int TiffEntryImpl<T>::writeData(uint32_t, EndianOutput* out) const {
    const Endianness file = out->getEndianness();
    if (getEndianness() != Endianness::UNDEFINED) out->setEndianness(getEndianness());
    const int status = writeValues(out);
    out->setEndianness(file);
    return status;
}

// The bodies stand in this file, so a number type used from other files has to be listed here.
template class TiffEntryImpl<uint8_t>;
template class TiffEntryImpl<uint16_t>;
template class TiffEntryImpl<uint32_t>;
template class TiffEntryImpl<int32_t>;
template class TiffEntryImpl<float>;
template class TiffEntryImpl<double>;
template const uint8_t* TiffEntry::forceValidType(TagType, const uint8_t*);
template const uint16_t* TiffEntry::forceValidType(TagType, const uint16_t*);
template const uint32_t* TiffEntry::forceValidType(TagType, const uint32_t*);
template const int32_t* TiffEntry::forceValidType(TagType, const int32_t*);
template const float* TiffEntry::forceValidType(TagType, const float*);
template const double* TiffEntry::forceValidType(TagType, const double*);

// ---- directories as values

size_t TiffIfdEntry::getSize() const {
    // Two directories of 20 and 32 bytes give 8 + 20 + 32 = 60; a single one of 20 has no table
    // and gives 20.
    size_t size = tableSize();
    for (const auto& ifd : mIfds) size += ifd->getSize();
    return aligned(size);
}

// An offset even for one directory: it then leads straight to that directory, otherwise to the
// table.
int TiffIfdEntry::writeTagInfo(uint32_t offset, EndianOutput* out) const {
    const int status = writeHead(out);
    return status != 0 ? status : out->write(offset);
}

// The offset must be where the output stands, because the directories derive absolute positions
// from it. At 100, directories of 20 and 32 bytes follow a table of 8 that holds 108 and 128.
int TiffIfdEntry::writeData(uint32_t offset, EndianOutput* out) const {
    std::vector<uint32_t> offsets;
    uint32_t next = offset + tableSize();
    for (const auto& ifd : mIfds) {
        offsets.push_back(next);
        next += static_cast<uint32_t>(ifd->getSize());
    }
    int status = tableSize() > 0 ? out->write(offsets.data(), 0, offsets.size()) : 0;
    for (size_t i = 0; i < mIfds.size() && status == 0; ++i) status = mIfds[i]->writeData(offsets[i], out);
    return status;
}

}  // namespace android::vyn_img_utils
