#pragma once

#include <pictral/PictralData.h>
#include <pictral/VynBuffer.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace android {

namespace vyn_img_utils {
class Output;
class TiffWriter;
}  // namespace vyn_img_utils

enum ThumbnailFormat : uint32_t { THUMBNAIL_NONE, THUMBNAIL_RGB, THUMBNAIL_JPEG };

// A place, in degrees, minutes and seconds, and the time of day there in UTC.
struct GpsData {
    exif_rational_t mLatitude[3], mLongitude[3], mAltitude, mTimeStamp[3];
    char mLatitudeRef[2]{}, mLongitudeRef[2]{};  // "N" or "S", "E" or "W"
    uint8_t mAltitudeRef = 0;                    // 1: below the sea
    char mDate[11]{};                            // year:month:day; "": the time isn't known
};

// Makes an uncompressed DNG of a capture's raw image and of what its record and metadata say. An object serves one file
// on one thread. It borrows the record and the pixels.
class DNGCreator {
public:
    // Writes the record's raw image, with the encoded picture of that size as its preview, and closes the descriptor.
    // Other than 0: there is no DNG, and the file is empty.
    int dngUncompressedEncode(int fd, uint32_t width, uint32_t height, const PictralData& data,
                              AHardwareBuffer* picture);

    // The steps of it. The size is that of the raw image.
    void overrideMeta(uint32_t width, uint32_t height, const PictralData& data);
    void fillExifData(const PictralData& data);
    void setOrientation(uint16_t orientation) { mOrientation = orientation; }
    void setDescription(std::string description) { mDescription = std::move(description); }
    void setGpsTags(const GpsData& gps);  // in place of the capture's own
    int setThumbnail(const uint8_t* data, size_t size, uint32_t width, uint32_t height, ThumbnailFormat format);

    // The length of the file, or 0. A descriptor stays open.
    size_t writeImage(int fd, const RawImage& image);
    size_t writeImage(uint8_t* out, size_t capacity, const RawImage& image);

private:
    friend class DngBuild;
    struct Thumbnail {
        const uint8_t* data = nullptr;
        size_t size = 0;
        uint32_t width = 0, height = 0;
        ThumbnailFormat format = THUMBNAIL_NONE;
    };

    size_t writeImage(vyn_img_utils::Output& output, const RawImage& image);

    // The camera's fixed metadata, with arrays that fit the raw image, and those of the shot.
    MetaRef mCharacteristics;
    const camera_metadata* mResults = nullptr;
    const VYNVendorTagMap* mTagNames = nullptr;

    VYNExifData mExif;  // device, time, place, flash, white balance, sensor and comment
    uint16_t mOrientation = 1;
    float mBaselineExposure = 0;  // 0: from the metadata
    int32_t mBayerPattern = -1;   // -1: from the metadata
    std::string mDescription;
    Thumbnail mThumbnail;
};

}  // namespace android
using android::DNGCreator;
