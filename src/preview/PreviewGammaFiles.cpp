/*
 * Reads gamma tables from JSON files into lists of entries, one list without and one with face
 * values for a camera set. PreviewGammaParser keeps the lists of the HDR and the SDR preview file
 * in static maps under the name of the set, while GammaConfigParams reads one file for one camera
 * mode and appends to the caller's lists. Both use the same templates, which turn a JSON value or
 * array into numbers. No lock is taken here, so a thread that reads the maps must come after the
 * one that parses.
 */
#include <pictral/PreviewGamma.h>

#include "base/VYNJsonFile.h"

#include <pictral/VYNCoreLog.h>
#include <pictral/VYNMemTrace.h>

#include <json-c/json.h>

#include <algorithm>
#include <memory>
#include <type_traits>

namespace android {
namespace {

// Has no slash at the end; whoever builds a path adds it.
constexpr char kFolder[] = "/odm/etc/camera";

// The name is the key of the set in the file and, for PreviewGammaParser, also the key in the
// maps.
struct CameraSet {
    GammaCamera camera;
    const char* name;
};
constexpr CameraSet kCameraSets[] = {{GAMMA_CAMERA_FRONT, "FrontGammaSet"},
                                     {GAMMA_CAMERA_MAIN, "MainGammaSet"},
                                     {GAMMA_CAMERA_ULTRA_WIDE, "UWGammaSet"},
                                     {GAMMA_CAMERA_TELE, "TeleGammaSet"},
                                     {GAMMA_CAMERA_ULTRA_TELE, "UteleGammaSet"}};

using Json = std::unique_ptr<json_object, decltype(&json_object_put)>;

// ---- one value

int refuseArray(const char* why) {
    // The fixed -1 lets a caller log the reason and fail in one return statement.
    VYN_LOGI(BLOCK, "[GammaConfigParams] %s", why);
    return -1;
}

template <class T>
T numberOf(json_object* value) {
    // Each type takes the json-c getter that fits it; a type that is neither bool nor int goes
    // through double and is cast.
    if constexpr (std::is_same_v<T, bool>) return json_object_get_boolean(value) != 0;
    if constexpr (std::is_same_v<T, int>) return json_object_get_int(value);
    return static_cast<T>(json_object_get_double(value));
}

template <class T>
T numberAt(json_object* object, const char* key, T defaultValue) {
    if (!object || !key) {
        VYN_LOGI(BLOCK, "[GammaConfigParams] jsonObjectPtr or tag is NULL: %p, %p", object, key);
        return defaultValue;
    }
    // json-c answers null both for a key that is absent and for one whose value is JSON null, so
    // both give the default.
    if (json_object* value = json_object_object_get(object, key)) return numberOf<T>(value);
    VYN_LOGI(BLOCK, "[GammaConfigParams] json_object '%s' is null", key);
    return defaultValue;
}

// Returns 0 only if the array has exactly count elements and none of them is null. Values are
// written as they are read, so after -1 the front part of the caller's array may already be new.
template <class T>
int numbersAt(json_object* object, const char* key, T* values, int count) {
    if (!object || !key || !values) {
        VYN_LOGI(BLOCK, "[GammaConfigParams] jsonObjectPtr or tag or defaultValuePtr is NULL: %p, %p, %p", object, key,
                 values);
        return -1;
    }
    json_object* array = json_object_object_get(object, key);
    if (!array) return refuseArray("json_array_object is null");
    if (!json_object_is_type(array, json_type_array)) return refuseArray("Json object is not array object!!!");
    // A negative count is taken as 0 and then matches an empty array only, for which the loop
    // below does nothing.
    if (json_object_array_length(array) != static_cast<size_t>(std::max(count, 0)))
        return refuseArray("Error Length of Json Array object!!!");
    for (int i = 0; i < count; ++i) {
        json_object* value = json_object_array_get_idx(array, i);
        // With a null at index 2, values[0] and values[1] are already replaced and the rest stays
        // as it was.
        if (!value) {
            VYN_LOGI(BLOCK, "[GammaConfigParams] json_array_object '%s' is null", key);
            return -1;
        }
        values[i] = numberOf<T>(value);
    }
    return 0;
}

template <class T>
void read(json_object* object, const char* key, T& out) {
    out = numberAt<T>(object, key, 0);
}
void read(json_object* object, const char* key, int32_t (&out)[kGammaPoints]) {
    // The result is dropped on purpose of the list: a table that is refused keeps what the new
    // entry held, and the entry is not removed.
    numbersAt(object, key, out, kGammaPoints);
}

// ---- the entries of a camera set

void readEntry(json_object* object, NofaceGammaParams& entry) {
    read(object, "luxLow", entry.luxLow);
    read(object, "luxHigh", entry.luxHigh);
    read(object, "zoomRatioLow", entry.zoomRatioLow);
    read(object, "zoomRatioHigh", entry.zoomRatioHigh);
    read(object, "gammaTable", entry.gammaTable);
}

void readEntry(json_object* object, FaceGammaParams& entry) {
    read(object, "luxLow", entry.luxLow);
    read(object, "luxHigh", entry.luxHigh);
    read(object, "faceLightRatioLow", entry.faceLightRatioLow);
    read(object, "faceLightRatioHigh", entry.faceLightRatioHigh);
    read(object, "zoomRatioLow", entry.zoomRatioLow);
    read(object, "zoomRatioHigh", entry.zoomRatioHigh);
    read(object, "gammaTable", entry.gammaTable);
}

// An entry that lacks values stays in the list, with zeros for them.
template <class Entry>
int readEntries(json_object* set, const char* key, std::vector<Entry>& out) {
    json_object* list = json_object_object_get(set, key);
    // The type check is false for a null pointer as well, so it also catches a set without this
    // key.
    if (!json_object_is_type(list, json_type_array)) return refuseArray("Json object is NULL or not array object!!!");
    const size_t count = json_object_array_length(list);
    // Entries are added behind those the caller already has; a second call with the same list
    // doubles them.
    out.reserve(out.size() + count);
    // An element that is null still yields an entry, because the readers below accept a null
    // object and fall back to 0.
    for (size_t i = 0; i < count; ++i) readEntry(json_object_array_get_idx(list, i), out.emplace_back(Entry{}));
    return 0;
}

// ---- a preview file

// A camera set whose lists are in disorder ends the reading; what was read before it stays.
void parseSets(json_object* file, const char* kind, PreviewGammaParser::NofaceMap& nofaceMap,
               PreviewGammaParser::FaceMap& faceMap) {
    for (const auto& [camera, name] : kCameraSets) {
        json_object* set = nullptr;
        // A set that is absent is skipped, but one that is present as JSON null passes here and
        // ends the reading at the next check.
        if (!json_object_object_get_ex(file, name, &set)) continue;
        std::vector<NofaceGammaParams> noface;
        if (GammaConfigParams::parseNofaceGammaParams(set, noface) != 0) {
            VYN_LOGE(BLOCK, "[PreviewGammaParser] Failed to parseNofaceGammaParams in %s json!!!", kind);
            return;
        }
        // Stored before the face list is looked at. If the face list of the main camera is
        // refused, that camera has a noface list only, and the three sets after it are not read.
        nofaceMap[name] = std::move(noface);
        std::vector<FaceGammaParams> face;
        if (GammaConfigParams::parseFaceGammaParams(set, face) != 0) {
            VYN_LOGE(BLOCK, "[PreviewGammaParser] Failed to parseFaceGammaParams in %s json!!!", kind);
            return;
        }
        faceMap[name] = std::move(face);
    }
}

bool parseFile(const std::string& path, const char* kind, PreviewGammaParser::NofaceMap& nofaceMap,
               PreviewGammaParser::FaceMap& faceMap) {
    // Owns the whole tree. The sets and lists taken from it are borrowed, so they must neither be
    // released on their own nor be used after this object is gone.
    const Json file(vynJsonFromFile(path.c_str()), json_object_put);
    if (!file) {
        VYN_LOGE(BLOCK, "[PreviewGammaParser] Failed to open and parse tuning json file!!!");
        return false;
    }
    // A file whose root is not an object adds nothing to the maps, yet the answer is true: it
    // tells only that the JSON could be parsed.
    if (json_object_is_type(file.get(), json_type_object)) parseSets(file.get(), kind, nofaceMap, faceMap);
    return true;
}

}  // namespace

// ---- preview

PreviewGammaParser::NofaceMap PreviewGammaParser::mPreviewNofaceHdrGamma, PreviewGammaParser::mPreviewNofaceSdrGamma;
PreviewGammaParser::FaceMap PreviewGammaParser::mPreviewFaceHdrGamma, PreviewGammaParser::mPreviewFaceSdrGamma;

PreviewGammaParser& PreviewGammaParser::getInstance() {
    static PreviewGammaParser parser;
    return parser;
}

int PreviewGammaParser::parseGammaConfig() {
    const std::string folder = kFolder;
    // Kept in a variable so that the HDR file is read first and the SDR file is read even when the
    // first one failed. The results are 0 or -1, so the bitwise or gives -1 as soon as one of them
    // is -1.
    const int hdr = parseHdrGammaParams(folder + "/gamma_preview_hdr_conf.json");
    return hdr | parseSdrGammaParams(folder + "/gamma_preview_sdr_conf.json");
}

int PreviewGammaParser::parseHdrGammaParams(const std::string& path) {
    // Counts as parsed only when both maps have something in them. If one is still empty the file
    // is read again, and each set found replaces the lists under its name.
    if (!mPreviewNofaceHdrGamma.empty() && !mPreviewFaceHdrGamma.empty()) {
        VYN_LOGD(BLOCK, "[PreviewGammaParser] HdrGammaParams has been parsed.");
        return 0;
    }
    if (!parseFile(path, "hdr", mPreviewNofaceHdrGamma, mPreviewFaceHdrGamma)) return -1;
    VYN_LOGD(BLOCK, "[PreviewGammaParser] parseHdrGammaParams end.");
    return 0;
}

int PreviewGammaParser::parseSdrGammaParams(const std::string& path) {
    if (!mPreviewNofaceSdrGamma.empty() && !mPreviewFaceSdrGamma.empty()) {
        VYN_LOGD(BLOCK, "[PreviewGammaParser] SdrGammaParams has been parsed.");
        return 0;
    }
    if (!parseFile(path, "sdr", mPreviewNofaceSdrGamma, mPreviewFaceSdrGamma)) return -1;
    VYN_LOGD(BLOCK, "[PreviewGammaParser] parseSdrGammaParams end.");
    return 0;
}

// ---- any use

int GammaConfigParams::parse(int gammaMode, int cameraMode, std::vector<NofaceGammaParams>& noface,
                             std::vector<FaceGammaParams>& face) {
    // The position is the gamma mode: mode 0 opens gamma_photo_sdr_conf.json, mode 3
    // gamma_preview_hdr_conf.json. A new file belongs at the end, or the numbers of the others
    // shift.
    constexpr const char* kFiles[] = {
        "gamma_photo_sdr_conf", "gamma_photo_hdr_conf", "gamma_preview_sdr_conf",         "gamma_preview_hdr_conf",
        "gamma_quick_sdr_conf", "gamma_quick_hdr_conf", "gamma_masterMode_quick_hdr_conf"};
    if (gammaMode < 0 || gammaMode >= static_cast<int>(std::size(kFiles))) return -1;
    return parseGammaParams(std::string(kFolder) + "/" + kFiles[gammaMode] + ".json", cameraMode, noface, face);
}

int GammaConfigParams::parseGammaParams(const std::string& path, int cameraMode, std::vector<NofaceGammaParams>& noface,
                                        std::vector<FaceGammaParams>& face) {
    const Json file(vynJsonFromFile(path.c_str()), json_object_put);
    // Covers a file that could not be read too, since a null pointer is not of the object type.
    if (!json_object_is_type(file.get(), json_type_object)) {
        VYN_LOGI(BLOCK, "[GammaConfigParams] Failed to open and parse tuning json file!!!");
        return -1;
    }
    for (const auto& [camera, name] : kCameraSets) {
        if (camera != cameraMode) continue;
        json_object* set = nullptr;
        // A known camera without a set in the file is no failure: the result is 0 and both lists
        // stay as they were. A camera mode outside the table ends in -1.
        if (!json_object_object_get_ex(file.get(), name, &set)) {
            VYN_LOGI(BLOCK, "[ConfigParams] Has no %s!!!", name);
            return 0;
        }
        // The face list is not read when the noface list fails. If only the face list fails, the
        // noface entries already appended stay with the caller.
        return parseNofaceGammaParams(set, noface) == 0 && parseFaceGammaParams(set, face) == 0 ? 0 : -1;
    }
    VYN_LOGI(BLOCK, "[GammaConfigParams] Unsupport HRCameraMode!!!");
    return -1;
}

int GammaConfigParams::parseNofaceGammaParams(json_object* set, std::vector<NofaceGammaParams>& out) {
    if (json_object_is_type(set, json_type_object)) return readEntries(set, "NofaceGammaSet", out);
    return refuseArray("json object is NULL in NofaceGamma params parser!!!");
}

int GammaConfigParams::parseFaceGammaParams(json_object* set, std::vector<FaceGammaParams>& out) {
    if (json_object_is_type(set, json_type_object)) return readEntries(set, "FaceGammaSet", out);
    return refuseArray("json object is NULL in FaceGamma params parser!!!");
}

int GammaConfigParams::getConfigParams(json_object* object, const char* key, int defaultValue) {
    return numberAt(object, key, defaultValue);
}
float GammaConfigParams::getConfigParams(json_object* object, const char* key, float defaultValue) {
    return numberAt(object, key, defaultValue);
}
bool GammaConfigParams::getConfigParams(json_object* object, const char* key, bool defaultValue) {
    return numberAt(object, key, defaultValue);
}
int GammaConfigParams::getConfigParams(json_object* object, const char* key, int* values, int count) {
    return numbersAt(object, key, values, count);
}
int GammaConfigParams::getConfigParams(json_object* object, const char* key, float* values, int count) {
    return numbersAt(object, key, values, count);
}

GammaConfigParams* GammaConfigParams::mInstance = nullptr;

GammaConfigParams* GammaConfigParams::getInstance() {
    // Made at the first call and kept until release(); a later call then makes a new one, so
    // pointers from before release() must not be kept.
    if (!mInstance) mInstance = VYN_NEW(GammaConfigParams);
    return mInstance;
}

void GammaConfigParams::release() {
    VYN_DELETE(mInstance);
    mInstance = nullptr;
}

}  // namespace android
