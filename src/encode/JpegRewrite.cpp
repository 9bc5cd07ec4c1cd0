#include "encode/ExifParts.h"

#include "base/VYNPlatform.h"

#include <pictral/VYNCoreLog.h>

#include <algorithm>
#include <cstring>
#include <utility>

namespace android {
namespace {

enum Marker : uint8_t {
    SOF0 = 0xC0,
    DHT = 0xC4,
    JPG = 0xC8,
    DAC = 0xCC,
    SOF15 = 0xCF,
    SOI = 0xD8,
    EOI = 0xD9,
    SOS = 0xDA,
    APP0 = 0xE0,
    APP1 = 0xE1,
    APP2 = 0xE2,
    APP4 = 0xE4,
    APP11 = 0xEB,
    LAST_MARKER = 0xFE,
};
constexpr uint32_t kHeadSize = 4;  // marker and length
constexpr char kExifName[6] = "Exif\0";

bool hasLength(uint8_t marker) { return marker != SOI && marker != EOI; }

// ---- reading

struct View {
    const uint8_t* data;
    size_t size;
};

// Takes the next segment off the front of a JPEG. False at its end and where it is damaged.
bool takeSegment(View& rest, uint8_t& marker, View& content) {
    constexpr size_t kMostFill = 7;
    size_t at = 0;
    while (at < rest.size && at < kMostFill && rest.data[at] == 0xFF) ++at;
    if (at == 0 || at >= rest.size || rest.data[at] < SOF0 || rest.data[at] > LAST_MARKER) return false;
    marker = rest.data[at++];
    size_t length = 0;
    if (hasLength(marker)) {
        if (rest.size - at < 2) return false;
        length = rest.data[at] << 8 | rest.data[at + 1];
        if (length < 2 || length > rest.size - at) return false;
        at += 2;
        length -= 2;
    }
    content = {rest.data + at, length};
    rest = {rest.data + at + length, rest.size - at - length};
    return true;
}

bool isExif(uint8_t marker, const View& content) {
    return marker == APP1 && content.size >= sizeof(kExifName) &&
           memcmp(content.data, kExifName, sizeof(kExifName)) == 0;
}

// Null when nothing in it can be read. What libexif doesn't know or finds misplaced stays. It would also write back the
// maker note as it read it, whatever was put in its place.
ExifRef parseExif(const View& content) {
    ExifRef exif(exif_data_new());
    if (!exif) return nullptr;
    exif_data_unset_option(exif.get(), EXIF_DATA_OPTION_IGNORE_UNKNOWN_TAGS);
    exif_data_unset_option(exif.get(), EXIF_DATA_OPTION_FOLLOW_SPECIFICATION);
    exif_data_set_option(exif.get(), EXIF_DATA_OPTION_DONT_CHANGE_MAKER_NOTE);
    exif_data_load_data(exif.get(), content.data, content.size);
    const auto hasTags = [](const ExifContent* directory) { return directory->count > 0; };
    return std::any_of(std::begin(exif->ifd), std::end(exif->ifd), hasTags) ? std::move(exif) : nullptr;
}

// Only a JPEG with a picture in it may be written back: what stands behind a damage is missing in the others.
bool load(JPEGData& jpeg, const uint8_t* bytes, size_t size, unsigned& exifSize) {
    jpeg_data_load_data_and_get_app1_size(&jpeg, bytes, size, &exifSize);
    const bool isWhole = !jpeg.picture.empty() && jpeg.segments.front().marker == SOI;
    if (!isWhole) VYN_LOGE(SW_JPEG, "no JPEG in %zu bytes", size);
    return isWhole;
}

bool loadLocked(JPEGData& jpeg, const PictralData& data, const PlaneLock& lock, unsigned& exifSize) {
    return lock && data.codecSize <= lock.planes.size &&
           load(jpeg, lock.planes.planes[0].data, data.codecSize, exifSize);
}

// ---- writing

uint8_t* putHead(uint8_t* to, uint8_t marker, size_t contentSize) {
    *to++ = 0xFF;
    *to++ = marker;
    if (!hasLength(marker)) return to;
    *to++ = (contentSize + 2) >> 8;
    *to++ = contentSize + 2;
    return to;
}

// The segment of the EXIF data, which is filled up to a given length.
struct ExifSegment {
    ExifSegment(const JPEGData& jpeg, uint32_t leastSize)
        : bytes(jpeg.exif()), size(bytes.size > 0 ? std::max(bytes.size, leastSize) : 0) {}

    ExifBytes bytes;
    uint32_t size;
};

uint32_t savedSize(const JPEGData::Segment& segment, const ExifSegment& exif) {
    if (!hasLength(segment.marker)) return 2;
    if (segment.exif) return exif.size > 0 ? kHeadSize + exif.size : 0;
    return kHeadSize + segment.content.size();
}

void saveSegment(uint8_t* to, const JPEGData::Segment& segment, const ExifSegment& exif) {
    if (!segment.exif) {
        std::copy(segment.content.begin(), segment.content.end(), putHead(to, segment.marker, segment.content.size()));
    } else if (exif.size > 0) {
        to = std::copy_n(exif.bytes.data.get(), exif.bytes.size, putHead(to, segment.marker, exif.size));
        std::fill_n(to, exif.size - exif.bytes.size, 0);
    }
}

bool hasLocalAwb(const VYNExifData* exif) {
    const LocalAwbDebugData* data = exif ? exif->localAwbDebugData : nullptr;
    return data && data->data && data->size > 0 && data->size <= kMostSegmentBytes;
}

// ---- changes

StatusDebugMode debugModeOf(const JPEGData& jpeg, const VYNExifData& exif) {
    const auto debug = std::find_if(jpeg.segments.begin(), jpeg.segments.end(),
                                    [](const auto& segment) { return segment.marker == APP4; });
    if (debug != jpeg.segments.end()) {
        if (isDebugName(debug->content.data(), debug->content.size())) {
            VYN_LOGI(SW_JPEG, "debug 3a info found in jpeg buffer");
            return STATUS_DEBUG_NONE;
        }
        VYN_LOGI(SW_JPEG, "magic string not match");
    }
    return exif.debugDataSize > 0 ? STATUS_DEBUG_INSERT : STATUS_DEBUG_NONE;
}

// Gives a locked JPEG the values of its capture, and debug data.
void writeAllExif(JPEGData& jpeg, PictralData& data, const PlaneLock& lock) {
    ExifRecord exif(&data);
    if (jpeg.exif()) {
        writeExifData(jpeg.exif(), &exif, false);
    } else {
        ExifRef made(exif_data_new());
        if (!made) return;
        writeExifData(made.get(), &exif, true);
        jpeg.setExif(std::move(made));
    }
    uint8_t* bytes = lock.planes.planes[0].data;
    jpeg_data_save(&jpeg, &bytes, &data.codecSize, &exif, lock.planes.size, debugModeOf(jpeg, exif), 0);
}

// EXIF data with the orientation of a picture and its size, where it is known.
ExifRef newOrientation(int rotation, uint32_t width = 0, uint32_t height = 0) {
    ExifRef exif(exif_data_new());
    if (!exif) return nullptr;
    startExifData(exif.get(), width, height);
    exif_set_short(exif_create_entry(exif.get(), EXIF_IFD_0, EXIF_TAG_ORIENTATION, 1, EXIF_FORMAT_SHORT)->data,
                   EXIF_BYTE_ORDER_INTEL, exifOrientation(rotation));
    return exif;
}

// The size of the picture stands in the head of its frame.
std::pair<uint32_t, uint32_t> sizeOf(const JPEGData& jpeg) {
    for (const auto& [marker, content, exif] : jpeg.segments) {
        const bool isFrame = marker >= SOF0 && marker <= SOF15 && marker != DHT && marker != JPG && marker != DAC;
        if (isFrame && content.size() >= 5) return {content[3] << 8 | content[4], content[1] << 8 | content[2]};
    }
    return {0, 0};
}

}  // namespace

ExifRef findExif(const uint8_t* jpeg, size_t size) {
    View rest{jpeg, size}, content;
    uint8_t marker = 0;
    while (marker != SOS && takeSegment(rest, marker, content))
        if (isExif(marker, content)) return parseExif(content);
    return nullptr;
}

bool hasJpegPicture(const uint8_t* jpeg, size_t size) {
    View rest{jpeg, size}, content;
    uint8_t marker = 0;
    if (!takeSegment(rest, marker, content) || marker != SOI) return false;
    while (marker != SOS && takeSegment(rest, marker, content)) {
    }
    return marker == SOS && rest.size > 2 && (rest.data[0] != 0xFF || rest.data[1] == 0);
}

ExifData* JPEGData::exif() const {
    for (const Segment& segment : segments)
        if (segment.exif) return segment.exif.get();
    return nullptr;
}

// In the place of data that is there, readable or not; else where a picture of the software encoder has it.
void JPEGData::setExif(ExifRef exif) {
    const auto find = [this](const auto& is) { return std::find_if(segments.begin(), segments.end(), is); };
    auto at = find([](const Segment& segment) { return segment.exif != nullptr; });
    if (at == segments.end())
        at = find([](const Segment& segment) {
            return isExif(segment.marker, {segment.content.data(), segment.content.size()});
        });
    if (at == segments.end())
        at = segments.insert(
            find([](const Segment& segment) { return segment.marker != SOI && segment.marker != APP0; }),
            Segment{APP1});
    at->exif = std::move(exif);
}

void jpeg_data_load_data_and_get_app1_size(JPEGData* data, const unsigned char* bytes, unsigned size,
                                           unsigned* app1Size) {
    if (!data || !bytes || size == 0 || !app1Size) return;
    *app1Size = 0;
    View rest{bytes, size}, content;
    uint8_t marker;
    while (takeSegment(rest, marker, content)) {
        JPEGData::Segment segment{marker};
        if (isExif(marker, content) && !data->exif()) {
            segment.exif = parseExif(content);
            if (segment.exif) *app1Size = content.size;
        }
        if (!segment.exif) segment.content.assign(content.data, content.data + content.size);
        data->segments.push_back(std::move(segment));
        if (marker == SOS) {
            data->picture.assign(rest.data, rest.data + rest.size);
            return;
        }
    }
}

JPEGData* jpeg_data_new_from_data_and_get_app1_size(const unsigned char* bytes, unsigned size, unsigned* app1Size) {
    auto* jpeg = new JPEGData;
    jpeg_data_load_data_and_get_app1_size(jpeg, bytes, size, app1Size);
    return jpeg;
}

void fillDebugDataInJpegBuffer(unsigned char** buffer, unsigned* position, VYNExifData* exif, unsigned capacity) {
    const ExifDebugPayload payload(*exif);
    VYN_LOGI(SW_JPEG, "debug data size: %u, offset: %u", payload.size, *position);
    if (*position + ExifDebugSegments::totalSize(payload.size) > capacity) {
        VYN_LOGE(SW_JPEG, "no room for the debug data in %u bytes", capacity);
        return;
    }
    ExifDebugSegments segments(payload);
    while (const uint32_t size = segments.next(*buffer + *position + kHeadSize)) {
        putHead(*buffer + *position, APP4, size);
        *position += kHeadSize + size;
    }
}

void fillLocalAWBDebugDataInJpegBuffer(unsigned char** buffer, unsigned* position, VYNExifData* exif) {
    if (!hasLocalAwb(exif)) return;
    const LocalAwbDebugData& awb = *exif->localAwbDebugData;
    VYN_LOGI(SW_JPEG, "localAWB debug data size: %u, offset: %u", awb.size, *position);
    memcpy(putHead(*buffer + *position, APP11, awb.size), awb.data, awb.size);
    *position += kHeadSize + awb.size;
}

void jpeg_data_save(JPEGData* data, unsigned char** buffer, unsigned* size, VYNExifData* exif, unsigned capacity,
                    StatusDebugMode mode, unsigned app1Size) {
    if (!data || !buffer || !*buffer || !size) return;
    const ExifSegment newExif(*data, app1Size);
    uint64_t rest = data->picture.size();  // what is still to be written, apart from debug data
    for (const auto& segment : data->segments) rest += savedSize(segment, newExif);
    if (rest > capacity || newExif.size > kMostSegmentBytes) {
        VYN_LOGE(SW_JPEG, "a JPEG of %llu bytes, %u of EXIF data, doesn't fit into %u",
                 static_cast<unsigned long long>(rest), newExif.size, capacity);
        return;
    }
    unsigned position = 0;
    bool hasProfile = false;
    for (const auto& segment : data->segments) {
        saveSegment(*buffer + position, segment, newExif);
        position += savedSize(segment, newExif);
        rest -= savedSize(segment, newExif);
        if (segment.marker != APP2 || std::exchange(hasProfile, true)) continue;
        if (exif && mode == STATUS_DEBUG_INSERT) fillDebugDataInJpegBuffer(buffer, &position, exif, capacity - rest);
        if (hasLocalAwb(exif) && position + rest + kHeadSize + exif->localAwbDebugData->size <= capacity)
            fillLocalAWBDebugDataInJpegBuffer(buffer, &position, exif);
    }
    std::copy(data->picture.begin(), data->picture.end(), *buffer + position);
    *size = position + data->picture.size();
}

void rewriteExifDataInJpeg(PictralData* data, AHardwareBuffer* jpeg) {
    VYN_LOGI(SW_JPEG, "rewrite exif data start");
    const PlaneLock lock(jpeg, kLockReadWrite);
    JPEGData picture;
    unsigned exifSize = 0;
    if (loadLocked(picture, *data, lock, exifSize)) writeAllExif(picture, *data, lock);
    VYN_LOGI(SW_JPEG, "rewrite exif data end");
}

void rewriteExifMakerNote(PictralData* data, AHardwareBuffer* jpeg) {
    VYN_LOGI(SW_JPEG, "start, codecSize: %d", data->codecSize);
    const PlaneLock lock(jpeg, kLockReadWrite);
    JPEGData picture;
    unsigned exifSize = 0;
    if (!loadLocked(picture, *data, lock, exifSize)) return;
    if (!picture.exif()) {
        writeAllExif(picture, *data, lock);
        return;
    }
    char note[512]{};
    fillMakerNote(note, sizeof(note), data);
    const size_t length = strlen(note);
    ExifEntry* const entry =
        exif_create_entry(picture.exif(), EXIF_IFD_EXIF, EXIF_TAG_MAKER_NOTE, length, EXIF_FORMAT_UNDEFINED);
    memcpy(entry->data, note, length);
    if (!isMTKPlatform()) exifSize = 0;  // only there the segments behind stay where they are
    uint8_t* bytes = lock.planes.planes[0].data;
    jpeg_data_save(&picture, &bytes, &data->codecSize, nullptr, lock.planes.size, STATUS_DEBUG_NONE, exifSize);
    VYN_LOGI(SW_JPEG, "end, codecSize: %d", data->codecSize);
}

void writeSrcImageExif(unsigned char* jpeg, unsigned* size, int rotation) {
    VYN_LOGI(SW_JPEG, "writeOrientationExif start");
    JPEGData picture;
    unsigned exifSize = 0;
    if (!load(picture, jpeg, *size, exifSize)) return;
    const auto [width, height] = sizeOf(picture);
    ExifRef exif = newOrientation(rotation, width, height);
    const unsigned capacity = *size + kHeadSize + ExifBytes(exif.get()).size;
    picture.setExif(std::move(exif));
    jpeg_data_save(&picture, &jpeg, size, nullptr, capacity, STATUS_DEBUG_NONE, 0);
    VYN_LOGI(SW_JPEG, "writeOrientationExif end");
}

void getSrcImageExifLen(int& length, int rotation) {
    VYN_LOGI(SW_JPEG, "getSrcImageExifLen start");
    const ExifBytes bytes(newOrientation(rotation).get());
    length = bytes.size;
    VYN_LOGI(SW_JPEG, "write_exif_data:%p, write_exif_data_len:%d", bytes.data.get(), length);
    VYN_LOGI(SW_JPEG, "getSrcImageExifLen end");
}

}  // namespace android
