#pragma once

// Gamma curves, tuned for camera, scene brightness and brightness of the faces. A phone brings them in JSON files.

#include <pictral/VYNRecords.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

struct json_object;

namespace android {

constexpr int kGammaPoints = 257;

// One tuned curve and the scenes that it is for. The ranges exclude their upper ends. A list rises in lux; entries for
// faces with the same lux range stand together and rise in face light.
struct NofaceGammaParams {
    int32_t luxLow, luxHigh;
    float zoomRatioLow, zoomRatioHigh;
    int32_t gammaTable[kGammaPoints];
};
struct FaceGammaParams {
    int32_t luxLow, luxHigh;
    float faceLightRatioLow, faceLightRatioHigh, zoomRatioLow, zoomRatioHigh;
    int32_t gammaTable[kGammaPoints];
};

enum GammaMode : int {
    GAMMA_PHOTO_SDR,
    GAMMA_PHOTO_HDR,
    GAMMA_PREVIEW_SDR,
    GAMMA_PREVIEW_HDR,
    GAMMA_QUICK_SDR,
    GAMMA_QUICK_HDR,
    GAMMA_MASTER_MODE_QUICK_HDR
};
enum GammaCamera : int {
    GAMMA_CAMERA_MAIN = 1,
    GAMMA_CAMERA_ULTRA_WIDE = 2,
    GAMMA_CAMERA_TELE = 4,
    GAMMA_CAMERA_ULTRA_TELE = 8,
    GAMMA_CAMERA_FRONT = 16
};

// The curves of both preview files by camera set ("MainGammaSet" ...). They are read when an application's preview
// manager is made. The next one reads a file again unless it gave curves for scenes with and without faces.
class PICTRAL_API PreviewGammaParser {
public:
    using NofaceMap = std::map<std::string, std::vector<NofaceGammaParams>>;
    using FaceMap = std::map<std::string, std::vector<FaceGammaParams>>;

    static PreviewGammaParser& getInstance();
    int parseGammaConfig();  // 0, or -1 when a file could not be read
    int parseHdrGammaParams(const std::string& path);
    int parseSdrGammaParams(const std::string& path);

    static NofaceMap mPreviewNofaceHdrGamma, mPreviewNofaceSdrGamma;
    static FaceMap mPreviewFaceHdrGamma, mPreviewFaceSdrGamma;

private:
    PreviewGammaParser() = default;
};

// Reads the curves of one camera for one use, anew at each call. It keeps nothing, and needs no instance.
class PICTRAL_API GammaConfigParams {
public:
    virtual ~GammaConfigParams() = default;

    // One object for callers that want one, made at the first call. Not for several threads at once.
    static GammaConfigParams* getInstance();
    static void release();

    // Appends to the lists. 0, also for a file without this camera; -1 for an unknown mode or camera and a bad file.
    static int parse(int gammaMode, int cameraMode, std::vector<NofaceGammaParams>& noface,
                     std::vector<FaceGammaParams>& face);
    static int parseGammaParams(const std::string& path, int cameraMode, std::vector<NofaceGammaParams>& noface,
                                std::vector<FaceGammaParams>& face);
    // The list of a camera set; -1 when it has none.
    static int parseNofaceGammaParams(json_object* set, std::vector<NofaceGammaParams>& out);
    static int parseFaceGammaParams(json_object* set, std::vector<FaceGammaParams>& out);

    // A member's value; the default when there is none.
    static int getConfigParams(json_object* object, const char* key, int defaultValue);
    static float getConfigParams(json_object* object, const char* key, float defaultValue);
    static bool getConfigParams(json_object* object, const char* key, bool defaultValue);
    // An array of exactly that many values; else -1, and the values from the first missing one on stay.
    static int getConfigParams(json_object* object, const char* key, int* values, int count);
    static int getConfigParams(json_object* object, const char* key, float* values, int count);

private:
    static GammaConfigParams* mInstance;
};

struct GetPresetGammaParams {
    int faceNum = 0;
    int luxIndex = 0;
    float faceLumaRatio = 0;
    int cameraMode = GAMMA_CAMERA_MAIN;
    int gammaMode = GAMMA_PREVIEW_SDR;
};

// Chooses a curve for a scene, blended of two where the scene lies between them. A table has kGammaPoints values; it
// stays untouched when nothing fits. -1 when there are no curves or the file is in disorder. Any thread may call
// unless a preview manager is being made.
class PICTRAL_API PreviewGetPresetGamma {
public:
    static int process(int* table, const GetPresetGammaParams* params);  // of the preview files
};

// The same over the files of any use, which are read at each call. Any thread may call at any time.
class PICTRAL_API GetPresetGammaFP32 {
public:
    struct Output {
        void* reserved[2];
        int* table;
    };

    virtual ~GetPresetGammaFP32() = default;
    virtual int init() { return 0; }
    virtual int process(void* output, void* params);  // an Output, a GetPresetGammaParams
    virtual int destroy() { return 0; }

    // Among the entries from first to end, which share a lux range, by face light.
    static int getInterGamL1(const std::vector<FaceGammaParams>& entries, int* table, int first, int end, int count,
                             int length, float faceLumaRatio, int bytes);
    static int calWeightedGam(const int* a, const int* b, int* table, int length, float weight);  // weight of a
    // a up to low, b from high on, a blend between them
    static int interGam_L1(const int* a, const int* b, int* table, int length, float value, float low, float high);
};

PICTRAL_API int getCameraMode(int physicCameraId);
// The curves for an HDR preview's frame, from what its metadata say of camera and scene. -1 for a null pointer; a table
// for which nothing was found stays as it was.
PICTRAL_API int getPreviewGamma(const camera_metadata* metadata, const VYNVendorTagMap& tags, int physicCameraId,
                                int* hlgGamma, int* srgbGamma);

}  // namespace android
using android::FaceGammaParams;
using android::GammaConfigParams;
using android::getCameraMode;
using android::GetPresetGammaFP32;
using android::GetPresetGammaParams;
using android::getPreviewGamma;
using android::kGammaPoints;
using android::NofaceGammaParams;
using android::PreviewGammaParser;
using android::PreviewGetPresetGamma;
using enum android::GammaMode;
using enum android::GammaCamera;
