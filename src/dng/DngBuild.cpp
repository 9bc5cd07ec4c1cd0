// Which directories and tags a DNG file gets.

#include "dng/DngBuild.h"

#include "base/VYNProperties.h"
#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <algorithm>

namespace android {

using vyn_img_utils::SubIfdType;
using vyn_img_utils::TiffWriter;
namespace tag = vyn_img_utils::tag;

namespace {

constexpr uint16_t kUncompressed = 1, kJpegCompression = 7;
constexpr uint16_t kRgb = 2, kYcbcr = 6, kColourFilters = 32'803, kLinear = 34'892;
constexpr uint32_t kWhite16 = 65'535;

}  // namespace

// The creator is held by reference and must outlive this object. Three-channel pixels are not
// single: they go straight into the main directory, with no raw directory and no filter, black
// level or opcode tags.
DngBuild::DngBuild(const DNGCreator& creator, uint32_t width, uint32_t height, RawImage::Format format)
    : mCreator(creator),
      mWidth(width),
      mHeight(height),
      mFormat(format),
      mIsSingle(format != RawImage::FORMAT_THREE_CHANNELS) {}

// Each step leans on the ones before it: readSensor settles the array and the levels,
// addDirectories creates the directories that later tags name, and addStrips comes last, when the
// image tags are in place. The chain stops at the first failure, and the unfinished writer is then
// not handed out. On success the writer moves to the caller, so an object can be set up once.
std::unique_ptr<TiffWriter> DngBuild::setup() {
    VYN_TRACE("DNGCreator::setup");
    bool isDone = readSensor() && addDirectories() && addImages() && addIdentity() && addExposure() && addExif() &&
                  addGps() && addPreview();
    if (isDone && mIsSingle) isDone = makeOpcodes() && addNoiseProfile();
    // With three channels there is no raw directory, so the loop ends after the main one. With
    // single samples both get the same levels, crop and colours, although the main image is one
    // pixel.
    for (const DngIfd ifd : {DNG_IFD_MAIN, DNG_IFD_RAW}) {
        if (!isDone || !mWriter->hasIfd(ifd)) break;
        isDone = addLevels(ifd) && addCrop(ifd) && addColours(ifd);
        if (isDone && mIsSingle) isDone = addProfile(ifd) && addOpcodes(ifd);
    }
    return isDone && addStrips() ? std::move(mWriter) : nullptr;
}

// ---- one tag

bool DngBuild::missing(uint16_t tag) const {
    VYN_LOGE(ALGO_DNG, "Invalid metadata for tag %s (%x)", mWriter->getTagName(tag), tag);
    return false;
}

template <class T>
bool DngBuild::add(DngIfd ifd, uint16_t tag, std::span<const T> values) {
    // The writer counts values, not numbers: {72, 1} for a resolution is two numbers but one
    // fraction, so its count is 1, while three bytes for the colour planes count 3.
    const size_t numbers = isRational(mWriter->getDefaultType(tag)) ? 2 : 1;
    return mWriter->addEntry(tag, static_cast<uint32_t>(values.size() / numbers), values.data(), ifd) == 0 ||
           missing(tag);
}
// The template's body is in this file, so other sources that call add link against these. A new
// element type needs its own line here.
template bool DngBuild::add(DngIfd, uint16_t, std::span<const uint8_t>);
template bool DngBuild::add(DngIfd, uint16_t, std::span<const uint16_t>);
template bool DngBuild::add(DngIfd, uint16_t, std::span<const uint32_t>);
template bool DngBuild::add(DngIfd, uint16_t, std::span<const int32_t>);
template bool DngBuild::add(DngIfd, uint16_t, std::span<const float>);
template bool DngBuild::add(DngIfd, uint16_t, std::span<const double>);

bool DngBuild::text(DngIfd ifd, uint16_t tag, std::string value) {
    // A fixed count includes the closing zero: with a count of 20 the text is cut or padded with
    // zeros to 19 characters, and the zero of c_str makes the twentieth. A count of 0 leaves the
    // length as it is, and an empty text then still writes its one zero.
    if (const uint32_t count = mWriter->getDefaultCount(tag)) value.resize(count - 1);
    return add(ifd, tag, std::span(reinterpret_cast<const uint8_t*>(value.c_str()), value.size() + 1));
}

bool DngBuild::fraction(DngIfd ifd, uint16_t tag, float value, uint32_t denominator) {
    // A value of 1.5 over 100 is stored as 150/100; digits finer than the denominator are lost.
    return longs(ifd, tag, {saturate<uint32_t>(value * static_cast<float>(denominator)), denominator});
}

// ---- the sensor

bool DngBuild::readSensor() {
    const camera_metadata* const camera = mCreator.mCharacteristics.get();
    mIsMonochrome = isMonochrome(camera);
    mIsMosaic = mIsSingle && !mIsMonochrome;
    if (!readArrays()) return false;

    // A negative result fails the build even for three channels, whose filters aren't written.
    const int arrangement = findArrangement(camera, mCreator.mBayerPattern);
    if (arrangement < 0) return missing(tag::CFAPattern);
    mArrangement = static_cast<uint8_t>(arrangement);
    if (!mIsMonochrome && (mArrangement == ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_MONO ||
                           mArrangement == ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_NIR)) {
        VYN_LOGE(ALGO_DNG, "A camera device with MONO/NIR color filter must have MONOCHROME capability.");
        return false;
    }
    // Three-channel pixels have no filter tile and no sensor levels to read; addLevels gives them
    // a fixed white.
    if (!mIsSingle) return true;
    if (convertCFA(mArrangement, mFilterColours) != 0) {
        VYN_LOGE(ALGO_DNG, "Invalid CFA from camera characteristics");
        return false;
    }
    return readBlackLevels() && readWhiteLevel();
}

bool DngBuild::readArrays() {
    // Without an array that fits the image, the crop and the opcodes would have no frame to refer
    // to, so the build fails.
    if (const auto array = findArray(mCreator.mCharacteristics.get(), mWidth, mHeight)) {
        mArray = *array;
        return true;
    }
    if (mWidth == 0 || mHeight == 0)
        VYN_LOGE(ALGO_DNG, "Pre-correction active area is too small.");
    else
        VYN_LOGE(ALGO_DNG,
                 "Height and width of image buffer did not match height and width of either the "
                 "preCorrectionActiveArraySize or the pixelArraySize.");
    return false;
}

bool DngBuild::readBlackLevels() {
    // One level for each place of the repeat tile: 1 by 1 on a monochrome sensor, else 2 by 2.
    // addLevels writes the same dimensions, so the two must change together.
    const size_t count = mIsMonochrome ? 1 : 4;
    if (mFormat == RawImage::FORMAT_MOSAIC_16) {
        for (size_t i = 0; i < count; ++i) mBlackLevels.insert(mBlackLevels.end(), {0, 256});
        return true;
    }
    const auto measured = ofShot<float>(ANDROID_SENSOR_DYNAMIC_BLACK_LEVEL);
    const auto usual = ofCamera<int32_t>(ANDROID_SENSOR_BLACK_LEVEL_PATTERN);
    VYN_LOGD(ALGO_DNG, "DNGDEBUG: blackLevelInt %p, dataCount %zu", usual.data(), usual.size());
    // Four are required even on a monochrome sensor, which then uses just the first. Measured
    // levels of another length fail the build rather than fall back to the camera's pattern.
    if ((measured.empty() ? usual.size() : measured.size()) != 4) return missing(tag::BlackLevel);
    for (size_t i = 0; i < count; ++i) {
        // A fixed level of 64 becomes 64/1 and a measured 64.25 becomes 6425/100, so hundredths
        // survive.
        if (measured.empty())
            mBlackLevels.insert(mBlackLevels.end(), {saturate<uint32_t>(usual[i]), 1});
        else
            mBlackLevels.insert(mBlackLevels.end(), {saturate<uint32_t>(measured[i] * 100), 100});
    }
    return true;
}

bool DngBuild::readWhiteLevel() {
    mWhiteLevel = kWhite16;
    // Samples of this format are scaled to the full 16 bits, so the sensor's own white level
    // doesn't apply.
    if (mFormat == RawImage::FORMAT_MOSAIC_16) return true;
    const auto white = ofCamera<int32_t>(ANDROID_SENSOR_INFO_WHITE_LEVEL);
    if (white.empty()) return missing(tag::WhiteLevel);
    mWhiteLevel = static_cast<uint32_t>(white[0]);
    return true;
}

// ---- images

bool DngBuild::addSubIfd(DngIfd ifd, SubIfdType type, const char* name) {
    if (mWriter->addSubIfd(DNG_IFD_MAIN, ifd, type) == 0) return true;
    VYN_LOGE(ALGO_DNG, "Failed to add %s %u to IFD %u", name, ifd, DNG_IFD_MAIN);
    return false;
}

// The main directory has to exist first, as the others hang from it. Place, preview and raw
// directories are made on demand, which is why later steps ask hasIfd.
bool DngBuild::addDirectories() {
    const bool hasPlace = mCreator.mExif.hasGpsPosition != 0;
    const bool hasPreview = mCreator.mThumbnail.format != THUMBNAIL_NONE;
    return mWriter->addIfd(DNG_IFD_MAIN) == 0 && addSubIfd(DNG_IFD_EXIF, SubIfdType::EXIF, "EXIF IFD") &&
           (!hasPlace || addSubIfd(DNG_IFD_GPS, SubIfdType::GPSINFO, "GpsInfo IFD")) &&
           (!hasPreview || addSubIfd(DNG_IFD_PREVIEW, SubIfdType::SUBIFD, "SubIFD")) &&
           (!mIsSingle || addSubIfd(DNG_IFD_RAW, SubIfdType::SUBIFD, "SubIFD"));
}

bool DngBuild::addImages() {
    const uint16_t kind = mIsMosaic ? kColourFilters : kLinear;
    if (!mIsSingle) return addImage(DNG_IFD_MAIN, {mWidth, mHeight, false, 16, 3, kUncompressed, kind});
    // Both images get the same kind and depth, so the same levels and colour tags fit either one.
    // isReduced becomes the 1 in NewSubfileType by which readers tell the single pixel from the
    // full image.
    return addImage(DNG_IFD_MAIN, {1, 1, true, 16, 1, kUncompressed, kind}) &&
           addImage(DNG_IFD_RAW, {mWidth, mHeight, false, 16, 1, kUncompressed, kind});
}

bool DngBuild::addImage(DngIfd ifd, const Image& image) {
    constexpr uint16_t kInch = 2, kInterleaved = 1;
    return longs(ifd, tag::NewSubfileType, {image.isReduced}) && longs(ifd, tag::ImageWidth, {image.width}) &&
           longs(ifd, tag::ImageLength, {image.height}) &&
           add(ifd, tag::BitsPerSample, std::vector<uint16_t>(image.samples, image.bits)) &&
           shorts(ifd, tag::Compression, {image.compression}) &&
           shorts(ifd, tag::PhotometricInterpretation, {image.photometric}) &&
           shorts(ifd, tag::SamplesPerPixel, {image.samples}) && longs(ifd, tag::XResolution, {72, 1}) &&
           longs(ifd, tag::YResolution, {72, 1}) && shorts(ifd, tag::ResolutionUnit, {kInch}) &&
           shorts(ifd, tag::PlanarConfiguration, {kInterleaved});
}

// What the samples of a raw image mean.
bool DngBuild::addLevels(DngIfd ifd) {
    if (!mIsSingle) return longs(ifd, tag::WhiteLevel, {kWhite16, kWhite16, kWhite16});
    const uint16_t side = mIsMonochrome ? 1 : 2;
    const bool isDone = shorts(ifd, tag::BlackLevelRepeatDim, {side, side}) &&
                        add(ifd, tag::BlackLevel, mBlackLevels) && longs(ifd, tag::WhiteLevel, {mWhiteLevel});
    // A monochrome image stops here, since a filter pattern would make readers demosaic it.
    if (!isDone || !mIsMosaic) return isDone;
    constexpr uint16_t kRectangular = 1;
    return shorts(ifd, tag::CFARepeatPatternDim, {2, 2}) &&
           add(ifd, tag::CFAPattern, std::span<const uint8_t>(mFilterColours)) &&
           bytes(ifd, tag::CFAPlaneColor, {0, 1, 2}) && shorts(ifd, tag::CFALayout, {kRectangular});
}

bool DngBuild::addCrop(DngIfd ifd) {
    const uint32_t width = static_cast<uint32_t>(mArray.width), height = static_cast<uint32_t>(mArray.height);
    // The offsets count when the image still has the border around the array; without it the array
    // starts at the first pixel.
    const uint32_t left = static_cast<uint32_t>(mArray.hasBorder ? mArray.left : 0);
    const uint32_t top = static_cast<uint32_t>(mArray.hasBorder ? mArray.top : 0);
    // The crop origin is relative to the active area, hence 0, 0. ActiveArea runs top, left,
    // bottom, right: with a border, an array of 4000 by 3000 at left 8 and top 4 gives {4, 8,
    // 3004, 4008}.
    return longs(ifd, tag::DefaultCropOrigin, {0, 0}) && longs(ifd, tag::DefaultCropSize, {width, height}) &&
           longs(ifd, tag::ActiveArea, {top, left, top + height, left + width}) &&
           longs(ifd, tag::DefaultScale, {1, 1, 1, 1});
}

bool DngBuild::makeOpcodes() {
    const SensorImage image{mCreator.mCharacteristics.get(), mCreator.mResults, mArray, mIsMosaic, mArrangement};
    // Shading and bad pixels are corrected for FORMAT_MOSAIC alone, while the lens correction is
    // tried for each single-sample format.
    return (mFormat != RawImage::FORMAT_MOSAIC || makeSampleOpcodes(image, mSampleOpcodes)) &&
           makeLensOpcodes(image, mLensOpcodes);
}

bool DngBuild::addOpcodes(DngIfd ifd) {
    return (mSampleOpcodes.empty() || add(ifd, tag::OpcodeList2, mSampleOpcodes)) &&
           (mLensOpcodes.empty() || add(ifd, tag::OpcodeList3, mLensOpcodes));
}

// The strips of a JPEG are made from those of its pixels: one, as long as the JPEG is.
bool DngBuild::addStrips() {
    const auto strips = [this](DngIfd ifd, const char* name) {
        // A directory that was not made counts as done, so the calls below needn't know which ones
        // exist.
        if (!mWriter->hasIfd(ifd) || mWriter->addStrip(ifd) == 0) return true;
        VYN_LOGE(ALGO_DNG, "Could not %s image strip tags.", name);
        return false;
    };
    if (!strips(DNG_IFD_MAIN, "setup main") || !strips(DNG_IFD_RAW, "setup RGB main") ||
        !strips(DNG_IFD_PREVIEW, "thumbnail"))
        return false;
    const DNGCreator::Thumbnail& preview = mCreator.mThumbnail;
    if (preview.format != THUMBNAIL_JPEG) return true;
    // These must follow addStrip, or its figures for bare pixels would stand instead.
    return longs(DNG_IFD_PREVIEW, tag::StripOffsets, {1}) &&  // set when the file is written
           longs(DNG_IFD_PREVIEW, tag::StripByteCounts, {static_cast<uint32_t>(preview.size)}) &&
           longs(DNG_IFD_PREVIEW, tag::RowsPerStrip, {preview.height});
}

// ---- what the file says of itself

bool DngBuild::addIdentity() {
    constexpr DngIfd ifd = DNG_IFD_MAIN;
    const VYNExifData& exif = mCreator.mExif;
    const std::string device = vynGetProp("ro.product.model") + "-" + vynGetProp("ro.product.manufacturer") + "-" +
                               vynGetProp("ro.product.brand");
    if (!mCreator.mDescription.empty()) VYN_LOGI(ALGO_DNG, "mDescription::%s", mCreator.mDescription.c_str());
    return text(ifd, tag::ImageDescription, mCreator.mDescription) && text(ifd, tag::Make, exif.exif_manufacture) &&
           text(ifd, tag::Model, exif.exif_model) && text(ifd, tag::UniqueCameraModel, device) &&
           text(ifd, tag::Software, vynGetProp("ro.build.fingerprint")) && text(ifd, tag::Copyright, "") &&
           text(ifd, tag::DateTime, exif.dateTime) && shorts(ifd, tag::Orientation, {mCreator.mOrientation}) &&
           bytes(ifd, tag::Tiff, {1, 0, 0, 0}) && bytes(ifd, tag::DNGVersion, {1, 4, 0, 0}) &&
           bytes(ifd, tag::DNGBackwardVersion, {1, 1, 0, 0});
}

bool DngBuild::addPreview() {
    const DNGCreator::Thumbnail& preview = mCreator.mThumbnail;
    if (preview.format == THUMBNAIL_NONE) return true;
    constexpr DngIfd ifd = DNG_IFD_PREVIEW;
    const bool isJpeg = preview.format == THUMBNAIL_JPEG;
    const uint16_t compression = isJpeg ? kJpegCompression : kUncompressed, kind = isJpeg ? kYcbcr : kRgb;
    // Three samples of 8 bits in either case; the subsampling and positioning tags describe YCbCr,
    // so RGB goes without them.
    return addImage(ifd, {preview.width, preview.height, true, 8, 3, compression, kind}) &&
           shorts(ifd, tag::Orientation, {mCreator.mOrientation}) &&
           (!isJpeg || (shorts(ifd, tag::YCBCRSUBSAMPLING, {1, 1}) && shorts(ifd, tag::YCBCRPOSITIONING, {2})));
}

}  // namespace android
