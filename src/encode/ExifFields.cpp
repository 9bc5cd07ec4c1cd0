/*
 * Fills the EXIF record of a picture with device, time, position, lens and exposure values.
 * fillJpegExifData looks up the metadata and lets ExifFields::fill run the steps in turn, some of
 * which read what earlier ones left in the record or in mAperture. Where the metadata lacks a
 * value, the step usually logs that and leaves the field as it came, so the caller's initial
 * contents can show through. The free functions don't depend on the class: those that need
 * metadata fetch it from the capture themselves.
 */
#include "encode/ExifParts.h"

#include "base/VYNJsonParser.h"
#include "base/VYNProperties.h"
#include "base/VYNText.h"
#include "model/CameraMap.h"
#include "model/ExposureFunctions.h"
#include "model/ExtensionBlocks.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>

namespace android {
namespace {

constexpr char kNoTag[] = "vendor tag not exist !!!";

// Cuts the text to N - 1 characters. std::string::copy returns how many it wrote but adds no zero,
// so that is put behind them here.
template <size_t N>
void setText(char (&to)[N], const std::string& text) {
    to[text.copy(to, N - 1)] = '\0';
}

// The denominator sets the precision: 1.5 with 100 gives 150/100.
exif_rational_t fraction(double value, uint32_t denominator) {
    return {saturate<int32_t>(value * denominator), denominator};
}
// Of a value that comes in single precision: widened first, 5.58 mm would lose a thousandth.
exif_rational_t fraction(float value, uint32_t denominator) {
    return {saturate<int32_t>(value * static_cast<float>(denominator)), denominator};
}

// ---- position and time

// The client's latitude, longitude and altitude. It prints the smallest double for an altitude that it doesn't know.
bool readClientPosition(std::string text, std::array<double, 3>& position) {
    constexpr std::string_view kUnknown = "4.9E-324";
    const std::string given = text;
    const size_t at = text.find(kUnknown);
    // With exactly one character behind it, the unknown value is the last number, the altitude,
    // and 0.0 takes its place. Anywhere else it makes the position useless, so the text is emptied
    // below and the parse fails.
    if (at != std::string::npos && at + kUnknown.size() + 1 == text.size()) {
        text.replace(at, kUnknown.size(), "0.0");
        VYN_LOGW(SW_JPEG, "gps altitude error : %s, modify location as : %s", given.c_str(), text.c_str());
    } else if (at != std::string::npos) {
        text.clear();
    }
    // Fewer than three numbers count as no position at all, though some of the array may be
    // written by then.
    if (VYNParamsHolder::Converter<double>::str2array(text, position.data(), 3) == 3) return true;
    VYN_LOGE(SW_JPEG, "gps location error : %s", given.c_str());
    return false;
}

void setAngle(exif_rational_t (&to)[3], double angle) {
    const double degrees = std::trunc(std::fabs(angle));
    const double minutes = (std::fabs(angle) - degrees) * 60;
    // Rounding can reach 6000, a full minute. It is held at 59.99 seconds, as nothing is carried
    // over into the minutes.
    const double hundredths = std::min(std::round((minutes - std::trunc(minutes)) * 6000), 5999.0);
    to[0] = fraction(degrees, 1);
    to[1] = fraction(minutes, 1);
    to[2] = {saturate<int32_t>(hundredths), 100};
}

void setPosition(VYNExifData& exif, const std::array<double, 3>& position) {
    const auto& [latitude, longitude, altitude] = position;
    // NaN and infinity have no degrees to split. Returning here leaves hasGpsPosition as it was.
    if (!std::isfinite(latitude) || !std::isfinite(longitude)) {
        VYN_LOGE(SW_JPEG, "gps location error : %f, %f", latitude, longitude);
        return;
    }
    setAngle(exif.exif_latitude, latitude);
    setText(exif.exif_lat_ref, latitude < 0 ? "S" : "N");
    setAngle(exif.exif_longitude, longitude);
    setText(exif.exif_lon_ef, longitude < 0 ? "W" : "E");
    exif.exif_altitude = fraction(std::fabs(altitude), 1000);
    // The fraction above carries the height without its sign; 1 here means below sea level.
    exif.exif_altitude_ref = altitude < 0;
    exif.hasGpsPosition = 1;

    const exif_rational_t *lat = exif.exif_latitude, *lon = exif.exif_longitude;
    VYN_LOGD(SW_JPEG, "exifData->exif_latitude: [0] %d,%d [1] %d,%d [2] %d,%d  exifData->exif_lat_ref: %s",
             lat[0].numerator, lat[0].denominator, lat[1].numerator, lat[1].denominator, lat[2].numerator,
             lat[2].denominator, exif.exif_lat_ref);
    VYN_LOGD(SW_JPEG, "exifData->exif_longitude: [0] %d,%d [1] %d,%d [2] %d,%d  exifData->exif_lon_ef: %s",
             lon[0].numerator, lon[0].denominator, lon[1].numerator, lon[1].denominator, lon[2].numerator,
             lon[2].denominator, exif.exif_lon_ef);
    VYN_LOGD(SW_JPEG, "exifData->exif_altitude:%d,%d  exifData->exif_altitude_ref: %d", exif.exif_altitude.numerator,
             exif.exif_altitude.denominator, exif.exif_altitude_ref);
}

// Takes seconds since 1970. EXIF wants the GPS stamps in UTC, hence gmtime_r and not local time.
// If the conversion fails, neither the stamps nor hasGpsTime change.
void setUtcTime(VYNExifData& exif, time_t seconds) {
    tm utc;
    if (!gmtime_r(&seconds, &utc)) return;
    exif_rational_t* const time = exif.doc_exif_gpsTimeStamp;
    time[0] = {utc.tm_hour, 1};
    time[1] = {utc.tm_min, 1};
    time[2] = {utc.tm_sec, 1};
    strftime(exif.doc_exif_gpsDateStamp, sizeof(exif.doc_exif_gpsDateStamp), "%Y:%m:%d", &utc);
    exif.hasGpsTime = 1;
    VYN_LOGD(SW_JPEG,
             "exifData->doc_exif_gpsTimeStamp: [0] %d,%d [1] %d,%d [2] %d,%d  exifData->doc_exif_gpsDateStamp: %s",
             time[0].numerator, time[0].denominator, time[1].numerator, time[1].denominator, time[2].numerator,
             time[2].denominator, exif.doc_exif_gpsDateStamp);
}

// ---- the other values of a picture

class ExifFields {
public:
    ExifFields(VYNExifData& record, PictralData& capture, const ExifMetadata& values)
        : exif(record), data(capture), metadata(values) {}

    void fill();

private:
    void fillComment();
    int32_t pictureFlags() const;
    void fillOrientation();
    void fillSize();
    void fillAperture();
    void fillFlash();
    void fillExposureProgram();
    void fillMetering();
    void fillZoom();
    void fillFocalLength();
    void fillLensModel();
    void fillQuality();
    void fillExposureBias();

    VYNExifData& exif;
    PictralData& data;
    const ExifMetadata& metadata;
    float mAperture = 0;  // of the lens; 0: not known
};

void ExifFields::fill() {
    fillExifDevice(&exif);
    fillExifCaptureTime(&exif, data);
    fillComment();
    fillExifWhiteBalance(&exif, data);
    fillOrientation();
    // 1 places the colour samples in the centre between the brightness samples.
    exif.ycbcrPositioning = 1;
    exif.resolutionUnit = 2;  // inches
    exif.xResolution = exif.yResolution = {72, 1};
    fillExifExposure(exif, data, metadata);
    fillFocalLength();
    fillSize();
    fillExifGps(&exif, data);
    fillAperture();
    fillFlash();
    fillExposureProgram();
    setText(exif.exifVersion, "0231");                  // the first one with a time offset
    // The fourth byte is the literal's closing zero, which EXIF reads as no further component.
    memcpy(exif.componentsConfiguration, "\1\2\3", 4);  // Y, Cb, Cr
    fillMetering();
    fillMakerNote(exif.makerNote, sizeof(exif.makerNote), &data);
    setText(exif.flashpixVersion, "0100");
    exif.exif_color_space = 1;  // sRGB
    fillExifSensor(&exif, data);
    fillZoom();
    fillExifStatistics(exif, metadata);
    exif.sceneCaptureType = 0;
    // Must follow fillExifDevice, fillFocalLength and fillAperture, since the text is made from
    // the model name, the focal length and mAperture.
    fillLensModel();
    // R98 is the index that belongs to the sRGB colour space set above.
    setText(exif.interopIndex, "R98");
    setText(exif.interopVersion, "1.0");
    fillQuality();
    fillExifDebugData(exif, data, metadata);
    exif.writeIccProfile = data.param("dcip3_enable", 0);
    VYN_LOGD(SW_JPEG, "supportDCIP3: %d", exif.writeIccProfile);
    fillExposureBias();
}

// Starts with the bits that the capture brings in picture_exif_flag. The conditions below add bits
// and don't clear those already set.
int32_t ExifFields::pictureFlags() const {
    const auto isSet = [this](const char* key) { return data.param(key, false); };
    int32_t flags = data.param("picture_exif_flag", 0);
    // Valid local HDR data decides alone; ultra_hdr_enable is asked just when there is none.
    if (data.pLocalHDRInfo && data.pLocalHDRInfo->localHdrValid)
        flags |= data.pLocalHDRInfo->asUltraHdr ? TAG_FLAG_ULTRA_HDR : TAG_FLAG_LOCAL_HDR;
    else if (isSet("ultra_hdr_enable"))
        flags |= isSet("heif_enable") ? TAG_FLAG_HEIF_GAINMAP : TAG_FLAG_ULTRA_HDR;

    // For the front camera a hair mask is enough, even without a depth map.
    const bool hasDepth = (data.pRearDepth && data.pRearDepth->depth) ||
                          (data.pFrontDepth && (data.pFrontDepth->depth.data || data.pFrontDepth->hairMask.data));
    // Depth alone doesn't set the flag: the edit switch and the NV21 source picture have to be
    // there as well.
    if (isSet("blur_edit_enable") && data.pSrcUltraHDRInfo && data.pSrcUltraHDRInfo->nv21Image && hasDepth)
        flags |= TAG_FLAG_DEPTH;
    if ((data.watermarkImage && isSet("watermark_edit_enable")) || isSet("watermark_stellwick_enable"))
        flags |= TAG_FLAG_WATERMARK;
    if (data.param("group_photo_on_off", 0) != 0) flags |= TAG_FLAG_GROUP_PHOTO;
    if (data.param("livephoto_enable", 0) != 0) flags |= TAG_FLAG_LIVE_PHOTO;
    if (data.faceRestoreResult && isSet("facerestore_save_result")) flags |= TAG_FLAG_FACE_RESTORE;
    if (data.param("burst_capture_type", -1) == 2) flags |= TAG_FLAG_BURST;
    if (isSet("jpeg_callback_for_defer_job") && isSet("defer_job_all_quick_visible")) flags |= TAG_FLAG_DEFERRED_QUICK;
    return flags;
}

void ExifFields::fillComment() {
    // The bits are written as one decimal number, so a picture without flags gets "kelmar_0".
    setText(exif.exifcomments, "kelmar_" + std::to_string(pictureFlags()));
    VYN_LOGD(SW_JPEG, "exifData->exifcomments : %s", exif.exifcomments);
}

// Three sources, and the first that applies wins. Pictures from the camera extension get 0. For a
// single JPEG from another application the parameter already holds the EXIF value and is stored
// unchanged. The others carry degrees in the metadata, which exifOrientation translates.
void ExifFields::fillOrientation() {
    if (data.param("is_from_camera_extension", false)) {
        exif.exif_rotate = 0;
        return;
    }
    if (data.param("is_single_jpeg_from_3rd_app", false)) {
        exif.exif_rotate = data.param("jpeg_exif_tag_orientation", 0);
        VYN_LOGI(SW_JPEG, "singleJpeg write orientation %d", exif.exif_rotate);
        return;
    }
    const auto degrees = metadata.get<int32_t>(ANDROID_JPEG_ORIENTATION);
    if (!degrees) {
        VYN_LOGE(SW_JPEG, "%s", kNoTag);
        return;
    }
    exif.exif_rotate = exifOrientation(*degrees);
    VYN_LOGD(SW_JPEG, "exifData->exif_rotate : %d", exif.exif_rotate);
}

void ExifFields::fillFocalLength() {
    const auto millimetres = metadata.get<float>(ANDROID_LENS_FOCAL_LENGTH);
    if (!millimetres) {
        VYN_LOGE(SW_JPEG, "%s", kNoTag);
        return;
    }
    exif.exif_focal_length = fraction(*millimetres, 1000);
    VYN_LOGD(SW_JPEG, "exifData->exif_focal_length : %d, %d", exif.exif_focal_length.numerator,
             exif.exif_focal_length.denominator);
}

void ExifFields::fillSize() {
    VynBufferDesc image;
    // The size comes from the first input buffer, whatever other inputs the capture has.
    camVynBufferDesc(data.vynInputBuff[0].imageBuffer, &image);
    exif.imageWidth = image.width;
    exif.imageHeight = image.height;
    VYN_LOGD(SW_JPEG, "exifData->imageWidth imageHeight : %d, %d", exif.imageWidth, exif.imageHeight);
}

// Pictures with a computed blur name the f-number that it imitates.
void ExifFields::fillAperture() {
    const auto aperture = metadata.get<float>(ANDROID_LENS_APERTURE);
    // Written this way round, the test also turns away NaN, which a test for <= 0 would let
    // through. The logarithm below needs a positive number.
    if (!aperture || !(*aperture > 0)) {
        VYN_LOGW(SW_JPEG, "%s", kNoTag);
        return;
    }
    mAperture = *aperture;
    // EXIF states apertures as twice the base-2 logarithm of the f-number: f/2 gives 200/100 and
    // f/4 gives 400/100.
    exif.exif_aperture = exif.maxApertureValue = fraction(2 * std::log(double{mAperture}) / std::log(2.0), 100);

    const bool isBlurred = data.capMode == CAP_MODE_PORTRAIT || data.capMode == CAP_MODE_FRONT_PORTRAIT ||
                           (data.capMode == CAP_MODE_COMMON_VIDEO && data.param("blur_status", false));
    // Just exif_f_number takes the imitated value. The aperture fields above and the lens model
    // keep that of the lens.
    const float shown = isBlurred ? static_cast<float>(data.param("blur_show", 16.0)) : mAperture;
    size_t count = 0;
    // The entry's content doesn't matter, only whether it exists: f/1.5 is then written as
    // 150/100, otherwise as 15/10.
    VYNJsonParser::getJsonMetadata("com.kelmar.vyn.two.significant.figures", nullptr, &count, "");
    exif.exif_f_number = fraction(shown, count > 0 ? 100 : 10);
    VYN_LOGD(SW_JPEG, "exifData->exif_aperture : %d, %d; exifData->exif_f_number: %d, %d", exif.exif_aperture.numerator,
             exif.exif_aperture.denominator, exif.exif_f_number.numerator, exif.exif_f_number.denominator);
}

void ExifFields::fillFlash() {
    const int facing = data.param("lens_facing", 1);
    // An odd value is logged and nothing more; the flash value below doesn't depend on it.
    if (facing < 0 || facing > 2) VYN_LOGW(SW_JPEG, "getAlgoMetaData pParams->lensFacing: %d is not correct.", facing);
    exif.flash_value = exifFlashValue(metadata.block, data.param("burst_shot", false));
}

void ExifFields::fillExposureProgram() {
    struct FrameInfo {
        uint16_t program;
        uint8_t sceneType;
        uint16_t mode;
        float brightness;
    };
    // The struct is read from the entry's bytes, so its layout including the padding is fixed: 2
    // bytes, 1 and one unused, 2 and two unused, then 4. Another order or type of the fields would
    // misread the entry.
    static_assert(sizeof(FrameInfo) == 12);
    const auto info = metadata.get<FrameInfo>("com.kelmar.aec.frame.info");
    if (!info) {
        VYN_LOGW(SW_JPEG, "com.kelmar.AECFrameInfo vendor tag not exist !!!");
        return;
    }
    exif.exif_exposure_mode = info->mode;
    exif.exif_exposure_program = info->program;
    exif.exif_brightenss = fraction(info->brightness, 100);
    exif.exif_scene_type = info->sceneType;
    VYN_LOGD(SW_JPEG,
             "exifData->exif_exposure_mode : %d ,exifData->exif_exposure_program : "
             "%d,exifData->exif_brightenss.numerator : %d, exifData->exif_brightenss.denominator : %d, "
             "exifData->exif_scene_type : %d,brightnessValue :%f",
             exif.exif_exposure_mode, exif.exif_exposure_program, exif.exif_brightenss.numerator,
             exif.exif_brightenss.denominator, exif.exif_scene_type, info->brightness);
}

void ExifFields::fillMetering() {
    const auto mode = metadata.get<int32_t>("org.codeaurora.qcamera3.exposure_metering.exposure_metering_mode");
    if (!mode) return;
    // EXIF counts these modes from 1 and keeps 0 for unknown, so 2 becomes 3, while -1 or 7 become
    // 0.
    exif.exif_metering_mode = *mode >= 0 && *mode <= 2 ? *mode + 1 : 0;  // average, centre-weighted, spot
    VYN_LOGD(SW_JPEG, "exifData->exif_metering_mode : %d", exif.exif_metering_mode);
}

void ExifFields::fillZoom() {
    const auto ratio = metadata.get<float>("com.kelmar.digital.zoom.ratio");
    if (!ratio) {
        VYN_LOGW(SW_JPEG, "%s", kNoTag);
        return;
    }
    // Ratios within 2% of 1 count as exactly 1, so 1.015 is written as 10000/10000 and not as a
    // slight zoom.
    const float zoom = std::fabs(*ratio - 1) < 0.02f ? 1.0f : *ratio;
    // Ratios that are still below 1, such as 0.6, end up here as 0/1. A ratio of 2.5 gives
    // 25000/10000.
    const bool isZoomed = zoom >= 1;  // 0/1: no digital zoom
    exif.extraParams.push_back({"exif_digital_zoom_ratio_numerator",
                                isZoomed ? std::to_string(saturate<uint32_t>(zoom * 10000 + 0.5f)) : "0"});
    exif.extraParams.push_back({"exif_digital_zoom_ratio_denominator", isZoomed ? "10000" : "1"});
}

void ExifFields::fillLensModel() {
    // This is the default by camera; the microscope and macro modes replace it whichever camera
    // took the picture.
    const char* position = data.cameraId == 0 ? "back" : "front";
    if (data.capMode == CAP_MODE_MICROSCOPE || data.capMode == CAP_MODE_MICROSCOPE_VIDEO)
        position = "micro";
    else if (data.capMode == CAP_MODE_MACRO)
        position = "macro";
    const exif_rational_t& focal = exif.exif_focal_length;
    char model[512];
    // A focal length that wasn't filled in can have a denominator of 0 and is then printed as
    // 0.00mm instead of being divided. 5580/1000 with aperture 1.8 ends in "5.58mm f/1.8".
    // snprintf cuts a text that is too long.
    snprintf(model, sizeof(model), "%s %s camera %.2fmm f/%.1f", exif.exif_model, position,
             focal.denominator ? static_cast<double>(focal.numerator) / focal.denominator : 0.0, mAperture);
    exif.extraParams.push_back({"exif_lens_model", model});
    VYN_LOGD(SW_JPEG, "exifData->exif_lens_model : %s", model);
}

void ExifFields::fillQuality() {
    const auto quality = metadata.get<uint8_t>(ANDROID_JPEG_QUALITY);
    // Without an entry, the 95 that fillJpegExifData set beforehand remains.
    if (!quality) {
        VYN_LOGW(SW_JPEG, "%s", kNoTag);
        return;
    }
    exif.jpegQuality = *quality;
    VYN_LOGI(SW_JPEG, "exifData->jpegQuality : %d", exif.jpegQuality);
}

void ExifFields::fillExposureBias() {
    const auto compensation = metadata.get<int32_t>(ANDROID_CONTROL_AE_EXPOSURE_COMPENSATION);
    if (!compensation) {
        VYN_LOGE(SW_JPEG, "%s", kNoTag);
        return;
    }
    if (!data.staticMetadata) return;
    // The size of a compensation step is a property of the camera, so it is in the static metadata
    // and not in that of the capture. The tag map serves for both.
    const ExifMetadata camera{data.staticMetadata, metadata.tags};
    const auto step = camera.get<camera_metadata_rational_t>(ANDROID_CONTROL_AE_COMPENSATION_STEP);
    if (!step) {
        VYN_LOGE(SW_JPEG, "%s", kNoTag);
        return;
    }
    const int32_t steps = saturate<int32_t>(adjustEvValue(static_cast<float>(*compensation)));
    // The compensation counts steps, so the bias is their number times the step: 2 steps of 1/3
    // give 2/3, and -2 give -2/3. The factor 1.0 makes the product a double, so that it can't
    // overflow before it is limited.
    exif.exif_exposure_bias = {saturate<int32_t>(1.0 * steps * step->numerator),
                               static_cast<uint32_t>(step->denominator)};
    VYN_LOGD(SW_JPEG, "exifData->exif_exposure_bias.numerator: %d,exifData->exif_exposure_bias.denominator: %d",
             exif.exif_exposure_bias.numerator, exif.exif_exposure_bias.denominator);
}

}  // namespace

// Falls back on the metadata of an input frame if the capture has no result of its own. The index
// is clamped, so a bad one picks the first or last slot instead of reading outside the array. The
// block can still be null, which fillJpegExifData checks.
ExifMetadata exifMetadata(const PictralData& data) {
    return {data.resultMetadata ? data.resultMetadata
                                : data.logicMetadata[std::clamp(data.metaIndex, 0, kMaxInputFrames - 1)],
            vendorTags(data.pVendorTAG)};
}

void fillExifDevice(VYNExifData* exif) {
    // The first property with a value names the model. Each try overwrites the field, so it ends
    // up empty if none has one.
    for (const char* name : kModelNames) {
        setText(exif->exif_model, vynGetProp(name));
        if (exif->exif_model[0]) break;
    }
    VYN_LOGD(SW_JPEG, "exifData->exif_model : %s", exif->exif_model);
    setText(exif->exif_manufacture, vynGetProp("ro.product.manufacturer"));
    VYN_LOGD(SW_JPEG, "exifData->exif_manufacture : %s", exif->exif_manufacture);
}

void fillExifCaptureTime(VYNExifData* exif, const PictralData& data) {
    const auto time = data.param<long long>("picture_date_time", 0);
    const std::string offset = data.param("picture_offset_time");
    // The time comes in milliseconds since 1970: 1700000000123 splits into 1700000000 seconds and
    // 123 milliseconds.
    time_t seconds = time / 1000;
    long milliseconds = time % 1000;
    // A stored picture may be made in another zone than it was taken in.
    char sign = 0;
    int hours = 0, minutes = 0;
    // All three parts and a real sign are required. "+05:30" gives 5 and 30, which adds 60 * 330 =
    // 19,800 seconds below.
    const bool hasOffset =
        sscanf(offset.c_str(), "%c%2d:%2d", &sign, &hours, &minutes) == 3 && (sign == '+' || sign == '-');
    if (hasOffset) seconds += (sign == '+' ? 60 : -60) * (hours * 60 + minutes);
    tm local;
    // With an offset, the seconds have already been shifted to the wall clock of the place, so
    // gmtime_r must split them; localtime_r would add the device's zone on top. Without an offset
    // the device's zone is the one used.
    if (!(hasOffset ? gmtime_r(&seconds, &local) : localtime_r(&seconds, &local))) {
        // The failed conversion may leave the struct unset, so it is zeroed before strftime reads
        // it.
        local = {};
        milliseconds = 0;
    }
    strftime(exif->dateTime, sizeof(exif->dateTime), "%Y:%m:%d %H:%M:%S", &local);
    snprintf(exif->subSecTime, sizeof(exif->subSecTime), "%03ld", milliseconds);
    setText(exif->offsetTime, offset);
    VYN_LOGD(SW_JPEG, "date_time : %s, subdate_time : %s, offsetdate_time : %s", exif->dateTime, exif->subSecTime,
             exif->offsetTime);
}

void fillExifGps(VYNExifData* exif, const PictralData& data) {
    const ExifMetadata metadata = exifMetadata(data);
    const auto clientTime = data.param<long long>("gps_time", 0);  // ms; 0: the client has no position
    std::array<double, 3> position{};
    // A client time settles the source. Even if the client's coordinates can't be read, those in
    // the metadata aren't used instead, and the time is still written.
    if (clientTime != 0) {
        if (readClientPosition(data.param("gps_coords"), position)) setPosition(*exif, position);
        setUtcTime(*exif, clientTime / 1000);
        return;
    }
    if (const auto coordinates = metadata.get<std::array<double, 3>>(ANDROID_JPEG_GPS_COORDINATES))
        setPosition(*exif, *coordinates);
    else
        VYN_LOGW(SW_JPEG, "vendor tag ANDROID_JPEG_GPS_COORDINATES not exist !!!");
    // Independent of the position: either can be present without the other.
    if (const auto seconds = metadata.get<int64_t>(ANDROID_JPEG_GPS_TIMESTAMP))
        setUtcTime(*exif, *seconds);
    else
        VYN_LOGW(SW_JPEG, "vendor tag ANDROID_JPEG_GPS_TIMESTAMP not exist !!!");
}

void fillExifWhiteBalance(VYNExifData* exif, const PictralData& data) {
    const auto mode = exifMetadata(data).get<uint8_t>(ANDROID_CONTROL_AWB_MODE);
    if (!mode) {
        VYN_LOGE(SW_JPEG, "%s", kNoTag);
        return;
    }
    // 1 is Android's automatic mode, for which EXIF has 0. The presets and the switched-off mode,
    // Android's 0, count as manual and give 1.
    exif->exif_white_balance_mode = *mode != 1;
    VYN_LOGD(SW_JPEG, "exifData->exif_white_balance_mode : %d", exif->exif_white_balance_mode);
}

void fillExifSensor(VYNExifData* exif, const PictralData& data) {
    struct SensorInfo {
        int32_t sensingMethod;
        float focalLength35mm;
    };
    const auto info = exifMetadata(data).get<SensorInfo>("com.kelmar.sensor.properties.info");
    if (!info) {
        VYN_LOGW(SW_JPEG, "%s", kNoTag);
        return;
    }
    exif->exif_sensing_method = info->sensingMethod;
    // EXIF keeps this in whole millimetres; adding a half rounds, so 23.6 becomes 24.
    exif->exif_focal_length_35mm = saturate<uint16_t>(info->focalLength35mm + 0.5f);
    VYN_LOGD(SW_JPEG, "exifData->exif_sensing_method : %d,exifData->exif_focal_length_35mm : %d",
             exif->exif_sensing_method, exif->exif_focal_length_35mm);
}

// Builds the EXIF flash value from the flash mode, the flash state and the exposure mode. With
// none of them in the metadata, the defaults give 24: automatic and not fired.
int16_t exifFlashValue(const camera_metadata* metadata, bool isBurst) {
    enum { COMPULSORY_ON = 1, COMPULSORY_OFF = 2, AUTO = 3 };
    constexpr int kAlwaysFlash = 3, kFired = 3;
    const int mode = VYNMetadata::getValue<uint8_t>(metadata, ANDROID_FLASH_MODE, 3);
    int state = VYNMetadata::getValue<uint8_t>(metadata, ANDROID_FLASH_STATE, 0);
    const int exposureMode = VYNMetadata::getValue<uint8_t>(metadata, ANDROID_CONTROL_AE_MODE, 2);
    VYN_LOGD(SW_JPEG, "flashMode: %d", mode);
    VYN_LOGD(SW_JPEG, "flashState: %d", state);
    VYN_LOGD(SW_JPEG, "autoExposureMode: %d", exposureMode);

    int flash = AUTO;
    // In exposure modes 0 and 1 the automatic exposure doesn't control the flash, so the flash
    // mode itself tells whether it was forced on or off.
    if (exposureMode < 2) {
        flash = mode == 0 ? COMPULSORY_OFF : COMPULSORY_ON;
    } else if (exposureMode == kAlwaysFlash && !isBurst) {
        flash = COMPULSORY_ON;
        // With a flash on every picture it is taken as fired, whatever state was reported. Bursts
        // are excepted and stay with automatic and the reported state.
        state = kFired;
    }
    // Bit 0 says whether the flash fired, and the mode sits in the bits from 3 up: automatic and
    // fired is 24 + 1 = 25, forced on and fired is 8 + 1 = 9, forced off without firing is 16.
    const int value = (state == kFired) | flash << 3;
    VYN_LOGD(SW_JPEG, "exifData->flash_value: %d flashState:%d flashEXIFMode:%d", value, state, flash);
    return value;
}

// Translates the clockwise turn that the picture needs for display into EXIF's number. Only the
// three exact angles count; 0 and others, such as 450 or -90, give 1, which is upright.
int16_t exifOrientation(int degrees) {
    switch (degrees) {
        case 90:
            return 6;
        case 180:
            return 3;
        case 270:
            return 8;
        default:
            return 1;
    }
}

void fillJpegExifData(VYNExifData* exif, PictralData* data) {
    // Set before the check below, so the quality has a usable value even when there is no
    // metadata.
    exif->jpegQuality = 95;
    const ExifMetadata metadata = exifMetadata(*data);
    // Without metadata the other fields stay as they came, including those that don't depend on
    // it, such as device and time.
    if (!metadata.block) {
        VYN_LOGE(SW_JPEG, "pMeta NULL");
        return;
    }
    ExifFields(*exif, *data, metadata).fill();
}

}  // namespace android
