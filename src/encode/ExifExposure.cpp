/*
 * Works out the ISO, exposure time and shutter speed of the EXIF record from the capture's
 * metadata and the application's own settings. The ISO starts from the sensor's sensitivity,
 * passes through steps that depend on mode and scene, and is raised to a fixed series. fillIso
 * must run before fillTime: for brackets it may also replace mTime, from which fillTime then makes
 * the fractions.
 */
#include "encode/ExifParts.h"

#include "base/VYNJsonParser.h"
#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

namespace android {
namespace {

// Third stops. Pictures of the professional modes can be held to the shorter series.
constexpr int32_t kIsoSeries[] = {50,   64,   80,   100,  125,  160,  200,  250,  320,  400,  500,   640,  800,
                                  1000, 1250, 1600, 2000, 2500, 3200, 4000, 5000, 6400, 8000, 10000, 12800};
constexpr int32_t kProfessionalSeries[] = {100,  125,  160,  200,  250,  320,  400,  500,  640, 800,
                                           1000, 1250, 1600, 2000, 2500, 3200, 4000, 5000, 6400};

// Needs an ascending series. Values on a step stay, others go up to the next one, and both ends
// are limits: with kIsoSeries 30 becomes 50, 101 becomes 125 and 20000 becomes 12800.
template <size_t N>
int32_t raiseToSeries(int32_t iso, const int32_t (&series)[N]) {
    if (iso <= series[0]) return series[0];
    if (iso > series[N - 1]) return series[N - 1];
    const int32_t raised = *std::lower_bound(std::begin(series), std::end(series), iso);
    VYN_LOGI(SW_JPEG, "iso_range %d", raised);
    return raised;
}

void isoReset(VYNExifData* exif) { exif->exif_iso = raiseToSeries(exif->exif_iso, kIsoSeries); }

// All numbers of an entry, which is named by its tag, or by the name map and a name.
template <class... Tag>
std::vector<int32_t> intsOf(const camera_metadata* metadata, const Tag&... tag) {
    size_t count = 0;
    VYNMetadata::getMetadata(metadata, tag..., nullptr, &count);
    if (count == 0) return {};
    std::vector<int32_t> values(count);
    // Shrinks to what was really copied, so that callers don't take leftover zeros for numbers of
    // the entry.
    values.resize(VYNMetadata::getRecord(metadata, tag..., values.data(), count * sizeof(int32_t)) / sizeof(int32_t));
    return values;
}

// What the sensor did and what the application asked for, as ISO and exposure time.
class ExposureFields {
public:
    ExposureFields(VYNExifData& record, const PictralData& capture, const ExifMetadata& values)
        : exif(record), data(capture), metadata(values), camera{capture.staticMetadata, values.tags} {}

    void fillIso();
    void fillTime() const;

private:
    void roundManualIso();
    void halveForScene();
    void keepInRange();
    void useSafeExposure();

    // These stand before the members below because members are initialised in the order of
    // declaration, and the initialisers there read data and metadata.
    VYNExifData& exif;
    const PictralData& data;
    const ExifMetadata &metadata, camera;

    const bool mIsManual = data.capMode == CAP_MODE_MASTER || data.capMode == CAP_MODE_PROFESSIONAL;
    const int32_t mAppIso = data.param("iso_value_from_app", -1);
    const int32_t mSensitivity = metadata.get<int32_t>(ANDROID_SENSOR_SENSITIVITY).value_or(0);
    int32_t mBoosted = 0;  // sensitivity times boost, which counts in percent
    int64_t mTime = metadata.get<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME).value_or(0);  // ns
};

void ExposureFields::fillIso() {
    // With neither a sensor value nor one from the application, the record's ISO stays as it came.
    if (!metadata.get<int32_t>(ANDROID_SENSOR_SENSITIVITY) && mAppIso == -1) return;
    constexpr char kBoostKey[] = "jpeg_exif_sensitivity_boost";
    int32_t boost = metadata.get<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST).value_or(100);
    if (data.pParamsHolder && data.pParamsHolder->contains(kBoostKey)) {
        boost = data.param(kBoostKey, 100);
        VYN_LOGD(SW_JPEG, "boost:%d", boost);
    }
    // Multiplied as double and then limited, so a large boost can't overflow. In an automatic
    // mode, sensitivity 400 with boost 150 gives 60,000, which is ISO 600; halved below to 300, it
    // is raised to 320.
    mBoosted = saturate<int32_t>(static_cast<double>(boost) * mSensitivity);
    const bool isNightPro = data.param("nightpro_mode", 0) != 0;

    exif.exif_iso = isNightPro ? mSensitivity : mBoosted / 100;
    if (mIsManual) roundManualIso();
    halveForScene();
    if (mIsManual && VYNJsonParser::getJsonValue("com.kelmar.vyn.professional.exif.iso", 0, "") != 0)
        exif.exif_iso = raiseToSeries(exif.exif_iso, kProfessionalSeries);
    VYN_LOGD(SW_JPEG, "Before Quantization ISO %d", exif.exif_iso);
    if (!mIsManual && !isNightPro) exif.exif_iso /= 2;
    isoReset(&exif);
    // Comes after the raising, which can lead out of the camera's range: with a maximum of 6000,
    // 5500 is first raised to 6400 and then cut to 6000.
    if (mIsManual) keepInRange();
    useSafeExposure();
    VYN_LOGI(SW_JPEG, "sensitivity: %d, boost: %d. After ISO Quantization exifData->exif_iso: %d", mSensitivity, boost,
             exif.exif_iso);
}

// Three settings steer this, and with all of them at 0 the ISO stays as computed.
void ExposureFields::roundManualIso() {
    const int32_t jpegToRaw = VYNJsonParser::getJsonValue("com.kelmar.vyn.iso.jpegtoraw", 0, "");
    const int32_t compare = VYNJsonParser::getJsonValue("com.kelmar.vyn.professional.iso.cmp", 0, "");
    const int32_t roundOff = VYNJsonParser::getJsonValue("com.kelmar.vyn.iso.sensitivityroundoff", 0, "");
    if (jpegToRaw == 0 && compare == 0 && roundOff == 0) return;
    if (mAppIso == -1 || compare == 0) {
        const int32_t mostAnalog = camera.get<int32_t>(ANDROID_SENSOR_MAX_ANALOG_SENSITIVITY).value_or(0);
        // Rounds to whole hundreds: mBoosted 64,000, which is ISO 640, gives 6.4 + 0.5, cut to 6,
        // so 600.
        if ((mSensitivity >= mostAnalog && roundOff != 0) || jpegToRaw != 0)
            exif.exif_iso = 100 * static_cast<int32_t>(static_cast<float>(mBoosted) / 10'000 + 0.5f);
    } else if (std::fabs(static_cast<float>(mAppIso) - exif.exif_iso) / mAppIso < 0.02f) {
        // Less than 2% apart, the application's number wins: 790 against a requested 800 is 1.25%
        // off and becomes 800.
        exif.exif_iso = mAppIso;
    }
    // Overrides both branches above. Without a request from the application, the bare sensitivity
    // without boost is taken.
    if (compare != 0 && VYNJsonParser::getJsonValue("com.kelmar.vyn.professional.iso.sensitivity", 0, "") != 0)
        exif.exif_iso = mAppIso >= 0 ? mAppIso : mSensitivity;
}

void ExposureFields::halveForScene() {
    const auto scene = metadata.get<uint8_t>(ANDROID_CONTROL_SCENE_MODE);
    if (!scene) {
        VYN_LOGI(SW_JPEG, "vendor tag not exist !!!");
        return;
    }
    // Scene 102 passes regardless of the request, 101 just with an ISO of at least 1 from the
    // application.
    if (*scene != 102 && (*scene != 101 || mAppIso < 1)) return;
    const int32_t least = camera.get<int32_t>(ANDROID_SENSOR_INFO_SENSITIVITY_RANGE).value_or(0);
    // With a least value of 100, ISO 350 becomes 175 and is then raised to 200, while ISO 100 or
    // less becomes 50.
    exif.exif_iso = exif.exif_iso > least ? exif.exif_iso / 2 : 50;
    isoReset(&exif);
    VYN_LOGI(SW_JPEG, "sceneModeVal: %d, manualISO: %d, exifData->exif_iso: %d, minSensorISO: %d", *scene, mAppIso,
             exif.exif_iso, least);
}

void ExposureFields::keepInRange() {
    auto range = intsOf(camera.block, camera.tags, "com.kelmar.pro.extension.iso.range");
    if (range.empty()) range = intsOf(camera.block, uint32_t{ANDROID_SENSOR_INFO_SENSITIVITY_RANGE});
    if (range.empty()) return;
    // Unlike std::clamp, this is also defined when the ends are in the wrong order; the first
    // number wins then. An entry with a single number pins the ISO to it.
    exif.exif_iso = std::max(std::min(exif.exif_iso, range.back()), range.front());
    VYN_LOGD(SW_JPEG, "dataCount: %ld, isoRange: [%d, %d], exifData->exif_iso: %d", static_cast<long>(range.size()),
             range.front(), range.back(), exif.exif_iso);
}

// Frames of a bracket are exposed for other times than the picture that comes out of them. That one gets the time that
// is free of blur, and the ISO that is as bright with it.
void ExposureFields::useSafeExposure() {
    constexpr char kSwitch[] = "com.kelmar.vyn.debug.caliexif.enable";
    const auto switches = VYNJsonParser::getInts(kSwitch, "");
    if (switches.empty()) VYN_LOGD(SW_JPEG, "get '%s' failed", kSwitch);
    // A missing setting counts as switched on.
    const bool isWanted = switches.empty() || switches[0] == 1;

    const auto bracket = metadata.get<int32_t>("com.kelmar.BracketMode");
    const auto safe = metadata.get<int64_t>("com.qti.stats_control.ais_safe_exposure_time");
    const auto appTime = data.param<long long>("exposure_time_from_app", -1);
    VYN_LOGD(SW_JPEG, "manualISO %d manualEXP %lld", mAppIso, appTime);
    // A time or an ISO that the application chose itself is left alone.
    if (appTime != -1 || mAppIso != -1 || !bracket || !safe) return;
    VYN_LOGD(SW_JPEG, "bracketMode: %d, safaExpTime: %lld, shortExpTime:%lld", *bracket, static_cast<long long>(*safe),
             static_cast<long long>(mTime));
    if (*safe < 1 || (*bracket != 11 && *bracket != 1) || !isWanted) return;

    // Keeps time times ISO constant: 10 ms with mBoosted 40,000 and a safe time of 5 ms gives ISO
    // 800.
    const auto iso =
        saturate<int32_t>(static_cast<float>(mTime) / static_cast<float>(*safe) * static_cast<float>(mBoosted) / 100);
    if (iso < 100) {
        // Below ISO 100 the time gives way instead. 10 ms with mBoosted 20,000 and a safe time of
        // 40 ms would be ISO 50, so it becomes ISO 100 with 20 ms. The product is widened because
        // nanoseconds times mBoosted can exceed 64 bits.
        const auto atIso1 = static_cast<int64_t>(static_cast<__int128>(mTime) * mBoosted / 100);
        exif.exif_iso = 100;
        mTime = saturate<int64_t>(static_cast<float>(atIso1) / 100);
    } else {
        exif.exif_iso = iso;
        mTime = *safe;
    }
    isoReset(&exif);
}

// Up to a quarter of a second as 1/n, above in tenths; the shutter speed is the same as a power of two.
void ExposureFields::fillTime() const {
    const float seconds = static_cast<float>(mTime) / 1e9f;
    VYN_LOGD(SW_JPEG, "exposureTimeSec %f", seconds);
    // A time of 0 would divide by zero, so the fields then stay as they are.
    if (seconds > 0) {
        // 0.01 s becomes 1/100 and 0.5 s becomes 5/10.
        if (seconds <= 0.25f)
            exif.exif_exp_time = {1, saturate<uint32_t>(std::round(1 / seconds))};
        else
            exif.exif_exp_time = {saturate<int32_t>(std::round(10 * seconds)), 10};
        // In thousandths of a stop: 0.5 s gives 1000/1000, and times above one second are
        // negative, so 2 s gives -1000/1000.
        exif.exif_shutter_speed = {saturate<int32_t>(std::log10(1 / seconds) / std::log10(2.0) * 1000), 1000};
    }
    VYN_LOGD(SW_JPEG, "exifData->exif_exp_time : %d, %d ;exifData->exif_shutter_speed: %d,%d",
             exif.exif_exp_time.numerator, exif.exif_exp_time.denominator, exif.exif_shutter_speed.numerator,
             exif.exif_shutter_speed.denominator);
}

}  // namespace

void fillExifExposure(VYNExifData& exif, const PictralData& data, const ExifMetadata& metadata) {
    ExposureFields fields(exif, data, metadata);
    fields.fillIso();
    fields.fillTime();
}

}  // namespace android
