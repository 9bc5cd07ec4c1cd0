#pragma once

#include "dng/TiffIfd.h"
#include "dng/TiffTags.h"

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <utility>
#include <vector>

namespace android::vyn_img_utils {

// What a directory hangs from in its parent.
enum class SubIfdType : uint32_t { SUBIFD, GPSINFO, EXIF };

// The directories of one TIFF file, each under a number of the caller's choice, and the file that they make: the main
// chain in the order of addIfd, the other directories within their parents, then the pixels by directory number.
// Results are 0 or a negative status; a failure leaves the directories as they were.
class TiffWriter {
public:
    static constexpr int NO_SUCH_TAG = -75, NO_SUCH_IFD = -2, BAD_TYPE = INT32_MIN + 1;

    // Knows the fields of these tables, which must outlive it.
    explicit TiffWriter(std::vector<TagTable> tables = {kDngTags}) : mTables(std::move(tables)) {}

    // What the tables say of a field; 0, null and false without a definition.
    TagType getDefaultType(uint16_t tag) const;
    uint32_t getDefaultCount(uint16_t tag) const;  // 0 also for any
    const char* getTagName(uint16_t tag) const;
    bool checkIfDefined(uint16_t tag) const { return lookupDefinition(tag) != nullptr; }

    bool hasIfd(uint32_t ifd) const { return mIfds.count(ifd) != 0; }
    int addIfd(uint32_t ifd);
    int addSubIfd(uint32_t parent, uint32_t ifd, SubIfdType type);
    int addStrip(uint32_t ifd);  // strips for the image that the directory describes

    // Copies the count values (fractions: pairs), which must be what the tag's definition wants. Replaces an entry of
    // the tag.
    template <class T>
    int addEntry(uint16_t tag, uint32_t count, const T* values, uint32_t ifd);
    template <class T>
    int buildEntry(uint16_t tag, uint32_t count, const T* values, std::shared_ptr<const TiffEntry>& entry) const;
    int buildEntry(uint16_t tag, TiffIfdEntry::Ifds ifds, std::shared_ptr<const TiffEntry>& entry) const;
    int addEntry(std::shared_ptr<const TiffEntry> entry, uint32_t ifd);
    std::shared_ptr<const TiffEntry> getEntry(uint16_t tag, uint32_t ifd) const;
    int removeEntry(uint16_t tag, uint32_t ifd);  // its former position, or a negative number

    uint32_t getTotalSize() const;                      // without the pixels
    uint64_t getFileSize() const { return mFileSize; }  // of what was written last
    // Needs one source for each directory with strips, in any order. Neither opens nor closes the output; what a failed
    // write leaves there is no file.
    int write(Output* output, std::span<const StripSource* const> sources, Endianness order);
    int write(Output* output, Endianness order) const;  // without pixels

    void log() const;

private:
    using IfdRef = std::shared_ptr<TiffIfd>;

    const TagDefinition* lookupDefinition(uint16_t tag) const { return findTag(tag, mTables); }
    int checkCount(uint16_t tag, uint32_t count, const TagDefinition*& definition) const;
    IfdRef findIfd(uint32_t ifd) const;
    IfdRef findLastIfd() const;
    int layOutStrips(std::span<const StripSource* const> sources);
    int writeDirectories(EndianOutput& out) const;
    int writeStrips(EndianOutput& out, std::span<const StripSource* const> sources) const;

    const std::vector<TagTable> mTables;
    IfdRef mFirst;
    std::map<uint32_t, IfdRef> mIfds;  // all of them
    uint64_t mFileSize = 0;
};

}  // namespace android::vyn_img_utils
