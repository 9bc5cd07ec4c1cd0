#pragma once

#include "dng/DNGCreator.h"
#include "dng/DngCorrections.h"
#include "dng/TiffWriter.h"

#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace android {

// The directories of a DNG. A mosaic lies in one of its own, and the main one then has a single pixel.
enum DngIfd : uint32_t { DNG_IFD_MAIN, DNG_IFD_RAW, DNG_IFD_PREVIEW, DNG_IFD_GPS, DNG_IFD_EXIF };

// Gathers the tags of one DNG. A function that adds some is false when the file can't be made, which it has logged.
class DngBuild {
public:
    DngBuild(const DNGCreator& creator, uint32_t width, uint32_t height, RawImage::Format format);

    std::unique_ptr<vyn_img_utils::TiffWriter> setup();  // null: no DNG

private:
    struct Image {
        uint32_t width, height;
        bool isReduced;
        uint16_t bits, samples, compression, photometric;
    };

    // DngBuild.cpp: what the sensor is, the images and their levels
    bool readSensor();
    bool readArrays();
    bool readBlackLevels();
    bool readWhiteLevel();
    bool addSubIfd(DngIfd ifd, vyn_img_utils::SubIfdType type, const char* name);
    bool addDirectories();
    bool addImages();
    bool addImage(DngIfd ifd, const Image& image);
    bool addLevels(DngIfd ifd);
    bool addCrop(DngIfd ifd);
    bool addStrips();
    bool addIdentity();
    bool addPreview();

    // DngExposureTags.cpp: of the shot, with its time and place
    bool addExposure();
    bool addExposureTime();
    bool addIso();
    bool addBaselineExposure();
    bool addLens();
    bool addExif();
    bool addGps();

    // DngColourTags.cpp
    bool addColours(DngIfd ifd);
    bool addProfile(DngIfd ifd);
    bool addNoiseProfile();

    bool makeOpcodes();  // once for both directories that carry them
    bool addOpcodes(DngIfd ifd);

    // One tag. Fractions are pairs of numbers.
    template <class T>
    bool add(DngIfd ifd, uint16_t tag, std::span<const T> values);
    template <class T>
    bool add(DngIfd ifd, uint16_t tag, const std::vector<T>& values) {
        return add(ifd, tag, std::span<const T>(values));
    }
    bool bytes(DngIfd ifd, uint16_t tag, std::initializer_list<uint8_t> values) {
        return add(ifd, tag, std::span<const uint8_t>(values));
    }
    bool shorts(DngIfd ifd, uint16_t tag, std::initializer_list<uint16_t> values) {
        return add(ifd, tag, std::span<const uint16_t>(values));
    }
    bool longs(DngIfd ifd, uint16_t tag, std::initializer_list<uint32_t> values) {
        return add(ifd, tag, std::span<const uint32_t>(values));
    }
    bool text(DngIfd ifd, uint16_t tag, std::string value);  // with its zero; cut or filled up to a fixed length
    bool fraction(DngIfd ifd, uint16_t tag, float value, uint32_t denominator);  // cut off
    bool missing(uint16_t tag) const;                                            // logs what the tag lacks; false

    // Metadata of the camera and of the shot.
    template <class T>
    std::span<const T> ofCamera(uint32_t tag) const {
        return metadataValues<T>(mCreator.mCharacteristics.get(), tag);
    }
    template <class T>
    std::span<const T> ofShot(uint32_t tag) const {
        return metadataValues<T>(mCreator.mResults, tag);
    }

    const DNGCreator& mCreator;
    const uint32_t mWidth, mHeight;
    const RawImage::Format mFormat;
    std::unique_ptr<vyn_img_utils::TiffWriter> mWriter = std::make_unique<vyn_img_utils::TiffWriter>();

    const bool mIsSingle;  // one sample for each pixel, not three
    bool mIsMonochrome = false;
    bool mIsMosaic = false;    // single samples behind colour filters
    uint8_t mArrangement = 0;  // of the filters
    uint8_t mFilterColours[4]{};
    SensorArray mArray{};
    std::vector<uint32_t> mBlackLevels;  // fractions, by row of the tile
    uint32_t mWhiteLevel = 0;
    std::vector<uint8_t> mSampleOpcodes, mLensOpcodes;
};

}  // namespace android
