/*
 * Fills the gamma tables of a preview frame. getPreviewGamma reads faces, face light and lux index
 * from the metadata, takes the HLG table from presets, the image processor or the tone curve, and
 * the sRGB table from presets. Presets are chosen by camera, then by whether there are faces, then
 * by lux range, and with faces also by face light; a value between two ranges blends their tables.
 * GetPresetGammaFP32 offers the same choice for presets it parses on each call. Where nothing
 * fits, a table keeps its old content, so callers should fill it beforehand.
 */
#include <pictral/PlatformFaceROIInfo.h>
#include <pictral/PreviewGamma.h>

#include "base/VYNText.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMetadata.h>

#include <system/camera_metadata.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>
#include <optional>

namespace android {
namespace {

// ---- choice among rising ranges

// In the range `first`, or between it and the next one; weight is then the share of the first.
struct Place {
    // If between is set, the range first + 1 exists too and has the share 1 - weight.
    int first;
    float weight = 1;
    bool between = false;
};

// The upper end is exclusive, so a value on the border of two adjoining ranges belongs to the
// later one.
template <class V>
struct Range {
    V low, high;
    bool holds(V value) const { return low <= value && value < high; }
};

// Expects the ranges in rising order and at least two of them: with one the loop never runs, so
// callers handle that case themselves. A value below the first range gives no place, while one at
// or above the end of the last gives the last.
template <class V, class RangeAt>
std::optional<Place> placeOf(V value, int count, const RangeAt& rangeAt) {
    for (int i = 0; i + 1 < count; ++i) {
        const Range<V> one = rangeAt(i), next = rangeAt(i + 1);
        if (one.holds(value)) return Place{i};
        // With ranges 0 to 100 and 200 to 300, the value 125 lies a quarter into the gap: the
        // first range gets 1 - 25 / 100 = 0.75. The condition guarantees a gap wider than zero, so
        // the division is defined.
        if (one.high <= value && value < next.low)
            return Place{i, 1 - static_cast<float>(value - one.high) / static_cast<float>(next.low - one.high), true};
        if (next.holds(value)) return Place{i + 1};
        // Tested in the first round already, so a high value needs no walk through all pairs.
        if (value >= rangeAt(count - 1).high) return Place{count - 1};
    }
    return {};
}

void copyTable(const int32_t* from, int* to, int length) { std::copy_n(from, std::max(length, 0), to); }

// The table is left as it is. The level lets the preview report an error where the other caller
// only informs.
int noGamma(VYNLogLevel level) {
    if (level == VYN_LOG_ERROR)
        VYN_LOGE(BLOCK, "[GetPresetGammaFP32] No gamma exist in gamma.json!!!");
    else
        VYN_LOGI(BLOCK, "[GetPresetGammaFP32] No gamma exist in gamma.json!!!");
    return -1;
}

// ---- without faces

int select(const std::vector<NofaceGammaParams>& entries, int luxIndex, int* table) {
    const int count = static_cast<int>(entries.size());
    // A single entry serves every lux index. Limits are widened to 64 bits so that their
    // differences can't overflow an int.
    const auto place = count == 1 ? Place{0} : placeOf<int64_t>(luxIndex, count, [&](int i) {
        return Range<int64_t>{entries[i].luxLow, entries[i].luxHigh};
    });
    // Below the first range the table stays untouched and the result is still 0, so 0 does not
    // prove that a table was written.
    if (!place) return 0;
    const int32_t* const first = entries[place->first].gammaTable;
    if (place->between)
        GetPresetGammaFP32::calWeightedGam(first, entries[place->first + 1].gammaTable, table, kGammaPoints,
                                           place->weight);
    else
        copyTable(first, table, kGammaPoints);
    return 0;
}

// ---- with faces

struct Band {  // entries for the same lux range
    // end is exclusive.
    int first, end;
};

// Empty when the last entry shares only one end of its lux range with the one before it.
std::vector<Band> bandsOf(const std::vector<FaceGammaParams>& entries) {
    // Needs at least one entry, which becomes the first band. Only neighbours are compared, so
    // entries of one lux range must be adjacent: ranges 0-100, 0-100 and 100-200 give the bands
    // {0, 2} and {2, 3}.
    std::vector<Band> bands{{0, 1}};
    const int count = static_cast<int>(entries.size());
    for (int i = 1; i < count; ++i) {
        const bool sameLow = entries[i].luxLow == entries[i - 1].luxLow;
        const bool sameHigh = entries[i].luxHigh == entries[i - 1].luxHigh;
        if (i == count - 1 && sameLow != sameHigh) return {};
        if (sameLow && sameHigh)
            bands.back().end = i + 1;
        else
            bands.push_back({i, i + 1});
    }
    return bands;
}

void selectInBand(const std::vector<FaceGammaParams>& entries, const Band& band, float faceLumaRatio, int* table) {
    // The last argument is the table's size in bytes, which getInterGamL1 turns back into a number
    // of points for a plain copy.
    GetPresetGammaFP32::getInterGamL1(entries, table, band.first, band.end, band.end - band.first, kGammaPoints,
                                      faceLumaRatio, kGammaPoints * sizeof(int));
}

bool isCurve(const int (&table)[kGammaPoints]) {
    // Works as a test for "something was chosen" because the tables passed in start as zeros and
    // are not written when no entry fits.
    return std::any_of(std::begin(table), std::end(table), [](int value) { return value != 0; });
}

int select(const std::vector<FaceGammaParams>& entries, int luxIndex, float faceLumaRatio, int* table) {
    if (entries.size() == 1) {
        copyTable(entries[0].gammaTable, table, kGammaPoints);
        return 0;
    }
    const std::vector<Band> bands = bandsOf(entries);
    if (bands.empty()) {
        VYN_LOGI(BLOCK, "[GetPresetGammaFP32] Invalid format in gamma.json!!!");
        return -1;
    }
    // placeOf can't judge a single band. Here a lux index below it chooses nothing, but one above
    // it still uses the band.
    if (bands.size() == 1) {
        if (luxIndex >= entries[0].luxLow) selectInBand(entries, bands[0], faceLumaRatio, table);
        return 0;
    }
    const auto place = placeOf<int64_t>(luxIndex, static_cast<int>(bands.size()), [&](int i) {
        // All entries of a band share their lux range, so the first one speaks for it.
        const FaceGammaParams& entry = entries[bands[i].first];
        return Range<int64_t>{entry.luxLow, entry.luxHigh};
    });
    if (!place) return 0;
    if (!place->between) {
        selectInBand(entries, bands[place->first], faceLumaRatio, table);
        return 0;
    }
    // Must start as zeros, or isCurve would take leftovers for a chosen table.
    int darker[kGammaPoints]{}, brighter[kGammaPoints]{};
    selectInBand(entries, bands[place->first], faceLumaRatio, darker);
    selectInBand(entries, bands[place->first + 1], faceLumaRatio, brighter);
    // A band may have nothing for this face light: blended with it, the picture would turn dark.
    const bool hasDarker = isCurve(darker), hasBrighter = isCurve(brighter);
    // The weight is the share of the lower band, so that band's table has to come first. If
    // neither band has a curve, the output stays unchanged.
    if (hasDarker && hasBrighter)
        GetPresetGammaFP32::calWeightedGam(darker, brighter, table, kGammaPoints, place->weight);
    else if (hasDarker || hasBrighter)
        copyTable(hasDarker ? darker : brighter, table, kGammaPoints);
    return 0;
}

int select(const std::vector<NofaceGammaParams>& noface, const std::vector<FaceGammaParams>& face,
           const GetPresetGammaParams& params, int* table, VYNLogLevel emptyLevel) {
    // A negative face count chooses nothing and is not reported as a failure.
    if (params.faceNum < 0) return 0;
    if (params.faceNum == 0) return noface.empty() ? noGamma(emptyLevel) : select(noface, params.luxIndex, table);
    // A frame with faces never falls back to the list without faces: if its own list is empty, the
    // result is -1.
    return face.empty() ? noGamma(emptyLevel) : select(face, params.luxIndex, params.faceLumaRatio, table);
}

template <class Entry>
const std::vector<Entry>& listOf(const std::map<std::string, std::vector<Entry>>& sets, int cameraMode) {
    // Static, because a reference to it is returned; a local vector would be gone by then.
    static const std::vector<Entry> none;
    // Any mode not named here uses the main camera's set.
    const char* const name = cameraMode == GAMMA_CAMERA_ULTRA_WIDE   ? "UWGammaSet"
                             : cameraMode == GAMMA_CAMERA_TELE       ? "TeleGammaSet"
                             : cameraMode == GAMMA_CAMERA_ULTRA_TELE ? "UteleGammaSet"
                             : cameraMode == GAMMA_CAMERA_FRONT      ? "FrontGammaSet"
                                                                     : "MainGammaSet";
    const auto found = sets.find(name);
    return found == sets.end() ? none : found->second;
}

// ---- a frame's scene

int faceCount(const camera_metadata* metadata, const VYNVendorTagMap& tags) {
    // Only a starting value: a complete face record below replaces it, even with 0. This one is
    // not clamped, so a negative count can reach select.
    int count = VYNMetadata::getValue(metadata, tags, "com.qti.stats_control.aec_face_num", 0);
    VYN_LOGD(BLOCK, "get faceNum: %d", count);
    void* data = nullptr;
    size_t size = 0;
    if (VYNMetadata::getMetadata(metadata, tags, "com.kelmar.PlatformFaceROIInfoVYN", &data, &size) == 0 &&
        size >= sizeof(PlatformFaceROIInfo)) {
        uint32_t found;
        // Copied byte by byte, since metadata need not be aligned for the structure.
        memcpy(&found, static_cast<uint8_t*>(data) + offsetof(PlatformFaceROIInfo, faceCount), sizeof(found));
        // Read as signed first, so a count above the int range turns negative and ends as 0, while
        // 7 becomes 5.
        count = std::clamp(static_cast<int32_t>(found), 0, 5);
        VYN_LOGD(BLOCK, "face_num _%d", count);
    }
    return count;
}

float faceLuma(const camera_metadata* metadata, const VYNVendorTagMap& tags) {
    // Stays -1 when there is no record; a negative ratio from a record becomes 0, so the two cases
    // remain distinct.
    float ratio = -1;
    if (VYNMetadata::getRecord(metadata, tags, "com.kelmar.aec.faceLumaRatio", &ratio, sizeof(ratio)) == sizeof(ratio))
        ratio = std::max(ratio, 0.f);
    VYN_LOGD(BLOCK, "get faceLumaRatio:%f ", ratio);
    return ratio;
}

int luxIndex(const camera_metadata* metadata, const VYNVendorTagMap& tags) {
    float lux = 0;
    // The default of -0.5 cancels the added half, so a frame without either value gets lux index
    // 0.
    if (VYNMetadata::getRecord(metadata, tags, "com.kelmar.rawhdr.isp.luxindex", &lux, sizeof(lux)) != sizeof(lux))
        lux = VYNMetadata::getValue(metadata, tags, "com.qti.chi.statsaec.AecLux", -0.5f) + 0.5f;
    VYN_LOGD(BLOCK, "get LuxIndex: %d", saturate<int>(lux));
    return saturate<int>(lux);
}

// ---- tables that the camera itself gives

#define LOG_TABLE(what, table)                                                                                 \
    VYN_LOGD(BLOCK, what ": gam[1] = %d, gam[50] = %d, gam[100] = %d, gam[255] = %d", (table)[1], (table)[50], \
             (table)[100], (table)[255])

void fromImageProcessor(const float* gamma, int* table) {
    // These values are already in the table's units, unlike the tone curve, which has to be scaled
    // by 1023.
    for (int i = 0; i < kGammaPoints; ++i) table[i] = saturate<int>(gamma[i]);
}

// The curve is a list of inputs and outputs from 0 to 1. Cameras give fewer points than the table has.
bool fromToneCurve(const camera_metadata* metadata, int* table) {
    void* data = nullptr;
    size_t numbers = 0;
    VYNMetadata::getMetadata(metadata, ANDROID_TONEMAP_CURVE_GREEN, &data, &numbers);
    const auto* const curve = static_cast<const float*>(data);
    // The length counts floats, and each point takes two: input, then output.
    const int points = static_cast<int>(numbers / 2);
    if (points == 0) return false;

    // Kept between calls of output and only ever raised, so output must be called with rising i.
    // In return the curve is walked just once for the whole table.
    int next = 0;
    const auto output = [&](int i) -> float {
        // With enough points, point i gives entry i directly and its input is ignored.
        if (points >= kGammaPoints - 1) return curve[2 * i + 1];
        // Spreads the entries evenly over 0 to 1; the last one computed this way, kGammaPoints -
        // 2, lands exactly on 1.
        const float input = static_cast<float>(i) / (kGammaPoints - 2);
        while (next < points && curve[2 * next] < input) ++next;
        // Before the first point its output is held, and past the last point that one's output.
        if (next == 0) return curve[1];
        if (next == points) return curve[2 * points - 1];
        const float* const a = curve + 2 * (next - 1);
        // The search stopped with a[0] < input <= a[2], so the divisor is above zero. Between the
        // points (0.25, 0.5) and (0.75, 0.7), input 0.5 gives 0.6, which becomes table value 614.
        return a[1] + (a[3] - a[1]) * (input - a[0]) / (a[2] - a[0]);
    };
    // The two latest entries, from which the final one is extended.
    float last[2]{};
    for (int i = 0; i < kGammaPoints - 1; ++i) {
        table[i] = saturate<int>(std::round(1023 * output(i)));
        last[0] = last[1];
        last[1] = static_cast<float>(table[i]);
    }
    // The final entry lies beyond input 1 and continues the last step: 1010 and 1015 give 1020,
    // while 1019 and 1022 would give 1025 and are capped at 1023.
    table[kGammaPoints - 1] = saturate<int>(std::min(1023.f, last[1] + (last[1] - last[0])));
    return true;
}

}  // namespace

// The weight is the share of a: 100 and 200 with 0.75 give 125. Each entry depends only on the
// same entry of a and b, so the output may be one of them.
int GetPresetGammaFP32::calWeightedGam(const int* a, const int* b, int* table, int length, float weight) {
    for (int k = 0; k < length; ++k)
        table[k] =
            saturate<int>(std::round(weight * static_cast<float>(a[k]) + (1 - weight) * static_cast<float>(b[k])));
    return 0;
}

// Value 30 between 20 and 60 is a quarter of the way, so a counts 0.75. With equal limits one of
// the first two branches applies, so there is no division by zero.
int GetPresetGammaFP32::interGam_L1(const int* a, const int* b, int* table, int length, float value, float low,
                                    float high) {
    if (value < low)
        copyTable(a, table, length);
    else if (value >= high)
        copyTable(b, table, length);
    else
        calWeightedGam(a, b, table, length, 1 - (value - low) / (high - low));
    return 0;
}

// The unnamed parameter, the end of the band, is not used: first and count fix the range. Blending
// goes by length and copying by bytes, so both must describe the same table.
int GetPresetGammaFP32::getInterGamL1(const std::vector<FaceGammaParams>& entries, int* table, int first, int,
                                      int count, int length, float faceLumaRatio, int bytes) {
    const FaceGammaParams* const band = entries.data() + first;
    const auto place = count == 1 ? Place{0} : placeOf<float>(faceLumaRatio, count, [&](int i) {
        return Range<float>{band[i].faceLightRatioLow, band[i].faceLightRatioHigh};
    });
    // The table must stay untouched here, as the caller recognises a band without a fitting entry
    // by its zeros.
    if (!place) return 0;
    const int32_t* const gamma = band[place->first].gammaTable;
    if (place->between)
        calWeightedGam(gamma, band[place->first + 1].gammaTable, table, length, place->weight);
    else
        copyTable(gamma, table, bytes / static_cast<int>(sizeof(int)));
    return 0;
}

int PreviewGetPresetGamma::process(int* table, const GetPresetGammaParams* params) {
    using Files = PreviewGammaParser;
    VYN_LOGD(BLOCK, "preview gamma sets, hdr: %zu %zu, sdr: %zu %zu", Files::mPreviewNofaceHdrGamma.size(),
             Files::mPreviewFaceHdrGamma.size(), Files::mPreviewNofaceSdrGamma.size(),
             Files::mPreviewFaceSdrGamma.size());
    // Every mode except preview HDR reads the SDR lists.
    const bool hdr = params->gammaMode == GAMMA_PREVIEW_HDR;
    return select(listOf(hdr ? Files::mPreviewNofaceHdrGamma : Files::mPreviewNofaceSdrGamma, params->cameraMode),
                  listOf(hdr ? Files::mPreviewFaceHdrGamma : Files::mPreviewFaceSdrGamma, params->cameraMode), *params,
                  table, VYN_LOG_ERROR);
}

int GetPresetGammaFP32::process(void* output, void* params) {
    // The types are taken on trust: params must be a GetPresetGammaParams and output an Output.
    const auto& scene = *static_cast<const GetPresetGammaParams*>(params);
    std::vector<NofaceGammaParams> noface;
    std::vector<FaceGammaParams> face;
    GammaConfigParams::parse(scene.gammaMode, scene.cameraMode, noface, face);
    VYN_LOGD(BLOCK, "[GetPresetGammaFP32] numNofaceGams=%zu, numFaceGams=%zu", noface.size(), face.size());
    return select(noface, face, scene, static_cast<Output*>(output)->table, VYN_LOG_INFO);
}

int getCameraMode(int physicCameraId) {
    // Camera 0 and ids not listed count as the main camera.
    const int mode = physicCameraId == 1   ? GAMMA_CAMERA_FRONT
                     : physicCameraId == 2 ? GAMMA_CAMERA_ULTRA_WIDE
                     : physicCameraId == 3 ? GAMMA_CAMERA_TELE
                     : physicCameraId == 4 ? GAMMA_CAMERA_ULTRA_TELE
                                           : GAMMA_CAMERA_MAIN;
    VYN_LOGD(BLOCK, "physicCameraId:%d cameraMode:%d", physicCameraId, mode);
    return mode;
}

int getPreviewGamma(const camera_metadata* metadata, const VYNVendorTagMap& tags, int physicCameraId, int* hlgGamma,
                    int* srgbGamma) {
    // The only case that returns -1. Later on the results of the preset choice are not passed on,
    // so 0 does not prove that both tables were written.
    if (!metadata || !hlgGamma || !srgbGamma) {
        VYN_LOGE(BLOCK, "getPreviewGamma input error!!! metadata: %p, hlgGamma: %p, srgbGamma: %p",
                 static_cast<const void*>(metadata), static_cast<void*>(hlgGamma), static_cast<void*>(srgbGamma));
        return -1;
    }
    GetPresetGammaParams scene;
    scene.faceNum = faceCount(metadata, tags);
    scene.faceLumaRatio = faceLuma(metadata, tags);
    scene.luxIndex = luxIndex(metadata, tags);
    scene.cameraMode = getCameraMode(physicCameraId);

    float ispGamma[kGammaPoints];
    // Only a record of the full size counts; otherwise the array stays uninitialized and must not
    // be read.
    const bool fromIsp = VYNMetadata::getRecord(metadata, tags, "com.kelmar.ipe.gamma.info", ispGamma,
                                                sizeof(ispGamma)) == sizeof(ispGamma);
    if (fromIsp) VYN_LOGD(BLOCK, "prepareParaInfo get gamma: %.3f", ispGamma[50]);
    // An entry 50 of practically zero means that the record holds no usable curve, and the HDR
    // presets take its place. fromIsp is tested first because the array has no values without it.
    const bool interpolated = fromIsp && std::abs(ispGamma[50]) < 1e-5f;
    if (interpolated) {
        scene.gammaMode = GAMMA_PREVIEW_HDR;
        PreviewGetPresetGamma::process(hlgGamma, &scene);
        LOG_TABLE("GammaCheck_hlg interpolation", hlgGamma);
    } else if (fromIsp) {
        fromImageProcessor(ispGamma, hlgGamma);
        LOG_TABLE("GammaCheck_hlg from IPE", hlgGamma);
    } else if (fromToneCurve(metadata, hlgGamma)) {
        LOG_TABLE("GammaCheck_hlg from ANDROID_TONEMAP_CURVE_GREEN", hlgGamma);
    }
    // The same scene serves a second time with only its mode changed, so both tables rest on the
    // same faces and light.
    scene.gammaMode = GAMMA_PREVIEW_SDR;
    PreviewGetPresetGamma::process(srgbGamma, &scene);
    if (interpolated)
        LOG_TABLE("GammaCheck_srgb interpolation", srgbGamma);
    else
        LOG_TABLE("GammaCheck_srgb from interpolation", srgbGamma);
    return 0;
}

}  // namespace android
