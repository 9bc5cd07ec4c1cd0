/*
 * Cuts JPEGs into pieces and joins a picture and its gain map into one file, in which two complete
 * JPEGs follow each other. cutJpeg() copies nothing: its pieces are views, so the source must
 * outlive them. joinJpegs() lists the views in their new order, adds segments made here, and
 * copies everything once the total size is known. The map's part is put together first, because
 * the picture's directory states its size. The index is made last, because it needs the sizes of
 * both.
 */
#include "ultrahdr/Container.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <string>

namespace uhdr {
namespace {

using namespace std::string_view_literals;
using Pieces = std::vector<std::string_view>;

enum Marker : uint8_t {
    SOF0 = 0xC0,
    DHT = 0xC4,
    JPG = 0xC8,
    DAC = 0xCC,
    SOF15 = 0xCF,
    RST0 = 0xD0,
    RST7 = 0xD7,
    SOI = 0xD8,
    EOI = 0xD9,
    SOS = 0xDA,
    APP0 = 0xE0,
    APP1 = 0xE1,
    APP2 = 0xE2
};

// The `sv` suffix keeps the zero at the end of each name as part of it; a view made from a plain
// pointer would stop there.
constexpr std::string_view kStart = "\xFF\xD8"sv, kXmp = "http://ns.adobe.com/xap/1.0/\0"sv, kExif = "Exif\0"sv,
                           kMultiPicture = "MPF\0"sv;

// Where char is signed, 0xFF would otherwise compare as -1.
uint8_t byteAt(std::string_view bytes, size_t at) { return static_cast<uint8_t>(bytes[at]); }

// The name stands behind two bytes of marker and two of length. Needs a segment of at least 4
// bytes, which segmentAt() ensures for all it returns.
bool isSegment(std::string_view segment, uint8_t marker, std::string_view beginning) {
    return byteAt(segment, 1) == marker && segment.substr(4).starts_with(beginning);
}

// ---- reading

// A marker and what follows it up to its length; empty at the end of the data or where no marker stands.
std::string_view segmentAt(std::string_view jpeg, size_t at) {
    if (at + 4 > jpeg.size() || byteAt(jpeg, at) != 0xFF) return {};
    // The length counts its own two bytes but not the marker: 00 10 means 16, so the piece has 18
    // bytes.
    const size_t length = byteAt(jpeg, at + 2) << 8 | byteAt(jpeg, at + 3);
    return length >= 2 && length + 2 <= jpeg.size() - at ? jpeg.substr(at, length + 2) : std::string_view();
}

void skipFill(std::string_view jpeg, size_t& at) {
    while (at + 1 < jpeg.size() && byteAt(jpeg, at) == 0xFF && byteAt(jpeg, at + 1) == 0xFF) ++at;
}

// The next marker behind compressed data, in which 0 follows each 0xFF.
size_t endOfData(std::string_view jpeg, size_t at) {
    // Steps over a 0xFF together with the byte behind it. Restart markers belong to the data and
    // are passed like stuffed zeros. Without another marker the result is the end of the data,
    // where cutJpeg() then finds no segment and fails.
    for (;; at += 2) {
        at = jpeg.find('\xFF', at);
        if (at == jpeg.npos || at + 1 >= jpeg.size()) return jpeg.size();
        const uint8_t next = byteAt(jpeg, at + 1);
        if (next != 0 && (next < RST0 || next > RST7)) return at;
    }
}

bool readSize(std::string_view segment, JpegPieces& pieces) {
    const uint8_t marker = byteAt(segment, 1);
    // DHT, JPG and DAC lie among the frame codes but carry no size. A segment that is no frame
    // header is fine and changes nothing.
    if (marker < SOF0 || marker > SOF15 || marker == DHT || marker == JPG || marker == DAC) return true;
    if (segment.size() < 10) return false;
    // Behind marker, length and one byte of precision comes the height, then the width, high byte
    // first: 04 38 is 1080.
    pieces.height = byteAt(segment, 5) << 8 | byteAt(segment, 6);
    pieces.width = byteAt(segment, 7) << 8 | byteAt(segment, 8);
    return true;
}

// ---- the segments that make one file of two pictures

std::string text(double number) {
    char digits[32];
    // Writes the fewest digits that read back as the same float and ignores the locale, so 0.5
    // can't become 0,5.
    const auto end = std::to_chars(digits, std::end(digits), static_cast<float>(number));
    return {digits, end.ptr};
}

std::string segment(uint8_t marker, std::string_view name, std::string_view content) {
    // Must fit into 16 bits, which leaves 65533 bytes for name and content together.
    const size_t length = 2 + name.size() + content.size();
    std::string out{'\xFF', static_cast<char>(marker), static_cast<char>(length >> 8), static_cast<char>(length)};
    return out.append(name).append(content);
}

// The description continues an open tag: attributes first, then the `>` that closes it, which the
// caller must supply, then any child elements.
std::string xmpSegment(const std::string& description) {
    return segment(APP1, kXmp,
                   "<?xpacket begin=\"\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?><x:xmpmeta xmlns:x=\"adobe:ns:meta/\">"
                   "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">"
                   "<rdf:Description rdf:about=\"\" xmlns:hdrgm=\"http://ns.adobe.com/hdr-gain-map/1.0/\" "
                   "hdrgm:Version=\"1.0\"" +
                       description + "</rdf:Description></rdf:RDF></x:xmpmeta><?xpacket end=\"r\"?>");
}

// The items stand in the order of the pictures in the file. The number of digits in mapSize
// changes this segment's length, so mapSize must be final before the picture is measured.
std::string directorySegment(size_t mapSize) {
    const auto item = [](const std::string& properties) {
        return "<rdf:li rdf:parseType=\"Resource\"><Container:Item Item:Mime=\"image/jpeg\" " + properties +
               "/></rdf:li>";
    };
    return xmpSegment(
        " xmlns:Container=\"http://ns.google.com/photos/1.0/container/\""
        " xmlns:Item=\"http://ns.google.com/photos/1.0/container/item/\">"
        "<Container:Directory><rdf:Seq>" +
        item("Item:Semantic=\"Primary\"") +
        item("Item:Semantic=\"GainMap\" Item:Length=\"" + std::to_string(mapSize) + "\"") +
        "</rdf:Seq></Container:Directory>");
}

// The file holds boosts and capacities as base 2 logarithms, so 4 becomes 2, and they must be
// above 0. Gamma is written as its reciprocal, since applyGainMap() uses the metadata's value
// directly as the exponent for decoding.
std::string gainMapSegment(const UhdrMetadata& metadata) {
    const auto property = [](const char* name, double value) {
        return std::string(" hdrgm:") + name + "=\"" + text(value) + "\"";
    };
    return xmpSegment(
        property("GainMapMin", std::log2(metadata.minContentBoost)) +
        property("GainMapMax", std::log2(metadata.maxContentBoost)) + property("Gamma", 1 / metadata.gamma) +
        property("OffsetSDR", metadata.offsetSdr) + property("OffsetHDR", metadata.offsetHdr) +
        property("HDRCapacityMin", std::log2(metadata.hdrCapacityMin)) +
        property("HDRCapacityMax", std::log2(metadata.hdrCapacityMax)) + " hdrgm:BaseRenditionIsHDR=\"False\">");
}

// The index of both pictures, a small TIFF file. The second one's place counts from that file's beginning.
std::string indexSegment(size_t pictureSize, size_t mapSize, size_t mapPlace) {
    std::string tiff;
    // Highest byte first, as the MM at the start of the TIFF header announces.
    const auto put = [&](std::initializer_list<uint32_t> words) {
        for (const uint32_t word : words)
            for (int shift = 24; shift >= 0; shift -= 8) tiff.push_back(static_cast<char>(word >> shift));
    };
    const auto entry = [&](uint32_t tagAndType, uint32_t count, uint32_t value) { put({tagAndType, count, value}); };
    // The picture entries start at 50: 8 bytes of header, 2 for the count, 3 entries of 12 and 4
    // for the next directory. Another entry in the directory would move them.
    constexpr uint32_t kLong = 4, kUndefined = 7, kEntries = 50;
    constexpr uint32_t kPrimary = 0x2003'0000;  // shown first
    put({0x4D4D'002A, 8});
    tiff.append("\0\3"sv);                            // entries
    entry(0xB000'0000 | kUndefined, 4, 0x3031'3030);  // version "0100"
    entry(0xB001'0000 | kLong, 1, 2);                 // pictures
    // Two pictures of 16 bytes each don't fit into the value field, so it holds their place
    // instead.
    entry(0xB002'0000 | kUndefined, 32, kEntries);
    put({0});  // no further directory
    // Attributes, size, place, and two unused 16-bit numbers. The first picture's place is 0 by
    // definition.
    put({kPrimary, static_cast<uint32_t>(pictureSize), 0, 0});
    put({0, static_cast<uint32_t>(mapSize), static_cast<uint32_t>(mapPlace), 0});
    return segment(APP2, kMultiPicture, tiff);
}

// ---- writing

size_t sizeOf(const Pieces& pieces) {
    size_t size = 0;
    for (const std::string_view piece : pieces) size += piece.size();
    return size;
}

// Those that readers expect first. Former segments of the kinds written here would contradict them.
bool isHead(std::string_view segment) { return byteAt(segment, 1) == APP0 || isSegment(segment, APP1, kExif); }
// Other APP1 and APP2 segments, such as colour profiles, are kept.
bool isReplaced(std::string_view segment) {
    return isSegment(segment, APP1, kXmp) || isSegment(segment, APP2, kMultiPicture);
}

Pieces headOf(const JpegPieces& jpeg) {
    Pieces head{kStart};
    for (const std::string_view segment : jpeg.segments)
        if (isHead(segment)) head.push_back(segment);
    return head;
}

// Together with headOf() this takes over each segment once, except the replaced ones. The scans
// must come last, as they bring the end marker.
void appendRest(const JpegPieces& jpeg, Pieces& pieces) {
    for (const std::string_view segment : jpeg.segments)
        if (!isHead(segment) && !isReplaced(segment)) pieces.push_back(segment);
    pieces.push_back(jpeg.scans);
}

}  // namespace

bool cutJpeg(const void* data, size_t size, JpegPieces& pieces) {
    const std::string_view jpeg(static_cast<const char*>(data), size);
    if (!jpeg.starts_with(kStart)) return false;
    pieces = {};
    // A `scan` of 0 means that none has been seen; the start marker occupies that place, so no
    // scan can begin there.
    size_t at = kStart.size(), scan = 0;
    for (;;) {
        skipFill(jpeg, at);
        if (at + 1 < jpeg.size() && byteAt(jpeg, at) == 0xFF && byteAt(jpeg, at + 1) == EOI) break;
        const std::string_view segment = segmentAt(jpeg, at);
        if (segment.empty() || !readSize(segment, pieces)) return false;
        at += segment.size();
        if (byteAt(segment, 1) == SOS) {
            // The pieces end at the first scan. Tables between later scans stay inside `scans`,
            // where their order matters.
            if (scan == 0) scan = at - segment.size();
            at = endOfData(jpeg, at);
        } else if (scan == 0) {
            pieces.segments.push_back(segment);
        }
    }
    // `at` stands on the end marker, whose two bytes are included.
    pieces.scans = jpeg.substr(scan, at + 2 - scan);
    return scan > 0;
}

bool joinJpegs(const JpegPieces& picture, const JpegPieces& map, const UhdrMetadata& metadata, uint8_t* out,
               size_t capacity, size_t& size) {
    const std::string mapDescription = gainMapSegment(metadata);
    Pieces second = headOf(map);
    second.push_back(mapDescription);
    appendRest(map, second);
    const size_t mapSize = sizeOf(second);

    const std::string directory = directorySegment(mapSize);
    Pieces first = headOf(picture);
    first.push_back(directory);
    const size_t indexPlace = sizeOf(first), indexEntry = first.size();
    // Holds the place while the picture is measured. All numbers in the index have a fixed width,
    // so the real one is just as long.
    std::string index = indexSegment(0, 0, 0);
    first.push_back(index);
    appendRest(picture, first);
    const size_t pictureSize = sizeOf(first);
    // Places count from the TIFF header, behind marker, length and name. With a picture of 1000
    // bytes and the index at 100, the map lies at 1000 - 100 - 4 - 4 = 892.
    index = indexSegment(pictureSize, mapSize, pictureSize - indexPlace - 4 - kMultiPicture.size());
    // The view must be taken again, since the assignment may have moved the string's memory.
    first[indexEntry] = index;

    size = pictureSize + mapSize;
    // Nothing has been written yet at this point, but `size` already tells how much room is
    // needed.
    if (size > capacity) return false;
    for (const Pieces* pieces : {&first, &second})
        for (const std::string_view piece : *pieces)
            out = static_cast<uint8_t*>(mempcpy(out, piece.data(), piece.size()));
    return true;
}

}  // namespace uhdr
