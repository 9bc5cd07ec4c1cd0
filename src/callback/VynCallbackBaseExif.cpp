// The EXIF values of a picture that the application encodes or stores itself, each under a name of its own.

#include "callback/VynCallbackBase.h"

#include <cstring>
#include <string_view>

namespace android {

namespace {

std::string nameOf(std::string_view field, std::string_view type) {
    return std::string("exifData_").append(field).append("_").append(type).append("_");
}

class ExifEntries {
public:
    explicit ExifEntries(TransactMap& to) : mTo(to) {}

    template <class T>
    void number(const char* field, T value, const char* type) {
        mTo[nameOf(field, type)] = {std::to_string(value)};
    }
    template <class T, size_t N>
    void text(const char* field, const T (&value)[N], const char* type) {
        const char* characters = reinterpret_cast<const char*>(value);
        mTo[nameOf(field, type)] = {std::string(characters, strnlen(characters, N))};
    }
    void fraction(const std::string& field, const exif_rational_t& value, const std::string& number = "") {
        mTo[nameOf(field + "_numerator" + number, "LONG_BASIC")] = {std::to_string(value.numerator)};
        mTo[nameOf(field + "_denominator" + number, "LONG_BASIC")] = {
            std::to_string(static_cast<int32_t>(value.denominator))};
    }
    void fractions(const char* field, const exif_rational_t (&values)[3]) {
        for (int i = 0; i < 3; ++i) fraction(field, values[i], "_" + std::to_string(i + 1));
    }

private:
    TransactMap& mTo;
};

}  // namespace

void VynCallbackBase::fillExifData(const callback_data_t& result) {
    const VYNExifData& exif = result.exifData;
    ExifEntries to(mRequest);
    to.number("needExifData", 1, "BOOLEAN_BASIC");
    to.text("sensorName", exif.sensorName, "STRING_BASIC");
    to.number("exifRotate", exif.exif_rotate, "INT_BASIC");
    to.number("exifIso", exif.exif_iso, "LONG_BASIC");
    to.number("exifWhiteBalanceMode", exif.exif_white_balance_mode, "INT_BASIC");
    to.number("flashValue", exif.flash_value, "INT_BASIC");
    to.text("exifLatitudeRef", exif.exif_lat_ref, "STRING_BASIC");
    to.text("exifLongitudeRef", exif.exif_lon_ef, "STRING_BASIC");
    to.number("exifAltitudeRef", exif.exif_altitude_ref, "INT_BASIC");
    to.text("docExifGpsDateStamp", exif.doc_exif_gpsDateStamp, "STRING_BASIC");
    to.text("exifDateTime", exif.dateTime, "STRING_BASIC");
    to.text("exifSubDateTime", exif.subSecTime, "STRING_BASIC");
    to.text("exifModel", exif.exif_model, "STRING_BASIC");
    to.text("exifManufacture", exif.exif_manufacture, "STRING_BASIC");
    to.text("exifComments", exif.exifcomments, "STRING_BASIC");
    to.number("mirror", exif.mirror, "BOOLEAN_BASIC");
    to.fraction("exifFNumber", exif.exif_f_number);
    to.fraction("exifExpTime", exif.exif_exp_time);
    to.fraction("exifAperture", exif.exif_aperture);
    to.fraction("exifExposureBias", exif.exif_exposure_bias);
    to.fraction("exifFocalLength", exif.exif_focal_length);
    to.fractions("exifLatitude", exif.exif_latitude);
    to.fractions("exifLongitude", exif.exif_longitude);
    to.fraction("exifAltitude", exif.exif_altitude);
    to.fractions("docExifGpsTimeStamp", exif.doc_exif_gpsTimeStamp);
    to.number("supportDCIP3", exif.writeIccProfile, "BOOLEAN_BASIC");
    to.number("supportLocation", exif.hasGpsPosition, "BOOLEAN_BASIC");
    to.number("supportLocationTimeStamp", exif.hasGpsTime, "BOOLEAN_BASIC");
    to.number("imageWidth", exif.imageWidth, "INT_BASIC");
    to.number("imageHeight", exif.imageHeight, "INT_BASIC");
    to.number("tiffYcrcbPositioning", exif.ycbcrPositioning, "INT_BASIC");
    to.number("tiffResolutionUnit", exif.resolutionUnit, "INT_BASIC");
    to.fraction("tiffXResolution", exif.xResolution);
    to.fraction("tiffYResolution", exif.yResolution);
    to.number("exifExposureProgram", exif.exif_exposure_program, "INT_BASIC");
    to.text("exifVersion", exif.exifVersion, "STRING_BASIC");
    to.text("exifComponentsConfig", exif.componentsConfiguration, "STRING_BASIC");
    to.fraction("exifShutterSpeed", exif.exif_shutter_speed);
    to.fraction("exifBrightness", exif.exif_brightenss);
    to.fraction("exifMaxAperture", exif.maxApertureValue);
    to.number("exifMeteringMode", exif.exif_metering_mode, "INT_BASIC");
    to.text("exifMakerNote", exif.makerNote, "STRING_BASIC");
    to.text("exifFlashPixVersion", exif.flashpixVersion, "STRING_BASIC");
    to.number("exifColorSpace", exif.exif_color_space, "INT_BASIC");
    to.number("exifSensingMethod", exif.exif_sensing_method, "INT_BASIC");
    to.number("exifSceneType", exif.exif_scene_type, "STRING_BASIC");
    to.number("exifExposureMode", exif.exif_exposure_mode, "INT_BASIC");
    to.number("exifFocalLength35mm", exif.exif_focal_length_35mm, "INT_BASIC");
    to.number("exifSceneCaptureType", exif.sceneCaptureType, "INT_BASIC");
    to.text("interopIndexStr", exif.interopIndex, "STRING_BASIC");
    to.text("interopVersion", exif.interopVersion, "STRING_BASIC");
    to.number("heicQuality", exif.jpegQuality, "INT_BASIC");
}

}  // namespace android
