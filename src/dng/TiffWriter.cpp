/*
 * Defines the table of known tags, collects directories and their fields, and writes them as a
 * file. mIfds finds a directory by its id, top-level or nested, while the chain from mFirst holds
 * the top-level ones in file order; nested ones hang on a field of their parent. Fields built from
 * numbers pass through buildEntry, which checks them against the table. When pixels are written
 * too, the order is fixed: layOutStrips sets the strip offsets, writeDirectories stores them, and
 * writeStrips puts the pixels there.
 */
#include "dng/TiffWriter.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <iterator>

#define WRITER_LOGE(format, ...) VYN_LOG_PLATFORM(6, "TiffWriter", format, __VA_ARGS__)

namespace android::vyn_img_utils {
namespace {

// Two bytes for the byte order, two for the number 42 and four for the offset of the first
// directory.
constexpr uint32_t kHeaderSize = 8;

// The same list also makes the enum in TiffTags.h, so tag numbers and table cannot drift apart. A
// BIG_TIFF_TAG carries a byte order that buildEntry hands on to the field.
constexpr TagDefinition kTags[] = {
#define TIFF_TAG(id, name, type, count) {id, #name, TagType::type, count, Endianness::UNDEFINED},
#define BIG_TIFF_TAG(id, name, type, count) {id, #name, TagType::type, count, Endianness::BIG},
#include "dng/TiffTags.def"
#undef TIFF_TAG
#undef BIG_TIFF_TAG
};

}  // namespace

const TagTable kDngTags = kTags;

// A tag in an earlier table hides the same number in a later one. The result points into the
// table, which therefore has to outlive it.
const TagDefinition* findTag(uint16_t id, std::span<const TagTable> tables) {
    for (const TagTable& table : tables)
        for (const TagDefinition& tag : table)
            if (tag.id == id) return &tag;
    WRITER_LOGE("%s: No definition exists for tag with id %x.", "lookupDefinition", id);
    return nullptr;
}

TagType TiffWriter::getDefaultType(uint16_t tag) const {
    if (const TagDefinition* const definition = lookupDefinition(tag)) return definition->type;
    WRITER_LOGE("%s: Could not find definition for tag %x", __func__, tag);
    return TagType{};
}

// 0 has two meanings here: the tag is unknown, or its count is free. The log line tells them
// apart.
uint32_t TiffWriter::getDefaultCount(uint16_t tag) const {
    if (const TagDefinition* const definition = lookupDefinition(tag)) return definition->fixedCount;
    WRITER_LOGE("%s: Could not find definition for tag %x", __func__, tag);
    return 0;
}

const char* TiffWriter::getTagName(uint16_t tag) const {
    const TagDefinition* const definition = lookupDefinition(tag);
    return definition ? definition->name : nullptr;
}

// ---- directories

TiffWriter::IfdRef TiffWriter::findIfd(uint32_t ifd) const {
    const auto found = mIfds.find(ifd);
    return found == mIfds.end() ? nullptr : found->second;
}

TiffWriter::IfdRef TiffWriter::findLastIfd() const {
    IfdRef last = mFirst;
    while (last && last->getNextIfd()) last = last->getNextIfd();
    return last;
}

int TiffWriter::addIfd(uint32_t ifd) {
    if (hasIfd(ifd)) {
        WRITER_LOGE("%s: Ifd with ID 0x%x already exists.", __func__, ifd);
        return BAD_VALUE;
    }
    // Registered twice: in the chain, whose order becomes the order in the file, and by id.
    const auto added = std::make_shared<TiffIfd>(ifd);
    if (const IfdRef last = findLastIfd())
        last->setNextIfd(added);
    else
        mFirst = added;
    mIfds[ifd] = added;
    return 0;
}

int TiffWriter::addSubIfd(uint32_t parent, uint32_t ifd, SubIfdType type) {
    // Indexed by the value of SubIfdType, so the order has to match that enum.
    constexpr uint16_t kLinks[] = {tag::SubIfds, tag::GPSInfo, tag::EXIF};
    if (hasIfd(ifd)) {
        WRITER_LOGE("%s: Ifd with ID 0x%x already exists.", __func__, ifd);
        return BAD_VALUE;
    }
    const IfdRef from = findIfd(parent);
    if (!from) {
        WRITER_LOGE("%s: Parent IFD with ID 0x%x does not exist.", __func__, parent);
        return BAD_VALUE;
    }
    if (static_cast<size_t>(type) >= std::size(kLinks)) {
        WRITER_LOGE("%s: Unknown SubIFD type %d.", __func__, static_cast<int>(type));
        return BAD_VALUE;
    }
    const uint16_t link = kLinks[static_cast<size_t>(type)];
    TiffIfdEntry::Ifds ifds;
    if (from->hasEntry(link)) {
        // The cast yields null when the tag holds plain numbers, which are then kept instead of
        // being replaced. For the kinds other than GPSINFO, a fixed count in the table limits the
        // number of directories when buildEntry checks it.
        const auto present = std::dynamic_pointer_cast<const TiffIfdEntry>(from->getEntry(link));
        if (!present || type == SubIfdType::GPSINFO) {
            WRITER_LOGE("%s: Cannot add GPSInfo SubIFD to IFD %u, one already exists.", __func__, parent);
            return BAD_VALUE;
        }
        // Entries do not change, so a further directory means copying the list, extending it and
        // replacing the whole entry.
        ifds = present->getIfds();
    }
    const auto added = std::make_shared<TiffIfd>(ifd);
    ifds.push_back(added);
    std::shared_ptr<const TiffEntry> entry;
    if (buildEntry(link, std::move(ifds), entry) != 0) {
        WRITER_LOGE("%s: Failed to build SubIfd entry in IFD 0x%x.", __func__, parent);
        return BAD_VALUE;
    }
    if (from->addEntry(std::move(entry)) != 0) {
        WRITER_LOGE("%s: Failed to add SubIfd entry in IFD 0x%x.", __func__, parent);
        return BAD_VALUE;
    }
    // Comes last, so that a failure above leaves no id without a place in its parent.
    mIfds[ifd] = added;
    return 0;
}

// The directory needs its width, height, samples per pixel and bits per sample before this call.
int TiffWriter::addStrip(uint32_t ifd) {
    if (const IfdRef found = findIfd(ifd)) return found->validateAndSetStripTags();
    WRITER_LOGE("%s: Ifd %u doesn't exist, cannot add strip entries.", __func__, ifd);
    return BAD_VALUE;
}

// ---- entries

int TiffWriter::checkCount(uint16_t tag, uint32_t count, const TagDefinition*& definition) const {
    definition = lookupDefinition(tag);
    if (!definition) {
        WRITER_LOGE("%s: No such tag exists for id %x.", "buildEntry", tag);
        return NO_SUCH_TAG;
    }
    // Without a value the entry would be shorter than its place in the directory.
    if (count == 0 || (definition->fixedCount != 0 && definition->fixedCount != count)) {
        WRITER_LOGE("%s: Invalid count %d for tag %x (expects %d).", "buildEntry", count, tag, definition->fixedCount);
        return BAD_VALUE;
    }
    return 0;
}

int TiffWriter::buildEntry(uint16_t tag, TiffIfdEntry::Ifds ifds, std::shared_ptr<const TiffEntry>& entry) const {
    const TagDefinition* definition;
    if (const int status = checkCount(tag, static_cast<uint32_t>(ifds.size()), definition); status != 0) return status;
    if (definition->type != TagType::LONG) {
        WRITER_LOGE("%s: Invalid type used for tag value for tag %x.", __func__, tag);
        return BAD_TYPE;
    }
    entry = std::make_shared<TiffIfdEntry>(tag, std::move(ifds));
    return 0;
}

template <class T>
int TiffWriter::buildEntry(uint16_t tag, uint32_t count, const T* values,
                           std::shared_ptr<const TiffEntry>& entry) const {
    const TagDefinition* definition;
    if (const int status = checkCount(tag, count, definition); status != 0) return status;
    // Also refuses a null pointer, before the constructor below copies from it. The count is in
    // values: 3 fractions need 6 numbers.
    if (!TiffEntry::forceValidType(definition->type, values)) {
        WRITER_LOGE("%s: Invalid type used for tag value for tag %x.", __func__, tag);
        return BAD_TYPE;
    }
    entry = std::make_shared<TiffEntryImpl<T>>(tag, definition->type, count, definition->fixedEndian, values);
    return 0;
}

template <class T>
int TiffWriter::addEntry(uint16_t tag, uint32_t count, const T* values, uint32_t ifd) {
    std::shared_ptr<const TiffEntry> entry;
    if (const int status = buildEntry(tag, count, values, entry); status != 0) {
        WRITER_LOGE("%s: Could not build entry for tag %x.", __func__, tag);
        return status;
    }
    return addEntry(std::move(entry), ifd);
}

template int TiffWriter::addEntry(uint16_t, uint32_t, const uint8_t*, uint32_t);
template int TiffWriter::addEntry(uint16_t, uint32_t, const uint16_t*, uint32_t);
template int TiffWriter::addEntry(uint16_t, uint32_t, const uint32_t*, uint32_t);
template int TiffWriter::addEntry(uint16_t, uint32_t, const int32_t*, uint32_t);
template int TiffWriter::addEntry(uint16_t, uint32_t, const float*, uint32_t);
template int TiffWriter::addEntry(uint16_t, uint32_t, const double*, uint32_t);

// A ready-made entry is checked only for a known tag, so its type and count are up to the caller.
int TiffWriter::addEntry(std::shared_ptr<const TiffEntry> entry, uint32_t ifd) {
    if (!checkIfDefined(entry->getTag())) {
        WRITER_LOGE("%s: No definition exists for tag 0x%x.", __func__, entry->getTag());
        return NO_SUCH_TAG;
    }
    if (const IfdRef found = findIfd(ifd)) return found->addEntry(std::move(entry));
    WRITER_LOGE("%s: No IFD %u exists.", __func__, ifd);
    return NO_SUCH_IFD;
}

std::shared_ptr<const TiffEntry> TiffWriter::getEntry(uint16_t tag, uint32_t ifd) const {
    if (const IfdRef found = findIfd(ifd)) return found->getEntry(tag);
    WRITER_LOGE("%s: No IFD %d set for this writer.", __func__, ifd);
    return nullptr;
}

int TiffWriter::removeEntry(uint16_t tag, uint32_t ifd) {
    const IfdRef found = findIfd(ifd);
    // -1 stands for a missing directory as well as for a missing field.
    return found ? found->removeEntry(tag) : -1;
}

// ---- the file

uint32_t TiffWriter::getTotalSize() const {
    // Walks the chain rather than mIfds, because the size of a parent already contains its nested
    // directories. The sum is a multiple of 4, so the first strip is aligned.
    size_t size = kHeaderSize;
    for (IfdRef ifd = mFirst; ifd; ifd = ifd->getNextIfd()) size += ifd->getSize();
    return static_cast<uint32_t>(size);
}

int TiffWriter::writeDirectories(EndianOutput& out) const {
    constexpr uint16_t kBigEndian = 0x4D4D, kLittleEndian = 0x4949, kMagic = 42;
    // Both marks consist of two equal bytes and read the same in either order; the 42 behind them
    // is written in the file's order.
    const uint16_t head[] = {out.getEndianness() == Endianness::BIG ? kBigEndian : kLittleEndian, kMagic};
    int status = out.write(head, 0, 2);
    if (status == 0) status = out.write(kHeaderSize);
    uint32_t offset = kHeaderSize;
    for (IfdRef ifd = mFirst; ifd && status == 0; ifd = ifd->getNextIfd()) {
        status = ifd->writeData(offset, &out);
        // Has to advance just as TiffIfd::writeData reckons its link to the next directory.
        offset += static_cast<uint32_t>(ifd->getSize());
    }
    return status;
}

// The pixels of each directory begin at a multiple of 4.
int TiffWriter::layOutStrips(std::span<const StripSource* const> sources) {
    // 64 bits, so that the check against UINT32_MAX sees the true sum. It can be taken before the
    // loop, because setStripOffset replaces a field by one of equal length.
    uint64_t end = getTotalSize();
    size_t count = 0;
    for (const auto& [id, ifd] : mIfds) {
        if (!ifd->uninitializedOffsets()) continue;
        const uint32_t size = ifd->getStripSize();
        if (end + size > UINT32_MAX || ifd->setStripOffset(static_cast<uint32_t>(end)) != 0) {
            WRITER_LOGE("%s: Could not set strip offsets.", "write");
            return BAD_VALUE;
        }
        // From 1000, a size of 15001 ends at 16001, and the next pixels begin at 16004.
        end = (end + size + 3) / 4 * 4;
        ++count;
    }
    mFileSize = end;
    if (count == sources.size()) return 0;
    WRITER_LOGE("%s: Mismatch between number of IFDs with uninitialized strips (%zu) and sources (%zu).", "write",
                count, sources.size());
    return BAD_VALUE;
}

int TiffWriter::writeStrips(EndianOutput& out, std::span<const StripSource* const> sources) const {
    constexpr uint8_t kZeros[4]{};
    // Has to visit the directories in the same order as layOutStrips, or the pixels would miss
    // their offsets.
    for (const auto& [id, ifd] : mIfds) {
        if (!ifd->uninitializedOffsets()) continue;
        const auto source = std::find_if(sources.begin(), sources.end(),
                                         [wanted = id](const StripSource* each) { return each->getIfd() == wanted; });
        if (source == sources.end()) {
            WRITER_LOGE("%s: No stream for byte strips for IFD %u", "write", id);
            return BAD_VALUE;
        }
        const uint32_t size = ifd->getStripSize();
        // The source has to write exactly this many bytes, as the later offsets count on it.
        if (const int status = (*source)->writeToStream(out, size); status != 0) {
            WRITER_LOGE("%s: Could not write to stream, received %d.", "write", status);
            return status;
        }
        // A size of 15001 gets 3 zeros, one of 15000 none.
        if (const int status = out.write(kZeros, 0, (4 - size % 4) % 4); status != 0) return status;
    }
    return 0;
}

int TiffWriter::write(Output* output, std::span<const StripSource* const> sources, Endianness order) {
    EndianOutput out(output, order);
    if (!mFirst) {
        WRITER_LOGE("%s: Tiff header is empty.", __func__);
        return BAD_VALUE;
    }
    // The number of sources is checked before the directories are written, but a source for the
    // wrong id is noticed only in writeStrips, after them.
    int status = layOutStrips(sources);
    if (status == 0) status = writeDirectories(out);
    return status != 0 ? status : writeStrips(out, sources);
}

int TiffWriter::write(Output* output, Endianness order) const {
    EndianOutput out(output, order);
    // Strip offsets go out as they stand: zeros after addStrip, unless a write with sources has
    // set them.
    if (mFirst) return writeDirectories(out);
    WRITER_LOGE("%s: Tiff header is empty.", __func__);
    return BAD_VALUE;
}

void TiffWriter::log() const {
    VYN_LOG_PLATFORM(4, "TiffWriter", "%s: TiffWriter:", __func__);
    for (const auto& [id, ifd] : mIfds) ifd->log();
}

}  // namespace android::vyn_img_utils
