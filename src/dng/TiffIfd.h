#pragma once

#include "dng/TiffEntry.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string>

namespace android::vyn_img_utils {

// A directory of a TIFF file: its fields by tag, and the strips of its image.
class TiffIfd {
public:
    explicit TiffIfd(uint32_t id) : mId(id) {}
    TiffIfd(const TiffIfd&) = delete;
    TiffIfd& operator=(const TiffIfd&) = delete;

    uint32_t getId() const { return mId; }
    void setNextIfd(std::shared_ptr<TiffIfd> next) { mNext = std::move(next); }
    const std::shared_ptr<TiffIfd>& getNextIfd() const { return mNext; }

    int addEntry(std::shared_ptr<const TiffEntry> entry);           // replaces one with its tag
    std::shared_ptr<const TiffEntry> getEntry(uint16_t tag) const;  // logged, and null, when there is none
    bool hasEntry(uint16_t tag) const { return mEntries.count(tag) != 0; }
    int removeEntry(uint16_t tag);  // its former position, or a negative number

    size_t getSize() const;  // with the data of the fields and the directories among it
    int writeData(uint32_t offset, EndianOutput* out) const;
    uint32_t checkAndGetOffset(uint32_t offset) const;  // where the data of the fields begins; 0: nowhere

    // Strips of about 8 KiB by the size of the image. Their offsets are set once it is known where the pixels go.
    int validateAndSetStripTags();
    bool uninitializedOffsets() const { return mHasStrips; }
    int setStripOffset(uint32_t offset);
    uint32_t getStripSize() const;  // of all strips

    std::string toString() const;
    void log() const;

private:
    template <class T>
    bool readImageTag(uint16_t tag, T& value) const;
    std::string headText() const;
    std::string endText() const;

    const uint32_t mId;
    std::map<uint16_t, std::shared_ptr<const TiffEntry>> mEntries;
    std::shared_ptr<TiffIfd> mNext;
    bool mHasStrips = false;
};

}  // namespace android::vyn_img_utils
