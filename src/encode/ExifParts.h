#pragma once

// What the files that gather, write and rewrite EXIF data share.

#include "encode/JpegExif.h"

#include <pictral/PictralData.h>
#include <pictral/VYNMetadata.h>
#include <pictral/VynBuffer.h>

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <optional>

namespace android {

// Camera metadata with the names of its vendor tags.
struct ExifMetadata {
    const camera_metadata* block;
    const VYNVendorTagMap& tags;

    // An entry that is too short for the value counts as missing.
    template <class T>
    std::optional<T> get(uint32_t tag) const {
        T value{};
        return whole(value, VYNMetadata::getRecord(block, tag, &value, sizeof(T)));
    }
    template <class T>
    std::optional<T> get(const char* name) const {
        T value{};
        return whole(value, VYNMetadata::getRecord(block, tags, name, &value, sizeof(T)));
    }

private:
    template <class T>
    static std::optional<T> whole(const T& value, size_t bytes) {
        return bytes == sizeof(T) ? std::optional(value) : std::nullopt;
    }
};
ExifMetadata exifMetadata(const PictralData& data);  // of the picture; its block is null when there is none

void fillExifExposure(VYNExifData& exif, const PictralData& data, const ExifMetadata& metadata);  // ISO and times

// The blocks of a record that the camera's tuning tools read.
void fillExifStatistics(VYNExifData& exif, const ExifMetadata& metadata);  // of focus and exposure
void fillExifDebugData(VYNExifData& exif, PictralData& data, const ExifMetadata& metadata);

using TracedBytes = std::unique_ptr<uint8_t, NativeFree>;

// The debug data of a record as pictures carry it: as stored, or decompressed when the debug properties ask for it.
class ExifDebugPayload {
public:
    explicit ExifDebugPayload(const VYNExifData& exif);

    const uint8_t* data;
    uint32_t size;

private:
    TracedBytes mPlain;
};

// What stands before the payload: a name and a header with the payload's length.
constexpr uint32_t kDebugNameSize = 19, kDebugHeadSize = kDebugNameSize + 18;
bool isDebugName(const uint8_t* bytes, size_t size);
void writeDebugHead(uint8_t* to, uint32_t payloadSize);

constexpr uint32_t kMostSegmentBytes = 65'533;  // a JPEG segment's content, behind its length

// Cuts a payload into the contents of APP4 segments.
class ExifDebugSegments {
public:
    explicit ExifDebugSegments(const ExifDebugPayload& payload) : mPayload(payload) {}
    uint32_t next(uint8_t* content);                  // its length, at most kMostSegmentBytes; 0 behind the last one
    static uint64_t totalSize(uint32_t payloadSize);  // with markers and lengths

private:
    const ExifDebugPayload& mPayload;
    uint32_t mDone = 0;
    bool mIsFirst = true;
};

void startExifData(ExifData* data, uint32_t width, uint32_t height);  // the tags that every JPEG must have

// The bytes of an EXIF segment; none when they can't be made.
struct ExifBytes {
    explicit ExifBytes(ExifData* exif) {
        unsigned char* saved = nullptr;
        if (exif) exif_data_save_data(exif, &saved, &size);
        if (!saved) size = 0;
        data.reset(saved);
    }
    struct Free {
        void operator()(unsigned char* saved) const { free(saved); }
    };
    std::unique_ptr<unsigned char, Free> data;
    unsigned size = 0;
};

}  // namespace android
