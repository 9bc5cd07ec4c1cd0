/*
 * Keeps the fields of one directory, writes them, and plans the strips of its image. Writing rests
 * on predicted sizes: checkAndGetOffset and getSize give the positions that writeData stores in
 * the fields and in the link to the next directory before the data itself follows. Strips take two
 * calls, validateAndSetStripTags for their sizes and setStripOffset for their positions. Both
 * store their results as ordinary fields, which getStripSize and writeData then read.
 */
#include "dng/TiffIfd.h"

#include "dng/TiffTags.h"

#include <pictral/VYNCoreLog.h>

#include <iterator>
#include <numeric>

#define IFD_LOG(priority, format, ...) VYN_LOG_PLATFORM(priority, "TiffIfd", format, __VA_ARGS__)
#define IFD_LOGE(format, ...) IFD_LOG(6, format, __VA_ARGS__)
#define IFD_LOGW(format, ...) IFD_LOG(5, format, __VA_ARGS__)

namespace android::vyn_img_utils {
namespace {

constexpr int kTooMany = -75;
constexpr size_t kMostEntries = 65'535;
constexpr uint32_t kUsualStrip = 8192, kLongestStrip = 65'536;

// The entry copies the numbers, so a temporary vector may be passed.
std::shared_ptr<const TiffEntry> longs(uint16_t tag, const std::vector<uint32_t>& values) {
    return std::make_shared<TiffEntryImpl<uint32_t>>(tag, TagType::LONG, static_cast<uint32_t>(values.size()),
                                                     Endianness::UNDEFINED, values.data());
}

}  // namespace

int TiffIfd::addEntry(std::shared_ptr<const TiffEntry> entry) {
    const uint16_t tag = entry->getTag();
    if (mEntries.size() >= kMostEntries) {
        IFD_LOGW("%s: Failed to add entry for tag 0x%x to IFD %u, too many entries in IFD!", __func__, tag, mId);
        return kTooMany;
    }
    // The map keeps the tags ascending, the order in which TIFF wants the fields written.
    mEntries[tag] = std::move(entry);
    return 0;
}

std::shared_ptr<const TiffEntry> TiffIfd::getEntry(uint16_t tag) const {
    const auto found = mEntries.find(tag);
    if (found != mEntries.end()) return found->second;
    IFD_LOGW("%s: No entry for tag 0x%x in ifd %u.", __func__, tag, mId);
    return nullptr;
}

int TiffIfd::removeEntry(uint16_t tag) {
    const auto found = mEntries.find(tag);
    if (found == mEntries.end()) return -1;
    // Taken before the erase, which makes the iterator invalid. Removing the third field gives 2.
    const auto position = std::distance(mEntries.begin(), found);
    mEntries.erase(found);
    return static_cast<int>(position);
}

// Three fields at offset 8 take 2 + 3 * 12 + 4 + 2 = 44 bytes, so their data begins at 52. Zero
// can stand for failure because the file's header is there.
uint32_t TiffIfd::checkAndGetOffset(uint32_t offset) const {
    const size_t count = mEntries.size();
    if (count > kMostEntries)
        IFD_LOGW("%s: Could not calculate IFD offsets, IFD %u contains too many entries.", __func__, mId);
    else if (count == 0)
        IFD_LOGW("%s: Could not calculate IFD offsets, IFD %u contains no entries.", __func__, mId);
    else if (offset == 0)
        IFD_LOGW("%s: Could not calculate IFD offsets, IFD %u had a bad initial offset.", __func__, mId);
    else
        return offset + static_cast<uint32_t>(12 * count + 8);
    return 0;
}

size_t TiffIfd::getSize() const {
    // Must stay equal to what writeData puts out, since the position of the next directory is
    // derived from it. Fields whose values fit in the directory add nothing to their 12 bytes.
    return std::accumulate(mEntries.begin(), mEntries.end(), 12 * mEntries.size() + 8,
                           [](size_t size, const auto& entry) { return size + entry.second->getSize(); });
}

// The count, 12 bytes for each field, the offset of the next directory, two zero bytes, and the data of the fields.
int TiffIfd::writeData(uint32_t offset, EndianOutput* out) const {
    uint32_t dataOffset = checkAndGetOffset(offset);
    if (dataOffset == 0) return BAD_VALUE;
    int status = out->write(static_cast<uint16_t>(mEntries.size()));
    for (const auto& [tag, entry] : mEntries) {
        if (status != 0) return status;
        // Still a prediction: the data follows in the second loop, in the same map order, so the
        // running sum of getSize leads to the right places.
        status = entry->writeTagInfo(dataOffset, out);
        dataOffset += static_cast<uint32_t>(entry->getSize());
    }
    // The next directory follows the data of this one; 0 ends the chain.
    if (status == 0) status = out->write(mNext ? offset + static_cast<uint32_t>(getSize()) : 0u);
    if (status == 0) status = out->write(uint16_t{0});
    if (status != 0) return status;

    for (const auto& [tag, entry] : mEntries) {
        const size_t size = entry->getSize();
        if (size == 0) continue;
        // Directories among the values need their real position in the output. A size that differs
        // from the prediction is logged but does not stop the writing.
        const uint32_t start = out->getCurrentOffset();
        if (status = entry->writeData(start, out); status != 0) return status;
        const size_t written = out->getCurrentOffset() - start;
        if (written != size) IFD_LOGW("Sizes do not match for tag %x. Expected %zu, received %zu", tag, size, written);
    }
    return 0;
}

// ---- strips

template <class T>
bool TiffIfd::readImageTag(uint16_t tag, T& value) const {
    const auto found = mEntries.find(tag);
    if (found == mEntries.end()) {
        IFD_LOGE("%s: IFD %u doesn't have a %s tag set", "validateAndSetStripTags", mId, findTag(tag)->name);
        return false;
    }
    value = found->second->getFirst<T>();
    return true;
}

int TiffIfd::validateAndSetStripTags() {
    uint32_t width, height;
    uint16_t samples, bits;
    if (!readImageTag(tag::ImageWidth, width) || !readImageTag(tag::ImageLength, height) ||
        !readImageTag(tag::SamplesPerPixel, samples) || !readImageTag(tag::BitsPerSample, bits))
        return BAD_VALUE;
    if (bits % 8 != 0) {
        IFD_LOGE("%s: BitsPerSample %d in IFD %u is not byte-aligned.", __func__, bits, mId);
        return BAD_VALUE;
    }
    const uint32_t rowLength = bits / 8 * width * samples;
    // Whole rows, and at least one. With 1000 pixels of 3 samples at 8 bits a row has 3000 bytes,
    // so 2 rows fit into 8192; a height of 5 then gives strips of 6000, 6000 and 3000 bytes. A row
    // without bytes gives 0 rows, which keeps both divisions from dividing by zero.
    const uint32_t rows = rowLength == 0 ? 0 : std::max(kUsualStrip / rowLength, 1u);
    if (uint64_t{rows} * rowLength > kLongestStrip) {
        IFD_LOGE("%s: Strip length too long.", __func__);
        return BAD_VALUE;
    }
    const uint32_t fullStrips = rows == 0 ? 0 : height / rows, rest = height - fullStrips * rows;
    std::vector<uint32_t> sizes(fullStrips, rows * rowLength);
    if (rest > 0) sizes.push_back(rest * rowLength);
    if (sizes.empty()) {
        IFD_LOGE("%s: Could not build entry for StripByteCounts tag.", __func__);
        return BAD_VALUE;
    }
    // The offsets are zeros for now but already have their final count, so the size of the
    // directory does not change when setStripOffset replaces them.
    for (const auto& entry : {longs(tag::RowsPerStrip, {rows}), longs(tag::StripByteCounts, sizes),
                              longs(tag::StripOffsets, std::vector<uint32_t>(sizes.size()))}) {
        if (addEntry(entry) == 0) continue;
        IFD_LOGE("%s: Could not add entry for StripByteCounts to IFD %u", __func__, mId);
        return BAD_VALUE;
    }
    // Stays set after setStripOffset, so it marks a directory that has strips, not one whose
    // offsets are still open. TiffWriter selects by it both while laying out and while writing.
    mHasStrips = true;
    return 0;
}

int TiffIfd::setStripOffset(uint32_t offset) {
    const auto offsets = getEntry(tag::StripOffsets), sizes = getEntry(tag::StripByteCounts);
    if (!offsets || !sizes) {
        IFD_LOGE("%s: IFD %u does not contain %s entry.", __func__, mId, offsets ? "StripByteCounts" : "StripOffsets");
        return BAD_VALUE;
    }
    if (offsets->getCount() != sizes->getCount()) {
        IFD_LOGE("%s: StripOffsets count (%u) doesn't match StripByteCounts count (%u) in IFD %u", __func__,
                 offsets->getCount(), sizes->getCount(), mId);
        return BAD_VALUE;
    }
    // The strips follow each other without gaps: sizes of 6000, 6000 and 3000 from offset 1000
    // start at 1000, 7000 and 13000.
    std::vector<uint32_t> starts(sizes->getCount(), offset);
    if (const uint32_t* bytes = sizes->getData<uint32_t>())
        std::exclusive_scan(bytes, bytes + starts.size(), starts.begin(), offset);
    if (addEntry(longs(tag::StripOffsets, starts)) == 0) return 0;
    IFD_LOGE("%s: Failed to add updated offsets entry in IFD %u", __func__, mId);
    return BAD_VALUE;
}

uint32_t TiffIfd::getStripSize() const {
    const auto sizes = getEntry(tag::StripByteCounts);
    if (!sizes) {
        IFD_LOGE("%s: IFD %u does not contain StripByteCounts entry.", __func__, mId);
        // Without the entry the result is an error code as an unsigned number, not a size.
        return static_cast<uint32_t>(BAD_VALUE);
    }
    const uint32_t* bytes = sizes->getData<uint32_t>();
    return bytes ? std::accumulate(bytes, bytes + sizes->getCount(), 0u) : 0;
}

// ---- text

std::string TiffIfd::headText() const {
    char text[64];
    snprintf(text, sizeof(text), "[ifd: %x, num_entries: %zu, entries:\n", mId, mEntries.size());
    return text;
}

// Shows 0 both for no next directory and for one whose id is 0.
std::string TiffIfd::endText() const {
    char text[32];
    snprintf(text, sizeof(text), ", next_ifd: %x]", mNext ? mNext->getId() : 0);
    return text;
}

std::string TiffIfd::toString() const {
    std::string text = headText();
    for (const auto& [tag, entry] : mEntries) text += "\t" + entry->toString() + "\n";
    return text + endText();
}

void TiffIfd::log() const {
    IFD_LOG(4, "%s", headText().c_str());
    for (const auto& [tag, entry] : mEntries) IFD_LOG(4, "\t%s", entry->toString().c_str());
    IFD_LOG(4, "%s", endText().c_str());
}

}  // namespace android::vyn_img_utils
