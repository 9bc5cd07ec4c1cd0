#pragma once

#include "dng/ByteOutput.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace android::vyn_img_utils {

enum class TagType : uint16_t {
    BYTE = 1,
    ASCII,
    SHORT,
    LONG,
    RATIONAL,
    SBYTE,
    UNDEFINED,
    SSHORT,
    SLONG,
    SRATIONAL,
    FLOAT,
    DOUBLE
};
inline bool isRational(TagType type) { return type == TagType::RATIONAL || type == TagType::SRATIONAL; }

class TiffIfd;

// One field of a directory. It never changes, so directories and callers share it.
class TiffEntry {
public:
    TiffEntry(uint16_t tag, TagType type, uint32_t count, Endianness order)
        : mTag(tag), mType(type), mCount(count), mOrder(order) {}
    virtual ~TiffEntry() = default;
    TiffEntry(const TiffEntry&) = delete;
    TiffEntry& operator=(const TiffEntry&) = delete;

    uint16_t getTag() const { return mTag; }
    TagType getType() const { return mType; }
    uint32_t getCount() const { return mCount; }         // of values; a fraction counts once
    Endianness getEndianness() const { return mOrder; }  // UNDEFINED: the file's
    std::string toString() const;

    virtual size_t getSize() const = 0;                                      // of the data outside the directory
    virtual int writeTagInfo(uint32_t offset, EndianOutput* out) const = 0;  // 12 bytes; the data stands at the offset
    virtual int writeData(uint32_t offset, EndianOutput* out) const = 0;

    // The values, if a field of this type may be stored in numbers of type T; else null.
    template <class T>
    static const T* forceValidType(TagType type, const T* values);
    template <class T>
    const T* getData() const {
        return forceValidType<T>(mType, static_cast<const T*>(getDataHelper()));
    }
    template <class T>
    T getFirst() const {  // 0 when the values are no T
        const T* values = getData<T>();
        return values ? *values : T{};
    }

protected:
    virtual const void* getDataHelper() const = 0;  // null when the values are no numbers
    int writeHead(EndianOutput* out) const;         // tag, type and count

private:
    const uint16_t mTag;
    const TagType mType;
    const uint32_t mCount;
    const Endianness mOrder;
};

// Fractions have two numbers for each value, the numerator first.
template <class T>
class TiffEntryImpl final : public TiffEntry {
public:
    TiffEntryImpl(uint16_t tag, TagType type, uint32_t count, Endianness order, const T* values)
        : TiffEntry(tag, type, count, order), mValues(values, values + size_t{count} * (isRational(type) ? 2 : 1)) {}

    size_t getSize() const override;
    int writeTagInfo(uint32_t offset, EndianOutput* out) const override;
    int writeData(uint32_t offset, EndianOutput* out) const override;

protected:
    const void* getDataHelper() const override { return mValues.data(); }

private:
    size_t bytes() const { return mValues.size() * sizeof(T); }
    int writeValues(EndianOutput* out) const;  // and zeros up to a multiple of 4 bytes

    const std::vector<T> mValues;
};

// A field whose values are directories. They are written with its data, behind a table of their offsets when there is
// more than one.
class TiffIfdEntry final : public TiffEntry {
public:
    using Ifds = std::vector<std::shared_ptr<TiffIfd>>;

    TiffIfdEntry(uint16_t tag, Ifds ifds)
        : TiffEntry(tag, TagType::LONG, static_cast<uint32_t>(ifds.size()), Endianness::UNDEFINED),
          mIfds(std::move(ifds)) {}

    const Ifds& getIfds() const { return mIfds; }
    size_t getSize() const override;
    int writeTagInfo(uint32_t offset, EndianOutput* out) const override;
    int writeData(uint32_t offset, EndianOutput* out) const override;

protected:
    const void* getDataHelper() const override { return nullptr; }

private:
    uint32_t tableSize() const { return mIfds.size() > 1 ? static_cast<uint32_t>(4 * mIfds.size()) : 0; }

    const Ifds mIfds;
};

}  // namespace android::vyn_img_utils
