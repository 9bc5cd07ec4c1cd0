/*
 * Turns one RAW capture record into an uncompressed DNG. The encode entry maps the pixels, gathers
 * metadata, EXIF values and a borrowed JPEG preview in members, then writes. The writeImage
 * overloads for a file and for memory wrap their target in a stream and meet in a third, which
 * builds the directories and hands the writer their strips. Members must be filled before writing,
 * and a length of 0 means failure.
 */
#include "dng/DNGCreator.h"

#include "dng/DngBuild.h"
#include "encode/JpegExif.h"
#include "model/CameraMap.h"
#include "model/CaptureImages.h"
#include "model/ExtensionBlocks.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <vector>

namespace android {

using vyn_img_utils::Endianness;

// Takes over fd and closes it whether or not the encoding worked. A failed close gives -1 even
// after a complete write.
int DNGCreator::dngUncompressedEncode(int fd, uint32_t width, uint32_t height, const PictralData& data,
                                      AHardwareBuffer* picture) {
    VYN_TRACE("DNGCreator::dngCodecProcess");
    size_t length = 0;
    if (!data.pParamsHolder) {
        VYN_LOGE(ALGO_DNG, "pProcData->pParamsHolder is NULL");
    } else if (data.rawImage && mapPixels(*data.rawImage)) {
        RawImage& image = *data.rawImage;
        overrideMeta(image.width, image.height, data);
        fillExifData(data);
        // The lock must last until writeImage returns, because the thumbnail only keeps a pointer
        // into the locked plane. Without a lock, or with a codecSize beyond the plane, no new
        // thumbnail is set and the DNG is still written.
        const PlaneLock preview(picture, kLockReadWrite);
        if (preview && data.codecSize <= preview.planes.size)
            setThumbnail(preview.planes.planes[0].data, data.codecSize, width, height, THUMBNAIL_JPEG);
        length = writeImage(fd, image);
    }
    // Gathered output may already have reached the file when a later write fails, so the file is
    // cut to zero bytes rather than left half written.
    if (length == 0 && fd >= 0 && ftruncate(fd, 0) != 0) VYN_LOGW(ALGO_DNG, "a broken DNG stays: %s", strerror(errno));
    if (fd >= 0 && close(fd) != 0) {
        VYN_LOGE(ALGO_DNG, "Failed to close file descriptor:%s\n", strerror(errno));
        return -1;
    }
    return length > 0 ? 0 : -1;
}

// ---- what the record and its metadata say

void DNGCreator::overrideMeta(uint32_t width, uint32_t height, const PictralData& data) {
    mCharacteristics.reset(VYNMetadata::copyMetadata(data.staticMetadata));
    if (!findArray(mCharacteristics.get(), width, height)) {  // a part of the sensor's pixels, or a scaled image
        // For an image of 4000 x 3000 this is {0, 0, 4000, 3000}: the active array takes all four
        // numbers, the pixel array only the last two.
        const int32_t array[] = {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)};
        const bool isMaximum = isMaximumResolutionModeImage(mCharacteristics.get(), width, height);
        const auto set = [&](int tag, std::span<const int32_t> values, const char* what) {
            const auto id = static_cast<uint32_t>(getAppropriateModeTag(tag, isMaximum));
            const int count = static_cast<int>(values.size());
            if (VYNMetadata::setMetadata(mCharacteristics.get(), id, values.data(), count) != 0)
                VYN_LOGE(ALGO_DNG, "set metadata:%s failed!", what);
            else
                VYN_LOGI(ALGO_DNG, "set metadata:%s successed!", what);
        };
        set(ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE, array,
            "ANDROID_SENSOR_INFO_PRE_CORRECTION_ACTIVE_ARRAY_SIZE to preActiveArraySize");
        set(ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE, std::span(array).subspan(2),
            "ANDROID_SENSOR_INFO_PIXEL_ARRAY_SIZE to pixelMaxResolution");
    }
    // Keeps a metaIndex outside the array usable: -1 reads entry 0, and one that is too large
    // reads the last entry. fillExifData reads mResults, so this must run first.
    mResults = data.logicMetadata[std::clamp(data.metaIndex, 0, kMaxInputFrames - 1)];
    mTagNames = &vendorTags(data.pVendorTAG);
}

void DNGCreator::fillExifData(const PictralData& data) {
    const auto degrees = metadataValues<int32_t>(mResults, ANDROID_JPEG_ORIENTATION);
    if (degrees.empty())
        VYN_LOGE(ALGO_DNG, "rotation get fail, set to default 90");
    else
        VYN_LOGI(ALGO_DNG, "rotation: %d", degrees[0]);
    setOrientation(exifOrientation(degrees.empty() ? 90 : degrees[0]));

    fillExifDevice(&mExif);
    fillExifCaptureTime(&mExif, data);
    fillExifGps(&mExif, data);
    fillExifWhiteBalance(&mExif, data);
    fillExifSensor(&mExif, data);
    mExif.flash_value = exifFlashValue(mResults, data.param("burst_shot", false));

    int32_t flags = data.param("picture_exif_flag", 0);
    if (data.pLocalHDRInfo && data.pLocalHDRInfo->localHdrValid)
        flags |= data.pLocalHDRInfo->asUltraHdr ? TAG_FLAG_ULTRA_HDR : TAG_FLAG_LOCAL_HDR;
    snprintf(mExif.exifcomments, sizeof(mExif.exifcomments), "kelmar_%d", flags);
    VYN_LOGI(ALGO_DNG, "exifcomments : %s", mExif.exifcomments);

    mBayerPattern = data.param("dng_bayer_pattern_type", -1);
    mBaselineExposure = data.param("dng_baseline_exposure", 0.f);
}

void DNGCreator::setGpsTags(const GpsData& gps) {
    std::ranges::copy(gps.mLatitude, mExif.exif_latitude);
    std::ranges::copy(gps.mLongitude, mExif.exif_longitude);
    std::ranges::copy(gps.mTimeStamp, mExif.doc_exif_gpsTimeStamp);
    std::ranges::copy(gps.mLatitudeRef, mExif.exif_lat_ref);
    std::ranges::copy(gps.mLongitudeRef, mExif.exif_lon_ef);
    std::ranges::copy(gps.mDate, mExif.doc_exif_gpsDateStamp);
    mExif.exif_altitude = gps.mAltitude;
    mExif.exif_altitude_ref = gps.mAltitudeRef;
    mExif.hasGpsPosition = 1;
    // The position can be there without a time: an empty date string leaves hasGpsTime at 0 while
    // hasGpsPosition stays 1.
    mExif.hasGpsTime = gps.mDate[0] != '\0';
}

int DNGCreator::setThumbnail(const uint8_t* data, size_t size, uint32_t width, uint32_t height,
                             ThumbnailFormat format) {
    if (!data || size == 0 || width == 0 || height == 0 || format == THUMBNAIL_NONE) {
        VYN_LOGE(ALGO_DNG, "Thumbnail set failed");
        return vyn_img_utils::BAD_VALUE;
    }
    // Stores the pointer, not the bytes, so the data must stay readable until the image is
    // written. A refused call returns earlier and leaves the previous thumbnail in place.
    mThumbnail = {data, size, width, height, format};
    VYN_LOGI(ALGO_DNG, "Thumbnail set success");
    return 0;
}

// ---- the file

size_t DNGCreator::writeImage(int fd, const RawImage& image) {
    if (fd < 0 || !image.data) {
        VYN_LOGE(ALGO_DNG, "Output fd %d or input buffer %p error!", fd, image.data);
        return 0;
    }
    FdOutputStream output(fd);
    const size_t length = writeImage(output, image);
    // The last gathered bytes leave only in close, so the length is valid only once that has
    // succeeded.
    if (length == 0 || output.close() != 0) return 0;
    VYN_LOGI(ALGO_DNG, "len: %zu.", length);
    return length;
}

size_t DNGCreator::writeImage(uint8_t* out, size_t capacity, const RawImage& image) {
    if (!out || !image.data) {
        VYN_LOGE(ALGO_DNG, "Output Buffer %p or input buffer %p error!", out, image.data);
        return 0;
    }
    BufferOutputStream output(out, capacity);
    return writeImage(output, image) > 0 ? output.getPosition() : 0;
}

// The pixels go into the output as they lie, so the file has the byte order of the samples.
size_t DNGCreator::writeImage(vyn_img_utils::Output& output, const RawImage& image) {
    VYN_TRACE("DNGCreator::writeImage");
    const auto writer = DngBuild(*this, image.width, image.height, image.format).setup();
    if (!writer) {
        VYN_LOGE(ALGO_DNG, "TiffWriter is nullptr");
        return 0;
    }
    const auto* const pixels = static_cast<const uint8_t*>(image.data);
    const uint32_t samples = image.format == RawImage::FORMAT_THREE_CHANNELS ? 3 : 1, pixelBytes = 2 * samples;
    // Records without strides describe packed pixels.
    const uint32_t pixelStride = std::max(image.pixelStride, pixelBytes);
    // Strides of 0 become packed ones: 4000 pixels of one sample give 2 and 8000 bytes. A larger
    // row stride is kept, and its padding is skipped while writing.
    const uint32_t rowStride = std::max(image.rowStride, pixelStride * image.width);
    std::vector<DirectStripSource> sources;
    if (writer->hasIfd(DNG_IFD_RAW)) {
        // With a separate RAW directory the main one gets just the first pixel, as a 1 x 1 image,
        // and the full picture goes into the other.
        sources.push_back({DNG_IFD_MAIN, pixels, {1, 1, pixelStride, rowStride, 0, 2, samples}});
        sources.push_back({DNG_IFD_RAW, pixels, {image.width, image.height, pixelStride, rowStride, 0, 2, samples}});
    } else {
        sources.push_back({DNG_IFD_MAIN, pixels, {image.width, image.height, pixelStride, rowStride, 0, 2, samples}});
    }
    if (writer->hasIfd(DNG_IFD_PREVIEW)) {
        VYN_LOGV(ALGO_DNG, "Adding thumbnail strip sources.");
        const Thumbnail& t = mThumbnail;
        const auto size = static_cast<uint32_t>(t.size);
        // JPEG bytes have no rows, so they pass as a single row of one-byte pixels, which makes
        // the strip's length check come out at exactly t.size. Other thumbnails are packed rows of
        // three bytes per pixel.
        sources.push_back(
            t.format == THUMBNAIL_JPEG
                ? DirectStripSource(DNG_IFD_PREVIEW, t.data, {size, 1, 1, size, 0, 1, 1})
                : DirectStripSource(DNG_IFD_PREVIEW, t.data, {t.width, t.height, 3, 3 * t.width, 0, 1, 3}));
    }
    VYN_LOGV(ALGO_DNG, "Using direct-type strip source.");
    std::vector<const vyn_img_utils::StripSource*> list;
    // Pointers are taken only after the last push_back, since a growing vector moves its elements.
    for (const DirectStripSource& source : sources) list.push_back(&source);

    VYN_TRACE("DNGCreator::TiffWriter::write");
    const int status = writer->write(&output, list, Endianness::LITTLE);
    if (status == 0) return writer->getFileSize();
    VYN_LOGE(ALGO_DNG, "write failed with error %d.", status);
    return 0;
}

}  // namespace android
